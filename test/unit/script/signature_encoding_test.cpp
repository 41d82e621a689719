/*
 * Feeds hand-built hex to the encoding checks for signatures and public keys, which judge the form
 * and not whether a signature matches a message. The first test covers the DER rules by
 * themselves. The other two show which flag turns on which rule and, for keys, how the script
 * version matters.
 */
#include "script/signature_encoding.h"

#include "util/hex.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

// Filler for numbers and keys: 32 and 33 bytes of 0x11 once decoded.
const std::string N32(64, '1');
const std::string N33(66, '1');

} // namespace

// By the rules of BIP66; the last byte is the hash type.
TEST(SignatureEncoding, OnlyStrictDerIsDer)
{
    struct {
        const char* what;
        // The byte after 30 is the total size less 3: the smallest form has 9 bytes and says 06.
        // The largest has 73, since each number may take 33 bytes when a leading 00 keeps its high
        // bit from meaning a negative; "a byte more" has consistent lengths but 74 bytes. The hash
        // type's value plays no part, as the ff shows.
        std::string signature;
        bool strict;
    } const cases[]{
        {"smallest numbers", "300602010102010101", true},
        {"zero, which is no number to sign with but written well", "300602010002010001", true},
        {"needed zero", "30080202008102020081ff", true},
        {"largest numbers", "30460221008" + N32.substr(1) + "0221008" + N32.substr(1) + "01", true},
        {"a byte more", "30470222" + N33 + "110221008" + N32.substr(1) + "01", false},
        {"no hash type", "3006020101020101", false},
        {"other tag", "310602010102010101", false},
        {"length too large", "300702010102010101", false},
        {"R is no integer", "300603010102010101", false},
        {"R reaches beyond the end", "300602050102010101", false},
        {"S reaches beyond the end", "300602010102020101", false},
        {"bytes behind S", "30070201010201010101", false},
        {"empty R", "300602000202010101", false},
        {"negative R", "300602018102010101", false},
        {"R with a needless zero", "30070202000102010101", false},
        {"S is no integer", "300602010103010101", false},
        {"empty S", "300602020101020001", false},
        {"negative S", "300602010102018101", false},
        {"S with a needless zero", "30070201010202000101", false},
    };
    for (const auto& test : cases)
        EXPECT_EQ(IsStrictDerSignature(ParseHexBytes(test.signature)), test.strict) << test.what;
}

TEST(SignatureEncoding, FlagsChooseWhatIsChecked)
{
    // R and S are both 1; the cases append the hash type.
    const std::string low_s{"3006020101020101"};
    // The group order less one.
    const std::string high_s{
        "3026020101022100fffffffffffffffffffffffffffffffebaaedce6af48a03bbfd25e8cd0364140"};
    struct {
        std::string signature;
        // Each of the three single flags demands DER; LOW_S also bounds S, and STRICT_ENCODING
        // also checks the hash type. An empty signature passes even the standard flags, being the
        // regular way to make a check fail. 0x80 is bad because its low bits name no type, while
        // 0x83 is SINGLE with the flag.
        uint32_t flags;
        ScriptError_t expected;
    } const cases[]{
        {"", STANDARD_SCRIPT_VERIFY_FLAGS, SCRIPT_ERROR_NONE},
        {"01", SCRIPT_VERIFY_NONE, SCRIPT_ERROR_NONE},
        {"01", SCRIPT_VERIFY_DER_SIGNATURES, SCRIPT_ERROR_NOT_DER},
        {"01", SCRIPT_VERIFY_STRICT_ENCODING, SCRIPT_ERROR_NOT_DER},
        {"01", SCRIPT_VERIFY_LOW_S_VALUES, SCRIPT_ERROR_NOT_DER},
        {high_s + "01", SCRIPT_VERIFY_DER_SIGNATURES, SCRIPT_ERROR_NONE},
        {high_s + "01", SCRIPT_VERIFY_LOW_S_VALUES, SCRIPT_ERROR_HIGH_S},
        {low_s + "83", STANDARD_SCRIPT_VERIFY_FLAGS, SCRIPT_ERROR_NONE},
        {low_s + "00", SCRIPT_VERIFY_LOW_S_VALUES, SCRIPT_ERROR_NONE},
        {low_s + "00", SCRIPT_VERIFY_STRICT_ENCODING, SCRIPT_ERROR_BAD_HASHTYPE},
        {low_s + "04", SCRIPT_VERIFY_STRICT_ENCODING, SCRIPT_ERROR_BAD_HASHTYPE},
        {low_s + "80", SCRIPT_VERIFY_STRICT_ENCODING, SCRIPT_ERROR_BAD_HASHTYPE},
    };
    for (const auto& test : cases) {
        ScriptError_t error = SCRIPT_ERROR_NONE;
        CheckSigEncoding(ParseHexBytes(test.signature), test.flags, &error);
        EXPECT_EQ(error, test.expected) << test.signature << ' ' << test.flags;
    }
}

TEST(SignatureEncoding, KeysHaveTheirFirstByteAndLength)
{
    constexpr uint32_t strict = SCRIPT_VERIFY_STRICT_ENCODING;
    constexpr uint32_t compressed = SCRIPT_VERIFY_COMPRESSED_WITNESS_KEYS;
    struct {
        std::string key;
        // STRICT_ENCODING wants 33 bytes starting with 02 or 03, or 65 starting with 04, so the
        // hybrid 06, wrong lengths and an empty key fail. The compression flag concerns witness
        // v0: the same 65-byte key passes in a BASE script.
        uint32_t flags;
        SigVersion version;
        ScriptError_t expected;
    } const cases[]{
        {"02" + N32, strict | compressed, SigVersion::WITNESS_V0, SCRIPT_ERROR_NONE},
        {"03" + N32, strict, SigVersion::BASE, SCRIPT_ERROR_NONE},
        {"04" + N32 + N32, strict | compressed, SigVersion::BASE, SCRIPT_ERROR_NONE},
        {"04" + N32 + N32, strict | compressed, SigVersion::WITNESS_V0,
         SCRIPT_ERROR_WITNESS_KEY_NOT_COMPRESSED},
        {"06" + N32 + N32, strict, SigVersion::BASE, SCRIPT_ERROR_BAD_KEY_ENCODING},
        {"04" + N32, strict, SigVersion::BASE, SCRIPT_ERROR_BAD_KEY_ENCODING},
        {"02" + N33, strict, SigVersion::BASE, SCRIPT_ERROR_BAD_KEY_ENCODING},
        {"", strict, SigVersion::BASE, SCRIPT_ERROR_BAD_KEY_ENCODING},
        {"", SCRIPT_VERIFY_NONE, SigVersion::BASE, SCRIPT_ERROR_NONE},
    };
    for (const auto& test : cases) {
        ScriptError_t error = SCRIPT_ERROR_NONE;
        CheckKeyEncoding(ParseHexBytes(test.key), test.flags, test.version, &error);
        EXPECT_EQ(error, test.expected) << test.key << ' ' << test.flags;
    }
}
