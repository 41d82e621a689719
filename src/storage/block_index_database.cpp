/*
 * Keeps block index entries, block file statistics, headers and named flags in a key-value
 * database, each kind under its own one-byte key or key prefix. DiskBlockIndex converts between a
 * CBlockIndex and its stored form, where the parent is a hash instead of a pointer. WriteBatchSync
 * saves changed entries together with the file statistics, and LoadBlockIndexGuts walks all
 * entries at start, turning parent hashes back into pointers through the caller's callback.
 */
#include "storage/block_index_database.h"

#include "chain/block_file_info.h"
#include "chain/block_index.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "primitives/pure_header.h"
#include "util/checks.h"
#include "util/interrupts.h"

#include <cstdint>
#include <memory>

namespace {

// These bytes are part of the format on disk: changing one cuts off the records already written
// under it.
constexpr unsigned char BLOCK_INDEX_KEY = 'b';
constexpr unsigned char BLOCK_FILE_KEY = 'f';
constexpr unsigned char LAST_FILE_KEY = 'l';
constexpr unsigned char REINDEXING_KEY = 'R';
constexpr unsigned char FLAG_KEY = 'F';
constexpr unsigned char HEADER_KEY = 'h';

constexpr unsigned char YES = '1';
constexpr unsigned char NO = '0';

// An entry as it is stored. Chain work and the like are computed when the tree is loaded.
struct DiskBlockIndex {
    static constexpr int32_t FORMAT_VERSION = 259900;

    int32_t height{0};
    uint32_t status{0};
    uint32_t tx_count{0};
    int32_t file{0};
    uint32_t data_position{0};
    uint32_t undo_position{0};
    CPureHeader header;

    DiskBlockIndex() = default;
    explicit DiskBlockIndex(const CBlockIndex& entry)
        : height{entry.nHeight}, status{entry.nStatus}, tx_count{entry.nTx}, file{entry.nFile},
          data_position{entry.nBlockFilePos}, undo_position{entry.nUndoFilePos}
    {
        header.nVersion = entry.nVersion;
        // Without a parent the hash stays zero, for which the callback of LoadBlockIndexGuts
        // returns null, so pprev survives the round trip.
        if (entry.pprev) header.hashPrevBlock = entry.pprev->GetBlockHash();
        header.hashMerkleRoot = entry.hashMerkleRoot;
        header.nTime = entry.nTime;
        header.nBits = entry.nBits;
        header.nNonce = entry.nNonce;
    }

    static void VisitFields(auto& self, auto& fields)
    {
        int32_t version = FORMAT_VERSION; // nobody looks at it
        fields(FieldAs<VarIntFormatter>(version), FieldAs<VarIntFormatter>(self.height),
               FieldAs<VarIntFormatter>(self.status), FieldAs<VarIntFormatter>(self.tx_count));
        // The status has to come before these fields, because a reader learns from it which of
        // them follow. A field that is left out keeps its default of 0.
        if (self.status & BLOCK_HAVE_MASK) fields(FieldAs<VarIntFormatter>(self.file));
        if (self.status & BLOCK_HAVE_DATA) fields(FieldAs<VarIntFormatter>(self.data_position));
        if (self.status & BLOCK_HAVE_UNDO) fields(FieldAs<VarIntFormatter>(self.undo_position));
        fields(self.header);
    }

    void CopyTo(CBlockIndex& entry) const
    {
        entry.nHeight = height;
        entry.nStatus = status;
        entry.nTx = tx_count;
        entry.nFile = file;
        entry.nBlockFilePos = data_position;
        entry.nUndoFilePos = undo_position;
        entry.nVersion = header.nVersion;
        entry.hashMerkleRoot = header.hashMerkleRoot;
        entry.nTime = header.nTime;
        entry.nBits = header.nBits;
        entry.nNonce = header.nNonce;
    }
};

} // namespace

