/*
 * Judges whether the final scripts of a PSBT's inputs may spend their outputs, and signs or
 * finalizes the inputs where they do not. Checks of single inputs and signing pass the same limits
 * in MayBeSigned, so a failed check can also mean that nothing was checked. Signing an input tries
 * the check first and leaves the input alone when it passes; finalizing does so for the whole
 * PSBT, with P2QR inputs judged together and a provider without keys. Taproot and P2QR spends can
 * be judged just when the precomputed data hold the spent outputs.
 */
#include "psbt/psbt_signing.h"

#include "address/destination.h"
#include "consensus/limits.h"
#include "consensus/p2qr_spend.h"
#include "primitives/block.h"
#include "script/input_verification.h"
#include "script/p2qr_scripts.h"
#include "script/signing/p2qr_input_check.h"
#include "script/signing/provider.h"
#include "script/signing/sign_script.h"
#include "script/signing/sign_transaction.h"
#include "script/signing/signature_creator.h"
#include "script/templates.h"
#include "util/checks.h"

#include <stdexcept>
#include <utility>
#include <vector>

namespace {

// For a P2SH output the answer hangs on the final scriptSig, so it can change once that field is
// filled or cleared.
bool IsP2QRSpend(const PsbtInput& input, const CScript& spent_script)
{
    return PaysToP2QRProgram(spent_script) ||
           IsP2SHCarriedP2QRSpend(spent_script, input.final_scriptSig, /*extended_limit=*/true);
}

// P2QR and taproot signatures cover all spent outputs.
bool FinalScriptsCanBeJudged(const PsbtInput& input, const CScript& spent_script,
                             const PrecomputedTxData* txdata)
{
    // Without the spent outputs, a failed check of a taproot or P2QR spend proves nothing about
    // its scripts. Callers must then neither drop them nor count them as wrong.
    return (txdata && txdata->m_spent_outputs_ready) ||
           (MatchScriptTemplate(spent_script) != ScriptTemplateType::WITNESS_V1_TAPROOT &&
            !IsP2QRSpend(input, spent_script));
}

// Whether only P2QR coins may be spent in a transaction of this size. Each ordinary signature would hash all
// of it, but for the input scripts.
bool IsTooLargeForOrdinarySpends(const Psbt& psbt)
{
    // Bytes outside the witness weigh WITNESS_SCALE_FACTOR units each, so the division turns the
    // weight limit into one in bytes.
    constexpr size_t LIMIT = MAX_ORDINARY_TX_WEIGHT / WITNESS_SCALE_FACTOR;
    // An outpoint of 36 bytes, one length byte for an empty script and 4 bytes of sequence.
    constexpr size_t BARE_INPUT_SIZE = 41;
    // An amount of 8 bytes and one length byte for the script, whose own bytes are added below.
    constexpr size_t BARE_OUTPUT_SIZE = 9;
    // 1000 inputs and 2 outputs give 41,000 + 18 = 41,018 bytes before the output scripts.
    // Version, lock time, counts and longer length prefixes are left out, so the sum lies a little
    // below the true size.
    size_t size = psbt.tx->vin.size() * BARE_INPUT_SIZE + psbt.tx->vout.size() * BARE_OUTPUT_SIZE;
    // Spares the walk over the outputs when the bare sizes are too much already. A size of exactly
    // LIMIT still passes.
    if (size > LIMIT) return true;
    for (const CTxOut& output : psbt.tx->vout) size += output.scriptPubKey.size();
    return size > LIMIT;
}

bool MayBeSigned(const Psbt& psbt, size_t input_index, const CTxOut& spent)
{
    const PsbtInput& input = psbt.inputs[input_index];
    // Has to come first: P2QR spends are exempt from both limits below.
    if (IsP2QRSpend(input, spent.scriptPubKey)) return true;
    return !IsTooLargeForOrdinarySpends(psbt) &&
           !AsksForTooManyChecks(input.final_scriptSig, input.final_scriptwitness, spent.scriptPubKey,
                                 psbt.inputs.size());
}

bool ProduceInputSignature(const SigningProvider& provider, const Psbt& psbt, size_t input_index,
                           const CTxOut& spent, const PrecomputedTxData* txdata, int hash_type,
                           InputSigningData& data)
{
    // With no transaction data there is nothing to sign for, so index, amount and hash type go
    // unused here.
    if (!txdata) return ProduceScriptSignature(provider, g_placeholder_creator, spent.scriptPubKey, data);
    const MutableTransactionSignatureCreator creator{*psbt.tx, static_cast<uint32_t>(input_index),
                                                     spent.nValue, txdata, hash_type};
    return ProduceScriptSignature(provider, creator, spent.scriptPubKey, data);
}

// Expects one PSBT input for each transaction input. Inputs that are not final get empty scripts,
// so the result is a valid spend only when all of them are final.
CMutableTransaction WithFinalScripts(const Psbt& psbt)
{
    CMutableTransaction tx = *psbt.tx;
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        tx.vin[i].scriptSig = psbt.inputs[i].final_scriptSig;
        tx.vin[i].scriptWitness = psbt.inputs[i].final_scriptwitness;
    }
    return tx;
}

