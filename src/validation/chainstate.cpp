/*
 * Sets up the coins storage of a chainstate and answers questions about its active chain.
 * OpenCoinsDB comes before SetUpCoinsCache, and CoinsTip can be used after both. Reads that miss
 * the cache pass through the error catcher to the database. Most functions here check that the
 * caller holds cs_main, while IsDisabled takes it itself.
 */
#include "validation/chainstate.h"

#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "storage/utxo_snapshot.h"
#include "util/checks.h"
#include "util/clock.h"
#include "util/format.h"
#include "validation/block_script_checks.h"
#include "validation/chainstate_manager.h"

#include <utility>

namespace {

// A chain whose tip is older says little about the fees of the coming blocks.
constexpr int64_t MAX_TIP_AGE_FOR_FEES = 3 * 60 * 60;

} // namespace

// The catcher is given the address of m_dbview, so the database must stay declared before it: it
// is then built first and destroyed last.
CoinsViews::CoinsViews(DatabaseParams params, CoinsDatabaseOptions options)
    : m_dbview{std::move(params), options}, m_catcherview{&m_dbview}
{
}

void CoinsViews::CreateCache() { m_cacheview = std::make_unique<CCoinsViewCache>(&m_catcherview); }

Chainstate::Chainstate(CTxMemPool* mempool, node::BlockManager& blockman, ChainstateManager& chainman,
                       std::optional<uint256> from_snapshot_blockhash)
    : m_blockman{blockman}, m_tree{blockman.m_tree}, m_chainman{chainman},
      m_from_snapshot_blockhash{from_snapshot_blockhash}, m_candidates{m_tree, m_chain}, m_mempool{mempool}
{
}

Chainstate::~Chainstate() = default;

// Reopening discards the coins cache together with the old views, so SetUpCoinsCache has to follow
// again.
void Chainstate::OpenCoinsDB(size_t cache_bytes, bool in_memory, bool wipe, std::string name)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (m_from_snapshot_blockhash) name += SNAPSHOT_CHAINSTATE_SUFFIX;
    const ChainstateManagerOptions& options = m_chainman.m_options;
    // Assignment alone would not do, since the new views are built before it releases the old
    // ones.
    m_coins_views.reset(); // gives the database's lock back
    m_coins_views = std::make_unique<CoinsViews>(DatabaseParams{.directory = options.datadir / name,
                                                                .cache_size = cache_bytes,
                                                                .in_memory = in_memory,
                                                                .wipe_existing = wipe,
                                                                .use_obfuscation = true,
                                                                .tuning = options.coins_db_tuning},
                                                 options.coins_db_options);
    m_coinsdb_cache_bytes = cache_bytes;
}

void Chainstate::SetUpCoinsCache(size_t cache_bytes)
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(m_coins_views != nullptr);
    m_coinstip_cache_bytes = cache_bytes;
    m_coins_views->CreateCache();
}

CCoinsViewCache& Chainstate::CoinsTip()
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(m_coins_views);
    FATAL_CHECK(m_coins_views->m_cacheview);
    return *m_coins_views->m_cacheview;
}

CCoinsViewDB& Chainstate::CoinsDB()
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(m_coins_views);
    return m_coins_views->m_dbview;
}

CCoinsViewErrorCatcher& Chainstate::CoinsErrorCatcher()
{
    FATAL_CHECK(cs_main.IsHeld());
    FATAL_CHECK(m_coins_views);
    return m_coins_views->m_catcherview;
}

bool Chainstate::IsDisabled() const
{
    const UniqueLock lock{cs_main};
    return m_disabled;
}

std::unique_lock<RecursiveMutex> Chainstate::LockMempool() const
{
    return m_mempool ? std::unique_lock{m_mempool->cs_mempool} : std::unique_lock<RecursiveMutex>{};
}

const CBlockIndex* Chainstate::SnapshotBase()
{
    FATAL_CHECK(cs_main.IsHeld());
    if (!m_from_snapshot_blockhash) return nullptr;
    // The snapshot's hash is fixed for the object's life, so one lookup is enough. The block must
    // already be in the tree at the first call, or the process ends.
    if (!m_snapshot_base_cache) {
        m_snapshot_base_cache = m_tree.Find(*m_from_snapshot_blockhash);
        FATAL_CHECK(m_snapshot_base_cache);
    }
    return m_snapshot_base_cache;
}

std::string Chainstate::ToString() const
{
    const CBlockIndex* tip = m_chain.Tip();
    return tinyformat::formatString("Chainstate [%s] @ height %d (%s)",
                                    m_from_snapshot_blockhash ? "snapshot" : "ibd", tip ? tip->nHeight : -1,
                                    tip ? tip->GetBlockHash().ToString() : "null");
}

const CBlockIndex* Chainstate::FindLocatorFork(const CBlockLocator& locator) const
{
    FATAL_CHECK(cs_main.IsHeld());
    for (const uint256& hash : locator.vHave) {
        const CBlockIndex* entry = m_tree.Find(hash);
        if (!entry) continue;
        if (m_chain.Contains(*entry)) return entry;
        const CBlockIndex* tip = m_chain.Tip();
        // The other side may be ahead on the same branch. With our tip at 100 and its block at 105
        // built on that tip, the shared point is the tip itself.
        if (tip && entry->GetAncestor(m_chain.Height()) == tip) return tip;
    }
    return m_chain.Genesis();
}

bool Chainstate::TipLacksWitnessValidation() const
{
    FATAL_CHECK(cs_main.IsHeld());
    const int segwit_height = m_chainman.GetConsensus().segwitHeight;
    // One block without the flag decides. With segwit from height 100 and the tip at 103, blocks
    // 103 down to 100 are looked at; an empty chain or a lower tip gives false.
    for (const CBlockIndex* entry = m_chain.Tip(); entry && entry->nHeight >= segwit_height;
         entry = entry->pprev) {
        if (!(entry->nStatus & BLOCK_WITNESS_RULES)) return true;
    }
    return false;
}

bool IsTipCurrentForFeeEstimation(Chainstate& chainstate)
{
    FATAL_CHECK(cs_main.IsHeld());
    const ChainstateManager& chainman = chainstate.m_chainman;
    if (chainman.IsInitialBlockDownload()) return false;
    const CBlockIndex* tip = chainstate.m_chain.Tip();
    if (tip->GetBlockTime() < GetMockableTimeSeconds() - MAX_TIP_AGE_FOR_FEES) return false;
    // The tip may trail the best header by one block: with that header at 500, a tip at 499 counts
    // as current and one at 498 does not.
    return tip->nHeight >= chainman.m_tree.BestHeader()->nHeight - 1;
}
