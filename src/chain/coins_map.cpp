/*
 * Stores coin entries in a hash table with linear probing, whose buckets hold a pointer with the
 * top 16 bits of the outpoint's hash packed above it. Find walks from the hash's home bucket to
 * the first one never used, so Erase may leave a mark behind to keep later entries reachable.
 * Insert rebuilds the table before entries and marks fill more than three quarters of it, which
 * guarantees that each search for a missing outpoint ends.
 */
#include "chain/coins_map.h"

#include "chain/coins.h"

#include <algorithm>
#include <new>

namespace {

constexpr uint64_t NEVER_USED = 0;
constexpr uint64_t ERASED = 1;
constexpr size_t SMALLEST_BUCKET_COUNT = 16;

// Addresses on x86-64 leave the highest 16 bits free.
constexpr uint64_t TAG_MASK = 0xFFFF'0000'0000'0000;

bool HoldsEntry(uint64_t bucket) { return bucket > ERASED; }
CachedCoin* EntryOf(uint64_t bucket) { return reinterpret_cast<CachedCoin*>(bucket & ~TAG_MASK); }

} // namespace

CoinsMap::~CoinsMap()
{
    Clear();
    if (m_buckets) m_pool.Release(m_buckets, m_bucket_count * sizeof(Bucket));
}

CachedCoin* CoinsMap::Find(const COutPoint& outpoint) const
{
    // Before the first insertion there is no table to look at.
    if (m_size == 0) return nullptr;
    const uint64_t hash = m_hasher(outpoint);
    const size_t mask = m_bucket_count - 1;
    for (size_t i = hash & mask; m_buckets[i] != NEVER_USED; i = (i + 1) & mask) {
        // An erased bucket has tag 0 and would match a hash whose top bits are zero, hence the
        // second test.
        if (((m_buckets[i] ^ hash) & TAG_MASK) != 0 || !HoldsEntry(m_buckets[i])) continue;
        CachedCoin* entry = EntryOf(m_buckets[i]);
        if (entry->outpoint == outpoint) return entry;
    }
    return nullptr;
}

CachedCoin& CoinsMap::Insert(const COutPoint& outpoint)
{
    if ((m_used_buckets + 1) * 4 > m_bucket_count * 3) {
        // The new table is at most three eighths full. With 12 entries in 16 buckets, 13 * 8 = 104
        // asks for 64 buckets; with 5 entries and 7 erased marks, 16 suffice and only the marks
        // go.
        size_t bucket_count = SMALLEST_BUCKET_COUNT;
        while (bucket_count * 3 < (m_size + 1) * 8) bucket_count *= 2;
        Rehash(bucket_count);
    }
    CachedCoin* entry = new (m_pool.Allocate(sizeof(CachedCoin))) CachedCoin{outpoint};
    Place(*entry);
    ++m_size;
    return *entry;
}

void CoinsMap::Place(CachedCoin& entry)
{
    const uint64_t hash = m_hasher(entry.outpoint);
    const size_t mask = m_bucket_count - 1;
    size_t i = hash & mask;
    while (HoldsEntry(m_buckets[i])) i = (i + 1) & mask;
    if (m_buckets[i] == NEVER_USED) ++m_used_buckets;
    m_buckets[i] = (hash & TAG_MASK) | reinterpret_cast<uint64_t>(&entry);
}

void CoinsMap::Rehash(size_t bucket_count)
{
    Bucket* old_buckets = m_buckets;
    const size_t old_bucket_count = m_bucket_count;
    m_buckets = static_cast<Bucket*>(m_pool.Allocate(bucket_count * sizeof(Bucket)));
    std::fill_n(m_buckets, bucket_count, NEVER_USED);
    m_bucket_count = bucket_count;
    m_used_buckets = 0;
    // The entries lie anywhere: each is fetched while those before it are being placed.
    constexpr size_t FETCHED_AHEAD = 16;
    for (size_t i = 0; i < old_bucket_count; ++i) {
        // A bucket without an entry gives address 0 or 1 here, which a prefetch may take without
        // faulting.
        if (i + FETCHED_AHEAD < old_bucket_count) __builtin_prefetch(EntryOf(old_buckets[i + FETCHED_AHEAD]));
        if (HoldsEntry(old_buckets[i])) Place(*EntryOf(old_buckets[i]));
    }
    if (old_buckets) m_pool.Release(old_buckets, old_bucket_count * sizeof(Bucket));
}

// The entry must be in the table, as nothing else stops the search.
size_t CoinsMap::BucketOf(const CachedCoin& entry) const
{
    const size_t mask = m_bucket_count - 1;
    size_t i = m_hasher(entry.outpoint) & mask;
    while (EntryOf(m_buckets[i]) != &entry) i = (i + 1) & mask;
    return i;
}

void CoinsMap::Erase(CachedCoin& entry)
{
    // Hashes the outpoint, so it must come before the destructor.
    const size_t i = BucketOf(entry);
    // Where a search would end anyway, nothing needs to show that there was an entry.
    const bool ends_search = m_buckets[(i + 1) & (m_bucket_count - 1)] == NEVER_USED;
    m_buckets[i] = ends_search ? NEVER_USED : ERASED;
    if (ends_search) --m_used_buckets;
    --m_size;
    entry.~CachedCoin();
    m_pool.Release(&entry, sizeof(CachedCoin));
}

void CoinsMap::Clear()
{
    for (size_t i = 0; i < m_bucket_count; ++i) {
        if (!HoldsEntry(m_buckets[i])) continue;
        CachedCoin* entry = EntryOf(m_buckets[i]);
        // Leaving the ring one by one would look at two more entries each.
        entry->flags = 0;
        entry->~CachedCoin();
        m_pool.Release(entry, sizeof(CachedCoin));
    }
    std::fill_n(m_buckets, m_bucket_count, NEVER_USED);
    m_size = 0;
    m_used_buckets = 0;
}
