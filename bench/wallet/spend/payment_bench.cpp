/*
 * Times the building of payments from a wallet that holds many P2QR coins and keeps its records in
 * an SQLite file. The fixture attaches the wallet to a chain in memory while it is still without
 * coins, and then connects the coins and a run of empty blocks. BuildPayment only asks for a
 * transaction and connects nothing, so the chain stays the same between iterations.
 */
#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "script/p2qr_scripts.h"
#include "system/fast_random.h"
#include "test/support/fake_chain.h"
#include "test/support/temporary_directory.h"
#include "wallet/db/sqlite.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/transaction_building.h"
#include "wallet/wallet.h"

#include <benchmark/benchmark.h>

#include <memory>
#include <vector>

namespace wallet {
namespace {

constexpr int COINS{100'000};

// A wallet of 100,000 coins from a hundredth to one, at a thousand addresses.
class LargeWallet
{
public:
    LargeWallet()
    {
        m_wallet->InitWalletFlags(WALLET_FLAG_DESCRIPTORS);
        std::vector<CScript> scripts;
        for (int i = 0; i < 1'000; ++i) {
            scripts.push_back(GetScriptForP2QR(m_wallet->GetNewP2QRDestination("")->program));
        }
        m_wallet->NoteBirthTime(0);
        bilingual_str error;
        std::vector<bilingual_str> warnings;
        m_wallet->AttachToChain(m_chain, false, error, warnings);

        FastRandomGenerator random{true};
        std::vector<TransactionRef> block;
        for (uint32_t i = 0; i < COINS; ++i) {
            CMutableTransaction tx;
            // The index gives each transaction a different input, so no two of them are equal even
            // if amount and script agree.
            tx.vin.emplace_back(COutPoint{uint256{}, i});
            // A draw of 0 gives a hundredth of a coin, a draw of 99 one whole coin.
            tx.vout.emplace_back(COIN / 100 * static_cast<CAmount>(1 + random.UniformBelow(100)),
                                 scripts[i % scripts.size()]);
            block.push_back(MakeTransactionRef(std::move(tx)));
        }
        m_chain.Connect(std::move(block));
        for (int i = 0; i < 110; ++i) m_chain.Connect({});
    }
    ~LargeWallet() { m_wallet->DetachFromChain(); }

    CWallet& Get() { return *m_wallet; }

private:
    // Called while m_wallet is initialised, so m_directory must be declared above it. The chain
    // parameters are selected here because this argument is evaluated before the wallet's
    // constructor runs.
    std::unique_ptr<WalletDatabase> MakeDatabase()
    {
        SelectChainParams(ChainType::REGTEST);
        auto database = std::make_unique<SQLiteDatabase>(m_directory.Path(), m_directory.Path() / "wallet.dat",
                                                         WalletDatabaseOptions{});
        database->Open();
        return database;
    }

    const SigningContext m_signing;
    const TemporaryDirectory m_directory;
    FakeChain m_chain;
    std::shared_ptr<CWallet> m_wallet =
        std::make_shared<CWallet>(&m_chain, "bench", MakeDatabase());
};

// What sendtoaddress does apart from signing and writing.
void BuildPayment(benchmark::State& state)
{
    // Static, so the wallet is filled once and then serves both arguments and repeated calls of
    // this function by the benchmark library.
    static LargeWallet wallet;
    const std::vector<SpendRecipient> recipients{{QuorvaneP2QRDestination{}, state.range(0) * COIN, false}};
    for (auto _ : state) {
        const auto payment = BuildTransaction(wallet.Get(), recipients, {}, {}, false);
        if (!payment) state.SkipWithError(OutcomeErrorText(payment).untranslated.c_str());
    }
}
BENCHMARK(BuildPayment)->Arg(1)->Arg(1'000)->Unit(benchmark::kMillisecond);

} // namespace
} // namespace wallet
