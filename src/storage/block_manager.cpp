/*
 * Restores the state of block storage from the block tree database at start and saves changes to
 * it later. The constructor decides whether the index has to be rebuilt. LoadBlockIndexDB then
 * fills the tree, the statistics of the files and the write cursors, in that order, and
 * WriteDirtyBlockIndex writes back what has changed. Tree access needs cs_main; the file
 * bookkeeping takes cs_LastBlockFile after it.
 */
#include "storage/block_manager.h"

#include "consensus/block_subsidy.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/interrupts.h"
#include "util/translation.h"

#include <algorithm>
#include <utility>

namespace node {

namespace {

constexpr size_t BLOCK_FILE_CHUNK_BYTES = 16 << 20;
constexpr size_t FAST_PRUNE_CHUNK_BYTES = 16 << 10;
constexpr size_t UNDO_FILE_CHUNK_BYTES = 1 << 20;

} // namespace

std::string BlockfileCursor::ToString() const
{
    return tinyformat::formatString("BlockfileCursor(file_num=%d, undo_height=%d)", file_num, undo_height);
}

BlockManager::BlockManager(const ShutdownSignal& interrupt, BlockManagerOptions options)
    : m_tree{cs_main,
             [this](const CBlockIndex& entry) {
                 // m_tree is declared, and therefore built, before m_options, so the tree must not
                 // call this from its own constructor.
                 return CalculateBlockSubsidy(entry, m_options.chain_params.consensus);
             }},
      m_interrupt{interrupt}, m_options{std::move(options)}, m_xor_key{LoadXorKey(m_options)},
      m_block_files{m_options.blocks_dir, "blk",
                    m_options.fast_prune ? FAST_PRUNE_CHUNK_BYTES : BLOCK_FILE_CHUNK_BYTES},
      m_undo_files{m_options.blocks_dir, "rev", UNDO_FILE_CHUNK_BYTES},
      m_block_tree_db{std::make_unique<CBlockIndexDB>(m_options.database)}
{
    // A run or a rebuild that was cut off at its very beginning leaves coins or block files without an index.
    int last_file;
    // Each batch stores the last file number, so without one no index was ever saved. A new, empty
    // directory lacks it too, but has neither the reindexing mark nor file 0 and starts normally.
    const bool index_is_lost =
        !m_block_tree_db->ReadHighestFileNumber(last_file) &&
        (m_block_tree_db->ReadReindexing() || std::filesystem::exists(BlockFilePath(0)));
    if (!m_options.database.wipe_existing && !index_is_lost) return;
    // The mark is set before files are cleaned up, so that a run stopped in between is recognised
    // by the test above at the next start.
    m_block_tree_db->WriteReindexing(true);
    m_blockfiles_indexed = false;
    if (IsPruneMode()) CleanupBlockRevFiles();
}

const CBlockIndex* BlockManager::FindLastKnownCheckpoint(const CheckpointData& checkpoints) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto& by_height = checkpoints.mapCheckpoints;
    for (auto checkpoint = by_height.rbegin(); checkpoint != by_height.rend(); ++checkpoint) {
        if (const CBlockIndex* entry = m_tree.Find(checkpoint->second)) return entry;
    }
    return nullptr;
}

bool BlockManager::LoadBlockIndexDB(const std::optional<uint256>& snapshot_hash)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (!LoadBlockIndex(snapshot_hash)) return false;
    LoadFileStatistics();
    if (FindMissingBlockFile()) return false;
    RestoreCursors();

    // ReadFlag leaves the member alone when the flag was never written, so a new database keeps
    // the default of false.
    m_block_tree_db->ReadFlag(PRUNED_FLAG, m_have_pruned);
    if (m_have_pruned) LOG_INFO("LoadBlockIndexDB(): Block files have previously been pruned\n");
    if (m_block_tree_db->ReadReindexing()) m_blockfiles_indexed = false;
    return true;
}

bool BlockManager::LoadBlockIndex(const std::optional<uint256>& snapshot_hash)
{
    m_tree.Entries().reserve(m_block_tree_db->EstimateEntryCount());
    const auto entry_for = [this](const uint256& hash) { return m_tree.FindOrCreate(hash); };
    if (!m_block_tree_db->LoadBlockIndexGuts(entry_for, m_interrupt)) return false;

    // A height from an earlier load must not outlive a load without a snapshot.
    m_snapshot_height.reset();
    if (!snapshot_hash) return m_tree.Connect(nullptr, 0);
    const AssumeutxoEntry* snapshot = FindSnapshot(*snapshot_hash);
    if (!snapshot) return false;
    m_snapshot_height = snapshot->height;
    CBlockIndex* base = m_tree.Find(*snapshot_hash);
    FATAL_CHECK(base);
    LOG_INFO("[snapshot] set m_chain_tx_count=%d for %s\n", snapshot->chainTxCount,
             snapshot_hash->ToString());
    return m_tree.Connect(base, snapshot->chainTxCount);
}

