/*
 * Keeps a stock of keys made in advance, hands them out as addresses and refills the stock from an
 * HD seed or, in old wallets, from random keys. A key goes from a pool to the reserved map, and
 * from there is either kept, which erases its pool record, or returned. The index sets and the
 * key-to-index map mirror the pool records on disk and must change together with them. When a
 * script turns out to use a pooled key, the keys before it are retired and the pool is topped up.
 * Replaced seeds live on as inactive chains, which are extended but feed no pool.
 */
#include "util/checks.h"
#include "util/clock.h"
#include "util/hex.h"
#include "wallet/keys/legacy_key_manager.h"
#include "wallet/records/record_batch.h"
#include "wallet/records/wallet_features.h"

#include <algorithm>
#include <array>
#include <stdexcept>

namespace wallet {

namespace {

bool IsLegacyType(OutputType type)
{
    return std::ranges::find(LEGACY_OUTPUT_TYPES, type) != LEGACY_OUTPUT_TYPES.end();
}

bilingual_str WrongTypeError()
{
    return TranslatedLiteralToBilingual(Tr(
        "Error: Legacy wallets only support the \"legacy\", \"p2sh-segwit\", and \"bech32\" address types"));
}

bilingual_str KeyPoolRanOutError()
{
    return TranslatedLiteralToBilingual(Tr("Error: Keypool ran out, please call keypoolrefill first"));
}

// Turns a failed derivation into an exception, so callers can nest calls without checking each
// step.
ExtKey Derive(const ExtKey& parent, uint32_t step)
{
    ExtKey child;
    if (!parent.DeriveChild(child, step)) throw std::runtime_error{"Could not derive extended key"};
    return child;
}

// The first 4 bytes of the public key's hash, which is how BIP32 names a parent or master key in a
// key origin.
std::array<unsigned char, 4> FingerprintOf(const ExtKey& key)
{
    const CKeyID id = key.key.ComputePubKey().ComputeKeyId();
    std::array<unsigned char, 4> fingerprint;
    std::copy_n(id.begin(), fingerprint.size(), fingerprint.begin());
    return fingerprint;
}

} // namespace

// ---- Addresses ----

util::Outcome<TxDestination> LegacyScriptPubKeyMan::GetNewDestination(OutputType type)
{
    if (!IsLegacyType(type)) return WrongTypeError();
    UniqueLock lock{store_mutex};
    // The result is ignored on purpose: a locked wallet cannot refill, but it may still have keys
    // in the pool to give.
    RefillKeyPool();
    CPubKey pubkey;
    if (!TakeKeyFromPool(pubkey, type)) return KeyPoolRanOutError();
    return DestinationForPubKey(pubkey, type);
}

// The key is just set aside. The caller must pass the index on to KeepReservedDestination or
// ReturnReservedDestination, or the key stays in the reserved map.
util::Outcome<TxDestination> LegacyScriptPubKeyMan::ReserveDestination(OutputType type, bool internal,
                                                                       int64_t& index, KeyPoolEntry& entry)
{
    if (!IsLegacyType(type)) return WrongTypeError();
    UniqueLock lock{store_mutex};
    if (!CanHandOutAddresses(internal)) return KeyPoolRanOutError();
    RefillKeyPool();
    if (!ReserveKeyFromKeyPool(index, entry, internal)) return KeyPoolRanOutError();
    return DestinationForPubKey(entry.vchPubKey, type);
}

bool LegacyScriptPubKeyMan::ReserveKeyFromKeyPool(int64_t& index, KeyPoolEntry& entry,
                                                  bool requested_internal)
{
    // Set before anything can fail, so a caller that gets false sees index -1 and an empty key
    // instead of old values.
    index = -1;
    entry.vchPubKey = {};
    {
        UniqueLock lock{store_mutex};
        // A request for a change key falls back to the external pool in wallets that have no
        // split. Wallets without private keys are served from the internal pool, whatever their
        // version.
        const bool internal =
            requested_internal && ((HasHDGeneration() && m_storage.CanSupportFeature(FEATURE_HD_SPLIT)) ||
                                   m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS));
        // Keys from before the split are used up first, whatever they are for.
        const bool use_pre_split = !set_pre_split_keypool.empty();
        std::set<int64_t>& pool = use_pre_split ? set_pre_split_keypool
                                  : internal    ? set_internal_keypool
                                                : setExternalKeyPool;
        if (pool.empty()) return false;

        // The set is ordered and indices grow with each new key, so the first one is the oldest.
        const int64_t oldest = *pool.begin();
        // The record stays on disk until the key is kept. If the program stops before that, the
        // key is back in the pool at the next load.
        pool.erase(pool.begin());
        if (!WalletBatch{m_storage.Database()}.ReadPoolRecord(oldest, entry))
            throw std::runtime_error{"ReserveKeyFromKeyPool: read failed"};
        const CKeyID id = entry.vchPubKey.ComputeKeyId();
        CPubKey known;
        if (!LookupPubKey(id, known))
            throw std::runtime_error{"ReserveKeyFromKeyPool: unknown key in key pool"};
        // Keys from before the split served both purposes, so their flag need not match the
        // request.
        if (!use_pre_split && entry.internal != internal)
            throw std::runtime_error{"ReserveKeyFromKeyPool: keypool entry misclassified"};
        if (!entry.vchPubKey.IsValid())
            throw std::runtime_error{"ReserveKeyFromKeyPool: keypool entry invalid"};

        index = oldest;
        // An index can be reserved once at a time. A second entry would mean that two callers hold
        // the same key.
        FATAL_CHECK(m_index_to_reserved_key.try_emplace(index, id).second);
        // With this entry gone, MarkUnusedAddresses no longer finds the key, so seeing it in use
        // does not retire the pool up to it.
        m_keypool_index_by_key.erase(id);
        WalletLogPrintf("keypool reserve %d\n", index);
    }
    CanHandOutAddressesChanged();
    return true;
}

