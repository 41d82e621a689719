/*
 * Keeps two records of each peer: a CNodeState in m_node_states, under cs_main, and a shared Peer
 * in m_peer_map, under m_peer_mutex. InitializeNode() adds both; FinalizeNode() removes both and
 * takes the peer's share out of the counters, which must be zero once the last state is gone. In
 * between, State() and GetPeerRef() look a peer up by id and give null for an unknown one. The
 * other functions build on these records: they judge services and bad blocks, mark misbehaving
 * peers and collect figures for reports.
 */
#include "net/peers/peer_manager.h"

#include "kernel/chain_params.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/addrman/addrman.h"
#include "net/connections/peer_connection.h"
#include "net/peers/message_payloads.h"
#include "net/peers/peer_manager_impl.h"
#include "net/relay/clock_offsets.h"
#include "net/relay/headers_presync.h"
#include "net/relay/orphans.h"
#include "net/relay/reconciliation.h"
#include "net/relay/transaction_downloads.h"
#include "policy/fee_filter_quantizer.h"
#include "system/scheduler.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

namespace {

using namespace std::chrono_literals;

constexpr CAmount FEE_FILTER_BASE_RATE = 1'000;
constexpr std::chrono::seconds OUTBOUND_CHECK_INTERVAL{45};
// A peer that keeps recent blocks only is as good as any while we need no older ones.
constexpr int64_t LIMITED_PEERS_DEPTH = 144;

} // namespace

std::unique_ptr<PeerManager> PeerManager::Create(CConnman& connman, AddrMan& addrman, BanMan* banman,
                                                 ChainstateManager& chainman, CTxMemPool& mempool,
                                                 NodeWarnings& warnings, const Options& options)
{
    return std::make_unique<PeerManagerImpl>(connman, addrman, banman, chainman, mempool, warnings, options);
}

// Members are initialised in the order in which the class declares them, whatever the order here.
// m_rng has to stay declared ahead of m_fee_rounder and m_tx_download, which are both handed it
// while they are built.
PeerManagerImpl::PeerManagerImpl(CConnman& connman, AddrMan& addrman, BanMan* banman,
                                 ChainstateManager& chainman, CTxMemPool& mempool, NodeWarnings& warnings,
                                 const Options& options)
    : m_options{options}, m_rng{options.deterministic_rng},
      m_fee_rounder{std::make_unique<FeeFilterQuantizer>(FEE_FILTER_BASE_RATE, m_rng)},
      m_chain_params{chainman.GetParams()}, m_connman{connman}, m_addrman{addrman}, m_banman{banman},
      m_chainman{chainman}, m_mempool{mempool}, m_tx_download{std::make_unique<TxDownloadManager>(
                                                    TxDownloadOptions{mempool, m_rng, options.max_orphan_txs,
                                                                      options.deterministic_rng})},
      m_tx_reconciliation{options.reconcile_txs
                              ? std::make_unique<TxReconciliationTracker>(RECONCILIATION_VERSION)
                              : nullptr},
      m_outbound_time_offsets{std::make_unique<TimeOffsets>(warnings)}
{
}

// Defined here because the class holds unique_ptrs to types that its header merely declares;
// destroying them needs the full types, which this file includes.
PeerManagerImpl::~PeerManagerImpl() = default;

void PeerManagerImpl::StartScheduledTasks(CScheduler& scheduler)
{
    // The task holds a bare `this`, so the scheduler must no longer run it once the peer manager
    // is destroyed.
    scheduler.scheduleEvery([this] { CheckForStaleTipAndEvictPeers(); }, OUTBOUND_CHECK_INTERVAL);
    ScheduleInitialBroadcast(scheduler);
}

// ---- The life of a peer ----

void PeerManagerImpl::InitializeNode(const CNode& node, ServiceFlags offered_services)
{
    {
        const UniqueLock lock{cs_main};
        m_node_states.try_emplace(node.m_id);
    }
    {
        const UniqueLock lock{m_tx_download_lock};
        m_tx_download->CheckIsEmptyForPeer(node.m_id);
    }
    // Changes the local copy, so the extra service is offered to this peer alone.
    if (node.HasPermission(NetPermissionFlags::BloomFilter)) offered_services |= NODE_BLOOM;
    const UniqueLock lock{m_peer_mutex};
    // The Peer comes last here and goes first in FinalizeNode(), where cs_main is held until the
    // state is gone too. So whoever holds cs_main and finds a Peer also finds its CNodeState.
    m_peer_map.try_emplace(node.m_id, std::make_shared<Peer>(node.m_id, offered_services, node.IsInbound()));
}

