/*
 * Carries messages over an encrypted connection, after BIP324. Received bytes pass through a state
 * machine: the peer's key, garbage up to a terminator, a first packet, then packets with messages.
 * An inbound peer that opens with a plain "version" message is handed to m_v1_fallback for both
 * directions. Sending has its own state, buffer and lock, but progress in receiving moves it on,
 * which is why the receive lock is taken first. Messages too big for one packet leave as fragments
 * and are joined on arrival.
 */
#include "net/connections/encrypted_transport.h"

#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "system/fast_random.h"
#include "system/random.h"
#include "util/allocation_size.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/hex.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t KEY_SIZE = 64;
constexpr size_t TERMINATOR_SIZE = BIP324Cipher::GARBAGE_TERMINATOR_LEN;
constexpr size_t MAX_GARBAGE_AND_TERMINATOR = V2Transport::MAX_GARBAGE_LEN + TERMINATOR_SIZE;
// The length of a packet's contents has three bytes.
constexpr size_t PACKET_CONTENTS_LIMIT = 1 << 24;
// Room for most packets, taken before the length is known.
constexpr size_t SMALL_PACKET_SIZE = 256;

// How a plain connection begins, behind the message start of the network: with a "version" message.
constexpr std::string_view V1_FIRST_TYPE{"version\0\0\0\0\0", CMessageHeader::MESSAGE_TYPE_SIZE};
constexpr size_t V1_PREFIX_SIZE = CMessageHeader::MESSAGE_START_SIZE + V1_FIRST_TYPE.size();

std::vector<unsigned char> MakeRandomGarbage()
{
    FastRandomGenerator random;
    // Twelve bits give a length from 0 to 4095, which is just MAX_GARBAGE_LEN. One bit more could
    // fail the check in the constructor.
    std::vector<unsigned char> garbage(random.RandBits(12));
    random.FillBytes(garbage);
    return garbage;
}

std::array<unsigned char, 32> MakeEntropy()
{
    std::array<unsigned char, 32> entropy;
    FillStrongRandomBytes(entropy);
    return entropy;
}

} // namespace

std::array<unsigned char, LONG_TYPE_SIZE> EncodeLongContents(std::string_view message_type)
{
    std::array<unsigned char, LONG_TYPE_SIZE> encoded{};
    // The first byte stays zero to mark the long form, and a type beyond twelve characters is cut.
    // "ping" becomes a zero, its four letters and eight more zeros.
    std::copy_n(message_type.begin(), std::min(message_type.size(), CMessageHeader::MESSAGE_TYPE_SIZE),
                encoded.begin() + 1);
    return encoded;
}

V2Transport::V2Transport(NodeId node_id, bool initiating)
    : V2Transport{node_id, initiating, CKey::GenerateRandom(), MakeEntropy(), MakeRandomGarbage()}
{
}

// The side that opens the connection has already chosen this transport and starts with the keys.
// The other side first has to find out what its peer speaks, and sends nothing until then.
V2Transport::V2Transport(NodeId node_id, bool initiating, const CKey& key,
                         std::span<const unsigned char> entropy, std::vector<unsigned char> garbage)
    : m_cipher{key, entropy}, m_initiating{initiating}, m_node_id{node_id}, m_v1_fallback{node_id},
      m_recv_state{initiating ? V2ReceiveState::KEY : V2ReceiveState::MAYBE_V1}, m_reassembly{node_id},
      m_send_state{initiating ? V2SendState::AWAITING_KEY : V2SendState::MAYBE_V1}, m_send_garbage{
                                                                                        std::move(garbage)}
{
    // A peer stops looking for the terminator after this much garbage, so more of it would end the
    // connection.
    FATAL_CHECK(m_send_garbage.size() <= MAX_GARBAGE_LEN);
    if (initiating) QueueHandshakeKey();
}

// ---- Receiving ----

TransportInfo V2Transport::GetTransportInfo() const noexcept
{
    // The session id is given out only after the first packet has been decrypted, which shows that
    // both sides hold the same keys.
    const UniqueLock lock{m_recv_mutex};
    switch (m_recv_state) {
    case V2ReceiveState::FALLBACK_V1: return m_v1_fallback.GetTransportInfo();
    case V2ReceiveState::APP:
    case V2ReceiveState::APP_READY: return {TransportProtocolType::V2, m_cipher.GetSessionID()};
    default: return {TransportProtocolType::DETECTING, std::nullopt};
    }
}

