#include "index/base_index.h"

#include "chain/active_chain.h"
#include "chain/block_index.h"
#include "interfaces/ui_signals.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "system/thread.h"
#include "util/checks.h"
#include "util/paths.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"

#include <chrono>
#include <exception>
#include <stdexcept>
#include <utility>

namespace {

constexpr unsigned char BEST_BLOCK_KEY = 'B';
// How often an index that catches up reports and stores where it stands.
constexpr std::chrono::seconds PROGRESS_INTERVAL{30};

IndexBlockRef RefOf(const CBlockIndex& block) { return {block.GetBlockHash(), block.nHeight}; }

// Takes an exception for a failure: on the threads that drive an index it would end the process, and nothing
// would be saved.
template <typename Step>
bool Attempt(const std::string& index_name, Step&& step)
{
    try {
        return step();
    } catch (const std::exception& error) {
        LOG_ERROR("%s: %s\n", index_name, error.what());
        return false;
    }
}

// An error of the database in this directory then tells the user what to do.
template <typename Step>
auto WithAdvice(const std::filesystem::path& directory, Step&& step)
{
    try {
        return step();
    } catch (const dbwrapper_error& error) {
        throw dbwrapper_error{tinyformat::formatString(
            "Cannot open the index in %s: %s. If it is damaged, remove this directory to have it built anew.",
            QuotedPathText(directory), error.what())};
    }
}

// Ends the report of a failure. A damaged index lets the node start, and stops it again and again.
std::string RebuildAdvice(const CDBWrapper& database)
{
    return tinyformat::formatString(". If the disk is sound and has room, the index may be damaged: remove "
                                    "the directory %s to have it built anew",
                                    QuotedPathText(database.StoragePath().value_or("")));
}

// Null stands before the genesis block.
const CBlockIndex* LowerOf(const CBlockIndex* a, const CBlockIndex* b)
{
    return !a || (b && a->nHeight < b->nHeight) ? a : b;
}

// Where the chain goes on after the block, or after the last ancestor of it that is on the chain. With
// cs_main held.
const CBlockIndex* NextBlockToIndex(const CBlockIndex* previous, const CBlockIndexChain& chain)
{
    FATAL_CHECK(cs_main.IsHeld());
    const CBlockIndex* const fork = chain.FindFork(previous);
    return fork ? chain.Next(*fork) : chain.Genesis();
}

} // namespace

std::filesystem::path IndexDirectory(const IndexServices& services, const std::filesystem::path& name)
{
    return services.chainman.m_options.datadir / "indexes" / name;
}

BaseIndex::IndexDB::IndexDB(const IndexServices& services, const std::filesystem::path& directory,
                            const IndexDatabaseOptions& options)
    : CDBWrapper{{.directory = directory,
                  .cache_size = options.cache_size,
                  .in_memory = options.in_memory,
                  .wipe_existing = options.wipe,
                  .tuning = services.chainman.m_options.coins_db_tuning}}
{
}

CBlockLocator BaseIndex::IndexDB::ReadBestLocator() const
{
    CBlockLocator locator;
    if (!Read(BEST_BLOCK_KEY, locator)) locator.SetNull();
    return locator;
}

void BaseIndex::IndexDB::WriteBestLocator(CDBWriteBatch& batch, const CBlockLocator& locator)
{
    batch.Write(BEST_BLOCK_KEY, locator);
}

std::unique_ptr<BaseIndex::IndexDB> BaseIndex::OpenDatabase(const std::filesystem::path& directory,
                                                            const IndexDatabaseOptions& options) const
{
    return WithAdvice(directory, [&] { return std::make_unique<IndexDB>(m_services, directory, options); });
}

BaseIndex::BaseIndex(IndexServices services, std::string name)
    : m_services{std::move(services)}, m_name{std::move(name)}
{
}

BaseIndex::~BaseIndex() { FATAL_CHECK(!m_sync_thread.joinable()); }

void BaseIndex::InterruptAndStop()
{
    Interrupt();
    StopSync();
}

