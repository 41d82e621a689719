/*
 * Exercises the orphan pool: how it charges weight to announcers, bounds size and age, finds the
 * children of a parent and reacts to blocks. The fixture freezes the clock, so that orphans age
 * only when a test moves it, and the generator is deterministic, so that evictions repeat from run
 * to run. Transactions are bare combinations of inputs and outputs, as no test here validates
 * them.
 */
#include "net/relay/orphans.h"
#include "util/clock.h"

#include <gtest/gtest.h>

#include <algorithm>

namespace {

constexpr int64_t NOW = 1'800'000'000;

// Another output count gives another txid, while a nonzero witness changes the witness hash alone.
// That witness goes on the first input, so inputs must not be empty then.
TransactionRef MakeTx(const std::vector<COutPoint>& inputs, int outputs = 1, unsigned char witness = 0)
{
    CMutableTransaction tx;
    for (const COutPoint& input : inputs) tx.vin.emplace_back(input);
    if (witness != 0) tx.vin[0].scriptWitness.stack = {{witness}};
    for (int i = 0; i < outputs; ++i) tx.vout.emplace_back(i, CScript{});
    return MakeTransactionRef(tx);
}

COutPoint Coin(uint32_t number) { return {uint256{}, number}; }

} // namespace

class OrphansTest : public testing::Test
{
protected:
    OrphansTest() { SetMockTime(NOW); }
    ~OrphansTest() override { SetMockTime(0); }

    TxOrphanage orphanage;
    FastRandomGenerator random{/*deterministic=*/true};
};

TEST_F(OrphansTest, CountsWeightOncePerOrphanAndOncePerAnnouncer)
{
    const TransactionRef tx{MakeTx({Coin(1)}, 1, 1)};
    const TransactionRef other_witness{MakeTx({Coin(1)}, 1, 2)};
    // One weight serves for both versions, as their witnesses differ only in the value of a single
    // byte.
    const uint32_t weight(TransactionWeight(*tx));
    EXPECT_TRUE(orphanage.AddTx(tx, 1));
    EXPECT_TRUE(orphanage.AddTx(other_witness, 1));
    // False means that the orphan isn't new, yet peer 2 is recorded as its announcer. Repeating it
    // must not charge the peer again.
    EXPECT_FALSE(orphanage.AddTx(tx, 2));
    EXPECT_FALSE(orphanage.AddTx(tx, 2));
    EXPECT_FALSE(orphanage.AddAnnouncer(Coin(1).hash, 2));
    // The total has each orphan once, 2 * weight, although the shares of the peers add up to 3 *
    // weight.
    EXPECT_EQ(orphanage.TotalOrphanUsage(), 2 * weight);
    EXPECT_EQ(orphanage.UsageByPeer(1), 2 * weight);
    EXPECT_EQ(orphanage.UsageByPeer(2), weight);

    orphanage.EraseForPeer(1);
    EXPECT_EQ(orphanage.Size(), 1);
    EXPECT_EQ(orphanage.UsageByPeer(1), 0);
    EXPECT_TRUE(orphanage.HasOrphanFromPeer(tx->GetWitnessHash(), 2));
    orphanage.EraseForPeer(2);
    EXPECT_EQ(orphanage.Size(), 0);
    EXPECT_EQ(orphanage.TotalOrphanUsage(), 0);
}

