/*
 * Checks the running coin statistics of the index against a full count over the coins database,
 * and against amounts worked out by hand. Each block has its own record, so the tests also ask for
 * tips of dropped branches. Reorganisations and restarts show whether the index can undo spends
 * and additions, and what it does when the data for that cannot be read. The coins database must
 * be flushed before it is counted, which the helper does.
 */
#include "index/coin_statistics_index.h"

#include "kernel/cs_main.h"
#include "test/unit/index/index_fixture.h"

namespace {

class CoinStatisticsIndexTest : public IndexTest
{
protected:
    // What the coins database itself says of the tip.
    CoinStatsRecord ComputeAtTip()
    {
        // The coins database holds only what was written, so a count without the flush would
        // describe an older tip.
        Flush();
        UniqueLock lock{cs_main};
        const CCoinsViewDB& coins = chain.ActiveChainstate().CoinsDB();
        // The lock covers only the access to the database object. The long walk over the coins
        // runs without it.
        lock.unlock();
        return *ComputeUTXOStats(UtxoSetHashKind::MUHASH, coins, chain.chainman->m_blockman);
    }
    void ExpectTrueAtTip(const CoinStatsIndex& index)
    {
        // This must come before the index is asked: its flush also waits until the index has heard
        // of the newest blocks.
        const CoinStatsRecord expected = ComputeAtTip();
        const auto stats = index.FindStats(*chain.Tip());
        ASSERT_TRUE(stats);
        EXPECT_EQ(stats->block_hash, expected.block_hash);
        EXPECT_EQ(stats->set_hash, expected.set_hash);
        EXPECT_EQ(stats->outputs, expected.outputs);
        EXPECT_EQ(stats->bogo_size, expected.bogo_size);
        EXPECT_EQ(stats->total_amount, expected.total_amount);
    }
};

TEST_F(CoinStatisticsIndexTest, TheGenesisBlockLeavesNoCoins)
{
    CoinStatsIndex index{services, {}};
    Start(index);
    const auto stats = index.FindStats(*chain.Tip());
    ASSERT_TRUE(stats);
    EXPECT_EQ(stats->set_hash.GetHex(), "dd5ad2a105c2d29495f577245c357409002329b9f4d6182c0af3dc2f462555c8");
    EXPECT_EQ(stats->outputs, 0);
    // The 50 coins of the genesis block count as issued, but they never enter the set. They
    // therefore appear in full as unspendable, and there are no outputs.
    EXPECT_EQ(stats->total_subsidy, 50 * COIN);
    EXPECT_EQ(stats->total_unspendable_amount, 50 * COIN);
    EXPECT_EQ(stats->total_unspendables_genesis_block, 50 * COIN);
}

TEST_F(CoinStatisticsIndexTest, ExplainsWhereEveryAmountWent)
{
    CoinStatsIndex index{services, {}};
    Start(index);
    const TransactionRef funding = chain.Mine()->vtx[0];
    chain.MineBlocks(100);
    // The miner forgets the fee.
    chain.Mine({MakeTransactionRef(RegtestChain::Spend(*funding, 5 * COIN))});
    ExpectTrueAtTip(index);

    const CoinStatsRecord stats = *index.FindStats(*chain.Tip());
    // Heights 0 to 102 make 103 subsidies, and all but the genesis block have a coinbase that
    // counts. The spend takes 50 coins and creates 45; the 5 left over are claimed by nobody. With
    // the 50 of the genesis block that makes 55 unspendable.
    EXPECT_EQ(stats.total_subsidy, 103 * 50 * COIN);
    EXPECT_EQ(stats.total_coinbase_amount, 102 * 50 * COIN);
    EXPECT_EQ(stats.total_prevout_spent_amount, 50 * COIN);
    EXPECT_EQ(stats.total_new_outputs_ex_coinbase_amount, 45 * COIN);
    EXPECT_EQ(stats.total_unspendables_unclaimed_rewards, 5 * COIN);
    EXPECT_EQ(stats.total_unspendable_amount, 55 * COIN);
}

TEST_F(CoinStatisticsIndexTest, LeavesOutCoinsThatNobodyCanSpend)
{
    CoinStatsIndex index{services, {}};
    Start(index);
    const CScript longest(SCRIPT_MAX_BYTES), too_long(SCRIPT_MAX_BYTES + 1);
    const auto block = chain.MakeBlock(*chain.Tip());
    CMutableTransaction coinbase{*block->vtx[0]};
    // The amounts 1, 2 and 4 give a different sum for every combination. Only the first output
    // stays, while the script that is one byte too long and the OP_RETURN make up the 6 below. The
    // size is 50 plus the 10,000 bytes of the longest script.
    coinbase.vout = {{1, longest}, {2, too_long}, {4, CScript{} << OP_RETURN}};
    block->vtx[0] = MakeTransactionRef(coinbase);
    chain.Solve(*block);
    // No such block is valid any more, so the index alone is told of it.
    CBlockIndex* entry;
    {
        const UniqueLock lock{cs_main};
        entry = &chain.chainman->m_tree.AddHeader(*block);
        BlockValidationState state;
        // The index needs undo data for a block after the genesis block. This one spends nothing,
        // so an empty record will do.
        ASSERT_TRUE(chain.chainman->m_blockman.WriteBlockUndo({}, state, *entry));
    }
    // A direct call runs in this thread, so the result can be read at once without waiting for the
    // queue.
    index.BlockConnected(ChainstateRole::NORMAL, block, entry);
    const auto stats = index.FindStats(*entry);
    ASSERT_TRUE(stats);
    EXPECT_EQ(stats->outputs, 1);
    EXPECT_EQ(stats->total_amount, 1);
    EXPECT_EQ(stats->bogo_size, 10'050);
    EXPECT_EQ(stats->total_unspendables_scripts, 6);
}

TEST_F(CoinStatisticsIndexTest, IsRightAfterReorganisationsAndRestarts)
{
    const TransactionRef funding = chain.Mine()->vtx[0];
    chain.MineBlocks(100);
    chain.Mine({MakeTransactionRef(RegtestChain::Spend(*funding, 1000))});
    chain.MineBlocks(9);
    Flush();
    const CBlockIndex* old_tip;
    uint256 old_hash;
    {
        CoinStatsIndex index{services, {}};
        Start(index);
        ExpectTrueAtTip(index);
        old_hash = index.FindStats(*chain.Tip())->set_hash;
        // The tip is at 111 and the fork at 101, so block 102 with the spend is dropped. Going
        // back has to return the spent coin to the set as well as remove the new ones.
        old_tip = Reorganise(10);
        Deliver();
        EXPECT_EQ(index.FindStats(*old_tip)->set_hash, old_hash);
        // It goes down before the new blocks reach the disk.
    }
    CoinStatsIndex index{services, {}};
    Start(index);
    ExpectTrueAtTip(index);
    EXPECT_EQ(index.FindStats(*old_tip)->set_hash, old_hash);
}

TEST_F(CoinStatisticsIndexTest, StartsAnewWhenTheWayBackCannotBeRead)
{
    chain.MineBlocks(5);
    Flush();
    {
        CoinStatsIndex index{services, {}};
        Start(index);
    }
    // The stored place of the index is this block at height 5, which the reorganisation to a fork
    // at 3 then drops. Without its undo data the index cannot go back from it and has to compute
    // everything again, which is not a fatal error.
    CBlockIndex* const old_tip = chain.Tip();
    Reorganise(2);
    {
        const UniqueLock lock{cs_main};
        old_tip->nStatus &= ~BLOCK_HAVE_UNDO; // as after a reindex, which connects the best chain alone
    }
    CoinStatsIndex index{services, {}};
    Start(index);
    ExpectTrueAtTip(index);
    EXPECT_TRUE(fatal_errors.empty());
}

TEST_F(CoinStatisticsIndexTest, ForgetsWhatOtherRulesComputed)
{
    // Each call opens the database for one statement only, since it cannot be open twice at a
    // time. The temporary index below is destroyed at the end of its statement for the same
    // reason.
    const auto open = [&] { return CDBWrapper{{.directory = IndexDirectory(services, "coinstats") / "db"}}; };
    Flush();
    Start(*std::make_unique<CoinStatsIndex>(services, IndexDatabaseOptions{}));
    ASSERT_TRUE(open().Exists('M'));
    open().Write('V', int32_t{1});
    // Initialize is not called, so the old statistics are already gone after construction: not
    // even the genesis block is found.
    const CoinStatsIndex index{services, {}};
    EXPECT_FALSE(index.FindStats(*chain.Tip()));
}

} // namespace
