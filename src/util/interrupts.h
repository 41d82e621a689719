#pragma once

#include "util/locks.h"

#include <atomic>
#include <chrono>
#include <condition_variable>

// Asks a worker, or a group of them, to stop; wakes them from SleepFor at once.
class InterruptFlag
{
public:
    bool IsSet() const { return m_raised; }
    explicit operator bool() const { return IsSet(); }
    void Trigger();
    // Only while no thread uses the flag.
    void Reset() { m_raised = false; }
    // False when the flag was raised before the time was over.
    bool SleepFor(std::chrono::nanoseconds time);

private:
    std::condition_variable m_wakeup;
    Mutex m_mutex;
    std::atomic<bool> m_raised{false};
};

// The request to end the process, awaited by one thread. A request made before Wait() is not lost.
class ShutdownSignal
{
public:
    bool IsSet() const { return m_requested; }
    explicit operator bool() const { return IsSet(); }
    bool Trigger();
    bool Wait();
    bool Reset();

private:
    std::atomic<bool> m_requested{false};
    Mutex m_mutex;
    std::condition_variable m_wakeup;
};
