#pragma once

#include "consensus/params.h"
#include "util/locks.h"

#include <array>
#include <cstdint>
#include <map>
#include <vector>

class CBlockIndex;

// A version signals only when its top three bits are 001.
inline constexpr uint32_t VERSIONBITS_TOP_MASK = 0xE0000000;
inline constexpr uint32_t VERSIONBITS_TOP_BITS = 0x20000000;
inline constexpr int VERSIONBITS_BIT_COUNT = 29;

// BIP9.
enum class ThresholdState {
    DEFINED = 0,
    STARTED = 1,
    LOCKED_IN = 2,
    ACTIVE = 3,
    FAILED = 4,
};

// The state of the period that follows a block; the key is the last block of a period, or none.
using ThresholdCache = std::map<const CBlockIndex*, ThresholdState>;

struct VersionBitsStats {
    int32_t period{0};
    int32_t threshold{0};
    int32_t elapsed{0}; // blocks of the current period so far
    int32_t count{0};   // those among them that signal
    bool possible{false};
};

// The BIP9 state machine over conditions that a subclass names.
class AbstractThresholdConditionChecker
{
public:
    virtual ~AbstractThresholdConditionChecker() = default;

    // All three speak of the block after `parent`, which may be none.
    ThresholdState GetStateFor(const CBlockIndex* parent, const Consensus::ConsensusParams& params,
                               ThresholdCache& cache) const;
    int32_t GetStateSinceHeightFor(const CBlockIndex* parent, const Consensus::ConsensusParams& params,
                                   ThresholdCache& cache) const;
    // Counts up to and including `block`. `signalling` gets one entry for each of the period's blocks so far.
    VersionBitsStats GetPeriodStatistics(const CBlockIndex* block, const Consensus::ConsensusParams& params,
                                         std::vector<bool>* signalling = nullptr) const;

protected:
    virtual bool Condition(const CBlockIndex* block, const Consensus::ConsensusParams& params) const = 0;
    virtual int64_t BeginTime(const Consensus::ConsensusParams& params) const = 0;
    virtual int64_t EndTime(const Consensus::ConsensusParams& params) const = 0;
    virtual int32_t MinActivationHeight(const Consensus::ConsensusParams&) const { return 0; }
    virtual int32_t Period(const Consensus::ConsensusParams& params) const = 0;
    virtual int32_t Threshold(const Consensus::ConsensusParams& params) const = 0;

private:
    // The state after the period that ends with this block.
    ThresholdState NextState(ThresholdState state, const CBlockIndex& period_end,
                             const Consensus::ConsensusParams& params) const;
};

// Remembers the states of the known deployments. Any thread may call.
class VersionBitsCache
{
public:
    ThresholdState DeploymentState(const CBlockIndex* parent, const Consensus::ConsensusParams& params,
                                   Consensus::DeploymentPosition position);
    int32_t DeploymentStateSince(const CBlockIndex* parent, const Consensus::ConsensusParams& params,
                                 Consensus::DeploymentPosition position);
    static VersionBitsStats DeploymentStatistics(const CBlockIndex* block,
                                                 const Consensus::ConsensusParams& params,
                                                 Consensus::DeploymentPosition position,
                                                 std::vector<bool>* signalling = nullptr);
    static uint32_t BitMask(const Consensus::ConsensusParams& params, Consensus::DeploymentPosition position);

    // The version of a new block after `parent`, which signals every deployment that is started or locked in.
    int32_t NextBlockVersion(const CBlockIndex* parent, const Consensus::ConsensusParams& params);

    void Reset();

private:
    Mutex m_mutex;
    std::array<ThresholdCache, Consensus::DEPLOYMENT_COUNT> m_caches GUARDED_BY(m_mutex);
};

// Watches a version bit that this node does not know, to warn of rules that it does not enforce.
class WarningBitsConditionChecker : public AbstractThresholdConditionChecker
{
public:
    WarningBitsConditionChecker(VersionBitsCache& known, int bit) : m_known(known), m_bit(bit) {}

protected:
    bool Condition(const CBlockIndex* block, const Consensus::ConsensusParams& params) const override;
    int64_t BeginTime(const Consensus::ConsensusParams&) const override { return 0; }
    int64_t EndTime(const Consensus::ConsensusParams&) const override;
    int32_t Period(const Consensus::ConsensusParams& params) const override;
    int32_t Threshold(const Consensus::ConsensusParams& params) const override;

private:
    VersionBitsCache& m_known;
    int m_bit;
};
