#include "rpc/message_signatures.h"

#include "address/address_text.h"
#include "address/signed_message.h"
#include "keys/private_key.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/help_text.h"

#include <string>

using Result = RPCResult::Type;

namespace {

const std::string EXAMPLE_ADDRESS = "\"VMLVUkkn4hJ6Pex3w9RdmdU4BRUarszhHH\"";

std::string VerifyExample()
{
    return "\nVerify the signature\n" +
           FormatCliExample("verifymessage", EXAMPLE_ADDRESS + " \"signature\" \"my message\"") +
           "\nAs a JSON-RPC call\n";
}

RPCHelpMan verifymessage()
{
    return {
        "verifymessage",
        "Verify a signed message.",
        {
            {"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The quorvane address to use for the signature."},
            {"signature", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The signature provided by the signer in base 64 encoding (see signmessage)."},
            {"message", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The message that was signed."},
        },
        RPCResult{Result::BOOL, "", "If the signature is verified or not."},
        RPCExampleText{
            "\nUnlock the wallet for 30 seconds\n" +
            FormatCliExample("walletpassphrase", "\"mypassphrase\" 30") + "\nCreate the signature\n" +
            FormatCliExample("signmessage", EXAMPLE_ADDRESS + " \"my message\"") + VerifyExample() +
            FormatRpcCurlExample("verifymessage", EXAMPLE_ADDRESS + ", \"signature\", \"my message\"")},
        [](const RPCCall& call) -> UniValue {
            switch (VerifySignedMessage(call.ArgOrDefault<std::string>("address"),
                                        call.ArgOrDefault<std::string>("signature"),
                                        call.ArgOrDefault<std::string>("message"))) {
            case MessageVerifyOutcome::InvalidAddress:
                throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid address");
            case MessageVerifyOutcome::AddressHasNoKey:
                throw JSONRPCErrorObject(RPC_TYPE_ERROR, "Address does not refer to key");
            case MessageVerifyOutcome::MalformedSignature:
                throw JSONRPCErrorObject(RPC_TYPE_ERROR, "Malformed base64 encoding");
            case MessageVerifyOutcome::PubKeyNotRecovered:
            case MessageVerifyOutcome::NotSigned: return false;
            case MessageVerifyOutcome::Ok: return true;
            }
            return false;
        },
    };
}

RPCHelpMan signmessagewithprivkey()
{
    return {
        "signmessagewithprivkey",
        "\nSign a message with the private key of an address\n",
        {
            {"privkey", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The private key to sign the message with."},
            {"message", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The message to create a signature of."},
        },
        RPCResult{Result::STR, "signature", "The signature of the message encoded in base 64"},
        RPCExampleText{"\nCreate the signature\n" +
                       FormatCliExample("signmessagewithprivkey", "\"privkey\" \"my message\"") +
                       VerifyExample() +
                       FormatRpcCurlExample("signmessagewithprivkey", "\"privkey\", \"my message\"")},
        [](const RPCCall& call) -> UniValue {
            const CKey key = PrivKeyFromWif(call.ArgOrDefault<std::string>("privkey"));
            if (!key.IsValid()) throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid private key");
            std::string signature;
            if (!SignMessageWithKey(key, call.ArgOrDefault<std::string>("message"), signature)) {
                throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Sign failed");
            }
            return signature;
        },
    };
}

} // namespace

void RegisterMessageSigningRPCs(RPCCommandTable& table)
{
    static const CRPCCommand COMMANDS[]{{"util", &verifymessage}, {"util", &signmessagewithprivkey}};
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
