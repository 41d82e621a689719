/*
 * Computes the double SHA-256 of four 64-byte inputs side by side, one to each lane of an SSE
 * register. Input words are byte-swapped and transposed, so that a vector holds the same word of
 * four messages; the output step undoes both.
 */
#include "crypto/sha256_routines.h"

#include <utility>

#include <immintrin.h>

#pragma GCC target("sse4.1")

#include "crypto/sha256_lanes.h"

namespace {

typedef uint32_t FourWords __attribute__((vector_size(16)));

SHA256_INLINE FourWords SwapBytes(FourWords words)
{
    const __m128i reversed = _mm_set_epi8(12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3);
    return reinterpret_cast<FourWords>(_mm_shuffle_epi8(reinterpret_cast<__m128i>(words), reversed));
}

// The first message goes into the highest lane.
SHA256_INLINE FourWords GatherWord(const unsigned char* in, size_t word)
{
    // Inputs lie 64 bytes apart: word 3 of message 2 starts at byte 4 * 3 + 128 = 140.
    const unsigned char* source = in + 4 * word;
    return SwapBytes(reinterpret_cast<FourWords>(_mm_set_epi32(
        LoadWord(source), LoadWord(source + 64), LoadWord(source + 128), LoadWord(source + 192))));
}

SHA256_INLINE void StoreDigestWord(unsigned char* out, size_t word, FourWords words)
{
    const FourWords swapped = SwapBytes(words);
    for (size_t message = 0; message < 4; ++message) {
        // Lane 3 holds message 0: its word 5 goes to byte 20 of `out`, that of message 1 to byte
        // 52.
        const uint32_t value = swapped[3 - message];
        __builtin_memcpy(out + 32 * message + 4 * word, &value, sizeof(value));
    }
}

} // namespace

void DoubleSha256FourWaySse41(unsigned char* out, const unsigned char* in)
{
    FourWords message[16], digest[8];
    for (size_t word = 0; word < 16; ++word) message[word] = GatherWord(in, word);
    DoubleSha256OfWords(digest, message);
    for (size_t word = 0; word < 8; ++word) StoreDigestWord(out, word, digest[word]);
}
