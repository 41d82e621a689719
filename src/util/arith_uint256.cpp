/*
 * Calculates with 256-bit unsigned numbers held as 32-bit limbs, the lowest first, and converts
 * them to and from uint256 and the compact form of block targets. Products and left shifts drop
 * what passes the top limb. Division and the compact form rest on the shifts and, except for
 * decoding, on BitLength.
 */
#include "util/arith_uint256.h"

#include "util/byte_order.h"
#include "util/checks.h"

#include <algorithm>
#include <bit>

arith_uint256& arith_uint256::operator*=(const arith_uint256& factor)
{
    arith_uint256 product;
    for (int j = 0; j < LIMBS; ++j) {
        uint64_t carry = 0;
        for (int i = 0; i + j < LIMBS; ++i) {
            // Fits 64 bits even at the worst: (2^32-1)^2 + 2(2^32-1) is exactly 2^64-1.
            carry += product.m_limbs[i + j] + uint64_t{m_limbs[j]} * factor.m_limbs[i];
            product.m_limbs[i + j] = static_cast<uint32_t>(carry);
            carry >>= 32;
        }
    }
    return *this = product;
}

arith_uint256& arith_uint256::operator/=(const arith_uint256& divisor)
{
    const unsigned divisor_bits = divisor.BitLength();
    if (divisor_bits == 0) throw uint_error("Division by zero");
    if (divisor_bits <= 32) {
        DivideBySmall(divisor.m_limbs[0]);
        return *this;
    }
    arith_uint256 rest = *this;
    *this = 0;
    const unsigned rest_bits = rest.BitLength();
    if (divisor_bits > rest_bits) return *this;

    int shift = rest_bits - divisor_bits;
    // Binary long division: the top bits are lined up and the divisor then moves down bit by bit.
    // 100 bits by 98 gives shift 2, so quotient bits 2, 1 and 0 are tried.
    arith_uint256 shifted = divisor << shift;
    for (; shift >= 0; --shift, shifted >>= 1) {
        if (rest < shifted) continue;
        rest -= shifted;
        m_limbs[shift / 32] |= 1U << (shift % 32);
    }
    return *this;
}

void arith_uint256::DivideBySmall(uint32_t divisor)
{
    uint64_t rest = 0;
    for (int i = LIMBS - 1; i >= 0; --i) {
        // The rest stays below the divisor, so each quotient fits into one limb. The caller has
        // ruled out zero.
        rest = rest << 32 | m_limbs[i];
        m_limbs[i] = static_cast<uint32_t>(rest / divisor);
        rest %= divisor;
    }
}

arith_uint256& arith_uint256::operator<<=(unsigned bits)
{
    const arith_uint256 before = *this;
    *this = 0;
    const unsigned whole = bits / 32;
    const unsigned part = bits % 32;
    for (unsigned i = whole; i < LIMBS; ++i) {
        m_limbs[i] = before.m_limbs[i - whole] << part;
        // A shift by 40 has whole 1 and part 8, so limb 2 also takes the top 8 bits of the old
        // limb 0. Part 0 is left out because shifting 32 bits by 32 is undefined.
        if (part != 0 && i > whole) m_limbs[i] |= before.m_limbs[i - whole - 1] >> (32 - part);
    }
    return *this;
}

arith_uint256& arith_uint256::operator>>=(unsigned bits)
{
    const arith_uint256 before = *this;
    *this = 0;
    const unsigned whole = bits / 32;
    const unsigned part = bits % 32;
    for (unsigned i = whole; i < LIMBS; ++i) {
        m_limbs[i - whole] = before.m_limbs[i] >> part;
        if (part != 0 && i + 1 < LIMBS) m_limbs[i - whole] |= before.m_limbs[i + 1] << (32 - part);
    }
    return *this;
}

unsigned arith_uint256::BitLength() const
{
    for (int i = LIMBS - 1; i >= 0; --i) {
        if (m_limbs[i] != 0) return 32 * i + std::bit_width(m_limbs[i]);
    }
    return 0;
}

double arith_uint256::ToDouble() const
{
    double sum = 0;
    double factor = 1;
    for (const uint32_t limb : m_limbs) {
        // A double keeps 53 significant bits, so larger numbers may be rounded.
        sum += factor * limb;
        factor *= 4294967296.0;
    }
    return sum;
}

std::string arith_uint256::GetHex() const { return FromArith256(*this).GetHex(); }

arith_uint256& arith_uint256::DecodeCompact(uint32_t compact, bool* negative, bool* overflow)
{
    // The top byte is the length in bytes, the low 23 bits the leading digits: 0x1d00ffff is
    // 0xffff shifted left by 208 bits. The sign goes to negative alone; the number holds the
    // magnitude.
    const unsigned size = compact >> 24;
    uint32_t word = compact & 0x007FFFFF;
    if (size <= 3) {
        word >>= 8 * (3 - size);
        *this = word;
    } else {
        *this = word;
        *this <<= 8 * (size - 3);
    }
    if (negative) *negative = word != 0 && (compact & 0x00800000) != 0;
    // The longer the word, the less it can be shifted: one byte fits up to size 34, two up to 33,
    // three up to 32.
    if (overflow) {
        *overflow = word != 0 && (size > 34 || (word > 0xFF && size > 33) || (word > 0xFFFF && size > 32));
    }
    return *this;
}

uint32_t arith_uint256::EncodeCompact(bool negative) const
{
    unsigned nSize = (BitLength() + 7) / 8;
    uint32_t nCompact = nSize <= 3 ? static_cast<uint32_t>(Low64() << 8 * (3 - nSize))
                                   : static_cast<uint32_t>((*this >> 8 * (nSize - 3)).Low64());
    // The highest bit of the mantissa is the sign.
    if (nCompact & 0x00800000) {
        // 0x80 would read as negative; it becomes 0x02008000, with one more byte of length.
        nCompact >>= 8;
        ++nSize;
    }
    FATAL_CHECK((nCompact & ~0x007fffffU) == 0);
    FATAL_CHECK(nSize < 256);
    if (negative && nCompact != 0) nCompact |= 0x00800000;
    return nCompact | nSize << 24;
}

// Limb i is bytes 4i to 4i+3; FromArith256 is the inverse.
arith_uint256 ToArith256(const uint256& value)
{
    arith_uint256 number;
    for (int i = 0; i < arith_uint256::LIMBS; ++i)
        number.m_limbs[i] = ReadLittleEndian32(value.data() + 4 * i);
    return number;
}

uint256 FromArith256(const arith_uint256& number)
{
    uint256 value;
    for (int i = 0; i < arith_uint256::LIMBS; ++i)
        WriteLittleEndian32(value.data() + 4 * i, number.m_limbs[i]);
    return value;
}
