// Loaded into a process, this keeps a copy of each file as it was when the process last synced it: what a
// power cut leaves of it at least. The environment names the folder for the copies. Nothing is really synced.

#include "test/functional/preload/synced_files.h"

#include <cstdio>
#include <cstdlib>
#include <string>

#include <fcntl.h>
#include <sys/sendfile.h>
#include <unistd.h>

namespace {

int Keep(int descriptor)
{
    const char* const folder = std::getenv(SYNCED_FILES_FOLDER);
    const std::string name = SyncedFileName(descriptor, "");
    if (!folder || name.empty()) return 0;

    const std::string copy = std::string{folder} + "/" + name;
    const std::string unfinished = copy + "." + std::to_string(gettid());
    const int source = open(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), O_RDONLY | O_CLOEXEC);
    const int target = open(unfinished.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    ssize_t copied;
    do {
        copied = sendfile(target, source, nullptr, 1 << 24);
    } while (copied > 0);
    close(source);
    close(target);
    // On a full disk, the sync fails.
    return copied == 0 ? std::rename(unfinished.c_str(), copy.c_str()) : -1;
}

} // namespace

extern "C" int fsync(int descriptor) { return Keep(descriptor); }
extern "C" int fdatasync(int descriptor) { return Keep(descriptor); }
