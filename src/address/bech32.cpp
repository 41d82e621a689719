/*
 * Writes and reads bech32 and bech32m texts, finds up to two wrong characters in a damaged one,
 * and regroups bits between value widths. Encoding and decoding share one path: the prefix is
 * expanded in front of the symbols, and the checksum remainder of the whole must equal the
 * constant of the encoding. Bech32LocateErrors repeats the checks of Bech32Decode in the same
 * order, so it reports the fault that made decoding fail. For a wrong checksum it turns the
 * remainder into syndromes and solves for error positions with logarithm tables built at compile
 * time.
 */
#include "address/bech32.h"

#include "util/checks.h"
#include "util/text.h"

#include <algorithm>
#include <array>
#include <cstdint>
#include <optional>

namespace {

constexpr std::string_view CHARACTERS{"qpzry9x8gf2tvdw0s3jn54khce6mua7l"};
constexpr size_t CHECKSUM_LENGTH = 6;
constexpr char SEPARATOR = '1';

// Upper and lower case letters share a value, and -1 marks characters without one. There are only
// 128 entries, so characters must be checked before the lookup.
constexpr std::array<int8_t, 128> SYMBOLS = [] {
    std::array<int8_t, 128> symbols{};
    symbols.fill(-1);
    for (size_t value = 0; value < CHARACTERS.size(); ++value) {
        const char character = CHARACTERS[value];
        symbols[character] = static_cast<int8_t>(value);
        if (character >= 'a') symbols[character - 'a' + 'A'] = static_cast<int8_t>(value);
    }
    return symbols;
}();

// The two constants differ, so a remainder can match at most one encoding and thereby tells which
// one the text uses.
uint32_t ChecksumConstant(Encoding encoding) { return encoding == Encoding::BECH32 ? 1 : 0x2bc830a3; }

// The field of 1024 elements in which the code's errors are found: a pair (a, b) of 5-bit values means
// a * e + b with e^2 = 9 * e + 23, and every element but zero is a power of e.
struct LocatorField {
    std::array<int16_t, 1023> power{};
    std::array<int16_t, 1024> logarithm{};
};

// Multiplies without carries, then clears bits 8 to 5 with the polynomial x^5 + x^3 + 1. For
// example, 2 * 16 gives 0b100000, which is reduced to 0b01001 = 9.
constexpr int MultiplyIn32(int left, int right)
{
    int product = 0;
    for (int bit = 0; bit < 5; ++bit)
        if (right >> bit & 1) product ^= left << bit;
    for (int bit = 8; bit >= 5; --bit)
        if (product >> bit & 1) product ^= 0b101001 << (bit - 5);
    return product;
}

constexpr LocatorField FIELD = [] {
    LocatorField field;
    // Zero is no power of e, so -1 marks it, and users must test for that before calculating with
    // a logarithm.
    field.logarithm[0] = -1;
    int element = 1;
    for (int exponent = 0; exponent < 1023; ++exponent) {
        field.power[exponent] = static_cast<int16_t>(element);
        field.logarithm[element] = static_cast<int16_t>(exponent);
        const int high = element >> 5;
        const int low = element & 31;
        // One multiplication by e: (a * e + b) * e = (9 * a + b) * e + 23 * a, where addition is
        // XOR. From 1 this goes to 32, which is e itself, and then to 9 * 32 + 23 = 311.
        element = (MultiplyIn32(9, high) ^ low) << 5 | MultiplyIn32(23, high);
    }
    return field;
}();

// What each bit of a residue adds to the three syndromes, which take ten bits each.
constexpr std::array<uint32_t, 25> SYNDROMES = [] {
    std::array<uint32_t, 25> syndromes{};
    for (int k = 1; k <= 5; ++k) {
        for (int shift = 0; shift < 5; ++shift) {
            const int logarithm = FIELD.logarithm[1 << shift];
            const auto term = [&](int factor) {
                return static_cast<uint32_t>(FIELD.power[(factor * k + logarithm) % 1023]);
            };
            // The symbol k places from the end of the residue is weighted with e^(997 * k), e^(998
            // * k) and e^(999 * k), the lowest ten bits taking the first. The last symbol, k = 0,
            // has weight 1 in all three and is handled in FindErrorPowers.
            syndromes[5 * (k - 1) + shift] = term(999) << 20 | term(998) << 10 | term(997);
        }
    }
    return syndromes;
}();
static_assert(SYNDROMES[0] == 0x3d0195bd);

// The remainder is six 5-bit symbols in 30 bits. Each step shifts one symbol in and folds the five
// bits pushed out at the top back in through the generator. Starting from 1 instead of 0 makes
// leading zero symbols count.
uint32_t Bech32Polymod(std::span<const unsigned char> symbols)
{
    constexpr std::array<uint32_t, 5> GENERATOR{0x3b6a57b2, 0x26508e6d, 0x1ea119fa, 0x3d4233dd, 0x2a1462b3};
    uint32_t remainder = 1;
    for (const unsigned char symbol : symbols) {
        const uint32_t top = remainder >> 25;
        remainder = (remainder & 0x1ffffff) << 5 ^ symbol;
        for (size_t bit = 0; bit < GENERATOR.size(); ++bit)
            if (top >> bit & 1) remainder ^= GENERATOR[bit];
    }
    return remainder;
}

// The prefix enters as the high bits of its characters, a zero, and then their low five bits: "bc"
// becomes 3 3 0 2 3. Upper case would give other high bits, so the prefix must already be in lower
// case.
std::vector<unsigned char> Bech32ChecksumInput(std::string_view hrp, std::span<const unsigned char> symbols)
{
    std::vector<unsigned char> input;
    input.reserve(2 * hrp.size() + 1 + symbols.size() + CHECKSUM_LENGTH);
    for (const char character : hrp) input.push_back(static_cast<unsigned char>(character) >> 5);
    input.push_back(0);
    for (const char character : hrp) input.push_back(character & 31);
    input.insert(input.end(), symbols.begin(), symbols.end());
    return input;
}

// The positions of characters that are not printable or not in the case that came first.
std::vector<int> Bech32ValidateCharacters(std::string_view text)
{
    std::vector<int> faults;
    bool has_lower = false;
    bool has_upper = false;
    for (size_t position = 0; position < text.size(); ++position) {
        const unsigned char character = text[position];
        const bool is_lower = character >= 'a' && character <= 'z';
        const bool is_upper = character >= 'A' && character <= 'Z';
        if ((is_lower && has_upper) || (is_upper && has_lower) || character < 33 || character > 126) {
            // A faulty character does not set the case flags, so the first letter's case stays the
            // measure: "bC1q" reports position 1 only.
            faults.push_back(static_cast<int>(position));
        } else {
            has_lower |= is_lower;
            has_upper |= is_upper;
        }
    }
    return faults;
}

bool IsValidSeparator(size_t position, size_t length)
{
    // Demands a prefix of at least one character and at least the six checksum characters after
    // the separator. With the separator at 2, a length of 9 is the shortest that passes.
    return position != 0 && position + CHECKSUM_LENGTH < length;
}

// The symbols of the characters, up to the first that has none.
std::vector<unsigned char> ReadSymbols(std::string_view characters)
{
    std::vector<unsigned char> symbols;
    symbols.reserve(characters.size());
    for (const char character : characters) {
        // Both callers have run Bech32ValidateCharacters first, which refuses everything above
        // 126, so the index stays inside the table.
        const int symbol = SYMBOLS[static_cast<unsigned char>(character)];
        // Stopping here lets the caller see the fault from the shorter result, whose size is the
        // offset of the bad character.
        if (symbol < 0) break;
        symbols.push_back(static_cast<unsigned char>(symbol));
    }
    return symbols;
}

// The exponent must not be negative, since the remainder would then be negative too.
int Power(int exponent) { return FIELD.power[exponent % 1023]; }

// syndrome * e^power, where the syndrome is given by its logarithm.
int TimesPower(int logarithm, int power) { return logarithm < 0 ? 0 : Power(logarithm + power); }

// Which symbols, counted from the last one, must differ for the residue to vanish: one or two of them, or
// none if there is no such answer.
std::vector<int> FindErrorPowers(uint32_t residue, int symbol_count)
{
    // Copies the last symbol into all three ten-bit fields, so 3 becomes 0x300c03.
    uint32_t syndrome = (residue & 31) * 0x100401;
    for (size_t bit = 0; bit < SYNDROMES.size(); ++bit)
        if (residue >> (5 + bit) & 1) syndrome ^= SYNDROMES[bit];
    // An error of value v at power p adds v * e^(997 * p) to s0, v * e^(998 * p) to s1 and v *
    // e^(999 * p) to s2.
    const int s0 = syndrome & 0x3ff;
    const int s1 = syndrome >> 10 & 0x3ff;
    const int s2 = syndrome >> 20;
    const int l0 = FIELD.logarithm[s0];
    const int l1 = FIELD.logarithm[s1];
    const int l2 = FIELD.logarithm[s2];

    // An error's value must be a 5-bit symbol: its logarithm is a multiple of 33.
    if (l0 >= 0 && l1 >= 0 && l2 >= 0 && (2 * l1 - l2 - l0 + 2046) % 1023 == 0) {
        // With a single error, s1 / s0 and s2 / s1 are both e^p, which the condition above tests,
        // so the difference of logarithms is the position. The value's logarithm is l0 - 997 * p,
        // and -997 equals 26 modulo 1023.
        const int power = (l1 - l0 + 1023) % 1023;
        if (power < symbol_count && (l0 + 26 * power) % 33 == 0) return {power};
        return {};
    }
    // For two errors, each position is tried as the first. Adding e^first times the next lower
    // syndrome cancels that error, so a and b depend on the second one alone and their quotient is
    // e^second.
    for (int first = 0; first < symbol_count; ++first) {
        const int a = s2 ^ TimesPower(l1, first);
        const int b = s1 ^ TimesPower(l0, first);
        if (a == 0 || b == 0) continue;
        const int second = (FIELD.logarithm[a] - FIELD.logarithm[b] + 1023) % 1023;
        // Equal positions would also make the XOR below zero, which has no inverse.
        if (second >= symbol_count || second == first) continue;
        const int c = s1 ^ TimesPower(l0, second);
        if (c == 0) continue;
        // What is left in b is the second value times e^(997 * second) * (e^first + e^second), so
        // dividing by that sum is needed to get the value. The same goes for c and the first
        // value.
        const int inverse = 1023 - FIELD.logarithm[Power(first) ^ Power(second)];
        if ((FIELD.logarithm[b] + inverse + 26 * second) % 33 == 0 &&
            (FIELD.logarithm[c] + inverse + 26 * first) % 33 == 0)
            return {std::max(first, second), std::min(first, second)};
    }
    return {};
}

std::pair<std::string, std::vector<int>> LocateChecksumErrors(std::string_view text, std::string_view hrp,
                                                              std::span<const unsigned char> symbols)
{
    const uint32_t remainder = Bech32Polymod(Bech32ChecksumInput(hrp, symbols));
    std::string message{"Invalid checksum"};
    std::vector<int> positions;
    for (const Encoding encoding : {Encoding::BECH32, Encoding::BECH32M}) {
        const uint32_t residue = remainder ^ ChecksumConstant(encoding);
        // The text is valid in this encoding, so there is neither a message nor a position.
        if (residue == 0) return {};
        // The search covers the data and checksum symbols, not the prefix, so an error in the
        // prefix cannot be pointed at.
        std::vector<int> found = FindErrorPowers(residue, static_cast<int>(symbols.size()));
        // Bech32m replaces an answer found for bech32 only if it needs fewer changed characters; a
        // tie stays with bech32.
        if (found.empty() || (!positions.empty() && found.size() >= positions.size())) continue;
        // Powers count from the end of the text, so in a text of 42 characters power 0 is position
        // 41. The larger power comes first, which puts the positions in ascending order.
        for (int& position : found) position = static_cast<int>(text.size()) - 1 - position;
        positions = std::move(found);
        message = encoding == Encoding::BECH32 ? "Invalid Bech32 checksum" : "Invalid Bech32m checksum";
    }
    return {message, positions};
}

} // namespace

