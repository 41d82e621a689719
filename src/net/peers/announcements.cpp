// Tells peers of new blocks, and now and then of new transactions.
#include "net/peers/peer_manager_impl.h"

#include "consensus/p2qr_weight.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/protocol_versions.h"
#include "net/relay/compact_blocks.h"
#include "policy/fee_rate.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <iterator>

using namespace std::chrono_literals;

namespace {

// Eight queued blocks can still go out as headers; of nine, only the last is announced, by "inv".
constexpr size_t MAX_BLOCKS_BY_HEADER = 8;
// Peers get the last six blocks in this form, those of each network in its own.
constexpr size_t MAX_COMPACT_BLOCK_MESSAGES = 6 * NET_MAX;
constexpr uint64_t COMPACT_BLOCK_RANDOMIZER = 0x7d05c3f9a4be1268;
// More than the ids of 65,535 transactions and a proof take. The rest would be a coinbase of many outputs, in
// as many copies as there are peers.
constexpr size_t MAX_COMPACT_BLOCK_BYTES = 2'000'000;
constexpr std::chrono::microseconds TRICKLE_INTERVAL{1s};
// How many transactions go out at a time: somewhat more than full blocks take, and more when many wait.
constexpr size_t BASE_TRICKLE_SIZE = 100;
constexpr size_t EXTRA_PER_THOUSAND_WAITING = 5;
constexpr size_t MAX_TRICKLE_SIZE = 1'000;

// Whether a peer wants to hear of a transaction. The filter may be null and must be locked.
struct TransactionFilter {
    CFeeRatePerKvB min_fee_rate;
    BloomFilter* bloom_filter;

    bool Wants(const CTxMemPoolEntry& entry) const
    {
        const CTransaction& tx = entry.GetTx();
        // The fee is tested first because the Bloom filter may change when it matches, and a
        // transaction that isn't announced shouldn't change it.
        return entry.GetFee() >= min_fee_rate.FeeFor(FeeFilterSize(tx, entry.GetTxSize())) &&
               (!bloom_filter || bloom_filter->IsRelevantAndUpdate(tx));
    }
};

} // namespace

// Sends "inv" messages that are as long as they may be. What is left goes out at the end.
class PeerManagerImpl::InventorySender
{
public:
    InventorySender(CConnman& connman, CNode& node) : m_connman{connman}, m_node{node} {}
    ~InventorySender()
    {
        // The last, partly filled message goes out here, so the sender must not outlive the
        // connection manager and node it refers to.
        if (!m_items.empty()) Send();
    }
    InventorySender(const InventorySender&) = delete;
    InventorySender& operator=(const InventorySender&) = delete;

    void Add(uint32_t type, const uint256& hash)
    {
        m_items.emplace_back(type, hash);
        if (m_items.size() == MAX_INVENTORY_ITEMS) Send();
    }

private:
    void Send()
    {
        m_connman.PushMessage(m_node, MakeNetMessage(NetMsgType::INV, m_items));
        m_items.clear();
    }

    CConnman& m_connman;
    CNode& m_node;
    std::vector<CInv> m_items;
};

void PeerManagerImpl::AnnounceBlocks(CNode& node, Peer& peer, CNodeState& state)
{
    FATAL_CHECK(cs_main.IsHeld());
    // A header may have come since the peer announced its hash; resolving it now keeps us from
    // announcing a block that the peer has.
    ResolveAnnouncedBlock(peer.m_id);
    const UniqueLock lock{peer.m_block_inv_lock};
    if (peer.m_block_header_queue.empty()) return;
    if (!AnnounceByHeaders(node, peer, state, peer.m_block_header_queue)) {
        // Only queues the hash, for SendInventory to send. The last block stands for those before
        // it.
        AnnounceByInventory(peer, state, peer.m_block_header_queue.back());
    }
    peer.m_block_header_queue.clear();
}

