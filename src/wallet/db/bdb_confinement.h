#pragma once

#include <filesystem>
#include <string>

namespace wallet {

// Keeps Berkeley DB to one wallet's folder while it repeats a log, which may come from anywhere: it names the
// files to be written, renamed and removed.
//
// Counts on this thread as long as it lives; one at a time. The caller holds g_bdb_mutex.
class BerkeleyConfinement
{
public:
    BerkeleyConfinement(std::filesystem::path directory, std::filesystem::path log_directory);
    ~BerkeleyConfinement();
    BerkeleyConfinement(const BerkeleyConfinement&) = delete;
    BerkeleyConfinement& operator=(const BerkeleyConfinement&) = delete;

    // The file that the library was first kept from; empty when there was none.
    const std::string& RefusedPath() const { return m_refused_path; }

private:
    // What the library calls in place of the system's functions.
    static int Open(const char* path, int flags, ...);
    static int Unlink(const char* path);
    static int Rename(const char* from, const char* to);

    bool IsInside(const std::filesystem::path& path) const;
    int Refuse(const char* path);

    const std::filesystem::path m_directory;
    const std::filesystem::path m_log_directory;
    std::string m_refused_path;
};

} // namespace wallet
