/*
 * Registers a program's options, resolves their values from several layers and converts them to
 * text, numbers and flags. A typed read runs inside ReadSetting: EffectiveSetting resolves
 * m_layers for the active network, then a SettingAs function converts the result. The mutex is
 * recursive because methods call one another while holding it. Options are registered first; then
 * the chain is chosen and SetActiveNetwork called, before options flagged PER_NETWORK are read.
 * Registered names keep their dash, while names in the layers have none.
 */
#include "common/args.h"

#include "common/setting_type_error.h"
#include "logging/logger.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/number_parsing.h"

#include <algorithm>
#include <stdexcept>

ArgsManager g_process_args;

namespace {

std::string_view WithoutDash(std::string_view name)
{
    if (name.starts_with('-')) name.remove_prefix(1);
    return name;
}

// `read` has to do both the lookup and the conversion, since only exceptions thrown inside it are
// turned into an error that names the option.
auto ReadSetting(std::string_view name, const auto& read)
{
    try {
        return read();
    } catch (const std::runtime_error& error) {
        throw SettingTypeError{tinyformat::formatString(
            "The value of \"%s\" in the settings file cannot be used: %s", WithoutDash(name), error.what())};
    }
}

} // namespace

// Booleans become "1" or "0", so a negated option reads as "0" and not as unset. An array or
// object makes get_str throw.
std::optional<std::string> SettingAsString(const UniValue& value)
{
    if (value.IsNull()) return std::nullopt;
    if (value.IsBool()) return value.get_bool() ? "1" : "0";
    if (value.IsNumber()) return value.get_number_text();
    return value.get_str();
}

std::string SettingAsString(const UniValue& value, std::string default_value)
{
    return SettingAsString(value).value_or(std::move(default_value));
}

// Empty text counts as true, and so does "2"; "0" and "abc" are false. A JSON number makes get_str
// throw here, although SettingAsInt accepts it.
std::optional<bool> SettingAsBool(const UniValue& value)
{
    if (value.IsNull()) return std::nullopt;
    if (value.IsBool()) return value.get_bool();
    const std::string& text = value.get_str();
    return text.empty() || ParseLenientInteger<int32_t>(text) != 0;
}

// The default stands in for null alone: a stored false stays false even when the default is true.
bool SettingAsBool(const UniValue& value, bool default_value)
{
    return SettingAsBool(value).value_or(default_value);
}

std::optional<int64_t> SettingAsInt(const UniValue& value)
{
    if (value.IsNull()) return std::nullopt;
    if (value.IsBool()) return value.get_bool() ? 1 : 0;
    if (value.IsNumber()) return value.get_int<int64_t>();
    return ParseLenientInteger<int64_t>(value.get_str());
}

int64_t SettingAsInt(const UniValue& value, int64_t default_value)
{
    return SettingAsInt(value).value_or(default_value);
}

bool HasTestSwitch(const ArgsManager& args, std::string_view name)
{
    return std::ranges::count(args.OptionStrings("-test"), name) > 0;
}

void SaveErrors(const std::vector<std::string>& errors, std::vector<std::string>* out)
{
    for (const std::string& error : errors) {
        if (out) {
            out->push_back(error);
        } else {
            LOG_INFO("%s\n", error);
        }
    }
}

void ArgsManager::AddArg(std::string_view name, std::string description, uint32_t flags,
                         OptionCategory category)
{
    FATAL_CHECK((flags & ArgsManager::COMMAND) == 0);
    // Splits at the first "=": "-port=<port>" registers "-port" and keeps "=<port>" for the help.
    // Without one, find returns npos and min takes the whole name.
    const size_t name_length = std::min(name.find('='), name.size());
    const std::string option_name{name.substr(0, name_length)};
    OptionInfo info{std::string{name.substr(name_length)}, std::move(description), flags};

    const UniqueLock lock{m_mutex};
    // emplace leaves an existing entry as it is and reports false, so registering a name twice in
    // one category fails the check below.
    const bool inserted = m_registry[category].emplace(option_name, std::move(info)).second;
    FATAL_CHECK(inserted);
    if (flags & PER_NETWORK) m_per_network_options.insert(option_name);
}

void ArgsManager::AddCommand(std::string_view verb, std::string description)
{
    FATAL_CHECK(!verb.empty() && !verb.starts_with('-') && verb.find('=') == std::string_view::npos);

    const UniqueLock lock{m_mutex};
    // From the first registered command on, SelectedCommand splits off a verb; until then it hands
    // over the words whole.
    m_any_command_allowed = false;
    const bool inserted = m_registry[OptionCategory::Commands]
                              .emplace(verb, OptionInfo{"", std::move(description), COMMAND})
                              .second;
    FATAL_CHECK(inserted);
}

void ArgsManager::RegisterHiddenOptions(const std::vector<std::string>& names)
{
    for (const std::string& name : names) AddArg(name, "", ANY_VALUE, OptionCategory::Hidden);
}

