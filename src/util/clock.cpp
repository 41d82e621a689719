/*
 * Supplies wall-clock and steady time that a mock value can replace, and converts times to sleeps,
 * timeval and UTC text. Each clock has one atomic mock value, where zero means that the real clock
 * is read. The functions for seconds and microseconds go through GetMockableTime, so one
 * SetMockTime call moves them together; the steady clock is set apart from it. Text conversion
 * works in UTC throughout.
 */
#include "util/clock.h"

#include "util/checks.h"
#include "util/format.h"
#include "util/number_parsing.h"

#include <atomic>
#include <cerrno>
#include <ctime>

using namespace std::chrono_literals;
using std::chrono::duration_cast;

namespace {

// Constant initialization makes both values usable from other static initializers. Relaxed access
// is enough, as no other data is published through them.
constinit std::atomic<std::chrono::seconds> g_mock_time{0s};
constinit std::atomic<std::chrono::milliseconds> g_steady_mock_time{0ms};

std::tm BreakDownUtc(int64_t time)
{
    std::tm fields{};
    const std::time_t seconds = time;
    // gmtime_r fills the caller's structure, whereas gmtime would share a static one between
    // threads.
    gmtime_r(&seconds, &fields);
    return fields;
}

} // namespace

std::chrono::system_clock::time_point GetMockableTime()
{
    const std::chrono::seconds mocked{g_mock_time.load(std::memory_order_relaxed)};
    const std::chrono::nanoseconds ret{mocked != 0s ? mocked
                                                    : std::chrono::system_clock::now().time_since_epoch()};
    // Also ends the process when the real system clock stands at 1970 or earlier.
    FATAL_CHECK(ret > 0s);
    return std::chrono::system_clock::time_point{ret};
}

int64_t GetMockableTimeSeconds()
{
    return duration_cast<std::chrono::seconds>(GetMockableTime().time_since_epoch()).count();
}

std::chrono::microseconds MicrosecondsNow()
{
    return duration_cast<std::chrono::microseconds>(GetMockableTime().time_since_epoch());
}

void SetMockTime(std::chrono::seconds mock_time_in)
{
    // Only the lower bound is checked here. Callers must keep to MAX_MOCK_TIME, because
    // GetMockableTime converts the seconds to nanoseconds.
    FATAL_CHECK(mock_time_in >= 0s);
    g_mock_time.store(mock_time_in, std::memory_order_relaxed);
}

void SetMockTime(int64_t mock_time_in) { SetMockTime(std::chrono::seconds{mock_time_in}); }

std::chrono::seconds CurrentMockTime() { return g_mock_time.load(std::memory_order_relaxed); }

std::chrono::steady_clock::time_point GetMockableSteadyTime()
{
    const std::chrono::milliseconds mocked{g_steady_mock_time.load(std::memory_order_relaxed)};
    // The mock value counts from the steady clock's own epoch, so it compares only with other
    // steady times.
    return mocked != 0ms ? std::chrono::steady_clock::time_point{mocked} : std::chrono::steady_clock::now();
}

void SetSteadyMockTime(std::chrono::milliseconds mock_time_in)
{
    FATAL_CHECK(mock_time_in >= 0s);
    g_steady_mock_time.store(mock_time_in, std::memory_order_relaxed);
}

void ClearSteadyMockTime() { g_steady_mock_time.store(0ms, std::memory_order_relaxed); }

void SleepMicroseconds(std::chrono::microseconds time)
{
    if (time <= 0us) return;
    const auto seconds = duration_cast<std::chrono::seconds>(time);
    // nanosleep wants less than a full second in the nanosecond field, hence the split: 1,500,000
    // microseconds become 1 s and 500,000,000 ns.
    timespec remaining{seconds.count(), std::chrono::nanoseconds{time - seconds}.count()};
    // An interrupted nanosleep stores the time still left, and the next round sleeps just that.
    // Other errors end the loop.
    while (nanosleep(&remaining, &remaining) == -1 && errno == EINTR) {
    }
}

timeval DurationToTimeval(std::chrono::milliseconds time)
{
    const auto seconds = duration_cast<std::chrono::seconds>(time);
    // 1,500 milliseconds become 1 s and 500,000 microseconds.
    return {seconds.count(), std::chrono::microseconds{time - seconds}.count()};
}

timeval DurationToTimeval(int64_t milliseconds)
{
    return DurationToTimeval(std::chrono::milliseconds{milliseconds});
}

std::string FormatUtcDate(int64_t time)
{
    const std::tm fields{BreakDownUtc(time)};
    // std::tm counts years from 1900 and months from 0, so 109 and 1 print as 2009-02.
    return tinyformat::formatString("%04i-%02u-%02u", fields.tm_year + 1900, fields.tm_mon + 1,
                                    fields.tm_mday);
}

std::string FormatUtcDateTime(int64_t time)
{
    const std::tm fields{BreakDownUtc(time)};
    return tinyformat::formatString("%04i-%02u-%02uT%02i:%02i:%02iZ", fields.tm_year + 1900,
                                    fields.tm_mon + 1, fields.tm_mday, fields.tm_hour, fields.tm_min,
                                    fields.tm_sec);
}

std::optional<int64_t> ParseUtcDateTime(std::string_view text)
{
    // The length is tested first, which keeps the fixed indexes and the substr calls below within
    // the text.
    if (text.size() != 20 || text[4] != '-' || text[7] != '-' || text[10] != 'T' || text[13] != ':' ||
        text[16] != ':' || text[19] != 'Z') {
        return std::nullopt;
    }
    const auto year = ParseIntegral<uint16_t>(text.substr(0, 4));
    const auto month = ParseIntegral<uint8_t>(text.substr(5, 2));
    const auto day = ParseIntegral<uint8_t>(text.substr(8, 2));
    const auto hour = ParseIntegral<uint8_t>(text.substr(11, 2));
    const auto minute = ParseIntegral<uint8_t>(text.substr(14, 2));
    const auto second = ParseIntegral<uint8_t>(text.substr(17, 2));
    if (!year || !month || !day || !hour || !minute || !second) return std::nullopt;
    std::tm fields{};
    fields.tm_year = *year - 1900;
    fields.tm_mon = *month - 1;
    fields.tm_mday = *day;
    fields.tm_hour = *hour;
    fields.tm_min = *minute;
    fields.tm_sec = *second;
    // timegm reads the fields as UTC, where mktime would apply the local time zone. It also
    // normalizes them: 30 February 2009 becomes 2 March.
    const std::time_t time = timegm(&fields);
    // timegm reports failure as -1, so the second just before 1970 is refused as well.
    if (time == -1) return std::nullopt;
    return time;
}
