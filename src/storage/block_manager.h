#pragma once

#include "chain/block_file_info.h"
#include "chain/block_index.h"
#include "chain/block_tree.h"
#include "chain/file_position.h"
#include "chain/undo.h"
#include "consensus/validation_state.h"
#include "kernel/chain_params.h"
#include "kernel/chainstate_role.h"
#include "primitives/block.h"
#include "serialize/file_streams.h"
#include "storage/block_index_database.h"
#include "storage/flat_files.h"
#include "storage/header_cache.h"
#include "storage/record_writer.h"
#include "system/background_tasks.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <array>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

class CBlockIndexChain;
class ShutdownSignal;
namespace kernel {
class Notifications;
} // namespace kernel

namespace node {

// The prune target that leaves pruning to the user.
inline constexpr uint64_t MANUAL_PRUNE_TARGET = std::numeric_limits<uint64_t>::max();
// Block files are never pruned below this many bytes in all.
inline constexpr uint64_t MIN_BLOCK_STORAGE_BYTES = 550 << 20;
// The flag of the block-tree database that says whether block files were ever pruned.
inline constexpr const char* PRUNED_FLAG = "prunedblockfiles";
// What stands in a block or undo file before each record: message start and size.
inline constexpr uint32_t RECORD_HEADER_BYTES = 8;

struct BlockManagerOptions {
    const ChainParams& chain_params;
    bool blocks_xor{true};    // a fresh blocks directory gets a random key
    uint64_t prune_target{0}; // bytes; 0 never prunes
    bool fast_prune{false};   // small files, for tests
    std::filesystem::path blocks_dir{};
    kernel::Notifications& notifications;
    DatabaseParams database{}; // of the block tree
};

// Blocks above a loaded snapshot are kept in files of their own.
enum class BlockfileType { NORMAL, ASSUMED };

// Where the next block of one kind goes.
struct BlockfileCursor {
    int file_num{0};
    int undo_height{0}; // the highest block whose undo data went to that file

    std::string ToString() const;
};

// What a search for files to prune needs to know of the chainstate on whose behalf it runs.
struct PruneRequest {
    ChainstateRole role;
    int tip_height; // -1 without a tip
    int min_height; // blocks outside min_height to max_height stay
    int max_height;
    size_t chainstate_count;
    int best_header_height;
    bool in_initial_download;
    uint64_t prune_after_height; // nothing is pruned before the chain is higher
};

// Keeps the block tree, the block and undo files and their bookkeeping on the disk.
//
// cs_main guards the tree and the pruning state, cs_LastBlockFile the bookkeeping of the files; the latter is
// the last lock of all. Blocks and undo data may be read from any thread.
class BlockManager
{
public:
    // Throws when the blocks directory or its database cannot be used with the options.
    BlockManager(const ShutdownSignal& interrupt, BlockManagerOptions options);

    // The block tree; all with cs_main held.

    const CBlockIndex* FindLastKnownCheckpoint(const CheckpointData& checkpoints) const;
    // Fills the tree from the disk. The hash names the base block of the snapshot in use.
    bool LoadBlockIndexDB(const std::optional<uint256>& snapshot_hash);
    // Brings the tree and the file statistics to the disk, and before them the blocks and undo data that they
    // speak of; after a failure they stay due.
    bool WriteDirtyBlockIndex();

    bool IsBlockDataPruned(const CBlockIndex& entry) const;
    // The lowest ancestor down to which every block has all the status bits, or the lower entry once reached.
    const CBlockIndex& GetFirstBlock(const CBlockIndex& upper, uint32_t status_mask,
                                     const CBlockIndex* lower = nullptr) const;
    bool HasBlockDataRange(const CBlockIndex& upper, const CBlockIndex& lower) const;

    // Blocks and undo data.

