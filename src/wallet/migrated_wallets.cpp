/*
 * Builds the new wallets of a migration, each in an unfinished file of its own. MakeMainWallet
 * copies the legacy wallet's records except those of legacy types, opens the copy, unlocks it and
 * adds the spendable descriptors. MakeWatchingWallet starts from an empty database and makes a
 * wallet with private keys disabled. Both add their descriptors through Fill, in one transaction
 * under the wallet's mutex. Failures found here are thrown as MigrationFailure with a text for the
 * user.
 */
#include "wallet/migrated_wallets.h"

#include "util/paths.h"
#include "wallet/wallet.h"
#include "wallet/wallet_opening.h"

#include <algorithm>
#include <system_error>

namespace fs = std::filesystem;
using tinyformat::formatString;

namespace wallet {

namespace {

bool IsLegacyRecord(const DataStream& key)
{
    // Reading takes the type out of the stream, and the caller still has to write the whole key.
    DataStream copy{key};
    std::string type;
    copy >> type;
    return std::ranges::find(LEGACY_RECORD_TYPES, type) != LEGACY_RECORD_TYPES.end();
}

// A record that cannot be read throws; one that cannot be written gives false, which ends the
// transaction in MoveStorage.
bool CopyRecords(DatabaseCursor& source, WalletBatch& target)
{
    while (true) {
        DataStream key;
        DataStream value;
        const CursorStatus status = source.Next(key, value);
        if (status == CursorStatus::Finished) return true;
        if (status == CursorStatus::Failed) {
            throw MigrationFailure{"Error: Unable to read all records in the database"};
        }
        if (IsLegacyRecord(key)) continue;
        if (!target.Database().WriteKey(std::move(key), std::move(value), /*overwrite=*/true)) return false;
    }
}

void MoveStorage(const CWallet& legacy, WalletDatabase& target)
{
    if (legacy.Database().FormatName() != target.FormatName())
        legacy.WalletLogPrintf("Migrating wallet storage database from BerkeleyDB to SQLite.\n");
    const std::unique_ptr<DatabaseBatch> source = legacy.Database().NewBatch();
    const std::unique_ptr<DatabaseCursor> cursor = source->GetNewCursor();
    if (!cursor) throw MigrationFailure{"Error: Unable to begin reading all records in the database"};
    // The flags are written after the records, so that a copied record cannot bring the old flags
    // back. MakeMainWallet passes no creation flags, as the database already has them.
    const bool written = RunWithinTxn(target, "storage migration", [&](WalletBatch& batch) {
        // Until it has its keys the wallet is a blank one: nobody is to make others when it is loaded.
        return CopyRecords(*cursor, batch) &&
               batch.WriteFlagsRecord(legacy.WalletFlags() | WALLET_FLAG_DESCRIPTORS |
                                      WALLET_FLAG_BLANK_WALLET);
    });
    if (!written) throw MigrationFailure{"Error: Unable to write the records to the new database"};
}

void AddDescriptors(CWallet& wallet, WalletBatch& batch, const std::vector<MigratedDescriptor>& descriptors)
{
    for (const MigratedDescriptor& migrated : descriptors) {
        const uint256& id = migrated.descriptor.id;
        // Managers are found by their id, so it must be unique within the wallet. A second one
        // ends the migration rather than replace the first.
        if (wallet.KeyManagerById(id)) {
            throw MigrationFailure{
                "Error: Duplicate descriptors created during migration. Your wallet may be corrupted."};
        }
        DescriptorScriptPubKeyMan& manager = wallet.LoadDescriptorKeyManager(id, migrated.descriptor);
        for (const CKey& key : migrated.private_keys) {
            if (!manager.AddDescriptorKeyWithDB(batch, key, key.ComputePubKey())) {
                throw MigrationFailure{"Error: Unable to store the keys of the migrated wallet"};
            }
        }
        // After the keys, because the hardened steps of a derivation path need the private ones.
        manager.TopUpWithDB(batch);
    }
    if (!descriptors.empty()) wallet.ClearBlankFlag(batch);
}

void Fill(CWallet& wallet, const std::function<void(WalletBatch& batch)>& add)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    const bool stored = RunWithinTxn(wallet.Database(), "apply migration process", [&](WalletBatch& batch) {
        // What goes wrong in here must throw, since the function always answers true; a false
        // result comes from the transaction itself.
        add(batch);
        return true;
    });
    if (!stored) {
        throw MigrationFailure{
            formatString("Error: Unable to write data to disk for wallet %s", wallet.GetName())};
    }
}

// Removes a wallet that comes from a migration that was cut off, unless somebody has loaded it since.
void RemoveWalletLeftByMigration(const fs::path& path)
{
    WalletDatabaseOptions options;
    options.must_exist = true;
    options.required_format = WalletFileFormat::Sqlite;
    WalletDatabaseStatus status;
    bilingual_str error;
    std::unique_ptr<WalletDatabase> database = OpenWalletDatabase(path, options, status, error);
    // Without the record it may be a wallet that somebody uses, so it stays. MakeWatchingWallet
    // writes the record and RegisterWallet erases it.
    if (!database || !WalletBatch{*database}.HasDueRecord(record_type::MIGRATION_DUE)) return;
    // Closed first, since not every platform lets an open file be removed.
    database.reset();
    std::error_code ignored;
    fs::remove(SqliteDataFilePath(path), ignored);
    // Fails when there is more in it.
    fs::remove(path, ignored);
}

} // namespace

