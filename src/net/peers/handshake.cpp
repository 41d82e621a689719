// What peers say when they meet: who they are and how they want to be talked to.
#include "net/peers/peer_manager_impl.h"

#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/addrman/addrman.h"
#include "net/connections/connection_manager.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/peers/message_payloads.h"
#include "net/protocol_versions.h"
#include "net/relay/clock_offsets.h"
#include "net/relay/reconciliation.h"
#include "net/relay/transaction_downloads.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/text.h"

#include <algorithm>
#include <limits>
#include <set>

using tinyformat::formatString;

namespace {

// Applies to the text as it is read, before SanitizeText takes anything out.
constexpr size_t MAX_USER_AGENT_LENGTH = 256;

// The last alert there can be, for peers that still show alerts: it overrides every other one for good.
CSerializedNetMsg MakeFinalAlert()
{
    constexpr int32_t LAST = std::numeric_limits<int32_t>::max();
    std::vector<unsigned char> body;
    ByteVectorWriter writer{body, 0};
    // Each value is written in the width of its type, so the explicit types are part of the
    // format: int64_t{LAST} takes eight bytes, LAST alone four.
    writer << int32_t{1} << int64_t{0} << int64_t{LAST} << LAST << (LAST - 1) << std::set<int32_t>{LAST};
    writer << int32_t{0} << LAST << std::set<std::string>{} << LAST << std::string{}
           << std::string{"URGENT: Alert key compromised, upgrade required"} << std::string{};

    // Two numbers in the usual frame. No point of the curve has the first one, so this verifies under no key.
    std::vector<unsigned char> signature(70, 0x11);
    // The lengths must add up to the 70 bytes: 2 for the outer head, then 0x44 = 68 for two
    // numbers, each with 2 bytes of head and 0x20 = 32 of content. The second number thus starts
    // at 2 + 34 = 36.
    std::ranges::copy(std::array<unsigned char, 4>{0x30, 0x44, 0x02, 0x20}, signature.begin());
    std::ranges::copy(std::array<unsigned char, 2>{0x02, 0x20}, signature.begin() + 36);
    return MakeNetMessage("alert", body, signature);
}

} // namespace

// Old peers leave out what follows the address; it then keeps these values.
struct PeerManagerImpl::VersionMessage {
    int32_t version{0};
    ServiceFlags services{NODE_NONE};
    std::chrono::seconds time{0};
    CService our_address; // as the peer sees it
    uint64_t nonce{1};
    std::string user_agent;
    int32_t start_height{-1};
    // A peer that says nothing about it is taken to want transactions.
    bool relays_txs{true};

    // Reads without asking whether anything is left, unlike ReadOptional, since these fields
    // belong to every version message.
    void ReadRequired(DataStream& payload)
    {
        constexpr size_t SERVICES_OF_OUR_ADDRESS = 8;
        uint64_t service_bits;
        int64_t seconds;
        payload >> version >> service_bits >> seconds;
        services = static_cast<ServiceFlags>(service_bits);
        // A negative time from the peer counts as zero.
        time = std::chrono::seconds{std::max<int64_t>(seconds, 0)};
        // The peer's view of our services is not used, but has to be skipped for the address to be
        // read from the right place.
        payload.ignore(SERVICES_OF_OUR_ADDRESS);
        payload >> WithParams(ADDR_ENCODING_V1, our_address);
    }

    void ReadOptional(DataStream& payload)
    {
        constexpr size_t SENDER_ADDRESS = 26; // nobody fills it in
        // The sender's address and the nonce come as a pair, so one check does for both. The 26
        // bytes are 8 of services, 16 of address and 2 of port.
        if (!payload.empty()) {
            payload.ignore(SENDER_ADDRESS);
            payload >> nonce;
        }
        if (!payload.empty()) {
            payload >> FieldAs<LimitedStringFormatter<MAX_USER_AGENT_LENGTH>>(user_agent);
            // From here the text goes to the log and to m_clean_subver, so it is sanitized before
            // anything else sees it.
            user_agent = SanitizeText(user_agent);
        }
        if (!payload.empty()) payload >> start_height;
        if (!payload.empty()) payload >> relays_txs;
    }
};

