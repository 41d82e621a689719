/*
 * Loads a snapshot of the coins at height 110 into a node that knows the headers, and follows both
 * chainstates from there: the one on the snapshot goes on to newer blocks while a background one
 * validates the blocks below. Opening the node again over the same directory stands for a restart,
 * and the directories left on disk tell whether a merge, a clean-up or a refusal was completed.
 * Headers have to come before the load, and expected fatal errors are cleared before an opening
 * that must have none.
 */
#include "chain/coin_format.h"
#include "consensus/proof_of_work.h"
#include "kernel/cs_main.h"
#include "storage/utxo_snapshot.h"
#include "test/support/full_disk.h"
#include "test/support/regtest_blocks.h"
#include "test/support/stored_chain.h"
#include "test/support/temporary_directory.h"
#include "util/clock.h"
#include "util/paths.h"

#include <gmock/gmock.h>

#include <filesystem>
#include <future>
#include <set>

using testing::StartsWith;

namespace {

constexpr int BASE = 110; // one of the network's snapshot points
constexpr int TIP = 130;

const std::vector<CBlock>& Blocks()
{
    static const std::vector<CBlock> blocks = MakeRegtestChain(TIP);
    return blocks;
}

class Snapshot : public testing::Test
{
protected:
    Snapshot()
    {
        // The clock stands at the last block's time, so that no header lies in the future. The
        // destructor gives the real clock back to other tests.
        SetMockTime(Blocks().back().GetBlockTime());
        WriteSnapshot();
        chain.Open();
        chain.ProcessHeaders(Blocks());
    }
    ~Snapshot() override { SetMockTime(0); }

    // On this chain no coin is ever spent.
    void WriteSnapshot()
    {
        AutoFile file{OpenFileAtPath(snapshot, "wb")};
        node::SnapshotMetadata{StoredChain::Regtest().messageStart, Blocks()[BASE].GetHash(), BASE}.Serialize(
            file);
        for (int height = 1; height <= BASE; ++height) {
            const CTransaction& coinbase = *Blocks()[height].vtx[0];
            const UnspentCoin coin{coinbase.vout[0], static_cast<uint32_t>(height), true};
            file << coinbase.GetHash();
            // Each coin is a group of its own: the transaction's hash, the number of its coins,
            // then the output's index and the coin itself.
            WriteCompactSize(file, 1);
            WriteCompactSize(file, 0);
            file << FieldAs<CoinFormatter>(coin);
        }
    }

    // Gives the reason of a refusal.
    std::string Load()
    {
        AutoFile file{OpenFileAtPath(snapshot, "rb")};
        node::SnapshotMetadata metadata{StoredChain::Regtest().messageStart};
        metadata.Unserialize(file);
        const auto base = chain.chainman->ActivateSnapshot(file, metadata, /*in_memory=*/false);
        return base ? "" : OutcomeErrorText(base).untranslated;
    }

    void ProcessBlocks(int from, int to)
    {
        for (int height = from; height <= to; ++height) EXPECT_TRUE(chain.Process(Blocks()[height]));
    }
    // Starts again as after a crash or a stop at any point that left these files.
    void ExpectToOpen(int height)
    {
        EXPECT_EQ(chain.Open().status, LoadStatus::OK);
        EXPECT_EQ(chain.Height(), height);
        EXPECT_TRUE(chain.notifications.fatal_errors.empty());
    }
    bool HasDirectory(const char* name) { return std::filesystem::exists(chain.directory / name); }

    // Declared first because the two paths below are made from it, and destroyed last, after the
    // node has closed its files.
    TemporaryDirectory directory;
    const std::filesystem::path snapshot = directory.Path() / "utxo.dat";
    StoredChain chain{directory.Path() / "node"};
};

} // namespace

