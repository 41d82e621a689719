/*
 * Feeds SipHash whole 8-byte words where it can and gathers stray bytes in m_tail until they make
 * one.
 */
#include "crypto/siphash.h"

#include "util/checks.h"

SipHasher& SipHasher::WriteWord(uint64_t data)
{
    const uint8_t count = m_count;
    FATAL_CHECK(count % 8 == 0);
    m_state.Compress(data);
    m_count += 8;
    return *this;
}

SipHasher& SipHasher::Write(std::span<const unsigned char> data)
{
    for (; m_count % 8 == 0 && data.size() >= 8; data = data.subspan(8)) {
        m_state.Compress(ReadLittleEndian64(data.data()));
        m_count += 8;
    }
    for (const unsigned char byte : data) {
        m_tail |= uint64_t{byte} << (8 * (m_count % 8));
        if (++m_count % 8 == 0) {
            m_state.Compress(m_tail);
            m_tail = 0;
        }
    }
    return *this;
}

// Finishes a copy of the state. m_count wraps at 256, which suits the length byte and keeps
// m_count % 8 right.
uint64_t SipHasher::Finalize() const { return SipState{m_state}.Finish(m_tail | uint64_t{m_count} << 56); }
