/*
 * Drives the base class of the indexes through a test index that keeps one hash per height in
 * memory, so that its list can be compared with the active chain. The tests mine or reorganise a
 * regtest chain, wait until the queued notifications have arrived, and then look at the list, the
 * summary and the locator in the index database. They cover catching up, interruption, rewinding,
 * what may be stored before a flush, exceptions and failed starts. An index has to be initialised
 * before its background sync starts; the fixture's Start keeps that order.
 */
#include "index/base_index.h"

#include "interfaces/ui_signals.h"
#include "kernel/cs_main.h"
#include "test/unit/index/index_fixture.h"
#include "util/paths.h"
#include "util/translation.h"

#include <functional>
#include <stdexcept>

namespace {

// Holds the heights that it was told to append, less those that it was told to take back.
class RecordingIndex final : public BaseIndex
{
public:
    RecordingIndex(IndexServices services, const IndexDatabaseOptions& options = {})
        : BaseIndex{std::move(services), "recording"}, m_db{m_services,
                                                            IndexDirectory(m_services, "recording"), options}
    {
    }
    // The base class calls the overrides below while it syncs, so it is stopped here, while this
    // part of the object and its members still exist.
    ~RecordingIndex() override { InterruptAndStop(); }

    bool AllowPrune() const override { return true; }
    uint256 StoredBestBlock() const
    {
        // The newest block comes first in a locator. As long as nothing is stored the result is
        // the null hash.
        const CBlockLocator locator = m_db.ReadBestLocator();
        return locator.IsNull() ? uint256{} : locator.vHave[0];
    }
    // Writes past the base class, so that a test can make the database name a block that the chain
    // does not have.
    void StoreBestBlock(const uint256& hash)
    {
        CDBWriteBatch batch{m_db};
        IndexDB::WriteBestLocator(batch, {{hash}});
        m_db.WriteBatch(batch);
    }

    // The position of a hash is its height: after blocks 0 to 5 the size is 6.
    std::vector<uint256> blocks;
    int rewinds{0};
    bool is_damaged{false};
    // Runs before the block is recorded, so a hook that throws leaves the list unchanged.
    std::function<void(const IndexBlockInfo&)> on_append{[](const IndexBlockInfo&) {}};

private:
    bool CustomInit(const std::optional<IndexBlockRef>& best) override
    {
        // The list itself is not stored. After a restart the heights up to the best block are
        // filled with null hashes, four of them if the best height is 3, so that the next append
        // fits.
        blocks.resize(best ? best->height + 1 : 0);
        return !is_damaged;
    }
    bool CustomAppend(const IndexBlockInfo& block) override
    {
        on_append(block);
        // Blocks must come in order of height, without a gap and without a repetition.
        EXPECT_EQ(block.height, blocks.size());
        EXPECT_EQ(block.data->GetHash(), block.hash);
        blocks.push_back(block.hash);
        return true;
    }
    bool CustomRewind(const IndexBlockRef& current, const IndexBlockRef& new_tip) override
    {
        // One call may go back over several blocks, but it has to begin at the newest. From height
        // 8 to a fork at 4 the list shrinks from nine hashes to five.
        EXPECT_EQ(blocks.back(), current.hash);
        blocks.resize(new_tip.height + 1);
        ++rewinds;
        return true;
    }
    IndexDB& GetIndexDB() const override { return m_db; }

