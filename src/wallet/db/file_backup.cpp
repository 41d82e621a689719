/*
 * Copies a data file in three steps: into a ".part" file beside the destination, from there to the
 * disk, and then by renaming to the final name. BackUpDataFile() settles the destination and turns
 * filesystem errors into a log line and false, while CopyReplacing() throws them.
 */
#include "wallet/db/file_backup.h"

#include "logging/logger.h"
#include "system/files.h"
#include "util/paths.h"
#include "wallet/db/open_files.h"

namespace fs = std::filesystem;

namespace wallet {
namespace {

// Whole or not at all, so that a full disk does not cost the previous backup. Throws fs::filesystem_error.
void CopyReplacing(const fs::path& source, const fs::path& destination)
{
    fs::path unfinished = destination;
    unfinished += ".part";
    try {
        // Whatever it is: the copy must not follow a link.
        fs::remove(unfinished);
        fs::copy_file(source, unfinished);
        // The order matters: renamed before its data is on the disk, the file could replace a good
        // backup and be incomplete after a power failure.
        if (!SyncDataFile(unfinished) || !RenameReplacing(unfinished, destination)) {
            throw fs::filesystem_error{"cannot write", destination,
                                       std::make_error_code(std::errc::io_error)};
        }
    } catch (const fs::filesystem_error&) {
        std::error_code ignored;
        fs::remove(unfinished, ignored);
        throw;
    }
}

} // namespace

bool SyncDataFile(const fs::path& path)
{
    // Opens for writing without emptying the file, and fails if it is missing.
    std::FILE* file = OpenFileAtPath(path, "r+b");
    if (!file) return false;
    const bool stored = FileCommit(file);
    // Closing comes first in the condition so that it happens even when the commit failed.
    return std::fclose(file) == 0 && stored;
}

bool BackUpDataFile(const fs::path& source, fs::path destination, const fs::path& name_in_directory)
{
    try {
        if (fs::is_directory(destination)) destination /= name_in_directory;
        // Compares the files and not their names, so a link to the source is caught too. It throws
        // when neither exists, hence the test before.
        if (fs::exists(destination) && fs::equivalent(source, destination)) {
            LOG_INFO("cannot backup to wallet source file %s\n", PathToUtf8String(destination));
            return false;
        }
        if (!ReadUnlessOpen(destination, [&] { CopyReplacing(source, destination); })) {
            LOG_INFO("cannot backup to wallet %s, which is open\n", PathToUtf8String(destination));
            return false;
        }
        LOG_INFO("copied %s to %s\n", PathToUtf8String(source), PathToUtf8String(destination));
        return true;
    } catch (const fs::filesystem_error& error) {
        LOG_INFO("error copying %s to %s - %s\n", PathToUtf8String(source), PathToUtf8String(destination),
                 FilesystemErrorText(error));
        return false;
    }
}

} // namespace wallet
