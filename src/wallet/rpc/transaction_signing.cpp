/*
 * Answers two requests to sign with the wallet's keys: one takes a PSBT in base64, the other a raw
 * transaction in hex. Each handler gets the wallet from the request, decodes its input, has the
 * wallet work on it and turns the outcome into a JSON object. The PSBT handler can be told not to
 * sign and then asks for no unlocked wallet, while the raw one asks for it every time. The
 * descriptions at the end tie arguments, defaults and help to the handlers.
 */
#include "codec/hex_decoding.h"
#include "codec/json_encoding.h"
#include "interfaces/chain_interface.h"
#include "psbt/psbt.h"
#include "psbt/psbt_signing.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "util/checks.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <string>
#include <utility>

namespace wallet {

namespace {

using ArgType = RPCArg::Type;
using Presence = RPCArg::Presence;

UniValue ProcessPsbt(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    Psbt psbt = ParsePsbtArgument(call["psbt"]);
    const int hash_type = ParseSighashName(call["sighashtype"]);
    const bool sign = call.ArgOrDefault<bool>("sign");
    // With sign=false a locked wallet gets through and can still add what it knows to the PSBT.
    if (sign) RequireUnlockedWallet(*wallet);

    bool complete = true;
    // Works on psbt in place and reports through complete. After an error nothing is returned, so
    // the caller never gets a half-filled PSBT.
    const auto error =
        wallet->FillPsbt(psbt, complete, hash_type, sign, call.ArgOrDefault<bool>("bip32derivs"), nullptr,
                         call.ArgOrDefault<bool>("finalize"));
    if (error) throw JSONRPCPsbtErrorObject(*error);

    UniValue result = UniValue::Object();
    result.Add("psbt", PsbtToBase64(psbt));
    result.Add("complete", complete);
    if (complete) {
        CMutableTransaction tx;
        // The base64 text was made above, so what finalizing changes here shows in the hex alone.
        // A failure would contradict complete, hence the check.
        NONFATAL_CHECK(FinalizeAndExtractPSBT(psbt, tx));
        result.Add("hex", TransactionToHex(CTransaction{tx}));
    }
    return result;
}

UniValue SignRawTransaction(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    CMutableTransaction tx;
    if (!DecodeTransactionHex(tx, call.ArgOrDefault<std::string>("hexstring"))) {
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR,
                                 "TX decode failed. Make sure the tx has at least one input.");
    }
    // Held from the unlock check to the end of signing, so both see the same state.
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);
    SpentCoins coins;
    // Makes an entry for each output to be spent, which tells the lookup what to find. Inputs that
    // name the same output share one.
    for (const CTxIn& input : tx.vin) coins[input.prevout];
    wallet->chain().lookUpCoins(coins);
    // After the chain's lookup, as both write to coins: this one brings outputs that the chain may
    // not have yet, such as those of an unsent parent.
    LoadPrevoutsFromJson(call["prevtxs"], nullptr, coins);
    const int hash_type = ParseSighashName(call["sighashtype"]);

    InputErrors errors;
    // An incomplete transaction is not turned into an exception here: it goes into the result with
    // complete=false and the errors of its inputs.
    const bool complete = wallet->SignP2QRInputs(tx, coins, hash_type, errors);
    UniValue result = UniValue::Object();
    SigningResultToJson(tx, complete, coins, errors, result);
    return result;
}

} // namespace

// ProcessPsbt reads its arguments by the names given here and takes their defaults from here, so a
// rename has to be made in both places.
RPCHelpMan walletprocesspsbt()
{
    using Result = RPCResult::Type;
    return {
        "walletprocesspsbt",
        std::string{
            "\nUpdate a PSBT with input information from our wallet and then sign inputs\nthat we can "
            "sign for."} +
            PASSPHRASE_HELP_NOTE,
        {
            {"psbt", ArgType::STR, Presence::REQUIRED, "The transaction base64 string"},
            {"sign", ArgType::BOOL, RPCArg::Default{true},
             "Also sign the transaction when updating (requires wallet to be unlocked)"},
            SighashTypeArg(
                "The signature hash type to sign with if not specified by the PSBT. Must be one of"),
            {"bip32derivs", ArgType::BOOL, RPCArg::Default{true},
             "Include BIP 32 derivation paths for public keys if we know them"},
            {"finalize", ArgType::BOOL, RPCArg::Default{true}, "Also finalize inputs if possible"},
        },
        ObjectResult({
            {Result::STR, "psbt", "The base64-encoded partially signed transaction"},
            {Result::BOOL, "complete", "If the transaction has a complete set of signatures"},
            {Result::STR_HEX, "hex", true, "The hex-encoded network transaction if complete"},
        }),
        RPCExampleText{FormatCliExample("walletprocesspsbt", "\"psbt\"")},
        ProcessPsbt,
    };
}

RPCHelpMan signrawtransactionwithwallet()
{
    return {
        "signrawtransactionwithwallet",
        std::string{"\nSign inputs for raw transaction (serialized, hex-encoded).\n"
                    "The second optional argument (may be null) is an array of previous transaction outputs "
                    "that\n"
                    "this transaction depends on but may not yet be in the block chain."} +
            PASSPHRASE_HELP_NOTE,
        {
            {"hexstring", ArgType::STR, Presence::REQUIRED, "The transaction hex string"},
            PreviousOutputsArg("The output script"),
            SighashTypeArg("The signature hash type. Must be one of"),
        },
        ObjectResult(SigningResultDoc()),
        BothExamples("signrawtransactionwithwallet", "\"myhex\""),
        SignRawTransaction,
    };
}

} // namespace wallet
