/*
 * Lets threads sleep on a condition variable until an atomic flag is set; the flag is raised under
 * the mutex, so a wake-up cannot slip in between a waiter's check and its sleep.
 */
#include "util/interrupts.h"

void InterruptFlag::Trigger()
{
    {
        UniqueLock lock{m_mutex};
        m_raised = true;
    }
    m_wakeup.notify_all();
}

bool InterruptFlag::SleepFor(std::chrono::nanoseconds time)
{
    UniqueLock lock{m_mutex};
    const auto deadline = std::chrono::steady_clock::now() + time;
    // wait_until() returns the flag's state, so running out of time gives true.
    return !m_wakeup.wait_until(lock, deadline, [this] { return IsSet(); });
}

bool ShutdownSignal::Trigger()
{
    UniqueLock lock{m_mutex};
    m_requested = true;
    m_wakeup.notify_one();
    return true;
}

bool ShutdownSignal::Wait()
{
    UniqueLock lock{m_mutex};
    m_wakeup.wait(lock, [this] { return IsSet(); });
    return true;
}

bool ShutdownSignal::Reset()
{
    // Takes the mutex once, so that a Trigger() under way has ended.
    if (m_requested) Wait();
    m_requested = false;
    return true;
}
