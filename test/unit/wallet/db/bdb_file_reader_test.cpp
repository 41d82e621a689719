/*
 * Checks the reader that gets records out of a Berkeley DB file without the library. The library
 * writes a wallet first, in either byte order, and its own view of the records is the measure for
 * the reader. Bytes of the file are then changed at known offsets: opening it must give the
 * matching reason, while the visit of a damaged file must still find what is left. The offsets are
 * those of the page headers, so they hold only for pages of PAGE_SIZE bytes.
 */
#include "wallet/db/bdb_file_reader.h"

#include "system/files.h"
#include "test/unit/wallet/db/wallet_files.h"

#include <gmock/gmock.h>

#include <map>

using namespace std::string_literals;

namespace wallet {
namespace {

constexpr size_t PAGE_SIZE = 4096;

// A wallet with several tree levels, values larger than a page, and deleted records.
class BerkeleyReaderTest : public WalletFilesTest
{
protected:
    // Gives the records that the library reads.
    std::string MakeWallet(WalletFileFormat format)
    {
        const auto database = Open("w", format);
        std::string records;
        {
            auto batch = database->NewBatch();
            EXPECT_TRUE(batch->TxnBegin());
            // Every hundredth value has 10,000 bytes, more than two pages, and so goes to a chain
            // of overflow pages.
            for (int i = 0; i < 3000; ++i) {
                const size_t size = i % 100 == 0 ? 10'000 : 60;
                EXPECT_TRUE(Write(*batch, "key" + std::to_string(i), std::string(size, 'a' + i % 26)));
            }
            // Takes away key1, key10 to key19, key100 to key199 and key1000 to key1999. That makes
            // 1111 records, and 1889 stay.
            EXPECT_TRUE(batch->DeletePrefix(Prefix("key1")));
            EXPECT_TRUE(batch->TxnCommit());
            // Read after the commit and before the database closes, so the text is what the
            // library itself sees.
            records = Records(batch->GetNewCursor());
        }
        database->Close();
        return records;
    }
    std::filesystem::path File() const { return m_directory.Path() / "w/wallet.dat"; }

