// The thread that decides to whom this node connects by itself, and when.
#include "net/connections/connection_manager.h"

#include "kernel/chain_params.h"
#include "logging/logger.h"
#include "net/connections/dns_seeds.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/reachable_networks.h"
#include "util/clock.h"
#include "util/steady_time.h"

#include <algorithm>
#include <array>

using namespace std::chrono_literals;
using std::chrono::microseconds;

namespace {

// Also the unit of the waits in OpenSpecifiedConnections.
constexpr std::chrono::milliseconds ROUND_PAUSE{500};
constexpr microseconds FEELER_INTERVAL{2min};
constexpr microseconds EXTRA_BLOCK_RELAY_INTERVAL{5min};
constexpr microseconds EXTRA_NETWORK_PEER_INTERVAL{5min};
constexpr std::chrono::seconds SEED_NODE_INTERVAL{10};
// Another seed node is asked only while there are fewer full relay peers than this.
constexpr int SEED_NODE_THRESHOLD = 2;
constexpr std::chrono::minutes FIXED_SEEDS_WAIT{1};

// How many addresses are looked at in one round, and from which one on the rules are relaxed.
constexpr int MAX_SELECTIONS = 100;
// In effect attempts 1 to 29 skip addresses tried in the last ten minutes, and attempts 1 to 49
// skip bad ports. Later attempts accept them rather than find nothing.
constexpr int IGNORE_RECENT_TRIES_FROM = 30;
constexpr int ALLOW_BAD_PORTS_FROM = 50;
constexpr std::chrono::minutes RECENT_TRY{10};

// The networks on which peers can be chosen. Both the selection of addresses and the search for an
// underserved network draw from this list.
constexpr std::array PEER_NETWORKS{NET_IPV4, NET_IPV6, NET_ONION, NET_I2P, NET_CJDNS};

std::set<Network> ReachablePeerNetworks()
{
    std::set<Network> networks;
    for (const Network network : PEER_NETWORKS) {
        if (g_reachable_networks.Contains(network)) networks.insert(network);
    }
    return networks;
}

} // namespace

// The outbound connections that there are.
struct CConnman::OutboundCensus {
    // This number and the next are compared with the configured limits; the privacy peers and the
    // groups serve the choice of addresses and the counting of failures.
    int full_relay{0};
    int block_relay{0};
    int privacy_network_peers{0};
    std::set<std::vector<unsigned char>> groups; // of the others
};

struct CConnman::OutboundPlan {
    ConnectionType conn_type;
    bool try_anchors{false};
    // If empty, all reachable networks are allowed.
    std::optional<Network> network{}; // on this one only
};

// What the thread remembers between its rounds.
struct CConnman::OutboundState {
    // Members are initialised in the order of their declaration, so random and start must stay
    // above the times computed from them.
    FastRandomGenerator random;
    microseconds start{SteadyNow()};
    // Exponential intervals make the moment of the next connection hard to predict from the
    // earlier ones, while the average stays at the given interval.
    microseconds next_feeler{start + random.RandExponentialDuration(FEELER_INTERVAL)};
    microseconds next_extra_block_relay{start + random.RandExponentialDuration(EXTRA_BLOCK_RELAY_INTERVAL)};
    microseconds next_extra_network_peer{start + random.RandExponentialDuration(EXTRA_NETWORK_PEER_INTERVAL)};
    std::vector<std::string> seed_nodes; // taken from the back
    microseconds last_seed_node{start};
    bool ask_seed_node{false};
    // Cleared once the seeds were added, so that this happens at most once in the life of the
    // thread.
    bool may_add_fixed_seeds{true};
};

