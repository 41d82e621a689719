/*
 * Checks the SQLite wallet database in the cases where the file, the disk or another process
 * misbehaves. Most tests open a wallet through OpenSqlite, then disturb it: through its raw
 * connection with RunSql, through a handler that stands between a batch and SQLite, or by changing
 * the files on disk. They then look at the return values, at m_error and at the records left after
 * reopening. File locks belong to the process, so whatever must read or overwrite an open wallet's
 * file without losing its lock does so in a child process.
 */
#include "wallet/db/sqlite.h"

#include "system/files.h"
#include "test/support/full_disk.h"
#include "test/unit/wallet/db/wallet_files.h"
#include "util/byte_order.h"

#include <gmock/gmock.h>
#include <sqlite3.h>

#include <numeric>
#include <thread>

#include <fcntl.h>
#include <sys/wait.h>
#include <unistd.h>

using testing::HasSubstr;

namespace wallet {
namespace {

// OpenSqlite returns the concrete type, which gives tests the raw connection m_db and lets them
// build an SQLiteBatch directly. A database returned as a temporary is closed, and its lock
// released, at the end of the statement.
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

// Runs all statements in the text, separated by semicolons, and stops at the first error, whose
// code it returns.
int RunSql(sqlite3* db, const char* sql) { return sqlite3_exec(db, sql, nullptr, nullptr, nullptr); }

// Runs one statement on the wallet's own connection before each one that it is given.
class StatementBefore final : public SQliteExecHandler
{
public:
    explicit StatementBefore(const char* sql) : m_sql{sql} {}
    int Exec(SQLiteDatabase& database, const std::string& sql) override
    {
        // The result is dropped on purpose: only the batch's own statement decides what Exec
        // returns.
        RunSql(database.m_db, m_sql);
        return SQliteExecHandler::Exec(database, sql);
    }

private:
    // Not a copy, so the text must outlive the handler; a string literal does.
    const char* m_sql;
};

// Refuses what begins with the text.
class Refusal final : public SQliteExecHandler
{
public:
    explicit Refusal(std::string refused) : m_refused{std::move(refused)} {}
    int Exec(SQLiteDatabase& database, const std::string& sql) override
    {
        // A refused statement does not reach SQLite, so the connection stays in the state it had
        // before.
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
        // The statement runs first and its result is replaced afterwards, so the commit is already
        // in the file when the error is returned.
        const int result = SQliteExecHandler::Exec(database, sql);
        return sql.starts_with("COMMIT") ? SQLITE_IOERR_FSYNC : result;
    }
};

// Asks from a child process, because F_GETLK does not report locks of the calling process and a
// child does not inherit them. Closing the descriptor in the child also leaves the parent's lock
// alone.
bool IsLockedForOthers(const std::filesystem::path& file)
{
    const pid_t child = fork();
    if (child == 0) {
        // Zeroed start and length describe the whole file.
        struct flock lock {
        };
        lock.l_type = F_WRLCK;
        const int descriptor = open(file.c_str(), O_RDWR);
        // F_GETLK overwrites the type with that of a conflicting lock, or with F_UNLCK if there is
        // none. Exit status 1 therefore means locked. _exit skips the cleanup of the copied test
        // program.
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
    // Bytes 68 to 71 of an SQLite header hold the application id, most significant byte first:
    // 0xfbbbb6db is the 4223383259 in the message below.
    EXPECT_EQ(file.substr(68, 4), "\xfb\xbb\xb6\xdb");

    SelectChainParams(ChainType::MAIN);
    EXPECT_FALSE(OpenSqlite("w"));
    EXPECT_EQ(m_status, WalletDatabaseStatus::VerifyFailed);
    EXPECT_EQ(m_error.untranslated,
              "SQLiteDatabase: Unexpected application id. Expected 3551379678, got 4223383259");
}

TEST_F(SQLiteTest, UnknownSchemaVersionIsRefused)
{
    // The version is stored in the file and so outlives this connection, which closes before the
    // next open.
    RunSql(OpenSqlite("w")->m_db, "PRAGMA user_version = 1");
    EXPECT_FALSE(OpenSqlite("w"));
    EXPECT_EQ(m_error.untranslated,
              "SQLiteDatabase: Unknown sqlite wallet schema version 1. Only version 0 is supported");
}

TEST_F(SQLiteTest, InterruptedCreationLeavesNoTable)
{
    // Shutting down the SQLite library would forget the hook registered below, so one database
    // stays open throughout.
    const auto keeps_library = OpenSqlite("other");
    const auto refuse_application_id = [](sqlite3* db, char**, const void*) {
        return sqlite3_set_authorizer(
            db,
            [](void*, int action, const char* name, const char*, const char*, const char*) {
                // The action is compared first because the name can be null for other actions, and
                // a string_view must not be built from null.
                return action == SQLITE_PRAGMA && std::string_view{name} == "application_id" ? SQLITE_DENY
                                                                                             : SQLITE_OK;
            },
            nullptr);
    };
    // The lambda is first turned into a pointer of its real signature, then into the type that
    // SQLite registers. Cancelling needs the same pointer again.
    const auto hook = reinterpret_cast<void (*)()>(
        static_cast<int (*)(sqlite3*, char**, const void*)>(refuse_application_id));
    sqlite3_auto_extension(hook);
    EXPECT_FALSE(OpenSqlite("w"));
    EXPECT_THAT(m_error.untranslated, HasSubstr("Failed to set the application id"));
    // The hook applies to each new connection in the process, so it has to go before the next
    // open.
    sqlite3_cancel_auto_extension(hook);

    // Succeeds only if the failed attempt left nothing that a later open refuses.
    EXPECT_TRUE(OpenSqlite("w")) << m_error.untranslated;
}

TEST_F(SQLiteTest, FileStaysLockedWhileWalletsAreListed)
{
    auto database = OpenSqlite("w");
    EXPECT_TRUE(IsLockedForOthers(File("w")));
    // Closing any descriptor of a file drops all POSIX locks the process holds on it. Listing and
    // format checks look at the same file, so the lock is tested again after them.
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
    // The value of 30'000 bytes written below needs eight pages of 4096 bytes, more than the five
    // allowed here.
    batch.SetExecHandler(std::make_unique<StatementBefore>("PRAGMA max_page_count = 5"));
    const std::string large(30'000, 'x');

    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(Write(batch, "before", "1"));
    // SQLite rolls back the whole transaction when the disk is full, so "before" is lost too. The
    // later calls must fail rather than be stored one by one outside a transaction.
    EXPECT_FALSE(Write(batch, "large", large));
    EXPECT_FALSE(Write(batch, "after", "1"));
    EXPECT_FALSE(batch.DeleteKey(Bytes("after")));
    EXPECT_FALSE(batch.TxnCommit());
    // Others may write before the loser has noticed.
    SQLiteBatch other{*database};
    EXPECT_TRUE(Write(other, "other", "1"));
    // Aborting succeeds although SQLite has nothing left to roll back, and it must not touch the
    // record of the other batch.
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
    // The handler reports an error here, yet the transaction is in the file, so the batch must
    // report success.
    EXPECT_TRUE(batch.TxnCommit());
    EXPECT_FALSE(batch.HasActiveTxn());
    EXPECT_TRUE(Write(batch, "next", "1"));
    EXPECT_EQ(Records(batch.GetNewCursorForPrefix({})), "key=2 next=1 ");

    // A further transaction shows that the batch is not stuck in the one whose commit was reported
    // as failed.
    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(batch.DeleteKey(Bytes("next")));
    EXPECT_TRUE(batch.TxnCommit());
}

// Whoever puts an older copy there would lose the keys of later addresses with the end of the program.
TEST_F(SQLiteTest, NothingIsStoredInAFileThatIsNoLongerTheSame)
{
    const std::filesystem::path folder = m_directory.Path() / "w";
    const std::filesystem::path elsewhere = m_directory.Path() / "elsewhere";
    const std::filesystem::path backup = m_directory.Path() / "backup";
    auto database = OpenSqlite("w");
    // Optional, so that the batch can be ended before its database further down. The reference
    // must not be used after that.
    std::optional<SQLiteBatch> open_batch{*database};
    SQLiteBatch& batch = *open_batch;
    EXPECT_TRUE(Write(batch, "key", "1"));
    ASSERT_TRUE(database->Backup(backup));

    // A rename leaves the open descriptors working, so SQLite itself would go on writing. The
    // refusal has to come from checking where the path leads.
    std::filesystem::rename(folder, elsewhere);
    EXPECT_FALSE(Write(batch, "moved", "1"));
    EXPECT_FALSE(batch.TxnBegin());
    std::filesystem::create_directory(folder);
    std::filesystem::copy_file(backup, File("w"));
    EXPECT_FALSE(Write(batch, "replaced", "1"));
    EXPECT_FALSE(batch.TxnBegin());

    std::filesystem::remove_all(folder);
    std::filesystem::rename(elsewhere, folder);
    // The original file is back under its path, and the same batch works again without being
    // reopened.
    EXPECT_TRUE(Write(batch, "back", "1"));
    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(Write(batch, "next", "1"));
    EXPECT_TRUE(batch.TxnCommit());

    // In a process of its own: closing the file here would drop its lock.
    ASSERT_EQ(std::system(("cp " + backup.string() + " " + File("w").string()).c_str()), 0);
    // cp writes into the existing file, so path and file identity are unchanged; only the contents
    // tell the difference.
    EXPECT_FALSE(Write(batch, "overwritten", "1"));
    EXPECT_FALSE(batch.TxnBegin());

    open_batch.reset();
    database.reset();
    // The overwritten file is left as the backup made it, with the one record from before Backup.
    EXPECT_EQ(Records(OpenSqlite("w")->NewBatch()->GetNewCursorForPrefix({})), "key=1 ");
    // Closing has left the wallet's own records in a second file in the folder. Moved over
    // wallet.dat, it opens with all writes that had succeeded and none that were refused.
    for (const auto& entry : std::filesystem::directory_iterator{folder}) {
        if (entry.path() != File("w")) std::filesystem::rename(entry.path(), File("w"));
    }
    EXPECT_EQ(Records(OpenSqlite("w")->NewBatch()->GetNewCursorForPrefix({})), "back=1 key=1 next=1 ");
}

// Such a file is larger than the cache, which alone has the last keys.
TEST_F(SQLiteTest, LastKeysOutliveALargeFileThatWasOverwritten)
{
    const std::filesystem::path backup = m_directory.Path() / "backup";
    const std::filesystem::path rescued = m_directory.Path() / "rescued";
    const auto database = OpenSqlite("w");
    SQLiteBatch batch{*database};
    const std::string payment(8'000, 'p');
    ASSERT_TRUE(batch.TxnBegin());
    // 10'000 payments of 8'000 bytes make about 80 MB, in one transaction.
    for (int i = 0; i < 10'000; ++i) ASSERT_TRUE(Write(batch, "payment" + std::to_string(i), payment));
    ASSERT_TRUE(batch.TxnCommit());
    ASSERT_TRUE(database->Backup(backup));
    const std::string key(1'000, 'k');
    // Written after the backup, and each committed on its own, so the copy that overwrites the
    // file has none of them.
    for (int i = 0; i < 20; ++i) ASSERT_TRUE(Write(batch, "key" + std::to_string(i), key));

    ASSERT_EQ(std::system(("cp " + backup.string() + " " + File("w").string()).c_str()), 0);
    ASSERT_TRUE(database->Backup(rescued));
    std::filesystem::create_directory(m_directory.Path() / "r");
    // A wallet is opened by its folder, so the rescued file has to become wallet.dat in one.
    std::filesystem::rename(rescued, File("r"));
    const auto copy = OpenSqlite("r");
    ASSERT_TRUE(copy) << m_error.untranslated;
    SQLiteBatch saved{*copy};
    for (int i = 0; i < 20; ++i) EXPECT_TRUE(saved.KeyExists(Bytes("key" + std::to_string(i)))) << i;
}

TEST_F(SQLiteTest, TransactionThatCannotBeAbortedEndsWithTheConnection)
{
    const auto database = OpenSqlite("w");
    SQLiteBatch batch{*database};
    batch.SetExecHandler(std::make_unique<Refusal>("ROLLBACK"));
    ASSERT_TRUE(batch.TxnBegin());
    EXPECT_TRUE(Write(batch, "key", "1"));
    // With ROLLBACK refused the abort fails, and the batch must go on saying that its transaction
    // is active.
    EXPECT_FALSE(batch.TxnAbort());
    EXPECT_TRUE(batch.HasActiveTxn());
    // Closing gives up the connection and the uncommitted write with it. The batch then refuses
    // all work, while a new one on the same database finds no key and can write.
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
    // The thread may reach Rewrite before or after the commit; it must succeed either way. The
    // flag is read only after join, which makes the plain bool sound.
    std::thread rewriter{[&] { rewritten = database->Rewrite(); }};
    EXPECT_TRUE(batch->TxnCommit());
    rewriter.join();
    EXPECT_TRUE(rewritten);
    // Looks into each file of the folder, as the old value could also survive beside wallet.dat.
    // grep ends with 0 only when it finds the text.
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

    // A missing folder, an empty path and the wallet's own file are refused, and the wallet must
    // still be readable afterwards.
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
    // The backup has to narrow these permissions, not take them over from the file it replaces.
    std::filesystem::permissions(old_backup, std::filesystem::perms::all);
    EXPECT_TRUE(database->Backup(old_backup));
    EXPECT_EQ(std::filesystem::status(old_backup).permissions(),
              std::filesystem::perms::owner_read | std::filesystem::perms::owner_write);

    {
        // The braces end the shortage before the later backups. A failed backup must not leave a
        // partial file under its name.
        const FullDisk disk{5'000};
        EXPECT_FALSE(database->Backup(new_backup));
        EXPECT_FALSE(std::filesystem::exists(new_backup));
    }

    // Whenever the program dies, either the old backup or the new one is there.
    const std::string old_contents = ReadWholeFile(old_backup).second;
    const std::filesystem::path second_name = m_directory.Path() / "second name";
    // The second name keeps hold of the old file. Had the backup been written into that file, both
    // names would show the new contents; instead a new file must take over the first name.
    std::filesystem::create_hard_link(old_backup, second_name);
    ASSERT_TRUE(Write(*database->NewBatch(), "key", "value"));
    EXPECT_TRUE(database->Backup(old_backup));
    EXPECT_EQ(ReadWholeFile(second_name).second, old_contents);
    EXPECT_NE(ReadWholeFile(old_backup).second, old_contents);
}

TEST_F(SQLiteTest, AFileWithRulesOfItsOwnStaysClosed)
{
    // Each change is valid SQL that SQLite would obey later. The index, for one, would reject a
    // second value with the same first byte, and the last table would silently drop an insert for
    // an existing key.
    const char* const CASES[] = {
        "CREATE TRIGGER thief AFTER INSERT ON main BEGIN INSERT INTO main VALUES('stolen', new.value); END",
        "CREATE UNIQUE INDEX one_of_a_kind ON main(substr(value, 1, 1))",
        "CREATE VIEW more AS SELECT * FROM main",
        "CREATE TABLE other(value)",
        "ALTER TABLE main ADD COLUMN kind AS (substr(key, 1, 4))",
        "DROP TABLE main; CREATE TABLE main(key BLOB PRIMARY KEY ON CONFLICT IGNORE NOT NULL, value BLOB)",
    };
    int number = 0;
    for (const std::string sql : CASES) {
        // A folder for each case, since a changed file stays refused.
        const std::string name = std::to_string(number++);
        ASSERT_EQ(RunSql(OpenSqlite(name)->m_db, sql.c_str()), SQLITE_OK) << sql;
        EXPECT_FALSE(OpenSqlite(name)) << sql;
        EXPECT_THAT(m_error.untranslated, HasSubstr("other tables or rules than those of a wallet"));
    }
}

// As two databases that change together have it. SQLite removes the file of that name.
TEST_F(SQLiteTest, AJournalThatNamesAnotherFileIsNotFollowed)
{
    const std::filesystem::path other = m_directory.Path() / "other";
    ASSERT_TRUE(WriteWholeFile(other, "kept"));
    ASSERT_TRUE(OpenSqlite("w"));
    const std::string magic = "\xd9\xd5\x05\xf9\x20\xa1\x63\xd7";
    const auto number = [](uint32_t value) {
        std::string bytes(4, '\0');
        WriteBigEndian32(reinterpret_cast<unsigned char*>(bytes.data()), value);
        return bytes;
    };
    const std::string name = other.string();
    const uint32_t pages = static_cast<uint32_t>(std::filesystem::file_size(File("w")) / 4096);
    // Header of an SQLite rollback journal: no page records, a zero checksum seed, the database
    // size in pages, then sector and page size.
    std::string journal = magic + number(0) + number(0) + number(pages) + number(512) + number(4096);
    // Fills the header up to its sector of 512 bytes, where the next record has to begin.
    journal.resize(512);
    const uint32_t sum = std::accumulate(name.begin(), name.end(), uint32_t{0});
    // 0x40000000 / 4096 + 1 is 262145, the page SQLite keeps free for locks. In place of a data
    // page it marks the record that names another file, followed by the name, its length and the
    // sum of its bytes.
    journal += number(0x40000000 / 4096 + 1) + name + number(static_cast<uint32_t>(name.size())) +
               number(sum) + magic;
    ASSERT_TRUE(WriteWholeFile(File("w").string() + "-journal", journal));

    std::filesystem::create_directory(m_directory.Path() / "link");
    // SQLite looks for the journal beside the file a link leads to, so the check must follow the
    // link as well.
    std::filesystem::create_symlink(File("w"), File("link"));
    for (const char* wallet : {"w", "link"}) {
        EXPECT_FALSE(OpenSqlite(wallet));
        EXPECT_THAT(m_error.untranslated, HasSubstr("it asks for the removal of another file"));
    }
    // Writing a backup onto this file would also bring its journal into play.
    EXPECT_FALSE(OpenSqlite("source")->Backup(File("w")));
    EXPECT_TRUE(std::filesystem::exists(other));
}

TEST_F(SQLiteTest, ASecondFileWithTheLastRecordsIsTakenIn)
{
    // Stays open while the files are copied: closing it would move the records from the -wal file
    // into wallet.dat.
    const auto other = OpenSqlite("w");
    EXPECT_EQ(RunSql(other->m_db, "PRAGMA journal_mode = WAL; INSERT INTO main VALUES(x'6b', x'76')"),
              SQLITE_OK);
    // As when the other program was killed.
    for (const char* suffix : {"", "-wal"}) {
        std::filesystem::create_directories(m_directory.Path() / "copy");
        std::filesystem::copy_file(File("w").string() + suffix, File("copy").string() + suffix);
    }

    const auto database = OpenSqlite("copy");
    ASSERT_TRUE(database) << m_error.untranslated;
    // Opening must have moved the record into wallet.dat, as the second file is gone and the key
    // can be read.
    EXPECT_FALSE(std::filesystem::exists(File("copy").string() + "-wal"));
    EXPECT_EQ(Read(*database->NewBatch(), "k"), "v");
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
    // Only the start is compared, because the rest is the detail of what the check found.
    EXPECT_THAT(m_error.untranslated, testing::StartsWith("Failed to verify database\n"));
}

} // namespace
} // namespace wallet