std::string PeerManagerImpl::MappedAsLogSuffix(const CNode& node) const
{
    // Zero stands for an address with no known mapping, and the log line then gets no suffix.
    const uint32_t mapped_as = m_connman.GetMappedAS(node.m_addr);
    return mapped_as == 0 ? "" : tinyformat::formatString(", mapped_as=%d", mapped_as);
}

// First what must be there is read and judged, then the rest. An inbound peer is sent our own
// version only here, after it has shown its own; then come the feature offers and "verack".
void PeerManagerImpl::HandleVersion(CNode& node, Peer& peer, DataStream& payload)
{
    // RecordVersion sets m_version, so this lets one version message per connection through. The
    // steps below rely on it, above all the count of preferred peers.
    if (node.m_version != 0) {
        LOG_DEBUG(LogCategory::NET, "redundant version message from peer=%d\n", node.m_id);
        return;
    }
    VersionMessage message;
    message.ReadRequired(payload);
    // Done before the peer is judged, so that the address manager learns the real services even of
    // a peer we are about to drop.
    if (!node.IsInbound()) m_addrman.SetServices(node.m_addr, message.services);
    if (!IsUsefulPeer(node, message)) return;
    message.ReadOptional(payload);
    if (node.IsInbound()) {
        // PushNodeVersion sends a nonce of ours with each version message; if one comes back on an
        // inbound connection, we are talking to ourselves. This is checked before we answer or
        // record anything.
        if (m_connman.IsConnectionToSelf(node, message.nonce)) {
            LOG_INFO("connected to self at %s, disconnecting\n", node.m_addr.ToAddrPortString());
            node.DisconnectQuietly();
            return;
        }
        if (message.our_address.IsRoutable()) MarkLocalAddressSeen(message.our_address);
        PushNodeVersion(node, peer);
    }

    // Has to precede OfferFeatures, which looks for the transaction relay state created here, and
    // everything else that goes by the recorded services.
    RecordVersion(node, peer, message);
    OfferFeatures(node, peer, message);
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::VERACK));
    ChooseDownloadPreference(node, peer);
    LearnAddresses(node, peer);
    LOG_DEBUG(LogCategory::NET,
              "receive version message: %s: version %d, blocks=%d, us=%s, txrelay=%d, peer=%d%s%s\n",
              message.user_agent, message.version, message.start_height,
              message.our_address.ToAddrPortString(), message.relays_txs, node.m_id, node.PeerAddrLogSuffix(),
              MappedAsLogSuffix(node));
    CompareClocks(node, peer, message.time);

    if (message.version < FEEFILTER_VERSION) m_connman.PushMessage(node, MakeFinalAlert());
    // A feeler only finds out whether somebody answers at the address. LearnAddresses has already
    // told the address manager so, and the connection has no further use.
    if (node.IsFeeler()) {
        node.Disconnect("feeler connection completed");
    }
}

// Disconnects the peer itself when it returns false; the caller then stops before anything is
// recorded in the node or the peer.
bool PeerManagerImpl::IsUsefulPeer(CNode& node, const VersionMessage& message) const
{
    // The desirable services depend on those offered, so the same function gives both the test and
    // the number in the message.
    if (node.ExpectsServices() && !HasAllDesirableServiceFlags(message.services)) {
        node.Disconnect(
            formatString("peer does not offer the expected services (%08x offered, %08x expected)",
                         uint64_t{message.services}, uint64_t{DesirableServiceFlags(message.services)}));
        return false;
    }
    if (message.version < MIN_PEER_VERSION) {
        node.Disconnect(formatString("peer using obsolete version %i", message.version));
        return false;
    }
    return true;
}

