/*
 * Keeps an ordered set of the entries that could become the chain's tip and picks the best one
 * whose blocks are at hand. The set is filled lazily: ChooseAnew only empties it and sets a mark,
 * and DropWorseThanTip and FindBest refill it from the whole tree, with the tree's lock held. Each
 * object registers itself with its tree, which must outlive it.
 */
#include "chain/block_tree.h"
#include "util/checks.h"

#include <utility>

TipCandidates::TipCandidates(BlockTree& tree, const CBlockIndexChain& chain) : m_tree{tree}, m_chain{chain}
{
    m_tree.m_followed.push_back(this);
}

TipCandidates::~TipCandidates() { std::erase(m_tree.m_followed, this); }

// A node that was killed may come back to a tip that had failed already: what lies below it counts again.
const CBlockIndex* TipCandidates::Worst() const
{
    const CBlockIndex* worst = m_chain.Tip();
    while (worst && (worst->nStatus & BLOCK_FAILED_MASK)) worst = worst->pprev;
    return worst;
}

bool TipCandidates::MayBeTip(const CBlockIndex& entry) const
{
    if (entry.nStatus & BLOCK_FAILED_MASK) return false;
    const CBlockIndex* const base = m_tree.m_snapshot_base;
    if (!m_ends_at_snapshot) return &entry == base || (entry.IsValid() && entry.HaveNumChainTxs());
    // The base has a count from the beginning, whatever is missing below it.
    return entry.IsValid() && (entry.pprev ? entry.pprev : &entry)->HaveNumChainTxs() && base &&
           base->GetAncestor(entry.nHeight) == &entry;
}

void TipCandidates::Offer(CBlockIndex& entry)
{
    const CBlockIndex* const worst = Worst();
    // While a refill is due, the entry gets its turn then.
    if (m_is_due || (worst && BlockIndexWorkOrder{}(&entry, worst))) return;
    if (MayBeTip(entry)) m_entries.insert(&entry);
}

void TipCandidates::ChooseAnew()
{
    m_entries.clear();
    m_is_due = true;
}

void TipCandidates::FillIfDue()
{
    // The mark goes first, as Offer turns everything away while it is set.
    if (!std::exchange(m_is_due, false)) return;
    for (auto& [hash, entry] : m_tree.m_entries) Offer(entry);
}

void TipCandidates::DropWorseThanTip()
{
    FATAL_CHECK(m_tree.m_lock.IsHeld());
    const CBlockIndex* const worst = Worst();
    if (!worst) return;
    FillIfDue();
    // An entry equal to the worst stays in the set.
    m_entries.erase(m_entries.begin(), m_entries.lower_bound(worst));
    // A chain that ends at the snapshot may stand on another branch.
    FATAL_CHECK(m_ends_at_snapshot || !m_entries.empty());
}

CBlockIndex* TipCandidates::FindBest()
{
    FATAL_CHECK(m_tree.m_lock.IsHeld());
    FillIfDue();
    while (!m_entries.empty()) {
        CBlockIndex* const best = *m_entries.rbegin();
        CBlockIndex* entry = best;
        while (entry && !m_chain.Contains(*entry) && (entry->nStatus & BLOCK_HAVE_DATA)) entry = entry->pprev;
        // Data all the way down to the chain, or past the first block, makes the candidate usable.
        if (!entry || m_chain.Contains(*entry)) return best;
        DropBranch(*best, /*pruned=*/*entry);
    }
    return nullptr;
}

void TipCandidates::DropBranch(CBlockIndex& last, CBlockIndex& pruned)
{
    for (CBlockIndex* entry = &last; entry != &pruned; entry = entry->pprev) {
        // Blocks above the gap are handed to the tree with their parents as they leave the set.
        m_tree.Await(*entry->pprev, *entry);
        m_entries.erase(entry);
    }
    m_entries.erase(&pruned);
}
