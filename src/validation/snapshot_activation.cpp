/*
 * Loads a file of unspent coins into a second chainstate, checks them against a hash in the chain
 * parameters and makes that chainstate the active one. ActivateSnapshot leads: FindSnapshotBase
 * vets the base block, SnapshotCoinsReader fills the cache, CheckSnapshotHash reads the flushed
 * coins back, and InstallSnapshot switches over. A failed load or install goes through
 * DiscardSnapshot, which returns the memory and removes the folder. The mark file is written after
 * the coins have passed, so its absence tells DetectSnapshotChainstate that a load was cut off.
 * cs_main is released while coins are read and hashed.
 */
#include "chain/coin_format.h"
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "logging/timer.h"
#include "mempool/mempool.h"
#include "storage/coin_statistics.h"
#include "storage/utxo_snapshot.h"
#include "system/random.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/interrupts.h"
#include "util/locks.h"
#include "util/paths.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"
#include "validation/snapshot_cleanup.h"

#include <algorithm>
#include <chrono>
#include <ios>
#include <stdexcept>
#include <string>
#include <utility>

namespace {

// While coins are loaded, nearly all memory serves the new chainstate.
constexpr double ACTIVE_SHARE_WHILE_LOADING = 0.01;
// The two shares add up to 1, so a load stays within the budget the active chainstate had. Of a
// 400 MB coins cache, the active chainstate keeps 4 MB and the new one gets 396 MB, until
// MaybeRebalanceCaches divides the memory anew.
constexpr double SNAPSHOT_SHARE_WHILE_LOADING = 0.99;

constexpr size_t SMALL_CACHE_BYTES = 1 << 20;

// Interrupts and the cache size are looked at only at multiples of this count, which spares taking
// cs_main for every coin.
constexpr uint64_t COINS_BETWEEN_CHECKS = 120'000;
constexpr uint64_t COINS_BETWEEN_REPORTS = 1'000'000;

size_t Megabytes(const CCoinsViewCache& cache) { return cache.DynamicMemoryUsage() / 1'000'000; }

template <typename... Args>
bilingual_str Error(tinyformat::FormatLiteral<sizeof...(Args)> format, const Args&... args)
{
    return UntranslatedString(tinyformat::formatString(format, args...));
}

util::Outcome<void> CheckMempoolIsEmpty(const CTxMemPool* mempool)
{
    // A chainstate without a mempool passes as having an empty one.
    if (mempool && mempool->size() > 0) return Error("Can't activate a snapshot when mempool not empty");
    return {};
}

std::string JoinHeights(const std::vector<int32_t>& heights)
{
    std::string text;
    for (const int32_t height : heights) {
        // The separator goes before a height that has others in front of it: 100 and 200 give
        // "100, 200", and an empty list gives an empty text.
        if (!text.empty()) text += ", ";
        text += std::to_string(height);
    }
    return text;
}

bool FlushSnapshotToDisk(CCoinsViewCache& cache, bool snapshot_loaded)
{
    // The timer is a named local so that it lives until the flush has returned. The size in its
    // text is taken before the flush.
    const LogTimer<std::chrono::milliseconds> timer{
        "FlushSnapshotToDisk",
        tinyformat::formatString("%s (%.2f MB)",
                                 snapshot_loaded ? "saving snapshot chainstate" : "flushing coins cache",
                                 Megabytes(cache)),
        LogCategory::ALL, /*log_on_completion=*/false};
    return cache.FlushToBase();
}

// Whether the folder is marked, and its coins belong to a block.
bool IsSnapshotComplete(const std::filesystem::path& directory)
{
    if (!std::filesystem::exists(directory / SNAPSHOT_BLOCKHASH_FILENAME)) return false;
    try {
        const CCoinsViewDB coins{{.directory = directory, .cache_size = SMALL_CACHE_BYTES}, {}};
        // A flush that was cut off leaves no best block but a list of head blocks. Such coins can
        // still be repaired, so they count as complete.
        return !coins.GetBestBlock().IsNull() || !coins.ListHeadBlocks().empty();
    } catch (const dbwrapper_error&) {
        // False would make DetectSnapshotChainstate delete the folder merely because it could not
        // be opened.
        return true; // the chainstate tells of it when it is opened
    }
}

// Moves the coins of a snapshot file into the cache of the new chainstate.
class SnapshotCoinsReader
{
public:
    // The reader keeps references, so the file, the chainstate, the cache and the signal must
    // outlive it.
    SnapshotCoinsReader(AutoFile& file, uint64_t coin_count, int base_height, Chainstate& chainstate,
                        CCoinsViewCache& cache, const ShutdownSignal& interrupt)
        : m_file{file}, m_coin_count{coin_count}, m_base_height{base_height},
          m_chainstate{chainstate}, m_cache{cache}, m_interrupt{interrupt}
    {
    }