TEST_F(Snapshot, TheChainGoesOnFromItAndIsValidatedBehindIt)
{
    ASSERT_EQ(Load(), "");
    EXPECT_EQ(chain.Height(), BASE);
    EXPECT_EQ(Load(), "Can't activate a snapshot-based chainstate more than once");
    ProcessBlocks(BASE + 1, TIP - 1);
    ASSERT_EQ(chain.Open().status, LoadStatus::OK);
    EXPECT_EQ(chain.Height(), TIP - 1);
    Chainstate* const background = chain.chainman->GetBackgroundChainstate();
    ASSERT_TRUE(background);

    // With the base the background chainstate is finished and no longer offered. The directories
    // are merged at the next opening, so the snapshot's own is still there until then.
    ProcessBlocks(1, BASE);
    BlockValidationState state;
    EXPECT_TRUE(background->ActivateBestChain(state)); // for whoever was about to call it
    EXPECT_FALSE(chain.chainman->GetBackgroundChainstate());
    EXPECT_TRUE(HasDirectory("chainstate_snapshot"));
    ASSERT_EQ(chain.Open().status, LoadStatus::OK);
    EXPECT_FALSE(HasDirectory("chainstate_snapshot"));
    EXPECT_FALSE(HasDirectory("chainstate_todelete"));
    ProcessBlocks(TIP, TIP);
    EXPECT_EQ(chain.Height(), TIP);
    EXPECT_TRUE(chain.notifications.fatal_errors.empty());
}

// As when a user asks again because the client gave up waiting.
TEST_F(Snapshot, ALoadWaitsForTheOneBeforeIt)
{
    std::future<std::string> other = std::async(std::launch::async, [this] { return Load(); });
    // Either thread may come first, so the results are compared as a set.
    const std::set<std::string> results{Load(), other.get()};
    EXPECT_EQ(results,
              (std::set<std::string>{"", "Can't activate a snapshot-based chainstate more than once"}));
    EXPECT_TRUE(chain.notifications.fatal_errors.empty());
    ExpectToOpen(BASE);
}

TEST_F(Snapshot, NewerBlocksThatAreHereAlreadyFollowAtOnce)
{
    // The blocks below the base are missing, so these cannot be connected before the load;
    // afterwards the tip is at 130 at once, not at 110.
    ProcessBlocks(BASE, TIP);
    ASSERT_EQ(Load(), "");
    EXPECT_EQ(chain.Height(), TIP);
}

TEST_F(Snapshot, TheCheckOfTheNewestBlocksEndsAtItsBase)
{
    ASSERT_EQ(Load(), "");
    ProcessBlocks(BASE, BASE + 2);
    ExpectToOpen(BASE + 2);
}

TEST_F(Snapshot, ItsBaseMayComeBeforeTheBlocksBelow)
{
    ASSERT_EQ(Load(), "");
    ProcessBlocks(1, BASE - 2);
    ProcessBlocks(BASE, BASE);
    ExpectToOpen(BASE);
    // Block 109 closes the gap, and the background chainstate connects it and the waiting 110
    // together.
    ProcessBlocks(BASE - 1, BASE - 1);
    EXPECT_FALSE(chain.chainman->GetBackgroundChainstate());
}

TEST_F(Snapshot, ACleanUpThatWasCutOffIsFinished)
{
    ASSERT_EQ(Load(), "");
    ProcessBlocks(1, BASE);
    chain.Close();
    // The clean-up was cut off after its first renaming: the old coins are out of the way, those
    // of the snapshot not yet in their place.
    std::filesystem::rename(chain.directory / "chainstate", chain.directory / "chainstate_todelete");
    ExpectToOpen(BASE);
    EXPECT_FALSE(HasDirectory("chainstate_todelete"));
    EXPECT_FALSE(HasDirectory("chainstate_snapshot"));
}

TEST_F(Snapshot, ALoadThatWasCutOffLeavesNothing)
{
    ProcessBlocks(1, 5);
    chain.Close();
    const std::filesystem::path coins = chain.directory / "chainstate_snapshot";
    {
        const CDBWrapper without_a_coin{{.directory = coins}};
    }
    ASSERT_TRUE(node::WriteSnapshotBaseBlockhash(coins, Blocks()[BASE].GetHash()));
    ExpectToOpen(5);
    EXPECT_FALSE(HasDirectory("chainstate_snapshot"));
}

TEST_F(Snapshot, AFullDiskSaysNothingAboutIt)
{
    ASSERT_EQ(Load(), "");
    ProcessBlocks(1, BASE - 1);
    {
        const FullDisk full{100}; // so that the next flush fails
        EXPECT_THROW(chain.chainman->m_blockman.BlockTreeDb().WriteFlag("any", true), dbwrapper_error);
    }
    ProcessBlocks(BASE, BASE);
    chain.Close();
    // Validation that fails for want of space proves nothing against the snapshot, so its
    // directory must not be renamed as invalid.
    EXPECT_FALSE(HasDirectory("chainstate_snapshot_INVALID"));
    chain.notifications.fatal_errors.clear();
    ExpectToOpen(BASE);
    ProcessBlocks(1, BASE); // those that could not be recorded come again
    EXPECT_FALSE(chain.chainman->GetBackgroundChainstate());
}

