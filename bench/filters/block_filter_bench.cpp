/*
 * Times building a compact block filter and matching a wallet against one. Both work on the same
 * synthetic block, whose single transaction has one output for each script. Scripts are derived
 * from a number, so disjoint ranges of numbers give disjoint sets of scripts.
 */
#include "filters/block_filter.h"

#include "util/byte_order.h"

#include <benchmark/benchmark.h>

#include <cstdint>

namespace {

// A full block of plain payments.
constexpr uint32_t SCRIPTS = 10'000;

// The number sits in bytes 2 to 5 of the 34, so different numbers give different scripts.
CScript Script(uint32_t number)
{
    CScript script(34);
    WriteLittleEndian32(script.data() + 2, number);
    return script;
}

CBlock MakeBlock()
{
    CMutableTransaction tx;
    tx.vin.resize(1);
    for (uint32_t i = 0; i < SCRIPTS; ++i) tx.vout.emplace_back(1, Script(i));
    CBlock block;
    block.vtx.push_back(MakeTransactionRef(tx));
    return block;
}

void BuildBlockFilter(benchmark::State& state)
{
    const CBlock block = MakeBlock();
    for (auto _ : state) benchmark::DoNotOptimize(BlockFilter{BlockFilterType::BASIC, block, {}});
    state.SetItemsProcessed(state.iterations() * SCRIPTS);
}
BENCHMARK(BuildBlockFilter)->Unit(benchmark::kMicrosecond);

// A wallet's scripts, none of which the block holds.
void MatchBlockFilter(benchmark::State& state)
{
    const BlockFilter filter{BlockFilterType::BASIC, MakeBlock(), {}};
    FilterElementSet wallet;
    for (uint32_t i = 0; i < 2'000; ++i) {
        // The block holds the numbers 0 to 9,999 and the wallet 10,000 to 11,999.
        const CScript script = Script(SCRIPTS + i);
        wallet.emplace(script.begin(), script.end());
    }
    for (auto _ : state) benchmark::DoNotOptimize(filter.CodedSet().MatchAny(wallet));
    // Counts the scripts in the filter, not the 2,000 of the wallet.
    state.SetItemsProcessed(state.iterations() * SCRIPTS);
}
BENCHMARK(MatchBlockFilter)->Unit(benchmark::kMicrosecond);

} // namespace
