// Takes the messages of a peer one at a time and hands each to its handler.
#include "net/peers/peer_manager_impl.h"

#include "logging/logger.h"
#include "net/connections/message_capture.h"
#include "net/connections/peer_connection.h"
#include "net/relay/transaction_downloads.h"
#include "util/text.h"
#include "validation/chainstate_manager.h"
#include "validation/transaction_acceptance.h"

#include <exception>
#include <typeinfo>

namespace {

// Takes m_getdata_lock itself, so ProcessMessages calls it only outside the block in which it
// holds that lock.
bool HasQueuedRequests(Peer& peer)
{
    if (peer.m_filter_request || peer.m_headers_request) return true;
    const UniqueLock lock{peer.m_getdata_lock};
    return !peer.m_getdata_queue.empty();
}

} // namespace

// One round of work for one peer. Older obligations come first: queued requests, then an orphan
// transaction, then the rest of an announced list, and only after these at most one new message.
// The result tells the caller whether another round is worthwhile now; false means that there is
// nothing to do or that the peer has to wait for something.
bool PeerManagerImpl::ProcessMessages(CNode& node, std::atomic<bool>& interrupt)
{
    const PeerRef peer = GetPeerRef(node.m_id);
    if (!peer) return false;
    // An outbound peer hears of us first.
    if (!node.IsInbound() && !peer->m_version_sent) return false;

    // Remembered before anything is answered, because the queues may be empty further down
    // although this round has already spent its time on answers.
    const bool had_requests = HasQueuedRequests(*peer);
    {
        // The scope ends before HasQueuedRequests takes the same lock again below.
        const UniqueLock lock{peer->m_getdata_lock};
        if (!peer->m_getdata_queue.empty()) ProcessGetDataQueue(node, *peer, interrupt);
    }
    // At most one filter goes out per round, and none while sending is paused.
    if (peer->m_filter_request && !node.m_pause_send) SendNextFilter(node, *peer);
    if (peer->m_headers_request && !AwaitsOldHeaders(node)) {
        SendHeaders(node, *peer);
        return !node.IsDisconnecting(); // others may have waited for theirs
    }
    // Runs even while requests are waiting, so a peer with a long queue does not hold up its
    // orphans.
    const bool processed_orphan = ProcessOrphanTx(*peer);
    // Comes before the orphan result is used: a disconnecting peer gets no further round, even if
    // a transaction was just decided.
    if (node.IsDisconnecting()) return false;
    if (processed_orphan) return true;
    // While requests wait, nothing more is read: answers keep their order and the queue stays short.
    if (HasQueuedRequests(*peer)) {
        // Another round at once would not help while the peer waits for memory or for old headers,
        // so those cases report no work.
        return !node.m_awaits_memory && !(peer->m_headers_request && AwaitsOldHeaders(node));
    }
    // A new payment is worth the time that it takes, not that of the answers before it.
    if (had_requests) return true;
    if (node.m_pause_send) return false;
    // The rest of an earlier list goes before any new message. HandleInv relies on this when it
    // overwrites the list.
    if (!peer->m_announced_items.empty()) {
        NoteAnnouncedItems(node, *peer, interrupt);
        return true;
    }

    auto received = node.TakeReceivedMessage();
    if (!received) return false;
    auto& [message, more_work] = *received;
    // Captured before handling, because the handlers read from this same payload object.
    if (g_capture_message) {
        g_capture_message(node.m_addr, message.m_type, message.m_payload, /*incoming=*/true);
    }
    ProcessGuarded(node, message, interrupt);
    if (interrupt) return false;
    // The handler may have left work behind. After an announcement of 450 items, for example, 250
    // can remain, and the result is true even if no further message is waiting.
    return more_work || !peer->m_announced_items.empty() || HasQueuedRequests(*peer) || HasOrphanWork(*peer);
}