void PeerManagerImpl::FinalizeNode(const CNode& node)
{
    {
        const UniqueLock lock{cs_main};
        // Out of the map, but not necessarily destroyed: others may still hold a reference from
        // GetPeerRef() or AllPeers() and go on using the record.
        const PeerRef peer = TakePeer(node.m_id);
        FATAL_CHECK(peer != nullptr);
        // Must precede ForgetNodeState(): for the last peer that call ends in
        // CheckNothingIsLeft(), which demands that this counter be zero.
        m_wtxid_relay_peers -= peer->m_wtxid_announce ? 1 : 0;
        FATAL_CHECK(m_wtxid_relay_peers >= 0);
        ForgetNodeState(node.m_id);
    }
    if (node.m_successfully_connected && !node.IsInbound() && !node.IsBlockRelayOnly()) {
        m_addrman.MarkConnected(node.m_addr);
    }
    m_presync_progress.Forget(node.m_id);
    LOG_DEBUG(LogCategory::NET, "Cleared nodestate for peer=%d\n", node.m_id);
}

void PeerManagerImpl::ForgetNodeState(NodeId peer_id)
{
    // Points into m_node_states, so the entry can be erased only after the flags below have been
    // read for the counters.
    const CNodeState* state = State(peer_id);
    FATAL_CHECK(state != nullptr);
    if (state->m_headers_sync_started) --m_headers_sync_peers;
    m_block_requests.ForgetPeer(peer_id);
    {
        // Held for this block alone, since CheckNothingIsLeft() takes the same lock again further
        // down.
        const UniqueLock lock{m_tx_download_lock};
        m_tx_download->DisconnectedPeer(peer_id);
    }
    if (m_tx_reconciliation) m_tx_reconciliation->ForgetPeer(peer_id);

    m_num_preferred_download_peers -= state->m_preferred_download ? 1 : 0;
    m_outbound_peers_with_protect_from_disconnect -= state->m_chain_sync.m_protect ? 1 : 0;
    FATAL_CHECK(m_outbound_peers_with_protect_from_disconnect >= 0);

    m_node_states.erase(peer_id);
    // With no peer left, a counter other than zero means that some peer was counted twice or not
    // taken off.
    if (m_node_states.empty()) CheckNothingIsLeft();
}

void PeerManagerImpl::CheckNothingIsLeft()
{
    FATAL_CHECK(m_block_requests.Count() == 0);
    FATAL_CHECK(m_num_preferred_download_peers == 0);
    FATAL_CHECK(m_outbound_peers_with_protect_from_disconnect == 0);
    FATAL_CHECK(m_wtxid_relay_peers == 0);
    const UniqueLock lock{m_tx_download_lock};
    m_tx_download->CheckIsEmpty();
}

// ---- Records ----

PeerRef PeerManagerImpl::GetPeerRef(NodeId peer_id) const
{
    const UniqueLock lock{m_peer_mutex};
    const auto it = m_peer_map.find(peer_id);
    // The reference is copied under the lock, so the record outlives a removal from the map that
    // happens right afterwards.
    return it == m_peer_map.end() ? nullptr : it->second;
}

PeerRef PeerManagerImpl::TakePeer(NodeId peer_id)
{
    const UniqueLock lock{m_peer_mutex};
    // For an unknown id the handle is empty and the caller gets null.
    const auto entry = m_peer_map.extract(peer_id);
    return entry ? entry.mapped() : nullptr;
}

std::vector<PeerRef> PeerManagerImpl::AllPeers() const
{
    const UniqueLock lock{m_peer_mutex};
    std::vector<PeerRef> peers;
    peers.reserve(m_peer_map.size());
    for (const auto& [id, peer] : m_peer_map) peers.push_back(peer);
    return peers;
}

const CNodeState* PeerManagerImpl::State(NodeId peer_id) const
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto it = m_node_states.find(peer_id);
    // The pointer stays good while other peers come and go, as a map does not move its entries. It
    // ends with ForgetNodeState(), so don't keep it after cs_main is released.
    return it == m_node_states.end() ? nullptr : &it->second;
}

CNodeState* PeerManagerImpl::State(NodeId peer_id)
{
    FATAL_CHECK(cs_main.IsHeld());
    // as_const picks the const overload; without it this function would call itself forever.
    return const_cast<CNodeState*>(std::as_const(*this).State(peer_id));
}

TxRelayState* PeerManagerImpl::TxRelayOf(const Peer& peer)
{
    const UniqueLock lock{peer.m_tx_relay_lock};
    return peer.m_tx_relay_state.get();
}

TxRelayState* PeerManagerImpl::CreateTxRelay(Peer& peer)
{
    const UniqueLock lock{peer.m_tx_relay_lock};
    // An existing state is kept, so a second call does not invalidate pointers that were handed
    // out before.
    if (!peer.m_tx_relay_state) peer.m_tx_relay_state = std::make_unique<TxRelayState>();
    return peer.m_tx_relay_state.get();
}

