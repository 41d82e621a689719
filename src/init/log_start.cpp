#include "init/log_start.h"

#include "common/args.h"
#include "common/config_file.h"
#include "common/option_group.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "util/clock.h"
#include "util/paths.h"
#include "util/text.h"
#include "util/version.h"

#include <algorithm>
#include <iterator>

namespace fs = std::filesystem;
using tinyformat::formatBilingual;
using tinyformat::formatString;

namespace {

constexpr const char* DEFAULT_DEBUG_LOG_FILE = "debug.log";
constexpr bool DEFAULT_LOG_IPS = false;
constexpr bool DEFAULT_LOG_TIMESTAMPS = true;
constexpr bool DEFAULT_LOG_THREAD_NAMES = false;
constexpr bool DEFAULT_LOG_SOURCE_LOCATIONS = false;
constexpr bool DEFAULT_LOG_TIME_MICROS = false;
constexpr bool DEFAULT_LOG_LEVEL_ALWAYS = false;

bilingual_str UnsupportedCategory(const char* option, const std::string& value)
{
    return formatBilingual(Tr("Unsupported logging category %s=%s."), option, value);
}

// "<category>:<level>". A ":" before position 3 can end no category's name.
bool IsCategoryLevel(std::string_view value) { return value.find(':', 3) != value.npos; }

bool SetCategoryLevel(const std::string& value)
{
    const std::vector<std::string> parts = SplitText(value, ':');
    return parts.size() == 2 && GlobalLog().SetCategoryLevel(parts[0], parts[1]);
}

void LogConfigFile(const ArgsManager& args)
{
    const fs::path path = args.GetConfigFilePath();
    const std::string path_text = PathToUtf8String(path);
    if (args.IsOptionNegated("-conf")) {
        LOG_INFO("Config file: <disabled>");
    } else if (fs::is_directory(path)) {
        LOG_WARNING("Config file: %s (is directory, not file)", path_text);
    } else if (fs::exists(path)) {
        LOG_INFO("Config file: %s\n", path_text);
    } else if (args.IsOptionSet("-conf")) {
        InitWarning(formatBilingual(Tr("The specified config file %s does not exist"), path_text));
    } else {
        LOG_INFO("Config file: %s (not found, skipping)\n", path_text);
    }
}

} // namespace

void RegisterLoggingOptions(ArgsManager& args)
{
    const OptionGroup debugging{args, OptionCategory::Debugging};

    OptionGroup{args, OptionCategory::General}.Add(
        "-debuglogfile=<file>",
        formatString("Specify location of debug log file (default: %s). Relative paths will be prefixed by "
                     "a net-specific datadir location. Pass -nodebuglogfile to disable writing the log to a "
                     "file.",
                     DEFAULT_DEBUG_LOG_FILE));
    debugging.Add(
        "-debug=<category>",
        "Output debug and trace logging (default: -nodebug, supplying <category> is optional). If "
        "<category> is not supplied or if <category> is 1 or \"all\", output all debug logging. If "
        "<category> is 0 or \"none\", any other categories are ignored. Other valid values for <category> "
        "are: " +
            LogCategoriesText() +
            ". This option can be specified multiple times to output multiple categories.");
    debugging.Add(
        "-debugexclude=<category>",
        "Exclude debug and trace logging for a category. Can be used in conjunction with -debug=1 to output "
        "debug and trace logging for all categories except the specified category. This option can be "
        "specified multiple times to exclude multiple categories. This takes priority over \"-debug\"");
    debugging.Add(
        "-logips",
        formatString(
            "Include IP addresses in debug output (default: %u). Messages about connections that come "
            "in or fail show them in any case",
            DEFAULT_LOG_IPS));
    debugging.Add(
        "-loglevel=<level>|<category>:<level>",
        formatString("Set the global or per-category severity level for logging categories enabled with the "
                     "-debug configuration option or the logging RPC. Possible values are %s (default=%s). "
                     "The following levels are always logged: error, warning, info. If <category>:<level> "
                     "is supplied, the setting will override the global one and may be specified multiple "
                     "times to set multiple category-specific levels. <category> can be: %s.",
                     GlobalLog().LevelNamesText(), LogLevelName(LogLevel::Debug), LogCategoriesText()),
        ArgsManager::DEBUG_HELP | ArgsManager::VALUE_REQUIRED | ArgsManager::NO_NEGATION);
    debugging.Add("-logtimestamps",
                  formatString("Prepend debug output with timestamp (default: %u)", DEFAULT_LOG_TIMESTAMPS));
    debugging.Add("-logthreadnames",
                  formatString("Prepend debug output with name of the originating thread (default: %u)",
                               DEFAULT_LOG_THREAD_NAMES));
    debugging.Add(
        "-logsourcelocations",
        formatString("Prepend debug output with name of the originating source location (source file, line "
                     "number and function name) (default: %u)",
                     DEFAULT_LOG_SOURCE_LOCATIONS));
    debugging.Add(
        "-logtimemicros",
        formatString("Add microsecond precision to debug timestamps (default: %u)", DEFAULT_LOG_TIME_MICROS),
        ArgsManager::ANY_VALUE | ArgsManager::DEBUG_HELP);
    debugging.Add("-loglevelalways", formatString("Always prepend a category and level (default: %u)",
                                                  DEFAULT_LOG_LEVEL_ALWAYS));
    debugging.Add(
        "-printtoconsole",
        "Send trace/debug info to console (default: 1 when no -daemon. To disable logging to file, set "
        "-nodebuglogfile)");
    debugging.Add("-shrinkdebugfile", "Shrink debug.log file on client startup (default: 1 when no -debug)");
}

