// Every connection to a peer: opened, accepted, read, written, limited and closed here.
#pragma once

#include "crypto/siphash.h"
#include "net/addrman/addrman.h"
#include "net/addrman/ban_list.h"
#include "net/connections/added_nodes.h"
#include "net/connections/connection_types.h"
#include "net/connections/message_processor.h"
#include "net/connections/peer_connection.h"
#include "net/connections/transport.h"
#include "net/connections/turn_order.h"
#include "net/connections/upload_budget.h"
#include "net/i2p_session.h"
#include "net/message_types.h"
#include "net/name_lookup.h"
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
#include <filesystem>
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
    static constexpr size_t DEFAULT_LARGE_MESSAGE_BUDGET = 500'000'000; // bytes, for all peers together

    struct Options {
        ServiceFlags m_local_services{NODE_NONE};
        int m_max_automatic_connections{0};
        ClientUISignals* m_ui{nullptr};
        NetEventsInterface* m_msgproc{nullptr};
        BanMan* m_banman{nullptr};
        uint32_t m_send_buffer_max{1'000'000};    // bytes a peer
        uint32_t m_receive_flood_size{5'000'000}; // bytes a peer
        uint64_t m_max_outbound_limit{0};         // bytes a day, 0 for no limit
        size_t m_large_message_budget{DEFAULT_LARGE_MESSAGE_BUDGET};
        std::chrono::seconds m_peer_connect_timeout{DEFAULT_PEER_CONNECT_TIMEOUT};
        std::filesystem::path m_data_directory; // keeps addresses, anchors and the I2P key
        std::vector<std::string> m_seed_nodes;
        bool m_ask_dns_seeds{true};
        bool m_always_ask_dns_seeds{false}; // even when there are addresses
        bool m_use_fixed_seeds{true};       // when nobody else tells addresses
        std::vector<WhitelistPermissions> m_whitelisted_incoming;
        std::vector<WhitelistPermissions> m_whitelisted_outgoing;
        std::vector<WhitebindPermissions> m_white_binds;
        std::vector<CService> m_binds;
        std::vector<CService> m_onion_binds;
        CService m_shared_onion_target; // where our onion service leads, when that is none of the above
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
    // While anybody pauses the network it is off. Afterwards it is what SetNetworkActive() last asked for.
    void PauseNetwork();
    void ResumeNetwork();
    bool GetTryNewOutboundPeer() const { return m_try_another_outbound_peer; }
    // One full-relay connection beyond the limit.
    void SetTryNewOutboundPeer(bool try_another);
    void StartExtraBlockRelayPeers();
    // Whether automatic connections are made to addresses of the address manager.
    bool UsesAddrmanForOutgoing() const { return m_use_addrman_outgoing; }

    ServiceFlags GetLocalServices() const { return static_cast<ServiceFlags>(m_local_services.load()); }
    void AddLocalServices(ServiceFlags services) { m_local_services |= services; }
    void RemoveLocalServices(ServiceFlags services) { m_local_services &= ~uint64_t{services}; }

    // ---- Messages ----

    // Queues the message, and writes it at once when nothing waits before it.
    void PushMessage(CNode& node, CSerializedNetMsg&& message);
    // Whether another block may wait to be sent to the node. Large messages for all peers share one budget.
    bool HasMemoryForBlock(const CNode& node) const;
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

    // Whether the nonce is that of a connection which we are just opening through the same network.
    bool IsConnectionToSelf(const CNode& incoming, uint64_t nonce) const;
    // Whether the node has had its time to complete the handshake. `now` is since 1970.
    bool InactivityChecksDue(const CNode& node, std::chrono::seconds now) const;

    // Starts one attempt. False when such connections are not made by request, or none is free.
    bool AddConnection(const std::string& address, ConnectionType conn_type, bool use_v2transport);
    // Does nothing when it is connected already, or must not be. Without a destination the address counts.
    void OpenNetworkConnection(const CAddress& address, bool count_failure, SemaphoreGrant&& grant,
                               const char* destination, ConnectionType conn_type, bool use_v2transport);

    // ---- Added nodes ----

    AddedNodes& GetAddedNodes() { return m_added_nodes; }
    std::vector<AddedNodeStatus> GetAddedNodeInfo(bool include_connected) const;

    // ---- Addresses ----

    // Random known addresses without those that are banned or discouraged.
    std::vector<CAddress> GetAddresses(size_t max_addresses, size_t max_percent,
                                       std::optional<Network> network, bool filtered = true) const;
    // All while they are few, else the same for all who ask through one network, for about a day: nobody can
    // read out the tables. Only for the thread that processes messages.
    std::vector<CAddress> GetAddressesForPeer(CNode& requestor, size_t max_addresses, size_t max_percent);
    uint32_t GetMappedAS(const CNetAddr& address) const { return m_netgroupman.GetMappedAS(address); }
    void ASMapHealthCheck() const;

    // ---- Traffic ----

    uint64_t GetTotalBytesRecv() const { return m_total_bytes_recv; }
    const UploadBudget& GetUploadBudget() const { return m_upload_budget; }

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
    // What a new connection of ours is made of.
    struct OpenedSocket {
        std::unique_ptr<Sock> m_sock;
        CService m_addr_bind; // where the socket cannot tell
        std::unique_ptr<I2PSession> m_i2p_session;
    };
    struct OutboundCensus;
    struct OutboundPlan;
    struct OutboundState;

    // [connection_manager.cpp]
    void Init(const Options& options);
    // Either list may be empty. False when both ways of choosing peers are wanted; some threads run then.
    bool StartThreads(const std::vector<std::string>& connect, const std::vector<std::string>& seed_nodes);
    void DumpAddresses();
    void ShowError(const bilingual_str& message) const;
    // The number of fully connected nodes of a type beyond the limit.
    int ExtraCount(ConnectionType conn_type, int limit) const;
    void DestroyNode(CNode* node);

    // [listening.cpp]
    bool InitBinds(const Options& options);
    enum BindFlags : unsigned {
        BIND_REPORT_ERROR = 1,
        BIND_DONT_ADVERTISE = 2,
    };
    bool Bind(const CService& address, unsigned flags, NetPermissionFlags permissions);
    bool BindListenPort(const CService& address, bilingual_str& error, NetPermissionFlags permissions);

    // [opening.cpp]
    void AcceptConnection(const ListeningSocket& listening);
    void CreateNodeFromAcceptedSocket(std::unique_ptr<Sock> sock, NetPermissionFlags permissions,
                                      const CService& addr_bind, const CService& addr);
    bool ComesThroughTor(const CService& addr, const CService& addr_bind) const;
    // Whether the connection is to be kept. May end another one to make room for it.
    bool AdmitConnection(const Sock& sock, NetPermissionFlags permissions, const CService& addr,
                         bool is_discouraged);
    bool AttemptToEvictConnection();
    std::unique_ptr<CNode> ConnectNode(const CAddress& address, const char* destination, bool count_failure,
                                       ConnectionType conn_type, bool use_v2transport);
    // None when one of them is connected already.
    std::optional<std::vector<CAddress>> ResolveDestination(const CAddress& address, const char* destination);
    OpenedSocket OpenSocket(const CAddress& target, const char* destination, bool count_failure,
                            ConnectionType conn_type);
    void ConnectThroughI2P(const CAddress& target, const Proxy& proxy, OpenedSocket& opened,
                           bool& proxy_failed);
    void AddWhitelistPermissionFlags(NetPermissionFlags& flags, const CNetAddr& address,
                                     const std::vector<WhitelistPermissions>& ranges) const;
    uint64_t CalculateKeyedNetGroup(const CNetAddr& address) const;
    uint64_t MakeLocalNonce(NodeId id) const;
    uint16_t DefaultPortFor(std::string_view name) const;
    // Invalid for a name.
    CService ReadNumericAddress(const std::string& text) const;
    bool FindNodeByName(std::string_view name) const;
    bool FindNodeByAddress(const CNetAddr& address) const;
    bool FindNodeByService(const CService& service) const;
    bool AlreadyConnectedToAddress(const CAddress& address) const;

    void SwitchNetwork(const std::function<void()>& change); // [connection_manager.cpp]

    // [socket_thread.cpp]
    void ThreadSocketHandler();
    void DisconnectNodes();
    void NotifyConnectionCount();
    void SocketHandler();
    void BuildWaitSet(const std::vector<CNode*>& nodes);
    Sock::Event EventsOf(const std::shared_ptr<const Sock>& sock) const;
    void SocketHandlerConnected(const std::vector<CNode*>& nodes);
    void ReadFromSocket(CNode& node);
    void AcceptOnListeningSockets();
    // Bytes sent, and whether some are left.
    std::pair<size_t, bool> SocketSendData(CNode& node) const REQUIRES(node.m_send_mutex);
    void InactivityCheck(CNode& node) const;
    void LimitMessageMemory(const std::vector<CNode*>& nodes) const;

    // [outbound_choice.cpp]
    void ThreadOpenConnections(const std::vector<std::string>& connect,
                               const std::vector<std::string>& seed_nodes);
    void OpenSpecifiedConnections(const std::vector<std::string>& connect);
    void QueueSeedNode(OutboundState& state);
    void AddFixedSeedsIfNeeded(OutboundState& state);
    OutboundCensus TakeOutboundCensus() const;
    std::optional<OutboundPlan> ChooseConnectionType(OutboundState& state, const OutboundCensus& census);
    // These give an invalid address when there is none to connect to.
    CAddress ChooseAddress(const OutboundPlan& plan, const OutboundCensus& census);
    CAddress TakeAnchor(const OutboundCensus& census);
    std::pair<CAddress, std::chrono::seconds> SelectForFeeler();
    bool IsWorthConnecting(const CAddress& address, ConnectionType conn_type) const;
    // A network that we could have peers on, but have none.
    std::optional<Network> PickUnderservedNetwork() const;
    std::set<Network> ReachableNetworksWithoutAddresses() const;
    void QueueAddrFetch(const std::string& destination);
    void RunNextAddrFetch();
    void RetryQueuedReconnections();

    // [dns_seeds.cpp]
    void ThreadDNSAddressSeed();
    // Whether they brought enough peers; none when interrupted.
    std::optional<bool> AwaitSeedNodes();
    // True when there is nothing left to do.
    bool AwaitPeersInsteadOfSeeds(std::chrono::seconds time, int found);
    int QueryDnsSeed(const std::string& seed, FastRandomGenerator& random);
    int CountFullOutboundConnected() const;

    // [added_connections.cpp]
    void ThreadOpenAddedConnections();

    // [message_threads.cpp]
    void ThreadMessageHandler();
    void ThreadI2PAccept();
    // False when interrupted.
    bool AwaitI2PConnection(I2PConnection& connection, bool& advertising);

    bool HasLocalService(ServiceFlags service) const { return (m_local_services & service) != 0; }

    AddrMan& m_addrman;
    const NetGroupManager& m_netgroupman;
    const ChainParams& m_params;
    const uint64_t m_seed0;
    const uint64_t m_seed1;

    // Set by Start().
    ClientUISignals* m_ui{nullptr};
    NetEventsInterface* m_msgproc{nullptr};
    BanMan* m_banman{nullptr};
    std::chrono::seconds m_peer_connect_timeout{DEFAULT_PEER_CONNECT_TIMEOUT};
    std::vector<WhitelistPermissions> m_whitelisted_incoming;
    std::vector<WhitelistPermissions> m_whitelisted_outgoing;
    bool m_whitelist_forcerelay{false};
    bool m_whitelist_relay{true};
    std::vector<CService> m_onion_binds;
    CService m_shared_onion_target;
    uint32_t m_send_buffer_max{0};
    uint32_t m_receive_flood_size{0};
    size_t m_large_message_budget{DEFAULT_LARGE_MESSAGE_BUDGET};
    std::filesystem::path m_data_directory;
    bool m_has_seed_nodes{false};
    bool m_ask_dns_seeds{true};
    bool m_always_ask_dns_seeds{false};
    bool m_use_fixed_seeds{true};
    bool m_use_addrman_outgoing{true};
    int m_max_automatic_connections{0};
    int m_max_outbound_full_relay{0};
    int m_max_outbound_block_relay{0};
    int m_max_automatic_outbound{0};
    int m_max_inbound{0};
    std::vector<ListeningSocket> m_listen_sockets;
    bool m_addresses_initialized{false};
    std::vector<CAddress> m_anchors; // for the thread that opens connections; taken from the back

    std::atomic<uint64_t> m_local_services{NODE_NONE};
    Mutex m_network_switch_mutex;
    bool m_network_wanted GUARDED_BY(m_network_switch_mutex){true};
    int m_network_pauses GUARDED_BY(m_network_switch_mutex){0};
    std::atomic<bool> m_network_active{true}; // wanted, and not paused
    std::atomic<bool> m_try_another_outbound_peer{false};
    std::atomic<bool> m_start_extra_block_relay_peers{false};
    std::atomic<NodeId> m_next_node_id{0};

    std::atomic<uint64_t> m_total_bytes_recv{0};
    UploadBudget m_upload_budget;

    // A slot belongs to a node until it is deleted.
    std::unique_ptr<CountingSemaphore> m_outbound_slots;
    std::unique_ptr<CountingSemaphore> m_manual_slots;

    mutable RecursiveMutex m_nodes_mutex; // taken before the locks of a node
    std::vector<CNode*> m_nodes GUARDED_BY(m_nodes_mutex);
    // Full-relay and manual connections.
    std::array<uint32_t, NET_MAX> m_network_conn_counts GUARDED_BY(m_nodes_mutex){};

    AddedNodes m_added_nodes{[this](const std::string& text) { return ReadNumericAddress(text); }};

    Mutex m_addr_fetches_mutex;
    std::deque<std::string> m_addr_fetches GUARDED_BY(m_addr_fetches_mutex);

    Mutex m_reconnections_mutex;
    std::list<ReconnectionEntry> m_reconnections GUARDED_BY(m_reconnections_mutex);

    Mutex m_unused_i2p_sessions_mutex;
    std::queue<std::unique_ptr<I2PSession>> m_unused_i2p_sessions GUARDED_BY(m_unused_i2p_sessions_mutex);

    // For the thread that processes messages.
    std::map<uint64_t, CachedAddrResponse> m_addr_response_caches;
    TurnOrder m_turn_order;

    // For the thread that serves the sockets.
    std::vector<CNode*> m_nodes_disconnected; // to be deleted once nobody holds a reference
    size_t m_prev_node_count{0};
    Sock::EventsPerSock m_wait_set;
    std::vector<unsigned char> m_read_buffer;
    std::chrono::steady_clock::time_point m_accept_again{}; // descriptors ran out

    Mutex m_msgproc_mutex;
    std::condition_variable m_msgproc_cond;
    bool m_msgproc_wake GUARDED_BY(m_msgproc_mutex){false};
    std::atomic<bool> m_msgproc_interrupt{false};

    InterruptFlag m_interrupt_net;             // for all threads but the one that processes messages
    std::unique_ptr<I2PSession> m_i2p_session; // accepts connections

    std::thread m_thread_dnsseed;
    std::thread m_thread_net;
    std::thread m_thread_addcon;
    std::thread m_thread_opencon;
    std::thread m_thread_msghand;
    std::thread m_thread_i2paccept;
};

// The nodes of one moment, none of which is deleted while this lives.
class NodeListSnapshot
{
public:
    explicit NodeListSnapshot(const CConnman& connman)
    {
        const UniqueLock lock{connman.m_nodes_mutex};
        m_nodes = connman.m_nodes;
        for (CNode* node : m_nodes) node->AddReference();
    }
    ~NodeListSnapshot()
    {
        for (CNode* node : m_nodes) node->ReleaseReference();
    }
    NodeListSnapshot(const NodeListSnapshot&) = delete;
    NodeListSnapshot& operator=(const NodeListSnapshot&) = delete;

    std::vector<CNode*>& Nodes() { return m_nodes; }

private:
    std::vector<CNode*> m_nodes;
};
