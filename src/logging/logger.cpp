/*
 * Turns a log site and its message into a decorated line and sends it to stdout and the debug log
 * file. A message is formatted first, errors pass an hourly limit for their place in the code,
 * control characters are escaped, and the rest runs under the logger's mutex. While buffering is
 * on, lines are queued with the time and thread name of the moment they were logged;
 * StartLogging() replays them through the same decoration and writing steps. Category and level
 * filters are atomics that callers read without the lock, and Emit() doesn't consult them.
 */
#include "logging/logger.h"

#include "util/checks.h"
#include "util/clock.h"
#include "util/hex.h"
#include "util/paths.h"
#include "util/thread_names.h"

#include <algorithm>
#include <filesystem>
#include <map>
#include <sstream>
#include <utility>

constinit GlobalLogStorage g_log_storage;

namespace {

// The cast matters: where char is signed, bytes from 128 up, as in UTF-8 text, would be negative
// and count as below 32. Tab and carriage return are control characters here.
bool IsControlCharacter(char c) { return (static_cast<unsigned char>(c) < 32 && c != '\n') || c == 127; }

// The levels that users may set.
std::optional<LogLevel> ParseThreshold(std::string_view name)
{
    // Info is the highest threshold because lines from Info up are written whatever the threshold:
    // "debug" passes, while "warning" (3 > 2) gives nullopt just like an unknown name.
    const std::optional<LogLevel> level = ParseLogLevel(name);
    return level && *level <= LogLevel::Info ? level : std::nullopt;
}

uint64_t EarlyLineCost(const BufferedLogLine& line)
{
    // Must give the same result when a line is queued and when it is dropped, or the byte count
    // drifts. Texts of 50, 4, 10 and 6 bytes cost 208 + 70 = 278.
    return LogManager::BUFFERED_LINE_OVERHEAD + line.text.size() + line.function_name.size() +
           line.source_file.size() + line.thread_name.size();
}

LogSite SiteOf(const BufferedLogLine& line)
{
    return {line.function_name, line.source_file, line.source_line, line.category, line.level};
}

// How often each place in the code has reported an error. Peers cause some, with blocks and headers without
// work, as often as they like: they must not fill the disk.
class RepeatedErrors
{
public:
    static constexpr int MAX_PER_HOUR = 1'000; // from one place

    // How many there are in this hour.
    int Count(const LogSite& site)
    {
        // The hour starts with the first error from a place, not on the clock, and the first error
        // after it has passed starts a new one. The key copies the file name, since the site holds
        // only a view.
        const auto now = std::chrono::steady_clock::now();
        const UniqueLock lock{m_mutex};
        Errors& errors = m_errors[{std::string{site.file}, site.line}];
        if (errors.count == 0 || now >= errors.start + std::chrono::hours{1}) errors = {now, 0};
        return ++errors.count;
    }

private:
    struct Errors {
        std::chrono::steady_clock::time_point start;
        int count{0};
    };

    Mutex m_mutex;
    std::map<std::pair<std::string, int32_t>, Errors> m_errors GUARDED_BY(m_mutex);
};

// Counts the error as a side effect, so call it once per error. Errors 1 to 1000 are written,
// number 1001 is replaced by the notice, and later ones vanish until the hour is over. The notice
// goes straight to Emit() and so isn't counted itself.
bool IsLeftOut(const LogSite& error)
{
    static RepeatedErrors& errors = *new RepeatedErrors; // errors are also reported while the process exits
    const int count = errors.Count(error);
    if (count == RepeatedErrors::MAX_PER_HOUR + 1) {
        GlobalLog().Emit("The last error comes again and again. It is left out until an hour is over.\n",
                         error);
    }
    return count > RepeatedErrors::MAX_PER_HOUR;
}

} // namespace

