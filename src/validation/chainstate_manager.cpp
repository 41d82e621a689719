/*
 * Holds the validation settings and the active chainstate, and answers what the rest of the node
 * asks about them: whether the initial download is over, how far verification has come, which
 * header is best. The constructor fills the gaps in the options from the chain parameters, and the
 * getters rely on that. Most state is guarded by cs_main; some methods take it themselves, others
 * abort when the caller does not hold it. Two members remember earlier answers: m_left_ibd, which
 * never goes back, and m_announced_header, which keeps a header from being announced twice in a
 * row.
 */
#include "validation/chainstate_manager.h"

#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "system/fast_random.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/interrupts.h"

#include <algorithm>
#include <utility>

namespace {

constexpr size_t SCRIPT_CHECK_BATCH_SIZE = 128;

// Fills only what the caller left unset. A value that was given stays, even a zero work or a null
// hash, which is why these fields are optional instead of having a special value.
ChainstateManagerOptions CompleteOptions(ChainstateManagerOptions options)
{
    const ChainParams& params = options.chain_params;
    if (!options.check_block_index) options.check_block_index = params.defaultConsistencyChecks;
    if (!options.minimum_chain_work) {
        options.minimum_chain_work = ToArith256(params.consensus.nMinimumChainWork);
    }
    if (!options.assumed_valid_block) options.assumed_valid_block = params.consensus.defaultAssumeValid;
    return options;
}

} // namespace

// Members are initialised in the order of their declaration, so m_options must stay declared
// before the cache and the queue that read it. The number of script threads is clamped: -3 becomes
// 0, and too many become MAX_SCRIPT_CHECK_THREADS.
ChainstateManager::ChainstateManager(const ShutdownSignal& interrupt, ChainstateManagerOptions options,
                                     node::BlockManagerOptions blockman_options)
    : m_interrupt{interrupt}, m_options{CompleteOptions(std::move(options))},
      m_blockman{interrupt, std::move(blockman_options)}, m_validation_cache{m_options.script_cache_bytes,
                                                                             m_options.sig_cache_bytes},
      m_script_check_queue{SCRIPT_CHECK_BATCH_SIZE,
                           std::clamp(m_options.script_check_threads, 0, MAX_SCRIPT_CHECK_THREADS)}
{
}

ChainstateManager::~ChainstateManager()
{
    const UniqueLock lock{cs_main};
    m_versionbits_cache.Reset();
}

const arith_uint256& ChainstateManager::MinimumChainWork() const
{
    // CompleteOptions has set it, so this fails only if that step is left out.
    FATAL_CHECK(m_options.minimum_chain_work);
    return *m_options.minimum_chain_work;
}

const uint256& ChainstateManager::AssumedValidBlock() const
{
    FATAL_CHECK(m_options.assumed_valid_block);
    return *m_options.assumed_valid_block;
}

// The lock protects the lookup, not the use of the result: the reference is good only until the
// chainstate is dropped.
Chainstate& ChainstateManager::GetActiveChainstate() const
{
    const UniqueLock lock{cs_main};
    FATAL_CHECK(m_active_chainstate);
    return *m_active_chainstate;
}

CBlockIndexChain& ChainstateManager::ActiveChain() const
{
    FATAL_CHECK(cs_main.IsHeld() && m_active_chainstate);
    return m_active_chainstate->m_chain;
}

bool ChainstateManager::IsInitialBlockDownload() const
{
    if (m_left_ibd) return false;
    const UniqueLock lock{cs_main};
    // Another thread may have settled the answer while this one waited for the lock.
    if (m_left_ibd) return false;
    if (m_blockman.IsImportingOrIndexing()) return true;
    const CBlockIndex* tip = ActiveTip();
    if (!tip || tip->nChainWork < MinimumChainWork()) return true;
    // With a limit of 86,400 seconds, a tip exactly that old counts as recent and one a second
    // older does not.
    if (tip->GetBlockTime() < GetMockableTimeSeconds() - m_options.tip_age_limit.count()) return true;
    LOG_INFO("Leaving InitialBlockDownload (latching to false)\n");
    // From here on the answer stays false, even if the tip grows old again, and needs no lock.
    m_left_ibd = true;
    return false;
}

