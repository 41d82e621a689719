#include "storage/block_manager.h"

#include "consensus/block_subsidy.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/interrupts.h"
#include "util/translation.h"

#include <algorithm>
#include <functional>
#include <utility>

namespace node {

namespace {

constexpr size_t BLOCK_FILE_CHUNK_BYTES = 16 << 20;
constexpr size_t FAST_PRUNE_CHUNK_BYTES = 16 << 10;
constexpr size_t UNDO_FILE_CHUNK_BYTES = 1 << 20;

// A block that was connected to the coins of a snapshot counts as unconnected once that is given up. True
// when the entry has changed.
bool ForgetLostConnection(CBlockIndex& entry)
{
    const CBlockIndex& parent = *entry.pprev;
    const auto is_connected = [](const CBlockIndex& one) {
        return (one.nStatus & BLOCK_VALID_MASK) > BLOCK_VALID_TRANSACTIONS;
    };
    if (!parent.pprev || is_connected(parent) || !is_connected(entry)) return false;
    entry.nStatus = (entry.nStatus & ~BLOCK_VALID_MASK) | BLOCK_VALID_TRANSACTIONS;
    return true;
}

} // namespace

std::string BlockfileCursor::ToString() const
{
    return tinyformat::formatString("BlockfileCursor(file_num=%d, undo_height=%d)", file_num, undo_height);
}

bool BlockIndexWorkOrder::operator()(const CBlockIndex* a, const CBlockIndex* b) const
{
    if (a->nChainWork != b->nChainWork) return a->nChainWork < b->nChainWork;
    if (a->nSequenceId != b->nSequenceId) return a->nSequenceId > b->nSequenceId;
    return std::greater<const CBlockIndex*>{}(a, b);
}

size_t BlockHashHasher::operator()(const uint256& hash) const noexcept
{
    return ReadLittleEndian64(hash.data());
}

BlockManager::BlockManager(const ShutdownSignal& interrupt, BlockManagerOptions options)
    : m_interrupt{interrupt}, m_options{std::move(options)}, m_xor_key{LoadXorKey(m_options)},
      m_block_files{m_options.blocks_dir, "blk",
                    m_options.fast_prune ? FAST_PRUNE_CHUNK_BYTES : BLOCK_FILE_CHUNK_BYTES},
      m_undo_files{m_options.blocks_dir, "rev", UNDO_FILE_CHUNK_BYTES},
      m_block_tree_db{std::make_unique<CBlockIndexDB>(m_options.database)}
{
    // A run or a rebuild that was cut off at its very beginning leaves block files without an index.
    int last_file;
    const bool index_is_lost =
        !m_block_tree_db->ReadHighestFileNumber(last_file) && std::filesystem::exists(BlockFilePath(0));
    if (!m_options.database.wipe_existing && !index_is_lost) return;
    m_block_tree_db->WriteReindexing(true);
    m_blockfiles_indexed = false;
    if (IsPruneMode()) CleanupBlockRevFiles();
}

CBlockIndex* BlockManager::LookupBlockIndex(const uint256& hash)
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto found = m_block_index.find(hash);
    return found == m_block_index.end() ? nullptr : &found->second;
}

const CBlockIndex* BlockManager::LookupBlockIndex(const uint256& hash) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto found = m_block_index.find(hash);
    return found == m_block_index.end() ? nullptr : &found->second;
}

CBlockIndex* BlockManager::GetOrCreateBlockIndex(const uint256& hash)
{
    if (hash.IsNull()) return nullptr;
    const auto [found, created] = m_block_index.try_emplace(hash);
    if (created) found->second.phashBlock = &found->first;
    return &found->second;
}

CBlockIndex* BlockManager::AddToBlockIndex(const CBlockHeader& header, CBlockIndex*& best_header)
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto [found, created] = m_block_index.try_emplace(header.GetHash(), header);
    CBlockIndex* entry = &found->second;
    if (!created) return entry;

    entry->phashBlock = &found->first;
    entry->pprev = LookupBlockIndex(header.hashPrevBlock);
    if (entry->pprev) {
        entry->nHeight = entry->pprev->nHeight + 1;
        entry->SetSkipPointer();
    }
    AccumulateChain(*entry);
    entry->RaiseValidityLevel(BLOCK_VALID_TREE);
    if (!best_header || best_header->nChainWork < entry->nChainWork) best_header = entry;
    MarkDirty(entry);
    return entry;
}

