/*
 * Answers three wallet RPC methods that deal with BIP 32 keys: one lists the root keys found in
 * descriptors, one gives a legacy wallet a new seed, one adds descriptors for a key that the
 * wallet holds. Each handler finds its wallet from the request and holds the wallet's mutex while
 * it reads or changes keys. Preconditions are checked before anything is stored, and a failed one
 * ends the call with an error object. The public functions at the end only pair a handler with its
 * help and its argument table. Listing and creating share the helpers that print a public
 * descriptor and join a private key to an extended public key.
 */
#include "address/address_text.h"
#include "rpc/framework/help_text.h"
#include "util/checks.h"
#include "wallet/keys/default_descriptors.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <compare>
#include <map>
#include <set>
#include <stdexcept>

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// Gives the text that may go into a reply, since private keys are left out of it. A failure to
// produce it counts as an internal error, so no caller gets an empty descriptor.
std::string PublicDescriptor(const DescriptorScriptPubKeyMan& manager)
{
    std::string text;
    const bool ok = manager.DescriptorText(text, /*with_private_keys=*/false);
    NONFATAL_CHECK(ok);
    return text;
}

// The extended key with its private key, when that is known.
ExtKey WithPrivateKey(const ExtPubKey& xpub, const CKey& key)
{
    // An extended private key differs from its public twin only in the key itself, so position and
    // chain code are copied over. The key must belong to xpub.pubkey, which is not checked here;
    // both callers look it up by that public key's id.
    ExtKey xprv;
    xprv.depth = xpub.depth;
    xprv.fingerprint = xpub.fingerprint;
    xprv.child_number = xpub.child_number;
    xprv.chain_code = xpub.chain_code;
    xprv.key = key;
    return xprv;
}

// ---- gethdkeys ----

struct DescriptorUse {
    std::string text;
    bool active;

    // std::set needs an order. The defaulted one compares the text first and then the flag, so
    // descriptors of one key are listed by their text.
    friend auto operator<=>(const DescriptorUse&, const DescriptorUse&) = default;
};

// What is gathered about one root key over all managers that use it. The flag can be true while
// the key is absent, namely when the caller did not ask for private keys.
struct HDKeyUse {
    std::set<DescriptorUse> descriptors;
    bool has_private{false};
    std::optional<CKey> private_key;
};

// Turns the list of managers round into a map from root key to its uses. Four descriptors made
// from one master key thus give one entry with four descriptors, not four entries.
std::map<ExtPubKey, HDKeyUse> CollectHDKeys(const CWallet& wallet, bool active_only, bool with_private)
{
    std::map<ExtPubKey, HDKeyUse> uses;
    for (const ScriptPubKeyMan* manager :
         active_only ? wallet.ActiveKeyManagers() : wallet.AllKeyManagers()) {
        // P2QR keys are not derived from one another.
        const auto* descriptor_manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(manager);
        if (!descriptor_manager) continue;
        // CollectRootKeys fills both lists, but plain public keys have no chain code and are no HD
        // keys, so only the extended ones are used below.
        std::vector<CPubKey> pubkeys;
        std::vector<ExtPubKey> xpubs;
        descriptor_manager->CopyWalletDescriptor().descriptor->CollectRootKeys(pubkeys, xpubs);
        for (const ExtPubKey& xpub : xpubs) {
            const CKeyID id = xpub.pubkey.ComputeKeyId();
            // The first manager with this key creates the entry, and later ones add to it.
            HDKeyUse& use = uses[xpub];
            use.descriptors.insert(
                {PublicDescriptor(*descriptor_manager), wallet.IsActiveKeyManager(*manager)});
            // Once true it stays true: a later manager that lacks the private key cannot reset
            // what an earlier one reported.
            use.has_private = use.has_private || descriptor_manager->HasPrivateKeyFor(id);
            // The secret is fetched only on request, and no more after one manager has supplied
            // it. It stays empty when no manager has it.
            if (with_private && !use.private_key) use.private_key = descriptor_manager->GetKey(id);
        }
    }
    return uses;
}

// Omitted options are null and not an object, so they read as false, as does an object without the
// member.
bool ReadFlag(const UniValue& options, std::string_view name)
{
    const UniValue* const flag = options.IsObject() ? options.Find(name) : nullptr;
    return flag && flag->get_bool();
}

