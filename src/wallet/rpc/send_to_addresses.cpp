#include "common/messages.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "system/fast_random.h"
#include "util/format.h"
#include "wallet/rpc/spend_options.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/spend/coin_control.h"
#include "wallet/wallet.h"

#include <map>
#include <string>
#include <utility>

namespace wallet {

namespace {

using ArgType = RPCArg::Type;
using Presence = RPCArg::Presence;

// What the wallet keeps with the payment.
using Comments = std::map<std::string, std::string>;

void AddComment(Comments& comments, const char* name, const std::string* text)
{
    if (text && !text->empty()) comments[name] = *text;
}

// Builds, records and sends the payment. Under the wallet's mutex.
UniValue SendToRecipients(const RPCCall& call, CWallet& wallet, const CoinControlSettings& settings,
                          std::vector<SpendRecipient> recipients, Comments comments)
{
    RequireUnlockedWallet(wallet);
    if (wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error: Private keys are disabled for this wallet");
    }
    FastRandomGenerator random;
    Shuffle(recipients.begin(), recipients.end(), random);
    const auto payment = BuildTransaction(wallet, recipients, std::nullopt, settings);
    if (!payment) {
        throw JSONRPCErrorObject(RPC_WALLET_INSUFFICIENT_FUNDS, OutcomeErrorText(payment).untranslated);
    }
    const bool verbose = call.ArgOrDefault<bool>("verbose");
    RequireWaitingClient(call.request);
    wallet.CommitTransaction(payment->tx, std::move(comments), {});

    const std::string txid = payment->tx->GetHash().GetHex();
    if (!verbose) return txid;
    UniValue result = UniValue::Object();
    result.Add("txid", txid);
    result.Add("fee_reason", common::FeeReasonText(payment->fee_calc.reason));
    return result;
}

CoinControlSettings ReadSettings(const RPCCall& call, const CWallet& wallet)
{
    CoinControlSettings settings;
    settings.m_rbf = call.OptionalArg<bool>("replaceable");
    ApplyFeeInstructions(wallet, settings, call["conf_target"], call["estimate_mode"], call["fee_rate"],
                         /*override_min_fee=*/false);
    return settings;
}

UniValue SendToAddress(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};

    Comments comments;
    AddComment(comments, "comment", call.OptionalArg<std::string>("comment"));
    AddComment(comments, "to", call.OptionalArg<std::string>("comment_to"));
    const bool skip_used_addresses = ReuseProtectionFromParam(*wallet, call["avoid_reuse"]);
    CoinControlSettings settings = ReadSettings(call, *wallet);
    settings.m_skip_used_addresses = skip_used_addresses;
    RequireUnlockedWallet(*wallet);

    UniValue outputs = UniValue::Object();
    outputs.Add(call.ArgOrDefault<std::string>("address"), call["amount"]);
    std::set<int> subtract_fee_outputs;
    if (call.ArgOrDefault<bool>("subtractfeefromamount")) subtract_fee_outputs.insert(0);
    return SendToRecipients(call, *wallet, settings,
                            BuildRecipients(ParseRawTxOutputs(outputs), subtract_fee_outputs),
                            std::move(comments));
}

UniValue SendMany(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};

    const std::string* const dummy = call.OptionalArg<std::string>("dummy");
    if (dummy && !dummy->empty()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Dummy value must be set to \"\"");
    }
    Comments comments;
    AddComment(comments, "comment", call.OptionalArg<std::string>("comment"));
    const CoinControlSettings settings = ReadSettings(call, *wallet);

    const UniValue& amounts = call["amounts"];
    std::vector<std::string> addresses;
    for (const UniValue::Member& member : amounts.get_object()) addresses.push_back(member.name);
    const std::set<int> subtract_fee_outputs = ParseSubtractFeeOutputs(call["subtractfeefrom"], addresses);
    return SendToRecipients(call, *wallet, settings,
                            BuildRecipients(ParseRawTxOutputs(amounts), subtract_fee_outputs),
                            std::move(comments));
}

RPCArg ReplaceableArg()
{
    return {"replaceable", ArgType::BOOL, RPCArg::DefaultText{"wallet default"},
            "Signal that this transaction can be replaced by a transaction (BIP 125)"};
}

