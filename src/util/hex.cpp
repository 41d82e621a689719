/*
 * Converts between bytes and hexadecimal text through two tables built by the compiler, one from a
 * byte to its two digits and one from a character to its value. Checking and parsing share the
 * second table, but only the parser accepts whitespace.
 */
#include "util/hex.h"

#include "util/checks.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <cstring>

namespace {

constexpr std::string_view DIGITS{"0123456789abcdef"};

constexpr auto BYTE_PAIRS = [] {
    std::array<std::array<char, 2>, 256> pairs{};
    for (int byte = 0; byte < 256; ++byte) pairs[byte] = {DIGITS[byte >> 4], DIGITS[byte & 15]};
    return pairs;
}();

constexpr auto DIGIT_VALUES = [] {
    std::array<int8_t, 256> values{};
    values.fill(-1);
    for (int value = 0; value < 16; ++value) {
        values[DIGITS[value]] = value;
        // Upper-case letters are accepted when reading, though writing yields lower case.
        if (value >= 10) values[DIGITS[value] - 'a' + 'A'] = value;
    }
    return values;
}();

constexpr bool IsWhitespace(char c) { return c == ' ' || (c >= '\t' && c <= '\r'); }

} // namespace

std::string BytesToHex(std::span<const unsigned char> bytes)
{
    std::string text(bytes.size() * 2, '\0');
    char* position = text.data();
    for (const unsigned char byte : bytes) {
        std::memcpy(position, BYTE_PAIRS[byte].data(), 2);
        position += 2;
    }
    FATAL_CHECK(position == text.data() + text.size());
    return text;
}

// Where char is signed, the cast keeps characters above 127 from becoming negative indexes.
int8_t HexDigitValue(char digit) { return DIGIT_VALUES[static_cast<unsigned char>(digit)]; }

bool IsHexString(std::string_view text)
{
    return !text.empty() && text.size() % 2 == 0 &&
           std::all_of(text.begin(), text.end(), [](char c) { return HexDigitValue(c) >= 0; });
}

template <typename Byte>
std::optional<std::vector<Byte>> TryParseHexBytes(std::string_view text)
{
    // Room for the most bytes the text can hold. Whitespace leaves some unused: "12  34" has 6
    // characters and room for 3 bytes but fills 2, and the rest is cut off at the end.
    std::vector<Byte> bytes(text.size() / 2);
    auto next = bytes.begin();
    for (auto position = text.begin(); position != text.end();) {
        if (IsWhitespace(*position)) {
            ++position;
            continue;
        }
        const int8_t high = HexDigitValue(*position++);
        if (position == text.end()) return std::nullopt;
        // Whitespace is not skipped here, so "1 2" is refused.
        const int8_t low = HexDigitValue(*position++);
        if (high < 0 || low < 0) return std::nullopt;
        *next++ = static_cast<Byte>(high << 4 | low);
    }
    bytes.erase(next, bytes.end());
    return bytes;
}
// The template is defined in this source file, so other files can link only to the types
// instantiated here.
template std::optional<std::vector<unsigned char>> TryParseHexBytes(std::string_view);
template std::optional<std::vector<std::byte>> TryParseHexBytes(std::string_view);

std::vector<unsigned char> ParseHexBytes(std::string_view text)
{
    return TryParseHexBytes(text).value_or(std::vector<unsigned char>{});
}
