/*
 * Checks which blocks the node takes in and what a refusal leaves behind in the block index.
 * Accept stores a block without connecting it and leaves its findings in the shared state and
 * is_new, while Process goes all the way to the tip. The merged mining tests use blocks whose work
 * was done on a parent block instead, whose coinbase commits to the hash of the block that it
 * proves. ChangeCoinbase spoils a block in a chosen way; where the proof or the merkle root
 * matters, Solve must follow it.
 */
#include "consensus/limits.h"
#include "consensus/proof_of_work.h"
#include "kernel/cs_main.h"
#include "test/support/merged_mining.h"
#include "test/support/regtest_chain.h"
#include "util/clock.h"

#include <gmock/gmock.h>

#include <functional>

using enum BlockValidationResult;

namespace {

class BlockAcceptanceTest : public testing::Test
{
protected:
    // The reason of a refusal, or nothing.
    std::string Accept(const std::shared_ptr<const CBlock>& block, bool requested = true)
    {
        const UniqueLock lock{cs_main};
        // The state is shared by all calls in a test, and an earlier refusal must not show in this
        // one.
        state = {};
        chain.chainman->AcceptBlock(block, state, nullptr, requested, nullptr, &is_new, true);
        // An empty reason does not prove that the block was stored: one that was not requested may
        // be dropped without any. That is what is_new tells.
        return state.GetRejectReason();
    }

    // On the tip, without a proof yet.
    std::shared_ptr<CBlock> MakeMergedBlock()
    {
        const auto block = chain.MakeBlock(*chain.Tip());
        // The chain ID takes the bits from 16 upwards, and the flag announces that a proof comes
        // with the header.
        block->nVersion = 4 | CPureHeader::VERSION_AUXPOW | chain.params->consensus.auxpowChainId << 16;
        return block;
    }

    void Work(const CBlock& proven, CPureHeader& parent) const
    {
        // The parent's hash is measured against the target of the block that it proves, not
        // against one of its own.
        const Consensus::ConsensusParams& params = chain.params->consensus;
        while (!CheckProofOfWorkHash(parent.GetHash(), proven.nBits, params)) ++parent.nNonce;
    }

    RegtestChain chain;
    BlockValidationState state;
    bool is_new{false};
};

void ChangeCoinbase(CBlock& block, const std::function<void(CMutableTransaction&)>& change)
{
    // A finished transaction cannot be changed, so a copy is altered and put in its place. The
    // header still holds the old merkle root afterwards.
    CMutableTransaction coinbase{*block.vtx[0]};
    change(coinbase);
    block.vtx[0] = MakeTransactionRef(std::move(coinbase));
}

TEST_F(BlockAcceptanceTest, ABlockMustFitItsPlace)
{
    chain.MineBlocks(16);
    // The next block has height 17. The second case claims height 16, and in the third a lock time
    // of 17 is over only from height 18 on, with a sequence of 0 to make it count.
    const struct {
        std::function<void(CMutableTransaction&)> change;
        std::string reason;
        bool marks_the_block;
    } cases[]{
        {[](auto&) {}, "", false},
        {[](auto& coinbase) { coinbase.vin[0].scriptSig = ScriptFromParts(16, 1); }, "bad-cb-height", true},
        {[](auto& coinbase) { coinbase.vin[0].nSequence = 0, coinbase.nLockTime = 17; }, "bad-txns-nonfinal",
         true},
        // Other data may go with the same header.
        {[](auto& coinbase) { coinbase.vin[0].scriptWitness.stack = {{0}}; }, "unexpected-witness", false},
    };
    for (const auto& one : cases) {
        const auto block = chain.MakeBlock(*chain.Tip());
        ChangeCoinbase(*block, one.change);
        chain.Solve(*block);
        EXPECT_EQ(Accept(block), one.reason);
        EXPECT_EQ(is_new, one.reason.empty());
        EXPECT_EQ((chain.Find(*block)->nStatus & BLOCK_FAILED_VALID) != 0, one.marks_the_block) << one.reason;
        EXPECT_EQ((chain.Find(*block)->nStatus & BLOCK_HAVE_DATA) != 0, one.reason.empty()) << one.reason;
    }
}

TEST_F(BlockAcceptanceTest, ARefusedBlockBarsTheHeadersThatFollowIt)
{
    const auto refused = chain.MakeBlock(*chain.Tip());
    ChangeCoinbase(*refused, [](auto& coinbase) { coinbase.vin[0].nSequence = 0, coinbase.nLockTime = 17; });
    chain.Solve(*refused);
    // Gives the header alone, which passes because the fault lies in the coinbase.
    const auto announce = [&](const CBlockHeader& header) {
        EXPECT_TRUE(chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state));
        return chain.Find(CBlock{header});
    };
    const CBlockIndex* const next = announce(*chain.MakeBlock(*announce(*refused)));
    EXPECT_EQ(chain.chainman->m_tree.BestHeader(), next);
    EXPECT_EQ(Accept(refused), "bad-txns-nonfinal");
    // The refusal takes the following header down as well, so the best header falls back to the
    // tip.
    EXPECT_EQ(chain.chainman->m_tree.BestHeader(), chain.Tip());
    EXPECT_FALSE(next->IsValid(BLOCK_VALID_TREE));
}

