/*
 * Compares signature digests with fixed values for legacy, witness v0, Taproot and Tapscript
 * spends of one two-input transaction. ExampleTransaction() supplies the transaction and
 * SpentOutputs() the coins it spends, which PrecomputedTxData::Init() takes in before a Taproot
 * digest is asked for. Legacy and v0 digests are computed with and without precomputed data, since
 * both ways must agree. The last test checks which sets of shared hashes Init() prepares for given
 * witnesses and spent scripts.
 */
#include "script/sighash.h"

#include "serialize/streams.h"
#include "test/unit/script/script_from_hex.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <string>
#include <vector>

namespace {

// The unsigned transaction of BIP143's first example: two inputs, two outputs.
CMutableTransaction ExampleTransaction()
{
    const auto bytes =
        ParseHexBytes("0100000002fff7f7881a8099afa6940d42d1e7f6362bec38171ea3edf433541db4e4ad969"
                      "f0000000000eeffffffef51e1b804cc89d1"
                      "82d279655c3aa89e815b1b309fe287d9b2b55d57b90ec68a0100000000ffffffff02202cb"
                      "206000000001976a9148280b37df378db99"
                      "f66f85c95a783a76ac7a6d5988ac9093510d000000001976a9143bde42dbee7e4dbe6a21b"
                      "2d50ce2f0167faa815988ac11000000");
    CMutableTransaction tx;
    // After the four version bytes comes 02, the input count, and not the 00 that marks witness
    // data, so the witness-aware reader takes this as a plain transaction.
    SpanReader{bytes} >> WithParams(WITH_WITNESS, tx);
    return tx;
}

// The script code BIP143 prescribes for a key-hash program: the 20-byte hash from the second spent
// output, set into a pay-to-pubkey-hash script.
const std::string KEY_HASH_CODE{"76a9141d0f172a0ecb48aee1be1f2687d2963ae33f71a188ac"};
constexpr CAmount SPENT_AMOUNT = 600'000'000;

// Listed in the order of the inputs, because Taproot digests match them by position.
std::vector<CTxOut> SpentOutputs()
{
    return {{625'000'000,
             ScriptFromHex("2103c9f4836b9a4f77fc0d81f7bcb01b7f1b35916864b9476c241ce9fc198bd25432ac")},
            {SPENT_AMOUNT, ScriptFromHex("00141d0f172a0ecb48aee1be1f2687d2963ae33f71a1")}};
}

} // namespace

