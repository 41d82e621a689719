/*
 * Checks the block index and what is computed from it: ancestors by skip pointers, median time,
 * the active chain, locators, block work, validity status and the summary of a block file. A
 * fixture builds trees of headers in memory, without proof of work or storage. Its blocks are
 * numbered in order of creation, so on the first branch the index in m_blocks equals the height.
 * The chain tests then move the tip between branches and look for the fork.
 */
#include "chain/active_chain.h"
#include "chain/block_file_info.h"

#include <gtest/gtest.h>

#include <deque>
#include <limits>
#include <vector>

namespace {

// Blocks whose hash is their number of creation.
class BlockIndexTree : public testing::Test
{
protected:
    CBlockIndex& Extend(CBlockIndex* parent, uint32_t time = 0)
    {
        CBlockIndex& block = m_blocks.emplace_back();
        // The size is read after the block was added, so the first block has hash 1 and the hash
        // on a first branch is the height plus 1.
        uint256& hash = m_hashes.emplace_back(FromArith256(m_blocks.size()));
        block.phashBlock = &hash;
        block.pprev = parent;
        block.nHeight = parent ? parent->nHeight + 1 : 0;
        block.nTime = time;
        block.nMaxAncestorTime = parent ? std::max(parent->nMaxAncestorTime, time) : time;
        // This must come after pprev and nHeight are set, because the skip target is worked out
        // from the height and reached through the parent.
        block.SetSkipPointer();
        return block;
    }

    // The tip of a new branch that ends at this height.
    CBlockIndex& Branch(CBlockIndex* from, int32_t height)
    {
        while (!from || from->nHeight < height) from = &Extend(from);
        return *from;
    }

