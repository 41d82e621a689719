// What peers announce, and what they ask for.
#include "net/peers/peer_manager_impl.h"

#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/relay/transaction_downloads.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

using tinyformat::formatString;

namespace {

// Other peers have their turn before the rest of a longer list.
constexpr size_t MAX_ITEMS_PER_TURN = 200;

// Wording for the log lines below, where true means that the block or transaction was known before
// this announcement.
const char* HaveOrNew(bool have) { return have ? "have" : "new"; }

} // namespace

// Stores the announced list in the peer and works through its first part at once. What is left
// over stays in m_announced_items, and ProcessMessages comes back for it in later rounds.
void PeerManagerImpl::HandleInv(CNode& node, Peer& peer, DataStream& payload,
                                const std::atomic<bool>& interrupt)
{
    std::vector<CInv> items;
    payload >> items;
    // Exactly 50,000 items still pass. One more counts as misbehaviour, and then nothing of the
    // list is stored.
    if (items.size() > MAX_INVENTORY_ITEMS) {
        Misbehaving(peer, tinyformat::formatString("inv message size = %u", items.size()));
        return;
    }
    // Replacing the list loses nothing: ProcessMessages takes a new message only once
    // m_announced_items is empty.
    peer.m_announced_items.assign(items.begin(), items.end());
    NoteAnnouncedItems(node, peer, interrupt);
}

// Takes items from the front until the turn is used up, so a list of 450 needs three calls: 200,
// 200 and 50. HandleInv makes the first call and ProcessMessages the others. Blocks are only noted
// in the loop, and a single headers request follows at the end.
void PeerManagerImpl::NoteAnnouncedItems(CNode& node, Peer& peer, const std::atomic<bool>& interrupt)
{
    std::deque<CInv>& items = peer.m_announced_items;
    const bool rejects_txs = RejectsIncomingTxs(node);
    // The kind of id that the two sides did not agree on.
    const uint32_t ignored_type = peer.m_wtxid_announce ? MSG_TX : MSG_WTX;

    // Both locks are held for the whole turn, which is why a turn is bounded. cs_main comes first,
    // as in ProcessOrphanTx; taking them in opposite orders could deadlock.
    const UniqueLock main_lock{cs_main};
    const UniqueLock download_lock{m_tx_download_lock};
    const std::chrono::microseconds now = SteadyNow();
    std::optional<uint256> wanted_block; // the last one, which should be the best
    for (size_t count = 0; count < MAX_ITEMS_PER_TURN && !items.empty(); ++count) {
        if (interrupt) return;
        const CInv item = items.front();
        // Removed before it is judged, so that an item that is skipped or leads to an early return
        // is not met again. Skipped items count towards the turn too.
        items.pop_front();
        if (item.type == ignored_type) continue;
        if (item.type == MSG_BLOCK) {
            if (NoteBlockItem(peer, item)) wanted_block = item.hash;
        } else if (!item.IsGenTxMsg()) {
            LOG_DEBUG(LogCategory::NET, "Unknown inv type \"%s\" received from peer=%d\n", item.ToString(),
                      node.m_id);
        } else if (rejects_txs) {
            // Ends the turn at once: the items behind this one are not looked at, and a block
            // noted earlier in the turn leads to no headers request.
            node.Disconnect(
                formatString("transaction (%s) inv sent in violation of protocol", item.hash.ToString()));
            return;
        } else {
            NoteTransactionItem(peer, item, now);
        }
    }
    if (wanted_block) AskForHeadersOf(node, peer, *wanted_block);
}

// Tells whether the block is a reason to ask for headers: it is not in the tree, no import or
// indexing is running, and it has not been requested already. The announcement itself is noted in
// each case, even for a known block.
bool PeerManagerImpl::NoteBlockItem(const Peer& peer, const CInv& item)
{
    FATAL_CHECK(cs_main.IsHeld());
    const bool have = m_chainman.m_tree.Find(item.hash) != nullptr;
    LOG_DEBUG(LogCategory::NET, "got inv: %s  %s peer=%d\n", item.ToString(), HaveOrNew(have), peer.m_id);
    NoteBlockAnnounced(peer.m_id, item.hash);
    return !have && !m_chainman.m_blockman.IsImportingOrIndexing() && !m_block_requests.Contains(item.hash);
}

