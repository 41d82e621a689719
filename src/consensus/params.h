#pragma once

#include "util/uint256.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <limits>
#include <map>
#include <vector>

namespace Consensus {

// Rule changes whose activation height is fixed.
enum class BuriedDeployment : int16_t {
    BIP34 = -32768,
    BIP16,
    BIP65,
    BIP66,
    CSV,
    SEGWIT,
};

// Positions of the rule changes that miners signal with version bits.
enum DeploymentPosition : uint16_t {
    DEPLOYMENT_TESTDUMMY = 0,
    DEPLOYMENT_TAPROOT = 1,
    DEPLOYMENT_COUNT = 2,
};

struct Bip9Deployment {
    static constexpr int64_t ALWAYS_ACTIVE = -1;
    static constexpr int64_t NEVER_ACTIVE = -2;
    static constexpr int64_t NO_TIMEOUT = std::numeric_limits<int64_t>::max();

    int32_t bit{28};
    int64_t nStartTime{NEVER_ACTIVE}; // median time past at which signalling starts
    int64_t nTimeout{NEVER_ACTIVE};
    int32_t min_activation_height{0};
};

// The rules that tell one network's valid blocks from another's.
struct ConsensusParams {
    static constexpr int32_t NEVER = std::numeric_limits<int32_t>::max();

    uint256 hashGenesisBlock;
    int32_t subsidyHalvingInterval{0};
    // Blocks whose script flags replace the default ones.
    std::map<uint256, uint32_t> scriptFlagExceptions;
    int32_t bip16Height{0};
    int32_t bip34Height{0};
    uint256 bip34Hash;
    int32_t bip65Height{0};
    int32_t bip66Height{0};
    int32_t csvHeight{0};
    int32_t segwitHeight{0};
    int32_t minBip9WarningHeight{0};
    int32_t p2qrActivationHeight{NEVER};
    int32_t nZEIP3ActivationHeight{NEVER};
    int64_t nZEIP3SupplyCap{23'100'000'000'000'000}; // quarks
    uint32_t ruleChangeActivationThreshold{0};
    uint32_t minerConfirmationWindow{0};
    std::array<Bip9Deployment, DEPLOYMENT_COUNT> deployments;
    uint256 powTargetLimit;
    bool allowMinDifficultyBlocks{false};
    bool enforceBip94{false};
    bool noRetargeting{false};
    int64_t targetSpacing{0};  // seconds
    int64_t targetTimespan{0}; // seconds
    uint256 nMinimumChainWork;
    uint256 defaultAssumeValid;
    bool signetBlocks{false};
    std::vector<unsigned char> signet_challenge;
    int32_t auxpowChainId{0};
    int32_t auxpowStartHeight{0};
    bool strictChainId{false};
    int32_t legacyBlocksBefore{0}; // -1: no limit

    int64_t RetargetInterval() const { return targetTimespan / targetSpacing; }
};

// NEVER when the rule change is not deployed.
int32_t BuriedDeploymentHeight(const ConsensusParams& params, BuriedDeployment deployment);

} // namespace Consensus
