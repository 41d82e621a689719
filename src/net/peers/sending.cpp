// What a peer is due on each pass: pings, addresses, announcements and requests.
#include "net/peers/peer_manager_impl.h"

#include "logging/logger.h"
#include "net/addrman/ban_list.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/protocol_versions.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

namespace {

constexpr std::chrono::minutes ADDR_FETCH_LIFETIME{5};

} // namespace

// Runs one pass for a peer. Punishment comes first, then our version to an outbound peer; nothing
// else goes out until the handshake is complete. False means only that there is no record of the
// peer: a pass that ends in a disconnection returns true.
bool PeerManagerImpl::SendMessages(CNode& node)
{
    const PeerRef peer = GetPeerRef(node.m_id);
    if (!peer) return false;
    if (MaybeDiscourageAndDisconnect(node, *peer)) return true;
    if (!node.IsInbound() && !peer->m_version_sent) {
        PushNodeVersion(node, *peer);
        peer->m_version_sent = true;
    }
    if (!node.m_successfully_connected || node.IsDisconnecting()) return true;

    const std::chrono::microseconds now = SteadyNow();
    if (node.IsAddrFetch() && now - node.m_connected > ADDR_FETCH_LIFETIME) {
        node.Disconnect("addrfetch connection timeout");
        return true;
    }
    MaybeSendPing(node, *peer, now);
    // MaybeSendPing may just have dropped the peer for a timeout.
    if (node.IsDisconnecting()) return true;
    MaybeSendAddresses(node, *peer, now);
    MaybeSendHeadersPreference(node, *peer);
    // The fee filter is left until cs_main has been released, and is skipped for a peer that
    // failed its download timeouts.
    if (ExchangeBlocksAndTransactions(node, *peer, now)) MaybeSendFeeFilter(node, *peer, now);
    return true;
}

bool PeerManagerImpl::ExchangeBlocksAndTransactions(CNode& node, Peer& peer, std::chrono::microseconds now)
{
    // Held for the whole exchange, since the reference to the CNodeState below is used throughout.
    const UniqueLock lock{cs_main};
    CNodeState& state = *State(peer.m_id);
    // Others help out only while there is nobody better, or nothing to wait for.
    const bool sync_from_peer = state.m_preferred_download ||
                                (ServesBlocks(peer) && !node.IsAddrFetch() &&
                                 (m_num_preferred_download_peers == 0 || m_block_requests.Count() == 0));

    // With two preferred peers and Count() at 5, sync_from_peer is false for a peer that is not
    // preferred; at 0 it can be true.
    StartHeadersSync(node, peer, state, sync_from_peer, now);
    AskForReconsideredHeaders(node, peer, state);
    AnnounceBlocks(node, peer, state);
    SendInventory(node, peer, now);
    // Checked before anything new is requested, so a peer that has run out of time is not given
    // more to fetch.
    if (CheckDownloadTimeouts(node, peer, state, now)) return false;
    ConsiderEviction(node, peer, std::chrono::floor<std::chrono::seconds>(now));

    std::vector<CInv> items;
    RequestBlocks(peer, sync_from_peer, now, items);
    RequestTransactions(node, peer, now, items);
    return true;
}

// True only if the peer was disconnected, which ends the pass in SendMessages.
bool PeerManagerImpl::MaybeDiscourageAndDisconnect(CNode& node, Peer& peer)
{
    {
        const UniqueLock lock{peer.m_misbehaviour_lock};
        // Reading the flag also clears it, so an exempt peer causes one warning for each time it
        // is set, not one on every pass. The lock is released before any disconnecting.
        if (!std::exchange(peer.m_discourage_pending, false)) return false;
    }
    if (node.HasPermission(NetPermissionFlags::NoBan)) {
        LOG_INFO("Warning: not punishing noban peer %d!\n", peer.m_id);
        return false;
    }
    if (node.IsManual()) {
        LOG_INFO("Warning: not punishing manually connected peer %d!\n", peer.m_id);
        return false;
    }
    if (node.m_addr.IsLocal()) {
        // Many may share such an address, among them all who come through our onion service.
        LOG_DEBUG(LogCategory::NET, "Warning: disconnecting but not discouraging %s peer %d!\n",
                  node.m_inbound_onion ? "inbound onion" : "local", peer.m_id);
        node.DisconnectQuietly();
        return true;
    }
    LOG_DEBUG(LogCategory::NET, "Disconnecting and discouraging peer %d!\n", peer.m_id);
    // Discouraged before the connection closes, so the address is already marked if the peer comes
    // straight back. There may be no ban list.
    if (m_banman) m_banman->Discourage(node.m_addr);
    // The cast selects by network address alone, without the port, rather than by this one
    // connection.
    m_connman.DisconnectNode(static_cast<const CNetAddr&>(node.m_addr));
    return true;
}

void PeerManagerImpl::MaybeSendHeadersPreference(CNode& node, Peer& peer)
{
    // Tested before cs_main is taken, so once the message is out, later passes do not need the
    // lock here.
    if (peer.m_sendheaders_sent || node.m_greatest_common_version < SENDHEADERS_VERSION) return;
    // Announcements of a chain that is not known to have enough work would only be ignored.
    const UniqueLock lock{cs_main};
    const CBlockIndex* const best_known = State(peer.m_id)->m_best_known_block;
    // Work equal to the minimum is not enough. Nothing is recorded on this path, so each pass
    // tries again until the peer's best known block has more.
    if (!best_known || best_known->nChainWork <= m_chainman.MinimumChainWork()) return;
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::SENDHEADERS));
    peer.m_sendheaders_sent = true;
}
