// quorvane-tx: makes, edits and signs a transaction without a node.

#include "codec/json_encoding.h"
#include "common/args.h"
#include "common/tool_usage.h"
#include "kernel/chain_selection.h"
#include "primitives/transaction.h"
#include "system/exception_report.h"
#include "system/process.h"
#include "system/terminal.h"
#include "tools/transaction_editor.h"
#include "util/uint256.h"
#include "json/univalue.h"

#include <cstdlib>
#include <exception>
#include <iostream>
#include <optional>
#include <span>
#include <stdexcept>
#include <string>
#include <string_view>

namespace {

constexpr std::string_view USAGE{
    "\nThe quorvane-tx tool is used for creating and modifying quorvane transactions.\n\n"
    "quorvane-tx can be used with \"<hex-tx> [commands]\" to update a hex-encoded quorvane transaction, or "
    "with \"-create [commands]\" to create a hex-encoded quorvane transaction.\n\n"
    "Usage: quorvane-tx [options] <hex-tx> [commands]\n"
    "or:    quorvane-tx [options] -create [commands]\n\n"};

// The exit status when there is nothing left to do.
std::optional<int> AppInitRawTx(int argc, const char* const argv[])
{
    ArgsManager& args = g_process_args;
    RegisterEditorOptions(args);
    std::string error;
    if (!args.ParseCommandLine(argc, argv, error)) {
        std::cerr << "Error parsing command line arguments: " << error << '\n';
        return EXIT_FAILURE;
    }
    try {
        SelectChainParams(args.SelectedChain());
    } catch (const std::exception& exception) {
        std::cerr << "Error: " << exception.what() << '\n';
        return EXIT_FAILURE;
    }
    if (argc > 1 && !args.IsHelpRequested() && !args.OptionBool("-version", false)) return std::nullopt;

    std::cout << ToolUsageText(args, "quorvane-tx utility", USAGE);
    if (argc > 1) return EXIT_SUCCESS;
    std::cerr << "Error: too few parameters\n";
    return EXIT_FAILURE;
}

std::string ResultText(const CTransaction& tx)
{
    if (g_process_args.OptionBool("-json", false)) {
        UniValue object{UniValue::Object()};
        TxToUniv(tx, uint256{}, object);
        return object.Write(4);
    }
    if (g_process_args.OptionBool("-txid", false)) return tx.GetHash().GetHex();
    return TransactionToHex(tx);
}

// The words after the program's name and its options.
std::span<const char* const> ArgumentsAfterOptions(int argc, const char* const argv[])
{
    std::span words{argv + 1, argv + argc};
    const auto is_option = [](std::string_view word) {
        return word.size() > 1 && (word.starts_with('-') || word.starts_with('/'));
    };
    while (!words.empty() && is_option(words.front())) words = words.subspan(1);
    return words;
}

int CommandLineRawTx(int argc, const char* const argv[])
{
    try {
        std::span words{ArgumentsAfterOptions(argc, argv)};
        CMutableTransaction tx;
        if (!g_process_args.OptionBool("-create", false)) {
            if (words.empty()) throw std::runtime_error{"too few parameters"};
            tx = ReadEditedTransaction(words.front());
            words = words.subspan(1);
        }
        RunEditCommands(tx, words);
        std::cout << ResultText(CTransaction{tx}) << '\n';
        return EXIT_SUCCESS;
    } catch (const std::exception& exception) {
        std::cerr << "error: " << exception.what() << '\n';
        return EXIT_FAILURE;
    }
}

int RunEditor(int argc, char* argv[])
{
    const char* stage = "AppInitRawTx()";
    try {
        if (const auto status = AppInitRawTx(argc, argv)) return *status;
        stage = "CommandLineRawTx()";
        return CommandLineRawTx(argc, argv);
    } catch (...) {
        PrintExceptionContinue(stage);
    }
    return EXIT_FAILURE;
}

} // namespace

int main(int argc, char* argv[])
{
    PrepareProcessEnvironment();
    return ExitStatusAfterOutput(RunEditor(argc, argv));
}
