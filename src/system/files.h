#pragma once

#include <cstdint>
#include <cstdio>
#include <filesystem>
#include <limits>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// What is left of an open file, at most `max_size` bytes; none after a read error.
std::optional<std::string> ReadToEnd(std::FILE* file,
                                     std::size_t max_size = std::numeric_limits<std::size_t>::max());
// Success and contents; at most `max_size` bytes from the start of the file.
std::pair<bool, std::string> ReadWholeFile(const std::filesystem::path& path,
                                           std::size_t max_size = std::numeric_limits<std::size_t>::max());
// False leaves the file as far as it was written.
bool WriteWholeFile(const std::filesystem::path& path, std::string_view contents);

// Creates a file for secrets, which only its owner can read. Null, with errno, when it cannot be created or
// when anything has its name.
std::FILE* CreatePrivateFile(const std::filesystem::path& path);
// True when the contents have reached the disk. Closes the file in any case.
bool WriteAndClose(std::FILE* file, std::string_view contents);
// True when everything written to the file has reached the disk.
bool FileCommit(std::FILE* file);
// Lets the disk begin with what a later commit would wait for.
void StartWritingOut(std::FILE* file);
bool TruncateOpenFile(std::FILE* file, uint32_t length);
// Takes disk space for the range, so that writing there does not fail later; never makes the file shorter.
void ExtendFileTo(std::FILE* file, uint32_t offset, uint32_t length);
// Makes new and renamed files of a directory last.
void SyncDirectoryEntry(const std::filesystem::path& directory);

// Puts a finished file in the place of another, to last. False for a device such as /dev/null, which stays.
bool RenameReplacing(const std::filesystem::path& source, const std::filesystem::path& destination);
// The same, but false when anything has the name already.
bool RenameUnlessTaken(const std::filesystem::path& source, const std::filesystem::path& destination);
// A missing file is no error; anything else throws.
void RemovePath(const std::filesystem::path& path);
// True when something was created. Throws when there is no directory afterwards.
bool CreateDirectoriesIfMissing(const std::filesystem::path& path);

// "rw-r-----"
std::string PermissionsToText(std::filesystem::perms permissions);
// "owner", "group" or "all".
std::optional<std::filesystem::perms> ParsePermissionsName(std::string_view name);

// Whether the bytes fit and 50 MiB stay free. Throws when the file system cannot tell.
bool HasEnoughDiskSpace(const std::filesystem::path& directory, uint64_t additional_bytes = 0);
// Asks for that many open files and gives the number that the process may have.
int RaiseOpenFileLimit(int min_count);

// The user's home: an absolute HOME, else what the user database says. Empty when neither helps.
std::filesystem::path UserDataFolder();
