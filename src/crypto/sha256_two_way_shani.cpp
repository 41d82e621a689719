/*
 * Computes SHA-256 with the processor's SHA instructions, either over consecutive blocks of one
 * message or as a double hash of two 64-byte inputs. The state is shuffled into the instructions'
 * order on entry and back on exit; in between, sixteen steps of four rounds each use up a quad of
 * schedule words. The double hash takes three compressions: the message, its constant padding from
 * precomputed sums, and the first digest padded to a block.
 */
#include "crypto/sha256_routines.h"

#include <utility>

#include <immintrin.h>

#pragma GCC target("sha,sse4.1")

#include "crypto/sha256_lanes.h"

// The round instruction wants the working variables as (a, b, e, f) and (c, d, g, h). WAYS independent
// messages advance together, instruction by instruction, since one alone would wait for its own results.

namespace {

template <size_t WAYS>
struct ShaNiState {
    __m128i abef[WAYS];
    __m128i cdgh[WAYS];
};

SHA256_INLINE __m128i LoadQuad(const void* source)
{
    return _mm_loadu_si128(static_cast<const __m128i*>(source));
}

SHA256_INLINE __m128i SwapBytes(__m128i words)
{
    return _mm_shuffle_epi8(words, _mm_set_epi8(12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3));
}

// The names read from the highest lane down, while a load puts a into lane 0. So 0xb1 swaps
// neighbours, 0x1b reverses all four words, and a shift and a blend then pair the halves.
SHA256_INLINE void ToInstructionOrder(const uint32_t* words, __m128i& abef, __m128i& cdgh)
{
    const __m128i cdab = _mm_shuffle_epi32(LoadQuad(words), 0xb1);
    const __m128i efgh = _mm_shuffle_epi32(LoadQuad(words + 4), 0x1b);
    abef = _mm_alignr_epi8(cdab, efgh, 8);
    cdgh = _mm_blend_epi16(efgh, cdab, 0xf0);
}

// Undoes ToInstructionOrder(). The results have a and e in lane 0, so they can be stored as they
// are.
SHA256_INLINE void ToWordOrder(__m128i abef, __m128i cdgh, __m128i& abcd, __m128i& efgh)
{
    const __m128i feba = _mm_shuffle_epi32(abef, 0x1b);
    const __m128i dchg = _mm_shuffle_epi32(cdgh, 0xb1);
    abcd = _mm_blend_epi16(feba, dchg, 0xf0);
    efgh = _mm_alignr_epi8(dchg, feba, 8);
}

template <size_t WAYS>
SHA256_INLINE void FourRounds(ShaNiState<WAYS>& state, const __m128i (&sums)[WAYS])
{
    for (size_t i = 0; i < WAYS; ++i) {
        // Two rounds turn (c, d, g, h) into the new (a, b, e, f), while the old (a, b, e, f)
        // becomes the new (c, d, g, h). The two members thus trade roles here, and the second loop
        // trades them back.
        state.cdgh[i] = _mm_sha256rnds2_epu32(state.cdgh[i], state.abef[i], sums[i]);
    }
    for (size_t i = 0; i < WAYS; ++i) {
        // The instruction takes its two sums from the low half; 0x0e brings the upper two there.
        state.abef[i] = _mm_sha256rnds2_epu32(state.abef[i], state.cdgh[i], _mm_shuffle_epi32(sums[i], 0x0e));
    }
}

// Rounds 4 * QUAD to 4 * QUAD + 3; replaces the four schedule words they use up.
template <size_t QUAD, size_t WAYS>
SHA256_INLINE void ScheduledRounds(ShaNiState<WAYS>& state, __m128i (&message)[WAYS][4])
{
    const __m128i constants = LoadQuad(SHA256_ROUND_CONSTANTS + 4 * QUAD);
    __m128i sums[WAYS];
    for (size_t i = 0; i < WAYS; ++i) sums[i] = _mm_add_epi32(message[i][QUAD % 4], constants);
    FourRounds(state, sums);
    // Step 11 makes words 60 to 63, the last ones.
    if constexpr (QUAD < 12) {
        for (size_t i = 0; i < WAYS; ++i) {
            __m128i& oldest = message[i][QUAD % 4];
            const __m128i second = message[i][(QUAD + 1) % 4];
            const __m128i third = message[i][(QUAD + 2) % 4];
            const __m128i newest = message[i][(QUAD + 3) % 4];
            // For W16 to W19, msg1 gives W0 to W3 plus Sigma0 of W1 to W4, and the shift gives W9
            // to W12. Then msg2 adds the Sigma1 terms, using the new W16 and W17 for the last two
            // itself.
            const __m128i sum =
                _mm_add_epi32(_mm_sha256msg1_epu32(oldest, second), _mm_alignr_epi8(newest, third, 4));
            oldest = _mm_sha256msg2_epu32(sum, newest);
        }
    }
}

template <size_t WAYS, size_t... QUADS>
SHA256_INLINE void Compress(ShaNiState<WAYS>& state, __m128i (&message)[WAYS][4],
                            std::index_sequence<QUADS...>)
{
    const ShaNiState<WAYS> before = state;
    (ScheduledRounds<QUADS>(state, message), ...);
    for (size_t i = 0; i < WAYS; ++i) {
        state.abef[i] = _mm_add_epi32(state.abef[i], before.abef[i]);
        state.cdgh[i] = _mm_add_epi32(state.cdgh[i], before.cdgh[i]);
    }
}

// Compresses the padding block that both messages share. Its schedule words are already summed
// with the round constants, so no message is passed.
template <size_t WAYS, size_t... QUADS>
SHA256_INLINE void CompressPadding(ShaNiState<WAYS>& state, std::index_sequence<QUADS...>)
{
    const ShaNiState<WAYS> before = state;
    const auto four_rounds = [&state](__m128i constant) __attribute__((always_inline))
    {
        __m128i sums[WAYS];
        for (size_t i = 0; i < WAYS; ++i) sums[i] = constant;
        FourRounds(state, sums);
    };
    (four_rounds(LoadQuad(SHA256_PADDING_SUMS.sum + 4 * QUADS)), ...);
    for (size_t i = 0; i < WAYS; ++i) {
        state.abef[i] = _mm_add_epi32(state.abef[i], before.abef[i]);
        state.cdgh[i] = _mm_add_epi32(state.cdgh[i], before.cdgh[i]);
    }
}

constexpr std::make_index_sequence<16> ALL_QUADS;

} // namespace

