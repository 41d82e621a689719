/*
 * Pays outputs named by an RPC caller, either by signing and sending a transaction or by handing
 * back a PSBT. Both handlers take the same path: outputs become recipients, a raw transaction is
 * built, the coins locked so far are noted, and Fund completes the transaction. The last step runs
 * inside FinishOrUnlock, which needs that earlier note to tell the locks of this call from older
 * ones. Send ends in FinishSpend, which signs, tests and commits, while CreateFundedPsbt only
 * fills in data and asks for no signature. The remaining functions describe arguments and results
 * for the help text.
 */
#include "wallet/rpc/send_with_options.h"

#include "codec/json_encoding.h"
#include "psbt/psbt.h"
#include "psbt/psbt_signing.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "wallet/rpc/funding.h"
#include "wallet/rpc/spend_options.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/spend/coin_control.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <iterator>
#include <string>
#include <utility>

namespace wallet {

namespace {

using ArgType = RPCArg::Type;
using Presence = RPCArg::Presence;

// Only an absent option takes the default. One that is present has to be a boolean, since get_bool
// throws on other types.
bool ReadFlag(const UniValue& options, const char* name, bool if_absent)
{
    const UniValue* value = options.Find(name);
    return value ? value->get_bool() : if_absent;
}

// The handlers add keys to their options later on, so they work on a copy, and an omitted argument
// becomes an empty object that can take those keys.
UniValue OptionsOrEmpty(const UniValue& options) { return options.IsNull() ? UniValue::Object() : options; }

// Names and parsed outputs come from the same normalized object, so that a position means the same
// output in both. For outputs {"A": 1, "B": 2} and the instruction ["B"], the names are A and B,
// the positions are {1}, and only the second recipient has the fee taken from its amount.
std::vector<SpendRecipient> ReadRecipients(const UniValue& outputs, const UniValue& subtract_fee_outputs)
{
    const UniValue by_name = NormalizeRawTxOutputs(outputs);
    std::vector<std::string> names;
    for (const UniValue::Member& member : by_name.get_object()) names.push_back(member.name);
    const std::set<int> positions = ParseSubtractFeeOutputs(subtract_fee_outputs, names);
    return BuildRecipients(ParseRawTxOutputs(by_name), positions);
}

// The outputs are in the recipients; only a transaction without inputs gets some from the wallet, unless
// the options say otherwise.
BuiltTransaction Fund(CWallet& wallet, CMutableTransaction tx, const std::vector<SpendRecipient>& recipients,
                      const UniValue& inputs, UniValue& options, bool override_min_fee)
{
    CoinControlSettings settings;
    settings.m_add_wallet_inputs = tx.vin.empty();
    // Has to run before FundTransaction, which gets the weights through the options. It also
    // throws if the caller put "input_weights" there.
    CollectInputWeights(inputs, options);
    // This is a copy of the caller's transaction, so clearing it changes nothing outside. If the
    // outputs stayed, each payment would be passed on twice, here and as a recipient.
    tx.vout.clear();
    return FundTransaction(wallet, tx, recipients, options, settings, override_min_fee);
}

// A snapshot, taken before funding because funding may lock coins itself when the options ask for
// it. The wallet mutex is held just for this read, not for the rest of the call.
LockedOutputs LockedCoins(const CWallet& wallet)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    return wallet.ListLockedOutputs();
}

// ---- send ----

UniValue Send(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    UniValue options = OptionsOrEmpty(call["options"]);
    // From here on the fee arguments are looked up in the options alone, whichever way the caller
    // passed them.
    MergeFeeArguments(call["conf_target"], call["estimate_mode"], call["fee_rate"], options);
    // Comes before any option is used, so that an old spelling stops the call instead of being
    // passed over.
    RejectOldOptionNames(options);
    const bool replaceable = ReadFlag(options, "replaceable", wallet->m_settings.signal_replaceability);

    const UniValue& outputs = call["outputs"];
    const auto recipients = ReadRecipients(outputs, options["subtract_fee_from_outputs"]);
    const CMutableTransaction tx =
        BuildRawTransaction(options["inputs"], outputs, options["locktime"], replaceable);
    // Must stay ahead of Fund. Taken afterwards, the set would hold the newly locked coins too,
    // and a failed send would leave them locked.
    const LockedOutputs locked_before = LockedCoins(*wallet);
    // The inputs are copied because Fund adds a key to the same options object in which they lie,
    // and a reference into it might not outlive that.
    const BuiltTransaction funded =
        Fund(*wallet, tx, recipients, UniValue{options["inputs"]}, options, /*override_min_fee=*/false);
    // Signing, the acceptance test and the commit all run inside the callback, so an error in any
    // of them releases the coins that this call locked.
    return FinishOrUnlock(*wallet, options, *funded.tx, locked_before, [&] {
        return FinishSpend(call.request, *wallet, options, CMutableTransaction{*funded.tx});
    });
}

// Built at the first call and kept until the program ends, which is why a reference to it can be
// returned. The text describes the default that Fund sets from an empty or filled list of inputs.
const std::string& AddInputsHint()
{
    static const std::string HINT{R"(false when "inputs" are specified, true otherwise)"};
    return HINT;
}

RPCArg AddInputsArg()
{
    return {"add_inputs", ArgType::BOOL, RPCArg::DefaultText{AddInputsHint()},
            "Automatically include coins from the wallet to cover the target amount.\n"};
}

// The usual input element plus a weight. CollectInputWeights later picks out the inputs that carry
// one, so both methods that offer this element accept weights there and not as a separate option.
std::vector<RPCArg> WeighedInput(const std::string& sequence_hint)
{
    std::vector<RPCArg> element = InputElement(sequence_hint);
    element.push_back(
        InputWeightArg(RPCArg::DefaultText{"Calculated from wallet and solving data"}, "signature"));
    return element;
}

std::vector<RPCArg> SendOptions()
{
    std::vector<RPCArg> options = CoinChoiceArguments(AddInputsArg());
    // The names here use underscores. RejectOldOptionNames turns away the older spellings, which
    // FundedPsbtOptions still documents for the other method.
    const std::vector<RPCArg> own{
        {"add_to_wallet", ArgType::BOOL, RPCArg::Default{true},
         "When false, returns a serialized transaction which will not be added to the wallet or broadcast"},
        {"change_address", ArgType::STR, RPCArg::DefaultText{"automatic"},
         "The quorvane address to receive the change"},
        {"change_position", ArgType::NUM, RPCArg::DefaultText{"random"}, "The index of the change output"},
        ChangeTypeArg("change_address", R"("legacy", "p2sh-segwit", "bech32" and "bech32m")"),
        FeeRateArg({.also_positional = true}),
        IncludeWatchingArg("include_watching",
                           std::string{"Also select inputs which are watch only."} + ONLY_SOLVABLE_NOTE),
        InputsArgument("Specify inputs instead of adding them automatically.",
                       RPCArg::Default{UniValue::Array()},
                       WeighedInput("depends on the value of the 'replaceable' and 'locktime' arguments")),
        {"locktime", ArgType::NUM, RPCArg::Default{0},
         "Raw locktime. Non-0 value also locktime-activates inputs"},
        {"lock_unspents", ArgType::BOOL, RPCArg::Default{false}, "Lock selected unspent outputs"},
        {"psbt", ArgType::BOOL, RPCArg::DefaultText{"automatic"},
         "Always return a PSBT, implies add_to_wallet=false."},
        SubtractFeeArg("subtract_fee_from_outputs",
                       "Outputs to subtract the fee from, specified as integer indices."),
        MaxTxWeightArg(),
    };
    options.insert(options.end(), own.begin(), own.end());
    // The list is a temporary, so its elements can be moved out, whereas those of the constant
    // `own` above are copied.
    std::ranges::move(FundingOptionsArguments(), std::back_inserter(options));
    return options;
}

RPCExampleText SendExamples()
{
    const std::string address = ExampleAddresses[0];
    // Yields a quoted dictionary with a trailing space, ready for the next argument: pay("0.1") +
    // "6 economical" gives '{"<address>": 0.1}' 6 economical. The positions after the outputs are
    // conf_target, estimate_mode, fee_rate and options, so the examples fill unused ones with null
    // or "unset", which the fee checks accept beside a fee rate.
    const auto pay = [&](const char* amount) { return "'{\"" + address + "\": " + amount + "}' "; };
    return RPCExampleText{
        "\nSend 0.1 ZEMT with a confirmation target of 6 blocks in economical fee estimate mode\n" +
        FormatCliExample("send", pay("0.1") + "6 economical\n") +
        "Send 0.2 ZEMT with a fee rate of 1.1 quark/vB using positional arguments\n" +
        FormatCliExample("send", pay("0.2") + "null \"unset\" 1.1\n") +
        "Send 0.2 ZEMT with a fee rate of 1 quark/vB using the options argument\n" +
        FormatCliExample("send", pay("0.2") + "null \"unset\" null '{\"fee_rate\": 1}'\n") +
        "Send 0.3 ZEMT with a fee rate of 25 quark/vB using named arguments\n" +
        FormatCliExample("-named send", "outputs=" + pay("0.3") + "fee_rate=25\n") +
        "Create a transaction that should confirm the next block, with a specific input, and return result "
        "without adding to wallet or broadcasting to the network\n" +
        FormatCliExample("send", pay("0.1") +
                                     R"(1 economical '{"add_to_wallet": false, "inputs": [{"txid":")" +
                                     "a08e6907dbbd3d809776dbfc5d82e371b764ed838b5655e72f463568df1aadf0" +
                                     R"(", "vout":1}]}')")};
}

