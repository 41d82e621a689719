/*
 * Runs SHAKE as a byte sponge over the Keccak permutation. One position counts the used bytes at
 * the front of the state, first while absorbing and then, after finalizing, while squeezing. The
 * state is permuted whenever input fills the rate, and again when output is wanted and the current
 * block is spent. The permutation itself is the generic lane code, run here with plain 64-bit
 * integers.
 */
#include "crypto/keccak.h"

#include "crypto/keccak_lanes.h"
#include "util/byte_order.h"
#include "util/cleanse.h"

#include <algorithm>
#include <bit>

namespace {

struct SingleLane {
    static uint64_t Xor(uint64_t a, uint64_t b) { return a ^ b; }
    static uint64_t Xor3(uint64_t a, uint64_t b, uint64_t c) { return a ^ b ^ c; }
    static uint64_t Chi(uint64_t a, uint64_t b, uint64_t c) { return a ^ (~b & c); }
    template <int BITS>
    static uint64_t Rotate(uint64_t a)
    {
        return std::rotl(a, BITS);
    }
    static uint64_t Constant(uint64_t value) { return value; }
};

} // namespace

void KeccakF1600(KeccakState& state)
{
    uint64_t lanes[25];
    std::copy(state.begin(), state.end(), lanes);
    KeccakPermute<SingleLane>(lanes);
    std::copy(std::begin(lanes), std::end(lanes), state.begin());
}

// The state's bytes are its lanes, each little-endian, as they stand in memory.
template <size_t RATE>
ShakeSponge<RATE>& ShakeSponge<RATE>::Absorb(std::span<const unsigned char> data)
{
    auto* const bytes = reinterpret_cast<unsigned char*>(m_state.data());
    while (!data.empty()) {
        const size_t length = std::min(data.size(), RATE - m_position);
        for (size_t i = 0; i < length; ++i) bytes[m_position + i] ^= data[i];
        data = data.subspan(length);
        m_position += length;
        // Permuting as soon as the block is full keeps the position below RATE between calls, so
        // Finalize() has room for its padding. With a rate of 168, absorbing 170 bytes permutes
        // once and leaves the position at 2.
        if (m_position == RATE) {
            KeccakF1600(m_state);
            m_position = 0;
        }
    }
    return *this;
}

template <size_t RATE>
ShakeSponge<RATE>& ShakeSponge<RATE>::Finalize()
{
    auto* const bytes = reinterpret_cast<unsigned char*>(m_state.data());
    // XOR lets both padding marks share a byte: at position RATE - 1 they combine to 0x1f ^ 0x80 =
    // 0x9f.
    bytes[m_position] ^= 0x1f;
    bytes[RATE - 1] ^= 0x80;
    // Marks the block as spent, so that the first Squeeze() permutes the padded state before it
    // gives out a byte.
    m_position = RATE;
    return *this;
}

template <size_t RATE>
ShakeSponge<RATE>& ShakeSponge<RATE>::Squeeze(std::span<unsigned char> output)
{
    const auto* const bytes = reinterpret_cast<const unsigned char*>(m_state.data());
    while (!output.empty()) {
        // Permuting waits until more bytes are wanted, so two reads of 100 bytes give the same
        // output as one of 200.
        if (m_position == RATE) {
            KeccakF1600(m_state);
            m_position = 0;
        }
        const size_t length = std::min(output.size(), RATE - m_position);
        std::copy_n(bytes + m_position, length, output.begin());
        output = output.subspan(length);
        m_position += length;
    }
    return *this;
}

template <size_t RATE>
void ShakeSponge<RATE>::Wipe()
{
    CleanseMemory(m_state.data(), sizeof(m_state));
    m_position = 0;
}

// The member templates are defined in this file, so other files can link only against the rates
// instantiated here.
template class ShakeSponge<SHAKE128_RATE>;
template class ShakeSponge<SHAKE256_RATE>;
