/*
 * Keeps known peer addresses in a table of new ones and a table of tried ones, and picks from them
 * for connections and for telling others. AddrMan's methods pass through CheckedTables, which
 * holds the lock and may check the tables before and after the work in AddrManImpl. An address
 * enters through Add, and Good moves it to the tried table once a connection succeeds. If its
 * place there is taken, it waits in setTriedCollisions: SelectCollisionCandidate names the
 * occupant to be tested, Attempt and Good record the outcome, and ResolveCollisions decides.
 */
#include "net/addrman/addrman.h"

#include "logging/logger.h"
#include "logging/timer.h"
#include "net/addrman/tables.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <tuple>
#include <unordered_set>

using namespace std::chrono_literals;
using std::chrono::seconds;
using tinyformat::formatString;

namespace {

seconds Now() { return seconds{GetMockableTimeSeconds()}; }

// The tables, locked, and checked before and after.
class CheckedTables
{
public:
    // The lock is the first member, so it is held before the first check reads the tables.
    explicit CheckedTables(AddrManImpl& tables) : m_lock{tables.m_mutex}, m_tables{tables}
    {
        m_tables.Check();
    }
    // The destructor's body runs before the members are destroyed, so this check still holds the
    // lock.
    ~CheckedTables() { m_tables.Check(); }

    AddrManImpl* operator->() const { return &m_tables; }

private:
    const UniqueLock<Mutex> m_lock;
    AddrManImpl& m_tables;
};

} // namespace

// ---- What the node sees ----

AddrMan::AddrMan(const NetGroupManager& netgroupman, bool deterministic, int32_t check_ratio)
    : m_impl{std::make_unique<AddrManImpl>(netgroupman, deterministic, check_ratio)}
{
}

// Defined here because unique_ptr needs the complete AddrManImpl to delete it, while the header
// only declares that class.
AddrMan::~AddrMan() = default;

size_t AddrMan::Size(std::optional<Network> network, std::optional<bool> in_new) const
{
    // The temporary lives to the end of the full expression: the result is built first, then the
    // tables are checked again and unlocked. The other forwarding methods rely on the same order.
    return CheckedTables { *m_impl } -> Size(network, in_new);
}

bool AddrMan::Add(const std::vector<CAddress>& addresses, const CNetAddr& source, seconds time_penalty)
{
    return CheckedTables { *m_impl } -> Add(addresses, source, time_penalty);
}

bool AddrMan::Good(const CService& service, seconds time)
{
    // A caller from outside never evicts a tried address directly; only ResolveCollision passes
    // false.
    return CheckedTables { *m_impl } -> Good(service, /*test_before_evict=*/true, time);
}

void AddrMan::Attempt(const CService& service, bool count_failure, seconds time)
{
    CheckedTables { *m_impl } -> Attempt(service, count_failure, time);
}

void AddrMan::MarkConnected(const CService& service, seconds time)
{
    CheckedTables { *m_impl } -> MarkConnected(service, time);
}

void AddrMan::SetServices(const CService& service, ServiceFlags services)
{
    CheckedTables { *m_impl } -> SetServices(service, services);
}

void AddrMan::ResolveCollisions()
{
    CheckedTables { *m_impl } -> ResolveCollisions();
}

std::pair<CAddress, seconds> AddrMan::SelectCollisionCandidate()
{
    return CheckedTables { *m_impl } -> SelectCollisionCandidate();
}

std::pair<CAddress, seconds> AddrMan::Select(bool new_only, const std::set<Network>& networks) const
{
    return CheckedTables { *m_impl } -> Select(new_only, networks);
}

std::vector<CAddress> AddrMan::GetAddr(size_t max_addresses, size_t max_percent,
                                       std::optional<Network> network, bool filtered) const
{
    return CheckedTables { *m_impl } -> GetAddr(max_addresses, max_percent, network, filtered);
}

