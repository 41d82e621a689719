#include "address/address_text.h"
#include "address/output_type.h"
#include "primitives/transaction.h"
#include "rpc/framework/help_text.h"
#include "util/format.h"
#include "util/hex.h"
#include "wallet/rpc/import_helpers.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <limits>
#include <string>
#include <string_view>

using tinyformat::formatString;

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

constexpr std::array<std::string_view, 3> NATIVE_TYPES{"p2qr", "quorvane_p2qr", "quor_vane_p2qr"};
constexpr std::array<std::string_view, 7> WRAPPED_TYPES{"wrapped-p2sh",  "wrapped_p2sh", "p2sh-wrapped",
                                                        "p2sh_wrapped",  "mining",       "mining-address",
                                                        "mining_address"};

RPCArg LabelArg(std::string description)
{
    return {"label", RPCArg::Type::STR, RPCArg::Default{""}, std::move(description)};
}

// ---- P2QR addresses ----

QuorvaneP2QRDestination NewAddress(CWallet& wallet, const std::string& label, bool label_wrapper = false)
{
    const auto destination = wallet.GetNewP2QRDestination(label, label_wrapper);
    if (!destination) throw JSONRPCErrorObject(RPC_WALLET_ERROR, OutcomeErrorText(destination).untranslated);
    return *destination;
}

// The same key's address for those who can only pay to P2SH.
ScriptHash WrapperOf(const QuorvaneP2QRDestination& native)
{
    return ScriptHash{ScriptForDestination(native)};
}

void RequirePrivateKeys(const CWallet& wallet, const std::string& what)
{
    if (!wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) return;
    throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                             "Cannot generate " + what + " in a wallet with private keys disabled");
}

bool IsWrappedType(const std::string& type)
{
    if (std::find(WRAPPED_TYPES.begin(), WRAPPED_TYPES.end(), type) != WRAPPED_TYPES.end()) return true;
    if (std::find(NATIVE_TYPES.begin(), NATIVE_TYPES.end(), type) != NATIVE_TYPES.end()) return false;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                             formatString("Quorvane refuses to create non-P2QR address type '%s'. Use "
                                          "\"p2qr\" or \"wrapped-p2sh\".",
                                          type));
}

void RequireAddresses(const CWallet& wallet, bool internal)
{
    if (wallet.CanHandOutAddresses(internal)) return;
    throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error: This wallet has no available keys");
}

UniValue GetNewAddress(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireAddresses(*wallet, /*internal=*/false);
    const std::string label = ParseLabelParam(call["label"]);
    const bool wrapped = IsWrappedType(call.ArgOrDefault<std::string>("address_type"));
    RequirePrivateKeys(*wallet, wrapped ? "wrapped P2SH P2QR addresses" : "ZEMT P2QR addresses");
    RequireUnlockedWallet(*wallet);

    const QuorvaneP2QRDestination native = NewAddress(*wallet, label, wrapped);
    return DestinationToAddress(wrapped ? TxDestination{WrapperOf(native)} : native);
}

UniValue GetNewNativeAddress(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequirePrivateKeys(*wallet, "ZEMT P2QR keys");
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);
    return DestinationToAddress(NewAddress(*wallet, ParseLabelParam(call["label"])));
}

UniValue GetNewMiningAddress(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequirePrivateKeys(*wallet, "ZEMT P2QR keys");
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);
    const QuorvaneP2QRDestination native =
        NewAddress(*wallet, ParseLabelParam(call["label"]), /*label_wrapper=*/true);
    const ScriptHash wrapper = WrapperOf(native);

    UniValue result = UniValue::Object();
    result.Add("address", DestinationToAddress(wrapper));
    result.Add("native_address", DestinationToAddress(native));
    result.Add("redeemScript", BytesToHex(ScriptForDestination(native)));
    result.Add("scriptPubKey", BytesToHex(ScriptForDestination(wrapper)));
    return result;
}

// Coins behind a lock that no block can reach would be lost.
void RequireReachableLock(bool by_time, int64_t value)
{
    constexpr int64_t LAST_BLOCK_TIME = std::numeric_limits<uint32_t>::max();
    if (value < 0) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "lock_value must be non-negative.");
    if (by_time && value > LAST_BLOCK_TIME) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 formatString("lock_value is later than any block can be: a time is given in "
                                              "seconds since 1970, up to %d.",
                                              LAST_BLOCK_TIME));
    }
    if (!by_time && value >= LOCKTIME_THRESHOLD) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 formatString("lock_value is no block height: heights are below %d. For a "
                                              "time, use lock_type \"time\".",
                                              LOCKTIME_THRESHOLD));
    }
}

