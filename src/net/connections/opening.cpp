// How a socket becomes a connection, whoever opened it.
#include "net/connections/connection_manager.h"

#include "kernel/chain_params.h"
#include "logging/logger.h"
#include "net/connections/eviction.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/outbound_connect.h"
#include "system/random.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/text.h"

#include <algorithm>
#include <cerrno>

#include <netinet/in.h>
#include <netinet/tcp.h>
#include <sys/socket.h>

using tinyformat::formatString;

namespace {

// Purposes of the deterministic randomizer.
constexpr uint64_t RANDOMIZER_LOCAL_NONCE = 0xd93e69e2bbfa5735;
// Each purpose seeds its own hash, so a nonce and a net group value made from equal input still
// differ. MakeLocalNonce and CalculateKeyedNetGroup each use one of the two.
constexpr uint64_t RANDOMIZER_NET_GROUP = 0x6c0edd8036ef4036;

constexpr size_t MAX_UNUSED_I2P_SESSIONS = 10;
constexpr size_t MAX_RESOLVED_ADDRESSES = 256;
constexpr std::chrono::seconds ACCEPT_REST{1};

// Our end of a socket.
CService GetBindAddress(const Sock& sock)
{
    // If getsockname fails, the address is returned as it was constructed. Callers get no error
    // from here, only the warning in the log.
    CService address;
    sockaddr_storage storage{};
    socklen_t length = sizeof(storage);
    auto* const name = reinterpret_cast<sockaddr*>(&storage);
    if (sock.GetSockName(name, &length) == 0) {
        address.SetSockAddr(name, length);
    } else {
        LOG_AT_LEVEL(LogCategory::NET, LogLevel::Warning, "getsockname failed\n");
    }
    return address;
}

NodeEvictionCandidate MakeEvictionCandidate(const CNode& node)
{
    // Copies what the eviction rules look at, so that the choice can be made later without holding
    // m_nodes_mutex or touching the node again.
    return {.m_node_id = node.m_id,
            .m_connected_time = node.m_connected,
            .m_min_ping = node.m_min_ping_time,
            .m_last_block_time = node.m_last_block_time,
            .m_last_tx_time = node.m_last_tx_time,
            .m_has_wanted_services = node.m_has_all_wanted_services,
            .m_relays_txs = node.m_relays_txs,
            .m_bloom_filter_loaded = node.m_bloom_filter_loaded,
            .m_keyed_net_group = node.m_keyed_net_group,
            .m_prefer_evict = node.m_prefer_evict,
            .m_is_local = node.m_addr.IsLocal(),
            .m_network = node.ConnectedThroughNetwork(),
            .m_noban = node.HasPermission(NetPermissionFlags::NoBan),
            .m_conn_type = node.m_conn_type};
}

} // namespace

// ---- Connections from others ----

void CConnman::AcceptConnection(const ListeningSocket& listening)
{
    sockaddr_storage storage{};
    socklen_t length = sizeof(storage);
    auto* const name = reinterpret_cast<sockaddr*>(&storage);
    std::unique_ptr<Sock> sock{listening.m_socket->Accept(name, &length)};
    if (!sock) {
        // Read errno before anything else runs, since the logging below may overwrite it.
        const int error = errno;
        // No connection is waiting after all, which is normal for a non-blocking socket and not
        // worth a log line.
        if (error == EWOULDBLOCK) return;
        LOG_INFO("socket error accept failed: %s\n", SocketErrorText(error));
        // The connection stays in the queue, so the socket would wake us again at once.
        if (error == EMFILE || error == ENFILE)
            m_accept_again = std::chrono::steady_clock::now() + ACCEPT_REST;
        return;
    }

    CService addr;
    // An unknown family only earns a warning. The connection goes on with the address as
    // constructed, and AdmitConnection still has its say.
    if (addr.SetSockAddr(name, length)) {
        addr = ToCJDNSIfReachable(addr);
    } else {
        LOG_AT_LEVEL(LogCategory::NET, LogLevel::Warning, "Unknown socket family\n");
    }
    // The bound address must be read while we still hold the socket, because the next line gives
    // it away.
    const CService addr_bind{ToCJDNSIfReachable(GetBindAddress(*sock))};
    CreateNodeFromAcceptedSocket(std::move(sock), listening.m_permissions, addr_bind, addr);
}

