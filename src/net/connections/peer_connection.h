// One connection to a peer: socket, transport, queues and what is known of the peer.
#pragma once

#include "logging/logger.h"
#include "net/connections/connection_types.h"
#include "net/connections/transport.h"
#include "net/i2p_session.h"
#include "net/network_address.h"
#include "net/peer_address.h"
#include "net/permissions.h"
#include "net/socket.h"
#include "util/counting_semaphore.h"
#include "util/locks.h"
#include "util/source_path.h"

#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <utility>

class NetEventsInterface;

// Connections with less in their buffers do not count against the budget for large messages. Those with more
// may have nothing else to say for a while.
inline constexpr size_t LARGE_MESSAGE_MEMORY = 1'000'000;

struct CNodeOptions {
    NetPermissionFlags permission_flags{NetPermissionFlags::None};
    std::unique_ptr<I2PSession> i2p_sam_session{}; // made for this connection alone
    bool prefer_evict{false};
    size_t recv_flood_size{0};
    bool use_v2transport{false};
};

// Bytes by message type.
using MessageTypeTotals = std::map<std::string, uint64_t, std::less<>>;

// Where messages of unknown types are counted.
inline constexpr std::string_view OTHER_MESSAGE_TYPES{"*other*"};

// What reports show of a connection. Times are since 1970, 0 for never.
struct CNodeStats {
    NodeId m_id{0};
    std::chrono::seconds m_last_send{0};
    std::chrono::seconds m_last_recv{0};
    std::chrono::seconds m_last_tx_time{0};
    std::chrono::seconds m_last_block_time{0};
    std::chrono::seconds m_connected{0};
    std::string m_addr_name;
    int32_t m_version{0};
    std::string m_clean_subver;
    bool m_inbound{false};
    bool m_bip152_highbandwidth_to{false};
    bool m_bip152_highbandwidth_from{false};
    uint64_t m_send_bytes{0};
    MessageTypeTotals m_send_bytes_per_type;
    uint64_t m_recv_bytes{0};
    MessageTypeTotals m_recv_bytes_per_type;
    NetPermissionFlags m_permission_flags{NetPermissionFlags::None};
    std::chrono::microseconds m_last_ping_time{0};
    std::chrono::microseconds m_min_ping_time{0};
    std::string m_addr_local; // empty when the peer did not tell it
    CAddress m_addr;
    CService m_addr_bind;
    Network m_network{NET_UNROUTABLE};
    uint32_t m_mapped_as{0};
    ConnectionType m_conn_type{ConnectionType::INBOUND};
    TransportProtocolType m_transport_type{TransportProtocolType::DETECTING};
    std::string m_session_id; // hex; empty without encryption
};

// Made by the connection manager, which deletes it once it has left the list of nodes and nobody holds a
// reference. All data that is not const is either atomic or guarded as its comment says; the mutexes are
// taken in the order in which they stand here, and m_process_queue_mutex and the last two alone.
class CNode
{
public:
    // With a `name`, the peer is known by it and not by its address.
    CNode(NodeId id, std::shared_ptr<Sock> sock, const CAddress& addr, uint64_t keyed_net_group,
          uint64_t local_nonce, const CService& addr_bind, const std::string& name, ConnectionType conn_type,
          bool inbound_onion, CNodeOptions options = {});
    CNode(const CNode&) = delete;
    CNode& operator=(const CNode&) = delete;

    void AddReference() { ++nRefCount; }
    void ReleaseReference() { --nRefCount; }
    int32_t GetRefCount() const;

    bool IsInbound() const { return m_conn_type == ConnectionType::INBOUND; }
    // Strangers connected to us, and are not trusted.
    bool IsStranger() const { return IsInbound() && !HasPermission(NetPermissionFlags::NoBan); }
    bool IsFullOutbound() const { return m_conn_type == ConnectionType::OUTBOUND_FULL_RELAY; }
    bool IsManual() const { return m_conn_type == ConnectionType::MANUAL; }
    bool IsFeeler() const { return m_conn_type == ConnectionType::FEELER; }
    bool IsBlockRelayOnly() const { return m_conn_type == ConnectionType::BLOCK_RELAY_ONLY; }
    bool IsAddrFetch() const { return m_conn_type == ConnectionType::ADDR_FETCH; }
    bool IsOutboundOrBlockRelay() const { return ::IsOutboundOrBlockRelay(m_conn_type); }
    bool IsManualOrFullOutbound() const { return ::IsManualOrFullOutbound(m_conn_type); }
    bool ExpectsServices() const { return ::ExpectsServices(m_conn_type); }
    bool HasPermission(NetPermissionFlags permission) const
    {
        return NetPermissions::HasFlag(m_permission_flags, permission);
    }

    Network ConnectedThroughNetwork() const;
    bool UsesPrivacyNetwork() const;

    // " peeraddr=1.2.3.4:5", or nothing.
    std::string PeerAddrLogSuffix(bool log_ip = g_log_ip_addresses) const;
    // "disconnecting peer=7", with the suffix.
    std::string DisconnectLogText(bool log_ip = g_log_ip_addresses) const;

    // The node leaves the list with the next sweep. The reason is logged for the place that calls, followed
    // by DisconnectLogText().
    void Disconnect(std::string_view reason, LogLevel level = LogLevel::Debug,
                    const char* function = __builtin_FUNCTION(),
                    const char* file = SourcePath(__builtin_FILE()), int line = __builtin_LINE());
    // For a caller that has logged it in its own way.
    void DisconnectQuietly() { m_disconnect = true; }
    void CloseSocketDisconnect();
    bool IsDisconnecting() const { return m_disconnect; }

