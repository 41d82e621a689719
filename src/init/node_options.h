#pragma once

#include <array>
#include <string_view>

class ArgsManager;

// What -test takes, each with a description in parentheses.
inline constexpr std::array<std::string_view, 2> TEST_OPTION_DOCS{
    "addrman (use deterministic addrman)",
    "bip94 (enforce BIP94 consensus rules)",
};

// Registers all options of a node.
void SetupServerArgs(ArgsManager& args, bool can_listen_ipc = false);