void CConnman::CreateNodeFromAcceptedSocket(std::unique_ptr<Sock> sock, NetPermissionFlags permissions,
                                            const CService& addr_bind, const CService& addr)
{
    // The flags from the listening socket and those from the matching ranges are joined first,
    // because AdmitConnection needs to know whether NoBan is among them.
    AddWhitelistPermissionFlags(permissions, addr, m_whitelisted_incoming);
    const bool is_discouraged = m_banman && m_banman->IsDiscouraged(addr);
    // On refusal the socket is still owned here, so returning destroys it. No id has been used up
    // and no node exists yet.
    if (!AdmitConnection(*sock, permissions, addr, is_discouraged)) return;

    const NodeId id = m_next_node_id++;
    // Decided once, from both ends of the socket, and handed to the node, which keeps no other
    // trace of the listening socket it came from.
    const bool inbound_onion = ComesThroughTor(addr, addr_bind);
    auto node =
        std::make_unique<CNode>(id, std::move(sock), CAddress{addr, NODE_NONE}, CalculateKeyedNetGroup(addr),
                                MakeLocalNonce(id), addr_bind, "", ConnectionType::INBOUND, inbound_onion,
                                CNodeOptions{.permission_flags = permissions,
                                             .prefer_evict = is_discouraged,
                                             .recv_flood_size = m_receive_flood_size,
                                             .use_v2transport = HasLocalService(NODE_P2P_V2)});
    // The list holds bare pointers, so this reference stands for the list's share in the node.
    node->AddReference();
    // The message processor must know the node before it is put into m_nodes, where other threads
    // can find it as soon as the lock is free.
    m_msgproc->InitializeNode(*node, GetLocalServices());
    {
        const UniqueLock lock{m_nodes_mutex};
        m_nodes.push_back(node.release());
    }
    LOG_DEBUG(LogCategory::NET, "connection from %s accepted\n", addr.ToAddrPortString());
    // The moment at which a peer comes is not for us to foresee.
    MixEventIntoRng(static_cast<uint32_t>(id));
}

bool CConnman::ComesThroughTor(const CService& addr, const CService& addr_bind) const
{
    const auto is_at = [&](const CService& target) {
        if (!target.IsBindAny()) return target == addr_bind;
        return target.GetPort() == addr_bind.GetPort() &&
               target.SockAddrFamily() == addr_bind.SockAddrFamily();
    };
    if (std::ranges::any_of(m_onion_binds, is_at)) return true;
    // The service shares a port with everybody else. Tor runs on this host.
    const bool is_from_here = addr.IsLocal() || CNetAddr{addr} == CNetAddr{addr_bind};
    if (!is_from_here || !is_at(m_shared_onion_target)) return false;
    // Even a local peer on the shared port is taken for Tor only if we have an onion address of
    // our own, since without one nobody could reach us that way.
    return std::ranges::any_of(CopyLocalAddresses(), [](const auto& entry) { return entry.first.IsOnion(); });
}

