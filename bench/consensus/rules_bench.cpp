/*
 * Times three consensus computations: the work for the next header, the context-free checks of one
 * huge transaction, and the check of one signed input. Each benchmark builds its chain,
 * transaction or keys ahead of the timed loop, so that the loop holds just the call under test.
 * The benchmarks share no state.
 */
#include "chain/block_index.h"
#include "consensus/p2qr_sighash.h"
#include "consensus/p2qr_spend.h"
#include "consensus/proof_of_work.h"
#include "consensus/transaction_sanity.h"
#include "crypto/mldsa87.h"
#include "primitives/transaction.h"
#include "script/p2qr_scripts.h"

#include <benchmark/benchmark.h>

#include <string>
#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

// The work of one header while headers are synchronised.
void NextTarget(benchmark::State& state)
{
    Consensus::ConsensusParams params;
    params.powTargetLimit = uint256{"00000000ffffffffffffffffffffffffffffffffffffffffffffffffffffffff"};
    params.targetSpacing = 60;
    std::vector<CBlockIndex> chain(100);
    // The vector has its full size before the loop, so the pointers in pprev stay valid; growing
    // it here would leave them dangling.
    for (size_t i = 0; i < chain.size(); ++i) {
        chain[i].nHeight = static_cast<int32_t>(i);
        chain[i].pprev = i > 0 ? &chain[i - 1] : nullptr;
        // Blocks come every 55 seconds against a target of 60, so the timestamps run slightly
        // ahead of schedule.
        chain[i].nTime = static_cast<uint32_t>(1'800'000'000 + 55 * i);
        chain[i].nBits = 0x1b0404cb;
    }
    for (auto _ : state) benchmark::DoNotOptimize(ComputeNextWork(&chain.back(), nullptr, params));
}
BENCHMARK(NextTarget);

// The largest number of inputs that fits a transaction.
void SanityOfManyInputs(benchmark::State& state)
{
    CMutableTransaction tx;
    uint64_t mixer = 1;
    for (int i = 0; i < 780'000; ++i) {
        uint256 txid;
        // The top byte of a 64-bit generator fills each txid, which gives the inputs no sorted
        // order. They differ in any case, since the output index i never repeats.
        for (unsigned char& byte : txid)
            byte = static_cast<unsigned char>((mixer = mixer * 6364136223846793005 + 1) >> 56);
        tx.vin.emplace_back(txid, i);
    }
    tx.vout.emplace_back(1, GetScriptForP2QR(uint256{}));
    const CTransaction finished{std::move(tx)};
    for (auto _ : state) {
        TxValidationState result;
        benchmark::DoNotOptimize(CheckTransactionSanity(finished, result));
    }
}
BENCHMARK(SanityOfManyInputs)->Unit(benchmark::kMillisecond);

// One input of a payment, signature included.
void P2QRSpend(benchmark::State& state)
{
    Bytes public_key, secret_key, signature;
    MLDSA87KeyGenFromSeed(Bytes(MLDSA87_SEED_SIZE, 1), public_key, secret_key);
    const std::vector<CTxOut> spent{{1'000, GetScriptForP2QR(ComputeP2QRProgram(public_key))}};
    CMutableTransaction tx;
    // Input 0 spends spent[0]; the two lists must keep the same order and length.
    tx.vin.emplace_back(uint256{Bytes(32, 1)}, 0);
    tx.vout.emplace_back(900, spent[0].scriptPubKey);
    // The hash to sign needs a finished transaction, and the signature can enter scriptSig only
    // after that hash exists. Hence there are two transactions, one before and one after signing.
    const CTransaction unsigned_tx{tx};
    MLDSA87Sign(secret_key,
                SignatureHash(unsigned_tx, 0, spent[0], spent, BuildSighashMidstate(unsigned_tx, spent)),
                signature);
    tx.vin[0].scriptSig = ScriptFromParts(signature, public_key);
    const CTransaction signed_tx{tx};
    // Built once outside the loop, so its cost is not part of the figure.
    const P2QRSighashMidstate midstate{BuildSighashMidstate(signed_tx, spent)};
    std::string error;
    for (auto _ : state) {
        if (!VerifyP2QRSpend(signed_tx, 0, spent[0], spent, midstate, error, true))
            state.SkipWithError(error.c_str());
    }
}
BENCHMARK(P2QRSpend)->Unit(benchmark::kMicrosecond);

} // namespace
