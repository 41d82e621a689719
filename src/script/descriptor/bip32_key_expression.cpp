/*
 * Derives keys from an extended key and a path, and writes the expression back as text. DeriveKey
 * gets its public keys from one of three sources: the read cache if one is given, the provider's
 * private key if a hardened step is involved, or else the root xpub alone. Each source fills the
 * same struct, from which WriteToCache saves what later calls need to do without private keys. The
 * class's own fields are const, so anything remembered between calls lives in the caller's cache.
 */
#include "script/descriptor/bip32_key_expression.h"

#include "address/address_text.h"
#include "util/checks.h"
#include "util/hex.h"

#include <algorithm>

namespace {

bool IsHardenedStep(uint32_t step) { return (step & HARDENED_STEP) != 0; }

} // namespace

// One hardened step anywhere is enough. Path 84h/0 with an unhardened range counts as hardened,
// path 0/1 with the same range does not.
bool BIP32PubkeyProvider::IsHardened() const
{
    return m_derive == DeriveType::HARDENED || std::ranges::any_of(m_key_path, IsHardenedStep);
}

// Position 5 stays 5 in an unhardened range and gets the hardened flag added in a hardened one.
// Positions must not be negative, as the cast would set the high bits.
uint32_t BIP32PubkeyProvider::StepFor(int position) const
{
    return static_cast<uint32_t>(position) | (m_derive == DeriveType::HARDENED ? HARDENED_STEP : 0);
}

std::string BIP32PubkeyProvider::PathText(const std::vector<uint32_t>& path, bool apostrophe) const
{
    std::string text = FormatKeyPathSteps(path, apostrophe);
    if (IsRange()) text += "/*";
    if (m_derive == DeriveType::HARDENED) text += apostrophe ? '\'' : 'h';
    return text;
}

// The provider supplies only the bare key. The chain code, without which no child can be derived,
// and the other fields are copied from the root xpub.
std::optional<ExtKey> BIP32PubkeyProvider::RootPrivateKey(const SigningProvider& provider) const
{
    ExtKey root;
    if (!provider.GetKey(m_root_xpub.pubkey.ComputeKeyId(), root.key)) return std::nullopt;
    root.depth = m_root_xpub.depth;
    root.fingerprint = m_root_xpub.fingerprint;
    root.child_number = m_root_xpub.child_number;
    root.chain_code = m_root_xpub.chain_code;
    return root;
}

// Walks the fixed path without the range step. For 84h/0h/1, key is the one after 1 and
// last_hardened the one after 0h; without a hardened step last_hardened stays empty.
std::optional<BIP32PubkeyProvider::DerivedExtKey>
BIP32PubkeyProvider::GetDerivedExtKey(const SigningProvider& provider) const
{
    std::optional key = RootPrivateKey(provider);
    if (!key) return std::nullopt;
    DerivedExtKey derived;
    for (const uint32_t step : m_key_path) {
        ExtKey child;
        if (!key->DeriveChild(child, step)) return std::nullopt;
        *key = std::move(child);
        // Overwritten at each hardened step, so the last one remains.
        if (IsHardenedStep(step)) derived.last_hardened = *key;
    }
    derived.key = std::move(*key);
    return derived;
}

std::optional<BIP32PubkeyProvider::PublicKeys>
BIP32PubkeyProvider::KeysFromCache(int position, const DescriptorXpubCache& cache) const
{
    PublicKeys keys{m_root_xpub, {}, {}};
    // A hit leaves parent at the root xpub. This class stores such entries only for hardened
    // ranges, where WriteToCache does not use the parent.
    if (cache.FindDerivedXpub(m_key_index, static_cast<uint32_t>(position), keys.final)) return keys;
    // A hardened child cannot be derived from a parent xpub, so for hardened ranges a missing
    // entry is final.
    if (m_derive == DeriveType::HARDENED || !cache.FindParentXpub(m_key_index, keys.parent))
        return std::nullopt;
    keys.final = keys.parent;
    if (IsRange() && !keys.parent.DeriveChild(keys.final, StepFor(position))) return std::nullopt;
    return keys;
}

std::optional<BIP32PubkeyProvider::PublicKeys>
BIP32PubkeyProvider::KeysFromPrivateKeys(int position, const SigningProvider& provider) const
{
    const std::optional derived = GetDerivedExtKey(provider);
    if (!derived) return std::nullopt;
    PublicKeys keys;
    keys.parent = derived->key.ToExtPubKey();
    keys.final = keys.parent;
    if (IsRange()) {
        ExtKey child;
        // Derived from the private key, since the range step itself may be hardened.
        if (!derived->key.DeriveChild(child, StepFor(position))) return std::nullopt;
        keys.final = child.ToExtPubKey();
    }
    if (derived->last_hardened) keys.last_hardened = derived->last_hardened->ToExtPubKey();
    return keys;
}

// Works on public keys alone, so it is meant only for paths where IsHardened is false; BIP32 has
// no public derivation for hardened steps.
std::optional<BIP32PubkeyProvider::PublicKeys> BIP32PubkeyProvider::KeysFromRoot(int position) const
{
    PublicKeys keys{m_root_xpub, {}, {}};
    for (const uint32_t step : m_key_path) {
        ExtPubKey child;
        if (!keys.parent.DeriveChild(child, step)) return std::nullopt;
        keys.parent = child;
    }
    keys.final = keys.parent;
    if (IsRange() && !keys.parent.DeriveChild(keys.final, StepFor(position))) return std::nullopt;
    return keys;
}

