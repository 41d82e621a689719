#include "util/clock.h"

#include <gtest/gtest.h>

using namespace std::chrono_literals;

namespace {

class Clock : public testing::Test
{
protected:
    ~Clock() override
    {
        SetMockTime(0s);
        ClearSteadyMockTime();
    }
};

TEST_F(Clock, TheTwoMockTimesAreIndependent)
{
    const auto real = std::chrono::steady_clock::now();
    SetMockTime(MAX_MOCK_TIME);
    EXPECT_EQ(GetMockableTime().time_since_epoch(), 9'223'372'036'000'000'000ns);
    EXPECT_EQ(GetMockableTimeSeconds(), 9'223'372'036);
    EXPECT_GE(GetMockableSteadyTime(), real);
    SetMockTime(0);
    EXPECT_EQ(CurrentMockTime(), 0s);
    SetSteadyMockTime(5ms);
    EXPECT_EQ(GetMockableSteadyTime().time_since_epoch(), 5'000'000ns);
    EXPECT_GT(GetMockableTimeSeconds(), 1'700'000'000);
    EXPECT_DEATH(SetMockTime(-1), "Assertion `mock_time_in >= 0s' failed");
}

TEST(ClockTexts, DatesAreWrittenAndReadInUtc)
{
    EXPECT_EQ(FormatUtcDateTime(1'234'567'890), "2009-02-13T23:31:30Z");
    EXPECT_EQ(FormatUtcDate(951'782'400), "2000-02-29");
    EXPECT_EQ(ParseUtcDateTime("1970-01-01T00:00:00Z"), 0);
    EXPECT_EQ(ParseUtcDateTime("2009-02-13T23:31:30Z"), 1'234'567'890);
    for (const char* text : {"", "2009-02-13 23:31:30Z", "2009-02-13T23:31:30z", "2009-02-13T23:31:30",
                             "2009-02-13T23:31:30Z ", "+009-02-13T23:31:30Z", "2009-02-13T23:31: 0Z"}) {
        EXPECT_EQ(ParseUtcDateTime(text), std::nullopt) << text;
    }
}

TEST(ClockTexts, TimeoutsSplitIntoSecondsAndTheRest)
{
    const timeval late{DurationToTimeval(1'500)};
    EXPECT_EQ(late.tv_sec, 1);
    EXPECT_EQ(late.tv_usec, 500'000);
    const timeval early{DurationToTimeval(-1'500ms)};
    EXPECT_EQ(early.tv_sec, -1);
    EXPECT_EQ(early.tv_usec, -500'000);
}

} // namespace
