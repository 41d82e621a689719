/*
 * Turns a legacy wallet into wallets with descriptors and tries to put the old state back when a
 * step fails. MigrateWalletToDescriptors claims the name, unloads the wallet if it is loaded and
 * drives a Migration: Run makes a backup, builds up to three new wallets without a chain and
 * publishes their files, then Load opens them in the real context. A failure in either leads to
 * Undo, which restores the old file if it was replaced and removes the new ones. A wallet that was
 * loaded before is then loaded again.
 */
#include "wallet/migration.h"

#include "common/args.h"
#include "interfaces/chain_interface.h"
#include "util/clock.h"
#include "util/paths.h"
#include "wallet/db/file_backup.h"
#include "wallet/due_search.h"
#include "wallet/migrated_wallets.h"
#include "wallet/migration_division.h"
#include "wallet/wallet.h"
#include "wallet/wallet_opening.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <stdexcept>
#include <system_error>
#include <utility>
#include <vector>

namespace fs = std::filesystem;

namespace wallet {

namespace {

constexpr const char* ALREADY_MIGRATED = "Error: This wallet is already a descriptor wallet";

MigrationFailure Failure(TranslatableText first, const bilingual_str& second)
{
    return MigrationFailure{first + (UntranslatedString(" ") + second)};
}

// ---- The legacy wallet ----

// False while it is scanning, or when somebody else has unloaded it.
bool Unload(WalletContext& context, WalletRef wallet, std::optional<bool> load_on_start)
{
    {
        // The reservation keeps a scan from starting while the wallet is taken out. The block ends
        // before the wallet is moved away, because the reserver refers to it.
        RescanReserver reserver{*wallet};
        if (!reserver.tryReserve()) return false;
        std::vector<bilingual_str> warnings;
        if (!UnregisterWallet(context, wallet, load_on_start, warnings)) return false;
    }
    WaitForWalletRelease(std::move(wallet));
    return true;
}

// Makes the file complete without its log, which the reader does not know, and mends old records. What goes
// wrong shows again when the file is read.
void BringUpToDate(WalletContext& offline, const std::string& name)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(*offline.args, options);
    options.must_exist = true;
    WalletDatabaseStatus status;
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    std::unique_ptr<WalletDatabase> database = OpenWalletDatabaseByName(name, options, status, error);
    if (database) {
        const WalletRef wallet =
            MakeWallet(offline, name, std::move(database), /*creation_flags=*/0, error, warnings);
        // For a loaded wallet this was asked before it was unloaded; here the file has to be
        // opened to know.
        if (wallet && !wallet->IsLegacy()) throw MigrationFailure{ALREADY_MIGRATED};
    } else if (status == WalletDatabaseStatus::AlreadyLoaded) {
        throw Failure(Tr("Wallet file verification failed."), error);
    }
}

// It holds all that was written of late, keys in the clear too, and nobody would remove it later: not even
// when the migrated wallet gets a passphrase.
void RemoveLog(const std::string& name)
{
    WalletDatabaseOptions options;
    options.must_exist = true;
    options.verify_on_open = false;
    WalletDatabaseStatus status;
    bilingual_str error;
    const std::unique_ptr<WalletDatabase> database = OpenWalletDatabaseByName(name, options, status, error);
    if (database) database->Close();
}

WalletRef OpenLegacyWallet(WalletContext& offline, const std::string& name)
{
    WalletDatabaseOptions options;
    options.must_exist = true;
    const util::Outcome<fs::path> path = ResolveWalletPath(name);
    // A Berkeley file is opened with the read-only reader, so that making the new wallets does not
    // write to it. For a file in another format the options stay at their defaults.
    if (path && IsBDBFile(BerkeleyDataFilePath(*path)))
        options.required_format = WalletFileFormat::BerkeleyReadOnly;
    WalletDatabaseStatus status;
    bilingual_str error;
    std::vector<bilingual_str> warnings;
    std::unique_ptr<WalletDatabase> database = OpenWalletDatabaseByName(name, options, status, error);
    if (!database) throw Failure(Tr("Wallet file verification failed."), error);
    WalletRef wallet = MakeWallet(offline, name, std::move(database), /*creation_flags=*/0, error, warnings);
    if (!wallet) throw Failure(Tr("Wallet loading failed."), error);
    return wallet;
}

MigrationData Describe(const CWallet& legacy)
{
    const UniqueLock lock{legacy.m_wallet_mutex};
    // Without this manager the data stays empty, which still makes a main wallet: it gets fresh
    // keys, unless private keys are disabled, and no watching wallet is made.
    const LegacyDataSPKM* keys = legacy.LegacyDataKeyManager();
    // There may be P2QR keys alone.
    if (!keys) return {};
    const QuorvaneP2QRScriptPubKeyMan* p2qr_keys = legacy.P2QRKeyManager();
    // Scripts that the P2QR manager counts as its own are left out. The mutex taken above is the
    // one that GetDescriptorsForLegacy asks its caller to hold.
    util::Outcome<MigrationData> data = GetDescriptorsForLegacy(
        *keys, [&](const CScript& script) { return p2qr_keys && p2qr_keys->IsMine(script) != ISMINE_NO; });
    if (data) return std::move(*data);
    throw MigrationFailure{OutcomeErrorText(data)};
}

// Opens the wallet in the real context under a claim that the caller already holds. A null result
// comes with the reason in the error.
WalletRef LoadAgain(WalletContext& context, const WalletClaim& claim, const std::string& name,
                    std::optional<bool> load_on_start, bilingual_str& error)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(*context.args, options);
    options.must_exist = true;
    WalletDatabaseStatus status;
    std::vector<bilingual_str> warnings;
    return LoadClaimedWallet(context, claim, name, load_on_start, options, status, error, warnings);
}

