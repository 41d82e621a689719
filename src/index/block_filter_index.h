#pragma once

#include "chain/file_position.h"
#include "filters/block_filter.h"
#include "index/base_index.h"
#include "primitives/salted_hashers.h"
#include "storage/flat_files.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <unordered_map>
#include <vector>

class CBlockIndex;

struct FilterIndexEntry {
    uint256 filter_hash;
    uint256 filter_header;
    FlatFilePos file_pos;

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.filter_hash, self.filter_header, self.file_pos);
    }
};

// Keeps the filter of every block in files of its own, and where to find it.
class BlockFilterIndex final : public BaseIndex
{
public:
    // Throws std::invalid_argument for an unknown type.
    BlockFilterIndex(IndexServices services, BlockFilterType type, const IndexDatabaseOptions& options);
    ~BlockFilterIndex() override;

    BlockFilterType GetFilterType() const { return m_filter_type; }
    bool AllowPrune() const override { return true; }

    // Any thread may ask, also for blocks that left the chain. None when one of the filters is not there, or
    // not yet: BlockUntilSyncedToCurrentChain() waits for the newest. Ranges end with the stop block.

    std::optional<BlockFilter> FindFilter(const CBlockIndex& block) const;
    std::optional<uint256> FindFilterHeader(const CBlockIndex& block) const;
    std::optional<std::vector<BlockFilter>> FindFilterRange(int32_t start_height,
                                                            const CBlockIndex& stop) const;
    std::optional<std::vector<uint256>> FindFilterHashRange(int32_t start_height,
                                                            const CBlockIndex& stop) const;

private:
    bool CustomInit(const std::optional<IndexBlockRef>& best) override;
    bool CustomAppend(const IndexBlockInfo& block) override;
    bool CustomCommit(CDBWriteBatch& batch) override;
    bool CustomRewind(const IndexBlockRef& current, const IndexBlockRef& new_tip) override;
    IndexDB& GetIndexDB() const override { return *m_db; }

    bool StoreFilter(const BlockFilter& filter, int32_t height, const uint256& header);
    // Gives the bytes written, 0 after a failure. May move the position to the next file first.
    size_t WriteFilterToDisk(FlatFilePos& position, const BlockFilter& filter) const;
    // In the part of the files that is never written over.
    bool HasFilterOf(const FilterIndexEntry& entry) const;
    // Brings the position's file to the disk, first cut off there if that is asked. Gives the step that
    // failed, or null.
    const char* SyncFilterFile(const FlatFilePos& position, bool cut_off) const;
    std::optional<BlockFilter> ReadFilterFromDisk(const FilterIndexEntry& entry) const;
    std::optional<FilterIndexEntry> FindFilterEntry(const CBlockIndex& block) const;
    std::optional<std::vector<FilterIndexEntry>> LookupRange(int32_t start_height,
                                                             const CBlockIndex& stop) const;

    const BlockFilterType m_filter_type;
    const std::unique_ptr<IndexDB> m_db;
    const FlatFileSequence m_filter_files;
    FlatFilePos m_append_pos;
    uint256 m_tip_header; // of the last filter

    // Headers of every 1,000th block, which peers ask for again and again.
    mutable Mutex m_header_cache_lock;
    mutable std::unordered_map<uint256, uint256, TxidSipHasher>
        m_header_cache GUARDED_BY(m_header_cache_lock);
};