void PeerManagerImpl::RecordVersion(CNode& node, Peer& peer, const VersionMessage& message)
{
    // A check against the common version asks whether both sides know a feature: a peer newer than
    // we are counts as PROTOCOL_VERSION here, while m_version keeps what it said.
    node.m_greatest_common_version = std::min(message.version, PROTOCOL_VERSION);
    node.m_version = message.version;
    node.m_has_all_wanted_services = HasAllDesirableServiceFlags(message.services);
    node.SetAddrLocal(message.our_address);
    {
        const UniqueLock lock{node.m_subver_mutex};
        node.m_clean_subver = message.user_agent;
    }
    peer.m_peer_services = message.services;
    peer.m_start_height = message.start_height;

    // With bloom filters, a peer may ask for transactions later.
    if (node.IsBlockRelayOnly() || node.IsFeeler()) return;
    // If we offer bloom filters, a peer that declined transactions still gets the state, with
    // m_relay_requested false, so that it can be switched on later. Without them it gets none, and
    // TxRelayOf gives null.
    if (!message.relays_txs && (peer.m_services_offered & NODE_BLOOM) == 0) return;
    TxRelayState& tx_relay = *CreateTxRelay(peer);
    {
        const UniqueLock lock{tx_relay.m_filter_lock};
        tx_relay.m_relay_requested = message.relays_txs;
    }
    if (message.relays_txs) node.m_relays_txs = true;
}

// The peer must hear of these before our "verack".
void PeerManagerImpl::OfferFeatures(CNode& node, Peer& peer, const VersionMessage& message)
{
    // Leaves out everything below for older peers, the offer of reconciliation included.
    if (message.version < WTXID_RELAY_VERSION) return;
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::WTXIDRELAY));
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::SENDADDRV2));

    const bool relays_txs = TxRelayOf(peer) != nullptr && message.relays_txs;
    // Reconciliation takes transactions going both ways: the peer must want ours, and we must
    // accept others'.
    if (!m_tx_reconciliation || !relays_txs || node.IsAddrFetch() || m_options.ignore_incoming_txs) return;
    // Registration has two halves. This one makes our salt; HandleSendTxReconciliation completes
    // it when the peer answers with its own, and HandleVerack forgets it if that does not happen.
    const uint64_t salt = m_tx_reconciliation->PreRegisterPeer(peer.m_id);
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::SENDTXRCNCL, RECONCILIATION_VERSION, salt));
}

void PeerManagerImpl::ChooseDownloadPreference(const CNode& node, const Peer& peer)
{
    // We picked outbound peers ourselves, so they qualify unless they are there just for
    // addresses. An inbound peer needs the NoBan permission.
    const bool trusted =
        node.IsInbound() ? node.HasPermission(NetPermissionFlags::NoBan) : !node.IsAddrFetch();
    const UniqueLock lock{cs_main};
    State(node.m_id)->m_preferred_download = trusted && ServesBlocks(peer);
    // The flag adds 0 or 1. The total holds only if this runs once per peer, which the check for a
    // redundant version message ensures.
    m_num_preferred_download_peers += State(node.m_id)->m_preferred_download;
}

void PeerManagerImpl::LearnAddresses(CNode& node, Peer& peer)
{
    // An inbound peer is seen under the port it happened to connect from, which does not tell
    // where others can reach it.
    if (node.IsInbound()) return;
    if (StartAddressRelay(node, peer)) {
        m_connman.PushMessage(node, MakeNetMessage(NetMsgType::GETADDR));
        peer.m_getaddr_sent = true;
        // We have just asked for many addresses at once, so the allowance is raised for the answer
        // to fit in.
        peer.m_address_relay.RaiseAllowance(AddressRelay::MAX_QUEUED);
    }
    // Also reached when no address relay was started: that the peer answered at this address is
    // worth knowing all the same.
    m_addrman.Good(node.m_addr);
}

void PeerManagerImpl::CompareClocks(const CNode& node, Peer& peer, std::chrono::seconds their_time)
{
    // Positive if the peer's clock is ahead: 1005 there and 1000 here give 5 seconds. Inbound
    // peers get their offset stored too, but it does not enter the common statistics.
    peer.m_time_offset = their_time - std::chrono::seconds{GetMockableTimeSeconds()};
    // Whoever connects to us could choose to lie; those we chose are harder to get by.
    if (node.IsInbound()) return;
    m_outbound_time_offsets->Add(peer.m_time_offset);
    m_outbound_time_offsets->WarnIfOutOfSync();
}