// A reindex judges the first block like any other.
TEST(GenesisBlock, HasNoParentWhoseTimeCouldCount)
{
    RegtestOptions network;
    // With CSV active from the start, lock times are compared with the median time of the parent.
    // The first block has none, hence the nullptr below.
    network.buriedHeights[Consensus::BuriedDeployment::CSV] = 0;
    const RegtestChain chain{{.network = network}};
    const UniqueLock lock{cs_main};
    BlockValidationState state;
    EXPECT_TRUE(ContextualCheckBlock(chain.params->genesis, state, *chain.chainman, nullptr));
}

TEST_F(BlockAcceptanceTest, ASpoiltProofSaysNothingAboutTheBlock)
{
    // The next height is 150, from where on merged mining counts in these tests.
    chain.MineBlocks(149);
    const auto block = MakeMergedBlock();
    Work(*block, AttachProof(*block));
    const CBlockHeader header = *block;
    ASSERT_TRUE(chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state));

    const auto copy = std::make_shared<CBlock>(*block);
    // Copying a block copies the pointer to its proof, so without a proof of its own the copy
    // would spoil the original too.
    copy->auxpow = std::make_shared<CAuxPow>(*block->auxpow);
    copy->auxpow->parentBlock.hashMerkleRoot = {};
    EXPECT_EQ(Accept(copy), "high-hash");

    // Sound, but for the missing header before the root.
    CMutableTransaction coinbase{*block->auxpow->parentCoinbase};
    CScript& script = coinbase.vin[0].scriptSig;
    // Cuts the header off the front of the script, along with the one byte before it.
    script.erase(script.begin(), script.begin() + 1 + MERGED_MINING_HEADER.size());
    copy->auxpow->parentCoinbase = MakeTransactionRef(coinbase);
    // The coinbase is the parent's sole transaction, so its hash is the merkle root. The new root
    // changes the parent's hash, and the work has to be done again.
    copy->auxpow->parentBlock.hashMerkleRoot = copy->auxpow->parentCoinbase->GetHash();
    Work(*copy, copy->auxpow->parentBlock);
    EXPECT_EQ(Accept(copy), "unmarked-auxpow");
    // The block's hash does not cover the proof, so both bad copies bore the same hash as this
    // block. Neither may have marked it as failed.
    EXPECT_TRUE(chain.Process(block));
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
}

TEST_F(BlockAcceptanceTest, OneProofOfWorkMakesOneBlock)
{
    // A plain block that could prove another one, on the tip or on the block that it proves.
    const auto make_plain = [&](const CBlock& proven, int32_t version, const CBlock* parent) {
        const auto plain = chain.MakeBlock(*chain.Tip());
        // A plain block on top of the proven one stands two above the tip, and its coinbase must
        // name that height.
        const int height = chain.Tip()->nHeight + (parent ? 2 : 1);
        if (parent) plain->hashPrevBlock = parent->GetHash();
        plain->nVersion = version;
        ChangeCoinbase(*plain, [&](auto& coinbase) {
            // The height comes first, as the rules for blocks demand, and the commitment after it.
            // So one coinbase can serve both a block of this chain and a proof.
            coinbase.vin[0].scriptSig =
                CScript{}.AppendNumber(height).AppendScript(CommitmentTo(proven.GetHash()));
        });
        chain.Solve(*plain);
        return plain;
    };
    const auto prove = [](CBlock& proven, const CBlock& plain) {
        auto proof = std::make_unique<CAuxPow>();
        proof->parentCoinbase = plain.vtx[0];
        // Takes over just the header. It is solved already, so no further work is needed.
        proof->parentBlock = plain;
        proven.AttachAuxPow(std::move(proof));
    };
    constexpr int32_t USUAL_VERSION = 0x20000000;
    const int32_t our_version = 4 | chain.params->consensus.auxpowChainId << 16;

    chain.MineBlocks(148);
    EXPECT_TRUE(chain.Process(make_plain(CBlock{}, USUAL_VERSION, nullptr))); // nothing can be proven yet
    EXPECT_EQ(chain.Tip()->nHeight, 149);
    // The same kind of block passed at height 149. From 150 on its work could be used twice, once
    // for itself and once for the block it commits to.
    EXPECT_EQ(Accept(make_plain(CBlock{}, USUAL_VERSION, nullptr)), "bad-cb-merged-mining");
    // With our own chain ID in its version it is let in, since such a block is no good as a proof,
    // as the next case shows.
    EXPECT_EQ(Accept(make_plain(CBlock{}, our_version, nullptr)), "");

    const auto proven = MakeMergedBlock();
    prove(*proven, *make_plain(*proven, our_version, proven.get()));
    EXPECT_EQ(Accept(proven), "high-hash");
    const auto plain = make_plain(*proven, USUAL_VERSION, proven.get());
    prove(*proven, *plain);
    EXPECT_EQ(Accept(proven), "");
    // The work has just made one block and must not make a second, so the plain block fails for
    // good.
    EXPECT_EQ(Accept(plain), "bad-cb-merged-mining");
    EXPECT_TRUE(chain.Find(*plain)->nStatus & BLOCK_FAILED_VALID);
}

