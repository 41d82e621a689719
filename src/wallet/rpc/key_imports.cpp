/*
 * Puts single private keys, public keys, addresses and scripts into a legacy wallet, and gives a
 * private key back as text. Each import settles the rescan with PrepareRescan before it stores
 * anything, stores under the wallet mutex, and scans only after that mutex is released. What is
 * merely watched also has the waiting transactions offered again after the scan; a private key has
 * not. The functions at the end join each handler to its help text and argument names, which the
 * handlers use to look up their values.
 */
#include "address/address_text.h"
#include "address/output_type.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "util/checks.h"
#include "util/hex.h"
#include "wallet/rpc/import_helpers.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/waiting_transactions.h"
#include "wallet/wallet.h"

#include <set>
#include <string>

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// Before every block, so that a later scan misses nothing.
constexpr int64_t UNKNOWN_AGE = 1;
// For redeem scripts, which are stored beside a key or a watched script that carries UNKNOWN_AGE
// itself.
constexpr int64_t NO_AGE = 0;

// Turns a failed store into an RPC error. What earlier steps of the same call have stored is not
// taken back here.
void RequireStored(bool stored, const char* message)
{
    if (!stored) Refuse(RPC_WALLET_ERROR, message);
}

// Whether the caller wants a rescan, which is reserved then.
bool PrepareRescan(const RPCCall& call, CWallet& wallet, RescanReserver& reserver)
{
    if (!call.ArgOrDefault<bool>("rescan")) return false;
    // Keys and scripts come in with UNKNOWN_AGE, so their scan would need blocks from the very
    // start, which a pruned node no longer has. The test stands before any storing, and a call
    // with rescan=false has already returned above and is let through.
    if (wallet.chain().hasPrunedBlocks()) {
        Refuse(RPC_WALLET_ERROR, "Rescan is disabled when blocks are pruned. Import with rescan=false, then "
                                 "call rescanblockchain with the first block that getblockchaininfo gives as "
                                 "\"pruneheight\".");
    }
    ReserveRescan(reserver);
    return true;
}

// The offer follows the scan, so that it can work with what the scan has added. It gets the wallet
// context of the request and not just this wallet.
void RescanForWatched(const RPCCall& call, CWallet& wallet, const RescanReserver& reserver)
{
    RescanAfterImport(wallet, reserver);
    OfferWaitingTransactions(RequireWalletContext(call.request.context));
}

// ---- importprivkey ----

void StorePrivateKey(CWallet& wallet, const CKey& key, const std::string* label)
{
    const CPubKey pubkey = key.ComputePubKey();
    // Checks that the private key really yields this public key before anything is written under
    // its id.
    NONFATAL_CHECK(key.CheckPubKeyMatch(pubkey));
    const CKeyID id = pubkey.ComputeKeyId();
    wallet.ResetCachedAmounts();
    for (const TxDestination& destination : AllDestinationsForPubKey(pubkey)) {
        // A null label means that the caller gave none. Addresses already in the book then keep
        // their entry, and the others get an empty label. A label that was given, even "",
        // replaces what is there: for an address labelled "old", leaving the argument out keeps
        // "old", while "" clears it.
        if (!label && wallet.LookupAddressBookEntry(destination)) continue;
        wallet.StoreAddressBookEntry(destination, label ? *label : "", AddressPurpose::RECEIVE);
    }
    RequireStored(wallet.ImportPrivateKeys({{id, key}}, UNKNOWN_AGE), "Error adding key to wallet");
    // Witness outputs of version 0 are meant for compressed keys, so others get no such script. A
    // P2SH output that wraps this program is spent by showing the program as its redeem script,
    // which is why the wallet has to hold it along with the key.
    if (pubkey.IsCompressed()) {
        wallet.ImportRedeemScripts({ScriptForDestination(WitnessV0KeyHash{pubkey})}, NO_AGE);
    }
}

