/*
 * Checks how a soft fork deployment moves from state to state as blocks signal for it, and what
 * versions and statistics follow from that. Rules gives one deployment on bit 5 with periods of 10
 * blocks and a threshold of 8, while Chain links block indexes that signal or stay silent. A state
 * is asked for through the parent of a block, so the tip of a full period yields the state of the
 * next period.
 */
#include "consensus/version_bits.h"

#include "chain/block_index.h"

#include <gtest/gtest.h>

#include <deque>
#include <vector>

namespace {

constexpr int PERIOD = 10;
constexpr int THRESHOLD = 8;
constexpr int32_t SIGNAL = 0x20000000 | 1 << 5;

Consensus::ConsensusParams Rules(int64_t start, int64_t timeout, int32_t min_activation_height = 0)
{
    Consensus::ConsensusParams params;
    params.minerConfirmationWindow = PERIOD;
    params.ruleChangeActivationThreshold = THRESHOLD;
    params.deployments[Consensus::DEPLOYMENT_TAPROOT] = {5, start, timeout, min_activation_height};
    return params;
}

// The time of a block is its height times 100.
class Chain
{
public:
    // Adds a period with this many signalling blocks.
    void AddPeriod(int signalling, int32_t version = SIGNAL)
    {
        for (int i = 0; i < PERIOD; ++i) {
            CBlockIndex block;
            block.nHeight = static_cast<int32_t>(m_blocks.size());
            block.nTime = 100 * block.nHeight;
            block.nVersion = i < signalling ? version : 0x20000000;
            // The deque matters here: adding at its end leaves existing elements in place, while a
            // vector could move them and leave pprev dangling.
            block.pprev = m_blocks.empty() ? nullptr : &m_blocks.back();
            m_blocks.push_back(block);
        }
    }
    const CBlockIndex* At(int height) const { return &m_blocks[height]; }
    const CBlockIndex* Tip() const { return m_blocks.empty() ? nullptr : &m_blocks.back(); }

private:
    std::deque<CBlockIndex> m_blocks;
};

ThresholdState StateAfter(const Chain& chain, const Consensus::ConsensusParams& params)
{
    // A new cache for each call makes the state come from the chain alone, not from an earlier
    // answer.
    return VersionBitsCache{}.DeploymentState(chain.Tip(), params, Consensus::DEPLOYMENT_TAPROOT);
}

} // namespace

