/*
 * Checks the reward of a block: the halving schedule by height, the bounty drawn from the parent's
 * hash, and the cap on the total supply. GetHalvingSubsidy needs a height alone, while
 * CalculateBlockSubsidy also reads the parent through the entry, which Entry sets up. The last
 * test covers the blocks known for repeated coinbases.
 */
#include "consensus/block_subsidy.h"

#include "chain/block_index.h"

#include <gtest/gtest.h>

namespace {

Consensus::ConsensusParams Network(int32_t halving_interval, bool is_test_network)
{
    Consensus::ConsensusParams params;
    params.subsidyHalvingInterval = halving_interval;
    params.allowMinDifficultyBlocks = is_test_network;
    return params;
}

const Consensus::ConsensusParams MAIN = Network(2'100'000, false);
const Consensus::ConsensusParams REGTEST = Network(150, true);

// An entry of the height whose parent's hash ends with the digits.
struct Entry {
    Entry(int32_t height, const std::string& parent_hash_end)
        : parent_hash{*ParseUint256UserHex("1" + parent_hash_end)}
    {
        // Both pointers lead into this same object, so an Entry must not be copied or moved.
        parent.phashBlock = &parent_hash;
        entry.pprev = &parent;
        entry.nHeight = height;
    }

    uint256 parent_hash;
    CBlockIndex parent;
    CBlockIndex entry;
};

TEST(BlockSubsidy, HalvesDownToTheFloor)
{
    struct Case {
        const Consensus::ConsensusParams& params;
        int32_t height;
        CAmount subsidy;
    };
    // The halvings are (height - 1) / interval: 2,099,999 / 2,100,000 is 0, and one block later it
    // is 1. On REGTEST, 1,350 / 150 gives 9, and 5,000,000,000 / 512 is 9,765,625. After 32
    // halvings 1 is left, below the floor of 10,000,000, which takes over at 33. Height 9,751
    // means 65 halvings, more than a 64-bit shift allows.
    for (const Case& step : {Case{MAIN, 0, 5'000'000'000}, Case{MAIN, 2'100'000, 5'000'000'000},
                             Case{MAIN, 2'100'001, 2'500'000'000}, Case{REGTEST, 151, 2'500'000'000},
                             Case{REGTEST, 1'351, 9'765'625}, Case{REGTEST, 4'801, 1},
                             Case{REGTEST, 4'951, 10'000'000}, Case{REGTEST, 9'751, 10'000'000}}) {
        EXPECT_EQ(GetHalvingSubsidy(step.height, step.params), step.subsidy) << step.height;
    }
}

TEST(BlockSubsidy, TheParentsHashDrawsTheBounty)
{
    struct Case {
        const Consensus::ConsensusParams& params;
        int32_t height;
        const char* parent_hash_end;
        CAmount subsidy;
    };
    // The same hash draws nothing at 5,999 and the bounty at 6,000, and a single other digit loses
    // it. REGTEST starts at 10.
    for (const Case& step :
         {Case{MAIN, 5'999, "118300", 50 * COIN}, Case{MAIN, 6'000, "118300", 200 * COIN},
          Case{MAIN, 6'000, "128300", 50 * COIN}, Case{REGTEST, 9, "000000", 50 * COIN},
          Case{REGTEST, 10, "000000", 200 * COIN}, Case{REGTEST, 10, "000001", 50 * COIN}}) {
        const Entry block{step.height, step.parent_hash_end};
        EXPECT_EQ(CalculateBlockSubsidy(block.entry, step.params), step.subsidy)
            << step.height << ' ' << step.parent_hash_end;
    }
}

TEST(BlockSubsidy, TheSupplyCapCutsWhateverIsLeft)
{
    Consensus::ConsensusParams params = REGTEST;
    params.nZEIP3ActivationHeight = 20;
    params.nZEIP3SupplyCap = 1'000;
    // This hash draws the bounty, so the full reward is far above the cap and the remainder
    // decides: 1,000 - 970 leaves 30. Past the cap it is 0, not negative.
    Entry block{20, "000000"};
    for (const auto& [issued, subsidy] : {std::pair{970, 30}, {1'000, 0}, {2'000, 0}}) {
        block.parent.m_chain_issued = issued;
        EXPECT_EQ(CalculateBlockSubsidy(block.entry, params), subsidy) << issued;
    }
    // One block before activation the cap does not count, though the parent still has 2,000
    // issued.
    block.entry.nHeight = 19;
    EXPECT_EQ(CalculateBlockSubsidy(block.entry, params), 200 * COIN);
}

TEST(BlockSubsidy, DuplicateCoinbasesAreKnownByHeightAndHash)
{
    const uint256 hash{"00000000000a4d0a398161ffc163c503763b1f4360639393e0e4c8e300e0caec"};
    CBlockIndex entry;
    entry.phashBlock = &hash;
    entry.nHeight = 91'842;
    EXPECT_TRUE(IsDuplicateCoinbaseExceptionBlock(entry));
    EXPECT_FALSE(IsDuplicateCoinbaseUnspendableBlock(entry));
    // The hash is unchanged, so the height has to match as well.
    entry.nHeight = 91'880;
    EXPECT_FALSE(IsDuplicateCoinbaseExceptionBlock(entry));
}

} // namespace
