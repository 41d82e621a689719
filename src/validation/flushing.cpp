/*
 * Writes a chainstate to disk when that is due and prunes old block files. FlushStateToDisk takes
 * cs_main and turns runtime errors into fatal ones, while FlushWhatIsDue picks the files to prune,
 * decides what to write and keeps the order: block data, coins, word to the listeners, deletion.
 * With listeners present the deletion is queued behind them and runs after the flush has returned.
 * The cache budgets set by ResizeCoinsCaches, together with unused mempool memory, decide when the
 * coins cache counts as large or critical.
 */
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "kernel/validation_signals.h"
#include "logging/timer.h"
#include "mempool/mempool.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <chrono>
#include <filesystem>
#include <limits>
#include <stdexcept>
#include <string_view>

namespace {

// What is not on the disk is lost when the power fails, and has to be fetched or connected again. Some
// computers are switched off that way every evening: they would never come to an end.
constexpr std::chrono::minutes INDEX_WRITE_INTERVAL{10};
constexpr std::chrono::hours COINS_FLUSH_INTERVAL{1};
// An index keeps so many blocks below the first one that it needs.
constexpr int PRUNE_LOCK_MARGIN = 11;
constexpr int64_t LARGE_CACHE_HEADROOM = 10 << 20;
constexpr size_t SLOW_FLUSH_BYTES = 1 << 30;
// 48 bytes a coin, once in the log and once in the table, and as much again to be safe.
constexpr uint64_t DISK_BYTES_PER_COIN = 48 * 2 * 2;
constexpr double MIB = 1 << 20;
constexpr TranslatableText INDEX_FAILURE = Tr("Failed to write to block index database.");

// Logs how long a step of the flush takes.
class FlushTimer : public LogTimer<std::chrono::milliseconds>
{
public:
    explicit FlushTimer(std::string step) : LogTimer{"FlushStateToDisk", std::move(step), LogCategory::BENCH}
    {
    }
};

// Pruning makes room, and may use the reserve for that.
bool HasRoom(const std::filesystem::path& directory, uint64_t bytes, bool is_pruning)
{
    // With 0 bytes the pruning case passes at any free space. std::filesystem::space may throw a
    // filesystem_error, which is a runtime_error and so is caught by FlushStateToDisk.
    return is_pruning ? std::filesystem::space(directory).available >= bytes
                      : HasEnoughDiskSpace(directory, bytes);
}

bool ReportSystemError(Chainstate& chainstate, BlockValidationState& state, const std::runtime_error& error)
{
    bilingual_str message = tinyformat::formatBilingual(Tr("System error while flushing: %s"), error.what());
    if (std::string_view{error.what()}.find("Corruption:") != std::string_view::npos) { // as LevelDB says it
        message = message +
                  Tr(". The database is damaged: start once with -reindex-chainstate. If that is refused or "
                     "does not help, start once with -reindex");
    }
    return ReportFatalError(chainstate.m_chainman.GetNotifications(), state, message);
}

bool FlushOrLog(Chainstate& chainstate, const char* caller, FlushMode mode, int manual_prune_height = 0)
{
    // These callers have no state to hand over, so the reason for a failure ends in the log and
    // they get no more than the bool.
    BlockValidationState state;
    if (chainstate.FlushStateToDisk(state, mode, manual_prune_height)) return true;
    LOG_INFO("%s: failed to flush state (%s)\n", caller, state.ToString());
    return false;
}

} // namespace

bool Chainstate::FlushStateToDisk(BlockValidationState& state, FlushMode mode, int manual_prune_height)
{
    const UniqueLock lock{cs_main};
    FATAL_CHECK(this->CanFlushToDisk());
    try {
        return FlushWhatIsDue(state, mode, manual_prune_height);
    } catch (const std::runtime_error& error) {
        return ReportSystemError(*this, state, error);
    }
}

