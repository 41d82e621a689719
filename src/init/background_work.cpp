/*
 * Does the long work beside a node's start and reacts to later events. LoadInBackground() is the
 * main path: it imports blocks, has StartIndexBackgroundSync() bring the indexes up to the chain,
 * then loads the mempool, and a failure or an interrupt on the way skips what follows. Before any
 * index starts, the one farthest behind is found and its blocks are looked for on disk. The
 * functions share the NodeContext and hold cs_main here just for short lookups.
 */
#include "init/background_work.h"

#include "common/args.h"
#include "index/base_index.h"
#include "interfaces/ui_signals.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "node/fatal_stop.h"
#include "node/mempool_file.h"
#include "node/node_context.h"
#include "system/files.h"
#include "system/process.h"
#include "util/checks.h"
#include "util/locks.h"
#include "util/paths.h"
#include "util/text.h"
#include "util/translation.h"
#include "validation/block_import.h"
#include "validation/chainstate_manager.h"

#include <cstdlib>
#include <optional>
#include <string>
#include <utility>

using tinyformat::formatString;

namespace {

// 50 << 20 is 52,428,800 bytes, or 50 MiB.
constexpr uint64_t DISK_SPACE_RESERVE_BYTES = 50 << 20;

void LoadMempoolFile(node::NodeContext& node)
{
    Chainstate& chainstate = node.chainman->GetActiveChainstate();
    CTxMemPool* const mempool = chainstate.GetMempool();
    if (!mempool) return;
    // Without persistence the path stays empty, but LoadMempool() and the mark below are still
    // reached.
    const std::filesystem::path path =
        node::MempoolPersistEnabled(*node.args) ? node::MempoolDatPath(*node.args) : std::filesystem::path{};
    LoadMempool(*mempool, path, chainstate, {.opener = OpenFileAtPath});
    // A load that was cut short by the interrupt is not marked as attempted.
    mempool->MarkLoadAttempted(!node.chainman->m_interrupt);
}

// The last block that the index has in common with the chain; null before the genesis block. With cs_main.
const CBlockIndex* FindIndexPosition(const ChainstateManager& chainman, const CBlockIndexChain& chain,
                                     const uint256& best_block)
{
    // If the index stopped at height 105 on a branch that left the chain after 103, this gives
    // block 103.
    return chain.FindFork(chainman.m_tree.Find(best_block));
}

// The name travels along so that StartIndexBackgroundSync() can tell the user which index is in
// the way.
struct IndexStart {
    const CBlockIndex* block; // null: from the genesis block on
    std::string index_name;
};

// Where the index that is farthest behind goes on; none when all are up to date.
std::optional<IndexStart> FindOldestIndexStart(const node::NodeContext& node, const CBlockIndexChain& chain)
{
    std::optional<IndexStart> oldest;
    for (const BaseIndex* index : node.indexes) {
        const IndexSyncSummary summary = index->Summarize();
        if (summary.synced) continue;
        const UniqueLock lock{cs_main};
        const CBlockIndex* const position = FindIndexPosition(*node.chainman, chain, summary.best_block_hash);
        // oldest->block is not null here, because a null position ends the loop below. Of indexes
        // at heights 120, 80 and 80 the second is chosen: on a tie the earlier one stays.
        if (oldest && position && position->nHeight >= oldest->block->nHeight) continue;
        oldest = IndexStart{position, summary.name};
        // No index can be farther behind than one that has to begin with the genesis block.
        if (!position) break;
    }
    return oldest;
}

bool HasBlocksForIndexes(const ChainstateManager& chainman, const CBlockIndexChain& chain,
                         const IndexStart& start)
{
    const UniqueLock lock{cs_main};
    const CBlockIndex* const first = start.block ? start.block : chainman.ActiveChain().Genesis();
    // Both are dereferenced below, so nobody may come here with an unsynced index before the chain
    // has a tip.
    FATAL_CHECK(first && chain.Tip());
    return chainman.m_blockman.HasBlockDataRange(*chain.Tip(), *first);
}

} // namespace