void LegacyScriptPubKeyMan::KeepReservedDestination(int64_t index, OutputType type)
{
    UniqueLock lock{store_mutex};
    CPubKey pubkey;
    // An index that is not reserved makes at() throw, so keeping the same one twice fails before
    // the database is touched.
    const bool is_known = LookupPubKey(m_index_to_reserved_key.at(index), pubkey);
    FATAL_CHECK(is_known);
    // Learning the scripts and erasing the pool record share one transaction. Otherwise a stop in
    // between could leave a key that was handed out still in the pool.
    RunWithinTxn(m_storage.Database(), "keeping an address", [&](WalletBatch& batch) {
        LearnScriptsForKey(batch, pubkey, type);
        return batch.ErasePoolRecord(index);
    });
    m_index_to_reserved_key.erase(index);
    WalletLogPrintf("keypool keep %d\n", index);
}

// Undoes a reservation in memory. Its record was not erased, so nothing needs writing, and as a
// low index the key is among the next to be given out.
void LegacyScriptPubKeyMan::ReturnReservedDestination(int64_t index, bool internal,
                                                      const TxDestination& /*destination*/)
{
    {
        UniqueLock lock{store_mutex};
        m_keypool_index_by_key[m_index_to_reserved_key.at(index)] = index;
        m_index_to_reserved_key.erase(index);
        PoolInUse(internal).insert(index);
        CanHandOutAddressesChanged();
    }
    WalletLogPrintf("keypool return %d\n", index);
}

// Takes a key and keeps it at once. If the pool is empty, a key is made on the spot, which needs
// an unlocked wallet that may have private keys.
bool LegacyScriptPubKeyMan::TakeKeyFromPool(CPubKey& pubkey, OutputType type)
{
    if (!CanHandOutAddresses(/*internal=*/false)) return false;
    int64_t index;
    KeyPoolEntry entry;
    if (ReserveKeyFromKeyPool(index, entry, /*requested_internal=*/false)) {
        KeepReservedDestination(index, type);
        pubkey = entry.vchPubKey;
        return true;
    }
    if (m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS) || m_storage.IsKeysLocked()) return false;
    // This key gets no pool record. It is stored and its scripts are learned in one transaction,
    // as the caller will hand it out directly.
    return RunWithinTxn(m_storage.Database(), "new key", [&](WalletBatch& batch) {
        pubkey = GenerateNewKey(batch, m_active_chain, /*internal=*/false);
        LearnScriptsForKey(batch, pubkey, type);
        return true;
    });
}

