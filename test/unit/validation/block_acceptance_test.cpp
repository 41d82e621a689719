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
        state = {};
        chain.chainman->AcceptBlock(block, state, nullptr, requested, nullptr, &is_new, true);
        return state.GetRejectReason();
    }

    RegtestChain chain;
    BlockValidationState state;
    bool is_new{false};
};

void ChangeCoinbase(CBlock& block, const std::function<void(CMutableTransaction&)>& change)
{
    CMutableTransaction coinbase{*block.vtx[0]};
    change(coinbase);
    block.vtx[0] = MakeTransactionRef(std::move(coinbase));
}

TEST_F(BlockAcceptanceTest, ABlockMustFitItsPlace)
{
    chain.MineBlocks(16);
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
    const auto announce = [&](const CBlockHeader& header) {
        EXPECT_TRUE(chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state));
        return chain.Find(CBlock{header});
    };
    const CBlockIndex* const next = announce(*chain.MakeBlock(*announce(*refused)));
    EXPECT_EQ(chain.chainman->m_tree.BestHeader(), next);
    EXPECT_EQ(Accept(refused), "bad-txns-nonfinal");
    EXPECT_EQ(chain.chainman->m_tree.BestHeader(), chain.Tip());
    EXPECT_FALSE(next->IsValid(BLOCK_VALID_TREE));
}

// A reindex judges the first block like any other.
TEST(GenesisBlock, HasNoParentWhoseTimeCouldCount)
{
    RegtestOptions network;
    network.buriedHeights[Consensus::BuriedDeployment::CSV] = 0;
    const RegtestChain chain{{.network = network}};
    const UniqueLock lock{cs_main};
    BlockValidationState state;
    EXPECT_TRUE(ContextualCheckBlock(chain.params->genesis, state, *chain.chainman, nullptr));
}

TEST_F(BlockAcceptanceTest, ASpoiltProofSaysNothingAboutTheBlock)
{
    chain.MineBlocks(149);
    const auto block = chain.MakeBlock(*chain.Tip());
    block->nVersion = 4 | CPureHeader::VERSION_AUXPOW | chain.params->consensus.auxpowChainId << 16;
    CPureHeader& parent = AttachProof(*block);
    while (!CheckProofOfWorkHash(parent.GetHash(), block->nBits, chain.params->consensus)) ++parent.nNonce;
    const CBlockHeader header = *block;
    ASSERT_TRUE(chain.chainman->ProcessNewBlockHeaders({&header, 1}, true, state));

    const auto copy = std::make_shared<CBlock>(*block);
    copy->auxpow = std::make_shared<CAuxPow>(*block->auxpow);
    copy->auxpow->parentBlock.hashMerkleRoot = {};
    EXPECT_EQ(Accept(copy), "high-hash");
    EXPECT_TRUE(chain.Process(block));
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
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
    spend.vin[0].scriptWitness.stack = {{1}};
    copy->vtx[1] = MakeTransactionRef(std::move(spend));
    EXPECT_TRUE(chain.Process(copy));
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
}

TEST_F(BlockAcceptanceTest, NothingIsStoredBeforeTheBlockFilesAreRead)
{
    const auto block = chain.MakeBlock(*chain.Tip());
    chain.chainman->m_blockman.m_blockfiles_indexed = false;
    EXPECT_EQ(Accept(block), "The block files are being indexed");
    chain.chainman->m_blockman.m_blockfiles_indexed = true;
    EXPECT_EQ(Accept(block), "");
}

TEST_F(BlockAcceptanceTest, UnsolicitedBlocksAreStoredWhenTheyMaySoonBeOfUse)
{
    CBlockIndex* genesis = chain.Tip();
    chain.MineBlocks(2);
    const auto side = chain.MakeBlock(*genesis);
    EXPECT_EQ(Accept(side, /*requested=*/false), "");
    EXPECT_FALSE(is_new);
    Accept(side);
    EXPECT_TRUE(is_new);

    // Headers that lead 289 blocks ahead.
    std::shared_ptr<const CBlock> one_less, ahead;
    const CBlockIndex* parent = chain.Tip();
    SetMockTime(GetMockableTimeSeconds() + 300 * 600);
    for (int i = 0; i < 289; ++i) {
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
        TestBlockValidity(state, chain.ActiveChainstate(), block, tip, /*check_pow=*/false,
                          /*check_merkle_root=*/false);
        return state.ToString();
    };
    const auto block = chain.MakeBlock(*tip);
    EXPECT_EQ(test(*block), "Valid");
    ChangeCoinbase(*block, [](auto& coinbase) { ++coinbase.vout[0].nValue; });
    EXPECT_EQ(test(*block), "bad-cb-amount, coinbase pays too much (actual=5000000001 vs limit=5000000000)");
    EXPECT_EQ(chain.Find(*block), nullptr);
    EXPECT_EQ(chain.Tip(), tip);
    const UniqueLock lock{cs_main};
    EXPECT_EQ(chain.ActiveChainstate().CoinsTip().CachedCoinCount(), 0);
}

} // namespace
