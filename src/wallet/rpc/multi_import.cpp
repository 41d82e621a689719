/*
 * Imports a list of scripts, keys and descriptors into a legacy wallet and then searches the chain
 * for their transactions. ImportMulti checks the wallet and works out all creation times, then
 * gives the requests one by one to ImportMultiRequest, which turns a failure into a result entry
 * so that the rest can go on. ProcessRequest decodes one request into an ImportRequestData, and
 * StoreRequest writes that to the wallet in parts. The scan comes last, once for all requests. The
 * relock mutex is taken before the wallet mutex and held until the storing is done.
 */
#include "wallet/rpc/multi_import.h"

#include "rpc/framework/help_text.h"
#include "util/hex.h"
#include "wallet/rpc/import_helpers.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <functional>
#include <string>

namespace wallet {

namespace {

using Presence = RPCArg::Presence;

// Hands a long list over in parts.
template <typename List>
bool StoreInSteps(const CWallet& wallet, const List& list, const std::function<bool(const List& part)>& store)
{
    // Calls store with at most MAX_KEYS_AT_ONCE elements at a time, in list order: a list of twice
    // that number plus one makes three calls, the last with a single element. An empty list makes
    // none and counts as success. After a failure the remaining parts aren't tried, and the
    // earlier ones are not taken back here.
    for (auto next = list.begin(); next != list.end();) {
        // Asked before each part, so that a long import can end between two parts when the node
        // shuts down.
        RefuseWhenStopping(wallet);
        List part;
        for (; next != list.end() && part.size() < MAX_KEYS_AT_ONCE; ++next) part.insert(part.end(), *next);
        if (!store(part)) return false;
    }
    return true;
}

void StoreRequest(CWallet& wallet, const ImportRequestData& import, const std::string& label, bool internal,
                  bool keypool, int64_t creation_time)
{
    using Scripts = std::set<CScript>;
    using Keys = std::map<CKeyID, CKey>;
    using Order = std::vector<std::pair<CKeyID, bool>>;
    using Origins = std::map<CKeyID, std::pair<CPubKey, KeyOrigin>>;
    // This refusal and the one in the loop below come before the first write, so they leave the
    // wallet as it was.
    if (wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS) && !import.private_keys.empty()) {
        Refuse(RPC_WALLET_ERROR, "Cannot import private keys to a wallet with private keys disabled");
    }
    // Has to run before the keys are stored: afterwards the request's own keys could make its
    // scripts spendable, and it would refuse itself. Of two requests in one call with the same key
    // and script, the second is refused here if the first went through.
    for (const CScript& script : import.output_scripts) {
        const UniqueLock lock{wallet.m_wallet_mutex};
        if ((wallet.IsMine(script) & ISMINE_SPENDABLE) == 0) continue;
        Refuse(
            RPC_WALLET_ERROR,
            "The wallet already contains the private key for this address or script (\"" +
                BytesToHex(script) +
                "\"). If an earlier import was cut off, import the missing keys by themselves and then run "
                "rescanblockchain.");
    }
    // The list type is written out because it can't be deduced from a lambda that is passed as a
    // std::function.
    if (!StoreInSteps<Scripts>(wallet, import.scripts_to_import, [&](const Scripts& scripts) {
            return wallet.ImportRedeemScripts(scripts, creation_time);
        })) {
        Refuse(RPC_WALLET_ERROR, "Error adding script to wallet");
    }
    if (!StoreInSteps<Keys>(wallet, import.private_keys, [&](const Keys& keys) {
            return wallet.ImportPrivateKeys(keys, creation_time);
        })) {
        Refuse(RPC_WALLET_ERROR, "Error adding key to wallet");
    }
    // Serves two passes, one with only origins and one with only the key order, so that each list
    // can be cut into parts by itself. import.public_keys goes along whole each time.
    const auto import_public_keys = [&](const Order& order, const Origins& origins) {
        return wallet.ImportPublicKeys(order, import.public_keys, origins, keypool, creation_time);
    };
    // The || stops at the first failure, so the output scripts are reached only after the origins
    // and public keys have gone in.
    if (!StoreInSteps<Origins>(wallet, import.derivation_origins,
                               [&](const Origins& origins) { return import_public_keys({}, origins); }) ||
        !StoreInSteps<Order>(wallet, import.public_key_order,
                             [&](const Order& order) { return import_public_keys(order, {}); }) ||
        !StoreInSteps<Scripts>(wallet, import.output_scripts, [&](const Scripts& scripts) {
            // The label is passed either way; apply_label decides whether it counts, and internal
            // scripts go without one.
            return wallet.ImportScriptsWithLabel(label, scripts, import.has_solving_data,
                                                 /*apply_label=*/!internal, creation_time);
        })) {
        Refuse(RPC_WALLET_ERROR, "Error adding address to wallet");
    }
}

void ProcessRequest(CWallet& wallet, const UniValue& request, int64_t creation_time, UniValue& warnings)
{
    const bool internal = request.Find("internal") && request["internal"].get_bool();
    // The presence of the field is what counts, so even an empty label is refused together with
    // internal.
    if (internal && request.Find("label")) {
        Refuse(RPC_INVALID_PARAMETER, "Internal addresses should not have a label");
    }
    const std::string label = ParseLabelParam(request["label"]);
    const bool keypool = request.Find("keypool") && request["keypool"].get_bool();
    if (keypool && !wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        Refuse(RPC_INVALID_PARAMETER,
               "Keys can only be imported to the keypool when private keys are disabled");
    }
    const bool has_script = request.Find("scriptPubKey");
    const bool has_descriptor = request.Find("desc");
    if (has_script && has_descriptor) {
        Refuse(RPC_INVALID_PARAMETER, "Both a descriptor and a scriptPubKey should not be provided.");
    }
    if (!has_script && !has_descriptor) {
        Refuse(RPC_INVALID_PARAMETER, "Either a descriptor or scriptPubKey must be provided.");
    }
    ImportRequestData import;
    // Set before the storing, so that the warnings reach the caller even if StoreRequest throws.
    // If the decoding itself throws, the assignment doesn't happen and the list stays as it was
    // passed in, empty.
    warnings = has_script ? DecodeScriptImportRequest(request, import)
                          : ProcessImportDescriptor(wallet, request, import);
    StoreRequest(wallet, import, label, internal, keypool, creation_time);
}

bool NeedsPrivateKeys(const UniValue& request)
{
    // Keys count as needed unless watchonly is given and true. A request that isn't an object
    // counts as needing them too.
    const UniValue* const watch_only = request.IsObject() ? request.Find("watchonly") : nullptr;
    return !watch_only || !watch_only->get_bool();
}

UniValue ImportMulti(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    RequireLegacyKeyManager(*wallet, /*create=*/true);
    const UniValue& requests = call["requests"];
    const UniValue* const wish = call["options"].IsObject() ? call["options"].Find("rescan") : nullptr;
    const bool rescan = !wish || wish->get_bool();
    // Declared at this level so that a reservation lasts through the scan at the end. With rescan
    // it is asked for before anything is stored; without, only if new blocks make it necessary.
    RescanReserver reserver{*wallet};
    if (rescan) ReserveRescan(reserver);

    UniValue results = UniValue::Array();
    SyncedTimes times{};
    uint256 last_block;
    int64_t earliest = 0;
    bool any_stored = false;
    {
        // The keys stay open until all requests are stored.
        const UniqueLock relock_lock{wallet->m_relock_mutex};
        {
            // Time and hash are read under one lock, so that they belong to the same block. The
            // hash is compared again once all is stored.
            const UniqueLock lock{wallet->m_wallet_mutex};
            // One request that needs keys is enough to demand an unlocked wallet; a list in which
            // all have watchonly=true goes through on a locked one.
            if (std::ranges::any_of(requests.get_array(), NeedsPrivateKeys)) RequireUnlockedWallet(*wallet);
            times = TimesOfLastBlock(*wallet);
            last_block = wallet->GetLastBlockHash();
        }
        earliest = times.block;
        std::vector<int64_t> creation_times;
        for (const UniValue& request : requests.get_array()) {
            // All timestamps are parsed before the first request is stored, so an error thrown
            // here fails the whole call with nothing imported. A timestamp of 0 becomes 1.
            creation_times.push_back(std::max<int64_t>(ParseImportTimestamp(request, times), 1));
        }
        for (size_t i = 0; i < requests.size(); ++i) {
            results.Append(ImportMultiRequest(*wallet, requests[i], creation_times[i]));
            any_stored = any_stored || results[i]["success"].get_bool();
            // Starts at the last block's time and only goes down: with 400 there and requests at
            // 500 and 300, it stays at 400 and then becomes 300. The time of a failed request
            // counts too.
            earliest = std::min(earliest, creation_times[i]);
        }
        const UniqueLock lock{wallet->m_wallet_mutex};
        // The imported scripts can change which coins are the wallet's, so amounts worked out
        // earlier can't be kept.
        wallet->ResetCachedAmounts();
        // Blocks came before all was stored, and no search would find what they pay.
        if (!rescan && any_stored && wallet->GetLastBlockHash() != last_block) reserver.tryReserve();
    }
    // A reservation without rescan means that blocks arrived during the import. The search then
    // starts from the old last block's time, and not from the keys' creation times, as the caller
    // wished no full rescan. Both scans run outside the block above, so this function holds
    // neither mutex during them.
    if (!rescan && reserver.isReserved()) {
        wallet->RescanFromTime(times.block, reserver, /*update=*/true);
    } else if (rescan && any_stored) {
        RescanForRequests(RequireWalletContext(call.request.context), *wallet, reserver, requests, times,
                          earliest,
                          {"key with creation timestamp", "key",
                           "This error could be caused by pruning or data corruption (see quorvaned log for "
                           "details) and could be dealt with by downloading and rescanning the relevant "
                           "blocks (see -reindex option and rescanblockchain RPC)."},
                          results);
    }
    return results;
}

RPCArg DescribeRequest()
{
    // Gives both key lists the same shape: an array of strings that may be left out and is then
    // empty.
    const auto list_of = [](const char* name, const char* element, const char* description) {
        return RPCArg{name,
                      RPCArg::Type::ARR,
                      RPCArg::Default{UniValue::Array()},
                      description,
                      {{element, RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT, ""}}};
    };
    return {
        "",
        RPCArg::Type::OBJ,
        Presence::OPTIONAL_NO_DEFAULT,
        "",
        {
            {"desc", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "Descriptor to import. If using descriptor, do not also provide address/scriptPubKey, scripts, "
             "or pubkeys"},
            {"scriptPubKey", RPCArg::Type::STR, Presence::REQUIRED,
             "Type of scriptPubKey (string for script, json for address). Should not be provided if using a "
             "descriptor",
             RPCArgSettings{.type_words = {"\"<script>\" | { \"address\":\"<address>\" }", "string / json"}}},
            {"timestamp", RPCArg::Type::NUM, Presence::REQUIRED,
             std::string{"Creation time of the key expressed in "} + UNIX_EPOCH_TIME +
                 ",\nor the string \"now\" to substitute the current synced blockchain time. The timestamp "
                 "of the oldest\nkey will determine how far back blockchain rescans need to begin for "
                 "missing wallet transactions.\n\"now\" can be specified to bypass scanning, for keys which "
                 "are known to never have been used, and\n0 can be specified to scan the entire blockchain. "
                 "Blocks up to 2 hours before the earliest key\ncreation time of all keys being imported by "
                 "the importmulti call will be scanned.",
             RPCArgSettings{.type_words = {"timestamp | \"now\"", "integer / string"}}},
            {"redeemscript", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "Allowed only if the scriptPubKey is a P2SH or P2SH-P2WSH address/scriptPubKey"},
            {"witnessscript", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "Allowed only if the scriptPubKey is a P2SH-P2WSH or P2WSH address/scriptPubKey"},
            list_of(
                "pubkeys", "pubKey",
                "Array of strings giving pubkeys to import. They must occur in P2PKH or P2WPKH scripts. They "
                "are not required when the private key is also provided (see the \"keys\" argument)."),
            list_of("keys", "key",
                    "Array of strings giving private keys to import. The corresponding public keys must "
                    "occur in the output or redeemscript."),
            {"range", RPCArg::Type::RANGE, Presence::OPTIONAL_NO_DEFAULT,
             "If a ranged descriptor is used, this specifies the end or the range (in the form [begin,end]) "
             "to import"},
            {"internal", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Stating whether matching outputs should be treated as not incoming payments (also known as "
             "change)"},
            {"watchonly", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Stating whether matching outputs should be considered watchonly."},
            {"label", RPCArg::Type::STR, RPCArg::Default{""},
             "Label to assign to the address, only allowed with internal=false"},
            {"keypool", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Stating whether imported public keys should be added to the keypool for when users request new "
             "addresses. Only allowed when wallet private keys are disabled"},
        }};
}

} // namespace

UniValue ImportMultiRequest(CWallet& wallet, const UniValue& request, int64_t creation_time)
{
    // Declared outside the try, so that the handlers can still return warnings gathered before the
    // failure.
    UniValue warnings = UniValue::Array();
    try {
        ProcessRequest(wallet, request, creation_time, warnings);
        return ImportResult({}, warnings);
    } catch (const UniValue& error) {
        return ImportResult(error, warnings);
    } catch (const std::exception&) {
        // Standard exceptions all get this one text, whatever raised them, while the UniValue
        // errors above keep their own code and message.
        return ImportResult(JSONRPCErrorObject(RPC_MISC_ERROR, "Missing required fields"), warnings);
    }
}

RPCHelpMan importmulti()
{
    // The default shown for rescan has to agree with ImportMulti, which takes a missing option as
    // true by itself and doesn't read the default from here.
    return {
        "importmulti",
        "\nImport addresses/scripts (with private or public keys, redeem script (P2SH)), optionally "
        "rescanning the blockchain from the earliest creation time of the imported scripts. Requires a new "
        "wallet backup.\nIf an address/script is imported without all of the private keys required to spend "
        "from that address, it will be watchonly. The 'watchonly' option must be set to true in this case or "
        "a warning will be returned.\nConversely, if all the private keys are provided and the "
        "address/script is spendable, the watchonly option must be set to false, or a warning will be "
        "returned.\n" +
            RescanNotes("key") + PROGRESS_NOTE +
            "Note: This command is only compatible with legacy wallets. Use \"importdescriptors\" for "
            "descriptor wallets.\n",
        {
            {"requests",
             RPCArg::Type::ARR,
             Presence::REQUIRED,
             "Data to be imported",
             {DescribeRequest()},
             RPCArgSettings{.oneline_description = "requests"}},
            {"options",
             RPCArg::Type::OBJ_NAMED_PARAMS,
             Presence::OPTIONAL_NO_DEFAULT,
             "",
             {{"rescan", RPCArg::Type::BOOL, RPCArg::Default{true},
               "Scan the chain and mempool for wallet transactions after all imports."}},
             RPCArgSettings{.oneline_description = "options"}},
        },
        DescribeImportResults(),
        RPCExampleText{
            FormatCliExample("importmulti",
                             "'[{ \"scriptPubKey\": { \"address\": \"<my address>\" }, "
                             "\"timestamp\":1455191478 }, { \"scriptPubKey\": { \"address\": \"<my 2nd "
                             "address>\" }, \"label\": \"example 2\", \"timestamp\": 1455191480 }]'") +
            FormatCliExample("importmulti", "'[{ \"scriptPubKey\": { \"address\": \"<my address>\" }, "
                                            "\"timestamp\":1455191478 }]' '{ \"rescan\": false}'")},
        ImportMulti,
    };
}

} // namespace wallet
