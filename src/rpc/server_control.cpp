/*
 * Provides the commands that concern the server itself: which calls are running, help texts,
 * shutdown and running time. Each function here builds a description whose last part is the
 * handler, and the registration at the end puts all four in the command table. The handlers keep
 * no state of their own; apart from uptime, they reach the server or the shutdown callback through
 * the node context of the request.
 */
#include "rpc/server_control.h"

#include "logging/logger.h"
#include "node/node_context.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/method_description.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/node_access.h"
#include "system/process.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/steady_time.h"
#include "util/version.h"

#include <chrono>
#include <string>
#include <vector>

namespace {

RPCHelpMan getrpcinfo()
{
    return {
        "getrpcinfo",
        "\nReturns details of the RPC server.\n",
        {},
        ObjectResult({
            {RPCResult::Type::ARR,
             "active_commands",
             "All active commands",
             {
                 {RPCResult::Type::OBJ,
                  "",
                  "Information about an active command",
                  {
                      {RPCResult::Type::STR, "method", "The name of the RPC command"},
                      {RPCResult::Type::NUM, "duration", "The running time in microseconds"},
                  }},
             }},
            {RPCResult::Type::STR, "logpath", "The complete file path to the debug log"},
        }),
        BothExamples("getrpcinfo"),
        [](const RPCCall& call) -> UniValue {
            const RPCServer& server = *EnsureAnyNodeContext(call.request.context).rpc_server;
            const std::vector<ActiveRPCCommand> commands = server.ActiveCommands();
            // Read once and after the list was taken: all durations refer to the same moment, and
            // a command that starts later cannot show up with a negative one.
            const auto now = std::chrono::steady_clock::now();
            UniValue active = UniValue::Array();
            for (const ActiveRPCCommand& command : commands) {
                // The cast drops fractions, so 1.9 microseconds count as 1.
                const auto duration =
                    std::chrono::duration_cast<std::chrono::microseconds>(now - command.start);
                UniValue entry = UniValue::Object();
                entry.Add("method", command.method);
                entry.Add("duration", duration.count());
                active.Append(std::move(entry));
            }
            UniValue result = UniValue::Object();
            result.Add("active_commands", std::move(active));
            // Empty when the logger has no file path, so the key is there in any case.
            result.Add("logpath", GlobalLog().m_file_path.value_or(""));
            return result;
        },
    };
}

RPCHelpMan help()
{
    return {
        "help",
        "\nList all commands, or get help for a specified command.\n",
        {
            {"command", RPCArg::Type::STR, RPCArg::DefaultText{"all commands"}, "The command to get help on"},
        },
        {
            RPCResult{RPCResult::Type::STR, "", "The help text"},
            RPCResult{RPCResult::Type::UNCHECKED, "", ""},
        },
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            const RPCCommandTable& commands =
                EnsureAnyNodeContext(call.request.context).rpc_server->Commands();
            // Null when the argument was left out, hence the tests before each use.
            const std::string* command = call.OptionalArg<std::string>("command");
            // What clients are made from; not for people.
            if (command && *command == "dump_all_command_conversions") {
                return commands.collectArgumentMaps(call.request);
            }
            return commands.help(command ? *command : "", call.request);
        },
    };
}

RPCHelpMan stop()
{
    // Static, so that the handler can use it without a capture after this function has returned.
    static const std::string RESULT = std::string{PRODUCT_NAME} + " stopping";
    return {
        "stop",
        "\nRequest a graceful shutdown of " + std::string{PRODUCT_NAME} + ".",
        {
            {"wait", RPCArg::Type::NUM, RPCArg::Presence::OPTIONAL_NO_DEFAULT, "how long to wait in ms",
             RPCArgSettings{.help_hidden = true}},
        },
        RPCResult{RPCResult::Type::STR, "", "A string with the content '" + RESULT + "'"},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            // Tested first, because the next line calls it.
            NONFATAL_CHECK(node.shutdown_request);
            // A request that reports failure ends in an error here, so the caller is not told that
            // the node is stopping.
            NONFATAL_CHECK(node.shutdown_request());
            const UniValue& wait = call["wait"];
            // Shutdown has already been requested at this point; the wait only delays the reply.
            // The value is in milliseconds and converts without loss: 500 becomes 500000
            // microseconds. Without a number there is no wait.
            if (wait.IsNumber()) SleepMicroseconds(std::chrono::milliseconds{wait.get_int<int>()});
            return RESULT;
        },
    };
}

// The subtraction has a meaning only while ProcessStartTime counts seconds on the same clock as
// SteadySecondsNow.
RPCHelpMan uptime()
{
    return {
        "uptime",
        "\nReturns the total uptime of the server.\n",
        {},
        RPCResult{RPCResult::Type::NUM, "", "The number of seconds that the server has been running"},
        BothExamples("uptime"),
        [](const RPCCall&) -> UniValue { return SteadySecondsNow().count() - ProcessStartTime(); },
    };
}

} // namespace

void RegisterServerControlMethods(RPCCommandTable& table)
{
    // Static, because the table is given the addresses of these entries and they must outlive this
    // call.
    static const CRPCCommand COMMANDS[]{
        {"control", &getrpcinfo},
        {"control", &help},
        {"control", &stop},
        {"control", &uptime},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
