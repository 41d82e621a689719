/*
 * Takes in block headers from peers and decides what to store, what to ask for next and which
 * blocks to fetch. ProcessHeadersMessage checks the message, passes chains with little work
 * through a separate sync that holds them back from the block index, gives the rest to m_chainman,
 * and then updates what is known of the peer. peer.m_last_getheaders_time spaces out the
 * questions: MaybeSendGetHeaders refuses while it is recent, and a useful answer clears it. The
 * sync object is guarded by peer.m_headers_sync_lock, the block index and the CNodeState by
 * cs_main.
 */
#include "chain/active_chain.h"
#include "consensus/header_checks.h"
#include "consensus/limits.h"
#include "kernel/chain_params.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/peers/peer_manager_impl.h"
#include "net/protocol_versions.h"
#include "net/relay/headers_presync.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <ranges>

namespace {

using namespace std::chrono_literals;

// For this long, a getheaders without a useful answer holds back the next one to the same peer.
constexpr auto GETHEADERS_PATIENCE = 2min;
// A new chain may have this many blocks less than ours, at our difficulty.
constexpr int ANTI_DOS_BLOCKS = 144;
constexpr int MAX_PROTECTED_OUTBOUND_PEERS = 4;

} // namespace

// The list is taken over and changes on the way: the low-work sync may empty it or put other
// headers in it. "size" is the size of the message in bytes.
void PeerManagerImpl::ProcessHeadersMessage(CNode& node, Peer& peer, std::vector<CBlockHeader>&& headers,
                                            uint64_t size, bool via_compact_block)
{
    // The peer has nothing beyond what we asked from. A running sync cannot go on then, and the
    // next question need not wait.
    if (headers.empty()) {
        const UniqueLock lock{peer.m_headers_sync_lock};
        if (peer.m_headers_sync) EndHeadersPresync(peer);
        peer.m_last_getheaders_time = {};
        return;
    }
    if (!CheckHeadersMessage(node, peer, headers, size)) return;

    // What the peer sent says whether it has more; the list may soon be another one.
    const bool message_is_full = HeadersMessageIsFull(node, headers.size(), size);
    bool already_validated = false;
    bool presync_goes_on = false;
    {
        const UniqueLock lock{peer.m_headers_sync_lock};
        already_validated = IsContinuationOfLowWorkHeadersSync(peer, node, headers, message_is_full);
        if (already_validated && message_is_full) GiveTimeForHeaders(peer, size);
        // The sync has taken the headers in and has none to release yet.
        if (headers.empty()) return;
        presync_goes_on = peer.m_headers_sync != nullptr;
    }

    const CBlockIndex* chain_start = nullptr;
    const CBlockIndex* last_known = nullptr;
    {
        const UniqueLock lock{cs_main};
        // Two lookups do for the whole list, since CheckHeadersMessage has made sure that each
        // header follows the one before.
        chain_start = m_chainman.m_tree.Find(headers.front().hashPrevBlock);
        last_known = m_chainman.m_tree.Find(headers.back().GetHash());
        // The work of this chain has been accepted before, so the headers need not prove it again.
        if (last_known && IsOnBestChain(*last_known)) already_validated = true;
    }
    if (!chain_start) {
        HandleUnconnectingHeaders(node, peer, headers);
        return;
    }
    // Who repeats what is known gains no time by it.
    if (message_is_full && !last_known && !already_validated) GiveTimeForHeaders(peer, size);
    // A second question beside that for the next headers would mix up the answers.
    if (!presync_goes_on) peer.m_last_getheaders_time = {};
    if (node.HasPermission(NetPermissionFlags::NoBan)) already_validated = true;
    // On true the list has been dealt with and emptied. Headers released by the sync, those that
    // end on our best chain and those of NoBan peers skip this test.
    if (!already_validated && TryLowWorkHeadersSync(peer, node, *chain_start, headers, message_is_full))
        return;

    BlockValidationState state;
    const CBlockIndex* last = nullptr;
    if (!m_chainman.ProcessNewBlockHeaders(headers, /*min_pow_checked=*/true, state, &last) &&
        state.IsInvalid()) {
        // Remembers where the refusal happened, so that AskForReconsideredHeaders can return to it
        // once the block may be acceptable.
        NoteRefusedHeaders(node.m_id, headers, state);
        MaybePunishNodeForBlock(node.m_id, state, via_compact_block, "invalid header received");
        return;
    }
    FATAL_CHECK(last != nullptr);

    // A full message suggests that there are more, so we go on from its last header. A running
    // sync has asked its own question already.
    if (message_is_full && !presync_goes_on && MaybeSendGetHeaders(node, MakeBlockLocator(last), peer)) {
        LOG_DEBUG(LogCategory::NET, "more getheaders (%d) to end to peer=%d (startheight:%d)\n",
                  last->nHeight, node.m_id, peer.m_start_height.load());
    }
    UpdatePeerStateForReceivedHeaders(node, *last, /*received_new_header=*/!last_known, message_is_full);
    HeadersDirectFetchBlocks(node, peer, *last);
}