void Sha256TransformShaNi(uint32_t* words, const unsigned char* data, size_t blocks)
{
    // The state stays in instruction order from block to block and is converted once each way.
    ShaNiState<1> state;
    ToInstructionOrder(words, state.abef[0], state.cdgh[0]);
    for (; blocks > 0; --blocks, data += 64) {
        __m128i message[1][4];
        for (size_t quad = 0; quad < 4; ++quad) message[0][quad] = SwapBytes(LoadQuad(data + 16 * quad));
        Compress(state, message, ALL_QUADS);
    }
    __m128i abcd, efgh;
    ToWordOrder(state.abef[0], state.cdgh[0], abcd, efgh);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(words), abcd);
    _mm_storeu_si128(reinterpret_cast<__m128i*>(words + 4), efgh);
}

void DoubleSha256TwoWayShaNi(unsigned char* out, const unsigned char* in)
{
    ShaNiState<2> initial;
    ToInstructionOrder(SHA256_INITIAL_STATE, initial.abef[0], initial.cdgh[0]);
    initial.abef[1] = initial.abef[0];
    initial.cdgh[1] = initial.cdgh[0];

    __m128i message[2][4];
    for (size_t i = 0; i < 2; ++i) {
        for (size_t quad = 0; quad < 4; ++quad)
            message[i][quad] = SwapBytes(LoadQuad(in + 64 * i + 16 * quad));
    }
    ShaNiState<2> state = initial;
    Compress(state, message, ALL_QUADS);
    CompressPadding(state, ALL_QUADS);

    for (size_t i = 0; i < 2; ++i) {
        // The first digest is already in words, so it enters the second message without a byte
        // swap.
        ToWordOrder(state.abef[i], state.cdgh[i], message[i][0], message[i][1]);
        message[i][2] = _mm_set_epi32(0, 0, 0, static_cast<int>(0x80000000));
        // The digest's length in bits, 32 * 8, goes to the highest lane, which is word 15.
        message[i][3] = _mm_set_epi32(256, 0, 0, 0);
    }
    state = initial;
    Compress(state, message, ALL_QUADS);

    for (size_t i = 0; i < 2; ++i) {
        __m128i abcd, efgh;
        ToWordOrder(state.abef[i], state.cdgh[i], abcd, efgh);
        // All 128 input bytes were loaded above, so `out` may overlap `in`.
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 32 * i), SwapBytes(abcd));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 32 * i + 16), SwapBytes(efgh));
    }
}