bool V2Transport::HasCompleteMessage() const noexcept
{
    const UniqueLock lock{m_recv_mutex};
    if (m_recv_state == V2ReceiveState::FALLBACK_V1) return m_v1_fallback.HasCompleteMessage();
    return m_recv_state == V2ReceiveState::APP_READY;
}

bool V2Transport::ReceiveBytes(std::span<const unsigned char>& bytes) noexcept
{
    const UniqueLock lock{m_recv_mutex};
    if (m_recv_state == V2ReceiveState::FALLBACK_V1) return m_v1_fallback.ReceiveBytes(bytes);

    while (!bytes.empty()) {
        // Takes no more than the present state can use, because the bytes after that have to be
        // read under the next state's rules.
        const size_t taken = std::min(MaxBytesToAccept(), bytes.size());
        AppendReceived(bytes.first(taken));
        bytes = bytes.subspan(taken);
        if (!ProcessReceived()) return false;
        // The rest stays in bytes for the caller. A finished message must be taken before the
        // buffer can be used again, and after a fallback the next call passes the rest to the
        // plain transport.
        if (m_recv_state == V2ReceiveState::APP_READY || m_recv_state == V2ReceiveState::FALLBACK_V1) break;
    }
    return true;
}

size_t V2Transport::MaxBytesToAccept() const
{
    const size_t buffered = m_recv_buffer.size();
    switch (m_recv_state) {
    case V2ReceiveState::MAYBE_V1: return V1_PREFIX_SIZE - buffered;
    case V2ReceiveState::KEY: return KEY_SIZE - buffered;
    case V2ReceiveState::GARBAGE: return 1; // nobody knows where it ends
    case V2ReceiveState::VERSION:
    case V2ReceiveState::APP:
        // The length decides how much belongs to the packet.
        if (buffered < BIP324Cipher::LENGTH_LEN) return BIP324Cipher::LENGTH_LEN - buffered;
        // EXPANSION includes the length bytes that are already buffered, so the result is what is
        // still to come of this packet and nothing of the next.
        return m_packet_length + BIP324Cipher::EXPANSION - buffered;
    // With a message still waiting, ReceiveBytes thus takes nothing and leaves its loop.
    default: return 0;
    }
}

void V2Transport::AppendReceived(std::span<const unsigned char> bytes)
{
    size_t expected = m_packet_length + BIP324Cipher::EXPANSION;
    // Relies on the order of the enumerators: the states up to GARBAGE come before any packet.
    if (m_recv_state <= V2ReceiveState::GARBAGE) {
        expected = MAX_GARBAGE_AND_TERMINATOR;
    } else if (m_recv_buffer.size() < BIP324Cipher::LENGTH_LEN) {
        // Until the new length is decrypted, m_packet_length is still that of the packet before.
        expected = SMALL_PACKET_SIZE;
    }
    AppendReceivedBytes(m_recv_buffer, bytes, expected);
}

bool V2Transport::ProcessReceived()
{
    switch (m_recv_state) {
    case V2ReceiveState::MAYBE_V1: ProbeV1Prefix(); return true;
    case V2ReceiveState::KEY: return ProcessReceivedKeyBytes();
    case V2ReceiveState::GARBAGE: return ProcessReceivedGarbageBytes();
    case V2ReceiveState::VERSION:
    case V2ReceiveState::APP: return ProcessReceivedPacketBytes();
    default: return true;
    }
}

void V2Transport::ProbeV1Prefix()
{
    std::array<unsigned char, V1_PREFIX_SIZE> v1_prefix;
    const auto type_start = std::ranges::copy(GetChainParams().messageStart, v1_prefix.begin()).out;
    std::ranges::copy(V1_FIRST_TYPE, type_start);

    // Compares only what has arrived, so a single different byte decides at once. The bytes stay
    // in the buffer and count towards the key, which is longer than the prefix.
    if (!std::equal(m_recv_buffer.begin(), m_recv_buffer.end(), v1_prefix.begin())) {
        // What has come is the beginning of the peer's key.
        m_recv_state = V2ReceiveState::KEY;
        const UniqueLock lock{m_send_mutex};
        m_send_state = V2SendState::AWAITING_KEY;
        QueueHandshakeKey();
        return;
    }
    // All bytes match so far, but they could still be the start of a key, so nothing is decided
    // yet.
    if (m_recv_buffer.size() < V1_PREFIX_SIZE) return;

    std::span<const unsigned char> received{m_recv_buffer};
    // The plain transport needs these bytes too, as they are the beginning of its first message
    // header.
    m_v1_fallback.ReceiveBytes(received);
    m_recv_buffer = {};
    m_recv_state = V2ReceiveState::FALLBACK_V1;
    const UniqueLock lock{m_send_mutex};
    m_send_state = V2SendState::FALLBACK_V1;
    m_send_buffer = {};
}

