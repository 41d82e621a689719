/*
 * Answers the RPC calls that list, load, unload and create wallets. The public functions return
 * help descriptions, each with its handler as the last element. Loading and creating run alike:
 * options come from the context's arguments, the request's own wishes go on top, and the opened
 * wallet goes back as its name with the warnings collected on the way. Unloading has a strict
 * order: reserve against rescans, unregister, end the reservation, then give up the reference and
 * wait.
 */
#include "interfaces/chain_interface.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/help_text.h"
#include "util/paths.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"
#include "wallet/wallet_files.h"
#include "wallet/wallet_opening.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

UniValue ListWallets(const RPCCall& call)
{
    UniValue names = UniValue::Array();
    for (const WalletRef& wallet : ListLoadedWallets(RequireWalletContext(call.request.context))) {
        names.Append(wallet->GetName());
    }
    return names;
}

UniValue ListWalletDirectory(const RPCCall&)
{
    // Answered from the wallet directory and not from the loaded wallets, so neither the request
    // nor a wallet context is needed.
    UniValue wallets = UniValue::Array();
    for (const auto& [path, format] : ListDatabases(GetWalletDirectory())) {
        UniValue entry = UniValue::Object();
        entry.Add("name", PathToUtf8String(path));
        wallets.Append(std::move(entry));
    }
    UniValue result = UniValue::Object();
    result.Add("wallets", std::move(wallets));
    return result;
}

UniValue LoadWallet(const RPCCall& call)
{
    WalletContext& context = RequireWalletContext(call.request.context);
    const std::string& name = call.ArgOrDefault<std::string>("filename");
    WalletDatabaseOptions options;
    // Filled from the arguments first, so that they can't undo must_exist. That flag is what tells
    // loading apart from creation, which sets must_create instead.
    ReadWalletDatabaseOptions(*context.args, options);
    options.must_exist = true;
    WalletDatabaseStatus status;
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    // load_on_startup goes on as an optional: left out, true and false are three different wishes,
    // and a plain bool would lose the first.
    const WalletRef wallet = LoadWalletByName(context, name, call.OptionalArg<bool>("load_on_startup"),
                                              options, status, error, warnings);
    // Has to come before the next line, because a failed load leaves no wallet to dereference.
    ThrowWalletLoadError(wallet, status, error);
    return NameAndWarnings(*wallet, warnings);
}

// Settles the name from two sources, the request path and the argument. With path "a" and no
// argument, or argument "a", the result is "a". With path "a" and argument "b" the call fails.
// With no wallet in the path the argument alone counts and has to be a string.
std::string NameToUnload(const RPCCall& call)
{
    const auto path_name = WalletNameFromRequestPath(call.request);
    if (!path_name) return call["wallet_name"].get_str();
    const std::string* const argument = call.OptionalArg<std::string>("wallet_name");
    if (argument && *argument != *path_name) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "RPC endpoint wallet and wallet_name parameter specify different wallets");
    }
    return *path_name;
}

UniValue UnloadWallet(const RPCCall& call)
{
    const std::string name = NameToUnload(call);
    WalletContext& context = RequireWalletContext(call.request.context);
    const std::optional<bool> load_on_start = call.OptionalArg<bool>("load_on_startup");
    std::vector<bilingual_str> warnings;
    UniValue result = UniValue::Object();
    WalletRef wallet = FindLoadedWallet(context, name);
    // A wallet that isn't loaded can still be struck off the startup list. The comparison holds
    // only for an explicit false: an argument left out is an empty optional, which doesn't equal
    // false, though !load_on_start would be true for it. Such a call falls through to the error
    // below, as does a name without a setting.
    if (!wallet && load_on_start == false && HasWalletSetting(*context.chain, name)) {
        UpdateLoadOnStartupSetting(*context.chain, name, load_on_start, warnings);
        PushWarningsField(warnings, result);
        return result;
    }
    if (!wallet) {
        throw JSONRPCErrorObject(RPC_WALLET_NOT_FOUND, "Requested wallet does not exist or is not loaded");
    }
    {
        // The reservation covers the unregistering, so that no rescan can claim the wallet while
        // it is on its way out. The inner block ends it before the wallet is released, because the
        // reserver refers to the wallet and must not outlive it.
        RescanReserver reserver{*wallet};
        if (!reserver.tryReserve()) {
            throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                     "Wallet is currently rescanning. Abort existing rescan or wait.");
        }
        // Finding and unregistering are separate steps. Of two calls that both found the wallet,
        // one can lose here, and it must not report the other's work as its own.
        if (!UnregisterWallet(context, wallet, load_on_start, warnings)) {
            throw JSONRPCErrorObject(RPC_MISC_ERROR, "Requested wallet already unloaded");
        }
    }
    // The move matters: a reference still held here would be one of those being waited for. From
    // here on the variable is not to be used.
    WaitForWalletRelease(std::move(wallet));
    PushWarningsField(warnings, result);
    return result;
}

