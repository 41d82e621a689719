/*
 * Takes PSBTs through updating, signing, combining, finalizing and extraction, and checks where
 * each step has to refuse. The fixture signs with SignAll, which leaves signatures unfinalized,
 * and FinalHash then finalizes a copy and returns the witness hash of the extracted transaction.
 * WithPreviousTransaction supplies payments whose spent outputs can be looked up in full. Expected
 * hashes are fixed values, so these tests also rely on signing the same data with the same key
 * giving the same signature. The last test asks when an external device is called at all.
 */
#include "psbt/psbt_signing.h"

#include "address/destination.h"
#include "psbt/external_signer.h"
#include "psbt/psbt_analysis.h"
#include "psbt_from_text.h"
#include "script/signing/input_signatures.h"
#include "script/templates.h"
#include "test/unit/consensus/p2qr_example.h"
#include "test/unit/script/signing/known_keys.h"

#include <gtest/gtest.h>

namespace {

constexpr uint32_t REPLACEABLE = 0xFFFFFFFD;

class PsbtSigning : public testing::Test
{
protected:
    // The result is true if each input is complete, which includes a PSBT without inputs. The &=
    // does not stop at a failure, so later inputs are still signed.
    bool SignAll(const FlatSigningProvider& provider, Psbt& psbt, int hash_type = SIGHASH_ALL)
    {
        const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);
        bool complete = true;
        for (size_t i = 0; i < psbt.inputs.size(); ++i)
            complete &= PsbtSignInput(provider, psbt, i, &txdata, hash_type, nullptr, false);
        return complete;
    }
    // The PSBT is taken by value because finalizing changes it; the caller's copy keeps its
    // partial signatures.
    uint256 FinalHash(Psbt psbt)
    {
        CMutableTransaction tx;
        EXPECT_TRUE(FinalizeAndExtractPSBT(psbt, tx));
        return CTransaction{tx}.GetWitnessHash();
    }
    // A PSBT of the payment together with the transaction that it spends.
    Psbt WithPreviousTransaction(const CScript& output_script, size_t inputs = 1)
    {
        CMutableTransaction previous;
        // One equal output for each input, so that input i spends output i. The hash is taken
        // afterwards, since it depends on these outputs.
        previous.vout.assign(inputs, CTxOut{COIN, output_script});
        CMutableTransaction tx = KnownPayment(REPLACEABLE);
        tx.vin.clear();
        for (uint32_t i = 0; i < inputs; ++i) tx.vin.emplace_back(previous.GetHash(), i);
        Psbt psbt{tx};
        for (PsbtInput& input : psbt.inputs) input.non_witness_utxo = MakeTransactionRef(previous);
        return psbt;
    }

    // Lives as long as the fixture, so keys can be derived and used anywhere in a test.
    SigningContext m_context;
};

} // namespace

TEST_F(PsbtSigning, ATaprootScriptPathIsSigned)
{
    Psbt psbt =
        FromBase64("cHNidP8BAFMCAAAAARERERERERERERERERERERERERERERERERERERERERERAAAAAAAKAAAAAYBKXQUAAAAAF6kUI"
                   "iIiIiIiIiIiIiIiIiIi"
                   "IiIiIiKHAAAAAAABASsA4fUFAAAAACJRIOOtfS/joOHitnm1AxN8gVu9NP/jt1ViOG96j92HtNL7AAA=");
    // Needs a signature of key 3 and a relative lock of 10, which the sequence of the input has to
    // satisfy.
    const CScript patient_leaf =
        ScriptFromParts(XOnlyKey{KnownPubKey(3)}, OP_CHECKSIGVERIFY, 10, OP_CHECKSEQUENCEVERIFY);
    TaprootBuilder builder;
    builder.AddLeaf(1, ScriptFromParts(XOnlyKey{KnownPubKey(2)}, OP_CHECKSIG), TAPSCRIPT_LEAF_VERSION)
        .AddLeaf(1, patient_leaf, TAPSCRIPT_LEAF_VERSION)
        .FinalizeWithInternalKey(XOnlyKey{KnownPubKey(1)});
    // Neither the internal key nor the key of the other leaf is provided, so the leaf of key 3 is
    // the one way to spend.
    FlatSigningProvider provider = ProviderWithKeys({3});
    // The output key exists once the builder is finalized, and it is the key under which signing
    // looks up the tree.
    provider.taproot_builder_map[builder.OutputKey()] = builder;

    EXPECT_TRUE(SignAll(provider, psbt, SIGHASH_DEFAULT));
    EXPECT_FALSE(psbt.inputs[0].HasFinalScripts());
    EXPECT_EQ(psbt.inputs[0].taproot_script_path_sigs.size(), 1);
    EXPECT_EQ(FinalHash(psbt), uint256{"872eca601fb9d6879e7da9110e8be61d8078cf17cdb8640882a1d5db1a06f475"});
}

