/*
 * Stores blocks and their undo data as records in numbered flat files, and reads them back by
 * position or by index entry. A record is the message start, a size and the contents, with a
 * checksum behind undo data. Writing first reserves space under cs_LastBlockFile, then fills it,
 * for a large block on a background thread. Three queues share this work: m_writes for block
 * records, m_syncs for block files left behind and m_undo_syncs for undo files being shortened.
 * Failures in the background are kept in m_sync_failed, which FlushChangedFiles reports.
 */
#include "consensus/header_checks.h"
#include "consensus/signet_solution.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "serialize/hash.h"
#include "storage/block_manager.h"
#include "system/fast_random.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/paths.h"
#include "util/translation.h"

#include <algorithm>
#include <exception>
#include <ios>
#include <stdexcept>
#include <type_traits>

namespace node {

namespace {

// That is 134,217,728 bytes. The recorded size of a file filled by FindNextBlockPos stays below
// this limit and never equals it.
constexpr uint32_t MAX_BLOCK_FILE_BYTES = 128 << 20;
// That is 65,536 bytes, which MaxBlockFileSize raises for a single block that would not fit.
constexpr uint32_t FAST_PRUNE_BLOCK_FILE_BYTES = 64 << 10;
constexpr size_t XOR_KEY_BYTES = 8;
// Upper bound for the buffer that reads a block; a smaller record gets a buffer of its own size.
constexpr size_t READ_BUFFER_BYTES = 128 << 10;
// A smaller block is written before a thread has started.
constexpr uint32_t MIN_BYTES_FOR_THREAD = 64 << 10;

const char* BlockfileTypeName(BlockfileType type)
{
    return type == BlockfileType::NORMAL ? "normal" : "assumed";
}

// Whether the directory holds nothing but hidden files, such as a lock.
bool IsFirstRun(const std::filesystem::path& blocks_dir)
{
    // An empty directory passes as well. A subdirectory fails the test even when its name begins
    // with a dot, because only regular files may be ignored.
    return std::ranges::all_of(std::filesystem::directory_iterator{blocks_dir}, [](const auto& entry) {
        return entry.is_regular_file() && PathToUtf8String(entry.path().filename()).starts_with('.');
    });
}

// Every block file begins with the message start.
bool HasObfuscatedBlocks(const BlockManagerOptions& options)
{
    // The result is true only when some file begins with other bytes and none begins with the
    // message start: one plain file settles the answer at once.
    bool is_obfuscated = false;
    for (const auto& entry : std::filesystem::directory_iterator{options.blocks_dir}) {
        if (!PathToUtf8String(entry.path().filename()).starts_with("blk")) continue;
        AutoFile file{OpenFileAtPath(entry.path(), "rb")};
        MessageStartChars start{};
        // A file that cannot be opened, or is too short to hold a message start, says nothing
        // either way.
        if (file.IsNull() || file.ReadUpTo(start) != start.size()) continue;
        if (start == options.chain_params.messageStart) return false;
        is_obfuscated |= start != MessageStartChars{}; // else nothing was written
    }
    return is_obfuscated;
}

// Without the key no block file can be read: it is whole and on the disk before anything is written with it.
void StoreXorKey(const std::filesystem::path& path, const std::vector<unsigned char>& key)
{
    // The leading dot matters: if the program stops before the rename, IsFirstRun ignores the
    // leftover file and the next start can still draw a key.
    const std::filesystem::path unfinished = path.parent_path() / ".xor.dat";
    AutoFile file{OpenFileAtPath(unfinished, "wb")};
    file.write(key);
    const bool committed = file.SyncToDisk();
    // The order of the tests counts. The file is closed in any case, and the rename comes last, so
    // that a key that did not reach the disk never gets the final name.
    if (file.close() != 0 || !committed || !RenameReplacing(unfinished, path)) {
        throw std::runtime_error(
            tinyformat::formatString("Cannot store the blocksdir XOR-key in '%s'.", PathToUtf8String(path)));
    }
}

// One large piece reaches a file much faster than many small ones.
std::vector<unsigned char> ToBytes(const auto& value)
{
    std::vector<unsigned char> bytes;
    // The exact size is computed first, so the vector does not have to grow and copy while the
    // value is serialized into it.
    bytes.reserve(GetSerializedSize(value));
    ByteVectorWriter{bytes, 0} << value;
    return bytes;
}

// The size of a record stands in front of its contents, where the file stands afterwards.
uint32_t ReadRecordSize(AutoFile& file, const FlatFilePos& position)
{
    uint32_t size;
    // Signed 64-bit arithmetic keeps a small position from wrapping round: position 2 gives minus
    // 2 and not an offset near 4 billion. After the read the file stands at the position again.
    file.seek(int64_t{position.nPos} - int64_t{sizeof(size)}, SEEK_SET);
    file >> size;
    // ReadContents allocates this many bytes, so a damaged size has to be stopped before that. The
    // callers catch the exception and report a failed read.
    if (size > MAX_SERIALIZED_SIZE) throw std::ios_base::failure("Record too large");
    return size;
}

// Leaves the file just behind the contents, where the checksum of undo data follows.
std::vector<unsigned char> ReadContents(AutoFile& file, const FlatFilePos& position)
{
    std::vector<unsigned char> contents(ReadRecordSize(file, position));
    file.read(contents);
    return contents;
}

// Returns by value, so what was read is copied while cs_main is still held. The lock is gone
// before a caller turns to the disk.
auto WithMainLock(const auto& read_entry)
{
    const UniqueLock lock{cs_main};
    return read_entry();
}

// Undo data belongs to one place in one chain.
uint256 UndoChecksum(const CBlockIndex& entry, std::span<const unsigned char> undo)
{
    // The hash of the previous block goes in first, so intact undo data found at the wrong place
    // fails the comparison too. The entry must have a predecessor, which rules out the first block
    // of a chain.
    HashingWriter hasher;
    hasher << entry.pprev->GetBlockHash() << undo;
    return hasher.DoubleSha256();
}

} // namespace

std::vector<unsigned char> BlockManager::LoadXorKey(const BlockManagerOptions& options)
{
    // The checks below iterate over this directory, which throws when it does not exist.
    CreateDirectoriesIfMissing(options.blocks_dir);
    const std::filesystem::path path = options.blocks_dir / "xor.dat";
    std::vector<unsigned char> key(XOR_KEY_BYTES, 0);
    if (std::filesystem::exists(path)) {
        AutoFile{OpenFileAtPath(path, "rb")}.read(key);
    } else if (HasObfuscatedBlocks(options)) {
        // A reindex would find no block, and the next ones would be written over them.
        throw std::runtime_error(
            tinyformat::formatString("'%s' is missing, without which the block files beside it cannot be "
                                     "read. Bring it back from where "
                                     "they were copied, or remove them to fetch all blocks again.",
                                     PathToUtf8String(path)));
    } else {
        // Either way the key is stored, so the next start finds the file and takes the first
        // branch. A directory that already holds other files does not get a random key, since what
        // stands in them was written without one.
        if (options.blocks_xor && IsFirstRun(options.blocks_dir)) FastRandomGenerator{}.FillBytes(key);
        StoreXorKey(path, key);
    }
    const bool is_random = std::ranges::any_of(key, [](unsigned char byte) { return byte != 0; });
    // Files written with a random key can be read only with that key, so turning the option off
    // later is refused instead of followed.
    if (!options.blocks_xor && is_random) {
        throw std::runtime_error(tinyformat::formatString(
            "The blocksdir XOR-key can not be disabled when a random key was already stored! "
            "Stored key: '%s', stored path: '%s'.",
            BytesToHex(key), PathToUtf8String(path)));
    }
    LOG_INFO("Using obfuscation key for blocksdir *.dat files (%s): '%s'\n",
             PathToUtf8String(options.blocks_dir), BytesToHex(key));
    return key;
}

AutoFile BlockManager::OpenBlockFile(const FlatFilePos& position) const
{
    // StartWritingBlock hands out positions before the bytes are there. The wait covers all queued
    // block writes, not just the one at this position.
    m_writes.Await();
    return AutoFile{m_block_files.Open(position, /*read_only=*/true), m_xor_key};
}

AutoFile BlockManager::OpenUndoFile(const FlatFilePos& position) const
{
    // No wait is needed here: WriteBlockUndo writes on the calling thread and enters the position
    // in the index only afterwards.
    return AutoFile{m_undo_files.Open(position, /*read_only=*/true), m_xor_key};
}

// ---- Writing ----

FlatFilePos BlockManager::WriteBlock(const CBlock& block, int height)
{
    const uint32_t size = ComputeSerializedSize(block, WITH_WITNESS);
    const FlatFilePos position = FindNextBlockPos(size + RECORD_HEADER_BYTES, height, block.GetBlockTime());
    if (position.IsNull() || !WriteRecord(block, size, position)) return {};
    m_header_cache.Insert(block);
    // The position handed out is that of the contents, behind the record header. ReadRecordSize
    // steps back from it over the size, and ReadRawBlock over the whole header.
    return {position.nFile, position.nPos + RECORD_HEADER_BYTES};
}

FlatFilePos BlockManager::StartWritingBlock(std::shared_ptr<const CBlock> block, int height)
{
    const uint32_t size = ComputeSerializedSize(*block, WITH_WITNESS);
    // A block of 65,535 bytes is still written here, and one of 65,536 goes to the background.
    if (size < MIN_BYTES_FOR_THREAD) return WriteBlock(*block, height);
    const FlatFilePos position = FindNextBlockPos(size + RECORD_HEADER_BYTES, height, block->GetBlockTime());
    if (position.IsNull()) return {};
    m_header_cache.Insert(*block);

    // The task shares ownership of the block, which keeps it alive until it is written. The
    // pointer is moved away here, so everything that needs the block on this thread comes before.
    InBackground(m_writes, [this, block = std::move(block), size, position] {
        // The caller already has its position and cannot learn of the failure from it. The flag
        // makes FlushChangedFiles return false instead.
        if (!WriteRecord(*block, size, position)) m_sync_failed = true;
    });
    return {position.nFile, position.nPos + RECORD_HEADER_BYTES};
}

bool BlockManager::WriteRecord(const CBlock& block, uint32_t size, const FlatFilePos& position)
{
    // The order of message start, size and contents is the one in which ReadRawBlock reads them
    // back.
    if (m_block_writer.Write(position, m_options.chain_params.messageStart, size,
                             WithParams(WITH_WITNESS, block))) {
        return true;
    }
    m_options.notifications.fatalErrorRaised(TranslatedLiteralToBilingual(Tr("Failed to write block.")));
    return false;
}

void BlockManager::InBackground(BackgroundTasks& tasks, std::function<void()> work)
{
    tasks.Add([this, work = std::move(work)] {
        try {
            // An exception that left a thread would end the whole program, so it becomes a flag
            // and a notification here.
            work();
        } catch (const std::exception& error) {
            m_sync_failed = true;
            m_options.notifications.fatalErrorRaised(
                tinyformat::formatBilingual(Tr("System error while saving block to disk: %s"), error.what()));
        }
    });
}

bool BlockManager::WriteBlockUndo(const CBlockUndo& undo, BlockValidationState& state, CBlockIndex& entry)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Undo data is written once per entry; asking again succeeds without touching a file.
    if (!entry.UndoFilePos().IsNull()) return true;

