// Asks peers for headers, blocks and transactions, and leaves those that do not deliver.
#include "net/peers/peer_manager_impl.h"

#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/relay/transaction_downloads.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "validation/chainstate_manager.h"

#include <algorithm>

using tinyformat::formatString;

using namespace std::chrono_literals;

namespace {

constexpr std::chrono::seconds MAX_STALLING_TIMEOUT{64};
// For all headers, and for each one that we may lack.
constexpr std::chrono::microseconds HEADERS_SYNC_TIMEOUT{15min};
constexpr std::chrono::microseconds HEADERS_SYNC_TIMEOUT_PER_HEADER{1ms};
// Proofs make headers larger, and hard disks take long to find them. What has come was no slower than 50 kB a
// second, or the time is used up.
constexpr std::chrono::microseconds HEADERS_SYNC_TIME_PER_BYTE{20us};
// Who is sending a large block gets as much more time as a full one takes at 100 kB a second, for each peer
// that shares our bandwidth. Every other peer would be as slow when it is our own connection, and the first
// full blocks would end the synchronisation.
constexpr std::chrono::seconds FULL_BLOCK_TIME{320};
// More do not send us blocks at a time. Strangers could ask for hours by their number alone.
constexpr int MAX_PEERS_WITH_BLOCKS =
    MAX_OUTBOUND_FULL_RELAY_CONNECTIONS + MAX_BLOCK_RELAY_ONLY_CONNECTIONS + MAX_ADDNODE_CONNECTIONS;
constexpr std::chrono::microseconds NO_DEADLINE{std::chrono::microseconds::max()};
constexpr size_t MAX_GETDATA_ITEMS = 1'000;

std::chrono::seconds AgeOf(const CBlockIndex& block)
{
    return std::chrono::seconds{GetMockableTimeSeconds() - block.GetBlockTime()};
}

} // namespace

void PeerManagerImpl::StartHeadersSync(CNode& node, Peer& peer, CNodeState& state, bool sync_from_peer,
                                       std::chrono::microseconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (state.m_headers_sync_started || !ServesBlocks(peer)) return;
    if (m_chainman.m_blockman.IsImportingOrIndexing()) return;
    // One peer at a time, until the headers are nearly current.
    const CBlockIndex& best_header = *m_chainman.m_tree.BestHeader();
    const std::chrono::seconds age = AgeOf(best_header);
    if (!(m_headers_sync_peers == 0 && sync_from_peer) && age >= 24h) return;

    // The answer then has at least one header, and tells something about the peer's chain.
    const CBlockIndex& start = best_header.pprev ? *best_header.pprev : best_header;
    if (!MaybeSendGetHeaders(node, MakeBlockLocator(&start), peer)) return;
    LOG_DEBUG(LogCategory::NET, "initial getheaders (%d) to peer=%d (startheight:%d)\n", start.nHeight,
              node.m_id, peer.m_start_height.load());
    state.m_headers_sync_started = true;
    peer.m_headers_sync_deadline =
        now + HEADERS_SYNC_TIMEOUT +
        HEADERS_SYNC_TIMEOUT_PER_HEADER * age.count() / m_chainman.GetConsensus().targetSpacing;
    ++m_headers_sync_peers;
}

void PeerManagerImpl::GiveTimeForHeaders(Peer& peer, uint64_t received_bytes)
{
    const std::chrono::microseconds time = HEADERS_SYNC_TIME_PER_BYTE * received_bytes;
    peer.m_headers_time += time;
    if (peer.m_headers_sync_deadline != NO_DEADLINE) peer.m_headers_sync_deadline += time;
}

bool PeerManagerImpl::CheckDownloadTimeouts(CNode& node, Peer& peer, CNodeState& state,
                                            std::chrono::microseconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    const BlockRequests::Waiting* const waiting = m_block_requests.Of(peer.m_id);
    if (!waiting) return CheckHeadersTimeout(node, peer, state, now);

    const std::chrono::seconds stalling_timeout = m_stalling_timeout;
    if (waiting->stalling_since != 0us && waiting->stalling_since < now - stalling_timeout) {
        node.Disconnect("Peer is stalling block download", LogLevel::Info);
        // The fault may be our own connection's: the next one gets more time.
        std::chrono::seconds expected = stalling_timeout;
        const std::chrono::seconds longer = std::min(2 * stalling_timeout, MAX_STALLING_TIMEOUT);
        if (longer != expected && m_stalling_timeout.compare_exchange_strong(expected, longer)) {
            LOG_DEBUG(LogCategory::NET, "Increased stalling timeout temporarily to %d seconds\n",
                      longer.count());
        }
        return true;
    }
    // Half a block spacing more for each other peer that shares our bandwidth.
    const std::chrono::microseconds spacing = std::chrono::seconds{m_chainman.GetConsensus().targetSpacing};
    const int peer_count = std::min(m_block_requests.PeerCount(), MAX_PEERS_WITH_BLOCKS);
    const std::chrono::microseconds deadline = waiting->first_since + spacing * (1 + peer_count) / 2;
    if (now > deadline &&
        (now > deadline + FULL_BLOCK_TIME * peer_count || node.ReceiveMemoryUsage() < LARGE_MESSAGE_MEMORY)) {
        node.Disconnect(formatString("Timeout downloading block %s",
                                     waiting->requests.front().block->GetBlockHash().ToString()),
                        LogLevel::Info);
        return true;
    }
    return CheckHeadersTimeout(node, peer, state, now);
}

