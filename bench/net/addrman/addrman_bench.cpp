/*
 * Times the address manager when it takes in gossiped addresses and when it picks one. Both
 * benchmarks draw batches of 1,000 from a deterministic generator, so each run sees the same
 * addresses. The first batch address also serves as the source of its batch.
 */
#include "net/addrman/addrman.h"

#include "net/network_groups.h"
#include "system/fast_random.h"
#include "util/clock.h"

#include <benchmark/benchmark.h>

namespace {

// As one "addr" message holds them.
std::vector<CAddress> RandomAddresses(FastRandomGenerator& random)
{
    std::vector<CAddress> addresses;
    for (int i = 0; i < 1000; ++i) {
        // The lowest bit lands in the first byte of the address on a little-endian machine, which
        // makes that byte odd: 10 becomes 11.
        const in_addr host{static_cast<uint32_t>(random.Rand64()) | 1}; // none starts with 0 or 10
        addresses.emplace_back(CService{host, 8}, NODE_NETWORK,
                               std::chrono::seconds{GetMockableTimeSeconds()});
    }
    return addresses;
}

void GossipedAddresses(benchmark::State& state)
{
    FastRandomGenerator random{/*deterministic=*/true};
    const NetGroupManager groups{{}};
    AddrMan addrman{groups, true, 0};
    // The manager is kept between rounds, so later batches meet fuller tables.
    for (auto _ : state) {
        state.PauseTiming();
        const std::vector<CAddress> addresses = RandomAddresses(random);
        state.ResumeTiming();
        addrman.Add(addresses, addresses[0]);
    }
    state.SetItemsProcessed(state.iterations() * 1000);
}
BENCHMARK(GossipedAddresses);

void ChoiceOfAnAddress(benchmark::State& state)
{
    FastRandomGenerator random{/*deterministic=*/true};
    const NetGroupManager groups{{}};
    AddrMan addrman{groups, true, 0};
    // The argument counts batches: 50 offers 50,000 addresses.
    for (int i = 0; i < state.range(0); ++i) {
        const std::vector<CAddress> addresses = RandomAddresses(random);
        addrman.Add(addresses, addresses[0]);
    }
    for (auto _ : state) benchmark::DoNotOptimize(addrman.Select());
}
BENCHMARK(ChoiceOfAnAddress)->Arg(1)->Arg(50);

} // namespace
