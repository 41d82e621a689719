/*
 * Counts the signature checks a block's transactions ask for and runs their scripts, either in the
 * caller's thread or in batches on the worker queue. Work may start before the block's turn; the
 * later pass then skips what has begun and takes up the rest. With workers, a bad script may show
 * only when the queue is drained at the end, so success before that is provisional.
 */
#include "validation/block_script_checks.h"

#include "chain/coins.h"
#include "consensus/large_transactions.h"
#include "consensus/limits.h"
#include "consensus/p2qr_weight.h"
#include "consensus/transaction_inputs.h"
#include "validation/chainstate_manager.h"

#include <utility>

namespace {

// Waking the workers costs more than building a check.
constexpr size_t CHECKS_PER_PUSH = 32;

} // namespace

BlockScriptChecks::BlockScriptChecks(const CBlock& block, const CBlockIndex& entry,
                                     ChainstateManager& chainman, bool just_test)
    : m_block{block}, m_chainman{chainman}, m_just_test{just_test},
      m_are_wanted{!ScriptsAreAssumedValid(entry, chainman)}, m_flags{GetBlockScriptFlags(entry, chainman)},
      m_zeip3_active{entry.nHeight >= chainman.GetConsensus().nZEIP3ActivationHeight},
      m_begun(block.vtx.size()),
      m_counts(block.vtx.size()), m_queue{m_are_wanted && chainman.GetCheckQueue().HasWorkers()
                                              ? &chainman.GetCheckQueue()
                                              : nullptr},
      m_txdata(block.vtx.size()), m_queue_guard{m_queue}
{
}

void BlockScriptChecks::BeginAhead(const CCoinsViewCache& coins)
{
    // Without a queue the checks would run right here and hold up the caller.
    if (!m_queue) return;
    SignatureCounts total;
    // The coinbase at index 0 spends no coins.
    for (size_t i = 1; i < m_block.vtx.size(); ++i) {
        const CTransaction& tx = *m_block.vtx[i];
        // It may spend an output of this block or of one not yet connected. It stays unmarked, so
        // Check begins it later.
        if (!coins.HaveAllInputs(tx)) continue;
        // Such a block will fail, but only when its turn has come.
        if (IsTooLargeForItsInputs(tx, coins, m_zeip3_active)) break;
        total += CountSignatures(i, coins);
        // Tested before Begin, so the transaction that crosses a limit is not queued.
        if (total.sigop_cost > MAX_BLOCK_SIGOPS_COST || total.mldsa_verifications > MAX_MLDSA_VERIFICATIONS) {
            break;
        }
        TxValidationState unused; // queueing does not fail
        Begin(i, coins, unused);
    }
    QueueChecks();
}

const SignatureCounts& BlockScriptChecks::CountSignatures(size_t index, const CCoinsViewCache& coins)
{
    // Counted once: later calls return the kept value and do not look at the coins.
    std::optional<SignatureCounts>& counts = m_counts[index];
    if (!counts) {
        const CTransaction& tx = *m_block.vtx[index];
        counts = {TransactionSigOpCost(tx, coins, m_flags),
                  m_zeip3_active ? GetTransactionMLDSAVerificationCount(tx, coins, /*extended_limit=*/true)
                                 : 0};
    }
    return *counts;
}

bool BlockScriptChecks::Check(size_t index, const CCoinsViewCache& coins, TxValidationState& state)
{
    return !m_are_wanted || m_begun[index] || Begin(index, coins, state);
}

bool BlockScriptChecks::Begin(size_t index, const CCoinsViewCache& coins, TxValidationState& state)
{
    m_begun[index] = true;
    // What a block confirms is not looked up again: only a test keeps its results.
    if (!CheckInputScripts(*m_block.vtx[index], state, coins, m_flags, /*cache_signatures=*/m_just_test,
                           /*cache_full_result=*/m_just_test, m_txdata[index], m_chainman.m_validation_cache,
                           m_queue ? &m_new_checks : nullptr)) {
        return false;
    }
    // If two transactions bring 20 checks each, the first leaves 20 waiting and the second sends
    // all 40.
    if (m_new_checks.size() >= CHECKS_PER_PUSH) QueueChecks();
    return true;
}

void BlockScriptChecks::QueueChecks()
{
    m_queue_guard.Push(std::move(m_new_checks));
    // A moved-from vector has no specified contents, so it is emptied before reuse.
    m_new_checks.clear();
}

std::optional<ScriptCheckFailure> BlockScriptChecks::Finish()
{
    // The last batch may be smaller than CHECKS_PER_PUSH and still be waiting here.
    QueueChecks();
    return m_queue_guard.Finish();
}
