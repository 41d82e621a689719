/*
 * Rereads the newest blocks and tests them against the coins by undoing them in a scratch cache
 * and, at level 4, connecting them again. VerifyDB hands over to a VerificationRun, whose Run
 * first calls WalkBack, from the tip towards older blocks. WalkBack sends blocks through
 * CheckStoredBlock, which from level 3 on ends in Disconnect; Reconnect then climbs from where the
 * walk stopped back to the tip. An empty optional from these steps means to go on, a filled one
 * ends the run.
 */
#include "validation/chain_verifier.h"

#include "consensus/block_checks.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/interrupts.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <optional>

namespace {

void ReportVerification(kernel::Notifications& notifications, int percent)
{
    notifications.reportProgress(TranslatedLiteralToBilingual(Tr("Verifying blocks…")), percent,
                                 /*resume_possible=*/false);
}

// One run over the newest blocks: back from the tip, and at the highest level forward again.
class VerificationRun
{
public:
    // Out-of-range arguments are brought into range: level 7 becomes 4, and on a chain of height
    // 200 a depth of 0 or 500 becomes 200. The depth is computed from m_tip_height, which must
    // therefore stay declared before m_depth.
    VerificationRun(kernel::Notifications& notifications, Chainstate& chainstate,
                    const Consensus::ConsensusParams& consensus, CCoinsView& coins_view, int level, int depth)
        : m_notifications{notifications}, m_chainstate{chainstate}, m_blockman{chainstate.m_blockman},
          m_consensus{consensus}, m_level{std::clamp(level, 0, 4)}, m_tip_height{chainstate.m_chain.Height()},
          m_depth{depth <= 0 || depth > m_tip_height ? m_tip_height : depth}, m_coins{&coins_view}
    {
    }

    VerifyOutcome Run();

private:
    // Each gives an outcome when the run ends there.
    std::optional<VerifyOutcome> WalkBack();
    std::optional<VerifyOutcome> CheckStoredBlock(const CBlockIndex& entry);
    std::optional<VerifyOutcome> Disconnect(const CBlock& block, const CBlockIndex& entry);
    std::optional<VerifyOutcome> Reconnect();

    bool IsInterrupted() const { return bool{m_chainstate.m_chainman.m_interrupt}; }
    bool MayLackData() const { return m_blockman.IsPruneMode(); }
    void ReportProgress(int percent);

    kernel::Notifications& m_notifications;
    Chainstate& m_chainstate;
    node::BlockManager& m_blockman;
    const Consensus::ConsensusParams& m_consensus;
    const int m_level;
    const int m_tip_height;
    const int m_depth;

