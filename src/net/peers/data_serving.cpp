// Answers to "getdata".
#include "net/peers/peer_manager_impl.h"

#include "filters/merkle_block.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/relay/compact_blocks.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

using namespace std::chrono_literals;

namespace {

// Older blocks count against the upload budget first.
constexpr std::chrono::seconds HISTORICAL_BLOCK_AGE{7 * 24h};
// A node that prunes keeps 288 blocks; two more allow for blocks that are on their way.
constexpr int MAX_PRUNED_SERVICE_DEPTH = 290;
// As many as a node asks for at once. Other peers have their turn before the rest of a longer list.
constexpr std::ptrdiff_t MAX_TRANSACTIONS_PER_TURN = 1'000;
constexpr size_t LARGE_TRANSACTION_BYTES = 1'000'000;
// The mempool of whoever asks for an older block is no help in putting it together.
constexpr int MAX_COMPACT_BLOCK_DEPTH = 5;

bool IsBlockItem(const CInv& item)
{
    return item.type == MSG_BLOCK || item.type == MSG_MERKLEBLOCK || item.type == MSG_CMPCTBLOCK ||
           item.type == MSG_WITNESS_BLOCK;
}

bool HasFilter(const TxRelayState* tx_relay)
{
    if (!tx_relay) return false;
    const UniqueLock lock{tx_relay->m_filter_lock};
    return tx_relay->m_connection_filter != nullptr;
}

bool IsLarge(const CTransaction& tx)
{
    // A million outputs are not worth counting byte by byte.
    constexpr size_t LEAST_INPUT_BYTES = 41;
    constexpr size_t LEAST_OUTPUT_BYTES = 9;
    const size_t least_bytes = tx.vin.size() * LEAST_INPUT_BYTES + tx.vout.size() * LEAST_OUTPUT_BYTES;
    return least_bytes >= LARGE_TRANSACTION_BYTES ||
           GetSerializedSize(tx, WITH_WITNESS) >= LARGE_TRANSACTION_BYTES;
}

} // namespace

struct PeerManagerImpl::ServableBlock {
    const CBlockIndex* index;
    FlatFilePos position;
    bool as_compact_block;
};

void PeerManagerImpl::ProcessGetDataQueue(CNode& node, Peer& peer, const std::atomic<bool>& interrupt)
{
    const TxRelayState* const tx_relay = TxRelayOf(peer);
    std::deque<CInv>& queue = peer.m_getdata_queue;
    auto next = queue.cbegin();
    const auto end_of_turn = next + std::min(std::ssize(queue), MAX_TRANSACTIONS_PER_TURN);
    std::vector<CInv> not_found;
    for (; next != end_of_turn && next->IsGenTxMsg() && !node.m_pause_send; ++next) {
        if (interrupt) return;
        if (!tx_relay) continue;
        const TransactionRef tx = FindRelayTransaction(*tx_relay, ToGenTxid(*next));
        const bool is_large = tx && IsLarge(*tx);
        // All peers ask at once for what is new. Who finds no memory left gets it from somebody else.
        if (tx && (!is_large || m_connman.HasMemoryForBlock(node))) {
            SendTransaction(node, *tx, *next);
        } else {
            not_found.push_back(*next);
        }
    }
    // Blocks are large: one at a time.
    if (next != queue.cend() && !next->IsGenTxMsg() && !node.m_pause_send) {
        node.m_awaits_memory = false;
        if (!IsBlockItem(*next) || ProcessGetBlockData(node, peer, *next)) ++next;
    }
    queue.erase(queue.cbegin(), next);
    if (!not_found.empty()) m_connman.PushMessage(node, MakeNetMessage(NetMsgType::NOTFOUND, not_found));
}

void PeerManagerImpl::SendTransaction(CNode& node, const CTransaction& tx, const CInv& item)
{
    const TxWitnessParams& params = item.type == MSG_TX ? WITHOUT_WITNESS : WITH_WITNESS;
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::TX, WithParams(params, tx)));
    m_mempool.RemoveUnbroadcastTx(tx.GetHash());
}

