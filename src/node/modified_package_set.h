#pragma once

#include "mempool/mempool_entry.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <vector>

// A mempool entry with the totals of those ancestors alone that are not in the block yet.
struct ModifiedPackageEntry {
    const CTxMemPoolEntry* entry;
    int64_t size_with_ancestors;
    CAmount fees_with_ancestors; // modified
    int64_t sigop_cost_with_ancestors;

    explicit ModifiedPackageEntry(const CTxMemPoolEntry& of)
        : entry{&of}, size_with_ancestors{of.GetSizeWithAncestors()},
          fees_with_ancestors{of.GetModFeesWithAncestors()}, sigop_cost_with_ancestors{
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
    explicit ModifiedPackageSet(size_t mempool_size) : m_slot_of(mempool_size, NO_SLOT) {}

    // Takes an ancestor that is in the block now out of the entry's totals. The entry joins the set, also
    // when it was erased before.
    void RemoveAncestor(const CTxMemPoolEntry& entry, const CTxMemPoolEntry& ancestor)
    {
        Slot& slot{SlotFor(entry)};
        slot.package.size_with_ancestors -= ancestor.GetTxSize();
        slot.package.fees_with_ancestors -= ancestor.GetModifiedFee();
        slot.package.sigop_cost_with_ancestors -= ancestor.GetSigOpCost();
        const FeerateScore score{slot.package.AncestorScore()};
        if (!slot.present || score.IsHigherThan(slot.queued_score)) Enqueue(slot, score);
    }
    // The entry must be in the set.
    void Erase(const CTxMemPoolEntry& entry) { SlotFor(entry).present = false; }

    // Null when the set is empty; good until the next change.
    const ModifiedPackageEntry* Best()
    {
        while (!m_queue.empty()) {
            const Place best{m_queue.front()};
            Slot& slot{SlotFor(*best.entry)};
            const bool is_current{slot.present && slot.queued_score == best.score};
            const FeerateScore score{slot.package.AncestorScore()};
            if (is_current && !best.score.IsHigherThan(score)) return &slot.package;
            std::pop_heap(m_queue.begin(), m_queue.end());
            m_queue.pop_back();
            if (is_current) Enqueue(slot, score);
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
        const CTxMemPoolEntry* entry;
        FeerateScore score;

        bool operator<(const Place& other) const
        {
            return AncestorScoreOrder{}(*other.entry, other.score, *entry, score);
        }
    };

    Slot& SlotFor(const CTxMemPoolEntry& entry)
    {
        uint32_t& number{m_slot_of[entry.GetRandomizedPosition()]};
        if (number == NO_SLOT) {
            number = static_cast<uint32_t>(m_slots.size());
            m_slots.push_back({ModifiedPackageEntry{entry}});
        }
        return m_slots[number];
    }
    void Enqueue(Slot& slot, const FeerateScore& score)
    {
        slot.present = true;
        slot.queued_score = score;
        m_queue.push_back({slot.package.entry, score});
        std::push_heap(m_queue.begin(), m_queue.end());
    }

    // By the entries' positions in the mempool.
    std::vector<uint32_t> m_slot_of;
    std::vector<Slot> m_slots;
    std::vector<Place> m_queue; // a heap
};
