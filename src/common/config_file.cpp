#include "common/config_file.h"

#include "logging/logger.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/paths.h"

#include <algorithm>
#include <fstream>
#include <iostream>

namespace fs = std::filesystem;
using tinyformat::formatString;

namespace {

std::string_view TrimBlanks(std::string_view text)
{
    constexpr std::string_view BLANKS{" \t\r\n"};
    const size_t first = text.find_first_not_of(BLANKS);
    if (first == text.npos) return {};
    return text.substr(first, text.find_last_not_of(BLANKS) - first + 1);
}

// The line for an error message, which ends up in journals: without what follows the name of a secret.
std::string_view ShownLine(std::string_view line)
{
    for (const std::string_view name : {"password", "rpcauth", "rpcuser"}) {
        if (const size_t found = line.find(name); found != line.npos)
            return line.substr(0, found + name.size());
    }
    return line;
}

std::string LineWithoutValueError(int32_t line_number, std::string_view line)
{
    std::string error = formatString("parse error on line %i: %s", line_number, line);
    if (line.starts_with("no")) {
        error += formatString(", if you intended to specify a negated option, use %s=1 instead", line);
    }
    return error;
}

} // namespace

fs::path ResolveConfigPath(const ArgsManager& args, const fs::path& path, bool per_network)
{
    if (path.empty() || path.is_absolute()) return path;
    return AbsolutePathJoin(args.DataDirectory(per_network), path);
}

bool ConfigLineParser(std::istream& stream, const std::string& file_name, std::string& error,
                      std::vector<std::pair<std::string, std::string>>& options,
                      std::vector<ConfigSectionRecord>& sections)
{
    // Some editors put it in front of a text in UTF-8.
    constexpr std::string_view BYTE_ORDER_MARK{"\xef\xbb\xbf"};
    std::string prefix;
    std::string whole_line;
    for (int32_t line_number = 1; std::getline(stream, whole_line); ++line_number) {
        if (line_number == 1 && whole_line.starts_with(BYTE_ORDER_MARK)) {
            whole_line.erase(0, BYTE_ORDER_MARK.size());
        }
        const size_t comment = whole_line.find('#');
        const std::string_view line = TrimBlanks(std::string_view{whole_line}.substr(0, comment));
        if (line.empty()) continue;

        if (line.starts_with('[') && line.ends_with(']')) {
            const std::string section{line.substr(1, line.size() - 2)};
            sections.push_back({section, file_name, line_number});
            prefix = section + '.';
            continue;
        }
        if (line.starts_with('-')) {
            error = formatString("parse error on line %i: %s, options in configuration file must be "
                                 "specified without leading -",
                                 line_number, ShownLine(line));
            return false;
        }
        const size_t equals = line.find('=');
        if (equals == line.npos) {
            error = LineWithoutValueError(line_number, ShownLine(line));
            return false;
        }

        std::string name = prefix;
        name += TrimBlanks(line.substr(0, equals));
        if (comment != whole_line.npos && name.find("rpcpassword") != name.npos) {
            error = formatString(
                "parse error on line %i, using # in rpcpassword can be ambiguous and should be avoided",
                line_number);
            return false;
        }
        // A key that names a section of its own.
        if (const size_t dot = name.rfind('.'); dot != name.npos && dot >= prefix.size()) {
            sections.push_back({name.substr(0, dot), file_name, line_number});
        }
        options.emplace_back(std::move(name), TrimBlanks(line.substr(equals + 1)));
    }
    return true;
}

bool IsConfSupported(const OptionKey& key, std::string& error)
{
    if (key.base_name == "conf") {
        error = "conf cannot be set in the configuration file; use includeconf= if you want to include "
                "additional config files";
        return false;
    }
    if (key.base_name == "reindex") {
        LOG_INFO("Warning: reindex=1 is set in the configuration file, which will significantly slow down "
                 "startup. Consider removing or commenting out this option for better performance, unless "
                 "there is currently a condition which makes rebuilding the indexes necessary\n");
    }
    return true;
}

