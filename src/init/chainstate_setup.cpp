/*
 * Builds a node's mempool and ChainstateManager and fills them from the databases on disk.
 * InitAndLoadChainstate() first drops what an earlier call left, then makes the mempool, opens the
 * block database, loads the chainstate and verifies the newest blocks; the first result that is
 * not OK ends the sequence and goes to the caller. The order is fixed, since the load settings
 * take a pointer to the mempool and ask the manager whether it prunes. Exceptions from opening,
 * loading and verifying are turned into a LoadResult, and a database access error is fatal in each
 * of these steps.
 */
#include "init/chainstate_setup.h"

#include "common/args.h"
#include "init/background_work.h"
#include "init/shutdown.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "node/cache_sizes.h"
#include "node/kernel_notifications.h"
#include "node/node_context.h"
#include "util/checks.h"
#include "util/locks.h"
#include "validation/chain_verifier.h"
#include "validation/chainstate_manager.h"

#include <exception>
#include <functional>
#include <memory>
#include <utility>

namespace {

// The options were tried when they were validated.
template <typename... Options>
void ApplyArgs(const ArgsManager& args, Options&&... options)
{
    // The options arrive as named objects, so the caller's own are filled in. A bad argument at
    // this point is a broken assumption of the program, not an error to show the user.
    FATAL_CHECK(ApplyArgsManOptions(args, options...).has_value());
}

// The error's text is empty when all is well.
bilingual_str MakeMempool(node::NodeContext& node)
{
    const ChainParams& params = GetChainParams();
    // The chain's default goes in first, so that ApplyArgs() can replace it with what the user
    // asked for.
    MemPoolOptions options{.check_ratio = params.defaultConsistencyChecks ? 1 : 0,
                           .signals = node.validation_signals.get()};
    ApplyArgs(*node.args, params, options);
    bilingual_str error;
    // The mempool is stored even when the constructor reports an error, so the caller has to look
    // at the text and not at the pointer.
    node.mempool = std::make_unique<CTxMemPool>(std::move(options), error);
    return error;
}

std::unique_ptr<ChainstateManager> MakeChainstateManager(const node::NodeContext& node, bool wipe_block_tree,
                                                         size_t block_tree_cache_bytes)
{
    const ChainParams& params = GetChainParams();
    const std::filesystem::path data_directory = node.args->DataDirectory(/*per_network=*/true);
    ChainstateManagerOptions options{.chain_params = params,
                                     .datadir = data_directory,
                                     .notifications = *node.notifications,
                                     .signals = node.validation_signals.get()};
    ApplyArgs(*node.args, options);
    // The block files lie in a directory of their own setting, while their database is placed in
    // blocks/index under the network's data directory. Only that database is affected by
    // wipe_block_tree.
    node::BlockManagerOptions block_options{.chain_params = params,
                                            .blocks_dir = node.args->BlocksDirectory(),
                                            .notifications = *node.notifications,
                                            .database = {.directory = data_directory / "blocks" / "index",
                                                         .cache_size = block_tree_cache_bytes,
                                                         .wipe_existing = wipe_block_tree}};
    ApplyArgs(*node.args, block_options);
    return std::make_unique<ChainstateManager>(*node.shutdown_signal, std::move(options),
                                               std::move(block_options));
}

// Shared by the opening of the block database and by RunLoadStep(), so that both report such an
// error alike, with the exception's own text.
LoadResult RefuseAccess(const database_access_error& error)
{
    return {LoadStatus::FAILED_FATAL, UntranslatedString(error.what())};
}

// Makes it the node's.
LoadResult CreateChainstateManager(node::NodeContext& node, bool wipe_block_tree,
                                   size_t block_tree_cache_bytes)
{
    try {
        node.chainman = MakeChainstateManager(node, wipe_block_tree, block_tree_cache_bytes);
    } catch (const database_access_error& error) {
        return RefuseAccess(error);
    } catch (const dbwrapper_error& error) {
        LOG_ERROR("%s", error.what());
        return {LoadStatus::FAILED, TranslatedLiteralToBilingual(Tr("Error opening block database"))};
    } catch (const std::exception& error) {
        // Stands last and gets what the two handlers above did not take. Unlike in RunLoadStep(),
        // such an error is fatal here.
        return {LoadStatus::FAILED_FATAL, UntranslatedString(tinyformat::formatString(
                                              "Failed to initialize ChainstateManager: %s", error.what()))};
    }
    // Set before anything is loaded, so that a snapshot completed during the load is not missed.
    // The callback refers to the node, which therefore must outlive its manager.
    node.chainman->m_snapshot_completed = [&node] { FollowSnapshotChain(node); };
    return {};
}

// Needs node.chainman, so it comes after CreateChainstateManager(). Naming either check option
// makes the verification strict, even with the default value: -checklevel alone gives strict
// checks to the default depth. The mempool pointer is borrowed and the node stays its owner.
ChainstateLoadSettings MakeLoadSettings(const node::NodeContext& node, bool wipe_coins)
{
    const ArgsManager& args = *node.args;
    return {.mempool = node.mempool.get(),
            .wipe_coins = wipe_coins,
            .pruned = node.chainman->m_blockman.IsPruneMode(),
            .strict_verification = args.IsOptionSet("-checkblocks") || args.IsOptionSet("-checklevel"),
            .verify_depth = args.OptionInt("-checkblocks", DEFAULT_VERIFY_DEPTH),
            .verify_level = args.OptionInt("-checklevel", DEFAULT_VERIFY_LEVEL),
            .on_coins_read_error = [] {
                g_ui_signals.ThreadSafeMessageBox(
                    TranslatedLiteralToBilingual(Tr("Error reading from database, shutting down.")), "",
                    MessageBoxStyle::ERROR);
            }};
}

// Runs the load and the verification, which may throw. The details of a general error go to the
// log, and the user sees one common message.
LoadResult RunLoadStep(const std::function<LoadResult()>& step)
{
    try {
        return step();
    } catch (const database_access_error& error) {
        return RefuseAccess(error);
    } catch (const std::exception& error) {
        LOG_ERROR("%s\n", error.what());
        return {LoadStatus::FAILED, TranslatedLiteralToBilingual(Tr("Error loading databases"))};
    }
}

LoadResult VerifyNewestBlocks(ChainstateManager& chainman, const ChainstateLoadSettings& settings)
{
    g_ui_signals.InitMessage(Tr("Verifying blocks…"));
    // cs_main is released again before the verification starts.
    const bool have_pruned = [&] {
        const UniqueLock lock{cs_main};
        return chainman.m_blockman.m_have_pruned;
    }();
    // This only warns. The settings are passed on with the depth unchanged.
    if (have_pruned && settings.verify_depth > MIN_BLOCKS_TO_KEEP) {
        LOG_WARNING("pruned datadir may not have more than %d blocks; only checking available blocks\n",
                    MIN_BLOCKS_TO_KEEP);
    }
    LoadResult result = RunLoadStep([&] { return node::VerifyLoadedChainstate(chainman, settings); });
    if (result.status == LoadStatus::OK) LOG_INFO("Block index and chainstate loaded");
    return result;
}

} // namespace

