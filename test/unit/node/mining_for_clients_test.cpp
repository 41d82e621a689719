/*
 * Checks what a mining client gets from the node: word of a new tip, a block template, and a way
 * to hand in the solved block. The waits hang on node.notifications, which the tests inform by
 * hand through AnnounceTip, from a second thread where a wait is to be ended from outside.
 */
#include "test/unit/node/node_chain_fixture.h"

#include <limits>
#include <thread>

class MiningForClientsTest : public NodeChainTest
{
protected:
    void AnnounceTip() { node.notifications->blockTip(SyncState::POST_INITIAL, *chain.Tip()); }

    const std::unique_ptr<interfaces::Mining> mining{MakeMining(node)};
    // The tip at the start of the test; it does not follow the chain.
    const uint256 tip{chain.Tip()->GetBlockHash()};
};

TEST_F(MiningForClientsTest, ATipChangeEndsTheWait)
{
    AnnounceTip();
    EXPECT_EQ(mining->waitForTipChange(tip, MillisecondsDouble{0}), mining->getTip());
    // The tip has changed already.
    EXPECT_EQ(mining->waitForTipChange(uint256{}, MillisecondsDouble::max()).hash, tip);

    // It does not matter whether the block comes before or after the wait begins, as the wait ends
    // for any tip other than the one passed in.
    std::thread miner{[this] {
        chain.Mine();
        AnnounceTip();
    }};
    const BlockHashAndHeight next{mining->waitForTipChange(tip, MillisecondsDouble::max())};
    miner.join();
    EXPECT_EQ(next.height, MATURE_COINS + 99 + 1);
    EXPECT_EQ(next.hash, chain.Tip()->GetBlockHash());
}

TEST_F(MiningForClientsTest, AStopOfTheNodeEndsTheWait)
{
    AnnounceTip();
    std::thread stopper{[this] {
        chain.interrupt.Trigger();
        // Taking the mutex after the trigger closes a gap: the waiter has either seen the trigger
        // or is already asleep on the condition variable. Without it the notification could fall
        // between the two, and the wait has no time limit.
        const UniqueLock lock{node.notifications->m_tip_block_mutex};
        node.notifications->m_tip_block_cv.notify_all();
    }};
    EXPECT_EQ(mining->waitForTipChange(tip, MillisecondsDouble::max()).hash, tip);
    stopper.join();
}

TEST_F(MiningForClientsTest, ASolvedTemplateBecomesTheTip)
{
    const CMutableTransaction payment{RegtestChain::Spend(*coins[0], 10'000)};
    ASSERT_EQ(Verdict(payment), "accepted");
    const auto block_template = mining->createNewBlock();
    EXPECT_EQ(block_template->txFees().back(), 10'000);
    EXPECT_EQ(block_template->witnessCommitmentIndex(), -1);
    // Beside the coinbase the block has one transaction, whose hash is the whole path.
    EXPECT_EQ(block_template->coinbaseMerklePath(), std::vector{payment.GetHash()});

    CMutableTransaction coinbase{*block_template->coinbaseTx()};
    // The client's coinbase now differs from the template's, so the equal hashes below show that
    // the submitted one was used.
    coinbase.vin[0].scriptSig.AppendNumber(7);
    CBlock block{block_template->block()};
    block.vtx[0] = MakeTransactionRef(coinbase);
    chain.Solve(block);
    EXPECT_TRUE(block_template->submitSolvedBlock(block.nVersion, block.nTime, block.nNonce, block.vtx[0]));
    EXPECT_EQ(mining->getTip()->hash, block.GetHash());
    EXPECT_EQ(mempool.size(), 0u);
}