    const std::vector<unsigned char> contents = ToBytes(undo);
    const uint32_t size = contents.size();

    FlatFilePos position;
    // The room covers header, contents and checksum, while the size stored in the record counts
    // the contents alone. Contents of 100 bytes reserve RECORD_HEADER_BYTES + 100 + 32 bytes and
    // store 100.
    if (!FindUndoPos(state, entry.nFile, position, RECORD_HEADER_BYTES + size + uint256::size())) {
        LOG_ERROR("FindUndoPos failed");
        return false;
    }
    if (!m_undo_writer.Write(position, m_options.chain_params.messageStart, size, std::span{contents},
                             UndoChecksum(entry, contents))) {
        return ReportFatalError(m_options.notifications, state,
                                TranslatedLiteralToBilingual(Tr("Failed to write undo data.")));
    }
    // Comes after the write, because it may start the cut of the file to its used length, and this
    // record has to be in it by then.
    FinishUndoFile(entry);
    // The entry names the undo data only once the write has succeeded, so a failure above leaves
    // it without a position and without the status bit.
    entry.nUndoFilePos = position.nPos + RECORD_HEADER_BYTES;
    entry.nStatus |= BLOCK_HAVE_UNDO;
    m_tree.MarkDirty(entry);
    return true;
}

// Undo data comes in the order of the chain, blocks as they arrive: a file that blocks have left is finished
// when the undo data of its highest block stands in it.
void BlockManager::FinishUndoFile(const CBlockIndex& entry)
{
    const UniqueLock lock{cs_LastBlockFile};
    std::optional<BlockfileCursor>& cursor = CursorFor(BlockfileTypeForHeight(entry.nHeight));
    if (!cursor) return; // stored before the snapshot was loaded
    // Suppose blocks now go to file 5 and the highest block in file 3 has height 500. Undo data
    // for 499 changes nothing here, and that for 500 shortens the undo file 3.
    if (entry.nFile < cursor->file_num) {
        if (uint32_t(entry.nHeight) == m_blockfile_info[entry.nFile].nMaxHeight) ShortenUndoFile(entry.nFile);
    } else if (entry.nFile == cursor->file_num && entry.nHeight > cursor->undo_height) {
        // IsUndoFileComplete compares this height with the highest block when the cursor moves on
        // to another file.
        cursor->undo_height = entry.nHeight;
    }
}