void ApplyLoggingOptions(const ArgsManager& args)
{
    LogManager& log = GlobalLog();
    log.m_to_file = !args.IsOptionNegated("-debuglogfile");
    const fs::path path = args.OptionPath("-debuglogfile", DEFAULT_DEBUG_LOG_FILE);
    log.m_file_path = ResolveConfigPath(args, path, /*per_network=*/true);
    log.m_to_console = args.OptionBool("-printtoconsole", !args.OptionBool("-daemon", false));
    log.m_show_timestamps = args.OptionBool("-logtimestamps", DEFAULT_LOG_TIMESTAMPS);
    log.m_show_microseconds = args.OptionBool("-logtimemicros", DEFAULT_LOG_TIME_MICROS);
    log.m_show_thread_names = args.OptionBool("-logthreadnames", DEFAULT_LOG_THREAD_NAMES);
    log.m_show_source_locations = args.OptionBool("-logsourcelocations", DEFAULT_LOG_SOURCE_LOCATIONS);
    log.m_always_show_category_level = args.OptionBool("-loglevelalways", DEFAULT_LOG_LEVEL_ALWAYS);
    g_log_ip_addresses = args.OptionBool("-logips", DEFAULT_LOG_IPS);
}

void LogPackageVersion() { LOG_INFO("Quorvane Core version %s\n", FullVersionString() + " (release build)"); }

util::Outcome<void> ApplyDebugCategoryOptions(const ArgsManager& args)
{
    const std::vector<std::string> categories = args.OptionStrings("-debug");
    // The last "0" or "none" cancels everything up to itself.
    const auto last_none = std::find_if(categories.rbegin(), categories.rend(), [](const std::string& value) {
        return value == "0" || value == "none";
    });
    for (auto category = last_none.base(); category != categories.end(); ++category) {
        if (!GlobalLog().ActivateCategory(*category)) return UnsupportedCategory("-debug", *category);
    }
    for (const std::string& category : args.OptionStrings("-debugexclude")) {
        if (!GlobalLog().DeactivateCategory(category)) return UnsupportedCategory("-debugexclude", category);
    }
    return {};
}

util::Outcome<void> ApplyLogLevelOptions(const ArgsManager& args)
{
    for (const std::string& value : args.OptionStrings("-loglevel")) {
        if (IsCategoryLevel(value)) {
            if (SetCategoryLevel(value)) continue;
            return formatBilingual(
                Tr("Unsupported category-specific logging level %1$s=%2$s. Expected "
                   "%1$s=<category>:<loglevel>. Valid categories: %3$s. Valid loglevels: %4$s."),
                "-loglevel", value, LogCategoriesText(), GlobalLog().LevelNamesText());
        }
        if (!GlobalLog().SetGlobalLevel(value)) {
            return formatBilingual(Tr("Unsupported global logging level %s=%s. Valid values: %s."),
                                   "-loglevel", value, GlobalLog().LevelNamesText());
        }
    }
    return {};
}

bool StartLogging(const ArgsManager& args)
{
    LogManager& log = GlobalLog();
    if (log.m_to_file && args.OptionBool("-shrinkdebugfile", log.ShouldShrinkByDefault()))
        log.ShrinkDebugFile();
    if (!log.StartLogging()) {
        return InitError(
            UntranslatedString(formatString("Could not open debug log file %s", *log.m_file_path)));
    }
    if (!log.m_show_timestamps) LOG_INFO("Startup time: %s\n", FormatUtcDateTime(GetMockableTimeSeconds()));
    LOG_INFO("Default data directory %s\n", PathToUtf8String(DefaultDataDirectory()));
    LOG_INFO("Using data directory %s\n", PathToUtf8String(args.DataDirectory(/*per_network=*/true)));
    LogConfigFile(args);
    args.LogArgs();
    return true;
}
