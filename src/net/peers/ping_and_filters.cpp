// Whether a peer is alive, and which transactions it cares for.
#include "net/peers/peer_manager_impl.h"

#include "filters/bloom_filter.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/protocol_versions.h"
#include "policy/fee_filter_quantizer.h"
#include "policy/fee_rate.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"

#include <algorithm>

using tinyformat::formatString;

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::microseconds PING_INTERVAL{2min};
constexpr std::chrono::microseconds PING_TIMEOUT{20min};
// The mean of a random wait, not a fixed period.
constexpr std::chrono::microseconds FEE_FILTER_INTERVAL{10min};
// A large change is told within this time.
constexpr std::chrono::microseconds MAX_FEE_FILTER_CHANGE_DELAY{5min};
constexpr size_t MAX_FILTER_ELEMENT_SIZE = 520; // no script pushes more

// False when the peer was never offered bloom filters, and is left for using them.
bool MayUseFilters(CNode& node, const Peer& peer, std::string_view message_type)
{
    if (peer.m_services_offered & NODE_BLOOM) return true;
    node.Disconnect(formatString("%s received despite not offering bloom services", message_type));
    return false;
}

} // namespace

void PeerManagerImpl::HandlePing(CNode& node, DataStream& payload)
{
    // Left before the read, as a ping from so old a peer need not carry a nonce.
    if (node.m_greatest_common_version < PING_NONCE_VERSION) return;
    uint64_t nonce;
    payload >> nonce;
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::PONG, nonce));
}

// Compares the answer with m_ping_nonce and decides whether the outstanding ping is over. A match,
// a short payload or a zero nonce ends it, so MaybeSendPing can start the next one; an unsolicited
// or mismatched pong leaves everything as it was. Only a match can yield a ping time.
void PeerManagerImpl::HandlePong(CNode& node, Peer& peer, DataStream& payload,
                                 std::chrono::microseconds time_received)
{
    const size_t available = payload.size();
    const uint64_t expected = peer.m_ping_nonce;
    uint64_t nonce = 0;
    bool ping_finished = true;
    const char* problem = nullptr;
    if (available < sizeof(nonce)) {
        problem = "Short payload";
    } else {
        payload >> nonce;
        // Has to come before the comparison: with nothing outstanding, a pong that carries 0 would
        // otherwise count as a match and be timed against an old ping.
        if (expected == 0) {
            problem = "Unsolicited pong without ping";
            ping_finished = false;
        } else if (nonce == expected) {
            const std::chrono::microseconds ping_time = time_received - peer.m_ping_sent_time.load();
            // A pong dated before its ping gives no usable time, but the nonce did match, so the
            // ping still ends.
            if (ping_time >= 0us) {
                node.PongReceived(ping_time);
            } else {
                problem = "Timing mishap";
            }
        } else if (nonce != 0) {
            // Two pings may have crossed.
            problem = "Nonce mismatch";
            // The ping stays outstanding, so a later pong with the right nonce can still end it
            // and the timeout goes on running.
            ping_finished = false;
        } else {
            problem = "Nonce zero";
        }
    }
    if (problem) {
        LOG_DEBUG(LogCategory::NET, "pong peer=%d: %s, %x expected, %x received, %u bytes\n", node.m_id,
                  problem, expected, nonce, available);
    }
    if (ping_finished) peer.m_ping_nonce = 0;
}

// Looks for a timeout first and only then sends. Unless a ping was requested, there is one
// outstanding at a time, and the next goes more than two minutes after the last was sent.
void PeerManagerImpl::MaybeSendPing(CNode& node, Peer& peer, std::chrono::microseconds now)
{
    const std::chrono::microseconds since_ping = now - peer.m_ping_sent_time.load();
    const bool is_outstanding = peer.m_ping_nonce != 0;
    // The answer waits behind the blocks that were asked for before. Sixteen full ones take an hour over a
    // slow line, and when peers share it, a single one may take as long.
    if (is_outstanding && node.MessageMemoryUsage() >= LARGE_MESSAGE_MEMORY) peer.m_last_block_time = now;
    // Both clocks must have run out. If the ping went out 25 minutes ago but a block moved 10
    // minutes ago, the peer stays.
    if (is_outstanding && since_ping > PING_TIMEOUT && now - peer.m_last_block_time > PING_TIMEOUT &&
        m_connman.InactivityChecksDue(node, std::chrono::floor<std::chrono::seconds>(now))) {
        node.Disconnect(formatString("ping timeout: %fs", std::chrono::duration<double>{since_ping}.count()));
        return;
    }
    // A requested ping goes out even while another is outstanding. Its nonce replaces the former
    // one, so the answer to the earlier ping is then logged as a mismatch.
    if (!peer.m_ping_requested && (is_outstanding || since_ping <= PING_INTERVAL)) return;

    uint64_t nonce;
    // A nonce of 0 would read as no ping at all: the answer would look unsolicited and the timeout
    // could not apply.
    do {
        nonce = FastRandomGenerator{}.Rand64();
    } while (nonce == 0);
    peer.m_ping_requested = false;
    // Kept for peers without nonces too, since it alone spaces their pings.
    peer.m_ping_sent_time = now;
    if (node.m_greatest_common_version >= PING_NONCE_VERSION) {
        peer.m_ping_nonce = nonce;
        m_connman.PushMessage(node, MakeNetMessage(NetMsgType::PING, nonce));
    } else {
        // Such a peer does not answer.
        peer.m_ping_nonce = 0;
        m_connman.PushMessage(node, MakeNetMessage(NetMsgType::PING));
    }
}