std::string Bech32Encode(Encoding encoding, std::string_view hrp, std::span<const unsigned char> data)
{
    for (const char c : hrp) FATAL_CHECK(c < 'A' || c > 'Z');
    FATAL_CHECK(encoding == Encoding::BECH32 || encoding == Encoding::BECH32M);

    std::string text;
    text.reserve(hrp.size() + 1 + data.size() + CHECKSUM_LENGTH);
    text += hrp;
    text += SEPARATOR;
    // Each data value must be below 32, as it is used as an index without a check.
    for (const unsigned char symbol : data) text += CHARACTERS[symbol];
    std::vector<unsigned char> input = Bech32ChecksumInput(hrp, data);
    // Six zero symbols hold the place of the checksum. Putting the remainder XOR the constant
    // there makes the remainder of the finished text equal the constant.
    input.resize(input.size() + CHECKSUM_LENGTH);
    const uint32_t checksum = Bech32Polymod(input) ^ ChecksumConstant(encoding);
    for (int shift = 25; shift >= 0; shift -= 5) text += CHARACTERS[checksum >> shift & 31];
    return text;
}

Bech32DecodeResult Bech32Decode(std::string_view text, size_t max_length)
{
    if (text.size() > max_length || !Bech32ValidateCharacters(text).empty()) return {};
    // The last '1' is the separator: the prefix may contain that character, but the symbols
    // cannot.
    const size_t separator = text.rfind(SEPARATOR);
    if (separator == std::string_view::npos || !IsValidSeparator(separator, text.size())) return {};
    const std::string_view characters = text.substr(separator + 1);
    std::vector<unsigned char> symbols = ReadSymbols(characters);
    if (symbols.size() != characters.size()) return {};
    std::string hrp = LowercaseAscii(text.substr(0, separator));
    const uint32_t remainder = Bech32Polymod(Bech32ChecksumInput(hrp, symbols));
    for (const Encoding encoding : {Encoding::BECH32, Encoding::BECH32M}) {
        if (remainder == ChecksumConstant(encoding)) {
            // IsValidSeparator has made sure that there are at least six symbols to take off.
            symbols.resize(symbols.size() - CHECKSUM_LENGTH);
            return {encoding, std::move(hrp), std::move(symbols)};
        }
    }
    return {};
}

