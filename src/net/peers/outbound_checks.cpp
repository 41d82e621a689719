/*
 * Decides which outbound peers to give up and when to look for an additional one.
 * CheckForStaleTipAndEvictPeers first trims surplus connections, then checks at intervals whether
 * the tip has stopped moving and, if so, has the connection manager try another peer; once a
 * surplus full outbound peer is evicted, that search is switched off. ConsiderEviction looks at a
 * single peer instead and measures its chain work against a deadline kept in its ChainSyncState.
 * All of this happens under cs_main, which the first method takes itself and the others expect to
 * be held.
 */
#include "chain/active_chain.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/peer_manager_impl.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

#include <utility>

using tinyformat::formatString;

namespace {

using namespace std::chrono_literals;

constexpr std::chrono::seconds CHAIN_SYNC_TIMEOUT = 20min;
constexpr std::chrono::seconds HEADERS_RESPONSE_TIME = 2min;
constexpr std::chrono::seconds STALE_TIP_CHECK_INTERVAL = 10min;
constexpr std::chrono::seconds MINIMUM_CONNECT_TIME = 30s;
constexpr int STALE_TIP_SPACINGS = 3;

} // namespace

// Eviction comes before the stale tip check, so a peer that is sought because of this call can
// only be judged by a later one.
void PeerManagerImpl::CheckForStaleTipAndEvictPeers()
{
    const UniqueLock lock{cs_main};
    const std::chrono::seconds now = SteadySecondsNow();
    if (m_connman.ExtraBlockRelayCount() > 0) EvictExtraBlockRelayPeer(now);
    if (m_connman.ExtraFullOutboundCount() > 0) EvictExtraFullOutboundPeer(now);

    if (now > m_next_stale_tip_check) {
        // TipMayBeStale stands last because it can start the clock of the last tip update, which
        // should not happen while importing or without a network.
        if (!m_chainman.m_blockman.IsImportingOrIndexing() && m_connman.GetNetworkActive() &&
            m_connman.UsesAddrmanForOutgoing() && TipMayBeStale()) {
            LOG_INFO("Potential stale tip detected, will try using extra outbound peer (last tip update: %d "
                     "seconds ago)\n",
                     (now - m_last_tip_update.load()).count());
            m_connman.SetTryNewOutboundPeer(true);
        } else if (m_connman.GetTryNewOutboundPeer()) {
            // The tip moves again, or one of the other conditions no longer holds, so the search
            // ends.
            m_connman.SetTryNewOutboundPeer(false);
        }
        m_next_stale_tip_check = now + STALE_TIP_CHECK_INTERVAL;
    }
    // Happens once: nothing here clears the flag again.
    if (!m_initial_sync_finished && TipIsRecent()) {
        m_connman.StartExtraBlockRelayPeers();
        m_initial_sync_finished = true;
    }
}

// Compares the two peers with the highest ids. If peer 5 last brought a block at 100 and peer 9 at
// 160, peer 5 is chosen; if the times are equal, peer 9 is. The nodes have to be visited in
// ascending order of id, since one that comes after a higher id is passed over.
void PeerManagerImpl::EvictExtraBlockRelayPeer(std::chrono::seconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    struct Candidate {
        NodeId id{-1};
        std::chrono::seconds last_block_time{0};
    };
    Candidate youngest;
    Candidate next_youngest;
    m_connman.ForEachNode([&](CNode& node) {
        if (!node.IsBlockRelayOnly() || node.IsDisconnecting() || node.m_id <= youngest.id) return;
        next_youngest = youngest;
        youngest = {node.m_id, node.m_last_block_time};
    });
    // The youngest is the one on trial; it stays when it brings blocks sooner than the one before it.
    const Candidate& chosen =
        youngest.last_block_time > next_youngest.last_block_time ? next_youngest : youngest;

    // The node is looked up again by its id, as the loop kept no pointer to it. The initial id of
    // -1 stands for no candidate.
    m_connman.ForNode(chosen.id, [&](CNode& node) REQUIRES(cs_main) {
        const CNodeState* state = State(node.m_id);
        // A peer without state has nothing to lose. Any other must have been connected for 30
        // seconds and have no block on the way.
        const bool is_idle = !state || (now - node.m_connected >= MINIMUM_CONNECT_TIME &&
                                        m_block_requests.CountOf(node.m_id) == 0);
        if (is_idle) {
            node.DisconnectQuietly();
            LOG_DEBUG(LogCategory::NET,
                      "disconnecting extra block-relay-only peer=%d (last block received at time %d)\n",
                      node.m_id, node.m_last_block_time.load().count());
        } else {
            LOG_DEBUG(LogCategory::NET,
                      "keeping block-relay-only peer=%d chosen for eviction (connect time: %d, "
                      "blocks_in_flight: %d)\n",
                      node.m_id, node.m_connected.count(), m_block_requests.CountOf(node.m_id));
        }
        return is_idle;
    });
}

