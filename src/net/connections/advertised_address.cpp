#include "net/connections/advertised_address.h"

#include "logging/logger.h"
#include "net/connections/peer_connection.h"
#include "net/local_addresses.h"
#include "net/reachable_networks.h"
#include "system/fast_random.h"

#include <utility>

namespace {

// Addresses of privacy networks are told only there, and nothing else is: it would tie the two together.
bool MayAdvertise(const CNetAddr& address, const CNode& peer)
{
    if (address.GetNetwork() == peer.ConnectedThroughNetwork()) return true;
    return !address.IsOnion() && !address.IsI2P() && !peer.UsesPrivacyNetwork();
}

bool IsSeenAddressUsable(const CNode& peer, const CService& seen)
{
    // A port of the user's own could tell who he is.
    return g_discover_enabled && !peer.UsesPrivacyNetwork() && peer.m_addr.IsRoutable() &&
           seen.IsRoutable() && g_reachable_networks.Contains(seen);
}

} // namespace

CService GetLocalAddress(const CNode& peer)
{
    std::optional<CService> best;
    std::pair<int, int> best_rank{-1, -1};
    if (g_listen_enabled) {
        for (const auto& [address, info] : CopyLocalAddresses()) {
            if (!MayAdvertise(address, peer)) continue;
            const std::pair rank{address.ReachabilityScoreFrom(peer.m_addr), info.score};
            if (rank > best_rank) {
                best_rank = rank;
                best = CService{address, info.port};
            }
        }
    }
    return best.value_or(CService{CNetAddr{}, g_listen_port});
}

std::optional<CService> GetLocalAddrForPeer(const CNode& peer)
{
    CService address{GetLocalAddress(peer)};
    const CService seen{peer.GetAddrLocal()};
    if (IsSeenAddressUsable(peer, seen)) {
        // The surer we are of our own address, the less a peer's word counts.
        const auto addresses = CopyLocalAddresses();
        const auto entry = addresses.find(address);
        const bool is_sure = entry != addresses.end() && entry->second.score > LOCAL_MANUAL;
        if (!address.IsRoutable() || FastRandomGenerator{}.RandBits(is_sure ? 3 : 1) == 0) {
            address = peer.IsInbound() ? seen : CService{seen, address.GetPort()};
        }
    }
    if (!address.IsRoutable()) return std::nullopt;
    LOG_DEBUG(LogCategory::NET, "Advertising address %s to peer=%d\n", address.ToAddrPortString(), peer.m_id);
    return address;
}
