/*
 * Keeps the scripts, addresses and private keys of one descriptor and stores their changes in the
 * wallet's database. Scripts come from cached extended public keys where these suffice, otherwise
 * from private keys, and are entered by position; next_index is the first position not yet given
 * out. Changes gather in memory, marked by m_record_changed and m_unwritten_cache, until
 * StoreChanges passes them to a batch. A new or updated manager knows no scripts until LoadCache
 * or a top-up enters them. Methods that hold the mutex call others that take it again, so it has
 * to be recursive.
 */
#include "wallet/keys/descriptor_key_manager.h"

#include "script/descriptor/descriptor.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"
#include "wallet/keys/default_descriptors.h"
#include "wallet/keys/key_crypter.h"
#include "wallet/keys/script_expansion.h"
#include "wallet/records/record_batch.h"
#include "wallet/records/wallet_features.h"

#include <algorithm>
#include <array>
#include <limits>
#include <optional>
#include <stdexcept>

namespace wallet {

namespace {

// The encoded forms are compared whole, so a difference in depth or chain code counts as much as
// one in the public key.
bool IsSameKey(const ExtPubKey& a, const ExtPubKey& b)
{
    std::array<unsigned char, ExtPubKey::ENCODED_SIZE> encoded_a;
    std::array<unsigned char, ExtPubKey::ENCODED_SIZE> encoded_b;
    a.Encode(encoded_a);
    b.Encode(encoded_b);
    return encoded_a == encoded_b;
}

// Those that a damaged byte has changed, derived anew without private keys.
DescriptorXpubCache ParentsFromLastHardened(const DescriptorXpubCache& cache)
{
    DescriptorXpubCache parents;
    for (const auto& [key_index, last_hardened] : cache.LastHardenedXpubs()) {
        ExtPubKey cached;
        ExtPubKey derived;
        if (!cache.FindParentXpub(key_index, cached) || cached.depth != last_hardened.depth + 1 ||
            !last_hardened.DeriveChild(derived, cached.child_number)) {
            continue;
        }
        // When neither half is the same, the damage is in the key that this one comes from.
        if (derived.pubkey == cached.pubkey || derived.chain_code == cached.chain_code)
            parents.StoreParentXpub(key_index, derived);
    }
    return parents;
}

// Damaged keys would lead to foreign addresses. Those of single positions are taken as they are: making them
// takes as long as making the wallet. True when `mended` has got any.
bool MendCache(WalletDescriptor& own, const SigningProvider& private_keys, DescriptorXpubCache& mended)
{
    std::vector<CScript> scripts;
    FlatSigningProvider found;
    DescriptorXpubCache sound;
    // With the private keys the first position yields the keys afresh, without the cache.
    // Otherwise only parents can be recomputed, from last hardened keys that are taken as given,
    // and the second loop below has nothing to do.
    if (!own.descriptor->ExpandAt(own.range_start, private_keys, scripts, found, &sound))
        sound = ParentsFromLastHardened(own.cache);
    bool any_mended = false;
    for (const auto& [key_index, xpub] : sound.ParentXpubs()) {
        ExtPubKey cached;
        // Equal entries are skipped, so that the caller writes just the repaired keys. A missing
        // entry counts as a different one.
        if (own.cache.FindParentXpub(key_index, cached) && IsSameKey(cached, xpub)) continue;
        own.cache.StoreParentXpub(key_index, xpub);
        mended.StoreParentXpub(key_index, xpub);
        any_mended = true;
    }
    for (const auto& [key_index, xpub] : sound.LastHardenedXpubs()) {
        ExtPubKey cached;
        if (own.cache.FindLastHardenedXpub(key_index, cached) && IsSameKey(cached, xpub)) continue;
        own.cache.StoreLastHardenedXpub(key_index, xpub);
        mended.StoreLastHardenedXpub(key_index, xpub);
        any_mended = true;
    }
    return any_mended;
}

} // namespace

// The last cached index starts one below the range, which means that no position has been entered.
// The given cache counts as unwritten, so the first StoreChanges that has something to write
// stores all of it.
DescriptorScriptPubKeyMan::DescriptorScriptPubKeyMan(WalletStorage& storage, WalletDescriptor descriptor,
                                                     int64_t keypool_size)
    : ScriptPubKeyMan{storage}, m_max_cached_index{descriptor.range_start - 1}, m_keypool_size{keypool_size},
      m_wallet_descriptor{std::move(descriptor)}, m_unwritten_cache{m_wallet_descriptor.cache}
{
}

DescriptorScriptPubKeyMan::DescriptorScriptPubKeyMan(WalletStorage& storage, int64_t keypool_size)
    : ScriptPubKeyMan{storage}, m_keypool_size{keypool_size}
{
}

bool DescriptorScriptPubKeyMan::SetupDescriptorGeneration(WalletBatch& batch, const ExtKey& master_key,
                                                          OutputType type, bool internal)
{
    UniqueLock lock{m_mutex};
    if (m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) return false;
    const ExtPubKey master_pubkey = master_key.ToExtPubKey();
    m_wallet_descriptor = GenerateDefaultDescriptor(master_pubkey, type, internal);
    m_record_changed = true;
    // The key goes in after the descriptor, whose id its record is filed under, and before the
    // top-up, because the hardened steps of the default path cannot be derived from the master
    // public key.
    if (!AddDescriptorKeyWithDB(batch, master_key.key, master_pubkey.pubkey)) return false;
    m_storage.ClearBlankFlag(batch);
    return TopUpWithDB(batch);
}

// ---- Scripts ----

bool DescriptorScriptPubKeyMan::EnterPosition(const DescriptorPosition& position, ScriptSet& new_scripts)
{
    // The index comes from the count so far, not from the position itself, so positions must be
    // entered in order and without gaps.
    const int32_t index = CachedRangeEnd();
    for (const CScript& script : position.scripts) {
        // A known script ends the entry before the index moves on. Scripts of the same position
        // that were entered just before it stay in the map, which ThrowForKnownScript allows for.
        if (!m_map_script_pub_keys.try_emplace(script, index).second) return false;
        new_scripts.insert(script);
    }
    // A public key that occurs at several positions keeps the first index.
    for (const CPubKey& pubkey : position.pubkeys) m_map_pubkeys.try_emplace(pubkey, index);
    ++m_max_cached_index;
    return true;
}

// Derives one position, the first that is not cached. False means that the expansion failed, and
// then nothing has been entered.
bool DescriptorScriptPubKeyMan::ExpandWithPrivateKeys(FlatSigningProvider& private_keys,
                                                      ScriptSet& new_scripts)
{
    // The caller keeps the provider for its whole loop, so the keys need not be gathered again for
    // the next position.
    if (private_keys.key_map.empty()) private_keys = PrivateKeys();
    std::vector<CScript> scripts;
    FlatSigningProvider found;
    DescriptorXpubCache passed;
    if (!m_wallet_descriptor.descriptor->ExpandAt(CachedRangeEnd(), private_keys, scripts, found, &passed))
        return false;
    // The inner merge returns what the cache did not have yet, and just that is queued for the
    // file.
    m_unwritten_cache.MergeAndDiff(m_wallet_descriptor.cache.MergeAndDiff(passed));
    EnterPosition({std::move(scripts), found}, new_scripts);
    return true;
}

// Extends the scripts to the given number of positions beyond next_index, or to the usual pool
// size for 0. False means that the end was not reached; the positions that could be derived are
// kept all the same.
bool DescriptorScriptPubKeyMan::ExtendRange(unsigned int size)
{
    WalletDescriptor& own = m_wallet_descriptor;
    int64_t new_end = 1;
    if (own.descriptor->IsRange()) {
        const int64_t target = size > 0 ? size : m_keypool_size;
        const int64_t last_end = std::min<int64_t>(int64_t{own.range_start} + MAX_DESCRIPTOR_POSITIONS,
                                                   std::numeric_limits<int32_t>::max());
        // The range never shrinks and stops at the limit. With next_index 5, range_end 1000 and a
        // target of 1000 the new end is 1005; with a target of 10 it would be 15, and stays at
        // 1000.
        new_end = std::clamp<int64_t>(own.next_index + target, own.range_end, last_end);
    }

    FlatSigningProvider private_keys;
    ScriptSet new_scripts;
    bool complete = true;
    // The cache supplies as many positions as it can. Where it falls short, one position is
    // derived with private keys; the extended public keys gained that way may let the next round
    // go on from the cache.
    while (complete && CachedRangeEnd() < new_end) {
        for (const DescriptorPosition& position :
             ExpandFromCache(*own.descriptor, own.cache, CachedRangeEnd(), static_cast<int32_t>(new_end))) {
            EnterPosition(position, new_scripts);
        }
        complete = CachedRangeEnd() >= new_end || ExpandWithPrivateKeys(private_keys, new_scripts);
    }
    if (new_scripts.empty()) return complete;
    // If LoadCache could expand only part of the recorded range, the cached end still lies below
    // range_end, which must not move back.
    own.range_end = std::max(own.range_end, CachedRangeEnd());
    m_record_changed = true;
    m_storage.OnKeyPoolTopUp(new_scripts, *this);
    return complete;
}

// Adds the pending changes to the batch, the cache entries before the record. Without changes it
// writes nothing and returns true.
bool DescriptorScriptPubKeyMan::StoreChanges(WalletBatch& batch)
{
    if (!m_record_changed) return true;
    if (!batch.WriteDescriptorCacheRecords(m_wallet_descriptor.id, m_unwritten_cache) ||
        !batch.WriteDescriptorRecord(m_wallet_descriptor.id, m_wallet_descriptor)) {
        return false;
    }
    // The changes stop being pending when the batch is stored, not when they are handed over. If
    // the transaction is aborted, they stay marked, and a later call writes them again.
    batch.WhenStored(WhileAlive([this] {
        {
            // This lock ends before the signal goes out, so that it does not itself keep the mutex
            // from the listeners.
            UniqueLock lock{m_mutex};
            m_unwritten_cache = {};
            m_record_changed = false;
        }
        CanHandOutAddressesChanged();
    }));
    return true;
}

// Wraps an action that may run when a transaction ends, by which time the manager can be gone. The
// weak pointer then has expired and the action is skipped.
std::function<void()> DescriptorScriptPubKeyMan::WhileAlive(std::function<void()> action) const
{
    return [life = std::weak_ptr{m_life}, action = std::move(action)] {
        if (!life.expired()) action();
    };
}

// There are two kinds of failure. False means that some positions could not be derived, but those
// that could are in the batch; an exception means that the batch refused the write.
bool DescriptorScriptPubKeyMan::TopUpWithDB(WalletBatch& batch, unsigned int size)
{
    UniqueLock lock{m_mutex};
    const bool complete = ExtendRange(size);
    if (!StoreChanges(batch)) throw std::runtime_error{"TopUpWithDB: writing descriptor failed"};
    return complete;
}

// Runs the top-up in a transaction of its own. False can mean that the transaction did not begin
// or that positions are missing; a failed commit throws.
bool DescriptorScriptPubKeyMan::RefillKeyPool(unsigned int size)
{
    WalletBatch batch{m_storage.Database()};
    if (!batch.TxnBegin()) return false;
    const bool complete = TopUpWithDB(batch, size);
    if (!batch.TxnCommit()) {
        throw std::runtime_error{tinyformat::formatString(
            "Error during descriptors keypool top up. Cannot commit changes for wallet %s",
            m_storage.DisplayName())};
    }
    return complete;
}

// Must run before any position is entered, that is, on a new manager or after
// UpdateWalletDescriptor: the expansion starts at range_start, while EnterPosition counts on from
// the last cached index.
void DescriptorScriptPubKeyMan::LoadCache(DescriptorXpubCache cache)
{
    UniqueLock lock{m_mutex};
    WalletDescriptor& own = m_wallet_descriptor;
    own.cache = std::move(cache);
    // Mending comes before the expansion, or the scripts would be made from the damaged keys. The
    // repaired entries wait in m_unwritten_cache for the next StoreChanges.
    m_record_changed |= MendCache(own, PrivateKeys(), m_unwritten_cache);
    const auto positions = ExpandFromCache(*own.descriptor, own.cache, own.range_start, own.range_end);
    // What is missing comes back as soon as there are private keys.
    if (own.range_start + static_cast<int64_t>(positions.size()) < own.range_end)
        WalletLogPrintf("Warning: Unable to expand wallet descriptor from cache\n");

    ScriptSet new_scripts;
    new_scripts.reserve(positions.size());
    m_map_script_pub_keys.reserve(positions.size());
    for (const DescriptorPosition& position : positions)
        if (!EnterPosition(position, new_scripts)) ThrowForKnownScript(position);
    m_storage.OnKeyPoolTopUp(new_scripts, *this);
}

void DescriptorScriptPubKeyMan::ThrowForKnownScript(const DescriptorPosition& position) const
{
    // The failed entry did not move the index on, so this is still the index of the refused
    // position. Its scripts may already be in the map under that index, hence the search for the
    // smallest: if position 7 has a new script and one known from position 3, the lookups give 7
    // and 3, and the message names 3.
    const int32_t index = CachedRangeEnd();
    int32_t known_index = index;
    for (const CScript& script : position.scripts) {
        const auto known = m_map_script_pub_keys.find(script);
        if (known != m_map_script_pub_keys.end()) known_index = std::min(known_index, known->second);
    }
    throw std::runtime_error{tinyformat::formatString(
        "Error: Already loaded script at index %d as being at index %d", index, known_index)};
}

IsMineResult DescriptorScriptPubKeyMan::IsMine(const CScript& script) const
{
    UniqueLock lock{m_mutex};
    // Private keys play no part here: a script of a descriptor without them counts as spendable
    // too.
    return m_map_script_pub_keys.contains(script) ? ISMINE_SPENDABLE : ISMINE_NO;
}

bool DescriptorScriptPubKeyMan::CanProvideFor(const CScript& script, InputSigningData& /*data*/)
{
    return IsMine(script) != ISMINE_NO;
}

ScriptSet DescriptorScriptPubKeyMan::ScriptPubKeySet() const
{
    UniqueLock lock{m_mutex};
    ScriptSet scripts;
    scripts.reserve(m_map_script_pub_keys.size());
    for (const auto& [script, index] : m_map_script_pub_keys) scripts.insert(script);
    return scripts;
}

// ---- Addresses ----

util::Outcome<TxDestination> DescriptorScriptPubKeyMan::GetNewDestination(OutputType type)
{
    UniqueLock lock{m_mutex};
    if (!CanHandOutAddresses(/*internal=*/false))
        return TranslatedLiteralToBilingual(Tr("No addresses available"));
    WalletDescriptor& own = m_wallet_descriptor;
    FATAL_CHECK(own.descriptor->IsSingleType());
    const std::optional<OutputType> own_type = own.descriptor->OutputKind();
    FATAL_CHECK(own_type);
    if (type != *own_type) {
        throw std::runtime_error{
            "GetNewDestination: Types are inconsistent. Stored type does not match type of "
            "newly generated address"};
    }

    ExtendRange(0);
    // With a pool size of 0 the first call adds nothing when the range is used up, so the one
    // position needed is asked for by number. Both results can be ignored, because the check below
    // looks at the range itself.
    if (own.next_index >= own.range_end) ExtendRange(1);
    std::vector<CScript> scripts;
    FlatSigningProvider found;
    if (own.next_index >= own.range_end ||
        !own.descriptor->ExpandAtFromCache(own.next_index, own.cache, scripts, found)) {
        return TranslatedLiteralToBilingual(Tr("Error: Keypool ran out, please call keypoolrefill first"));
    }
    TxDestination destination;
    if (!DestinationFromScript(scripts.front(), destination)) {
        return TranslatedLiteralToBilingual(
            Tr("Error: Cannot extract destination from the generated scriptpubkey"));
    }

    // Whoever sees the address may rely on it: it never comes a second time, not even after a crash.
    ++own.next_index;
    m_record_changed = true;
    // The address is returned only after its index has been stored. If that fails, nobody has seen
    // it, and the index can go back.
    if (!RunWithinTxn(m_storage.Database(), "new address",
                      [this](WalletBatch& batch) REQUIRES(m_mutex) { return StoreChanges(batch); })) {
        --own.next_index;
        return TranslatedLiteralToBilingual(Tr("Error: The new address could not be stored"));
    }
    return destination;
}

util::Outcome<TxDestination> DescriptorScriptPubKeyMan::ReserveDestination(OutputType type, bool /*internal*/,
                                                                           int64_t& index,
                                                                           KeyPoolEntry& /*entry*/)
{
    UniqueLock lock{m_mutex};
    const auto destination = GetNewDestination(type);
    // The mutex is held across both steps, so no other thread can move next_index in between. The
    // index has a meaning only if a destination is returned.
    index = m_wallet_descriptor.next_index - 1;
    return destination;
}

// When it cannot be stored, one address is never used.
void DescriptorScriptPubKeyMan::ReturnReservedDestination(int64_t index, bool /*internal*/,
                                                          const TxDestination& /*destination*/)
{
    UniqueLock lock{m_mutex};
    // Only the latest address can go back. After position 7 was reserved next_index is 8; once
    // position 8 is handed out too, it is 9, and returning 7 changes nothing, as 8 would otherwise
    // be given out twice.
    if (m_wallet_descriptor.next_index - 1 != index) return;
    --m_wallet_descriptor.next_index;
    m_record_changed = true;
    RunWithinTxn(m_storage.Database(), "returned address",
                 [this](WalletBatch& batch) REQUIRES(m_mutex) { return StoreChanges(batch); });
}

bool DescriptorScriptPubKeyMan::CanHandOutAddresses(bool /*internal*/) const
{
    UniqueLock lock{m_mutex};
    const WalletDescriptor& own = m_wallet_descriptor;
    if (!own.descriptor->IsSingleType() || !own.descriptor->IsRange()) return false;
    // Encrypted keys count here even while the wallet is locked. Without private keys only the
    // positions already expanded can be handed out.
    return HasPrivateKeys() || own.next_index < own.range_end;
}

std::vector<WalletDestination> DescriptorScriptPubKeyMan::MarkUnusedAddresses(WalletBatch& batch,
                                                                              const CScript& script)
{
    UniqueLock lock{m_mutex};
    const auto entry = m_map_script_pub_keys.find(script);
    if (entry == m_map_script_pub_keys.end()) return {};

    std::vector<WalletDestination> used;
    WalletDescriptor& own = m_wallet_descriptor;
    const int32_t old_next_index = own.next_index;
    if (entry->second >= own.next_index) {
        WalletLogPrintf(
            "%s: Detected a used keypool item at index %d, mark all keypool items up to this item "
            "as used\n",
            __func__, entry->second);
        m_record_changed = true;
    }
    // Skipped positions count as used along with the one that was found. With next_index 5 and a
    // script at index 7, the positions 5, 6 and 7 are reported and next_index becomes 8; a script
    // at index 3 reports none.
    while (entry->second >= own.next_index) {
        std::vector<CScript> scripts;
        FlatSigningProvider found;
        if (!own.descriptor->ExpandAtFromCache(own.next_index, own.cache, scripts, found))
            throw std::runtime_error{"MarkUnusedAddresses: Unable to expand descriptor from cache"};
        TxDestination destination;
        DestinationFromScript(scripts.front(), destination);
        used.push_back({destination, std::nullopt});
        ++own.next_index;
    }
    // When it is lost, the event comes again, and must find the addresses as they were.
    const auto take_back = [this, old_next_index, next_index = own.next_index] {
        UniqueLock taking_back{m_mutex};
        // The index goes back only if it is still where this call left it. Otherwise addresses
        // have been handed out since, and they must not be offered again.
        if (m_wallet_descriptor.next_index == next_index) m_wallet_descriptor.next_index = old_next_index;
    };
    try {
        // A top-up that falls short is only logged, as the marking itself is still in the batch. A
        // failed write throws and undoes the marking.
        if (!TopUpWithDB(batch)) {
            WalletLogPrintf("%s: Topping up keypool failed (locked wallet)\n", __func__);
        }
    } catch (const std::runtime_error&) {
        take_back();
        throw;
    }
    // Without an open transaction there is no later abort to prepare for.
    if (!used.empty() && batch.HasActiveTxn()) {
        batch.AddTxnCallbacks({.commit_action = [] {}, .abort_action = WhileAlive(take_back)});
    }
    return used;
}

// ---- Keys ----

bool DescriptorScriptPubKeyMan::HasPrivateKeys() const
{
    UniqueLock lock{m_mutex};
    return !m_map_keys.empty() || !m_map_crypted_keys.empty();
}

bool DescriptorScriptPubKeyMan::HasCryptedKeys() const
{
    UniqueLock lock{m_mutex};
    return !m_map_crypted_keys.empty();
}

bool DescriptorScriptPubKeyMan::HasPrivateKeyFor(const CKeyID& id) const
{
    UniqueLock lock{m_mutex};
    return m_map_keys.contains(id) || m_map_crypted_keys.contains(id);
}

KeyCheck DescriptorScriptPubKeyMan::CheckDecryptionKey(const SecureBytes& master_key)
{
    UniqueLock lock{m_mutex};
    // The decrypted key is dropped at once; what counts is whether the entry opens and fits its
    // public key.
    const auto opens = [&](const auto& entry) {
        CKey key;
        const auto& [pubkey, crypted_key] = entry.second;
        return DecryptPrivateKey(master_key, crypted_key, pubkey, key);
    };
    return CheckCryptedKeys(m_map_crypted_keys, m_decryption_thoroughly_checked, opens,
                            [](const auto& entry) { return "of " + BytesToHex(entry.second.first); });
}

bool DescriptorScriptPubKeyMan::EncryptKeys(const SecureBytes& master_key, WalletBatch& batch)
{
    UniqueLock lock{m_mutex};
    // Keys that are already encrypted must not be encrypted a second time, so their presence makes
    // the call fail.
    if (!m_map_crypted_keys.empty()) return false;
    std::map<CKeyID, std::pair<CPubKey, std::vector<unsigned char>>> crypted_keys;
    for (const auto& [id, key] : m_map_keys) {
        auto& [pubkey, crypted] = crypted_keys[id];
        pubkey = key.ComputePubKey();
        if (!EncryptPrivateKey(master_key, key, pubkey, crypted) ||
            !batch.WriteDescriptorCryptedKeyRecord(m_wallet_descriptor.id, pubkey, crypted)) {
            return false;
        }
    }
    // Nor must a damaged one stay in the clear.
    if (!batch.EraseDescriptorKeyRecords(m_wallet_descriptor.id)) return false;
    // The maps change over only when the encrypted records are stored. If a write fails or the
    // transaction is aborted, the plain keys remain in use, in step with the file.
    batch.WhenStored([this, crypted_keys = std::move(crypted_keys)] {
        UniqueLock lock{m_mutex};
        m_map_crypted_keys = crypted_keys;
        m_map_keys.clear();
    });
    return true;
}

std::optional<CKey> DescriptorScriptPubKeyMan::GetKey(const CKeyID& id) const
{
    UniqueLock lock{m_mutex};
    // A locked wallet takes this way too. EncryptKeys has emptied the plain map, so an encrypted
    // key is not found until the wallet is unlocked.
    if (!m_storage.HasMasterKeys() || m_storage.IsKeysLocked()) {
        const auto plain = m_map_keys.find(id);
        return plain == m_map_keys.end() ? std::nullopt : std::optional{plain->second};
    }
    const auto crypted = m_map_crypted_keys.find(id);
    if (crypted == m_map_crypted_keys.end()) return std::nullopt;
    CKey key;
    const auto& [pubkey, secret] = crypted->second;
    const bool decrypted = m_storage.WithMasterKey(
        [&](const SecureBytes& master_key) { return DecryptPrivateKey(master_key, secret, pubkey, key); });
    // An entry that does not decrypt looks just like one that is absent. AddDescriptorKeyWithDB
    // and MendKey rely on this to recognise a damaged key.
    return decrypted ? std::optional{key} : std::nullopt;
}

std::map<CKeyID, CKey> DescriptorScriptPubKeyMan::GetKeys() const
{
    UniqueLock lock{m_mutex};
    if (!m_storage.HasMasterKeys() || m_storage.IsKeysLocked()) return m_map_keys;
    std::map<CKeyID, CKey> keys;
    m_storage.WithMasterKey([&](const SecureBytes& master_key) REQUIRES(m_mutex) {
        for (const auto& [id, entry] : m_map_crypted_keys) {
            CKey key;
            // Entries that do not open are left out, and the rest are still returned.
            if (DecryptPrivateKey(master_key, entry.second, entry.first, key)) keys.emplace(id, key);
        }
        return true;
    });
    return keys;
}

bool DescriptorScriptPubKeyMan::AddDescriptorKeyWithDB(WalletBatch& batch, const CKey& key,
                                                       const CPubKey& pubkey)
{
    UniqueLock lock{m_mutex};
    FATAL_CHECK(!m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS));
    const CKeyID id = pubkey.ComputeKeyId();
    // A damaged one gives way.
    if (HasPrivateKeyFor(id) && (m_storage.IsKeysLocked() || GetKey(id))) return true;
    const auto held = m_map_crypted_keys.find(id);
    const auto damaged = held == m_map_crypted_keys.end() ? std::nullopt : std::optional{held->second};
    // A key that is held counts as stored: one that did not reach the disk must not stay.
    const auto forget = WhileAlive([this, id, damaged] {
        UniqueLock lock{m_mutex};
        m_map_keys.erase(id);
        m_map_crypted_keys.erase(id);
        if (damaged) m_map_crypted_keys.emplace(id, *damaged);
    });
    // The key is in memory before the transaction ends, because a top-up in the same transaction
    // may need it. Hence forget has to run both when the write fails and when the transaction is
    // aborted later; it also puts back a damaged entry that had given way.
    if (!EnterAndWriteKey(batch, id, key, pubkey)) {
        forget();
        return false;
    }
    if (batch.HasActiveTxn()) batch.AddTxnCallbacks({.commit_action = [] {}, .abort_action = forget});
    return true;
}