// ---- Reading ----

template <typename BlockOrHeader>
bool BlockManager::ReadBlockOrHeader(BlockOrHeader& result, const FlatFilePos& position) const
{
    // When the file cannot be opened, the result is left empty. After a later failure it may hold
    // part of a block, so callers have to go by the return value.
    result.SetNull();
    AutoFile file{OpenBlockFile(position)};
    if (file.IsNull()) {
        LOG_ERROR("%s: OpenBlockFile failed for %s\n", __func__, position.ToString());
        return false;
    }
    try {
        if constexpr (std::is_same_v<BlockOrHeader, CBlock>) {
            // Piece by piece, so that a large block passes through the processor's cache.
            const uint32_t size = ReadRecordSize(file, position);
            // The clamp gives a record of size zero a buffer of one byte, and a record of
            // 1,000,000 bytes one of 131,072.
            BufferedFile reader{file, std::clamp<size_t>(size, 1, READ_BUFFER_BYTES), /*rewind_limit=*/0};
            // Keeps a damaged block from being read on into the record behind it.
            reader.LimitTo(size);
            reader >> WithParams(WITH_WITNESS, result);
        } else {
            file >> WithParams(WITH_WITNESS, result);
        }
    } catch (const std::exception& error) {
        LOG_ERROR("%s: Deserialize or I/O error - %s at %s\n", __func__, error.what(), position.ToString());
        return false;
    }
    const Consensus::ConsensusParams& consensus = m_options.chain_params.consensus;
    // Runs on data that has just come from the disk, so bytes that still parse but were altered in
    // the header are likely to be noticed here.
    if (!CheckProofOfWork(result, consensus)) {
        LOG_ERROR("%s: Errors in block header at %s\n", __func__, position.ToString());
        return false;
    }
    // The solution stands in the coinbase: a header alone has none.
    if constexpr (std::is_same_v<BlockOrHeader, CBlock>) {
        if (consensus.signetBlocks && !CheckSignetBlockSolution(result, consensus)) {
            LOG_ERROR("%s: Errors in block solution at %s\n", __func__, position.ToString());
            return false;
        }
    }
    return true;
}

