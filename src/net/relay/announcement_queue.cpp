#include "net/relay/announcement_queue.h"

#include "mempool/mempool.h"

#include <algorithm>
#include <functional>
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

// Every peer has a queue, and strangers may send thousands of payments a second. More would only take memory,
// and time after each block.
constexpr size_t MAX_WAITING = 20'000;

} // namespace

void AnnouncementQueue::Add(Place place)
{
    if (m_heap.size() == MAX_WAITING) DropCheaperHalf();
    if (m_arrivals.size() == MAX_WAITING) m_arrivals.pop_front();
    m_arrivals.push_back(place);
    m_heap.push_back(std::move(place));
    std::ranges::push_heap(m_heap, ComesLater);
}

// Those with parents must not go first: they are often ordinary payments of change. A peer that hears of one
// alone asks for its parents.
void AnnouncementQueue::DropCheaperHalf()
{
    const auto middle = m_heap.begin() + MAX_WAITING / 2;
    std::ranges::nth_element(m_heap, middle, std::greater{},
                             [](const Place& place) { return place->score.fee; });
    m_heap.erase(middle, m_heap.end());
    std::ranges::make_heap(m_heap, ComesLater);
}

const CTxMemPoolEntry* AnnouncementQueue::TakeNext(const CTxMemPool& mempool)
{
    while (!m_heap.empty()) {
        std::ranges::pop_heap(m_heap, ComesLater);
        const Place place = std::move(m_heap.back());
        m_heap.pop_back();
        if (const CTxMemPoolEntry* const entry = mempool.GetEntry(place->txid)) return entry;
    }
    return TakeOldest(mempool); // now there is time for those that were put off
}

const CTxMemPoolEntry* AnnouncementQueue::TakeOldest(const CTxMemPool& mempool)
{
    while (!m_arrivals.empty()) {
        const Place place = std::move(m_arrivals.front());
        m_arrivals.pop_front();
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