// What the caller asks of the new wallet. An empty passphrase adds a warning.
WalletDatabaseOptions ReadCreationOptions(const RPCCall& call, const WalletContext& context,
                                          std::vector<bilingual_str>& warnings)
{
    WalletDatabaseOptions options;
    // The arguments come first and the request's choices are laid over them. Flags are added with
    // |=, so the bits set before are kept. A call with just a name adds one flag,
    // WALLET_FLAG_DESCRIPTORS, since descriptors defaults to true; blank=true makes it two.
    ReadWalletDatabaseOptions(*context.args, options);
    options.must_create = true;
    if (call.ArgOrDefault<bool>("disable_private_keys")) {
        options.creation_flags |= WALLET_FLAG_DISABLE_PRIVATE_KEYS;
    }
    if (call.ArgOrDefault<bool>("blank")) options.creation_flags |= WALLET_FLAG_BLANK_WALLET;
    // A passphrase left out gives a null pointer: creation_passphrase is not touched and no
    // warning is added. An empty one gives a pointer to an empty string, so it is stored and draws
    // the warning, and the call goes on.
    if (const std::string* const passphrase = call.OptionalArg<std::string>("passphrase")) {
        options.creation_passphrase = MakeSecureText(*passphrase);
        if (passphrase->empty()) {
            warnings.push_back(TranslatedLiteralToBilingual(
                Tr("Empty string given as passphrase, wallet will not be encrypted.")));
        }
    }
    if (call.ArgOrDefault<bool>("avoid_reuse")) options.creation_flags |= WALLET_FLAG_AVOID_REUSE;
    // Because the default is true, the other branch is reached only when the caller says false. If
    // create_bdb is enabled the call then goes on and the descriptor flag is just not added;
    // otherwise it ends here.
    if (call.ArgOrDefault<bool>("descriptors")) {
        options.creation_flags |= WALLET_FLAG_DESCRIPTORS;
    } else if (!context.chain->isDeprecatedRpcEnabled("create_bdb")) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                 "BDB wallet creation is deprecated and will be removed in a future release. "
                                 "In this release it can be "
                                 "re-enabled temporarily with the -deprecatedrpc=create_bdb setting.");
    }
    if (call.ArgOrDefault<bool>("external_signer")) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                 "Compiled without external signing support (required for external signing)");
    }
    return options;
}

UniValue CreateNewWallet(const RPCCall& call)
{
    WalletContext& context = RequireWalletContext(call.request.context);
    std::vector<bilingual_str> warnings;
    // The same list goes on to CreateWallet, so a warning about the passphrase comes out in one
    // answer with those from the creation.
    WalletDatabaseOptions options = ReadCreationOptions(call, context, warnings);
    WalletDatabaseStatus status;
    bilingual_str error;
    const WalletRef wallet =
        CreateWallet(context, call.ArgOrDefault<std::string>("wallet_name"),
                     call.OptionalArg<bool>("load_on_startup"), options, status, error, warnings);
    if (!wallet) {
        // Failed encryption has its own error code, so a caller can tell it from other causes
        // without reading the text, which is the untranslated one.
        const bool encryption = status == WalletDatabaseStatus::EncryptFailed;
        throw JSONRPCErrorObject(encryption ? RPC_WALLET_ENCRYPTION_FAILED : RPC_WALLET_ERROR,
                                 error.untranslated);
    }
    return NameAndWarnings(*wallet, warnings);
}

} // namespace

RPCHelpMan listwallets()
{
    return {
        "listwallets",
        "Returns a list of currently loaded wallets.\nFor full information on the wallet, use "
        "\"getwalletinfo\"\n",
        {},
        RPCResult{Type::ARR, "", "", {{Type::STR, "walletname", "the wallet name"}}},
        BothExamples("listwallets"),
        ListWallets,
    };
}

RPCHelpMan listwalletdir()
{
    // The nested result has to follow what ListWalletDirectory builds: an object, in it the array
    // of wallets, in that objects with a name.
    return {
        "listwalletdir",
        "Returns a list of wallets in the wallet directory.\n",
        {},
        RPCResult{
            Type::OBJ,
            "",
            "",
            {{Type::ARR, "wallets", "", {{Type::OBJ, "", "", {{Type::STR, "name", "The wallet name"}}}}}}},
        BothExamples("listwalletdir"),
        ListWalletDirectory,
    };
}

