/*
 * Runs each coin selection solver on small sets of coins whose best choice can be worked out by
 * hand. The fixture's short methods pass groups and fixed costs to a solver, so a test varies only
 * the target and the weight limit. Failures come in two kinds that the tests keep apart: no
 * suitable sum, and a sum that is too heavy.
 */
#include "wallet/spend/selection_solvers.h"

#include "test/unit/wallet/spend/selection_fixture.h"

namespace wallet {
namespace {

constexpr int NO_LIMIT = 1'000'000;
constexpr CAmount COST_OF_CHANGE = 100;

using Values = std::vector<CAmount>;

bool IsTooHeavy(const SelectionOutcome& outcome)
{
    return util::OutcomeErrorText(outcome) == MaxWeightExceededError();
}
// A failure without text means that no sum fits; the weight limit has a message of its own.
bool FoundNothing(const SelectionOutcome& outcome)
{
    return !outcome && util::OutcomeErrorText(outcome).untranslated.empty();
}

class SelectionSolversTest : public SelectionTest
{
protected:
    SelectionOutcome BranchAndBound(CAmount target, int max_weight = NO_LIMIT)
    {
        return BranchAndBoundSolver(groups, target, COST_OF_CHANGE, max_weight);
    }
    SelectionOutcome LowestWeight(CAmount target, int max_weight = NO_LIMIT)
    {
        return LowestWeightSolver(groups, target, 1'000, max_weight);
    }
    SelectionOutcome Knapsack(CAmount target, int max_weight = NO_LIMIT)
    {
        return KnapsackSolver(groups, target, 1'000, random, max_weight);
    }
    SelectionOutcome RandomDraw(CAmount target, int max_weight = NO_LIMIT)
    {
        return RandomDrawSolver(groups, target, 10, random, max_weight);
    }
};

TEST_F(SelectionSolversTest, BranchAndBoundFindsSumsWithoutChange)
{
    AddGroups({7'000, 5'000, 3'000, 1'900});
    EXPECT_EQ(ValuesOf(BranchAndBound(7'000)), Values{7'000});
    EXPECT_EQ(ValuesOf(BranchAndBound(9'950)), (Values{3'000, 7'000}));
    EXPECT_EQ(ValuesOf(BranchAndBound(16'900)), (Values{1'900, 3'000, 5'000, 7'000}));
    // A sum may exceed the target by 100 at most. The coin of 1,900 is 101 above 1,799, and 16,901
    // is one more than all coins together.
    for (const CAmount impossible : {1'799, 6'000, 16'000, 16'901}) {
        EXPECT_TRUE(FoundNothing(BranchAndBound(impossible))) << impossible;
    }
}

TEST_F(SelectionSolversTest, BranchAndBoundWeighsWasteAndWeight)
{
    AddGroup(5'000, {.fee = 50, .long_term_fee = 20});
    EXPECT_EQ(BranchAndBound(4'990)->GetWaste(), 50 - 20 + 10);
    // Both sums cost the same: the one found last stays.
    AddGroup(3'000, {.fee = 15});
    AddGroup(2'000, {.fee = 15});
    // The waste is 50 - 20 = 30 for the single coin and 15 + 15 = 30 for the pair.
    EXPECT_EQ(ValuesOf(BranchAndBound(5'000)), (Values{2'000, 3'000}));
    EXPECT_EQ(ValuesOf(BranchAndBound(5'000, 400)), Values{5'000});
    EXPECT_TRUE(IsTooHeavy(BranchAndBound(10'000, 800)));
}

TEST_F(SelectionSolversTest, LowestWeightPrefersLightInputsThenSmallChange)
{
    AddGroup(10'000, {.weight = 4'000});
    AddGroup(6'000);
    AddGroup(5'000);
    AddGroup(4'500);
    // With 1,000 for change, 9,000 are needed. Two light coins give 9,500 at weight 800, against
    // 4,000 for the single coin.
    EXPECT_EQ(ValuesOf(LowestWeight(8'000)), (Values{4'500, 5'000}));
    EXPECT_EQ(ValuesOf(LowestWeight(8'000, 800)), (Values{4'500, 5'000}));
    EXPECT_TRUE(IsTooHeavy(LowestWeight(8'000, 799)));
    // All coins make 25,500, so 24,500 is the highest target that leaves 1,000 for change.
    EXPECT_TRUE(FoundNothing(LowestWeight(24'501)));
    EXPECT_TRUE(LowestWeight(8'000)->IsCompleted());
}

TEST_F(SelectionSolversTest, LowestWeightGoesByWhatInputsCost)
{
    AddGroup(20'000, {.fee = 50, .weight = 404});
    AddGroup(10'000, {.fee = 200});
    AddGroup(5'000, {.fee = 30, .weight = 404});
    AddGroup(4'900, {.fee = 10});
    // The pair gives exactly 9,900 and costs 40, less than the 50 of the largest coin, though it
    // weighs more. One step further the pair falls short.
    EXPECT_EQ(ValuesOf(LowestWeight(8'900)), (Values{4'900, 5'000}));
    EXPECT_EQ(ValuesOf(LowestWeight(9'000)), Values{20'000});
    EXPECT_EQ(ValuesOf(LowestWeight(9'000, 403)), Values{10'000});
}

TEST_F(SelectionSolversTest, LowestWeightGivesUpAfterItsTries)
{
    for (int i = 0; i < 60; ++i) AddGroup(10'000 + 17 * i * i, {.weight = 400 + 7 * i});
    const SelectionOutcome outcome{LowestWeight(400'000)};
    ASSERT_TRUE(outcome);
    EXPECT_FALSE(outcome->IsCompleted());
    // The search stops at this count and hands back the best choice so far, marked as not
    // completed.
    EXPECT_EQ(outcome->Evaluated(), 100'000);
}

TEST_F(SelectionSolversTest, RandomDrawLeavesRoomForChange)
{
    AddGroups(Values(100, 10'000));
    const SelectionOutcome outcome{RandomDraw(100'000)};
    // 50,000 of change and its fee of 10.
    EXPECT_EQ(ValuesOf(outcome), Values(16, 10'000));
    EXPECT_EQ(outcome->Target(), 100'000);
    // With 50,010 for change this needs 1,000,010, just 10 more than all coins hold.
    EXPECT_TRUE(FoundNothing(RandomDraw(950'000)));
    EXPECT_TRUE(IsTooHeavy(RandomDraw(100'000, 399)));
}

TEST_F(SelectionSolversTest, RandomDrawGivesUpItsSmallestCoinsWhenTooHeavy)
{
    AddGroups(Values(50, 1'000));
    AddGroups({200'000, 200'000});
    // 390,010 are needed and only two inputs fit, so small coins that were drawn must be given up
    // for both large ones.
    EXPECT_EQ(ValuesOf(RandomDraw(340'000, 800)), (Values{200'000, 200'000}));
}

TEST_F(SelectionSolversTest, KnapsackTakesWhatFitsOrTheNextLarger)
{
    AddGroups({1'000, 2'000, 3'000, 20'000, 30'000});
    EXPECT_EQ(ValuesOf(Knapsack(3'000)), Values{3'000});
    EXPECT_EQ(ValuesOf(Knapsack(6'000)), (Values{1'000, 2'000, 3'000}));
    EXPECT_EQ(ValuesOf(Knapsack(5'000)), (Values{2'000, 3'000}));
    EXPECT_EQ(ValuesOf(Knapsack(10'000)), Values{20'000});
    // The exact sum takes three inputs of 400 each, too heavy for 800, so the next larger coin
    // steps in.
    EXPECT_EQ(ValuesOf(Knapsack(6'000, 800)), Values{20'000});
    EXPECT_TRUE(FoundNothing(Knapsack(56'001)));
    EXPECT_TRUE(IsTooHeavy(Knapsack(3'000, 399)));
    // Only the three small coins remain, and no larger one can step in.
    groups.resize(3);
    EXPECT_TRUE(IsTooHeavy(Knapsack(6'000, 800)));
}

TEST_F(SelectionSolversTest, AHundredThousandCoinsAreTooHeavy)
{
    // As much as 52,000 of them, each.
    for (int i = 0; i < 2; ++i) AddGroup(5'000, {.weight = 1'500'000'000});
    for (const CAmount target : {9'000, 10'000}) {
        EXPECT_TRUE(IsTooHeavy(Knapsack(target, 2'000'000'000))) << target;
    }
}

TEST_F(SelectionSolversTest, SubsetSearchFindsTheClosestSum)
{
    const SubsetSearchResult none{RandomSubsetSearch(random, {}, 7, 5, NO_LIMIT)};
    EXPECT_TRUE(none.included.empty());
    // With no groups the total passed in comes back unchanged.
    EXPECT_EQ(none.total, 7);

    AddGroups({9'000, 5'000, 4'200, 4'000, 1'000});
    const SubsetSearchResult best{RandomSubsetSearch(random, groups, 23'200, 8'100, NO_LIMIT)};
    // 4,200 + 4,000 comes closest above 8,100; the next sum is 9,000.
    EXPECT_EQ(best.total, 8'200);
    EXPECT_EQ(best.included, (std::vector<char>{0, 0, 1, 1, 0}));
    // A limit of two inputs.
    EXPECT_EQ(RandomSubsetSearch(random, groups, 23'200, 9'900, 800).total, 10'000);
}

} // namespace
} // namespace wallet
