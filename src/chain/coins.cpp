/*
 * Stacks views of the unspent coins: a cache answers from its own entries and fetches the others
 * from the view below. Changed entries are flagged and linked into a ring around a sentinel, which
 * a flush or sync passes to BatchWrite of the view below; if that is a cache too, it merges them
 * one by one. Dirty means the entry must be written down, fresh that the view below has no unspent
 * coin there. Every change of a cached coin must also adjust cachedCoinsUsage.
 */
#include "chain/coins.h"

#include "logging/logger.h"
#include "util/checks.h"

#include <algorithm>
#include <cstdlib>
#include <stdexcept>

namespace {

// One lasting object, so that functions returning a reference have something to refer to when
// there is no coin.
const UnspentCoin& SpentCoin()
{
    static const UnspentCoin coin;
    return coin;
}

} // namespace

// An entry is in the ring exactly while it has a flag. The first flag links it in just before the
// sentinel, so the ring keeps the order of the first changes; a second flag leaves the links
// alone.
void CachedCoin::AddFlag(Flags flag, CachedCoin& sentinel)
{
    if (flags == 0) {
        prev = sentinel.prev;
        next = &sentinel;
        prev->next = this;
        sentinel.prev = this;
    }
    flags |= flag;
}

// Clears the links as well, so a loop over the ring must not read next from this entry afterwards.
void CachedCoin::ClearFlags()
{
    if (flags == 0) return;
    prev->next = next;
    next->prev = prev;
    prev = next = nullptr;
    flags = 0;
}

std::optional<UnspentCoin> CCoinsView::LookupCoin(const COutPoint&) const { return std::nullopt; }
bool CCoinsView::HaveCoin(const COutPoint& outpoint) const { return LookupCoin(outpoint).has_value(); }
uint256 CCoinsView::GetBestBlock() const { return {}; }
std::vector<uint256> CCoinsView::ListHeadBlocks() const { return {}; }
// Refuses the write, so a cache directly above keeps its changes.
bool CCoinsView::BatchWrite(CoinsFlushCursor&, const uint256&) { return false; }
std::unique_ptr<CCoinsViewCursor> CCoinsView::Cursor() const { return nullptr; }
size_t CCoinsView::EstimateDiskSize() const { return 0; }

std::optional<UnspentCoin> CCoinsViewBacked::LookupCoin(const COutPoint& outpoint) const
{
    return m_base->LookupCoin(outpoint);
}
bool CCoinsViewBacked::HaveCoin(const COutPoint& outpoint) const { return m_base->HaveCoin(outpoint); }
uint256 CCoinsViewBacked::GetBestBlock() const { return m_base->GetBestBlock(); }
std::vector<uint256> CCoinsViewBacked::ListHeadBlocks() const { return m_base->ListHeadBlocks(); }
bool CCoinsViewBacked::BatchWrite(CoinsFlushCursor& cursor, const uint256& best_block)
{
    return m_base->BatchWrite(cursor, best_block);
}
std::unique_ptr<CCoinsViewCursor> CCoinsViewBacked::Cursor() const { return m_base->Cursor(); }
size_t CCoinsViewBacked::EstimateDiskSize() const { return m_base->EstimateDiskSize(); }

CCoinsViewCache::CCoinsViewCache(CCoinsView* base, bool fixed_salt)
    : CCoinsViewBacked{base}, m_fixedSalt{fixed_salt}, m_flaggedSentinel{COutPoint{}},
      m_contents{std::make_unique<Contents>(fixed_salt)}
{
    ResetFlaggedRing();
}

void CCoinsViewCache::ResetFlaggedRing()
{
    // An empty ring is the sentinel linked to itself, which lets AddFlag do without null checks.
    m_flaggedSentinel.prev = m_flaggedSentinel.next = &m_flaggedSentinel;
}

// Fills the cache even though it is const. The entry returned may be spent; null means that no
// view has the coin. Absence is not remembered, so the next call asks below again.
CachedCoin* CCoinsViewCache::LoadCoinEntry(const COutPoint& outpoint) const
{
    if (CachedCoin* entry = m_contents->cacheCoins.Find(outpoint)) return entry;
    // Nothing is inserted before the view below has answered: it may throw.
    std::optional<UnspentCoin> coin = m_base->LookupCoin(outpoint);
    if (!coin) return nullptr;
    CachedCoin& entry = m_contents->cacheCoins.Insert(outpoint);
    entry.coin = std::move(*coin);
    cachedCoinsUsage += entry.coin.DynamicMemoryUsage();
    // With nothing unspent below, the entry can later be erased instead of being written as spent.
    if (entry.coin.IsSpent()) entry.MarkFresh(m_flaggedSentinel);
    return &entry;
}