bool DescriptorScriptPubKeyMan::EnterAndWriteKey(WalletBatch& batch, const CKeyID& id, const CKey& key,
                                                 const CPubKey& pubkey)
{
    if (!m_storage.HasMasterKeys()) {
        m_map_keys.emplace(id, key);
        return batch.WriteDescriptorKeyRecord(m_wallet_descriptor.id, pubkey, key.ExportDer());
    }
    // Once the wallet has master keys, a new key is stored encrypted or not at all, and a locked
    // wallet cannot encrypt it.
    if (m_storage.IsKeysLocked()) return false;
    std::vector<unsigned char> crypted;
    if (!m_storage.WithMasterKey([&](const SecureBytes& master_key) {
            return EncryptPrivateKey(master_key, key, pubkey, crypted);
        })) {
        return false;
    }
    const bool is_new = m_map_crypted_keys.insert_or_assign(id, std::pair{pubkey, crypted}).second;
    // If an entry was replaced, its record is erased before the new one is written under the same
    // public key.
    if (!is_new && !batch.EraseDescriptorCryptedKeyRecord(m_wallet_descriptor.id, pubkey)) return false;
    return batch.WriteDescriptorCryptedKeyRecord(m_wallet_descriptor.id, pubkey, crypted);
}

void DescriptorScriptPubKeyMan::AddDescriptorKey(const CKey& key, const CPubKey& pubkey)
{
    WalletBatch batch{m_storage.Database()};
    if (!AddDescriptorKeyWithDB(batch, key, pubkey))
        throw std::runtime_error{"AddDescriptorKey: writing descriptor private key failed"};
}

