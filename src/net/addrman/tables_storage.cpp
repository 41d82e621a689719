// The tables as bytes. Slots are not written, but for the buckets that each new address stands in.
#include "net/addrman/tables.h"

#include "logging/logger.h"
#include "serialize/file_streams.h"
#include "serialize/hash.h"
#include "serialize/streams.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/version.h"

#include <algorithm>

using tinyformat::formatString;

namespace {

// Since the first, the number of buckets is stored with a bit flipped that makes older readers refuse it.
enum Format : uint8_t {
    V1_FLIPPED_BUCKET_COUNT = 1,
    V2_ASMAP = 2,
    V3_BIP155 = 3,
    V4_MULTIPORT = 4,
};
constexpr uint8_t FILE_FORMAT = V4_MULTIPORT;
// Stands before the lowest format that a reader must understand.
constexpr uint8_t INCOMPATIBILITY_BASE = 32;
// XOR with this bit on writing and again on reading cancels out: a count of 1024 would be stored
// as 1073742848 and come back as 1024.
constexpr int32_t BUCKET_COUNT_FLIP = 1 << 30;

// An entry in the order of its fields.
template <typename Sink>
void WriteEntry(Sink& sink, const AddrInfo& info)
{
    // The time goes out as a 64-bit number of seconds. ReadEntry must take the fields in this same
    // order and width.
    sink << static_cast<const CAddress&>(info) << info.addrSource << int64_t{info.nLastSuccess.count()}
         << info.nFailedAttempts;
}

template <typename Source>
AddrInfo ReadEntry(Source& source)
{
    AddrInfo info;
    int64_t last_success;
    source >> static_cast<CAddress&>(info) >> info.addrSource >> last_success >> info.nFailedAttempts;
    info.nLastSuccess = std::chrono::seconds{last_success};
    return info;
}

void CheckCount(const char* name, int32_t count, int32_t largest)
{
    if (count >= 0 && count <= largest) return;
    throw std::ios_base::failure(
        formatString("Corrupt AddrMan serialization: %s=%d, should be in [0, %d]", name, count, largest));
}

// The format tells how the file is laid out, compat only who may read it. With FILE_FORMAT at 4,
// Serialize writes 36; a format 6 that still carried 36 would pass here, while 37 asks for a
// reader of format 5 and is refused. That refusal has an exception type of its own, so that a
// caller can tell a newer file from a damaged one.
void CheckFormat(uint8_t format, uint8_t compat)
{
    if (compat < INCOMPATIBILITY_BASE) {
        throw std::ios_base::failure(
            formatString("Corrupted addrman database: The compat value (%u) is lower "
                         "than the expected minimum value %u.",
                         compat, INCOMPATIBILITY_BASE));
    }
    const int lowest_compatible = compat - INCOMPATIBILITY_BASE;
    if (lowest_compatible > FILE_FORMAT) {
        throw InvalidAddrManVersionError(formatString(
            "Unsupported format of addrman database: %u. It is compatible with formats >=%u, but "
            "the maximum supported by this version of %s is %u.",
            format, lowest_compatible, PRODUCT_NAME, FILE_FORMAT));
    }
}

} // namespace

template <typename Sink>
void AddrManImpl::Serialize(Sink& destination) const
{
    ParameterizedStream sink{ADDRESS_V2_DISK, destination};
    sink << FILE_FORMAT << static_cast<uint8_t>(INCOMPATIBILITY_BASE + FILE_FORMAT) << nBucketKey << nNew
         << nTried << (NEW_TABLE_BUCKETS ^ BUCKET_COUNT_FLIP);

    // Ids of the running tables may have gaps, so each new entry is renumbered by its place in the
    // output. If ids 17 and 5 come first, they are stored as 0 and 1, which are the ids that
    // Unserialize hands out as it reads.
    std::unordered_map<EntryId, int32_t> written;
    for (const auto& [id, info] : mapInfo) {
        if (info.nRefCount == 0) continue;
        written.emplace(id, static_cast<int32_t>(written.size()));
        WriteEntry(sink, info);
    }
    // nNew is in the header already, and a reader takes exactly that many entries before the tried
    // ones. Any other number written here would shift all that follows.
    FATAL_CHECK(written.size() == static_cast<size_t>(nNew));
    int32_t tried_written = 0;
    for (const auto& [id, info] : mapInfo) {
        if (!info.fInTried) continue;
        ++tried_written;
        WriteEntry(sink, info);
    }
    FATAL_CHECK(tried_written == nTried);

    for (const auto& bucket : vvNew) {
        // The number of filled slots comes first, since nothing else marks the end of a bucket.
        // Slot numbers are left out because RestorePlace works them out again.
        sink << static_cast<int32_t>(BUCKET_SLOTS - std::ranges::count(bucket, EMPTY));
        for (const EntryId id : bucket) {
            if (id != EMPTY) sink << written.at(id);
        }
    }
    sink << m_netgroupman.GetAsmapChecksum();
}

