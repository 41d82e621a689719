#pragma once

#include <compare>
#include <cstddef>
#include <cstdint>
#include <span>
#include <stdexcept>
#include <vector>

class scriptnum_error : public std::runtime_error
{
public:
    using std::runtime_error::runtime_error;
};

inline constexpr size_t SCRIPT_NUMBER_DEFAULT_BYTES = 4;
inline constexpr size_t SCRIPT_NUMBER_LOCKTIME_BYTES = 5;

// A number as scripts compute with it: operands have up to 4 bytes, 5 for lock times, results also more.
class CScriptNumber
{
public:
    explicit CScriptNumber(int64_t value) : m_value{value} {}
    // Throws scriptnum_error for too many bytes and, where it is required, for any but the shortest encoding.
    explicit CScriptNumber(std::span<const unsigned char> bytes, bool require_minimal,
                           size_t largest_size = SCRIPT_NUMBER_DEFAULT_BYTES);

    // The shortest encoding; no bytes for zero.
    std::vector<unsigned char> Encode() const { return Encode(m_value); }
    static std::vector<unsigned char> Encode(int64_t value);

    int64_t GetInt64() const { return m_value; }
    // The nearest 32-bit number.
    int GetInt() const;

    friend CScriptNumber operator+(CScriptNumber a, const CScriptNumber& b) { return a += b.m_value; }
    friend CScriptNumber operator-(CScriptNumber a, const CScriptNumber& b) { return a -= b.m_value; }
    friend CScriptNumber operator&(const CScriptNumber& a, int64_t b) { return CScriptNumber{a.m_value & b}; }
    CScriptNumber& operator+=(int64_t value);
    CScriptNumber& operator-=(int64_t value);
    CScriptNumber operator-() const;

    friend bool operator==(const CScriptNumber&, const CScriptNumber&) = default;
    friend auto operator<=>(const CScriptNumber&, const CScriptNumber&) = default;
    friend bool operator==(const CScriptNumber& a, int64_t b) { return a.m_value == b; }
    friend auto operator<=>(const CScriptNumber& a, int64_t b) { return a.m_value <=> b; }

private:
    int64_t m_value;
};