UniValue GetNewTimeLockAddress(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    RequirePrivateKeys(*wallet, "ZEMT P2QR time-lock addresses");
    const std::string& lock_type = call.ArgOrDefault<std::string>("lock_type");
    if (lock_type != "height" && lock_type != "time") {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            formatString("Invalid lock_type '%s': must be \"height\" or \"time\".", lock_type));
    }
    const int64_t lock_value = call.ArgOrDefault<int64_t>("lock_value");
    const bool by_time = lock_type == "time";
    RequireReachableLock(by_time, lock_value);
    const std::string label = ParseLabelParam(call["label"]);

    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);
    const auto destination = wallet->GetNewP2QRTimeLockDestination(by_time, lock_value, label);
    if (!destination) throw JSONRPCErrorObject(RPC_WALLET_ERROR, OutcomeErrorText(destination).untranslated);

    UniValue result = UniValue::Object();
    result.Add("address", DestinationToAddress(*destination));
    result.Add("timelock_version", destination->descriptor.version);
    result.Add("lock_type", lock_type);
    result.Add("lock_value", lock_value);
    return result;
}

// ---- Pooled keys ----

OutputType ChangeAddressType(const CWallet& wallet, const std::string* name)
{
    if (!name) return wallet.m_settings.change_type.value_or(wallet.m_settings.address_type);
    const std::optional<OutputType> type = OutputTypeFromString(*name);
    if (type) return *type;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, formatString("Unknown address type '%s'", *name));
}

UniValue GetRawChangeAddress(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireAddresses(*wallet, /*internal=*/true);
    const OutputType type = ChangeAddressType(*wallet, call.OptionalArg<std::string>("address_type"));
    if (type == OutputType::BECH32M && wallet->LegacyKeyManager()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Legacy wallets cannot provide bech32m addresses");
    }
    // Blocks take payments to these, but no witness data to spend them with.
    if (type == OutputType::P2SH_SEGWIT) {
        throw JSONRPCErrorObject(RPC_WALLET_KEYPOOL_RAN_OUT, "Error: No p2sh-segwit addresses available.");
    }
    const auto destination = wallet->NewChangeDestination(type);
    if (!destination) {
        throw JSONRPCErrorObject(RPC_WALLET_KEYPOOL_RAN_OUT, OutcomeErrorText(destination).untranslated);
    }
    return DestinationToAddress(*destination);
}

UniValue RefillKeypool(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    if (wallet->IsLegacy() && wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error: Private keys are disabled for this wallet");
    }
    const int size = call.OptionalArg<int>("newsize").value_or(0);
    if (size < 0 || size > WalletSettings::MAX_KEYPOOL_SIZE)
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid parameter, expected valid size.");
    RequireUnlockedWallet(*wallet);
    const int64_t target = size > 0 ? size : wallet->m_settings.keypool_size;
    for (int64_t made = 0; made < target;) {
        RefuseWhenStopping(*wallet);
        made = std::min(made + MAX_KEYS_AT_ONCE, target);
        wallet->RefillKeyPools(static_cast<unsigned int>(made));
    }
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireKeypoolRefreshed(wallet->KeyPoolSize() >= static_cast<unsigned int>(size));
    return {};
}

UniValue ReplaceKeypool(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    LegacyScriptPubKeyMan& manager = RequireLegacyKeyManager(*wallet, /*create=*/true);
    RequireUnlockedWallet(*wallet);
    const bool has_pool = !wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    RequireKeypoolRefreshed(!has_pool || manager.NewKeyPool());
    return {};
}

} // namespace

RPCHelpMan getnewquorvanep2qraddress()
{
    return {
        "getnewquorvanep2qraddress",
        "\nReturns a new native Quorvane quantum-resistant P2QR address using ML-DSA-87.\n"
        "If 'label' is specified, it is added to the address book so payments received with the address will "
        "be associated with 'label'.\n",
        {LabelArg("The label name for the address to be linked to. It can also be set to the empty string "
                  "\"\" to represent the default label.")},
        RPCResult{Type::STR, "address", "The new native ZEMT P2QR address"},
        BothExamples("getnewquorvanep2qraddress"),
        GetNewNativeAddress,
    };
}

RPCHelpMan getnewquorvanep2qrminingaddress()
{
    return {
        "getnewquorvanep2qrminingaddress",
        "\nReturns a new wrapped P2SH Quorvane P2QR mining compatibility address.\n"
        "The returned address is P2SH for pool/exchange compatibility, but its redeemScript is native "
        "Quorvane P2QR:\n"
        "    OP_RESERVED <32-byte P2QR program>\n"
        "Funds sent to this address are spendable only through the Quorvane P2QR wallet path.\n",
        {LabelArg("The label name for the address to be linked to. It can also be set to the empty string "
                  "\"\" to represent the default label.")},
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "address", "The wrapped P2SH mining compatibility address"},
                {Type::STR, "native_address", "The paired native Quorvane P2QR address"},
                {Type::STR_HEX, "redeemScript", "The native P2QR redeemScript carried by the P2SH wrapper"},
                {Type::STR_HEX, "scriptPubKey", "The P2SH scriptPubKey for the wrapped address"},
            }},
        BothExamples("getnewquorvanep2qrminingaddress"),
        GetNewMiningAddress,
    };
}

