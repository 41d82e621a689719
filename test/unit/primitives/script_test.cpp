/*
 * Checks how scripts are built, read back and classified, largely by comparing their bytes in hex.
 * FromHex makes a script of raw bytes, while Bytes makes filler data to push. The tests go from
 * encoding numbers and pushes through reading with a cursor and matching output patterns to
 * counting signature operations, naming opcodes and decoding numbers.
 */
#include "primitives/script.h"

#include "primitives/script_number.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <limits>
#include <string>

namespace {

CScript FromHex(std::string_view hex) { return CScript(std::span<const unsigned char>{ParseHexBytes(hex)}); }

std::vector<unsigned char> Bytes(size_t count) { return std::vector<unsigned char>(count, 7); }

TEST(Script, NumbersTakeTheirShortestPush)
{
    const struct {
        int64_t number;
        std::string hex;
    } cases[] = {{0, "00"},
                 {-1, "4f"},
                 {1, "51"},
                 {16, "60"},
                 {17, "0111"},
                 {-17, "0191"},
                 {128, "028000"},
                 {-2, "0182"},
                 {-128, "028080"},
                 {256, "020001"},
                 {std::numeric_limits<int64_t>::min(), "09000000000000008080"}};
    // The top bit of the last byte is the sign. 17 is 11 and -17 is 91, but 128 already uses that
    // bit and needs a second byte, 8000; the smallest 64-bit number needs a ninth for the same
    // reason.
    for (const auto& [number, hex] : cases) EXPECT_EQ(BytesToHex(CScript{}.AppendNumber(number)), hex);
}

TEST(Script, PushesSayTheirLengthShortly)
{
    const struct {
        size_t size;
        std::string start;
    } cases[] = {{0, "00"},       {75, "4b"},         {76, "4c4c"},          {255, "4cff"},
                 {256, "4d0001"}, {65'535, "4dffff"}, {65'536, "4e00000100"}};
    // Up to 75 the opcode is the length; beyond, 4c, 4d and 4e carry it in one, two and four
    // bytes, lowest first, so 256 reads 4d0001.
    for (const auto& [size, start] : cases) {
        const CScript script = CScript{}.AppendPushData(Bytes(size));
        EXPECT_EQ(BytesToHex(script).substr(0, start.size()), start);
        EXPECT_EQ(script.size(), start.size() / 2 + size);
    }
    EXPECT_THROW(CScript{} << static_cast<Opcode>(256), std::runtime_error);
    // A script is spliced in as it is, an opcode takes one byte, 17 becomes a number push and a
    // byte vector a data push.
    EXPECT_EQ(BytesToHex(ScriptFromParts(FromHex("6a"), OP_DUP, 17, Bytes(2), FromHex("51ac"))),
              "6a760111020707"
              "51ac");
}

TEST(Script, ACutOffOperationLeavesTheCursorWhereReadingStopped)
{
    const struct {
        std::string hex;
        ptrdiff_t read;
    } cases[] = {{"", 0},         {"4c", 1},           {"4c0501", 2}, {"4d05", 1},
                 {"4e010000", 1}, {"4e0100000000", 6}, {"0201", 1}};
    // The cursor passes what was read whole: 4c0501 has its length but one of five bytes, so it
    // stops at 2, and 4d05 lacks half its length, so it stops at 1.
    for (const auto& [hex, read] : cases) {
        const CScript script = FromHex(hex);
        const unsigned char* cursor = script.begin();
        Opcode opcode;
        // The vector starts filled, so that a failed read is seen to empty it.
        std::vector<unsigned char> data{1};
        const bool whole = ReadScriptOp(cursor, script.end(), opcode, &data);
        EXPECT_EQ(whole, hex == "4e0100000000") << hex;
        EXPECT_EQ(opcode, whole ? OP_PUSHDATA4 : OP_INVALIDOPCODE) << hex;
        EXPECT_EQ(data.size(), whole ? 1U : 0U) << hex;
        EXPECT_EQ(cursor - script.begin(), read) << hex;
    }
}

TEST(Script, Patterns)
{
    // OP_RESERVED counts as a push but is no witness version, so this script passes OnlyPushes and
    // fails the match below.
    const CScript p2qr = ScriptFromParts(OP_RESERVED, Bytes(32));
    EXPECT_TRUE(p2qr.OnlyPushes());
    EXPECT_TRUE(p2qr.HasOnlyValidOps());
    EXPECT_EQ(p2qr.CountSigOps(true), 0U);

    int version = -1;
    std::vector<unsigned char> program;
    EXPECT_FALSE(p2qr.MatchWitnessProgram(version, program));
    // A program holds at most 40 bytes, and a failed match leaves the version as it was.
    EXPECT_FALSE(ScriptFromParts(OP_1, Bytes(41)).MatchWitnessProgram(version, program));
    EXPECT_EQ(version, -1);
    EXPECT_TRUE(ScriptFromParts(OP_16, Bytes(40)).MatchWitnessProgram(version, program));
    EXPECT_EQ(version, 16);
    EXPECT_EQ(program, Bytes(40));
    EXPECT_TRUE(FromHex("0002abcd").MatchWitnessProgram(version, program));
    EXPECT_EQ(version, 0);

    EXPECT_TRUE(ScriptFromParts(OP_HASH160, Bytes(20), OP_EQUAL).IsP2SH());
    EXPECT_TRUE(ScriptFromParts(OP_0, Bytes(32)).IsP2WSH());
    EXPECT_TRUE(FromHex("51024e73").IsAnchorOutput());
    EXPECT_TRUE(IsAnchorProgram(1, ParseHexBytes("4e73")));
    EXPECT_FALSE(IsAnchorProgram(0, ParseHexBytes("4e73")));

    EXPECT_FALSE((CScript{} << OP_CHECKSIGADD).HasOnlyValidOps());
    EXPECT_TRUE(CScript{}.AppendPushData(Bytes(520)).HasOnlyValidOps());
    EXPECT_FALSE(CScript{}.AppendPushData(Bytes(521)).HasOnlyValidOps());
    EXPECT_TRUE((CScript{} << OP_RETURN).IsProvablyUnspendable());
    EXPECT_FALSE(CScript(10'000).IsProvablyUnspendable());
    // Above 10,000 bytes the length alone makes a script unspendable.
    EXPECT_TRUE(CScript(10'001).IsProvablyUnspendable());
}

TEST(Script, SignatureOperationsAreCharged)
{
    const CScript multisig = ScriptFromParts(OP_2, Bytes(33), Bytes(33), Bytes(33), OP_3, OP_CHECKMULTISIG);
    EXPECT_EQ(multisig.CountSigOps(true), 3U);
    EXPECT_EQ(multisig.CountSigOps(false), 20U);
    // Without a number in front of OP_CHECKMULTISIG even the exact count charges 20.
    EXPECT_EQ(ScriptFromParts(Bytes(33), OP_CHECKMULTISIG).CountSigOps(true), 20U);
    // Counting ends at the cut-off push and keeps the two operations found before it.
    EXPECT_EQ(FromHex("acad4c").CountSigOps(true), 2U);

    const CScript p2sh = ScriptFromParts(OP_HASH160, Bytes(20), OP_EQUAL);
    // The span makes the redeem script one push, where a CScript would be spliced in. With OP_NOP
    // behind it the input does more than push, and nothing is counted.
    EXPECT_EQ(p2sh.CountSigOpsForScriptSig(ScriptFromParts(OP_0, std::span<const unsigned char>{multisig})),
              3U);
    EXPECT_EQ(p2sh.CountSigOpsForScriptSig(ScriptFromParts(std::span<const unsigned char>{multisig}, OP_NOP)),
              0U);
    EXPECT_EQ(p2sh.CountSigOpsForScriptSig({}), 0U);
}

TEST(Script, MinimalPushes)
{
    const struct {
        std::vector<unsigned char> data;
        int opcode;
        bool minimal;
    } cases[] = {
        {{}, 0, true},
        {{}, OP_PUSHDATA1, false},
        {{0}, 1, true},
        {{5}, 1, false},
        {{0x81}, 1, false},
        {{17}, 1, true},
        {Bytes(75), 75, true},
        {Bytes(75), OP_PUSHDATA1, false},
        {Bytes(76), OP_PUSHDATA1, true},
        {Bytes(256), OP_PUSHDATA2, true},
        {Bytes(256), OP_PUSHDATA4, false},
        {Bytes(65'536), OP_PUSHDATA4, true},
    };
    // A value with an opcode of its own must use it: 5 has OP_5 and 0x81 is -1, while the bytes 0
    // and 17 have none.
    for (const auto& [data, opcode, minimal] : cases) {
        EXPECT_EQ(IsMinimalPush(data, static_cast<Opcode>(opcode)), minimal) << data.size() << ' ' << opcode;
    }
}

TEST(Script, OpcodeNamesAndSuccessOpcodes)
{
    const struct {
        int opcode;
        std::string name;
    } cases[] = {{0, "0"},
                 {0x4B, "OP_UNKNOWN"},
                 {0x4E, "OP_PUSHDATA4"},
                 {0x4F, "-1"},
                 {0x51, "1"},
                 {0x60, "16"},
                 {0x61, "OP_NOP"},
                 {0x7E, "OP_CAT"},
                 {0xA5, "OP_WITHIN"},
                 {0xB9, "OP_NOP10"},
                 {0xBA, "OP_CHECKSIGADD"},
                 {0xBB, "OP_UNKNOWN"},
                 {0xFF, "OP_INVALIDOPCODE"}};
    for (const auto& [opcode, name] : cases) EXPECT_EQ(OpcodeName(static_cast<Opcode>(opcode)), name);

    std::string success;
    // An int can reach 256 and end the loop, which an unsigned char could not.
    for (int opcode = 0; opcode < 256; ++opcode) {
        if (IsTapscriptSuccessOpcode(static_cast<Opcode>(opcode)))
            success.push_back(static_cast<char>(opcode));
    }
    EXPECT_EQ(success.size(), 87U);
    // Just the first 19 are listed; the other 68 are covered by the count alone.
    EXPECT_EQ(BytesToHex(AsBytes(success.data(), 19)), "50627e7f8081838485868"
                                                       "98a8d8e9596979899");
}

TEST(ScriptNumber, RefusesLongAndWastefulOperands)
{
    const struct {
        std::string hex;
        size_t largest;
        std::string outcome;
    } cases[] = {
        {"", 4, "0"},
        {"80", 4, "non-minimally encoded script number"},
        {"0000", 4, "non-minimally encoded script number"},
        {"0100", 4, "non-minimally encoded script number"},
        {"8000", 4, "128"},
        {"ff80", 4, "-255"},
        {"ffffffff", 4, "-2147483647"},
        {"ffffffff00", 4, "script number overflow"},
        {"ffffffff00", 5, "4294967295"},
    };
    // 80 is a negative zero and 0100 is 1 with a needless zero byte. 8000 needs its zero, without
    // which the top bit of 80 would be a sign. Whatever is accepted must encode back to the same
    // bytes.
    for (const auto& [hex, largest, outcome] : cases) {
        std::string found;
        try {
            const CScriptNumber number{ParseHexBytes(hex), true, largest};
            found = std::to_string(number.GetInt64());
            EXPECT_EQ(BytesToHex(number.Encode()), hex);
        } catch (const scriptnum_error& error) {
            found = error.what();
        }
        EXPECT_EQ(found, outcome) << hex;
    }
    EXPECT_EQ((CScriptNumber{ParseHexBytes("80"), false}), 0);
    // GetInt stops at the int limit, while a sum may outgrow four bytes: 0x80000000 takes five.
    EXPECT_EQ(CScriptNumber{int64_t{1} << 40}.GetInt(), std::numeric_limits<int>::max());
    EXPECT_EQ(BytesToHex((CScriptNumber{0x7FFFFFFF} + CScriptNumber{1}).Encode()), "0000008000");
}

} // namespace
