/*
 * Finds the keys behind a script, a PSBT input or a destination, and uses them to sign
 * transactions, messages and PSBTs. Lookups turn a script or public key into a descriptor index,
 * and ProviderAt turns that index into a provider, which signing paths have filled with private
 * keys. Public expansions are cached by index under m_mutex and shared by these paths, while
 * private keys go only into the copies handed out. The mutex has to allow re-entry by its owner,
 * since ProviderFor, ProviderForKeysOf and SignTx hold it while calling ProviderAt, which locks it
 * again.
 */
#include "psbt/psbt.h"
#include "script/descriptor/descriptor.h"
#include "script/signing/sign_transaction.h"
#include "wallet/keys/descriptor_key_manager.h"
#include "wallet/keys/psbt_filling.h"

#include <set>

namespace wallet {

FlatSigningProvider DescriptorScriptPubKeyMan::PrivateKeys() const
{
    FlatSigningProvider provider;
    provider.key_map = GetKeys();
    return provider;
}

// Returns null when the descriptor cache cannot expand this index; such a failure is not
// remembered, so a later call tries again. A null private_keys gives a provider for solving only.
std::unique_ptr<FlatSigningProvider>
DescriptorScriptPubKeyMan::ProviderAt(int32_t index, const SigningProvider* private_keys) const
{
    UniqueLock lock{m_mutex};
    auto known = m_solving_providers.find(index);
    if (known == m_solving_providers.end()) {
        std::vector<CScript> scripts;
        FlatSigningProvider found;
        if (!m_wallet_descriptor.descriptor->ExpandAtFromCache(index, m_wallet_descriptor.cache, scripts,
                                                               found)) {
            return nullptr;
        }
        known = m_solving_providers.emplace(index, std::move(found)).first;
    }
    // The copy is made before private keys are gathered, so the cached entry stays public.
    // Gathering into known->second instead would leave secrets in m_solving_providers after the
    // caller is done.
    auto provider = std::make_unique<FlatSigningProvider>(known->second);
    if (private_keys) m_wallet_descriptor.descriptor->GatherPrivateKeys(index, *private_keys, *provider);
    return provider;
}

std::unique_ptr<FlatSigningProvider>
DescriptorScriptPubKeyMan::ProviderFor(const CScript& script, const SigningProvider* private_keys) const
{
    UniqueLock lock{m_mutex};
    const auto entry = m_map_script_pub_keys.find(script);
    return entry == m_map_script_pub_keys.end() ? nullptr : ProviderAt(entry->second, private_keys);
}

// Others may have put this wallet's keys into a script that it does not watch.
std::unique_ptr<FlatSigningProvider>
DescriptorScriptPubKeyMan::ProviderForKeysOf(const PsbtInput& input,
                                             const SigningProvider* private_keys) const
{
    std::set<CPubKey> pubkeys;
    for (const auto& [pubkey, origin] : input.bip32_derivs) pubkeys.insert(pubkey);
    // An x-only key carries no parity, but m_map_pubkeys is searched by full public key, so both
    // forms have to be tried. For an x coordinate X the set receives 02||X and then, with the
    // first byte replaced, 03||X.
    const auto insert_both = [&pubkeys](const XOnlyKey& key) {
        std::vector<unsigned char> bytes = PubKeyBytes(key.GetEvenCorrespondingCPubKey());
        pubkeys.emplace(bytes);
        bytes.front() = 0x03;
        pubkeys.emplace(bytes);
    };
    if (!input.taproot_internal_key.IsNull()) insert_both(input.taproot_internal_key);
    for (const auto& [key, leaves_and_origin] : input.taproot_bip32_derivs) insert_both(key);

    UniqueLock lock{m_mutex};
    auto provider = std::make_unique<FlatSigningProvider>();
    for (const CPubKey& pubkey : pubkeys) {
        const auto entry = m_map_pubkeys.find(pubkey);
        if (entry == m_map_pubkeys.end()) continue;
        if (const auto found = ProviderAt(entry->second, private_keys)) provider->MergeFrom(*found);
    }
    return provider;
}

std::unique_ptr<SigningProvider> DescriptorScriptPubKeyMan::SolvingProviderFor(const CScript& script) const
{
    return ProviderFor(script);
}

// The lock covers key collection only and is released before the inputs are signed. Inputs this
// manager does not recognise add no keys, yet the whole transaction is still passed on, so the
// result and errors cover them too.
bool DescriptorScriptPubKeyMan::SignTx(CMutableTransaction& tx, const SpentCoins& coins, int hash_type,
                                       InputErrors& errors) const
{
    FlatSigningProvider keys;
    {
        UniqueLock lock{m_mutex};
        // A set makes each index expand once however many inputs share it: inputs at indexes 4, 4
        // and 7 lead to two ProviderAt calls.
        std::set<int32_t> indexes;
        for (const CTxIn& input : tx.vin) {
            const auto coin = coins.find(input.prevout);
            if (coin == coins.end()) continue;
            const auto entry = m_map_script_pub_keys.find(coin->second.out.scriptPubKey);
            if (entry != m_map_script_pub_keys.end()) indexes.insert(entry->second);
        }
        const FlatSigningProvider private_keys = PrivateKeys();
        for (const int32_t index : indexes) {
            if (const auto provider = ProviderAt(index, &private_keys)) keys.MergeFrom(*provider);
        }
    }
    return SignTransactionInputs(tx, keys, coins, hash_type, errors);
}

MessageSigningResult DescriptorScriptPubKeyMan::SignMessageText(const std::string& message,
                                                                const PKHash& key_hash,
                                                                std::string& signature) const
{
    const FlatSigningProvider private_keys = PrivateKeys();
    // The lookup goes through the script for the key hash, so a key is found only if that very
    // script is in m_map_script_pub_keys. A key known solely through another script form ends in
    // PrivateKeyNotAvailable.
    const auto provider = ProviderFor(ScriptForDestination(key_hash), &private_keys);
    CKey key;
    if (!provider || !provider->GetKey(KeyIdFromPKHash(key_hash), key))
        return MessageSigningResult::PrivateKeyNotAvailable;
    return SignMessageWithKey(key, message, signature) ? MessageSigningResult::Ok
                                                       : MessageSigningResult::SigningFailed;
}

std::optional<PsbtErrorCode> DescriptorScriptPubKeyMan::FillPsbt(Psbt& psbt, const PrecomputedTxData& txdata,
                                                                 int hash_type, bool sign, bool bip32_derivs,
                                                                 int* signed_count, bool finalize) const
{
    // Without sign the key map stays empty, so the lookups below still supply public data but
    // there is nothing to sign with.
    const FlatSigningProvider private_keys = sign ? PrivateKeys() : FlatSigningProvider{};
    // A null input asks for public data alone and gets null for an unknown script. With an input,
    // an unknown script falls back to the keys named in that input. The lambda refers to
    // private_keys on this stack frame, so it must not outlive the call.
    const auto find = [&](const CScript& script, const PsbtInput* input) -> std::unique_ptr<SigningProvider> {
        auto provider = ProviderFor(script, input ? &private_keys : nullptr);
        return provider || !input ? std::move(provider) : ProviderForKeysOf(*input, &private_keys);
    };
    return FillPsbtFrom(find, psbt, txdata, {hash_type, sign, bip32_derivs, finalize}, signed_count);
}

std::unique_ptr<KeyMetadata> DescriptorScriptPubKeyMan::MetadataFor(const TxDestination& destination) const
{
    const auto provider = ProviderFor(ScriptForDestination(destination));
    if (!provider) return nullptr;
    auto metadata = std::make_unique<KeyMetadata>();
    if (!provider->LookupKeyOrigin(KeyIdForDestination(*provider, destination), metadata->origin))
        return nullptr;
    metadata->has_key_origin = true;
    // The time is that of the whole manager, not of this one key.
    metadata->create_time = FirstKeyTime();
    return metadata;
}

std::optional<PsbtErrorCode>
ExternalSignerScriptPubKeyMan::FillPsbt(Psbt& psbt, const PrecomputedTxData& txdata, int hash_type, bool sign,
                                        bool bip32_derivs, int* signed_count, bool finalize) const
{
    // Signing is refused before psbt is touched, so the base class is only ever reached with sign
    // false, to fill in data.
    if (sign) return PsbtErrorCode::EXTERNAL_SIGNER_NOT_FOUND;
    return DescriptorScriptPubKeyMan::FillPsbt(psbt, txdata, hash_type, sign, bip32_derivs, signed_count,
                                               finalize);
}

} // namespace wallet