void BIP32PubkeyProvider::WriteToCache(int position, const PublicKeys& keys, DescriptorXpubCache& cache) const
{
    // A hardened range needs one entry per position: 1000 positions give 1000 xpubs. Otherwise a
    // single parent per key expression serves them all.
    if (m_derive == DeriveType::HARDENED) {
        cache.StoreDerivedXpub(m_key_index, static_cast<uint32_t>(position), keys.final);
        return;
    }
    cache.StoreParentXpub(m_key_index, keys.parent);
    // Present only after a derivation from private keys. NormalizedKeyText reads it back when the
    // provider has no private key.
    if (keys.last_hardened) cache.StoreLastHardenedXpub(m_key_index, *keys.last_hardened);
}

std::optional<DerivedKey> BIP32PubkeyProvider::DeriveKey(int position, const SigningProvider& provider,
                                                         const DescriptorXpubCache* read_cache,
                                                         DescriptorXpubCache* write_cache) const
{
    // A given read cache is the only source: on a miss the result is empty, with no fallback to
    // the provider or the root.
    const std::optional keys = read_cache     ? KeysFromCache(position, *read_cache)
                               : IsHardened() ? KeysFromPrivateKeys(position, provider)
                                              : KeysFromRoot(position);
    if (!keys) return std::nullopt;
    if (write_cache) WriteToCache(position, *keys, *write_cache);
    // The origin starts at the root even if a cached parent was used. Path 0/1 at position 7 of an
    // unhardened range is recorded as 0/1/7.
    DerivedKey key{keys->final.pubkey, {FingerprintOf(m_root_xpub.pubkey), m_key_path}};
    if (IsRange()) key.origin.path.push_back(StepFor(position));
    return key;
}

std::optional<CKey> BIP32PubkeyProvider::DerivePrivateKey(int position, const SigningProvider& provider) const
{
    const std::optional derived = GetDerivedExtKey(provider);
    if (!derived) return std::nullopt;
    if (!IsRange()) return derived->key.key;
    ExtKey child;
    if (!derived->key.DeriveChild(child, StepFor(position))) return std::nullopt;
    return child.key;
}

std::string BIP32PubkeyProvider::KeyText(KeyTextKind kind) const
{
    // Compat text uses apostrophes whatever the expression was written with; other kinds keep the
    // original mark.
    return ExtPubKeyToString(m_root_xpub) +
           PathText(m_key_path, kind == KeyTextKind::Compat || m_use_apostrophe);
}

// Empty if the provider lacks the root's private key. The returned text contains that key.
std::optional<std::string> BIP32PubkeyProvider::PrivateKeyText(const SigningProvider& provider) const
{
    const std::optional root = RootPrivateKey(provider);
    return root ? std::optional{ExtKeyToString(*root) + PathText(m_key_path, m_use_apostrophe)}
                : std::nullopt;
}

std::optional<std::string> BIP32PubkeyProvider::NormalizedKeyText(const SigningProvider& provider,
                                                                  const DescriptorXpubCache* cache) const
{
    // Nothing can replace a hardened range: every position needs the private key.
    if (m_derive == DeriveType::HARDENED)
        return ExtPubKeyToString(m_root_xpub) + PathText(m_key_path, /*apostrophe=*/false);
    // Searches from the end, because everything up to the last hardened step moves into the origin
    // and the rest can be derived publicly.
    const auto last_hardened = std::find_if(m_key_path.rbegin(), m_key_path.rend(), IsHardenedStep);
    if (last_hardened == m_key_path.rend()) return KeyText(KeyTextKind::Public);

    ExtPubKey xpub;
    // The cache is tried first so that this also works without private keys.
    if (!cache || !cache->FindLastHardenedXpub(m_key_index, xpub) || !xpub.pubkey.IsValid()) {
        const std::optional derived = GetDerivedExtKey(provider);
        if (!derived) return std::nullopt;
        // Set for certain, because the search above found a hardened step in the same path.
        xpub = derived->last_hardened->ToExtPubKey();
    }
    FATAL_CHECK(xpub.pubkey.IsValid());
    // The base of the reverse iterator points just past the hardened step. Path 84h/0h/1 splits
    // into origin 84h/0h and rest 1, and the xpub belongs to the key after 0h.
    const std::vector<uint32_t> origin{m_key_path.begin(), last_hardened.base()};
    const std::vector<uint32_t> rest{last_hardened.base(), m_key_path.end()};
    return "[" + BytesToHex(FingerprintOf(m_root_xpub.pubkey)) +
           FormatKeyPathSteps(origin, /*apostrophe=*/false) + "]" + ExtPubKeyToString(xpub) +
           PathText(rest, /*apostrophe=*/false);
}

std::unique_ptr<PubkeyProvider> BIP32PubkeyProvider::Duplicate() const
{
    // The copy keeps the key index and thus refers to the same cache entries.
    return std::make_unique<BIP32PubkeyProvider>(m_key_index, m_root_xpub, m_key_path, m_derive,
                                                 m_use_apostrophe);
}
