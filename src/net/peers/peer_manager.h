// Answers the messages of peers, follows their chains and tells them of ours.
#pragma once

#include "kernel/validation_signals.h"
#include "net/connections/connection_types.h"
#include "net/connections/message_processor.h"
#include "net/message_types.h"
#include "primitives/amount.h"
#include "util/uint256.h"

#include <atomic>
#include <chrono>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <vector>

class AddrMan;
class BanMan;
class CBlockIndex;
class CConnman;
class CScheduler;
class CTxMemPool;
class ChainstateManager;
class NodeWarnings;
struct OrphanInfo;

// What reports show of a peer, beside its connection.
struct CNodeStateStats {
    int32_t sync_height{-1};   // of the best block that the peer is known to have
    int32_t common_height{-1}; // of the last block that it shares with us
    int32_t starting_height{-1};
    std::chrono::microseconds ping_wait{0}; // since an unanswered ping
    std::vector<int32_t> heights_in_flight;
    bool relays_txs{false};
    CAmount fee_filter_received{0};
    uint64_t addrs_processed{0};
    uint64_t addrs_rate_limited{0};
    bool addr_relay_enabled{false};
    ServiceFlags their_services{NODE_NONE};
    int64_t presync_height{-1};
    std::chrono::seconds clock_offset{0};
};

struct PeerManagerInfo {
    std::chrono::seconds median_outbound_time_offset;
    bool ignores_incoming_txs;
};

// Any thread may call the operations declared here, none of them with a lock of the peer manager held.
class PeerManager : public CValidationInterface, public NetEventsInterface
{
public:
    struct Options {
        bool ignore_incoming_txs{false};
        bool reconcile_txs{false};
        uint32_t max_orphan_txs{100};
        uint32_t max_extra_txs{100}; // kept to rebuild compact blocks
        bool deterministic_rng{false};
        // Of one "headers" message; the byte limits hold for peers that know of them.
        uint32_t max_headers_result{2000};
        uint32_t max_headers_bytes{6'291'456};
        uint32_t headers_bytes_soft_limit{4'194'304}; // a message of this size counts as full
        std::chrono::milliseconds headers_turn{20};   // of reading them, before others are heard
    };

    // All references must outlive the peer manager; there may be no ban list.
    static std::unique_ptr<PeerManager> Create(CConnman& connman, AddrMan& addrman, BanMan* banman,
                                               ChainstateManager& chainman, CTxMemPool& mempool,
                                               NodeWarnings& warnings, const Options& options);
    virtual ~PeerManager() = default;

    virtual void StartScheduledTasks(CScheduler& scheduler) = 0;

    // Asks one peer for a block. None on success, else why not.
    virtual std::optional<std::string> FetchBlock(NodeId peer_id, const CBlockIndex& block) = 0;
    // Announces a transaction of the mempool to all who relay transactions.
    virtual void AnnounceTransaction(const uint256& txid, const uint256& wtxid) = 0;
    virtual void QueuePingsToAll() = 0;
    // Where the active chain stands, as peers are told.
    virtual void StoreBestBlock(int32_t height, std::chrono::seconds time) = 0;

    // False for a peer that is not there; some fields may have been filled then.
    virtual bool FillPeerStats(NodeId peer_id, CNodeStateStats& stats) const = 0;
    virtual std::vector<OrphanInfo> ListOrphans() = 0;
    virtual PeerManagerInfo ManagerInfo() const = 0;

    // What a peer that offers these services should offer to be worth an outbound connection.
    virtual ServiceFlags DesirableServiceFlags(ServiceFlags services) const = 0;

    virtual void CheckForStaleTipAndEvictPeers() = 0;
    // Under MessageProcessingMutex.
    virtual void ProcessMessage(CNode& node, CNetMessage& message, const std::atomic<bool>& interrupt) = 0;

    // For tests.
    virtual void SetLastBlockAnnouncement(NodeId peer_id, std::chrono::seconds time) = 0;
};
