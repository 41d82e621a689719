/*
 * Implements two wallet RPC calls: one imports output descriptors and the other lists those the
 * wallet holds. On import, each request is parsed and checked into a DescriptorRequest, then its
 * branches are stored one by one, and a single rescan covers the whole batch once something was
 * stored. A refusal inside one request becomes that request's result entry, so the remaining
 * requests still run. Listing copies the records under the wallet lock, sorts them by text and
 * turns each into JSON. Range ends are exclusive in the code but inclusive in the JSON, so both
 * directions convert by one.
 */
#include "address/address_text.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "script/descriptor/descriptor.h"
#include "wallet/rpc/import_helpers.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <limits>
#include <memory>
#include <tuple>
#include <utility>
#include <vector>

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// Bounds the exclusive end. StoreBranch narrows range values to int32_t, and this limit is what
// keeps those casts from losing bits.
constexpr int64_t MAX_RANGE_END = std::numeric_limits<int32_t>::max();

// ---- importdescriptors ----

struct DescriptorRange {
    // The defaults describe an un-ranged descriptor: the single position 0, with 0 as the next
    // index. ReadRange returns them untouched in that case.
    int64_t start{0};
    int64_t end{1}; // exclusive
    int64_t next_index{0};
};

// One import request after parsing. The range, label, flags and keys apply to each branch alike,
// except that with exactly two branches ProcessDescriptorImport sets the internal flag by position
// instead of using the field here.
struct DescriptorRequest {
    std::string text;
    // One for each branch of a multipath key.
    std::vector<std::shared_ptr<const Descriptor>> branches;
    // Filled by ParseDescriptorString with the private keys found in the descriptor text. An empty
    // key_map therefore means that the text held none.
    FlatSigningProvider private_keys;
    DescriptorRange range;
    std::string label;
    bool active{false};
    bool internal{false};
};

// Expects import.text to be set already, and fills branches, private_keys and internal. No
// branches means that parsing failed, with the reason in error. Since Refuse does not return,
// later code may rely on at least one branch.
void ParseDescriptor(const UniValue& request, DescriptorRequest& import)
{
    std::string error;
    for (auto& branch :
         ParseDescriptorString(import.text, import.private_keys, error, /*require_checksum=*/true)) {
        import.branches.push_back(std::move(branch));
    }
    if (import.branches.empty()) Refuse(RPC_INVALID_ADDRESS_OR_KEY, error);
    // The mere presence of "internal" conflicts with several branches, even when its value is
    // false, because a multipath descriptor settles the matter by branch position. As a result,
    // import.internal stays false for multipath descriptors.
    const UniValue* const internal = request.Find("internal");
    if (!internal) return;
    if (import.branches.size() > 1) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY,
               "Cannot have multipath descriptor while also specifying 'internal'");
    }
    import.internal = internal->get_bool();
}

// Turns the optional "range" and "next_index" into a half-open range. On return from the ranged
// path, next_index lies within [start, end). For an un-ranged descriptor, "range" is refused and
// "next_index" is not read.
DescriptorRange ReadRange(const CWallet& wallet, const UniValue& request, bool ranged, UniValue& warnings)
{
    const UniValue* const given = request.Find("range");
    if (!ranged) {
        if (given) {
            Refuse(RPC_INVALID_PARAMETER, "Range should not be specified for an un-ranged descriptor");
        }
        return {};
    }
    DescriptorRange range;
    if (given) {
        // The given end is inclusive, so [0,100] becomes start 0 and end 101. The increment
        // happens in 64 bits before the comparison: a given end of 2147483646 is the highest
        // accepted, while 2147483647 is refused.
        std::tie(range.start, range.end) = ParseDescriptorRangeValue(*given);
        if (++range.end > MAX_RANGE_END) Refuse(RPC_INVALID_PARAMETER, "End of range is too high");
    } else {
        // Without a range, start keeps its default of 0 and the end comes from the wallet's
        // keypool setting, capped so that it still fits the later casts.
        warnings.Append("Range not given, using default keypool range");
        range.end = std::min(wallet.m_settings.keypool_size, MAX_RANGE_END);
    }
    // Generation begins at the start of the range unless the request says otherwise. With range
    // [5,9], the end is 10, so next_index defaults to 5 and may be 5 to 9; 10 is refused.
    range.next_index = range.start;
    if (const UniValue* const next_index = request.Find("next_index")) {
        range.next_index = next_index->get_int<int64_t>();
        if (range.next_index < range.start || range.next_index >= range.end) {
            Refuse(RPC_INVALID_PARAMETER, "next_index is out of range");
        }
    }
    return range;
}