template <typename BlockOrHeader>
bool BlockManager::ReadBlockOrHeader(BlockOrHeader& result, const CBlockIndex& entry) const
{
    // The position is copied under cs_main, and the slow read runs without the lock.
    const FlatFilePos position = WithMainLock([&] { return entry.DataFilePos(); });
    if (!ReadBlockOrHeader(result, position)) return false;
    // A position that leads to some other valid block passes all checks above; only the hash ties
    // the data to this entry.
    if (result.GetHash() != entry.GetBlockHash()) {
        LOG_ERROR("%s: GetHash() doesn't match index for %s at %s\n", __func__, entry.ToString(),
                  position.ToString());
        return false;
    }
    return true;
}

bool BlockManager::ReadBlock(CBlock& block, const FlatFilePos& position) const
{
    return ReadBlockOrHeader(block, position);
}

bool BlockManager::ReadBlock(CBlock& block, const CBlockIndex& entry) const
{
    return ReadBlockOrHeader(block, entry);
}

bool BlockManager::LoadBlockHeader(CBlockHeader& header, const CBlockIndex& entry) const
{
    return ReadBlockOrHeader(header, entry);
}

std::optional<CBlockHeader> BlockManager::BuildHeader(const CBlockIndex& entry) const
{
    const CPureHeader pure = entry.GetPureHeader();
    CBlockHeader header;
    // Without auxpow the index entry holds everything, and neither cache nor disk is needed. The
    // assignment fills the base part only; the rest of the header stays as constructed.
    if (!pure.IsAuxpow()) {
        static_cast<CPureHeader&>(header) = pure;
        return header;
    }
    if (std::optional<CBlockHeader> cached = m_header_cache.Find(entry.GetBlockHash())) return cached;
    const bool has_block = WithMainLock([&] { return (entry.nStatus & BLOCK_HAVE_DATA) != 0; });
    // A set status bit is no promise, as the lock is released before the file is read. A failed
    // read therefore falls through to the database, just like a block without data.
    if (!(has_block && LoadBlockHeader(header, entry)) &&
        !m_block_tree_db->ReadHeader(entry.GetBlockHash(), header)) {
        return std::nullopt;
    }
    // Reached from the block file and from the database alike, so the next request for this header
    // can be met by the cache.
    m_header_cache.Insert(header);
    return header;
}

