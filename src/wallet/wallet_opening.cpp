/*
 * Creates, loads and restores wallets, from a bare name to a CWallet that the rest of the program
 * can see. Creating, loading and restoring each take a WalletClaim on the name, hold it until they
 * return, and go on only when no wallet of that name is loaded or still leaving. Whatever they
 * open passes through MakeWallet, which reads settings and records, finishes a first set-up and
 * attaches the wallet to the chain. BringIntoService comes after that, so a wallet that fails
 * earlier is never registered. A failure comes back as a null wallet with its text in `error`,
 * while warnings gather in the caller's vector.
 */
#include "wallet/wallet_opening.h"

#include "common/args.h"
#include "interfaces/chain_interface.h"
#include "system/files.h"
#include "util/paths.h"
#include "util/version.h"
#include "wallet/db/file_backup.h"
#include "wallet/db/file_gate.h"
#include "wallet/db/open_files.h"
#include "wallet/db/sqlite.h"
#include "wallet/encryption.h"
#include "wallet/loaded_wallets.h"
#include "wallet/record_loading.h"
#include "wallet/waiting_transactions.h"
#include "wallet/wallet.h"
#include "wallet/wallet_files.h"

#include <algorithm>
#include <chrono>
#include <iterator>
#include <set>
#include <stdexcept>
#include <system_error>
#include <utility>

namespace fs = std::filesystem;
using tinyformat::formatBilingual;

namespace wallet {

namespace {

// Wallets that may rightly have no key managers: IsFirstRun does not take them for new on that
// ground, and SetUpNewWallet makes no keys for them unless they use an external signer.
constexpr uint64_t FLAGS_WITHOUT_KEYS = WALLET_FLAG_DISABLE_PRIVATE_KEYS | WALLET_FLAG_BLANK_WALLET;

bilingual_str Text(TranslatableText text) { return TranslatedLiteralToBilingual(text); }
// Two sentences.
bilingual_str Joined(TranslatableText first, const bilingual_str& second)
{
    return first + (UntranslatedString(" ") + second);
}

// What a bad result of reading the file means for the user; empty for a wallet that can be used.
bilingual_str LoadError(WalletLoadStatus status, const std::string& file)
{
    // Callers test only whether the untranslated text is empty, so a status that must stop the
    // loading needs a text here. There is no default case: FAILED leaves the switch and gets the
    // general message below it.
    switch (status) {
    case WalletLoadStatus::OK:
    case WalletLoadStatus::RESCAN_NEEDED:
    // Two of these are not perfect reads, but the wallet can be used: WarnOfDamage tells the user,
    // and RESCAN_NEEDED also makes MakeWallet ask for a rescan.
    case WalletLoadStatus::PARTIAL_READ: return {};
    // An error even when ReadWalletFile has just rewritten the file with success: this load is
    // given up and the next start reads the new file.
    case WalletLoadStatus::REWRITE_NEEDED:
        return formatBilingual(Tr("Wallet needed to be rewritten: restart %s to complete"), PRODUCT_NAME);
    case WalletLoadStatus::SIGNER_SUPPORT_MISSING:
        return formatBilingual(
            Tr("Error loading %s: External signer wallet being loaded without external signer "
               "support compiled"),
            file);
    case WalletLoadStatus::NEWER_VERSION:
        return formatBilingual(Tr("Error loading %s: Wallet requires newer version of %s"), file,
                               PRODUCT_NAME);
    case WalletLoadStatus::UNRECOGNIZED_DESCRIPTOR:
        return formatBilingual(Tr("Unrecognized descriptor found. Loading wallet %s\n\n"
                                  "The wallet might had been created on a newer version.\n"
                                  "Please try running the latest software version.\n"),
                               file);
    case WalletLoadStatus::LEGACY_IN_DESCRIPTOR_WALLET:
        return formatBilingual(Tr("Unexpected legacy entry in descriptor wallet found. Loading wallet %s\n\n"
                                  "The wallet might have been tampered with or created with malicious "
                                  "intent.\n"),
                               file);
    case WalletLoadStatus::CORRUPTED: return formatBilingual(Tr("Error loading %s: Wallet corrupted"), file);
    case WalletLoadStatus::FAILED: break;
    }
    return formatBilingual(Tr("Error loading %s"), file);
}

// What an earlier attempt has stored stays.
bool MakeFirstKeys(CWallet& wallet, bilingual_str& error)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    if (!wallet.IsLegacy()) {
        // Only when there are none, so that a set-up that runs a second time keeps the managers
        // the first one made.
        if (wallet.ActiveKeyManagers().empty()) wallet.SetupDescriptorScriptPubKeyMans();
        return true;
    }
    for (ScriptPubKeyMan* manager : wallet.ActiveKeyManagers()) {
        // A manager that already has its HD generation is passed over. SetupKeyGeneration runs
        // only for the others, and the first one to fail ends the loop.
        if (manager->HasHDGeneration() || manager->SetupKeyGeneration()) continue;
        error = Text(Tr("Unable to generate initial keys"));
        return false;
    }
    return true;
}

// Also finishes a wallet whose first set-up was cut off. An encrypted one makes its keys when it is unlocked.
bool SetUpNewWallet(CWallet& wallet, uint64_t creation_flags, bilingual_str& error)
{
    // Each step up to the erasing of SETUP_DUE can run again after an interruption: the flags are
    // set only while there are none, and MakeFirstKeys skips what exists. Keep it so when adding a
    // step, and add it before the erasing.
    wallet.RaiseMinVersion(LATEST_WALLET_VERSION);
    if (wallet.WalletFlags() == 0 && creation_flags != 0) wallet.InitWalletFlags(creation_flags);
    if (wallet.IsLegacy()) wallet.SetupLegacyScriptPubKeyMan();
    // A wallet with an external signer has private keys disabled, so the second test alone would
    // leave it without key managers. With EXTERNAL_SIGNER, DISABLE_PRIVATE_KEYS and DESCRIPTORS
    // set, the first test makes this true and MakeFirstKeys sets up its descriptors.
    const bool wants_keys =
        wallet.IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER) || !wallet.IsWalletFlagSet(FLAGS_WITHOUT_KEYS);
    // A wallet with a passphrase is still locked here. It goes on without keys, and
    // MakeKeysUnderPassphrase has them made once this wallet is read and attached.
    if (wants_keys && !wallet.IsKeysLocked() && !MakeFirstKeys(wallet, error)) return false;
    WalletBatch batch{wallet.Database()};
    // Written before SETUP_DUE is erased: if the program ends between the two, the next start runs
    // the set-up again and simply writes a newer tip.
    if (wallet.HasChain()) batch.WriteBestBlockRecord(wallet.chain().getLocatorOfTip());
    // Or the next start would set it up once more, and pass over the blocks that came in between.
    if (batch.EraseDueRecord(record_type::SETUP_DUE)) return true;
    error = Text(Tr("Error: Unable to write record to new wallet"));
    return false;
}

