/*
 * Wraps a libevent event that has no file descriptor, so it fires only when triggered, at once or
 * after a delay, and runs the stored function on the loop's thread.
 */
#include "http/loop_event.h"

#include "util/checks.h"

#include <memory>
#include <utility>

#include <event2/event.h>

LoopEvent::LoopEvent(event_base* base, bool delete_after_firing, std::function<void()> handler)
    : m_delete_after_firing{delete_after_firing}, m_handler{std::move(handler)},
      m_event{event_new(
          base, -1, 0, [](evutil_socket_t, short, void* self) { static_cast<LoopEvent*>(self)->Fire(); },
          this)}
{
    FATAL_CHECK(m_event);
}

LoopEvent::~LoopEvent() { event_free(m_event); }

void LoopEvent::Trigger(std::optional<std::chrono::microseconds> delay)
{
    if (!delay) {
        event_active(m_event, 0, 0);
        return;
    }
    const auto seconds = std::chrono::floor<std::chrono::seconds>(*delay);
    // 1,250,000 µs become 1 s and 250,000 µs, as timeval keeps the two apart.
    const timeval timeout{seconds.count(), (*delay - seconds).count()};
    event_add(m_event, &timeout);
}

void LoopEvent::Fire()
{
    if (m_delete_after_firing) {
        // Frees the object when the handler ends, so nobody else may own it.
        const std::unique_ptr<LoopEvent> self{this};
        m_handler();
        return;
    }
    // The handler may destroy this object.
    const std::function<void()> handler = m_handler;
    handler();
}