// Ends the handshake: what was negotiated before is now final and is handed to the parts that
// depend on it. The messages that negotiate features are refused from here on.
void PeerManagerImpl::HandleVerack(CNode& node, Peer& peer)
{
    if (node.m_successfully_connected) {
        LOG_DEBUG(LogCategory::NET, "ignoring redundant verack message from peer=%d\n", node.m_id);
        return;
    }
    // Anybody may connect to us as often as they like, and must not fill the log.
    if (!node.IsInbound() || ShouldLogCategory(LogCategory::NET, LogLevel::Debug)) {
        LOG_INFO("New %s %s peer connected: version: %d, blocks=%d, peer=%d%s%s\n",
                 ConnectionTypeName(node.m_conn_type),
                 TransportTypeName(node.m_transport->GetTransportInfo().m_type), node.m_version.load(),
                 peer.m_start_height.load(), node.m_id, node.PeerAddrLogSuffix(), MappedAsLogSuffix(node));
    }
    // We say that we understand compact blocks, but do not ask to be sent them unannounced.
    if (node.m_greatest_common_version >= COMPACT_BLOCKS_VERSION) {
        m_connman.PushMessage(
            node, MakeNetMessage(NetMsgType::SENDCMPCT, /*high_bandwidth=*/false, COMPACT_BLOCK_ENCODING));
    }
    // Reconciliation works on wtxids, so a peer that did not choose them cannot take part. One
    // that got our offer and did not reply is dropped here as well.
    if (m_tx_reconciliation &&
        (!peer.m_wtxid_announce || !m_tx_reconciliation->IsPeerRegistered(peer.m_id))) {
        m_tx_reconciliation->ForgetPeer(peer.m_id);
    }
    {
        // State needs cs_main, and the download lock is taken inside it. Code that takes both must
        // keep this order, or two threads can block each other.
        const UniqueLock main_lock{cs_main};
        const UniqueLock download_lock{m_tx_download_lock};
        m_tx_download->ConnectedPeer(peer.m_id,
                                     {.m_preferred = State(peer.m_id)->m_preferred_download,
                                      .m_relay_permissions = node.HasPermission(NetPermissionFlags::Relay),
                                      .m_wtxid_relay = peer.m_wtxid_announce});
    }
    // Set last, when everything above is in place.
    node.m_successfully_connected = true;
}

void PeerManagerImpl::HandleSendHeaders(Peer& peer) { peer.m_wants_header_announcements = true; }

void PeerManagerImpl::HandleSendCompact(CNode& node, DataStream& payload)
{
    bool high_bandwidth;
    uint64_t encoding;
    payload >> high_bandwidth >> encoding;
    // An unknown encoding is no offence: the peer may name several in separate messages, and we
    // take the one we know.
    if (encoding != COMPACT_BLOCK_ENCODING) return;

    const UniqueLock lock{cs_main};
    CNodeState& state = *State(node.m_id);
    state.m_provides_compact = true;
    // May come more than once; the latest message decides the mode.
    state.m_high_bandwidth_compact = high_bandwidth;
    node.m_bip152_highbandwidth_from = high_bandwidth;
}

void PeerManagerImpl::HandleWtxidRelay(CNode& node, Peer& peer)
{
    if (node.m_successfully_connected) {
        node.Disconnect("wtxidrelay received after verack");
    } else if (node.m_greatest_common_version < WTXID_RELAY_VERSION) {
        LOG_DEBUG(LogCategory::NET, "ignoring wtxidrelay due to old common version=%d from peer=%d\n",
                  node.m_greatest_common_version.load(), node.m_id);
    } else if (peer.m_wtxid_announce.exchange(true)) {
        LOG_DEBUG(LogCategory::NET, "ignoring duplicate wtxidrelay from peer=%d\n", node.m_id);
    } else {
        // The exchange above gave false, so this is the first time, and each peer is counted once.
        ++m_wtxid_relay_peers;
    }
}

