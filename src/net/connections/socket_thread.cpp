// The thread that reads and writes all sockets, and the queues at both ends of it.
#include "net/connections/connection_manager.h"

#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "net/connections/message_capture.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/steady_time.h"

#include <algorithm>
#include <cerrno>

using tinyformat::formatString;

namespace {

// Also the longest that the loop takes to notice what does not wake it, such as a disconnect flag
// or a queue that another thread has filled.
constexpr std::chrono::milliseconds MAX_SOCKET_WAIT{50};
constexpr size_t READ_BUFFER_SIZE = 65'536;
// A connection on which nothing moves for longer is dead.
constexpr std::chrono::minutes INACTIVITY_LIMIT{20};

bool IsIgnoredSocketError(int error)
{
    // These leave the connection usable: the call is simply tried again in a later round.
    return error == EWOULDBLOCK || error == EMSGSIZE || error == EINTR || error == EINPROGRESS;
}

// Whether the transport would take another message now: then one that it did not take, it never will.
bool IsIdle(const Transport& transport)
{
    const Transport::Outgoing outgoing{transport.PeekBytesToSend(/*have_next_message=*/true)};
    // Having no bytes is not enough. When `more` is false the transport is not ready for messages
    // yet, and the message has to stay in the queue instead of being dropped.
    return outgoing.bytes.empty() && outgoing.more;
}

} // namespace

void CConnman::ThreadSocketHandler()
{
    // Sized once and then reused by each ReadFromSocket(), which runs on this thread.
    m_read_buffer.resize(READ_BUFFER_SIZE);
    while (!m_interrupt_net) {
        // Nodes that were flagged during the last round leave before the next one waits on their
        // sockets.
        DisconnectNodes();
        NotifyConnectionCount();
        SocketHandler();
    }
}

// Works in two stages: flagged nodes first leave m_nodes and lose their socket, and are deleted
// once their last reference is gone. That may be some rounds later, when another thread still
// works with the node.
void CConnman::DisconnectNodes()
{
    // Collected here first, so that m_reconnections_mutex is not taken while m_nodes_mutex is
    // held.
    std::list<ReconnectionEntry> reconnections;
    {
        const UniqueLock lock{m_nodes_mutex};
        if (!m_network_active) {
            for (CNode* node : m_nodes) {
                if (node->IsDisconnecting()) continue;
                node->Disconnect("Network not active");
            }
        }
        // Moves the leaving nodes to the end and keeps the order of the others: 1, 2, 3, 4 with 2
        // leaving becomes 1, 3, 4, 2, and `leaving` points at the 2.
        const auto leaving = std::stable_partition(
            m_nodes.begin(), m_nodes.end(), [](const CNode* node) { return !node->IsDisconnecting(); });
        for (auto position = leaving; position != m_nodes.end(); ++position) {
            CNode& node = **position;
            if (node.m_transport->WantsV1Reconnect()) {
                // The new connection takes over the slot.
                reconnections.push_back({.m_address = node.m_addr,
                                         .m_grant = std::move(node.m_outbound_grant),
                                         .m_destination = node.m_dest,
                                         .m_conn_type = node.m_conn_type,
                                         .m_use_v2 = false});
                LOG_DEBUG(LogCategory::NET, "retrying with v1 transport protocol for peer=%d\n", node.m_id);
            }
            node.CloseSocketDisconnect();
            // Counted down under the same lock as the list changes, so the counts per network
            // match the nodes in it.
            if (node.IsManualOrFullOutbound()) --m_network_conn_counts[node.m_addr.GetNetwork()];
            // Gives up the reference that went with the place in the list. From here on the count
            // shows only other users.
            node.ReleaseReference();
            m_nodes_disconnected.push_back(&node);
        }
        m_nodes.erase(leaving, m_nodes.end());
    }
    std::erase_if(m_nodes_disconnected, [this](CNode* node) {
        // Nodes that are still in use stay in m_nodes_disconnected and are tried again in the next
        // round.
        if (node->GetRefCount() > 0) return false;
        DestroyNode(node);
        return true;
    });

    const UniqueLock lock{m_reconnections_mutex};
    m_reconnections.splice(m_reconnections.end(), reconnections);
}

