#include "common/args.h"

#include "logging/logger.h"
#include "util/format.h"
#include "util/number_parsing.h"
#include "util/text.h"

using tinyformat::formatString;

namespace {

// "/name" and "--name" mean "-name"; the result has no dash. Not for the words of a command.
std::string_view WithoutPrefix(std::string_view key)
{
    if (key.starts_with("--")) key.remove_prefix(1);
    return key.substr(1);
}

} // namespace

OptionKey SplitOptionKey(std::string_view key)
{
    OptionKey result;
    if (const size_t dot = key.find('.'); dot != key.npos) {
        result.section = key.substr(0, dot);
        key.remove_prefix(dot + 1);
    }
    if (key.starts_with("no")) {
        result.negated = true;
        key.remove_prefix(2);
    }
    result.base_name = key;
    return result;
}

std::optional<UniValue> InterpretValue(const OptionKey& key, const std::string* value, uint32_t flags,
                                       std::string& error)
{
    if (key.negated) {
        if (flags & ArgsManager::NO_NEGATION) {
            error = formatString("Negating of -%s is meaningless and therefore forbidden", key.base_name);
            return std::nullopt;
        }
        const bool double_negative = value && !value->empty() && ParseLenientInteger<int32_t>(*value) == 0;
        if (double_negative) {
            LOG_INFO("Warning: parsed potentially confusing double-negative -%s=%s\n", key.base_name,
                     flags & ArgsManager::CONCEALED ? "****" : *value);
        }
        return double_negative;
    }
    if (!value && (flags & ArgsManager::VALUE_REQUIRED)) {
        error = formatString("Can not set -%s with no value. Please specify value with -%s=value.",
                             key.base_name, key.base_name);
        return std::nullopt;
    }
    return value ? *value : std::string{};
}

bool ArgsManager::ParseCommandLine(int argc, const char* const argv[], std::string& error)
{
    const UniqueLock lock{m_mutex};
    m_layers.command_line.clear();
    for (int i = 1; i < argc; ++i) {
        const std::string argument{argv[i]};
        if (argument == "-") break;
        const size_t equals = argument.find('=');
        const bool has_value = equals != argument.npos;
        const std::string value = has_value ? argument.substr(equals + 1) : "";
        std::string key = LowercaseAscii(argument.substr(0, equals));
        if (key.starts_with('/')) key.front() = '-';

        if (!key.starts_with('-')) {
            if (!m_any_command_allowed && m_command_words.empty()) {
                const std::optional<uint32_t> flags = OptionFlags(key);
                if (!flags || !(*flags & COMMAND)) {
                    error = formatString("Invalid command '%s'", argument);
                    return false;
                }
            }
            m_command_words.push_back(key);
            m_command_words.insert(m_command_words.end(), argv + i + 1, argv + argc);
            break;
        }

        const OptionKey option = SplitOptionKey(WithoutPrefix(key));
        const std::optional<uint32_t> flags = OptionFlags("-" + option.base_name);
        if (!flags || !option.section.empty()) {
            error = formatString("Invalid parameter %s", argument);
            return false;
        }
        std::optional<UniValue> setting = InterpretValue(option, has_value ? &value : nullptr, *flags, error);
        if (!setting) return false;
        m_layers.command_line[option.base_name].push_back(std::move(*setting));
    }

    if (const auto* includes = common::FindNamedEntry(m_layers.command_line, "includeconf")) {
        const common::SettingsSpan span{*includes};
        if (!span.empty()) {
            error = "-includeconf cannot be used from commandline; -includeconf=" + span.begin()->Write();
            return false;
        }
    }
    return true;
}
