/*
 * Carries a peer's messages from raw socket bytes to the message processor and keeps the accounts
 * of bytes, memory and progress on the way. The reading thread calls AbsorbReceivedBytes(), which
 * collects complete messages in a private list, and then MoveReceivedToProcessQueue(), which hands
 * them to a locked queue that TakeReceivedMessage() empties. The size of that queue decides
 * whether reading pauses. Disconnecting only sets a flag or closes the socket; the object itself
 * lives on until its owner deletes it.
 */
#include "net/connections/peer_connection.h"

#include "logging/logger.h"
#include "net/connections/encrypted_transport.h"
#include "net/connections/message_processor.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/steady_time.h"

#include <algorithm>

using tinyformat::formatString;

namespace {

std::unique_ptr<Transport> MakeTransport(NodeId id, bool use_v2transport, bool inbound)
{
    if (use_v2transport) return std::make_unique<V2Transport>(id, !inbound);
    return std::make_unique<V1Transport>(id);
}

} // namespace

CNode::CNode(NodeId id, std::shared_ptr<Sock> sock, const CAddress& addr, uint64_t keyed_net_group,
             uint64_t local_nonce, const CService& addr_bind, const std::string& name,
             ConnectionType conn_type, bool inbound_onion, CNodeOptions options)
    : m_transport{MakeTransport(id, options.use_v2transport, conn_type == ConnectionType::INBOUND)},
      m_permission_flags{options.permission_flags}, m_connected{SteadySecondsNow()}, m_addr{addr},
      m_addr_bind{addr_bind}, m_addr_name{name.empty() ? addr.ToAddrPortString() : name}, m_dest{name},
      m_inbound_onion{inbound_onion}, m_prefer_evict{options.prefer_evict},
      m_keyed_net_group{keyed_net_group}, m_conn_type{conn_type}, m_id{id}, m_local_nonce{local_nonce},
      m_recv_flood_size{options.recv_flood_size}, m_sock{std::move(sock)}, m_i2p_sam_session{std::move(
                                                                               options.i2p_sam_session)}
{
    if (inbound_onion) FATAL_CHECK(conn_type == ConnectionType::INBOUND);
    // All entries are made up front, so a peer that invents message types cannot make the map
    // grow. AbsorbReceivedBytes() relies on the entry for other types being there.
    for (const std::string_view type : KnownMessageTypes()) mapRecvBytesPerMsgType.emplace(type, 0);
    mapRecvBytesPerMsgType.emplace(OTHER_MESSAGE_TYPES, 0);
    // Before its handshake is done a peer may not make us buffer large messages.
    // AbsorbReceivedBytes() raises the limit at the "verack".
    m_transport->SetReceiveLimit(MAX_HANDSHAKE_MESSAGE_LENGTH);

    if (g_log_ip_addresses) {
        LOG_DEBUG(LogCategory::NET, "Added connection to %s peer=%d\n", m_addr_name, id);
    } else {
        LOG_DEBUG(LogCategory::NET, "Added connection peer=%d\n", id);
    }
}

int32_t CNode::GetRefCount() const
{
    FATAL_CHECK(nRefCount >= 0);
    return nRefCount;
}

Network CNode::ConnectedThroughNetwork() const
{
    // The flag goes first, because an inbound onion connection reaches us through a local proxy
    // and its address does not show the network.
    return m_inbound_onion ? NET_ONION : m_addr.GetNetworkClass();
}

bool CNode::UsesPrivacyNetwork() const { return m_inbound_onion || m_addr.IsOnion() || m_addr.IsI2P(); }

std::string CNode::PeerAddrLogSuffix(bool log_ip) const
{
    return log_ip ? formatString(" peeraddr=%s", m_addr.ToAddrPortString()) : "";
}

std::string CNode::DisconnectLogText(bool log_ip) const
{
    return formatString("disconnecting peer=%d%s", m_id, PeerAddrLogSuffix(log_ip));
}

void CNode::Disconnect(std::string_view reason, LogLevel level, const char* function, const char* file,
                       int line)
{
    // Set before the log filter is asked, so that the peer goes even when nothing is logged.
    m_disconnect = true;
    const LogCategory category = level == LogLevel::Debug ? LogCategory::NET : LogCategory::ALL;
    if (!ShouldLogCategory(category, level)) return;
    LogFormatted(LogSite{function, file, line, category, level}, "%s, %s\n", reason, DisconnectLogText());
}

