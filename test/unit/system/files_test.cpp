/*
 * Checks the file helpers and directory locks against the real file system, with /dev/full and a
 * pipe to bring about failures. The fixture gives each test a new folder and forks a child to see
 * a lock as another process does. The tests for permissions and the limit on open files need no
 * folder.
 */
#include "system/files.h"

#include "system/directory_locks.h"
#include "test/unit/system/captured_log.h"
#include "util/paths.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <memory>

#include <sys/resource.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

class Files : public testing::Test
{
protected:
    Files()
    {
        std::string name{fs::temp_directory_path() / "files_test.XXXXXX"};
        // mkdtemp replaces the Xs in place, so it needs a writable string.
        m_folder = mkdtemp(name.data());
    }
    ~Files() override
    {
        // Held locks are recorded for the whole process and would otherwise outlive the test.
        ReleaseAllDirectoryLocks();
        fs::remove_all(m_folder);
    }

    // What another process finds when it tries to lock the folder.
    DirectoryLockResult LockFromAnotherProcess()
    {
        const pid_t child = fork();
        if (child == 0) {
            // Only the inherited record of held locks goes, not the lock itself.
            ExclusiveFileLock lock{m_folder / ".lock"};
            // _exit passes the result back as the exit code without running the exit handlers and
            // static destructors inherited from the parent.
            _exit(static_cast<int>(lock.TryLock() ? DirectoryLockResult::Success
                                                  : DirectoryLockResult::LockFailed));
        }
        int status;
        waitpid(child, &status, 0);
        return static_cast<DirectoryLockResult>(WEXITSTATUS(status));
    }

    fs::path m_folder;
};

TEST_F(Files, WholeFilesAreReadUpToALimit)
{
    const fs::path path{m_folder / "file"};
    const std::string contents(300, 'x');
    EXPECT_TRUE(WriteWholeFile(path, contents));
    EXPECT_EQ(ReadWholeFile(path), std::pair(true, contents));
    // Reaching the limit counts as success; the rest of the file is just not returned.
    EXPECT_EQ(ReadWholeFile(path, 32), std::pair(true, std::string(32, 'x')));
    EXPECT_EQ(ReadWholeFile(path, 0), std::pair(true, std::string{}));
    EXPECT_EQ(ReadWholeFile(m_folder / "missing"), std::pair(false, std::string{}));
    EXPECT_EQ(ReadWholeFile(m_folder), std::pair(false, std::string{}));
    EXPECT_FALSE(WriteWholeFile("/dev/full", contents));
}

