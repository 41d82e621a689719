/*
 * Serves mining clients from the node's context. MinerImpl answers questions about the tip, waits
 * for a new one and builds templates; each template goes into a BlockTemplateImpl, which keeps it
 * unchanged and can later submit a solved copy to validation. Waiting rests on
 * KernelNotifications, whose mutex and condition variable it shares, while the tip that is
 * returned comes from the chainstate under cs_main.
 */
#include "chain/block_index.h"
#include "common/args.h"
#include "consensus/block_checks.h"
#include "consensus/merkle.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "node/interface_makers.h"
#include "node/kernel_notifications.h"
#include "node/mining_interface.h"
#include "node/node_context.h"
#include "util/checks.h"
#include "util/interrupts.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <utility>

namespace node {
namespace {

class BlockTemplateImpl final : public interfaces::BlockTemplate
{
public:
    BlockTemplateImpl(std::unique_ptr<AssembledBlockTemplate> assembled, ChainstateManager& chainman)
        : m_template{std::move(assembled)}, m_chainman{chainman}
    {
        // The other methods use the template without a check.
        FATAL_CHECK(m_template);
    }

    CBlockHeader header() override { return m_template->block; }
    CBlock block() override { return m_template->block; }
    std::vector<CAmount> txFees() override { return m_template->transaction_fees; }
    std::vector<int64_t> txSigopsCosts() override { return m_template->transaction_sigop_costs; }
    TransactionRef coinbaseTx() override { return m_template->block.vtx.front(); }
    std::vector<unsigned char> coinbaseCommitment() override { return m_template->coinbase_commitment; }
    int witnessCommitmentIndex() override
    {
        const std::optional<size_t> output = FindWitnessCommitment(m_template->block);
        return output ? static_cast<int>(*output) : -1;
    }
    // Position 0 is the coinbase. With this path a miner can recompute the merkle root after
    // changing the coinbase, without the other transactions.
    std::vector<uint256> coinbaseMerklePath() override { return ComputeTxMerklePath(m_template->block, 0); }

    bool submitSolvedBlock(uint32_t version, uint32_t time, uint32_t nonce, TransactionRef coinbase) override
    {
        // Works on a copy, so the template stays as it was and can be submitted again with another
        // solution.
        const auto block = std::make_shared<CBlock>(m_template->block);
        if (block->vtx.empty()) block->vtx.emplace_back();
        block->vtx.front() = std::move(coinbase);
        block->nVersion = static_cast<int32_t>(version);
        block->nTime = time;
        block->nNonce = nonce;
        // Must follow the replacement of the coinbase, whose hash goes into the root.
        block->hashMerkleRoot = ComputeBlockMerkleRoot(*block);
        return m_chainman.ProcessNewBlock(block, /*force_processing=*/true, /*min_pow_checked=*/true,
                                          /*new_block=*/nullptr);
    }

private:
    const std::unique_ptr<const AssembledBlockTemplate> m_template;
    ChainstateManager& m_chainman;
};

class MinerImpl final : public interfaces::Mining
{
public:
    explicit MinerImpl(const NodeContext& node) : m_node{node} {}

    bool isTestNetwork() override { return chainman().GetParams().chainType != ChainType::MAIN; }
    bool inInitialBlockDownload() override { return chainman().IsInitialBlockDownload(); }

    std::optional<BlockHashAndHeight> getTip() override
    {
        const UniqueLock lock{cs_main};
        const CBlockIndex* tip = chainman().ActiveTip();
        if (!tip) return std::nullopt;
        return BlockHashAndHeight{tip->GetBlockHash(), tip->nHeight};
    }

    BlockHashAndHeight waitForTipChange(const uint256& current_tip, MillisecondsDouble timeout) override
    {
        // A longer time would not fit the clock.
        constexpr MillisecondsDouble LONGEST = std::chrono::years{100};
        // A fixed deadline keeps early wakeups from prolonging the wait. Rounding up keeps it from
        // ending early: 0.5 milliseconds become 500000 nanoseconds.
        const auto deadline = std::chrono::steady_clock::now() +
                              std::chrono::ceil<std::chrono::nanoseconds>(std::min(timeout, LONGEST));
        FATAL_CHECK(m_node.notifications);
        KernelNotifications& notifications = *m_node.notifications;
        {
            UniqueLock lock{notifications.m_tip_block_mutex};
            // The condition is checked before the first sleep, so a tip that already differs
            // returns at once. No tip at all does not count as a change.
            notifications.m_tip_block_cv.wait_until(
                lock, deadline, [&]() REQUIRES(notifications.m_tip_block_mutex) {
                    const std::optional<uint256> tip = notifications.TipBlock();
                    return (tip && *tip != current_tip) || chainman().m_interrupt.IsSet();
                });
        }
        // Read afresh once the tip mutex is released, so that it is not held while getTip takes
        // cs_main. The result may be newer than the tip that ended the wait, or still current_tip
        // after a timeout.
        return getTip().value();
    }

    std::unique_ptr<interfaces::BlockTemplate> createNewBlock(const BlockTemplateRequest& request) override
    {
        FATAL_CHECK(m_node.args);
        // The request comes first, and the node's arguments are then applied on top of it.
        BlockTemplateBuilder::Options options{request};
        ApplyArgsManOptions(*m_node.args, options);
        BlockTemplateBuilder builder{chainman().GetActiveChainstate(), m_node.mempool.get(), options};
        return std::make_unique<BlockTemplateImpl>(builder.CreateNewBlock(), chainman());
    }

private:
    // Looks in the context at each call instead of keeping a reference, so the MinerImpl may be
    // made before the context has its chainman.
    ChainstateManager& chainman() const
    {
        FATAL_CHECK(m_node.chainman);
        return *m_node.chainman;
    }

    const NodeContext& m_node;
};

} // namespace
} // namespace node

std::unique_ptr<interfaces::Mining> MakeMining(node::NodeContext& context)
{
    return std::make_unique<node::MinerImpl>(context);
}
