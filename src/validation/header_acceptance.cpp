/*
 * Decides whether a block header may join the block tree, and adds it when it may.
 * ProcessNewBlockHeaders takes cs_main and hands headers one by one to AcceptBlockHeader, which
 * answers at once for a known hash and otherwise runs CheckNewHeader: first the checks that need
 * no context, then the parent lookup, then the rules that depend on height and time. A header
 * whose caller does not vouch for enough work is never added. The reason for a refusal travels
 * back in the BlockValidationState. ReportHeadersPresync stands apart: it reports progress and
 * adds nothing to the tree.
 */
#include "consensus/header_checks.h"
#include "consensus/limits.h"
#include "consensus/proof_of_work.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <chrono>

namespace {

// How far the first block of a retarget period may go back behind the last one's time (BIP94).
constexpr int64_t MAX_TIMEWARP_SECONDS = 600;
constexpr std::chrono::milliseconds PRESYNC_REPORT_INTERVAL{250};

bool RejectHeader(BlockValidationState& state, const std::string& reason, const std::string& message)
{
    return state.Invalid(BlockValidationResult::BLOCK_INVALID_HEADER, reason, message);
}

bool CheckAuxPowHeight(const CBlockHeader& header, int height, const Consensus::ConsensusParams& consensus,
                       BlockValidationState& state)
{
    if (header.IsAuxpow() && height < consensus.auxpowStartHeight) {
        return RejectHeader(state, "early-auxpow-block", "merge-mined block before the auxpow start height");
    }
    // A negative legacyBlocksBefore turns this rule off. The bound itself is refused: with a value
    // of 100, nVersion 1 passes at height 99 and fails at height 100. The whole nVersion is
    // compared, so a version with further bits set is not touched here.
    if (header.nVersion == 1 && consensus.legacyBlocksBefore >= 0 && height >= consensus.legacyBlocksBefore) {
        return RejectHeader(state, "late-legacy-block", "legacy block after auxpow start");
    }
    return true;
}

bool CheckTime(const CBlockHeader& header, const CBlockIndex& parent,
               const Consensus::ConsensusParams& consensus, BlockValidationState& state)
{
    const int64_t time = header.nTime;
    // Equality fails too: the time must be strictly later than the parent's median.
    if (time <= parent.MedianTimePast()) {
        return RejectHeader(state, "time-too-old", "block's timestamp is too early");
    }
    // The height tested is the new block's. With an interval of 2016 and a parent at height 2015
    // the rule applies: if the parent's time is 10000, a time of 9400 passes and 9399 is refused.
    if (consensus.enforceBip94 && (parent.nHeight + 1) % consensus.RetargetInterval() == 0 &&
        time < parent.GetBlockTime() - MAX_TIMEWARP_SECONDS) {
        return RejectHeader(state, "time-timewarp-attack",
                            "block's timestamp is too early on diff adjustment block");
    }
    // The limit moves with the node's clock, so the same header can pass later. Its own result
    // code keeps it apart from headers that break a lasting rule.
    if (time > GetMockableTimeSeconds() + MAX_FUTURE_BLOCK_SECONDS) {
        return state.Invalid(BlockValidationResult::BLOCK_TIME_FUTURE, "time-too-new",
                             "block timestamp too far in the future");
    }
    return true;
}

bool CheckVersion(const CBlockHeader& header, int height, const Consensus::ConsensusParams& consensus,
                  BlockValidationState& state)
{
    // Each line retires older versions from its height on, that height included. A version 2
    // header is refused from bip66Height on, whatever the other two heights are.
    if ((header.nVersion < 2 && height >= consensus.bip34Height) ||
        (header.nVersion < 3 && height >= consensus.bip66Height) ||
        (header.nVersion < 4 && height >= consensus.bip65Height)) {
        return RejectHeader(state, tinyformat::formatString("bad-version(0x%08x)", header.nVersion),
                            tinyformat::formatString("rejected nVersion=0x%08x block", header.nVersion));
    }
    return true;
}

// The percentage of a chain that a header at the height and time has behind it.
double HeaderProgress(int64_t height, int64_t time, int64_t target_spacing)
{
    // Estimates the blocks still to come from the age of the header. At height 900, 6000 seconds
    // old with a spacing of 60, 100 blocks are left and the result is 100 * 900 / 1000 = 90. A
    // time ahead of the clock counts as no blocks left.
    const int64_t blocks_left = std::max<int64_t>(0, (GetMockableTimeSeconds() - time) / target_spacing);
    return 100.0 * height / (height + blocks_left);
}

} // namespace

