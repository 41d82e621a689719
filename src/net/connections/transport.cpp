/*
 * Turns the bytes of a connection into messages and messages into bytes, each payload going behind
 * a fixed-size header that carries its length and checksum. Arriving bytes fill the header, then
 * the payload, until GetReceivedMessage() hands the message over and makes that side ready for the
 * next header. On the way out SetMessageToSend() takes one message, PeekBytesToSend() shows what
 * is left of its header or payload, and MarkBytesSent() moves on once bytes have gone. Both
 * directions have their own mutex and state, so neither waits for the other.
 */
#include "net/connections/transport.h"

#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "system/random.h"
#include "util/allocation_size.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/hex.h"
#include "util/text.h"

#include <algorithm>
#include <utility>

namespace {

// A short text lives inside its string object.
size_t TextUsage(const std::string& text)
{
    // An empty string has just the capacity of the buffer inside its object. More than that means
    // a separate allocation, with one byte extra for the closing zero.
    static const size_t inline_capacity = std::string{}.capacity();
    return text.capacity() > inline_capacity ? AllocationUsage(text.capacity() + 1) : 0;
}

} // namespace

size_t CNetMessage::MemoryUsage() const
{
    return sizeof(*this) - sizeof(m_payload) + m_payload.MemoryUsage() + TextUsage(m_type);
}

size_t SendMemoryOf(const CSerializedNetMsg& message)
{
    return sizeof(message) + TextUsage(message.m_type) + AllocationUsage(message.m_payload);
}

// Copies with std::copy, which moves a block of memory; std::ranges::copy would take byte by byte.
void AppendReceivedBytes(DataStream::Storage& buffer, std::span<const unsigned char> bytes, size_t expected)
{
    constexpr size_t FIRST_STEP = 262'144;
    const size_t old_size = buffer.size();
    const size_t new_size = old_size + bytes.size();
    if (new_size > buffer.capacity()) {
        // Left to itself, a vector with this allocator moves its contents one by one.
        DataStream::Storage larger;
        // With 1,000 bytes here and 4,000,000 expected, room is made for 263,144; at 300,000 bytes
        // doubling wins and gives 600,000. The outer maximum keeps room for the bytes at hand even
        // if fewer were expected.
        larger.reserve(std::max(new_size, std::min(expected, std::max(new_size + FIRST_STEP, 2 * new_size))));
        larger.resize(old_size);
        std::copy(buffer.begin(), buffer.end(), larger.begin());
        buffer.swap(larger);
    }
    // The capacity suffices by now, so this cannot make the vector move its contents by itself.
    buffer.resize(new_size);
    std::copy(bytes.begin(), bytes.end(), buffer.begin() + old_size);
}

V1Transport::V1Transport(NodeId node_id) : m_message_start{GetChainParams().messageStart}, m_node_id{node_id}
{
}

TransportInfo V1Transport::GetTransportInfo() const noexcept
{
    return {TransportProtocolType::V1, std::nullopt};
}

bool V1Transport::HasCompleteMessage() const noexcept
{
    const UniqueLock lock{m_recv_mutex};
    return CompleteInternal();
}

bool V1Transport::CompleteInternal() const
{
    // A message without payload is complete as soon as its header has been read.
    return m_in_payload && m_payload.size() == m_header.m_payload_size;
}

bool V1Transport::ReceiveBytes(std::span<const unsigned char>& bytes) noexcept
{
    const UniqueLock lock{m_recv_mutex};
    // One call reads from the header or the payload, not both, so the caller has to loop. Only a
    // header can fail; the span then stays as it was.
    const std::optional<size_t> taken{m_in_payload ? ReadPayload(bytes) : ReadHeader(bytes)};
    if (!taken) {
        ResetReceiving();
        return false;
    }
    bytes = bytes.subspan(*taken);
    return true;
}

std::optional<size_t> V1Transport::ReadHeader(std::span<const unsigned char> bytes)
{
    // A header may come in pieces: with 10 of 24 bytes stored and 100 arriving, 14 are taken and
    // 86 are left for the payload.
    const size_t taken = std::min(HEADER_SIZE - m_header_position, bytes.size());
    std::copy_n(bytes.begin(), taken, m_header_buffer.begin() + m_header_position);
    m_header_position += taken;
    if (m_header_position < HEADER_SIZE) return taken;

    SpanReader{std::span<const unsigned char>{m_header_buffer}} >> m_header;
    if (m_header.m_message_start != m_message_start) {
        LOG_DEBUG(LogCategory::NET, "Header error: Wrong MessageStart %s received, peer=%d\n",
                  BytesToHex(m_header.m_message_start), m_node_id);
        return std::nullopt;
    }
    // The limit is looked at only here, before any payload is stored, so a later change does not
    // touch a payload already under way.
    if (m_header.m_payload_size > m_receive_limit) {
        LOG_DEBUG(LogCategory::NET, "Header error: Size too large (%s, %u bytes), peer=%d\n",
                  SanitizeText(m_header.GetMessageType()), m_header.m_payload_size, m_node_id);
        return std::nullopt;
    }
    m_in_payload = true;
    return taken;
}