void LoadInBackground(node::NodeContext& node, const std::vector<std::filesystem::path>& import_paths)
{
    ImportBlocks(*node.chainman, import_paths);
    if (node.args->OptionBool("-stopafterblockimport", false)) {
        LOG_INFO("Stopping after block import\n");
        if (!node.shutdown_request()) {
            LOG_ERROR("Failed to send shutdown signal after finishing block import\n");
        }
        return;
    }
    // The chain may have no tip yet.
    if (node.chainman->m_interrupt) return;
    if (!StartIndexBackgroundSync(node)) {
        // The user has been told why.
        InitError(TranslatedLiteralToBilingual(Tr("Failed to start indexes, shutting down..")));
        // Set before the shutdown is requested, so that whoever acts on the request already finds
        // the failure.
        node.exit_status = EXIT_FAILURE;
        if (!node.shutdown_request()) LOG_ERROR("Failed to send shutdown signal\n");
        return;
    }
    LoadMempoolFile(node);
}

bool StartIndexBackgroundSync(node::NodeContext& node)
{
    // The lock covers only the choice of the chainstate; the two helpers below take cs_main again
    // when they read the chain. The written return type matters: without it the lambda would
    // return a copy.
    const CBlockIndexChain& chain = [&]() -> const CBlockIndexChain& {
        const UniqueLock lock{cs_main};
        return node.chainman->IndexingChainstate().m_chain;
    }();
    const std::optional<IndexStart> start = FindOldestIndexStart(node, chain);
    // One check serves all indexes, since the range from the oldest start to the tip includes what
    // the others need.
    if (start && !HasBlocksForIndexes(*node.chainman, chain, *start)) {
        return InitError(UntranslatedString(
            formatString("%s best block of the index goes beyond pruned data. Please disable the index or "
                         "reindex (which will download the whole blockchain again)",
                         start->index_name)));
    }
    for (BaseIndex* index : node.indexes) {
        if (!index->StartBackgroundSync()) return false;
    }
    return true;
}

void FollowSnapshotChain(node::NodeContext& node)
{
    if (!node.chainman->m_blockman.IsPruneMode()) {
        LOG_INFO("[snapshot] re-enabling NODE_NETWORK services\n");
        node.connection_manager->AddLocalServices(NODE_NETWORK);
    }
    LOG_INFO("[snapshot] restarting indexes\n");
    // The indexes still follow the chain that is at its end now.
    node.validation_signals->SyncWithValidationInterfaceQueue();
    // The old sync must have ended before Initialize() sets the index up again for the new chain.
    // A failure is logged and the loop goes on, so one index does not hold up the rest.
    for (BaseIndex* index : node.indexes) {
        index->Interrupt();
        index->StopSync();
        if (!index->Initialize() || !index->StartBackgroundSync()) {
            LOG_INFO("[snapshot] WARNING failed to restart index %s on snapshot chain\n", index->IndexName());
        }
    }
}

void CheckDiskSpace(node::NodeContext& node)
{
    try {
        if (HasEnoughDiskSpace(node.args->BlocksDirectory(), DISK_SPACE_RESERVE_BYTES)) return;
    } catch (const std::filesystem::filesystem_error& error) {
        // Not knowing the free space is no reason to stop the node; only a clear answer that it is
        // too low leads to AbortNode().
        LOG_ERROR("Cannot tell how much disk space is left: %s\n", FilesystemErrorText(error));
        return;
    }
    LOG_ERROR("Shutting down due to lack of disk space!\n");
    AbortNode(node.shutdown_request, node.exit_status,
              TranslatedLiteralToBilingual(Tr("Disk space is too low!")), node.warnings.get());
}

void NotifyOfNewTips(const ArgsManager& args)
{
    const std::string command = args.OptionString("-blocknotify", "");
    if (command.empty()) return;
    // The handler runs long after this function has returned, so it owns a copy of the command.
    // Each call fills in the hash on a fresh copy, which keeps the %s for the next tip.
    g_ui_signals.ConnectNotifyBlockTip([command](SyncState state, const CBlockIndex* tip) {
        if (state != SyncState::POST_INITIAL || !tip) return;
        std::string with_hash = command;
        ReplaceAllMatches(with_hash, "%s", tip->GetBlockHash().ToString());
        RunCommandInTurn("best block", std::move(with_hash), /*is_urgent=*/true);
    });
}

void StartupNotify(const ArgsManager& args)
{
    std::string command = args.OptionString("-startupnotify", "");
    if (!command.empty()) RunCommandInBackground(std::move(command));
}
