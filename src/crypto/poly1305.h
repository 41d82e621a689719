#pragma once

#include <cstddef>
#include <cstdint>
#include <span>

// Poly1305, the one-time authenticator: one key, one message, one Finalize().
class Poly1305Mac
{
public:
    static constexpr size_t KEYLEN = 32;
    static constexpr size_t TAGLEN = 16;

    explicit Poly1305Mac(std::span<const unsigned char, KEYLEN> key);
    Poly1305Mac& Update(std::span<const unsigned char> msg);
    // `out` must hold exactly 16 bytes. Forgets the key.
    void Finalize(std::span<unsigned char> out);

private:
    void ProcessBlocks(const unsigned char* data, size_t blocks);

    // Numbers in limbs of 44, 44 and 42 bits, the least significant first; those of m_h may hold a little
    // more.
    uint64_t m_r[3];
    uint64_t m_h[3] = {};
    uint64_t m_pad[2];
    size_t m_leftover = 0;
    unsigned char m_buffer[16];
    uint8_t m_final = 0;
};