void ArgsManager::RegisterHelpOptions()
{
    AddArg("-help", "Print this help message and exit (also -h or -?)", ANY_VALUE, OptionCategory::General);
    RegisterHiddenOptions({"-h", "-?"});
}

std::optional<uint32_t> ArgsManager::OptionFlags(std::string_view name) const
{
    const UniqueLock lock{m_mutex};
    for (const auto& [category, options] : m_registry) {
        if (const OptionInfo* info = common::FindNamedEntry(options, name)) return info->flags;
    }
    return std::nullopt;
}

// Needs the name with its dash, as m_per_network_options holds it. Before SetActiveNetwork the
// active name is empty and differs from main, so options flagged PER_NETWORK skip the default
// section then too.
bool ArgsManager::DefaultSectionApplies(std::string_view name) const
{
    const UniqueLock lock{m_mutex};
    return m_active_network == ChainTypeName(ChainType::MAIN) || !m_per_network_options.contains(name);
}

UniValue ArgsManager::EffectiveSetting(std::string_view name) const
{
    // DefaultSectionApplies locks again; holding the lock across both calls keeps the network from
    // changing between the check and the lookup.
    const UniqueLock lock{m_mutex};
    return common::ResolveSetting(m_layers, m_active_network, WithoutDash(name),
                                  /*ignore_default_section=*/!DefaultSectionApplies(name),
                                  /*ignore_non_persistent=*/false, /*chain_type_reading=*/false);
}

std::vector<UniValue> ArgsManager::EffectiveSettingsList(std::string_view name) const
{
    const UniqueLock lock{m_mutex};
    return common::ResolveSettingsList(m_layers, m_active_network, WithoutDash(name),
                                       /*ignore_default_section=*/!DefaultSectionApplies(name));
}

UniValue ArgsManager::PersistentSetting(std::string_view name) const
{
    const UniqueLock lock{m_mutex};
    // The layers want the bare name, but the per-network set holds names with a dash, so it is put
    // back for that check.
    return common::ResolveSetting(m_layers, m_active_network, name,
                                  /*ignore_default_section=*/!DefaultSectionApplies("-" + std::string{name}),
                                  /*ignore_non_persistent=*/true, /*chain_type_reading=*/false);
}

std::optional<std::string> ArgsManager::OptionString(std::string_view name) const
{
    return ReadSetting(name, [&] { return SettingAsString(EffectiveSetting(name)); });
}

std::string ArgsManager::OptionString(std::string_view name, std::string default_value) const
{
    return OptionString(name).value_or(std::move(default_value));
}

std::optional<int64_t> ArgsManager::OptionInt(std::string_view name) const
{
    return ReadSetting(name, [&] { return SettingAsInt(EffectiveSetting(name)); });
}

int64_t ArgsManager::OptionInt(std::string_view name, int64_t default_value) const
{
    return OptionInt(name).value_or(default_value);
}

std::optional<bool> ArgsManager::OptionBool(std::string_view name) const
{
    return ReadSetting(name, [&] { return SettingAsBool(EffectiveSetting(name)); });
}

bool ArgsManager::OptionBool(std::string_view name, bool default_value) const
{
    return OptionBool(name).value_or(default_value);
}

// Booleans become "1" or "0" as in OptionString, but a JSON number in the list makes get_str
// throw, which surfaces as SettingTypeError.
std::vector<std::string> ArgsManager::OptionStrings(std::string_view name) const
{
    return ReadSetting(name, [&] {
        std::vector<std::string> texts;
        for (const UniValue& value : EffectiveSettingsList(name)) {
            texts.push_back(value.IsBool() ? (value.get_bool() ? "1" : "0") : value.get_str());
        }
        return texts;
    });
}

bool ArgsManager::IsOptionSet(std::string_view name) const { return !EffectiveSetting(name).IsNull(); }

// Compares with JSON false itself, so the text "0" switches a flag off without counting as
// negated.
bool ArgsManager::IsOptionNegated(std::string_view name) const
{
    return EffectiveSetting(name) == UniValue{false};
}

bool ArgsManager::IsHelpRequested() const
{
    return IsOptionSet("-?") || IsOptionSet("-h") || IsOptionSet("-help") || IsOptionSet("-help-debug");
}

void ArgsManager::ForceOption(std::string_view name, std::string value)
{
    const UniqueLock lock{m_mutex};
    m_layers.forced.insert_or_assign(std::string{WithoutDash(name)}, std::move(value));
}

// The lock spans the check and the write, so no other thread can set the option in between. A
// negated option counts as set and is left alone.
bool ArgsManager::SetOptionIfUnset(std::string_view name, std::string value)
{
    const UniqueLock lock{m_mutex};
    if (IsOptionSet(name)) return false;
    ForceOption(name, std::move(value));
    return true;
}

// Stores text, not a JSON boolean, so a flag set to false here does not make IsOptionNegated true.
bool ArgsManager::SetFlagIfUnset(std::string_view name, bool flag)
{
    return SetOptionIfUnset(name, flag ? "1" : "0");
}