    util::Outcome<void> ReadAll()
    {
        // The stream reads in ReadGroup throw when the file ends early. m_processed then tells how
        // many coins had been stored.
        try {
            while (m_processed < m_coin_count) {
                if (const util::Outcome<void> read = ReadGroup(); !read) return read;
            }
        } catch (const std::ios_base::failure&) {
            return Error("Bad snapshot format or truncated snapshot after deserializing %d coins",
                         m_processed);
        }
        unsigned char extra;
        // Asks for one byte past the last coin, since a file longer than its metadata claims is
        // refused too. With a coin count of 0 the loop above does not run, and the file has to end
        // right here.
        if (m_file.ReadUpTo({&extra, 1}) != 0) {
            return Error("Bad snapshot - coins left over after deserializing %d coins", m_coin_count);
        }
        return {};
    }

private:
    // The coins of one transaction.
    util::Outcome<void> ReadGroup()
    {
        COutPoint outpoint;
        m_file >> outpoint.hash;
        const uint64_t count = ReadCompactSize(m_file);
        // ReadAll calls this only while m_processed is below m_coin_count, so the subtraction
        // cannot wrap, whereas adding a huge count to m_processed could. With 10 coins announced
        // and 8 read, a group of 2 passes and ends the load, while a group of 3 is refused.
        if (count > m_coin_count - m_processed) {
            return Error("Mismatch in coins count in snapshot metadata and actual snapshot data");
        }
        for (uint64_t i = 0; i < count; ++i) {
            outpoint.n = static_cast<uint32_t>(ReadCompactSize(m_file));
            UnspentCoin coin;
            m_file >> FieldAs<CoinFormatter>(coin);
            // The coins describe the state as of the base block, so none can have been created
            // later. With a base at height 100, a coin of height 100 passes and one of height 101
            // does not.
            if (static_cast<int64_t>(coin.nHeight) > m_base_height) {
                return Error("Bad snapshot data after deserializing %d coins", m_processed);
            }
            if (!MoneyRange(coin.out.nValue)) {
                return Error("Bad snapshot data after deserializing %d coins - bad tx out value",
                             m_processed);
            }
            // The coin is moved away here, so its height and value have to be checked before.
            m_cache.EmplaceCoinUnchecked(outpoint, std::move(coin));
            ++m_processed;
            // Has to come before the continue below, because the two intervals seldom meet:
            // 1,000,000 is not a multiple of 120,000, and the first count that is a multiple of
            // both is 3,000,000.
            if (m_processed % COINS_BETWEEN_REPORTS == 0) ReportProgress();
            if (m_processed % COINS_BETWEEN_CHECKS != 0) continue;
            // The coins loaded so far need no tidying here, since the error makes ActivateSnapshot
            // discard the whole chainstate.
            if (m_interrupt) return Error("Aborting after an interrupt was requested");
            if (!FlushIfLarge()) return Error("Failed to write to coin database.");
        }
        return {};
    }