TransactionRef PeerManagerImpl::FindRelayTransaction(const TxRelayState& tx_relay, const GenTxid& id)
{
    uint64_t last_sequence;
    {
        const UniqueLock lock{tx_relay.m_inventory_lock};
        last_sequence = tx_relay.m_last_inv_mempool_sequence;
    }
    if (TransactionRef tx = m_mempool.InfoForRelay(id, last_sequence).tx) return tx;
    return m_recent_block.FindTransaction(id.GetHash());
}

bool PeerManagerImpl::ProcessGetBlockData(CNode& node, Peer& peer, const CInv& item)
{
    if (AwaitsActivation(item.hash)) ActivateRecentBlock();
    std::optional<ServableBlock> found = FindServableBlock(node, peer, item);
    if (!found) {
        // An operator may have barred what was just announced. The peer then asks again, or somebody else.
        if (!node.IsDisconnecting()) {
            m_connman.PushMessage(node, MakeNetMessage(NetMsgType::NOTFOUND, std::vector{item}));
        }
        return true;
    }
    const bool as_compact_block = found->as_compact_block && item.type == MSG_CMPCTBLOCK;
    found->as_compact_block =
        as_compact_block && CompactBlockMessageOf(item.hash, found->position, node) != nullptr;
    const bool is_whole_block = !found->as_compact_block;
    node.m_awaits_memory = is_whole_block && !m_connman.HasMemoryForBlock(node);
    if (node.m_awaits_memory) return false;
    if (!SendBlock(node, peer, item, *found)) {
        const bool was_pruned = [&] {
            const UniqueLock lock{cs_main};
            return m_chainman.m_blockman.IsBlockDataPruned(*found->index);
        }();
        if (was_pruned) {
            node.Disconnect("Block was pruned before it could be read");
        } else {
            node.Disconnect("Cannot load block from disk", LogLevel::Error);
        }
        return true;
    }
    peer.m_last_block_time = SteadyNow();

    {
        const UniqueLock lock{peer.m_block_inv_lock};
        if (item.hash != peer.m_getblocks_continuation) return true;
        peer.m_getblocks_continuation.SetNull();
    }
    // That was the last block of a long list: the tip makes the peer ask for the rest.
    const UniqueLock lock{cs_main};
    const std::vector<CInv> tip{{MSG_BLOCK, m_chainman.ActiveTip()->GetBlockHash()}};
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::INV, tip));
    return true;
}

// Whether the block came in, but had no chance yet to get onto the active chain.
bool PeerManagerImpl::AwaitsActivation(const uint256& block_hash) const
{
    const UniqueLock lock{cs_main};
    const CBlockIndex* const index = m_chainman.m_tree.Find(block_hash);
    return index && index->HaveNumChainTxs() && index->IsValid(BLOCK_VALID_TREE) &&
           !index->IsValid(BLOCK_VALID_SCRIPTS);
}

