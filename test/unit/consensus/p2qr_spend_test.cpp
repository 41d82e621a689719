/*
 * Signs example spends and passes them to the verifiers for native, P2SH-carried and time-locked
 * outputs, comparing the exact error text. A spend is built around its coin, signed, and given its
 * pushes; Check then freezes it, builds the midstate and calls the verifier. The digest leaves out
 * the input script, which is why the pushes can be set after signing. The midstate, however, is
 * bound to the finished transaction and has to be built last. Later tests cover vaults, legacy
 * policies, push limits and the exceptions thrown to signers.
 */
#include "consensus/p2qr_spend.h"

#include "serialize/streams.h"
#include "test/unit/consensus/p2qr_example.h"
#include "util/hex.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>

namespace {

// The key is generated at the first call and then shared by the tests, which must not change it.
const P2QRTestKey& OneKey()
{
    static const P2QRTestKey key{0};
    return key;
}

using Verifier = decltype(&VerifyP2QRSpend);

// Empty for a valid spend.
std::string Check(Verifier verify, const P2QRSpendExample& spend, bool extended_limit = true)
{
    // The midstate has to come from this same transaction, input script included, or the verifier
    // refuses it.
    const CTransaction tx{spend.tx};
    // Starts with text so that a verifier which succeeds without clearing the string fails the
    // comparison below.
    std::string error{"old text"};
    const bool valid = verify(tx, 0, spend.spent[0], spend.spent, BuildSighashMidstate(tx, spend.spent),
                              error, extended_limit);
    EXPECT_EQ(valid, error.empty());
    return error;
}

P2QRSpendExample SignedSpend()
{
    P2QRSpendExample spend{GetScriptForP2QR(OneKey().Program())};
    spend.SignWith(OneKey());
    return spend;
}

} // namespace

TEST(P2QRSpend, SignatureHashMatchesTheDefinition)
{
    // A version 2 transaction with an empty input script. Its output pays 99,990,000 (f0b9f505,
    // low byte first) to a P2SH script of 23 bytes, out of a coin of 100,000,000.
    const Bytes bytes{ParseHexBytes("020000000111111111111111111111111111111111111111111111111111111111111111"
                                    "110000000000ffffffff01f0b9f505000000"
                                    "0017a91422222222222222222222222222222222222222228700000000")};
    CMutableTransaction parsed;
    SpanReader{bytes} >> WithParams(WITH_WITNESS, parsed);
    const CTransaction tx{parsed};
    const std::vector<CTxOut> spent{{100'000'000, GetScriptForP2QR(OneKey().Program())}};
    // A fixed digest is needed here: in the other tests signer and verifier share the hashing
    // code, so both would follow a change of its format and still agree.
    EXPECT_EQ(BytesToHex(SignatureHash(tx, 0, spent[0], spent, BuildSighashMidstate(tx, spent))),
              "9d81f3c8871aaa598a0daf8699e2c49b37b612fb7cfef96c0a1685a1b909d99b");
}