// True means that nothing is left to announce, either because something was sent or because the
// peer has all the blocks. False makes AnnounceBlocks fall back to "inv".
bool PeerManagerImpl::AnnounceByHeaders(CNode& node, const Peer& peer, CNodeState& state,
                                        const std::vector<uint256>& hashes)
{
    FATAL_CHECK(cs_main.IsHeld());
    const bool wants_compact_block = state.m_high_bandwidth_compact && hashes.size() == 1;
    if (hashes.size() > MAX_BLOCKS_BY_HEADER) return false;
    if (!peer.m_wants_header_announcements && !wants_compact_block) return false;
    const std::optional<std::vector<const CBlockIndex*>> blocks = FindBlocksToAnnounce(state, hashes);
    if (!blocks) return false;
    if (blocks->empty()) return true;

    // Counts the blocks that the peer lacks, not the queued hashes: of three hashes with the first
    // two known, one block is left, and a high-bandwidth peer that also wants headers can get it
    // in compact form.
    const bool as_compact_block = blocks->size() == 1 && state.m_high_bandwidth_compact &&
                                  blocks->front()->nTx <= MAX_COMPACT_BLOCK_TXS;
    const bool sent = (as_compact_block && SendCompactBlock(node, *blocks->front())) ||
                      (peer.m_wants_header_announcements && SendHeaderAnnouncement(node, *blocks));
    // PeerKnowsBlock reads this, so the next block counts as connecting to what the peer has, even
    // before the peer answers.
    if (sent) state.m_best_header_sent = blocks->back();
    return sent;
}

std::optional<std::vector<const CBlockIndex*>>
PeerManagerImpl::FindBlocksToAnnounce(const CNodeState& state, const std::vector<uint256>& hashes) const
{
    FATAL_CHECK(cs_main.IsHeld());
    // No value means that headers won't do; an empty list means that the peer has everything.
    std::vector<const CBlockIndex*> blocks;
    const CBlockIndex* previous = nullptr;
    for (const uint256& hash : hashes) {
        const CBlockIndex* const block = m_chainman.m_tree.Find(hash);
        FATAL_CHECK(block != nullptr);
        if (!m_chainman.ActiveChain().Contains(*block)) return std::nullopt;
        // Hashes queued across a reorganization needn't follow one another, and headers with a gap
        // couldn't be connected.
        if (previous && block->pprev != previous) return std::nullopt;
        previous = block;
        if (blocks.empty()) {
            // Known blocks are skipped only at the start: with 100, 101 and 102 queued and 100
            // known, 101 and 102 remain. `previous` moves on for skipped blocks too, so the order
            // is checked across them.
            if (PeerKnowsBlock(state, *block)) continue;
            // The headers must connect to what the peer has.
            if (block->pprev && !PeerKnowsBlock(state, *block->pprev)) return std::nullopt;
        }
        blocks.push_back(block);
    }
    return blocks;
}

bool PeerManagerImpl::SendCompactBlock(CNode& node, const CBlockIndex& block)
{
    FATAL_CHECK(cs_main.IsHeld());
    const CSerializedNetMsg* const message =
        CompactBlockMessageOf(block.GetBlockHash(), block.DataFilePos(), node);
    if (!message) return false;
    LOG_DEBUG(LogCategory::NET, "SendMessages sending header-and-ids %s to peer=%d\n",
              block.GetBlockHash().ToString(), node.m_id);
    m_connman.PushMessage(node, CSerializedNetMsg{*message});
    return true;
}

// Builds the message once for a block and network and hands the kept one to later peers. The
// pointer leads into the container, whose oldest entry may be dropped by the next call, so it has
// to be used before that.
const CSerializedNetMsg*
PeerManagerImpl::CompactBlockMessageOf(const uint256& hash, const FlatFilePos& position, const CNode& node)
{
    const std::pair key{hash, node.ConnectedThroughNetwork()};
    auto known =
        std::ranges::find(m_compact_block_messages, key, [](const auto& entry) { return entry.first; });
    if (known == m_compact_block_messages.end()) {
        std::shared_ptr<const CBlock> block = BlockAtHand(hash);
        if (!block) block = ReadBlockForPeer(hash, position);
        // A failed read isn't remembered, so the next peer's turn tries again.
        if (!block) return nullptr;
        if (m_compact_block_messages.size() == MAX_COMPACT_BLOCK_MESSAGES)
            m_compact_block_messages.pop_front();
        m_compact_block_messages.emplace_back(key, MakeCompactBlockMessage(*block, node));
        known = std::prev(m_compact_block_messages.end());
    }
    // A message that is too large is kept with an empty type. Later peers then get null at once
    // instead of having the block read and encoded again.
    return known->second.m_type.empty() ? nullptr : &known->second;
}