// An exception ends the handling of this one message only. It is logged and goes no further, so
// the peer stays connected as far as this method is concerned, and whatever the handler changed
// before the throw remains changed.
void PeerManagerImpl::ProcessGuarded(CNode& node, CNetMessage& message, const std::atomic<bool>& interrupt)
{
    try {
        ProcessMessage(node, message, interrupt);
    } catch (const std::exception& error) {
        // The size comes from m_payload_size, since the handler may have read part of the payload
        // by now.
        LOG_DEBUG(LogCategory::NET, "ProcessMessages(%s, %u bytes): Exception '%s' (%s) caught\n",
                  SanitizeText(message.m_type), message.m_payload_size, error.what(), typeid(error).name());
    } catch (...) {
        LOG_DEBUG(LogCategory::NET, "ProcessMessages(%s, %u bytes): Unknown exception caught\n",
                  SanitizeText(message.m_type), message.m_payload_size);
    }
}

// Holds the download lock only for the question. It has to be released again before
// ProcessOrphanTx takes cs_main, or the order of the two locks would be reversed.
bool PeerManagerImpl::HasOrphanWork(const Peer& peer)
{
    const UniqueLock lock{m_tx_download_lock};
    return m_tx_download->HasPendingWork(peer.m_id);
}

// Decides at most one orphan per call, so that a long work set is spread over several rounds. True
// means that a transaction was accepted or turned down; false means that none was ready, or that
// those tried still lack inputs.
bool PeerManagerImpl::ProcessOrphanTx(Peer& peer)
{
    // Peers that have nothing to say would have to wait for the main lock.
    if (!HasOrphanWork(peer)) return false;
    const UniqueLock main_lock{cs_main};
    const UniqueLock download_lock{m_tx_download_lock};
    // The set may have changed since the check above, which gave up its lock; an empty result ends
    // the loop.
    while (const TransactionRef tx = m_tx_download->TakeFromWorkSet(peer.m_id)) {
        const MempoolAcceptResult result = m_chainman.SubmitTransaction(tx);
        const TxValidationState& state = result.m_tx_state;
        if (result.m_result_type == MempoolAcceptResult::ResultType::ACCEPTED) {
            LOG_DEBUG(LogCategory::TXPACKAGES, "   accepted orphan tx %s (wtxid=%s)\n",
                      tx->GetHash().ToString(), tx->GetWitnessHash().ToString());
            ProcessValidTx(peer.m_id, tx, result.m_replaced_txs);
            return true;
        }
        // Other parents are still missing.
        if (state.GetResult() == TxValidationResult::TX_INPUTS_MISSING) continue;

        LOG_DEBUG(LogCategory::TXPACKAGES, "   invalid orphan tx %s (wtxid=%s) from peer=%d. %s\n",
                  tx->GetHash().ToString(), tx->GetWitnessHash().ToString(), peer.m_id, state.ToString());
        // TX_UNSET and TX_NO_POOL are not passed on as failures of the transaction. It has left
        // the work set nevertheless, and the call still counts as work done.
        if (state.IsInvalid() && state.GetResult() != TxValidationResult::TX_UNSET &&
            state.GetResult() != TxValidationResult::TX_NO_POOL) {
            ProcessInvalidTx(peer.m_id, tx, state, /*first_time_failure=*/false);
        }
        return true;
    }
    return false;
}

// Lets messages through by the stage of the handshake. VERSION is handled at any time, everything
// else needs a version first, and whatever HandleNegotiation does not know needs a completed
// connection. A PING that arrives before verack is therefore logged and dropped without an answer.
void PeerManagerImpl::ProcessMessage(CNode& node, CNetMessage& message, const std::atomic<bool>& interrupt)
{
    const std::string& message_type = message.m_type;
    DataStream& payload = message.m_payload;
    LOG_DEBUG(LogCategory::NET, "received: %s (%u bytes) peer=%d\n", SanitizeText(message_type),
              payload.size(), node.m_id);
    const PeerRef peer = GetPeerRef(node.m_id);
    if (!peer) return;

    if (message_type == NetMsgType::VERSION) return HandleVersion(node, *peer, payload);
    if (node.m_version == 0) {
        LOG_DEBUG(LogCategory::NET,
                  "non-version message before version handshake. Message \"%s\" from peer=%d\n",
                  SanitizeText(message_type), node.m_id);
        return;
    }
    // Must stand before the connection check, or the VERACK of a peer that is not yet connected
    // would be dropped. These types get here after the handshake too, so it is left to their
    // handlers to judge whether they come too late.
    if (HandleNegotiation(node, *peer, message_type, payload)) return;
    if (!node.m_successfully_connected) {
        LOG_DEBUG(LogCategory::NET, "Unsupported message \"%s\" prior to verack from peer=%d\n",
                  SanitizeText(message_type), node.m_id);
        return;
    }
    // The message's own time goes along, so the handler need not rely on the moment at which it
    // runs.
    if (message_type == NetMsgType::PONG) return HandlePong(node, *peer, payload, message.m_time);
    HandleRelayMessage(node, *peer, message, interrupt);
}

