/*
 * Hashes a message in blocks of 64 bytes, each taken through 80 rounds whose result is added to
 * the running state. Write() feeds whole blocks to Compress(), and Finalize() pushes padding and
 * length through Write() before it reads the state out.
 */
#include "crypto/sha1.h"

#include "crypto/message_blocks.h"
#include "util/byte_order.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

constexpr uint32_t INITIAL_STATE[5] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};

#define SHA1_INLINE [[gnu::always_inline]] inline

// The round constant is already added in. Group 0 chooses between c and d by the bits of b, and
// group 2 takes the majority of the three.
template <size_t GROUP>
SHA1_INLINE uint32_t Mix(uint32_t b, uint32_t c, uint32_t d)
{
    if constexpr (GROUP == 0) return (d ^ (b & (c ^ d))) + 0x5a827999;
    if constexpr (GROUP == 1) return (b ^ c ^ d) + 0x6ed9eba1;
    if constexpr (GROUP == 2) return ((b & c) | (d & (b | c))) + 0x8f1bbcdc;
    return (b ^ c ^ d) + 0xca62c1d6;
}

// The working variables never move: in round ROUND, variable i (a is 0, e is 4) stands in place i - ROUND.
template <size_t ROUND>
SHA1_INLINE void Round(uint32_t (&variables)[5], uint32_t (&message)[16])
{
    constexpr auto place = [](size_t i) { return (i + 80 - ROUND) % 5; };
    // The 16 words serve as a ring, so the schedule needs no 80 words. Round 16 mixes words 13, 8,
    // 2 and 0 and overwrites word 0, which no later round needs in its old form.
    if constexpr (ROUND >= 16) {
        message[ROUND % 16] = std::rotl(message[(ROUND - 3) % 16] ^ message[(ROUND - 8) % 16] ^
                                            message[(ROUND - 14) % 16] ^ message[ROUND % 16],
                                        1);
    }
    uint32_t& b = variables[place(1)];
    // The sum lands in the place of e, which is the place of a in the next round.
    variables[place(4)] += std::rotl(variables[place(0)], 5) +
                           Mix<ROUND / 20>(b, variables[place(2)], variables[place(3)]) + message[ROUND % 16];
    b = std::rotl(b, 30);
}

template <size_t... ROUNDS>
SHA1_INLINE void AllRounds(uint32_t (&variables)[5], uint32_t (&message)[16], std::index_sequence<ROUNDS...>)
{
    (Round<ROUNDS>(variables, message), ...);
}

void Compress(uint32_t (&state)[5], const unsigned char* data)
{
    uint32_t message[16], variables[5];
    for (size_t i = 0; i < 16; ++i) message[i] = ReadBigEndian32(data + 4 * i);
    std::copy_n(state, 5, variables);
    AllRounds(variables, message, std::make_index_sequence<80>());
    // After 80 rounds, a multiple of five, each variable is back in the place of its state word.
    for (size_t i = 0; i < 5; ++i) state[i] += variables[i];
}

} // namespace

Sha1Hasher& Sha1Hasher::Reset()
{
    std::copy_n(INITIAL_STATE, 5, m_state);
    m_count = 0;
    return *this;
}

Sha1Hasher& Sha1Hasher::Write(const unsigned char* data, size_t length)
{
    WriteInBlocks(m_buffer, m_count, data, length, [this](const unsigned char* blocks, size_t count) {
        for (size_t i = 0; i < count; ++i) Compress(m_state, blocks + 64 * i);
    });
    return *this;
}

void Sha1Hasher::Finalize(unsigned char* out)
{
    unsigned char bit_length[8];
    WriteBigEndian64(bit_length, m_count * 8);
    // Leaves exactly 8 bytes of the block for the length: after 55 bytes it writes 1, after 56 it
    // writes 64.
    Write(MESSAGE_PADDING.data(), 1 + (119 - m_count) % 64);
    Write(bit_length, sizeof(bit_length));
    for (size_t i = 0; i < 5; ++i) WriteBigEndian32(out + 4 * i, m_state[i]);
}
