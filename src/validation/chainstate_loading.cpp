/*
 * Brings the chain state up from the data directory at start, then checks it. LoadChainstate logs
 * the settings, takes cs_main, sets the cache budgets, creates the chainstates and has
 * CompleteChainstateInitialization load the block tree before the coins, since the coins' tip is
 * looked up among the blocks. When a background validation of a snapshot proves complete, both
 * chainstates are replaced by a single one and the whole load runs a second time.
 * VerifyLoadedChainstate is a separate step for afterwards, as it needs the tips and coin caches
 * that loading sets up. Failures travel back as a LoadResult whose status tells the caller whether
 * a rebuild may help; database_access_error is thrown on instead.
 */
#include "validation/chainstate_loading.h"

#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "storage/key_value_database.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/interrupts.h"
#include "util/paths.h"
#include "validation/chain_verifier.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <limits>

namespace {

constexpr int64_t MAX_TIP_AHEAD_OF_CLOCK = 2 * 60 * 60; // seconds

// Of both caches, for each of two chainstates, until they are balanced.
constexpr double SHARE_OF_TWO = 0.2;

LoadResult Stop(LoadStatus status, const TranslatableText& message)
{
    return {status, TranslatedLiteralToBilingual(message)};
}

// Only reports, and runs before cs_main is taken. The minimum work and the assumed-valid block may
// come from the options, so what is logged is the value in force, with a warning when the work is
// below the network's own default.
void LogSettings(const ChainstateManager& chainman)
{
    if (const uint256& assumed_valid = chainman.AssumedValidBlock(); assumed_valid.IsNull()) {
        LOG_INFO("Validating signatures for all blocks.\n");
    } else {
        LOG_INFO("Assuming ancestors of block %s have valid signatures.\n", assumed_valid.GetHex());
    }

    const arith_uint256 default_work = ToArith256(chainman.GetConsensus().nMinimumChainWork);
    LOG_INFO("Setting nMinimumChainWork=%s\n", chainman.MinimumChainWork().GetHex());
    if (chainman.MinimumChainWork() < default_work) {
        LOG_INFO("Warning: nMinimumChainWork set below default value of %s\n", default_work.GetHex());
    }

    const uint64_t prune_target = chainman.m_blockman.PruneTarget();
    if (prune_target == node::MANUAL_PRUNE_TARGET) {
        LOG_INFO("Block pruning enabled.  Use RPC call pruneblockchain(height) to manually prune block and "
                 "undo files.\n");
    } else if (prune_target != 0) {
        LOG_INFO("Prune configured to target %u MiB on disk for block and undo files.\n", prune_target >> 20);
        // The size without witness data times the number of blocks that stay. With a weight limit
        // of 4,000,000, a factor of 4 and 288 blocks this gives 288,000,000 bytes, which the shift
        // by 20 shows as 274 MiB. A lower target is still accepted, with a warning.
        constexpr uint64_t KEPT_BYTES =
            uint64_t{MAX_BLOCK_WEIGHT / WITNESS_SCALE_FACTOR} * MIN_BLOCKS_TO_KEEP;
        if (prune_target < KEPT_BYTES) {
            LOG_WARNING("The last %d blocks are kept in any case. When they are full, that takes %u MiB.\n",
                        MIN_BLOCKS_TO_KEEP, KEPT_BYTES >> 20);
        }
    }
}

// Fills the block tree and refuses it when it does not fit the network or the prune setting.
// Nothing here touches the coins, so a refusal leaves them as they were.
LoadResult LoadBlocks(ChainstateManager& chainman, const ChainstateLoadSettings& settings)
{
    if (chainman.m_interrupt) return {LoadStatus::INTERRUPTED};
    if (!chainman.LoadBlockIndex()) {
        // The load also fails when the node is told to stop half-way. Without this second look a
        // plain shutdown would be reported as a broken database, and the user might rebuild it for
        // nothing.
        if (chainman.m_interrupt) return {LoadStatus::INTERRUPTED};
        // A block file that cannot be opened often means a disk that is not mounted. Naming the
        // file gives the user the chance to put that right before a costly rebuild.
        if (const auto file = chainman.m_blockman.FindMissingBlockFile()) {
            return {LoadStatus::FAILED,
                    tinyformat::formatBilingual(
                        Tr("Error loading block database: %s cannot be opened. Before you rebuild it, check "
                           "that the file's disk is mounted and that -blocksdir is right"),
                        QuotedPathText(*file))};
        }
        return Stop(LoadStatus::FAILED, Tr("Error loading block database"));
    }
    const node::BlockManager& blockman = chainman.m_blockman;
    // An empty tree passes: that is a new data directory, or a reindex, for which LoadBlockIndex
    // reads nothing. Only a tree that has blocks but lacks this network's genesis block belongs
    // elsewhere.
    if (!chainman.m_tree.Entries().empty() &&
        !chainman.m_tree.Find(chainman.GetConsensus().hashGenesisBlock)) {
        return Stop(LoadStatus::INCOMPATIBLE_DB,
                    Tr("Incorrect or no genesis block found. Wrong datadir for network?"));
    }
    if (blockman.m_have_pruned && !settings.pruned) {
        return Stop(
            LoadStatus::BLOCKS_DELETED,
            Tr("The blocks are pruned: set -prune as before to go on with them. You need to rebuild the "
               "database using -reindex to go back to unpruned mode.  This will redownload the entire "
               "blockchain"));
    }
    // During a reindex m_blockfiles_indexed is false, and the genesis block is not loaded here.
    if (blockman.m_blockfiles_indexed && !chainman.GetActiveChainstate().LoadGenesisBlock()) {
        return Stop(LoadStatus::FAILED, Tr("Error initializing block database"));
    }
    return {};
}

// The tip of the coins is not among the blocks.
LoadResult RefuseCoinsWithoutBlocks(const BlockTree& tree)
{
    // With one entry the tree holds nothing but the genesis block, so the coins must come from
    // blocks that are now out of reach, and the message points to the disk. From two entries on,
    // the blocks are there and the plain error is given.
    const bool has_blocks = tree.Entries().size() > 1; // the genesis block is always made
    if (has_blocks) return Stop(LoadStatus::FAILED, Tr("Error initializing block database"));
    return Stop(
        LoadStatus::FAILED,
        Tr("Error loading block database: there are coins, but no blocks. Before you rebuild it, check "
           "that the disk with the blocks is mounted and that -blocksdir is right"));
}

// Opens one chainstate's coins, repairs them by replay, puts the cache on top and sets the tip, in
// that order. It needs a loaded block tree. Success does not imply a tip: a chainstate without
// coins is left with an empty chain.
LoadResult LoadCoins(const BlockTree& tree, Chainstate& chainstate, size_t db_bytes, size_t cache_bytes,
                     const ChainstateLoadSettings& settings)
{
    LOG_INFO("Initializing chainstate %s\n", chainstate.ToString());
    try {
        chainstate.OpenCoinsDB(db_bytes, settings.coins_in_memory, settings.wipe_coins);
    } catch (const database_access_error&) {
        // Passed on to the caller, because the handler below would turn it into FAILED, a status
        // that suggests rebuilding.
        throw;
    } catch (const dbwrapper_error& error) {
        LOG_ERROR("%s\n", error.what());
        return Stop(LoadStatus::FAILED, Tr("Error opening coins database"));
    }
    // Calling an empty std::function throws, so only a callback that is set gets registered.
    if (settings.on_coins_read_error) {
        chainstate.CoinsErrorCatcher().AddReadErrorCallback(settings.on_coins_read_error);
    }
    // Asked before the replay and the cache work on the coins, which must not happen with records
    // in the old format.
    if (chainstate.CoinsDB().HasLegacyCoinRecords()) {
        return Stop(LoadStatus::INCOMPATIBLE_DB,
                    Tr("Unsupported chainstate database format found. Please restart with "
                       "-reindex-chainstate. This will rebuild the chainstate database."));
    }
    if (!chainstate.ReplayBlocks(cache_bytes)) {
        // With no blocks beyond the genesis block, rebuilding the coins could not succeed either,
        // so the advice is to look for the blocks first.
        if (tree.Entries().size() <= 1) return RefuseCoinsWithoutBlocks(tree);
        return Stop(LoadStatus::FAILED, Tr("Unable to replay blocks. You will need to rebuild the database "
                                           "using -reindex-chainstate."));
    }

    chainstate.SetUpCoinsCache(cache_bytes);
    FATAL_CHECK(chainstate.CanFlushToDisk());
    // Coins that were wiped, or that have no best block yet, give no tip to look for. This is a
    // good result, not an error: the chain is built up from nothing later.
    if (settings.wipe_coins || chainstate.CoinsTip().GetBestBlock().IsNull()) return {};
    if (!chainstate.LoadChainTip()) return RefuseCoinsWithoutBlocks(tree);
    FATAL_CHECK(chainstate.m_chain.Tip() != nullptr);
    return {};
}

// Runs once on an ordinary start, and again after a validated snapshot has taken over. The
// chainstates must exist and both cache budgets must be set before the call.
LoadResult CompleteChainstateInitialization(ChainstateManager& chainman,
                                            const ChainstateLoadSettings& settings)
{
    if (LoadResult result = LoadBlocks(chainman, settings); result.status != LoadStatus::OK) return result;

    FATAL_CHECK(chainman.m_total_coinstip_cache > 0);
    FATAL_CHECK(chainman.m_total_coinsdb_cache > 0);
    const std::vector<Chainstate*> chainstates = chainman.GetAll();
    // Two chainstates get 20 percent each, so of 1000 MiB each takes 200 and 600 stay free until
    // MaybeRebalanceCaches divides the budget anew. A single chainstate takes all of it at once.
    const double share = chainstates.size() > 1 ? SHARE_OF_TWO : 1.0;
    for (Chainstate* chainstate : chainstates) {
        LoadResult result = LoadCoins(chainman.m_tree, *chainstate, chainman.m_total_coinsdb_cache * share,
                                      chainman.m_total_coinstip_cache * share, settings);
        if (result.status != LoadStatus::OK) return result;
    }
    // Can only be asked when every chainstate has its tip, hence after the loop.
    if (std::ranges::any_of(chainstates, &Chainstate::TipLacksWitnessValidation)) {
        return {LoadStatus::FAILED,
                tinyformat::formatBilingual(Tr("Witness data for blocks after height %d requires validation. "
                                               "Please restart with -reindex."),
                                            chainman.GetConsensus().segwitHeight)};
    }
    chainman.MaybeRebalanceCaches();
    return {};
}

// Goes on with the validated snapshot as the one ordinary chainstate.
LoadResult ReplaceBackgroundChainstate(ChainstateManager& chainman, const ChainstateLoadSettings& settings)
{
    LOG_INFO("[snapshot] cleaning up unneeded background chainstate, then reinitializing\n");
    if (!chainman.ValidatedSnapshotCleanup()) {
        return {LoadStatus::FAILED_FATAL,
                UntranslatedString("Background chainstate cleanup failed unexpectedly.")};
    }
    // The clean-up must have left no chainstate at all, as before the first InitializeChainstate.
    // Otherwise the next lines would open the coins beside one that is still in use.
    FATAL_CHECK(chainman.GetAll().empty());
    FATAL_CHECK(!chainman.IsSnapshotActive());
    FATAL_CHECK(!chainman.IsSnapshotValidated());
    chainman.InitializeChainstate(settings.mempool);
    return CompleteChainstateInitialization(chainman, settings);
}

LoadResult VerifyNewestBlocks(ChainstateManager& chainman, Chainstate& chainstate,
                              const ChainstateLoadSettings& settings)
{
    const CBlockIndex* const tip = chainstate.m_chain.Tip();
    // Exactly two hours ahead still passes: with the clock at 1,000,000 a tip of 1,007,200 is
    // accepted and one of 1,007,201 is refused. An empty chain has no tip and skips the test.
    if (tip && tip->GetBlockTime() > GetMockableTimeSeconds() + MAX_TIP_AHEAD_OF_CLOCK) {
        // A rebuild with a wrong clock would refuse the newest blocks, and start with an empty chain.
        return Stop(LoadStatus::FAILED_FATAL,
                    Tr("The block database contains a block which appears to be from the future. This may be "
                       "due to your computer's date and time being set incorrectly. Set the clock right and "
                       "start again. Only rebuild the block database if you are sure that your computer's "
                       "date and time are correct."));
    }
    // The settings have 64 bits and VerifyDB gets an int. Clamping turns -1 into 0 and
    // 3,000,000,000 into 2,147,483,647, where a bare cast could yield a negative number.
    const auto as_int = [](int64_t value) {
        return static_cast<int>(std::clamp<int64_t>(value, 0, std::numeric_limits<int>::max()));
    };
    switch (ChainDBVerifier{chainman.GetNotifications()}.VerifyDB(
        chainstate, chainman.GetConsensus(), chainstate.CoinsDB(), as_int(settings.verify_level),
        as_int(settings.verify_depth))) {
    case VerifyOutcome::Corrupted: return Stop(LoadStatus::FAILED, Tr("Corrupted block database detected"));
    case VerifyOutcome::Interrupted:
        return Stop(LoadStatus::INTERRUPTED, Tr("Block verification was interrupted"));
    // A cache too small for the disconnect checks is an error only under strict verification.
    // Missing block data, below, is accepted even then.
    case VerifyOutcome::SkippedDisconnectChecks:
        if (!settings.strict_verification) break;
        return Stop(LoadStatus::INSUFFICIENT_DBCACHE, Tr("Insufficient dbcache for block verification"));
    case VerifyOutcome::Ok:
    case VerifyOutcome::SkippedMissingData: break;
    }
    return {};
}

} // namespace

