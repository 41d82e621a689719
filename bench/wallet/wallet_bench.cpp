/*
 * Times how a wallet with a long history handles a block of foreign outputs and computes its
 * balance, and how a wallet without payments rescans a chain. The chains are filled before the
 * loops.
 */
#include "bench/wallet/large_wallet.h"
#include "wallet/balances.h"

#include <benchmark/benchmark.h>

namespace wallet {
namespace {

constexpr int MANY = 100'000;

void BlockOfForeignOutputs(benchmark::State& state)
{
    LargeWallet large{MANY};
    const FakeChain::Block& block = large.chain.Connect(large.Payments(5'000, {large.foreign}));
    const uint256 hash = block.data.GetHash();
    for (auto _ : state) {
        large.wallet->blockAttached(ChainstateRole::NORMAL, large.chain.Describe(hash));
    }
}
BENCHMARK(BlockOfForeignOutputs)->Unit(benchmark::kMillisecond);

void BalanceAfterAPayment(benchmark::State& state)
{
    LargeWallet large{MANY};
    for (int block = 0; block < 100; ++block) large.chain.Connect({});
    for (auto _ : state) {
        // Connecting the payment is left out of the time. It gives the wallet something new before
        // each balance, unlike in BalanceWithoutChange.
        state.PauseTiming();
        large.chain.Connect(large.Payments(1, {large.own.front()}));
        state.ResumeTiming();
        benchmark::DoNotOptimize(ComputeBalance(*large.wallet));
    }
}
BENCHMARK(BalanceAfterAPayment)->Unit(benchmark::kMillisecond);

void BalanceWithoutChange(benchmark::State& state)
{
    LargeWallet large{MANY};
    for (auto _ : state) benchmark::DoNotOptimize(ComputeBalance(*large.wallet));
}
BENCHMARK(BalanceWithoutChange)->Unit(benchmark::kMicrosecond);

void RescanOfForeignOutputs(benchmark::State& state)
{
    LargeWallet large;
    for (int block = 0; block < 100; ++block) large.chain.Connect(large.Payments(1'000, {large.foreign}));
    RescanReserver reserver{*large.wallet};
    // The scan below is handed this reserver, so the reservation is made first.
    FATAL_CHECK(reserver.tryReserve());
    for (auto _ : state) {
        ScanForWalletTransactions(*large.wallet, large.chain.getBlockHash(0), 0, {}, reserver,
                                  /*update=*/true,
                                  /*save_progress=*/false);
    }
    // 100 blocks of 1,000 payments with two outputs each make 200,000 outputs for one scan.
    state.SetItemsProcessed(state.iterations() * 200'000);
}
BENCHMARK(RescanOfForeignOutputs)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace wallet
