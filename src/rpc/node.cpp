#include "rpc/node.h"

#include "common/handler.h"
#include "http/http_server.h"
#include "index/block_filter_registry.h"
#include "index/coin_statistics_index.h"
#include "index/transaction_index.h"
#include "interfaces/chain_interface.h"
#include "kernel/chain_selection.h"
#include "kernel/cs_main.h"
#include "kernel/validation_signals.h"
#include "logging/logger.h"
#include "node/node_context.h"
#include "node/program_parts.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "system/scheduler.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/locked_pool.h"
#include "util/text.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <stdexcept>
#include <string>
#include <utility>
#include <vector>

using Result = RPCResult::Type;

namespace {

constexpr int64_t MAX_SCHEDULER_STEP = 3600;

RPCHelpMan getmemoryinfo()
{
    return {
        "getmemoryinfo",
        "Returns an object containing information about memory usage.\n",
        {
            {"mode", RPCArg::Type::STR, RPCArg::Default{"stats"},
             "determines what kind of information is returned.\n"
             "  - \"stats\" returns general statistics about memory usage in the daemon.\n"
             "  - \"mallocinfo\" returns an XML string describing low-level heap state (only available if "
             "compiled with glibc)."},
        },
        {
            RPCResult{"mode \"stats\"",
                      Result::OBJ,
                      "",
                      "",
                      {
                          {Result::OBJ,
                           "locked",
                           "Information about locked memory manager",
                           {
                               {Result::NUM, "used", "Number of bytes used"},
                               {Result::NUM, "free", "Number of bytes available in current arenas"},
                               {Result::NUM, "total", "Total number of bytes managed"},
                               {Result::NUM, "locked",
                                "Amount of bytes that succeeded locking. If this number is smaller than "
                                "total, locking pages failed at some point and key data could be swapped to "
                                "disk."},
                               {Result::NUM, "chunks_used", "Number allocated chunks"},
                               {Result::NUM, "chunks_free", "Number unused chunks"},
                           }},
                      }},
            RPCResult{"mode \"mallocinfo\"", Result::STR, "", "\"<malloc version=\"1\">...\""},
        },
        BothExamples("getmemoryinfo"),
        [](const RPCCall& call) -> UniValue {
            const std::string& mode = call.ArgOrDefault<std::string>("mode");
            if (mode == "mallocinfo") {
                throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "mallocinfo mode not available");
            }
            if (mode != "stats") throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "unknown mode " + mode);
            const LockedPool::Stats stats = LockedPool::GetShared().Statistics();
            UniValue locked = UniValue::Object();
            locked.Add("used", stats.used);
            locked.Add("free", stats.free);
            locked.Add("total", stats.total);
            locked.Add("locked", stats.locked);
            locked.Add("chunks_used", stats.chunks_used);
            locked.Add("chunks_free", stats.chunks_free);
            UniValue result = UniValue::Object();
            result.Add("locked", std::move(locked));
            return result;
        },
    };
}

void SwitchCategories(const UniValue& names, bool (LogManager::*change)(std::string_view))
{
    if (names.IsNull()) return;
    for (const UniValue& name : names.get_array()) {
        if (!(GlobalLog().*change)(name.get_str())) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "unknown logging category " + name.get_str());
        }
    }
}

std::string CategoryNames()
{
    std::vector<std::string> names;
    for (const LogCategoryState& state : GlobalLog().CategoryStates()) names.push_back(state.name);
    return JoinTexts(names);
}