    void ReportProgress() const
    {
        // m_coin_count cannot be 0 here, because ReadGroup calls this after it has counted a coin.
        // With 1,000,000 of 4,000,000 coins loaded this reports 25.00%.
        LOG_INFO("[snapshot] %d coins loaded (%.2f%%, %.2f MB)\n", m_processed,
                 static_cast<float>(m_processed) * 100 / static_cast<float>(m_coin_count),
                 Megabytes(m_cache));
    }

    bool FlushIfLarge()
    {
        {
            // Held for the size query alone, so that the slow flush below does not keep cs_main
            // from other threads.
            const UniqueLock lock{cs_main};
            if (m_chainstate.GetCoinsCacheSizeState() < CoinsCacheSizeLevel::Critical) return true;
        }
        // A flush needs a best block, and the true one must not stand over half the coins.
        uint256 unfinished;
        FillRandomBytes(unfinished);
        m_cache.SetBestBlock(unfinished);
        return FlushSnapshotToDisk(m_cache, /*snapshot_loaded=*/false);
    }

    AutoFile& m_file;
    const uint64_t m_coin_count;
    const int m_base_height;
    Chainstate& m_chainstate;
    CCoinsViewCache& m_cache;
    const ShutdownSignal& m_interrupt;
    // Counts coins already placed in the cache. It cannot pass m_coin_count, because ReadGroup
    // refuses a group larger than what is left.
    uint64_t m_processed{0};
};

} // namespace

// The new chainstate is nobody else's until it is installed: its coins are loaded without cs_main.
util::Outcome<CBlockIndex*> ChainstateManager::ActivateSnapshot(AutoFile& coins_file,
                                                                const node::SnapshotMetadata& metadata,
                                                                bool in_memory)
{
    static Mutex one_load_at_a_time; // all write to the same folder
    // Taken before cs_main and held to the end, so a second call waits here without blocking
    // cs_main. If the first call succeeded, FindSnapshotBase then refuses the second.
    const UniqueLock load_lock{one_load_at_a_time};
    const uint256& base_hash = metadata.base_block_hash;
    std::unique_ptr<Chainstate> snapshot_chainstate;
    CBlockIndex* base = nullptr;
    size_t db_bytes, cache_bytes;
    {
        const UniqueLock lock{cs_main};
        const util::Outcome<CBlockIndex*> found = FindSnapshotBase(base_hash);
        if (!found) return found;
        base = *found;

        Chainstate& active = GetActiveChainstate();
        // Both sizes are read before the resize, so that the two shares are taken from the full
        // amounts.
        db_bytes = active.m_coinsdb_cache_bytes;
        cache_bytes = active.m_coinstip_cache_bytes;
        if (!active.ResizeCoinsCaches(cache_bytes * ACTIVE_SHARE_WHILE_LOADING,
                                      db_bytes * ACTIVE_SHARE_WHILE_LOADING)) {
            return Error("Failed to write to coin database.");
        }
        // Starts without a mempool; SwitchToSnapshotChainstate checks this and hands over the one
        // of the active chainstate.
        snapshot_chainstate = std::make_unique<Chainstate>(nullptr, m_blockman, *this, base_hash);
    }

    util::Outcome<void> populated;
    // A database error is turned into an ordinary failure, so that DiscardSnapshot below still
    // runs.
    try {
        {
            const UniqueLock lock{cs_main};
            // A load that a crash cut off may have left coins.
            snapshot_chainstate->OpenCoinsDB(db_bytes * SNAPSHOT_SHARE_WHILE_LOADING, in_memory,
                                             /*wipe=*/true);
            snapshot_chainstate->SetUpCoinsCache(cache_bytes * SNAPSHOT_SHARE_WHILE_LOADING);
        }
        populated = PopulateAndValidateSnapshot(*snapshot_chainstate, coins_file, metadata);
    } catch (const dbwrapper_error& error) {
        // The text is passed as an argument, since a percent sign in it would otherwise be read as
        // part of a format.
        populated = Error("%s", error.what());
    }

    {
        const UniqueLock lock{cs_main};
        if (!populated) {
            return DiscardSnapshot(std::move(snapshot_chainstate),
                                   Error("Population failed: %s", OutcomeErrorText(populated).untranslated));
        }
        // InstallSnapshot owns the chainstate from here on and discards it itself when it fails,
        // so only the reason is passed on.
        if (const util::Outcome<void> installed =
                InstallSnapshot(std::move(snapshot_chainstate), *base, in_memory);
            !installed) {
            return OutcomeErrorText(installed);
        }
    }
    // The next blocks may be here already. What goes wrong with them does not concern the snapshot.
    BlockValidationState state;
    GetActiveChainstate().ActivateBestChain(state);
    return base;
}

