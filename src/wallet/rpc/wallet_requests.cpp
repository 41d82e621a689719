/*
 * Turns the raw parts of an RPC request into what the wallet's methods work with, and refuses what
 * does not fit by throwing. A handler first gets its wallet from the request's path or, without a
 * name there, from the loaded wallets; then it applies the checks on keys, wallet kind and
 * arguments, and at the end it adds shared members to its result. Nothing is kept between calls.
 * Some helpers take the wallet's mutex themselves while others rely on the caller holding it, as
 * the header tells.
 */
#include "wallet/rpc/wallet_requests.h"

#include "address/address_text.h"
#include "crypto/ripemd160.h"
#include "rpc/framework/address_description.h"
#include "script/descriptor/descriptor.h"
#include "util/hex.h"
#include "wallet/wallet.h"

namespace wallet {

namespace {

// "%" without two digits after it stands for itself.
std::string PercentDecoded(std::string_view text)
{
    // One pass from left to right, and decoded bytes are not looked at again: "a%20b" becomes "a
    // b", while "%2541" becomes "%41" and not "A".
    std::string decoded;
    for (size_t i = 0; i < text.size(); ++i) {
        // The bound asks for two more characters after the sign. In "a%20" the sign is at 1 and 1
        // + 2 < 4 holds; in "a%2" it is 3 < 3, so the sign is kept as it is.
        const auto byte = text[i] == '%' && i + 2 < text.size()
                              ? TryParseHexBytes<unsigned char>(text.substr(i + 1, 2))
                              : std::nullopt;
        if (byte && byte->size() == 1) {
            decoded += static_cast<char>(byte->front());
            // Skips the two digits; the loop's own step skips the sign.
            i += 2;
        } else {
            decoded += text[i];
        }
    }
    return decoded;
}

// Maps the outcome of a failed load to the code that the client sees. A file with a bad format
// counts as not found, and a status without a case of its own becomes the general wallet error.
int LoadErrorCode(WalletDatabaseStatus status)
{
    switch (status) {
    case WalletDatabaseStatus::BadFormat:
    case WalletDatabaseStatus::NotFound: return RPC_WALLET_NOT_FOUND;
    case WalletDatabaseStatus::AlreadyLoaded: return RPC_WALLET_ALREADY_LOADED;
    case WalletDatabaseStatus::AlreadyExists: return RPC_WALLET_ALREADY_EXISTS;
    case WalletDatabaseStatus::InvalidBackupFile: return RPC_INVALID_PARAMETER;
    default: return RPC_WALLET_ERROR;
    }
}

// Shared by both lookups of the legacy manager, so that they refuse with the same words. Being
// noreturn, it lets them dereference the pointer right after the check.
[[noreturn]] void RefuseNonLegacyWallet()
{
    throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Only legacy wallets are supported by this command");
}

} // namespace

RPCResult LastProcessedBlockResult()
{
    using Type = RPCResult::Type;
    // The member is marked optional, because PushLastProcessedBlock leaves it out while the wallet
    // has no last block.
    return {Type::OBJ,
            "lastprocessedblock",
            true,
            "hash and height of the block this information was generated on",
            {
                {Type::STR_HEX, "hash", "hash of the block this information was generated on"},
                {Type::NUM, "height", "height of the block this information was generated on"},
            }};
}

RPCArg LoadOnStartupArg()
{
    return {
        "load_on_startup", RPCArg::Type::BOOL, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
        "Save wallet name to persistent settings and load on startup. True to add wallet to startup list, "
        "false to remove, null to leave unchanged."};
}

RPCArg IncludeImmatureArg()
{
    return {"include_immature_coinbase", RPCArg::Type::BOOL, RPCArg::Default{false},
            "Include immature coinbase transactions."};
}

RPCResult WarningsResult(std::string description)
{
    return {RPCResult::Type::ARR, "warnings", true, std::move(description), {{RPCResult::Type::STR, "", ""}}};
}

UniValue NameAndWarnings(const CWallet& wallet, const std::vector<bilingual_str>& warnings)
{
    UniValue result = UniValue::Object();
    result.Add("name", wallet.GetName());
    PushWarningsField(warnings, result);
    return result;
}

WalletRef GetWalletForJSONRPCRequest(const JSONRPCRequest& request)
{
    // Looking up a wallet makes sense just for a call that is carried out, not for one that asks
    // for help.
    NONFATAL_CHECK(request.mode == JSONRPCRequest::EXECUTE);
    const WalletContext& context = RequireWalletContext(request.context);
    // A name in the path decides alone. If no loaded wallet has it, the request is refused, even
    // when exactly one other wallet is loaded: falling back could act on the wrong wallet.
    if (const auto name = WalletNameFromRequestPath(request)) {
        if (WalletRef wallet = FindLoadedWallet(context, *name)) return wallet;
        throw JSONRPCErrorObject(RPC_WALLET_NOT_FOUND, "Requested wallet does not exist or is not loaded");
    }
    // The count tells the two failures apart: zero means that a wallet must be loaded first,
    // otherwise the client has to choose one by the path.
    size_t count = 0;
    if (WalletRef wallet = GetSoleWallet(context, count)) return wallet;
    if (count == 0) {
        throw JSONRPCErrorObject(RPC_WALLET_NOT_FOUND, "No wallet is loaded. Load a wallet using loadwallet "
                                                       "or create a new one with createwallet. (Note: A "
                                                       "default wallet is no longer automatically created)");
    }
    throw JSONRPCErrorObject(
        RPC_WALLET_NOT_SPECIFIED,
        "Multiple wallets are loaded. Please select which wallet to use by requesting the "
        "RPC through the /wallet/<walletname> URI path.");
}

std::optional<std::string> WalletNameFromRequestPath(const JSONRPCRequest& request)
{
    const std::string_view uri = request.uri;
    // No prefix gives no name, which differs from the empty name that "/wallet/" gives. Callers
    // must test the optional itself and not whether the text is empty.
    if (!uri.starts_with(WALLET_ENDPOINT_PREFIX)) return {};
    return PercentDecoded(uri.substr(WALLET_ENDPOINT_PREFIX.size()));
}

WalletContext& RequireWalletContext(const std::any& context)
{
    // The pointer form of any_cast gives null for a value of another type instead of throwing.
    // Hence two checks: one for the wrong type or an empty any, one for a stored null pointer.
    WalletContext* const* const found = std::any_cast<WalletContext*>(&context);
    if (!found || !*found) throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "Wallet context not found");
    return **found;
}

