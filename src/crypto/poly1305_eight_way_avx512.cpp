#include "crypto/poly1305_eight_way.h"

#include <cstdint>

// The compiler's own header reads variables that it leaves undefined on purpose.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <immintrin.h>
#pragma GCC diagnostic pop

#pragma GCC target("avx512f,avx512dq,avx512bw,avx512vl,avx512ifma,prefer-vector-width=512")

namespace {

#define POLY1305_INLINE [[gnu::always_inline]] inline

typedef uint64_t Words __attribute__((vector_size(64)));

constexpr uint64_t MASK_44 = (uint64_t{1} << 44) - 1, MASK_42 = (uint64_t{1} << 42) - 1;

POLY1305_INLINE __m512i Raw(Words words) { return reinterpret_cast<__m512i>(words); }

// A number in every lane, in limbs of 44, 44 and 42 bits; they may hold a little more.
struct Numbers {
    Words l0, l1, l2;
};

// A sum of products, each taken apart: its low 52 bits and what stands above them.
struct ProductSum {
    Words low{}, high{};

    POLY1305_INLINE void Add(Words a, Words b)
    {
        low = reinterpret_cast<Words>(_mm512_madd52lo_epu64(Raw(low), Raw(a), Raw(b)));
        high = reinterpret_cast<Words>(_mm512_madd52hi_epu64(Raw(high), Raw(a), Raw(b)));
    }
};

// No factor passes 52 bits and no sum 64, as long as the limbs of `a` stay below 48 bits and those of `b`
// below 45.
POLY1305_INLINE Numbers Multiply(const Numbers& a, const Numbers& b)
{
    // What passes 2^130 comes back five times as heavy; two limbs of 44 bits pass it by two bits more.
    const Words folded1 = b.l1 * 20, folded2 = b.l2 * 20;
    ProductSum p0, p1, p2;
    p0.Add(a.l0, b.l0);
    p0.Add(a.l1, folded2);
    p0.Add(a.l2, folded1);
    p1.Add(a.l0, b.l1);
    p1.Add(a.l1, b.l0);
    p1.Add(a.l2, folded2);
    p2.Add(a.l0, b.l2);
    p2.Add(a.l1, b.l1);
    p2.Add(a.l2, b.l0);

    // A high part begins 8 bits above the next limb, and that of the top limb 10 bits above 2^130.
    const Words sum0 = p0.low + (p2.high << 10) * 5;
    const Words sum1 = p1.low + (p0.high << 8);
    const Words sum2 = p2.low + (p1.high << 8);
    return {(sum0 & MASK_44) + (sum2 >> 42) * 5, (sum1 & MASK_44) + (sum0 >> 44),
            (sum2 & MASK_42) + (sum1 >> 44)};
}

// Adds one block of the message to every lane.
POLY1305_INLINE Numbers AddBlocks(const Numbers& sum, const unsigned char* data)
{
    const Words first = reinterpret_cast<Words>(_mm512_loadu_si512(data));
    const Words last = reinterpret_cast<Words>(_mm512_loadu_si512(data + 64));
    const Words low = __builtin_shufflevector(first, last, 0, 2, 4, 6, 8, 10, 12, 14);
    const Words high = __builtin_shufflevector(first, last, 1, 3, 5, 7, 9, 11, 13, 15);
    return {sum.l0 + (low & MASK_44), sum.l1 + ((low >> 44 | high << 20) & MASK_44),
            sum.l2 + (high >> 24 | uint64_t{1} << 40)};
}

// Multiplies the lanes of a mask only.
POLY1305_INLINE Numbers MultiplyWhere(Words mask, const Numbers& a, const Numbers& b)
{
    const Numbers product = Multiply(a, b);
    return {mask ? product.l0 : a.l0, mask ? product.l1 : a.l1, mask ? product.l2 : a.l2};
}

} // namespace

void Poly1305EightWayAvx512(uint64_t (&h)[3], const uint64_t (&r)[3], const unsigned char* data,
                            size_t blocks)
{
    const Numbers r1{Words{} + r[0], Words{} + r[1], Words{} + r[2]};
    const Numbers r2 = Multiply(r1, r1), r4 = Multiply(r2, r2), r8 = Multiply(r4, r4);
    // From r^8 for the first of eight blocks down to r for the last.
    const Words blocks_behind{7, 6, 5, 4, 3, 2, 1, 0};
    Numbers powers = MultiplyWhere(blocks_behind & 1, r1, r1);
    powers = MultiplyWhere(blocks_behind & 2, powers, r2);
    powers = MultiplyWhere(blocks_behind & 4, powers, r4);

    // Every lane sums up each eighth block.
    Numbers sum{Words{h[0]}, Words{h[1]}, Words{h[2]}};
    for (; blocks > 8; blocks -= 8, data += 128) sum = Multiply(AddBlocks(sum, data), r8);
    sum = Multiply(AddBlocks(sum, data), powers);
    h[0] = _mm512_reduce_add_epi64(Raw(sum.l0));
    h[1] = _mm512_reduce_add_epi64(Raw(sum.l1));
    h[2] = _mm512_reduce_add_epi64(Raw(sum.l2));
}
