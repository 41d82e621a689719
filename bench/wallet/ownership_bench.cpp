/*
 * Times the ownership test of a descriptor wallet for one script, which is either its own BECH32
 * address or a foreign key hash.
 */
#include "crypto/sha256.h"
#include "kernel/chain_selection.h"
#include "test/support/memory_wallet_database.h"
#include "util/checks.h"
#include "wallet/wallet.h"

#include <benchmark/benchmark.h>

#include <memory>

namespace wallet {

namespace {

// What every output of every block is asked.
void IsMine(benchmark::State& state, bool own)
{
    SelectSha256Implementation();
    SelectChainParams(ChainType::REGTEST);
    const SigningContext context;
    const auto wallet = std::make_shared<CWallet>(nullptr, "w", std::make_unique<MemoryDatabase>());
    wallet->InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
    wallet->SetupDescriptorScriptPubKeyMans();
    FATAL_CHECK(wallet->GetNewP2QRDestination(""));
    const CScript script =
        ScriptForDestination(own ? *wallet->GetNewDestination(OutputType::BECH32, "") : WitnessV0KeyHash{});
    // Taken once around the loop, so the cost of taking it is not counted in the iterations.
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Checks the answer as well, so a wrong result cannot pass as a fast one.
    for (auto _ : state) FATAL_CHECK((wallet->IsMine(script) != ISMINE_NO) == own);
}
BENCHMARK_CAPTURE(IsMine, foreign, false);
BENCHMARK_CAPTURE(IsMine, own, true);

} // namespace

} // namespace wallet
