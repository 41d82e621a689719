/*
 * Checks the ways out of the mempool: blocks, replacement, age, a reorganisation and lack of room,
 * together with the relatives that go along. It also follows the minimum fee, which eviction
 * raises and which falls once a block has come in. Where a block spends coins, the tests change
 * the view first and then call RemoveForBlock.
 */
#include "test/unit/mempool/mempool_fixture.h"

#include <chrono>

using namespace std::chrono_literals;

namespace {

std::string Removal(const char* reason, const TransactionRef& tx)
{
    return std::string{reason} + " " + tx->GetHash().ToString();
}

} // namespace

TEST_F(MempoolTest, BlocksTakeTransactionsAndTheirConflicts)
{
    const auto chain = AddChain(3);
    const auto conflict = Make();
    const auto conflict_child = Make({.inputs = {OutputOf(conflict)}});
    Add(conflict, 100);
    Add(conflict_child);
    mempool->PrioritiseTransaction(conflict->GetHash(), 100);
    // Two outputs give it another txid than conflict, which spends the same coin.
    const auto rival = Make({.inputs = {conflict->vin[0].prevout}, .outputs = 2});

    for (const auto& tx : {chain[0], rival}) {
        coins.RemoveCoin(tx->vin[0].prevout);
        AddTransactionCoins(coins, *tx, 8);
    }
    mempool->RemoveForBlock(std::vector{chain[0], rival}, 8);

    // rival was not in the mempool, so chain[0] alone is reported, with the height 7 that Add gave
    // it and not the 8 of the block.
    ASSERT_EQ(mined.size(), 1u);
    EXPECT_EQ(mined[0].tx, chain[0]);
    EXPECT_EQ(mined[0].height, 7u);
    EXPECT_EQ(std::set(removals.begin(), removals.end()),
              (std::set{Removal("conflict", conflict), Removal("conflict", conflict_child)}));
    EXPECT_TRUE(mempool->ListFeeDeltas().empty());
    EXPECT_EQ(mempool->GetEntry(chain[2]->GetHash())->GetCountWithAncestors(), 2);
    EXPECT_TRUE(mempool->GetEntry(chain[1]->GetHash())->GetMemPoolParentsConst().empty());
}