// Call this with the keys unlocked: in a locked wallet GetKey finds no encrypted key, so sound
// ones would look damaged.
void DescriptorScriptPubKeyMan::MendKeys(
    const std::function<std::optional<CKey>(const CKeyID& id)>& find_twin)
{
    UniqueLock lock{m_mutex};
    std::vector<CPubKey> pubkeys;
    std::vector<ExtPubKey> xpubs;
    // The descriptor itself tells which keys belong to it, so a key is also noticed when its
    // record is gone altogether. Extended keys are reduced to their public key, by whose id
    // private keys are filed.
    m_wallet_descriptor.descriptor->CollectRootKeys(pubkeys, xpubs);
    for (const ExtPubKey& xpub : xpubs) pubkeys.push_back(xpub.pubkey);
    RunWithinTxn(m_storage.Database(), "mending private keys", [&](WalletBatch& batch) REQUIRES(m_mutex) {
        for (const CPubKey& pubkey : pubkeys) {
            if (MendKey(batch, pubkey, find_twin))
                WalletLogPrintf("Mended the private key of %s\n", BytesToHex(pubkey));
        }
        // The transaction is committed even if some key could not be mended, so that the others
        // keep their repair.
        return true;
    });
}

// Looks for the private key first among the manager's own entries and then through find_twin. True
// means that the key had been unusable and has been replaced; a key that opens is left alone.
bool DescriptorScriptPubKeyMan::MendKey(WalletBatch& batch, const CPubKey& pubkey,
                                        const std::function<std::optional<CKey>(const CKeyID& id)>& find_twin)
{
    const CKeyID id = pubkey.ComputeKeyId();
    if (GetKey(id)) return false;
    CKey key;
    // Each secret is tried with the wanted public key in place of the one stored beside it. This
    // finds an intact secret whose stored public key was damaged; the successful try leaves the
    // private key in key.
    const auto misnamed = std::ranges::find_if(m_map_crypted_keys, [&](const auto& entry) {
        return m_storage.WithMasterKey([&](const SecureBytes& master_key) {
            return DecryptPrivateKey(master_key, entry.second.second, pubkey, key);
        });
    });
    if (misnamed != m_map_crypted_keys.end()) {
        // This is a copy, because the erase below destroys the map's entry while its public key is
        // still needed to erase the record.
        const auto [wrong_id, entry] = *misnamed;
        // The key is filed under its right id before the wrong entry goes, so a failure here
        // leaves the old entry in place.
        if (!AddDescriptorKeyWithDB(batch, key, pubkey)) return false;
        m_map_crypted_keys.erase(wrong_id);
        return batch.EraseDescriptorCryptedKeyRecord(m_wallet_descriptor.id, entry.first);
    }
    const std::optional<CKey> twin = find_twin(id);
    return twin && AddDescriptorKeyWithDB(batch, *twin, pubkey);
}

