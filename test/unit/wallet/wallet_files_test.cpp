/*
 * Tests how wallet names become paths and how wallets are created, loaded, unloaded and opened at
 * a start. Different spellings of a name must lead to one folder, so that no wallet is overwritten
 * or opened twice. The fixture works in a temporary wallet directory with a fake chain that also
 * holds the settings. Its helpers leave their results in status, error and warnings, which the
 * tests read after a call has failed.
 */
#include "wallet/wallet_files.h"

#include "common/args.h"
#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "system/files.h"
#include "test/support/fake_chain.h"
#include "test/support/temporary_directory.h"
#include "wallet/start_and_stop.h"
#include "wallet/wallet.h"
#include "wallet/wallet_opening.h"

#include <gmock/gmock.h>

#include <fstream>

#include <unistd.h>

namespace fs = std::filesystem;

namespace wallet {
namespace {

using testing::HasSubstr;

class WalletNames : public testing::Test
{
protected:
    WalletNames()
    {
        SelectChainParams(ChainType::REGTEST);
        g_process_args.ForceOption("-walletdir", wallets.string());
        args.ForceOption("-keypool", "2");
        context.chain = &chain;
        context.args = &args;
        fs::create_directory(wallets);
    }
    ~WalletNames() override
    {
        // Wallets are closed while the chain and their directory still exist. The directory option
        // sits in the process-wide arguments, so it is taken out again; otherwise later tests
        // would look in a folder that is gone.
        UnloadAllWallets(context);
        g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.forced.erase("walletdir"); });
    }

    WalletRef Create(const std::string& name)
    {
        WalletDatabaseOptions options;
        options.must_create = true;
        options.creation_flags = WALLET_FLAG_DESCRIPTORS;
        return CreateWallet(context, name, {}, options, status, error, warnings);
    }
    WalletRef Load(const std::string& name)
    {
        WalletDatabaseOptions options;
        options.must_exist = true;
        return LoadWalletByName(context, name, /*load_on_start=*/true, options, status, error, warnings);
    }
    void Unload(const std::string& name)
    {
        WalletRef wallet = FindLoadedWallet(context, name);
        // The empty argument leaves the list of wallets to open at a start as it is, which
        // AStartLoadsEachWalletOnce relies on.
        UnregisterWallet(context, wallet, {}, warnings);
        // Hands over the reference held here too, since keeping it would keep the wallet alive.
        WaitForWalletRelease(std::move(wallet));
    }
    std::vector<std::string> LoadedNames() const
    {
        std::vector<std::string> names;
        for (const WalletRef& wallet : ListLoadedWallets(context)) names.push_back(wallet->GetName());
        return names;
    }

    const SigningContext signing;
    const TemporaryDirectory directory;
    // Canonical because the temporary path may itself contain symlinks, while the resolved paths
    // compared with it do not.
    const fs::path wallets = fs::canonical(directory.Path()) / "wallets";
    FakeChain chain;
    ArgsManager args;
    // Points to chain and args, which are declared earlier and therefore outlive it.
    WalletContext context;
    WalletDatabaseStatus status{};
    bilingual_str error;
    std::vector<bilingual_str> warnings;
};

TEST_F(WalletNames, LeadToOnePathHoweverTheyAreWritten)
{
    fs::create_directories(wallets / "shop");
    fs::create_directory_symlink("shop", wallets / "link");
    // This link has no target and the next one leads to itself, so neither can be resolved to a
    // folder.
    fs::create_directory_symlink("missing", wallets / "nowhere");
    fs::create_symlink("loop", wallets / "loop");
    for (const char* file : {"old", "wallet.dat", "shop/wallet.dat"}) WriteWholeFile(wallets / file, "");
    const std::pair<std::string, std::string> cases[]{
        {"shop", "shop"},
        {"shop/", "shop"},
        {"./shop/.", "shop"},
        {wallets / "shop", "shop"},
        {"link", "shop"},
        {"missing/../shop", "shop"},
        {"missing/../link", "shop"},
        {"new//", "new"},
        {"a/../new/.", "new"},
        {"link/new", "shop/new"},
        {"./old", "old"},
    };
    for (const auto& [name, expected] : cases) {
        const util::Outcome<fs::path> path = ResolveWalletPath(name);
        ASSERT_TRUE(path) << name;
        EXPECT_EQ(*path, wallets / expected) << name;
    }
    // These all mean the wallet directory itself. A wallet.dat at the top stands for the folder
    // around it, while shop/wallet.dat is refused below.
    for (const char* name : {"", ".", "shop/..", "wallet.dat"})
        EXPECT_EQ(*ResolveWalletPath(name), wallets) << name;
    // The length 6 keeps the null byte and the x in the last name. Without it the string would end
    // after "shop", which is a valid name.
    for (const std::string& name : {std::string{"nowhere"}, std::string{"loop"}, std::string{"loop/new"},
                                    std::string{"shop/wallet.dat"}, std::string{"shop\0x", 6}}) {
        EXPECT_THAT(OutcomeErrorText(ResolveWalletPath(name)).untranslated, HasSubstr("Invalid -wallet path"))
            << name;
    }

    fs::remove_all(wallets);
    EXPECT_THAT(OutcomeErrorText(ResolveWalletPath("shop")).untranslated, HasSubstr("does not exist"));
}

