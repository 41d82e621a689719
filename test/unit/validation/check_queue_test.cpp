/*
 * Tests a queue that spreads checks over worker threads, and the guards through which callers push
 * checks and wait for the result. Each check counts its run in a shared counter, and may carry a
 * failure text that Finish then returns. The parameterized tests run with 0, 1 and 4 workers;
 * without workers, the checks run when the guard is finished.
 */
#include "validation/check_queue.h"

#include <gtest/gtest.h>

#include <atomic>
#include <string>

namespace {

struct Check {
    std::atomic<int>* run;
    const char* failure{nullptr};

    std::optional<std::string> operator()() const
    {
        // Counted before the outcome is decided, so failing checks count as well. The counter is
        // atomic because several workers may add to it at once.
        ++*run;
        return failure ? std::optional<std::string>{failure} : std::nullopt;
    }
};
using Queue = CCheckQueue<Check, std::string>;
using Guard = CCheckQueueGuard<Check, std::string>;

// The parameter is the number of workers.
class CheckQueueTest : public testing::TestWithParam<int>
{
protected:
    std::vector<Check> Checks(int count) { return std::vector<Check>(count, Check{&run}); }

    // Declared before the queue, so it outlives the queue and its workers, which write to it.
    std::atomic<int> run{0};
    Queue queue{16, GetParam()};
};

TEST_P(CheckQueueTest, AllChecksRunBeforeTheResultIsKnown)
{
    EXPECT_EQ(queue.HasWorkers(), GetParam() > 0);
    // Many rounds give the threads a chance to meet in different orders. Each round pushes 1 + 0 +
    // 7 + 500 = 508 checks, one of the pushes being empty.
    for (int round = 0; round < 50; ++round) {
        run = 0;
        Guard guard{&queue};
        for (const int count : {1, 0, 7, 500}) guard.Push(Checks(count));
        EXPECT_FALSE(guard.Finish());
        EXPECT_EQ(run, 508);
    }
}

TEST_P(CheckQueueTest, OneFailureIsReportedAndForgotten)
{
    std::vector<Check> checks = Checks(300);
    checks[100].failure = "first";
    checks[200].failure = "second";
    {
        Guard guard{&queue};
        guard.Push(std::move(checks));
        const std::optional<std::string> failure = guard.Finish();
        ASSERT_TRUE(failure);
        // The two lie in different batches of at most 16, so with several workers either may be
        // found first.
        EXPECT_TRUE(*failure == "first" || *failure == "second");
    }
    Guard guard{&queue};
    EXPECT_FALSE(guard.Finish());
}

TEST_P(CheckQueueTest, GuardsDoNotSeeEachOthersFailures)
{
    Guard older{&queue};
    Guard newer{&queue};
    std::vector<Check> checks = Checks(300);
    checks[250].failure = "newer";
    newer.Push(std::move(checks));
    older.Push(Checks(300));
    EXPECT_FALSE(older.Finish());
    EXPECT_EQ(newer.Finish(), "newer");
}

TEST_P(CheckQueueTest, AGuardDropsWhatNobodyWaitedFor)
{
    {
        Guard guard{&queue};
        guard.Push(Checks(200));
    }
    // Up to 200 checks may have run by now, but once the guard is gone none may follow, or the sum
    // at the end would be off.
    const int run_by_workers = run;
    if (!queue.HasWorkers()) {
        EXPECT_EQ(run_by_workers, 0);
    }
    Guard next{&queue};
    next.Push(Checks(1));
    EXPECT_FALSE(next.Finish());
    EXPECT_EQ(run, run_by_workers + 1);
}

TEST(CheckQueueGuardTest, WithoutAQueueNothingRuns)
{
    std::atomic<int> run{0};
    Guard guard{nullptr};
    guard.Push({Check{&run}});
    EXPECT_FALSE(guard.Finish());
    EXPECT_EQ(run, 0);
}

INSTANTIATE_TEST_SUITE_P(Workers, CheckQueueTest, testing::Values(0, 1, 4));

} // namespace
