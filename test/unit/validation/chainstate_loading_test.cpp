/*
 * Checks what a chain of 30 blocks looks like after it is closed and loaded again from the same
 * directory. The fixture feeds the blocks to a StoredChain, and the tests reopen it plainly, with
 * rebuilds, with another clock or parameters, or after damage to a file. Each expects either the
 * old tip back or a certain LoadStatus, in some cases with its message.
 */
#include "consensus/proof_of_work.h"
#include "kernel/cs_main.h"
#include "test/support/regtest_blocks.h"
#include "test/support/stored_chain.h"
#include "test/support/temporary_directory.h"
#include "util/clock.h"

#include <gtest/gtest.h>

#include <fstream>

namespace {

const std::vector<CBlock>& StoredBlocks()
{
    // Mined once and shared by the tests, since each test gets a fixture of its own.
    static const std::vector<CBlock> blocks = MakeRegtestChain(30);
    return blocks;
}

class ChainstateLoading : public testing::Test
{
protected:
    ChainstateLoading()
    {
        // The clock stands at the newest block's time, so that no block lies in the future when it
        // is processed.
        SetMockTime(StoredBlocks().back().GetBlockTime());
        chain.Open();
        for (const CBlock& block : StoredBlocks()) chain.Process(block);
    }
    ~ChainstateLoading() override { SetMockTime(0); }

    TemporaryDirectory directory;
    // Declared after the directory, so it is destroyed first, while its files still exist.
    StoredChain chain{directory.Path()};
};

} // namespace

TEST_F(ChainstateLoading, AChainComesBackAsItWasLeft)
{
    ASSERT_EQ(chain.Height(), 30);
    using Rebuild = StoredChain::Rebuild;
    // The plain load at the end shows that the full rebuild left behind a directory that can be
    // loaded as usual.
    for (const Rebuild rebuild : {Rebuild::NOTHING, Rebuild::COINS, Rebuild::EVERYTHING, Rebuild::NOTHING}) {
        const LoadResult result = chain.Open(rebuild);
        ASSERT_EQ(result.status, LoadStatus::OK) << result.message.untranslated;
        EXPECT_EQ(chain.Height(), 30);
    }
    EXPECT_TRUE(chain.notifications.fatal_errors.empty());
}

TEST_F(ChainstateLoading, OfEqualTipsTheOldOneStays)
{
    // Eight blocks on the same parent with equal work: the first is the present tip, the others
    // differ by 1 to 7 seconds and a new nonce.
    std::vector<CBlock> equals(8, StoredBlocks().back());
    for (size_t i = 1; i < equals.size(); ++i) {
        CBlock& block = equals[i];
        block.nTime += i;
        while (!CheckProofOfWorkHash(block.GetHash(), block.nBits, chain.params.consensus)) ++block.nNonce;
        ASSERT_TRUE(chain.Process(block));
    }
    const auto is_tip = [&](const CBlock& block) {
        const UniqueLock lock{cs_main};
        return chain.chainman->ActiveTip()->GetBlockHash() == block.GetHash();
    };
    for (const CBlock& block : equals) {
        // Looked up again in each round, because the chain has been reopened since the last one.
        // The lock ends with the lambda, before MarkPreciousBlock is called.
        CBlockIndex* const entry = [&] {
            const UniqueLock lock{cs_main};
            return chain.chainman->m_tree.Find(block.GetHash());
        }();
        BlockValidationState state;
        ASSERT_TRUE(chain.ActiveChainstate().MarkPreciousBlock(state, entry));
        ASSERT_TRUE(is_tip(block));
        chain.Open();
        EXPECT_TRUE(is_tip(block));
    }
}

TEST_F(ChainstateLoading, WhatCannotBeLoadedIsRefusedWithTheReason)
{
    chain.Close();
    // The limit itself is allowed: a newest block 7,201 seconds ahead of the clock stops the load,
    // one 7,200 seconds ahead does not.
    SetMockTime(StoredBlocks().back().GetBlockTime() - 7'201);
    EXPECT_EQ(chain.Open().status, LoadStatus::FAILED_FATAL); // a rebuild would refuse the newest blocks
    SetMockTime(StoredBlocks().back().GetBlockTime() - 7'200);
    EXPECT_EQ(chain.Open().status, LoadStatus::OK);

    ChainParams stranger = StoredChain::Regtest();
    stranger.consensus.hashGenesisBlock = uint256{};
    // Closed so that a second StoredChain can open the same directory.
    chain.Close();
    const LoadResult result = StoredChain{directory.Path(), stranger}.Open();
    EXPECT_EQ(result.status, LoadStatus::INCOMPATIBLE_DB);
    EXPECT_EQ(result.message.untranslated, "Incorrect or no genesis block found. Wrong datadir for network?");

    chain.interrupt.Trigger();
    EXPECT_EQ(chain.Open().status, LoadStatus::INTERRUPTED);
}

TEST_F(ChainstateLoading, ADamagedUndoRecordIsFound)
{
    uint32_t position;
    {
        const UniqueLock lock{cs_main};
        position = chain.chainman->ActiveTip()->nUndoFilePos;
    }
    chain.Close();
    {
        std::fstream file{directory.Path() / "blocks" / "rev00000.dat",
                          std::ios::in | std::ios::out | std::ios::binary};
        file.seekg(position);
        const char changed = static_cast<char>(file.get() ^ 1);
        file.seekp(position);
        file.put(changed);
    }
    const LoadResult result = chain.Open();
    // Damage gives FAILED, unlike the wrong clock, which gives FAILED_FATAL.
    EXPECT_EQ(result.status, LoadStatus::FAILED);
    EXPECT_EQ(result.message.untranslated, "Corrupted block database detected");
}
