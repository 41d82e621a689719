#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/peers/message_payloads.h"
#include "net/peers/peer_manager_impl.h"
#include "net/relay/compact_blocks.h"
#include "util/clock.h"
#include "validation/chainstate_manager.h"

#include <algorithm>

namespace {

// The only witness that an honest parent coinbase carries: the value that goes with its commitment.
constexpr size_t COINBASE_WITNESS_SIZE = 32;

bool IsPadded(const CTransaction& parent_coinbase)
{
    if (!parent_coinbase.HasWitness()) return false;
    const auto& stack = parent_coinbase.vin.front().scriptWitness.stack;
    return parent_coinbase.vin.size() != 1 || stack.size() != 1 ||
           stack.front().size() != COINBASE_WITNESS_SIZE;
}

// Nothing commits to the witness of a parent coinbase, so anybody could blow up a genuine block's header with
// it until the header is too large to be sent on. Gives the same block without what does not belong there.
std::shared_ptr<const CBlock> WithoutProofPadding(const std::shared_ptr<const CBlock>& block)
{
    if (!block->auxpow || !IsPadded(*block->auxpow->parentCoinbase)) return block;

    CMutableTransaction coinbase{*block->auxpow->parentCoinbase};
    for (CTxIn& input : coinbase.vin) {
        auto& stack = input.scriptWitness.stack;
        const bool starts_well = &input == &coinbase.vin.front() && !stack.empty() &&
                                 stack.front().size() == COINBASE_WITNESS_SIZE;
        stack.resize(starts_well ? 1 : 0);
    }
    auto proof = std::make_shared<CAuxPow>(*block->auxpow);
    proof->parentCoinbase = MakeTransactionRef(std::move(coinbase));
    auto cleaned = std::make_shared<CBlock>(*block);
    cleaned->auxpow = std::move(proof);
    return cleaned;
}

} // namespace

void PeerManagerImpl::ProcessBlock(CNode& node, const std::shared_ptr<const CBlock>& block,
                                   bool force_processing, bool min_pow_checked)
{
    const uint256 hash = block->GetHash();
    bool is_new = false;
    m_chainman.ProcessNewBlock(WithoutProofPadding(block), force_processing, min_pow_checked, &is_new);
    if (is_new) node.m_last_block_time = std::chrono::seconds{GetMockableTimeSeconds()};

    const UniqueLock lock{cs_main};
    if (is_new) {
        RemoveBlockRequest(hash);
    } else {
        m_block_sources.erase(hash);
    }
}

void PeerManagerImpl::ProcessCompactBlockTxns(CNode& node, Peer& peer, const BlockTxns& block_transactions)
{
    const uint256& hash = block_transactions.block_hash;
    const auto block = std::make_shared<CBlock>();
    {
        const UniqueLock lock{cs_main};
        const auto [first, last] = m_blocks_in_flight.equal_range(hash);
        const auto request = std::find_if(first, last, [&](const auto& entry) {
            return entry.second.first == node.m_id && entry.second.second->m_partial_block;
        });
        if (request == last) {
            LOG_DEBUG(LogCategory::NET, "Peer %d sent us block transactions for block we weren't expecting\n",
                      node.m_id);
            return;
        }
        const bool first_in_flight = first->second.first == node.m_id;

        switch (request->second.second->m_partial_block->FillBlock(*block, block_transactions.txs)) {
        case ReadStatus::INVALID:
            RemoveBlockRequest(hash, node.m_id);
            Misbehaving(peer, "invalid compact block/non-matching block transactions");
            return;
        case ReadStatus::FAILED:
            if (first_in_flight) {
                const std::vector<CInv> items{{BlockRequestType(peer), hash}};
                m_connman.PushMessage(node, MakeNetMessage(NetMsgType::GETDATA, items));
            } else {
                RemoveBlockRequest(hash, node.m_id);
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
            RemoveBlockRequest(hash, node.m_id);
            m_block_sources.try_emplace(hash, node.m_id, /*may_punish=*/false);
            break;
        }
    }
    ProcessBlock(node, block, /*force_processing=*/true, /*min_pow_checked=*/true);
}

void PeerManagerImpl::SendBlockTransactions(CNode& node, Peer& peer, const CBlock& block,
                                            const BlockTxnRequest& request)
{
    BlockTxns response{request.block_hash, {}};
    response.txs.reserve(request.positions.size());
    for (const uint16_t position : request.positions) {
        if (position >= block.vtx.size()) {
            Misbehaving(peer, "getblocktxn with out-of-bounds tx indices");
            return;
        }
        response.txs.push_back(block.vtx[position]);
    }
    m_connman.PushMessage(node, MakeNetMessage(NetMsgType::BLOCKTXN, response));
}