bool PeerManagerImpl::StartAddressRelay(const CNode& node, Peer& peer)
{
    if (node.IsBlockRelayOnly()) return false;
    peer.m_address_relay.Start();
    return true;
}

// ---- What peers offer, and what they are wanted for ----

bool PeerManagerImpl::ServesOnlyRecentBlocks(const Peer& peer)
{
    // Both bits are masked but one is expected: a peer that offers NODE_NETWORK as well serves old
    // blocks too and gives false, as does one that offers neither.
    return (peer.m_peer_services & (NODE_NETWORK | NODE_NETWORK_LIMITED)) == NODE_NETWORK_LIMITED;
}

bool PeerManagerImpl::ServesBlocks(const Peer& peer)
{
    return (peer.m_peer_services & (NODE_NETWORK | NODE_NETWORK_LIMITED)) != 0;
}

bool PeerManagerImpl::ServesWitnesses(const Peer& peer) { return (peer.m_peer_services & NODE_WITNESS) != 0; }

uint32_t PeerManagerImpl::BlockRequestType(const Peer& peer)
{
    return ServesWitnesses(peer) ? MSG_WITNESS_BLOCK : MSG_BLOCK;
}

bool PeerManagerImpl::RejectsIncomingTxs(const CNode& node) const
{
    // Not even the Relay permission helps on these connections; it lifts ignore_incoming_txs and
    // nothing else.
    if (node.IsFeeler() || node.IsBlockRelayOnly()) return true;
    return m_options.ignore_incoming_txs && !node.HasPermission(NetPermissionFlags::Relay);
}

int64_t PeerManagerImpl::ApproximateBestBlockDepth() const
{
    // An estimate from the clock, rounded towards zero: with a spacing of 600 seconds, a best
    // block 7200 seconds old gives 12. Before StoreBestBlock() is first called the time is 0, so
    // the depth is huge and peers with recent blocks only do not suffice.
    return (GetMockableTimeSeconds() - m_best_block_time.load().count()) /
           m_chain_params.consensus.targetSpacing;
}

ServiceFlags PeerManagerImpl::DesirableServiceFlags(ServiceFlags services) const
{
    // With 600 seconds of spacing, a tip two hours old gives depth 12 and NODE_NETWORK_LIMITED is
    // enough. At 86400 seconds the depth is 144, no longer below the limit, and NODE_NETWORK is
    // asked for.
    const bool recent_blocks_do =
        (services & NODE_NETWORK_LIMITED) != 0 && ApproximateBestBlockDepth() < LIMITED_PEERS_DEPTH;
    return (recent_blocks_do ? NODE_NETWORK_LIMITED : NODE_NETWORK) | NODE_WITNESS;
}

bool PeerManagerImpl::HasAllDesirableServiceFlags(ServiceFlags services) const
{
    // What remains are the desired bits that the peer lacks. Services beyond the desired ones do
    // no harm.
    return (DesirableServiceFlags(services) & ~uint64_t{services}) == 0;
}

// ---- Misbehaviour ----

void PeerManagerImpl::Misbehaving(Peer& peer, const std::string& message)
{
    {
        const UniqueLock lock{peer.m_misbehaviour_lock};
        peer.m_discourage_pending = true;
    }
    LOG_DEBUG(LogCategory::NET, "Misbehaving: peer=%d%s\n", peer.m_id, message.empty() ? "" : ": " + message);
}

bool PeerManagerImpl::MaybePunishNodeForBlock(NodeId peer_id, const BlockValidationState& state,
                                              bool via_compact_block, const std::string& message)
{
    const PeerRef peer = GetPeerRef(peer_id);
    // What was valid until our user barred it is no fault of those who follow it.
    const auto follows_barred_block = [&] {
        const UniqueLock lock{cs_main};
        const CNodeState* const node_state = State(peer_id);
        // Null when the peer has gone or no refused block was noted for it; the answer is then
        // false and the peer gets no excuse.
        const CBlockIndex* const refused = node_state ? node_state->m_refused_block : nullptr;
        // The masked value is a level, not a set of flags, hence the comparison. A block marked as
        // failed although it had reached the script level passed those checks first; one that
        // failed them stays below it.
        return refused && (refused->nStatus & BLOCK_FAILED_MASK) != 0 &&
               (refused->nStatus & BLOCK_VALID_MASK) >= BLOCK_VALID_SCRIPTS;
    };
    bool punish = false;
    // There is no default: a result without a case of its own leaves `punish` false.
    switch (state.GetResult()) {
    case BlockValidationResult::BLOCK_RESULT_UNSET:
    case BlockValidationResult::BLOCK_TIME_FUTURE:
    case BlockValidationResult::BLOCK_HEADER_LOW_WORK: break;
    case BlockValidationResult::BLOCK_CONSENSUS:
    case BlockValidationResult::BLOCK_MUTATED:
        // Compact blocks are passed on before they are validated.
        punish = !via_compact_block;
        break;
    case BlockValidationResult::BLOCK_CACHED_INVALID:
        // An inbound peer may merely follow another fork than we do.
        punish = peer && !via_compact_block && !peer->m_is_inbound && !follows_barred_block();
        break;
    // Unlike for a block already known as invalid, neither being inbound nor using compact blocks
    // excuses the peer here.
    case BlockValidationResult::BLOCK_INVALID_PREV: punish = !follows_barred_block(); break;
    case BlockValidationResult::BLOCK_INVALID_HEADER:
    case BlockValidationResult::BLOCK_MISSING_PREV:
    case BlockValidationResult::BLOCK_CHECKPOINT: punish = true; break;
    }
    if (punish) {
        // The peer may have left meanwhile. The function can then still return true, as the
        // verdict on the block does not depend on there being someone to mark.
        if (peer) Misbehaving(*peer, message);
    } else if (!message.empty()) {
        LOG_DEBUG(LogCategory::NET, "peer=%d: %s\n", peer_id, message);
    }
    return punish;
}

