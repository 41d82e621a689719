/*
 * Translates between the addresses, keys and descriptors that RPC callers write and the node's own
 * types. Describing goes one way: a destination is visited, and the overload for its kind builds
 * the JSON object. Scanning goes the other: a text or object becomes a ScanRequest, the parser
 * turns its descriptor into one or more branches, and these are expanded position by position into
 * output scripts. No state is kept between calls. Results also travel through the caller's
 * provider, script and result parameters, and some of these may already be filled when an error
 * object is thrown.
 */
#include "rpc/framework/address_description.h"

#include "address/address_text.h"
#include "chain/block_index.h"
#include "consensus/proof_of_work.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/rpc_server.h"
#include "script/descriptor/descriptor.h"
#include "script/p2qr_scripts.h"
#include "script/templates.h"
#include "util/arith_uint256.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"

#include <algorithm>
#include <memory>
#include <utility>
#include <variant>

namespace {

// The end is included, so a scan without a range covers 1001 positions, 0 to 1000.
constexpr int64_t DEFAULT_SCAN_RANGE_END = 1000;

// A value other than the two known ones still gets a name, so describing a destination with an
// unknown lock type does not fail.
const char* LockTypeName(uint8_t lock_type)
{
    switch (lock_type) {
    case P2QRTimeLockDescriptor::LOCK_HEIGHT: return "height";
    case P2QRTimeLockDescriptor::LOCK_MEDIAN_TIME: return "time";
    default: return "reserved";
    }
}

// Visitor for std::visit, which compiles only if each alternative of TxDestination finds an
// overload here. A new kind of destination therefore needs a new overload.
class AddressDescriber
{
public:
    // Destinations without an address give an empty object and not an error, so callers can merge
    // the result without a special case.
    UniValue operator()(const CNoDestination&) const { return UniValue::Object(); }
    UniValue operator()(const PubKeyDestination&) const { return UniValue::Object(); }
    UniValue operator()(const PKHash&) const { return Kind(/*is_script=*/false, /*is_witness=*/false); }
    UniValue operator()(const ScriptHash&) const { return Kind(/*is_script=*/true, /*is_witness=*/false); }
    UniValue operator()(const WitnessV0ScriptHash& hash) const
    {
        return Witness(/*is_script=*/true, 0, hash);
    }
    UniValue operator()(const WitnessV0KeyHash& hash) const { return Witness(/*is_script=*/false, 0, hash); }
    UniValue operator()(const WitnessV1Taproot& key) const { return Witness(/*is_script=*/true, 1, key); }
    // Marked as a witness output but without version and program, unlike the kinds that go through
    // Witness.
    UniValue operator()(const PayToAnchor&) const { return Kind(/*is_script=*/true, /*is_witness=*/true); }

    // Describes two output scripts for one program. The native one comes straight from the
    // destination. For the mining one, the script built from the program acts as redeem script:
    // its hash gives the P2SH address, and whoever spends from there needs mining_redeemScript.
    // All the mining fields must come from the same program, or address and redeem script would no
    // longer match.
    UniValue operator()(const QuorvaneP2QRDestination& destination) const
    {
        const CScript script = GetScriptForP2QR(destination.program);
        UniValue description = Kind(/*is_script=*/false, /*is_witness=*/false);
        description.Add("isquorvanep2qr", true);
        description.Add("p2qr_program", BytesToHex(destination.program));
        description.Add("native_scriptPubKey", BytesToHex(ScriptForDestination(destination)));
        description.Add("mining_address", DestinationToAddress(ScriptHash{script}));
        description.Add("mining_type", "p2sh_carried_quorvane_p2qr");
        description.Add("mining_redeemScript", BytesToHex(script));
        description.Add("mining_scriptPubKey", BytesToHex(GetScriptForP2SHCarriedP2QR(destination.program)));
        return description;
    }

    // Gives the lock type as number and as name, since different unknown numbers share the name
    // "reserved" and only the number tells them apart.
    UniValue operator()(const QuorvaneP2QRTimeLockDestination& destination) const
    {
        const P2QRTimeLockDescriptor& lock = destination.descriptor;
        UniValue description = Kind(/*is_script=*/false, /*is_witness=*/false);
        description.Add("isquorvanep2qrtimelock", true);
        description.Add("timelock_version", lock.version);
        description.Add("lock_type", lock.lock_type);
        description.Add("lock_type_name", LockTypeName(lock.lock_type));
        description.Add("lock_value", lock.lock_value);
        description.Add("p2qr_program", BytesToHex(destination.program));
        return description;
    }

