/*
 * Keeps headers with an auxpow by hash, beside a ring of hashes in order of insertion that picks
 * the one to drop; Find leaves that order alone.
 */
#include "storage/header_cache.h"

void HeaderCache::Insert(const CBlockHeader& header)
{
    if (!header.auxpow || GetSerializedSize(header) > MAX_HEADER_BYTES) return;
    const uint256 hash = header.GetHash();
    const UniqueLock lock{m_mutex};
    // A known hash keeps its slot, so none is in the ring twice.
    if (!m_headers.emplace(hash, header).second) return;
    if (m_order.size() < MAX_HEADERS) {
        m_order.push_back(hash);
        return;
    }
    m_headers.erase(m_order[m_oldest]);
    m_order[m_oldest] = hash;
    m_oldest = (m_oldest + 1) % MAX_HEADERS;
}

std::optional<CBlockHeader> HeaderCache::Find(const uint256& hash) const
{
    const UniqueLock lock{m_mutex};
    const auto found = m_headers.find(hash);
    if (found == m_headers.end()) return std::nullopt;
    return found->second;
}
