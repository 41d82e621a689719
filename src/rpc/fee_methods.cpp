/*
 * Answers two fee estimation calls from the node's block policy estimator and registers them in
 * the command table. Both handlers wait for pending validation events, parse the target against
 * the longest horizon, and then ask the estimator. The smart estimate yields one feerate, raised
 * to what the mempool currently demands, while the raw one reports the estimator's own figures for
 * each horizon that tracks the target. In both, a default-constructed feerate means that no
 * estimate was found and turns into an errors array instead of a failed call. The result
 * descriptions repeat the JSON keys by hand, so the two must be changed together.
 */
#include "rpc/fee_methods.h"

#include "codec/json_encoding.h"
#include "common/messages.h"
#include "kernel/validation_signals.h"
#include "mempool/mempool.h"
#include "node/node_context.h"
#include "policy/fee_estimator.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "util/checks.h"

#include <algorithm>
#include <cmath>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

RPCArg TargetArgument()
{
    return {"conf_target", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED,
            "Confirmation target in blocks (1 - 1008)"};
}

// The errors field is an array in the help, so even a single message is wrapped in one.
UniValue ErrorList(const char* error)
{
    UniValue errors = UniValue::Array();
    errors.Append(error);
    return errors;
}

// A missing mode counts as economical, as the help states. A name that parses to a mode other than
// conservative also gives false, while one that does not parse is rejected.
bool ReadConservative(const UniValue& mode_name)
{
    if (mode_name.IsNull()) return false;
    FeeMode mode;
    if (!common::ParseFeeMode(mode_name.get_str(), mode)) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, common::InvalidFeeModeError());
    }
    return mode == FeeMode::CONSERVATIVE;
}

UniValue EstimateSmartFee(const RPCCall& call)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    const CBlockPolicyEstimator& estimator = RequireFeeEstimator(node);
    const CTxMemPool& mempool = RequireMemPool(node);
    // Lets the validation events queued so far be delivered first, so that the estimate reflects
    // blocks and transactions the node has already processed. It blocks, so do not call this while
    // holding cs_main, which the queued callbacks may need.
    NONFATAL_CHECK(mempool.m_opts.signals)->SyncWithValidationInterfaceQueue();

    // The longest horizon sets the upper limit, since it tracks the most distant targets.
    const unsigned target =
        ParseConfirmationTarget(call["conf_target"], estimator.MaxTrackedTarget(FeeHorizon::LONG));
    const bool conservative = ReadConservative(call["estimate_mode"]);
    FeeEstimateReport report;
    const CFeeRatePerKvB estimate = estimator.EstimateSmartFeeRate(target, &report, conservative);

    UniValue result = UniValue::Object();
    // A feerate equal to the default value is the estimator's sign for no answer. It must be
    // tested before the maximum is taken, because the mempool minimums would hide it.
    if (estimate == CFeeRatePerKvB{}) {
        result.Add("errors", ErrorList("Insufficient data or no feerate found"));
    } else {
        const MemPoolOptions& options = mempool.m_opts;
        // A rate below either mempool minimum would not get a transaction accepted here, however
        // good the estimate. With an estimate of 500, a rolling minimum of 1000 and a relay
        // minimum of 100, the reported rate is 1000.
        const CFeeRatePerKvB feerate =
            std::max({estimate, mempool.GetRollingMinFee(options.max_size_bytes), options.min_relay_feerate});
        result.Add("feerate", AmountToUniv(feerate.FeePerKvB()));
    }
    // Taken from the report, not from the request, and present next to errors too.
    result.Add("blocks", report.returnedTarget);
    return result;
}

