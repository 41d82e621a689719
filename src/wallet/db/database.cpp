/*
 * Tells the format of a wallet from the size and first bytes of its data file, then hands the path
 * to the matching backend. OpenWalletDatabase() probes a path for both formats, weighs the result
 * against the options and ends in OpenInFormat(); ListDatabases() runs the same two probes over a
 * directory tree. Both probes read through ReadUnlessOpen(), since closing a descriptor of a file
 * that SQLite has open here would drop its locks. Failures of opening are returned as null with
 * status and error set, while the listing logs them and goes on.
 */
#include "wallet/db/database.h"

#include "common/args.h"
#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "util/byte_order.h"
#include "util/error_text.h"
#include "util/paths.h"
#include "wallet/db/bdb.h"
#include "wallet/db/bdb_file_reader.h"
#include "wallet/db/open_files.h"
#include "wallet/db/sqlite.h"

#include <algorithm>
#include <array>
#include <cerrno>
#include <cstring>

#include <unistd.h>

namespace fs = std::filesystem;

namespace wallet {
namespace {

// Reaches to the end of SQLite's application id.
using FileStart = std::array<unsigned char, 72>;

constexpr size_t BTREE_MAGIC_OFFSET = 12;
constexpr uint64_t BTREE_MIN_SIZE = 4096;
// The length is given because the zero at the end belongs to the magic: 15 characters and the zero
// make 16. Without it the view would stop before the zero.
constexpr std::string_view SQLITE_MAGIC{"SQLite format 3\0", 16};
constexpr size_t SQLITE_APPLICATION_ID_OFFSET = 68;
constexpr uint64_t SQLITE_MIN_SIZE = 512;

// None when the file is missing, too small or not to be read.
std::optional<FileStart> ReadFileStart(const fs::path& path, uint64_t min_size, const char* caller)
{
    std::error_code error;
    if (!fs::exists(fs::status(path, error))) return std::nullopt;
    const uint64_t size = fs::file_size(path, error);
    if (error) {
        LOG_INFO("%s: %s %s\n", caller, error.message(), PathToUtf8String(path));
        return std::nullopt;
    }
    if (size < min_size) return std::nullopt;

    std::FILE* file = OpenFileAtPath(path, "rb");
    if (!file) return std::nullopt;
    FileStart start{};
    // Both minimum sizes are above the 72 bytes wanted, so a short read means that reading failed
    // or that the file shrank after its size was taken.
    const bool complete = std::fread(start.data(), 1, start.size(), file) == start.size();
    std::fclose(file);
    if (!complete) return std::nullopt;
    return start;
}

// The format is passed apart from the options because it may be the caller's default, with
// options.required_format empty.
std::unique_ptr<WalletDatabase> OpenInFormat(WalletFileFormat format, const fs::path& wallet_path,
                                             const WalletDatabaseOptions& options,
                                             WalletDatabaseStatus& status, bilingual_str& error)
{
    switch (format) {
    case WalletFileFormat::Sqlite: return OpenSQLiteDatabase(wallet_path, options, status, error);
    case WalletFileFormat::BerkeleyReadOnly:
        return OpenBerkeleyRODatabase(wallet_path, options, status, error);
    case WalletFileFormat::Berkeley:
    case WalletFileFormat::BerkeleySwapped: break;
    }
    return OpenBerkeleyDatabase(wallet_path, options, status, error);
}

// Which of the formats that a stored Berkeley DB file can be opened in was asked for.
bool IsBerkeleyReader(WalletFileFormat format)
{
    // BerkeleySwapped is left out: requiring it for a stored wallet ends in BadFormat, while for a
    // new one it reaches OpenInFormat().
    return format == WalletFileFormat::Berkeley || format == WalletFileFormat::BerkeleyReadOnly;
}

// Adds the entry to the list if it is a wallet, under its path relative to the wallet directory. A
// directory "a/b" with a data file in it becomes "a/b". Files count only at the top level, because
// "a/b/wallet.dat" is already found through its directory.
void ClassifyEntry(const fs::directory_entry& entry, const fs::path& wallet_directory,
                   std::vector<std::pair<fs::path, std::string>>& wallets)
{
    const fs::path& path = entry.path();
    const fs::path relative = path.lexically_relative(wallet_directory);
    if (entry.is_directory()) {
        if (IsBDBFile(BerkeleyDataFilePath(path))) {
            wallets.emplace_back(relative, "bdb");
        } else if (IsSQLiteFile(SqliteDataFilePath(path))) {
            wallets.emplace_back(relative, "sqlite");
        }
        return;
    }

    // Old Berkeley DB wallets are files beside the directories of the others.
    const bool top_level = !relative.has_parent_path();
    if (!top_level || !fs::is_regular_file(entry.symlink_status()) || path.extension() == ".bak") return;
    // The wallet that lies in the wallet directory itself is listed with an empty path. Other
    // Berkeley DB files keep their names. An SQLite file must be called wallet.dat, the one name
    // that SqliteDataFilePath() leads to.
    const bool unnamed = path.filename() == "wallet.dat";
    if (IsBDBFile(path)) {
        wallets.emplace_back(unnamed ? fs::path{} : relative, "bdb");
    } else if (unnamed && IsSQLiteFile(path)) {
        wallets.emplace_back(fs::path{}, "sqlite");
    }
}

// An entry that cannot be read costs only itself, which a recursive_directory_iterator does not offer.
void ScanDirectory(const fs::path& directory, const fs::path& wallet_directory,
                   std::vector<std::pair<fs::path, std::string>>& wallets)
{
    std::error_code error;
    fs::directory_iterator entry{directory, error};
    if (error && directory != wallet_directory) {
        LOG_INFO("ListDatabases: %s %s -- skipping.\n", error.message(), PathToUtf8String(directory));
    }
    while (!error && entry != fs::directory_iterator{}) {
        try {
            // A directory that is a wallet is still searched for further ones below it.
            ClassifyEntry(*entry, wallet_directory, wallets);
            // Asks about the entry itself, not the target of a link. Linked directories can be
            // listed as wallets but are not entered, so a link to a parent cannot make the
            // recursion endless.
            if (fs::is_directory(entry->symlink_status())) {
                ScanDirectory(entry->path(), wallet_directory, wallets);
            }
        } catch (const std::exception& failure) {
            LOG_INFO("ListDatabases: Error scanning %s: %s\n", PathToUtf8String(entry->path()),
                     failure.what());
        }
        // Stands outside the try block so that the loop moves on after an entry that threw. An
        // error here ends the scan of this directory only.
        entry.increment(error);
        if (error) LOG_INFO("ListDatabases: %s %s\n", error.message(), PathToUtf8String(directory));
    }
}

} // namespace

void ReadWalletDatabaseOptions(const ArgsManager& args, WalletDatabaseOptions& options)
{
    options.unsafe_sync = args.OptionBool("-unsafesqlitesync", options.unsafe_sync);
    // The option is the opposite of the field, so default and result are both negated:
    // shared_memory true gives the default false, which comes back as true.
    options.shared_memory = !args.OptionBool("-privdb", !options.shared_memory);
    options.max_log_mb = args.OptionInt("-dblogsize", options.max_log_mb);
}

// With the operator below, makes a prefix equivalent to each key that begins with it, so that
// these keys form one range in byte order. For the prefix 61 62, the key 61 62 63 is neither less
// nor greater, while the key 61 comes before it. An empty prefix is equivalent to every key. The
// size is tested first because an empty span may hold a null pointer, which memcmp() must not get.
bool operator<(BytePrefix prefix, std::span<const unsigned char> key)
{
    const size_t size = std::min(prefix.prefix.size(), key.size());
    return size > 0 && std::memcmp(prefix.prefix.data(), key.data(), size) < 0;
}

bool operator<(std::span<const unsigned char> key, BytePrefix prefix)
{
    const size_t size = std::min(prefix.prefix.size(), key.size());
    const int order = size > 0 ? std::memcmp(key.data(), prefix.prefix.data(), size) : 0;
    // A key that ends inside the prefix sorts before it; the other operator needs no such case, as
    // a longer key counts as equivalent.
    return order < 0 || (order == 0 && key.size() < prefix.prefix.size());
}

std::unique_ptr<WalletDatabase> OpenWalletDatabase(const fs::path& wallet_path,
                                                   const WalletDatabaseOptions& options,
                                                   WalletDatabaseStatus& status, bilingual_str& error)
{
    const std::string path_text = PathToUtf8String(wallet_path);
    const auto fail = [&](WalletDatabaseStatus why, const std::string& text) {
        status = why;
        error = UntranslatedString(text);
        return nullptr;
    };
    const auto load_failure = [&](const char* reason) {
        return tinyformat::formatString("Failed to load database path '%s'. %s", path_text, reason);
    };

    bool exists = false;
    try {
        // A link counts as existing even when its target is gone. A missing path is no error here;
        // the exception comes when the path cannot be examined, for example for lack of
        // permission.
        exists = fs::exists(fs::symlink_status(wallet_path));
    } catch (const fs::filesystem_error& failure) {
        return fail(WalletDatabaseStatus::BadPath,
                    tinyformat::formatString("Failed to access database path '%s': %s", path_text,
                                             FilesystemErrorText(failure)));
    }
    if (!exists && options.must_exist) {
        return fail(WalletDatabaseStatus::NotFound, load_failure("Path does not exist."));
    }

    const bool is_berkeley = exists && IsBDBFile(BerkeleyDataFilePath(wallet_path));
    const bool is_sqlite = exists && IsSQLiteFile(SqliteDataFilePath(wallet_path));
    if (is_berkeley && is_sqlite) {
        return fail(WalletDatabaseStatus::BadFormat, load_failure("Data is in ambiguous format."));
    }
    // No wallet was recognised. Unless must_exist is set, that is the way to a new one, also when
    // the path exists, such as an empty directory.
    if (!is_berkeley && !is_sqlite) {
        if (exists && options.must_exist) {
            // A file that root has copied here, say, is as good as ever.
            if (access(BerkeleyDataFilePath(wallet_path).c_str(), R_OK) != 0 && errno != ENOENT) {
                return fail(WalletDatabaseStatus::BadPath,
                            tinyformat::formatString("Failed to access database path '%s': %s", path_text,
                                                     ErrnoText(errno)));
            }
            // Also reached for a directory without wallet.dat: access() then reports ENOENT, which
            // is no lack of permission.
            return fail(WalletDatabaseStatus::BadFormat, load_failure("Data is not in recognized format."));
        }
        return OpenInFormat(options.required_format.value_or(WalletFileFormat::Berkeley), wallet_path,
                            options, status, error);
    }

    if (options.must_create) {
        return fail(WalletDatabaseStatus::AlreadyExists,
                    tinyformat::formatString("Failed to create database path '%s'. Database already exists.",
                                             path_text));
    }
    // Without a required format the file decides. With one, the file must already have it, as
    // nothing is converted here: Sqlite required for a Berkeley DB file gives BadFormat, but
    // BerkeleyReadOnly is accepted.
    const auto format =
        options.required_format.value_or(is_sqlite ? WalletFileFormat::Sqlite : WalletFileFormat::Berkeley);
    if (is_sqlite ? format != WalletFileFormat::Sqlite : !IsBerkeleyReader(format)) {
        return fail(WalletDatabaseStatus::BadFormat, load_failure("Data is not in required format."));
    }
    return OpenInFormat(format, wallet_path, options, status, error);
}

// A path that is no regular file, or does not exist yet, is taken as the wallet's directory, so a
// new wallet gets a directory of its own.
fs::path BerkeleyDataFilePath(const fs::path& wallet_path)
{
    std::error_code ignored;
    return fs::is_regular_file(wallet_path, ignored) ? wallet_path : wallet_path / "wallet.dat";
}

// Has no case for single files: if the path is itself a file, the result names something below a
// file, which cannot exist, and IsSQLiteFile() says no.
fs::path SqliteDataFilePath(const fs::path& wallet_path) { return wallet_path / "wallet.dat"; }

bool IsBDBFile(const fs::path& file)
{
    std::optional<FileStart> start;
    ReadUnlessOpen(file, [&] { start = ReadFileStart(file, BTREE_MIN_SIZE, "IsBDBFile"); });
    if (!start) return false;
    const unsigned char* magic = start->data() + BTREE_MAGIC_OFFSET;
    // The number is stored in the byte order of the file, so 0x00053162 may stand there as 62 31
    // 05 00 or as 00 05 31 62.
    return ReadLittleEndian32(magic) == BTREE_MAGIC || ReadBigEndian32(magic) == BTREE_MAGIC;
}

bool IsSQLiteFile(const fs::path& file)
{
    std::optional<FileStart> start;
    if (!ReadUnlessOpen(file, [&] { start = ReadFileStart(file, SQLITE_MIN_SIZE, "IsSQLiteFile"); })) {
        // Only SQLite wallets are entered as open, so the answer is known without reading.
        // IsBDBFile() says no for the same file.
        return true;
    }
    // The application id, bytes 68 to 71, must be the message start of the active chain. A wallet
    // made for another chain is therefore not recognised, neither in the list nor on opening.
    return start && std::equal(SQLITE_MAGIC.begin(), SQLITE_MAGIC.end(), start->begin()) &&
           std::ranges::equal(GetChainParams().messageStart,
                              std::span{*start}.subspan(SQLITE_APPLICATION_ID_OFFSET, 4));
}

// The directory is passed twice: the first changes with the recursion, the second stays the base
// of the relative paths. The order is that of the directory iterator, unsorted.
std::vector<std::pair<fs::path, std::string>> ListDatabases(const fs::path& wallet_directory)
{
    std::vector<std::pair<fs::path, std::string>> wallets;
    ScanDirectory(wallet_directory, wallet_directory, wallets);
    return wallets;
}

} // namespace wallet