// A tab becomes \x09. Backslashes are left alone, so the result can't be turned back into the
// original without doubt.
std::string EscapeLogText(std::string_view text)
{
    std::string escaped;
    escaped.reserve(text.size());
    for (const char c : text) {
        if (IsControlCharacter(c)) {
            const auto byte = static_cast<unsigned char>(c);
            escaped.append("\\x").append(BytesToHex({&byte, 1}));
        } else {
            escaped += c;
        }
    }
    return escaped;
}

void LogErasedArgs(const LogSite& site, const char* format, const tinyformat::ErasedArg* args, int count)
{
    // Comes before the count, so that errors which would go nowhere don't use up the hourly limit.
    if (!GlobalLog().IsEnabled()) return;
    if (site.level == LogLevel::Error && IsLeftOut(site)) return;
    std::string message;
    try {
        std::ostringstream out;
        tinyformat::formatArgList(out, format, args, count);
        message = std::move(out).str();
    } catch (const tinyformat::format_error& error) {
        message = std::string{"Error \""} + error.what() + "\" while formatting log message: " + format;
    }
    GlobalLog().Emit(message, site);
}

void LogManager::ActivateCategory(LogCategory categories)
{
    // An atomic read-modify-write: two threads that change different categories at once don't lose
    // each other's bits.
    m_active_categories |= static_cast<uint64_t>(categories);
}

void LogManager::DeactivateCategory(LogCategory categories)
{
    m_active_categories &= ~static_cast<uint64_t>(categories);
}

bool LogManager::ActivateCategory(std::string_view name)
{
    LogCategory category;
    if (!ParseLogCategory(name, category)) return false;
    ActivateCategory(category);
    return true;
}

bool LogManager::DeactivateCategory(std::string_view name)
{
    LogCategory category;
    if (!ParseLogCategory(name, category)) return false;
    DeactivateCategory(category);
    return true;
}

bool LogManager::SetGlobalLevel(std::string_view level_name)
{
    const std::optional<LogLevel> level = ParseThreshold(level_name);
    if (!level) return false;
    m_global_level = *level;
    return true;
}

bool LogManager::SetCategoryLevel(std::string_view category_name, std::string_view level_name)
{
    LogCategory category;
    if (!ParseLogCategory(category_name, category)) return false;
    const std::optional<LogLevel> level = ParseThreshold(level_name);
    if (!level) return false;
    // Stored plus one because zero means that the category has no level of its own: "trace" is
    // kept as 1, "info" as 3. The name "all" has more than one bit and sets slot 64, which applies
    // to lines of ALL and leaves the single categories unchanged.
    m_category_levels[LevelSlot(category)] = static_cast<int8_t>(*level) + 1;
    return true;
}

std::vector<LogCategoryState> LogManager::CategoryStates() const
{
    std::vector<LogCategoryState> states;
    states.reserve(CATEGORY_NAME_TABLE.size());
    for (const auto& [name, category] : CATEGORY_NAME_TABLE) {
        states.push_back({std::string{name}, IsCategoryActive(category)});
    }
    return states;
}

// Must be kept in step with what ParseThreshold() accepts.
std::string LogManager::LevelNamesText() const { return "info, debug, trace"; }

void LogManager::Emit(std::string_view message, const LogSite& site)
{
    // Escaping is done before the lock is taken, and the copy is made only if needed. `escaped`
    // has to outlive the view that then points into it.
    std::string escaped;
    if (std::ranges::any_of(message, IsControlCharacter)) {
        escaped = EscapeLogText(message);
        message = escaped;
    }
    const UniqueLock lock{m_mutex};
    EmitLocked(message, site);
}

void LogManager::EmitLocked(std::string_view text, const LogSite& site)
{
    // Read under the lock, so that lines are stamped in the order in which they are written.
    const auto now = std::chrono::system_clock::now();
    const std::chrono::seconds mock_time = CurrentMockTime();
    if (m_buffering) {
        // The views are copied because the line outlives the call. The thread name is taken even
        // if names are switched off: the setting may change before the replay, which may run on
        // another thread.
        Buffer({now, mock_time, std::string{text}, std::string{site.function}, std::string{site.file},
                GetThreadLogName(), site.line, site.category, site.level});
        return;
    }
    const std::string thread_name = m_show_thread_names ? GetThreadLogName() : std::string{};
    Write(DecorateLine(text, site, thread_name, now, mock_time));
    if (m_to_console) std::fflush(stdout);
}

