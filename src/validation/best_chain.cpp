/*
 * Moves a chainstate to the candidate chain that ranks best. ActivateBestChain makes passes
 * through AdvanceChain and gives up cs_main between them; a pass takes steps, and a step
 * disconnects blocks down to the fork and then connects blocks towards the target. Each block
 * changes the coins in a view of its own, which is flushed into CoinsTip before m_chain gets the
 * new tip, so the two agree whenever a move has succeeded. Disconnected blocks are announced one
 * by one as they go, connected ones together after their step. Transactions of disconnected blocks
 * wait in a queue until the step is over and the mempool can be brought in line.
 */
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "kernel/validation_signals.h"
#include "logging/logger.h"
#include "mempool/mempool.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/interrupts.h"
#include "util/translation.h"
#include "validation/block_script_checks.h"
#include "validation/block_source.h"
#include "validation/chainstate_manager.h"
#include "validation/disconnected_transactions.h"

#include <algorithm>
#include <cmath>
#include <exception>
#include <ranges>
#include <utility>

namespace {

// So many blocks at most are listed for connection at a time.
constexpr int MAX_BLOCKS_LISTED = 32;
// With 10 callbacks waiting the activation goes on; with 11 it first lets the queue run empty.
constexpr size_t MAX_PENDING_EVENTS = 10;
// Listeners that need cs_main hear of a reorganisation only when it is over. Until then all its blocks would
// stay in memory, 32 MB each and more: only the first few do.
constexpr size_t MAX_BLOCKS_KEPT = 3;
// The scripts of a smaller block are checked before the workers are awake.
constexpr size_t MIN_TRANSACTIONS_AHEAD = 50;
// A background chainstate logs its tip only at heights that are multiples of this, such as 4,000
// and 6,000.
constexpr int BACKGROUND_LOG_INTERVAL = 2'000;
// A double, so that dividing a byte count keeps the fraction: 1,572,864 bytes are logged as
// 1.5MiB.
constexpr double MIB = 1 << 20;

void LogNewTip(const ChainstateManager& chainman, const CCoinsViewCache& coins, const CBlockIndex& tip,
               const char* prefix, const std::string& warning)
{
    // Work is logged as a power of two: a chain with twice the work shows a value that is higher
    // by 1.
    LOG_INFO("%sUpdateTip: new best=%s height=%d version=0x%08x log2_work=%f tx=%lu date='%s' progress=%f "
             "cache=%.1fMiB(%utxo)%s\n",
             prefix, tip.GetBlockHash().ToString(), tip.nHeight, tip.nVersion,
             std::log2(tip.nChainWork.ToDouble()), tip.m_chain_tx_count,
             FormatUtcDateTime(tip.GetBlockTime()), chainman.GuessVerificationProgress(&tip),
             coins.DynamicMemoryUsage() / MIB, coins.CachedCoinCount(),
             warning.empty() ? "" : tinyformat::formatString(" warning='%s'", warning));
}

// For the listeners, in place of a block that was not kept: it is read again just before their turn.
std::shared_ptr<const CBlock> ReadForListeners(ChainstateManager& chainman, const CBlockIndex& entry)
{
    FATAL_CHECK(cs_main.IsHeld());
    // The caller gets the block with its header only, and the callback later fills this same
    // object. That works because the callback is queued before the event that carries the block,
    // so the caller must ask for the block first and send the event afterwards.
    const auto block = std::make_shared<CBlock>();
    static_cast<CPureHeader&>(*block) = entry.GetPureHeader();
    // The position is copied now, while cs_main is held, so the callback need not look at the
    // index entry later. The captured pointer keeps the block alive until then; chainman is
    // captured by reference and has to outlive the queue.
    chainman.GetSignals()->EnqueueCallback([&chainman, block, position = entry.DataFilePos()] {
        if (chainman.m_blockman.ReadBlock(*block, position)) return;
        // None may store a place behind a block that it has not seen. The next start begins there.
        chainman.GetSignals()->UnregisterAllValidationInterfaces();
        // The callback has no caller that could take a state, so the failure reaches the node
        // through the notifications alone.
        BlockValidationState ignored;
        ReportFatalError(chainman.GetNotifications(), ignored,
                         TranslatedLiteralToBilingual(Tr("Failed to read block.")));
    });
    return block;
}

} // namespace

