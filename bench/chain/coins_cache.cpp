#include "chain/coins.h"

#include <benchmark/benchmark.h>

#include <cstdint>

namespace {

// The coins of a cache that is far larger than the processor's.
constexpr uint32_t COINS = 2'000'000;

COutPoint Outpoint(uint32_t number)
{
    uint256 txid;
    txid.data()[0] = number & 0xFF;
    return COutPoint{txid, number};
}

void Fill(CCoinsViewCache& cache, uint32_t count)
{
    for (uint32_t i = 0; i < count; ++i) {
        cache.EmplaceCoinUnchecked(Outpoint(i), UnspentCoin{CTxOut{i, CScript(34)}, 1, false});
    }
}

void CoinsCacheHit(benchmark::State& state)
{
    CCoinsView base;
    CCoinsViewCache cache{&base};
    Fill(cache, COINS);
    uint32_t number = 1;
    for (auto _ : state) {
        number = (number * 1'664'525U + 1'013'904'223U);
        benchmark::DoNotOptimize(cache.HaveCachedCoin(Outpoint(number % COINS)));
    }
}
BENCHMARK(CoinsCacheHit);

// The part of a hit that is no memory access.
void OutpointHash(benchmark::State& state)
{
    const OutpointSipHasher hasher;
    uint32_t number = 1;
    for (auto _ : state) {
        number = (number * 1'664'525U + 1'013'904'223U);
        benchmark::DoNotOptimize(hasher(Outpoint(number % COINS)));
    }
}
BENCHMARK(OutpointHash);

// The coins of one block go from its own cache into the large one.
void MergeIntoParent(benchmark::State& state)
{
    constexpr uint32_t CREATED = 10'000;
    CCoinsView base;
    CCoinsViewCache parent{&base};
    for (auto _ : state) {
        CCoinsViewCache child{&parent};
        Fill(child, CREATED);
        child.FlushToBase();
    }
    state.SetItemsProcessed(state.iterations() * CREATED);
}
BENCHMARK(MergeIntoParent)->Unit(benchmark::kMicrosecond);

} // namespace
