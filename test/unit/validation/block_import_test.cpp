/*
 * Feeds files of blocks to a node and checks what it takes from them, both when a user imports a
 * file and when the node rebuilds its data from its own. Append writes a block as such files hold
 * it: the network's start bytes, the size, then the block. For a rebuild, the file has to lie in
 * the blocks directory under the node's own file name before Open is called. The height reached
 * shows how many blocks were found and connected.
 */
#include "validation/block_import.h"

#include "kernel/cs_main.h"
#include "serialize/streams.h"
#include "test/support/regtest_blocks.h"
#include "test/support/stored_chain.h"
#include "test/support/temporary_directory.h"
#include "util/clock.h"
#include "util/paths.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>

#include <sys/stat.h>

using Rebuild = StoredChain::Rebuild;

namespace {

const std::vector<CBlock>& Blocks()
{
    // Built once and shared by the tests. The index equals the height, with the genesis block at
    // 0.
    static const std::vector<CBlock> blocks = MakeRegtestChain(6);
    return blocks;
}

class BlockImport : public testing::Test
{
protected:
    // The clock stands at the time of the last block, so that none of them comes from the future.
    // Zero gives back the real time afterwards.
    BlockImport() { SetMockTime(Blocks().back().GetBlockTime()); }
    ~BlockImport() override { SetMockTime(0); }

    static void Append(AutoFile& file, const CBlock& block)
    {
        // The size has to count the witnesses, because the block is written with them.
        file << StoredChain::Regtest().messageStart
             << static_cast<uint32_t>(GetSerializedSize(block, WITH_WITNESS))
             << WithParams(WITH_WITNESS, block);
    }
    // A file with these blocks, by height, and things that are no blocks.
    std::filesystem::path WriteFile(const std::vector<int>& heights)
    {
        const std::filesystem::path path = directory.Path() / "import.dat";
        AutoFile file{OpenFileAtPath(path, "wb")};
        const MessageStartChars start = StoredChain::Regtest().messageStart;
        // Half a start mark, a stray number, a size one byte below the 80 of a header, and a huge
        // one. The reader must get past each of them and still find the first block.
        file << start[0] << start[0] << uint64_t{7} << start << uint32_t{79} << start << uint32_t{32'000'001};
        for (const int height : heights) {
            Append(file, Blocks()[height]);
            // After each block comes an entry with a proper start and enough bytes for a header,
            // but no block inside.
            file << start << uint32_t{90};
            file.write(std::vector<unsigned char>(90, 0xFF));
        }
        return path;
    }

    TemporaryDirectory directory;
    StoredChain chain{directory.Path() / "node"};
};

} // namespace

TEST_F(BlockImport, BlocksAreFoundBetweenOtherThings)
{
    chain.Open();
    // The first file does not exist, which must not keep the second from being read.
    ImportBlocks(*chain.chainman,
                 std::vector{directory.Path() / "missing", WriteFile({0, 1, 2, 3, 4, 5, 6})});
    EXPECT_EQ(chain.Height(), 6);
    EXPECT_FALSE(chain.chainman->m_blockman.m_importing);
}

TEST_F(BlockImport, OnlyAReindexWaitsForParents)
{
    chain.Open();
    const std::filesystem::path file = WriteFile({2, 1, 6, 0, 4, 5, 3});
    // Block 2 comes before its parent and is dropped. Block 1 connects, and the others all need
    // block 2, so the chain ends at height 1.
    ImportBlocks(*chain.chainman, std::vector{file});
    EXPECT_EQ(chain.Height(), 1);

    // The same blocks in the same order, as the node's own.
    chain.Close();
    std::filesystem::remove_all(chain.directory);
    std::filesystem::create_directories(chain.directory / "blocks");
    std::filesystem::copy_file(file, chain.directory / "blocks" / "blk00000.dat");
    std::ofstream{chain.directory / "blocks" / "xor.dat"} << std::string(8, '\0');
    chain.Open(Rebuild::EVERYTHING);
    EXPECT_EQ(chain.Height(), 6);
}