UniValue GetHDKeys(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequireDescriptors(*wallet, "gethdkeys");
    const UniqueLock lock{wallet->m_wallet_mutex};
    const bool active_only = ReadFlag(call["options"], "active_only");
    const bool with_private = ReadFlag(call["options"], "private");
    // Public data can be listed from a locked wallet. Private keys need it unlocked, and that is
    // settled before any manager is asked for one.
    if (with_private) RequireUnlockedWallet(*wallet);

    UniValue keys = UniValue::Array();
    for (const auto& [xpub, use] : CollectHDKeys(*wallet, active_only, with_private)) {
        UniValue descriptors = UniValue::Array();
        for (const DescriptorUse& descriptor : use.descriptors) {
            UniValue entry = UniValue::Object();
            entry.Add("desc", descriptor.text);
            entry.Add("active", descriptor.active);
            descriptors.Append(std::move(entry));
        }
        UniValue key = UniValue::Object();
        key.Add("xpub", ExtPubKeyToString(xpub));
        key.Add("has_private", use.has_private);
        // With "private" set, a watch-only key still appears in the list, with "has_private" false
        // and no "xprv".
        if (use.private_key) key.Add("xprv", ExtKeyToString(WithPrivateKey(xpub, *use.private_key)));
        key.Add("descriptors", std::move(descriptors));
        keys.Append(std::move(key));
    }
    return keys;
}

// ---- sethdseed ----

// The public key of the same secret may be written in two forms.
bool HasKeyInAnyForm(const LegacyScriptPubKeyMan& keys, const CKey& key)
{
    // The id is a hash of the serialized public key, so the compressed and the uncompressed form
    // have different ids. Looking up one form alone would miss a key that was stored in the other.
    if (keys.HasKey(key.ComputePubKey().ComputeKeyId())) return true;
    CKey other_form;
    // Same secret, opposite compression flag.
    other_form.Set(key, !key.IsCompressed());
    return keys.HasKey(other_form.ComputePubKey().ComputeKeyId());
}

// Returns the public key of the seed, which the caller then installs. Without a WIF text the seed
// is random; with one, the key must be valid and new to the wallet, and both checks come before
// anything is derived from it.
CPubKey StoreSeed(LegacyScriptPubKeyMan& keys, const std::string* wif)
{
    if (!wif) return keys.CreateRandomSeed();
    const CKey key = PrivKeyFromWif(*wif);
    if (!key.IsValid()) throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid private key");
    if (HasKeyInAnyForm(keys, key)) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 "Already have this key (either as an HD seed or as a loose private key)");
    }
    return keys.DeriveNewSeed(key);
}

UniValue SetHDSeed(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    LegacyScriptPubKeyMan& keys = RequireLegacyKeyManager(*wallet, /*create=*/true);
    if (wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                 "Cannot set a HD seed to a wallet with private keys disabled");
    }
    // Taken after the wallet's mutex, in the same order as dumpwallet does; the reverse order
    // elsewhere could deadlock. It is held to the end, so that storing the seed, installing it and
    // renewing the keypool are one step for others that take it.
    const UniqueLock keys_lock{keys.StoreMutex()};
    if (!wallet->CanSupportFeature(FEATURE_HD)) {
        throw JSONRPCErrorObject(
            RPC_WALLET_ERROR, "Cannot set an HD seed on a non-HD wallet. Use the upgradewallet RPC in order "
                              "to upgrade a non-HD wallet to HD");
    }
    // A new secret is about to be stored, which an encrypted wallet can do only while it is
    // unlocked.
    RequireUnlockedWallet(*wallet);
    // StoreSeed runs first, so a seed that it refuses leaves the active one in place.
    keys.InstallHDSeed(StoreSeed(keys, call.OptionalArg<std::string>("seed")));
    // The pool is renewed after the seed is installed, or its keys would come from the old one.
    // With "newkeypool" false the first operand is true, NewKeyPool is not called and the check
    // passes; the old pool is then used up first.
    RequireKeypoolRefreshed(!call.ArgOrDefault<bool>("newkeypool") || keys.NewKeyPool());
    return {};
}

// ---- createwalletdescriptor ----

