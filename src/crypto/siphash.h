#pragma once

#include "util/byte_order.h"
#include "util/uint256.h"

#include <bit>
#include <cstdint>
#include <span>

// The four words of SipHash-2-4 and their steps.
struct SipState {
    uint64_t v0, v1, v2, v3;

    constexpr SipState(uint64_t k0, uint64_t k1)
        : v0(k0 ^ 0x736f6d6570736575), v1(k1 ^ 0x646f72616e646f6d), v2(k0 ^ 0x6c7967656e657261),
          v3(k1 ^ 0x7465646279746573)
    {
    }

    constexpr void Round()
    {
        v0 += v1;
        v2 += v3;
        v1 = std::rotl(v1, 13) ^ v0;
        v3 = std::rotl(v3, 16) ^ v2;
        v0 = std::rotl(v0, 32);
        v2 += v1;
        v0 += v3;
        v1 = std::rotl(v1, 17) ^ v2;
        v3 = std::rotl(v3, 21) ^ v0;
        v2 = std::rotl(v2, 32);
    }

    constexpr void Compress(uint64_t word)
    {
        v3 ^= word;
        Round();
        Round();
        v0 ^= word;
    }

    // `last_word` holds the length modulo 256 in its top byte, and below it the bytes that fill no whole
    // word.
    constexpr uint64_t Finish(uint64_t last_word)
    {
        Compress(last_word);
        v2 ^= 0xff;
        Round();
        Round();
        Round();
        Round();
        return v0 ^ v1 ^ v2 ^ v3;
    }
};

// Incremental SipHash-2-4. Copies go on independently; Finalize() leaves the hasher as it is.
class SipHasher
{
public:
    SipHasher(uint64_t k0, uint64_t k1) : m_state(k0, k1) {}
    // Only where the bytes written so far are a multiple of 8 in number.
    SipHasher& WriteWord(uint64_t data);
    SipHasher& Write(std::span<const unsigned char> data);
    uint64_t Finalize() const;

private:
    SipState m_state;
    uint64_t m_tail = 0;
    uint8_t m_count = 0;
};

inline SipState SipStateAfterHash(uint64_t k0, uint64_t k1, const uint256& value)
{
    SipState state{k0, k1};
    state.Compress(ReadLittleEndian64(value.data()));
    state.Compress(ReadLittleEndian64(value.data() + 8));
    state.Compress(ReadLittleEndian64(value.data() + 16));
    state.Compress(ReadLittleEndian64(value.data() + 24));
    return state;
}

// SipHash-2-4 of the 32 bytes of `value`.
inline uint64_t SipHash256(uint64_t k0, uint64_t k1, const uint256& value)
{
    return SipStateAfterHash(k0, k1, value).Finish(uint64_t{32} << 56);
}

// SipHash-2-4 of the 32 bytes of `value` and the 4 little-endian bytes of `extra`.
inline uint64_t SipHash256Extra(uint64_t k0, uint64_t k1, const uint256& value, uint32_t extra)
{
    return SipStateAfterHash(k0, k1, value).Finish(uint64_t{36} << 56 | extra);
}
