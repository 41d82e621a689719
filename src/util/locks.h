#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <thread>

using Mutex = std::mutex;

// May be taken again by the thread that holds it, and knows that thread: whoever relies on a held lock checks
// it with FATAL_CHECK(mutex.IsHeld()).
class RecursiveMutex
{
public:
    void lock()
    {
        if (!m_mutex.try_lock()) {
            ++m_waiting;
            m_mutex.lock();
            --m_waiting;
            ++m_waits_ended;
            m_waits_ended.notify_all();
        }
        Enter();
    }
    bool try_lock()
    {
        if (!m_mutex.try_lock()) return false;
        Enter();
        return true;
    }
    void unlock()
    {
        if (--m_depth == 0) m_holder.store({}, std::memory_order_relaxed);
        m_mutex.unlock();
    }

    // By the calling thread.
    bool IsHeld() const { return m_holder.load(std::memory_order_relaxed) == std::this_thread::get_id(); }

    // Returns when all who wait for the mutex have had it. For a thread that has just unlocked it and will
    // lock it again: it would be back before any of them is awake. Never to be called by the holder.
    void LetWaitersIn() const
    {
        uint32_t ended = m_waits_ended;
        const uint32_t goal = ended + m_waiting;
        for (; static_cast<int32_t>(goal - ended) > 0; ended = m_waits_ended) m_waits_ended.wait(ended);
    }

private:
    void Enter()
    {
        if (m_depth++ == 0) m_holder.store(std::this_thread::get_id(), std::memory_order_relaxed);
    }

    std::recursive_mutex m_mutex;
    std::atomic<std::thread::id> m_holder{};
    // Only the holder touches it.
    int m_depth{0};
    std::atomic<uint32_t> m_waiting{0};
    std::atomic<uint32_t> m_waits_ended{0}; // counts up after m_waiting went down
};

// The scoped lock through which all mutexes are taken.
template <typename MutexType>
class UniqueLock : public std::unique_lock<MutexType>
{
public:
    // With `try_only`, makes one attempt that does not block; owns_lock() tells how it went.
    explicit UniqueLock(MutexType& mutex, bool try_only = false)
        : std::unique_lock<MutexType>{mutex, std::defer_lock}
    {
        if (try_only) {
            this->try_lock();
        } else {
            this->lock();
        }
    }
};

// Releases a held lock for the length of a scope and takes it again at the end.
template <typename MutexType>
class ReverseLockGuard
{
public:
    explicit ReverseLockGuard(UniqueLock<MutexType>& lock) : m_lock{lock}
    {
        m_lock.unlock();
        m_lock.swap(m_saved);
    }
    ~ReverseLockGuard()
    {
        m_lock.swap(m_saved);
        m_lock.lock();
    }
    ReverseLockGuard(const ReverseLockGuard&) = delete;
    ReverseLockGuard& operator=(const ReverseLockGuard&) = delete;

private:
    UniqueLock<MutexType>& m_lock;
    std::unique_lock<MutexType> m_saved;
};