RPCArg VerboseArg()
{
    return {"verbose", ArgType::BOOL, RPCArg::Default{false},
            "If true, return extra information about the transaction."};
}

RPCResultSet SentResult(const std::string& txid_description)
{
    using Result = RPCResult::Type;
    return {
        {"if verbose is not set or set to false", Result::STR_HEX, "txid", txid_description},
        {"if verbose is set to true",
         Result::OBJ,
         "",
         "",
         {
             {Result::STR_HEX, "txid", txid_description},
             {Result::STR, "fee_reason", "The transaction fee reason."},
         }},
    };
}

std::string Quoted(const std::string& text) { return '"' + text + '"'; }

RPCExampleText SendToAddressExamples()
{
    const std::string method = "sendtoaddress";
    const std::string address = Quoted(ExampleAddresses[0]);
    const std::string with_comments = address + R"( 0.1 "donation" "the cat shelter" )";
    return RPCExampleText{
        "\nSend 0.1 ZEMT\n" + FormatCliExample(method, address + " 0.1") +
        "\nSend 0.1 ZEMT with a confirmation target of 6 blocks in economical fee estimate mode using "
        "positional arguments\n" +
        FormatCliExample(method, with_comments + "false true 6 economical") +
        "\nSend 0.1 ZEMT with a fee rate of 1.1 quark/vB, subtract fee from amount, BIP125-replaceable, "
        "using positional arguments\n" +
        FormatCliExample(method, with_comments + R"(true true null "unset" null 1.1)") +
        "\nSend 0.2 ZEMT with a confirmation target of 6 blocks in economical fee estimate mode using named "
        "arguments\n" +
        FormatCliExample("-named " + method,
                         "address=" + address + R"( amount=0.2 conf_target=6 estimate_mode="economical")") +
        "\nSend 0.5 ZEMT with a fee rate of 25 quark/vB using named arguments\n" +
        FormatCliExample("-named " + method, "address=" + address + " amount=0.5 fee_rate=25") +
        FormatCliExample("-named " + method,
                         "address=" + address +
                             " amount=0.5 fee_rate=25 subtractfeefromamount=false replaceable=true "
                             R"(avoid_reuse=true comment="2 pies" comment_to="a friend" verbose=true)")};
}

RPCExampleText SendManyExamples()
{
    const std::string method = "sendmany";
    const std::string first = ExampleAddresses[0], second = ExampleAddresses[1];
    const std::string amounts = R"("" "{\")" + first + R"(\":0.01,\")" + second + R"(\":0.02}")";
    return RPCExampleText{
        "\nSend two amounts to two different addresses:\n" + FormatCliExample(method, amounts) +
        "\nSend two amounts to two different addresses setting the confirmation and comment:\n" +
        FormatCliExample(method, amounts + R"( 6 "testing")") +
        "\nSend two amounts to two different addresses, subtract fee from amount:\n" +
        FormatCliExample(method, amounts + R"( 1 "" "[\")" + first + R"(\",\")" + second + R"(\"]")") +
        "\nAs a JSON-RPC call\n" +
        FormatRpcCurlExample(method,
                             R"("", {")" + first + R"(":0.01,")" + second + R"(":0.02}, 6, "testing")")};
}

UniValue SetTxFee(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    WalletSettings& settings = wallet->m_settings;
    const CFeeRatePerKvB rate{AmountFromUniValue(call["amount"])};
    const auto refuse = [](const char* limit_name, CFeeRatePerKvB limit) {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            tinyformat::formatString("txfee cannot be %s (%s)", limit_name, limit.ToString()));
    };
    if (rate != CFeeRatePerKvB{}) {
        const CFeeRatePerKvB relay_minimum = wallet->chain().relayMinFeeRate();
        const CFeeRatePerKvB maximum{settings.max_tx_fee};
        if (rate < relay_minimum) refuse("less than min relay tx fee", relay_minimum);
        if (rate < settings.min_fee_rate) refuse("less than wallet min fee", settings.min_fee_rate);
        if (rate > maximum) refuse("more than wallet max tx fee", maximum);
    }
    settings.pay_fee_rate = rate;
    return true;
}

} // namespace

