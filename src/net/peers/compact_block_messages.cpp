// Blocks that come as short ids, and what peers need to put ours together.
#include "net/peers/peer_manager_impl.h"

#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/relay/compact_blocks.h"
#include "storage/stored_block.h"
#include "util/checks.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <exception>
#include <utility>

namespace {

// As many peers may put together one block at a time. One of the places is for an outbound peer.
constexpr size_t MAX_PEERS_PER_COMPACT_BLOCK = 3;
// Much of a block is asked for again after this time, and a few transactions at any time, unless they turn
// out to be large.
constexpr std::chrono::seconds TIME_FOR_A_COPY{30};
constexpr size_t FEW_TRANSACTIONS = 20;
// A peer that has sent more than this is taken to be busy with a large answer, even when only a
// few transactions are missing here.
constexpr size_t BYTES_OF_FEW_TRANSACTIONS = 150'000;
// Blocks farther ahead of the tip are not fetched this way.
constexpr int MAX_COMPACT_BLOCK_LEAD = 2;
// Transactions of older blocks are not picked out for peers; they get the whole block.
constexpr int MAX_BLOCKTXN_DEPTH = 10;
// Who asks for more of a block gets the whole of it when there is no memory to spare.
constexpr size_t MIN_BYTES_TO_WAIT_WITH = 1'000'000;

// So much takes longer to pick out than the whole takes to send.
bool AsksForAQuarterOf(const StoredBlock& block, const BlockTxnRequest& request)
{
    uint64_t bytes = 0;
    for (const uint16_t position : request.positions) {
        // A position past the end is left for SendBlockTransactions to find, which punishes the
        // peer. Answering true would send it the whole block instead.
        if (position >= block.Txids().size()) return false;
        bytes += block.TransactionSize(position);
    }
    // Both bounds must be met. A quarter of a 2,000,000 byte block is 500,000, but the answer must
    // still reach 1,000,000. Only above 4,000,000 bytes does the quarter decide.
    return bytes >= MIN_BYTES_TO_WAIT_WITH && bytes >= block.Size() / 4;
}

} // namespace

// What is known of a compact block's header.
struct PeerManagerImpl::AnnouncedHeader {
    // Filled in by ProcessNewBlockHeaders. The struct is handed on only after that call succeeded,
    // so its users follow the pointer without a check.
    const CBlockIndex* index;
    // Whether the header was missing from the tree before this message put it there.
    bool is_new;
};

// The header is judged first, then UseCompactBlock decides under cs_main what to do with the rest.
// It only returns that decision: the work on a complete block or a lone header is done here, after
// the lock has been released.
void PeerManagerImpl::HandleCompactBlock(CNode& node, Peer& peer, DataStream& payload)
{
    if (m_chainman.m_blockman.IsImportingOrIndexing()) {
        LOG_DEBUG(LogCategory::NET, "Unexpected cmpctblock message received from peer %d\n", node.m_id);
        return;
    }
    CBlockHeaderAndShortTxIDs compact_block;
    payload >> compact_block;
    peer.m_refuses_since = {};
    CutProofPadding(compact_block.header);
    const std::optional<AnnouncedHeader> header = AcceptCompactBlockHeader(node, peer, compact_block.header);
    if (!header) {
        // It has sent what it was asked for.
        const UniqueLock lock{cs_main};
        m_block_requests.Remove(compact_block.header.GetHash(), peer.m_id);
        return;
    }

    const uint256 hash = header->index->GetBlockHash();
    const auto block = std::make_shared<CBlock>();
    switch (UseCompactBlock(node, peer, *header, compact_block, *block)) {
    case CompactBlockUse::NONE: return;
    // The request and its partial block are still in m_block_requests. An empty list of
    // transactions takes them through the same steps as a blocktxn message with nothing left to
    // add.
    case CompactBlockUse::COMPLETE: return ProcessCompactBlockTxns(node, peer, BlockTxns{hash, {}});
    case CompactBlockUse::HEADER_ONLY:
        return ProcessHeadersMessage(node, peer, {compact_block.header},
                                     GetSerializedSize(compact_block.header), /*via_compact_block=*/true);
    case CompactBlockUse::RECONSTRUCTED: break;
    }
    {
        const UniqueLock lock{cs_main};
        // An earlier source keeps its entry, unlike in HandleBlock, which overwrites it. The false
        // tells BlockChecked that the block came in compact form, which it passes on to
        // MaybePunishNodeForBlock.
        m_block_sources.emplace(hash, std::pair{peer.m_id, false});
    }
    ProcessBlock(node, block, /*force_processing=*/true, /*min_pow_checked=*/true);
    const UniqueLock lock{cs_main};
    // ProcessBlock settles the requests only for a block that was new. If another copy was stored
    // first, the requests for this one would otherwise stay open, so the index is asked whether
    // its transactions have been checked.
    if (header->index->IsValid(BLOCK_VALID_TRANSACTIONS)) m_block_requests.Settle(hash);
}