std::vector<std::pair<AddrInfo, TablePosition>> AddrMan::GetEntries(bool from_tried) const
{
    return CheckedTables { *m_impl } -> GetEntries(from_tried);
}

std::optional<TablePosition> AddrMan::FindEntry(const CService& service) const
{
    return CheckedTables { *m_impl } -> FindEntry(service);
}

// ---- Adding ----

size_t AddrManImpl::Size(std::optional<Network> network, std::optional<bool> in_new) const
{
    // These count addresses and not places, so one that stands in several places of the new table
    // counts once.
    const NetworkCounts counts{network
                                   ? m_network_counts.at(*network)
                                   : NetworkCounts{static_cast<size_t>(nNew), static_cast<size_t>(nTried)}};
    if (!in_new) return counts.new_count + counts.tried_count;
    return *in_new ? counts.new_count : counts.tried_count;
}

std::string AddrManImpl::MappedAsText(const CNetAddr& address) const
{
    const uint32_t mapped_as = m_netgroupman.GetMappedAS(address);
    return mapped_as == 0 ? "" : formatString(" mapped to AS%i", mapped_as);
}

bool AddrManImpl::Add(const std::vector<CAddress>& addresses, const CNetAddr& source, seconds time_penalty)
{
    // The predicate does the adding. It has to run for every address, so a search that stops at
    // the first success would not do here.
    const auto added = std::ranges::count_if(
        addresses, [&](const CAddress& address) { return AddSingle(address, source, time_penalty); });
    if (added > 0) {
        LOG_DEBUG(LogCategory::ADDRMAN, "Added %i addresses (of %i) from %s: %i tried, %i new\n", added,
                  addresses.size(), source.ToAddrString(), nTried, nNew);
    }
    return added > 0;
}

bool AddrManImpl::AddSingle(const CAddress& address, const CNetAddr& source, seconds time_penalty)
{
    if (!address.IsRoutable()) return false;
    // A peer may speak of itself without penalty.
    const bool speaks_of_itself = static_cast<const CNetAddr&>(address) == source;
    if (speaks_of_itself) time_penalty = 0s;

    EntryId id;
    AddrInfo* info = LookupEntry(address, &id);
    if (info) {
        if (speaks_of_itself) info->addrSource = source;
        // A known address gets a further place only if UpdateKnown agrees, but its time and
        // services may have been updated even when this returns false.
        if (!UpdateKnown(*info, address, time_penalty)) return false;
    } else {
        std::tie(id, info) = CreateEntry(address, source);
        info->nLastSeen = std::max(0s, address.nLastSeen - time_penalty);
    }

    // The place depends on who told of the address, so the same address from another source can
    // land elsewhere and gain a second reference.
    const Place place{NewPlaceOf(*info, source)};
    const EntryId present = NewSlot(place);
    if (present == id) return false;
    if (present != EMPTY) {
        const AddrInfo& other = mapInfo.at(present);
        // An occupant gives way if it is bad, or if it has other places while the newcomer has
        // none. In the second case no address is lost.
        const bool may_replace = other.IsBadEntry(Now()) || (other.nRefCount > 1 && info->nRefCount == 0);
        if (!may_replace) {
            // An entry just created has no place yet and would break the rule that new entries
            // have at least one reference. A known entry keeps the places it has.
            if (info->nRefCount == 0) DeleteEntry(id);
            return false;
        }
    }
    // The old occupant's reference has to go before the slot is given to another entry, or the
    // reference counts would no longer match the slots.
    ClearNew(place);
    PlaceInNew(*info, id, place);
    LOG_DEBUG(LogCategory::ADDRMAN, "Added %s%s to new[%i][%i]\n", address.ToAddrPortString(),
              MappedAsText(address), place.bucket, place.slot);
    return true;
}

