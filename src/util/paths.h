#pragma once

#include <cstdio>
#include <filesystem>
#include <string>
#include <string_view>

// fopen for a path; the file is closed in child processes. Null when it fails, errno tells why.
std::FILE* OpenFileAtPath(const std::filesystem::path& path, const char* mode);

std::string PathToUtf8String(const std::filesystem::path& path);
std::filesystem::path PathFromUtf8String(std::string_view text);
// Between double quotes, with "&" before each double quote and ampersand.
std::string QuotedPathText(const std::filesystem::path& path);
std::string FilesystemErrorText(const std::filesystem::filesystem_error& error);

// `base` must be absolute; an empty path gives it back unchanged, an absolute one replaces it.
std::filesystem::path AbsolutePathJoin(const std::filesystem::path& base, const std::filesystem::path& path);

// An exclusive lock on a whole existing file, held until the object goes.
class ExclusiveFileLock
{
public:
    explicit ExclusiveFileLock(const std::filesystem::path& file);
    ~ExclusiveFileLock();
    ExclusiveFileLock(const ExclusiveFileLock&) = delete;
    ExclusiveFileLock& operator=(const ExclusiveFileLock&) = delete;

    // Never waits.
    bool TryLock();
    // Why the last operation failed.
    const std::string& Reason() const { return m_reason; }

private:
    std::string m_reason;
    int m_descriptor;
};