// The feerate and errors are both optional because a result holds one or the other, while blocks
// is in both.
RPCHelpMan estimatesmartfee()
{
    return {
        "estimatesmartfee",
        "\nEstimates the approximate fee per kilobyte needed for a transaction to begin\n"
        "confirmation within conf_target blocks if possible and returns the number of blocks\n"
        "for which the estimate is valid. Uses virtual transaction size as defined\n"
        "in BIP 141 (witness data is discounted).\n",
        {
            TargetArgument(),
            {"estimate_mode", RPCArg::Type::STR, RPCArg::Default{"economical"},
             "The fee estimate mode.\n" + common::FeeModesHelp("economical is used")},
        },
        ObjectResult({
            {Type::NUM, "feerate", true,
             "estimate fee rate in " + std::string{COIN_NAME} +
                 "/kvB (only present if no errors were encountered)"},
            {Type::ARR,
             "errors",
             true,
             "Errors encountered during processing (if there are any)",
             {{Type::STR, "", "error"}}},
            {Type::NUM, "blocks", "block number where estimate was found"},
        }),
        BothExamples("estimatesmartfee", "6"),
        EstimateSmartFee,
    };
}

double ReadThreshold(const UniValue& threshold)
{
    // Repeats the default given in the help of estimaterawfee; change both together.
    if (threshold.IsNull()) return 0.95;
    const double value = threshold.get_real();
    // Both ends are allowed: 0 and 1 pass, 1.01 is rejected.
    if (value < 0 || value > 1) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid threshold");
    return value;
}

UniValue BucketRangeToJSON(const FeeBucketRange& range)
{
    // The counts are decaying averages and so have fractions: 12.3456 becomes 1234.56, rounds to
    // 1235 and is reported as 12.35.
    const auto two_decimals = [](double count) { return std::round(count * 100) / 100; };
    UniValue result = UniValue::Object();
    // The bounds of the range are rounded to whole numbers, unlike the feerate of the estimate,
    // which goes through AmountToUniv.
    result.Add("startrange", std::round(range.startRange));
    result.Add("endrange", std::round(range.endRange));
    result.Add("withintarget", two_decimals(range.withinTarget));
    result.Add("totalconfirmed", two_decimals(range.totalConfirmed));
    result.Add("inmempool", two_decimals(range.inMempool));
    result.Add("leftmempool", two_decimals(range.leftMempool));
    return result;
}

// Decay and scale are reported in either case. A found estimate adds the feerate and the passing
// range; otherwise the failing range and an error take their place.
UniValue RawEstimateToJSON(CFeeRatePerKvB feerate, const FeeEstimateDetail& detail)
{
    const bool found = feerate != CFeeRatePerKvB{};
    UniValue result = UniValue::Object();
    if (found) result.Add("feerate", AmountToUniv(feerate.FeePerKvB()));
    result.Add("decay", detail.decay);
    result.Add("scale", detail.scale);
    if (found) result.Add("pass", BucketRangeToJSON(detail.pass));
    // A start of -1 marks that no range failed. With an estimate found, such a range is left out;
    // without one, it is written even then, so the caller sees where the search ended.
    if (!found || detail.fail.startRange != -1) result.Add("fail", BucketRangeToJSON(detail.fail));
    if (!found) {
        result.Add("errors", ErrorList("Insufficient data or no feerate found which meets threshold"));
    }
    return result;
}

// Builds one object per horizon. The threshold is the share of transactions that must confirm in
// time for a feerate range to pass.
UniValue EstimateRawFee(const RPCCall& call)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    const CBlockPolicyEstimator& estimator = RequireFeeEstimator(node);
    NONFATAL_CHECK(node.validation_signals)->SyncWithValidationInterfaceQueue();

    const unsigned target =
        ParseConfirmationTarget(call["conf_target"], estimator.MaxTrackedTarget(FeeHorizon::LONG));
    const double threshold = ReadThreshold(call["threshold"]);
    UniValue result = UniValue::Object();
    for (const FeeHorizon horizon : {FeeHorizon::SHORT, FeeHorizon::MEDIUM, FeeHorizon::LONG}) {
        // The target was parsed against the LONG limit, so shorter horizons may not reach it. If
        // one tracked 12 blocks, a target of 12 would keep it and 13 would skip it. A skipped
        // horizon has no key in the result.
        if (estimator.MaxTrackedTarget(horizon) < target) continue;
        // Created anew for each horizon, so figures from one do not show up in the next.
        FeeEstimateDetail detail;
        const CFeeRatePerKvB feerate = estimator.EstimateRawFeeRate(target, threshold, horizon, &detail);
        // HorizonDescription builds its key from the same function, which keeps the result and its
        // help in step.
        result.Add(std::string{FeeHorizonName(horizon)}, RawEstimateToJSON(feerate, detail));
    }
    return result;
}