std::optional<UnspentCoin> CCoinsViewCache::LookupCoin(const COutPoint& outpoint) const
{
    const CachedCoin* entry = LoadCoinEntry(outpoint);
    if (!entry || entry->coin.IsSpent()) return std::nullopt;
    return entry->coin;
}

bool CCoinsViewCache::HaveCoin(const COutPoint& outpoint) const
{
    const CachedCoin* entry = LoadCoinEntry(outpoint);
    return entry && !entry->coin.IsSpent();
}

// Avoids copying the coin, but the reference points into the cache and must not outlive the entry.
const UnspentCoin& CCoinsViewCache::PeekCoin(const COutPoint& outpoint) const
{
    const CachedCoin* entry = LoadCoinEntry(outpoint);
    return entry ? entry->coin : SpentCoin();
}

// Neither asks the view below nor adds an entry, so false does not mean that the coin is unknown
// there.
bool CCoinsViewCache::HaveCachedCoin(const COutPoint& outpoint) const
{
    const CachedCoin* entry = m_contents->cacheCoins.Find(outpoint);
    return entry && !entry->coin.IsSpent();
}

uint256 CCoinsViewCache::GetBestBlock() const
{
    // Null stands for not yet asked. Once known, the hash is kept here until BatchWrite replaces
    // it.
    if (hashBlock.IsNull()) hashBlock = m_base->GetBestBlock();
    return hashBlock;
}

bool CCoinsViewCache::HaveAllInputs(const CTransaction& transaction) const
{
    // A coinbase has an input that refers to no coin.
    return transaction.IsCoinBase() ||
           std::all_of(transaction.vin.begin(), transaction.vin.end(),
                       [&](const CTxIn& input) { return HaveCoin(input.prevout); });
}

void CCoinsViewCache::InsertCoin(const COutPoint& outpoint, UnspentCoin&& coin, bool possible_overwrite)
{
    FATAL_CHECK(!coin.IsSpent());
    // Such outputs never get an entry, so a later RemoveCoin does not find one for them either.
    if (coin.out.scriptPubKey.IsProvablyUnspendable()) return;

    CachedCoin* entry = m_contents->cacheCoins.Find(outpoint);
    // Looks at this cache alone. If the view below may hold the coin, the caller must pass true,
    // as the entry may otherwise be marked fresh.
    if (!possible_overwrite && entry && !entry->coin.IsSpent()) {
        throw std::logic_error("Attempted to overwrite an unspent coin (when possible_overwrite is false)");
    }
    if (!entry) entry = &m_contents->cacheCoins.Insert(outpoint);
    // A spent entry that is dirty hides a coin below, which this one must replace there.
    const bool fresh = !possible_overwrite && !entry->IsDirty();
    cachedCoinsUsage -= entry->coin.DynamicMemoryUsage();
    entry->coin = std::move(coin);
    cachedCoinsUsage += entry->coin.DynamicMemoryUsage();
    entry->MarkDirty(m_flaggedSentinel);
    // A wrong mark would lose a spend: RemoveCoin would erase the entry, and the coin below would
    // show again.
    if (fresh) entry->MarkFresh(m_flaggedSentinel);
}

// An entry already here wins, even a spent one, and the new coin is dropped. The entry is dirty
// but not fresh, so spending it later still reaches the view below.
void CCoinsViewCache::EmplaceCoinUnchecked(const COutPoint& outpoint, UnspentCoin&& coin)
{
    if (m_contents->cacheCoins.Find(outpoint)) return;
    CachedCoin& entry = m_contents->cacheCoins.Insert(outpoint);
    entry.coin = std::move(coin);
    cachedCoinsUsage += entry.coin.DynamicMemoryUsage();
    entry.MarkDirty(m_flaggedSentinel);
}