void CConnman::NotifyConnectionCount()
{
    const size_t count = GetNodeCount(ConnectionDirection::Both);
    if (count == m_prev_node_count) return;
    m_prev_node_count = count;
    if (m_ui) m_ui->NotifyNumConnectionsChanged(static_cast<int>(count));
}

void CConnman::SocketHandler()
{
    {
        // All steps of the block work on this one snapshot, so other threads can use m_nodes while
        // the sockets are waited for.
        NodeListSnapshot snapshot{*this};
        BuildWaitSet(snapshot.Nodes());
        // Any socket of the set can start the wait for all of them. With an empty set or a failed
        // wait the thread sleeps instead, as the loop would otherwise spin.
        if (m_wait_set.empty() || !m_wait_set.begin()->first->WaitMany(MAX_SOCKET_WAIT, m_wait_set)) {
            m_interrupt_net.SleepFor(MAX_SOCKET_WAIT);
        }
        SocketHandlerConnected(snapshot.Nodes());
        LimitMessageMemory(snapshot.Nodes());
    }
    AcceptOnListeningSockets();
    m_wait_set.clear(); // closed sockets must not live on in it
}

void CConnman::BuildWaitSet(const std::vector<CNode*>& nodes)
{
    // Until m_accept_again the listening sockets stay out of the set, or a connection that waits
    // to be accepted would end each wait at once. EventsOf() then reports nothing for them, and
    // none is accepted.
    if (std::chrono::steady_clock::now() >= m_accept_again) {
        for (const ListeningSocket& listening : m_listen_sockets) {
            m_wait_set.emplace(listening.m_socket, Sock::Events{Sock::RECV});
        }
    }
    for (const CNode* node : nodes) {
        Sock::Event wanted = 0;
        // While reading is paused the bytes stay in the system's buffers, and TCP slows the peer
        // down.
        if (!node->m_pause_recv) wanted |= Sock::RECV;
        {
            const UniqueLock lock{node->m_send_mutex};
            const Transport::Outgoing outgoing{
                node->m_transport->PeekBytesToSend(!node->m_send_queue.empty())};
            // Asked for only when there is something to send: an idle socket is nearly always
            // writable and would end the wait immediately.
            if (!outgoing.bytes.empty() || outgoing.more) wanted |= Sock::SEND;
        }
        // A paused node with nothing to send is not waited for, but InactivityCheck() still looks
        // at it.
        if (wanted == 0) continue;
        const UniqueLock lock{node->m_sock_mutex};
        if (node->m_sock) m_wait_set.emplace(node->m_sock, Sock::Events{wanted});
    }
}

Sock::Event CConnman::EventsOf(const std::shared_ptr<const Sock>& sock) const
{
    const auto entry = m_wait_set.find(sock);
    // A socket that was not waited for has no events. This covers nodes that were left out of the
    // set.
    return entry == m_wait_set.end() ? 0 : entry->second.occurred;
}

void CConnman::SocketHandlerConnected(const std::vector<CNode*>& nodes)
{
    for (CNode* node : nodes) {
        if (m_interrupt_net) return;
        Sock::Event events = 0;
        {
            const UniqueLock lock{node->m_sock_mutex};
            if (!node->m_sock) continue;
            events = EventsOf(node->m_sock);
        }
        if (events & Sock::SEND) {
            UniqueLock lock{node->m_send_mutex};
            // Read under m_send_mutex, which PushMessage() also holds when it sets the flag, so
            // the change from paused to not paused is not missed.
            const bool was_paused = node->m_pause_send;
            const auto [sent, data_left] = SocketSendData(*node);
            lock.unlock();
            // The peer's next request has been waiting for this.
            if (was_paused && !node->m_pause_send) WakeMessageHandler();
            // Reading is put off only after bytes have really gone out. If two peers with full
            // buffers both stopped reading, neither could ever send again.
            if (sent > 0) {
                m_upload_budget.CountSent(sent);
                // A peer that does not keep up with our answers gets no new questions answered.
                if (data_left) events &= ~Sock::RECV;
            }
        }
        // An error is also handled by reading: Recv() then reports it, and the socket is closed
        // there.
        if (events & (Sock::RECV | Sock::ERR)) ReadFromSocket(*node);
        InactivityCheck(*node);
    }
}

