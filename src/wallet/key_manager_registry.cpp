#include "psbt/external_signer.h"
#include "script/descriptor/descriptor.h"
#include "util/checks.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <array>
#include <limits>
#include <stdexcept>

namespace wallet {

namespace {

constexpr std::array DESCRIPTOR_OUTPUT_TYPES{OutputType::LEGACY, OutputType::P2SH_SEGWIT, OutputType::BECH32,
                                             OutputType::BECH32M};

const char* BooleanText(bool value) { return value ? "true" : "false"; }

ExtKey NewMasterKey()
{
    const CKey seed = CKey::GenerateRandom();
    FATAL_CHECK(seed.CheckPubKeyMatch(seed.ComputePubKey()));
    ExtKey master_key;
    master_key.InitFromSeed(seed);
    return master_key;
}

} // namespace

// ---- Look-ups ----

KeyManagers CWallet::ActiveKeyManagers() const
{
    KeyManagers managers;
    for (const auto& [id, manager] : m_spk_managers)
        if (IsActiveKeyManager(*manager)) managers.push_back(manager.get());
    return managers;
}

KeyManagers CWallet::AllKeyManagers() const
{
    KeyManagers managers;
    for (const auto& [id, manager] : m_spk_managers) managers.push_back(manager.get());
    if (m_p2qr_key_manager) managers.push_back(m_p2qr_key_manager.get());
    return managers;
}

ScriptPubKeyMan* CWallet::KeyManagerById(const uint256& id) const
{
    const auto entry = m_spk_managers.find(id);
    return entry == m_spk_managers.end() ? nullptr : entry->second.get();
}

ScriptPubKeyMan* CWallet::ActiveKeyManagerFor(OutputType type, bool internal) const
{
    const auto& managers = internal ? m_internal_spk_managers : m_external_spk_managers;
    const auto entry = managers.find(type);
    return entry == managers.end() ? nullptr : entry->second;
}

bool CWallet::IsActiveKeyManager(const ScriptPubKeyMan& manager) const
{
    const auto is_it = [&manager](const auto& entry) { return entry.second == &manager; };
    return std::any_of(m_external_spk_managers.begin(), m_external_spk_managers.end(), is_it) ||
           std::any_of(m_internal_spk_managers.begin(), m_internal_spk_managers.end(), is_it);
}

std::optional<bool> CWallet::IsInternalScriptPubKeyMan(const ScriptPubKeyMan& manager) const
{
    if (IsLegacy() || !IsActiveKeyManager(manager)) return std::nullopt;
    const auto* descriptor_manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(&manager);
    if (!descriptor_manager)
        throw std::runtime_error{"IsInternalScriptPubKeyMan: unexpected ScriptPubKeyMan type."};
    const OutputType type = descriptor_manager->AddressType();
    // A damaged file may have made a descriptor active that has no addresses of one type.
    if (type == OutputType::UNKNOWN) return std::nullopt;
    return ActiveKeyManagerFor(type, /*internal=*/true) == &manager;
}

DescriptorScriptPubKeyMan* CWallet::DescriptorKeyManagerFor(const WalletDescriptor& descriptor) const
{
    auto* manager = dynamic_cast<DescriptorScriptPubKeyMan*>(KeyManagerById(descriptor.id));
    return manager && manager->MatchesWalletDescriptor(descriptor) ? manager : nullptr;
}

LegacyDataSPKM* CWallet::LegacyDataKeyManager() const
{
    if (!IsLegacy()) return nullptr;
    return dynamic_cast<LegacyDataSPKM*>(ActiveKeyManagerFor(OutputType::LEGACY, /*internal=*/true));
}

LegacyScriptPubKeyMan* CWallet::LegacyKeyManager() const
{
    return dynamic_cast<LegacyScriptPubKeyMan*>(LegacyDataKeyManager());
}

bool CWallet::AllManagersHaveHDGeneration() const
{
    const KeyManagers managers = ActiveKeyManagers();
    return !managers.empty() &&
           std::all_of(managers.begin(), managers.end(),
                       [](const ScriptPubKeyMan* manager) { return manager->HasHDGeneration(); });
}

bool CWallet::HasCryptedKeys() const
{
    const KeyManagers managers = AllKeyManagers();
    return std::any_of(managers.begin(), managers.end(),
                       [](const ScriptPubKeyMan* manager) { return manager->HasCryptedKeys(); });
}

unsigned int CWallet::KeyPoolSize() const
{
    unsigned int size = 0;
    for (const ScriptPubKeyMan* manager : ActiveKeyManagers()) size += manager->KeyPoolSize();
    return size;
}

size_t CWallet::ExternalKeyPoolCount() const
{
    if (const LegacyScriptPubKeyMan* legacy = LegacyKeyManager()) return legacy->ExternalKeyPoolCount();
    size_t count = 0;
    for (const auto& [type, manager] : m_external_spk_managers) count += manager->KeyPoolSize();
    return count;
}

std::optional<int64_t> CWallet::OldestKeyPoolTime() const
{
    const UniqueLock lock{m_wallet_mutex};
    if (m_spk_managers.empty()) return std::nullopt;
    int64_t oldest = std::numeric_limits<int64_t>::max();
    for (const auto& [id, manager] : m_spk_managers) {
        const std::optional<int64_t> time = manager->OldestKeyPoolTime();
        if (!time) return std::nullopt;
        oldest = std::min(oldest, *time);
    }
    return oldest;
}

// ---- Coming and going ----

void CWallet::AddScriptPubKeyMan(const uint256& id, std::unique_ptr<ScriptPubKeyMan> manager)
{
    const int64_t first_key_time = manager->FirstKeyTime();
    if (!m_spk_managers.try_emplace(id, std::move(manager)).second)
        throw std::runtime_error{"The wallet has a key manager " + id.ToString() + " already"};
    NoteBirthTime(first_key_time);
}

void CWallet::ForgetScriptsOf(const ScriptPubKeyMan& manager)
{
    for (auto entry = m_managers_by_script.begin(); entry != m_managers_by_script.end();) {
        KeyManagers& managers = entry->second;
        managers.erase(std::remove(managers.begin(), managers.end(), &manager), managers.end());
        entry = managers.empty() ? m_managers_by_script.erase(entry) : std::next(entry);
    }
}

void CWallet::ForgetKeyManager(const uint256& id)
{
    const UniqueLock lock{m_wallet_mutex};
    const auto entry = m_spk_managers.find(id);
    if (entry == m_spk_managers.end()) return;
    const auto is_it = [&entry](const auto& active) { return active.second == entry->second.get(); };
    std::erase_if(m_external_spk_managers, is_it);
    std::erase_if(m_internal_spk_managers, is_it);
    ForgetScriptsOf(*entry->second);
    m_spk_managers.erase(entry);
}

QuorvaneP2QRScriptPubKeyMan& CWallet::GetOrCreateP2QRKeyManager()
{
    if (!m_p2qr_key_manager) {
        m_p2qr_key_manager = std::make_unique<QuorvaneP2QRScriptPubKeyMan>(*this);
        // Restored keys and vaults are of any age, and new ones may be older than a wrong clock says: blocks
        // that are yet to come may pay to them, whatever their time.
        NoteBirthTime(m_p2qr_key_manager->FirstKeyTime());
    }
    return *m_p2qr_key_manager;
}

void CWallet::SetupLegacyScriptPubKeyMan()
{
    if (!IsLegacy() || !m_spk_managers.empty()) return;
    std::unique_ptr<ScriptPubKeyMan> manager;
    if (Database().FormatName() == "bdb_ro") {
        manager = std::make_unique<LegacyDataSPKM>(*this);
    } else {
        manager = std::make_unique<LegacyScriptPubKeyMan>(*this, m_settings.keypool_size);
    }
    for (const OutputType type : LEGACY_OUTPUT_TYPES)
        m_internal_spk_managers[type] = m_external_spk_managers[type] = manager.get();
    const uint256 id = manager->ManagerId();
    AddScriptPubKeyMan(id, std::move(manager));
}

LegacyDataSPKM* CWallet::GetOrCreateLegacyDataKeyManager()
{
    SetupLegacyScriptPubKeyMan();
    return LegacyDataKeyManager();
}

LegacyScriptPubKeyMan* CWallet::GetOrCreateLegacyKeyManager()
{
    SetupLegacyScriptPubKeyMan();
    return LegacyKeyManager();
}

DescriptorScriptPubKeyMan& CWallet::LoadDescriptorKeyManager(const uint256& id, WalletDescriptor descriptor)
{
    std::unique_ptr<DescriptorScriptPubKeyMan> manager;
    if (IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER)) {
        manager = std::make_unique<ExternalSignerScriptPubKeyMan>(*this, std::move(descriptor),
                                                                  m_settings.keypool_size);
    } else {
        manager = std::make_unique<DescriptorScriptPubKeyMan>(*this, std::move(descriptor),
                                                              m_settings.keypool_size);
    }
    DescriptorScriptPubKeyMan& loaded = *manager;
    AddScriptPubKeyMan(id, std::move(manager));
    return loaded;
}

