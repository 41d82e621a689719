/*
 * XORs the input into the Keccak state as little-endian lanes of 8 bytes and permutes the state
 * after every 17 lanes, or 136 bytes. Bytes that fill no lane wait in m_buffer; finalizing pads
 * them, permutes once more and reads the digest from the first four lanes.
 */
#include "crypto/sha3.h"

#include "util/byte_order.h"
#include "util/checks.h"

#include <algorithm>
#include <cstring>

namespace {

constexpr uint32_t RATE_LANES = 17;

} // namespace

void Sha3_256Hasher::AddLane(uint64_t lane)
{
    m_state[m_lane_index++] ^= lane;
    if (m_lane_index == RATE_LANES) {
        KeccakF1600(m_state);
        m_lane_index = 0;
    }
}

Sha3_256Hasher& Sha3_256Hasher::Write(std::span<const unsigned char> data)
{
    // With 3 bytes waiting and 20 arriving, 5 complete the buffered lane, 8 go in directly and 7
    // wait.
    if (const size_t missing = sizeof(m_buffer) - m_buffer_size;
        m_buffer_size != 0 && data.size() >= missing) {
        std::copy_n(data.begin(), missing, m_buffer + m_buffer_size);
        data = data.subspan(missing);
        m_buffer_size = 0;
        AddLane(ReadLittleEndian64(m_buffer));
    }
    for (; data.size() >= sizeof(m_buffer); data = data.subspan(sizeof(m_buffer))) {
        AddLane(ReadLittleEndian64(data.data()));
    }
    std::copy(data.begin(), data.end(), m_buffer + m_buffer_size);
    m_buffer_size += data.size();
    return *this;
}

Sha3_256Hasher& Sha3_256Hasher::Finalize(std::span<unsigned char> output)
{
    FATAL_CHECK(output.size() == OUTPUT_SIZE);
    std::fill(m_buffer + m_buffer_size, std::end(m_buffer), 0);
    // Write() leaves at most 7 bytes waiting, so there is room for this one.
    m_buffer[m_buffer_size] = 0x06;
    m_state[m_lane_index] ^= ReadLittleEndian64(m_buffer);
    // Ends the padding in byte 135. XOR lets it share that byte with 0x06 when 135 bytes are
    // pending.
    m_state[RATE_LANES - 1] ^= uint64_t{0x80} << 56;
    KeccakF1600(m_state);
    for (size_t i = 0; i < 4; ++i) WriteLittleEndian64(output.data() + 8 * i, m_state[i]);
    return *this;
}

Sha3_256Hasher& Sha3_256Hasher::Reset()
{
    m_state.fill(0);
    m_buffer_size = 0;
    m_lane_index = 0;
    return *this;
}
