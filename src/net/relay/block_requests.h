// The blocks that peers were asked for and have not sent yet.
#pragma once

#include "chain/block_index.h"
#include "net/connections/connection_types.h"
#include "net/relay/compact_blocks.h"
#include "util/uint256.h"

#include <chrono>
#include <cstddef>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

struct BlockRequest {
    const CBlockIndex* block;
    std::chrono::microseconds since;                         // 1970
    std::chrono::microseconds ask_again_at{0};               // when the peer did not have it; 0: never
    bool as_compact_block{false};                            // that is what was asked for
    std::unique_ptr<PartiallyDownloadedBlock> partial_block; // from a compact block
};

// Needs cs_main. Several peers may be asked for one block, each of them once.
class BlockRequests
{
public:
    // What one peer still has to send. Times are since 1970.
    struct Waiting {
        std::list<BlockRequest> requests; // at least one
        std::chrono::microseconds first_since{0};
        std::chrono::microseconds stalling_since{0}; // 0: does not hold up the others
    };

    // Gives the earlier request when the peer has been asked for the block already.
    BlockRequest& Add(NodeId peer_id, const CBlockIndex& block);
    // Nobody has to send the block any more.
    void Remove(const uint256& hash);
    // The peer has sent it, or will not.
    void Remove(const uint256& hash, NodeId from_peer);
    // The block has come. Other peers that were asked for it still send it, and get nothing else to do until
    // then: it counts for them, but is no longer found by its hash.
    void Settle(const uint256& hash);
    // The peer has announced the block, but does not serve it at the moment. Its time runs on.
    void NoteRefusal(const uint256& hash, NodeId peer_id);
    // What the peer is to be asked for again now, as whole blocks.
    std::vector<uint256> TakeRefused(NodeId peer_id, std::chrono::microseconds now);
    void ForgetPeer(NodeId peer_id);
    // The peer, which must have requests, holds up the others. False when it did so before.
    bool NoteStalling(NodeId peer_id, std::chrono::microseconds now);

    size_t Count() const;
    bool Contains(const uint256& hash) const;
    // Null when the peer has not been asked for the block.
    BlockRequest* Find(const uint256& hash, NodeId peer_id);
    // In the order in which they were asked.
    std::vector<NodeId> PeersAskedFor(const uint256& hash) const;
    std::optional<NodeId> FirstAskedFor(const uint256& hash) const;
    // When a peer was asked last; zero when none was.
    std::chrono::microseconds LastAskedFor(const uint256& hash) const;

    int PeerCount() const;
    size_t CountOf(NodeId peer_id) const;
    // Null when the peer owes us nothing.
    const Waiting* Of(NodeId peer_id) const;

private:
    using RequestIterator = std::list<BlockRequest>::iterator;

    void RemoveFromPeer(NodeId peer_id, RequestIterator request);

    std::map<NodeId, Waiting> m_by_peer;
    std::multimap<uint256, std::pair<NodeId, RequestIterator>> m_by_block; // the first asked comes first
};
