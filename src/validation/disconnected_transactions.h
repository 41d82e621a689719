#pragma once

#include "primitives/salted_hashers.h"
#include "primitives/transaction.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <list>
#include <span>
#include <unordered_map>
#include <vector>

// The transactions of blocks that a reorganisation took off the chain, until the mempool takes them back.
//
// They stand from the newest to the oldest; over the limit the newest go first. The object must be empty when
// it is destroyed: its owner takes the queue on every way out.
class DisconnectedBlockTransactions
{
public:
    explicit DisconnectedBlockTransactions(size_t max_memory_usage) : m_max_mem_usage{max_memory_usage} {}
    ~DisconnectedBlockTransactions();
    DisconnectedBlockTransactions(const DisconnectedBlockTransactions&) = delete;
    DisconnectedBlockTransactions& operator=(const DisconnectedBlockTransactions&) = delete;

    // Blocks are added from the tip downwards. Returns what had to go for the limit.
    [[nodiscard]] std::vector<TransactionRef>
    AddTransactionsFromBlock(std::span<const TransactionRef> transactions);
    // Forgets what a newly connected block confirms.
    void RemoveForBlock(std::span<const TransactionRef> transactions);
    // Hands over everything and leaves the object empty.
    std::list<TransactionRef> TakeQueued();
    void Clear();
    size_t MemoryUsage() const;

private:
    using Queue = std::list<TransactionRef>;
    using Index = std::unordered_map<uint256, Queue::iterator, TxidSipHasher>;

    std::vector<TransactionRef> EvictOverLimit();
    void Remove(Index::iterator indexed);

    uint64_t cachedInnerUsage{0};
    const size_t m_max_mem_usage;
    Queue queuedTx;
    Index iters_by_txid;
};
