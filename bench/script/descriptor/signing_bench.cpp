/*
 * Measures script signing, with placeholder signatures for several kinds of descriptor and with
 * real ones for a transaction of 300 inputs. A wallet built before the timed loop turns a
 * descriptor into a script and gathers the keys that signing needs. The loops only read it, and
 * each iteration starts from empty signing data or an unsigned copy, so nothing carries over.
 */
#include "crypto/sha256.h"
#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "primitives/transaction.h"
#include "script/descriptor/descriptor.h"
#include "script/signing/sign_script.h"
#include "script/signing/sign_transaction.h"
#include "script/signing/signature_creator.h"
#include "util/checks.h"
#include "util/hex.h"

#include <benchmark/benchmark.h>

#include <map>
#include <string>
#include <vector>

namespace {

// The secret becomes the last of 32 bytes, which makes it a small number. It must not be 0, which
// is no valid secp256k1 key.
CKey PrivateKey(unsigned char secret)
{
    std::vector<unsigned char> bytes(32);
    bytes.back() = secret;
    CKey key;
    key.Set(bytes, true);
    return key;
}

// A descriptor's first script, and all that signing for it takes. "$" stands for another key each time.
struct Wallet {
    explicit Wallet(std::string text)
    {
        SelectSha256Implementation();
        SelectChainParams(ChainType::REGTEST);
        unsigned char secret = 0;
        // Searches from the start each time; it ends because the hex text put in has no "$". In
        // "sh(multi(2,$,$,$))" the keys get the secrets 1, 2 and 3.
        for (size_t position; (position = text.find('$')) != text.npos;) {
            const CKey key = PrivateKey(++secret);
            const CPubKey pubkey = key.ComputePubKey();
            keys.key_map[pubkey.ComputeKeyId()] = key;
            text.replace(position, 1, BytesToHex(pubkey));
        }
        std::string error;
        const auto descriptors = ParseDescriptorString(text, keys, error);
        FATAL_CHECK(descriptors.size() == 1);
        std::vector<CScript> scripts;
        // Here keys is both the provider that is read and the one that receives what the expansion
        // finds, next to the private keys added above.
        FATAL_CHECK(descriptors[0]->ExpandAt(0, keys, scripts, keys));
        script = scripts[0];
    }

    // Declared first so that it is there before the constructor computes public keys, and goes
    // last.
    const SigningContext context;
    FlatSigningProvider keys;
    CScript script;
};

// What a fee estimate does for every coin.
void PlaceholderSignature(benchmark::State& state, const std::string& descriptor)
{
    const Wallet wallet{descriptor};
    for (auto _ : state) {
        InputSigningData data;
        FATAL_CHECK(ProduceScriptSignature(wallet.keys, g_placeholder_creator, wallet.script, data));
    }
}
BENCHMARK_CAPTURE(PlaceholderSignature, pkh, "pkh($)");
BENCHMARK_CAPTURE(PlaceholderSignature, sh_multi, "sh(multi(2,$,$,$))");
BENCHMARK_CAPTURE(PlaceholderSignature, wsh_miniscript, "wsh(and_v(v:pk($),older(10)))");
BENCHMARK_CAPTURE(PlaceholderSignature, tr, "tr($)");

// The second round finds everything signed.
void SignTransaction(benchmark::State& state)
{
    const Wallet wallet{"sh(multi(2,$,$,$))"};
    std::map<COutPoint, UnspentCoin> coins;
    CMutableTransaction unsigned_tx;
    for (uint32_t i = 0; i < 300; ++i) {
        // The index sets the inputs apart, as all name the same transaction hash; the map needs an
        // entry for each.
        unsigned_tx.vin.emplace_back(uint256{}, i);
        coins[unsigned_tx.vin[i].prevout] = {CTxOut{COIN, wallet.script}, 1, false};
    }
    unsigned_tx.vout.emplace_back(COIN, wallet.script);
    for (auto _ : state) {
        // Signing changes the transaction, so each iteration needs an unsigned copy. The rounds
        // within one iteration share it.
        CMutableTransaction tx = unsigned_tx;
        std::map<int, bilingual_str> errors;
        for (int64_t round = 0; round < state.range(0); ++round)
            FATAL_CHECK(SignTransactionInputs(tx, wallet.keys, coins, SIGHASH_DEFAULT, errors));
    }
}
BENCHMARK(SignTransaction)->ArgName("rounds")->Arg(1)->Arg(2)->Unit(benchmark::kMillisecond);

} // namespace
