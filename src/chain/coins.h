#pragma once

#include "chain/coins_map.h"
#include "chain/coins_pool.h"
#include "primitives/block.h"
#include "primitives/transaction.h"
#include "util/allocation_size.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

// One output of the coins set, or a spent one, whose output is null.
class UnspentCoin
{
public:
    CTxOut out;
    uint32_t fFromCoinbase : 1;
    uint32_t nHeight : 31;

    UnspentCoin() : fFromCoinbase{0}, nHeight{0} {}
    UnspentCoin(CTxOut output, uint32_t height, bool from_coinbase)
        : out{std::move(output)}, fFromCoinbase{from_coinbase}, nHeight{height}
    {
    }

    bool IsSpent() const { return out.IsNull(); }
    // Also gives the script's memory back.
    void SetSpent() { *this = {}; }
    bool IsFromCoinbase() const { return fFromCoinbase; }
    // Height and coinbase mark as records hold them.
    uint32_t HeightCode() const { return nHeight * 2 + fFromCoinbase; }
    void SetHeightCode(uint32_t code)
    {
        fFromCoinbase = code & 1;
        nHeight = code >> 1;
    }
    // Heap memory of the script.
    size_t DynamicMemoryUsage() const { return AllocationUsage(out.scriptPubKey.allocated_memory()); }
};

// An entry of a coins cache. Entries with a flag form a ring through the cache's sentinel.
struct CachedCoin {
    enum Flags : uint8_t {
        // Differs from the view below.
        DIRTY = 1,
        // The view below has no unspent coin here.
        FRESH = 2,
    };

    const COutPoint outpoint;
    uint8_t flags = 0;
    CachedCoin* prev = nullptr;
    CachedCoin* next = nullptr;
    UnspentCoin coin;

    explicit CachedCoin(const COutPoint& at) : outpoint{at} {}
    CachedCoin(const CachedCoin&) = delete;
    CachedCoin& operator=(const CachedCoin&) = delete;
    ~CachedCoin() { ClearFlags(); }

    bool IsDirty() const { return flags & DIRTY; }
    bool IsFresh() const { return flags & FRESH; }
    void MarkDirty(CachedCoin& sentinel) { AddFlag(DIRTY, sentinel); }
    void MarkFresh(CachedCoin& sentinel) { AddFlag(FRESH, sentinel); }
    // Also leaves the ring.
    void ClearFlags();

private:
    void AddFlag(Flags flag, CachedCoin& sentinel);
};

// The changed entries of a cache, which the view below walks in order to take them over:
//
//     for (CachedCoin* entry = cursor.Begin(); entry != cursor.End(); entry = entry->next) ...
//
// They stay marked as changed until the view below has taken all of them.
class CoinsFlushCursor
{
public:
    // With `will_erase` the source drops all its entries after a successful write.
    CoinsFlushCursor(CachedCoin& sentinel, bool will_erase) : m_sentinel{sentinel}, m_will_erase{will_erase}
    {
    }

    CachedCoin* Begin() const { return m_sentinel.next; }
    CachedCoin* End() const { return &m_sentinel; }
    // Whether coins may be moved out of the entries.
    bool WillErase() const { return m_will_erase; }

private:
    CachedCoin& m_sentinel;
    const bool m_will_erase;
};

// Walks all coins of a view.
class CCoinsViewCursor
{
public:
    explicit CCoinsViewCursor(const uint256& best_block) : m_best_block{best_block} {}
    virtual ~CCoinsViewCursor() = default;

    virtual bool CurrentKey(COutPoint& outpoint) const = 0;
    virtual bool CurrentValue(UnspentCoin& coin) const = 0;
    virtual bool IsValid() const = 0;
    virtual void Next() = 0;

    // As of when the cursor was made.
    const uint256& GetBestBlock() const { return m_best_block; }

private:
    const uint256 m_best_block;
};

// The coins set, or a layer of changes over it. This one is empty.
//
// Views take no lock; the chainstate's are used under cs_main.
class CCoinsView
{
public:
    virtual ~CCoinsView() = default;

    virtual std::optional<UnspentCoin> LookupCoin(const COutPoint& outpoint) const;
    virtual bool HaveCoin(const COutPoint& outpoint) const;
    // The block up to which the coins are current; null when that is not known.
    virtual uint256 GetBestBlock() const;
    // Of an interrupted write, the block that it led to and the one that it came from.
    virtual std::vector<uint256> ListHeadBlocks() const;
    // Takes a cache's changes over. After a failure the cache still has them.
    virtual bool BatchWrite(CoinsFlushCursor& cursor, const uint256& best_block);
    // Null when the view has none.
    virtual std::unique_ptr<CCoinsViewCursor> Cursor() const;
    virtual size_t EstimateDiskSize() const;
};

// Hands everything to another view, which must outlive it.
class CCoinsViewBacked : public CCoinsView
{
public:
    explicit CCoinsViewBacked(CCoinsView* view) : m_base{view} {}
    void ReplaceBase(CCoinsView& view) { m_base = &view; }

