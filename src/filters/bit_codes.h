#pragma once

#include "serialize/serialize.h"
#include "serialize/streams.h"

#include <algorithm>
#include <cstdint>
#include <stdexcept>

// Reads bits from a span reader, the highest of each byte first.
class BitReader
{
public:
    explicit BitReader(SpanReader& source) : m_source{source} {}

    // Takes up to 64 bits.
    uint64_t ReadBits(int nbits)
    {
        if (nbits < 0 || nbits > 64) throw std::out_of_range("nbits must be between 0 and 64");
        uint64_t result = 0;
        while (nbits > 0) {
            if (m_offset == 8) {
                m_buffer = ReadInteger<uint8_t>(m_source);
                m_offset = 0;
            }
            const int taken = std::min(8 - m_offset, nbits);
            result = result << taken | static_cast<uint8_t>(m_buffer << m_offset) >> (8 - taken);
            m_offset += taken;
            nbits -= taken;
        }
        return result;
    }

private:
    SpanReader& m_source;
    uint8_t m_buffer = 0;
    // Bits of the buffer that have been read.
    int m_offset = 8;
};

// Writes bits to a sink, the highest of each byte first. Flush() ends the code.
template <typename Sink>
class BitWriter
{
public:
    explicit BitWriter(Sink& sink) : m_sink{sink} {}

    // Writes the lowest bits of the data, up to 64.
    void WriteBits(uint64_t data, int nbits)
    {
        if (nbits < 0 || nbits > 64) throw std::out_of_range("nbits must be between 0 and 64");
        while (nbits > 0) {
            const int taken = std::min(8 - m_offset, nbits);
            m_buffer |= static_cast<uint8_t>(data << (64 - nbits) >> (64 - 8 + m_offset));
            m_offset += taken;
            nbits -= taken;
            if (m_offset == 8) Flush();
        }
    }
    // Fills up the last byte with zeros.
    void Flush()
    {
        if (m_offset == 0) return;
        WriteInteger(m_sink, m_buffer);
        m_buffer = 0;
        m_offset = 0;
    }

private:
    Sink& m_sink;
    uint8_t m_buffer = 0;
    int m_offset = 0;
};

// Golomb-Rice codes: the quotient by 2^P in ones, a zero, the remainder in P bits.
inline uint64_t GolombRiceDecode(BitReader& reader, uint8_t P)
{
    uint64_t quotient = 0;
    while (reader.ReadBits(1) == 1) ++quotient;
    return (quotient << P) + reader.ReadBits(P);
}
