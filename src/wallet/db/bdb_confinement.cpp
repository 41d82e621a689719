/*
 * Replaces the library's functions for opening, removing and renaming files with ones that check
 * the path first. While an object lives, calls on its thread reach only files directly in its two
 * directories; a refused call fails like a system call, and the first refused path is remembered
 * for the owner to ask about afterwards.
 */
#include "wallet/db/bdb_confinement.h"

#include "util/checks.h"

#include <db_cxx.h>

#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <utility>

#include <fcntl.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace wallet {
namespace {

// The replaced functions serve the whole process and get no object, so they find it here; on other
// threads it is null and nothing is checked.
thread_local BerkeleyConfinement* t_confinement = nullptr;

// Files that the library makes for itself, or under another name at first.
bool IsLibraryFile(const fs::path& path) { return path.filename().string().starts_with("__db."); }

} // namespace

BerkeleyConfinement::BerkeleyConfinement(fs::path directory, fs::path log_directory)
    : m_directory{std::move(directory)}, m_log_directory{std::move(log_directory)}
{
    FATAL_CHECK(!t_confinement);
    t_confinement = this;
    db_env_set_func_open(Open);
    db_env_set_func_unlink(Unlink);
    db_env_set_func_rename(Rename);
}

BerkeleyConfinement::~BerkeleyConfinement()
{
    db_env_set_func_open(nullptr);
    db_env_set_func_unlink(nullptr);
    db_env_set_func_rename(nullptr);
    t_confinement = nullptr;
}

bool BerkeleyConfinement::IsInside(const fs::path& path) const
{
    // Compares the text of the direct parent, so a file in a subfolder is outside.
    const fs::path parent = path.parent_path();
    return parent == m_directory || parent == m_log_directory;
}

int BerkeleyConfinement::Refuse(const char* path)
{
    if (m_refused_path.empty()) m_refused_path = path;
    errno = EACCES;
    return -1;
}

int BerkeleyConfinement::Open(const char* path, int flags, ...)
{
    std::va_list arguments;
    va_start(arguments, flags);
    const int mode = va_arg(arguments, int);
    va_end(arguments);
    if (!t_confinement) return ::open(path, flags | O_CLOEXEC, mode);

    if (!t_confinement->IsInside(path)) return t_confinement->Refuse(path);
    // O_NOFOLLOW makes a link in the last place fail with ELOOP, which would otherwise lead out of
    // the directory.
    const int descriptor = ::open(path, flags | O_CLOEXEC | O_NOFOLLOW, mode);
    return descriptor < 0 && errno == ELOOP ? t_confinement->Refuse(path) : descriptor;
}

int BerkeleyConfinement::Unlink(const char* path)
{
    // A log may thus remove log files and the library's own files, but not a wallet.
    const bool allowed =
        !t_confinement ||
        (t_confinement->IsInside(path) &&
         (IsLibraryFile(path) || fs::path{path}.parent_path() == t_confinement->m_log_directory));
    return allowed ? ::unlink(path) : t_confinement->Refuse(path);
}

// A database gets its name when it is complete, and never that of another one.
int BerkeleyConfinement::Rename(const char* from, const char* to)
{
    std::error_code ignored;
    const bool allowed =
        !t_confinement || (t_confinement->IsInside(from) && t_confinement->IsInside(to) &&
                           IsLibraryFile(from) && !fs::exists(fs::symlink_status(to, ignored)));
    return allowed ? std::rename(from, to) : t_confinement->Refuse(to);
}

} // namespace wallet
