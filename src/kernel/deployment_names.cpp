/*
 * Converts buried deployments to names and back, and tells whether one applies to the next block.
 * The two directions use different names: BIP66 is written "bip66" but read as "dersig", BIP65 is
 * read as "cltv", and "bip16" is not read at all.
 */
#include "kernel/deployment_names.h"

#include "chain/block_index.h"
#include "util/checks.h"

using Consensus::BuriedDeployment;

std::string BuriedDeploymentName(BuriedDeployment deployment)
{
    switch (deployment) {
    case BuriedDeployment::BIP34: return "bip34";
    case BuriedDeployment::BIP16: return "bip16";
    case BuriedDeployment::BIP65: return "bip65";
    case BuriedDeployment::BIP66: return "bip66";
    case BuriedDeployment::CSV: return "csv";
    case BuriedDeployment::SEGWIT: return "segwit";
    }
    FATAL_CHECK(!"a buried deployment");
    return {};
}

std::optional<BuriedDeployment> BuriedDeploymentFromName(std::string_view name)
{
    if (name == "segwit") return BuriedDeployment::SEGWIT;
    if (name == "bip34") return BuriedDeployment::BIP34;
    if (name == "dersig") return BuriedDeployment::BIP66;
    if (name == "cltv") return BuriedDeployment::BIP65;
    if (name == "csv") return BuriedDeployment::CSV;
    return std::nullopt;
}

bool DeploymentActiveAfter(const CBlockIndex* parent, const Consensus::ConsensusParams& params,
                           BuriedDeployment deployment)
{
    // Without a parent the next block is the genesis block, at height 0. For a deployment height
    // of 100, a parent at 99 gives 100 and the rules apply; a parent at 98 does not.
    const int32_t next_height = parent ? parent->nHeight + 1 : 0;
    return next_height >= Consensus::BuriedDeploymentHeight(params, deployment);
}
