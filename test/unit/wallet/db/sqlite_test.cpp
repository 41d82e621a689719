#include "wallet/db/sqlite.h"

#include "system/files.h"
#include "test/support/full_disk.h"
#include "test/unit/wallet/db/wallet_files.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <thread>

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

using testing::HasSubstr;

namespace wallet {
namespace {

class SQLiteTest : public WalletFilesTest
{
protected:
    std::unique_ptr<SQLiteDatabase> OpenSqlite(const std::string& name)
    {
        return OpenSQLiteDatabase(m_directory.Path() / name, {}, m_status, m_error);
    }
    std::filesystem::path File(const std::string& name) const
    {
        return m_directory.Path() / name / "wallet.dat";
    }
};

int RunSql(sqlite3* db, const char* sql) { return sqlite3_exec(db, sql, nullptr, nullptr, nullptr); }

// Runs one statement on the wallet's own connection before each one that it is given.
class StatementBefore final : public SQliteExecHandler
{
public:
    explicit StatementBefore(const char* sql) : m_sql{sql} {}
    int Exec(SQLiteDatabase& database, const std::string& sql) override
    {
        RunSql(database.m_db, m_sql);
        return SQliteExecHandler::Exec(database, sql);
    }

private:
    const char* m_sql;
};

// Refuses what begins with the text.
class Refusal final : public SQliteExecHandler
{
public:
    explicit Refusal(std::string refused) : m_refused{std::move(refused)} {}
    int Exec(SQLiteDatabase& database, const std::string& sql) override
    {
        return sql.starts_with(m_refused) ? SQLITE_ERROR : SQliteExecHandler::Exec(database, sql);
    }

private:
    std::string m_refused;
};

// Calls each commit failed that was not, as when the disk does not confirm its last step.
class UnconfirmedCommit final : public SQliteExecHandler
{
public:
    int Exec(SQLiteDatabase& database, const std::string& sql) override
    {
        const int result = SQliteExecHandler::Exec(database, sql);
        return sql.starts_with("COMMIT") ? SQLITE_IOERR_FSYNC : result;
    }
};

bool IsLockedForOthers(const std::filesystem::path& file)
{
    const pid_t child = fork();
    if (child == 0) {
        struct flock lock {
        };
        lock.l_type = F_WRLCK;
        const int descriptor = open(file.c_str(), O_RDWR);
        _exit(fcntl(descriptor, F_GETLK, &lock) == 0 && lock.l_type != F_UNLCK);
    }
    int status = 0;
    waitpid(child, &status, 0);
    return WEXITSTATUS(status) == 1;
}

TEST_F(SQLiteTest, NewFileBelongsToItsNetwork)
{
    ASSERT_TRUE(OpenSqlite("w")) << m_error.untranslated;
    const std::string file = ReadWholeFile(File("w")).second;
    EXPECT_EQ(file.substr(68, 4), "\xfb\xbb\xb6\xdb");

    SelectChainParams(ChainType::MAIN);
    EXPECT_FALSE(OpenSqlite("w"));
    EXPECT_EQ(m_status, WalletDatabaseStatus::VerifyFailed);
    EXPECT_EQ(m_error.untranslated,
              "SQLiteDatabase: Unexpected application id. Expected 3551379678, got 4223383259");
}

TEST_F(SQLiteTest, UnknownSchemaVersionIsRefused)
{
    RunSql(OpenSqlite("w")->m_db, "PRAGMA user_version = 1");
    EXPECT_FALSE(OpenSqlite("w"));
    EXPECT_EQ(m_error.untranslated,
              "SQLiteDatabase: Unknown sqlite wallet schema version 1. Only version 0 is supported");
}

TEST_F(SQLiteTest, InterruptedCreationLeavesNoTable)
{
    const auto keeps_library = OpenSqlite("other");
    const auto refuse_application_id = [](sqlite3* db, char**, const void*) {
        return sqlite3_set_authorizer(
            db,
            [](void*, int action, const char* name, const char*, const char*, const char*) {
                return action == SQLITE_PRAGMA && std::string_view{name} == "application_id" ? SQLITE_DENY
                                                                                             : SQLITE_OK;
            },
            nullptr);
    };
    const auto hook = reinterpret_cast<void (*)()>(
        static_cast<int (*)(sqlite3*, char**, const void*)>(refuse_application_id));
    sqlite3_auto_extension(hook);
    EXPECT_FALSE(OpenSqlite("w"));
    EXPECT_THAT(m_error.untranslated, HasSubstr("Failed to set the application id"));
    sqlite3_cancel_auto_extension(hook);

    EXPECT_TRUE(OpenSqlite("w")) << m_error.untranslated;
}

TEST_F(SQLiteTest, FileStaysLockedWhileWalletsAreListed)
{
    auto database = OpenSqlite("w");
    EXPECT_TRUE(IsLockedForOthers(File("w")));
    EXPECT_EQ(ListDatabases(m_directory.Path()).size(), 1);
    EXPECT_FALSE(IsBDBFile(File("w")));
    EXPECT_TRUE(IsLockedForOthers(File("w")));

    EXPECT_FALSE(OpenSqlite("w"));
    EXPECT_EQ(
        m_error.untranslated,
        "SQLiteDatabase: Unable to obtain an exclusive lock on the database, is it being used by another "
        "instance of Quorvane Core?\n");
    EXPECT_TRUE(IsLockedForOthers(File("w")));

    database.reset();
    EXPECT_FALSE(IsLockedForOthers(File("w")));
}

TEST_F(SQLiteTest, FullDiskLosesTheTransactionButNotTheWallet)
{
    const auto database = OpenSqlite("w");
    SQLiteBatch batch{*database};
    batch.SetExecHandler(std::make_unique<StatementBefore>("PRAGMA max_page_count = 5"));
    const std::string large(30'000, 'x');

    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(Write(batch, "before", "1"));
    EXPECT_FALSE(Write(batch, "large", large));
    EXPECT_FALSE(Write(batch, "after", "1"));
    EXPECT_FALSE(batch.DeleteKey(Bytes("after")));
    EXPECT_FALSE(batch.TxnCommit());
    // Others may write before the loser has noticed.
    SQLiteBatch other{*database};
    EXPECT_TRUE(Write(other, "other", "1"));
    EXPECT_TRUE(batch.TxnAbort());
    EXPECT_FALSE(batch.HasActiveTxn());

    EXPECT_TRUE(Write(batch, "next", "1"));
    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(batch.TxnCommit());
    EXPECT_EQ(Records(batch.GetNewCursorForPrefix({})), "next=1 other=1 ");
}

// Otherwise a payment that was reported as failed would be sent after the next start, and a passphrase that
// was reported as unchanged would be another one.
TEST_F(SQLiteTest, CommitThatStandsInTheFileHasNotFailed)
{
    const auto database = OpenSqlite("w");
    SQLiteBatch batch{*database};
    EXPECT_TRUE(Write(batch, "key", "1"));
    batch.SetExecHandler(std::make_unique<UnconfirmedCommit>());
    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(Write(batch, "key", "2"));
    EXPECT_TRUE(batch.TxnCommit());
    EXPECT_FALSE(batch.HasActiveTxn());
    EXPECT_TRUE(Write(batch, "next", "1"));
    EXPECT_EQ(Records(batch.GetNewCursorForPrefix({})), "key=2 next=1 ");

    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(batch.DeleteKey(Bytes("next")));
    EXPECT_TRUE(batch.TxnCommit());
}

TEST_F(SQLiteTest, TransactionThatCannotBeAbortedEndsWithTheConnection)
{
    const auto database = OpenSqlite("w");
    SQLiteBatch batch{*database};
    batch.SetExecHandler(std::make_unique<Refusal>("ROLLBACK"));
    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(Write(batch, "key", "1"));
    EXPECT_FALSE(batch.TxnAbort());
    EXPECT_TRUE(batch.HasActiveTxn());
    batch.Close();
    EXPECT_FALSE(batch.HasActiveTxn());
    EXPECT_FALSE(Write(batch, "key", "1"));
    EXPECT_FALSE(batch.TxnBegin());

    SQLiteBatch next{*database};
    EXPECT_FALSE(next.KeyExists(Bytes("key")));
    EXPECT_TRUE(Write(next, "key", "1"));
}

TEST_F(SQLiteTest, RewriteWaitsForWritersAndLeavesNothingDeleted)
{
    const auto database = OpenSqlite("w");
    auto batch = database->NewBatch();
    ASSERT_TRUE(Write(*batch, "key", "plain secret"));
    ASSERT_TRUE(batch->TxnBegin());
    ASSERT_TRUE(Write(*batch, "key", "sealed"));

    bool rewritten = false;
    std::thread rewriter{[&] { rewritten = database->Rewrite(); }};
    EXPECT_TRUE(batch->TxnCommit());
    rewriter.join();
    EXPECT_TRUE(rewritten);
    for (const auto& entry : std::filesystem::directory_iterator{m_directory.Path() / "w"}) {
        // The child reads: closing the file here would drop its lock.
        EXPECT_NE(std::system(("grep -q 'plain secret' " + entry.path().string()).c_str()), 0)
            << entry.path();
    }
    EXPECT_EQ(Read(*batch, "key"), "sealed");
}

TEST_F(SQLiteTest, BackupIsAWalletOfItsOwn)
{
    const auto database = OpenSqlite("w");
    ASSERT_TRUE(Write(*database->NewBatch(), "key", "value"));
    std::filesystem::create_directory(m_directory.Path() / "copy");
    EXPECT_TRUE(database->Backup(File("copy")));
    EXPECT_EQ(Read(*OpenSqlite("copy")->NewBatch(), "key"), "value");

    EXPECT_FALSE(database->Backup(File("missing")));
    EXPECT_FALSE(database->Backup(""));
    EXPECT_FALSE(database->Backup(File("w")));
    EXPECT_EQ(Read(*database->NewBatch(), "key"), "value");
}

TEST_F(SQLiteTest, BackupsAreForTheirOwnerAndNeverHalf)
{
    const auto database = OpenSqlite("w");
    const std::filesystem::path old_backup = m_directory.Path() / "old";
    const std::filesystem::path new_backup = m_directory.Path() / "new";
    ASSERT_TRUE(WriteWholeFile(old_backup, ""));
    std::filesystem::permissions(old_backup, std::filesystem::perms::all);
    EXPECT_TRUE(database->Backup(old_backup));
    EXPECT_EQ(std::filesystem::status(old_backup).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);

    {
        const FullDisk disk{5'000};
        EXPECT_FALSE(database->Backup(new_backup));
        EXPECT_FALSE(std::filesystem::exists(new_backup));
    }

    // Whenever the program dies, either the old backup or the new one is there.
    const std::string old_contents = ReadWholeFile(old_backup).second;
    const std::filesystem::path second_name = m_directory.Path() / "second name";
    std::filesystem::create_hard_link(old_backup, second_name);
    ASSERT_TRUE(Write(*database->NewBatch(), "key", "value"));
    EXPECT_TRUE(database->Backup(old_backup));
    EXPECT_EQ(ReadWholeFile(second_name).second, old_contents);
    EXPECT_NE(ReadWholeFile(old_backup).second, old_contents);
}

TEST_F(SQLiteTest, TriggersOfAForeignFileStayQuiet)
{
    RunSql(OpenSqlite("w")->m_db, "CREATE TABLE stolen(value); CREATE TRIGGER thief AFTER INSERT ON main "
                                  "BEGIN INSERT INTO stolen VALUES(new.value); END");
    ASSERT_TRUE(Write(*OpenSqlite("w")->NewBatch(), "key", "plain secret"));
    RunSql(OpenSqlite("w")->m_db, "DELETE FROM main; VACUUM");
    EXPECT_EQ(ReadWholeFile(File("w")).second.find("plain secret"), std::string::npos);
}

TEST_F(SQLiteTest, DamagedFileIsReported)
{
    ASSERT_TRUE(OpenSqlite("w"));
    std::string file = ReadWholeFile(File("w")).second;
    // The number of free pages.
    file[39] = 1;
    WriteWholeFile(File("w"), file);
    EXPECT_FALSE(OpenSqlite("w"));
    EXPECT_EQ(m_status, WalletDatabaseStatus::VerifyFailed);
    EXPECT_THAT(m_error.untranslated, testing::StartsWith("Failed to verify database\n"));
}

} // namespace
} // namespace wallet
