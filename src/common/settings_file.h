#pragma once

#include "common/settings_layers.h"

#include <filesystem>
#include <string>
#include <vector>

namespace common {

// A JSON object in a file: the settings file, and others of the same form.
//
// Reading a missing file succeeds and gives no values. Any error leaves `values` empty.
bool ReadJsonSettingsFile(const std::filesystem::path& path, SettingsMap& values,
                          std::vector<std::string>& errors);

// Writes the file in place. To keep the old one when the disk is full, write beside it and rename on success.
bool WriteJsonSettingsFile(const std::filesystem::path& path, const SettingsMap& values,
                           std::vector<std::string>& errors);

} // namespace common
