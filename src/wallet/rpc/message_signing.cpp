/*
 * Signs a message with the key behind a wallet address and returns the signature text. SignMessage
 * needs the wallet unlocked, turns the address into a key hash and leaves the signing to the
 * wallet. Failures leave as JSON-RPC errors whose code tells the kind.
 */
#include "address/address_text.h"
#include "address/signed_message.h"
#include "rpc/framework/help_text.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <string>
#include <variant>

namespace wallet {

namespace {

// For help texts; no network takes it.
constexpr const char* EXAMPLE_ADDRESS = "VMLVUkkn4hJ6Pex3w9RdmdU4BRUarszhHH";

UniValue SignMessage(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Held from the unlock check through the signing, so that both see the same state of the
    // wallet.
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);
    const TxDestination destination = ParseAddress(call.ArgOrDefault<std::string>("address"));
    if (!DestinationHasAddress(destination)) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid address");
    }
    // Only a key-hash address gets through. A script address is valid and passes the test above,
    // but it names no single key, hence the different error code.
    const auto* key_hash = std::get_if<PKHash>(&destination);
    if (!key_hash) throw JSONRPCErrorObject(RPC_TYPE_ERROR, "Address does not refer to key");

    std::string signature;
    const MessageSigningResult result =
        wallet->SignMessageText(call.ArgOrDefault<std::string>("message"), *key_hash, signature);
    if (result == MessageSigningResult::Ok) return signature;
    // Only SigningFailed is put down to the address or key; the other results count as wallet
    // errors.
    throw JSONRPCErrorObject(result == MessageSigningResult::SigningFailed ? RPC_INVALID_ADDRESS_OR_KEY
                                                                           : RPC_WALLET_ERROR,
                             std::string{SigningResultText(result)});
}

} // namespace

RPCHelpMan signmessage()
{
    // Starts from a std::string, since two char pointers can't be added. The quotes are part of
    // the value, as the examples paste it in as it is.
    const std::string address = std::string{"\""} + EXAMPLE_ADDRESS + "\"";
    return {
        "signmessage",
        std::string{"\nSign a message with the private key of an address"} + PASSPHRASE_HELP_NOTE,
        {
            {"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The quorvane address to use for the private key."},
            {"message", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The message to create a signature of."},
        },
        RPCResult{RPCResult::Type::STR, "signature", "The signature of the message encoded in base 64"},
        RPCExampleText{"\nUnlock the wallet for 30 seconds\n" +
                       FormatCliExample("walletpassphrase", "\"mypassphrase\" 30") +
                       "\nCreate the signature\n" +
                       FormatCliExample("signmessage", address + " \"my message\"") +
                       "\nVerify the signature\n" +
                       FormatCliExample("verifymessage", address + " \"signature\" \"my message\"") +
                       "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("signmessage", address + ", \"my message\"")},
        SignMessage,
    };
}

} // namespace wallet
