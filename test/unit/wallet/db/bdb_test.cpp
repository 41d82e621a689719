/*
 * Checks wallets kept in Berkeley DB files, with real files in a temporary directory. Crashes are
 * played out in a child process that exits with its databases open, after which the parent opens
 * the same files and lets recovery run. Wallet files in one directory share an environment with
 * its log and cache, and many tests ask that one file neither harms nor leaks into another. The
 * rest deals with rewriting, flushing, backups and the reasons given when a wallet cannot be
 * opened.
 */
#include "wallet/db/bdb.h"

#include "system/files.h"
#include "test/support/full_disk.h"
#include "test/unit/wallet/db/wallet_files.h"

#include <db_cxx.h>
#include <gmock/gmock.h>

#include <fstream>
#include <iterator>

#include <sys/wait.h>
#include <unistd.h>

using testing::HasSubstr;
using testing::StartsWith;
using namespace std::string_literals;

// Only there under the leak sanitizer.
extern "C" __attribute__((weak)) void __lsan_disable();
// Both names are weak, so their address is null where no sanitizer is linked in. Callers have to
// test them before the call.
extern "C" __attribute__((weak)) void __lsan_enable();

namespace wallet {
namespace {

class BerkeleyTest : public WalletFilesTest
{
protected:
    std::unique_ptr<WalletDatabase> OpenBerkeley(const std::string& name)
    {
        return Open(name, WalletFileFormat::Berkeley);
    }
    std::filesystem::path Path(const std::string& name) const { return m_directory.Path() / name; }
};

// In a process that ends without closing anything. The caller has no database open.
template <typename Function>
void RunAndCrash(Function function)
{
    const pid_t child = fork();
    // What function holds is destroyed when it returns, which would close its databases in good
    // order. For a crash it must therefore call _exit itself while they are still open.
    if (child == 0) {
        function();
        _exit(0);
    }
    int status = 0;
    waitpid(child, &status, 0);
    // Failed expectations in the child do not reach the parent, only its exit status does. A
    // function reports trouble with _exit(1).
    ASSERT_EQ(status, 0);
}

TEST_F(BerkeleyTest, CommittedRecordsOutliveACrash)
{
    RunAndCrash([&] {
        const auto database = OpenBerkeley("w");
        auto batch = database->NewBatch();
        Write(*batch, "written", "1");
        batch->TxnBegin();
        Write(*batch, "committed", "1");
        batch->TxnCommit();
        // This second transaction is still open at the crash, so its record must be missing
        // afterwards, while the two finished writes are there.
        batch->TxnBegin();
        Write(*batch, "open", "1");
        _exit(0);
    });
    const auto database = OpenBerkeley("w");
    ASSERT_TRUE(database) << m_error.untranslated;
    EXPECT_EQ(Records(database->NewBatch()->GetNewCursor()), "committed=1 written=1 ");
}

TEST_F(BerkeleyTest, ALogReachesNoFileOfOthers)
{
    std::filesystem::create_directories(Path("offered/database"));
    std::filesystem::create_directory(Path("other"));
    RunAndCrash([&] {
        DbEnv environment{DB_CXX_NO_EXCEPTIONS};
        // Puts the log where a wallet in this directory would have its own, so that opening the
        // wallet comes upon it.
        environment.set_lg_dir(Path("offered/database").c_str());
        environment.open(Path("offered").c_str(),
                         DB_CREATE | DB_INIT_LOCK | DB_INIT_LOG | DB_INIT_MPOOL | DB_INIT_TXN | DB_PRIVATE,
                         0);
        Db db{&environment, 0};
        // The name goes into the log as it stands. A recovery that followed it would leave the
        // wallet's directory.
        const char* const name = "../other/file";
        if (db.open(nullptr, name, "main", DB_BTREE, DB_CREATE | DB_AUTO_COMMIT, 0) != 0) _exit(1);
        // Without the flush the log record could be lost with the process, and there would be
        // nothing to recover.
        environment.log_flush(nullptr);
        _exit(0);
    });
    // With the file gone, whatever lies in this directory at the end was put there by the
    // recovery.
    ASSERT_TRUE(std::filesystem::remove(Path("other/file")));
    // The library forgets to free the file that its recovery could not open.
    if (__lsan_disable) __lsan_disable();
    EXPECT_FALSE(OpenBerkeley("offered"));
    if (__lsan_enable) __lsan_enable();
    EXPECT_THAT(m_error.untranslated, HasSubstr("which is no part of this wallet"));
    EXPECT_TRUE(std::filesystem::is_empty(Path("other")));
}

TEST_F(BerkeleyTest, WhatLiesBesideAWalletCannotLeadItElsewhere)
{
    OpenBerkeley("w")->Close();
    WriteWholeFile(Path("other"), "kept");
    for (const char* name : {"DB_CONFIG", "database", "db.log", ".walletlock"}) {
        // A link can only be made where nothing exists, so what the wallet left under this name
        // goes first. The wallet is closed and needs none of it to open again.
        std::filesystem::remove_all(Path("w") / name);
        std::filesystem::create_symlink(Path("other"), Path("w") / name);
        EXPECT_FALSE(OpenBerkeley("w")) << name;
        EXPECT_THAT(m_error.untranslated, HasSubstr(name));
        std::filesystem::remove(Path("w") / name);
    }
    // With the links gone the wallet opens as before, and the target of the links was not written
    // to.
    EXPECT_TRUE(OpenBerkeley("w"));
    EXPECT_EQ(ReadWholeFile(Path("other")).second, "kept");
}

TEST_F(BerkeleyTest, TwoNamesOfOneFileAreOneWallet)
{
    const auto database = OpenBerkeley("w");
    std::filesystem::create_directory(Path("link"));
    // The two paths differ, but the link leads to the file that is already open. It has to be
    // recognised by the file and not by its name.
    std::filesystem::create_symlink(Path("w/wallet.dat"), Path("link/wallet.dat"));
    EXPECT_FALSE(OpenBerkeley("link"));
    EXPECT_EQ(m_status, WalletDatabaseStatus::AlreadyLoaded);
}

TEST_F(BerkeleyTest, AFullDiskInATransactionLeavesAWalletThatOpens)
{
    RunAndCrash([&] {
        const auto database = OpenBerkeley("w");
        Write(*database->NewBatch(), "before", "1");
        auto batch = database->NewBatch();
        {
            // The limit holds for this block only. The values add up to 300,000 bytes, more than
            // the 200,000 allowed.
            const FullDisk disk{200'000};
            batch->TxnBegin();
            for (int i = 0; i < 100; ++i) Write(*batch, "large" + std::to_string(i), std::string(3'000, 'x'));
        }
        Write(*batch, "small", "1");
        // There is room again by now, but writes of this transaction are missing. A commit that
        // succeeded would keep a part of it, so that ends the child with an error.
        if (batch->TxnCommit()) _exit(1);
        // Writing on after the failed commit must not spoil the file either.
        for (int i = 0; i < 100; ++i) Write(*batch, "large" + std::to_string(i), "1");
        _exit(0);
    });
    const auto database = OpenBerkeley("w");
    ASSERT_TRUE(database) << m_error.untranslated;
    EXPECT_EQ(Read(*database->NewBatch(), "before"), "1");
}

TEST_F(BerkeleyTest, CrashOfTwoWalletsOfADirectoryCostsNeither)
{
    for (const char* name : {"one.dat", "two.dat"}) {
        // A new wallet gets a directory of its own. Its closed file is moved up, so that both
        // wallets end in the same directory.
        OpenBerkeley("w")->Close();
        std::filesystem::rename(Path("w/wallet.dat"), Path(name));
    }
    RunAndCrash([&] {
        const auto one = OpenBerkeley("one.dat");
        const auto two = OpenBerkeley("two.dat");
        // Taking turns mixes the records of both files in the log they share.
        for (int i = 0; i < 3; ++i) {
            Write(*one->NewBatch(), "key", "1");
            Write(*two->NewBatch(), "key", "2");
        }
        _exit(0);
    });
    // Opening the first wallet recovers the shared environment while the second is not loaded.
    // What the log holds for the second must survive this.
    OpenBerkeley("one.dat")->Close();
    const auto two = OpenBerkeley("two.dat");
    ASSERT_TRUE(two) << m_error.untranslated;
    EXPECT_EQ(Read(*two->NewBatch(), "key"), "2");
    EXPECT_TRUE(Write(*two->NewBatch(), "key", "3"));
    EXPECT_EQ(Read(*two->NewBatch(), "key"), "3");
}

TEST_F(BerkeleyTest, RewriteKeepsAllButThePrefix)
{
    auto database = OpenBerkeley("w");
    {
        auto batch = database->NewBatch();
        // The first byte is the length of the name that follows. The prefix "\4pool" fits the
        // first two keys; "\4poo" is too short for it and "\5pools" starts with another length.
        for (const char* key : {"\4pool1", "\4pool2", "\4poo", "\5pools"})
            ASSERT_TRUE(Write(*batch, key, "1"));
        ASSERT_TRUE(Write(*batch, "\7version", "old"));
        // The second write replaces this value, but its bytes may stay in an unused part of the
        // file. The rewrite has to leave them behind.
        ASSERT_TRUE(Write(*batch, "key", "plain secret"));
        ASSERT_TRUE(Write(*batch, "key", "sealed"));
    }
    // Left over from a rewrite that was interrupted.
    WriteWholeFile(Path("w/wallet.dat.rewrite"), "anything");
    EXPECT_TRUE(database->Rewrite(Prefix("\4pool")));
    EXPECT_FALSE(std::filesystem::exists(Path("w/wallet.dat.rewrite")));
    EXPECT_EQ(ReadWholeFile(Path("w/wallet.dat")).second.find("plain secret"), std::string::npos);
    // The reader refuses files whose log positions are not reset, so this shows that the rewritten
    // file stands on its own without a log.
    EXPECT_TRUE(Open("w", WalletFileFormat::BerkeleyReadOnly)) << m_error.untranslated;

    // 20100 in little-endian order.
    const std::string expected = "\4poo=1 \5pools=1 \7version=\x84\x4e\0\0 key=sealed "s;
    // The two pool records are gone, and the rewrite has put its own version in place of "old".
    EXPECT_EQ(Records(database->NewBatch()->GetNewCursor()), expected);
    ASSERT_TRUE(Write(*database->NewBatch(), "later", "1"));
    database->Close();
    database.reset();
    EXPECT_EQ(Records(OpenBerkeley("w")->NewBatch()->GetNewCursor()), expected + "later=1 ");
}

TEST_F(BerkeleyTest, RewrittenWalletOutlivesACrash)
{
    RunAndCrash([&] {
        const auto database = OpenBerkeley("w");
        {
            auto batch = database->NewBatch();
            for (int i = 0; i < 500; ++i) Write(*batch, std::to_string(i), std::string(100, 'v'));
        }
        database->Rewrite();
        // Goes to the file that took the place of the first one. Recovery has to apply it there
        // and must not bring back the state before the rewrite.
        Write(*database->NewBatch(), "after", "1");
        _exit(0);
    });
    const auto database = OpenBerkeley("w");
    ASSERT_TRUE(database) << m_error.untranslated;
    auto batch = database->NewBatch();
    EXPECT_EQ(Read(*batch, "after"), "1");
    EXPECT_EQ(Read(*batch, "499"), std::string(100, 'v'));
}

TEST_F(BerkeleyTest, FailedRewriteLeavesTheWalletAsItWas)
{
    const auto database = OpenBerkeley("w");
    ASSERT_TRUE(Write(*database->NewBatch(), "key", "1"));
    // A directory with something in it stands where the rewrite wants its temporary file, and a
    // plain removal cannot clear it away.
    std::filesystem::create_directories(Path("w/wallet.dat.rewrite/in the way"));
    EXPECT_FALSE(database->Rewrite());
    EXPECT_EQ(Read(*database->NewBatch(), "key"), "1");
}

TEST_F(BerkeleyTest, WalletCalledDatabaseOutlivesTheLogOfTheUnnamedOne)
{
    // The unnamed wallet keeps its log in "database", which is also the directory of the wallet
    // with that name. Clearing away the log on closing must spare the other wallet's file.
    auto unnamed = OpenBerkeley("");
    auto named = OpenBerkeley("database");
    ASSERT_TRUE(unnamed && named) << m_error.untranslated;
    ASSERT_TRUE(Write(*unnamed->NewBatch(), "key", "unnamed"));
    ASSERT_TRUE(Write(*named->NewBatch(), "key", "named"));
    for (auto* database : {&unnamed, &named}) {
        (*database)->Close();
        database->reset();
    }
    EXPECT_FALSE(std::filesystem::exists(Path("database/log.0000000001")));
    EXPECT_FALSE(std::filesystem::exists(Path("database/database")));
    EXPECT_EQ(Read(*OpenBerkeley("")->NewBatch(), "key"), "unnamed");
    EXPECT_EQ(Read(*OpenBerkeley("database")->NewBatch(), "key"), "named");
}

TEST_F(BerkeleyTest, FilesOfOneDirectoryShareAnEnvironment)
{
    OpenBerkeley("w")->Close();
    // A copy carries the file id of the original. Berkeley DB allows an id only once in an
    // environment, so the two copies cannot be open together.
    std::filesystem::copy_file(Path("w/wallet.dat"), Path("one.dat"));
    std::filesystem::copy_file(Path("w/wallet.dat"), Path("two.dat"));
    const auto one = OpenBerkeley("one.dat");
    ASSERT_TRUE(one) << m_error.untranslated;

    EXPECT_FALSE(OpenBerkeley("one.dat"));
    EXPECT_EQ(m_status, WalletDatabaseStatus::AlreadyLoaded);
    EXPECT_EQ(m_error.untranslated,
              "Refusing to load database. Data file '" + Path("one.dat").string() + "' is already loaded.");
    // The path is a different one, so the wallet does not count as loaded already. It is the
    // library that refuses it.
    EXPECT_FALSE(OpenBerkeley("two.dat"));
    EXPECT_EQ(m_status, WalletDatabaseStatus::LoadFailed);
    EXPECT_THAT(m_error.untranslated, HasSubstr("duplicates fileid"));
    // Neither refusal may disturb the wallet that is open.
    EXPECT_TRUE(Write(*one->NewBatch(), "key", "1"));
}

// The library fills unused parts of a page with what its cache held before.
TEST_F(BerkeleyTest, NothingOfAFileGetsIntoItsNeighbour)
{
    for (const char* name : {"one.dat", "two.dat"}) {
        OpenBerkeley("w")->Close();
        std::filesystem::rename(Path("w/wallet.dat"), Path(name));
    }
    {
        const auto one = OpenBerkeley("one.dat");
        const auto two = OpenBerkeley("two.dat");
        // The small values pass through the shared cache first, then the larger ones need pages of
        // it. Their 10,000 times 300 bytes make 3,000,000.
        for (const auto& [database, value] :
             {std::pair{one.get(), "secret"s}, {two.get(), std::string(300, '.')}}) {
            const auto batch = database->NewBatch();
            batch->TxnBegin();
            for (int i = 0; i < 10'000; ++i) Write(*batch, std::to_string(i), value);
            batch->TxnCommit();
        }
        // The file is read directly from the disk, so the pages must have left the cache before.
        two->Flush();
        std::ifstream file{Path("two.dat"), std::ios::binary};
        const std::string content{std::istreambuf_iterator<char>{file}, {}};
        // Shows that the records did reach the file; a search in a nearly empty one would prove
        // nothing.
        EXPECT_GT(content.size(), 3'000'000);
        EXPECT_EQ(content.find("secret"), std::string::npos);
    }
    const auto two = OpenBerkeley("two.dat");
    ASSERT_TRUE(two) << m_error.untranslated;
    EXPECT_EQ(Read(*two->NewBatch(), "9999"), std::string(300, '.'));
    EXPECT_TRUE(Write(*two->NewBatch(), "9999", "new"));
}

TEST_F(BerkeleyTest, IdleFlushWaitsForBatchesAndRunsOnce)
{
    const auto database = OpenBerkeley("w");
    {
        const auto batch = database->NewBatch();
        // A living batch holds the flush back, and the caller may try again later.
        EXPECT_FALSE(database->PeriodicFlush());
    }
    EXPECT_TRUE(database->PeriodicFlush());
    // Nothing was written since the last flush, so there is nothing to do until the next write.
    EXPECT_FALSE(database->PeriodicFlush());
    EXPECT_TRUE(Write(*database->NewBatch(), "key", "1"));
    EXPECT_TRUE(database->PeriodicFlush());

    database->ReloadEnvironment();
    EXPECT_EQ(Read(*database->NewBatch(), "key"), "1");
}

TEST_F(BerkeleyTest, BackupIsAWalletOfItsOwn)
{
    const auto database = OpenBerkeley("w");
    ASSERT_TRUE(Write(*database->NewBatch(), "key", "1"));
    std::filesystem::create_directory(Path("copy"));
    // Given a directory, the backup lands in it under the usual file name, so "copy" opens as a
    // wallet beside the loaded original.
    EXPECT_TRUE(database->Backup(Path("copy")));
    EXPECT_EQ(Read(*OpenBerkeley("copy")->NewBatch(), "key"), "1");

    // The target would be the wallet's own file.
    EXPECT_FALSE(database->Backup(Path("w")));
    EXPECT_FALSE(database->Backup(Path("missing/wallet.dat")));
    const auto sqlite = Open("sqlite", WalletFileFormat::Sqlite);
    // The directory already holds a wallet of another format, which a backup must not replace.
    EXPECT_FALSE(database->Backup(Path("sqlite")));
    EXPECT_EQ(Read(*database->NewBatch(), "key"), "1");
}

TEST_F(BerkeleyTest, NothingCountsAsStoredInAFileThatIsNoLongerThere)
{
    const auto database = OpenBerkeley("w");
    ASSERT_TRUE(Write(*database->NewBatch(), "key", "1"));
    std::filesystem::rename(Path("w/wallet.dat"), Path("elsewhere"));
    // The open file could still take the write at its new place, but nobody would find it there
    // under the wallet's name. It must not be reported as stored.
    EXPECT_FALSE(Write(*database->NewBatch(), "moved", "1"));
    std::filesystem::rename(Path("elsewhere"), Path("w/wallet.dat"));
    EXPECT_TRUE(Write(*database->NewBatch(), "back", "1"));
}

TEST_F(BerkeleyTest, WhatCannotBeOpenedIsReported)
{
    ASSERT_TRUE(Write(*OpenBerkeley("w")->NewBatch(), "key", "1"));
    std::string file = ReadWholeFile(Path("w/wallet.dat")).second;
    // Overwrites the third page and leaves the first two whole, so the damage lies behind the
    // metadata at the start.
    file.replace(2 * 4096, 4096, std::string(4096, '\xa5'));
    WriteWholeFile(Path("w/wallet.dat"), file);
    EXPECT_FALSE(OpenBerkeley("w"));
    EXPECT_EQ(m_status, WalletDatabaseStatus::VerifyFailed);
    EXPECT_EQ(m_error.untranslated, "\"" + Path("w/wallet.dat").string() +
                                        "\" corrupt. Try using the wallet tool quorvane-wallet to salvage or "
                                        "restoring a backup.");

    WriteWholeFile(Path("file"), "no directory");
    // A plain file stands where the parent directory should be. This too has to come back as a
    // status with a message and not as an exception.
    EXPECT_FALSE(OpenBerkeley("file/w"));
    EXPECT_EQ(m_status, WalletDatabaseStatus::VerifyFailed);
    EXPECT_FALSE(m_error.untranslated.empty());
}

TEST(BerkeleyLibrary, LaterMinorVersionsFit)
{
    EXPECT_TRUE(BerkeleyDatabaseSanityCheck());
    // A library may be newer than the headers within the same major version, but not older.
    // Another major version does not fit at all.
    EXPECT_TRUE(BerkeleyVersionFits(DB_VERSION_MAJOR, DB_VERSION_MINOR + 1));
    EXPECT_FALSE(BerkeleyVersionFits(DB_VERSION_MAJOR, DB_VERSION_MINOR - 1));
    EXPECT_FALSE(BerkeleyVersionFits(DB_VERSION_MAJOR + 1, DB_VERSION_MINOR));
    EXPECT_THAT(BerkeleyLibraryVersion(), StartsWith("Berkeley DB "));
}

} // namespace
} // namespace wallet
