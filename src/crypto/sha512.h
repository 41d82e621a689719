#pragma once

#include <cstddef>
#include <cstdint>

// Incremental SHA-512. A copy taken in mid-message goes on independently.
class Sha512Hasher
{
public:
    static constexpr size_t OUTPUT_SIZE = 64;

    Sha512Hasher() { Reset(); }
    Sha512Hasher& Write(const unsigned char* data, size_t length);
    // Writes 64 bytes. The hasher is used again only after Reset().
    void Finalize(unsigned char* out);
    Sha512Hasher& Reset();
    uint64_t BytesWritten() const { return m_count; }

private:
    uint64_t m_state[8];
    unsigned char m_buffer[128];
    uint64_t m_count;
};
