#pragma once

#include "filters/rolling_bloom_filter.h"
#include "net/relay/transaction_downloads.h"
#include "net/relay/transaction_requests.h"

#include <map>
#include <optional>

// The ids seen last. Takes no memory until it is used.
class RecentIds
{
public:
    explicit RecentIds(uint32_t count) : m_count{count} {}

    void Insert(const uint256& id);
    bool Contains(const uint256& id) const { return m_filter && m_filter->Contains(id); }
    void Clear();

private:
    const uint32_t m_count;
    std::optional<RollingBloomFilter> m_filter;
};

// The operations of the same name stand in TxDownloadManager.
class TxDownloadManagerImpl
{
public:
    explicit TxDownloadManagerImpl(const TxDownloadOptions& options)
        : m_opts{options}, m_txrequest{options.m_deterministic_txrequest}
    {
    }

    void ActiveTipChange();
    void BlockConnected(const CBlock& block);
    void BlockDisconnected() { m_recent_confirmed_transactions.Clear(); }

    void ConnectedPeer(NodeId peer, const TxDownloadConnectionInfo& info);
    void DisconnectedPeer(NodeId peer);

    bool AddTxAnnouncement(NodeId peer, const GenTxid& gtxid, std::chrono::microseconds now);
    std::vector<GenTxid> GetRequestsToSend(NodeId peer, std::chrono::microseconds now);
    bool SendsNothing(NodeId peer) const;
    void ReceivedNotFound(NodeId peer, std::span<const uint256> hashes);
    std::pair<bool, std::optional<PackageToValidate>> ReceivedTx(NodeId peer, const TransactionRef& tx);

    void MempoolAcceptedTx(const TransactionRef& tx);
    RejectedTxOutcome MempoolRejectedTx(const TransactionRef& tx, const TxValidationState& state, NodeId peer,
                                        bool first_time);
    void MempoolRejectedPackage(const Package& package);

    void CheckIsEmpty() const;
    void CheckIsEmptyForPeer(NodeId nodeid) const;

    // Whether the transaction needs no download. Those that a package could save are known only on request.
    // Orphans are found by witness id alone.
    bool AlreadyHaveTx(const GenTxid& gtxid, bool include_reconsiderable) const;

    TxOrphanage m_orphanage;

private:
    struct PeerInfo : TxDownloadConnectionInfo {
        // Left a request without an answer, and sent nothing that it was asked for since. A hundred such
        // peers could hold a payment back for as long as we wait, one after the other.
        bool m_is_late{false};
        // In how many different minutes it was asked since it last answered, and the last of them.
        int m_fruitless_minutes{0};
        std::chrono::microseconds m_last_fruitless{0};
    };

    void OfferOrphanResolution(const CTransaction& orphan, NodeId peer, std::chrono::microseconds now);
    // Treats the peer as if it had announced the orphan's parents. False when it isn't fit for that.
    bool MaybeAddOrphanResolutionCandidate(std::span<const uint256> parents, const uint256& orphan_wtxid,
                                           NodeId peer, std::chrono::microseconds now);
    std::chrono::microseconds RequestDelay(NodeId peer, const PeerInfo& info, bool by_txid) const;
    void ForgetTx(const CTransaction& tx);
    std::vector<uint256> MissingParents(std::vector<uint256> parents) const;

    std::optional<PackageToValidate> FindChildPackage(const TransactionRef& parent, NodeId peer) const;
    void RememberRejection(const CTransaction& tx, TxValidationResult reason);
    RejectedTxOutcome HandleMissingInputs(const TransactionRef& tx, NodeId peer);
    bool HasRejectedParents(std::span<const uint256> parents) const;
    void StoreOrphan(const TransactionRef& tx, std::span<const uint256> missing_parents, NodeId peer);

    const TxDownloadOptions m_opts;
    TxRequestTracker m_txrequest;
    RecentIds m_recent_rejects{120'000};
    // Witness ids of transactions, and hashes of packages, that a child's fee could still save.
    RecentIds m_recent_rejects_reconsiderable{120'000};
    RecentIds m_recent_confirmed_transactions{48'000};
    std::map<NodeId, PeerInfo> m_peer_info;
    uint32_t m_num_wtxid_peers{0};
};
