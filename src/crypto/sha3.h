#pragma once

#include "crypto/keccak.h"

#include <cstddef>
#include <cstdint>
#include <span>

// Incremental SHA3-256.
class Sha3_256Hasher
{
public:
    static constexpr size_t OUTPUT_SIZE = 32;

    Sha3_256Hasher& Write(std::span<const unsigned char> data);
    // `output` must hold exactly 32 bytes. The hasher is used again only after Reset().
    Sha3_256Hasher& Finalize(std::span<unsigned char> output);
    Sha3_256Hasher& Reset();

private:
    void AddLane(uint64_t lane);

    KeccakState m_state{};
    unsigned char m_buffer[8];
    uint32_t m_buffer_size = 0;
    uint32_t m_lane_index = 0;
};
