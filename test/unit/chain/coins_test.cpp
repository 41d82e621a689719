/*
 * Checks the cache of unspent coins over a stored view that can be told to fail. Coins are
 * inserted into and removed from a cache, and FlushToBase or SyncToBase hands the changes to the
 * view below, which may be another cache. The tests pin which changes are passed on, what remains
 * after errors, and how memory is counted. A long random run compares stacks of caches with a
 * plain map, and the last tests cover the error catcher and the helpers for whole transactions.
 */
#include "chain/coins.h"

#include <gtest/gtest.h>

#include <functional>
#include <map>
#include <memory>
#include <random>
#include <stdexcept>
#include <string>
#include <vector>

namespace {

COutPoint At(uint32_t index) { return COutPoint{uint256{}, index}; }

// The script is long enough to take heap memory.
UnspentCoin Coin(CAmount value, uint32_t script_size = 34)
{
    return UnspentCoin{CTxOut{value, CScript(script_size)}, 1, false};
}

// A view at the bottom that keeps what it is given, and can be told to fail.
class StoredCoins : public CCoinsView
{
public:
    std::optional<UnspentCoin> LookupCoin(const COutPoint& outpoint) const override
    {
        // Throws instead of returning nothing, because an unreadable coin is not the same as a
        // missing one.
        if (fails) throw std::runtime_error("unreadable");
        const auto found = coins.find(outpoint);
        return found == coins.end() ? std::nullopt : std::optional{found->second};
    }
    bool BatchWrite(CoinsFlushCursor& cursor, const uint256&) override
    {
        writes = 0;
        // The cache passes its entries as a linked list. Entries that are not dirty are already
        // known here, and a spent coin means that the stored one is to be erased.
        for (CachedCoin* entry = cursor.Begin(); entry != cursor.End(); entry = entry->next) {
            if (!entry->IsDirty()) continue;
            ++writes;
            if (entry->coin.IsSpent()) {
                coins.erase(entry->outpoint);
            } else {
                // The coin is copied and not moved, so the cache still has it whole if this batch
                // fails.
                coins[entry->outpoint] = entry->coin;
            }
            if (fails) return false; // with a part of it done
        }
        return true;
    }