std::pair<std::string, std::vector<int>> Bech32LocateErrors(std::string_view text, size_t max_length)
{
    if (text.size() > max_length) {
        // A text of any length can come here; what is far too long is no address with a few characters too
        // many.
        std::vector<int> positions;
        // Reports the surplus characters: with a limit of 90, a text of 93 gives 90, 91 and 92.
        for (size_t position = max_length; position < std::min(text.size(), 2 * max_length); ++position)
            positions.push_back(static_cast<int>(position));
        return {"Bech32 string too long", positions};
    }
    if (std::vector<int> faults = Bech32ValidateCharacters(text); !faults.empty())
        return {"Invalid character or mixed case", faults};
    const size_t separator = text.rfind(SEPARATOR);
    if (separator == std::string_view::npos) return {"Missing separator", {}};
    if (!IsValidSeparator(separator, text.size()))
        return {"Invalid separator position", {static_cast<int>(separator)}};
    const std::string_view characters = text.substr(separator + 1);
    const std::vector<unsigned char> symbols = ReadSymbols(characters);
    if (symbols.size() != characters.size())
        return {"Invalid Base 32 character", {static_cast<int>(separator + 1 + symbols.size())}};
    return LocateChecksumErrors(text, LowercaseAscii(text.substr(0, separator)), symbols);
}