RPCHelpMan logging()
{
    return {
        "logging",
        "Gets and sets the logging configuration.\n"
        "When called without an argument, returns the list of categories with status that are currently "
        "being debug logged or not.\n"
        "When called with arguments, adds or removes categories from debug logging and return the lists "
        "above.\n"
        "The arguments are evaluated in order \"include\", \"exclude\".\n"
        "If an item is both included and excluded, it will thus end up being excluded.\n"
        "The valid logging categories are: " +
            CategoryNames() +
            "\nIn addition, the following are available as category names with special meanings:\n"
            "  - \"all\",  \"1\" : represent all logging categories.\n",
        {
            {"include",
             RPCArg::Type::ARR,
             RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "The categories to add to debug logging",
             {{"include_category", RPCArg::Type::STR, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
               "the valid logging category"}}},
            {"exclude",
             RPCArg::Type::ARR,
             RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "The categories to remove from debug logging",
             {{"exclude_category", RPCArg::Type::STR, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
               "the valid logging category"}}},
        },
        RPCResult{Result::OBJ_MAP,
                  "",
                  "keys are the logging categories, and values indicates its status",
                  {{Result::BOOL, "category", "if being debug logged or not. false:inactive, true:active"}}},
        RPCExampleText{FormatCliExample("logging", R"("[\"all\"]" "[\"http\"]")") +
                       FormatRpcCurlExample("logging", R"(["all"], ["libevent"])")},
        [](const RPCCall& call) -> UniValue {
            const bool libevent_before = GlobalLog().IsCategoryActive(LogCategory::LIBEVENT);
            SwitchCategories(call["include"], &LogManager::ActivateCategory);
            SwitchCategories(call["exclude"], &LogManager::DeactivateCategory);
            const bool libevent_now = GlobalLog().IsCategoryActive(LogCategory::LIBEVENT);
            if (libevent_now != libevent_before) SetHTTPLibraryDebugLogging(libevent_now);
            UniValue result = UniValue::Object();
            for (const LogCategoryState& state : GlobalLog().CategoryStates()) {
                result.Add(state.name, state.active);
            }
            return result;
        },
    };
}

RPCHelpMan getindexinfo()
{
    return {
        "getindexinfo",
        "\nReturns the status of one or all available indices currently running in the node.\n",
        {
            {"index_name", RPCArg::Type::STR, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "Filter results for an index with a specific name."},
        },
        RPCResult{Result::OBJ_MAP,
                  "",
                  "",
                  {{Result::OBJ,
                    "name",
                    "The name of the index",
                    {
                        {Result::BOOL, "synced", "Whether the index is synced or not"},
                        {Result::NUM, "best_block_height", "The block height to which the index is synced"},
                    }}}},
        RPCExampleText{BothExamples("getindexinfo").m_text + FormatCliExample("getindexinfo", "txindex") +
                       FormatRpcCurlExample("getindexinfo", "\"txindex\"")},
        [](const RPCCall& call) -> UniValue {
            const std::string* wanted = call.OptionalArg<std::string>("index_name");
            UniValue result = UniValue::Object();
            const auto add = [&](const BaseIndex& index) {
                const IndexSyncSummary summary = index.Summarize();
                if (wanted && !wanted->empty() && summary.name != *wanted) return;
                UniValue entry = UniValue::Object();
                entry.Add("synced", summary.synced);
                entry.Add("best_block_height", summary.best_block_height);
                result.Add(summary.name, std::move(entry));
            };
            if (g_transaction_index) add(*g_transaction_index);
            if (g_coin_statistics_index) add(*g_coin_statistics_index);
            ForEachFilterIndex(add);
            return result;
        },
    };
}

void RequireMockableChain(const char* method)
{
    if (GetChainParams().mockableChain) return;
    throw std::runtime_error{std::string{method} + " is for regression testing (-regtest mode) only"};
}

RPCHelpMan setmocktime()
{
    return {
        "setmocktime",
        "\nSet the local time to given timestamp (-regtest only)\n",
        {
            {"timestamp", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED,
             std::string{UNIX_EPOCH_TIME} + "\nPass 0 to go back to using the system time."},
        },
        RPCResult{Result::NULL_VALUE, "", ""},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            RequireMockableChain("setmocktime");
            // What reads the clock under this lock sees one time.
            const UniqueLock lock{cs_main};
            const auto time = call.ArgOrDefault<int64_t>("timestamp");
            if (time < 0 || time > MAX_MOCK_TIME.count()) {
                throw JSONRPCErrorObject(
                    RPC_INVALID_PARAMETER,
                    tinyformat::formatString("Mocktime must be in the range [0, %s], not %s.",
                                             MAX_MOCK_TIME.count(), time));
            }
            SetMockTime(time);
            for (const auto& client : EnsureAnyNodeContext(call.request.context).chain_clients) {
                client->setMockTime(time);
            }
            return {};
        },
    };
}

