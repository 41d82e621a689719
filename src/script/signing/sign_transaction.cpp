/*
 * Signs the inputs of a transaction one by one, keeping usable signatures that are already there.
 * SignTransactionInputs gathers the spent outputs and precomputed hashes, leaves sound P2QR inputs
 * alone and hands the others to InputSigner. That one reads the present input into signing data,
 * lets ProduceScriptSignature add to it, writes the result back and names a reason if the input
 * does not verify. Before signing, transactions that are too heavy and scripts that ask for too
 * many signature checks are turned away.
 */
#include "script/signing/sign_transaction.h"

#include "address/destination.h"
#include "consensus/limits.h"
#include "consensus/p2qr_spend.h"
#include "primitives/block.h"
#include "script/input_verification.h"
#include "script/interpreter.h"
#include "script/sighash.h"
#include "script/signature_encoding.h"
#include "script/signing/p2qr_input_check.h"
#include "script/signing/provider.h"
#include "script/signing/sign_script.h"
#include "script/signing/signature_creator.h"
#include "script/templates.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <span>
#include <string>
#include <utility>
#include <vector>

namespace {

// The innermost script that an input answers to, and what the input gives it.
struct InputAnswer {
    CScript script;
    // The parts that the template match pulls out of the script; for a multisig these are the
    // threshold, the keys and the key count.
    std::vector<std::vector<unsigned char>> solutions;
    ScriptTemplateType type;
    SigVersion version{SigVersion::BASE};
    ScriptStack stack;

    explicit InputAnswer(const CScript& output_script) { Enter(output_script); }

    void Enter(const CScript& inner)
    {
        script = inner;
        type = MatchScriptTemplate(script, solutions);
    }
    // Goes on with the script that the stack ends with, if it is the one behind the hash.
    bool EnterLastItem()
    {
        if (stack.empty()) return false;
        // A copy, because the item is popped before the script is entered.
        const CScript inner(stack.back().begin(), stack.back().end());
        // Rebuilds the output script from the candidate and compares it whole. Callers make sure
        // that the type is one of the two script hashes, so anything but P2SH is taken for the
        // witness form.
        const bool is_wanted = type == ScriptTemplateType::SCRIPTHASH
                                   ? ScriptForDestination(ScriptHash{inner}) == script
                                   : ScriptForDestination(WitnessV0ScriptHash{inner}) == script;
        if (!is_wanted) return false;
        stack.pop_back();
        Enter(inner);
        return true;
    }
};

// Finds out which keys of a multisig signed: the checker records those that fit. Signatures stand in the
// order of the keys, with free places anywhere between them.
void ExtractMultisigSignatures(const InputAnswer& answer, const InputSigningData& data,
                               const SignatureExtractorChecker& extractor)
{
    // The subtraction of two below would wrap around with fewer entries.
    FATAL_CHECK(answer.solutions.size() > 1);
    const std::span keys = std::span{answer.solutions}.subspan(1, answer.solutions.size() - 2);
    const auto signed_by = [&](const std::vector<unsigned char>& key, const auto& signature) {
        const auto known = data.ecdsa_sigs.find(CPubKey{key}.ComputeKeyId());
        // A signature already recorded for this key is compared instead of verified again; a
        // different one is then refused for that key.
        if (known != data.ecdsa_sigs.end()) return known->second.second == signature;
        return extractor.CheckEcdsaSignature(signature, key, answer.script, answer.version);
    };
    // The operation takes a place for each key at most, and one item more.
    const std::span items = std::span{answer.stack}.last(std::min(answer.stack.size(), keys.size() + 1));
    auto key = keys.begin();
    for (const auto& item : items) {
        // Empty places and badly encoded items are passed over without moving on to another key.
        if (item.empty() || !CheckSigEncoding(item, STANDARD_SCRIPT_VERIFY_FLAGS, nullptr)) continue;
        key = std::find_if(key, keys.end(), [&](const auto& each) { return signed_by(each, item); });
        // Trying all keys for each forged item would take long. Whoever put one here could have left out the
        // rest as well.
        if (key == keys.end()) return;
        // A key signs once, so the search goes on behind it. In the 2 of 3 case sA fits K1, then
        // sC is tried against K2 and fits K3.
        ++key;
    }
}

// Treats a spent coin like an unknown one. The pointer leads into the map, so it holds only as
// long as the entry does.
const UnspentCoin* FindCoin(const std::map<COutPoint, UnspentCoin>& coins, const COutPoint& outpoint)
{
    const auto found = coins.find(outpoint);
    return found == coins.end() || found->second.IsSpent() ? nullptr : &found->second;
}

// All or nothing: taproot signatures commit to the amounts and scripts of all spent outputs, in
// input order, so a partial list would be of no use. One unknown coin empties it.
PrecomputedTxData PrecomputeWithCoins(const CTransaction& tx, const std::map<COutPoint, UnspentCoin>& coins)
{
    std::vector<CTxOut> spent_outputs;
    spent_outputs.reserve(tx.vin.size());
    for (const CTxIn& input : tx.vin) {
        const UnspentCoin* coin = FindCoin(coins, input.prevout);
        if (!coin) {
            spent_outputs.clear();
            break;
        }
        spent_outputs.push_back(coin->out);
    }
    PrecomputedTxData precomputed;
    precomputed.Init(tx, std::move(spent_outputs), /*force=*/true);
    return precomputed;
}

// Two errors get a text that points to the likely cause during signing, a missing key or
// signature; the rest keep their general wording.
std::string SigningErrorText(ScriptError_t error)
{
    switch (error) {
    case SCRIPT_ERROR_STACK_UNDERFLOW:
        return "Unable to sign input, invalid stack size (possibly missing key)";
    case SCRIPT_ERROR_FAILED_SIG_NOT_EMPTY:
        return "CHECK(MULTI)SIG failing with non-zero signature (possibly need more signatures)";
    default: return ScriptErrorText(error);
    }
}

// Signs the inputs of one transaction.
struct InputSigner {
    CMutableTransaction& tx;
    const SigningProvider& provider;
    const int hash_type;
    // Stays valid while inputs are being signed, since signature hashes do not cover the input
    // scripts and witnesses that change.
    const PrecomputedTxData& precomputed;
    const bool is_too_large;

