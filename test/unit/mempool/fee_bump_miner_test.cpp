/*
 * Checks how much extra fee is needed to bring unconfirmed outputs up to a target feerate,
 * counting the ancestors that must be mined with them. Most tests build small families of known
 * size and fee in the pool and ask for the fee per output, for the total, or for both. One test
 * skips the pool and hands the miner its entries directly to look at the mining order.
 */
#include "mempool/fee_bump_miner.h"

#include "test/unit/mempool/mempool_fixture.h"

using node::BumpFeeMiner;

class BumpFeeMinerTest : public MempoolTest
{
protected:
    // A parent of 200 virtual bytes and its child of 100.
    void AddPair(CAmount parent_fee, CAmount child_fee)
    {
        // 61 is the size without padding and 9 that of the second output: 8 bytes of value and an
        // empty script's length. The checks below pin the sizes, since all later fee sums rest on
        // them.
        parent = Make({.outputs = 2, .padding = 200 - 61 - 9});
        child = Make({.inputs = {OutputOf(parent)}, .padding = 100 - 61 + 1});
        ASSERT_EQ(Add(parent, parent_fee).GetTxSize(), 200);
        ASSERT_EQ(Add(child, child_fee).GetTxSize(), 100);
    }
    std::map<COutPoint, CAmount> BumpFees(const std::vector<COutPoint>& outpoints)
    {
        // Builds a new miner per call, because one can be asked only once.
        return BumpFeeMiner{*mempool, outpoints}.CalculateBumpFees(TARGET);
    }
    std::optional<CAmount> TotalBumpFee(const std::vector<COutPoint>& outpoints)
    {
        return BumpFeeMiner{*mempool, outpoints}.CalculateTotalBumpFee(TARGET);
    }

