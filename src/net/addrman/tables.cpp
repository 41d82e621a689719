/*
 * Works out where an address may stand in the new and the tried table, and moves entries while
 * keeping ids, slots and counters in step. A place follows from hashes keyed with nBucketKey:
 * first the bucket, then the slot in it. The entry itself lives in mapInfo under its id, which
 * mapAddrToId, vRandom and the slots refer to. CreateEntry makes an entry, PlaceInNew gives it a
 * slot, MakeTried moves it to the tried table, and ClearNew deletes it with its last slot.
 */
#include "net/addrman/tables.h"

#include "logging/logger.h"
#include "serialize/hash.h"
#include "system/random.h"
#include "util/byte_order.h"
#include "util/checks.h"

#include <algorithm>
#include <cmath>

using std::chrono::seconds;

namespace {

// The first 64 bits of a keyed hash over all that is given.
template <typename... Fields>
uint64_t KeyedHash(const uint256& key, const Fields&... fields)
{
    // The fields are hashed as serialized, so their order and the width of their integers count:
    // changing either gives addresses other places.
    HashingWriter hasher;
    hasher << key;
    (hasher << ... << fields);
    return hasher.Cheap64();
}

uint64_t RandomWord()
{
    std::array<unsigned char, 8> bytes;
    FillRandomBytes(bytes);
    return ReadLittleEndian64(bytes.data());
}

} // namespace

SaltedServiceHasher::SaltedServiceHasher() : m_k0{RandomWord()}, m_k1{RandomWord()} {}

size_t SaltedServiceHasher::operator()(const CService& service) const
{
    return SipHasher{m_k0, m_k1}
        .WriteWord(service.GetNetwork())
        .WriteWord(service.GetPort())
        .Write(service.StoredBytes())
        .Finalize();
}

// ---- What an entry is worth ----

bool IsFromFuture(const AddrInfo& info, seconds now)
{
    return info.nLastSeen > now + std::chrono::minutes{10};
}

bool AddrInfo::IsBadEntry(seconds now) const
{
    constexpr std::chrono::minutes JUST_TRIED{1};
    constexpr std::chrono::hours MAX_AGE{30 * 24};
    constexpr int MAX_FAILURES_WITHOUT_SUCCESS = 3;
    constexpr int MAX_FAILURES = 10;
    constexpr std::chrono::hours MIN_TIME_OF_FAILURES{7 * 24};

    // Comes first, so that an address is not given up while an attempt of the last minute may
    // still be running, whatever its record.
    if (now - nLastTry <= JUST_TRIED) return false;
    if (IsFromFuture(*this, now)) return true;
    if (now - nLastSeen > MAX_AGE) return true;
    // An address that never worked is given up after 3 failures. One that did has more credit: if
    // its last success was 8 days ago, 9 failures still keep it and 10 do not.
    if (nLastSuccess == seconds{0} && nFailedAttempts >= MAX_FAILURES_WITHOUT_SUCCESS) return true;
    return now - nLastSuccess > MIN_TIME_OF_FAILURES && nFailedAttempts >= MAX_FAILURES;
}

double AddrInfo::SelectionChance(seconds now) const
{
    const double chance = now - nLastTry < std::chrono::minutes{10} ? 0.01 : 1.0;
    // Two failures give 0.66 * 0.66 = 0.4356, or 0.004356 if the last try was 5 minutes ago. From
    // 8 failures on the factor stays near 0.036, so an entry always keeps some chance.
    return chance * std::pow(0.66, std::min(nFailedAttempts, 8));
}

// ---- Where an entry may stand ----

AddrManImpl::AddrManImpl(const NetGroupManager& netgroupman, bool deterministic, int32_t check_ratio)
    : m_netgroupman{netgroupman}, nCheckRatio{check_ratio}, rng{deterministic}
{
    // The fixed key gives the same places in every run; a random one keeps others from working
    // them out beforehand.
    if (deterministic) {
        *nBucketKey.data() = 1;
    } else {
        rng.FillBytes({nBucketKey.data(), nBucketKey.size()});
    }
    // Zeroes would not do for empty slots, as 0 is the first id that CreateEntry hands out.
    for (auto& bucket : vvTried) bucket.fill(EMPTY);
    for (auto& bucket : vvNew) bucket.fill(EMPTY);
}