    // Empty when it may.
    std::string WhyNotToSign(const CTxOut& spent) const
    {
        if (is_too_large) {
            return tinyformat::formatString("A transaction above weight %d may only spend P2QR coins",
                                            MAX_ORDINARY_TX_WEIGHT);
        }
        // Judges the output alone, with an empty input script and witness; what the input already
        // holds is judged in Sign.
        if (!AsksForTooManyChecks({}, {}, spent.scriptPubKey, tx.vin.size())) return "";
        return "The spent output asks for too many signatures";
    }

    // Empty when the input verifies.
    bilingual_str Sign(uint32_t input_index, const CTxOut& spent) const
    {
        if (const std::string reason = WhyNotToSign(spent); !reason.empty())
            return UntranslatedString(reason);
        CTxIn& input = tx.vin[input_index];
        // Left there by somebody who wants to keep the owner from signing.
        if (AsksForTooManyChecks(input.scriptSig, input.scriptWitness, spent.scriptPubKey, tx.vin.size()))
            ApplySignatureToInput(input, {});
        // Collects what earlier signers left, so that signing adds to it instead of starting over.
        InputSigningData data = SignatureDataFromInput(tx, input_index, spent, &precomputed);
        // SIGHASH_SINGLE commits to the output with the input's own index. Input 2 of a
        // transaction with two outputs has none, so no new signature is made for it.
        const bool single = (hash_type & ~SIGHASH_ANYONECANPAY) == SIGHASH_SINGLE;
        if (!single || input_index < tx.vout.size()) {
            const MutableTransactionSignatureCreator creator{tx, input_index, spent.nValue, &precomputed,
                                                             hash_type};
            ProduceScriptSignature(provider, creator, spent.scriptPubKey, data);
        }
        ApplySignatureToInput(input, data);

        // This amount is reported as unknown. It matters once there is a witness, because witness
        // signatures commit to the amount, and it is checked before completeness so that a
        // complete input is reported too.
        if (spent.nValue == MAX_MONEY_AMOUNT && !input.scriptWitness.IsNull())
            return TranslatedLiteralToBilingual(Tr("Missing amount"));
        if (data.is_complete) return {};
        ScriptError_t error = SCRIPT_ERROR_NONE;
        // Runs on the input as written back, mainly to learn which error to report.
        if (VerifyInputScript(input.scriptSig, spent.scriptPubKey, &input.scriptWitness,
                              STANDARD_SCRIPT_VERIFY_FLAGS,
                              MakeInputChecker(tx, input_index, spent.nValue, &precomputed), &error)) {
            return {};
        }
        return UntranslatedString(SigningErrorText(error));
    }
};

} // namespace

// Reads back what an input already holds. A complete input is returned at once; otherwise its
// scripts are unwrapped as far as they match the output, and the signatures of a multisig are
// sorted by key.
InputSigningData SignatureDataFromInput(const CMutableTransaction& tx, uint32_t input_index,
                                        const CTxOut& spent_output, const PrecomputedTxData* precomputed)
{
    FATAL_CHECK(tx.vin.size() > input_index);
    const CTxIn& input = tx.vin[input_index];
    InputSigningData data;
    data.input_script = input.scriptSig;
    data.input_witness = input.scriptWitness;

    const MutableTransactionSignatureChecker checker =
        MakeInputChecker(tx, input_index, spent_output.nValue, precomputed);
    // Passes checks on and writes the signatures that hold into the data, so even a failed
    // verification leaves something to use.
    const SignatureExtractorChecker extractor{checker, data};
    if (VerifyInputScript(data.input_script, spent_output.scriptPubKey, &data.input_witness,
                          STANDARD_SCRIPT_VERIFY_FLAGS, extractor)) {
        data.is_complete = true;
        return data;
    }

    InputAnswer answer{spent_output.scriptPubKey};
    // Run for the stack it leaves behind. The result is ignored, since an incomplete input is
    // expected here.
    EvaluateScript(answer.stack, data.input_script, SCRIPT_VERIFY_STRICT_ENCODING, BaseSignatureChecker{},
                   SigVersion::BASE);
    if (answer.type == ScriptTemplateType::SCRIPTHASH && answer.EnterLastItem())
        data.p2sh_script = answer.script;
    // Not an else branch: a P2SH script just entered can itself be a witness script hash. If the
    // redeem script did not match, the type is still that of P2SH and nothing more is extracted.
    if (answer.type == ScriptTemplateType::WITNESS_V0_SCRIPTHASH) {
        // For a witness script the items come from the witness, not from the input script, and
        // signatures are checked under the version 0 rules.
        answer.stack = data.input_witness.stack;
        answer.version = SigVersion::WITNESS_V0;
        if (answer.EnterLastItem()) data.p2wsh_script = answer.script;
    }
    if (answer.type == ScriptTemplateType::MULTISIG) ExtractMultisigSignatures(answer, data, extractor);
    return data;
}

