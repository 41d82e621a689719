/*
 * Answers lookups by hash or key for scripts, keys, key origins and taproot trees. The base class
 * says no to everything, so a provider overrides just what it can supply. Some providers hold data
 * in maps, with or without a lock; others pass the question on, either to one provider with some
 * answers withheld or to a list until one answers. The destination functions at the end build on
 * this: KeyIdForDestination reads through the lookups, while AddScriptAndGetDestination fills the
 * script map that they read.
 */
#include "script/signing/provider.h"

#include "logging/logger.h"
#include "util/checks.h"

namespace {

// Writes to value only on a hit, which is what keeps the promise that a failed lookup leaves its
// result untouched.
template <typename Key, typename Value>
bool Find(const std::map<Key, Value>& map, const Key& key, Value& value)
{
    const auto entry = map.find(key);
    if (entry == map.end()) return false;
    value = entry->second;
    return true;
}

template <typename Key, typename Value>
std::set<Key> KeysOf(const std::map<Key, Value>& map)
{
    std::set<Key> keys;
    // The map is walked in key order, so the end is always the right hint and no insertion has to
    // search the set.
    for (const auto& entry : map) keys.insert(keys.end(), entry.first);
    return keys;
}

// The key behind a key-path-only taproot output.
CKeyID KeyIdForTaproot(const SigningProvider& provider, const XOnlyKey& output_key)
{
    TaprootSpendInfo spend;
    // A merkle root means that scripts can spend the output too, so no single key stands for it
    // and the zero id is returned.
    if (!provider.LookupTaprootSpendData(output_key, spend) || spend.internal_key.IsNull() ||
        !spend.merkle_root.IsNull())
        return {};
    // The internal key carries no parity, so its possible ids are tried until the provider knows a
    // full public key for one.
    for (const CKeyID& id : spend.internal_key.GetKeyIDs()) {
        CPubKey pubkey;
        if (provider.LookupPubKey(id, pubkey)) return pubkey.ComputeKeyId();
    }
    return {};
}

} // namespace

// Initialized as a constant, before any dynamic initialization, so static objects in other source
// files can use it while they are being constructed.
constinit const SigningProvider NULL_SIGNING_PROVIDER;

// ---- SigningProvider ----

bool SigningProvider::LookupScript(const ScriptId&, CScript&) const { return false; }

bool SigningProvider::HasScript(const ScriptId&) const { return false; }

bool SigningProvider::LookupPubKey(const CKeyID&, CPubKey&) const { return false; }

bool SigningProvider::GetKey(const CKeyID&, CKey&) const { return false; }

bool SigningProvider::HasKey(const CKeyID&) const { return false; }

bool SigningProvider::LookupKeyOrigin(const CKeyID&, KeyOrigin&) const { return false; }

bool SigningProvider::LookupTaprootSpendData(const XOnlyKey&, TaprootSpendInfo&) const { return false; }

bool SigningProvider::LookupTaprootBuilder(const XOnlyKey&, TaprootBuilder&) const { return false; }

// ---- HidingSigningProvider ----

bool HidingSigningProvider::LookupScript(const ScriptId& id, CScript& script) const
{
    return m_provider->LookupScript(id, script);
}

bool HidingSigningProvider::LookupPubKey(const CKeyID& id, CPubKey& pubkey) const
{
    return m_provider->LookupPubKey(id, pubkey);
}

bool HidingSigningProvider::GetKey(const CKeyID& id, CKey& key) const
{
    // When secrets are hidden the other provider is not even asked. HasKey is not forwarded either
    // and stays false from the base class.
    return !m_hide_secret && m_provider->GetKey(id, key);
}

bool HidingSigningProvider::LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const
{
    return !m_hide_origin && m_provider->LookupKeyOrigin(id, origin);
}

bool HidingSigningProvider::LookupTaprootSpendData(const XOnlyKey& output_key, TaprootSpendInfo& spend) const
{
    // Neither hiding flag applies here: taproot data passes through as it is.
    return m_provider->LookupTaprootSpendData(output_key, spend);
}

bool HidingSigningProvider::LookupTaprootBuilder(const XOnlyKey& output_key, TaprootBuilder& builder) const
{
    return m_provider->LookupTaprootBuilder(output_key, builder);
}

// ---- FlatSigningProvider ----

bool FlatSigningProvider::LookupScript(const ScriptId& id, CScript& script) const
{
    return Find(script_map, id, script);
}

bool FlatSigningProvider::LookupPubKey(const CKeyID& id, CPubKey& pubkey) const
{
    // Reads pubkey_map alone. A private key in key_map does not make its public key known, so
    // whoever fills the maps must add both.
    return Find(pubkey_map, id, pubkey);
}

