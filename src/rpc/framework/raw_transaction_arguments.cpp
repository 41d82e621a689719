/*
 * Turns JSON arguments into raw transactions, destinations, spendable coins and PSBTs, and turns
 * signing outcomes back into JSON. BuildRawTransaction fills one CMutableTransaction step by step:
 * lock time, then inputs, then outputs, which pass through NormalizeRawTxOutputs and
 * ParseRawTxOutputs. For signing, LoadPrevoutsFromJson first adds the caller's previous outputs to
 * a coin map and their scripts to a provider; SignRawTransactionToJson then signs with both and
 * hands the errors to SigningResultToJson. Bad input is refused by throwing an RPC error object.
 * The functions that return RPCArg or RPCResult describe the same JSON for the help and type
 * checks, so they must change together with the code that reads or writes it.
 */
#include "rpc/framework/raw_transaction_arguments.h"

#include "address/address_text.h"
#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "primitives/script.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/protocol/request.h"
#include "script/signing/provider.h"
#include "script/signing/sign_transaction.h"
#include "util/format.h"
#include "util/hex.h"

#include <cstdint>
#include <limits>
#include <set>
#include <string>
#include <utility>

namespace {

// The highest sequence number that lets the transaction be replaced, and the highest that keeps its lock
// time.
constexpr uint32_t SEQUENCE_REPLACEABLE = 0xFFFFFFFD;
constexpr uint32_t SEQUENCE_NOT_FINAL = 0xFFFFFFFE;

// Takes a finished message. Places that must join text, such as an address to a message, throw for
// themselves, so the text is built only on failure.
void Require(bool condition, RPCErrorCode code, const char* message)
{
    if (!condition) throw JSONRPCErrorObject(code, message);
}

// Reads into 64 bits first, so that values outside the range are refused instead of wrapping:
// 4294967295 passes, while -1 and 4294967296 throw with the caller's message.
uint32_t ReadUint32(const UniValue& value, const char* out_of_range)
{
    const auto number = value.get_int<int64_t>();
    Require(number >= 0 && number <= std::numeric_limits<uint32_t>::max(), RPC_INVALID_PARAMETER,
            out_of_range);
    return static_cast<uint32_t>(number);
}

// Picks the sequence for inputs that give none of their own. An unset replaceable counts as true
// here. With replaceable false, a lock time of 500 gives 0xFFFFFFFE, because a lock time has no
// effect when all inputs are final; a lock time of 0 gives SEQUENCE_FINAL.
uint32_t DefaultSequence(uint32_t lock_time, std::optional<bool> replaceable)
{
    if (replaceable.value_or(true)) return SEQUENCE_REPLACEABLE;
    return lock_time != 0 ? SEQUENCE_NOT_FINAL : CTxIn::SEQUENCE_FINAL;
}

CTxIn ParseInput(const UniValue& input, uint32_t default_sequence)
{
    // The result is dropped: the call is here to refuse an input that is not an object before its
    // keys are looked up.
    input.get_object();
    const uint256 txid = ParseHashField(input, "txid");
    const UniValue& vout = input["vout"];
    Require(vout.IsNumber(), RPC_INVALID_PARAMETER, "Invalid parameter, missing vout key");
    const auto index = vout.get_int<int32_t>();
    Require(index >= 0, RPC_INVALID_PARAMETER, "Invalid parameter, vout cannot be negative");
    // A sequence given as a number wins over the default, even if it contradicts the replaceable
    // option; BuildRawTransaction checks for that once all inputs are in.
    const UniValue& sequence = input["sequence"];
    return CTxIn{txid, static_cast<uint32_t>(index), CScript{},
                 sequence.IsNumber()
                     ? ReadUint32(sequence, "Invalid parameter, sequence number is out of range")
                     : default_sequence};
}

// Wraps the data in a destination that carries its own script, so that data outputs travel in the
// same list as addresses and AddRawTxOutputs needs no special case. The text is read as hex: the
// number 1234 becomes the two bytes 0x12 0x34.
TxDestination ParseDataOutput(const UniValue& value)
{
    // Digits without quotes are data as well.
    const UniValue text = value.IsNumber() ? UniValue{value.get_number_text()} : value;
    return CNoDestination{ScriptFromParts(OP_RETURN, ParseHexValue(text, "Data"))};
}

CScript ParseScriptField(const UniValue& object, std::string_view key)
{
    const std::vector<unsigned char> bytes = ParseHexField(object, key);
    return CScript(bytes.begin(), bytes.end());
}

// Merges one previous output given by the caller into the coin map. A coin already known there
// must have the same script, or the call is refused with both scripts in the message.
void AddCoin(const UniValue& output, const COutPoint& outpoint, const CScript& script,
             std::map<COutPoint, UnspentCoin>& coins)
{
    // Makes an entry if the outpoint is new. The reference stays tied to the map, so the
    // assignment below updates the map itself.
    UnspentCoin& coin = coins[outpoint];
    if (!coin.IsSpent() && coin.out.scriptPubKey != script) {
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "Previous output scriptPubKey mismatch:\n" +
                                                                ScriptToAsmText(coin.out.scriptPubKey) +
                                                                "\nvs:\n" + ScriptToAsmText(script));
    }
    const UniValue* given_amount = output.Find("amount");
    // Must be read before the coin is overwritten. Without a given amount, a known coin keeps its
    // value and an unknown one gets MAX_MONEY_AMOUNT; a given amount replaces either.
    const CAmount known_amount = coin.IsSpent() ? MAX_MONEY_AMOUNT : coin.out.nValue;
    coin = UnspentCoin{CTxOut{given_amount ? AmountFromUniValue(*given_amount) : known_amount, script}, 1,
                       /*from_coinbase=*/false};
}