bool V2Transport::ProcessReceivedKeyBytes()
{
    const std::span<const unsigned char> received{m_recv_buffer};
    constexpr size_t TYPE_START = CMessageHeader::MESSAGE_START_SIZE;
    // The right type behind a foreign message start means a plain peer of another network.
    // ProbeV1Prefix let it pass as a key because its first bytes differ; noticing it here avoids
    // waiting for a handshake that can't succeed.
    if (!m_initiating && received.size() >= V1_PREFIX_SIZE &&
        std::equal(V1_FIRST_TYPE.begin(), V1_FIRST_TYPE.end(), received.begin() + TYPE_START)) {
        LOG_DEBUG(LogCategory::NET, "V2 transport error: V1 peer with wrong MessageStart %s\n",
                  BytesToHex(received.first(TYPE_START)));
        return false;
    }
    if (received.size() < KEY_SIZE) return true;

    const EllSwiftKey their_key{received};
    m_recv_buffer.clear();
    m_recv_state = V2ReceiveState::GARBAGE;

    const UniqueLock lock{m_send_mutex};
    // The terminators and packets below depend on the session keys, so this has to come before
    // them and before the state lets messages through.
    m_cipher.InitializeSession(their_key, m_initiating);
    m_send_state = V2SendState::READY;
    // The key and the garbage were queued earlier and may be partly sent. Appending keeps the
    // order on the wire: key, garbage, terminator, first packet.
    const auto terminator = m_cipher.GetSendGarbageTerminator();
    m_send_buffer.insert(m_send_buffer.end(), terminator.begin(), terminator.end());
    // This empty packet is the first one that the peer expects. It authenticates the garbage,
    // which is not needed afterwards.
    AppendPacket({}, {}, m_send_garbage);
    m_send_garbage = {};
    return true;
}

bool V2Transport::ProcessReceivedGarbageBytes()
{
    if (m_recv_buffer.size() < TERMINATOR_SIZE) return true;
    // Garbage comes in one byte at a time, so the terminator can only be at the very end of the
    // buffer. If it comes at once, the garbage is empty.
    const auto end_of_garbage = m_recv_buffer.end() - TERMINATOR_SIZE;
    if (std::equal(end_of_garbage, m_recv_buffer.end(), m_cipher.GetReceiveGarbageTerminator().begin())) {
        m_recv_aad.assign(m_recv_buffer.begin(), end_of_garbage);
        m_recv_buffer.clear();
        m_recv_state = V2ReceiveState::VERSION;
        return true;
    }
    if (m_recv_buffer.size() < MAX_GARBAGE_AND_TERMINATOR) return true;
    LOG_DEBUG(LogCategory::NET, "V2 transport error: missing garbage terminator, peer=%d\n", m_node_id);
    return false;
}

