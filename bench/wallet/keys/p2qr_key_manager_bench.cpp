/*
 * Times three tasks of the P2QR key manager: deciding whether a foreign script is its own, signing
 * a transaction, and loading an unencrypted key. Storage, manager and keys are prepared before the
 * timed loop. Recognition runs with 100 and with 100,000 keys, so that the influence of their
 * number shows.
 */
#include "wallet/keys/p2qr_key_manager.h"

#include "script/p2qr_scripts.h"
#include "script/sighash.h"
#include "test/support/fake_wallet_storage.h"
#include "util/byte_order.h"
#include "wallet/records/record_batch.h"

#include <benchmark/benchmark.h>

#include <vector>

using namespace wallet;

namespace {

// An encrypted wallet holds keys without making them again.
void LoadKeys(QuorvaneP2QRScriptPubKeyMan& manager, uint32_t count)
{
    P2QRCryptedKeyRecord record{std::vector<unsigned char>(2'592), 1, {1}};
    for (uint32_t i = 0; i < count; ++i) {
        // Writing the index into the first four bytes makes the public keys differ from each
        // other.
        WriteLittleEndian32(record.pubkey.data(), i);
        manager.LoadCryptedKey(ComputeP2QRProgram(record.pubkey), record);
    }
}

void RecogniseForeignOutput(benchmark::State& state, CScript (*script_for)(const uint256& program))
{
    FakeWalletStorage storage;
    QuorvaneP2QRScriptPubKeyMan manager{storage};
    LoadKeys(manager, state.range(0));
    const CScript foreign = script_for(uint256{});
    for (auto _ : state) benchmark::DoNotOptimize(manager.IsMine(foreign));
}
BENCHMARK_CAPTURE(RecogniseForeignOutput, Native, GetScriptForP2QR)->Arg(100)->Arg(100'000);
BENCHMARK_CAPTURE(RecogniseForeignOutput, Wrapped, GetScriptForP2SHCarriedP2QR)->Arg(100)->Arg(100'000);

// All inputs spend coins of as many keys as the second argument says. Time is shown for one input.
void SignInput(benchmark::State& state)
{
    FakeWalletStorage storage;
    QuorvaneP2QRScriptPubKeyMan manager{storage};
    CMutableTransaction tx;
    SpentCoins coins;
    for (uint32_t i = 0; i < state.range(0); ++i) {
        WalletBatch batch{storage.Database()};
        uint256 program;
        // The seed is 32 bytes of the value i modulo the second argument. With {50, 1} all inputs
        // share one key, with {50, 50} each input has its own.
        manager.ImportSeed(batch, SecureBytes(32, i % state.range(1)), program);
        // The hash is the same for all inputs, so the index alone keeps the outpoints, by which
        // coins are looked up, distinct.
        tx.vin.emplace_back(COutPoint{uint256{}, i});
        coins[tx.vin.back().prevout] = {CTxOut{1'000, GetScriptForP2QR(program)}, 1, false};
    }
    InputErrors errors;
    for (auto _ : state) {
        if (!manager.SignTx(tx, coins, SIGHASH_ALL, errors)) state.SkipWithError("not signed");
    }
    // The inverted rate divides the time by iterations and inputs, so runs with 1 and with 50
    // inputs can be compared.
    state.counters["input"] = benchmark::Counter(
        state.range(0), benchmark::Counter::kIsIterationInvariantRate | benchmark::Counter::kInvert);
}
BENCHMARK(SignInput)->Args({1, 1})->Args({50, 1})->Args({50, 50})->Unit(benchmark::kMillisecond);

// The record's parts are checked against each other.
void LoadPlainKey(benchmark::State& state)
{
    FakeWalletStorage storage;
    QuorvaneP2QRScriptPubKeyMan manager{storage};
    P2QRKeyPair pair;
    pair.SetFromSeed(SecureBytes(32, 1));
    const P2QRKeyRecord record{pair.Seed(), pair.PubKey(), 1};
    const uint256 program = pair.Program();
    for (auto _ : state) benchmark::DoNotOptimize(manager.LoadKey(program, record));
}
BENCHMARK(LoadPlainKey)->Unit(benchmark::kMicrosecond);

} // namespace
