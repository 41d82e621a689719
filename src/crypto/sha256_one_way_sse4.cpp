/*
 * Compresses consecutive blocks of one message, with the rounds in scalar registers and the
 * message schedule in SSE registers. Each step of four rounds adds the constants to a quad of
 * schedule words, then overwrites that quad with the words due sixteen rounds later. Sixteen steps
 * make a block, whose result is added to the state before the next block starts.
 */
#include "crypto/sha256_routines.h"

#include <utility>

#include <immintrin.h>

#pragma GCC target("sse4.1")

#include "crypto/sha256_lanes.h"

namespace {

SHA256_INLINE __m128i RotateRightQuad(__m128i words, int bits)
{
    return _mm_or_si128(_mm_srli_epi32(words, bits), _mm_slli_epi32(words, 32 - bits));
}

SHA256_INLINE __m128i Sigma0Quad(__m128i words)
{
    return _mm_xor_si128(_mm_xor_si128(RotateRightQuad(words, 7), RotateRightQuad(words, 18)),
                         _mm_srli_epi32(words, 3));
}

SHA256_INLINE __m128i Sigma1Quad(__m128i words)
{
    return _mm_xor_si128(_mm_xor_si128(RotateRightQuad(words, 17), RotateRightQuad(words, 19)),
                         _mm_srli_epi32(words, 10));
}

// The four schedule words that follow the sixteen given. The last two need the first two.
SHA256_INLINE __m128i NextScheduleQuad(__m128i w0, __m128i w4, __m128i w8, __m128i w12)
{
    // With W0 to W15 given, the two shifts yield W1 to W4 and W9 to W12, so this is W16 to W19
    // without their Sigma1 terms.
    const __m128i sum =
        _mm_add_epi32(_mm_add_epi32(w0, Sigma0Quad(_mm_alignr_epi8(w4, w0, 4))), _mm_alignr_epi8(w12, w8, 4));
    // The shift leaves (W14, W15, 0, 0) and Sigma1 of zero is zero, so only lanes 0 and 1, W16 and
    // W17, are final here. They then serve as input for the other two.
    const __m128i first_two = _mm_add_epi32(sum, Sigma1Quad(_mm_srli_si128(w12, 8)));
    return _mm_add_epi32(sum, Sigma1Quad(_mm_unpacklo_epi64(_mm_srli_si128(w12, 8), first_two)));
}

// Four scalar rounds; meanwhile the vector unit replaces the quad of words they use up.
template <size_t ROUND>
SHA256_INLINE void FourRounds(uint32_t (&variables)[8], __m128i (&quads)[4])
{
    constexpr size_t QUAD = ROUND / 4;
    alignas(16) uint32_t sums[4];
    const __m128i constants =
        _mm_load_si128(reinterpret_cast<const __m128i*>(SHA256_ROUND_CONSTANTS + ROUND));
    // The sums must be stored before the quad is replaced, since the rounds below need its old
    // words.
    _mm_store_si128(reinterpret_cast<__m128i*>(sums), _mm_add_epi32(quads[QUAD % 4], constants));
    // Rounds 44 to 47 make W60 to W63, the last words there are.
    if constexpr (ROUND < 48) {
        quads[QUAD % 4] = NextScheduleQuad(quads[QUAD % 4], quads[(QUAD + 1) % 4], quads[(QUAD + 2) % 4],
                                           quads[(QUAD + 3) % 4]);
    }
    Sha256Round<ROUND>(variables, sums[0]);
    Sha256Round<ROUND + 1>(variables, sums[1]);
    Sha256Round<ROUND + 2>(variables, sums[2]);
    Sha256Round<ROUND + 3>(variables, sums[3]);
}

template <size_t... QUADS>
SHA256_INLINE void AllRounds(uint32_t (&variables)[8], __m128i (&quads)[4], std::index_sequence<QUADS...>)
{
    (FourRounds<4 * QUADS>(variables, quads), ...);
}

} // namespace

void Sse4Sha256BlockTransform(uint32_t* state, const unsigned char* data, size_t blocks)
{
    const __m128i swap = _mm_set_epi8(12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3);
    for (; blocks > 0; --blocks, data += 64) {
        __m128i quads[4];
        for (size_t i = 0; i < 4; ++i) {
            quads[i] = _mm_shuffle_epi8(_mm_loadu_si128(reinterpret_cast<const __m128i*>(data) + i), swap);
        }
        uint32_t variables[8];
        for (size_t i = 0; i < 8; ++i) variables[i] = state[i];
        // 64 rounds are a multiple of 8, so each variable ends in the place where it began and can
        // be added to its state word.
        AllRounds(variables, quads, std::make_index_sequence<16>());
        for (size_t i = 0; i < 8; ++i) state[i] += variables[i];
    }
}
