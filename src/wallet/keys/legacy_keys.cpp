/*
 * Keeps the keys, redeem scripts and watched scripts of a legacy wallet in step between memory and
 * the database, and signs with them. Imports run inside RunWithinTxn and hand their batch to the
 * methods that add a key or script. Those change memory, write the record and, within a
 * transaction, register an abort action that takes the memory change back. Plain keys sit in
 * mapKeys, encrypted ones in m_encrypted_keys. Methods that hold store_mutex call others that take
 * it again, so it has to be recursive.
 */
#include "script/signing/sign_transaction.h"
#include "script/templates.h"
#include "util/checks.h"
#include "util/hex.h"
#include "wallet/keys/key_crypter.h"
#include "wallet/keys/legacy_key_manager.h"
#include "wallet/keys/psbt_filling.h"
#include "wallet/records/record_batch.h"
#include "wallet/records/wallet_features.h"

#include <algorithm>
#include <optional>

namespace wallet {

// ---- Look-ups ----

bool LegacyScriptPubKeyMan::HasPrivateKeys() const
{
    UniqueLock lock{store_mutex};
    return !mapKeys.empty() || !m_encrypted_keys.empty();
}

std::set<CKeyID> LegacyScriptPubKeyMan::ListKeyIds() const
{
    UniqueLock lock{store_mutex};
    // With master keys, EncryptKeys has emptied mapKeys, so the ids have to come from the
    // encrypted entries.
    if (!m_storage.HasMasterKeys()) return FillableSigningProvider::ListKeyIds();
    std::set<CKeyID> ids;
    for (const auto& [id, entry] : m_encrypted_keys) ids.insert(id);
    return ids;
}

std::unique_ptr<KeyMetadata> LegacyScriptPubKeyMan::MetadataFor(const TxDestination& destination) const
{
    UniqueLock lock{store_mutex};
    // Metadata of a key goes before that of a script. A null id is no match, even if the map has
    // an entry under it.
    if (const auto of_key = m_key_metadata.find(KeyIdForDestination(*this, destination));
        of_key != m_key_metadata.end() && !of_key->first.IsNull()) {
        return std::make_unique<KeyMetadata>(of_key->second);
    }
    const auto of_script = m_watch_metadata.find(ScriptId{ScriptForDestination(destination)});
    return of_script == m_watch_metadata.end() ? nullptr : std::make_unique<KeyMetadata>(of_script->second);
}

int64_t LegacyScriptPubKeyMan::FirstKeyTime() const
{
    UniqueLock lock{store_mutex};
    return m_first_key_time;
}

void LegacyScriptPubKeyMan::NoteKeyBirth(int64_t creation_time)
{
    UniqueLock lock{store_mutex};
    // The earliest time wins, and nothing below 1 is kept: with 1000 held, a birth of 0 gives
    // min(1000, 1) = 1, while a birth of 2000 leaves 1000. The signal is sent in both cases.
    m_first_key_time = std::min(m_first_key_time, std::max<int64_t>(creation_time, 1));
    FirstKeyTimeChanged(*this, m_first_key_time);
}

void LegacyScriptPubKeyMan::AcceptKeyMetadata(const CKeyID& id, const KeyMetadata& metadata)
{
    LegacyDataSPKM::AcceptKeyMetadata(id, metadata);
    NoteKeyBirth(metadata.create_time);
}

void LegacyScriptPubKeyMan::AcceptScriptMetadata(const ScriptId& id, const KeyMetadata& metadata)
{
    LegacyDataSPKM::AcceptScriptMetadata(id, metadata);
    NoteKeyBirth(metadata.create_time);
}

// ---- Storing keys ----

bool LegacyScriptPubKeyMan::AddKeyWithPubKey(const CKey& key, const CPubKey& pubkey)
{
    return RunWithinTxn(m_storage.Database(), "new key",
                        [&](WalletBatch& batch) { return AddKeyPubKeyWithDB(batch, key, pubkey); });
}

bool LegacyScriptPubKeyMan::AddKeyPubKeyWithDB(WalletBatch& batch, const CKey& key, const CPubKey& pubkey)
{
    FATAL_CHECK(!m_storage.IsWalletFlagSet(WALLET_FLAG_DISABLE_PRIVATE_KEYS));
    UniqueLock lock{store_mutex};
    const CKeyID id = pubkey.ComputeKeyId();
    // What is held has to be noted now, before EnterAndWriteKey changes it: is_new tells whether
    // to erase on failure, and damaged has the old encrypted entry to put back.
    const bool is_new = !HasKey(id);
    const auto held = m_encrypted_keys.find(id);
    const auto damaged = held == m_encrypted_keys.end() ? std::nullopt : std::optional{held->second};
    // An import passes over keys that are held: one that did not reach the disk must not stay.
    const auto forget = [this, id, is_new, damaged] {
        // As an abort action this runs after the method has returned, so it captures by value and
        // takes the lock itself.
        UniqueLock lock{store_mutex};
        if (damaged) m_encrypted_keys[id] = *damaged;
        if (!is_new) return;
        mapKeys.erase(id);
        m_encrypted_keys.erase(id);
    };
    if (!EnterAndWriteKey(batch, id, key, pubkey)) {
        forget();
        return false;
    }
    if (batch.HasActiveTxn()) batch.AddTxnCallbacks({.commit_action = [] {}, .abort_action = forget});

    // What was watched can be spent now.
    for (const CScript& script : {ScriptForDestination(PKHash{pubkey}), ScriptForRawPubKey(pubkey)})
        if (IsWatchedScript(script)) RemoveWatchScriptInBatch(batch, script);
    // Comes last, so that a key that could not be stored leaves the blank flag alone.
    m_storage.ClearBlankFlag(batch);
    return true;
}

// Puts the key into memory and on disk, plain without master keys and encrypted with them. The
// disk write is the last step and may fail after the key was entered, so on false the caller has
// to undo the memory part.
bool LegacyScriptPubKeyMan::EnterAndWriteKey(WalletBatch& batch, const CKeyID& id, const CKey& key,
                                             const CPubKey& pubkey)
{
    if (!m_storage.HasMasterKeys()) {
        // Beside encrypted ones, whose master key is lost, the file could not be loaded again.
        return m_encrypted_keys.empty() && FillableSigningProvider::AddKeyWithPubKey(key, pubkey) &&
               batch.WriteKeyRecord(pubkey, key.ExportDer(), m_key_metadata[id]);
    }
    if (m_storage.IsKeysLocked()) return false;
    std::vector<unsigned char> crypted;
    // Encryption comes before any change, so if it fails, the old record is still there. Then the
    // old record goes, the new entry is put into memory, and the new record is written.
    const bool encrypted = m_storage.WithMasterKey(
        [&](const SecureBytes& master_key) { return EncryptPrivateKey(master_key, key, pubkey, crypted); });
    // One that is held already is damaged, and gives way.
    return encrypted && (!HasKey(id) || batch.EraseCryptedKeyRecord(pubkey)) &&
           StoreEncryptedKey(pubkey, crypted) &&
           batch.WriteCryptedKeyRecord(pubkey, crypted, m_key_metadata[id]);
}

// Writes an encrypted record for each plain key, but leaves memory as it is until the batch is
// stored. If a write fails, the plain keys in mapKeys stay usable.
bool LegacyScriptPubKeyMan::EncryptKeys(const SecureBytes& master_key, WalletBatch& batch)
{
    UniqueLock lock{store_mutex};
    // The map is replaced as a whole below, which would lose entries that are encrypted already.
    if (!m_encrypted_keys.empty()) return false;
    CryptedKeys encrypted_keys;
    for (const auto& [id, key] : mapKeys) {
        auto& [pubkey, crypted] = encrypted_keys[id];
        pubkey = key.ComputePubKey();
        if (!EncryptPrivateKey(master_key, key, pubkey, crypted) ||
            !batch.WriteCryptedKeyRecord(pubkey, crypted, m_key_metadata[id])) {
            return false;
        }
    }
    // Both maps change under one lock, so no other thread that takes it finds a key missing in
    // between.
    batch.WhenStored([this, encrypted_keys = std::move(encrypted_keys)] {
        UniqueLock lock{store_mutex};
        m_encrypted_keys = encrypted_keys;
        mapKeys.clear();
    });
    return true;
}

bool LegacyScriptPubKeyMan::SetKeyOriginInBatch(WalletBatch& batch, const CPubKey& pubkey,
                                                const KeyOrigin& origin)
{
    UniqueLock lock{store_mutex};
    // Makes an entry if there is none, so an origin can be set before the key itself is known, as
    // ImportPublicKeys does.
    KeyMetadata& metadata = m_key_metadata[pubkey.ComputeKeyId()];
    metadata.origin = origin;
    metadata.has_key_origin = true;
    metadata.hdKeypath = KeyPathToString(origin.path, /*apostrophe=*/true);
    return batch.WriteKeyMetaRecord(metadata, pubkey, /*overwrite=*/true);
}

// ---- Storing scripts ----

bool LegacyScriptPubKeyMan::AddCScript(const CScript& script)
{
    WalletBatch batch{m_storage.Database()};
    return AddCScriptInBatch(batch, script);
}

bool LegacyScriptPubKeyMan::AddCScriptInBatch(WalletBatch& batch, const CScript& script)
{
    UniqueLock lock{store_mutex};
    const ScriptId id{script};
    // A script that was known before must survive an abort; one that came with this call is taken
    // out again.
    const bool is_new = !HasScript(id);
    const auto forget = [this, id, is_new] {
        UniqueLock lock{store_mutex};
        if (is_new) script_map.erase(id);
    };
    if (!FillableSigningProvider::AddCScript(script)) return false;
    if (!batch.WriteRedeemScriptRecord(id, script)) {
        forget();
        return false;
    }
    if (batch.HasActiveTxn()) batch.AddTxnCallbacks({.commit_action = [] {}, .abort_action = forget});
    m_storage.ClearBlankFlag(batch);
    return true;
}

// The program by which the key's witness outputs are known as ours.
void LegacyScriptPubKeyMan::LearnScriptsForKey(WalletBatch& batch, const CPubKey& pubkey, OutputType type)
{
    FATAL_CHECK(type != OutputType::BECH32M);
    // Witness v0 key hashes need compressed keys, so nothing is stored for an uncompressed one.
    if (pubkey.IsCompressed() && (type == OutputType::P2SH_SEGWIT || type == OutputType::BECH32))
        AddCScriptInBatch(batch, ScriptForDestination(WitnessV0KeyHash{pubkey}));
}

bool LegacyScriptPubKeyMan::AddWatchScriptInBatch(WalletBatch& batch, const CScript& script,
                                                  int64_t creation_time)
{
    UniqueLock lock{store_mutex};
    // Has to be asked before AddWatchScriptInMemory, after which the script would look like an old
    // one.
    const bool is_new = !IsWatchedScript(script);
    KeyMetadata& metadata = m_watch_metadata[ScriptId{script}];
    metadata.create_time = creation_time;
    AddWatchScriptInMemory(script);
    const auto forget = [this, script, is_new] {
        if (is_new) ForgetWatchScript(script);
    };
    if (!batch.WriteWatchScriptRecord(script, metadata)) {
        forget();
        return false;
    }
    if (batch.HasActiveTxn()) batch.AddTxnCallbacks({.commit_action = [] {}, .abort_action = forget});
    NoteKeyBirth(creation_time);
    m_storage.ClearBlankFlag(batch);
    // HasWatchOnly is asked when the batch is stored, not now, so listeners hear the state after
    // the whole transaction.
    batch.WhenStored([this] { WatchOnlyChanged(HasWatchOnly()); });
    return true;
}

bool LegacyScriptPubKeyMan::RemoveWatchScriptInBatch(WalletBatch& batch, const CScript& script)
{
    ForgetWatchScript(script);
    if (!batch.EraseWatchScriptRecord(script)) return false;
    batch.WhenStored([this] { WatchOnlyChanged(HasWatchOnly()); });
    return true;
}

void LegacyScriptPubKeyMan::ForgetWatchScript(const CScript& script)
{
    UniqueLock lock{store_mutex};
    m_watch_scripts.erase(script);
    // For a script that pays to a raw public key, the key is held apart from the script and has to
    // go with it, or it would still look watched.
    if (CPubKey pubkey; ExtractPubKeyFromScript(script, pubkey)) m_watch_pubkeys.erase(pubkey.ComputeKeyId());
}

// ---- Imports ----

bool LegacyScriptPubKeyMan::ImportPrivateKeys(const std::map<CKeyID, CKey>& keys, int64_t timestamp)
{
    UniqueLock lock{store_mutex};
    // All keys share one transaction: if one fails, the abort actions take those entered before it
    // out of memory again.
    return RunWithinTxn(m_storage.Database(), "key import", [&](WalletBatch& batch) {
        for (const auto& [id, key] : keys) {
            const CPubKey pubkey = key.ComputePubKey();
            FATAL_CHECK(key.CheckPubKeyMatch(pubkey));
            // Asks for the key itself, not just whether there is an entry: one that cannot be
            // decrypted is not skipped but replaced by AddKeyPubKeyWithDB.
            if (CKey held; GetKey(id, held)) {
                WalletLogPrintf("Already have key with pubkey %s, skipping\n", BytesToHex(pubkey));
                continue;
            }
            // Must be set before the key is stored, because EnterAndWriteKey writes this metadata
            // along with it.
            m_key_metadata[id].create_time = timestamp;
            if (!AddKeyPubKeyWithDB(batch, key, pubkey)) return false;
            NoteKeyBirth(timestamp);
        }
        return true;
    });
}

bool LegacyScriptPubKeyMan::ImportRedeemScripts(const std::set<CScript>& scripts, int64_t timestamp)
{
    UniqueLock lock{store_mutex};
    const bool stored = RunWithinTxn(m_storage.Database(), "redeem script import", [&](WalletBatch& batch) {
        for (const CScript& script : scripts) {
            if (HasScript(ScriptId{script})) {
                WalletLogPrintf("Already have script %s, skipping\n", BytesToHex(script));
                continue;
            }
            if (!AddCScriptInBatch(batch, script)) return false;
            if (timestamp > 0) m_watch_metadata[ScriptId{script}].create_time = timestamp;
        }
        return true;
    });
    // Waits for the import to succeed, so that a failed one does not move the first key time. A
    // timestamp of 0 or less counts as none here, whereas NoteKeyBirth would make it 1.
    if (stored && timestamp > 0) NoteKeyBirth(timestamp);
    return stored;
}

bool LegacyScriptPubKeyMan::ImportOutputScripts(const std::set<CScript>& scripts, bool have_solving_data,
                                                int64_t timestamp)
{
    UniqueLock lock{store_mutex};
    return RunWithinTxn(m_storage.Database(), "script import", [&](WalletBatch& batch) {
        // Stops at the first script that fails, which fails the import; an empty set succeeds.
        // With solving data, scripts that are ours already count as done and are not watched as
        // well.
        return std::all_of(scripts.begin(), scripts.end(), [&](const CScript& script) {
            return (have_solving_data && IsMine(script) != ISMINE_NO) ||
                   AddWatchScriptInBatch(batch, script, timestamp);
        });
    });
}

bool LegacyScriptPubKeyMan::ImportPublicKeys(const std::vector<std::pair<CKeyID, bool>>& ordered_keys,
                                             const std::map<CKeyID, CPubKey>& pubkeys,
                                             const std::map<CKeyID, std::pair<CPubKey, KeyOrigin>>& origins,
                                             bool add_keypool, int64_t timestamp)
{
    UniqueLock lock{store_mutex};
    return RunWithinTxn(m_storage.Database(), "public key import", [&](WalletBatch& batch) {
        // Origins go first, so that the metadata written below for the same key has them already;
        // the loop changes just its creation time.
        for (const auto& [id, entry] : origins) SetKeyOriginInBatch(batch, entry.first, entry.second);
        for (const auto& [id, internal] : ordered_keys) {
            const auto entry = pubkeys.find(id);
            if (entry == pubkeys.end()) continue;
            const CPubKey& pubkey = entry->second;
            if (CPubKey known; LookupPubKey(id, known)) {
                WalletLogPrintf("Already have pubkey %s, skipping\n", BytesToHex(pubkey));
                continue;
            }
            KeyMetadata& metadata = m_key_metadata[id];
            metadata.create_time = timestamp;
            if (!AddWatchScriptInBatch(batch, ScriptForRawPubKey(pubkey), timestamp) ||
                !batch.WriteKeyMetaRecord(metadata, pubkey, /*overwrite=*/true)) {
                return false;
            }
            if (add_keypool) AddKeypoolPubkeyWithDB(pubkey, internal, batch);
        }
        if (add_keypool) batch.WhenStored([this] { CanHandOutAddressesChanged(); });
        return true;
    });
}

// ---- Signing ----

bool LegacyScriptPubKeyMan::SignTx(CMutableTransaction& tx, const SpentCoins& coins, int hash_type,
                                   InputErrors& errors) const
{
    return SignTransactionInputs(tx, *this, coins, hash_type, errors);
}

MessageSigningResult LegacyScriptPubKeyMan::SignMessageText(const std::string& message,
                                                            const PKHash& key_hash,
                                                            std::string& signature) const
{
    CKey key;
    // An unknown key and one that cannot be decrypted end alike here, as PrivateKeyNotAvailable.
    if (!GetKey(KeyIdFromPKHash(key_hash), key)) return MessageSigningResult::PrivateKeyNotAvailable;
    return SignMessageWithKey(key, message, signature) ? MessageSigningResult::Ok
                                                       : MessageSigningResult::SigningFailed;
}

std::optional<PsbtErrorCode> LegacyScriptPubKeyMan::FillPsbt(Psbt& psbt, const PrecomputedTxData& txdata,
                                                             int hash_type, bool sign, bool bip32_derivs,
                                                             int* signed_count, bool finalize) const
{
    // The script and the input are ignored: every call gives a provider over this whole manager
    // that hides neither secrets nor origins. Whether to sign is left to the options passed below.
    const auto find = [this](const CScript&, const PsbtInput*) {
        return std::make_unique<HidingSigningProvider>(this, /*hide_secret=*/false, /*hide_origin=*/false);
    };
    return FillPsbtFrom(find, psbt, txdata, {hash_type, sign, bip32_derivs, finalize}, signed_count);
}

} // namespace wallet