bool DescriptorScriptPubKeyMan::LoadKey(const CKeyID& id, const CKey& key)
{
    UniqueLock lock{m_mutex};
    // Only memory changes here, as the key comes from the file. A second key with the same id
    // replaces the first.
    m_map_keys[id] = key;
    return true;
}

bool DescriptorScriptPubKeyMan::LoadCryptedKey(const CKeyID& id, const CPubKey& pubkey,
                                               std::vector<unsigned char> crypted_key)
{
    UniqueLock lock{m_mutex};
    // Encrypted keys are refused once a plain one has been loaded.
    if (!m_map_keys.empty()) return false;
    m_map_crypted_keys[id] = {pubkey, std::move(crypted_key)};
    return true;
}

// ---- The descriptor ----

uint256 DescriptorScriptPubKeyMan::ManagerId() const
{
    UniqueLock lock{m_mutex};
    return m_wallet_descriptor.id;
}

bool DescriptorScriptPubKeyMan::HasHDGeneration() const
{
    UniqueLock lock{m_mutex};
    return m_wallet_descriptor.descriptor->IsRange();
}

// Scripts are kept with an index but without a time, so there is no oldest one to report.
std::optional<int64_t> DescriptorScriptPubKeyMan::OldestKeyPoolTime() const { return std::nullopt; }

