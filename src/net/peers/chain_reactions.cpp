#include "chain/block_index.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/peers/peer_manager_impl.h"
#include "net/protocol_versions.h"
#include "net/relay/compact_blocks.h"
#include "net/relay/transaction_downloads.h"
#include "system/fast_random.h"
#include "util/steady_time.h"
#include "validation/chainstate_manager.h"

#include <algorithm>

namespace {

// After a longer reorganisation peers had better ask for headers.
constexpr size_t MAX_BLOCKS_TO_ANNOUNCE = 8;
constexpr std::chrono::seconds DEFAULT_STALLING_TIMEOUT{2};
constexpr double STALLING_TIMEOUT_DECAY = 0.85;

} // namespace

void PeerManagerImpl::UpdatedBlockTip(const CBlockIndex* new_tip, const CBlockIndex* fork,
                                      bool in_initial_download)
{
    StoreBestBlock(new_tip->nHeight, std::chrono::seconds{new_tip->GetBlockTime()});
    if (in_initial_download) return;

    std::vector<uint256> hashes;
    for (const CBlockIndex* block = new_tip; block && block != fork && hashes.size() < MAX_BLOCKS_TO_ANNOUNCE;
         block = block->pprev) {
        hashes.push_back(block->GetBlockHash());
    }
    for (const PeerRef& peer : AllPeers()) {
        const UniqueLock lock{peer->m_block_inv_lock};
        peer->m_block_header_queue.insert(peer->m_block_header_queue.end(), hashes.rbegin(), hashes.rend());
    }
    m_connman.WakeMessageHandler();
}

void PeerManagerImpl::ActiveTipChange(const CBlockIndex& /*new_tip*/, bool in_initial_download)
{
    if (in_initial_download) return;
    const UniqueLock lock{m_tx_download_lock};
    m_tx_download->ActiveTipChange();
}

// A full mempool throws out what it knew. Wallets send that again a day later, and must reach it then.
void PeerManagerImpl::TransactionRemovedFromMempool(const TransactionRef& tx, MemPoolRemovalReason /*reason*/,
                                                    uint64_t /*mempool_sequence*/)
{
    NoteLostTransaction(*tx);
}

void PeerManagerImpl::BlockConnected(ChainstateRole role, const std::shared_ptr<const CBlock>& block,
                                     const CBlockIndex* /*index*/)
{
    m_last_tip_update = SteadySecondsNow();

    std::chrono::seconds timeout = m_stalling_timeout;
    if (timeout != DEFAULT_STALLING_TIMEOUT) {
        const std::chrono::duration<double> lower = timeout * STALLING_TIMEOUT_DECAY;
        const auto new_timeout =
            std::max(std::chrono::duration_cast<std::chrono::seconds>(lower), DEFAULT_STALLING_TIMEOUT);
        if (m_stalling_timeout.compare_exchange_strong(timeout, new_timeout)) {
            LOG_DEBUG(LogCategory::NET, "Decreased stalling timeout to %d seconds\n", new_timeout.count());
        }
    }

    // What the background chainstate connects has long been known to the mempool.
    if (role == ChainstateRole::BACKGROUND) return;
    const UniqueLock lock{m_tx_download_lock};
    m_tx_download->BlockConnected(*block);
}

void PeerManagerImpl::BlockDisconnected(const std::shared_ptr<const CBlock>& block,
                                        const CBlockIndex* /*index*/)
{
    // Of a long chain of payments, every mempool takes back only the first ones. The others come again once
    // there is room for them, and must then go through the network a second time.
    for (const TransactionRef& tx : block->vtx) NoteLostTransaction(*tx);
    const UniqueLock lock{m_tx_download_lock};
    m_tx_download->BlockDisconnected();
}

void PeerManagerImpl::BlockChecked(const CBlock& block, const BlockValidationState& state)
{
    // The mempool may be locked: nothing here may take m_tx_download_lock.
    const UniqueLock lock{cs_main};
    const uint256 hash = block.GetHash();
    const auto source = m_block_sources.find(hash);
    if (source == m_block_sources.end()) return;
    const auto [peer_id, may_punish] = source->second;

    if (state.IsInvalid()) {
        if (State(peer_id)) MaybePunishNodeForBlock(peer_id, state, /*via_compact_block=*/!may_punish);
    } else if (state.IsValid() && m_block_requests.PeersAskedFor(hash).size() == m_block_requests.Count() &&
               !m_chainman.IsInitialBlockDownload()) {
        // We are up to date, and this peer was the first with the newest block.
        MaybeSetPeerAsAnnouncingHeaderAndIDs(peer_id);
    }
    m_block_sources.erase(source);
}

void PeerManagerImpl::NewPoWValidBlock(const CBlockIndex* index, const std::shared_ptr<const CBlock>& block)
{
    const UniqueLock lock{cs_main};
    if (index->nHeight <= m_highest_fast_announce) return;
    m_highest_fast_announce = index->nHeight;
    const uint256 hash = index->GetBlockHash();
    // Others are announced once they are the tip.
    const bool is_announced_now =
        index->nHeight >= m_chain_params.consensus.segwitHeight && block->vtx.size() <= MAX_COMPACT_BLOCK_TXS;
    m_recent_block.Set(hash, block);
    if (!is_announced_now) return;

    std::map<Network, CSerializedNetMsg> messages; // each made for the first peer that wants it
    m_connman.ForEachNode([&](CNode& node) {
        if (node.m_greatest_common_version < UNVALIDATED_COMPACT_BLOCKS_VERSION || node.IsDisconnecting())
            return;
        ResolveAnnouncedBlock(node.m_id);
        CNodeState& state = *State(node.m_id);
        if (!state.m_high_bandwidth_compact || PeerKnowsBlock(state, *index) ||
            !PeerKnowsBlock(state, *index->pprev)) {
            return;
        }
        const auto [entry, is_first] = messages.try_emplace(node.ConnectedThroughNetwork());
        CSerializedNetMsg& message = entry->second;
        if (is_first) message = MakeCompactBlockMessage(*block, node);
        if (message.m_type.empty()) return;
        LOG_DEBUG(LogCategory::NET, "%s sending header-and-ids %s to peer=%d\n",
                  "PeerManager::NewPoWValidBlock", hash.ToString(), node.m_id);
        m_connman.PushMessage(node, CSerializedNetMsg{message});
        state.m_best_header_sent = index;
    });
}