void LogManager::Buffer(BufferedLogLine line)
{
    if (!m_early_lines) m_early_lines = std::make_unique<std::deque<BufferedLogLine>>();
    // The cost has to be taken before the move empties the strings.
    m_early_used_bytes += EarlyLineCost(line);
    m_early_lines->push_back(std::move(line));
    // The oldest lines go first. A line that alone exceeds the limit is dropped too; the queue is
    // then empty and the count zero, which ends the loop.
    while (m_early_used_bytes > EARLY_LOG_BUFFER_BYTES) {
        m_early_used_bytes -= EarlyLineCost(m_early_lines->front());
        m_early_lines->pop_front();
        ++m_early_dropped_lines;
    }
}

void LogManager::Write(std::string_view line)
{
    if (m_to_console) std::fwrite(line.data(), 1, line.size(), stdout);
    if (m_to_file) {
        // A file must be open whenever m_to_file is set outside buffering, so the flag can't
        // simply be switched on after StartLogging().
        FATAL_CHECK(m_fileout != nullptr);
        std::fwrite(line.data(), 1, line.size(), m_fileout);
    }
}

std::string LogManager::DecorateLine(std::string_view text, const LogSite& site, std::string_view thread_name,
                                     std::chrono::system_clock::time_point time,
                                     std::chrono::seconds mock_time)
{
    std::string line;
    line.reserve(text.size() + 128);
    if (m_show_timestamps) AppendTimestamp(line, time, mock_time);
    if (m_show_thread_names) {
        line.append("[").append(thread_name.empty() ? "unknown" : thread_name).append("] ");
    }
    if (m_show_source_locations) {
        const std::string_view file = site.file.starts_with("./") ? site.file.substr(2) : site.file;
        line.append("[").append(file).append(":").append(std::to_string(site.line)).append("] [");
        line.append(site.function).append("] ");
    }
    AppendCategoryLevel(line, site.category, site.level);
    line.append(text);
    // Ensures that each record ends its line, without doubling a newline that the message brought
    // along.
    if (!text.ends_with('\n')) line += '\n';
    return line;
}

void LogManager::AppendTimestamp(std::string& line, std::chrono::system_clock::time_point time,
                                 std::chrono::seconds mock_time)
{
    using namespace std::chrono;
    // Rounds down, so the remainder is between 0 and 999,999 microseconds even for times before
    // the epoch.
    const auto second = floor<seconds>(time);
    const int64_t count = second.time_since_epoch().count();
    // Lines of the same second reuse the formatted text.
    if (!m_shown_second || m_shown_second->count != count) m_shown_second = {count, FormatUtcDateTime(count)};
    line += m_shown_second->text;
    if (m_show_microseconds && line.ends_with('Z')) {
        // Adding a million keeps the leading zeros: 4,021 microseconds give "1004021", and the
        // first digit then becomes the point, ".004021".
        std::string fraction = std::to_string(1'000'000 + duration_cast<microseconds>(time - second).count());
        fraction.front() = '.';
        line.pop_back();
        line.append(fraction).append("Z");
    }
    if (mock_time.count() > 0) {
        line.append(" (mocktime: ").append(FormatUtcDateTime(mock_time.count())).append(")");
    }
    line += ' ';
}