// Whether a further place in the new table is wanted.
bool AddrManImpl::UpdateKnown(AddrInfo& info, const CAddress& address, seconds time_penalty)
{
    const seconds now{Now()};
    const bool is_online = now - address.nLastSeen < 24h;
    const seconds update_interval{is_online ? 1h : 24h};
    // The stored time moves only when it lags by more than the interval plus the penalty. Say a
    // peer reports an address as seen 30 minutes ago, with a penalty of 2 hours: the limit is 3.5
    // hours ago, so a stored time of 4 hours ago becomes 2.5 hours ago.
    if (IsFromFuture(info, now) || info.nLastSeen < address.nLastSeen - update_interval - time_penalty) {
        info.nLastSeen = std::max(0s, address.nLastSeen - time_penalty);
    }
    info.nServiceFlags |= address.nServiceFlags;

    // This compares with the time as just updated. With a penalty of 0 an update makes both equal,
    // so the report refreshes the entry but wins no further place.
    if (address.nLastSeen <= info.nLastSeen || info.fInTried) return false;
    // CheckEntry treats more references than this as an error. Below the limit, an entry with 1
    // place gets another in 1 of 2 cases, one with 3 places in 1 of 8.
    if (info.nRefCount == MAX_NEW_REFERENCES) return false;
    // Each further place is twice as hard to get.
    return rng.UniformBelow(uint64_t{1} << info.nRefCount) == 0;
}

// ---- What connections tell ----

bool AddrManImpl::Good(const CService& service, bool test_before_evict, seconds time)
{
    // Set even for an unknown address, because Attempt uses it as a sign that connections work at
    // all.
    nLastGoodTime = time;
    EntryId id;
    AddrInfo* const info = LookupEntry(service, &id);
    if (!info) return false;
    // The last-seen time stays: others hear it, and would learn to whom we are connected.
    info->nLastSuccess = time;
    info->nLastTry = time;
    info->nFailedAttempts = 0;
    if (info->fInTried || info->nRefCount == 0) return false;

    const Place place{TriedPlaceOf(*info)};
    // The occupant is not evicted on the spot. The newcomer stays in the new table and its id is
    // queued, so that the occupant can be tested first.
    if (test_before_evict && TriedSlot(place) != EMPTY) {
        // When the queue is full the address is not queued, but stays in the new table, and a
        // later success can queue it. An id already queued is not added twice.
        if (setTriedCollisions.size() < MAX_TRIED_COLLISIONS) setTriedCollisions.insert(id);
        LOG_DEBUG(LogCategory::ADDRMAN,
                  "Collision with %s while attempting to move %s to tried table. Collisions=%d\n",
                  mapInfo.at(TriedSlot(place)).ToAddrPortString(), service.ToAddrPortString(),
                  setTriedCollisions.size());
        return false;
    }
    // The slot can be occupied here only if test_before_evict is false, when ResolveCollision has
    // already decided against the occupant.
    MakeTried(*info, id);
    LOG_DEBUG(LogCategory::ADDRMAN, "Moved %s%s to tried[%i][%i]\n", service.ToAddrPortString(),
              MappedAsText(service), place.bucket, place.slot);
    return true;
}

void AddrManImpl::Attempt(const CService& service, bool count_failure, seconds time)
{
    AddrInfo* const info = LookupEntry(service);
    if (!info) return;
    // Recorded even if the failure is not to be counted, since ResolveCollision reads it to learn
    // whether an occupant has been tested.
    info->nLastTry = time;
    // While nothing succeeds anywhere, the fault may be our own connection: one failure is all that counts.
    if (count_failure && info->nLastCountedAttempt < nLastGoodTime) {
        // With a last success anywhere at 100, a failure at 110 counts and one at 120 does not.
        // After another success at 130, a failure at 140 counts again.
        info->nLastCountedAttempt = time;
        ++info->nFailedAttempts;
    }
}

void AddrManImpl::MarkConnected(const CService& service, seconds time)
{
    AddrInfo* const info = LookupEntry(service);
    // Moves in steps of more than 20 minutes, except that a time from the future is corrected at
    // once.
    if (info && (IsFromFuture(*info, time) || time - info->nLastSeen > 20min)) info->nLastSeen = time;
}

