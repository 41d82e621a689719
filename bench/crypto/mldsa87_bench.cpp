/*
 * Times ML-DSA-87 verification and signing separately for the portable, AVX2 and AVX-512
 * implementations. A form number picks the implementation, and a form that the processor lacks is
 * skipped instead of run. Verification is also set against the bare Keccak permutations that it
 * needs, timed in the same loop. Both benchmarks take their keys, message and first signature from
 * a fixture that is the same in each run.
 */
#include "crypto/keccak.h"
#include "crypto/mldsa87.h"
#include "crypto/mldsa87_implementation.h"
#include "crypto/processor_features.h"

#include <benchmark/benchmark.h>

#include <algorithm>
#include <chrono>
#include <vector>

namespace {

// The keys come from a seed of 32 zero bytes and the message is 32 zero bytes. Key generation has
// to come first in the constructor, since signing reads the secret key that it fills in.
struct SignedMessage {
    std::vector<unsigned char> public_key, secret_key, message = std::vector<unsigned char>(32), signature;

    SignedMessage()
    {
        MLDSA87KeyGenFromSeed(std::vector<unsigned char>(32), public_key, secret_key);
        MLDSA87Sign(secret_key, message, signature);
    }
};

// Returns null once it has marked the benchmark as skipped. Callers may still dereference the
// result inside their timed loop, because a loop over a skipped state runs no iteration; a use
// outside that loop would need its own test.
const MLDSAImplementation* Choose(benchmark::State& state, int form)
{
    const ProcessorFeatures& features = GetProcessorFeatures();
    if (form == 0) return &MLDSA_PORTABLE;
    if (form == 1 && features.avx2) return &MLDSA_AVX2;
    if (form == 2 && features.avx512) return &MLDSA_AVX512;
    state.SkipWithError("the processor lacks this form");
    return nullptr;
}

// Signing and verification get the same two bytes ahead of the message.
constexpr unsigned char PREFIX[2] = {0, 0};

// What a verification hashes: 56 matrix entries, the public key, the message, the commitment and the
// challenge.
constexpr int VERIFICATION_PERMUTATIONS = 56 * 5 + 20 + 1 + 9 + 1;

double SecondsOf(auto&& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// `of_keccak` compares with the bare permutations, one after the other; the fastest round of each counts.
void VerifyMLDSA87(benchmark::State& state, int form)
{
    const MLDSAImplementation* const implementation = Choose(state, form);
    const SignedMessage data;
    // The state carries over from round to round; its content has no influence on the time of a
    // permutation.
    KeccakState keccak{};
    double fastest_verification = 1, fastest_keccak = 1;
    for (auto _ : state) {
        const double verification = SecondsOf([&] {
            benchmark::DoNotOptimize(MLDSAVerifyInternal(
                data.signature, data.message, PREFIX,
                std::span{data.public_key}.first<MLDSA87_PUBLIC_KEY_SIZE>(), *implementation));
        });
        const double permutations = SecondsOf([&] {
            // 280 + 20 + 1 + 9 + 1 = 311 permutations, the 280 being five for each of the 8 * 7
            // matrix entries.
            for (int i = 0; i < VERIFICATION_PERMUTATIONS; ++i) KeccakF1600(keccak);
        });
        fastest_verification = std::min(fastest_verification, verification);
        fastest_keccak = std::min(fastest_keccak, permutations);
        // Manual time keeps the permutations above out of the reported duration.
        state.SetIterationTime(verification);
    }
    // From the fastest round, not the average: 50 µs give 20,000 a second.
    state.counters["best_a_second"] = 1 / fastest_verification;
    // The share of a verification that hashing alone would take: 40 µs of permutations in 50 µs
    // give 0.8.
    state.counters["of_keccak"] = fastest_keccak / fastest_verification;
}

// With changing random bytes, since the number of passes depends on them.
void SignMLDSA87(benchmark::State& state, int form)
{
    const MLDSAImplementation* const implementation = Choose(state, form);
    SignedMessage data;
    unsigned char rnd[32] = {};
    size_t length = 0;
    for (auto _ : state) {
        // A two-byte counter: the 256th round wraps the first byte to 0 and carries into the
        // second, so the values repeat only after 65,536 rounds.
        if (++rnd[0] == 0) ++rnd[1];
        // Overwrites the fixture's signature each round, which is why data is not const here.
        MLDSASignInternal(std::span{data.signature}.first<MLDSA87_SIGNATURE_SIZE>(), length, data.message,
                          PREFIX, rnd, std::span{data.secret_key}.first<MLDSA87_SECRET_KEY_SIZE>(),
                          *implementation);
    }
    state.counters["a_second"] = benchmark::Counter(state.iterations(), benchmark::Counter::kIsRate);
}

BENCHMARK_CAPTURE(VerifyMLDSA87, portable, 0)->UseManualTime();
BENCHMARK_CAPTURE(VerifyMLDSA87, avx2, 1)->UseManualTime();
BENCHMARK_CAPTURE(VerifyMLDSA87, avx512, 2)->UseManualTime();
BENCHMARK_CAPTURE(SignMLDSA87, portable, 0);
BENCHMARK_CAPTURE(SignMLDSA87, avx2, 1);
BENCHMARK_CAPTURE(SignMLDSA87, avx512, 2);

} // namespace
