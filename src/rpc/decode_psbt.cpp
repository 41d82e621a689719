/*
 * Turns a parsed PSBT into JSON in two ways: decodepsbt shows the records it holds, analyzepsbt
 * shows what its inputs still lack and which role acts next. The functions with ToJSON in their
 * names return a new value, while those starting with Add write fields into an object of the
 * caller, or nothing where the record is absent. PsbtToJSON walks the inputs and outputs once,
 * converting each and summing amounts for the fee on the way. Neither method touches the node's
 * chain state in its handler; both work from the argument.
 */
#include "address/base58.h"
#include "codec/json_encoding.h"
#include "keys/key_path.h"
#include "psbt/psbt.h"
#include "psbt/psbt_analysis.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "rpc/psbt_descriptions.h"
#include "rpc/raw_transaction_methods.h"
#include "util/hex.h"

#include <array>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

// Records as JSON. All bytes stand in the order in which they are stored.

UniValue HexList(const auto& items)
{
    // Takes any container whose items BytesToHex accepts, and keeps its order. An empty one gives
    // an empty array. A uint256 such as a leaf hash is printed unreversed, unlike the usual
    // display of a txid.
    UniValue list = UniValue::Array();
    for (const auto& item : items) list.Append(BytesToHex(item));
    return list;
}

// Names and values are bytes.
UniValue HexMap(const auto& records)
{
    UniValue object = UniValue::Object();
    for (const auto& [name, value] : records) object.Add(BytesToHex(name), BytesToHex(value));
    return object;
}

// Shared by the global map, the inputs and the outputs. The entries follow the sort order of the
// set, not the order in which the PSBT listed them.
UniValue ProprietaryToJSON(const std::set<PsbtProprietary>& records)
{
    UniValue list = UniValue::Array();
    for (const PsbtProprietary& record : records) {
        UniValue entry = UniValue::Object();
        entry.Add("identifier", BytesToHex(record.identifier));
        entry.Add("subtype", record.subtype);
        entry.Add("key", BytesToHex(record.key));
        entry.Add("value", BytesToHex(record.value));
        list.Append(std::move(entry));
    }
    return list;
}

// Gives plain, taproot and global keys the same two fields for where they derive from.
void AddOrigin(const KeyOrigin& origin, UniValue& entry)
{
    entry.Add("master_fingerprint", BytesToHex(origin.fingerprint));
    entry.Add("path", KeyPathToString(origin.path, /*apostrophe=*/false));
}

UniValue KeyPathsToJSON(const std::map<CPubKey, KeyOrigin>& derivations)
{
    UniValue list = UniValue::Array();
    for (const auto& [key, origin] : derivations) {
        UniValue entry = UniValue::Object();
        entry.Add("pubkey", BytesToHex(key));
        AddOrigin(origin, entry);
        list.Append(std::move(entry));
    }
    return list;
}

// Differs from KeyPathsToJSON by leaf_hashes, the leaves in which the key takes part. The field is
// written even when the set is empty, as it is for a key that serves just as the internal key.
UniValue TaprootKeyPathsToJSON(const std::map<XOnlyKey, std::pair<std::set<uint256>, KeyOrigin>>& derivations)
{
    UniValue list = UniValue::Array();
    for (const auto& [key, leaves_and_origin] : derivations) {
        UniValue entry = UniValue::Object();
        entry.Add("pubkey", BytesToHex(key));
        AddOrigin(leaves_and_origin.second, entry);
        entry.Add("leaf_hashes", HexList(leaves_and_origin.first));
        list.Append(std::move(entry));
    }
    return list;
}

// The address is asked for with the script of a witness UTXO alone, as that one is an output
// script. Redeem and witness scripts go without.
UniValue ScriptToJSON(const CScript& script, bool with_address = false)
{
    UniValue object = UniValue::Object();
    ScriptPubKeyToJson(script, object, /*include_hex=*/true, with_address);
    return object;
}

// Serves both the PSBT's own transaction and the previous transactions of inputs. The raw hex of
// the whole transaction is left out.
UniValue TransactionToJSON(const CTransaction& tx)
{
    UniValue object = UniValue::Object();
    TxToUniv(tx, /*block_hash=*/uint256{}, object, /*include_hex=*/false);
    return object;
}

