/*
 * Times the coin selection solvers one after the other on the same groups and target, so the
 * reported time is the sum of all of them.
 */
#include "wallet/spend/selection_solvers.h"

#include "system/fast_random.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace wallet {
namespace {

// All four solvers for a payment of a tenth of the wallet.
void ChooseCoins(benchmark::State& state)
{
    FastRandomGenerator random{true};
    std::vector<CoinGroup> groups(static_cast<size_t>(state.range(0)));
    GroupRefs refs;
    CAmount total = 0;
    for (CoinGroup& group : groups) {
        // Values run from 20,000 to COIN + 19,999.
        const CTxOut output{20'000 + static_cast<CAmount>(random.UniformBelow(COIN)), CScript{}};
        group.AddCoin(std::make_shared<COutput>(COutPoint{}, output, 1, InputSize{1'850, 29'072}, true, true,
                                                true, 0, true, CFeeRatePerKvB{10'000}),
                      0, 0);
        total += group.GetSelectionAmount();
        // These pointers lead into groups, which has its full size from the start; growing it
        // later would leave them dangling.
        refs.push_back(&group);
    }
    // Derived from the selection amounts, the same measure that the groups report, not from the
    // raw output values.
    const CAmount target = total / 10;
    constexpr int MAX_WEIGHT = 128'000'000;
    for (auto _ : state) {
        benchmark::DoNotOptimize(BranchAndBoundSolver(refs, target, 1'000, MAX_WEIGHT));
        benchmark::DoNotOptimize(KnapsackSolver(refs, target, 500'000, random, MAX_WEIGHT));
        benchmark::DoNotOptimize(LowestWeightSolver(refs, target, 500'000, MAX_WEIGHT));
        benchmark::DoNotOptimize(RandomDrawSolver(refs, target, 1'000, random, MAX_WEIGHT));
    }
}
BENCHMARK(ChooseCoins)->Arg(10'000)->Arg(100'000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace wallet