bool V2Transport::ProcessReceivedPacketBytes()
{
    constexpr size_t LENGTH_LEN = BIP324Cipher::LENGTH_LEN;
    constexpr size_t CONTENTS_START = LENGTH_LEN + BIP324Cipher::HEADER_LEN;
    const std::span<unsigned char> packet{m_recv_buffer};
    // The buffer has exactly this size once for each packet, because MaxBytesToAccept stops here.
    // Decrypting a length twice would put the cipher out of step with the peer.
    if (packet.size() == LENGTH_LEN) {
        m_packet_length = m_cipher.DecryptPacketLength(packet);
        // The limit is meant for the payload, so the longest encoding of a type is allowed on top.
        if (m_packet_length > m_receive_limit + LONG_TYPE_SIZE) {
            LOG_DEBUG(LogCategory::NET, "V2 transport error: packet too large (%u bytes), peer=%d\n",
                      m_packet_length, m_node_id);
            return false;
        }
    }
    if (packet.size() < LENGTH_LEN || packet.size() < m_packet_length + BIP324Cipher::EXPANSION) return true;

    // Taken before the resize below cuts off the tag, but mixed in only when the packet has proved
    // to be genuine.
    const uint32_t tag_end = ReadLittleEndian32(packet.last(4).data());
    bool ignore = false;
    if (!m_cipher.DecryptPacket(packet.subspan(LENGTH_LEN), m_recv_aad, ignore,
                                packet.subspan(CONTENTS_START, m_packet_length))) {
        LOG_DEBUG(LogCategory::NET, "V2 transport error: packet decryption failure (%u bytes), peer=%d\n",
                  m_packet_length, m_node_id);
        return false;
    }
    // The garbage is authenticated by the first packet alone, even if that packet is to be
    // ignored. Later ones are checked with empty data.
    m_recv_aad = {};
    MixEventIntoRng(tag_end);

    m_contents_start = CONTENTS_START;
    m_recv_buffer.resize(CONTENTS_START + m_packet_length);
    // Packets to be ignored still have to be decrypted, to keep the cipher in step. In the VERSION
    // state they change nothing, and the first packet not marked so completes the handshake,
    // whatever it contains.
    if (!ignore) {
        if (m_recv_state == V2ReceiveState::VERSION) {
            m_recv_state = V2ReceiveState::APP;
        } else if (!ProcessContents()) {
            return false;
        }
    }
    if (m_recv_state == V2ReceiveState::APP_READY) return true;
    if (m_reassembly.IsInProgress()) {
        m_recv_buffer.clear(); // the next fragment will need the memory
    } else {
        ReleaseMemory(m_recv_buffer);
    }
    return true;
}

bool V2Transport::ProcessContents()
{
    // A type that can't be decoded does not end the connection here. The message becomes ready
    // like others, and GetReceivedMessage rejects it.
    const std::optional<DecodedType> decoded{DecodeMessageType(Contents())};
    if (decoded && decoded->type == FRAGMENT_MESSAGE_TYPE) {
        switch (m_reassembly.AddFragment(Contents().subspan(decoded->size))) {
        case FragmentReassembly::Outcome::BROKEN: return false;
        case FragmentReassembly::Outcome::INCOMPLETE: return true;
        case FragmentReassembly::Outcome::COMPLETE: break;
        }
        // The joined contents have no packet length or header in front, so they start at 0.
        // GetReceivedMessage decodes the type from them anew.
        m_recv_buffer = m_reassembly.TakeContents();
        m_contents_start = 0;
    }
    m_recv_state = V2ReceiveState::APP_READY;
    return true;
}

std::span<const unsigned char> V2Transport::Contents() const
{
    return std::span{m_recv_buffer}.subspan(m_contents_start);
}

std::optional<V2Transport::DecodedType>
V2Transport::DecodeMessageType(std::span<const unsigned char> contents)
{
    if (contents.empty()) return std::nullopt;
    const unsigned char short_id = contents[0];
    if (short_id != 0) {
        // Byte 18 gives "ping", while 33 and above are outside the table and refused.
        if (short_id >= V2_SHORT_IDS.size()) return std::nullopt;
        return DecodedType{std::string{V2_SHORT_IDS[short_id]}, 1};
    }
    if (contents.size() < LONG_TYPE_SIZE) return std::nullopt;
    const auto field = contents.subspan(1, LONG_TYPE_SIZE - 1);
    const auto end = std::ranges::find(field, 0);
    const auto is_printable = [](unsigned char byte) { return byte >= 0x20 && byte <= 0x7f; };
    if (!std::all_of(field.begin(), end, is_printable)) return std::nullopt;
    // Nothing may follow the first zero but zeros, so that each type has a single long form. A
    // type of twelve characters has no zero, and then this range is empty.
    if (!std::all_of(end, field.end(), [](unsigned char byte) { return byte == 0; })) return std::nullopt;
    return DecodedType{std::string{field.begin(), end}, LONG_TYPE_SIZE};
}