void Chainstate::AwaitListeners() const
{
    ValidationSignals* signals = m_chainman.GetSignals();
    if (signals && signals->QueuedCallbackCount() > MAX_PENDING_EVENTS) {
        // This blocks until the queued callbacks have run. Some of them need cs_main, so it has to
        // be called without that lock, as ActivateBestChain does between its passes.
        signals->SyncWithValidationInterfaceQueue();
    }
}

bool Chainstate::ActivateBestChain(BlockValidationState& state, std::shared_ptr<const CBlock> block,
                                   std::shared_ptr<const CBlock> next_block)
{
    // Held over all passes, although cs_main is not, so two threads can't move this chainstate in
    // turns. It is taken before cs_main.
    const UniqueLock activation_lock{m_chain_mutex};
    if (IsDisabled()) return true; // it came to its end while the caller was waiting

    // Locks are given up between the passes. The first pass runs even when the node is to stop: at the first
    // start it connects the genesis block.
    BlockSource blocks{m_chainman, std::move(block), std::move(next_block)};
    // Kept from pass to pass, so that a long move goes on towards the same block without a new
    // search. Null makes AdvanceChain look for the best candidate.
    CBlockIndex* target = nullptr;
    while (true) {
        AwaitListeners();
        cs_main.LetWaitersIn();
        if (m_mempool) m_mempool->cs_mempool.LetWaitersIn();
        const Activation result = AdvanceChain(state, blocks, target);
        if (result == Activation::FAILED) return false;
        if (result == Activation::NOTHING_TO_DO) return true;
        // Unlike the two returns above, this still reaches the index check and the flush below,
        // because blocks were moved before the interruption.
        if (result == Activation::INTERRUPTED) break;
        if (IsDisabled()) {
            // This was the background chainstate, and it has reached the snapshot.
            if (m_chainman.m_snapshot_completed) m_chainman.m_snapshot_completed();
            break;
        }
        // The lock lasts to the end of this pass only, so the next AwaitListeners runs without it.
        // After an invalid block the target is null and differs from the tip, which leads to
        // another pass and a new search.
        const UniqueLock lock{cs_main};
        if (m_chainman.m_interrupt || m_chain.Tip() == target) break;
    }
    m_chainman.CheckBlockIndex();
    return FlushStateToDisk(state, FlushMode::Periodic);
}

Chainstate::Activation Chainstate::AdvanceChain(BlockValidationState& state, BlockSource& blocks,
                                                CBlockIndex*& target)
{
    const UniqueLock lock{cs_main};
    // Nobody sees the mempool before the events that explain it are queued.
    std::unique_lock<RecursiveMutex> mempool_lock = LockMempool();
    ValidationSignals* signals = m_chainman.GetSignals();
    const bool was_in_initial_download = m_chainman.IsInitialBlockDownload();
    const CBlockIndex* start_tip = m_chain.Tip();

    bool moved = false;
    // Steps are repeated under the same locks while the tip ranks below the one at the start, so
    // that nobody sees a chain worse than before. If a reorganisation meets an invalid block
    // halfway, for example, the next round picks another target, which may be the old tip, before
    // the locks are given up. Without a tip at the start, the first connected block is enough.
    do {
        if (!target) target = m_candidates.FindBest();
        if (!target || target == m_chain.Tip()) break;

        // The step may complete the validation of a snapshot; its blocks still count for the role before.
        const ChainstateRole role = GetChainstateRole();
        std::vector<ConnectedBlock> connected;
        bool invalid_found = false;
        if (!ActivateBestChainStep(state, target, blocks, invalid_found, connected)) {
            return Activation::FAILED;
        }
        moved = true;
        // The target is a descendant of the invalid block or that block itself, so it has to be
        // chosen anew.
        if (invalid_found) target = nullptr;
        if (signals) {
            for (const ConnectedBlock& one : connected) {
                signals->BlockConnected(
                    role, one.block ? one.block : ReadForListeners(m_chainman, *one.entry), one.entry);
            }
        }
    } while (!m_disabled &&
             (!m_chain.Tip() || (start_tip && BlockIndexWorkOrder{}(m_chain.Tip(), start_tip))));
    if (!moved) return Activation::NOTHING_TO_DO;

    // When the chain goes from A-B-C to A-B-D-E, the fork is B and the new tip is E. If the fork
    // is the new tip itself, no block was added to the old chain or beside it, and the tip
    // notifications are left out.
    const CBlockIndex* new_tip = m_chain.Tip();
    const CBlockIndex* fork = m_chain.FindFork(start_tip);
    const bool in_initial_download = m_chainman.IsInitialBlockDownload();
    const bool is_active = this == &m_chainman.GetActiveChainstate();
    if (is_active && fork != new_tip) {
        if (signals) signals->UpdatedBlockTip(new_tip, fork, in_initial_download);
        const SyncState sync_state = SyncStateFor(in_initial_download, m_blockman.m_blockfiles_indexed);
        if (m_chainman.GetNotifications().blockTip(sync_state, *new_tip) == TipNotifyResult::INTERRUPTED) {
            return Activation::INTERRUPTED;
        }
    }
    // The events that explain the mempool are queued by now, so others may see it again. cs_main
    // stays locked for the rest of the function.
    if (mempool_lock) mempool_lock.unlock();
    if (signals && is_active) {
        FATAL_CHECK(new_tip);
        signals->ActiveTipChange(*new_tip, in_initial_download);
    }
    if (was_in_initial_download && !in_initial_download) m_chainman.MaybeRebalanceCaches();
    return Activation::MOVED;
}

