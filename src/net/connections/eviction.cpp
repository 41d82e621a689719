/*
 * Narrows a list of peers down to the one to disconnect. Each step sorts what is left so that the
 * peers worth keeping stand last, then erases some of that tail: to be erased here means to be
 * protected. Later steps therefore see only what earlier ones left, and their order matters. The
 * final steps protect up to half of the remainder by network and uptime, and the choice of a
 * network group relies on the order by uptime that they leave behind.
 */
#include "net/connections/eviction.h"

#include "util/checks.h"

#include <algorithm>
#include <array>
#include <cstddef>
#include <map>
#include <tuple>
#include <utility>

namespace {

using Candidate = NodeEvictionCandidate;
using Candidates = std::vector<NodeEvictionCandidate>;

// In each of these orders, the peers to protect come last.

bool ByNetGroup(const Candidate& a, const Candidate& b) { return a.m_keyed_net_group < b.m_keyed_net_group; }
bool ByPing(const Candidate& a, const Candidate& b) { return a.m_min_ping > b.m_min_ping; }
// A greater m_connected_time means a later connection: of peers connected at 100 and 900, the one
// from 100 comes last and is protected first.
bool ByUptime(const Candidate& a, const Candidate& b) { return a.m_connected_time > b.m_connected_time; }

bool ByTransaction(const Candidate& a, const Candidate& b)
{
    // Tuples compare field by field, so the later fields only break ties. The bloom filter flag is
    // negated to put peers without a filter last, and the time to put the longest connected last.
    const auto rank = [](const Candidate& peer) {
        return std::tuple{peer.m_last_tx_time, peer.m_relays_txs, !peer.m_bloom_filter_loaded,
                          -peer.m_connected_time};
    };
    return rank(a) < rank(b);
}

bool ByBlock(const Candidate& a, const Candidate& b)
{
    const auto rank = [](const Candidate& peer) {
        return std::tuple{peer.m_last_block_time, peer.m_has_wanted_services, -peer.m_connected_time};
    };
    return rank(a) < rank(b);
}

bool ByBlockRelayOnly(const Candidate& a, const Candidate& b)
{
    // Peers that relay no transactions come last, whatever their block times.
    if (a.m_relays_txs != b.m_relays_txs) return a.m_relays_txs;
    return ByBlock(a, b);
}

// The template names this type as its default because a default argument gives the compiler
// nothing to deduce from.
bool IsAny(const Candidate&) { return true; }

// Removes those of the last `count` that meet the condition.
template <typename Order, typename Condition = decltype(IsAny)>
void ProtectLastCandidates(Candidates& candidates, Order order, size_t count, Condition condition = IsAny)
{
    // Sorts the whole list even if `count` is 0, so the order of the remaining peers can be relied
    // on afterwards.
    std::sort(candidates.begin(), candidates.end(), order);
    // Without the minimum, a `count` above the size would reach before the beginning.
    const auto first = candidates.end() - std::min(count, candidates.size());
    // Members of the tail that fail the condition stay candidates, so fewer than `count` may go.
    // Those that stay keep their order.
    candidates.erase(std::remove_if(first, candidates.end(), condition), candidates.end());
}

// A kind of peers that is rare enough to be protected as such.
struct RareNetwork {
    bool is_local;
    Network network;
    size_t count{0};

