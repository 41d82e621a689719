/*
 * Works out which blocks to request from a peer, which peers have which blocks, and which of them
 * should announce new blocks at once. What a peer has is kept in its CNodeState: announced hashes
 * enter there, turn into index entries once the header is known, and the searches for downloads
 * start from the best of them. Both searches share one walk along the peer's chain, which sorts
 * out blocks to request, blocks awaited from others and a peer that holds up the window. Methods
 * that check cs_main expect the caller to hold it; FetchBlock takes it itself.
 */
#include "chain/active_chain.h"
#include "kernel/chain_params.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/peers/peer_manager_impl.h"
#include "util/checks.h"
#include "util/clock.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <iterator>

namespace {

using namespace std::chrono_literals;

constexpr int RECENT_TIP_SPACINGS = 20;
// Blocks beside the active chain are served for a month; older ones would tell nodes apart.
constexpr int64_t STALE_BLOCK_SERVING_SECONDS = 30 * 24 * 60 * 60;
// How far the download runs ahead of the last block in common with a peer.
constexpr int DOWNLOAD_WINDOW = 1024;
constexpr int LOOKUP_BATCH = 128;
// A peer that keeps the last 288 blocks only may have dropped one by the time we ask.
constexpr int LIMITED_PEER_BLOCKS = 288 - 2;

constexpr size_t MAX_HIGH_BANDWIDTH_PEERS = 3;

} // namespace

bool PeerManagerImpl::TipIsRecent() const
{
    FATAL_CHECK(cs_main.IsHeld());
    return m_chainman.ActiveTip()->GetBlockTime() >
           GetMockableTimeSeconds() - RECENT_TIP_SPACINGS * m_chain_params.consensus.targetSpacing;
}

bool PeerManagerImpl::MayServeBlock(const CBlockIndex& block) const
{
    FATAL_CHECK(cs_main.IsHeld());
    if (m_chainman.ActiveChain().Contains(block)) return true;
    const CBlockIndex* best = m_chainman.m_tree.BestHeader();
    // A miner chooses the time in a block, so the work between it and the best header must come to
    // less than a month too.
    return block.IsValid(BLOCK_VALID_SCRIPTS) && best &&
           best->GetBlockTime() - block.GetBlockTime() < STALE_BLOCK_SERVING_SECONDS &&
           BlockWorkToTimeEquivalent(*best, block, *best, m_chain_params.consensus.targetSpacing) <
               STALE_BLOCK_SERVING_SECONDS;
}

bool PeerManagerImpl::PeerKnowsBlock(const CNodeState& state, const CBlockIndex& block)
{
    const auto leads_to = [&](const CBlockIndex* known) {
        // A peer that has a block has its ancestors, so the ancestor of its tip at this height
        // must be this very block.
        return known && known->GetAncestor(block.nHeight) == &block;
    };
    return leads_to(state.m_best_known_block) || leads_to(state.m_best_header_sent);
}

// ---- Requests ----

bool PeerManagerImpl::InFlightFromOutbound(const uint256& hash) const
{
    FATAL_CHECK(cs_main.IsHeld());
    return std::ranges::any_of(m_block_requests.PeersAskedFor(hash), [&](NodeId peer_id) {
        const PeerRef peer = GetPeerRef(peer_id);
        return peer && !peer->m_is_inbound;
    });
}

std::optional<std::string> PeerManagerImpl::FetchBlock(NodeId peer_id, const CBlockIndex& block)
{
    if (m_chainman.m_blockman.IsImportingOrIndexing()) return "Loading blocks ...";
    const PeerRef peer = GetPeerRef(peer_id);
    if (!peer) return "Peer does not exist";
    if (!ServesWitnesses(*peer)) return "Pre-SegWit peer";

    const uint256 hash = block.GetBlockHash();
    const UniqueLock lock{cs_main};
    if (m_block_requests.Find(hash, peer_id)) return "Already requested from this peer";
    // The requests are changed inside the callback, so when the peer has gone, those made to
    // others stay in place.
    const bool sent = m_connman.ForNode(peer_id, [&](CNode& node) REQUIRES(cs_main) {
        // Whoever was asked before need not answer any more.
        m_block_requests.Remove(hash);
        m_block_requests.Add(peer_id, block);
        RequestFullBlock(node, *peer, hash);
        return true;
    });
    if (!sent) return "Peer not fully connected";
    LOG_DEBUG(LogCategory::NET, "Requesting block %s from peer=%d\n", hash.ToString(), peer_id);
    return std::nullopt;
}

