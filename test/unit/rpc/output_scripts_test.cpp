/*
 * Checks the RPC methods for signed messages, addresses, descriptors and multisig scripts against
 * fixed keys and known results. The constants are shared by the tests, which build the JSON
 * arguments from them as text. Descriptors need a checksum before deriveaddresses takes them, so
 * the tests compute it or ask getdescriptorinfo for it first. Failures are compared with code and
 * message, which also shows which check comes first.
 */
#include "test/unit/rpc/rpc_node_fixture.h"

#include "keys/private_key.h"
#include "script/descriptor/checksum.h"
#include "util/text.h"

#include <cstdio>
#include <cstdlib>

namespace {

// Of the secret 1.
constexpr const char* KEY = "cMahea7zqjxrtgAbB7LSGbcQUr1uX1ojuat9jZodMN87JcbXMTcA";
// The address that signatures made with KEY verify against.
const std::string KEY_ADDRESS = "mrCDrCybB6J1vRfbwM5hemdJz73FwDBC8r";
const std::string P2QR_ADDRESS = "zdrtqr1qqqsyqcyq5rqwzqfpg9scrgwpugpzysnzs23v9ccrydpk8qarc0sd7vhu2";
// Compressed public keys: a byte for the parity of y, then x.
const std::string K1 = "0279be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798";
const std::string K2 = "02c6047f9441ed7d6d3045406e95c07cd85c778e4b8cef3ca7abac09b95c709ee5";
// The same point as K1 with y written out, 65 bytes instead of 33.
const std::string K1_UNCOMPRESSED = "0479be667ef9dcbbac55a06295ce870b07029bfcdb2dce28d959f2815b16f81798"
                                    "483ada7726a3c4655da4fbfc0e1108a8fd17b448a68554199c47d08ffb10d4b8";
// An extended public key. Tests append paths to it, which it can follow only as far as no step is
// hardened.
const std::string TPUB =
    "tpubD6NzVbkrYhZ4XgiXtGrdW5XDAPFCL9h7we1vwNCpn8tGbBcgfVYjXyhWo4E1xkh56hjod1RhGjxbaTLV3X4F"
    "yWuejifB9jusQ46QzG87VKp";

// Joins the member names with spaces in their order, so one comparison shows missing, added and
// moved members.
std::string KeysOf(const UniValue& object)
{
    std::string keys;
    for (const auto& [key, value] : object.get_object()) keys += (keys.empty() ? "" : " ") + key;
    return keys;
}

class OutputScriptMethods : public RpcNodeTest
{
};

TEST_F(OutputScriptMethods, MessagesAreSignedAndVerified)
{
    const SigningContext context;
    // Signing is deterministic, so the same key and message can be compared with a fixed text.
    const std::string signature =
        "H5XEMYi191bfc7e3xZOSw+z1pMpzrD1UIm5RI6+LXm46MmMnZM6Vac3hfvLdRT148hOuP+/Z/EwFcg0dtDHsVY8=";
    EXPECT_EQ(Call("signmessagewithprivkey", "[" + Quoted(KEY) + R"(,"my message"])").get_str(), signature);
    const auto verify = [&](const std::string& address, const std::string& signed_with,
                            const std::string& message) {
        return "[" + Quoted(address) + "," + Quoted(signed_with) + "," + Quoted(message) + "]";
    };
    EXPECT_TRUE(Call("verifymessage", verify(KEY_ADDRESS, signature, "my message")).get_bool());
    EXPECT_FALSE(Call("verifymessage", verify(KEY_ADDRESS, signature, "another")).get_bool());
    // The address is valid but holds no key hash to compare with, hence -3 and not the -5 of an
    // address that cannot be read.
    EXPECT_EQ(ErrorOf("verifymessage", verify(P2QR_ADDRESS, signature, "")),
              "-3 Address does not refer to key");
    // Three characters are no complete base64 group of four.
    EXPECT_EQ(ErrorOf("verifymessage", verify(KEY_ADDRESS, "abc", "")), "-3 Malformed base64 encoding");
    EXPECT_EQ(ErrorOf("verifymessage", verify("x", "", "")), "-5 Invalid address");
    EXPECT_EQ(ErrorOf("signmessagewithprivkey", R"(["x",""])"), "-5 Invalid private key");
}

TEST_F(OutputScriptMethods, ALongDerivationEndsWithTheServer)
{
    // Interrupted before the call, so the loop over the positions has to notice it by itself. The
    // checksum is right and 999,999 positions are within the limit, so neither can end the call
    // earlier.
    node.rpc_server->Interrupt();
    const std::string checksum = DescriptorChecksumOf("pkh(" + TPUB + "/*)");
    EXPECT_EQ(ErrorOf("deriveaddresses", "[\"pkh(" + TPUB + "/*)#" + checksum + "\", [1, 999999]]"),
              "-9 Shutting down");
}

TEST_F(OutputScriptMethods, AddressesAreDescribed)
{
    // Bech32 text may be all upper case; the reply gives the lower case form.
    const UniValue valid = Call("validateaddress", ArrayOf(UppercaseAscii(P2QR_ADDRESS)));
    EXPECT_EQ(KeysOf(valid),
              "isvalid address scriptPubKey isscript iswitness isquorvanep2qr p2qr_program "
              "native_scriptPubKey mining_address mining_type mining_redeemScript mining_scriptPubKey");
    EXPECT_EQ(valid["address"].get_str(), P2QR_ADDRESS);
    // Mining uses a script hash address: its script is a9 14, a hash of 20 bytes, and 87.
    EXPECT_EQ(valid["mining_address"].get_str(), "2N6jrNyXneATnydFqagoiBbZaE2Qr1JxRyf");
    EXPECT_EQ(valid["mining_scriptPubKey"].get_str(), "a9149403a8f52b33e4dac3bd8303f05d770a43a5ed1c87");

    std::string altered = P2QR_ADDRESS;
    // Both letters belong to the bech32 alphabet, so only the checksum can fail. The choice makes
    // sure that the character changes; here z becomes q.
    altered[20] = altered[20] == 'q' ? 'p' : 'q';
    const UniValue invalid = Call("validateaddress", ArrayOf(altered));
    // Checksum errors can be located, so the reply names the index of the altered character.
    EXPECT_EQ(KeysOf(invalid), "isvalid error_locations error");
    EXPECT_EQ(invalid["error_locations"].Write(), "[20]");
}

TEST_F(OutputScriptMethods, DescriptorsAreAnalysedAndExpanded)
{
    // The pair <0;1> stands for two descriptors. The descriptor member is the first, with /0/, and
    // the expansion lists both, each with a checksum of its own.
    const UniValue info = Call("getdescriptorinfo", ArrayOf("wpkh(" + TPUB + "/<0;1>/*)"));
    EXPECT_EQ(info["descriptor"].get_str(), "wpkh(" + TPUB + "/0/*)#qvnrzae8");
    EXPECT_EQ(info["multipath_expansion"][1].get_str(), "wpkh(" + TPUB + "/1/*)#3ckzlgfl");
    // This checksum is that of the text as given, with the pair in it, and is the one used below.
    EXPECT_EQ(info["checksum"].get_str(), "wwkf97x0");
    EXPECT_FALSE(info["hasprivatekeys"].get_bool());

    const std::string ranged = Quoted("wpkh(" + TPUB + "/<0;1>/*)#wwkf97x0");
    // One list for each branch of the pair, and in it one address for each position from 0 to 1.
    EXPECT_EQ(
        Call("deriveaddresses", "[" + ranged + ",[0,1]]").Write(),
        R"([["zdrt1qp5wfcq48h6d63wyy9qz0awtpfqwwv4sm5x09yn","zdrt1qrfxr69jqnhwufxgkqgcdep9prq4j4vuwr03kua"],)"
        R"(["zdrt1q7zwtzcqsm3k43ha0ac7nl8cz0hqrhcky8g0w2l","zdrt1qf7x2v0de6hvgv6tke54pyzmkc9022wh5msuyh9"]])");
    EXPECT_EQ(ErrorOf("deriveaddresses", "[" + ranged + "]"),
              "-8 Range must be specified for a ranged descriptor");
    // Null gives the first position.
    EXPECT_EQ(Call("deriveaddresses", "[" + ranged + ",null]")[0].size(), 1);
    // Both ends count, so this asks for 1,000,001 positions.
    EXPECT_EQ(ErrorOf("deriveaddresses", "[" + ranged + ",[0,1000000]]"), "-8 Range is too large");
    // A string is not parsed again, even if its content would be a valid range.
    EXPECT_EQ(ErrorOf("deriveaddresses", "[" + ranged + ",\"[0,2]\"]"),
              "-8 Range must be specified as end or as [begin,end]");

    // Lets getdescriptorinfo, which takes a text without checksum, supply the one that
    // deriveaddresses insists on.
    const auto with_checksum = [this](const std::string& text) {
        return text + "#" + Call("getdescriptorinfo", ArrayOf(text))["checksum"].get_str();
    };
    // The bare key has no address, and is passed over.
    const std::string combo = with_checksum("combo(" + K1 + ")");
    // Of the four scripts of a compressed key three have addresses: the key hash, the witness key
    // hash, and the latter behind a script hash.
    EXPECT_EQ(Call("deriveaddresses", ArrayOf(combo)).size(), 3);
    // Even null counts as a range here, while a ranged descriptor takes it.
    EXPECT_EQ(ErrorOf("deriveaddresses", "[" + Quoted(combo) + ",null]"),
              "-8 Range should not be specified for an un-ranged descriptor");
    EXPECT_EQ(ErrorOf("deriveaddresses", ArrayOf(with_checksum("pk(" + K1 + ")"))),
              "-5 Descriptor does not have a corresponding address");
    // A hardened step cannot be derived from a public key.
    EXPECT_EQ(ErrorOf("deriveaddresses", "[" + Quoted(with_checksum("wpkh(" + TPUB + "/*h)")) + ",1]"),
              "-5 Cannot derive script without private keys");
    EXPECT_EQ(ErrorOf("deriveaddresses", ArrayOf("pkh(" + K1 + ")")), "-5 Missing checksum");
}

TEST_F(OutputScriptMethods, MultisigsKeepTheirKeyOrder)
{
    const std::string keys = "[" + Quoted(K1) + "," + Quoted(K2) + "]";
    const UniValue legacy = Call("createmultisig", "[2," + keys + "]");
    // 52 is the number 2, 21 pushes 33 bytes, and ae checks the signatures: two required, the keys
    // as given, two in total.
    EXPECT_EQ(legacy["redeemScript"].get_str(), "5221" + K1 + "21" + K2 + "52ae");
    EXPECT_TRUE(legacy["descriptor"].get_str().starts_with("sh(multi(2," + K1 + "," + K2 + "))#"));
    EXPECT_FALSE(legacy.Find("warnings"));
    const UniValue witness = Call("createmultisig", "[2," + keys + R"(,"bech32"])");
    EXPECT_TRUE(witness["descriptor"].get_str().starts_with("wsh(multi(2,"));
    EXPECT_FALSE(witness.Find("warnings"));
    const UniValue unspendable = Call("createmultisig", "[2," + keys + R"(,"p2sh-segwit"])");
    EXPECT_TRUE(unspendable["descriptor"].get_str().starts_with("sh(wsh(multi(2,"));
    EXPECT_EQ(unspendable["warnings"].size(), 1);

    // Witness scripts do not allow uncompressed keys, so the call falls back to a plain script
    // hash and says so in a warning instead of failing.
    const UniValue forced = Call("createmultisig", "[1,[" + Quoted(K1_UNCOMPRESSED) + R"(],"bech32"])");
    EXPECT_TRUE(forced["descriptor"].get_str().starts_with("sh(multi("));
    EXPECT_EQ(forced["warnings"].size(), 1);

    const struct {
        const char* rest;
        const char* error;
    } cases[]{
        {R"("bech32m")", "-5 createmultisig cannot create bech32m multisig addresses"},
        {R"("p2qr")", "-5 createmultisig cannot create p2qr multisig addresses"},
        {R"("Legacy")", "-5 Unknown address type 'Legacy'"},
    };
    // The last case shows that type names are matched with their case.
    for (const auto& [rest, error] : cases) {
        EXPECT_EQ(ErrorOf("createmultisig", "[2," + keys + "," + rest + "]"), error);
    }
    EXPECT_EQ(ErrorOf("createmultisig", "[3," + keys + "]"),
              "-8 not enough keys supplied (got 2 keys, but need at least 3 to redeem)");
}

} // namespace
