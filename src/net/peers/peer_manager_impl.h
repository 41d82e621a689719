// The peer manager in full. Each group of operations has a source file of its own, named above it.
#pragma once

#include "chain/block_index.h"
#include "kernel/cs_main.h"
#include "net/connections/connection_types.h"
#include "net/connections/transport.h"
#include "net/message_types.h"
#include "net/network_address.h"
#include "net/peer_address.h"
#include "net/peers/peer_manager.h"
#include "net/peers/peer_records.h"
#include "net/relay/block_requests.h"
#include "net/relay/extra_transactions.h"
#include "net/relay/headers_presync.h"
#include "net/relay/lost_transactions.h"
#include "net/relay/presync_progress.h"
#include "net/relay/recent_block.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "primitives/transaction_id.h"
#include "serialize/streams.h"
#include "system/fast_random.h"
#include "util/arith_uint256.h"
#include "util/locks.h"
#include "util/uint256.h"

#include <array>
#include <atomic>
#include <chrono>
#include <cstddef>
#include <cstdint>
#include <deque>
#include <functional>
#include <list>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

class BlockFilterIndex;
class CBlockHeaderAndShortTxIDs;
class CBlockIndexChain;
class FeeFilterQuantizer;
class StoredBlock;
class TimeOffsets;
class TxDownloadManager;
class TxReconciliationTracker;
enum class BlockFilterType : uint8_t;
struct BlockTxnRequest;
struct BlockTxns;
struct ChainParams;
struct PackageMempoolAcceptResult;
struct PackageToValidate;

// Locks are taken in this order: cs_main, m_tx_download_lock, the mempool's, m_peer_mutex, those of a peer.
// Nobody is called with m_peer_mutex held.
class PeerManagerImpl final : public PeerManager
{
public:
    PeerManagerImpl(CConnman& connman, AddrMan& addrman, BanMan* banman, ChainstateManager& chainman,
                    CTxMemPool& mempool, NodeWarnings& warnings, const Options& options);
    ~PeerManagerImpl() override;

    // CValidationInterface [chain_reactions.cpp]
    void UpdatedBlockTip(const CBlockIndex* new_tip, const CBlockIndex* fork,
                         bool in_initial_download) override;
    void ActiveTipChange(const CBlockIndex& new_tip, bool in_initial_download) override;
    void TransactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason reason,
                                       uint64_t mempool_sequence) override;
    void BlockConnected(ChainstateRole role, const std::shared_ptr<const CBlock>& block,
                        const CBlockIndex* index) override;
    void BlockDisconnected(const std::shared_ptr<const CBlock>& block, const CBlockIndex* index) override;
    void BlockChecked(const CBlock& block, const BlockValidationState& state) override;
    void NewPoWValidBlock(const CBlockIndex* index, const std::shared_ptr<const CBlock>& block) override;

    // NetEventsInterface
    void InitializeNode(const CNode& node, ServiceFlags offered_services) override; // [peer_manager.cpp]
    void FinalizeNode(const CNode& node) override;                                  // [peer_manager.cpp]
    bool HasAllDesirableServiceFlags(ServiceFlags services) const override;         // [peer_manager.cpp]
    void MessageArrived(CNetMessage& message) override;                             // [block_messages.cpp]
    bool ProcessMessages(CNode& node, std::atomic<bool>& interrupt) override;       // [message_loop.cpp]
    bool SendMessages(CNode& node) override;                                        // [sending.cpp]

    // PeerManager
    void StartScheduledTasks(CScheduler& scheduler) override; // [peer_manager.cpp]
    std::optional<std::string> FetchBlock(NodeId peer_id,
                                          const CBlockIndex& block) override; // [block_downloads.cpp]
    void AnnounceTransaction(const uint256& txid,
                             const uint256& wtxid) override;                   // [transaction_messages.cpp]
    void QueuePingsToAll() override;                                           // [peer_manager.cpp]
    void StoreBestBlock(int32_t height, std::chrono::seconds time) override;   // [peer_manager.cpp]
    bool FillPeerStats(NodeId peer_id, CNodeStateStats& stats) const override; // [peer_manager.cpp]
    std::vector<OrphanInfo> ListOrphans() override;                            // [peer_manager.cpp]
    PeerManagerInfo ManagerInfo() const override;                              // [peer_manager.cpp]
    ServiceFlags DesirableServiceFlags(ServiceFlags services) const override;  // [peer_manager.cpp]
    void CheckForStaleTipAndEvictPeers() override;                             // [outbound_checks.cpp]
    void ProcessMessage(CNode& node, CNetMessage& message,
                        const std::atomic<bool>& interrupt) override;                  // [message_loop.cpp]
    void SetLastBlockAnnouncement(NodeId peer_id, std::chrono::seconds time) override; // [peer_manager.cpp]

