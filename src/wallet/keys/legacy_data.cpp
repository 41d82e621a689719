/*
 * Answers which scripts a set of legacy keys, redeem scripts and watched scripts owns, and fills
 * that set from stored records. OwnershipClassifier matches a script to a template, looks up its
 * hashes in the manager and follows scripts behind hashes. IsMine, ScriptPubKeySet and
 * CanProvideFor are built on its verdict. Keys sit either in the plain map or in the encrypted
 * one, and the loading methods refuse to mix the two. Methods take store_mutex and call others
 * that take it again, so it has to be recursive.
 */
#include "address/address_text.h"
#include "crypto/ripemd160.h"
#include "script/descriptor/descriptor.h"
#include "script/signing/sign_script.h"
#include "script/signing/signature_creator.h"
#include "script/templates.h"
#include "util/checks.h"
#include "util/hex.h"
#include "wallet/keys/key_crypter.h"
#include "wallet/keys/legacy_key_manager.h"
#include "wallet/records/record_batch.h"

#include <algorithm>

namespace wallet {

namespace {

// ---- Which scripts a set of keys and scripts owns ----

// A higher value wins. Invalid scripts could never be spent.
enum class LegacyOwnership { NotOwned, Watched, Spendable, Invalid };
// Where the script being judged was found. P2SH counts at the top level alone, witness programs
// count there or as a redeem script, and keys inside a witness script must be compressed.
enum class ScriptContext { TopLevel, P2shRedeem, WitnessV0Script };

using Solutions = std::vector<std::vector<unsigned char>>;

// Recursion ends because a nested script is judged in a later context than the one around it. The
// longest way is P2SH, then the P2WSH program as its redeem script, then the witness script.
class OwnershipClassifier
{
public:
    // Without `recurse`, scripts behind a hash count as they are.
    OwnershipClassifier(const LegacyDataSPKM& keys, bool recurse) : m_keys{keys}, m_recurse{recurse} {}

    // Nested scripts come through here too, so a P2SH output whose redeem script is watched counts
    // as Watched even when the output itself is not in the watched set.
    LegacyOwnership Classify(const CScript& script, ScriptContext context) const
    {
        Solutions solutions;
        const ScriptTemplateType type = MatchScriptTemplate(script, solutions);
        if (!CanBeOwned(type)) return LegacyOwnership::NotOwned;
        const LegacyOwnership solved = ClassifySolutions(script, type, solutions, context);
        // Invalid ends the search here as well, so putting such a script in the watched set does
        // not make it Watched.
        if (solved != LegacyOwnership::NotOwned) return solved;
        return m_keys.IsWatchedScript(script) ? LegacyOwnership::Watched : LegacyOwnership::NotOwned;
    }

private:
    // These types are turned away before the watched set is looked at, so a taproot script in that
    // set still counts as NotOwned.
    static bool CanBeOwned(ScriptTemplateType type)
    {
        switch (type) {
        case ScriptTemplateType::NONSTANDARD:
        case ScriptTemplateType::NULL_DATA:
        case ScriptTemplateType::WITNESS_V1_TAPROOT:
        case ScriptTemplateType::WITNESS_UNKNOWN: return false;
        default: return true;
        }
    }

    LegacyOwnership ClassifySolutions(const CScript& script, ScriptTemplateType type,
                                      const Solutions& solutions, ScriptContext context) const
    {
        const bool in_witness = context == ScriptContext::WitnessV0Script;
        switch (type) {
        case ScriptTemplateType::PUBKEY:
            // A public key of 65 bytes is fine in a bare or P2SH script, but witness rules accept
            // just the 33-byte compressed form.
            if (in_witness && solutions[0].size() != CPubKey::COMPRESSED_SIZE)
                return LegacyOwnership::Invalid;
            return OfKey(CPubKey{solutions[0]}.ComputeKeyId());
        case ScriptTemplateType::PUBKEYHASH: return OfKeyHash(CKeyID{Blob160{solutions[0]}}, in_witness);
        case ScriptTemplateType::SCRIPTHASH:
            // P2SH is not unwrapped a second time, so one found inside another script could not be
            // spent through its redeem script.
            if (context != ScriptContext::TopLevel) return LegacyOwnership::Invalid;
            return OfScript(ScriptId{Blob160{solutions[0]}}, ScriptContext::P2shRedeem);
        case ScriptTemplateType::MULTISIG: return OfMultisig(solutions, context);
        case ScriptTemplateType::WITNESS_V0_SCRIPTHASH: {
            if (in_witness) return LegacyOwnership::Invalid;
            if (!IsKnownProgram(script, context)) return LegacyOwnership::NotOwned;
            Blob160 hash;
            // The program holds the SHA256 of the script, while scripts are stored under RIPEMD160
            // of SHA256. Hashing the 32 bytes once more gives the 20-byte id that the script is
            // stored under.
            Ripemd160Hasher{}.Write(solutions[0].data(), solutions[0].size()).Finalize(hash.data());
            return OfScript(ScriptId{hash}, ScriptContext::WitnessV0Script);
        }
        case ScriptTemplateType::WITNESS_V0_KEYHASH:
            if (in_witness) return LegacyOwnership::Invalid;
            if (!IsKnownProgram(script, context)) return LegacyOwnership::NotOwned;
            // A P2WPKH program is signed as if it were the P2PKH script of the same hash, so that
            // script is judged in its place, under the witness rule on compressed keys.
            return Classify(ScriptForDestination(PKHash{Blob160{solutions[0]}}),
                            ScriptContext::WitnessV0Script);
        default: return LegacyOwnership::NotOwned;
        }
    }