// Called with a script that has been used. With indices 4 to 7 in the pool and key 6 in the
// script, 4, 5 and 6 are retired and their addresses returned, while 7 stays.
std::vector<WalletDestination> LegacyScriptPubKeyMan::MarkUnusedAddresses(WalletBatch& batch,
                                                                          const CScript& script)
{
    UniqueLock lock{store_mutex};
    std::vector<WalletDestination> used;
    for (const CKeyID& id : KeyIdsInScript(script, *this)) {
        if (const auto pooled = m_keypool_index_by_key.find(id); pooled != m_keypool_index_by_key.end()) {
            WalletLogPrintf("%s: Detected a used keypool key, mark all keypool keys up to this key as used\n",
                            __func__);
            for (const KeyPoolEntry& entry : RetireKeyPoolUpTo(batch, pooled->second)) {
                // The same key can stand behind an address of each type, so all of them are
                // reported as used.
                for (const OutputType type : LEGACY_OUTPUT_TYPES)
                    used.push_back({DestinationForPubKey(entry.vchPubKey, type), entry.internal});
            }
            // A size of 0 asks for the configured target. Failing here is only logged, because the
            // retired keys must be reported all the same.
            if (!TopUpWithDB(batch, 0))
                WalletLogPrintf("%s: Topping up keypool failed (locked wallet)\n", __func__);
        }
        const auto metadata = m_key_metadata.find(id);
        // Keys of a replaced seed are in no pool, so the lookup above cannot find them. Their use
        // is followed by chain position instead.
        if (metadata != m_key_metadata.end() && !metadata->second.origin_seed_id.IsNull() &&
            metadata->second.origin_seed_id != m_active_chain.seed_id) {
            FollowInactiveChain(batch, metadata->second);
        }
    }
    return used;
}

void LegacyScriptPubKeyMan::FollowInactiveChain(WalletBatch& batch, const KeyMetadata& metadata)
{
    static constexpr const char* CALLER = "MarkUnusedAddresses";
    std::vector<uint32_t> path;
    // Metadata without a key origin has its path as text alone, and that has to be parsed first.
    if (metadata.has_key_origin) {
        path = metadata.origin.path;
    } else if (!ParseKeyPathString(metadata.hdKeypath, path)) {
        WalletLogPrintf("%s: Adding inactive seed keys failed, invalid hdKeypath: %s\n", CALLER,
                        metadata.hdKeypath);
        return;
    }
    // DeriveNewChildKey writes three steps: a fixed one, the branch and the key number. The code
    // below reads the second and third, so another length cannot be used.
    if (path.size() != 3) {
        WalletLogPrintf("%s: Adding inactive seed keys failed, invalid path size: %d, has_key_origin: %s\n",
                        CALLER, path.size(), metadata.has_key_origin);
        return;
    }
    // Without the hardened bit, a path of 0'/1'/7' gives branch 1, so internal, and key number 7.
    const bool internal = (path[1] & ~HARDENED_STEP) != 0;
    const int64_t index = path[2] & ~HARDENED_STEP;
    if (!RefillInactiveChain(batch, metadata.origin_seed_id, index, internal))
        WalletLogPrintf("%s: Adding inactive seed keys failed\n", CALLER);
}

// ---- Pools ----

std::set<int64_t>& LegacyScriptPubKeyMan::PoolInUse(bool internal)
{
    if (internal) return set_internal_keypool;
    // Keys from before the split stand in for the external pool until they run out.
    return set_pre_split_keypool.empty() ? setExternalKeyPool : set_pre_split_keypool;
}

// Empties one pool from its oldest key up to and including index. Lower indices in the other pools
// are left alone, since a used receiving key says nothing about change keys.
std::vector<KeyPoolEntry> LegacyScriptPubKeyMan::RetireKeyPoolUpTo(WalletBatch& batch, int64_t index)
{
    const bool internal = set_internal_keypool.contains(index);
    FATAL_CHECK(internal || setExternalKeyPool.contains(index) || set_pre_split_keypool.contains(index));
    std::set<int64_t>& pool = PoolInUse(internal);
    std::vector<KeyPoolEntry> retired;
    while (!pool.empty() && *pool.begin() <= index) {
        const int64_t oldest = *pool.begin();
        KeyPoolEntry entry;
        // An entry that cannot be read is still removed below, or the loop would not end. It is
        // missing from the result, because its key is unknown.
        if (batch.ReadPoolRecord(oldest, entry)) {
            m_keypool_index_by_key.erase(entry.vchPubKey.ComputeKeyId());
            LearnScriptsForKey(batch, entry.vchPubKey, OutputType::P2SH_SEGWIT);
            retired.push_back(entry);
        }
        batch.ErasePoolRecord(oldest);
        WalletLogPrintf("keypool index %d removed\n", oldest);
        pool.erase(pool.begin());
    }
    return retired;
}