// Looks at whether the "label" field is present, not at its content, so even an empty label is
// refused in these cases. Must run after ParseDescriptor, which sets the branches and the internal
// flag used here.
void RequireSoundLabel(const UniValue& request, const DescriptorRequest& import)
{
    if (!request.Find("label")) return;
    if (import.branches.size() > 1) {
        Refuse(RPC_INVALID_PARAMETER, "Multipath descriptors should not have a label");
    }
    if (request.Find("range")) {
        Refuse(RPC_INVALID_PARAMETER, "Ranged descriptors should not have a label");
    }
    if (import.internal) Refuse(RPC_INVALID_PARAMETER, "Internal addresses should not have a label");
}

// Builds a checked DescriptorRequest or refuses. The order matters: the descriptor has to be
// parsed before its range, since the parsed form decides whether a range is allowed, and the label
// check needs the parsed branches too. Warnings added before a refusal remain with the caller.
DescriptorRequest ReadRequest(const CWallet& wallet, const UniValue& request, UniValue& warnings)
{
    DescriptorRequest import;
    const UniValue* const text = request.Find("desc");
    if (!text) Refuse(RPC_INVALID_PARAMETER, "Descriptor not found.");
    import.text = text->get_str();
    if (const UniValue* const active = request.Find("active")) import.active = active->get_bool();
    import.label = ParseLabelParam(request["label"]);
    ParseDescriptor(request, import);

    // The first branch stands for all of them in the checks below: output type, whether it is
    // ranged, and whether it has a single type.
    const Descriptor& first = *import.branches.front();
    if (first.OutputKind() == OutputType::P2SH_SEGWIT) {
        warnings.Append("Coins on the addresses of this descriptor can never be spent: blocks take payments "
                        "to them, but not the witness data that spending them needs.");
    }
    import.range = ReadRange(wallet, request, first.IsRange(), warnings);
    if (import.active && !first.IsRange()) {
        Refuse(RPC_INVALID_PARAMETER, "Active descriptors must be ranged");
    }
    RequireSoundLabel(request, import);
    if (import.active && !first.IsSingleType()) {
        Refuse(RPC_WALLET_ERROR, "Combo descriptors cannot be set to active");
    }
    if (wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS) && !import.private_keys.key_map.empty()) {
        Refuse(RPC_WALLET_ERROR, "Cannot import private keys to a wallet with private keys disabled");
    }
    return import;
}

// A wallet that can sign takes no descriptor without any private key.
void CheckPrivateKeys(const CWallet& wallet, const Descriptor& descriptor, const FlatSigningProvider& keys,
                      UniValue& warnings)
{
    // Expansion at position 0 is a trial run that also collects the key origins needed further
    // down. It comes before the wallet flag is tested, so a descriptor that cannot be expanded is
    // refused in wallets without private keys as well.
    FlatSigningProvider expanded;
    std::vector<CScript> scripts;
    if (!descriptor.ExpandAt(0, keys, scripts, expanded)) {
        Refuse(RPC_WALLET_ERROR, CANNOT_EXPAND);
    }
    if (wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) return;
    if (keys.key_map.empty()) {
        Refuse(RPC_WALLET_ERROR,
               "Cannot import descriptor without private keys to a wallet with private keys enabled");
    }
    // Adds the private keys for position 0 to the same provider, so that they can be matched
    // against the origins collected above.
    descriptor.GatherPrivateKeys(0, keys, expanded);
    // Complete means that each key with a recorded origin also has its private key. The test for
    // an empty key_map is needed because all_of is true for an empty origin_map. A multisig of
    // three keys with one private key given has three origins but one match, so it is imported
    // with a warning rather than refused.
    const bool complete =
        !expanded.key_map.empty() && std::ranges::all_of(expanded.origin_map, [&](const auto& origin) {
            return expanded.key_map.contains(origin.first);
        });
    if (!complete) {
        warnings.Append(
            "Not all private keys provided. Some wallet functionality may return unexpected errors");
    }
}

