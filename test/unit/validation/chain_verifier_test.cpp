/*
 * Checks which faults VerifyDB reports at each level, and how far below the tip it looks for them.
 * The fixture mines 104 blocks, and block 101 spends the coinbase of block 1, so a depth of 4 is
 * the least that reaches the spend. The tests then spoil the coins, the undo data or the block
 * data that belong to block 101 and compare the outcomes.
 */
#include "validation/chain_verifier.h"

#include "kernel/cs_main.h"
#include "test/support/regtest_chain.h"

#include <gtest/gtest.h>

#include <fstream>

namespace {

class ChainVerifierTest : public testing::Test
{
protected:
    ChainVerifierTest()
    {
        const TransactionRef coinbase = chain.Mine()->vtx[0];
        chain.MineBlocks(99);
        spend = MakeTransactionRef(RegtestChain::Spend(*coinbase, 1'000));
        chain.Mine({spend});
        chain.MineBlocks(3);
    }

    VerifyOutcome Verify(int level, int depth)
    {
        return ChainDBVerifier{chain.notifications}.VerifyDB(chainstate, chain.params->consensus,
                                                             chainstate.CoinsTip(), level, depth);
    }

    // Flips a byte of what is stored behind the position.
    void Damage(const char* file, const FlatFilePos& position, int offset)
    {
        std::fstream stream{chain.directory.Path() / "blocks" / file,
                            std::ios::in | std::ios::out | std::ios::binary};
        stream.seekg(position.nPos + offset);
        const char byte = stream.get();
        // The read has moved the position on by one, so it is set back for the write to hit the
        // same byte. The stream closes on return, which puts the change on disk before the next
        // check.
        stream.seekp(position.nPos + offset);
        stream.put(byte ^ 1);
    }

    RegtestChain chain;
    Chainstate& chainstate = chain.ActiveChainstate();
    TransactionRef spend;
};

TEST_F(ChainVerifierTest, ASoundChainPassesAtEveryLevel)
{
    const UniqueLock lock{cs_main};
    const uint256 best_block = chainstate.CoinsTip().GetBestBlock();
    for (const int level : {-1, 0, 3, 4, 7}) {
        // Odd arguments must pass too: a depth of 1,000 is more than the chain has.
        for (const int depth : {6, 0, 1'000}) EXPECT_EQ(Verify(level, depth), VerifyOutcome::Ok);
    }
    EXPECT_EQ(chainstate.CoinsTip().GetBestBlock(), best_block);

    chainstate.m_coinstip_cache_bytes = 0;
    EXPECT_EQ(Verify(4, 6), VerifyOutcome::SkippedDisconnectChecks);
    EXPECT_EQ(Verify(2, 6), VerifyOutcome::Ok);
    // The interrupt stays triggered, so this check comes last.
    chain.interrupt.Trigger();
    EXPECT_EQ(Verify(0, 6), VerifyOutcome::Interrupted);
}

TEST_F(ChainVerifierTest, EachLevelFindsItsFaults)
{
    // The faults go in from the highest level down to level 0, because a fault that a low level
    // finds would also fail the levels above it.
    const UniqueLock lock{cs_main};
    // The coins lack what a block made.
    chainstate.CoinsTip().RemoveCoin({spend->GetHash(), 0});
    EXPECT_EQ(Verify(2, 6), VerifyOutcome::Ok);
    EXPECT_EQ(Verify(3, 3), VerifyOutcome::Ok);
    EXPECT_EQ(Verify(3, 4), VerifyOutcome::Corrupted);

    const CBlockIndex* spending = chain.Tip()->GetAncestor(101);
    Damage("rev00000.dat", spending->UndoFilePos(), 2);
    EXPECT_EQ(Verify(1, 6), VerifyOutcome::Ok);
    EXPECT_EQ(Verify(2, 6), VerifyOutcome::Corrupted);

    // Byte 126 lies behind the 80 bytes of header and the one-byte transaction count. The block's
    // hash covers the header alone, so level 0 still passes, while level 1 sees that the
    // transactions no longer match.
    Damage("blk00000.dat", spending->DataFilePos(), 80 + 1 + 45); // in the coinbase
    EXPECT_EQ(Verify(0, 6), VerifyOutcome::Ok);
    EXPECT_EQ(Verify(1, 6), VerifyOutcome::Corrupted);
    Damage("blk00000.dat", spending->DataFilePos(), 4); // in the header
    EXPECT_EQ(Verify(0, 6), VerifyOutcome::Corrupted);
    EXPECT_EQ(Verify(0, 3), VerifyOutcome::Ok);
}

} // namespace
