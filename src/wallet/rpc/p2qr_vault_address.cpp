#include "address/address_text.h"
#include "consensus/p2qr_multisig.h"
#include "rpc/framework/help_text.h"
#include "script/p2qr_scripts.h"
#include "util/format.h"
#include "util/hex.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <limits>
#include <string>
#include <utility>
#include <variant>
#include <vector>

using tinyformat::formatString;

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

[[noreturn]] void RefuseVault(const std::string& reason)
{
    throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, reason);
}

// Sorted, as the vault's program commits to them.
std::vector<uint256> ReadSignerPrograms(const UniValue& addresses)
{
    if (addresses.empty()) RefuseVault("signer_addresses must not be empty");
    if (addresses.size() > P2QR_MULTISIG_MAX_SIGNERS) {
        RefuseVault(formatString("too many signer addresses: got %u, maximum is %u", addresses.size(),
                                 P2QR_MULTISIG_MAX_SIGNERS));
    }
    std::vector<uint256> programs;
    for (const UniValue& address : addresses.get_array()) {
        if (!address.IsString())
            RefuseVault(formatString("signer_addresses[%u] must be a string", programs.size()));
        const TxDestination destination = ParseAddress(address.get_str());
        const auto* signer = std::get_if<QuorvaneP2QRDestination>(&destination);
        if (!signer) {
            RefuseVault(formatString("signer_addresses[%u] is not a Quorvane P2QR address", programs.size()));
        }
        programs.push_back(signer->program);
    }
    std::sort(programs.begin(), programs.end());
    return programs;
}

UniValue DescribeWrapper(const uint256& program)
{
    const CScript redeem_script = GetScriptForP2QR(program);
    UniValue wrapper = UniValue::Object();
    wrapper.Add("address", DestinationToAddress(ScriptHash{redeem_script}));
    wrapper.Add("redeemScript", BytesToHex(redeem_script));
    wrapper.Add("scriptPubKey", BytesToHex(GetScriptForP2SHCarriedP2QR(program)));
    return wrapper;
}

UniValue DescribeVault(const uint256& program, int required, const std::vector<uint256>& signer_programs)
{
    UniValue vault = UniValue::Object();
    vault.Add("address", DestinationToAddress(QuorvaneP2QRDestination{program}));
    vault.Add("program", BytesToHex(program));
    vault.Add("scriptPubKey", BytesToHex(GetScriptForP2QR(program)));
    vault.Add("required", required);
    vault.Add("total", signer_programs.size());
    vault.Add("signer_addresses", ListSignerAddresses(signer_programs));
    vault.Add("signer_programs", ListSignerPrograms(signer_programs));
    return vault;
}

UniValue CreateVault(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const int required = call.ArgOrDefault<int>("nrequired");
    if (required < 1 || required > std::numeric_limits<uint16_t>::max()) {
        RefuseVault("nrequired must be between 1 and 65535");
    }
    const std::vector<uint256> signers = ReadSignerPrograms(call["signer_addresses"]);
    std::string reason;
    if (!ValidateP2QRMultisigPolicy(required, signers, &reason)) {
        RefuseVault("invalid P2QR multisig signer address policy: " + reason);
    }
    const std::string label = ParseLabelParam(call["label"]);

    const UniqueLock lock{wallet->m_wallet_mutex};
    const auto program = wallet->AddP2QRMultisig(required, signers, label);
    if (!program) throw JSONRPCErrorObject(RPC_WALLET_ERROR, OutcomeErrorText(program).untranslated);
    UniValue result = DescribeVault(*program, required, signers);
    if (call.ArgOrDefault<bool>("include_wrapped")) result.Add("wrapped", DescribeWrapper(*program));
    return result;
}

} // namespace

RPCHelpMan createp2qrmultisig()
{
    return {
        "createp2qrmultisig",
        "\nCreate and store a wallet-owned Quorvane P2QR multisig policy.\n"
        "\n"
        "The returned native address is a Quorvane P2QR address whose 32-byte program commits to\n"
        "the threshold and sorted signer P2QR address/program set. The wallet stores the policy so it can\n"
        "recognize, sign, and spend funds sent to this multisig address.\n"
        "Coins that were paid to it before are found by rescanblockchain, which must be called afterwards.\n",
        {
            {"nrequired", RPCArg::Type::NUM, Presence::REQUIRED,
             "The number of required ML-DSA-87 signatures."},
            {"signer_addresses",
             RPCArg::Type::ARR,
             Presence::REQUIRED,
             "The Quorvane P2QR signer addresses.",
             {{"signer_address", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
               "A Quorvane P2QR signer address."}}},
            {"label", RPCArg::Type::STR, RPCArg::Default{""},
             "An optional label for the native multisig address."},
            {"include_wrapped", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Also return the P2SH-carried mining compatibility wrapper."},
        },
        ObjectResult({
            {Type::STR, "address", "The native Quorvane P2QR multisig address."},
            {Type::STR_HEX, "program", "The 32-byte P2QR multisig program."},
            {Type::STR_HEX, "scriptPubKey", "The native P2QR scriptPubKey."},
            {Type::NUM, "required", "Required signatures."},
            {Type::NUM, "total", "Total signer addresses."},
            {Type::ARR,
             "signer_addresses",
             "The sorted Quorvane P2QR signer addresses committed by the P2QR program.",
             {{Type::STR, "signer_address", "A Quorvane P2QR signer address."}}},
            {Type::ARR,
             "signer_programs",
             "The sorted 32-byte P2QR signer programs committed by the P2QR program.",
             {{Type::STR_HEX, "signer_program", "A 32-byte P2QR signer program."}}},
            {Type::OBJ,
             "wrapped",
             true,
             "The P2SH-carried P2QR mining compatibility wrapper.",
             {
                 {Type::STR, "address", "The P2SH-carried compatibility address."},
                 {Type::STR_HEX, "redeemScript", "The P2QR redeemScript."},
                 {Type::STR_HEX, "scriptPubKey", "The P2SH scriptPubKey."},
             }},
        }),
        RPCExampleText{
            FormatCliExample("createp2qrmultisig", R"(2 '["zeqr1...","zeqr1...","zeqr1..."]')") +
            FormatRpcCurlExample("createp2qrmultisig", R"(2, ["zeqr1...","zeqr1...","zeqr1..."])")},
        CreateVault,
    };
}

} // namespace wallet
