/*
 * Merges, extends and converts partially signed transactions. The entries of `inputs` and
 * `outputs` belong by position to the transaction's vin and vout: the constructor sizes them
 * alike, the append methods grow both sides together, and merging and UTXO lookup index one by the
 * other. Merging fills gaps and never replaces what the receiver already has. Base64 text is
 * decoded to bytes and then parsed, and parse errors come back as text instead of as exceptions.
 */
#include "psbt/psbt.h"

#include "util/base64.h"
#include "util/checks.h"

#include <algorithm>
#include <exception>

namespace {

template <typename Container>
void TakeMissing(Container& own, const Container& other)
{
    // Inserting into a map or set skips keys that are present, so the receiver's own entry wins.
    own.insert(other.begin(), other.end());
}

template <typename Value>
void TakeIfEmpty(Value& own, const Value& other)
{
    if (own.empty()) own = other;
}

template <typename Value>
void TakeIfNull(Value& own, const Value& other)
{
    if (own.IsNull()) own = other;
}

} // namespace

std::string PsbtRoleText(PSBTRole role)
{
    switch (role) {
    case PSBTRole::CREATOR: return "creator";
    case PSBTRole::UPDATER: return "updater";
    case PSBTRole::SIGNER: return "signer";
    case PSBTRole::FINALIZER: return "finalizer";
    case PSBTRole::EXTRACTOR: return "extractor";
    }
    // Reached only with a value that none of the cases names; the return merely gives this path a
    // result.
    FATAL_CHECK(false);
    return {};
}

bool PsbtInput::IsEmpty() const
{
    return !non_witness_utxo && witness_utxo.IsNull() && partial_signatures.empty() && unknown.empty() &&
           bip32_derivs.empty() && redeem_script.empty() && witness_script.empty();
}

// Does not compare the two sides: when both have a signature for the same key, the receiver's
// stays. Each field is filled from its counterpart alone, so the order of these lines does not
// matter.
void PsbtInput::Merge(const PsbtInput& other)
{
    if (!non_witness_utxo) non_witness_utxo = other.non_witness_utxo;
    TakeIfNull(witness_utxo, other.witness_utxo);
    TakeIfEmpty(redeem_script, other.redeem_script);
    TakeIfEmpty(witness_script, other.witness_script);
    TakeIfEmpty(final_scriptSig, other.final_scriptSig);
    TakeIfNull(final_scriptwitness, other.final_scriptwitness);
    TakeMissing(bip32_derivs, other.bip32_derivs);
    TakeMissing(partial_signatures, other.partial_signatures);
    TakeMissing(ripemd160_preimages, other.ripemd160_preimages);
    TakeMissing(sha256_preimages, other.sha256_preimages);
    TakeMissing(hash160_preimages, other.hash160_preimages);
    TakeMissing(hash256_preimages, other.hash256_preimages);
    TakeIfEmpty(taproot_key_path_sig, other.taproot_key_path_sig);
    TakeMissing(taproot_script_path_sigs, other.taproot_script_path_sigs);
    TakeMissing(taproot_scripts, other.taproot_scripts);
    TakeMissing(taproot_bip32_derivs, other.taproot_bip32_derivs);
    TakeIfNull(taproot_internal_key, other.taproot_internal_key);
    TakeIfNull(taproot_merkle_root, other.taproot_merkle_root);
    TakeMissing(unknown, other.unknown);
}

bool PsbtOutput::IsEmpty() const
{
    return redeem_script.empty() && witness_script.empty() && bip32_derivs.empty() && unknown.empty();
}

void PsbtOutput::Merge(const PsbtOutput& other)
{
    TakeIfEmpty(redeem_script, other.redeem_script);
    TakeIfEmpty(witness_script, other.witness_script);
    TakeMissing(bip32_derivs, other.bip32_derivs);
    TakeIfNull(taproot_internal_key, other.taproot_internal_key);
    TakeIfEmpty(taproot_tree, other.taproot_tree);
    TakeMissing(taproot_bip32_derivs, other.taproot_bip32_derivs);
    TakeMissing(unknown, other.unknown);
}

// The sizes are read from `tx`, not from the parameter, which has been moved from by then. This
// needs `tx` to be declared ahead of `inputs` and `outputs`.
Psbt::Psbt(CMutableTransaction transaction)
    : tx{std::move(transaction)}, inputs(tx->vin.size()), outputs(tx->vout.size())
{
}