bool PeerManagerImpl::CheckHeadersTimeout(CNode& node, Peer& peer, CNodeState& state,
                                          std::chrono::microseconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (!state.m_headers_sync_started || peer.m_headers_sync_deadline == NO_DEADLINE) return false;
    if (AgeOf(*m_chainman.m_tree.BestHeader()) < 24h) {
        peer.m_headers_sync_deadline = NO_DEADLINE;
        return false;
    }
    const bool has_replacement = m_num_preferred_download_peers > int{state.m_preferred_download};
    if (now <= peer.m_headers_sync_deadline || m_headers_sync_peers != 1 || !has_replacement) return false;
    if (!node.HasPermission(NetPermissionFlags::NoBan)) {
        node.Disconnect("Timeout downloading headers", LogLevel::Info);
        return true;
    }
    LOG_INFO("Timeout downloading headers from noban peer, not %s\n", node.DisconnectLogText());
    state.m_headers_sync_started = false;
    --m_headers_sync_peers;
    peer.m_headers_sync_deadline = 0us;
    return false;
}

void PeerManagerImpl::RequestBlocks(const Peer& peer, bool sync_from_peer, std::chrono::microseconds now,
                                    std::vector<CInv>& items)
{
    FATAL_CHECK(cs_main.IsHeld());
    for (const uint256& hash : m_block_requests.TakeRefused(peer.m_id, now)) {
        items.emplace_back(BlockRequestType(peer), hash);
    }
    const bool has_only_recent_blocks = ServesOnlyRecentBlocks(peer);
    const bool may_ask = (sync_from_peer && !has_only_recent_blocks) || !m_chainman.IsInitialBlockDownload();
    const size_t in_flight = m_block_requests.CountOf(peer.m_id);
    if (!ServesBlocks(peer) || !may_ask || in_flight >= MAX_BLOCKS_IN_FLIGHT_PER_PEER) return;

    const size_t budget = MAX_BLOCKS_IN_FLIGHT_PER_PEER - in_flight;
    BlocksToFetch found;
    FindNextBlocksToDownload(peer, budget, found);
    const Chainstate* const background = m_chainman.GetBackgroundChainstate();
    if (background && !has_only_recent_blocks) {
        const CBlockIndex* const snapshot_base = m_chainman.GetSnapshotBaseBlock();
        FATAL_CHECK(snapshot_base != nullptr);
        TryDownloadingHistoricalBlocks(
            peer, budget, found, FindCommonAncestor(background->m_chain.Tip(), snapshot_base), snapshot_base);
    }
    if (in_flight == 0 && found.blocks.empty()) HelpOut(peer, found, now);
    for (const CBlockIndex* const block : found.blocks) {
        items.emplace_back(BlockRequestType(peer), block->GetBlockHash());
        m_block_requests.Add(peer.m_id, *block);
        LOG_DEBUG(LogCategory::NET, "Requesting block %s (%d) peer=%d\n", block->GetBlockHash().ToString(),
                  block->nHeight, peer.m_id);
    }
    if (found.blocks.size() == 1 && SuitsCompactRequest(*State(peer.m_id), *found.blocks.front())) {
        items.back().type = MSG_CMPCTBLOCK;
        m_block_requests.Find(items.back().hash, peer.m_id)->as_compact_block = true;
    }
}

void PeerManagerImpl::HelpOut(const Peer& peer, BlocksToFetch& found, std::chrono::microseconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    const bool holds_window = found.staller != -1;
    if (holds_window && m_block_requests.NoteStalling(found.staller, now)) {
        LOG_DEBUG(LogCategory::NET, "Stall started peer=%d\n", found.staller);
    }
    for (const CBlockIndex* const block : found.awaited) {
        const std::chrono::microseconds patience = PatienceWith(*block, peer, holds_window);
        if (now > m_block_requests.LastAskedFor(block->GetBlockHash()) + patience)
            found.blocks.push_back(block);
    }
}

void PeerManagerImpl::RequestTransactions(CNode& node, const Peer& peer, std::chrono::microseconds now,
                                          std::vector<CInv>& items)
{
    FATAL_CHECK(cs_main.IsHeld());
    const auto send = [&] {
        m_connman.PushMessage(node, MakeNetMessage(NetMsgType::GETDATA, items));
        items.clear();
    };
    const uint32_t txid_type = ServesWitnesses(peer) ? MSG_WITNESS_TX : MSG_TX;
    std::vector<GenTxid> wanted;
    {
        const UniqueLock lock{m_tx_download_lock};
        // Over a slow line, transactions come behind the blocks that were asked for before.
        const bool is_idle = m_block_requests.CountOf(peer.m_id) == 0 && now - peer.m_last_block_time > 1min;
        if (node.IsFullOutbound() && is_idle && m_tx_download->SendsNothing(peer.m_id)) {
            // With such peers alone, our own payments would reach nobody.
            node.Disconnect("peer sends none of the transactions that it announces");
            return;
        }
        wanted = m_tx_download->GetRequestsToSend(peer.m_id, now);
    }
    for (const GenTxid& id : wanted) {
        items.emplace_back(id.IsWtxid() ? MSG_WTX : txid_type, id.GetHash());
        if (items.size() == MAX_GETDATA_ITEMS) send();
    }
    if (!items.empty()) send();
}