void AddrManImpl::SetServices(const CService& service, ServiceFlags services)
{
    if (AddrInfo* const info = LookupEntry(service)) info->nServiceFlags = services;
}

// ---- Tried addresses whose place another one wants ----

void AddrManImpl::ResolveCollisions()
{
    // ResolveCollision returns true when an id needs no more waiting. It calls Good without the
    // test, so Good inserts nothing into this set while it is being erased from.
    std::erase_if(setTriedCollisions, [this](EntryId id) { return ResolveCollision(id); });
}

bool AddrManImpl::ResolveCollision(EntryId id)
{
    const auto found = mapInfo.find(id);
    // The id may have outlived its entry, which can be deleted from the new table while it waits.
    if (found == mapInfo.end()) return true;
    const AddrInfo& info = found->second;
    if (!info.IsValid()) return true;

    const seconds now{Now()};
    // The place is computed afresh and the occupant looked up now, since it may have changed after
    // the id was queued.
    const EntryId present = TriedSlot(TriedPlaceOf(info));
    if (present == EMPTY) {
        Good(info, /*test_before_evict=*/false, now);
        return true;
    }
    const AddrInfo& other = mapInfo.at(present);
    // The occupant has proved itself within 4 hours and stays. The newcomer only leaves the queue
    // and keeps its places in the new table.
    if (now - other.nLastSuccess < 4h) return true;
    // From here the occupant's last success is at least 4 hours old. If it was tried 2 hours ago
    // it is replaced, if 30 seconds ago the decision waits for a later call.
    if (now - other.nLastTry < 4h) {
        // It was tried without success, but may still be answering.
        if (now - other.nLastTry <= 60s) return false;
        LOG_DEBUG(LogCategory::ADDRMAN, "Replacing %s with %s in tried table\n", other.ToAddrPortString(),
                  info.ToAddrPortString());
    } else {
        // No recent test took place. The occupant gets time for one until the newcomer's own
        // success is more than 40 minutes old, so a collision cannot stay open for good.
        if (now - info.nLastSuccess <= 40min) return false;
        LOG_DEBUG(LogCategory::ADDRMAN, "Unable to test; replacing %s with %s in tried table anyway\n",
                  other.ToAddrPortString(), info.ToAddrPortString());
    }
    Good(info, /*test_before_evict=*/false, now);
    return true;
}

AddrManImpl::Selected AddrManImpl::SelectCollisionCandidate()
{
    if (setTriedCollisions.empty()) return {};
    // The set has no random access, so this walks to the chosen element. The empty case has
    // returned above, which keeps the bound above 0.
    const auto chosen = std::next(setTriedCollisions.begin(), rng.UniformBelow(setTriedCollisions.size()));
    const auto found = mapInfo.find(*chosen);
    if (found == mapInfo.end()) {
        // A stale id is dropped and this call yields nothing; it does not draw again.
        setTriedCollisions.erase(chosen);
        return {};
    }
    const EntryId present = TriedSlot(TriedPlaceOf(found->second));
    // Nothing needs testing when the place has become free. The id stays queued, and
    // ResolveCollisions will move its address in.
    if (present == EMPTY) return {};
    const AddrInfo& other = mapInfo.at(present);
    // Returns the occupant and not the waiting address, because the occupant's life decides the
    // collision.
    return {other, other.nLastTry};
}

// ---- Choosing ----

AddrManImpl::EntryId AddrManImpl::ScanBucket(bool tried, int bucket, int first_slot,
                                             const std::set<Network>& networks) const
{
    const auto& slots = tried ? vvTried[bucket] : vvNew[bucket];
    for (int i = 0; i < BUCKET_SLOTS; ++i) {
        // Wraps round at the end of the bucket, so every slot is looked at once whatever the first
        // one is.
        const EntryId id = slots[(first_slot + i) % BUCKET_SLOTS];
        if (id == EMPTY) continue;
        if (networks.empty() || networks.contains(mapInfo.at(id).GetNetwork())) return id;
    }
    return EMPTY;
}

