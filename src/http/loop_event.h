#pragma once

#include <chrono>
#include <functional>
#include <optional>

struct event;
struct event_base;

// Runs a function on an event loop. Any thread may trigger it.
class LoopEvent
{
public:
    LoopEvent(event_base* base, bool delete_after_firing, std::function<void()> handler);
    // Waits for the end of a function that runs on another thread.
    ~LoopEvent();
    LoopEvent(const LoopEvent&) = delete;
    LoopEvent& operator=(const LoopEvent&) = delete;

    void Trigger(std::optional<std::chrono::microseconds> delay = {});

private:
    void Fire();

    const bool m_delete_after_firing;
    std::function<void()> m_handler;
    event* const m_event;
};
