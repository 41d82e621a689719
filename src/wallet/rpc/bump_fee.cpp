/*
 * Replaces a wallet transaction with one that pays a higher fee, either signing and committing the
 * replacement or handing it out as an unsigned PSBT. Both RPC methods come from DescribeBump and
 * run through BumpFee, told apart by the want_psbt flag. BumpFee reads the options, has feebumper
 * create the replacement under the wallet mutex, and then goes on to SignAndCommit or
 * UnsignedPsbt. One list of error texts runs through the creation and commit steps: on failure its
 * first entry becomes the RPC error, on success the whole list is part of the answer.
 */
#include "codec/json_encoding.h"
#include "psbt/psbt.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "script/sighash.h"
#include "wallet/rpc/spend_options.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/spend/coin_control.h"
#include "wallet/spend/fee_bumping.h"
#include "wallet/wallet.h"

#include <optional>
#include <string>
#include <vector>

namespace wallet {

using feebumper::BumpResult;

namespace {

using ArgType = RPCArg::Type;
using Presence = RPCArg::Presence;

// BumpFee calls this for failed results only. The default branch catches every value without a
// case of its own, so a new BumpResult would be reported as RPC_MISC_ERROR until it gets one.
int ErrorCodeOf(BumpResult result)
{
    switch (result) {
    case BumpResult::InvalidAddressOrKey: return RPC_INVALID_ADDRESS_OR_KEY;
    case BumpResult::InvalidRequest: return RPC_INVALID_REQUEST;
    case BumpResult::InvalidParameter: return RPC_INVALID_PARAMETER;
    case BumpResult::WalletError: return RPC_WALLET_ERROR;
    default: return RPC_MISC_ERROR;
    }
}

// What the "options" argument comes down to, in the form in which CreateBumpTransaction takes it.
struct BumpOptions {
    CoinControlSettings settings;
    // Empty means that the caller gave no outputs. ReadOptions refuses an explicit empty array, so
    // the two cases cannot be confused.
    std::vector<CTxOut> outputs;
    // Without a value the change output is detected automatically, as the help of
    // original_change_index says. An index of 0 is a real choice and differs from no value.
    std::optional<uint32_t> change_index;
};

// Touches no wallet state beyond a flag and the fee settings, and runs in BumpFee before the
// wallet is locked, so malformed options fail early.
BumpOptions ReadOptions(const CWallet& wallet, const UniValue& options)
{
    BumpOptions result;
    CoinControlSettings& settings = result.settings;
    // These two settings are made before the return for null options, so they also hold for a call
    // without options. Watch-only coins are allowed exactly when the wallet has its private keys
    // disabled; the caller has no option to change that.
    settings.m_allow_watch_only = wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    settings.m_rbf = true;
    if (options.IsNull()) return result;

    // Strict checking turns a misspelled option into an error instead of ignoring it. The entries
    // with {} leave the type open here; fee_rate is judged by ApplyFeeInstructions and outputs by
    // AddRawTxOutputs.
    CheckObjectKeyTypes(options,
                        {
                            {"confTarget", UniValue::Type::Number},
                            {"conf_target", UniValue::Type::Number},
                            {"fee_rate", {}},
                            {"replaceable", UniValue::Type::Bool},
                            {"estimate_mode", UniValue::Type::String},
                            {"outputs", {}},
                            {"original_change_index", UniValue::Type::Number},
                        },
                        /*allow_null=*/true, /*strict=*/true);
    // The old spelling still works by itself. Giving both is refused even if the numbers agree, so
    // that no rule is needed on which one wins.
    const UniValue* const old_target = options.Find("confTarget");
    if (old_target && options.Find("conf_target")) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "confTarget and conf_target options should not both be set. Use conf_target "
                                 "(confTarget is deprecated).");
    }
    if (const UniValue* value = options.Find("replaceable")) settings.m_rbf = value->get_bool();
    // Exactly one of the two spellings reaches the fee logic: with confTarget 6 that value is
    // passed on, otherwise whatever conf_target holds, which may be nothing.
    ApplyFeeInstructions(wallet, settings, old_target ? *old_target : options["conf_target"],
                         options["estimate_mode"], options["fee_rate"], /*override_min_fee=*/false);

    const UniValue& outputs = options["outputs"];
    // An empty array would leave result.outputs empty, which downstream looks the same as no
    // outputs at all, so it has to be caught here.
    if (outputs.IsArray() && outputs.empty()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Invalid parameter, output argument cannot be an empty array");
    }
    if (!outputs.IsNull()) {
        // A scratch transaction: AddRawTxOutputs writes into a transaction, and only the outputs
        // it made are kept.
        CMutableTransaction tx;
        AddRawTxOutputs(tx, outputs);
        result.outputs = std::move(tx.vout);
    }
    // Read as an unsigned 32-bit number, the type of an output index. Whether the original
    // transaction has such an output is not checked here.
    if (const UniValue* value = options.Find("original_change_index")) {
        result.change_index = value->get_int<uint32_t>();
    }
    return result;
}

