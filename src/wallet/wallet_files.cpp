#include "wallet/wallet_files.h"

#include "common/args.h"
#include "interfaces/chain_interface.h"
#include "util/paths.h"
#include "wallet/wallet.h"

#include <system_error>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace wallet {

namespace {

struct StoredRecord {
    DataStream key;
    DataStream value;
};

// False when the database gives up before the end.
bool ReadAllRecords(WalletDatabase& database, std::vector<StoredRecord>& records, bilingual_str& error)
{
    const std::unique_ptr<DatabaseBatch> batch = database.NewBatch();
    const std::unique_ptr<DatabaseCursor> cursor = batch->GetNewCursor();
    if (!cursor) {
        error =
            TranslatedLiteralToBilingual(Tr("Error: Unable to begin reading all records in the database"));
        return false;
    }
    CursorStatus status;
    do {
        StoredRecord record;
        status = cursor->Next(record.key, record.value);
        if (status == CursorStatus::Found) records.push_back(std::move(record));
    } while (status == CursorStatus::Found);
    if (status == CursorStatus::Finished) return true;
    error = TranslatedLiteralToBilingual(Tr("Error: Unable to read all records in the database"));
    return false;
}

bool WriteAllRecords(WalletDatabase& database, std::vector<StoredRecord>& records)
{
    const std::unique_ptr<DatabaseBatch> batch = database.NewBatch();
    if (!batch->TxnBegin()) return false;
    for (StoredRecord& record : records) {
        if (!batch->WriteKey(std::move(record.key), std::move(record.value), /*overwrite=*/true)) {
            batch->TxnAbort();
            return false;
        }
    }
    return batch->TxnCommit();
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
    if (HasChain()) {
        const UniqueLock lock{m_wallet_mutex};
        // A backup that is restored looks for its missing transactions from here on.
        CBlockLocator locator;
        if (HasLastBlock()) chain().findBlock(m_last_block_processed, FoundBlock().locator(locator));
        if (!locator.vHave.empty()) WalletBatch{Database()}.WriteBestBlockRecord(locator);
    }
    return Database().Backup(destination);
}

bool CWallet::MigrateStorageToSQLite(bilingual_str& error)
{
    const UniqueLock lock{m_wallet_mutex};
    WalletLogPrintf("Migrating wallet storage database from BerkeleyDB to SQLite.\n");
    if (Database().FormatName() == "sqlite") {
        error = TranslatedLiteralToBilingual(Tr("Error: This wallet already uses SQLite"));
        return false;
    }
    std::vector<StoredRecord> records;
    if (!ReadAllRecords(Database(), records, error)) return false;

    const fs::path old_file = PathFromUtf8String(Database().FilePathText());
    Database().Close();
    std::error_code removal_error;
    if (!fs::remove(old_file, removal_error)) {
        error = UntranslatedString("Error: Unable to remove the old database: " + removal_error.message());
        return false;
    }

    WalletDatabaseOptions options;
    options.must_create = true;
    options.required_format = WalletFileFormat::Sqlite;
    WalletDatabaseStatus status;
    const fs::path new_path = AbsolutePathJoin(GetWalletDirectory(), PathFromUtf8String(m_name));
    std::unique_ptr<WalletDatabase> database = OpenWalletDatabase(new_path, options, status, error);
    if (!database) return false;
    m_database = std::move(database);
    if (WriteAllRecords(*m_database, records)) return true;

    m_database->Close();
    fs::remove(PathFromUtf8String(m_database->FilePathText()), removal_error);
    error = UntranslatedString("Error: Unable to write the records to the new database");
    return false;
}

} // namespace wallet
