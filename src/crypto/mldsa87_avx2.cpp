#include "crypto/keccak.h"
#include "crypto/mldsa87_implementation.h"
#include "util/cleanse.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

#include <immintrin.h>

#pragma GCC target("avx2,bmi,bmi2")
#pragma GCC optimize("O3")

#include "crypto/mldsa87_lanes.h"

namespace {

struct Avx2Lanes {
    // The compiler's vector types allow ordinary operators on whole vectors; Raw() converts to the
    // type that the intrinsics take.
    typedef int32_t Words __attribute__((vector_size(32)));
    typedef int64_t Doubles __attribute__((vector_size(32)));
    using StreamWords = __m256i;

    MLDSA_INLINE static __m256i Raw(Words a) { return reinterpret_cast<__m256i>(a); }

    MLDSA_INLINE static Words MultiplyLow(Words a, Words b)
    {
        return reinterpret_cast<Words>(_mm256_mullo_epi32(Raw(a), Raw(b)));
    }
    // Multiplies words 0, 2, 4 and 6 as signed numbers into four 64-bit products. The odd words
    // must first go through OddToEven().
    MLDSA_INLINE static Doubles MultiplyEven(Words a, Words b)
    {
        return reinterpret_cast<Doubles>(_mm256_mul_epi32(Raw(a), Raw(b)));
    }
    MLDSA_INLINE static Words OddToEven(Words a)
    {
        // The shift fills the upper halves with zeros even for negative words, which does no harm
        // in MultiplyEven(), as it reads only the lower halves.
        return reinterpret_cast<Words>(_mm256_srli_epi64(Raw(a), 32));
    }
    MLDSA_INLINE static Words JoinHighHalves(Doubles even, Doubles odd)
    {
        // The high halves of the even products move down to words 0, 2, 4 and 6. Those of the odd
        // products already stand at 1, 3, 5 and 7, the words that mask 0xaa takes from `odd`.
        const __m256i moved = _mm256_srli_epi64(reinterpret_cast<__m256i>(even), 32);
        return reinterpret_cast<Words>(_mm256_blend_epi32(moved, reinterpret_cast<__m256i>(odd), 0xaa));
    }

    // One candidate in a thousand is bad: the few vectors that hold one are stored word by word.
    MLDSA_INLINE static size_t StoreCandidates(int32_t* out, const unsigned char* bytes)
    {
        // Loads 32 bytes but uses 24, so 8 more must be readable after them. Bytes 0 to 11 go to
        // the lower half and 12 to 23 to the upper, because the byte shuffle below cannot cross
        // halves.
        const __m256i halves =
            _mm256_permutevar8x32_epi32(_mm256_loadu_si256(reinterpret_cast<const __m256i*>(bytes)),
                                        _mm256_setr_epi32(0, 1, 2, 0, 3, 4, 5, 0));
        // Spreads each three bytes over one word; index -1 makes the top byte zero.
        const __m256i spread =
            _mm256_broadcastsi128_si256(_mm_setr_epi8(0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11, -1));
        const __m256i candidates =
            _mm256_and_si256(_mm256_shuffle_epi8(halves, spread), _mm256_set1_epi32(0x7fffff));
        const __m256i good = _mm256_cmpgt_epi32(_mm256_set1_epi32(MLDSA_PRIME), candidates);
        const int mask = _mm256_movemask_ps(_mm256_castsi256_ps(good));
        // Writes eight words however many are good, so `out` needs room for all of them.
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out), candidates);
        if (mask == 0xff) return 8;
        size_t count = 0;
        for (int i = 0; i < 8; ++i) {
            // Closes the gaps in place. `count` never passes `i`, so no word is overwritten before
            // it is read: with mask 0xfb, word 2 is dropped, words 3 to 7 move down by one and 7
            // is returned.
            if (mask >> i & 1) out[count++] = out[i];
        }
        return count;
    }

    struct Keccak {
        MLDSA_INLINE static __m256i Xor(__m256i a, __m256i b) { return _mm256_xor_si256(a, b); }
        MLDSA_INLINE static __m256i Xor3(__m256i a, __m256i b, __m256i c) { return Xor(Xor(a, b), c); }
        MLDSA_INLINE static __m256i Chi(__m256i a, __m256i b, __m256i c)
        {
            return Xor(a, _mm256_andnot_si256(b, c));
        }
        template <int BITS>
        MLDSA_INLINE static __m256i Rotate(__m256i a)
        {
            // Rotations by whole bytes take one shuffle instead of two shifts and an OR. For 8
            // bits, byte 0 of the result comes from byte 7 and byte 1 from byte 0.
            if constexpr (BITS == 8) return RotateBytes(a, 0x0605040302010007, 0x0e0d0c0b0a09080f);
            if constexpr (BITS == 56) return RotateBytes(a, 0x0007060504030201, 0x080f0e0d0c0b0a09);
            // Adding a lane to itself shifts it left by one.
            if constexpr (BITS == 1) return _mm256_or_si256(_mm256_add_epi64(a, a), _mm256_srli_epi64(a, 63));
            return _mm256_or_si256(_mm256_slli_epi64(a, BITS), _mm256_srli_epi64(a, 64 - BITS));
        }
        MLDSA_INLINE static __m256i RotateBytes(__m256i a, long long low, long long high)
        {
            // The shuffle works within each 128-bit half, so both halves get the same pair of
            // index words, and `high` counts from byte 8 of its half.
            return _mm256_shuffle_epi8(a, _mm256_set_epi64x(high, low, high, low));
        }
        MLDSA_INLINE static __m256i Constant(uint64_t value)
        {
            return _mm256_set1_epi64x(static_cast<long long>(value));
        }
    };
};

} // namespace

const MLDSAImplementation MLDSA_AVX2 = MLDSA_IMPLEMENTATION_OF<VectorSteps<Avx2Lanes>>;
