#pragma once

#include "address/output_type.h"
#include "wallet/file_backed_storage.h"
#include "wallet/keys/descriptor_key_manager.h"
#include "wallet/keys/key_manager.h"
#include "wallet/keys/legacy_key_manager.h"
#include "wallet/keys/p2qr_key_manager.h"
#include "wallet/p2qr_spending.h"

#include <boost/signals2/signal.hpp>

#include <atomic>
#include <cstdint>
#include <limits>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <unordered_map>
#include <utility>
#include <vector>

namespace wallet {

// Ordered by id, so that everyone meets them in the same order.
using KeyManagers = std::vector<ScriptPubKeyMan*>;

// A wallet's key managers: which there are, which of them hand out addresses, and whose a script is.
//
// An operation takes the wallet's mutex itself, unless it stands under "With the mutex held".
class KeyManagerRegistry : public FileBackedStorage
{
public:
    using FileBackedStorage::FileBackedStorage;

    // ---- Look-ups; with the mutex held ----

    KeyManagers ActiveKeyManagers() const;
    // The P2QR manager comes last.
    KeyManagers AllKeyManagers() const;
    ScriptPubKeyMan* KeyManagerById(const uint256& id) const;
    ScriptPubKeyMan* ActiveKeyManagerFor(OutputType type, bool internal) const;
    bool IsActiveKeyManager(const ScriptPubKeyMan& manager) const;
    // None unless the manager is active in a wallet with descriptors.
    std::optional<bool> IsInternalScriptPubKeyMan(const ScriptPubKeyMan& manager) const;
    DescriptorScriptPubKeyMan* DescriptorKeyManagerFor(const WalletDescriptor& descriptor) const;
    QuorvaneP2QRScriptPubKeyMan* P2QRKeyManager() const { return m_p2qr_key_manager.get(); }
    LegacyDataSPKM* LegacyDataKeyManager() const;
    LegacyScriptPubKeyMan* LegacyKeyManager() const;

    bool AllManagersHaveHDGeneration() const;
    bool HasCryptedKeys() const;
    // Then no passphrase opens the encrypted keys.
    bool HasLostMasterKey() const { return HasCryptedKeys() && !HasMasterKeys(); }
    // Seconds; the greatest number when the wallet has no key.
    int64_t BirthTime() const { return m_birth_time; }
    bool HasBirthTime() const { return m_birth_time != std::numeric_limits<int64_t>::max(); }
    void NoteBirthTime(int64_t time);

    // ---- Coming and going; with the mutex held ----

    QuorvaneP2QRScriptPubKeyMan& GetOrCreateP2QRKeyManager();
    LegacyDataSPKM* GetOrCreateLegacyDataKeyManager();
    LegacyScriptPubKeyMan* GetOrCreateLegacyKeyManager();
    void SetupLegacyScriptPubKeyMan();
    // Throws when there is one with this id.
    void AddScriptPubKeyMan(const uint256& id, std::unique_ptr<ScriptPubKeyMan> manager);
    DescriptorScriptPubKeyMan& LoadDescriptorKeyManager(const uint256& id, WalletDescriptor descriptor);
    void LoadActiveScriptPubKeyMan(const uint256& id, OutputType type, bool internal);
    void AddActiveScriptPubKeyMan(const uint256& id, OutputType type, bool internal);
    void AddActiveScriptPubKeyManWithDb(WalletBatch& batch, const uint256& id, OutputType type,
                                        bool internal);
    void DeactivateScriptPubKeyMan(const uint256& id, OutputType type, bool internal);
    // New descriptors for all types. Without a key they come from a new seed.
    void SetupDescriptorScriptPubKeyMans();
    void SetupDescriptorScriptPubKeyMans(WalletBatch& batch, const ExtKey& master_key);
    DescriptorScriptPubKeyMan& SetupDescriptorScriptPubKeyMan(WalletBatch& batch, const ExtKey& master_key,
                                                              OutputType type, bool internal);
    // Anew, for all that there are now.
    void ConnectKeyManagerSignals();

    // ---- Key pools ----

    bool CanHandOutAddresses(bool internal) const;
    bool RefillKeyPools(unsigned int size = 0);
    std::optional<int64_t> OldestKeyPoolTime() const;
    // With the mutex held:
    unsigned int KeyPoolSize() const;
    size_t ExternalKeyPoolCount() const;

    // ---- Ownership (ownership.cpp); with the mutex held ----

