// Where signing and solving find keys, scripts and taproot trees.
#pragma once

#include "address/destination.h"
#include "address/output_type.h"
#include "keys/key_path.h"
#include "keys/private_key.h"
#include "keys/public_key.h"
#include "primitives/script.h"
#include "script/signing/taproot_tree.h"
#include "util/locks.h"

#include <algorithm>
#include <map>
#include <memory>
#include <set>
#include <utility>
#include <vector>

// Read-only lookups. One that fails leaves its result untouched; this base class knows nothing.
//
// A false HasScript or HasKey proves nothing: most providers answer the lookups alone.
class SigningProvider
{
public:
    virtual ~SigningProvider() = default;

    virtual bool LookupScript(const ScriptId& id, CScript& script) const;
    virtual bool HasScript(const ScriptId& id) const;
    virtual bool LookupPubKey(const CKeyID& id, CPubKey& pubkey) const;
    virtual bool GetKey(const CKeyID& id, CKey& key) const;
    virtual bool HasKey(const CKeyID& id) const;
    virtual bool LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const;
    virtual bool LookupTaprootSpendData(const XOnlyKey& output_key, TaprootSpendInfo& spend) const;
    virtual bool LookupTaprootBuilder(const XOnlyKey& output_key, TaprootBuilder& builder) const;
};

// Knows nothing.
extern const SigningProvider NULL_SIGNING_PROVIDER;

// Hides private keys or key origins of another provider, which must outlive it.
class HidingSigningProvider : public SigningProvider
{
public:
    HidingSigningProvider(const SigningProvider* provider, bool hide_secret, bool hide_origin)
        : m_hide_secret{hide_secret}, m_hide_origin{hide_origin}, m_provider{provider}
    {
    }

    bool LookupScript(const ScriptId& id, CScript& script) const override;
    bool LookupPubKey(const CKeyID& id, CPubKey& pubkey) const override;
    bool GetKey(const CKeyID& id, CKey& key) const override;
    bool LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const override;
    bool LookupTaprootSpendData(const XOnlyKey& output_key, TaprootSpendInfo& spend) const override;
    bool LookupTaprootBuilder(const XOnlyKey& output_key, TaprootBuilder& builder) const override;

private:
    bool m_hide_secret;
    bool m_hide_origin;
    const SigningProvider* m_provider;
};

// Plain maps, filled by whoever makes it and then only read.
class FlatSigningProvider : public SigningProvider
{
public:
    std::map<ScriptId, CScript> script_map;
    std::map<CKeyID, CPubKey> pubkey_map;
    std::map<CKeyID, std::pair<CPubKey, KeyOrigin>> origin_map;
    std::map<CKeyID, CKey> key_map;
    // By output key.
    std::map<XOnlyKey, TaprootBuilder> taproot_builder_map;

    bool LookupScript(const ScriptId& id, CScript& script) const override;
    bool LookupPubKey(const CKeyID& id, CPubKey& pubkey) const override;
    bool GetKey(const CKeyID& id, CKey& key) const override;
    bool HasKey(const CKeyID& id) const override;
    bool LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const override;
    bool LookupTaprootSpendData(const XOnlyKey& output_key, TaprootSpendInfo& spend) const override;
    bool LookupTaprootBuilder(const XOnlyKey& output_key, TaprootBuilder& builder) const override;

    // Moves in what is missing here; the rest stays with the other.
    FlatSigningProvider& MergeFrom(FlatSigningProvider& other);
    FlatSigningProvider& MergeFrom(FlatSigningProvider&& other) { return MergeFrom(other); }
};

// A growing store of keys and scripts behind a lock that subclasses take as well.
class FillableSigningProvider : public SigningProvider
{
public:
    bool LookupScript(const ScriptId& id, CScript& script) const override;
    bool HasScript(const ScriptId& id) const override;
    bool LookupPubKey(const CKeyID& id, CPubKey& pubkey) const override;
    bool GetKey(const CKeyID& id, CKey& key) const override;
    bool HasKey(const CKeyID& id) const override;

    virtual bool AddKeyWithPubKey(const CKey& key, const CPubKey& pubkey);
    virtual bool AddPrivateKey(const CKey& key);
    virtual std::set<CKeyID> ListKeyIds() const;
    // Refuses scripts above 520 bytes.
    virtual bool AddCScript(const CScript& script);
    virtual std::set<ScriptId> ListScriptIds() const;

protected:
    // Adds the script that a P2SH-wrapped witness output of the key is solved with.
    void LearnWitnessKeyScripts(const CPubKey& pubkey) REQUIRES(store_mutex);

    std::map<CKeyID, CKey> mapKeys GUARDED_BY(store_mutex);
    std::map<ScriptId, CScript> script_map GUARDED_BY(store_mutex);
    mutable RecursiveMutex store_mutex;

private:
    // Of the keys above. To derive one takes longer than all else that a fee estimate does for a coin.
    std::map<CKeyID, CPubKey> m_pubkeys GUARDED_BY(store_mutex);
};

// Asks its providers in the order in which they were added.
class MultiSigningProvider : public SigningProvider
{
public:
    void AppendProvider(std::unique_ptr<SigningProvider> provider);

    bool LookupScript(const ScriptId& id, CScript& script) const override;
    bool LookupPubKey(const CKeyID& id, CPubKey& pubkey) const override;
    bool GetKey(const CKeyID& id, CKey& key) const override;
    bool LookupKeyOrigin(const CKeyID& id, KeyOrigin& origin) const override;
    bool LookupTaprootSpendData(const XOnlyKey& output_key, TaprootSpendInfo& spend) const override;
    bool LookupTaprootBuilder(const XOnlyKey& output_key, TaprootBuilder& builder) const override;

private:
    bool AnyProvider(const auto& answers) const
    {
        return std::any_of(m_providers.begin(), m_providers.end(),
                           [&answers](const auto& provider) { return answers(*provider); });
    }

    std::vector<std::unique_ptr<SigningProvider>> m_providers;
};

// The one key that a destination stands for, or the all-zero id.
CKeyID KeyIdForDestination(const SigningProvider& provider, const TxDestination& destination);

// Adds the script, and its witness form where the type has one. For the first three output types alone.
TxDestination AddScriptAndGetDestination(FlatSigningProvider& provider, const CScript& script,
                                         OutputType type);
