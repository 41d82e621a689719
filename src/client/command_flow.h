// From the words after the client's name to what it prints.
#pragma once

#include "json/univalue.h"

#include <optional>
#include <string>

// Registers the options, reads them and the configuration, and selects the network. Gives the exit status
// when there is nothing left to do.
std::optional<int> AppInitRPC(int argc, const char* const argv[]);

// Runs the command and gives the exit status.
int CommandLineRPC(int argc, const char* const argv[]);

// The wallet that -rpcwallet names, which may have the empty name.
std::optional<std::string> WalletNameOption();

struct CommandOutcome {
    std::string text;
    int exit_status{0};
};
// What a JSON-RPC error comes to.
CommandOutcome FormatReplyError(const UniValue& error);
