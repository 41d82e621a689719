/*
 * Keeps one branch in a vector indexed by height, so that lookup and membership take one step, and
 * builds locators from any block by walking its ancestors.
 */
#include "chain/active_chain.h"

#include <algorithm>

void CBlockIndexChain::SetTip(CBlockIndex& block)
{
    // Drops the blocks above a lower tip, or adds null slots for the loop to fill.
    m_entries.resize(block.nHeight + 1);
    // Once an entry is already in place, all below it are too, as they are its ancestors.
    // Extending the chain by one block writes one slot.
    for (CBlockIndex* entry = &block; entry && m_entries[entry->nHeight] != entry; entry = entry->pprev) {
        m_entries[entry->nHeight] = entry;
    }
}

CBlockLocator CBlockIndexChain::GetTipLocator() const { return MakeBlockLocator(Tip()); }

const CBlockIndex* CBlockIndexChain::FindFork(const CBlockIndex* block) const
{
    // An empty chain has height -1, for which GetAncestor gives null.
    if (block && block->nHeight > Height()) block = block->GetAncestor(Height());
    while (block && !Contains(*block)) block = block->pprev;
    return block;
}

CBlockIndex* CBlockIndexChain::FirstBlockAtOrAfter(int64_t time, int32_t height) const
{
    // Neither value falls along the chain, which the binary search needs; plain block times may
    // fall.
    const auto found =
        std::partition_point(m_entries.begin(), m_entries.end(), [&](const CBlockIndex* entry) {
            return entry->GetMaxAncestorTime() < time || entry->nHeight < height;
        });
    return found == m_entries.end() ? nullptr : *found;
}

std::vector<uint256> BuildLocatorHashes(const CBlockIndex* block)
{
    constexpr size_t HASHES_IN_A_ROW = 10;

    std::vector<uint256> hashes;
    if (!block) return hashes;
    hashes.reserve(32);
    for (int32_t step = 1;;) {
        hashes.push_back(block->GetBlockHash());
        if (block->nHeight == 0) return hashes;
        block = block->GetAncestor(std::max(block->nHeight - step, 0));
        // From height 100 this lists 100 to 89, then 87, 83, 75, 59, 27 and 0.
        if (hashes.size() > HASHES_IN_A_ROW) step *= 2;
    }
}

CBlockLocator MakeBlockLocator(const CBlockIndex* block) { return {BuildLocatorHashes(block)}; }

bool TestLockPointValidity(const CBlockIndexChain& chain, const LockPoints& lock_points)
{
    return !lock_points.max_input_block || chain.Contains(*lock_points.max_input_block);
}
