#include "crypto/keccak.h"
#include "crypto/mldsa87_implementation.h"
#include "util/cleanse.h"

#include <algorithm>
#include <cstring>
#include <numeric>
#include <utility>

// The compiler's own header reads variables that it leaves undefined on purpose.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <immintrin.h>
#pragma GCC diagnostic pop

#pragma GCC target("avx2,bmi,bmi2,avx512f,avx512dq,avx512bw,avx512vl,prefer-vector-width=512")
#pragma GCC optimize("O3")

#include "crypto/mldsa87_lanes.h"

namespace {

struct Avx512Lanes {
    typedef int32_t Words __attribute__((vector_size(64)));
    typedef int64_t Doubles __attribute__((vector_size(64)));
    using StreamWords = __m512i;

    MLDSA_INLINE static __m512i Raw(Words a) { return reinterpret_cast<__m512i>(a); }

    MLDSA_INLINE static Words MultiplyLow(Words a, Words b)
    {
        return reinterpret_cast<Words>(_mm512_mullo_epi32(Raw(a), Raw(b)));
    }
    MLDSA_INLINE static Doubles MultiplyEven(Words a, Words b)
    {
        return reinterpret_cast<Doubles>(_mm512_mul_epi32(Raw(a), Raw(b)));
    }
    // The zeros shifted in don't spoil negative words, since MultiplyEven reads only the lower
    // half of each 64-bit lane and extends its sign itself.
    MLDSA_INLINE static Words OddToEven(Words a)
    {
        return reinterpret_cast<Words>(_mm512_srli_epi64(Raw(a), 32));
    }
    MLDSA_INLINE static Words JoinHighHalves(Doubles even, Doubles odd)
    {
        const __m512i moved = _mm512_srli_epi64(reinterpret_cast<__m512i>(even), 32);
        // The mask takes the odd words from `odd`, whose upper halves already stand there.
        return reinterpret_cast<Words>(_mm512_mask_mov_epi32(moved, 0xaaaa, reinterpret_cast<__m512i>(odd)));
    }

    MLDSA_INLINE static size_t StoreCandidates(int32_t* out, const unsigned char* bytes)
    {
        // Gives each 128-bit lane its own 12 bytes, as the byte shuffle can't cross lanes. This
        // loads 64 bytes but uses 48, so 16 more must be readable.
        const __m512i quarters = _mm512_permutexvar_epi32(
            _mm512_setr_epi32(0, 1, 2, 0, 3, 4, 5, 0, 6, 7, 8, 0, 9, 10, 11, 0), _mm512_loadu_si512(bytes));
        const __m512i spread =
            _mm512_broadcast_i32x4(_mm_setr_epi8(0, 1, 2, -1, 3, 4, 5, -1, 6, 7, 8, -1, 9, 10, 11, -1));
        const __m512i candidates =
            _mm512_and_si512(_mm512_shuffle_epi8(quarters, spread), _mm512_set1_epi32(0x7fffff));
        const __mmask16 good = _mm512_cmplt_epi32_mask(candidates, _mm512_set1_epi32(MLDSA_PRIME));
        // Writes all 16 words, zeros after the good ones, so `out` needs room for 16 whatever the
        // count.
        _mm512_storeu_si512(out, _mm512_maskz_compress_epi32(good, candidates));
        return static_cast<size_t>(__builtin_popcount(good));
    }

    struct Keccak {
        MLDSA_INLINE static __m512i Xor(__m512i a, __m512i b) { return _mm512_xor_si512(a, b); }
        MLDSA_INLINE static __m512i Xor3(__m512i a, __m512i b, __m512i c)
        {
            return _mm512_ternarylogic_epi64(a, b, c, 0x96);
        }
        MLDSA_INLINE static __m512i Chi(__m512i a, __m512i b, __m512i c)
        {
            // The truth table of a ^ (~b & c): a=0, b=0, c=1 selects bit 1 of 0xd2, which is set.
            return _mm512_ternarylogic_epi64(a, b, c, 0xd2);
        }
        template <int BITS>
        MLDSA_INLINE static __m512i Rotate(__m512i a)
        {
            return _mm512_rol_epi64(a, BITS);
        }
        MLDSA_INLINE static __m512i Constant(uint64_t value)
        {
            return _mm512_set1_epi64(static_cast<long long>(value));
        }
    };
};

} // namespace

// The extern declaration in the included header gives this constant external linkage.
const MLDSAImplementation MLDSA_AVX512 = MLDSA_IMPLEMENTATION_OF<VectorSteps<Avx512Lanes>>;