    mutable IndexDB m_db;
};

class BaseIndexTest : public IndexTest
{
protected:
    void ExpectWholeChain(const RecordingIndex& index)
    {
        const UniqueLock lock{cs_main};
        const CBlockIndexChain& active = chain.chainman->ActiveChain();
        // The sizes have to agree before the loop, which would otherwise read beyond the end of
        // the list.
        ASSERT_EQ(index.blocks.size(), active.Height() + 1);
        for (int height = 0; height <= active.Height(); ++height) {
            EXPECT_EQ(index.blocks[height], active[height]->GetBlockHash());
        }
        EXPECT_EQ(index.Summarize().best_block_hash, active.Tip()->GetBlockHash());
    }
};

TEST_F(BaseIndexTest, CatchesUpAndFollowsTheChain)
{
    chain.MineBlocks(5);
    RecordingIndex index{services};
    // Until Initialize has run, the summary names the genesis block, the sync refuses to start,
    // and waiting for the current chain reports failure.
    EXPECT_EQ(index.Summarize().best_block_hash, chain.params->genesis.GetHash());
    EXPECT_THROW(index.StartBackgroundSync(), std::logic_error);
    EXPECT_FALSE(index.BlockUntilSyncedToCurrentChain());
    Start(index);
    ExpectWholeChain(index);

    chain.MineBlocks(3);
    EXPECT_TRUE(index.BlockUntilSyncedToCurrentChain());
    ExpectWholeChain(index);
    // The tip is at height 8, so the fork is block 4 and five new blocks lead to height 9. All
    // four old blocks go in a single rewind.
    const CBlockIndex* const old_tip = Reorganise(4);
    EXPECT_TRUE(index.BlockUntilSyncedToCurrentChain());
    ExpectWholeChain(index);
    EXPECT_EQ(index.rewinds, 1);

    // Told again of its newest block, it takes it back first; what does not follow its chain it ignores.
    const auto tell = [&](const CBlockIndex& entry, ChainstateRole role = ChainstateRole::NORMAL) {
        const auto block = std::make_shared<CBlock>();
        ASSERT_TRUE(chain.chainman->m_blockman.ReadBlock(*block, entry));
        index.BlockConnected(role, block, &entry);
    };
    tell(*chain.Tip());
    EXPECT_EQ(index.rewinds, 2);
    // The role, the genesis block and the tip of the dropped branch are three separate reasons to
    // ignore a block. The comparison afterwards shows that the list still matches the chain.
    tell(*chain.Tip(), ChainstateRole::ASSUMEDVALID);
    tell(*chain.Find(chain.params->genesis));
    tell(*old_tip);
    ExpectWholeChain(index);
    EXPECT_TRUE(fatal_errors.empty());
}

TEST_F(BaseIndexTest, GoesOnWhereItWasInterrupted)
{
    chain.MineBlocks(5);
    // The index stores its place only at blocks that the node has on disk, so they are written
    // before the run that gets interrupted.
    Flush();
    {
        RecordingIndex index{services};
        index.on_append = [&](const IndexBlockInfo& block) {
            // The interruption arrives in the middle of block 3. That block is still completed,
            // which is why the height below is 3 and not 2.
            if (block.height == 3) index.Interrupt();
        };
        ASSERT_TRUE(index.Initialize());
        index.StartBackgroundSync();
        index.StopSync();
        EXPECT_FALSE(index.Summarize().synced);
        EXPECT_EQ(index.Summarize().best_block_height, 3);
    }
    RecordingIndex index{services};
    std::vector<int> heights;
    index.on_append = [&](const IndexBlockInfo& block) { heights.push_back(block.height); };
    Start(index);
    // The second index resumes after the stored place, so its hook sees neither the genesis block
    // nor blocks 1 to 3.
    EXPECT_EQ(heights, (std::vector{4, 5}));
}

TEST_F(BaseIndexTest, StoresOnlyBlocksThatTheNodeWillKnowAfterACrash)
{
    chain.MineBlocks(3);
    Flush();
    RecordingIndex index{services};
    Start(index);
    EXPECT_EQ(index.StoredBestBlock(), chain.Tip()->GetBlockHash());

    // The first fork point is on the disk, the second one is not.
    const uint256 written_fork = chain.Tip()->pprev->GetBlockHash();
    // The tip is at 3 and the first fork at 2, which was flushed. The second fork is the new block
    // 3, known only in memory, so the stored place stays at block 2 until the next flush.
    Reorganise(1);
    Reorganise(1);
    Deliver();
    EXPECT_EQ(index.rewinds, 2);
    EXPECT_EQ(index.StoredBestBlock(), written_fork);
    Flush();
    EXPECT_EQ(index.StoredBestBlock(), chain.Tip()->GetBlockHash());
}

TEST_F(BaseIndexTest, AnExceptionStopsTheNodeInOrderAndTheIndexForGood)
{
    RecordingIndex index{services};
    Start(index);
    int calls = 0;
    index.on_append = [&](const IndexBlockInfo&) {
        ++calls;
        throw std::runtime_error("disk full");
    };
    const std::string failed_block = chain.Mine()->GetHash().GetHex();
    chain.Mine();
    Flush();
    // Two blocks and a flush follow, yet the hook runs once: after the exception the index takes
    // no further block, reports one error and stays at the genesis block.
    EXPECT_EQ(calls, 1);
    ASSERT_EQ(fatal_errors.size(), 1);
    EXPECT_TRUE(
        fatal_errors[0].starts_with("BlockConnected: Failed to write block " + failed_block + " to index. "));
    EXPECT_EQ(index.Summarize().best_block_height, 0);
}

TEST_F(BaseIndexTest, TellsHowToRebuildItWhenItCannotStart)
{
    std::string shown;
    const auto connection = g_ui_signals.ConnectThreadSafeMessageBox(
        [&](const bilingual_str& message, const std::string&, uint32_t) {
            shown = message.untranslated;
            return false;
        });
    RecordingIndex index{services};
    const std::string advice = " Please rebuild the index. To do so, remove the directory " +
                               QuotedPathText(IndexDirectory(services, "recording")) + " and start again.";
    index.is_damaged = true;
    EXPECT_FALSE(index.Initialize());
    EXPECT_EQ(shown, "recording: the index is damaged." + advice);
    // The flag from above is still set, but the message changes, because the best block is looked
    // up before CustomInit is asked.
    index.StoreBestBlock(uint256{"0000000000000000000000000000000000000000000000000000000000000001"});
    EXPECT_FALSE(index.Initialize());
    EXPECT_EQ(shown, "recording: best block of the index not found." + advice);
    // The handler holds a reference to a local string, so it must be gone before the test returns.
    connection.disconnect();
}

TEST_F(BaseIndexTest, StartsAnewWhenAReindexHasNotComeToItsBestBlock)
{
    RecordingIndex index{services};
    index.StoreBestBlock(uint256{"0000000000000000000000000000000000000000000000000000000000000001"});
    // The same unknown best block is no error while the block files are still being indexed: the
    // index then begins again at height 0.
    chain.chainman->m_blockman.m_blockfiles_indexed = false;
    EXPECT_TRUE(index.Initialize());
    EXPECT_EQ(index.Summarize().best_block_height, 0);
}

} // namespace