TEST_F(PsbtSigning, OrdinaryInputsOfALargeTransactionAreLeftAlone)
{
    const FlatSigningProvider provider = ProviderWithKeys({1});
    const CScript to_key = ScriptForRawPubKey(KnownPubKey(1));
    // The limit lies between the two sizes: at four weight units a byte, the padding alone weighs
    // 360,000 or 400,000. Signature hashes of inputs without a witness cover the whole
    // transaction, so their cost grows with its size.
    for (const size_t padding : {90'000, 100'000}) {
        const bool is_large = padding == 100'000;
        Psbt psbt = WithPreviousTransaction(to_key);
        psbt.tx->vout[0].scriptPubKey = CScript(padding, OP_NOP);
        EXPECT_EQ(SignAll(provider, psbt), !is_large);
        EXPECT_EQ(psbt.inputs[0].partial_signatures.empty(), is_large);

        // OP_1 is satisfied without any signature, so a refusal here can come from the size alone.
        psbt = WithPreviousTransaction(ScriptFromParts(OP_1));
        psbt.tx->vout[0].scriptPubKey = CScript(padding, OP_NOP);
        EXPECT_EQ(PsbtVerifyInputSignature(psbt, 0, nullptr), !is_large);
    }
}

TEST_F(PsbtSigning, SignaturesOfTwoPartiesAreCombined)
{
    const Psbt unsigned_psbt =
        FromBase64("cHNidP8BAFMCAAAAARERERERERERERERERERERERERERERERERERERERERERAAAAAAD9////"
                   "AYBKXQUAAAAAF6kUIiIiIiIiIiIiIiIiIiIi"
                   "IiIiIiKHAAAAAAABASsA4fUFAAAAACIAIBLC/7xuwc9ddG371JsQYzViEupV9DAj/8AUWTSvIMVyAAA=");
    const CScript script = MultisigScript(2, {KnownPubKey(1), KnownPubKey(2), KnownPubKey(3)});
    std::vector<Psbt> parts;
    for (const unsigned char secret : {1, 3}) {
        FlatSigningProvider provider = ProviderWithKeys({secret});
        AddScriptTo(provider, script);
        // One signature of the two required is stored, but the input is not complete.
        EXPECT_FALSE(SignAll(provider, parts.emplace_back(unsigned_psbt)));
        EXPECT_EQ(parts.back().inputs[0].partial_signatures.size(), 1);
    }
    Psbt combined;
    ASSERT_TRUE(PsbtCombine(combined, parts));
    EXPECT_EQ(FinalHash(combined),
              uint256{"e44233cf9c97ac5a8b444312f59d0c5f1be5ac2815403071a2cebec57edc24a8"});
    PsbtFinalize(combined);
    // Finalizing moves what is needed into the final scripts and clears the fields that led to
    // them.
    EXPECT_TRUE(combined.inputs[0].partial_signatures.empty() && combined.inputs[0].witness_script.empty());
    // What is final is complete for everybody.
    EXPECT_TRUE(SignAll({}, combined));
}

