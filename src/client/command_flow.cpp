/*
 * Turns the words after the options into one command, runs it and prints what comes back.
 * RunCommand completes the arguments from standard input, picks the request handler that fits the
 * options and passes it to Call, which sends the request and has either the result or the error
 * formatted. Each path ends in a CommandOutcome, and CommandLineRPC derives the output stream and
 * the exit status from it, also when an exception was thrown. Settings come from g_process_args,
 * so AppInitRPC must have gone through first.
 */
#include "client/command_flow.h"

#include "client/getinfo.h"
#include "client/http_call.h"
#include "client/netinfo.h"
#include "client/netinfo_help.h"
#include "client/request_handlers.h"
#include "common/args.h"
#include "rpc/protocol/error_codes.h"
#include "system/terminal.h"

#include <cstdlib>
#include <exception>
#include <iostream>
#include <memory>
#include <stdexcept>
#include <string_view>
#include <utility>
#include <vector>

namespace {

std::vector<std::string> ArgumentsAfterOptions(int argc, const char* const argv[])
{
    // Starts behind the program name and stops at the first word that is no option; later words
    // are kept even with a dash. For example, "-named getblockhash -5" gives "getblockhash" and
    // "-5". An empty word counts as an argument, since its first character is the terminating
    // zero.
    int first = 1;
    while (first < argc && (argv[first][0] == '-' || argv[first][0] == '/')) ++first;
    return {argv + first, argv + argc};
}

// A line that must not show on the screen.
std::string ReadSecretLine(const char* prompt, const char* option)
{
    // Lives until the function returns, so echo is off while the line is read and comes back even
    // when the read throws.
    const NoEchoGuard no_echo;
    const bool terminal = IsStdinTerminal();
    if (terminal) std::cerr << prompt << std::flush;
    std::string line;
    // An empty line is accepted as the secret; only input that ends before any character or line
    // break fails.
    if (!std::getline(std::cin, line)) {
        throw std::runtime_error{std::string{option} + " specified but failed to read from standard input"};
    }
    // With echo off, the user's Enter does not move the cursor either.
    if (terminal) std::cout << '\n';
    return line;
}

// The password first, then the passphrase, then one argument a line.
void ReadStandardInput(std::vector<std::string>& args)
{
    ArgsManager& options = g_process_args;
    if (options.OptionBool("-stdinrpcpass", false)) {
        // Stored as the option itself, so FindCredentials finds it like a password from the
        // command line. An empty line makes it fall back to the cookie.
        options.ForceOption("-rpcpassword", ReadSecretLine("RPC password> ", "-stdinrpcpass"));
    }
    if (options.OptionBool("-stdinwalletpassphrase", false)) {
        // The method name must already stand on the command line, because the lines of -stdin are
        // read only afterwards. The prefix test also lets walletpassphrasechange through.
        if (args.empty() || !args.front().starts_with("walletpassphrase")) {
            throw std::runtime_error{
                "-stdinwalletpassphrase is only applicable for walletpassphrase(change)"};
        }
        // The passphrase becomes the first parameter: "walletpassphrase 60" turns into the method,
        // the passphrase and "60".
        args.insert(args.begin() + 1, ReadSecretLine("Wallet passphrase> ", "-stdinwalletpassphrase"));
    }
    if (options.OptionBool("-stdin", false)) {
        std::string line;
        while (std::getline(std::cin, line)) args.push_back(line);
        if (IsStdinTerminal()) std::cout << '\n';
    }
}

CommandOutcome FormatResult(UniValue result)
{
    if (g_process_args.OptionBool("-getinfo", false)) {
        // Without a named wallet the report lists the balances of all loaded ones, which takes
        // further calls to the server.
        if (!WalletNameOption()) AddWalletBalances(result);
        return {FormatGetinfoReport(result)};
    }
    if (result.IsNull()) return {};
    // A text result is printed bare, without JSON quotes; other values are written as indented
    // JSON.
    return {result.IsString() ? result.get_str() : result.Write(2)};
}

CommandOutcome Call(BaseRequestHandler& handler, const std::string& method,
                    const std::vector<std::string>& args)
{
    const UniValue reply{CallRPCServer(handler, method, args, WalletNameOption())};
    const UniValue& error = reply["error"];
    return error.IsNull() ? FormatResult(reply["result"]) : FormatReplyError(error);
}

CommandOutcome Generate(std::vector<std::string> args)
{
    DefaultRequestHandler address_handler;
    const UniValue reply{CallRPCServer(address_handler, "getnewaddress", {}, WalletNameOption())};
    // Without an address no blocks are requested; the user sees the error of the first call.
    if (!reply["error"].IsNull()) return FormatReplyError(reply["error"]);
    PrepareGenerateArgs(reply["result"].get_str(), args);
    GenerateToAddressRequestHandler handler;
    return Call(handler, "", args);
}

CommandOutcome RunCommand(std::vector<std::string> args)
{
    const ArgsManager& options = g_process_args;
    ReadStandardInput(args);
    // Runs before the chain of tests below, which would otherwise just take the first report that
    // matches.
    options.CheckSingleClientCommand();
    if (options.IsOptionSet("-getinfo")) {
        GetinfoRequestHandler handler;
        return Call(handler, "", args);
    }
    if (options.OptionBool("-netinfo", false)) {
        if (!args.empty() && (args[0] == "h" || args[0] == "help")) return {NETINFO_HELP};
        NetinfoRequestHandler handler;
        return Call(handler, "", args);
    }
    if (options.OptionBool("-generate", false)) return Generate(std::move(args));
    if (options.OptionBool("-addrinfo", false)) {
        AddrinfoRequestHandler handler;
        return Call(handler, "", args);
    }
    if (args.empty()) throw std::runtime_error{"too few parameters (need at least command)"};
    // A copy, because the erase that follows shifts the next argument into the front position.
    const std::string method{args.front()};
    args.erase(args.begin());
    DefaultRequestHandler handler;
    return Call(handler, method, args);
}

} // namespace