void LegacyScriptPubKeyMan::AddKeypoolPubkeyWithDB(const CPubKey& pubkey, bool internal, WalletBatch& batch)
{
    UniqueLock lock{store_mutex};
    // Adding one to the largest int64_t would overflow, which is undefined for a signed type.
    if (m_max_keypool_index == std::numeric_limits<int64_t>::max())
        throw std::runtime_error{"AddKeypoolPubkeyWithDB: the keypool's last index is corrupt"};
    const int64_t index = ++m_max_keypool_index;
    if (!batch.WritePoolRecord(index, KeyPoolEntry{pubkey, internal}))
        throw std::runtime_error{"AddKeypoolPubkeyWithDB: writing imported pubkey failed"};
    std::set<int64_t>& pool = internal ? set_internal_keypool : setExternalKeyPool;
    const CKeyID id = pubkey.ComputeKeyId();
    pool.insert(index);
    m_keypool_index_by_key[id] = index;
    // Nobody may be given a key that is on no disk.
    if (!batch.HasActiveTxn()) return;
    // If the transaction is aborted, the key is taken out of memory again. The captured pool
    // refers to a member set, so it outlives this call. The highest index is not lowered, which
    // leaves a harmless gap in the numbers.
    batch.AddTxnCallbacks({.commit_action = [] {},
                           .abort_action =
                               [this, &pool, id, index] {
                                   UniqueLock lock{store_mutex};
                                   pool.erase(index);
                                   m_keypool_index_by_key.erase(id);
                               }});
}

// Keys made before the split may have been meant for receiving or for change, so they get a pool
// of their own that is used up first.
void LegacyScriptPubKeyMan::MarkPreSplitKeys()
{
    const bool stored = RunWithinTxn(m_storage.Database(), "marking old keys", [this](WalletBatch& batch) {
        for (const int64_t index : setExternalKeyPool) {
            KeyPoolEntry entry;
            if (!batch.ReadPoolRecord(index, entry))
                throw std::runtime_error{"MarkPreSplitKeys: read keypool entry failed"};
            entry.pre_split = true;
            if (!batch.WritePoolRecord(index, entry)) return false;
        }
        return true;
    });
    if (!stored) throw std::runtime_error{"MarkPreSplitKeys: writing modified keypool entry failed"};
    // Done last, so that the sets change after the records were stored. The merge moves the
    // indices and leaves the external set to be filled with new keys.
    set_pre_split_keypool.merge(setExternalKeyPool);
}

// Throws away the stock and makes a new one. The old keys stay in the wallet, so coins sent to
// them are still ours, and m_max_keypool_index runs on, so old numbers are not used again.
bool LegacyScriptPubKeyMan::NewKeyPool()
{
    if (m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) return false;
    UniqueLock lock{store_mutex};
    const bool stored = RunWithinTxn(m_storage.Database(), "new keypool", [this](WalletBatch& batch) {
        for (std::set<int64_t>* pool : {&set_internal_keypool, &setExternalKeyPool, &set_pre_split_keypool}) {
            for (const int64_t index : *pool) batch.ErasePoolRecord(index);
            pool->clear();
        }
        m_keypool_index_by_key.clear();
        return TopUpWithDB(batch, 0);
    });
    if (stored) WalletLogPrintf("LegacyScriptPubKeyMan::NewKeyPool rewrote keypool\n");
    return stored;
}

// Makes no new keys itself, so the sets emptied here stay empty until a later refill.
void LegacyScriptPubKeyMan::RewriteDatabase()
{
    UniqueLock lock{store_mutex};
    set_internal_keypool.clear();
    setExternalKeyPool.clear();
    m_keypool_index_by_key.clear();
}

int64_t LegacyScriptPubKeyMan::GetOldestKeyTimeInPool(const std::set<int64_t>& pool, WalletBatch& batch) const
{
    // An empty pool counts as made now, which means that it holds nothing old.
    if (pool.empty()) return GetMockableTimeSeconds();
    KeyPoolEntry entry;
    if (!batch.ReadPoolRecord(*pool.begin(), entry))
        throw std::runtime_error{"GetOldestKeyTimeInPool: read oldest key in keypool failed"};
    if (!entry.vchPubKey.IsValid())
        throw std::runtime_error{"GetOldestKeyTimeInPool: the oldest key in keypool is invalid"};
    return entry.create_time;
}

