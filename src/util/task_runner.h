#pragma once

#include <cstddef>
#include <functional>

namespace util {

// Runs callbacks one at a time, in the order in which they were queued.
class TaskRunnerInterface
{
public:
    virtual ~TaskRunnerInterface() = default;
    virtual void Enqueue(std::function<void()> callback) = 0;
    // Runs what is queued on the calling thread. Only when no other thread runs callbacks.
    virtual void Drain() = 0;
    virtual std::size_t QueuedCount() = 0;
};

} // namespace util
