#pragma once

#include "util/task_runner.h"

#include <cstddef>
#include <functional>

// Runs every callback at once, on the thread that queues it.
class DirectTaskRunner : public util::TaskRunnerInterface
{
public:
    void Enqueue(std::function<void()> callback) override { callback(); }
    void Drain() override {}
    size_t QueuedCount() override { return 0; }
};