// Takes the replacement by value because signing changes it and committing consumes it. Returns
// the id of the new transaction; each failure leaves by an exception, so BumpFee needs no check of
// the result.
uint256 SignAndCommit(CWallet& wallet, const uint256& txid, CMutableTransaction replacement,
                      std::vector<bilingual_str>& errors)
{
    // With an external signer a failed signature may just be an incomplete one, so that message
    // points to psbtbumpfee as the way to go on.
    if (!feebumper::SignBumpTransaction(wallet, replacement)) {
        const bool external = wallet.IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER);
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, external
                                                       ? "Transaction incomplete. Try psbtbumpfee instead."
                                                       : "Can't sign transaction.");
    }
    uint256 new_txid;
    if (feebumper::CommitBumpTransaction(wallet, txid, std::move(replacement), errors, new_txid) !=
        BumpResult::Ok) {
        // Relies on a failed commit leaving at least one text in errors; at(0) would throw an
        // out-of-range exception on an empty list.
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, errors.at(0).untranslated);
    }
    return new_txid;
}

std::string UnsignedPsbt(const CWallet& wallet, const CMutableTransaction& replacement)
{
    Psbt psbt{replacement};
    bool complete = false;
    // A value in the returned object means failure. Signing is switched off, while the BIP 32
    // derivation paths are included so that a signer can find its keys. The complete flag has to
    // be passed but is not read, as an unsigned PSBT is the aim.
    if (const auto error =
            wallet.FillPsbt(psbt, complete, SIGHASH_DEFAULT, /*sign=*/false, /*bip32_derivs=*/true)) {
        throw JSONRPCPsbtErrorObject(*error);
    }
    return PsbtToBase64(psbt);
}

UniValue BumpFee(const RPCCall& call, bool want_psbt)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Without private keys bumpfee could not sign, unless an external signer does it. The check
    // comes first, so such a wallet gets this advice even if the txid is malformed. psbtbumpfee
    // skips it because it does not sign.
    if (!want_psbt && wallet->IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS) &&
        !wallet->IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                 "bumpfee is not available with wallets that have private keys disabled. Use "
                                 "psbtbumpfee instead.");
    }
    const uint256 txid = ParseHashValue(call["txid"], "txid");
    const BumpOptions options = ReadOptions(*wallet, call["options"]);
    wallet->WaitUntilChainSynced();
    // Held from here through creation and commit, so that the wallet does not change between
    // choosing coins and storing the replacement. The unlock check comes after it, so its answer
    // stays true for the steps below.
    const UniqueLock lock{wallet->m_wallet_mutex};
    RequireUnlockedWallet(*wallet);

    // Filled by the calls below through references; the fees and the replacement mean something
    // only once created is Ok.
    std::vector<bilingual_str> errors;
    CAmount old_fee = 0, new_fee = 0;
    CMutableTransaction replacement;
    const BumpResult created =
        feebumper::CreateBumpTransaction(*wallet, txid, options.settings, errors, old_fee, new_fee,
                                         replacement, !want_psbt, options.outputs, options.change_index);
    if (created != BumpResult::Ok) {
        // Creation has several kinds of failure and maps them to separate codes, whereas
        // SignAndCommit reports RPC_WALLET_ERROR for all of its own.
        throw JSONRPCErrorObject(ErrorCodeOf(created), errors.at(0).untranslated);
    }

    UniValue result = UniValue::Object();
    if (want_psbt) {
        result.Add("psbt", UnsignedPsbt(*wallet, replacement));
    } else {
        // The replacement is moved away here and must not be used afterwards; the fees were noted
        // before and remain available for the answer.
        result.Add("txid", SignAndCommit(*wallet, txid, std::move(replacement), errors).GetHex());
    }
    result.Add("origfee", AmountToUniv(old_fee));
    result.Add("fee", AmountToUniv(new_fee));
    UniValue texts = UniValue::Array();
    // Reaching this point means success, so these are remarks from steps that went through. The
    // list is present even when it is empty.
    for (const bilingual_str& error : errors) texts.Append(error.untranslated);
    result.Add("errors", std::move(texts));
    return result;
}

