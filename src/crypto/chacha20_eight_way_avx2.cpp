/*
 * Computes eight consecutive ChaCha20 blocks at once with AVX2. Each of the sixteen state words is
 * a vector with one lane per block, so the shared rounds work on eight blocks without change.
 * Afterwards the words are regrouped by block, xored with the input if there is one, and stored in
 * two passes of 32 bytes per block.
 */
#include "crypto/chacha20_routines.h"

#include <cstdint>

#include <immintrin.h>

#pragma GCC target("avx2")
// Unrolls the loops over vectors, which then stay in registers.
#pragma GCC optimize("O3")

#include "crypto/chacha20_lanes.h"

namespace {

typedef uint32_t EightWords __attribute__((vector_size(32)));

CHACHA20_INLINE __m256i Raw(EightWords words) { return reinterpret_cast<__m256i>(words); }

struct EightLanes {
    using Words = EightWords;
    static constexpr EightWords BLOCK_NUMBERS = {0, 1, 2, 3, 4, 5, 6, 7};

    template <int BITS>
    CHACHA20_INLINE static EightWords Rotate(EightWords x)
    {
        // Rotating by whole bytes takes one shuffle instead of two shifts and an or. Here the byte
        // indexes 2, 3, 0, 1 swap the halves of a word: 0x11223344 becomes 0x33441122.
        if constexpr (BITS == 16) return ShuffleBytes(x, 0x0504070601000302, 0x0d0c0f0e09080b0a);
        if constexpr (BITS == 8) return ShuffleBytes(x, 0x0605040702010003, 0x0e0d0c0f0a09080b);
        return x << BITS | x >> (32 - BITS);
    }

    CHACHA20_INLINE static EightWords ShuffleBytes(EightWords x, long long low, long long high)
    {
        // The shuffle works within each 128-bit half, so the pattern is given twice.
        return reinterpret_cast<EightWords>(
            _mm256_shuffle_epi8(Raw(x), _mm256_set_epi64x(high, low, high, low)));
    }
};

// Turns eight vectors that hold one word of each block into eight that hold eight words of one block.
CHACHA20_INLINE void Transpose(const EightWords* words, __m256i (&blocks)[8])
{
    __m256i pairs[8], quads[8];
    for (int i = 0; i < 4; ++i) {
        pairs[2 * i] = _mm256_unpacklo_epi32(Raw(words[2 * i]), Raw(words[2 * i + 1]));
        pairs[2 * i + 1] = _mm256_unpackhi_epi32(Raw(words[2 * i]), Raw(words[2 * i + 1]));
    }
    for (int half = 0; half < 8; half += 4) {
        for (int i = 0; i < 2; ++i) {
            quads[half + 2 * i] = _mm256_unpacklo_epi64(pairs[half + i], pairs[half + 2 + i]);
            quads[half + 2 * i + 1] = _mm256_unpackhi_epi64(pairs[half + i], pairs[half + 2 + i]);
        }
    }
    // Unpacking stays within 128-bit halves: quads[1] has words 0 to 3 of blocks 1 and 5, quads[5]
    // their words 4 to 7. 0x20 joins the low halves to block 1, 0x31 the high ones to block 5.
    for (int i = 0; i < 4; ++i) {
        blocks[i] = _mm256_permute2x128_si256(quads[i], quads[4 + i], 0x20);
        blocks[4 + i] = _mm256_permute2x128_si256(quads[i], quads[4 + i], 0x31);
    }
}

// Writes half of every block: 32 bytes of each 64.
CHACHA20_INLINE void WriteHalves(const EightWords* words, const unsigned char* in, unsigned char* out)
{
    __m256i blocks[8];
    Transpose(words, blocks);
    for (int i = 0; i < 8; ++i) {
        if (in) {
            const __m256i input = _mm256_loadu_si256(reinterpret_cast<const __m256i*>(in + 64 * i));
            blocks[i] = _mm256_xor_si256(blocks[i], input);
        }
        _mm256_storeu_si256(reinterpret_cast<__m256i*>(out + 64 * i), blocks[i]);
    }
}

} // namespace

void ChaCha20EightWayAvx2(const uint32_t* words, const unsigned char* in, unsigned char* out)
{
    // Zeros, because AddInitialState adds to what is there and so serves both before and behind
    // the rounds.
    EightWords state[16] = {};
    AddInitialState<EightLanes>(state, words);
    ChaCha20Rounds<EightLanes>(state);
    AddInitialState<EightLanes>(state, words);
    // The input may be the output, block for block.
    WriteHalves(state, in, out);
    // An offset on a null input would make it pass for real input.
    WriteHalves(state + 8, in ? in + 32 : nullptr, out + 32);
}
