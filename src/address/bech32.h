// Texts with a checksum that finds typing errors: bech32 (BIP173) and bech32m (BIP350).
#pragma once

#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

enum class Encoding {
    NONE = 0,
    BECH32 = 1,
    BECH32M = 2,
};

// The longest text in which the checksum finds every error of up to four characters.
inline constexpr size_t BECH32_MAX_LENGTH = 90;

struct Bech32DecodeResult {
    Encoding encoding{Encoding::NONE};
    // In lower case.
    std::string hrp;
    // Five bits each, without the checksum.
    std::vector<unsigned char> data;
};

// The human-readable part must be in lower case.
std::string Bech32Encode(Encoding encoding, std::string_view hrp, std::span<const unsigned char> data);

// Encoding::NONE for any fault; Bech32LocateErrors tells which.
Bech32DecodeResult Bech32Decode(std::string_view text, size_t max_length = BECH32_MAX_LENGTH);

// What is wrong with a text, and at which positions if that can be told. Both are empty for a valid text.
std::pair<std::string, std::vector<int>> Bech32LocateErrors(std::string_view text,
                                                            size_t max_length = BECH32_MAX_LENGTH);

// Cuts a row of values of one bit width into another and appends the result. Without padding, left-over bits
// must be zero and fewer than one input value holds.
bool RegroupBits(int input_width, int output_width, bool pad, std::span<const unsigned char> input,
                 std::vector<unsigned char>& output);