// Runs the checks from cheap to costly and leaves eviction for last, so that no existing peer
// loses its place to a newcomer that would be refused for another reason.
bool CConnman::AdmitConnection(const Sock& sock, NetPermissionFlags permissions, const CService& addr,
                               bool is_discouraged)
{
    const std::string peer{addr.ToAddrPortString()};
    // Counted before the newcomer is in m_nodes, so it is not included. This is why the
    // discouraged check adds one.
    const int inbound_count = static_cast<int>(GetNodeCount(ConnectionDirection::In));
    if (!m_network_active) {
        LOG_DEBUG(LogCategory::NET, "connection from %s dropped: not accepting new connections\n", peer);
        return false;
    }
    if (!sock.IsSelectable()) {
        LOG_INFO("connection from %s dropped: non-selectable socket\n", peer);
        return false;
    }
    const int on = 1;
    // Small messages should leave at once instead of waiting to be merged. Failure costs only
    // speed, so the connection is kept.
    if (sock.SetSockOpt(IPPROTO_TCP, TCP_NODELAY, &on, sizeof(on)) != 0) {
        LOG_DEBUG(LogCategory::NET, "connection from %s: unable to set TCP_NODELAY, continuing anyway\n",
                  peer);
    }

    if (!NetPermissions::HasFlag(permissions, NetPermissionFlags::NoBan)) {
        if (m_banman && m_banman->IsBanned(addr)) {
            LOG_DEBUG(LogCategory::NET, "connection from %s dropped (banned)\n", peer);
            return false;
        }
        // A discouraged peer may come in, but not into the last free place. With m_max_inbound at
        // 100 it is admitted at 98 inbound peers and refused at 99, where any other peer still
        // gets in without an eviction.
        if (is_discouraged && inbound_count + 1 >= m_max_inbound) {
            LOG_DEBUG(LogCategory::NET, "connection from %s dropped (discouraged)\n", peer);
            return false;
        }
    }
    // At the limit, a peer is let in only if another one can be told to go. NoBan does not exempt
    // it from this.
    if (inbound_count >= m_max_inbound && !AttemptToEvictConnection()) {
        LOG_DEBUG(LogCategory::NET, "failed to find an eviction candidate - connection dropped (full)\n");
        return false;
    }
    return true;
}

// Works in two steps: it copies the candidates under the lock, lets SelectNodeToEvict choose
// without it, then looks the chosen node up again. Returns true once a node was told to
// disconnect; the node is not taken out of m_nodes here.
bool CConnman::AttemptToEvictConnection()
{
    std::vector<NodeEvictionCandidate> candidates;
    {
        const UniqueLock lock{m_nodes_mutex};
        for (const CNode* node : m_nodes) {
            // A node already on its way out frees its place anyway. Choosing it again would let in
            // a newcomer without making room.
            if (!node->IsDisconnecting()) candidates.push_back(MakeEvictionCandidate(*node));
        }
    }
    const std::optional<NodeId> chosen{SelectNodeToEvict(std::move(candidates))};
    if (!chosen) return false;

    const UniqueLock lock{m_nodes_mutex};
    const auto node = std::ranges::find(m_nodes, *chosen, &CNode::m_id);
    // The node may have left the list while the lock was free, which is why an id and not a
    // pointer was kept. The newcomer is then refused.
    if (node == m_nodes.end()) return false;
    (*node)->Disconnect(
        formatString("selected %s connection for eviction", ConnectionTypeName((*node)->m_conn_type)));
    return true;
}

void CConnman::AddWhitelistPermissionFlags(NetPermissionFlags& flags, const CNetAddr& address,
                                           const std::vector<WhitelistPermissions>& ranges) const
{
    // Flags of all matching ranges add up; the first match does not end the search.
    for (const WhitelistPermissions& range : ranges) {
        if (range.m_subnet.Match(address)) NetPermissions::AddFlag(flags, range.m_flags);
    }
    // Implicit stands for a range given without explicit permissions. It is replaced here by the
    // defaults, so it does not reach the node: Mempool and NoBan in every case, ForceRelay and
    // Relay as configured.
    if (!NetPermissions::HasFlag(flags, NetPermissionFlags::Implicit)) return;
    NetPermissions::ClearFlag(flags, NetPermissionFlags::Implicit);
    if (m_whitelist_forcerelay) NetPermissions::AddFlag(flags, NetPermissionFlags::ForceRelay);
    if (m_whitelist_relay) NetPermissions::AddFlag(flags, NetPermissionFlags::Relay);
    NetPermissions::AddFlag(flags, NetPermissionFlags::Mempool);
    NetPermissions::AddFlag(flags, NetPermissionFlags::NoBan);
}

// ---- Connections of our own ----

