/*
 * Encrypts a wallet's private keys with a random master key, which the file keeps under a key
 * derived from the passphrase. Unlocking opens a stored record, tests the master key on the key
 * managers and holds it in memory; with records present, an empty one means locked. Encryption and
 * a change of passphrase take the relock mutex before the wallet mutex and store their change in
 * one transaction with a note that the file must be rewritten. Such notes outlast a stop, and
 * later unlocks or loads finish the work.
 */
#include "wallet/encryption.h"

#include "system/random.h"
#include "util/checks.h"
#include "util/paths.h"
#include "util/steady_time.h"
#include "wallet/keys/key_crypter.h"
#include "wallet/wallet_files.h"

#include <algorithm>
#include <map>
#include <stdexcept>
#include <string>
#include <vector>

namespace wallet {

namespace {

bool SetKeyFromPassphrase(KeyCrypter& crypter, const SecureText& passphrase, const CMasterKey& record)
{
    return crypter.KeyFromPassphrase(passphrase, record.salt, record.derive_iterations,
                                     record.derivation_method);
}

// As many iterations as take about a tenth of a second here, from the mean of two attempts.
void ChooseIterations(const SecureText& passphrase, CMasterKey& record)
{
    using std::chrono::steady_clock;
    constexpr std::chrono::duration<double> TARGET_TIME{0.1};
    // Times one derivation with the record's present count and scales that count to the target:
    // 25000 iterations in 0.05 s give 25000 * (0.1 / 0.05) = 50000. The limit is applied to the
    // double, before the cast, which is undefined for values beyond uint32_t.
    const auto estimate = [&] {
        KeyCrypter crypter;
        const steady_clock::time_point start = steady_clock::now();
        SetKeyFromPassphrase(crypter, passphrase, record);
        const std::chrono::duration<double> time = steady_clock::now() - start;
        return static_cast<uint32_t>(
            std::min<double>(record.derive_iterations * (TARGET_TIME / time), CMasterKey::MAX_ITERATIONS));
    };
    const uint32_t first = estimate();
    // Each estimate multiplies the count it starts from, so zero would stay zero.
    record.derive_iterations = std::max(first, 1U);
    const uint32_t mean = (first + estimate()) / 2;
    // The default is the lower bound, even where it takes longer than the target: estimates of
    // 8000 and 10000 have the mean 9000, which gives way to a higher default.
    record.derive_iterations = std::max(mean, CMasterKey::DEFAULT_ITERATIONS);
}

// Puts the master key into the record, under the passphrase.
bool ProtectMasterKey(const SecureBytes& master_key, const SecureText& passphrase, CMasterKey& record)
{
    KeyCrypter crypter;
    return SetKeyFromPassphrase(crypter, passphrase, record) &&
           crypter.Encrypt(master_key, record.encrypted_key);
}

// A wrong passphrase may seem to decrypt it, but gives another size.
bool OpenMasterKey(const CMasterKey& record, const SecureText& passphrase, SecureBytes& master_key)
{
    KeyCrypter crypter;
    return SetKeyFromPassphrase(crypter, passphrase, record) &&
           crypter.Decrypt(record.encrypted_key, master_key) && master_key.size() == KeyCrypter::KEY_SIZE;
}

} // namespace

std::optional<CMasterKey> MakeMasterKey(const SecureText& passphrase, SecureBytes& master_key)
{
    master_key.resize(KeyCrypter::KEY_SIZE);
    FillStrongRandomBytes(master_key);
    CMasterKey record;
    record.salt.resize(KeyCrypter::SALT_SIZE);
    FillStrongRandomBytes(record.salt);
    // Needs the salt, and must come before the encryption: the record has to keep the very count
    // with which its key was derived, or it would not open again.
    ChooseIterations(passphrase, record);
    return ProtectMasterKey(master_key, passphrase, record) ? std::optional{record} : std::nullopt;
}

bool WalletEncryption::HasMasterKeys() const
{
    const UniqueLock lock{m_wallet_mutex};
    return !m_master_keys.empty();
}

bool WalletEncryption::IsKeysLocked() const
{
    const UniqueLock lock{m_wallet_mutex};
    return !m_master_keys.empty() && m_master_key.empty();
}

// While the wallet is locked, the function gets an empty key and must handle it. It runs under the
// wallet mutex, so that LockKeys cannot wipe the key meanwhile.
bool WalletEncryption::WithMasterKey(const std::function<bool(const SecureBytes& master_key)>& function) const
{
    const UniqueLock lock{m_wallet_mutex};
    return function(m_master_key);
}

bool WalletEncryption::LoadMasterKey(uint32_t id, const CMasterKey& key)
{
    // Counts an id even when it is a duplicate, so that EncryptAllKeys picks one above all loaded:
    // after 1 and 4 it takes 5.
    m_max_master_key_id = std::max(m_max_master_key_id, id);
    return m_master_keys.try_emplace(id, key).second;
}

// ---- Locking ----

bool WalletEncryption::LockKeys()
{
    if (!HasMasterKeys()) return false;
    {
        // Callers that hold both mutexes already can come here, as both are recursive. The order
        // must stay the same everywhere, or two threads could block each other.
        const UniqueLock relock_lock{m_relock_mutex};
        const UniqueLock lock{m_wallet_mutex};
        // The old memory is wiped when it goes.
        SecureBytes{}.swap(m_master_key);
    }
    OnLockStateChanged();
    return true;
}

bool WalletEncryption::IsUnlockTimeOver() const
{
    // Read once, as another thread may change it between the two tests. With an end of 100, the
    // time is over from second 101 on.
    const int64_t end = m_relock_time;
    // An unlock late in a second also lasts into its last one.
    return end != 0 && SteadySecondsNow().count() > end;
}

bool WalletEncryption::UnlockWithKeyingMaterial(const SecureBytes& master_key)
{
    {
        const UniqueLock lock{m_wallet_mutex};
        // One key that opens proves the master key right: with two opened and one not, the wallet
        // is unlocked and the third goes to the mending below. When no manager reports a key of
        // either kind, there is nothing to test against and the master key is accepted.
        bool any_opened = false;
        std::map<ScriptPubKeyMan*, std::vector<std::string>> unopened;
        for (ScriptPubKeyMan* manager : AllKeyManagers()) {
            KeyCheck check = manager->CheckDecryptionKey(master_key);
            any_opened |= check.any_opened;
            if (!check.unopened.empty()) unopened.emplace(manager, std::move(check.unopened));
        }
        // A damaged key tells nothing of the passphrase.
        if (!any_opened && !unopened.empty()) return false;
        m_master_key = master_key;
        // From here on the keys are open, and callers must learn it whatever the file says.
        try {
            for (const auto& [manager, keys] : unopened) {
                for (const std::string& key : keys)
                    WalletLogPrintf("Warning: the private key %s is damaged\n", key);
                if (auto* descriptor_manager = dynamic_cast<DescriptorScriptPubKeyMan*>(manager))
                    descriptor_manager->MendKeys([this](const CKeyID& id) { return GetKey(id); });
            }
            if (P2QRKeyManager() && !P2QRKeyManager()->MigratePlaintextSeeds(master_key)) {
                WalletLogPrintf(
                    "Warning: failed to migrate plaintext ZEMT P2QR seed(s) to encrypted-at-rest; will "
                    "retry on next unlock\n");
            }
        } catch (const std::runtime_error& error) {
            WalletLogPrintf("Mending the keys failed, next unlock will try again: %s\n", error.what());
        }
    }
    OnLockStateChanged();
    return true;
}

bool WalletEncryption::UnlockWithPassphrase(const SecureText& passphrase)
{
    const UniqueLock lock{m_wallet_mutex};
    for (const auto& [id, record] : m_master_keys) {
        SecureBytes master_key;
        if (!OpenMasterKey(record, passphrase, master_key) || !UnlockWithKeyingMaterial(master_key)) continue;
        // The wallet is open by now, so a failure of this work is logged and the result is still
        // true.
        try {
            // A damaged key may stop the others.
            MakeDueKeys();
            UpgradeLegacyKeyMetadata();
            UpgradeDescriptorCaches();
        } catch (const std::runtime_error& error) {
            WalletLogPrintf("Bringing the keys up to date failed, next unlock will try again: %s\n",
                            error.what());
        }
        return true;
    }
    return false;
}

// ---- Encryption ----

bool WalletEncryption::EncryptWithPassphrase(const SecureText& passphrase)
{
    if (HasMasterKeys()) return false;
    SecureBytes master_key;
    // The slow derivation runs before the mutexes are taken. EncryptAllKeys therefore looks for
    // master keys again under them, as another call may have encrypted the wallet meanwhile.
    const std::optional<CMasterKey> record = MakeMasterKey(passphrase, master_key);
    if (!record) return false;
    WalletLogPrintf("Encrypting Wallet with an nDeriveIterations of %i\n", record->derive_iterations);

    bool renewed;
    {
        const UniqueLock relock_lock{m_relock_mutex};
        const UniqueLock lock{m_wallet_mutex};
        if (!EncryptAllKeys(master_key, *record)) return false;
        // New keys are made within an unlock, so the wallet is opened for a moment. If their due
        // record is still there afterwards, the result is false although the wallet is encrypted.
        renewed = UnlockWithPassphrase(passphrase) &&
                  !WalletBatch{Database()}.HasDueRecord(record_type::NEW_KEYS_DUE);
        LockKeys();
        RemoveDeletedKeys();
    }
    OnLockStateChanged();
    return renewed;
}

// All of them or none.
bool WalletEncryption::EncryptAllKeys(const SecureBytes& master_key, const CMasterKey& record)
{
    // A damaged file may have lost the master key of encrypted keys.
    if (HasMasterKeys() || HasCryptedKeys()) return false;
    const uint32_t id = m_max_master_key_id + 1;
    const int version_before = GetVersion();
    const LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    // One of the two flags is enough to rule out new keys, as IsWalletFlagSet tests for any given
    // bit. A legacy wallet gets them only if it has HD generation.
    const bool wants_new_keys =
        !IsWalletFlagSet(WALLET_FLAG_BLANK_WALLET | WALLET_FLAG_DISABLE_PRIVATE_KEYS) &&
        (!IsLegacy() || (legacy && legacy->HasHDGeneration()));
    // The master key's record and the keys encrypted with it share one transaction, since either
    // is useless without the other after a stop.
    const bool stored = RunWithinTxn(Database(), "encrypting the keys", [&](WalletBatch& batch) {
        if (!batch.WriteMasterKeyRecord(id, record)) return false;
        for (ScriptPubKeyMan* manager : AllKeyManagers())
            if (!manager->EncryptKeys(master_key, batch)) return false;
        RaiseMinVersion(P2QRKeyManager() ? LATEST_WALLET_VERSION : FEATURE_ENCRYPTION, &batch);
        return batch.WriteDueRecord(record_type::REWRITE_DUE) &&
               (!wants_new_keys || batch.WriteDueRecord(record_type::NEW_KEYS_DUE));
    });
    if (stored) {
        // Only from here on does HasMasterKeys report an encrypted wallet, so it must wait for the
        // transaction.
        LoadMasterKey(id, record);
    } else {
        // RaiseMinVersion may have changed the version in memory, which the database does not roll
        // back.
        LoadMinVersion(version_before);
    }
    return stored;
}

void WalletEncryption::RemoveDeletedKeys()
{
    if (!WalletBatch{Database()}.HasDueRecord(record_type::REWRITE_DUE)) return;
    RemoveUnfinishedMigration(PathFromUtf8String(Database().FilePathText()));
    if (RewriteIfDue(Database())) return;
    WalletLogPrintf("Warning: the wallet file could not be written anew and may still hold keys that are not "
                    "encrypted; will retry when it is loaded next\n");
}

// Whoever saw the file before it was encrypted must not know the addresses that come.
void WalletEncryption::MakeDueKeys()
{
    if (!WalletBatch{Database()}.HasDueRecord(record_type::NEW_KEYS_DUE)) return;
    if (!IsLegacy()) {
        SetupDescriptorScriptPubKeyMans();
        return;
    }
    // Without a manager, or when the setup fails, the record stays and the next unlock tries
    // again.
    LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    if (legacy && legacy->SetupKeyGeneration(/*force=*/true))
        WalletBatch{Database()}.EraseDueRecord(record_type::NEW_KEYS_DUE);
}

bool WalletEncryption::ChangePassphrase(const SecureText& old_passphrase, const SecureText& new_passphrase)
{
    const UniqueLock relock_lock{m_relock_mutex};
    const UniqueLock lock{m_wallet_mutex};
    // Must be read before LockKeys, which would make it true for an encrypted wallet that was
    // open.
    const bool was_locked = IsKeysLocked();
    LockKeys();
    for (auto& [id, record] : m_master_keys) {
        SecureBytes master_key;
        if (!OpenMasterKey(record, old_passphrase, master_key)) return false;
        if (!UnlockWithKeyingMaterial(master_key)) continue;

        // The old passphrase holds until the new one is stored.
        CMasterKey changed = record;
        ChooseIterations(new_passphrase, changed);
        WalletLogPrintf("Wallet passphrase changed to an nDeriveIterations of %i\n",
                        changed.derive_iterations);
        const auto store = [&, id = id](WalletBatch& batch) {
            return batch.WriteMasterKeyRecord(id, changed) && batch.WriteDueRecord(record_type::REWRITE_DUE);
        };
        const bool stored = ProtectMasterKey(master_key, new_passphrase, changed) &&
                            RunWithinTxn(Database(), "changing the passphrase", store);
        if (stored) {
            record = std::move(changed);
            // The old passphrase still opens what the file holds of the record's old form.
            RemoveDeletedKeys();
        }
        // The master key was put in memory to check it. It stays there only if the wallet was open
        // before and the new record is stored.
        if (was_locked || !stored) LockKeys();
        if (stored) return true;
        throw std::runtime_error{
            "The new passphrase could not be stored; the old one still holds. Is the disk full?"};
    }
    return false;
}

} // namespace wallet