// Input values must fit into the input width, or their extra bits would spill into earlier ones.
// From 8 to 5 bits with padding, 0xff gives 31 and then 28, its last three bits followed by two
// zeros. The output may already have grown when the result is false.
bool RegroupBits(int input_width, int output_width, bool pad, std::span<const unsigned char> input,
                 std::vector<unsigned char>& output)
{
    const uint32_t output_mask = (1U << output_width) - 1;
    // Fewer than output_width bits are left over when the next value comes in, so this many bits
    // are enough, 12 for 8 to 5.
    const uint32_t buffer_mask = (1U << (input_width + output_width - 1)) - 1;
    uint32_t buffer = 0;
    int bits = 0;
    for (const unsigned char value : input) {
        buffer = (buffer << input_width | value) & buffer_mask;
        bits += input_width;
        while (bits >= output_width) {
            bits -= output_width;
            output.push_back(buffer >> bits & output_mask);
        }
    }
    const uint32_t rest = buffer << (output_width - bits) & output_mask;
    if (pad) {
        if (bits > 0) output.push_back(static_cast<unsigned char>(rest));
        return true;
    }
    // From 5 to 8 bits, 31 and 28 give 0xff with two zero bits left, which passes. Three symbols
    // leave 7 bits, a whole symbol too many, and fail.
    return bits < input_width && rest == 0;
}
