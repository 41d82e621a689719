#pragma once

#include "util/locks.h"
#include "util/secret_allocators.h"
#include "wallet/key_manager_registry.h"
#include "wallet/records/key_records.h"

#include <atomic>
#include <cstdint>
#include <functional>
#include <map>
#include <optional>

namespace wallet {

// For a wallet that EncryptWithPassphrase has encrypted, but not given its new keys.
inline constexpr const char* NEW_KEYS_MISSING = "The wallet is encrypted, but its new keys could not be "
                                                "stored. They are made when it is unlocked the next "
                                                "time: make a new backup then.";

// A new master key and its record, which keeps it under the passphrase. None when that gives no key.
std::optional<CMasterKey> MakeMasterKey(const SecureText& passphrase, SecureBytes& master_key);

// The keys of a wallet under a passphrase: their master key is in the file for whoever has it, and in memory
// while the wallet is unlocked.
//
// An operation takes the mutexes itself, unless it stands under "With the mutex held".
class WalletEncryption : public KeyManagerRegistry
{
public:
    using KeyManagerRegistry::KeyManagerRegistry;

    // Held by whoever changes or needs the lock state as a whole, a rescan with passphrase among them.
    mutable RecursiveMutex m_relock_mutex;
    // Held by a call that unlocks the wallet for some time, until it has said who locks it again. Before
    // both.
    Mutex m_unlock_mutex;
    // In steady time (util/steady_time.h); 0 while nothing will lock the wallet.
    std::atomic<int64_t> m_relock_time{0};
    // A busy wallet is locked later than it was to be. From its time on, whoever comes needs the passphrase.
    bool IsUnlockTimeOver() const;

    bool HasMasterKeys() const override;
    bool IsKeysLocked() const override;
    bool WithMasterKey(const std::function<bool(const SecureBytes& master_key)>& function) const override;

    // Leaves the wallet locked. After a failure it is plain as before, or HasMasterKeys: then new keys that
    // were never plain are made when it is unlocked the next time.
    bool EncryptWithPassphrase(const SecureText& passphrase);
    bool UnlockWithPassphrase(const SecureText& passphrase);
    bool LockKeys();
    // Leaves the wallet locked when it was, and after a failure: false for a wrong passphrase, an exception
    // when the new one cannot be stored.
    bool ChangePassphrase(const SecureText& old_passphrase, const SecureText& new_passphrase);

    // With the mutex held:
    // What was deleted when the wallet was encrypted may still stand in its file.
    void RemoveDeletedKeys();
    // False for an id that is there.
    bool LoadMasterKey(uint32_t id, const CMasterKey& key);
    const std::map<uint32_t, CMasterKey>& MasterKeys() const { return m_master_keys; }
    void ForgetMasterKeys() { m_master_keys.clear(); }

protected:
    // After each change, and maybe under the mutexes.
    virtual void OnLockStateChanged() = 0;

private:
    bool UnlockWithKeyingMaterial(const SecureBytes& master_key);
    bool EncryptAllKeys(const SecureBytes& master_key, const CMasterKey& record);
    void MakeDueKeys();

    std::map<uint32_t, CMasterKey> m_master_keys;
    uint32_t m_max_master_key_id{0};
    // Empty while the wallet is locked.
    SecureBytes m_master_key;
};

} // namespace wallet
