#include "address/address_text.h"
#include "keys/key_path.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/help_text.h"
#include "script/descriptor/descriptor.h"
#include "script/templates.h"
#include "util/hex.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <memory>
#include <string>
#include <utility>
#include <variant>

namespace wallet {

namespace {

using Type = RPCResult::Type;

void AddAll(UniValue& object, const UniValue& other)
{
    for (const UniValue::Member& member : other.get_object()) object.Add(member.name, member.value);
}

// ---- Keys and scripts behind an address ----

UniValue DescribeKnownParts(const SigningProvider& provider, const TxDestination& destination);

UniValue DescribeEmbedded(const SigningProvider& provider, const TxDestination& destination,
                          const CScript& script)
{
    UniValue embedded = DescribeAddressJSON(destination);
    AddAll(embedded, DescribeKnownParts(provider, destination));
    embedded.Add("address", DestinationToAddress(destination));
    embedded.Add("scriptPubKey", BytesToHex(script));
    return embedded;
}

void AddMultisigParts(UniValue& object, const std::vector<std::vector<unsigned char>>& solutions)
{
    UniValue pubkeys = UniValue::Array();
    for (size_t i = 1; i + 1 < solutions.size(); ++i) pubkeys.Append(BytesToHex(CPubKey{solutions[i]}));
    object.Add("sigsrequired", solutions.front().front());
    object.Add("pubkeys", std::move(pubkeys));
}

UniValue DescribeSubScript(const SigningProvider& provider, const ScriptId& id)
{
    UniValue object = UniValue::Object();
    CScript script;
    if (!provider.LookupScript(id, script)) return object;
    std::vector<std::vector<unsigned char>> solutions;
    const ScriptTemplateType type = MatchScriptTemplate(script, solutions);
    object.Add("script", TemplateTypeName(type));
    object.Add("hex", BytesToHex(script));
    TxDestination destination;
    if (DestinationFromScript(script, destination)) {
        UniValue embedded = DescribeEmbedded(provider, destination, script);
        if (const UniValue* pubkey = embedded.Find("pubkey")) object.Add("pubkey", *pubkey);
        object.Add("embedded", std::move(embedded));
    } else if (type == ScriptTemplateType::MULTISIG) {
        AddMultisigParts(object, solutions);
    }
    return object;
}

UniValue DescribeKey(const SigningProvider& provider, const CKeyID& id, bool with_compression)
{
    UniValue object = UniValue::Object();
    CPubKey key;
    if (!provider.LookupPubKey(id, key)) return object;
    object.Add("pubkey", BytesToHex(key));
    if (with_compression) object.Add("iscompressed", key.IsCompressed());
    return object;
}

UniValue DescribeKnownParts(const SigningProvider& provider, const TxDestination& destination)
{
    if (const auto* hash = std::get_if<PKHash>(&destination))
        return DescribeKey(provider, KeyIdFromPKHash(*hash), /*with_compression=*/true);
    if (const auto* hash = std::get_if<WitnessV0KeyHash>(&destination))
        return DescribeKey(provider, KeyIdFromWitnessKeyHash(*hash), /*with_compression=*/false);
    if (const auto* hash = std::get_if<ScriptHash>(&destination))
        return DescribeSubScript(provider, ScriptIdFromScriptHash(*hash));
    if (const auto* hash = std::get_if<WitnessV0ScriptHash>(&destination))
        return DescribeSubScript(provider, ScriptIdFromWitnessHash(*hash));
    UniValue object = UniValue::Object();
    if (std::holds_alternative<QuorvaneP2QRTimeLockDestination>(destination))
        object.Add("istimelocked", true);
    return object;
}

// ---- What the wallet knows of an address ----

void AddP2QRSpendInfo(UniValue& object, const CWallet& wallet, const P2QRSpendInfo& info)
{
    object.Add("p2qr_program", BytesToHex(info.program));
    if (info.multisig) {
        object.Add("p2qr_type", "multisig");
        object.Add("p2qr_sigsrequired", info.required);
        object.Add("p2qr_total_signers", info.signer_programs.size());
        object.Add("p2qr_signer_addresses", ListSignerAddresses(info.signer_programs));
        object.Add("p2qr_signer_programs", ListSignerPrograms(info.signer_programs));
        return;
    }
    object.Add("p2qr_type", "single");
    std::vector<unsigned char> pubkey;
    if (wallet.GetP2QRPubKey(info.program, pubkey)) object.Add("p2qr_pubkey", BytesToHex(pubkey));
}

// True when the wallet can spend a P2QR output with this script.
bool AddP2QRParts(UniValue& object, const CWallet& wallet, const CScript& script)
{
    const std::optional<P2QRSpendInfo> info = wallet.GetP2QRSpendInfo(script);
    if (!info) return false;
    // Time-locked outputs are described by their address alone.
    const ScriptTemplateType type = MatchScriptTemplate(script);
    if (type != (info->wrapped ? ScriptTemplateType::SCRIPTHASH : ScriptTemplateType::QUORVANE_P2QR))
        return true;
    object.Add("isquorvanep2qr", true);
    if (info->wrapped) {
        object.Add("mining_type", "p2sh_carried_quorvane_p2qr");
        object.Add("mining_redeemScript", BytesToHex(info->script));
        object.Add("mining_scriptPubKey", BytesToHex(script));
    }
    object.Add("native_scriptPubKey", BytesToHex(info->script));
    AddP2QRSpendInfo(object, wallet, *info);
    return true;
}

void AddKeyMetadata(UniValue& object, const KeyMetadata& metadata, bool apostrophe)
{
    object.Add("timestamp", metadata.create_time);
    if (!metadata.has_key_origin) return;
    object.Add("hdkeypath", KeyPathToString(metadata.origin.path, apostrophe));
    object.Add("hdseedid", metadata.origin_seed_id.GetHex());
    object.Add("hdmasterfingerprint", BytesToHex(metadata.origin.fingerprint));
}

TxDestination RequireAddress(const std::string& text)
{
    std::string error;
    TxDestination destination = ParseAddressWithError(text, error);
    if (DestinationHasAddress(destination)) return destination;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, error.empty() ? "Invalid address" : error);
}

UniValue GetAddressInfo(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    const TxDestination destination = RequireAddress(call.ArgOrDefault<std::string>("address"));
    const CScript script = ScriptForDestination(destination);
    const IsMineResult mine = wallet->IsMine(script);

    UniValue result = UniValue::Object();
    result.Add("address", DestinationToAddress(destination));
    result.Add("scriptPubKey", BytesToHex(script));
    result.Add("ismine", (mine & ISMINE_SPENDABLE) != 0);
    const std::unique_ptr<SigningProvider> provider = wallet->GetSolvingProvider(script);
    bool solvable = false;
    if (provider) {
        const std::unique_ptr<Descriptor> descriptor = DescriptorFromScript(script, *provider);
        solvable = descriptor->IsSolvable();
        if (solvable) result.Add("desc", descriptor->PublicText());
    }
    if (AddP2QRParts(result, *wallet, script)) solvable = true;
    result.Add("solvable", solvable);

    const KeyManagers managers = wallet->KeyManagersForScript(script);
    const ScriptPubKeyMan* const manager = managers.empty() ? nullptr : managers.front();
    const auto* const descriptor_manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(manager);
    std::string parent;
    if (descriptor_manager && descriptor_manager->DescriptorText(parent, /*with_private_keys=*/false))
        result.Add("parent_desc", parent);

    result.Add("iswatchonly", (mine & ISMINE_WATCHED) != 0);
    AddAll(result, DescribeAddressJSON(destination));
    AddAll(result, DescribeKnownParts(provider ? *provider : NULL_SIGNING_PROVIDER, destination));
    result.Add("ischange", wallet->IsChangeScript(script));
    if (const auto metadata = manager ? manager->MetadataFor(destination) : nullptr)
        AddKeyMetadata(result, *metadata, /*apostrophe=*/!descriptor_manager);

    UniValue labels = UniValue::Array();
    if (const AddressBookEntry* entry = wallet->LookupAddressBookEntry(destination))
        labels.Append(*entry->label);
    result.Add("labels", std::move(labels));
    return result;
}

RPCResult AddressInfoResult()
{
    return {
        Type::OBJ,
        "",
        "",
        {
            {Type::STR, "address", "The quorvane address validated."},
            {Type::STR_HEX, "scriptPubKey", "The hex-encoded output script generated by the address."},
            {Type::BOOL, "ismine", "If the address is yours."},
            {Type::BOOL, "iswatchonly", "If the address is watch-only."},
            {Type::BOOL, "solvable",
             "If we know how to spend coins sent to this address, ignoring the possible lack of private "
             "keys."},
            {Type::STR, "desc", true,
             "A descriptor for spending coins sent to this address (only when solvable)."},
            {Type::STR, "parent_desc", true,
             "The descriptor used to derive this address if this is a descriptor wallet."},
            {Type::BOOL, "isscript", true, "If the key is a script."},
            {Type::BOOL, "ischange", "If the address was used for change output."},
            {Type::BOOL, "iswitness", "If the address is a witness address."},
            {Type::NUM, "witness_version", true, "The version number of the witness program."},
            {Type::STR_HEX, "witness_program", true, "The hex value of the witness program."},
            {Type::STR, "script", true,
             "The output script type. Only if isscript is true and the redeemscript is known. Possible "
             "types: nonstandard, pubkey, pubkeyhash, scripthash, multisig, nulldata, witness_v0_keyhash, "
             "witness_v0_scripthash, witness_unknown."},
            {Type::STR_HEX, "hex", true, "The redeemscript for the p2sh address."},
            {Type::ARR,
             "pubkeys",
             true,
             "Array of pubkeys associated with the known redeemscript (only if script is multisig).",
             {{Type::STR, "pubkey", ""}}},
            {Type::NUM, "sigsrequired", true,
             "The number of signatures required to spend multisig output (only if script is multisig)."},
            {Type::STR_HEX, "pubkey", true,
             "The hex value of the raw public key for single-key addresses (possibly embedded in P2SH or "
             "P2WSH)."},
            {Type::OBJ,
             "embedded",
             true,
             "Information about the address embedded in P2SH or P2WSH, if relevant and known.",
             {{Type::ELLIPSIS, "",
               "Includes all getaddressinfo output fields for the embedded address, excluding metadata "
               "(timestamp, hdkeypath, hdseedid) and relation to the wallet (ismine, iswatchonly)."}}},
            {Type::BOOL, "iscompressed", true, "If the pubkey is compressed."},
            {Type::BOOL, "isquorvanep2qr", true, "If this is a wallet-solvable Quorvane P2QR output."},
            {Type::STR, "p2qr_type", true, "Quorvane P2QR type: single or multisig."},
            {Type::STR_HEX, "p2qr_program", true, "The 32-byte Quorvane P2QR program."},
            {Type::STR_HEX, "p2qr_pubkey", true,
             "The ML-DSA-87 public key for a wallet-owned single-key P2QR address."},
            {Type::NUM, "p2qr_sigsrequired", true,
             "The number of required ML-DSA-87 signatures for P2QR multisig."},
            {Type::NUM, "p2qr_total_signers", true,
             "The total number of committed P2QR signer addresses for P2QR multisig."},
            {Type::ARR,
             "p2qr_signer_addresses",
             true,
             "The committed P2QR signer addresses for P2QR multisig.",
             {{Type::STR, "address", "The signer P2QR address"}}},
            {Type::ARR,
             "p2qr_signer_programs",
             true,
             "The committed 32-byte P2QR signer programs for P2QR multisig.",
             {{Type::STR_HEX, "program", "The signer P2QR program"}}},
            {Type::STR_HEX, "native_scriptPubKey", true, "The native P2QR scriptPubKey."},
            {Type::STR, "mining_address", true,
             "The P2SH-carried mining/receiving address for this P2QR key, if any."},
            {Type::STR, "mining_type", true, "The mining compatibility wrapper type, if any."},
            {Type::STR_HEX, "mining_redeemScript", true, "The P2SH-carried P2QR redeemScript, if any."},
            {Type::STR_HEX, "mining_scriptPubKey", true, "The P2SH-carried P2QR scriptPubKey, if any."},
            {Type::BOOL, "isquorvanep2qrtimelock", true,
             "True if the address is a ZEIP-3 P2QR time-lock address."},
            {Type::BOOL, "istimelocked", true, "True if the address is a wallet P2QR time-lock address."},
            {Type::NUM, "timelock_version", true,
             "The time-lock descriptor version (1), for a P2QR time-lock address."},
            {Type::NUM, "lock_type", true,
             "The lock type (0=absolute height, 1=absolute median-time-past), for a P2QR time-lock address."},
            {Type::STR, "lock_type_name", true,
             "The lock type in words (height, time or reserved), for a P2QR time-lock address."},
            {Type::NUM, "lock_value", true,
             "The absolute block height or median-time-past (unix seconds) the funds unlock at, for a P2QR "
             "time-lock address."},
            {Type::TIMESTAMP, "timestamp", true,
             std::string{"The creation time of the key, if available, expressed in "} + UNIX_EPOCH_TIME +
                 "."},
            {Type::STR, "hdkeypath", true, "The HD keypath, if the key is HD and available."},
            {Type::STR_HEX, "hdseedid", true, "The Hash160 of the HD seed."},
            {Type::STR_HEX, "hdmasterfingerprint", true, "The fingerprint of the master key."},
            {Type::ARR,
             "labels",
             "Array of labels associated with the address. Currently limited to one label but returned as an "
             "array to keep the API stable if multiple labels are enabled in the future.",
             {{Type::STR, "label name", "Label name (defaults to \"\")."}}},
        }};
}

} // namespace

RPCHelpMan getaddressinfo()
{
    return {
        "getaddressinfo",
        "\nReturn information about the given quorvane address.\n"
        "Some of the information will only be present if the address is in the active wallet.\n",
        {{"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
          "The quorvane address for which to get information."}},
        AddressInfoResult(),
        BothExamples("getaddressinfo", "\"" + std::string{ExampleAddresses[0]} + "\""),
        GetAddressInfo,
    };
}

} // namespace wallet
