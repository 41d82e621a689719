/*
 * Checks the life of the cookie file through which local clients authenticate: made, read back,
 * replaced and deleted. The fixture points the data directory at a temporary one and fixes the
 * file mode mask, so that path and permissions are known.
 */
#include "rpc/protocol/auth_cookie.h"

#include "common/args.h"
#include "common/base_params.h"
#include "test/support/temporary_directory.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>
#include <string>

#include <sys/stat.h>

namespace fs = std::filesystem;

namespace {

class AuthCookie : public testing::Test
{
protected:
    // The mask belongs to the process, so the old one is kept and put back at the end. Under 022 a
    // new file would usually be readable by everyone, so 0600 has to be asked for.
    AuthCookie() : m_old_mask{umask(022)}
    {
        SelectBaseParams(ChainType::MAIN);
        g_process_args.ForceOption("-datadir", m_directory.Path());
        g_process_args.ForceOption("-rpccookiefile", "");
        // A path cached by an earlier test would still lead to its directory.
        g_process_args.ResetCachedPaths();
    }
    ~AuthCookie() override { umask(m_old_mask); }

    fs::path File() const { return m_directory.Path() / ".cookie"; }

    const TemporaryDirectory m_directory;
    const mode_t m_old_mask;
};

} // namespace

TEST_F(AuthCookie, IsPrivateAndGoneWithItsServer)
{
    std::string cookie;
    ASSERT_TRUE(GenerateAuthCookie(&cookie));
    EXPECT_TRUE(cookie.starts_with("__cookie__:"));
    // The user name with its colon has 11 characters, the secret 64.
    EXPECT_EQ(cookie.size(), 11 + 64);
    EXPECT_EQ(fs::file_size(File()), cookie.size());
    EXPECT_EQ(fs::status(File()).permissions(), fs::perms{0600});
    // The cookie is written under this name first and then moved into place.
    EXPECT_FALSE(fs::exists(m_directory.Path() / ".cookie.tmp"));

    std::string read;
    EXPECT_TRUE(ReadAuthCookie(&read));
    EXPECT_EQ(read, cookie);

    std::string second;
    ASSERT_TRUE(GenerateAuthCookie(&second, fs::perms{0640}));
    EXPECT_NE(second, cookie);
    EXPECT_EQ(fs::status(File()).permissions(), fs::perms{0640});

    DeleteAuthCookie();
    EXPECT_FALSE(fs::exists(File()));
    EXPECT_FALSE(ReadAuthCookie(&read));
}

TEST_F(AuthCookie, AFullDiskLeavesTheOldFile)
{
    std::ofstream{File()} << "old:cookie\nmore";
    // Opening /dev/full works, but writing to it fails for lack of space. The link leads the
    // temporary file there.
    fs::create_symlink("/dev/full", m_directory.Path() / ".cookie.tmp");
    std::string cookie;
    EXPECT_FALSE(GenerateAuthCookie(&cookie));
    EXPECT_TRUE(cookie.empty());
    ASSERT_TRUE(ReadAuthCookie(&cookie));
    // Reading stops at the end of the first line.
    EXPECT_EQ(cookie, "old:cookie");
    EXPECT_FALSE(fs::is_symlink(m_directory.Path() / ".cookie.tmp"));
}