// Copies just what was absent, so found scripts and signatures do not reach the caller this way.
void CopyMissing(const InputSigningData& data, InputSigningData& missing)
{
    missing.absent_pubkeys = data.absent_pubkeys;
    missing.absent_sigs = data.absent_sigs;
    missing.absent_redeem_script = data.absent_redeem_script;
    missing.absent_witness_script = data.absent_witness_script;
}

// For inputs whose final scripts, if there are any, are known not to verify.
bool SignUnfinishedInput(const SigningProvider& provider, Psbt& psbt, size_t input_index,
                         const PrecomputedTxData* txdata, int hash_type, InputSigningData* missing,
                         bool finalize)
{
    PsbtInput& input = psbt.inputs[input_index];
    CTxOut spent;
    // GetInputUtxo fills `spent`, which MayBeSigned then reads, so the order of the two matters.
    if (!psbt.GetInputUtxo(spent, input_index) || !MayBeSigned(psbt, input_index, spent)) return false;
    // The callers come here after the check has failed. Final scripts that could be judged are
    // therefore wrong, and they are kept rather than signed over.
    if (input.HasFinalScripts() && FinalScriptsCanBeJudged(input, spent.scriptPubKey, txdata)) return false;

    InputSigningData data;
    input.FillSigningData(data);
    const bool complete = ProduceInputSignature(provider, psbt, input_index, spent, txdata, hash_type, data);
    // A witness UTXO is no proof of the amount; only witness signatures commit to it.
    if (!input.non_witness_utxo && !data.is_witness) return false;

    // Makes FromSigningData store partial signatures and scripts instead of final ones. `complete`
    // was taken before, so the caller still learns that the input could be finished.
    if (!finalize) data.is_complete = false;
    input.FromSigningData(data);
    // Stored even beside a full previous transaction, since PsbtDropNonWitnessUtxos gives up on
    // inputs without it. `spent` is not read again and can be moved from.
    if (data.is_witness) input.witness_utxo = std::move(spent);
    // The early returns above leave `missing` as the caller passed it.
    if (missing) CopyMissing(data, *missing);
    return complete;
}

} // namespace

PrecomputedTxData PsbtPrecomputeTxData(const Psbt& psbt)
{
    std::vector<CTxOut> spent_outputs(psbt.inputs.size());
    bool all_known = true;
    for (size_t i = 0; i < spent_outputs.size(); ++i) {
        if (!psbt.GetInputUtxo(spent_outputs[i], i)) all_known = false;
    }
    // A list with gaps would pair empty outputs with real inputs, so a single unknown output
    // discards them all.
    if (!all_known) spent_outputs.clear();
    PrecomputedTxData txdata;
    // The unsigned transaction has no witnesses yet that would show which hashes are going to be
    // needed, hence the force.
    txdata.Init(*psbt.tx, std::move(spent_outputs), /*force=*/true);
    return txdata;
}