bool BaseIndex::Initialize()
{
    m_interrupt.Reset();
    m_synced = false;
    {
        const UniqueLock lock{cs_main};
        m_chainstate = &m_services.chainman.IndexingChainstate();
    }
    // From here on, so that no event is missed between the last block of the thread and the first event.
    m_services.signals.RegisterValidationInterface(this);

    const auto directory = GetIndexDB().StoragePath().value_or("");
    const auto refuse = [&](tinyformat::TranslatableFormat<2> problem) {
        return InitError(tinyformat::formatBilingual(problem, m_name, QuotedPathText(directory)));
    };
    const CBlockIndex* best = nullptr;
    if (const CBlockLocator locator = GetIndexDB().ReadBestLocator(); !locator.IsNull()) {
        {
            const UniqueLock lock{cs_main};
            best = m_services.chainman.m_tree.Find(locator.vHave.front());
        }
        // A reindex that was cut off before it wiped the index has yet to come to its blocks.
        if (!best && m_services.chainman.m_blockman.m_blockfiles_indexed) {
            return refuse(Tr("%s: best block of the index not found. Please rebuild the index. To do so, "
                             "remove the directory %s and start again."));
        }
    }
    if (best && !WithAdvice(directory, [&] { return FitsStoredBlocks(*best); })) {
        LOG_WARNING("%s: the blocks were fetched again since; the index is built anew\n", m_name);
        best = nullptr;
    }
    m_stored_best = best;
    UpdateBestBlock(best);
    if (!Attempt(m_name, [&] { return CustomInit(best ? std::optional{RefOf(*best)} : std::nullopt); })) {
        return refuse(Tr("%s: the index is damaged. Please rebuild the index. To do so, remove the directory "
                         "%s and start again."));
    }
    const UniqueLock lock{cs_main};
    m_synced = best == m_chainstate->m_chain.Tip();
    m_initialized = true;
    return true;
}

bool BaseIndex::StartBackgroundSync()
{
    if (!m_initialized) throw std::logic_error("Error: Cannot start a non-initialized index");
    // Started already when the background chain reached the snapshot during the import.
    if (m_sync_thread.joinable()) return true;
    m_sync_thread = std::thread{TraceThread, m_name, [this] { Sync(); }};
    return true;
}

void BaseIndex::StopSync()
{
    m_services.signals.UnregisterValidationInterface(this);
    if (m_sync_thread.joinable()) m_sync_thread.join();
}

// Not while the blocks below a snapshot are validated.
bool BaseIndex::FollowsActiveChain() const
{
    const UniqueLock lock{cs_main};
    return m_synced && m_chainstate == &m_services.chainman.GetActiveChainstate();
}

IndexSyncSummary BaseIndex::Summarize() const
{
    IndexSyncSummary summary{
        .name = m_name, .synced = FollowsActiveChain(), .best_block_height = 0, .best_block_hash = {}};
    if (const CBlockIndex* const best = m_best_block_index) {
        summary.best_block_height = best->nHeight;
        summary.best_block_hash = best->GetBlockHash();
    } else {
        summary.best_block_hash = m_services.chainman.GetParams().genesis.GetHash();
    }
    return summary;
}

bool BaseIndex::BlockUntilSyncedToCurrentChain() const
{
    if (!FollowsActiveChain()) return false;
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* const tip = m_chainstate->m_chain.Tip();
        const CBlockIndex* const best = m_best_block_index;
        if (!tip || (best && best->GetAncestor(tip->nHeight) == tip)) return true;
    }
    LOG_INFO("%s: %s is catching up on block notifications\n", __func__, m_name);
    m_services.signals.SyncWithValidationInterfaceQueue();
    return true;
}

void BaseIndex::Sync()
{
    const CBlockIndex* position = m_best_block_index;
    if (!m_synced && !CatchUp(position)) return;
    if (position) {
        LOG_INFO("%s is enabled at height %d\n", m_name, position->nHeight);
    } else {
        LOG_INFO("%s is enabled\n", m_name);
    }
}

