/*
 * Measures the throughput of the hash functions, the stream cipher, the authenticator and the
 * multiset hash. Two of the benchmarks also time a lower bound made of the bare primitives in the
 * same loop and report the ratio as a counter. Those two set the iteration time by hand, because
 * the loop's own clock would include the comparison. The choice of a SHA-256 implementation is
 * shared by the whole process, so the benchmark that changes it also resets it.
 */
#include "crypto/chacha20.h"
#include "crypto/chacha20poly1305.h"
#include "crypto/muhash.h"
#include "crypto/poly1305.h"
#include "crypto/sha256.h"
#include "crypto/sha256_routines.h"
#include "crypto/sha512.h"

#include <benchmark/benchmark.h>

#include <chrono>
#include <vector>

namespace {

constexpr size_t INPUTS = 1024;

double SecondsOf(auto&& work)
{
    const auto start = std::chrono::steady_clock::now();
    work();
    return std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
}

// Every input costs three compressions. `of_limit` compares with three runs of the bare compression function
// over as many blocks, measured in turn with the batch; the fastest round of each counts.
void DoubleSha256OfManyInputs(benchmark::State& state)
{
    // The argument is a bit mask: 0, 1, 3 and 7 each allow one more implementation than the one
    // before.
    SelectSha256Implementation(static_cast<Sha256ImplMask>(state.range(0)));
    std::vector<unsigned char> input(64 * INPUTS, 1), output(32 * INPUTS);
    uint32_t chaining[8] = {};
    // Starting values of one second, which the first faster round replaces. A round that takes
    // longer would leave them as they are.
    double fastest_batch = 1, fastest_limit = 1;
    for (auto _ : state) {
        const double batch = SecondsOf([&] { DoubleSha256Blocks64(output.data(), input.data(), INPUTS); });
        const double limit = SecondsOf([&] {
            // A 64-byte input takes two blocks with its padding, and hashing the digest takes a
            // third. For 1024 inputs that makes 3 * 1024 = 3072 compressions, here done as three
            // passes over the same 1024 blocks.
            for (int i = 0; i < 3; ++i) Sha256BlockTransform(chaining, input.data(), INPUTS);
        });
        fastest_batch = std::min(fastest_batch, batch);
        fastest_limit = std::min(fastest_limit, limit);
        state.SetIterationTime(batch);
    }
    benchmark::DoNotOptimize(chaining[0]);
    state.SetItemsProcessed(state.iterations() * INPUTS);
    // Near 1 means that the batch costs little more than its compressions: 90 µs for the limit and
    // 100 µs for the batch give 0.9.
    state.counters["of_limit"] = fastest_limit / fastest_batch;
    // Without this, benchmarks that run later would inherit the last mask.
    SelectSha256Implementation(Sha256ImplMask::None);
}
BENCHMARK(DoubleSha256OfManyInputs)->ArgName("mask")->Arg(0)->Arg(1)->Arg(3)->Arg(7)->UseManualTime();

// The hasher is passed by value and Reset before each message, so one object serves every round.
// The digest has room for the 64 bytes of SHA-512; SHA-256 fills the first 32.
void HashLongMessage(benchmark::State& state, auto hasher)
{
    std::vector<unsigned char> data(1 << 16);
    unsigned char digest[64];
    for (auto _ : state) hasher.Reset().Write(data.data(), data.size()).Finalize(digest);
    state.SetBytesProcessed(state.iterations() * data.size());
}
BENCHMARK_CAPTURE(HashLongMessage, sha256_portable, Sha256Hasher());
BENCHMARK_CAPTURE(HashLongMessage, sha512, Sha512Hasher());

const std::vector<unsigned char> KEY(32, 3);

// `of_limit` compares with the bare keystream and the bare authenticator, each over the same bytes; the
// fastest round of each counts.
void SealPacket(benchmark::State& state)
{
    AeadChaCha20Poly1305 aead{KEY};
    ChaCha20Stream stream{KEY};
    // The ciphertext is 16 bytes longer than the plaintext, for the tag.
    std::vector<unsigned char> plain(state.range(0)), cipher(plain.size() + 16), tag(16);
    double fastest_seal = 1, fastest_limit = 1;
    for (auto _ : state) {
        const double seal = SecondsOf([&] { aead.Encrypt(plain, {}, {}, {0, 0}, cipher); });
        const double limit = SecondsOf([&] {
            // The keystream is written into plain itself, so the next round seals other bytes of
            // the same length.
            stream.Keystream(plain);
            Poly1305Mac(std::span{KEY}.first<32>()).Update(plain).Finalize(tag);
        });
        fastest_seal = std::min(fastest_seal, seal);
        fastest_limit = std::min(fastest_limit, limit);
        state.SetIterationTime(seal);
    }
    state.SetBytesProcessed(state.iterations() * plain.size());
    state.counters["of_limit"] = fastest_limit / fastest_seal;
}
BENCHMARK(SealPacket)->Arg(64)->Arg(300)->Arg(1500)->Arg(1 << 16)->UseManualTime();

void ChaCha20Keystream(benchmark::State& state)
{
    ChaCha20Stream stream{KEY};
    std::vector<unsigned char> output(state.range(0));
    for (auto _ : state) stream.Keystream(output);
    state.SetBytesProcessed(state.iterations() * output.size());
}
// 8 bytes are less than one 64-byte ChaCha20 block, so that size shows the cost of a short
// request.
BENCHMARK(ChaCha20Keystream)->Arg(8)->Arg(64)->Arg(1 << 16);

void Poly1305LongMessage(benchmark::State& state)
{
    std::vector<unsigned char> data(1 << 16), tag(16);
    for (auto _ : state) Poly1305Mac(std::span{KEY}.first<32>()).Update(data).Finalize(tag);
    state.SetBytesProcessed(state.iterations() * data.size());
}
BENCHMARK(Poly1305LongMessage);

// The set is never reset; each round adds the same element once more to what is already there.
void InsertIntoMultisetHash(benchmark::State& state)
{
    MultisetHash3072 set;
    for (auto _ : state) set.Insert(KEY);
}
BENCHMARK(InsertIntoMultisetHash);

void FinalizeMultisetHash(benchmark::State& state)
{
    unsigned char digest[32];
    MultisetHash3072 set;
    // The Remove changes the set before each Finalize, so no round finalizes an unchanged one. Its
    // cost is part of the figure.
    for (auto _ : state) set.Remove(KEY).Finalize(digest);
}
BENCHMARK(FinalizeMultisetHash);

} // namespace