// Two signs of a wallet that is not set up: it has no key managers though its flags call for some,
// or its SETUP_DUE record is still there. The record is what finds a blank wallet or one without
// private keys whose set-up was cut off, as having no managers proves nothing for them.
bool IsFirstRun(const CWallet& wallet)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    return (wallet.AllKeyManagers().empty() && !wallet.IsWalletFlagSet(FLAGS_WITHOUT_KEYS)) ||
           WalletBatch{wallet.Database()}.HasDueRecord(record_type::SETUP_DUE);
}

// Only warns: the wallet stays usable and its keys stay where they are. Wallets that may hold
// private keys return before the lock is taken.
void WarnOfUnexpectedKeys(const CWallet& wallet, const std::string& file,
                          std::vector<bilingual_str>& warnings)
{
    if (!wallet.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) return;
    const UniqueLock lock{wallet.m_wallet_mutex};
    const KeyManagers managers = wallet.ActiveKeyManagers();
    if (std::ranges::any_of(managers, &ScriptPubKeyMan::HasPrivateKeys)) {
        warnings.push_back(formatBilingual(
            Tr("Warning: Private keys detected in wallet {%s} with disabled private keys"), file));
    }
}

// Called twice for a new wallet with a passphrase: by MakeWallet, when it has no keys yet, and by
// MakeKeysUnderPassphrase after the unlock has made them. Takes the mutex itself.
void NoteFirstKeyTime(CWallet& wallet)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    for (const ScriptPubKeyMan* manager : wallet.AllKeyManagers()) {
        wallet.NoteBirthTime(manager->FirstKeyTime());
    }
}

// From here on others see the wallet.
void BringIntoService(WalletContext& context, const WalletRef& wallet, std::optional<bool> load_on_start,
                      std::vector<bilingual_str>& warnings)
{
    AnnounceLoadedWallet(context, wallet);
    RegisterWallet(context, wallet);
    // Without a chain the wallet is announced and registered, but there is no start-up to
    // complete, nothing to send transactions to, and no place to keep the load-on-start setting.
    if (!context.chain) return;
    wallet->CompleteStartup();
    OfferWaitingTransactions(context);
    UpdateLoadOnStartupSetting(*context.chain, wallet->GetName(), load_on_start, warnings);
}