// ---- What peers have ----

void PeerManagerImpl::ResolveAnnouncedBlock(NodeId peer_id)
{
    FATAL_CHECK(cs_main.IsHeld());
    CNodeState* state = State(peer_id);
    FATAL_CHECK(state != nullptr);
    if (state->m_last_unknown_block.IsNull()) return;
    const CBlockIndex* block = m_chainman.m_tree.Find(state->m_last_unknown_block);
    // Without a header the hash stays remembered, and a later call tries again.
    if (!block || block->nChainWork == 0) return;
    if (!state->m_best_known_block || block->nChainWork >= state->m_best_known_block->nChainWork) {
        state->m_best_known_block = block;
    }
    state->m_last_unknown_block.SetNull();
}

void PeerManagerImpl::NoteBlockAnnounced(NodeId peer_id, const uint256& hash)
{
    FATAL_CHECK(cs_main.IsHeld());
    // There is room for a single unknown hash, so the earlier one gets its chance before it may be
    // overwritten below.
    ResolveAnnouncedBlock(peer_id);
    CNodeState& state = *State(peer_id);
    const CBlockIndex* block = m_chainman.m_tree.Find(hash);
    if (!block || block->nChainWork == 0) {
        state.m_last_unknown_block = hash;
    } else if (!state.m_best_known_block || block->nChainWork >= state.m_best_known_block->nChainWork) {
        state.m_best_known_block = block;
    }
}

// ---- What to ask a peer for ----

void PeerManagerImpl::FindNextBlocksToDownload(const Peer& peer, size_t count, BlocksToFetch& found)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (count == 0) return;
    ResolveAnnouncedBlock(peer.m_id);
    CNodeState& state = *State(peer.m_id);
    const CBlockIndex* best = state.m_best_known_block;
    const CBlockIndexChain& active_chain = m_chainman.ActiveChain();
    if (!best || best->nChainWork < active_chain.Tip()->nChainWork ||
        best->nChainWork < m_chainman.MinimumChainWork()) {
        return; // the peer has nothing that we want
    }

    // Blocks of other chains could not be connected until the snapshot's past is validated.
    const CBlockIndex* snapshot_base = m_chainman.GetSnapshotBaseBlock();
    if (snapshot_base && best->GetAncestor(snapshot_base->nHeight) != snapshot_base) {
        LOG_DEBUG(LogCategory::NET,
                  "Not downloading blocks from peer=%d, which doesn't have the snapshot block in its best "
                  "chain.\n",
                  peer.m_id);
        return;
    }

    // A reference into the peer's state, so what is assigned here is where the next call starts.
    const CBlockIndex*& common = state.m_last_common_block;
    if (!common || (snapshot_base && common->nHeight < snapshot_base->nHeight)) {
        // A first guess at the lower of both heights: with the peer at 900 and us at 800 it is our
        // block 800. FindCommonAncestor then moves it back to the fork if there is one.
        common = active_chain[std::min(best->nHeight, active_chain.Height())];
    }
    common = FindCommonAncestor(common, best);
    if (common == best) return;
    FindNextBlocks(peer, state, common, count, common->nHeight + DOWNLOAD_WINDOW, &active_chain, found);
}

