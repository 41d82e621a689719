/*
 * Picks pairs of block and undo files to remove and then removes them. The two FindFilesToPrune
 * methods only fill a set of file numbers; PruneFiles acts on such a set, saving merged-mined
 * proofs, clearing the index entries, writing the index and unlinking the files, in that order. A
 * file record with zero block bytes marks a pruned file, and UnlinkAlreadyPrunedFiles uses it to
 * finish what an earlier run left on disk. cs_LastBlockFile guards the file records, and the
 * pruning calls from outside also need cs_main.
 */
#include "chain/active_chain.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "storage/block_manager.h"
#include "util/checks.h"
#include "util/number_parsing.h"
#include "util/paths.h"

#include <algorithm>
#include <exception>
#include <system_error>

namespace node {

namespace {

constexpr uint64_t MIB = 1 << 20;
// Room for one more chunk of each kind of file.
constexpr uint64_t PRUNE_BUFFER_BYTES = 17 * MIB;
constexpr uint64_t ASSUMED_BLOCK_BYTES = 1'000'000;
// Checked after a header is added, so a batch can exceed this by up to one header.
constexpr size_t PROOF_BATCH_BYTES = 4 * MIB;

} // namespace

// Takes files from the lowest number up until usage plus buffer falls below the target. With a
// target of 990 MiB, usage of 1000 and a buffer of 17, one pair of 140 MiB is enough: 860 + 17 is
// below 990.
void BlockManager::FindFilesToPrune(std::set<int>& files, const PruneRequest& request) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const UniqueLock lock{cs_LastBlockFile};
    // The negative test comes first, since -1 cast to uint64_t would pass as a huge height.
    if (request.tip_height < 0 || uint64_t(request.tip_height) <= request.prune_after_height) return;

    // The chainstates share the target evenly, but no share sinks below the minimum, so the shares
    // together can exceed the configured target. The count must not be zero.
    const uint64_t target = std::max(MIN_BLOCK_STORAGE_BYTES, PruneTarget() / request.chainstate_count);
    uint64_t usage = TotalBlockFileBytes();
    uint64_t buffer = PRUNE_BUFFER_BYTES;
    int count = 0;
    if (usage + buffer >= target) {
        // A node that catches up would otherwise prune, and flush its coins, with every file it fills.
        if (request.in_initial_download && request.best_header_height > request.tip_height) {
            // Being 100 blocks behind the best header adds 100,000,000 bytes. The condition above
            // keeps the difference positive; a negative one would become huge in this unsigned
            // product.
            buffer += ASSUMED_BLOCK_BYTES * (request.best_header_height - request.tip_height);
        }
        // The highest file in use is left out. Files that may not go are passed over, so the
        // chosen numbers can have gaps.
        for (int file = 0; file < HighestFileInUse() && usage + buffer >= target; ++file) {
            if (!IsPrunable(file, request)) continue;
            files.insert(file);
            const CBlockFileInfo& info = m_blockfile_info[file];
            // Counts the pair as gone although nothing is deleted yet. Widening the first operand
            // makes the sum 64 bits wide.
            usage -= uint64_t{info.nBlockBytes} + info.nUndoBytes;
            ++count;
        }
    }
    LOG_DEBUG(LogCategory::PRUNE,
              "[%s] target=%dMiB actual=%dMiB diff=%dMiB min_height=%d max_prune_height=%d removed %d "
              "blk/rev pairs\n",
              request.role, target / MIB, usage / MIB, (int64_t(target) - int64_t(usage)) / int64_t{MIB},
              request.min_height, request.max_height, count);
}

// Has no size goal: it takes every prunable file below the highest one. The height limit applied
// is request.max_height; nManualPruneHeight is only checked to be positive.
void BlockManager::FindFilesToPruneManual(std::set<int>& files, int nManualPruneHeight,
                                          const PruneRequest& request) const
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(IsPruneMode() && nManualPruneHeight > 0);
    const UniqueLock lock{cs_LastBlockFile};
    if (request.tip_height < 0) return;

    int count = 0;
    for (int file = 0; file < HighestFileInUse(); ++file) {
        if (!IsPrunable(file, request)) continue;
        files.insert(file);
        ++count;
    }
    LOG_INFO("[%s] Prune (Manual): prune_height=%d removed %d blk/rev pairs\n", request.role,
             request.max_height, count);
}

