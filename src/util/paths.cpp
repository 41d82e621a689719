/*
 * Opens, converts, quotes and joins filesystem paths, and locks a file against other openers. The
 * path functions keep no state. The lock lives on one descriptor, opened by the constructor,
 * locked by TryLock and closed by the destructor; each failing step leaves its text in m_reason.
 */
#include "util/paths.h"

#include "util/checks.h"
#include "util/error_text.h"

#include <cerrno>
#include <iomanip>
#include <sstream>
#include <utility>

#include <fcntl.h>
#include <unistd.h>

std::FILE* OpenFileAtPath(const std::filesystem::path& path, const char* mode)
{
    // "rb" becomes "rbe"; the "e" asks for close-on-exec.
    return std::fopen(path.c_str(), (std::string{mode} + "e").c_str());
}

std::string PathToUtf8String(const std::filesystem::path& path) { return path.native(); }

std::filesystem::path PathFromUtf8String(std::string_view text) { return text; }

std::string QuotedPathText(const std::filesystem::path& path)
{
    std::ostringstream out;
    out << std::quoted(PathToUtf8String(path), '"', '&');
    return std::move(out).str();
}

std::string FilesystemErrorText(const std::filesystem::filesystem_error& error) { return error.what(); }

std::filesystem::path AbsolutePathJoin(const std::filesystem::path& base, const std::filesystem::path& path)
{
    FATAL_CHECK(base.is_absolute());
    // Joining an empty path would add a slash: "/data" would become "/data/".
    return path.empty() ? base : base / path;
}

// Needs write access, as a write lock does, and creates nothing. A failed open is only recorded,
// and TryLock then returns false.
ExclusiveFileLock::ExclusiveFileLock(const std::filesystem::path& file)
    : m_descriptor{open(file.c_str(), O_RDWR | O_CLOEXEC)}
{
    if (m_descriptor == -1) m_reason = ErrnoText(errno);
}

ExclusiveFileLock::~ExclusiveFileLock()
{
    // Closing the descriptor is what gives up the lock.
    if (m_descriptor != -1) close(m_descriptor);
}

bool ExclusiveFileLock::TryLock()
{
    if (m_descriptor == -1) return false;
    // Belongs to this descriptor: classic locks would go with any other descriptor of the file.
    struct flock whole_file = {};
    // With start and length left at zero the lock reaches from the first byte to the end, however
    // far the file grows.
    whole_file.l_type = F_WRLCK;
    whole_file.l_whence = SEEK_SET;
    if (fcntl(m_descriptor, F_OFD_SETLK, &whole_file) == 0) return true;
    m_reason = ErrnoText(errno);
    return false;
}
