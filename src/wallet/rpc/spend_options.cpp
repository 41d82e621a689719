/*
 * Checks and translates the fee, depth, weight and output arguments of spending methods. Where fee
 * arguments may stand in two places, MergeFeeArguments first gathers them in the options object,
 * and ApplyFeeInstructions turns such values into coin control settings. ParseSubtractFeeOutputs
 * makes positions out of numbers or names, and BuildRecipients then marks the outputs at those
 * positions, so both must see the outputs in the same order. Bad input leaves through RefuseOption
 * as an error object with the invalid parameter code. The functions at the end build argument
 * descriptions for the help text.
 */
#include "wallet/rpc/spend_options.h"

#include "common/messages.h"
#include "rpc/framework/argument_parsing.h"
#include "util/format.h"
#include "wallet/spend/coin_control.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <array>

namespace wallet {

using tinyformat::formatString;

namespace {

// Never returns, which the callers rely on: they carry on after it as if the bad case were gone.
[[noreturn]] void RefuseOption(const std::string& text)
{
    throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, text);
}

// In this spelling alone: in any other it counts as a mode.
bool IsUnset(const UniValue& estimate_mode)
{
    return estimate_mode.IsNull() || estimate_mode.get_str() == "unset";
}

// Shared by the two fee rate arguments, which differ in unit but have the same fallback.
constexpr const char* NO_FEE_RATE{"not set, fall back to wallet fee estimation"};

// The option's old name and the new one, in the order in which they are looked for.
constexpr std::array<std::pair<const char*, const char*>, 6> OLD_OPTION_NAMES{{
    {"feeRate", "fee_rate (quark/vB)"},
    {"changeAddress", "change_address"},
    {"changePosition", "change_position"},
    {"includeWatching", "include_watching"},
    {"lockUnspents", "lock_unspents"},
    {"subtractFeeFromOutputs", "subtract_fee_from_outputs"},
}};

// Numbers come back unchecked; ParseSubtractFeeOutputs tests their range. A string is always taken
// as a destination, so "1" is searched for as a name and not read as position 1. With destinations
// {A, B}, "B" gives 1.
int SubtractFeePosition(const UniValue& instruction, const std::vector<std::string>& destinations)
{
    if (instruction.IsNumber()) return instruction.get_int<int>();
    if (!instruction.IsString()) {
        RefuseOption(formatString("Invalid parameter 'subtract fee from output', invalid value type: %s",
                                  UniValue::TypeName(instruction.GetType())));
    }
    const auto found = std::find(destinations.begin(), destinations.end(), instruction.get_str());
    if (found == destinations.end()) {
        RefuseOption(formatString(
            "Invalid parameter 'subtract fee from output', destination %s not found in tx outputs",
            instruction.get_str()));
    }
    return static_cast<int>(found - destinations.begin());
}

} // namespace

void ApplyFeeInstructions(const CWallet& wallet, CoinControlSettings& settings, const UniValue& conf_target,
                          const UniValue& estimate_mode, const UniValue& fee_rate, bool override_min_fee)
{
    // An explicit rate rules out estimation, so a target or a mode beside it is refused. The early
    // return leaves the target and mode in the settings as they were.
    if (!fee_rate.IsNull()) {
        if (!conf_target.IsNull()) {
            RefuseOption("Cannot specify both conf_target and fee_rate. Please provide either a confirmation "
                         "target in blocks for automatic fee estimation, or an explicit fee rate.");
        }
        if (!IsUnset(estimate_mode)) RefuseOption("Cannot specify both estimate_mode and fee_rate");
        // Read with three decimals, the number per virtual byte becomes a whole number per 1000 of
        // them: 1.1 turns into 1100.
        settings.m_fee_rate = CFeeRatePerKvB{AmountFromUniValue(fee_rate, 3)};
        if (override_min_fee) settings.m_force_fee_rate = true;
        if (!settings.m_rbf) settings.m_rbf = true;
        return;
    }
    // The mode is parsed straight into the settings. A null leaves the mode there untouched.
    if (!estimate_mode.IsNull() && !common::ParseFeeMode(estimate_mode.get_str(), settings.m_estimate_mode)) {
        RefuseOption(common::InvalidFeeModeError());
    }
    if (!conf_target.IsNull()) {
        // The upper bound for the target comes from the chain's fee estimator, not from a
        // constant.
        settings.m_conf_target = ParseConfirmationTarget(conf_target, wallet.chain().maxFeeEstimateTarget());
    }
}

void ApplyMaxDepth(CoinControlSettings& settings, const UniValue& options)
{
    const UniValue* const value = options.Find("maxconf");
    if (!value) return;
    settings.m_max_confirmations = value->get_int<int>();
    // Equal limits are fine and select coins of exactly that depth. With a minimum of 6, a
    // "maxconf" of 3 is refused. The minimum must already be in the settings, or the comparison
    // uses its default.
    if (settings.m_max_confirmations >= settings.m_min_confirmations) return;
    RefuseOption(formatString("maxconf can't be lower than minconf: %d < %d", settings.m_max_confirmations,
                              settings.m_min_confirmations));
}

