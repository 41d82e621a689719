#include "validation/block_source.h"

#include "consensus/block_checks.h"
#include "logging/logger.h"
#include "validation/chainstate_manager.h"

#include <system_error>
#include <utility>

namespace {

// A smaller block is read before a thread has started.
constexpr uint32_t MIN_TRANSACTIONS_TO_READ_AHEAD = 50;

} // namespace

std::shared_ptr<const CBlock> BlockSource::Get(const CBlockIndex& entry)
{
    std::shared_ptr<const CBlock> known;
    if (m_at_hand && m_at_hand->GetHash() == entry.GetBlockHash()) known = m_at_hand;
    if (std::exchange(m_next_entry, nullptr) == &entry) known = m_next_block.get();
    if (known) {
        LOG_DEBUG(LogCategory::BENCH, "  - Using cached block\n");
        return known;
    }
    const auto block = std::make_shared<CBlock>();
    return m_chainman.m_blockman.ReadBlock(*block, entry) ? block : nullptr;
}

void BlockSource::ReadAhead(const CBlockIndex& entry)
{
    if (entry.nTx < MIN_TRANSACTIONS_TO_READ_AHEAD) return;
    // The other thread must do without cs_main.
    const auto read = [&chainman = m_chainman, position = entry.DataFilePos(),
                       hash = entry.GetBlockHash()]() -> std::shared_ptr<const CBlock> {
        const auto block = std::make_shared<CBlock>();
        if (!chainman.m_blockman.ReadBlock(*block, position) || block->GetHash() != hash) return nullptr;
        // The block remembers that it passed; why it did not is found out when it is connected.
        BlockValidationState ignored;
        CheckBlock(*block, ignored, chainman.GetConsensus());
        return block;
    };
    try {
        m_next_block = std::async(std::launch::async, read);
        m_next_entry = &entry;
    } catch (const std::system_error&) {
        // Without a thread the block is read when it is wanted.
    }
}