TEST_F(Snapshot, AFullDiskEndsItsLoadingAndLeavesTheCoins)
{
    ProcessBlocks(1, 5);
    // Puts the coins of the five blocks on disk while there is room, since the next opening has to
    // find them.
    chain.ActiveChainstate().ForceFlushStateToDisk();
    {
        const FullDisk full{100};
        EXPECT_NE(Load(), "");
    }
    EXPECT_EQ(chain.notifications.fatal_errors.size(), 1U);
    chain.Close();
    chain.notifications.fatal_errors.clear();
    ExpectToOpen(5);
}

TEST_F(Snapshot, ABranchThatLeavesItOutWins)
{
    constexpr int FORK = 100;
    ASSERT_EQ(Load(), "");
    ProcessBlocks(BASE + 1, BASE + 1);
    ProcessBlocks(1, FORK);
    CBlock block = Blocks()[FORK];
    // The branch leaves at 100 and reaches 112, one above the snapshot's chain at 111. Once it has
    // more work the node cannot go on with the snapshot, hence the one fatal error.
    for (int height = FORK + 1; height <= BASE + 2; ++height) {
        block = MakeRegtestBlock(block, height);
        // The time goes into the hash, so the proof of work has to be found again, and that before
        // the next block is built on this one.
        ++block.nTime; // another branch than that of the snapshot
        while (!CheckProofOfWorkHash(block.GetHash(), block.nBits, chain.params.consensus)) ++block.nNonce;
        chain.Process(block);
    }
    EXPECT_EQ(chain.notifications.fatal_errors.size(), 1U);
    chain.Close();
    chain.notifications.fatal_errors.clear();
    ExpectToOpen(BASE + 2);
    EXPECT_FALSE(HasDirectory("chainstate_snapshot"));
}

TEST_F(Snapshot, BlocksBelowItCannotBeInvalidated)
{
    ASSERT_EQ(Load(), "");
    CBlockIndex* below;
    {
        const UniqueLock lock{cs_main};
        below = chain.chainman->m_tree.Find(Blocks()[BASE - 1].GetHash());
    }
    BlockValidationState state;
    EXPECT_FALSE(chain.ActiveChainstate().InvalidateBlock(state, below));
    EXPECT_TRUE(state.IsError());
    EXPECT_EQ(chain.Height(), BASE);
}

TEST_F(Snapshot, WhatIsNotTheSetOfCoinsIsRefusedAndLeavesNothing)
{
    const uintmax_t size = std::filesystem::file_size(snapshot);
    // Blocks 1 to 110 give one coin each: a byte more is left over after 110, a byte less cuts the
    // last and leaves 109.
    for (const auto& [new_size, reason] : {
             std::pair{size + 1,
                       "Population failed: Bad snapshot - coins left over after deserializing 110 coins"},
             std::pair{size - 1, "Population failed: Bad snapshot format or truncated snapshot after "
                                 "deserializing 109 coins"},
         }) {
        std::filesystem::resize_file(snapshot, new_size);
        EXPECT_EQ(Load(), reason);
    }
    std::filesystem::resize_file(snapshot, size); // with another last byte
    // The regained byte is zero. The 110 coins can be read again, and their hash alone gives the
    // change away.
    EXPECT_THAT(Load(), StartsWith("Population failed: Bad snapshot content hash: expected "));
    EXPECT_FALSE(HasDirectory("chainstate_snapshot"));
    ProcessBlocks(1, TIP);
    EXPECT_EQ(chain.Height(), TIP);
}

TEST_F(Snapshot, ItIsGivenUpWithTheIndex)
{
    ASSERT_EQ(Load(), "");
    ProcessBlocks(BASE + 1, TIP);
    chain.Close();
    std::filesystem::remove_all(chain.directory / "blocks" / "index");
    // Without the index the node has neither the headers nor the base block, so the snapshot has
    // nothing to stand on and goes.
    ASSERT_EQ(chain.Open().status, LoadStatus::OK);
    EXPECT_FALSE(HasDirectory("chainstate_snapshot"));
    EXPECT_EQ(chain.Height(), 0); // what lies below the others was never here
    ProcessBlocks(1, TIP);
    EXPECT_EQ(chain.Height(), TIP);
}