// Gives the latest of the pools' oldest times. With 100 for the external pool and 250 for the
// internal one the result is 250, and an empty pool among those compared makes it the present.
std::optional<int64_t> LegacyScriptPubKeyMan::OldestKeyPoolTime() const
{
    UniqueLock lock{store_mutex};
    WalletBatch batch{m_storage.Database()};
    int64_t oldest = GetOldestKeyTimeInPool(setExternalKeyPool, batch);
    if (!HasHDGeneration() || !m_storage.CanSupportFeature(FEATURE_HD_SPLIT)) return oldest;
    oldest = std::max(oldest, GetOldestKeyTimeInPool(set_internal_keypool, batch));
    if (!set_pre_split_keypool.empty())
        oldest = std::max(oldest, GetOldestKeyTimeInPool(set_pre_split_keypool, batch));
    return oldest;
}

// Reserved keys are in none of the sets and so are not counted.
unsigned int LegacyScriptPubKeyMan::KeyPoolSize() const
{
    UniqueLock lock{store_mutex};
    return static_cast<unsigned int>(set_internal_keypool.size() + ExternalKeyPoolCount());
}

size_t LegacyScriptPubKeyMan::ExternalKeyPoolCount() const
{
    UniqueLock lock{store_mutex};
    return setExternalKeyPool.size() + set_pre_split_keypool.size();
}

bool LegacyScriptPubKeyMan::CanHandOutAddresses(bool internal) const
{
    UniqueLock lock{store_mutex};
    // Without the split there is no separate change pool, so an internal request is answered from
    // the same keys as an external one.
    const bool has_pooled = internal && m_storage.CanSupportFeature(FEATURE_HD_SPLIT)
                                ? !set_internal_keypool.empty()
                                : ExternalKeyPoolCount() > 0;
    // An empty pool is no obstacle while new keys can be made. A locked wallet with its seed
    // passes too, as IsSeedUsable then checks just that the seed is there.
    return has_pooled || CanDeriveKeys();
}

// Runs the top-up in a transaction of its own. When that fails the batch is left uncommitted and
// false comes back, while a failed commit throws.
bool LegacyScriptPubKeyMan::RefillKeyPool(unsigned int size)
{
    if (!CanDeriveKeys()) return false;
    WalletBatch batch{m_storage.Database()};
    if (!batch.TxnBegin() || !TopUpWithDB(batch, size)) return false;
    if (!batch.TxnCommit()) {
        throw std::runtime_error{tinyformat::formatString(
            "Error during keypool top up. Cannot commit changes for wallet %s", m_storage.DisplayName())};
    }
    return true;
}

// The caller owns the transaction. Inactive chains are extended as well, so that payments to
// addresses from an earlier seed are still recognised.
bool LegacyScriptPubKeyMan::TopUpWithDB(WalletBatch& batch, unsigned int size)
{
    UniqueLock lock{store_mutex};
    if (!CanDeriveKeys() || !RefillChain(batch, m_active_chain, size)) return false;
    for (auto& [seed_id, chain] : m_inactive_chains)
        if (!RefillChain(batch, chain, size)) return false;
    // Listeners are told once the keys are on disk, not while the transaction could still be
    // aborted.
    batch.WhenStored([this] { CanHandOutAddressesChanged(); });
    return true;
}