int AddrManImpl::TriedBucketOf(const AddrInfo& info) const
{
    // The address only picks a number from 0 to 7; the bucket depends on that and the group. One
    // group thus reaches at most 8 of the 256 buckets.
    const uint64_t choice = KeyedHash(nBucketKey, info.GetKey()) % TRIED_BUCKETS_PER_GROUP;
    return KeyedHash(nBucketKey, m_netgroupman.GetGroup(info), choice) % TRIED_TABLE_BUCKETS;
}

int AddrManImpl::NewBucketOf(const AddrInfo& info, const CNetAddr& source) const
{
    const std::vector<unsigned char> source_group{m_netgroupman.GetGroup(source)};
    // Both groups together fix the number, so all addresses of one group that one source group
    // tells of share a bucket. A source group reaches at most 64 of the 1024.
    const uint64_t choice =
        KeyedHash(nBucketKey, m_netgroupman.GetGroup(info), source_group) % NEW_BUCKETS_PER_SOURCE_GROUP;
    return KeyedHash(nBucketKey, source_group, choice) % NEW_TABLE_BUCKETS;
}

int AddrManImpl::SlotInBucket(const AddrInfo& info, bool is_new, int bucket) const
{
    // Keeps the tables apart: bucket 5 exists in both, and an address gets unrelated slots there.
    const uint8_t table = static_cast<uint8_t>(is_new ? 'N' : 'K');
    return KeyedHash(nBucketKey, table, int32_t{bucket}, info.GetKey()) % BUCKET_SLOTS;
}

AddrManImpl::Place AddrManImpl::TriedPlaceOf(const AddrInfo& info) const
{
    const int bucket = TriedBucketOf(info);
    return {bucket, SlotInBucket(info, /*is_new=*/false, bucket)};
}

AddrManImpl::Place AddrManImpl::NewPlaceOf(const AddrInfo& info, const CNetAddr& source) const
{
    const int bucket = NewBucketOf(info, source);
    return {bucket, SlotInBucket(info, /*is_new=*/true, bucket)};
}

// ---- Entries ----

AddrInfo* AddrManImpl::LookupEntry(const CService& service, EntryId* id)
{
    const auto found = mapAddrToId.find(service);
    if (found == mapAddrToId.end()) return nullptr;
    if (id) *id = found->second;
    // The pointer outlives insertions and the removal of other entries, since an unordered_map
    // does not move its elements. It ends with the deletion of this one.
    return &mapInfo.at(found->second);
}

AddrInfo& AddrManImpl::Register(EntryId id, AddrInfo info)
{
    // The size before the push is the index that the id is about to get.
    info.nRandomIndex = static_cast<int32_t>(vRandom.size());
    vRandom.push_back(id);
    mapAddrToId[info] = id;
    return mapInfo.insert_or_assign(id, std::move(info)).first->second;
}

std::pair<AddrManImpl::EntryId, AddrInfo*> AddrManImpl::CreateEntry(const CAddress& address,
                                                                    const CNetAddr& source)
{
    // The entry counts as new at once, but its nRefCount is 0 until the caller puts it in a slot
    // with PlaceInNew.
    const EntryId id = nNextId++;
    AddrInfo& info = Register(id, AddrInfo{address, source});
    ++nNew;
    ++m_network_counts[info.GetNetwork()].new_count;
    return {id, &info};
}

void AddrManImpl::DeleteEntry(EntryId id)
{
    const auto entry = mapInfo.find(id);
    FATAL_CHECK(entry != mapInfo.end());
    const AddrInfo& info = entry->second;
    FATAL_CHECK(!info.fInTried);
    FATAL_CHECK(info.nRefCount == 0);

    // Moving the id to the end lets it go without shifting the rest: to delete 7 from [4, 7, 9],
    // swap to [4, 9, 7] and pop. The map entry is erased last because info refers into it.
    SwapRandomOrder(info.nRandomIndex, vRandom.size() - 1);
    vRandom.pop_back();
    --nNew;
    --m_network_counts[info.GetNetwork()].new_count;
    mapAddrToId.erase(info);
    mapInfo.erase(entry);
}

