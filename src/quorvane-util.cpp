// quorvane-util: work that needs no running node.

#include "codec/hex_decoding.h"
#include "common/args.h"
#include "common/base_params.h"
#include "common/tool_usage.h"
#include "crypto/sha256.h"
#include "kernel/chain_selection.h"
#include "primitives/block.h"
#include "serialize/streams.h"
#include "system/exception_report.h"
#include "system/process.h"
#include "system/terminal.h"
#include "tools/header_grinder.h"
#include "util/hex.h"

#include <algorithm>
#include <cstdlib>
#include <exception>
#include <iostream>
#include <optional>
#include <string>
#include <vector>

namespace {

constexpr std::string_view USAGE{"\nThe quorvane-util tool provides quorvane related functionality that does "
                                 "not rely on the ability to access a "
                                 "running node. Available [commands] are listed below.\n"
                                 "\nUsage:  quorvane-util [options] [command]\n"
                                 "or:     quorvane-util [options] grind <hex-block-header>\n\n"};

struct CommandResult {
    std::string text;
    int status;
};

CommandResult Failure(std::string text) { return {std::move(text), EXIT_FAILURE}; }

void RegisterOptions(ArgsManager& args)
{
    args.RegisterHelpOptions();
    args.AddArg("-version", "Print version and exit", ArgsManager::ANY_VALUE, OptionCategory::General);
    args.AddCommand("grind", "Perform proof of work on hex header string");
    AddChainSelectionOptions(args);
}

// The exit status when there is nothing left to do.
std::optional<int> AppInitUtil(int argc, const char* const argv[])
{
    ArgsManager& args = g_process_args;
    RegisterOptions(args);
    std::string error;
    if (!args.ParseCommandLine(argc, argv, error)) {
        std::cerr << "Error parsing command line arguments: " << error << '\n';
        return EXIT_FAILURE;
    }
    if (args.IsHelpRequested() || args.OptionBool("-version", false)) {
        std::cout << ToolUsageText(args, "quorvane-util utility", USAGE);
        return EXIT_SUCCESS;
    }
    try {
        SelectChainParams(args.SelectedChain());
    } catch (const std::exception& exception) {
        std::cerr << "Error: " << exception.what() << '\n';
        return EXIT_FAILURE;
    }
    return std::nullopt;
}

CommandResult Grind(const std::vector<std::string>& arguments)
{
    if (arguments.size() != 1) return Failure("Must specify block header to grind");
    CBlockHeader header;
    if (!DecodeBlockHeaderHex(header, arguments[0])) return Failure("Could not decode block header");

    SelectSha256Implementation();
    const auto nonce = GrindHeader(header, std::max(HardwareThreadCount(), 1));
    if (!nonce) return Failure("Could not satisfy difficulty target");
    header.nNonce = *nonce;
    DataStream stream;
    stream << header;
    return {BytesToHex(stream), EXIT_SUCCESS};
}

CommandResult RunGrind(const std::vector<std::string>& arguments)
{
    try {
        return Grind(arguments);
    } catch (const std::exception& exception) {
        return Failure(std::string{"error: "} + exception.what());
    } catch (...) {
        return Failure("unknown error");
    }
}

int RunUtility(int argc, char* argv[])
{
    try {
        if (const auto status = AppInitUtil(argc, argv)) return *status;
    } catch (...) {
        PrintExceptionContinue("AppInitUtil()");
        return EXIT_FAILURE;
    }

    const auto command = g_process_args.SelectedCommand();
    if (!command) {
        std::cerr << "Error: must specify a command\n";
        return EXIT_FAILURE;
    }
    // "grind" is the only command that the parser lets through.
    const CommandResult result{RunGrind(command->arguments)};
    if (!result.text.empty()) (result.status == EXIT_SUCCESS ? std::cout : std::cerr) << result.text << '\n';
    return result.status;
}

} // namespace

int main(int argc, char* argv[])
{
    PrepareProcessEnvironment();
    return ExitStatusAfterOutput(RunUtility(argc, argv));
}