// Fills what an entry carries on from its ancestors.
void BlockManager::AccumulateChain(CBlockIndex& entry) const
{
    const CBlockIndex* parent = entry.pprev;
    entry.nChainWork = (parent ? parent->nChainWork : arith_uint256{}) + GetBlockWork(entry);
    entry.nMaxAncestorTime = parent ? std::max(parent->nMaxAncestorTime, entry.nTime) : entry.nTime;
    entry.m_chain_issued =
        parent ? parent->m_chain_issued + CalculateBlockSubsidy(entry, m_options.chain_params.consensus) : 0;
}

std::vector<CBlockIndex*> BlockManager::ListAllBlockIndices()
{
    FATAL_CHECK(cs_main.IsHeld());
    std::vector<CBlockIndex*> entries;
    entries.reserve(m_block_index.size());
    for (auto& [hash, entry] : m_block_index) entries.push_back(&entry);
    return entries;
}

const CBlockIndex* BlockManager::FindLastKnownCheckpoint(const CheckpointData& checkpoints) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto& by_height = checkpoints.mapCheckpoints;
    for (auto checkpoint = by_height.rbegin(); checkpoint != by_height.rend(); ++checkpoint) {
        if (const CBlockIndex* entry = LookupBlockIndex(checkpoint->second)) return entry;
    }
    return nullptr;
}

bool BlockManager::LoadBlockIndexDB(const std::optional<uint256>& snapshot_hash)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (!LoadBlockIndex(snapshot_hash)) return false;
    LoadFileStatistics();
    if (!AllBlockFilesPresent()) return false;
    RestoreCursors();

    m_block_tree_db->ReadFlag(PRUNED_FLAG, m_have_pruned);
    if (m_have_pruned) LOG_INFO("LoadBlockIndexDB(): Block files have previously been pruned\n");
    if (m_block_tree_db->ReadReindexing()) m_blockfiles_indexed = false;
    return true;
}

bool BlockManager::LoadBlockIndex(const std::optional<uint256>& snapshot_hash)
{
    m_blocks_unlinked.clear(); // a second load finds them again
    m_block_index.reserve(m_block_tree_db->EstimateEntryCount());
    const auto entry_for = [this](const uint256& hash) { return GetOrCreateBlockIndex(hash); };
    if (!m_block_tree_db->LoadBlockIndexGuts(entry_for, m_interrupt)) return false;
    if (!ApplySnapshotHeight(snapshot_hash)) return false;

    std::vector<CBlockIndex*> entries = ListAllBlockIndices();
    std::ranges::sort(entries, BlockIndexHeightOrder{});
    int previous_height = -1;
    for (CBlockIndex* entry : entries) {
        if (m_interrupt) return false;
        if (previous_height >= 0 && entry->nHeight > previous_height + 1) {
            LOG_ERROR("%s: block index is non-contiguous, index of height %d missing\n", __func__,
                      previous_height + 1);
            return false;
        }
        previous_height = entry->nHeight;
        AccumulateChain(*entry);
        if (entry->nTx > 0) CountChainTransactions(*entry, snapshot_hash);
        if (entry->pprev && !(snapshot_hash && entry->pprev->GetBlockHash() == *snapshot_hash)) {
            if (ForgetLostConnection(*entry)) MarkDirty(entry);
        }
        if (entry->pprev && !(entry->nStatus & BLOCK_FAILED_MASK) &&
            (entry->pprev->nStatus & BLOCK_FAILED_MASK)) {
            entry->nStatus |= BLOCK_FAILED_ANCESTOR;
            MarkDirty(entry);
        }
        if (entry->pprev) entry->SetSkipPointer();
    }
    return true;
}

bool BlockManager::ApplySnapshotHeight(const std::optional<uint256>& snapshot_hash)
{
    m_snapshot_height.reset();
    if (!snapshot_hash) return true;
    const AssumeutxoEntry* snapshot = m_options.chain_params.SnapshotOfBlock(*snapshot_hash);
    if (!snapshot) {
        m_options.notifications.fatalErrorRaised(tinyformat::formatBilingual(
            Tr("Assumeutxo data not found for the given blockhash '%s'."), snapshot_hash->ToString()));
        return false;
    }
    m_snapshot_height = snapshot->height;
    CBlockIndex* base = LookupBlockIndex(*snapshot_hash);
    FATAL_CHECK(base);
    base->m_chain_tx_count = snapshot->chainTxCount;
    LOG_INFO("[snapshot] set m_chain_tx_count=%d for %s\n", snapshot->chainTxCount,
             snapshot_hash->ToString());
    return true;
}

