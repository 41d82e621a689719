/*
 * Signs one input of a fixed payment with providers that know some of the keys and scripts, and
 * checks the signatures, scripts and missing items that come out. The fixture's signing call
 * gathers its results in a shared InputSigningData, which it does not clear, so a test that signs
 * repeatedly either resets that data or compares fields the earlier calls left alone. The multisig
 * test goes one level lower and calls the solving step itself, to see the stack before it is put
 * into the input.
 */
#include "script/signing/sign_script.h"

#include "address/destination.h"
#include "crypto/sha256.h"
#include "script/signing/signature_creator.h"
#include "test/unit/script/signing/known_keys.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<unsigned char>;
using Stack = std::vector<Bytes>;

class ScriptSigning : public testing::Test
{
protected:
    // Hands m_data to the signer as it stands, so scripts, preimages and signatures that a test
    // has put there beforehand take part.
    bool Sign(const FlatSigningProvider& provider, const CScript& output_script)
    {
        PrecomputedTxData txdata;
        // A Taproot digest covers the amounts and scripts of the spent outputs, so these must be
        // loaded before the creator signs.
        txdata.Init(m_tx, {CTxOut{COIN, output_script}}, true);
        const MutableTransactionSignatureCreator creator{m_tx, 0, COIN, &txdata, SIGHASH_DEFAULT};
        return ProduceScriptSignature(provider, creator, output_script, m_data);
    }
    // Throws when the key has not signed, so a missing signature ends the test instead of being
    // compared as an empty one.
    const Bytes& SignatureOf(unsigned char secret) const
    {
        return m_data.ecdsa_sigs.at(KnownPubKey(secret).ComputeKeyId()).second;
    }

    SigningContext m_context;
    const CMutableTransaction m_tx = KnownPayment(10);
    InputSigningData m_data;
};

CScript PayToWitnessScript(const CScript& script)
{
    return ScriptForDestination(WitnessV0ScriptHash{script});
}

CScript KeyLeaf(unsigned char secret) { return ScriptFromParts(XOnlyKey{KnownPubKey(secret)}, OP_CHECKSIG); }

// Needs a signature and ten blocks' patience, which the payment has.
CScript PatientKeyLeaf(unsigned char secret)
{
    // OP_CHECKSEQUENCEVERIFY leaves its operand on the stack, so the 10 is also the true value
    // with which the script must end.
    return ScriptFromParts(XOnlyKey{KnownPubKey(secret)}, OP_CHECKSIGVERIFY, 10, OP_CHECKSEQUENCEVERIFY);
}

} // namespace

TEST_F(ScriptSigning, MultisigTakesTheFirstKeysThatSignAndKeepsAllSignatures)
{
    const CScript script = MultisigScript(2, {KnownPubKey(1), KnownPubKey(2), KnownPubKey(3)});
    const MutableTransactionSignatureCreator creator{m_tx, 0, COIN, SIGHASH_ALL};
    // The secrets in used are those whose signatures reach the stack, in the order of the script's
    // keys; absent counts the script's keys that could not sign.
    struct Case {
        std::initializer_list<unsigned char> known;
        bool enough;
        std::vector<unsigned char> used;
        size_t absent;
    };
    for (const Case& test : {Case{{1, 2, 3}, true, {1, 2}, 0}, Case{{2, 3}, true, {2, 3}, 1},
                             Case{{3}, false, {3}, 2}, Case{{}, false, {}, 3}}) {
        m_data = {};
        Stack solution;
        ScriptTemplateType type;
        EXPECT_EQ(SignScriptStep(ProviderWithKeys(test.known), creator, script, solution, type,
                                 SigVersion::BASE, m_data),
                  test.enough);
        // Starts with three empty items: the extra one that OP_CHECKMULTISIG pops, then two places
        // for signatures. With key 3 alone its signature takes the first place and the second
        // stays empty, so a failed step still has the full height.
        Stack expected(3);
        for (size_t i = 0; i < test.used.size(); ++i) expected[i + 1] = SignatureOf(test.used[i]);
        EXPECT_EQ(solution, expected);
        // With three known keys two signatures go on the stack, yet the third is recorded too.
        EXPECT_EQ(m_data.ecdsa_sigs.size(), test.known.size());
        EXPECT_EQ(m_data.absent_sigs.size(), test.absent);
    }
}