void CWallet::ConnectKeyManagerSignals()
{
    const UniqueLock lock{m_wallet_mutex};
    m_key_manager_connections.clear();
    const auto keep = [this](boost::signals2::connection connection) {
        m_key_manager_connections.emplace_back(std::move(connection));
    };
    for (const auto& [id, manager] : m_spk_managers) {
        keep(manager->WatchOnlyChanged.connect(
            [this](bool has_watch_only) { NotifyWatchOnlyState(has_watch_only); }));
        keep(manager->CanHandOutAddressesChanged.connect([this] { NotifyAddressSupplyChanged(); }));
        keep(manager->FirstKeyTimeChanged.connect(
            [this](const ScriptPubKeyMan&, int64_t time) { NoteBirthTime(time); }));
    }
}

// ---- Active managers ----

void CWallet::LoadActiveScriptPubKeyMan(const uint256& id, OutputType type, bool internal)
{
    const UniqueLock lock{m_wallet_mutex};
    // A damaged file may have it otherwise.
    if (IsLegacy()) throw std::runtime_error{"Only wallets with descriptors choose their key managers"};
    WalletLogPrintf("Setting spkMan to active: id = %s, type = %s, internal = %s\n", id.ToString(),
                    OutputTypeToString(type), BooleanText(internal));
    auto& managers = internal ? m_internal_spk_managers : m_external_spk_managers;
    auto& others = internal ? m_external_spk_managers : m_internal_spk_managers;
    ScriptPubKeyMan* manager = m_spk_managers.at(id).get();
    managers[type] = manager;
    if (const auto other = others.find(type); other != others.end() && other->second == manager)
        others.erase(other);
    NotifyAddressSupplyChanged();
}