    void OnKeyPoolTopUp(const ScriptSet& scripts, ScriptPubKeyMan& manager) override;
    IsMineResult IsMine(const CScript& script) const;
    IsMineResult IsMineOutput(const CTxOut& output) const { return IsMine(output.scriptPubKey); }
    IsMineResult IsMineDestination(const TxDestination& destination) const;
    bool TransactionHasOwnOutput(const CTransaction& tx) const;
    // Grows when the wallet learns of more scripts.
    size_t KnownScriptCount() const { return m_managers_by_script.size(); }
    KeyManagers KeyManagersForScript(const CScript& script) const;
    std::unique_ptr<SigningProvider> GetSolvingProvider(const CScript& script) const;
    std::vector<WalletDescriptor> DescriptorsForScript(const CScript& script) const;
    // Of a wallet with descriptors.
    std::optional<CKey> GetKey(const CKeyID& id) const;
    std::set<ExtPubKey> GetActiveHDPubKeys() const;

    // ---- Signing (signing.cpp) ----

    // Every input, or `errors` says what is missing.
    bool SignP2QRInputs(CMutableTransaction& tx, const SpentCoins& coins, int hash_type,
                        InputErrors& errors) const;
    MessageSigningResult SignMessageText(const std::string& message, const PKHash& key_hash,
                                         std::string& signature) const;
    bool SignersGrindLowR() const;
    util::Outcome<void> ShowAddressOnSigner(const TxDestination& destination) const;

    // ---- P2QR keys and vaults (p2qr_spending.cpp) ----

    // None for what the wallet cannot spend, or only with others that it does not know.
    std::optional<P2QRSpendInfo> GetP2QRSpendInfo(const CScript& script) const;
    bool GetP2QRProgramForScript(const CScript& script, uint256& program) const;
    bool GetP2QRPubKey(const uint256& program, std::vector<unsigned char>& pubkey) const;
    bool GetP2QRSeed(const uint256& program, SecureBytes& seed) const;
    bool LoadQuorvaneP2QRKey(const uint256& program, const P2QRKeyRecord& record);
    bool LoadCryptedQuorvaneP2QRKey(const uint256& program, const P2QRCryptedKeyRecord& record);
    bool LoadQuorvaneP2QRMultisig(const uint256& program, const P2QRSignerPolicy& policy);
    // Whether the file holds P2QR keys that were refused when it was loaded.
    bool HasDamagedP2QRKeys() const { return m_has_damaged_p2qr_keys; }
    // Whether other addresses are lost, with a key, a script or a vault.
    bool HasDamagedAddresses() const { return m_has_damaged_addresses; }
    void NoteDamagedAddress() { m_has_damaged_addresses = true; }

    // ---- Imports of legacy wallets (key_manager_registry.cpp); false in others ----

    bool ImportPrivateKeys(const std::map<CKeyID, CKey>& keys, int64_t timestamp);
    bool ImportRedeemScripts(const std::set<CScript>& scripts, int64_t timestamp);
    bool ImportPublicKeys(const std::vector<std::pair<CKeyID, bool>>& ordered_keys,
                          const std::map<CKeyID, CPubKey>& pubkeys,
                          const std::map<CKeyID, std::pair<CPubKey, KeyOrigin>>& origins, bool add_keypool,
                          int64_t timestamp);

    // ---- What older programs left out ----

    // Version 0 stands for the latest one.
    bool UpgradeWallet(int version, bilingual_str& error);
    // These two wait until the keys are unlocked.
    void UpgradeLegacyKeyMetadata();
    void UpgradeDescriptorCaches();

    boost::signals2::signal<void(bool has_watch_only)> NotifyWatchOnlyState;
    boost::signals2::signal<void()> NotifyAddressSupplyChanged;

protected:
    // How many keys a new manager keeps ready.
    virtual int64_t NewKeyPoolSize() const = 0;
    // With everything that knows of it.
    void ForgetKeyManager(const uint256& id);

private:
    void ForgetScriptsOf(const ScriptPubKeyMan& manager);

    std::map<uint256, std::unique_ptr<ScriptPubKeyMan>> m_spk_managers;
    std::map<OutputType, ScriptPubKeyMan*> m_external_spk_managers;
    std::map<OutputType, ScriptPubKeyMan*> m_internal_spk_managers;
    std::unique_ptr<QuorvaneP2QRScriptPubKeyMan> m_p2qr_key_manager;
    bool m_has_damaged_p2qr_keys{false};
    bool m_has_damaged_addresses{false};
    // Who made a script.
    std::unordered_map<CScript, KeyManagers, SipKeyedHasher> m_managers_by_script;
    std::atomic<int64_t> m_birth_time{std::numeric_limits<int64_t>::max()};
    std::vector<boost::signals2::scoped_connection> m_key_manager_connections;
};

} // namespace wallet
