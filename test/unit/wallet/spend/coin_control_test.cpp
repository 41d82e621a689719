/*
 * Shows that selected inputs are numbered by their latest pick, and that a preset weight selects a
 * coin without giving it a place.
 */
#include "wallet/spend/coin_control.h"

#include <gtest/gtest.h>

namespace wallet {

TEST(CoinControlTest, InputsKeepTheOrderOfTheirSelection)
{
    const COutPoint a{uint256{}, 1}, b{uint256{}, 2}, c{uint256{}, 3};
    CoinControlSettings settings;
    settings.SetPresetWeight(c, 272);
    EXPECT_TRUE(settings.HasSelected());
    EXPECT_FALSE(settings.HasPresetOrder());

    settings.SelectInput(b);
    settings.SelectInput(a).txout = CTxOut{1, CScript{}};
    // The second pick gives b a new number, 2, behind a at 1.
    settings.SelectInput(b);
    EXPECT_EQ(settings.FindInput(a)->position, 1);
    EXPECT_EQ(settings.FindInput(b)->position, 2);
    EXPECT_EQ(settings.FindInput(c)->position, std::nullopt);
    EXPECT_EQ(settings.SelectedOutpoints(), (std::vector{a, b, c}));
    EXPECT_TRUE(settings.IsExternalInput(a));
    EXPECT_FALSE(settings.IsExternalInput(b));

    settings.ClearInputs();
    EXPECT_EQ(settings.FindInput(a), nullptr);
    // The count goes on after clearing, so three earlier picks make this one 3.
    EXPECT_EQ(settings.SelectInput(a).position, 3);
}

} // namespace wallet
