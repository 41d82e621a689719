#pragma once

#include "consensus/params.h"

#include <array>
#include <optional>
#include <string>
#include <string_view>

class CBlockIndex;

struct VersionBitsDeploymentName {
    std::string_view name;
    bool miner_may_ignore; // knowing the rule is not needed to build a block
};

// By deployment position.
inline constexpr std::array<VersionBitsDeploymentName, Consensus::DEPLOYMENT_COUNT>
    VERSION_BITS_DEPLOYMENT_NAMES{{
        {"testdummy", true},
        {"taproot", true},
    }};

std::string BuriedDeploymentName(Consensus::BuriedDeployment deployment);
// Knows the names that options use, among them "dersig" and "cltv".
std::optional<Consensus::BuriedDeployment> BuriedDeploymentFromName(std::string_view name);

// Whether the rules apply to the block after `parent`, which may be none.
bool DeploymentActiveAfter(const CBlockIndex* parent, const Consensus::ConsensusParams& params,
                           Consensus::BuriedDeployment deployment);
