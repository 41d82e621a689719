/*
 * Checks what the analysis of a PSBT reports: the next role, the missing signatures or scripts,
 * the estimated size, the fee and the error for a payment that cannot be valid. The PSBTs come
 * from base64 texts or from PaymentOf, whose result the tests then bend into the state they need
 * before a single call of PsbtAnalyze. Tests that derive keys hold a SigningContext from their
 * first line to their last.
 */
#include "psbt/psbt_analysis.h"

#include "address/destination.h"
#include "psbt/psbt_signing.h"
#include "psbt_from_text.h"
#include "test/unit/script/signing/known_keys.h"

#include <gtest/gtest.h>

namespace {

// Each input claims to spend the same amount and script, so the total is amount times inputs.
// Added inputs use a zero hash with their position as index, which keeps their outpoints distinct.
Psbt PaymentOf(CAmount amount, const CScript& script, size_t inputs = 1)
{
    CMutableTransaction tx = KnownPayment(0);
    while (tx.vin.size() < inputs) tx.vin.emplace_back(uint256{}, static_cast<uint32_t>(tx.vin.size()));
    Psbt psbt{tx};
    for (PsbtInput& input : psbt.inputs) input.witness_utxo = CTxOut{amount, script};
    return psbt;
}

} // namespace

TEST(PsbtAnalysis, AnInputThatLacksOnlySignaturesHasASize)
{
    const SigningContext context;
    const PsbtAnalysis analysis =
        PsbtAnalyze(FromBase64("cHNidP8BAFMCAAAAARERERERERERERERERERERERERERERERERERERERERERAAAAAAD9////"
                               "AYBKXQUAAAAAF6kUIiIiIiIiIiIiIiIiIiIi"
                               "IiIiIiKHAAAAAAABAR8A4fUFAAAAABYAFHUedugZkZbUVJQcRdGzoyPxQzvWIgYCeb5mfvncu6xVo"
                               "GKVzocLBwKb/NstzijZWfKBWxb4F5gE"
                               "002zPwAA"));
    ASSERT_EQ(analysis.inputs.size(), 1);
    EXPECT_TRUE(analysis.inputs[0].has_utxo);
    EXPECT_FALSE(analysis.inputs[0].is_final);
    EXPECT_EQ(analysis.inputs[0].next, PSBTRole::SIGNER);
    EXPECT_EQ(analysis.inputs[0].absent_sigs, std::vector{KnownPubKey(1).ComputeKeyId()});
    EXPECT_EQ(analysis.estimated_vsize, 111);
    // 10,000,000 * 1000 / 111 is 90,090,090.09, and the fraction is dropped.
    EXPECT_EQ(analysis.estimated_feerate->FeePerKvB(), 90'090'090);
    EXPECT_EQ(analysis.fee, 10'000'000);
    EXPECT_EQ(PsbtRoleText(analysis.next), "signer");
}

TEST(PsbtAnalysis, ACompleteTaprootPaymentHasASize)
{
    const SigningContext context;
    Psbt psbt = PaymentOf(COIN, ScriptForDestination(WitnessV1Taproot{XOnlyKey{KnownPubKey(1)}}));
    const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);
    // Both passes work on the same PSBT. The first leaves a signature in the record, which still
    // needs a finalizer; the second turns it into the final witness. The size must be the same for
    // both.
    for (const bool finalize : {false, true}) {
        ASSERT_TRUE(
            PsbtSignInput(ProviderWithKeys({1}), psbt, 0, &txdata, SIGHASH_DEFAULT, nullptr, finalize));
        const PsbtAnalysis analysis = PsbtAnalyze(psbt);
        EXPECT_EQ(analysis.next, finalize ? PSBTRole::EXTRACTOR : PSBTRole::FINALIZER);
        // 83 bytes at full weight, and a witness of 68.
        EXPECT_EQ(analysis.estimated_vsize, 100);
    }
}

TEST(PsbtAnalysis, AnEmptyPreimageIsNone)
{
    const PsbtAnalysis analysis =
        PsbtAnalyze(FromBase64("cHNidP8BAFMCAAAAARERERERERERERERERERERERERERERERERERERERERERAAAAAAD9////"
                               "AYBKXQUAAAAAF6kUIiIiIiIiIiIiIiIiIiIi"
                               "IiIiIiKHAAAAAAABASsA4fUFAAAAACIAIF6SzIB+hEtgClQbGMfNpAh8R1QZ2o/"
                               "AeSAQpmg3TpKFAQVKIQJ5vmZ++dy7rFWgYpXOhwsHApv8"
                               "2y3OKNlZ8oFbFvgXmK2CASCIqCBLsG+"
                               "OTjp3FdIB1XPQqkI3YuVdq9YaLAInj6VsxtKU4IchC0uwb45OOncV0gHVc9CqQjdi5V2r1hosAieP"
                               "pWzG0pTgAAAA"));
    // The fee follows from the amounts alone. A size needs an input that could be completed, and a
    // preimage record without content does not help with that.
    EXPECT_EQ(analysis.fee, 10'000'000);
    EXPECT_FALSE(analysis.estimated_vsize);
}