void PeerManagerImpl::HandleSendAddrV2(CNode& node, Peer& peer)
{
    // The address format has to be settled before the handshake ends, so a late change is a breach
    // of protocol.
    if (node.m_successfully_connected) {
        node.Disconnect("sendaddrv2 received after verack");
        return;
    }
    peer.m_address_relay.UseV2();
}

void PeerManagerImpl::HandleSendTxReconciliation(CNode& node, Peer& peer, DataStream& payload)
{
    if (!m_tx_reconciliation) {
        LOG_DEBUG(LogCategory::NET,
                  "sendtxrcncl from peer=%d ignored, as our node does not have txreconciliation enabled\n",
                  node.m_id);
        return;
    }
    const auto disconnect = [&](std::string_view reason) { node.Disconnect(reason); };
    if (node.m_successfully_connected) return disconnect("sendtxrcncl received after verack");
    // Our version message told the peer by the same test that we want no transactions, so it had
    // no reason to propose reconciling them.
    if (RejectsIncomingTxs(node)) {
        return disconnect("sendtxrcncl received to which we indicated no tx relay");
    }
    if (!WantsTransactions(peer)) {
        return disconnect("sendtxrcncl received which indicated no tx relay to us");
    }

    uint32_t version;
    uint64_t salt;
    payload >> version >> salt;
    switch (m_tx_reconciliation->RegisterPeer(peer.m_id, node.IsInbound(), version, salt)) {
    // We made no offer to this peer, so there is no first half to complete. It could not know
    // that, and is not disconnected.
    case RegisterResult::NOT_FOUND:
        LOG_DEBUG(LogCategory::NET, "Ignore unexpected txreconciliation signal from peer=%d\n", node.m_id);
        return;
    case RegisterResult::SUCCESS: return;
    case RegisterResult::ALREADY_REGISTERED:
        return disconnect("txreconciliation protocol violation (sendtxrcncl received from already "
                          "registered peer)");
    case RegisterResult::PROTOCOL_VIOLATION: return disconnect("txreconciliation protocol violation");
    }
}

// False also for a peer without relay state. The flag shares the lock of the filter, so both must
// be accessed under it.
bool PeerManagerImpl::WantsTransactions(const Peer& peer)
{
    const TxRelayState* const tx_relay = TxRelayOf(peer);
    if (!tx_relay) return false;
    const UniqueLock lock{tx_relay->m_filter_lock};
    return tx_relay->m_relay_requested;
}

void PeerManagerImpl::PushNodeVersion(CNode& node, const Peer& peer)
{
    const CAddress& address = node.m_addr;
    // What the peer learns of its own address is what we connected to, and nothing of a proxy.
    const bool tell_address = address.IsRoutable() && !IsProxy(address) && address.IsAddrV1Compatible();
    const CService their_address = tell_address ? static_cast<const CService&>(address) : CService{};
    const CService our_address; // is advertised by "addr" messages
    const auto our_services = uint64_t{peer.m_services_offered};
    // Read once, so that the message and the log give the same height even if a block arrives in
    // between.
    const int32_t height = m_best_height;
    const bool relay = !RejectsIncomingTxs(node);

    // The order must match what VersionMessage reads. Our services appear twice: at the start, and
    // again before our address, where they are part of the 26 bytes that ReadOptional skips.
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::VERSION, PROTOCOL_VERSION, our_services,
                                               GetMockableTimeSeconds(), uint64_t{address.nServiceFlags},
                                               WithParams(ADDR_ENCODING_V1, their_address), our_services,
                                               WithParams(ADDR_ENCODING_V1, our_address), node.m_local_nonce,
                                               g_user_agent, height, relay));

    if (g_log_ip_addresses) {
        LOG_DEBUG(LogCategory::NET,
                  "send version message: version %d, blocks=%d, them=%s, txrelay=%d, peer=%d\n",
                  PROTOCOL_VERSION, height, their_address.ToAddrPortString(), relay, node.m_id);
    } else {
        LOG_DEBUG(LogCategory::NET, "send version message: version %d, blocks=%d, txrelay=%d, peer=%d\n",
                  PROTOCOL_VERSION, height, relay, node.m_id);
    }
}