    bool Matches(const Candidate& peer) const
    {
        // For the local entry the network is not looked at, so one peer can match two entries,
        // such as local and onion.
        return is_local ? peer.m_is_local : peer.m_network == network;
    }
};

// Protects up to `limit` peers of rare networks, those with the fewest peers first; tells how many.
size_t ProtectByNetwork(Candidates& candidates, size_t limit)
{
    std::array<RareNetwork, 4> networks{
        {{false, NET_CJDNS}, {false, NET_I2P}, {true, NET_MAX}, {false, NET_ONION}}};
    for (RareNetwork& network : networks) {
        network.count = std::ranges::count_if(
            candidates, [&](const Candidate& candidate) { return network.Matches(candidate); });
    }
    // With equal counts the order of the array decides.
    std::ranges::stable_sort(networks, {}, &RareNetwork::count);

    size_t protected_count = 0;
    while (protected_count < limit) {
        const size_t present = static_cast<size_t>(
            std::ranges::count_if(networks, [](const RareNetwork& network) { return network.count > 0; }));
        if (present == 0) break;
        // With limit 10 and counts 1, 3 and 20, the first quota is 10 / 3 = 3, which protects 1 +
        // 3 + 3 = 7; the second round gives the remaining 3 to the last network. If 2 places are
        // left for 3 networks, the division yields 0, the quota becomes 1, and the check of the
        // limit below ends the round after two.
        const size_t quota = std::max<size_t>(1, (limit - protected_count) / present);
        bool protected_any = false;
        for (RareNetwork& network : networks) {
            if (network.count == 0) continue;
            const auto matches = [&](const Candidate& candidate) { return network.Matches(candidate); };
            const auto by_network_and_uptime = [&](const Candidate& a, const Candidate& b) {
                return matches(a) != matches(b) ? matches(b) : ByUptime(a, b);
            };
            const size_t before = candidates.size();
            // The condition is needed because the tail also holds other peers when fewer than
            // `quota` match.
            ProtectLastCandidates(candidates, by_network_and_uptime, quota, matches);
            const size_t removed = before - candidates.size();
            if (removed == 0) continue;
            protected_any = true;
            protected_count += removed;
            if (protected_count >= limit) break;
            network.count -= removed;
        }
        // A peer that matched two entries may have been erased under the other one, so a count can
        // promise peers that are gone. This ends the loop then.
        if (!protected_any) break;
    }
    return protected_count;
}

} // namespace

void ProtectEvictionCandidatesByRatio(Candidates& candidates)
{
    // Both shares refer to this size. Of 40 candidates, at most 10 go by network; if 6 do, uptime
    // protects 20 - 6 = 14.
    const size_t initial_size = candidates.size();
    const size_t num_protected = ProtectByNetwork(candidates, initial_size / 4);
    FATAL_CHECK(num_protected == initial_size - candidates.size());
    ProtectLastCandidates(candidates, ByUptime, initial_size / 2 - num_protected);
}

std::optional<NodeId> SelectNodeToEvict(Candidates&& candidates)
{
    // These two filters come first so that such peers can neither be chosen nor use up a place
    // among the protected.
    std::erase_if(candidates, [](const Candidate& peer) { return peer.m_noban; });
    std::erase_if(candidates,
                  [](const Candidate& peer) { return peer.m_conn_type != ConnectionType::INBOUND; });

    ProtectLastCandidates(candidates, ByNetGroup, 4);
    ProtectLastCandidates(candidates, ByPing, 8);
    ProtectLastCandidates(candidates, ByTransaction, 4);
    ProtectLastCandidates(candidates, ByBlockRelayOnly, 8, [](const Candidate& peer) {
        return !peer.m_relays_txs && peer.m_has_wanted_services;
    });
    ProtectLastCandidates(candidates, ByBlock, 4);
    ProtectEvictionCandidatesByRatio(candidates);
    if (candidates.empty()) return std::nullopt;

    // Comes after the protections, so a preferred peer that earned one stays connected. Without
    // the test, a list with no preferred peers would be emptied.
    if (std::ranges::any_of(candidates, &Candidate::m_prefer_evict)) {
        std::erase_if(candidates, [](const Candidate& peer) { return !peer.m_prefer_evict; });
    }

    // The order by uptime makes the youngest member of each group its first.
    struct Group {
        size_t size{0};
        std::chrono::seconds youngest_time{0};
        NodeId youngest{0};
    };
    std::map<uint64_t, Group> groups;
    Group best;
    for (const Candidate& candidate : candidates) {
        Group& group = groups[candidate.m_keyed_net_group];
        if (group.size++ == 0) {
            group.youngest_time = candidate.m_connected_time;
            group.youngest = candidate.m_node_id;
        }
        // Sizes grow as the loop runs, and each group is compared again with every member. With
        // times 900 and 500 in group A, 800 and 700 in B, B leads at size 2 until 500 brings A
        // level; A then wins by its youngest time, 900, and that peer is returned.
        if (std::pair{group.size, group.youngest_time} > std::pair{best.size, best.youngest_time}) {
            best = group;
        }
    }
    return best.youngest;
}
