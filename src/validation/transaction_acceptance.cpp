/*
 * Offers transactions to the mempool and tells whether time locks would let one into the next
 * block. The accepting functions meet in OfferToMemoryPool, which runs the acceptor, drops the
 * coins that a refused transaction brought into the cache and then gives the chainstate an
 * occasion to flush. The lock functions judge by the block that would follow the tip:
 * CalculateLockPointsAtTip needs the coins, while SequenceLocksPassAtNextBlock can test its result
 * later without them.
 */
#include "validation/transaction_acceptance.h"

#include "consensus/limits.h"
#include "consensus/transaction_inputs.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "mempool/mempool_coins.h"
#include "util/checks.h"
#include "util/steady_time.h"
#include "validation/acceptance_steps.h"
#include "validation/chainstate_manager.h"

#include <algorithm>

namespace {

// The block that would follow, as far as locks look at it. It only points at the tip.
CBlockIndex MakeNextBlock(const CBlockIndex& tip)
{
    CBlockIndex block;
    // The cast is needed because pprev points to a block that is not const. The result must not
    // outlive the tip it points at.
    block.pprev = const_cast<CBlockIndex*>(&tip);
    block.nHeight = tip.nHeight + 1;
    return block;
}

// An unconfirmed coin counts as one of the next block; none when the view lacks an input.
std::optional<std::vector<int32_t>> FindCoinHeights(const CBlockIndex& tip, const CCoinsView& view,
                                                    const CTransaction& tx)
{
    std::vector<int32_t> heights(tx.vin.size());
    for (size_t i = 0; i < tx.vin.size(); ++i) {
        const std::optional<UnspentCoin> coin = view.LookupCoin(tx.vin[i].prevout);
        if (!coin) {
            LOG_INFO("ERROR: %s: Missing input %d in transaction '%s'\n", "CalculatePrevHeights", i,
                     tx.GetHash().GetHex());
            return std::nullopt;
        }
        // With the tip at 500, an unconfirmed coin counts as height 501, while one from block 480
        // keeps 480. The heights stand in the order of the inputs.
        heights[i] = coin->nHeight == MEMPOOL_COIN_HEIGHT ? tip.nHeight + 1 : coin->nHeight;
    }
    return heights;
}

MempoolAcceptResult OfferToMemoryPool(Chainstate& active_chainstate, const TransactionRef& tx,
                                      const MemPoolAcceptor::AcceptArgs& args)
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(active_chainstate.GetMempool() != nullptr);
    MemPoolAcceptor acceptor{*active_chainstate.GetMempool(), active_chainstate};
    MempoolAcceptResult result = acceptor.AcceptSingleTransaction(tx, args);
    // A flood of invalid transactions must not fill the coins cache.
    if (result.m_result_type != MempoolAcceptResult::ResultType::ACCEPTED) acceptor.UncacheCoins();

    BlockValidationState ignored;
    // The verdict is already made, so a failure of this flush does not change it. Coming after
    // UncacheCoins, it meets a cache without the coins of a refused transaction.
    active_chainstate.FlushStateToDisk(ignored, FlushMode::Periodic);
    return result;
}

} // namespace

MempoolAcceptResult AcceptToMemoryPool(Chainstate& active_chainstate, const TransactionRef& tx,
                                       int64_t accept_time, bool bypass_limits, bool test_accept)
{
    return OfferToMemoryPool(active_chainstate, tx,
                             MemPoolAcceptor::AcceptArgs::Single(accept_time, bypass_limits, test_accept));
}

MempoolAcceptResult TakeBackIntoMemoryPool(Chainstate& active_chainstate, const TransactionRef& tx,
                                           int64_t accept_time)
{
    return OfferToMemoryPool(
        active_chainstate, tx,
        {.accept_time = accept_time, .allow_replacement = true, .keeps_relatives = true});
}

MempoolAcceptResult ChainstateManager::SubmitTransaction(const TransactionRef& tx, bool test_accept)
{
    FATAL_CHECK(cs_main.IsHeld());
    Chainstate& chainstate = GetActiveChainstate();
    CTxMemPool* const mempool = chainstate.GetMempool();
    // OfferToMemoryPool would stop the node without a mempool; here the caller gets an ordinary
    // rejection instead.
    if (!mempool) {
        TxValidationState state;
        state.Invalid(TxValidationResult::TX_NO_POOL, "no-mempool");
        return MempoolAcceptResult::Rejected(state);
    }
    MempoolAcceptResult result =
        AcceptToMemoryPool(chainstate, tx, SteadySecondsNow().count(), /*bypass_limits=*/false, test_accept);
    const CBlockIndex* const tip = chainstate.m_chain.Tip();
    // Checked after refused and merely tested transactions, too, at the height of the next block.
    mempool->check(chainstate.CoinsTip(), chainstate.m_chain.Height() + 1,
                   GetConsensus().nZEIP3ActivationHeight, tip ? tip->MedianTimePast() : 0);
    return result;
}

std::optional<LockPoints> CalculateLockPointsAtTip(const CBlockIndex* tip, const CCoinsView& view,
                                                   const CTransaction& tx)
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(tip);
    std::optional<std::vector<int32_t>> heights = FindCoinHeights(*tip, view, tx);
    if (!heights) return std::nullopt;
    const CBlockIndex next = MakeNextBlock(*tip);
    const auto [height, time] = CalculateSequenceLocks(tx, LOCKTIME_ENFORCE_SEQUENCE, *heights, next);

    // Unconfirmed inputs carry the height of the next block, which does not exist yet, and are
    // left out. With the tip at 500, heights of 480, 490 and 501 give 490; if all are unconfirmed,
    // 0 remains and the first block of the chain is taken.
    int32_t highest_input = 0;
    for (const int32_t input_height : *heights) {
        if (input_height != next.nHeight) highest_input = std::max(highest_input, input_height);
    }
    const CBlockIndex* const max_input_block = tip->GetAncestor(highest_input);
    FATAL_CHECK(max_input_block);
    // The result rests on the chain up to max_input_block, so it holds only while that block is
    // part of the chain.
    return LockPoints{height, time, max_input_block};
}

bool IsFinalAtNextBlock(const CBlockIndex& tip, const CTransaction& tx)
{
    FATAL_CHECK(cs_main.IsHeld());
    // The next block has no time yet, so time locks are measured by the median time of the tip, as
    // BIP 113 has it.
    return IsFinalTransaction(tx, tip.nHeight + 1, tip.MedianTimePast());
}

// Looks only at the stored height and time. Whether the block in max_input_block is still in the
// chain is for the caller to know.
bool SequenceLocksPassAtNextBlock(const CBlockIndex* tip, const LockPoints& lock_points)
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(tip != nullptr);
    return CheckSequenceLockPair(MakeNextBlock(*tip), {lock_points.height, lock_points.time});
}