void AddrManImpl::SwapRandomOrder(size_t first, size_t second)
{
    if (first == second) return;
    FATAL_CHECK(first < vRandom.size() && second < vRandom.size());
    // For every entry, vRandom[nRandomIndex] is its own id; swapping both sides keeps this true.
    std::swap(mapInfo.at(vRandom[first]).nRandomIndex, mapInfo.at(vRandom[second]).nRandomIndex);
    std::swap(vRandom[first], vRandom[second]);
}

void AddrManImpl::ClearNew(const Place& place)
{
    if (NewSlot(place) == EMPTY) return;
    const EntryId id = std::exchange(NewSlot(place), EMPTY);
    AddrInfo& info = mapInfo.at(id);
    FATAL_CHECK(info.nRefCount > 0);
    --info.nRefCount;
    LOG_DEBUG(LogCategory::ADDRMAN, "Removed %s from new[%i][%i]\n", info.ToAddrPortString(), place.bucket,
              place.slot);
    if (info.nRefCount == 0) DeleteEntry(id);
}

void AddrManImpl::PlaceInNew(AddrInfo& info, EntryId id, const Place& place)
{
    // The slot must be empty, or its occupant would keep an nRefCount that is one too high. nNew
    // stays as it is, since it counts entries and not slots.
    NewSlot(place) = id;
    ++info.nRefCount;
}

void AddrManImpl::MakeTried(AddrInfo& info, EntryId id)
{
    // The entry keeps one source, but other sources may have led to its further slots. The search
    // therefore starts at the bucket of that source and goes round the table, with one slot to
    // look at in each bucket, until no reference is left.
    const int first_bucket = NewBucketOf(info, info.addrSource);
    for (int n = 0; n < NEW_TABLE_BUCKETS && info.nRefCount > 0; ++n) {
        const int bucket = (first_bucket + n) % NEW_TABLE_BUCKETS;
        EntryId& slot = vvNew[bucket][SlotInBucket(info, /*is_new=*/true, bucket)];
        if (slot != id) continue;
        slot = EMPTY;
        --info.nRefCount;
    }
    FATAL_CHECK(info.nRefCount == 0);
    --nNew;
    --m_network_counts[info.GetNetwork()].new_count;

    const Place place{TriedPlaceOf(info)};
    if (TriedSlot(place) != EMPTY) {
        const EntryId evicted_id = std::exchange(TriedSlot(place), EMPTY);
        AddrInfo& evicted = mapInfo.at(evicted_id);
        evicted.fInTried = false;
        --nTried;
        --m_network_counts[evicted.GetNetwork()].tried_count;

        const Place new_place{NewPlaceOf(evicted)};
        // This may delete the entry that stands there. It cannot be info, which has left all its
        // new slots above.
        ClearNew(new_place);
        FATAL_CHECK(NewSlot(new_place) == EMPTY);
        PlaceInNew(evicted, evicted_id, new_place);
        ++nNew;
        ++m_network_counts[evicted.GetNetwork()].new_count;
        LOG_DEBUG(LogCategory::ADDRMAN, "Moved %s from tried[%i][%i] to new[%i][%i] to make space\n",
                  evicted.ToAddrPortString(), place.bucket, place.slot, new_place.bucket, new_place.slot);
    }
    FATAL_CHECK(TriedSlot(place) == EMPTY);
    TriedSlot(place) = id;
    info.fInTried = true;
    // From nNew 100 and nTried 20, a free place leads to 99 and 21, an eviction to 100 and 20, or
    // to 99 and 20 if ClearNew deleted an entry for it.
    ++nTried;
    ++m_network_counts[info.GetNetwork()].tried_count;
}
