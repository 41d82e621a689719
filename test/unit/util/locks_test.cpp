/*
 * Lets two threads contend for a RecursiveMutex: the main one offers a turn, keeps the lock until
 * the other is asking for it, then lets go and calls LetWaitersIn.
 */
#include "util/locks.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <thread>

TEST(RecursiveMutex, LetsOthersInBeforeItsHolderReturns)
{
    constexpr int TURNS = 50;
    RecursiveMutex mutex;
    std::atomic<int> offered{0}, asked{0}, taken{0};
    std::thread other{[&] {
        for (int turn = 1; turn <= TURNS; ++turn) {
            while (offered < turn) std::this_thread::yield();
            asked = turn;
            const UniqueLock lock{mutex};
            taken = turn;
        }
    }};
    int rounds = 0;
    for (; taken < TURNS; ++rounds) {
        {
            const UniqueLock lock{mutex};
            offered = taken + 1;
            while (asked < offered) std::this_thread::yield();
            // Work, during which the other one falls asleep.
            const auto end = std::chrono::steady_clock::now() + std::chrono::microseconds{200};
            while (std::chrono::steady_clock::now() < end) continue;
        }
        mutex.LetWaitersIn();
    }
    other.join();
    // A round in which the main thread gets the lock back first leaves taken as it was and still
    // adds to rounds; at most 100 rounds may serve the 50 turns.
    EXPECT_LE(rounds, 2 * TURNS);
}