void Psbt::AppendInput(const CTxIn& tx_input, PsbtInput input)
{
    tx->vin.push_back(tx_input);
    // Signatures commit to the transaction they were made for, so those brought along are dropped,
    // as are final scripts built from them. UTXOs, scripts and key origins describe the spent
    // output and remain.
    input.partial_signatures.clear();
    input.taproot_key_path_sig.clear();
    input.taproot_script_path_sigs.clear();
    input.final_scriptSig = {};
    input.final_scriptwitness.SetNull();
    inputs.push_back(std::move(input));
}

bool Psbt::AppendOutput(const CTxOut& tx_output, const PsbtOutput& output)
{
    tx->vout.push_back(tx_output);
    outputs.push_back(output);
    return true;
}

// `input_index` must be within range. A full previous transaction takes precedence, and if it does
// not fit the input, the result is false without a look at witness_utxo. On false, `utxo` is
// untouched.
bool Psbt::GetInputUtxo(CTxOut& utxo, size_t input_index) const
{
    const PsbtInput& input = inputs[input_index];
    if (input.non_witness_utxo) {
        const CTransaction& previous = *input.non_witness_utxo;
        const COutPoint& prevout = tx->vin[input_index].prevout;
        // The index check keeps the access below in bounds: with two outputs, n = 2 is refused.
        // The hash ties the supplied transaction to the one that the input names.
        if (prevout.n >= previous.vout.size() || previous.GetHash() != prevout.hash) return false;
        utxo = previous.vout[prevout.n];
        return true;
    }
    if (input.witness_utxo.IsNull()) return false;
    utxo = input.witness_utxo;
    return true;
}

bool Psbt::Merge(const Psbt& other)
{
    // Equal ids mean the same inputs and outputs, hence lists of equal length, which lets the
    // loops index `other` without further checks.
    if (tx->GetHash() != other.tx->GetHash()) return false;
    for (size_t i = 0; i < inputs.size(); ++i) inputs[i].Merge(other.inputs[i]);
    for (size_t i = 0; i < outputs.size(); ++i) outputs[i].Merge(other.outputs[i]);
    // An origin not known so far gets an empty entry from operator[], which is then filled.
    for (const auto& [origin, xpubs] : other.global_xpubs) TakeMissing(global_xpubs[origin], xpubs);
    TakeMissing(unknown, other.unknown);
    return true;
}

// Partial signatures alone do not make an input count as signed; it must have its final scripts.
size_t PsbtCountUnsignedInputs(const Psbt& psbt)
{
    return std::count_if(psbt.inputs.begin(), psbt.inputs.end(),
                         [](const PsbtInput& input) { return !input.HasFinalScripts(); });
}

// Needs at least one PSBT, as front() of an empty vector is undefined. It stops at the first that
// is for another transaction, and `result` then holds what was merged before it.
bool PsbtCombine(Psbt& result, const std::vector<Psbt>& psbts)
{
    result = psbts.front();
    return std::all_of(psbts.begin() + 1, psbts.end(),
                       [&result](const Psbt& psbt) { return result.Merge(psbt); });
}

bool PsbtFromBytes(Psbt& psbt, std::span<const unsigned char> bytes, std::string& error)
{
    DataStream stream{bytes};
    try {
        stream >> psbt;
    } catch (const std::exception& failure) {
        // Reading goes straight into `psbt`, so after a failure it may be partly filled and should
        // not be used.
        error = failure.what();
        return false;
    }
    // Bytes left over make the whole input invalid, although `psbt` has been read completely by
    // then.
    if (stream.empty()) return true;
    error = "extra data after PSBT";
    return false;
}

bool PsbtFromBase64(Psbt& psbt, std::string_view text, std::string& error)
{
    const auto bytes = Base64Decode(text);
    if (bytes) return PsbtFromBytes(psbt, *bytes, error);
    // Set only when decoding fails, in which case `psbt` has not been touched.
    error = "invalid base64";
    return false;
}

std::string PsbtToBase64(const Psbt& psbt)
{
    DataStream stream;
    stream << psbt;
    return Base64Encode(stream);
}
