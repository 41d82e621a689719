/*
 * Sets the time of day forwards and back by an offset that the clock_gettime below adds, and
 * checks that the steady time doesn't follow it.
 */
#include "util/steady_time.h"

#include "util/clock.h"

#include <gtest/gtest.h>

#include <atomic>
#include <ctime>

#include <sys/syscall.h>
#include <unistd.h>

using namespace std::chrono_literals;

namespace {

std::atomic<std::time_t> g_clock_set_by{0}; // seconds

} // namespace

// Stands in for the system's, so that a test can set the clock.
extern "C" int clock_gettime(clockid_t clock, timespec* time) noexcept
{
    // The raw system call avoids calling this very function again.
    const long result = syscall(SYS_clock_gettime, clock, time);
    // Only the time of day is moved, in whole seconds; other clocks pass through.
    if (clock == CLOCK_REALTIME) time->tv_sec += g_clock_set_by;
    return static_cast<int>(result);
}

namespace {

TEST(SteadyTime, GoesOnWhenTheClockIsSet)
{
    const std::chrono::seconds before = SteadySecondsNow();
    const int64_t time_of_day = GetMockableTimeSeconds();
    // The last step of 0 undoes the setting for the tests that follow.
    for (const std::time_t step : {-7'200, 86'400, 0}) {
        g_clock_set_by = step;
        ASSERT_GE(GetMockableTimeSeconds(), time_of_day + step);
        EXPECT_GE(SteadySecondsNow(), before);
        EXPECT_LT(SteadySecondsNow(), before + 1h);
        EXPECT_EQ(TimeOfDayAt(before), before + std::chrono::seconds{step});
    }
    EXPECT_EQ(TimeOfDayAt(0s), 0s);
    SetMockTime(5);
    EXPECT_EQ(SteadyNow(), 5s);
    SetMockTime(0);
}

} // namespace