// ---- walletcreatefundedpsbt ----

UniValue CreateFundedPsbt(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Comes first, so that coins are chosen from a wallet that has caught up with the chain.
    wallet->WaitUntilChainSynced();
    UniValue options = OptionsOrEmpty(call["options"]);
    const UniValue& signals = options["replaceable"];
    // An explicit null counts as absent here and falls back to the wallet's setting. The reference
    // `signals` points into the options, so it is read before Fund changes them.
    const bool replaceable = signals.IsNull() ? wallet->m_settings.signal_replaceability : signals.get_bool();

    const UniValue& inputs = call["inputs"];
    const UniValue& outputs = call["outputs"];
    const CMutableTransaction tx = BuildRawTransaction(inputs, outputs, call["locktime"], replaceable);
    const auto recipients = ReadRecipients(outputs, options["subtractFeeFromOutputs"]);
    const LockedOutputs locked_before = LockedCoins(*wallet);
    // With the minimum overridden, a fee rate given by the caller is forced even if it is low.
    // Nothing is broadcast here; Send passes false at this place.
    const BuiltTransaction funded = Fund(*wallet, tx, recipients, inputs, options, /*override_min_fee=*/true);
    return FinishOrUnlock(*wallet, options, *funded.tx, locked_before, [&] {
        Psbt psbt{CMutableTransaction{*funded.tx}};
        // FillPsbt needs somewhere to report completeness, but the result leaves it out, as no
        // signing is asked for.
        bool complete = true;
        const auto error = wallet->FillPsbt(psbt, complete, SIGHASH_ALL, /*sign=*/false,
                                            call.ArgOrDefault<bool>("bip32derivs"));
        // Thrown inside the callback, so FinishOrUnlock frees the newly locked coins before the
        // caller sees the error.
        if (error) throw JSONRPCPsbtErrorObject(*error);
        UniValue result = UniValue::Object();
        result.Add("psbt", PsbtToBase64(psbt));
        result.Add("fee", AmountToUniv(funded.fee));
        // The cast makes both branches a signed 64-bit number, so a transaction without change
        // reports -1.
        result.Add("changepos", funded.change_pos ? static_cast<int64_t>(*funded.change_pos) : -1);
        return result;
    });
}

