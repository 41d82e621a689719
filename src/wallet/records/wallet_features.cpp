/*
 * Gives the first entry in WALLET_FEATURES that the version supports, so the table's order
 * decides, or 0.
 */
#include "wallet/records/wallet_features.h"

#include <algorithm>

namespace wallet {

int ClosestWalletFeature(int version)
{
    const auto closest = std::ranges::find_if(
        WALLET_FEATURES, [&](int feature) { return IsWalletFeatureSupported(version, feature); });
    return closest == WALLET_FEATURES.end() ? 0 : *closest;
}

} // namespace wallet