    std::optional<UnspentCoin> LookupCoin(const COutPoint& outpoint) const override;
    bool HaveCoin(const COutPoint& outpoint) const override;
    uint256 GetBestBlock() const override;
    std::vector<uint256> ListHeadBlocks() const override;
    bool BatchWrite(CoinsFlushCursor& cursor, const uint256& best_block) override;
    std::unique_ptr<CCoinsViewCursor> Cursor() const override;
    size_t EstimateDiskSize() const override;

protected:
    CCoinsView* m_base;
};

// Keeps coins in memory and collects changes until they are handed to the view below.
//
// Without a flush the view below stays as it was. References to coins hold until the next change.
class CCoinsViewCache : public CCoinsViewBacked
{
public:
    explicit CCoinsViewCache(CCoinsView* base, bool fixed_salt = false);
    CCoinsViewCache(const CCoinsViewCache&) = delete;
    CCoinsViewCache& operator=(const CCoinsViewCache&) = delete;

    std::optional<UnspentCoin> LookupCoin(const COutPoint& outpoint) const override;
    bool HaveCoin(const COutPoint& outpoint) const override;
    uint256 GetBestBlock() const override;
    bool BatchWrite(CoinsFlushCursor& cursor, const uint256& best_block) override;
    std::unique_ptr<CCoinsViewCursor> Cursor() const override;

    void SetBestBlock(const uint256& block) { hashBlock = block; }
    // A spent coin where there is none.
    const UnspentCoin& PeekCoin(const COutPoint& outpoint) const;
    // Does not ask the view below.
    bool HaveCachedCoin(const COutPoint& outpoint) const;
    bool HaveAllInputs(const CTransaction& transaction) const;

    // Does nothing for an output that can never be spent. Without `possible_overwrite` the outpoint must not
    // hold an unspent coin, neither here nor below.
    void InsertCoin(const COutPoint& outpoint, UnspentCoin&& coin, bool possible_overwrite);
    // For bulk loading: the caller knows that the outpoint is not cached.
    void EmplaceCoinUnchecked(const COutPoint& outpoint, UnspentCoin&& coin);
    // Spends a coin, and moves it to the destination if there is one. False when nothing is known of it.
    bool RemoveCoin(const COutPoint& outpoint, UnspentCoin* destination = nullptr);
    // Forgets a coin that was only read.
    void EvictIfClean(const COutPoint& outpoint);

    // Hands all changes down and empties the cache. After a failure the cache is as before.
    bool FlushToBase();
    // Hands all changes down and keeps the unspent coins.
    bool SyncToBase();
    // Gives the memory of an empty cache back.
    void ReallocateCache();

    uint32_t CachedCoinCount() const { return static_cast<uint32_t>(m_contents->cacheCoins.size()); }
    size_t DynamicMemoryUsage() const;

private:
    // The pool and what lives in it: the map goes first.
    struct Contents {
        explicit Contents(bool fixed_salt) : cacheCoins{pool, fixed_salt} {}

        CoinsPoolResource pool;
        CoinsMap cacheCoins;
    };

    // Null when neither this cache nor the view below knows the coin.
    CachedCoin* LoadCoinEntry(const COutPoint& outpoint) const;
    void TakeOver(const CoinsFlushCursor& cursor, CachedCoin& child);
    void ForgetChanges();
    void ResetFlaggedRing();

    const bool m_fixedSalt;
    // Reading fills the cache.
    mutable uint256 hashBlock;
    mutable CachedCoin m_flaggedSentinel;
    mutable std::unique_ptr<Contents> m_contents;
    // Heap memory of all scripts.
    mutable size_t cachedCoinsUsage = 0;
};

// Ends the process when the view below fails to read: an unreadable coin must not pass for a spent one.
class CCoinsViewErrorCatcher : public CCoinsViewBacked
{
public:
    using CCoinsViewBacked::CCoinsViewBacked;

    // Called before the process ends.
    void AddReadErrorCallback(std::function<void()> callback) { m_callbacks.push_back(std::move(callback)); }

    std::optional<UnspentCoin> LookupCoin(const COutPoint& outpoint) const override;
    bool HaveCoin(const COutPoint& outpoint) const override;

private:
    template <typename Operation>
    auto ExecuteBackedWrapper(const Operation& operation) const;

    std::vector<std::function<void()>> m_callbacks;
};

// Adds all outputs of a transaction. A coinbase may replace unspent coins; others may with
// `check_for_overwrite`, which looks for them first.
void AddTransactionCoins(CCoinsViewCache& cache, const CTransaction& transaction, int32_t height,
                         bool check_for_overwrite = false);

// The smallest output has 9 bytes: no block holds more of them.
inline constexpr uint32_t MAX_OUTPUTS_OF_TX = MAX_BLOCK_WEIGHT / (9 * WITNESS_SCALE_FACTOR);
// The first unspent coin of a transaction, or a spent one: then all outputs were tried, which takes seconds.
// A caller who should not hold his lock that long tries them in parts.
const UnspentCoin& FindAnyCoinOfTx(const CCoinsViewCache& cache, const uint256& txid, uint32_t first = 0,
                                   uint32_t end = MAX_OUTPUTS_OF_TX);
