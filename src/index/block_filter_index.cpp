/*
 * Builds a compact filter for each block, appends it to numbered flat files, and keeps its hash,
 * its header and its place in a database. A new block passes from CustomAppend through StoreFilter
 * to WriteFilterToDisk, and its record is written after the filter. Two values carry over between
 * blocks: m_tip_header, from which the next header is derived, and m_append_pos, where the next
 * filter goes. CustomCommit stores that position together with the best block, and CustomInit
 * restores both values. Lookups first find a block's entry in the database, then read and check
 * the filter it points to.
 */
#include "index/block_filter_index.h"

#include "chain/block_index.h"
#include "chain/undo.h"
#include "index/height_records.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "serialize/file_streams.h"
#include "serialize/hash.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/paths.h"
#include "validation/chainstate_manager.h"

#include <exception>
#include <stdexcept>
#include <utility>

namespace {

constexpr unsigned char APPEND_POSITION_KEY = 'P';
// 16 MiB, or 16777216 bytes. A filter is never split between two files.
constexpr size_t MAX_FILE_BYTES = 16 << 20;
constexpr size_t FILE_CHUNK_BYTES = 1 << 20;
// Peers ask for the headers of these blocks to check all others by.
constexpr int CHECKPOINT_INTERVAL = 1000;
// Nothing is evicted. On a single chain this suffices for the checkpoints from height 0 to
// 1999000; headers beyond the limit are read from the database each time.
constexpr size_t MAX_CACHED_HEADERS = 2000;

// Runs while the arguments for the base class are made, so an unknown type throws before a
// database or directory is touched.
std::string NameOfType(BlockFilterType type)
{
    const std::string& name = FilterTypeName(type);
    if (name.empty()) throw std::invalid_argument("unknown filter_type");
    return name;
}

std::filesystem::path FilterDirectory(const IndexServices& services, BlockFilterType type)
{
    return IndexDirectory(services, "blockfilter") / PathFromUtf8String(FilterTypeName(type));
}

} // namespace

// The services are moved into the base class first, so the members must use m_services and not the
// parameter.
BlockFilterIndex::BlockFilterIndex(IndexServices services, BlockFilterType type,
                                   const IndexDatabaseOptions& options)
    : BaseIndex{std::move(services), NameOfType(type) + " block filter index"},
      m_filter_type{type}, m_db{OpenDatabase(FilterDirectory(m_services, type) / "db", options)},
      m_filter_files{FilterDirectory(m_services, type), "fltr", FILE_CHUNK_BYTES}
{
    // A database in memory makes no folders.
    CreateDirectoriesIfMissing(FilterDirectory(m_services, type));
}

// The sync thread calls the overrides of this class and uses its members, so it has to end before
// they are destroyed.
BlockFilterIndex::~BlockFilterIndex() { InterruptAndStop(); }

bool BlockFilterIndex::CustomInit(const std::optional<IndexBlockRef>& best)
{
    m_tip_header.SetNull();
    if (!m_db->Read(APPEND_POSITION_KEY, m_append_pos)) {
        // A failed read has two meanings. Without the key the index is new and starts at the
        // beginning of file 0; with the key there, its value is damaged.
        if (m_db->Exists(APPEND_POSITION_KEY)) {
            LOG_ERROR("%s: Cannot read current %s state; index may be corrupted\n", __func__, IndexName());
            return false;
        }
        m_append_pos = {.nFile = 0, .nPos = 0};
    }
    // The header stays null here, which is what the genesis block's header is derived from. The
    // append position is kept even so, so an index that starts over writes behind its older
    // filters.
    if (!best) return true;
    // The record of its height may be a later block's when the node went down after a reorganisation.
    const auto entry = ReadBlockEntry<FilterIndexEntry>(*m_db, *best);
    if (!entry) {
        LOG_ERROR("Cannot read last block filter header; index may be corrupted\n");
        return false;
    }
    m_tip_header = entry->filter_header;
    return true;
}

