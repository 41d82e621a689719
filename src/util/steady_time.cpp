/*
 * Gives a time that starts out as the system clock's but then advances with the time since boot,
 * so later clock changes do not move it. A nonzero mock time replaces it. TimeOfDayAt() converts
 * back to the clock as set now.
 */
#include "util/steady_time.h"

#include "util/checks.h"
#include "util/clock.h"

#include <ctime>

using namespace std::chrono_literals;
using std::chrono::duration_cast;

namespace {

// CLOCK_BOOTTIME also counts while the machine is suspended.
std::chrono::nanoseconds SinceBoot()
{
    timespec time{};
    FATAL_CHECK(clock_gettime(CLOCK_BOOTTIME, &time) == 0);
    return std::chrono::seconds{time.tv_sec} + std::chrono::nanoseconds{time.tv_nsec};
}

} // namespace

std::chrono::microseconds SteadyNow()
{
    if (const std::chrono::seconds mocked{CurrentMockTime()}; mocked != 0s) return mocked;
    // Fixed at the first call without mock time.
    static const std::chrono::nanoseconds boot{std::chrono::system_clock::now().time_since_epoch() -
                                               SinceBoot()};
    return duration_cast<std::chrono::microseconds>(boot + SinceBoot());
}

std::chrono::seconds SteadySecondsNow() { return duration_cast<std::chrono::seconds>(SteadyNow()); }

std::chrono::seconds TimeOfDayAt(std::chrono::seconds steady_time)
{
    if (steady_time == 0s) return steady_time;
    const std::chrono::nanoseconds set_by{GetMockableTime().time_since_epoch() - SteadyNow()};
    // The two clocks are read moments apart; cutting off 3599.999 would lose a second.
    return steady_time + std::chrono::round<std::chrono::seconds>(set_by);
}
