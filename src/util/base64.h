#pragma once

#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Base64 and lower-case Base32 of RFC 4648. The decoders take exactly one text for each byte string.

std::string Base64Encode(std::span<const unsigned char> bytes);
std::optional<std::vector<unsigned char>> Base64Decode(std::string_view text);

std::string Base32Encode(std::span<const unsigned char> bytes, bool padding = true);
std::string Base32Encode(std::string_view text, bool padding = true);
// Letters of both cases; the length must be a multiple of 8.
std::optional<std::vector<unsigned char>> Base32Decode(std::string_view text);
