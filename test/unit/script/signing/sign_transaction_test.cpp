/*
 * Signs whole transactions in place and checks both the resulting inputs and the error kept for an
 * input that fails. The fixture's signing call looks up a coin for every input, then rewrites the
 * shared transaction and error map, so successive calls act like successive signers who pass one
 * transaction along. Several tests depend on that order: a later call has to find, keep or
 * complete what an earlier one left in the input. The last two tests leave the transaction aside
 * and check the merging of signing data and the recognition of witness outputs.
 */
#include "script/signing/sign_transaction.h"

#include "script/sighash.h"
#include "script/templates.h"
#include "test/unit/consensus/p2qr_example.h"
#include "test/unit/script/signing/known_keys.h"

#include <gtest/gtest.h>

namespace {

// The highest sequence number that signals replaceability under BIP125. Its top bit also switches
// relative locks off, so these do not come into play unless a test picks another number.
constexpr uint32_t REPLACEABLE = 0xFFFFFFFD;

class TransactionSigning : public testing::Test
{
protected:
    // Signs all inputs, which spend outputs with this script.
    bool Sign(const FlatSigningProvider& provider, const CScript& script, CAmount amount = COIN,
              int hash_type = SIGHASH_DEFAULT)
    {
        std::map<COutPoint, UnspentCoin> coins;
        // An entry is needed for each prevout, because an input without one is reported as not
        // found or already spent.
        for (const CTxIn& input : m_tx.vin) coins[input.prevout] = {CTxOut{amount, script}, 1, false};
        return SignTransactionInputs(m_tx, provider, coins, hash_type, m_errors);
    }
    // Throws if the input has no error, so asking for the text also checks that there is one.
    std::string ErrorOf(int input) const { return m_errors.at(input).untranslated; }

    // Members are initialised in the order of their declaration, so this one is ready before the
    // initialisers below that derive keys.
    SigningContext m_context;
    CMutableTransaction m_tx = KnownPayment(REPLACEABLE);
    std::map<int, bilingual_str> m_errors;
    const CScript m_multisig = MultisigScript(2, {KnownPubKey(1), KnownPubKey(2), KnownPubKey(3)});
    // A P2SH output with the hash of m_multisig written out. If the known keys or their order
    // change, the hash has to change too.
    const CScript m_multisig_output = ScriptFromHex("a91415fc0754e73eb85d1cbce08786fadb7320ecb8dc87");
};

} // namespace

TEST_F(TransactionSigning, MultisigIsSignedByOneAfterTheOther)
{
    // A txid covers the input scripts, so one constant pins the exact signatures and their order
    // for both ways of signing.
    constexpr uint256 TXID{"6a2ec72ced4529752d1611ae0a153b0719db8a020b76691e52e7ea6768ff5eef"};
    FlatSigningProvider both = ProviderWithKeys({2, 3});
    FlatSigningProvider third = ProviderWithKeys({3});
    FlatSigningProvider second = ProviderWithKeys({2});
    // The output holds just the script's hash, so a signer without the redeem script could not get
    // as far as the keys.
    for (FlatSigningProvider* provider : {&both, &third, &second}) AddScriptTo(*provider, m_multisig);

    EXPECT_TRUE(Sign(both, m_multisig_output));
    EXPECT_EQ(m_tx.GetHash(), TXID);
    // What is complete stays as it is, whoever signs.
    EXPECT_TRUE(Sign({}, m_multisig_output));
    EXPECT_EQ(m_tx.GetHash(), TXID);

    m_tx = KnownPayment(REPLACEABLE);
    EXPECT_FALSE(Sign(third, m_multisig_output));
    // These ten bytes are the empty item for OP_CHECKMULTISIG, a push of 0x47 = 71 bytes, the DER
    // header and the first four bytes of r. The 71 are 2 + 68 bytes of DER and one for the hash
    // type.
    EXPECT_EQ(BytesToHex(m_tx.vin[0].scriptSig).substr(0, 20), "0047304402204282ca8a");
    EXPECT_EQ(ErrorOf(0), "CHECK(MULTI)SIG failing with non-zero signature (possibly need more signatures)");
    // Key 3 signed before key 2, yet the txid below is the same as before: signatures are put in
    // the order of the keys, not of the signers.
    EXPECT_TRUE(Sign(second, m_multisig_output));
    // The error of the failed call before must not survive a successful one.
    EXPECT_TRUE(m_errors.empty());
    EXPECT_EQ(m_tx.GetHash(), TXID);
}