bool Chainstate::ActivateBestChainStep(BlockValidationState& state, CBlockIndex* target, BlockSource& blocks,
                                       bool& invalid_found, std::vector<ConnectedBlock>& connected)
{
    const CBlockIndex* old_tip = m_chain.Tip();
    // The last move failed when the coins had made it, on a full disk, say. The next start puts that right.
    if (CoinsTip().GetBestBlock() != (old_tip ? old_tip->GetBlockHash() : uint256{})) {
        // A node that is stopping gets a plain error, without a fatal report.
        if (m_chainman.m_interrupt) return state.Error("The node is stopping");
        return ReportFatalError(m_chainman.GetNotifications(), state,
                                TranslatedLiteralToBilingual(Tr("Failed to move to another block.")));
    }
    const CBlockIndex* fork = m_chain.FindFork(target);
    // The first block above the fork: with the tip at 105 and the fork at 100 it is block 101. It
    // is null when the target simply extends the tip, and then the two checks below don't apply.
    const CBlockIndex* lowest_to_leave = fork && fork != old_tip ? m_chain.Next(*fork) : nullptr;
    if (lowest_to_leave && m_chainman.IsHeldBySnapshot(*this, *lowest_to_leave)) {
        return m_chainman.GiveUpSnapshot(state);
    }
    // Checked before the first block is disconnected, so the chain and its coins are still whole
    // when this is reported.
    if (lowest_to_leave && !(lowest_to_leave->nStatus & BLOCK_HAVE_DATA)) {
        return ReportFatalError(
            m_chainman.GetNotifications(), state,
            TranslatedLiteralToBilingual(
                Tr("A chain with more work leaves out blocks that were pruned. Start "
                   "with -reindex to download all blocks again. Payments in those that it leaves out may "
                   "be undone.")));
    }
    DisconnectedBlockTransactions queue{MAX_DISCONNECTED_POOL_BYTES};
    const bool leaves_blocks = old_tip && old_tip != fork;
    bool moved = false;
    try {
        moved = DisconnectDownTo(state, fork, queue) &&
                ConnectTowards(state, target, old_tip, blocks, invalid_found, connected, queue);
    } catch (const std::exception& error) {
        // Without a reorganisation the exception goes on to the caller. Otherwise it is reported
        // here and moved is still false, so the cleanup for a failed step below runs as well.
        if (!leaves_blocks) throw;
        ReportFatalError(
            m_chainman.GetNotifications(), state,
            tinyformat::formatBilingual(Tr("System error in a reorganisation: %s"), error.what()));
    }
    if (!moved) {
        // Blocks may already have been disconnected, so the mempool has to be adjusted even though
        // the step failed; the queued transactions are not put back.
        MaybeUpdateMempoolForReorg(queue, /*add_back=*/false);
        return false;
    }
    // From the next block on coinbases must be mature. A single payment that the mempool took before, and
    // that breaks the rule, would keep everybody from making blocks.
    const bool rules_change = m_chain.Height() + 1 == m_chainman.GetConsensus().nZEIP3ActivationHeight;
    if (leaves_blocks || rules_change) MaybeUpdateMempoolForReorg(queue, /*add_back=*/true);

    if (m_mempool) {
        m_mempool->check(CoinsTip(), m_chain.Height() + 1, m_chainman.GetConsensus().nZEIP3ActivationHeight,
                         m_chain.Tip() ? m_chain.Tip()->MedianTimePast() : 0);
    }
    CheckForkWarningConditions();
    return true;
}

