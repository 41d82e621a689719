/*
 * Holds a 256-bit number as 32-bit limbs, the lowest first, so that sums of limbs fit a uint64_t
 * together with their carry. Addition is the base of the simple arithmetic: subtraction adds the
 * negated number, and negation is the complement plus one. The operators with two operands run the
 * compound ones on a copy. Ordering has to start at the top limb, against the order in memory.
 * Objects share no state, and a default-constructed number is zero.
 */
#pragma once

#include "util/uint256.h"

#include <array>
#include <compare>
#include <cstdint>
#include <stdexcept>
#include <string>

// Derives from std::runtime_error, so handlers for that type catch it as well.
class uint_error : public std::runtime_error
{
public:
    using std::runtime_error::runtime_error;
};

// A 256-bit unsigned integer. Everything is computed modulo 2^256; only a division by zero fails, with
// uint_error.
class arith_uint256
{
public:
    constexpr arith_uint256() = default;
    // Implicit, so plain integers mix with 256-bit operands. A negative int is widened to 64 bits
    // only: -1 becomes 2^64 - 1, not 2^256 - 1.
    constexpr arith_uint256(uint64_t number)
        : m_limbs{static_cast<uint32_t>(number), static_cast<uint32_t>(number >> 32)}
    {
    }

    constexpr arith_uint256 operator~() const
    {
        arith_uint256 result;
        for (int i = 0; i < LIMBS; ++i) result.m_limbs[i] = ~m_limbs[i];
        return result;
    }
    // Two's complement. For zero, the complement is all ones and the increment wraps back to zero.
    constexpr arith_uint256 operator-() const { return ++~*this; }

    constexpr arith_uint256& operator&=(const arith_uint256& other)
    {
        for (int i = 0; i < LIMBS; ++i) m_limbs[i] &= other.m_limbs[i];
        return *this;
    }
    constexpr arith_uint256& operator|=(const arith_uint256& other)
    {
        for (int i = 0; i < LIMBS; ++i) m_limbs[i] |= other.m_limbs[i];
        return *this;
    }
    constexpr arith_uint256& operator^=(const arith_uint256& other)
    {
        for (int i = 0; i < LIMBS; ++i) m_limbs[i] ^= other.m_limbs[i];
        return *this;
    }
    constexpr arith_uint256& operator+=(const arith_uint256& other)
    {
        uint64_t carry = 0;
        for (int i = 0; i < LIMBS; ++i) {
            // Widening one operand first makes the sum 64 bits wide. With limbs 0xFFFFFFFF and 1
            // the sum is 0x100000000: the limb becomes 0 and 1 is carried on. Both limbs are read
            // before the store, so x += x doubles correctly. The carry out of the top limb is
            // dropped, which gives the wrap at 2^256.
            carry += uint64_t{m_limbs[i]} + other.m_limbs[i];
            m_limbs[i] = static_cast<uint32_t>(carry);
            carry >>= 32;
        }
        return *this;
    }
    // 3 - 5 becomes 3 + (2^256 - 5) = 2^256 - 2. The negated copy is complete before a limb
    // changes, so x -= x gives zero.
    constexpr arith_uint256& operator-=(const arith_uint256& other) { return *this += -other; }
    constexpr arith_uint256& operator++()
    {
        // The work is in the condition: a limb that wraps to 0 carries into the next one, and the
        // first that does not wrap ends the loop.
        for (int i = 0; i < LIMBS && ++m_limbs[i] == 0; ++i) {
        }
        return *this;
    }
    constexpr arith_uint256& operator--()
    {
        // Tests the limb before it is decremented, since a limb that was 0 has to borrow from the
        // next. For 2^32, limb 0 turns from 0 to 0xFFFFFFFF and limb 1 from 1 to 0, where the loop
        // stops.
        for (int i = 0; i < LIMBS && m_limbs[i]-- == 0; ++i) {
        }
        return *this;
    }
    constexpr arith_uint256 operator++(int)
    {
        const arith_uint256 before = *this;
        ++*this;
        return before;
    }
    constexpr arith_uint256 operator--(int)
    {
        const arith_uint256 before = *this;
        --*this;
        return before;
    }
    arith_uint256& operator*=(const arith_uint256& factor);
    arith_uint256& operator/=(const arith_uint256& divisor);
    arith_uint256& operator<<=(unsigned bits);
    arith_uint256& operator>>=(unsigned bits);

    // The left operand comes by value and serves as the working copy, so the caller's number stays
    // unchanged.
    friend constexpr arith_uint256 operator+(arith_uint256 a, const arith_uint256& b) { return a += b; }
    friend constexpr arith_uint256 operator-(arith_uint256 a, const arith_uint256& b) { return a -= b; }
    friend constexpr arith_uint256 operator&(arith_uint256 a, const arith_uint256& b) { return a &= b; }
    friend constexpr arith_uint256 operator|(arith_uint256 a, const arith_uint256& b) { return a |= b; }
    friend constexpr arith_uint256 operator^(arith_uint256 a, const arith_uint256& b) { return a ^= b; }
    friend arith_uint256 operator*(arith_uint256 a, const arith_uint256& b) { return a *= b; }
    friend arith_uint256 operator/(arith_uint256 a, const arith_uint256& b) { return a /= b; }
    friend arith_uint256 operator<<(arith_uint256 a, unsigned bits) { return a <<= bits; }
    friend arith_uint256 operator>>(arith_uint256 a, unsigned bits) { return a >>= bits; }

    friend constexpr bool operator==(const arith_uint256& a, const arith_uint256& b) = default;
    // Written out because a defaulted comparison would begin with limb 0, the least significant
    // one.
    friend constexpr std::strong_ordering operator<=>(const arith_uint256& a, const arith_uint256& b)
    {
        // The highest limb that differs decides. Limb 0 is left to the final return, which also
        // yields equality.
        for (int i = LIMBS - 1; i > 0; --i) {
            if (a.m_limbs[i] != b.m_limbs[i]) return a.m_limbs[i] <=> b.m_limbs[i];
        }
        return a.m_limbs[0] <=> b.m_limbs[0];
    }

    // Index of the highest set bit plus one; 0 for zero.
    unsigned BitLength() const;
    // The upper limb must be widened before the shift, as shifting a 32-bit value by 32 is
    // undefined. Higher limbs are ignored: 2^64 + 5 gives 5.
    constexpr uint64_t Low64() const { return m_limbs[0] | uint64_t{m_limbs[1]} << 32; }
    double ToDouble() const;
    std::string GetHex() const;
    std::string ToString() const { return GetHex(); }

    // Sets the number from the compact form of a target: its size in bytes, then its three highest bytes.
    //
    // A set sign bit or a size beyond 256 bits only raises the flags.
    arith_uint256& DecodeCompact(uint32_t compact, bool* negative = nullptr, bool* overflow = nullptr);
    uint32_t EncodeCompact(bool negative = false) const;

    friend arith_uint256 ToArith256(const uint256& value);
    friend uint256 FromArith256(const arith_uint256& number);

private:
    static constexpr int LIMBS = 8;

    void DivideBySmall(uint32_t divisor);

    // Limb i has the weight 2^(32 * i). The initializer zeroes the limbs that a constructor does
    // not set.
    std::array<uint32_t, LIMBS> m_limbs{};
};

// The number that the value's bytes denote, and back.
arith_uint256 ToArith256(const uint256& value);
uint256 FromArith256(const arith_uint256& number);