std::optional<std::string> WalletNameOption()
{
    // Negated and absent both give no value, which leads to the path "/". An empty name is a value
    // of its own and leads to "/wallet/".
    if (g_process_args.IsOptionNegated("-rpcwallet")) return std::nullopt;
    return g_process_args.OptionString("-rpcwallet");
}

CommandOutcome FormatReplyError(const UniValue& error)
{
    if (!error.IsObject()) return {"error: " + error.Write(), EXIT_FAILURE};
    std::string text;
    const UniValue& code = error["code"];
    if (!code.IsNull()) text = "error code: " + code.Write() + "\n";
    if (error["message"].IsString()) text += "error message:\n" + error["message"].get_str();
    if (code == UniValue{static_cast<int>(RPC_WALLET_NOT_SPECIFIED)}) {
        text += " Or for the CLI, specify the \"-rpcwallet=<walletname>\" option before the command (run "
                "\"quorvane-cli -h\" for help or \"quorvane-cli listwallets\" to see which wallets are "
                "currently loaded).";
    }
    // The system passes on the last eight bits alone.
    const int64_t status = std::abs(int64_t{code.get_int<int>()});
    return {std::move(text), status % 256 == 0 ? EXIT_FAILURE : static_cast<int>(status)};
}

int CommandLineRPC(int argc, const char* const argv[])
{
    CommandOutcome outcome;
    try {
        outcome = RunCommand(ArgumentsAfterOptions(argc, argv));
    } catch (const std::exception& exception) {
        outcome = {std::string{"error: "} + exception.what(), EXIT_FAILURE};
    }
    // A command without output prints nothing at all, not even an empty line.
    if (!outcome.text.empty()) {
        (outcome.exit_status == EXIT_SUCCESS ? std::cout : std::cerr) << outcome.text << '\n';
    }
    return outcome.exit_status;
}