// The chain is optional in the context, so its absence is tested here rather than by each caller.
void ShowLoading(WalletContext& context)
{
    if (context.chain) context.chain->showInitMessage(Tr("Loading wallet…"));
}

// Opens, reads and publishes a wallet whose name the caller has claimed. A std::runtime_error from
// any of these steps is left to LoadClaimedWallet, which turns it into LoadFailed.
WalletRef LoadAtPath(WalletContext& context, const fs::path& path, const std::string& name,
                     std::optional<bool> load_on_start, const WalletDatabaseOptions& options,
                     WalletDatabaseStatus& status, bilingual_str& error, std::vector<bilingual_str>& warnings)
{
    std::unique_ptr<WalletDatabase> database = OpenWalletDatabase(path, options, status, error);
    if (!database) {
        // `error` already holds the reason from OpenWalletDatabase. The general sentence goes in
        // front of it, and `status` stays as that call has set it.
        error = Joined(Tr("Wallet file verification failed."), error);
        return nullptr;
    }
    ShowLoading(context);
    WalletRef wallet =
        MakeWallet(context, name, std::move(database), options.creation_flags, error, warnings);
    // MakeWallet has no status of its own to report, only a text, so the status is chosen here.
    if (!wallet) {
        error = Joined(Tr("Wallet loading failed."), error);
        status = WalletDatabaseStatus::LoadFailed;
        return nullptr;
    }
    if (wallet->IsLegacy()) {
        warnings.push_back(Text(Tr("Wallet loaded successfully. The legacy wallet type is being deprecated "
                                   "and support for creating and "
                                   "opening legacy wallets will be removed in the future. Legacy wallets can "
                                   "be migrated to a descriptor "
                                   "wallet with migratewallet.")));
    }
    // The last step on purpose: all that can turn the wallet down has been passed by now, so
    // nobody gets to see one that is then dropped.
    BringIntoService(context, wallet, load_on_start, warnings);
    return wallet;
}

// Why these options cannot make a wallet; empty when they can.
bilingual_str CreationOptionsError(const WalletDatabaseOptions& options)
{
    // An external signer needs three flags together. EXTERNAL_SIGNER alone gets the first message,
    // with DISABLE_PRIVATE_KEYS added it gets the second, and with DESCRIPTORS as well it passes.
    const bool without_keys = options.creation_flags & WALLET_FLAG_DISABLE_PRIVATE_KEYS;
    if (options.creation_flags & WALLET_FLAG_EXTERNAL_SIGNER) {
        if (!without_keys) return Text(Tr("Private keys must be disabled when using an external signer"));
        if (!(options.creation_flags & WALLET_FLAG_DESCRIPTORS)) {
            return Text(Tr("Descriptor support must be enabled when using an external signer"));
        }
    }
    // Nothing would be there to encrypt. This also rules out a passphrase for wallets with an
    // external signer, since those have passed the check above only without private keys.
    if (!options.creation_passphrase.empty() && without_keys) {
        return Text(
            Tr("Passphrase provided but private keys are disabled. A passphrase is only used to encrypt "
               "private keys, so cannot be used for wallets with private keys disabled."));
    }
    return {};
}

// Settles what the file of a new wallet is and holds from its first moment: whenever the program ends, there
// is either none or the wallet that was asked for.
bool DescribeNewFile(const ArgsManager& args, WalletDatabaseOptions& options, WalletDatabaseStatus& status,
                     bilingual_str& error)
{
    // Descriptors settle the format, whatever -swapbdbendian says. With neither, the format stays
    // as the caller has set it in the options.
    if (options.creation_flags & WALLET_FLAG_DESCRIPTORS) {
        options.required_format = WalletFileFormat::Sqlite;
    } else if (args.OptionBool("-swapbdbendian", false)) {
        options.required_format = WalletFileFormat::BerkeleySwapped;
    }
    // Set ahead of the checks, so that each early return carries the right failure. It is not set
    // back on success: CreateWallet writes Success only when all is done.
    status = WalletDatabaseStatus::CreateFailed;
    error = CreationOptionsError(options);
    if (!error.untranslated.empty()) return false;

    // Stays empty without a passphrase, which FirstRecords is told by a null pointer. Declared
    // outside the block below because the pointer to it is used after that block.
    std::optional<CMasterKey> record;
    if (!options.creation_passphrase.empty()) {
        status = WalletDatabaseStatus::EncryptFailed;
        // The wallet finds it when it is unlocked.
        SecureBytes master_key;
        record = MakeMasterKey(options.creation_passphrase, master_key);
        if (!record) {
            error = Text(Tr("Error: Wallet created but failed to encrypt."));
            return false;
        }
    }
    // The records travel in the options to OpenWalletDatabase. This is why CreateWallet must call
    // this function before it opens the file.
    options.first_records = FirstRecords(options.creation_flags, record ? &*record : nullptr);
    return true;
}