bool BlockFilterIndex::CustomAppend(const IndexBlockInfo& block)
{
    CBlockUndo undo;
    // The genesis block has no undo data, so its filter is built with an empty undo.
    if (block.height > 0) {
        node::BlockManager& blockman = m_services.chainman.m_blockman;
        UniqueLock lock{cs_main};
        const CBlockIndex* const entry = blockman.m_tree.Find(block.hash);
        // Only the search in the block tree needs cs_main; others need not wait for the disk read.
        lock.unlock();
        if (!blockman.ReadBlockUndo(undo, *entry)) return false;
    }
    FATAL_CHECK(block.data);
    const BlockFilter filter{m_filter_type, *block.data, undo};
    const uint256 header = filter.NextHeader(m_tip_header);
    if (!StoreFilter(filter, block.height, header)) return false;
    // Moves on only after the filter is stored, so a failed append leaves the header of the last
    // good block.
    m_tip_header = header;
    return true;
}

bool BlockFilterIndex::CustomCommit(CDBWriteBatch& batch)
{
    // The filters reach the disk before the records that lead to them.
    if (const char* failed_step = SyncFilterFile(m_append_pos, /*cut_off=*/false)) {
        LOG_ERROR("%s: Failed to %s filter file %d\n", __func__, failed_step, m_append_pos.nFile);
        return false;
    }
    batch.Write(APPEND_POSITION_KEY, m_append_pos);
    return true;
}

// There is one height record for each height, and the blocks of the new branch will overwrite
// those of the old one. Copies under the block hash keep the old branch's filters within reach.
bool BlockFilterIndex::CustomRewind(const IndexBlockRef& current, const IndexBlockRef& new_tip)
{
    CDBWriteBatch batch{*m_db};
    if (!CopyHeightIndexToHashIndex<FilterIndexEntry>(*m_db->NewCursor(), batch, IndexName(), new_tip.height,
                                                      current.height)) {
        return false;
    }
    // The filters of blocks that leave the chain stay where they are: nothing may be written over them.
    batch.Write(APPEND_POSITION_KEY, m_append_pos);
    if (!m_db->WriteBatch(batch)) return false;
    // The next block is a child of new_tip, so its header must be derived from that block's
    // header.
    const auto entry = ReadBlockEntry<FilterIndexEntry>(*m_db, new_tip);
    FATAL_CHECK(entry);
    m_tip_header = entry->filter_header;
    return true;
}

bool BlockFilterIndex::StoreFilter(const BlockFilter& filter, int32_t height, const uint256& header)
{
    // When a chain is rebuilt, or becomes the best again, its blocks come once more. Their filters stay where
    // they are: the stored end of the files may still be the one before that, and what lies behind it is lost
    // when the node dies.
    const HeightKey key{static_cast<uint32_t>(height)};
    const auto known = ReadBlockEntry<FilterIndexEntry>(*m_db, {filter.BlockHash(), height});
    // A header depends on all filters before it, so an equal one means the same filter with the
    // same history. Then only the height record is renewed, as another branch may have taken it.
    if (known && known->filter_header == header && HasFilterOf(*known)) {
        return m_db->Write(key, HeightRecord<FilterIndexEntry>{filter.BlockHash(), *known});
    }
    const size_t size = WriteFilterToDisk(m_append_pos, filter);
    if (size == 0) return false;
    const FilterIndexEntry entry{filter.FilterHash(), header, m_append_pos};
    if (!m_db->Write(key, HeightRecord<FilterIndexEntry>{filter.BlockHash(), entry})) return false;
    // Comes last, so that the entry holds the start of the filter. With offset 1000 and size 300,
    // the entry says 1000 and the next filter goes to 1300. If the record cannot be written, the
    // next attempt reuses the space.
    m_append_pos.nPos += size;
    return true;
}

bool BlockFilterIndex::HasFilterOf(const FilterIndexEntry& entry) const
{
    const auto [file, offset] = entry.file_pos;
    // File numbers are compared before offsets: with the end at file 2, offset 500, an entry at
    // file 1, offset 9000 counts, but one at file 2, offset 500 does not. Records can be ahead of
    // the stored end after a crash.
    return std::pair{file, offset} < std::pair{m_append_pos.nFile, m_append_pos.nPos} &&
           ReadFilterFromDisk(entry);
}