TEST_F(BlockImport, ASpoiltCopyDoesNotTakeTheBlocksPlace)
{
    chain.Open();
    const auto block = std::make_shared<const CBlock>(Blocks()[1]);
    CBlock copy = *block;
    // Block 1's header with block 2's transactions: the hash is that of the real block, but the
    // merkle root does not match.
    copy.vtx = Blocks()[2].vtx;
    const std::filesystem::path path = directory.Path() / "spoilt.dat";
    {
        AutoFile file{OpenFileAtPath(path, "wb")};
        Append(file, copy);
    }
    // A peer brings the block itself before the import goes on.
    chain.notifications.header_tip_changed = [&] {
        // Runs while the import is at work, after it has brought in the header and before it deals
        // with the data. So the real block is already stored when the spoilt one is judged.
        const UniqueLock lock{cs_main};
        BlockValidationState state;
        EXPECT_TRUE(chain.chainman->AcceptBlock(block, state, nullptr, true, nullptr, nullptr, true));
    };
    ImportBlocks(*chain.chainman, std::vector{path});
    EXPECT_EQ(chain.Height(), 1);
    EXPECT_TRUE(chain.notifications.fatal_errors.empty());
}

// Other threads read large blocks, and blocks with many transactions before they are connected.
TEST_F(BlockImport, LargeBlocksKeepTheirOrder)
{
    constexpr int OUTPUTS = 3'000;
    constexpr int LARGE_BLOCKS = 6;
    const std::filesystem::path path = directory.Path() / "large.dat";
    int height;
    {
        // The inner scope closes the file, so that all is written before the import reads it.
        RegtestChain source;
        AutoFile file{OpenFileAtPath(path, "wb")};
        const auto mine = [&](const std::vector<TransactionRef>& transactions) {
            const std::shared_ptr<const CBlock> block = source.Mine(transactions);
            Append(file, *block);
            return block;
        };
        std::vector<TransactionRef> coinbases;
        // Makes 105 blocks. The first split comes at height 106, when the sixth reward has just
        // reached the 100 blocks it needs, so all six can be spent one after the other.
        for (int i = 0; i < 99 + LARGE_BLOCKS; ++i) coinbases.push_back(mine({})->vtx[0]);
        for (int i = 0; i < LARGE_BLOCKS; ++i) {
            CMutableTransaction split = RegtestChain::Spend(*coinbases[i], 0);
            split.vout.assign(OUTPUTS, {1'000, AnyoneCanSpendScript()});
            std::vector<TransactionRef> transactions{MakeTransactionRef(split)};
            for (uint32_t output = 0; output < 60; ++output) {
                // All of these spend the split that stands before them in the same block, so its
                // transactions cannot be judged without regard to their order.
                transactions.push_back(MakeTransactionRef(RegtestChain::Spend(*transactions[0], 0, output)));
            }
            mine(transactions);
        }
        height = source.Tip()->nHeight;
    }
    chain.Open();
    ImportBlocks(*chain.chainman, std::vector{path});
    EXPECT_EQ(chain.Height(), height);
    // Both kinds of rebuild go over the blocks that the import stored, and must reach the same
    // height.
    for (const Rebuild rebuild : {Rebuild::EVERYTHING, Rebuild::COINS}) {
        chain.Open(rebuild);
        EXPECT_EQ(chain.Height(), height);
    }
}

// Until the block is known below which scripts count as valid, a reindex would check them all.
TEST_F(BlockImport, AReindexChecksNoScriptsThatAreAssumedValid)
{
    std::vector<CBlock> blocks = MakeRegtestChain(100);
    // Has no scriptSig, so block 101 fails if its scripts are run. The reward it spends is from
    // height 1 and just old enough.
    CMutableTransaction unsigned_payment;
    unsigned_payment.vin.emplace_back(COutPoint{blocks[1].vtx[0]->GetHash(), 0});
    unsigned_payment.vout.emplace_back(COIN, AnyoneCanSpendScript());
    blocks.push_back(MakeRegtestBlock(blocks.back(), 101, {MakeTransactionRef(unsigned_payment)}));
    for (int height = 102; height <= 104; ++height) {
        blocks.push_back(MakeRegtestBlock(blocks.back(), height));
    }
    SetMockTime(blocks.back().GetBlockTime());

    ChainParams params = StoredChain::Regtest();
    // Block 101 lies below this one, so its scripts count as valid.
    params.consensus.defaultAssumeValid = blocks[102].GetHash();
    params.consensus.targetSpacing = 15 * 24 * 60 * 60; // one block above it is enough
    StoredChain assuming{directory.Path() / "assuming", params};
    std::filesystem::create_directories(assuming.directory / "blocks");
    {
        AutoFile file{OpenFileAtPath(assuming.directory / "blocks" / "blk00000.dat", "wb")};
        for (const CBlock& block : blocks) Append(file, block);
    }
    assuming.Open(Rebuild::EVERYTHING);
    // The chain gets this far only if the missing signature at height 101 goes unnoticed.
    EXPECT_EQ(assuming.Height(), 104);
}

TEST_F(BlockImport, AReindexKeepsTheBlocksThatFollowAnInvalidOne)
{
    std::vector<CBlock> blocks = MakeRegtestChain(3);
    CMutableTransaction early_payment; // of a coin that is too young
    early_payment.vin.emplace_back(COutPoint{blocks[1].vtx[0]->GetHash(), 0});
    early_payment.vout.emplace_back(COIN, AnyoneCanSpendScript());
    // Height 4 is three blocks after the coin, where 100 are needed, so the chain must end at
    // height 3.
    blocks.push_back(MakeRegtestBlock(blocks.back(), 4, {MakeTransactionRef(early_payment)}));
    for (int height = 5; height <= 6; ++height) blocks.push_back(MakeRegtestBlock(blocks.back(), height));
    std::filesystem::create_directories(chain.directory / "blocks");
    {
        AutoFile file{OpenFileAtPath(chain.directory / "blocks" / "blk00000.dat", "wb")};
        for (const CBlock& block : blocks) Append(file, block);
    }
    // The second round is a plain start, which must find the same in what the first one saved.
    for (const Rebuild rebuild : {Rebuild::EVERYTHING, Rebuild::NOTHING}) {
        chain.Open(rebuild);
        EXPECT_EQ(chain.Height(), 3);
        const UniqueLock lock{cs_main};
        const CBlockIndex* const last = chain.chainman->m_tree.Find(blocks.back().GetHash());
        ASSERT_TRUE(last);
        EXPECT_FALSE(last->IsValid());
        // The last block is marked as invalid, yet the place of its data is still known.
        EXPECT_FALSE(last->DataFilePos().IsNull());
    }
}

TEST_F(BlockImport, AReindexThatCannotReadAFileGoesOnFromThereLater)
{
    constexpr int HEIGHT = 50;
    const std::vector<CBlock> blocks = MakeRegtestChain(HEIGHT);
    SetMockTime(blocks.back().GetBlockTime());
    chain.Open();
    for (const CBlock& block : blocks) chain.Process(block);
    chain.Close();
    // A socket exists and cannot be opened, not even by root.
    const std::filesystem::path blocked = chain.directory / "blocks" / "blk00001.dat";
    ASSERT_EQ(mknod(blocked.c_str(), S_IFSOCK | 0600, 0), 0);
    chain.Open(Rebuild::EVERYTHING);
    EXPECT_EQ(chain.notifications.fatal_errors.size(), 1U);
    // The flag stays unset, and this is how the next start knows that there are files left to
    // read.
    EXPECT_FALSE(chain.chainman->m_blockman.m_blockfiles_indexed);
    const int reached = chain.Height();
    EXPECT_GT(reached, 0);

    chain.Close();
    std::filesystem::remove(blocked);
    // Cleared so that the first entry below is the first tip of the new start.
    chain.notifications.tip_heights.clear();
    chain.Open();
    EXPECT_TRUE(chain.chainman->m_blockman.m_blockfiles_indexed);
    // The node goes on from the height it had reached instead of starting again at the genesis
    // block.
    EXPECT_EQ(chain.notifications.tip_heights.front(), reached);
    EXPECT_EQ(chain.Height(), HEIGHT);
}

TEST_F(BlockImport, AnUnreadableGenesisBlockIsReported)
{
    chain.Open();
    chain.Close();
    // The block index still points into this file, but the bytes are gone when the coins are to be
    // rebuilt from it.
    std::filesystem::resize_file(chain.directory / "blocks" / "blk00000.dat", 0);
    chain.Open(Rebuild::COINS);
    // There is no tip at all, not even the genesis block.
    EXPECT_EQ(chain.Height(), -1);
    EXPECT_FALSE(chain.notifications.fatal_errors.empty());
}
