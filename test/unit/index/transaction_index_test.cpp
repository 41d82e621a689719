/*
 * Checks that a transaction can be looked up by its hash and comes back with the block that holds
 * it. The tests mine a transaction, wait for the index and compare the answer, also when the same
 * transaction sits in two rival blocks. Others move or cut the block files under the index, since
 * an answer depends on the bytes stored there as well as on the entry in the index.
 */
#include "index/transaction_index.h"

#include "consensus/proof_of_work.h"
#include "kernel/cs_main.h"
#include "primitives/auxpow.h"
#include "test/support/merged_mining.h"
#include "test/unit/index/index_fixture.h"

#include <fstream>

namespace {

using TransactionIndexTest = IndexTest;

TEST_F(TransactionIndexTest, FindsConfirmedTransactionsWithTheirBlocks)
{
    TxIndex index{services, {}};
    Start(index);
    const std::shared_ptr<const CBlock> first = chain.Mine();
    chain.MineBlocks(100);
    const auto spend = MakeTransactionRef(RegtestChain::Spend(*first->vtx[0], 1000));
    const std::shared_ptr<const CBlock> second = chain.Mine({spend});
    const auto expect_found = [&](const TransactionRef& tx, const CBlock& block) {
        const auto found = index.FindTx(tx->GetHash());
        ASSERT_TRUE(found);
        // The lookup goes by the hash without witness data, so the witness hash is compared to
        // show that the whole transaction was read.
        EXPECT_EQ(found->tx->GetWitnessHash(), tx->GetWitnessHash());
        EXPECT_EQ(found->block_hash, block.GetHash());
    };
    Deliver();
    expect_found(first->vtx[0], *first);
    expect_found(second->vtx[0], *second);
    expect_found(spend, *second);
    // The coinbase of the genesis block is left out of the index.
    EXPECT_FALSE(index.FindTx(chain.params->genesis.vtx[0]->GetHash()));

    // In a dropped block it is found until it is mined again.
    Reorganise(1);
    Deliver();
    // The blocks that replace the old one do not contain the spend, so nothing has overwritten its
    // entry yet.
    expect_found(spend, *second);
    const std::shared_ptr<const CBlock> third = chain.Mine({spend});
    Deliver();
    expect_found(spend, *third);
}

TEST_F(TransactionIndexTest, KnowsTheRightBlockAfterAReorganisationThatACrashUndid)
{
    const std::shared_ptr<const CBlock> first = chain.Mine();
    chain.MineBlocks(100);
    const auto spend = MakeTransactionRef(RegtestChain::Spend(*first->vtx[0], 1000));
    const CBlockIndex& fork = *chain.Tip();
    // Both blocks are at height 102 and contain the same spend. The one processed first remains
    // the tip; the rival is stored but not active.
    const std::shared_ptr<const CBlock> rival = chain.MakeBlock(fork, {spend});
    const std::shared_ptr<const CBlock> block = chain.Mine({spend});
    ASSERT_TRUE(chain.Process(rival));
    {
        TxIndex index{services, {}};
        Start(index);
        Flush();
        // The disk has the fork, if not as it stands now.
        {
            const UniqueLock lock{cs_main};
            // With the fork marked as changed, the index does not store its way back. Its stored
            // place remains on the active block although the lookup already names the rival.
            chain.chainman->m_tree.MarkDirty(fork);
        }
        // Only the index hears of this; the chain keeps its tip. The second index therefore has to
        // find its way back to the active block.
        chain.signals.BlockConnected(ChainstateRole::NORMAL, rival, chain.Find(*rival));
        Deliver();
        EXPECT_EQ(index.FindTx(spend->GetHash())->block_hash, rival->GetHash());
    }
    TxIndex index{services, {}};
    Start(index);
    EXPECT_EQ(index.FindTx(spend->GetHash())->block_hash, block->GetHash());
}

TEST_F(TransactionIndexTest, FindsTransactionsBehindAMergedMiningProof)
{
    TxIndex index{services, {}};
    Start(index);
    chain.MineBlocks(chain.params->consensus.auxpowStartHeight);
    const std::shared_ptr<CBlock> block = chain.MakeBlock(*chain.Tip());
    // The shift is done before the bitwise or, so the chain id fills the bits from 16 upwards: an
    // id of 1 gives 65,540. It is set before the proof is attached, because the proof commits to
    // the hash of this block.
    block->nVersion = chain.params->consensus.auxpowChainId << 16 | 4;
    // The work is done by the parent header, so its nonce is the one that is searched while the
    // block itself stays unchanged.
    CPureHeader& parent = AttachProof(*block);
    while (!CheckProofOfWorkHash(parent.GetHash(), block->nBits, chain.params->consensus)) ++parent.nNonce;
    ASSERT_TRUE(chain.Process(block));
    Deliver();
    // The proof lies between the header and the transactions in the block file, so the stored
    // position has to allow for its length.
    const auto found = index.FindTx(block->vtx[0]->GetHash());
    ASSERT_TRUE(found);
    EXPECT_EQ(found->block_hash, block->GetHash());
}

TEST_F(TransactionIndexTest, IsBuiltAnewWhenBlocksWereFetchedAgain)
{
    const std::vector<std::shared_ptr<const CBlock>> blocks{chain.Mine(), chain.Mine()};
    {
        TxIndex index{services, {}};
        Start(index);
        Flush();
    }
    node::BlockManager& blockman = chain.chainman->m_blockman;
    // Both bounds are taken before the blocks are written again. Read later, the end would include
    // the new copies and they would be erased too.
    const uint32_t old_start = chain.Find(*blocks[0])->nBlockFilePos;
    const uint32_t old_end = blockman.GetBlockFileInfo(0).nBlockBytes;
    for (const auto& block : blocks) {
        const UniqueLock lock{cs_main};
        CBlockIndex& entry = *chain.Find(*block);
        // The entry now points to the second copy, while the index on disk still has positions in
        // the first.
        entry.nBlockFilePos = blockman.WriteBlock(*block, entry.nHeight).nPos;
    }
    std::fstream file{blockman.BlockFilePath(0)};
    // With zeros over the old copies, an index that kept its old positions could not find the
    // transactions.
    file.seekp(old_start) << std::string(old_end - old_start, '\0');
    file.close();

    TxIndex index{services, {}};
    Start(index);
    for (const auto& block : blocks) EXPECT_TRUE(index.FindTx(block->vtx[0]->GetHash()));
}

TEST_F(TransactionIndexTest, DoesNotTakeOtherBytesForATransaction)
{
    TxIndex index{services, {}};
    Start(index);
    const uint256 txid = chain.Mine()->vtx[0]->GetHash();
    Deliver();
    const std::filesystem::path file = chain.chainman->m_blockman.BlockFilePath(0);
    // The index still has its entry, but the bytes behind it are cut off. The lookup must report
    // nothing found instead of failing, and likewise when the file is gone altogether.
    std::filesystem::resize_file(file, 300);
    EXPECT_FALSE(index.FindTx(txid));
    std::filesystem::remove(file);
    EXPECT_FALSE(index.FindTx(txid));
}

} // namespace