bool ArgsManager::ReadConfigStream(std::istream& stream, const std::string& file_name, std::string& error,
                                   bool ignore_invalid_keys)
{
    const UniqueLock lock{m_mutex};
    std::vector<std::pair<std::string, std::string>> options;
    if (!ConfigLineParser(stream, file_name, error, options, m_seen_sections)) return false;
    if (stream.bad()) {
        error = formatString("config file \"%s\" could not be read to its end.", file_name);
        return false;
    }
    for (const auto& [name, text] : options) {
        const OptionKey key = SplitOptionKey(name);
        if (!IsConfSupported(key, error)) return false;
        const std::optional<uint32_t> flags = OptionFlags("-" + key.base_name);
        if (flags) {
            std::optional<UniValue> value = InterpretValue(key, &text, *flags, error);
            if (!value) return false;
            m_layers.config_file[key.section][key.base_name].push_back(std::move(*value));
        } else if (ignore_invalid_keys) {
            LOG_INFO("Ignoring unknown configuration value %s\n", name);
        } else {
            error = formatString("Invalid configuration value %s", name);
            return false;
        }
    }
    return true;
}

bool ArgsManager::ReadConfigFiles(std::string& error, bool ignore_invalid_keys)
{
    {
        const UniqueLock lock{m_mutex};
        m_layers.config_file.clear();
        m_seen_sections.clear();
        m_config_path =
            ResolveConfigPath(*this, OptionPath("-conf", DEFAULT_CONFIG_FILE_NAME), /*per_network=*/false);
    }

    if (const fs::path path = GetConfigFilePath(); !path.empty()) {
        if (fs::is_directory(path)) {
            error = formatString("Config file \"%s\" is a directory.", PathToUtf8String(path));
            return false;
        }
        std::ifstream stream{path};
        if (stream.good()) {
            if (!ReadConfigStream(stream, PathToUtf8String(path), error, ignore_invalid_keys)) return false;
            if (!ReadConfigIncludes(error, ignore_invalid_keys)) return false;
        } else if (IsOptionSet("-conf")) {
            error = formatString("specified config file \"%s\" could not be opened.", PathToUtf8String(path));
            return false;
        } else if (fs::exists(path)) {
            LOG_WARNING("Config file %s cannot be read and is skipped\n", PathToUtf8String(path));
        }
    }

    ResetCachedPaths();
    if (!DataDirOptionIsValid(*this)) {
        error = formatString("specified data directory \"%s\" does not exist.", OptionString("-datadir", ""));
        return false;
    }
    return true;
}

bool ArgsManager::ReadConfigIncludes(std::string& error, bool ignore_invalid_keys)
{
    {
        const UniqueLock lock{m_mutex};
        if (const auto* includes = common::FindNamedEntry(m_layers.command_line, "includeconf")) {
            FATAL_CHECK(common::SettingsSpan(*includes).last_negated());
            return true;
        }
    }

    const std::string chain = SelectedChainName();
    std::vector<std::string> names;
    const size_t chain_count = CollectIncludes(chain, 0, names);
    const size_t default_count = CollectIncludes("", 0, names);
    for (const std::string& name : names) {
        const fs::path path = ResolveConfigPath(*this, PathFromUtf8String(name), /*per_network=*/false);
        if (fs::is_directory(path)) {
            error = formatString("Included config file \"%s\" is a directory.", PathToUtf8String(path));
            return false;
        }
        std::ifstream stream{path};
        if (!stream.good()) {
            error = "Failed to include configuration file " + name;
            return false;
        }
        if (!ReadConfigStream(stream, name, error, ignore_invalid_keys)) return false;
        LOG_INFO("Included configuration file %s\n", name);
    }

    // Included files cannot include others.
    std::vector<std::string> ignored;
    CollectIncludes(chain, chain_count, ignored);
    CollectIncludes("", default_count, ignored);
    if (const std::string final_chain = SelectedChainName(); final_chain != chain) {
        CollectIncludes(final_chain, 0, ignored);
    }
    for (const std::string& name : ignored) {
        std::cerr << formatString(
            "warning: -includeconf cannot be used from included files; ignoring -includeconf=%s\n", name);
    }
    return true;
}

size_t ArgsManager::CollectIncludes(const std::string& section, size_t skip,
                                    std::vector<std::string>& names) const
{
    const UniqueLock lock{m_mutex};
    const auto* options = common::FindNamedEntry(m_layers.config_file, section);
    const auto* includes = options ? common::FindNamedEntry(*options, "includeconf") : nullptr;
    if (!includes) return 0;
    for (size_t i = std::max(skip, common::SettingsSpan{*includes}.cancelled_count()); i < includes->size();
         ++i) {
        names.push_back((*includes)[i].get_str());
    }
    return includes->size();
}
