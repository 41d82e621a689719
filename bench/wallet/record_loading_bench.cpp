/*
 * Times the loading of a wallet's records from an SQLite file. FillFile first writes linked
 * transactions and the names and purposes of their payees. Each iteration then opens the file anew
 * and loads it into a fresh wallet, so opening the database and destroying the wallet count
 * towards the time.
 */
#include "wallet/record_loading.h"

#include "address/address_text.h"
#include "crypto/sha256.h"
#include "kernel/chain_selection.h"
#include "serialize/hash.h"
#include "test/support/temporary_directory.h"
#include "util/checks.h"
#include "wallet/wallet.h"

#include <benchmark/benchmark.h>

#include <cstring>
#include <memory>
#include <vector>

namespace wallet {

namespace {

std::unique_ptr<WalletDatabase> OpenDatabase(const std::filesystem::path& directory)
{
    WalletDatabaseOptions options;
    options.required_format = WalletFileFormat::Sqlite;
    WalletDatabaseStatus status;
    bilingual_str error;
    auto database = OpenWalletDatabase(directory, options, status, error);
    FATAL_CHECK(database);
    return database;
}

// Only bytes 8 to 11 depend on the number, so distinct numbers give distinct hashes.
uint256 NumberedHash(uint32_t number)
{
    uint256 hash;
    std::memcpy(hash.data() + 8, &number, sizeof(number));
    return hash;
}

// Every payment spends an output of the one before it, and pays somebody else and some change.
void FillFile(WalletDatabase& database, uint32_t payments)
{
    const bool filled = RunWithinTxn(database, "filling", [&](WalletBatch& batch) {
        uint256 last;
        for (uint32_t i = 0; i < payments; ++i) {
            const WitnessV0KeyHash payee{Hash160(NumberedHash(i))};
            const std::string address = DestinationToAddress(payee);
            CMutableTransaction tx;
            // The first payment has none before it and names output 5 of the initial hash. Later
            // ones spend output 1, the second entry of vout below.
            tx.vin.emplace_back(COutPoint{last, i == 0 ? 5U : 1U});
            tx.vin[0].scriptWitness.stack = {std::vector<unsigned char>(72), std::vector<unsigned char>(33)};
            tx.vout = {CTxOut{1, ScriptForDestination(payee)}, CTxOut{2, ScriptForDestination(payee)}};
            CWalletTx wtx{MakeTransactionRef(std::move(tx)), TxConfirmed{NumberedHash(i), 1, 1}};
            wtx.order_position = i;
            wtx.time_received = 1'700'000'000 + i;
            last = wtx.GetHash();
            // The first failed write ends the filling with false.
            if (!batch.WriteTxRecord(wtx) || !batch.WriteNameRecord(address, "somebody") ||
                !batch.WritePurposeRecord(address, "send"))
                return false;
        }
        return batch.WriteFlagsRecord(WALLET_FLAG_DESCRIPTORS);
    });
    FATAL_CHECK(filled);
}

void LoadWallet(benchmark::State& state)
{
    SelectSha256Implementation();
    SelectChainParams(ChainType::REGTEST);
    const TemporaryDirectory directory;
    // The database is a temporary that is destroyed at the end of this statement, so it is gone
    // before the loop opens the file again.
    FillFile(*OpenDatabase(directory.Path() / "w"), static_cast<uint32_t>(state.range(0)));
    for (auto _ : state) {
        const auto loaded =
            std::make_shared<CWallet>(/*chain=*/nullptr, "w", OpenDatabase(directory.Path() / "w"));
        // Declared after the wallet, so the batch is destroyed before the wallet whose database it
        // uses.
        WalletBatch batch{loaded->Database()};
        FATAL_CHECK(LoadWalletRecords(*loaded, batch) == WalletLoadStatus::OK);
    }
}
BENCHMARK(LoadWallet)->Arg(100'000)->Unit(benchmark::kMillisecond);

} // namespace

} // namespace wallet