    CCoinsViewCache m_coins; // thrown away in the end
    BlockValidationState m_state;
    // After the walk this is the newest block that was not examined, and the one Reconnect starts
    // above.
    CBlockIndex* m_stopped_at{nullptr};
    const CBlockIndex* m_failure{nullptr}; // the lowest block that did not fit the coins
    // Counts the transactions undone cleanly since the last unclean block, so it stays 0 below
    // level 3.
    int m_good_transactions{0};
    int m_reported_tenths{0};
    bool m_skipped_disconnect_checks{false};
    bool m_skipped_missing_data{false};
};

VerifyOutcome VerificationRun::Run()
{
    LOG_INFO("Verifying last %i blocks at level %i\n", m_depth, m_level);
    LOG_INFO("Verification progress: 0%%\n");
    if (const auto outcome = WalkBack()) return *outcome;
    // The walk goes on after an unclean block, so the verdict falls here. With the tip at 200 and
    // the lowest such block at 198, the message speaks of the last 3 blocks.
    if (m_failure) {
        LOG_INFO("Verification error: coin database inconsistencies found (last %i blocks, %i good "
                 "transactions before that)\n",
                 m_tip_height - m_failure->nHeight + 1, m_good_transactions);
        return VerifyOutcome::Corrupted;
    }
    if (m_skipped_disconnect_checks) {
        LOG_INFO("Skipped verification of level >=3 (insufficient database cache size). Consider increasing "
                 "-dbcache.\n");
    }
    const int checked_blocks = m_tip_height - m_stopped_at->nHeight;
    // Reconnecting needs a cache that went back as far as the walk did. After a skipped
    // disconnection it still stands at a higher block, and the blocks above m_stopped_at would not
    // fit it.
    if (m_level >= 4 && !m_skipped_disconnect_checks) {
        if (const auto outcome = Reconnect()) return *outcome;
    }
    LOG_INFO("Verification: No coin database inconsistencies in last %i blocks (%i transactions)\n",
             checked_blocks, m_good_transactions);
    // When both kinds of skipping happened, the lack of cache is the one returned.
    if (m_skipped_disconnect_checks) return VerifyOutcome::SkippedDisconnectChecks;
    return m_skipped_missing_data ? VerifyOutcome::SkippedMissingData : VerifyOutcome::Ok;
}

std::optional<VerifyOutcome> VerificationRun::WalkBack()
{
    // At level 4 the walk back fills just the first half of the progress, and Reconnect the
    // second. At depth 6, 3 finished blocks give 25 percent there and 50 at lower levels.
    const double whole = m_level >= 4 ? 50 : 100;
    m_stopped_at = m_chainstate.m_chain.Tip();
    for (; m_stopped_at->pprev; m_stopped_at = m_stopped_at->pprev) {
        const int done = m_tip_height - m_stopped_at->nHeight;
        ReportProgress(double(done) / m_depth * whole);
        // Tested before the block is read: with the tip at 200 and depth 6, blocks 200 to 195 are
        // checked and the walk stops at 194. The genesis block, which has no parent, ends the loop
        // unchecked.
        if (done >= m_depth) break;
        // What led to the coins of a snapshot was never connected to them.
        const bool is_snapshot_base = m_stopped_at == m_chainstate.SnapshotBase();
        if (is_snapshot_base || (MayLackData() && !(m_stopped_at->nStatus & BLOCK_HAVE_DATA))) {
            LOG_INFO("VerifyDB(): block verification stopping at height %d (no data). This could be due to "
                     "pruning or use of an assumeutxo snapshot.\n",
                     m_stopped_at->nHeight);
            m_skipped_missing_data = true;
            break;
        }
        if (const auto outcome = CheckStoredBlock(*m_stopped_at)) return outcome;
        if (IsInterrupted()) return VerifyOutcome::Interrupted;
    }
    return std::nullopt;
}

std::optional<VerifyOutcome> VerificationRun::CheckStoredBlock(const CBlockIndex& entry)
{
    const std::string hash = entry.GetBlockHash().ToString();
    CBlock block;
    if (!m_blockman.ReadBlock(block, entry)) {
        LOG_INFO("Verification error: ReadBlock failed at %d, hash=%s\n", entry.nHeight, hash);
        return VerifyOutcome::Corrupted;
    }
    if (m_level >= 1 && !CheckBlock(block, m_state, m_consensus)) {
        LOG_INFO("Verification error: found bad block at %d, hash=%s (%s)\n", entry.nHeight, hash,
                 m_state.ToString());
        return VerifyOutcome::Corrupted;
    }
    CBlockUndo undo;
    // A block whose index entry has no undo position passes this level without a read.
    if (m_level >= 2 && !entry.UndoFilePos().IsNull() && !m_blockman.ReadBlockUndo(undo, entry)) {
        LOG_INFO("Verification error: found bad undo data at %d, hash=%s\n", entry.nHeight, hash);
        return VerifyOutcome::Corrupted;
    }
    return m_level >= 3 ? Disconnect(block, entry) : std::nullopt;
}

std::optional<VerifyOutcome> VerificationRun::Disconnect(const CBlock& block, const CBlockIndex& entry)
{
    // Both caches together must fit the budget of the coins tip. This test has to precede the
    // comparison of best blocks: once a disconnection is skipped, the scratch cache lags behind
    // the walk, and that comparison would end the run as interrupted.
    const size_t usage = m_coins.DynamicMemoryUsage() + m_chainstate.CoinsTip().DynamicMemoryUsage();
    if (usage > m_chainstate.m_coinstip_cache_bytes) {
        m_skipped_disconnect_checks = true;
        return std::nullopt;
    }
    // A move to another block has failed on a full disk, and the node is about to stop.
    if (m_coins.GetBestBlock() != entry.GetBlockHash()) return VerifyOutcome::Interrupted;
    switch (m_chainstate.DisconnectBlock(block, &entry, m_coins)) {
    case DISCONNECT_FAILED:
        LOG_INFO("Verification error: irrecoverable inconsistency in block data at %d, hash=%s\n",
                 entry.nHeight, entry.GetBlockHash().ToString());
        return VerifyOutcome::Corrupted;
    // The view can still be used, so older blocks are undone too. As the walk goes downwards, the
    // last assignment leaves the lowest unclean block, and the count starts anew below it.
    case DISCONNECT_UNCLEAN:
        m_good_transactions = 0;
        m_failure = &entry;
        break;
    case DISCONNECT_OK: m_good_transactions += block.vtx.size(); break;
    }
    return std::nullopt;
}

std::optional<VerifyOutcome> VerificationRun::Reconnect()
{
    // The scratch cache stands at this block, so the first one to connect is its successor. At
    // depth 6 the progress starts at 50 and reaches 75 with 3 blocks left.
    CBlockIndex* entry = m_stopped_at;
    while (entry != m_chainstate.m_chain.Tip()) {
        ReportProgress(100 - int(double(m_tip_height - entry->nHeight) / m_depth * 50));
        entry = m_chainstate.m_chain.Next(*entry);
        const std::string hash = entry->GetBlockHash().ToString();
        CBlock block;
        if (!m_blockman.ReadBlock(block, *entry)) {
            LOG_INFO("Verification error: ReadBlock failed at %d, hash=%s\n", entry->nHeight, hash);
            return VerifyOutcome::Corrupted;
        }
        if (!m_chainstate.ConnectBlock(block, m_state, entry, m_coins)) {
            LOG_INFO("Verification error: found unconnectable block at %d, hash=%s (%s)\n", entry->nHeight,
                     hash, m_state.ToString());
            return VerifyOutcome::Corrupted;
        }
        if (IsInterrupted()) return VerifyOutcome::Interrupted;
    }
    return std::nullopt;
}

void VerificationRun::ReportProgress(int percent)
{
    // The ends of the scale are left to the verifier's constructor and destructor, which report 0
    // and 100.
    percent = std::clamp(percent, 1, 99);
    // Logs once per ten percent reached: 9 is silent, 14 logs, 19 is silent, 23 logs again.
    // Listeners are still told of every call.
    if (percent / 10 > m_reported_tenths) {
        LOG_INFO("Verification progress: %d%%\n", percent);
        m_reported_tenths = percent / 10;
    }
    ReportVerification(m_notifications, percent);
}

} // namespace

ChainDBVerifier::ChainDBVerifier(kernel::Notifications& notifications) : m_notifications{notifications}
{
    ReportVerification(m_notifications, 0);
}

// Runs however the verification ended, so the progress display is closed after errors and
// interruptions too.
ChainDBVerifier::~ChainDBVerifier() { m_notifications.reportProgress({}, 100, /*resume_possible=*/false); }

VerifyOutcome ChainDBVerifier::VerifyDB(Chainstate& chainstate, const Consensus::ConsensusParams& consensus,
                                        CCoinsView& coins_view, int check_level, int check_depth)
{
    FATAL_CHECK(cs_main.IsHeld());
    const CBlockIndex* tip = chainstate.m_chain.Tip();
    // A chain of just the genesis block has nothing to undo. Leaving here also keeps the run's
    // depth at 1 or more, which the progress computations divide by.
    if (!tip || !tip->pprev) return VerifyOutcome::Ok;
    return VerificationRun{m_notifications, chainstate, consensus, coins_view, check_level, check_depth}
        .Run();
}
