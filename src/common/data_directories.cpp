#include "common/args.h"

#include "common/base_params.h"
#include "system/files.h"
#include "util/paths.h"

namespace fs = std::filesystem;

fs::path ArgsManager::OptionPath(std::string_view name, fs::path default_value) const
{
    if (IsOptionNegated(name)) return {};
    const std::string text = OptionString(name, "");
    if (text.empty()) return default_value;
    const fs::path path = PathFromUtf8String(text).lexically_normal();
    return path.has_filename() ? path : path.parent_path();
}

bool DataDirOptionIsValid(const ArgsManager& args)
{
    const fs::path path = args.OptionPath("-datadir");
    return path.empty() || fs::is_directory(fs::absolute(path));
}

fs::path DefaultDataDirectory()
{
    // Paths below the data directory must be absolute, even for a user without a home.
    const fs::path home = UserDataFolder();
    return (home.empty() ? fs::path{"/"} : home) / ".quorvane";
}

fs::path ArgsManager::DataDirectory(bool per_network) const
{
    const UniqueLock lock{m_mutex};
    fs::path& cache = per_network ? m_network_data_dir_cache : m_data_dir_cache;
    if (!cache.empty()) return cache;

    fs::path directory = OptionPath("-datadir");
    if (directory.empty()) {
        directory = DefaultDataDirectory();
    } else {
        directory = fs::absolute(directory);
        if (!fs::is_directory(directory)) return {};
    }
    if (per_network && !GetChainBaseParams().dataDir.empty()) directory /= GetChainBaseParams().dataDir;
    cache = directory;
    return cache;
}

fs::path ArgsManager::BlocksDirectory() const
{
    const UniqueLock lock{m_mutex};
    if (!m_blocks_dir_cache.empty()) return m_blocks_dir_cache;

    fs::path directory;
    if (IsOptionSet("-blocksdir")) {
        const fs::path path = OptionPath("-blocksdir");
        if (!fs::is_directory(path)) return {};
        directory = fs::absolute(path);
    } else {
        directory = DataDirectory(/*per_network=*/false);
        if (directory.empty()) return {};
    }
    directory = directory / GetChainBaseParams().dataDir / "blocks";
    CreateDirectoriesIfMissing(directory);
    m_blocks_dir_cache = directory;
    return directory;
}

void ArgsManager::ResetCachedPaths()
{
    const UniqueLock lock{m_mutex};
    m_data_dir_cache.clear();
    m_network_data_dir_cache.clear();
    m_blocks_dir_cache.clear();
}
