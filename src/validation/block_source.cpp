/*
 * Supplies the blocks to be connected, from memory where it can and from disk otherwise. ReadAhead
 * starts reads through std::async and queues their futures by rising height, Get takes them from
 * the front, and Next looks at the front without waiting. The queue has no lock of its own and
 * relies on the caller's cs_main.
 */
#include "validation/block_source.h"

#include "consensus/block_checks.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "serialize/streams.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <chrono>

namespace {

constexpr int MAX_READ_AHEAD = 3;
// A smaller block is read before a thread has started.
constexpr uint32_t MIN_TRANSACTIONS_FOR_THREAD = 50;

} // namespace

std::shared_ptr<const CBlock> ReadCheckedBlock(const ChainstateManager& chainman,
                                               std::span<const unsigned char> bytes)
{
    const auto block = std::make_shared<CBlock>();
    SpanReader{bytes} >> WithParams(WITH_WITNESS, *block);
    BlockValidationState ignored;
    CheckBlock(*block, ignored, chainman.GetConsensus());
    return block;
}

std::shared_ptr<const CBlock> ReadCheckedBlock(const ChainstateManager& chainman, const FlatFilePos& position)
{
    const auto block = std::make_shared<CBlock>();
    if (!chainman.m_blockman.ReadBlock(*block, position)) return nullptr;
    BlockValidationState ignored;
    CheckBlock(*block, ignored, chainman.GetConsensus());
    return block;
}

std::shared_ptr<const CBlock> BlockSource::Get(const CBlockIndex& entry)
{
    FATAL_CHECK(cs_main.IsHeld());
    std::shared_ptr<const CBlock> known = m_chainman.m_early_blocks.Take(entry);
    if (m_at_hand && m_at_hand->GetHash() == entry.GetBlockHash()) known = m_at_hand;
    // Entries up to the requested height go, so the front is then a later block. With 101, 102 and
    // 103 queued, a request for 101 takes the first and keeps the rest; get() waits if that read
    // still runs.
    while (!m_ahead.empty() && m_ahead.front().entry->nHeight <= entry.nHeight) {
        if (m_ahead.front().entry == &entry) known = m_ahead.front().block.get();
        m_ahead.pop_front();
    }
    // A failed read ahead leaves null here, and the block is then read once more below.
    if (known && known->GetHash() == entry.GetBlockHash()) {
        LOG_DEBUG(LogCategory::BENCH, "  - Using cached block\n");
        return known;
    }
    const auto block = std::make_shared<CBlock>();
    return m_chainman.m_blockman.ReadBlock(*block, entry) ? block : nullptr;
}

void BlockSource::ReadAhead(const CBlockIndex& entry, const CBlockIndex& target)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Dropping the last future of a running std::async task waits for that task, so clearing the
    // queue can block.
    if (!m_ahead.empty() && target.GetAncestor(m_ahead.back().entry->nHeight) != m_ahead.back().entry) {
        m_ahead.clear(); // of another branch
    }
    const int first = m_ahead.empty() ? entry.nHeight + 1 : m_ahead.back().entry->nHeight + 1;
    // With the entry at 100 and a distant target this covers 101 to 103; the next call, for 101,
    // adds just 104 if 103 was queued.
    const int last = std::min(entry.nHeight + MAX_READ_AHEAD, target.nHeight);
    for (int height = first; height <= last; ++height) {
        const CBlockIndex* next = target.GetAncestor(height);
        if (next->nTx < MIN_TRANSACTIONS_FOR_THREAD || m_chainman.m_early_blocks.Contains(*next)) continue;
        // We hold cs_main, also while we wait for the block: the other thread must do without it.
        m_ahead.push_back({next, std::async([&chainman = m_chainman, position = next->DataFilePos()] {
                               return ReadCheckedBlock(chainman, position);
                           })});
    }
}

std::shared_ptr<const CBlock> BlockSource::Next(const CBlockIndex& entry) const
{
    FATAL_CHECK(cs_main.IsHeld());
    if (m_next && m_next->hashPrevBlock == entry.GetBlockHash()) return m_next;
    if (m_ahead.empty() || m_ahead.front().entry->pprev != &entry) {
        return m_chainman.m_early_blocks.FindChild(entry);
    }
    const auto& block = m_ahead.front().block;
    // std::async may defer its task until get() is called. wait_for then reports deferred, not
    // ready, and the answer is null instead of a read in this thread.
    return block.wait_for(std::chrono::seconds{0}) == std::future_status::ready ? block.get() : nullptr;
}