CNetMessage V2Transport::GetReceivedMessage(std::chrono::microseconds time, bool& reject) noexcept
{
    const UniqueLock lock{m_recv_mutex};
    if (m_recv_state == V2ReceiveState::FALLBACK_V1) return m_v1_fallback.GetReceivedMessage(time, reject);

    // Callers must have seen HasCompleteMessage give true.
    FATAL_CHECK(m_recv_state == V2ReceiveState::APP_READY);
    const size_t contents_size = Contents().size();
    CNetMessage message;
    message.m_time = time;
    message.m_wire_size = contents_size + BIP324Cipher::EXPANSION;
    std::optional<DecodedType> decoded{DecodeMessageType(Contents())};
    // A rejected message costs the peer only that message as far as this class goes: the state
    // returns to APP and receiving continues.
    reject = !decoded;
    if (decoded) {
        message.m_type = std::move(decoded->type);
        message.m_payload_size = contents_size - decoded->size;
        // Hands over the whole buffer with the place where the payload starts, instead of cutting
        // off the front.
        message.m_payload = DataStream{std::move(m_recv_buffer), m_contents_start + decoded->size};
    } else {
        LOG_DEBUG(LogCategory::NET, "V2 transport error: invalid message type (%u bytes contents), peer=%d\n",
                  contents_size, m_node_id);
    }
    ReleaseMemory(m_recv_buffer);
    m_recv_state = V2ReceiveState::APP;
    return message;
}

void V2Transport::SetReceiveLimit(uint32_t payload_size) noexcept
{
    const UniqueLock lock{m_recv_mutex};
    // Both transports get the limit, as it may not be settled yet which one is used. Here it
    // applies from the next packet length on; a length already accepted is not checked again.
    m_receive_limit = payload_size;
    m_v1_fallback.SetReceiveLimit(payload_size);
}

size_t V2Transport::ReceiveMemoryUsage() const noexcept
{
    const UniqueLock lock{m_recv_mutex};
    return m_recv_buffer.capacity() + m_reassembly.MemoryUsage() + m_v1_fallback.ReceiveMemoryUsage();
}

// ---- Sending ----

void V2Transport::QueueHandshakeKey()
{
    const std::span<const unsigned char> key{m_cipher.GetOurPublicKey()};
    // The garbage goes out right behind the key, without waiting for the peer. Its terminator has
    // to wait, since it comes from the shared session.
    m_send_buffer.assign(key.begin(), key.end());
    m_send_buffer.insert(m_send_buffer.end(), m_send_garbage.begin(), m_send_garbage.end());
}

void V2Transport::AppendPacket(std::span<const unsigned char> start, std::span<const unsigned char> rest,
                               std::span<const unsigned char> aad)
{
    const size_t packet_start = m_send_buffer.size();
    // The packet is encrypted straight into the new end of the buffer. Resizing may move the
    // buffer, so neither start nor rest may point into it.
    m_send_buffer.resize(packet_start + start.size() + rest.size() + BIP324Cipher::EXPANSION);
    m_cipher.EncryptPacket(start, rest, aad, /*ignore=*/false,
                           std::span{m_send_buffer}.subspan(packet_start));
}

bool V2Transport::SetMessageToSend(CSerializedNetMsg& message) noexcept
{
    const UniqueLock lock{m_send_mutex};
    if (m_send_state == V2SendState::FALLBACK_V1) return m_v1_fallback.SetMessageToSend(message);
    // One message at a time, and none before the handshake bytes are all sent. On false the
    // message is untouched, so the caller can offer it again.
    if (m_send_state != V2SendState::READY || !m_send_buffer.empty()) return false;

    const auto long_type = EncodeLongContents(message.m_type);
    std::span<const unsigned char> type{long_type};
    // The search skips place 0, which marks the long form. "tx" is found at 21 and sent as that
    // one byte.
    const auto short_type = std::find(V2_SHORT_IDS.begin() + 1, V2_SHORT_IDS.end(), message.m_type);
    const auto short_id = static_cast<unsigned char>(short_type - V2_SHORT_IDS.begin());
    if (short_type != V2_SHORT_IDS.end()) type = {&short_id, 1};

    // Three bytes can express a length up to 16777215. Behind a short id, a payload of 16777214
    // bytes still fits; one byte more has to be split.
    if (type.size() + message.m_payload.size() < PACKET_CONTENTS_LIMIT) {
        AppendPacket(type, message.m_payload);
    } else if (!SendInFragments(message)) {
        return false;
    }
    m_send_type = std::move(message.m_type);
    ReleaseMemory(message.m_payload);
    return true;
}