unsigned int DescriptorScriptPubKeyMan::KeyPoolSize() const
{
    UniqueLock lock{m_mutex};
    // Counts the positions that are still free: a range_end of 1000 and a next_index of 5 leave
    // 995.
    return m_wallet_descriptor.range_end - m_wallet_descriptor.next_index;
}

int64_t DescriptorScriptPubKeyMan::FirstKeyTime() const
{
    UniqueLock lock{m_mutex};
    return m_wallet_descriptor.creation_time;
}

WalletDescriptor DescriptorScriptPubKeyMan::CopyWalletDescriptor() const
{
    UniqueLock lock{m_mutex};
    return m_wallet_descriptor;
}

OutputType DescriptorScriptPubKeyMan::AddressType() const
{
    UniqueLock lock{m_mutex};
    // A descriptor without an output type of its own is reported as UNKNOWN.
    return m_wallet_descriptor.descriptor->OutputKind().value_or(OutputType::UNKNOWN);
}

bool DescriptorScriptPubKeyMan::DescriptorText(std::string& text, bool with_private_keys) const
{
    UniqueLock lock{m_mutex};
    const FlatSigningProvider private_keys = PrivateKeys();
    const WalletDescriptor& own = m_wallet_descriptor;
    // Only the normalized text is also given the cache, as extended public keys cannot stand in
    // for private ones.
    return with_private_keys ? own.descriptor->PrivateText(private_keys, text)
                             : own.descriptor->NormalizedText(private_keys, text, &own.cache);
}

