/*
 * Converts between bytes and Base64 or Base32 text through one pair of bit-regrouping routines,
 * which take the alphabet and the number of bits in a character as parameters. Encoding collects
 * bytes in an accumulator and cuts characters off its top; decoding does the reverse with a
 * reverse lookup table built at compile time. The public decoders first check the length and strip
 * the padding, then leave it to DecodeBits to refuse foreign characters and impossible lengths.
 */
#include "util/base64.h"

#include <array>
#include <cstdint>

namespace {

constexpr std::string_view BASE64_ALPHABET{
    "ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789+/"};
constexpr std::string_view BASE32_ALPHABET{"abcdefghijklmnopqrstuvwxyz234567"};

using DigitTable = std::array<int8_t, 256>;

constexpr DigitTable MakeDigitTable(std::string_view alphabet, bool any_case)
{
    DigitTable table{};
    // -1 marks characters outside the alphabet, since 0 is a valid digit value.
    table.fill(-1);
    for (std::size_t value = 0; value < alphabet.size(); ++value) {
        const char digit = alphabet[value];
        table[digit] = value;
        if (any_case && digit >= 'a' && digit <= 'z') table[digit - 'a' + 'A'] = value;
    }
    return table;
}

constexpr DigitTable BASE64_VALUES{MakeDigitTable(BASE64_ALPHABET, /*any_case=*/false)};
constexpr DigitTable BASE32_VALUES{MakeDigitTable(BASE32_ALPHABET, /*any_case=*/true)};

// One character for each `bits` bits, the highest first. With padding, whole groups of `group` characters.
std::string EncodeBits(std::span<const unsigned char> bytes, std::string_view alphabet, int bits,
                       std::size_t group, bool padding)
{
    // The smallest whole number of bytes that fills whole characters: 3 for Base64 and 5 for
    // Base32.
    const std::size_t bytes_a_group = group * bits / 8;
    std::string text;
    text.reserve((bytes.size() + bytes_a_group - 1) / bytes_a_group * group);
    const unsigned mask = (1u << bits) - 1;
    unsigned pending = 0;
    int count = 0;
    for (const unsigned char byte : bytes) {
        // Old bits fall off the top of the accumulator unnoticed; only the lowest `count` bits are
        // still waiting, and the mask hides the rest.
        pending = pending << 8 | byte;
        for (count += 8; count >= bits;) {
            count -= bits;
            text.push_back(alphabet[pending >> count & mask]);
        }
    }
    // Fills the last character with zero bits on the right. The single byte 0xFF gives 63, then
    // its two left-over bits become 110000, which is 48: "/w==".
    if (count > 0) text.push_back(alphabet[pending << (bits - count) & mask]);
    while (padding && text.size() % group != 0) text.push_back('=');
    return text;
}

std::optional<std::vector<unsigned char>> DecodeBits(std::string_view text, const DigitTable& values,
                                                     int bits)
{
    std::vector<unsigned char> bytes;
    bytes.reserve(text.size() * bits / 8);
    unsigned pending = 0;
    int count = 0;
    for (const char digit : text) {
        // The cast keeps bytes above 127 from becoming negative indexes.
        const int8_t value = values[static_cast<unsigned char>(digit)];
        if (value < 0) return std::nullopt;
        pending = pending << bits | static_cast<unsigned>(value);
        count += bits;
        // One test is enough, because a character brings fewer than 8 bits and so completes at
        // most one byte.
        if (count >= 8) {
            count -= 8;
            bytes.push_back(static_cast<unsigned char>(pending >> count));
        }
    }
    // Left-over bits would give one byte string several texts.
    if (count >= bits || (pending & ((1u << count) - 1)) != 0) return std::nullopt;
    return bytes;
}

void DropSuffix(std::string_view& text, std::string_view suffix)
{
    if (text.ends_with(suffix)) text.remove_suffix(suffix.size());
}

} // namespace

std::string Base64Encode(std::span<const unsigned char> bytes)
{
    return EncodeBits(bytes, BASE64_ALPHABET, 6, 4, /*padding=*/true);
}

std::optional<std::vector<unsigned char>> Base64Decode(std::string_view text)
{
    if (text.size() % 4 != 0) return std::nullopt;
    // At most two signs are removed. A third stays in the text and is refused as a character
    // outside the alphabet.
    DropSuffix(text, "=");
    DropSuffix(text, "=");
    return DecodeBits(text, BASE64_VALUES, 6);
}

std::string Base32Encode(std::span<const unsigned char> bytes, bool padding)
{
    return EncodeBits(bytes, BASE32_ALPHABET, 5, 8, padding);
}

std::string Base32Encode(std::string_view text, bool padding)
{
    return Base32Encode(std::span{reinterpret_cast<const unsigned char*>(text.data()), text.size()}, padding);
}

std::optional<std::vector<unsigned char>> Base32Decode(std::string_view text)
{
    if (text.size() % 8 != 0) return std::nullopt;
    // Valid padding has 1, 3, 4 or 6 characters.
    for (const char* part : {"=", "==", "=", "=="}) DropSuffix(text, part);
    return DecodeBits(text, BASE32_VALUES, 5);
}
