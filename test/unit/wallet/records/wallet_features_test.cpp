/*
 * Expects the highest feature not above the given version, trying exact matches and values just
 * below, with 0 under 10500.
 */
#include "wallet/records/wallet_features.h"

#include <gtest/gtest.h>

TEST(WalletFeatures, TheClosestOneIsNotAboveTheVersion)
{
    const std::pair<int, int> CASES[] = {
        {1'000'000, 700'000}, {169'900, 169'900}, {169'899, 159'900}, {10'500, 10'500}, {10'499, 0},
    };
    for (const auto& [version, feature] : CASES) {
        EXPECT_EQ(wallet::ClosestWalletFeature(version), feature) << version;
    }
}
