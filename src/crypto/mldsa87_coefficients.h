#pragma once

#include "crypto/mldsa87_poly.h"

#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <cstring>
#include <numeric>

// Arithmetic on coefficients and their encodings: plain loops without a branch on a value, which the compiler
// turns into vector code. Everything is local to the including file, which may be compiled for a newer
// processor.

namespace {

// The prime's inverse modulo 2^32.
constexpr int32_t PRIME_INVERSE = 58728449;

// For |a| below 2^31 primes: a number congruent to a / 2^32, closer to zero than one prime.
constexpr int32_t MontgomeryReduce(int64_t a)
{
    const auto t = static_cast<int32_t>(static_cast<uint32_t>(a) * static_cast<uint32_t>(PRIME_INVERSE));
    return static_cast<int32_t>((a - int64_t{t} * MLDSA_PRIME) >> 32);
}

// Into the range from -6283009 to 6283008.
constexpr int32_t ReduceCoefficient(int32_t a) { return a - ((a + (1 << 22)) >> 23) * MLDSA_PRIME; }

constexpr int32_t AddPrimeIfNegative(int32_t a) { return a + ((a >> 31) & MLDSA_PRIME); }

// The high part of a in [0, prime): a is near high * 2 * gamma2, and the very top counts as zero.
constexpr int32_t HighPart(int32_t a) { return (((a + 127) >> 7) * 1025 + (1 << 21)) >> 22 & 15; }

constexpr int32_t LowPart(int32_t a, int32_t high)
{
    const int32_t low = a - high * 2 * MLDSA_GAMMA2;
    return low - ((((MLDSA_PRIME - 1) / 2 - low) >> 31) & MLDSA_PRIME);
}

template <typename Function>
inline void ForEach(Polynomial& a, Function function)
{
    for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) a.coefficient[i] = function(a.coefficient[i]);
}

template <typename Function>
inline void Combine(Polynomial& __restrict a, const Polynomial& __restrict b, Function function)
{
    for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) {
        a.coefficient[i] = function(a.coefficient[i], b.coefficient[i]);
    }
}

inline void AddReduced(Polynomial& a, const Polynomial& b)
{
    Combine(a, b, [](int32_t x, int32_t y) { return ReduceCoefficient(x + y); });
}

inline void SubtractReduced(Polynomial& a, const Polynomial& b)
{
    Combine(a, b, [](int32_t x, int32_t y) { return ReduceCoefficient(x - y); });
}

// Tells only whether a coefficient lies at or beyond the bound, never which one.
inline bool IsWithin(const Polynomial& a, int32_t bound)
{
    int32_t beyond = 0;
    for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) {
        const int32_t sign = a.coefficient[i] >> 31;
        beyond |= bound - 1 - ((a.coefficient[i] ^ sign) - sign);
    }
    return beyond >= 0;
}

// Splits the coefficients, which lie in [0, prime), into their high and low parts.
inline void SplitHighAndLow(Polynomial& __restrict high, Polynomial& __restrict a)
{
    for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) {
        high.coefficient[i] = HighPart(a.coefficient[i]);
        a.coefficient[i] = LowPart(a.coefficient[i], high.coefficient[i]);
    }
}

// Turns the low parts into hints, 1 where the high part would come out wrong without one, and counts them.
inline int32_t MakeHints(Polynomial& __restrict low, const Polynomial& __restrict high)
{
    int32_t count = 0;
    for (size_t i = 0; i < MLDSA_COEFFICIENTS; ++i) {
        const int32_t a = low.coefficient[i];
        const int32_t beyond = (a > MLDSA_GAMMA2) | (a < -MLDSA_GAMMA2);
        const int32_t at_edge = (a == -MLDSA_GAMMA2) & (high.coefficient[i] != 0);
        low.coefficient[i] = beyond | at_edge;
        count += low.coefficient[i];
    }
    return count;
}

// The high parts, moved by one where there is a hint.
inline void UseHints(Polynomial& __restrict a, const Polynomial& __restrict hints)
{
    Combine(a, hints, [](int32_t value, int32_t hint) {
        const int32_t high = HighPart(value);
        const int32_t direction = LowPart(value, high) > 0 ? 1 : -1;
        return (high + direction * hint) & 15;
    });
}

// How many coefficients fill whole bytes.
template <int BITS>
constexpr size_t CODED_GROUP = 8 / std::gcd(BITS, 8);
template <int BITS>
constexpr size_t CODED_SIZE = MLDSA_COEFFICIENTS* BITS / 8;

// Writes encode(coefficient) in so many bits each, the least significant first.
template <int BITS, typename Encode>
inline void Pack(unsigned char* out, const Polynomial& a, Encode encode)
{
    constexpr size_t GROUP = CODED_GROUP<BITS>, BYTES = GROUP * BITS / 8;
    for (size_t i = 0; i < MLDSA_COEFFICIENTS; i += GROUP, out += BYTES) {
        unsigned __int128 bits = 0;
        for (size_t k = 0; k < GROUP; ++k) {
            bits |= static_cast<unsigned __int128>(static_cast<uint32_t>(encode(a.coefficient[i + k])))
                    << k * BITS;
        }
        std::memcpy(out, &bits, BYTES);
    }
}

// Reads each field from the four bytes around it; the last fields lie in the last four.
template <int BITS, typename Decode>
inline void Unpack(Polynomial& a, const unsigned char* in, Decode decode)
{
    constexpr size_t GROUP = 8, LAST_WORD = CODED_SIZE<BITS> - 4;
    const auto unpack_group = [&](size_t first) {
        for (size_t i = first; i < first + GROUP; ++i) {
            const size_t byte = std::min(i * BITS / 8, LAST_WORD);
            uint32_t word;
            std::memcpy(&word, in + byte, sizeof(word));
            a.coefficient[i] =
                decode(static_cast<int32_t>(word >> (i * BITS - 8 * byte) & ((1u << BITS) - 1)));
        }
    };
    for (size_t first = 0; first < MLDSA_COEFFICIENTS; first += GROUP) unpack_group(first);
}

// Fields that are stored as their distance from the top of their range.
template <int BITS, int32_t TOP>
inline void PackBelow(unsigned char* out, const Polynomial& a)
{
    Pack<BITS>(out, a, [](int32_t x) { return TOP - x; });
}
template <int BITS, int32_t TOP>
inline void UnpackBelow(Polynomial& a, const unsigned char* in)
{
    Unpack<BITS>(a, in, [](int32_t x) { return TOP - x; });
}

// The powers of the root of unity by which the transform multiplies, times 2^32, in its own order.
struct TransformRoots {
    int32_t root[MLDSA_COEFFICIENTS];
};

constexpr TransformRoots ComputeTransformRoots()
{
    TransformRoots roots{};
    int64_t power = (int64_t{1} << 32) % MLDSA_PRIME;
    for (unsigned exponent = 0; exponent < MLDSA_COEFFICIENTS; ++exponent) {
        unsigned reversed = 0;
        for (int bit = 0; bit < 8; ++bit) reversed |= (exponent >> bit & 1) << (7 - bit);
        roots.root[reversed] = static_cast<int32_t>(power > MLDSA_PRIME / 2 ? power - MLDSA_PRIME : power);
        power = power * 1753 % MLDSA_PRIME;
    }
    return roots;
}

constexpr TransformRoots TRANSFORM_ROOTS = ComputeTransformRoots();

// 2^64 / 256 modulo the prime: ends the inverse transform and takes back the factor of one product.
constexpr int32_t INVERSE_TRANSFORM_FACTOR = 41978;

} // namespace
