#include "crypto/poly1305.h"

#include "util/byte_order.h"
#include "util/checks.h"
#include "util/cleanse.h"

#include <algorithm>
#include <cstring>

namespace
{

constexpr uint32_t LIMB_MASK = 0x3ffffff;

// Cuts 16 little-endian bytes into limbs of 26 bits.
void SplitIntoLimbs(const unsigned char* bytes, uint32_t (&limbs)[5])
{
    const uint64_t low = ReadLittleEndian64(bytes), high = ReadLittleEndian64(bytes + 8);
    limbs[0] = low & LIMB_MASK;
    limbs[1] = (low >> 26) & LIMB_MASK;
    limbs[2] = (low >> 52 | high << 12) & LIMB_MASK;
    limbs[3] = (high >> 14) & LIMB_MASK;
    limbs[4] = high >> 40;
}

} // namespace

Poly1305Mac::Poly1305Mac(std::span<const unsigned char, KEYLEN> key)
{
    unsigned char clamped[16];
    std::copy_n(key.begin(), 16, clamped);
    for (const size_t i : {3, 7, 11, 15})
        clamped[i] &= 0x0f;
    for (const size_t i : {4, 8, 12})
        clamped[i] &= 0xfc;
    SplitIntoLimbs(clamped, m_r);
    CleanseMemory(clamped, sizeof(clamped));
    for (size_t i = 0; i < 4; ++i)
        m_pad[i] = ReadLittleEndian32(key.data() + 16 + 4 * i);
}

void Poly1305Mac::ProcessBlocks(const unsigned char* data, size_t blocks)
{
    const uint64_t r0 = m_r[0], r1 = m_r[1], r2 = m_r[2], r3 = m_r[3], r4 = m_r[4];
    // What passes 2^130 comes back five times as heavy.
    const uint64_t s1 = r1 * 5, s2 = r2 * 5, s3 = r3 * 5, s4 = r4 * 5;
    const uint32_t top_bit = m_final ? 0 : 1u << 24;
    uint64_t h0 = m_h[0], h1 = m_h[1], h2 = m_h[2], h3 = m_h[3], h4 = m_h[4];

    for (; blocks > 0; --blocks, data += 16) {
        uint32_t message[5];
        SplitIntoLimbs(data, message);
        h0 += message[0];
        h1 += message[1];
        h2 += message[2];
        h3 += message[3];
        h4 += message[4] | top_bit;

        uint64_t d0 = h0 * r0 + h1 * s4 + h2 * s3 + h3 * s2 + h4 * s1;
        uint64_t d1 = h0 * r1 + h1 * r0 + h2 * s4 + h3 * s3 + h4 * s2;
        uint64_t d2 = h0 * r2 + h1 * r1 + h2 * r0 + h3 * s4 + h4 * s3;
        uint64_t d3 = h0 * r3 + h1 * r2 + h2 * r1 + h3 * r0 + h4 * s4;
        uint64_t d4 = h0 * r4 + h1 * r3 + h2 * r2 + h3 * r1 + h4 * r0;

        d1 += d0 >> 26;
        d2 += d1 >> 26;
        d3 += d2 >> 26;
        d4 += d3 >> 26;
        h0 = (d0 & LIMB_MASK) + (d4 >> 26) * 5;
        h1 = (d1 & LIMB_MASK) + (h0 >> 26);
        h0 &= LIMB_MASK;
        h2 = d2 & LIMB_MASK;
        h3 = d3 & LIMB_MASK;
        h4 = d4 & LIMB_MASK;
    }
    m_h[0] = h0;
    m_h[1] = h1;
    m_h[2] = h2;
    m_h[3] = h3;
    m_h[4] = h4;
}

Poly1305Mac& Poly1305Mac::Update(std::span<const unsigned char> msg)
{
    if (m_leftover != 0) {
        const size_t length = std::min(sizeof(m_buffer) - m_leftover, msg.size());
        std::copy_n(msg.begin(), length, m_buffer + m_leftover);
        m_leftover += length;
        if (m_leftover < sizeof(m_buffer))
            return *this;
        ProcessBlocks(m_buffer, 1);
        m_leftover = 0;
        msg = msg.subspan(length);
    }
    const size_t whole = msg.size() / sizeof(m_buffer) * sizeof(m_buffer);
    ProcessBlocks(msg.data(), whole / sizeof(m_buffer));
    std::copy(msg.begin() + whole, msg.end(), m_buffer);
    m_leftover = msg.size() - whole;
    return *this;
}

void Poly1305Mac::Finalize(std::span<unsigned char> out)
{
    FATAL_CHECK(out.size() == TAGLEN);
    if (m_leftover != 0) {
        m_buffer[m_leftover] = 1;
        std::fill(m_buffer + m_leftover + 1, std::end(m_buffer), 0);
        m_final = 1;
        ProcessBlocks(m_buffer, 1);
    }

    uint32_t carry = 0;
    for (uint32_t& limb : m_h) {
        limb += carry;
        carry = limb >> 26;
        limb &= LIMB_MASK;
    }
    m_h[0] += carry * 5;
    m_h[1] += m_h[0] >> 26;
    m_h[0] &= LIMB_MASK;

    // Where adding 5 passes 2^130, the sum is the reduced value.
    uint32_t reduced[5];
    carry = 5;
    for (size_t i = 0; i < 5; ++i) {
        reduced[i] = m_h[i] + carry;
        carry = reduced[i] >> 26;
        reduced[i] &= LIMB_MASK;
    }
    const uint32_t take_reduced = 0u - carry;
    for (size_t i = 0; i < 5; ++i)
        m_h[i] = (m_h[i] & ~take_reduced) | (reduced[i] & take_reduced);

    const uint32_t words[4] = {m_h[0] | m_h[1] << 26, m_h[1] >> 6 | m_h[2] << 20, m_h[2] >> 12 | m_h[3] << 14,
                               m_h[3] >> 18 | m_h[4] << 8};
    uint64_t sum = 0;
    for (size_t i = 0; i < 4; ++i) {
        sum = (sum >> 32) + words[i] + m_pad[i];
        WriteLittleEndian32(out.data() + 4 * i, static_cast<uint32_t>(sum));
    }
    CleanseMemory(m_r, sizeof(m_r));
    CleanseMemory(m_h, sizeof(m_h));
    CleanseMemory(m_pad, sizeof(m_pad));
}