// The caller must hold m_tx_download_lock besides cs_main, since m_tx_download is used here.
// During the initial block download the id is still marked as known to the peer, but no
// announcement is recorded.
void PeerManagerImpl::NoteTransactionItem(const Peer& peer, const CInv& item, std::chrono::microseconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    MarkTxKnown(peer, item.hash);
    if (m_chainman.IsInitialBlockDownload()) return;
    const bool have = m_tx_download->AddTxAnnouncement(peer.m_id, ToGenTxid(item), now);
    LOG_DEBUG(LogCategory::NET, "got inv: %s  %s peer=%d\n", item.ToString(), HaveOrNew(have), peer.m_id);
}

// The request starts from our best header and does not name the announced block, whose hash serves
// for the log and for telling announcements apart. Before headers sync has started with a peer, it
// is asked at most once this way, and a hash that several peers announce in a row counts for the
// first of them only.
void PeerManagerImpl::AskForHeadersOf(CNode& node, Peer& peer, const uint256& block_hash)
{
    const bool in_sync = State(peer.m_id)->m_headers_sync_started;
    // Before that, each new block makes us ask one more peer, in case the one we follow holds blocks back.
    if (!in_sync && (peer.m_inv_started_headers_sync || block_hash == m_last_inv_headers_sync_hash)) return;

    const CBlockIndex* const best_header = m_chainman.m_tree.BestHeader();
    if (MaybeSendGetHeaders(node, MakeBlockLocator(best_header), peer)) {
        LOG_DEBUG(LogCategory::NET, "getheaders (%d) %s to peer=%d\n", best_header->nHeight,
                  block_hash.ToString(), node.m_id);
    }
    // Noted even when MaybeSendGetHeaders sent nothing, so this peer and this hash have had their
    // turn either way.
    if (!in_sync) {
        peer.m_inv_started_headers_sync = true;
        m_last_inv_headers_sync_hash = block_hash;
    }
}

void PeerManagerImpl::HandleGetData(CNode& node, Peer& peer, DataStream& payload,
                                    const std::atomic<bool>& interrupt)
{
    std::vector<CInv> items;
    payload >> items;
    if (items.size() > MAX_INVENTORY_ITEMS) {
        Misbehaving(peer, tinyformat::formatString("getdata message size = %u", items.size()));
        return;
    }
    LOG_DEBUG(LogCategory::NET, "received getdata (%u invsz) peer=%d\n", items.size(), node.m_id);
    if (!items.empty()) {
        LOG_DEBUG(LogCategory::NET, "received getdata for: %s peer=%d\n", items[0].ToString(), node.m_id);
    }
    // Held while the queue is processed as well, just as ProcessMessages does it.
    const UniqueLock lock{peer.m_getdata_lock};
    // Appended behind requests that are still waiting, so that they are answered in the order in
    // which they came.
    peer.m_getdata_queue.insert(peer.m_getdata_queue.end(), items.begin(), items.end());
    ProcessGetDataQueue(node, peer, interrupt);
}

// Sends no answer itself: it only leaves a mark in the relay state. A peer with the Mempool
// permission skips both the service and the bandwidth check.
void PeerManagerImpl::HandleMempool(CNode& node, Peer& peer)
{
    // A peer with the NoBan permission keeps its connection, but its request is dropped all the
    // same, since the callers return after this.
    const auto refuse = [&](std::string_view reason) {
        if (node.HasPermission(NetPermissionFlags::NoBan)) return;
        node.Disconnect(formatString("mempool request with %s", reason));
    };
    if (!node.HasPermission(NetPermissionFlags::Mempool)) {
        if ((peer.m_services_offered & NODE_BLOOM) == 0) return refuse("bloom filters disabled");
        if (m_connman.GetUploadBudget().IsReached(/*for_old_blocks=*/false)) {
            return refuse("bandwidth limit reached");
        }
    }
    // A peer without relay state has nowhere to keep the mark, and its request is ignored.
    if (TxRelayState* const tx_relay = TxRelayOf(peer)) {
        const UniqueLock lock{tx_relay->m_inventory_lock};
        tx_relay->m_mempool_requested = true;
    }
}