// The first rule broken fills state and ends the checks, so their order decides which reason is
// reported. The parent must not be null.
bool ContextualCheckBlockHeader(const CBlockHeader& header, BlockValidationState& state,
                                const ChainstateManager& chainman, const CBlockIndex* parent)
{
    FATAL_CHECK(parent != nullptr);
    const Consensus::ConsensusParams& consensus = chainman.GetConsensus();
    const int height = parent->nHeight + 1;

    if (!CheckAuxPowHeight(header, height, consensus, state)) return false;
    // Only the exact value passes: a harder target than the computed one is refused as well.
    if (header.nBits != ComputeNextWork(parent, &header, consensus)) {
        return RejectHeader(state, "bad-diffbits", "incorrect proof of work");
    }
    if (chainman.m_options.use_checkpoints) {
        const CBlockIndex* checkpoint =
            chainman.m_blockman.FindLastKnownCheckpoint(chainman.GetParams().checkpointData);
        // With the last known checkpoint at height 5000, a header for height 4999 is refused and
        // one for 5000 passes. AcceptBlockHeader returns known headers earlier, so through it this
        // only stops new forks.
        if (checkpoint && checkpoint->nHeight > height) {
            LOG_INFO("ERROR: %s: forked chain older than last checkpoint (height %d)\n", __func__, height);
            return state.Invalid(BlockValidationResult::BLOCK_CHECKPOINT, "bad-fork-prior-to-checkpoint");
        }
    }
    return CheckTime(header, *parent, consensus, state) && CheckVersion(header, height, consensus, state);
}

bool ChainstateManager::AcceptBlockHeader(const CBlockHeader& header, BlockValidationState& state,
                                          CBlockIndex** out_entry, bool min_pow_checked)
{
    FATAL_CHECK(cs_main.IsHeld());
    const uint256 hash = header.GetHash();
    // The genesis block has no parent to look up, so it skips both the search and the checks and
    // goes on to min_pow_checked.
    if (hash != GetConsensus().hashGenesisBlock) {
        if (CBlockIndex* known = m_tree.Find(hash)) {
            // Set even when the call then fails with duplicate-invalid, so a caller has to look at
            // the result before using the entry.
            if (out_entry) *out_entry = known;
            if (!(known->nStatus & BLOCK_FAILED_MASK) || !m_blockman.m_blockfiles_indexed) return true;
            LOG_DEBUG(LogCategory::VALIDATION, "%s: block %s is marked invalid\n", __func__, hash.ToString());
            return state.Invalid(BlockValidationResult::BLOCK_CACHED_INVALID, "duplicate-invalid");
        }
        if (!CheckNewHeader(header, hash, state)) return false;
    }
    // This comes after the checks, so a broken header is reported with its own fault and not as
    // low work. Nothing has been stored yet: headers without proven work leave no entry behind.
    if (!min_pow_checked) {
        LOG_DEBUG(LogCategory::VALIDATION,
                  "%s: not adding new block header %s, missing anti-dos proof-of-work validation\n", __func__,
                  hash.ToString());
        return state.Invalid(BlockValidationResult::BLOCK_HEADER_LOW_WORK, "too-little-chainwork");
    }

    CBlockIndex& entry = m_tree.AddHeader(header);
    if (out_entry) *out_entry = &entry;
    const std::string news =
        tinyformat::formatString("Saw new header hash=%s height=%d", hash.ToString(), entry.nHeight);
    if (IsInitialBlockDownload()) {
        LOG_DEBUG(LogCategory::VALIDATION, "%s\n", news);
    } else {
        LOG_INFO("%s\n", news);
    }
    return true;
}

