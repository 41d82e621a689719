/*
 * Turns one importmulti request into an ImportRequestData and stores nothing in the wallet itself.
 * A request with an output script goes through DecodeScriptImportRequest, which reads the script
 * or address, the optional inner scripts and the keys, then lets a ScriptWalk find out which of
 * them the output needs. A request with a descriptor goes through ProcessImportDescriptor, which
 * expands each branch at each position of its range and merges the results. Refuse ends the
 * request with an error, while a walk that gives an error text only makes the output non-solvable:
 * it is still imported, with a warning and without its keys and inner scripts.
 */
#include "address/address_text.h"
#include "address/output_type.h"
#include "rpc/framework/argument_parsing.h"
#include "script/descriptor/descriptor.h"
#include "script/templates.h"
#include "util/hex.h"
#include "wallet/rpc/import_helpers.h"
#include "wallet/rpc/multi_import.h"
#include "wallet/rpc/wallet_requests.h"

#include <algorithm>
#include <string>
#include <string_view>

namespace wallet {

namespace {

// An absent flag reads the same as one given as false. Code that must tell the two apart has to
// use Find, as ProcessImportDescriptor does for "internal".
bool ReadFlag(const UniValue& request, std::string_view name)
{
    const UniValue* const flag = request.Find(name);
    return flag && flag->get_bool();
}

const std::vector<UniValue>& ReadList(const UniValue& request, std::string_view name)
{
    // Static because the function returns a reference; a local list would be gone by the time the
    // caller loops over it.
    static const std::vector<UniValue> EMPTY;
    const UniValue* const list = request.Find(name);
    return list ? list->get_array() : EMPTY;
}

// Validity is settled here, so both import paths can compute a public key from the result without
// testing it again.
CKey ReadPrivateKey(const UniValue& text)
{
    CKey key = PrivKeyFromWif(text.get_str());
    if (!key.IsValid()) Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Invalid private key encoding");
    return key;
}

// Gives advice only and changes nothing in the import. It stays silent when the flag and the keys
// agree, that is, when exactly one of the two arguments is true.
void WarnOfSpendability(bool watch_only, bool spendable, UniValue& warnings)
{
    if (!watch_only && !spendable) {
        warnings.Append("Some private keys are missing, outputs will be considered watchonly. If this is "
                        "intentional, specify the watchonly flag.");
    }
    if (watch_only && spendable) {
        warnings.Append("All private keys are provided, outputs will be considered spendable. If this is "
                        "intentional, do not specify the watchonly flag.");
    }
}

// ---- An output script, and what stands in it ----

// Of all branches together, as many as one may have.
constexpr int64_t MAX_POSITIONS = 1'000'000;

// Where the script being looked at stands. P2SH is refused inside either wrapper and P2WSH inside
// itself, so the deepest walk is TOP, INSIDE_P2SH, INSIDE_P2WSH, and the recursion ends after
// three levels at most.
enum class ScriptContext { TOP, INSIDE_P2SH, INSIDE_P2WSH };

// Looks which of the given scripts and keys an output needs. Every Walk gives an error text, empty when the
// script is understood.
class ScriptWalk
{
public:
    explicit ScriptWalk(std::set<CScript>& scripts_to_import) : m_scripts_to_import{scripts_to_import} {}

    // Set redeem_script and witness_script before the first call, which is made with TOP; the
    // nested calls come from the two methods for wrapped scripts. An empty answer does not say
    // that the keys are at hand: the caller still has to look up those marked true in
    // keys_in_script.
    std::string RecurseImportData(const CScript& script, ScriptContext context);

    // Taken out when the output names them.
    std::optional<CScript> redeem_script;
    std::optional<CScript> witness_script;
    // True for those that must be known to solve the output.
    std::map<CKeyID, bool> keys_in_script;

private:
    std::string WalkRedeemScript(const ScriptId& id, ScriptContext context);
    std::string WalkWitnessScript(const CScript& script, const uint256& hash, ScriptContext context);
    void AddWitnessKey(const CScript& script, const CKeyID& id, ScriptContext context);