// ---- Checks of the message itself ----

bool PeerManagerImpl::CheckHeadersMessage(const CNode& node, Peer& peer,
                                          const std::vector<CBlockHeader>& headers, uint64_t size)
{
    // Comes first, since it makes a made-up list costly to the sender before it causes us further
    // work.
    if (!HeadersHaveValidPoW(headers, m_chain_params.consensus)) {
        Misbehaving(peer, "header with invalid proof of work");
        return false;
    }
    // The rest of the code relies on this when it looks at the parent of the first header and the
    // hash of the last one alone.
    for (size_t i = 1; i < headers.size(); ++i) {
        if (headers[i].hashPrevBlock != headers[i - 1].GetHash()) {
            Misbehaving(peer, "non-continuous headers sequence");
            return false;
        }
    }
    if (node.m_version >= HEADERS_BYTE_LIMIT_VERSION && size > m_options.max_headers_bytes) {
        Misbehaving(peer, tinyformat::formatString("headers message size = %u", size));
        return false;
    }
    return true;
}

bool PeerManagerImpl::HeadersMessageIsFull(const CNode& node, size_t count, uint64_t size) const
{
    // Either limit can fill a message: the number of headers or, for peers that know the byte
    // limit, the size. Such a message may be cut off, so the peer can have more.
    return count == m_options.max_headers_result ||
           (node.m_version >= HEADERS_BYTE_LIMIT_VERSION && size >= m_options.headers_bytes_soft_limit);
}

// ---- Chains that show little work so far ----

arith_uint256 PeerManagerImpl::GetAntiDoSWorkThreshold() const
{
    const UniqueLock lock{cs_main};
    arith_uint256 near_tip_work = 0;
    if (const CBlockIndex* tip = m_chainman.ActiveTip()) {
        // The numbers are unsigned, hence the minimum. With work w per block, a chain of 1000
        // blocks gives 856w; one of 100 blocks would go below zero and gives 0 instead.
        near_tip_work =
            tip->nChainWork - std::min<arith_uint256>(GetBlockWork(*tip) * ANTI_DOS_BLOCKS, tip->nChainWork);
    }
    // Without a tip, or with a short chain, the configured minimum decides.
    return std::max(near_tip_work, m_chainman.MinimumChainWork());
}

bool PeerManagerImpl::TryLowWorkHeadersSync(Peer& peer, CNode& node, const CBlockIndex& chain_start,
                                            std::vector<CBlockHeader>& headers, bool message_is_full)
{
    const arith_uint256 threshold = GetAntiDoSWorkThreshold();
    // Counts the work up to the last header of the message. Reaching the threshold exactly is
    // enough.
    if (chain_start.nChainWork + SumHeadersWork(headers) >= threshold) return false;

    // A full message may be the start of a long chain with enough work, so a sync begins that goes
    // on with later messages. If there is no more to come, the chain stays below the threshold and
    // is dropped.
    if (message_is_full) {
        const UniqueLock lock{peer.m_headers_sync_lock};
        peer.m_headers_sync = std::make_unique<HeadersSyncState>(peer.m_id, m_chain_params.consensus,
                                                                 chain_start, threshold, m_proof_memory);
        // The result can be ignored, as the list is emptied below in either case.
        IsContinuationOfLowWorkHeadersSync(peer, node, headers, message_is_full);
    } else {
        LOG_DEBUG(LogCategory::NET, "Ignoring low-work chain (height=%u) from peer=%d\n",
                  chain_start.nHeight + headers.size(), node.m_id);
    }
    headers.clear();
    return true;
}