bool BlockManager::ReadRawBlock(std::vector<unsigned char>& bytes, const FlatFilePos& position) const
{
    // An offset too small for a record never gets as far as the file.
    const FlatFilePos record = position.nPos < RECORD_HEADER_BYTES
                                   ? FlatFilePos{}
                                   : FlatFilePos{position.nFile, position.nPos - RECORD_HEADER_BYTES};
    AutoFile file{OpenBlockFile(record)};
    if (file.IsNull()) {
        LOG_ERROR("%s: OpenBlockFile failed for %s\n", __func__, position.ToString());
        return false;
    }
    try {
        MessageStartChars message_start;
        uint32_t size;
        // The file was opened at the start of the record, so these reads and the one of the
        // contents follow each other without a seek.
        file >> message_start >> size;
        const MessageStartChars& expected = m_options.chain_params.messageStart;
        if (message_start != expected) {
            LOG_ERROR("%s: Block magic mismatch for %s: %s versus expected %s\n", __func__,
                      position.ToString(), BytesToHex(message_start), BytesToHex(expected));
            return false;
        }
        if (size > MAX_SERIALIZED_SIZE) {
            LOG_ERROR("%s: Block data is larger than maximum deserialization size for %s: %s versus %s\n",
                      __func__, position.ToString(), size, MAX_SERIALIZED_SIZE);
            return false;
        }
        // The caller's vector is untouched until the header has passed its checks. If the read
        // below fails, it keeps the new size with incomplete contents. The bytes are handed over
        // as stored, with no check of proof of work or hash.
        bytes.assign(size, 0);
        file.read(bytes);
    } catch (const std::exception& error) {
        LOG_ERROR("%s: Read from block file failed: %s for %s\n", __func__, error.what(),
                  position.ToString());
        return false;
    }
    return true;
}

