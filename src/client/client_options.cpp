/*
 * Gets the process ready for one client run. AppInitRPC registers the known options in the shared
 * g_process_args, parses the command line against them, adds the configuration file and then
 * selects the chain's base parameters. The order matters: each step reads what the one before has
 * stored, and the code that later runs the command takes its settings from the same
 * g_process_args. A returned number is the exit status and ends the run, while an empty optional
 * tells the caller to go on.
 */
#include "client/command_flow.h"

#include "common/args.h"
#include "common/base_params.h"
#include "common/config_file.h"
#include "common/tool_usage.h"
#include "util/format.h"

#include <cstdlib>
#include <exception>
#include <iostream>
#include <string>
#include <string_view>
#include <utility>

namespace {

constexpr std::string_view USAGE{
    "\nThe quorvane-cli utility provides a command line interface to interact with a Quorvane Core RPC "
    "server.\n\nIt can be used to query network information, manage wallets, create or broadcast "
    "transactions, and control the Quorvane Core server.\n\nUse the \"help\" command to list all commands. "
    "Use \"help <command>\" to show help for that command.\nThe -named option allows you to specify "
    "parameters using the key=value format, eliminating the need to pass unused positional parameters.\n\n"
    "Usage: quorvane-cli [options] <command> [params]\n"
    "or:    quorvane-cli [options] -named <command> [name=value]...\n"
    "or:    quorvane-cli [options] help\n"
    "or:    quorvane-cli [options] help <command>\n\n"};

// These options stand in for a command: RunCommand looks for them before it takes the first
// argument as a method name. Words that follow them stay positional, so "-generate 4 1000" leaves
// "4" and "1000" as the arguments.
void RegisterReports(ArgsManager& args)
{
    const auto report = [&args](std::string_view name, const char* help) {
        args.AddArg(name, help, ArgsManager::ANY_VALUE, OptionCategory::ClientCommands);
    };
    report("-generate",
           "Generate blocks, equivalent to RPC getnewaddress followed by RPC generatetoaddress. Optional "
           "positional integer arguments are number of blocks to generate (default: 1) and maximum "
           "iterations to try (default: 1000000), equivalent to RPC generatetoaddress nblocks and maxtries "
           "arguments. Example: quorvane-cli -generate 4 1000");
    report("-addrinfo",
           "Get the number of addresses known to the node, per network and total, after filtering for "
           "quality and recency. The total number of addresses known to the node may be higher.");
    // The warning about different states has two causes: the handler sends a batch of separate
    // calls, and AddWalletBalances may send further requests after that.
    report("-getinfo",
           "Get general information from the remote server. Note that unlike server-side RPC calls, the "
           "output of -getinfo is the result of multiple non-atomic requests. Some entries in the output may "
           "represent results from different states (e.g. wallet balance may be as of a different block from "
           "the chain state reported)");
    report("-netinfo",
           "Get network peer connection information from the remote server. An optional argument from 0 to 4 "
           "can be passed for different peers listings (default: 0). If a non-zero value is passed, an "
           "additional \"outonly\" (or \"o\") argument can be passed to see outbound peers only. Pass "
           "\"help\" (or \"h\") for detailed help documentation.");
}

// Builds the parameters of each chain just to read its port, so it works before SelectBaseParams
// has run. ChooseEndpoint starts from the same rpcPort, which keeps the help text and the real
// default together.
std::string RpcPortHelp()
{
    const auto port = [](ChainType type) { return CreateChainBaseParams(type)->rpcPort; };
    return tinyformat::formatString(
        "Connect to JSON-RPC on <port> (default: %u, testnet5: %u, signet: %u, regtest: %u)",
        port(ChainType::MAIN), port(ChainType::TESTNET5), port(ChainType::SIGNET), port(ChainType::REGTEST));
}

constexpr uint32_t ANY = ArgsManager::ANY_VALUE;
// The flags passed to an option replace the default ANY and are not added to it, so ANY has to be
// part of the combination.
constexpr uint32_t NO_NEGATION = ANY | ArgsManager::NO_NEGATION;

// Must run before ParseCommandLine. Most defaults named in these help texts are mere words: the
// working values stand where the options are read, such as 900 in DEFAULT_CLIENT_TIMEOUT or "auto"
// in ChooseColors, so a change has to be made in both places.
void RegisterClientOptions(ArgsManager& args)
{
    // Takes the help text by value because some texts are put together at run time, and moves it
    // on.
    const auto option = [&args](std::string_view name, std::string help, uint32_t flags = ANY) {
        args.AddArg(name, std::move(help), flags, OptionCategory::General);
    };
    args.RegisterHelpOptions();
    option("-version", "Print version and exit");
    option("-conf=<file>", tinyformat::formatString("Specify configuration file. Relative paths will be "
                                                    "prefixed by datadir location. (default: %s)",
                                                    DEFAULT_CONFIG_FILE_NAME));
    option("-datadir=<dir>", "Specify data directory", NO_NEGATION);
    RegisterReports(args);
    AddChainSelectionOptions(args);
    option("-color=<when>",
           "Color setting for CLI output (default: auto). Valid values: always, auto (add color codes when "
           "standard output is connected to a terminal and OS is not WIN32), never. Only applies to the "
           "output of -getinfo.",
           NO_NEGATION);
    option("-named", "Pass named instead of positional arguments (default: false)");
    // Counts for each HTTP exchange by itself, so a call that tries several addresses or is
    // repeated can take longer in all. Exchange treats a negative number like 0.
    option("-rpcclienttimeout=<n>",
           "Timeout in seconds during HTTP requests, or 0 for no timeout. (default: 900)");
    option("-rpcconnect=<ip>", "Send commands to node running on <ip> (default: 127.0.0.1)");
    option("-rpccookiefile=<loc>",
           "Location of the auth cookie. Relative paths will be prefixed by a net-specific datadir location. "
           "(default: data dir)");
    option("-rpcpassword=<pw>", "Password for JSON-RPC connections");
    option("-rpcport=<port>", RpcPortHelp(), ANY | ArgsManager::PER_NETWORK);
    option("-rpcuser=<user>", "Username for JSON-RPC connections");
    // Covers a server that cannot be reached as well as one that answers that it is still warming
    // up; CallRPCServer tries again after a pause of one second.
    option("-rpcwait", "Wait for RPC server to start");
    // Without -rpcwait this has no effect, because CallRPCServer then gives up at the first
    // failure.
    option("-rpcwaittimeout=<n>",
           "Timeout in seconds to wait for the RPC server to start, or 0 for no timeout. (default: 0)",
           NO_NEGATION);
    option("-rpcwallet=<walletname>",
           "Send RPC for non-default wallet on RPC server (needs to exactly match corresponding -wallet "
           "option passed to quorvaned). This changes the RPC endpoint used, e.g. "
           "http://127.0.0.1:7778/wallet/<walletname>");
    option("-stdin",
           "Read extra arguments from standard input, one per line until EOF/Ctrl-D (recommended for "
           "sensitive information such as passphrases). When combined with -stdinrpcpass, the first line "
           "from standard input is used for the RPC password.");
    option("-stdinrpcpass",
           "Read RPC password from standard input as a single line. When combined with -stdin, the first "
           "line from standard input is used for the RPC password. When combined with "
           "-stdinwalletpassphrase, -stdinrpcpass consumes the first line, and -stdinwalletpassphrase "
           "consumes the second.");
    option("-stdinwalletpassphrase",
           "Read wallet passphrase from standard input as a single line. When combined with -stdin, the "
           "first line from standard input is used for the wallet passphrase.");
}

// Returns the status so that a caller can report and leave in one statement; in AppInitRPC the
// number becomes a filled optional, which stops the run.
int Refuse(const std::string& message)
{
    std::cerr << message << '\n';
    return EXIT_FAILURE;
}

} // namespace

