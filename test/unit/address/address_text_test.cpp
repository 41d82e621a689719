/*
 * Checks how addresses, private keys, extended keys and signed messages turn into text and back.
 * The fixture selects the main network before each test, because the prefixes depend on that
 * choice. Accepted values are compared with fixed texts or sent on a round trip; wrong texts are
 * built with the encoders where possible, so that they fail at the intended check and not at the
 * checksum.
 */
#include "address/address_text.h"

#include "address/base58.h"
#include "address/bech32.h"
#include "address/signed_message.h"
#include "kernel/chain_selection.h"
#include "serialize/hash.h"
#include "util/base64.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <iterator>

namespace {

// The fixed addresses in the first two tests encode these bytes, so a change here means new texts
// there.
const uint256 PROGRAM{ParseHexBytes("35e0c8d95d28eaace89cd0b3b3e61991dae60d54be6126c1a81e624b3fc2b625")};

class AddressText : public testing::Test
{
protected:
    // The selected network is process-wide and one test ends on regtest, so each test has to
    // select its own again.
    AddressText() { SelectChainParams(ChainType::MAIN); }

    // The secret is the number 1, as 31 zero bytes and a final 1. A fixed key gives a fixed text,
    // which the regtest case below relies on.
    CKey KeyOne(bool compressed = true) const
    {
        std::vector<unsigned char> secret(32);
        secret.back() = 1;
        CKey key;
        key.Set(secret, compressed);
        return key;
    }