void PeerManagerImpl::HandleFilterLoad(CNode& node, Peer& peer, DataStream& payload)
{
    if (!MayUseFilters(node, peer, NetMsgType::FILTERLOAD)) return;
    // Read and checked before the lock is taken, so a filter that is too large leaves the present
    // one in place.
    auto filter = std::make_unique<BloomFilter>();
    payload >> *filter;
    if (!filter->IsWithinSizeLimits()) {
        Misbehaving(peer, "too-large bloom filter");
        return;
    }
    TxRelayState* const tx_relay = TxRelayOf(peer);
    if (!tx_relay) return;
    {
        const UniqueLock lock{tx_relay->m_filter_lock};
        tx_relay->m_connection_filter = std::move(filter);
        // Loading a filter also turns announcements on, even if the peer had not wanted them
        // before.
        tx_relay->m_relay_requested = true;
    }
    node.m_bloom_filter_loaded = true;
    node.m_relays_txs = true;
}

void PeerManagerImpl::HandleFilterAdd(CNode& node, Peer& peer, DataStream& payload)
{
    if (!MayUseFilters(node, peer, NetMsgType::FILTERADD)) return;
    std::vector<unsigned char> element;
    payload >> element;
    // 520 bytes still pass, 521 do not. The size is judged even for a peer without relay state.
    bool is_bad = element.size() > MAX_FILTER_ELEMENT_SIZE;
    if (TxRelayState* const tx_relay = TxRelayOf(peer); tx_relay && !is_bad) {
        const UniqueLock lock{tx_relay->m_filter_lock};
        if (tx_relay->m_connection_filter) {
            tx_relay->m_connection_filter->Insert(element);
        } else {
            // An element can only extend a filter that is already loaded, so a filteradd that
            // follows a filterclear ends up here.
            is_bad = true;
        }
    }
    if (is_bad) Misbehaving(peer, "bad filteradd message");
}

void PeerManagerImpl::HandleFilterClear(CNode& node, Peer& peer)
{
    if (!MayUseFilters(node, peer, NetMsgType::FILTERCLEAR)) return;
    TxRelayState* const tx_relay = TxRelayOf(peer);
    if (!tx_relay) return;
    {
        const UniqueLock lock{tx_relay->m_filter_lock};
        // Only the filter goes; announcements are switched on, not off.
        tx_relay->m_connection_filter = nullptr;
        tx_relay->m_relay_requested = true;
    }
    node.m_bloom_filter_loaded = false;
    node.m_relays_txs = true;
}

void PeerManagerImpl::HandleFeeFilter(CNode& node, Peer& peer, DataStream& payload)
{
    CAmount fee_rate;
    payload >> fee_rate;
    // A rate out of range is ignored without a penalty, and the last good one stays in force.
    if (!MoneyRange(fee_rate)) return;
    if (TxRelayState* const tx_relay = TxRelayOf(peer)) tx_relay->m_peer_fee_filter = fee_rate;
    LOG_DEBUG(LogCategory::NET, "received: feefilter of %s from peer=%d\n",
              CFeeRatePerKvB{fee_rate}.ToString(), node.m_id);
}

void PeerManagerImpl::MaybeSendFeeFilter(CNode& node, Peer& peer, std::chrono::microseconds now)
{
    // With incoming transactions ignored, there is nothing for a fee limit to hold back.
    if (m_options.ignore_incoming_txs || node.m_greatest_common_version < FEEFILTER_VERSION) return;
    if (node.HasPermission(NetPermissionFlags::ForceRelay) || node.IsBlockRelayOnly()) return;

    CAmount current = m_mempool.GetRollingMinFee(m_mempool.m_opts.max_size_bytes).FeePerKvB();
    if (m_chainman.IsInitialBlockDownload()) {
        // Until the chain is current, no transaction is of use.
        current = MAX_MONEY_AMOUNT;
    } else {
        // What the peer was told during the initial download is the rounded maximum, so the
        // maximum is rounded here as well. If that was the last value sent, the time is reset and
        // the peer hears the real rate on this pass instead of withholding transactions until the
        // next one is due.
        static const CAmount no_transactions = m_fee_rounder->Round(MAX_MONEY_AMOUNT);
        if (peer.m_fee_filter_last_sent == no_transactions) peer.m_next_fee_filter_time = 0us;
    }

    if (now > peer.m_next_fee_filter_time) {
        // The minimum is applied after rounding, so rounding down cannot announce a rate below
        // what the mempool relays.
        const CAmount to_send =
            std::max(m_fee_rounder->Round(current), m_mempool.m_opts.min_relay_feerate.FeePerKvB());
        if (to_send != peer.m_fee_filter_last_sent) {
            m_connman.PushMessage(node, MakeNetMessage(NetMsgType::FEEFILTER, to_send));
            peer.m_fee_filter_last_sent = to_send;
        }
        // Drawn anew even when nothing was sent, so an unchanged rate is not looked at again on
        // every pass.
        peer.m_next_fee_filter_time = now + m_rng.RandExponentialDuration(FEE_FILTER_INTERVAL);
    } else if (now + MAX_FEE_FILTER_CHANGE_DELAY < peer.m_next_fee_filter_time &&
               (current < 3 * peer.m_fee_filter_last_sent / 4 ||
                current > 4 * peer.m_fee_filter_last_sent / 3)) {
        // If 1,000 was sent last, a current rate below 750 or above 1,333 gets here. The delay is
        // under five minutes and the planned time is further off than that, so the message can
        // only move forward. It is sent by the branch above on a later pass.
        const uint64_t delay = m_rng.UniformBelow(MAX_FEE_FILTER_CHANGE_DELAY.count());
        peer.m_next_fee_filter_time = now + std::chrono::microseconds{delay};
    }
}