// The first digest is BIP143's own; the others were computed by a program that follows the BIPs word by word.
TEST(SignatureHash, ScriptDigestsMatchTheirDefinition)
{
    struct {
        SigVersion version;
        uint32_t input;
        // In "514c0500" the 4c announces a push whose length byte is 05, yet just one byte, 00,
        // follows it.
        std::string script_code;
        // The low bits choose the outputs: 1 for all, 2 for none, 3 for the one at the input's
        // index; 0x80 limits the inputs to the signed one. The type is hashed too, so legacy 0x00
        // and 0x01 cover the same data but give different digests.
        int hash_type;
        const char* digest;
    } const cases[]{
        {SigVersion::WITNESS_V0, 1, KEY_HASH_CODE, 0x01,
         "c37af31116d1b27caf68aae9e3ac82f1477929014d5b917657d0eb49478cb670"},
        {SigVersion::WITNESS_V0, 1, KEY_HASH_CODE, 0x02,
         "6ff11a9b87fb510a3a31af006bd3811b632f8a39d88a2bfda49cee203dcc356e"},
        {SigVersion::WITNESS_V0, 1, KEY_HASH_CODE, 0x03,
         "f4fe57286dd2ca8ac0e3dfccd54c352fcdcacbed80f194e264b75d7a7c74e4ce"},
        {SigVersion::WITNESS_V0, 1, KEY_HASH_CODE, 0x81,
         "fc5b6bbc855883bcfdaefb77071740ccde4929f15e6a13286584e779b2529d91"},
        {SigVersion::WITNESS_V0, 1, KEY_HASH_CODE, 0x83,
         "79ff9ff708f79ce8f7a4f90d62028533a99d7340b7fb3d819dfd9a599a78e39c"},
        {SigVersion::BASE, 1, KEY_HASH_CODE, 0x00,
         "c2afb7db14b80c43d7b4d63a0695853b28de5fffba898e3c5e720fb108c584e6"},
        {SigVersion::BASE, 1, KEY_HASH_CODE, 0x01,
         "c46030820cbc48402a47cc5b5d3d41648f4e3a711f56b804d601d09dc112a6a4"},
        {SigVersion::BASE, 1, KEY_HASH_CODE, 0x02,
         "ffbbcf554debe55f76a79db7d205edc891f194184a93a660366bb8f7facb89e2"},
        {SigVersion::BASE, 1, KEY_HASH_CODE, 0x03,
         "33cd468bd6b82f04bcef180b748c521d6fdee3b11711a2f27b2e465915afaec2"},
        {SigVersion::BASE, 1, KEY_HASH_CODE, 0x81,
         "8cfeea8cfe3a35332ec31f53900716682d964e0c16372b1f7689ed93f3a40756"},
        {SigVersion::BASE, 1, KEY_HASH_CODE, 0x83,
         "865c7791b88917498a4c402176c302f146c53a6c2f50ecda08548f515237dca6"},
        // Code separators are left out; after a push that is cut off, bytes are counted but missing.
        {SigVersion::BASE, 0, "ab51ab52", 0x01,
         "13c83761c8433b8d8424b4d3f1031f1e8767bfc6bce8f32d4fff048c5879cff0"},
        {SigVersion::BASE, 0, "514c0500", 0x01,
         "1501b21f92cb1db17f86cc08d48b275cc5330cec13ab1e7185b8f6bd8dd6f37d"},
    };
    const CMutableTransaction tx{ExampleTransaction()};
    PrecomputedTxData precomputed;
    // The transaction has no witness, so without the forcing true nothing would be precomputed and
    // both rounds below would take the same path.
    precomputed.Init(tx, {}, true);
    for (const auto& test : cases) {
        for (const bool prepared : {false, true}) {
            const uint256 digest{ComputeScriptSighash(ScriptFromHex(test.script_code), tx, test.input,
                                                      test.hash_type, SPENT_AMOUNT, test.version,
                                                      prepared ? &precomputed : nullptr)};
            EXPECT_EQ(BytesToHex(digest), test.digest) << test.script_code << " type " << test.hash_type;
        }
    }
}

TEST(SignatureHash, LegacySingleWithoutOutputIsOne)
{
    CMutableTransaction tx{ExampleTransaction()};
    // One output is left, so input 1 has no output at its own index. Legacy rules then give the
    // number one as digest instead of an error: a byte of 01 and 31 zero bytes, the lowest byte
    // coming first.
    tx.vout.pop_back();
    for (const int type : {SIGHASH_SINGLE, SIGHASH_SINGLE | SIGHASH_ANYONECANPAY}) {
        EXPECT_EQ(BytesToHex(ComputeScriptSighash(CScript{}, tx, 1, type, 0, SigVersion::BASE)),
                  "01" + std::string(62, '0'));
    }
}