// The whole height range of the file must lie within the request. With max_height 1000, a file of
// heights 900 to 1000 may go, but one of 900 to 1001 stays. Callers hold cs_LastBlockFile.
bool BlockManager::IsPrunable(int file, const PruneRequest& request) const
{
    const CBlockFileInfo& info = m_blockfile_info[file];
    return info.nBlockBytes != 0 && int64_t{info.nMaxHeight} <= request.max_height &&
           int64_t{info.nMinHeight} >= request.min_height;
}

// Takes the set by value because it drops files from it. When the index cannot be written, it
// returns false with the files still on disk.
bool BlockManager::PruneFiles(std::set<int> files)
{
    FATAL_CHECK(cs_main.IsHeld());
    // The flag reaches the database before any file goes, so a stop midway cannot leave blocks
    // missing without it.
    if (!m_have_pruned) {
        m_block_tree_db->WriteFlag(PRUNED_FLAG, true);
        m_have_pruned = true;
    }
    // Must precede the marking and unlinking: KeepProofs reads the block file and selects entries
    // by BLOCK_HAVE_DATA. A file it refuses stays unpruned.
    std::erase_if(files, [this](int file) { return !KeepProofs(file); });
    for (const int file : files) MarkBlockFilePruned(file);
    // The index must never point into a file that is gone.
    if (!WriteDirtyBlockIndex()) return false;
    // An open handle can block the removal on Windows, or keep the disk space in use on POSIX
    // systems.
    m_block_writer.CloseFile();
    m_undo_writer.CloseFile();
    UnlinkPrunedFiles(files);
    return true;
}

// New nodes ask for all headers, and the proof of a merged-mined one stands nowhere else.
bool BlockManager::KeepProofs(int file)
{
    // True also when the file holds no merged-mined block; false only when it cannot be opened.
    std::vector<const CBlockIndex*> merged;
    for (const auto& [hash, entry] : m_tree.Entries()) {
        if (entry.nFile == file && (entry.nStatus & BLOCK_HAVE_DATA) && entry.GetPureHeader().IsAuxpow()) {
            merged.push_back(&entry);
        }
    }
    if (merged.empty()) return true;
    // In file order the seeks below only move forward.
    std::ranges::sort(merged, {}, &CBlockIndex::nBlockFilePos);

    AutoFile stream{OpenBlockFile({file, 0})};
    if (stream.IsNull()) return false; // too many files may be open
    std::vector<CBlockHeader> headers;
    size_t bytes = 0;
    const auto store = [&] {
        m_block_tree_db->WriteHeaders(headers);
        headers.clear();
        bytes = 0;
    };
    for (const CBlockIndex* entry : merged) {
        CBlockHeader header;
        // Caught for each header, so that one unreadable record does not stop the others from
        // being saved.
        try {
            stream.seek(entry->nBlockFilePos, SEEK_SET);
            stream >> header;
        } catch (const std::exception& error) {
            LOG_ERROR("%s: %s for %s\n", __func__, error.what(), entry->ToString());
            continue;
        }
        // A record that does not hash to its index entry is not stored.
        if (header.GetHash() != entry->GetBlockHash()) continue;
        // Measured before the move below empties the header.
        bytes += GetSerializedSize(header);
        headers.push_back(std::move(header));
        if (bytes > PROOF_BATCH_BYTES) store();
    }
    // Stores the remainder, which may be an empty list.
    store();
    return true;
}

