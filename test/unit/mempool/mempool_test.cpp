/*
 * Checks what the mempool keeps about its entries: totals over relatives, sort orders, listings,
 * fee deltas and the size limit. Most tests build a small family with the fixture's Make and Add
 * and compare sums worked out by hand. The last one mixes random additions, removals, blocks and
 * fee changes, and keeps the coins in step with the blocks so that the self-check can hold after
 * each step.
 */
#include "mempool/mempool.h"

#include "system/fast_random.h"
#include "test/unit/mempool/mempool_fixture.h"

#include <algorithm>

TEST_F(MempoolTest, RelativesCountEachOther)
{
    EXPECT_EQ(mempool->DynamicMemoryUsage(), 0u);
    const auto chain = AddChain(2, 100);
    const CTxMemPoolEntry& parent = *mempool->GetEntry(chain[0]->GetHash());
    const CTxMemPoolEntry& child = *mempool->GetEntry(chain[1]->GetHash());

    EXPECT_EQ(parent.GetCountWithDescendants(), 2);
    EXPECT_EQ(parent.GetSizeWithDescendants(), parent.GetTxSize() + child.GetTxSize());
    EXPECT_EQ(parent.GetModFeesWithDescendants(), 200);
    EXPECT_EQ(child.GetCountWithAncestors(), 2);
    EXPECT_EQ(child.GetModFeesWithAncestors(), 200);
    EXPECT_EQ(mempool->TotalFee(), 200);
    // Two entries, two spent outputs, two links and the list of two pointers.
    EXPECT_EQ(mempool->DynamicMemoryUsage(),
              2 * 416 + 2 * 64 + 2 * 64 + 48 + parent.DynamicMemoryUsage() + child.DynamicMemoryUsage());
}

TEST_F(MempoolTest, EqualScoresAreOrderedByTimeAndTxid)
{
    const auto first = Make(), second = Make(), newest = Make();
    Add(newest, 500, NOW + 1);
    Add(first, 500);
    Add(second, 500);

    std::vector<uint256> by_eviction, by_txid, by_mining;
    for (const auto& entry : mempool->Entries().get<ByDescendantScore>())
        by_eviction.push_back(entry.GetTxid());
    // At equal scores the later one stands first. The transactions first and second share a time,
    // and there the one added last leads.
    EXPECT_EQ(by_eviction, (std::vector{newest->GetHash(), second->GetHash(), first->GetHash()}));

    for (const auto& entry : mempool->Entries().get<ByAncestorScore>()) by_mining.push_back(entry.GetTxid());
    EXPECT_TRUE(std::is_sorted(by_mining.begin(), by_mining.end()));
}