std::vector<RPCArg> FundedPsbtOptions()
{
    // These options keep the mixed-case spellings, and this handler does not call
    // RejectOldOptionNames. FinishOrUnlock therefore looks for both "lock_unspents" and
    // "lockUnspents".
    std::vector<RPCArg> options = CoinChoiceArguments(AddInputsArg());
    const std::vector<RPCArg> own{
        {"changeAddress", ArgType::STR, RPCArg::DefaultText{"automatic"},
         "The quorvane address to receive the change"},
        {"changePosition", ArgType::NUM, RPCArg::DefaultText{"random"}, "The index of the change output"},
        ChangeTypeArg("changeAddress", R"("legacy", "p2sh-segwit", "bech32", and "bech32m")"),
        IncludeWatchingArg("includeWatching", "Also select inputs which are watch only"),
        {"lockUnspents", ArgType::BOOL, RPCArg::Default{false}, "Lock selected unspent outputs"},
        FeeRateArg(),
        FeePerKvBArg(),
        SubtractFeeArg("subtractFeeFromOutputs", "The outputs to subtract the fee from."),
        MaxTxWeightArg(),
    };
    options.insert(options.end(), own.begin(), own.end());
    std::ranges::move(FundingOptionsArguments(), std::back_inserter(options));
    return options;
}

