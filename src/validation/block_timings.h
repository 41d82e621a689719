#pragma once

#include <chrono>
#include <cstdint>
#include <string>

// Time spent on blocks since the start, for the benchmark lines of the log. Used under cs_main.
struct BlockTimings {
    using Duration = std::chrono::steady_clock::duration;

    uint64_t num_blocks_total{0};
    // ConnectBlock
    Duration sanity_checks{}, fork_checks{}, connect{}, verify{}, undo_writing{}, index_writing{};
    // ConnectTip
    Duration connect_total{}, flush{}, chainstate_writing{}, post_processing{}, total{};

    // Adds what a step took to its total, and logs both.
    void Record(const char* step, Duration took, Duration& sum) const;
    // The end of a step's line: "[1.50s (2.00ms/blk)]".
    std::string AverageText(Duration sum) const;
};

double ToMilliseconds(BlockTimings::Duration duration);

// Measures steps that follow each other.
class StepClock
{
public:
    BlockTimings::Duration Now() const { return std::chrono::steady_clock::now() - m_start; }
    // The time since the last call, or since the clock was made.
    BlockTimings::Duration Lap()
    {
        const BlockTimings::Duration last = m_last;
        m_last = Now();
        return m_last - last;
    }

private:
    const std::chrono::steady_clock::time_point m_start = std::chrono::steady_clock::now();
    BlockTimings::Duration m_last{};
};