// Returns nothing when the parent is unknown, the chain has too little work or the header is
// refused. Only the last can count against the peer.
std::optional<PeerManagerImpl::AnnouncedHeader>
PeerManagerImpl::AcceptCompactBlockHeader(CNode& node, Peer& peer, const CBlockHeader& header)
{
    AnnouncedHeader announced{nullptr, false};
    const uint256 hash = header.GetHash();
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* const parent = m_chainman.m_tree.Find(header.hashPrevBlock);
        if (!parent) {
            if (!m_chainman.IsInitialBlockDownload()) {
                // The parent is missing, so the headers between our best one and this block are
                // asked for. The compact block itself is dropped.
                MaybeSendGetHeaders(node, MakeBlockLocator(m_chainman.m_tree.BestHeader()), peer);
            }
            return std::nullopt;
        }
        // This comparison is what allows min_pow_checked to be true below, and again when the
        // finished block goes to ProcessBlock. Without it a long chain of cheap headers could be
        // stored.
        if (parent->nChainWork + GetBlockWork(header.nBits) < GetAntiDoSWorkThreshold()) {
            LOG_DEBUG(LogCategory::NET, "Ignoring low-work compact block from peer %d\n", node.m_id);
            return std::nullopt;
        }
        // Must be looked up before ProcessNewBlockHeaders, which adds the header: afterwards every
        // accepted header would seem old.
        announced.is_new = !m_chainman.m_tree.Find(hash);
    }
    BlockValidationState state;
    if (!m_chainman.ProcessNewBlockHeaders({&header, 1}, /*min_pow_checked=*/true, state, &announced.index)) {
        // The call can also fail without finding the header invalid. The peer is not blamed for
        // that.
        if (state.IsInvalid()) {
            NoteRefusedHeaders(peer.m_id, {&header, 1}, state);
            MaybePunishNodeForBlock(peer.m_id, state, /*via_compact_block=*/true,
                                    "invalid header via cmpctblock");
        }
        return std::nullopt;
    }
    if (announced.is_new) {
        LOG_INFO("Saw new cmpctblock header hash=%s peer=%d\n", hash.ToString(), node.m_id);
    }
    return announced;
}