bool Chainstate::DisconnectDownTo(BlockValidationState& state, const CBlockIndex* fork,
                                  DisconnectedBlockTransactions& queue)
{
    while (m_chain.Tip() && m_chain.Tip() != fork) {
        if (DisconnectTip(state, &queue)) continue;
        return ReportFatalError(m_chainman.GetNotifications(), state,
                                TranslatedLiteralToBilingual(Tr("Failed to disconnect block.")));
    }
    return true;
}

// Ends at the target, at an invalid block, or as soon as the chain has more work than the old tip.
bool Chainstate::ConnectTowards(BlockValidationState& state, CBlockIndex* target, const CBlockIndex* old_tip,
                                BlockSource& blocks, bool& invalid_found,
                                std::vector<ConnectedBlock>& connected, DisconnectedBlockTransactions& queue)
{
    // Blocks are listed in groups: with the tip at 100 and the target at 200, the first list runs
    // from 132 down to 101. Entries link only to their predecessors, hence the walk downwards and
    // the reversal. The walk ends only if the tip is an ancestor of the target, which
    // DisconnectDownTo has to bring about first.
    while (m_chain.Height() < target->nHeight) {
        std::vector<CBlockIndex*> listed; // the highest first
        CBlockIndex* highest =
            target->GetAncestor(std::min(m_chain.Height() + MAX_BLOCKS_LISTED, target->nHeight));
        for (CBlockIndex* entry = highest; entry != m_chain.Tip(); entry = entry->pprev)
            listed.push_back(entry);

        for (CBlockIndex* entry : std::views::reverse(listed)) {
            if (!ConnectTip(state, entry, *target, blocks, connected, queue)) {
                // A failure that is not the block's fault, such as a read or disk error, ends the
                // whole activation. An invalid block doesn't: the state is cleared and the step
                // counts as done, so that AdvanceChain can try another candidate.
                if (!state.IsInvalid()) return false;
                // A mutated block has data that doesn't fit its header, which says nothing against
                // the chain of headers.
                if (state.GetResult() != BlockValidationResult::BLOCK_MUTATED) ReportInvalidChain(*highest);
                state = {};
                invalid_found = true;
                return true;
            }
            m_candidates.DropWorseThanTip();
            // If the old tip had work 500, the loop goes on after a block that reaches 480 and
            // returns after one that reaches 510. Returning this early lets the caller announce
            // blocks and release its locks before the target is reached.
            if (!old_tip || m_chain.Tip()->nChainWork > old_tip->nChainWork) return true;
        }
    }
    return true;
}