std::optional<PeerManagerImpl::ServableBlock>
PeerManagerImpl::FindServableBlock(CNode& node, const Peer& peer, const CInv& item) const
{
    const UniqueLock lock{cs_main};
    const CBlockIndex* const index = m_chainman.m_tree.Find(item.hash);
    if (!index) return std::nullopt;
    if (!MayServeBlock(*index)) {
        LOG_DEBUG(
            LogCategory::NET,
            "ProcessGetBlockData: ignoring request from peer=%i for old block that isn't in the main chain\n",
            node.m_id);
        return std::nullopt;
    }

    const CBlockIndex* const best_header = m_chainman.m_tree.BestHeader();
    const bool is_historical =
        item.type == MSG_MERKLEBLOCK ||
        (best_header && best_header->GetBlockTime() - index->GetBlockTime() > HISTORICAL_BLOCK_AGE.count());
    if (is_historical && !node.HasPermission(NetPermissionFlags::Download) &&
        m_connman.GetUploadBudget().IsReached(/*for_old_blocks=*/true)) {
        node.Disconnect("historical block serving limit reached");
        return std::nullopt;
    }
    // Which old blocks are still there would tell nodes apart.
    const bool serves_only_recent_blocks =
        (peer.m_services_offered & (NODE_NETWORK | NODE_NETWORK_LIMITED)) == NODE_NETWORK_LIMITED;
    const int depth = m_chainman.ActiveTip()->nHeight - index->nHeight;
    if (serves_only_recent_blocks && depth > MAX_PRUNED_SERVICE_DEPTH &&
        !node.HasPermission(NetPermissionFlags::NoBan)) {
        node.Disconnect("Ignore block request below NODE_NETWORK_LIMITED threshold");
        return std::nullopt;
    }
    if (!(index->nStatus & BLOCK_HAVE_DATA)) return std::nullopt;
    const bool as_compact_block =
        TipIsRecent() && depth <= MAX_COMPACT_BLOCK_DEPTH && index->nTx <= MAX_COMPACT_BLOCK_TXS;
    return ServableBlock{index, index->DataFilePos(), as_compact_block};
}

bool PeerManagerImpl::SendBlock(CNode& node, const Peer& peer, const CInv& item, const ServableBlock& found)
{
    if (found.as_compact_block) {
        m_connman.PushMessage(node,
                              CSerializedNetMsg{*CompactBlockMessageOf(item.hash, found.position, node)});
        return true;
    }
    // Nothing is sent then, and whoever asks could have all blocks read for it.
    if (item.type == MSG_MERKLEBLOCK && !HasFilter(TxRelayOf(peer))) return true;
    std::shared_ptr<const CBlock> block = BlockAtHand(item.hash);
    if (!block && item.type == MSG_WITNESS_BLOCK) {
        // Files hold blocks as they are sent.
        CSerializedNetMsg message{.m_payload = {}, .m_type = std::string{NetMsgType::BLOCK}};
        if (!m_chainman.m_blockman.ReadRawBlock(message.m_payload, found.position)) return false;
        m_connman.PushMessage(node, std::move(message));
        return true;
    }
    if (!block) block = ReadBlockForPeer(item.hash, found.position);
    if (!block) return false;

    if (item.type == MSG_MERKLEBLOCK) {
        SendFilteredBlock(node, peer, *block);
    } else {
        const TxWitnessParams& params = item.type == MSG_BLOCK ? WITHOUT_WITNESS : WITH_WITNESS;
        m_connman.PushMessage(node, MakeNetMessage(NetMsgType::BLOCK, WithParams(params, *block)));
    }
    return true;
}

std::shared_ptr<const CBlock> PeerManagerImpl::BlockAtHand(const uint256& hash)
{
    if (m_last_read_block.first == hash) return m_last_read_block.second;
    return m_recent_block.Find(hash);
}

std::shared_ptr<const CBlock> PeerManagerImpl::ReadBlockForPeer(const uint256& hash,
                                                                const FlatFilePos& position)
{
    const auto block = std::make_shared<CBlock>();
    if (!m_chainman.m_blockman.ReadBlock(*block, position)) return nullptr;
    m_last_read_block = {hash, block};
    return block;
}

void PeerManagerImpl::SendFilteredBlock(CNode& node, const Peer& peer, const CBlock& block)
{
    const TxRelayState& tx_relay = *TxRelayOf(peer);
    MerkleBlock merkle_block;
    {
        const UniqueLock lock{tx_relay.m_filter_lock};
        merkle_block = MerkleBlock{block, tx_relay.m_connection_filter.get(), nullptr};
    }
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::MERKLEBLOCK, merkle_block));
    // The peer cannot ask for these: it learns only their ids, and they are not in the mempool.
    for (const auto& [position, txid] : merkle_block.matched_transactions) {
        m_connman.PushMessage(
            node, MakeNetMessage(NetMsgType::TX, WithParams(WITHOUT_WITNESS, *block.vtx[position])));
    }
}
