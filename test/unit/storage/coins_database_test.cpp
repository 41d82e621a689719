/*
 * Exercises the coins database on disk through flushes from a CCoinsViewCache: what lookups and
 * cursors find afterwards, and what remains when a flush dies halfway. Flush writes the same ten
 * coins for whichever block it is given, so repeated flushes differ only in the best block.
 * Opening the same folder again plays the part of a restart.
 */
#include "storage/coins_database.h"

#include "test/support/temporary_directory.h"
#include "util/uint256.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <vector>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

uint256 Hash(unsigned char last_byte)
{
    uint256 hash;
    // The text of a uint256 shows its bytes in reverse, so byte 0 gives the last two digits.
    hash.data()[0] = last_byte;
    return hash;
}

UnspentCoin Coin(CAmount value, uint32_t height = 100)
{
    return {CTxOut{value, CScript{} << OP_1}, height, true};
}

class CoinsDatabaseTest : public testing::Test
{
protected:
    CCoinsViewDB Open(CoinsDatabaseOptions options = {})
    {
        return CCoinsViewDB{
            {.directory = directory.Path() / "chainstate", .cache_size = 1 << 20, .use_obfuscation = true},
            options};
    }

    // Hands coins 0 to 9 of one transaction down, as of the block.
    static bool Flush(CCoinsViewDB& database, const uint256& block)
    {
        CCoinsViewCache cache{&database};
        // The same coins are flushed again for later blocks, so the cache must not take them for
        // new to the database.
        for (uint32_t n = 0; n < 10; ++n)
            cache.InsertCoin({Hash(9), n}, Coin(n), /*possible_overwrite=*/true);
        cache.SetBestBlock(block);
        return cache.FlushToBase();
    }

    TemporaryDirectory directory;
};

TEST_F(CoinsDatabaseTest, CoinsComeAndGo)
{
    CCoinsViewDB database = Open();
    EXPECT_TRUE(database.GetBestBlock().IsNull());
    ASSERT_TRUE(Flush(database, Hash(1)));
    EXPECT_EQ(database.GetBestBlock(), Hash(1));
    EXPECT_THAT(database.ListHeadBlocks(), IsEmpty());
    const std::optional<UnspentCoin> coin = database.LookupCoin({Hash(9), 3});
    ASSERT_TRUE(coin);
    EXPECT_EQ(coin->out, Coin(3).out);
    // Height 100 with the coinbase flag gives 100 * 2 + 1.
    EXPECT_EQ(coin->HeightCode(), 201);

    CCoinsViewCache cache{&database};
    cache.RemoveCoin({Hash(9), 3});
    cache.SetBestBlock(Hash(2));
    ASSERT_TRUE(cache.FlushToBase());
    EXPECT_FALSE(database.HaveCoin({Hash(9), 3}));

    database.ResizeDBCache(2 << 20);
    std::vector<uint32_t> outputs;
    for (const auto cursor = database.Cursor(); cursor->IsValid(); cursor->Next()) {
        COutPoint outpoint;
        UnspentCoin value;
        ASSERT_TRUE(cursor->CurrentKey(outpoint) && cursor->CurrentValue(value));
        // Coin(n) has the value n, so a value read under the wrong key would show.
        EXPECT_EQ(value.out.nValue, outpoint.n);
        outputs.push_back(outpoint.n);
    }
    EXPECT_THAT(outputs, ElementsAre(0, 1, 2, 4, 5, 6, 7, 8, 9));
    EXPECT_FALSE(database.HasLegacyCoinRecords());
}

TEST_F(CoinsDatabaseTest, AnInterruptedWriteCanOnlyBeFinished)
{
    const auto crash = [&] {
        CCoinsViewDB database = Open({.partial_batch_bytes = 1, .crash_ratio = 1});
        Flush(database, Hash(2));
    };
    {
        // The scope closes the database again, since its lock would keep the child process below
        // from opening it.
        CCoinsViewDB database = Open();
        ASSERT_TRUE(Flush(database, Hash(1)));
    }
    EXPECT_EXIT(crash(), testing::ExitedWithCode(0), "");

    CCoinsViewDB database = Open({.partial_batch_bytes = 1});
    // During a flush there is no best block, only the pair of heads: the target first, then the
    // block it started from.
    EXPECT_TRUE(database.GetBestBlock().IsNull());
    EXPECT_THAT(database.ListHeadBlocks(), ElementsAre(Hash(2), Hash(1)));
    // The coins may be partly those of block 2, so a flush to another block is refused and leaves
    // the heads alone. Repeating the flush to block 2 completes it.
    EXPECT_FALSE(Flush(database, Hash(3)));
    EXPECT_THAT(database.ListHeadBlocks(), ElementsAre(Hash(2), Hash(1)));
    EXPECT_TRUE(Flush(database, Hash(2)));
    EXPECT_EQ(database.GetBestBlock(), Hash(2));
    EXPECT_THAT(database.ListHeadBlocks(), IsEmpty());
}

} // namespace
