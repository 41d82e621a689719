/*
 * Checks that ExtraTransactions keeps the latest transactions up to the number given at
 * construction and passes over large ones.
 */
#include "net/relay/extra_transactions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

TEST(ExtraTransactionsTest, TheNewestTakeThePlacesOfTheOldest)
{
    std::vector<TransactionRef> txs;
    // Their contents are equal; the comparisons below tell them apart by pointer.
    for (int i = 0; i < 8; ++i) txs.push_back(MakeTransactionRef(CMutableTransaction{}));

    ExtraTransactions extra{3};
    extra.Add(txs[0]);
    EXPECT_THAT(extra.All(), testing::ElementsAre(txs[0]));
    for (int i = 1; i < 8; ++i) extra.Add(txs[i]);
    // Eight went into three places. Their order is left open.
    EXPECT_THAT(extra.All(), testing::UnorderedElementsAre(txs[5], txs[6], txs[7]));

    CMutableTransaction large;
    large.vout.emplace_back(0, CScript(100'000, OP_NOP));
    // Too large to be kept, and it must not displace another either.
    extra.Add(MakeTransactionRef(large));
    EXPECT_THAT(extra.All(), testing::UnorderedElementsAre(txs[5], txs[6], txs[7]));

    ExtraTransactions none{0};
    // With no places at all, adding must simply do nothing.
    none.Add(txs[0]);
    EXPECT_TRUE(none.All().empty());
}
