#pragma once

#include "common/chain_type.h"
#include "common/settings_layers.h"
#include "util/locks.h"
#include "json/univalue.h"

#include <cstdint>
#include <filesystem>
#include <istream>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <utility>
#include <variant>
#include <vector>

// The groups of the help text, in their order.
enum class OptionCategory {
    General = 0,
    Connection = 1,
    Wallet = 2,
    WalletDebug = 3,
    Notification = 4,
    Debugging = 5,
    ChainSelection = 6,
    NodeRelay = 7,
    BlockCreation = 8,
    RpcServer = 9,
    Ui = 10,
    Commands = 11,
    RegisterCommands = 12,
    ClientCommands = 13,
    Ipc = 14,
    // Accepted, never listed.
    Hidden = 15,
};

struct OptionInfo {
    // What the help shows after the name, from the "=" on.
    std::string param_text;
    std::string description;
    uint32_t flags;
};

// An option's name as written, taken apart: [section.][no]base_name.
struct OptionKey {
    std::string base_name;
    std::string section;
    bool negated{false};
};

struct ChosenCommand {
    // Empty when the program takes any words.
    std::string verb;
    std::vector<std::string> arguments;
};

// Where a configuration file names a section.
struct ConfigSectionRecord {
    std::string section_name;
    std::string file_name;
    int32_t line_number;
};

// The options of a program: what it knows, and what the user, the configuration and the settings file say.
//
// Names are passed with their leading dash. Any thread may call everything. Reading an option searches and
// copies: read it once at start, not for every message of a peer.
class ArgsManager
{
public:
    // Flags of an option.
    static constexpr uint32_t ANY_VALUE = 0x001;
    static constexpr uint32_t NO_NEGATION = 0x020;
    static constexpr uint32_t VALUE_REQUIRED = 0x040;
    // Listed only with -help-debug.
    static constexpr uint32_t DEBUG_HELP = 0x100;
    // On networks other than main, the configuration file's default section does not count.
    static constexpr uint32_t PER_NETWORK = 0x200;
    // Logged as "****".
    static constexpr uint32_t CONCEALED = 0x400;
    static constexpr uint32_t COMMAND = 0x800;

    // Registration. `name` may carry a hint for the help text: "-port=<port>".
    void AddArg(std::string_view name, std::string description, uint32_t flags, OptionCategory category);
    void AddCommand(std::string_view verb, std::string description);
    void RegisterHiddenOptions(const std::vector<std::string>& names);
    void RegisterHelpOptions();
    std::optional<uint32_t> OptionFlags(std::string_view name) const;

    // Reading the sources. On failure they return false and set the error text.
    bool ParseCommandLine(int argc, const char* const argv[], std::string& error);
    bool ReadConfigStream(std::istream& stream, const std::string& file_name, std::string& error,
                          bool ignore_invalid_keys);
    bool ReadConfigFiles(std::string& error, bool ignore_invalid_keys);

    // The settings file. Errors go to the log when no list is given.
    // False when -nosettings switches the file off.
    bool SettingsFilePath(std::filesystem::path* path = nullptr, bool temporary = false,
                          bool backup = false) const;
    bool ReadSettingsFile(std::vector<std::string>* errors = nullptr);
    // Throws std::logic_error when the file is switched off.
    bool SaveSettingsFile(std::vector<std::string>* errors = nullptr, bool backup = false) const;

    // Typed values. Text that is no number reads as 0 or false; a stored JSON value of the wrong kind throws.
    std::optional<std::string> OptionString(std::string_view name) const;
    std::string OptionString(std::string_view name, std::string default_value) const;
    std::optional<int64_t> OptionInt(std::string_view name) const;
    int64_t OptionInt(std::string_view name, int64_t default_value) const;
    std::optional<bool> OptionBool(std::string_view name) const;
    bool OptionBool(std::string_view name, bool default_value) const;
    std::vector<std::string> OptionStrings(std::string_view name) const;
    // Empty when negated; the default when unset or empty; never with a trailing separator.
    std::filesystem::path OptionPath(std::string_view name, std::filesystem::path default_value = {}) const;
    // A negated option is set.
    bool IsOptionSet(std::string_view name) const;
    bool IsOptionNegated(std::string_view name) const;
    bool IsHelpRequested() const;

    // Merged values as JSON.
    UniValue EffectiveSetting(std::string_view name) const;
    std::vector<UniValue> EffectiveSettingsList(std::string_view name) const;
    // What the option will be after a restart. `name` comes without its dash.
    UniValue PersistentSetting(std::string_view name) const;
    bool DefaultSectionApplies(std::string_view name) const;

