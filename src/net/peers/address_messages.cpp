// Addresses of other nodes, told by peers and to them.
#include "net/peers/peer_manager_impl.h"

#include "crypto/siphash.h"
#include "logging/logger.h"
#include "net/addrman/addrman.h"
#include "net/addrman/ban_list.h"
#include "net/connections/advertised_address.h"
#include "net/connections/connection_manager.h"
#include "net/local_addresses.h"
#include "net/peers/message_payloads.h"
#include "net/reachable_networks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

#include <array>

namespace {

using namespace std::chrono_literals;

constexpr size_t MAX_ADDRESSES = AddressRelay::MAX_QUEUED; // of one message
constexpr size_t MAX_PERCENT_OF_ADDRESSES = 23;
// Only a few fresh addresses at a time are news; the rest are answers to "getaddr".
constexpr std::chrono::seconds FRESH_ADDRESS_AGE{10min};
constexpr size_t MAX_ADDRESSES_TO_RELAY = 10;
constexpr std::chrono::seconds AGE_OF_UNLIKELY_TIMES{5 * 24h};
constexpr std::chrono::seconds HEARSAY_PENALTY{2h};

// For so long an address goes to the same peers: it cannot reach everybody by being sent again and again.
constexpr uint64_t RELAY_TARGETS_PERIOD_SECONDS = 24 * 60 * 60;
constexpr uint64_t ADDRESS_RELAY_RANDOMIZER = 0x3cac0035b5866b90;

uint64_t HashOfService(const CService& service)
{
    return SipHasher{0, 0}
        .WriteWord(service.GetNetwork())
        .WriteWord(service.GetPort())
        .Write(service.StoredBytes())
        .Finalize();
}

} // namespace

// Each address goes through the same steps: the allowance, then TakeAddress, then perhaps
// RelayAddress to a peer or two, and the reachable ones are collected for the address manager. The
// size is checked before the loop, so an oversized message costs the peer a Misbehaving call and
// none of its addresses is used.
void PeerManagerImpl::HandleAddresses(CNode& node, Peer& peer, const std::string& message_type,
                                      DataStream& payload, const std::atomic<bool>& interrupt)
{
    std::vector<CAddress> addresses;
    payload >>
        WithParams(message_type == NetMsgType::ADDRV2 ? ADDRESS_V2_NETWORK : ADDRESS_V1_NETWORK, addresses);
    if (!StartAddressRelay(node, peer)) {
        LOG_DEBUG(LogCategory::NET, "ignoring %s message from %s peer=%d\n", message_type,
                  ConnectionTypeName(node.m_conn_type), node.m_id);
        return;
    }
    if (addresses.size() > MAX_ADDRESSES) {
        Misbehaving(peer, tinyformat::formatString("%s message size = %u", message_type, addresses.size()));
        return;
    }
    const std::chrono::seconds now{GetMockableTimeSeconds()};
    peer.m_address_relay.RefillAllowance(SteadyNow());
    // Which ones fall to the limit is not the peer's choice.
    Shuffle(addresses.begin(), addresses.end(), m_rng);

    const bool may_exceed = node.HasPermission(NetPermissionFlags::Addr);
    // While an answer to our own "getaddr" is awaited nothing is relayed. Otherwise the size
    // decides: 10 addresses may be passed on, 11 are not.
    const bool is_news = !peer.m_getaddr_sent && addresses.size() <= MAX_ADDRESSES_TO_RELAY;
    std::vector<CAddress> kept;
    uint64_t processed = 0;
    uint64_t rate_limited = 0;
    for (CAddress& address : addresses) {
        if (interrupt) return;
        // The allowance is asked first, so peers with the permission use it up too; it just
        // doesn't stop them.
        if (!peer.m_address_relay.UseAllowance() && !may_exceed) {
            ++rate_limited;
            continue;
        }
        if (!TakeAddress(peer, address, now)) continue;
        ++processed;
        const bool reachable = g_reachable_networks.Contains(address);
        // TakeAddress has already replaced implausible times by one five days old, which fails the
        // test for ten minutes. A made-up time far in the future therefore doesn't get an address
        // relayed.
        if (is_news && address.nLastSeen > now - FRESH_ADDRESS_AGE && address.IsRoutable()) {
            RelayAddress(peer.m_id, address, reachable);
        }
        if (reachable) kept.push_back(address);
    }
    peer.m_address_relay.CountReceived(processed, rate_limited);
    LOG_DEBUG(LogCategory::NET, "Received addr: %u addresses (%u processed, %u rate-limited) from peer=%d\n",
              addresses.size(), processed, rate_limited, node.m_id);

    m_addrman.Add(kept, node.m_addr, HEARSAY_PENALTY);
    // A full message may have a successor, so the flag stays and the next one isn't taken for
    // news. A shorter one ends the answer.
    if (addresses.size() < MAX_ADDRESSES) peer.m_getaddr_sent = false;
    // A lone address may be no more than the peer's announcement of itself, so the connection
    // stays open for a longer answer.
    if (node.IsAddrFetch() && addresses.size() > 1) {
        node.Disconnect("addrfetch connection completed");
    }
}

