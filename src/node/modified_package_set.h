#pragma once

#include "mempool/mempool_entry.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <vector>

// The modified fees of an entry and its ancestors. Its own total ends at the greatest amount.
inline FeeSum SumFeesWithAncestors(const CTxMemPoolEntry& entry)
{
    constexpr CAmount GREATEST = std::numeric_limits<CAmount>::max();
    const CAmount total = entry.GetModFeesWithAncestors();
    if (total > -GREATEST && total < GREATEST) return total;
    FeeSum sum = 0;
    EntrySet seen{&entry};
    std::vector<const CTxMemPoolEntry*> members{&entry};
    for (size_t i = 0; i < members.size(); ++i) {
        sum += members[i]->GetModifiedFee();
        for (const CTxMemPoolEntry* parent : members[i]->GetMemPoolParentsConst()) {
            if (seen.insert(parent).second) members.push_back(parent);
        }
    }
    return sum;
}

// A mempool entry with the totals of those ancestors alone that are not in the block yet.
struct ModifiedPackageEntry {
    const CTxMemPoolEntry* entry;
    int64_t size_with_ancestors;
    FeeSum fees_with_ancestors; // modified
    int64_t sigop_cost_with_ancestors;

    explicit ModifiedPackageEntry(const CTxMemPoolEntry& of)
        : entry{&of}, size_with_ancestors{of.GetSizeWithAncestors()},
          fees_with_ancestors{SumFeesWithAncestors(of)}, sigop_cost_with_ancestors{
                                                             of.GetSigOpCostWithAncestors()}
    {
    }

    FeerateScore AncestorScore() const
    {
        return LowerFeerate(
            {static_cast<double>(entry->GetModifiedFee()), static_cast<double>(entry->GetTxSize())},
            {static_cast<double>(fees_with_ancestors), static_cast<double>(size_with_ancestors)});
    }
};

// The entries some of whose ancestors are in the block, and the best of them.
//
// Entries change far more often than the best one is asked for. So a queue holds each under a score that it
// had, never lower than the present one, and corrects what comes to its front.
class ModifiedPackageSet
{
public:
    explicit ModifiedPackageSet(size_t mempool_size) : m_slot_of(mempool_size, NO_SLOT)
    {
        m_slots.reserve(mempool_size);
    }

    // Takes ancestors that are in the block now out of the entry's totals. The entry joins the set, also when
    // it was erased before.
    void RemoveAncestors(const CTxMemPoolEntry& entry, int64_t size, FeeSum modified_fees, int64_t sigop_cost)
    {
        const uint32_t number = SlotNumber(entry);
        Slot& slot = m_slots[number];
        slot.package.size_with_ancestors -= size;
        slot.package.fees_with_ancestors -= modified_fees;
        slot.package.sigop_cost_with_ancestors -= sigop_cost;
        const FeerateScore score{slot.package.AncestorScore()};
        if (!slot.present || score.IsHigherThan(slot.queued_score)) Enqueue(number, score);
    }
    // The entry must be in the set.
    void Erase(const CTxMemPoolEntry& entry) { m_slots[SlotNumber(entry)].present = false; }

    // Null when the set is empty; good until the next change.
    const ModifiedPackageEntry* Best()
    {
        while (!m_queue.empty()) {
            const Place best{m_queue.front()};
            const Slot& slot = m_slots[best.slot];
            const bool is_current = slot.present && slot.queued_score == best.score;
            const FeerateScore score{slot.package.AncestorScore()};
            if (is_current && !best.score.IsHigherThan(score)) return &slot.package;
            std::pop_heap(m_queue.begin(), m_queue.end(), QueueOrder{m_slots});
            m_queue.pop_back();
            if (is_current) Enqueue(best.slot, score);
        }
        return nullptr;
    }

private:
    static constexpr uint32_t NO_SLOT{0xFFFFFFFF};

    struct Slot {
        ModifiedPackageEntry package;
        bool present{false};
        FeerateScore queued_score{};
    };
    struct Place {
        uint32_t slot;
        FeerateScore score;
    };
    struct QueueOrder {
        const std::vector<Slot>& slots;

        bool operator()(const Place& a, const Place& b) const
        {
            return AncestorScoreOrder{}(*slots[b.slot].package.entry, b.score, *slots[a.slot].package.entry,
                                        a.score);
        }
    };

    uint32_t SlotNumber(const CTxMemPoolEntry& entry)
    {
        uint32_t& number = m_slot_of[entry.GetRandomizedPosition()];
        if (number == NO_SLOT) {
            number = static_cast<uint32_t>(m_slots.size());
            m_slots.push_back({ModifiedPackageEntry{entry}});
        }
        return number;
    }
    void Enqueue(uint32_t number, const FeerateScore& score)
    {
        m_slots[number].present = true;
        m_slots[number].queued_score = score;
        m_queue.push_back({number, score});
        std::push_heap(m_queue.begin(), m_queue.end(), QueueOrder{m_slots});
    }

    // By the entries' positions in the mempool.
    std::vector<uint32_t> m_slot_of;
    std::vector<Slot> m_slots;
    std::vector<Place> m_queue; // a heap
};
