// The kinds of address that users and options can ask for.
#pragma once

#include "address/destination.h"
#include "keys/public_key.h"

#include <optional>
#include <string_view>
#include <vector>

enum class OutputType {
    LEGACY = 0,
    P2SH_SEGWIT = 1,
    BECH32 = 2,
    BECH32M = 3,
    P2QR = 4,
    UNKNOWN = 5,
};

// "unknown" is written but not read.
std::optional<OutputType> OutputTypeFromString(std::string_view name);
std::string_view OutputTypeToString(OutputType type);
std::optional<OutputType> OutputTypeForDestination(const TxDestination& destination);

std::vector<TxDestination> AllDestinationsForPubKey(const CPubKey& key);
// For the first three types alone. Keys that are not compressed always give their key hash.
TxDestination DestinationForPubKey(const CPubKey& key, OutputType type);
