/*
 * Checks how the block manager writes block and undo files and how the index agrees with them.
 * Tests store blocks, then flip, cut, rename or delete files behind the manager's back and see
 * what can still be read. A record begins 8 bytes before the position that the index keeps, hence
 * positions such as {0, 8}. Two tests fill the disk with a FullDisk object that lasts for a scope,
 * and the errors they expect gather in fatal_errors.
 */
#include "primitives/auxpow.h"
#include "serialize/streams.h"
#include "system/files.h"
#include "test/support/full_disk.h"
#include "test/support/merged_mining.h"
#include "test/unit/storage/block_storage_fixture.h"

#include <gmock/gmock.h>

#include <fstream>

using testing::ElementsAre;
using testing::HasSubstr;

namespace {

class BlockFilesTest : public BlockStorageTest
{
protected:
    // One that is written on another thread.
    std::shared_ptr<const CBlock> MakeLargeBlock()
    {
        CBlock block = MakeBlock(params->genesis.GetHash(), 1);
        CMutableTransaction large;
        // The script of 100'000 one-byte opcodes is what makes the block large.
        large.vin.emplace_back(COutPoint{}, CScript(100'000, OP_1));
        block.vtx.push_back(MakeTransactionRef(std::move(large)));
        return std::make_shared<const CBlock>(std::move(block));
    }
    CBlock MakeMergedMinedBlock()
    {
        CBlock block = MakeBlock(params->genesis.GetHash(), 1);
        // The version is set before the proof is attached, because the block's hash covers it and
        // the proof commits to that hash. The work is then sought on the parent: its nonce goes up
        // until its hash meets the bits of the block itself.
        block.nVersion = 4 | CPureHeader::VERSION_AUXPOW | params->consensus.auxpowChainId << 16;
        CPureHeader& parent = AttachProof(block);
        while (!CheckProofOfWorkHash(parent.GetHash(), block.nBits, params->consensus)) ++parent.nNonce;
        return block;
    }
};

void FlipByte(const std::filesystem::path& path, uint64_t offset)
{
    std::fstream file{path, std::ios::in | std::ios::out | std::ios::binary};
    file.seekg(offset);
    const char byte = file.get();
    // A file stream needs a seek between reading and writing, and reading one byte has moved the
    // position on. Under an XOR key the flipped bit is the same one in the plain data.
    file.seekp(offset);
    file.put(byte ^ 1);
}

TEST_F(BlockFilesTest, BlocksReadBackFromUnderTheirKey)
{
    const CBlock& genesis = params->genesis;
    const CBlockIndex* entry = Store(genesis);
    EXPECT_EQ(entry->DataFilePos(), (FlatFilePos{0, 8}));

    const std::string key = ReadWholeFile(BlockFile("xor.dat")).second;
    const std::string stored = ReadWholeFile(BlockFile("blk00000.dat")).second;
    ASSERT_EQ(key.size(), 8);
    // The key is applied from the start of the file, so its first four bytes cover the message
    // start.
    for (int i = 0; i < 4; ++i) EXPECT_EQ(uint8_t(stored[i] ^ key[i]), params->messageStart[i]);

    CBlock read;
    ASSERT_TRUE(manager->ReadBlock(read, *entry));
    EXPECT_EQ(read.GetHash(), genesis.GetHash());
    EXPECT_EQ(read.vtx[0]->GetHash(), genesis.vtx[0]->GetHash());

    std::vector<unsigned char> raw, expected;
    ASSERT_TRUE(manager->ReadRawBlock(raw, entry->DataFilePos()));
    ByteVectorWriter{expected, 0} << WithParams(WITH_WITNESS, genesis);
    EXPECT_EQ(raw, expected);

    // Seven leaves no room for the 8 bytes that precede a block.
    EXPECT_FALSE(manager->ReadRawBlock(raw, {0, 7}));
    EXPECT_FALSE(manager->ReadRawBlock(raw, {0, 9})); // no message start there
    EXPECT_FALSE(manager->ReadBlock(read, FlatFilePos{1, 8}));
    // The nonce is the last four of the header's 80 bytes, from 76 on.
    FlipByte(BlockFile("blk00000.dat"), 8 + 76); // the nonce: the work is gone
    EXPECT_FALSE(manager->ReadBlock(read, *entry));
}

TEST_F(BlockFilesTest, AStoredKeyStays)
{
    const auto error_with = [this](const node::BlockManagerOptions& options) -> std::string {
        try {
            Open(options);
        } catch (const std::runtime_error& error) {
            return error.what();
        }
        return "";
    };
    node::BlockManagerOptions options = Options();
    options.blocks_xor = false;
    EXPECT_THAT(error_with(options),
                HasSubstr("The blocksdir XOR-key can not be disabled when a random key was"));

    // Block files that were copied without it are no empty ones.
    Open();
    Store(params->genesis);
    // The block file holds a block under the key that is now gone. A new random key would make it
    // unreadable, so the start is refused.
    std::filesystem::remove(BlockFile("xor.dat"));
    EXPECT_THAT(error_with(Options()), HasSubstr("xor.dat' is missing"));

    // Files that were written without a key stay readable.
    std::filesystem::remove_all(directory.Path() / "blocks");
    std::filesystem::create_directory(directory.Path() / "blocks");
    // The temporary stream creates the file and closes it at once, so it exists but holds nothing,
    // unlike the one above.
    std::ofstream{BlockFile("blk00000.dat")};
    Open();
    EXPECT_EQ(ReadWholeFile(BlockFile("xor.dat")).second, std::string(8, '\0'));
}

TEST_F(BlockFilesTest, UndoDataIsCheckedWhenItIsRead)
{
    const CBlockIndex* genesis = Store(params->genesis);
    CBlockIndex* entry = Store(MakeBlock(genesis->GetBlockHash(), 1));
    CBlockUndo undo;
    undo.transactions.resize(1);
    undo.transactions[0].spent_coins.emplace_back(CTxOut{5, CScript{} << OP_1}, 7, true);
    BlockValidationState state;
    ASSERT_TRUE(manager->WriteBlockUndo(undo, state, *entry));
    const FlatFilePos position = entry->UndoFilePos();
    EXPECT_EQ(position, (FlatFilePos{0, 8}));
    // The entry already has its undo data, so this call reports success and writes nothing. The
    // coin read back below shows it.
    ASSERT_TRUE(manager->WriteBlockUndo({}, state, *entry)); // once is enough

    CBlockUndo read;
    ASSERT_TRUE(manager->ReadBlockUndo(read, *entry));
    const UnspentCoin& coin = read.transactions.at(0).spent_coins.at(0);
    EXPECT_EQ(coin.out, undo.transactions[0].spent_coins[0].out);
    EXPECT_EQ(coin.nHeight, 7);
    EXPECT_TRUE(coin.IsFromCoinbase());

    FlipByte(BlockFile("rev00000.dat"), position.nPos + 1);
    EXPECT_FALSE(manager->ReadBlockUndo(read, *entry));
}

TEST_F(BlockFilesTest, AFullDiskIsFatalAndNothingCountsAsStored)
{
    CBlockIndex* genesis = Store(params->genesis);
    CBlockIndex* entry = Store(MakeBlock(genesis->GetBlockHash(), 1));
    {
        const FullDisk full_disk{10};
        BlockValidationState state;
        EXPECT_FALSE(manager->WriteBlockUndo({}, state, *entry));
        EXPECT_TRUE(state.IsError());
        // The position stays null. If it were set, the retry below would take the undo data for
        // stored and skip it.
        EXPECT_TRUE(entry->UndoFilePos().IsNull());
        EXPECT_TRUE(manager->WriteBlock(params->genesis, 0).IsNull());
    }
    EXPECT_THAT(fatal_errors, ElementsAre("Failed to write undo data.", "Failed to write block."));

    // There is room again.
    BlockValidationState state;
    EXPECT_TRUE(manager->WriteBlockUndo({}, state, *entry));
    EXPECT_FALSE(manager->WriteBlock(params->genesis, 0).IsNull());
}

TEST_F(BlockFilesTest, ReadersWaitForLargeBlocksThatAreBeingWritten)
{
    const auto block = MakeLargeBlock();
    for (int i = 0; i < 4; ++i) {
        std::vector<unsigned char> raw;
        // StartWritingBlock gives the position before the other thread is done, so the read has to
        // wait for the write.
        ASSERT_TRUE(manager->ReadRawBlock(raw, manager->StartWritingBlock(block, 1)));
        EXPECT_EQ(raw.size(), ComputeSerializedSize(*block, WITH_WITNESS));
    }
}

TEST_F(BlockFilesTest, TheIndexNeverSpeaksOfALargeBlockThatWasNotWritten)
{
    Store(params->genesis);
    {
        const FullDisk full_disk{1'000};
        // The position comes back although the write fails. Writing the index has to learn of that
        // and refuse, and it still refuses once there is room, because the block is lost.
        EXPECT_FALSE(manager->StartWritingBlock(MakeLargeBlock(), 1).IsNull());
        EXPECT_FALSE(manager->WriteDirtyBlockIndex());
    }
    EXPECT_THAT(fatal_errors, ElementsAre("Failed to write block."));
    EXPECT_FALSE(manager->WriteDirtyBlockIndex());
}

TEST_F(BlockFilesTest, TheIndexOnlySpeaksOfWhatIsOnTheDisk)
{
    node::BlockManagerOptions options = Options();
    options.fast_prune = true;
    Open(options);
    CBlockIndex* genesis = Store(params->genesis);
    CBlockIndex* entry = Store(MakeBlock(genesis->GetBlockHash(), 1));
    // Copies are written until one lands in the next file, which leaves file 0 behind.
    while (manager->WriteBlock(params->genesis, 2).nFile == 0) {
    }
    ASSERT_TRUE(manager->WriteDirtyBlockIndex());

    // Blocks have gone ahead to the next file.
    BlockValidationState state;
    // Undo data goes to the file with the number of its block's file, here 0, so the index has to
    // sync that one and not only the current one.
    ASSERT_TRUE(manager->WriteBlockUndo({}, state, *entry));
    std::filesystem::rename(BlockFile("rev00000.dat"), BlockFile("kept"));
    std::filesystem::create_symlink("/dev/full", BlockFile("rev00000.dat")); // cannot be synced
    EXPECT_FALSE(manager->WriteDirtyBlockIndex());
    std::filesystem::rename(BlockFile("kept"), BlockFile("rev00000.dat"));
    EXPECT_FALSE(manager->WriteDirtyBlockIndex()); // nobody knows what was lost
}

TEST_F(BlockFilesTest, AHeaderIsWholeOrNotThere)
{
    const CBlock block = MakeMergedMinedBlock();
    const CPureHeader& parent = block.auxpow->parentBlock;
    const CBlockIndex* merged = Store(block);
    const CBlockIndex* plain = Store(params->genesis);

    CBlockHeader header;
    ASSERT_TRUE(manager->LoadBlockHeader(header, *merged));
    EXPECT_EQ(header.auxpow->parentBlock.GetHash(), parent.GetHash());

    // What remains is 8 bytes before the block, 80 of header and 60 of the proof. The plain header
    // below is still built, although its block was cut off too, since it has no proof to fetch
    // from the file.
    std::filesystem::resize_file(BlockFile("blk00000.dat"), 8 + 80 + 60); // inside the proof
    EXPECT_FALSE(manager->LoadBlockHeader(header, *merged));
    EXPECT_EQ(manager->BuildHeader(*plain)->GetHash(), params->genesis.GetHash());
    // What was stored lately is still at hand.
    EXPECT_EQ(manager->BuildHeader(*merged)->auxpow->parentBlock.GetHash(), parent.GetHash());
}

TEST_F(BlockFilesTest, PruningKeepsTheProofsOfHeaders)
{
    const CBlock block = MakeMergedMinedBlock();
    Store(params->genesis);
    Store(block);
    // A file that cannot be opened for a moment waits for the next time.
    std::filesystem::rename(BlockFile("blk00000.dat"), BlockFile("away"));
    EXPECT_TRUE(manager->PruneFiles({0}));
    std::filesystem::rename(BlockFile("away"), BlockFile("blk00000.dat"));
    ASSERT_TRUE(manager->PruneFiles({0}));
    EXPECT_FALSE(std::filesystem::exists(BlockFile("blk00000.dat")));
    CBlock read;
    EXPECT_TRUE(manager->ReadBlock(read, manager->WriteBlock(params->genesis, 0))); // into a new file

    Open(); // nothing is at hand from before
    ASSERT_TRUE(manager->LoadBlockIndexDB({}));
    // The block file is gone and the manager is new, so the proof can only come from what pruning
    // set aside on disk.
    const std::optional<CBlockHeader> header = manager->BuildHeader(*manager->m_tree.Find(block.GetHash()));
    ASSERT_TRUE(header);
    EXPECT_EQ(header->auxpow->parentBlock.GetHash(), block.auxpow->parentBlock.GetHash());
}

TEST_F(BlockFilesTest, FullFilesAreLeftAndCutToTheirContents)
{
    node::BlockManagerOptions options = Options();
    options.fast_prune = true;
    Open(options);
    const uint32_t record = 8 + ComputeSerializedSize(params->genesis, WITH_WITNESS);
    // A file has to stay below 65'536 bytes. With records of 300 bytes, for example, 65'535 / 300
    // gives 218, and the next record goes to file 1.
    const uint32_t fitting = (65'536 - 1) / record;
    for (uint32_t i = 0; i < fitting; ++i) {
        ASSERT_EQ(manager->WriteBlock(params->genesis, 0), (FlatFilePos{0, i * record + 8}));
    }
    EXPECT_EQ(manager->WriteBlock(params->genesis, 0), (FlatFilePos{1, 8}));
    EXPECT_TRUE(manager->FlushChangedFiles());
    // The file that was left is cut to its records, while the current one keeps the space reserved
    // ahead, 16'384 bytes.
    EXPECT_EQ(std::filesystem::file_size(BlockFile("blk00000.dat")), fitting * record);
    EXPECT_EQ(std::filesystem::file_size(BlockFile("blk00001.dat")), 16'384);
    EXPECT_EQ(manager->GetBlockFileInfo(0).nBlockCount, fitting);
    EXPECT_THROW(manager->GetBlockFileInfo(2), std::out_of_range);
}

} // namespace