// Declared as an array but exempt from the type check, because a plain dictionary is accepted as
// well; NormalizeRawTxOutputs sorts that out when the recipients are read.
RPCArg OutputsToPay(const std::string& dictionary_note)
{
    return {
        "outputs",
        ArgType::ARR,
        Presence::REQUIRED,
        "The outputs specified as key-value pairs.\nEach key may only appear once, i.e. there can only be "
        "one 'data' output, and no address may be duplicated.\nAt least one output of either type must be "
        "specified.\n" +
            dictionary_note,
        OutputsArgument(),
        RPCArgSettings{.no_type_check = true}};
}

// Coins of a payment that no node takes would count as spent.
void RequireAcceptance(const CWallet& wallet, const TransactionRef& tx)
{
    // A wallet that does not broadcast skips the test, so its payment is recorded whatever a node
    // would say.
    if (!wallet.m_broadcast_transactions) return;
    const auto tested = wallet.chain().testTransaction(tx);
    if (tested) return;
    // The untranslated text is needed because the reason is compared with fixed words below. A
    // translated one would never match, and a payment that merely waits for its lock time would be
    // refused.
    const std::string reason = OutcomeErrorText(tested).untranslated;
    // The wallet sends it when its lock time has come. No block ever takes witness data.
    if ((reason == "non-final" || reason == "non-BIP68-final") && !tx->HasWitness()) return;
    throw JSONRPCErrorObject(RPC_WALLET_ERROR, "The payment was refused: " + reason);
}

} // namespace

// Fills the PSBT twice, tries to finalize it, and then chooses between handing back and
// committing. The answer has "complete" in every case. A finished and sent payment adds "txid"
// only, a finished one that is handed back adds "psbt", "txid" and "hex", and an unfinished one
// adds just "psbt" and is not recorded in the wallet.
UniValue FinishSpend(const JSONRPCRequest& request, CWallet& wallet, const UniValue& options,
                     const CMutableTransaction& tx)
{
    Psbt psbt{tx};
    bool complete = false;
    // The first time the wallet only tells what it knows of the inputs.
    wallet.FillPsbt(psbt, complete, SIGHASH_DEFAULT, /*sign=*/false, /*bip32_derivs=*/true);
    // Once the unlock time is over, the second pass runs without signing instead of failing.
    // Unless the inputs are complete already, the caller then gets a PSBT.
    const bool may_sign = !wallet.IsUnlockTimeOver();
    if (const auto error = wallet.FillPsbt(psbt, complete, SIGHASH_DEFAULT, may_sign, false)) {
        throw JSONRPCPsbtErrorObject(*error);
    }
    CMutableTransaction finished;
    // Replaces what FillPsbt reported: only a transaction that could really be extracted counts as
    // complete, and `finished` is used in that case alone.
    complete = FinalizeAndExtractPSBT(psbt, finished);

    const bool want_psbt = ReadFlag(options, "psbt", false);
    // Either option is enough. With "psbt" true, "add_to_wallet" is not even read, so asking for a
    // PSBT always prevents the commit.
    const bool hand_back = want_psbt || !ReadFlag(options, "add_to_wallet", true);
    UniValue result = UniValue::Object();
    if (hand_back || !complete) result.Add("psbt", PsbtToBase64(psbt));
    if (complete) {
        const TransactionRef final_tx = MakeTransactionRef(std::move(finished));
        result.Add("txid", final_tx->GetHash().GetHex());
        if (hand_back) {
            result.Add("hex", TransactionToHex(*final_tx));
        } else {
            // Both checks throw, so they must precede the commit: after it the coins would count
            // as spent although the caller was told of a failure.
            RequireAcceptance(wallet, final_tx);
            RequireWaitingClient(request);
            wallet.CommitTransaction(final_tx, {}, {});
        }
    }
    result.Add("complete", complete);
    return result;
}