bool BlockManager::ReadBlockUndo(CBlockUndo& undo, const CBlockIndex& entry) const
{
    const FlatFilePos position = WithMainLock([&] { return entry.UndoFilePos(); });
    AutoFile file{OpenUndoFile(position)};
    if (file.IsNull()) {
        LOG_ERROR("OpenUndoFile failed for %s", position.ToString());
        return false;
    }
    try {
        // The contents are hashed as raw bytes, and they are deserialized only after the checksum
        // has matched.
        const std::vector<unsigned char> contents = ReadContents(file, position);
        uint256 checksum;
        file >> checksum;
        if (checksum != UndoChecksum(entry, contents)) {
            LOG_ERROR("%s: Checksum mismatch at %s\n", __func__, position.ToString());
            return false;
        }
        SpanReader{std::span{contents}} >> undo;
    } catch (const std::exception& error) {
        LOG_ERROR("%s: Deserialize or I/O error - %s at %s\n", __func__, error.what(), position.ToString());
        return false;
    }
    return true;
}

// ---- Allocation ----

BlockfileType BlockManager::BlockfileTypeForHeight(int height) const
{
    // The snapshot height itself already counts as assumed: with a snapshot at 800,000, block
    // 799,999 is normal and block 800,000 is assumed.
    return m_snapshot_height && height >= *m_snapshot_height ? BlockfileType::ASSUMED : BlockfileType::NORMAL;
}

int BlockManager::HighestFileInUse() const
{
    // Stays 0 when no cursor is set.
    int highest = 0;
    for (const auto& cursor : m_blockfile_cursors) {
        if (cursor) highest = std::max(highest, cursor->file_num);
    }
    return highest;
}

CBlockFileInfo& BlockManager::FileInfo(int file)
{
    // With three entries, asking for file 5 grows the vector to six. Growing may move the entries,
    // so a reference obtained earlier must not be used after a call with a higher number.
    if (m_blockfile_info.size() <= size_t(file)) m_blockfile_info.resize(file + 1);
    return m_blockfile_info[file];
}

void BlockManager::MarkFileChanged(int file)
{
    // Two separate records of the change: FlushChangedFiles empties only the second, once the file
    // contents are flushed.
    m_dirty_fileinfo.insert(file);
    m_unsynced_files.insert(file);
}

uint32_t BlockManager::MaxBlockFileSize(uint32_t add_size) const
{
    if (!m_options.fast_prune) return MAX_BLOCK_FILE_BYTES;
    // A block of 100,000 bytes raises the limit to 100,001. It fits into an empty file and into no
    // other, since a single byte in front already reaches the limit.
    return std::max(FAST_PRUNE_BLOCK_FILE_BYTES, add_size + 1);
}

FlatFilePos BlockManager::FindNextBlockPos(uint32_t add_size, int height, uint64_t time)
{
    const UniqueLock lock{cs_LastBlockFile};
    const BlockfileType chain_type = BlockfileTypeForHeight(height);
    std::optional<BlockfileCursor>& cursor = CursorFor(chain_type);
    if (!cursor) {
        // Only the assumed chain may start without a cursor. It gets a file of its own: with
        // normal blocks in file 7 it begins at 8, and the next normal file is then 9.
        FATAL_CHECK(chain_type == BlockfileType::ASSUMED);
        cursor = BlockfileCursor{HighestFileInUse() + 1};
        LOG_DEBUG(LogCategory::BLOCKSTORAGE, "[%s] initializing blockfile cursor to %s\n",
                  BlockfileTypeName(chain_type), cursor->ToString());
    }
    const uint32_t max_size = MaxBlockFileSize(add_size);
    // Ensures that the loop below ends, because an empty file always has room.
    FATAL_CHECK(add_size < max_size);

    const int last_file = cursor->file_num;
    // Has to be asked before the loop, which replaces the cursor and with it the undo height, and
    // before the new block is added to any file.
    const bool finalize_undo = IsUndoFileComplete(*cursor);
    // With 134,000,000 bytes used, a record of 300,000 would reach 134,300,000 and so moves on to
    // a new file. The number is taken above both cursors, which keeps the two chains out of each
    // other's files.
    while (FileInfo(cursor->file_num).nBlockBytes + add_size >= max_size) {
        cursor = BlockfileCursor{HighestFileInUse() + 1};
    }
    if (cursor->file_num != last_file) LeaveBlockFile(last_file, cursor->file_num, height, finalize_undo);

    CBlockFileInfo& info = FileInfo(cursor->file_num);
    // Taken before nBlockBytes grows: the old end of the file is where the new record starts.
    const FlatFilePos position{cursor->file_num, info.nBlockBytes};
    info.AddBlock(height, time);
    info.nBlockBytes += add_size;

    bool out_of_space = false;
    const size_t allocated = m_block_files.Allocate(position, add_size, out_of_space);
    if (out_of_space) {
        LOG_ERROR("%s failed", __func__);
        m_options.notifications.fatalErrorRaised(TranslatedLiteralToBilingual(Tr("Disk space is too low!")));
        return {};
    }
    // Pruning is worth a look only when the files took up more of the disk.
    if (allocated != 0 && IsPruneMode()) m_check_for_pruning = true;
    MarkFileChanged(position.nFile);
    return position;
}