double EstimateVerificationProgress(uint64_t chain_tx_count, int64_t block_time, const ChainTxStats& stats,
                                    int64_t now)
{
    // A clock that is behind says nothing about transactions to come.
    const auto since = [&](int64_t time) { return std::max<int64_t>(now - time, 0) * stats.txRate; };
    // Up to the known count, growth is reckoned from the statistics; beyond it, from the block
    // itself. With 1000 transactions at time 0, a rate of 2 and now at 100, the total is 1200, so
    // a block with 600 gives 0.5. A block with 1500 at time 50 gives 1500 / 1600, about 0.94.
    const double total = chain_tx_count <= stats.txCount ? stats.txCount + since(stats.nTime)
                                                         : chain_tx_count + since(block_time);
    return std::min(chain_tx_count / total, 1.0);
}

double ChainstateManager::GuessVerificationProgress(const CBlockIndex* entry) const
{
    FATAL_CHECK(cs_main.IsHeld());
    if (!entry) return 0.0;
    if (!entry->HaveNumChainTxs()) {
        LOG_DEBUG(LogCategory::VALIDATION,
                  "Block %d has unset m_chain_tx_count. Unable to estimate verification progress.\n",
                  entry->nHeight);
        return 0.0;
    }
    // Every block to come holds one at least. A young network has no other statistics.
    ChainTxStats stats = GetParams().chainTxData;
    // With a spacing of 600 seconds the rate is at least 1/600 per second, so the expected total
    // keeps growing even where the statistics say 0.
    stats.txRate = std::max(stats.txRate, 1.0 / static_cast<double>(GetParams().consensus.targetSpacing));
    const auto now = std::chrono::system_clock::now().time_since_epoch();
    return EstimateVerificationProgress(entry->m_chain_tx_count, entry->GetBlockTime(), stats,
                                        std::chrono::duration_cast<std::chrono::seconds>(now).count());
}

bool ChainstateManager::AnnounceHeaderTip()
{
    const CBlockIndex* header;
    bool in_initial_download;
    {
        const UniqueLock lock{cs_main};
        header = m_tree.BestHeader();
        // Both are null before there is a first header, so this also ends the call when there is
        // nothing to announce.
        if (header == m_announced_header) return false;
        in_initial_download = IsInitialBlockDownload();
        // Recorded before the lock is released, so that a second thread does not announce the same
        // header.
        m_announced_header = header;
    }
    // Called after the lock is released, so the application's handler does not hold up validation.
    GetNotifications().headerTipChanged(SyncStateFor(in_initial_download, m_blockman.m_blockfiles_indexed),
                                        header->nHeight, header->GetBlockTime(), /*presync=*/false);
    return true;
}

bool ChainstateManager::LoadBlockIndex()
{
    FATAL_CHECK(cs_main.IsHeld());
    // During a reindex the tree is rebuilt from the block files, so nothing is read from the
    // database and this counts as success.
    if (!m_blockman.m_blockfiles_indexed) return true;
    // A snapshot from an earlier run must have been detected by now, or its block hash would be
    // missing here.
    if (!m_blockman.LoadBlockIndexDB(SnapshotBlockhash())) return false;
    m_blockman.UnlinkAlreadyPrunedFiles();
    return true;
}

bool ChainstateManager::ShouldCheckBlockIndex() const
{
    FATAL_CHECK(m_options.check_block_index);
    const int32_t interval = *m_options.check_block_index;
    // Zero and negative values switch the check off, 1 means every call, and 100 means one call in
    // a hundred on average, drawn at random.
    return interval > 0 && (interval == 1 || FastRandomGenerator{}.UniformBelow(interval) == 0);
}

void ChainstateManager::CheckBlockIndex()
{
    // Drawn before locking, so that calls without a check do not wait for cs_main.
    if (!ShouldCheckBlockIndex()) return;
    const UniqueLock lock{cs_main};
    // A reindex knows no more than the genesis block before it connects the first one.
    if (ActiveChain().Height() < 0) {
        FATAL_CHECK(m_tree.Entries().size() <= 1);
        return;
    }
    m_tree.Check(m_blockman.m_have_pruned);
}

void ChainstateManager::DropChainstates()
{
    FATAL_CHECK(cs_main.IsHeld());
    m_ibd_chainstate.reset();
    m_snapshot_chainstate.reset();
    // Cleared with the objects it may point to, so that a later GetActiveChainstate aborts instead
    // of returning a dangling reference.
    m_active_chainstate = nullptr;
}