TEST_F(OrphansTest, HeavyTransactionsAreLeftOut)
{
    CMutableTransaction tx;
    tx.vin.emplace_back(Coin(1));
    tx.vout.emplace_back(0, CScript{});
    // The size prefix of a script widens as the script grows, so the weight is measured close to
    // the limit, where the prefix keeps its width. The other 64 bytes weigh 256, which makes
    // 399'856 here and leaves 36 bytes missing.
    tx.vout[0].scriptPubKey.resize(99'900);
    // Each byte of the script weighs four.
    const int64_t missing = (400'000 - TransactionWeight(CTransaction{tx})) / 4;
    tx.vout[0].scriptPubKey.resize(99'900 + missing);
    ASSERT_EQ(TransactionWeight(CTransaction{tx}), 400'000);
    EXPECT_TRUE(orphanage.AddTx(MakeTransactionRef(tx), 1));
    tx.vout[0].scriptPubKey.resize(99'901 + missing);
    EXPECT_FALSE(orphanage.AddTx(MakeTransactionRef(tx), 1));
}

TEST_F(OrphansTest, OrphansExpireAndOverflow)
{
    for (uint32_t i = 0; i < 10; ++i) orphanage.AddTx(MakeTx({Coin(i)}), 1);
    orphanage.LimitOrphans(10, random);
    EXPECT_EQ(orphanage.Size(), 10);
    orphanage.LimitOrphans(7, random);
    EXPECT_EQ(orphanage.Size(), 7);

    // The next sweep comes up to five minutes after the first expiry.
    SetMockTime(NOW + 1'199);
    // At 1'199 seconds nothing has expired, so 7 + 1 = 8 remain. One second later the seven old
    // ones go and this one stays, being a second old.
    orphanage.AddTx(MakeTx({Coin(20)}), 1);
    orphanage.LimitOrphans(100, random);
    EXPECT_EQ(orphanage.Size(), 8);
    SetMockTime(NOW + 1'200);
    orphanage.LimitOrphans(100, random);
    EXPECT_EQ(orphanage.Size(), 1);
    orphanage.LimitOrphans(0, random);
    EXPECT_EQ(orphanage.Size(), 0);
}

TEST_F(OrphansTest, ChildrenOfAParentAreFound)
{
    const TransactionRef parent{MakeTx({Coin(1)}, 3)};
    const uint256& txid = parent->GetHash();
    // Spends two outputs of the parent, but may be listed only once.
    const TransactionRef first{MakeTx({{txid, 0}, {txid, 1}})};
    const TransactionRef second{MakeTx({{txid, 2}})};
    const TransactionRef foreign{MakeTx({{txid, 2}}, 2)};
    orphanage.AddTx(first, 1);
    // The children are listed newest first, so the two need different times for a defined order.
    SetMockTime(NOW + 1);
    orphanage.AddTx(second, 1);
    orphanage.AddTx(foreign, 2);
    EXPECT_EQ(orphanage.ChildrenAnnouncedBy(*parent, 1), (std::vector{second, first}));

    orphanage.AddChildrenToWorkSet(*parent, random);
    EXPECT_TRUE(orphanage.HasPendingWork(2));
    // The work set of peer 2 keeps the erased hash, so it still reports work. Only TakeFromWorkSet
    // notices that the orphan is gone, drops the entry and returns null.
    orphanage.EraseTx(foreign->GetWitnessHash());
    EXPECT_TRUE(orphanage.HasPendingWork(2));
    EXPECT_EQ(orphanage.TakeFromWorkSet(2), nullptr);
    EXPECT_FALSE(orphanage.HasPendingWork(2));

    std::vector<TransactionRef> taken{orphanage.TakeFromWorkSet(1), orphanage.TakeFromWorkSet(1)};
    EXPECT_TRUE(std::is_permutation(taken.begin(), taken.end(), std::vector{first, second}.begin()));
    EXPECT_EQ(orphanage.TakeFromWorkSet(1), nullptr);
    EXPECT_EQ(orphanage.Size(), 2);
}

TEST_F(OrphansTest, ABlockErasesWhatItContradicts)
{
    orphanage.AddTx(MakeTx({Coin(1), Coin(2)}), 1);
    orphanage.AddTx(MakeTx({Coin(3)}), 1);
    CBlock block;
    // Both inputs of the first orphan are spent, each by another transaction, so it conflicts
    // twice but can be erased only once.
    block.vtx = {MakeTx({Coin(1)}), MakeTx({Coin(2)})};
    orphanage.EraseForBlock(block);
    EXPECT_EQ(orphanage.Size(), 1);
    EXPECT_EQ(orphanage.ListOrphans()[0].tx->vin[0].prevout, Coin(3));
}
