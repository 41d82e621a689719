#pragma once

#include "chain/coins_pool.h"
#include "primitives/salted_hashers.h"
#include "primitives/transaction.h"

#include <cstddef>
#include <cstdint>

struct CachedCoin;

// The entries of one coins cache by outpoint. An entry keeps its address until it is erased.
//
// Open addressing over pointers that carry 16 bits of the hash: a hit looks once at the table and once at
// the entry.
class CoinsMap
{
public:
    // Takes its memory from the pool, which must outlive it.
    CoinsMap(CoinsPoolResource& pool, bool fixed_salt) : m_pool{pool}, m_hasher{fixed_salt} {}
    CoinsMap(const CoinsMap&) = delete;
    CoinsMap& operator=(const CoinsMap&) = delete;
    ~CoinsMap();

    // Null when there is none.
    CachedCoin* Find(const COutPoint& outpoint) const;
    // Makes a spent entry without flags. There must be none yet.
    CachedCoin& Insert(const COutPoint& outpoint);
    void Erase(CachedCoin& entry);
    // Entries with flags do not leave the ring; the caller resets it.
    void Clear();

    size_t size() const { return m_size; }
    size_t BucketCount() const { return m_bucket_count; }

private:
    // 0 is a bucket never used, 1 one whose entry was erased.
    using Bucket = uint64_t;

    size_t BucketOf(const CachedCoin& entry) const;
    void Rehash(size_t bucket_count);
    void Place(CachedCoin& entry);

    CoinsPoolResource& m_pool;
    OutpointSipHasher m_hasher;
    Bucket* m_buckets = nullptr;
    size_t m_bucket_count = 0;
    size_t m_size = 0;
    // Entries and what erased ones left behind.
    size_t m_used_buckets = 0;
};