    // Our address as the peer sees it; only the first one stays.
    void SetAddrLocal(const CService& address);
    CService GetAddrLocal() const;

    void PongReceived(std::chrono::microseconds ping_time);

    // For the thread that reads the sockets. False when the peer must be disconnected; `complete` tells
    // whether messages are ready to be moved.
    bool AbsorbReceivedBytes(std::span<const unsigned char> bytes, bool& complete);
    void MoveReceivedToProcessQueue(NetEventsInterface& processor);

    // Memory for messages from the peer, unfinished or waiting to be processed.
    size_t ReceiveMemoryUsage() const;
    // The same, with those that are on their way to the peer.
    size_t MessageMemoryUsage() const;
    // For the thread that serves the sockets: whether the peer has large messages under way, and moved less
    // than a megabyte of them in ten seconds.
    bool IsIdleWithLargeMessages(bool has_large_messages);

    // For the message processor: the next message, and whether more are queued.
    std::optional<std::pair<CNetMessage, bool>> TakeReceivedMessage();
    // Once for a block that another thread is still reading: other peers may have messages that are ready.
    bool NextMessageGivesWay();

    // Everything but the autonomous system.
    void FillStats(CNodeStats& stats) const;

    const std::unique_ptr<Transport> m_transport;
    const NetPermissionFlags m_permission_flags;
    const std::chrono::seconds m_connected; // since 1970
    const CAddress m_addr;
    const CService m_addr_bind; // our end
    const std::string m_addr_name;
    const std::string m_dest; // as it was given; empty for connections by address
    const bool m_inbound_onion;
    const bool m_prefer_evict;
    const uint64_t m_keyed_net_group;
    const ConnectionType m_conn_type;
    const NodeId m_id;
    const uint64_t m_local_nonce; // in our "version" message to this peer
    const size_t m_recv_flood_size;

    mutable Mutex m_send_mutex; // also for the sending side of the transport
    std::deque<CSerializedNetMsg> m_send_queue GUARDED_BY(m_send_mutex);
    size_t m_send_memusage GUARDED_BY(m_send_mutex){0}; // of the queue
    uint64_t m_send_bytes GUARDED_BY(m_send_mutex){0};
    MessageTypeTotals mapSendBytesPerMsgType GUARDED_BY(m_send_mutex);

    mutable Mutex m_recv_mutex; // also for the receiving side of the transport
    uint64_t m_recv_bytes GUARDED_BY(m_recv_mutex){0};
    // Has an entry for every known type, and gets no others.
    MessageTypeTotals mapRecvBytesPerMsgType GUARDED_BY(m_recv_mutex);

    mutable Mutex m_sock_mutex;
    std::shared_ptr<Sock> m_sock GUARDED_BY(m_sock_mutex); // null once closed
    std::unique_ptr<I2PSession> m_i2p_sam_session GUARDED_BY(m_sock_mutex);

    std::atomic<std::chrono::seconds> m_last_send{std::chrono::seconds{0}};
    std::atomic<std::chrono::seconds> m_last_recv{std::chrono::seconds{0}};
    std::atomic<std::chrono::seconds> m_last_block_time{std::chrono::seconds{0}}; // of the last new block
    std::atomic<std::chrono::seconds> m_last_tx_time{std::chrono::seconds{0}};    // of the last accepted one
    std::atomic<std::chrono::microseconds> m_last_ping_time{std::chrono::microseconds{0}};
    std::atomic<std::chrono::microseconds> m_min_ping_time{std::chrono::microseconds::max()};

    std::atomic<int32_t> m_version{0}; // 0 before the peer's "version" message
    std::atomic<int32_t> m_greatest_common_version{209};
    std::atomic<bool> m_successfully_connected{false};    // the handshake is done
    std::atomic<bool> m_pause_recv{false};                // too much waits to be processed
    std::atomic<bool> m_pause_send{false};                // too much waits to be sent
    std::atomic<bool> m_awaits_memory{false};             // for a block: too much waits to be sent to others
    std::atomic<bool> m_bip152_highbandwidth_to{false};   // we asked the peer for compact announcements
    std::atomic<bool> m_bip152_highbandwidth_from{false}; // the peer asked us
    std::atomic<bool> m_has_all_wanted_services{false};
    std::atomic<bool> m_relays_txs{false}; // we announce transactions to it
    std::atomic<bool> m_bloom_filter_loaded{false};

    // Both for the thread that processes messages: whether this one brought a new block or payment, and when
    // the time that the node has taken is forgotten.
    bool m_brought_news{false};
    std::chrono::microseconds m_forgotten_at{0};

    mutable Mutex m_subver_mutex;
    std::string m_clean_subver GUARDED_BY(m_subver_mutex); // the peer's user agent, safe to show

    SemaphoreGrant m_outbound_grant; // the slot that the connection takes until it is deleted

private:
    std::atomic<bool> m_disconnect{false}; // never taken back

    mutable Mutex m_process_queue_mutex;
    std::list<CNetMessage> m_process_queue GUARDED_BY(m_process_queue_mutex);
    size_t m_process_queue_size GUARDED_BY(m_process_queue_mutex){0};

    std::list<CNetMessage> m_recv_msgs; // complete, not yet moved; only for the thread that reads

    // Also for that thread alone: how far the peer had come when it was last looked at.
    std::chrono::steady_clock::time_point m_progress_time{};
    uint64_t m_progress_bytes{0};
    bool m_is_idle{false};

    mutable Mutex m_addr_local_mutex;
    CService m_addr_local GUARDED_BY(m_addr_local_mutex);

    std::atomic<int32_t> nRefCount{0};
};

// Whether the node is there, has completed its handshake and is not about to leave.
bool IsNodeFullyConnected(const CNode* node);
