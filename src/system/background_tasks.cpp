#include "system/background_tasks.h"

#include <utility>

void BackgroundTasks::Add(std::function<void()> task)
{
    const UniqueLock lock{m_mutex};
    if (m_before_last.valid()) m_before_last.wait();
    m_before_last = m_last;
    // What a future holds lives as long as the future: a task must let go of the one before.
    m_last = std::async([previous = m_last, task = std::move(task)]() mutable {
        if (previous.valid()) std::exchange(previous, {}).wait();
        std::exchange(task, nullptr)();
    });
}

void BackgroundTasks::Await() const
{
    const std::shared_future<void> last = [this] {
        const UniqueLock lock{m_mutex};
        return m_last;
    }();
    if (last.valid()) last.wait();
}
