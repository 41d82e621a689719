/*
 * Decodes a hex script for an RPC call and reports how it looks as an output, together with the
 * addresses of its wrapped forms. The argument becomes a CScript and is described first as it
 * stands. CanBeWrapped then decides whether hashed forms are added at all, and WitnessFormOf picks
 * the witness program, if there is one. The result grows in that order, so a script that fails a
 * step still returns the fields already added. No node state is read: the answer depends on the
 * argument alone.
 */
#include "address/address_text.h"
#include "address/destination.h"
#include "codec/json_encoding.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/raw_transaction_methods.h"
#include "script/signing/provider.h"
#include "script/templates.h"

#include <algorithm>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;
using enum ScriptTemplateType;

// Steps through whole operations, so a byte inside pushed data is not taken for an opcode. The
// walk ends when ReadScriptOp returns false, and what follows that point is not examined.
bool HasSuccessOpcode(const CScript& script)
{
    const unsigned char* cursor = script.begin();
    Opcode opcode;
    while (ReadScriptOp(cursor, script.end(), opcode)) {
        if (IsTapscriptSuccessOpcode(opcode)) return true;
    }
    return false;
}

// Whether the script makes sense behind a script hash.
bool CanBeWrapped(const CScript& script, ScriptTemplateType type)
{
    // Output forms that are themselves hashes, programs or data carriers are refused by type. The
    // other types go on to the content checks below. There is no default case, so a compiler with
    // switch warnings can point out a new template type that has not been placed here.
    switch (type) {
    case ANCHOR:
    case SCRIPTHASH:
    case NULL_DATA:
    case WITNESS_V1_TAPROOT:
    case WITNESS_UNKNOWN:
    case QUORVANE_P2QR: return false;
    case NONSTANDARD:
    case PUBKEY:
    case PUBKEYHASH:
    case MULTISIG:
    case WITNESS_V0_SCRIPTHASH:
    case WITNESS_V0_KEYHASH:
    case QUORVANE_P2QR_TIMELOCK: break;
    }
    return script.HasOnlyValidOps() && !script.IsProvablyUnspendable() && !HasSuccessOpcode(script);
}

// Of a template's solution, where numbers take one byte.
bool HasOnlyCompressedKeys(const std::vector<std::vector<unsigned char>>& solution)
{
    // A 2-of-3 multisig with compressed keys has items of 1, 33, 33, 33 and 1 bytes and passes.
    // One 65-byte uncompressed key makes the whole check fail.
    return std::ranges::all_of(solution, [](const std::vector<unsigned char>& item) {
        return item.size() == 1 ||
               (item.size() == CPubKey::COMPRESSED_SIZE && (item[0] == 0x02 || item[0] == 0x03));
    });
}

// The witness program that stands for the same conditions; none where witnesses do not allow them.
std::optional<CScript> WitnessFormOf(const CScript& script)
{
    std::vector<std::vector<unsigned char>> solution;
    const ScriptTemplateType type = MatchScriptTemplate(script, solution);
    switch (type) {
    case PUBKEY:
        // Version 0 witness programs are limited to compressed keys by policy, so a script with
        // another kind of key gets no segwit entry but keeps its p2sh address.
        if (!HasOnlyCompressedKeys(solution)) return std::nullopt;
        return ScriptForDestination(WitnessV0KeyHash{CPubKey{solution[0]}});
    // Just the hash of the key is known here, so whether the key is compressed cannot be checked.
    // The same 20 bytes are reused as the witness key hash.
    case PUBKEYHASH: return ScriptForDestination(WitnessV0KeyHash{Blob160{solution[0]}});
    case MULTISIG:
        if (!HasOnlyCompressedKeys(solution)) return std::nullopt;
        // Multisig that passes the key check is hashed as a whole script, just like a nonstandard
        // one.
        [[fallthrough]];
    case NONSTANDARD: return ScriptForDestination(WitnessV0ScriptHash{script});
    // Reached, among others, by scripts that are already version 0 witness programs: CanBeWrapped
    // accepts them for p2sh, but they are not wrapped in a second witness layer.
    default: return std::nullopt;
    }
}

std::string ScriptHashAddress(const CScript& script) { return DestinationToAddress(ScriptHash{script}); }

UniValue DecodeScript(const UniValue& hex)
{
    CScript script;
    // An empty argument skips the hex parser and is decoded as an empty script.
    if (!hex.get_str().empty()) {
        const std::vector<unsigned char> bytes = ParseHexValue(hex, "argument");
        script = CScript(bytes.begin(), bytes.end());
    }
    UniValue result = UniValue::Object();
    ScriptPubKeyToJson(script, result, /*include_hex=*/false, /*include_address=*/true);
    // From here on the fields are optional in the help, because this return leaves them out.
    if (!CanBeWrapped(script, MatchScriptTemplate(script))) return result;

    result.Add("p2sh", ScriptHashAddress(script));
    if (const std::optional<CScript> witness_form = WitnessFormOf(script)) {
        // Lets the descriptor show what is behind the hash.
        FlatSigningProvider provider;
        provider.script_map[ScriptId{script}] = script;
        UniValue segwit = UniValue::Object();
        // The hex is included here because the caller has not seen the program's bytes, while the
        // top level omits what was passed in.
        ScriptPubKeyToJson(*witness_form, segwit, /*include_hex=*/true, /*include_address=*/true, &provider);
        // Hashes the witness program, not the script that was passed in, so this address differs
        // from the p2sh one above.
        segwit.Add("p2sh-segwit", ScriptHashAddress(*witness_form));
        result.Add("segwit", std::move(segwit));
    }
    return result;
}

std::string TypeDescription()
{
    std::string names;
    // Counts through the enumerators as integers, which needs them to run without gaps from 0 to
    // WITNESS_UNKNOWN. A type numbered after that one would not be listed.
    for (int type = 0; type <= static_cast<int>(WITNESS_UNKNOWN); ++type) {
        if (type > 0) names += ", ";
        names += TemplateTypeName(static_cast<ScriptTemplateType>(type));
    }
    return "The output type (e.g. " + names + ")";
}

} // namespace

RPCHelpMan decodescript()
{
    constexpr const char* ADDRESS = "The Quorvane address (only if a well-defined address exists)";
    return {
        "decodescript",
        "\nDecode a hex-encoded script.\n",
        {{"hexstring", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "the hex-encoded script"}},
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "asm", "Disassembly of the script"},
                {Type::STR, "desc", "Inferred descriptor for the script"},
                {Type::STR, "type", TypeDescription()},
                {Type::STR, "address", true, ADDRESS},
                {Type::STR, "p2sh", true,
                 "address of P2SH script wrapping this redeem script (not returned for types that should not "
                 "be wrapped)"},
                {Type::OBJ,
                 "segwit",
                 true,
                 "Result of a witness output script wrapping this redeem script (not returned for types that "
                 "should not be wrapped)",
                 {
                     {Type::STR, "asm", "Disassembly of the output script"},
                     {Type::STR_HEX, "hex", "The raw output script bytes, hex-encoded"},
                     {Type::STR, "type",
                      "The type of the output script (e.g. witness_v0_keyhash or witness_v0_scripthash)"},
                     {Type::STR, "address", true, ADDRESS},
                     {Type::STR, "desc", "Inferred descriptor for the script"},
                     {Type::STR, "p2sh-segwit",
                      "address of the P2SH script wrapping this witness redeem script"},
                 }},
            }},
        BothExamples("decodescript", "\"hexstring\""),
        [](const RPCCall& call) { return DecodeScript(call["hexstring"]); },
    };
}
