#pragma once

#include "primitives/block.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <cstddef>
#include <map>
#include <optional>
#include <vector>

// The merged-mined headers that were stored or read last. Their proofs are otherwise on the disk alone, and
// peers ask for two thousand at a time. Any thread may use it.
class HeaderCache
{
public:
    static constexpr size_t MAX_HEADERS = 4'000;
    // Larger ones are rare, and would take more memory than they are worth.
    static constexpr size_t MAX_HEADER_BYTES = 10'000;

    // Forgets the oldest one when it is full.
    void Insert(const CBlockHeader& header);
    std::optional<CBlockHeader> Find(const uint256& hash) const;

private:
    mutable Mutex m_mutex;
    std::map<uint256, CBlockHeader> m_headers GUARDED_BY(m_mutex);
    std::vector<uint256> m_order GUARDED_BY(m_mutex); // a ring
    size_t m_oldest GUARDED_BY(m_mutex){0};
};
