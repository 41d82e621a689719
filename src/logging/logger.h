#pragma once

#include "logging/categories.h"
#include "util/format.h"
#include "util/locks.h"
#include "util/source_path.h"

#include <array>
#include <atomic>
#include <bit>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <deque>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Whether log lines may show the addresses of peers; set once at start.
inline bool g_log_ip_addresses{false};

// Where a log line comes from.
struct LogSite {
    std::string_view function;
    std::string_view file;
    int32_t line;
    LogCategory category;
    LogLevel level;
};

// A line kept until logging starts.
struct BufferedLogLine {
    std::chrono::system_clock::time_point time;
    std::chrono::seconds mock_time;
    std::string text;
    std::string function_name;
    std::string source_file;
    std::string thread_name;
    int32_t source_line;
    LogCategory category;
    LogLevel level;
};

// The log of the process: decides which lines are wanted, and writes them to the console and the debug log
// file.
//
// Until StartLogging() the newest lines are kept in memory. Any thread may log at any time, also while the
// process exits. While its lock is held the logger calls nothing that logs.
class LogManager
{
public:
    // What the early lines may cost together, and what each costs beside its texts.
    static constexpr uint64_t EARLY_LOG_BUFFER_BYTES = 1'000'000;
    static constexpr uint64_t BUFFERED_LINE_OVERHEAD = 208;
    // A debug log beyond the threshold is cut to its tail.
    static constexpr uint64_t SHRINK_THRESHOLD_BYTES = 11'000'000;
    static constexpr uint64_t SHRINK_KEEP_BYTES = 10'000'000;

    constexpr LogManager() = default;
    LogManager(const LogManager&) = delete;
    LogManager& operator=(const LogManager&) = delete;

    // Debug and trace lines are written for active categories, from the category's level or the global one
    // on. Info and everything above is always written.
    bool ShouldLog(LogCategory category, LogLevel level) const
    {
        if (level >= LogLevel::Info) return true;
        return IsCategoryActive(category) && level >= Threshold(category);
    }
    bool IsCategoryActive(LogCategory categories) const
    {
        return (static_cast<uint64_t>(ActiveCategoryMask()) & static_cast<uint64_t>(categories)) != 0;
    }
    LogCategory ActiveCategoryMask() const
    {
        return static_cast<LogCategory>(m_active_categories.load(std::memory_order_relaxed));
    }
    void ActivateCategory(LogCategory categories);
    void DeactivateCategory(LogCategory categories);
    // By name, and the levels as well: false, with nothing changed, for a name that is unknown or not
    // allowed.
    bool ActivateCategory(std::string_view name);
    bool DeactivateCategory(std::string_view name);
    bool SetGlobalLevel(std::string_view level_name);
    bool SetCategoryLevel(std::string_view category_name, std::string_view level_name);
    // In the order of the names.
    std::vector<LogCategoryState> CategoryStates() const;
    // The levels that can be set: "info, debug, trace".
    std::string LevelNamesText() const;

    // False when a line would go nowhere.
    bool IsEnabled() const { return m_buffering || m_to_console || m_to_file; }
    void Emit(std::string_view message, const LogSite& site);

    // Opens the debug log and writes the early lines. False when it cannot be opened; they are still kept
    // then.
    bool StartLogging();
    // Before StartLogging(): cuts an oversized debug log to its tail.
    void ShrinkDebugFile();
    bool ShouldShrinkByDefault() const { return ActiveCategoryMask() == LogCategory::NONE; }
    // Instead of StartLogging(): from now on every line is dropped.
    void DisableAllOutput();
    // Closes the debug log; lines are kept in memory again.
    void ResetToBuffering();

    // Set before StartLogging().
    std::atomic<bool> m_to_console{false};
    std::atomic<bool> m_to_file{false};
    std::optional<std::string> m_file_path;
    bool m_show_timestamps{true};
    bool m_show_microseconds{false};
    bool m_show_thread_names{false};
    bool m_show_source_locations{false};
    bool m_always_show_category_level{false};

private:
    // Of m_category_levels.
    static size_t LevelSlot(LogCategory category)
    {
        const auto bits = static_cast<uint64_t>(category);
        return std::has_single_bit(bits) ? std::countr_zero(bits) : 64;
    }
    LogLevel Threshold(LogCategory category) const
    {
        const int own = m_category_levels[LevelSlot(category)].load(std::memory_order_relaxed);
        return own == 0 ? m_global_level.load(std::memory_order_relaxed) : static_cast<LogLevel>(own - 1);
    }

