/*
 * Checks the arithmetic that coin selection rests on, with small round numbers. A coin turns its
 * size and fee rate into a fee and an effective value, a group gathers coins for the filters, and
 * a selection gathers groups and weighs fees against change. The last test draws random change
 * targets and checks their bounds.
 */
#include "wallet/spend/selection_types.h"

#include "test/unit/wallet/spend/selection_fixture.h"

#include <stdexcept>

namespace wallet {
namespace {

using SelectionTypesTest = SelectionTest;

TEST_F(SelectionTypesTest, ACoinCostsByItsChargedSize)
{
    const COutPoint outpoint{uint256{}, 7};
    const auto coin = [&](const InputSize& size) {
        return COutput{outpoint, {10'000, CScript{}},  3, size, true, true, true, 0,
                       true,     CFeeRatePerKvB{2'000}};
    };
    // The fee follows the 1,850 charged bytes, at 2 quarks each, and not the weight of 29,072. The
    // ancestors' 300 come off as well: 10,000 - 3,700 - 300 = 6,000.
    COutput known{coin({1'850, 29'072})};
    EXPECT_EQ(known.Fee(), 3'700);
    known.ApplyAncestorBumpFee(300);
    EXPECT_EQ(known.EffectiveValue(), 6'000);
    EXPECT_EQ(coin({}).EffectiveValue(), 10'000);
    EXPECT_EQ(known.ToString(), "COutput(" + std::string(64, '0') + ", 7, 3) [0.0001]");
}

TEST_F(SelectionTypesTest, FiltersLookAtDepthAndRelatives)
{
    CoinGroup group;
    group.AddCoin(MakeCoin(1'000), 2, 1);
    group.AddCoin(MakeCoin(1'000), 1, 5);
    // Ancestors add up over the group, 2 + 1 = 3, while of the last number the largest counts, 5.
    // Own coins need the filter's first depth, others the second.
    EXPECT_TRUE(group.IsEligible({1, 6, 3, 5}));
    EXPECT_FALSE(group.IsEligible({2, 2, 3, 5}));
    EXPECT_FALSE(group.IsEligible({1, 6, 2, 5}));
    EXPECT_FALSE(group.IsEligible({1, 6, 3, 4}));
    group.m_all_from_me = false;
    EXPECT_FALSE(group.IsEligible({1, 6, 3, 5}));
}

TEST_F(SelectionTypesTest, WasteIsExtraFeesAndWhatIsGivenAway)
{
    InputSelection selection{9'000, SelectionMethod::MANUAL};
    selection.AddGroup(*AddGroup(10'000, {.fee = 70, .long_term_fee = 30}));
    EXPECT_EQ(selection.ChangeAmount(950, 50), 950);
    selection.ComputeWaste(950, 200, 50);
    EXPECT_EQ(selection.GetWaste(), 40 + 200);
    // 10,000 - 9,000 - 50 leaves 950, one short of the minimum, so there is no change and the
    // whole 1,000 above the target is wasted.
    EXPECT_EQ(selection.ChangeAmount(951, 50), 0);
    selection.ComputeWaste(951, 200, 50);
    EXPECT_EQ(selection.GetWaste(), 40 + 1'000);
}

TEST_F(SelectionTypesTest, SelectionsJoinButShareNoCoin)
{
    InputSelection manual{1'000, SelectionMethod::MANUAL};
    manual.AddCoins({MakeCoin(1'000)}, false);
    InputSelection knapsack{500, SelectionMethod::KNAPSACK};
    knapsack.AddGroup(*AddGroup(600));
    manual.Combine(knapsack);
    EXPECT_EQ(manual.Target(), 1'500);
    EXPECT_EQ(manual.Method(), SelectionMethod::KNAPSACK);
    EXPECT_EQ(manual.Weight(), 800);
    EXPECT_EQ(manual.ShuffledInputs().size(), 2);
    // The group's coin is in both by now.
    EXPECT_THROW(manual.Combine(knapsack), std::runtime_error);
}

TEST_F(SelectionTypesTest, OfEqualWasteMoreInputsAreBetter)
{
    InputSelection one{1'000, SelectionMethod::KNAPSACK}, two{one};
    one.AddGroup(*AddGroup(1'000));
    two.AddGroup(*AddGroup(600));
    two.AddGroup(*AddGroup(400));
    one.ComputeWaste(1, 0, 0);
    two.ComputeWaste(1, 0, 0);
    EXPECT_TRUE(two < one);
    EXPECT_FALSE(one < two);
}

TEST_F(SelectionTypesTest, ChangeTargetsFollowThePayment)
{
    // Targets reach from 50,000 to just below twice the payment, capped at 1,000,000: a payment of
    // 25,001 allows 50,000 and 50,001.
    struct {
        CAmount payment, least, below;
    } const cases[]{{25'000, 50'000, 50'001}, {25'001, 50'000, 50'002}, {9'000'000, 50'000, 1'000'000}};
    for (const auto& [payment, least, below] : cases) {
        for (int i = 0; i < 100; ++i) {
            const CAmount target = DrawChangeTarget(payment, 7, random) - 7;
            EXPECT_GE(target, least) << payment;
            EXPECT_LT(target, below) << payment;
        }
    }
}

} // namespace
} // namespace wallet