TEST_F(MempoolTest, AFreeParentLeavesWithTheChildThatPaidForIt)
{
    struct Family {
        TransactionRef parent, child;
        COutPoint side; // another coin of the child
    };
    const auto add_family = [&](CAmount parent_fee) {
        const auto parent = Make({.version = 3});
        const COutPoint side{NewCoin()};
        const auto child = Make({.inputs = {OutputOf(parent), side}, .version = 3});
        Add(parent, parent_fee);
        Add(child, 2'000);
        return Family{parent, child, side};
    };
    const auto replace_child = [&](const Family& family, const std::vector<COutPoint>& inputs) {
        CTxMemPool::PendingChanges changes{*mempool};
        changes.StageAddition({.tx = Make({.inputs = inputs, .version = 3}), .fee = 9'000, .time = NOW});
        changes.StageRemoval(*mempool->GetEntry(family.child->GetHash()));
        changes.Commit();
        return mempool->exists(GenTxid::Txid(family.parent->GetHash()));
    };
    // A parent loses its child unless the new transaction spends its output. 61 quarks for 61
    // virtual bytes, 1'000 per 1'000, are enough to stay without a child; 0 is not.
    const Family free{add_family(0)}, kept{add_family(0)}, paying{add_family(61)}, mined_away{add_family(0)};
    EXPECT_FALSE(replace_child(free, {free.side}));
    EXPECT_TRUE(replace_child(kept, {OutputOf(kept.parent)}));
    EXPECT_TRUE(replace_child(paying, {paying.side}));

    coins.RemoveCoin(mined_away.side);
    // Spending side makes the child a conflict, which leaves the free parent alone just as a
    // replacement does.
    mempool->RemoveForBlock(std::vector{Make({.inputs = {mined_away.side}})}, 8);
    EXPECT_FALSE(mempool->exists(GenTxid::Txid(mined_away.parent->GetHash())));
}

TEST_F(MempoolTest, OldTransactionsExpireWithTheirDescendants)
{
    const auto old = Make(), young = Make();
    Add(old, 0, NOW - 100);
    Add(Make({.inputs = {OutputOf(old)}}), 0, NOW);
    Add(young, 0, NOW - 99);
    EXPECT_EQ(mempool->ExpireOlderThan(NOW - 100), 0);
    // The time must be strictly older: NOW - 100 is, young's NOW - 99 is not. The child of old
    // goes with it although it is newer than both.
    EXPECT_EQ(mempool->ExpireOlderThan(NOW - 99), 2);
    EXPECT_TRUE(mempool->exists(GenTxid::Txid(young->GetHash())));
}

TEST_F(MempoolTest, AReorganisationRemovesWhatItIsTold)
{
    const auto chain = AddChain(3);
    CBlockIndex elsewhere;
    mempool->RemoveForReorg(CBlockIndexChain{}, [&](const CTxMemPoolEntry& entry) {
        // The entry to go gets a block outside the empty chain, the others none, so what stays
        // doesn't depend on a block the chain lacks.
        entry.UpdateLockPoints(
            {.max_input_block = entry.GetTxid() == chain[1]->GetHash() ? &elsewhere : nullptr});
        return entry.GetTxid() == chain[1]->GetHash();
    });
    EXPECT_EQ(mempool->size(), 1u);
    EXPECT_EQ(removals.size(), 2u);
}

TEST_F(MempoolTest, TheCheapestFamilyIsEvicted)
{
    const auto cheap = Make(), dear = Make();
    const auto child = Make({.inputs = {OutputOf(cheap)}});
    Add(cheap, 100);
    Add(child, 300);
    Add(dear, 900);
    const int64_t usage = static_cast<int64_t>(mempool->DynamicMemoryUsage());
    std::vector<COutPoint> unused;
    mempool->TrimToSize(usage, &unused);
    EXPECT_TRUE(removals.empty());
    // One byte too many costs the cheapest family: cheap counts with its child at 400 for 122
    // bytes, less than 900 for 61.
    mempool->TrimToSize(usage - 1, &unused);

    EXPECT_EQ(removals.size(), 2u);
    EXPECT_TRUE(mempool->exists(GenTxid::Txid(dear->GetHash())));
    EXPECT_EQ(unused.size(), 2u); // the coin, and the output between the two
    // 400 quarks for 2 x 61 virtual bytes, and 1,000 more.
    EXPECT_EQ(mempool->GetRollingMinFee(usage).FeePerKvB(), 400 * 1'000 / 122 + 1'000);
}

TEST_F(MempoolTest, TheMinimumFeeFallsOnceBlocksComeIn)
{
    // Evicts one transaction of 61 virtual bytes: the floor is then 17,393 quarks.
    const auto rate_after = [&](std::chrono::seconds wait, int64_t usage_share) {
        Add(Make(), 1'000);
        // Empties the mempool, in later runs also of the 1 quark transaction left from the run
        // before. The floor follows the dearest one evicted: 1'000 x 1'000 / 61 = 16'393, and
        // 1'000 more.
        mempool->TrimToSize(0);
        EXPECT_EQ(mempool->GetRollingMinFee(1).FeePerKvB(), 17'393);
        SetMockTime(CurrentMockTime() + 24h);
        EXPECT_EQ(mempool->GetRollingMinFee(1).FeePerKvB(), 17'393);
        // Time alone doesn't lower the floor; a block, even an empty one, starts the fall.
        mempool->RemoveForBlock({}, 9);
        SetMockTime(CurrentMockTime() + wait);
        Add(Make(), 1);
        const auto usage = static_cast<int64_t>(mempool->DynamicMemoryUsage());
        const CAmount rate = mempool->GetRollingMinFee(usage * usage_share).FeePerKvB();
        // Falls to nothing.
        SetMockTime(CurrentMockTime() + 100h);
        EXPECT_EQ(mempool->GetRollingMinFee(1).FeePerKvB(), 0);
        return rate;
    };
    // Ten seconds are too short for an update: a fall over that time would already take off about
    // 3 quarks.
    EXPECT_EQ(rate_after(10s, 1), 17'393);
    // The rate halves in 12 hours, in 6 when the mempool is under half full and in 3 when under a
    // quarter. A share of 3 is a third full: two halvings, 17'393 / 4 = 4'348. A share of 5 gives
    // four, 17'393 / 16 = 1'087.
    EXPECT_EQ(rate_after(12h, 2), 8'697);
    EXPECT_EQ(rate_after(12h, 3), 4'348);
    EXPECT_EQ(rate_after(12h, 5), 1'087);
    EXPECT_EQ(rate_after(48h, 1), 1'087);
    // Four and a half halvings leave about 769, but the floor is reported as 1'000 until it falls
    // to nothing.
    EXPECT_EQ(rate_after(54h, 1), 1'000);
}
