#pragma once

#include "logging/logger.h"
#include "util/format.h"
#include "util/locks.h"
#include "util/thread_names.h"

#include <algorithm>
#include <condition_variable>
#include <cstddef>
#include <iterator>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

// Spreads checks over worker threads, while the thread that wants their result works along.
//
// A check is called without arguments and returns a failure, or none. Checks are pushed by one thread at a
// time, through a CCheckQueueGuard, and finished once; the first failure met is the result.
template <typename Check, typename Failure>
class CCheckQueue
{
public:
    CCheckQueue(size_t batch_size, int worker_count) : m_batch_size{batch_size}
    {
        LOG_INFO("Script verification uses %d additional threads", worker_count);
        m_workers.reserve(worker_count);
        try {
            for (int n = 0; n < worker_count; ++n) {
                m_workers.emplace_back([this, n] {
                    RenameCurrentThread(tinyformat::formatString("scriptch.%i", n));
                    Work(/*as_master=*/false);
                });
            }
        } catch (...) {
            StopWorkers();
            throw;
        }
    }

    ~CCheckQueue() { StopWorkers(); }
    CCheckQueue(const CCheckQueue&) = delete;
    CCheckQueue& operator=(const CCheckQueue&) = delete;

    bool HasWorkers() const { return !m_workers.empty(); }

    void Push(std::vector<Check>&& checks)
    {
        if (checks.empty()) return;
        {
            const UniqueLock lock{m_mutex};
            m_pending.insert(m_pending.end(), std::make_move_iterator(checks.begin()),
                             std::make_move_iterator(checks.end()));
            m_outstanding += checks.size();
        }
        if (checks.size() == 1) {
            m_work_arrived.notify_one();
        } else {
            m_work_arrived.notify_all();
        }
    }

    // Works until every pushed check is finished.
    std::optional<Failure> Finish() { return Work(/*as_master=*/true); }

    // Held by whoever uses the queue.
    Mutex m_guard_mutex;

private:
    void StopWorkers()
    {
        {
            const UniqueLock lock{m_mutex};
            m_stop_requested = true;
        }
        m_work_arrived.notify_all();
        for (std::thread& worker : m_workers) worker.join();
    }

    std::optional<Failure> Work(bool as_master)
    {
        std::condition_variable& my_signal = as_master ? m_all_finished : m_work_arrived;
        std::vector<Check> batch;
        batch.reserve(m_batch_size);
        UniqueLock lock{m_mutex};
        ++m_total;
        while (true) {
            while (m_pending.empty() && !m_stop_requested) {
                if (as_master && m_outstanding == 0) {
                    --m_total;
                    return std::exchange(m_first_failure, std::nullopt);
                }
                ++m_idle;
                my_signal.wait(lock);
                --m_idle;
            }
            if (m_stop_requested) return std::nullopt;

            TakeBatch(batch);
            const bool evaluate = !m_first_failure;
            lock.unlock();
            std::optional<Failure> failure = evaluate ? FirstFailureOf(batch) : std::nullopt;
            const size_t finished = batch.size();
            batch.clear();
            lock.lock();

            if (failure && !m_first_failure) m_first_failure = std::move(failure);
            m_outstanding -= finished;
            if (m_outstanding == 0 && !as_master) m_all_finished.notify_one();
        }
    }

    // Batches shrink with the queue, so that all threads run out of work together.
    void TakeBatch(std::vector<Check>& batch)
    {
        const size_t share = m_pending.size() / (m_total + m_idle + 1);
        const size_t count = std::max<size_t>(1, std::min(m_batch_size, share));
        const auto first = m_pending.end() - count;
        batch.assign(std::make_move_iterator(first), std::make_move_iterator(m_pending.end()));
        m_pending.erase(first, m_pending.end());
    }

    static std::optional<Failure> FirstFailureOf(std::vector<Check>& batch)
    {
        for (Check& check : batch) {
            if (std::optional<Failure> failure = check()) return failure;
        }
        return std::nullopt;
    }

    Mutex m_mutex; // guards all that follows but the batch size and the workers
    std::condition_variable m_work_arrived;
    std::condition_variable m_all_finished;
    std::vector<Check> m_pending; // taken from the end
    size_t m_idle{0};
    size_t m_total{0};       // threads at work or waiting for it, the master included
    size_t m_outstanding{0}; // checks pushed and not finished
    std::optional<Failure> m_first_failure;
    bool m_stop_requested{false};
    const size_t m_batch_size;
    std::vector<std::thread> m_workers;
};

// Has the queue for itself as long as it lives, and never leaves an unfinished check behind.
template <typename Check, typename Failure>
class CCheckQueueGuard
{
public:
    // Without a queue, pushing does nothing and finishing finds no failure.
    explicit CCheckQueueGuard(CCheckQueue<Check, Failure>* queue) : m_queue{queue}
    {
        if (m_queue) m_queue->m_guard_mutex.lock();
    }
    ~CCheckQueueGuard()
    {
        if (!m_queue) return;
        if (!m_done) m_queue->Finish();
        m_queue->m_guard_mutex.unlock();
    }
    CCheckQueueGuard(const CCheckQueueGuard&) = delete;
    CCheckQueueGuard& operator=(const CCheckQueueGuard&) = delete;

    void Push(std::vector<Check>&& checks)
    {
        if (m_queue) m_queue->Push(std::move(checks));
    }

    std::optional<Failure> Finish()
    {
        if (!m_queue) return std::nullopt;
        m_done = true;
        return m_queue->Finish();
    }

private:
    CCheckQueue<Check, Failure>* const m_queue;
    bool m_done{false};
};
