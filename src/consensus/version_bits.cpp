/*
 * Works out, period by period, how far a rule change signalled through block versions has come. A
 * state holds for a whole period and follows from the state before it and the period just ended,
 * so GetStateFor walks back to a known period and replays NextState forward, storing each result
 * under the period's last block. The subclasses supply the signal test, the times and the
 * thresholds. VersionBitsCache owns the stored states and holds its mutex while they are read or
 * filled; the warning checker asks it which bits this node would set itself.
 */
#include "consensus/version_bits.h"

#include "chain/block_index.h"
#include "util/checks.h"

#include <limits>

namespace {

uint32_t MaskOfBit(int bit) { return 1U << (bit % 32); }

bool Signals(int32_t version, uint32_t mask)
{
    // Version 0x20000004 signals bit 2; plain version 4 does not, because its top three bits are
    // 000.
    const auto bits = static_cast<uint32_t>(version);
    return (bits & VERSIONBITS_TOP_MASK) == VERSIONBITS_TOP_BITS && (bits & mask) != 0;
}

// The last block of the period before the one that the next block belongs to.
const CBlockIndex* EndOfPreviousPeriod(const CBlockIndex* parent, int32_t period)
{
    // With a period of 2016, a parent at height 5000 gives 5000 - 5001 % 2016 = 4031, the end of
    // the second period. A parent that ends a period gives itself. In the first period the height
    // comes out as -1, and the callers take the missing ancestor as null.
    return parent ? parent->GetAncestor(parent->nHeight - (parent->nHeight + 1) % period) : nullptr;
}

// Reads one deployment's entry from the parameters. It keeps nothing but the position, so
// VersionBitsCache builds a new one for each call.
class VersionBitsConditionChecker : public AbstractThresholdConditionChecker
{
public:
    explicit VersionBitsConditionChecker(Consensus::DeploymentPosition position) : m_position(position) {}

protected:
    bool Condition(const CBlockIndex* block, const Consensus::ConsensusParams& params) const override
    {
        return Signals(block->nVersion, MaskOfBit(Deployment(params).bit));
    }
    int64_t BeginTime(const Consensus::ConsensusParams& params) const override
    {
        return Deployment(params).nStartTime;
    }
    int64_t EndTime(const Consensus::ConsensusParams& params) const override
    {
        return Deployment(params).nTimeout;
    }
    int32_t MinActivationHeight(const Consensus::ConsensusParams& params) const override
    {
        return Deployment(params).min_activation_height;
    }
    int32_t Period(const Consensus::ConsensusParams& params) const override
    {
        return params.minerConfirmationWindow;
    }
    int32_t Threshold(const Consensus::ConsensusParams& params) const override
    {
        return params.ruleChangeActivationThreshold;
    }

private:
    const Consensus::Bip9Deployment& Deployment(const Consensus::ConsensusParams& params) const
    {
        return params.deployments[m_position];
    }

    Consensus::DeploymentPosition m_position;
};

} // namespace

ThresholdState AbstractThresholdConditionChecker::GetStateFor(const CBlockIndex* parent,
                                                              const Consensus::ConsensusParams& params,
                                                              ThresholdCache& cache) const
{
    const int64_t start = BeginTime(params);
    // The two fixed settings bypass the periods and leave the cache untouched.
    if (start == Consensus::Bip9Deployment::ALWAYS_ACTIVE) return ThresholdState::ACTIVE;
    if (start == Consensus::Bip9Deployment::NEVER_ACTIVE) return ThresholdState::FAILED;

    // Back to a period whose state is known, then forward again.
    const int32_t period = Period(params);
    const CBlockIndex* block = EndOfPreviousPeriod(parent, period);
    std::vector<const CBlockIndex*> unknown;
    while (!cache.contains(block)) {
        // The median time does not fall along a chain, so once a period ends before the start
        // time, all earlier ones do too and the walk can stop. Null stands for the time before the
        // first full period and ends the walk at the latest.
        if (!block || block->MedianTimePast() < start) {
            cache.emplace(block, ThresholdState::DEFINED);
            break;
        }
        unknown.push_back(block);
        block = block->GetAncestor(block->nHeight - period);
    }
    ThresholdState state = cache.at(block);
    // Oldest first, since each state needs the one before it. If 4031 is known and the walk began
    // at 8063, the list holds 8063 and 6047, and 6047 is worked out first.
    for (auto next = unknown.rbegin(); next != unknown.rend(); ++next) {
        state = NextState(state, **next, params);
        cache.emplace(*next, state);
    }
    return state;
}

