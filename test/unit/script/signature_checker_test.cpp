/*
 * Runs the signature checkers against a one-input transaction, covering lock times, relative
 * locks, multisig order, the form of Schnorr signatures, caching and unknown amounts. Where a
 * valid signature is needed, the test computes the digest itself, signs it with a fixed key and
 * hands the result to a checker or to VerifyInputScript(). What goes into that digest must match
 * what the checker uses, or even a well-made signature is refused.
 */
#include "script/signature_checker.h"

#include "keys/private_key.h"
#include "script/input_verification.h"
#include "script/signature_cache.h"
#include "script/templates.h"

#include <gtest/gtest.h>

#include <vector>

namespace {

using Bytes = std::vector<unsigned char>;

CMutableTransaction SpendingTransaction()
{
    CMutableTransaction tx;
    tx.vin.emplace_back(uint256{Bytes(32, 0x11)}, 0);
    tx.vout.emplace_back(1'000, CScript{} << OP_1);
    return tx;
}

// Repeats the byte 32 times, so a number gives the same key on every call. 0 and 255 are out of
// range: a secret must be above zero and below the group order.
CKey TestKey(unsigned char number)
{
    CKey key;
    key.Set(Bytes(32, number), true);
    return key;
}

class SignatureCheckerTest : public testing::Test
{
    SigningContext m_context;
};

} // namespace

TEST_F(SignatureCheckerTest, LockTimesMustBeReached)
{
    // Values below 500,000,000 are heights and the rest are times, so 499,999,999 is not met by
    // 500,000,000 although that number is larger. The last case reaches its height but fails,
    // because a final sequence switches the transaction's lock time off.
    struct {
        int64_t wanted;
        uint32_t lock_time;
        uint32_t sequence;
        bool met;
    } const cases[]{
        {100, 100, 0, true},
        {101, 100, 0, false},
        {499'999'999, 500'000'000, 0, false}, // a height is no time
        {500'000'000, 500'000'000, 0, true},
        {100, 100, CTxIn::SEQUENCE_FINAL, false},
    };
    for (const auto& test : cases) {
        CMutableTransaction tx{SpendingTransaction()};
        tx.nLockTime = test.lock_time;
        tx.vin[0].nSequence = test.sequence;
        const MutableTransactionSignatureChecker checker{&tx, 0, 0, MissingDataBehavior::FAIL};
        EXPECT_EQ(checker.CheckLockTime(CScriptNumber{test.wanted}), test.met) << test.wanted;
    }
}

TEST_F(SignatureCheckerTest, RelativeLocksMustBeReached)
{
    // Bit 0x00400000 marks time in units of 512 seconds; otherwise blocks are counted. So
    // 0x00400011 wants 17 units and gets 16, and 10 blocks are not met by 10 units. A version
    // below 2, or bit 0x80000000 in the sequence, turns relative locks off, so even a wanted 0
    // fails.
    struct {
        int64_t wanted;
        uint32_t version;
        uint32_t sequence;
        bool met;
    } const cases[]{
        {10, 2, 10, true},
        {10, 1, 10, false},
        {0x00400011, 2, 0x00400010, false},
        {0x00400010, 2, 0x00400010, true},
        {10, 2, 0x0040000A, false},
        {0, 2, 0x8000000A, false},
    };
    for (const auto& test : cases) {
        CMutableTransaction tx{SpendingTransaction()};
        tx.version = test.version;
        tx.vin[0].nSequence = test.sequence;
        const MutableTransactionSignatureChecker checker{&tx, 0, 0, MissingDataBehavior::FAIL};
        EXPECT_EQ(checker.CheckSequence(CScriptNumber{test.wanted}), test.met) << test.wanted;
    }
}

TEST_F(SignatureCheckerTest, MultisigAcceptsSignaturesInKeyOrder)
{
    const CMutableTransaction tx{SpendingTransaction()};
    const std::vector<CPubKey> keys{TestKey(1).ComputePubKey(), TestKey(2).ComputePubKey(),
                                    TestKey(3).ComputePubKey()};
    const CScript script{MultisigScript(2, keys)};
    const auto sign = [&](unsigned char signer) {
        Bytes signature;
        EXPECT_TRUE(TestKey(signer).SignEcdsa(
            ComputeScriptSighash(script, tx, 0, SIGHASH_ALL, 0, SigVersion::BASE), signature));
        // The hash type follows the DER bytes as one more byte, which tells the checker what the
        // digest covered.
        signature.push_back(SIGHASH_ALL);
        return signature;
    };
    const auto verify = [&](unsigned char first, unsigned char second) {
        ScriptError_t error;
        // OP_0 is the extra element that CHECKMULTISIG takes off the stack. NULL_FAIL is left out
        // of the flags because a failed non-empty signature would then give its own error instead
        // of the plain false result expected below.
        VerifyInputScript(ScriptFromParts(OP_0, sign(first), sign(second)), script, nullptr,
                          STANDARD_SCRIPT_VERIFY_FLAGS & ~SCRIPT_VERIFY_NULL_FAIL,
                          MutableTransactionSignatureChecker{&tx, 0, 0, MissingDataBehavior::FAIL}, &error);
        return error;
    };
    EXPECT_EQ(verify(1, 2), SCRIPT_ERROR_NONE);
    EXPECT_EQ(verify(1, 3), SCRIPT_ERROR_NONE);
    // Keys and signatures are walked through once in the same direction, so a key that was used or
    // passed over is gone. Key 2 can be skipped for 1 and 3, but 2 before 1 finds no match, and 1
    // cannot count twice.
    EXPECT_EQ(verify(2, 1), SCRIPT_ERROR_FALSE_RESULT);
    EXPECT_EQ(verify(1, 1), SCRIPT_ERROR_FALSE_RESULT);
}

TEST_F(SignatureCheckerTest, SchnorrSignaturesHaveOneForm)
{
    const CMutableTransaction tx{SpendingTransaction()};
    const CKey key{TestKey(7)};
    const XOnlyKey public_key{key.ComputePubKey()};
    PrecomputedTxData data;
    data.Init(tx, {CTxOut{5, ScriptFromParts(OP_1, public_key)}}, true);
    const MutableTransactionSignatureChecker checker{&tx, 0, 5, data, MissingDataBehavior::FAIL};

    ScriptExecData execution;
    execution.m_annex_init = true;
    uint256 digest;
    ASSERT_TRUE(ComputeTaprootSighash(digest, execution, tx, 0, SIGHASH_DEFAULT, SigVersion::TAPROOT, data,
                                      MissingDataBehavior::FAIL));
    Bytes signature(64);
    // With nullptr the key signs untweaked, which fits an output that holds the public key itself.
    ASSERT_TRUE(key.SignSchnorrTaproot(digest, signature, nullptr, uint256{}));
    const auto check = [&](const Bytes& given) {
        ScriptError_t error = SCRIPT_ERROR_NONE;
        checker.CheckSchnorrSignature(given, public_key, SigVersion::TAPROOT, execution, &error);
        return error;
    };
    EXPECT_EQ(check(signature), SCRIPT_ERROR_NONE);
    Bytes changed{signature};
    // Byte 40 lies in the second half, so the size stays right and the verification itself must
    // fail.
    changed[40] ^= 1;
    EXPECT_EQ(check(changed), SCRIPT_ERROR_SCHNORR_SIG_INVALID);
    Bytes with_default{signature};
    // The default type is expressed by leaving the byte out; accepting a written 00 would give one
    // signature two encodings.
    with_default.push_back(SIGHASH_DEFAULT);
    EXPECT_EQ(check(with_default), SCRIPT_ERROR_SCHNORR_HASHTYPE);
    EXPECT_EQ(check(Bytes(signature.begin(), signature.end() - 1)), SCRIPT_ERROR_SCHNORR_SIG_SIZE);
}

TEST_F(SignatureCheckerTest, TheCacheRemembersValidSignaturesAlone)
{
    const CTransaction tx{SpendingTransaction()};
    const CKey key{TestKey(9)};
    const CScript script{ScriptForRawPubKey(key.ComputePubKey())};
    Bytes signature;
    ASSERT_TRUE(
        key.SignEcdsa(ComputeScriptSighash(script, tx, 0, SIGHASH_ALL, 0, SigVersion::BASE), signature));
    signature.push_back(SIGHASH_ALL);

    SignatureCache cache{1 << 20};
    const PrecomputedTxData data;
    const uint256 digest{ComputeScriptSighash(script, tx, 0, SIGHASH_ALL, 0, SigVersion::BASE)};
    uint256 entry;
    // The entry is made from the signature without its hash type byte, matching what the checker
    // stores.
    cache.ComputeEcdsaEntry(entry, digest, {signature.begin(), signature.end() - 1}, key.ComputePubKey());
    const auto check = [&](bool store, const CKey& signer) {
        return CachingTransactionSignatureChecker{&tx, 0, 0, store, cache, data}.CheckEcdsaSignature(
            signature, PubKeyBytes(signer.ComputePubKey()), script, SigVersion::BASE);
    };
    // The check without storing has to come first, as the storing one leaves the entry in the
    // cache.
    EXPECT_TRUE(check(false, key));
    EXPECT_FALSE(cache.Get(entry, false));
    EXPECT_TRUE(check(true, key));
    EXPECT_TRUE(cache.Get(entry, false));

    EXPECT_FALSE(check(true, TestKey(10)));
    // An entry depends on the key, so the one for the wrong key has to be computed anew.
    cache.ComputeEcdsaEntry(entry, digest, {signature.begin(), signature.end() - 1},
                            TestKey(10).ComputePubKey());
    EXPECT_FALSE(cache.Get(entry, false));
}

TEST_F(SignatureCheckerTest, UnknownAmountsFailWitnessSignatures)
{
    const CTransaction tx{SpendingTransaction()};
    // Here -1 stands for an unknown amount, and a v0 digest covers the amount.
    const TransactionSignatureChecker checker{&tx, 0, -1, MissingDataBehavior::FAIL};
    EXPECT_FALSE(checker.CheckEcdsaSignature(Bytes(71, 1), PubKeyBytes(TestKey(1).ComputePubKey()), CScript{},
                                             SigVersion::WITNESS_V0));
}