bool FlatSigningProvider::GetKey(const CKeyID& id, CKey& key) const { return Find(key_map, id, key); }

bool FlatSigningProvider::HasKey(const CKeyID& id) const { return key_map.contains(id); }

bool FlatSigningProvider::LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const
{
    const auto entry = origin_map.find(id);
    if (entry == origin_map.end()) return false;
    // The entry also pairs the origin with its public key, which this lookup does not hand out.
    origin = entry->second.second;
    return true;
}

bool FlatSigningProvider::LookupTaprootSpendData(const XOnlyKey& output_key, TaprootSpendInfo& spend) const
{
    const auto entry = taproot_builder_map.find(output_key);
    if (entry == taproot_builder_map.end()) return false;
    // The map holds builders only, so the spend data is taken from the builder at each call.
    spend = entry->second.SpendInfo();
    return true;
}

bool FlatSigningProvider::LookupTaprootBuilder(const XOnlyKey& output_key, TaprootBuilder& builder) const
{
    return Find(taproot_builder_map, output_key, builder);
}

FlatSigningProvider& FlatSigningProvider::MergeFrom(FlatSigningProvider& other)
{
    // std::map::merge moves entries over without copying and skips keys that exist here. If this
    // map has A and the other has A and B, this one ends with A and B and the other keeps its A.
    script_map.merge(other.script_map);
    pubkey_map.merge(other.pubkey_map);
    origin_map.merge(other.origin_map);
    key_map.merge(other.key_map);
    taproot_builder_map.merge(other.taproot_builder_map);
    return *this;
}

// ---- FillableSigningProvider ----

bool FillableSigningProvider::LookupScript(const ScriptId& id, CScript& script) const
{
    // The copy is made while the lock is held, so the caller's script is not affected by later
    // changes to the store.
    UniqueLock lock{store_mutex};
    return Find(script_map, id, script);
}

bool FillableSigningProvider::HasScript(const ScriptId& id) const
{
    UniqueLock lock{store_mutex};
    return script_map.contains(id);
}

bool FillableSigningProvider::LookupPubKey(const CKeyID& id, CPubKey& pubkey) const
{
    UniqueLock lock{store_mutex};
    // mapKeys decides which keys exist. Subclasses can change it but cannot reach the private
    // m_pubkeys, so a public key left there without its private key must not be given out.
    return mapKeys.contains(id) && Find(m_pubkeys, id, pubkey);
}

bool FillableSigningProvider::GetKey(const CKeyID& id, CKey& key) const
{
    UniqueLock lock{store_mutex};
    return Find(mapKeys, id, key);
}

bool FillableSigningProvider::HasKey(const CKeyID& id) const
{
    UniqueLock lock{store_mutex};
    return mapKeys.contains(id);
}

bool FillableSigningProvider::AddKeyWithPubKey(const CKey& key, const CPubKey& pubkey)
{
    // One lock covers all the changes, so no other thread sees a key without its public key or
    // script. The mutex is recursive, which lets a subclass call this while it holds the lock.
    UniqueLock lock{store_mutex};
    const CKeyID id = pubkey.ComputeKeyId();
    // The pair is stored as given, under the id of the public key. The caller must pass keys that
    // belong together; an earlier entry with that id is replaced.
    mapKeys[id] = key;
    m_pubkeys[id] = pubkey;
    LearnWitnessKeyScripts(pubkey);
    return true;
}

bool FillableSigningProvider::AddPrivateKey(const CKey& key)
{
    // Goes through the virtual AddKeyWithPubKey, so a subclass that overrides it also receives
    // keys added this way.
    return AddKeyWithPubKey(key, key.ComputePubKey());
}

std::set<CKeyID> FillableSigningProvider::ListKeyIds() const
{
    UniqueLock lock{store_mutex};
    return KeysOf(mapKeys);
}

bool FillableSigningProvider::AddCScript(const CScript& script)
{
    // A P2SH redeem script is pushed as one stack element, so a script above the element limit
    // could never be spent through its hash.
    if (script.size() > SCRIPT_ELEMENT_MAX_BYTES) {
        LOG_ERROR("FillableSigningProvider::AddCScript(): redeemScripts > %i bytes are invalid",
                  SCRIPT_ELEMENT_MAX_BYTES);
        return false;
    }
    UniqueLock lock{store_mutex};
    script_map[ScriptId{script}] = script;
    return true;
}

std::set<ScriptId> FillableSigningProvider::ListScriptIds() const
{
    UniqueLock lock{store_mutex};
    return KeysOf(script_map);
}