void CWallet::AddActiveScriptPubKeyMan(const uint256& id, OutputType type, bool internal)
{
    WalletBatch batch{Database()};
    AddActiveScriptPubKeyManWithDb(batch, id, type, internal);
}

// Active from the commit on: until then nobody may be given an address of a manager that can still be lost.
void CWallet::AddActiveScriptPubKeyManWithDb(WalletBatch& batch, const uint256& id, OutputType type,
                                             bool internal)
{
    const ScriptPubKeyMan* other = ActiveKeyManagerFor(type, !internal);
    const bool changes_sides = other && other == KeyManagerById(id);
    if (!batch.WriteActiveManagerRecord(static_cast<uint8_t>(type), id, internal) ||
        (changes_sides && !batch.EraseActiveManagerRecord(static_cast<uint8_t>(type), !internal))) {
        throw std::runtime_error{"AddActiveScriptPubKeyManWithDb: writing active ScriptPubKeyMan id failed"};
    }
    batch.WhenStored([this, id, type, internal] { LoadActiveScriptPubKeyMan(id, type, internal); });
}

void CWallet::DeactivateScriptPubKeyMan(const uint256& id, OutputType type, bool internal)
{
    const UniqueLock lock{m_wallet_mutex};
    const ScriptPubKeyMan* manager = ActiveKeyManagerFor(type, internal);
    if (manager && manager->ManagerId() == id) {
        WalletLogPrintf("Deactivate spkMan: id = %s, type = %s, internal = %s\n", id.ToString(),
                        OutputTypeToString(type), BooleanText(internal));
        if (!WalletBatch{Database()}.EraseActiveManagerRecord(static_cast<uint8_t>(type), internal)) {
            throw std::runtime_error{"DeactivateScriptPubKeyMan: erasing active ScriptPubKeyMan id failed"};
        }
        (internal ? m_internal_spk_managers : m_external_spk_managers).erase(type);
    }
    NotifyAddressSupplyChanged();
}

// ---- New descriptors ----

DescriptorScriptPubKeyMan& CWallet::SetupDescriptorScriptPubKeyMan(WalletBatch& batch,
                                                                   const ExtKey& master_key, OutputType type,
                                                                   bool internal)
{
    const UniqueLock lock{m_wallet_mutex};
    if (IsKeysLocked()) {
        throw std::runtime_error{
            "SetupDescriptorScriptPubKeyMan: Wallet is locked, cannot setup new descriptors"};
    }
    auto manager = std::make_unique<DescriptorScriptPubKeyMan>(*this, m_settings.keypool_size);
    DescriptorScriptPubKeyMan& made = *manager;
    try {
        if (!made.SetupDescriptorGeneration(batch, master_key, type, internal)) {
            throw std::runtime_error{"SetupDescriptorScriptPubKeyMan: Could not store new descriptors"};
        }
        if (KeyManagerById(made.ManagerId()))
            throw std::runtime_error{
                "SetupDescriptorScriptPubKeyMan: The wallet has this descriptor already"};
    } catch (...) {
        ForgetScriptsOf(made);
        throw;
    }
    const uint256 id = made.ManagerId();
    AddScriptPubKeyMan(id, std::move(manager));
    // One that outlives a lost transaction would take its private key for stored.
    if (batch.HasActiveTxn()) {
        batch.AddTxnCallbacks({.commit_action = [] {}, .abort_action = [this, id] { ForgetKeyManager(id); }});
    }
    AddActiveScriptPubKeyManWithDb(batch, id, type, internal);
    return made;
}

