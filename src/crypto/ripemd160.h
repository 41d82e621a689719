#pragma once

#include <cstddef>
#include <cstdint>

// Incremental RIPEMD-160. A copy taken in mid-message goes on independently.
class Ripemd160Hasher
{
public:
    static constexpr size_t OUTPUT_SIZE = 20;

    Ripemd160Hasher() { Reset(); }
    Ripemd160Hasher& Write(const unsigned char* data, size_t length);
    // Writes 20 bytes. The hasher is used again only after Reset().
    void Finalize(unsigned char* out);
    Ripemd160Hasher& Reset();

private:
    uint32_t m_state[5];
    unsigned char m_buffer[64];
    uint64_t m_count;
};
