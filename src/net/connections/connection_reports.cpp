// Questions about the connections, and simple orders to them.
#include "net/connections/connection_manager.h"

#include "logging/logger.h"
#include "util/format.h"
#include "util/steady_time.h"

#include <algorithm>

using tinyformat::formatString;

namespace {

// Mixed into the keyed hash as its purpose, so that cache keys do not coincide with what other
// purposes derive from the same seeds.
constexpr uint64_t RANDOMIZER_ADDRESS_CACHE = 0x1cf2e4ddd306dda9;

constexpr std::chrono::hours ADDRESS_CACHE_LIFETIME{21};
// The draw stays below this, so an answer is kept for at least 21 hours and less than 27.
constexpr std::chrono::microseconds ADDRESS_CACHE_LIFETIME_SPREAD{std::chrono::hours{6}};
// A young network has no more. Newcomers hear of all, or they would know only the node that they found first.
constexpr size_t FEW_ADDRESSES = 40;

std::string LoggedAddress(const std::string& address) { return g_log_ip_addresses ? "=" + address : ""; }

} // namespace

// ---- Nodes ----

void CConnman::ForEachNode(const std::function<void(CNode&)>& callback)
{
    // The mutex is recursive, so a callback may call other methods here that lock it again.
    const UniqueLock lock{m_nodes_mutex};
    for (CNode* node : m_nodes) {
        if (IsNodeFullyConnected(node)) callback(*node);
    }
}

bool CConnman::ForNode(NodeId id, const std::function<bool(CNode&)>& callback)
{
    const UniqueLock lock{m_nodes_mutex};
    const auto node = std::ranges::find(m_nodes, id, &CNode::m_id);
    // The order matters: the end iterator must be ruled out before it is dereferenced.
    return node != m_nodes.end() && IsNodeFullyConnected(*node) && callback(**node);
}

void CConnman::GetNodeStats(std::vector<CNodeStats>& stats) const
{
    stats.clear();
    const UniqueLock lock{m_nodes_mutex};
    stats.reserve(m_nodes.size());
    for (const CNode* node : m_nodes) {
        node->FillStats(stats.emplace_back());
        // Filled in here because the AS lookup goes through the manager's group data, not the
        // node.
        stats.back().m_mapped_as = GetMappedAS(node->m_addr);
    }
}

size_t CConnman::GetNodeCount(ConnectionDirection direction) const
{
    const UniqueLock lock{m_nodes_mutex};
    // Counts nodes still in their handshake too, unlike ForEachNode().
    if (direction == ConnectionDirection::Both) return m_nodes.size();
    return std::ranges::count_if(m_nodes, [&](const CNode* node) {
        return direction & (node->IsInbound() ? ConnectionDirection::In : ConnectionDirection::Out);
    });
}

bool CConnman::MultipleManualOrFullOutboundConns(Network network) const
{
    const UniqueLock lock{m_nodes_mutex};
    return m_network_conn_counts[network] > 1;
}

bool CConnman::IsConnectionToSelf(const CNode& incoming, uint64_t nonce) const
{
    // Whoever we call could say the number to another address of ours, to see whether we hang up.
    const auto privacy_network = [](const CNode& node) {
        // Connections outside privacy networks all map to one value, so two of them match even
        // when their networks differ, while a privacy network matches only itself.
        return node.UsesPrivacyNetwork() ? node.ConnectedThroughNetwork() : NET_UNROUTABLE;
    };
    const UniqueLock lock{m_nodes_mutex};
    return std::ranges::any_of(m_nodes, [&](const CNode* node) {
        // A finished handshake takes a connection out of the search, so its nonce no longer
        // matches.
        return !node->m_successfully_connected && !node->IsInbound() && node->m_local_nonce == nonce &&
               privacy_network(*node) == privacy_network(incoming);
    });
}

bool CConnman::DisconnectNode(NodeId id)
{
    const UniqueLock lock{m_nodes_mutex};
    const auto node = std::ranges::find(m_nodes, id, &CNode::m_id);
    if (node == m_nodes.end()) return false;
    (*node)->Disconnect("disconnect by id");
    return true;
}

