/*
 * Creates single signatures and checks them with the verifying checker of the same creator, across
 * hash types, script versions, amounts and kinds of key. The ECDSA helper builds a new creator for
 * each call from the fixture's current transaction, input index, key and provider, so a test sets
 * up its case by changing those members first. Further tests look at the placeholder creators,
 * which need no key, at the checker that records accepted signatures, and at finding public keys
 * in an input's own data.
 */
#include "script/signing/signature_creator.h"

#include "script/signing/key_lookups.h"
#include "serialize/hash.h"
#include "test/unit/script/signing/known_keys.h"

#include <gtest/gtest.h>

namespace {

using Bytes = std::vector<unsigned char>;

class SignatureCreators : public testing::Test
{
protected:
    // Signs the payment's input for key 1, which has this script for its code.
    bool SignEcdsa(int32_t hash_type, SigVersion version, CAmount amount = COIN)
    {
        // True means that a signature was made and also verified, so a false result may come from
        // either half. If the creation fails, the check is not reached.
        const MutableTransactionSignatureCreator creator{m_tx, m_input, amount, hash_type};
        return creator.CreateEcdsaSignature(m_provider, m_signature, m_pubkey.ComputeKeyId(), m_script,
                                            version) &&
               creator.VerifyingChecker().CheckEcdsaSignature(m_signature, PubKeyBytes(m_pubkey), m_script,
                                                              version);
    }

    SigningContext m_context;
    CMutableTransaction m_tx = KnownPayment(0);
    uint32_t m_input = 0;
    FlatSigningProvider m_provider = ProviderWithKeys({1});
    CPubKey m_pubkey = KnownPubKey(1);
    const CScript m_script = ScriptFromParts(OP_1);
    Bytes m_signature;
};

} // namespace

TEST_F(SignatureCreators, EcdsaSignaturesEndWithTheirHashType)
{
    for (const SigVersion version : {SigVersion::BASE, SigVersion::WITNESS_V0}) {
        // Hash type 0 is a Taproot notion. ECDSA signatures turn it into SIGHASH_ALL, while 0x83
        // is appended as given.
        ASSERT_TRUE(SignEcdsa(0, version));
        EXPECT_EQ(m_signature.back(), SIGHASH_ALL);
        ASSERT_TRUE(SignEcdsa(0x83, version));
        EXPECT_EQ(m_signature.back(), 0x83);
    }
}

TEST_F(SignatureCreators, OnlyWitnessSignaturesAskForAnAmountAndACompressedKey)
{
    // One value below and one above the valid range. The legacy digest does not contain the
    // amount, so a bad one goes unnoticed there; the witness digest commits to it.
    for (const CAmount amount : {CAmount{-1}, MAX_MONEY_AMOUNT + 1}) {
        EXPECT_TRUE(SignEcdsa(1, SigVersion::BASE, amount));
        EXPECT_FALSE(SignEcdsa(1, SigVersion::WITNESS_V0, amount));
    }
    const CKey uncompressed = KnownKey(1, false);
    m_pubkey = uncompressed.ComputePubKey();
    // A key id hashes the serialised key, so the uncompressed form has another id than the
    // compressed one and needs an entry of its own.
    m_provider.key_map[m_pubkey.ComputeKeyId()] = uncompressed;
    EXPECT_TRUE(SignEcdsa(1, SigVersion::BASE));
    EXPECT_FALSE(SignEcdsa(1, SigVersion::WITNESS_V0));
}

// The digest of such a signature is the same for every transaction.
TEST_F(SignatureCreators, SingleWithoutAnOutputIsNotSigned)
{
    m_tx.vin.push_back(m_tx.vin.front());
    // There are now two inputs but no output with index 1 for SIGHASH_SINGLE to commit to.
    m_input = 1;
    for (const int32_t single : {0x03, 0x83}) {
        EXPECT_FALSE(SignEcdsa(single, SigVersion::BASE));
        // The witness digest puts zeros in place of the missing output and still commits to the
        // outpoint being spent, so the signature stays bound to this input.
        EXPECT_TRUE(SignEcdsa(single, SigVersion::WITNESS_V0));
    }
}

