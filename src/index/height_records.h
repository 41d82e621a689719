// Records that indexes keep alike: one for each height of the chain, and one by hash for blocks that left it.
#pragma once

#include "index/base_index.h"
#include "logging/logger.h"
#include "serialize/serialize.h"
#include "storage/key_value_database.h"
#include "util/uint256.h"

#include <bit>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>

// Sorts by height.
struct HeightKey {
    static constexpr unsigned char PREFIX = 't';

    uint32_t height{0};
    unsigned char prefix{PREFIX};

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.prefix, FieldAs<CustomUintFormatter<4, std::endian::big>>(self.height));
    }
    friend bool operator==(const HeightKey&, const HeightKey&) = default;
};

struct BlockHashKey {
    static constexpr unsigned char PREFIX = 's';

    uint256 hash;
    unsigned char prefix{PREFIX};

    static void VisitFields(auto& self, auto& fields) { fields(self.prefix, self.hash); }
};

// What the record of a height holds.
template <typename Entry>
using HeightRecord = std::pair<uint256, Entry>;

template <typename Entry>
std::optional<HeightRecord<Entry>> ReadHeightRecord(const CDBWrapper& db, int32_t height)
{
    HeightRecord<Entry> record;
    if (!db.Read(HeightKey{static_cast<uint32_t>(height)}, record)) return std::nullopt;
    return record;
}

template <typename Entry>
std::optional<Entry> ReadHashRecord(const CDBWrapper& db, const uint256& hash)
{
    Entry entry;
    if (!db.Read(BlockHashKey{hash}, entry)) return std::nullopt;
    return entry;
}

// The block's entry, whether or not it is still on the chain.
template <typename Entry>
std::optional<Entry> ReadBlockEntry(const CDBWrapper& db, const IndexBlockRef& block)
{
    const auto record = ReadHeightRecord<Entry>(db, block.height);
    if (!record) return std::nullopt;
    return record->first == block.hash ? record->second : ReadHashRecord<Entry>(db, block.hash);
}

// Whether the cursor stands on the record of the height.
inline bool IsAtHeight(const CDBCursor& cursor, int32_t height)
{
    HeightKey key;
    return cursor.IsValid() && cursor.ReadKey(key) && key == HeightKey{static_cast<uint32_t>(height)};
}

// Keeps the entries of all heights from start to stop by their blocks' hashes as well, before others take
// their places.
template <typename Entry>
bool CopyHeightIndexToHashIndex(CDBCursor& cursor, CDBWriteBatch& batch, const std::string& index_name,
                                int32_t start_height, int32_t stop_height)
{
    cursor.Seek(HeightKey{static_cast<uint32_t>(start_height)});
    for (int32_t height = start_height; height <= stop_height; ++height, cursor.Next()) {
        if (!IsAtHeight(cursor, height)) {
            LOG_ERROR("%s: unexpected key in %s: expected (%c, %d)\n", __func__, index_name,
                      HeightKey::PREFIX, height);
            return false;
        }
        HeightRecord<Entry> record;
        if (!cursor.ReadValue(record)) {
            LOG_ERROR("%s: unable to read value in %s at key (%c, %d)\n", __func__, index_name,
                      HeightKey::PREFIX, height);
            return false;
        }
        batch.Write(BlockHashKey{record.first}, record.second);
    }
    return true;
}