// The first unlock makes the keys. Leaves the wallet locked.
bool MakeKeysUnderPassphrase(CWallet& wallet, const SecureText& passphrase, WalletDatabaseStatus& status,
                             bilingual_str& error)
{
    // MakeWallet has read the wallet in its locked state and skipped the keys, so this unlock is
    // the first moment they can be made and stored encrypted.
    if (!wallet.UnlockWithPassphrase(passphrase)) {
        status = WalletDatabaseStatus::EncryptFailed;
        error = Text(Tr("Error: Wallet was encrypted but could not be unlocked"));
        return false;
    }
    // Locked before the result is looked at, so that the failure below leaves an unlocked wallet
    // no more than success does.
    wallet.LockKeys();
    // A good unlock only proves the passphrase. Whether the keys were made shows in the file: a
    // NEW_KEYS_DUE record that is still there means they were not.
    if (WalletBatch{wallet.Database()}.HasDueRecord(record_type::NEW_KEYS_DUE)) {
        status = WalletDatabaseStatus::CreateFailed;
        error = Text(Tr("Unable to generate initial keys"));
        return false;
    }
    NoteFirstKeyTime(wallet);
    return true;
}

// Null on failure.
WalletRef FillNewWallet(WalletContext& context, const std::string& name,
                        std::unique_ptr<WalletDatabase> database, const WalletDatabaseOptions& options,
                        WalletDatabaseStatus& status, bilingual_str& error,
                        std::vector<bilingual_str>& warnings)
try {
    ShowLoading(context);
    // Holds for a null wallet and for an exception alike. MakeKeysUnderPassphrase replaces it when
    // it fails, with EncryptFailed if the unlock did not work.
    status = WalletDatabaseStatus::CreateFailed;
    WalletRef wallet =
        MakeWallet(context, name, std::move(database), options.creation_flags, error, warnings);
    if (!wallet) {
        error = Joined(Tr("Wallet creation failed."), error);
        return nullptr;
    }
    // The wallet is already attached to the chain at this point, as MakeWallet does that before it
    // returns. It must be detached before the reference is dropped, just as MakeWallet does when
    // attaching fails.
    if (!options.creation_passphrase.empty() &&
        !MakeKeysUnderPassphrase(*wallet, options.creation_passphrase, status, error)) {
        wallet->DetachFromChain();
        return nullptr;
    }
    return wallet;
} catch (const std::runtime_error& exception) {
    // The try spans the whole function, so the local wallet reference is already gone when this
    // runs. Only std::runtime_error and what derives from it ends here; other exceptions go on to
    // the caller.
    error = Joined(Tr("Wallet creation failed."), UntranslatedString(exception.what()));
    return nullptr;
}

// Whether nothing stands in the way of a new wallet. What one that was never finished has left goes.
bool MakeRoom(const fs::path& wallet_path)
{
    // The usual case: no such path yet. The folder is created with any missing parents.
    if (!fs::exists(wallet_path)) return fs::create_directories(wallet_path);
    // The directory of all wallets is no one's own, however empty.
    if (!fs::is_directory(wallet_path) || fs::equivalent(wallet_path, GetWalletDirectory())) return false;
    // A prefix, not a whole name: it matches the unfinished data file and also its journal, which
    // has the same name with "-journal" at the end.
    const std::string unfinished = SqliteDataFilePath(wallet_path).string() + NEW_FILE_SUFFIX;
    const auto is_left = [&](const fs::directory_entry& entry) {
        return entry.path().string().starts_with(unfinished);
    };
    // An empty folder passes, as all_of holds for no entries. A folder with the unfinished file
    // and its journal passes too; add one foreign file and the answer is false before anything is
    // removed.
    if (!std::ranges::all_of(fs::directory_iterator{wallet_path}, is_left)) return false;
    // Removing a file that is not there is no error, so one leftover without the other is fine.
    fs::remove(unfinished);
    fs::remove(unfinished + "-journal");
    return true;
}

// SQLite keeps its rollback journal beside the database under this name. The path is taken by
// value, so appending to it leaves the caller's own path alone.
fs::path JournalPath(fs::path data_file) { return data_file += "-journal"; }

