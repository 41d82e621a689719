#include "wallet/wallet_files.h"

#include "common/args.h"
#include "system/files.h"
#include "util/paths.h"
#include "wallet/db/sqlite.h"
#include "wallet/wallet.h"

#include <cstdio>
#include <system_error>
#include <utility>

#include <fcntl.h>

namespace fs = std::filesystem;

namespace wallet {

namespace {

fs::path UnfinishedPath(fs::path data_file) { return data_file += ".migrating"; }

} // namespace

fs::path GetWalletDirectory()
{
    std::error_code error;
    if (g_process_args.IsOptionSet("-walletdir")) {
        fs::path chosen = g_process_args.OptionPath("-walletdir");
        return fs::is_directory(chosen, error) ? chosen : fs::path{};
    }
    const fs::path data_directory = g_process_args.DataDirectory(/*per_network=*/true);
    fs::path wallets = data_directory / "wallets";
    return fs::is_directory(wallets, error) ? wallets : data_directory;
}

util::Outcome<fs::path> ResolveWalletPath(const std::string& name)
{
    const fs::path directory = GetWalletDirectory();
    const fs::path named = PathFromUtf8String(name);
    const fs::path path = AbsolutePathJoin(directory, named);
    std::error_code error;
    const fs::file_type type = fs::symlink_status(path, error).type();
    // A migration was killed in the moment when neither the old file nor its folder had the name.
    if (const fs::path folder = UnfinishedPath(path);
        type == fs::file_type::not_found && fs::exists(SqliteDataFilePath(folder), error)) {
        RenameReplacing(folder, path);
    }
    const bool usable = type == fs::file_type::not_found || type == fs::file_type::directory ||
                        (type == fs::file_type::symlink && fs::is_directory(path, error)) ||
                        (type == fs::file_type::regular && named.filename() == named);
    if (usable) return path;
    return UntranslatedString(tinyformat::formatString(
        "Invalid -wallet path '%s'. -wallet path should point to a directory where wallet.dat and "
        "database/log.?????????? files can be stored, a location where such a directory could be created, or "
        "(for backwards compatibility) the name of an existing data file in -walletdir (%s)",
        name, QuotedPathText(directory)));
}

std::unique_ptr<WalletDatabase> OpenWalletDatabaseByName(const std::string& name,
                                                         const WalletDatabaseOptions& options,
                                                         WalletDatabaseStatus& status, bilingual_str& error)
{
    const util::Outcome<fs::path> path = ResolveWalletPath(name);
    if (!path) {
        status = WalletDatabaseStatus::BadPath;
        error = OutcomeErrorText(path);
        return nullptr;
    }
    return OpenWalletDatabase(*path, options, status, error);
}

bool CWallet::BackupToFile(const std::string& destination)
{
    const UniqueLock lock{m_wallet_mutex};
    // Or the copy would hold deleted keys, too, as they were before the wallet was encrypted.
    if (!RewriteIfDue(Database())) return false;
    // A backup that is restored looks for its missing transactions from here on.
    if (HasChain() && HasLastBlock()) StoreBestBlock(GetLastBlockHash());
    return Database().Backup(destination);
}

// ---- New files ----

namespace {

// Puts the folder, which gets the file as its wallet.dat, into the place of the file. The name leads to the
// old wallet all the time.
bool ReplaceByFolder(const fs::path& file, const fs::path& folder)
{
    const fs::path data_file = SqliteDataFilePath(folder);
    std::error_code error;
    fs::create_hard_link(file, data_file, error);
    if (error == std::errc::file_exists) return false;
    SyncDirectoryEntry(folder);
    if (!error && ::renameat2(AT_FDCWD, folder.c_str(), AT_FDCWD, file.c_str(), RENAME_EXCHANGE) == 0) {
        SyncDirectoryEntry(file.parent_path());
        // By now a second name of the old file.
        fs::remove(folder, error);
        SyncDirectoryEntry(file.parent_path());
        return true;
    }
    // Not every file system can swap them. If the program dies between the renames, ResolveWalletPath()
    // finishes.
    fs::remove(data_file, error);
    if (!RenameReplacing(file, data_file)) return false;
    if (RenameReplacing(folder, file)) return true;
    RenameReplacing(data_file, file);
    return false;
}

} // namespace

bool RemoveUnfinishedMigration(const fs::path& data_file)
{
    std::error_code error;
    const fs::path unfinished = UnfinishedPath(data_file);
    // Second names of the data file, from when it was to move into a folder.
    for (const fs::path& name : {SqliteDataFilePath(unfinished), UnfinishedPath(data_file.parent_path())}) {
        if (fs::equivalent(name, data_file, error)) fs::remove(name, error);
    }
    for (const fs::path& file : {UnfinishedPath(SqliteDataFilePath(unfinished)), unfinished}) {
        std::error_code journal_error;
        fs::remove(file.string() + "-journal", journal_error);
        fs::remove(file, error);
        if (!error) error = journal_error;
    }
    return !error;
}

UnfinishedWalletFile::UnfinishedWalletFile(const std::string& wallet_name)
    : m_path{AbsolutePathJoin(GetWalletDirectory(), PathFromUtf8String(wallet_name))},
      m_folder{BerkeleyDataFilePath(m_path) == m_path ? UnfinishedPath(m_path) : m_path}
{
    RemoveUnfinished();
}

bool UnfinishedWalletFile::RemoveUnfinished() const
{
    return RemoveUnfinishedMigration(BerkeleyDataFilePath(m_path));
}

bool UnfinishedWalletFile::Remove()
{
    if (m_kept) return true;
    bool removed = RemoveUnfinished();
    std::error_code error;
    if (std::exchange(m_published, false)) {
        fs::remove(SqliteDataFilePath(m_path), error);
        removed = removed && !error;
    }
    // Fails when there is more in it.
    if (std::exchange(m_made_directory, false)) fs::remove(m_folder, error);
    return removed;
}

std::unique_ptr<WalletDatabase> UnfinishedWalletFile::MakeDatabase(const WalletDatabaseOptions& options)
{
    std::error_code ignored;
    m_made_directory = !fs::exists(m_folder, ignored);
    return std::make_unique<SQLiteDatabase>(m_folder, UnfinishedPath(SqliteDataFilePath(m_folder)), options);
}

bool UnfinishedWalletFile::Publish()
{
    if (m_folder != m_path && !ReplaceByFolder(m_path, m_folder)) return false;
    const fs::path data_file = SqliteDataFilePath(m_path);
    m_published = RenameReplacing(UnfinishedPath(data_file), data_file);
    return m_published;
}

} // namespace wallet