TEST(SignatureHash, TaprootDigestsMatchTheirDefinition)
{
    struct {
        // 0x00 covers what 0x01 covers but is hashed as itself. 0x80 is undefined because the flag
        // needs one of 1 to 3 beside it.
        uint8_t hash_type;
        const char* digest; // null when there is none
    } const cases[]{
        {0x00, "2c26d9637c636adac065e4cb2d45bdb3eee6a4cbccd63ae7804efe503f5d03f3"},
        {0x01, "5b3acb7a616329406199e44d45a16844cb4c581d9bfbbf87a0380922dab208ce"},
        {0x02, "a3f036906a20fc3739ac32b87fe8ae888cef859c6adbf0055dce6f7be1a6d16a"},
        {0x03, "cb51480e5cfe487dc2e99a3fee48bb2a0541bd998416d6600f6e531596821d8f"},
        {0x81, "6261f37433ce2a2e0bafac6afdc2e5fd741962458fadabc74771b96aa344594b"},
        {0x83, "97afd3cc0c63f940626878a9d1ff7009a147aa4ae11d54e9d18c7c568fb4cb87"},
        {0x04, nullptr},
        {0x80, nullptr},
        {0x84, nullptr},
    };
    const CMutableTransaction tx{ExampleTransaction()};
    PrecomputedTxData data;
    data.Init(tx, SpentOutputs(), true);
    for (const auto& test : cases) {
        ScriptExecData execution;
        // The annex state enters the digest, so it is marked as settled before the call.
        execution.m_annex_init = true;
        uint256 digest;
        const bool defined = ComputeTaprootSighash(digest, execution, tx, 1, test.hash_type,
                                                   SigVersion::TAPROOT, data, MissingDataBehavior::FAIL);
        EXPECT_EQ(defined, test.digest != nullptr) << int{test.hash_type};
        if (defined && test.digest) {
            EXPECT_EQ(BytesToHex(digest), test.digest) << int{test.hash_type};
        }
    }
}

TEST(SignatureHash, TapscriptDigestCoversLeafSeparatorAndAnnex)
{
    const CMutableTransaction tx{ExampleTransaction()};
    PrecomputedTxData data;
    data.Init(tx, SpentOutputs(), true);
    ScriptExecData execution;
    execution.m_annex_init = true;
    // The annex is the two bytes 50 01; its hash also takes in the length 02 in front of them.
    execution.m_annex_present = true;
    // SHA-256 of 02 50 01
    execution.m_annex_hash =
        uint256{ParseHexBytes("f3e9286a6bbd87423febbde9500b7454b5df1c2d699eab252de99d1cf4642af6")};
    execution.m_tapleaf_hash_init = true;
    // An arbitrary value will do, as the digest takes in the leaf hash without seeing the script
    // behind it.
    execution.m_tapleaf_hash = uint256{std::vector<unsigned char>(32, 0x11)};
    execution.m_codeseparator_pos_init = true;
    execution.m_codeseparator_pos = 7;
    uint256 digest;
    ASSERT_TRUE(ComputeTaprootSighash(digest, execution, tx, 0, SIGHASH_SINGLE, SigVersion::TAPSCRIPT, data,
                                      MissingDataBehavior::FAIL));
    EXPECT_EQ(BytesToHex(digest), "97c916b6d027f0d5d9c7f04c016aa933188b4767878c16bda3191753dcd2a230");
}

TEST(SignatureHash, OnlyNeededHashesArePrecomputed)
{
    CMutableTransaction tx{ExampleTransaction()};
    PrecomputedTxData without_witness;
    without_witness.Init(tx, SpentOutputs());
    EXPECT_FALSE(without_witness.m_segwit_v0_ready || without_witness.m_taproot_ready);

    // A witness on input 0 is what makes hashes needed. Input 1 has none, so the v0 output it
    // spends does not count and m_segwit_v0_ready stays false in the Taproot case below.
    tx.vin[0].scriptWitness.stack = {{1}};
    std::vector<CTxOut> p2qr{SpentOutputs()};
    p2qr[0].scriptPubKey = ScriptFromHex("5020" + std::string(64, '1'));
    PrecomputedTxData for_p2qr;
    for_p2qr.Init(tx, std::move(p2qr));
    EXPECT_TRUE(for_p2qr.m_segwit_v0_ready);
    EXPECT_FALSE(for_p2qr.m_taproot_ready);

    std::vector<CTxOut> taproot{SpentOutputs()};
    // Differs from the script above in the first opcode alone: 0x51 is OP_1, witness version 1,
    // which selects the Taproot set of hashes.
    taproot[0].scriptPubKey = ScriptFromHex("5120" + std::string(64, '1'));
    PrecomputedTxData for_taproot;
    for_taproot.Init(tx, std::move(taproot));
    EXPECT_FALSE(for_taproot.m_segwit_v0_ready);
    EXPECT_TRUE(for_taproot.m_taproot_ready);
}
