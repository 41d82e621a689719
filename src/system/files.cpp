/*
 * Wraps file calls of POSIX and the C library: whole-file reads and writes, commits, renames,
 * directories, disk space and limits. For data that must outlast a power cut, FileCommit brings
 * the contents to the disk before a rename, and SyncDirectoryEntry then does the same for the new
 * name. Failures often come back as false, null or empty, but RemovePath,
 * CreateDirectoriesIfMissing and HasEnoughDiskSpace can throw.
 */
#include "system/files.h"

#include "logging/logger.h"
#include "util/error_text.h"
#include "util/paths.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <climits>
#include <cstdlib>
#include <memory>

#include <fcntl.h>
#include <pwd.h>
#include <sys/resource.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

// What must stay free on every disk.
constexpr uint64_t DISK_SPACE_RESERVE = 52'428'800;

} // namespace

std::optional<std::string> ReadToEnd(std::FILE* file, std::size_t max_size)
{
    std::string contents;
    do {
        char piece[4096];
        // With a max_size of 5,000 the pieces are at most 4,096 and 904 bytes. A longer file comes
        // back cut at max_size.
        const std::size_t wanted = std::min(sizeof(piece), max_size - contents.size());
        contents.append(piece, std::fread(piece, 1, wanted, file));
        if (std::ferror(file)) return std::nullopt;
    } while (!std::feof(file) && contents.size() < max_size);
    return contents;
}

std::pair<bool, std::string> ReadWholeFile(const fs::path& path, std::size_t max_size)
{
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file{OpenFileAtPath(path, "rb"), std::fclose};
    if (!file) return {false, {}};
    auto contents = ReadToEnd(file.get(), max_size);
    return {contents.has_value(), std::move(contents).value_or("")};
}

bool WriteWholeFile(const fs::path& path, std::string_view contents)
{
    std::FILE* file = OpenFileAtPath(path, "wb");
    if (!file) return false;
    const bool written = std::fwrite(contents.data(), 1, contents.size(), file) == contents.size();
    // fclose goes first so that the file is closed even after a short write. Its result counts,
    // since buffered bytes may fail only here.
    return std::fclose(file) == 0 && written;
}

std::FILE* CreatePrivateFile(const fs::path& path)
{
    // O_EXCL refuses a path that exists, even as a link, and the mode keeps the file to its owner
    // from the moment it appears.
    const int descriptor = open(path.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, S_IRUSR | S_IWUSR);
    if (descriptor < 0) return nullptr;
    std::FILE* file = fdopen(descriptor, "wb");
    if (!file) close(descriptor);
    return file;
}

// Takes over the file and closes it in either case. True means that the contents were committed
// too.
bool WriteAndClose(std::FILE* file, std::string_view contents)
{
    const bool written =
        std::fwrite(contents.data(), 1, contents.size(), file) == contents.size() && FileCommit(file);
    return std::fclose(file) == 0 && written;
}

bool FileCommit(std::FILE* file)
{
    // The order matters: fflush hands the C library's buffer to the kernel, and only then can
    // fdatasync bring those bytes to the disk.
    if (std::fflush(file) != 0) {
        LOG_INFO("fflush failed: %s\n", ErrnoText(errno));
        return false;
    }
    if (fdatasync(fileno(file)) != 0) {
        LOG_INFO("fdatasync failed: %s\n", ErrnoText(errno));
        return false;
    }
    return true;
}

// A length of 0 means up to the end of the file. The call writes no metadata and does not wait for
// the disk to finish, so it cannot stand in for FileCommit.
void StartWritingOut(std::FILE* file) { sync_file_range(fileno(file), 0, 0, SYNC_FILE_RANGE_WRITE); }

bool TruncateOpenFile(std::FILE* file, uint32_t length) { return ftruncate(fileno(file), length) == 0; }

void ExtendFileTo(std::FILE* file, uint32_t offset, uint32_t length)
{
    const int descriptor = fileno(file);
    if (posix_fallocate(descriptor, offset, length) == 0) return;
    // The cast comes before the sum, which could overflow 32 bits.
    const off_t end = static_cast<off_t>(offset) + length;
    struct stat status;
    // A file that reaches the end already is left alone, since ftruncate would cut off what lies
    // behind it.
    if (fstat(descriptor, &status) != 0 || status.st_size >= end) return;
    // A file that stays short costs only the head start.
    [[maybe_unused]] const int result{ftruncate(descriptor, end)};
}

