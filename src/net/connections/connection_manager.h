// Every connection to a peer: opened, accepted, read, written, limited and closed here.
#pragma once

#include "crypto/siphash.h"
#include "net/addrman/addrman.h"
#include "net/addrman/ban_list.h"
#include "net/connections/connection_types.h"
#include "net/connections/message_processor.h"
#include "net/connections/peer_connection.h"
#include "net/connections/transport.h"
#include "net/i2p_session.h"
#include "net/message_types.h"
#include "net/network_address.h"
#include "net/network_groups.h"
#include "net/peer_address.h"
#include "net/permissions.h"
#include "net/socket.h"
#include "system/fast_random.h"
#include "util/counting_semaphore.h"
#include "util/interrupts.h"
#include "util/locks.h"
#include "util/translation.h"

#include <array>
#include <atomic>
#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <queue>
#include <set>
#include <string>
#include <string_view>
#include <thread>
#include <utility>
#include <vector>

class CScheduler;
class ClientUISignals;
struct ChainParams;

// Limits that options and reports name.
inline constexpr int MAX_OUTBOUND_FULL_RELAY_CONNECTIONS = 8;
inline constexpr int MAX_BLOCK_RELAY_ONLY_CONNECTIONS = 2;
inline constexpr int MAX_FEELER_CONNECTIONS = 1;
inline constexpr int MAX_ADDNODE_CONNECTIONS = 8;
inline constexpr int DEFAULT_MAX_PEER_CONNECTIONS = 125;
inline constexpr std::chrono::seconds DEFAULT_PEER_CONNECT_TIMEOUT{60};

// What this node calls itself in its "version" messages; set once at start.
extern std::string g_user_agent;

// A peer to which the operator wants a connection at all times.
struct AddedNodeEntry {
    std::string m_text; // as given: an address or a name, with or without a port
    bool m_use_v2;
};

struct AddedNodeStatus {
    AddedNodeEntry m_entry;
    CService m_resolved; // where it is connected
    bool m_is_connected{false};
    bool m_is_inbound{false};
};

// A connection to open again, with the other transport.
struct ReconnectionEntry {
    CAddress m_address;
    SemaphoreGrant m_grant;
    std::string m_destination;
    ConnectionType m_conn_type;
    bool m_use_v2;
};

// Owns the connections and the threads that serve them. Any thread may call the public operations.
class CConnman
{
public:
    struct Options {
        ServiceFlags m_local_services{NODE_NONE};
        int m_max_automatic_connections{0};
        ClientUISignals* m_ui{nullptr};
        NetEventsInterface* m_msgproc{nullptr};
        BanMan* m_banman{nullptr};
        uint32_t m_send_buffer_max{0};    // bytes a peer
        uint32_t m_receive_flood_size{0}; // bytes a peer
        uint64_t m_max_outbound_limit{0}; // bytes a day, 0 for no limit
        std::chrono::seconds m_peer_connect_timeout{DEFAULT_PEER_CONNECT_TIMEOUT};
        std::vector<std::string> m_seed_nodes;
        std::vector<WhitelistPermissions> m_whitelisted_incoming;
        std::vector<WhitelistPermissions> m_whitelisted_outgoing;
        std::vector<WhitebindPermissions> m_white_binds;
        std::vector<CService> m_binds;
        std::vector<CService> m_onion_binds;
        bool m_bind_on_any{false};
        bool m_use_addrman_outgoing{true};
        std::vector<std::string> m_specified_outgoing;
        std::vector<std::string> m_added_nodes;
        bool m_i2p_accept_incoming{false};
        bool m_whitelist_forcerelay{false};
        bool m_whitelist_relay{true};
    };

    // The seeds key everything that peers must not foresee. All references must outlive the manager.
    CConnman(uint64_t seed0, uint64_t seed1, AddrMan& addrman, const NetGroupManager& netgroupman,
             const ChainParams& params, bool network_active = true);
    ~CConnman();
    CConnman(const CConnman&) = delete;
    CConnman& operator=(const CConnman&) = delete;

    // ---- Start and stop ----

    // False after telling the user why; threads may run then, until Stop().
    bool Start(CScheduler& scheduler, const Options& options);
    void Interrupt();
    void StopThreads();
    void StopNodes();
    void Stop()
    {
        StopThreads();
        StopNodes();
    }

    // ---- Switches ----

    bool GetNetworkActive() const { return m_network_active; }
    // Off: every connection is closed and none is opened.
    void SetNetworkActive(bool active);
    bool GetTryNewOutboundPeer() const { return m_try_another_outbound_peer; }
    // One full-relay connection beyond the limit.
    void SetTryNewOutboundPeer(bool try_another);
    void StartExtraBlockRelayPeers();
    // Whether automatic connections are made to addresses of the address manager.
    bool UsesAddrmanForOutgoing() const { return m_use_addrman_outgoing; }

