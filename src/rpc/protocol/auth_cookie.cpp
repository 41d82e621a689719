#include "rpc/protocol/auth_cookie.h"

#include "common/args.h"
#include "common/config_file.h"
#include "logging/logger.h"
#include "system/files.h"
#include "system/random.h"
#include "util/hex.h"
#include "util/paths.h"

#include <array>
#include <atomic>
#include <fstream>
#include <string_view>
#include <system_error>

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

namespace fs = std::filesystem;

namespace {

std::atomic<bool> g_cookie_generated{false};

std::string NewCookie()
{
    std::array<unsigned char, 32> password;
    FillStrongRandomBytes(password);
    return std::string{AUTH_COOKIE_USER} + ":" + BytesToHex(password);
}

// Opens a file that nobody else may read, not even if it was there before.
int OpenPrivateFile(const fs::path& path)
{
    const int file = open(path.c_str(), O_WRONLY | O_CREAT | O_TRUNC | O_CLOEXEC, 0600);
    struct stat status;
    const bool is_safe =
        file >= 0 && fstat(file, &status) == 0 && (!S_ISREG(status.st_mode) || fchmod(file, 0600) == 0);
    if (is_safe) return file;
    if (file >= 0) close(file);
    return -1;
}

bool WriteAndClose(int file, std::string_view text)
{
    while (!text.empty()) {
        const ssize_t written = write(file, text.data(), text.size());
        if (written <= 0) break;
        text.remove_prefix(written);
    }
    return close(file) == 0 && text.empty();
}

bool WriteCookieFile(const fs::path& temporary_path, const std::string& cookie)
{
    const int file = OpenPrivateFile(temporary_path);
    if (file < 0) {
        LOG_WARNING("Unable to open cookie authentication file %s for writing\n",
                    PathToUtf8String(temporary_path));
        return false;
    }
    if (WriteAndClose(file, cookie)) return true;
    LOG_WARNING("Unable to write cookie authentication file %s\n", PathToUtf8String(temporary_path));
    std::error_code ignored;
    fs::remove(temporary_path, ignored);
    return false;
}

} // namespace

fs::path AuthCookieFilePath(bool temporary)
{
    fs::path path = g_process_args.OptionPath("-rpccookiefile", ".cookie");
    if (path.empty()) return {};
    if (temporary) path += ".tmp";
    return ResolveConfigPath(g_process_args, path, /*per_network=*/true);
}

bool GenerateAuthCookie(std::string* cookie, std::optional<fs::perms> permissions)
{
    const fs::path temporary_path = AuthCookieFilePath(/*temporary=*/true);
    if (temporary_path.empty()) return true;

    std::string new_cookie = NewCookie();
    if (!WriteCookieFile(temporary_path, new_cookie)) return false;

    const fs::path path = AuthCookieFilePath();
    if (!RenameReplacing(temporary_path, path)) {
        LOG_WARNING("Unable to rename cookie authentication file %s to %s\n",
                    PathToUtf8String(temporary_path), PathToUtf8String(path));
        return false;
    }
    std::error_code error;
    if (permissions) fs::permissions(path, *permissions, error);
    if (error) {
        LOG_WARNING("Unable to set permissions on cookie authentication file %s\n", PathToUtf8String(path));
        return false;
    }
    g_cookie_generated = true;
    LOG_INFO("Generated RPC authentication cookie %s\n", PathToUtf8String(path));
    LOG_INFO("Permissions used for cookie: %s\n", PermissionsToText(fs::status(path, error).permissions()));
    if (cookie) *cookie = std::move(new_cookie);
    return true;
}

bool ReadAuthCookie(std::string* cookie)
{
    const fs::path path = AuthCookieFilePath();
    if (path.empty()) return true;
    std::ifstream file{path};
    if (!file.is_open()) return false;
    std::string line;
    std::getline(file, line);
    if (cookie) *cookie = std::move(line);
    return true;
}

void DeleteAuthCookie()
{
    if (!g_cookie_generated) return;
    try {
        fs::remove(AuthCookieFilePath());
    } catch (const fs::filesystem_error& error) {
        LOG_INFO("%s: Unable to remove random auth cookie file: %s\n", __func__, FilesystemErrorText(error));
    }
}
