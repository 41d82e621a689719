#include "wallet/wallet_files.h"

#include "common/args.h"
#include "interfaces/chain_interface.h"
#include "system/files.h"
#include "util/paths.h"
#include "wallet/db/sqlite.h"
#include "wallet/wallet.h"

#include <system_error>
#include <utility>

namespace fs = std::filesystem;

namespace wallet {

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
    if (HasChain()) {
        // A backup that is restored looks for its missing transactions from here on.
        CBlockLocator locator;
        if (HasLastBlock()) chain().findBlock(m_last_block_processed, FoundBlock().locator(locator));
        if (!locator.vHave.empty()) WalletBatch{Database()}.WriteBestBlockRecord(locator);
    }
    return Database().Backup(destination);
}

// ---- New files ----

namespace {

fs::path UnfinishedPath(fs::path data_file) { return data_file += ".migrating"; }

} // namespace

bool RemoveUnfinishedMigration(const fs::path& data_file)
{
    std::error_code error;
    std::error_code journal_error;
    const fs::path unfinished = UnfinishedPath(data_file);
    fs::path journal = unfinished;
    journal += "-journal";
    fs::remove(journal, journal_error);
    fs::remove(unfinished, error);
    return !error && !journal_error;
}

UnfinishedWalletFile::UnfinishedWalletFile(const std::string& wallet_name)
    : m_path{AbsolutePathJoin(GetWalletDirectory(), PathFromUtf8String(wallet_name))},
      m_data_file{BerkeleyDataFilePath(m_path)}, m_unfinished{UnfinishedPath(m_data_file)}
{
    RemoveUnfinished();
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
    if (std::exchange(m_made_directory, false)) fs::remove(m_path, error);
    return removed;
}

std::unique_ptr<WalletDatabase> UnfinishedWalletFile::MakeDatabase(const WalletDatabaseOptions& options)
{
    std::error_code ignored;
    m_made_directory = !fs::exists(m_path, ignored);
    return std::make_unique<SQLiteDatabase>(m_unfinished.parent_path(), m_unfinished, options);
}

bool UnfinishedWalletFile::Publish()
{
    std::error_code error;
    // Old wallets may be a file where new ones have a directory.
    if (fs::is_regular_file(m_path, error)) {
        fs::remove(m_path, error);
        m_made_directory = fs::create_directory(m_path, error);
    }
    m_published = RenameReplacing(m_unfinished, SqliteDataFilePath(m_path));
    return m_published;
}

} // namespace wallet
