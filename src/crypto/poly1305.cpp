#include "crypto/poly1305.h"

#include "crypto/poly1305_eight_way.h"
#include "crypto/processor_features.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/cleanse.h"

#include <algorithm>
#include <cstring>

namespace {

// For shorter runs, the powers of r that the vector form needs cost as much as it saves.
constexpr size_t LONG_RUN_BLOCKS = 16;
constexpr uint64_t MASK_44 = (uint64_t{1} << 44) - 1, MASK_42 = (uint64_t{1} << 42) - 1;

using Wide = unsigned __int128;

// A number in limbs of 44, 44 and 42 bits; they may hold a little more between operations.
struct Limbs {
    uint64_t l0, l1, l2;

    explicit Limbs(const uint64_t (&limbs)[3]) : l0(limbs[0]), l1(limbs[1]), l2(limbs[2]) {}
    // From 16 little-endian bytes.
    explicit Limbs(const unsigned char* bytes)
    {
        const uint64_t low = ReadLittleEndian64(bytes), high = ReadLittleEndian64(bytes + 8);
        l0 = low & MASK_44;
        l1 = (low >> 44 | high << 20) & MASK_44;
        l2 = high >> 24;
    }
    void Store(uint64_t (&limbs)[3]) const
    {
        limbs[0] = l0;
        limbs[1] = l1;
        limbs[2] = l2;
    }
};

// A sum of products, its limbs still as wide as they came out.
struct ProductSum {
    Wide p0 = 0, p1 = 0, p2 = 0;

    // What passes 2^130 comes back five times as heavy; two limbs of 44 bits pass it by two bits more.
    void Add(const Limbs& a, const Limbs& b)
    {
        const uint64_t folded1 = b.l1 * 20, folded2 = b.l2 * 20;
        p0 += Wide{a.l0} * b.l0 + Wide{a.l1} * folded2 + Wide{a.l2} * folded1;
        p1 += Wide{a.l0} * b.l1 + Wide{a.l1} * b.l0 + Wide{a.l2} * folded2;
        p2 += Wide{a.l0} * b.l2 + Wide{a.l1} * b.l1 + Wide{a.l2} * b.l0;
    }

    void CarryInto(Limbs& result)
    {
        p1 += static_cast<uint64_t>(p0 >> 44);
        p2 += static_cast<uint64_t>(p1 >> 44);
        result.l0 = (static_cast<uint64_t>(p0) & MASK_44) + static_cast<uint64_t>(p2 >> 42) * 5;
        result.l1 = (static_cast<uint64_t>(p1) & MASK_44) + (result.l0 >> 44);
        result.l0 &= MASK_44;
        result.l2 = static_cast<uint64_t>(p2) & MASK_42;
    }
};

} // namespace

Poly1305Mac::Poly1305Mac(std::span<const unsigned char, KEYLEN> key)
{
    unsigned char clamped[16];
    std::copy_n(key.begin(), 16, clamped);
    for (const size_t i : {3, 7, 11, 15}) clamped[i] &= 0x0f;
    for (const size_t i : {4, 8, 12}) clamped[i] &= 0xfc;
    Limbs(clamped).Store(m_r);
    CleanseMemory(clamped, sizeof(clamped));
    for (size_t i = 0; i < 2; ++i) m_pad[i] = ReadLittleEndian64(key.data() + 16 + 8 * i);
}

void Poly1305Mac::ProcessBlocks(const unsigned char* data, size_t blocks)
{
    if (blocks >= LONG_RUN_BLOCKS && GetProcessorFeatures().avx512ifma) {
        const size_t run = blocks / 8 * 8;
        Poly1305EightWayAvx512(m_h, m_r, data, run);
        data += 16 * run;
        blocks -= run;
    }

    const uint64_t top_bit = m_final ? 0 : uint64_t{1} << 40;
    const auto load = [top_bit](const unsigned char* block) {
        Limbs message{block};
        message.l2 |= top_bit;
        return message;
    };
    const Limbs r{m_r};
    Limbs h{m_h};
    const auto add_to_h = [&h](const Limbs& message) {
        h.l0 += message.l0;
        h.l1 += message.l1;
        h.l2 += message.l2;
    };

    // Two blocks at a time, whose multiplications need not wait for each other:
    // (h + first) * r^2 + second * r.
    if (blocks >= 2) {
        Limbs r_squared = r;
        ProductSum square;
        square.Add(r, r);
        square.CarryInto(r_squared);
        for (; blocks >= 2; blocks -= 2, data += 32) {
            add_to_h(load(data));
            ProductSum sum;
            sum.Add(load(data + 16), r);
            sum.Add(h, r_squared);
            sum.CarryInto(h);
        }
    }
    if (blocks == 1) {
        add_to_h(load(data));
        ProductSum sum;
        sum.Add(h, r);
        sum.CarryInto(h);
    }
    h.Store(m_h);
}

Poly1305Mac& Poly1305Mac::Update(std::span<const unsigned char> msg)
{
    if (m_leftover != 0) {
        const size_t length = std::min(sizeof(m_buffer) - m_leftover, msg.size());
        std::copy_n(msg.begin(), length, m_buffer + m_leftover);
        m_leftover += length;
        if (m_leftover < sizeof(m_buffer)) return *this;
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

    // Twice, since the carry out of the top comes in again at the bottom.
    uint64_t h0 = m_h[0], h1 = m_h[1], h2 = m_h[2];
    for (int i = 0; i < 2; ++i) {
        h1 += h0 >> 44;
        h0 &= MASK_44;
        h2 += h1 >> 44;
        h1 &= MASK_44;
        h0 += (h2 >> 42) * 5;
        h2 &= MASK_42;
    }

    // Where adding 5 passes 2^130, the sum is the reduced value.
    const uint64_t g0 = h0 + 5, g1 = h1 + (g0 >> 44), g2 = h2 + (g1 >> 44);
    const uint64_t take_sum = 0 - (g2 >> 42);
    h0 = (h0 & ~take_sum) | (g0 & MASK_44 & take_sum);
    h1 = (h1 & ~take_sum) | (g1 & MASK_44 & take_sum);
    h2 = (h2 & ~take_sum) | (g2 & MASK_42 & take_sum);

    const Wide low = Wide{h0 | h1 << 44} + m_pad[0];
    WriteLittleEndian64(out.data(), static_cast<uint64_t>(low));
    WriteLittleEndian64(out.data() + 8, (h1 >> 20 | h2 << 24) + m_pad[1] + static_cast<uint64_t>(low >> 64));
    CleanseMemory(m_r, sizeof(m_r));
    CleanseMemory(m_h, sizeof(m_h));
    CleanseMemory(m_pad, sizeof(m_pad));
}
