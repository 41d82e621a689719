// The definitions of the raw transaction methods, each in the file of its subject.
#pragma once

#include "primitives/transaction.h"
#include "rpc/framework/method_description.h"
#include "json/univalue.h"

#include <string>
#include <vector>

// [raw_transactions.cpp]
RPCHelpMan getrawtransaction();
RPCHelpMan createrawtransaction();
RPCHelpMan decoderawtransaction();

// [raw_transaction_signing.cpp]
RPCHelpMan combinerawtransaction();
RPCHelpMan signrawtransactionwithkey();

// [decode_script.cpp]
RPCHelpMan decodescript();

// [decode_psbt.cpp]
RPCHelpMan decodepsbt();
RPCHelpMan analyzepsbt();

// [psbt_methods.cpp]
RPCHelpMan combinepsbt();
RPCHelpMan finalizepsbt();
RPCHelpMan createpsbt();
RPCHelpMan converttopsbt();
RPCHelpMan joinpsbts();

// [psbt_updating.cpp]
RPCHelpMan utxoupdatepsbt();
RPCHelpMan descriptorprocesspsbt();

// The four arguments that describe a transaction to be built, and the transaction. [raw_transactions.cpp]
std::vector<RPCArg> CreateTransactionArgsDoc();
CMutableTransaction BuildDescribedTransaction(const RPCCall& call);
