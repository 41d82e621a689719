#pragma once

#include <filesystem>
#include <string>

enum class DirectoryLockResult {
    Success,
    CannotOpenLockFile,
    LockFailed,
};

// Keeps other processes out of a directory, until it is released or the process ends. A probe only tries.
DirectoryLockResult LockDirectory(const std::filesystem::path& directory, const std::string& lock_file_name,
                                  bool probe_only = false);
void ReleaseDirectoryLock(const std::filesystem::path& directory, const std::string& lock_file_name);
void ReleaseAllDirectoryLocks();
