#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "common/messages.h"
#include "policy/standardness.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "util/checks.h"
#include "util/format.h"
#include "wallet/rpc/funding.h"
#include "wallet/rpc/send_with_options.h"
#include "wallet/rpc/spend_options.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/spend/available_coins.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/fee_demand.h"
#include "wallet/spend/signed_size.h"
#include "wallet/spend/transaction_building.h"
#include "wallet/vault_change.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <iterator>
#include <set>
#include <string>
#include <utility>

namespace wallet {

using tinyformat::formatString;

namespace {

using ArgType = RPCArg::Type;
using Presence = RPCArg::Presence;

[[noreturn]] void RefuseSendAll(int code, const std::string& text) { throw JSONRPCErrorObject(code, text); }

// ---- What the caller wants ----

struct Recipients {
    UniValue outputs = UniValue::Array();
    // Those that share what is left, in the form that their outputs give back.
    std::set<std::string> without_amount;
};

Recipients ReadRecipients(const UniValue& list)
{
    Recipients recipients;
    for (const UniValue& recipient : list.get_array()) {
        if (!recipient.IsString()) {
            recipients.outputs.Append(recipient);
            continue;
        }
        UniValue output = UniValue::Object();
        output.Add(recipient.get_str(), 0);
        recipients.outputs.Append(std::move(output));
        recipients.without_amount.insert(DestinationToAddress(ParseAddress(recipient.get_str())));
    }
    if (recipients.without_amount.empty()) {
        RefuseSendAll(RPC_INVALID_PARAMETER, "Must provide at least one address without a specified amount");
    }
    return recipients;
}

CoinControlSettings ReadSettings(const CWallet& wallet, const UniValue& options)
{
    CoinControlSettings settings;
    ApplyFeeInstructions(wallet, settings, options["conf_target"], options["estimate_mode"],
                         options["fee_rate"], /*override_min_fee=*/false);
    settings.m_allow_watch_only = IncludeWatchOnlyFromParam(options["include_watching"], wallet);
    if (const UniValue* value = options.Find("minconf")) {
        settings.m_min_confirmations = value->get_int<int>();
        if (settings.m_min_confirmations < 0) {
            RefuseSendAll(RPC_INVALID_PARAMETER,
                          formatString("Invalid minconf (minconf cannot be negative): %s",
                                       settings.m_min_confirmations));
        }
    }
    ApplyMaxDepth(settings, options);
    return settings;
}

FeeDemand DecideFee(const CWallet& wallet, const CoinControlSettings& settings)
{
    FeeEstimateReport report;
    const FeeDemand demand{wallet, settings, &report};
    const CFeeRatePerKvB rate = demand.Rate();
    if (settings.m_fee_rate && rate > *settings.m_fee_rate) {
        RefuseSendAll(RPC_INVALID_PARAMETER,
                      formatString("Fee rate (%s) is lower than the minimum fee rate setting (%s)",
                                   settings.m_fee_rate->ToString(FeeMode::PER_VB),
                                   rate.ToString(FeeMode::PER_VB)));
    }
    if (report.reason == FeeEstimateReason::FALLBACK && rate == CFeeRatePerKvB{}) {
        RefuseSendAll(
            RPC_WALLET_ERROR,
            "Fee estimation failed. Fallbackfee is disabled. Wait a few blocks or enable -fallbackfee.");
    }
    return demand;
}

// ---- The transaction. Under the wallet's mutex. ----

constexpr const char* TOO_LARGE{"Transaction too large."};

CAmount ValueOfGivenInputs(const CWallet& wallet, const CMutableTransaction& tx, bool watch_only)
{
    const OwnershipFilter filter = watch_only ? OWNED_ANYHOW : ISMINE_SPENDABLE;
    CAmount total = 0;
    std::vector<CScript> scripts;
    std::set<COutPoint> seen;
    for (const CTxIn& input : tx.vin) {
        const auto refuse = [&](const char* format) {
            RefuseSendAll(RPC_INVALID_PARAMETER, formatString(tinyformat::RuntimeFormat{format},
                                                              input.prevout.hash.GetHex(), input.prevout.n));
        };
        if (!seen.insert(input.prevout).second) refuse("Input %s:%d is named twice.");
        if (wallet.IsOutputSpent(input.prevout)) {
            refuse("Input not available. UTXO (%s:%d) was already spent.");
        }
        const CWalletTx* wtx = wallet.GetWalletTx(input.prevout.hash);
        if (!wtx || input.prevout.n >= wtx->tx->vout.size() ||
            !(wallet.IsMineOutput(wtx->tx->vout[input.prevout.n]) & filter)) {
            refuse("Input not found. UTXO (%s:%d) is not part of wallet.");
        }
        total += wtx->tx->vout[input.prevout.n].nValue;
        scripts.push_back(wtx->tx->vout[input.prevout.n].scriptPubKey);
    }
    if (!HaveOneOwner(wallet, scripts)) {
        RefuseSendAll(RPC_INVALID_PARAMETER, "Coins of a vault can only be spent by themselves.");
    }
    return total;
}

// The wallet's own coins, or those of one vault when the others cannot pay what is assigned.
std::vector<COutput> CoinsOfOneOwner(const CoinsByType& available, CAmount assigned)
{
    const CoinsByOwner owners = DivideByOwner(available);
    const auto can_pay = [&](const auto& owner) { return owner.second.UsableValue() > assigned; };
    const auto found = std::ranges::find_if(owners, can_pay);
    if (found != owners.end()) return found->second.Flatten();
    return owners.empty() ? std::vector<COutput>{} : owners.begin()->second.Flatten();
}

CAmount AddAllCoins(const CWallet& wallet, const CoinControlSettings& settings, CFeeRatePerKvB fee_rate,
                    bool send_max, CMutableTransaction& tx)
{
    uint32_t sequence = CTxIn::SEQUENCE_FINAL - 2;
    // A lock time counts only with an input that is not final.
    if (!*settings.m_rbf) sequence = tx.nLockTime == 0 ? CTxIn::SEQUENCE_FINAL : CTxIn::SEQUENCE_FINAL - 1;
    CAmount assigned = 0;
    for (const CTxOut& output : tx.vout) assigned += output.nValue;
    CoinsByType available = CollectAvailableCoins(wallet, &settings, fee_rate, {.min_value = 0});
    // No block takes the witness data that spends them, and the others would be stuck with them.
    available.by_type.erase(OutputType::P2SH_SEGWIT);
    CAmount total = 0;
    int64_t weight = 0;
    for (const COutput& coin : CoinsOfOneOwner(available, assigned)) {
        NONFATAL_CHECK(coin.input_size.charged_bytes > 0);
        const auto size = static_cast<uint32_t>(coin.input_size.charged_bytes);
        if (send_max && fee_rate.FeeFor(size) > coin.txout.nValue) continue;
        // With room for its signatures, the transaction would take gigabytes.
        weight += coin.input_size.weight;
        if (weight > MAX_PAYMENT_WEIGHT) RefuseSendAll(RPC_WALLET_ERROR, TOO_LARGE);
        tx.vin.emplace_back(coin.outpoint, CScript{}, sequence);
        total += coin.txout.nValue;
    }
    return total;
}

// What the inputs, which are the wallet's, bring when the fee is paid.
CAmount ValueAfterFee(const CWallet& wallet, const CMutableTransaction& tx, FeeDemand demand,
                      CAmount input_value, bool send_max)
{
    std::vector<COutPoint> coins;
    std::vector<CTxOut> spent_outputs;
    for (const CTxIn& input : tx.vin) {
        coins.push_back(input.prevout);
        spent_outputs.push_back(wallet.GetWalletTx(input.prevout.hash)->tx->vout[input.prevout.n]);
    }
    const auto sized = SizeAsSigned(tx, spent_outputs, wallet);
    if (!sized) RefuseSendAll(RPC_WALLET_ERROR, "Missing solving data for estimating transaction size");
    const auto rate_suffices = demand.CheckNamedRate(sized->sizes);
    if (!rate_suffices) RefuseSendAll(RPC_WALLET_ERROR, OutcomeErrorText(rate_suffices).untranslated);
    demand.PayForAncestors(wallet.chain().combinedBumpFee(coins, demand.SelectionRate()).value_or(0));
    const CAmount fee = demand.For(sized->sizes);
    const CAmount value = input_value - fee;
    if (fee > wallet.m_settings.max_tx_fee) {
        RefuseSendAll(RPC_WALLET_ERROR,
                      common::TransactionErrorText(TxSubmitError::MAX_FEE_EXCEEDED).untranslated);
    }
    if (value <= 0) {
        RefuseSendAll(
            RPC_WALLET_INSUFFICIENT_FUNDS,
            send_max ? "Total value of UTXO pool too low to pay for transaction, try using lower feerate."
                     : "Total value of UTXO pool too low to pay for transaction. Try using lower feerate or "
                       "excluding uneconomic UTXOs with 'send_max' option.");
    }
    if (WITNESS_SCALE_FACTOR * sized->sizes.plain > MAX_PAYMENT_WEIGHT) {
        RefuseSendAll(RPC_WALLET_ERROR, TOO_LARGE);
    }
    return value;
}

// In equal parts; the first one also gets what cannot be divided.
void DivideRemainder(CMutableTransaction& tx, const std::set<std::string>& without_amount, CAmount remainder,
                     CFeeRatePerKvB dust_rate)
{
    const auto count = static_cast<CAmount>(without_amount.size());
    CAmount odd_quarks = remainder % count;
    for (CTxOut& output : tx.vout) {
        TxDestination destination;
        DestinationFromScript(output.scriptPubKey, destination);
        const std::string address = DestinationToAddress(destination);
        const bool takes_share = without_amount.contains(address);
        if (takes_share) output.nValue += remainder / count + std::exchange(odd_quarks, 0);
        if (!IsDustOutput(output, dust_rate)) continue;
        if (takes_share) {
            RefuseSendAll(RPC_WALLET_INSUFFICIENT_FUNDS,
                          "Dynamically assigned remainder results in dust output.");
        }
        RefuseSendAll(RPC_INVALID_PARAMETER,
                      formatString("Specified output amount to %s is below dust threshold.", address));
    }
}

UniValue SendAll(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    UniValue options = call["options"].IsNull() ? UniValue::Object() : call["options"];
    MergeFeeArguments(call["conf_target"], call["estimate_mode"], call["fee_rate"], options);
    RejectOldOptionNames(options);
    const Recipients recipients = ReadRecipients(call["recipients"]);
    CoinControlSettings settings = ReadSettings(*wallet, options);
    const UniValue* replaceable = options.Find("replaceable");
    settings.m_rbf = replaceable ? replaceable->get_bool() : wallet->m_settings.signal_replaceability;
    const FeeDemand demand = DecideFee(*wallet, settings);
    CMutableTransaction tx =
        BuildRawTransaction(options["inputs"], recipients.outputs, options["locktime"], settings.m_rbf);

    const UniqueLock lock{wallet->m_wallet_mutex};
    for (const CTxOut& output : tx.vout) {
        const auto early = CheckTimeLockIsNotEarly(*wallet, output);
        if (!early) RefuseSendAll(RPC_WALLET_ERROR, util::OutcomeErrorText(early).untranslated);
    }
    const bool given_inputs = options.Find("inputs") != nullptr;
    if (given_inputs && options.Find("send_max")) {
        RefuseSendAll(RPC_INVALID_PARAMETER, "Cannot combine send_max with specific inputs.");
    }
    if (given_inputs && (options.Find("minconf") || options.Find("maxconf"))) {
        RefuseSendAll(RPC_INVALID_PARAMETER, "Cannot combine minconf or maxconf with specific inputs.");
    }
    const UniValue* const send_max_option = options.Find("send_max");
    const bool send_max = send_max_option && send_max_option->get_bool();
    const CAmount input_value = given_inputs
                                    ? ValueOfGivenInputs(*wallet, tx, settings.m_allow_watch_only)
                                    : AddAllCoins(*wallet, settings, demand.SelectionRate(), send_max, tx);
    const auto are_left = CheckCoinsAreLeft(*wallet, tx.vin);
    if (!are_left) RefuseSendAll(RPC_WALLET_ERROR, OutcomeErrorText(are_left).untranslated);
    const CAmount value = ValueAfterFee(*wallet, tx, demand, input_value, send_max);

    CAmount assigned = 0;
    for (const CTxOut& output : tx.vout) assigned += output.nValue;
    if (assigned > input_value) {
        RefuseSendAll(RPC_WALLET_INSUFFICIENT_FUNDS, "Assigned more value to outputs than available funds.");
    }
    if (assigned > value) {
        RefuseSendAll(RPC_WALLET_INSUFFICIENT_FUNDS,
                      "Insufficient funds for fees after creating specified outputs.");
    }
    DivideRemainder(tx, recipients.without_amount, value - assigned, wallet->chain().relayDustFeeRate());

    const LockedOutputs locked_before = wallet->ListLockedOutputs();
    const UniValue* const lock_inputs = options.Find("lock_unspents");
    if (lock_inputs && lock_inputs->get_bool()) {
        for (const CTxIn& input : tx.vin) wallet->LockOutput(input.prevout);
    }
    return FinishOrUnlock(*wallet, options, CTransaction{tx}, locked_before,
                          [&] { return FinishSpend(call.request, *wallet, options, tx); });
}

std::vector<RPCArg> SendAllOptions()
{
    std::vector<RPCArg> options{
        {"add_to_wallet", ArgType::BOOL, RPCArg::Default{true},
         "When false, returns the serialized transaction without broadcasting or adding it to the wallet"},
        FeeRateArg({.also_positional = true}),
        IncludeWatchingArg("include_watching",
                           std::string{"Also select inputs which are watch-only."} + ONLY_SOLVABLE_NOTE),
        InputsArgument("Use exactly the specified inputs to build the transaction. Specifying inputs is "
                       "incompatible with the send_max, minconf, and maxconf options.",
                       RPCArg::Default{UniValue::Array()},
                       InputElement("depends on the value of the 'replaceable' and 'locktime' arguments")),
        {"locktime", ArgType::NUM, RPCArg::Default{0},
         "Raw locktime. Non-0 value also locktime-activates inputs"},
        {"lock_unspents", ArgType::BOOL, RPCArg::Default{false}, "Lock selected unspent outputs"},
        {"psbt", ArgType::BOOL, RPCArg::DefaultText{"automatic"},
         "Always return a PSBT, implies add_to_wallet=false."},
        {"send_max", ArgType::BOOL, RPCArg::Default{false},
         "When true, only use UTXOs that can pay for their own fees to maximize the output amount. When "
         "'false' (default), no UTXO is left behind. send_max is incompatible with providing specific "
         "inputs."},
        {"minconf", ArgType::NUM, RPCArg::Default{0},
         "Require inputs with at least this many confirmations."},
        {"maxconf", ArgType::NUM, Presence::OPTIONAL_NO_DEFAULT,
         "Require inputs with at most this many confirmations."},
    };
    std::ranges::move(FundingOptionsArguments(), std::back_inserter(options));
    return options;
}

RPCExampleText SendAllExamples()
{
    const std::string first = ExampleAddresses[0], second = ExampleAddresses[1];
    const std::string to_first = "'[\"" + first + "\"]' ";
    return RPCExampleText{
        "\nSpend all UTXOs from the wallet with a fee rate of 1 quark/vB using named arguments\n" +
        FormatCliExample("-named sendall", "recipients=" + to_first + "fee_rate=1\n") +
        "Spend all UTXOs with a fee rate of 1.1 quark/vB using positional arguments\n" +
        FormatCliExample("sendall", to_first + "null \"unset\" 1.1\n") +
        "Spend all UTXOs split into equal amounts to two addresses with a fee rate of 1.5 quark/vB using the "
        "options argument\n" +
        FormatCliExample("sendall", "'[\"" + first + "\", \"" + second +
                                        "\"]' null \"unset\" null '{\"fee_rate\": 1.5}'\n") +
        "Leave dust UTXOs in wallet, spend only UTXOs with positive effective value with a fee rate of 10 "
        "quark/vB using the options argument\n" +
        FormatCliExample("sendall",
                         to_first + "null \"unset\" null '{\"fee_rate\": 10, \"send_max\": true}'\n") +
        "Spend all UTXOs with a fee rate of 1.3 quark/vB using named arguments and sending a 0.25 ZEMT to "
        "another recipient\n" +
        FormatCliExample("-named sendall",
                         "recipients='[{\"" + second + "\": 0.25}, \"" + first + "\"]' fee_rate=1.3\n")};
}

} // namespace

RPCHelpMan sendall()
{
    return {
        "sendall",
        "EXPERIMENTAL warning: this call may be changed in future releases.\n\n"
        "Spend the value of all (or specific) confirmed UTXOs and unconfirmed change in the wallet to one or "
        "more recipients.\n"
        "Unconfirmed inbound UTXOs and locked UTXOs will not be spent. Sendall will respect the avoid_reuse "
        "wallet flag.\n"
        "Cannot spend coins of P2QR addresses and vaults: use sendtoaddress or sendmany for them.\n"
        "Coins of p2sh-segwit addresses are left out: no block takes the witness data that spends them.\n"
        "Coins that other people must sign for, too, are chosen only with include_watching or inputs.\n"
        "If your wallet contains many small inputs, either because it received tiny payments or as a result "
        "of accumulating change, consider using `send_max` to exclude inputs that are worth less than the "
        "fees needed to spend them.\n",
        {
            {"recipients",
             ArgType::ARR,
             Presence::REQUIRED,
             "The sendall destinations. Each address may only appear once.\n"
             "Optionally some recipients can be specified with an amount to perform payments, but at least "
             "one address must appear without a specified amount.\n",
             {
                 {"address", ArgType::STR, Presence::OPTIONAL_NO_DEFAULT,
                  "A quorvane address which receives an equal share of the unspecified amount."},
                 {"",
                  ArgType::OBJ_USER_KEYS,
                  Presence::OPTIONAL_NO_DEFAULT,
                  "",
                  {{"address", ArgType::AMOUNT, Presence::REQUIRED,
                    "A key-value pair. The key (string) is the quorvane address, the value (float or string) "
                    "is the amount in ZEMT"}}},
             }},
            ConfTargetArg(),
            EstimateModeArg(),
            FeeRateArg(),
            {"options", ArgType::OBJ_NAMED_PARAMS, Presence::OPTIONAL_NO_DEFAULT, "", SendAllOptions(),
             RPCArgSettings{.oneline_description = "options"}},
        },
        ObjectResult(FinishSpendResult()),
        SendAllExamples(),
        SendAll,
    };
}

} // namespace wallet