    // HasKey also finds encrypted keys, so a locked wallet still reports its coins as Spendable.
    LegacyOwnership OfKey(const CKeyID& id) const
    {
        return m_keys.HasKey(id) ? LegacyOwnership::Spendable : LegacyOwnership::NotOwned;
    }

    LegacyOwnership OfKeyHash(const CKeyID& id, bool in_witness) const
    {
        CPubKey pubkey;
        // The script gives just a hash, so the public key has to be looked up to learn its form.
        // If it is unknown, OfKey then answers NotOwned.
        if (in_witness && m_keys.LookupPubKey(id, pubkey) && !pubkey.IsCompressed())
            return LegacyOwnership::Invalid;
        return OfKey(id);
    }

    LegacyOwnership OfScript(const ScriptId& id, ScriptContext context) const
    {
        CScript script;
        if (!m_keys.LookupScript(id, script)) return LegacyOwnership::NotOwned;
        // Without recursion, having the script is enough for Spendable, whether or not its keys
        // are here.
        return m_recurse ? Classify(script, context) : LegacyOwnership::Spendable;
    }

    // Bare ones can only be watched: anybody can make one with our key in it.
    LegacyOwnership OfMultisig(const Solutions& solutions, ScriptContext context) const
    {
        if (context == ScriptContext::TopLevel) return LegacyOwnership::NotOwned;
        // The entries at both ends are not keys. With five solutions, the span covers the three in
        // the middle.
        const std::span keys{solutions.begin() + 1, solutions.end() - 1};
        if (context == ScriptContext::WitnessV0Script &&
            std::any_of(keys.begin(), keys.end(),
                        [](const auto& key) { return key.size() != CPubKey::COMPRESSED_SIZE; })) {
            return LegacyOwnership::Invalid;
        }
        // Having enough keys to sign is not enough to own. In a 2-of-3 with two keys held, the
        // third holder could still take part in a spend, so the result is NotOwned.
        const bool has_all = std::all_of(keys.begin(), keys.end(), [this](const auto& key) {
            return m_keys.HasKey(CPubKey{key}.ComputeKeyId());
        });
        return has_all ? LegacyOwnership::Spendable : LegacyOwnership::NotOwned;
    }

    // Old programs would not see the coins of one that nobody asked for.
    bool IsKnownProgram(const CScript& script, ScriptContext context) const
    {
        // A program inside P2SH was itself found in the script store by its hash. A bare one has
        // not been looked up yet, so it must be in the store in its own right.
        return context != ScriptContext::TopLevel || m_keys.HasScript(ScriptId{script});
    }