bool CCoinsViewCache::RemoveCoin(const COutPoint& outpoint, UnspentCoin* destination)
{
    // The coin is fetched even if it is about to be spent, because the entry must then record the
    // spend for the view below.
    CachedCoin* entry = LoadCoinEntry(outpoint);
    if (!entry) return false;
    // Must come before the move, which may leave the coin with less memory to count.
    cachedCoinsUsage -= entry->coin.DynamicMemoryUsage();
    if (destination) *destination = std::move(entry->coin);
    // The view below has nothing to delete, so the entry can vanish. Otherwise it stays as a spent
    // one until the next write.
    if (entry->IsFresh()) {
        m_contents->cacheCoins.Erase(*entry);
    } else {
        entry->MarkDirty(m_flaggedSentinel);
        entry->coin.SetSpent();
    }
    return true;
}

void CCoinsViewCache::EvictIfClean(const COutPoint& outpoint)
{
    CachedCoin* entry = m_contents->cacheCoins.Find(outpoint);
    // A flagged entry holds what the view below may not know yet, so it must stay.
    if (!entry || entry->flags != 0) return;
    cachedCoinsUsage -= entry->coin.DynamicMemoryUsage();
    m_contents->cacheCoins.Erase(*entry);
}

bool CCoinsViewCache::BatchWrite(CoinsFlushCursor& cursor, const uint256& best_block)
{
    for (CachedCoin* child = cursor.Begin(); child != cursor.End(); child = child->next) {
        // An entry that is fresh but not dirty has nothing to pass on.
        if (child->IsDirty()) TakeOver(cursor, *child);
    }
    // Set after the coins, so an exception while merging leaves the old hash.
    hashBlock = best_block;
    return true;
}

void CCoinsViewCache::TakeOver(const CoinsFlushCursor& cursor, CachedCoin& child)
{
    CachedCoin* entry = m_contents->cacheCoins.Find(child.outpoint);
    const bool known = entry != nullptr;
    if (!known) {
        // Made and spent above: nobody below has ever heard of it.
        if (child.IsFresh() && child.coin.IsSpent()) return;
        entry = &m_contents->cacheCoins.Insert(child.outpoint);
    } else if (child.IsFresh() && !entry->coin.IsSpent()) {
        // The child claims that nothing unspent is here, yet there is: merging could lose a coin
        // or a spend.
        throw std::logic_error("FRESH flag misapplied to coin that exists in parent cache");
    }

    cachedCoinsUsage -= entry->coin.DynamicMemoryUsage();
    // Neither this cache's base nor, after the erasure, this cache has the coin. An entry inserted
    // just above has no flags yet and does not come this way.
    if (entry->IsFresh() && child.coin.IsSpent()) {
        m_contents->cacheCoins.Erase(*entry);
        return;
    }
    // A flush discards the child's entries, so the script can be moved. After a sync the child
    // still uses its coin.
    if (cursor.WillErase()) {
        entry->coin = std::move(child.coin);
    } else {
        entry->coin = child.coin;
    }
    cachedCoinsUsage += entry->coin.DynamicMemoryUsage();
    entry->MarkDirty(m_flaggedSentinel);
    // An entry that was here may hide a coin further below, whatever the child knows.
    if (!known && child.IsFresh()) entry->MarkFresh(m_flaggedSentinel);
}

std::unique_ptr<CCoinsViewCursor> CCoinsViewCache::Cursor() const
{
    // Passing on the cursor of the view below would leave out the changes held here.
    throw std::logic_error("CCoinsViewCache cursor iteration not supported.");
}

bool CCoinsViewCache::FlushToBase()
{
    CoinsFlushCursor cursor{m_flaggedSentinel, /*will_erase=*/true};
    // On failure nothing has been cleared, so the changes remain and can be written again.
    if (!m_base->BatchWrite(cursor, hashBlock)) return false;
    // The heap takes scripts back fastest in the order in which it gave them.
    for (CachedCoin* entry = cursor.Begin(); entry != cursor.End(); entry = entry->next) {
        entry->coin.SetSpent();
    }
    m_contents->cacheCoins.Clear();
    // The sentinel still points at entries that are gone; the next AddFlag would write through
    // those pointers.
    ResetFlaggedRing();
    ReallocateCache();
    cachedCoinsUsage = 0;
    return true;
}

// Unlike a flush, keeps the unspent coins as clean entries, so later lookups still find them here.
bool CCoinsViewCache::SyncToBase()
{
    CoinsFlushCursor cursor{m_flaggedSentinel, /*will_erase=*/false};
    if (!m_base->BatchWrite(cursor, hashBlock)) return false;
    ForgetChanges();
    return true;
}