TEST_F(PsbtSigning, ForgedSignaturesStopNobodyFromSigning)
{
    const CScript script = MultisigScript(2, {KnownPubKey(1), KnownPubKey(2), KnownPubKey(3)});
    Psbt psbt = WithPreviousTransaction(ScriptForDestination(ScriptHash{script}));
    PsbtInput& input = psbt.inputs[0];
    input.redeem_script = script;
    // The real signature of key 1 is made first to serve as material. It is well formed, but wrong
    // for the keys 2 and 3 under which it is filed below; key 1 itself gets 71 bytes that are no
    // signature.
    EXPECT_FALSE(SignAll(ProviderWithKeys({1}), psbt));
    const std::vector<unsigned char> signature = input.partial_signatures.begin()->second.second;
    input.partial_signatures.clear();
    for (const unsigned char secret : {1, 2, 3}) {
        const CPubKey key = KnownPubKey(secret);
        input.partial_signatures[key.ComputeKeyId()] = {key, secret == 1 ? std::vector<unsigned char>(71, 1)
                                                                         : signature};
    }

    InputSigningData missing;
    const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);
    EXPECT_FALSE(PsbtSignInput(ProviderWithKeys({2}), psbt, 0, &txdata, SIGHASH_ALL, &missing));
    // Key 2 replaces its forged entry by a real one and the other two forgeries are dropped, so
    // keys 1 and 3 are reported as absent. Had the forgeries counted, the input would have seemed
    // to have enough signatures.
    EXPECT_EQ(missing.absent_sigs.size(), 2);
    EXPECT_EQ(input.partial_signatures.size(), 1);
    // Together with the stored signature of key 2, the one of key 3 completes two of three.
    EXPECT_TRUE(SignAll(ProviderWithKeys({3}), psbt));
}

TEST_F(PsbtSigning, OutputsAreDescribedWithoutAnyInput)
{
    Psbt psbt = FromBase64("cHNidP8BACkCAAAAAAEA4fUFAAAAABYAFHUedugZkZbUVJQcRdGzoyPxQzvWAAAAAAAA");
    const CPubKey pubkey = KnownPubKey(1);
    FlatSigningProvider provider = ProviderWithKeys({1});
    // A fingerprint of four bytes and an empty path: this origin is what the update adds to the
    // output record, and it accounts for the longer text expected below.
    provider.origin_map[pubkey.ComputeKeyId()] = {pubkey, {{0x75, 0x1e, 0x76, 0xe8}, {}}};
    UpdatePSBTOutput(provider, psbt, 0);
    EXPECT_EQ(PsbtToBase64(psbt),
              "cHNidP8BACkCAAAAAAEA4fUFAAAAABYAFHUedugZkZbUVJQcRdGzoyPxQzvWAAAAAAAiAgJ5vmZ++"
              "dy7rFWgYpXOhwsHApv82y3OKNlZ8oFbFvgXmAR1HnboAA==");
    EXPECT_TRUE(SignAll(provider, psbt));
}

TEST_F(PsbtSigning, ATaprootOutputGetsItsTree)
{
    TaprootBuilder builder;
    builder.AddLeaf(0, ScriptFromParts(XOnlyKey{KnownPubKey(2)}, OP_CHECKSIG), TAPSCRIPT_LEAF_VERSION)
        .FinalizeWithInternalKey(XOnlyKey{KnownPubKey(1)});
    CMutableTransaction tx;
    tx.vout.emplace_back(COIN, ScriptForDestination(WitnessV1Taproot{builder.OutputKey()}));
    Psbt psbt{tx};
    FlatSigningProvider provider = ProviderWithKeys({1});
    provider.taproot_builder_map[builder.OutputKey()] = builder;
    // The provider knows the tree by output key, so the update can fill in both the internal key
    // and the leaves.
    UpdatePSBTOutput(provider, psbt, 0);
    EXPECT_EQ(psbt.outputs[0].taproot_internal_key, XOnlyKey{KnownPubKey(1)});
    EXPECT_EQ(psbt.outputs[0].taproot_tree, builder.TreeTuples());
    // The record itself tells enough the next time.
    UpdatePSBTOutput(NULL_SIGNING_PROVIDER, psbt, 0);
    EXPECT_EQ(psbt.outputs[0].taproot_tree, builder.TreeTuples());
}

