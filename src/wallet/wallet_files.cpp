#include "wallet/wallet_files.h"

#include "common/args.h"
#include "system/files.h"
#include "util/locks.h"
#include "util/paths.h"
#include "wallet/db/bdb_file_reader.h"
#include "wallet/db/sqlite.h"
#include "wallet/records/key_records.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <array>
#include <cstdio>
#include <iterator>
#include <set>
#include <span>
#include <stdexcept>
#include <system_error>
#include <utility>
#include <vector>

#include <fcntl.h>

namespace fs = std::filesystem;
using tinyformat::formatBilingual;

namespace wallet {

namespace {

constexpr const char* DIRECTORY_NAME = "wallets";

fs::path UnfinishedPath(fs::path data_file) { return data_file += ".migrating"; }

struct ClaimedPaths {
    Mutex mutex;
    std::set<fs::path> paths GUARDED_BY(mutex);
};

ClaimedPaths& Claimed()
{
    static ClaimedPaths claimed;
    return claimed;
}

bilingual_str InvalidPathError(const std::string& name, const fs::path& directory)
{
    return UntranslatedString(tinyformat::formatString(
        "Invalid -wallet path '%s'. -wallet path should point to a directory where wallet.dat and "
        "database/log.?????????? files can be stored, a location where such a directory could be created, or "
        "(for backwards compatibility) the name of an existing data file in -walletdir (%s)",
        name, QuotedPathText(directory)));
}

// A migration was killed in the moment when neither the old file nor its folder had the name.
void FinishMigration(const fs::path& path)
{
    std::error_code error;
    const fs::path folder = UnfinishedPath(path);
    if (!fs::exists(fs::symlink_status(path, error)) && fs::exists(SqliteDataFilePath(folder), error)) {
        RenameReplacing(folder, path);
    }
}

} // namespace

fs::path GetWalletDirectory()
{
    std::error_code error;
    if (g_process_args.IsOptionSet("-walletdir")) {
        fs::path chosen = g_process_args.OptionPath("-walletdir");
        return fs::is_directory(chosen, error) ? chosen : fs::path{};
    }
    const fs::path data_directory = g_process_args.DataDirectory(/*per_network=*/true);
    fs::path wallets = data_directory / DIRECTORY_NAME;
    if (fs::is_directory(wallets, error)) return wallets;
    // Wallets that are made elsewhere meanwhile would be missing once the link leads to its directory again.
    return fs::is_symlink(wallets, error) ? fs::path{} : data_directory;
}

bilingual_str MissingWalletDirectoryError()
{
    if (g_process_args.IsOptionSet("-walletdir")) {
        return formatBilingual(Tr("Specified -walletdir \"%s\" does not exist"),
                               PathToUtf8String(g_process_args.OptionPath("-walletdir")));
    }
    const fs::path link = g_process_args.DataDirectory(/*per_network=*/true) / DIRECTORY_NAME;
    std::error_code ignored;
    return formatBilingual(
        Tr("The wallet directory \"%s\" is a link to \"%s\", which does not exist. Is a disk not mounted?"),
        PathToUtf8String(link), PathToUtf8String(fs::read_symlink(link, ignored)));
}

util::Outcome<fs::path> CanonicalWalletPath(const std::string& name)
{
    const fs::path directory = GetWalletDirectory();
    if (directory.empty()) return MissingWalletDirectoryError();
    std::error_code error;
    // Once more, for a link that stands behind "missing/..".
    fs::path path = fs::weakly_canonical(AbsolutePathJoin(directory, PathFromUtf8String(name)), error);
    if (!error) path = fs::weakly_canonical(path, error);
    // Every function of the system would read a name up to its zero byte.
    if (error || name.find('\0') != std::string::npos) return InvalidPathError(name, directory);
    return path.has_filename() ? path : path.parent_path();
}

util::Outcome<fs::path> ResolveWalletPath(const std::string& name)
{
    util::Outcome<fs::path> path = CanonicalWalletPath(name);
    if (!path) return path;
    std::error_code error;
    const fs::file_type type = fs::symlink_status(*path, error).type();
    if (type == fs::file_type::not_found || type == fs::file_type::directory) return path;
    const fs::path folder = path->parent_path();
    const fs::path directory = GetWalletDirectory();
    if (type != fs::file_type::regular || !fs::equivalent(folder, directory, error)) {
        return InvalidPathError(name, directory);
    }
    // That of the wallet without a name.
    return *path == SqliteDataFilePath(folder) ? folder : path;
}

bool IsSameWallet(const std::string& name, const std::string& other_name)
{
    if (name == other_name) return true;
    const util::Outcome<fs::path> path = ResolveWalletPath(name);
    const util::Outcome<fs::path> other_path = ResolveWalletPath(other_name);
    return path && other_path && *path == *other_path;
}

fs::path PathOfWallet(const CWallet& wallet)
{
    const fs::path data_file = PathFromUtf8String(wallet.Database().FilePathText());
    const fs::path folder = data_file.parent_path();
    return data_file == SqliteDataFilePath(folder) ? folder : data_file;
}

WalletClaim::WalletClaim(WalletClaim&& other) noexcept : m_path{std::exchange(other.m_path, {})} {}

WalletClaim::~WalletClaim()
{
    if (m_path.empty()) return;
    const UniqueLock lock{Claimed().mutex};
    Claimed().paths.erase(m_path);
}

std::optional<WalletClaim> ClaimWallet(const std::string& name, WalletDatabaseStatus& status,
                                       bilingual_str& error)
{
    const util::Outcome<fs::path> path = ResolveWalletPath(name);
    if (!path) {
        status = WalletDatabaseStatus::BadPath;
        error = OutcomeErrorText(path);
        return {};
    }
    {
        const UniqueLock lock{Claimed().mutex};
        if (!Claimed().paths.insert(*path).second) {
            status = WalletDatabaseStatus::LoadFailed;
            error = TranslatedLiteralToBilingual(Tr("Wallet already loading."));
            return {};
        }
    }
    WalletClaim claim{*path};
    FinishMigration(*path);
    return claim;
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

namespace {

// No two wallets have the same one.
fs::path BackupFileName(const std::string& wallet_name)
{
    if (wallet_name.empty()) return "default_wallet.dat";
    if (wallet_name == "default_wallet") return "default%5Fwallet.dat";
    std::string name;
    for (const char c : wallet_name) {
        name += c == '/' ? std::string{"%2F"} : c == '%' ? std::string{"%25"} : std::string{c};
    }
    return PathFromUtf8String(name + ".dat");
}

// A key's record changes its type when the key is encrypted.
constexpr std::array<std::array<std::string_view, 2>, 6> KEY_TYPES{{
    {record_type::KEY, record_type::CRYPTED_KEY},
    {record_type::P2QR_KEY, record_type::CRYPTED_P2QR_KEY},
    {record_type::DESCRIPTOR_KEY, record_type::DESCRIPTOR_CRYPTED_KEY},
    // Coins of vaults and scripts are lost without these, too.
    {record_type::P2QR_MULTISIG, record_type::P2QR_MULTISIG},
    {record_type::REDEEM_SCRIPT, record_type::REDEEM_SCRIPT},
    {record_type::MASTER_KEY, record_type::MASTER_KEY},
}};

// Null when there is none. Throws std::runtime_error for whatever is no wallet.
std::unique_ptr<WalletDatabase> OpenEarlierBackup(const fs::path& file)
{
    std::error_code ignored;
    if (!fs::is_regular_file(file, ignored) || fs::file_size(file, ignored) == 0) return nullptr;
    if (IsBDBFile(file)) return std::make_unique<BerkeleyRODatabase>(file);
    return std::make_unique<SQLiteDatabase>(file.parent_path(), file, WalletDatabaseOptions{});
}

// Whether the file is the backup of another wallet, or of this one from a computer where it has got keys of
// its own, or from before some of its keys were damaged.
bool HasOtherKeys(const fs::path& file, WalletDatabase& database, bool is_damaged)
try {
    const std::unique_ptr<WalletDatabase> earlier = OpenEarlierBackup(file);
    if (!earlier) return false;
    const std::unique_ptr<DatabaseBatch> earlier_batch = earlier->NewBatch();
    const std::unique_ptr<DatabaseBatch> batch = database.NewBatch(/*flush_on_close=*/false);
    for (const auto& types : KEY_TYPES) {
        const auto has_key = [&](std::span<const unsigned char> name, const DataStream& contents) {
            return std::ranges::any_of(types, [&](std::string_view type) {
                DataStream key;
                key << type;
                key.write(name);
                DataStream own;
                return batch->ReadKey(std::move(key), own) &&
                       (!is_damaged || std::ranges::equal(own, contents));
            });
        };
        for (const std::string_view type : types) {
            DataStream prefix;
            prefix << type;
            const std::unique_ptr<DatabaseCursor> cursor = earlier_batch->GetNewCursorForPrefix(prefix);
            DataStream key;
            DataStream value;
            while (cursor && cursor->Next(key, value) == CursorStatus::Found) {
                if (!has_key(std::span{key}.subspan(prefix.size()), value)) return true;
                key.clear();
                value.clear();
            }
        }
    }
    return false;
} catch (const std::runtime_error&) {
    return true; // what cannot be read may have any
}

} // namespace

bool CWallet::BackupToFile(const std::string& destination)
{
    const UniqueLock lock{m_wallet_mutex};
    // Both would write the same unfinished file when two wallets are backed up under one name.
    static Mutex one_at_a_time;
    const UniqueLock turn{one_at_a_time};
    // Or the copy would hold deleted keys, too, as they were before the wallet was encrypted.
    if (!RewriteIfDue(Database())) return false;
    // A backup that is restored looks for its missing transactions from here on, unless older ones are missing.
    stateFlushed(ChainstateRole::NORMAL, {});
    fs::path path = PathFromUtf8String(destination);
    std::error_code ignored;
    if (fs::is_directory(path, ignored)) path /= BackupFileName(GetName());
    if (HasOtherKeys(path, Database(), HasDamagedP2QRKeys() || HasDamagedAddresses())) {
        WalletLogPrintf("%s may have keys that are not in this wallet, and is not replaced\n",
                        PathToUtf8String(path));
        return false;
    }
    return Database().Backup(PathToUtf8String(path));
}

// ---- New files ----

namespace {

constexpr std::string_view LOG_FOLDER = "database";
constexpr std::array<std::string_view, 5> WALLET_FILES{"wallet.dat", "wallet.dat-journal", LOG_FOLDER,
                                                       "db.log", ".walletlock"};

bool Exists(const fs::path& path)
{
    std::error_code ignored;
    return fs::exists(path, ignored);
}

void RemoveLogFiles(const fs::path& folder)
{
    std::error_code error;
    std::vector<fs::path> files;
    for (fs::directory_iterator entry{folder, error}; !error && entry != fs::directory_iterator{};
         entry.increment(error)) {
        if (entry->path().filename().string().starts_with("log.")) files.push_back(entry->path());
    }
    for (const fs::path& file : files) fs::remove(file, error);
}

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
    // Not every file system can swap them. If the program dies between the renames, ClaimWallet() finishes.
    fs::remove(data_file, error);
    if (!RenameReplacing(file, data_file)) return false;
    if (RenameReplacing(folder, file)) return true;
    RenameReplacing(data_file, file);
    return false;
}

} // namespace

NewWalletFiles::NewWalletFiles(const fs::path& wallet_path)
    : m_folder{wallet_path}, m_folder_existed{Exists(wallet_path)}
{
    std::ranges::copy_if(WALLET_FILES, std::inserter(m_old_files, m_old_files.end()),
                         [&](std::string_view name) { return Exists(m_folder / name); });
}

void NewWalletFiles::Remove() const
{
    if (!m_old_files.contains(LOG_FOLDER)) RemoveLogFiles(m_folder / LOG_FOLDER);
    std::error_code ignored;
    // Folders stay when there is more in them.
    for (const std::string_view name : WALLET_FILES) {
        if (!m_old_files.contains(name)) fs::remove(m_folder / name, ignored);
    }
    if (!m_folder_existed) fs::remove(m_folder, ignored);
}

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

UnfinishedWalletFile::UnfinishedWalletFile(const fs::path& wallet_path)
    : m_path{wallet_path}, m_folder{BerkeleyDataFilePath(m_path) == m_path ? UnfinishedPath(m_path) : m_path}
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
