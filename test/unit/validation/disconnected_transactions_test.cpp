/*
 * Tests the queue that holds the transactions of disconnected blocks until they are taken back.
 * Blocks go in from the tip downwards, and TakeQueued returns the transactions from the newest to
 * the oldest. The tests cover removal, duplicates, the memory limit and the rule that the queue
 * must be empty when it is destroyed.
 */
#include "validation/disconnected_transactions.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <memory>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

std::vector<TransactionRef> Block(int size)
{
    static uint32_t next_lock_time = 0; // makes each transaction another one
    std::vector<TransactionRef> transactions;
    for (int i = 0; i < size; ++i) {
        CMutableTransaction tx;
        tx.nLockTime = next_lock_time++;
        transactions.push_back(MakeTransactionRef(tx));
    }
    return transactions;
}

TEST(DisconnectedTransactions, StandFromTheNewestToTheOldest)
{
    DisconnectedBlockTransactions queue{1'000'000};
    const auto higher = Block(2), lower = Block(3);
    EXPECT_THAT(queue.AddTransactionsFromBlock(higher), IsEmpty());
    EXPECT_THAT(queue.AddTransactionsFromBlock(lower), IsEmpty());
    // The second transaction was never queued, and removing it changes nothing.
    queue.RemoveForBlock(std::vector{lower[1], Block(1)[0]});
    EXPECT_THAT(queue.TakeQueued(), ElementsAre(higher[1], higher[0], lower[2], lower[0]));
}

TEST(DisconnectedTransactions, KeepOneOfTwoEqualCoinbases)
{
    DisconnectedBlockTransactions queue{1'000'000};
    const auto block = Block(1);
    EXPECT_THAT(queue.AddTransactionsFromBlock(block), IsEmpty());
    EXPECT_THAT(queue.AddTransactionsFromBlock(block), IsEmpty());
    EXPECT_THAT(queue.TakeQueued(), ElementsAre(block[0]));
}

TEST(DisconnectedTransactions, GiveUpTheNewestOverTheLimit)
{
    const auto higher = Block(2), lower = Block(2);
    DisconnectedBlockTransactions all{1'000'000};
    EXPECT_THAT(all.AddTransactionsFromBlock(higher), IsEmpty());
    EXPECT_THAT(all.AddTransactionsFromBlock(lower), IsEmpty());
    const size_t usage = all.MemoryUsage();
    // Needed because the destructor asserts that nothing is left.
    all.Clear();

    // One byte less than all four transactions need, so exactly one has to go. It is the newest,
    // which no older one that stays can depend on.
    DisconnectedBlockTransactions queue{usage - 1};
    EXPECT_THAT(queue.AddTransactionsFromBlock(higher), IsEmpty());
    EXPECT_THAT(queue.AddTransactionsFromBlock(lower), ElementsAre(higher[1]));
    EXPECT_THAT(queue.TakeQueued(), ElementsAre(higher[0], lower[1], lower[0]));
}

TEST(DisconnectedTransactionsDeathTest, MustBeTaken)
{
    const auto forget = [] {
        // The queue is destroyed at the end of the lambda with one transaction still in it, and
        // that sets off the assertion.
        const auto queue = std::make_unique<DisconnectedBlockTransactions>(1'000'000);
        (void)queue->AddTransactionsFromBlock(Block(1));
    };
    EXPECT_DEATH(forget(), "queuedTx.empty\\(\\)");
}

} // namespace
