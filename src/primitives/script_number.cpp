/*
 * Converts between 64-bit integers and the little-endian byte strings, with the sign in the top
 * bit, that scripts use as numbers. Reading checks the length, then minimality if asked, and only
 * then decodes; encoding yields the shortest form. Arithmetic that leaves the 64-bit range fails a
 * FATAL_CHECK instead of throwing scriptnum_error.
 */
#include "primitives/script_number.h"

#include "util/checks.h"

#include <algorithm>
#include <limits>

namespace {

// The sign takes the highest bit, so a last byte without other bits is needed only when the one before is
// full.
bool IsMinimal(std::span<const unsigned char> bytes)
{
    if (bytes.empty() || (bytes.back() & 0x7F) != 0) return true;
    // FF 00 (255) passes, as FF alone would read as negative; 05 00 fails, and so do a lone 00 and
    // a lone 80, since zero is the empty string.
    return bytes.size() > 1 && (bytes[bytes.size() - 2] & 0x80) != 0;
}

int64_t Decode(std::span<const unsigned char> bytes)
{
    if (bytes.empty()) return 0;
    uint64_t magnitude = 0;
    for (size_t i = 0; i < bytes.size(); ++i) magnitude |= uint64_t{bytes[i]} << (8 * i);
    // For 80 80 the magnitude is 0x8080 and the sign bit 0x8000, which leaves -0x80 = -128. Shifts
    // stay defined for up to 8 bytes.
    const uint64_t sign = uint64_t{0x80} << (8 * (bytes.size() - 1));
    return (magnitude & sign) ? -static_cast<int64_t>(magnitude & ~sign) : static_cast<int64_t>(magnitude);
}

} // namespace

CScriptNumber::CScriptNumber(std::span<const unsigned char> bytes, bool require_minimal, size_t largest_size)
{
    if (bytes.size() > largest_size) throw scriptnum_error("script number overflow");
    if (require_minimal && !IsMinimal(bytes)) throw scriptnum_error("non-minimally encoded script number");
    m_value = Decode(bytes);
}

std::vector<unsigned char> CScriptNumber::Encode(int64_t value)
{
    std::vector<unsigned char> bytes;
    const bool negative = value < 0;
    // Negated as unsigned, because the smallest int64_t has no positive counterpart.
    uint64_t magnitude = negative ? -static_cast<uint64_t>(value) : static_cast<uint64_t>(value);
    for (; magnitude != 0; magnitude >>= 8) bytes.push_back(magnitude & 0xFF);
    if (bytes.empty()) return bytes;
    // 128 is 80, whose top bit would mean a minus, so it becomes 80 00, and -128 becomes 80 80.
    if (bytes.back() & 0x80) bytes.push_back(0);
    if (negative) bytes.back() |= 0x80;
    return bytes;
}

int CScriptNumber::GetInt() const
{
    return static_cast<int>(
        std::clamp<int64_t>(m_value, std::numeric_limits<int>::min(), std::numeric_limits<int>::max()));
}

CScriptNumber& CScriptNumber::operator+=(int64_t value)
{
    FATAL_CHECK(!__builtin_add_overflow(m_value, value, &m_value));
    return *this;
}

CScriptNumber& CScriptNumber::operator-=(int64_t value)
{
    FATAL_CHECK(!__builtin_sub_overflow(m_value, value, &m_value));
    return *this;
}

CScriptNumber CScriptNumber::operator-() const
{
    FATAL_CHECK(m_value != std::numeric_limits<int64_t>::min());
    return CScriptNumber{-m_value};
}
