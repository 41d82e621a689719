/*
 * Turns legacy wallets into descriptor wallets on a fake chain and checks what becomes of coins,
 * labels, files and loaded wallets, when it works and when it fails. A test creates a wallet
 * through the fixture, imports keys or scripts, pays them with Fund, and drops its references
 * before Migrate runs. The outcome is judged from outside: by the error text, by balances, by
 * signing a fresh coin and by the list of files. The wallets share one context, and their
 * directory is a process-wide option, so the fixture unloads them and withdraws that option at the
 * end.
 */
#include "wallet/migration.h"

#include "common/args.h"
#include "kernel/chain_selection.h"
#include "script/p2qr_scripts.h"
#include "script/templates.h"
#include "test/support/fake_chain.h"
#include "test/support/temporary_directory.h"
#include "util/hex.h"
#include "wallet/balances.h"
#include "wallet/keys/p2qr_key_pair.h"
#include "wallet/wallet.h"
#include "wallet/wallet_opening.h"

#include <gmock/gmock.h>

#include <algorithm>
#include <array>
#include <fstream>

namespace fs = std::filesystem;

namespace wallet {
namespace {

using testing::ElementsAre;
using testing::HasSubstr;

// Legacy wallets in files of their own, on a fake chain.
class WalletMigration : public testing::Test
{
protected:
    // The wallet directory goes into the process-wide arguments, the key pool size into the
    // fixture's own. The context holds plain pointers to the chain and these arguments, so both
    // have to live as long as a wallet uses them.
    WalletMigration()
    {
        SelectChainParams(ChainType::REGTEST);
        g_process_args.ForceOption("-walletdir", directory.Path().string());
        args.ForceOption("-keypool", "2");
        context.chain = &chain;
        context.args = &args;
    }
    // This body runs before the members are destroyed, so the chain, the arguments and the
    // directory still exist while the wallets go. Unregistering shortens the list, which ends the
    // loop. The directory option must go as well, or it would name a deleted directory in the
    // tests that follow in this process.
    ~WalletMigration() override
    {
        while (!context.wallets.empty()) Unload(context.wallets.back()->GetName());
        g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.forced.erase("walletdir"); });
    }

    WalletRef Create(const std::string& name, const char* passphrase = "",
                     WalletFileFormat format = WalletFileFormat::Berkeley, uint64_t flags = 0)
    {
        WalletDatabaseOptions options;
        options.required_format = format;
        options.must_create = true;
        options.creation_flags = flags;
        options.creation_passphrase = MakeSecureText(passphrase);
        WalletDatabaseStatus status{};
        const WalletRef wallet = CreateWallet(context, name, {}, options, status, error, warnings);
        EXPECT_TRUE(wallet) << error.untranslated;
        // With a birth time of zero no block counts as older than the wallet, whatever time the
        // fake chain gives it.
        wallet->NoteBirthTime(0);
        return wallet;
    }
    WalletRef Load(const std::string& name)
    {
        WalletDatabaseOptions options;
        options.must_exist = true;
        WalletDatabaseStatus status{};
        const WalletRef wallet = LoadWalletByName(context, name, {}, options, status, error, warnings);
        EXPECT_TRUE(wallet) << error.untranslated;
        return wallet;
    }
    void Unload(const std::string& name)
    {
        WalletRef wallet = FindLoadedWallet(context, name);
        UnregisterWallet(context, wallet, {}, warnings);
        // Hands over the last reference of this function and waits for the others to go. A test
        // that still held a WalletRef to the same wallet in a variable would block here, which is
        // why the tests keep theirs in inner scopes or temporaries.
        WaitForWalletRelease(std::move(wallet));
    }
    // The error's text; empty when it worked.
    std::string Migrate(const std::string& name, const char* passphrase = "")
    {
        const auto migrated = MigrateWalletToDescriptors(name, MakeSecureText(passphrase), context);
        return OutcomeErrorText(migrated).untranslated;
    }

