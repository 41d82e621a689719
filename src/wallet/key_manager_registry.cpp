/*
 * Keeps a wallet's key managers and decides which of them serves each output type on the external
 * and the internal side. m_spk_managers owns the managers by id, while the two maps of active
 * managers and the script index hold plain pointers to them, so those pointers must go before a
 * manager does. A new descriptor manager is stored and added first and becomes active once its
 * batch is stored; a legacy wallet has one manager in all its slots. Methods that hold
 * m_wallet_mutex call others that take it again, so it has to be recursive.
 */
#include "wallet/key_manager_registry.h"

#include "script/descriptor/descriptor.h"
#include "util/checks.h"

#include <algorithm>
#include <array>
#include <limits>
#include <stdexcept>

using tinyformat::formatBilingual;

namespace wallet {

namespace {

// A new descriptor wallet gets one manager for each of these types on each side, eight in all, and
// CanHandOutAddresses() asks about the same four types.
constexpr std::array DESCRIPTOR_OUTPUT_TYPES{OutputType::LEGACY, OutputType::P2SH_SEGWIT, OutputType::BECH32,
                                             OutputType::BECH32M};

const char* BooleanText(bool value) { return value ? "true" : "false"; }

// The random key serves only as the seed of the master key. It must first reproduce its own public
// key, so that a faulty key stops the program before anything is derived from it.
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

KeyManagers KeyManagerRegistry::ActiveKeyManagers() const
{
    // Goes through the owning map, not the maps of active managers, so a manager that fills
    // several slots is listed once. The sums and loops over this list depend on that.
    KeyManagers managers;
    for (const auto& [id, manager] : m_spk_managers)
        if (IsActiveKeyManager(*manager)) managers.push_back(manager.get());
    return managers;
}

KeyManagers KeyManagerRegistry::AllKeyManagers() const
{
    KeyManagers managers;
    for (const auto& [id, manager] : m_spk_managers) managers.push_back(manager.get());
    // This manager lives outside m_spk_managers. It counts here, and so in HasCryptedKeys(), but
    // neither KeyManagerById() nor ActiveKeyManagers() finds it, and refilling the pools passes it
    // by.
    if (m_p2qr_key_manager) managers.push_back(m_p2qr_key_manager.get());
    return managers;
}

ScriptPubKeyMan* KeyManagerRegistry::KeyManagerById(const uint256& id) const
{
    const auto entry = m_spk_managers.find(id);
    return entry == m_spk_managers.end() ? nullptr : entry->second.get();
}

ScriptPubKeyMan* KeyManagerRegistry::ActiveKeyManagerFor(OutputType type, bool internal) const
{
    const auto& managers = internal ? m_internal_spk_managers : m_external_spk_managers;
    const auto entry = managers.find(type);
    return entry == managers.end() ? nullptr : entry->second;
}

bool KeyManagerRegistry::IsActiveKeyManager(const ScriptPubKeyMan& manager) const
{
    // Compares addresses, not ids: another object with the same id would not count as active.
    const auto is_it = [&manager](const auto& entry) { return entry.second == &manager; };
    return std::any_of(m_external_spk_managers.begin(), m_external_spk_managers.end(), is_it) ||
           std::any_of(m_internal_spk_managers.begin(), m_internal_spk_managers.end(), is_it);
}

std::optional<bool> KeyManagerRegistry::IsInternalScriptPubKeyMan(const ScriptPubKeyMan& manager) const
{
    // No value means that the question has no answer: a legacy manager serves both sides at once,
    // and an inactive one serves neither.
    if (IsLegacy() || !IsActiveKeyManager(manager)) return std::nullopt;
    const auto* descriptor_manager = dynamic_cast<const DescriptorScriptPubKeyMan*>(&manager);
    if (!descriptor_manager)
        throw std::runtime_error{"IsInternalScriptPubKeyMan: unexpected ScriptPubKeyMan type."};
    const OutputType type = descriptor_manager->AddressType();
    // A damaged file may have made a descriptor active that has no addresses of one type.
    if (type == OutputType::UNKNOWN) return std::nullopt;
    // LoadActiveScriptPubKeyMan() keeps a manager from holding both sides of a type, so looking at
    // the internal slot is enough to tell them apart.
    return ActiveKeyManagerFor(type, /*internal=*/true) == &manager;
}

DescriptorScriptPubKeyMan*
KeyManagerRegistry::DescriptorKeyManagerFor(const WalletDescriptor& descriptor) const
{
    // The cast turns a missing manager and one of another kind alike into null. A matching id is
    // not enough: the manager must also accept the descriptor itself.
    auto* manager = dynamic_cast<DescriptorScriptPubKeyMan*>(KeyManagerById(descriptor.id));
    return manager && manager->MatchesWalletDescriptor(descriptor) ? manager : nullptr;
}

LegacyDataSPKM* KeyManagerRegistry::LegacyDataKeyManager() const
{
    if (!IsLegacy()) return nullptr;
    // SetupLegacyScriptPubKeyMan() puts the same manager on both sides, so the external slot would
    // give the same answer.
    return dynamic_cast<LegacyDataSPKM*>(ActiveKeyManagerFor(OutputType::LEGACY, /*internal=*/true));
}

// Null for a descriptor wallet, and also for a legacy one read from a bdb_ro database, whose
// manager is a plain LegacyDataSPKM. Callers have to handle both.
LegacyScriptPubKeyMan* KeyManagerRegistry::LegacyKeyManager() const
{
    return dynamic_cast<LegacyScriptPubKeyMan*>(LegacyDataKeyManager());
}

bool KeyManagerRegistry::AllManagersHaveHDGeneration() const
{
    const KeyManagers managers = ActiveKeyManagers();
    // all_of() is true for an empty list, so a wallet without active managers has to be ruled out
    // first.
    return !managers.empty() &&
           std::all_of(managers.begin(), managers.end(),
                       [](const ScriptPubKeyMan* manager) { return manager->HasHDGeneration(); });
}

bool KeyManagerRegistry::HasCryptedKeys() const
{
    const KeyManagers managers = AllKeyManagers();
    return std::any_of(managers.begin(), managers.end(),
                       [](const ScriptPubKeyMan* manager) { return manager->HasCryptedKeys(); });
}

void KeyManagerRegistry::NoteBirthTime(int64_t time)
{
    int64_t known = m_birth_time;
    // The birth time only ever moves back here. A failed exchange loads the current value into
    // known, and the comparison is made again. With 500 known and 300 offered, another thread may
    // store 200 first: the exchange fails, known becomes 200, and the loop ends with 200 kept.
    while (time < known && !m_birth_time.compare_exchange_weak(known, time)) {
    }
}

// ---- Coming and going ----

void KeyManagerRegistry::AddScriptPubKeyMan(const uint256& id, std::unique_ptr<ScriptPubKeyMan> manager)
{
    // Read before the move below, which leaves the pointer null. The time is noted only once the
    // manager has really been added.
    const int64_t first_key_time = manager->FirstKeyTime();
    // try_emplace() leaves an existing manager alone; the rejected one is destroyed as the
    // exception leaves, so no pointer to it may remain elsewhere.
    if (!m_spk_managers.try_emplace(id, std::move(manager)).second)
        throw std::runtime_error{"The wallet has a key manager " + id.ToString() + " already"};
    NoteBirthTime(first_key_time);
}

void KeyManagerRegistry::ForgetScriptsOf(const ScriptPubKeyMan& manager)
{
    // The index leads from scripts to managers and not back, so the whole of it is searched. A
    // script that loses its last manager is dropped too, which keeps empty lists out of the index.
    for (auto entry = m_managers_by_script.begin(); entry != m_managers_by_script.end();) {
        KeyManagers& managers = entry->second;
        managers.erase(std::remove(managers.begin(), managers.end(), &manager), managers.end());
        // An erased entry invalidates its iterator, so the loop goes on from the one that erase()
        // returns.
        entry = managers.empty() ? m_managers_by_script.erase(entry) : std::next(entry);
    }
}

void KeyManagerRegistry::ForgetKeyManager(const uint256& id)
{
    // An unknown id is ignored. The plain pointers are removed first and the owning entry last,
    // because erasing that entry destroys the manager they point to.
    const UniqueLock lock{m_wallet_mutex};
    const auto entry = m_spk_managers.find(id);
    if (entry == m_spk_managers.end()) return;
    const auto is_it = [&entry](const auto& active) { return active.second == entry->second.get(); };
    std::erase_if(m_external_spk_managers, is_it);
    std::erase_if(m_internal_spk_managers, is_it);
    ForgetScriptsOf(*entry->second);
    m_spk_managers.erase(entry);
}

// Made on first use and the same object from then on, so its birth time is noted once.
QuorvaneP2QRScriptPubKeyMan& KeyManagerRegistry::GetOrCreateP2QRKeyManager()
{
    if (!m_p2qr_key_manager) {
        m_p2qr_key_manager = std::make_unique<QuorvaneP2QRScriptPubKeyMan>(*this);
        // Restored keys and vaults are of any age, and new ones may be older than a wrong clock says: blocks
        // that are yet to come may pay to them, whatever their time.
        NoteBirthTime(m_p2qr_key_manager->FirstKeyTime());
    }
    return *m_p2qr_key_manager;
}

void KeyManagerRegistry::SetupLegacyScriptPubKeyMan()
{
    // Makes this harmless to repeat, as the two methods below do on each call. It also ensures
    // that the id added at the end cannot be taken, which would leave the slots pointing to a
    // destroyed manager.
    if (!IsLegacy() || !m_spk_managers.empty()) return;
    std::unique_ptr<ScriptPubKeyMan> manager;
    if (Database().FormatName() == "bdb_ro") {
        manager = std::make_unique<LegacyDataSPKM>(*this);
    } else {
        manager = std::make_unique<LegacyScriptPubKeyMan>(*this, NewKeyPoolSize());
    }
    // The slots are filled while the local pointer still owns the manager; after the move it would
    // give them null.
    for (const OutputType type : LEGACY_OUTPUT_TYPES)
        m_internal_spk_managers[type] = m_external_spk_managers[type] = manager.get();
    // Taken in a statement of its own: within one call, the move could come before the id is read.
    const uint256 id = manager->ManagerId();
    AddScriptPubKeyMan(id, std::move(manager));
}

LegacyDataSPKM* KeyManagerRegistry::GetOrCreateLegacyDataKeyManager()
{
    SetupLegacyScriptPubKeyMan();
    return LegacyDataKeyManager();
}

// Can still return null: nothing is created for a descriptor wallet, and a bdb_ro database gets
// the simpler manager.
LegacyScriptPubKeyMan* KeyManagerRegistry::GetOrCreateLegacyKeyManager()
{
    SetupLegacyScriptPubKeyMan();
    return LegacyKeyManager();
}

DescriptorScriptPubKeyMan& KeyManagerRegistry::LoadDescriptorKeyManager(const uint256& id,
                                                                        WalletDescriptor descriptor)
{
    std::unique_ptr<DescriptorScriptPubKeyMan> manager;
    if (IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER)) {
        manager =
            std::make_unique<ExternalSignerScriptPubKeyMan>(*this, std::move(descriptor), NewKeyPoolSize());
    } else {
        manager = std::make_unique<DescriptorScriptPubKeyMan>(*this, std::move(descriptor), NewKeyPoolSize());
    }
    // The object stays where it is on the heap when its ownership moves into the map, so this
    // reference remains valid. Loading does not make the manager active;
    // LoadActiveScriptPubKeyMan() does.
    DescriptorScriptPubKeyMan& loaded = *manager;
    AddScriptPubKeyMan(id, std::move(manager));
    return loaded;
}

void KeyManagerRegistry::ConnectKeyManagerSignals()
{
    const UniqueLock lock{m_wallet_mutex};
    // The list is built anew on each call, since SetupDescriptorScriptPubKeyMans() comes here
    // again after adding managers. The callbacks capture this registry and must not outlive it.
    m_key_manager_connections.clear();
    const auto keep = [this](boost::signals2::connection connection) {
        m_key_manager_connections.emplace_back(std::move(connection));
    };
    for (const auto& [id, manager] : m_spk_managers) {
        keep(manager->WatchOnlyChanged.connect(
            [this](bool has_watch_only) { NotifyWatchOnlyState(has_watch_only); }));
        keep(manager->CanHandOutAddressesChanged.connect([this] { NotifyAddressSupplyChanged(); }));
        // May report any time: NoteBirthTime() ignores one that is not earlier than what it knows.
        keep(manager->FirstKeyTimeChanged.connect(
            [this](const ScriptPubKeyMan&, int64_t time) { NoteBirthTime(time); }));
    }
}

// ---- Active managers ----

void KeyManagerRegistry::LoadActiveScriptPubKeyMan(const uint256& id, OutputType type, bool internal)
{
    // Changes memory only; the record in the database is the business of
    // AddActiveScriptPubKeyManWithDb().
    const UniqueLock lock{m_wallet_mutex};
    // A damaged file may have it otherwise.
    if (IsLegacy()) throw std::runtime_error{"Only wallets with descriptors choose their key managers"};
    WalletLogPrintf("Setting spkMan to active: id = %s, type = %s, internal = %s\n", id.ToString(),
                    OutputTypeToString(type), BooleanText(internal));
    auto& managers = internal ? m_internal_spk_managers : m_external_spk_managers;
    auto& others = internal ? m_external_spk_managers : m_internal_spk_managers;
    // at() throws for an unknown id, and does so before either map has changed.
    ScriptPubKeyMan* manager = m_spk_managers.at(id).get();
    managers[type] = manager;
    // A manager that changes sides leaves its old slot. If it served BECH32 externally and is now
    // made internal, the external BECH32 slot becomes empty. A different manager on the other side
    // stays, and one replaced in this slot remains in m_spk_managers.
    if (const auto other = others.find(type); other != others.end() && other->second == manager)
        others.erase(other);
    NotifyAddressSupplyChanged();
}

void KeyManagerRegistry::AddActiveScriptPubKeyMan(const uint256& id, OutputType type, bool internal)
{
    WalletBatch batch{Database()};
    AddActiveScriptPubKeyManWithDb(batch, id, type, internal);
}

// Active from the commit on: until then nobody may be given an address of a manager that can still be lost.
void KeyManagerRegistry::AddActiveScriptPubKeyManWithDb(WalletBatch& batch, const uint256& id,
                                                        OutputType type, bool internal)
{
    const ScriptPubKeyMan* other = ActiveKeyManagerFor(type, !internal);
    // The first test matters: without it, an empty slot and an unknown id would both be null and
    // compare as equal.
    const bool changes_sides = other && other == KeyManagerById(id);
    // When the manager changes sides, the record of the old side must go as well, or the file
    // would name it for both. A failure throws before the callback is registered, so the active
    // maps stay as they were.
    if (!batch.WriteActiveManagerRecord(static_cast<uint8_t>(type), id, internal) ||
        (changes_sides && !batch.EraseActiveManagerRecord(static_cast<uint8_t>(type), !internal))) {
        throw std::runtime_error{"AddActiveScriptPubKeyManWithDb: writing active ScriptPubKeyMan id failed"};
    }
    // The id is captured by value, because the callback may run after the caller's reference has
    // ended.
    batch.WhenStored([this, id, type, internal] { LoadActiveScriptPubKeyMan(id, type, internal); });
}

void KeyManagerRegistry::DeactivateScriptPubKeyMan(const uint256& id, OutputType type, bool internal)
{
    const UniqueLock lock{m_wallet_mutex};
    const ScriptPubKeyMan* manager = ActiveKeyManagerFor(type, internal);
    // Acts only if this very manager holds the slot, so an outdated id cannot remove its
    // successor. The manager itself stays in m_spk_managers and keeps its scripts.
    if (manager && manager->ManagerId() == id) {
        WalletLogPrintf("Deactivate spkMan: id = %s, type = %s, internal = %s\n", id.ToString(),
                        OutputTypeToString(type), BooleanText(internal));
        // The record goes before the slot: if erasing it fails, memory still agrees with the file.
        if (!WalletBatch{Database()}.EraseActiveManagerRecord(static_cast<uint8_t>(type), internal)) {
            throw std::runtime_error{"DeactivateScriptPubKeyMan: erasing active ScriptPubKeyMan id failed"};
        }
        (internal ? m_internal_spk_managers : m_external_spk_managers).erase(type);
    }
    NotifyAddressSupplyChanged();
}

// ---- New descriptors ----

DescriptorScriptPubKeyMan& KeyManagerRegistry::SetupDescriptorScriptPubKeyMan(WalletBatch& batch,
                                                                              const ExtKey& master_key,
                                                                              OutputType type, bool internal)
{
    const UniqueLock lock{m_wallet_mutex};
    if (IsKeysLocked()) {
        throw std::runtime_error{
            "SetupDescriptorScriptPubKeyMan: Wallet is locked, cannot setup new descriptors"};
    }
    auto manager = std::make_unique<DescriptorScriptPubKeyMan>(*this, NewKeyPoolSize());
    DescriptorScriptPubKeyMan& made = *manager;
    try {
        if (!made.SetupDescriptorGeneration(batch, master_key, type, internal)) {
            throw std::runtime_error{"SetupDescriptorScriptPubKeyMan: Could not store new descriptors"};
        }
        // AddScriptPubKeyMan() would refuse a duplicate too, but outside this block, where the new
        // manager's scripts would not be taken out of the index.
        if (KeyManagerById(made.ManagerId()))
            throw std::runtime_error{
                "SetupDescriptorScriptPubKeyMan: The wallet has this descriptor already"};
    } catch (...) {
        // The new manager is destroyed as the exception leaves, so the index must let go of it
        // now. ForgetKeyManager() would not do: it goes by id, and for a duplicate it would remove
        // the older manager.
        ForgetScriptsOf(made);
        throw;
    }
    const uint256 id = made.ManagerId();
    AddScriptPubKeyMan(id, std::move(manager));
    // One that outlives a lost transaction would take its private key for stored.
    if (batch.HasActiveTxn()) {
        // Nothing is left to do on commit, since activation has its own callback. On abort the
        // manager is taken out again by id.
        batch.AddTxnCallbacks({.commit_action = [] {}, .abort_action = [this, id] { ForgetKeyManager(id); }});
    }
    AddActiveScriptPubKeyManWithDb(batch, id, type, internal);
    return made;
}

void KeyManagerRegistry::SetupDescriptorScriptPubKeyMans(WalletBatch& batch, const ExtKey& master_key)
{
    // The external managers come first, then the internal ones, all from one master key. A failure
    // throws midway and leaves the undoing to the transaction of the caller.
    for (const bool internal : {false, true})
        for (const OutputType type : DESCRIPTOR_OUTPUT_TYPES)
            SetupDescriptorScriptPubKeyMan(batch, master_key, type, internal);
}

void KeyManagerRegistry::SetupDescriptorScriptPubKeyMans()
{
    const UniqueLock lock{m_wallet_mutex};
    if (IsWalletFlagSet(WALLET_FLAG_EXTERNAL_SIGNER)) {
        throw std::runtime_error{"Compiled without external signing support (required for external signing)"};
    }
    // The descriptors and the removal of the NEW_KEYS_DUE record share one transaction, so the
    // record cannot disappear without the keys being stored, nor can only some of the descriptors
    // remain.
    const bool stored = RunWithinTxn(Database(), "setup descriptors", [this](WalletBatch& batch) {
        SetupDescriptorScriptPubKeyMans(batch, NewMasterKey());
        return batch.EraseDueRecord(record_type::NEW_KEYS_DUE);
    });
    if (!stored) throw std::runtime_error{"Error: cannot process db transaction for descriptors setup"};
    // The managers just made have no connections yet, so the signals are set up again for all in
    // the map.
    ConnectKeyManagerSignals();
}

// ---- Key pools ----

bool KeyManagerRegistry::CanHandOutAddresses(bool internal) const
{
    const UniqueLock lock{m_wallet_mutex};
    // One type that can supply an address is enough; types without an active manager are passed
    // over.
    return std::any_of(DESCRIPTOR_OUTPUT_TYPES.begin(), DESCRIPTOR_OUTPUT_TYPES.end(), [&](OutputType type) {
        const ScriptPubKeyMan* manager = ActiveKeyManagerFor(type, internal);
        return manager && manager->CanHandOutAddresses(internal);
    });
}

bool KeyManagerRegistry::RefillKeyPools(unsigned int size)
{
    const UniqueLock lock{m_wallet_mutex};
    bool complete = true;
    for (ScriptPubKeyMan* manager : ActiveKeyManagers())
        if (!manager->RefillKeyPool(size)) complete = false;
    return complete;
}

unsigned int KeyManagerRegistry::KeyPoolSize() const
{
    // Counts each manager once, however many slots it fills. Adding up the slots instead would
    // turn a legacy pool of 1000 keys in six slots into 6000.
    unsigned int size = 0;
    for (const ScriptPubKeyMan* manager : ActiveKeyManagers()) size += manager->KeyPoolSize();
    return size;
}

size_t KeyManagerRegistry::ExternalKeyPoolCount() const
{
    // A legacy manager fills slots on both sides, so it has to count its external keys itself; the
    // loop below would add its whole pool once for each type.
    if (const LegacyScriptPubKeyMan* legacy = LegacyKeyManager()) return legacy->ExternalKeyPoolCount();
    size_t count = 0;
    for (const auto& [type, manager] : m_external_spk_managers) count += manager->KeyPoolSize();
    return count;
}

std::optional<int64_t> KeyManagerRegistry::OldestKeyPoolTime() const
{
    const UniqueLock lock{m_wallet_mutex};
    if (m_spk_managers.empty()) return std::nullopt;
    int64_t oldest = std::numeric_limits<int64_t>::max();
    for (const auto& [id, manager] : m_spk_managers) {
        const std::optional<int64_t> time = manager->OldestKeyPoolTime();
        // One manager without a known time makes the answer unknown for the whole wallet. Times of
        // 100 and 80 give 80, but 100 and none give no value. Inactive managers count too.
        if (!time) return std::nullopt;
        oldest = std::min(oldest, *time);
    }
    return oldest;
}

// ---- Imports of legacy wallets ----

bool KeyManagerRegistry::ImportPrivateKeys(const std::map<CKeyID, CKey>& keys, int64_t timestamp)
{
    const UniqueLock lock{m_wallet_mutex};
    // Here and in the two imports below, false stands both for a wallet without a full legacy
    // manager and for an import that the manager refused.
    LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    return legacy && legacy->ImportPrivateKeys(keys, timestamp);
}

bool KeyManagerRegistry::ImportRedeemScripts(const std::set<CScript>& scripts, int64_t timestamp)
{
    const UniqueLock lock{m_wallet_mutex};
    LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    return legacy && legacy->ImportRedeemScripts(scripts, timestamp);
}

bool KeyManagerRegistry::ImportPublicKeys(const std::vector<std::pair<CKeyID, bool>>& ordered_keys,
                                          const std::map<CKeyID, CPubKey>& pubkeys,
                                          const std::map<CKeyID, std::pair<CPubKey, KeyOrigin>>& origins,
                                          bool add_keypool, int64_t timestamp)
{
    const UniqueLock lock{m_wallet_mutex};
    LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    return legacy && legacy->ImportPublicKeys(ordered_keys, pubkeys, origins, add_keypool, timestamp);
}

// ---- What older programs left out ----

bool KeyManagerRegistry::UpgradeWallet(int version, bilingual_str& error)
{
    const UniqueLock lock{m_wallet_mutex};
    // Read before the minimum version is raised, because the managers are told below which version
    // they start from.
    const int previous_version = GetVersion();
    // Zero asks for the latest version, so the checks below always compare a real target.
    if (version == 0) {
        version = LATEST_WALLET_VERSION;
        WalletLogPrintf("Performing wallet upgrade to %i\n", version);
    } else {
        WalletLogPrintf("Allowing wallet upgrade up to %i\n", version);
    }
    if (version < previous_version) {
        error = formatBilingual(
            Tr("Cannot downgrade wallet from version %i to version %i. Wallet version unchanged."),
            previous_version, version);
        return false;
    }
    // These versions split the chains of keys before they split the pool.
    if (!CanSupportFeature(FEATURE_HD_SPLIT) && version >= FEATURE_HD_SPLIT &&
        version < FEATURE_PRE_SPLIT_KEYPOOL) {
        // Refused only for a wallet that has not split its chains and a target from
        // FEATURE_HD_SPLIT up to, but not including, FEATURE_PRE_SPLIT_KEYPOOL. A lower target, or
        // that last version itself, passes.
        error =
            formatBilingual(Tr("Cannot upgrade a non HD split wallet from version %i to version %i without "
                               "upgrading to support pre-split keypool. Please use version %i or no "
                               "version specified."),
                            previous_version, version, FEATURE_PRE_SPLIT_KEYPOOL);
        return false;
    }
    RaiseMinVersion(ClosestWalletFeature(version));
    for (ScriptPubKeyMan* manager : ActiveKeyManagers()) {
        // The first manager that fails ends the upgrade, and those after it are not asked.
        if (!manager->UpgradeToVersion(previous_version, version, error)) return false;
    }
    return true;
}

void KeyManagerRegistry::UpgradeLegacyKeyMetadata()
{
    // While the keys are locked the flag stays unset, so a later call can still do the work.
    if (IsKeysLocked() || IsWalletFlagSet(WALLET_FLAG_KEY_ORIGIN_METADATA)) return;
    LegacyScriptPubKeyMan* legacy = LegacyKeyManager();
    if (!legacy) return;
    legacy->AddKeyOriginsToMetadata();
    // Set last, so that an exception during the upgrade leaves the work marked as not done.
    SetWalletFlag(WALLET_FLAG_KEY_ORIGIN_METADATA);
}

void KeyManagerRegistry::UpgradeDescriptorCaches()
{
    if (IsLegacy() || IsKeysLocked() || IsWalletFlagSet(WALLET_FLAG_LAST_HARDENED_XPUB_CACHED)) return;
    // Covers inactive descriptors as well, since the one flag set afterwards speaks for the whole
    // wallet and ends further upgrades.
    for (const auto& [id, manager] : m_spk_managers) {
        if (auto* descriptor_manager = dynamic_cast<DescriptorScriptPubKeyMan*>(manager.get()))
            descriptor_manager->UpgradeDescriptorCache();
    }
    SetWalletFlag(WALLET_FLAG_LAST_HARDENED_XPUB_CACHED);
}

} // namespace wallet