// Learns the script that a P2SH or P2WSH output pays to.
void AddScripts(const UniValue& output, const CScript& script_pub_key, FlatSigningProvider& provider)
{
    // Null is allowed because either script may be left out; the check after it insists on at
    // least one.
    CheckObjectKeyTypes(output,
                        {{"redeemScript", UniValue::Type::String}, {"witnessScript", UniValue::Type::String}},
                        /*allow_null=*/true);
    const UniValue& redeem_script = output["redeemScript"];
    const UniValue& witness_script = output["witnessScript"];
    Require(!redeem_script.IsNull() || !witness_script.IsNull(), RPC_INVALID_PARAMETER,
            "Missing redeemScript/witnessScript");

    // The witness script wins when both are given, since the redeem script is then expected to be
    // derivable from it.
    const CScript script =
        ParseScriptField(output, witness_script.IsNull() ? "redeemScript" : "witnessScript");
    // P2SH may be wrapped around the script's witness form.
    const CScript witness_form = ScriptForDestination(WitnessV0ScriptHash{script});
    // Both forms are stored so that a signer can follow a nested output: from the P2SH hash to the
    // witness form, and from there to the script itself. An entry already present under the same
    // id is kept.
    provider.script_map.try_emplace(ScriptId{script}, script);
    provider.script_map.try_emplace(ScriptId{witness_form}, witness_form);

    // Two different texts are accepted only if the redeem script is the P2WSH form of the witness
    // script. If the texts are equal, there is nothing to compare, and the check below decides
    // whether the script fits.
    if (!redeem_script.IsNull() && !witness_script.IsNull() &&
        redeem_script.get_str() != witness_script.get_str()) {
        Require(ParseScriptField(output, "redeemScript") == witness_form, RPC_INVALID_PARAMETER,
                "redeemScript does not correspond to witnessScript");
    }
    // A P2SH output may commit to the script directly or to its witness form. Any other output
    // that gets here is P2WSH, as LoadPrevout lets no other kind through, and must equal the
    // witness form.
    const bool pays_to_script = script_pub_key.IsP2SH()
                                    ? script_pub_key == ScriptForDestination(ScriptHash{script}) ||
                                          script_pub_key == ScriptForDestination(ScriptHash{witness_form})
                                    : script_pub_key == witness_form;
    Require(pays_to_script, RPC_INVALID_PARAMETER, "redeemScript/witnessScript does not match scriptPubKey");
}

