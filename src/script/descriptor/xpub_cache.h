// Extended public keys that a descriptor's derivation passed, so that it works without private keys later.
#pragma once

#include "keys/public_key.h"

#include <cstdint>
#include <unordered_map>

using ExtPubKeyByIndex = std::unordered_map<uint32_t, ExtPubKey>;

// The first index of every entry is that of the key expression within its descriptor.
class DescriptorXpubCache
{
public:
    void StoreParentXpub(uint32_t key_index, const ExtPubKey& xpub);
    void StoreLastHardenedXpub(uint32_t key_index, const ExtPubKey& xpub);
    void StoreDerivedXpub(uint32_t key_index, uint32_t position, const ExtPubKey& xpub);

    // The key at the end of the expression's path, from which its positions derive.
    bool FindParentXpub(uint32_t key_index, ExtPubKey& xpub) const;
    // The key after the last hardened step of the path.
    bool FindLastHardenedXpub(uint32_t key_index, ExtPubKey& xpub) const;
    // The key of one position.
    bool FindDerivedXpub(uint32_t key_index, uint32_t position, ExtPubKey& xpub) const;

    ExtPubKeyByIndex ParentXpubs() const { return m_parent_keys; }
    ExtPubKeyByIndex LastHardenedXpubs() const { return m_last_hardened_keys; }
    std::unordered_map<uint32_t, ExtPubKeyByIndex> DerivedXpubs() const { return m_derived_keys; }

    // Adds what the other cache has and this one lacks, and returns just that. Throws std::runtime_error when
    // they hold different keys for the same thing; what was added until then stays.
    DescriptorXpubCache MergeAndDiff(const DescriptorXpubCache& other);

private:
    std::unordered_map<uint32_t, ExtPubKeyByIndex> m_derived_keys;
    ExtPubKeyByIndex m_parent_keys;
    ExtPubKeyByIndex m_last_hardened_keys;
};
