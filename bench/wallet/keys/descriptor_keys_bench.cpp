/*
 * Times making, loading and using the descriptor key managers of a wallet. NewWallet sets up its
 * managers inside one database transaction. One benchmark repeats that whole construction, while
 * the other two build it once before the timed loop and then work on its managers.
 */
#include "crypto/sha256.h"
#include "kernel/chain_selection.h"
#include "test/support/fake_wallet_storage.h"
#include "util/checks.h"
#include "wallet/keys/descriptor_key_manager.h"
#include "wallet/records/record_batch.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

namespace wallet {

namespace {

// The keys of a new wallet: 1,000 addresses of each type, and as many for change.
class NewWallet
{
public:
    NewWallet()
    {
        SelectSha256Implementation();
        SelectChainParams(ChainType::REGTEST);
        ExtKey master_key;
        master_key.InitFromSeed(std::vector<unsigned char>(32, 1));
        WalletBatch batch{storage.Database()};
        FATAL_CHECK(batch.TxnBegin());
        // Two passes over four types give eight managers: indexes 0 to 3 are for receiving, 4 to 7
        // for change.
        for (const bool internal : {false, true}) {
            for (const OutputType type :
                 {OutputType::LEGACY, OutputType::P2SH_SEGWIT, OutputType::BECH32, OutputType::BECH32M}) {
                managers.push_back(std::make_unique<DescriptorScriptPubKeyMan>(storage, 1000));
                FATAL_CHECK(managers.back()->SetupDescriptorGeneration(batch, master_key, type, internal));
            }
        }
        FATAL_CHECK(batch.TxnCommit());
    }

    FakeWalletStorage storage;
    std::vector<std::unique_ptr<DescriptorScriptPubKeyMan>> managers;

private:
    // Members are initialised before the constructor's body runs, so the context already exists
    // when the keys are made there.
    const SigningContext m_context;
};

void MakeKeysOfNewWallet(benchmark::State& state)
{
    for (auto _ : state) NewWallet{};
}
BENCHMARK(MakeKeysOfNewWallet)->Unit(benchmark::kMillisecond);

void LoadKeysOfWallet(benchmark::State& state)
{
    const NewWallet wallet;
    for (auto _ : state) {
        FakeWalletStorage storage;
        for (const auto& manager : wallet.managers) {
            const WalletDescriptor descriptor = manager->CopyWalletDescriptor();
            DescriptorScriptPubKeyMan loaded{storage, descriptor, 1000};
            loaded.LoadCache(descriptor.cache);
        }
    }
}
BENCHMARK(LoadKeysOfWallet)->Unit(benchmark::kMillisecond);

void HandOutAddress(benchmark::State& state)
{
    const NewWallet wallet;
    // Index 2 is the receiving BECH32 manager, as the constructor adds LEGACY, P2SH_SEGWIT and
    // BECH32 in this order.
    for (auto _ : state) FATAL_CHECK(wallet.managers[2]->GetNewDestination(OutputType::BECH32));
}
BENCHMARK(HandOutAddress)->Unit(benchmark::kMicrosecond);

} // namespace

} // namespace wallet