TEST(VersionBits, DeploymentsWalkThroughTheirStates)
{
    constexpr int64_t never = Consensus::Bip9Deployment::NO_TIMEOUT;
    using enum ThresholdState;
    struct {
        const char* what;
        Consensus::ConsensusParams params;
        std::vector<int> signalling; // for each period
        std::vector<ThresholdState> states;
    } const cases[]{
        {"activates", Rules(0, never), {0, 7, 8, 0, 0}, {STARTED, STARTED, LOCKED_IN, ACTIVE, ACTIVE}},
        {"starts late", Rules(2'000, never), {9, 9, 9, 9}, {DEFINED, DEFINED, STARTED, LOCKED_IN}},
        {"times out", Rules(0, 2'000), {0, 0, 0, 9, 9}, {STARTED, STARTED, FAILED, FAILED, FAILED}},
        {"locks in at the last moment", Rules(0, 2'000), {0, 0, 8, 0}, {STARTED, STARTED, LOCKED_IN, ACTIVE}},
        {"waits for its height",
         Rules(0, never, 45),
         {0, 8, 0, 0, 0},
         {STARTED, LOCKED_IN, LOCKED_IN, LOCKED_IN, ACTIVE}},
        {"always active", Rules(-1, never), {0}, {ACTIVE}},
        {"never active", Rules(-2, never), {9}, {FAILED}},
    };
    for (const auto& test : cases) {
        Chain chain;
        for (size_t i = 0; i < test.signalling.size(); ++i) {
            chain.AddPeriod(test.signalling[i]);
            EXPECT_EQ(StateAfter(chain, test.params), test.states[i]) << test.what << ", period " << i;
        }
    }
}

TEST(VersionBits, AStateHoldsForAWholePeriod)
{
    Chain chain;
    for (const int signalling : {0, 8, 0, 0}) chain.AddPeriod(signalling);
    const auto params = Rules(0, Consensus::Bip9Deployment::NO_TIMEOUT);
    VersionBitsCache cache;
    // The argument is the parent, so the answer is for the block at parent + 1.
    const auto state = [&](int parent) {
        return cache.DeploymentState(chain.At(parent), params, Consensus::DEPLOYMENT_TAPROOT);
    };
    const auto since = [&](int parent) {
        return cache.DeploymentStateSince(chain.At(parent), params, Consensus::DEPLOYMENT_TAPROOT);
    };
    // Parent 8 asks about block 9, still in the first period; parent 9 asks about block 10, the
    // first of the second.
    EXPECT_EQ(state(PERIOD - 2), ThresholdState::DEFINED);
    EXPECT_EQ(state(PERIOD - 1), ThresholdState::STARTED);
    EXPECT_EQ(state(28), ThresholdState::LOCKED_IN);
    EXPECT_EQ(state(29), ThresholdState::ACTIVE);
    EXPECT_EQ(since(5), 0);
    EXPECT_EQ(since(28), 20);
    // Block 40 opens a new period, but the state has been ACTIVE since block 30, and that is the
    // height returned.
    EXPECT_EQ(since(39), 30);
}

TEST(VersionBits, NewBlocksSignalWhatIsUnderWay)
{
    Chain chain;
    const auto params = Rules(0, Consensus::Bip9Deployment::NO_TIMEOUT);
    VersionBitsCache cache;
    EXPECT_EQ(cache.NextBlockVersion(nullptr, params), 0x20000000);
    // The deployment is STARTED after the first period, LOCKED_IN after the second and ACTIVE
    // after the third. The bit is set in the first two states and dropped once the rule is active.
    for (const int32_t version : {SIGNAL, SIGNAL, 0x20000000}) {
        chain.AddPeriod(8);
        EXPECT_EQ(cache.NextBlockVersion(chain.Tip(), params), version);
    }
}

TEST(VersionBits, OnlyTheRightTopBitsCount)
{
    Chain chain;
    // The top three bits are 011 here instead of 001, so bit 5 does not count as a signal even
    // though it is set.
    chain.AddPeriod(9, 0x60000000 | 1 << 5);
    chain.AddPeriod(3);
    const auto params = Rules(0, Consensus::Bip9Deployment::NO_TIMEOUT);
    const auto count_at = [&](int height) {
        return VersionBitsCache::DeploymentStatistics(chain.At(height), params,
                                                      Consensus::DEPLOYMENT_TAPROOT);
    };
    EXPECT_EQ(count_at(9).count, 0);
    std::vector<bool> signalling;
    const VersionBitsStats stats{VersionBitsCache::DeploymentStatistics(
        chain.At(14), params, Consensus::DEPLOYMENT_TAPROOT, &signalling)};
    EXPECT_EQ(stats.elapsed, 5);
    EXPECT_EQ(stats.count, 3);
    EXPECT_TRUE(stats.possible);
    // At most 10 - 8 = 2 blocks of a period may stay silent. Blocks 13 and 14 use that up, and
    // block 15 is the third.
    EXPECT_FALSE(count_at(15).possible);
    EXPECT_EQ(signalling, (std::vector<bool>{true, true, true, false, false}));
}

TEST(VersionBits, UnknownBitsAreNoticed)
{
    auto params = Rules(0, Consensus::Bip9Deployment::NO_TIMEOUT);
    params.minBip9WarningHeight = PERIOD;
    Chain chain;
    VersionBitsCache known;
    const auto state_of_bit = [&](int bit) {
        // A cache per call keeps the states of one bit from being taken for those of another.
        ThresholdCache cache;
        return WarningBitsConditionChecker{known, bit}.GetStateFor(chain.Tip(), params, cache);
    };
    constexpr int32_t unknown_and_known = 0x20000000 | 1 << 5 | 1 << 9;
    chain.AddPeriod(0);
    chain.AddPeriod(9, unknown_and_known);
    EXPECT_EQ(state_of_bit(9), ThresholdState::LOCKED_IN);
    // Blocks 10 to 18 carry both bits, enough for the threshold of 8. The known deployment has
    // started by then, so bit 5 is expected in them and does not count as unknown.
    EXPECT_EQ(state_of_bit(5), ThresholdState::STARTED);
}
