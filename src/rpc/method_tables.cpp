#include "rpc/method_tables.h"

#include "rpc/blockchain.h"
#include "rpc/fee_methods.h"
#include "rpc/inclusion_proofs.h"
#include "rpc/mempool_methods.h"
#include "rpc/message_signatures.h"
#include "rpc/mining.h"
#include "rpc/network.h"
#include "rpc/node.h"
#include "rpc/output_scripts.h"
#include "rpc/raw_transactions.h"
#include "rpc/server_control.h"

void RegisterNodeMethods(RPCCommandTable& table)
{
    RegisterServerControlMethods(table);
    RegisterBlockchainMethods(table);
    RegisterFeeRPCs(table);
    RegisterMempoolRPCCommands(table);
    RegisterMiningRPCs(table);
    RegisterNetRPCs(table);
    RegisterNodeRPCs(table);
    RegisterMessageSigningRPCs(table);
    RegisterOutputScriptRPCs(table);
    RegisterRawTransactionRPCs(table);
    RegisterTxOutProofCommands(table);
}
