/*
 * Marks blocks as invalid, rewinds the active chain below one of them on request, and warns when a
 * failed chain has far more work than ours. A block that fails validation and one refused by hand
 * end in the same steps: it is marked in the block tree, then reported, which logs it beside the
 * tip and judges the fork warning anew. The rewind gives up cs_main after each block, so it can
 * stop halfway, and the blocks that have left by then stay off. Preferring a block marks no
 * failure; it weighs the choice before activation runs.
 */
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "kernel/validation_signals.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/interrupts.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"
#include "validation/disconnected_transactions.h"

#include <cmath>

namespace {

// The transactions of more blocks are not worth offering to the mempool again.
constexpr int MAX_BLOCKS_TO_READD = 10;
// An invalid chain so many blocks longer than ours means that we disagree with the network.
constexpr int FORK_WARNING_BLOCKS = 6;

void LogChain(const char* text, const CBlockIndex& tip)
{
    LOG_INFO("InvalidChainFound: %s=%s  height=%d  log2_work=%f  date=%s\n", text,
             tip.GetBlockHash().ToString(), tip.nHeight, std::log2(tip.nChainWork.ToDouble()),
             FormatUtcDateTime(tip.GetBlockTime()));
}

} // namespace

void Chainstate::RecordInvalidBlock(CBlockIndex& entry, const BlockValidationState& state)
{
    // Other data may fit the hash of a mutated block.
    if (state.GetResult() == BlockValidationResult::BLOCK_MUTATED) return;
    // Must precede the report, whose fork warning asks the tree for the failed block with the most
    // work.
    m_tree.MarkFailed(entry);
    ReportInvalidChain(entry);
}

void Chainstate::ReportInvalidChain(const CBlockIndex& entry)
{
    LogChain("invalid block", entry);
    const CBlockIndex* tip = m_chain.Tip();
    FATAL_CHECK(tip);
    LogChain(" current best", *tip);
    CheckForkWarningConditions();
}

void Chainstate::CheckForkWarningConditions()
{
    // Returning here leaves a warning as it stands, neither raised nor cleared.
    if (m_chainman.IsInitialBlockDownload() || GetChainstateRole() == ChainstateRole::BACKGROUND) return;
    if (m_tree.HasFailuresForNow()) return; // they say nothing of the peers
    kernel::Notifications& notifications = m_chainman.GetNotifications();
    const CBlockIndex* tip = m_chain.Tip();
    const CBlockIndex* invalid = m_tree.MostWorkFailed();
    // Work is compared, not height. With a tip of work 1000 and 10 for its own block, a failed
    // chain of 1060 stays silent and one of 1061 warns.
    if (invalid && invalid->nChainWork > tip->nChainWork + GetBlockWork(*tip) * FORK_WARNING_BLOCKS) {
        LOG_INFO("%s: Warning: Found invalid chain at least ~6 blocks longer than our best chain.\nChain "
                 "state database corruption likely.\n",
                 __func__);
        notifications.warningRaised(
            KernelWarningId::LARGE_WORK_INVALID_CHAIN,
            TranslatedLiteralToBilingual(
                Tr("Warning: We do not appear to fully agree with our peers! You may need to upgrade, or "
                   "other nodes may need to upgrade.")));
    } else {
        notifications.warningCleared(KernelWarningId::LARGE_WORK_INVALID_CHAIN);
    }
}

bool Chainstate::InvalidateBlock(BlockValidationState& state, CBlockIndex* entry)
{
    FATAL_CHECK(entry);
    if (entry->nHeight == 0) return state.Error("The genesis block cannot be invalidated");
    const UniqueLock activation_lock{m_chain_mutex};
    if (const UniqueLock lock{cs_main}; m_chainman.IsHeldBySnapshot(*this, *entry)) {
        return state.Error("The block cannot be disconnected before the UTXO snapshot above it is validated");
    }
    CBlockIndex* const lowest_disconnected = RewindBelow(*entry, state);
    m_chainman.CheckBlockIndex();
    {
        const UniqueLock lock{cs_main};
        // Blocks that have left the chain stay away, even if not all could.
        CBlockIndex& failed = lowest_disconnected ? *lowest_disconnected : *entry;
        // Still on the chain when an interrupt came first or the first disconnection failed. A
        // mark would then leave a failed block in the active chain.
        if (m_chain.Contains(failed)) return false;
        m_tree.MarkFailed(failed);
        ReportInvalidChain(failed);
    }
    if (lowest_disconnected) AnnounceInvalidation(*lowest_disconnected->pprev);
    // With the tip at 105 and the entry at 103, a stop after 104 marks 104 as failed and gives
    // false, as 103 is still on the chain.
    return !lowest_disconnected || lowest_disconnected == entry;
}

// Takes the block and all above it off the chain, one at a time, so that others can work in between. Gives
// the last one that left; null for none.
CBlockIndex* Chainstate::RewindBelow(CBlockIndex& entry, BlockValidationState& state)
{
    CBlockIndex* lowest_disconnected = nullptr;
    for (int disconnected = 1; !m_chainman.m_interrupt; ++disconnected) {
        AwaitListeners();
        const UniqueLock lock{cs_main};
        // Held until the mempool has followed the new tip, so that no one sees the one without the
        // other.
        const std::unique_lock<RecursiveMutex> mempool_lock = LockMempool();
        if (!m_chain.Contains(entry)) break;

        CBlockIndex* old_tip = m_chain.Tip();
        DisconnectedBlockTransactions queue{MAX_DISCONNECTED_POOL_BYTES};
        const bool is_disconnected = DisconnectTip(state, &queue);
        // Needed after a failure too: without add_back, queued transactions and their descendants
        // leave the mempool. Counting from 1, blocks 1 to 10 are added back and the 11th is not.
        MaybeUpdateMempoolForReorg(queue,
                                   /*add_back=*/is_disconnected && disconnected <= MAX_BLOCKS_TO_READD);
        if (!is_disconnected) {
            state.Error("Failed to disconnect block."); // as a pruned one
            break;
        }
        FATAL_CHECK(old_tip->pprev == m_chain.Tip());
        m_candidates.ChooseAnew();
        lowest_disconnected = old_tip;
    }
    return lowest_disconnected;
}

void Chainstate::AnnounceInvalidation(const CBlockIndex& new_tip)
{
    const UniqueLock lock{cs_main};
    const bool in_initial_download = m_chainman.IsInitialBlockDownload();
    m_chainman.GetNotifications().blockTip(SyncStateFor(in_initial_download, m_blockman.m_blockfiles_indexed),
                                           new_tip);
    if (ValidationSignals* signals = m_chainman.GetSignals()) {
        FATAL_CHECK(m_chain.Tip());
        signals->ActiveTipChange(*m_chain.Tip(), in_initial_download);
    }
}

bool Chainstate::MarkPreciousBlock(BlockValidationState& state, CBlockIndex* entry)
{
    {
        const UniqueLock lock{cs_main};
        // Less work is no error: the call succeeds and changes nothing. Equal work goes on.
        if (entry->nChainWork < m_chain.Tip()->nChainWork) return true;
        m_tree.Prefer(*entry);
    }
    return ActivateBestChain(state);
}
