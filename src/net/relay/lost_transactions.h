// Transactions that mempools have lost: peers hear of them again, though they knew them once.
#pragma once

#include "filters/rolling_bloom_filter.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <optional>

// Any thread may use it.
class LostTransactions
{
public:
    // Our mempool has thrown it out, or a block that held it was undone: so it went with others.
    void Note(const uint256& id);
    // The name under which peers know the transaction: another one after each loss. What was not lost stays
    // known, or whoever sends his payments again would tell all his peers that they are his.
    uint256 NameOf(const uint256& id) const;

private:
    bool WasLost(const uint256& name) const REQUIRES(m_mutex);

    mutable Mutex m_mutex;
    std::optional<RollingBloomFilter> m_names GUARDED_BY(m_mutex); // that came with a loss
};
