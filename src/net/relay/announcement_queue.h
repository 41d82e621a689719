#pragma once

#include "mempool/mempool_entry.h"

#include <cstddef>
#include <deque>
#include <memory>
#include <vector>

class CTxMemPool;

// Transactions of the mempool that wait to be announced to a peer. Those with the highest fees go first, but
// none before its parents, unless too many wait.
//
// Operations on the mempool need it locked.
class AnnouncementQueue
{
public:
    // Shared by the queues of all peers.
    using Place = std::shared_ptr<const DepthAndScore>;

    // When too many wait, the cheaper ones are put off until no others are left.
    void Add(Place place);
    // Gives the next one; null when nothing is left that is still in the mempool.
    const CTxMemPoolEntry* TakeNext(const CTxMemPool& mempool);
    // Gives the one that has waited longest, which may have been taken before.
    const CTxMemPoolEntry* TakeOldest(const CTxMemPool& mempool);
    // To be called after a block, which moves transactions to other places.
    void Reorder(const CTxMemPool& mempool);
    void Clear()
    {
        m_heap = {};
        m_arrivals = {};
    }
    size_t Size() const { return m_heap.size(); }

private:
    void DropCheaperHalf();

    std::vector<Place> m_heap; // the next one at the front
    std::deque<Place> m_arrivals;
};
