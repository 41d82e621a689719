/*
 * Hashes eight 64-byte inputs at once, each twice with SHA-256, in the 32-bit lanes of AVX2
 * registers. Word w of all eight messages is gathered into one vector, the lane templates run on
 * sixteen such vectors, and the digest words are scattered to eight outputs of 32 bytes. All 512
 * input bytes are read before the first write.
 */
#include "crypto/sha256_routines.h"

#include <utility>

#include <immintrin.h>

#pragma GCC target("avx2")

#include "crypto/sha256_lanes.h"

namespace {

typedef uint32_t EightWords __attribute__((vector_size(32)));

SHA256_INLINE EightWords SwapBytes(EightWords words)
{
    // The byte shuffle works within each 128-bit half, so both halves get the same pattern.
    const __m256i reversed =
        _mm256_broadcastsi128_si256(_mm_set_epi8(12, 13, 14, 15, 8, 9, 10, 11, 4, 5, 6, 7, 0, 1, 2, 3));
    return reinterpret_cast<EightWords>(_mm256_shuffle_epi8(reinterpret_cast<__m256i>(words), reversed));
}

// The first message goes into the highest lane.
SHA256_INLINE EightWords GatherWord(const unsigned char* in, size_t word)
{
    const unsigned char* source = in + 4 * word;
    return SwapBytes(reinterpret_cast<EightWords>(_mm256_set_epi32(
        LoadWord(source), LoadWord(source + 64), LoadWord(source + 128), LoadWord(source + 192),
        LoadWord(source + 256), LoadWord(source + 320), LoadWord(source + 384), LoadWord(source + 448))));
}

SHA256_INLINE void StoreDigestWordEightWay(unsigned char* out, size_t offset, EightWords words)
{
    const EightWords swapped = SwapBytes(words);
    for (size_t message = 0; message < 8; ++message) {
        // Message 0 sits in lane 7, so the lanes are read back from the top.
        const uint32_t value = swapped[7 - message];
        __builtin_memcpy(out + 32 * message + offset, &value, sizeof(value));
    }
}

} // namespace

void DoubleSha256EightWayAvx2(unsigned char* out, const unsigned char* in)
{
    EightWords message[16], digest[8];
    for (size_t word = 0; word < 16; ++word) message[word] = GatherWord(in, word);
    DoubleSha256OfWords(digest, message);
    for (size_t word = 0; word < 8; ++word) StoreDigestWordEightWay(out, 4 * word, digest[word]);
}
