#include "validation/block_script_checks.h"

#include "chain/coins.h"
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
      m_begun(block.vtx.size()), m_queue{m_are_wanted && chainman.GetCheckQueue().HasWorkers()
                                             ? &chainman.GetCheckQueue()
                                             : nullptr},
      m_txdata(block.vtx.size()), m_queue_guard{m_queue}
{
}

void BlockScriptChecks::BeginAhead(const CCoinsViewCache& coins)
{
    if (!m_queue) return;
    for (size_t i = 1; i < m_block.vtx.size(); ++i) {
        if (!coins.HaveAllInputs(*m_block.vtx[i])) continue;
        TxValidationState unused; // queueing does not fail
        Begin(i, coins, unused);
    }
    QueueChecks();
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
    if (m_new_checks.size() >= CHECKS_PER_PUSH) QueueChecks();
    return true;
}

void BlockScriptChecks::QueueChecks()
{
    m_queue_guard.Push(std::move(m_new_checks));
    m_new_checks.clear();
}

std::optional<ScriptCheckFailure> BlockScriptChecks::Finish()
{
    QueueChecks();
    return m_queue_guard.Finish();
}
