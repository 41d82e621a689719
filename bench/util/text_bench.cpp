/*
 * Times the formatting of a log line, and hex and Base64 conversions that share one buffer of
 * 100,000 bytes so that their byte rates can be compared.
 */
#include "util/base64.h"
#include "util/format.h"
#include "util/hex.h"

#include <benchmark/benchmark.h>

#include <string>
#include <vector>

namespace {

const std::vector<unsigned char> BYTES(100'000, 0xa5);

void FormatLogLine(benchmark::State& state)
{
    const std::string peer{"127.0.0.1:18444"};
    for (auto _ : state) {
        benchmark::DoNotOptimize(
            tinyformat::formatString("received: %s (%u bytes) peer=%d %s\n", "tx", 250u, 7, peer));
    }
}
BENCHMARK(FormatLogLine);

void EncodeHex(benchmark::State& state)
{
    for (auto _ : state) benchmark::DoNotOptimize(BytesToHex(BYTES));
    state.SetBytesProcessed(state.iterations() * BYTES.size());
}
BENCHMARK(EncodeHex);

void DecodeHex(benchmark::State& state)
{
    const std::string text{BytesToHex(BYTES)};
    for (auto _ : state) benchmark::DoNotOptimize(ParseHexBytes(text));
    // Counts the decoded bytes, not the 200,000 hex digits that are read, so the rate can be set
    // beside that of EncodeHex.
    state.SetBytesProcessed(state.iterations() * BYTES.size());
}
BENCHMARK(DecodeHex);

void EncodeBase64(benchmark::State& state)
{
    for (auto _ : state) benchmark::DoNotOptimize(Base64Encode(BYTES));
    state.SetBytesProcessed(state.iterations() * BYTES.size());
}
BENCHMARK(EncodeBase64);

} // namespace
