/*
 * Keeps disconnected transactions in a list that holds their order and in a hash index from txid
 * to list position, with a running byte count beside them. The three must change together, which
 * Remove does for a single transaction and Clear for the whole. Adding a block can push
 * transactions out again, and these go back to the caller. The destructor checks that TakeQueued
 * or Clear has left nothing behind.
 */
#include "validation/disconnected_transactions.h"

#include "util/allocation_size.h"
#include "util/checks.h"

#include <utility>

namespace {

// What the queue and the index take for one transaction.
constexpr size_t QUEUE_NODE_BYTES = AllocationUsage(32);
constexpr size_t INDEX_NODE_BYTES = AllocationUsage(48);

} // namespace

DisconnectedBlockTransactions::~DisconnectedBlockTransactions()
{
    FATAL_CHECK(queuedTx.empty());
    FATAL_CHECK(iters_by_txid.empty());
    FATAL_CHECK(cachedInnerUsage == 0);
}

std::vector<TransactionRef>
DisconnectedBlockTransactions::AddTransactionsFromBlock(std::span<const TransactionRef> transactions)
{
    iters_by_txid.reserve(iters_by_txid.size() + transactions.size());
    // Backwards, so that the newest stands first: block 101 with a, b and then block 100 with c, d
    // give b, a, d, c.
    for (size_t i = transactions.size(); i-- > 0;) {
        const TransactionRef& tx = transactions[i];
        // The entry is made with an empty position that is filled in below. A repeated txid keeps
        // its first entry and is not counted twice.
        const auto [indexed, is_new] = iters_by_txid.try_emplace(tx->GetHash());
        if (!is_new) continue; // early coinbases may repeat
        indexed->second = queuedTx.insert(queuedTx.end(), tx);
        cachedInnerUsage += TransactionMemoryUsage(*tx);
    }
    return EvictOverLimit();
}

std::vector<TransactionRef> DisconnectedBlockTransactions::EvictOverLimit()
{
    std::vector<TransactionRef> evicted;
    // The bucket array still counts when the queue is empty, so the limit alone might never end
    // the loop.
    while (!queuedTx.empty() && MemoryUsage() > m_max_mem_usage) {
        evicted.push_back(queuedTx.front());
        Remove(iters_by_txid.find(queuedTx.front()->GetHash()));
    }
    return evicted;
}

void DisconnectedBlockTransactions::RemoveForBlock(std::span<const TransactionRef> transactions)
{
    if (queuedTx.empty()) return;
    for (const TransactionRef& tx : transactions) {
        const auto indexed = iters_by_txid.find(tx->GetHash());
        if (indexed != iters_by_txid.end()) Remove(indexed);
    }
}

void DisconnectedBlockTransactions::Remove(Index::iterator indexed)
{
    // The position is copied before its index entry goes, and the size is read before the list
    // node goes.
    const Queue::iterator queued = indexed->second;
    iters_by_txid.erase(indexed);
    cachedInnerUsage -= TransactionMemoryUsage(**queued);
    queuedTx.erase(queued);
}

std::list<TransactionRef> DisconnectedBlockTransactions::TakeQueued()
{
    Queue taken = std::exchange(queuedTx, {});
    // The index still points into the list that was just moved out.
    Clear();
    return taken;
}

void DisconnectedBlockTransactions::Clear()
{
    cachedInnerUsage = 0;
    iters_by_txid.clear();
    queuedTx.clear();
}

size_t DisconnectedBlockTransactions::MemoryUsage() const
{
    return cachedInnerUsage + QUEUE_NODE_BYTES * queuedTx.size() + INDEX_NODE_BYTES * iters_by_txid.size() +
           AllocationUsage(sizeof(void*) * iters_by_txid.bucket_count());
}
