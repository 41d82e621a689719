#pragma once

#include "util/locks.h"
#include "util/task_runner.h"

#include <chrono>
#include <condition_variable>
#include <cstddef>
#include <functional>
#include <list>
#include <map>
#include <thread>

// Runs small tasks at given times on the threads that service it. Time is the real steady clock.
class CScheduler
{
public:
    using Task = std::function<void()>;
    using TimePoint = std::chrono::steady_clock::time_point;

    CScheduler() = default;
    // No thread may be in the service loop any more: call halt() first.
    ~CScheduler();
    CScheduler(const CScheduler&) = delete;
    CScheduler& operator=(const CScheduler&) = delete;

    // The thread that runs runTaskLoop; set by the owner, joined by halt().
    std::thread serviceThread;

    void scheduleAt(Task task, TimePoint due);
    // The interval counts from the end of each run, and first from now.
    void scheduleEvery(Task task, std::chrono::milliseconds interval);

    // Returns after halt(). An exception of a task leaves it.
    void runTaskLoop();
    // Lets running tasks end; queued ones stay and do not run.
    void halt();

    // For tests: every queued task becomes due earlier, by one second to one hour.
    void shiftTasksEarlier(std::chrono::seconds delta_seconds);

    bool AreThreadsServicingQueue() const;
    // The number of queued tasks; when there are any, also the first and the last due time.
    std::size_t describeQueue(TimePoint& first, TimePoint& last) const;

private:
    void Repeat(const Task& task, std::chrono::milliseconds interval);
    void RunOrAwaitTask(UniqueLock<Mutex>& lock) REQUIRES(queueMutex);

    mutable Mutex queueMutex;
    std::condition_variable queueChanged;
    std::multimap<TimePoint, Task> taskQueue GUARDED_BY(queueMutex);
    int nThreadsServicingQueue GUARDED_BY(queueMutex){0};
    bool haltRequested GUARDED_BY(queueMutex){false};
};

// Runs callbacks on a scheduler one at a time and in order, however many threads service it.
class SerialTaskRunner : public util::TaskRunnerInterface
{
public:
    // The scheduler must outlive the runner.
    explicit SerialTaskRunner(CScheduler& scheduler) : m_scheduler{scheduler} {}

    void Enqueue(std::function<void()> callback) override;
    // Only when no thread services the scheduler.
    void Drain() override;
    std::size_t QueuedCount() override;

private:
    void MaybeScheduleProcessQueue();
    void RunNextQueued();

    CScheduler& m_scheduler;
    Mutex m_queue_mutex;
    std::list<std::function<void()>> m_queued GUARDED_BY(m_queue_mutex);
    bool m_running GUARDED_BY(m_queue_mutex){false};
};