    // A deque keeps its elements in place while it grows at the end. The blocks point to each
    // other and to their hashes, so a vector that moves them would leave those pointers dangling.
    std::deque<CBlockIndex> m_blocks;
    std::deque<uint256> m_hashes;
};

TEST_F(BlockIndexTree, SkipPointersLeadToEveryAncestor)
{
    CBlockIndex& tip = Branch(nullptr, 1'001);
    // Even heights skip to the height with its lowest set bit cleared: 12 (1100) goes to 8, and
    // 1'000 to 992. Odd heights from 3 on take the height before, clear two bits and add 1: 15
    // gives 14, 12, 8 and so 9, and 1'001 gives 1'000, 992, 960 and so 961. Entry 0 is a filler,
    // as the loop starts at 1.
    const int32_t skips[] = {0, 0, 0, 1, 0, 1, 4, 1, 0, 1, 8, 1, 8, 1, 12, 9, 0};
    for (int32_t height = 1; height <= 16; ++height)
        EXPECT_EQ(m_blocks[height].pskip->nHeight, skips[height]);
    EXPECT_EQ(m_blocks[1'000].pskip->nHeight, 992);
    EXPECT_EQ(m_blocks[1'001].pskip->nHeight, 961);

    for (int32_t height = 0; height <= 1'001; ++height) ASSERT_EQ(tip.GetAncestor(height), &m_blocks[height]);
    EXPECT_EQ(tip.GetAncestor(-1), nullptr);
    EXPECT_EQ(tip.GetAncestor(1'002), nullptr);
}

TEST_F(BlockIndexTree, MedianTimeIsOfElevenBlocks)
{
    CBlockIndex* block = &Extend(nullptr, 50);
    EXPECT_EQ(block->MedianTimePast(), 50);
    block = &Extend(block, 40);
    // With an even number of blocks the upper of the two middle times counts: of 40 and 50 it is
    // 50.
    EXPECT_EQ(block->MedianTimePast(), 50);
    // Eleven more blocks push 50 and 40 out of the window. The times 1 to 11 remain in mixed
    // order, and their median is 6.
    for (const uint32_t time : {1, 9, 2, 8, 3, 7, 4, 6, 5, 11, 10}) block = &Extend(block, time);
    EXPECT_EQ(block->MedianTimePast(), 6);
}

TEST_F(BlockIndexTree, AChainFollowsItsTip)
{
    CBlockIndexChain chain;
    EXPECT_EQ(chain.Tip(), nullptr);
    EXPECT_TRUE(chain.GetTipLocator().IsNull());

    CBlockIndex& old_tip = Branch(nullptr, 20);
    // Blocks 21 to 24 in m_blocks form this branch, at heights 13 to 16.
    CBlockIndex& new_tip = Branch(&m_blocks[12], 16);
    EXPECT_EQ(chain.FindFork(&old_tip), nullptr);
    chain.SetTip(old_tip);
    EXPECT_EQ(chain.FindFork(&new_tip), &m_blocks[12]);
    // The new tip is lower than the old one, so the chain has to shrink from height 20 to 16 as
    // well as replace the blocks above 12.
    chain.SetTip(new_tip);
    EXPECT_EQ(chain.Height(), 16);
    EXPECT_EQ(chain.Genesis(), &m_blocks[0]);
    EXPECT_FALSE(chain.Contains(old_tip));
    EXPECT_EQ(chain.FindFork(&old_tip), &m_blocks[12]);
    EXPECT_EQ(chain.FindFork(&Extend(&new_tip)), &new_tip);
    EXPECT_EQ(chain.Next(m_blocks[12])->pprev, &m_blocks[12]);
    EXPECT_EQ(chain.Next(new_tip), nullptr);
    EXPECT_EQ(chain.Next(old_tip), nullptr);
    EXPECT_EQ(FindCommonAncestor(&old_tip, &new_tip), &m_blocks[12]);
    EXPECT_EQ(FindCommonAncestor(&m_blocks[3], &old_tip), &m_blocks[3]);

    EXPECT_TRUE(TestLockPointValidity(chain, {}));
    // Lock points hold as long as the block they name is in the chain. Those that name no block
    // hold on any chain.
    EXPECT_TRUE(TestLockPointValidity(chain, {1, 0, &new_tip}));
    EXPECT_FALSE(TestLockPointValidity(chain, {1, 0, &old_tip}));
}

TEST_F(BlockIndexTree, TimeSearchUsesTheGreatestAncestorTime)
{
    CBlockIndex* block = nullptr;
    for (const uint32_t time : {10, 30, 20, 40}) block = &Extend(block, time);
    CBlockIndexChain chain;
    chain.SetTip(*block);
    EXPECT_EQ(chain.FirstBlockAtOrAfter(25, 0), &m_blocks[1]);
    // Block 2 has time 20 itself, but the greatest time up to it is 30. That running maximum never
    // falls with height, which is what makes a search by halving possible.
    EXPECT_EQ(chain.FirstBlockAtOrAfter(25, 2), &m_blocks[2]);
    EXPECT_EQ(chain.FirstBlockAtOrAfter(41, 0), nullptr);
}

TEST_F(BlockIndexTree, LocatorsThinOutTowardsTheGenesisBlock)
{
    CBlockIndex& tip = Branch(nullptr, 100);
    std::vector<int32_t> heights;
    // Undoes the numbering of the fixture: hash minus 1 is the height.
    for (const uint256& hash : BuildLocatorHashes(&tip)) heights.push_back(ToArith256(hash).Low64() - 1);
    // After twelve single entries the step doubles: 89 - 2 = 87, then 4, 8, 16 and 32 lead to 27.
    // The next step of 64 would pass below 0, so the list ends with the genesis block.
    EXPECT_EQ(heights,
              (std::vector<int32_t>{100, 99, 98, 97, 96, 95, 94, 93, 92, 91, 90, 89, 87, 83, 75, 59, 27, 0}));
    EXPECT_EQ(BuildLocatorHashes(&m_blocks[11]).size(), 12U);
    EXPECT_EQ(BuildLocatorHashes(&m_blocks[0]).size(), 1U);
}

TEST(BlockWork, IsTheExpectedNumberOfHashes)
{
    const struct {
        uint32_t bits;
        // The last two encode a negative target, by the sign bit 0x00800000, and one too large for
        // 256 bits. Like a zero target they give no work.
        uint64_t work;
    } cases[] = {{0x1D00FFFF, 4'295'032'833}, {0x207FFFFF, 2}, {0, 0}, {0x04923456, 0}, {0x23000001, 0}};
    for (const auto& [bits, work] : cases) EXPECT_EQ(GetBlockWork(bits), work) << std::hex << bits;

    CBlockIndex low, high;
    low.nBits = high.nBits = 0x207FFFFF;
    low.nChainWork = 10;
    high.nChainWork = 30;
    // A difference in work of 20, at 2 per block of the reference, makes 10 blocks of 60 seconds.
    // The sign tells which of the first two has more.
    EXPECT_EQ(BlockWorkToTimeEquivalent(high, low, low, 60), 600);
    EXPECT_EQ(BlockWorkToTimeEquivalent(low, high, low, 60), -600);
    high.nChainWork = arith_uint256{1} << 200;
    // A difference beyond 64 bits is cut to the greatest value, with the sign kept.
    EXPECT_EQ(BlockWorkToTimeEquivalent(low, high, low, 60), -std::numeric_limits<int64_t>::max());
}

TEST(BlockStatus, AFailedBlockKeepsItsLevel)
{
    CBlockIndex block;
    EXPECT_TRUE(block.RaiseValidityLevel(BLOCK_VALID_TRANSACTIONS));
    EXPECT_FALSE(block.RaiseValidityLevel(BLOCK_VALID_TREE));
    EXPECT_TRUE(block.IsValid(BLOCK_VALID_TRANSACTIONS));
    EXPECT_TRUE(block.DataFilePos().IsNull());
    block.nStatus |= BLOCK_FAILED_ANCESTOR | BLOCK_HAVE_DATA;
    EXPECT_FALSE(block.RaiseValidityLevel(BLOCK_VALID_SCRIPTS));
    EXPECT_FALSE(block.IsValid(BLOCK_VALID_TREE));
    // Whether a file position is given depends on BLOCK_HAVE_DATA, not on the failure.
    EXPECT_FALSE(block.DataFilePos().IsNull());
}

TEST(BlockFileInfo, KeepsTheBoundsOfWhatItHolds)
{
    CBlockFileInfo info;
    // The higher block comes first, so the bounds must not depend on the order of arrival.
    info.AddBlock(7, 86'400);
    info.AddBlock(5, 3 * 86'400);
    EXPECT_EQ(info.ToString(),
              "CBlockFileInfo(blocks=2, size=0, heights=5...7, time=1970-01-02...1970-01-04)");
}

} // namespace