TEST(P2QRSpend, EveryKindOfOutputIsSpentByItsKey)
{
    const uint256 program{OneKey().Program()};
    P2QRSpendExample native{GetScriptForP2QR(program)};
    native.SignWith(OneKey());
    // The signature takes 4,627 bytes and the key 2,592, each behind OP_PUSHDATA2 and two length
    // bytes: 4,630 + 2,595 = 7,225.
    EXPECT_EQ(native.tx.vin[0].scriptSig.size(), 7'225);
    EXPECT_EQ(Check(VerifyP2QRSpend, native), "");

    // The coin shows just a script hash, so the spend has to push the P2QR script itself as a
    // third item.
    P2QRSpendExample carried{GetScriptForP2SHCarriedP2QR(program)};
    const CScript redeem_script{GetScriptForP2QR(program)};
    carried.SetPushes(
        {carried.Sign(OneKey()), OneKey().public_key, Bytes(redeem_script.begin(), redeem_script.end())});
    // The redeem script adds 34 bytes and one length byte to the 7,225 of a native spend.
    EXPECT_EQ(carried.tx.vin[0].scriptSig.size(), 7'260);
    EXPECT_TRUE(IsP2SHCarriedP2QRSpend(carried.spent[0].scriptPubKey, carried.tx.vin[0].scriptSig, false));
    EXPECT_EQ(Check(VerifyP2SHCarriedP2QRSpend, carried), "");

    // The lock itself, here with an unknown version, is judged elsewhere.
    P2QRSpendExample locked{
        GetScriptForP2QRTimeLock(program, {.version = 2, .lock_type = 0, .lock_value = 9})};
    locked.SignWith(OneKey());
    EXPECT_EQ(Check(VerifyP2QRTimeLockSpend, locked), "");
    // The signature is good, but each verifier accepts its own kind of output alone.
    EXPECT_EQ(Check(VerifyP2QRSpend, locked), "QUORVANE_P2QR validation called for non-P2QR output");

    for (const auto& spend : {native, carried, locked}) {
        EXPECT_EQ(
            CountP2QRInputSignatureChecks(spend.tx.vin[0].scriptSig, spend.spent[0].scriptPubKey, false), 1);
    }
}

TEST(P2QRSpend, AChangedSpendIsRefused)
{
    const std::string failed{"QUORVANE_P2QR ML-DSA-87 signature verification failed"};
    P2QRSpendExample spend{SignedSpend()};
    // Bytes 0 to 2 are the push opcode and its length, so byte 100 lies within the signature. The
    // script still parses and the failure comes from the verification itself.
    spend.tx.vin[0].scriptSig[100] ^= 1;
    EXPECT_EQ(Check(VerifyP2QRSpend, spend), failed);

    spend = SignedSpend();
    spend.tx.vout[0].nValue -= 1;
    EXPECT_EQ(Check(VerifyP2QRSpend, spend), failed);

    spend = SignedSpend();
    // The amount of the coin is not part of the transaction, yet the signature covers it. Check
    // builds the midstate from the changed coin, so nothing but the signature can object.
    spend.spent[0].nValue += 1;
    EXPECT_EQ(Check(VerifyP2QRSpend, spend), failed);

    spend = SignedSpend();
    spend.tx.vin[0].scriptWitness.stack = {{1}};
    EXPECT_EQ(Check(VerifyP2QRSpend, spend), "QUORVANE_P2QR spends must not contain witness data");
    // The spent output is no time lock either, so this text shows that the witness is looked at
    // before the kind of output.
    EXPECT_EQ(Check(VerifyP2QRTimeLockSpend, spend),
              "QUORVANE_P2QR_TIMELOCK spends must not contain witness data");
}

TEST(P2QRSpend, MalformedScriptsAreNamed)
{
    // Both fillers have the right size but no meaning, which lets a case pass the size checks and
    // stop at the next one.
    const Bytes signature(MLDSA87_SIGNATURE_SIZE, 1);
    const Bytes other_key(MLDSA87_PUBLIC_KEY_SIZE, 1);
    // Anything but two pushes is read as multisig here, hence the complaint about a small stack
    // for three. With key and signature exchanged both sizes are wrong, and the signature is named
    // first. In the last case the key is compared with the program before any signature is
    // verified.
    struct {
        std::vector<Bytes> pushes;
        const char* error;
    } const cases[]{
        {{}, "QUORVANE_P2QR scriptSig push format invalid: p2qr-script-empty"},
        {{signature, other_key, {1}}, "QUORVANE_P2QR multisig spend invalid: p2qr-multisig-stack-too-small"},
        {{other_key, signature}, "QUORVANE_P2QR signature has invalid size"},
        {{signature, signature}, "QUORVANE_P2QR public key has invalid size"},
        {{signature, other_key}, "QUORVANE_P2QR public key does not match committed program"},
    };
    P2QRSpendExample spend{GetScriptForP2QR(OneKey().Program())};
    for (const auto& test : cases) {
        spend.SetPushes(test.pushes);
        EXPECT_EQ(Check(VerifyP2QRSpend, spend), test.error);
    }
}

TEST(P2QRSpend, TheRedeemScriptMustBelongToTheOutput)
{
    P2QRSpendExample spend{GetScriptForP2SHCarriedP2QR(OneKey().Program())};
    // A well-formed P2QR script for another program: it passes the check of its form and fails at
    // the hash in the output.
    const CScript other_script{GetScriptForP2QR(uint256{})};
    struct {
        Bytes last_push;
        const char* error;
    } const cases[]{
        {OneKey().public_key, "QUORVANE_P2QR P2SH redeem script is not a P2QR redeem script"},
        {Bytes(other_script.begin(), other_script.end()),
         "QUORVANE_P2QR P2SH redeem script hash does not match prevout"},
    };
    for (const auto& test : cases) {
        // The signature and the key are right in both cases, which leaves the last push as the one
        // fault.
        spend.SetPushes({spend.Sign(OneKey()), OneKey().public_key, test.last_push});
        const CScript& script_sig = spend.tx.vin[0].scriptSig;
        EXPECT_EQ(Check(VerifyP2SHCarriedP2QRSpend, spend), test.error);
        EXPECT_FALSE(IsP2SHCarriedP2QRSpend(spend.spent[0].scriptPubKey, script_sig, true));
        // An input whose redeem script does not fit is charged for no signature checks.
        EXPECT_EQ(CountP2QRInputSignatureChecks(script_sig, spend.spent[0].scriptPubKey, true), 0);
    }
}

TEST(P2QRSpend, VaultsNeedTheirSigners)
{
    const TwoOfThree vault;
    P2QRSpendExample spend{GetScriptForP2QR(vault.Program())};
    std::vector<Bytes> pushes{vault.Pushes(spend)};
    spend.SetPushes(pushes);
    EXPECT_EQ(Check(VerifyP2QRSpend, spend), "");
    // The count follows the two signatures that are pushed, not the three keys of the policy.
    EXPECT_EQ(CountP2QRInputSignatureChecks(spend.tx.vin[0].scriptSig, spend.spent[0].scriptPubKey, true), 2);

    // Signatures pair with keys by position, so two good signatures in the wrong order both fail.
    std::swap(pushes[0], pushes[1]);
    spend.SetPushes(pushes);
    EXPECT_EQ(Check(VerifyP2QRSpend, spend),
              "QUORVANE_P2QR multisig ML-DSA-87 signature verification failed");

    // The coin commits to one signer of three, while the pushes state two of three. The signatures
    // are made for this coin, but the program computed from the pushes differs.
    P2QRSpendExample other{GetScriptForP2QR(ComputeP2QRSignerPolicyProgram(1, vault.programs))};
    other.SetPushes(vault.Pushes(other));
    EXPECT_EQ(Check(VerifyP2QRSpend, other),
              "QUORVANE_P2QR multisig signer address policy does not match committed program");
}

TEST(P2QRSpend, LegacyPoliciesRevealAllKeys)
{
    std::vector<P2QRTestKey> keys{P2QRTestKey{1}, P2QRTestKey{2}};
    // Legacy policies are ordered by the public keys themselves, not by their programs as in
    // TwoOfThree.
    std::sort(keys.begin(), keys.end(),
              [](const auto& a, const auto& b) { return a.public_key < b.public_key; });
    const std::vector<Bytes> public_keys{keys[0].public_key, keys[1].public_key};
    P2QRSpendExample spend{GetScriptForP2QR(ComputeP2QRLegacyMultisigProgram(1, public_keys))};
    // The pushes are the signature, the signer's index, both keys, then required and total. Index
    // 1 points at the key that signed.
    spend.SetPushes({spend.Sign(keys[1]), {1}, public_keys[0], public_keys[1], {1}, {2}});
    EXPECT_EQ(Check(VerifyP2QRSpend, spend), "");
    // Index 0 names the other key, so the same signer's signature is checked against the wrong
    // one.
    spend.SetPushes({spend.Sign(keys[1]), {0}, public_keys[0], public_keys[1], {1}, {2}});
    EXPECT_EQ(Check(VerifyP2QRSpend, spend),
              "QUORVANE_P2QR legacy multisig ML-DSA-87 signature verification failed");
}

TEST(P2QRSpend, TheLargestPoliciesNeedTheExtendedLimit)
{
    P2QRSpendExample spend{GetScriptForP2QR(OneKey().Program())};
    const std::string too_many{"QUORVANE_P2QR scriptSig push format invalid: p2qr-script-too-many-pushes"};
    // With 1,024 signers of 1,024 keys, a legacy spend has a signature, an index and a key for
    // each: 3 * 1,024 + 2 = 3,074 pushes. This is one more.
    spend.SetPushes(std::vector<Bytes>(3'075, {1}));
    EXPECT_EQ(Check(VerifyP2QRSpend, spend, false), too_many);
    // The spend is still no valid one; the comparison just shows that the number of pushes is no
    // longer the reason.
    EXPECT_NE(Check(VerifyP2QRSpend, spend, true), too_many);
    // The newer form adds a program for each key, which gives 4 * 1,024 + 2 = 4,098 pushes at
    // most. One more is too many even with the extended limit.
    spend.SetPushes(std::vector<Bytes>(4'099, {1}));
    EXPECT_EQ(Check(VerifyP2QRSpend, spend, true), too_many);
}

TEST(P2QRSpend, MidstatesBelongToOneTransaction)
{
    const P2QRSpendExample spend{SignedSpend()};
    CMutableTransaction unsigned_tx{spend.tx};
    // Emptying the input script leaves the signed digest as it was but makes another transaction,
    // and the midstate is bound to that one.
    unsigned_tx.vin[0].scriptSig.clear();
    const auto midstate = BuildSighashMidstate(CTransaction{unsigned_tx}, spend.spent);
    const CTransaction tx{spend.tx};
    std::string error;
    EXPECT_FALSE(VerifyP2QRSpend(tx, 0, spend.spent[0], spend.spent, midstate, error, true));
    EXPECT_EQ(error, "QUORVANE_P2QR sighash midstate is missing or not bound to this transaction");
}

TEST(P2QRSpend, SignersAreToldWhatDoesNotFit)
{
    const P2QRSpendExample spend{SignedSpend()};
    const CTransaction tx{spend.tx};
    const auto midstate = BuildSighashMidstate(tx, spend.spent);
    // Returns an empty text if nothing is thrown. An exception of another type is not caught and
    // fails the test.
    const auto message_of = [](const auto& call) -> std::string {
        try {
            call();
            return "";
        } catch (const std::invalid_argument& error) {
            return error.what();
        }
    };
    // The empty list of outputs is wrong as well, so this also shows that the index is checked
    // first.
    EXPECT_EQ(message_of([&] { SignatureHash(tx, 1, spend.spent[0], {}, midstate); }),
              "QUORVANE_P2QR SignatureHash: input_index out of range");
    EXPECT_EQ(message_of([&] { SignatureHash(tx, 0, spend.spent[0], {}, midstate); }),
              "QUORVANE_P2QR SignatureHash: spent_outputs must be vin-aligned");
    EXPECT_EQ(message_of([&] { SignatureHashTimeLock(tx, 0, spend.spent[0], spend.spent, midstate); }),
              "QUORVANE_P2QR SignatureHashTimeLock: spent_output is not a P2QR time-lock output");
    EXPECT_EQ(message_of([&] { SignatureHashP2SHWrapped(tx, 0, spend.spent[0], spend.spent, midstate); }),
              "QUORVANE_P2QR SignatureHashP2SHWrapped: spent_output is not a P2SH output");
    EXPECT_EQ(message_of([&] { SignatureHash(tx, 0, spend.spent[0], spend.spent, {}); }),
              "QUORVANE_P2QR SignatureHash: midstate is missing or not bound to this transaction");
    EXPECT_EQ(message_of([&] { BuildSighashMidstate(tx, {}); }),
              "QUORVANE_P2QR BuildSighashMidstate: spent_outputs must be vin-aligned");
}