    ServiceFlags GetLocalServices() const { return static_cast<ServiceFlags>(m_local_services.load()); }
    void AddLocalServices(ServiceFlags services) { m_local_services |= services; }

    // ---- Messages ----

    // Queues the message, and writes it at once when nothing waits before it.
    void PushMessage(CNode& node, CSerializedNetMsg&& message);
    // Ends the pause of the thread that processes messages.
    void WakeMessageHandler();

    // ---- Nodes ----

    // Both call back with the list of nodes locked, and only for nodes that are fully connected. The second
    // gives the callback's result, and false when there is no such node.
    void ForEachNode(const std::function<void(CNode&)>& callback);
    bool ForNode(NodeId id, const std::function<bool(CNode&)>& callback);

    void GetNodeStats(std::vector<CNodeStats>& stats) const;
    size_t GetNodeCount(ConnectionDirection direction) const;
    // How many more there are than wanted.
    int ExtraFullOutboundCount() const;
    int ExtraBlockRelayCount() const;
    // Whether the network has more than one full-relay or manual connection.
    bool MultipleManualOrFullOutboundConns(Network network) const;
    std::vector<CAddress> GetCurrentBlockRelayOnlyConns() const;

    // Each marks what it finds and tells whether it found anything; the connections close a moment later.
    bool DisconnectNode(NodeId id);
    bool DisconnectNode(const std::string& name);
    bool DisconnectNode(const CSubNet& subnet);
    bool DisconnectNode(const CNetAddr& address);

    // False when the nonce is that of a connection which we are just opening: to ourselves.
    bool IncomingNonceIsUnique(uint64_t nonce) const;
    // Whether the node has had its time to complete the handshake. `now` is since 1970.
    bool InactivityChecksDue(const CNode& node, std::chrono::seconds now) const;

    // Starts one attempt. False when such connections are not made by request, or none is free.
    bool AddConnection(const std::string& address, ConnectionType conn_type, bool use_v2transport);
    // Does nothing when it is connected already, or must not be. Without a destination the address counts.
    void OpenNetworkConnection(const CAddress& address, bool count_failure, SemaphoreGrant&& grant,
                               const char* destination, ConnectionType conn_type, bool use_v2transport);

    // ---- Added nodes ----

    // False when the same text or address is there already.
    bool AddNode(const AddedNodeEntry& entry);
    bool RemoveAddedNode(std::string_view text);
    std::vector<AddedNodeStatus> GetAddedNodeInfo(bool include_connected) const;

    // ---- Addresses ----

    // Random known addresses without those that are banned or discouraged.
    std::vector<CAddress> GetAddresses(size_t max_addresses, size_t max_percent,
                                       std::optional<Network> network, bool filtered = true) const;
    // The same for all who ask through one network, for about a day, so that nobody can read out the tables.
    // Only for the thread that processes messages.
    std::vector<CAddress> GetAddressesForPeer(CNode& requestor, size_t max_addresses, size_t max_percent);
    uint32_t GetMappedAS(const CNetAddr& address) const { return m_netgroupman.GetMappedAS(address); }
    void ASMapHealthCheck() const;

    // ---- Traffic ----

    uint64_t GetTotalBytesRecv() const { return m_total_bytes_recv; }
    uint64_t GetTotalBytesSent() const;
    // The daily budget; all give 0 when there is none.
    uint64_t GetMaxOutboundTarget() const;
    std::chrono::seconds GetMaxOutboundTimeframe() const { return UPLOAD_CYCLE; }
    std::chrono::seconds GetMaxOutboundTimeLeftInCycle() const;
    uint64_t GetOutboundTargetBytesLeft() const;
    // For old blocks a part of the budget stays reserved for new ones.
    bool IsUploadTargetReached(bool historical_block_serving) const;

    // A keyed hasher that differs for each purpose.
    SipHasher GetDeterministicRandomizer(uint64_t purpose) const;

private:
    friend class NodeListSnapshot;

    struct ListeningSocket {
        std::shared_ptr<Sock> m_socket;
        NetPermissionFlags m_permissions;
    };
    struct CachedAddrResponse {
        std::vector<CAddress> m_addresses;
        std::chrono::microseconds m_expiry{0};
    };

    static constexpr std::chrono::seconds UPLOAD_CYCLE{86'400};

    void Init(const Options& options);

    AddrMan& m_addrman;
    const NetGroupManager& m_netgroupman;
    const ChainParams& m_params;
    const uint64_t m_seed0;
    const uint64_t m_seed1;

    std::atomic<uint64_t> m_total_bytes_recv{0};
    std::atomic<uint64_t> m_local_services{NODE_NONE};
    std::atomic<bool> m_network_active{true};
    std::atomic<bool> m_try_another_outbound_peer{false};
    bool m_use_addrman_outgoing{true};
};