// Sorts out blocks that are stored, repeated, useless or too far ahead, and then finds out whether
// this peer gets a place among those putting the block together. One without a place is still
// tried against the mempool, with no request made. cs_main is held throughout, so the tip and the
// requests cannot change between the checks.
PeerManagerImpl::CompactBlockUse
PeerManagerImpl::UseCompactBlock(CNode& node, Peer& peer, const AnnouncedHeader& header,
                                 const CBlockHeaderAndShortTxIDs& compact_block, CBlock& block)
{
    const UniqueLock lock{cs_main};
    const CBlockIndex& index = *header.index;
    const uint256 hash = index.GetBlockHash();
    const CBlockIndex& tip = *m_chainman.ActiveTip();
    NoteBlockAnnounced(peer.m_id, hash);
    CNodeState& state = *State(peer.m_id);
    const bool has_more_work = index.nChainWork > tip.nChainWork;
    if (header.is_new && has_more_work) {
        state.m_last_block_announcement = SteadySecondsNow();
    }
    if (index.nStatus & BLOCK_HAVE_DATA) {
        m_block_requests.Remove(hash, peer.m_id);
        return CompactBlockUse::NONE;
    }

    const bool was_requested = m_block_requests.Find(hash, peer.m_id) != nullptr;
    // All of the mempool is looked through each time.
    const bool is_repeated = std::exchange(state.m_last_compact_block, hash) == hash;
    // The hash has been noted above in either case. A repeat that we asked for must go on, or its
    // request would stay unanswered.
    if (is_repeated && !was_requested) return CompactBlockUse::NONE;
    // Copied before DownloadCompactBlock adds this peer, so an empty list means that nobody has
    // been asked yet.
    const std::vector<NodeId> peers_asked = m_block_requests.PeersAskedFor(hash);
    // A block that is no use, or was stored once and pruned, is taken only when we asked for it.
    if (!has_more_work || index.nTx != 0) {
        // The request is kept, now waiting for the whole block.
        if (was_requested) RequestFullBlock(node, peer, hash);
        return CompactBlockUse::NONE;
    }
    if (peers_asked.empty() && !TipIsRecent()) return CompactBlockUse::NONE;
    // With the tip at height 100, blocks 101 and 102 go on from here. For 103 an unrequested
    // message is used for its header alone, while a requested one is exchanged for the whole
    // block.
    if (index.nHeight > tip.nHeight + MAX_COMPACT_BLOCK_LEAD) {
        if (!was_requested) return CompactBlockUse::HEADER_ONLY;
        RequestFullBlock(node, peer, hash);
        return CompactBlockUse::NONE;
    }
    // Peers that were asked and keep silent take no places, or they could all hold the block back.
    size_t peers_at_it = 0;
    for (const NodeId asked : peers_asked) {
        if (m_block_requests.Find(hash, asked)->partial_block) ++peers_at_it;
    }
    // Others may send it and hold back what is missing. One more place is for a peer that we chose.
    const bool is_our_choice = !node.IsInbound() && node.m_bip152_highbandwidth_to;
    const size_t places = MAX_PEERS_PER_COMPACT_BLOCK + (is_our_choice ? 1 : 0);
    // A requested block passes both limits, since its entry already exists. Otherwise, with three
    // peers at it, an inbound peer goes on to the attempt below, while an outbound one that we
    // chose for high bandwidth takes the fourth place.
    if (was_requested ||
        (peers_at_it < places && m_block_requests.CountOf(peer.m_id) < MAX_BLOCKS_IN_FLIGHT_PER_PEER)) {
        return DownloadCompactBlock(node, peer, index, compact_block, peers_at_it,
                                    /*is_chosen=*/was_requested || peers_asked.empty());
    }
    // Others are at it, but perhaps we have everything already.
    PartiallyDownloadedBlock partial_block{m_mempool};
    // Nothing is added to the block, so this succeeds only if the mempool and the extra
    // transactions held all of it. The partial block is local: a failure leaves no request to take
    // back.
    const bool reconstructed =
        partial_block.InitData(compact_block, m_extra_transactions.All()) == ReadStatus::OK &&
        partial_block.FillBlock(block, {}) == ReadStatus::OK;
    return reconstructed ? CompactBlockUse::RECONSTRUCTED : CompactBlockUse::NONE;
}

