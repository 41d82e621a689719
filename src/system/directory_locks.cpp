/*
 * Holds directory locks for the whole process, in a map from lock file path to lock object. One
 * mutex covers lookup, locking and insertion, so two threads that want the same directory take
 * turns. A lock is given up by erasing its entry, which destroys the lock object.
 */
#include "system/directory_locks.h"

#include "logging/logger.h"
#include "util/locks.h"
#include "util/paths.h"

#include <cstdio>
#include <map>
#include <memory>

namespace {

Mutex g_held_directory_locks_mutex;
// By the path of the lock file.
std::map<std::string, std::unique_ptr<ExclusiveFileLock>>
    g_held_directory_locks GUARDED_BY(g_held_directory_locks_mutex);

} // namespace

DirectoryLockResult LockDirectory(const std::filesystem::path& directory, const std::string& lock_file_name,
                                  bool probe_only)
{
    UniqueLock lock{g_held_directory_locks_mutex};
    const std::filesystem::path lock_path{directory / lock_file_name};
    const std::string key{PathToUtf8String(lock_path)};
    // A directory that this process holds already succeeds at once, for a probe too, without its
    // lock file being opened again.
    if (g_held_directory_locks.contains(key)) return DirectoryLockResult::Success;

    // Append mode creates a missing file and leaves the contents of an existing one alone.
    std::FILE* created = OpenFileAtPath(lock_path, "a");
    if (!created) return DirectoryLockResult::CannotOpenLockFile;
    std::fclose(created);

    auto file_lock = std::make_unique<ExclusiveFileLock>(lock_path);
    if (!file_lock->TryLock()) {
        LOG_ERROR("Error while attempting to lock directory %s: %s\n", PathToUtf8String(directory),
                  file_lock->Reason());
        return DirectoryLockResult::LockFailed;
    }
    // After a probe the lock object is destroyed on return instead of being kept.
    if (!probe_only) g_held_directory_locks.emplace(key, std::move(file_lock));
    return DirectoryLockResult::Success;
}

void ReleaseDirectoryLock(const std::filesystem::path& directory, const std::string& lock_file_name)
{
    UniqueLock lock{g_held_directory_locks_mutex};
    g_held_directory_locks.erase(PathToUtf8String(directory / lock_file_name));
}

void ReleaseAllDirectoryLocks()
{
    UniqueLock lock{g_held_directory_locks_mutex};
    g_held_directory_locks.clear();
}
