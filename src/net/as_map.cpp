/*
 * Loads, checks and runs a bit-packed program that leads from the bits of an address to the number
 * of an autonomous system. DecodeAsmap hands out a program only after ProgramCheck has accepted
 * it, and AsmapLookup builds on that: it treats running out of program or address as a fatal
 * error. Both read through ProgramReader with the same number codes, so a change to a code alters
 * the meaning of existing map files. The check covers both ways out of a jump in one pass, while a
 * look-up follows just the one that its address bit selects.
 */
#include "net/as_map.h"

#include "logging/logger.h"
#include "serialize/hash.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/paths.h"

#include <array>
#include <bit>
#include <optional>

namespace {

constexpr size_t IPV6_BITS = 128;

// A map is a row of instructions, each with one operand.
enum Instruction : uint32_t {
    RETURN = 0,  // the answer
    JUMP = 1,    // skips program bits when the next address bit is 1
    MATCH = 2,   // compares address bits with a pattern; a difference ends the look-up
    DEFAULT = 3, // the answer for such a difference
};

// A number starts at its minimum and grows by the size of each class that it is too large for.
template <size_t COUNT>
struct NumberCode {
    // A class of b bits covers 2^b numbers in a row, the first class beginning at the minimum. In
    // front of each class but the last stands one bit: 1 goes on to the next class, 0 stays.
    uint32_t minimum;
    std::array<uint8_t, COUNT> class_bits;
};

template <size_t COUNT>
constexpr NumberCode<COUNT> ConsecutiveClasses(uint32_t minimum, uint8_t first_bits)
{
    NumberCode<COUNT> code{minimum, {}};
    for (size_t i = 0; i < COUNT; ++i) code.class_bits[i] = first_bits + i;
    return code;
}

// This gives the bits 0 for RETURN, 10 for JUMP, 110 for MATCH and 111 for DEFAULT.
constexpr NumberCode<3> INSTRUCTION_CODE{0, {0, 0, 1}};
// Runs from 1 to 33521664, so an encoded number can never be confused with 0, which means no
// answer.
constexpr auto ASN_CODE = ConsecutiveClasses<10>(1, 15);
// Runs from 2 to 511, which makes patterns of one to eight bits.
constexpr auto MATCH_CODE = ConsecutiveClasses<8>(2, 1);
// The minimum of 17 is the length of the shortest RETURN: one bit for the instruction, one for the
// class and 15 for the number. A jump has at least that much to skip.
constexpr auto JUMP_CODE = ConsecutiveClasses<26>(17, 5);

// Goes through the bits of a program.
class ProgramReader
{
public:
    explicit ProgramReader(std::span<const unsigned char> program) : m_program{program} {}

    size_t Position() const { return m_position; }
    size_t BitsLeft() const { return m_program.size() * 8 - m_position; }
    // Does not look at the end of the program; the caller compares with BitsLeft first.
    void Skip(size_t bits) { m_position += bits; }

    // No value when the bits run out.
    template <size_t COUNT>
    std::optional<uint32_t> ReadNumber(const NumberCode<COUNT>& code)
    {
        // With MATCH_CODE the bits 1, 0, 1, 1 are read like this: start at 2, leave the first
        // class and add its 2 numbers to get 4, stay in the class of two bits, add binary 11, and
        // the result is 7.
        uint32_t number = code.minimum;
        for (size_t i = 0; i < COUNT; ++i) {
            const uint8_t bits = code.class_bits[i];
            if (i + 1 < COUNT) {
                if (BitsLeft() == 0) return std::nullopt;
                if (ReadBit()) {
                    number += uint32_t{1} << bits;
                    continue;
                }
            }
            if (BitsLeft() < bits) return std::nullopt;
            return number + ReadBits(bits);
        }
        return std::nullopt;
    }

    bool ReadBit()
    {
        // Program bytes are read from their lowest bit up, while AddressBit takes address bytes
        // from the highest bit down.
        const bool bit = ((m_program[m_position / 8] >> (m_position % 8)) & 1) != 0;
        ++m_position;
        return bit;
    }

private:
    uint32_t ReadBits(uint8_t count)
    {
        // The first bit read becomes the highest of the value.
        uint32_t value = 0;
        while (count-- > 0) value = value << 1 | static_cast<uint32_t>(ReadBit());
        return value;
    }

