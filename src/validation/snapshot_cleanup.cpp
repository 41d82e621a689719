/*
 * Deletes coin databases and swaps chainstate folders once a snapshot is given up or has been
 * validated. ValidatedSnapshotCleanup closes both chainstates, renames the old folder out of the
 * way, moves the snapshot's folder into its place and then deletes the old coins.
 * FinishSnapshotCleanup completes that sequence from the folder names alone if it was cut off.
 * Both rely on DeleteCoinsDBFromDisk for the removal, as does DeleteSnapshotChainstate, which
 * returns to the ordinary chainstate.
 */
#include "validation/snapshot_cleanup.h"

#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "storage/key_value_database.h"
#include "storage/utxo_snapshot.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/paths.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"

#include <optional>
#include <system_error>

namespace fs = std::filesystem;

namespace {

constexpr const char* UNNEEDED_SUFFIX = "_todelete";

// None without coins, or with coins in memory.
std::optional<fs::path> CoinsDirectory(Chainstate* chainstate)
{
    return chainstate && chainstate->CanFlushToDisk() ? chainstate->CoinsDB().StoragePath() : std::nullopt;
}

void RemoveUnneededCoins(const fs::path& directory)
{
    // Coins that began as a snapshot's still have its mark.
    const bool is_snapshot = fs::exists(directory / SNAPSHOT_BLOCKHASH_FILENAME);
    if (DeleteCoinsDBFromDisk(directory, is_snapshot)) {
        LOG_INFO("[snapshot] deleted background chainstate directory (%s)\n", PathToUtf8String(directory));
    } else {
        // A failure is only logged, since the renamed folder is no longer in use.
        // FinishSnapshotCleanup tries again as long as it exists.
        LOG_INFO("Deletion of %s failed. Please remove it manually, as the directory is now unnecessary.\n",
                 PathToUtf8String(directory));
    }
}

void RenameOrStop(const fs::path& from, const fs::path& to, kernel::Notifications& notifications)
{
    try {
        fs::rename(from, to);
    } catch (const fs::filesystem_error& error) {
        LOG_ERROR("[snapshot] Error renaming path (%s) -> (%s): %s\n", PathToUtf8String(from),
                  PathToUtf8String(to), FilesystemErrorText(error));
        notifications.fatalErrorRaised(tinyformat::formatBilingual(
            Tr("Rename of '%s' -> '%s' failed. Cannot clean up the background chainstate leveldb directory."),
            PathToUtf8String(from), PathToUtf8String(to)));
        // Passed on so that the caller does not go on to delete coins after a move that failed.
        throw;
    }
}

} // namespace

bool DeleteCoinsDBFromDisk(const fs::path& directory, bool is_snapshot)
{
    const std::string directory_text = PathToUtf8String(directory);
    if (is_snapshot) {
        const fs::path base_file = directory / SNAPSHOT_BLOCKHASH_FILENAME;
        std::error_code error;
        // A crash may have left it unfinished.
        fs::remove(directory / UNFINISHED_BLOCKHASH_FILENAME, error);
        // A missing file gives false without an error, hence the two separate messages. The mark
        // goes before the database: if a crash follows, IsSnapshotComplete does not take the
        // remains for a finished load.
        const bool removed = fs::remove(base_file, error);
        if (error) {
            LOG_INFO("[snapshot] failed to remove file %s: %s\n", PathToUtf8String(base_file),
                     error.message());
        } else if (!removed) {
            LOG_INFO("[snapshot] snapshot chainstate dir being removed lacks %s file\n",
                     SNAPSHOT_BLOCKHASH_FILENAME);
        }
    }
    LOG_INFO("Removing leveldb dir at %s\n", directory_text);
    const bool destroyed = DestroyLevelDB(directory);
    if (!destroyed) LOG_INFO("error: leveldb DestroyDB call failed on %s\n", directory_text);
    // LevelDB can report success and still leave a folder that holds files of others, so the
    // folder itself is looked for too.
    return destroyed && !fs::exists(directory);
}

bool ChainstateManager::DeleteSnapshotChainstate()
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(m_snapshot_chainstate);
    FATAL_CHECK(m_ibd_chainstate);
    const std::optional<fs::path> directory = node::FindSnapshotChainstateDir(m_options.datadir);
    FATAL_CHECK(directory);
    if (!DeleteCoinsDBFromDisk(*directory, /*is_snapshot=*/true)) {
        LOG_INFO("Deletion of %s failed. Please remove it manually to continue reindexing.\n",
                 PathToUtf8String(*directory));
        // No member has been changed yet, so the snapshot chainstate stays the active one.
        return false;
    }
    m_active_chainstate = m_ibd_chainstate.get();
    m_active_chainstate->m_candidates.EndAtSnapshot(false);
    // Has to be read before the reset below destroys the snapshot chainstate.
    m_active_chainstate->m_mempool = m_snapshot_chainstate->m_mempool;
    m_snapshot_chainstate.reset();
    return true;
}

bool ChainstateManager::ValidatedSnapshotCleanup()
{
    FATAL_CHECK(cs_main.IsHeld());
    // The paths are copied now, because after DropChainstates there is no chainstate left to ask.
    const std::optional<fs::path> validated = CoinsDirectory(m_ibd_chainstate.get());
    const std::optional<fs::path> snapshot = CoinsDirectory(m_snapshot_chainstate.get());
    if (!IsSnapshotValidated()) return false;
    if (!validated || !snapshot) {
        LOG_INFO("[snapshot] snapshot chainstate cleanup cannot happen with in-memory chainstates. You are "
                 "testing, right?\n");
        return false;
    }
    DropChainstates(); // closes both databases
    FATAL_CHECK(GetAll().empty());

    const std::string validated_text = PathToUtf8String(*validated);
    LOG_INFO("[snapshot] deleting background chainstate directory (now unnecessary) (%s)\n", validated_text);
    fs::path unneeded = *validated;
    // Appends to the name without a separator, so "chainstate" becomes "chainstate_todelete"
    // beside it and not a folder inside it.
    unneeded += UNNEEDED_SUFFIX;
    RenameOrStop(*validated, unneeded, GetNotifications());
    LOG_INFO("[snapshot] moving snapshot chainstate (%s) to default chainstate directory (%s)\n",
             PathToUtf8String(*snapshot), validated_text);
    RenameOrStop(*snapshot, *validated, GetNotifications());

    // Brings both renames to the disk before the old coins are deleted. Otherwise a crash could
    // bring back the old names with their coins already gone.
    SyncDirectoryEntry(validated->parent_path());
    RemoveUnneededCoins(unneeded);
    return true;
}

void ChainstateManager::FinishSnapshotCleanup()
{
    const fs::path validated = m_options.datadir / "chainstate";
    fs::path unneeded = validated;
    unneeded += UNNEEDED_SUFFIX;
    // The renamed folder is the sign of a cleanup that has begun but not ended; without it there
    // is nothing to do.
    if (!fs::exists(unneeded)) return;
    const std::optional<fs::path> snapshot = node::FindSnapshotChainstateDir(m_options.datadir);
    // If the default folder is missing, the crash came between the two renames, and the second is
    // made up for here. If it exists, both were done and just the deletion remains.
    if (snapshot && !fs::exists(validated)) RenameOrStop(*snapshot, validated, GetNotifications());
    RemoveUnneededCoins(unneeded);
}