void ThrowWalletLoadError(const WalletRef& wallet, WalletDatabaseStatus status, const bilingual_str& error)
{
    // The status and the text matter just when there is no wallet.
    if (!wallet) throw JSONRPCErrorObject(LoadErrorCode(status), error.untranslated);
}

LegacyScriptPubKeyMan& RequireLegacyKeyManager(CWallet& wallet, bool create)
{
    // The mutex is held for the lookup and released on return, while the reference stays with the
    // caller, who must keep the wallet alive as long as it is used.
    const UniqueLock lock{wallet.m_wallet_mutex};
    LegacyScriptPubKeyMan* const manager =
        create ? wallet.GetOrCreateLegacyKeyManager() : wallet.LegacyKeyManager();
    // Also reached with create set, if the wallet gives no manager even then.
    if (!manager) RefuseNonLegacyWallet();
    return *manager;
}

const LegacyScriptPubKeyMan& RequireConstLegacyKeyManager(const CWallet& wallet)
{
    const LegacyScriptPubKeyMan* const manager = wallet.LegacyKeyManager();
    if (!manager) RefuseNonLegacyWallet();
    return *manager;
}

void RequireDescriptors(const CWallet& wallet, const char* method)
{
    if (wallet.IsWalletFlagSet(WALLET_FLAG_DESCRIPTORS)) return;
    throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                             std::string{method} + " is not available for non-descriptor wallets");
}

