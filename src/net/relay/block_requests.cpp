/*
 * Keeps each request in two places that must agree: a list per peer, which owns it, and an index
 * by block hash, which holds an iterator into that list. This works because iterators of a
 * std::list stay valid until their own element is erased. Add fills both and the removing methods
 * clear both, but Settle may leave a request in its peer's list alone. Methods that start from a
 * hash therefore miss settled requests, while those that start from a peer still see them.
 * Everything runs under cs_main.
 */
#include "net/relay/block_requests.h"

#include "kernel/cs_main.h"
#include "util/checks.h"
#include "util/steady_time.h"

#include <algorithm>

using std::chrono::microseconds;

namespace {

constexpr std::chrono::seconds REFUSAL_PAUSE{10};

} // namespace

BlockRequest& BlockRequests::Add(NodeId peer_id, const CBlockIndex& block)
{
    const uint256 hash = block.GetBlockHash();
    // The earlier request keeps its time, so asking again does not give the peer longer.
    if (BlockRequest* earlier = Find(hash, peer_id)) return *earlier;
    // This may create the peer's entry, which gets its first request below: no entry stays empty.
    Waiting& waiting = m_by_peer[peer_id];
    const microseconds now = SteadyNow();
    if (waiting.requests.empty()) waiting.first_since = now;
    BlockRequest& request = waiting.requests.emplace_back(&block, now);
    m_by_block.emplace(hash, std::pair{peer_id, std::prev(waiting.requests.end())});
    return request;
}

void BlockRequests::Remove(const uint256& hash)
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto [first, last] = m_by_block.equal_range(hash);
    for (auto entry = first; entry != last; ++entry)
        RemoveFromPeer(entry->second.first, entry->second.second);
    // These entries now hold iterators to erased requests, so they must go before anyone looks
    // them up.
    m_by_block.erase(first, last);
}

void BlockRequests::Remove(const uint256& hash, NodeId from_peer)
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto peer = m_by_peer.find(from_peer);
    if (peer == m_by_peer.end()) return;
    std::list<BlockRequest>& requests = peer->second.requests;
    // Searched in the peer's list and not by hash, so that a settled request is found too.
    const auto request = std::ranges::find(
        requests, hash, [](const BlockRequest& candidate) { return candidate.block->GetBlockHash(); });
    if (request == requests.end()) return;
    const auto [first, last] = m_by_block.equal_range(hash);
    // Compares requests, not peers: a peer asked again after Settle has two for this hash. The
    // older is found first, and the entry of the newer must stay.
    const auto entry = std::find_if(first, last, [&](const auto& e) { return e.second.second == request; });
    if (entry != last) m_by_block.erase(entry);
    RemoveFromPeer(from_peer, request);
}

void BlockRequests::Settle(const uint256& hash)
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto [first, last] = m_by_block.equal_range(hash);
    for (auto entry = first; entry != last; ++entry) {
        const auto [peer_id, request] = entry->second;
        const bool is_refused = request->ask_again_at != microseconds{0};
        // Other requests stay in their peer's list until that peer's answer or ForgetPeer removes
        // them.
        if (request->partial_block || is_refused) RemoveFromPeer(peer_id, request);
    }
    m_by_block.erase(first, last);
}

// The request must be in the peer's list, and its entry in m_by_block is left to the caller. With
// the last request the peer's Waiting goes too, so references to it end here.
void BlockRequests::RemoveFromPeer(NodeId peer_id, RequestIterator request)
{
    const auto peer = m_by_peer.find(peer_id);
    Waiting& waiting = peer->second;
    // The next one has been waiting for its turn until now.
    if (request == waiting.requests.begin()) {
        // If A and B were asked for at 10 s and A goes at 14 s, B is timed from 14 s. Had B gone
        // first, 10 s would stand.
        waiting.first_since = std::max(waiting.first_since, SteadyNow());
    }
    waiting.stalling_since = microseconds{0};
    waiting.requests.erase(request);
    if (waiting.requests.empty()) m_by_peer.erase(peer);
}