bool Chainstate::FlushWhatIsDue(BlockValidationState& state, FlushMode mode, int manual_prune_height)
{
    const CoinsCacheSizeLevel cache_level = GetCoinsCacheSizeState();
    // Held from the choice of files until the writes are done, and let go before the listeners are
    // told.
    UniqueLock file_lock{m_blockman.cs_LastBlockFile};
    const std::set<int> files_to_prune = FindFilesToPrune(manual_prune_height);

    const auto now = GetMockableSteadyTime();
    constexpr std::chrono::steady_clock::time_point NEVER{};
    // The first call starts both clocks. Block data is next due after 10 minutes, and the last
    // flush is set 60 - 10 = 50 minutes into the past, so the coins are due after 10 minutes as
    // well and hourly from then on.
    if (m_last_write == NEVER) m_last_write = now;
    // The first time soon: it keeps what the start has caught up with, however short the program runs.
    if (m_last_flush == NEVER) m_last_flush = now - COINS_FLUSH_INTERVAL + INDEX_WRITE_INTERVAL;

    const bool is_periodic = mode == FlushMode::Periodic;
    // Decides between emptying the cache and writing it while keeping its coins. Full empties it
    // at any size, Periodic from Large upwards, IfCritical at Critical, and None not at all.
    const bool empty_cache = mode == FlushMode::Full ||
                             (is_periodic && cache_level >= CoinsCacheSizeLevel::Large) ||
                             (mode == FlushMode::IfCritical && cache_level == CoinsCacheSizeLevel::Critical);
    // Files to prune make the coins due in any mode, even None. Without that, a crash could leave
    // coins on the disk that need deleted blocks to catch up.
    const bool flush_coins =
        empty_cache || !files_to_prune.empty() || (is_periodic && now > m_last_flush + COINS_FLUSH_INTERVAL);
    if (!flush_coins && !(is_periodic && now > m_last_write + INDEX_WRITE_INTERVAL)) return true;

    // The coins refer to blocks, so these reach the disk first.
    const bool is_pruning = !files_to_prune.empty();
    if (!WriteBlockData(state, is_pruning)) return false;
    // Each clock moves after its write has succeeded, so a failed write stays due.
    m_last_write = now;
    // A null best block means that the coins do not stand at any block yet, so there is nothing to
    // write or announce.
    const bool have_coins = !CoinsTip().GetBestBlock().IsNull();
    if (flush_coins && have_coins) {
        if (!WriteCoins(state, empty_cache, is_pruning)) return false;
        m_last_flush = now;
    }
    file_lock.unlock();
    ValidationSignals* signals = m_chainman.GetSignals();
    if (signals && flush_coins && have_coins) {
        signals->ChainStateFlushed(GetChainstateRole(), m_chain.GetTipLocator());
    }
    // A start after a crash makes the coins current with blocks, and every listener goes on from the place
    // that it has stored, so old blocks go when all that is on the disk.
    if (!is_pruning) return true;
    if (!signals) return Prune(state, files_to_prune);
    // Queued after the ChainStateFlushed call above, so that listeners can store their place
    // first. The set is copied because the local one is gone by then, and this chainstate has to
    // outlive the queue. The caller has long returned, so errors are caught and reported here.
    signals->EnqueueCallback([this, files_to_prune] {
        const UniqueLock lock{cs_main};
        BlockValidationState result;
        try {
            Prune(result, files_to_prune);
        } catch (const std::runtime_error& error) {
            ReportSystemError(*this, result, error);
        }
    });
    return true;
}

std::set<int> Chainstate::FindFilesToPrune(int manual_prune_height)
{
    std::set<int> files;
    // A manual height above 0 starts a search by itself; otherwise m_check_for_pruning has to be
    // set.
    if (!m_blockman.IsPruneMode() || !m_blockman.m_blockfiles_indexed ||
        (!m_blockman.m_check_for_pruning && manual_prune_height <= 0)) {
        return files;
    }
    const bool is_manual = manual_prune_height > 0;
    // A manual request cannot pass the prune locks: asked for 1200 while they allow 1000, it gets
    // 1000.
    const int last_prunable =
        is_manual ? std::min(LastPrunableHeight(), manual_prune_height) : LastPrunableHeight();
    const auto [min_height, max_height] = m_chainman.GetPruneRange(*this, last_prunable);
    const node::PruneRequest request{
        .role = GetChainstateRole(),
        .tip_height = m_chain.Height(),
        .min_height = min_height,
        .max_height = max_height,
        .chainstate_count = m_chainman.GetAll().size(),
        .best_header_height = m_chainman.m_tree.BestHeader() ? m_chainman.m_tree.BestHeader()->nHeight : -1,
        .in_initial_download = m_chainman.IsInitialBlockDownload(),
        .prune_after_height = m_chainman.GetParams().pruneAfterHeight,
    };
    if (is_manual) {
        const FlushTimer timer{"find files to prune (manual)"};
        m_blockman.FindFilesToPruneManual(files, last_prunable, request);
    } else {
        const FlushTimer timer{"find files to prune"};
        m_blockman.FindFilesToPrune(files, request);
        // One automatic search answers the request, and the next flushes skip it until the flag is
        // set again. A manual search leaves the flag as it is.
        m_blockman.m_check_for_pruning = false;
    }
    return files;
}