std::optional<int> PsbtHashTypeFor(const PsbtInput& input, int wished)
{
    if (!input.sighash || *input.sighash == wished) return wished;
    // A wish for DEFAULT gives way to an input that asks for ALL. The reverse fails: wishing ALL
    // for an input that asks for DEFAULT gives none.
    if (wished == SIGHASH_DEFAULT && *input.sighash == SIGHASH_ALL) return SIGHASH_ALL;
    return std::nullopt;
}

bool PsbtVerifyInputSignature(const Psbt& psbt, size_t input_index, const PrecomputedTxData* txdata)
{
    FATAL_CHECK(input_index < psbt.inputs.size());
    CTxOut spent;
    // False here can also mean an unknown output or a transaction over the limits.
    // FinalScriptsCanBeJudged and the size check in PsbtDropMisfits keep such cases apart from
    // wrong scripts.
    if (!psbt.GetInputUtxo(spent, input_index) || !MayBeSigned(psbt, input_index, spent)) return false;
    const PsbtInput& input = psbt.inputs[input_index];
    return VerifyInputScript(
        input.final_scriptSig, spent.scriptPubKey, &input.final_scriptwitness, STANDARD_SCRIPT_VERIFY_FLAGS,
        MakeInputChecker(*psbt.tx, static_cast<uint32_t>(input_index), spent.nValue, txdata));
}

std::vector<bool> PsbtFindSoundInputs(const Psbt& psbt, const PrecomputedTxData& txdata)
{
    std::vector<bool> is_sound(psbt.inputs.size());
    // The joint judgement needs all spent outputs. Without them the entries stay false and just
    // the single checks below can set them.
    if (txdata.m_spent_outputs_ready)
        is_sound = FindSoundP2QRInputs(CTransaction{WithFinalScripts(psbt)}, txdata.m_spent_outputs);
    for (size_t i = 0; i < is_sound.size(); ++i) {
        // Inputs that the joint judgement accepted are not checked again; the others get their
        // chance as ordinary spends.
        if (!is_sound[i]) is_sound[i] = PsbtVerifyInputSignature(psbt, i, &txdata);
    }
    return is_sound;
}

void PsbtDropMisfits(Psbt& psbt, const PrecomputedTxData& txdata)
{
    // Taken before the loop, which changes the inputs, so the verdicts belong to the final scripts
    // as they came.
    const std::vector<bool> is_sound = PsbtFindSoundInputs(psbt, txdata);
    const bool is_too_large = IsTooLargeForOrdinarySpends(psbt);
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        PsbtInput& input = psbt.inputs[i];
        CTxOut spent;
        // With the output unknown there is no hash to compare with, so the whole input stays as it
        // is.
        if (!psbt.GetInputUtxo(spent, i)) continue;
        const CScript& script = spent.scriptPubKey;
        // A witness script may stand behind the output directly or through P2SH. Both forms are
        // compared below, and a script that fits neither is removed.
        const CScript witness_program = ScriptForDestination(WitnessV0ScriptHash{input.witness_script});
        if (script != ScriptForDestination(ScriptHash{input.redeem_script})) input.redeem_script = {};
        if (script != witness_program && script != ScriptForDestination(ScriptHash{witness_program}))
            input.witness_script = {};
        // In a transaction that is too large, ordinary inputs were refused without a look at their
        // scripts. That must not count against them, so they stay.
        const bool is_judged =
            FinalScriptsCanBeJudged(input, script, &txdata) && (!is_too_large || IsP2QRSpend(input, script));
        if (is_sound[i] || !is_judged) continue;
        input.final_scriptSig = {};
        input.final_scriptwitness.SetNull();
    }
}

