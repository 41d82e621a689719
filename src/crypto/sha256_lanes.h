#pragma once

#include <cstddef>
#include <cstdint>
#include <utility>

// SHA-256 written once for a single message and for several side by side: a Word is uint32_t or a vector of
// them, one message a lane. Everything is local to the including file, which may be compiled for a newer
// processor.

namespace {

constexpr uint32_t SHA256_INITIAL_STATE[8] = {0x6a09e667, 0xbb67ae85, 0x3c6ef372, 0xa54ff53a,
                                              0x510e527f, 0x9b05688c, 0x1f83d9ab, 0x5be0cd19};

alignas(16) constexpr uint32_t SHA256_ROUND_CONSTANTS[64] = {
    0x428a2f98, 0x71374491, 0xb5c0fbcf, 0xe9b5dba5, 0x3956c25b, 0x59f111f1, 0x923f82a4, 0xab1c5ed5,
    0xd807aa98, 0x12835b01, 0x243185be, 0x550c7dc3, 0x72be5d74, 0x80deb1fe, 0x9bdc06a7, 0xc19bf174,
    0xe49b69c1, 0xefbe4786, 0x0fc19dc6, 0x240ca1cc, 0x2de92c6f, 0x4a7484aa, 0x5cb0a9dc, 0x76f988da,
    0x983e5152, 0xa831c66d, 0xb00327c8, 0xbf597fc7, 0xc6e00bf3, 0xd5a79147, 0x06ca6351, 0x14292967,
    0x27b70a85, 0x2e1b2138, 0x4d2c6dfc, 0x53380d13, 0x650a7354, 0x766a0abb, 0x81c2c92e, 0x92722c85,
    0xa2bfe8a1, 0xa81a664b, 0xc24b8b70, 0xc76c51a3, 0xd192e819, 0xd6990624, 0xf40e3585, 0x106aa070,
    0x19a4c116, 0x1e376c08, 0x2748774c, 0x34b0bcb5, 0x391c0cb3, 0x4ed8aa4a, 0x5b9cca4f, 0x682e6ff3,
    0x748f82ee, 0x78a5636f, 0x84c87814, 0x8cc70208, 0x90befffa, 0xa4506ceb, 0xbef9a3f7, 0xc67178f2};

#define SHA256_INLINE [[gnu::always_inline]] inline

// For the vector intrinsics, which take int.
SHA256_INLINE int LoadWord(const unsigned char* source)
{
    int word;
    __builtin_memcpy(&word, source, sizeof(word));
    return word;
}

template <typename Word>
SHA256_INLINE constexpr Word RotateRight(Word x, int bits)
{
    return (x >> bits) | (x << (32 - bits));
}

template <typename Word>
SHA256_INLINE constexpr Word ScheduleSigma0(Word x)
{
    return RotateRight(x, 7) ^ RotateRight(x, 18) ^ (x >> 3);
}

template <typename Word>
SHA256_INLINE constexpr Word ScheduleSigma1(Word x)
{
    return RotateRight(x, 17) ^ RotateRight(x, 19) ^ (x >> 10);
}

// The working variables never move: in round ROUND, variable i (a is 0, h is 7) stands in place i - ROUND.
template <size_t ROUND, typename Word>
SHA256_INLINE void Sha256Round(Word (&variables)[8], Word schedule_and_constant)
{
    constexpr auto place = [](size_t i) { return (i + 64 - ROUND) % 8; };
    const Word a = variables[place(0)], b = variables[place(1)], c = variables[place(2)];
    const Word e = variables[place(4)], f = variables[place(5)], g = variables[place(6)];
    Word& h = variables[place(7)];
    h += (RotateRight(e, 6) ^ RotateRight(e, 11) ^ RotateRight(e, 25)) + (g ^ (e & (f ^ g))) +
         schedule_and_constant;
    variables[place(3)] += h;
    h += (RotateRight(a, 2) ^ RotateRight(a, 13) ^ RotateRight(a, 22)) + ((a & b) | (c & (a | b)));
}

// The schedule word of a round; `message` holds the last sixteen.
template <size_t ROUND, typename Word>
SHA256_INLINE constexpr Word Sha256ScheduleWord(Word (&message)[16])
{
    if constexpr (ROUND >= 16) {
        message[ROUND % 16] += ScheduleSigma1(message[(ROUND - 2) % 16]) + message[(ROUND - 7) % 16] +
                               ScheduleSigma0(message[(ROUND - 15) % 16]);
    }
    return message[ROUND % 16];
}

// Sixteen rounds, from FIRST or a multiple of 16 later. They are the loops' bodies: all 64 rounds unrolled
// would not fit the instruction cache when several messages go side by side.
template <size_t FIRST, typename Word, size_t... ROUNDS>
SHA256_INLINE void Sha256SixteenRounds(Word (&variables)[8], Word (&message)[16], const uint32_t* constants,
                                       std::index_sequence<ROUNDS...>)
{
    (Sha256Round<ROUNDS>(variables, Sha256ScheduleWord<FIRST + ROUNDS>(message) + constants[ROUNDS]), ...);
}

// Compresses one block into the state. The message words are used up.
template <typename Word>
SHA256_INLINE void Sha256Compress(Word (&state)[8], Word (&message)[16])
{
    Word variables[8];
    for (size_t i = 0; i < 8; ++i) variables[i] = state[i];
    Sha256SixteenRounds<0>(variables, message, SHA256_ROUND_CONSTANTS, std::make_index_sequence<16>());
    for (size_t round = 16; round < 64; round += 16) {
        Sha256SixteenRounds<16>(variables, message, SHA256_ROUND_CONSTANTS + round,
                                std::make_index_sequence<16>());
    }
    for (size_t i = 0; i < 8; ++i) state[i] += variables[i];
}

// The second block of every 64-byte message is the same padding: its schedule is known beforehand.
struct Sha256PaddingSums {
    alignas(16) uint32_t sum[64];
};

template <size_t... ROUNDS>
constexpr Sha256PaddingSums ComputePaddingSums(std::index_sequence<ROUNDS...>)
{
    uint32_t message[16] = {0x80000000, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 512};
    return {{(Sha256ScheduleWord<ROUNDS>(message) + SHA256_ROUND_CONSTANTS[ROUNDS])...}};
}

constexpr Sha256PaddingSums SHA256_PADDING_SUMS = ComputePaddingSums(std::make_index_sequence<64>());

template <typename Word, size_t... ROUNDS>
SHA256_INLINE void Sha256PaddingRounds(Word (&variables)[8], std::index_sequence<ROUNDS...>)
{
    for (size_t round = 0; round < 64; round += 8) {
        (Sha256Round<ROUNDS>(variables, Word{} + SHA256_PADDING_SUMS.sum[round + ROUNDS]), ...);
    }
}

// Double SHA-256 of the 64 bytes in `message`, as words.
template <typename Word>
SHA256_INLINE void DoubleSha256OfWords(Word (&digest)[8], Word (&message)[16])
{
    Word state[8], variables[8];
    for (size_t i = 0; i < 8; ++i) state[i] = Word{} + SHA256_INITIAL_STATE[i];
    Sha256Compress(state, message);
    for (size_t i = 0; i < 8; ++i) variables[i] = state[i];
    Sha256PaddingRounds(variables, std::make_index_sequence<8>());

    for (size_t i = 0; i < 8; ++i) message[i] = state[i] + variables[i];
    message[8] = Word{} + 0x80000000u;
    for (size_t i = 9; i < 15; ++i) message[i] = Word{};
    message[15] = Word{} + 256u;
    for (size_t i = 0; i < 8; ++i) digest[i] = Word{} + SHA256_INITIAL_STATE[i];
    Sha256Compress(digest, message);
}

} // namespace
