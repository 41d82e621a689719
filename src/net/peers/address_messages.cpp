#include "crypto/siphash.h"
#include "net/connections/connection_manager.h"
#include "net/peers/peer_manager_impl.h"
#include "util/checks.h"
#include "util/clock.h"

#include <array>

namespace {

constexpr size_t MAX_QUEUED_ADDRESSES = 1000;
// For so long an address goes to the same peers: it cannot reach everybody by being sent again and again.
constexpr uint64_t RELAY_TARGETS_PERIOD_SECONDS = 24 * 60 * 60;
constexpr uint64_t ADDRESS_RELAY_RANDOMIZER = 0x3cac0035b5866b90;

bool CanTakeAddress(const Peer& peer, const CAddress& address)
{
    return peer.m_wants_addr_v2 || address.IsAddrV1Compatible();
}

uint64_t HashOfService(const CService& service)
{
    return SipHasher{0, 0}
        .WriteWord(service.GetNetwork())
        .WriteWord(service.GetPort())
        .Write(service.StoredBytes())
        .Finalize();
}

} // namespace

void PeerManagerImpl::PushAddress(Peer& peer, const CAddress& address)
{
    FATAL_CHECK(peer.m_addr_known != nullptr);
    if (!address.IsValid() || !CanTakeAddress(peer, address) ||
        peer.m_addr_known->Contains(address.GetKey())) {
        return;
    }
    if (peer.m_addr_queue.size() < MAX_QUEUED_ADDRESSES) {
        peer.m_addr_queue.push_back(address);
    } else {
        peer.m_addr_queue[m_rng.UniformBelow(peer.m_addr_queue.size())] = address;
    }
}

void PeerManagerImpl::RelayAddress(NodeId originator, const CAddress& address, bool reachable)
{
    if (!reachable && address.IsInternal()) return;

    const uint64_t address_hash = HashOfService(address);
    const uint64_t period =
        (static_cast<uint64_t>(GetMockableTimeSeconds()) + address_hash) / RELAY_TARGETS_PERIOD_SECONDS;
    const SipHasher hasher = m_connman.GetDeterministicRandomizer(ADDRESS_RELAY_RANDOMIZER)
                                 .WriteWord(address_hash)
                                 .WriteWord(period);
    const size_t target_count = reachable || (hasher.Finalize() & 1) != 0 ? 2 : 1;

    // The peers with the largest keys, the best first.
    std::array<std::pair<uint64_t, PeerRef>, 2> targets;
    for (const PeerRef& peer : AllPeers()) {
        if (!peer->m_addr_relay || peer->m_id == originator || !CanTakeAddress(*peer, address)) continue;
        const uint64_t key = SipHasher{hasher}.WriteWord(static_cast<uint64_t>(peer->m_id)).Finalize();
        if (key > targets[0].first) {
            targets[1] = std::move(targets[0]);
            targets[0] = {key, peer};
        } else if (key > targets[1].first) {
            targets[1] = {key, peer};
        }
    }
    for (size_t i = 0; i < target_count && targets[i].second; ++i) PushAddress(*targets[i].second, address);
}
