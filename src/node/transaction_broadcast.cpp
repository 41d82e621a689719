/*
 * Brings a transaction into the mempool and out to the peers, and finds transactions again by
 * their id. The look at the coins, the look at the mempool and the submission share one hold of
 * cs_main, so the chain cannot change between them. Waiting for listeners and announcing come
 * after the lock is released. The lookup tries its sources in turn and returns at the first that
 * has the transaction.
 */
#include "node/transaction_broadcast.h"

#include "chain/block_index.h"
#include "index/transaction_index.h"
#include "kernel/cs_main.h"
#include "kernel/validation_signals.h"
#include "mempool/mempool.h"
#include "net/peers/peer_manager.h"
#include "node/node_context.h"
#include "storage/block_manager.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"
#include "validation/transaction_acceptance.h"

#include <algorithm>
#include <optional>

namespace {

TxSubmitError ErrorOf(const TxValidationState& state, std::string& error)
{
    error = state.ToString();
    // Refused, but not marked invalid: the state blames no rule that the transaction broke.
    if (!state.IsInvalid()) return TxSubmitError::MEMPOOL_ERROR;
    return state.GetResult() == TxValidationResult::TX_INPUTS_MISSING ? TxSubmitError::MISSING_INPUTS
                                                                      : TxSubmitError::MEMPOOL_REJECTED;
}

// Needs cs_main.
TxSubmitError SubmitToMempool(ChainstateManager& chainman, const TransactionRef& tx, std::string& error,
                              CAmount max_fee)
{
    // The fee is known only from an acceptance run, so with a limit a test run comes first.
    if (max_fee > 0) {
        const MempoolAcceptResult tested = chainman.SubmitTransaction(tx, /*test_accept=*/true);
        if (tested.m_result_type != MempoolAcceptResult::ResultType::ACCEPTED) {
            return ErrorOf(tested.m_tx_state, error);
        }
        // A fee equal to the limit still passes. `error` stays as it was here.
        if (*tested.m_fee_paid > max_fee) return TxSubmitError::MAX_FEE_EXCEEDED;
    }
    const MempoolAcceptResult result = chainman.SubmitTransaction(tx);
    if (result.m_result_type != MempoolAcceptResult::ResultType::ACCEPTED) {
        return ErrorOf(result.m_tx_state, error);
    }
    return TxSubmitError::OK;
}

} // namespace

namespace node {

TxSubmitError BroadcastTransaction(NodeContext& node, const TransactionRef& tx, std::string& error,
                                   CAmount max_fee, bool relay, bool wait_for_listeners)
{
    FATAL_CHECK(node.chainman);
    FATAL_CHECK(node.mempool);
    FATAL_CHECK(node.peerman);
    const uint256 txid = tx->GetHash();
    uint256 wtxid = tx->GetWitnessHash();
    bool is_new = false;
    {
        const UniqueLock lock{cs_main};
        const CCoinsViewCache& coins = node.chainman->GetActiveChainstate().CoinsTip();
        // One unspent output shows that the transaction is in the chain. One whose outputs are all
        // spent gets past this and is left to the mempool's checks.
        if (!FindAnyCoinOfTx(coins, txid, 0, static_cast<uint32_t>(tx->vout.size())).IsSpent()) {
            return TxSubmitError::ALREADY_IN_UTXO_SET;
        }
        if (const TransactionRef known = node.mempool->get(txid)) {
            // The mempool's copy may carry another witness under the same txid, so its hash is the
            // one to announce.
            wtxid = known->GetWitnessHash();
        } else {
            const TxSubmitError result = SubmitToMempool(*node.chainman, tx, error, max_fee);
            if (result != TxSubmitError::OK) return result;
            if (relay) node.mempool->AddUnbroadcastTx(txid);
            is_new = true;
        }
    }
    // Queued callbacks may need cs_main, so waiting inside the block above could last for ever.
    if (is_new && wait_for_listeners && node.validation_signals) {
        node.validation_signals->SyncWithValidationInterfaceQueue();
    }
    if (relay) node.peerman->AnnounceTransaction(txid, wtxid);
    return TxSubmitError::OK;
}

TransactionRef FindTransaction(const CBlockIndex* block, const CTxMemPool* mempool, const uint256& txid,
                               uint256& block_hash, const BlockManager& blockman)
{
    if (mempool && !block) {
        if (TransactionRef tx = mempool->get(txid)) return tx;
    }
    if (g_transaction_index) {
        // A block may just have taken it out of the mempool.
        if (!block) g_transaction_index->BlockUntilSyncedToCurrentChain();
        const std::optional<IndexedTransaction> found = g_transaction_index->FindTx(txid);
        // With a block given, a find in another block does not count, and the block itself is
        // read.
        if (found && (!block || block->GetBlockHash() == found->block_hash)) {
            block_hash = found->block_hash;
            return found->tx;
        }
    }
    CBlock contents;
    if (!block || !blockman.ReadBlock(contents, *block)) return nullptr;
    const auto tx = std::ranges::find(contents.vtx, txid, [](const auto& tx) { return tx->GetHash(); });
    if (tx == contents.vtx.end()) return nullptr;
    block_hash = block->GetBlockHash();
    return *tx;
}

} // namespace node
