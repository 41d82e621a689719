// The encrypted transport (BIP324), which also understands peers that speak the plain one.
#pragma once

#include "net/connections/message_fragments.h"
#include "net/connections/packet_cipher.h"
#include "net/connections/transport.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// Frequent message types, each sent as the one byte that is its place here. The last ones are kept free.
inline constexpr std::array<std::string_view, 33> V2_SHORT_IDS{"", // the type follows in full
                                                               "addr",
                                                               "block",
                                                               "blocktxn",
                                                               "cmpctblock",
                                                               "feefilter",
                                                               "filteradd",
                                                               "filterclear",
                                                               "filterload",
                                                               "getblocks",
                                                               "getblocktxn",
                                                               "getdata",
                                                               "getheaders",
                                                               "headers",
                                                               "inv",
                                                               "mempool",
                                                               "merkleblock",
                                                               "notfound",
                                                               "ping",
                                                               "pong",
                                                               "sendcmpct",
                                                               "tx",
                                                               "getcfilters",
                                                               "cfilter",
                                                               "getcfheaders",
                                                               "cfheaders",
                                                               "getcfcheckpt",
                                                               "cfcheckpt",
                                                               "addrv2",
                                                               "",
                                                               "",
                                                               "",
                                                               ""};

// A zero byte and the type, padded with zeros.
inline constexpr size_t LONG_TYPE_SIZE = 1 + CMessageHeader::MESSAGE_TYPE_SIZE;
// What stands before the payload of a type that has no short id.
std::array<unsigned char, LONG_TYPE_SIZE> EncodeLongContents(std::string_view message_type);

class V2Transport final : public Transport
{
public:
    static constexpr size_t MAX_GARBAGE_LEN = 4095;

    V2Transport(NodeId node_id, bool initiating);
    // With chosen secrets, instead of random ones.
    V2Transport(NodeId node_id, bool initiating, const CKey& key, std::span<const unsigned char> entropy,
                std::vector<unsigned char> garbage);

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
    bool WantsV1Reconnect() const noexcept override;

private:
    enum class V2ReceiveState : uint8_t {
        MAYBE_V1, // an inbound peer may turn out to speak the plain transport
        KEY,
        GARBAGE,
        VERSION, // the first packet, which says nothing yet
        APP,
        APP_READY, // a message waits to be taken
        FALLBACK_V1,
    };
    enum class V2SendState : uint8_t {
        MAYBE_V1,
        AWAITING_KEY,
        READY,
        FALLBACK_V1,
    };
    struct DecodedType {
        std::string type;
        size_t size; // of its encoding
    };

    // Receiving; each step gives false when the peer must be disconnected.
    size_t MaxBytesToAccept() const REQUIRES(m_recv_mutex);
    void AppendReceived(std::span<const unsigned char> bytes) REQUIRES(m_recv_mutex);
    bool ProcessReceived() REQUIRES(m_recv_mutex);
    void ProbeV1Prefix() REQUIRES(m_recv_mutex);
    bool ProcessReceivedKeyBytes() REQUIRES(m_recv_mutex);
    bool ProcessReceivedGarbageBytes() REQUIRES(m_recv_mutex);
    bool ProcessReceivedPacketBytes() REQUIRES(m_recv_mutex);
    bool ProcessContents() REQUIRES(m_recv_mutex);
    std::span<const unsigned char> Contents() const REQUIRES(m_recv_mutex);
    static std::optional<DecodedType> DecodeMessageType(std::span<const unsigned char> contents);

    // Sending.
    void QueueHandshakeKey() REQUIRES(m_send_mutex);
    void AppendPacket(std::span<const unsigned char> start, std::span<const unsigned char> rest,
                      std::span<const unsigned char> aad = {}) REQUIRES(m_send_mutex);
    bool SendInFragments(const CSerializedNetMsg& message) REQUIRES(m_send_mutex);

    BIP324Cipher m_cipher;
    const bool m_initiating;
    const NodeId m_node_id;
    V1Transport m_v1_fallback;

    mutable Mutex m_recv_mutex; // taken before the other
    V2ReceiveState m_recv_state GUARDED_BY(m_recv_mutex);
    uint32_t m_packet_length GUARDED_BY(m_recv_mutex){0};
    DataStream::Storage m_recv_buffer GUARDED_BY(m_recv_mutex); // packets are decrypted where they stand
    size_t m_contents_start GUARDED_BY(m_recv_mutex){0};        // in the buffer, of a message that is ready
    // The peer's garbage, until the first packet vouches for it.
    std::vector<unsigned char> m_recv_aad GUARDED_BY(m_recv_mutex);
    FragmentReassembly m_reassembly GUARDED_BY(m_recv_mutex);
    uint32_t m_receive_limit GUARDED_BY(m_recv_mutex){MAX_PROTOCOL_MESSAGE_LENGTH};

    mutable Mutex m_send_mutex;
    V2SendState m_send_state GUARDED_BY(m_send_mutex);
    std::vector<unsigned char> m_send_buffer GUARDED_BY(m_send_mutex);
    size_t m_send_position GUARDED_BY(m_send_mutex){0};
    std::vector<unsigned char> m_send_garbage GUARDED_BY(m_send_mutex);
    std::string m_send_type GUARDED_BY(m_send_mutex); // of the message in the buffer
    bool m_sent_v1_header_worth GUARDED_BY(m_send_mutex){false};
    uint64_t m_next_fragment_id GUARDED_BY(m_send_mutex){0};
};