// Returns the bytes written, or 0 for a failure; a real filter takes more than the 32 bytes of its
// block hash. The position may move to the next file, but the caller adds the size.
size_t BlockFilterIndex::WriteFilterToDisk(FlatFilePos& position, const BlockFilter& filter) const
{
    FATAL_CHECK(filter.GetFilterType() == GetFilterType());
    const size_t size = GetSerializedSize(filter.BlockHash()) + GetSerializedSize(filter.EncodedBytes());
    if (position.nPos + size > MAX_FILE_BYTES) {
        // The full file must be synced now, because CustomCommit syncs just the file of the
        // current position. For example, at offset 16777000 a filter of 300 bytes does not fit:
        // the file is cut to 16777000 bytes and the filter opens the next one.
        if (const char* failed_step = SyncFilterFile(position, /*cut_off=*/true)) {
            LOG_INFO("%s: Failed to %s filter file %d\n", __func__, failed_step, position.nFile);
            return 0;
        }
        position = {.nFile = position.nFile + 1, .nPos = 0};
    }
    bool out_of_space;
    m_filter_files.Allocate(position, size, out_of_space);
    if (out_of_space) {
        LOG_INFO("%s: out of disk space\n", __func__);
        return 0;
    }
    AutoFile file{m_filter_files.Open(position)};
    if (file.IsNull()) {
        LOG_INFO("%s: Failed to open filter file %d\n", __func__, position.nFile);
        return 0;
    }
    file << filter.BlockHash() << filter.EncodedBytes();
    // Buffered bytes may be written only on closing, so an error can first show here.
    if (file.close() != 0) {
        LOG_INFO("%s: Failed to write filter file %d\n", __func__, position.nFile);
        return 0;
    }
    return size;
}

// Returns null on success, else the verb that the callers put into their log message.
const char* BlockFilterIndex::SyncFilterFile(const FlatFilePos& position, bool cut_off) const
{
    AutoFile file{m_filter_files.Open(position)};
    if (file.IsNull()) return "open";
    if (cut_off && !file.TruncateTo(position.nPos)) return "truncate";
    if (!file.SyncToDisk() || file.close() != 0) return "commit";
    // Syncing a file does not cover its name in the directory, without which a new file could be
    // missing after a crash.
    SyncDirectoryEntry(m_filter_files.PathOf(position).parent_path());
    return nullptr;
}

std::optional<BlockFilter> BlockFilterIndex::ReadFilterFromDisk(const FilterIndexEntry& entry) const
{
    AutoFile file{m_filter_files.Open(entry.file_pos, /*read_only=*/true)};
    if (file.IsNull()) return std::nullopt;
    try {
        uint256 block_hash;
        std::vector<unsigned char> encoded_set;
        file >> block_hash >> encoded_set;
        if (DoubleSha256(encoded_set) == entry.filter_hash) {
            // The checksum has shown that these are the bytes the filter was stored with, so
            // decoding them as a check is skipped.
            return BlockFilter{m_filter_type, block_hash, std::move(encoded_set), /*skip_decode_check=*/true};
        }
        LOG_ERROR("Checksum mismatch in filter decode.\n");
    } catch (const std::exception& error) {
        LOG_ERROR("%s: Failed to deserialize block filter from disk: %s\n", __func__, error.what());
    }
    return std::nullopt;
}

std::optional<FilterIndexEntry> BlockFilterIndex::FindFilterEntry(const CBlockIndex& block) const
{
    return ReadBlockEntry<FilterIndexEntry>(*m_db, {block.GetBlockHash(), block.nHeight});
}

std::optional<BlockFilter> BlockFilterIndex::FindFilter(const CBlockIndex& block) const
{
    const auto entry = FindFilterEntry(block);
    return entry ? ReadFilterFromDisk(*entry) : std::nullopt;
}