// Where undo data keeps up with the blocks, it is complete when they move on.
bool BlockManager::IsUndoFileComplete(const BlockfileCursor& cursor)
{
    // If the undo data still lags behind, the answer is no, and FinishUndoFile shortens the file
    // later.
    return FileInfo(cursor.file_num).nMaxHeight == uint32_t(cursor.undo_height);
}

void BlockManager::LeaveBlockFile(int last_file, int next_file, int height, bool finalize_undo)
{
    const CBlockFileInfo& info = m_blockfile_info[last_file];
    LOG_DEBUG(LogCategory::BLOCKSTORAGE, "Leaving block file %i: %s (onto %i) (height %i)\n", last_file,
              info.ToString(), next_file, height);
    const auto warn = [=] {
        LOG_AT_LEVEL(
            LogCategory::BLOCKSTORAGE, LogLevel::Warning,
            "Failed to flush previous block file %05i (finalize=1, finalize_undo=%i) before opening new "
            "block file %05i\n",
            last_file, finalize_undo, next_file);
    };
    // The end is copied now, while cs_LastBlockFile is held by FindNextBlockPos. The task must not
    // take that lock itself: FlushChangedFiles waits for it while holding the lock, and neither
    // would get any further.
    InBackground(m_syncs, [=, this, end = FlatFilePos{last_file, info.nBlockBytes}] {
        // Blocks reserved in this file may still be on their way, and the file must not be
        // finished before they are in it.
        m_writes.Await();
        if (!FlushBlockFile(end, /*finalize=*/true)) warn();
    });
    if (finalize_undo) ShortenUndoFile(last_file);
}

// Gives back what was allocated in vain. Undo data that comes after all waits until that is done.
void BlockManager::ShortenUndoFile(int file)
{
    // Callers hold cs_LastBlockFile, which guards this set and the size copied below. FindUndoPos
    // looks the file up here before it adds to it.
    m_shortened_undo_files.insert(file);
    InBackground(m_undo_syncs, [this, end = FlatFilePos{file, m_blockfile_info[file].nUndoBytes}] {
        if (FlushUndoFile(end, /*finalize=*/true)) return;
        LOG_AT_LEVEL(LogCategory::BLOCKSTORAGE, LogLevel::Warning, "Failed to flush undo file %05i\n",
                     end.nFile);
    });
}

bool BlockManager::FindUndoPos(BlockValidationState& state, int file, FlatFilePos& position,
                               uint32_t add_size)
{
    const UniqueLock lock{cs_LastBlockFile};
    // Erasing both asks and forgets, so only the first undo record after a shortening waits.
    // Without the wait the running cut could take away the space allocated below.
    if (m_shortened_undo_files.erase(file) > 0) m_undo_syncs.Await();
    CBlockFileInfo& info = m_blockfile_info[file];
    position = {file, info.nUndoBytes};
    info.nUndoBytes += add_size;
    MarkFileChanged(file);

    bool out_of_space = false;
    const size_t allocated = m_undo_files.Allocate(position, add_size, out_of_space);
    if (out_of_space) {
        return ReportFatalError(m_options.notifications, state,
                                TranslatedLiteralToBilingual(Tr("Disk space is too low!")));
    }
    if (allocated != 0 && IsPruneMode()) m_check_for_pruning = true;
    return true;
}