void CNode::CloseSocketDisconnect()
{
    m_disconnect = true;
    const UniqueLock lock{m_sock_mutex};
    // Repeated calls are harmless: the second one finds no socket and logs nothing. Another holder
    // of the shared pointer, such as the wait set of the socket thread, keeps the socket open
    // until it lets go.
    if (m_sock) {
        LOG_DEBUG(LogCategory::NET, "Resetting socket for peer=%d%s\n", m_id, PeerAddrLogSuffix());
        m_sock.reset();
    }
    m_i2p_sam_session.reset();
}

void CNode::SetAddrLocal(const CService& address)
{
    const UniqueLock lock{m_addr_local_mutex};
    if (!m_addr_local.IsValid()) m_addr_local = address;
}

CService CNode::GetAddrLocal() const
{
    const UniqueLock lock{m_addr_local_mutex};
    return m_addr_local;
}

void CNode::PongReceived(std::chrono::microseconds ping_time)
{
    m_last_ping_time = ping_time;
    // The minimum starts at the largest duration, so the first pong replaces it.
    m_min_ping_time = std::min(m_min_ping_time.load(), ping_time);
}

bool CNode::AbsorbReceivedBytes(std::span<const unsigned char> bytes, bool& complete)
{
    complete = false;
    const std::chrono::microseconds now = SteadyNow();
    const UniqueLock lock{m_recv_mutex};
    m_last_recv = std::chrono::duration_cast<std::chrono::seconds>(now);
    m_recv_bytes += bytes.size();
    while (!bytes.empty()) {
        // The transport takes what it consumed off the front of `bytes`, so one read can yield
        // several messages. On failure `complete` may already be true for messages that stood
        // before the bad bytes.
        if (!m_transport->ReceiveBytes(bytes)) return false;
        if (!m_transport->HasCompleteMessage()) continue;

        bool reject = false;
        CNetMessage message{m_transport->GetReceivedMessage(now, reject)};
        // Rejected messages and unknown types both end up under OTHER_MESSAGE_TYPES, so the bytes
        // of each finished message are counted somewhere.
        auto total = reject ? mapRecvBytesPerMsgType.end() : mapRecvBytesPerMsgType.find(message.m_type);
        if (total == mapRecvBytesPerMsgType.end()) total = mapRecvBytesPerMsgType.find(OTHER_MESSAGE_TYPES);
        FATAL_CHECK(total != mapRecvBytesPerMsgType.end());
        total->second += message.m_wire_size;
        // A rejected message is dropped, but the connection goes on with the bytes behind it.
        if (reject) continue;

        // With it the peer's handshake ends, and larger messages may follow at once.
        if (message.m_type == NetMsgType::VERACK) m_transport->SetReceiveLimit(MAX_PROTOCOL_MESSAGE_LENGTH);
        m_recv_msgs.push_back(std::move(message));
        complete = true;
    }
    return true;
}

void CNode::MoveReceivedToProcessQueue(NetEventsInterface& processor)
{
    size_t moved_size = 0;
    // The processor sees each message before its memory is measured and before the queue is
    // locked, so its work here does not hold up TakeReceivedMessage().
    for (CNetMessage& message : m_recv_msgs) {
        processor.MessageArrived(message);
        moved_size += message.MemoryUsage();
    }

    const UniqueLock lock{m_process_queue_mutex};
    // Splicing relinks the messages without copying them and leaves m_recv_msgs empty for the next
    // read.
    m_process_queue.splice(m_process_queue.end(), m_recv_msgs);
    m_process_queue_size += moved_size;
    m_pause_recv = m_process_queue_size > m_recv_flood_size;
}

size_t CNode::ReceiveMemoryUsage() const
{
    // Asked before the lock is taken, since m_process_queue_mutex must not be held together with
    // others.
    const size_t unfinished = m_transport->ReceiveMemoryUsage();
    const UniqueLock lock{m_process_queue_mutex};
    return unfinished + m_process_queue_size;
}

size_t CNode::MessageMemoryUsage() const
{
    // ReceiveMemoryUsage() has released the queue mutex again before m_send_mutex is taken here.
    const size_t usage = ReceiveMemoryUsage() + m_transport->SendMemoryUsage();
    const UniqueLock lock{m_send_mutex};
    return usage + m_send_memusage;
}

