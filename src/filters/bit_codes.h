#pragma once

#include "serialize/serialize.h"
#include "serialize/streams.h"
#include "util/byte_order.h"

#include <algorithm>
#include <array>
#include <bit>
#include <cstdint>
#include <span>
#include <stdexcept>

inline void CheckBitCount(int nbits)
{
    if (nbits < 0 || nbits > 64) throw std::out_of_range("nbits must be between 0 and 64");
}

// Reads bits from a span reader, the highest of each byte first. Takes no byte before it is needed.
class BitReader
{
public:
    explicit BitReader(SpanReader& source) : m_source{source} {}

    // Takes up to 64 bits.
    uint64_t ReadBits(int nbits)
    {
        CheckBitCount(nbits);
        uint64_t result = 0;
        while (nbits > 0) {
            if (m_count == 0) FetchByte();
            const int taken = std::min(m_count, nbits);
            result = result << taken | m_buffer >> (8 - taken);
            Drop(taken);
            nbits -= taken;
        }
        return result;
    }

    // Takes the ones before the next zero, and the zero.
    uint64_t ReadUnary()
    {
        uint64_t result = 0;
        while (true) {
            if (m_count == 0) FetchByte();
            // Behind the bits that are left stand zeros.
            const int ones = std::countl_one(m_buffer);
            result += ones;
            if (ones < m_count) {
                Drop(ones + 1);
                return result;
            }
            m_count = 0;
        }
    }

private:
    void FetchByte()
    {
        m_buffer = ReadInteger<uint8_t>(m_source);
        m_count = 8;
    }
    void Drop(int nbits)
    {
        m_buffer = static_cast<uint8_t>(m_buffer << nbits);
        m_count -= nbits;
    }

    SpanReader& m_source;
    // The bits that are left of the last byte, at the top.
    uint8_t m_buffer = 0;
    int m_count = 0;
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
        CheckBitCount(nbits);
        if (nbits == 0) return;
        data <<= 64 - nbits;
        m_buffer |= data >> m_count;
        const int room = 64 - m_count;
        if (nbits < room) {
            m_count += nbits;
            return;
        }
        m_count = 64;
        Flush();
        m_buffer = room < 64 ? data << room : 0;
        m_count = nbits - room;
    }
    // Fills up the last byte with zeros.
    void Flush()
    {
        std::array<unsigned char, 8> bytes;
        WriteBigEndian64(bytes.data(), m_buffer);
        m_sink.write(std::span<const unsigned char>{bytes}.first((m_count + 7) / 8));
        m_buffer = 0;
        m_count = 0;
    }

private:
    Sink& m_sink;
    // The bits that wait, at the top; fewer than 64 between calls.
    uint64_t m_buffer = 0;
    int m_count = 0;
};

// Golomb-Rice codes: the quotient by 2^P in ones, a zero, the remainder in P bits.
inline uint64_t GolombRiceDecode(BitReader& reader, uint8_t P)
{
    const uint64_t quotient = reader.ReadUnary();
    return (quotient << P) + reader.ReadBits(P);
}

template <typename Sink>
void GolombRiceEncode(BitWriter<Sink>& writer, uint8_t P, uint64_t value)
{
    CheckBitCount(P);
    uint64_t quotient = P < 64 ? value >> P : 0;
    for (; quotient > 0; quotient -= std::min<uint64_t>(quotient, 64)) {
        writer.WriteBits(~uint64_t{0}, static_cast<int>(std::min<uint64_t>(quotient, 64)));
    }
    writer.WriteBits(0, 1);
    writer.WriteBits(value, P);
}