    // Stores a block; null when that failed, which a lack of space or an unusable file has reported as fatal.
    FlatFilePos WriteBlock(const CBlock& block, int height);
    // The same, but a large block is written on another thread: readers wait for it. When that fails, which
    // is reported as fatal, the index never gets to the disk again.
    FlatFilePos StartWritingBlock(std::shared_ptr<const CBlock> block, int height);
    // Stores what disconnecting the block needs, once. With cs_main held.
    bool WriteBlockUndo(const CBlockUndo& undo, BlockValidationState& state, CBlockIndex& entry);

    // Readers log what is wrong and return false; the output is then useless.
    bool ReadBlock(CBlock& block, const FlatFilePos& position) const;
    bool ReadBlock(CBlock& block, const CBlockIndex& entry) const;
    bool ReadRawBlock(std::vector<unsigned char>& bytes, const FlatFilePos& position) const;
    bool ReadBlockUndo(CBlockUndo& undo, const CBlockIndex& entry) const;
    // The header as stored, auxiliary proof of work included.
    bool LoadBlockHeader(CBlockHeader& header, const CBlockIndex& entry) const;
    // None when it cannot be read: the header of a merged-mined block is whole on the disk only, unless it
    // was used lately. It stays there when the block is pruned.
    std::optional<CBlockHeader> BuildHeader(const CBlockIndex& entry) const;

    // Files.

    std::filesystem::path BlockFilePath(int file) const { return m_block_files.PathOf({file, 0}); }
    // One of those that the tree speaks of and that cannot be opened. With cs_main held.
    std::optional<std::filesystem::path> FindMissingBlockFile() const;
    // To be read. The stream holds no file when it could not be opened.
    AutoFile OpenBlockFile(const FlatFilePos& position) const;
    // Records a block that already stands in a file, with its first header byte at the position.
    void UpdateBlockFileInfo(const CBlock& block, int height, const FlatFilePos& position);
    // Throws std::out_of_range for a file that is not known.
    CBlockFileInfo GetBlockFileInfo(int file) const;
    // Bytes of all blocks and undo data.
    uint64_t TotalBlockFileBytes() const;
    // Brings all blocks and undo data to the disk. After one failure it fails for good: the system tells only
    // once that it has lost something.
    bool FlushChangedFiles();

    // Pruning; with cs_main held.

    bool IsPruneMode() const { return m_options.prune_target != 0; }
    uint64_t PruneTarget() const { return m_options.prune_target; }
    // Both add the files that may go.
    void FindFilesToPrune(std::set<int>& files, const PruneRequest& request) const;
    void FindFilesToPruneManual(std::set<int>& files, int manual_height, const PruneRequest& request) const;
    // Records that the blocks of the files are gone, and then deletes the files. The coins on the disk must
    // not need them any more. False when the record could not be written; the files are then still there. One
    // that cannot be opened waits for the next time.
    bool PruneFiles(std::set<int> files);
    // Deletes what a prune left behind that did not come to its end.
    void UnlinkAlreadyPrunedFiles() const;
    // An index needs every block from this height on.
    void SetPruneLock(const std::string& name, int first_height) { m_prune_locks[name] = first_height; }

    bool IsImportingOrIndexing() const { return m_importing || !m_blockfiles_indexed; }
    CBlockIndexDB& BlockTreeDb() { return *m_block_tree_db; }
    const BlockManagerOptions& Options() const { return m_options; }

    // Guards the statistics of the files; taken after every other lock.
    mutable RecursiveMutex cs_LastBlockFile;

    std::atomic<bool> m_importing{false};
    // False while a reindex is pending or under way.
    std::atomic<bool> m_blockfiles_indexed{true};

    // Guarded by cs_main from here on.
    BlockTree m_tree;
    // Height of the base block of the snapshot in use.
    std::optional<int> m_snapshot_height;
    bool m_have_pruned{false};
    // New space was taken since the last search for files to prune.
    bool m_check_for_pruning{false};
    // From a lock's name to the first height it needs.
    std::map<std::string, int> m_prune_locks;

private:
    const ShutdownSignal& m_interrupt;
    const BlockManagerOptions m_options;
    const std::vector<unsigned char> m_xor_key;
    const FlatFileSequence m_block_files;
    const FlatFileSequence m_undo_files;
    RecordWriter m_block_writer{m_block_files, m_xor_key};
    RecordWriter m_undo_writer{m_undo_files, m_xor_key};
    mutable HeaderCache m_header_cache;
    std::atomic<bool> m_sync_failed{false}; // something that was written is not on the disk