AddrManImpl::Selected AddrManImpl::Select(bool new_only, const std::set<Network>& networks)
{
    // Only addresses in the wanted networks count, so the choice of table below cannot fall on one
    // without a match.
    size_t new_count = networks.empty() ? Size({}, /*in_new=*/true) : 0;
    size_t tried_count = networks.empty() ? Size({}, /*in_new=*/false) : 0;
    for (const Network network : networks) {
        new_count += Size(network, /*in_new=*/true);
        tried_count += Size(network, /*in_new=*/false);
    }
    // Needed for the loop below to end: it goes on drawing buckets until it finds an address, so
    // the chosen table must hold at least one.
    if (new_count == 0 && (new_only || tried_count == 0)) return {};

    // With both tables available each has an even chance, whatever their sizes.
    const bool tried = !new_only && tried_count > 0 && (new_count == 0 || rng.RandBool());

    const seconds now{Now()};
    constexpr int CHANCE_BITS = 30;
    double chance_factor = 1.0;
    while (true) {
        const int bucket =
            static_cast<int>(rng.UniformBelow(tried ? TRIED_TABLE_BUCKETS : NEW_TABLE_BUCKETS));
        const int first_slot = static_cast<int>(rng.UniformBelow(BUCKET_SLOTS));
        const EntryId id = ScanBucket(tried, bucket, first_slot, networks);
        // A bucket without a match does not raise the chance factor; only a rejected address does.
        if (id == EMPTY) continue;
        const AddrInfo& info = mapInfo.at(id);
        // A 30-bit random number is compared with the chance scaled to the same range. For a
        // chance of 0.5 the first draw succeeds half the time; after 4 rejections the factor is
        // about 2.07, the product exceeds 1 and acceptance is certain.
        if (rng.RandBits(CHANCE_BITS) <
            chance_factor * info.SelectionChance(now) * (uint64_t{1} << CHANCE_BITS)) {
            LOG_DEBUG(LogCategory::ADDRMAN, "Selected %s from %s\n", info.ToAddrPortString(),
                      tried ? "tried" : "new");
            return {info, info.nLastTry};
        }
        chance_factor *= 1.2;
    }
}

std::vector<CAddress> AddrManImpl::GetAddr(size_t max_addresses, size_t max_percent,
                                           std::optional<Network> network, bool filtered)
{
    size_t wanted = vRandom.size();
    // Multiplying before dividing keeps the precision: 1000 addresses at 23 percent give 230. The
    // result is rounded down, so 4 addresses at 23 percent give 0 and nothing is returned.
    if (max_percent != 0) wanted = wanted * std::min<size_t>(max_percent, 100) / 100;
    if (max_addresses != 0) wanted = std::min(wanted, max_addresses);

    const seconds now{Now()};
    std::vector<CAddress> addresses;
    std::set<CNetAddr> hosts;
    // Those that are taken stand in front in the random order.
    const auto take = [&](size_t limit, bool only_real) {
        for (size_t i = addresses.size(); i < vRandom.size() && addresses.size() < limit; ++i) {
            // One step of a shuffle: a random one of the entries not yet visited in this pass
            // comes to position i, so no entry is drawn twice in a pass.
            SwapRandomOrder(i, i + rng.UniformBelow(vRandom.size() - i));
            const AddrInfo& info = mapInfo.at(vRandom[i]);
            if (network && info.GetNetworkClass() != *network) continue;
            if (filtered && info.IsBadEntry(now)) continue;
            const CNetAddr& host = info;
            const bool is_real = info.fInTried || info.addrSource == host;
            // The host is recorded only if the entry is real, and a second port of the same host
            // is then refused. Both conditions apply to the first pass alone.
            if (only_real && !(is_real && hosts.insert(host).second)) continue;
            // Moves the entry to the end of the taken ones, before push_back raises the size. The
            // second pass starts behind them, so it repeats none but sees the rejected ones again.
            SwapRandomOrder(addresses.size(), i);
            addresses.push_back(info);
        }
    };
    // Strangers can tell of any number of nodes that do not exist, or have one host answer at all its ports.
    // So up to half are hosts that have answered us, or called us and spoke of themselves.
    take(wanted / 2, /*only_real=*/true);
    // Fills up to the full number, also where the first pass fell short. With 5 wanted, the first
    // pass takes at most 2 and this one the remaining 3 or more.
    take(wanted, /*only_real=*/false);
    Shuffle(addresses.begin(), addresses.end(), rng); // nobody sees which ones
    LOG_DEBUG(LogCategory::ADDRMAN, "GetAddr returned %d random addresses\n", addresses.size());
    return addresses;
}