void BlockManager::CountChainTransactions(CBlockIndex& entry, const std::optional<uint256>& snapshot_hash)
{
    if (!entry.pprev) {
        entry.m_chain_tx_count = entry.nTx;
    } else if (m_snapshot_height == entry.nHeight && entry.GetBlockHash() == *snapshot_hash) {
        // The count comes from the snapshot: the ancestors' transactions may still be unknown.
        FATAL_CHECK(entry.m_chain_tx_count > 0);
        if (!entry.pprev->HaveNumChainTxs()) m_blocks_unlinked.emplace(entry.pprev, &entry);
    } else if (entry.pprev->m_chain_tx_count > 0) {
        entry.m_chain_tx_count = entry.pprev->m_chain_tx_count + entry.nTx;
    } else {
        entry.m_chain_tx_count = 0;
        m_blocks_unlinked.emplace(entry.pprev, &entry);
    }
}

void BlockManager::LoadFileStatistics()
{
    const UniqueLock lock{cs_LastBlockFile};
    int last_file = 0;
    m_block_tree_db->ReadHighestFileNumber(last_file);
    m_blockfile_info.assign(last_file + 1, {});
    LOG_INFO("%s: last block file = %i\n", "LoadBlockIndexDB", last_file);
    for (int file = 0; file <= last_file; ++file)
        m_block_tree_db->ReadBlockFileInfo(file, m_blockfile_info[file]);
    LOG_INFO("%s: last block file info: %s\n", "LoadBlockIndexDB", m_blockfile_info[last_file].ToString());
    CBlockFileInfo info;
    while (m_block_tree_db->ReadBlockFileInfo(m_blockfile_info.size(), info))
        m_blockfile_info.push_back(info);
}

bool BlockManager::AllBlockFilesPresent() const
{
    LOG_INFO("Checking all blk files are present...\n");
    std::set<int> files;
    for (const auto& [hash, entry] : m_block_index) {
        if (entry.nStatus & BLOCK_HAVE_DATA) files.insert(entry.nFile);
    }
    return std::ranges::all_of(files, [this](int file) {
        return !OpenBlockFile({file, 0}, /*read_only=*/true).IsNull();
    });
}

void BlockManager::RestoreCursors()
{
    const UniqueLock lock{cs_LastBlockFile};
    for (size_t file = 0; file < m_blockfile_info.size(); ++file) {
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
    for (const int file : m_dirty_fileinfo) file_infos.emplace_back(file, &m_blockfile_info[file]);
    std::vector<const CBlockIndex*> entries;
    auto kept_back = m_dirty_blockindex;
    std::erase_if(kept_back, [&](const CBlockIndex* entry) {
        const bool is_due =
            !m_kept_off_disk || entry->GetAncestor(m_kept_off_disk->nHeight) != m_kept_off_disk;
        if (is_due) entries.push_back(entry);
        return is_due;
    });

    if (!m_block_tree_db->WriteBatchSync(file_infos, HighestFileInUse(), entries)) return false;
    m_dirty_fileinfo.clear();
    m_dirty_blockindex = std::move(kept_back);
    return true;
}

bool BlockManager::IsBlockDataPruned(const CBlockIndex& entry) const
{
    FATAL_CHECK(cs_main.IsHeld());
    return m_have_pruned && !(entry.nStatus & BLOCK_HAVE_DATA) && entry.nTx > 0;
}

const CBlockIndex& BlockManager::GetFirstBlock(const CBlockIndex& upper, uint32_t status_mask,
                                               const CBlockIndex* lower) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const CBlockIndex* last_block = &upper;
    FATAL_CHECK((last_block->nStatus & status_mask) == status_mask);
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
    return (upper.nStatus & BLOCK_HAVE_DATA) && &GetFirstBlock(upper, BLOCK_HAVE_DATA, &lower) == &lower;
}

} // namespace node
