/*
 * Checks the block index as it is saved and loaded, the search for stretches of stored blocks, and
 * the choice of files to prune. Reloading takes Open for a new manager and then LoadBlockIndexDB,
 * which works out again what follows from the links between entries. The pruning tests write
 * hardly any data: Fill only tells the manager how full a file is and at which height, and a
 * PruneRequest carries the state of the chain.
 */
#include "consensus/block_subsidy.h"
#include "test/unit/storage/block_storage_fixture.h"

#include <gmock/gmock.h>

#include <fstream>

using testing::ElementsAre;

namespace {

using BlockManagerTest = BlockStorageTest;

TEST_F(BlockManagerTest, TheTreeComesBackFromDisk)
{
    CBlockIndex* genesis = Store(params->genesis);
    const CBlock first = MakeBlock(genesis->GetBlockHash(), 1);
    const CBlock second = MakeBlock(first.GetHash(), 2);
    const CBlock third = MakeBlock(second.GetHash(), 3);
    // A failed block, one with only a header and one with data on top of both give the loader
    // something to derive.
    Store(first)->nStatus |= BLOCK_FAILED_VALID;
    manager->m_tree.AddHeader(second); // without data
    const CBlockIndex* tip = Store(third);
    const arith_uint256 work = tip->nChainWork;
    const int64_t issued = tip->m_chain_issued;
    // Three subsidies for four blocks: the genesis block adds none, and the block known only by
    // its header counts.
    EXPECT_EQ(issued, 3 * 50 * COIN);
    ASSERT_TRUE(manager->WriteDirtyBlockIndex());

    Open();
    ASSERT_TRUE(manager->LoadBlockIndexDB({}));
    CBlockIndex* loaded = manager->m_tree.Find(third.GetHash());
    ASSERT_TRUE(loaded);
    EXPECT_EQ(loaded->nHeight, 3);
    EXPECT_EQ(loaded->nChainWork, work);
    EXPECT_EQ(loaded->m_chain_issued, issued);
    EXPECT_EQ(loaded->nMaxAncestorTime, third.nTime);
    EXPECT_EQ(loaded->GetAncestor(0)->GetBlockHash(), params->genesis.GetHash());
    EXPECT_EQ(loaded->GetAncestor(1)->m_chain_tx_count, 2);
    // Its grandparent failed, and it waits for its parent's transactions.
    EXPECT_TRUE(loaded->nStatus & BLOCK_FAILED_ANCESTOR);
    EXPECT_EQ(loaded->m_chain_tx_count, 0);
    // Once the gap is filled the count runs on to the child: one transaction in each of four
    // blocks.
    manager->m_tree.AddData(*loaded->pprev, 1, {});
    EXPECT_EQ(loaded->m_chain_tx_count, 4);

    Open();
    // The index still points into this file.
    std::filesystem::remove(BlockFile("blk00000.dat"));
    EXPECT_FALSE(manager->LoadBlockIndexDB({}));
}

TEST_F(BlockManagerTest, AGapInTheTreeIsRefused)
{
    Store(params->genesis);
    const CBlock lost = MakeBlock(params->genesis.GetHash(), 1);
    CBlockIndex* late = Store(MakeBlock(lost.GetHash(), 2));
    // The parent is not in the tree, so the height is set by hand. The stored index then has
    // heights 0 and 2 and nothing between.
    late->nHeight = 2;
    ASSERT_TRUE(manager->WriteDirtyBlockIndex());
    Open();
    EXPECT_FALSE(manager->LoadBlockIndexDB({}));
}

TEST_F(BlockManagerTest, RangesOfStoredBlocks)
{
    std::vector<CBlockIndex*> chain{Store(params->genesis)};
    for (int i = 1; i < 6; ++i) chain.push_back(Store(MakeBlock(chain.back()->GetBlockHash(), i)));
    // Only the flag is cleared, which makes a gap at height 2.
    chain[2]->nStatus &= ~BLOCK_HAVE_DATA;
    EXPECT_EQ(&manager->GetFirstBlock(*chain[5], BLOCK_HAVE_DATA), chain[3]);
    // The lower bound stops the walk before it gets to 3.
    EXPECT_EQ(&manager->GetFirstBlock(*chain[5], BLOCK_HAVE_DATA, chain[4]), chain[4]);
    EXPECT_TRUE(manager->HasBlockDataRange(*chain[5], *chain[3]));
    EXPECT_FALSE(manager->HasBlockDataRange(*chain[5], *chain[1]));
    EXPECT_FALSE(manager->HasBlockDataRange(*chain[2], *chain[1]));

    // Missing data does not count as pruned until the manager has pruned something.
    EXPECT_FALSE(manager->IsBlockDataPruned(*chain[2]));
    manager->m_have_pruned = true;
    EXPECT_TRUE(manager->IsBlockDataPruned(*chain[2]));
    EXPECT_FALSE(manager->IsBlockDataPruned(*chain[3]));
}

class PruningTest : public BlockManagerTest
{
protected:
    PruningTest()
    {
        node::BlockManagerOptions options = Options();
        options.prune_target = node::MIN_BLOCK_STORAGE_BYTES;
        Open(options);
    }

