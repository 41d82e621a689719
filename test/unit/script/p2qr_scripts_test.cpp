/*
 * Builds native, time-locked and P2SH-carried output scripts from one 32-byte program and feeds
 * them to the extractors, to show that the kinds are not mistaken for one another. The expected
 * hex is spelled out, so a change of the byte layout fails even if building and extracting change
 * together. The descriptor's byte form is then tested by itself, with decoding kept apart from
 * validity.
 */
#include "script/p2qr_scripts.h"

#include "util/hex.h"

#include <gtest/gtest.h>

namespace {

const uint256 PROGRAM{ParseHexBytes("35e0c8d95d28eaace89cd0b3b3e61991dae60d54be6126c1a81e624b3fc2b625")};

std::string Hex(const CScript& script) { return BytesToHex({script.data(), script.size()}); }

TEST(P2QRScripts, EachScriptIsItsOwnKindAlone)
{
    const P2QRTimeLockDescriptor descriptor{1, 0, 100000};
    const CScript native = GetScriptForP2QR(PROGRAM);
    const CScript carried = GetScriptForP2SHCarriedP2QR(PROGRAM);
    const CScript locked = GetScriptForP2QRTimeLock(PROGRAM, descriptor);
    const std::string program_hex = BytesToHex(PROGRAM);
    EXPECT_EQ(Hex(native), "5020" + program_hex);
    // The descriptor follows as a push of 0a, ten bytes: 01, 00 and then 100000, which is 0x186a0,
    // as eight bytes with the lowest first.
    EXPECT_EQ(Hex(locked), "5020" + program_hex + "0a0100a086010000000000");

    uint256 program;
    P2QRTimeLockDescriptor found;
    Blob160 hash;
    EXPECT_TRUE(ExtractP2QRProgram(native, program));
    EXPECT_EQ(program, PROGRAM);
    EXPECT_FALSE(ExtractP2QRTimeLockProgram(native, program, found));
    EXPECT_FALSE(ExtractP2SHHash(native, hash));

    // Cleared so that the null check below proves the refused extraction wrote nothing; the native
    // script's program would otherwise still be here.
    program.SetNull();
    EXPECT_FALSE(ExtractP2QRProgram(locked, program));
    EXPECT_TRUE(program.IsNull());
    EXPECT_TRUE(ExtractP2QRTimeLockProgram(locked, program, found));
    EXPECT_EQ(program, PROGRAM);
    EXPECT_EQ(found, descriptor);

    EXPECT_FALSE(ExtractP2QRProgram(carried, program));
    EXPECT_TRUE(ExtractP2SHHash(carried, hash));
    EXPECT_EQ(hash, ScriptId{native});

    EXPECT_TRUE(HasP2QROutput({{1, carried}, {1, native}}));
    EXPECT_FALSE(HasP2QROutput({{1, carried}, {1, locked}}));
    EXPECT_FALSE(HasP2QROutput({}));
}

TEST(P2QRScripts, DescriptorsAreReadWhetherValidOrNot)
{
    const std::vector<unsigned char> encoded = EncodeP2QRTimeLockDescriptor({1, 1, 0x0102030405060708});
    EXPECT_EQ(BytesToHex(encoded), "01010807060504030201");

    struct Case {
        std::string hex;
        bool valid;
    };
    // Decoding must succeed for all four; a first or second byte of 02 is turned down by IsValid()
    // alone.
    for (const Case& test : {Case{"01010807060504030201", true}, Case{"01000000000000000000", true},
                             Case{"02000000000000000000", false}, Case{"01020000000000000000", false}}) {
        P2QRTimeLockDescriptor descriptor;
        EXPECT_TRUE(DecodeP2QRTimeLockDescriptor(ParseHexBytes(test.hex), descriptor));
        EXPECT_EQ(descriptor.IsValid(), test.valid) << test.hex;
    }
    // One byte short and one too many: both must fail and leave the descriptor as it was.
    for (const size_t size : {9, 11}) {
        P2QRTimeLockDescriptor descriptor{1, 1, 7};
        std::string error;
        EXPECT_FALSE(DecodeP2QRTimeLockDescriptor(std::vector<unsigned char>(size), descriptor, &error));
        EXPECT_EQ(error, "p2qr-timelock-bad-descriptor-size");
        EXPECT_EQ(descriptor, (P2QRTimeLockDescriptor{1, 1, 7}));
    }
}

} // namespace
