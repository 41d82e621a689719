#include "common/args.h"
#include "kernel/chain_selection.h"
#include "system/files.h"
#include "test/support/temporary_directory.h"
#include "wallet/wallet_opening.h"

#include <gmock/gmock.h>

namespace wallet {
namespace {

class RestoringAWallet : public testing::Test
{
protected:
    RestoringAWallet()
    {
        SelectChainParams(ChainType::REGTEST);
        context.args = &args;
    }
    ~RestoringAWallet() override
    {
        g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.forced.erase("walletdir"); });
    }
    void Restore(const std::filesystem::path& backup, const std::string& name, bool load)
    {
        RestoreWalletFromBackup(context, backup, name, std::nullopt, status, error, warnings, load);
    }

    const TemporaryDirectory directory;
    ArgsManager args;
    WalletContext context;
    WalletDatabaseStatus status{};
    bilingual_str error;
    std::vector<bilingual_str> warnings;
};

// Closing a copy's source would end the lock on a loaded wallet's file.
TEST_F(RestoringAWallet, LeavesFilesOfLoadedWalletsAlone)
{
    WalletDatabaseOptions options;
    options.required_format = WalletFileFormat::Sqlite;
    auto loaded = OpenWalletDatabase(directory.Path() / "loaded", options, status, error);
    ASSERT_TRUE(loaded);

    const auto target = directory.Path() / "restored";
    const auto restore = [&] { Restore(directory.Path() / "loaded/wallet.dat", target, /*load=*/false); };
    restore();
    EXPECT_THAT(error.untranslated, testing::HasSubstr("A loaded wallet's own file is no backup"));
    EXPECT_FALSE(std::filesystem::exists(target));

    loaded.reset();
    restore();
    EXPECT_TRUE(std::filesystem::exists(target / "wallet.dat"));
}

// A restore that fails removes its directory.
TEST_F(RestoringAWallet, NeverTakesTheDirectoryOfAllWallets)
{
    const auto wallets = directory.Path() / "wallets";
    std::filesystem::create_directory(wallets);
    g_process_args.ForceOption("-walletdir", wallets);
    const auto backup = directory.Path() / "backup";
    ASSERT_TRUE(WriteWholeFile(backup, "no wallet"));
    Restore(backup, "", /*load=*/true);
    EXPECT_EQ(status, WalletDatabaseStatus::AlreadyExists);
    EXPECT_TRUE(std::filesystem::exists(wallets));
}

} // namespace
} // namespace wallet