    // 10 per virtual byte.
    static constexpr CFeeRatePerKvB TARGET{10'000};
    TransactionRef parent, child;
};

TEST_F(BumpFeeMinerTest, CheapAncestorsArePaidFor)
{
    AddPair(200, 100);
    // Together 300 bytes need 3,000 and pay 300, so 2,700 are missing.
    EXPECT_EQ(BumpFees({OutputOf(child)}), (std::map<COutPoint, CAmount>{{OutputOf(child), 2'700}}));
    EXPECT_EQ(TotalBumpFee({OutputOf(child)}), 2'700);
    // Together they pay for the parent once.
    const auto sibling = Make({.inputs = {OutputOf(parent, 1)}, .padding = 100 - 61 + 1});
    Add(sibling, 100);
    EXPECT_EQ(BumpFees({OutputOf(child), OutputOf(sibling)}),
              (std::map<COutPoint, CAmount>{{OutputOf(child), 2'700}, {OutputOf(sibling), 2'700}}));
    // The three have 400 bytes, need 4,000 and pay 400. Adding up the single answers would give
    // 5,400 and charge for the parent twice.
    EXPECT_EQ(TotalBumpFee({OutputOf(child), OutputOf(sibling)}), 3'600);
}

TEST_F(BumpFeeMinerTest, AncestorsThatPayForThemselvesCostNothing)
{
    AddPair(5'000, 100);
    const COutPoint confirmed{NewCoin()};
    // At 25 per byte the parent is mined without help, so the child owes only for itself: 1,000 -
    // 100 = 900. A confirmed coin costs nothing.
    EXPECT_EQ(
        BumpFees({OutputOf(parent, 1), OutputOf(child), confirmed}),
        (std::map<COutPoint, CAmount>{{OutputOf(parent, 1), 0}, {OutputOf(child), 900}, {confirmed, 0}}));
}

TEST_F(BumpFeeMinerTest, WhatWouldBeReplacedDoesNotCount)
{
    AddPair(200, 5'000);
    // A new payment from the parent's first output replaces the child, which no longer pays for it.
    EXPECT_EQ(BumpFees({OutputOf(parent), OutputOf(child)}),
              (std::map<COutPoint, CAmount>{{OutputOf(parent), 1'800}, {OutputOf(child), 0}}));
    // The second output does not conflict with the child, which goes on paying for the parent.
    EXPECT_EQ(BumpFees({OutputOf(parent, 1)}), (std::map<COutPoint, CAmount>{{OutputOf(parent, 1), 0}}));
}

TEST_F(BumpFeeMinerTest, SignaturesCountWithTheirDiscount)
{
    // A P2QR payment of 7,364 virtual bytes that pays for 1,946, and its child.
    const auto payment = Make({.padding = 7'364 - 61});
    const auto next = Make({.inputs = {OutputOf(payment)}, .padding = 7'364 - 61});
    for (const TransactionRef& tx : {payment, next}) {
        CTxMemPool::PendingChanges changes{*mempool};
        // The fee is exactly 10 for each of the 1,946 adjusted bytes, so nothing is missing at the
        // target. At 11 each of the two lacks 1,946. Counted at 7,364 bytes, both would fall far
        // short.
        changes.StageAddition({.tx = tx, .fee = 19'460, .time = NOW, .p2qr_adjusted_weight = 4 * 1'946});
        changes.Commit();
    }
    EXPECT_EQ(BumpFees({OutputOf(next)}), (std::map<COutPoint, CAmount>{{OutputOf(next), 0}}));
    EXPECT_EQ((BumpFeeMiner{*mempool, {OutputOf(next)}}.CalculateTotalBumpFee(CFeeRatePerKvB{11'000})),
              2 * 1'946);
}

TEST_F(BumpFeeMinerTest, AMinerAnswersOneQuestion)
{
    AddPair(200, 100);
    BumpFeeMiner miner{*mempool, {OutputOf(child)}};
    EXPECT_EQ(miner.CalculateBumpFees(TARGET).size(), 1u);
    // The first answer uses the miner up; later calls give an empty result, not an error.
    EXPECT_TRUE(miner.CalculateBumpFees(TARGET).empty());
    EXPECT_EQ(miner.CalculateTotalBumpFee(TARGET), std::nullopt);
}

TEST_F(BumpFeeMinerTest, TooMuchToLookAtGivesNoAnswer)
{
    const auto hub = Make({.outputs = 501});
    Add(hub);
    for (uint32_t i = 0; i < 500; ++i) Add(Make({.inputs = {OutputOf(hub, i)}}));
    // The hub and its 500 children are too many to examine. The whole answer is then empty, even
    // for the coin that has nothing to do with them.
    EXPECT_TRUE(BumpFees({OutputOf(hub, 500), NewCoin()}).empty());
    EXPECT_EQ(TotalBumpFee({OutputOf(hub, 500)}), std::nullopt);
}

TEST_F(BumpFeeMinerTest, TheBestPackageIsMinedFirst)
{
    const auto cheap = Make(), dear = Make();
    const auto payer = Make({.inputs = {OutputOf(cheap)}});
    // After the transaction come its size, its size with ancestors, its fee, and its fee with
    // ancestors. The payer alone offers 9.9 per byte, but with the cheap parent it needs only
    // 1,000 / 200 = 5, so dear goes first at 6.
    const std::vector<node::BumpFeeMinerEntry> entries{
        {cheap, 100, 100, 10, 10}, {payer, 100, 200, 990, 1'000}, {dear, 100, 100, 600, 600}};
    const uint256 &a = cheap->GetHash(), &b = payer->GetHash(), &c = dear->GetHash();
    // The map lists the descendants of each transaction, itself included. Transactions mined as
    // one package share a number.
    EXPECT_EQ((BumpFeeMiner{entries, {{a, {a, b}}, {b, {b}}, {c, {c}}}}.InclusionOrder()),
              (std::map<uint256, uint32_t>{{c, 0}, {a, 1}, {b, 1}}));
    // One entry has no descendants listed, and such incomplete input gives no order at all.
    EXPECT_TRUE((BumpFeeMiner{entries, {{a, {a, b}}, {b, {b}}}}.InclusionOrder().empty()));
}
