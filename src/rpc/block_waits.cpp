#include "rpc/block_waits.h"

#include "kernel/validation_signals.h"
#include "node/node_context.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "util/checks.h"

#include <algorithm>
#include <chrono>
#include <functional>
#include <limits>
#include <string>

using Result = RPCResult::Type;

namespace {

constexpr MillisecondsDouble TIME_BETWEEN_LOOKS{1000};
constexpr MillisecondsDouble FOREVER{std::numeric_limits<double>::max()};
constexpr const char* WAIT_NOTES = "\n\nReturns the current block on timeout or exit.\n\n"
                                   "Make sure to use no RPC timeout (quorvane-cli -rpcclienttimeout=0)";

RPCArg TimeoutArgument()
{
    return {"timeout", RPCArg::Type::NUM, RPCArg::Default{0},
            "Time in milliseconds to wait for a response. 0 indicates no timeout."};
}

RPCResult TipResult()
{
    return {Result::OBJ,
            "",
            "",
            {
                {Result::STR_HEX, "hash", "The blockhash"},
                {Result::NUM, "height", "Block height"},
            }};
}

// Zero for none.
std::chrono::milliseconds ReadTimeout(const RPCCall& call)
{
    const int timeout = call.ArgOrDefault<int>("timeout");
    if (timeout < 0) throw JSONRPCErrorObject(RPC_MISC_ERROR, "Negative timeout");
    return std::chrono::milliseconds{timeout};
}

UniValue TipToJSON(const BlockHashAndHeight& tip)
{
    UniValue result = UniValue::Object();
    result.Add("hash", tip.hash.GetHex());
    result.Add("height", tip.height);
    return result;
}

// Waits until the tip is right, the time is over or the wait is.
UniValue WaitForTip(const RPCCall& call, std::chrono::milliseconds timeout,
                    const std::function<bool(const BlockHashAndHeight& tip)>& is_right)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    BlockHashAndHeight tip = *NONFATAL_CHECK(RequireMining(node).getTip());
    const auto deadline = std::chrono::steady_clock::now() + timeout;
    const TipWait wait{call.request, node};
    while (!is_right(tip) && !wait.IsOver()) {
        MillisecondsDouble left = FOREVER;
        if (timeout.count() > 0) {
            left = deadline - std::chrono::steady_clock::now();
            if (left.count() <= 0) break;
        }
        tip = wait.AwaitChange(tip.hash, left);
    }
    return TipToJSON(tip);
}

} // namespace

bool TipWait::IsOver() const
{
    return IsNodeStopping(m_node) || m_request.IsAbandoned() || m_worker_break.IsCalledBack();
}

BlockHashAndHeight TipWait::AwaitChange(const uint256& tip, MillisecondsDouble timeout) const
{
    interfaces::Mining& miner = RequireMining(m_node);
    for (;; timeout -= TIME_BETWEEN_LOOKS) {
        BlockHashAndHeight now = miner.waitForTipChange(tip, std::min(timeout, TIME_BETWEEN_LOOKS));
        if (now.hash != tip || timeout <= TIME_BETWEEN_LOOKS || IsOver()) return now;
    }
}

RPCHelpMan waitfornewblock()
{
    return {
        "waitfornewblock",
        std::string{"\nWaits for any new block and returns useful info about it."} + WAIT_NOTES,
        {TimeoutArgument()},
        TipResult(),
        BothExamples("waitfornewblock", "1000"),
        [](const RPCCall& call) -> UniValue {
            bool has_waited = false;
            return WaitForTip(call, ReadTimeout(call),
                              [&](const BlockHashAndHeight&) { return std::exchange(has_waited, true); });
        },
    };
}

RPCHelpMan waitforblock()
{
    const std::string hash = "\"0000000000079f8ef3d2c688c244eb7a4570b24c9ed7b4a8c619eb02596f8862\"";
    return {
        "waitforblock",
        std::string{"\nWaits for a specific new block and returns useful info about it."} + WAIT_NOTES,
        {
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "Block hash to wait for."},
            TimeoutArgument(),
        },
        TipResult(),
        RPCExampleText{FormatCliExample("waitforblock", hash + " 1000") +
                       FormatRpcCurlExample("waitforblock", hash + ", 1000")},
        [](const RPCCall& call) -> UniValue {
            const uint256 wanted = ParseHashValue(call["blockhash"], "blockhash");
            return WaitForTip(call, ReadTimeout(call),
                              [&](const BlockHashAndHeight& tip) { return tip.hash == wanted; });
        },
    };
}

RPCHelpMan waitforblockheight()
{
    return {
        "waitforblockheight",
        std::string{"\nWaits for (at least) block height and returns the height and hash\n"
                    "of the current tip."} +
            WAIT_NOTES,
        {
            {"height", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "Block height to wait for."},
            TimeoutArgument(),
        },
        TipResult(),
        RPCExampleText{FormatCliExample("waitforblockheight", "100 1000") +
                       FormatRpcCurlExample("waitforblockheight", "100, 1000")},
        [](const RPCCall& call) -> UniValue {
            const int wanted = call.ArgOrDefault<int>("height");
            return WaitForTip(call, ReadTimeout(call),
                              [&](const BlockHashAndHeight& tip) { return tip.height >= wanted; });
        },
    };
}

RPCHelpMan syncwithvalidationinterfacequeue()
{
    return {
        "syncwithvalidationinterfacequeue",
        "\nWaits for the validation interface queue to catch up on everything that was there when we "
        "entered this function.\n",
        {},
        RPCResult{Result::NULL_VALUE, "", ""},
        BothExamples("syncwithvalidationinterfacequeue"),
        [](const RPCCall& call) -> UniValue {
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            ValidationSignals& signals = *NONFATAL_CHECK(node.validation_signals.get());
            signals.SyncWithValidationInterfaceQueue();
            // With a block, wallets hand in payments that have waited. Others hear of these only now.
            signals.SyncWithValidationInterfaceQueue();
            return {};
        },
    };
}