RPCHelpMan loadwallet()
{
    const auto examples = [](const char* heading, const char* argument) {
        return heading + FormatCliExample("loadwallet", argument) +
               FormatRpcCurlExample("loadwallet", argument);
    };
    return {
        "loadwallet",
        "\nLoads a wallet from a wallet file or directory.\nNote that all wallet command-line options used "
        "when "
        "starting quorvaned will be\napplied to the new wallet.\n",
        {
            {"filename", RPCArg::Type::STR, Presence::REQUIRED,
             "The path to the directory of the wallet to be loaded, either absolute or relative to the "
             "\"wallets\" "
             "directory. The \"wallets\" directory is set by the -walletdir option and defaults to the "
             "\"wallets\" "
             "folder within the data directory."},
            LoadOnStartupArg(),
        },
        ObjectResult({
            {Type::STR, "name", "The wallet name if loaded successfully."},
            WarningsResult("Warning messages, if any, related to loading the wallet."),
        }),
        RPCExampleText{examples("\nLoad wallet from the wallet dir:\n", "\"walletname\"") +
                       examples("\nLoad wallet using absolute path:\n", "\"/path/to/walletname/\"")},
        LoadWallet,
    };
}

RPCHelpMan unloadwallet()
{
    return {
        "unloadwallet",
        "Unloads the wallet referenced by the request endpoint, otherwise unloads the wallet specified in "
        "the "
        "argument.\nSpecifying the wallet name on a wallet endpoint is invalid.\nWith load_on_startup=false "
        "a wallet that could not be loaded at the start is taken off the list of those that are.",
        {
            {"wallet_name", RPCArg::Type::STR, RPCArg::DefaultText{"the wallet name from the RPC endpoint"},
             "The name of the wallet to unload. If provided both here and in the RPC endpoint, the two must "
             "be "
             "identical."},
            LoadOnStartupArg(),
        },
        ObjectResult({WarningsResult("Warning messages, if any, related to unloading the wallet.")}),
        BothExamples("unloadwallet", "\"wallet_name\""),
        UnloadWallet,
    };
}

RPCHelpMan createwallet()
{
    // These names must occur in the argument list below. Named arguments can skip others, here
    // blank and passphrase, which positional ones can't.
    const RPCNamedArgList named{{"wallet_name", "descriptors"},
                                {"avoid_reuse", true},
                                {"descriptors", true},
                                {"load_on_startup", true}};
    // ReadCreationOptions names no defaults of its own; they stand in this table. Changing one
    // changes what a bare call creates: with descriptors at false, such a call would need the
    // create_bdb setting.
    return {
        "createwallet",
        "\nCreates and loads a new wallet.\n",
        {
            {"wallet_name", RPCArg::Type::STR, Presence::REQUIRED,
             "The name for the new wallet. If this is a path, the wallet will be created at the path "
             "location."},
            {"disable_private_keys", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Disable the possibility of private keys (only watchonlys are possible in this mode)."},
            {"blank", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Create a blank wallet. A blank wallet has no keys or HD seed. One can be set using sethdseed."},
            {"passphrase", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "Encrypt the wallet with this passphrase."},
            {"avoid_reuse", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Keep track of coin reuse, and treat dirty and clean coins differently with privacy "
             "considerations in "
             "mind."},
            {"descriptors", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Create a native descriptor wallet. The wallet will use descriptors internally to handle "
             "address "
             "creation. Setting to \"false\" will create a legacy wallet; This is only possible with the "
             "-deprecatedrpc=create_bdb setting because, the legacy wallet type is being deprecated and "
             "support for "
             "creating and opening legacy wallets will be removed in the future."},
            LoadOnStartupArg(),
            {"external_signer", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Use an external signer such as a hardware wallet. Requires -signer to be configured. Wallet "
             "creation "
             "will fail if keys cannot be fetched. Requires disable_private_keys and descriptors set to "
             "true."},
        },
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "name",
                 "The wallet name if created successfully. If the wallet was created using a full path, the "
                 "wallet_name will be the full path."},
                WarningsResult("Warning messages, if any, related to creating and loading the wallet."),
            }},
        RPCExampleText{FormatCliExample("createwallet", "\"testwallet\"") +
                       FormatRpcCurlExample("createwallet", "\"testwallet\"") +
                       FormatCliExampleNamed("createwallet", named) +
                       FormatRpcCurlExampleNamed("createwallet", named)},
        CreateNewWallet,
    };
}

} // namespace wallet