void CConnman::ThreadOpenConnections(const std::vector<std::string>& connect,
                                     const std::vector<std::string>& seed_nodes)
{
    // Given fixed destinations, the thread never reaches the automatic choice below and needs no
    // outbound slots.
    if (!connect.empty()) {
        OpenSpecifiedConnections(connect);
        return;
    }
    OutboundState state;
    state.seed_nodes = seed_nodes;
    // With an empty address manager there is nothing to choose from, so a seed node is asked in
    // the very first round instead of after the usual interval.
    state.ask_seed_node = !seed_nodes.empty() && m_addrman.Size() == 0;
    state.may_add_fixed_seeds = m_use_fixed_seeds;
    if (!state.may_add_fixed_seeds) LOG_INFO("Fixed seeds are disabled\n");

    while (!m_interrupt_net) {
        if (state.ask_seed_node) QueueSeedNode(state);
        // Address fetches and reconnections come before the wait for a slot, as that wait can last
        // for as long as all outbound slots are taken.
        RunNextAddrFetch();
        if (!m_interrupt_net.SleepFor(ROUND_PAUSE)) return;
        RetryQueuedReconnections();

        // Waits for a free slot. Shutdown may be what ended the wait, hence the check right after
        // it.
        SemaphoreGrant grant{*m_outbound_slots};
        if (m_interrupt_net) return;
        AddFixedSeedsIfNeeded(state);

        // Taken only after the wait, since peers may have come and gone in the meantime. All
        // decisions of this round rest on this one count.
        const OutboundCensus census{TakeOutboundCensus()};
        state.ask_seed_node = !state.seed_nodes.empty() && census.full_relay < SEED_NODE_THRESHOLD &&
                              SteadyNow() > state.last_seed_node + SEED_NODE_INTERVAL;
        if (state.ask_seed_node) state.last_seed_node = SteadyNow();

        const std::optional<OutboundPlan> plan{ChooseConnectionType(state, census)};
        // Leaving the round here or below gives the slot back, as the grant is local to the loop
        // body.
        if (!plan) continue;
        m_addrman.ResolveCollisions();
        const CAddress address{ChooseAddress(*plan, census)};
        if (!address.IsValid()) continue;

        if (plan->conn_type == ConnectionType::FEELER) {
            // Nobody shall see a rhythm in them.
            const std::chrono::nanoseconds delay(
                state.random.UniformBelow(std::chrono::nanoseconds{1s}.count()));
            if (!m_interrupt_net.SleepFor(delay)) return;
            LOG_DEBUG(LogCategory::NET, "Making feeler connection to %s\n", address.ToAddrPortString());
        }
        if (plan->network) {
            LOG_DEBUG(LogCategory::NET, "Making network specific connection to %s on %s.\n",
                      address.ToAddrPortString(), GetNetworkName(*plan->network));
        }
        // Without other peers a failure may well be our own.
        const int peers = static_cast<int>(census.groups.size()) + census.privacy_network_peers;
        // Usually two peers are needed before a failure is held against an address: with 125
        // automatic connections the bound is min(124, 2) = 2. With only one allowed it is min(0,
        // 2) = 0, so every failure counts, as otherwise none ever would.
        const bool count_failure = peers >= std::min(m_max_automatic_connections - 1, 2);
        // The newer transport is tried only if we offer it ourselves and the address is known to
        // support it.
        const bool use_v2transport =
            HasLocalService(NODE_P2P_V2) && (address.nServiceFlags & NODE_P2P_V2) != 0;
        OpenNetworkConnection(address, count_failure, std::move(grant), nullptr, plan->conn_type,
                              use_v2transport);
    }
}

void CConnman::OpenSpecifiedConnections(const std::vector<std::string>& connect)
{
    for (int round = 0;; ++round) {
        for (const std::string& destination : connect) {
            // The empty grant is deliberate, since manual connections take no outbound slot.
            // Destinations already connected are sorted out by name in OpenNetworkConnection, so
            // the list can simply be run through again and again.
            OpenNetworkConnection(CAddress{}, /*count_failure=*/false, {}, destination.c_str(),
                                  ConnectionType::MANUAL, HasLocalService(NODE_P2P_V2));
            // The pause after each destination grows with the rounds: none in round 0, 1.5 seconds
            // in round 3, and 5 seconds from round 10 on.
            for (int pause = 0; pause < std::min(round, 10); ++pause) {
                if (!m_interrupt_net.SleepFor(ROUND_PAUSE)) return;
            }
        }
        if (!m_interrupt_net.SleepFor(ROUND_PAUSE)) return;
        RetryQueuedReconnections();
    }
}

// ---- Where addresses come from ----

