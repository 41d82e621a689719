#pragma once

#include "util/locks.h"

#include <condition_variable>
#include <utility>

// A number of slots that threads take and give back.
class CountingSemaphore
{
public:
    explicit CountingSemaphore(int count) : m_count{count} {}

    // Waits for a free slot.
    void Acquire()
    {
        UniqueLock lock{m_mutex};
        m_released.wait(lock, [this]() REQUIRES(m_mutex) { return m_count > 0; });
        --m_count;
    }
    bool TryAcquire()
    {
        const UniqueLock lock{m_mutex};
        if (m_count <= 0) return false;
        --m_count;
        return true;
    }
    void Release()
    {
        {
            const UniqueLock lock{m_mutex};
            ++m_count;
        }
        m_released.notify_one();
    }

private:
    Mutex m_mutex;
    std::condition_variable m_released;
    int m_count GUARDED_BY(m_mutex);
};

// Holds one slot, or none, and gives it back when it goes. The semaphore must outlive it.
class SemaphoreGrant
{
public:
    SemaphoreGrant() = default;
    // Waits for a slot; with `try_only` the grant is empty when none is free.
    explicit SemaphoreGrant(CountingSemaphore& semaphore, bool try_only = false)
    {
        if (!try_only) {
            semaphore.Acquire();
            m_semaphore = &semaphore;
        } else if (semaphore.TryAcquire()) {
            m_semaphore = &semaphore;
        }
    }
    SemaphoreGrant(SemaphoreGrant&& other) noexcept : m_semaphore{std::exchange(other.m_semaphore, nullptr)}
    {
    }
    SemaphoreGrant& operator=(SemaphoreGrant&& other) noexcept
    {
        if (this == &other) return *this;
        Release();
        m_semaphore = std::exchange(other.m_semaphore, nullptr);
        return *this;
    }
    ~SemaphoreGrant() { Release(); }

    void Release()
    {
        if (m_semaphore) std::exchange(m_semaphore, nullptr)->Release();
    }
    explicit operator bool() const { return m_semaphore != nullptr; }

private:
    CountingSemaphore* m_semaphore{nullptr};
};