// Throws if the target exists, as copy_file does not overwrite by default. The permissions are set
// anew because a copy may take over those of its source: a backup kept read-only would become a
// wallet that cannot be written, and one readable by all would stay so.
void CopyFile(const fs::path& source, const fs::path& copy)
{
    fs::copy_file(source, copy);
    fs::permissions(copy, fs::perms::owner_read | fs::perms::owner_write);
}

// Leaves nothing behind when it throws.
void CopyBackup(const fs::path& backup, const fs::path& wallet_path)
{
    // All work is done under a temporary name and the real one is given last. A program that ends
    // halfway leaves only a file that MakeRoom knows as unfinished and clears away at the next
    // try.
    fs::path copy = SqliteDataFilePath(wallet_path);
    copy += NEW_FILE_SUFFIX;
    try {
        // The file of a program that died while it wrote is whole only together with its journal.
        const fs::path journal = JournalPath(fs::canonical(backup));
        // Only an SQLite backup has such a journal to bring along. It is looked for beside the
        // canonical path, since a backup named through a symbolic link has its journal next to the
        // real file.
        const bool has_journal = IsSQLiteFile(backup) && fs::exists(journal);
        const std::string problem = has_journal ? SqliteJournalProblem(backup) : std::string{};
        if (!problem.empty()) throw std::runtime_error(problem);
        // Both files are copied within one call of ReadUnlessOpen, so that they belong together: a
        // data file from one moment and a journal from another would not make a whole database.
        const auto copy_all = [&] {
            CopyFile(backup, copy);
            if (has_journal) CopyFile(journal, JournalPath(copy));
        };
        if (!ReadUnlessOpen(backup, copy_all)) {
            throw std::runtime_error("A loaded wallet's own file is no backup");
        }
        // Opening it takes back what was not finished.
        if (has_journal) SQLiteDatabase{wallet_path, copy, {}}.Close();
        // The order matters: the data is brought to the disk before the file gets its real name,
        // so that this name never stands for contents that could still be lost. A name already
        // taken makes the rename fail rather than replace a wallet.
        if (!SyncDataFile(copy) || !RenameUnlessTaken(copy, SqliteDataFilePath(wallet_path))) {
            throw std::runtime_error("The restored wallet could not be written to the disk");
        }
    } catch (const std::exception&) {
        // Cleaning up must not throw, or its error would take the place of the one that is passed
        // on below. The folder goes last, and only if it is empty by then, since remove does not
        // delete a filled one.
        std::error_code ignored;
        fs::remove(copy, ignored);
        fs::remove(JournalPath(copy), ignored);
        fs::remove(wallet_path, ignored);
        throw;
    }
    // The folder is itself an entry in its parent, and a new one. Without this step the wallet's
    // file could be on the disk while the way to it is lost.
    SyncDirectoryEntry(wallet_path.parent_path());
}

void WarnOfDamage(WalletLoadStatus status, const CWallet& wallet, const std::string& file,
                  std::vector<bilingual_str>& warnings)
{
    // The tests go from the gravest loss to the lightest and only the first that fits is told:
    // damaged keys hide a mere RESCAN_NEEDED, though MakeWallet still rescans. With the master key
    // or the seed added below, a load gives at most two of these warnings.
    const UniqueLock lock{wallet.m_wallet_mutex};
    if (wallet.HasDamagedP2QRKeys()) {
        warnings.push_back(
            formatBilingual(Tr("Error reading %s! Some P2QR keys are damaged. What was paid to their "
                               "addresses, which the log names, can only be spent with a backup."),
                            file));
    } else if (wallet.HasDamagedAddresses()) {
        warnings.push_back(
            formatBilingual(Tr("Error reading %s! Some classic keys, scripts or vaults are damaged. What was "
                               "paid to their addresses can only be spent with a backup."),
                            file));
    } else if (status == WalletLoadStatus::RESCAN_NEEDED) {
        warnings.push_back(formatBilingual(
            Tr("Error reading %s! Transaction data may be missing or incorrect. Rescanning wallet."), file));
    } else if (status == WalletLoadStatus::PARTIAL_READ) {
        warnings.push_back(
            formatBilingual(Tr("Error reading %s! All keys read correctly, but transaction data or "
                               "address metadata may be missing or incorrect."),
                            file));
    }
    if (wallet.HasLostMasterKey()) {
        warnings.push_back(
            formatBilingual(Tr("Error reading %s! The master key of its encrypted keys is lost. What was "
                               "paid to their addresses can only be spent with a backup. New keys are not "
                               "encrypted."),
                            file));
        return;
    }
    // Null when there is no legacy manager. One that is set up for HD generation yet cannot derive
    // keys has lost its seed; its other keys are not what this warning is about. Not reached when
    // the master key is lost.
    const LegacyScriptPubKeyMan* legacy = wallet.LegacyKeyManager();
    if (legacy && legacy->HasHDGeneration() && !legacy->CanDeriveKeys()) {
        warnings.push_back(formatBilingual(Tr("Error reading %s! The seed of its new keys is lost. Restore a "
                                              "backup, or make a new seed with "
                                              "sethdseed."),
                                           file));
    }
}

