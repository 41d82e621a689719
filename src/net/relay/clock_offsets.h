#pragma once

#include "util/locks.h"

#include <chrono>
#include <cstddef>
#include <deque>

class NodeWarnings;

// Compares this computer's clock with those of outbound peers and warns when they disagree. Never changes
// the clock. Any thread may use it.
class TimeOffsets
{
public:
    static constexpr size_t MAX_SAMPLES = 50;
    static constexpr size_t MIN_SAMPLES_FOR_MEDIAN = 5;
    static constexpr std::chrono::minutes WARN_THRESHOLD{10};

    explicit TimeOffsets(NodeWarnings& warnings) : m_warnings{warnings} {}

    // A peer's time less our own.
    void Add(std::chrono::seconds offset);
    // Zero while there are too few samples.
    std::chrono::seconds Median() const;
    // Raises or clears the warning; true when it stands.
    bool WarnIfOutOfSync();

private:
    NodeWarnings& m_warnings;
    mutable Mutex m_lock;
    std::deque<std::chrono::seconds> m_samples GUARDED_BY(m_lock); // the oldest first
};
