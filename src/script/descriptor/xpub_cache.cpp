/*
 * Keeps a descriptor's extended public keys in three maps and merges a second cache into them.
 * Storing overwrites what an index held, while merging keeps the old key and throws on a different
 * one. The lookups by key index or position go through one shared helper.
 */
#include "script/descriptor/xpub_cache.h"

#include <stdexcept>
#include <string>
#include <tuple>

namespace {

bool Find(const ExtPubKeyByIndex& keys, uint32_t index, ExtPubKey& xpub)
{
    // Writes `xpub` only when there is an entry, so the result must be looked at before the key is
    // used.
    const auto entry = keys.find(index);
    if (entry == keys.end()) return false;
    xpub = entry->second;
    return true;
}

// The version says only for which network a key was written.
bool IsSameKey(const ExtPubKey& a, const ExtPubKey& b)
{
    // The tuple holds references into the caller's keys, so `key` must stay a reference or they
    // would dangle.
    const auto fields = [](const ExtPubKey& key) {
        return std::tie(key.depth, key.fingerprint, key.child_number, key.chain_code, key.pubkey);
    };
    return fields(a) == fields(b);
}

// Whether the key is new here; `kind` names it when there is another one.
bool AddIfMissing(ExtPubKeyByIndex& keys, uint32_t index, const ExtPubKey& xpub, const std::string& kind)
{
    // try_emplace leaves an existing entry as it is, so a key that differs only in its version
    // keeps the version cached first.
    const auto [entry, is_new] = keys.try_emplace(index, xpub);
    if (!is_new && !IsSameKey(entry->second, xpub))
        throw std::runtime_error{"MergeAndDiff: New cached " + kind + " xpub does not match already cached " +
                                 kind + " xpub"};
    return is_new;
}

} // namespace

void DescriptorXpubCache::StoreParentXpub(uint32_t key_index, const ExtPubKey& xpub)
{
    m_parent_keys[key_index] = xpub;
}

void DescriptorXpubCache::StoreLastHardenedXpub(uint32_t key_index, const ExtPubKey& xpub)
{
    m_last_hardened_keys[key_index] = xpub;
}

void DescriptorXpubCache::StoreDerivedXpub(uint32_t key_index, uint32_t position, const ExtPubKey& xpub)
{
    m_derived_keys[key_index][position] = xpub;
}

bool DescriptorXpubCache::FindParentXpub(uint32_t key_index, ExtPubKey& xpub) const
{
    return Find(m_parent_keys, key_index, xpub);
}

bool DescriptorXpubCache::FindLastHardenedXpub(uint32_t key_index, ExtPubKey& xpub) const
{
    return Find(m_last_hardened_keys, key_index, xpub);
}

bool DescriptorXpubCache::FindDerivedXpub(uint32_t key_index, uint32_t position, ExtPubKey& xpub) const
{
    // operator[] would add an empty map for an unknown key, which a lookup must not do.
    const auto positions = m_derived_keys.find(key_index);
    return positions != m_derived_keys.end() && Find(positions->second, position, xpub);
}

DescriptorXpubCache DescriptorXpubCache::MergeAndDiff(const DescriptorXpubCache& other)
{
    DescriptorXpubCache added;
    for (const auto& [key_index, xpub] : other.m_parent_keys)
        if (AddIfMissing(m_parent_keys, key_index, xpub, "parent")) added.StoreParentXpub(key_index, xpub);
    // With positions 0 and 1 of a key here and 1 and 2 there, an equal key at 1 is passed over and
    // only position 2 goes into `added`. A mismatch throws when the parent keys are merged
    // already, and `added` is lost with it.
    for (const auto& [key_index, positions] : other.m_derived_keys)
        for (const auto& [position, xpub] : positions)
            if (AddIfMissing(m_derived_keys[key_index], position, xpub, "derived"))
                added.StoreDerivedXpub(key_index, position, xpub);
    for (const auto& [key_index, xpub] : other.m_last_hardened_keys)
        if (AddIfMissing(m_last_hardened_keys, key_index, xpub, "last hardened"))
            added.StoreLastHardenedXpub(key_index, xpub);
    return added;
}