bool BaseIndex::CatchUp(const CBlockIndex*& position)
{
    auto last_report = std::chrono::steady_clock::time_point::min();
    while (!m_interrupt) {
        const CBlockIndex* next;
        {
            const UniqueLock lock{cs_main};
            next = NextBlockToIndex(position, m_chainstate->m_chain);
        }
        if (!next) {
            StoreProgress(position);
            if (MarkSyncedAtTip(position)) return true;
            continue;
        }
        if (next->pprev != position) {
            if (!GoBack(position, *next->pprev)) return false;
            continue;
        }
        if (!AppendFromDisk(*next)) return false;
        position = next;

        const auto now = std::chrono::steady_clock::now();
        if (last_report + PROGRESS_INTERVAL < now) {
            LOG_INFO("Syncing %s with block chain from height %d\n", m_name, next->nHeight);
            StoreProgress(position);
            last_report = now;
        }
    }
    LOG_INFO("%s: m_interrupt set; exiting ThreadSync\n", m_name);
    StoreProgress(position);
    return false;
}

bool BaseIndex::GoBack(const CBlockIndex*& position, const CBlockIndex& ancestor)
{
    UpdateBestBlock(position);
    if (Rewind(*position, ancestor)) {
        position = &ancestor;
        return true;
    }
    // A reindex without the index keeps no undo data of blocks that are not on the chain.
    if (!CustomReset()) {
        FailWithFatalError("%s: Failed to rewind index %s to a previous chain tip%s", "Sync", m_name,
                           RebuildAdvice(GetIndexDB()));
        return false;
    }
    LOG_WARNING("%s: the way back to the best chain cannot be read; the index is built anew\n", m_name);
    position = nullptr;
    UpdateBestBlock(position);
    return true;
}

bool BaseIndex::MarkSyncedAtTip(const CBlockIndex* position)
{
    // A block that is connected after the lock is released arrives as an event.
    const UniqueLock lock{cs_main};
    if (NextBlockToIndex(position, m_chainstate->m_chain)) return false;
    m_synced = true;
    KeepBlocksFrom(position);
    return true;
}

bool BaseIndex::AppendFromDisk(const CBlockIndex& next)
{
    CBlock block;
    if (!m_services.chainman.m_blockman.ReadBlock(block, next)) {
        FailWithFatalError("%s: Failed to read block %s from disk", "Sync", next.GetBlockHash().GetHex());
        return false;
    }
    if (!Append(BuildBlockInfo(&next, &block))) {
        FailWithFatalError("%s: Failed to write block %s to index database%s", "Sync",
                           next.GetBlockHash().GetHex(), RebuildAdvice(GetIndexDB()));
        return false;
    }
    return true;
}

bool BaseIndex::Append(const IndexBlockInfo& block)
{
    return Attempt(m_name, [&] { return CustomAppend(block); });
}

bool BaseIndex::Rewind(const CBlockIndex& current, const CBlockIndex& new_tip)
{
    FATAL_CHECK(m_best_block_index == &current);
    FATAL_CHECK(current.GetAncestor(new_tip.nHeight) == &new_tip);
    if (!Attempt(m_name, [&] { return CustomRewind(RefOf(current), RefOf(new_tip)); })) return false;
    UpdateBestBlock(&new_tip);
    if (Commit()) return true;
    UpdateBestBlock(&current);
    return false;
}

void BaseIndex::StoreProgress(const CBlockIndex* block)
{
    UpdateBestBlock(block);
    Commit();
}

void BaseIndex::UpdateBestBlock(const CBlockIndex* block)
{
    FATAL_CHECK(AllowPrune() || !m_services.chainman.m_blockman.IsPruneMode());
    // An index that follows the chain stores where it is before anything is pruned.
    KeepBlocksFrom(m_synced ? block : LowerOf(block, m_stored_best));
    // Last, for those who wait for it.
    m_best_block_index = block;
}

void BaseIndex::KeepBlocksFrom(const CBlockIndex* block) const
{
    if (!AllowPrune()) return;
    const UniqueLock lock{cs_main};
    m_services.chainman.m_blockman.SetPruneLock(m_name, block ? block->nHeight : 0);
}