// Walks the entire block index once per file. The emptied record has zero block bytes, by which
// later calls recognise the file as pruned.
void BlockManager::MarkBlockFilePruned(int file)
{
    const UniqueLock lock{cs_LastBlockFile};
    for (auto& [hash, entry] : m_tree.Entries()) {
        // Either bit is enough: an entry with block data but no undo data must be cleared too.
        if (entry.nFile == file && (entry.nStatus & BLOCK_HAVE_MASK)) m_tree.RemoveData(entry);
    }
    m_blockfile_info.at(file) = {};
    m_dirty_fileinfo.insert(file);
    m_unsynced_files.erase(file);
}

void BlockManager::UnlinkPrunedFiles(const std::set<int>& files) const
{
    for (const int file : files) {
        // With an error code, remove() does not throw, and a file that is already missing just
        // gives false, so this can be repeated.
        std::error_code ignored;
        const bool block_file_gone = std::filesystem::remove(m_block_files.PathOf({file, 0}), ignored);
        const bool undo_file_gone = std::filesystem::remove(m_undo_files.PathOf({file, 0}), ignored);
        if (block_file_gone || undo_file_gone) {
            LOG_DEBUG(LogCategory::BLOCKSTORAGE, "Prune: %s deleted blk/rev (%05u)\n", __func__, file);
        }
    }
}

// Covers a stop between the index write and the unlinking in PruneFiles. The numbers are collected
// under the lock, and the slow disk work follows after its release.
void BlockManager::UnlinkAlreadyPrunedFiles() const
{
    FATAL_CHECK(cs_main.IsHeld());
    if (!m_have_pruned) return;
    std::set<int> files;
    {
        const UniqueLock lock{cs_LastBlockFile};
        for (int file = 0; file < HighestFileInUse(); ++file) {
            if (m_blockfile_info[file].nBlockBytes == 0) files.insert(file);
        }
    }
    UnlinkPrunedFiles(files);
}

// Keeps the block files up to the first gap: a reindex reads them in a row, and makes the undo data anew.
void BlockManager::CleanupBlockRevFiles() const
{
    LOG_INFO("Removing unusable blk?????.dat and rev?????.dat files for -reindex with -prune\n");
    std::map<std::string, std::filesystem::path> block_files;
    for (const auto& entry : std::filesystem::directory_iterator{m_options.blocks_dir}) {
        const std::string name = PathToUtf8String(entry.path().filename());
        // Three letters, five digits and ".dat" make 12 characters.
        if (!entry.is_regular_file() || name.size() != 12 || !name.ends_with(".dat")) continue;
        if (name.starts_with("blk")) {
            // For blk00012.dat the key is "00012". Keys of equal width sort as text in numeric
            // order, which the gap search below relies on.
            block_files.emplace(name.substr(3, 5), entry.path());
        } else if (name.starts_with("rev")) {
            std::filesystem::remove(entry.path());
        }
    }
    // With files 0, 1 and 3, the count stops at 2, so 3 and all later files are removed. Without
    // file 0, all go.
    int contiguous = 0;
    for (const auto& [number, path] : block_files) {
        if (ParseIntegral<int>(number) == contiguous) {
            ++contiguous;
        } else {
            std::filesystem::remove(path);
        }
    }
}

// Gives the height below the unbroken run of complete blocks that ends at the tip: if the run
// starts at 501, the result is 500. None means nothing is missing from height 1 on.
std::optional<int> GetPruneHeight(const BlockManager& blockman, const CBlockIndexChain& chain)
{
    FATAL_CHECK(cs_main.IsHeld());
    // The genesis block never has undo data.
    const CBlockIndex* const first = chain[1];
    if (!first) return std::nullopt;
    const CBlockIndex& tip = *chain.Tip();
    // Both block and undo data are required; a tip without either one puts the whole chain in the
    // pruned range.
    if ((tip.nStatus & BLOCK_HAVE_MASK) != BLOCK_HAVE_MASK) return tip.nHeight;
    const CBlockIndex& lowest = blockman.GetFirstBlock(tip, BLOCK_HAVE_MASK, first);
    if (&lowest == first) return std::nullopt;
    return lowest.nHeight - 1;
}

} // namespace node