void SyncDirectoryEntry(const fs::path& directory)
{
    const int descriptor = open(directory.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC);
    if (descriptor == -1) return;
    fsync(descriptor);
    close(descriptor);
}

bool RenameReplacing(const fs::path& source, const fs::path& destination)
{
    std::error_code error;
    // Renaming over a device or pipe, such as /dev/null, would put the source file in its place.
    if (fs::is_other(destination, error)) return false;
    fs::rename(source, destination, error);
    if (error) return false;
    SyncDirectoryEntry(destination.parent_path());
    return true;
}

bool RenameUnlessTaken(const fs::path& source, const fs::path& destination)
{
    if (renameat2(AT_FDCWD, source.c_str(), AT_FDCWD, destination.c_str(), RENAME_NOREPLACE) == 0) {
        SyncDirectoryEntry(destination.parent_path());
        return true;
    }
    // Not every file system can do that in one step.
    std::error_code error;
    // EINVAL is the answer of a file system without RENAME_NOREPLACE. symlink_status does not
    // follow links, so one that leads nowhere counts as taken.
    return errno == EINVAL && !fs::exists(fs::symlink_status(destination, error)) &&
           RenameReplacing(source, destination);
}

void RemovePath(const fs::path& path) { fs::remove(path); }

bool CreateDirectoriesIfMissing(const fs::path& path)
{
    try {
        if (fs::is_symlink(path) && fs::is_directory(path)) return false;
        return fs::create_directories(path);
    } catch (const fs::filesystem_error&) {
        std::error_code ignored;
        // A directory that is there after all, perhaps made by another process meanwhile, counts
        // as found. A link without a directory behind it gets a clearer text, and other errors
        // pass on unchanged.
        if (fs::is_directory(path, ignored)) return false;
        if (!fs::is_symlink(path, ignored)) throw;
        throw fs::filesystem_error{"the link leads nowhere, perhaps to a disk that is not mounted", path,
                                   std::make_error_code(std::errc::no_such_file_or_directory)};
    }
}

std::string PermissionsToText(fs::perms permissions)
{
    std::string text{"rwxrwxrwx"};
    for (std::size_t position = 0; position < text.size(); ++position) {
        // The mask moves from the owner's read bit down to the others' execute bit, so 0640
        // becomes rw-r-----.
        if ((static_cast<unsigned>(permissions) & (0400u >> position)) == 0) text[position] = '-';
    }
    return text;
}

std::optional<fs::perms> ParsePermissionsName(std::string_view name)
{
    if (name == "owner") return fs::perms{0600};
    if (name == "group") return fs::perms{0640};
    if (name == "all") return fs::perms{0644};
    return std::nullopt;
}

bool HasEnoughDiskSpace(const fs::path& directory, uint64_t additional_bytes)
{
    const uint64_t available = fs::space(directory).available;
    // Comparing first keeps the subtraction from wrapping, as adding the reserve to a huge request
    // could. With 60,000,000 bytes available, up to 7,571,200 may be asked for.
    return available >= DISK_SPACE_RESERVE && available - DISK_SPACE_RESERVE >= additional_bytes;
}

int RaiseOpenFileLimit(int min_count)
{
    rlimit limit;
    if (getrlimit(RLIMIT_NOFILE, &limit) != 0) return min_count;
    const rlim_t wanted{static_cast<rlim_t>(std::max(min_count, 0))};
    if (limit.rlim_cur < wanted) {
        const rlim_t before{limit.rlim_cur};
        // The soft limit can rise only as far as the hard one: from 1,024 with a hard limit of
        // 4,096, a wish for 8,192 gives 4,096. If the system refuses, the old limit is reported.
        limit.rlim_cur = std::min(wanted, limit.rlim_max);
        if (setrlimit(RLIMIT_NOFILE, &limit) != 0) limit.rlim_cur = before;
    }
    return static_cast<int>(std::min<rlim_t>(limit.rlim_cur, INT_MAX));
}

fs::path UserDataFolder()
{
    // A relative HOME would depend on the working directory, so the user database is asked
    // instead.
    if (const char* home = std::getenv("HOME"); home && fs::path{home}.is_absolute()) return home;
    std::array<char, 16'384> texts;
    passwd user;
    passwd* found = nullptr;
    // For a user without an entry the call gives 0 and leaves found null, so both are tested.
    if (getpwuid_r(getuid(), &user, texts.data(), texts.size(), &found) != 0 || !found) return {};
    // pw_dir points into texts, so it has to be copied into the returned path here.
    return found->pw_dir;
}