    // Belongs to the caller and must outlive the walk. Scripts are added while the walk goes on,
    // so after an error text it may hold part of a solution, and the caller has to clear it.
    std::set<CScript>& m_scripts_to_import;
};

std::string ScriptWalk::RecurseImportData(const CScript& script, ScriptContext context)
{
    std::vector<std::vector<unsigned char>> solutions;
    switch (MatchScriptTemplate(script, solutions)) {
    case ScriptTemplateType::PUBKEY:
        // The script holds the whole public key, so nobody has to supply it to solve the output,
        // hence false. The id is noted all the same, to match private keys against it.
        keys_in_script.emplace(CPubKey{solutions[0]}.ComputeKeyId(), false);
        return "";
    // The script shows only the hash of the key. Without the public key, given directly or
    // computed from a private key, the output can't be solved, hence true.
    case ScriptTemplateType::PUBKEYHASH: keys_in_script[CKeyID{Blob160{solutions[0]}}] = true; return "";
    case ScriptTemplateType::MULTISIG:
        // The first and the last entry are not keys. With five entries, i takes 1, 2 and 3.
        // Writing the test as i + 1 < size also keeps an empty list from wrapping around below
        // zero. A key that comes twice gets one entry, as emplace leaves the existing one alone.
        for (size_t i = 1; i + 1 < solutions.size(); ++i) {
            keys_in_script.emplace(CPubKey{solutions[i]}.ComputeKeyId(), false);
        }
        return "";
    case ScriptTemplateType::SCRIPTHASH: return WalkRedeemScript(ScriptId{Blob160{solutions[0]}}, context);
    case ScriptTemplateType::WITNESS_V0_SCRIPTHASH:
        return WalkWitnessScript(script, uint256{solutions[0]}, context);
    case ScriptTemplateType::WITNESS_V0_KEYHASH:
        AddWitnessKey(script, CKeyID{Blob160{solutions[0]}}, context);
        return "";
    case ScriptTemplateType::NULL_DATA: return "unspendable script";
    case ScriptTemplateType::ANCHOR: return "unrecognized script";
    case ScriptTemplateType::NONSTANDARD:
    case ScriptTemplateType::WITNESS_V1_TAPROOT:
    case ScriptTemplateType::WITNESS_UNKNOWN:
    case ScriptTemplateType::QUORVANE_P2QR:
    case ScriptTemplateType::QUORVANE_P2QR_TIMELOCK: break;
    }
    return "";
}

std::string ScriptWalk::WalkRedeemScript(const ScriptId& id, ScriptContext context)
{
    // Forbidden nesting throws and ends the request, unlike the texts returned further down, which
    // let the output be imported as non-solvable.
    if (context == ScriptContext::INSIDE_P2SH) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Trying to nest P2SH inside another P2SH");
    }
    if (context == ScriptContext::INSIDE_P2WSH) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Trying to nest P2SH inside a P2WSH");
    }
    // Emptying the member marks the script as used. KeepRelevant warns about whatever is still
    // there after a successful walk, so a plain read here would bring a false warning.
    const auto script = std::exchange(redeem_script, std::nullopt);
    if (!script) return "missing redeemscript";
    if (ScriptId{*script} != id) return "redeemScript does not match the scriptPubKey";
    m_scripts_to_import.insert(*script);
    return RecurseImportData(*script, ScriptContext::INSIDE_P2SH);
}

std::string ScriptWalk::WalkWitnessScript(const CScript& script, const uint256& hash, ScriptContext context)
{
    if (context == ScriptContext::INSIDE_P2WSH) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Trying to nest P2WSH inside another P2WSH");
    }
    const auto inner = std::exchange(witness_script, std::nullopt);
    if (!inner) return "missing witnessscript";
    // P2WSH commits to the 32-byte SHA256 of the script, while a ScriptId is the 20-byte RIPEMD160
    // of that SHA256. Bringing the witness hash into the form of a ScriptId makes the two
    // comparable.
    if (ScriptId{*inner} != ScriptIdFromWitnessHash(WitnessV0ScriptHash{hash})) {
        return "witnessScript does not match the scriptPubKey or redeemScript";
    }
    // Under P2SH this same script is the redeem script, which WalkRedeemScript has already
    // inserted. Only a bare P2WSH output still has to be added.
    if (context == ScriptContext::TOP) m_scripts_to_import.insert(script);
    m_scripts_to_import.insert(*inner);
    return RecurseImportData(*inner, ScriptContext::INSIDE_P2WSH);
}

