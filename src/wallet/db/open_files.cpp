/*
 * Keeps one set of file identities for the process, under a mutex that ReadUnlessOpen() holds
 * until the reading is over.
 */
#include "wallet/db/open_files.h"

#include "util/locks.h"

#include <set>

#include <sys/stat.h>

namespace wallet {
namespace {

Mutex g_open_files_mutex;

std::multiset<FileIdentity>& OpenFiles()
{
    // Never destroyed, so that entries which end during the program's exit still find it.
    static auto& files = *new std::multiset<FileIdentity>;
    return files;
}

std::optional<FileIdentity> IdentityOf(const std::filesystem::path& file)
{
    struct stat status;
    // Follows links, so each name of a file gives the same identity.
    if (stat(file.c_str(), &status) != 0) return std::nullopt;
    return FileIdentity{status.st_dev, status.st_ino};
}

} // namespace

OpenFileEntry::OpenFileEntry(const std::filesystem::path& file) : m_identity{IdentityOf(file)}
{
    if (!m_identity) return;
    const UniqueLock lock{g_open_files_mutex};
    OpenFiles().insert(*m_identity);
}

OpenFileEntry::~OpenFileEntry()
{
    if (!m_identity) return;
    const UniqueLock lock{g_open_files_mutex};
    // Erases one entry by its position; erasing by value would also drop those of other objects
    // for the same file.
    OpenFiles().erase(OpenFiles().find(*m_identity));
}

bool ReadUnlessOpen(const std::filesystem::path& file, const std::function<void()>& read)
{
    const UniqueLock lock{g_open_files_mutex};
    const auto identity = IdentityOf(file);
    if (identity && OpenFiles().contains(*identity)) return false;
    read();
    return true;
}

} // namespace wallet