void PeerManagerImpl::TryDownloadingHistoricalBlocks(const Peer& peer, size_t count, BlocksToFetch& found,
                                                     const CBlockIndex* from_tip,
                                                     const CBlockIndex* target_block)
{
    FATAL_CHECK(cs_main.IsHeld());
    NONFATAL_CHECK(from_tip);
    NONFATAL_CHECK(target_block);
    if (found.blocks.size() >= count) return;
    CNodeState& state = *NONFATAL_CHECK(State(peer.m_id));
    const CBlockIndex* best = state.m_best_known_block;
    if (!best || best->GetAncestor(target_block->nHeight) != target_block) return;
    // Without the active chain, the walk doesn't skip blocks that are in it but whose data we
    // lack, leaves the last common block alone and names no staller.
    FindNextBlocks(peer, state, from_tip, count,
                   std::min(from_tip->nHeight + DOWNLOAD_WINDOW, target_block->nHeight),
                   /*active_chain=*/nullptr, found);
}

void PeerManagerImpl::FindNextBlocks(const Peer& peer, CNodeState& state, const CBlockIndex* walk,
                                     size_t count, int window_end, const CBlockIndexChain* active_chain,
                                     BlocksToFetch& found)
{
    FATAL_CHECK(cs_main.IsHeld());
    const CBlockIndex& best = *state.m_best_known_block;
    // One block beyond the window shows whether somebody keeps it from moving.
    const int max_height = std::min(best.nHeight, window_end + 1);
    const bool recent_only = ServesOnlyRecentBlocks(peer);
    const int witness_height =
        ServesWitnesses(peer) ? Consensus::ConsensusParams::NEVER : m_chain_params.consensus.segwitHeight;
    NodeId waiting_for = -1;
    std::vector<const CBlockIndex*> batch;
    while (walk->nHeight < max_height) {
        // Many blocks of a batch may be skipped, so up to 128 are looked up even when few are
        // wanted.
        const int wanted = std::max(static_cast<int>(count - found.blocks.size()), LOOKUP_BATCH);
        batch.resize(std::min(max_height - walk->nHeight, wanted));
        // The walk follows `pprev`, which leads only backwards. So it jumps to the end of the
        // batch and fills it from there: from 1000 with 128 slots, it goes to 1128 and back down
        // to 1001.
        walk = best.GetAncestor(walk->nHeight + static_cast<int>(batch.size()));
        const CBlockIndex* block_before = walk;
        for (auto slot = batch.rbegin(); slot != batch.rend(); ++slot, block_before = block_before->pprev) {
            *slot = block_before;
        }

        for (const CBlockIndex* block : batch) {
            if (!block->IsValid(BLOCK_VALID_TREE)) return; // and so is the peer's whole chain
            if (block->nHeight >= witness_height) return;
            if ((block->nStatus & BLOCK_HAVE_DATA) || (active_chain && active_chain->Contains(*block))) {
                // Moves the window on, so the next search needn't pass these blocks again.
                if (active_chain && block->HaveNumChainTxs()) state.m_last_common_block = block;
                continue;
            }
            if (const auto first_asked = m_block_requests.FirstAskedFor(block->GetBlockHash())) {
                if (waiting_for == -1) waiting_for = *first_asked;
                if (found.awaited.size() < count &&
                    !m_block_requests.Find(block->GetBlockHash(), peer.m_id)) {
                    found.awaited.push_back(block);
                }
                continue;
            }
            if (block->nHeight > window_end) {
                // With the common block at 1000 the window ends at 2024. Reaching 2025 with
                // nothing to request means that the window is used up, and the peer first asked
                // for its earliest block in flight is named. This peer isn't blamed for waiting on
                // itself.
                if (active_chain && found.blocks.empty() && waiting_for != peer.m_id) {
                    found.staller = waiting_for;
                }
                return;
            }
            // For a peer at 1000, block 714 is passed over and 715 is still requested.
            if (recent_only && best.nHeight - block->nHeight >= LIMITED_PEER_BLOCKS) continue;
            found.blocks.push_back(block);
            if (found.blocks.size() == count) return;
        }
    }
}

