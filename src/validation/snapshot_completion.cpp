/*
 * Decides whether a loaded UTXO snapshot agrees with the coins that the background chain has
 * worked out by itself. MaybeCompleteSnapshotValidation compares heights and hashes first, then
 * has CompareCoinsWithSnapshot flush and hash the background coins. A match disables the
 * background chainstate. A refuted snapshot goes to DiscardInvalidSnapshot, which makes the
 * background chainstate active again, moves the snapshot's coins aside and raises a fatal error.
 * GiveUpSnapshot is the other way out, for when a chain with more work leaves out the snapshot's
 * block.
 */
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "storage/coin_statistics.h"
#include "storage/utxo_snapshot.h"
#include "system/files.h"
#include "util/build_info.h"
#include "util/checks.h"
#include "util/interrupts.h"
#include "util/paths.h"
#include "util/translation.h"
#include "util/version.h"
#include "validation/chainstate_manager.h"

#include <filesystem>
#include <system_error>

namespace {

// Keeps the coins of a refuted snapshot for whoever looks into it, where no start will find them.
util::Outcome<void> InvalidateCoinsDBOnDisk(Chainstate& snapshot_chainstate)
{
    FATAL_CHECK(snapshot_chainstate.m_from_snapshot_blockhash);
    // The path is read before the views are destroyed, because the database that knows it goes
    // with them. The views in turn must be gone before the rename, so that no open database works
    // on files that move.
    const std::optional<std::filesystem::path> directory = snapshot_chainstate.CoinsDB().StoragePath();
    FATAL_CHECK(directory);
    snapshot_chainstate.DestroyCoinsViews();

    std::filesystem::path target = *directory;
    // += extends the last name and adds no separator: /data/coins becomes /data/coins_INVALID, a
    // sibling in the same parent, where /= would have named a child of the directory itself.
    target += "_INVALID";
    const std::string from = PathToUtf8String(*directory);
    const std::string to = PathToUtf8String(target);
    LOG_INFO("[snapshot] renaming snapshot datadir %s to %s\n", from, to);
    try {
        std::filesystem::rename(*directory, target);
    } catch (const std::filesystem::filesystem_error& error) {
        LOG_INFO("%s: error renaming file '%s' -> '%s': %s\n", __func__, from, to, error.what());
        return tinyformat::formatBilingual(
            Tr("Rename of '%s' -> '%s' failed. You should resolve this by manually moving or deleting the "
               "invalid snapshot directory %s, otherwise you will encounter the same error again on the next "
               "startup."),
            from, to, from);
    }
    return {};
}

} // namespace

// Goes back to the validated chain and stops the node.
void ChainstateManager::DiscardInvalidSnapshot(int snapshot_tip_height, int base_height)
{
    bilingual_str message = tinyformat::formatBilingual(
        Tr("%s failed to validate the -assumeutxo snapshot state. This indicates a hardware problem, or "
           "a bug in the software, or a bad software modification that allowed an invalid snapshot to "
           "be loaded. As a result of this, the node will shut down and stop using any state that was "
           "built on the snapshot, resetting the chain height from %d to %d. On the next restart, the "
           "node will resume syncing from %d without using any snapshot data. Please report this "
           "incident to %s, including how you obtained the snapshot. The invalid snapshot chainstate "
           "will be left on disk in case it is helpful in diagnosing the issue that caused this error."),
        PRODUCT_NAME, snapshot_tip_height, base_height, base_height, QUORVANE_ISSUE_ADDRESS);
    LOG_ERROR("[snapshot] !!! %s\n", message.untranslated);
    LOG_ERROR("[snapshot] deleting snapshot, reverting to validated chain, and stopping node\n");

    // The active chainstate changes before InvalidateCoinsDBOnDisk destroys the snapshot's views,
    // so that m_active_chainstate does not point at a chainstate without coins.
    m_active_chainstate = m_ibd_chainstate.get();
    m_snapshot_chainstate->m_disabled = true;
    FATAL_CHECK(IsUsable(m_ibd_chainstate.get()));
    // A failed rename does not stop the discard. Its text joins the message, so that one fatal
    // error tells both what happened and what has to be moved by hand.
    if (const util::Outcome<void> renamed = InvalidateCoinsDBOnDisk(*m_snapshot_chainstate); !renamed) {
        message += UntranslatedString("\n") + OutcomeErrorText(renamed);
    }
    GetNotifications().fatalErrorRaised(message);
}