size_t V1Transport::ReadPayload(std::span<const unsigned char> bytes)
{
    // Bytes past the end belong to the next header: with 60 of 100 stored and 70 arriving, 40 are
    // taken.
    const size_t taken = std::min(m_header.m_payload_size - m_payload.size(), bytes.size());
    m_payload_hasher.write(bytes.first(taken));
    AppendReceivedBytes(m_payload, bytes.first(taken), m_header.m_payload_size);
    return taken;
}

CNetMessage V1Transport::GetReceivedMessage(std::chrono::microseconds time, bool& reject) noexcept
{
    const UniqueLock lock{m_recv_mutex};
    FATAL_CHECK(CompleteInternal());
    CNetMessage message{DataStream{std::move(m_payload), 0}, time, m_header.m_payload_size,
                        m_header.m_payload_size + uint32_t{HEADER_SIZE}, m_header.GetMessageType()};
    // The hash was built up while the payload came in, so moving the payload away does no harm. It
    // must be finished before ResetReceiving() replaces the hasher.
    const uint256 payload_hash{m_payload_hasher.DoubleSha256()};
    MixEventIntoRng(ReadLittleEndian32(payload_hash.data()));
    // A bad checksum or type costs only this message. Its length was known, so the next header is
    // still found in the right place.
    reject = !CheckMessage(payload_hash);
    ResetReceiving();
    return message;
}

void V1Transport::SetReceiveLimit(uint32_t payload_size) noexcept
{
    const UniqueLock lock{m_recv_mutex};
    m_receive_limit = payload_size;
}

size_t V1Transport::ReceiveMemoryUsage() const noexcept
{
    const UniqueLock lock{m_recv_mutex};
    return m_payload.capacity();
}

bool V1Transport::CheckMessage(const uint256& payload_hash) const
{
    const std::span<const unsigned char> checksum{payload_hash.data(), CMessageHeader::CHECKSUM_SIZE};
    if (!std::ranges::equal(checksum, m_header.m_checksum)) {
        LOG_DEBUG(LogCategory::NET,
                  "Header error: Wrong checksum (%s, %u bytes), expected %s was %s, peer=%d\n",
                  SanitizeText(m_header.GetMessageType()), m_header.m_payload_size, BytesToHex(checksum),
                  BytesToHex(m_header.m_checksum), m_node_id);
        return false;
    }
    if (!m_header.IsMessageTypeValid()) {
        LOG_DEBUG(LogCategory::NET, "Header error: Invalid message type (%s, %u bytes), peer=%d\n",
                  SanitizeText(m_header.GetMessageType()), m_header.m_payload_size, m_node_id);
        return false;
    }
    return true;
}

// The old header may stay: ReadHeader() overwrites it in full before m_in_payload is set again.
void V1Transport::ResetReceiving()
{
    m_payload_hasher = {};
    m_in_payload = false;
    ReleaseMemory(m_payload);
    m_header_position = 0;
}

bool V1Transport::SetMessageToSend(CSerializedNetMsg& message) noexcept
{
    const UniqueLock lock{m_send_mutex};
    // Busy until the last payload byte is marked as sent; after that the payload is empty and the
    // count zero, which lets the next message in.
    if (m_sending_header || m_bytes_sent < m_message_to_send.m_payload.size()) return false;

    CMessageHeader header{m_message_start, message.m_type, static_cast<uint32_t>(message.m_payload.size())};
    const uint256 payload_hash{DoubleSha256(message.m_payload)};
    std::copy_n(payload_hash.data(), header.m_checksum.size(), header.m_checksum.begin());
    m_header_to_send.clear();
    ByteVectorWriter{m_header_to_send, 0} << header;
    m_message_to_send = std::move(message);
    m_sending_header = true;
    m_bytes_sent = 0;
    return true;
}

Transport::Outgoing V1Transport::PeekBytesToSend(bool have_next_message) const noexcept
{
    const UniqueLock lock{m_send_mutex};
    const std::vector<unsigned char>& payload = m_message_to_send.m_payload;
    if (m_sending_header) {
        // While the header goes out, its own payload counts as more to come, even if no other
        // message waits.
        return {std::span{m_header_to_send}.subspan(m_bytes_sent), have_next_message || !payload.empty(),
                m_message_to_send.m_type};
    }
    return {std::span{payload}.subspan(m_bytes_sent), have_next_message, m_message_to_send.m_type};
}

void V1Transport::MarkBytesSent(size_t count) noexcept
{
    const UniqueLock lock{m_send_mutex};
    // The count must not exceed what PeekBytesToSend() offered: the ends of header and payload are
    // found by equality, and a larger step would miss them.
    m_bytes_sent += count;
    if (m_sending_header && m_bytes_sent == HEADER_SIZE) {
        m_sending_header = false;
        m_bytes_sent = 0;
    } else if (!m_sending_header && m_bytes_sent == m_message_to_send.m_payload.size()) {
        ReleaseMemory(m_message_to_send.m_payload);
        m_bytes_sent = 0;
    }
}

size_t V1Transport::SendMemoryUsage() const noexcept
{
    const UniqueLock lock{m_send_mutex};
    return SendMemoryOf(m_message_to_send);
}