// The result says only whether the type belongs to this group, not whether the handler was content
// with the message.
bool PeerManagerImpl::HandleNegotiation(CNode& node, Peer& peer, const std::string& type, DataStream& payload)
{
    if (type == NetMsgType::VERACK) {
        HandleVerack(node, peer);
    } else if (type == NetMsgType::SENDHEADERS) {
        HandleSendHeaders(peer);
    } else if (type == NetMsgType::SENDCMPCT) {
        HandleSendCompact(node, payload);
    } else if (type == NetMsgType::WTXIDRELAY) {
        HandleWtxidRelay(node, peer);
    } else if (type == NetMsgType::SENDADDRV2) {
        HandleSendAddrV2(node, peer);
    } else if (type == NetMsgType::SENDTXRCNCL) {
        HandleSendTxReconciliation(node, peer, payload);
    } else {
        return false;
    }
    return true;
}

// Reached only after the handshake. The first matching type ends the search, and an unknown type
// is logged and otherwise ignored, so it costs the peer nothing here.
void PeerManagerImpl::HandleRelayMessage(CNode& node, Peer& peer, CNetMessage& message,
                                         const std::atomic<bool>& interrupt)
{
    using namespace NetMsgType;
    const std::string& type = message.m_type;
    DataStream& payload = message.m_payload;
    if (type == ADDR || type == ADDRV2) return HandleAddresses(node, peer, type, payload, interrupt);
    if (type == INV) return HandleInv(node, peer, payload, interrupt);
    if (type == GETDATA) return HandleGetData(node, peer, payload, interrupt);
    if (type == GETBLOCKS) return HandleGetBlocks(node, peer, payload);
    if (type == GETBLOCKTXN) return HandleGetBlockTxn(node, peer, payload);
    if (type == GETHEADERS) return HandleGetHeaders(node, peer, payload);
    if (type == TX) return HandleTx(node, peer, payload);
    if (type == CMPCTBLOCK) return HandleCompactBlock(node, peer, payload);
    if (type == BLOCKTXN) return HandleBlockTxn(node, peer, payload);
    if (type == HEADERS) return HandleHeaders(node, peer, payload);
    if (type == BLOCK) return HandleBlock(node, peer, message);
    if (type == GETADDR) return HandleGetAddr(node, peer);
    if (type == MEMPOOL) return HandleMempool(node, peer);
    if (type == PING) return HandlePing(node, payload);
    if (type == FILTERLOAD) return HandleFilterLoad(node, peer, payload);
    if (type == FILTERADD) return HandleFilterAdd(node, peer, payload);
    if (type == FILTERCLEAR) return HandleFilterClear(node, peer);
    if (type == FEEFILTER) return HandleFeeFilter(node, peer, payload);
    if (type == GETCFILTERS) return ProcessGetCFilters(node, peer, payload);
    if (type == GETCFHEADERS) return ProcessGetCFHeaders(node, peer, payload);
    if (type == GETCFCHECKPT) return ProcessGetCFCheckPt(node, peer, payload);
    if (type == NOTFOUND) return HandleNotFound(node, peer, payload);
    LOG_DEBUG(LogCategory::NET, "Unknown command \"%s\" from peer=%d\n", SanitizeText(type), node.m_id);
}
