/*
 * Builds the help text from the registry of options and writes the configured options to the log.
 * HelpText walks the registry by category under the manager's lock and lays out titles and options
 * with the two Format functions. LogArgs goes through the configuration file, the settings file
 * and the command line in turn, and prints asterisks for the values of options flagged CONCEALED.
 */
#include "common/args.h"

#include "logging/logger.h"
#include "util/text.h"

#include <array>

namespace {

constexpr size_t OPTION_INDENT = 2;
constexpr size_t TEXT_INDENT = 7;
constexpr size_t TEXT_WIDTH = 72;

// In the order of OptionCategory, without Hidden.
constexpr std::array<std::string_view, 15> GROUP_TITLES{
    "Options:",
    "Connection options:",
    "Wallet options:",
    "Wallet debugging/testing options:",
    "ZeroMQ notification options:",
    "Debugging/Testing options:",
    "Chain selection options:",
    "Node relay options:",
    "Block creation options:",
    "RPC server options:",
    "UI Options:",
    "Commands:",
    "Register Commands:",
    "CLI Commands:",
    "IPC interprocess connection options:",
};

} // namespace

std::string FormatHelpGroup(std::string_view title) { return std::string{title} + "\n\n"; }

std::string FormatHelpOption(std::string_view option, std::string_view message)
{
    std::string text(OPTION_INDENT, ' ');
    text.append(option).append("\n").append(TEXT_INDENT, ' ');
    return text + WrapParagraph(message, TEXT_WIDTH, TEXT_INDENT) + "\n\n";
}

std::string ArgsManager::HelpText() const
{
    const bool show_debug = OptionBool("-help-debug", false);
    std::string text;
    const UniqueLock lock{m_mutex};
    for (const auto& [category, options] : m_registry) {
        // Ends the walk instead of skipping one entry, so it relies on Hidden sorting last.
        // GROUP_TITLES has no title for Hidden, and at() would throw on it.
        if (category == OptionCategory::Hidden) break;
        // Holds back only the title. Whether an option is listed depends on its own DEBUG_HELP
        // flag.
        if (category != OptionCategory::WalletDebug || show_debug) {
            text += FormatHelpGroup(GROUP_TITLES.at(static_cast<size_t>(category)));
        }
        for (const auto& [name, info] : options) {
            if ((info.flags & DEBUG_HELP) && !show_debug) continue;
            text += FormatHelpOption(name + info.param_text, info.description);
        }
    }
    return text;
}

void ArgsManager::LogArgs() const
{
    const UniqueLock lock{m_mutex};
    for (const auto& [section, values] : m_layers.config_file)
        logArgsPrefix("Config file arg:", section, values);
    for (const auto& [name, value] : m_layers.rw_settings) {
        // Stored names have no dash, but OptionFlags is asked with one. An entry without flags is
        // still logged here, whereas logArgsPrefix skips it.
        const bool concealed = OptionFlags("-" + name).value_or(0) & CONCEALED;
        LOG_INFO("Setting file arg: %s = %s\n", name, concealed ? "****" : value.Write());
    }
    logArgsPrefix("Command-line arg:", "", m_layers.command_line);
}

void ArgsManager::logArgsPrefix(const std::string& prefix, const std::string& section,
                                const common::SettingsListMap& values) const
{
    // A section named test gives "[test] " before the option's name; the default section and the
    // command line give nothing.
    const std::string section_text = section.empty() ? "" : "[" + section + "] ";
    for (const auto& [name, list] : values) {
        const std::optional<uint32_t> flags = OptionFlags("-" + name);
        if (!flags) continue;
        for (const UniValue& value : list) {
            const std::string value_text = *flags & CONCEALED ? "****" : value.Write();
            LOG_INFO("%s %s%s=%s\n", prefix, section_text, name, value_text);
        }
    }
}