// An inactive import is not neutral: with a known output type it also deactivates this manager for
// that type and side, so importing an active descriptor again with active=false switches it off.
// Without a single output type there is no slot to fill, which gives a warning if activation was
// asked for and otherwise does nothing.
void SetActivity(CWallet& wallet, const DescriptorScriptPubKeyMan& manager, const Descriptor& descriptor,
                 bool active, bool internal, UniValue& warnings)
{
    const std::optional<OutputType> type = descriptor.OutputKind();
    if (type && active) {
        wallet.AddActiveScriptPubKeyMan(manager.ManagerId(), *type, internal);
    } else if (type) {
        wallet.DeactivateScriptPubKeyMan(manager.ManagerId(), *type, internal);
    } else if (active) {
        warnings.Append("Unknown output type, cannot set descriptor to active.");
    }
}

// Adds or updates one branch in steps. The wallet mutex is taken for the first batch of keys,
// released, and taken again for each further batch, so that other threads can use the wallet
// during a large import. Activation comes last, once the whole range has been filled.
void StoreBranch(CWallet& wallet, const DescriptorRequest& import,
                 const std::shared_ptr<const Descriptor>& branch, bool internal, int64_t creation_time,
                 UniValue& warnings)
{
    CheckPrivateKeys(wallet, *branch, import.private_keys, warnings);
    const auto refuse = [&] { Refuse(RPC_WALLET_ERROR, "Could not add descriptor '" + import.text + "'"); };
    const DescriptorRange& range = import.range;
    // The record first carries the full requested range, because CheckDescriptorUpdate below has
    // to judge that one. Its range_end is replaced by the end of the first batch just before it is
    // stored.
    WalletDescriptor record{branch, creation_time, static_cast<int32_t>(range.start),
                            static_cast<int32_t>(range.end), static_cast<int32_t>(range.next_index)};
    DescriptorScriptPubKeyMan* manager = nullptr;
    // The first batch ends at most MAX_KEYS_AT_ONCE past next_index, or at the end of the range if
    // that is nearer.
    int64_t end = std::min(range.end, range.next_index + MAX_KEYS_AT_ONCE);
    {
        const UniqueLock lock{wallet.m_wallet_mutex};
        std::string error;
        const DescriptorScriptPubKeyMan* const known = wallet.DescriptorKeyManagerFor(record);
        if (known && !known->CheckDescriptorUpdate(record, error)) Refuse(RPC_INVALID_PARAMETER, error);
        // When the wallet already has this descriptor, the first batch must not end before the
        // range it has reached, or the update would shrink it. If that range already goes as far
        // as the requested end, the loop below has nothing to do.
        if (known) end = std::max<int64_t>(end, known->CopyWalletDescriptor().range_end);
        record.range_end = static_cast<int32_t>(end);
        manager = wallet.AddWalletDescriptor(record, import.private_keys, import.label, internal);
        if (!manager) refuse();
    }
    // Extends the keys batch by batch up to the requested end. If MAX_KEYS_AT_ONCE were 1000, a
    // range of 0 to 2501 with next_index 0 would be stored up to 1000, then refilled to 2000 and
    // 2501.
    while (end < range.end) {
        RefuseWhenStopping(wallet);
        end = std::min(end + MAX_KEYS_AT_ONCE, range.end);
        const UniqueLock lock{wallet.m_wallet_mutex};
        // RefillKeyPool takes a number of keys ahead of next_index, not an absolute position,
        // hence the subtraction. With next_index 500 and a batch end of 2500, the argument is
        // 2000.
        if (!manager->RefillKeyPool(static_cast<unsigned int>(end - range.next_index))) refuse();
    }
    const UniqueLock lock{wallet.m_wallet_mutex};
    SetActivity(wallet, *manager, *branch, import.active, internal, warnings);
}

