#pragma once

#include "primitives/block.h"

#include <cstddef>
#include <cstdint>

// What standard scripts and transactions may amount to: nodes do not relay more, and wallets make nothing
// that is not relayed.

inline constexpr uint32_t MAX_STANDARD_TX_VERSION = 3;
// What a template has room for beside its header, its coinbase and a merged-mining proof of 50,000 bytes.
// What is heavier would wait for ever, in the place of others.
inline constexpr int64_t MAX_STANDARD_TX_WEIGHT = MAX_BLOCK_WEIGHT - 4 * (1 + 2'000 + 50'000);
// A longer input script must prove to be a P2QR spend.
inline constexpr size_t MAX_ORDINARY_SCRIPTSIG_SIZE = 1'650;
inline constexpr size_t MAX_DUST_OUTPUTS = 1;
inline constexpr int MAX_NULL_DATA_OUTPUTS = 1;
inline constexpr int MAX_BARE_MULTISIG_KEYS = 3;
inline constexpr unsigned MAX_P2SH_SIGOPS = 15;
inline constexpr size_t MAX_P2WSH_SCRIPT_SIZE = 3'600;
inline constexpr size_t MAX_P2WSH_STACK_ITEMS = 100;