RPCHelpMan sendtoaddress()
{
    return {
        "sendtoaddress",
        std::string{"\nSend an amount to a given address."} + PASSPHRASE_HELP_NOTE,
        {
            {"address", ArgType::STR, Presence::REQUIRED, "The quorvane address to send to."},
            {"amount", ArgType::AMOUNT, Presence::REQUIRED, "The amount in ZEMT to send. eg 0.1"},
            {"comment", ArgType::STR, Presence::OPTIONAL_NO_DEFAULT,
             "A comment used to store what the transaction is for.\nThis is not part of the transaction, "
             "just kept in your wallet."},
            {"comment_to", ArgType::STR, Presence::OPTIONAL_NO_DEFAULT,
             "A comment to store the name of the person or organization\nto which you're sending the "
             "transaction. This is not part of the \ntransaction, just kept in your wallet."},
            {"subtractfeefromamount", ArgType::BOOL, RPCArg::Default{false},
             "The fee will be deducted from the amount being sent.\nThe recipient will receive less "
             "quorvanes than you enter in the amount field."},
            ReplaceableArg(),
            ConfTargetArg(),
            EstimateModeArg(),
            {"avoid_reuse", ArgType::BOOL, RPCArg::DefaultText{"true"},
             "(only available if avoid_reuse wallet flag is set) Avoid spending from dirty addresses; "
             "addresses are considered\ndirty if they have previously been used in a transaction. If true, "
             "this also activates avoidpartialspends, grouping outputs by their addresses."},
            FeeRateArg(),
            VerboseArg(),
        },
        SentResult("The transaction id."),
        SendToAddressExamples(),
        SendToAddress,
    };
}

RPCHelpMan sendmany()
{
    return {
        "sendmany",
        std::string{"Send multiple times. Amounts are double-precision floating point numbers."} +
            PASSPHRASE_HELP_NOTE,
        {
            {"dummy", ArgType::STR, RPCArg::DefaultText{R"("")"},
             "Must be set to \"\" for backwards compatibility.",
             RPCArgSettings{.oneline_description = R"("")"}},
            {"amounts",
             ArgType::OBJ_USER_KEYS,
             Presence::REQUIRED,
             "The addresses and amounts",
             {
                 {"address", ArgType::AMOUNT, Presence::REQUIRED,
                  "The quorvane address is the key, the numeric amount (can be string) in ZEMT is the value"},
             }},
            {"minconf", ArgType::NUM, Presence::OPTIONAL_NO_DEFAULT, "Ignored dummy value"},
            {"comment", ArgType::STR, Presence::OPTIONAL_NO_DEFAULT, "A comment"},
            {"subtractfeefrom",
             ArgType::ARR,
             Presence::OPTIONAL_NO_DEFAULT,
             "The addresses.\nThe fee will be equally deducted from the amount of each selected "
             "address.\nThose recipients will receive less quorvanes than you enter in their corresponding "
             "amount field.\nIf no addresses are specified here, the sender pays the fee.",
             {
                 {"address", ArgType::STR, Presence::OPTIONAL_NO_DEFAULT, "Subtract fee from this address"},
             }},
            ReplaceableArg(),
            ConfTargetArg(),
            EstimateModeArg(),
            FeeRateArg(),
            VerboseArg(),
        },
        SentResult("The transaction id for the send. Only 1 transaction is created regardless of\nthe number "
                   "of addresses."),
        SendManyExamples(),
        SendMany,
    };
}

RPCHelpMan settxfee()
{
    return {
        "settxfee",
        "\nSet the transaction fee rate in ZEMT/kvB for this wallet. Overrides the global -paytxfee command "
        "line parameter.\nCan be deactivated by passing 0 as the fee. In that case automatic fee selection "
        "will be used by default.\n",
        {{"amount", ArgType::AMOUNT, Presence::REQUIRED, "The transaction fee rate in ZEMT/kvB"}},
        RPCResult{RPCResult::Type::BOOL, "", "Returns true if successful"},
        BothExamples("settxfee", "0.00001"),
        SetTxFee,
    };
}

} // namespace wallet