// Of two branches, the second one is for change.
UniValue ProcessDescriptorImport(CWallet& wallet, const UniValue& request, int64_t creation_time)
{
    // Declared outside the try block so that warnings gathered before a refusal are still reported
    // next to the error.
    UniValue warnings = UniValue::Array();
    try {
        const DescriptorRequest import = ReadRequest(wallet, request, warnings);
        const size_t count = import.branches.size();
        for (size_t i = 0; i < count; ++i) {
            // With two branches, index 0 is stored as external and index 1 as internal. Any other
            // count uses the request's flag, which is false for three or more branches because
            // ParseDescriptor refuses "internal" there.
            StoreBranch(wallet, import, import.branches[i], count == 2 ? i == 1 : import.internal,
                        creation_time, warnings);
        }
        return ImportResult({}, warnings);
    } catch (const UniValue& error) {
        return ImportResult(error, warnings);
    }
}

// Picks the likeliest explanation for blocks that cannot be read during the rescan. Pruning is
// tested before an active snapshot chainstate, so a node with both gets the pruning advice.
const char* AdviceForUnreadableBlocks(interfaces::Chain& chain)
{
    if (chain.hasPrunedBlocks()) {
        return "This error could be caused by pruning or data corruption (see quorvaned log for details) and "
               "could be dealt with by downloading and rescanning the relevant blocks (see -reindex option "
               "and rescanblockchain RPC).";
    }
    if (chain.snapshotChainstateActive()) {
        return "This error is likely caused by an in-progress assumeutxo background sync. Check logs or "
               "getchainstates RPC for assumeutxo background sync progress and try again later.";
    }
    return "This error could potentially caused by data corruption. If the issue persists you may want to "
           "reindex (see -reindex option).";
}

// Waits for the chain and reserves the rescan before touching the wallet, so no descriptor is
// stored unless the scan that should follow can run. The wallet mutex is held just to check the
// lock state and read the block times; StoreBranch takes it again for its own steps.
UniValue ImportDescriptors(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    RequireDescriptors(*wallet, "importdescriptors");
    RescanReserver reserver{*wallet};
    ReserveRescan(reserver, /*with_passphrase=*/true);
    // The keys stay unlocked until the end, for addresses that the scan may need.
    const UniqueLock relock_lock{wallet->m_relock_mutex};

    const UniValue& requests = call["requests"];
    UniValue results = UniValue::Array();
    SyncedTimes times{};
    int64_t earliest = 0;
    bool any_stored = false;
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        RequireUnlockedWallet(*wallet);
        times = TimesOfLastBlock(*wallet);
        earliest = times.block;
    }
    // Appends exactly one result per request, in the same order, which lets RescanForRequests
    // relate the two arrays by index.
    for (const UniValue& request : requests.get_array()) {
        // A timestamp of 0, which asks for a scan of the entire chain, is stored as 1; negative
        // values are raised to 1 as well.
        const int64_t creation_time = std::max<int64_t>(ParseImportTimestamp(request, times), 1);
        results.Append(ProcessDescriptorImport(*wallet, request, creation_time));
        // Starts from the last block's time and can only move back. With requests at 300 and 100
        // and a last block at 500, the scan is based on 100. Requests that were refused count too.
        earliest = std::min(earliest, creation_time);
        any_stored = any_stored || results[results.size() - 1]["success"].get_bool();
    }
    // Runs after the loop because the imports may have added key managers whose signals are not
    // yet connected.
    wallet->ConnectKeyManagerSignals();
    // When no request succeeded there is nothing new to look for, so the costly rescan is skipped.
    // Otherwise results is passed along, so that a failed scan can be reported in the entries.
    if (any_stored) {
        RescanForRequests(
            RequireWalletContext(call.request.context), *wallet, reserver, requests, times, earliest,
            {"descriptor with timestamp", "desc", AdviceForUnreadableBlocks(wallet->chain())}, results);
    }
    return results;
}

// ---- listdescriptors ----

struct ListedDescriptor {
    std::string text;
    // A copy of the manager's record, not a reference into it.
    WalletDescriptor record;
    bool active;
    // Empty when the wallet cannot tell which side the descriptor serves; DescribeEntry then
    // leaves the field out instead of reporting false.
    std::optional<bool> internal;
};