void BlockManager::UpdateBlockFileInfo(const CBlock& block, int height, const FlatFilePos& position)
{
    const UniqueLock lock{cs_LastBlockFile};
    std::optional<BlockfileCursor>& cursor = CursorFor(BlockfileTypeForHeight(height));
    // The cursor only moves forward; a block in an earlier file updates that file's numbers and
    // leaves the cursor alone.
    if (!cursor || cursor->file_num < position.nFile) {
        // Has to come before the cursor is replaced, since the file left behind and its undo
        // height are known only from the old one.
        if (cursor && IsUndoFileComplete(*cursor)) ShortenUndoFile(cursor->file_num);
        cursor = BlockfileCursor{position.nFile};
    }

    CBlockFileInfo& info = FileInfo(position.nFile);
    info.AddBlock(height, block.GetBlockTime());
    // The position is that of the contents, so the header is already counted: contents of 300
    // bytes at 1,000 end at 1,300.
    const uint32_t end = position.nPos + ComputeSerializedSize(block, WITH_WITNESS);
    // Blocks may be reported out of order or twice, and an earlier one must not pull the end back.
    info.nBlockBytes = std::max(info.nBlockBytes, end);
    MarkFileChanged(position.nFile);
}

CBlockFileInfo BlockManager::GetBlockFileInfo(int file) const
{
    const UniqueLock lock{cs_LastBlockFile};
    // Returns a copy, which the caller can use without the lock. A file number outside the vector
    // throws.
    return m_blockfile_info.at(file);
}

uint64_t BlockManager::TotalBlockFileBytes() const
{
    const UniqueLock lock{cs_LastBlockFile};
    uint64_t total = 0;
    // Widening before the addition keeps the sum of the two sizes from wrapping at 32 bits. Only
    // bytes in use count, not space allocated ahead.
    for (const CBlockFileInfo& info : m_blockfile_info) total += uint64_t{info.nBlockBytes} + info.nUndoBytes;
    return total;
}

// ---- Flushing ----

bool BlockManager::FlushBlockFile(const FlatFilePos& end, bool finalize)
{
    if (m_block_files.Flush(end, finalize)) return true;
    // While this is set, FlushChangedFiles flushes nothing more and keeps its list of files.
    m_sync_failed = true;
    m_options.notifications.flushFailed(TranslatedLiteralToBilingual(
        Tr("Flushing block file to disk failed. This is likely the result of an I/O error.")));
    return false;
}

bool BlockManager::FlushUndoFile(const FlatFilePos& end, bool finalize)
{
    if (m_undo_files.Flush(end, finalize)) return true;
    m_sync_failed = true;
    m_options.notifications.flushFailed(TranslatedLiteralToBilingual(
        Tr("Flushing undo file to disk failed. This is likely the result of an I/O error.")));
    return false;
}

// Undo data follows the chain, which may be many files behind the newest blocks.
bool BlockManager::FlushChangedFiles()
{
    const UniqueLock lock{cs_LastBlockFile};
    // The tasks in m_syncs themselves wait for m_writes, so the writes are awaited first. The lock
    // held throughout keeps new space from being reserved meanwhile.
    m_writes.Await();
    m_syncs.Await();
    m_undo_syncs.Await();
    for (const int file : m_unsynced_files) {
        if (m_sync_failed) break;
        // Without finalizing, as more records may still be added to these files.
        FlushBlockFile({file, m_blockfile_info[file].nBlockBytes}, /*finalize=*/false);
        FlushUndoFile({file, m_blockfile_info[file].nUndoBytes}, /*finalize=*/false);
    }
    // After a failure all files stay listed, including those already flushed. The result is false
    // even with an empty list if a background task failed before.
    if (!m_sync_failed) m_unsynced_files.clear();
    return !m_sync_failed;
}

} // namespace node
