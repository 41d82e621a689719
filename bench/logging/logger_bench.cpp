/*
 * Compares the cost of a debug line in a category that nothing here switches on with a bare flag
 * test, and measures a line that is really written.
 */
#include "logging/logger.h"

#include <benchmark/benchmark.h>

namespace {

// The bar for the next one: a load and a branch.
void TestedFlag(benchmark::State& state)
{
    std::atomic<uint64_t> flags{0};
    // Giving away the address keeps the compiler from assuming that the flags stay 0 and dropping
    // the load.
    benchmark::DoNotOptimize(&flags);
    int evaluated = 0;
    for (auto _ : state) {
        if (flags.load(std::memory_order_relaxed) & 1) ++evaluated;
        benchmark::DoNotOptimize(evaluated);
    }
}
BENCHMARK(TestedFlag);

void DisabledDebugLine(benchmark::State& state)
{
    int evaluated = 0;
    for (auto _ : state) {
        // The increment shows whether the argument is evaluated.
        LOG_DEBUG(LogCategory::NET, "%d\n", ++evaluated);
        benchmark::DoNotOptimize(evaluated);
    }
}
BENCHMARK(DisabledDebugLine);

void WrittenLine(benchmark::State& state)
{
    LogManager& log = GlobalLog();
    log.m_to_file = true;
    log.m_file_path = "/dev/null";
    log.StartLogging();
    for (auto _ : state) LOG_INFO("received block %s peer=%d\n", "0123456789abcdef", 7);
    // The logger is global, so it goes back to buffering for whatever runs next.
    log.ResetToBuffering();
}
BENCHMARK(WrittenLine);

} // namespace