// Reads wallet state without locking, so the caller must hold the wallet mutex. One descriptor
// that cannot be written as text makes the whole call fail rather than leave a silent gap in the
// list.
std::vector<ListedDescriptor> CollectDescriptors(const CWallet& wallet, bool with_private_keys)
{
    std::vector<ListedDescriptor> listed;
    for (const ScriptPubKeyMan* key_manager : wallet.AllKeyManagers()) {
        // P2QR keys have no descriptor.
        const auto* manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(key_manager);
        if (!manager) continue;
        std::string text;
        if (!manager->DescriptorText(text, with_private_keys)) {
            Refuse(RPC_WALLET_ERROR, "Can't get descriptor string.");
        }
        listed.push_back({std::move(text), manager->CopyWalletDescriptor(),
                          wallet.IsActiveKeyManager(*manager), wallet.IsInternalScriptPubKeyMan(*manager)});
    }
    // Sorts by descriptor text, as the help promises, so the output does not depend on the order
    // in which the wallet returns its managers.
    std::ranges::sort(listed, {}, &ListedDescriptor::text);
    return listed;
}

UniValue DescribeEntry(const ListedDescriptor& listed)
{
    const WalletDescriptor& record = listed.record;
    UniValue entry = UniValue::Object();
    entry.Add("desc", listed.text);
    entry.Add("timestamp", record.creation_time);
    entry.Add("active", listed.active);
    if (listed.internal) entry.Add("internal", *listed.internal);
    if (record.descriptor->IsRange()) {
        // Converts the exclusive end back to the inclusive one that importdescriptors expects: a
        // stored end of 101 is shown as 100, and ReadRange turns 100 into 101 again.
        entry.Add("range", UniValue{std::vector<UniValue>{record.range_start, record.range_end - 1}});
        // Two names for the same value; "next" remains for callers that still read the older
        // field.
        entry.Add("next", record.next_index);
        entry.Add("next_index", record.next_index);
    }
    return entry;
}

UniValue ListDescriptors(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequireDescriptors(*wallet, "listdescriptors");
    const bool with_private_keys = call.ArgOrDefault<bool>("private");
    // Held from the unlock check until the result is complete, so the check and the reading of
    // private keys happen under one lock, and the entries show the wallet at a single moment.
    const UniqueLock lock{wallet->m_wallet_mutex};
    if (with_private_keys) RequireUnlockedWallet(*wallet);

    UniValue descriptors = UniValue::Array();
    for (const ListedDescriptor& listed : CollectDescriptors(*wallet, with_private_keys)) {
        descriptors.Append(DescribeEntry(listed));
    }
    UniValue result = UniValue::Object();
    result.Add("wallet_name", wallet->GetName());
    result.Add("descriptors", std::move(descriptors));
    // Whoever asks for private keys may want to keep them.
    if (with_private_keys && wallet->P2QRKeyManager()) {
        UniValue warnings = UniValue::Array();
        warnings.Append("This list is no backup: the keys of post-quantum addresses have no descriptors. Use "
                        "\"backupwallet\".");
        PushWarningsField(warnings, result);
    }
    return result;
}