// The caller must hold the peer's m_headers_sync_lock. On true, "headers" has been replaced by
// those whose chain has shown enough work, possibly none. On false the list is not swapped, and
// the caller treats it as an ordinary message.
bool PeerManagerImpl::IsContinuationOfLowWorkHeadersSync(Peer& peer, CNode& node,
                                                         std::vector<CBlockHeader>& headers,
                                                         bool message_is_full)
{
    if (!peer.m_headers_sync) return false;
    HeadersSyncState::ProcessingResult result =
        peer.m_headers_sync->ProcessNextHeaders(headers, message_is_full);
    // Has to happen before the next request, which MaybeSendGetHeaders would otherwise refuse as
    // too early.
    if (result.success) peer.m_last_getheaders_time = {};
    if (result.request_more) {
        // The locator comes from the sync because the block index does not know these headers yet.
        const CBlockLocator locator = peer.m_headers_sync->NextHeadersRequestLocator();
        if (!locator.IsNull()) {
            MaybeSendGetHeaders(node, locator, peer);
            LOG_DEBUG(LogCategory::NET, "more getheaders (from %s) to peer=%d\n",
                      locator.vHave.front().ToString(), node.m_id);
        }
    }
    // Looked at after the locator was taken, since ending the sync destroys the object.
    if (peer.m_headers_sync->GetState() == HeadersSyncState::State::FINAL) {
        EndHeadersPresync(peer);
    } else {
        NotePresyncProgress(peer);
    }
    if (result.success) headers.swap(result.pow_validated_headers);
    return result.success;
}

// The object and its entry in the progress go together, so that no figures remain of a sync that
// has ended. Needs m_headers_sync_lock.
void PeerManagerImpl::EndHeadersPresync(Peer& peer)
{
    peer.m_headers_sync.reset();
    m_presync_progress.Forget(peer.m_id);
}

void PeerManagerImpl::NotePresyncProgress(const Peer& peer)
{
    const HeadersSyncState& sync = *peer.m_headers_sync;
    HeadersPresyncStats stats{sync.GetPresyncWork(), std::nullopt};
    // Height and time are given in the first phase only; after it the entry holds just the work.
    if (sync.GetState() == HeadersSyncState::State::PRESYNC) {
        stats.position = {sync.GetPresyncHeight(), sync.GetPresyncTime()};
    }
    m_presync_progress.Update(peer.m_id, stats);
}

// ---- Headers that go on from known ones, or do not ----

bool PeerManagerImpl::IsOnBestChain(const CBlockIndex& block) const
{
    const CBlockIndex* best = m_chainman.m_tree.BestHeader();
    // Comparing pointers is enough, as a block has one entry in the index. The chain with the best
    // headers may differ from the active one, so being on either will do.
    return (best && best->GetAncestor(block.nHeight) == &block) || m_chainman.ActiveChain().Contains(block);
}

// Not punished: a peer may well announce a new block whose parents we have not heard of. We ask
// from our best header on, so that the answer closes the gap.
void PeerManagerImpl::HandleUnconnectingHeaders(CNode& node, Peer& peer,
                                                const std::vector<CBlockHeader>& headers)
{
    const CBlockIndex* best = nullptr;
    {
        const UniqueLock lock{cs_main};
        best = m_chainman.m_tree.BestHeader();
    }
    if (MaybeSendGetHeaders(node, MakeBlockLocator(best), peer)) {
        LOG_DEBUG(LogCategory::NET,
                  "received header %s: missing prev block %s, sending getheaders (%d) to end (peer=%d)\n",
                  headers.front().GetHash().ToString(), headers.front().hashPrevBlock.ToString(),
                  best->nHeight, node.m_id);
    }
    // Once the missing ones are here, we know that the peer has these.
    const UniqueLock lock{cs_main};
    NoteBlockAnnounced(node.m_id, headers.back().GetHash());
}

