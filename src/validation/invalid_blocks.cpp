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

#include <algorithm>
#include <cmath>
#include <limits>
#include <map>

namespace {

// The transactions of more blocks are not worth offering to the mempool again.
constexpr int MAX_BLOCKS_TO_READD = 10;
// An invalid chain so many blocks longer than ours means that we disagree with the network.
constexpr int FORK_WARNING_BLOCKS = 6;

void LogChain(const char* text, const CBlockIndex& tip)
{
    LOG_INFO("%s: %s=%s  height=%d  log2_work=%f  date=%s\n", "InvalidChainFound", text,
             tip.GetBlockHash().ToString(), tip.nHeight, std::log2(tip.nChainWork.ToDouble()),
             FormatUtcDateTime(tip.GetBlockTime()));
}

// Whether the block and all its ancestors are there and none is known to be invalid.
bool CanBeTip(const CBlockIndex& entry) { return entry.IsValid() && entry.HaveNumChainTxs(); }

} // namespace

void Chainstate::RecordInvalidBlock(CBlockIndex* entry, const BlockValidationState& state)
{
    // Other data may fit the hash of a mutated block.
    if (state.GetResult() == BlockValidationResult::BLOCK_MUTATED) return;
    MarkFailed(entry);
    InvalidChainFound(entry);
}

void Chainstate::MarkFailed(CBlockIndex* entry)
{
    entry->nStatus |= BLOCK_FAILED_VALID;
    m_chainman.m_failed_block_set.insert(entry);
    m_blockman.MarkDirty(entry);
    setBlockIndexCandidates.erase(entry);
}

void Chainstate::InvalidChainFound(CBlockIndex* entry)
{
    CBlockIndex*& most_work_invalid = m_chainman.m_most_work_invalid;
    if (!most_work_invalid || entry->nChainWork > most_work_invalid->nChainWork) most_work_invalid = entry;
    MarkDescendantsFailed(entry);
    const CBlockIndex* best_header = m_chainman.m_best_header;
    if (best_header && best_header->GetAncestor(entry->nHeight) == entry) m_chainman.RecomputeBestHeader();

    LogChain("invalid block", *entry);
    const CBlockIndex* tip = m_chain.Tip();
    FATAL_CHECK(tip);
    LogChain(" current best", *tip);
    CheckForkWarningConditions();
}

void Chainstate::MarkDescendantsFailed(CBlockIndex* entry)
{
    for (auto& [hash, other] : m_blockman.m_block_index) {
        if (!(other.nStatus & BLOCK_FAILED_MASK) && other.GetAncestor(entry->nHeight) == entry) {
            other.nStatus |= BLOCK_FAILED_ANCESTOR;
        }
    }
}