bool Chainstate::ConnectTip(BlockValidationState& state, CBlockIndex* entry, const CBlockIndex& target,
                            BlockSource& blocks, std::vector<ConnectedBlock>& connected,
                            DisconnectedBlockTransactions& queue)
{
    FATAL_CHECK(entry->pprev == m_chain.Tip());
    BlockTimings& timings = m_chainman.m_timings;
    StepClock clock;
    std::shared_ptr<const CBlock> block = blocks.Get(*entry);
    if (!block) {
        return ReportFatalError(m_chainman.GetNotifications(), state,
                                TranslatedLiteralToBilingual(Tr("Failed to read block.")));
    }
    blocks.ReadAhead(*entry, target);
    const BlockTimings::Duration loading = clock.Lap();
    LOG_DEBUG(LogCategory::BENCH, "  - Load block from disk: %.2fms\n", ToMilliseconds(loading));

    // Taking the checks out empties the member, so that CheckScriptsAhead can fill it for the next
    // block. They are used only if they were begun on this very block object; a different object
    // with the same contents doesn't match, and the checks are then dropped when the function
    // ends.
    const std::unique_ptr<ScriptChecksAhead> ahead = std::move(m_checks_ahead);
    BlockScriptChecks* begun_checks = ahead && ahead->block == block ? &ahead->checks : nullptr;
    CheckScriptsAhead(blocks.Next(*entry));

    {
        // If ConnectBlock fails, the view is dropped with its changes and CoinsTip stays at the
        // previous block.
        CCoinsViewCache view{&CoinsTip()};
        const bool is_connected =
            ConnectBlock(*block, state, entry, view, /*just_check=*/false, begun_checks);
        if (ValidationSignals* signals = m_chainman.GetSignals()) signals->BlockChecked(*block, state);
        if (!is_connected) {
            // Only a verdict on the block itself is recorded. After a system error the same block
            // can be tried again.
            if (state.IsInvalid()) RecordInvalidBlock(*entry, state);
            LOG_ERROR("%s: ConnectBlock %s failed, %s\n", __func__, entry->GetBlockHash().ToString(),
                      state.ToString());
            return false;
        }
        FATAL_CHECK(timings.num_blocks_total > 0);
        timings.Record("  - Connect total", clock.Lap(), timings.connect_total);
        const bool flushed = view.FlushToBase();
        FATAL_CHECK(flushed);
    }
    timings.Record("  - Flush", clock.Lap(), timings.flush);
    // CoinsTip already names the new block here, while m_chain doesn't. If this fails, the next
    // ActivateBestChainStep finds the two at odds and refuses to go on.
    if (!FlushStateToDisk(state, FlushMode::IfCritical)) return false;
    timings.Record("  - Writing chainstate", clock.Lap(), timings.chainstate_writing);

    if (m_mempool) {
        m_mempool->RemoveForBlock(block->vtx, entry->nHeight);
        // What the new chain already contains must not return to the mempool after the
        // reorganisation.
        queue.RemoveForBlock(block->vtx);
    }
    m_chain.SetTip(*entry);
    UpdateTip(entry);
    timings.Record("  - Connect postprocess", clock.Lap(), timings.post_processing);
    timings.Record("- Connect block", clock.Now(), timings.total);

    // May disable this chainstate.
    if (this != &m_chainman.GetActiveChainstate()) m_chainman.MaybeCompleteSnapshotValidation();
    // The blocks that find 0, 1 or 2 before them in the list are kept. From the fourth on the
    // pointer is null, and AdvanceChain has the block read again through ReadForListeners.
    if (connected.size() >= MAX_BLOCKS_KEPT) block = nullptr; // it is read again
    connected.push_back({entry, std::move(block)});
    return true;
}

void Chainstate::CheckScriptsAhead(std::shared_ptr<const CBlock> block)
{
    if (!block || block->vtx.size() < MIN_TRANSACTIONS_AHEAD) return;
    const CBlockIndex* entry = m_tree.Find(block->GetHash());
    // ConnectTip asks for these checks before it connects its own block, so the entry may be
    // missing from the tree or its scripts may need no check; then there is nothing to begin.
    if (!entry || ScriptsAreAssumedValid(*entry, m_chainman)) return;
    // The block is stored beside its checks: this keeps it alive while they run, and ConnectTip
    // compares this pointer to see whether they belong to its block.
    m_checks_ahead.reset(new ScriptChecksAhead{block, {*block, *entry, m_chainman, /*just_test=*/false}});
    // The coins are those from before the block that ConnectTip is about to connect, since its
    // view is flushed later.
    m_checks_ahead->checks.BeginAhead(CoinsTip());
}

