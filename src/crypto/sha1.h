#pragma once

#include <cstddef>
#include <cstdint>

// Incremental SHA-1, for the script opcode of that name only.
class Sha1Hasher
{
public:
    static constexpr size_t OUTPUT_SIZE = 20;

    Sha1Hasher() { Reset(); }
    Sha1Hasher& Write(const unsigned char* data, size_t length);
    // Writes 20 bytes. The hasher is used again only after Reset().
    void Finalize(unsigned char* out);
    Sha1Hasher& Reset();

private:
    uint32_t m_state[5];
    unsigned char m_buffer[64];
    uint64_t m_count;
};