    TransactionRef Pay(const COutPoint& coin, CAmount coins, const CScript& script)
    {
        CMutableTransaction tx;
        tx.vin.emplace_back(coin, CScript{} << OP_1);
        tx.vout.emplace_back(coins * COIN, script);
        return MakeTransactionRef(std::move(tx));
    }
    // Gives the script a coin in a block.
    COutPoint Fund(CAmount coins, const CScript& script)
    {
        // The spent coin is made up. Its rising index gives two payments of the same amount to the
        // same script different hashes, so that they count as two transactions.
        const TransactionRef tx = Pay({uint256{}, ++m_serial}, coins, script);
        chain.Connect({tx});
        return {tx->GetHash(), 0};
    }
    static CScript NewScript(const WalletRef& wallet, const std::string& label = "")
    {
        return ScriptForDestination(*wallet->GetNewDestination(OutputType::BECH32, label));
    }
    CAmount Trusted(const std::string& name) const
    {
        // Whole coins, any fraction is cut off. Watched coins are not part of this sum, and the
        // wallet must be loaded.
        return ComputeBalance(*FindLoadedWallet(context, name)).mine_trusted / COIN;
    }
    // A coin that it gets now.
    bool CanSpend(const std::string& name, const CScript& script)
    {
        // Pays the script one coin in a new block and then spends that coin back to the same
        // script. The wallet has to notice the block first, because it signs with the coins it
        // knows. The extra coin stays in the balance, so balances are to be checked before this
        // call.
        CMutableTransaction tx{*Pay(Fund(1, script), 1, script)};
        const WalletRef wallet = FindLoadedWallet(context, name);
        const UniqueLock lock{wallet->m_wallet_mutex};
        return wallet->SignWithWalletCoins(tx);
    }
    static std::string LabelOf(const WalletRef& wallet, const TxDestination& destination)
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        const AddressBookEntry* entry = wallet->LookupAddressBookEntry(destination);
        // A missing entry reads "none", which keeps it apart from an entry whose label is empty.
        return entry ? *entry->label : "none";
    }
    std::vector<std::string> Files() const
    {
        std::vector<std::string> names;
        for (const auto& entry : fs::recursive_directory_iterator{directory.Path()}) {
            const std::string name = entry.path().lexically_relative(directory.Path()).string();
            // Looks for these parts anywhere in the relative path, so that whatever lies below a
            // "database" directory is left out too. A wallet's name in a test must not contain one
            // of them.
            const bool of_library =
                std::ranges::any_of(std::array{"database", "db.log", ".walletlock", "-journal"},
                                    [&](const char* part) { return name.find(part) != std::string::npos; });
            if (entry.is_regular_file() && !of_library) names.push_back(name);
        }
        // A directory is walked in no fixed order, and the lists are compared element by element.
        std::ranges::sort(names);
        return names;
    }

    const SigningContext signing;
    const TemporaryDirectory directory;
    FakeChain chain;
    ArgsManager args;
    WalletContext context;
    bilingual_str error;
    // Collects over all steps of a test. Whoever looks for the warning of one step has to clear it
    // before.
    std::vector<bilingual_str> warnings;

private:
    uint32_t m_serial{0};
};