void CConnman::ReadFromSocket(CNode& node)
{
    ssize_t count = 0;
    int error = 0;
    {
        const UniqueLock lock{node.m_sock_mutex};
        if (!node.m_sock) return;
        count = node.m_sock->Recv(m_read_buffer.data(), m_read_buffer.size(), 0);
        // Saved at once, since later calls, even the release of the lock, may overwrite errno.
        error = errno;
    }
    if (count > 0) {
        bool complete = false;
        // A failure does not return early. Messages completed before the bad bytes are still moved
        // to the queue, and the bytes count in the total.
        if (!node.AbsorbReceivedBytes(std::span{m_read_buffer}.first(count), complete)) {
            LOG_DEBUG(LogCategory::NET, "receiving message bytes failed, %s\n", node.DisconnectLogText());
            node.CloseSocketDisconnect();
        }
        m_total_bytes_recv += count;
        if (complete) {
            node.MoveReceivedToProcessQueue(*m_msgproc);
            WakeMessageHandler();
        }
    } else if (count == 0) {
        // A zero means that the peer has closed its side. When we are already disconnecting, the
        // reason has been given and needs no second line.
        if (!node.IsDisconnecting())
            LOG_DEBUG(LogCategory::NET, "socket closed, %s\n", node.DisconnectLogText());
        node.CloseSocketDisconnect();
    } else if (!IsIgnoredSocketError(error)) {
        if (!node.IsDisconnecting()) {
            LOG_DEBUG(LogCategory::NET, "socket recv error, %s: %s\n", node.DisconnectLogText(),
                      SocketErrorText(error));
        }
        node.CloseSocketDisconnect();
    }
}

void CConnman::AcceptOnListeningSockets()
{
    for (const ListeningSocket& listening : m_listen_sockets) {
        if (m_interrupt_net) return;
        // Depends on the events in m_wait_set, so SocketHandler() must not clear it before this
        // has run.
        if (EventsOf(listening.m_socket) & Sock::RECV) AcceptConnection(listening);
    }
}

