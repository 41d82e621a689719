/*
 * Checks that the cache gives back merge-mined headers with their proofs, drops the oldest when
 * full and refuses one that is too large. Distinct nonces tell the headers apart.
 */
#include "storage/header_cache.h"
#include "test/support/merged_mining.h"

#include <gtest/gtest.h>

namespace {

CBlockHeader MergedMinedHeader(uint32_t nonce, size_t padding = 0)
{
    CBlockHeader header;
    header.nVersion = CPureHeader::VERSION_AUXPOW;
    header.nNonce = nonce;
    AttachProof(header);
    // The transaction behind the reference is constant, so a copy is padded and put in its place.
    CMutableTransaction coinbase{*header.auxpow->parentCoinbase};
    coinbase.vout.emplace_back(0, CScript(padding, OP_1));
    header.auxpow->parentCoinbase = MakeTransactionRef(coinbase);
    return header;
}

} // namespace

TEST(HeaderCacheTest, KeepsTheNewestHeadersThatAreNotTooLarge)
{
    HeaderCache cache;
    const CBlockHeader first = MergedMinedHeader(0);
    cache.Insert(first);
    EXPECT_EQ(cache.Find(first.GetHash())->auxpow, first.auxpow);
    const CBlockHeader large = MergedMinedHeader(1'000'000, HeaderCache::MAX_HEADER_BYTES);
    cache.Insert(large);
    EXPECT_FALSE(cache.Find(large.GetHash()));

    // With the first header this makes one more than MAX_HEADERS, so just that one has to go and
    // header 1 stays.
    for (uint32_t i = 1; i <= HeaderCache::MAX_HEADERS; ++i) cache.Insert(MergedMinedHeader(i));
    EXPECT_FALSE(cache.Find(first.GetHash()));
    EXPECT_TRUE(cache.Find(MergedMinedHeader(1).GetHash()));
    EXPECT_TRUE(cache.Find(MergedMinedHeader(HeaderCache::MAX_HEADERS).GetHash()));
}