// The amounts are powers of two, so a sum tells which coins are in it. What the wallet can sign
// for stays in "l", the watched address moves to "l_watchonly", and a script it knows without
// holding all the keys moves to "l_solvables".
TEST_F(WalletMigration, EachNewWalletGetsWhatItCanSpendOrWatch)
{
    const TxDestination payee = PKHash{Blob160{}};
    const TxDestination watched = PKHash{CKey::GenerateRandom().ComputePubKey()};
    const CKey keys[]{CKey::GenerateRandom(), CKey::GenerateRandom(), CKey::GenerateRandom()};
    const CScript own_multisig = MultisigScript(2, {keys[0].ComputePubKey(), keys[1].ComputePubKey()});
    const CScript one_key = ScriptForRawPubKey(keys[1].ComputePubKey());
    // One signature would do and the wallet has keys[0], yet it lacks keys[2]. The script
    // therefore counts as solvable and not as the wallet's own.
    const CScript shared_multisig = MultisigScript(1, {keys[0].ComputePubKey(), keys[2].ComputePubKey()});
    {
        const WalletRef wallet = Create("l");
        ASSERT_TRUE(wallet);
        for (const CKey& key : {keys[0], keys[1]}) {
            wallet->ImportPrivateKeys({{key.ComputePubKey().ComputeKeyId(), key}}, 1);
        }
        wallet->ImportRedeemScripts({own_multisig, shared_multisig, one_key}, 1);
        wallet->ImportScriptsWithLabel("watched", {ScriptForDestination(watched)}, false, true, 1);
        wallet->StoreAddressBookEntry(payee, "payee", AddressPurpose::SEND);

        Fund(1, NewScript(wallet, "own"));
        Fund(2, ScriptForDestination(PKHash{keys[0].ComputePubKey()}));
        Fund(4, ScriptForDestination(ScriptHash{own_multisig}));
        Fund(8, ScriptForDestination(*wallet->GetNewP2QRDestination("p2qr")));
        const COutPoint watched_coin = Fund(16, ScriptForDestination(watched));
        // Spent as a whole, without change.
        chain.Connect({Pay(Fund(32, NewScript(wallet)), 32, ScriptForDestination(payee))});

        const UniqueLock lock{wallet->m_wallet_mutex};
        WalletBatch batch{wallet->Database()};
        wallet->LockOutput(watched_coin, &batch);
    }
    // 1 + 2 + 4 + 8. The 16 are only watched, and the 32 have been spent again.
    ASSERT_EQ(Trusted("l"), 15);
    // As a migration leaves it that is killed on the way.
    std::ofstream{directory.Path() / "l/wallet.dat.migrating"} << "half a wallet";

    ASSERT_EQ(Migrate("l"), "");
    EXPECT_EQ(Trusted("l"), 15);
    EXPECT_EQ(Trusted("l_watchonly"), 16);
    // Paid after the migration, so this shows that the new wallet follows the chain. The script
    // was imported as a redeem script and is also recognised in its witness form.
    Fund(64, ScriptForDestination(WitnessV0ScriptHash{shared_multisig}));
    EXPECT_EQ(Trusted("l_solvables"), 64);
    // Six are the four coins that make 15, the payment of 32 and the transaction that spent it.
    // The other two wallets have one each, the watched coin and the payment just made.
    for (const auto& [name, transactions] : {std::pair{"l", 6}, {"l_watchonly", 1}, {"l_solvables", 1}}) {
        const WalletRef wallet = FindLoadedWallet(context, name);
        const UniqueLock lock{wallet->m_wallet_mutex};
        EXPECT_EQ(wallet->Transactions().size(), transactions) << name;
        for (const auto& [txid, wtx] : wallet->Transactions()) {
            EXPECT_TRUE(wallet->ReadWholeTransaction(wtx)) << name;
        }
        // The lock follows its coin to the watching wallet. The payee belongs to nobody here, so
        // its label is copied to all three, while the label of the watched address goes along with
        // that address.
        EXPECT_EQ(wallet->ListLockedOutputs().size(), name == std::string{"l_watchonly"} ? 1 : 0) << name;
        EXPECT_EQ(LabelOf(wallet, payee), "payee") << name;
        EXPECT_EQ(LabelOf(wallet, watched), name == std::string{"l_watchonly"} ? "watched" : "none") << name;
    }
    // The list is exact, so the half-written file from above must be gone. One further file stays
    // beside the migrated wallet. A slash sorts before an underscore, hence the order.
    EXPECT_THAT(Files(), ElementsAre(HasSubstr("l/l_"), "l/wallet.dat", "l_solvables/wallet.dat",
                                     "l_watchonly/wallet.dat"));
    // Files() leaves this directory out, so it needs a check of its own.
    EXPECT_FALSE(fs::exists(directory.Path() / "l/database"));
    EXPECT_EQ(Migrate("l"), "Error: This wallet is already a descriptor wallet");

    // The same keys as before lead to the new addresses.
    Unload("l");
    const WalletRef again = Load("l");
    EXPECT_EQ(Trusted("l"), 15);
    EXPECT_TRUE(again->GetNewDestination(OutputType::BECH32M, ""));
    EXPECT_EQ(again->GetVersion(), LATEST_WALLET_VERSION);
    for (const CScript& script : {own_multisig, one_key})
        EXPECT_TRUE(CanSpend("l", ScriptForDestination(ScriptHash{script})));
}

// Without the descriptor flag a wallet is a legacy one, even in an SQLite file, so the kind of
// file must not decide whether there is something to migrate.
TEST_F(WalletMigration, AnOldWalletMayLieInAFileOfTheNewKind)
{
    CScript script;
    {
        const WalletRef wallet = Create("l", "", WalletFileFormat::Sqlite);
        script = NewScript(wallet);
        Fund(3, script);
    }
    // The first round migrates the loaded wallet. The second finds it unloaded and must refuse it,
    // as it has descriptors by now.
    for (const bool loaded : {true, false}) {
        if (!loaded) Unload("l");
        EXPECT_EQ(Migrate("l"), loaded ? "" : "Error: This wallet is already a descriptor wallet");
    }
    Load("l");
    EXPECT_EQ(Trusted("l"), 3);
    EXPECT_TRUE(CanSpend("l", script));
}