// Enters a request for this peer and fills what it can from our own transactions. COMPLETE leaves
// the request for ProcessCompactBlockTxns. NONE means that something was asked for and the request
// stays, or that it was given up and removed. An entry left without a question sent would take up
// a place and count against the peer's limit.
PeerManagerImpl::CompactBlockUse
PeerManagerImpl::DownloadCompactBlock(CNode& node, Peer& peer, const CBlockIndex& index,
                                      const CBlockHeaderAndShortTxIDs& compact_block, size_t peers_at_it,
                                      bool is_chosen)
{
    FATAL_CHECK(cs_main.IsHeld());
    const uint256 hash = index.GetBlockHash();
    BlockRequest& request = m_block_requests.Add(peer.m_id, index);
    // Add may hand back an entry that already exists. Its partial block may be waiting for
    // transactions and must not be replaced.
    if (request.partial_block) {
        LOG_DEBUG(LogCategory::NET, "Peer sent us compact block we were already syncing!\n");
        return CompactBlockUse::NONE;
    }
    request.partial_block = std::make_unique<PartiallyDownloadedBlock>(m_mempool);
    PartiallyDownloadedBlock& partial_block = *request.partial_block;
    const ReadStatus status = partial_block.InitData(compact_block, m_extra_transactions.All());
    if (status == ReadStatus::INVALID) {
        m_block_requests.Remove(hash, peer.m_id);
        Misbehaving(peer, "invalid compact block");
        return CompactBlockUse::NONE;
    }
    // Our transactions could not be matched to the short ids, which is not held against the peer.
    // Only the chosen one is asked for the whole block, as others have been asked already.
    if (status != ReadStatus::OK) {
        if (is_chosen) {
            RequestFullBlock(node, peer, hash);
        } else {
            m_block_requests.Remove(hash, peer.m_id);
        }
        return CompactBlockUse::NONE;
    }

    BlockTxnRequest missing{hash, {}};
    for (size_t position = 0; position < partial_block.TransactionCount(); ++position) {
        if (!partial_block.HasTx(position)) missing.positions.push_back(static_cast<uint16_t>(position));
    }
    if (missing.positions.empty()) return CompactBlockUse::COMPLETE;
    // Several copies of much of a block would share the line, and all come late. Strangers could hold the
    // block back by seeming to send it: they never keep a peer of our choice from helping.
    const auto is_sending = [&](NodeId asked) {
        return m_connman.ForNode(asked, [](const CNode& sender) {
            return !sender.IsStranger() && sender.ReceiveMemoryUsage() > BYTES_OF_FEW_TRANSACTIONS;
        });
    };
    // An inbound peer may be told to wait for anyone. An outbound one waits only for another
    // outbound peer, or for one that is no longer found.
    const auto may_be_waited_for = [&](NodeId asked) {
        const PeerRef sender = GetPeerRef(asked);
        return node.IsInbound() || !sender || !sender->m_is_inbound;
    };
    const bool is_on_its_way =
        std::ranges::any_of(m_block_requests.PeersAskedFor(hash), [&](NodeId asked) REQUIRES(cs_main) {
            const BlockRequest& other = *m_block_requests.Find(hash, asked);
            // Left out are peers that still owe the compact block itself, and those with a time
            // set for asking again.
            const bool sends_more = (other.partial_block || !other.as_compact_block) &&
                                    other.ask_again_at == std::chrono::microseconds{0};
            // With 21 transactions missing, a peer asked 10 seconds ago is enough to wait for.
            // With 20 missing it must also be seen sending, and after 30 seconds it no longer
            // counts.
            return asked != peer.m_id && sends_more && may_be_waited_for(asked) &&
                   SteadyNow() < other.since + TIME_FOR_A_COPY &&
                   (missing.positions.size() > FEW_TRANSACTIONS || is_sending(asked));
        });
    if (is_on_its_way && m_block_requests.FirstAskedFor(hash) != peer.m_id) is_chosen = false;
    // Peers that connected to us may not take every place: they could all hold the block back.
    const bool has_place =
        !node.IsInbound() || InFlightFromOutbound(hash) || peers_at_it < MAX_PEERS_PER_COMPACT_BLOCK - 1;
    // peers_at_it was counted before this peer was added. Unless InFlightFromOutbound holds, an
    // inbound peer finds a place at 0 or 1 but not at 2, which keeps the third place free.
    if (is_chosen || (node.m_bip152_highbandwidth_to && has_place)) {
        m_connman.PushMessage(node, MakeNetMessage(NetMsgType::GETBLOCKTXN, missing));
    } else {
        m_block_requests.Remove(hash, peer.m_id);
    }
    return CompactBlockUse::NONE;
}