bool BaseIndex::Commit()
{
    const CBlockIndex* const best = m_best_block_index;
    // After a crash the node knows only the blocks that its database holds, and the index could not go on
    // from another one. A later commit catches up.
    if (best && !IsOnDisk(*best)) return true;
    if (best && Attempt(m_name, [&] { return WriteBestBlock(*best); })) {
        m_stored_best = best;
        if (!m_synced) KeepBlocksFrom(best);
        return true;
    }
    LOG_ERROR("%s: Failed to commit latest %s state\n", __func__, m_name);
    return false;
}

bool BaseIndex::IsOnDisk(const CBlockIndex& block) const
{
    if (m_stored_best && m_stored_best->GetAncestor(block.nHeight) == &block) return true;
    const UniqueLock lock{cs_main};
    return m_services.chainman.m_tree.IsWritten(block);
}

bool BaseIndex::WriteBestBlock(const CBlockIndex& best)
{
    CDBWriteBatch batch{GetIndexDB()};
    if (!CustomCommit(batch)) return false;
    IndexDB::WriteBestLocator(batch, MakeBlockLocator(&best));
    // Blocks that the index has may be pruned.
    return GetIndexDB().WriteBatch(batch, /*sync=*/true);
}

template <typename... Args>
void BaseIndex::FailWithFatalError(tinyformat::FormatLiteral<sizeof...(Args)> format, const Args&... args)
{
    m_failed = true;
    m_services.fatal_error(tinyformat::formatString(format, args...));
}

bool BaseIndex::Follows(ChainstateRole role) const
{
    // The blocks above a snapshot come in their order once those below it are validated.
    return role != ChainstateRole::ASSUMEDVALID && m_synced && !m_failed;
}

void BaseIndex::BlockConnected(ChainstateRole role, const std::shared_ptr<const CBlock>& block,
                               const CBlockIndex* entry)
{
    if (!Follows(role)) return;
    const CBlockIndex* const best = m_best_block_index;
    const CBlockIndex* const parent = entry->pprev;
    if (!best && parent) {
        return FailWithFatalError("%s: First block connected is not the genesis block (height=%d)", __func__,
                                  entry->nHeight);
    }
    if (best) {
        if (!parent) return; // nothing comes before the genesis block, which is known already
        if (best->GetAncestor(parent->nHeight) != parent) {
            LOG_INFO("%s: WARNING: Block %s does not connect to an ancestor of known best chain (tip=%s); "
                     "not updating index\n",
                     __func__, entry->GetBlockHash().GetHex(), best->GetBlockHash().GetHex());
            return;
        }
        if (best != parent && !Rewind(*best, *parent)) {
            return FailWithFatalError("%s: Failed to rewind index %s to a previous chain tip%s", __func__,
                                      m_name, RebuildAdvice(GetIndexDB()));
        }
    }
    if (!Append(BuildBlockInfo(entry, block.get()))) {
        return FailWithFatalError("%s: Failed to write block %s to index%s", __func__,
                                  entry->GetBlockHash().GetHex(), RebuildAdvice(GetIndexDB()));
    }
    UpdateBestBlock(entry);
}

void BaseIndex::ChainStateFlushed(ChainstateRole role, const CBlockLocator& locator)
{
    if (!Follows(role)) return;
    const uint256& flushed_hash = locator.vHave.at(0);
    const CBlockIndex* flushed;
    {
        const UniqueLock lock{cs_main};
        flushed = m_services.chainman.m_tree.Find(flushed_hash);
    }
    if (!flushed) {
        return FailWithFatalError("%s: First block (hash=%s) in locator was not found", __func__,
                                  flushed_hash.GetHex());
    }
    const CBlockIndex* const best = m_best_block_index;
    // The coins may be some blocks ahead of the events.
    if (best && best->GetAncestor(flushed->nHeight) != flushed &&
        flushed->GetAncestor(best->nHeight) != best) {
        LOG_INFO("%s: WARNING: Locator contains block (hash=%s) not on known best chain (tip=%s); not "
                 "writing index locator\n",
                 __func__, flushed_hash.GetHex(), best->GetBlockHash().GetHex());
    } else {
        Commit();
    }
    // Old blocks may be pruned now.
    KeepBlocksFrom(LowerOf(best, m_stored_best));
}
