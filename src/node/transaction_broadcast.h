#pragma once

#include "common/message_codes.h"
#include "primitives/amount.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <string>

class CBlockIndex;
class CTxMemPool;

namespace node {

class BlockManager;
struct NodeContext;

// Offers a transaction of this node to the mempool and, with `relay`, announces it to the peers. One that is
// there already is only announced. With `wait_for_listeners`, wallets and indexes have heard of it when the
// call returns. Never under a lock.
//
// A maximum fee of 0 allows any. `error` is set when the mempool refused the transaction.
TxSubmitError BroadcastTransaction(NodeContext& node, const TransactionRef& tx, std::string& error,
                                   CAmount max_fee, bool relay, bool wait_for_listeners);

// Looks in the mempool, if one is given and no block, then in the transaction index, if there is one, then in
// the block. Null when the transaction is not found; `block_hash` is set for one that is in a block. Without
// a block this waits for the index, so never under a lock.
TransactionRef FindTransaction(const CBlockIndex* block, const CTxMemPool* mempool, const uint256& txid,
                               uint256& block_hash, const BlockManager& blockman);

} // namespace node
