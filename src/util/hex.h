#pragma once

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Lower-case digits, two a byte.
std::string BytesToHex(std::span<const unsigned char> bytes);

// 0 to 15, or -1 for a character that is no hexadecimal digit.
int8_t HexDigitValue(char digit);

// True for whole bytes and nothing else; false for an empty text.
bool IsHexString(std::string_view text);

// Whitespace may stand between bytes. No value for a text that is not hexadecimal.
template <typename Byte = unsigned char>
std::optional<std::vector<Byte>> TryParseHexBytes(std::string_view text);

// As TryParseHexBytes, with no bytes for a text that is not hexadecimal.
std::vector<unsigned char> ParseHexBytes(std::string_view text);
