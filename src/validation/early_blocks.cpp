/*
 * Holds blocks in a map sorted by height, with a running total of their memory. Add drops blocks
 * from the high end when the total is over the limit, and Take clears the low end up to the height
 * it is asked for.
 */
#include "validation/early_blocks.h"

#include <iterator>
#include <utility>

namespace {

// Four or five full blocks.
constexpr size_t MAX_MEMORY = 150'000'000;

} // namespace

void EarlyBlocks::Add(const CBlockIndex& entry, std::shared_ptr<const CBlock> block)
{
    const size_t memory = BlockMemoryUsage(*block);
    if (!m_blocks.try_emplace(&entry, std::move(block), memory).second) return;
    // The block just added may itself be the highest, and then it is dropped first.
    m_memory += memory;
    while (m_memory > MAX_MEMORY) Erase(std::prev(m_blocks.end()));
}

std::shared_ptr<const CBlock> EarlyBlocks::FindChild(const CBlockIndex& parent) const
{
    for (const auto& [entry, early] : m_blocks) {
        if (entry->nHeight > parent.nHeight + 1) break;
        if (entry->pprev == &parent) return early.block;
    }
    return nullptr;
}

std::shared_ptr<const CBlock> EarlyBlocks::Take(const CBlockIndex& entry)
{
    std::shared_ptr<const CBlock> taken;
    // Rivals at the same height are dropped too.
    while (!m_blocks.empty() && m_blocks.begin()->first->nHeight <= entry.nHeight) {
        if (m_blocks.begin()->first == &entry) taken = m_blocks.begin()->second.block;
        Erase(m_blocks.begin());
    }
    return taken;
}

void EarlyBlocks::Erase(Position position)
{
    m_memory -= position->second.memory;
    m_blocks.erase(position);
}
