// quorvaned: the node without a window.

#include "common/args.h"
#include "common/tool_usage.h"
#include "init/configuration.h"
#include "init/console_messages.h"
#include "init/node_options.h"
#include "init/option_interactions.h"
#include "init/option_validation.h"
#include "init/process_setup.h"
#include "init/shutdown.h"
#include "init/startup.h"
#include "interfaces/ui_signals.h"
#include "kernel/context.h"
#include "keys/private_key.h"
#include "node/node_context.h"
#include "node/program_parts.h"
#include "system/exception_report.h"
#include "system/process.h"
#include "system/terminal.h"
#include "util/format.h"
#include "util/interrupts.h"
#include "util/thread_names.h"
#include "util/translation.h"

#include <cstdlib>
#include <iostream>
#include <memory>
#include <optional>
#include <string>
#include <string_view>

using tinyformat::formatString;

namespace {

constexpr std::string_view USAGE{
    "\nThe Quorvane Core daemon (quorvaned) is a headless program that connects to the Quorvane network to "
    "validate and relay transactions and blocks, as well as relaying addresses.\n\n"
    "It provides the backbone of the Quorvane network and its RPC and REST services can provide various "
    "transaction, block and address-related services.\n\n"
    "There is an optional wallet component which provides transaction services.\n\n"
    "It can be used in a headless environment or as part of a server setup.\n\n"
    "Usage: quorvaned [options]\n\n"};

int Fail(const std::string& message)
{
    InitError(UntranslatedString(message));
    return EXIT_FAILURE;
}

// The exit status when there is nothing left to do.
std::optional<int> ReadOptions(ArgsManager& args, int argc, const char* const argv[])
{
    SetupServerArgs(args);
    std::string error;
    if (!args.ParseCommandLine(argc, argv, error)) {
        return Fail(formatString("Error parsing command line arguments: %s", error));
    }
    for (int i = 1; i < argc; ++i) {
        const std::string_view token{argv[i]};
        if (token.starts_with('-') || token.starts_with('/')) continue;
        return Fail(formatString(
            "Command line contains unexpected token '%s', see quorvaned -h for a list of options.", token));
    }
    if (args.IsHelpRequested() || args.OptionBool("-version", false)) {
        std::cout << ToolUsageText(args, "daemon", USAGE);
        return ExitStatusAfterOutput(EXIT_SUCCESS);
    }
    if (const auto config_error = InitConfig(args)) {
        InitErrorWithDetails(config_error->message, config_error->details);
        return EXIT_FAILURE;
    }
    return std::nullopt;
}

bool StartNode(node::NodeContext& node)
{
    ArgsManager& args = *node.args;
    args.SetFlagIfUnset("-server", true);
    ConfigureLoggingFromArgs(args);
    InitParameterInteraction(args);
    if (!AppInitBasicSetup() || !AppInitParameterInteraction(args)) return false;

    node.kernel_context = std::make_unique<KernelContext>();
    node.signing_context = std::make_unique<SigningContext>();
    if (!AppInitSanityChecks(*node.kernel_context)) return false;
    if (args.OptionBool("-daemon", false) || args.OptionBool("-daemonwait", false)) {
        return InitError(UntranslatedString("-daemon is not supported on this operating system"));
    }
    return AppInitLockDirectories() && AppInitInterfaces(node) && AppInitMain(node);
}

// Returns when the node is to stop.
void RunNode(node::NodeContext& node)
{
    try {
        const bool started = StartWithSettings([&] { return StartNode(node); });
        // Whoever asks a node to stop while it starts gets no failure.
        if (started ? node.shutdown_signal->Wait() : ShutdownRequested(node)) return;
    } catch (...) {
        PrintExceptionContinue("AppInit()");
    }
    node.exit_status = EXIT_FAILURE;
    // What began in the background would go on to its end otherwise.
    node.shutdown_request();
}

} // namespace

int main(int argc, char* argv[])
{
    node::NodeContext node;
    const std::unique_ptr<interfaces::Init> init = MakeNodeInit(node);
    PrepareProcessEnvironment();
    noui_connect();
    SetThreadLogName("init");
    if (const std::optional<int> status = ReadOptions(*node.args, argc, argv)) return *status;

    RunNode(node);
    InterruptNode(node);
    Shutdown(node);
    return node.exit_status;
}