    std::span<const unsigned char> m_program;
    size_t m_position{0};
};

// The highest set bit of a match value only marks where its pattern begins.
size_t PatternLength(uint32_t match_value) { return std::bit_width(match_value) - 1; }

// Walks through a program once and takes every jump for a fork.
class ProgramCheck
{
public:
    ProgramCheck(std::span<const unsigned char> program, size_t address_bits)
        : m_reader{program}, m_address_bits_left{address_bits}
    {
    }

    // What follows a jump is its branch for a 0 bit, and the jump's target is its branch for a 1
    // bit. The first is walked at once, the second waits on m_targets until a return ends exactly
    // there. Success is possible only at a return with no target waiting. A program that runs out
    // before that fails, and so does an empty one.
    bool Run()
    {
        while (m_reader.BitsLeft() > 0) {
            // A jump must not lead into the middle of an instruction.
            if (!m_targets.empty() && m_reader.Position() >= m_targets.back().position) return false;
            const auto instruction = m_reader.ReadNumber(INSTRUCTION_CODE);
            if (!instruction) return false;
            if (*instruction == RETURN && m_targets.empty()) return IsProperEnd();
            if (!CheckInstruction(*instruction)) return false;
        }
        return false;
    }

private:
    struct JumpTarget {
        size_t position;
        size_t address_bits_left;
    };

    bool CheckInstruction(uint32_t instruction)
    {
        switch (instruction) {
        case RETURN: return CheckReturn();
        case JUMP: return CheckJump();
        case MATCH: return CheckMatch();
        default: return CheckDefault();
        }
    }

    // A default directly followed by a return or by another default would have no effect, so it is
    // refused.
    bool ReadAsnAfterOther() { return m_previous != DEFAULT && m_reader.ReadNumber(ASN_CODE).has_value(); }

    // The last instruction is a return, and nothing but zeros fills its last byte.
    bool IsProperEnd()
    {
        if (!ReadAsnAfterOther() || m_reader.BitsLeft() > 7) return false;
        while (m_reader.BitsLeft() > 0) {
            if (m_reader.ReadBit()) return false;
        }
        return true;
    }

    bool CheckReturn()
    {
        // The branch has to end exactly where the innermost waiting one begins, without a gap or
        // an overlap.
        if (!ReadAsnAfterOther() || m_reader.Position() != m_targets.back().position) return false;
        m_address_bits_left = m_targets.back().address_bits_left;
        m_targets.pop_back();
        // The next instruction is reached from its jump and not from this return, so a row of
        // matches starts afresh.
        m_previous = JUMP;
        return true;
    }

    bool CheckJump()
    {
        const auto offset = m_reader.ReadNumber(JUMP_CODE);
        if (!offset || *offset > m_reader.BitsLeft() || m_address_bits_left == 0) return false;
        --m_address_bits_left;
        const size_t target = m_reader.Position() + *offset;
        // Inner targets must lie before outer ones. This keeps the positions in m_targets falling
        // towards the back, which is why looking at the last one is enough.
        if (!m_targets.empty() && target >= m_targets.back().position) return false;
        // The address bit that the jump tests is used up on both branches, so the count is saved
        // after it was lowered.
        m_targets.push_back({target, m_address_bits_left});
        m_previous = JUMP;
        return true;
    }

    bool CheckMatch()
    {
        const auto value = m_reader.ReadNumber(MATCH_CODE);
        if (!value) return false;
        const size_t length = PatternLength(*value);
        // In a row of matches only one may be shorter than the longest possible.
        if (m_previous != MATCH) m_had_short_match = false;
        // Lengths of 8, 3, 8 pass, but 3, 8, 3 do not: the same bits could be written with fewer
        // matches.
        if (length < 8 && m_had_short_match) return false;
        m_had_short_match = length < 8;
        if (m_address_bits_left < length) return false;
        m_address_bits_left -= length;
        m_previous = MATCH;
        return true;
    }

