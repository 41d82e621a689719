// The table of the raw transaction methods, and transactions as RPC methods show them.
#pragma once

#include "codec/json_encoding.h"
#include "json/univalue.h"

class CTransaction;
class Chainstate;
class RPCCommandTable;
class uint256;
struct CTxUndo;

void RegisterRawTransactionRPCs(RPCCommandTable& table);

// Appends the transaction and, unless the hash is null, where its block stands in the active chain. Takes
// cs_main.
void TxToJSON(const CTransaction& tx, const uint256& block_hash, UniValue& object,
              const Chainstate& chainstate, const CTxUndo* undo = nullptr,
              TxVerbosity verbosity = TxVerbosity::SHOW_DETAILS);
