/*
 * Checks what wallet databases promise whatever file format holds them. Plain tests cover prefix
 * matching in a std::map and the reading of options. Tests on the fixture put files into
 * m_directory and check what ListDatabases and Open make of them. The parameterized tests run once
 * per format, so records, cursors and transactions must behave alike in all three. Open leaves its
 * outcome in m_status and m_error, which have to be read before the next call.
 */
#include "common/args.h"
#include "system/files.h"
#include "test/unit/wallet/db/wallet_files.h"

#include <gmock/gmock.h>

#include <map>

using testing::Pair;
using testing::UnorderedElementsAre;
using namespace std::string_literals;

namespace wallet {
namespace {

using WalletDatabaseTest = WalletFilesTest;

std::string BerkeleyFileStart(size_t size)
{
    std::string file(size, '\0');
    // The s suffix keeps the final zero byte. As a plain C string the literal would end before it,
    // three bytes would replace four, and a file of 4096 bytes would shrink to 4095.
    return file.replace(12, 4, "\x62\x31\x05\x00"s);
}

TEST(BytePrefix, FindsTheKeysThatBeginWithIt)
{
    using Key = std::vector<unsigned char>;
    // std::less<> lets equal_range compare a key with a BytePrefix, which is not a Key.
    const std::map<Key, int, std::less<>> keys{
        {{0x61}, 1}, {{0x61, 0x62}, 2}, {{0x61, 0x62, 0x63}, 3}, {{0x61, 0x62, 0x64}, 4}, {{0x62}, 5}};
    const auto count = [&](const Key& prefix) {
        // Keys with the prefix count as equal to it and stand side by side, so {0x61, 0x62} skips
        // key 1 and spans keys 2 to 4.
        const auto [begin, end] = keys.equal_range(BytePrefix{prefix});
        return std::distance(begin, end);
    };
    EXPECT_EQ(count({0x61, 0x62}), 3);
    EXPECT_EQ(count({0x61}), 4);
    EXPECT_EQ(count({0x63}), 0);
    EXPECT_EQ(count({}), 5);
}

TEST_F(WalletDatabaseTest, ListsEveryWalletWithItsFormat)
{
    // This wallet is closed again at the end of the statement, while the next one stays open
    // during the listing.
    ASSERT_TRUE(Open("open", WalletFileFormat::Sqlite));
    const auto still_open = Open("team/savings", WalletFileFormat::Sqlite);
    ASSERT_TRUE(still_open);
    const auto& root = m_directory.Path();
    WriteWholeFile(root / "old.dat", BerkeleyFileStart(4096));
    WriteWholeFile(root / "wallet.dat", BerkeleyFileStart(5000));
    // The four files from here on must stay out of the list. Each differs from a listed one in a
    // single respect: the extension, one byte of size, the folder, or an SQLite file that lies
    // loose in the root.
    WriteWholeFile(root / "old.bak", BerkeleyFileStart(4096));
    WriteWholeFile(root / "small.dat", BerkeleyFileStart(4095));
    WriteWholeFile(root / "team/nested.dat", BerkeleyFileStart(4096));
    std::filesystem::copy_file(root / "open/wallet.dat", root / "loose.sqlite");

    EXPECT_THAT(ListDatabases(root),
                UnorderedElementsAre(Pair("open", "sqlite"), Pair("team/savings", "sqlite"),
                                     Pair("old.dat", "bdb"), Pair("", "bdb")));

    // The same file stops counting as a wallet once another network is selected.
    SelectChainParams(ChainType::MAIN);
    EXPECT_FALSE(IsSQLiteFile(root / "open/wallet.dat"));
    EXPECT_THAT(ListDatabases(root / "missing"), testing::IsEmpty());
}

TEST_F(WalletDatabaseTest, OpensOnlyWhatWasAskedFor)
{
    ASSERT_TRUE(Open("sqlite", WalletFileFormat::Sqlite));
    const auto& root = m_directory.Path();
    std::filesystem::create_directory(root / "empty");
    std::filesystem::create_directory(root / "unreadable");
    // The target is relative to the link's own folder, so the link points to itself and resolving
    // it fails with error 40 on Linux.
    std::filesystem::create_symlink("wallet.dat", root / "unreadable/wallet.dat");

    struct Case {
        const char* name;
        bool must_exist;
        bool must_create;
        std::optional<WalletFileFormat> format;
        WalletDatabaseStatus status;
        const char* reason;
    };
    using enum WalletFileFormat;
    using enum WalletDatabaseStatus;
    for (const Case& c : {
             // The order matters: "empty" must be tried as a folder without data before the last
             // case creates a wallet in it.
             Case{"missing",
                  true,
                  false,
                  {},
                  NotFound,
                  "Failed to load database path '%s'. Path does not exist."},
             Case{"empty",
                  true,
                  false,
                  {},
                  BadFormat,
                  "Failed to load database path '%s'. Data is not in recognized format."},
             Case{"unreadable",
                  true,
                  false,
                  {},
                  BadPath,
                  "Failed to access database path '%s': Too many levels of symbolic links (40)"},
             Case{"sqlite", false, true, Sqlite, AlreadyExists,
                  "Failed to create database path '%s'. Database already exists."},
             Case{"sqlite", true, false, BerkeleyReadOnly, BadFormat,
                  "Failed to load database path '%s'. Data is not in required format."},
             Case{"sqlite", true, false, {}, Success, ""},
             Case{"empty", false, true, Sqlite, Success, ""},
         }) {
        SCOPED_TRACE(c.reason);
        WalletDatabaseOptions options;
        options.must_exist = c.must_exist;
        options.must_create = c.must_create;
        options.required_format = c.format;
        // Clears the message of the previous case, since a success is compared with an empty text.
        m_error = {};
        EXPECT_EQ(Open(c.name, options) != nullptr, c.status == Success);
        EXPECT_EQ(m_status, c.status);
        std::string expected = c.reason;
        // Successful cases have no %s; without the check, find would return npos and replace would
        // throw.
        if (!expected.empty()) expected.replace(expected.find("%s"), 2, root / c.name);
        EXPECT_EQ(m_error.untranslated, expected);
    }
}

TEST(WalletDatabaseOptions, PrivateEnvironmentIsTheOppositeOfSharedMemory)
{
    ArgsManager args;
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(args, options);
    EXPECT_FALSE(options.shared_memory);
    EXPECT_EQ(options.max_log_mb, 100);

    args.ForceOption("-privdb", "0");
    args.ForceOption("-dblogsize", "7");
    args.ForceOption("-unsafesqlitesync", "1");
    // Reads into the same options again, so values left by the first call must be overwritten: 100
    // becomes 7.
    ReadWalletDatabaseOptions(args, options);
    EXPECT_TRUE(options.shared_memory);
    EXPECT_EQ(options.max_log_mb, 7);
    EXPECT_TRUE(options.unsafe_sync);
}

// The database is opened after the base fixture is built and destroyed before it, so m_directory
// outlives it.
class WalletFormatTest : public WalletFilesTest, public testing::WithParamInterface<WalletFileFormat>
{
protected:
    std::unique_ptr<WalletDatabase> m_database{Open("w", GetParam())};
};

TEST_P(WalletFormatTest, RecordsAreWrittenReadAndDeleted)
{
    auto batch = m_database->NewBatch();
    EXPECT_TRUE(Write(*batch, "name", "first", false));
    // With false as the last argument an existing key is kept and the write fails; without it the
    // value is replaced.
    EXPECT_FALSE(Write(*batch, "name", "second", false));
    EXPECT_EQ(Read(*batch, "name"), "first");
    EXPECT_TRUE(Write(*batch, "name", "third"));
    EXPECT_EQ(Read(*batch, "name"), "third");
    EXPECT_TRUE(Write(*batch, "empty", ""));
    // An empty value is still a record, distinct from the "(none)" that Read gives for an absent
    // key.
    EXPECT_EQ(Read(*batch, "empty"), "");
    EXPECT_TRUE(batch->KeyExists(Bytes("empty")));

    EXPECT_TRUE(batch->DeleteKey(Bytes("name")));
    // Deleting a key that is already gone counts as success.
    EXPECT_TRUE(batch->DeleteKey(Bytes("name")));
    EXPECT_FALSE(batch->KeyExists(Bytes("name")));
    EXPECT_EQ(Read(*batch, "name"), "(none)");
}

TEST_P(WalletFormatTest, PrefixSelectsRecordsInOrder)
{
    auto batch = m_database->NewBatch();
    for (const char* key : {"b\xff\xff", "b", "a", "b\xff", "bz", "c", "\xff\xff", "\xff"}) {
        ASSERT_TRUE(Write(*batch, key, "1"));
    }
    // Keys sort as unsigned bytes: 0xff comes after 'z', so "bz" precedes "b\xff". Signed
    // comparison would turn them round.
    EXPECT_EQ(Records(batch->GetNewCursorForPrefix(Prefix("b"))), "b=1 bz=1 b\xff=1 b\xff\xff=1 ");
    EXPECT_EQ(Records(batch->GetNewCursorForPrefix(Prefix("b\xff"))), "b\xff=1 b\xff\xff=1 ");
    // No key bound can be made by raising the last byte of this prefix, as both bytes are at their
    // maximum. The range must run to the end of the table.
    EXPECT_EQ(Records(batch->GetNewCursorForPrefix(Prefix("\xff\xff"))), "\xff\xff=1 ");
    EXPECT_EQ(Records(batch->GetNewCursorForPrefix(Prefix("d"))), "");

    ASSERT_TRUE(batch->TxnBegin());
    EXPECT_TRUE(batch->DeletePrefix(Prefix("b\xff")));
    EXPECT_TRUE(batch->DeletePrefix(Prefix("\xff")));
    EXPECT_TRUE(batch->TxnCommit());
    EXPECT_EQ(Records(batch->GetNewCursorForPrefix({})), "a=1 b=1 bz=1 c=1 ");
    ASSERT_TRUE(batch->TxnBegin());
    EXPECT_TRUE(batch->DeletePrefix({}));
    EXPECT_TRUE(batch->TxnCommit());
    EXPECT_EQ(Records(batch->GetNewCursor()), "");
}

TEST_P(WalletFormatTest, TransactionIsStoredWholeOrNotAtAll)
{
    auto batch = m_database->NewBatch();
    EXPECT_FALSE(batch->TxnCommit());
    EXPECT_FALSE(batch->TxnAbort());

    ASSERT_TRUE(batch->TxnBegin());
    // Transactions do not nest, and the refused call leaves the first one active for the abort
    // below.
    EXPECT_FALSE(batch->TxnBegin());
    EXPECT_TRUE(Write(*batch, "aborted", "1"));
    EXPECT_TRUE(batch->TxnAbort());
    ASSERT_TRUE(batch->TxnBegin());
    EXPECT_TRUE(Write(*batch, "committed", "1"));
    EXPECT_TRUE(batch->TxnCommit());
    ASSERT_TRUE(batch->TxnBegin());
    EXPECT_TRUE(Write(*batch, "left open", "1"));
    // Dropping a batch with an open transaction discards its writes.
    batch.reset();

    // Must come before Open: the assignment would otherwise release the old database only after
    // the second one had been opened on the same file.
    m_database.reset();
    m_database = Open("w");
    ASSERT_TRUE(m_database) << m_error.untranslated;
    EXPECT_EQ(Records(m_database->NewBatch()->GetNewCursor()), "committed=1 ");
}

INSTANTIATE_TEST_SUITE_P(Formats, WalletFormatTest,
                         testing::Values(WalletFileFormat::Sqlite, WalletFileFormat::Berkeley,
                                         WalletFileFormat::BerkeleySwapped));

} // namespace
} // namespace wallet