void MergeFeeArguments(const UniValue& conf_target, const UniValue& estimate_mode, const UniValue& fee_rate,
                       UniValue& options)
{
    // Target and mode count as a pair: if the options name one of them, neither may come as an
    // argument, not even the missing one.
    if (options.Find("conf_target") || options.Find("estimate_mode")) {
        if (!conf_target.IsNull() || !estimate_mode.IsNull()) {
            RefuseOption(
                "Pass conf_target and estimate_mode either as arguments or in the options object, but not "
                "both");
        }
    } else {
        // Nulls are added too. The key then exists without a value, so later code has to test for
        // null and not just for presence.
        options.Add("conf_target", conf_target);
        options.Add("estimate_mode", estimate_mode);
    }
    if (!options.Find("fee_rate")) {
        options.Add("fee_rate", fee_rate);
    } else if (!fee_rate.IsNull()) {
        RefuseOption("Pass the fee_rate either as an argument, or in the options object, but not both");
    }
    // Checks the merged options, so it covers both ways of passing. A target of 6 with no mode, or
    // with "unset", ends here.
    if (!options["conf_target"].IsNull() && IsUnset(options["estimate_mode"])) {
        RefuseOption("Specify estimate_mode");
    }
}

void RejectOldOptionNames(const UniValue& options)
{
    // The first old name found ends the call, so a caller with several of them learns of one at a
    // time, as in "Use change_address instead of changeAddress".
    for (const auto& [old_name, new_name] : OLD_OPTION_NAMES) {
        if (options.Find(old_name)) RefuseOption(formatString("Use %s instead of %s", new_name, old_name));
    }
}

void CollectInputWeights(const UniValue& inputs, UniValue& options)
{
    // The key is reserved for the list built below; a caller's own would collide with it.
    if (options.Find("input_weights")) {
        RefuseOption("Input weights should be specified in inputs rather than in options.");
    }
    if (inputs.empty()) return;
    UniValue weights = UniValue::Array();
    for (const UniValue& input : inputs.get_array()) {
        // The whole input is kept, since a weight alone would not tell which coin it belongs to.
        // If inputs exist but none has a weight, an empty list is added.
        if (input.Find("weight")) weights.Append(input);
    }
    options.Add("input_weights", std::move(weights));
}

std::set<int> ParseSubtractFeeOutputs(const UniValue& instructions,
                                      const std::vector<std::string>& destinations)
{
    std::set<int> positions;
    if (instructions.IsNull()) return positions;
    for (const UniValue& instruction : instructions.get_array()) {
        const int position = SubtractFeePosition(instruction, destinations);
        // The tests run in this order on the resolved position, so 0 and the name of the first
        // output together are a duplicate. With two outputs, -1 is negative and 2 is too large.
        // The cast keeps the comparison with the size signed.
        const char* fault = positions.contains(position)                            ? "duplicated position"
                            : position < 0                                          ? "negative position"
                            : position >= static_cast<int64_t>(destinations.size()) ? "position too large"
                                                                                    : nullptr;
        if (fault) {
            RefuseOption(
                formatString("Invalid parameter 'subtract fee from output', %s: %d", fault, position));
        }
        positions.insert(position);
    }
    return positions;
}

std::vector<SpendRecipient> BuildRecipients(const std::vector<std::pair<TxDestination, CAmount>>& outputs,
                                            const std::set<int>& subtract_fee_outputs)
{
    std::vector<SpendRecipient> recipients;
    for (const auto& [destination, amount] : outputs) {
        // The number of recipients made so far is the position of the current output, so this must
        // be read before the push. Positions {1} for outputs A and B mark B only.
        const bool pays_fee = subtract_fee_outputs.contains(static_cast<int>(recipients.size()));
        recipients.push_back({destination, amount, pays_fee});
    }
    return recipients;
}

// ---- Descriptions ----

RPCArg ConfTargetArg(RPCArgSettings settings)
{
    return {"conf_target", RPCArg::Type::NUM, RPCArg::DefaultText{"wallet -txconfirmtarget"},
            "Confirmation target in blocks", std::move(settings)};
}

RPCArg EstimateModeArg(RPCArgSettings settings)
{
    return {"estimate_mode", RPCArg::Type::STR, RPCArg::DefaultText{R"("unset")"},
            "The fee estimate mode, must be one of (case insensitive):\n" +
                common::FeeModesHelp("economical mode is used if the transaction is replaceable;\notherwise, "
                                     "conservative mode is used"),
            std::move(settings)};
}

// In quark/vB, unlike FeePerKvBArg below, which takes ZEMT/kvB. A number meant for one is a very
// different fee in the other. SendOptions passes settings because this name is also a positional
// argument there.
RPCArg FeeRateArg(RPCArgSettings settings)
{
    return {"fee_rate", RPCArg::Type::AMOUNT, RPCArg::DefaultText{NO_FEE_RATE},
            "Specify a fee rate in quark/vB.", std::move(settings)};
}

RPCArg FeePerKvBArg()
{
    return {"feeRate", RPCArg::Type::AMOUNT, RPCArg::DefaultText{NO_FEE_RATE},
            "Specify a fee rate in ZEMT/kvB."};
}

// Each array element takes one of two shapes, an address with its amount or the key "data" with
// hex, which is why both are declared optional.
std::vector<RPCArg> OutputsArgument()
{
    return {
        {"",
         RPCArg::Type::OBJ_USER_KEYS,
         RPCArg::Presence::OPTIONAL_NO_DEFAULT,
         "",
         {
             {"address", RPCArg::Type::AMOUNT, RPCArg::Presence::REQUIRED,
              "A key-value pair. The key (string) is the quorvane address,\nthe value (float or string) is "
              "the amount in ZEMT"},
         }},
        {"",
         RPCArg::Type::OBJ,
         RPCArg::Presence::OPTIONAL_NO_DEFAULT,
         "",
         {
             {"data", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
              "A key-value pair. The key must be \"data\", the value is hex-encoded data"},
         }},
    };
}

} // namespace wallet