// Leaves m_block_requests alone. The caller must keep the peer's entry, or HandleBlock will treat
// the answer as a block nobody asked for.
void PeerManagerImpl::RequestFullBlock(CNode& node, const Peer& peer, const uint256& hash)
{
    const std::vector<CInv> items{{BlockRequestType(peer), hash}};
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::GETDATA, items));
}

// Answers from memory if it can, then from the disk for recent blocks, and otherwise queues the
// whole block. cs_main is held only to find the position, not while the disk is read.
void PeerManagerImpl::HandleGetBlockTxn(CNode& node, Peer& peer, DataStream& payload)
{
    BlockTxnRequest request;
    payload >> request;
    if (const std::shared_ptr<const CBlock> block = BlockAtHand(request.block_hash)) {
        return SendBlockTransactions(node, peer, request, block->vtx.size(),
                                     [&](size_t index) { return block->vtx[index]; });
    }

    FlatFilePos position;
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* const index = m_chainman.m_tree.Find(request.block_hash);
        if (!index || !(index->nStatus & BLOCK_HAVE_DATA)) {
            LOG_DEBUG(LogCategory::NET, "Peer %d sent us a getblocktxn for a block we don't have\n",
                      node.m_id);
            return;
        }
        // With the tip at 100, block 90 is still picked apart. For block 89 the position stays
        // null, which leads to the whole block below.
        if (index->nHeight >= m_chainman.ActiveChain().Height() - MAX_BLOCKTXN_DEPTH) {
            position = index->DataFilePos();
        }
    }
    if (position.IsNull()) {
        LOG_DEBUG(LogCategory::NET, "Peer %d sent us a getblocktxn for a block > %i deep\n", node.m_id,
                  MAX_BLOCKTXN_DEPTH);
        return QueueWholeBlock(peer, request.block_hash);
    }
    // A block this new is not pruned meanwhile.
    try {
        if (const std::shared_ptr<StoredBlock> block = OpenRecentBlock(request.block_hash, position)) {
            if (AsksForAQuarterOf(*block, request)) return QueueWholeBlock(peer, request.block_hash);
            return SendBlockTransactions(node, peer, request, block->Txids().size(), [&](size_t index) {
                return MakeTransactionRef(block->ReadTransaction(index));
            });
        }
    } catch (const std::exception& error) {
        LOG_ERROR("Block %s can no longer be read: %s\n", request.block_hash.ToString(), error.what());
    }
    // Reached when the block could not be opened or reading it threw, although the index says that
    // we have it.
    node.Disconnect("Cannot load block from disk", LogLevel::Error);
}

void PeerManagerImpl::QueueWholeBlock(Peer& peer, const uint256& hash)
{
    const UniqueLock lock{peer.m_getdata_lock};
    // Joins the peer's own getdata requests, so it is answered in their turn and not at once.
    peer.m_getdata_queue.emplace_back(MSG_WITNESS_BLOCK, hash);
}

std::shared_ptr<StoredBlock> PeerManagerImpl::OpenRecentBlock(const uint256& hash,
                                                              const FlatFilePos& position)
{
    const auto known = std::ranges::find(m_open_blocks, hash, [](const auto& entry) { return entry.first; });
    if (known != m_open_blocks.end()) return known->second;
    std::shared_ptr<StoredBlock> block = StoredBlock::Open(m_chainman.m_blockman, position, hash);
    if (!block) return nullptr;
    // Removing one at a size of 11 leaves at most 11 after the insertion, as many as the heights
    // from the tip down to 10 below it. The one opened first goes first, and whoever still holds
    // its pointer can go on reading.
    if (m_open_blocks.size() > MAX_BLOCKTXN_DEPTH) m_open_blocks.pop_front();
    m_open_blocks.emplace_back(hash, block);
    return block;
}

