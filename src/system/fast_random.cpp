/*
 * Draws random numbers from a ChaCha20 keystream that is keyed only when bytes are first needed;
 * FillBytes makes that check for the other draws. RandBits takes 64 bits at a time and keeps the
 * rest in m_bit_buffer, where the bits above m_bit_count are zero.
 */
#include "system/fast_random.h"

#include "system/random.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/cleanse.h"

#include <array>
#include <bit>
#include <cmath>

namespace {

constexpr std::array<unsigned char, ChaCha20Stream::KEYLEN> ZERO_KEY{};

} // namespace

FastRandomGenerator::FastRandomGenerator(bool deterministic)
    : m_needs_seed{!deterministic}, m_keystream{ZERO_KEY}
{
}

void FastRandomGenerator::Reseed()
{
    std::array<unsigned char, ChaCha20Stream::KEYLEN> key;
    FillRandomBytes(key);
    m_keystream.SetKey(key);
    CleanseMemory(key.data(), key.size());
    m_needs_seed = false;
}

void FastRandomGenerator::FillBytes(std::span<unsigned char> bytes)
{
    if (m_needs_seed) Reseed();
    if (!bytes.empty()) m_keystream.Keystream(bytes);
}

uint64_t FastRandomGenerator::Rand64()
{
    unsigned char bytes[8];
    FillBytes(bytes);
    return ReadLittleEndian64(bytes);
}

uint64_t FastRandomGenerator::RandBits(int bits)
{
    // Shifting by 64 would be undefined, so the mask below cannot serve this case.
    if (bits == 64) return Rand64();
    const uint64_t mask = (uint64_t{1} << bits) - 1;
    uint64_t result = m_bit_buffer & mask;
    if (m_bit_count >= bits) {
        m_bit_buffer >>= bits;
        m_bit_count -= bits;
    } else {
        // If 3 bits wait and 10 are wanted, 3 come from the buffer and 7 from the fresh word, and
        // 57 stay behind.
        const uint64_t fresh = Rand64();
        result = (fresh << m_bit_count | m_bit_buffer) & mask;
        m_bit_buffer = fresh >> (bits - m_bit_count);
        m_bit_count += 64 - bits;
    }
    return result;
}

uint64_t FastRandomGenerator::UniformBelow(uint64_t range)
{
    FATAL_CHECK(range > 0);
    const uint64_t maximum = range - 1;
    if (maximum == 0) return 0;
    const int bits = static_cast<int>(std::bit_width(maximum));
    // Drawing again keeps the results uniform, where a remainder would favour low ones. For range
    // 6, three bits are drawn, and 6 and 7 are rejected.
    while (true) {
        const uint64_t draw = RandBits(bits);
        if (draw <= maximum) return draw;
    }
}

double ExponentialFromUniform(uint64_t uniform)
{
    // The top 53 bits fit a double exactly and give a fraction below 1, so the logarithm stays
    // finite. A uniform of 2^63 gives 0.5 and thus about 0.693.
    return -std::log1p(static_cast<double>(uniform >> 11) * -0x1p-53);
}