private:
    // [peer_manager.cpp] Records. State() and what takes a CNodeState need cs_main.

    PeerRef GetPeerRef(NodeId peer_id) const;
    PeerRef TakePeer(NodeId peer_id);
    // All of this moment, by id; to be worked on without the lock.
    std::vector<PeerRef> AllPeers() const;
    // With the counters and requests that depend on it.
    void ForgetNodeState(NodeId peer_id) REQUIRES(cs_main);
    void CheckNothingIsLeft() REQUIRES(cs_main);
    CNodeState* State(NodeId peer_id);
    const CNodeState* State(NodeId peer_id) const;
    static TxRelayState* TxRelayOf(const Peer& peer);
    static TxRelayState* CreateTxRelay(Peer& peer);
    // False, and nothing started, for a connection that relays only blocks.
    bool StartAddressRelay(const CNode& node, Peer& peer);
    static bool ServesOnlyRecentBlocks(const Peer& peer);
    static bool ServesBlocks(const Peer& peer);
    static bool ServesWitnesses(const Peer& peer);
    // How to ask the peer for a full block.
    static uint32_t BlockRequestType(const Peer& peer);
    bool RejectsIncomingTxs(const CNode& node) const;
    int64_t ApproximateBestBlockDepth() const;

    // Marks the peer: the next sending pass disconnects it and discourages its address.
    void Misbehaving(Peer& peer, const std::string& message);
    // True when the peer that sent the block is to blame for the result.
    bool MaybePunishNodeForBlock(NodeId peer_id, const BlockValidationState& state, bool via_compact_block,
                                 const std::string& message = "");

    // [block_downloads.cpp] All need cs_main.

    // True when the active tip is younger than 20 block spacings.
    bool TipIsRecent() const;
    bool MayServeBlock(const CBlockIndex& block) const;
    static bool PeerKnowsBlock(const CNodeState& state, const CBlockIndex& block);
    bool InFlightFromOutbound(const uint256& hash) const;
    void ResolveAnnouncedBlock(NodeId peer_id);
    void NoteBlockAnnounced(NodeId peer_id, const uint256& hash);
    struct BlocksToFetch {
        std::vector<const CBlockIndex*> blocks;  // that nobody was asked for
        std::vector<const CBlockIndex*> awaited; // from other peers
        NodeId staller{-1};                      // the peer that keeps the window from moving
    };
    // Adds blocks of both kinds, each up to `count`.
    void FindNextBlocksToDownload(const Peer& peer, size_t count, BlocksToFetch& found);
    // The same below a snapshot.
    void TryDownloadingHistoricalBlocks(const Peer& peer, size_t count, BlocksToFetch& found,
                                        const CBlockIndex* from_tip, const CBlockIndex* target_block);
    void FindNextBlocks(const Peer& peer, CNodeState& state, const CBlockIndex* walk, size_t count,
                        int window_end, const CBlockIndexChain* active_chain, BlocksToFetch& found);
    // How long the block may be awaited from others before the helper is asked for it too.
    std::chrono::microseconds PatienceWith(const CBlockIndex& block, const Peer& helper,
                                           bool holds_window) const;
    // Whether most of the block is likely to be in the mempool. It must have been asked for.
    bool SuitsCompactRequest(const CNodeState& state, const CBlockIndex& block) const;
    void MaybeSetPeerAsAnnouncingHeaderAndIDs(NodeId peer_id);

    // [headers_messages.cpp]

    // The size is that of the headers in the message.
    void ProcessHeadersMessage(CNode& node, Peer& peer, std::vector<CBlockHeader>&& headers, uint64_t size,
                               bool via_compact_block);
    // On true the list has become what is ready to be validated.
    bool IsContinuationOfLowWorkHeadersSync(Peer& peer, CNode& node, std::vector<CBlockHeader>& headers,
                                            bool message_is_full) REQUIRES(peer.m_headers_sync_lock);
    // True when the headers were dealt with, or dropped.
    bool TryLowWorkHeadersSync(Peer& peer, CNode& node, const CBlockIndex& chain_start,
                               std::vector<CBlockHeader>& headers, bool message_is_full);
    bool CheckHeadersMessage(const CNode& node, Peer& peer, const std::vector<CBlockHeader>& headers,
                             uint64_t size);
    void EndHeadersPresync(Peer& peer) REQUIRES(peer.m_headers_sync_lock);
    void NotePresyncProgress(const Peer& peer) REQUIRES(peer.m_headers_sync_lock);
    // Whether the best header or the tip follows the block.
    bool IsOnBestChain(const CBlockIndex& block) const;
    void HandleUnconnectingHeaders(CNode& node, Peer& peer, const std::vector<CBlockHeader>& headers);
    void UpdatePeerStateForReceivedHeaders(CNode& node, const CBlockIndex& last_header,
                                           bool received_new_header, bool message_is_full);
    void HeadersDirectFetchBlocks(CNode& node, const Peer& peer, const CBlockIndex& last_header);
    // The blocks that lead to the header from our chain, the newest first; none when they are too many.
    std::vector<const CBlockIndex*> FindDirectFetchBlocks(const Peer& peer,
                                                          const CBlockIndex& last_header) const
        REQUIRES(cs_main);
    bool HeadersMessageIsFull(const CNode& node, size_t count, uint64_t size) const;
    // True when the message went out: there is one at a time.
    bool MaybeSendGetHeaders(CNode& node, const CBlockLocator& locator, Peer& peer);
    // Remembers headers that were refused because they lead through a failed block or lie in the future.
    void NoteRefusedHeaders(NodeId peer_id, std::span<const CBlockHeader> headers,
                            const BlockValidationState& state);
    // Once that block has been reconsidered, or their time has come. Needs cs_main.
    void AskForReconsideredHeaders(CNode& node, Peer& peer, CNodeState& state);
    arith_uint256 GetAntiDoSWorkThreshold() const;

    // [outbound_checks.cpp] All need cs_main.

    void EvictExtraBlockRelayPeer(std::chrono::seconds now) REQUIRES(cs_main);
    void EvictExtraFullOutboundPeer(std::chrono::seconds now) REQUIRES(cs_main);
    bool TipMayBeStale();
    void ConsiderEviction(CNode& node, Peer& peer, std::chrono::seconds now);

    // [filter_requests.cpp]

    bool PrepareBlockFilterRequest(CNode& node, const Peer& peer, BlockFilterType filter_type,
                                   uint32_t start_height, const uint256& stop_hash, uint32_t max_height_diff,
                                   const CBlockIndex*& stop_index, BlockFilterIndex*& filter_index);
    void ProcessGetCFilters(CNode& node, Peer& peer, DataStream& payload);
    // Of those that the peer has asked for.
    void SendNextFilter(CNode& node, Peer& peer);
    void ProcessGetCFHeaders(CNode& node, Peer& peer, DataStream& payload);
    void ProcessGetCFCheckPt(CNode& node, Peer& peer, DataStream& payload);

    // [message_loop.cpp]

    // Whether an orphan of the peer may have found its parents.
    bool HasOrphanWork(const Peer& peer);
    // True when an orphan was looked at.
    bool ProcessOrphanTx(Peer& peer);
    // Lets no exception out: the message is dropped then.
    void ProcessGuarded(CNode& node, CNetMessage& message, const std::atomic<bool>& interrupt);
    // Before the handshake is complete these are all that is understood. False for any other message.
    bool HandleNegotiation(CNode& node, Peer& peer, const std::string& type, DataStream& payload);
    void HandleRelayMessage(CNode& node, Peer& peer, CNetMessage& message,
                            const std::atomic<bool>& interrupt);

    // [handshake.cpp]

    void PushNodeVersion(CNode& node, const Peer& peer);
    struct VersionMessage;
    // Disconnects the node when it is not.
    bool IsUsefulPeer(CNode& node, const VersionMessage& message) const;
    void RecordVersion(CNode& node, Peer& peer, const VersionMessage& message);
    void OfferFeatures(CNode& node, Peer& peer, const VersionMessage& message);
    void ChooseDownloadPreference(const CNode& node, const Peer& peer);
    void LearnAddresses(CNode& node, Peer& peer);
    void CompareClocks(const CNode& node, Peer& peer, std::chrono::seconds their_time);
    std::string MappedAsLogSuffix(const CNode& node) const;
    static bool WantsTransactions(const Peer& peer);
    void HandleVersion(CNode& node, Peer& peer, DataStream& payload);
    void HandleVerack(CNode& node, Peer& peer);
    void HandleSendHeaders(Peer& peer);
    void HandleSendCompact(CNode& node, DataStream& payload);
    void HandleWtxidRelay(CNode& node, Peer& peer);
    void HandleSendAddrV2(CNode& node, Peer& peer);
    void HandleSendTxReconciliation(CNode& node, Peer& peer, DataStream& payload);

    // [block_messages.cpp]

    void HandleGetHeaders(CNode& node, Peer& peer, DataStream& payload);
    void HandleHeaders(CNode& node, Peer& peer, DataStream& payload);
    void HandleGetBlocks(CNode& node, Peer& peer, DataStream& payload);
    void HandleBlock(CNode& node, Peer& peer, CNetMessage& message);
    // The one way in for blocks from peers.
    void ProcessBlock(CNode& node, const std::shared_ptr<const CBlock>& block, bool force_processing,
                      bool min_pow_checked);
    // On the active chain, behind what the peer has; null when it has all. Needs cs_main.
    const CBlockIndex* FirstBlockAfter(const CBlockLocator& locator) const;
    // What the peer has asked for, or a part of it, to go on with in the next turn. Without cs_main.
    void SendHeaders(CNode& node, Peer& peer);
    // Whether old headers are being read for another stranger.
    bool AwaitsOldHeaders(const CNode& node) const;
    // Peers may know of a block before it is the tip, and then ask for it. Without cs_main.
    void ActivateRecentBlock();

    // [compact_block_messages.cpp]

    void HandleCompactBlock(CNode& node, Peer& peer, DataStream& payload);
    void HandleGetBlockTxn(CNode& node, Peer& peer, DataStream& payload);
    void HandleBlockTxn(CNode& node, Peer& peer, DataStream& payload);
    struct AnnouncedHeader;
    // None when the block is of no use.
    std::optional<AnnouncedHeader> AcceptCompactBlockHeader(CNode& node, Peer& peer,
                                                            const CBlockHeader& header);
    enum class CompactBlockUse {
        NONE,          // or the rest was asked for
        COMPLETE,      // the request for it can be finished
        HEADER_ONLY,   // the block is too far ahead
        RECONSTRUCTED, // without a request
    };
    // `block` is filled when it is reconstructed.
    CompactBlockUse UseCompactBlock(CNode& node, Peer& peer, const AnnouncedHeader& header,
                                    const CBlockHeaderAndShortTxIDs& compact_block, CBlock& block);
    // Needs cs_main. `is_chosen`: we asked this peer for the block, or nobody yet.
    CompactBlockUse DownloadCompactBlock(CNode& node, Peer& peer, const CBlockIndex& index,
                                         const CBlockHeaderAndShortTxIDs& compact_block, size_t peers_at_it,
                                         bool is_chosen);
    void RequestFullBlock(CNode& node, const Peer& peer, const uint256& hash);
    void ProcessCompactBlockTxns(CNode& node, Peer& peer, const BlockTxns& block_transactions);
    // Instead of its parts.
    static void QueueWholeBlock(Peer& peer, const uint256& hash);
    void SendBlockTransactions(CNode& node, Peer& peer, const BlockTxnRequest& request, size_t tx_count,
                               const std::function<TransactionRef(size_t)>& transaction_at);
    // To pick transactions out of it. Null when it cannot be read.
    std::shared_ptr<StoredBlock> OpenRecentBlock(const uint256& hash, const FlatFilePos& position);

    // [transaction_messages.cpp]

    void HandleTx(CNode& node, Peer& peer, DataStream& payload);
    void HandleNotFound(CNode& node, Peer& peer, DataStream& payload);
    // If the transaction is in the mempool.
    void RelayAgain(NodeId peer_id, const CTransaction& tx);
    void EvaluatePackage(const PackageToValidate& package) REQUIRES(cs_main, m_tx_download_lock);
    void ProcessValidTx(NodeId peer_id, const TransactionRef& tx, const std::list<TransactionRef>& replaced)
        REQUIRES(m_tx_download_lock);
    std::optional<PackageToValidate> ProcessInvalidTx(NodeId peer_id, const TransactionRef& tx,
                                                      const TxValidationState& state, bool first_time_failure)
        REQUIRES(m_tx_download_lock);
    void HandlePackageOutcome(const PackageToValidate& package, const PackageMempoolAcceptResult& result)
        REQUIRES(m_tx_download_lock);
    void MarkTxKnown(const Peer& peer, const uint256& id) const;
    void NoteLostTransaction(const CTransaction& tx);
    // In ten to fifteen minutes, and then again and again.
    void ScheduleInitialBroadcast(CScheduler& scheduler);
    // Announces what this node sent itself and no peer has fetched yet.
    void ReattemptInitialBroadcast(CScheduler& scheduler);

    // [address_messages.cpp]

    void HandleAddresses(CNode& node, Peer& peer, const std::string& message_type, DataStream& payload,
                         const std::atomic<bool>& interrupt);
    void HandleGetAddr(CNode& node, Peer& peer);
    // Corrects the address and notes that the peer knows it. False for one that is of no use to anybody.
    bool TakeAddress(Peer& peer, CAddress& address, std::chrono::seconds now) const;
    void RelayAddress(NodeId originator, const CAddress& address, bool reachable);
    void MaybeSendAddresses(CNode& node, Peer& peer, std::chrono::microseconds now);

    // [inventory_messages.cpp]

    void HandleInv(CNode& node, Peer& peer, DataStream& payload, const std::atomic<bool>& interrupt);
    // Some of those that wait in the peer's record.
    void NoteAnnouncedItems(CNode& node, Peer& peer, const std::atomic<bool>& interrupt);
    void HandleGetData(CNode& node, Peer& peer, DataStream& payload, const std::atomic<bool>& interrupt);
    void HandleMempool(CNode& node, Peer& peer);
    // Whether the block is wanted.
    bool NoteBlockItem(const Peer& peer, const CInv& item) REQUIRES(cs_main);
    void NoteTransactionItem(const Peer& peer, const CInv& item, std::chrono::microseconds now)
        REQUIRES(cs_main, m_tx_download_lock);
    void AskForHeadersOf(CNode& node, Peer& peer, const uint256& block_hash) REQUIRES(cs_main);

    // [ping_and_filters.cpp]

    void HandlePing(CNode& node, DataStream& payload);
    void HandlePong(CNode& node, Peer& peer, DataStream& payload, std::chrono::microseconds time_received);
    void HandleFilterLoad(CNode& node, Peer& peer, DataStream& payload);
    void HandleFilterAdd(CNode& node, Peer& peer, DataStream& payload);
    void HandleFilterClear(CNode& node, Peer& peer);
    void HandleFeeFilter(CNode& node, Peer& peer, DataStream& payload);
    void MaybeSendPing(CNode& node, Peer& peer, std::chrono::microseconds now);
    void MaybeSendFeeFilter(CNode& node, Peer& peer, std::chrono::microseconds now);

    // [sending.cpp]

    // True when the node was disconnected.
    bool MaybeDiscourageAndDisconnect(CNode& node, Peer& peer);
    void MaybeSendHeadersPreference(CNode& node, Peer& peer);
    // False when the node was disconnected.
    bool ExchangeBlocksAndTransactions(CNode& node, Peer& peer, std::chrono::microseconds now);

    // [data_serving.cpp]

    void ProcessGetDataQueue(CNode& node, Peer& peer, const std::atomic<bool>& interrupt)
        REQUIRES(peer.m_getdata_lock);
    void SendTransaction(CNode& node, const CTransaction& tx, const CInv& item);
    // Null when there is no such transaction for the peer.
    TransactionRef FindRelayTransaction(const TxRelayState& tx_relay, const GenTxid& id);
    // False when the block has to wait until others have taken theirs.
    bool ProcessGetBlockData(CNode& node, Peer& peer, const CInv& item);
    bool AwaitsActivation(const uint256& block_hash) const;
    struct ServableBlock;
    // None when the peer does not get the block; it may have been disconnected for asking.
    std::optional<ServableBlock> FindServableBlock(CNode& node, const Peer& peer, const CInv& item) const;
    // False when the block cannot be read.
    bool SendBlock(CNode& node, const Peer& peer, const CInv& item, const ServableBlock& found);
    void SendFilteredBlock(CNode& node, const Peer& peer, const CBlock& block);
    // Null unless it is the newest block or the one last read for a peer.
    std::shared_ptr<const CBlock> BlockAtHand(const uint256& hash);
    // Null when it cannot be read.
    std::shared_ptr<const CBlock> ReadBlockForPeer(const uint256& hash, const FlatFilePos& position);

    // [announcements.cpp] All need cs_main.

    void AnnounceBlocks(CNode& node, Peer& peer, CNodeState& state);
    // False when that is not possible, or not what the peer wants.
    bool AnnounceByHeaders(CNode& node, const Peer& peer, CNodeState& state,
                           const std::vector<uint256>& hashes);
    // Those that the peer lacks; none when their headers would not connect to what it has.
    std::optional<std::vector<const CBlockIndex*>>
    FindBlocksToAnnounce(const CNodeState& state, const std::vector<uint256>& hashes) const;
    // Both are false when a block cannot be read.
    bool SendCompactBlock(CNode& node, const CBlockIndex& block);
    bool SendHeaderAnnouncement(CNode& node, const std::vector<const CBlockIndex*>& blocks);
    // Null when the block cannot be read, or has no short form. Neither this nor the next one needs cs_main.
    const CSerializedNetMsg* CompactBlockMessageOf(const uint256& hash, const FlatFilePos& position,
                                                   const CNode& node);
    // Empty when it would be no short one.
    CSerializedNetMsg MakeCompactBlockMessage(const CBlock& block, const CNode& node) const;
    void AnnounceByInventory(Peer& peer, const CNodeState& state, const uint256& hash)
        REQUIRES(peer.m_block_inv_lock);
    void SendInventory(CNode& node, Peer& peer, std::chrono::microseconds now);
    bool IsTimeToTrickle(const CNode& node, TxRelayState& tx_relay, std::chrono::microseconds now);
    class InventorySender;
    // Both with the mempool locked.
    void AnnounceMempool(TxRelayState& tx_relay, bool by_wtxid, InventorySender& sender)
        REQUIRES(tx_relay.m_inventory_lock, tx_relay.m_filter_lock);
    void AnnounceTransactions(TxRelayState& tx_relay, bool by_wtxid, InventorySender& sender)
        REQUIRES(tx_relay.m_inventory_lock, tx_relay.m_filter_lock);

    // [download_requests.cpp]

    // More headers have come from a peer, and still others are to come.
    static void GiveTimeForHeaders(Peer& peer, uint64_t received_bytes);
    // All others need cs_main.
    void StartHeadersSync(CNode& node, Peer& peer, CNodeState& state, bool sync_from_peer,
                          std::chrono::microseconds now);
    // True when the node was disconnected.
    bool CheckDownloadTimeouts(CNode& node, Peer& peer, CNodeState& state, std::chrono::microseconds now);
    bool CheckHeadersTimeout(CNode& node, Peer& peer, CNodeState& state, std::chrono::microseconds now);
    // Adds to the items, which go out with those for transactions.
    void RequestBlocks(const Peer& peer, bool sync_from_peer, std::chrono::microseconds now,
                       std::vector<CInv>& items);
    // Has a peer that has nothing to do fetch what others keep us waiting for.
    void HelpOut(const Peer& peer, BlocksToFetch& found, std::chrono::microseconds now);
    void RequestTransactions(CNode& node, const Peer& peer, std::chrono::microseconds now,
                             std::vector<CInv>& items);

    // ---- Data ----

    const Options m_options;
    FastRandomGenerator m_rng; // only for the thread that processes messages
    const std::unique_ptr<FeeFilterQuantizer> m_fee_rounder;

    const ChainParams& m_chain_params;
    CConnman& m_connman;
    AddrMan& m_addrman;
    BanMan* const m_banman; // may be null
    ChainstateManager& m_chainman;
    CTxMemPool& m_mempool;

    Mutex m_tx_download_lock;
    const std::unique_ptr<TxDownloadManager> m_tx_download PT_GUARDED_BY(m_tx_download_lock);
    const std::unique_ptr<TxReconciliationTracker> m_tx_reconciliation; // null unless the options ask for it
    const std::unique_ptr<TimeOffsets> m_outbound_time_offsets;

    std::atomic<int32_t> m_best_height{-1};
    std::atomic<std::chrono::seconds> m_best_block_time{std::chrono::seconds{0}};
    std::atomic<std::chrono::seconds> m_last_tip_update{std::chrono::seconds{0}};

    ProofMemory m_proof_memory; // outlives the peers

    mutable Mutex m_peer_mutex;
    std::map<NodeId, PeerRef> m_peer_map GUARDED_BY(m_peer_mutex);

    std::map<NodeId, CNodeState> m_node_states GUARDED_BY(cs_main);
    BlockRequests m_block_requests GUARDED_BY(cs_main);
    // Who sent a block that is being validated, and whether that peer may be punished for it.
    std::map<uint256, std::pair<NodeId, bool>> m_block_sources GUARDED_BY(cs_main);
    // Who announce by compact blocks to us, the oldest choice first.
    std::list<NodeId> m_hb_compact_block_peers GUARDED_BY(cs_main);
    int m_headers_sync_peers GUARDED_BY(cs_main){0};
    int m_num_preferred_download_peers GUARDED_BY(cs_main){0};
    int m_outbound_peers_with_protect_from_disconnect GUARDED_BY(cs_main){0};
    int m_highest_fast_announce GUARDED_BY(cs_main){0};
    uint256 m_last_inv_headers_sync_hash GUARDED_BY(cs_main);
    std::chrono::seconds m_next_stale_tip_check GUARDED_BY(cs_main){0};
    bool m_initial_sync_finished GUARDED_BY(cs_main){false};

    std::atomic<int> m_wtxid_relay_peers{0};
    std::atomic<std::chrono::seconds> m_stalling_timeout{std::chrono::seconds{2}};

    RecentBlock m_recent_block;
    ExtraTransactions m_extra_transactions{m_options.max_extra_txs};
    LostTransactions m_lost_transactions;
    HeadersPresyncProgress m_presync_progress;

    // These five only for the thread that processes messages. The last stranger for whom old headers were
    // read:
    NodeId m_old_headers_reader{-1};
    // When peers that connected to us hear of transactions:
    std::array<std::chrono::microseconds, NET_MAX> m_next_inbound_inventory_times{};
    // Made once for all peers of a network, the oldest first:
    std::deque<std::pair<std::pair<uint256, Network>, CSerializedNetMsg>> m_compact_block_messages;
    // Peers ask for the same block, and for parts of it, one after the other.
    std::pair<uint256, std::shared_ptr<const CBlock>> m_last_read_block;
    // Each is read as a whole once, however often peers ask for parts of them in turn. A new block closes
    // them: the space of a pruned file is taken until then.
    std::deque<std::pair<uint256, std::shared_ptr<StoredBlock>>> m_open_blocks;

    // Shared by all blocks that are read ahead, and so counts them.
    const std::shared_ptr<const int> m_read_ahead_mark{std::make_shared<int>()};
};