// The caller must hold m_send_mutex. Messages go from the queue into the transport and its bytes
// into the socket by turns, until one of them has no more to give or take. Returns the bytes
// written and whether the transport still has some that wait.
std::pair<size_t, bool> CConnman::SocketSendData(CNode& node) const
{
    // Everything before `next` is done with. These entries are erased together at the end.
    auto next = node.m_send_queue.begin();
    size_t sent = 0;
    bool data_left = false;
    while (true) {
        if (next != node.m_send_queue.end()) {
            // The transport takes the payload out of the message.
            const size_t memory_usage = SendMemoryOf(*next);
            const bool is_taken = node.m_transport->SetMessageToSend(*next);
            // There are three outcomes: a taken message leaves the queue, one that an idle
            // transport refuses is dropped, and one that a busy or unready transport does not take
            // stays for a later turn.
            const bool is_refused = !is_taken && IsIdle(*node.m_transport);
            if (is_taken || is_refused) {
                node.m_send_memusage -= memory_usage;
                ++next;
            }
            if (is_refused) continue;
        }
        const Transport::Outgoing outgoing{
            node.m_transport->PeekBytesToSend(next != node.m_send_queue.end())};
        // Tells of the transport's bytes only. During a handshake it can be false although
        // messages are still queued.
        data_left = !outgoing.bytes.empty();
        if (!data_left) break;

        ssize_t written = 0;
        int error = 0;
        {
            const UniqueLock lock{node.m_sock_mutex};
            if (!node.m_sock) break;
            written = node.m_sock->Send(outgoing.bytes.data(), outgoing.bytes.size(), 0);
            error = errno;
        }
        // A full socket is no error: the rest stays in the transport until the socket is writable
        // again.
        if (written <= 0) {
            if (written < 0 && !IsIgnoredSocketError(error)) {
                LOG_DEBUG(LogCategory::NET, "socket send error, %s: %s\n", node.DisconnectLogText(),
                          SocketErrorText(error));
                node.CloseSocketDisconnect();
            }
            break;
        }
        // Compared before MarkBytesSent(), after which `outgoing` no longer describes what the
        // transport holds.
        const bool is_partial = static_cast<size_t>(written) < outgoing.bytes.size();
        node.m_last_send = SteadySecondsNow();
        node.m_send_bytes += written;
        // The bytes of a handshake belong to no message.
        if (!outgoing.message_type.empty()) node.mapSendBytesPerMsgType[outgoing.message_type] += written;
        node.m_transport->MarkBytesSent(written);
        sent += written;
        // When the system takes 40,000 of 65,536 bytes its buffer is full, and another attempt now
        // would gain nothing.
        if (is_partial) break;
    }

    // Sets the flag as well as clearing it. The message inside the transport counts too, or one
    // large message would seem to be gone as soon as it left the queue.
    node.m_pause_send = node.m_send_memusage + node.m_transport->SendMemoryUsage() > m_send_buffer_max;
    // Holds because PushMessage() adds with SendMemoryOf() while the payload is still in the
    // message, and the loop above takes off the same amount before the transport empties it.
    if (next == node.m_send_queue.end()) FATAL_CHECK(node.m_send_memusage == 0);
    node.m_send_queue.erase(node.m_send_queue.begin(), next);
    return {sent, data_left};
}

void CConnman::PushMessage(CNode& node, CSerializedNetMsg&& message)
{
    LOG_DEBUG(LogCategory::NET, "sending %s (%d bytes) peer=%d\n", message.m_type, message.m_payload.size(),
              node.m_id);
    if (g_capture_message) g_capture_message(node.m_addr, message.m_type, message.m_payload, false);

    size_t sent = 0;
    {
        const UniqueLock lock{node.m_send_mutex};
        // Asked before the message is queued, to learn whether earlier data is still waiting.
        const Transport::Outgoing outgoing{node.m_transport->PeekBytesToSend(/*have_next_message=*/true)};
        // With older data waiting, the socket was probably full and the socket thread will go on
        // with it. Otherwise sending right here spares the message a wait of up to
        // MAX_SOCKET_WAIT.
        const bool nothing_waits = outgoing.bytes.empty() && node.m_send_queue.empty();
        const bool is_ready = outgoing.more;
        node.m_send_memusage += SendMemoryOf(message);
        // May be taken back at once when SocketSendData() below gets rid of the message.
        if (node.m_send_memusage + node.m_transport->SendMemoryUsage() > m_send_buffer_max) {
            node.m_pause_send = true;
        }
        node.m_send_queue.push_back(std::move(message));
        if (nothing_waits && is_ready) sent = SocketSendData(node).first;
    }
    if (sent > 0) m_upload_budget.CountSent(sent);
}

bool CConnman::InactivityChecksDue(const CNode& node, std::chrono::seconds now) const
{
    // With a timeout of 60 seconds, a node connected at second 1000 is first checked at 1061.
    return now > node.m_connected + m_peer_connect_timeout;
}