// A P2WPKH program shows just a key hash, so the public key is required as for P2PKH. The program
// is inserted only at the top, for the same reason as in WalkWitnessScript.
void ScriptWalk::AddWitnessKey(const CScript& script, const CKeyID& id, ScriptContext context)
{
    if (context == ScriptContext::INSIDE_P2WSH) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Trying to nest P2WPKH inside P2WSH");
    }
    keys_in_script[id] = true;
    if (context == ScriptContext::TOP) m_scripts_to_import.insert(script);
}

// The message comes from the caller, so that each kind of script is named in its own error.
CScript ParseScript(const std::string& hex, const std::string& error)
{
    if (!IsHexString(hex)) Refuse(RPC_INVALID_ADDRESS_OR_KEY, error);
    const std::vector<unsigned char> bytes = ParseHexBytes(hex);
    return CScript(bytes.begin(), bytes.end());
}

std::optional<CScript> ReadOptionalScript(const UniValue& request, std::string_view name, const char* title)
{
    const UniValue* const text = request.Find(name);
    // An empty string counts as absent. It neither fails the hex test nor makes the request look
    // as if it had solving data.
    if (!text || text->get_str().empty()) return {};
    return ParseScript(text->get_str(),
                       std::string{"Invalid "} + title + " \"" + text->get_str() + "\": must be hex string");
}

CScript ScriptForAddress(const std::string& address)
{
    const TxDestination destination = ParseAddress(address);
    // Text that is no address shows up as a destination without one, so this test has to come
    // before the destination is used.
    if (!DestinationHasAddress(destination)) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Invalid address \"" + address + "\"");
    }
    if (OutputTypeForDestination(destination) == OutputType::BECH32M) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Bech32m addresses cannot be imported into legacy wallets");
    }
    return ScriptForDestination(destination);
}

CScript ReadOutputScript(const UniValue& request, bool internal)
{
    const UniValue& source = request["scriptPubKey"];
    // An object without "address" is neither of the two accepted forms and is refused just below.
    const bool is_address = source.IsObject() && source.Find("address");
    if (!is_address && !source.IsString()) {
        Refuse(RPC_INVALID_PARAMETER, "scriptPubKey must be string with script or JSON with address string");
    }
    const std::string& text = is_address ? source["address"].get_str() : source.get_str();
    if (request.Find("range")) {
        Refuse(RPC_INVALID_PARAMETER, "Range should not be specified for a non-descriptor import");
    }
    if (is_address) return ScriptForAddress(text);

    CScript script = ParseScript(text, "Invalid scriptPubKey \"" + text + "\"");
    TxDestination destination;
    // A script that yields no destination is accepted only when the request marks it as internal.
    // The destination itself is not used any further.
    if (!DestinationFromScript(script, destination) && !internal) {
        Refuse(RPC_INVALID_PARAMETER, "Internal must be set to true for nonstandard scriptPubKey imports.");
    }
    return script;
}

// Public keys are read first because a private key then removes its public counterpart, leaving
// each id in one of the two maps. An id given both ways still stays in public_key_order.
void ReadKeys(const UniValue& request, bool internal, ImportRequestData& import)
{
    for (const UniValue& text : ReadList(request, "pubkeys")) {
        const CPubKey pubkey = HexToPublicKey(text.get_str());
        import.public_keys.emplace(pubkey.ComputeKeyId(), pubkey);
        import.public_key_order.emplace_back(pubkey.ComputeKeyId(), internal);
    }
    for (const UniValue& text : ReadList(request, "keys")) {
        CKey key = ReadPrivateKey(text);
        const CKeyID id = key.ComputePubKey().ComputeKeyId();
        import.public_keys.erase(id);
        import.private_keys.emplace(id, std::move(key));
    }
}

