/*
 * Turns the records that can still be read from a damaged wallet file into a fresh Berkeley DB
 * file, then swaps the two by name. The entry point checks the file type, takes the lock and opens
 * the environment, and the work then runs in three steps: collect records in memory, write them to
 * a side file, exchange the names. Until the exchange, the wallet's own name is not touched, so an
 * earlier failure only has the side file to remove. The error text, not the returned bool, tells
 * whether the exchange took place.
 */
#include "wallet/tool/salvage.h"

#include "system/files.h"
#include "util/clock.h"
#include "util/paths.h"
#include "wallet/db/bdb.h"
#include "wallet/db/bdb_environment.h"
#include "wallet/db/bdb_file_reader.h"
#include "wallet/db/database.h"
#include "wallet/db/file_backup.h"
#include "wallet/tool/salvaged_records.h"

#include <db_cxx.h>

#include <algorithm>
#include <string>
#include <system_error>
#include <utility>

namespace fs = std::filesystem;

namespace wallet {

namespace {

using tinyformat::formatString;

using Bytes = DataStream::Storage;

void Warn(std::vector<bilingual_str>& warnings, const std::string& text)
{
    warnings.push_back(UntranslatedString(text));
}

// The result points into `bytes` without a copy, so `bytes` must outlive it. Dbt takes no const
// pointer, hence the cast; a put only reads the data.
Dbt Wrap(const Bytes& bytes)
{
    return {const_cast<unsigned char*>(bytes.data()), static_cast<uint32_t>(bytes.size())};
}

// Stops at the first put that fails. With DB_NOOVERWRITE a key that is already there counts as a
// failure, so the keys must be unique. An empty list succeeds.
bool StoreRecords(Db& db, const SalvagedRecords& records)
{
    return std::ranges::all_of(records.kept, [&db](const auto& record) {
        Dbt key = Wrap(record.first);
        Dbt value = Wrap(record.second);
        return db.put(nullptr, &key, &value, DB_NOOVERWRITE) == 0;
    });
}

// At every moment the file's name leads to the old contents or to the new ones.
bool ReplaceKeepingBackup(const fs::path& replacement, const fs::path& file, const fs::path& backup)
{
    std::error_code error;
    fs::create_hard_link(file, backup, error);
    // That name belongs to an earlier backup, which must be neither overwritten nor removed.
    if (error == std::errc::file_exists) return false;
    // Not every file system has hard links.
    if (error && !BackUpDataFile(file, backup, backup.filename())) return false;
    SyncDirectoryEntry(file.parent_path());
    // The backup has to exist by now, since the rename takes this name away from the old contents.
    if (RenameReplacing(replacement, file)) return true;
    fs::remove(backup, error);
    return false;
}

// An error means that the file is as it was.
bool SalvageFile(const fs::path& file, bilingual_str& error, std::vector<bilingual_str>& warnings)
{
    const std::string name = PathToUtf8String(file);
    const SalvagedRecords records = SalvageRecords(file, warnings);
    if (!records.file_is_sound)
        Warn(warnings, "Salvage: Database salvage found errors, all data may not be recoverable.");
    if (!records.found_any) {
        error = UntranslatedString(formatString("Salvage(aggressive) found no records in %s.", name));
        return false;
    }

    const std::string salvaged = name + ".salvaged";
    // For wallet.dat at second 1700000000 this gives wallet.dat.1700000000.bak. A second run
    // within the same second gets the same name and is refused.
    const std::string backup = formatString("%s.%d.bak", name, GetMockableTimeSeconds());
    std::string failure;
    if (!WriteNewBerkeleyFile(PathFromUtf8String(salvaged), /*swap_byte_order=*/false,
                              [&records](Db& db) { return StoreRecords(db, records); })) {
        failure = formatString("Cannot create database file %s", salvaged);
    } else if (!ReplaceKeepingBackup(PathFromUtf8String(salvaged), file, PathFromUtf8String(backup))) {
        failure = formatString("Failed to rename %s to %s", name, backup);
    } else {
        if (!records.left_out.empty()) {
            Warn(warnings,
                 formatString("Only keys and scripts were saved. These are left out: %s. "
                              "\"rescanblockchain\" finds transactions again; the rest is still in %s",
                              records.left_out, backup));
        }
        // The new file is in place here, even for false. A damaged file whose keys all turned up
        // still gives false, with `error` left empty.
        return records.file_is_sound && !records.any_lost;
    }
    std::error_code ignored;
    fs::remove(PathFromUtf8String(salvaged), ignored);
    error = UntranslatedString(formatString("%s. The keys are still in %s", failure, name));
    return false;
}

} // namespace

bool SalvageWalletDatabase(const ArgsManager& args, const fs::path& wallet_path, bilingual_str& error,
                           std::vector<bilingual_str>& warnings)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(args, options);
    options.must_exist = true;
    options.required_format = WalletFileFormat::Berkeley;
    const fs::path data_file = BerkeleyDataFilePath(wallet_path);
    if (!IsBDBFile(data_file)) {
        // Says what is there instead.
        WalletDatabaseStatus status;
        OpenWalletDatabase(wallet_path, options, status, error);
        return false;
    }

    // The environment alone: as a wallet's database the file would be opened, and a damaged one refused.
    const UniqueLock lock{g_bdb_mutex};
    const auto environment = AcquireBerkeleyEnvironment(data_file.parent_path(), options.shared_memory);
    if (!environment->Open(error)) return false;
    const bool complete = SalvageFile(data_file, error, warnings);
    // The old file may need its log; the new one has none.
    if (error.untranslated.empty()) {
        environment->Flush(/*shutdown=*/true);
    } else {
        environment->Close();
    }
    return complete;
}

} // namespace wallet