bool PsbtSignInput(const SigningProvider& provider, Psbt& psbt, size_t input_index,
                   const PrecomputedTxData* txdata, int hash_type, InputSigningData* missing, bool finalize)
{
    // Checked before anything else, as the steps below index the inputs with it.
    if (input_index >= psbt.inputs.size()) throw std::out_of_range{"PSBT input"};
    // When the check passes, neither the PSBT nor `missing` is touched.
    return PsbtVerifyInputSignature(psbt, input_index, txdata) ||
           SignUnfinishedInput(provider, psbt, input_index, txdata, hash_type, missing, finalize);
}

void UpdatePSBTOutput(const SigningProvider& provider, Psbt& psbt, size_t output_index)
{
    FATAL_CHECK(psbt.tx.has_value());
    const CTxOut& tx_output = psbt.tx->vout.at(output_index);
    PsbtOutput& output = psbt.outputs.at(output_index);
    InputSigningData data;
    // What the record holds already goes in first, so that signing can build on it.
    output.FillSigningData(data);

    // Signing a spend of the output finds all that is known of it. It takes an input, whichever it is.
    CMutableTransaction with_input;
    if (psbt.tx->vin.empty()) {
        with_input = *psbt.tx;
        with_input.vin.emplace_back();
    }
    // Both choices are existing objects, so the reference binds to one of them without another
    // copy.
    const CMutableTransaction& spending = psbt.tx->vin.empty() ? with_input : *psbt.tx;
    const MutableTransactionSignatureCreator creator{spending, 0, tx_output.nValue, SIGHASH_ALL};
    const HidingSigningProvider without_secrets{&provider, /*hide_secret=*/true, /*hide_origin=*/false};
    // Without secrets no signature gets made, which would hash the whole large transaction.
    // Scripts and key origins are still found, and the output record stores no signatures anyway.
    ProduceScriptSignature(IsTooLargeForOrdinarySpends(psbt) ? without_secrets : provider, creator,
                           tx_output.scriptPubKey, data);
    output.FromSigningData(data);
}

bool PsbtFinalize(Psbt& psbt)
{
    // Stays right during the loop, which writes to the PSBT's inputs and not to its transaction.
    const PrecomputedTxData txdata = PsbtPrecomputeTxData(psbt);
    const std::vector<bool> is_sound = PsbtFindSoundInputs(psbt, txdata);
    bool complete = true;
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        // An input that fails does not stop the loop, so the others still become final. The
        // provider has no keys: this just assembles what the PSBT already holds.
        complete &= is_sound[i] || SignUnfinishedInput(NULL_SIGNING_PROVIDER, psbt, i, &txdata, SIGHASH_ALL,
                                                       /*missing=*/nullptr, /*finalize=*/true);
    }
    return complete;
}

bool FinalizeAndExtractPSBT(Psbt& psbt, CMutableTransaction& result)
{
    // On failure the PSBT keeps the inputs that did become final.
    if (!PsbtFinalize(psbt)) return false;
    result = WithFinalScripts(psbt);
    return true;
}

void PsbtDropNonWitnessUtxos(Psbt& psbt, int hash_type)
{
    // Signatures of this type do not commit to the other inputs' amounts, so a false amount there
    // would go unnoticed.
    if ((hash_type & SIGHASH_ANYONECANPAY) != 0) return;
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        const CTxOut& witness_utxo = psbt.inputs[i].witness_utxo;
        int version = 0;
        std::vector<unsigned char> program;
        // Version 0 signatures commit to the amount of their own input alone, while taproot ones
        // cover all. A single input of the former kind therefore keeps the previous transactions
        // of all.
        if (witness_utxo.IsNull() || !witness_utxo.scriptPubKey.MatchWitnessProgram(version, program) ||
            version == 0) {
            return;
        }
        // The previous transaction is the proof against a false one.
        CTxOut spent;
        if (!psbt.GetInputUtxo(spent, i) || spent != witness_utxo) return;
    }
    // Reached when no input objected, so the previous transactions go together or not at all.
    for (PsbtInput& input : psbt.inputs) input.non_witness_utxo.reset();
}
