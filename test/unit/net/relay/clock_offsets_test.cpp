/*
 * Checks the median of the clock offsets that peers report and the warning drawn from it. Samples
 * go in through Add, and WarnIfOutOfSync sets or withdraws the message in the NodeWarnings that
 * the offsets were built with.
 */
#include "interfaces/node_warnings.h"
#include "net/relay/clock_offsets.h"

#include <gtest/gtest.h>

using std::chrono::seconds;

class ClockOffsetsTest : public testing::Test
{
protected:
    void Add(std::initializer_list<int> samples)
    {
        for (const int sample : samples) offsets.Add(seconds{sample});
    }

    NodeWarnings warnings;
    TimeOffsets offsets{warnings};
};

TEST_F(ClockOffsetsTest, MedianNeedsFiveSamplesAndTakesTheUpperMiddle)
{
    Add({4, 1, 3, 2});
    EXPECT_EQ(offsets.Median(), seconds{0});
    // Six samples in order are 1 to 6; the upper of the two in the middle is 4.
    Add({6, 5});
    EXPECT_EQ(offsets.Median(), seconds{4});
}

TEST_F(ClockOffsetsTest, OldSamplesAreDisplaced)
{
    for (int i = 0; i < 26; ++i) Add({-1});
    for (int i = 0; i < 24; ++i) Add({1});
    EXPECT_EQ(offsets.Median(), seconds{-1});
    // This pushes out one of the older -1. If it were merely added, 26 would stand against 25 and
    // the median would stay at -1.
    Add({1});
    EXPECT_EQ(offsets.Median(), seconds{1});
}

TEST_F(ClockOffsetsTest, WarnsOnlyBeyondTenMinutes)
{
    // Exactly ten minutes is still within bounds.
    Add({600, 600, 600, 600, 600});
    EXPECT_FALSE(offsets.WarnIfOutOfSync());
    EXPECT_TRUE(warnings.Messages().empty());

    // Six against five: the sixth of eleven in order is -601. The sign does not matter for the
    // warning.
    Add({-601, -601, -601, -601, -601, -601});
    EXPECT_TRUE(offsets.WarnIfOutOfSync());
    ASSERT_EQ(warnings.Messages().size(), 1);
    EXPECT_TRUE(warnings.Messages()[0].untranslated.starts_with(
        "Your computer's date and time appear to be more than 10 minutes out of sync with the network"));

    // The seventh of thirteen is now 0, so the warning is taken back.
    Add({0, 0});
    EXPECT_FALSE(offsets.WarnIfOutOfSync());
    EXPECT_TRUE(warnings.Messages().empty());
}