// Writes the record alone and at once. Pending cache entries still wait for StoreChanges, and
// m_record_changed stays as it is.
void DescriptorScriptPubKeyMan::WriteDescriptor()
{
    UniqueLock lock{m_mutex};
    WalletBatch batch{m_storage.Database()};
    if (!batch.WriteDescriptorRecord(m_wallet_descriptor.id, m_wallet_descriptor))
        throw std::runtime_error{"WriteDescriptor: writing descriptor failed"};
}

bool DescriptorScriptPubKeyMan::MatchesWalletDescriptor(const WalletDescriptor& descriptor) const
{
    UniqueLock lock{m_mutex};
    // A manager that has no descriptor yet has a null id, which must not match another null id.
    return !m_wallet_descriptor.id.IsNull() && m_wallet_descriptor.id == descriptor.id;
}

bool DescriptorScriptPubKeyMan::CheckDescriptorUpdate(const WalletDescriptor& descriptor,
                                                      std::string& error) const
{
    UniqueLock lock{m_mutex};
    if (!MatchesWalletDescriptor(descriptor)) {
        error = "can only update matching descriptor";
        return false;
    }
    const WalletDescriptor& own = m_wallet_descriptor;
    // The range may only grow, or scripts already given out could be lost. If the current range is
    // 0 to 1000, then 0 to 2000 passes, but 100 to 2000 would drop the first hundred positions.
    // The message shows the last position, 999, because range_end lies one beyond it.
    if (descriptor.range_start > own.range_start || descriptor.range_end < own.range_end) {
        error = tinyformat::formatString("new range must include current range = [%d,%d]", own.range_start,
                                         own.range_end - 1);
        return false;
    }
    return true;
}

