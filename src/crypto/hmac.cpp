/*
 * Computes HMAC with two hashers that start from the same key under different pads. Message data
 * goes to the inner one alone, and finalizing passes its digest through the outer one. That
 * finishes both hashers, so an object serves for one message.
 */
#include "crypto/hmac.h"

#include <cstring>

namespace {

// Feeds both hashers the key block under their pads. A key longer than a block is hashed first.
template <size_t BLOCK_SIZE, typename Hasher>
void AbsorbKey(Hasher& outer, Hasher& inner, const unsigned char* key, size_t keylen)
{
    unsigned char block[BLOCK_SIZE] = {};
    // A key of exactly one block is copied as it is. With 64-byte blocks, a 65-byte key becomes
    // its 32-byte digest followed by 32 zeros.
    if (keylen > BLOCK_SIZE) {
        Hasher().Write(key, keylen).Finalize(block);
    } else if (keylen != 0) {
        // Skipped for an empty key, whose pointer may be null; the block then stays all zeros.
        std::memcpy(block, key, keylen);
    }
    for (unsigned char& byte : block) byte ^= 0x5c;
    outer.Write(block, BLOCK_SIZE);
    // Removes the outer pad and applies the inner one in a single pass: key byte 0x01 stands as
    // 0x5d and becomes 0x5d ^ 0x6a = 0x37, which is 0x01 ^ 0x36.
    for (unsigned char& byte : block) byte ^= 0x5c ^ 0x36;
    inner.Write(block, BLOCK_SIZE);
}

template <typename Hasher>
void FinalizeBoth(Hasher& outer, Hasher& inner, unsigned char* out)
{
    unsigned char digest[Hasher::OUTPUT_SIZE];
    inner.Finalize(digest);
    outer.Write(digest, sizeof(digest)).Finalize(out);
}

} // namespace

HmacSha256::HmacSha256(const unsigned char* key, size_t keylen)
{
    AbsorbKey<64>(m_outer, m_inner, key, keylen);
}

HmacSha256& HmacSha256::Write(const unsigned char* data, size_t len)
{
    m_inner.Write(data, len);
    return *this;
}

void HmacSha256::Finalize(unsigned char* out) { FinalizeBoth(m_outer, m_inner, out); }

HmacSha512::HmacSha512(const unsigned char* key, size_t keylen)
{
    AbsorbKey<128>(m_outer, m_inner, key, keylen);
}

HmacSha512& HmacSha512::Write(const unsigned char* data, size_t len)
{
    m_inner.Write(data, len);
    return *this;
}

void HmacSha512::Finalize(unsigned char* out) { FinalizeBoth(m_outer, m_inner, out); }
