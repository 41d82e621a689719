/*
 * Computes and checks the eight characters that protect a descriptor text. CalcDescriptorChecksum
 * looks up the position of each character and feeds it to ChecksumPolyStep, whose 40-bit remainder
 * is finally written as eight characters of 5 bits. VerifyDescriptorChecksum splits off a given
 * checksum and compares it with the computed one; DescriptorChecksumOf goes through the same
 * check.
 */
#include "script/descriptor/checksum.h"

#include "util/format.h"
#include "util/text.h"

#include <array>
#include <cstdint>
#include <vector>

namespace {

// The order puts characters that are easily taken for each other, such as upper and lower case, 32 apart.
constexpr std::string_view INPUT_CHARACTERS = "0123456789()[],'/*abcdefgh@:$%{}"
                                              "IJKLMNOPQRSTUVWXYZ&+-.;<=>?!^_|~"
                                              "ijklmnopqrstuvwxyzABCDEFGH`#\"\\ ";
constexpr std::string_view CHECKSUM_CHARACTERS = "qpzry9x8gf2tvdw0s3jn54khce6mua7l";
constexpr size_t CHECKSUM_LENGTH = 8;

// Inverse of INPUT_CHARACTERS; -1 marks a byte outside the set. The highest position is 94, which
// int8_t holds.
constexpr std::array<int8_t, 256> INPUT_POSITIONS = [] {
    std::array<int8_t, 256> positions{};
    positions.fill(-1);
    for (size_t i = 0; i < INPUT_CHARACTERS.size(); ++i)
        positions[static_cast<unsigned char>(INPUT_CHARACTERS[i])] = static_cast<int8_t>(i);
    return positions;
}();

// Takes one more value of 5 bits into the remainder of 40 bits.
uint64_t ChecksumPolyStep(uint64_t remainder, uint64_t value)
{
    constexpr std::array<uint64_t, 5> GENERATOR{0xf5dee51989, 0xa9fdca3312, 0x1bab10e32d, 0x3706b1677a,
                                                0x644d626ffd};
    // The five bits about to be shifted out pick the generators that are mixed back in.
    const uint64_t top = remainder >> 35;
    remainder = ((remainder & 0x7ffffffff) << 5) ^ value;
    for (size_t bit = 0; bit < GENERATOR.size(); ++bit)
        if ((top >> bit & 1) != 0) remainder ^= GENERATOR[bit];
    return remainder;
}

} // namespace

std::string CalcDescriptorChecksum(std::string_view text)
{
    // With a start of 0, leading '0' characters, whose position is 0, would leave no trace.
    uint64_t remainder = 1;
    // Which thirds of the character set the last characters come from, three of them in one value.
    uint64_t thirds = 0;
    int count = 0;
    for (const char character : text) {
        const int position = INPUT_POSITIONS[static_cast<unsigned char>(character)];
        if (position < 0) return {};
        // The low 5 bits go in at once, the third is held back: 'a' is 18 and 'A' is 82, so both
        // give 18 here, with thirds 0 and 2. Three thirds make at most 2*9 + 2*3 + 2 = 26, which
        // fits one value of 5 bits.
        remainder = ChecksumPolyStep(remainder, position & 31);
        thirds = thirds * 3 + (position >> 5);
        if (++count == 3) {
            remainder = ChecksumPolyStep(remainder, thirds);
            thirds = 0;
            count = 0;
        }
    }
    if (count > 0) remainder = ChecksumPolyStep(remainder, thirds);
    for (size_t i = 0; i < CHECKSUM_LENGTH; ++i) remainder = ChecksumPolyStep(remainder, 0);
    remainder ^= 1;

    std::string checksum(CHECKSUM_LENGTH, ' ');
    // Highest bits first: a shift of 35 for the first character, 0 for the last.
    for (size_t i = 0; i < CHECKSUM_LENGTH; ++i)
        checksum[i] = CHECKSUM_CHARACTERS[remainder >> (5 * (CHECKSUM_LENGTH - 1 - i)) & 31];
    return checksum;
}

// The text must not have a checksum yet: "#" is itself in the character set and would be counted
// as payload.
std::string AppendDescriptorChecksum(std::string_view text)
{
    return std::string{text} + "#" + CalcDescriptorChecksum(text);
}

bool VerifyDescriptorChecksum(std::string_view& text, bool require_checksum, std::string& error,
                              std::string* checksum)
{
    const std::vector parts = SplitText<std::string_view>(text, '#');
    if (parts.size() > 2) {
        error = "Multiple '#' symbols";
        return false;
    }
    if (parts.size() == 1 && require_checksum) {
        error = "Missing checksum";
        return false;
    }
    if (parts.size() == 2 && parts[1].size() != CHECKSUM_LENGTH) {
        error = tinyformat::formatString("Expected 8 character checksum, not %u characters", parts[1].size());
        return false;
    }
    const std::string computed = CalcDescriptorChecksum(parts[0]);
    if (computed.empty()) {
        error = "Invalid characters in payload";
        return false;
    }
    if (parts.size() == 2 && parts[1] != computed) {
        error = tinyformat::formatString("Provided checksum '%s' does not match computed checksum '%s'",
                                         parts[1], computed);
        return false;
    }
    // Written only after every check has passed; on failure both stay as they were.
    if (checksum) *checksum = computed;
    text = parts[0];
    return true;
}

std::string DescriptorChecksumOf(std::string_view text)
{
    std::string error;
    std::string checksum;
    // The result can be ignored, as a failed check leaves `checksum` empty.
    VerifyDescriptorChecksum(text, /*require_checksum=*/false, error, &checksum);
    return checksum;
}
