#pragma once

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>

// Lane (x, y) of the Keccak state stands at index x + 5 * y.
using KeccakState = std::array<uint64_t, 25>;

constexpr std::array<uint64_t, 24> KECCAK_ROUND_CONSTANTS = {
    0x0000000000000001, 0x0000000000008082, 0x800000000000808a, 0x8000000080008000, 0x000000000000808b,
    0x0000000080000001, 0x8000000080008081, 0x8000000000008009, 0x000000000000008a, 0x0000000000000088,
    0x0000000080008009, 0x000000008000000a, 0x000000008000808b, 0x800000000000008b, 0x8000000000008089,
    0x8000000000008003, 0x8000000000008002, 0x8000000000000080, 0x000000000000800a, 0x800000008000000a,
    0x8000000080008081, 0x8000000000008080, 0x0000000080000001, 0x8000000080008008,
};

void KeccakF1600(KeccakState& state);

// A SHAKE sponge: any number of Absorb(), one Finalize(), any number of Squeeze().
template <size_t RATE>
class ShakeSponge
{
public:
    ShakeSponge& Absorb(std::span<const unsigned char> data);
    ShakeSponge& Finalize();
    ShakeSponge& Squeeze(std::span<unsigned char> output);
    // Forgets everything absorbed, in a way that the optimiser keeps.
    void Wipe();

private:
    KeccakState m_state{};
    size_t m_position = 0;
};

constexpr size_t SHAKE128_RATE = 168;
constexpr size_t SHAKE256_RATE = 136;
using Shake128 = ShakeSponge<SHAKE128_RATE>;
using Shake256 = ShakeSponge<SHAKE256_RATE>;