void Chainstate::CheckForkWarningConditions()
{
    if (m_chainman.IsInitialBlockDownload() || GetChainstateRole() == ChainstateRole::BACKGROUND) return;
    kernel::Notifications& notifications = m_chainman.GetNotifications();
    const CBlockIndex* tip = m_chain.Tip();
    const CBlockIndex* invalid = m_chainman.m_most_work_invalid;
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

// The blocks outside the chain that compete with it once the given block is its tip, by their work.
std::multimap<arith_uint256, CBlockIndex*> Chainstate::ListSideTips(const CBlockIndex& new_tip)
{
    const UniqueLock lock{cs_main};
    std::multimap<arith_uint256, CBlockIndex*> side_tips;
    for (auto& [hash, entry] : m_blockman.m_block_index) {
        if (!m_chain.Contains(entry) && !node::BlockIndexWorkOrder{}(&entry, &new_tip) && CanBeTip(entry)) {
            side_tips.emplace(entry.nChainWork, &entry);
        }
    }
    return side_tips;
}

bool Chainstate::InvalidateBlock(BlockValidationState& state, CBlockIndex* entry)
{
    FATAL_CHECK(entry);
    if (entry->nHeight == 0) return false;
    const UniqueLock activation_lock{m_chain_mutex};
    if (const UniqueLock lock{cs_main}; m_chainman.IsHeldBySnapshot(*this, *entry)) {
        return state.Error("The block cannot be disconnected before the UTXO snapshot above it is validated");
    }
    std::multimap<arith_uint256, CBlockIndex*> side_tips = ListSideTips(*entry->pprev);

    // The chain goes back one block at a time, so that others can work in between.
    CBlockIndex* lowest_failed = entry;
    int disconnected = 0;
    while (!m_chainman.m_interrupt) {
        AwaitListeners();
        const UniqueLock lock{cs_main};
        const std::unique_lock<RecursiveMutex> mempool_lock = LockMempool();
        if (!m_chain.Contains(*entry)) break;

        CBlockIndex* old_tip = m_chain.Tip();
        ++disconnected;
        DisconnectedBlockTransactions queue{MAX_DISCONNECTED_POOL_BYTES};
        const bool is_disconnected = DisconnectTip(state, &queue);
        MaybeUpdateMempoolForReorg(queue,
                                   /*add_back=*/is_disconnected && disconnected <= MAX_BLOCKS_TO_READD);
        if (!is_disconnected) return false;
        FATAL_CHECK(old_tip->pprev == m_chain.Tip());

        BarDisconnectedBlock(*old_tip, *lowest_failed);
        lowest_failed = old_tip;
        const node::BlockIndexWorkOrder before;
        for (auto side_tip = side_tips.lower_bound(m_chain.Tip()->nChainWork); side_tip != side_tips.end();) {
            if (before(side_tip->second, m_chain.Tip())) {
                ++side_tip;
            } else {
                setBlockIndexCandidates.insert(side_tip->second);
                side_tip = side_tips.erase(side_tip);
            }
        }
    }
    m_chainman.CheckBlockIndex();
    if (!FinishInvalidation(lowest_failed)) return false;
    if (disconnected > 0) AnnounceInvalidation(*lowest_failed->pprev);
    return true;
}

// Of the disconnected blocks only the lowest counts as failed by itself.
void Chainstate::BarDisconnectedBlock(CBlockIndex& entry, CBlockIndex& lowest_failed)
{
    entry.nStatus |= BLOCK_FAILED_VALID;
    m_blockman.MarkDirty(&entry);
    setBlockIndexCandidates.erase(&entry);
    setBlockIndexCandidates.insert(entry.pprev);
    if (lowest_failed.pprev == &entry && (lowest_failed.nStatus & BLOCK_FAILED_VALID)) {
        lowest_failed.nStatus = (lowest_failed.nStatus ^ BLOCK_FAILED_VALID) | BLOCK_FAILED_ANCESTOR;
        m_blockman.MarkDirty(&lowest_failed);
    }
}

bool Chainstate::FinishInvalidation(CBlockIndex* entry)
{
    const UniqueLock lock{cs_main};
    if (m_chain.Contains(*entry)) return false;
    MarkFailed(entry);
    // Blocks may have arrived meanwhile.
    for (auto& [hash, other] : m_blockman.m_block_index) {
        if (CanBeTip(other) && !node::BlockIndexWorkOrder{}(&other, m_chain.Tip())) {
            setBlockIndexCandidates.insert(&other);
        }
    }
    InvalidChainFound(entry);
    return true;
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

void Chainstate::ClearBlockFailureFlags(CBlockIndex* entry)
{
    FATAL_CHECK(cs_main.IsHeld());
    std::vector<CBlockIndex*> failed = m_blockman.ListAllBlockIndices();
    std::erase_if(failed, [](const CBlockIndex* other) { return !(other->nStatus & BLOCK_FAILED_MASK); });
    std::ranges::sort(failed, node::BlockIndexHeightOrder{}); // a parent's failure is one of its children's
    for (CBlockIndex* other : failed) {
        const bool is_reconsidered =
            other->GetAncestor(entry->nHeight) == entry || entry->GetAncestor(other->nHeight) == other;
        // Other branches come back as well, unless they failed for their own sake.
        if (!is_reconsidered && (other->nStatus & BLOCK_FAILED_VALID)) continue;
        if (other->pprev && (other->pprev->nStatus & BLOCK_FAILED_MASK)) continue;

        other->nStatus &= ~BLOCK_FAILED_MASK;
        m_blockman.MarkDirty(other);
        m_chainman.m_failed_block_set.erase(other);
        if (other == m_chainman.m_most_work_invalid) m_chainman.m_most_work_invalid = nullptr;
        m_chainman.OfferCandidate(*other);
    }
}

bool Chainstate::MarkPreciousBlock(BlockValidationState& state, CBlockIndex* entry)
{
    {
        const UniqueLock lock{cs_main};
        const arith_uint256& tip_work = m_chain.Tip()->nChainWork;
        if (entry->nChainWork < tip_work) return true;

        int32_t& next_id = m_chainman.m_precious_sequence_id;
        // Once the chain has grown, earlier preferences no longer matter.
        if (tip_work > m_chainman.m_precious_chain_work) next_id = -1;
        m_chainman.m_precious_chain_work = tip_work;

        // An earlier preference may have left the tip an id below the count.
        constexpr int32_t LOWEST_ID = std::numeric_limits<int32_t>::min();
        next_id = std::min(next_id, std::max(m_chain.Tip()->nSequenceId, LOWEST_ID + 1) - 1);
        setBlockIndexCandidates.erase(entry); // while its place in the order changes
        entry->nSequenceId = next_id;
        if (next_id > LOWEST_ID) --next_id;
        if (CanBeTip(*entry)) {
            setBlockIndexCandidates.insert(entry);
            DropCandidatesBelowTip();
        }
    }
    return ActivateBestChain(state);
}
