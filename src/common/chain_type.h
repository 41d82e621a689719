#pragma once

#include <optional>
#include <string>
#include <string_view>

// The four networks.
enum class ChainType { MAIN = 0, SIGNET = 1, REGTEST = 2, TESTNET5 = 3 };

// "main", "signet", "regtest" or "testnet5".
std::string ChainTypeName(ChainType type);

// Exact match only.
std::optional<ChainType> ChainTypeFromName(std::string_view name);
