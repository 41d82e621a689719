/*
 * Tests the questions that are put to the chainstate manager as a whole: how far verification has
 * come, whether the initial download is over, whether the block tree is consistent and where a
 * locator leaves the active chain. The progress formula is first tested by itself with plain
 * numbers. The other tests run on a small regtest chain, whose entries or clock they change
 * directly.
 */
#include "kernel/cs_main.h"
#include "test/support/regtest_chain.h"
#include "util/clock.h"

#include <gtest/gtest.h>

namespace {

TEST(VerificationProgress, IsTheShareOfAllTransactionsAndNeverMore)
{
    const ChainTxStats stats{.nTime = 1'000, .txCount = 100, .txRate = 0.5};
    // Up to the 100 transactions of the statistics, the total grows from there: at 1,200 it is 100
    // + 200 * 0.5 = 200, and 50 of 200 give 0.25. Beyond them it grows from the block itself: 200
    // + 400 * 0.5 = 400 gives 0.5. At 1,300 that total would be 150, less than the count, so the
    // result is held at 1.
    const struct {
        uint64_t count;
        int64_t block_time, now;
        double progress;
    } cases[]{
        {50, 500, 1'000, 0.5},    {50, 500, 1'200, 0.25},   {50, 500, 0, 0.5}, // a clock that is behind
        {200, 1'400, 1'800, 0.5}, {200, 1'400, 1'300, 1.0},
    };
    for (const auto& one : cases) {
        EXPECT_DOUBLE_EQ(EstimateVerificationProgress(one.count, one.block_time, stats, one.now),
                         one.progress)
            << one.count << " " << one.now;
    }
}

TEST(VerificationProgress, BeginsNearZeroWithoutStatisticsOfTheNetwork)
{
    RegtestChain chain;
    CBlockIndex* const genesis = chain.Tip();
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    const auto seconds = std::chrono::duration_cast<std::chrono::seconds>(now).count();
    // Nine block intervals have passed since the one known block, so about 1 of 10 is done. The
    // tolerance absorbs the time that the test itself takes.
    genesis->nTime = static_cast<uint32_t>(seconds - 9 * chain.chainman->GetConsensus().targetSpacing);
    const UniqueLock lock{cs_main};
    EXPECT_NEAR(chain.chainman->GuessVerificationProgress(genesis), 0.1, 0.01);
}

TEST(ChainstateManagerTest, TheInitialDownloadEndsOnce)
{
    RegtestChain chain;
    const int64_t tip_time = chain.Tip()->GetBlockTime();
    EXPECT_FALSE(chain.chainman->IsInitialBlockDownload());
    // A tip that is 100 days old does not bring the initial download back once it has ended.
    SetMockTime(tip_time + 100 * 86'400);
    EXPECT_FALSE(chain.chainman->IsInitialBlockDownload());
    const UniqueLock lock{cs_main};
    EXPECT_FALSE(IsTipCurrentForFeeEstimation(chain.ActiveChainstate()));
    // A tip exactly three hours old still counts as current.
    SetMockTime(tip_time + 3 * 3'600);
    EXPECT_TRUE(IsTipCurrentForFeeEstimation(chain.ActiveChainstate()));
}

TEST(ChainstateManagerTest, TheTreeIsCheckedUnlessThatIsSwitchedOff)
{
    // This style starts the test program anew for the child instead of going on from a fork, which
    // matters when threads may be running.
    GTEST_FLAG_SET(death_test_style, "threadsafe");
    for (const int interval : {0, 1}) {
        RegtestChain chain{{.check_block_index = interval}};
        chain.MineBlocks(1);
        // The tip now claims less work than its ancestors add up to, which a check of the tree
        // must notice.
        chain.Tip()->nChainWork = 1;
        if (interval == 0) {
            chain.chainman->CheckBlockIndex();
        } else {
            EXPECT_DEATH(chain.chainman->CheckBlockIndex(), "block_tree_check.cpp");
        }
    }
}

TEST(ChainstateManagerTest, ALocatorFindsWhereTheChainsPart)
{
    RegtestChain chain;
    CBlockIndex* genesis = chain.Tip();
    chain.MineBlocks(3);
    // This block ties with the tip at height 3, and the one above the tip is known by its header
    // alone, so neither becomes the tip.
    const auto side = chain.MakeBlock(*chain.Tip()->pprev);
    ASSERT_TRUE(chain.Process(side));
    const auto above = chain.MakeBlock(*chain.Tip());
    const CBlockHeader header = *above;
    BlockValidationState state;
    chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state);

    const UniqueLock lock{cs_main};
    const Chainstate& chainstate = chain.ActiveChainstate();
    EXPECT_EQ(chainstate.FindLocatorFork(MakeBlockLocator(chain.Find(*side))), chain.Tip()->pprev);
    EXPECT_EQ(chainstate.FindLocatorFork(MakeBlockLocator(chain.Find(*above))), chain.Tip());
    // A locator without any known hash falls back to the genesis block.
    EXPECT_EQ(chainstate.FindLocatorFork({{uint256{}}}), genesis);
    EXPECT_EQ(chainstate.ToString(),
              "Chainstate [ibd] @ height 3 (" + chain.Tip()->GetBlockHash().ToString() + ")");
}

} // namespace
