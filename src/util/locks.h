#pragma once

#include <mutex>

using Mutex = std::mutex;
using RecursiveMutex = std::recursive_mutex;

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
