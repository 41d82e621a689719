#pragma once

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include <sys/time.h>

// Time where it may be pretended. What measures real time reads the standard clocks.

// The largest mock time whose nanoseconds fit 64 bits; callers refuse user input above it.
inline constexpr std::chrono::seconds MAX_MOCK_TIME{9'223'372'036};

// The mock time when one is set, else the system clock.
std::chrono::system_clock::time_point GetMockableTime();
int64_t GetMockableTimeSeconds();
// The same, since 1970.
std::chrono::microseconds MicrosecondsNow();

// Zero ends the pretence. A negative time ends the process.
void SetMockTime(std::chrono::seconds mock_time_in);
void SetMockTime(int64_t mock_time_in);
// Zero when the time is not mocked.
std::chrono::seconds CurrentMockTime();

// A steady clock with a mock time of its own.
std::chrono::steady_clock::time_point GetMockableSteadyTime();
void SetSteadyMockTime(std::chrono::milliseconds mock_time_in);
void ClearSteadyMockTime();

// Sleeps the whole time, also when signals arrive.
void SleepMicroseconds(std::chrono::microseconds time);

timeval DurationToTimeval(int64_t milliseconds);
timeval DurationToTimeval(std::chrono::milliseconds time);

// 2009-02-13 and 2009-02-13T23:31:30Z, from seconds since 1970.
std::string FormatUtcDate(int64_t time);
std::string FormatUtcDateTime(int64_t time);
// Takes only what FormatUtcDateTime writes. Fields beyond their range carry into the next one.
std::optional<int64_t> ParseUtcDateTime(std::string_view text);
