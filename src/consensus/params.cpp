/*
 * Maps each buried deployment to the height at which the given network's parameters activate it.
 */
#include "consensus/params.h"

#include "util/checks.h"

namespace Consensus {

int32_t BuriedDeploymentHeight(const ConsensusParams& params, BuriedDeployment deployment)
{
    switch (deployment) {
    case BuriedDeployment::BIP34: return params.bip34Height;
    case BuriedDeployment::BIP16: return params.bip16Height;
    case BuriedDeployment::BIP65: return params.bip65Height;
    case BuriedDeployment::BIP66: return params.bip66Height;
    case BuriedDeployment::CSV: return params.csvHeight;
    case BuriedDeployment::SEGWIT: return params.segwitHeight;
    }
    // A string literal is never null, so its negation is false and the check fails for any value
    // without a case above.
    FATAL_CHECK(!"a buried deployment");
    return ConsensusParams::NEVER;
}

} // namespace Consensus