// Adds up the checks from the input script, the redeem script and the witness. The input count
// divides the block limit, so it must not be zero.
bool AsksForTooManyChecks(const CScript& input_script, const CScriptWitness& witness,
                          const CScript& spent_script, size_t input_count)
{
    constexpr size_t ORDINARY = 20;
    constexpr size_t IN_BLOCK = MAX_BLOCK_SIGOPS_COST / WITNESS_SCALE_FACTOR;
    const size_t checks =
        input_script.CountSigOps(/*accurate=*/true) + spent_script.CountSigOpsForScriptSig(input_script) +
        CountWitnessSignatureOps(input_script, spent_script, &witness, STANDARD_SCRIPT_VERIFY_FLAGS);
    // Each input gets an even share of what a block allows, but not less than 20. Reaching the
    // limit exactly is still accepted.
    return checks > std::max(ORDINARY, IN_BLOCK / input_count);
}

void ApplySignatureToInput(CTxIn& input, const InputSigningData& data)
{
    input.scriptSig = data.input_script;
    input.scriptWitness = data.input_witness;
}

bool SignTransactionInputs(CMutableTransaction& tx, const SigningProvider& provider,
                           const std::map<COutPoint, UnspentCoin>& coins, int hash_type,
                           std::map<int, bilingual_str>& errors)
{
    // A snapshot from before signing; the hashes, the weight and the P2QR check are based on it.
    const CTransaction given_tx{tx};
    const PrecomputedTxData precomputed = PrecomputeWithCoins(given_tx, coins);
    const InputSigner signer{tx, provider, hash_type, precomputed,
                             TransactionWeight(given_tx) > MAX_ORDINARY_TX_WEIGHT};
    // Nobody here could sign them again.
    std::vector<bool> is_signed_p2qr(tx.vin.size());
    // Needs all spent outputs. If one is unknown, no input is marked and the P2QR ones run into
    // the check further down.
    if (precomputed.m_spent_outputs_ready)
        is_signed_p2qr = FindSoundP2QRInputs(given_tx, precomputed.m_spent_outputs);
    const auto sign = [&](uint32_t i) -> bilingual_str {
        if (is_signed_p2qr[i]) return {};
        const UnspentCoin* coin = FindCoin(coins, tx.vin[i].prevout);
        if (!coin) return TranslatedLiteralToBilingual(Tr("Input not found or already spent"));
        // It may still be sound: not all amounts need be known here.
        if (CountP2QRInputSignatureChecks(tx.vin[i].scriptSig, coin->out.scriptPubKey,
                                          /*extended_limit=*/true) > 0) {
            return UntranslatedString("The post-quantum signature cannot be verified");
        }
        return signer.Sign(i, coin->out);
    };
    // A failing input does not stop the others, so a transaction can be signed in part.
    for (uint32_t i = 0; i < tx.vin.size(); ++i) {
        bilingual_str error = sign(i);
        if (error.untranslated.empty()) {
            // The map may come in with errors from an earlier attempt; success now removes the one
            // for this input.
            errors.erase(static_cast<int>(i));
        } else {
            errors[static_cast<int>(i)] = std::move(error);
        }
    }
    // Entries under other indices, put there by the caller, also make the result false.
    return errors.empty();
}

// True for a witness program and for P2SH around one. The second needs the redeem script from the
// provider, so a wrapped program whose script is unknown there gives false. Version and program
// are filled by the match but not used.
bool IsWitnessOutputScript(const SigningProvider& provider, const CScript& script)
{
    int version;
    std::vector<unsigned char> program;
    if (script.MatchWitnessProgram(version, program)) return true;
    std::vector<std::vector<unsigned char>> solutions;
    if (MatchScriptTemplate(script, solutions) != ScriptTemplateType::SCRIPTHASH) return false;
    CScript redeem_script;
    return provider.LookupScript(ScriptId{Blob160{solutions[0]}}, redeem_script) &&
           redeem_script.MatchWitnessProgram(version, program);
}