// Documents one element of "requests". The names must match those that ReadRequest and its helpers
// look up, and the defaults shown must match the initial values in DescriptorRequest, because the
// import code does not read them from here.
RPCArg DescribeRequest()
{
    return {
        "",
        RPCArg::Type::OBJ,
        Presence::OPTIONAL_NO_DEFAULT,
        "",
        {
            {"desc", RPCArg::Type::STR, Presence::REQUIRED, "Descriptor to import."},
            {"active", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Set this descriptor to be the active descriptor for the corresponding output type/externality"},
            {"range", RPCArg::Type::RANGE, Presence::OPTIONAL_NO_DEFAULT,
             "If a ranged descriptor is used, this specifies the end or the range (in the form [begin,end]) "
             "to import"},
            {"next_index", RPCArg::Type::NUM, Presence::OPTIONAL_NO_DEFAULT,
             "If a ranged descriptor is set to active, this specifies the next index to generate addresses "
             "from"},
            {"timestamp", RPCArg::Type::NUM, Presence::REQUIRED,
             std::string{"Time from which to start rescanning the blockchain for this descriptor, in "} +
                 UNIX_EPOCH_TIME +
                 "\nUse the string \"now\" to substitute the current synced blockchain time.\n\"now\" can be "
                 "specified to bypass scanning, for outputs which are known to never have been used, and\n0 "
                 "can be specified to scan the entire blockchain. Blocks up to 2 hours before the earliest "
                 "timestamp\nof all descriptors being imported will be scanned as well as the mempool.",
             RPCArgSettings{.type_words = {"timestamp | \"now\"", "integer / string"}}},
            {"internal", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Whether matching outputs should be treated as not incoming payments (e.g. change)"},
            {"label", RPCArg::Type::STR, RPCArg::Default{""},
             "Label to assign to the address, only allowed with internal=false. Disabled for ranged "
             "descriptors"},
        }};
}

} // namespace

// Ties the help text and argument description to ImportDescriptors, which fetches its argument by
// the name "requests"; renaming it here means changing it there.
RPCHelpMan importdescriptors()
{
    return {
        "importdescriptors",
        "\nImport descriptors. This will trigger a rescan of the blockchain based on the earliest timestamp "
        "of all descriptors being imported. Requires a new wallet backup.\nWhen importing descriptors with "
        "multipath key expressions, if the multipath specifier contains exactly two elements, the descriptor "
        "produced from the second elements will be imported as an internal descriptor.\n\nNote: This call "
        "can take over an hour to complete if using an early timestamp; during that time, other rpc "
        "calls\nmay report that the imported keys, addresses or scripts exist but related transactions are "
        "still missing.\nThe rescan is significantly faster if block filters are available (using startup "
        "option \"-blockfilterindex=1\").\n",
        {{"requests", RPCArg::Type::ARR, Presence::REQUIRED, "Data to be imported", {DescribeRequest()}}},
        DescribeImportResults(),
        RPCExampleText{
            FormatCliExample(
                "importdescriptors",
                "'[{ \"desc\": \"<my descriptor>\", \"timestamp\":1455191478, \"internal\": true }, { "
                "\"desc\": \"<my descriptor 2>\", \"label\": \"example 2\", \"timestamp\": 1455191480 }]'") +
            FormatCliExample("importdescriptors",
                             "'[{ \"desc\": \"<my descriptor>\", \"timestamp\":1455191478, \"active\": true, "
                             "\"range\": [0,100], \"label\": \"<my bech32 wallet>\" }]'")},
        ImportDescriptors,
    };
}

// The result description has to stay in step with DescribeEntry and ListDescriptors. Fields marked
// true are optional, matching the ones DescribeEntry may leave out. The default for "private" is
// the value that ArgOrDefault falls back to, so a plain call shows no private keys.
RPCHelpMan listdescriptors()
{
    return {
        "listdescriptors",
        "\nList descriptors imported into a descriptor-enabled wallet.\n"
        "The keys of post-quantum addresses have none: back the wallet up with \"backupwallet\".\n",
        {{"private", RPCArg::Type::BOOL, RPCArg::Default{false}, "Show private descriptors."}},
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "wallet_name", "Name of wallet this operation was performed on"},
                {Type::ARR,
                 "descriptors",
                 "Array of descriptor objects (sorted by descriptor string representation)",
                 {{Type::OBJ,
                   "",
                   "",
                   {
                       {Type::STR, "desc", "Descriptor string representation"},
                       {Type::NUM, "timestamp", "The creation time of the descriptor"},
                       {Type::BOOL, "active",
                        "Whether this descriptor is currently used to generate new addresses"},
                       {Type::BOOL, "internal", true,
                        "True if this descriptor is used to generate change addresses. False if this "
                        "descriptor is used to generate receiving addresses; defined only for active "
                        "descriptors"},
                       {Type::ARR_TUPLE,
                        "range",
                        true,
                        "Defined only for ranged descriptors",
                        {
                            {Type::NUM, "", "Range start inclusive"},
                            {Type::NUM, "", "Range end inclusive"},
                        }},
                       {Type::NUM, "next", true, "Same as next_index field. Kept for compatibility reason."},
                       {Type::NUM, "next_index", true,
                        "The next index to generate addresses from; defined only for ranged descriptors"},
                   }}}},
                WarningsResult("What the list lacks, when private descriptors are shown"),
            }},
        RPCExampleText{FormatCliExample("listdescriptors", "") + FormatRpcCurlExample("listdescriptors", "") +
                       FormatCliExample("listdescriptors", "true") +
                       FormatRpcCurlExample("listdescriptors", "true")},
        ListDescriptors,
    };
}

} // namespace wallet