    std::map<COutPoint, UnspentCoin> coins;
    int writes = 0;
    bool fails = false;
};

std::string LogicErrorOf(const std::function<void()>& action)
{
    // Only logic errors are turned into text. Others pass through and fail the test.
    try {
        action();
    } catch (const std::logic_error& error) {
        return error.what();
    }
    return "none";
}

TEST(CoinsCache, UnspendableOutputsAreNotKept)
{
    StoredCoins base;
    CCoinsViewCache cache{&base};
    UnspentCoin data = Coin(1);
    data.out.scriptPubKey[0] = OP_RETURN;
    cache.InsertCoin(At(0), std::move(data), false);
    // One byte above the limit for scripts, so the coin could never be spent. The next insertion
    // is exactly at the limit and is kept.
    cache.InsertCoin(At(1), Coin(1, 10'001), false);
    EXPECT_EQ(cache.CachedCoinCount(), 0U);
    cache.InsertCoin(At(2), Coin(1, 10'000), false);
    EXPECT_EQ(cache.CachedCoinCount(), 1U);
}

TEST(CoinsCache, OnlyWhatTheViewBelowMustKnowIsWritten)
{
    StoredCoins base;
    base.coins[At(9)] = Coin(9);
    CCoinsViewCache cache{&base};
    EXPECT_FALSE(cache.RemoveCoin(At(0)));

    cache.InsertCoin(At(1), Coin(1), false);
    EXPECT_EQ(LogicErrorOf([&] { cache.InsertCoin(At(1), Coin(2), false); }),
              "Attempted to overwrite an unspent coin (when possible_overwrite is false)");
    // The coin was inserted as new to the view below, so after its removal there is nothing to
    // tell that view and the entry can go at once.
    EXPECT_TRUE(cache.RemoveCoin(At(1)));
    EXPECT_EQ(cache.CachedCoinCount(), 0U);

    // Here the view below might already have the coin. The entry must stay after the removal, to
    // carry the erasure down.
    cache.InsertCoin(At(2), Coin(2), true);
    UnspentCoin taken;
    EXPECT_TRUE(cache.RemoveCoin(At(2), &taken));
    EXPECT_EQ(taken.out.nValue, 2);
    EXPECT_TRUE(cache.RemoveCoin(At(9)));
    EXPECT_TRUE(cache.FlushToBase());
    // The entries for 2 and 9. Coin 1 came and went without a trace.
    EXPECT_EQ(base.writes, 2);
    EXPECT_TRUE(base.coins.empty());
}

TEST(CoinsCache, AFailedReadLeavesNoTrace)
{
    StoredCoins base;
    base.coins[At(1)] = Coin(1);
    CCoinsViewCache cache{&base};
    base.fails = true;
    // If the failed read left an empty entry behind, the second question would be answered from it
    // and the coin would seem to be missing.
    EXPECT_THROW(cache.HaveCoin(At(1)), std::runtime_error);
    base.fails = false;
    EXPECT_TRUE(cache.HaveCoin(At(1)));
}

TEST(CoinsCache, AFailedFlushLosesNothing)
{
    StoredCoins base;
    CCoinsViewCache cache{&base};
    cache.InsertCoin(At(1), Coin(1), false);
    const size_t usage = cache.DynamicMemoryUsage();
    base.fails = true;
    EXPECT_FALSE(cache.FlushToBase());
    EXPECT_FALSE(cache.SyncToBase());
    EXPECT_EQ(cache.DynamicMemoryUsage(), usage);
    base.fails = false;
    // The failed batches had stored the coin already. It is taken out again so that the next flush
    // must really write it, which shows that the entry was still marked as changed.
    base.coins.clear();
    EXPECT_TRUE(cache.FlushToBase());
    EXPECT_EQ(base.coins.size(), 1U);
    // The figure for a cache without entries; the random test below ends at the same one.
    EXPECT_EQ(cache.DynamicMemoryUsage(), 262'208U);
}

TEST(CoinsCache, SyncingKeepsTheUnspentCoins)
{
    StoredCoins base;
    base.coins[At(2)] = Coin(2);
    CCoinsViewCache cache{&base};
    cache.InsertCoin(At(1), Coin(1), false);
    cache.RemoveCoin(At(2));
    EXPECT_TRUE(cache.SyncToBase());
    EXPECT_TRUE(cache.HaveCachedCoin(At(1)));
    EXPECT_EQ(cache.CachedCoinCount(), 1U);
    // Only clean entries may be evicted, so this also shows that syncing took the mark of change
    // off the coin it kept.
    cache.EvictIfClean(At(1));
    EXPECT_EQ(cache.CachedCoinCount(), 0U);
    EXPECT_EQ(cache.DynamicMemoryUsage(), 262'208U + 144);
}

TEST(CoinsCache, AChildMayNotHideACoinOfItsParent)
{
    StoredCoins base;
    CCoinsViewCache parent{&base};
    CCoinsViewCache child{&parent};
    // The child notes that the view below has no such coin. The next line makes that untrue, and
    // merging on this belief could lose a coin, so the flush has to throw.
    child.InsertCoin(At(1), Coin(1), false);
    parent.InsertCoin(At(1), Coin(2), false);
    EXPECT_EQ(LogicErrorOf([&] { child.FlushToBase(); }),
              "FRESH flag misapplied to coin that exists in parent cache");
    EXPECT_EQ(LogicErrorOf([&] { parent.Cursor(); }), "CCoinsViewCache cursor iteration not supported.");
}

// Up to three caches on top of each other against a plain map.
TEST(CoinsCache, StackedCachesAgreeWithAMap)
{
    std::mt19937 random{11};
    StoredCoins base;
    std::vector<std::unique_ptr<CCoinsViewCache>> caches;
    std::map<COutPoint, CAmount> model;
    // What lies below each cache.
    std::vector<std::map<COutPoint, CAmount>> below;
    // The model describes what the top cache shows, and at this moment the new cache shows just
    // what lies below it.
    const auto stack_one = [&] {
        CCoinsView* view = caches.empty() ? static_cast<CCoinsView*>(&base) : caches.back().get();
        caches.push_back(std::make_unique<CCoinsViewCache>(view));
        below.push_back(model);
    };
    stack_one();

    for (int step = 0; step < 200'000; ++step) {
        const COutPoint outpoint = At(random() % 300);
        const auto known = model.find(outpoint);
        CCoinsViewCache& top = *caches.back();
        const unsigned action = random() % 1'000;
        if (action < 300) {
            const CAmount value = random() % 1'000;
            // A known coin may only be replaced with permission. For unknown ones permission is
            // given one time in four, which is allowed but makes the cache treat the entry as
            // possibly present below.
            top.InsertCoin(outpoint, Coin(value, random() % 60 + 1),
                           known != model.end() || random() % 4 == 0);
            model[outpoint] = value;
        } else if (action < 600) {
            top.RemoveCoin(outpoint);
            model.erase(outpoint);
        } else if (action < 700) {
            // Eviction must not change what can be seen, so the model stays as it is.
            top.EvictIfClean(outpoint);
        } else if (action < 705) {
            ASSERT_TRUE(random() % 2 ? top.FlushToBase() : top.SyncToBase());
            // The view below has now taken over all the changes, so discarding the cache later
            // leads back to this point.
            below.back() = model;
        } else if (action < 710) {
            if (caches.size() < 3) stack_one();
        } else if (action < 715) {
            // The lowest cache stays, as the other steps need one.
            if (caches.size() == 1) continue;
            // The changes are merged or forgotten.
            if (random() % 2) {
                // The changes move into the cache below and the model keeps them. What lies below
                // that cache has not changed, so its own entry in the list stays right.
                ASSERT_TRUE(top.FlushToBase());
            } else {
                model = below.back();
            }
            caches.pop_back();
            below.pop_back();
        } else {
            ASSERT_EQ(top.HaveCoin(outpoint), known != model.end()) << step;
            if (known != model.end()) {
                ASSERT_EQ(top.PeekCoin(outpoint).out.nValue, known->second) << step;
            }
        }
    }
    while (!caches.empty()) {
        // From the top down, each cache must be flushed before it is removed, as its changes would
        // be lost with it.
        ASSERT_TRUE(caches.back()->FlushToBase());
        // After so many coins of different script sizes this shows that the count of memory
        // neither drifts nor keeps what was freed.
        EXPECT_EQ(caches.back()->DynamicMemoryUsage(), 262'208U);
        caches.pop_back();
    }
    ASSERT_EQ(base.coins.size(), model.size());
    for (const auto& [outpoint, value] : model) EXPECT_EQ(base.coins[outpoint].out.nValue, value);
}

TEST(CoinsErrorCatcher, EndsTheProcessAfterTellingWhy)
{
    StoredCoins base;
    CCoinsViewErrorCatcher catcher{&base};
    catcher.AddReadErrorCallback([] { std::fputs("told", stderr); });
    EXPECT_FALSE(catcher.HaveCoin(At(1)));
    base.fails = true;
    // The first question shows that a missing coin passes as usual. With an unreadable view the
    // callback must run before the process ends, since its text is looked for on standard error.
    EXPECT_DEATH(catcher.LookupCoin(At(1)), "told");
}

TEST(TransactionCoins, AreAddedAndFoundByTransaction)
{
    StoredCoins base;
    CCoinsViewCache cache{&base};
    CMutableTransaction coinbase;
    // One input without a previous output makes this a coinbase.
    coinbase.vin.resize(1);
    for (CAmount value = 0; value < 5; ++value) coinbase.vout.emplace_back(value, CScript(34));
    const CTransaction transaction{coinbase};
    AddTransactionCoins(cache, transaction, 7);
    // The same coins are added again without a logic error, since the outputs of a coinbase may
    // replace earlier ones. The height of the second call remains.
    AddTransactionCoins(cache, transaction, 8);
    for (uint32_t i = 0; i < 3; ++i) cache.RemoveCoin({transaction.GetHash(), i});

    const UnspentCoin& found = FindAnyCoinOfTx(cache, transaction.GetHash());
    // Outputs 0 to 2 are spent, so the first one left is number 3, and its value equals its index.
    EXPECT_EQ(found.out.nValue, 3);
    // Height 8 doubled, plus 1 for the coinbase.
    EXPECT_EQ(found.HeightCode(), 17U);
    EXPECT_TRUE(FindAnyCoinOfTx(cache, uint256{}).IsSpent());
    // A coinbase spends no coins, so it lacks none.
    EXPECT_TRUE(cache.HaveAllInputs(transaction));

    // With a real previous output it is no longer a coinbase and its inputs are looked up. Output
    // 3 is unspent, while output 0 was removed above.
    coinbase.vin[0].prevout = {transaction.GetHash(), 3};
    EXPECT_TRUE(cache.HaveAllInputs(CTransaction{coinbase}));
    coinbase.vin[0].prevout.n = 0;
    EXPECT_FALSE(cache.HaveAllInputs(CTransaction{coinbase}));
}

} // namespace
