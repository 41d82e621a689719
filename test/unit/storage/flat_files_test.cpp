/*
 * Checks how a FlatFileSequence names, opens, grows and trims its numbered files, with chunks of
 * 1,000 bytes in the fixture. The folder "new" is missing at first, so opening a file for writing
 * has to create it, while the growth test creates it itself.
 */
#include "storage/flat_files.h"

#include "system/files.h"
#include "test/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <fstream>

namespace {

class FlatFilesTest : public testing::Test
{
protected:
    TemporaryDirectory directory;
    const FlatFileSequence files{directory.Path() / "new", "blk", 1'000};
};

TEST_F(FlatFilesTest, NamesHaveFiveDigitsOrMore)
{
    EXPECT_EQ(files.PathOf({7, 0}).filename(), "blk00007.dat");
    EXPECT_EQ(files.PathOf({123'456, 0}).filename(), "blk123456.dat");
    EXPECT_THROW((FlatFileSequence{directory.Path(), "blk", 0}), std::invalid_argument);
}

TEST_F(FlatFilesTest, OpeningCreatesAFileButNeverEmptiesOne)
{
    EXPECT_EQ(files.Open({}), nullptr);
    EXPECT_EQ(files.Open({0, 0}, /*read_only=*/true), nullptr);
    // An exception in the middle of a reorganisation would end the process.
    const FlatFileSequence unreachable{"/dev/null/blocks", "blk", 100};
    EXPECT_EQ(unreachable.Open({0, 0}), nullptr);
    EXPECT_FALSE(std::filesystem::exists(files.PathOf({0, 0})));

    std::FILE* file = files.Open({0, 0});
    ASSERT_TRUE(file);
    std::fputs("contents", file);
    std::fclose(file);
    // Position 3 of "contents" is the first 't', which shows both the seek and that the earlier
    // bytes survived a second opening.
    file = files.Open({0, 3});
    ASSERT_TRUE(file);
    EXPECT_EQ(std::fgetc(file), 't');
    std::fclose(file);
    EXPECT_EQ(ReadWholeFile(files.PathOf({0, 0})).second, "contents");
}

TEST_F(FlatFilesTest, FilesGrowByWholeChunks)
{
    std::filesystem::create_directory(directory.Path() / "new");
    struct Case {
        uint32_t position;
        size_t add;
        size_t growth;
        size_t size;
    };
    // Growth is counted from the position, not from the end of the file: 990 + 100 = 1,090 needs
    // two chunks, and 2,000 - 990 = 1,010. In the second case 100 + 900 just fills the first
    // chunk, so nothing is added.
    for (const Case& step : {Case{0, 100, 1'000, 1'000}, Case{100, 900, 0, 1'000},
                             Case{990, 100, 1'010, 2'000}, Case{2'000, 1, 1'000, 3'000}}) {
        // Starts as true to show that Allocate clears it.
        bool out_of_space = true;
        EXPECT_EQ(files.Allocate({0, step.position}, step.add, out_of_space), step.growth) << step.position;
        EXPECT_FALSE(out_of_space);
        EXPECT_EQ(std::filesystem::file_size(files.PathOf({0, 0})), step.size) << step.position;
    }
    EXPECT_TRUE(files.Flush({0, 2'001}));
    EXPECT_EQ(std::filesystem::file_size(files.PathOf({0, 0})), 3'000);
    // Only finalizing cuts off the unused rest of the last chunk.
    EXPECT_TRUE(files.Flush({0, 2'001}, /*finalize=*/true));
    EXPECT_EQ(std::filesystem::file_size(files.PathOf({0, 0})), 2'001);
}

} // namespace