    // Lets a file count as filled up to this size, by a block of the height.
    void Fill(int file, uint32_t bytes, int height)
    {
        const uint32_t size = ComputeSerializedSize(params->genesis, WITH_WITNESS);
        // The file's size becomes the position plus the size of the block, so it ends at exactly
        // this many bytes. They must be no fewer than the block itself, or the subtraction wraps.
        manager->UpdateBlockFileInfo(params->genesis, height, {file, bytes - size});
    }

    // A maximum of 1'712 leaves out the last 288 blocks up to the tip.
    node::PruneRequest request{.role = ChainstateRole::NORMAL,
                               .tip_height = 2'000,
                               .min_height = 0,
                               .max_height = 1'712,
                               .chainstate_count = 1,
                               .best_header_height = 2'000,
                               .in_initial_download = false,
                               .prune_after_height = 1'000};
};

TEST_F(PruningTest, StartsWhenTheTargetIsReached)
{
    constexpr uint32_t THRESHOLD = 550 * 1'048'576 - 17 * 1'048'576;
    for (int file = 0; file < 5; ++file) Fill(file, 100'000'000, 1 + file);
    // The five files before hold 500'000'000 bytes, so this one brings the sum to one byte short
    // of the threshold, and the next Fill reaches it.
    Fill(5, THRESHOLD - 500'000'000 - 1, 10);
    std::set<int> files;
    manager->FindFilesToPrune(files, request);
    EXPECT_THAT(files, ElementsAre());
    Fill(5, THRESHOLD - 500'000'000, 10);
    manager->FindFilesToPrune(files, request);
    EXPECT_THAT(files, ElementsAre(0));

    // A node that catches up makes room for the blocks to come.
    request.in_initial_download = true;
    request.best_header_height = 2'000 + 100;
    manager->FindFilesToPrune(files, request);
    EXPECT_THAT(files, ElementsAre(0, 1));

    // A tip at 1'000 is not past prune_after_height, so nothing is added, although 9'000 blocks
    // are still to come.
    request.tip_height = 1'000;
    request.best_header_height = 10'000;
    manager->FindFilesToPrune(files, request);
    EXPECT_THAT(files, ElementsAre(0, 1));
}

TEST_F(PruningTest, ManuallyInTheGivenRangeOnly)
{
    CBlockIndex* entry = Store(params->genesis);
    for (int file = 1; file < 5; ++file) Fill(file, 1'000, 100 * file);
    // The files 1 to 4 stand for the heights 100 to 400. The upper bound counts itself, so 150 to
    // 300 picks 2 and 3.
    request.max_height = 300;
    request.min_height = 150;
    std::set<int> files;
    manager->FindFilesToPruneManual(files, 300, request);
    EXPECT_THAT(files, ElementsAre(2, 3));

    request.min_height = 0;
    request.max_height = 1'000;
    manager->FindFilesToPruneManual(files, 1'000, request);
    EXPECT_THAT(files, ElementsAre(0, 1, 2, 3)); // not the file in use
    EXPECT_TRUE(manager->PruneFiles(files));
    EXPECT_TRUE(entry->DataFilePos().IsNull());
    EXPECT_FALSE(std::filesystem::exists(BlockFile("blk00000.dat")));
}

TEST_F(PruningTest, AReindexKeepsTheFilesUpToTheFirstGap)
{
    // The manager goes first, so that the next Open finds the files as a start of the program
    // would.
    manager.reset();
    for (const char* name : {"blk00000.dat", "blk00001.dat", "blk00003.dat", "rev00000.dat"}) {
        std::ofstream{BlockFile(name)};
    }
    node::BlockManagerOptions options = Options();
    options.prune_target = node::MANUAL_PRUNE_TARGET;
    options.database.wipe_existing = true;
    Open(options);
    EXPECT_TRUE(manager->IsImportingOrIndexing());
    EXPECT_TRUE(std::filesystem::exists(BlockFile("blk00001.dat")));
    // Number 2 is missing, so file 3 lies past the gap and goes. Undo files go as well, since undo
    // data can be made anew from the blocks.
    EXPECT_FALSE(std::filesystem::exists(BlockFile("blk00003.dat")));
    EXPECT_FALSE(std::filesystem::exists(BlockFile("rev00000.dat")));

    // Unfinished, it goes on with the next start.
    Open();
    ASSERT_TRUE(manager->LoadBlockIndexDB({}));
    // The wipe option is not given again, so the mark of an unfinished reindex has to come from
    // disk.
    EXPECT_TRUE(manager->IsImportingOrIndexing());
}

} // namespace