// The two forms are independent: an input may carry either, both or neither, and what is there is
// shown. Which of them counts for the fee is decided in SpentAmount.
void AddSpentOutput(const PsbtInput& input, UniValue& result)
{
    if (!input.witness_utxo.IsNull()) {
        UniValue output = UniValue::Object();
        output.Add("amount", AmountToUniv(input.witness_utxo.nValue));
        output.Add("scriptPubKey", ScriptToJSON(input.witness_utxo.scriptPubKey, /*with_address=*/true));
        result.Add("witness_utxo", std::move(output));
    }
    if (input.non_witness_utxo) result.Add("non_witness_utxo", TransactionToJSON(*input.non_witness_utxo));
}

// Works for PsbtInput and PsbtOutput alike, because both name these three fields the same.
// Renaming one in just one of the types breaks the build here.
void AddScripts(const auto& record, UniValue& result)
{
    if (!record.redeem_script.empty()) result.Add("redeem_script", ScriptToJSON(record.redeem_script));
    if (!record.witness_script.empty()) result.Add("witness_script", ScriptToJSON(record.witness_script));
    if (!record.bip32_derivs.empty()) result.Add("bip32_derivs", KeyPathsToJSON(record.bip32_derivs));
}

void AddFinalScripts(const PsbtInput& input, UniValue& result)
{
    if (!input.final_scriptSig.empty()) {
        UniValue script = UniValue::Object();
        // With decode_sighash the asm text names the sighash type at the end of a signature
        // instead of leaving it as a raw byte; the hex beside it stays exact.
        script.Add("asm", ScriptToAsmText(input.final_scriptSig, /*decode_sighash=*/true));
        script.Add("hex", BytesToHex(input.final_scriptSig));
        result.Add("final_scriptSig", std::move(script));
    }
    if (!input.final_scriptwitness.IsNull()) {
        // Stack items keep their order. An empty item, such as the dummy element of a multisig
        // witness, appears as an empty string and must not be dropped, since positions matter.
        result.Add("final_scriptwitness", HexList(input.final_scriptwitness.stack));
    }
}

void AddPreimages(const PsbtInput& input, UniValue& result)
{
    // Each map goes from hash to preimage, so the hash becomes the field name. An empty map adds
    // no field at all.
    const auto add = [&result](const char* name, const auto& preimages) {
        if (!preimages.empty()) result.Add(name, HexMap(preimages));
    };
    add("ripemd160_preimages", input.ripemd160_preimages);
    add("sha256_preimages", input.sha256_preimages);
    add("hash160_preimages", input.hash160_preimages);
    add("hash256_preimages", input.hash256_preimages);
}

UniValue LeafSignaturesToJSON(const PsbtInput& input)
{
    UniValue list = UniValue::Array();
    // The map is keyed by public key and leaf hash together, so a key that signed for two leaves
    // gives two entries with the same pubkey.
    for (const auto& [key_and_leaf, signature] : input.taproot_script_path_sigs) {
        UniValue entry = UniValue::Object();
        entry.Add("pubkey", BytesToHex(key_and_leaf.first));
        entry.Add("leaf_hash", BytesToHex(key_and_leaf.second));
        entry.Add("sig", BytesToHex(signature));
        list.Append(std::move(entry));
    }
    return list;
}

UniValue LeafScriptsToJSON(const PsbtInput& input)
{
    UniValue list = UniValue::Array();
    // The map is keyed by script and leaf version. A script that stands at several places of the
    // tree has one control block for each, which is why they form a list.
    for (const auto& [leaf, control_blocks] : input.taproot_scripts) {
        UniValue entry = UniValue::Object();
        entry.Add("script", BytesToHex(leaf.first));
        entry.Add("leaf_ver", leaf.second);
        entry.Add("control_blocks", HexList(control_blocks));
        list.Append(std::move(entry));
    }
    return list;
}