    // Values set by the program itself; they outrank all others.
    void ForceOption(std::string_view name, std::string value);
    // False when the user has set the option, which then stays as it is.
    bool SetOptionIfUnset(std::string_view name, std::string value);
    bool SetFlagIfUnset(std::string_view name, bool flag);

    // Calls `function` with the layers while nobody else can read or change them.
    template <typename Function>
    decltype(auto) WithSettings(Function&& function)
    {
        const UniqueLock lock{m_mutex};
        return std::forward<Function>(function)(m_layers);
    }

    // The network. An unknown -chain value is a name of its own, which only SelectedChain refuses.
    // All three throw std::runtime_error when more than one network is chosen.
    std::variant<ChainType, std::string> ChainChoice() const;
    std::string SelectedChainName() const;
    ChainType SelectedChain() const;
    // From now on this section of the configuration file applies.
    void SetActiveNetwork(std::string name);
    std::vector<ConfigSectionRecord> UnknownConfigSections() const;
    std::set<std::string> NetworkOnlyOptionsInDefaultSection() const;

    std::optional<ChosenCommand> SelectedCommand() const;
    // Throws std::runtime_error when more than one of the client's commands is set.
    void CheckSingleClientCommand() const;

    // Absolute. Empty when -datadir or -blocksdir names no folder. Only the blocks directory is created.
    std::filesystem::path DataDirectory(bool per_network) const;
    std::filesystem::path BlocksDirectory() const;
    // Only after the path was recorded, which ReadConfigFiles does. Empty with -noconf.
    std::filesystem::path GetConfigFilePath() const;
    void RecordConfigFilePath(std::filesystem::path path);
    void ResetCachedPaths();

    std::string HelpText() const;
    void LogArgs() const;

private:
    bool ChainSwitch(std::string_view name) const;
    bool ReadConfigIncludes(std::string& error, bool ignore_invalid_keys);
    size_t CollectIncludes(const std::string& section, size_t skip, std::vector<std::string>& names) const;
    void logArgsPrefix(const std::string& prefix, const std::string& section,
                       const common::SettingsListMap& values) const;

    mutable RecursiveMutex m_mutex;
    common::SettingsLayers m_layers GUARDED_BY(m_mutex);
    std::vector<std::string> m_command_words GUARDED_BY(m_mutex);
    std::string m_active_network GUARDED_BY(m_mutex);
    std::set<std::string, std::less<>> m_per_network_options GUARDED_BY(m_mutex);
    std::map<OptionCategory, std::map<std::string, OptionInfo, std::less<>>> m_registry GUARDED_BY(m_mutex);
    bool m_any_command_allowed GUARDED_BY(m_mutex){true};
    std::vector<ConfigSectionRecord> m_seen_sections GUARDED_BY(m_mutex);
    std::optional<std::filesystem::path> m_config_path GUARDED_BY(m_mutex);
    // Empty until computed.
    mutable std::filesystem::path m_blocks_dir_cache GUARDED_BY(m_mutex);
    mutable std::filesystem::path m_data_dir_cache GUARDED_BY(m_mutex);
    mutable std::filesystem::path m_network_data_dir_cache GUARDED_BY(m_mutex);
};

// The options of this process.
extern ArgsManager g_process_args;

OptionKey SplitOptionKey(std::string_view key);

// The value that a source stores for `key`. A null `value` means that there was no "=".
std::optional<UniValue> InterpretValue(const OptionKey& key, const std::string* value, uint32_t flags,
                                       std::string& error);

// No value for null; type_error for what cannot be converted.
std::optional<std::string> SettingAsString(const UniValue& value);
std::string SettingAsString(const UniValue& value, std::string default_value);
std::optional<bool> SettingAsBool(const UniValue& value);
bool SettingAsBool(const UniValue& value, bool default_value);
std::optional<int64_t> SettingAsInt(const UniValue& value);
int64_t SettingAsInt(const UniValue& value, int64_t default_value);

// Whether -test lists `name`.
bool HasTestSwitch(const ArgsManager& args, std::string_view name);

// Adds to `out`, or writes to the log when there is no list.
void SaveErrors(const std::vector<std::string>& errors, std::vector<std::string>* out);

// One entry of a help text, wrapped and indented, and the title of a group.
std::string FormatHelpOption(std::string_view option, std::string_view message);
std::string FormatHelpGroup(std::string_view title);

// Not created, not cached.
std::filesystem::path DefaultDataDirectory();
// False when -datadir names something that is not a folder.
bool DataDirOptionIsValid(const ArgsManager& args);
