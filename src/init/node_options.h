#pragma once

#include <array>
#include <cstdint>
#include <string_view>

class ArgsManager;

// What -test takes, each with a description in parentheses.
inline constexpr std::array<std::string_view, 2> TEST_OPTION_DOCS{
    "addrman (use deterministic addrman)",
    "bip94 (enforce BIP94 consensus rules)",
};

// Registers all options of a node. None of our programs can listen for other processes at a Unix socket.
void SetupServerArgs(ArgsManager& args, bool can_listen_ipc = false);

// Where connections from Tor arrive: the next port that the RPC server leaves free.
uint16_t DefaultOnionPort(uint16_t listen_port, uint16_t rpc_port);