std::optional<uint256> BlockFilterIndex::FindFilterHeader(const CBlockIndex& block) const
{
    const bool is_checkpoint = block.nHeight % CHECKPOINT_INTERVAL == 0;
    // Held during the database read too. Entries are keyed by block hash, so a reorganisation does
    // not make them wrong.
    const UniqueLock lock{m_header_cache_lock};
    if (is_checkpoint) {
        const auto cached = m_header_cache.find(block.GetBlockHash());
        if (cached != m_header_cache.end()) return cached->second;
    }
    const auto entry = FindFilterEntry(block);
    if (!entry) return std::nullopt;
    if (is_checkpoint && m_header_cache.size() < MAX_CACHED_HEADERS) {
        m_header_cache.emplace(block.GetBlockHash(), entry->filter_header);
    }
    return entry->filter_header;
}

// Gives the entries of the branch that ends in stop, lowest height first and both ends included:
// from 100 to 104 there are five. One missing entry fails the whole range.
std::optional<std::vector<FilterIndexEntry>> BlockFilterIndex::LookupRange(int32_t start_height,
                                                                           const CBlockIndex& stop) const
{
    if (start_height < 0) {
        LOG_ERROR("%s: start height (%d) is negative\n", __func__, start_height);
        return std::nullopt;
    }
    if (start_height > stop.nHeight) {
        LOG_ERROR("%s: start height (%d) is greater than stop height (%d)\n", __func__, start_height,
                  stop.nHeight);
        return std::nullopt;
    }
    std::vector<HeightRecord<FilterIndexEntry>> records(stop.nHeight - start_height + 1);
    const auto cursor = m_db->NewCursor();
    cursor->Seek(HeightKey{static_cast<uint32_t>(start_height)});
    for (int32_t height = start_height; height <= stop.nHeight; ++height, cursor->Next()) {
        // A gap means that the index has no record for this height, for example because it has not
        // come so far.
        if (!IsAtHeight(*cursor, height)) return std::nullopt;
        if (!cursor->ReadValue(records[height - start_height])) {
            LOG_ERROR("%s: unable to read value in %s at key (%c, %d)\n", __func__, IndexName(),
                      HeightKey::PREFIX, height);
            return std::nullopt;
        }
    }

    std::vector<FilterIndexEntry> entries(records.size());
    const CBlockIndex* block = &stop;
    // Height records may belong to another branch, so the walk goes back from stop by parent and
    // takes the hash record where the block differs. From height 0 the last step makes block null,
    // but the loop ends before it is used.
    for (size_t i = records.size(); i-- > 0; block = block->pprev) {
        const uint256 hash = block->GetBlockHash();
        const auto entry =
            records[i].first == hash ? records[i].second : ReadHashRecord<FilterIndexEntry>(*m_db, hash);
        if (!entry) {
            LOG_ERROR("%s: unable to read value in %s at key (%c, %s)\n", __func__, IndexName(),
                      BlockHashKey::PREFIX, hash.GetHex());
            return std::nullopt;
        }
        entries[i] = *entry;
    }
    return entries;
}

std::optional<std::vector<BlockFilter>> BlockFilterIndex::FindFilterRange(int32_t start_height,
                                                                          const CBlockIndex& stop) const
{
    const auto entries = LookupRange(start_height, stop);
    if (!entries) return std::nullopt;
    std::vector<BlockFilter> filters;
    filters.reserve(entries->size());
    for (const FilterIndexEntry& entry : *entries) {
        std::optional<BlockFilter> filter = ReadFilterFromDisk(entry);
        // No partial result: callers get a filter for every height or nothing.
        if (!filter) return std::nullopt;
        filters.push_back(std::move(*filter));
    }
    return filters;
}

std::optional<std::vector<uint256>> BlockFilterIndex::FindFilterHashRange(int32_t start_height,
                                                                          const CBlockIndex& stop) const
{
    const auto entries = LookupRange(start_height, stop);
    if (!entries) return std::nullopt;
    std::vector<uint256> hashes;
    hashes.reserve(entries->size());
    // The hashes are in the database entries, so no filter file is opened.
    for (const FilterIndexEntry& entry : *entries) hashes.push_back(entry.filter_hash);
    return hashes;
}
