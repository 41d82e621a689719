#include "net/relay/announcement_queue.h"

#include "mempool/mempool.h"

#include <algorithm>
#include <utility>

namespace {

// Whether `a` is announced after `b`. Each takes one announcement, whatever its size. By their fee rates, a
// few hundred tiny payments a second would keep back all ordinary ones, although blocks have room for both.
bool ComesLater(const AnnouncementQueue::Place& a, const AnnouncementQueue::Place& b)
{
    if (a->depth != b->depth) return a->depth > b->depth;
    if (a->score.fee != b->score.fee) return a->score.fee < b->score.fee;
    return a->txid < b->txid;
}

} // namespace

void AnnouncementQueue::Add(Place place)
{
    m_heap.push_back(std::move(place));
    std::ranges::push_heap(m_heap, ComesLater);
}

const CTxMemPoolEntry* AnnouncementQueue::TakeNext(const CTxMemPool& mempool)
{
    while (!m_heap.empty()) {
        std::ranges::pop_heap(m_heap, ComesLater);
        const Place place = std::move(m_heap.back());
        m_heap.pop_back();
        if (const CTxMemPoolEntry* const entry = mempool.GetEntry(place->txid)) return entry;
    }
    return nullptr;
}

void AnnouncementQueue::Reorder(const CTxMemPool& mempool)
{
    std::erase_if(m_heap, [&](Place& place) {
        const CTxMemPoolEntry* const entry = mempool.GetEntry(place->txid);
        if (!entry) return true;
        if (entry->GetCountWithAncestors() != place->depth) place = std::make_shared<DepthAndScore>(*entry);
        return false;
    });
    std::ranges::make_heap(m_heap, ComesLater);
}