// Used for both the passing and the failing range, as BucketRangeToJSON is. The keys and their
// order follow that function.
std::vector<RPCResult> BucketRangeDescription()
{
    return {
        {Type::NUM, "startrange", "start of feerate range"},
        {Type::NUM, "endrange", "end of feerate range"},
        {Type::NUM, "withintarget",
         "number of txs over history horizon in the feerate range that were confirmed within target"},
        {Type::NUM, "totalconfirmed",
         "number of txs over history horizon in the feerate range that were confirmed at any point"},
        {Type::NUM, "inmempool",
         "current number of txs in mempool in the feerate range unconfirmed for at least target blocks"},
        {Type::NUM, "leftmempool",
         "number of txs over history horizon in the feerate range that left mempool unconfirmed after "
         "target"},
    };
}

// The object is optional because EstimateRawFee skips horizons that are too short for the target.
// Inside it, the optional members are those that RawEstimateToJSON adds under a condition.
RPCResult HorizonDescription(FeeHorizon horizon)
{
    const std::string name{FeeHorizonName(horizon)};
    return {Type::OBJ,
            name,
            true,
            "estimate for " + name + " time horizon",
            {
                {Type::NUM, "feerate", true, "estimate fee rate in " + std::string{COIN_NAME} + "/kvB"},
                {Type::NUM, "decay",
                 "exponential decay (per block) for historical moving average of confirmation data"},
                {Type::NUM, "scale", "The resolution of confirmation targets at this time horizon"},
                {Type::OBJ, "pass", true,
                 "information about the lowest range of feerates to succeed in meeting the threshold",
                 BucketRangeDescription()},
                {Type::OBJ, "fail", true,
                 "information about the highest range of feerates to fail to meet the threshold",
                 BucketRangeDescription()},
                {Type::ARR,
                 "errors",
                 true,
                 "Errors encountered during processing (if there are any)",
                 {{Type::STR, "error", ""}}},
            }};
}

// Registered below in the hidden category, in line with the warnings in its text.
RPCHelpMan estimaterawfee()
{
    return {
        "estimaterawfee",
        "\nWARNING: This interface is unstable and may disappear or change!\n"
        "\nWARNING: This is an advanced API call that is tightly coupled to the specific\n"
        "implementation of fee estimation. The parameters it can be called with\n"
        "and the results it returns will change if the internal implementation changes.\n"
        "\nEstimates the approximate fee per kilobyte needed for a transaction to begin\n"
        "confirmation within conf_target blocks if possible. Uses virtual transaction size as\n"
        "defined in BIP 141 (witness data is discounted).\n",
        {
            TargetArgument(),
            {"threshold", RPCArg::Type::NUM, RPCArg::Default{0.95},
             "The proportion of transactions in a given feerate range that must have been\n"
             "confirmed within conf_target in order to consider those feerates as high enough and proceed to "
             "check\n"
             "lower buckets."},
        },
        RPCResult{Type::OBJ,
                  "",
                  "Results are returned for any horizon which tracks blocks up to the confirmation target",
                  {
                      HorizonDescription(FeeHorizon::SHORT),
                      HorizonDescription(FeeHorizon::MEDIUM),
                      HorizonDescription(FeeHorizon::LONG),
                  }},
        RPCExampleText{FormatCliExample("estimaterawfee", "6 0.9")},
        EstimateRawFee,
    };
}

} // namespace

void RegisterFeeRPCs(RPCCommandTable& table)
{
    // Static because the table is handed pointers to these elements; a plain local array would
    // leave them dangling once this function returns.
    static const CRPCCommand COMMANDS[]{
        {"util", &estimatesmartfee},
        {"hidden", &estimaterawfee},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
