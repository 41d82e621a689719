/*
 * Completes the parsed arguments from the configuration and settings files and prepares the data
 * directory. InitConfig() runs LoadConfiguration() and turns exceptions into errors; an empty
 * Failure means success, and the first error ends the sequence. Each step there relies on the ones
 * before: the files may change the directory and the network, both must be settled before
 * directories are created, and the settings file needs its directory. StartWithSettings() stands
 * apart and guards other parts of the start.
 */
#include "init/configuration.h"

#include "common/args.h"
#include "common/config_file.h"
#include "common/setting_type_error.h"
#include "init/process_setup.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "system/directory_locks.h"
#include "system/files.h"
#include "util/format.h"
#include "util/paths.h"

#include <algorithm>
#include <exception>
#include <filesystem>
#include <utility>

namespace fs = std::filesystem;
using common::StartupConfigError;
using common::StartupConfigStatus;
using tinyformat::formatBilingual;
using tinyformat::formatString;

namespace {

using Failure = std::optional<StartupConfigError>;

// For errors that one message explains. Those of the settings file carry details and are built in
// LoadSettings().
Failure ConfigFailed(bilingual_str message)
{
    return StartupConfigError{StartupConfigStatus::ConfigFailed, std::move(message), {}};
}

// The configuration file may move the data directory, so this is recorded before it is read.
struct ConfigOrigin {
    explicit ConfigOrigin(const ArgsManager& args)
        : data_directory{args.DataDirectory(/*per_network=*/false)},
          config_file{ResolveConfigPath(args, args.OptionPath("-conf", DEFAULT_CONFIG_FILE_NAME),
                                        /*per_network=*/false)}
    {
    }

