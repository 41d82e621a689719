#pragma once

#include "util/locks.h"

#include <condition_variable>
#include <cstddef>
#include <deque>
#include <memory>
#include <utility>

// Something that a worker thread does once.
class HTTPClosure
{
public:
    virtual ~HTTPClosure() = default;
    // Must not throw.
    virtual void Run() = 0;
};

// Work for a group of threads, first come, first served. What is too much is refused at once.
template <typename WorkItem>
class WorkQueue
{
public:
    explicit WorkQueue(size_t max_depth) : m_max_depth{max_depth} {}

    // Takes the item, or leaves it with the caller when the queue is full or interrupted.
    bool Enqueue(std::unique_ptr<WorkItem>& item)
    {
        {
            const UniqueLock lock{m_mutex};
            if (!m_running || m_queue.size() >= m_max_depth) return false;
            m_queue.push_back(std::move(item));
        }
        m_wakeup.notify_one();
        return true;
    }

    // The life of a worker: it ends when the queue is interrupted and empty.
    void Run()
    {
        while (const std::unique_ptr<WorkItem> item = Next()) item->Run();
    }

    // No new items; those that wait are still done.
    void Interrupt()
    {
        const UniqueLock lock{m_mutex};
        m_running = false;
        m_wakeup.notify_all();
    }

private:
    std::unique_ptr<WorkItem> Next()
    {
        UniqueLock lock{m_mutex};
        m_wakeup.wait(lock, [this]() REQUIRES(m_mutex) { return !m_running || !m_queue.empty(); });
        if (m_queue.empty()) return nullptr;
        std::unique_ptr<WorkItem> item = std::move(m_queue.front());
        m_queue.pop_front();
        return item;
    }

    Mutex m_mutex;
    std::condition_variable m_wakeup;
    std::deque<std::unique_ptr<WorkItem>> m_queue GUARDED_BY(m_mutex);
    bool m_running GUARDED_BY(m_mutex){true};
    const size_t m_max_depth;
};