    bool CheckDefault()
    {
        if (!ReadAsnAfterOther()) return false;
        m_previous = DEFAULT;
        return true;
    }

    ProgramReader m_reader;
    size_t m_address_bits_left;
    std::vector<JumpTarget> m_targets;
    Instruction m_previous{JUMP};
    bool m_had_short_match{false};
};

bool AddressBit(std::span<const unsigned char> address, size_t position)
{
    return ((address[position / 8] >> (7 - position % 8)) & 1) != 0;
}

// Moves on in the address while it is equal to the pattern; false at the first difference.
bool MatchesPattern(std::span<const unsigned char> address, size_t& position, uint32_t match_value)
{
    // The value 13 is binary 1101: the leading 1 is the marker, and the pattern is 101, compared
    // from its left end.
    for (size_t left = PatternLength(match_value); left > 0; --left) {
        const bool expected = ((match_value >> (left - 1)) & 1) != 0;
        if (AddressBit(address, position) != expected) return false;
        ++position;
    }
    return true;
}

} // namespace

AsmapProgram DecodeAsmap(const std::filesystem::path& path)
{
    const auto [success, content] = ReadWholeFile(path);
    if (!success) {
        LOG_INFO("Failed to open asmap file from disk\n");
        return {};
    }
    LOG_INFO("Opened asmap file %s (%d bytes) from disk\n", QuotedPathText(path), content.size());
    AsmapProgram program{content.begin(), content.end()};
    // A map that fails is dropped as a whole, so the caller gets the same empty program as for an
    // unreadable file.
    if (!CheckAsmapProgram(program, IPV6_BITS)) {
        LOG_INFO("Sanity check of asmap file %s failed\n", QuotedPathText(path));
        return {};
    }
    return program;
}

bool CheckAsmapProgram(std::span<const unsigned char> program, size_t address_bits)
{
    return ProgramCheck{program, address_bits}.Run();
}

uint32_t AsmapLookup(std::span<const unsigned char> program, std::span<const unsigned char> address)
{
    const size_t address_bits = address.size() * 8;
    size_t position = 0;
    uint32_t default_asn = 0;
    ProgramReader reader{program};
    while (const auto instruction = reader.ReadNumber(INSTRUCTION_CODE)) {
        if (*instruction == JUMP) {
            const auto offset = reader.ReadNumber(JUMP_CODE);
            if (!offset || position == address_bits || *offset >= reader.BitsLeft()) break;
            // The address bit is used up either way; on a 0 the reader simply goes on with the
            // next instruction.
            if (AddressBit(address, position++)) reader.Skip(*offset);
        } else if (*instruction == MATCH) {
            const auto value = reader.ReadNumber(MATCH_CODE);
            if (!value || address_bits - position < PatternLength(*value)) break;
            // This is the number from the last DEFAULT passed on the way, or 0 if there was none.
            if (!MatchesPattern(address, position, *value)) return default_asn;
        } else {
            const auto asn = reader.ReadNumber(ASN_CODE);
            if (!asn) break;
            if (*instruction == RETURN) return *asn;
            default_asn = *asn;
        }
    }
    // Reached by each break above and when the program runs out. The negated text is always false,
    // so the check always fails here.
    FATAL_CHECK(!"a checked map has an answer for every address");
    return 0;
}

uint256 AsmapChecksum(std::span<const unsigned char> program)
{
    if (program.empty()) return {};
    HashingWriter writer;
    // The hash covers the length in bits and then one whole byte, 0 or 1, for each program bit. A
    // program byte of 5 goes in as 1, 0, 1, 0, 0, 0, 0, 0. Packing the bits instead would give
    // every map another checksum.
    WriteCompactSize(writer, program.size() * 8);
    for (const unsigned char byte : program) {
        std::array<unsigned char, 8> bits;
        for (size_t i = 0; i < bits.size(); ++i) bits[i] = (byte >> i) & 1;
        writer.write(bits);
    }
    return writer.DoubleSha256();
}