// Makes the checks and disk writes that can fail first, and changes the manager's own state after
// them. A refusal therefore leaves the active chainstate in charge. The caller holds cs_main
// throughout, so the tip and the mempool cannot change between check and switch.
util::Outcome<void> ChainstateManager::InstallSnapshot(std::unique_ptr<Chainstate> snapshot_chainstate,
                                                       CBlockIndex& base, bool in_memory)
{
    FATAL_CHECK(!m_snapshot_chainstate);
    // The tip may have moved on during the load. The base must still sort after it by work, or the
    // switch would be a step back.
    if (!BlockIndexWorkOrder{}(ActiveTip(), &base)) {
        return DiscardSnapshot(std::move(snapshot_chainstate),
                               Error("work does not exceed active chainstate"));
    }
    // Transactions may have come while the coins were loaded.
    if (const util::Outcome<void> empty = CheckMempoolIsEmpty(GetActiveChainstate().GetMempool()); !empty) {
        return DiscardSnapshot(std::move(snapshot_chainstate), OutcomeErrorText(empty));
    }
    // A chainstate in memory has no folder to mark, and StoreSnapshotMark relies on there being a
    // path.
    if (!in_memory) {
        if (const util::Outcome<void> stored = StoreSnapshotMark(*snapshot_chainstate, base); !stored) {
            return DiscardSnapshot(std::move(snapshot_chainstate), OutcomeErrorText(stored));
        }
    }

    // The pointer must be set before SwitchToSnapshotChainstate, which reads it, and the tip is
    // set before the chainstate becomes the active one.
    m_snapshot_chainstate = std::move(snapshot_chainstate);
    m_snapshot_chainstate->m_chain.SetTip(base);
    SwitchToSnapshotChainstate();
    m_blockman.m_snapshot_height = base.nHeight;
    // The entry can be dereferenced, because PopulateAndValidateSnapshot refuses a base at a
    // height that has none.
    m_tree.StartFromSnapshot(base, GetParams().SnapshotAtHeight(base.nHeight)->chainTxCount);
    LOG_INFO("[snapshot] successfully activated snapshot %s\n", base.GetBlockHash().GetHex());
    LOG_INFO("[snapshot] (%.2f MB)\n", Megabytes(m_snapshot_chainstate->CoinsTip()));
    MaybeRebalanceCaches();
    return {};
}

// The mark makes the coins those of the node. What they need in the block tree is on the disk before it.
util::Outcome<void> ChainstateManager::StoreSnapshotMark(Chainstate& snapshot_chainstate, CBlockIndex& base)
{
    // Treats the blocks that the snapshot replaces as if they had been connected.
    for (CBlockIndex* entry = &base; entry->nHeight >= std::max(GetConsensus().segwitHeight, 1);
         entry = entry->pprev) {
        // The lower bound of 1 leaves out the genesis block and ends the loop before pprev becomes
        // null. With a segwitHeight of 0 and a base at height 3, the entries at 3, 2 and 1 get the
        // flag. A base below segwitHeight leaves the loop without a single pass.
        entry->nStatus |= BLOCK_WITNESS_RULES;
        m_tree.MarkDirty(*entry);
    }
    try {
        if (!m_blockman.WriteDirtyBlockIndex()) return Error("could not write the block index");
        if (!node::WriteSnapshotBaseBlockhash(*snapshot_chainstate.CoinsDB().StoragePath(),
                                              base.GetBlockHash())) {
            return Error("could not write base blockhash");
        }
    } catch (const std::runtime_error& error) {
        return Error("%s", error.what());
    }
    return {};
}