// Keeps the last header we know before the refused one, for refusals that may be lifted: those
// that came too early, and those due to a block held to be invalid. Others are not noted.
void PeerManagerImpl::NoteRefusedHeaders(NodeId peer_id, std::span<const CBlockHeader> headers,
                                         const BlockValidationState& state)
{
    const bool is_early = state.GetResult() == BlockValidationResult::BLOCK_TIME_FUTURE;
    if (!is_early && state.GetResult() != BlockValidationResult::BLOCK_CACHED_INVALID &&
        state.GetResult() != BlockValidationResult::BLOCK_INVALID_PREV) {
        return;
    }
    const UniqueLock lock{cs_main};
    const CBlockIndex* last_known = m_chainman.m_tree.Find(headers.front().hashPrevBlock);
    int64_t refused_until = 0;
    for (const CBlockHeader& header : headers) {
        const CBlockIndex* const known = m_chainman.m_tree.Find(header.GetHash());
        if (!known) {
            // The first unknown header is the one refused. It becomes acceptable when our clock is
            // no more than the allowed distance behind its time. If the list is A, B and only A is
            // known, A is kept together with the time for B.
            if (is_early) refused_until = header.GetBlockTime() - MAX_FUTURE_BLOCK_SECONDS;
            break;
        }
        last_known = known;
    }
    CNodeState& node_state = *State(peer_id);
    node_state.m_refused_block = last_known;
    node_state.m_refused_until = refused_until;
}

void PeerManagerImpl::AskForReconsideredHeaders(CNode& node, Peer& peer, CNodeState& state)
{
    FATAL_CHECK(cs_main.IsHeld());
    const CBlockIndex* const block = state.m_refused_block;
    // While the block is still marked as failed, asking again would end in the same refusal.
    if (!block || (block->nStatus & BLOCK_FAILED_MASK)) return;
    if (GetMockableTimeSeconds() < state.m_refused_until) return;
    // The answer starts with the block itself, and so tells that the peer has it.
    const CBlockIndex* const start = block->pprev ? block->pprev : block;
    // Forgotten only once the question has really gone out; if it was too early for one, a later
    // call tries again.
    if (MaybeSendGetHeaders(node, MakeBlockLocator(start), peer)) state.m_refused_block = nullptr;
}

bool PeerManagerImpl::MaybeSendGetHeaders(CNode& node, const CBlockLocator& locator, Peer& peer)
{
    const std::chrono::microseconds now = SteadyNow();
    // At exactly two minutes the answer is still awaited. The time is changed only when a message
    // is sent, so refused attempts do not prolong the wait.
    if (now - peer.m_last_getheaders_time <= GETHEADERS_PATIENCE) return false;
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::GETHEADERS, locator, /*stop=*/uint256{}));
    peer.m_last_getheaders_time = now;
    return true;
}

void PeerManagerImpl::UpdatePeerStateForReceivedHeaders(CNode& node, const CBlockIndex& last_header,
                                                        bool received_new_header, bool message_is_full)
{
    const UniqueLock lock{cs_main};
    const arith_uint256& tip_work = m_chainman.ActiveTip()->nChainWork;
    // Comes before m_best_known_block is read, so that the checks below can take this very header
    // into account.
    NoteBlockAnnounced(node.m_id, last_header.GetBlockHash());
    CNodeState& state = *State(node.m_id);
    const CBlockIndex* best = state.m_best_known_block;
    // Repeating old headers does not make a peer look active: the header must be new to us and
    // have more work than our tip.
    if (received_new_header && last_header.nChainWork > tip_work) {
        state.m_last_block_announcement = SteadySecondsNow();
    }

    // The peer has no more headers: if they are too few now, there is nothing to sync from it.
    if (!message_is_full && best && best->nChainWork < m_chainman.MinimumChainWork() &&
        node.IsOutboundOrBlockRelay() && m_chainman.IsInitialBlockDownload()) {
        node.Disconnect("outbound peer headers chain has insufficient work", LogLevel::Info);
    }

    // An outbound peer whose chain is at least as good as ours is kept, up to the limit. The test
    // of m_protect makes sure that a peer takes up one place, however many headers it sends.
    if (!node.IsDisconnecting() && node.IsFullOutbound() && best && best->nChainWork >= tip_work &&
        m_outbound_peers_with_protect_from_disconnect < MAX_PROTECTED_OUTBOUND_PEERS &&
        !state.m_chain_sync.m_protect) {
        LOG_DEBUG(LogCategory::NET, "Protecting outbound peer=%d from eviction\n", node.m_id);
        state.m_chain_sync.m_protect = true;
        ++m_outbound_peers_with_protect_from_disconnect;
    }
}