RPCHelpMan getnewaddress()
{
    return {
        "getnewaddress",
        "\nReturns a new Quorvane address for receiving payments.\n"
        "It has a new key, which older backups lack: back the wallet up before anybody pays there.\n"
        "By default this returns a native P2QR address.\n"
        "Use address_type \"wrapped-p2sh\" to return a P2SH wrapped P2QR mining compatibility address.\n"
        "Legacy, P2SH-SegWit, Bech32, and Bech32m address creation is disabled in Quorvane.\n"
        "If 'label' is specified, it is added to the address book so payments received with the address will "
        "be associated with 'label'.\n",
        {
            LabelArg("The label name for the address to be linked to. It can also be set to the empty string "
                     "\"\" to represent the default label. The label does not need to exist; it will be "
                     "created if there is no label by the given name."),
            {"address_type", RPCArg::Type::STR, RPCArg::Default{"p2qr"},
             "The Quorvane address type to use. Options are \"p2qr\" and \"wrapped-p2sh\". Legacy address "
             "types are refused."},
        },
        RPCResult{Type::STR, "address", "The new Quorvane address"},
        RPCExampleText{FormatCliExample("getnewaddress", "") +
                       FormatCliExample("getnewaddress", R"("" "p2qr")") +
                       FormatCliExample("getnewaddress", R"("" "wrapped-p2sh")") +
                       FormatRpcCurlExample("getnewaddress", "")},
        GetNewAddress,
    };
}

RPCHelpMan getnewtimelockaddress()
{
    return {
        "getnewtimelockaddress",
        "\nReturns a new ZEIP-3 P2QR time-lock address (zeqt1...).\n"
        "Funds sent to the returned address are spendable by this wallet's post-quantum\n"
        "(ML-DSA-87) key ONLY once the lock has matured and the ZEIP-3 hard fork has\n"
        "activated. The lock is committed inside the output script, so it cannot be\n"
        "altered without invalidating the signature.\n"
        "\n"
        "The underlying key is derived and persisted like a native P2QR key, so it is\n"
        "recoverable from this wallet, and from backups that are made after this call.\n",
        {
            {"lock_type", RPCArg::Type::STR, Presence::REQUIRED,
             "The lock type: \"height\" (absolute block height) or \"time\" (absolute median-time-past, unix "
             "seconds)."},
            {"lock_value", RPCArg::Type::NUM, Presence::REQUIRED,
             "The absolute block height, or the unix timestamp (median-time-past), at/after which the funds "
             "unlock."},
            LabelArg("An optional label for the address."),
        },
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::STR, "address", "The new zeqt1... time-lock address"},
                {Type::NUM, "timelock_version", "The time-lock descriptor version (1)"},
                {Type::STR, "lock_type", "The lock type (\"height\" or \"time\")"},
                {Type::NUM, "lock_value", "The absolute height or median-time-past encoded in the address"},
            }},
        RPCExampleText{FormatCliExample("getnewtimelockaddress", R"("height" 100000)") +
                       FormatCliExample("getnewtimelockaddress", R"("time" 1893456000 "my vault")") +
                       FormatRpcCurlExample("getnewtimelockaddress", R"("height", 100000)")},
        GetNewTimeLockAddress,
    };
}

RPCHelpMan getrawchangeaddress()
{
    return {
        "getrawchangeaddress",
        "\nReturns a new Quorvane address, for receiving change.\n"
        "This is for use with raw transactions, NOT normal use.\n",
        {{"address_type", RPCArg::Type::STR, RPCArg::DefaultText{"set by -changetype"},
          "The address type to use. Options are \"legacy\", \"bech32\", and \"bech32m\"."}},
        RPCResult{Type::STR, "address", "The address"},
        BothExamples("getrawchangeaddress"),
        GetRawChangeAddress,
    };
}

RPCHelpMan keypoolrefill()
{
    return {
        "keypoolrefill",
        std::string{"\nFills the keypool. Post-quantum addresses do not come from it."} +
            PASSPHRASE_HELP_NOTE,
        {{"newsize", RPCArg::Type::NUM,
          RPCArg::DefaultText{formatString("%u, or as set by -keypool", WalletSettings{}.keypool_size)},
          "The new keypool size"}},
        RPCResult{Type::NULL_VALUE, "", ""},
        BothExamples("keypoolrefill"),
        RefillKeypool,
    };
}

RPCHelpMan newkeypool()
{
    return {
        "newkeypool",
        std::string{"\nEntirely clears and refills the keypool.\n"
                    "WARNING: On non-HD wallets, this will require a new backup immediately, to include the "
                    "new keys.\n"
                    "A backup of an HD wallet that was made before this command ran may not show the funds\n"
                    "that new addresses received later. They are not lost: restore the backup, run\n"
                    "newkeypool on it and then rescan the block chain; the wallet makes the same keys\n"
                    "again.\n"} +
            PASSPHRASE_HELP_NOTE,
        {},
        RPCResult{Type::NULL_VALUE, "", ""},
        BothExamples("newkeypool"),
        ReplaceKeypool,
    };
}

} // namespace wallet
