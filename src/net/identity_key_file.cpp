#include "net/identity_key_file.h"

#include "system/files.h"

#include <cstdio>
#include <system_error>

namespace {

bool WritePrivateFile(const std::filesystem::path& path, std::string_view content)
{
    // A file left behind by a crash may have other rights.
    std::error_code ignored;
    std::filesystem::remove(path, ignored);
    std::FILE* file = CreatePrivateFile(path);
    return file && WriteAndClose(file, content);
}

} // namespace

std::optional<std::string> ReadIdentityKey(const std::filesystem::path& path)
{
    std::error_code error;
    if (std::filesystem::symlink_status(path, error).type() == std::filesystem::file_type::not_found) {
        return std::string{};
    }
    auto [success, content] = ReadWholeFile(path);
    if (!success) return std::nullopt;
    return std::move(content);
}

bool SaveIdentityKey(const std::filesystem::path& path, std::string_view key)
{
    std::filesystem::path unfinished{path};
    unfinished += ".new";
    if (!WritePrivateFile(unfinished, key) || !RenameReplacing(unfinished, path)) {
        std::error_code ignored;
        std::filesystem::remove(unfinished, ignored);
        return false;
    }
    return true;
}