void LoadPrevout(const UniValue& output, FlatSigningProvider* provider,
                 std::map<COutPoint, UnspentCoin>& coins)
{
    Require(output.IsObject(), RPC_DESERIALIZATION_ERROR,
            "expected object with {\"txid'\",\"vout\",\"scriptPubKey\"}");
    // Checks the types up front, so the reads below find a number for vout and strings for the two
    // hex fields.
    CheckObjectKeyTypes(output, {{"txid", UniValue::Type::String},
                                 {"vout", UniValue::Type::Number},
                                 {"scriptPubKey", UniValue::Type::String}});
    const uint256 txid = ParseHashField(output, "txid");
    const auto index = output["vout"].get_int<int32_t>();
    Require(index >= 0, RPC_DESERIALIZATION_ERROR, "vout cannot be negative");
    const CScript script = ParseScriptField(output, "scriptPubKey");
    AddCoin(output, COutPoint{txid, static_cast<uint32_t>(index)}, script, coins);
    // The redeem and witness scripts are looked at only when there is a provider to fill and the
    // output pays to a script hash. For other outputs they are not read, so leaving them out is no
    // error.
    if (provider && (script.IsP2SH() || script.IsP2WSH())) AddScripts(output, script, *provider);
}

// The keys must match the entry described in SigningResultDoc. The untranslated text is used so
// that the reply does not vary with the user's language.
UniValue InputErrorToJson(const CTxIn& input, const bilingual_str& error)
{
    UniValue witness = UniValue::Array();
    for (const auto& item : input.scriptWitness.stack) witness.Append(BytesToHex(item));
    UniValue entry = UniValue::Object();
    entry.Add("txid", input.prevout.hash.ToString());
    entry.Add("vout", input.prevout.n);
    entry.Add("witness", std::move(witness));
    entry.Add("scriptSig", BytesToHex(input.scriptSig));
    entry.Add("sequence", input.nSequence);
    entry.Add("error", error.untranslated);
    return entry;
}

} // namespace

CMutableTransaction BuildRawTransaction(const UniValue& inputs, const UniValue& outputs,
                                        const UniValue& lock_time, std::optional<bool> replaceable)
{
    CMutableTransaction tx;
    // Has to come before the inputs are added, because AddRawTxInputs derives the default sequence
    // from tx.nLockTime.
    if (!lock_time.IsNull()) tx.nLockTime = ReadUint32(lock_time, "Invalid parameter, locktime out of range");
    AddRawTxInputs(tx, inputs, replaceable);
    AddRawTxOutputs(tx, outputs);
    // Applies only when replaceable was explicitly true and there are inputs. For example, a
    // single input with sequence 4294967295 is then refused, as it does not signal replacement. An
    // unset option passes with any sequences.
    Require(!replaceable.value_or(false) || tx.vin.empty() || TxSignalsOptInReplace(CTransaction{tx}),
            RPC_INVALID_PARAMETER,
            "Invalid parameter combination: Sequence number(s) contradict replaceable option");
    return tx;
}

// Appends to the inputs the transaction already has; null adds none. The lock time must be set
// before the call.
void AddRawTxInputs(CMutableTransaction& tx, const UniValue& inputs, std::optional<bool> replaceable)
{
    if (inputs.IsNull()) return;
    const uint32_t default_sequence = DefaultSequence(tx.nLockTime, replaceable);
    for (const UniValue& input : inputs.get_array()) tx.vin.push_back(ParseInput(input, default_sequence));
}

void AddRawTxOutputs(CMutableTransaction& tx, const UniValue& outputs)
{
    for (const auto& [destination, amount] : ParseRawTxOutputs(NormalizeRawTxOutputs(outputs)))
        tx.vout.emplace_back(amount, ScriptForDestination(destination));
}

// Brings both accepted shapes to one object: [{"a": 1}, {"b": 2}] becomes {"a": 1, "b": 2}, in the
// same order. An object is returned as it is.
UniValue NormalizeRawTxOutputs(const UniValue& outputs)
{
    Require(!outputs.IsNull(), RPC_INVALID_PARAMETER, "Invalid parameter, output argument must be non-null");
    if (outputs.IsObject()) return outputs;
    UniValue normalized = UniValue::Object();
    for (const UniValue& output : outputs.get_array()) {
        Require(output.IsObject(), RPC_INVALID_PARAMETER,
                "Invalid parameter, key-value pair not an object as expected");
        Require(output.size() == 1, RPC_INVALID_PARAMETER,
                "Invalid parameter, key-value pair must contain exactly one key");
        // There is a first member because the size was just checked to be one.
        const UniValue::Member& member = output.get_object().front();
        normalized.Add(member.name, member.value);
    }
    return normalized;
}