TEST_F(WalletNames, ANewWalletNeverTakesThePlaceOfAnother)
{
    const TxDestination address = *Create("savings")->GetNewDestination(OutputType::BECH32, "");
    // Tried with the wallet open and then closed: an open one could be found in the list of loaded
    // wallets, a closed one only on disk.
    for (const bool is_loaded : {true, false}) {
        if (!is_loaded) Unload("savings");
        for (const char* name : {"savings/", "missing/../savings"}) {
            EXPECT_FALSE(Create(name)) << name;
            EXPECT_THAT(error.untranslated, HasSubstr("Database already exists")) << name;
        }
    }
    const WalletRef wallet = Load("savings");
    ASSERT_TRUE(wallet) << error.untranslated;
    const UniqueLock lock{wallet->m_wallet_mutex};
    // The address came from the first wallet, so recognizing it shows that the refused attempts
    // left its keys in place.
    EXPECT_EQ(wallet->IsMineDestination(address), ISMINE_SPENDABLE);
}

// Its keys live on in a file without a name.
TEST_F(WalletNames, ALoadedWalletKeepsItsNameWhenItsFolderIsGone)
{
    ASSERT_TRUE(Create("shop")) << error.untranslated;
    fs::rename(wallets / "shop", wallets / "moved");
    // The path is free on disk now, so only the wallet still loaded under it can stand in the way.
    EXPECT_FALSE(Create("shop"));
    EXPECT_FALSE(Load("./shop"));
    EXPECT_EQ(status, WalletDatabaseStatus::AlreadyLoaded);
    fs::rename(wallets / "moved", wallets / "shop");
}

TEST_F(WalletNames, OneAtATimeUsesThem)
{
    // Held until the test ends. The claim covers the path and not its spelling, so "./shop" is
    // refused before a folder is made, while another wallet is unaffected.
    const auto claim = ClaimWallet("shop", status, error);
    ASSERT_TRUE(claim);
    EXPECT_FALSE(Create("./shop"));
    EXPECT_EQ(error.untranslated, "Wallet already loading.");
    EXPECT_FALSE(fs::exists(wallets / "shop"));
    EXPECT_TRUE(Create("other")) << error.untranslated;
}

TEST_F(WalletNames, AStartLoadsEachWalletOnce)
{
    ASSERT_TRUE(Create("shop")) << error.untranslated;
    Unload("shop");
    // The absolute path becomes both the wallet's name and its entry in the settings. The short
    // name still finds it, as the calls below show.
    ASSERT_TRUE(Load(wallets / "shop")) << error.untranslated;
    EXPECT_FALSE(Load("shop"));
    EXPECT_EQ(error.untranslated, "Wallet \"shop\" is already loaded.");
    Unload("shop");
    // As earlier versions have written it.
    chain.settings["wallet"].Append("shop");
    // Three entries now lead to one folder. The first, with the absolute path, is loaded, and the
    // other two are passed over without failing the start.
    chain.settings["wallet"].Append("./shop/");
    EXPECT_TRUE(VerifyWallets(context));
    EXPECT_TRUE(LoadStartupWallets(context));
    EXPECT_THAT(LoadedNames(), testing::ElementsAre((wallets / "shop").string()));

    // Takes out all three spellings, not just the entry with the same text.
    EXPECT_TRUE(RemoveWalletSetting(chain, "shop"));
    EXPECT_EQ(chain.settings["wallet"].Write(), "[]");
    // The byte 0xFC is not valid UTF-8, so the name is refused as a setting.
    EXPECT_FALSE(AddWalletSetting(chain, "M\xfcller"));
}

TEST_F(WalletNames, ADamagedOneKeepsNoOtherClosed)
{
    for (const char* name : {"savings", "shop"}) {
        ASSERT_TRUE(Create(name)) << error.untranslated;
        Unload(name);
        ASSERT_TRUE(AddWalletSetting(chain, name));
    }
    // The temporary stream closes at the end of the statement, so the damage is on disk before the
    // check. Both start steps still return true: a damaged wallet costs a message, not the start.
    std::ofstream{wallets / "savings/wallet.dat"} << "damaged";
    EXPECT_TRUE(VerifyWallets(context));
    EXPECT_TRUE(LoadStartupWallets(context));
    EXPECT_THAT(LoadedNames(), testing::ElementsAre("shop"));
    EXPECT_THAT(chain.messages,
                testing::Contains(testing::AllOf(HasSubstr("Wallet \"savings\" is not loaded."),
                                                 HasSubstr("restore its backup"))));
}

} // namespace
} // namespace wallet