TEST_F(MempoolTest, ParentsAreAnnouncedBeforeChildrenAndDearOnesFirst)
{
    const auto chain = AddChain(2, 9'000);
    const auto cheap = Make(), absent = Make();
    Add(cheap, 1);
    const uint256 &parent = chain[0]->GetHash(), &child = chain[1]->GetHash();
    // Fewer ancestors come first, then the higher fee rate: parent and cheap have none, so 9'000
    // beats 1, yet cheap precedes the child that pays 9'000. A transaction that is not in the
    // mempool counts as before one that is.
    EXPECT_TRUE(mempool->DepthAndScoreBefore(parent, cheap->GetHash(), false));
    EXPECT_TRUE(mempool->DepthAndScoreBefore(cheap->GetHash(), child, false));
    EXPECT_TRUE(mempool->DepthAndScoreBefore(absent->GetHash(), child, false));
    EXPECT_FALSE(mempool->DepthAndScoreBefore(child, absent->GetHash(), false));

}

TEST_F(MempoolTest, AllAreListedAsTheyArrived)
{
    const auto chain = AddChain(2, 9'000);
    const auto last = Make();
    // By depth and score this one would lead, as it has no parent and pays most; it is listed
    // third because it came in third.
    Add(last, 100'000);
    const auto infos = mempool->AllEntryInfo();
    ASSERT_EQ(infos.size(), 3u);
    EXPECT_EQ(infos[0].tx, chain[0]);
    EXPECT_EQ(infos[1].tx, chain[1]);
    EXPECT_EQ(infos[2].tx, last);
}

TEST_F(MempoolTest, PeersSeeOnlyWhatEnteredBefore)
{
    const auto tx = Make();
    const uint64_t sequence = mempool->GetSequence();
    Add(tx, 100);
    const GenTxid id{GenTxid::Wtxid(tx->GetWitnessHash())};
    EXPECT_EQ(mempool->EntryInfo(id).fee, 100);
    // Add gives the entry the sequence read above. The comparison is strict: asking with the same
    // number doesn't show the entry, one more does.
    EXPECT_EQ(mempool->InfoForRelay(id, sequence).tx, nullptr);
    EXPECT_EQ(mempool->InfoForRelay(id, sequence + 1).tx, tx);
}

TEST_F(MempoolTest, TheOperatorChangesFeesAlsoOfTransactionsToCome)
{
    const auto chain = AddChain(3, 100);
    const auto entry = [&](int i) -> const CTxMemPoolEntry& {
        return *mempool->GetEntry(chain[i]->GetHash());
    };
    const uint32_t updates = mempool->UpdateCounter();
    mempool->PrioritiseTransaction(chain[1]->GetHash(), 1'000);
    EXPECT_EQ(mempool->UpdateCounter(), updates + 1);
    // 3 x 100 and the delta of 1'000. The delta reaches ancestors and descendants, while GetFee
    // keeps what the transaction really pays.
    EXPECT_EQ(entry(0).GetModFeesWithDescendants(), 1'300);
    EXPECT_EQ(entry(1).GetModifiedFee(), 1'100);
    EXPECT_EQ(entry(1).GetFee(), 100);
    EXPECT_EQ(entry(2).GetModFeesWithAncestors(), 1'300);

    const auto later = Make();
    mempool->PrioritiseTransaction(later->GetHash(), 70);
    const auto deltas = mempool->ListFeeDeltas();
    ASSERT_EQ(deltas.size(), 2u);
    EXPECT_EQ(deltas[0].modified_fee.has_value(), deltas[0].in_mempool);
    EXPECT_EQ(Add(later, 30).GetModifiedFee(), 100);

    // Deltas add up, and one that comes back to 0 is dropped from the list.
    mempool->PrioritiseTransaction(later->GetHash(), -70);
    mempool->PrioritiseTransaction(chain[1]->GetHash(), -1'000);
    EXPECT_TRUE(mempool->ListFeeDeltas().empty());
    EXPECT_EQ(entry(2).GetModFeesWithAncestors(), 300);

    // What was put off for good comes back, and its relatives with it.
    for (const CAmount limit : {std::numeric_limits<CAmount>::max(), -std::numeric_limits<CAmount>::max()}) {
        // A capped sum can't be undone by subtraction: 100 + max stops at max, and max - max is 0,
        // not 100. The true fee has to be found again from the base fee and the delta. Two
        // transactions get the limit, so the sums over relatives go past the range as well.
        for (const int i : {0, 1}) mempool->PrioritiseTransaction(chain[i]->GetHash(), limit);
        for (const int i : {0, 1}) mempool->PrioritiseTransaction(chain[i]->GetHash(), -limit);
        EXPECT_EQ(entry(0).GetModifiedFee(), 100);
        EXPECT_EQ(entry(0).GetModFeesWithDescendants(), 300);
        EXPECT_EQ(entry(2).GetModFeesWithAncestors(), 300);
    }

    // The mempool file keeps this: it must not turn into the opposite.
    mempool->PrioritiseTransaction(later->GetHash(), std::numeric_limits<CAmount>::min());
    EXPECT_LT(mempool->EntryInfo(GenTxid::Txid(later->GetHash())).fee_delta, 0);
}

TEST_F(MempoolTest, DescendantsAreThoseOfTheRootThatHasMost)
{
    const auto small = Make(), large = Make({.outputs = 3});
    Add(small);
    Add(large);
    // Gives large a count of four: itself, these two and the child below. small has two, so 4 is
    // reported.
    for (uint32_t i = 1; i < 3; ++i) Add(Make({.inputs = {OutputOf(large, i)}}));
    const auto child = Make({.inputs = {OutputOf(small), OutputOf(large)}});
    Add(child);

    size_t ancestors, descendants;
    mempool->GetAncestryCounts(child->GetHash(), ancestors, descendants);
    EXPECT_EQ(ancestors, 3u);
    EXPECT_EQ(descendants, 4u);
    // The variables still hold 3 and 4, so the call has to set both to 0 for an unknown txid.
    mempool->GetAncestryCounts(uint256{}, ancestors, descendants);
    EXPECT_EQ(ancestors + descendants, 0u);
}

TEST(MempoolLimits, TheSmallestMempoolFollowsTheDescendantLimit)
{
    // The mempool must hold 40 times the descendant limit, rounded up to whole megabytes in the
    // message: 1'000'001 x 40 = 40'000'040 gives 41. With a negative limit even a size of 0
    // passes.
    const struct {
        int64_t descendant_size;
        int64_t max_size;
        std::string error;
    } cases[]{
        {1'000'000, 40'000'000, ""},
        {1'000'000, 39'999'999, "-maxmempool must be at least 40 MB"},
        {3'000'000, 100'000'000, "-maxmempool must be at least 120 MB"},
        {1'000'001, 40'000'000, "-maxmempool must be at least 41 MB"},
        {-1, 0, ""},
    };
    for (const auto& test : cases) {
        bilingual_str error;
        MemPoolOptions options{.max_size_bytes = test.max_size};
        options.limits.descendant_size_vbytes = test.descendant_size;
        const CTxMemPool mempool{options, error};
        EXPECT_EQ(error.untranslated, test.error);
    }
}

// Everything that can happen to a mempool, in any order, with the self-check after each step.
TEST_F(MempoolTest, StaysConsistent)
{
    FastRandomGenerator random{/*deterministic=*/true};
    uint32_t height = 10;
    std::vector<COutPoint> unspent;
    // Shares ownership, so the transaction outlives its entry when an action removes it; null when
    // the mempool is empty.
    const auto random_entry = [&]() -> TransactionRef {
        const auto& transactions = mempool->RandomizedTransactions();
        return transactions.empty() ? nullptr : transactions[random.UniformBelow(transactions.size())].tx;
    };
    const auto mine = [&](const TransactionRef& last) {
        std::vector<TransactionRef> block;
        for (const CTxMemPoolEntry* entry : mempool->CollectAncestors(*mempool->GetEntry(last->GetHash()))) {
            block.push_back(entry->GetSharedTx());
        }
        // Parents must precede children in a block, and an ancestor has fewer ancestors than its
        // descendant. The sort asks the mempool, so it comes before the removal; last descends
        // from the others and goes to the back.
        std::sort(block.begin(), block.end(), [&](const auto& a, const auto& b) {
            return mempool->DepthAndScoreBefore(a->GetHash(), b->GetHash(), false);
        });
        block.push_back(last);
        for (const TransactionRef& tx : block) {
            // Going transaction by transaction, an output spent within the block is first added
            // and then taken out again.
            for (const CTxIn& input : tx->vin) coins.RemoveCoin(input.prevout);
            AddTransactionCoins(coins, *tx, height);
        }
        mempool->RemoveForBlock(block, ++height);
        EXPECT_EQ(mined.size(), block.size());
    };
    for (int step = 0; step < 3'000; ++step) {
        const uint64_t action = random.UniformBelow(20);
        if (action < 14) {
            TxShape shape{.outputs = 1 + static_cast<int>(random.UniformBelow(4))};
            for (uint64_t i = random.UniformBelow(4); i > 0 && !unspent.empty(); --i) {
                // Swapping with the back makes the removal cheap. An outpoint is used once at
                // most, so no two entries conflict. Outputs of transactions that have left are
                // dropped, and without inputs Make takes a new coin.
                std::swap(unspent[random.UniformBelow(unspent.size())], unspent.back());
                const COutPoint input{unspent.back()};
                unspent.pop_back();
                if (mempool->exists(GenTxid::Txid(input.hash))) shape.inputs.push_back(input);
            }
            const auto tx = Make(shape);
            Add(tx, static_cast<CAmount>(random.UniformBelow(10'000)), NOW + step);
            for (uint32_t i = 0; i < tx->vout.size(); ++i) unspent.push_back(OutputOf(tx, i));
        } else if (const TransactionRef tx{random_entry()}) {
            if (action == 14) mempool->RemoveWithDescendants(*tx, MemPoolRemovalReason::REORG);
            if (action == 15) mine(tx);
            // The range is -400 to 499: the unsigned difference wraps and turns negative as a
            // CAmount.
            if (action == 16) mempool->PrioritiseTransaction(tx->GetHash(), random.UniformBelow(900) - 400);
            if (action == 17) mempool->TrimToSize(mempool->DynamicMemoryUsage() - 1);
            if (action == 18) mempool->ExpireOlderThan(NOW + step - 400);
            if (action == 19) mempool->AddUnbroadcastTx(tx->GetHash());
        }
        mempool->check(coins, 1'000, 0, 0);
    }
    // A nearly empty mempool would make the run prove little.
    EXPECT_GT(mempool->size(), 50u);
}