template <typename Source>
void AddrManImpl::Unserialize(Source& origin)
{
    // Loading needs empty tables: ids are handed out from 0, and nNew itself is the loop counter
    // below.
    FATAL_CHECK(vRandom.empty());
    const auto format = ReadInteger<uint8_t>(origin);
    CheckFormat(format, ReadInteger<uint8_t>(origin));
    ParameterizedStream source{format >= V3_BIP155 ? ADDRESS_V2_DISK : ADDRESS_V1_DISK, origin};

    int32_t new_count, tried_count, bucket_count;
    source >> nBucketKey >> new_count >> tried_count >> bucket_count;
    if (format >= V1_FLIPPED_BUCKET_COUNT) bucket_count ^= BUCKET_COUNT_FLIP;
    // Both counts are held to the number of slots in their tables before any entry is read.
    CheckCount("nNew", new_count, NEW_TABLE_BUCKETS * BUCKET_SLOTS);
    CheckCount("nTried", tried_count, TRIED_TABLE_BUCKETS * BUCKET_SLOTS);

    for (; nNew < new_count; ++nNew) {
        const AddrInfo& info = Register(nNew, ReadEntry(source));
        ++m_network_counts[info.GetNetwork()].new_count;
    }
    // Tried entries get the ids after the new ones, so a stored id below new_count can only mean a
    // new entry.
    nNextId = new_count;
    for (int32_t i = 0; i < tried_count; ++i) RegisterTried(ReadEntry(source));
    const int32_t lost_tried = tried_count - nTried;

    // The places are collected first, because the checksum that decides whether their bucket
    // numbers still hold comes after them in the stream.
    std::vector<std::pair<int, EntryId>> places;
    for (int bucket = 0; bucket < bucket_count; ++bucket) {
        for (auto count = ReadInteger<int32_t>(source); count > 0; --count) {
            const auto id = ReadInteger<int32_t>(source);
            // An id out of range is dropped, but it has been read, so the stream stays in step.
            if (id >= 0 && id < new_count) places.emplace_back(bucket, id);
        }
    }
    uint256 asmap_checksum;
    if (format >= V2_ASMAP) source >> asmap_checksum;
    const bool keep_buckets =
        bucket_count == NEW_TABLE_BUCKETS && asmap_checksum == m_netgroupman.GetAsmapChecksum();
    if (!keep_buckets) {
        LOG_DEBUG(LogCategory::ADDRMAN,
                  "Bucketing method was updated, re-bucketing addrman entries from disk\n");
    }
    for (const auto& [bucket, id] : places) {
        RestorePlace(id, keep_buckets ? std::optional{bucket} : std::nullopt);
    }
    // An entry for which no slot was found is removed. The loop runs over ids and not over
    // mapInfo, so that a deletion cannot upset an iterator.
    for (EntryId id = 0; id < new_count; ++id) {
        if (mapInfo.at(id).nRefCount == 0) DeleteEntry(id);
    }
    const int32_t lost_new = new_count - nNew;
    if (lost_new + lost_tried > 0) {
        LOG_DEBUG(LogCategory::ADDRMAN,
                  "addrman lost %i new and %i tried addresses due to collisions or invalid addresses\n",
                  lost_new, lost_tried);
    }
    // Nothing is rolled back here: when this throws, the tables keep what was loaded.
    if (const int error = CheckAddrman()) {
        throw std::ios_base::failure(
            formatString("Corrupt data. Consistency check failed with code %s", error));
    }
}

// Tried places are not stored but computed anew. When two entries fall on one slot, the first one
// read stays and the other is dropped, which Unserialize counts in lost_tried.
void AddrManImpl::RegisterTried(AddrInfo info)
{
    const Place place{TriedPlaceOf(info)};
    if (!info.IsValid() || TriedSlot(place) != EMPTY) return;
    info.fInTried = true;
    TriedSlot(place) = nNextId;
    ++nTried;
    ++m_network_counts[info.GetNetwork()].tried_count;
    // The move has to come last, as the lines above still read info.
    Register(nNextId++, std::move(info));
}

// Tries the slot in the old bucket first, if one is given, and then the place computed from the
// entry itself. When both are taken this reference is lost; an entry that loses all of them is
// deleted by Unserialize.
void AddrManImpl::RestorePlace(EntryId id, std::optional<int> bucket)
{
    AddrInfo& info = mapInfo.at(id);
    if (!info.IsValid() || info.nRefCount >= MAX_NEW_REFERENCES) return;
    if (bucket) {
        const Place old_place{*bucket, SlotInBucket(info, /*is_new=*/true, *bucket)};
        if (NewSlot(old_place) == EMPTY) {
            PlaceInNew(info, id, old_place);
            return;
        }
    }
    const Place place{NewPlaceOf(info)};
    if (NewSlot(place) == EMPTY) PlaceInNew(info, id, place);
}

template <typename Sink>
void AddrMan::Serialize(Sink& sink) const
{
    // Held for the whole write, so that the counts in the header still fit the entries that
    // follow.
    const UniqueLock lock{m_impl->m_mutex};
    m_impl->Serialize(sink);
}

template <typename Source>
void AddrMan::Unserialize(Source& source)
{
    const UniqueLock lock{m_impl->m_mutex};
    m_impl->Unserialize(source);
}

// The template bodies are visible in this source only, so each stream type used elsewhere needs
// its line here, or linking fails.
template void AddrMan::Serialize(DataStream& sink) const;
template void AddrMan::Unserialize(DataStream& source);
template void AddrMan::Unserialize(AutoFile& source);
template void AddrMan::Unserialize(HashingReader<DataStream>& source);
template void AddrMan::Unserialize(HashingReader<AutoFile>& source);
