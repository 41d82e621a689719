#include "kernel/cs_main.h"
#include "test/support/regtest_chain.h"

#include <gmock/gmock.h>

#include <filesystem>

using testing::ElementsAre;
using testing::Pair;

namespace {

class InvalidBlocksTest : public testing::Test
{
protected:
    bool Invalidate(CBlockIndex* entry)
    {
        BlockValidationState state;
        return chain.ActiveChainstate().InvalidateBlock(state, entry) && Activate();
    }
    bool Reconsider(CBlockIndex* entry)
    {
        {
            const UniqueLock lock{cs_main};
            chain.chainman->m_tree.ClearFailure(*entry);
        }
        return Activate();
    }
    bool Activate()
    {
        BlockValidationState state;
        return chain.ActiveChainstate().ActivateBestChain(state);
    }

    // Makes the header known, without the block's data.
    CBlockIndex* Announce(const CBlockHeader& header)
    {
        BlockValidationState state;
        EXPECT_TRUE(chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state)) << state.ToString();
        return chain.Find(CBlock{header});
    }
    // Puts so many blocks on the tip and gives the last.
    CBlockIndex* Extend(int count)
    {
        chain.MineBlocks(count);
        return chain.Tip();
    }

    // Blocks whose first one pays too much; its data comes last.
    void OfferInvalidBranch(const CBlockIndex& fork, int length)
    {
        std::vector<std::shared_ptr<CBlock>> blocks;
        const CBlockIndex* parent = &fork;
        for (int i = 0; i < length; ++i) {
            blocks.push_back(chain.MakeBlock(*parent));
            if (i == 0) {
                CMutableTransaction coinbase{*blocks[0]->vtx[0]};
                ++coinbase.vout[0].nValue;
                blocks[0]->vtx[0] = MakeTransactionRef(coinbase);
                chain.Solve(*blocks[0]);
            }
            BlockValidationState state;
            const CBlockHeader header = *blocks.back();
            ASSERT_TRUE(chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state, &parent));
        }
        for (auto block = blocks.rbegin(); block != blocks.rend(); ++block)
            ASSERT_TRUE(chain.Process(*block));
    }

    RegtestChain chain;
};

TEST_F(InvalidBlocksTest, TheChainRewindsAndComesBack)
{
    chain.MineBlocks(25);
    CBlockIndex* old_tip = chain.Tip();
    CBlockIndex* barred = old_tip->GetAncestor(6);
    ASSERT_TRUE(Invalidate(barred));
    EXPECT_EQ(chain.Tip()->nHeight, 5);
    EXPECT_EQ(chain.notifications.tip_heights.back(), 5);
    EXPECT_EQ(barred->nStatus & BLOCK_FAILED_MASK, BLOCK_FAILED_VALID);
    for (const CBlockIndex* entry = old_tip; entry != barred; entry = entry->pprev) {
        EXPECT_EQ(entry->nStatus & BLOCK_FAILED_MASK, BLOCK_FAILED_ANCESTOR) << entry->nHeight;
    }
    EXPECT_EQ(chain.chainman->m_tree.BestHeader(), chain.Tip());
    EXPECT_FALSE(chain.Process(chain.MakeBlock(*old_tip)));

    // The last of the branch clears it all.
    ASSERT_TRUE(Reconsider(old_tip));
    EXPECT_EQ(chain.Tip(), old_tip);
    EXPECT_FALSE(Invalidate(old_tip->GetAncestor(0)));
}

TEST_F(InvalidBlocksTest, ARewindThatCannotEndSaysWhy)
{
    CBlockIndex* const tip = Extend(3);
    const auto refusal = [&](int height) {
        BlockValidationState state;
        EXPECT_FALSE(chain.ActiveChainstate().InvalidateBlock(state, tip->GetAncestor(height)));
        return state.ToString();
    };
    EXPECT_EQ(refusal(0), "The genesis block cannot be invalidated");
    std::filesystem::remove(chain.chainman->m_blockman.BlockFilePath(0));
    EXPECT_EQ(refusal(2), "Failed to disconnect block.");
    EXPECT_EQ(chain.Tip(), tip);
}

TEST_F(InvalidBlocksTest, AHeaderWithoutDataBringsItsAncestorsBack)
{
    CBlockIndex* tip = Extend(3);
    CBlockIndex* header = Announce(*chain.MakeBlock(*tip));
    ASSERT_TRUE(Invalidate(tip));
    ASSERT_TRUE(Reconsider(header));
    EXPECT_EQ(chain.Tip(), tip);
}