std::optional<int> AppInitRPC(int argc, const char* const argv[])
{
    ArgsManager& args = g_process_args;
    RegisterClientOptions(args);
    std::string error;
    if (!args.ParseCommandLine(argc, argv, error)) {
        return Refuse("Error parsing command line arguments: " + error);
    }
    // Handled before the data directory and the configuration file are looked at, so help still
    // appears when either of them is broken. A call with no words at all prints the same usage
    // text but ends in failure, while help and version end in success.
    if (argc < 2 || args.IsHelpRequested() || args.OptionBool("-version", false)) {
        std::cout << ToolUsageText(args, "RPC client", USAGE);
        return argc < 2 ? Refuse("Error: too few parameters") : EXIT_SUCCESS;
    }
    // Has to come before the configuration file is read, because a relative -conf path is resolved
    // against the data directory.
    if (!DataDirOptionIsValid(args)) {
        return Refuse("Error: Specified data directory \"" + args.OptionString("-datadir", "") +
                      "\" does not exist.");
    }
    if (!args.ReadConfigFiles(error, /*ignore_invalid_keys=*/true))
        return Refuse("Error reading configuration file: " + error);
    // Only after both the command line and the configuration file have been read is the chain
    // asked for. ChooseEndpoint later takes the default port from the parameters selected here, so
    // a failure must end the run.
    try {
        SelectBaseParams(args.SelectedChain());
    } catch (const std::exception& exception) {
        return Refuse(std::string{"Error: "} + exception.what());
    }
    return std::nullopt;
}