std::vector<std::pair<AddrInfo, TablePosition>> AddrManImpl::GetEntries(bool from_tried) const
{
    std::vector<std::pair<AddrInfo, TablePosition>> entries;
    const auto collect = [&](const auto& table) {
        for (int bucket = 0; bucket < static_cast<int>(table.size()); ++bucket) {
            for (int slot = 0; slot < BUCKET_SLOTS; ++slot) {
                if (table[bucket][slot] == EMPTY) continue;
                const AddrInfo& info = mapInfo.at(table[bucket][slot]);
                // An address with several places in the new table appears once for each. A tried
                // one has a single place, but its nRefCount is 0, so 1 is given instead.
                entries.emplace_back(
                    info, TablePosition{from_tried, from_tried ? 1 : info.nRefCount, bucket, slot});
            }
        }
    };
    if (from_tried) {
        collect(vvTried);
    } else {
        collect(vvNew);
    }
    return entries;
}

std::optional<TablePosition> AddrManImpl::FindEntry(const CService& service) const
{
    // Looked up by address and port; the place is then computed from the entry without searching
    // the tables.
    const auto found = mapAddrToId.find(service);
    if (found == mapAddrToId.end()) return std::nullopt;
    const AddrInfo& info = mapInfo.at(found->second);
    const Place place{info.fInTried ? TriedPlaceOf(info) : NewPlaceOf(info)};
    return TablePosition{info.fInTried, info.fInTried ? 1 : info.nRefCount, place.bucket, place.slot};
}

// ---- The rules ----

void AddrManImpl::Check()
{
    // The test for 0 comes first, so that no random number below 0 is asked for. A ratio of 1
    // checks each time, 100 about once in 100 times, by chance and not by counting.
    if (nCheckRatio == 0 || rng.UniformBelow(nCheckRatio) != 0) return;
    const int error = CheckAddrman();
    if (error == 0) return;
    // Logged first, since the condition checked below does not carry the number of the broken
    // rule.
    LOG_INFO("ADDRMAN CONSISTENCY CHECK FAILED!!! err=%i\n", error);
    FATAL_CHECK(error == 0);
}

// Returns 0 if all rules hold, otherwise a negative number particular to the first one found
// broken. Counts are built up again from mapInfo and compared with those kept along the way, so a
// method that changes entries must keep both in step.
int AddrManImpl::CheckAddrman() const
{
    const LogTimer<std::chrono::milliseconds> timer{
        __func__, formatString("new %i, tried %i, total %u", nNew, nTried, vRandom.size()),
        LogCategory::ADDRMAN};
    // Every entry, new or tried, stands exactly once in the random order.
    if (vRandom.size() != static_cast<size_t>(nTried) + nNew) return -7;

    int32_t tried_count = 0;
    std::array<NetworkCounts, NET_MAX> network_counts{};
    for (const auto& [id, info] : mapInfo) {
        if (const int error = CheckEntry(id, info)) return error;
        NetworkCounts& counts = network_counts[info.GetNetwork()];
        ++(info.fInTried ? counts.tried_count : counts.new_count);
        tried_count += info.fInTried;
    }
    if (tried_count != nTried) return -9;
    if (mapInfo.size() - tried_count != static_cast<size_t>(nNew)) return -10;
    if (const int error = CheckTriedSlots()) return error;
    if (const int error = CheckNewSlots()) return error;
    if (nBucketKey.IsNull()) return -16;
    return network_counts == m_network_counts ? 0 : -21;
}

