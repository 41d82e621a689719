/*
 * Service threads share a queue sorted by due time, and each takes the earliest task and runs it
 * with the mutex released. Adding or shifting tasks wakes a waiting thread, which then works out
 * its wait again. SerialTaskRunner builds on this with a list of its own: it schedules
 * RunNextQueued, which runs one callback and then schedules the next.
 */
#include "system/scheduler.h"

#include "util/checks.h"

#include <utility>

using namespace std::chrono_literals;
using SteadyClock = std::chrono::steady_clock;

// halt() joins serviceThread alone; the owner must join any further threads in the loop before
// this.
CScheduler::~CScheduler() { FATAL_CHECK(nThreadsServicingQueue == 0); }

void CScheduler::scheduleAt(Task task, TimePoint due)
{
    {
        UniqueLock lock{queueMutex};
        // Tasks with equal due times keep the order in which they were added.
        taskQueue.emplace(due, std::move(task));
    }
    queueChanged.notify_one();
}

void CScheduler::scheduleEvery(Task task, std::chrono::milliseconds interval)
{
    scheduleAt([this, task = std::move(task), interval] { Repeat(task, interval); },
               SteadyClock::now() + interval);
}

void CScheduler::Repeat(const Task& task, std::chrono::milliseconds interval)
{
    task();
    // Comes after the run, so runs of one task never overlap: a 60 s interval and a 5 s run give a
    // start every 65 s. A task that throws is not scheduled again.
    scheduleEvery(task, interval);
}

void CScheduler::runTaskLoop()
{
    UniqueLock lock{queueMutex};
    ++nThreadsServicingQueue;
    try {
        while (!haltRequested) RunOrAwaitTask(lock);
    } catch (...) {
        // Without this the count would stay too high after an exception, and the destructor's
        // check would fail.
        --nThreadsServicingQueue;
        throw;
    }
    --nThreadsServicingQueue;
    queueChanged.notify_one();
}

// Looks at the queue afresh after every wait: it may have changed, and another thread may have taken the
// task.
void CScheduler::RunOrAwaitTask(UniqueLock<Mutex>& lock)
{
    if (taskQueue.empty()) return queueChanged.wait(lock);
    const auto first = taskQueue.begin();
    // A copy, because another thread may erase the entry while this one waits.
    const TimePoint due{first->first};
    if (due > SteadyClock::now()) {
        queueChanged.wait_until(lock, due);
        return;
    }
    // Taken out under the lock, so no other thread can run it too.
    const Task task{std::move(first->second)};
    taskQueue.erase(first);
    // A task may itself call scheduleAt, which needs the mutex.
    ReverseLockGuard unlocked{lock};
    task();
}

void CScheduler::halt()
{
    {
        UniqueLock lock{queueMutex};
        haltRequested = true;
    }
    queueChanged.notify_all();
    // The mutex is free by now, as the loop needs it to finish. A task on serviceThread must not
    // call this, since a thread cannot join itself.
    if (serviceThread.joinable()) serviceThread.join();
}

void CScheduler::shiftTasksEarlier(std::chrono::seconds delta_seconds)
{
    FATAL_CHECK(delta_seconds > 0s && delta_seconds <= 1h);
    {
        UniqueLock lock{queueMutex};
        std::multimap<TimePoint, Task> shifted;
        // One shift for all keeps the order, so the end is the right hint for each.
        for (auto& [due, task] : taskQueue)
            shifted.emplace_hint(shifted.end(), due - delta_seconds, std::move(task));
        taskQueue = std::move(shifted);
    }
    queueChanged.notify_one();
}

bool CScheduler::AreThreadsServicingQueue() const
{
    UniqueLock lock{queueMutex};
    return nThreadsServicingQueue != 0;
}

std::size_t CScheduler::describeQueue(TimePoint& first, TimePoint& last) const
{
    UniqueLock lock{queueMutex};
    if (!taskQueue.empty()) {
        first = taskQueue.begin()->first;
        last = taskQueue.rbegin()->first;
    }
    return taskQueue.size();
}

void SerialTaskRunner::Enqueue(std::function<void()> callback)
{
    {
        UniqueLock lock{m_queue_mutex};
        m_queued.push_back(std::move(callback));
    }
    MaybeScheduleProcessQueue();
}

void SerialTaskRunner::MaybeScheduleProcessQueue()
{
    {
        UniqueLock lock{m_queue_mutex};
        // While a callback runs nothing is scheduled; its end calls this again.
        if (m_running || m_queued.empty()) return;
    }
    m_scheduler.scheduleAt([this] { RunNextQueued(); }, SteadyClock::now());
}

void SerialTaskRunner::RunNextQueued()
{
    std::function<void()> callback;
    {
        UniqueLock lock{m_queue_mutex};
        // Several calls of Enqueue can schedule several runs; those that come too early or find
        // nothing left stop here.
        if (m_running || m_queued.empty()) return;
        m_running = true;
        callback = std::move(m_queued.front());
        m_queued.pop_front();
    }
    const auto let_the_next_one_run = [this] {
        {
            UniqueLock lock{m_queue_mutex};
            // Must come before the call below, which would otherwise return at once and leave the
            // queue standing.
            m_running = false;
        }
        MaybeScheduleProcessQueue();
    };
    try {
        callback();
    } catch (...) {
        // A callback that throws must clear the flag too, or no later one would run.
        let_the_next_one_run();
        throw;
    }
    let_the_next_one_run();
}

void SerialTaskRunner::Drain()
{
    FATAL_CHECK(!m_scheduler.AreThreadsServicingQueue());
    do {
        // Runs callbacks on the calling thread, including those that they enqueue themselves.
        RunNextQueued();
    } while (QueuedCount() != 0);
}

std::size_t SerialTaskRunner::QueuedCount()
{
    UniqueLock lock{m_queue_mutex};
    return m_queued.size();
}
