// How messages become bytes on a connection, and bytes become messages.
#pragma once

#include "net/connections/connection_types.h"
#include "net/message_types.h"
#include "serialize/hash.h"
#include "serialize/serialize.h"
#include "serialize/streams.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <array>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <future>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

class CBlock;

// The largest payload that a message may have.
inline constexpr uint32_t MAX_PROTOCOL_MESSAGE_LENGTH = MAX_SERIALIZED_SIZE;
// The same for a peer that has not completed its handshake.
inline constexpr uint32_t MAX_HANDSHAKE_MESSAGE_LENGTH = 65'536;

// A message that came from a peer.
struct CNetMessage {
    DataStream m_payload;
    std::chrono::microseconds m_time{0}; // when its last bytes came
    uint32_t m_payload_size{0};
    uint32_t m_wire_size{0};
    std::string m_type;
    // A large block, read out of the payload on another thread while the message waits.
    std::future<std::shared_ptr<const CBlock>> m_block{};
    bool m_gave_way{false}; // see CNode::NextMessageGivesWay()

    size_t MemoryUsage() const;
};

// A message on its way to a peer.
struct CSerializedNetMsg {
    std::vector<unsigned char> m_payload;
    std::string m_type;
};

// Bytes of memory that the message takes, its own object included.
size_t SendMemoryOf(const CSerializedNetMsg& message);

// Assigning {} to a vector would empty it and keep its memory, which counts as waiting to be sent.
template <typename Vector>
void ReleaseMemory(Vector& vector)
{
    vector = Vector{};
}

// Adds what has come of a message that is expected to have so many bytes. The buffer never has room for more
// than twice what the peer has sent, but for a small first step.
void AppendReceivedBytes(DataStream::Storage& buffer, std::span<const unsigned char> bytes, size_t expected);

struct TransportInfo {
    TransportProtocolType m_type{TransportProtocolType::DETECTING};
    std::optional<uint256> m_session_id; // of an encrypted session, the same on both sides
};

// One side of a connection, without its socket. Receiving and sending may go on at the same time on different
// threads; each side is used by one thread at a time.
class Transport
{
public:
    struct Outgoing {
        std::span<const unsigned char> bytes; // valid until the next call on the sending side
        bool more;                            // whether others will follow them
        const std::string& message_type;      // empty for bytes that belong to no message
    };

    virtual ~Transport() = default;

    virtual TransportInfo GetTransportInfo() const noexcept = 0;

    // While this is true, no further bytes are taken.
    virtual bool HasCompleteMessage() const noexcept = 0;
    // Takes bytes off the front of the span; call it again while some are left. On false the peer has broken
    // the protocol and must be disconnected.
    virtual bool ReceiveBytes(std::span<const unsigned char>& bytes) noexcept = 0;
    // Only when there is a complete message. With `reject` set, this one message is to be dropped.
    virtual CNetMessage GetReceivedMessage(std::chrono::microseconds time, bool& reject) noexcept = 0;
    // From the next message on, those with larger payloads break the protocol.
    virtual void SetReceiveLimit(uint32_t payload_size) noexcept = 0;
    // Memory for what has come of the next message.
    virtual size_t ReceiveMemoryUsage() const noexcept = 0;

    // Takes over the message. False, with the message untouched, while the transport is busy or not ready, or
    // when it can never send this one.
    virtual bool SetMessageToSend(CSerializedNetMsg& message) noexcept = 0;
    // `have_next_message` says that another message waits behind the present one. An idle transport has no
    // bytes and says "more" if it would take that message.
    virtual Outgoing PeekBytesToSend(bool have_next_message) const noexcept = 0;
    virtual void MarkBytesSent(size_t count) noexcept = 0;
    virtual size_t SendMemoryUsage() const noexcept = 0;

    // Asked when a connection closes: whether the peer seems to know only the first transport.
    virtual bool WantsV1Reconnect() const noexcept = 0;
};

// Plain messages, each behind a header of 24 bytes.
class V1Transport final : public Transport
{
public:
    explicit V1Transport(NodeId node_id);

    TransportInfo GetTransportInfo() const noexcept override;
    bool HasCompleteMessage() const noexcept override;
    bool ReceiveBytes(std::span<const unsigned char>& bytes) noexcept override;
    CNetMessage GetReceivedMessage(std::chrono::microseconds time, bool& reject) noexcept override;
    void SetReceiveLimit(uint32_t payload_size) noexcept override;
    size_t ReceiveMemoryUsage() const noexcept override;
    bool SetMessageToSend(CSerializedNetMsg& message) noexcept override;
    Outgoing PeekBytesToSend(bool have_next_message) const noexcept override;
    void MarkBytesSent(size_t count) noexcept override;
    size_t SendMemoryUsage() const noexcept override;
    bool WantsV1Reconnect() const noexcept override { return false; }

private:
    static constexpr size_t HEADER_SIZE = CMessageHeader::HEADER_SIZE;

    // Both give the number of bytes taken; a broken header gives none.
    std::optional<size_t> ReadHeader(std::span<const unsigned char> bytes) REQUIRES(m_recv_mutex);
    size_t ReadPayload(std::span<const unsigned char> bytes) REQUIRES(m_recv_mutex);
    bool CompleteInternal() const REQUIRES(m_recv_mutex);
    bool CheckMessage(const uint256& payload_hash) const REQUIRES(m_recv_mutex);
    void ResetReceiving() REQUIRES(m_recv_mutex);

    const CMessageHeader::MessageStart m_message_start;
    const NodeId m_node_id;

    mutable Mutex m_recv_mutex;
    HashingWriter m_payload_hasher GUARDED_BY(m_recv_mutex);
    bool m_in_payload GUARDED_BY(m_recv_mutex){false};
    std::array<unsigned char, HEADER_SIZE> m_header_buffer GUARDED_BY(m_recv_mutex){};
    CMessageHeader m_header GUARDED_BY(m_recv_mutex);
    uint32_t m_header_position GUARDED_BY(m_recv_mutex){0};
    DataStream::Storage m_payload GUARDED_BY(m_recv_mutex);
    uint32_t m_receive_limit GUARDED_BY(m_recv_mutex){MAX_PROTOCOL_MESSAGE_LENGTH};

    mutable Mutex m_send_mutex;
    std::vector<unsigned char> m_header_to_send GUARDED_BY(m_send_mutex);
    CSerializedNetMsg m_message_to_send GUARDED_BY(m_send_mutex);
    bool m_sending_header GUARDED_BY(m_send_mutex){false};
    size_t m_bytes_sent GUARDED_BY(m_send_mutex){0}; // of the header or the payload
};