ExtPubKey ChooseHDKey(const CWallet& wallet, const UniValue& hdkey)
{
    // Without a given key the choice must be unambiguous. No active key and two different active
    // keys are refused alike, and only exactly one is taken.
    if (hdkey.IsNull()) {
        const std::set<ExtPubKey> active_keys = wallet.GetActiveHDPubKeys();
        if (active_keys.size() == 1) return *active_keys.begin();
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 "Unable to determine which HD key to use from active descriptors. Please "
                                 "specify with 'hdkey'");
    }
    const ExtPubKey xpub = ExtPubKeyFromString(hdkey.get_str());
    // A text that cannot be parsed shows up as an invalid public key, which is why the result is
    // tested here.
    if (xpub.pubkey.IsValid()) return xpub;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                             "Unable to parse HD key. Please provide a valid xpub");
}

// Needs an unlocked wallet, which CreateWalletDescriptor makes sure of before the call. A key that
// the wallet only watches is refused here, before any descriptor is made.
ExtKey RequirePrivateKey(const CWallet& wallet, const ExtPubKey& xpub)
{
    const std::optional<CKey> key = wallet.GetKey(xpub.pubkey.ComputeKeyId());
    if (key) return WithPrivateKey(xpub, *key);
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                             "Private key for " + ExtPubKeyToString(xpub) + " is not known");
}

OutputType RequireDescriptorType(const std::string& name)
{
    const std::optional<OutputType> type = OutputTypeFromString(name);
    // P2QR is a known type, but its keys do not come from an HD key, so it gets the same answer as
    // an unknown name.
    if (type && type != OutputType::P2QR) return *type;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Unknown address type '" + name + "'");
}

UniValue CreateWalletDescriptor(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequireDescriptors(*wallet, "createwalletdescriptor");
    const OutputType type = RequireDescriptorType(call.ArgOrDefault<std::string>("type"));
    const UniValue& options = call["options"];
    // False stands for the external descriptor, true for the internal one. Both are made by
    // default; "internal": true narrows the list to {true}.
    std::vector<bool> sides{false, true};
    if (const UniValue& internal = options["internal"]; !internal.IsNull()) sides = {internal.get_bool()};

    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);
    const ExtPubKey xpub = ChooseHDKey(*wallet, options["hdkey"]);
    const ExtKey master_key = RequirePrivateKey(*wallet, xpub);
    // Builds each candidate descriptor from the public key alone and asks by its id whether the
    // wallet has it. If only the external one exists, {false, true} shrinks to {true} and the call
    // goes on; it is refused only when nothing is left.
    std::erase_if(sides, [&](bool internal) {
        return wallet->KeyManagerById(GenerateDefaultDescriptor(xpub, type, internal).id) != nullptr;
    });
    if (sides.empty()) throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Descriptor already exists");

    UniValue descriptors = UniValue::Array();
    // Both sides are written in one database transaction, so the wallet is not left with an
    // external descriptor whose internal partner failed to be stored.
    const bool stored = RunWithinTxn(wallet->Database(), "new descriptors", [&](WalletBatch& batch) {
        for (const bool internal : sides) {
            descriptors.Append(
                PublicDescriptor(wallet->SetupDescriptorScriptPubKeyMan(batch, master_key, type, internal)));
        }
        return true;
    });
    if (!stored) throw std::runtime_error{"The new descriptors could not be stored"};
    // Comes after the transaction, when the new managers exist and their descriptors are stored.
    wallet->ConnectKeyManagerSignals();
    UniValue result = UniValue::Object();
    result.Add("descs", std::move(descriptors));
    return result;
}

} // namespace

