/*
 * Checks the compact form in which outputs are stored: the amount code, the short forms of common
 * scripts, and the undo records built from them. Expected bytes are given in hex, and in most
 * cases they are also read back. The later tests feed in scripts that are too long, keys that do
 * not exist and random bytes, where reading must end in a defined result or in a stream failure.
 */
#include "chain/coin_compression.h"

#include "chain/undo.h"
#include "serialize/streams.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <random>
#include <string>

namespace {

std::string Encoded(const CTxOut& output)
{
    DataStream stream;
    stream << FieldAs<CompressedOutputFormatter>(output);
    return BytesToHex(stream);
}

CScript FromHex(const std::string& hex)
{
    return CScript(std::span<const unsigned char>{ParseHexBytes(hex)});
}

TEST(CoinCompression, AmountsLoseTheirZeros)
{
    // Up to nine trailing zeros are taken off, and their number is the last digit of code - 1. The
    // last digit other than zero is packed with the rest: 12'345 gives 1 + (1'234 * 9 + 5 - 1) *
    // 10 = 111'101. With nine zeros gone that digit needs no place of its own: 5'000'000'000 gives
    // 1 + (5 - 1) * 10 + 9 = 50.
    const struct {
        uint64_t amount;
        uint64_t code;
    } cases[] = {
        {0, 0},
        {1, 1},
        {9, 81},
        {10, 2},
        {100, 3},
        {12'345, 111'101},
        {100'000'000, 9},
        {1'000'000'000, 10},
        {5'000'000'000, 50},
        {99'999'999, 899'999'991},
        {23'100'000'000'000'000, 231'000'000},
    };
    for (const auto& [amount, code] : cases) {
        EXPECT_EQ(EncodeCompressedAmount(amount), code);
        EXPECT_EQ(DecodeCompressedAmount(code), amount);
    }
    // The steps grow with the amount, so a few dozen values reach through all magnitudes.
    for (uint64_t amount = 1; amount < MAX_MONEY_AMOUNT; amount = amount * 3 + 7) {
        ASSERT_EQ(DecodeCompressedAmount(EncodeCompressedAmount(amount)), amount);
    }
}

TEST(CoinCompression, CommonScriptsHaveAShortForm)
{
    const std::string hash(40, '7');
    // The generator of the curve, whose y is even.
    const std::string x = "79be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
    const std::string y = "483ada7726a3c4655da4fbfc0e1108a8fd17b448a68554199c47d08ffb10d4b8";
    // The first byte tells the form. Small values mark a short form, and other scripts are stored
    // whole after their length plus 6: 67 + 6 is 0x49, 25 + 6 is 0x1f, and the empty script is 06.
    // The key with x in place of y is not on the curve, so y could not be recovered from x and the
    // script must be stored whole.
    const struct {
        std::string script;
        std::string encoded;
    } cases[] = {
        {"76a914" + hash + "88ac", "00" + hash},
        {"a914" + hash + "87", "01" + hash},
        {"2103" + x + "ac", "03" + x},
        {"4104" + x + y + "ac", "04" + x},
        {"", "06"},
        {"4104" + x + x + "ac", "49"
                                "4104" +
                                    x + x + "ac"},
        {"76a914" + hash + "88ad", "1f"
                                   "76a914" +
                                       hash + "88ad"},
        {"5020" + x, "28"
                     "5020" +
                         x},
    };
    for (const auto& [script, encoded] : cases) {
        const CTxOut output{0, FromHex(script)};
        EXPECT_EQ(Encoded(output), "00" + encoded);
        // Starts with another amount and script, so that anything left over from before would
        // show.
        CTxOut read{1, FromHex("6a")};
        DataStream{ParseHexBytes("00" + encoded)} >> FieldAs<CompressedOutputFormatter>(read);
        EXPECT_EQ(read, output) << script;
    }
}

TEST(CoinCompression, WhatCannotBeAScriptIsNeverSpendable)
{
    DataStream stream;
    stream << uint8_t{0};
    // The length is stored plus 6, so this announces 10'001 bytes, one above the limit.
    WriteVarInt(stream, 10'007U);
    stream << CScript(9'998);
    // The script above has three bytes of length: 10,001 bytes in all.
    stream << uint8_t{5};
    CTxOut output;
    stream >> FieldAs<CompressedOutputFormatter>(output);
    EXPECT_EQ(output.scriptPubKey, CScript{} << OP_RETURN);
    // The byte 5 written last is still there: the long script was skipped exactly, and a following
    // record could be read.
    EXPECT_EQ(stream.size(), 1U);

    // No point of the curve has x = 5.
    output.scriptPubKey = CScript(3);
    DataStream{ParseHexBytes("0004" + std::string(63, '0') + "5")} >>
        FieldAs<CompressedOutputFormatter>(output);
    EXPECT_TRUE(output.scriptPubKey.empty());
}

TEST(CoinCompression, RandomBytesEndInAClearFailure)
{
    // The fixed seed makes each run see the same bytes.
    std::mt19937 random{2};
    for (int round = 0; round < 50'000; ++round) {
        std::vector<unsigned char> bytes(random() % 100);
        for (unsigned char& byte : bytes) byte = random();
        DataStream stream{bytes};
        CTxOut output;
        try {
            while (!stream.empty()) stream >> FieldAs<CompressedOutputFormatter>(output);
        } catch (const std::ios_base::failure&) {
        }
        // Holds also when the reading broke off in the middle of a record. An exception of another
        // kind is not caught and fails the test.
        EXPECT_LE(output.scriptPubKey.size(), SCRIPT_MAX_BYTES);
    }
}

TEST(UndoRecords, HoldHeightAndOutput)
{
    CBlockUndo undo;
    undo.transactions.resize(1);
    undo.transactions[0].spent_coins = {UnspentCoin{CTxOut{1, {}}, 3, true},
                                        UnspentCoin{CTxOut{2, {}}, 0, false}};
    DataStream stream;
    stream << undo;
    // One transaction with two coins. The height is doubled and the coinbase flag added: 3 * 2 + 1
    // = 7. A zero byte follows only for heights above 0, then come the amount code, 1 or 0x0b for
    // 2, and 06 for the empty script.
    EXPECT_EQ(BytesToHex(stream), "01"
                                  "02"
                                  "07000106"
                                  "000b06");
    CBlockUndo read;
    stream >> read;
    EXPECT_EQ(read.transactions[0].spent_coins[0].nHeight, 3U);
    EXPECT_TRUE(read.transactions[0].spent_coins[0].IsFromCoinbase());
    EXPECT_EQ(read.transactions[0].spent_coins[1].out.nValue, 2);
}

} // namespace