// Needs cs_main, and may hold it for minutes while the coins are hashed. NOT_APPLICABLE and
// STATS_UNAVAILABLE leave both chainstates as they are; the other outcomes disable one of the two.
SnapshotCheckOutcome ChainstateManager::MaybeCompleteSnapshotValidation()
{
    FATAL_CHECK(cs_main.IsHeld());
    if (m_ibd_chainstate.get() == m_active_chainstate || !IsUsable(m_snapshot_chainstate.get()) ||
        !IsUsable(m_ibd_chainstate.get()) || !m_ibd_chainstate->m_chain.Tip()) {
        return SnapshotCheckOutcome::NOT_APPLICABLE;
    }
    // Taken while the snapshot is still active, as DiscardInvalidSnapshot reports the height that
    // is given up.
    const int snapshot_tip_height = ActiveChain().Height();
    const std::optional<int> base_height = GetSnapshotBaseHeight();
    FATAL_CHECK(base_height);
    const CBlockIndex& validated_tip = *m_ibd_chainstate->m_chain.Tip();
    // With a base at height 1000, a validated tip at 999 has to wait. A tip at 1001 goes on, and
    // as its hash is not that of the base block, it ends as BASE_MISMATCH.
    if (validated_tip.nHeight < *base_height) return SnapshotCheckOutcome::NOT_APPLICABLE;

    const std::optional<uint256> base_hash = SnapshotBlockhash();
    FATAL_CHECK(base_hash);
    SnapshotCheckOutcome outcome = SnapshotCheckOutcome::VALIDATED;
    if (validated_tip.GetBlockHash() != *base_hash) {
        LOG_INFO("[snapshot] supposed base block %s does not match the snapshot base block %s (height %d). "
                 "Snapshot is not valid.\n",
                 validated_tip.ToString(), base_hash->ToString(), *base_height);
        outcome = SnapshotCheckOutcome::BASE_MISMATCH;
    } else {
        FATAL_CHECK(validated_tip.nHeight == *base_height);
        try {
            outcome = CompareCoinsWithSnapshot(*base_height);
        } catch (const dbwrapper_error& error) {
            // A failed read says nothing about the snapshot's coins, so the node reports the error
            // but does not discard the snapshot.
            GetNotifications().fatalErrorRaised(UntranslatedString(error.what()));
            outcome = SnapshotCheckOutcome::STATS_UNAVAILABLE;
        }
    }
    // The next start looks again.
    if (outcome == SnapshotCheckOutcome::STATS_UNAVAILABLE) return outcome;
    // A wrong base block, a wrong hash and a height without assumeutxo data are treated alike: the
    // snapshot is discarded.
    if (outcome != SnapshotCheckOutcome::VALIDATED) {
        DiscardInvalidSnapshot(snapshot_tip_height, *base_height);
        return outcome;
    }
    LOG_INFO("[snapshot] snapshot beginning at %s has been fully validated\n", base_hash->ToString());
    // Disabled before the caches are rebalanced, so that the background chainstate is already out
    // of use when memory is shared out.
    m_ibd_chainstate->m_disabled = true;
    MaybeRebalanceCaches();
    return outcome;
}

// Tells whether the block is the snapshot's base or one of its ancestors. With a base at height
// 1000, a block at 900 passes only if it is the very index entry that the base descends from; a
// rival at 900 does not. The answer is false for a chainstate of any role but ASSUMEDVALID.
bool ChainstateManager::IsHeldBySnapshot(Chainstate& chainstate, const CBlockIndex& entry) const
{
    FATAL_CHECK(cs_main.IsHeld());
    if (chainstate.GetChainstateRole() != ChainstateRole::ASSUMEDVALID) return false;
    return chainstate.SnapshotBase()->GetAncestor(entry.nHeight) == &entry;
}

bool ChainstateManager::GiveUpSnapshot(BlockValidationState& state)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Without its mark, the next start removes the snapshot's coins.
    if (const auto directory = m_snapshot_chainstate->CoinsDB().StoragePath()) {
        // With an error code the removal does not throw, so a mark that is missing or cannot be
        // removed does not keep the fatal error below from being raised.
        std::error_code ignored;
        std::filesystem::remove(*directory / SNAPSHOT_BLOCKHASH_FILENAME, ignored);
        // Removing a file changes its directory, and the directory must be synced for the removal
        // to outlast a power cut.
        SyncDirectoryEntry(*directory);
    }
    return ReportFatalError(
        GetNotifications(), state,
        TranslatedLiteralToBilingual(
            Tr("A chain with more work leaves out the block of the loaded UTXO snapshot. The node stops, and "
               "goes on without the snapshot when it is started again.")));
}

SnapshotCheckOutcome ChainstateManager::CompareCoinsWithSnapshot(int base_height)
{
    // The count reads the database below the cache. Changes that are still in memory must be
    // written first, or the hash would miss them.
    if (!m_ibd_chainstate->ForceFlushStateToDisk()) return SnapshotCheckOutcome::STATS_UNAVAILABLE;
    const AssumeutxoEntry* expected = GetParams().SnapshotAtHeight(base_height);
    if (!expected) {
        LOG_INFO("[snapshot] assumeutxo data not found for height (%d) - refusing to validate snapshot\n",
                 base_height);
        return SnapshotCheckOutcome::NO_ASSUMEUTXO_DATA;
    }
    LOG_INFO("[snapshot] computing UTXO stats for background chainstate to validate snapshot - this could "
             "take a few minutes\n");
    const std::optional<CoinStatsRecord> actual = CountCoins(m_ibd_chainstate->CoinsDB());
    if (!actual) {
        // No record means either an interrupt or a failed count; only the failure is logged.
        if (!m_interrupt) LOG_INFO("[snapshot] failed to generate stats for validation coins db\n");
        return SnapshotCheckOutcome::STATS_UNAVAILABLE;
    }
    if (actual->set_hash != expected->utxoSetHash) {
        LOG_INFO("[snapshot] hash mismatch: actual=%s, expected=%s\n", actual->set_hash.ToString(),
                 expected->utxoSetHash.ToString());
        return SnapshotCheckOutcome::HASH_MISMATCH;
    }
    return SnapshotCheckOutcome::VALIDATED;
}

// The callback has no result by which to stop the count, so it throws. Interrupted is local to
// this function and the catch takes nothing else: a dbwrapper_error passes through to
// MaybeCompleteSnapshotValidation.
std::optional<CoinStatsRecord> ChainstateManager::CountCoins(const CCoinsViewDB& coins) const
{
    struct Interrupted {
    };
    try {
        return ComputeUTXOStats(UtxoSetHashKind::SERIALIZED, coins, m_blockman, [this] {
            if (m_interrupt) throw Interrupted{};
        });
    } catch (const Interrupted&) {
        return std::nullopt;
    }
}