bool Chainstate::Prune(BlockValidationState& state, const std::set<int>& found)
{
    const FlushTimer timer{"unlink pruned files"};
    // A listener that could not store its place still needs the blocks after it.
    const int last_prunable = LastPrunableHeight();
    // Time may have passed since the files were chosen, so each is checked again. One without
    // block bytes has nothing left to prune, and one that reaches height 905 stays when the limit
    // is now 900.
    std::set<int> files = found;
    std::erase_if(files, [&](int file) {
        const CBlockFileInfo info = m_blockman.GetBlockFileInfo(file);
        return info.nBlockBytes == 0 || int64_t{info.nMaxHeight} > last_prunable;
    });
    return m_blockman.PruneFiles(files) || ReportFatalError(m_chainman.GetNotifications(), state,
                                                            TranslatedLiteralToBilingual(INDEX_FAILURE));
}

int Chainstate::LastPrunableHeight() const
{
    int last_prunable = m_chain.Height();
    const std::string* limiting_lock = nullptr;
    for (const auto& [name, first_height] : m_blockman.m_prune_locks) {
        // The largest int marks a lock that holds nothing back.
        if (first_height == std::numeric_limits<int>::max()) continue;
        const int lock_height = first_height - PRUNE_LOCK_MARGIN;
        // The lowest lock wins: with the tip at 1000, a lock at 500 gives 500 - 11 = 489. A lock
        // near the start cannot push the result below 1, so one at 5 gives 1 and not -6.
        last_prunable = std::max(1, std::min(last_prunable, lock_height));
        if (last_prunable == lock_height) limiting_lock = &name;
    }
    if (limiting_lock) {
        LOG_DEBUG(LogCategory::PRUNE, "%s limited pruning to height %d\n", *limiting_lock, last_prunable);
    }
    return last_prunable;
}

bool Chainstate::WriteBlockData(BlockValidationState& state, bool is_pruning)
{
    const auto fail = [&](const TranslatableText& reason) {
        return ReportFatalError(m_chainman.GetNotifications(), state, TranslatedLiteralToBilingual(reason));
    };
    // No extra bytes are asked for here, so outside pruning this tests the reserve alone.
    if (!HasRoom(m_blockman.Options().blocks_dir, 0, is_pruning)) return fail(Tr("Disk space is too low!"));
    {
        const FlushTimer timer{"write block and undo data to disk"};
        if (!m_blockman.FlushChangedFiles()) {
            LOG_AT_LEVEL(LogCategory::VALIDATION, LogLevel::Warning,
                         "FlushStateToDisk: Failed to flush block file.\n");
        }
    }
    const FlushTimer timer{"write block index to disk"};
    return m_blockman.WriteDirtyBlockIndex() || fail(INDEX_FAILURE);
}

bool Chainstate::WriteCoins(BlockValidationState& state, bool empty_cache, bool is_pruning)
{
    CCoinsViewCache& coins = CoinsTip();
    const size_t usage = coins.DynamicMemoryUsage();
    // The division in the message rounds down: 2.5 GiB is reported as 2.
    if (usage >= SLOW_FLUSH_BYTES) {
        LOG_WARNING("Flushing large (%d GiB) UTXO set to disk, it may take several minutes",
                    usage / SLOW_FLUSH_BYTES);
    }
    const FlushTimer timer{tinyformat::formatString("write coins cache to disk (%d coins, %.2fKiB)",
                                                    coins.CachedCoinCount(), usage >> 10)};
    const auto fail = [&](const TranslatableText& reason) {
        return ReportFatalError(m_chainman.GetNotifications(), state, TranslatedLiteralToBilingual(reason));
    };
    // A million cached coins ask for 192,000,000 free bytes. Checking first avoids running out of
    // space halfway through the write.
    if (!HasRoom(m_chainman.m_options.datadir, DISK_BYTES_PER_COIN * coins.CachedCoinCount(), is_pruning)) {
        return fail(Tr("Disk space is too low!"));
    }
    // Both write the changes to the database below. Syncing keeps the coins in memory, so later
    // lookups need not read them back.
    const bool is_written = empty_cache ? coins.FlushToBase() : coins.SyncToBase();
    return is_written || fail(Tr("Failed to write to coin database."));
}

