// The steps that surround a start: the process itself, its locks and its PID file.
#pragma once

#include "util/translation.h"

#include <cstdint>
#include <filesystem>
#include <string>

class ArgsManager;
class KernelContext;

// On false the user knows why, here and below.
bool AppInitBasicSetup();

// Whether every option with a port has a good one.
bool CheckHostPortOptions(const ArgsManager& args);
// For a port that peers avoid. The option comes with its dash.
bilingual_str BadPortWarning(const std::string& option, uint16_t port);

// The self-tests, and a look whether another process uses the data directory.
bool AppInitSanityChecks(const KernelContext& kernel);
// Keeps other processes out of the data and blocks directories as long as this one runs.
bool AppInitLockDirectories();
extern bool g_directories_locked;
// What is locked in each of them.
inline constexpr const char* DATA_LOCK_FILE = ".lock";

inline constexpr const char* DEFAULT_PID_FILE_NAME = "quorvaned.pid";
std::filesystem::path GetPidFile(const ArgsManager& args);
bool CreatePidFile(const ArgsManager& args);
// Whether this process wrote the file, and has to remove it.
extern bool g_pid_file_created;