UniValue ImportPrivateKey(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Stands before RequireLegacyKeyManager, which may create a key manager, so that a wallet
    // without private keys is refused unchanged.
    if (wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        Refuse(RPC_WALLET_ERROR, "Cannot import private keys to a wallet with private keys disabled");
    }
    RequireLegacyKeyManager(*wallet, /*create=*/true);
    // Declared outside the block below, because the reservation must last until the scan, and that
    // runs after the mutex is released.
    RescanReserver reserver{*wallet};
    bool rescan = false;
    {
        // One hold of the mutex covers both the test that the wallet is unlocked and the storing,
        // so nobody who needs the mutex can come between them.
        const UniqueLock lock{wallet->m_wallet_mutex};
        RequireUnlockedWallet(*wallet);
        const std::string label = ParseLabelParam(call["label"]);
        rescan = PrepareRescan(call, *wallet, reserver);
        const CKey key = PrivKeyFromWif(call.ArgOrDefault<std::string>("privkey"));
        if (!key.IsValid()) Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Invalid private key encoding");
        // The parsed label alone would not show whether the argument was left out or was "", so
        // the raw argument decides. StorePrivateKey treats the two differently.
        StorePrivateKey(*wallet, key, call["label"].IsNull() ? nullptr : &label);
    }
    // Outside the block, so that others can take the wallet mutex between the storing and the
    // scan.
    if (rescan) RescanAfterImport(*wallet, reserver);
    return {};
}

// ---- importaddress and importpubkey ----

void WatchAddress(CWallet& wallet, const TxDestination& destination, const std::string& label)
{
    if (OutputTypeForDestination(destination) == OutputType::BECH32M) {
        Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Bech32m addresses cannot be imported into legacy wallets");
    }
    // Cached sums were worked out without this script, so they are dropped before it is stored.
    wallet.ResetCachedAmounts();
    // An address gives the output script but not the keys or the script behind it, so there is no
    // solving data to claim.
    RequireStored(wallet.ImportScriptsWithLabel(label, {ScriptForDestination(destination)},
                                                /*have_solving_data=*/false, /*apply_label=*/true,
                                                UNKNOWN_AGE),
                  "Error adding address to wallet");
}

// Watches the script as it stands and, with p2sh set, also the output that pays to its hash. For a
// script S the set is {S}, or {S, P2SH of S}. S is handed over as a redeem script too, and the
// result of that is left unused on purpose, unlike that of the watching, which must succeed.
void WatchScript(CWallet& wallet, const CScript& script, bool p2sh, const std::string& label)
{
    // One that is too long to redeem can still be watched.
    wallet.ImportRedeemScripts({script}, NO_AGE);
    std::set<CScript> scripts{script};
    if (p2sh) scripts.insert(ScriptForDestination(ScriptHash{script}));
    RequireStored(wallet.ImportScriptsWithLabel(label, scripts, /*have_solving_data=*/false,
                                                /*apply_label=*/true, UNKNOWN_AGE),
                  "Error adding address to wallet");
}

UniValue ImportAddress(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequireLegacyKeyManager(*wallet, /*create=*/true);
    const std::string label = ParseLabelParam(call["label"]);
    RescanReserver reserver{*wallet};
    // Comes before the address is parsed, so a pruned node is reported first even if the address
    // is wrong as well.
    const bool rescan = PrepareRescan(call, *wallet, reserver);
    const bool p2sh = call.ArgOrDefault<bool>("p2sh");
    const std::string& text = call.ArgOrDefault<std::string>("address");
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        // The text is tried as an address first, and only what is none is looked at as hex. Text
        // that could be read both ways therefore counts as an address.
        const TxDestination destination = ParseAddress(text);
        if (DestinationHasAddress(destination)) {
            if (p2sh) {
                Refuse(RPC_INVALID_ADDRESS_OR_KEY,
                       "Cannot use the p2sh flag with an address - use a script instead");
            }
            WatchAddress(*wallet, destination, label);
        } else if (IsHexString(text)) {
            // The bytes are not held against the standard script forms, since the help text allows
            // non-standard scripts as well.
            const std::vector<unsigned char> script = ParseHexBytes(text);
            WatchScript(*wallet, CScript(script.begin(), script.end()), p2sh, label);
        } else {
            Refuse(RPC_INVALID_ADDRESS_OR_KEY, "Invalid Quorvane address or script");
        }
    }
    if (rescan) RescanForWatched(call, *wallet, reserver);
    return {};
}

