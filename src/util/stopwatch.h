/*
 * Takes the difference of two readings of the steady clock, cut to whole milliseconds, so that
 * setting the time of day cannot disturb it.
 */
#pragma once

#include <chrono>
#include <cstdint>

// Measures real time, from its construction on.
class Stopwatch
{
public:
    int64_t Milliseconds() const
    {
        using std::chrono::duration_cast, std::chrono::milliseconds, std::chrono::steady_clock;
        return duration_cast<milliseconds>(steady_clock::now() - m_start).count();
    }

private:
    const std::chrono::steady_clock::time_point m_start{std::chrono::steady_clock::now()};
};
