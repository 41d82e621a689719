#pragma once

#include <atomic>
#include <cstdint>
#include <mutex>
#include <thread>

// The words with which clang checks locks, named as in its documentation: data says which mutex guards it, a
// function which ones its caller holds. `script/clang` runs the check; for other compilers they mean nothing.
#ifdef __clang__
#define THREAD_SAFETY(...) __attribute__((__VA_ARGS__))
#else
#define THREAD_SAFETY(...)
#endif
#define CAPABILITY(name) THREAD_SAFETY(capability(name))
#define SCOPED_CAPABILITY THREAD_SAFETY(scoped_lockable)
#define GUARDED_BY(mutex) THREAD_SAFETY(guarded_by(mutex))
#define PT_GUARDED_BY(mutex) THREAD_SAFETY(pt_guarded_by(mutex))
#define REQUIRES(...) THREAD_SAFETY(requires_capability(__VA_ARGS__))
#define ACQUIRE(...) THREAD_SAFETY(acquire_capability(__VA_ARGS__))
#define TRY_ACQUIRE(...) THREAD_SAFETY(try_acquire_capability(__VA_ARGS__))
#define RELEASE(...) THREAD_SAFETY(release_capability(__VA_ARGS__))
#define ASSERT_CAPABILITY(mutex) THREAD_SAFETY(assert_capability(mutex))
#define NO_THREAD_SAFETY_ANALYSIS THREAD_SAFETY(no_thread_safety_analysis)

class CAPABILITY("mutex") Mutex : public std::mutex
{
public:
    using StandardLock = std::unique_lock<std::mutex>;

    void lock() ACQUIRE() { std::mutex::lock(); }
    bool try_lock() TRY_ACQUIRE(true) { return std::mutex::try_lock(); }
    void unlock() RELEASE() { std::mutex::unlock(); }
};

// May be taken again by the thread that holds it, and knows that thread: whoever relies on a held lock checks
// it with FATAL_CHECK(mutex.IsHeld()).
class CAPABILITY("mutex") RecursiveMutex
{
public:
    using StandardLock = std::unique_lock<RecursiveMutex>;

    void lock() ACQUIRE()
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
    bool try_lock() TRY_ACQUIRE(true)
    {
        if (!m_mutex.try_lock()) return false;
        Enter();
        return true;
    }
    void unlock() RELEASE()
    {
        if (--m_depth == 0) m_holder.store({}, std::memory_order_relaxed);
        m_mutex.unlock();
    }

    // By the calling thread. Only for checks: from the first one on clang takes the mutex for held.
    bool IsHeld() const ASSERT_CAPABILITY(this)
    {
        return m_holder.load(std::memory_order_relaxed) == std::this_thread::get_id();
    }
    bool IsNotHeld() const { return m_holder.load(std::memory_order_relaxed) != std::this_thread::get_id(); }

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

// The scoped lock through which both are taken. Condition variables accept it.
template <typename MutexType>
class SCOPED_CAPABILITY UniqueLock : public MutexType::StandardLock
{
    using Base = typename MutexType::StandardLock;

public:
    // With `try_only`, makes one attempt that does not block; owns_lock() tells how it went, clang does not
    // know.
    explicit UniqueLock(MutexType& mutex, bool try_only = false) ACQUIRE(mutex) : Base{mutex, std::defer_lock}
    {
        if (try_only) {
            this->try_lock();
        } else {
            Base::lock();
        }
    }
    ~UniqueLock() RELEASE() = default;

    void lock() ACQUIRE() { Base::lock(); }
    void unlock() RELEASE() { Base::unlock(); }
};

// Releases a held lock for the length of a scope and takes it again at the end; clang takes it for held all
// the time.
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
    typename MutexType::StandardLock m_saved;
};