// Does not lock: MakeWallet holds the wallet's mutex when it calls this.
void LogSizes(const CWallet& wallet)
{
    unsigned int pool_size = 0;
    for (const ScriptPubKeyMan* manager : wallet.ActiveKeyManagers()) pool_size += manager->KeyPoolSize();
    wallet.WalletLogPrintf("setKeyPool.size() = %u\n", pool_size);
    wallet.WalletLogPrintf("mapWallet.size() = %u\n", wallet.Transactions().size());
    wallet.WalletLogPrintf("m_address_book.size() = %u\n", wallet.GetAddressBook().size());
}

// Whoever gets a claim must keep it until the work on the wallet's files is over. Only a bad path
// gets the general sentence in front; other failures keep the text and status of ClaimWallet.
std::optional<WalletClaim> ClaimToOpen(const std::string& name, WalletDatabaseStatus& status,
                                       bilingual_str& error)
{
    std::optional<WalletClaim> claim = ClaimWallet(name, status, error);
    if (!claim && status == WalletDatabaseStatus::BadPath) {
        error = Joined(Tr("Wallet file verification failed."), error);
    }
    return claim;
}

// Whether the wallet is loaded, maybe from a file that is no longer there. Otherwise returns when it is not
// being unloaded, either.
bool IsInUse(const WalletContext& context, const std::string& name)
{
    // Answers at once for a loaded wallet. Only otherwise is there a wait, because a wallet on its
    // way out is no longer found by name but may still be busy with its file.
    if (FindLoadedWallet(context, name)) return true;
    WaitForLeavingWallet(name);
    return false;
}

bilingual_str AlreadyExistsError(const fs::path& path)
{
    return formatBilingual(Tr("Failed to create database path '%s'. Database already exists."),
                           PathToUtf8String(path));
}

} // namespace

WalletLoadStatus ReadWalletFile(CWallet& wallet)
{
    const UniqueLock lock{wallet.m_wallet_mutex};
    WalletLoadStatus status;
    {
        // The inner block ends the batch before the file may be rewritten below.
        WalletBatch batch{wallet.Database()};
        status = LoadWalletRecords(wallet, batch);
    }
    // An empty text from LoadError means the wallet can be used, and the file name plays no part
    // in that. A wallet that will be refused is left as it was read.
    if (LoadError(status, "").untranslated.empty()) wallet.RemoveDeletedKeys();
    if (status != WalletLoadStatus::REWRITE_NEEDED) return status;
    // The pool's keys stand in the clear beside their encrypted form: leave them out.
    static constexpr unsigned char POOL_RECORDS[]{4, 'p', 'o', 'o', 'l'};
    // Stored keys begin with their type's name, written as its length and then its letters: 4 and
    // "pool" make the five bytes that mark the records to leave out. After a rewrite the managers
    // are told, as the pool records they have read are no longer in the file.
    if (wallet.Database().Rewrite(POOL_RECORDS)) {
        for (ScriptPubKeyMan* manager : wallet.AllKeyManagers()) manager->RewriteDatabase();
    }
    return status;
}

// The options are the same for all wallets, and people shall read of them once.
bool IsNewOptionWarning(const bilingual_str& warning)
{
    // Shared by all wallets and kept until the program ends, so a mutex of its own guards it. If
    // two wallets load with the same costly -maxtxfee, insert adds the text for the first and
    // returns true, and for the second it returns false and the warning is dropped.
    static Mutex mutex;
    static std::set<std::string> told;
    const UniqueLock lock{mutex};
    return told.insert(warning.untranslated).second;
}

