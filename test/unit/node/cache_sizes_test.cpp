/*
 * Checks how CalculateCacheSizes divides the -dbcache budget between the indexes, the block tree,
 * the coins database and the coins cache, including values that are too small or too large.
 */
#include "node/cache_sizes.h"

#include "common/args.h"

#include <gtest/gtest.h>

#include <limits>

namespace {

constexpr size_t MIB = 1 << 20;

} // namespace

TEST(CacheSizes, TheBudgetIsDividedWithoutARest)
{
    struct Case {
        const char* dbcache; // null when not given
        bool txindex;
        size_t filter_indexes;
        size_t txindex_bytes, filter_index_bytes, block_tree_db_bytes, coins_db_bytes, coins_cache_bytes;
    };
    constexpr size_t FILTER_SHARE = 100 * MIB / 8 / 3;
    // The default is 450 MiB, of which the transaction index gets an eighth, 58'982'400 bytes.
    // Rounding leftovers stay in the coins cache. Values below 4 MiB, even negative ones, count as
    // 4: half for the block tree, and the remaining 3.5 in two equal parts. 17592186044416 MiB is
    // 2^64 bytes, so the budget stops at the largest size_t.
    for (const Case& example : std::initializer_list<Case>{
             {nullptr, false, 0, 0, 0, 2 * MIB, 8 * MIB, 440 * MIB},
             {nullptr, true, 0, 58'982'400, 0, 2 * MIB, 8 * MIB, 450 * MIB - 58'982'400 - 10 * MIB},
             {"100", false, 3, 0, FILTER_SHARE, 2 * MIB, 8 * MIB, 90 * MIB - 3 * FILTER_SHARE},
             {"-5", false, 0, 0, 0, MIB / 2, 7 * MIB / 4, 7 * MIB / 4},
             {"3", false, 0, 0, 0, MIB / 2, 7 * MIB / 4, 7 * MIB / 4},
             {"17592186044416", false, 0, 0, 0, 2 * MIB, 8 * MIB,
              std::numeric_limits<size_t>::max() - 10 * MIB}}) {
        ArgsManager args;
        if (example.dbcache) args.ForceOption("-dbcache", example.dbcache);
        if (example.txindex) args.ForceOption("-txindex", "1");
        const NodeCacheSplit split = CalculateCacheSizes(args, example.filter_indexes);
        EXPECT_EQ(split.indexes.txindex_bytes, example.txindex_bytes);
        EXPECT_EQ(split.indexes.filter_index_bytes, example.filter_index_bytes);
        EXPECT_EQ(split.kernel.block_tree_db_bytes, example.block_tree_db_bytes);
        EXPECT_EQ(split.kernel.coins_db_bytes, example.coins_db_bytes);
        EXPECT_EQ(split.kernel.coins_cache_bytes, example.coins_cache_bytes);
    }
}