// Drops what the output does not use.
void KeepRelevant(const ScriptWalk& walk, ImportRequestData& import, UniValue& warnings)
{
    if (walk.redeem_script) warnings.Append("Ignoring redeemscript as this is not a P2SH script.");
    if (walk.witness_script) warnings.Append("Ignoring witnessscript as this is not a (P2SH-)P2WSH script.");
    // For a private key either mark will do, as long as the script names the key.
    std::erase_if(import.private_keys, [&](const auto& entry) {
        if (walk.keys_in_script.contains(entry.first)) return false;
        warnings.Append("Ignoring irrelevant private key.");
        return true;
    });
    // A public key is kept only if the script has nothing but its hash. For a bare 2-of-3 multisig
    // given with its three public keys, all three are marked false and dropped, each with a
    // warning, because the script already carries them.
    std::erase_if(import.public_keys, [&](const auto& entry) {
        const auto use = walk.keys_in_script.find(entry.first);
        if (use != walk.keys_in_script.end() && use->second) return false;
        warnings.Append("Ignoring public key \"" + BytesToHex(entry.first) +
                        "\" as it doesn't appear inside P2PKH or P2WPKH.");
        return true;
    });
}

// ---- A descriptor ----

std::pair<int64_t, int64_t> ReadRange(const UniValue& request, const Descriptor& descriptor)
{
    const UniValue* const range = request.Find("range");
    if (!descriptor.IsRange() && range) {
        Refuse(RPC_INVALID_PARAMETER, "Range should not be specified for an un-ranged descriptor");
    }
    // Both ends are included, so an un-ranged descriptor is expanded once, at position 0.
    if (!descriptor.IsRange()) return {0, 0};
    if (!range) Refuse(RPC_INVALID_PARAMETER, "Descriptor is ranged, please specify the range");
    return ParseDescriptorRangeValue(*range);
}

void Expand(const Descriptor& descriptor, int position, const FlatSigningProvider& keys, bool internal,
            ImportRequestData& import)
{
    FlatSigningProvider expanded;
    std::vector<CScript> scripts;
    if (!descriptor.ExpandAt(position, keys, scripts, expanded)) Refuse(RPC_WALLET_ERROR, CANNOT_EXPAND);
    import.output_scripts.insert(scripts.begin(), scripts.end());
    // Must run before the merges below. They move entries out of pubkey_map, and ids read
    // afterwards would be missing from the order.
    for (const auto& [id, pubkey] : expanded.pubkey_map) import.public_key_order.emplace_back(id, internal);
    for (auto& [id, script] : expanded.script_map) import.scripts_to_import.insert(std::move(script));
    // Adds to the expansion the private keys that belong to this position, drawn from those parsed
    // out of the descriptor text. It has to come before key_map is merged.
    descriptor.GatherPrivateKeys(position, keys, expanded);
    import.public_keys.merge(expanded.pubkey_map);
    import.private_keys.merge(expanded.key_map);
    import.derivation_origins.merge(expanded.origin_map);
}

// Works because the descriptor path leaves a public key in public_keys even when its private key
// is known. The script path removes it there, so this test would not fit that path.
bool HasAllPrivateKeys(const ImportRequestData& import)
{
    const auto has_key = [&](const auto& entry) { return import.private_keys.contains(entry.first); };
    return std::ranges::all_of(import.public_keys, has_key) &&
           std::ranges::all_of(import.derivation_origins, has_key);
}

} // namespace