    // Leaves out "isscript", which the other non-empty descriptions carry: for an unknown version
    // it is open whether the program stands for a key or a script.
    UniValue operator()(const WitnessUnknown& witness) const
    {
        UniValue description = UniValue::Object();
        description.Add("iswitness", true);
        AddProgram(description, witness.version, witness.program);
        return description;
    }

private:
    static UniValue Kind(bool is_script, bool is_witness)
    {
        UniValue description = UniValue::Object();
        description.Add("isscript", is_script);
        description.Add("iswitness", is_witness);
        return description;
    }
    static UniValue Witness(bool is_script, int version, std::span<const unsigned char> program)
    {
        UniValue description = Kind(is_script, /*is_witness=*/true);
        AddProgram(description, version, program);
        return description;
    }
    static void AddProgram(UniValue& description, int version, std::span<const unsigned char> program)
    {
        description.Add("witness_version", version);
        description.Add("witness_program", BytesToHex(program));
    }
};

// The range holds usable defaults from the start, so only has_range tells whether the caller chose
// it. The limit on long work depends on that difference.
struct ScanRequest {
    std::string descriptor;
    std::pair<int64_t, int64_t> range{0, DEFAULT_SCAN_RANGE_END};
    bool has_range{false};
};

// Whether so many keys may be derived that it takes more than some seconds. Their texts are long.
bool IsLongWork(size_t branches, const ScanRequest& request)
{
    // Bounds the product of branches, positions and descriptor length. With 9,999 characters the
    // right side is 20,000,000 / 10,000 = 2000: one branch over the default 1001 positions passes,
    // two branches make 2002 and count as long. Dividing the limit avoids a three-way product, and
    // the + 1 keeps the divisor above zero for an empty text.
    constexpr size_t LIMIT = 20'000'000;
    const auto positions = static_cast<size_t>(request.range.second - request.range.first + 1);
    return branches * positions > LIMIT / (request.descriptor.size() + 1);
}

// Accepts a bare descriptor text or an object with "desc" and an optional "range". A missing range
// leaves the default in place and has_range false.
ScanRequest ReadScanObject(const UniValue& scan_object)
{
    if (scan_object.IsString()) return {scan_object.get_str()};
    if (!scan_object.IsObject()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Scan object needs to be either a string or an object");
    }
    const UniValue& descriptor = scan_object["desc"];
    if (descriptor.IsNull()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Descriptor needs to be provided in scan object");
    }
    ScanRequest request{descriptor.get_str()};
    const UniValue& range = scan_object["range"];
    request.has_range = !range.IsNull();
    if (request.has_range) request.range = ParseDescriptorRangeValue(range);
    return request;
}

} // namespace

UniValue DescribeAddressJSON(const TxDestination& destination)
{
    return std::visit(AddressDescriber{}, destination);
}

std::vector<RPCResult> ScriptPubKeyToJSON()
{
    using Type = RPCResult::Type;
    return {
        {Type::STR, "asm", "Disassembly of the output script"},
        {Type::STR, "desc", "Inferred descriptor for the output"},
        {Type::STR_HEX, "hex", "The raw output script bytes, hex-encoded"},
        {Type::STR, "address", /*is_optional=*/true,
         "The Quorvane address (only if a well-defined address exists)"},
        {Type::STR, "type", "The type (one of: " + JoinedTypeNames() + ")"},
    };
}

// Goes from address to key id to public key, with a separate error for each step, so the caller
// learns whether the address is malformed, belongs to no single key, or has a key that the
// provider does not hold.
CPubKey AddressToPublicKey(const SigningProvider& provider, const std::string& address)
{
    const TxDestination destination = ParseAddress(address);
    if (!DestinationHasAddress(destination)) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid address: " + address);
    }
    const CKeyID id = KeyIdForDestination(provider, destination);
    if (id.IsNull()) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 tinyformat::formatString("'%s' does not refer to a key", address));
    }
    CPubKey key;
    if (!provider.LookupPubKey(id, key)) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 tinyformat::formatString("no full public key for address %s", address));
    }
    // The address was fine if this fails, so the fault is reported as internal and not as a bad
    // argument.
    if (!key.ParsesOnCurve()) {
        throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "Wallet contains an invalid public key");
    }
    return key;
}

