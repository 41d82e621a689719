/*
 * Leaves the coins database as a cut-off write would and checks that opening it brings the coins
 * to the new tip. Interrupt() needs the coins flushed, because it edits the database on disk;
 * Restart() then replays the blocks between the recorded ends. CoinsHash() reads the same database
 * and tells whether the result is right.
 */
#include "kernel/cs_main.h"
#include "storage/coin_statistics.h"
#include "test/support/regtest_chain.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <utility>
#include <vector>

namespace {

using testing::ElementsAre;

class TipReplayTest : public testing::Test
{
protected:
    uint256 CoinsHash()
    {
        const UniqueLock lock{cs_main};
        return ComputeUTXOStats(UtxoSetHashKind::SERIALIZED, chainstate.CoinsDB(), chain.chainman->m_blockman)
            ->set_hash;
    }

    // Closes the coins database and leaves it as if writing the way from one block to another had been cut
    // off.
    void Interrupt(const uint256& from, const uint256& to)
    {
        // The database can be open just once, so the chainstate has to let go of it first.
        chainstate.DestroyCoinsViews();
        CDBWrapper database{{.directory = chain.directory.Path() / "chainstate", .use_obfuscation = true}};
        database.Erase('B');
        // The new end comes first in the pair, in the order in which ListHeadBlocks() returns it.
        database.Write('H', std::vector<uint256>{to, from});
    }

    bool Restart(size_t cache_bytes = 1 << 20)
    {
        const UniqueLock lock{cs_main};
        chainstate.OpenCoinsDB(1 << 20, /*in_memory=*/false, /*wipe=*/false);
        // The replay works on the database itself, so the cache and the tip are set up after it.
        // When it fails they stay unset, but CoinsDB() can still be read.
        if (!chainstate.ReplayBlocks(cache_bytes)) return false;
        chainstate.SetUpCoinsCache(1 << 20);
        return chainstate.LoadChainTip();
    }

    RegtestChain chain{{.coins_in_memory = false}};
    Chainstate& chainstate = chain.ActiveChainstate();
};

TEST_F(TipReplayTest, AnInterruptedWriteIsFinished)
{
    const TransactionRef coinbase = chain.Mine()->vtx[0];
    // A coinbase can be spent after 100 blocks, so the spend goes into block 101.
    chain.MineBlocks(99);
    chainstate.ForceFlushStateToDisk();
    const uint256 old_tip = chain.Tip()->GetBlockHash();
    chain.Mine({MakeTransactionRef(RegtestChain::Spend(*coinbase, 1'000))});
    chain.MineBlocks(2);
    const uint256 new_tip = chain.Tip()->GetBlockHash();
    chainstate.ForceFlushStateToDisk();
    const uint256 expected = CoinsHash();

    // Everything arrived but the end of the record, and then only what the first blocks left.
    Interrupt(old_tip, new_tip);
    ASSERT_TRUE(Restart());
    EXPECT_EQ(CoinsHash(), expected);
    Interrupt(uint256{}, new_tip);
    ASSERT_TRUE(Restart());
    EXPECT_EQ(CoinsHash(), expected);
    EXPECT_EQ(chain.Tip()->GetBlockHash(), new_tip);

    // A block that the tree does not know cannot be replayed to.
    Interrupt(old_tip, uint256{std::vector<unsigned char>(32, 1)});
    EXPECT_FALSE(Restart());
}

TEST_F(TipReplayTest, AnInterruptedReorganisationIsRolledBackFirst)
{
    const TransactionRef coinbase = chain.Mine()->vtx[0];
    chain.MineBlocks(99);
    CBlockIndex* fork = chain.Tip();
    chain.Mine({MakeTransactionRef(RegtestChain::Spend(*coinbase, 1'000))});
    chain.Mine();
    chainstate.ForceFlushStateToDisk();
    const uint256 old_tip = chain.Tip()->GetBlockHash();
    std::vector<CBlockIndex*> branch{fork};
    // The old branch ends at height 102, the new one at 104. The replay has to undo two blocks and
    // connect four.
    for (int i = 0; i < 4; ++i) {
        const auto block = chain.MakeBlock(*branch.back());
        ASSERT_TRUE(chain.Process(block));
        branch.push_back(chain.Find(*block));
    }
    const uint256 new_tip = branch.back()->GetBlockHash();
    ASSERT_EQ(chain.Tip(), branch.back());
    chainstate.ForceFlushStateToDisk();
    const uint256 expected = CoinsHash();

    Interrupt(old_tip, new_tip);
    ASSERT_TRUE(Restart());
    EXPECT_EQ(CoinsHash(), expected);
    {
        const UniqueLock lock{cs_main};
        EXPECT_EQ(chainstate.CoinsTip().GetBestBlock(), new_tip);
    }

    // Without room in memory each block's changes go to the disk, and a replay that ends early goes on there.
    Interrupt(old_tip, new_tip);
    // With a wrong file number branch[3] cannot be read. The replay stops after branch[2], which
    // is then recorded as the place to go on from.
    const int32_t file = std::exchange(branch[3]->nFile, 7);
    EXPECT_FALSE(Restart(/*cache_bytes=*/0));
    {
        const UniqueLock lock{cs_main};
        EXPECT_THAT(chainstate.CoinsDB().ListHeadBlocks(), ElementsAre(new_tip, branch[2]->GetBlockHash()));
    }
    branch[3]->nFile = file;
    ASSERT_TRUE(Restart(/*cache_bytes=*/0));
    EXPECT_EQ(CoinsHash(), expected);
}

} // namespace