// The section is empty because these switches choose the network and so cannot depend on a
// network's own section. The name comes without its dash, and unset reads as false.
bool ArgsManager::ChainSwitch(std::string_view name) const
{
    const UniqueLock lock{m_mutex};
    const UniValue value =
        common::ResolveSetting(m_layers, /*section=*/"", name, /*ignore_default_section=*/false,
                               /*ignore_non_persistent=*/false, /*chain_type_reading=*/true);
    return SettingAsBool(value, false);
}

std::variant<ChainType, std::string> ArgsManager::ChainChoice() const
{
    const bool regtest = ChainSwitch("regtest");
    const bool signet = ChainSwitch("signet");
    const bool testnet5 = ChainSwitch("testnet5");
    const std::optional<std::string> chain = OptionString("-chain");
    // Booleans add up as 0 or 1. Even "-chain=main" counts, so together with -regtest the sum is 2
    // and this throws; a switch that is off adds nothing.
    if (chain.has_value() + regtest + signet + testnet5 > 1) {
        throw std::runtime_error{
            "Invalid combination of -regtest, -signet, -testnet5 and -chain. Can use at most one."};
    }
    if (chain) {
        if (const std::optional<ChainType> type = ChainTypeFromName(*chain)) return *type;
        return *chain;
    }
    if (regtest) return ChainType::REGTEST;
    if (signet) return ChainType::SIGNET;
    if (testnet5) return ChainType::TESTNET5;
    return ChainType::MAIN;
}

std::string ArgsManager::SelectedChainName() const
{
    const auto choice = ChainChoice();
    if (const ChainType* type = std::get_if<ChainType>(&choice)) return ChainTypeName(*type);
    return std::get<std::string>(choice);
}

ChainType ArgsManager::SelectedChain() const
{
    const auto choice = ChainChoice();
    if (const ChainType* type = std::get_if<ChainType>(&choice)) return *type;
    throw std::runtime_error{tinyformat::formatString("Unknown chain %s.", std::get<std::string>(choice))};
}

// The name is stored unchecked. DefaultSectionApplies compares it with ChainTypeName's text, so it
// has to be spelled the way SelectedChainName returns it.
void ArgsManager::SetActiveNetwork(std::string name)
{
    const UniqueLock lock{m_mutex};
    m_active_network = std::move(name);
}

std::vector<ConfigSectionRecord> ArgsManager::UnknownConfigSections() const
{
    const UniqueLock lock{m_mutex};
    std::vector<ConfigSectionRecord> unknown;
    std::ranges::copy_if(m_seen_sections, std::back_inserter(unknown),
                         [](const auto& record) { return !ChainTypeFromName(record.section_name); });
    return unknown;
}

std::set<std::string> ArgsManager::NetworkOnlyOptionsInDefaultSection() const
{
    const UniqueLock lock{m_mutex};
    // On main the default section applies to these options too, and before a network is set there
    // is none to judge by.
    if (m_active_network.empty() || m_active_network == ChainTypeName(ChainType::MAIN)) return {};
    std::set<std::string> names;
    for (const std::string& name : m_per_network_options) {
        if (common::OnlyInDefaultSection(m_layers, m_active_network, WithoutDash(name))) names.insert(name);
    }
    return names;
}

// With registered commands, the words "create a b" give the verb "create" and the arguments "a"
// and "b". With none registered, the verb stays empty and the three words are the arguments.
std::optional<ChosenCommand> ArgsManager::SelectedCommand() const
{
    const UniqueLock lock{m_mutex};
    if (m_command_words.empty()) return std::nullopt;
    if (m_any_command_allowed) return ChosenCommand{"", m_command_words};
    return ChosenCommand{m_command_words.front(), {m_command_words.begin() + 1, m_command_words.end()}};
}

void ArgsManager::CheckSingleClientCommand() const
{
    const UniqueLock lock{m_mutex};
    const auto* commands = common::FindNamedEntry(m_registry, OptionCategory::ClientCommands);
    if (!commands) return;
    size_t count = 0;
    std::string names;
    for (const auto& [name, info] : *commands) {
        if (!IsOptionSet(name)) continue;
        // count++ yields the old count, so the first name gets no comma before it: two set
        // commands read "-a, -b".
        names.append(count++ ? ", " : "").append(name);
    }
    if (count > 1)
        throw std::runtime_error{tinyformat::formatString("Only one of %s may be specified.", names)};
}

std::filesystem::path ArgsManager::GetConfigFilePath() const
{
    const UniqueLock lock{m_mutex};
    // Asks whether a path was recorded, not whether it names a file, so the empty path of -noconf
    // passes.
    FATAL_CHECK(m_config_path);
    return *m_config_path;
}

void ArgsManager::RecordConfigFilePath(std::filesystem::path path)
{
    const UniqueLock lock{m_mutex};
    // The path can be recorded once; a second call fails here instead of replacing a path that
    // others may have read.
    FATAL_CHECK(!m_config_path);
    m_config_path = std::move(path);
}