// ---- For RPC and the application ----

void PeerManagerImpl::QueuePingsToAll()
{
    // Sets a flag and sends nothing itself.
    for (const PeerRef& peer : AllPeers()) peer->m_ping_requested = true;
}

void PeerManagerImpl::StoreBestBlock(int32_t height, std::chrono::seconds time)
{
    m_best_height = height;
    m_best_block_time = time;
}

void PeerManagerImpl::SetLastBlockAnnouncement(NodeId peer_id, std::chrono::seconds time)
{
    const UniqueLock lock{cs_main};
    if (CNodeState* state = State(peer_id)) state->m_last_block_announcement = time;
}

std::vector<OrphanInfo> PeerManagerImpl::ListOrphans()
{
    const UniqueLock lock{m_tx_download_lock};
    return m_tx_download->ListOrphans();
}

PeerManagerInfo PeerManagerImpl::ManagerInfo() const
{
    return {m_outbound_time_offsets->Median(), m_options.ignore_incoming_txs};
}

bool PeerManagerImpl::FillPeerStats(NodeId peer_id, CNodeStateStats& stats) const
{
    {
        const UniqueLock lock{cs_main};
        const CNodeState* state = State(peer_id);
        if (!state) return false;
        const auto height_of = [](const CBlockIndex* block) { return block ? block->nHeight : -1; };
        stats.sync_height = height_of(state->m_best_known_block);
        stats.common_height = height_of(state->m_last_common_block);
        // Null when nothing is awaited from the peer. Heights are appended, so the caller should
        // pass fresh stats, or those of an earlier call stay in the list.
        if (const auto* waiting = m_block_requests.Of(peer_id)) {
            for (const BlockRequest& request : waiting->requests) {
                stats.heights_in_flight.push_back(request.block->nHeight);
            }
        }
    }
    const PeerRef peer = GetPeerRef(peer_id);
    // cs_main was released above, so the peer may have been finalized since its state was read.
    if (!peer) return false;
    stats.their_services = peer->m_peer_services;
    stats.starting_height = peer->m_start_height;

    // Read once, so that the test and the subtraction below use the same value even if another
    // ping goes out meanwhile.
    const std::chrono::microseconds ping_sent = peer->m_ping_sent_time;
    const bool ping_is_out = peer->m_ping_nonce != 0 && ping_sent != 0us;
    // A ping sent at 5 s and still unanswered at 8 s gives 3 s; with no ping out the wait is zero.
    stats.ping_wait = ping_is_out ? SteadyNow() - ping_sent : 0us;

    const TxRelayState* tx_relay = TxRelayOf(*peer);
    stats.relays_txs = false;
    stats.fee_filter_received = 0;
    if (tx_relay) {
        // Keeps the relay wish and the fee filter from changing between the two reads.
        const UniqueLock lock{tx_relay->m_filter_lock};
        stats.relays_txs = tx_relay->m_relay_requested;
        stats.fee_filter_received = tx_relay->m_peer_fee_filter;
    }
    stats.addrs_processed = peer->m_address_relay.Processed();
    stats.addrs_rate_limited = peer->m_address_relay.RateLimited();
    stats.addr_relay_enabled = peer->m_address_relay.IsOn();
    {
        const UniqueLock lock{peer->m_headers_sync_lock};
        // Without a headers sync the field keeps what the caller passed in, -1 by default.
        if (peer->m_headers_sync) stats.presync_height = peer->m_headers_sync->GetPresyncHeight();
    }
    stats.clock_offset = peer->m_time_offset;
    return true;
}