bool CConnman::AddConnection(const std::string& address, ConnectionType conn_type, bool use_v2transport)
{
    // Stays empty for feelers and address fetches, which are bounded only by the free outbound
    // slots.
    std::optional<int> limit;
    switch (conn_type) {
    case ConnectionType::INBOUND:
    case ConnectionType::MANUAL: return false;
    case ConnectionType::OUTBOUND_FULL_RELAY: limit = m_max_outbound_full_relay; break;
    case ConnectionType::BLOCK_RELAY_ONLY: limit = m_max_outbound_block_relay; break;
    case ConnectionType::FEELER:
    case ConnectionType::ADDR_FETCH: break;
    }
    {
        // The lock is confined to this block because OpenNetworkConnection below takes the same
        // mutex.
        const UniqueLock lock{m_nodes_mutex};
        if (limit && std::ranges::count(m_nodes, conn_type, &CNode::m_conn_type) >= *limit) return false;
    }
    if (!m_outbound_slots) return false;
    // With try_only the caller is not kept waiting for a slot but gets false at once.
    SemaphoreGrant grant{*m_outbound_slots, /*try_only=*/true};
    if (!grant) return false;
    OpenNetworkConnection(CAddress{}, /*count_failure=*/false, std::move(grant), address.c_str(), conn_type,
                          use_v2transport);
    // True means that the attempt was made, not that it succeeded, as OpenNetworkConnection
    // reports nothing back.
    return true;
}

void CConnman::OpenNetworkConnection(const CAddress& address, bool count_failure, SemaphoreGrant&& grant,
                                     const char* destination, ConnectionType conn_type, bool use_v2transport)
{
    FATAL_CHECK(conn_type != ConnectionType::INBOUND);
    // Whatever comes of it, the caller's slot is ours now.
    SemaphoreGrant slot{std::move(grant)};
    if (m_interrupt_net || !m_network_active) return;
    if (destination) {
        // A destination given by name is compared only with the names of existing nodes. The ban
        // list is not asked here, since there is no address to ask about yet.
        if (FindNodeByName(destination)) return;
    } else {
        const bool is_refused = m_banman && (m_banman->IsDiscouraged(address) || m_banman->IsBanned(address));
        if (is_refused || IsOurLocalAddress(address) || AlreadyConnectedToAddress(address)) return;
    }

    std::unique_ptr<CNode> node{ConnectNode(address, destination, count_failure, conn_type, use_v2transport)};
    if (!node) return;
    // From here on the slot lives as long as the node. On each earlier return it ends with this
    // function, which makes it free for the next attempt.
    node->m_outbound_grant = std::move(slot);
    m_msgproc->InitializeNode(*node, GetLocalServices());

    const UniqueLock lock{m_nodes_mutex};
    // Only manual and full outbound peers count towards a network. PickUnderservedNetwork reads
    // these numbers under the same mutex to find networks without such a peer.
    if (node->IsManualOrFullOutbound()) ++m_network_conn_counts[node->m_addr.GetNetwork()];
    m_nodes.push_back(node.release());
}

std::unique_ptr<CNode> CConnman::ConnectNode(const CAddress& address, const char* destination,
                                             bool count_failure, ConnectionType conn_type,
                                             bool use_v2transport)
{
    FATAL_CHECK(conn_type != ConnectionType::INBOUND);
    if (!destination) {
        if (IsOurLocalAddress(address)) return nullptr;
        if (FindNodeByService(address)) {
            LOG_INFO("Failed to open new connection, already connected\n");
            return nullptr;
        }
    }
    // Kept in hours as a floating-point number for the log: an address seen 5400 seconds ago shows
    // as 1.5hrs. A named destination has no such time and shows 0.
    const std::chrono::duration<double, std::ratio<3600>> last_seen{
        destination ? std::chrono::seconds{0}
                    : std::chrono::seconds{GetMockableTimeSeconds()} - address.nLastSeen};
    LOG_DEBUG(LogCategory::NET, "trying %s connection %s lastseen=%.1fhrs\n", use_v2transport ? "v2" : "v1",
              destination ? destination : address.ToAddrPortString(), last_seen.count());

    const auto targets = ResolveDestination(address, destination);
    if (!targets) return nullptr;
    // The first target whose socket opens becomes the node and the rest are left alone. Only when
    // all of them fail does the caller get null.
    for (const CAddress& target : *targets) {
        OpenedSocket opened{OpenSocket(target, destination, count_failure, conn_type)};
        if (!opened.m_sock) continue;

        NetPermissionFlags permissions = NetPermissionFlags::None;
        // Automatic connections get no permissions, even if their address lies in a whitelisted
        // range.
        if (conn_type == ConnectionType::MANUAL) {
            AddWhitelistPermissionFlags(permissions, target, m_whitelisted_outgoing);
        }
        // The I2P route has already filled in our address, for the others the socket is asked.
        // This must come before the socket moves into the node.
        if (!opened.m_addr_bind.IsValid()) opened.m_addr_bind = GetBindAddress(*opened.m_sock);
        const NodeId id = m_next_node_id++;
        auto node = std::make_unique<CNode>(id, std::move(opened.m_sock), target,
                                            CalculateKeyedNetGroup(target), MakeLocalNonce(id),
                                            opened.m_addr_bind, destination ? destination : "", conn_type,
                                            /*inbound_onion=*/false,
                                            CNodeOptions{.permission_flags = permissions,
                                                         .i2p_sam_session = std::move(opened.m_i2p_session),
                                                         .prefer_evict = false,
                                                         .recv_flood_size = m_receive_flood_size,
                                                         .use_v2transport = use_v2transport});
        node->AddReference();
        MixEventIntoRng(static_cast<uint32_t>(id));
        return node;
    }
    return nullptr;
}