LoadResult InitAndLoadChainstate(node::NodeContext& node, bool do_reindex, bool do_reindex_chainstate,
                                 const kernel::CacheSizes& cache_sizes)
{
    // What a first call left still keeps the databases open.
    node.chainman.reset();
    // The manager went first because its chainstate was loaded with a plain pointer to this
    // mempool.
    node.mempool.reset();

    if (bilingual_str error = MakeMempool(node); !error.untranslated.empty()) {
        return {LoadStatus::FAILED_FATAL, std::move(error)};
    }
    LOG_INFO("* Using %.1f MiB for in-memory UTXO set (plus up to %.1f MiB of unused mempool space)\n",
             ToMebibytes(cache_sizes.coins_cache_bytes), ToMebibytes(node.mempool->m_opts.max_size_bytes));
    LoadResult created = CreateChainstateManager(node, do_reindex, cache_sizes.block_tree_db_bytes);
    if (created.status != LoadStatus::OK) return created;
    // Opening the database can take a while, so a shutdown requested meanwhile ends the start
    // here, without an error text.
    if (ShutdownRequested(node)) return {LoadStatus::INTERRUPTED};

    // A full reindex wipes the block database above and the coins here. With do_reindex false and
    // do_reindex_chainstate true only the coins go, and the block database stays.
    const ChainstateLoadSettings settings = MakeLoadSettings(node, do_reindex || do_reindex_chainstate);
    g_ui_signals.InitMessage(Tr("Loading block index…"));
    LoadResult loaded = RunLoadStep([&] { return LoadChainstate(*node.chainman, cache_sizes, settings); });
    if (loaded.status != LoadStatus::OK) return loaded;
    return VerifyNewestBlocks(*node.chainman, settings);
}