UniValue FinishOrUnlock(CWallet& wallet, const UniValue& options, const CTransaction& tx,
                        const LockedOutputs& locked_before, const std::function<UniValue()>& finish)
{
    // If neither spelling asked for locks, there is nothing to undo and errors pass straight
    // through.
    if (!ReadFlag(options, "lock_unspents", false) && !ReadFlag(options, "lockUnspents", false)) {
        return finish();
    }
    try {
        return finish();
    } catch (...) {
        const UniqueLock lock{wallet.m_wallet_mutex};
        for (const CTxIn& input : tx.vin) {
            // Coins that were locked before the call remain so. If A was locked earlier and the
            // transaction spends A and B, only B is unlocked.
            if (!locked_before.contains(input.prevout)) wallet.UnlockOutput(input.prevout);
        }
        // Passes on the very same exception, so the caller's error code and message survive the
        // cleanup.
        throw;
    }
}

// Mirrors what FinishSpend adds. Only "complete" is always there; the other three are marked
// optional and depend on the options and on the signatures.
std::vector<RPCResult> FinishSpendResult()
{
    using Result = RPCResult::Type;
    return {
        {Result::BOOL, "complete", "If the transaction has a complete set of signatures"},
        {Result::STR_HEX, "txid", true,
         "The transaction id for the send. Only 1 transaction is created regardless of the number of "
         "addresses."},
        {Result::STR_HEX, "hex", true,
         "If add_to_wallet is false, the hex-encoded raw transaction with signature(s)"},
        {Result::STR, "psbt", true,
         "If more signatures are needed, or if add_to_wallet is false, the base64-encoded (partially) signed "
         "transaction"},
    };
}

RPCHelpMan send()
{
    // Send fetches its arguments by the names given here, so a name changed in one place has to
    // change in the other. The order also fixes the positions used in SendExamples.
    return {
        "send",
        "\nEXPERIMENTAL warning: this call may be changed in future releases.\n\nSend a transaction.\n"
        "Cannot spend coins of P2QR addresses: use sendtoaddress or sendmany for them.\n",
        {
            OutputsToPay("For convenience, a dictionary, which holds the key-value pairs directly, is also "
                         "accepted."),
            ConfTargetArg(),
            EstimateModeArg(),
            FeeRateArg(),
            {"options", ArgType::OBJ_NAMED_PARAMS, Presence::OPTIONAL_NO_DEFAULT, "", SendOptions(),
             RPCArgSettings{.oneline_description = "options"}},
        },
        ObjectResult(FinishSpendResult()),
        SendExamples(),
        Send,
    };
}

RPCHelpMan walletcreatefundedpsbt()
{
    using Result = RPCResult::Type;
    // The handler reads "bip32derivs" through ArgOrDefault, so the default declared below is the
    // value it works with, not just help text.
    return {
        "walletcreatefundedpsbt",
        "\nCreates and funds a transaction in the Partially Signed Transaction format.\n"
        "Implements the Creator and Updater roles.\n"
        "All existing inputs must either have their previous output transaction be in the wallet\n"
        "or be in the UTXO set. Solving data must be provided for non-wallet inputs.\n",
        {
            InputsArgument(
                "Leave empty to add inputs automatically. See add_inputs option.",
                Presence::OPTIONAL_NO_DEFAULT,
                WeighedInput("depends on the value of the 'locktime' and 'options.replaceable' arguments")),
            OutputsToPay("For compatibility reasons, a dictionary, which holds the key-value pairs directly, "
                         "is also\naccepted as second parameter."),
            {"locktime", ArgType::NUM, RPCArg::Default{0},
             "Raw locktime. Non-0 value also locktime-activates inputs"},
            {"options", ArgType::OBJ_NAMED_PARAMS, Presence::OPTIONAL_NO_DEFAULT, "", FundedPsbtOptions(),
             RPCArgSettings{.oneline_description = "options"}},
            {"bip32derivs", ArgType::BOOL, RPCArg::Default{true},
             "Include BIP 32 derivation paths for public keys if we know them"},
        },
        ObjectResult({
            {Result::STR, "psbt", "The resulting raw transaction (base64-encoded string)"},
            {Result::AMOUNT, "fee", "Fee in ZEMT the resulting transaction pays"},
            {Result::NUM, "changepos", "The position of the added change output, or -1"},
        }),
        RPCExampleText{"\nCreate a transaction that spends a given coin\n" +
                       FormatCliExample("walletcreatefundedpsbt",
                                        R"('[{"txid":"myid","vout":0}]' '[{"address":0.01}]')")},
        CreateFundedPsbt,
    };
}

} // namespace wallet