ThresholdState AbstractThresholdConditionChecker::NextState(ThresholdState state,
                                                            const CBlockIndex& period_end,
                                                            const Consensus::ConsensusParams& params) const
{
    switch (state) {
    case ThresholdState::DEFINED:
        // A period makes one step at most, so even a start time long past gives a full STARTED
        // period before anything can lock in.
        return period_end.MedianTimePast() >= BeginTime(params) ? ThresholdState::STARTED : state;
    case ThresholdState::STARTED:
        // The count comes before the timeout: a period that reaches the threshold locks in even if
        // it ends after the end time. As period_end is the last block of its period, the count
        // covers the whole period.
        if (GetPeriodStatistics(&period_end, params).count >= Threshold(params))
            return ThresholdState::LOCKED_IN;
        return period_end.MedianTimePast() >= EndTime(params) ? ThresholdState::FAILED : state;
    case ThresholdState::LOCKED_IN:
        // The height is that of the next period's first block. With a minimum of 4032 and a period
        // of 2016, the period ending at 2015 stays LOCKED_IN and the one ending at 4031 leads to
        // ACTIVE.
        return period_end.nHeight + 1 >= MinActivationHeight(params) ? ThresholdState::ACTIVE : state;
    case ThresholdState::ACTIVE:
    // Both are final, whatever later blocks signal.
    case ThresholdState::FAILED: break;
    }
    return state;
}

int32_t AbstractThresholdConditionChecker::GetStateSinceHeightFor(const CBlockIndex* parent,
                                                                  const Consensus::ConsensusParams& params,
                                                                  ThresholdCache& cache) const
{
    const int64_t start = BeginTime(params);
    if (start == Consensus::Bip9Deployment::ALWAYS_ACTIVE || start == Consensus::Bip9Deployment::NEVER_ACTIVE)
        return 0;
    const ThresholdState state = GetStateFor(parent, params, cache);
    if (state == ThresholdState::DEFINED) return 0;

    const int32_t period = Period(params);
    const CBlockIndex* block = EndOfPreviousPeriod(parent, period);
    // A null end of period always yields DEFINED, which has just returned.
    FATAL_CHECK(block != nullptr);
    // Each `earlier` ends a period, so GetStateFor answers for the period right after it. The walk
    // stops at the first different state or where no earlier period is left.
    while (const CBlockIndex* earlier = block->GetAncestor(block->nHeight - period)) {
        if (GetStateFor(earlier, params, cache) != state) break;
        block = earlier;
    }
    // The state began with the block after that period's end: 4032 if the period ending at 4031
    // brought it about.
    return block->nHeight + 1;
}

VersionBitsStats AbstractThresholdConditionChecker::GetPeriodStatistics(
    const CBlockIndex* block, const Consensus::ConsensusParams& params, std::vector<bool>* signalling) const
{
    VersionBitsStats stats{.period = Period(params), .threshold = Threshold(params)};
    if (!block) return stats;

    // Heights count from 0, so with a period of 2016, block 4032 is the first of its period and
    // gives 1, and block 4035 gives 4.
    stats.elapsed = 1 + block->nHeight % stats.period;
    if (signalling) signalling->assign(stats.elapsed, false);
    // The walk runs backwards while i is the block's place in the period, so `signalling` ends up
    // in chain order.
    for (int32_t i = stats.elapsed - 1; i >= 0; --i, block = block->pprev) {
        if (!Condition(block, params)) continue;
        ++stats.count;
        if (signalling) (*signalling)[i] = true;
    }
    // The blocks that did not signal must not exceed those the threshold can spare. With 2016 and
    // 1815 that is 201: after 300 blocks with 100 signals, 200 are missing and lock-in is still
    // possible.
    stats.possible = stats.period - stats.threshold >= stats.elapsed - stats.count;
    return stats;
}