// Chooses the peer whose last block announcement is the oldest, and among equals the one with the
// highest id. With ids 3, 7 and 8 and times 50, 50 and 80, the choice falls on 7.
void PeerManagerImpl::EvictExtraFullOutboundPeer(std::chrono::seconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    NodeId worst = -1;
    // Starts at the maximum so that the first eligible peer is taken whatever its time.
    std::chrono::seconds oldest_announcement = std::chrono::seconds::max();
    m_connman.ForEachNode([&](CNode& node) {
        if (!node.IsFullOutbound() || node.IsDisconnecting()) return;
        const CNodeState* state = State(node.m_id);
        if (!state || state->m_chain_sync.m_protect) return;
        // The last connection to a network is worth more than its news.
        if (!m_connman.MultipleManualOrFullOutboundConns(node.m_addr.GetNetwork())) return;
        const std::chrono::seconds announcement = state->m_last_block_announcement;
        if (announcement < oldest_announcement ||
            (announcement == oldest_announcement && node.m_id > worst)) {
            worst = node.m_id;
            oldest_announcement = announcement;
        }
    });
    if (worst == -1) return;

    const bool disconnected = m_connman.ForNode(worst, [&](CNode& node) REQUIRES(cs_main) {
        const size_t requests = m_block_requests.CountOf(node.m_id);
        // A peer that is too new or still owes us blocks is spared, and no other is evicted in its
        // place during this call.
        if (now - node.m_connected > MINIMUM_CONNECT_TIME && requests == 0) {
            LOG_DEBUG(LogCategory::NET,
                      "disconnecting extra outbound peer=%d (last block announcement received at time %d)\n",
                      node.m_id, oldest_announcement.count());
            node.DisconnectQuietly();
            return true;
        }
        LOG_DEBUG(LogCategory::NET,
                  "keeping outbound peer=%d chosen for eviction (connect time: %d, blocks_in_flight: %d)\n",
                  node.m_id, node.m_connected.count(), requests);
        return false;
    });
    // Another one is tried when the tip seems stale again, not before.
    if (disconnected) m_connman.SetTryNewOutboundPeer(false);
}

bool PeerManagerImpl::TipMayBeStale()
{
    FATAL_CHECK(cs_main.IsHeld());
    const std::chrono::seconds now = SteadySecondsNow();
    // Zero means that no update was recorded yet. The clock then starts now, so this call cannot
    // find the tip stale.
    if (m_last_tip_update.load() == 0s) m_last_tip_update = now;
    // With a target spacing of 60 seconds, the tip must be more than 180 seconds old. Even then a
    // block that is already requested counts as progress.
    const std::chrono::seconds patience{STALE_TIP_SPACINGS * m_chain_params.consensus.targetSpacing};
    return m_last_tip_update.load() < now - patience && m_block_requests.Count() == 0;
}

// Gives a peer that lags behind our tip two periods of grace. If it falls behind at second 0, its
// deadline is 1200; at 1201 it is asked for headers and gets until 1321; at 1322 it is
// disconnected. Time spent on its headers moves the deadline back, and catching up clears it.
void PeerManagerImpl::ConsiderEviction(CNode& node, Peer& peer, std::chrono::seconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Taken and set to zero before any return, so that the same time is never credited twice and
    // none from before the deadline existed is added later.
    const std::chrono::microseconds headers_time = std::exchange(peer.m_headers_time, {});
    CNodeState& state = *NONFATAL_CHECK(State(node.m_id));
    ChainSyncState& sync = state.m_chain_sync;
    if (sync.m_protect || !node.IsOutboundOrBlockRelay() || !state.m_headers_sync_started) return;

    const CBlockIndex* best = state.m_best_known_block;
    const CBlockIndex* tip = m_chainman.ActiveTip();
    // As much work as our tip is enough. Resetting also sets the deadline to zero, which marks a
    // peer that is not behind.
    if (best && best->nChainWork >= tip->nChainWork) {
        sync = {};
        return;
    }
    // Our tip may have moved on meanwhile. If the benchmark had work 100, the tip now has 110 and
    // the peer reaches 100, it gets a new period with 110 as the benchmark.
    const bool reached_benchmark =
        best && sync.m_work_header && best->nChainWork >= sync.m_work_header->nChainWork;
    if (sync.m_timeout == 0s || reached_benchmark) {
        // Behind since now, or no longer behind our old tip: the peer gets the whole time again.
        sync = {now + CHAIN_SYNC_TIMEOUT, tip, /*m_sent_getheaders=*/false, /*m_protect=*/false};
        return;
    }
    // A long chain counts only once it has shown all its work.
    sync.m_timeout += headers_time;
    if (now <= sync.m_timeout) return;

    const std::string best_hash = best ? best->GetBlockHash().ToString() : "<none>";
    // The deadline has now passed a second time, after the request below.
    if (sync.m_sent_getheaders) {
        node.Disconnect(formatString("Outbound peer has old chain, best known block = %s", best_hash),
                        LogLevel::Info);
        return;
    }
    // Holds because a deadline is only ever started together with a benchmark, in the assignment
    // above.
    FATAL_CHECK(sync.m_work_header != nullptr);
    // From the parent on, the answer holds at least the benchmark itself.
    MaybeSendGetHeaders(node, MakeBlockLocator(sync.m_work_header->pprev), peer);
    LOG_DEBUG(LogCategory::NET,
              "sending getheaders to outbound peer=%d to verify chain work (current best known block:%s, "
              "benchmark blockhash: %s)\n",
              node.m_id, best_hash, sync.m_work_header->GetBlockHash().ToString());
    // Set whether or not a request really went out just now; the shorter deadline applies in both
    // cases.
    sync.m_sent_getheaders = true;
    sync.m_timeout = now + HEADERS_RESPONSE_TIME;
}
