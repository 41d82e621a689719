/*
 * Computes the compact target that a block must carry, and checks hashes and targets against it.
 * The target is derived anew for every block: MeanTarget averages the last 24 targets,
 * MeasuredTimespan measures how long those blocks took, and ComputeAveragedNextWork scales the one
 * by the other. The result is consensus, so the order of the integer operations and each rounding
 * must stay as they are.
 */
#include "consensus/proof_of_work.h"

#include "chain/block_index.h"
#include "util/checks.h"

#include <algorithm>
#include <array>

namespace {

constexpr int WINDOW_BLOCKS = 24;
constexpr int MEDIAN_BLOCKS = 11;

// Zero is refused along with negative and overflowing bits, so callers never work with a target
// that is no usable number.
std::optional<arith_uint256> DecodeTarget(uint32_t bits)
{
    bool negative, overflow;
    arith_uint256 target;
    target.DecodeCompact(bits, &negative, &overflow);
    if (negative || overflow || target == 0) return std::nullopt;
    return target;
}

uint32_t EasiestBits(const Consensus::ConsensusParams& params)
{
    return ToArith256(params.powTargetLimit).EncodeCompact();
}

// The mean target of the window that ends with `last`; nothing when one of them is no target.
std::optional<arith_uint256> MeanTarget(const CBlockIndex& last)
{
    arith_uint256 mean;
    const CBlockIndex* block = &last;
    // A running mean from the newest block back. Targets 10, 11 and 12 give 10, then 21 / 2 = 10,
    // then (20 + 12) / 3 = 10, where a plain mean would be 11. There is no null test on the walk:
    // the caller must ensure that 24 blocks exist.
    for (uint32_t n = 1; n <= WINDOW_BLOCKS; ++n, block = block->pprev) {
        const auto target = DecodeTarget(block->nBits);
        if (!target) return std::nullopt;
        // Rounded down at every step: all nodes must arrive at the same number.
        mean *= n - 1;
        mean += *target;
        mean /= arith_uint256{n};
    }
    return mean;
}

// The time that the window took, measured from median to median. Steps back in time count as none.
int64_t MeasuredTimespan(const CBlockIndex& last)
{
    // 24 medians over 11 blocks each reach back 34 blocks. Near the start of the chain fewer are
    // known, and the oldest medians are taken over what is left.
    std::array<int64_t, WINDOW_BLOCKS + MEDIAN_BLOCKS - 1> times;
    int known = 0;
    for (const CBlockIndex* block = &last; block && known < std::ssize(times); block = block->pprev) {
        times[known++] = block->GetBlockTime();
    }
    const auto median_from = [&](int newest) {
        std::array<int64_t, MEDIAN_BLOCKS> window;
        const int count = std::min(MEDIAN_BLOCKS, known - newest);
        const auto end = std::copy_n(times.begin() + newest, count, window.begin());
        std::nth_element(window.begin(), window.begin() + count / 2, end);
        // For an even count this is the later of the two middle times.
        return window[count / 2];
    };

    // Medians of 100, 90, 95 and 80, newest first, add up to 10 + 0 + 15 = 25, not to the 20
    // between the ends.
    int64_t timespan = 0;
    int64_t later = median_from(0);
    for (int i = 1; i < WINDOW_BLOCKS; ++i) {
        const int64_t earlier = median_from(i);
        if (later > 0) timespan += std::max<int64_t>(later - earlier, 0);
        later = earlier;
    }
    return timespan;
}

} // namespace

uint32_t ComputeNextWork(const CBlockIndex* parent, const CBlockHeader*,
                         const Consensus::ConsensusParams& params)
{
    return parent ? ComputeAveragedNextWork(parent, params) : EasiestBits(params);
}

uint32_t ComputeAveragedNextWork(const CBlockIndex* parent, const Consensus::ConsensusParams& params)
{
    FATAL_CHECK(parent != nullptr);
    if (params.noRetargeting) return parent->nBits;
    // The genesis block never counts.
    if (parent->nHeight < WINDOW_BLOCKS) return EasiestBits(params);
    const auto mean = MeanTarget(*parent);
    if (!mean) return EasiestBits(params);

    // 24 spacings are set against the 23 intervals between 24 blocks. That, too, is part of the rule.
    const int64_t target_timespan = WINDOW_BLOCKS * params.targetSpacing;
    // With a spacing of 60 seconds the target timespan is 1440, and the measured one is held
    // between 360 and 5760. One step thus moves the target to between a quarter and four times the
    // mean.
    const int64_t timespan = std::clamp(MeasuredTimespan(*parent), target_timespan / 4, target_timespan * 4);
    arith_uint256 target{*mean};
    // Multiplying before dividing keeps the precision that the opposite order would lose.
    target *= static_cast<uint32_t>(timespan);
    target /= arith_uint256{static_cast<uint64_t>(target_timespan)};
    if (target == 0 || target > ToArith256(params.powTargetLimit)) return EasiestBits(params);
    return target.EncodeCompact();
}

std::optional<arith_uint256> DeriveTarget(uint32_t bits, const uint256& pow_limit)
{
    const auto target = DecodeTarget(bits);
    return target && *target <= ToArith256(pow_limit) ? target : std::nullopt;
}

bool CheckProofOfWorkHash(const uint256& hash, uint32_t bits, const Consensus::ConsensusParams& params)
{
    const auto target = DeriveTarget(bits, params.powTargetLimit);
    // A hash equal to the target still passes.
    return target && ToArith256(hash) <= *target;
}

bool IsPermittedDifficultyChange(const Consensus::ConsensusParams& params, int64_t height, uint32_t old_bits,
                                 uint32_t new_bits)
{
    if (params.noRetargeting) return true;
    if (!DeriveTarget(old_bits, params.powTargetLimit) || !DeriveTarget(new_bits, params.powTargetLimit))
        return false;
    // Block 24 has a parent at height 23, too low for a full window, so up to there only the
    // easiest bits are right. From block 25 on the ancestors decide, and any valid target is let
    // through.
    return height > WINDOW_BLOCKS || new_bits == EasiestBits(params);
}
