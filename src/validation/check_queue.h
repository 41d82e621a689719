#pragma once

#include "logging/logger.h"
#include "util/format.h"
#include "util/locks.h"
#include "util/thread_names.h"

#include <algorithm>
#include <atomic>
#include <condition_variable>
#include <cstddef>
#include <iterator>
#include <optional>
#include <thread>
#include <utility>
#include <vector>

// Spreads checks over worker threads, while the thread that wants their result works along.
//
// A check is called without arguments and returns a failure, or none. Checks are pushed through a
// CCheckQueueGuard; the first failure that is met among those of one guard is its result. Workers take the
// checks of the oldest guard first.
template <typename Check, typename Failure>
class CCheckQueue
{
public:
    // What one guard has pushed. Guarded by the queue's mutex.
    struct Round {
        std::vector<Check> pending; // taken from the end
        size_t outstanding{0};      // checks pushed and not finished
        std::optional<Failure> first_failure;
        std::atomic<bool> is_dropped{false}; // read without the mutex
    };

    CCheckQueue(size_t batch_size, int worker_count) : m_batch_size{batch_size}
    {
        LOG_INFO("Script verification uses %d additional threads", worker_count);
        m_workers.reserve(worker_count);
        try {
            for (int n = 0; n < worker_count; ++n) {
                m_workers.emplace_back([this, n] {
                    RenameCurrentThread(tinyformat::formatString("scriptch.%i", n));
                    Work();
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

    void Open(Round& round)
    {
        const UniqueLock lock{m_mutex};
        m_rounds.push_back(&round);
    }

    // Drops what has not begun, and waits for what has.
    void Close(Round& round)
    {
        round.is_dropped = true;
        UniqueLock lock{m_mutex};
        round.outstanding -= round.pending.size();
        round.pending.clear();
        while (round.outstanding > 0) m_round_finished.wait(lock);
        std::erase(m_rounds, &round);
    }

    void Push(Round& round, std::vector<Check>&& checks)
    {
        if (checks.empty()) return;
        {
            const UniqueLock lock{m_mutex};
            round.pending.insert(round.pending.end(), std::make_move_iterator(checks.begin()),
                                 std::make_move_iterator(checks.end()));
            round.outstanding += checks.size();
        }
        if (checks.size() == 1) {
            m_work_arrived.notify_one();
        } else {
            m_work_arrived.notify_all();
        }
    }

    // Works until every check of the round is finished.
    std::optional<Failure> Finish(Round& round)
    {
        std::vector<Check> batch;
        UniqueLock lock{m_mutex};
        while (round.outstanding > 0) {
            if (round.pending.empty()) {
                m_round_finished.wait(lock);
            } else {
                RunBatch(round, batch, lock);
            }
        }
        return std::exchange(round.first_failure, std::nullopt);
    }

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

    void Work()
    {
        std::vector<Check> batch;
        UniqueLock lock{m_mutex};
        while (!m_stop_requested) {
            const auto round =
                std::ranges::find_if(m_rounds, [](Round* one) { return !one->pending.empty(); });
            if (round == m_rounds.end()) {
                m_work_arrived.wait(lock);
            } else {
                RunBatch(**round, batch, lock);
            }
        }
    }

    // Gives the lock up while the checks run, which clang cannot follow.
    void RunBatch(Round& round, std::vector<Check>& batch, UniqueLock<Mutex>& lock)
        REQUIRES(m_mutex) NO_THREAD_SAFETY_ANALYSIS
    {
        TakeBatch(round, batch);
        const bool evaluate = !round.first_failure;
        lock.unlock();
        std::optional<Failure> failure = evaluate ? FirstFailureOf(batch, round) : std::nullopt;
        const size_t finished = batch.size();
        batch.clear();
        lock.lock();

        if (failure && !round.first_failure) round.first_failure = std::move(failure);
        round.outstanding -= finished;
        if (round.outstanding == 0) m_round_finished.notify_all();
    }

    // Batches shrink with the round, so that all threads run out of work together.
    void TakeBatch(Round& round, std::vector<Check>& batch)
    {
        const size_t share = round.pending.size() / (2 * (m_workers.size() + 1));
        const size_t count = std::max<size_t>(1, std::min(m_batch_size, share));
        const auto first = round.pending.end() - count;
        batch.assign(std::make_move_iterator(first), std::make_move_iterator(round.pending.end()));
        round.pending.erase(first, round.pending.end());
    }

    static std::optional<Failure> FirstFailureOf(std::vector<Check>& batch, const Round& round)
    {
        for (Check& check : batch) {
            if (round.is_dropped) break;
            if (std::optional<Failure> failure = check()) return failure;
        }
        return std::nullopt;
    }

    Mutex m_mutex;
    std::condition_variable m_work_arrived;
    std::condition_variable m_round_finished;
    std::vector<Round*> m_rounds GUARDED_BY(m_mutex); // the oldest first
    bool m_stop_requested GUARDED_BY(m_mutex){false};
    const size_t m_batch_size;
    std::vector<std::thread> m_workers;
};

// Pushes checks that belong together. Those that nobody waited for are dropped with it, none is left running.
template <typename Check, typename Failure>
class CCheckQueueGuard
{
public:
    // Without a queue, pushing does nothing and finishing finds no failure.
    explicit CCheckQueueGuard(CCheckQueue<Check, Failure>* queue) : m_queue{queue}
    {
        if (m_queue) m_queue->Open(m_round);
    }
    ~CCheckQueueGuard()
    {
        if (m_queue) m_queue->Close(m_round);
    }
    CCheckQueueGuard(const CCheckQueueGuard&) = delete;
    CCheckQueueGuard& operator=(const CCheckQueueGuard&) = delete;

    void Push(std::vector<Check>&& checks)
    {
        if (m_queue) m_queue->Push(m_round, std::move(checks));
    }

    std::optional<Failure> Finish() { return m_queue ? m_queue->Finish(m_round) : std::nullopt; }

private:
    CCheckQueue<Check, Failure>* const m_queue;
    typename CCheckQueue<Check, Failure>::Round m_round;
};