// With a null queue the coins and the tip move back, but the transactions of the block are not
// collected and the mempool keeps what it has.
bool Chainstate::DisconnectTip(BlockValidationState& state, DisconnectedBlockTransactions* queue)
{
    FATAL_CHECK(cs_main.IsHeld());
    CBlockIndex* tip = m_chain.Tip();
    FATAL_CHECK(tip);
    // The genesis block has no predecessor to go back to and can't be disconnected.
    FATAL_CHECK(tip->pprev);
    const auto block = std::make_shared<CBlock>();
    if (!m_blockman.ReadBlock(*block, *tip)) {
        LOG_ERROR("DisconnectTip(): Failed to read block\n");
        return false;
    }
    const StepClock clock;
    {
        CCoinsViewCache view{&CoinsTip()};
        FATAL_CHECK(view.GetBestBlock() == tip->GetBlockHash());
        // Any result other than DISCONNECT_OK counts as failure, and the view is dropped before it
        // can touch CoinsTip.
        if (DisconnectBlock(*block, tip, view) != DISCONNECT_OK) {
            LOG_ERROR("DisconnectTip(): DisconnectBlock %s failed\n", tip->GetBlockHash().ToString());
            return false;
        }
        const bool flushed = view.FlushToBase();
        FATAL_CHECK(flushed);
    }
    LOG_DEBUG(LogCategory::BENCH, "- Disconnect block: %.2fms\n", ToMilliseconds(clock.Now()));

    // An index that has the block must see its successor.
    const int new_height = tip->nHeight - 1;
    // When block 500 is disconnected, a lock at 500 or above moves to 499, and one at 499 or below
    // stays.
    for (auto& [name, first_height] : m_blockman.m_prune_locks) {
        if (first_height <= new_height) continue;
        first_height = new_height;
        LOG_DEBUG(LogCategory::PRUNE, "%s prune lock moved back to %d\n", name, new_height);
    }
    if (!FlushStateToDisk(state, FlushMode::IfCritical)) return false;

    if (queue && m_mempool) {
        // The queue has a size limit and hands back what it gives up to stay within it. Those
        // transactions will not return, so whatever in the mempool builds on them has to go too.
        for (const TransactionRef& evicted : queue->AddTransactionsFromBlock(block->vtx)) {
            m_mempool->RemoveWithDescendants(*evicted, MemPoolRemovalReason::REORG);
        }
        // No block may hold a copy of a transaction whose outputs are unspent, as these are again.
        for (const TransactionRef& tx : block->vtx) {
            for (const CTxIn& input : tx->vin) {
                // The lookup is for the transaction that this input spends from, not for tx
                // itself.
                const TransactionRef copy = m_mempool->get(input.prevout.hash);
                if (copy) m_mempool->RemoveWithDescendants(*copy, MemPoolRemovalReason::REORG);
            }
        }
    }
    m_chain.SetTip(*tip->pprev);
    UpdateTip(tip->pprev);
    if (ValidationSignals* signals = m_chainman.GetSignals()) {
        // Up to two waiting callbacks, the block itself goes along with the event; from three on
        // it is read again, which limits how many blocks the queue holds in memory.
        const bool is_kept = signals->QueuedCallbackCount() < MAX_BLOCKS_KEPT;
        signals->BlockDisconnected(is_kept ? block : ReadForListeners(m_chainman, *tip), tip);
    }
    return true;
}

void Chainstate::UpdateTip(const CBlockIndex* new_tip)
{
    // A background chainstate neither touches the mempool counter nor raises warnings; it only
    // writes an occasional log line.
    if (this != &m_chainman.GetActiveChainstate()) {
        if (new_tip->nHeight % BACKGROUND_LOG_INTERVAL == 0) {
            LogNewTip(m_chainman, CoinsTip(), *new_tip, "[background validation] ", "");
        }
        return;
    }
    if (m_mempool) m_mempool->BumpUpdateCounter(1);
    LogNewTip(m_chainman, CoinsTip(), *new_tip, "", WarnOfUnknownRules(*new_tip));
}

// Raises a warning for rules that are active; those that are about to be give a text for the log.
std::string Chainstate::WarnOfUnknownRules(const CBlockIndex& tip)
{
    std::string locked_in;
    if (m_chainman.IsInitialBlockDownload()) return locked_in;
    for (int bit = 0; bit < VERSIONBITS_BIT_COUNT; ++bit) {
        // Each bit has a cache of its own, since the state for the same block differs from bit to
        // bit.
        const ThresholdState state =
            WarningBitsConditionChecker{m_chainman.m_versionbits_cache, bit}.GetStateFor(
                &tip, m_chainman.GetConsensus(), m_chainman.m_unknown_bit_caches[bit]);
        if (state != ThresholdState::ACTIVE && state != ThresholdState::LOCKED_IN) continue;
        const bilingual_str message =
            tinyformat::formatBilingual(Tr("Unknown new rules activated (versionbit %i)"), bit);
        if (state == ThresholdState::ACTIVE) {
            m_chainman.GetNotifications().warningRaised(KernelWarningId::UNKNOWN_NEW_RULES_ACTIVATED,
                                                        message);
        } else {
            // The untranslated text is used because it ends up in the log. Several bits are joined
            // by commas, and an empty result makes LogNewTip leave the warning out.
            locked_in += (locked_in.empty() ? "" : ", ") + message.untranslated;
        }
    }
    return locked_in;
}
