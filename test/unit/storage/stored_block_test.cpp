/*
 * Checks that StoredBlock opens a block by file position and expected hash, and then gives out its
 * header, sizes, txids and single transactions. Blocks come from MakeBlock, and Store supplies
 * their positions.
 */
#include "storage/stored_block.h"

#include "test/unit/storage/block_storage_fixture.h"

#include <filesystem>

namespace {

using StoredBlockTest = BlockStorageTest;

TEST_F(StoredBlockTest, TransactionsComeInAnyOrderAlsoFromADeletedFile)
{
    CBlock block = MakeBlock(params->genesis.GetHash(), 1);
    CMutableTransaction witness_spend;
    witness_spend.vin.emplace_back(COutPoint{});
    // The witness makes the full and the stripped size differ, so mixing them up would show.
    witness_spend.vin[0].scriptWitness.stack = {{1, 2, 3}};
    // The header is already mined and stays as it is, so the block's hash does not change.
    block.vtx.push_back(MakeTransactionRef(witness_spend));
    Store(params->genesis);
    const FlatFilePos position = Store(block)->DataFilePos();

    const auto stored = StoredBlock::Open(*manager, position, block.GetHash());
    ASSERT_TRUE(stored);
    // An open file stays readable after its name is gone, so nothing below may need the path
    // again.
    std::filesystem::remove(manager->BlockFilePath(0));
    EXPECT_EQ(stored->Header().GetHash(), block.GetHash());
    EXPECT_EQ(stored->Size(), ComputeSerializedSize(block, WITH_WITNESS));
    EXPECT_EQ(stored->StrippedSize(), ComputeSerializedSize(block, WITHOUT_WITNESS));
    EXPECT_EQ(stored->Txids(), (std::vector{block.vtx[0]->GetHash(), block.vtx[1]->GetHash()}));
    for (const size_t index : {1, 0, 0}) EXPECT_EQ(stored->ReadTransaction(index), *block.vtx[index]);
}

TEST_F(StoredBlockTest, OnlyTheWholeBlockThatWasAskedForIsOpened)
{
    const CBlock block = MakeBlock(params->genesis.GetHash(), 1);
    const FlatFilePos position = Store(block)->DataFilePos();
    EXPECT_FALSE(StoredBlock::Open(*manager, position, params->genesis.GetHash()));
    EXPECT_FALSE(StoredBlock::Open(*manager, {1, position.nPos}, block.GetHash()));
    // The 80 bytes of the header survive and still give the right hash, but the transactions are
    // cut short.
    std::filesystem::resize_file(manager->BlockFilePath(0), position.nPos + 100);
    EXPECT_FALSE(StoredBlock::Open(*manager, position, block.GetHash()));
}

} // namespace