UniValue DecodeScriptImportRequest(const UniValue& request, ImportRequestData& import)
{
    UniValue warnings = UniValue::Array();
    const bool internal = ReadFlag(request, "internal");
    const bool watch_only = ReadFlag(request, "watchonly");
    const CScript script = ReadOutputScript(request, internal);
    import.output_scripts.insert(script);
    ScriptWalk walk{import.scripts_to_import};
    walk.redeem_script = ReadOptionalScript(request, "redeemscript", "redeem script");
    walk.witness_script = ReadOptionalScript(request, "witnessscript", "witness script");
    ReadKeys(request, internal, import);
    import.has_solving_data = walk.redeem_script || walk.witness_script || !import.public_keys.empty() ||
                              !import.private_keys.empty();
    // The flag is worked out before the walk, since the walk empties both optional scripts. When
    // neither scripts nor keys were given, the output is just watched and there is nothing to
    // solve.
    if (!import.has_solving_data) return warnings;

    std::string error = walk.RecurseImportData(script, ScriptContext::TOP);
    const auto has_private_key = [&](const auto& use) { return import.private_keys.contains(use.first); };
    WarnOfSpendability(watch_only, std::ranges::all_of(walk.keys_in_script, has_private_key), warnings);
    // Keys marked false stand in the script and can't be missing. For a P2PKH output given with an
    // unrelated key, the hash is marked true and found in neither map, so the output becomes
    // non-solvable.
    const auto is_missing = [&](const auto& use) {
        return use.second && !has_private_key(use) && !import.public_keys.contains(use.first);
    };
    if (error.empty() && std::ranges::any_of(walk.keys_in_script, is_missing)) {
        error = "some required keys are missing";
    }
    if (error.empty()) {
        KeepRelevant(walk, import, warnings);
        return warnings;
    }
    // The output script stays and the solving data go. Clearing is needed because the walk may
    // have got halfway: for P2SH around P2WSH without a witness script, the redeem script is
    // already in scripts_to_import when the error comes.
    warnings.Append(
        "Importing as non-solvable: " + error +
        ". If this is intentional, don't provide any keys, pubkeys, witnessscript, or redeemscript.");
    import.has_solving_data = false;
    import.scripts_to_import.clear();
    import.public_keys.clear();
    import.private_keys.clear();
    return warnings;
}

UniValue ProcessImportDescriptor(const CWallet& wallet, const UniValue& request, ImportRequestData& import)
{
    UniValue warnings = UniValue::Array();
    FlatSigningProvider keys;
    std::string error;
    // A multipath descriptor gives several branches and a plain one gives a single branch. Private
    // keys written in the text end up in keys, where Expand finds them.
    const auto branches =
        ParseDescriptorString(request["desc"].get_str(), keys, error, /*require_checksum=*/true);
    if (branches.empty()) Refuse(RPC_INVALID_ADDRESS_OR_KEY, error);
    // Branches of a multipath descriptor differ only in a derivation step, so the first one speaks
    // for all in output type, solvability and range.
    const Descriptor& first = *branches.front();
    if (first.OutputKind() == OutputType::BECH32M) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Bech32m descriptors cannot be imported into legacy wallets");
    }
    // Tests for presence, not value, so "internal": false is refused as well.
    if (request.Find("internal") && branches.size() > 1) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY,
               "Cannot have multipath descriptor while also specifying 'internal'");
    }
    const bool internal = ReadFlag(request, "internal");
    const bool watch_only = ReadFlag(request, "watchonly");
    import.has_solving_data = first.IsSolvable();

    const auto [begin, end] = ReadRange(request, first);
    // Counts both ends and all branches. With two branches, 0 to 499999 gives exactly 1,000,000
    // and passes, while 0 to 500000 gives 1,000,002 and is refused.
    if ((end - begin + 1) * static_cast<int64_t>(branches.size()) > MAX_POSITIONS) {
        Refuse(RPC_INVALID_PARAMETER, "Range is too large");
    }
    const std::vector<UniValue>& extra_keys = ReadList(request, "keys");
    for (size_t i = 0; i < branches.size(); ++i) {
        // Of two branches, the second one is for change.
        const bool for_change = branches.size() == 2 ? i == 1 : internal;
        for (int64_t position = begin; position <= end; ++position) {
            // Asked at each position because the loops may run a million times, and shutdown
            // should not have to wait for their end.
            RefuseWhenStopping(wallet);
            Expand(*branches[i], static_cast<int>(position), keys, for_change, import);
        }
    }
    // Has to follow the expansion, since only then does public_keys tell which ids the descriptor
    // uses. A key that the descriptor already brought along is left as it is by emplace.
    for (const UniValue& text : extra_keys) {
        CKey key = ReadPrivateKey(text);
        const CKeyID id = key.ComputePubKey().ComputeKeyId();
        if (import.public_keys.contains(id)) {
            import.private_keys.emplace(id, std::move(key));
        } else {
            warnings.Append("Ignoring irrelevant private key.");
        }
    }
    WarnOfSpendability(watch_only, HasAllPrivateKeys(import), warnings);
    return warnings;
}

} // namespace wallet