    std::vector<CBlockFileInfo> m_blockfile_info GUARDED_BY(cs_LastBlockFile);
    std::array<std::optional<BlockfileCursor>, 2> m_blockfile_cursors GUARDED_BY(cs_LastBlockFile){
        BlockfileCursor{}, std::nullopt};
    std::set<int> m_dirty_fileinfo GUARDED_BY(cs_LastBlockFile);
    // Those that were written to since they were last brought to the disk.
    std::set<int> m_unsynced_files GUARDED_BY(cs_LastBlockFile);
    // The work on them may still be under way.
    std::set<int> m_shortened_undo_files GUARDED_BY(cs_LastBlockFile);

    const std::unique_ptr<CBlockIndexDB> m_block_tree_db;

    // Work on block files, without cs_LastBlockFile. It ends before all else goes.
    BackgroundTasks m_writes;
    BackgroundTasks m_syncs;
    BackgroundTasks m_undo_syncs;

    bool LoadBlockIndex(const std::optional<uint256>& snapshot_hash);
    const AssumeutxoEntry* FindSnapshot(const uint256& hash) const;
    void LoadFileStatistics();
    void RestoreCursors();

    static std::vector<unsigned char> LoadXorKey(const BlockManagerOptions& options);
    AutoFile OpenUndoFile(const FlatFilePos& position) const;
    template <typename BlockOrHeader>
    bool ReadBlockOrHeader(BlockOrHeader& result, const FlatFilePos& position) const;
    template <typename BlockOrHeader>
    bool ReadBlockOrHeader(BlockOrHeader& result, const CBlockIndex& entry) const;
    void FinishUndoFile(const CBlockIndex& entry);

    BlockfileType BlockfileTypeForHeight(int height) const;
    std::optional<BlockfileCursor>& CursorFor(BlockfileType type) REQUIRES(cs_LastBlockFile)
    {
        return m_blockfile_cursors[size_t(type)];
    }
    int HighestFileInUse() const REQUIRES(cs_LastBlockFile);
    CBlockFileInfo& FileInfo(int file) REQUIRES(cs_LastBlockFile);
    void MarkFileChanged(int file) REQUIRES(cs_LastBlockFile);
    uint32_t MaxBlockFileSize(uint32_t add_size) const;
    FlatFilePos FindNextBlockPos(uint32_t add_size, int height, uint64_t time);
    bool WriteRecord(const CBlock& block, uint32_t size, const FlatFilePos& position);
    void InBackground(BackgroundTasks& tasks, std::function<void()> work);
    bool FindUndoPos(BlockValidationState& state, int file, FlatFilePos& position, uint32_t add_size);
    bool IsUndoFileComplete(const BlockfileCursor& cursor) REQUIRES(cs_LastBlockFile);
    void LeaveBlockFile(int last, int next, int height, bool finalize_undo) REQUIRES(cs_LastBlockFile);
    bool FlushBlockFile(const FlatFilePos& end, bool finalize);
    bool FlushUndoFile(const FlatFilePos& end, bool finalize);
    void ShortenUndoFile(int file) REQUIRES(cs_LastBlockFile);

    bool IsPrunable(int file, const PruneRequest& request) const REQUIRES(cs_LastBlockFile);
    // False when the file cannot be opened.
    bool KeepProofs(int file);
    void MarkBlockFilePruned(int file);
    void UnlinkPrunedFiles(const std::set<int>& files) const;
    void CleanupBlockRevFiles() const;
};

// The highest block of the chain that lacks data or undo data; none when all after the genesis block have
// both. With cs_main held.
std::optional<int> GetPruneHeight(const BlockManager& blockman, const CBlockIndexChain& chain);

} // namespace node