void AddTaprootInputData(const PsbtInput& input, UniValue& result)
{
    if (!input.taproot_key_path_sig.empty()) {
        result.Add("taproot_key_path_sig", BytesToHex(input.taproot_key_path_sig));
    }
    if (!input.taproot_script_path_sigs.empty()) {
        result.Add("taproot_script_path_sigs", LeafSignaturesToJSON(input));
    }
    if (!input.taproot_scripts.empty()) result.Add("taproot_scripts", LeafScriptsToJSON(input));
    if (!input.taproot_bip32_derivs.empty()) {
        result.Add("taproot_bip32_derivs", TaprootKeyPathsToJSON(input.taproot_bip32_derivs));
    }
    if (!input.taproot_internal_key.IsNull()) {
        result.Add("taproot_internal_key", BytesToHex(input.taproot_internal_key));
    }
    // A null root counts as absent. An output that can be spent by key alone has no script tree
    // and so no root to show.
    if (!input.taproot_merkle_root.IsNull()) {
        result.Add("taproot_merkle_root", BytesToHex(input.taproot_merkle_root));
    }
}

// For inputs and outputs empty records are left out, whereas PsbtToJSON writes the global ones
// even when they are empty.
void AddForeignRecords(const auto& record, UniValue& result)
{
    if (!record.proprietary.empty()) result.Add("proprietary", ProprietaryToJSON(record.proprietary));
    if (!record.unknown.empty()) result.Add("unknown", HexMap(record.unknown));
}

UniValue InputToJSON(const PsbtInput& input)
{
    UniValue result = UniValue::Object();
    AddSpentOutput(input, result);
    if (!input.partial_signatures.empty()) {
        UniValue signatures = UniValue::Object();
        // The map is ordered by key ID, yet the JSON names each signature by its full public key.
        // The fields therefore come in the order of the IDs, not of the keys shown.
        for (const auto& [id, key_and_signature] : input.partial_signatures) {
            signatures.Add(BytesToHex(key_and_signature.first), BytesToHex(key_and_signature.second));
        }
        result.Add("partial_signatures", std::move(signatures));
    }
    // Tests whether a type is present, not its value, so a stored SIGHASH_DEFAULT, which is 0, is
    // still shown.
    if (input.sighash) {
        result.Add("sighash", SighashTypeToString(static_cast<unsigned char>(*input.sighash)));
    }
    AddScripts(input, result);
    AddFinalScripts(input, result);
    AddPreimages(input, result);
    AddTaprootInputData(input, result);
    AddForeignRecords(input, result);
    return result;
}

UniValue TaprootTreeToJSON(const PsbtOutput& output)
{
    UniValue list = UniValue::Array();
    // The order of the leaves carries meaning: it is depth first, and together with the depths it
    // fixes the shape of the tree. Depths 1, 2, 2 stand for one leaf beside a branch that holds
    // two. Sorting the list would lose that.
    for (const auto& [depth, leaf_version, script] : output.taproot_tree) {
        UniValue leaf = UniValue::Object();
        leaf.Add("depth", depth);
        leaf.Add("leaf_ver", leaf_version);
        leaf.Add("script", BytesToHex(script));
        list.Append(std::move(leaf));
    }
    return list;
}

UniValue OutputToJSON(const PsbtOutput& output)
{
    UniValue result = UniValue::Object();
    AddScripts(output, result);
    if (!output.taproot_internal_key.IsNull()) {
        result.Add("taproot_internal_key", BytesToHex(output.taproot_internal_key));
    }
    if (!output.taproot_tree.empty()) result.Add("taproot_tree", TaprootTreeToJSON(output));
    if (!output.taproot_bip32_derivs.empty()) {
        result.Add("taproot_bip32_derivs", TaprootKeyPathsToJSON(output.taproot_bip32_derivs));
    }
    AddForeignRecords(output, result);
    return result;
}

UniValue GlobalXpubsToJSON(const Psbt& psbt)
{
    UniValue list = UniValue::Array();
    // The map groups extended keys by origin, and the JSON is flat. One origin with two keys
    // yields two entries that repeat the same fingerprint and path.
    for (const auto& [origin, xpubs] : psbt.global_xpubs) {
        for (const ExtPubKey& xpub : xpubs) {
            // The array has exactly the size of the versioned form; Base58CheckEncode then adds
            // the checksum to these bytes.
            std::array<unsigned char, ExtPubKey::VERSIONED_SIZE> bytes;
            xpub.EncodeWithVersion(bytes);
            UniValue entry = UniValue::Object();
            entry.Add("xpub", Base58CheckEncode(bytes));
            AddOrigin(origin, entry);
            list.Append(std::move(entry));
        }
    }
    return list;
}

