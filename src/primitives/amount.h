#pragma once

#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// An amount in quarks.
using CAmount = int64_t;

inline constexpr CAmount COIN = 100'000'000;
inline constexpr const char* COIN_NAME = "ZEMT";
inline constexpr const char* QUARK_NAME = "quark";
inline constexpr CAmount MAX_MONEY_AMOUNT = 231'000'000 * COIN;

constexpr bool MoneyRange(CAmount amount) { return amount >= 0 && amount <= MAX_MONEY_AMOUNT; }

// Stops at the greatest number of either sign, so that the sum can always be negated.
CAmount AddSaturating(CAmount a, CAmount b);

// Reads an amount in whole coins with up to eight decimals, such as "1.5", "5." or ".5".
std::optional<CAmount> ParseCoinAmount(std::string_view text);
// In whole coins with at least two decimals.
std::string FormatCoinAmount(CAmount amount);