// The calls share m_data without a reset. That works because each failure is read from a field of
// its own.
TEST_F(ScriptSigning, WhatIsMissingIsNamed)
{
    const CScript hidden = ScriptFromParts(OP_1);
    const CPubKey pubkey = KnownPubKey(1);
    EXPECT_FALSE(Sign({}, ScriptForDestination(PKHash{pubkey})));
    EXPECT_EQ(m_data.absent_pubkeys, std::vector{pubkey.ComputeKeyId()});
    EXPECT_FALSE(Sign({}, ScriptForDestination(ScriptHash{hidden})));
    EXPECT_EQ(m_data.absent_redeem_script, ScriptId{hidden});
    EXPECT_FALSE(Sign({}, PayToWitnessScript(hidden)));
    uint256 hash;
    // A witness program is the plain SHA256 of its script, not the 20-byte hash in a ScriptId, so
    // the expected value is worked out by hand.
    Sha256Hasher{}.Write(hidden.data(), hidden.size()).Finalize(hash.data());
    EXPECT_EQ(m_data.absent_witness_script, hash);
}

TEST_F(ScriptSigning, WrappedWitnessKeysPushTheirProgramAlone)
{
    const CPubKey pubkey = KnownPubKey(1);
    const CScript program = ScriptForDestination(WitnessV0KeyHash{pubkey});
    FlatSigningProvider provider = ProviderWithKeys({1});
    AddScriptTo(provider, program);
    ASSERT_TRUE(Sign(provider, ScriptForDestination(ScriptHash{program})));
    // The input script is a single push of the 22-byte program. Signature and key belong in the
    // witness, since a P2SH-wrapped witness program allows nothing else in the input script.
    EXPECT_EQ(m_data.input_script, ScriptFromParts(Bytes(program.begin(), program.end())));
    EXPECT_EQ(m_data.input_witness.stack, (Stack{SignatureOf(1), PubKeyBytes(pubkey)}));

    // Complete data is left alone.
    EXPECT_TRUE(ProduceScriptSignature(NULL_SIGNING_PROVIDER, g_placeholder_creator, program, m_data));
    // The call above passes the bare program and a provider that knows nothing, so the redeem
    // script still being here shows that the earlier result was not worked out anew.
    EXPECT_EQ(m_data.p2sh_script, program);
}

TEST_F(ScriptSigning, WitnessScriptsWithoutATemplateAreSolvedAsMiniscript)
{
    // The payment's sequence is 10, so a lock of 10 blocks is met and one of 11 is not.
    for (const int64_t blocks : {10, 11}) {
        const CScript script =
            ScriptFromParts(PubKeyBytes(KnownPubKey(1)), OP_CHECKSIGVERIFY, blocks, OP_CHECKSEQUENCEVERIFY);
        FlatSigningProvider provider = ProviderWithKeys({1});
        AddScriptTo(provider, script);
        m_data = {};
        EXPECT_EQ(Sign(provider, PayToWitnessScript(script)), blocks == 10);
        // Holds for the failing lock as well: the signature is kept although the script as a whole
        // cannot be satisfied.
        EXPECT_TRUE(m_data.ecdsa_sigs.contains(KnownPubKey(1).ComputeKeyId()));
    }
}

