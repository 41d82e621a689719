#pragma once

#include <string>

#include <fcntl.h>
#include <sys/stat.h>

inline constexpr const char* SYNCED_FILES_FOLDER = "SYNCED_FILES_FOLDER";

// What the copy of a file is called, whatever name the file has now. Empty for anything else than a file.
inline std::string SyncedFileName(int folder, const char* path)
{
    struct statx file;
    if (statx(folder, path, AT_EMPTY_PATH, STATX_TYPE | STATX_INO | STATX_BTIME, &file) != 0 ||
        !S_ISREG(file.stx_mode)) {
        return {};
    }
    return std::to_string(file.stx_ino) + "-" + std::to_string(file.stx_btime.tv_sec) + "-" +
           std::to_string(file.stx_btime.tv_nsec);
}
