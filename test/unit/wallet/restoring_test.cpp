/*
 * Restores wallets from backup files in a temporary directory and checks what is on the disk
 * afterwards. Each test builds a source file, calls Restore and reads the outcome from the
 * fixture's status and error. The cases are a source that is in use, one with an unfinished
 * transaction, a target that exists already, and a failure late in loading. In each refused or
 * failed case, files that the restore did not make have to stay.
 */
#include "common/args.h"
#include "kernel/chain_selection.h"
#include "system/files.h"
#include "test/support/temporary_directory.h"
#include "wallet/db/sqlite.h"
#include "wallet/records/record_batch.h"
#include "wallet/wallet.h"
#include "wallet/wallet_opening.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <fstream>
#include <stdexcept>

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
        // One test forces this option in the arguments of the whole process, where it would
        // outlast the fixture and its directory.
        g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.forced.erase("walletdir"); });
    }
    // The name may be a whole path, as most tests give. The outcome goes to the members, so it has
    // to be looked at before the next call.
    void Restore(const std::filesystem::path& backup, const std::string& name, bool load)
    {
        RestoreWalletFromBackup(context, backup, name, std::nullopt, status, error, warnings, load);
    }

    // Members are destroyed in reverse order, so being first keeps the directory until the context
    // and its wallets are gone. For the same reason args stands before the context that points to
    // it.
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

    // The same call succeeds once the file is closed, which shows that its being in use was the
    // only obstacle.
    loaded.reset();
    restore();
    EXPECT_TRUE(std::filesystem::exists(target / "wallet.dat"));
}

TEST_F(RestoringAWallet, TakesBackWhatAKilledProgramDidNotFinish)
{
    const auto written = directory.Path() / "written";
    const auto backup = directory.Path() / "backup.dat";
    const auto journal = directory.Path() / "backup.dat-journal";
    // Each record has about 1,000 bytes as key and again as value, so 50 of them fill many pages
    // of the file.
    const auto record = [](int number) {
        DataStream record;
        record << number << std::string(1'000, 'x');
        return record;
    };
    {
        SQLiteDatabase database{written, written / "wallet.dat", {}};
        SQLiteBatch batch{database};
        for (int i = 0; i < 50; ++i) ASSERT_TRUE(batch.WriteKey(record(i), record(i), /*overwrite=*/false));
        // The 50 records are committed before this. The deletion is written to the file but never
        // committed, so the file lacks records that only the journal can give back.
        ASSERT_TRUE(batch.TxnBegin());
        for (int i = 0; i < 50; ++i) ASSERT_TRUE(batch.DeleteKey(record(i)));
        // As far as the program came.
        ASSERT_EQ(sqlite3_db_cacheflush(database.m_db), SQLITE_OK);
        // Both files are copied while the transaction is open, because closing the database would
        // roll it back and remove the journal. SQLite finds a journal by its name, the database's
        // with "-journal" added, so the copy has to keep that form.
        std::filesystem::copy_file(written / "wallet.dat", backup);
        std::filesystem::copy_file(written / "wallet.dat-journal", journal);
    }
    const auto target = directory.Path() / "restored";
    Restore(backup, target, /*load=*/false);
    EXPECT_EQ(error.untranslated, "");
    {
        SQLiteDatabase database{target, target / "wallet.dat", {}};
        EXPECT_TRUE(database.Verify(error));
        SQLiteBatch batch{database};
        for (int i = 0; i < 50; ++i) EXPECT_TRUE(batch.KeyExists(record(i))) << i;
    }
    EXPECT_FALSE(std::filesystem::exists(target / "wallet.dat.new-journal"));

    // With it the library would remove the file that it names.
    std::ofstream{journal, std::ios::app | std::ios::binary} << "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7";
    // The same backup was restored just now, so what was added to its journal is the reason for
    // this refusal. It has to come before the target is created.
    const auto refused = directory.Path() / "refused";
    Restore(backup, refused, /*load=*/false);
    EXPECT_THAT(error.untranslated, testing::HasSubstr("it asks for the removal of another file"));
    EXPECT_FALSE(std::filesystem::exists(refused));
}

// A restore that fails removes its directory.
TEST_F(RestoringAWallet, NeverTakesTheDirectoryOfAllWallets)
{
    const auto wallets = directory.Path() / "wallets";
    std::filesystem::create_directory(wallets);
    g_process_args.ForceOption("-walletdir", wallets);
    const auto backup = directory.Path() / "backup";
    // A restore that went ahead would fail on this content and then clean up after itself, taking
    // the wallets directory along.
    ASSERT_TRUE(WriteWholeFile(backup, "no wallet"));
    Restore(backup, "", /*load=*/true);
    EXPECT_EQ(status, WalletDatabaseStatus::AlreadyExists);
    EXPECT_TRUE(std::filesystem::exists(wallets));
}

TEST_F(RestoringAWallet, RemovesNoOtherFileWhenItFails)
{
    WalletDatabaseOptions options;
    options.required_format = WalletFileFormat::Sqlite;
    options.first_records = FirstRecords(WALLET_FLAG_DESCRIPTORS | WALLET_FLAG_BLANK_WALLET, nullptr);
    // The returned database is dropped at once, which closes the file. Otherwise it would be
    // refused as that of a loaded wallet.
    ASSERT_TRUE(OpenWalletDatabase(directory.Path() / "written", options, status, error));

    const auto target = directory.Path() / "restored";
    const auto other = target / "other" / "wallet.dat";
    const auto photo = target / "holiday.jpg";
    // Runs once the wallet has been restored and loaded, so the target exists and the failure
    // comes as late as it can. One of the foreign files is also called wallet.dat, but in a
    // subdirectory, so a removal by name throughout the tree would be noticed.
    context.load_functions.emplace_back([&](const WalletRef&) {
        std::filesystem::create_directory(other.parent_path());
        EXPECT_TRUE(WriteWholeFile(other, "keys") && WriteWholeFile(photo, "a beach"));
        throw std::runtime_error{"no room"};
    });
    Restore(directory.Path() / "written/wallet.dat", target, /*load=*/true);
    EXPECT_THAT(error.untranslated, testing::HasSubstr("no room"));
    EXPECT_TRUE(std::filesystem::exists(other) && std::filesystem::exists(photo));
    EXPECT_FALSE(std::filesystem::exists(target / "wallet.dat"));
}

} // namespace
} // namespace wallet
