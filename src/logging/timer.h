#pragma once

#include "logging/logger.h"

#include <chrono>
#include <optional>
#include <ratio>
#include <string>
#include <type_traits>
#include <utility>

// Logs the start of a long step, and its end with the time it took. The unit is milliseconds or seconds.
//
// Lines of category ALL are always written; those of any other are its debug lines.
template <typename Unit>
class LogTimer
{
    static_assert(std::is_same_v<Unit, std::chrono::milliseconds> ||
                  std::is_same_v<Unit, std::chrono::seconds>);

public:
    // `prefix` names the function that owns the timer, `title` the step.
    LogTimer(std::string prefix, std::string title, LogCategory category = LogCategory::ALL,
             bool log_on_completion = true)
        : m_prefix{std::move(prefix)}, m_title{std::move(title)}, m_category{category}, m_log_on_completion{
                                                                                            log_on_completion}
    {
        Log(tinyformat::formatString("%s started", m_title));
        m_start = std::chrono::steady_clock::now();
    }
    ~LogTimer()
    {
        Log(m_log_on_completion ? tinyformat::formatString("%s completed", m_title) : "completed");
    }
    LogTimer(const LogTimer&) = delete;
    LogTimer& operator=(const LogTimer&) = delete;

    // A line about the progress, with the time so far.
    void Log(const std::string& message)
    {
        const std::string line = LineText(message);
        if (m_category == LogCategory::ALL) {
            LOG_INFO("%s\n", line);
        } else {
            LOG_DEBUG(m_category, "%s\n", line);
        }
    }

private:
    std::string LineText(const std::string& message) const
    {
        if (!m_start) return tinyformat::formatString("%s: %s", m_prefix, message);
        const std::chrono::duration<double, typename Unit::period> elapsed =
            std::chrono::steady_clock::now() - *m_start;
        constexpr const char* UNIT_NAME = std::is_same_v<Unit, std::chrono::milliseconds> ? "ms" : "s";
        return tinyformat::formatString("%s: %s (%.2f%s)", m_prefix, message, elapsed.count(), UNIT_NAME);
    }

    std::optional<std::chrono::steady_clock::time_point> m_start;
    std::string m_prefix;
    std::string m_title;
    LogCategory m_category;
    bool m_log_on_completion;
};