    const LegacyDataSPKM& m_keys;
    const bool m_recurse;
};

} // namespace

// The id is a constant, one byte of 1 followed by zeros, so it does not depend on the keys and is
// the same for each manager of this kind.
uint256 LegacyDataSPKM::ManagerId() const
{
    std::array<unsigned char, uint256::size()> bytes{1};
    return uint256{bytes};
}

// Invalid and NotOwned both become ISMINE_NO, so a caller cannot tell an unspendable script from a
// foreign one.
IsMineResult LegacyDataSPKM::IsMine(const CScript& script) const
{
    switch (OwnershipClassifier{*this, /*recurse=*/true}.Classify(script, ScriptContext::TopLevel)) {
    case LegacyOwnership::Watched: return ISMINE_WATCHED;
    case LegacyOwnership::Spendable: return ISMINE_SPENDABLE;
    case LegacyOwnership::NotOwned:
    case LegacyOwnership::Invalid: break;
    }
    return ISMINE_NO;
}

// Builds more candidates than are owned and lets IsMine sort them out, so the result cannot
// disagree with IsMine. The set also removes scripts reached in two ways.
ScriptSet LegacyDataSPKM::ScriptPubKeySet() const
{
    UniqueLock lock{store_mutex};
    ScriptSet scripts;
    const auto add = [&](const CScript& script) {
        if (IsMine(script) != ISMINE_NO) scripts.insert(script);
    };
    const auto add_with_p2sh = [&](const CScript& script) {
        add(script);
        add(ScriptForDestination(ScriptHash{script}));
    };
    // The witness forms are tried for uncompressed keys too. IsMine drops those, so no check is
    // needed here.
    const auto add_key = [&](const CPubKey& pubkey) {
        add(ScriptForRawPubKey(pubkey));
        add(ScriptForDestination(PKHash{pubkey}));
        add_with_p2sh(ScriptForDestination(WitnessV0KeyHash{pubkey}));
    };
    for (const auto& [id, key] : mapKeys) add_key(key.ComputePubKey());
    // The public key is kept in the clear beside the encrypted one, so this works while the wallet
    // is locked.
    for (const auto& [id, entry] : m_encrypted_keys) add_key(entry.first);
    for (const auto& [id, script] : script_map) {
        add_with_p2sh(script);
        add_with_p2sh(ScriptForDestination(WitnessV0ScriptHash{script}));
    }
    for (const CScript& script : m_watch_scripts) add(script);
    return scripts;
}

// Says yes to more than IsMine does: a stored redeem script will do without its keys. Otherwise a
// trial signing with placeholder signatures shows whether a key of ours takes part, which also
// fills data for the caller.
bool LegacyDataSPKM::CanProvideFor(const CScript& script, InputSigningData& data)
{
    const LegacyOwnership ownership =
        OwnershipClassifier{*this, /*recurse=*/false}.Classify(script, ScriptContext::TopLevel);
    if (ownership == LegacyOwnership::Watched || ownership == LegacyOwnership::Spendable) return true;
    // Somebody else's script may need a signature of ours.
    ProduceScriptSignature(*this, g_placeholder_creator, script, data);
    return std::any_of(data.ecdsa_sigs.begin(), data.ecdsa_sigs.end(),
                       [this](const auto& entry) { return HasKey(entry.first); });
}

std::unique_ptr<SigningProvider> LegacyDataSPKM::SolvingProviderFor(const CScript& /*script*/) const
{
    return std::make_unique<LegacySigningProvider>(*this);
}

// ---- Keys ----

bool LegacyDataSPKM::HasKey(const CKeyID& id) const
{
    UniqueLock lock{store_mutex};
    return m_encrypted_keys.contains(id) || FillableSigningProvider::HasKey(id);
}

bool LegacyDataSPKM::GetKey(const CKeyID& id, CKey& key) const
{
    UniqueLock lock{store_mutex};
    const auto entry = m_encrypted_keys.find(id);
    // An id in the encrypted map is not looked for among the plain keys, so a failed decryption is
    // the final answer.
    if (entry == m_encrypted_keys.end()) return FillableSigningProvider::GetKey(id, key);
    return m_storage.WithMasterKey([&](const SecureBytes& master_key) {
        return DecryptPrivateKey(master_key, entry->second.second, entry->second.first, key);
    });
}

bool LegacyDataSPKM::LookupPubKey(const CKeyID& id, CPubKey& pubkey) const
{
    UniqueLock lock{store_mutex};
    const auto entry = m_encrypted_keys.find(id);
    // Watched public keys come last. They let a script be solved, though there is no private key
    // for them here.
    if (entry == m_encrypted_keys.end())
        return FillableSigningProvider::LookupPubKey(id, pubkey) || FindWatchedPubKey(id, pubkey);
    pubkey = entry->second.first;
    return true;
}

bool LegacyDataSPKM::LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const
{
    UniqueLock lock{store_mutex};
    const auto entry = m_key_metadata.find(id);
    if (entry == m_key_metadata.end()) return false;
    if (entry->second.has_key_origin) {
        origin = entry->second.origin;
    } else {
        // With no recorded origin the key stands as its own master: the fingerprint is the first 4
        // of the 20 bytes of its id. The path in origin is left as the caller passed it.
        std::copy_n(id.begin(), origin.fingerprint.size(), origin.fingerprint.begin());
    }
    return true;
}

bool LegacyDataSPKM::IsWatchedScript(const CScript& script) const
{
    UniqueLock lock{store_mutex};
    return m_watch_scripts.contains(script);
}

bool LegacyDataSPKM::HasWatchOnly() const
{
    UniqueLock lock{store_mutex};
    return !m_watch_scripts.empty();
}

bool LegacyDataSPKM::FindWatchedPubKey(const CKeyID& id, CPubKey& pubkey) const
{
    UniqueLock lock{store_mutex};
    const auto entry = m_watch_pubkeys.find(id);
    if (entry == m_watch_pubkeys.end()) return false;
    pubkey = entry->second;
    return true;
}

std::vector<HDChain> LegacyDataSPKM::InactiveChains() const
{
    UniqueLock lock{store_mutex};
    std::vector<HDChain> chains;
    for (const auto& [seed_id, chain] : m_inactive_chains) chains.push_back(chain);
    return chains;
}

bool LegacyDataSPKM::HasCryptedKeys() const
{
    UniqueLock lock{store_mutex};
    return !m_encrypted_keys.empty();
}

// Tries the master key on the encrypted keys. The first time, it also writes back the records that
// open, so that later loads find them with a checksum.
KeyCheck LegacyDataSPKM::CheckDecryptionKey(const SecureBytes& master_key)
{
    UniqueLock lock{store_mutex};
    // The flag itself is handed to CheckCryptedKeys below. Keeping its value from entry makes the
    // begin, the writes and the commit agree with one another.
    const bool first_time = !m_decryption_verified;
    WalletBatch batch{m_storage.Database()};
    if (first_time) batch.TxnBegin();
    const auto opens = [&](const auto& entry) {
        CKey key;
        const auto& [pubkey, crypted_key] = entry.second;
        if (!DecryptPrivateKey(master_key, crypted_key, pubkey, key)) return false;
        // The old record had no checksum.
        if (first_time) batch.WriteCryptedKeyRecord(pubkey, crypted_key, m_key_metadata[entry.first]);
        return true;
    };
    KeyCheck check = CheckCryptedKeys(m_encrypted_keys, m_decryption_verified, opens, [](const auto& entry) {
        return "of " + BytesToHex(entry.second.first);
    });
    // If nothing opened, the master key was of no use and the batch is left uncommitted. Records
    // that did not open were not rewritten in either case.
    if (check.any_opened && first_time) batch.TxnCommit();
    return check;
}

// ---- Loading ----

bool LegacyDataSPKM::LoadKey(const CKey& key, const CPubKey& pubkey)
{
    UniqueLock lock{store_mutex};
    // A plain key is refused once an encrypted one is loaded. StoreEncryptedKey has the opposite
    // check, so the order of the records does not matter.
    return m_encrypted_keys.empty() && FillableSigningProvider::AddKeyWithPubKey(key, pubkey);
}

bool LegacyDataSPKM::LoadCryptedKey(const CPubKey& pubkey, const std::vector<unsigned char>& crypted_key,
                                    bool checksum_valid)
{
    UniqueLock lock{store_mutex};
    // One record without a valid checksum puts the whole set in doubt, so the next
    // CheckDecryptionKey tests and rewrites the keys.
    if (!checksum_valid) m_decryption_verified = false;
    return StoreEncryptedKey(pubkey, crypted_key);
}

bool LegacyDataSPKM::StoreEncryptedKey(const CPubKey& pubkey, const std::vector<unsigned char>& crypted_key)
{
    UniqueLock lock{store_mutex};
    if (!mapKeys.empty()) return false;
    m_encrypted_keys[pubkey.ComputeKeyId()] = {pubkey, crypted_key};
    LearnWitnessKeyScripts(pubkey);
    return true;
}

// A redeem script is pushed as one stack element, whose size is limited. A larger one is reported
// and left out, yet the result is true so that loading goes on.
bool LegacyDataSPKM::LoadCScript(const CScript& script)
{
    if (script.size() <= SCRIPT_ELEMENT_MAX_BYTES) return FillableSigningProvider::AddCScript(script);
    WalletLogPrintf(
        "%s: Warning: This wallet contains a redeemScript of size %i which exceeds maximum size %i "
        "thus can never be redeemed. Do not use address %s.\n",
        __func__, script.size(), SCRIPT_ELEMENT_MAX_BYTES, DestinationToAddress(ScriptHash{script}));
    return true;
}

void LegacyDataSPKM::AcceptKeyMetadata(const CKeyID& id, const KeyMetadata& metadata)
{
    UniqueLock lock{store_mutex};
    m_key_metadata[id] = metadata;
}

void LegacyDataSPKM::AcceptScriptMetadata(const ScriptId& id, const KeyMetadata& metadata)
{
    UniqueLock lock{store_mutex};
    m_watch_metadata[id] = metadata;
}

bool LegacyDataSPKM::AcceptWatchScript(const CScript& script) { return AddWatchScriptInMemory(script); }

bool LegacyDataSPKM::AddWatchScriptInMemory(const CScript& script)
{
    UniqueLock lock{store_mutex};
    m_watch_scripts.insert(script);
    // Just a script that holds the public key itself teaches us that key. Watching a P2PKH script
    // gives a hash and adds nothing to m_watch_pubkeys.
    if (CPubKey pubkey; ExtractPubKeyFromScript(script, pubkey)) {
        m_watch_pubkeys[pubkey.ComputeKeyId()] = pubkey;
        LearnWitnessKeyScripts(pubkey);
    }
    return true;
}

void LegacyDataSPKM::AcceptActiveHDChain(const HDChain& chain)
{
    UniqueLock lock{store_mutex};
    m_active_chain = chain;
}

void LegacyDataSPKM::AddInactiveChain(const HDChain& chain)
{
    UniqueLock lock{store_mutex};
    // A null seed id is how a wallet without an HD chain is told apart, so such a chain must not
    // be filed. A second chain with the same seed replaces the first.
    FATAL_CHECK(!chain.seed_id.IsNull());
    m_inactive_chains[chain.seed_id] = chain;
}

void LegacyDataSPKM::AcceptKeyPoolEntry(int64_t index, const KeyPoolEntry& entry)
{
    UniqueLock lock{store_mutex};
    (entry.pre_split  ? set_pre_split_keypool
     : entry.internal ? set_internal_keypool
                      : setExternalKeyPool)
        .insert(index);
    // Records may come in any order. After indices 3, 9 and 5 the maximum is 9, and the next new
    // key gets 10 instead of overwriting a record.
    m_max_keypool_index = std::max(m_max_keypool_index, index);
    const CKeyID id = entry.vchPubKey.ComputeKeyId();
    m_keypool_index_by_key[id] = index;
    // Metadata that is already loaded is kept. If it comes later, AcceptKeyMetadata overwrites
    // this entry, so both orders end the same.
    const auto [metadata, is_new] = m_key_metadata.try_emplace(id);
    if (is_new) metadata->second.create_time = entry.create_time;
}

// Erases stored records. The maps in memory are left as they are.
bool LegacyDataSPKM::DeleteRecords()
{
    return RunWithinTxn(m_storage.Database(), "delete legacy records",
                        [this](WalletBatch& batch) { return DeleteRecordsInBatch(batch); });
}

bool LegacyDataSPKM::DeleteRecordsInBatch(WalletBatch& batch)
{
    UniqueLock lock{store_mutex};
    return batch.EraseRecordTypes(LEGACY_RECORD_TYPES);
}

// ---- LegacySigningProvider ----

bool LegacySigningProvider::LookupScript(const ScriptId& id, CScript& script) const
{
    return m_manager.LookupScript(id, script);
}

bool LegacySigningProvider::HasScript(const ScriptId& id) const { return m_manager.HasScript(id); }

bool LegacySigningProvider::LookupPubKey(const CKeyID& id, CPubKey& pubkey) const
{
    return m_manager.LookupPubKey(id, pubkey);
}

bool LegacySigningProvider::LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const
{
    return m_manager.LookupKeyOrigin(id, origin);
}

std::vector<CKeyID> KeyIdsInScript(const CScript& script, const SigningProvider& provider)
{
    std::vector<CScript> scripts;
    FlatSigningProvider found;
    // Position 0 will do because a descriptor made from one fixed script has no range. The
    // provider supplies what the script merely hashes, such as the public key behind a P2PKH.
    DescriptorFromScript(script, provider)->ExpandAt(0, FlatSigningProvider{}, scripts, found);
    std::vector<CKeyID> ids;
    for (const auto& [id, key] : found.origin_map) ids.push_back(id);
    return ids;
}

} // namespace wallet
