/*
 * Checks that tasks run in the order they were added, and that Await returns only after their
 * captures are released too, leaving the test as sole owner.
 */
#include "system/background_tasks.h"

#include <gmock/gmock.h>

#include <memory>
#include <vector>

namespace {

TEST(BackgroundTasks, RunInTheirOrderAndThenLetGoOfWhatTheyHold)
{
    const auto held = std::make_shared<int>();
    std::vector<int> done;
    BackgroundTasks tasks;
    tasks.Await();
    for (int i = 0; i < 5; ++i) {
        tasks.Add([&done, i, held] { done.push_back(i); });
    }
    tasks.Await();
    EXPECT_THAT(done, testing::ElementsAre(0, 1, 2, 3, 4));
    EXPECT_EQ(held.use_count(), 1);
}

} // namespace
