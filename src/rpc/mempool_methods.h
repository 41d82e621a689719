#pragma once

#include "policy/fee_rate.h"
#include "primitives/amount.h"
#include "rpc/framework/method_description.h"
#include "json/univalue.h"

class CTxMemPool;
class RPCCommandTable;

// A transaction of a client that pays more is refused, unless the client says otherwise.
inline constexpr CFeeRatePerKvB RAW_TX_DEFAULT_MAX_FEE_RATE{COIN / 10};

void RegisterMempoolRPCCommands(RPCCommandTable& table);

// [mempool_entries.cpp]
RPCHelpMan getrawmempool();
RPCHelpMan getmempoolentry();
RPCHelpMan getmempoolancestors();
RPCHelpMan getmempooldescendants();
// [transaction_submission.cpp]
RPCHelpMan sendrawtransaction();
RPCHelpMan testmempoolaccept();
RPCHelpMan submitpackage();
RPCHelpMan gettxspendingprevout();

UniValue MempoolInfoToJSON(const CTxMemPool& mempool); // [mempool_methods.cpp]
// The ids of all transactions, with `verbose` all that is known of them. Throws an error object when the
// sequence number is wanted too. [mempool_entries.cpp]
UniValue MempoolToJSON(const CTxMemPool& mempool, bool verbose, bool include_sequence = false);
