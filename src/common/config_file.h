#pragma once

#include "common/args.h"

#include <filesystem>
#include <istream>
#include <string>
#include <utility>
#include <vector>

// The configuration file as used when -conf is not given.
inline constexpr const char* DEFAULT_CONFIG_FILE_NAME = "quorvane.conf";

// Puts a relative path into the data directory (or the network's own); absolute and empty ones stay as they
// are.
std::filesystem::path ResolveConfigPath(const ArgsManager& args, const std::filesystem::path& path,
                                        bool per_network);

// Appends the key=value lines with their section as "section.key", and the sections that are named.
// False, with the error set, at the first bad line.
bool ConfigLineParser(std::istream& stream, const std::string& file_name, std::string& error,
                      std::vector<std::pair<std::string, std::string>>& options,
                      std::vector<ConfigSectionRecord>& sections);

// Whether a configuration file may hold the key.
bool IsConfSupported(const OptionKey& key, std::string& error);