// Makes the cheap refusals before memory is shifted or a folder is touched. The caller must hold
// cs_main.
util::Outcome<CBlockIndex*> ChainstateManager::FindSnapshotBase(const uint256& base_hash)
{
    if (SnapshotBlockhash()) return Error("Can't activate a snapshot-based chainstate more than once");
    if (!GetParams().SnapshotOfBlock(base_hash)) {
        return Error("assumeutxo block hash in snapshot metadata not recognized (hash: %s). The following "
                     "snapshot heights are available: %s",
                     base_hash.GetHex(), JoinHeights(GetParams().GetAvailableSnapshotHeights()));
    }
    CBlockIndex* const base = m_tree.Find(base_hash);
    if (!base) {
        return Error("The base block header (%s) must appear in the headers chain. Make sure all headers are "
                     "syncing, and call loadtxoutset again",
                     base_hash.GetHex());
    }
    if (base->nStatus & BLOCK_FAILED_MASK) {
        return Error("The base block header (%s) is part of an invalid chain", base_hash.GetHex());
    }
    const CBlockIndex* const best_header = m_tree.BestHeader();
    // The base must lie on the best header chain. With a base at height 100 and a best header at
    // 150, the ancestor of that header at height 100 has to be the base itself.
    if (!best_header || best_header->GetAncestor(base->nHeight) != base) {
        return Error("A forked headers-chain with more work than the chain with the snapshot base block "
                     "header exists. Please proceed to sync without AssumeUtxo.");
    }
    if (const util::Outcome<void> empty = CheckMempoolIsEmpty(GetActiveChainstate().GetMempool()); !empty) {
        return OutcomeErrorText(empty);
    }
    return base;
}

util::Outcome<void> ChainstateManager::PopulateAndValidateSnapshot(Chainstate& snapshot_chainstate,
                                                                   AutoFile& coins_file,
                                                                   const node::SnapshotMetadata& metadata)
{
    const uint256& base_hash = metadata.base_block_hash;
    CCoinsViewCache* cache;
    CBlockIndex* base;
    {
        const UniqueLock lock{cs_main};
        cache = &snapshot_chainstate.CoinsTip();
        base = m_tree.Find(base_hash);
        if (!base) return Error("Did not find snapshot start blockheader %s", base_hash.GetHex());
        // It is checked again once the coins are there, but then the work is done.
        if (!BlockIndexWorkOrder{}(ActiveTip(), base)) {
            return Error("Work does not exceed active chainstate");
        }
    }
    const AssumeutxoEntry* const expected = GetParams().SnapshotAtHeight(base->nHeight);
    if (!expected) {
        return Error("Assumeutxo height in snapshot metadata not recognized (%d) - refusing to load snapshot",
                     base->nHeight);
    }

    LOG_INFO("[snapshot] loading %d coins from snapshot %s\n", metadata.coin_count, base_hash.GetHex());
    SnapshotCoinsReader reader{coins_file, metadata.coin_count, base->nHeight, snapshot_chainstate,
                               *cache,     m_interrupt};
    if (const util::Outcome<void> read = reader.ReadAll(); !read) return read;
    // Only now that all coins are in the cache may the true hash replace a random one set by
    // FlushIfLarge. The flush below writes it with the remaining coins.
    cache->SetBestBlock(base_hash);
    LOG_INFO("[snapshot] loaded %d (%.2f MB) coins from snapshot %s\n", metadata.coin_count,
             Megabytes(*cache), base_hash.GetHex());
    if (!FlushSnapshotToDisk(*cache, /*snapshot_loaded=*/true)) {
        return Error("Failed to write to coin database.");
    }
    FATAL_CHECK(cache->GetBestBlock() == base_hash);

    // The hash is computed from the database and not from the cache, so the flush has to come
    // first.
    if (const util::Outcome<void> checked = CheckSnapshotHash(snapshot_chainstate, expected->utxoSetHash);
        !checked) {
        return checked;
    }
    LOG_INFO("[snapshot] validated snapshot (%.2f MB)\n", Megabytes(*cache));
    return {};
}