bool ChainstateManager::CheckNewHeader(const CBlockHeader& header, const uint256& hash,
                                       BlockValidationState& state)
{
    if (!CheckBlockHeader(header, state, GetConsensus())) {
        LOG_DEBUG(LogCategory::VALIDATION, "AcceptBlockHeader: Consensus::CheckBlockHeader: %s, %s\n",
                  hash.ToString(), state.ToString());
        return false;
    }
    // Headers have to arrive parents first, since the parent must already be in the tree.
    CBlockIndex* parent = m_tree.Find(header.hashPrevBlock);
    if (!parent) {
        LOG_DEBUG(LogCategory::VALIDATION, "header %s has prev block not found: %s\n", hash.ToString(),
                  header.hashPrevBlock.ToString());
        return state.Invalid(BlockValidationResult::BLOCK_MISSING_PREV, "prev-blk-not-found");
    }
    // A reindex also keeps what follows an invalid block: that may be reconsidered.
    if ((parent->nStatus & BLOCK_FAILED_MASK) && m_blockman.m_blockfiles_indexed) {
        LOG_DEBUG(LogCategory::VALIDATION, "header %s has prev block invalid: %s\n", hash.ToString(),
                  header.hashPrevBlock.ToString());
        return state.Invalid(BlockValidationResult::BLOCK_INVALID_PREV, "bad-prevblk");
    }
    if (!ContextualCheckBlockHeader(header, state, *this, parent) || !CheckAuxPowIsMarked(header, state)) {
        LOG_DEBUG(LogCategory::VALIDATION,
                  "AcceptBlockHeader: Consensus::ContextualCheckBlockHeader: %s, %s\n", hash.ToString(),
                  state.ToString());
        return false;
    }
    return true;
}

bool ChainstateManager::ProcessNewBlockHeaders(std::span<const CBlockHeader> headers, bool min_pow_checked,
                                               BlockValidationState& state, const CBlockIndex** out_entry)
{
    const CBlockIndex* last = nullptr;
    {
        const UniqueLock lock{cs_main};
        for (const CBlockHeader& header : headers) {
            // AcceptBlockHeader also fills this for a known invalid header. The local variable
            // keeps such an entry out of out_entry, which thus stays at the last accepted header,
            // or untouched if there was none.
            CBlockIndex* entry = nullptr;
            const bool accepted = AcceptBlockHeader(header, state, &entry, min_pow_checked);
            // Runs before the result is looked at, so a refusal is checked as well. It locks
            // cs_main again, which therefore has to be a recursive mutex.
            CheckBlockIndex();
            if (!accepted) return false;
            last = entry;
            if (out_entry) *out_entry = entry;
        }
    }
    // AnnounceHeaderTip stands first so that it is called whether or not the initial download is
    // running.
    if (AnnounceHeaderTip() && IsInitialBlockDownload() && last) {
        LOG_INFO("Synchronizing blockheaders, height: %d (~%.2f%%)\n", last->nHeight,
                 HeaderProgress(last->nHeight, last->GetBlockTime(), GetConsensus().targetSpacing));
    }
    return true;
}

void ChainstateManager::ReportHeadersPresync(const arith_uint256& /*work*/, int64_t height, int64_t timestamp)
{
    {
        const UniqueLock lock{cs_main};
        // With a chain of enough work the synchronisation is over.
        const CBlockIndex* best_header = m_tree.BestHeader();
        if (best_header && best_header->nChainWork >= ToArith256(GetConsensus().nMinimumChainWork)) {
            return;
        }
        const auto now = GetMockableSteadyTime();
        // The time of the last report is read and written under cs_main, so two threads cannot
        // both pass. After a report at 1000 ms, one at 1249 ms is dropped and one at 1250 ms goes
        // out.
        if (now < m_last_presync_report + PRESYNC_REPORT_INTERVAL) return;
        m_last_presync_report = now;
    }
    // The lock taken above is released by now, so the notification handler does not run under it.
    const bool in_initial_download = IsInitialBlockDownload();
    GetNotifications().headerTipChanged(SyncStateFor(in_initial_download, m_blockman.m_blockfiles_indexed),
                                        height, timestamp, /*presync=*/true);
    if (in_initial_download) {
        LOG_INFO("Pre-synchronizing blockheaders, height: %d (~%.2f%%)\n", height,
                 HeaderProgress(height, timestamp, GetConsensus().targetSpacing));
    }
}