// The defaults in this table are documentation for the handler's ReadFlag, which gives false for
// what is absent. Changing a default here needs a change there too.
RPCHelpMan gethdkeys()
{
    const RPCNamedArgList named{{"active_only", true}, {"private", true}};
    return {
        "gethdkeys",
        "\nList all BIP 32 HD keys in the wallet and which descriptors use them.\n"
        "No post-quantum address comes from them: back the wallet up with \"backupwallet\".\n",
        {
            {"options",
             RPCArg::Type::OBJ_NAMED_PARAMS,
             Presence::OPTIONAL_NO_DEFAULT,
             "",
             {
                 {"active_only", RPCArg::Type::BOOL, RPCArg::Default{false},
                  "Show the keys for only active descriptors"},
                 {"private", RPCArg::Type::BOOL, RPCArg::Default{false}, "Show private keys"},
             }},
        },
        ListResult({
            {Type::STR, "xpub", "The extended public key"},
            {Type::BOOL, "has_private", "Whether the wallet has the private key for this xpub"},
            {Type::STR, "xprv", true, "The extended private key if \"private\" is true"},
            {Type::ARR,
             "descriptors",
             "Array of descriptor objects that use this HD key",
             {{Type::OBJ,
               "",
               "",
               {
                   {Type::STR, "desc", "Descriptor string representation"},
                   {Type::BOOL, "active",
                    "Whether this descriptor is currently used to generate new addresses"},
               }}}},
        }),
        RPCExampleText{FormatCliExample("gethdkeys", "") + FormatRpcCurlExample("gethdkeys", "") +
                       FormatCliExampleNamed("gethdkeys", named) +
                       FormatRpcCurlExampleNamed("gethdkeys", named)},
        GetHDKeys,
    };
}

// SetHDSeed takes the default of "newkeypool" from this table. "seed" has only a text in place of
// a value, so the handler reads it as optional and gets a null pointer when it is left out.
RPCHelpMan sethdseed()
{
    return {
        "sethdseed",
        std::string{
            "\nSet or generate a new HD wallet seed. Non-HD wallets will not be upgraded to being a HD "
            "wallet. Wallets that are already\nHD will have a new HD seed set so that new keys added to "
            "the keypool will be derived from this new seed.\n\nNote that you will need to MAKE A NEW "
            "BACKUP of your wallet after setting the HD wallet seed."} +
            PASSPHRASE_HELP_NOTE + "Note: This command is only compatible with legacy wallets.\n",
        {
            {"newkeypool", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Whether to flush old unused addresses, including change addresses, from the keypool and "
             "regenerate it.\nIf true, the next address from getnewaddress and change address from "
             "getrawchangeaddress will be from this new seed.\nIf false, addresses (including change "
             "addresses "
             "if the wallet already had HD Chain Split enabled) from the existing\nkeypool will be used "
             "until "
             "it has been depleted."},
            {"seed", RPCArg::Type::STR, RPCArg::DefaultText{"random seed"},
             "The WIF private key to use as the new HD seed.\nThe seed value can be retrieved using the "
             "dumpwallet command. It is the private key marked hdseed=1"},
        },
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{FormatCliExample("sethdseed", "") + FormatCliExample("sethdseed", "false") +
                       FormatCliExample("sethdseed", "true \"wifkey\"") +
                       FormatRpcCurlExample("sethdseed", "true, \"wifkey\"")},
        SetHDSeed,
    };
}

// The defaults of "internal" and "hdkey" are only described here; CreateWalletDescriptor and
// ChooseHDKey carry them out. The list of types has to match what RequireDescriptorType accepts.
RPCHelpMan createwalletdescriptor()
{
    return {
        "createwalletdescriptor",
        std::string{
            "Creates the wallet's descriptor for the given address type. The address type must be one "
            "that the wallet does not already have a descriptor for."} +
            PASSPHRASE_HELP_NOTE,
        {
            {"type", RPCArg::Type::STR, Presence::REQUIRED,
             "The address type the descriptor will produce. Options are \"legacy\", \"p2sh-segwit\", "
             "\"bech32\", and \"bech32m\"."},
            {"options",
             RPCArg::Type::OBJ_NAMED_PARAMS,
             Presence::OPTIONAL_NO_DEFAULT,
             "",
             {
                 {"internal", RPCArg::Type::BOOL,
                  RPCArg::DefaultText{
                      "Both external and internal will be generated unless this parameter is specified"},
                  "Whether to only make one descriptor that is internal (if parameter is true) or external "
                  "(if "
                  "parameter is false)"},
                 {"hdkey", RPCArg::Type::STR,
                  RPCArg::DefaultText{"The HD key used by all other active descriptors"},
                  "The HD key that the wallet knows the private key of, listed using 'gethdkeys', to use for "
                  "this descriptor's key"},
             }},
        },
        ObjectResult({{Type::ARR,
                       "descs",
                       "The public descriptors that were added to the wallet",
                       {{Type::STR, "", ""}}}}),
        BothExamples("createwalletdescriptor", "\"bech32m\""),
        CreateWalletDescriptor,
    };
}

} // namespace wallet