// The settings are taken by value because wipe_coins may be switched on below; the caller's own
// copy does not change.
LoadResult LoadChainstate(ChainstateManager& chainman, const kernel::CacheSizes& cache_sizes,
                          ChainstateLoadSettings settings)
{
    LogSettings(chainman);

    // Held for the whole load, and LoadBlockIndex insists on it. GetActiveChainstate and others
    // lock it again on this thread, so cs_main has to be recursive.
    const UniqueLock lock{cs_main};
    // A reindex starts without coins. One that was cut off goes on with those that it has made itself: the
    // index is written before them, and for the first time when the old ones are gone.
    settings.wipe_coins |= !chainman.m_blockman.m_blockfiles_indexed;
    chainman.m_total_coinstip_cache = cache_sizes.coins_cache_bytes;
    chainman.m_total_coinsdb_cache = cache_sizes.coins_db_bytes;
    // Comes before any chainstate is created, so that a clean-up that was cut off is completed
    // before the coins are opened.
    chainman.FinishSnapshotCleanup();
    chainman.InitializeChainstate(settings.mempool);
    // The detection must stay on the left: it also puts a snapshot from an earlier run into use,
    // and on an ordinary start, with wipe_coins false, it would otherwise be skipped.
    if (chainman.DetectSnapshotChainstate() && settings.wipe_coins) {
        LOG_INFO("[snapshot] deleting snapshot chainstate due to reindexing\n");
        if (!chainman.DeleteSnapshotChainstate()) {
            return {LoadStatus::FAILED_FATAL, UntranslatedString("Couldn't remove snapshot chainstate.")};
        }
    }
    if (LoadResult result = CompleteChainstateInitialization(chainman, settings);
        result.status != LoadStatus::OK) {
        return result;
    }

    // The background validation of a snapshot may have come to its end in the last run.
    switch (chainman.MaybeCompleteSnapshotValidation()) {
    case SnapshotCheckOutcome::NOT_APPLICABLE: return {};
    case SnapshotCheckOutcome::STATS_UNAVAILABLE:
        // Counting the coins also ends without a result when the node is stopping, which is no
        // failure.
        return chainman.m_interrupt
                   ? LoadResult{LoadStatus::INTERRUPTED}
                   : Stop(LoadStatus::FAILED_FATAL, Tr("The coins of the validated chain cannot be read."));
    case SnapshotCheckOutcome::VALIDATED: return ReplaceBackgroundChainstate(chainman, settings);
    // Reached when the snapshot's data is unknown, or its hash or base does not match.
    default:
        return Stop(LoadStatus::FAILED_FATAL,
                    Tr("UTXO snapshot failed to validate. Restart to resume normal initial block download, "
                       "or try loading a different snapshot."));
    }
}

// Call it only after LoadChainstate has succeeded, since it reads the coin caches. Chainstates
// without coins are passed over, and the first failure ends the loop.
LoadResult node::VerifyLoadedChainstate(ChainstateManager& chainman, const ChainstateLoadSettings& settings)
{
    const UniqueLock lock{cs_main};
    for (Chainstate* chainstate : chainman.GetAll()) {
        if (settings.wipe_coins || chainstate->CoinsTip().GetBestBlock().IsNull()) continue;
        LoadResult result = VerifyNewestBlocks(chainman, *chainstate, settings);
        if (result.status != LoadStatus::OK) return result;
    }
    return {};
}
