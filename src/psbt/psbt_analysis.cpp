/*
 * Works out which role each input of a PSBT needs next, and takes the least of these roles as the
 * next step for the whole. PsbtAnalyze walks the inputs once, adds up the amounts they spend and
 * tries to complete each unfinished input with a provider that holds no keys, so what is reported
 * as absent is what the PSBT itself lacks. The totals then give the fee, and a trial transaction
 * gives the size. The PSBT is taken by value and doubles as scratch space: the attempts leave
 * final scripts in it that the size estimate reads later.
 */
#include "psbt/psbt_analysis.h"

#include "chain/coins.h"
#include "consensus/transaction_inputs.h"
#include "policy/transaction_size.h"
#include "psbt/psbt_signing.h"
#include "script/sighash.h"
#include "script/signing/input_signatures.h"
#include "script/signing/provider.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <string_view>
#include <utility>

namespace {

using tinyformat::formatString;

// Who has to complete an input that lacks something.
PSBTRole RoleForMissing(const PsbtInputAnalysis& input)
{
    // An absent signature alone is work for a signer. If a public key is absent as well, the
    // updater comes first, and so it does when nothing at all is listed as absent.
    const bool only_signatures = input.absent_pubkeys.empty() && input.absent_redeem_script.IsNull() &&
                                 input.absent_witness_script.IsNull() && !input.absent_sigs.empty();
    return only_signatures ? PSBTRole::SIGNER : PSBTRole::UPDATER;
}

// Finalizes the input where the PSBT holds all that it takes.
PsbtInputAnalysis AnalyzeSpendableInput(Psbt& psbt, size_t index, const PrecomputedTxData& txdata,
                                        bool is_final)
{
    PsbtInputAnalysis analysis;
    analysis.has_utxo = true;
    if (is_final) {
        analysis.is_final = true;
        analysis.next = PSBTRole::EXTRACTOR;
        return analysis;
    }
    InputSigningData missing;
    // Success leaves the final scripts in this copy, where EstimateFinalSize picks them up. The
    // role is FINALIZER and not EXTRACTOR because the caller's own PSBT still lacks them.
    if (PsbtSignInput(NULL_SIGNING_PROVIDER, psbt, index, &txdata, SIGHASH_ALL, &missing)) {
        analysis.next = PSBTRole::FINALIZER;
        return analysis;
    }
    analysis.absent_pubkeys = std::move(missing.absent_pubkeys);
    analysis.absent_sigs = std::move(missing.absent_sigs);
    analysis.absent_redeem_script = missing.absent_redeem_script;
    analysis.absent_witness_script = missing.absent_witness_script;
    analysis.next = RoleForMissing(analysis);
    return analysis;
}

// Tells an index past the end of the previous transaction, which makes the PSBT invalid, from an
// output that is merely not known yet. With two outputs, an index of 2 is already past the end.
bool SpecifiesMissingOutput(const Psbt& psbt, size_t index)
{
    const TransactionRef& previous = psbt.inputs[index].non_witness_utxo;
    return previous && psbt.tx->vin[index].prevout.n >= previous->vout.size();
}

// The sum of the outputs; none when an amount or the sum is out of range.
std::optional<CAmount> OutputTotal(const CMutableTransaction& tx)
{
    CAmount total = 0;
    for (const CTxOut& output : tx.vout) {
        // The amount is tested before the sum is formed, so two values within the money range are
        // added and the sum cannot overflow.
        if (!MoneyRange(output.nValue) || !MoneyRange(total + output.nValue)) return std::nullopt;
        total += output.nValue;
    }
    return total;
}

// The virtual size with placeholders for the signatures that are missing. None when more than that is.
std::optional<size_t> EstimateFinalSize(Psbt& psbt, const std::vector<PsbtInputAnalysis>& inputs)
{
    CMutableTransaction tx = *psbt.tx;
    CCoinsView no_coins;
    CCoinsViewCache coins{&no_coins};
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        // Inputs at FINALIZER or EXTRACTOR already have their final scripts in `psbt`. The others
        // get another attempt, where the null transaction data asks for placeholder signatures.
        const bool has_final_scripts = inputs[i].next >= PSBTRole::FINALIZER;
        CTxOut spent;
        if (!has_final_scripts && !PsbtSignInput(NULL_SIGNING_PROVIDER, psbt, i, nullptr))
            return std::nullopt;
        if (!psbt.GetInputUtxo(spent, i)) return std::nullopt;
        tx.vin[i].scriptSig = psbt.inputs[i].final_scriptSig;
        tx.vin[i].scriptWitness = psbt.inputs[i].final_scriptwitness;
        // The sigop count looks up spent outputs by outpoint, so each one goes into a view that
        // has nothing behind it.
        coins.InsertCoin(tx.vin[i].prevout, UnspentCoin{std::move(spent), 1, /*from_coinbase=*/false},
                         /*possible_overwrite=*/true);
    }
    const CTransaction final_tx{std::move(tx)};
    const int64_t sigop_cost = TransactionSigOpCost(final_tx, coins, STANDARD_SCRIPT_VERIFY_FLAGS);
    return GetTxVirtualSize(final_tx, sigop_cost, g_bytes_per_sigop);
}

} // namespace

// Drops the roles and totals gathered from earlier inputs, so that an error does not stand beside
// partial results.
void PsbtAnalysis::MarkInvalid(std::string message)
{
    *this = {};
    error = std::move(message);
}

PsbtAnalysis PsbtAnalyze(Psbt psbt)
{
    PsbtAnalysis result;
    const auto invalid = [&result](std::string message) {
        result.MarkInvalid("PSBT is not valid. " + message);
        return result;
    };

    const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);
    const std::vector<bool> is_final = PsbtFindSoundInputs(psbt, txdata);
    // The highest role, which the inputs can only lower. A PSBT without inputs keeps it.
    result.next = PSBTRole::EXTRACTOR;
    bool can_compute_fee = true;
    CAmount input_total = 0;
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        PsbtInputAnalysis& input = result.inputs.emplace_back();
        CTxOut spent;
        if (psbt.GetInputUtxo(spent, i)) {
            if (!MoneyRange(spent.nValue) || !MoneyRange(input_total + spent.nValue))
                return invalid(formatString("Input %u has invalid value", i));
            input_total += spent.nValue;
            if (spent.scriptPubKey.IsProvablyUnspendable())
                return invalid(formatString("Input %u spends unspendable output", i));
            input = AnalyzeSpendableInput(psbt, i, txdata, is_final[i]);
        } else {
            if (SpecifiesMissingOutput(psbt, i))
                return invalid(formatString("Input %u specifies invalid prevout", i));
            input.next = PSBTRole::UPDATER;
            can_compute_fee = false;
        }
        // Roles grow with progress, so the input that is furthest behind decides: EXTRACTOR and
        // SIGNER together give SIGNER.
        result.next = std::min(result.next, input.next);
    }
    FATAL_CHECK(result.next > PSBTRole::CREATOR);
    if (!can_compute_fee) return result;

    const std::optional<CAmount> output_total = OutputTotal(*psbt.tx);
    if (!output_total) return invalid("Output amount invalid");
    result.fee = input_total - *output_total;
    result.estimated_vsize = EstimateFinalSize(psbt, result.inputs);
    if (result.estimated_vsize)
        result.estimated_feerate.emplace(*result.fee, static_cast<uint32_t>(*result.estimated_vsize));
    return result;
}
