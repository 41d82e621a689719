/*
 * Hashes a message in blocks of 64 bytes. Each block runs through two separate lines of 80 steps
 * that start from the same state, and both results are then added into that state. Write() sends
 * data through WriteInBlocks() to Compress(), and Finalize() sends the padding and the length down
 * the same path, which is why the state is of no use for another message until Reset().
 */
#include "crypto/ripemd160.h"

#include "crypto/message_blocks.h"
#include "util/byte_order.h"

#include <algorithm>
#include <bit>
#include <utility>

namespace {

constexpr uint32_t INITIAL_STATE[5] = {0x67452301, 0xefcdab89, 0x98badcfe, 0x10325476, 0xc3d2e1f0};

// One of the two lines of 80 steps that run side by side.
struct Line {
    // The message word that each step reads. Every run of 16 steps reads each of the 16 words
    // once, in an order of its own.
    unsigned char word[80];
    unsigned char rotation[80];
    // One constant for each run of 16 steps, picked by STEP / 16.
    uint32_t constant[5];
};

constexpr Line LEFT = {
    {0,  1, 2,  3,  4, 5,  6,  7,  8, 9, 10, 11, 12, 13, 14, 15, 7, 4,  13, 1, 10, 6, 15, 3,  12, 0, 9,
     5,  2, 14, 11, 8, 3,  10, 14, 4, 9, 15, 8,  1,  2,  7,  0,  6, 13, 11, 5, 12, 1, 9,  11, 10, 0, 8,
     12, 4, 13, 3,  7, 15, 14, 5,  6, 2, 4,  0,  5,  9,  7,  12, 2, 10, 14, 1, 3,  8, 11, 6,  15, 13},
    {11, 14, 15, 12, 5,  8,  7,  9, 11, 13, 14, 15, 6,  7,  9, 8,  7,  6,  8,  13, 11, 9,  7,  15, 7,  12, 15,
     9,  11, 7,  13, 12, 11, 13, 6, 7,  14, 9,  13, 15, 14, 8, 13, 6,  5,  12, 7,  5,  11, 12, 14, 15, 14, 15,
     9,  8,  9,  14, 5,  6,  8,  6, 5,  12, 9,  15, 5,  11, 6, 8,  13, 12, 5,  12, 13, 14, 11, 8,  5,  6},
    {0x00000000, 0x5a827999, 0x6ed9eba1, 0x8f1bbcdc, 0xa953fd4e}};

constexpr Line RIGHT = {
    {5,  14, 7, 0,  9, 2,  11, 4, 13, 6,  15, 8,  1,  10, 3, 12, 6, 11, 3, 7, 0,  13, 5, 10, 14, 15, 8,
     12, 4,  9, 1,  2, 15, 5,  1, 3,  7,  14, 6,  9,  11, 8, 12, 2, 10, 0, 4, 13, 8,  6, 4,  1,  3,  11,
     15, 0,  5, 12, 2, 13, 9,  7, 10, 14, 12, 15, 10, 4,  1, 5,  8, 7,  6, 2, 13, 14, 0, 3,  9,  11},
    {8, 9,  9,  11, 13, 15, 15, 5,  7,  7, 8, 11, 14, 14, 12, 6, 9,  13, 15, 7,  12, 8,  9,  11, 7,  7,  12,
     7, 6,  15, 13, 11, 9,  7,  15, 11, 8, 6, 6,  14, 12, 13, 5, 14, 13, 13, 7,  5,  15, 5,  8,  11, 14, 14,
     6, 14, 6,  9,  12, 9,  12, 5,  15, 8, 8, 5,  12, 9,  12, 5, 14, 6,  8,  13, 6,  5,  15, 13, 11, 11},
    {0x50a28be6, 0x5c4dd124, 0x6d703ef3, 0x7a6d76e9, 0x00000000}};

#define RIPEMD160_INLINE [[gnu::always_inline]] inline

// Function 1 takes the bits of y where x is set and those of z elsewhere. Function 3 takes x where
// z is set and y elsewhere. The last return serves function 4.
template <size_t FUNCTION>
RIPEMD160_INLINE uint32_t Mix(uint32_t x, uint32_t y, uint32_t z)
{
    if constexpr (FUNCTION == 0) return x ^ y ^ z;
    if constexpr (FUNCTION == 1) return z ^ (x & (y ^ z));
    if constexpr (FUNCTION == 2) return (x | ~y) ^ z;
    if constexpr (FUNCTION == 3) return y ^ (z & (x ^ y));
    return x ^ (y | ~z);
}

// The working variables never move: in step STEP, variable i (a is 0, e is 4) stands in place i - STEP.
template <size_t STEP, size_t FUNCTION>
RIPEMD160_INLINE void Step(uint32_t (&variables)[5], const uint32_t (&message)[16], const Line& line)
{
    // Adding 80 keeps the unsigned difference from wrapping. In step 1, a stands in place (0 + 80
    // - 1) % 5 = 4, where e stood in step 0.
    constexpr auto place = [](size_t i) { return (i + 80 - STEP) % 5; };
    uint32_t& a = variables[place(0)];
    uint32_t& c = variables[place(2)];
    a += Mix<FUNCTION>(variables[place(1)], c, variables[place(3)]) + message[line.word[STEP]] +
         line.constant[STEP / 16];
    // The new value stays where a was, which is the place of b in the next step.
    a = std::rotl(a, line.rotation[STEP]) + variables[place(4)];
    c = std::rotl(c, 10);
}

// The right line takes the functions in reverse: steps 0 to 15 use function 0 on the left and 4 on
// the right.
template <size_t... STEPS>
RIPEMD160_INLINE void BothLines(uint32_t (&left)[5], uint32_t (&right)[5], const uint32_t (&message)[16],
                                std::index_sequence<STEPS...>)
{
    ((Step<STEPS, STEPS / 16>(left, message, LEFT), Step<STEPS, 4 - STEPS / 16>(right, message, RIGHT)), ...);
}

void Compress(uint32_t (&state)[5], const unsigned char* data)
{
    uint32_t message[16], left[5], right[5];
    for (size_t i = 0; i < 16; ++i) message[i] = ReadLittleEndian32(data + 4 * i);
    std::copy_n(state, 5, left);
    std::copy_n(state, 5, right);
    BothLines(left, right, message, std::make_index_sequence<80>());

    // The loop overwrites state[0] at once, but the last sum still needs its old value. Going
    // upwards, each pass reads state[i + 1] before it is replaced. The 80 steps are a multiple of
    // five, so the variables are back in their own places here.
    const uint32_t first = state[0];
    for (size_t i = 0; i < 4; ++i) state[i] = state[i + 1] + left[(i + 2) % 5] + right[(i + 3) % 5];
    state[4] = first + left[1] + right[2];
}

} // namespace

Ripemd160Hasher& Ripemd160Hasher::Reset()
{
    std::copy_n(INITIAL_STATE, 5, m_state);
    m_count = 0;
    return *this;
}

Ripemd160Hasher& Ripemd160Hasher::Write(const unsigned char* data, size_t length)
{
    WriteInBlocks(m_buffer, m_count, data, length, [this](const unsigned char* blocks, size_t count) {
        for (size_t i = 0; i < count; ++i) Compress(m_state, blocks + 64 * i);
    });
    return *this;
}

void Ripemd160Hasher::Finalize(unsigned char* out)
{
    unsigned char bit_length[8];
    // Taken before the padding goes through Write(), which would count it as part of the message.
    WriteLittleEndian64(bit_length, m_count * 8);
    // Fills up to 8 bytes short of a block, with at least one byte. After 3 bytes it writes 1 +
    // 116 % 64 = 53, which makes 56; after 56 it writes 64, which makes 120.
    Write(MESSAGE_PADDING.data(), 1 + (119 - m_count) % 64);
    Write(bit_length, sizeof(bit_length));
    for (size_t i = 0; i < 5; ++i) WriteLittleEndian32(out + 4 * i, m_state[i]);
}