// Corrects the time in place and tells whether the address is to be used. False drops it before it
// is counted as processed, relayed or stored.
bool PeerManagerImpl::TakeAddress(Peer& peer, CAddress& address, std::chrono::seconds now) const
{
    if ((address.nServiceFlags & (NODE_NETWORK | NODE_NETWORK_LIMITED)) == 0) return false;
    if (address.nLastSeen <= CAddress::LAST_SEEN_UNKNOWN || address.nLastSeen > now + 10min) {
        address.nLastSeen = now - AGE_OF_UNLIKELY_TIMES;
    }
    // Comes before the ban check: the peer knows the address even when we refuse it, and needn't
    // be told of it.
    peer.m_address_relay.NoteKnown(address);
    return !m_banman ||
           (!m_banman->IsDiscouraged(address) && !m_banman->IsBanned(static_cast<const CNetAddr&>(address)));
}

void PeerManagerImpl::HandleGetAddr(CNode& node, Peer& peer)
{
    // Whoever we chose to connect to could learn by our answer which other node we are.
    if (!node.IsInbound()) {
        LOG_DEBUG(LogCategory::NET, "Ignoring \"getaddr\" from %s connection. peer=%d\n",
                  ConnectionTypeName(node.m_conn_type), node.m_id);
        return;
    }
    // MaybeSendAddresses sends nothing while relay is off, so it has to be on for the answer
    // queued below.
    StartAddressRelay(node, peer);
    if (peer.m_getaddr_received) {
        LOG_DEBUG(LogCategory::NET, "Ignoring repeated \"getaddr\". peer=%d\n", node.m_id);
        return;
    }
    peer.m_getaddr_received = true;

    // The answer replaces what was waiting. It is only queued here; MaybeSendAddresses sends it.
    peer.m_address_relay.ClearQueue();
    const std::vector<CAddress> addresses =
        node.HasPermission(NetPermissionFlags::Addr)
            ? m_connman.GetAddresses(MAX_ADDRESSES, MAX_PERCENT_OF_ADDRESSES, /*network=*/std::nullopt)
            : m_connman.GetAddressesForPeer(node, MAX_ADDRESSES, MAX_PERCENT_OF_ADDRESSES);
    for (const CAddress& address : addresses) peer.m_address_relay.Queue(address, m_rng);
}

void PeerManagerImpl::MaybeSendAddresses(CNode& node, Peer& peer, std::chrono::microseconds now)
{
    AddressRelay& relay = peer.m_address_relay;
    if (!relay.IsOn()) return;
    // The timer is asked last, so it is left alone while we don't listen or still download the
    // chain.
    if (g_listen_enabled && !m_chainman.IsInitialBlockDownload() && relay.IsTimeToAnnounceUs(now, m_rng)) {
        if (const std::optional<CService> own_address = GetLocalAddrForPeer(node)) {
            const std::chrono::seconds last_seen{GetMockableTimeSeconds()};
            relay.Queue({*own_address, peer.m_services_offered, last_seen}, m_rng);
        }
    }
    const std::vector<CAddress> addresses = relay.TakeQueue(now, m_rng);
    if (addresses.empty()) return;
    m_connman.PushMessage(
        node, relay.UsesV2() ? MakeNetMessage(NetMsgType::ADDRV2, WithParams(ADDRESS_V2_NETWORK, addresses))
                             : MakeNetMessage(NetMsgType::ADDR, WithParams(ADDRESS_V1_NETWORK, addresses)));
}

void PeerManagerImpl::RelayAddress(NodeId originator, const CAddress& address, bool reachable)
{
    if (!reachable && address.IsInternal()) return;

    const uint64_t address_hash = HashOfService(address);
    // Adding the hash moves the change of day for each address, so targets don't all switch at
    // once. A hash of 3600 changes the period at 23:00 UTC, one of 0 at midnight.
    const uint64_t period =
        (static_cast<uint64_t>(GetMockableTimeSeconds()) + address_hash) / RELAY_TARGETS_PERIOD_SECONDS;
    const SipHasher hasher = m_connman.GetDeterministicRandomizer(ADDRESS_RELAY_RANDOMIZER)
                                 .WriteWord(address_hash)
                                 .WriteWord(period);
    // An unreachable address gets one or two targets by the low bit of a hash that stays the same
    // for the period, so repeats don't reach more peers.
    const size_t target_count = reachable || (hasher.Finalize() & 1) != 0 ? 2 : 1;

    // The peers with the largest keys, the best first.
    std::array<std::pair<uint64_t, PeerRef>, 2> targets;
    for (const PeerRef& peer : AllPeers()) {
        const AddressRelay& relay = peer->m_address_relay;
        if (!relay.IsOn() || peer->m_id == originator || !relay.CanSend(address)) continue;
        // A peer's key depends on the address, the period and the peer's id, so the same peers win
        // whenever the address comes back in that period, as long as they stay connected and can
        // be sent it.
        const uint64_t key = SipHasher{hasher}.WriteWord(static_cast<uint64_t>(peer->m_id)).Finalize();
        if (key > targets[0].first) {
            targets[1] = std::move(targets[0]);
            targets[0] = {key, peer};
        } else if (key > targets[1].first) {
            targets[1] = {key, peer};
        }
    }
    // With fewer suitable peers than targets the remaining entries hold null, which ends the loop.
    for (size_t i = 0; i < target_count && targets[i].second; ++i) {
        targets[i].second->m_address_relay.Queue(address, m_rng);
    }
}