// The number in it would show that addresses of several networks belong to one node.
CSerializedNetMsg PeerManagerImpl::MakeCompactBlockMessage(const CBlock& block, const CNode& node) const
{
    const uint256 hash = block.GetHash();
    // The same for all peers of a network, which lets them share one message, while the network
    // and the block both enter into it.
    const uint64_t nonce = m_connman.GetDeterministicRandomizer(COMPACT_BLOCK_RANDOMIZER)
                               .WriteWord(node.ConnectedThroughNetwork())
                               .Write({hash.data(), hash.size()})
                               .Finalize();
    CSerializedNetMsg message =
        MakeNetMessage(NetMsgType::CMPCTBLOCK, CBlockHeaderAndShortTxIDs{block, nonce});
    if (message.m_payload.size() > MAX_COMPACT_BLOCK_BYTES) return {};
    return message;
}

bool PeerManagerImpl::SendHeaderAnnouncement(CNode& node, const std::vector<const CBlockIndex*>& blocks)
{
    FATAL_CHECK(cs_main.IsHeld());
    std::vector<CBlockHeader> headers;
    uint64_t bytes = 0;
    // All headers or none: the caller notes the last block as sent, so a list cut short by a
    // missing header or the size limit would credit the peer with headers it didn't get.
    for (const CBlockIndex* const block : blocks) {
        std::optional<CBlockHeader> header = m_chainman.m_blockman.BuildHeader(*block);
        if (!header) return false;
        bytes += GetSerializedSize(*header);
        if (node.m_version >= HEADERS_BYTE_LIMIT_VERSION && bytes > m_options.max_headers_bytes) return false;
        headers.push_back(std::move(*header));
    }
    if (blocks.size() > 1) {
        LOG_DEBUG(LogCategory::NET, "SendMessages: %u headers, range (%s, %s), to peer=%d\n", blocks.size(),
                  blocks.front()->GetBlockHash().ToString(), blocks.back()->GetBlockHash().ToString(),
                  node.m_id);
    } else {
        LOG_DEBUG(LogCategory::NET, "SendMessages: sending header %s to peer=%d\n",
                  blocks.front()->GetBlockHash().ToString(), node.m_id);
    }
    m_connman.PushMessage(node, MakeHeadersMessage(headers));
    return true;
}

void PeerManagerImpl::AnnounceByInventory(Peer& peer, const CNodeState& state, const uint256& hash)
{
    const CBlockIndex* const block = m_chainman.m_tree.Find(hash);
    FATAL_CHECK(block != nullptr);
    // The block may have left the active chain since it was queued; it is announced all the same.
    if (!m_chainman.ActiveChain().Contains(*block)) {
        LOG_DEBUG(LogCategory::NET, "Announcing block %s not on main chain (tip=%s)\n", hash.ToString(),
                  m_chainman.ActiveTip()->GetBlockHash().ToString());
    }
    if (PeerKnowsBlock(state, *block)) return;
    peer.m_block_inv_queue.push_back(hash);
    LOG_DEBUG(LogCategory::NET, "SendMessages: sending inv peer=%d hash=%s\n", peer.m_id, hash.ToString());
}

void PeerManagerImpl::SendInventory(CNode& node, Peer& peer, std::chrono::microseconds now)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Declared before the locks below, so it is destroyed after them, and the last "inv" goes out
    // without the mempool being locked. On the early return it sends the blocks alone.
    InventorySender sender{m_connman, node};
    {
        const UniqueLock lock{peer.m_block_inv_lock};
        for (const uint256& hash : peer.m_block_inv_queue) sender.Add(MSG_BLOCK, hash);
        peer.m_block_inv_queue.clear();
    }
    TxRelayState* const tx_relay = TxRelayOf(peer);
    // Takes the inventory lock itself and gives it back, which is why it is asked before that lock
    // is taken below. The blocks above don't wait for this time.
    if (!tx_relay || !IsTimeToTrickle(node, *tx_relay, now)) return;

    const UniqueLock mempool_lock{m_mempool.cs_mempool};
    const UniqueLock inventory_lock{tx_relay->m_inventory_lock};
    const UniqueLock filter_lock{tx_relay->m_filter_lock};
    if (!tx_relay->m_relay_requested) tx_relay->m_inventory_queue.Clear();
    if (std::exchange(tx_relay->m_mempool_requested, false)) {
        AnnounceMempool(*tx_relay, peer.m_wtxid_announce, sender);
    }
    AnnounceTransactions(*tx_relay, peer.m_wtxid_announce, sender);
    // From now on the peer may ask for everything that is here.
    tx_relay->m_last_inv_mempool_sequence = m_mempool.GetSequence();
}