bool CBlockIndexDB::WriteBatchSync(std::span<const std::pair<int, const CBlockFileInfo*>> file_infos,
                                   int last_file, std::span<const CBlockIndex* const> entries)
{
    FATAL_CHECK(cs_main.IsHeld());
    CDBWriteBatch batch{*this};
    for (const auto& [file, info] : file_infos) batch.Write(std::pair{BLOCK_FILE_KEY, int32_t{file}}, *info);
    batch.Write(LAST_FILE_KEY, int32_t{last_file});
    for (const CBlockIndex* entry : entries) {
        batch.Write(std::pair{BLOCK_INDEX_KEY, entry->GetBlockHash()}, DiskBlockIndex{*entry});
    }
    return WriteBatch(batch, /*sync=*/true);
}

bool CBlockIndexDB::ReadBlockFileInfo(int file, CBlockFileInfo& info) const
{
    return Read(std::pair{BLOCK_FILE_KEY, int32_t{file}}, info);
}

bool CBlockIndexDB::ReadHighestFileNumber(int& file) const { return Read(LAST_FILE_KEY, file); }

bool CBlockIndexDB::WriteReindexing(bool on)
{
    // Only the presence of the key counts, as ReadReindexing does not look at the value, so
    // switching off must erase it.
    return on ? Write(REINDEXING_KEY, YES) : Erase(REINDEXING_KEY);
}

bool CBlockIndexDB::ReadReindexing() const { return Exists(REINDEXING_KEY); }

bool CBlockIndexDB::WriteHeaders(std::span<const CBlockHeader> headers)
{
    CDBWriteBatch batch{*this};
    for (const CBlockHeader& header : headers) batch.Write(std::pair{HEADER_KEY, header.GetHash()}, header);
    return WriteBatch(batch, /*sync=*/true);
}

bool CBlockIndexDB::ReadHeader(const uint256& hash, CBlockHeader& header) const
{
    return Read(std::pair{HEADER_KEY, hash}, header);
}

bool CBlockIndexDB::WriteFlag(const std::string& name, bool value)
{
    return Write(std::pair{FLAG_KEY, name}, value ? YES : NO);
}

bool CBlockIndexDB::ReadFlag(const std::string& name, bool& value) const
{
    unsigned char stored;
    // When nothing is stored, value stays untouched, so a caller can set its default beforehand.
    if (!Read(std::pair{FLAG_KEY, name}, stored)) return false;
    value = stored == YES;
    return true;
}

size_t CBlockIndexDB::EstimateEntryCount() const
{
    constexpr size_t RECORD_BYTES = 130; // with its key
    // The range from 'b' up to 'c' covers the index keys. A range of 13,000,000 bytes gives
    // 100,000 entries.
    return EstimateRangeSize(BLOCK_INDEX_KEY, static_cast<unsigned char>(BLOCK_INDEX_KEY + 1)) / RECORD_BYTES;
}

bool CBlockIndexDB::LoadBlockIndexGuts(const std::function<CBlockIndex*(const uint256&)>& entry_for,
                                       const ShutdownSignal& interrupt) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const std::unique_ptr<CDBCursor> cursor = NewCursor();
    // The zero hash sorts first under the prefix, so no entry is skipped. Records come in the
    // order of their hashes, not heights, and a child may turn up before its parent.
    for (cursor->Seek(std::pair{BLOCK_INDEX_KEY, uint256{}}); cursor->IsValid(); cursor->Next()) {
        if (interrupt) return false;
        std::pair<unsigned char, uint256> key;
        // Index records lie next to each other, so the first key of another kind is the normal
        // end.
        if (!cursor->ReadKey(key) || key.first != BLOCK_INDEX_KEY) break;
        DiskBlockIndex record;
        if (!cursor->ReadValue(record)) {
            LOG_ERROR("%s: failed to read value\n", __func__);
            return false;
        }
        // The second call may create the parent, so the callback must keep pointers it returned
        // earlier valid. Such a parent stays bare until its own record is reached.
        CBlockIndex* entry = entry_for(record.header.GetHash());
        entry->pprev = entry_for(record.header.hashPrevBlock);
        record.CopyTo(*entry);
    }
    return true;
}
