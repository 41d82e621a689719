// How much is sent to peers, and what a day's budget leaves.
#pragma once

#include "util/locks.h"

#include <chrono>
#include <cstdint>

// Any thread may use it. Without a limit nothing is ever reached, and nothing is left.
class UploadBudget
{
public:
    static constexpr std::chrono::seconds CYCLE{86'400};

    // Bytes a cycle, 0 for no limit.
    void SetLimit(uint64_t limit);
    // The first bytes after the end of a cycle begin a new one.
    void CountSent(uint64_t bytes);

    uint64_t Limit() const;
    uint64_t TotalSent() const; // in all cycles
    uint64_t BytesLeft() const;
    std::chrono::seconds TimeLeft() const;
    // For old blocks a part of the budget stays reserved for new ones.
    bool IsReached(bool for_old_blocks) const;

private:
    std::chrono::seconds TimeLeftLocked() const REQUIRES(m_mutex);

    mutable Mutex m_mutex;
    uint64_t m_limit GUARDED_BY(m_mutex){0};
    uint64_t m_total_sent GUARDED_BY(m_mutex){0};
    uint64_t m_cycle_sent GUARDED_BY(m_mutex){0};
    std::chrono::seconds m_cycle_start GUARDED_BY(m_mutex){0}; // 0: nothing sent yet
};