    // The reason why a file is refused.
    std::string Refusal(const std::string& contents)
    {
        // Overwrites the wallet, so the caller must keep the sound contents if it needs them
        // again.
        WriteWholeFile(File(), contents);
        return Open("w", WalletFileFormat::BerkeleyReadOnly) ? "none" : m_error.untranslated;
    }
};

size_t FindPage(const std::string& file, char type)
{
    // The type of a page is the byte at offset 25 of its header. The result is the offset of the
    // first such page in the file, not its page number.
    for (size_t page = 0; page < file.size(); page += PAGE_SIZE) {
        if (file[page + 25] == type) return page;
    }
    ADD_FAILURE() << "no page of type " << int{type};
    return 0;
}

TEST_F(BerkeleyReaderTest, ReadsWhatTheLibraryWrote)
{
    for (const auto format : {WalletFileFormat::Berkeley, WalletFileFormat::BerkeleySwapped}) {
        const std::string records = MakeWallet(format);
        const auto database = Open("w", WalletFileFormat::BerkeleyReadOnly);
        ASSERT_TRUE(database) << m_error.untranslated;
        auto batch = database->NewBatch();
        EXPECT_EQ(Records(batch->GetNewCursor()), records);
        // In byte order key299 is followed by key2990 to key2999 and then by key3. The part cut
        // out here therefore holds the 11 records with the prefix.
        const size_t begin = records.find("key299=");
        EXPECT_EQ(Records(batch->GetNewCursorForPrefix(Prefix("key299"))),
                  records.substr(begin, records.find("key3=") - begin));
        EXPECT_EQ(Read(*batch, "key200"), std::string(10'000, 'a' + 200 % 26));

        // A write reports success but changes nothing, as the old size below shows. Deleting and
        // starting a transaction are refused openly.
        EXPECT_TRUE(Write(*batch, "key200", "new"));
        EXPECT_EQ(Read(*batch, "key200").size(), 10'000);
        EXPECT_FALSE(batch->DeleteKey(Bytes("key200")));
        EXPECT_FALSE(batch->TxnBegin());
        std::filesystem::remove_all(m_directory.Path() / "w");
    }
}

TEST_F(BerkeleyReaderTest, DamagedFileIsRefused)
{
    MakeWallet(WalletFileFormat::Berkeley);
    const std::string file = ReadWholeFile(File()).second;
    // Only the first two pages are searched, so this is the root of the outer database and not a
    // leaf with wallet records.
    const size_t leaf = FindPage(file.substr(0, 2 * PAGE_SIZE), 5);
    const size_t internal = FindPage(file, 3);
    const size_t overflow = FindPage(file, 7);
    // A page has its own number at offset 8 and that of the next page at offset 16. Written there,
    // its own number makes the chain lead back to itself.
    const std::string overflow_number = file.substr(overflow + 8, 4);

    struct Case {
        size_t offset;
        std::string bytes;
        const char* reason;
    };
    // The bytes replace those of a number in the file. For example "\x80\1" at offset 20 turns a
    // page size of 4096 into 384, read in little-endian order.
    for (const Case& c : {
             Case{8, "\1", "Meta page number mismatch"},
             Case{16, "\10", "Unsupported BDB data file version number"},
             Case{20, "\x80\1"s, "Bad page size"},
             Case{25, "\5", "Unexpected page type, should be 9 (BTree Metadata)"},
             Case{48, "\x21", "Unexpected database flags, should only be 0x20 (subdatabases)"},
             Case{24, "\1", "BDB builtin encryption is not supported"},
             Case{32, "\1", "Last page number could not fit in file"},
             Case{PAGE_SIZE + 4, "\2",
                  "LSNs are not reset, this database is not completely flushed. Please reopen then close the "
                  "database with a version that has BDB support"},
             Case{leaf + 20, "\3", "Unexpected number of entries in outer database root page"},
             Case{leaf + 26, "\1\0"s, "Data record position not in page"},
             Case{internal + 26, "\xff\xff", "Internal record position not in page"},
             Case{internal + 8, "\xff", "Page number mismatch"},
             Case{internal + 25, "\xd", "Unexpected page type"},
             Case{overflow + 24, "\1", "Bad btree level"},
             Case{overflow + 22, "\xff\xff", "Bad overflow record page type"},
             Case{overflow + 16, overflow_number, "Page reached twice"},
             Case{overflow + 16, "\xff\xff\xff\xff", "AutoFile::read: end of file"},
         }) {
        // Each case starts from the sound file, so its reason comes from one damage alone.
        std::string damaged = file;
        EXPECT_THAT(Refusal(damaged.replace(c.offset, c.bytes.size(), c.bytes)),
                    testing::StartsWith(c.reason));
    }
    // A missing last page is noticed by the page count in the header. A stray byte after the last
    // page does no harm.
    EXPECT_EQ(Refusal(file.substr(0, file.size() - PAGE_SIZE)), "Last page number could not fit in file");
    EXPECT_EQ(Refusal(file + "x"), "none");
}

TEST_F(BerkeleyReaderTest, RecordsComeOutOfADamagedFile)
{
    for (const auto format : {WalletFileFormat::Berkeley, WalletFileFormat::BerkeleySwapped}) {
        const std::string records = MakeWallet(format);
        const auto find = [&](const std::string& file, bool unlisted) {
            WriteWholeFile(File(), file);
            std::map<std::string, std::string> found;
            // A damaged file may yield a key more than once; the first value found is kept. The
            // map puts the keys in order, which makes the text comparable with that of the
            // library.
            VisitRecordsOfDamagedFile(File(), unlisted, [&](const auto& key, const auto& value) {
                found.try_emplace({key.begin(), key.end()}, value.begin(), value.end());
            });
            // The outer database has a record of this name, which is no wallet record.
            found.erase("main");
            std::string text;
            for (const auto& [key, value] : found) text += key + "=" + value + " ";
            return text;
        };
        // Nothing tells any more how the pages hang together.
        std::string file = ReadWholeFile(File()).second;
        // The first page stays whole. Of the other metadata pages and the internal ones the first
        // 100 bytes are lost, so leaves have to be found by looking at page after page.
        for (size_t page = PAGE_SIZE; page < file.size(); page += PAGE_SIZE) {
            if (file[page + 25] == 3 || file[page + 25] == 9) file.replace(page, 100, 100, '\xff');
        }
        EXPECT_EQ(find(file, /*unlisted=*/false), records);

        // A page that seems to be empty.
        const size_t leaf = file.find("key2999") / PAGE_SIZE * PAGE_SIZE;
        // The number of entries becomes 0 while the records still lie in the page. Only a search
        // for unlisted records brings them back.
        file.replace(leaf + 20, 2, 2, '\0');
        EXPECT_THAT(find(file, /*unlisted=*/false), testing::Not(testing::HasSubstr("key2999=")));
        EXPECT_THAT(find(file, /*unlisted=*/true),
                    testing::HasSubstr("key2999=" + std::string(60, 'a' + 2999 % 26)));

        // A value without an end.
        const size_t overflow = FindPage(file, 7);
        file.replace(overflow + 16, 4, file.substr(overflow + 8, 4));
        // The loop must end and cost no more than its record. More than 10,000 characters are
        // missing, as the records of the emptied page are gone too.
        EXPECT_LT(find(file, /*unlisted=*/false).size(), records.size() - 10'000);
        std::filesystem::remove_all(m_directory.Path() / "w");
    }
}

} // namespace
} // namespace wallet