// Keeps the order of the outputs, which becomes their order in the transaction. At most one data
// output is taken, with amount 0, and each address may occur once.
std::vector<std::pair<TxDestination, CAmount>> ParseRawTxOutputs(const UniValue& outputs)
{
    std::vector<std::pair<TxDestination, CAmount>> parsed;
    std::set<TxDestination> seen;
    bool has_data = false;
    for (const auto& [name, value] : outputs.get_object()) {
        if (name == "data") {
            Require(!has_data, RPC_INVALID_PARAMETER, "Invalid parameter, duplicate key: data");
            has_data = true;
            parsed.emplace_back(ParseDataOutput(value), 0);
            continue;
        }
        const CAmount amount = AmountFromUniValue(value);
        TxDestination destination = ParseAddress(name);
        if (!DestinationHasAddress(destination))
            throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid Quorvane address: " + name);
        // Compares parsed destinations, not names, so two spellings of one address count as
        // duplicates. The set takes a copy, which leaves the destination free to be moved into the
        // list below.
        if (!seen.insert(destination).second) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid parameter, duplicated address: " + name);
        }
        parsed.emplace_back(std::move(destination), amount);
    }
    return parsed;
}

// The provider may be null, in which case only the coins are loaded. Entries are handled in order,
// so a second one for the same outpoint must agree with the script of the first.
void LoadPrevoutsFromJson(const UniValue& previous_outputs, FlatSigningProvider* provider,
                          std::map<COutPoint, UnspentCoin>& coins)
{
    if (previous_outputs.IsNull()) return;
    for (const UniValue& output : previous_outputs.get_array()) LoadPrevout(output, provider, coins);
}

Psbt ParsePsbtArgument(const UniValue& text)
{
    Psbt psbt;
    std::string error;
    if (PsbtFromBase64(psbt, text.get_str(), error)) return psbt;
    throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "TX decode failed " + error);
}

void SignRawTransactionToJson(CMutableTransaction& tx, const FlatSigningProvider& provider,
                              const std::map<COutPoint, UnspentCoin>& coins, const UniValue& hash_type,
                              UniValue& result)
{
    const int type = ParseSighashName(hash_type);
    std::map<int, bilingual_str> errors;
    const bool complete = SignTransactionInputs(tx, provider, coins, type, errors);
    SigningResultToJson(tx, complete, coins, errors, result);
}

void SigningResultToJson(const CMutableTransaction& tx, bool complete,
                         const std::map<COutPoint, UnspentCoin>& coins,
                         const std::map<int, bilingual_str>& errors, UniValue& result)
{
    UniValue entries = UniValue::Array();
    // Errors are keyed by input index, so entries come out in input order. A missing amount throws
    // instead of being listed, and does so before the result is changed.
    for (const auto& [index, error] : errors) {
        const CTxIn& input = tx.vin.at(index);
        if (error.untranslated == "Missing amount") {
            throw JSONRPCErrorObject(RPC_TYPE_ERROR,
                                     "Missing amount for " + coins.at(input.prevout).out.ToString());
        }
        entries.Append(InputErrorToJson(input, error));
    }
    result.Set("hex", TransactionToHex(CTransaction{tx}));
    result.Set("complete", complete);
    // No new errors means no errors key is written, though one already in the result stays.
    if (entries.empty()) return;
    // Errors already in the result are kept and placed after the new ones, since Set below
    // replaces the whole array.
    if (const UniValue* earlier = result.Find("errors")) {
        for (const UniValue& entry : earlier->get_array()) entries.Append(entry);
    }
    result.Set("errors", std::move(entries));
}