TEST(PsbtAnalysis, WithoutInputsTheOutputsAreTheFee)
{
    CMutableTransaction tx;
    tx.vout.emplace_back(MAX_MONEY_AMOUNT, KnownPayment(0).vout[0].scriptPubKey);
    const PsbtAnalysis analysis = PsbtAnalyze(Psbt{tx});
    // With no input waiting for anything, the PSBT counts as ready for extraction.
    EXPECT_EQ(analysis.next, PSBTRole::EXTRACTOR);
    // The fee is inputs minus outputs, here zero minus the limit, and is reported as negative
    // instead of as an error.
    EXPECT_EQ(analysis.fee, -MAX_MONEY_AMOUNT);
    // The rate shows that fee times 1000 does not fit in 64 bits: a transaction with one output
    // has at least 19 bytes, and 550,000,000,000,000,000 * 19 already exceeds the range of about
    // 9.2 * 10^18.
    EXPECT_EQ(analysis.estimated_feerate->FeePerKvB(), -550'000'000'000'000'000);
}

TEST(PsbtAnalysis, AnUnknownOutputLeavesTheFeeOpen)
{
    const CScript hidden = ScriptFromParts(OP_1);
    CMutableTransaction previous;
    previous.vout.emplace_back(COIN, ScriptForDestination(ScriptHash{hidden}));
    Psbt psbt = PaymentOf(COIN, hidden, 2);
    // The outpoint has to name the hash of the attached transaction, so it is set after the output
    // of that transaction is in place.
    psbt.tx->vin[0].prevout.hash = previous.GetHash();
    psbt.inputs[0].non_witness_utxo = MakeTransactionRef(previous);
    psbt.inputs[1].witness_utxo.SetNull();
    const PsbtAnalysis analysis = PsbtAnalyze(psbt);
    // Input 0 carries two descriptions of its output: the witness UTXO with the bare script and
    // the previous transaction with the script hash. The missing redeem script shows that the
    // previous transaction is the one used.
    EXPECT_EQ(analysis.inputs[0].absent_redeem_script, ScriptId{hidden});
    EXPECT_FALSE(analysis.inputs[1].has_utxo);
    // The least advanced input decides for the whole PSBT. Input 1 has no known output, so an
    // updater is needed, and without its amount no fee can be given.
    EXPECT_EQ(analysis.next, PSBTRole::UPDATER);
    EXPECT_FALSE(analysis.fee);
}

TEST(PsbtAnalysis, WhatCanNeverBeValidIsNamed)
{
    const CScript script = ScriptFromParts(OP_1);
    Psbt missing_output = PaymentOf(COIN, script);
    missing_output.tx->vin[0].prevout.n = 1;
    missing_output.inputs[0].non_witness_utxo = MakeTransactionRef(KnownPayment(0));
    Psbt bad_output = PaymentOf(COIN, script);
    bad_output.tx->vout[0].nValue = -1;
    // The second case has inputs that are valid alone; the running total passes the limit at input
    // 1, so that input is named. The last case has a sound input, which lets the analysis get as
    // far as the outputs.
    const struct {
        Psbt psbt;
        std::string error;
    } cases[]{
        {PaymentOf(MAX_MONEY_AMOUNT + 1, script), "Input 0 has invalid value"},
        {PaymentOf(MAX_MONEY_AMOUNT, script, 2), "Input 1 has invalid value"},
        {PaymentOf(COIN, ScriptFromParts(OP_RETURN)), "Input 0 spends unspendable output"},
        {missing_output, "Input 0 specifies invalid prevout"},
        {bad_output, "Output amount invalid"},
    };
    for (const auto& test : cases) {
        const PsbtAnalysis analysis = PsbtAnalyze(test.psbt);
        EXPECT_EQ(analysis.error, "PSBT is not valid. " + test.error);
        // An error discards the results for the inputs and sends the PSBT back to its creator,
        // since no later role could repair it.
        EXPECT_TRUE(analysis.inputs.empty());
        EXPECT_EQ(analysis.next, PSBTRole::CREATOR);
    }
}