TxDestination AddAndGetMultisigAddress(int required, const std::vector<CPubKey>& keys, OutputType type,
                                       FlatSigningProvider& provider, CScript& script)
{
    if (required < 1) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "a multisignature address must require at least one key to redeem");
    }
    // The cast relies on the check above: a negative count would turn into a huge unsigned number.
    if (keys.size() < static_cast<size_t>(required)) {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            tinyformat::formatString("not enough keys supplied (got %u keys, but need at least %d to redeem)",
                                     keys.size(), required));
    }
    if (keys.size() > MULTISIG_MAX_KEYS) {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            tinyformat::formatString(
                "Number of keys involved in the multisignature address creation > %d\nReduce the number",
                MULTISIG_MAX_KEYS));
    }
    script = MultisigScript(required, keys);
    // One uncompressed key is enough to override the type that the caller asked for. This must
    // come before the size check, which applies to the legacy type only and has to see the final
    // type.
    if (!std::all_of(keys.begin(), keys.end(), [](const CPubKey& key) { return key.IsCompressed(); })) {
        type = OutputType::LEGACY;
    }
    // A legacy redeem script is pushed as a single stack element when it is spent, so one above
    // the element limit would give an address whose coins cannot be moved.
    if (type == OutputType::LEGACY && script.size() > SCRIPT_ELEMENT_MAX_BYTES) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 tinyformat::formatString("redeemScript exceeds size limit: %d > %d",
                                                          script.size(), SCRIPT_ELEMENT_MAX_BYTES));
    }
    return AddScriptAndGetDestination(provider, script, type);
}

// Scripts come out ordered by position, then by branch: two branches over [3,4] give 3/first,
// 3/second, 4/first, 4/second.
std::vector<CScript> EvalDescriptorStringOrObjectValue(const UniValue& scan_object,
                                                       FlatSigningProvider& provider, const RPCServer& server,
                                                       bool expand_private,
                                                       const std::function<bool()>& is_aborted)
{
    ScanRequest request = ReadScanObject(scan_object);
    std::string error;
    const auto descriptors = ParseDescriptorString(request.descriptor, provider, error);
    if (descriptors.empty()) throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, error);
    // Without a wildcard all positions would give the same scripts, so one pass at position 0
    // replaces the range, even one that the caller gave.
    if (!descriptors.front()->IsRange()) request.range = {0, 0};
    // Checked after the reset above, so a descriptor without a wildcard counts as one position. A
    // range from the caller skips this test, as ParseDescriptorRangeValue has already bounded it.
    if (!request.has_range && IsLongWork(descriptors.size(), request)) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "The descriptor is too long to derive so many scripts, specify a range");
    }

    // The keys from which those of all positions come.
    std::vector<DescriptorXpubCache> parents(descriptors.size());
    std::vector<CScript> scripts;
    std::vector<CScript> expanded;
    for (int64_t position = request.range.first; position <= request.range.second; ++position) {
        // Counts absolute positions, not steps from the start: a range that begins between two
        // multiples gets its first check at the next multiple.
        if (position % POSITIONS_BETWEEN_SHUTDOWN_CHECKS == 0) {
            server.ThrowIfInterrupted();
            if (is_aborted && is_aborted()) break;
        }
        for (size_t i = 0; i < descriptors.size(); ++i) {
            const Descriptor* descriptor = descriptors[i].get();
            // Only the first position fills the cache of its branch. Later positions read it,
            // which spares them deriving the same parent keys again.
            DescriptorXpubCache* const new_parents = position == request.range.first ? &parents[i] : nullptr;
            // The cache is tried first. When it does not suffice, as at the first position of a
            // descriptor with extended keys, the full expansion takes the keys from the provider.
            // An error arises only if both fail.
            if (!descriptor->ExpandAtFromCache(position, parents[i], expanded, provider) &&
                !descriptor->ExpandAt(position, provider, expanded, provider, new_parents)) {
                throw JSONRPCErrorObject(
                    RPC_INVALID_ADDRESS_OR_KEY,
                    tinyformat::formatString("Cannot derive script without private keys: '%s'",
                                             request.descriptor));
            }
            if (expand_private) descriptor->GatherPrivateKeys(position, provider, provider);
            // Moving leaves the emptied scripts in `expanded`, so an expansion has to replace its
            // contents and not append to them.
            std::move(expanded.begin(), expanded.end(), std::back_inserter(scripts));
        }
    }
    return scripts;
}

// Bits that yield no valid target are stopped by the check before the result is dereferenced.
uint256 GetTarget(const CBlockIndex& blockindex, const uint256& pow_limit)
{
    return FromArith256(*NONFATAL_CHECK(DeriveTarget(blockindex.nBits, pow_limit)));
}

void PushWarningsField(const UniValue& warnings, UniValue& result)
{
    if (!warnings.empty()) result.Add("warnings", warnings);
}

// The test for emptiness also meets the precondition of BilingualStringsToUniValue, which does not
// accept an empty list.
void PushWarningsField(const std::vector<bilingual_str>& warnings, UniValue& result)
{
    if (!warnings.empty()) result.Add("warnings", BilingualStringsToUniValue(warnings));
}

UniValue BilingualStringsToUniValue(const std::vector<bilingual_str>& bilingual_strings)
{
    NONFATAL_CHECK(!bilingual_strings.empty());
    UniValue texts = UniValue::Array();
    for (const bilingual_str& message : bilingual_strings) texts.Append(message.untranslated);
    return texts;
}