bool LegacyScriptPubKeyMan::RefillChain(WalletBatch& batch, HDChain& chain, unsigned int size)
{
    if (m_storage.IsKeysLocked()) return false;
    // Lost with a part of the file. The keys that it gave are still good.
    if (HasHDGeneration() && !IsSeedUsable(chain.seed_id)) return true;
    // A size of 0 means the configured target, and a target of 0 is raised to 1, so a refill aims
    // for at least one key.
    const int64_t target = std::max<int64_t>(size > 0 ? size : m_keypool_target, 1);
    const bool is_active = chain.seed_id == m_active_chain.seed_id;
    // The active chain is measured by what its pools hold. Keys from before the split are not
    // counted, so new external ones are made beside them.
    int64_t missing_external = target - static_cast<int64_t>(setExternalKeyPool.size());
    int64_t missing_internal = target - static_cast<int64_t>(set_internal_keypool.size());
    if (!is_active) {
        // An inactive chain has no pool, so it is kept a full target ahead of its highest used
        // key. With next index 8, target 20 and counter 25, three keys are missing, and making
        // them brings the counter to 28.
        missing_external = chain.next_external_index + target - chain.external_counter;
        missing_internal = chain.next_internal_index + target - chain.internal_counter;
    }
    if (!HasHDGeneration() || !m_storage.CanSupportFeature(FEATURE_HD_SPLIT)) missing_internal = 0;
    // A pool above its target gives a negative number, which must not reduce the sum below.
    missing_external = std::max<int64_t>(missing_external, 0);
    missing_internal = std::max<int64_t>(missing_internal, 0);

    for (const auto& [internal, missing] : {std::pair{false, missing_external}, {true, missing_internal}}) {
        for (int64_t made = 0; made < missing; ++made) {
            const CPubKey pubkey = GenerateNewKey(batch, chain, internal);
            // Keys of an inactive chain are stored to recognise payments, but they are not put in
            // a pool, so no new address comes from an old seed.
            if (is_active) AddKeypoolPubkeyWithDB(pubkey, internal, batch);
        }
    }
    if (missing_external + missing_internal == 0) return true;
    if (is_active) {
        WalletLogPrintf("keypool added %d keys (%d internal), size=%u (%u internal)\n",
                        missing_external + missing_internal, missing_internal, KeyPoolSize(),
                        set_internal_keypool.size());
    } else {
        WalletLogPrintf("inactive seed with id %s added %d external keys, %d internal keys\n",
                        BytesToHex(chain.seed_id), missing_external, missing_internal);
    }
    return true;
}

// Returns false for an unknown seed alone. The result of the refill is not passed on.
bool LegacyScriptPubKeyMan::RefillInactiveChain(WalletBatch& batch, const CKeyID& seed_id, int64_t index,
                                                bool internal)
{
    const auto entry = m_inactive_chains.find(seed_id);
    if (entry == m_inactive_chains.end()) return false;
    HDChain& chain = entry->second;
    int64_t& next_index = internal ? chain.next_internal_index : chain.next_external_index;
    // Use of key 7 moves the mark to 8, and a lower key seen later does not move it back. If the
    // wallet is locked now, the mark stays and a later TopUpWithDB makes the missing keys.
    next_index = std::max(next_index, index + 1);
    RefillChain(batch, chain, 0);
    return true;
}

// ---- New keys ----

bool LegacyScriptPubKeyMan::HasHDGeneration() const { return !m_active_chain.seed_id.IsNull(); }

// Wallets from before HD chains make random keys.
bool LegacyScriptPubKeyMan::CanDeriveKeys() const
{
    UniqueLock lock{store_mutex};
    // With a seed, that seed must be usable. Without one, random keys are made just for wallets
    // too old for HD, while a newer wallet without a seed can make none.
    return HasHDGeneration() ? IsSeedUsable(m_active_chain.seed_id)
                             : !m_storage.CanSupportFeature(FEATURE_HD);
}

// A damaged file may have lost it, or hold one that does not decrypt.
bool LegacyScriptPubKeyMan::IsSeedUsable(const CKeyID& seed_id) const
{
    CKey seed;
    // A locked wallet can tell whether the seed is there. An unlocked one decrypts it, so a
    // damaged seed is found here and not halfway through a refill.
    return m_storage.IsKeysLocked() ? HasKey(seed_id) : GetKey(seed_id, seed);
}

// Makes one key, records its metadata and stores it through the batch. It throws on failure, so a
// caller's transaction does not go on with a key missing.
CPubKey LegacyScriptPubKeyMan::GenerateNewKey(WalletBatch& batch, HDChain& chain, bool internal)
{
    // A damaged file may say so beside its keys.
    if (m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS | WALLET_FLAG_BLANK_WALLET))
        throw std::runtime_error{"GenerateNewKey: the wallet is not to have keys"};
    const bool compressed = m_storage.CanSupportFeature(FEATURE_COMPRESSED_KEYS);
    KeyMetadata metadata;
    metadata.create_time = GetMockableTimeSeconds();
    CKey secret;
    // This asks about the active chain, even when chain is an inactive one. Such chains exist
    // beside an active seed, so both are derived.
    if (HasHDGeneration()) {
        DeriveNewChildKey(batch, metadata, secret, chain,
                          internal && m_storage.CanSupportFeature(FEATURE_HD_SPLIT));
    } else {
        secret = CKey::GenerateRandom(compressed);
    }
    if (compressed) m_storage.RaiseMinVersion(FEATURE_COMPRESSED_KEYS, &batch);

    const CPubKey pubkey = secret.ComputePubKey();
    // AddKeyPubKeyWithDB is not given the metadata, so it has to be in the map before that call.
    m_key_metadata[pubkey.ComputeKeyId()] = metadata;
    NoteKeyBirth(metadata.create_time);
    if (!AddKeyPubKeyWithDB(batch, secret, pubkey)) throw std::runtime_error{"GenerateNewKey: AddKey failed"};
    return pubkey;
}