// Builds the wallet around an open database and brings it up to the chain, but does not register
// it: that is for BringIntoService. The settings come first because key pools and transactions
// depend on them, then the records, the first set-up, the keys and the chain. Returns null with
// `error` filled when any of these fails.
WalletRef MakeWallet(WalletContext& context, const std::string& name,
                     std::unique_ptr<WalletDatabase> database, uint64_t creation_flags, bilingual_str& error,
                     std::vector<bilingual_str>& warnings)
{
    FATAL_CHECK(context.args);
    // Asked for before the database is moved into the wallet below, as the pointer is null after
    // that.
    const std::string file = database->FilePathText();
    const auto start = std::chrono::steady_clock::now();
    // ReleaseWallet runs when the last reference goes, which includes each early return below.
    const WalletRef wallet{new CWallet{context.chain, name, std::move(database)}, ReleaseWallet};

    std::vector<bilingual_str> option_warnings;
    const auto settings = ReadWalletSettings(*context.args, context.chain, option_warnings);
    if (!settings) {
        error = OutcomeErrorText(settings);
        return nullptr;
    }
    wallet->m_settings = *settings;
    std::ranges::copy_if(option_warnings, std::back_inserter(warnings), IsNewOptionWarning);

    const WalletLoadStatus status = ReadWalletFile(*wallet);
    // Also empties whatever text the caller had in `error` when the wallet can be used.
    error = LoadError(status, file);
    if (!error.untranslated.empty()) return nullptr;
    WarnOfDamage(status, *wallet, file, warnings);

    if (IsFirstRun(*wallet)) {
        if (!SetUpNewWallet(*wallet, creation_flags, error)) return nullptr;
    } else if (creation_flags & WALLET_FLAG_DISABLE_PRIVATE_KEYS) {
        // The wallet exists already, so the flag can only come from options meant for a new one.
        // Other creation flags are simply not used for an existing wallet.
        error =
            formatBilingual(Tr("Error loading %s: Private keys can only be disabled during creation"), file);
        return nullptr;
    } else {
        WarnOfUnexpectedKeys(*wallet, file, warnings);
    }

    const auto duration = std::chrono::steady_clock::now() - start;
    wallet->WalletLogPrintf("Wallet completed loading in %15dms\n",
                            std::chrono::duration_cast<std::chrono::milliseconds>(duration).count());
    // After the first set-up, so that new managers get their pools too, and before the birth time
    // is noted, so that it takes in the keys just made.
    wallet->RefillKeyPools();
    NoteFirstKeyTime(*wallet);
    if (context.chain &&
        !wallet->AttachToChain(*context.chain, status == WalletLoadStatus::RESCAN_NEEDED, error, warnings)) {
        // Attaching may have got partway. The wallet must not stay connected to the chain when its
        // last reference goes.
        wallet->DetachFromChain();
        return nullptr;
    }

    // Taken only now: the helpers above that need this mutex each take it themselves.
    const UniqueLock lock{wallet->m_wallet_mutex};
    wallet->m_broadcast_transactions = context.args->OptionBool("-walletbroadcast", true);
    LogSizes(*wallet);
    return wallet;
}

WalletRef CreateWallet(WalletContext& context, const std::string& name, std::optional<bool> load_on_start,
                       WalletDatabaseOptions& options, WalletDatabaseStatus& status, bilingual_str& error,
                       std::vector<bilingual_str>& warnings)
{
    // Comes before the claim and before any file: options that cannot make a wallet, or a
    // passphrase that cannot be used, leave no trace on the disk.
    if (!DescribeNewFile(*context.args, options, status, error)) return nullptr;
    const std::optional<WalletClaim> claim = ClaimToOpen(name, status, error);
    if (!claim) return nullptr;
    const fs::path& path = claim->Path();
    // Made before the database is opened, and used to remove the files again if the wallet cannot
    // be filled.
    const NewWalletFiles new_files{path};
    std::unique_ptr<WalletDatabase> database;
    // A loaded wallet's file may be gone from the disk, so opening the path could succeed and give
    // two wallets one name. The database stays null in this case and the common failure below
    // reports it.
    if (IsInUse(context, name)) {
        error = AlreadyExistsError(path);
    } else {
        database = OpenWalletDatabase(path, options, status, error);
    }
    if (!database) {
        error = Joined(Tr("Wallet file verification failed."), error);
        status = WalletDatabaseStatus::VerifyFailed;
        return nullptr;
    }
    WalletRef wallet = FillNewWallet(context, name, std::move(database), options, status, error, warnings);
    if (!wallet) {
        // Nobody knows its keys yet, and the name is free again.
        new_files.Remove();
        return nullptr;
    }
    // Only here does the wallet become visible, with its keys made and locked again if it has a
    // passphrase. From now on it is no longer removed.
    BringIntoService(context, wallet, load_on_start, warnings);
    if (wallet->IsLegacy()) {
        warnings.push_back(
            Text(Tr("Wallet created successfully. The legacy wallet type is being deprecated and support for "
                    "creating and opening legacy wallets will be removed in the future.")));
    }
    status = WalletDatabaseStatus::Success;
    return wallet;
}