bool CConnman::DisconnectNode(const std::string& name)
{
    const UniqueLock lock{m_nodes_mutex};
    // Compares the exact text under which the node was recorded; another spelling of the same
    // address finds nothing.
    const auto node = std::ranges::find(m_nodes, name, &CNode::m_addr_name);
    if (node == m_nodes.end()) return false;
    (*node)->Disconnect(formatString("disconnect by address%s match", LoggedAddress(name)));
    return true;
}

bool CConnman::DisconnectNode(const CSubNet& subnet)
{
    bool disconnected = false;
    const UniqueLock lock{m_nodes_mutex};
    // No early return: several peers may lie in the subnet, and each must be marked.
    for (CNode* node : m_nodes) {
        if (!subnet.Match(node->m_addr)) continue;
        node->Disconnect(formatString("disconnect by subnet%s match", LoggedAddress(subnet.ToString())));
        disconnected = true;
    }
    return disconnected;
}

// A subnet of a single address has no port, so all connections to that host are closed.
bool CConnman::DisconnectNode(const CNetAddr& address) { return DisconnectNode(CSubNet{address}); }

// ---- Addresses ----

SipHasher CConnman::GetDeterministicRandomizer(uint64_t purpose) const
{
    return SipHasher{m_seed0, m_seed1}.WriteWord(purpose);
}

std::vector<CAddress> CConnman::GetAddresses(size_t max_addresses, size_t max_percent,
                                             std::optional<Network> network, bool filtered) const
{
    // Bans are filtered after the limits were applied, so the result can be shorter than what was
    // asked for.
    std::vector<CAddress> addresses{m_addrman.GetAddr(max_addresses, max_percent, network, filtered)};
    if (m_banman) {
        std::erase_if(addresses, [this](const CAddress& address) {
            return m_banman->IsDiscouraged(address) || m_banman->IsBanned(address);
        });
    }
    return addresses;
}

std::vector<CAddress> CConnman::GetAddressesForPeer(CNode& requestor, size_t max_addresses,
                                                    size_t max_percent)
{
    SipHasher hasher{GetDeterministicRandomizer(RANDOMIZER_ADDRESS_CACHE)};
    // The local address is part of the key, so peers that reach us at different addresses of ours
    // get separately drawn answers.
    hasher.WriteWord(requestor.ConnectedThroughNetwork()).Write(requestor.m_addr_bind.GetAddrBytes());
    // The port of an outbound connection is new each time.
    hasher.WriteWord(requestor.IsInbound() ? requestor.m_addr_bind.GetPort() : 0);

    const std::chrono::microseconds now = SteadyNow();
    // A new entry has expiry zero and therefore counts as expired, so the first request fills it.
    CachedAddrResponse& response = m_addr_response_caches[hasher.Finalize()];
    if (response.m_expiry < now) {
        // At least 1, because the next line divides by it.
        const size_t known = std::max<size_t>(m_addrman.Size(), 1);
        // Raises the share until it covers about 40 addresses: with 100 known it is at least 40
        // percent, with 1000 only 4, so a max_percent of 23 would stand.
        const size_t percent = std::max(max_percent, 100 * FEW_ADDRESSES / known);
        response.m_addresses = GetAddresses(max_addresses, percent, std::nullopt);
        // To the second, they would tell all addresses of this node, and to whom it was connected.
        for (CAddress& address : response.m_addresses) {
            address.nLastSeen = std::chrono::floor<std::chrono::days>(address.nLastSeen);
        }
        const std::chrono::microseconds spread(
            FastRandomGenerator{}.UniformBelow(ADDRESS_CACHE_LIFETIME_SPREAD.count()));
        // With 40 or fewer known, the expiry stays in the past and the next request draws afresh,
        // so newly learned addresses show at once.
        if (known > FEW_ADDRESSES) response.m_expiry = now + ADDRESS_CACHE_LIFETIME + spread;
    }
    // Returned as a copy, so the caller can change it without touching the cache.
    return response.m_addresses;
}
