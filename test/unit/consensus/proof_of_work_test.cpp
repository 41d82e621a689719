/*
 * Checks how the next block's target is computed from a chain of block indexes, and how hashes and
 * claimed changes of difficulty are judged. MakeChain supplies the blocks, and ScaledBits gives
 * the result expected when all of them carry the same target. The rules in MainRules set the
 * easiest target and one block a minute, so a window of 24 blocks should take 1,440 seconds.
 */
#include "consensus/proof_of_work.h"

#include "chain/block_index.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

constexpr uint32_t EASIEST_BITS = 0x1d00ffff;
constexpr uint32_t SOME_BITS = 0x1b0404cb;

Consensus::ConsensusParams MainRules()
{
    Consensus::ConsensusParams params;
    params.powTargetLimit = uint256{"00000000ffffffffffffffffffffffffffffffffffffffffffffffffffffffff"};
    params.targetSpacing = 60;
    return params;
}

// A chain up to and including `height`, whose blocks all carry the same bits.
std::vector<CBlockIndex> MakeChain(int height, int64_t spacing, uint32_t bits)
{
    // The vector gets its full size at once because the blocks point at each other; growing it
    // later would leave those pointers dangling.
    std::vector<CBlockIndex> chain(height + 1);
    for (int i = 0; i <= height; ++i) {
        chain[i].nHeight = i;
        chain[i].pprev = i > 0 ? &chain[i - 1] : nullptr;
        chain[i].nTime = static_cast<uint32_t>(1'800'000'000 + i * spacing);
        chain[i].nBits = bits;
    }
    return chain;
}

uint32_t ScaledBits(uint32_t bits, uint32_t factor, uint32_t divisor)
{
    arith_uint256 target;
    target.DecodeCompact(bits);
    // Multiplying before dividing keeps the remainder from being lost early. Compact form then
    // cuts the result to its leading digits.
    target *= factor;
    return (target / arith_uint256{divisor}).EncodeCompact();
}

} // namespace

TEST(ProofOfWork, NextTargetFollowsTheTimeOfTheLastBlocks)
{
    // Time is measured between two median times 23 blocks apart, so even a punctual chain gives 23
    // * 60 = 1,380 of 1,440 seconds. The measured time is held between a quarter and four times
    // the 1,440. 0x04923456 has the sign bit set, and 0x01010000 decodes to a target of 1, which
    // division turns into zero; both fall back to the easiest target.
    struct {
        const char* what;
        int height;
        int64_t spacing;
        uint32_t bits;
        uint32_t expected;
    } const cases[]{
        {"before the window is full", 23, 60, SOME_BITS, EASIEST_BITS},
        // The median time of block 1 is its own, that of block 24 the time of block 19.
        {"first full window", 24, 60, SOME_BITS, ScaledBits(SOME_BITS, 18 * 60, 1'440)},
        {"on time", 100, 60, SOME_BITS, ScaledBits(SOME_BITS, 1'380, 1'440)},
        {"time stands still", 100, 0, SOME_BITS, ScaledBits(SOME_BITS, 1, 4)},
        {"very slow", 100, 10'000, SOME_BITS, ScaledBits(SOME_BITS, 4, 1)},
        {"slow at the limit", 100, 10'000, EASIEST_BITS, EASIEST_BITS},
        {"no target at all", 100, 60, 0, EASIEST_BITS},
        {"negative target", 100, 60, 0x04923456, EASIEST_BITS},
        {"target too small to be divided", 100, 0, 0x01010000, EASIEST_BITS},
    };
    for (const auto& test : cases) {
        const auto chain = MakeChain(test.height, test.spacing, test.bits);
        EXPECT_EQ(ComputeNextWork(&chain.back(), nullptr, MainRules()), test.expected) << test.what;
    }
    EXPECT_EQ(ComputeNextWork(nullptr, nullptr, MainRules()), EASIEST_BITS);
}

// The expected bits were computed apart from this code, with whole numbers of any size.
TEST(ProofOfWork, MeanTargetIsRoundedDownAtEveryStep)
{
    auto chain = MakeChain(60, 0, SOME_BITS);
    for (int i = 0; i <= 60; ++i) {
        chain[i].nBits = 0x1b000000 + 0x10000 + i * 977;
        // Times step back at every seventh block, so medians matter. Those of blocks 37 and 60 lie
        // 2,112 and 3,494 seconds after the start, 1,382 apart. The mean of the 24 mantissas is
        // 112,920.5, and 112,920.5 * 1,382 / 1,440 is 108,372 rounded down, or 0x01a754.
        chain[i].nTime = 1'800'000'000 + i * 61 + (i % 7) * 40;
    }
    EXPECT_EQ(ComputeNextWork(&chain.back(), nullptr, MainRules()), 0x1b01a754);
}

TEST(ProofOfWork, RegtestNeverRetargets)
{
    Consensus::ConsensusParams params{MainRules()};
    params.noRetargeting = true;
    const auto chain = MakeChain(50, 0, 0x207fffff);
    // The last bits are returned unchanged, although they lie above the limit in the rules and the
    // blocks took no time.
    EXPECT_EQ(ComputeNextWork(&chain.back(), nullptr, params), 0x207fffff);
    EXPECT_TRUE(IsPermittedDifficultyChange(params, 5, 0, 0));
}

TEST(ProofOfWork, HashesMustMeetAValidTarget)
{
    // Exactly what the easiest bits decode to. A hash equal to the target passes, one more fails.
    const uint256 target{"00000000ffff0000000000000000000000000000000000000000000000000000"};
    const uint256 above{"00000000ffff0000000000000000000000000000000000000000000000000001"};
    EXPECT_TRUE(CheckProofOfWorkHash(target, EASIEST_BITS, MainRules()));
    EXPECT_FALSE(CheckProofOfWorkHash(above, EASIEST_BITS, MainRules()));
    // Zero is the lowest hash there is, so the bits must be what is refused: above the limit,
    // zero, negative and overflowing.
    for (const uint32_t bits : {0x1d01ffffU, 0U, 0x1d800001U, 0xff123456U}) {
        EXPECT_FALSE(CheckProofOfWorkHash(uint256{}, bits, MainRules())) << bits;
    }
}

TEST(ProofOfWork, EarlyHeadersKeepTheEasiestTarget)
{
    const auto params = MainRules();
    EXPECT_TRUE(IsPermittedDifficultyChange(params, 24, EASIEST_BITS, EASIEST_BITS));
    EXPECT_FALSE(IsPermittedDifficultyChange(params, 24, EASIEST_BITS, SOME_BITS));
    // Block 25 is the first with a full window behind it. A single step may then be large: this
    // target is about 16,000 times smaller.
    EXPECT_TRUE(IsPermittedDifficultyChange(params, 25, EASIEST_BITS, SOME_BITS));
    EXPECT_FALSE(IsPermittedDifficultyChange(params, 25, 0xff123456, SOME_BITS));
}