    // Kept by value, because args may name another directory once the files are read.
    const fs::path data_directory;
    const fs::path config_file; // empty with -noconf
};

// People may have put their configuration there, or chosen a new disk.
bool IsUnused(const fs::path& directory)
{
    // An empty directory counts as unused too. One with a.conf and lost+found is unused, one that
    // also holds wallets is not. A file named just .conf has no extension and so counts as use.
    return std::ranges::all_of(fs::directory_iterator{directory}, [](const fs::directory_entry& entry) {
        const fs::path name = entry.path().filename();
        return name.extension() == ".conf" || name == "lost+found";
    });
}

void CreateDataDirectories(const ArgsManager& args)
{
    for (const bool per_network : {false, true}) {
        const fs::path directory = args.DataDirectory(per_network);
        // The test for existence has to come first, as the iterator in IsUnused() throws for a
        // missing directory. A directory in use gets no wallets folder. If both passes name the
        // same directory, the second finds wallets there and does nothing.
        if (!fs::exists(directory) || IsUnused(directory)) CreateDirectoriesIfMissing(directory / "wallets");
    }
}

std::string IgnoredConfigText(const ArgsManager& args, const ConfigOrigin& origin, const fs::path& directory)
{
    const std::string option = args.OptionString("-conf", "");
    const std::string source =
        option.empty()
            ? formatString("data directory %s", QuotedPathText(origin.data_directory))
            : formatString("command line argument %s", QuotedPathText(PathFromUtf8String("-conf=" + option)));
    // The arguments are numbered because the directory and the file name each appear twice.
    return formatString(
        "Data directory %1$s contains a %2$s file which is ignored, because a different configuration file "
        "%3$s from %4$s is being used instead. Possible ways to address this would be to:\n"
        "- Delete or rename the %2$s file in data directory %1$s.\n"
        "- Change datadir= or conf= options to specify one configuration file, not two, and use includeconf= "
        "to include any other configuration files.",
        QuotedPathText(directory), QuotedPathText(DEFAULT_CONFIG_FILE_NAME),
        QuotedPathText(origin.config_file), source);
}

// Nobody should change a configuration file that has no effect.
Failure CheckForIgnoredConfig(const ArgsManager& args, const ConfigOrigin& origin)
{
    // This is the directory after the files were read. If /a was the first one and its file sets
    // datadir=/b, a configuration file in /b has not been used and is found here.
    const fs::path directory = args.DataDirectory(/*per_network=*/false);
    const fs::path config_file = directory / DEFAULT_CONFIG_FILE_NAME;
    if (!fs::exists(config_file)) return {};
    if (origin.config_file.empty()) {
        LOG_INFO("Data directory %s contains a %s file which is explicitly ignored using -noconf.",
                 QuotedPathText(directory), QuotedPathText(DEFAULT_CONFIG_FILE_NAME));
        return {};
    }
    // Compares the files and not their paths, so a link to the same file is no conflict.
    if (fs::equivalent(origin.config_file, config_file)) return {};

    const std::string text = IgnoredConfigText(args, origin, directory);
    if (args.OptionBool("-allowignoredconf", false)) {
        LOG_WARNING("%s", text);
        return {};
    }
    return ConfigFailed(UntranslatedString(
        text + "\n- Set allowignoredconf=1 option to treat this condition as a warning, not an error."));
}

Failure LoadSettings(ArgsManager& args, const SettingsReadFailureHandler& handler)
{
    if (!args.SettingsFilePath()) return {};

    std::vector<std::string> details;
    // Beside a node that runs, the file is its own. The start will be refused soon.
    if (LockDirectory(args.DataDirectory(/*per_network=*/true), DATA_LOCK_FILE) ==
        DirectoryLockResult::LockFailed) {
        // The values are still read, but nothing is written back to the other node's file.
        args.ReadSettingsFile(&details);
        return {};
    }
    if (!args.ReadSettingsFile(&details)) {
        const bilingual_str message = TranslatedLiteralToBilingual(Tr("Settings file could not be read"));
        if (!handler) return StartupConfigError{StartupConfigStatus::ConfigFailed, message, details};
        // True from the handler stops the start. On false it goes on, with the details cleared so
        // that a write error below does not list the read errors too.
        if (handler(message, details)) {
            return StartupConfigError{StartupConfigStatus::UserAbort, message, details};
        }
        details.clear();
    }
    // Written back at once, so that a file that cannot be written is noticed at the start. After a
    // failed read this replaces the unreadable file.
    if (!args.SaveSettingsFile(&details)) {
        return StartupConfigError{StartupConfigStatus::SettingsWriteError,
                                  TranslatedLiteralToBilingual(Tr("Settings file could not be written")),
                                  details};
    }
    return {};
}

Failure LoadConfiguration(ArgsManager& args, const SettingsReadFailureHandler& handler)
{
    if (!DataDirOptionIsValid(args)) {
        return ConfigFailed(formatBilingual(Tr("Specified data directory \"%s\" does not exist."),
                                            args.OptionString("-datadir", "")));
    }
    const ConfigOrigin origin{args};
    std::string error;
    if (!args.ReadConfigFiles(error, /*ignore_invalid_keys=*/true)) {
        return ConfigFailed(formatBilingual(Tr("Error reading configuration file: %s"), error));
    }
    // Comes after the files, which may choose the network, and before the directories, one of
    // which belongs to the network.
    SelectChainParams(args.SelectedChain());
    CreateDataDirectories(args);
    if (Failure failure = CheckForIgnoredConfig(args, origin)) return failure;
    return LoadSettings(args, handler);
}

} // namespace

std::optional<StartupConfigError> InitConfig(ArgsManager& args, const SettingsReadFailureHandler& handler)
{
    try {
        // The helpers let filesystem errors pass, for instance from listing a directory, and rely
        // on this catch.
        return LoadConfiguration(args, handler);
    } catch (const std::exception& exception) {
        return ConfigFailed(UntranslatedString(exception.what()));
    }
}

bool StartWithSettings(const std::function<bool()>& start)
{
    try {
        // Exceptions of other types go on to the caller. For the two below, InitError() tells the
        // user and its false becomes the result.
        return start();
    } catch (const SettingTypeError& error) {
        return InitError(UntranslatedString(error.what()));
    } catch (const fs::filesystem_error& error) {
        return InitError(UntranslatedString(FilesystemErrorText(error)));
    }
}