void LegacyScriptPubKeyMan::DeriveNewChildKey(WalletBatch& batch, KeyMetadata& metadata, CKey& secret,
                                              HDChain& chain, bool internal)
{
    CKey seed;
    if (!GetKey(chain.seed_id, seed)) throw std::runtime_error{"DeriveNewChildKey: seed not found"};
    ExtKey master;
    master.InitFromSeed(seed);
    // The branch is 0' for receiving and 1' for change, so the eighth change key has the path
    // 0'/1'/7'. All three steps are hardened.
    const uint32_t branch_step = HARDENED_STEP | (internal ? 1 : 0);
    const ExtKey branch = Derive(Derive(master, HARDENED_STEP), branch_step);

    uint32_t& counter = internal ? chain.internal_counter : chain.external_counter;
    ExtKey child;
    // A key that the wallet already has is skipped. If the counter is 5 and key 5 is known, key 6
    // is used and the counter ends at 7.
    do {
        const uint32_t step = HARDENED_STEP | counter++;
        child = Derive(branch, step);
        metadata.origin.path = {HARDENED_STEP, branch_step, step};
    } while (HasKey(child.key.ComputePubKey().ComputeKeyId()));

    secret = child.key;
    metadata.hdKeypath = KeyPathToString(metadata.origin.path, /*apostrophe=*/true);
    metadata.origin_seed_id = chain.seed_id;
    metadata.origin.fingerprint = FingerprintOf(master);
    metadata.has_key_origin = true;
    // The advanced counter goes into the same batch as the key, so a reload does not start again
    // at numbers already used. For an inactive chain it is kept in memory.
    if (chain.seed_id == m_active_chain.seed_id && !batch.WriteHDChainRecord(chain))
        throw std::runtime_error{"DeriveNewChildKey: writing HD chain model failed"};
}

// ---- Seeds ----

bool LegacyScriptPubKeyMan::SetupKeyGeneration(bool force)
{
    // With force, a working seed is replaced too. A locked wallet is refused, as neither a new
    // seed nor new keys could be stored encrypted.
    if ((CanDeriveKeys() && !force) || m_storage.IsKeysLocked()) return false;
    // The seed goes in first, because NewKeyPool derives from the active chain. It also clears out
    // the pooled keys of the seed before.
    InstallHDSeed(CreateRandomSeed());
    return NewKeyPool();
}

CPubKey LegacyScriptPubKeyMan::CreateRandomSeed()
{
    FATAL_CHECK(!m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS));
    return DeriveNewSeed(CKey::GenerateRandom());
}

// The given key becomes the seed and is stored like an ordinary key, so that GetKey can find it by
// the chain's seed_id later.
CPubKey LegacyScriptPubKeyMan::DeriveNewSeed(const CKey& key)
{
    const CPubKey seed = key.ComputePubKey();
    FATAL_CHECK(key.CheckPubKeyMatch(seed));
    UniqueLock lock{store_mutex};
    KeyMetadata metadata;
    metadata.create_time = GetMockableTimeSeconds();
    // The path "s" marks the seed itself, which has no derivation path. AddKeyOriginsToMetadata
    // tells it apart by this and passes it over.
    metadata.hdKeypath = std::string{"s"};
    metadata.origin_seed_id = seed.ComputeKeyId();
    m_key_metadata[seed.ComputeKeyId()] = metadata;
    if (!AddKeyWithPubKey(key, seed)) throw std::runtime_error{"DeriveNewSeed: AddKeyPubKey failed"};
    return seed;
}