// Partially signed transactions can bring such values along.
TEST_F(ScriptSigning, EmptySignaturesAndPreimagesSatisfyNothing)
{
    const CPubKey pubkey = KnownPubKey(1);
    const Bytes hash(32, 7);
    const CScript script = ScriptFromParts(PubKeyBytes(pubkey), OP_CHECKSIGVERIFY, OP_SIZE, 32,
                                           OP_EQUALVERIFY, OP_SHA256, hash, OP_EQUAL);
    m_data.p2wsh_script = script;
    // Key 1 can sign here, which leaves the empty preimage as the obstacle. OP_SIZE would see 0
    // instead of 32.
    m_data.preimages_sha256[hash] = {};
    EXPECT_FALSE(Sign(ProviderWithKeys({1}), PayToWitnessScript(script)));
    m_data = {};
    m_data.p2wsh_script = script;
    m_data.preimages_sha256[hash] = Bytes(32, 1);
    // Now the preimage has its 32 bytes and the recorded signature is empty, while the provider
    // has no key to replace it.
    m_data.ecdsa_sigs[pubkey.ComputeKeyId()] = {pubkey, {}};
    EXPECT_FALSE(Sign({}, PayToWitnessScript(script)));
}

TEST_F(ScriptSigning, TaprootPrefersTheKeyPathAndThenTheSmallestLeaf)
{
    const XOnlyKey internal_key{KnownPubKey(1)};
    // Leaves are added depth first: one at depth 1, then two at depth 2 that join into its
    // sibling. The last leaf has a version other than tapscript's.
    TaprootBuilder builder;
    builder.AddLeaf(1, PatientKeyLeaf(2), TAPSCRIPT_LEAF_VERSION)
        .AddLeaf(2, KeyLeaf(3), TAPSCRIPT_LEAF_VERSION)
        .AddLeaf(2, KeyLeaf(4), 0xc2)
        .FinalizeWithInternalKey(internal_key);
    const CScript output_script = ScriptForDestination(WitnessV1Taproot{builder.OutputKey()});

    // One witness item is a key path signature alone; three are signature, leaf script and control
    // block. With keys 2 and 3 the patient leaf costs 36 + 65 = 101 bytes and the plain one 34 +
    // 97 = 131. Key 4 fits just the leaf of the other version, so nothing is produced.
    struct Case {
        std::initializer_list<unsigned char> known;
        bool complete;
        size_t items;
        CScript leaf;
    };
    // The patient leaf is 3 bytes longer, but its branch is 32 bytes shorter.
    for (const Case& test : {Case{{1, 2, 3}, true, 1, {}}, Case{{2, 3}, true, 3, PatientKeyLeaf(2)},
                             Case{{3}, true, 3, KeyLeaf(3)}, Case{{4}, false, 0, {}}}) {
        FlatSigningProvider provider = ProviderWithKeys(test.known);
        // The output script holds nothing but the tweaked key; the signer finds the leaves and
        // their paths through this entry.
        provider.taproot_builder_map[builder.OutputKey()] = builder;
        m_data = {};
        EXPECT_EQ(Sign(provider, output_script), test.complete);
        const Stack& witness = m_data.input_witness.stack;
        ASSERT_EQ(witness.size(), test.items);
        if (test.items != 3) continue;
        EXPECT_EQ(CScript(witness[1].begin(), witness[1].end()), test.leaf);
    }
}

TEST_F(ScriptSigning, P2QROutputsAreLeftToOthers)
{
    const uint256 program{"2222222222222222222222222222222222222222222222222222222222222222"};
    for (const CScript& script : {GetScriptForP2QR(program), GetScriptForP2QRTimeLock(program, {1, 0, 5})}) {
        m_data = {};
        EXPECT_FALSE(Sign(ProviderWithKeys({1}), script));
        EXPECT_TRUE(m_data.input_script.empty() && m_data.input_witness.IsNull());
        // Unlike the failures in WhatIsMissingIsNamed, this one does not ask for a key or a
        // signature.
        EXPECT_TRUE(m_data.absent_pubkeys.empty() && m_data.absent_sigs.empty());
    }
}
