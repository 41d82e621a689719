// Makes the parameters of a JSON-RPC request from the words of a command line.
#pragma once

#include "json/univalue.h"

#include <string>
#include <string_view>
#include <vector>

// All throw std::runtime_error for a word that should be JSON and is not.

UniValue ParseJsonArgument(std::string_view text);

// By position: gives an array.
UniValue ConvertRPCArgs(std::string_view method, const std::vector<std::string>& args);
// Each "name=value" becomes a member; words without a name are gathered, in their order, in "args".
UniValue ConvertNamedRPCArgs(std::string_view method, const std::vector<std::string>& args);