TEST_F(TransactionSigning, SignaturesMayStandInThePlacesOfTheirKeys)
{
    const CScript multisig =
        MultisigScript(3, {KnownPubKey(1), KnownPubKey(2), KnownPubKey(3), KnownPubKey(4), KnownPubKey(5)});
    const CScript output = ScriptForDestination(ScriptHash{multisig});
    FlatSigningProvider first_and_last = ProviderWithKeys({1, 5});
    FlatSigningProvider third = ProviderWithKeys({3});
    for (FlatSigningProvider* provider : {&first_and_last, &third}) AddScriptTo(*provider, multisig);
    EXPECT_FALSE(Sign(first_and_last, output));
    // Reads the signatures back out of the unfinished input and files them by key, which is how
    // the next signer can take them over.
    const auto signatures = SignatureDataFromInput(m_tx, 0, {COIN, output}).ecdsa_sigs;
    ASSERT_EQ(signatures.size(), 2);

    const std::vector<unsigned char> redeem_script(multisig.begin(), multisig.end());
    // After the leading empty item come five places for five keys: signatures in places 1 and 5,
    // empty items in 2, 3 and 4. A finished 3-of-5 input would have three signatures side by side
    // instead.
    m_tx.vin[0].scriptSig =
        ScriptFromParts(OP_0, signatures.at(KnownPubKey(1).ComputeKeyId()).second, OP_0, OP_0, OP_0,
                        signatures.at(KnownPubKey(5).ComputeKeyId()).second, redeem_script);
    // The signer has key 3 alone, so success means that both signatures were recovered from this
    // layout.
    EXPECT_TRUE(Sign(third, output));
}