// A sum that is gone as soon as an amount or the sum itself makes no sense.
void AddAmount(std::optional<CAmount>& sum, const std::optional<CAmount>& amount)
{
    // The order of the tests matters. The amount is checked before it is added, and the sum so far
    // passed the same check or is the initial 0, so the addition cannot overflow. Adding 7 to 5
    // gives 12; a missing amount next empties the sum, and a later 3 leaves it empty.
    const bool sound = sum && amount && MoneyRange(*amount) && MoneyRange(*sum + *amount);
    sum = sound ? std::optional{*sum + *amount} : std::nullopt;
}

// The previous transaction knows better than the witness UTXO.
std::optional<CAmount> SpentAmount(const PsbtInput& input, const CTxIn& tx_input)
{
    if (input.non_witness_utxo) return input.non_witness_utxo->vout[tx_input.prevout.n].nValue;
    if (!input.witness_utxo.IsNull()) return input.witness_utxo.nValue;
    // An input without either form of UTXO has no known amount. AddAmount then drops the whole
    // sum, and with it the fee.
    return std::nullopt;
}

UniValue PsbtToJSON(const Psbt& psbt)
{
    std::optional<CAmount> spent = 0;
    UniValue inputs = UniValue::Array();
    // Inputs of the PSBT and of its transaction are matched by position, so both lists need the
    // same length. The same holds for the outputs below.
    for (size_t i = 0; i < psbt.inputs.size(); ++i) {
        inputs.Append(InputToJSON(psbt.inputs[i]));
        AddAmount(spent, SpentAmount(psbt.inputs[i], psbt.tx->vin[i]));
    }
    std::optional<CAmount> paid = 0;
    UniValue outputs = UniValue::Array();
    for (size_t i = 0; i < psbt.outputs.size(); ++i) {
        outputs.Append(OutputToJSON(psbt.outputs[i]));
        AddAmount(paid, psbt.tx->vout[i].nValue);
    }

    UniValue result = UniValue::Object();
    result.Add("tx", TransactionToJSON(CTransaction{*psbt.tx}));
    result.Add("global_xpubs", GlobalXpubsToJSON(psbt));
    // A PSBT without a version record is reported as version 0.
    result.Add("psbt_version", psbt.VersionOrZero());
    result.Add("proprietary", ProprietaryToJSON(psbt.proprietary));
    result.Add("unknown", HexMap(psbt.unknown));
    result.Add("inputs", std::move(inputs));
    result.Add("outputs", std::move(outputs));
    // Shown when both sums survived. With 150000 spent and 148000 paid the fee is 2000; one input
    // of unknown amount leaves the field out, since a partial sum would give a wrong fee.
    if (spent && paid) result.Add("fee", AmountToUniv(*spent - *paid));
    return result;
}

// analyzepsbt

UniValue MissingToJSON(const PsbtInputAnalysis& input)
{
    // Stays empty when nothing is missing, which AnalysisToJSON uses to leave the whole field out.
    // Keys and signatures are listed by key ID and scripts by their hash, since the things
    // themselves are what the PSBT lacks.
    UniValue missing = UniValue::Object();
    if (!input.absent_pubkeys.empty()) missing.Add("pubkeys", HexList(input.absent_pubkeys));
    if (!input.absent_redeem_script.IsNull()) {
        missing.Add("redeemscript", BytesToHex(input.absent_redeem_script));
    }
    if (!input.absent_witness_script.IsNull()) {
        missing.Add("witnessscript", BytesToHex(input.absent_witness_script));
    }
    if (!input.absent_sigs.empty()) missing.Add("signatures", HexList(input.absent_sigs));
    return missing;
}

