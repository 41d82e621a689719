#include "crypto/chacha20_routines.h"

#include <cstdint>

// The compiler's own header reads variables that it leaves undefined on purpose.
#pragma GCC diagnostic push
#pragma GCC diagnostic ignored "-Wuninitialized"
#pragma GCC diagnostic ignored "-Wmaybe-uninitialized"
#include <immintrin.h>
#pragma GCC diagnostic pop

#pragma GCC target("avx512f,avx512dq,avx512bw,avx512vl,prefer-vector-width=512")
// Unrolls the loops over vectors, which then stay in registers.
#pragma GCC optimize("O3")

#include "crypto/chacha20_lanes.h"

namespace {

struct SixteenLanes {
    typedef uint32_t Words __attribute__((vector_size(64)));
    static constexpr Words BLOCK_NUMBERS = {0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15};

    template <int BITS>
    CHACHA20_INLINE static Words Rotate(Words x)
    {
        return reinterpret_cast<Words>(_mm512_rol_epi32(reinterpret_cast<__m512i>(x), BITS));
    }
};

CHACHA20_INLINE __m512i Raw(SixteenLanes::Words words) { return reinterpret_cast<__m512i>(words); }

// Of four vectors that hold one word of each block, makes four that hold four words of every fourth block:
// vector i those of the blocks i, i + 4, i + 8 and i + 12.
CHACHA20_INLINE void TransposeQuarter(const SixteenLanes::Words* words, __m512i (&quarter)[4])
{
    const __m512i low01 = _mm512_unpacklo_epi32(Raw(words[0]), Raw(words[1]));
    const __m512i low23 = _mm512_unpacklo_epi32(Raw(words[2]), Raw(words[3]));
    const __m512i high01 = _mm512_unpackhi_epi32(Raw(words[0]), Raw(words[1]));
    const __m512i high23 = _mm512_unpackhi_epi32(Raw(words[2]), Raw(words[3]));
    quarter[0] = _mm512_unpacklo_epi64(low01, low23);
    quarter[1] = _mm512_unpackhi_epi64(low01, low23);
    quarter[2] = _mm512_unpacklo_epi64(high01, high23);
    quarter[3] = _mm512_unpackhi_epi64(high01, high23);
}

CHACHA20_INLINE void WriteBlock(__m512i keystream, int block, const unsigned char* in, unsigned char* out)
{
    if (in) keystream = _mm512_xor_si512(keystream, _mm512_loadu_si512(in + 64 * block));
    _mm512_storeu_si512(out + 64 * block, keystream);
}

CHACHA20_INLINE void WriteBlocks(const SixteenLanes::Words* words, const unsigned char* in,
                                 unsigned char* out)
{
    __m512i quarters[4][4];
    for (int i = 0; i < 4; ++i) TransposeQuarter(words + 4 * i, quarters[i]);
    for (int i = 0; i < 4; ++i) {
        // Each holds two quarters of two blocks: i and i + 4, or i + 8 and i + 12.
        const __m512i first_low = _mm512_shuffle_i32x4(quarters[0][i], quarters[1][i], 0x44);
        const __m512i first_high = _mm512_shuffle_i32x4(quarters[2][i], quarters[3][i], 0x44);
        const __m512i last_low = _mm512_shuffle_i32x4(quarters[0][i], quarters[1][i], 0xee);
        const __m512i last_high = _mm512_shuffle_i32x4(quarters[2][i], quarters[3][i], 0xee);
        WriteBlock(_mm512_shuffle_i32x4(first_low, first_high, 0x88), i, in, out);
        WriteBlock(_mm512_shuffle_i32x4(first_low, first_high, 0xdd), i + 4, in, out);
        WriteBlock(_mm512_shuffle_i32x4(last_low, last_high, 0x88), i + 8, in, out);
        WriteBlock(_mm512_shuffle_i32x4(last_low, last_high, 0xdd), i + 12, in, out);
    }
}

} // namespace

void ChaCha20ThirtyTwoWayAvx512(const uint32_t* words, const unsigned char* in, unsigned char* out)
{
    SixteenLanes::Words first[16] = {}, second[16] = {};
    AddInitialState<SixteenLanes>(first, words);
    AddInitialState<SixteenLanes>(second, words, 16);
    ChaCha20Rounds<SixteenLanes>(first, second);
    AddInitialState<SixteenLanes>(first, words);
    AddInitialState<SixteenLanes>(second, words, 16);
    WriteBlocks(first, in, out);
    WriteBlocks(second, in ? in + 1024 : nullptr, out + 1024);
}
