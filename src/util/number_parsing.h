#pragma once

#include <charconv>
#include <cstdint>
#include <limits>
#include <optional>
#include <string_view>
#include <system_error>
#include <type_traits>

constexpr bool IsDecimalDigit(char c) { return c >= '0' && c <= '9'; }

// Without the blanks, tabs and line ends around it.
std::string_view TrimWhitespace(std::string_view text);

// Digits only, with a "-" for signed types: no "+", no blanks, no overflow.
template <typename Integer>
std::optional<Integer> ParseIntegral(std::string_view text)
{
    static_assert(std::is_integral_v<Integer>);
    Integer value;
    const char* end = text.data() + text.size();
    const auto [stop, error] = std::from_chars(text.data(), end, value);
    if (error != std::errc{} || stop != end) return std::nullopt;
    return value;
}

// As ParseIntegral, with one optional "+". `value` may be null and stays as it is on failure.
bool ParseDecimalI32(std::string_view text, int32_t* value);
bool ParseDecimalI64(std::string_view text, int64_t* value);
bool ParseDecimalU8(std::string_view text, uint8_t* value);
bool ParseDecimalU16(std::string_view text, uint16_t* value);
bool ParseDecimalU32(std::string_view text, uint32_t* value);
bool ParseDecimalU64(std::string_view text, uint64_t* value);

// Any text gives a number: the digits at its start, the nearest limit when they are too many, 0 without
// digits.
template <typename Integer>
Integer ParseLenientInteger(std::string_view text)
{
    static_assert(std::is_integral_v<Integer>);
    text = TrimWhitespace(text);
    if (text.starts_with('+')) {
        text.remove_prefix(1);
        if (text.starts_with('-')) return 0;
    }
    Integer value{0};
    const auto [stop, error] = std::from_chars(text.data(), text.data() + text.size(), value);
    if (error != std::errc::result_out_of_range) return value;
    return text.starts_with('-') ? std::numeric_limits<Integer>::min() : std::numeric_limits<Integer>::max();
}

// A JSON number times 10^decimals; false when that is no whole number or has more than 18 digits.
bool ParseScaledDecimal(std::string_view text, int decimals, int64_t* value);

// "5M": lower-case suffixes k, m, g, t count in powers of 1000, upper-case ones in powers of 1024. A number
// without a suffix is multiplied by `default_multiplier`.
std::optional<uint64_t> ParseSizeWithUnit(std::string_view text, uint64_t default_multiplier);