// By default NET gives "[net] " at Debug and "[net:trace] " at Trace, while ALL gives nothing at
// Info and "[warning] " at Warning. With m_always_show_category_level, ALL at Info gives
// "[all:info] ".
void LogManager::AppendCategoryLevel(std::string& line, LogCategory category, LogLevel level) const
{
    if (category == LogCategory::NONE) category = LogCategory::ALL;
    const bool show_category = m_always_show_category_level || category != LogCategory::ALL;
    if (!show_category && level == LogLevel::Info) return;

    line += '[';
    if (show_category) line += LogCategoryText(category);
    if (m_always_show_category_level || !show_category || level != LogLevel::Debug) {
        if (show_category) line += ':';
        line += LogLevelName(level);
    }
    line += "] ";
}

bool LogManager::StartLogging()
{
    const UniqueLock lock{m_mutex};
    FATAL_CHECK(m_buffering);
    FATAL_CHECK(m_fileout == nullptr);
    if (m_to_file) {
        FATAL_CHECK(m_file_path.has_value());
        m_fileout = OpenFileAtPath(*m_file_path, "a");
        // On failure buffering is still on and the queue untouched, so a later call can try again.
        if (!m_fileout) return false;
        // Each line reaches the operating system at once, in one write.
        std::setbuf(m_fileout, nullptr);
        std::fputs("\n\n\n\n\n", m_fileout);
    }
    // Has to come before EmitLocked(), which would otherwise queue the notice instead of writing
    // it. The notice goes ahead of the kept lines because the dropped ones were older.
    m_buffering = false;
    if (m_early_dropped_lines > 0) {
        EmitLocked(tinyformat::formatString("Early logging buffer overflowed, %d log lines discarded.\n",
                                            m_early_dropped_lines),
                   {__func__, SourcePath(), __LINE__, LogCategory::ALL, LogLevel::Info});
    }
    if (const auto lines = std::exchange(m_early_lines, nullptr)) {
        for (const BufferedLogLine& line : *lines) {
            // Goes past EmitLocked() to keep the recorded times and thread name. Write() doesn't
            // flush the console, so one flush follows the loop.
            Write(DecorateLine(line.text, SiteOf(line), line.thread_name, line.time, line.mock_time));
        }
    }
    m_early_used_bytes = 0;
    if (m_to_console) std::fflush(stdout);
    return true;
}

void LogManager::ShrinkDebugFile()
{
    FATAL_CHECK(m_file_path.has_value());
    std::error_code error;
    const uint64_t size = std::filesystem::file_size(*m_file_path, error);
    // A missing file ends here through `error`. The gap between the two limits avoids a rewrite at
    // each start: 10.5 MB stays as it is, 12 MB is cut to the last 10 MB.
    if (error || size <= SHRINK_THRESHOLD_BYTES) return;
    std::FILE* file = OpenFileAtPath(*m_file_path, "r");
    if (!file) return;

    std::string tail(SHRINK_KEEP_BYTES, '\0');
    const bool found = std::fseek(file, -static_cast<long>(SHRINK_KEEP_BYTES), SEEK_END) == 0;
    if (!found) LOG_INFO("Failed to shrink debug log file: fseek(...) failed\n");
    const bool complete = found && std::fread(tail.data(), 1, tail.size(), file) == tail.size();
    std::fclose(file);
    // Opening with "w" empties the file, so that happens only once the whole tail is in memory.
    // The tail may begin in the middle of a line.
    if (!complete) return;

    file = OpenFileAtPath(*m_file_path, "w");
    if (!file) return;
    std::fwrite(tail.data(), 1, tail.size(), file);
    std::fclose(file);
}

void LogManager::DisableAllOutput()
{
    // Both flags are cleared first, so StartLogging() opens no file and the replay of the early
    // lines writes nothing.
    m_to_console = false;
    m_to_file = false;
    StartLogging();
}

void LogManager::ResetToBuffering()
{
    // Restores the state that StartLogging() demands: buffering on and no open file. Early lines
    // still queued are discarded, while output flags, categories and levels stay.
    const UniqueLock lock{m_mutex};
    m_buffering = true;
    if (m_fileout) std::fclose(std::exchange(m_fileout, nullptr));
    m_early_lines.reset();
    m_early_used_bytes = 0;
    m_early_dropped_lines = 0;
}