TEST_F(WalletMigration, AnAddressThatWasWatchedBeforeItsKeyCameIsNotCountedTwice)
{
    P2QRKeyPair pair;
    ASSERT_TRUE(pair.MakeNew());
    const CScript script = GetScriptForP2QR(pair.Program());
    const CScript wrapped = GetScriptForP2SHCarriedP2QR(pair.Program());
    // Also in a wallet that has no other keys.
    for (const bool blank : {false, true}) {
        const std::string name = blank ? "blank" : "l";
        {
            const WalletRef wallet =
                Create(name, "", WalletFileFormat::Berkeley, blank ? WALLET_FLAG_BLANK_WALLET : 0);
            if (!blank) wallet->ImportScriptsWithLabel("", {script, wrapped}, false, true, 1);
            uint256 program;
            WalletBatch batch{wallet->Database()};
            ASSERT_TRUE(wallet->ImportP2QRSeed(batch, pair.Seed(), "", program));
            Fund(2, script);
            Fund(1, wrapped);
        }
        const CAmount before = Trusted(name);
        // Both rounds use the same seed and chain, so the second wallet may also find the coins of
        // the first round and have more than 2 + 1. What counts is that the sum is the same after
        // the migration.
        EXPECT_GE(before, 3);
        ASSERT_EQ(Migrate(name), "");
        EXPECT_EQ(Trusted(name), before);
        EXPECT_FALSE(FindLoadedWallet(context, name + "_watchonly"));
        EXPECT_TRUE(CanSpend(name, script));
    }
}

TEST_F(WalletMigration, DamagedKeysAreNamedAndStayWhereTheyAre)
{
    for (const char* name : {"key", "master key"}) {
        const CKey key = CKey::GenerateRandom();
        const CPubKey pubkey = key.ComputePubKey();
        {
            const WalletRef wallet = Create(name, "secret");
            ASSERT_TRUE(wallet->UnlockWithPassphrase("secret"));
            wallet->ImportPrivateKeys({{pubkey.ComputeKeyId(), key}}, 1);
            Fund(3, NewScript(wallet));
            WalletBatch batch{wallet->Database()};
            if (std::string{name} == "key") {
                ASSERT_TRUE(batch.EraseCryptedKeyRecord(pubkey));
                // Right in length, as a secret of 32 bytes takes 48 once it is padded and
                // encrypted, but the passphrase does not lead to the key from it. The error must
                // therefore come from checking the content.
                ASSERT_TRUE(batch.WriteCryptedKeyRecord(pubkey, std::vector<unsigned char>(48), {}));
            } else {
                ASSERT_TRUE(batch.EraseMasterKeyRecord(1));
            }
        }
        const std::vector<std::string> files = Files();
        EXPECT_THAT(Migrate(name, "secret"),
                    HasSubstr(std::string{name} == "key" ? BytesToHex(pubkey) : "The master key"));
        // No copy or half-made wallet may be left behind, and the balance below needs the wallet
        // to be loaded again or still.
        EXPECT_EQ(Files(), files);
        EXPECT_EQ(Trusted(name), 3);
    }
}

// The unnamed wallet has a watched address and so needs a second wallet called "_watchonly", a
// name that is already taken. Its own file lies in the directory that also holds the others, so
// undoing the attempt must not clear that directory.
TEST_F(WalletMigration, AFailureLeavesTheUnnamedWalletAndItsNeighbourAsTheyWere)
{
    for (const char* name : {"", "other", "_watchonly"}) {
        const WalletRef wallet = Create(name);
        Fund(3, NewScript(wallet));
        const TxDestination watched = PKHash{CKey::GenerateRandom().ComputePubKey()};
        wallet->ImportScriptsWithLabel("", {ScriptForDestination(watched)}, false, true, 1);
    }
    const std::vector<std::string> files = Files();
    EXPECT_THAT(Migrate(""), HasSubstr("Wallet file creation failed: Failed to create database path"));
    EXPECT_EQ(Files(), files);
    for (const char* name : {"", "other", "_watchonly"}) {
        ASSERT_TRUE(FindLoadedWallet(context, name)) << name;
        EXPECT_EQ(Trusted(name), 3) << name;
    }
}

TEST_F(WalletMigration, AWalletThatDoesNotLoadAfterwardsIsTheLegacyOneAgain)
{
    Fund(7, NewScript(Create("l")));
    const std::vector<std::string> files = Files();
    // Too little, which shows only beside a node.
    args.ForceOption("-paytxfee", "0.00000001");
    EXPECT_THAT(Migrate("l"), HasSubstr("must be at least"));

    // The same option would stop this load as well. That Load is needed at all shows that the
    // failed migration left the wallet unloaded.
    args.ForceOption("-paytxfee", "1");
    EXPECT_TRUE(Load("l")->IsLegacy());
    EXPECT_EQ(Trusted("l"), 7);
    EXPECT_EQ(Files(), files);
}