UniValue AnalysisToJSON(const PsbtAnalysis& analysis)
{
    UniValue inputs = UniValue::Array();
    for (const PsbtInputAnalysis& input : analysis.inputs) {
        UniValue entry = UniValue::Object();
        entry.Add("has_utxo", input.has_utxo);
        entry.Add("is_final", input.is_final);
        entry.Add("next", PsbtRoleText(input.next));
        UniValue missing = MissingToJSON(input);
        if (!missing.empty()) entry.Add("missing", std::move(missing));
        inputs.Append(std::move(entry));
    }
    UniValue result = UniValue::Object();
    // A PSBT without inputs gets no list at all, in contrast to decodepsbt, where the list would
    // be there and empty.
    if (!inputs.empty()) result.Add("inputs", std::move(inputs));
    if (analysis.estimated_vsize) result.Add("estimated_vsize", *analysis.estimated_vsize);
    if (analysis.estimated_feerate) {
        // The rate is given per 1000 virtual bytes: a fee of 2000 for 250 of them makes 8000.
        result.Add("estimated_feerate", AmountToUniv(analysis.estimated_feerate->FeePerKvB()));
    }
    if (analysis.fee) result.Add("fee", AmountToUniv(*analysis.fee));
    // The role for the PSBT as a whole, written in every case, next to the role each input has of
    // its own.
    result.Add("next", PsbtRoleText(analysis.next));
    if (!analysis.error.empty()) result.Add("error", analysis.error);
    return result;
}

// Describes what MissingToJSON writes. Names must agree between the two, and each field is marked
// optional because it appears just when something of its kind is missing.
RPCResult MissingResult()
{
    return {Type::OBJ,
            "missing",
            true,
            "Things that are missing that are required to complete this input",
            {
                {Type::ARR,
                 "pubkeys",
                 true,
                 "",
                 {{Type::STR_HEX, "keyid",
                   "Public key ID, hash160 of the public key, of a public key whose BIP 32 derivation path "
                   "is missing"}}},
                {Type::ARR,
                 "signatures",
                 true,
                 "",
                 {{Type::STR_HEX, "keyid",
                   "Public key ID, hash160 of the public key, of a public key whose signature is missing"}}},
                {Type::STR_HEX, "redeemscript", true, "Hash160 of the redeem script that is missing"},
                {Type::STR_HEX, "witnessscript", true, "SHA256 of the witness script that is missing"},
            }};
}

} // namespace

// The fields are described by DecodedPsbtDoc, so a field added in PsbtToJSON or the functions
// below it needs an entry there too.
RPCHelpMan decodepsbt()
{
    return {
        "decodepsbt",
        "Return a JSON object representing the serialized, base64-encoded partially signed Quorvane "
        "transaction.",
        {{"psbt", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The PSBT base64 string"}},
        ObjectResult(DecodedPsbtDoc()),
        RPCExampleText{FormatCliExample("decodepsbt", "\"psbt\"")},
        [](const RPCCall& call) { return PsbtToJSON(ParsePsbtArgument(call["psbt"])); },
    };
}

// The description here has to follow AnalysisToJSON field by field. The fields marked optional are
// the ones that a PSBT with missing UTXOs, no inputs or no error may lack.
RPCHelpMan analyzepsbt()
{
    const std::string unit = COIN_NAME;
    return {
        "analyzepsbt",
        "\nAnalyzes and provides information about the current status of a PSBT and its inputs\n",
        {{"psbt", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "A base64 string of a PSBT"}},
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::ARR,
                 "inputs",
                 true,
                 "",
                 {{Type::OBJ,
                   "",
                   "",
                   {
                       {Type::BOOL, "has_utxo", "Whether a UTXO is provided"},
                       {Type::BOOL, "is_final", "Whether the input is finalized"},
                       MissingResult(),
                       {Type::STR, "next", true, "Role of the next person that this input needs to go to"},
                   }}}},
                {Type::NUM, "estimated_vsize", true, "Estimated vsize of the final signed transaction"},
                {Type::AMOUNT, "estimated_feerate", true,
                 "Estimated feerate of the final signed transaction in " + unit +
                     "/kvB. Shown only if all UTXO slots in the PSBT have been filled"},
                {Type::AMOUNT, "fee", true,
                 "The transaction fee paid. Shown only if all UTXO slots in the PSBT have been filled"},
                {Type::STR, "next", "Role of the next person that this psbt needs to go to"},
                {Type::STR, "error", true, "Error message (if there is one)"},
            }},
        RPCExampleText{FormatCliExample("analyzepsbt", "\"psbt\"")},
        [](const RPCCall& call) { return AnalysisToJSON(PsbtAnalyze(ParsePsbtArgument(call["psbt"]))); },
    };
}
