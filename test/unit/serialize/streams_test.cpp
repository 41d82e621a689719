/*
 * Checks the streams over memory, those that hash what passes and those over files. The data comes
 * from Counting, where the byte at position i is i modulo 256, so a value read back tells where it
 * came from. The FileStreams tests get a temporary file from the fixture and, except for the
 * first, hand it to an AutoFile. A BufferedFile on top reads ahead into a ring, and its tests
 * compare its position with that of the file below.
 */
#include "serialize/streams.h"

#include "serialize/file_streams.h"
#include "serialize/hash.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdio>
#include <numeric>
#include <string>
#include <vector>

namespace {

std::vector<unsigned char> Counting(size_t count)
{
    std::vector<unsigned char> bytes(count);
    std::iota(bytes.begin(), bytes.end(), 0);
    return bytes;
}

TEST(DataStream, StartsAnewWhenItIsDrained)
{
    DataStream stream{Counting(5)};
    std::array<unsigned char, 3> bytes{};
    stream.read(std::span{bytes}.first(2));
    EXPECT_EQ(stream[0], 2);
    stream.read(bytes);
    EXPECT_TRUE(stream.empty());
    // A stream without a buffer reports 32, so more than that means the buffer was kept for the
    // next write.
    EXPECT_GT(stream.MemoryUsage(), 32U);
    stream << uint8_t{9};
    EXPECT_EQ(stream.size(), 1U);
}

TEST(DataStream, AFailedReadConsumesNothing)
{
    DataStream stream{Counting(3)};
    std::array<unsigned char, 4> bytes;
    EXPECT_THROW(stream.read(bytes), std::ios_base::failure);
    EXPECT_THROW(stream.ignore(4), std::ios_base::failure);
    EXPECT_EQ(stream.size(), 3U);
    DataStream{}.read({});
}

TEST(DataStream, CountsItsMemory)
{
    DataStream stream;
    EXPECT_EQ(stream.MemoryUsage(), 32U);
    stream.reserve(16);
    // A buffer of 16 bytes counts as 32 and one of 17 as 48: the count is of what the heap takes,
    // not of what was asked for.
    EXPECT_EQ(stream.MemoryUsage(), 64U);
    stream.reserve(17);
    EXPECT_EQ(stream.MemoryUsage(), 80U);
}

TEST(ByteVectorWriter, OverwritesAndThenAppends)
{
    std::vector<unsigned char> bytes;
    ByteVectorWriter{bytes, 10} << uint32_t{0xFFFFFFFF};
    EXPECT_EQ(BytesToHex(bytes), "00000000000000000000ffffffff");

    bytes = Counting(5);
    ByteVectorWriter writer{bytes, 2};
    // Three of the six bytes replace positions 2 to 4 and three extend the vector. The writer then
    // stands at 8, where the last byte goes.
    writer.write(std::vector<unsigned char>(6, 0xAA));
    writer << uint8_t{1};
    EXPECT_EQ(BytesToHex(bytes), "0001aaaaaaaaaaaa01");
}

TEST(HashingStreams, HashWhatPasses)
{
    // The digests of "abc" that the standard gives.
    HashingWriter writer;
    writer.write(AsBytes("abc", 3));
    // The copy takes the hash state along, so a single and a double digest can both be drawn from
    // one input.
    HashingWriter copy = writer;
    const uint256 single = writer.Sha256();
    EXPECT_EQ(BytesToHex(single), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
    EXPECT_EQ(copy.DoubleSha256(), Sha256OfHash(single));
    EXPECT_EQ(DoubleSha256(AsBytes("abc", 3)), Sha256OfHash(single));

    const std::vector<unsigned char> bytes = Counting(2'600);
    DataStream source{bytes};
    HashingReader reader{source};
    reader.ignore(2'500);
    EXPECT_EQ(source.size(), 100U);
    // Skipped bytes are hashed like read ones.
    EXPECT_EQ(reader.DoubleSha256(), DoubleSha256(std::span{bytes}.first(2'500)));

    DataStream destination;
    HashingTeeWriter tee{destination};
    tee << bytes;
    // The destination holds the length prefix as well, and the digest covers it.
    EXPECT_EQ(tee.DoubleSha256(), DoubleSha256(destination));
}

class FileStreams : public testing::Test
{
protected:
    // Gives what was written, as it stands in the file.
    std::vector<unsigned char> RawBytes(size_t count)
    {
        std::vector<unsigned char> bytes(count);
        std::rewind(m_file);
        EXPECT_EQ(std::fread(bytes.data(), 1, count, m_file), count);
        std::rewind(m_file);
        return bytes;
    }

    void Fill(size_t count)
    {
        const std::vector<unsigned char> bytes = Counting(count);
        std::fwrite(bytes.data(), 1, count, m_file);
        std::rewind(m_file);
    }

    std::FILE* m_file = std::tmpfile();
};

TEST_F(FileStreams, TheKeyFollowsTheFilePosition)
{
    for (const size_t key_size : {3, 8}) {
        const std::vector<unsigned char> key = [&] {
            std::vector<unsigned char> bytes = Counting(key_size);
            for (unsigned char& byte : bytes) byte += 0x31;
            return bytes;
        }();
        std::vector<unsigned char> plain = Counting(10'000);
        {
            // The AutoFile gets a duplicate of the descriptor, so closing it leaves m_file open
            // for RawBytes. With fdopen the mode w+b does not truncate.
            AutoFile file{fdopen(dup(fileno(m_file)), "w+b"), key};
            // Starting at 5 shows that the key is indexed by file position and not by bytes
            // written: with three key bytes the first byte gets key[2].
            file.seek(5, SEEK_SET);
            file.write(plain);
            EXPECT_EQ(file.tell(), 10'005);
            EXPECT_EQ(plain, Counting(10'000));
            // 10'005 - 9'000 + 7 is file offset 1'012, and the data began at 5, hence index 1'007
            // below.
            file.seek(-9'000, SEEK_END);
            file.ignore(7);
            std::vector<unsigned char> read(100);
            file.read(read);
            EXPECT_EQ(read, std::vector(plain.begin() + 1'007, plain.begin() + 1'107));
            EXPECT_EQ(file.close(), 0);
        }
        const std::vector<unsigned char> raw = RawBytes(10'005);
        for (size_t i = 0; i < plain.size(); ++i) {
            ASSERT_EQ(raw[i + 5], plain[i] ^ key[(i + 5) % key_size]) << i;
        }
    }
    std::fclose(m_file);
}

TEST_F(FileStreams, AFileSaysWhyItFails)
{
    const auto failure_of = [](const auto& action) -> std::string {
        try {
            action();
        } catch (const std::ios_base::failure& failure) {
            return failure.what();
        }
        return "none";
    };
    std::array<unsigned char, 4> bytes;
    AutoFile none{nullptr};
    EXPECT_EQ(failure_of([&] { none.read(bytes); }),
              "AutoFile::read: file handle is nullptr: iostream error");
    Fill(3);
    AutoFile file{m_file};
    EXPECT_EQ(failure_of([&] { file.read(bytes); }), "AutoFile::read: end of file: iostream error");

    int ends[2];
    ASSERT_EQ(pipe(ends), 0);
    // With the writing end closed a read meets the end instead of waiting. Applying the key needs
    // a file position, which a pipe lacks.
    close(ends[1]);
    AutoFile piped{fdopen(ends[0], "rb"), {1}};
    EXPECT_EQ(failure_of([&] { piped.read(bytes); }), "AutoFile::read: position unknown: iostream error");
}

TEST(AutoFile, ClosingTellsThatBytesWereLost)
{
    AutoFile file{std::fopen("/dev/full", "wb")};
    // Ten bytes fit into the stdio buffer, so the write succeeds and the full device shows only
    // when closing flushes it.
    file.write(Counting(10));
    EXPECT_NE(file.close(), 0);
    EXPECT_TRUE(file.IsNull());
}

TEST_F(FileStreams, TheRingGoesBackAsFarAsPromised)
{
    Fill(20);
    AutoFile file{m_file};
    BufferedFile buffered{file, 8, 2};
    std::array<unsigned char, 6> bytes;
    buffered.read(bytes);
    // A ring of 8 that must keep 2 bytes to go back to loads at most 6 ahead.
    EXPECT_EQ(file.tell(), 6);
    EXPECT_EQ(ReadInteger<uint8_t>(buffered), 6);
    EXPECT_EQ(file.tell(), 8);
    EXPECT_TRUE(buffered.MoveTo(5));
    buffered.read(bytes);
    EXPECT_EQ(bytes.back(), 10);

    // A target out of reach gives false and moves to the nearest byte held: here the newest end,
    // further down the oldest, 8 back.
    EXPECT_FALSE(buffered.MoveTo(100));
    const uint64_t newest = buffered.ReadPosition();
    EXPECT_EQ(newest, static_cast<uint64_t>(file.tell()));
    EXPECT_FALSE(buffered.MoveTo(0));
    EXPECT_EQ(buffered.ReadPosition(), newest - 8);
    EXPECT_THROW((BufferedFile{file, 8, 8}), std::ios_base::failure);
}

TEST_F(FileStreams, WhatIsSkippedIsNotRead)
{
    Fill(20);
    AutoFile file{m_file};
    BufferedFile buffered{file, 8, 2};
    EXPECT_EQ(ReadInteger<uint8_t>(buffered), 0);
    buffered.SkipTo(3); // in the ring
    EXPECT_TRUE(buffered.MoveTo(1));
    buffered.SkipTo(15);
    // The file was positioned straight at 15. The bytes before are not in the ring, so going back
    // to 14 fails and leaves the position at 15.
    EXPECT_EQ(file.tell(), 15);
    EXPECT_EQ(ReadInteger<uint8_t>(buffered), 15);
    EXPECT_FALSE(buffered.MoveTo(14));
    EXPECT_EQ(ReadInteger<uint8_t>(buffered), 15);
}

TEST_F(FileStreams, TheLimitHoldsUntilItIsLifted)
{
    Fill(20);
    AutoFile file{m_file};
    BufferedFile buffered{file, 16, 4};
    buffered.ScanToByte(3);
    EXPECT_EQ(buffered.ReadPosition(), 3U);
    EXPECT_FALSE(buffered.LimitTo(2));
    EXPECT_TRUE(buffered.LimitTo(8));
    std::array<unsigned char, 6> bytes;
    // This would end at 9, past the limit of 8. The refused read leaves the position alone.
    EXPECT_THROW(buffered.read(bytes), std::ios_base::failure);
    EXPECT_EQ(buffered.ReadPosition(), 3U);
    EXPECT_THROW(buffered.AdvanceTo(9), std::ios_base::failure);
    // Scanning does not heed the limit: it gets to the byte 10, and the next read fails.
    buffered.ScanToByte(10);
    EXPECT_THROW(buffered.read(bytes), std::ios_base::failure);
    EXPECT_TRUE(buffered.LimitTo());
    buffered.AdvanceTo(18);
    EXPECT_EQ(ReadInteger<uint8_t>(buffered), 18);
    EXPECT_FALSE(buffered.AtEnd());
    // The file has no byte above 19, so the scan runs to the end before it fails.
    EXPECT_THROW(buffered.ScanToByte(200), std::ios_base::failure);
    EXPECT_TRUE(buffered.AtEnd());
}

} // namespace
