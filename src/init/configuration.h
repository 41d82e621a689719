#pragma once

#include "util/translation.h"

#include <functional>
#include <optional>
#include <string>
#include <vector>

class ArgsManager;

namespace common {

enum class StartupConfigStatus {
    ConfigFailed = 0,
    SettingsWriteError = 1,
    UserAbort = 2, // the settings file could not be read, and the user wants to look at it first
};

struct StartupConfigError {
    StartupConfigStatus status;
    bilingual_str message;
    std::vector<std::string> details;
};

} // namespace common

// Asks the user what to do about an unreadable settings file: true to stop, false to begin with an empty one.
using SettingsReadFailureHandler =
    std::function<bool(const bilingual_str& message, const std::vector<std::string>& details)>;

// Completes a parsed command line with the configuration and settings files, chooses the network and creates
// the data directory, which from then on is closed to other processes. Nothing on success. Without a handler
// an unreadable settings file is an error.
std::optional<common::StartupConfigError> InitConfig(ArgsManager& args,
                                                     const SettingsReadFailureHandler& handler = {});

// Runs a part of the start. It fails, and the user knows why, when it meets a stored setting of the wrong
// type (only who reads a setting knows what it should be), or a path that the system refuses.
bool StartWithSettings(const std::function<bool()>& start);