util::Outcome<void> ChainstateManager::CheckSnapshotHash(Chainstate& snapshot_chainstate,
                                                         const uint256& expected)
{
    CCoinsViewDB* coins;
    {
        const UniqueLock lock{cs_main};
        coins = &snapshot_chainstate.CoinsDB();
    }
    const std::optional<CoinStatsRecord> stats = CountCoins(*coins);
    // CountCoins gives no value both when it is interrupted and when it fails; the signal decides
    // which of the two is reported.
    if (!stats && m_interrupt) return Error("Aborting after an interrupt was requested");
    if (!stats) return Error("Failed to generate coins stats");
    // The reader refuses only malformed data. A well-formed coin that is wrong, missing or added
    // shows up here as a different hash.
    if (stats->set_hash != expected) {
        return Error("Bad snapshot content hash: expected %s, got %s", expected.GetHex(),
                     stats->set_hash.GetHex());
    }
    return {};
}

// Gives its memory back and removes what it has written. Gives the reason back.
bilingual_str ChainstateManager::DiscardSnapshot(std::unique_ptr<Chainstate> snapshot_chainstate,
                                                 bilingual_str reason)
{
    // Undoes the lopsided split that ActivateSnapshot made for the load.
    MaybeRebalanceCaches();
    if (const auto directory = node::FindSnapshotChainstateDir(m_options.datadir)) {
        // LevelDB locks the folder of an open database, so the deletion below would fail without
        // this.
        snapshot_chainstate.reset(); // closes the database
        if (!DeleteCoinsDBFromDisk(*directory, /*is_snapshot=*/true)) {
            GetNotifications().fatalErrorRaised(tinyformat::formatBilingual(
                Tr("Failed to remove snapshot chainstate dir (%s). Manually remove it before restarting.\n"),
                PathToUtf8String(*directory)));
        }
    }
    return reason;
}

bool ChainstateManager::DetectSnapshotChainstate()
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(!m_snapshot_chainstate);
    const auto directory = node::FindSnapshotChainstateDir(m_options.datadir);
    if (!directory) return false;
    // The check closes the database again before it returns, so the folder can be deleted here.
    if (!IsSnapshotComplete(*directory)) {
        LOG_INFO("[snapshot] removing what an unfinished load has left (%s)\n", PathToUtf8String(*directory));
        DeleteCoinsDBFromDisk(*directory, /*is_snapshot=*/true);
        return false;
    }
    const std::optional<uint256> base_hash = node::ReadSnapshotBaseBlockhash(*directory);
    // Without a readable hash the folder is left as it is and no switch takes place.
    if (!base_hash) return false;
    LOG_INFO("[snapshot] detected active snapshot chainstate (%s) - loading\n", PathToUtf8String(*directory));
    m_snapshot_chainstate = std::make_unique<Chainstate>(nullptr, m_blockman, *this, *base_hash);
    LOG_INFO("[snapshot] switching active chainstate to %s\n", m_snapshot_chainstate->ToString());
    SwitchToSnapshotChainstate();
    return true;
}

// The mempool goes with the active chainstate.
void ChainstateManager::SwitchToSnapshotChainstate()
{
    // A reference to the pointer itself, so that the exchange below also clears the field in the
    // old chainstate.
    CTxMemPool*& mempool = m_active_chainstate->m_mempool;
    FATAL_CHECK(mempool && mempool->size() == 0);
    FATAL_CHECK(!m_snapshot_chainstate->m_mempool);
    m_snapshot_chainstate->m_mempool = std::exchange(mempool, nullptr);
    m_active_chainstate->m_candidates.EndAtSnapshot(true);
    // Comes last, because the lines above still reach the old chainstate through this pointer.
    m_active_chainstate = m_snapshot_chainstate.get();
}