TEST_F(PsbtSigning, FinalScriptsMustVerify)
{
    const CScript redeem_script = ScriptFromParts(OP_1);
    Psbt psbt = WithPreviousTransaction(ScriptForDestination(ScriptHash{redeem_script}));
    // The script hash asks for the redeem script, but this pushes an empty element, whose hash
    // does not match. Extraction has to notice this although the input is marked as final, and it
    // leaves tx untouched.
    psbt.inputs[0].final_scriptSig = ScriptFromParts(OP_0);
    CMutableTransaction tx;
    EXPECT_FALSE(FinalizeAndExtractPSBT(psbt, tx));
    EXPECT_TRUE(tx.vin.empty());

    const P2QRTestKey key{7};
    P2QRSpendExample spend{GetScriptForP2QR(key.Program())};
    psbt = WithPreviousTransaction(spend.spent[0].scriptPubKey);
    // The example has to hold the same transaction and amount as the PSBT before it signs, because
    // the signature is checked against both.
    spend.tx = *psbt.tx;
    spend.spent[0].nValue = COIN;
    Bytes signature = spend.Sign(key);
    for (const bool is_sound : {true, false}) {
        spend.SetPushes({signature, key.public_key});
        psbt.inputs[0].final_scriptSig = spend.tx.vin[0].scriptSig;
        EXPECT_EQ(FinalizeAndExtractPSBT(psbt, tx), is_sound);
        EXPECT_EQ(PsbtAnalyze(psbt).inputs[0].is_final, is_sound);
        // Flipping one bit after the first pass makes the second pass use a broken signature.
        // Extraction and analysis must then both stop treating the input as final.
        signature[0] ^= 1;
    }
}

TEST_F(PsbtSigning, ScriptsThatAskForManySignaturesAreNotRunForThousandsOfInputs)
{
    const CPubKey key = KnownPubKey(1);
    // Zero of one signatures are asked for, so the check succeeds without verifying anything and
    // OP_DROP removes its result. Sixty repetitions use 60 * 3 = 180 of the 201 operations a
    // script may have, counting each key as one.
    const CScript check =
        ScriptFromParts(OP_0, OP_0, Bytes(key.begin(), key.end()), OP_1, OP_CHECKMULTISIG, OP_DROP);
    Bytes checks;
    for (int i = 0; i < 60; ++i) checks.insert(checks.end(), check.begin(), check.end());
    checks.push_back(OP_1);
    // Input 0 is verified both times and its script stays the same; the number of other inputs
    // decides. With 60 checks in the script, 300 inputs make 18,000 and 400 make 24,000. Size is
    // not the cause: 400 empty inputs take about 16,400 bytes, far below the 90,000 accepted
    // above.
    for (const size_t inputs : {300, 400}) {
        Psbt psbt = WithPreviousTransaction(CScript(checks.begin(), checks.end()));
        // Transaction inputs and PSBT records go by the same index, so both lists have to grow
        // together.
        psbt.tx->vin.resize(inputs);
        psbt.inputs.resize(inputs);
        EXPECT_EQ(PsbtVerifyInputSignature(psbt, 0, nullptr), inputs == 300);
    }
}

TEST_F(PsbtSigning, SingleSignsOnlyInputsWithAnOutput)
{
    const CScript redeem_script = ScriptForRawPubKey(KnownPubKey(1));
    FlatSigningProvider provider = ProviderWithKeys({1});
    AddScriptTo(provider, redeem_script);
    Psbt psbt = WithPreviousTransaction(ScriptForDestination(ScriptHash{redeem_script}), 2);
    // SIGHASH_SINGLE commits to the output with the index of the input. Input 1 has none, and the
    // old signature hash is then the constant 1, so a signature on it would fit other transactions
    // as well. It is refused, while input 0 is signed.
    EXPECT_FALSE(SignAll(provider, psbt, SIGHASH_SINGLE));
    EXPECT_EQ(psbt.inputs[0].partial_signatures.size(), 1);
    EXPECT_TRUE(psbt.inputs[1].partial_signatures.empty());
}

