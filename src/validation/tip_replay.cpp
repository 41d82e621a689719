/*
 * Repairs the coins database after an interrupted write and sets the chain's tip from the coins.
 * ReplayBlocks takes the two block hashes that the write left behind, undoes blocks from the old
 * tip down to the fork and applies those up to the new tip. Both steps work on one cache, which
 * hands its changes through ReplayedCoins to the database whenever it grows too large.
 * LoadChainTip needs coins with a best block and looks that block up in the index. Both entry
 * points need cs_main.
 */
#include "kernel/cs_main.h"
#include "kernel/notifications.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/translation.h"
#include "validation/chainstate_manager.h"

namespace {

void ReportReplay(kernel::Notifications& notifications, int percent)
{
    notifications.reportProgress(TranslatedLiteralToBilingual(Tr("Replaying blocks…")), percent,
                                 /*resume_possible=*/false);
}

// Below the cache of a replay, which may hand its changes down at each block on the way. Whatever the
// interrupted write has left, a coin that the way touches ends as the last block to touch it wants, so that a
// replay can be cut off, too.
class ReplayedCoins final : public CCoinsViewBacked
{
public:
    explicit ReplayedCoins(CCoinsViewDB& database) : CCoinsViewBacked{&database}, m_database{database} {}

    // Each flush of the replay's cache ends up here and goes on as a continued write, together
    // with the block that the cache has reached.
    bool BatchWrite(CoinsFlushCursor& cursor, const uint256& reached) override
    {
        return m_database.ContinueWrite(cursor, reached);
    }

private:
    // The same database as the base class has, kept under its own type because ContinueWrite is
    // called on a CCoinsViewDB.
    CCoinsViewDB& m_database;
};

// Flushes only once the cache is above the limit; false means that the flush failed. The size is
// looked at between blocks, so a single block may carry the cache past the limit for a while.
bool KeepWithin(size_t cache_bytes, CCoinsViewCache& cache)
{
    return cache.DynamicMemoryUsage() <= cache_bytes || cache.FlushToBase();
}

} // namespace

bool Chainstate::ReplayBlocks(size_t cache_bytes)
{
    FATAL_CHECK(cs_main.IsHeld());
    const std::vector<uint256> heads = CoinsDB().ListHeadBlocks();
    // No head blocks means that no write was cut off, and there is nothing to replay.
    if (heads.empty()) return true;
    // The first hash is the block that the write was heading for, the second the one it came from.
    if (heads.size() != 2) {
        LOG_ERROR("ReplayBlocks(): unknown inconsistent state\n");
        return false;
    }
    ReportReplay(m_chainman.GetNotifications(), 0);
    LOG_INFO("Replaying blocks\n");

    const CBlockIndex* new_tip = m_tree.Find(heads[0]);
    if (!new_tip) {
        LOG_ERROR("ReplayBlocks(): reorganization to unknown block requested\n");
        return false;
    }
    ReplayedCoins coins{CoinsDB()};
    CCoinsViewCache cache{&coins};
    cache.SetBestBlock(heads[1]);
    const CBlockIndex* fork = nullptr;
    if (!heads[1].IsNull()) { // else it was the first write of all
        const CBlockIndex* old_tip = m_tree.Find(heads[1]);
        if (!old_tip) {
            LOG_ERROR("ReplayBlocks(): reorganization from unknown block requested\n");
            return false;
        }
        // With the old tip at 105, the new one at 107 and the fork at 103, blocks 105 and 104 are
        // undone, then 104 to 107 of the other branch are applied.
        fork = FindCommonAncestor(old_tip, new_tip);
        FATAL_CHECK(fork != nullptr);
        if (!RollBack(old_tip, fork, cache, cache_bytes)) return false;
    }
    if (!RollForward(fork, *new_tip, cache, cache_bytes)) return false;

    // RollForward applies no block when the new tip is the fork itself, so the best block is set
    // here in any case before the last flush.
    cache.SetBestBlock(new_tip->GetBlockHash());
    if (!cache.FlushToBase()) return false;
    m_chainman.GetNotifications().reportProgress({}, 100, /*resume_possible=*/false);
    return true;
}