// To be called once the view below has the changes. Each round must take the first entry out of
// the ring, by erasing it or clearing its flags, or the loop would not end. Spent entries can go
// because the view below no longer has those coins either.
void CCoinsViewCache::ForgetChanges()
{
    while (m_flaggedSentinel.next != &m_flaggedSentinel) {
        CachedCoin& entry = *m_flaggedSentinel.next;
        if (entry.coin.IsSpent()) {
            cachedCoinsUsage -= entry.coin.DynamicMemoryUsage();
            m_contents->cacheCoins.Erase(entry);
        } else {
            entry.ClearFlags();
        }
    }
}

// Replaces map and pool together, which gives back chunks and buckets that clearing alone need not
// release. Pointers to entries do not survive this, hence the check that none are left.
void CCoinsViewCache::ReallocateCache()
{
    CoinsMap& cacheCoins = m_contents->cacheCoins;
    FATAL_CHECK(cacheCoins.size() == 0);
    // The old memory goes before the new is taken.
    m_contents.reset();
    m_contents = std::make_unique<Contents>(m_fixedSalt);
}

size_t CCoinsViewCache::DynamicMemoryUsage() const
{
    // The pool keeps each chunk in a list of its own making.
    constexpr size_t CHUNK_USAGE = AllocationUsage(CoinsPoolResource::CHUNK_BYTES) + 48;
    // Entries are counted by whole pool chunks, used or not. Buckets add 8 bytes each, so 1000 of
    // them count as 8000 before allocation overhead, and cachedCoinsUsage adds what the coins hold
    // outside the pool.
    return m_contents->pool.ChunkCount() * CHUNK_USAGE +
           AllocationUsage(m_contents->cacheCoins.BucketCount() * sizeof(uint64_t)) + cachedCoinsUsage;
}

// A failed read must not pass for a missing coin, or valid blocks could be rejected. So the
// callbacks run, the error is logged and the process ends. Exceptions other than
// std::runtime_error pass through.
template <typename Operation>
auto CCoinsViewErrorCatcher::ExecuteBackedWrapper(const Operation& operation) const
{
    try {
        return operation();
    } catch (const std::runtime_error& error) {
        for (const auto& callback : m_callbacks) callback();
        LOG_ERROR("Error reading from database: %s\n", error.what());
        std::abort();
    }
}

std::optional<UnspentCoin> CCoinsViewErrorCatcher::LookupCoin(const COutPoint& outpoint) const
{
    return ExecuteBackedWrapper([&] { return CCoinsViewBacked::LookupCoin(outpoint); });
}

bool CCoinsViewErrorCatcher::HaveCoin(const COutPoint& outpoint) const
{
    return ExecuteBackedWrapper([&] { return CCoinsViewBacked::HaveCoin(outpoint); });
}

void AddTransactionCoins(CCoinsViewCache& cache, const CTransaction& transaction, int32_t height,
                         bool check_for_overwrite)
{
    const bool coinbase = transaction.IsCoinBase();
    for (uint32_t i = 0; i < transaction.vout.size(); ++i) {
        const COutPoint outpoint{transaction.GetHash(), i};
        // Without the lookup, coinbase outputs count as possible overwrites: a duplicate replaces
        // the old coin instead of throwing, and the entry is not marked fresh. Other transactions
        // are then trusted to be new, and InsertCoin throws if this cache holds the coin unspent.
        const bool overwrite = check_for_overwrite ? cache.HaveCoin(outpoint) : coinbase;
        cache.InsertCoin(outpoint, UnspentCoin{transaction.vout[i], static_cast<uint32_t>(height), coinbase},
                         overwrite);
    }
}

// Tries the indexes from first up to but not including end. Each one the cache lacks is looked up
// below, so a wide range can be slow. The result is a spent coin when none is found.
const UnspentCoin& FindAnyCoinOfTx(const CCoinsViewCache& cache, const uint256& txid, uint32_t first,
                                   uint32_t end)
{
    for (uint32_t n = first; n < end; ++n) {
        const UnspentCoin& coin = cache.PeekCoin(COutPoint{txid, n});
        if (!coin.IsSpent()) return coin;
    }
    return SpentCoin();
}