void FillableSigningProvider::LearnWitnessKeyScripts(const CPubKey& pubkey)
{
    // Witness v0 key outputs are meant for compressed keys, so an uncompressed one gets no script.
    if (pubkey.IsCompressed()) {
        const CScript script = ScriptForDestination(WitnessV0KeyHash{pubkey});
        // Stored under its own hash, which is the hash in the P2SH output that wraps it.
        // LookupScript can then open that output with no further help from the caller.
        script_map[ScriptId{script}] = script;
    }
}

// ---- MultiSigningProvider ----

void MultiSigningProvider::AppendProvider(std::unique_ptr<SigningProvider> provider)
{
    // The provider must not be null, since AnyProvider dereferences each one that it reaches.
    m_providers.push_back(std::move(provider));
}

bool MultiSigningProvider::LookupScript(const ScriptId& id, CScript& script) const
{
    // The search stops at the first provider that answers, so an earlier one hides later ones. One
    // that fails leaves script untouched for the next.
    return AnyProvider([&](const SigningProvider& provider) { return provider.LookupScript(id, script); });
}

bool MultiSigningProvider::LookupPubKey(const CKeyID& id, CPubKey& pubkey) const
{
    return AnyProvider([&](const SigningProvider& provider) { return provider.LookupPubKey(id, pubkey); });
}

bool MultiSigningProvider::GetKey(const CKeyID& id, CKey& key) const
{
    return AnyProvider([&](const SigningProvider& provider) { return provider.GetKey(id, key); });
}

bool MultiSigningProvider::LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const
{
    return AnyProvider([&](const SigningProvider& provider) { return provider.LookupKeyOrigin(id, origin); });
}

bool MultiSigningProvider::LookupTaprootSpendData(const XOnlyKey& output_key, TaprootSpendInfo& spend) const
{
    return AnyProvider(
        [&](const SigningProvider& provider) { return provider.LookupTaprootSpendData(output_key, spend); });
}

bool MultiSigningProvider::LookupTaprootBuilder(const XOnlyKey& output_key, TaprootBuilder& builder) const
{
    return AnyProvider(
        [&](const SigningProvider& provider) { return provider.LookupTaprootBuilder(output_key, builder); });
}

// ---- Destinations ----

CKeyID KeyIdForDestination(const SigningProvider& provider, const TxDestination& destination)
{
    // These first two kinds contain the key's hash, so the provider is not needed and may not know
    // the key at all.
    if (const PKHash* key_hash = std::get_if<PKHash>(&destination)) return KeyIdFromPKHash(*key_hash);
    if (const WitnessV0KeyHash* key_hash = std::get_if<WitnessV0KeyHash>(&destination))
        return KeyIdFromWitnessKeyHash(*key_hash);
    if (const ScriptHash* script_hash = std::get_if<ScriptHash>(&destination)) {
        CScript script;
        TxDestination inner;
        // A script hash stands for one key only if it wraps a witness key hash, and that shows
        // only when the provider knows the script. FillableSigningProvider learns such scripts as
        // compressed keys are added.
        if (provider.LookupScript(ScriptIdFromScriptHash(*script_hash), script) &&
            DestinationFromScript(script, inner)) {
            if (const WitnessV0KeyHash* key_hash = std::get_if<WitnessV0KeyHash>(&inner))
                return KeyIdFromWitnessKeyHash(*key_hash);
        }
        return {};
    }
    if (const WitnessV1Taproot* output_key = std::get_if<WitnessV1Taproot>(&destination))
        return KeyIdForTaproot(provider, *output_key);
    // Destinations that name no single key, such as a witness script hash, end here with the zero
    // id.
    return {};
}

TxDestination AddScriptAndGetDestination(FlatSigningProvider& provider, const CScript& script,
                                         OutputType type)
{
    // An entry that already exists under this id is kept, as emplace does not overwrite.
    provider.script_map.emplace(ScriptId{script}, script);
    switch (type) {
    case OutputType::LEGACY: return ScriptHash{script};
    case OutputType::P2SH_SEGWIT:
    case OutputType::BECH32: {
        const WitnessV0ScriptHash witness{script};
        const CScript witness_script = ScriptForDestination(witness);
        // The witness program is stored too, so that each step can be looked up. For P2SH_SEGWIT,
        // the address hash leads to the program, and the program commits to the script itself,
        // which was stored above.
        provider.script_map.emplace(ScriptId{witness_script}, witness_script);
        if (type == OutputType::BECH32) return witness;
        return ScriptHash{witness_script};
    }
    // The types are named rather than left to a default, so a compiler that warns about unhandled
    // enumerators will point here when one is added. Callers must not pass these.
    case OutputType::BECH32M:
    case OutputType::P2QR:
    case OutputType::UNKNOWN: break;
    }
    FATAL_CHECK(false);
    return {};
}