void RequireUnlockedWallet(const CWallet& wallet)
{
    // Both conditions must hold: the keys are not locked, and the time of the unlocking is not
    // over. Once that time has passed the call is refused, even if the keys have not been locked
    // yet.
    if (!wallet.IsKeysLocked() && !wallet.IsUnlockTimeOver()) return;
    throw JSONRPCErrorObject(RPC_WALLET_UNLOCK_NEEDED,
                             "Error: Please enter the wallet passphrase with walletpassphrase first.");
}

void RequireWaitingClient(const JSONRPCRequest& request)
{
    if (!request.IsAbandoned()) return;
    throw JSONRPCErrorObject(RPC_WALLET_ERROR, "The client did not wait for the payment. Nothing was sent.");
}

void RequireKeypoolRefreshed(bool refreshed)
{
    if (!refreshed) throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error refreshing keypool.");
}

TxDestination ParseAddressParam(const std::string& address)
{
    const TxDestination destination = ParseAddress(address);
    // Text that does not parse to a destination with an address ends here, so callers need not
    // test the result again.
    if (!DestinationHasAddress(destination))
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid Quorvane address");
    return destination;
}

std::string ParseLabelParam(const UniValue& label)
{
    if (label.IsNull()) return {};
    // Just the label that is exactly "*" is refused; "a*" passes.
    if (label.get_str() == "*") {
        throw JSONRPCErrorObject(RPC_WALLET_INVALID_LABEL_NAME, "Invalid label name");
    }
    return label.get_str();
}

// Without an argument the wallet's flag decides. An explicit false is accepted for any wallet, but
// an explicit true needs the flag, since otherwise the caller would count on a protection that the
// wallet does not offer.
bool ReuseProtectionFromParam(const CWallet& wallet, const UniValue& avoid_reuse)
{
    const bool able = wallet.IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE);
    if (avoid_reuse.IsNull()) return able;
    if (avoid_reuse.get_bool() && !able) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                 "wallet does not have the \"avoid reuse\" feature enabled");
    }
    return avoid_reuse.get_bool();
}

bool IncludeWatchOnlyFromParam(const UniValue& include_watchonly, const CWallet& wallet)
{
    // A wallet without private keys has nothing else.
    if (include_watchonly.IsNull()) return wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    // An explicit false stands, even for a wallet without private keys.
    return include_watchonly.get_bool();
}

void PushLastProcessedBlock(UniValue& object, const CWallet& wallet)
{
    if (!wallet.HasLastBlock()) return;
    UniValue block = UniValue::Object();
    // Hash and height come from two calls; the mutex that the caller holds keeps them on the same
    // block.
    block.Add("hash", wallet.GetLastBlockHash().ToString());
    block.Add("height", wallet.GetLastBlockHeight());
    object.Add("lastprocessedblock", std::move(block));
}

UniValue ListSignerAddresses(const std::vector<uint256>& programs)
{
    UniValue addresses = UniValue::Array();
    // Keeps the order of the programs, as ListSignerPrograms does, so that equal positions in both
    // arrays mean the same signer.
    for (const uint256& program : programs)
        addresses.Append(DestinationToAddress(QuorvaneP2QRDestination{program}));
    return addresses;
}

UniValue ListSignerPrograms(const std::vector<uint256>& programs)
{
    UniValue texts = UniValue::Array();
    for (const uint256& program : programs) texts.Append(BytesToHex(program));
    return texts;
}

ScriptId ScriptIdFromWitnessHash(const WitnessV0ScriptHash& hash)
{
    Blob160 id;
    // The witness hash is already the SHA-256 of the script. RIPEMD-160 over its 32 bytes
    // therefore gives the usual Hash160 of the script, without the script being at hand.
    Ripemd160Hasher{}.Write(hash.data(), hash.size()).Finalize(id.data());
    return ScriptId{id};
}

void AddParentDescriptors(const CWallet& wallet, const CScript& script, UniValue& object)
{
    // The array is added even when no descriptor matches, and is then empty.
    UniValue descriptors = UniValue::Array();
    for (const WalletDescriptor& record : wallet.DescriptorsForScript(script)) {
        descriptors.Append(record.descriptor->PublicText());
    }
    object.Add("parent_descs", std::move(descriptors));
}

} // namespace wallet