ThresholdState VersionBitsCache::DeploymentState(const CBlockIndex* parent,
                                                 const Consensus::ConsensusParams& params,
                                                 Consensus::DeploymentPosition position)
{
    const UniqueLock lock{m_mutex};
    return VersionBitsConditionChecker{position}.GetStateFor(parent, params, m_caches[position]);
}

int32_t VersionBitsCache::DeploymentStateSince(const CBlockIndex* parent,
                                               const Consensus::ConsensusParams& params,
                                               Consensus::DeploymentPosition position)
{
    const UniqueLock lock{m_mutex};
    return VersionBitsConditionChecker{position}.GetStateSinceHeightFor(parent, params, m_caches[position]);
}

VersionBitsStats VersionBitsCache::DeploymentStatistics(const CBlockIndex* block,
                                                        const Consensus::ConsensusParams& params,
                                                        Consensus::DeploymentPosition position,
                                                        std::vector<bool>* signalling)
{
    // Counting touches no cache, so no lock is needed.
    return VersionBitsConditionChecker{position}.GetPeriodStatistics(block, params, signalling);
}

uint32_t VersionBitsCache::BitMask(const Consensus::ConsensusParams& params,
                                   Consensus::DeploymentPosition position)
{
    return MaskOfBit(params.deployments[position].bit);
}

int32_t VersionBitsCache::NextBlockVersion(const CBlockIndex* parent,
                                           const Consensus::ConsensusParams& params)
{
    const UniqueLock lock{m_mutex};
    uint32_t version = VERSIONBITS_TOP_BITS;
    // Only the positions listed here are ever signalled in new blocks. The checker is called
    // directly because DeploymentState would take the mutex a second time.
    for (const auto position : {Consensus::DEPLOYMENT_TESTDUMMY, Consensus::DEPLOYMENT_TAPROOT}) {
        const ThresholdState state =
            VersionBitsConditionChecker{position}.GetStateFor(parent, params, m_caches[position]);
        if (state == ThresholdState::STARTED || state == ThresholdState::LOCKED_IN)
            version |= BitMask(params, position);
    }
    return static_cast<int32_t>(version);
}

void VersionBitsCache::Reset()
{
    const UniqueLock lock{m_mutex};
    // The keys are bare pointers to block index entries. The caches must be emptied before those
    // entries are destroyed, or a new entry at an old address would inherit a wrong state.
    for (ThresholdCache& cache : m_caches) cache.clear();
}

bool WarningBitsConditionChecker::Condition(const CBlockIndex* block,
                                            const Consensus::ConsensusParams& params) const
{
    const uint32_t mask = MaskOfBit(m_bit);
    // A bit counts as unknown if the block sets it where this node, building on the same parent,
    // would not. The cheap tests come first, since NextBlockVersion locks the other cache's mutex;
    // the caller must not already hold it.
    return block->nHeight >= params.minBip9WarningHeight && Signals(block->nVersion, mask) &&
           (m_known.NextBlockVersion(block->pprev, params) & mask) == 0;
}

int64_t WarningBitsConditionChecker::EndTime(const Consensus::ConsensusParams&) const
{
    // An unknown bit has no timeout, so it can wait in STARTED without end but never reach FAILED.
    return std::numeric_limits<int64_t>::max();
}

int32_t WarningBitsConditionChecker::Period(const Consensus::ConsensusParams& params) const
{
    return params.minerConfirmationWindow;
}

int32_t WarningBitsConditionChecker::Threshold(const Consensus::ConsensusParams& params) const
{
    return params.ruleChangeActivationThreshold;
}
