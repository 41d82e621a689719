/*
 * Implements addmultisigaddress for wallets with a legacy key manager. AddMultisigAddress resolves
 * each argument to a public key, settles the output type, builds the multisig script, stores the
 * scripts, labels the address and reports it with a descriptor. It holds the wallet's mutex
 * throughout and raises failures as JSON-RPC errors.
 */
#include "address/address_text.h"
#include "address/output_type.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "script/descriptor/descriptor.h"
#include "util/format.h"
#include "util/hex.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <memory>
#include <string>
#include <vector>

using tinyformat::formatString;

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// Hex of 66 or 130 digits is 33 or 65 bytes, the sizes of a compressed and an uncompressed public
// key. Other text is taken as an address. That holds only a hash, so the provider has to know the
// full key behind it.
CPubKey ReadKey(const SigningProvider& provider, const std::string& text)
{
    const bool is_key = IsHexString(text) && (text.size() == 66 || text.size() == 130);
    return is_key ? HexToPublicKey(text) : AddressToPublicKey(provider, text);
}

// A null name means that the call gave no address_type, and the wallet's own setting decides. The
// setting has to pass the same refusals as a name does.
OutputType MultisigOutputType(const CWallet& wallet, const std::string* name)
{
    const std::optional<OutputType> type =
        name ? OutputTypeFromString(*name) : std::optional{wallet.m_settings.address_type};
    // Blocks take payments to P2SH_SEGWIT, but no witness data to spend them with.
    if (!type || type == OutputType::P2SH_SEGWIT) {
        // Reading *type is fine when name is null, because type was then filled from the setting.
        // Only a name that can't be parsed leaves it empty, and in that case the name itself is
        // printed.
        throw JSONRPCErrorObject(
            RPC_INVALID_ADDRESS_OR_KEY,
            formatString("Unknown address type '%s'", name ? *name : OutputTypeToString(*type)));
    }
    if (type == OutputType::BECH32M) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 "Bech32m multisig addresses cannot be created with legacy wallets");
    }
    if (type == OutputType::P2QR) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 "addmultisigaddress cannot create p2qr multisig addresses");
    }
    return *type;
}

void StoreScripts(LegacyScriptPubKeyMan& manager, const FlatSigningProvider& scripts)
{
    for (const auto& [id, script] : scripts.script_map) {
        // A P2SH input pushes its redeem script as one stack element, so a script above the
        // element limit could not be spent that way. The test covers each script in the map,
        // whatever the address type.
        if (script.size() > SCRIPT_ELEMENT_MAX_BYTES) {
            throw JSONRPCErrorObject(
                RPC_WALLET_ERROR,
                "Unsupported multisig script size for legacy wallet. Upgrade to descriptors to "
                "overcome this limitation for p2sh-segwit or bech32 scripts");
        }
        // A script that the manager already has is no error, so the same multisig can be added
        // again, for instance with another label.
        if (!manager.HasScript(id) && !manager.AddCScript(script)) {
            throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error importing script into the wallet");
        }
    }
}

UniValue AddMultisigAddress(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Taken before the key manager is fetched and held to the end, so that keys, scripts, label
    // and descriptor all belong to one state of the wallet.
    const UniqueLock lock{wallet->m_wallet_mutex};
    LegacyScriptPubKeyMan& manager = RequireLegacyKeyManager(*wallet);
    const std::string label = ParseLabelParam(call["label"]);
    const int required = call.ArgOrDefault<int>("nrequired");
    std::vector<CPubKey> keys;
    // The manager serves as the provider that turns addresses into public keys. The order of the
    // argument is kept, and it matters, since the order of keys in a multisig script changes the
    // address.
    for (const UniValue& key : call["keys"].get_array()) keys.push_back(ReadKey(manager, key.get_str()));
    const OutputType type = MultisigOutputType(*wallet, call.OptionalArg<std::string>("address_type"));

    FlatSigningProvider scripts;
    CScript multisig_script;
    // Fills scripts with what is needed to solve the output, and multisig_script with the inner
    // script that the reply shows.
    const TxDestination destination =
        AddAndGetMultisigAddress(required, keys, type, scripts, multisig_script);
    StoreScripts(manager, scripts);
    if (!wallet->StoreAddressBookEntry(destination, label, AddressPurpose::SEND)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error adding label to the address book");
    }

    // Starts from the output script alone and takes the inner scripts and keys from the manager.
    // It therefore has to come after StoreScripts, or the multisig inside could not be described.
    const std::unique_ptr<Descriptor> descriptor =
        DescriptorFromScript(ScriptForDestination(destination), manager);
    UniValue result = UniValue::Object();
    result.Add("address", DestinationToAddress(destination));
    // For a bech32 address this is the witness script, although the field keeps the name
    // redeemScript.
    result.Add("redeemScript", BytesToHex(multisig_script));
    result.Add("descriptor", descriptor->PublicText());
    UniValue warnings = UniValue::Array();
    // Witness scripts call for compressed keys. If bech32 was asked for and one key has 130 hex
    // digits, the address may come out as another type, and comparing the descriptor's kind with
    // the wanted one reveals it.
    if (descriptor->OutputKind() != type) {
        warnings.Append("Unable to make chosen address type, please ensure no uncompressed public keys are "
                        "present.");
    }
    PushWarningsField(warnings, result);
    return result;
}

} // namespace

RPCHelpMan addmultisigaddress()
{
    // One JSON array serves both examples. The command line form puts it in single quotes, so that
    // the shell passes it on as one argument.
    const std::string addresses =
        "[\"" + std::string{ExampleAddresses[0]} + "\",\"" + ExampleAddresses[1] + "\"]";
    return {
        "addmultisigaddress",
        "\nAdd an nrequired-to-sign multisignature address to the wallet. Requires a new wallet backup.\n"
        "Each key is a Quorvane address or hex-encoded public key.\n"
        "This functionality is only intended for use with non-watchonly addresses.\n"
        "See `importaddress` for watchonly p2sh address support.\n"
        "If 'label' is specified, assign address to that label.\n"
        "Note: This command is only compatible with legacy wallets.\n",
        {
            {"nrequired", RPCArg::Type::NUM, Presence::REQUIRED,
             "The number of required signatures out of the n keys or addresses."},
            {"keys",
             RPCArg::Type::ARR,
             Presence::REQUIRED,
             "The quorvane addresses or hex-encoded public keys",
             {{"key", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
               "quorvane address or hex-encoded public key"}}},
            {"label", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "A label to assign the addresses to."},
            {"address_type", RPCArg::Type::STR, RPCArg::DefaultText{"set by -addresstype"},
             "The address type to use. Options are \"legacy\" and \"bech32\"."},
        },
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "address", "The value of the new multisig address"},
                {Type::STR_HEX, "redeemScript", "The string value of the hex-encoded redemption script"},
                {Type::STR, "descriptor", "The descriptor for this multisig"},
                {Type::ARR,
                 "warnings",
                 true,
                 "Any warnings resulting from the creation of this multisig",
                 {{Type::STR, "", ""}}},
            }},
        RPCExampleText{"\nAdd a multisig address from 2 addresses\n" +
                       FormatCliExample("addmultisigaddress", "2 '" + addresses + "'") +
                       "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("addmultisigaddress", "2, " + addresses)},
        AddMultisigAddress,
    };
}

} // namespace wallet