WalletRef LoadWalletByName(WalletContext& context, const std::string& name, std::optional<bool> load_on_start,
                           const WalletDatabaseOptions& options, WalletDatabaseStatus& status,
                           bilingual_str& error, std::vector<bilingual_str>& warnings)
{
    // The claim is a local of this function, so it lasts until LoadClaimedWallet has returned.
    const std::optional<WalletClaim> claim = ClaimToOpen(name, status, error);
    return claim ? LoadClaimedWallet(context, *claim, name, load_on_start, options, status, error, warnings)
                 : nullptr;
}

// For callers that hold the claim already, as RestoreWalletFromBackup does between copying the
// file and loading it. The name must be the one that was claimed.
WalletRef LoadClaimedWallet(WalletContext& context, const WalletClaim& claim, const std::string& name,
                            std::optional<bool> load_on_start, const WalletDatabaseOptions& options,
                            WalletDatabaseStatus& status, bilingual_str& error,
                            std::vector<bilingual_str>& warnings)
{
    if (IsInUse(context, name)) {
        status = WalletDatabaseStatus::AlreadyLoaded;
        error = UntranslatedString("Wallet \"" + name + "\" is already loaded.");
        return nullptr;
    }
    // Other kinds of exception pass through; RestoreWalletFromBackup catches those as well.
    try {
        return LoadAtPath(context, claim.Path(), name, load_on_start, options, status, error, warnings);
    } catch (const std::runtime_error& exception) {
        error = UntranslatedString(exception.what());
        status = WalletDatabaseStatus::LoadFailed;
        return nullptr;
    }
}

WalletRef RestoreWalletFromBackup(WalletContext& context, const fs::path& backup, const std::string& name,
                                  std::optional<bool> load_on_start, WalletDatabaseStatus& status,
                                  bilingual_str& error, std::vector<bilingual_str>& warnings,
                                  bool load_after_restore)
{
    WalletDatabaseOptions options;
    ReadWalletDatabaseOptions(*context.args, options);
    // The file to open is the copy made below. If it were missing, an empty new wallet must not
    // take its place.
    options.must_exist = true;

    status = WalletDatabaseStatus::InvalidBackupFile;
    std::error_code ignored;
    // With an error code these tests do not throw: a path that cannot be looked at counts as not
    // there.
    if (!fs::exists(backup, ignored)) {
        error = Text(Tr("Backup file does not exist"));
        return nullptr;
    }
    if (fs::is_directory(backup, ignored)) {
        error =
            formatBilingual(Tr("\"%s\" is a folder. Name the backup file in it."), PathToUtf8String(backup));
        return nullptr;
    }
    const std::optional<WalletClaim> claim = ClaimToOpen(name, status, error);
    if (!claim) return nullptr;
    const fs::path& path = claim->Path();
    status = WalletDatabaseStatus::LoadFailed;
    const NewWalletFiles new_files{path};
    WalletRef wallet;
    // Tells who cleans up. Until CopyBackup has returned it removes its own leftovers, and what
    // was at the path before must stay; after that the copied files are removed here if no wallet
    // came of them.
    bool is_copied = false;
    try {
        // The order counts: MakeRoom removes leftovers and creates the folder, so it must not run
        // for a wallet that is in use.
        if (IsInUse(context, name) || !MakeRoom(path)) {
            error = AlreadyExistsError(path);
            status = WalletDatabaseStatus::AlreadyExists;
            return nullptr;
        }
        CopyBackup(backup, path);
        is_copied = true;
        // Null without an error: the copy stays in place, as this return passes over the removal
        // below.
        if (!load_after_restore) return nullptr;
        wallet = LoadClaimedWallet(context, *claim, name, load_on_start, options, status, error, warnings);
    } catch (const std::exception& exception) {
        // An earlier text is kept, with the exception on a line of its own.
        if (!error.untranslated.empty()) error += UntranslatedString("\n");
        error += UntranslatedString(
            tinyformat::formatString("Unexpected exception: %s", std::string{exception.what()}));
    }
    if (is_copied && !wallet) {
        new_files.Remove();
        // The hint is for Berkeley files only, and the untranslated text is searched so that the
        // user's language makes no difference. "Wallet corrupted" from LoadError contains
        // "corrupt" and so brings it up; a wallet that requires a newer version does not.
        if (IsBDBFile(backup) && error.untranslated.find("corrupt") != std::string::npos) {
            error += UntranslatedString(
                tinyformat::formatString("\nThe copy was removed, the backup is as it was. To save its keys, "
                                         "copy it as wallet.dat into a new "
                                         "folder %s, and run quorvane-wallet with -wallet=%s salvage.",
                                         QuotedPathText(path), name));
        }
    }
    return wallet;
}

} // namespace wallet