bool Chainstate::ForceFlushStateToDisk() { return FlushOrLog(*this, __func__, FlushMode::Full); }

void Chainstate::PruneAndFlush()
{
    // Held over both steps, so that no other flush can use up the flag in between.
    // FlushStateToDisk locks cs_main again inside. With mode None nothing is written unless files
    // are found to prune.
    const UniqueLock lock{cs_main};
    m_blockman.m_check_for_pruning = true;
    FlushOrLog(*this, __func__, FlushMode::None);
}

// The files go when the listeners are ready for it, so hold no lock that they take.
void PruneBlockFilesManual(Chainstate& chainstate, int height)
{
    // The queued deletion takes cs_main, so waiting for the queue with it held would never end.
    FATAL_CHECK(cs_main.IsNotHeld());
    FlushOrLog(chainstate, __func__, FlushMode::None, height);
    ValidationSignals* signals = chainstate.m_chainman.GetSignals();
    // The flush returns before the files are deleted; after this wait the deletion has run.
    if (signals) signals->SyncWithValidationInterfaceQueue();
}

CoinsCacheSizeLevel Chainstate::GetCoinsCacheSizeState()
{
    FATAL_CHECK(cs_main.IsHeld());
    // Without a mempool there is no memory to borrow, and the coins have their own budget alone.
    return GetCoinsCacheSizeState(m_coinstip_cache_bytes, m_mempool ? m_mempool->m_opts.max_size_bytes : 0);
}

CoinsCacheSizeLevel Chainstate::GetCoinsCacheSizeState(size_t coinstip_budget, size_t mempool_budget)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Memory that the mempool may take but does not is lent to the coins.
    const int64_t mempool_usage = m_mempool ? m_mempool->DynamicMemoryUsage() : 0;
    const int64_t usage = CoinsTip().DynamicMemoryUsage();
    // With 450 MiB for the coins and a mempool using 100 of its 300 MiB, the total is 650 MiB. A
    // mempool above its budget lends nothing, but does not cut into the share of the coins either.
    // The types are signed because the difference can be negative.
    const int64_t total =
        int64_t(coinstip_budget) + std::max<int64_t>(int64_t(mempool_budget) - mempool_usage, 0);
    if (usage > total) {
        LOG_INFO("Cache size (%s) exceeds total space (%s)\n", usage, total);
        return CoinsCacheSizeLevel::Critical;
    }
    // Large begins at 90 percent or at 10 MiB below the total, whichever is higher. A total of 650
    // MiB gives 640, since 90 percent would be 585; a total of 50 MiB gives 45 rather than 40. The
    // two meet at 100 MiB.
    const int64_t large_threshold = std::max(9 * total / 10, total - LARGE_CACHE_HEADROOM);
    return usage > large_threshold ? CoinsCacheSizeLevel::Large : CoinsCacheSizeLevel::Ok;
}

bool Chainstate::ResizeCoinsCaches(size_t coinstip_bytes, size_t coinsdb_bytes)
{
    FATAL_CHECK(cs_main.IsHeld());
    // Unchanged budgets return early, which spares a full flush.
    if (coinstip_bytes == m_coinstip_cache_bytes && coinsdb_bytes == m_coinsdb_cache_bytes) return true;
    const size_t old_coinstip_bytes = m_coinstip_cache_bytes;
    // Stored before the flush below, because GetCoinsCacheSizeState measures the cache against the
    // new budget.
    m_coinstip_cache_bytes = coinstip_bytes;
    m_coinsdb_cache_bytes = coinsdb_bytes;
    BlockValidationState state;
    try {
        CoinsDB().ResizeDBCache(coinsdb_bytes);
    } catch (const dbwrapper_error& error) {
        return ReportSystemError(*this, state, error);
    }
    LOG_INFO("[%s] resized coinsdb cache to %.1f MiB\n", ToString(), coinsdb_bytes / MIB);
    LOG_INFO("[%s] resized coinstip cache to %.1f MiB\n", ToString(), coinstip_bytes / MIB);

    // A larger coins budget needs a flush only if the cache is over even the new total. Otherwise
    // the cache is emptied, also when the coins budget stays the same and just the database share
    // has changed.
    const FlushMode mode = coinstip_bytes > old_coinstip_bytes ? FlushMode::IfCritical : FlushMode::Full;
    return FlushStateToDisk(state, mode);
}