// Watches the output scripts of all destinations that the key can have, then stores the key
// itself. The public key is known here, so have_solving_data is true, unlike for a bare address.
// The key goes in only if the scripts did, because && stops at the first failure. With add_keypool
// false it is not put among the keys kept for new addresses.
void WatchPublicKey(CWallet& wallet, const CPubKey& pubkey, const std::string& label)
{
    std::set<CScript> scripts;
    for (const TxDestination& destination : AllDestinationsForPubKey(pubkey)) {
        scripts.insert(ScriptForDestination(destination));
    }
    const CKeyID id = pubkey.ComputeKeyId();
    wallet.ResetCachedAmounts();
    RequireStored(wallet.ImportScriptsWithLabel(label, scripts, /*have_solving_data=*/true,
                                                /*apply_label=*/true, UNKNOWN_AGE) &&
                      wallet.ImportPublicKeys({{id, false}}, {{id, pubkey}}, /*origins=*/{},
                                              /*add_keypool=*/false, UNKNOWN_AGE),
                  "Error adding address to wallet");
}

UniValue ImportPublicKey(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequireLegacyKeyManager(*wallet, /*create=*/true);
    const std::string label = ParseLabelParam(call["label"]);
    RescanReserver reserver{*wallet};
    const bool rescan = PrepareRescan(call, *wallet, reserver);
    // Parsed before the mutex is taken, as this needs nothing from the wallet. Only public data is
    // stored afterwards, so there is no demand for an unlocked wallet as in importprivkey.
    const CPubKey pubkey = HexToPublicKey(call.ArgOrDefault<std::string>("pubkey"));
    {
        const UniqueLock lock{wallet->m_wallet_mutex};
        WatchPublicKey(*wallet, pubkey, label);
    }
    if (rescan) RescanForWatched(call, *wallet, reserver);
    return {};
}

// ---- dumpprivkey ----

UniValue DumpPrivateKey(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // The wallet mutex is taken first and the one of the key store second; code that needs both
    // has to keep this order, or two threads could wait for each other. Both are held to the end,
    // so the wallet that was found unlocked is the one the key is read from.
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Asks for a key manager without creating one, unlike the imports, since this call only reads.
    const LegacyScriptPubKeyMan& keys = RequireConstLegacyKeyManager(*wallet);
    const UniqueLock keys_lock{keys.StoreMutex()};
    RequireUnlockedWallet(*wallet);
    const std::string& address = call.ArgOrDefault<std::string>("address");
    const CKeyID id = KeyIdForDestination(keys, ParseAddressParam(address));
    // A null id means that the address leads to no single key, as can happen for an address made
    // from a script.
    if (id.IsNull()) Refuse(RPC_TYPE_ERROR, "Address does not refer to a key");
    CKey key;
    // Knowing the id is not enough. After importpubkey, for instance, the wallet has the public
    // key alone, and there is no private key to fetch.
    if (!keys.GetKey(id, key)) {
        Refuse(RPC_WALLET_ERROR, "Private key for address " + address + " is not known");
    }
    return PrivKeyToWif(key);
}

// ---- Descriptions ----

RPCArg RescanArg()
{
    // Shared by the three imports, so that PrepareRescan finds the argument under one name and
    // with one default.
    return {"rescan", RPCArg::Type::BOOL, RPCArg::Default{true},
            "Scan the chain and mempool for wallet transactions."};
}

// The replacement lands in the middle of a sentence, so it must be empty or begin with a space: "
// with X" gives "importdescriptors" with X for descriptor wallets.
std::string LegacyNote(const char* replacement)
{
    return std::string{
               "Note: This command is only compatible with legacy wallets. Use \"importdescriptors\""} +
           replacement + " for descriptor wallets.\n";
}

// What follows the name of the method and its first argument.
std::string ImportExamples(const std::string& method, const std::string& thing)
{
    // The thing serves both as a word and as part of the sample value: "pubkey" gives "Import
    // pubkey" and "mypubkey". Command line arguments are parted by spaces, those of the JSON call
    // by commas.
    return "\nImport " + thing + " with rescan\n" + FormatCliExample(method, "\"my" + thing + "\"") +
           "\nImport using a label without rescan\n" +
           FormatCliExample(method, "\"my" + thing + "\" \"testing\" false") + "\nAs a JSON-RPC call\n" +
           FormatRpcCurlExample(method, "\"my" + thing + "\", \"testing\", false");
}

} // namespace

