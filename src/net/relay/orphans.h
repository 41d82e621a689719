#pragma once

#include "net/connections/connection_types.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "system/fast_random.h"
#include "util/uint256.h"

#include <chrono>
#include <cstddef>
#include <cstdint>
#include <map>
#include <set>
#include <vector>

struct OrphanInfo {
    TransactionRef tx;
    std::set<NodeId> announcers; // never empty
    std::chrono::seconds expiry; // since 1970
};

// Transactions that wait for their parents, by witness id.
//
// Knows who announced each of them and whose turn it is to have one looked at again. The owner serializes
// access.
class TxOrphanage
{
public:
    static constexpr std::chrono::seconds ORPHAN_EXPIRY{1200};
    static constexpr std::chrono::seconds ORPHAN_SWEEP_SLACK{300};

    // True for a new orphan. A known one gains the peer as an announcer; a heavy one is left out.
    bool AddTx(const TransactionRef& tx, NodeId peer);
    // False when there is no such orphan or the peer announced it before.
    bool AddAnnouncer(const uint256& wtxid, NodeId peer);
    // How many were erased: 0 or 1.
    int EraseTx(const uint256& wtxid);
    // Also erases the orphans that nobody else announced.
    void EraseForPeer(NodeId peer);
    // Erases what the block confirms or contradicts.
    void EraseForBlock(const CBlock& block);
    // Drops what has expired, then random orphans until no more than the maximum are left.
    void LimitOrphans(uint32_t max_orphans, FastRandomGenerator& rng);
    // Gives every orphan that spends an output of the transaction to one of its announcers to be looked at.
    void AddChildrenToWorkSet(const CTransaction& tx, FastRandomGenerator& rng);

    bool HasOrphan(const uint256& wtxid) const { return m_orphans_by_wtxid.contains(wtxid); }
    // Null when there is none.
    TransactionRef FindOrphan(const uint256& wtxid) const;
    bool HasOrphanFromPeer(const uint256& wtxid, NodeId peer) const;
    // The next orphan to look at again for the peer; null when there is none, also after HasPendingWork().
    TransactionRef TakeFromWorkSet(NodeId peer);
    bool HasPendingWork(NodeId peer) const;
    // The newest first.
    std::vector<TransactionRef> ChildrenAnnouncedBy(const CTransaction& parent, NodeId peer) const;
    std::vector<OrphanInfo> ListOrphans() const;

    size_t Size() const { return m_orphans_by_wtxid.size(); }
    // Sums of weights.
    uint32_t TotalOrphanUsage() const { return m_usage_total; }
    uint32_t UsageByPeer(NodeId peer) const;

private:
    struct OrphanEntry {
        OrphanInfo info;
        size_t list_position;
    };
    using OrphanMap = std::map<uint256, OrphanEntry>;
    struct ByWtxid {
        bool operator()(OrphanMap::iterator a, OrphanMap::iterator b) const { return a->first < b->first; }
    };
    using OrphanSet = std::set<OrphanMap::iterator, ByWtxid>;
    struct PeerOrphanState {
        std::set<uint256> m_work_set; // may name orphans that are gone
        uint32_t m_usage{0};
    };

    void EraseExpired(std::chrono::seconds now);
    void RemoveFromSpenders(OrphanMap::iterator it);
    void RemoveFromList(OrphanMap::iterator it);

    OrphanMap m_orphans_by_wtxid;
    std::vector<OrphanMap::iterator> m_orphan_list; // in no particular order, for random draws
    std::map<COutPoint, OrphanSet> m_spenders_of;
    std::map<NodeId, PeerOrphanState> m_peer_states;
    uint32_t m_usage_total{0};
    std::chrono::seconds m_next_expiry_sweep{0};
};