// Starts from the shared descriptions of the fee arguments and adapts their wording to this
// command. The names have to match the keys that ReadOptions accepts, since its strict check
// rejects the rest.
std::vector<RPCArg> BumpOptionArguments()
{
    // The fee rate that the node adds at least.
    const std::string increment = CFeeRatePerKvB{1'000}.ToString(FeeMode::PER_VB);
    // The rate below is 1000 quark per 1000 virtual bytes, so the help text shows it as 1 quark
    // per virtual byte.
    RPCArg conf_target = ConfTargetArg();
    conf_target.m_description += '\n';
    RPCArg fee_rate = FeeRateArg();
    fee_rate.m_description = "\nSpecify a fee rate in quark/vB instead of relying on the built-in fee "
                             "estimator.\nMust be at least " +
                             increment +
                             " higher than the current transaction fee rate.\nfee_rate is in quark/vB.\n";
    return {
        std::move(conf_target),
        std::move(fee_rate),
        {"replaceable", ArgType::BOOL, RPCArg::Default{true},
         "Whether the new transaction should still be\n"
         "marked bip-125 replaceable. If true, the sequence numbers in the transaction will\n"
         "be left unchanged from the original. If false, any input sequence numbers in the\n"
         "original transaction that were less than 0xfffffffe will be increased to 0xfffffffe\n"
         "so the new transaction will not be explicitly bip-125 replaceable (though it may\n"
         "still be replaceable in practice, for example if it has unconfirmed ancestors which\n"
         "are replaceable).\n"},
        EstimateModeArg(),
        {"outputs", ArgType::ARR, RPCArg::Default{UniValue::Array()},
         "The outputs specified as key-value pairs.\n"
         "Each key may only appear once, i.e. there can only be one 'data' output, and no address may be "
         "duplicated.\n"
         "At least one output of either type must be specified.\n"
         "Cannot be provided if 'original_change_index' is specified.",
         OutputsArgument()},
        {"original_change_index", ArgType::NUM, RPCArg::DefaultText{"not set, detect change automatically"},
         "The 0-based index of the change output on the original transaction. The indicated output will be "
         "recycled into the new change output on the bumped transaction. The remainder after paying the "
         "recipients and fees will be sent to the output script of the original change output. The change "
         "output’s amount can increase if bumping the transaction adds new inputs, otherwise it will "
         "decrease. Cannot be used in combination with the 'outputs' option."},
    };
}

RPCHelpMan DescribeBump(const std::string& method, bool want_psbt)
{
    using Result = RPCResult::Type;
    // The method name goes into the help, the examples and the registration alike, while want_psbt
    // selects the extra sentence, the first result field and the handler's path. The lambda copies
    // the flag, because it runs long after this function has returned.
    return {
        method,
        "\nBumps the fee of an opt-in-RBF transaction T, replacing it with a new transaction B.\n" +
            std::string{want_psbt ? "Returns a PSBT instead of creating and signing a new transaction.\n"
                                  : ""} +
            "An opt-in RBF transaction with the given txid must be in the wallet.\n"
            "The command will pay the additional fee by reducing change outputs or adding inputs when "
            "necessary.\n"
            "It may add a new change output if one does not already exist.\n"
            "All inputs in the original transaction will be included in the replacement transaction.\n"
            "The command will fail if the wallet or mempool contains a transaction that spends one of T's "
            "outputs.\n"
            "By default, the new fee will be calculated automatically using the estimatesmartfee RPC.\n"
            "The user can specify a confirmation target for estimatesmartfee.\n"
            "Alternatively, the user can specify a fee rate in quark/vB for the new transaction.\n"
            "At a minimum, the new fee rate must be high enough to pay an additional new relay fee "
            "(incrementalfee\n"
            "returned by getnetworkinfo) to enter the node's mempool.\n"
            "* fee_rate is in quark/vB. *\n",
        {
            {"txid", ArgType::STR_HEX, Presence::REQUIRED, "The txid to be bumped"},
            {"options", ArgType::OBJ_NAMED_PARAMS, Presence::OPTIONAL_NO_DEFAULT, "", BumpOptionArguments()},
        },
        ObjectResult({
            want_psbt
                ? RPCResult{Result::STR, "psbt", "The base64-encoded unsigned PSBT of the new transaction."}
                : RPCResult{Result::STR_HEX, "txid", "The id of the new transaction."},
            {Result::AMOUNT, "origfee", "The fee of the replaced transaction."},
            {Result::AMOUNT, "fee", "The fee of the new transaction."},
            {Result::ARR,
             "errors",
             "Errors encountered during processing (may be empty).",
             {{Result::STR, "", ""}}},
        }),
        RPCExampleText{std::string{"\nBump the fee, get the new transaction's "} +
                       (want_psbt ? "psbt" : "txid") + "\n" + FormatCliExample(method, "<txid>")},
        [want_psbt](const RPCCall& call) { return BumpFee(call, want_psbt); },
    };
}

} // namespace

RPCHelpMan bumpfee() { return DescribeBump("bumpfee", /*want_psbt=*/false); }
RPCHelpMan psbtbumpfee() { return DescribeBump("psbtbumpfee", /*want_psbt=*/true); }

} // namespace wallet