bool PeerManagerImpl::IsTimeToTrickle(const CNode& node, TxRelayState& tx_relay,
                                      std::chrono::microseconds now)
{
    const UniqueLock lock{tx_relay.m_inventory_lock};
    if (tx_relay.m_next_inventory_time >= now) return node.HasPermission(NetPermissionFlags::NoBan);
    if (!node.IsInbound()) {
        tx_relay.m_next_inventory_time = now + m_rng.RandExponentialDuration(TRICKLE_INTERVAL);
        return true;
    }
    // Who connects to us many times learns no more by it: all of them are told at the same time. Those of
    // another network are not, or they would know that it is the same node.
    std::chrono::microseconds& next_time = m_next_inbound_inventory_times[node.ConnectedThroughNetwork()];
    // The first peer to come after the shared time draws the next one, the others adopt it. With a
    // shared time of 5.0 s, a peer at 5.2 s may draw 6.1 s; another at 5.3 s finds that time
    // ahead, takes it over, and is served too.
    if (next_time < now) next_time = now + m_rng.RandExponentialDuration(TRICKLE_INTERVAL);
    tx_relay.m_next_inventory_time = next_time;
    return true;
}

void PeerManagerImpl::AnnounceMempool(TxRelayState& tx_relay, bool by_wtxid, InventorySender& sender)
{
    const TransactionFilter filter{CFeeRatePerKvB{tx_relay.m_peer_fee_filter},
                                   tx_relay.m_connection_filter.get()};
    // What is queued will be met again in the mempool below, or is no longer there.
    tx_relay.m_inventory_queue.Clear();
    for (const CTxMemPoolEntry* const entry : m_mempool.GetSortedEntries()) {
        const uint256& id = by_wtxid ? entry->GetWtxid() : entry->GetTxid();
        if (!filter.Wants(*entry)) continue;
        // Marked under the name that AnnounceTransactions looks up, so that it doesn't announce
        // the same transaction again.
        tx_relay.m_known_inventory.Insert(m_lost_transactions.NameOf(id));
        sender.Add(by_wtxid ? MSG_WTX : MSG_TX, id);
    }
}

void PeerManagerImpl::AnnounceTransactions(TxRelayState& tx_relay, bool by_wtxid, InventorySender& sender)
{
    AnnouncementQueue& queue = tx_relay.m_inventory_queue;
    const CBlockIndex* const tip = m_chainman.ActiveTip();
    if (std::exchange(tx_relay.m_inventory_queue_tip, tip) != tip) queue.Reorder(m_mempool);

    const TransactionFilter filter{CFeeRatePerKvB{tx_relay.m_peer_fee_filter},
                                   tx_relay.m_connection_filter.get()};
    // Whole thousands count: 999 waiting give 100, 10,000 give 150, and from 180,000 on it stays
    // at 1,000.
    const size_t limit =
        std::min(BASE_TRICKLE_SIZE + EXTRA_PER_THOUSAND_WAITING * (queue.Size() / 1'000), MAX_TRICKLE_SIZE);
    const bool is_crowded = queue.Size() > 2 * limit;
    for (size_t sent = 0; sent < limit;) {
        // Strangers can outbid everybody with payments that they replace each second, and pay for the last
        // alone.
        const bool by_age = is_crowded && sent % 4 == 3;
        const CTxMemPoolEntry* entry = by_age ? queue.TakeOldest(m_mempool) : nullptr;
        if (!entry) entry = queue.TakeNext(m_mempool);
        if (!entry) return;
        const uint256& id = by_wtxid ? entry->GetWtxid() : entry->GetTxid();
        const uint256 name = m_lost_transactions.NameOf(id);
        // The entry has left the queue already, so one that the peer knows or doesn't want is
        // dropped from it without using up the limit.
        if (tx_relay.m_known_inventory.Contains(name) || !filter.Wants(*entry)) continue;
        sender.Add(by_wtxid ? MSG_WTX : MSG_TX, id);
        tx_relay.m_known_inventory.Insert(name);
        ++sent;
    }
}