void BlockRequests::NoteRefusal(const uint256& hash, NodeId peer_id)
{
    if (BlockRequest* const request = Find(hash, peer_id)) {
        request->ask_again_at = SteadyNow() + REFUSAL_PAUSE;
    } else {
        Remove(hash, peer_id); // it has come from somebody else
    }
}

std::vector<uint256> BlockRequests::TakeRefused(NodeId peer_id, microseconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    std::vector<uint256> hashes;
    const auto peer = m_by_peer.find(peer_id);
    if (peer == m_by_peer.end()) return hashes;
    for (BlockRequest& request : peer->second.requests) {
        // With a pause of 10 s, a block refused at 100 s is passed over until 110 s.
        if (request.ask_again_at == microseconds{0} || now < request.ask_again_at) continue;
        // Zero again means not refused: the block is handed out once, and LastAskedFor counts this
        // request again.
        request.ask_again_at = microseconds{0};
        request.as_compact_block = false;
        hashes.push_back(request.block->GetBlockHash());
    }
    return hashes;
}

void BlockRequests::ForgetPeer(NodeId peer_id)
{
    FATAL_CHECK(cs_main.IsHeld());
    // The index is sorted by hash, so finding a peer's entries takes a pass through all of it.
    std::erase_if(m_by_block, [&](const auto& entry) { return entry.second.first == peer_id; });
    m_by_peer.erase(peer_id);
}

bool BlockRequests::NoteStalling(NodeId peer_id, microseconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Throws for a peer without requests, as such a peer has no entry.
    microseconds& stalling_since = m_by_peer.at(peer_id).stalling_since;
    // The first time stays, so that the stalling is measured from its beginning.
    if (stalling_since != microseconds{0}) return false;
    stalling_since = now;
    return true;
}

size_t BlockRequests::Count() const
{
    FATAL_CHECK(cs_main.IsHeld());
    // Counts requests, not blocks: one block asked of two peers makes two. Settled ones are left
    // out here, but not in CountOf.
    return m_by_block.size();
}

bool BlockRequests::Contains(const uint256& hash) const
{
    FATAL_CHECK(cs_main.IsHeld());
    return m_by_block.contains(hash);
}

BlockRequest* BlockRequests::Find(const uint256& hash, NodeId peer_id)
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto [first, last] = m_by_block.equal_range(hash);
    const auto found =
        std::find_if(first, last, [&](const auto& entry) { return entry.second.first == peer_id; });
    return found == last ? nullptr : &*found->second.second;
}

std::vector<NodeId> BlockRequests::PeersAskedFor(const uint256& hash) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto [first, last] = m_by_block.equal_range(hash);
    std::vector<NodeId> peers;
    // A multimap keeps equal keys in the order of their insertion, which is the order of asking.
    std::transform(first, last, std::back_inserter(peers),
                   [](const auto& entry) { return entry.second.first; });
    return peers;
}

std::optional<NodeId> BlockRequests::FirstAskedFor(const uint256& hash) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto first = m_by_block.lower_bound(hash);
    // For an unknown hash, lower_bound gives the entry of the next greater one, hence the
    // comparison.
    if (first == m_by_block.end() || first->first != hash) return std::nullopt;
    return first->second.first;
}

microseconds BlockRequests::LastAskedFor(const uint256& hash) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto [first, last] = m_by_block.equal_range(hash);
    // Stays zero also when every peer asked has refused.
    microseconds latest{0};
    for (auto entry = first; entry != last; ++entry) {
        const BlockRequest& request = *entry->second.second;
        // Nobody waits for a peer that has refused.
        if (request.ask_again_at == microseconds{0}) latest = std::max(latest, request.since);
    }
    return latest;
}

int BlockRequests::PeerCount() const
{
    FATAL_CHECK(cs_main.IsHeld());
    // Peers left with settled requests alone count as well.
    return static_cast<int>(m_by_peer.size());
}

size_t BlockRequests::CountOf(NodeId peer_id) const
{
    const Waiting* const waiting = Of(peer_id);
    return waiting ? waiting->requests.size() : 0;
}

const BlockRequests::Waiting* BlockRequests::Of(NodeId peer_id) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto found = m_by_peer.find(peer_id);
    return found == m_by_peer.end() ? nullptr : &found->second;
}