TEST_F(SignatureCreators, SchnorrSignaturesNeedTheSpentOutputs)
{
    // The x coordinate alone does not tell which of two keys it was: this one's y is odd.
    const CKey odd = KnownKey(6);
    m_pubkey = odd.ComputePubKey();
    ASSERT_EQ(m_pubkey[0], 0x03);
    // Stored under the id of the full key with its 0x03 prefix, while the signing call below gets
    // the x coordinate alone. The lookup therefore has to try both parities.
    m_provider.key_map[m_pubkey.ComputeKeyId()] = odd;
    const XOnlyKey key{m_pubkey};

    PrecomputedTxData txdata;
    txdata.Init(m_tx, {CTxOut{COIN, m_script}}, true);
    // A Schnorr signature has 64 bytes with the default hash type; another type is appended as a
    // 65th.
    for (const auto& [hash_type, size] : {std::pair{0, 64}, {0x83, 65}}) {
        // Without the precomputed data the creator does not know the spent outputs, and it refuses
        // rather than sign an incomplete digest.
        const MutableTransactionSignatureCreator without{m_tx, 0, COIN, hash_type};
        EXPECT_FALSE(without.CreateSchnorrSignature(m_provider, m_signature, key, nullptr, nullptr,
                                                    SigVersion::TAPROOT));
        const MutableTransactionSignatureCreator creator{m_tx, 0, COIN, &txdata, hash_type};
        ASSERT_TRUE(creator.CreateSchnorrSignature(m_provider, m_signature, key, nullptr, nullptr,
                                                   SigVersion::TAPROOT));
        EXPECT_EQ(m_signature.size(), size);
        ScriptExecData execution;
        // The digest covers whether there is an annex, so the checker needs to be told that this
        // question is settled.
        execution.m_annex_init = true;
        EXPECT_TRUE(creator.VerifyingChecker().CheckSchnorrSignature(m_signature, key, SigVersion::TAPROOT,
                                                                     execution));
        // A tapscript signature also commits to the hash of its leaf, and none is passed here.
        EXPECT_FALSE(creator.CreateSchnorrSignature(m_provider, m_signature, key, nullptr, nullptr,
                                                    SigVersion::TAPSCRIPT));
    }
}

TEST_F(SignatureCreators, PlaceholdersHaveTheSizeOfRealSignatures)
{
    const std::string zeros(60, '0');
    ASSERT_TRUE(g_placeholder_creator.CreateEcdsaSignature(NULL_SIGNING_PROVIDER, m_signature, {}, m_script,
                                                           SigVersion::BASE));
    // Two numbers of 1 + 30 + 1 = 32 bytes with 4 + 2 bytes of DER framing and a hash type byte
    // make 71 in total.
    EXPECT_EQ(BytesToHex(m_signature), "3044022001" + zeros + "00022001" + zeros + "0001");
    g_placeholder_creator_max.CreateEcdsaSignature(NULL_SIGNING_PROVIDER, m_signature, {}, m_script,
                                                   SigVersion::BASE);
    // One byte more than above, the size when r has its top bit set and needs a leading zero.
    EXPECT_EQ(m_signature.size(), 72);

    const BaseSignatureChecker& checker = g_placeholder_creator.VerifyingChecker();
    // The placeholder checker accepts a signature that is not empty, without looking at key or
    // script.
    EXPECT_TRUE(checker.CheckEcdsaSignature(m_signature, {}, m_script, SigVersion::BASE));
    EXPECT_FALSE(checker.CheckEcdsaSignature({}, {}, m_script, SigVersion::BASE));
}

TEST_F(SignatureCreators, TheFirstAcceptedSignatureOfAKeyIsRecorded)
{
    InputSigningData data;
    const SignatureExtractorChecker extractor{g_placeholder_creator.VerifyingChecker(), data};
    const Bytes key = PubKeyBytes(m_pubkey);
    // Both values pass the placeholder checker, so it is the recording that must decide between
    // them. The later one must not overwrite the earlier.
    for (const unsigned char signature : {1, 2})
        EXPECT_TRUE(extractor.CheckEcdsaSignature({signature}, key, m_script, SigVersion::BASE));
    ASSERT_EQ(data.ecdsa_sigs.size(), 1);
    EXPECT_EQ(data.ecdsa_sigs.at(m_pubkey.ComputeKeyId()).second, Bytes{1});
}

TEST_F(SignatureCreators, KeysOfTheInputsOwnDataAreFound)
{
    const CPubKey pubkey = KnownPubKey(2);
    const CKeyID id = pubkey.ComputeKeyId();
    // The hash of the 32-byte x coordinate, which differs from the id of the 33-byte key.
    const CKeyID x_only_id{Hash160(XOnlyKey{pubkey})};
    InputSigningData data;
    CPubKey found;
    EXPECT_FALSE(LookupPubKeyForSigning(NULL_SIGNING_PROVIDER, data, id, found));
    data.key_origins[id] = {pubkey, {}};
    EXPECT_TRUE(LookupPubKeyForSigning(NULL_SIGNING_PROVIDER, data, id, found));
    EXPECT_EQ(found, pubkey);

    data.taproot_keys_by_id[x_only_id] = XOnlyKey{pubkey};
    EXPECT_TRUE(LookupPubKeyForSigning(NULL_SIGNING_PROVIDER, data, x_only_id, found));
    // Compared by x coordinate, since the stored Taproot key does not tell which parity the full
    // key had.
    EXPECT_EQ(XOnlyKey{found}, XOnlyKey{pubkey});
}