// Turns the request into the list of addresses to try. An empty optional means that the whole
// attempt is to be given up, while a list with just the original address means that no lookup was
// needed or none gave a result.
std::optional<std::vector<CAddress>> CConnman::ResolveDestination(const CAddress& address,
                                                                  const char* destination)
{
    if (!destination) return std::vector{address};
    std::vector<CService> resolved{LookupServices(destination, DefaultPortFor(destination),
                                                  g_name_lookup_enabled && !HaveNameProxy(),
                                                  MAX_RESOLVED_ADDRESSES)};
    // A name that we may not resolve is left to the proxy.
    if (resolved.empty()) return std::vector{address};

    // Shuffled so that repeated attempts on a name do not always begin with the same one of its
    // addresses.
    FastRandomGenerator random;
    Shuffle(resolved.begin(), resolved.end(), random);
    std::vector<CAddress> targets;
    for (const CService& service : resolved) {
        const CAddress target{ToCJDNSIfReachable(service), NODE_NONE};
        if (!target.IsValid()) {
            LOG_DEBUG(LogCategory::NET, "Resolver returned invalid address %s for %s\n",
                      target.ToAddrPortString(), destination);
            return std::nullopt;
        }
        // One existing connection to any address of the name is enough to stop, because a second
        // one would reach the same named peer again.
        if (FindNodeByService(target)) {
            LOG_INFO("Not opening a connection to %s, already connected to %s\n", destination,
                     target.ToAddrPortString());
            return std::nullopt;
        }
        targets.push_back(target);
    }
    return targets;
}

CConnman::OpenedSocket CConnman::OpenSocket(const CAddress& target, const char* destination,
                                            bool count_failure, ConnectionType conn_type)
{
    // Its socket stays empty if the connection fails; ConnectNode tells success from failure by
    // that alone.
    OpenedSocket opened;
    Proxy proxy;
    bool proxy_failed = false;
    if (target.IsValid()) {
        // Each network may have its own proxy. For I2P the proxy is the SAM service, which needs a
        // session, so it takes a different path from the ordinary proxies.
        const bool use_proxy = GetProxy(target.GetNetwork(), proxy);
        if (target.IsI2P() && use_proxy) {
            ConnectThroughI2P(target, proxy, opened, proxy_failed);
        } else if (use_proxy) {
            LOG_DEBUG(LogCategory::PROXY, "Using proxy: %s to connect to %s\n", proxy.ToString(),
                      target.ToAddrPortString());
            opened.m_sock = ConnectThroughProxy(proxy, target.ToAddrString(), target.GetPort(), proxy_failed);
        } else {
            opened.m_sock = ConnectDirectly(target, conn_type == ConnectionType::MANUAL);
        }
        // A proxy out of reach says nothing about the peer.
        if (!proxy_failed) m_addrman.Attempt(target, count_failure);
    } else if (destination && GetNameProxy(proxy)) {
        std::string host;
        // The default port applies unless the text names one, in which case SplitHostAndPort
        // overwrites it. The host then goes to the proxy as text, and the address manager is not
        // told, as no address is known.
        uint16_t port = DefaultPortFor(destination);
        SplitHostAndPort(destination, port, host);
        opened.m_sock = ConnectThroughProxy(proxy, host, port, proxy_failed);
    }
    return opened;
}