void CConnman::QueueSeedNode(OutboundState& state)
{
    // The list must not be empty. Both places that set ask_seed_node make sure of it, and taking
    // the entry out means each seed node is asked once.
    const std::string seed_node{std::move(state.seed_nodes.back())};
    state.seed_nodes.pop_back();
    QueueAddrFetch(seed_node);
    if (m_addrman.Size() == 0) {
        LOG_INFO("Empty addrman, adding seednode (%s) to addrfetch\n", seed_node);
    } else {
        LOG_INFO(
            "Couldn't connect to peers from addrman after %d seconds. Adding seednode (%s) to addrfetch\n",
            SEED_NODE_INTERVAL.count(), seed_node);
    }
}

void CConnman::AddFixedSeedsIfNeeded(OutboundState& state)
{
    if (!state.may_add_fixed_seeds) return;
    // A single reachable network without addresses is enough, even if the others have plenty.
    const std::set<Network> networks{ReachableNetworksWithoutAddresses()};
    if (networks.empty()) return;

    // If no other source of addresses is configured, waiting out the minute would be pointless.
    const auto nobody_else_tells = [this] {
        return !m_ask_dns_seeds && !m_has_seed_nodes && m_added_nodes.IsEmpty();
    };
    if (SteadyNow() > state.start + FIXED_SEEDS_WAIT) {
        LOG_INFO(
            "Adding fixed seeds as 60 seconds have passed and addrman is empty for at least one reachable "
            "network\n");
    } else if (nobody_else_tells()) {
        LOG_INFO("Adding fixed seeds as -dnsseed=0 (or IPv4/IPv6 connections are disabled via -onlynet) and "
                 "neither -addnode nor -seednode are provided\n");
    } else {
        return;
    }
    state.may_add_fixed_seeds = false;
    std::vector<CAddress> seeds{ConvertSeeds(m_params.fixedSeeds)};
    // Networks that already have addresses are left as they are, so the built-in seeds do not
    // compete with addresses learned from peers.
    std::erase_if(seeds, [&](const CAddress& seed) { return !networks.contains(seed.GetNetwork()); });
    CNetAddr source;
    // An internal name serves as the source, because no peer told us these addresses.
    source.SetInternal("fixedseeds");
    m_addrman.Add(seeds, source);
    LOG_INFO("Added %d fixed seeds from reachable networks.\n", seeds.size());
}

std::set<Network> CConnman::ReachableNetworksWithoutAddresses() const
{
    std::set<Network> networks{ReachablePeerNetworks()};
    std::erase_if(networks, [this](Network network) { return m_addrman.Size(network) > 0; });
    return networks;
}

void CConnman::QueueAddrFetch(const std::string& destination)
{
    const UniqueLock lock{m_addr_fetches_mutex};
    m_addr_fetches.push_back(destination);
}

void CConnman::RunNextAddrFetch()
{
    std::string destination;
    {
        // The lock ends before the connection is opened, so that others can queue destinations
        // during a slow connect.
        const UniqueLock lock{m_addr_fetches_mutex};
        if (m_addr_fetches.empty()) return;
        destination = std::move(m_addr_fetches.front());
        m_addr_fetches.pop_front();
    }
    SemaphoreGrant grant{*m_outbound_slots, /*try_only=*/true};
    if (!grant) return;
    OpenNetworkConnection(CAddress{}, /*count_failure=*/false, std::move(grant), destination.c_str(),
                          ConnectionType::ADDR_FETCH, HasLocalService(NODE_P2P_V2));
}

void CConnman::RetryQueuedReconnections()
{
    while (true) {
        // One entry at a time is spliced into a local list, which neither copies it nor holds the
        // mutex while connecting. The loop goes on until the queue is empty, including entries
        // added meanwhile.
        std::list<ReconnectionEntry> next;
        {
            const UniqueLock lock{m_reconnections_mutex};
            if (m_reconnections.empty()) return;
            next.splice(next.end(), m_reconnections, m_reconnections.begin());
        }
        ReconnectionEntry& entry = next.front();
        // An entry without a destination text is retried by its address. Its own grant moves
        // along, so no new slot has to be found.
        OpenNetworkConnection(entry.m_address, /*count_failure=*/false, std::move(entry.m_grant),
                              entry.m_destination.empty() ? nullptr : entry.m_destination.c_str(),
                              entry.m_conn_type, entry.m_use_v2);
    }
}

// ---- Which connection comes next ----

