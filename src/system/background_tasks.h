#pragma once

#include "util/locks.h"

#include <functional>
#include <future>

// Runs tasks on another thread, one after the other, while whoever adds them goes on. Any thread may do so.
// When the system has no thread left, a task runs where it is awaited.
class BackgroundTasks
{
public:
    ~BackgroundTasks() { Await(); }

    // Never are more than two under way: it waits for the first of them. Once a task is done, it is
    // destroyed. It must not throw.
    void Add(std::function<void()> task);
    // Returns when all tasks are done that were added before. Not for a task itself.
    void Await() const;

private:
    mutable Mutex m_mutex;
    std::shared_future<void> m_last GUARDED_BY(m_mutex);
    std::shared_future<void> m_before_last GUARDED_BY(m_mutex);
};
