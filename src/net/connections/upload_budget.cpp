/*
 * Counts the bytes sent in the present cycle and tells whether a limit on them is reached, where a
 * limit of zero means none. A new cycle begins with the first CountSent() after the old one has
 * run out, not by a timer. The mutex guards the limit and all counts.
 */
#include "net/connections/upload_budget.h"

#include "util/steady_time.h"

#include <algorithm>

using std::chrono::seconds;

namespace {

// While old blocks are served, room stays for a full block every ten minutes.
constexpr uint64_t RESERVED_BYTES_PER_INTERVAL = 32'000'000;
constexpr std::chrono::minutes RESERVED_INTERVAL{10};

} // namespace

void UploadBudget::SetLimit(uint64_t limit)
{
    const UniqueLock lock{m_mutex};
    m_limit = limit;
}

void UploadBudget::CountSent(uint64_t bytes)
{
    const seconds now = SteadySecondsNow();
    const UniqueLock lock{m_mutex};
    m_total_sent += bytes;
    if (m_cycle_start + CYCLE < now) {
        m_cycle_start = now;
        m_cycle_sent = 0;
    }
    m_cycle_sent += bytes;
}

uint64_t UploadBudget::Limit() const
{
    const UniqueLock lock{m_mutex};
    return m_limit;
}

uint64_t UploadBudget::TotalSent() const
{
    const UniqueLock lock{m_mutex};
    return m_total_sent;
}

uint64_t UploadBudget::BytesLeft() const
{
    const UniqueLock lock{m_mutex};
    // What was sent may exceed the limit; the minimum then gives 0 instead of letting the unsigned
    // difference wrap around.
    return m_limit - std::min(m_limit, m_cycle_sent);
}

seconds UploadBudget::TimeLeft() const
{
    const UniqueLock lock{m_mutex};
    return TimeLeftLocked();
}

seconds UploadBudget::TimeLeftLocked() const
{
    if (m_limit == 0) return seconds{0};
    if (m_cycle_start == seconds{0}) return CYCLE;
    return std::max(seconds{0}, m_cycle_start + CYCLE - SteadySecondsNow());
}

bool UploadBudget::IsReached(bool for_old_blocks) const
{
    const UniqueLock lock{m_mutex};
    if (m_limit == 0) return false;
    uint64_t reserved = 0;
    if (for_old_blocks) {
        // Only whole intervals count: with 125 minutes left, 12 of them reserve 384,000,000 bytes.
        reserved = TimeLeftLocked() / RESERVED_INTERVAL * RESERVED_BYTES_PER_INTERVAL;
        // Returning here also keeps the subtraction below from wrapping around.
        if (reserved >= m_limit) return true;
    }
    return m_cycle_sent >= m_limit - reserved;
}