TEST_F(InvalidBlocksTest, OtherBranchesOfAClearedAncestorComeBackToo)
{
    CBlockIndex* old_tip = Extend(5);
    ASSERT_TRUE(Invalidate(old_tip->GetAncestor(4)));
    CBlockIndex* better_tip = Extend(3);
    ASSERT_TRUE(Invalidate(old_tip->GetAncestor(2)));
    ASSERT_TRUE(Reconsider(old_tip->GetAncestor(4)));
    EXPECT_EQ(chain.Tip(), better_tip);

    // A branch that was barred for its own sake stays so.
    ASSERT_TRUE(Invalidate(better_tip->GetAncestor(5)));
    EXPECT_EQ(chain.Tip(), old_tip);
    ASSERT_TRUE(Invalidate(old_tip->GetAncestor(3)));
    ASSERT_TRUE(Reconsider(old_tip));
    EXPECT_EQ(chain.Tip(), old_tip);
}

TEST_F(InvalidBlocksTest, AMuchLongerInvalidChainRaisesAWarning)
{
    CBlockIndex* genesis = chain.Tip();
    chain.Mine();
    OfferInvalidBranch(*genesis, 7); // six blocks longer
    EXPECT_THAT(chain.notifications.warnings, ElementsAre());
    OfferInvalidBranch(*genesis, 8);
    EXPECT_EQ(chain.Tip()->nHeight, 1);
    EXPECT_THAT(chain.notifications.warnings,
                ElementsAre(Pair(KernelWarningId::LARGE_WORK_INVALID_CHAIN,
                                 "Warning: We do not appear to fully agree with our peers! You may need to "
                                 "upgrade, or other nodes may need to upgrade.")));
    chain.Mine();
    EXPECT_THAT(chain.notifications.warnings, ElementsAre());
}

TEST_F(InvalidBlocksTest, TheLastPreferredOfEqualTipsWins)
{
    CBlockIndex* fork = chain.Tip();
    std::vector<CBlockIndex*> tips;
    for (int i = 0; i < 3; ++i) {
        const auto block = chain.MakeBlock(*fork);
        ASSERT_TRUE(chain.Process(block));
        tips.push_back(chain.Find(*block));
    }
    BlockValidationState state;
    for (const int preferred : {2, 1, 0, 2}) {
        EXPECT_TRUE(chain.ActiveChainstate().MarkPreciousBlock(state, tips[preferred]));
        EXPECT_EQ(chain.Tip(), tips[preferred]);
    }
    EXPECT_EQ(tips[2]->nSequenceId, -4);
    EXPECT_TRUE(chain.ActiveChainstate().MarkPreciousBlock(state, fork)); // less work
    EXPECT_EQ(chain.Tip(), tips[2]);

    // Once the chain has grown the count starts anew.
    chain.Mine();
    EXPECT_TRUE(chain.ActiveChainstate().MarkPreciousBlock(state, chain.Tip()));
    EXPECT_EQ(chain.Tip()->nSequenceId, -1);
}

TEST_F(InvalidBlocksTest, APreferenceWinsOverThoseBeforeARewind)
{
    CBlockIndex* genesis = chain.Tip();
    std::vector<CBlockIndex*> tips;
    for (int i = 0; i < 2; ++i) {
        const auto block = chain.MakeBlock(*genesis);
        ASSERT_TRUE(chain.Process(block));
        tips.push_back(chain.Find(*block));
    }
    BlockValidationState state;
    for (const int preferred : {0, 1, 0})
        EXPECT_TRUE(chain.ActiveChainstate().MarkPreciousBlock(state, tips[preferred]));

    // The count starts anew, below the ids that both have.
    for (CBlockIndex* tip : tips) ASSERT_TRUE(Invalidate(tip));
    EXPECT_TRUE(chain.ActiveChainstate().MarkPreciousBlock(state, genesis));
    ASSERT_TRUE(Reconsider(genesis));
    for (const int preferred : {1, 0}) {
        EXPECT_TRUE(chain.ActiveChainstate().MarkPreciousBlock(state, tips[preferred]));
        EXPECT_EQ(chain.Tip(), tips[preferred]);
    }
}

} // namespace