// ---- The migration ----

// The legacy wallet's file stays as it is until all new wallets are complete.
class Migration
{
public:
    // Context and claim are kept by reference and must outlive the object. Only the arguments go
    // into the offline context, so the wallets made in it have no chain until Load.
    Migration(WalletContext& context, const WalletClaim& claim, const std::string& name)
        : m_context{context}, m_claim{claim}, m_name{name}
    {
        m_offline.args = context.args;
    }

    void Run(bool was_loaded, const SecureText& passphrase)
    {
        if (!was_loaded) BringUpToDate(m_offline, m_name);
        RemoveLog(m_name);
        {
            // Lives in this block only: the legacy file must be closed when Publish puts the new
            // wallet into its place.
            const WalletRef legacy = OpenLegacyWallet(m_offline, m_name);
            if (legacy->HasLostMasterKey()) {
                throw MigrationFailure{
                    "Error: The master key of the wallet's encrypted keys is lost. Migrate a "
                    "backup that still has it."};
            }
            // Only who opens the wallet is told that coins may be missing.
            WalletBatch batch{legacy->Database()};
            if (m_context.chain && m_context.chain->hasPrunedBlocks() && IsSearchDue(batch)) {
                throw MigrationFailure{
                    "Error: A search for old coins was cut off in this wallet. Load the wallet, which goes "
                    "on with it, and then migrate it."};
            }
            BackUp(*legacy);
            // The legacy wallet is unlocked before it is described, as GetDescriptorsForLegacy
            // fails at a private key that does not decrypt. When the passphrase is wrong, Undo
            // removes the backup just made.
            UnlockForMigration(*legacy, passphrase);
            MakeWallets(*legacy, passphrase);
        }
        Publish();
    }

    // The main wallet comes last: others may get addresses from it at once, whose keys no undoing would keep.
    MigrationResult Load()
    {
        MigrationResult result;
        result.wallet_name = m_name;
        result.backup_path = m_backup;
        try {
            // The watching wallets follow the old one: if it is loaded on startup, they are added
            // to the setting. The main wallet keeps the name, so its entry needs no change.
            const std::optional<bool> load_on_start = IsLoadedOnStart() ? std::optional{true} : std::nullopt;
            result.watchonly_wallet = Load(m_watchonly, load_on_start);
            result.solvables_wallet = Load(m_solvables, load_on_start);
            result.wallet = Load(m_main, /*load_on_start=*/{});
        } catch (...) {
            // Only these two can be loaded here, since the main wallet is the last that can fail.
            // They are unloaded and taken off the startup setting before Undo removes their files.
            for (WalletRef* wallet : {&result.watchonly_wallet, &result.solvables_wallet}) {
                if (*wallet) Unload(m_context, std::move(*wallet), /*load_on_start=*/false);
            }
            throw;
        }
        // Only now are the files kept for good; a throw above leaves them to Undo.
        for (const auto* made : {&m_main, &m_watchonly, &m_solvables}) {
            if (*made) (*made)->file.Keep();
        }
        return result;
    }

