#pragma once

#include <string>
#include <string_view>

class ArgsManager;

// What a command-line tool prints when asked for help or its version: a line with its version, then the
// licence if -version is set, else its usage and the list of its options. `title` is what the tool calls
// itself.
std::string ToolUsageText(const ArgsManager& args, std::string_view title, std::string_view usage);
