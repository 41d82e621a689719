#pragma once

#include "json/univalue.h"

#include <cstddef>
#include <functional>
#include <map>
#include <string>
#include <string_view>
#include <vector>

namespace common {

using SettingsMap = std::map<std::string, UniValue, std::less<>>;
using SettingsListMap = std::map<std::string, std::vector<UniValue>, std::less<>>;

// Every option value that the program holds, by its source. Names carry no leading dash.
//
// The boolean false is a negation: it cancels the values before it.
struct SettingsLayers {
    SettingsMap forced;
    SettingsListMap command_line;
    SettingsMap rw_settings;
    // By section; the default section has the empty name.
    std::map<std::string, SettingsListMap, std::less<>> config_file;
};

// In the order of precedence.
enum class SettingSource {
    FORCED,
    COMMAND_LINE,
    RW_SETTINGS,
    CONFIG_NETWORK_SECTION,
    CONFIG_DEFAULT_SECTION
};

// A view of the values that one layer has for one name. Iterating gives only those after the last negation.
class SettingsSpan
{
public:
    explicit SettingsSpan(const UniValue& value) : m_data{&value}, m_size{1} {}
    explicit SettingsSpan(const std::vector<UniValue>& values) : m_data{values.data()}, m_size{values.size()}
    {
    }

    const UniValue* begin() const { return m_data + cancelled_count(); }
    const UniValue* end() const { return m_data + m_size; }
    bool empty() const { return m_size == 0 || last_negated(); }
    bool last_negated() const;
    // How many values stand up to and including the last negation.
    size_t cancelled_count() const;

private:
    const UniValue* m_data;
    size_t m_size;
};

// Calls `visitor` for each layer that knows `name`, in the order of SettingSource.
void VisitSettingLayers(const SettingsLayers& layers, std::string_view section, std::string_view name,
                        const std::function<void(const SettingsSpan&, SettingSource)>& visitor);

// The one value that an option has; null when no layer decides.
//
// ignore_default_section: the default section counts only where it negates.
// ignore_non_persistent: what a restart without command line would see.
// chain_type_reading: the last value wins everywhere, and negations hide nothing.
UniValue ResolveSetting(const SettingsLayers& layers, std::string_view section, std::string_view name,
                        bool ignore_default_section, bool ignore_non_persistent, bool chain_type_reading);

// All values that an option has, arrays from the settings file spread out.
std::vector<UniValue> ResolveSettingsList(const SettingsLayers& layers, std::string_view section,
                                          std::string_view name, bool ignore_default_section);

// Whether only the default section of the configuration file gives the option a value.
bool OnlyInDefaultSection(const SettingsLayers& layers, std::string_view section, std::string_view name);

// The entry under `key`, or a null pointer.
template <typename Map, typename Key>
auto FindNamedEntry(Map& map, const Key& key) -> decltype(&map.begin()->second)
{
    const auto entry = map.find(key);
    return entry == map.end() ? nullptr : &entry->second;
}

} // namespace common