int AddrManImpl::CheckEntry(EntryId id, const AddrInfo& info) const
{
    if (info.fInTried) {
        if (info.nLastSuccess == 0s) return -1;
        if (info.nRefCount != 0) return -2;
    } else {
        if (info.nRefCount < 0 || info.nRefCount > MAX_NEW_REFERENCES) return -3;
        // A new entry without a place could never be found through the tables, so it must be
        // deleted and not kept.
        if (info.nRefCount == 0) return -4;
    }
    // The two maps must agree in both directions: the entry's address has to lead back to the same
    // id.
    const auto found = mapAddrToId.find(info);
    if (found == mapAddrToId.end() || found->second != id) return -5;
    // The bounds are tested before the index is used, which matters for the initial value of -1.
    if (info.nRandomIndex < 0 || static_cast<size_t>(info.nRandomIndex) >= vRandom.size() ||
        vRandom[info.nRandomIndex] != id) {
        return -14;
    }
    if (info.nLastTry < 0s) return -6;
    return info.nLastSuccess < 0s ? -8 : 0;
}

int AddrManImpl::CheckTriedSlots() const
{
    std::unordered_set<EntryId> seen;
    for (int bucket = 0; bucket < TRIED_TABLE_BUCKETS; ++bucket) {
        for (int slot = 0; slot < BUCKET_SLOTS; ++slot) {
            const EntryId id = vvTried[bucket][slot];
            if (id == EMPTY) continue;
            const auto found = mapInfo.find(id);
            // The insertion fails if the id was already seen, because a tried address may stand in
            // one slot only.
            if (found == mapInfo.end() || !found->second.fInTried || !seen.insert(id).second) return -11;
            // The bucket and slot must be those computed from the address today, or a lookup by
            // computed place would miss the entry.
            if (TriedBucketOf(found->second) != bucket) return -17;
            if (SlotInBucket(found->second, /*is_new=*/false, bucket) != slot) return -18;
        }
    }
    // Each slot held a different tried entry, so a smaller number here means that some tried entry
    // has no slot.
    return seen.size() == static_cast<size_t>(nTried) ? 0 : -13;
}

int AddrManImpl::CheckNewSlots() const
{
    std::unordered_map<EntryId, int32_t> references;
    for (int bucket = 0; bucket < NEW_TABLE_BUCKETS; ++bucket) {
        for (int slot = 0; slot < BUCKET_SLOTS; ++slot) {
            const EntryId id = vvNew[bucket][slot];
            if (id == EMPTY) continue;
            const auto found = mapInfo.find(id);
            // Stops as soon as an id has more slots than references. A tried entry has 0
            // references, so a single slot in this table is already an error.
            if (found == mapInfo.end() || ++references[id] > found->second.nRefCount) return -12;
            // Only the slot is verified: the bucket depends on the source, and an entry stores one
            // source while its places may come from several.
            if (SlotInBucket(found->second, /*is_new=*/true, bucket) != slot) return -19;
        }
    }
    // The loop above catches too many slots, this catches too few. Entries without a slot count as
    // 0, which is right for tried ones.
    const bool is_complete = std::ranges::all_of(mapInfo, [&](const auto& entry) {
        const auto& [id, info] = entry;
        const auto found = references.find(id);
        return info.nRefCount == (found == references.end() ? 0 : found->second);
    });
    return is_complete ? 0 : -15;
}
