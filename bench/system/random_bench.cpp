/*
 * Times the drawing of random values and the copying of a secret buffer; results go to
 * DoNotOptimize so that the compiler cannot drop the work.
 */
#include "system/fast_random.h"
#include "system/random.h"
#include "util/secret_allocators.h"

#include <benchmark/benchmark.h>

#include <array>

namespace {

void PoolExtraction(benchmark::State& state)
{
    std::array<unsigned char, 32> bytes;
    for (auto _ : state) {
        FillRandomBytes(bytes);
        benchmark::DoNotOptimize(bytes);
    }
}
BENCHMARK(PoolExtraction);

void SmallDraws(benchmark::State& state)
{
    // The generator is made before the loop, so its construction is not part of the measured time.
    FastRandomGenerator random;
    for (auto _ : state) benchmark::DoNotOptimize(random.UniformBelow(1'000));
}
BENCHMARK(SmallDraws);

void WordDraws(benchmark::State& state)
{
    FastRandomGenerator random;
    for (auto _ : state) benchmark::DoNotOptimize(random.Rand64());
}
BENCHMARK(WordDraws);

void SecretCopies(benchmark::State& state)
{
    const SecureBytes secret(32, 1);
    for (auto _ : state) benchmark::DoNotOptimize(SecureBytes{secret});
}
BENCHMARK(SecretCopies);

} // namespace
