#include "common/args.h"
#include "kernel/chain_selection.h"
#include "test/support/temporary_directory.h"
#include "wallet/wallet_opening.h"

#include <gmock/gmock.h>

namespace wallet {
namespace {

// Closing a copy's source would end the lock on a loaded wallet's file.
TEST(RestoringAWallet, LeavesFilesOfLoadedWalletsAlone)
{
    SelectChainParams(ChainType::REGTEST);
    const TemporaryDirectory directory;
    ArgsManager args;
    WalletContext context;
    context.args = &args;
    WalletDatabaseOptions options;
    options.required_format = WalletFileFormat::Sqlite;
    WalletDatabaseStatus status{};
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    auto loaded = OpenWalletDatabase(directory.Path() / "loaded", options, status, error);
    ASSERT_TRUE(loaded);

    const auto target = directory.Path() / "restored";
    const auto restore = [&] {
        RestoreWalletFromBackup(context, directory.Path() / "loaded/wallet.dat", target, std::nullopt, status,
                                error, warnings, /*load_after_restore=*/false);
    };
    restore();
    EXPECT_THAT(error.untranslated, testing::HasSubstr("A loaded wallet's own file is no backup"));
    EXPECT_FALSE(std::filesystem::exists(target));

    loaded.reset();
    restore();
    EXPECT_TRUE(std::filesystem::exists(target / "wallet.dat"));
}

} // namespace
} // namespace wallet