RPCHelpMan mockscheduler()
{
    return {
        "mockscheduler",
        "\nBump the scheduler into the future (-regtest only)\n",
        {
            {"delta_time", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED,
             "Number of seconds to forward the scheduler into the future."},
        },
        RPCResult{Result::NULL_VALUE, "", ""},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            RequireMockableChain("mockscheduler");
            const std::chrono::seconds step{call.ArgOrDefault<int64_t>("delta_time")};
            if (step.count() < 1 || step.count() > MAX_SCHEDULER_STEP) {
                throw std::runtime_error{"delta_time must be between 1 and 3600 seconds (1 hr)"};
            }
            const node::NodeContext& node_context = EnsureAnyNodeContext(call.request.context);
            NONFATAL_CHECK(node_context.scheduler)->shiftTasksEarlier(step);
            NONFATAL_CHECK(node_context.validation_signals)->SyncWithValidationInterfaceQueue();
            for (const auto& client : node_context.chain_clients) client->schedulerMockForward(step);
            return {};
        },
    };
}

RPCHelpMan EchoMethod(const std::string& name)
{
    std::vector<RPCArg> args;
    for (int i = 0; i < 10; ++i) {
        args.emplace_back("arg" + ToStringClassic(i), RPCArg::Type::STR,
                          RPCArg::Presence::OPTIONAL_NO_DEFAULT, "", RPCArgSettings{.no_type_check = true});
    }
    return {
        name,
        "\nSimply echo back the input arguments. This command is for testing.\n\n"
        "It will return an internal bug report when arg9='trigger_internal_bug' is passed.\n\n"
        "The difference between echo and echojson is that echojson has argument conversion enabled in the "
        "client-side table in quorvane-cli and the GUI. There is no server-side difference.",
        std::move(args),
        RPCResult{Result::UNCHECKED, "", "Returns whatever was passed in"},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            const JSONRPCRequest& request = call.request;
            if (request.params[9].IsString()) {
                NONFATAL_CHECK(request.params[9].get_str() != "trigger_internal_bug");
            }
            return request.params;
        },
    };
}

RPCHelpMan echo() { return EchoMethod("echo"); }
RPCHelpMan echojson() { return EchoMethod("echojson"); }

RPCHelpMan echoipc()
{
    return {
        "echoipc",
        "\nEcho back the input argument, passing it through a spawned process in a multiprocess build.\n"
        "This command is for testing.\n",
        {{"arg", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The string to echo"}},
        RPCResult{Result::STR, "echo", "The echoed string."},
        BothExamples("echo", "\"Hello world\""),
        [](const RPCCall& call) -> UniValue {
            interfaces::Init* init = NONFATAL_CHECK(EnsureAnyNodeContext(call.request.context).init);
            const std::unique_ptr<interfaces::Echo> echo = NONFATAL_CHECK(init->makeEchoObject());
            return echo->echo(call.ArgOrDefault<std::string>("arg"));
        },
    };
}

} // namespace

void RegisterNodeRPCs(RPCCommandTable& table)
{
    static const CRPCCommand COMMANDS[]{
        {"control", &getmemoryinfo}, {"control", &logging}, {"util", &getindexinfo}, {"hidden", &setmocktime},
        {"hidden", &mockscheduler},  {"hidden", &echo},     {"hidden", &echojson},   {"hidden", &echoipc},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
