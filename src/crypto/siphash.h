#ifndef QUORVANE_CRYPTO_SIPHASH_H
#define QUORVANE_CRYPTO_SIPHASH_H

#include <cstdint>
#include <span>

class uint256;

// Incremental SipHash-2-4. Copies go on independently; Finalize() leaves the hasher as it is.
class SipHasher
{
public:
    SipHasher(uint64_t k0, uint64_t k1);
    // Only where the bytes written so far are a multiple of 8 in number.
    SipHasher& WriteWord(uint64_t data);
    SipHasher& Write(std::span<const unsigned char> data);
    uint64_t Finalize() const;

private:
    uint64_t m_v[4];
    uint64_t m_tail = 0;
    uint8_t m_count = 0;
};

// SipHash-2-4 of the 32 bytes of `value`.
uint64_t SipHash256(uint64_t k0, uint64_t k1, const uint256& value);
// SipHash-2-4 of the 32 bytes of `value` and the 4 little-endian bytes of `extra`.
uint64_t SipHash256Extra(uint64_t k0, uint64_t k1, const uint256& value, uint32_t extra);

#endif // QUORVANE_CRYPTO_SIPHASH_H
