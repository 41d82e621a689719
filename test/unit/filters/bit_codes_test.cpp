/*
 * Checks that bits are read and written from the highest down, and that Golomb-Rice codes are
 * decoded from them.
 */
#include "filters/bit_codes.h"

#include <gtest/gtest.h>

#include <array>
#include <cstdint>

namespace {

TEST(BitCodes, ReadTheHighestBitFirst)
{
    const std::array<unsigned char, 2> bytes{0xAB, 0xCD};
    SpanReader source{bytes};
    BitReader reader{source};
    // Reading no bits must not take a byte from the source.
    EXPECT_EQ(reader.ReadBits(0), 0U);
    EXPECT_EQ(source.size(), 2U);
    EXPECT_EQ(reader.ReadBits(12), 0xABCU);
    EXPECT_EQ(reader.ReadBits(4), 0xDU);
    EXPECT_THROW(reader.ReadBits(1), std::ios_base::failure);
    EXPECT_THROW(reader.ReadBits(65), std::out_of_range);
}

TEST(BitCodes, GolombRiceAddsQuotientAndRemainder)
{
    // The bits 110 give the quotient 2, the next two, 01, the remainder 1: 2 * 4 + 1 = 9.
    const std::array<unsigned char, 1> bytes{0b11001000};
    SpanReader source{bytes};
    BitReader reader{source};
    EXPECT_EQ(GolombRiceDecode(reader, 2), 9U);
}

TEST(BitCodes, WhatIsWrittenIsRead)
{
    DataStream stream;
    BitWriter writer{stream};
    for (int bits = 1; bits <= 64; ++bits) writer.WriteBits(0x9E3779B97F4A7C15 * bits, bits);
    writer.Flush();
    SpanReader source{std::span<const unsigned char>{stream}};
    BitReader reader{source};
    for (int bits = 1; bits <= 64; ++bits) {
        // The writer gets values with bits above the width, which it has to drop; the two shifts
        // do the same to the expected value.
        EXPECT_EQ(reader.ReadBits(bits), 0x9E3779B97F4A7C15 * bits << (64 - bits) >> (64 - bits));
    }
}

} // namespace