// How long a block in flight is left to those already asked before `helper` is asked as well. The
// first case that fits decides. When the block holds the window and one peer was asked, that is a
// second; with two asked the window no longer counts, and the later cases give 3 or 30 seconds.
std::chrono::microseconds PeerManagerImpl::PatienceWith(const CBlockIndex& block, const Peer& helper,
                                                        bool holds_window) const
{
    FATAL_CHECK(cs_main.IsHeld());
    // One helper at a time: several copies of a full block would share the line, and all come late.
    if (holds_window && m_block_requests.PeersAskedFor(block.GetBlockHash()).size() < 2) return 1s;
    // Peers that connect to us may hold a block back together, one after the other.
    if (!helper.m_is_inbound && !InFlightFromOutbound(block.GetBlockHash())) return 3s;
    // A hundred strangers may have announced what only one peer sends, and its short form takes no time.
    const CNodeState& state = *State(helper.m_id);
    if (SuitsCompactRequest(state, block) && state.m_last_compact_block != block.GetBlockHash()) return 3s;
    // A full block may take that long, and the helper's copy would have to share the line with it.
    return 30s;
}

bool PeerManagerImpl::SuitsCompactRequest(const CNodeState& state, const CBlockIndex& block) const
{
    FATAL_CHECK(cs_main.IsHeld());
    // Holds when the block has the requests in flight to itself, or there are none: asked of two
    // peers it compares 2 with 2, and with another block on its way 2 with 3, which fails. The
    // block must have a parent, as `pprev` is followed here.
    return m_block_requests.PeersAskedFor(block.GetBlockHash()).size() == m_block_requests.Count() &&
           !m_options.ignore_incoming_txs && state.m_provides_compact && TipIsRecent() &&
           block.pprev->IsValid(BLOCK_VALID_SCRIPTS);
}

// ---- Who announces blocks at once ----

void PeerManagerImpl::MaybeSetPeerAsAnnouncingHeaderAndIDs(NodeId peer_id)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Without a mempool nothing could be rebuilt.
    if (m_options.ignore_incoming_txs) return;
    const CNodeState* state = State(peer_id);
    if (!state || !state->m_provides_compact) return;

    // The oldest is in front and is the one to go. A peer already chosen moves to the end and
    // isn't asked again.
    std::list<NodeId>& chosen = m_hb_compact_block_peers;
    const auto is_outbound = [&](NodeId id) {
        const PeerRef peer = GetPeerRef(id);
        return peer && !peer->m_is_inbound;
    };
    const auto already = std::ranges::find(chosen, peer_id);
    if (already != chosen.end()) {
        chosen.splice(chosen.end(), chosen, already);
        return;
    }
    // Peers that connect to us must not push out the last one that we chose ourselves.
    if (chosen.size() >= MAX_HIGH_BANDWIDTH_PEERS && !is_outbound(peer_id) && is_outbound(chosen.front()) &&
        std::ranges::count_if(chosen, is_outbound) == 1) {
        // With our choice O in front of A and B, a new inbound peer C would push O out. The swap
        // gives A, O, B, then A goes and O, B, C remain.
        std::swap(chosen.front(), *std::next(chosen.begin()));
    }

    const auto ask = [&](CNode& node, bool high_bandwidth) {
        m_connman.PushMessage(node,
                              MakeNetMessage(NetMsgType::SENDCMPCT, high_bandwidth, COMPACT_BLOCK_ENCODING));
        node.m_bip152_highbandwidth_to = high_bandwidth;
        return true;
    };
    // The oldest gives way only once the new peer is found to be connected.
    m_connman.ForNode(peer_id, [&](CNode& node) REQUIRES(cs_main) {
        if (chosen.size() >= MAX_HIGH_BANDWIDTH_PEERS) {
            // An oldest peer that has gone misses the message but leaves the list all the same.
            m_connman.ForNode(chosen.front(), [&](CNode& oldest) { return ask(oldest, false); });
            chosen.pop_front();
        }
        chosen.push_back(peer_id);
        return ask(node, true);
    });
}