void UnlockForMigration(CWallet& wallet, const SecureText& passphrase)
{
    if (!wallet.IsKeysLocked() || wallet.UnlockWithPassphrase(passphrase)) return;
    if (passphrase.find('\0') == SecureText::npos) {
        throw MigrationFailure{
            "Error: Wallet decryption failed, the wallet passphrase was not provided or was incorrect."};
    }
    throw MigrationFailure{
        "Error: Wallet decryption failed, the wallet passphrase entered was incorrect. It contains a null "
        "character (ie - a zero byte). If the passphrase was set with an earlier version of this software, "
        "please try again with only the characters up to — but not including — the first null character."};
}

std::unique_ptr<MigratedWallet> MakeMainWallet(WalletContext& offline, const CWallet& legacy,
                                               const MigrationData& data, const SecureText& passphrase)
{
    auto made = std::make_unique<MigratedWallet>(legacy.GetName(), PathOfWallet(legacy));
    std::unique_ptr<WalletDatabase> database = made->file.MakeDatabase({});
    MoveStorage(legacy, *database);
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    made->wallet =
        MakeWallet(offline, made->name, std::move(database), /*creation_flags=*/0, error, warnings);
    if (!made->wallet) throw MigrationFailure{Tr("Wallet loading failed.") + UntranslatedString(" ") + error};

    CWallet& wallet = *made->wallet;
    // The new wallet is a separate object from the legacy one, so unlocking that one was not
    // enough. Must come before Fill, which stores private keys.
    UnlockForMigration(wallet, passphrase);
    const bool wants_new_keys = !wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS);
    Fill(wallet, [&](WalletBatch& batch) {
        wallet.RaiseMinVersion(LATEST_WALLET_VERSION, &batch);
        AddDescriptors(wallet, batch, data.spendable);
        // With the old master key the new chains are set up in the same transaction as the
        // descriptors. Without one, the call below takes no batch and waits until Fill has
        // finished. A wallet with private keys disabled gets neither.
        if (wants_new_keys && data.master_key) {
            wallet.SetupDescriptorScriptPubKeyMans(batch, *data.master_key);
        }
    });
    if (wants_new_keys && !data.master_key) wallet.SetupDescriptorScriptPubKeyMans();
    return made;
}

// Slashes at the end of the name are cut before the suffix is added: "savings/" keeps 7 characters
// and gives "savings_watchonly". For an empty name the search gives npos, which plus one is 0, so
// the suffix alone is the name.
std::unique_ptr<MigratedWallet> MakeWatchingWallet(WalletContext& offline, const CWallet& legacy,
                                                   const std::string& suffix,
                                                   const std::vector<MigratedDescriptor>& descriptors)
{
    // The other flags of the legacy wallet are dropped; those of a blank descriptor wallet without
    // private keys are set afresh below.
    constexpr uint64_t KEPT_FLAGS = WALLET_FLAG_AVOID_REUSE | WALLET_FLAG_KEY_ORIGIN_METADATA;
    // Beside the wallet, not in it, when the name ends with a slash.
    const std::string name = legacy.GetName().substr(0, legacy.GetName().find_last_not_of('/') + 1) + suffix;
    WalletDatabaseStatus status;
    bilingual_str error;
    std::optional<WalletClaim> claim = ClaimWallet(name, status, error);
    if (!claim) throw MigrationFailure{error};
    const fs::path path = claim->Path();
    RemoveWalletLeftByMigration(path);
    std::error_code ignored;
    // Checked after a leftover has been dealt with. A data file that is still there ends the
    // migration instead of being overwritten.
    if (fs::exists(BerkeleyDataFilePath(path), ignored)) {
        throw MigrationFailure{formatString("Wallet file creation failed: Failed to create database path "
                                            "'%s'. Database already exists.",
                                            PathToUtf8String(path))};
    }
    auto made = std::make_unique<MigratedWallet>(name, path);
    // Held as long as the made wallet, so that it can be loaded later under the same claim.
    made->claim.emplace(std::move(*claim));
    std::vector<bilingual_str> warnings;
    made->wallet = MakeWallet(offline, name, made->file.MakeDatabase({}),
                              WALLET_FLAG_DISABLE_PRIVATE_KEYS | WALLET_FLAG_BLANK_WALLET |
                                  WALLET_FLAG_DESCRIPTORS | (legacy.WalletFlags() & KEPT_FLAGS),
                              error, warnings);
    if (!made->wallet) throw MigrationFailure{"Wallet file creation failed: " + error.untranslated};
    Fill(*made->wallet, [&](WalletBatch& batch) {
        AddDescriptors(*made->wallet, batch, descriptors);
        // In the same transaction as the descriptors, so that the file has both or neither. If the
        // migration is cut off, the next attempt knows the file by this record.
        if (batch.WriteDueRecord(record_type::MIGRATION_DUE)) return;
        throw MigrationFailure{formatString("Error: Unable to write data to disk for wallet %s", name)};
    });
    return made;
}

} // namespace wallet