CConnman::OutboundCensus CConnman::TakeOutboundCensus() const
{
    OutboundCensus census;
    const UniqueLock lock{m_nodes_mutex};
    for (const CNode* node : m_nodes) {
        if (node->IsFullOutbound()) ++census.full_relay;
        if (node->IsBlockRelayOnly()) ++census.block_relay;
        // Inbound peers, feelers and address fetches do not block a group for new connections.
        if (!node->IsOutboundOrBlockRelay() && !node->IsManual()) continue;
        const CAddress& address = node->m_addr;
        if (address.IsOnion() || address.IsI2P() || address.IsCJDNS()) {
            ++census.privacy_network_peers; // whose groups say nothing
        } else {
            census.groups.insert(m_netgroupman.GetGroup(address));
        }
    }
    return census;
}

// The order of the tests is the order of priority: missing regular peers come first, extras only
// when both limits are filled. With limits of 8 and 2, a census of 8 and 1 gives a block relay
// connection, and 8 and 2 leaves it to the timers. An empty result means that nothing is due.
std::optional<CConnman::OutboundPlan> CConnman::ChooseConnectionType(OutboundState& state,
                                                                     const OutboundCensus& census)
{
    const microseconds now{SteadyNow()};
    // Checks a timer and, only if it has run out, sets its next time. The caller must therefore
    // act on a true result, or that turn is lost.
    const auto is_due = [&](microseconds& next, microseconds interval) {
        if (now <= next) return false;
        next = now + state.random.RandExponentialDuration(interval);
        return true;
    };
    const bool wants_block_relay = census.block_relay < m_max_outbound_block_relay;

    if (!m_anchors.empty() && wants_block_relay) {
        return OutboundPlan{.conn_type = ConnectionType::BLOCK_RELAY_ONLY, .try_anchors = true};
    }
    if (census.full_relay < m_max_outbound_full_relay)
        return OutboundPlan{ConnectionType::OUTBOUND_FULL_RELAY};
    if (wants_block_relay) return OutboundPlan{ConnectionType::BLOCK_RELAY_ONLY};
    // The limit is exceeded on purpose here, when a further full relay peer has been asked for.
    if (m_try_another_outbound_peer) return OutboundPlan{ConnectionType::OUTBOUND_FULL_RELAY};
    if (m_start_extra_block_relay_peers && is_due(state.next_extra_block_relay, EXTRA_BLOCK_RELAY_INTERVAL)) {
        return OutboundPlan{ConnectionType::BLOCK_RELAY_ONLY};
    }
    if (is_due(state.next_feeler, FEELER_INTERVAL)) return OutboundPlan{ConnectionType::FEELER};
    // Extra peers for a network are sought only with the standard limit, and only once it is
    // exactly reached.
    if (m_max_outbound_full_relay == MAX_OUTBOUND_FULL_RELAY_CONNECTIONS &&
        census.full_relay == m_max_outbound_full_relay && now > state.next_extra_network_peer) {
        if (const std::optional<Network> network{PickUnderservedNetwork()}) {
            // The timer is reset only after a network was found. Otherwise it stays run out, and
            // the next rounds look again without a new wait.
            is_due(state.next_extra_network_peer, EXTRA_NETWORK_PEER_INTERVAL);
            return OutboundPlan{ConnectionType::OUTBOUND_FULL_RELAY, false, network};
        }
    }
    return std::nullopt;
}

std::optional<Network> CConnman::PickUnderservedNetwork() const
{
    // A shuffled copy, so that no network is favoured when several of them lack a peer.
    std::array networks{PEER_NETWORKS};
    FastRandomGenerator random;
    Shuffle(networks.begin(), networks.end(), random);
    // Guards m_network_conn_counts, which OpenNetworkConnection changes under the same mutex.
    const UniqueLock lock{m_nodes_mutex};
    for (const Network network : networks) {
        if (g_reachable_networks.Contains(network) && m_network_conn_counts[network] == 0 &&
            m_addrman.Size(network) > 0) {
            return network;
        }
    }
    return std::nullopt;
}

// ---- Which address it goes to ----