void PeerManagerImpl::HandleBlockTxn(CNode& node, Peer& peer, DataStream& payload)
{
    if (m_chainman.m_blockman.IsImportingOrIndexing()) {
        LOG_DEBUG(LogCategory::NET, "Unexpected blocktxn message received from peer %d\n", node.m_id);
        return;
    }
    BlockTxns block_transactions;
    payload >> block_transactions;
    ProcessCompactBlockTxns(node, peer, block_transactions);
}

// Finishes a partial block, with transactions from the peer or with none when all were at hand.
// The request is removed under cs_main before the block is processed, so a second answer finds
// nothing to fill.
void PeerManagerImpl::ProcessCompactBlockTxns(CNode& node, Peer& peer, const BlockTxns& block_transactions)
{
    // Refers to the message and not to the request, so it stays valid after Remove.
    const uint256& hash = block_transactions.block_hash;
    const auto block = std::make_shared<CBlock>();
    {
        const UniqueLock lock{cs_main};
        BlockRequest* const request = m_block_requests.Find(hash, node.m_id);
        // This may be an honest answer that came too late, after the request was settled by
        // another peer's copy. It is ignored without punishment.
        if (!request || !request->partial_block) {
            LOG_DEBUG(LogCategory::NET, "Peer %d sent us block transactions for block we weren't expecting\n",
                      node.m_id);
            return;
        }
        // Read before the switch, since removing the request would lose the answer.
        const bool is_chosen = request->as_compact_block || m_block_requests.FirstAskedFor(hash) == node.m_id;

        switch (request->partial_block->FillBlock(*block, block_transactions.txs)) {
        case ReadStatus::INVALID:
            m_block_requests.Remove(hash, node.m_id);
            Misbehaving(peer, "invalid compact block/non-matching block transactions");
            return;
        // Different transactions can share a short id, so a failure does not prove a fault of the
        // peer. A chosen peer keeps its request and sends the whole block.
        case ReadStatus::FAILED:
            if (is_chosen) {
                RequestFullBlock(node, peer, hash);
            } else {
                m_block_requests.Remove(hash, node.m_id);
                LOG_DEBUG(LogCategory::NET,
                          "Peer %d sent us a compact block but it failed to reconstruct, waiting on first "
                          "download to complete\n",
                          node.m_id);
            }
            return;
        case ReadStatus::OK:
        case ReadStatus::CHECK_BLOCK_FAILED:
            // Validation finds out what is wrong with an invalid one, and tells everybody. The sender may
            // have passed it on before it was validated, as it should.
            m_block_requests.Remove(hash, node.m_id);
            // Keeps an earlier source if there is one.
            m_block_sources.try_emplace(hash, node.m_id, /*may_punish=*/false);
            break;
        }
    }
    ProcessBlock(node, block, /*force_processing=*/true, /*min_pow_checked=*/true);
}

void PeerManagerImpl::SendBlockTransactions(CNode& node, Peer& peer, const BlockTxnRequest& request,
                                            size_t tx_count,
                                            const std::function<TransactionRef(size_t)>& transaction_at)
{
    BlockTxns response{request.block_hash, {}};
    response.txs.reserve(request.positions.size());
    for (const uint16_t position : request.positions) {
        // Checked before transaction_at is called, because the callers' functions index without
        // looking. One bad position is enough for nothing to be sent.
        if (position >= tx_count) {
            Misbehaving(peer, "getblocktxn with out-of-bounds tx indices");
            return;
        }
        response.txs.push_back(transaction_at(position));
    }
    CSerializedNetMsg message = MakeNetMessage(NetMsgType::BLOCKTXN, response);
    // The size is known only once the message is made. Smaller answers go out whatever the memory,
    // while a large one is dropped here and the whole block waits in the queue.
    if (message.m_payload.size() >= MIN_BYTES_TO_WAIT_WITH && !m_connman.HasMemoryForBlock(node)) {
        return QueueWholeBlock(peer, request.block_hash);
    }
    m_connman.PushMessage(node, std::move(message));
}