// ---- Blocks of a new chain, straight from the peer that announced it ----

std::vector<const CBlockIndex*> PeerManagerImpl::FindDirectFetchBlocks(const Peer& peer,
                                                                       const CBlockIndex& last_header) const
{
    const CBlockIndexChain& active_chain = m_chainman.ActiveChain();
    // A peer without witnesses is no use for blocks from the segwit height on. For the others the
    // limit is NEVER, which excludes no block.
    const int witness_height =
        ServesWitnesses(peer) ? Consensus::ConsensusParams::NEVER : m_chain_params.consensus.segwitHeight;
    std::vector<const CBlockIndex*> blocks;
    const CBlockIndex* walk = &last_header;
    // Walks back to where the chain leaves the active one, but gives up once one block more than
    // the limit is collected. Blocks we have or have already requested are passed over and do not
    // count.
    for (; !active_chain.Contains(*walk) && blocks.size() <= MAX_BLOCKS_IN_FLIGHT_PER_PEER;
         walk = walk->pprev) {
        if (!(walk->nStatus & BLOCK_HAVE_DATA) && !m_block_requests.Contains(walk->GetBlockHash()) &&
            walk->nHeight < witness_height) {
            blocks.push_back(walk);
        }
    }
    // The fork was not reached, so the list would lack its oldest blocks. Nothing is fetched this
    // way then.
    if (!active_chain.Contains(*walk)) {
        LOG_DEBUG(LogCategory::NET, "Large reorg, won't direct fetch to %s (%d)\n",
                  last_header.GetBlockHash().ToString(), last_header.nHeight);
        return {};
    }
    return blocks;
}

void PeerManagerImpl::HeadersDirectFetchBlocks(CNode& node, const Peer& peer, const CBlockIndex& last_header)
{
    const UniqueLock lock{cs_main};
    // Meant for a node that is nearly up to date and a chain that is at least as good as its own.
    if (!TipIsRecent() || !last_header.IsValid(BLOCK_VALID_TREE) ||
        last_header.nChainWork < m_chainman.ActiveTip()->nChainWork) {
        return;
    }

    const CNodeState& state = *State(node.m_id);
    std::vector<CInv> items;
    // The list runs from the newest block back; reversed, the oldest is asked for first, so that
    // each block finds its parent and the limit cuts off the newest.
    for (const CBlockIndex* block : std::views::reverse(FindDirectFetchBlocks(peer, last_header))) {
        // Add below raises this count, so it covers both earlier requests to the peer and those of
        // this loop.
        if (m_block_requests.CountOf(node.m_id) >= MAX_BLOCKS_IN_FLIGHT_PER_PEER) break;
        items.emplace_back(BlockRequestType(peer), block->GetBlockHash());
        m_block_requests.Add(node.m_id, *block);
        LOG_DEBUG(LogCategory::NET, "Requesting block %s from  peer=%d\n", block->GetBlockHash().ToString(),
                  node.m_id);
    }
    if (items.empty()) return;
    if (items.size() > 1) {
        LOG_DEBUG(LogCategory::NET, "Downloading blocks toward %s (%d) via headers direct fetch\n",
                  last_header.GetBlockHash().ToString(), last_header.nHeight);
    }
    // A compact block is rebuilt from transactions we already hold, which suits a single new block
    // rather than a row of them.
    if (items.size() == 1 && SuitsCompactRequest(state, last_header)) {
        items.front().type = MSG_CMPCTBLOCK;
        // The entry was added in the loop under the same lock, so it is there. It has to agree
        // with the type we ask for.
        m_block_requests.Find(items.front().hash, node.m_id)->as_compact_block = true;
    }
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::GETDATA, items));
}
