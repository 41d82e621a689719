// The tables behind the address manager, and the rules that hold in them.
#pragma once

#include "crypto/siphash.h"
#include "net/addrman/addrman.h"
#include "net/network_address.h"
#include "net/network_groups.h"
#include "system/fast_random.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

// Keyed, so that nobody can choose addresses that collide.
class SaltedServiceHasher
{
public:
    SaltedServiceHasher();
    size_t operator()(const CService& service) const;

private:
    uint64_t m_k0;
    uint64_t m_k1;
};

// Whether it was learned while the clock of this computer, or of somebody else, was ahead.
bool IsFromFuture(const AddrInfo& info, std::chrono::seconds now);

// An address that was only heard of stands in 1 to 8 slots of the new table, one to which a connection
// succeeded in exactly one slot of the tried table. In each bucket there is one slot where it may stand. The
// addresses of one network group reach few buckets, and so do those that one group tells of.
//
// Everything here is called with m_mutex held.
class AddrManImpl
{
public:
    using EntryId = int64_t;
    using Selected = std::pair<CAddress, std::chrono::seconds>;

    static constexpr int BUCKET_SLOTS = 64;
    static constexpr int NEW_TABLE_BUCKETS = 1024;
    static constexpr int TRIED_TABLE_BUCKETS = 256;
    static constexpr int TRIED_BUCKETS_PER_GROUP = 8;
    static constexpr int NEW_BUCKETS_PER_SOURCE_GROUP = 64;
    static constexpr int MAX_NEW_REFERENCES = 8;
    static constexpr size_t MAX_TRIED_COLLISIONS = 10;

    AddrManImpl(const NetGroupManager& netgroupman, bool deterministic, int32_t check_ratio);

    // The operations of AddrMan. [addrman.cpp]
    size_t Size(std::optional<Network> network, std::optional<bool> in_new) const;
    bool Add(const std::vector<CAddress>& addresses, const CNetAddr& source,
             std::chrono::seconds time_penalty);
    // With `test_before_evict`, an address whose place is taken waits until the other one has been tested.
    bool Good(const CService& service, bool test_before_evict, std::chrono::seconds time);
    void Attempt(const CService& service, bool count_failure, std::chrono::seconds time);
    void MarkConnected(const CService& service, std::chrono::seconds time);
    void SetServices(const CService& service, ServiceFlags services);
    void ResolveCollisions();
    Selected SelectCollisionCandidate();
    Selected Select(bool new_only, const std::set<Network>& networks);
    std::vector<CAddress> GetAddr(size_t max_addresses, size_t max_percent, std::optional<Network> network,
                                  bool filtered);
    std::vector<std::pair<AddrInfo, TablePosition>> GetEntries(bool from_tried) const;
    std::optional<TablePosition> FindEntry(const CService& service) const;

    // Ends the process when the tables contradict themselves; looks at them as often as the ratio says.
    void Check();
    // 0, or the number of the first rule that is broken.
    int CheckAddrman() const;

    // [tables_storage.cpp]
    template <typename Sink>
    void Serialize(Sink& sink) const;
    template <typename Source>
    void Unserialize(Source& source);

    Mutex m_mutex;

private:
    static constexpr EntryId EMPTY = -1;

    template <int BUCKETS>
    using Table = std::array<std::array<EntryId, BUCKET_SLOTS>, BUCKETS>;

    struct NetworkCounts {
        size_t new_count{0};
        size_t tried_count{0};

        friend bool operator==(const NetworkCounts&, const NetworkCounts&) = default;
    };
    struct Place {
        int bucket;
        int slot;
    };

    // Placement. [tables.cpp]
    int TriedBucketOf(const AddrInfo& info) const;
    int NewBucketOf(const AddrInfo& info, const CNetAddr& source) const;
    int SlotInBucket(const AddrInfo& info, bool is_new, int bucket) const;
    Place TriedPlaceOf(const AddrInfo& info) const;
    Place NewPlaceOf(const AddrInfo& info, const CNetAddr& source) const;
    Place NewPlaceOf(const AddrInfo& info) const { return NewPlaceOf(info, info.addrSource); }
    EntryId& NewSlot(const Place& place) { return vvNew[place.bucket][place.slot]; }
    EntryId& TriedSlot(const Place& place) { return vvTried[place.bucket][place.slot]; }

    // Entries. [tables.cpp]
    AddrInfo* LookupEntry(const CService& service, EntryId* id = nullptr);
    // The new entry stands in no slot yet.
    std::pair<EntryId, AddrInfo*> CreateEntry(const CAddress& address, const CNetAddr& source);
    // Gives the entry its id and its place in the random order.
    AddrInfo& Register(EntryId id, AddrInfo info);
    void DeleteEntry(EntryId id);
    void SwapRandomOrder(size_t first, size_t second);
    // Whoever stands there loses the slot, and is forgotten with the last one.
    void ClearNew(const Place& place);
    void PlaceInNew(AddrInfo& info, EntryId id, const Place& place);
    // Moves an entry; whoever stands in its place goes back to the new table.
    void MakeTried(AddrInfo& info, EntryId id);

    // Parts of the operations. [addrman.cpp]
    bool AddSingle(const CAddress& address, const CNetAddr& source, std::chrono::seconds time_penalty);
    bool UpdateKnown(AddrInfo& info, const CAddress& address, std::chrono::seconds time_penalty);
    // True when the collision is settled.
    bool ResolveCollision(EntryId id);
    std::string MappedAsText(const CNetAddr& address) const;
    EntryId ScanBucket(bool tried, int bucket, int first_slot, const std::set<Network>& networks) const;
    int CheckEntry(EntryId id, const AddrInfo& info) const;
    int CheckTriedSlots() const;
    int CheckNewSlots() const;

    // Parts of reading. [tables_storage.cpp]
    // Drops the entry when its place is taken.
    void RegisterTried(AddrInfo info);
    // In the bucket where it stood, or where it belongs by its source.
    void RestorePlace(EntryId id, std::optional<int> bucket);

    const NetGroupManager& m_netgroupman;
    const int32_t nCheckRatio;
    FastRandomGenerator rng;
    uint256 nBucketKey;

    EntryId nNextId{0};
    std::unordered_map<EntryId, AddrInfo> mapInfo;
    std::unordered_map<CService, EntryId, SaltedServiceHasher> mapAddrToId;
    std::vector<EntryId> vRandom; // every id once, in an order that draws keep shuffling
    int32_t nTried{0};
    int32_t nNew{0};
    Table<TRIED_TABLE_BUCKETS> vvTried;
    Table<NEW_TABLE_BUCKETS> vvNew;
    std::chrono::seconds nLastGoodTime{1};
    std::set<EntryId> setTriedCollisions;
    std::array<NetworkCounts, NET_MAX> m_network_counts{};
};