    // Gives what could not be undone, as further lines of the error.
    bilingual_str Undo()
    {
        // Over the new wallet, which stays when that fails: one of them must have the name.
        if (m_old_file_is_replaced) {
            const bool restored =
                BackUpDataFile(m_backup, BerkeleyDataFilePath(m_old_file), m_old_file.filename());
            // In the main wallet's place there is now the restored old file or, if that failed,
            // the new one. Neither may be removed with the made wallet.
            m_main->file.Keep();
            if (!restored) {
                // The new main wallet stays, so its watching wallets stay with it, and the backup
                // is left for the user.
                for (const auto* made : {&m_watchonly, &m_solvables}) {
                    if (*made) (*made)->file.Keep();
                }
                return UntranslatedString("\nUnable to restore backup of wallet.");
            }
        }
        // The wallet has its own file again.
        std::error_code ignored;
        if (!m_backup.empty()) fs::remove(m_backup, ignored);
        bilingual_str problems;
        // Each wallet is closed before its file is removed, and the reset at the end gives up its
        // claim. A file that cannot be removed does not keep the others from being tried.
        for (auto* made : {&m_main, &m_watchonly, &m_solvables}) {
            if (!*made) continue;
            (*made)->wallet.reset();
            if (!(*made)->file.Remove())
                problems = UntranslatedString("\nUnable to cleanup failed migration");
            made->reset();
        }
        return problems;
    }

private:
    // Names the backup after the last part of the wallet's name and the time, and puts it beside
    // the old file. "savings" at time 1000 gives savings_1000.legacy.bak, or
    // savings_1001.legacy.bak if the first exists.
    void BackUp(CWallet& legacy)
    {
        const fs::path old_file = PathFromUtf8String(legacy.Database().FilePathText());
        std::string name = PathToUtf8String(PathFromUtf8String(m_name).filename());
        if (name.empty()) name = "default_wallet";
        fs::path backup;
        std::error_code ignored;
        int64_t time = GetMockableTimeSeconds();
        do {
            backup = old_file.parent_path() /
                     PathFromUtf8String(tinyformat::formatString("%s_%d.legacy.bak", name, time++));
        } while (fs::exists(backup, ignored));
        if (!legacy.BackupToFile(PathToUtf8String(backup))) {
            throw MigrationFailure{"Error: Unable to make a backup of your wallet"};
        }
        // Set only after the backup has succeeded: until then the empty path tells Undo that there
        // is nothing to remove.
        m_old_file = old_file;
        m_backup = backup;
    }

    void MakeWallets(const CWallet& legacy, const SecureText& passphrase)
    {
        const MigrationData data = Describe(legacy);
        // Each wallet goes into its member as soon as it is made, so that Undo reaches it when a
        // later step fails.
        m_main = MakeMainWallet(m_offline, legacy, data, passphrase);
        std::vector<CWallet*> watching;
        if (!data.watched.empty()) {
            legacy.WalletLogPrintf("Making a new watchonly wallet containing the watched scripts\n");
            m_watchonly = MakeWatchingWallet(m_offline, legacy, "_watchonly", data.watched);
            watching.push_back(m_watchonly->wallet.get());
        }
        if (!data.solvable.empty()) {
            legacy.WalletLogPrintf(
                "Making a new watchonly wallet containing the unwatched solvable scripts\n");
            m_solvables = MakeWatchingWallet(m_offline, legacy, "_solvables", data.solvable);
            watching.push_back(m_solvables->wallet.get());
        }
        if (!watching.empty()) DivideBetweenWallets(legacy, *m_main->wallet, watching);
        legacy.WalletLogPrintf("Wallet migration complete.\n");
    }

