/*
 * Checks, under a mocked clock, how sent bytes are counted against a limit for a cycle of 24
 * hours. Time moves by SetMockTime alone, so each result follows from the given times and byte
 * counts.
 */
#include "net/connections/upload_budget.h"

#include "util/clock.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

class UploadBudgetTest : public testing::Test
{
protected:
    UploadBudgetTest() { SetMockTime(1'700'000'000s); }
    ~UploadBudgetTest() override { SetMockTime(0s); }

    UploadBudget m_budget;
};

TEST_F(UploadBudgetTest, WithoutALimitBytesAreOnlyCounted)
{
    m_budget.CountSent(5'000'000'000);
    m_budget.CountSent(1);
    EXPECT_EQ(m_budget.TotalSent(), 5'000'000'001u);
    EXPECT_EQ(m_budget.BytesLeft(), 0u);
    EXPECT_EQ(m_budget.TimeLeft(), 0s);
    EXPECT_FALSE(m_budget.IsReached(/*for_old_blocks=*/true));
}

TEST_F(UploadBudgetTest, OldBlocksLeaveRoomForNewOnes)
{
    m_budget.SetLimit(1'000'000'000);
    m_budget.CountSent(900'000'000);
    // 100 MB are left. Four blocks need 4 * 32 = 128 MB, so old blocks must wait; three need 96 MB
    // and fit.
    SetMockTime(1'700'000'000s + 24h - 40min); // four more blocks of 32 MB
    EXPECT_FALSE(m_budget.IsReached(/*for_old_blocks=*/false));
    EXPECT_TRUE(m_budget.IsReached(/*for_old_blocks=*/true));
    SetMockTime(1'700'000'000s + 24h - 39min); // three
    EXPECT_FALSE(m_budget.IsReached(/*for_old_blocks=*/true));
}

TEST_F(UploadBudgetTest, ANewCycleBeginsWithTheFirstBytesAfterTheLast)
{
    m_budget.SetLimit(1'000);
    m_budget.CountSent(1'500);
    EXPECT_EQ(m_budget.BytesLeft(), 0u);
    // Time alone does not end a cycle: the limit stays reached until bytes are counted again, and
    // these belong wholly to the new cycle, which leaves 1000 - 400 = 600.
    SetMockTime(1'700'000'000s + 25h);
    EXPECT_TRUE(m_budget.IsReached(/*for_old_blocks=*/false));
    EXPECT_EQ(m_budget.TimeLeft(), 0s);
    m_budget.CountSent(400);
    EXPECT_EQ(m_budget.BytesLeft(), 600u);
    EXPECT_EQ(m_budget.TimeLeft(), 24h);
    EXPECT_EQ(m_budget.TotalSent(), 1'900u);
}