TEST_F(PsbtSigning, AWitnessUtxoTakesAWitnessSignature)
{
    const CScript bare_key = ScriptForRawPubKey(KnownPubKey(1));
    const CScript witness_key = ScriptForDestination(WitnessV0KeyHash{KnownPubKey(1)});
    Psbt psbt{KnownPayment(REPLACEABLE)};
    psbt.inputs[0].witness_utxo = CTxOut{COIN, bare_key};
    // A witness UTXO gives an amount that cannot be checked against a previous transaction, and a
    // signature without a witness does not commit to it. So the bare key is not signed from this
    // record alone.
    EXPECT_FALSE(SignAll(ProviderWithKeys({1}), psbt));
    EXPECT_TRUE(psbt.inputs[0].partial_signatures.empty());

    psbt = WithPreviousTransaction(bare_key);
    EXPECT_TRUE(SignAll(ProviderWithKeys({1}), psbt));
    // With the previous transaction present the bare key can be signed, and no witness UTXO is
    // added. For a witness output, signing fills that field in from the previous transaction.
    EXPECT_TRUE(psbt.inputs[0].witness_utxo.IsNull());
    psbt = WithPreviousTransaction(witness_key);
    EXPECT_TRUE(SignAll(ProviderWithKeys({1}), psbt));
    EXPECT_EQ(psbt.inputs[0].witness_utxo.scriptPubKey, witness_key);
}

TEST_F(PsbtSigning, PreviousTransactionsGoWhenNoInputNeedsThem)
{
    const CScript taproot = ScriptForDestination(WitnessV1Taproot{XOnlyKey{KnownPubKey(1)}});
    const CScript witness_key = ScriptForDestination(WitnessV0KeyHash{KnownPubKey(1)});
    // Taproot signatures commit to the amounts and scripts of all inputs, so full previous
    // transactions can go. They stay if the hash type is 0x81, which covers the signer's own input
    // alone, if an input spends an older witness version, or if a witness UTXO disagrees with the
    // previous transaction, as COIN - 1 does.
    const struct {
        CTxOut second_output;
        int hash_type;
        bool dropped;
    } cases[]{{{COIN, taproot}, 0x01, true},
              {{COIN, taproot}, 0x81, false},
              {{COIN, witness_key}, 0x01, false},
              {{COIN - 1, taproot}, 0x01, false}};
    for (const auto& test : cases) {
        Psbt psbt = WithPreviousTransaction(taproot, 2);
        psbt.inputs[0].witness_utxo = CTxOut{COIN, taproot};
        psbt.inputs[1].witness_utxo = test.second_output;
        PsbtDropNonWitnessUtxos(psbt, test.hash_type);
        // It is all or nothing: one input that needs its previous transaction keeps those of both.
        EXPECT_EQ(psbt.inputs[0].non_witness_utxo == nullptr, test.dropped);
        EXPECT_EQ(psbt.inputs[1].non_witness_utxo == nullptr, test.dropped);
    }
}

TEST(ExternalSigner, OnlyInputsWithItsKeysAreSentToTheDevice)
{
    const ExternalSignerDevice device{"signer", "regtest", "0a0b0c0d", ""};
    Psbt psbt{KnownPayment(0)};
    std::string error;
    EXPECT_FALSE(device.SignPsbt(psbt, error));
    EXPECT_EQ(error, "Signer fingerprint 0a0b0c0d does not match any of the inputs:\n" + PsbtToBase64(psbt));
    // The bytes 10, 11, 12, 13 are 0a0b0c0d in hex, so the input now matches the device.
    psbt.inputs[0].taproot_bip32_derivs[XOnlyKey{}].second = {{10, 11, 12, 13}, {}};
    // The exception shows that the fingerprint check was passed and the command was tried; without
    // a match the call returns false with an error.
    EXPECT_THROW(device.SignPsbt(psbt, error), std::runtime_error);
    // Three bytes that agree are no match; the whole fingerprint has to be equal.
    EXPECT_FALSE((ExternalSignerDevice{"signer", "regtest", "0a0b0c", ""}.SignPsbt(psbt, error)));
    std::vector<ExternalSignerDevice> devices;
    EXPECT_THROW(ExternalSignerDevice::ListDevices("", devices, "main"), std::runtime_error);
}
