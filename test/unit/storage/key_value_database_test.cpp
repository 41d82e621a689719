#include "storage/key_value_database.h"

#include "test/support/full_disk.h"
#include "test/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <memory>
#include <string>
#include <utility>

namespace {

class KeyValueDatabaseTest : public testing::Test
{
protected:
    DatabaseParams Params(bool use_obfuscation)
    {
        return {
            .directory = directory.Path() / "db", .cache_size = 1 << 20, .use_obfuscation = use_obfuscation};
    }

    TemporaryDirectory directory;
};

TEST_F(KeyValueDatabaseTest, ANewDatabaseGetsAKeyAndKeepsIt)
{
    // The key has 8 bytes, so it has to be applied repeatedly to cover this text.
    const std::string text = "a value that is longer than the key";
    std::vector<unsigned char> key;
    {
        CDBWrapper database{Params(true)};
        key = database.ObfuscationKey();
        EXPECT_NE(key, std::vector<unsigned char>(8, 0));
        EXPECT_TRUE(database.Write(uint8_t{1}, text, /*sync=*/true));
    }
    // The option matters only when a database is new. This one keeps using its stored key although
    // false is passed, or the text could not be read back.
    CDBWrapper database{Params(false)};
    EXPECT_EQ(database.ObfuscationKey(), key);
    std::string read;
    ASSERT_TRUE(database.Read(uint8_t{1}, read));
    EXPECT_EQ(read, text);
    EXPECT_THROW(CDBWrapper{Params(true)}, dbwrapper_error); // it is open
}

TEST_F(KeyValueDatabaseTest, ADatabaseWithRecordsButNoKeyStaysInTheClear)
{
    {
        CDBWrapper database{Params(false)};
        database.Write(uint8_t{1}, uint8_t{2});
    }
    {
        CDBWrapper database{Params(true)};
        EXPECT_EQ(database.ObfuscationKey(), std::vector<unsigned char>(8, 0));
    }
    DatabaseParams wiping = Params(true);
    wiping.wipe_existing = true;
    CDBWrapper database{wiping};
    EXPECT_NE(database.ObfuscationKey(), std::vector<unsigned char>(8, 0));
    EXPECT_FALSE(database.Exists(uint8_t{1}));
}

TEST_F(KeyValueDatabaseTest, DamagedAndMissingValuesAreAbsent)
{
    CDBWrapper database{Params(true)};
    database.Write(uint8_t{1}, uint16_t{7});
    uint64_t value = 5;
    EXPECT_FALSE(database.Read(uint8_t{1}, value)); // too short
    EXPECT_FALSE(database.Read(uint8_t{2}, value));
    // Exists looks for the key alone, so it finds the record whose two bytes are too few for the
    // eight that Read wanted.
    EXPECT_TRUE(database.Exists(uint8_t{1}));
    database.Erase(uint8_t{1});
    EXPECT_FALSE(database.Exists(uint8_t{1}));
}

// To build it anew helps then, but not when the system refuses a file.
TEST_F(KeyValueDatabaseTest, ADatabaseThatWasCutOffIsNoMatterOfAccess)
{
    const auto is_refused = [this] {
        try {
            CDBWrapper{Params(true)};
        } catch (const database_access_error&) {
            return true;
        } catch (const dbwrapper_error&) {
            return false;
        }
        ADD_FAILURE() << "opened";
        return false;
    };
    {
        const CDBWrapper database{Params(true)};
        EXPECT_TRUE(is_refused()); // it is open
    }
    DatabaseParams compacting = Params(true);
    // Compaction puts the records into .ldb tables, so that there is a file to cut off below.
    compacting.tuning.compact_on_open = true;
    CDBWrapper{compacting};
    for (const auto& file : std::filesystem::directory_iterator{directory.Path() / "db"}) {
        if (file.path().extension() == ".ldb") std::filesystem::resize_file(file, 0);
    }
    EXPECT_FALSE(is_refused());
}

TEST_F(KeyValueDatabaseTest, BatchesEstimateTheirSize)
{
    DatabaseParams params = Params(true);
    params.in_memory = true;
    CDBWrapper database{params};
    EXPECT_TRUE(std::filesystem::is_empty(directory.Path()));
    EXPECT_FALSE(database.StoragePath());

    CDBWriteBatch batch{database};
    batch.Write(std::string(99, 'k'), std::string(199, 'v')); // one byte more each, for the length
    // The key takes 100 bytes and the value 200. A type byte, one length byte for the key and two
    // for the value, which is longer than 127, make it 304.
    EXPECT_EQ(batch.ApproximateSize(), 304);
    batch.Clear();
    batch.Erase(std::string(9, 'k'));
    // Clear starts the estimate again from zero, and an erasure has no value: 10 + 1 + 1 = 12.
    EXPECT_EQ(batch.ApproximateSize(), 12);
}

TEST_F(KeyValueDatabaseTest, AFailedWriteIsTheLastOne)
{
    {
        CDBWrapper database{Params(true)};
        database.Write(uint8_t{1}, uint8_t{1}, /*sync=*/true);
        {
            const FullDisk full{1'000};
            EXPECT_THROW(database.Write(uint8_t{2}, std::string(2'000, 'v')), dbwrapper_error);
        }
        // There is room again, but the open database keeps refusing: its log may end in a torn
        // record, and whatever followed that could be lost when the log is read back.
        EXPECT_THROW(database.Write(uint8_t{3}, uint8_t{3}, /*sync=*/true), dbwrapper_error);
    }
    const CDBWrapper database{Params(true)};
    EXPECT_TRUE(database.Exists(uint8_t{1}));
    EXPECT_FALSE(database.Exists(uint8_t{3}));
}

TEST_F(KeyValueDatabaseTest, CursorsDoNotPassOverDamage)
{
    {
        CDBWrapper database{Params(false)};
        for (uint32_t i = 0; i < 1'000; ++i) database.Write(i, std::string(100, 'v'));
    }
    {
        // Fresh records are still in the log, while the damage below needs a table file. Opening
        // the database replays the log into one.
        const CDBWrapper moves_the_log_to_a_table{Params(false)};
    }
    for (const auto& file : std::filesystem::directory_iterator{Params(false).directory}) {
        if (file.path().extension() != ".ldb") continue;
        std::fstream table{file.path(), std::ios::in | std::ios::out | std::ios::binary};
        // The middle of a table holds records, while its index is at the end. The database
        // therefore still opens, and the damage is met only on the way through.
        table.seekp(file.file_size() / 2);
        table << "damage";
    }
    const CDBWrapper database{Params(false)};
    const std::unique_ptr<CDBCursor> cursor = database.NewCursor();
    const auto walk = [&] {
        for (cursor->SeekFirst(); cursor->IsValid();) cursor->Next();
    };
    // A LevelDB iterator becomes invalid at a broken block just as it does at the end. Without the
    // exception, a walk cut short would look complete.
    EXPECT_THROW(walk(), dbwrapper_error);
}

TEST_F(KeyValueDatabaseTest, CursorsWalkInTheOrderOfTheKeyBytes)
{
    CDBWrapper database{Params(false)};
    EXPECT_TRUE(database.HasNoEntries());
    for (const uint8_t key : {3, 1, 2}) database.Write(std::pair{'k', key}, uint8_t(key * 10));
    const std::unique_ptr<CDBCursor> cursor = database.NewCursor();
    database.Erase(std::pair{'k', uint8_t{3}}); // too late for this cursor
    std::vector<int> values;
    for (cursor->Seek(std::pair{'k', uint8_t{2}}); cursor->IsValid(); cursor->Next()) {
        std::pair<char, uint8_t> key;
        uint8_t value;
        ASSERT_TRUE(cursor->ReadKey(key) && cursor->ReadValue(value));
        // Joins key and value into one number: key 2 with value 20 gives 220. Key 1 lies before
        // the place sought, and key 3 is still seen because the cursor keeps the state from when
        // it was made.
        values.push_back(key.second * 100 + value);
    }
    EXPECT_EQ(values, (std::vector<int>{220, 330}));
    uint64_t wide;
    cursor->SeekFirst();
    // The key has two bytes and the value one, too few for eight; both reads report that by
    // returning false.
    EXPECT_FALSE(cursor->ReadKey(wide));
    EXPECT_FALSE(cursor->ReadValue(wide));
}

} // namespace