CAddress CConnman::TakeAnchor(const OutboundCensus& census)
{
    while (!m_anchors.empty()) {
        const CAddress anchor{m_anchors.back()};
        // Removed before it is judged, so each anchor gets one chance at most. When none is left,
        // ChooseConnectionType stops planning for anchors.
        m_anchors.pop_back();
        if (!anchor.IsValid() || IsOurLocalAddress(anchor) || !g_reachable_networks.Contains(anchor) ||
            !m_msgproc->HasAllDesirableServiceFlags(anchor.nServiceFlags) ||
            census.groups.contains(m_netgroupman.GetGroup(anchor))) {
            continue;
        }
        LOG_DEBUG(LogCategory::NET, "Trying to make an anchor connection to %s\n", anchor.ToAddrPortString());
        return anchor;
    }
    return {};
}

std::pair<CAddress, std::chrono::seconds> CConnman::SelectForFeeler()
{
    const std::set<Network> networks{ReachablePeerNetworks()};
    // A tried address whose place another one wants is tested first.
    const auto collision = m_addrman.SelectCollisionCandidate();
    // Without a collision the feeler goes to a new address, one that has not yet proved itself.
    if (!collision.first.IsValid()) return m_addrman.Select(/*new_only=*/true, networks);
    if (!AlreadyConnectedToAddress(collision.first)) return collision;
    // An existing connection already proves that the address works, so it is confirmed without a
    // test and the feeler is spent on a new one.
    m_addrman.Good(collision.first);
    return m_addrman.Select(/*new_only=*/true, networks);
}

bool CConnman::IsWorthConnecting(const CAddress& address, ConnectionType conn_type) const
{
    if (conn_type != ConnectionType::FEELER)
        return m_msgproc->HasAllDesirableServiceFlags(address.nServiceFlags);
    // A feeler only checks an address, so it is enough that the peer serves blocks, in full or in
    // part.
    return (address.nServiceFlags & (NODE_NETWORK | NODE_NETWORK_LIMITED)) != 0;
}

CAddress CConnman::ChooseAddress(const OutboundPlan& plan, const OutboundCensus& census)
{
    // If no anchor passes, the same plan is carried out with an address from the address manager.
    if (plan.try_anchors) {
        const CAddress anchor{TakeAnchor(census)};
        if (anchor.IsValid()) return anchor;
    }
    const bool is_feeler = plan.conn_type == ConnectionType::FEELER;
    const std::set<Network> networks{plan.network ? std::set{*plan.network} : ReachablePeerNetworks()};
    const std::chrono::seconds now{GetMockableTimeSeconds()};
    for (int attempt = 1; attempt <= MAX_SELECTIONS && !m_interrupt_net; ++attempt) {
        const auto [address, last_try] =
            is_feeler ? SelectForFeeler() : m_addrman.Select(/*new_only=*/false, networks);
        // One outbound peer per group keeps a single network operator from holding several of our
        // connections. Feelers are exempt. Each rejected address uses up one of the 100 attempts.
        if (!is_feeler && census.groups.contains(m_netgroupman.GetGroup(address))) continue;
        // Ends the search instead of trying on; the caller then gets an invalid address and skips
        // the round.
        if (!address.IsValid() || IsOurLocalAddress(address)) break;
        if (!g_reachable_networks.Contains(address)) continue;
        if (now - last_try < RECENT_TRY && attempt < IGNORE_RECENT_TRIES_FROM) continue;
        if (!IsWorthConnecting(address, plan.conn_type)) continue;
        // Bad ports matter only for IPv4 and IPv6, where a port may belong to some other service
        // on the host.
        if (attempt < ALLOW_BAD_PORTS_FROM && (address.IsIPv4() || address.IsIPv6()) &&
            IsBadPort(address.GetPort())) {
            continue;
        }
        // Such a peer is left to the manual connections, so that it does not take up an automatic
        // slot as well.
        if (m_added_nodes.Contains(address)) {
            LOG_DEBUG(LogCategory::NET,
                      "Not making automatic %s%s connection to %s peer selected for manual (addnode) "
                      "connection%s\n",
                      plan.network ? "network-specific " : "", ConnectionTypeName(plan.conn_type),
                      GetNetworkName(address.GetNetwork()),
                      g_log_ip_addresses ? ": " + address.ToAddrPortString() : "");
            continue;
        }
        return address;
    }
    return {};
}