// The merkle root leaves witnesses out: a copy may have some that would make the inputs invalid.
TEST_F(BlockAcceptanceTest, AStoredBlockIsNotReplacedByACopyOfIt)
{
    const CTransaction funding = *chain.Mine()->vtx[0];
    chain.MineBlocks(COINBASE_MATURITY);
    CMutableTransaction spend = RegtestChain::Spend(funding, 0);
    const auto block = chain.MakeBlock(*chain.Tip(), {MakeTransactionRef(spend)});
    EXPECT_EQ(Accept(block), "");

    const auto copy = std::make_shared<CBlock>(*block);
    // A witness does not change the transaction's ID, so the copy keeps the merkle root and the
    // block hash.
    spend.vin[0].scriptWitness.stack = {{1}};
    copy->vtx[1] = MakeTransactionRef(std::move(spend));
    // Nothing is wrong in the end because the stored block is the one connected; the copy's data
    // is left aside.
    EXPECT_TRUE(chain.Process(copy));
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
}

TEST_F(BlockAcceptanceTest, NothingIsStoredBeforeTheBlockFilesAreRead)
{
    const auto block = chain.MakeBlock(*chain.Tip());
    chain.chainman->m_blockman.m_blockfiles_indexed = false;
    EXPECT_EQ(Accept(block), "The block files are being indexed");
    // The refusal was about the node's condition, so the same block must still be welcome later.
    chain.chainman->m_blockman.m_blockfiles_indexed = true;
    EXPECT_EQ(Accept(block), "");
}

TEST_F(BlockAcceptanceTest, UnsolicitedBlocksAreStoredWhenTheyMaySoonBeOfUse)
{
    CBlockIndex* genesis = chain.Tip();
    chain.MineBlocks(2);
    const auto side = chain.MakeBlock(*genesis);
    // At height 1 it has less work than the tip at height 2, so it is dropped without complaint.
    // When it is asked for, it is stored.
    EXPECT_EQ(Accept(side, /*requested=*/false), "");
    EXPECT_FALSE(is_new);
    Accept(side);
    EXPECT_TRUE(is_new);

    // Headers that lead 289 blocks ahead.
    std::shared_ptr<const CBlock> one_less, ahead;
    const CBlockIndex* parent = chain.Tip();
    // Moves the clock on by 180,000 seconds, so that the times of the many headers to come do not
    // lie too far in the future.
    SetMockTime(GetMockableTimeSeconds() + 300 * 600);
    for (int i = 0; i < 289; ++i) {
        // When the loop ends, one block is 289 above the tip and the other 288. The second is the
        // farthest that is stored without a request.
        one_less = std::move(ahead);
        ahead = chain.MakeBlock(*parent);
        const CBlockHeader header = *ahead;
        chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state, &parent);
    }
    Accept(ahead, /*requested=*/false);
    EXPECT_FALSE(is_new);
    Accept(one_less, /*requested=*/false);
    EXPECT_TRUE(is_new);
}

TEST_F(BlockAcceptanceTest, ATemplateIsTestedWithoutATrace)
{
    CBlockIndex* tip = chain.Tip();
    const auto test = [&](CBlock& block) {
        const UniqueLock lock{cs_main};
        state = {};
        // A template has neither a proof nor a final merkle root, so both checks are off. The
        // coinbase can then be changed below without solving the block again.
        TestBlockValidity(state, chain.ActiveChainstate(), block, tip, /*check_pow=*/false,
                          /*check_merkle_root=*/false);
        return state.ToString();
    };
    const auto block = chain.MakeBlock(*tip);
    EXPECT_EQ(test(*block), "Valid");
    ChangeCoinbase(*block, [](auto& coinbase) { ++coinbase.vout[0].nValue; });
    EXPECT_EQ(test(*block), "bad-cb-amount, coinbase pays too much (actual=5000000001 vs limit=5000000000)");
    // Neither an index entry, nor a new tip, nor coins in the cache may remain from a test.
    EXPECT_EQ(chain.Find(*block), nullptr);
    EXPECT_EQ(chain.Tip(), tip);
    const UniqueLock lock{cs_main};
    EXPECT_EQ(chain.ActiveChainstate().CoinsTip().CachedCoinCount(), 0);
}

} // namespace
