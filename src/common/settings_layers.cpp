/*
 * Finds the value or values of an option among the layers of settings. VisitSettingLayers offers
 * the layers that hold the name, by precedence, and the resolving functions pass it visitors that
 * keep their state in captured locals. A visitor cannot stop the walk, so ResolveSetting ignores
 * what comes after its decision, while ResolveSettingsList filters the later layers.
 */
#include "common/settings_layers.h"

#include <algorithm>
#include <iterator>

namespace common {

namespace {

bool IsNegation(const UniValue& value) { return value.IsBool() && !value.get_bool(); }

bool IsConfigSection(SettingSource source)
{
    return source == SettingSource::CONFIG_NETWORK_SECTION || source == SettingSource::CONFIG_DEFAULT_SECTION;
}

void AppendSpread(std::vector<UniValue>& list, const UniValue& value)
{
    if (value.IsArray()) {
        list.insert(list.end(), value.get_array().begin(), value.get_array().end());
    } else {
        list.push_back(value);
    }
}

} // namespace

bool SettingsSpan::last_negated() const { return m_size > 0 && IsNegation(m_data[m_size - 1]); }

size_t SettingsSpan::cancelled_count() const
{
    // Searches backwards for the last negation. base() of the reverse iterator points just past
    // it, so the difference is the number of values to skip: 2 for the values a, false, b, and 0
    // when nothing is negated.
    const auto from_last = std::make_reverse_iterator(end());
    const auto to_first = std::make_reverse_iterator(m_data);
    return std::find_if(from_last, to_first, IsNegation).base() - m_data;
}

void VisitSettingLayers(const SettingsLayers& layers, std::string_view section, std::string_view name,
                        const std::function<void(const SettingsSpan&, SettingSource)>& visitor)
{
    const auto visit = [&](const auto& layer, SettingSource source) {
        if (const auto* values = FindNamedEntry(layer, name)) visitor(SettingsSpan{*values}, source);
    };
    visit(layers.forced, SettingSource::FORCED);
    visit(layers.command_line, SettingSource::COMMAND_LINE);
    visit(layers.rw_settings, SettingSource::RW_SETTINGS);
    // The empty name is the default section, which is visited below; without this test its values
    // would be visited twice.
    if (!section.empty()) {
        if (const auto* values = FindNamedEntry(layers.config_file, section)) {
            visit(*values, SettingSource::CONFIG_NETWORK_SECTION);
        }
    }
    if (const auto* values = FindNamedEntry(layers.config_file, "")) {
        visit(*values, SettingSource::CONFIG_DEFAULT_SECTION);
    }
}

UniValue ResolveSetting(const SettingsLayers& layers, std::string_view section, std::string_view name,
                        bool ignore_default_section, bool ignore_non_persistent, bool chain_type_reading)
{
    UniValue result;
    bool decided = false;
    VisitSettingLayers(layers, section, name, [&](const SettingsSpan& span, SettingSource source) {
        if (decided) return;
        if (ignore_default_section && source == SettingSource::CONFIG_DEFAULT_SECTION && !span.last_negated())
            return;
        // Relies on FORCED and COMMAND_LINE being the first two enumerators.
        if (ignore_non_persistent && source <= SettingSource::COMMAND_LINE) return;
        if (chain_type_reading && span.last_negated()) return;

        if (!span.empty()) {
            // Within a section of the configuration file, the first value wins.
            const bool first_wins = IsConfigSection(source) && !chain_type_reading;
            result = first_wins ? *span.begin() : *(span.end() - 1);
            decided = true;
        } else if (span.last_negated()) {
            // A layer that ends in a negation decides too, so that layers of lower precedence
            // cannot bring the option back.
            result = false;
            decided = true;
        }
    });
    return result;
}

std::vector<UniValue> ResolveSettingsList(const SettingsLayers& layers, std::string_view section,
                                          std::string_view name, bool ignore_default_section)
{
    std::vector<UniValue> result;
    bool done = false;
    bool negated_and_empty = false;
    VisitSettingLayers(layers, section, name, [&](const SettingsSpan& span, SettingSource source) {
        if (ignore_default_section && source == SettingSource::CONFIG_DEFAULT_SECTION) return;
        // The configuration file still adds its values to those of a source that ended the list.
        if (!done || (IsConfigSection(source) && !negated_and_empty)) {
            for (const UniValue& value : span) AppendSpread(result, value);
        }
        // Set after this layer has added its values, so a negation shuts out later layers but not
        // the values that follow it in its own layer.
        done |= span.cancelled_count() > 0 || source == SettingSource::FORCED;
        // A negation with nothing gathered so far shuts out the configuration file as well. If the
        // command line gave a and the settings file says false, the result is not empty, and the
        // configuration file still adds its values to a.
        negated_and_empty |= span.last_negated() && result.empty();
    });
    return result;
}

bool OnlyInDefaultSection(const SettingsLayers& layers, std::string_view section, std::string_view name)
{
    bool has_default = false;
    bool has_other = false;
    VisitSettingLayers(layers, section, name, [&](const SettingsSpan& span, SettingSource source) {
        // A layer that ends in a negation counts as giving no value.
        if (span.empty()) return;
        (source == SettingSource::CONFIG_DEFAULT_SECTION ? has_default : has_other) = true;
    });
    return has_default && !has_other;
}

} // namespace common