// The private key of the seed must already be in the wallet, since the chain holds just its id.
void LegacyScriptPubKeyMan::InstallHDSeed(const CPubKey& seed)
{
    UniqueLock lock{store_mutex};
    HDChain chain;
    chain.version = m_storage.CanSupportFeature(FEATURE_HD_SPLIT) ? HDChain::SPLIT : HDChain::SINGLE;
    chain.seed_id = seed.ComputeKeyId();
    AddHDChain(chain);
    CanHandOutAddressesChanged();
    WalletBatch batch{m_storage.Database()};
    // GenerateNewKey throws for a blank wallet, so the flag has to be cleared before the pool is
    // filled.
    m_storage.ClearBlankFlag(batch);
}

void LegacyScriptPubKeyMan::AddHDChain(const HDChain& chain)
{
    // Written first, so a failure leaves the chains in memory unchanged.
    if (!WalletBatch{m_storage.Database()}.WriteHDChainRecord(chain))
        throw std::runtime_error{"AddHDChain: writing chain failed"};
    // Must come before the assignment below, which overwrites the old chain. Once filed as
    // inactive, its keys are still followed.
    if (HasHDGeneration()) AddInactiveChain(m_active_chain);
    m_active_chain = chain;
}

// A wallet may cross the HD step, the split step or both in one call. They run in that order, and
// new keys are made at the end under the final rules.
bool LegacyScriptPubKeyMan::UpgradeToVersion(int previous_version, int new_version, bilingual_str& error)
{
    UniqueLock lock{store_mutex};
    if (m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS)) return true;
    const bool needs_seed = IsWalletFeatureSupported(new_version, FEATURE_HD) && !HasHDGeneration();
    if (needs_seed) {
        WalletLogPrintf("Upgrading wallet to HD\n");
        m_storage.RaiseMinVersion(FEATURE_HD);
        InstallHDSeed(CreateRandomSeed());
    }
    // True only when the upgrade passes the split, so a wallet that already had it does not get
    // its external keys marked as old.
    if (!IsWalletFeatureSupported(previous_version, FEATURE_HD_SPLIT) &&
        IsWalletFeatureSupported(new_version, FEATURE_HD_SPLIT)) {
        WalletLogPrintf("Upgrading wallet to use HD chain split\n");
        m_storage.RaiseMinVersion(FEATURE_PRE_SPLIT_KEYPOOL);
        if (m_active_chain.version < HDChain::SPLIT) {
            m_active_chain.version = HDChain::SPLIT;
            if (!WalletBatch{m_storage.Database()}.WriteHDChainRecord(m_active_chain))
                throw std::runtime_error{"Upgrade: writing chain failed"};
        }
        MarkPreSplitKeys();
    }
    // With a new seed, the old pools are replaced, including the keys just marked. A wallet that
    // already had a seed keeps those keys and uses them up first.
    if (needs_seed && !NewKeyPool()) {
        error = TranslatedLiteralToBilingual(Tr("Unable to generate keys"));
        return false;
    }
    return true;
}

// A key whose seed the wallet does not have stays as it is.
void LegacyScriptPubKeyMan::AddKeyOriginsToMetadata()
{
    UniqueLock lock{store_mutex};
    if (m_storage.IsKeysLocked() || m_storage.IsWalletFlagSet(WALLET_FLAG_KEY_ORIGIN_METADATA)) return;
    WalletBatch batch{m_storage.Database()};
    batch.TxnBegin();
    for (auto& [id, metadata] : m_key_metadata) {
        CKey seed;
        // Passed over are keys that came from no seed, those that already have an origin, and
        // seeds themselves. The seed is fetched last because that is the costly check.
        if (metadata.origin_seed_id.IsNull() || metadata.has_key_origin || metadata.hdKeypath == "s" ||
            !GetKey(metadata.origin_seed_id, seed)) {
            continue;
        }
        ExtKey master;
        master.InitFromSeed(seed);
        metadata.origin.fingerprint = FingerprintOf(master);
        if (!ParseKeyPathString(metadata.hdKeypath, metadata.origin.path))
            throw std::runtime_error{"Invalid stored hdKeypath"};
        metadata.has_key_origin = true;
        // The version is raised where it is too low, and a higher one is kept.
        metadata.version = std::max(metadata.version, KeyMetadata::WITH_KEY_ORIGIN);
        // The record is written with the public key, so an entry whose public key is not found is
        // completed in memory alone.
        if (CPubKey pubkey; LookupPubKey(id, pubkey))
            batch.WriteKeyMetaRecord(metadata, pubkey, /*overwrite=*/true);
    }
    if (!batch.TxnCommit()) throw std::runtime_error{"AddKeyOriginsToMetadata: writing metadata failed"};
}

} // namespace wallet
