/*
 * Compares the block filter index with filters computed from the stored blocks and their undo
 * data, on the active chain and on dropped branches. Several tests let one index go out of scope
 * and open another on the same directory, which acts as a restart; what was flushed in between
 * decides where the second one resumes. Others alter the files or the database directly to reach a
 * full file, a damaged filter or a failed write. The last test uses the registry functions instead
 * of an index of its own.
 */
#include "index/block_filter_index.h"

#include "index/block_filter_registry.h"
#include "kernel/cs_main.h"
#include "test/unit/index/index_fixture.h"
#include "util/paths.h"

#include <fstream>

namespace {

class BlockFilterIndexTest : public IndexTest
{
protected:
    // The filter computed anew.
    BlockFilter FilterOf(const CBlockIndex& entry) const
    {
        CBlock block;
        CBlockUndo undo;
        EXPECT_TRUE(chain.chainman->m_blockman.ReadBlock(block, entry));
        // The genesis block has no undo data, so nothing is read for it and the undo stays empty.
        EXPECT_TRUE(!entry.pprev || chain.chainman->m_blockman.ReadBlockUndo(undo, entry));
        return {BlockFilterType::BASIC, block, undo};
    }
    uint256 HeaderOf(const CBlockIndex& entry) const
    {
        // A filter header depends on the one before it, so this recurses down to the genesis
        // block, which builds on the null hash.
        return FilterOf(entry).NextHeader(entry.pprev ? HeaderOf(*entry.pprev) : uint256{});
    }
    void ExpectWholeBranch(const BlockFilterIndex& index, const CBlockIndex& tip) const
    {
        // Both ranges begin at height 0, so a position in them is a height, and the walk along
        // pprev checks each one on whichever branch the tip lies.
        const auto filters = index.FindFilterRange(0, tip);
        const auto hashes = index.FindFilterHashRange(0, tip);
        ASSERT_TRUE(filters && hashes);
        ASSERT_EQ(filters->size(), tip.nHeight + 1);
        for (const CBlockIndex* entry = &tip; entry; entry = entry->pprev) {
            const BlockFilter expected = FilterOf(*entry);
            EXPECT_EQ((*filters)[entry->nHeight].EncodedBytes(), expected.EncodedBytes());
            EXPECT_EQ((*hashes)[entry->nHeight], expected.FilterHash());
        }
        EXPECT_EQ(index.FindFilterHeader(tip), HeaderOf(tip));
        EXPECT_EQ(index.FindFilter(tip)->BlockHash(), tip.GetBlockHash());
    }
    // Tells the index of the blocks above the height as if they came just now, and it does not hear of a
    // flush.
    void Reconnect(int height, const CBlockIndex& tip)
    {
        node::BlockManager& blockman = chain.chainman->m_blockman;
        {
            const UniqueLock lock{cs_main};
            // The index does not store a place whose entry has unwritten changes. Marking the fork
            // keeps it from recording the rewind to this height.
            blockman.m_tree.MarkDirty(*tip.GetAncestor(height));
        }
        // With height 2 and a tip at 5, the blocks 3, 4 and 5 are announced in that order. The
        // signals are queued, hence the wait after the loop.
        while (height < tip.nHeight) {
            const CBlockIndex* const entry = tip.GetAncestor(++height);
            const auto block = std::make_shared<CBlock>();
            ASSERT_TRUE(blockman.ReadBlock(*block, *entry));
            chain.signals.BlockConnected(ChainstateRole::NORMAL, block, entry);
        }
        Deliver();
    }
    std::filesystem::path File(const char* name) const
    {
        return IndexDirectory(services, "blockfilter") / "basic" / name;
    }
};

TEST_F(BlockFilterIndexTest, ServesBothBranchesAfterReorganisationsAndRestarts)
{
    // This coinbase needs 100 more blocks before it can be spent. The spend in block 102 gives one
    // filter undo data that is not empty.
    const TransactionRef funding = chain.Mine()->vtx[0];
    chain.MineBlocks(100);
    chain.Mine({MakeTransactionRef(RegtestChain::Spend(*funding, 1000))});
    Flush();
    const CBlockIndex* old_tip;
    {
        BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
        Start(index);
        ExpectWholeBranch(index, *chain.Tip());
        // The fork is block 99 and the new tip is at 103. The old branch, which holds the spend,
        // must still be served.
        old_tip = Reorganise(3);
        Deliver();
        ExpectWholeBranch(index, *chain.Tip());
        ExpectWholeBranch(index, *old_tip);
        // It goes down before the new blocks reach the disk.
    }
    // The new branch was not flushed, so this index resumes from an older place and meets blocks
    // whose filters were written before.
    BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
    Start(index);
    ExpectWholeBranch(index, *chain.Tip());
    ExpectWholeBranch(index, *old_tip);
    // Both ends belong to the range, so 5 to 5 is one filter. A start above the stop or below zero
    // yields nothing.
    EXPECT_EQ(index.FindFilterRange(5, *old_tip->GetAncestor(5))->size(), 1);
    EXPECT_FALSE(index.FindFilterRange(6, *old_tip->GetAncestor(5)));
    EXPECT_FALSE(index.FindFilterRange(-1, *old_tip));
}

TEST_F(BlockFilterIndexTest, SurvivesARebuildOfTheChainThatIsCutOff)
{
    chain.MineBlocks(5);
    {
        BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
        Start(index);
        Flush();
        // The same blocks come once more, and the new place is not stored.
        Reconnect(2, *chain.Tip());
    }
    BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
    Start(index);
    // Further filters are appended after the restart, since a wrong write position would show only
    // once new records spoil old ones or land in the wrong place.
    chain.MineBlocks(3);
    Deliver();
    ExpectWholeBranch(index, *chain.Tip());
}

TEST_F(BlockFilterIndexTest, SurvivesTheReturnToABranchThatIsCutOff)
{
    chain.MineBlocks(5);
    // Both branches leave the chain at block 2; the old one ends at height 5 and the new one at 6.
    // The index below is led over to the old one and back without storing either move.
    const CBlockIndex* const other_tip = Reorganise(3);
    {
        BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
        Start(index);
        Flush();
        Reconnect(2, *other_tip);
        Reconnect(2, *chain.Tip());
    }
    BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
    Start(index);
    chain.MineBlocks(3);
    Deliver();
    ExpectWholeBranch(index, *chain.Tip());
}

TEST_F(BlockFilterIndexTest, BeginsANewFileWhenOneIsFull)
{
    // The first record, 32 bytes of hash and 5 of filter, ends where the file must.
    constexpr uint32_t MAX_FILE_BYTES = 16'777'216;
    // Plants the write position before the index opens. The genesis record starts at 16,777,179
    // and its 37 bytes fill the file exactly, so block 1 has to go to the next file. The temporary
    // database closes at the end of this statement, which frees the directory for the index.
    CDBWrapper{{.directory = File("db")}}.Write('P', FlatFilePos{0, MAX_FILE_BYTES - 37});
    BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
    Start(index);
    chain.Mine();
    Deliver();
    EXPECT_EQ(std::filesystem::file_size(File("fltr00000.dat")), MAX_FILE_BYTES);
    // One small record takes up 1,048,576 bytes because space is reserved ahead of the data.
    EXPECT_EQ(std::filesystem::file_size(File("fltr00001.dat")), 1 << 20);
    ExpectWholeBranch(index, *chain.Tip());
}

TEST_F(BlockFilterIndexTest, RefusesDamagedFilters)
{
    BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
    Start(index);
    ASSERT_TRUE(index.FindFilter(*chain.Tip()));
    // Offset 34 is past the 32 bytes of hash and inside the first filter. The temporary stream
    // closes at the end of the statement, so the byte is in the file before the index reads it.
    std::fstream{File("fltr00000.dat"), std::ios::in | std::ios::out}.seekp(34).put('x');
    EXPECT_FALSE(index.FindFilter(*chain.Tip()));
    // A single bad filter makes the whole range fail; no partial result is given.
    EXPECT_FALSE(index.FindFilterRange(0, *chain.Tip()));
}

TEST_F(BlockFilterIndexTest, AFullDiskIsAFatalErrorFromWhichItRecovers)
{
    const std::string failure = "Sync: Failed to write block " + chain.params->genesis.GetHash().GetHex() +
                                " to index database. If the disk is sound and has room, the index may be "
                                "damaged: remove the directory " +
                                QuotedPathText(File("db")) + " to have it built anew";
    {
        BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
        // Writes to this device fail as on a full disk. The link is made after the constructor,
        // since the directory has to exist, and before the index first writes.
        std::filesystem::create_symlink("/dev/full", File("fltr00000.dat"));
        ASSERT_TRUE(index.Initialize());
        index.StartBackgroundSync();
        index.StopSync();
        EXPECT_EQ(fatal_errors, std::vector{failure});
        EXPECT_FALSE(index.Summarize().synced);
    }
    // This removes the link and not the device. The next index can then create a real file and
    // build everything without a wipe.
    std::filesystem::remove(File("fltr00000.dat"));
    BlockFilterIndex index{services, BlockFilterType::BASIC, {}};
    Start(index);
    ExpectWholeBranch(index, *chain.Tip());
}

TEST_F(BlockFilterIndexTest, TheRegistryKeepsOneIndexOfAType)
{
    EXPECT_FALSE(FindBlockFilterIndex(BlockFilterType::BASIC));
    EXPECT_TRUE(CreateBlockFilterIndex(services, BlockFilterType::BASIC, {}));
    const BlockFilterIndex* const index = FindBlockFilterIndex(BlockFilterType::BASIC);
    // The type is taken, so this returns false and even the wipe option leaves the first index
    // alone; the pointer compared below is still the same.
    EXPECT_FALSE(CreateBlockFilterIndex(services, BlockFilterType::BASIC, {.wipe = true}));
    std::vector<std::string> names;
    ForEachFilterIndex([&](const BlockFilterIndex& each) { names.push_back(each.IndexName()); });
    EXPECT_EQ(names, std::vector<std::string>{"basic block filter index"});
    EXPECT_EQ(FindBlockFilterIndex(BlockFilterType::BASIC), index);
    // The registry outlives the test while the services belong to the fixture, so the index has to
    // be removed here.
    EXPECT_TRUE(RemoveBlockFilterIndex(BlockFilterType::BASIC));
    EXPECT_FALSE(RemoveBlockFilterIndex(BlockFilterType::BASIC));
    EXPECT_THROW(CreateBlockFilterIndex(services, BlockFilterType{1}, {}), std::invalid_argument);
}

} // namespace
