#include "consensus/proof_of_work.h"
#include "primitives/auxpow.h"
#include "test/support/merged_mining.h"
#include "test/support/regtest_chain.h"
#include "util/clock.h"

#include <gmock/gmock.h>

#include <functional>

using enum BlockValidationResult;

namespace {

class HeaderAcceptanceTest : public testing::Test
{
protected:
    HeaderAcceptanceTest() { chain.MineBlocks(12); }

    std::string Offer(const std::vector<CBlockHeader>& headers, const CBlockIndex** last = nullptr,
                      bool min_pow_checked = true)
    {
        state = {};
        chain.chainman->ProcessNewBlockHeaders(headers, min_pow_checked, state, last);
        return state.GetRejectReason();
    }

    RegtestChain chain;
    BlockValidationState state;
};

TEST_F(HeaderAcceptanceTest, AHeaderMustFitItsParent)
{
    const int64_t now = GetMockableTimeSeconds();
    const struct {
        std::function<void(CBlock&)> change;
        std::string reason;
        BlockValidationResult result;
    } cases[]{
        {[&](CBlock& block) { block.nTime = now + 7'200; }, "", BLOCK_RESULT_UNSET},
        {[&](CBlock& block) { block.nTime = now + 7'201; }, "time-too-new", BLOCK_TIME_FUTURE},
        {[&](CBlock& block) { block.nTime = chain.Tip()->MedianTimePast(); }, "time-too-old",
         BLOCK_INVALID_HEADER},
        {[](CBlock& block) { --block.nBits; }, "bad-diffbits", BLOCK_INVALID_HEADER},
        {[](CBlock& block) { block.nVersion = 1; }, "bad-version(0x00000001)", BLOCK_INVALID_HEADER},
        {[](CBlock& block) { block.nVersion = 3; }, "bad-version(0x00000003)", BLOCK_INVALID_HEADER},
        {[](CBlock& block) { block.hashPrevBlock = uint256{}; }, "prev-blk-not-found", BLOCK_MISSING_PREV},
    };
    for (const auto& one : cases) {
        const auto block = chain.MakeBlock(*chain.Tip());
        one.change(*block);
        chain.Solve(*block);
        EXPECT_EQ(Offer({*block}), one.reason);
        EXPECT_EQ(state.GetResult(), one.result) << one.reason;
        EXPECT_EQ(chain.Find(*block) != nullptr, one.reason.empty());
    }
}

TEST_F(HeaderAcceptanceTest, WorkIsProvedByTheHeaderOrFromTheStartHeightByAnotherChain)
{
    const auto unsolved = chain.MakeBlock(*chain.Tip());
    unsolved->nBits = 0x1d00ffff;
    EXPECT_EQ(Offer({*unsolved}), "high-hash");
    EXPECT_EQ(Offer({*chain.MakeBlock(*chain.Tip())}, nullptr, /*min_pow_checked=*/false),
              "too-little-chainwork");

    const auto merged = [&] {
        const auto block = chain.MakeBlock(*chain.Tip());
        block->nVersion = 4 | CPureHeader::VERSION_AUXPOW | chain.params->consensus.auxpowChainId << 16;
        CPureHeader& parent = AttachProof(*block);
        while (!CheckProofOfWorkHash(parent.GetHash(), block->nBits, chain.params->consensus))
            ++parent.nNonce;
        return block;
    };
    chain.MineBlocks(148 - chain.Tip()->nHeight);
    EXPECT_EQ(Offer({*merged()}), "early-auxpow-block");
    chain.Mine();
    const auto block = merged();
    EXPECT_TRUE(chain.Process(block));
    EXPECT_EQ(chain.Tip()->GetBlockHash(), block->GetHash());
}

TEST_F(HeaderAcceptanceTest, ABatchEndsAtItsFirstFault)
{
    const auto good = chain.MakeBlock(*chain.Tip());
    const auto bad = chain.MakeBlock(*chain.Tip());
    --bad->nBits;
    chain.Solve(*bad);
    const auto never_seen = chain.MakeBlock(*chain.Tip());
    const CBlockIndex* last = nullptr;
    EXPECT_EQ(Offer({*good, *bad, *never_seen}, &last), "bad-diffbits");
    EXPECT_EQ(last, chain.Find(*good));
    EXPECT_EQ(chain.Find(*never_seen), nullptr);
    EXPECT_EQ(chain.chainman->m_tree.BestHeader(), last);
    EXPECT_EQ(Offer({*good}), "");
}

} // namespace