TEST_F(WalletMigration, AnAddressOfTheNewWalletOutlivesAStopWhileTheOthersAreLoaded)
{
    const TxDestination watched = PKHash{CKey::GenerateRandom().ComputePubKey()};
    Create("l")->ImportScriptsWithLabel("", {ScriptForDestination(watched)}, false, true, 1);
    Unload("l");
    // These have yet to be searched.
    Fund(1, ScriptForDestination(watched));
    Fund(1, ScriptForDestination(watched));

    std::optional<TxDestination> given;
    // The first wallet named "l" to be loaded hands out an address and then makes the chain stop,
    // which cuts short what follows. The handler has to stay in a variable to remain connected
    // during Migrate.
    const auto handler = HandleLoadWallet(context, [&](const WalletRef& wallet) {
        if (wallet->GetName() != "l" || given) return;
        given = *wallet->GetNewP2QRDestination("rent", /*label_wrapper=*/false);
        chain.is_stopping = true;
    });
    // The result is not looked at, because the stop may let it succeed or fail. In either case an
    // address once given out must still belong to "l".
    Migrate("l");
    chain.is_stopping = false;
    ASSERT_TRUE(given);
    const WalletRef loaded = FindLoadedWallet(context, "l");
    EXPECT_TRUE((loaded ? loaded : Load("l"))->IsMineDestination(*given));
}

TEST_F(WalletMigration, ASearchThatLacksPrunedBlocksEndsWithItsWarningsFirst)
{
    const CScript watched = ScriptForDestination(PKHash{CKey::GenerateRandom().ComputePubKey()});
    {
        const WalletRef wallet = Create("l");
        wallet->ImportScriptsWithLabel("", {watched}, false, true, 1);
        for (int i = 0; i < 5; ++i) Fund(1, watched);
        // An empty locator names no block as seen, and the rescan runs while the chain is
        // stopping. Together they leave the wallet with a search that is not finished.
        wallet->stateFlushed(ChainstateRole::NORMAL, {});
        chain.is_stopping = true;
        RescanReserver reserver{*wallet};
        ASSERT_TRUE(reserver.tryReserve());
        wallet->RescanFromTime(0, reserver, /*update=*/true);
        chain.is_stopping = false;
    }
    Unload("l");
    chain.first_stored_height = 4;
    // The migration does not go on with an open search whose blocks are partly gone, but sends the
    // user to load the wallet first. That load ends the search with a warning, after which the
    // migration works.
    EXPECT_THAT(Migrate("l"), HasSubstr("Load the wallet"));
    warnings.clear();
    Load("l");
    EXPECT_TRUE(std::ranges::any_of(warnings, [](const bilingual_str& warning) {
        return warning.untranslated.find("before block 4 may be missing") != std::string::npos;
    }));
    ASSERT_EQ(Migrate("l"), "");
    // All five coins are there, although blocks below height 4 can no longer be read: the
    // transactions come from the legacy wallet.
    EXPECT_EQ(Trusted("l_watchonly"), 5);
}

TEST_F(WalletMigration, AnEncryptedWalletStaysEncrypted)
{
    const TxDestination address = *Create("l", "secret")->GetNewDestination(OutputType::BECH32, "");
    Fund(5, ScriptForDestination(address));
    EXPECT_EQ(Migrate("l", "wrong"),
              "Error: Wallet decryption failed, the wallet passphrase was not provided or "
              "was incorrect.");
    EXPECT_TRUE(FindLoadedWallet(context, "l")->IsLegacy());

    ASSERT_EQ(Migrate("l", "secret"), "");
    const WalletRef wallet = FindLoadedWallet(context, "l");
    EXPECT_TRUE(wallet->IsKeysLocked());
    EXPECT_EQ(Trusted("l"), 5);
    ASSERT_TRUE(wallet->UnlockWithPassphrase(MakeSecureText("secret")));
    // A witness address and a PKHash of one key hold the same 20-byte hash, so the address can be
    // turned into the form that message signing takes.
    const PKHash key{Blob160{std::get<WitnessV0KeyHash>(address)}};
    std::string signature;
    EXPECT_EQ(wallet->SignMessageText("hello", key, signature), MessageSigningResult::Ok);
}

} // namespace
} // namespace wallet