void CConnman::ConnectThroughI2P(const CAddress& target, const Proxy& proxy, OpenedSocket& opened,
                                 bool& proxy_failed)
{
    I2PConnection connection;
    // With a lasting session all outgoing connections share our one I2P address. Without it each
    // connection gets a session of its own, which travels in opened to the node and must live as
    // long as its socket.
    if (m_i2p_session) {
        if (!m_i2p_session->Connect(target, connection, proxy_failed)) return;
    } else {
        {
            const UniqueLock lock{m_unused_i2p_sessions_mutex};
            // A session left over from a failed attempt is taken first. The lock is held only for
            // the queue, not while a session is made or connected.
            if (!m_unused_i2p_sessions.empty()) {
                opened.m_i2p_session = std::move(m_unused_i2p_sessions.front());
                m_unused_i2p_sessions.pop();
            }
        }
        if (!opened.m_i2p_session)
            opened.m_i2p_session = std::make_unique<I2PSession>(proxy, m_interrupt_net);
        if (!opened.m_i2p_session->Connect(target, connection, proxy_failed)) {
            // Making a session takes long; the next attempt may use it.
            const UniqueLock lock{m_unused_i2p_sessions_mutex};
            // At most 10 idle sessions are kept. Beyond that the session stays in opened and ends
            // with this failed attempt.
            if (m_unused_i2p_sessions.size() < MAX_UNUSED_I2P_SESSIONS) {
                m_unused_i2p_sessions.push(std::move(opened.m_i2p_session));
            }
            return;
        }
    }
    opened.m_sock = std::move(connection.sock);
    opened.m_addr_bind = connection.me;
}

// ---- What tells connections apart ----

uint64_t CConnman::CalculateKeyedNetGroup(const CNetAddr& address) const
{
    // Addresses of one group give the same number, so peers can be compared by group without
    // storing the group itself. The eviction candidates carry this value.
    return GetDeterministicRandomizer(RANDOMIZER_NET_GROUP).Write(m_netgroupman.GetGroup(address)).Finalize();
}

uint64_t CConnman::MakeLocalNonce(NodeId id) const
{
    return GetDeterministicRandomizer(RANDOMIZER_LOCAL_NONCE).WriteWord(id).Finalize();
}

uint16_t CConnman::DefaultPortFor(std::string_view name) const
{
    CNetAddr address;
    // Only I2P names differ. Onion names also pass the first test, but fail the second and get the
    // port of the chain.
    if (address.SetFromOnionOrI2PName(name) && address.IsI2P()) return I2P_SAM31_PORT;
    return m_params.defaultPort;
}

CService CConnman::ReadNumericAddress(const std::string& text) const
{
    return LookupNumericService(text, DefaultPortFor(text));
}

bool CConnman::FindNodeByName(std::string_view name) const
{
    const UniqueLock lock{m_nodes_mutex};
    // Compares the text exactly as it was given when connecting, so two spellings of one host
    // count as different names.
    return std::ranges::any_of(m_nodes, [&](const CNode* node) { return node->m_addr_name == name; });
}

bool CConnman::FindNodeByAddress(const CNetAddr& address) const
{
    const UniqueLock lock{m_nodes_mutex};
    // The cast leaves the port out of the comparison: a peer at port 8333 is also found when
    // asking for port 8334 of the same host.
    return std::ranges::any_of(
        m_nodes, [&](const CNode* node) { return static_cast<const CNetAddr&>(node->m_addr) == address; });
}

bool CConnman::FindNodeByService(const CService& service) const
{
    const UniqueLock lock{m_nodes_mutex};
    // Here the port counts, so two services on one host are two different peers.
    return std::ranges::any_of(
        m_nodes, [&](const CNode* node) { return static_cast<const CService&>(node->m_addr) == service; });
}

bool CConnman::AlreadyConnectedToAddress(const CAddress& address) const
{
    // The name is checked as well because a peer reached by name through a proxy may have no
    // usable address in its node, only the text it was opened with.
    return FindNodeByAddress(address) || FindNodeByName(address.ToAddrPortString());
}