bool CNode::IsIdleWithLargeMessages(bool has_large_messages)
{
    constexpr std::chrono::seconds INTERVAL{10};
    constexpr uint64_t MIN_PROGRESS = 1'000'000;
    const auto now = GetMockableSteadyTime();
    // Within the ten seconds the last verdict stands. Without large messages each call moves the
    // starting point, so the measurement begins only when they appear.
    if (has_large_messages && now < m_progress_time + INTERVAL) return m_is_idle;

    uint64_t bytes = 0;
    {
        const UniqueLock lock{m_send_mutex};
        bytes += m_send_bytes;
    }
    {
        const UniqueLock lock{m_recv_mutex};
        bytes += m_recv_bytes;
    }
    // Traffic in both directions counts. From a start at 5,000,000 bytes, a peer at 5,900,000
    // after ten seconds is idle, and one at 6,000,000 is not.
    m_is_idle = has_large_messages && bytes < m_progress_bytes + MIN_PROGRESS;
    m_progress_time = now;
    m_progress_bytes = bytes;
    return m_is_idle;
}

std::optional<std::pair<CNetMessage, bool>> CNode::TakeReceivedMessage()
{
    const UniqueLock lock{m_process_queue_mutex};
    if (m_process_queue.empty()) return std::nullopt;
    // Measured before the message is moved out, as it must take off just what
    // MoveReceivedToProcessQueue() added.
    m_process_queue_size -= m_process_queue.front().MemoryUsage();
    // The same test as when messages are added. The socket thread sees the cleared flag when it
    // next builds its wait set.
    m_pause_recv = m_process_queue_size > m_recv_flood_size;
    CNetMessage message{std::move(m_process_queue.front())};
    m_process_queue.pop_front();
    return std::pair{std::move(message), !m_process_queue.empty()};
}

bool CNode::NextMessageGivesWay()
{
    const UniqueLock lock{m_process_queue_mutex};
    if (m_process_queue.empty()) return false;
    CNetMessage& next = m_process_queue.front();
    // Waiting for zero seconds only asks for the state and does not block. A message without a
    // valid future has no block to wait for.
    const bool is_being_read =
        next.m_block.valid() && next.m_block.wait_for(std::chrono::seconds{0}) != std::future_status::ready;
    // The first call for a message returns true and marks it, the second returns false, so that it
    // is put off once at most. The mark is not set while nothing is being read.
    return is_being_read && !std::exchange(next.m_gave_way, true);
}

void CNode::FillStats(CNodeStats& stats) const
{
    stats.m_id = m_id;
    // The node keeps steady times, which are converted here for the report.
    stats.m_last_send = TimeOfDayAt(m_last_send);
    stats.m_last_recv = TimeOfDayAt(m_last_recv);
    stats.m_last_tx_time = TimeOfDayAt(m_last_tx_time);
    stats.m_last_block_time = TimeOfDayAt(m_last_block_time);
    stats.m_connected = TimeOfDayAt(m_connected);
    stats.m_addr_name = m_addr_name;
    stats.m_version = m_version;
    {
        // Each lock is held for its own fields only, so the report is not a picture of one single
        // instant.
        const UniqueLock lock{m_subver_mutex};
        stats.m_clean_subver = m_clean_subver;
    }
    stats.m_inbound = IsInbound();
    stats.m_bip152_highbandwidth_to = m_bip152_highbandwidth_to;
    stats.m_bip152_highbandwidth_from = m_bip152_highbandwidth_from;
    {
        const UniqueLock lock{m_send_mutex};
        stats.m_send_bytes = m_send_bytes;
        stats.m_send_bytes_per_type = mapSendBytesPerMsgType;
    }
    {
        const UniqueLock lock{m_recv_mutex};
        stats.m_recv_bytes = m_recv_bytes;
        stats.m_recv_bytes_per_type = mapRecvBytesPerMsgType;
        const TransportInfo transport{m_transport->GetTransportInfo()};
        stats.m_transport_type = transport.m_type;
        stats.m_session_id = transport.m_session_id ? BytesToHex(*transport.m_session_id) : "";
    }
    stats.m_permission_flags = m_permission_flags;
    stats.m_last_ping_time = m_last_ping_time;
    stats.m_min_ping_time = m_min_ping_time;
    const CService addr_local{GetAddrLocal()};
    stats.m_addr_local = addr_local.IsValid() ? addr_local.ToAddrPortString() : "";
    stats.m_addr = m_addr;
    stats.m_addr_bind = m_addr_bind;
    stats.m_network = ConnectedThroughNetwork();
    stats.m_conn_type = m_conn_type;
}

bool IsNodeFullyConnected(const CNode* node)
{
    return node && node->m_successfully_connected && !node->IsDisconnecting();
}