    // No test names this member. It is here for its lifetime, which spans the whole test body with
    // its key operations.
    SigningContext m_context;
};

// The start is taken as 5-bit symbols, such as a witness version, and the program is regrouped
// from bytes and appended to it. A program of 32 bytes has 256 bits and fills 52 symbols, the last
// with four padding bits.
std::string Bech32Address(Encoding encoding, std::string_view hrp, std::vector<unsigned char> start,
                          std::vector<unsigned char> program)
{
    RegroupBits(8, 5, true, program, start);
    return Bech32Encode(encoding, hrp, start);
}

TEST_F(AddressText, EveryDestinationHasItsText)
{
    const std::vector<std::pair<TxDestination, std::string>> cases{
        {QuorvaneP2QRDestination{PROGRAM}, "zeqr1xhsv3k2a9r42e6yu6zem8esej8dwvr25hesjdsdgre3yk07zkcjstdql8x"},
        {ScriptHash{GetScriptForP2QR(PROGRAM)}, "32mBfcoatQmJXdNCoBB46Nz2TimdMF2zxL"},
        {QuorvaneP2QRTimeLockDestination{PROGRAM, {1, 0, 100000}},
         "zeqt1xhsv3k2a9r42e6yu6zem8esej8dwvr25hesjdsdgre3yk07zkcjszq9qscqsqqqqqqqqmclm6s"},
    };
    for (const auto& [destination, text] : cases) {
        EXPECT_EQ(DestinationToAddress(destination), text);
        EXPECT_EQ(ParseAddress(text), destination) << text;
    }
    // These are checked by a round trip alone. The two unknown witness programs sit on the limits:
    // the highest version, 16, with the shortest program, 2 bytes, and one with the longest, 40
    // bytes.
    const std::vector<TxDestination> others{
        PKHash{KeyOne().ComputePubKey()},
        WitnessV0KeyHash{KeyOne().ComputePubKey()},
        WitnessV0ScriptHash{PROGRAM},
        WitnessV1Taproot{XOnlyKey{KeyOne().ComputePubKey()}},
        PayToAnchor{},
        WitnessUnknown{16, {1, 2}},
        WitnessUnknown{2, std::vector<unsigned char>(40, 7)},
    };
    for (const TxDestination& destination : others) {
        const std::string text = DestinationToAddress(destination);
        EXPECT_EQ(ParseAddress(text), destination) << text;
        EXPECT_TRUE(IsValidAddressString(text));
    }
    EXPECT_EQ(DestinationToAddress(CNoDestination{}), "");
    EXPECT_EQ(DestinationToAddress(PubKeyDestination{KeyOne().ComputePubKey()}), "");
    // Each lies just outside a limit: version 0 with a size it does not allow, version 17, a
    // program of 1 byte and one of 41. The result is an empty text.
    for (const WitnessUnknown& witness :
         {WitnessUnknown{0, {1, 2}}, WitnessUnknown{17, {1, 2}}, WitnessUnknown{2, {1}},
          WitnessUnknown{2, std::vector<unsigned char>(41)}})
        EXPECT_EQ(WitnessProgramToAddress(witness), "");
}

TEST_F(AddressText, UpperCaseIsReadAndWrongTextsAreExplained)
{
    // Bech32 allows text that is wholly upper case; only a mixture is refused, as
    // FaultyPositionsAreNamed shows.
    EXPECT_EQ(ParseAddress("ZEQR1XHSV3K2A9R42E6YU6ZEM8ESEJ8DWVR25HESJDSDGRE3YK07ZKCJSTDQL8X"),
              TxDestination{QuorvaneP2QRDestination{PROGRAM}});

    const std::vector<unsigned char> program{PROGRAM.begin(), PROGRAM.end()};
    const std::vector<unsigned char> hash(20, 5);
    // The checksum is right for whatever prefix and size is asked for, so the parser gets as far
    // as judging those. The size can be 20 at most, the length of the hash.
    const auto base58 = [&hash](unsigned char prefix, size_t size) {
        std::vector<unsigned char> payload{prefix};
        payload.insert(payload.end(), hash.begin(), hash.begin() + size);
        return Base58CheckEncode(payload);
    };
    // The payload has the full 42 bytes: 32 of program, version, type and 8 more. With the size in
    // order, only the descriptor can be refused.
    const auto time_lock = [&program](unsigned char version, unsigned char type) {
        std::vector<unsigned char> payload = program;
        payload.insert(payload.end(), {version, type, 0, 0, 0, 0, 0, 0, 0, 0});
        return Bech32Address(Encoding::BECH32M, "zeqt", {}, payload);
    };
    // The program fills 52 symbols. One more makes 265 bits, which is 33 bytes and one spare zero
    // bit, so the size is at fault. Two more make 270 bits, which leaves six spare bits; that is
    // more than padding may have, so the padding is reported before the size.
    std::vector<unsigned char> with_zero_symbol;
    RegroupBits(8, 5, true, program, with_zero_symbol);
    with_zero_symbol.push_back(0);
    std::vector<unsigned char> with_two_symbols = with_zero_symbol;
    with_two_symbols.push_back(0);

    // The Base58 text with the wrong checksum is the good address from the first test with its
    // last character changed. The zeqr prefix with the older Bech32 checksum is not read as a QR
    // address, so its error asks for zemt. In the zemt rows the first symbol is the witness
    // version: {0, 1} leaves five bits after it, too many for padding, and 17 is one above the
    // highest version.
    const std::vector<std::pair<std::string, std::string>> cases{
        {base58(0x01, 20), "Invalid or unsupported Base58-encoded address."},
        {base58(0x46, 19), "Invalid length for Base58 address (P2PKH or P2SH)"},
        {base58(0x05, 3), "Invalid length for Base58 address (P2PKH or P2SH)"},
        {"32mBfcoatQmJXdNCoBB46Nz2TimdMF2zxM",
         "Invalid checksum or length of Base58 address (P2PKH or P2SH)"},
        {"hello0", "Invalid or unsupported Segwit (Bech32) or Base58 encoding."},
        {"zeqr", "Missing separator"},
        {Bech32Encode(Encoding::BECH32M, "zeqr", {}), "Empty Bech32 QR data section"},
        {Bech32Encode(Encoding::BECH32M, "zeqr", with_zero_symbol),
         "Invalid Bech32 QR address program size (33 bytes)"},
        {Bech32Encode(Encoding::BECH32M, "zeqr", with_two_symbols),
         "Invalid padding in Bech32 QR data section"},
        {Bech32Address(Encoding::BECH32M, "zeqr", {1}, program),
         "Invalid Bech32 QR address program size (33 bytes)"},
        {Bech32Address(Encoding::BECH32, "zeqr", {}, program),
         "Invalid or unsupported prefix for Segwit (Bech32) address (expected zemt, got zeqr)."},
        {Bech32Encode(Encoding::BECH32M, "zeqt", {}), "Empty Bech32 timelock data section"},
        {Bech32Address(Encoding::BECH32M, "zeqt", {}, program),
         "Invalid Bech32 timelock address payload size (32 bytes)"},
        {time_lock(2, 0), "Unsupported timelock descriptor (version/lock_type reserved for a future rule)"},
        {time_lock(1, 2), "Unsupported timelock descriptor (version/lock_type reserved for a future rule)"},
        {Bech32Encode(Encoding::BECH32, "zemt", {}), "Empty Bech32 data section"},
        {Bech32Address(Encoding::BECH32M, "zemt", {0}, hash),
         "Version 0 witness address must use Bech32 checksum"},
        {Bech32Address(Encoding::BECH32, "zemt", {1}, program),
         "Version 1+ witness address must use Bech32m checksum"},
        {Bech32Encode(Encoding::BECH32, "zemt", std::vector<unsigned char>{0, 1}),
         "Invalid padding in Bech32 data section"},
        {Bech32Address(Encoding::BECH32, "zemt", {0}, {1}),
         "Invalid Bech32 v0 address program size (1 byte), per BIP141"},
        {Bech32Address(Encoding::BECH32M, "zemt", {17}, hash), "Invalid Bech32 address witness version"},
        {Bech32Address(Encoding::BECH32M, "zemt", {2}, std::vector<unsigned char>(41)),
         "Invalid Bech32 address program size (41 bytes)"},
    };
    for (const auto& [text, expected] : cases) {
        std::string error;
        // The -1 is a marker that shows whether the parser wrote to the list. Of these cases only
        // the missing separator empties it; the others leave it alone.
        std::vector<int> positions{-1};
        EXPECT_EQ(ParseAddressWithError(text, error, &positions), TxDestination{CNoDestination{}}) << text;
        EXPECT_EQ(error, expected) << text;
        EXPECT_FALSE(IsValidAddressString(text));
        EXPECT_EQ(positions, text == "zeqr" ? std::vector<int>{} : std::vector<int>{-1}) << text;
    }
}

TEST_F(AddressText, FaultyPositionsAreNamed)
{
    std::string error;
    std::vector<int> positions;
    // The text has 5 + 86 = 91 characters and the limit is 90, so index 90 is the first one too
    // many.
    ParseAddressWithError("zemt1" + std::string(86, 'q'), error, &positions);
    EXPECT_EQ(error, "Bech32 string too long");
    EXPECT_EQ(positions, std::vector<int>{90});
    ParseAddressWithError("zeqr1Xhsv3k2a9r42e6yu6zem8esej8dwvr25hesjdsdgre3yk07zkcjstdql8x", error,
                          &positions);
    // The upper-case X follows the four letters of the prefix and the separator, which puts it at
    // index 5.
    EXPECT_EQ(error, "Invalid character or mixed case");
    EXPECT_EQ(positions, std::vector<int>{5});
    // A good text wipes the error and leaves the positions.
    ParseAddressWithError("32mBfcoatQmJXdNCoBB46Nz2TimdMF2zxL", error, &positions);
    EXPECT_EQ(error, "");
    EXPECT_EQ(positions, std::vector<int>{5});
}

TEST_F(AddressText, PrivateKeysComeBackFromTheirText)
{
    for (const bool compressed : {true, false}) {
        const CKey key = CKey::GenerateRandom(compressed);
        EXPECT_EQ(PrivKeyFromWif(PrivKeyToWif(key)), key);
    }
    // The payload is a prefix, 32 equal bytes as the secret, and a tail. A tail of a single 1
    // marks a compressed key, and no tail an uncompressed one.
    const auto text = [](std::vector<unsigned char> tail, unsigned char secret, unsigned char prefix = 0xbe) {
        std::vector<unsigned char> payload(33, secret);
        payload[0] = prefix;
        std::ranges::copy(tail, std::back_inserter(payload));
        return Base58CheckEncode(payload);
    };
    EXPECT_TRUE(PrivKeyFromWif(text({1}, 1)).IsCompressed());
    EXPECT_TRUE(PrivKeyFromWif(text({}, 1)).IsValid());
    // In order: a wrong marker byte, a tail that is too long, a zero secret, which is no valid
    // key, a prefix the main network does not take, and no text at all. A refusal shows as an
    // invalid key, not as an exception.
    for (const std::string& wrong :
         {text({2}, 1), text({1, 1}, 1), text({1}, 0), text({1}, 1, 0xef), std::string{}})
        EXPECT_FALSE(PrivKeyFromWif(wrong).IsValid()) << wrong;
    // The prefix follows the selected network, so the fixed text below holds for regtest only.
    SelectChainParams(ChainType::REGTEST);
    EXPECT_EQ(PrivKeyToWif(KeyOne()), "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA");
}

TEST_F(AddressText, ExtendedKeysHaveThePublishedTexts)
{
    ExtKey master;
    master.InitFromSeed(ParseHexBytes("000102030405060708090a0b0c0d0e0f"));
    ExtKey child;
    // Indexes from 0x80000000 up are hardened, so this is hardened child 0, which can be derived
    // from the private key alone.
    ASSERT_TRUE(master.DeriveChild(child, 0x80000000));
    // Each pair holds the private text first and the public one second. The pieces of a text are
    // adjacent literals, which the language joins into one.
    const std::vector<std::pair<ExtKey, std::array<std::string, 2>>> cases{
        {master,
         {"xprv9s21ZrQH143K3QTDL4LXw2F7HEK3wJUD2nW2nRk4stbPy6cq3jPPqjiChkVvvNKmPGJxWUtg6LnF5kejMRNNU3TGtRBeJg"
          "k33yuGBxr"
          "MPHi",
          "xpub661MyMwAqRbcFtXgS5sYJABqqG9YLmC4Q1Rdap9gSE8NqtwybGhePY2gZ29ESFjqJoCu1Rupje8YtGqsefD265TMg7usUD"
          "Fdp6W1EGM"
          "cet8"}},
        {child,
         {"xprv9uHRZZhk6KAJC1avXpDAp4MDc3sQKNxDiPvvkX8Br5ngLNv1TxvUxt4cV1rGL5hj6KCesnDYUhd7oWgT11eZG7XnxHrnYe"
          "SvkzY7d2b"
          "hkJ7",
          "xpub68Gmy5EdvgibQVfPdqkBBCHxA5htiqg55crXYuXoQRKfDBFA1WEjWgP6LHhwBZeNK1VTsfTFUHCdrfp1bgwQ9xv5ski8PX"
          "9rL2dZXvg"
          "GDnw"}},
    };
    for (const auto& [key, texts] : cases) {
        EXPECT_EQ(ExtKeyToString(key), texts[0]);
        EXPECT_EQ(ExtKeyFromString(texts[0]), key);
        EXPECT_EQ(ExtPubKeyToString(key.ToExtPubKey()), texts[1]);
        EXPECT_EQ(ExtPubKeyFromString(texts[1]), key.ToExtPubKey());
        // The two kinds must not be mistaken for each other: either parser answers the other's
        // text with an invalid key.
        EXPECT_FALSE(ExtKeyFromString(texts[1]).key.IsValid());
        EXPECT_FALSE(ExtPubKeyFromString(texts[0]).pubkey.IsValid());
    }
}

TEST_F(AddressText, MessagesAreFramedByTheirLength)
{
    // Rebuilds the digest by hand: magic, length, message, then SHA-256 twice. The magic starts
    // with its own length, 0x19, for the 25 characters up to and including the newline.
    const auto expected = [](std::string_view message, std::string_view length_hex) {
        const std::string magic{"\x19Quorvane Signed Message:\n"};
        const std::vector<unsigned char> length = ParseHexBytes(length_hex);
        std::vector<unsigned char> bytes{magic.begin(), magic.end()};
        bytes.insert(bytes.end(), length.begin(), length.end());
        bytes.insert(bytes.end(), message.begin(), message.end());
        return DoubleSha256(bytes);
    };
    EXPECT_EQ(MessageDigest(""), expected("", "00"));
    // The length is a compact size. Up to 252 it is a single byte, here fc; from 253 on, the
    // marker fd comes first and two bytes follow, low byte first, hence fd fd 00.
    EXPECT_EQ(MessageDigest(std::string(252, 'a')), expected(std::string(252, 'a'), "fc"));
    EXPECT_EQ(MessageDigest(std::string(253, 'a')), expected(std::string(253, 'a'), "fdfd00"));
}

TEST_F(AddressText, SignedMessagesVerifyForTheirAddressAlone)
{
    const CKey key = CKey::GenerateRandom(true);
    const std::string address = DestinationToAddress(PKHash{key.ComputePubKey()});
    const std::string other = DestinationToAddress(PKHash{CKey::GenerateRandom(true).ComputePubKey()});
    const std::string witness = DestinationToAddress(WitnessV0KeyHash{key.ComputePubKey()});
    std::string signature;
    ASSERT_TRUE(SignMessageWithKey(key, "hello", signature));
    // A compact signature has 65 bytes: 64 of signature and one that helps to recover the key.
    // Base64 turns each started group of three into four characters, so 22 groups make 88.
    EXPECT_EQ(signature.size(), 88U);

    using Outcome = MessageVerifyOutcome;
    EXPECT_EQ(VerifySignedMessage(address, signature, "hello"), Outcome::Ok);
    // A key is recovered here, but its hash is not the one in this address.
    EXPECT_EQ(VerifySignedMessage(other, signature, "hello"), Outcome::NotSigned);
    // With another message, recovery may yield a different key or none, so the exact outcome is
    // left open.
    EXPECT_NE(VerifySignedMessage(address, signature, "hullo"), Outcome::Ok);
    // The witness address comes from the very same key and is still refused, because of its kind.
    EXPECT_EQ(VerifySignedMessage(witness, signature, "hello"), Outcome::AddressHasNoKey);
    EXPECT_EQ(VerifySignedMessage("nobody", signature, "hello"), Outcome::InvalidAddress);
    // The exclamation mark is outside the Base64 alphabet, so decoding fails before any key is
    // looked for.
    EXPECT_EQ(VerifySignedMessage(address, signature + "!", "hello"), Outcome::MalformedSignature);
    EXPECT_EQ(VerifySignedMessage(address, "", "hello"), Outcome::PubKeyNotRecovered);
    // This is sound Base64, but 64 bytes are one short of a compact signature, so it fails at
    // recovery and not at decoding.
    EXPECT_EQ(VerifySignedMessage(address, Base64Encode(std::vector<unsigned char>(64, 1)), "hello"),
              Outcome::PubKeyNotRecovered);

    // Signing with an empty key has to fail without touching the output, which the old text
    // proves.
    signature = "as it was";
    EXPECT_FALSE(SignMessageWithKey(CKey{}, "hello", signature));
    EXPECT_EQ(signature, "as it was");
}

} // namespace
