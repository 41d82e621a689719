/*
 * Checks that waiting threads are woken and that locks know who holds them. A Trigger stays in
 * effect until Reset, so a sleeper or waiter that comes late is let go as well. The lock tests
 * also ask from a second thread, because the answer depends on the thread.
 */
#include "util/interrupts.h"
#include "util/locks.h"

#include <gtest/gtest.h>

#include <thread>
#include <vector>

using namespace std::chrono_literals;

namespace {

TEST(InterruptFlag, OneTriggerWakesAllSleepers)
{
    InterruptFlag flag;
    std::atomic<int> interrupted{0};
    std::vector<std::thread> sleepers;
    for (int i = 0; i < 3; ++i) sleepers.emplace_back([&] { interrupted += !flag.SleepFor(1h); });
    // It may run before a sleeper has begun its hour; that one must return false at once too.
    flag.Trigger();
    for (std::thread& sleeper : sleepers) sleeper.join();
    EXPECT_EQ(interrupted, 3);
    EXPECT_FALSE(flag.SleepFor(0s));
    flag.Reset();
    const auto start = std::chrono::steady_clock::now();
    EXPECT_TRUE(flag.SleepFor(2ms));
    EXPECT_GE(std::chrono::steady_clock::now() - start, 2ms);
}

TEST(ShutdownSignal, ARequestIsNotLost)
{
    ShutdownSignal signal;
    signal.Trigger();
    EXPECT_TRUE(signal.Wait());
    signal.Reset();
    EXPECT_FALSE(signal.IsSet());
    std::thread other{[&] { signal.Trigger(); }};
    EXPECT_TRUE(signal.Wait());
    other.join();
}

TEST(Locks, ARecursiveMutexKnowsItsHolder)
{
    RecursiveMutex mutex;
    EXPECT_FALSE(mutex.IsHeld());
    UniqueLock outer{mutex};
    {
        UniqueLock inner{mutex};
    }
    // The inner lock gave back its own level only.
    EXPECT_TRUE(mutex.IsHeld());
    std::thread{[&] { EXPECT_FALSE(mutex.IsHeld()); }}.join();
    outer.unlock();
    EXPECT_FALSE(mutex.IsHeld());
}

TEST(Locks, AReverseGuardLetsOthersIn)
{
    Mutex mutex;
    const auto others_get_in = [&] {
        bool taken = false;
        std::thread{[&] { taken = UniqueLock{mutex, true}.owns_lock(); }}.join();
        return taken;
    };
    UniqueLock lock{mutex};
    EXPECT_FALSE(others_get_in());
    {
        // Releases the mutex for this scope and takes it again through lock at its end.
        ReverseLockGuard unlocked{lock};
        EXPECT_TRUE(others_get_in());
    }
    EXPECT_TRUE(lock.owns_lock());
    EXPECT_FALSE(others_get_in());
}

} // namespace