// Part of a block's changes may never have reached the disk: an unclean result is good enough.
bool Chainstate::RollBack(const CBlockIndex* from, const CBlockIndex* fork, CCoinsViewCache& cache,
                          size_t cache_bytes)
{
    for (const CBlockIndex* entry = from; entry != fork; entry = entry->pprev) {
        // Height 0 is not undone, in step with RollForward, which starts at height 1 at the
        // earliest.
        if (entry->nHeight == 0) continue;
        if (!KeepWithin(cache_bytes, cache)) return false;
        CBlock block;
        if (!m_blockman.ReadBlock(block, *entry)) {
            LOG_ERROR("RollbackBlock(): ReadBlock() failed at %d, hash=%s\n", entry->nHeight,
                      entry->GetBlockHash().ToString());
            return false;
        }
        LOG_INFO("Rolling back %s (%i)\n", entry->GetBlockHash().ToString(), entry->nHeight);
        if (DisconnectBlock(block, entry, cache) == DISCONNECT_FAILED) {
            LOG_ERROR("RollbackBlock(): DisconnectBlock failed at %d, hash=%s\n", entry->nHeight,
                      entry->GetBlockHash().ToString());
            return false;
        }
    }
    return true;
}

bool Chainstate::RollForward(const CBlockIndex* fork, const CBlockIndex& to, CCoinsViewCache& cache,
                             size_t cache_bytes)
{
    // Without a fork, as after the first write of all, the replay starts at height 1.
    const int fork_height = fork ? fork->nHeight : 0;
    for (int height = fork_height + 1; height <= to.nHeight; ++height) {
        // Blocks link only to their predecessors, so the way up is found by asking the new tip for
        // its ancestor at each height.
        const CBlockIndex* entry = to.GetAncestor(height);
        FATAL_CHECK(entry);
        LOG_INFO("Rolling forward %s (%i)\n", entry->GetBlockHash().ToString(), height);
        // With the fork at 100 and the new tip at 103, the reports are 33, 66 and 100, as the
        // fraction is cut off. The divisor is not zero, because the loop runs only when the tip is
        // above the fork.
        ReportReplay(m_chainman.GetNotifications(),
                     (height - fork_height) * 100.0 / (to.nHeight - fork_height));
        // The flush comes before the block is applied, so what it writes ends at a whole block.
        if (!KeepWithin(cache_bytes, cache) || !RollforwardBlock(entry, cache)) return false;
    }
    return true;
}

bool Chainstate::RollforwardBlock(const CBlockIndex* entry, CCoinsViewCache& cache)
{
    CBlock block;
    if (!m_blockman.ReadBlock(block, *entry)) {
        LOG_ERROR("ReplayBlock(): ReadBlock failed at %d, hash=%s\n", entry->nHeight,
                  entry->GetBlockHash().ToString());
        return false;
    }
    for (const TransactionRef& tx : block.vtx) {
        // A coinbase spends no coin. The others are taken in block order, since a transaction may
        // spend outputs of an earlier one in the same block.
        if (!tx->IsCoinBase()) {
            for (const CTxIn& input : tx->vin) cache.RemoveCoin(input.prevout);
        }
        // Its coins may be there already.
        AddTransactionCoins(cache, *tx, entry->nHeight, /*check_for_overwrite=*/true);
    }
    // Set after the last transaction, so that a flush names only a block whose changes are
    // complete.
    cache.SetBestBlock(entry->GetBlockHash());
    return true;
}

bool Chainstate::LoadChainTip()
{
    FATAL_CHECK(cs_main.IsHeld());
    const CCoinsViewCache& coins_cache = CoinsTip();
    FATAL_CHECK(!coins_cache.GetBestBlock().IsNull());
    const CBlockIndex* old_tip = m_chain.Tip();
    // The chain is already where the coins are: nothing is set, and no tip is announced a second
    // time.
    if (old_tip && old_tip->GetBlockHash() == coins_cache.GetBestBlock()) return true;

    CBlockIndex* tip = m_tree.Find(coins_cache.GetBestBlock());
    if (!tip) return false;
    m_chain.SetTip(*tip);
    m_tree.Prefer(*tip); // a start does not move the chain to another block of equal work
    LOG_INFO("Loaded best chain: hashBestChain=%s height=%d date=%s progress=%f\n",
             tip->GetBlockHash().ToString(), m_chain.Height(), FormatUtcDateTime(tip->GetBlockTime()),
             m_chainman.GuessVerificationProgress(tip));
    // The tip of a background chainstate is not announced, as it is not the chain that the node
    // follows.
    if (GetChainstateRole() != ChainstateRole::BACKGROUND) {
        m_chainman.GetNotifications().blockTip(
            SyncStateFor(/*in_initial_download=*/true, m_blockman.m_blockfiles_indexed), *tip);
    }
    return true;
}