void DescriptorScriptPubKeyMan::UpdateWalletDescriptor(WalletDescriptor descriptor)
{
    UniqueLock lock{m_mutex};
    std::string error;
    if (!CheckDescriptorUpdate(descriptor, error))
        throw std::runtime_error{"UpdateWalletDescriptor: " + error};
    // The check comes first, so a refused update leaves the manager as it was. What was derived
    // from the old descriptor is then dropped and comes back with LoadCache or the next top-up.
    m_map_script_pub_keys.clear();
    m_map_pubkeys.clear();
    m_solving_providers.clear();
    m_wallet_descriptor = std::move(descriptor);
    // The count starts anew below the range, so that the next expansion enters the scripts from
    // range_start on. Nothing is written here: the new cache is queued as a whole, and the record
    // is marked for the next StoreChanges.
    m_max_cached_index = m_wallet_descriptor.range_start - 1;
    m_unwritten_cache = m_wallet_descriptor.cache;
    m_record_changed = true;
    FirstKeyTimeChanged(*this, m_wallet_descriptor.creation_time);
}

void DescriptorScriptPubKeyMan::UpgradeDescriptorCache()
{
    UniqueLock lock{m_mutex};
    // There is nothing to do if the flag marks the wallet as upgraded or the cache already has
    // these keys. A locked wallet is passed over without an error, as the hardened steps need
    // private keys.
    if (m_storage.IsKeysLocked() || m_storage.IsWalletFlagSet(WALLET_FLAG_LAST_HARDENED_XPUB_CACHED) ||
        !m_wallet_descriptor.cache.LastHardenedXpubs().empty()) {
        return;
    }
    std::vector<CScript> scripts;
    FlatSigningProvider found;
    DescriptorXpubCache passed;
    // One position is enough, because the last hardened keys are cached by key and not by
    // position.
    if (!m_wallet_descriptor.descriptor->ExpandAt(0, PrivateKeys(), scripts, found, &passed))
        throw std::runtime_error{"Unable to expand descriptor"};
    // The cache in memory gets the new entries as well, and only those it lacked are written.
    const DescriptorXpubCache added = m_wallet_descriptor.cache.MergeAndDiff(passed);
    WalletBatch batch{m_storage.Database()};
    if (!batch.WriteDescriptorCacheRecords(m_wallet_descriptor.id, added))
        throw std::runtime_error{"UpgradeDescriptorCache: writing cache items failed"};
}

} // namespace wallet