TEST_F(TransactionSigning, ALargeTransactionKeepsItsInputScripts)
{
    // Bytes outside the witness weigh 4 units, so this script alone reaches 4 * 100,000 = 400,000
    // and the rest of the transaction exceeds the limit.
    m_tx.vout[0].scriptPubKey = CScript(100'000, OP_NOP);
    // A marker, not a valid input script. Key 1 could sign for the coin, so finding the marker
    // afterwards shows that the size was what stopped it.
    m_tx.vin[0].scriptSig = ScriptFromParts(OP_7);
    EXPECT_FALSE(Sign(ProviderWithKeys({1}), ScriptForRawPubKey(KnownPubKey(1))));
    EXPECT_EQ(m_tx.vin[0].scriptSig, ScriptFromParts(OP_7));
    EXPECT_EQ(ErrorOf(0), "A transaction above weight 400000 may only spend P2QR coins");
}

TEST_F(TransactionSigning, CompleteTaprootInputsAreNotSignedAnew)
{
    const CScript output = ScriptForDestination(WitnessV1Taproot{XOnlyKey{KnownPubKey(1)}});
    // The order matters: the first round leaves 64 bytes and a hash type byte. A fresh signature
    // in the second would have 64 bytes, so 65 shows that the old one was kept.
    for (const int hash_type : {SIGHASH_ALL, SIGHASH_DEFAULT}) {
        EXPECT_TRUE(Sign(ProviderWithKeys({1}), output, COIN, hash_type));
        // The first signature spells its hash type out.
        EXPECT_EQ(m_tx.vin[0].scriptWitness.stack[0].size(), 65);
    }
}

TEST_F(TransactionSigning, RelativeLocksAndAmountsOfWitnessScriptsCount)
{
    const CScript output =
        ScriptFromHex("0020c1cf2070a1d3b3192622394e4220c261d423b9550abbd53543c8c9da95d868c3");
    FlatSigningProvider provider = ProviderWithKeys({1});
    // The script is a push of the 33-byte key, OP_CHECKSIGVERIFY, 10 and OP_CHECKSEQUENCEVERIFY;
    // the output above holds its SHA256.
    AddScriptTo(provider, ScriptFromHex("21" + BytesToHex(KnownPubKey(1)) + "ad5ab2"));

    m_tx = KnownPayment(10);
    EXPECT_TRUE(Sign(provider, output));
    // The witness hash is compared because the txid leaves the witness out and would not show a
    // changed signature.
    EXPECT_EQ(CTransaction{m_tx}.GetWitnessHash(),
              uint256{"cc42ff2a788c7114a61fa1ad8787b75ea5f6cb7b7ebd1def26fd8ba89663eab1"});
    // A sequence of 9 falls one block short of the script's 10.
    m_tx = KnownPayment(9);
    EXPECT_FALSE(Sign(provider, output));
    m_tx = KnownPayment(10);
    // The sequence is sufficient again, which leaves the amount as the cause: MAX_MONEY_AMOUNT
    // stands for an unknown one here.
    EXPECT_FALSE(Sign(provider, output, MAX_MONEY_AMOUNT));
    EXPECT_EQ(ErrorOf(0), "Missing amount");
}

TEST_F(TransactionSigning, EveryInputGetsItsOwnError)
{
    const CScript script = ScriptForRawPubKey(KnownPubKey(1));
    m_tx.vin.emplace_back(uint256{}, 5);
    m_tx.vin.emplace_back(uint256{}, 6);
    m_tx.vin.emplace_back(uint256{}, 7);
    // Input 0 can be signed, input 1 has an empty coin, input 2 has no entry and input 3 belongs
    // to a key the provider lacks. The first two failures share one message.
    const std::map<COutPoint, UnspentCoin> coins{
        {m_tx.vin[0].prevout, {CTxOut{COIN, script}, 1, false}},
        {m_tx.vin[1].prevout, {}},
        {m_tx.vin[3].prevout, {CTxOut{COIN, ScriptForRawPubKey(KnownPubKey(2))}, 1, false}},
    };
    EXPECT_FALSE(SignTransactionInputs(m_tx, ProviderWithKeys({1}), coins, SIGHASH_ALL, m_errors));
    EXPECT_EQ(m_errors.size(), 3);
    EXPECT_EQ(ErrorOf(1), "Input not found or already spent");
    EXPECT_EQ(ErrorOf(2), "Input not found or already spent");
    EXPECT_EQ(ErrorOf(3), "Unable to sign input, invalid stack size (possibly missing key)");
    // Failures at other inputs do not keep input 0 from being signed.
    EXPECT_FALSE(m_tx.vin[0].scriptSig.empty());
}

TEST_F(TransactionSigning, SingleSignsOnlyInputsWithAnOutput)
{
    m_tx.vin.emplace_back(uint256{}, 5);
    // SIGHASH_SINGLE without and with the ANYONECANPAY bit 0x80. It commits to the output with the
    // input's own index, and input 1 has no such output.
    for (const int hash_type : {0x03, 0x83}) {
        EXPECT_FALSE(Sign(ProviderWithKeys({1}), ScriptForRawPubKey(KnownPubKey(1)), COIN, hash_type));
        EXPECT_FALSE(m_tx.vin[0].scriptSig.empty());
        EXPECT_TRUE(m_tx.vin[1].scriptSig.empty());
        EXPECT_FALSE(m_errors.contains(0));
        EXPECT_TRUE(m_errors.contains(1));
    }
}

TEST_F(TransactionSigning, P2QRInputsStayEmpty)
{
    EXPECT_FALSE(Sign({}, GetScriptForP2QR(uint256{})));
    EXPECT_TRUE(m_tx.vin[0].scriptSig.empty());
    EXPECT_EQ(ErrorOf(0), "Opcode missing or not understood");
}

TEST_F(TransactionSigning, PostQuantumSignaturesOutliveTheNextSigner)
{
    const P2QRTestKey key{7};
    P2QRSpendExample spend{GetScriptForP2QR(key.Program())};
    spend.SignWith(key);
    m_tx = spend.tx;
    const CScript signed_script = m_tx.vin[0].scriptSig;
    // Key 1 has nothing to do with this coin. The call succeeds because the input is already
    // complete for the right amount.
    EXPECT_TRUE(Sign(ProviderWithKeys({1}), spend.spent[0].scriptPubKey, spend.spent[0].nValue));
    EXPECT_EQ(m_tx.vin[0].scriptSig, signed_script);
    // Somebody who does not know the amount cannot judge it.
    EXPECT_FALSE(Sign({}, spend.spent[0].scriptPubKey, MAX_MONEY_AMOUNT));
    // The signature stays in place even though it could not be checked; clearing it would destroy
    // the work of whoever holds the key.
    EXPECT_EQ(m_tx.vin[0].scriptSig, signed_script);
    EXPECT_EQ(ErrorOf(0), "The post-quantum signature cannot be verified");
}

TEST_F(TransactionSigning, MergingKeepsWhatIsThere)
{
    const CPubKey first = KnownPubKey(1);
    const CPubKey second = KnownPubKey(2);
    InputSigningData own;
    // One-byte values stand in for signatures, so that the checks below can tell from which side
    // an entry came.
    own.ecdsa_sigs[first.ComputeKeyId()] = {first, {1}};
    InputSigningData other;
    other.p2sh_script = m_multisig;
    other.ecdsa_sigs[first.ComputeKeyId()] = {first, {2}};
    other.ecdsa_sigs[second.ComputeKeyId()] = {second, {3}};
    own.Merge(other);
    EXPECT_EQ(own.p2sh_script, m_multisig);
    // Where both sides have an entry for a key, the own one wins; entries that are lacking are
    // filled in.
    EXPECT_EQ(own.ecdsa_sigs.at(first.ComputeKeyId()).second.front(), 1);
    EXPECT_EQ(own.ecdsa_sigs.at(second.ComputeKeyId()).second.front(), 3);

    InputSigningData complete;
    complete.is_complete = true;
    // Complete data replaces the partial data as a whole, including the signatures gathered so
    // far. From then on a merge changes nothing.
    own.Merge(complete);
    EXPECT_TRUE(own.is_complete && own.ecdsa_sigs.empty());
    own.Merge(other);
    EXPECT_TRUE(own.ecdsa_sigs.empty());
}

TEST_F(TransactionSigning, WitnessOutputsAreRecognisedInsideP2SH)
{
    const CScript program = ScriptForDestination(WitnessV0KeyHash{KnownPubKey(1)});
    const CScript wrapped = ScriptForDestination(ScriptHash{program});
    FlatSigningProvider provider;
    EXPECT_TRUE(IsWitnessOutputScript(provider, program));
    EXPECT_FALSE(IsWitnessOutputScript(provider, wrapped));
    AddScriptTo(provider, program);
    // The P2SH output shows a hash alone, so the answer turns from no to yes once the provider can
    // supply the program behind it.
    EXPECT_TRUE(IsWitnessOutputScript(provider, wrapped));
    EXPECT_FALSE(IsWitnessOutputScript(provider, ScriptForDestination(PKHash{KnownPubKey(1)})));
}