// Messages that are unfinished or unread can be held back for long. Who does that goes when others have to
// wait for the memory. Blocks are not sent beyond the budget: it is only exceeded by what peers send.
void CConnman::LimitMessageMemory(const std::vector<CNode*>& nodes) const
{
    // The default comparison goes by the order of the fields: idle peers rank above all others,
    // then more received bytes, then the larger total. An idle peer with 2 MB therefore goes
    // before a busy one with 30 MB.
    struct Usage {
        bool is_idle{false};
        size_t received{0};
        size_t total{0};
        auto operator<=>(const Usage&) const = default;
    };
    size_t total = 0;
    bool somebody_waits = false;
    Usage worst;
    CNode* candidate = nullptr;
    for (CNode* node : nodes) {
        if (node->IsDisconnecting()) continue;
        // Noted before the test of size, as the one who waits may hold little memory itself.
        somebody_waits |= node->m_awaits_memory;
        Usage usage{.total = node->MessageMemoryUsage()};
        // Called for small usage as well, because that keeps the starting point of the measurement
        // fresh.
        usage.is_idle = node->IsIdleWithLargeMessages(usage.total >= LARGE_MESSAGE_MEMORY);
        if (usage.total < LARGE_MESSAGE_MEMORY) continue;
        // Outbound peers and those with NoBan count in the total too, though they are never chosen
        // below.
        total += usage.total;
        usage.received = node->ReceiveMemoryUsage();
        if (usage <= worst || !node->IsInbound() || node->HasPermission(NetPermissionFlags::NoBan)) continue;
        worst = usage;
        candidate = node;
    }
    // Above the budget the worst peer goes even when it makes progress. Below it, an idle one goes
    // only if somebody waits. One peer at most leaves in a round, and the next round counts anew.
    if (candidate && (total > m_large_message_budget || (somebody_waits && worst.is_idle))) {
        candidate->Disconnect(formatString("large messages take %u bytes of memory", total));
    }
}

bool CConnman::HasMemoryForBlock(const CNode& node) const
{
    // Only inbound peers without NoBan have to wait for memory.
    if (!node.IsInbound() || node.HasPermission(NetPermissionFlags::NoBan)) return true;
    // Starts with room for the largest possible message, so that the block still fits into the
    // budget once it is queued. Memory that this node already uses is part of the sum.
    size_t total = MAX_PROTOCOL_MESSAGE_LENGTH;
    const UniqueLock lock{m_nodes_mutex};
    for (const CNode* other : m_nodes) {
        const size_t usage = other->MessageMemoryUsage();
        if (usage >= LARGE_MESSAGE_MEMORY) total += usage;
    }
    return total <= m_large_message_budget;
}

void CConnman::InactivityCheck(CNode& node) const
{
    const std::chrono::seconds now = SteadySecondsNow();
    if (!InactivityChecksDue(node, now)) return;

    // Each time is read once, so that the tests and the logged text agree even if another thread
    // sends meanwhile.
    const std::chrono::seconds last_send{node.m_last_send};
    const std::chrono::seconds last_recv{node.m_last_recv};
    constexpr std::chrono::seconds NEVER{0};
    // The tests go from the plainest case on: one direction never used, then both silent for too
    // long, then a handshake that is not finished. The last gets no more time than the connect
    // timeout, however busy the peer is.
    if (last_send == NEVER || last_recv == NEVER) {
        node.Disconnect(formatString("socket no message in first %i seconds%s%s",
                                     m_peer_connect_timeout.count(),
                                     last_recv == NEVER ? ", never received from peer" : "",
                                     last_send == NEVER ? ", never sent to peer" : ""));
    } else if (now > std::max(last_send, last_recv) + INACTIVITY_LIMIT) {
        // Who sends or fetches full blocks over a slow line has nothing else to say for as long.
        node.Disconnect(last_send <= last_recv
                            ? formatString("socket sending timeout: %is", (now - last_send).count())
                            : formatString("socket receive timeout: %is", (now - last_recv).count()));
    } else if (!node.m_successfully_connected) {
        // A transport that is still detecting has not even settled on its protocol, so the
        // "version" exchange cannot be what failed.
        const bool is_detecting =
            node.m_transport->GetTransportInfo().m_type == TransportProtocolType::DETECTING;
        node.Disconnect(is_detecting ? "V2 handshake timeout" : "version handshake timeout");
    }
}
