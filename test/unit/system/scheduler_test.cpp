#include "system/scheduler.h"

#include <gtest/gtest.h>

#include <atomic>
#include <future>
#include <stdexcept>
#include <vector>

using namespace std::chrono_literals;
using SteadyClock = std::chrono::steady_clock;

namespace {

TEST(Scheduler, TasksRunByDueTimeThenByOrderOfQueuing)
{
    CScheduler scheduler;
    std::vector<int> order;
    std::promise<void> done;
    const auto now = SteadyClock::now();
    scheduler.scheduleAt([&] { done.set_value(); }, now + 2ms);
    scheduler.scheduleAt([&] { order.push_back(2); }, now);
    scheduler.scheduleAt([&] { order.push_back(3); }, now);
    scheduler.scheduleAt([&] { order.push_back(1); }, now - 1h);
    scheduler.scheduleAt([&] { order.push_back(4); }, now + 1h);
    scheduler.serviceThread = std::thread{&CScheduler::runTaskLoop, &scheduler};
    done.get_future().wait();
    EXPECT_GE(SteadyClock::now(), now + 2ms);
    scheduler.halt();
    EXPECT_EQ(order, (std::vector{1, 2, 3}));
    EXPECT_FALSE(scheduler.AreThreadsServicingQueue());
}

TEST(Scheduler, IntervalsCountFromTheEndOfARun)
{
    CScheduler scheduler;
    SteadyClock::time_point end_of_first_run;
    std::promise<SteadyClock::time_point> second_start;
    int runs = 0;
    scheduler.scheduleEvery(
        [&] {
            if (++runs == 1) {
                std::this_thread::sleep_for(3ms);
                end_of_first_run = SteadyClock::now();
            } else if (runs == 2) {
                second_start.set_value(SteadyClock::now());
            }
        },
        2ms);
    scheduler.serviceThread = std::thread{&CScheduler::runTaskLoop, &scheduler};
    const SteadyClock::time_point start{second_start.get_future().get()};
    scheduler.halt();
    EXPECT_GE(start - end_of_first_run, 2ms);
}

TEST(Scheduler, ShiftingMakesTasksDueEarlier)
{
    CScheduler scheduler;
    const auto now = SteadyClock::now();
    scheduler.scheduleAt([] {}, now + 2h);
    scheduler.scheduleAt([] {}, now + 30min);
    scheduler.shiftTasksEarlier(1h);
    SteadyClock::time_point first;
    SteadyClock::time_point last;
    EXPECT_EQ(scheduler.describeQueue(first, last), 2u);
    EXPECT_EQ(first, now - 30min);
    EXPECT_EQ(last, now + 1h);
    EXPECT_DEATH(scheduler.shiftTasksEarlier(0s), "delta_seconds > 0s && delta_seconds <= 1h");
    EXPECT_DEATH(scheduler.shiftTasksEarlier(3601s), "delta_seconds > 0s && delta_seconds <= 1h");
}

TEST(Scheduler, AnExceptionOfATaskLeavesTheLoop)
{
    CScheduler scheduler;
    scheduler.scheduleAt([] { throw std::runtime_error{"broken"}; }, SteadyClock::now());
    EXPECT_THROW(scheduler.runTaskLoop(), std::runtime_error);
    EXPECT_FALSE(scheduler.AreThreadsServicingQueue());
}

TEST(SerialTaskRunner, CallbacksRunOneAtATimeAndInOrder)
{
    constexpr int QUEUERS = 4;
    constexpr int CALLBACKS = 10'000;
    CScheduler scheduler;
    SerialTaskRunner runner{scheduler};
    std::vector<std::thread> servants;
    for (int i = 0; i < 2; ++i) servants.emplace_back([&] { scheduler.runTaskLoop(); });

    std::atomic<int> running{0};
    std::atomic<int> faults{0};
    std::vector<int> next(QUEUERS);
    std::vector<std::thread> queuers;
    for (int queuer = 0; queuer < QUEUERS; ++queuer) {
        queuers.emplace_back([&, queuer] {
            for (int number = 0; number < CALLBACKS; ++number) {
                runner.Enqueue([&, queuer, number] {
                    if (++running != 1 || next[queuer]++ != number) ++faults;
                    --running;
                });
            }
        });
    }
    for (std::thread& queuer : queuers) queuer.join();
    scheduler.halt();
    for (std::thread& servant : servants) servant.join();
    runner.Drain();
    EXPECT_EQ(runner.QueuedCount(), 0u);
    EXPECT_EQ(next, std::vector(QUEUERS, CALLBACKS));
    EXPECT_EQ(faults, 0);
}

TEST(SerialTaskRunner, AFailingCallbackDoesNotStopTheNext)
{
    CScheduler scheduler;
    SerialTaskRunner runner{scheduler};
    bool ran = false;
    runner.Enqueue([&] {
        runner.Enqueue([&] { ran = true; });
        EXPECT_FALSE(ran);
        throw std::runtime_error{"broken"};
    });
    EXPECT_THROW(scheduler.runTaskLoop(), std::runtime_error);
    scheduler.scheduleAt([&] { EXPECT_DEATH(runner.Drain(), "AreThreadsServicingQueue"); },
                         SteadyClock::now());
    scheduler.scheduleAt([&] { scheduler.halt(); }, SteadyClock::now() + 1ms);
    scheduler.runTaskLoop();
    EXPECT_TRUE(ran);
}

} // namespace