TEST_F(Files, OpenFilesGrowAndAreCommitted)
{
    const fs::path path{m_folder / "file"};
    const std::unique_ptr<std::FILE, int (*)(std::FILE*)> file{OpenFileAtPath(path, "wb"), std::fclose};
    // 4,294,967,295 + 1 is 2^32, which would wrap to 0 if the end were computed in 32 bits.
    ExtendFileTo(file.get(), 4'294'967'295, 1);
    EXPECT_EQ(fs::file_size(path), 4'294'967'296);
    // The range from 0 to 10 lies inside the file, which must not shrink to it.
    ExtendFileTo(file.get(), 0, 10);
    EXPECT_EQ(fs::file_size(path), 4'294'967'296);
    EXPECT_TRUE(TruncateOpenFile(file.get(), 5));
    EXPECT_EQ(fs::file_size(path), 5u);
    EXPECT_TRUE(FileCommit(file.get()));
    std::FILE* full = OpenFileAtPath("/dev/full", "w");
    // The character waits in the stream's buffer, so the full device is noticed only when
    // FileCommit flushes it.
    std::fputs("x", full);
    const CapturedLog log;
    EXPECT_FALSE(FileCommit(full));
    EXPECT_TRUE(log.Shows("fflush failed: No space left on device (28)\n"));
    std::fclose(full);
}

TEST_F(Files, DirectoriesAndFilesAreCreatedReplacedAndRemoved)
{
    EXPECT_TRUE(CreateDirectoriesIfMissing(m_folder / "a/b"));
    EXPECT_FALSE(CreateDirectoriesIfMissing(m_folder / "a/b"));
    fs::create_symlink(m_folder / "a", m_folder / "link");
    // A link to a folder counts as an existing folder, whereas the plain file below is an error.
    EXPECT_FALSE(CreateDirectoriesIfMissing(m_folder / "link"));
    WriteWholeFile(m_folder / "old", "old");
    WriteWholeFile(m_folder / "new", "new");
    EXPECT_THROW(CreateDirectoriesIfMissing(m_folder / "old"), fs::filesystem_error);
    EXPECT_TRUE(RenameReplacing(m_folder / "new", m_folder / "old"));
    // The first call moved "new" away, so there is nothing left to rename.
    EXPECT_FALSE(RenameReplacing(m_folder / "new", m_folder / "old"));
    EXPECT_EQ(ReadWholeFile(m_folder / "old").second, "new");
    ASSERT_EQ(mkfifo((m_folder / "pipe").c_str(), 0600), 0);
    // A plain rename would replace the pipe; RenameReplacing refuses and leaves it.
    EXPECT_FALSE(RenameReplacing(m_folder / "old", m_folder / "pipe"));
    RemovePath(m_folder / "old");
    // Removing what is already gone is no error, but "a" still holds "b", and RemovePath does not
    // empty folders.
    RemovePath(m_folder / "old");
    EXPECT_THROW(RemovePath(m_folder / "a"), fs::filesystem_error);
}

TEST_F(Files, AFolderBelongsToOneProcess)
{
    EXPECT_EQ(LockDirectory(m_folder / "missing", ".lock"), DirectoryLockResult::CannotOpenLockFile);
    // With true as the last argument the lock is only tried and not kept, so the other process can
    // still get it.
    EXPECT_EQ(LockDirectory(m_folder, ".lock", true), DirectoryLockResult::Success);
    EXPECT_EQ(LockFromAnotherProcess(), DirectoryLockResult::Success);
    EXPECT_EQ(LockDirectory(m_folder, ".lock"), DirectoryLockResult::Success);
    // Locking again in the same process succeeds, because the folder is already on record as held.
    EXPECT_EQ(LockDirectory(m_folder, ".lock"), DirectoryLockResult::Success);
    EXPECT_EQ(LockFromAnotherProcess(), DirectoryLockResult::LockFailed);
    ReleaseDirectoryLock(m_folder, ".lock");
    EXPECT_EQ(LockFromAnotherProcess(), DirectoryLockResult::Success);

    // This lock is taken without LockDirectory's record, so the two collide even within one
    // process.
    ExclusiveFileLock other{m_folder / ".lock"};
    ASSERT_TRUE(other.TryLock());
    const CapturedLog log;
    EXPECT_EQ(LockDirectory(m_folder, ".lock"), DirectoryLockResult::LockFailed);
    EXPECT_TRUE(log.Shows("Error while attempting to lock directory " + m_folder.native() + ": "));
}

TEST_F(Files, DiskSpaceKeepsAReserve)
{
    EXPECT_TRUE(HasEnoughDiskSpace(m_folder));
    // Adding the reserve to a number this large would wrap round to a small one, and the answer
    // must still be no.
    EXPECT_FALSE(HasEnoughDiskSpace(m_folder, UINT64_MAX - 1));
}

TEST(Permissions, NamesAndTexts)
{
    EXPECT_EQ(PermissionsToText(fs::perms::none), "---------");
    EXPECT_EQ(PermissionsToText(fs::perms{0777}), "rwxrwxrwx");
    EXPECT_EQ(PermissionsToText(ParsePermissionsName("group").value()), "rw-r-----");
    EXPECT_EQ(ParsePermissionsName("Owner"), std::nullopt);
}

TEST(Limits, OpenFilesRiseToTheHardLimit)
{
    rlimit before;
    getrlimit(RLIMIT_NOFILE, &before);
    // Only the soft limit is lowered. The hard limit stays, so raising the soft one again needs no
    // privileges.
    rlimit low{64, before.rlim_max};
    setrlimit(RLIMIT_NOFILE, &low);
    // 64 is already more than was asked for and is left alone, while 100 is not reached yet and
    // raises the limit.
    EXPECT_EQ(RaiseOpenFileLimit(32), 64);
    EXPECT_EQ(RaiseOpenFileLimit(100), 100);
    // The limit applies to the whole process, so tests that run later would feel it.
    setrlimit(RLIMIT_NOFILE, &before);
}

} // namespace
