#pragma once

#include "consensus/validation_state.h"
#include "net/connections/connection_types.h"
#include "net/relay/orphans.h"
#include "policy/packages.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "primitives/transaction_id.h"
#include "system/fast_random.h"
#include "util/uint256.h"

#include <array>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

class CTxMemPool;
class TxDownloadManagerImpl;

struct TxDownloadOptions {
    const CTxMemPool& m_mempool;
    FastRandomGenerator& m_rng;
    uint32_t m_max_orphan_txs;
    bool m_deterministic_txrequest{false};
};

struct TxDownloadConnectionInfo {
    bool m_preferred;         // asked before others
    bool m_relay_permissions; // may announce and answer as much and as slowly as it likes
    bool m_wtxid_relay;       // announces by witness id
};

// A parent that pays too little and a child that may pay for both.
struct PackageToValidate {
    PackageToValidate(TransactionRef parent, TransactionRef child, NodeId parent_sender, NodeId child_sender);

    Package m_txns; // the parent first
    std::array<NodeId, 2> m_senders;

    std::string ToString() const;
};

struct RejectedTxOutcome {
    bool m_add_extra_compact_tx{false};           // a compact block may want it
    std::vector<uint256> m_unique_parents{};      // txids of missing parents, which the sender must know
    std::optional<PackageToValidate> m_package{}; // to be validated next
};

// Decides which announced transactions are fetched, from whom and when, and remembers what needs no second
// look: transactions that are known, were refused lately, or wait for their parents.
//
// The owner serializes access.
class TxDownloadManager
{
public:
    explicit TxDownloadManager(const TxDownloadOptions& options);
    ~TxDownloadManager();

    // Events of the chain. The first is for tips outside initial block download.

    void ActiveTipChange();
    void BlockConnected(const CBlock& block);
    void BlockDisconnected();

    // Peers. Only what connected peers announce is fetched.

    void ConnectedPeer(NodeId peer, const TxDownloadConnectionInfo& info);
    void DisconnectedPeer(NodeId peer);

    // True when the transaction is known already, if only as an orphan.
    bool AddTxAnnouncement(NodeId peer, const GenTxid& gtxid, std::chrono::microseconds now);
    std::vector<GenTxid> GetRequestsToSend(NodeId peer, std::chrono::microseconds now);
    // Whether the peer goes on announcing transactions, and never answers when it is asked for them.
    bool SendsNothing(NodeId peer) const;
    void ReceivedNotFound(NodeId peer, std::span<const uint256> hashes);
    // Whether to validate the transaction, or else perhaps a package.
    std::pair<bool, std::optional<PackageToValidate>> ReceivedTx(NodeId peer, const TransactionRef& tx);

    // Verdicts of the mempool. `first_time` is false for orphans that were looked at again.

    void MempoolAcceptedTx(const TransactionRef& tx);
    RejectedTxOutcome MempoolRejectedTx(const TransactionRef& tx, const TxValidationState& state, NodeId peer,
                                        bool first_time);
    void MempoolRejectedPackage(const Package& package);

    // Orphans whose parents may have come; null when there is none, also where work seemed to be pending.

    bool HasPendingWork(NodeId peer) const;
    TransactionRef TakeFromWorkSet(NodeId peer);
    std::vector<OrphanInfo> ListOrphans() const;

    // End the process when something of the peers that left is still here.

    void CheckIsEmpty() const;
    void CheckIsEmptyForPeer(NodeId nodeid) const;

private:
    const std::unique_ptr<TxDownloadManagerImpl> m_impl;
};