const AssumeutxoEntry* BlockManager::FindSnapshot(const uint256& hash) const
{
    const AssumeutxoEntry* snapshot = m_options.chain_params.SnapshotOfBlock(hash);
    if (!snapshot) {
        m_options.notifications.fatalErrorRaised(tinyformat::formatBilingual(
            Tr("Assumeutxo data not found for the given blockhash '%s'."), hash.ToString()));
    }
    return snapshot;
}

void BlockManager::LoadFileStatistics()
{
    const UniqueLock lock{cs_LastBlockFile};
    int last_file = 0;
    m_block_tree_db->ReadHighestFileNumber(last_file);
    // Without a stored number last_file is 0 and one element exists, so indexing by last_file
    // below stays in range. With last_file 3, files 0 to 3 are read first, then 4, 5 and so on up
    // to the first number without a record.
    m_blockfile_info.assign(last_file + 1, {});
    LOG_INFO("LoadBlockIndexDB: last block file = %i\n", last_file);
    for (int file = 0; file <= last_file; ++file)
        m_block_tree_db->ReadBlockFileInfo(file, m_blockfile_info[file]);
    LOG_INFO("LoadBlockIndexDB: last block file info: %s\n", m_blockfile_info[last_file].ToString());
    CBlockFileInfo info;
    while (m_block_tree_db->ReadBlockFileInfo(m_blockfile_info.size(), info))
        m_blockfile_info.push_back(info);
}

std::optional<std::filesystem::path> BlockManager::FindMissingBlockFile() const
{
    LOG_INFO("Checking all blk files are present...\n");
    // The set has each file opened only once, however many blocks it holds, and makes the lowest
    // missing number the result.
    std::set<int> files;
    for (const auto& [hash, entry] : m_tree.Entries()) {
        if (entry.nStatus & BLOCK_HAVE_DATA) files.insert(entry.nFile);
    }
    const auto missing = std::ranges::find_if(files, [this](int file) {
        return OpenBlockFile({file, 0}).IsNull();
    });
    return missing == files.end() ? std::nullopt : std::optional{BlockFilePath(*missing)};
}

void BlockManager::RestoreCursors()
{
    const UniqueLock lock{cs_LastBlockFile};
    for (size_t file = 0; file < m_blockfile_info.size(); ++file) {
        // Later files replace earlier ones, so each type ends at its highest file. If files 0 to 3
        // are NORMAL, NORMAL, ASSUMED, NORMAL, the cursors end at 3 and 2.
        CursorFor(BlockfileTypeForHeight(m_blockfile_info[file].nMaxHeight)) = BlockfileCursor{int(file), 0};
    }
}

bool BlockManager::WriteDirtyBlockIndex()
{
    FATAL_CHECK(cs_main.IsHeld());
    const UniqueLock lock{cs_LastBlockFile};
    if (!FlushChangedFiles()) return false;
    std::vector<std::pair<int, const CBlockFileInfo*>> file_infos;
    file_infos.reserve(m_dirty_fileinfo.size());
    // These pointers lead into the vector, which must not grow until the batch is written; the
    // lock is held for that long.
    for (const int file : m_dirty_fileinfo) file_infos.emplace_back(file, &m_blockfile_info[file]);
    const std::vector<const CBlockIndex*> entries = m_tree.ListUnwritten();
    if (!m_block_tree_db->WriteBatchSync(file_infos, HighestFileInUse(), entries)) return false;
    m_dirty_fileinfo.clear();
    m_tree.MarkWritten(entries);
    return true;
}

bool BlockManager::IsBlockDataPruned(const CBlockIndex& entry) const
{
    FATAL_CHECK(cs_main.IsHeld());
    // A nonzero nTx tells a block that was once here from an entry known only by its header.
    return m_have_pruned && !(entry.nStatus & BLOCK_HAVE_DATA) && entry.nTx > 0;
}

const CBlockIndex& BlockManager::GetFirstBlock(const CBlockIndex& upper, uint32_t status_mask,
                                               const CBlockIndex* lower) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const CBlockIndex* last_block = &upper;
    FATAL_CHECK((last_block->nStatus & status_mask) == status_mask);
    // Steps down while the parent still has all the bits: with data for blocks 104 to 110 but not
    // 103, a walk from 110 returns 104. The lower entry should be an ancestor of upper, since the
    // check below fails once the walk gets beneath its height without meeting it.
    while (last_block->pprev && (last_block->pprev->nStatus & status_mask) == status_mask) {
        if (lower) {
            if (last_block == lower) return *lower;
            FATAL_CHECK(last_block->nHeight >= lower->nHeight);
        }
        last_block = last_block->pprev;
    }
    return *last_block;
}

bool BlockManager::HasBlockDataRange(const CBlockIndex& upper, const CBlockIndex& lower) const
{
    FATAL_CHECK(cs_main.IsHeld());
    // The status is tested first because GetFirstBlock insists on it for upper. With data from 104
    // to 110, a lower entry at 105 is reached and gives true, while for one at 102 the walk stops
    // at 104 and gives false.
    return (upper.nStatus & BLOCK_HAVE_DATA) && &GetFirstBlock(upper, BLOCK_HAVE_DATA, &lower) == &lower;
}

} // namespace node