    void EmitLocked(std::string_view text, const LogSite& site) REQUIRES(m_mutex);
    void Buffer(BufferedLogLine line) REQUIRES(m_mutex);
    void Write(std::string_view line) REQUIRES(m_mutex);
    std::string DecorateLine(std::string_view text, const LogSite& site, std::string_view thread_name,
                             std::chrono::system_clock::time_point time, std::chrono::seconds mock_time)
        REQUIRES(m_mutex);
    void AppendTimestamp(std::string& line, std::chrono::system_clock::time_point time,
                         std::chrono::seconds mock_time) REQUIRES(m_mutex);
    void AppendCategoryLevel(std::string& line, LogCategory category, LogLevel level) const;

    std::atomic<uint64_t> m_active_categories{0};
    std::atomic<LogLevel> m_global_level{LogLevel::Debug};
    // The level plus one, or zero, for each bit and for lines of ALL.
    std::array<std::atomic<int8_t>, 65> m_category_levels{};

    // Also for every write.
    Mutex m_mutex;
    std::atomic<bool> m_buffering{true};
    std::FILE* m_fileout GUARDED_BY(m_mutex){nullptr};
    // Made with the first line.
    std::unique_ptr<std::deque<BufferedLogLine>> m_early_lines GUARDED_BY(m_mutex);
    uint64_t m_early_used_bytes GUARDED_BY(m_mutex){0};
    uint64_t m_early_dropped_lines GUARDED_BY(m_mutex){0};
    // The one that the last line showed.
    struct ShownSecond {
        int64_t count;
        std::string text;
    };
    std::optional<ShownSecond> m_shown_second GUARDED_BY(m_mutex);
};

// Holds the logger without ever destroying it, and ready before any code runs.
union GlobalLogStorage {
    LogManager logger;
    constexpr GlobalLogStorage() : logger{} {}
    ~GlobalLogStorage() {}
};
extern constinit GlobalLogStorage g_log_storage;

// The one logger of the process.
inline LogManager& GlobalLog() { return g_log_storage.logger; }

// For sites that prepare costly texts before they log.
inline bool ShouldLogCategory(LogCategory category, LogLevel level)
{
    return GlobalLog().ShouldLog(category, level);
}

// The message with control characters other than the newline written as \xNN.
std::string EscapeLogText(std::string_view text);

// Formats and writes one line; a format that does not fit its arguments is reported as the line's text.
void LogErasedArgs(const LogSite& site, const char* format, const tinyformat::ErasedArg* args, int count);

// Log sites use the macros below.
template <typename... Args>
void LogFormatted(const LogSite& site, tinyformat::FormatLiteral<sizeof...(Args)> format, const Args&... args)
{
    if constexpr (sizeof...(Args) == 0) {
        LogErasedArgs(site, format.text, nullptr, 0);
    } else {
        const tinyformat::ErasedArg erased[]{tinyformat::ErasedArg::Of(args)...};
        LogErasedArgs(site, format.text, erased, sizeof...(Args));
    }
}

#define LOG_LINE(category, level, ...)                                                                       \
    LogFormatted(LogSite{__func__, SourcePath(), __LINE__, category, level}, __VA_ARGS__)

// Always written: LOG_INFO("Opened %s\n", name).
#define LOG_INFO(...) LOG_LINE(LogCategory::ALL, LogLevel::Info, __VA_ARGS__)
#define LOG_WARNING(...) LOG_LINE(LogCategory::ALL, LogLevel::Warning, __VA_ARGS__)
#define LOG_ERROR(...) LOG_LINE(LogCategory::ALL, LogLevel::Error, __VA_ARGS__)

// Written when wanted: LOG_DEBUG(LogCategory::NET, "Peer %d left\n", id). Otherwise the arguments are not
// evaluated.
#define LOG_AT_LEVEL(category, level, ...)                                                                   \
    do {                                                                                                     \
        if (GlobalLog().ShouldLog((category), (level))) {                                                    \
            LOG_LINE((category), (level), __VA_ARGS__);                                                      \
        }                                                                                                    \
    } while (false)
#define LOG_DEBUG(category, ...) LOG_AT_LEVEL(category, LogLevel::Debug, __VA_ARGS__)
#define LOG_TRACE(category, ...) LOG_AT_LEVEL(category, LogLevel::Trace, __VA_ARGS__)