bool V2Transport::SendInFragments(const CSerializedNetMsg& message)
{
    const std::span<const unsigned char> payload{message.m_payload};
    // Refused before anything is queued, so the send buffer stays empty and usable.
    if (payload.size() > MAX_PROTOCOL_MESSAGE_LENGTH) {
        LOG_INFO("QUORVANE_V2_FRAGMENT_ERROR: refusing oversized message type=%s payload=%u max=%u peer=%d\n",
                 message.m_type, payload.size(), MAX_PROTOCOL_MESSAGE_LENGTH, m_node_id);
        return false;
    }
    // The first id is 1, and each split message takes a new one.
    const auto fragments = SplitIntoFragments(message.m_type, payload.size(), ++m_next_fragment_id);
    LOG_INFO("QUORVANE_V2_FRAGMENT: sending fragmented message type=%s payload=%u fragments=%u chunk=%u "
             "peer=%d\n",
             message.m_type, payload.size(), fragments.size(), FRAGMENT_CHUNK_SIZE, m_node_id);

    constexpr size_t START_SIZE = LONG_TYPE_SIZE + FragmentHeader::SIZE;
    // Memory for all packets is taken at once, so that the buffer is not copied as it grows.
    m_send_buffer.reserve(payload.size() + fragments.size() * (START_SIZE + BIP324Cipher::EXPANSION));
    const auto fragment_type = EncodeLongContents(FRAGMENT_MESSAGE_TYPE);
    for (const FragmentHeader& fragment : fragments) {
        std::vector<unsigned char> start{fragment_type.begin(), fragment_type.end()};
        ByteVectorWriter{start, start.size()} << fragment;
        // All fragments are queued together. As SetMessageToSend waits for an empty buffer, no
        // other message can get between them.
        AppendPacket(start, payload.subspan(fragment.m_offset, fragment.m_chunk_size));
    }
    return true;
}

Transport::Outgoing V2Transport::PeekBytesToSend(bool have_next_message) const noexcept
{
    const UniqueLock lock{m_send_mutex};
    if (m_send_state == V2SendState::FALLBACK_V1) return m_v1_fallback.PeekBytesToSend(have_next_message);
    // The view points into m_send_buffer and outlives the lock, so it holds only until bytes are
    // marked as sent or something new is queued.
    return {std::span{m_send_buffer}.subspan(m_send_position),
            have_next_message && m_send_state == V2SendState::READY, m_send_type};
}

void V2Transport::MarkBytesSent(size_t count) noexcept
{
    const UniqueLock lock{m_send_mutex};
    if (m_send_state == V2SendState::FALLBACK_V1) return m_v1_fallback.MarkBytesSent(count);

    if (m_send_state == V2SendState::AWAITING_KEY && m_send_position == 0 && count > 0) {
        LOG_DEBUG(LogCategory::NET, "start sending v2 handshake to peer=%d\n", m_node_id);
    }
    m_send_position += count;
    // Has to be noted before the position goes back to 0 below. It stays set for the life of the
    // connection.
    if (m_send_position >= CMessageHeader::HEADER_SIZE) m_sent_v1_header_worth = true;
    // Only an empty buffer lets SetMessageToSend accept the next message.
    if (m_send_position == m_send_buffer.size()) {
        m_send_position = 0;
        ReleaseMemory(m_send_buffer);
    }
}

size_t V2Transport::SendMemoryUsage() const noexcept
{
    const UniqueLock lock{m_send_mutex};
    if (m_send_state == V2SendState::FALLBACK_V1) return m_v1_fallback.SendMemoryUsage();
    return sizeof(m_send_buffer) + AllocationUsage(m_send_buffer);
}

bool V2Transport::WantsV1Reconnect() const noexcept
{
    const UniqueLock recv_lock{m_recv_mutex};
    const UniqueLock send_lock{m_send_mutex};
    // The peer has sent nothing, although it got enough bytes to fill a plain header. A peer that
    // speaks only the plain transport would behave like this, so it is worth another try that way.
    // A single byte received rules it out.
    return m_initiating && m_recv_state == V2ReceiveState::KEY && m_recv_buffer.empty() &&
           m_sent_v1_header_worth;
}
