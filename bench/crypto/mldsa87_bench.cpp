#include "crypto/mldsa87.h"
#include "crypto/mldsa87_implementation.h"
#include "crypto/processor_features.h"

#include <benchmark/benchmark.h>

#include <vector>

namespace {

struct SignedMessage {
    std::vector<unsigned char> public_key, secret_key, message = std::vector<unsigned char>(32), signature;

    SignedMessage()
    {
        MLDSA87KeyGenFromSeed(std::vector<unsigned char>(32), public_key, secret_key);
        MLDSA87Sign(secret_key, message, signature);
    }
};

const MLDSAImplementation* Choose(benchmark::State& state, int form)
{
    const ProcessorFeatures& features = GetProcessorFeatures();
    if (form == 0) return &MLDSA_PORTABLE;
    if (form == 1 && features.avx2) return &MLDSA_AVX2;
    if (form == 2 && features.avx512) return &MLDSA_AVX512;
    state.SkipWithError("the processor lacks this form");
    return nullptr;
}

constexpr unsigned char PREFIX[2] = {0, 0};

void VerifyMLDSA87(benchmark::State& state, int form)
{
    const MLDSAImplementation* const implementation = Choose(state, form);
    const SignedMessage data;
    for (auto _ : state) {
        benchmark::DoNotOptimize(MLDSAVerifyInternal(
            data.signature, data.message, PREFIX, std::span{data.public_key}.first<MLDSA87_PUBLIC_KEY_SIZE>(),
            *implementation));
    }
    state.counters["a_second"] = benchmark::Counter(state.iterations(), benchmark::Counter::kIsRate);
}

// With changing random bytes, since the number of passes depends on them.
void SignMLDSA87(benchmark::State& state, int form)
{
    const MLDSAImplementation* const implementation = Choose(state, form);
    SignedMessage data;
    unsigned char rnd[32] = {};
    size_t length = 0;
    for (auto _ : state) {
        if (++rnd[0] == 0) ++rnd[1];
        MLDSASignInternal(std::span{data.signature}.first<MLDSA87_SIGNATURE_SIZE>(), length, data.message,
                          PREFIX, rnd, std::span{data.secret_key}.first<MLDSA87_SECRET_KEY_SIZE>(),
                          *implementation);
    }
    state.counters["a_second"] = benchmark::Counter(state.iterations(), benchmark::Counter::kIsRate);
}

BENCHMARK_CAPTURE(VerifyMLDSA87, portable, 0);
BENCHMARK_CAPTURE(VerifyMLDSA87, avx2, 1);
BENCHMARK_CAPTURE(VerifyMLDSA87, avx512, 2);
BENCHMARK_CAPTURE(SignMLDSA87, portable, 0);
BENCHMARK_CAPTURE(SignMLDSA87, avx2, 1);
BENCHMARK_CAPTURE(SignMLDSA87, avx512, 2);

} // namespace