// The default of the label is described in words because it depends on the address book;
// StorePrivateKey works it out when it gets a null label.
RPCHelpMan importprivkey()
{
    return {
        "importprivkey",
        "\nAdds a private key (as returned by dumpprivkey) to your wallet. Requires a new wallet "
        "backup.\nHint: use importmulti to import more than one private key.\n" +
            RescanNotes("key") + PROGRESS_NOTE + LegacyNote(" with \"combo(X)\""),
        {
            {"privkey", RPCArg::Type::STR, Presence::REQUIRED, "The private key (see dumpprivkey)"},
            {"label", RPCArg::Type::STR,
             RPCArg::DefaultText{"current label if address exists, otherwise \"\""}, "An optional label"},
            RescanArg(),
        },
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{"\nDump a private key\n" + FormatCliExample("dumpprivkey", "\"myaddress\"") +
                       "\nImport the private key with rescan\n" +
                       FormatCliExample("importprivkey", "\"mykey\"") +
                       "\nImport using a label and without rescan\n" +
                       FormatCliExample("importprivkey", "\"mykey\" \"testing\" false") +
                       "\nImport using default blank label and without rescan\n" +
                       FormatCliExample("importprivkey", "\"mykey\" \"\" false") + "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("importprivkey", "\"mykey\", \"testing\", false")},
        ImportPrivateKey,
    };
}

// The p2sh argument goes only with a script in hex. ImportAddress refuses it together with an
// address.
RPCHelpMan importaddress()
{
    return {
        "importaddress",
        "\nAdds an address or script (in hex) that can be watched as if it were in your wallet but cannot be "
        "used to spend. Requires a new wallet backup.\n" +
            RescanNotes("address") +
            "If you have the full public key, you should call importpubkey instead of this.\nHint: use "
            "importmulti to import more than one address.\nNote: If you import a non-standard raw script in "
            "hex form, outputs sending to it will be treated as change, and not show up in many RPCs.\n" +
            PROGRESS_NOTE + LegacyNote(""),
        {
            {"address", RPCArg::Type::STR, Presence::REQUIRED,
             "The Quorvane address (or hex-encoded script)"},
            {"label", RPCArg::Type::STR, RPCArg::Default{""}, "An optional label"},
            RescanArg(),
            {"p2sh", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Add the P2SH version of the script as well"},
        },
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{ImportExamples("importaddress", "address")},
        ImportAddress,
    };
}

// Has no p2sh argument, because WatchPublicKey takes all destinations of the key anyway.
RPCHelpMan importpubkey()
{
    return {
        "importpubkey",
        "\nAdds a public key (in hex) that can be watched as if it were in your wallet but cannot be used to "
        "spend. Requires a new wallet backup.\nHint: use importmulti to import more than one public key.\n" +
            RescanNotes("pubkey") + PROGRESS_NOTE + LegacyNote(" with \"combo(X)\""),
        {
            {"pubkey", RPCArg::Type::STR, Presence::REQUIRED, "The hex-encoded public key"},
            {"label", RPCArg::Type::STR, RPCArg::Default{""}, "An optional label"},
            RescanArg(),
        },
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{ImportExamples("importpubkey", "pubkey")},
        ImportPublicKey,
    };
}

// The result has the form that importprivkey takes as its first argument: PrivKeyToWif writes it
// here and PrivKeyFromWif reads it there.
RPCHelpMan dumpprivkey()
{
    return {
        "dumpprivkey",
        "\nReveals the private key corresponding to 'address'.\nThen the importprivkey can be used with this "
        "output\nNote: This command is only compatible with legacy wallets.\n",
        {{"address", RPCArg::Type::STR, Presence::REQUIRED, "The quorvane address for the private key"}},
        RPCResult{Type::STR, "key", "The private key"},
        RPCExampleText{FormatCliExample("dumpprivkey", "\"myaddress\"") +
                       FormatCliExample("importprivkey", "\"mykey\"") +
                       FormatRpcCurlExample("dumpprivkey", "\"myaddress\"")},
        DumpPrivateKey,
    };
}

} // namespace wallet
