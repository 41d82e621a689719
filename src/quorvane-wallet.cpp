// quorvane-wallet: looks into wallet files, makes them, copies them and saves their keys, without a node.

#include "common/args.h"
#include "common/tool_usage.h"
#include "kernel/chain_selection.h"
#include "keys/private_key.h"
#include "logging/logger.h"
#include "system/exception_report.h"
#include "system/process.h"
#include "system/random.h"
#include "system/terminal.h"
#include "util/text.h"
#include "wallet/tool/tool_commands.h"

#include <cstdlib>
#include <iostream>
#include <optional>
#include <string>
#include <string_view>

namespace {

constexpr std::string_view USAGE{
    "\nquorvane-wallet is an offline tool for creating and interacting with Quorvane Core wallet files.\n\n"
    "By default quorvane-wallet will act on wallets in the default mainnet wallet directory in the "
    "datadir.\n\n"
    "To change the target wallet, use the -datadir, -wallet and (test)chain selection arguments.\n\n"
    "Usage: quorvane-wallet [options] <command>\n\n\n"};

void StartConsoleLog(const ArgsManager& args)
{
    LogManager& log = GlobalLog();
    if (!args.OptionBool("-printtoconsole", args.OptionBool("-debug", false))) {
        log.DisableAllOutput();
        return;
    }
    log.m_to_console = true;
    log.StartLogging();
}

// The exit status when there is nothing left to do.
std::optional<int> WalletAppInit(ArgsManager& args, int argc, const char* const argv[])
{
    wallet::RegisterWalletToolOptions(args);
    std::string error;
    if (!args.ParseCommandLine(argc, argv, error)) {
        std::cerr << "Error parsing command line arguments: " << error << '\n';
        return EXIT_FAILURE;
    }
    if (argc < 2 || args.IsHelpRequested() || args.OptionBool("-version", false)) {
        std::cout << ToolUsageText(args, "quorvane-wallet utility", USAGE);
        if (argc >= 2) return EXIT_SUCCESS;
        std::cerr << "Error: too few parameters\n";
        return EXIT_FAILURE;
    }
    StartConsoleLog(args);
    if (!DataDirOptionIsValid(args)) {
        std::cerr << "Error: Specified data directory \"" << args.OptionString("-datadir", "")
                  << "\" does not exist.\n";
        return EXIT_FAILURE;
    }
    SelectChainParams(args.SelectedChain());
    return std::nullopt;
}

int RunWalletTool(int argc, char* argv[])
{
    ReportHardwareRand();
    ArgsManager& args = g_process_args;
    const char* stage = "WalletAppInit()";
    try {
        if (const auto status = WalletAppInit(args, argc, argv)) return *status;

        const auto command = args.SelectedCommand();
        if (!command) {
            std::cerr << "No method provided. Run `quorvane-wallet -help` for valid methods.\n";
            return EXIT_FAILURE;
        }
        if (!command->arguments.empty()) {
            std::cerr << "Error: Additional arguments provided (" << JoinTexts(command->arguments)
                      << "). Methods do not take arguments. Please refer to `-help`.\n";
            return EXIT_FAILURE;
        }
        stage = "RunWalletToolCommand()";
        const SigningContext signing;
        return wallet::RunWalletToolCommand(args, command->verb) ? EXIT_SUCCESS : EXIT_FAILURE;
    } catch (...) {
        PrintExceptionContinue(stage);
    }
    return EXIT_FAILURE;
}

} // namespace

int main(int argc, char* argv[])
{
    PrepareProcessEnvironment();
    return ExitStatusAfterOutput(RunWalletTool(argc, argv));
}