void CWallet::SetupDescriptorScriptPubKeyMans(WalletBatch& batch, const ExtKey& master_key)
{
    for (const bool internal : {false, true})
        for (const OutputType type : DESCRIPTOR_OUTPUT_TYPES)
            SetupDescriptorScriptPubKeyMan(batch, master_key, type, internal);
}

void CWallet::SetupDescriptorScriptPubKeyMans()
{
    const UniqueLock lock{m_wallet_mutex};
    if (IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER)) {
        throw std::runtime_error{"Compiled without external signing support (required for external signing)"};
    }
    const bool stored = RunWithinTxn(Database(), "setup descriptors", [this](WalletBatch& batch) {
        SetupDescriptorScriptPubKeyMans(batch, NewMasterKey());
        return batch.EraseDueRecord(record_type::NEW_KEYS_DUE);
    });
    if (!stored) throw std::runtime_error{"Error: cannot process db transaction for descriptors setup"};
    ConnectKeyManagerSignals();
}

DescriptorScriptPubKeyMan* CWallet::AddWalletDescriptor(WalletDescriptor descriptor,
                                                        const FlatSigningProvider& private_keys,
                                                        const std::string& label, bool internal)
{
    const UniqueLock lock{m_wallet_mutex};
    if (IsLegacy()) {
        WalletLogPrintf("Cannot add WalletDescriptor to a non-descriptor wallet\n");
        return nullptr;
    }
    DescriptorScriptPubKeyMan* manager = DescriptorKeyManagerFor(descriptor);
    const bool is_new = !manager;
    if (is_new) {
        const uint256 id = descriptor.id;
        manager = &LoadDescriptorKeyManager(id, std::move(descriptor));
    } else {
        WalletLogPrintf("Update existing descriptor: %s\n", descriptor.descriptor->PublicText());
        manager->UpdateWalletDescriptor(std::move(descriptor));
    }

    const bool stored = RunWithinTxn(Database(), "descriptor import", [&](WalletBatch& batch) {
        try {
            return StoreImportedDescriptor(batch, *manager, private_keys, label, internal);
        } catch (const std::runtime_error& error) {
            WalletLogPrintf("Could not import a descriptor: %s\n", error.what());
            return false;
        }
    });
    if (stored) {
        ConnectKeyManagerSignals();
        ResetCachedAmounts();
        return manager;
    }
    if (is_new) ForgetKeyManager(manager->ManagerId());
    return nullptr;
}

bool CWallet::StoreImportedDescriptor(WalletBatch& batch, DescriptorScriptPubKeyMan& manager,
                                      const FlatSigningProvider& private_keys, const std::string& label,
                                      bool internal)
{
    for (const auto& [id, key] : private_keys.key_map)
        if (!manager.AddDescriptorKeyWithDB(batch, key, key.ComputePubKey())) return false;
    if (!manager.TopUpWithDB(batch)) {
        WalletLogPrintf("Could not top up scriptPubKeys\n");
        return false;
    }
    ClearBlankFlag(batch);
    if (manager.HasHDGeneration()) return true;

    const ScriptSet scripts = manager.ScriptPubKeySet();
    if (scripts.empty()) {
        WalletLogPrintf("Could not generate scriptPubKeys (cache is empty)\n");
        return false;
    }
    if (internal) return true;
    for (const CScript& script : scripts) {
        TxDestination destination;
        if (DestinationFromScript(script, destination) &&
            !StoreAddressBookEntryInBatch(batch, destination, label, AddressPurpose::RECEIVE)) {
            return false;
        }
    }
    return true;
}

// ---- What older programs left out ----

void CWallet::UpgradeLegacyKeyMetadata()
{
    if (IsKeysLocked() || IsWalletFlagSet(WALLET_FLAG_KEY_ORIGIN_METADATA)) return;
    LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    if (!legacy) return;
    legacy->AddKeyOriginsToMetadata();
    SetWalletFlag(WALLET_FLAG_KEY_ORIGIN_METADATA);
}

void CWallet::UpgradeDescriptorCaches()
{
    if (IsLegacy() || IsKeysLocked() || IsWalletFlagSet(WALLET_FLAG_LAST_HARDENED_XPUB_CACHED)) return;
    for (const auto& [id, manager] : m_spk_managers) {
        if (auto* descriptor_manager = dynamic_cast<DescriptorScriptPubKeyMan*>(manager.get()))
            descriptor_manager->UpgradeDescriptorCache();
    }
    SetWalletFlag(WALLET_FLAG_LAST_HARDENED_XPUB_CACHED);
}

} // namespace wallet
