#pragma once

#include "net/connections/connection_types.h"
#include "primitives/transaction_id.h"
#include "util/uint256.h"

#include <chrono>
#include <cstddef>
#include <memory>
#include <utility>
#include <vector>

// Decides which peer is asked for a transaction that peers have announced.
//
// At most one peer is asked at a time: preferred peers first, and among equals in an order that no peer can
// foresee. When it doesn't answer in time, the next one has its turn. The tracker sends nothing and has no
// clock: all times are the caller's, who also serializes access.
class TxRequestTracker
{
public:
    // A deterministic tracker makes the same choices in every run.
    explicit TxRequestTracker(bool deterministic = false);
    ~TxRequestTracker();

    // The transaction may be asked for from the request time on. Announcements of a hash that the peer has
    // announced before change nothing.
    void RecordAnnouncement(NodeId peer, const GenTxid& gtxid, bool preferred,
                            std::chrono::microseconds request_time);
    // What to request from the peer now, in the order of announcement. The list, if there is one, is
    // replaced by the requests to any peer that went unanswered too long.
    std::vector<GenTxid> SelectRequestable(NodeId peer, std::chrono::microseconds now,
                                           std::vector<std::pair<NodeId, GenTxid>>* expired = nullptr);
    void MarkRequested(NodeId peer, const uint256& hash, std::chrono::microseconds expiry);
    // The peer sent the transaction or said that it has none.
    void MarkResponded(NodeId peer, const uint256& hash);
    // The transaction is no longer wanted from anyone.
    void ForgetHash(const uint256& hash);
    void DisconnectedPeer(NodeId peer);

    // Appends the peers that may still send the transaction.
    void ListCandidatePeers(const uint256& hash, std::vector<NodeId>& peers) const;
    // Announcements of the peer: all, those asked for, and those that may still be asked for.
    size_t Count(NodeId peer) const;
    size_t CountRequested(NodeId peer) const;
    size_t CountPending(NodeId peer) const;
    // Of all peers.
    size_t Size() const;

    // Both end the process when the tracker contradicts itself; the second, right after SelectRequestable()
    // for that time.
    void SanityCheck() const;
    void CheckTimeConsistency(std::chrono::microseconds now) const;

private:
    class Impl;
    const std::unique_ptr<Impl> m_impl;
};