// The default is a text, so an omitted argument reaches the method as null.
// DecodeTransactionArgument depends on this to tell "not given" from false.
RPCArg IsWitnessArgument()
{
    return {"iswitness", RPCArg::Type::BOOL, RPCArg::DefaultText{"depends on heuristic tests"},
            "Whether the transaction hex is a serialized witness transaction.\n"
            "If iswitness is not present, heuristic tests will be used in decoding.\n"
            "If true, only witness deserialization will be tried.\n"
            "If false, only non-witness deserialization will be tried.\n"
            "This boolean should reflect whether the transaction has inputs\n"
            "(e.g. fully valid, or on-chain transactions), if known by the caller."};
}

CMutableTransaction DecodeTransactionArgument(const UniValue& hex, const UniValue& is_witness)
{
    // Null permits both formats, true only the witness one and false only the legacy one, so at
    // least one is permitted in each case.
    const bool permit_legacy = is_witness.IsNull() || !is_witness.get_bool();
    const bool permit_witness = is_witness.IsNull() || is_witness.get_bool();
    CMutableTransaction tx;
    if (DecodeTransactionHex(tx, hex.get_str(), permit_legacy, permit_witness)) return tx;
    throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR, "TX decode failed");
}

// The names are appended to the introduction one per line, so the caller's text should lead into a
// list.
RPCArg SighashTypeArg(const std::string& introduction)
{
    std::string description = introduction;
    for (const char* name : {"DEFAULT", "ALL", "NONE", "SINGLE", "ALL|ANYONECANPAY", "NONE|ANYONECANPAY",
                             "SINGLE|ANYONECANPAY"}) {
        description += std::string{"\n       \""} + name + '"';
    }
    return {"sighashtype", RPCArg::Type::STR, RPCArg::DefaultText{R"("DEFAULT for Taproot, ALL otherwise")"},
            std::move(description)};
}

// The inner fields are those that LoadPrevout, AddCoin and AddScripts read. The two scripts are
// optional here because whether they are needed depends on scriptPubKey, which AddScripts checks.
RPCArg PreviousOutputsArg(const std::string& script_description)
{
    constexpr RPCArg::Presence REQUIRED = RPCArg::Presence::REQUIRED;
    constexpr RPCArg::Presence OPTIONAL = RPCArg::Presence::OPTIONAL_NO_DEFAULT;
    return {"prevtxs",
            RPCArg::Type::ARR,
            OPTIONAL,
            "The previous dependent transaction outputs",
            {{"",
              RPCArg::Type::OBJ,
              OPTIONAL,
              "",
              {
                  {"txid", RPCArg::Type::STR_HEX, REQUIRED, "The transaction id"},
                  {"vout", RPCArg::Type::NUM, REQUIRED, "The output number"},
                  {"scriptPubKey", RPCArg::Type::STR_HEX, REQUIRED, script_description},
                  {"redeemScript", RPCArg::Type::STR_HEX, OPTIONAL, "(required for P2SH) redeem script"},
                  {"witnessScript", RPCArg::Type::STR_HEX, OPTIONAL,
                   "(required for P2WSH or P2SH-P2WSH) witness script"},
                  {"amount", RPCArg::Type::AMOUNT, OPTIONAL,
                   "(required for Segwit and post-quantum inputs) the amount spent"},
              }}}};
}

// Describes what SigningResultToJson writes. The bare true marks errors as optional, because that
// key is absent when nothing failed.
std::vector<RPCResult> SigningResultDoc()
{
    using Type = RPCResult::Type;
    return {
        {Type::STR_HEX, "hex", "The hex-encoded raw transaction with signature(s)"},
        {Type::BOOL, "complete", "If the transaction has a complete set of signatures"},
        {Type::ARR,
         "errors",
         true,
         "Script verification errors (if there are any)",
         {{Type::OBJ,
           "",
           "",
           {
               {Type::STR_HEX, "txid", "The hash of the referenced, previous transaction"},
               {Type::NUM, "vout", "The index of the output to spent and used as input"},
               {Type::ARR, "witness", "", {{Type::STR_HEX, "witness", ""}}},
               {Type::STR_HEX, "scriptSig", "The hex-encoded signature script"},
               {Type::NUM, "sequence", "Script sequence number"},
               {Type::STR, "error", "Verification or signing error related to the input"},
           }}}},
    };
}