    // The main wallet comes last: until then the old file counts.
    void Publish()
    {
        for (const auto* made : {&m_solvables, &m_watchonly, &m_main}) {
            if (!*made) continue;
            (*made)->wallet.reset();
            // The watching wallets may already be in place when the main one fails. The flag below
            // is still false then, so Undo removes the new files and does not restore the old one.
            if ((*made)->file.Publish()) continue;
            throw MigrationFailure{"Error: Unable to put the migrated wallet into its place"};
        }
        m_old_file_is_replaced = true;
    }

    WalletRef Load(const std::unique_ptr<MigratedWallet>& made, std::optional<bool> load_on_start)
    {
        if (!made) return nullptr;
        bilingual_str error;
        // The main wallet has no claim of its own and uses the one taken for the whole migration.
        const WalletClaim& claim = made->claim ? *made->claim : m_claim;
        WalletRef wallet = LoadAgain(m_context, claim, made->name, load_on_start, error);
        if (!wallet) throw MigrationFailure{error};
        return wallet;
    }

    bool IsLoadedOnStart() const
    {
        if (!m_context.chain) return false;
        const std::vector<UniValue> names = m_context.chain->getEffectiveSettingsList("-wallet");
        return std::ranges::any_of(names, [this](const UniValue& name) {
            return name.IsString() && IsSameWallet(name.get_str(), m_name);
        });
    }

    WalletContext& m_context;
    const WalletClaim& m_claim;
    const std::string m_name;
    // Without a chain.
    WalletContext m_offline;
    fs::path m_old_file;
    fs::path m_backup;
    // From then on the backup is all that is left of it.
    bool m_old_file_is_replaced{false};
    std::unique_ptr<MigratedWallet> m_main;
    std::unique_ptr<MigratedWallet> m_watchonly;
    std::unique_ptr<MigratedWallet> m_solvables;
};

// Why the file of a wallet that is not loaded cannot be migrated; null when it can.
const char* FileProblem(const fs::path& path)
{
    std::error_code ignored;
    return fs::exists(BerkeleyDataFilePath(path), ignored) ? nullptr : "Error: Wallet does not exist";
}

} // namespace

util::Outcome<MigrationResult> MigrateWalletToDescriptors(const std::string& wallet_name,
                                                          const SecureText& passphrase,
                                                          WalletContext& context)
{
    WalletDatabaseStatus status;
    bilingual_str error;
    // Held until the function returns, across the time when the wallet is unloaded and its file is
    // exchanged.
    const std::optional<WalletClaim> claim = ClaimWallet(wallet_name, status, error);
    if (!claim) return error;
    WalletRef loaded = FindLoadedWallet(context, wallet_name);
    const bool was_loaded = loaded != nullptr;
    // It keeps the name under which others know it.
    const std::string name = was_loaded ? loaded->GetName() : wallet_name;
    if (loaded) {
        if (!loaded->IsLegacy()) return UntranslatedString(ALREADY_MIGRATED);
        if (!Unload(context, std::move(loaded), /*load_on_start=*/{})) {
            return UntranslatedString("Unable to unload the wallet before migrating");
        }
    } else {
        // Somebody may have unloaded the wallet a moment ago and still hold it, so its file is
        // looked at only after the release.
        WaitForLeavingWallet(wallet_name);
        if (const char* problem = FileProblem(claim->Path())) return UntranslatedString(problem);
    }

    Migration migration{context, *claim, name};
    // MigrationFailure is no std::exception and needs a handler of its own. Both handlers only
    // note the text; Undo runs after them.
    try {
        migration.Run(was_loaded, passphrase);
        return migration.Load();
    } catch (const MigrationFailure& failure) {
        error = failure.text;
    } catch (const std::exception& exception) {
        error = UntranslatedString(exception.what());
    }
    error += migration.Undo();
    if (was_loaded) {
        bilingual_str load_error;
        // Opens what now has the name: the old file or, when that could not be restored, the new
        // main wallet. A failure here is added to the first as a further line.
        if (!LoadAgain(context, *claim, name, /*load_on_start=*/{}, load_error)) {
            error += UntranslatedString("\n") + load_error;
        }
    }
    return error;
}

} // namespace wallet
