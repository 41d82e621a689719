/*
 * Implements key expressions for fixed public keys and for keys with an origin in front, together
 * with helpers that build them from bare keys. An OriginPubkeyProvider wraps another provider and
 * passes derivation on to it, adding its fingerprint and path to the result or the text. The two
 * KeyExpressionFrom functions refuse unusable keys with null, make a constant provider and wrap it
 * if the signing provider knows an origin. A missing private key or a failed derivation is passed
 * up as nullopt.
 */
#include "script/descriptor/key_expressions.h"

#include "address/address_text.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"

#include <algorithm>
#include <span>

namespace {

// The ids under which a private key for the public key may be known.
std::vector<CKeyID> KeyIdsOf(const CPubKey& key, bool is_xonly)
{
    // An x-only key leaves the parity open, so the private key may be stored under the id of
    // either full key.
    return is_xonly ? XOnlyKey{key}.GetKeyIDs() : std::vector{key.ComputeKeyId()};
}

// The first id with a known origin wins; without one the key comes back unwrapped. The false makes
// hardened steps print as "h".
std::unique_ptr<PubkeyProvider> WithKnownOrigin(std::unique_ptr<PubkeyProvider> key,
                                                const std::vector<CKeyID>& ids,
                                                const SigningProvider& provider)
{
    for (const CKeyID& id : ids) {
        KeyOrigin origin;
        if (provider.LookupKeyOrigin(id, origin))
            return std::make_unique<OriginPubkeyProvider>(0, std::move(origin), std::move(key), false);
    }
    return key;
}

} // namespace

// ---- ConstPubkeyProvider ----

std::optional<DerivedKey> ConstPubkeyProvider::DeriveKey(int, const SigningProvider&,
                                                         const DescriptorXpubCache*,
                                                         DescriptorXpubCache*) const
{
    // A fixed key ignores the position and is its own origin: its own fingerprint with an empty
    // path. A wrapper around it then replaces the fingerprint and fills in the path.
    return DerivedKey{m_key, {FingerprintOf(m_key), {}}};
}

std::optional<CKey> ConstPubkeyProvider::DerivePrivateKey(int, const SigningProvider& provider) const
{
    CKey key;
    for (const CKeyID& id : KeyIdsOf(m_key, m_is_xonly))
        if (provider.GetKey(id, key)) return key;
    return std::nullopt;
}

std::string ConstPubkeyProvider::KeyText(KeyTextKind) const
{
    // An x-only key is stored as a full 33-byte key, so its first byte is skipped and 64 hex
    // digits remain.
    return BytesToHex({m_key.begin() + (m_is_xonly ? 1 : 0), m_key.end()});
}

std::optional<std::string> ConstPubkeyProvider::PrivateKeyText(const SigningProvider& provider) const
{
    // The 0 has no effect, since the key does not depend on the position.
    const std::optional key = DerivePrivateKey(0, provider);
    return key ? std::optional{PrivKeyToWif(*key)} : std::nullopt;
}

std::optional<std::string> ConstPubkeyProvider::NormalizedKeyText(const SigningProvider&,
                                                                  const DescriptorXpubCache*) const
{
    return KeyText(KeyTextKind::Public);
}

std::unique_ptr<PubkeyProvider> ConstPubkeyProvider::Duplicate() const
{
    // The key index is kept, so the copies made for several branches still count as the same key
    // expression.
    return std::make_unique<ConstPubkeyProvider>(m_key_index, m_key, m_is_xonly);
}

// ---- OriginPubkeyProvider ----

std::optional<DerivedKey> OriginPubkeyProvider::DeriveKey(int position, const SigningProvider& provider,
                                                          const DescriptorXpubCache* read_cache,
                                                          DescriptorXpubCache* write_cache) const
{
    std::optional key = m_inner->DeriveKey(position, provider, read_cache, write_cache);
    if (!key) return std::nullopt;
    key->origin.fingerprint = m_key_origin.fingerprint;
    // The outer path goes in front because it leads to the inner key. An origin path of 44h, 0h
    // and an inner path of 0, 5 become 44h, 0h, 0, 5, and the fingerprint must be the outer one to
    // match where that path starts.
    key->origin.path.insert(key->origin.path.begin(), m_key_origin.path.begin(), m_key_origin.path.end());
    return key;
}

std::optional<CKey> OriginPubkeyProvider::DerivePrivateKey(int position,
                                                           const SigningProvider& provider) const
{
    return m_inner->DerivePrivateKey(position, provider);
}

std::string OriginPubkeyProvider::OriginText(bool apostrophe) const
{
    return BytesToHex(m_key_origin.fingerprint) + FormatKeyPathSteps(m_key_origin.path, apostrophe);
}

std::string OriginPubkeyProvider::KeyText(KeyTextKind kind) const
{
    // The compatible text always has apostrophes, whatever style the expression was written in, so
    // that its form does not depend on the input.
    const bool apostrophe = kind == KeyTextKind::Compat || m_use_apostrophe;
    return "[" + OriginText(apostrophe) + "]" + m_inner->KeyText(kind);
}

std::optional<std::string> OriginPubkeyProvider::PrivateKeyText(const SigningProvider& provider) const
{
    const std::optional text = m_inner->PrivateKeyText(provider);
    return text ? std::optional{"[" + OriginText(m_use_apostrophe) + "]" + *text} : std::nullopt;
}

std::optional<std::string> OriginPubkeyProvider::NormalizedKeyText(const SigningProvider& provider,
                                                                   const DescriptorXpubCache* cache) const
{
    std::optional text = m_inner->NormalizedKeyText(provider, cache);
    if (!text) return std::nullopt;
    // An origin of the inner key goes on where this one ends: only its "[" and fingerprint are dropped.
    constexpr size_t INNER_START = 9;
    // With the origin "11223344/44h" and the inner text "[aabbccdd/0h]K", the first 9 characters
    // "[aabbccdd" go and the result is "[11223344/44h/0h]K". The closing bracket comes from the
    // inner text.
    if (text->starts_with('[')) return "[" + OriginText(/*apostrophe=*/false) + text->substr(INNER_START);
    return "[" + OriginText(/*apostrophe=*/false) + "]" + *text;
}

std::unique_ptr<PubkeyProvider> OriginPubkeyProvider::Duplicate() const
{
    return std::make_unique<OriginPubkeyProvider>(m_key_index, m_key_origin, m_inner->Duplicate(),
                                                  m_use_apostrophe);
}

// ---- Free functions ----

std::optional<uint32_t> ParseKeyPathStep(std::string_view text, bool& apostrophe, std::string& error)
{
    uint32_t hardened = 0;
    if (text.ends_with('\'') || text.ends_with('h')) {
        // Written only when there is a marker, so a plain step leaves the style set by an earlier
        // one. It has to be read before the marker is cut off.
        apostrophe = text.back() == '\'';
        hardened = HARDENED_STEP;
        text.remove_suffix(1);
    }
    uint32_t step;
    if (!ParseDecimalU32(text, &step)) {
        error = tinyformat::formatString("Key path value '%s' is not a valid uint32", text);
        return std::nullopt;
    }
    // The top bit is reserved for hardening and may come only from the marker. So "44h" gives
    // 0x8000002C, while the same value written out as 2147483692 is refused.
    if (step >= HARDENED_STEP) {
        error = tinyformat::formatString("Key path value %u is out of range", step);
        return std::nullopt;
    }
    return step | hardened;
}

std::unique_ptr<PubkeyProvider> KeyExpressionFromPubKey(const CPubKey& key, ScriptNestingContext context,
                                                        const SigningProvider& provider)
{
    // Witness scripts require compressed keys, so the 65-byte form is left to bare scripts and
    // sh().
    const bool may_be_long =
        context == ScriptNestingContext::TOP_LEVEL || context == ScriptNestingContext::INSIDE_SH;
    // Long keys may also start with 0x06 or 0x07, which repeat the parity; only the plain form is
    // accepted, since its hex text is what the parser has to read back.
    const bool is_plain_long_key = key[0] == 0x04;
    if (!key.IsCompressed() && !(is_plain_long_key && may_be_long)) return nullptr;
    if (!key.ParsesOnCurve()) return nullptr;
    return WithKnownOrigin(std::make_unique<ConstPubkeyProvider>(0, key, false), {key.ComputeKeyId()},
                           provider);
}

std::unique_ptr<PubkeyProvider> KeyExpressionFromXOnlyKey(const XOnlyKey& key,
                                                          const SigningProvider& provider)
{
    if (!key.IsFullyValid()) return nullptr;
    // By convention an x-only key stands for the point with even Y, so that one is stored. The
    // origin is still looked up under both ids, as the wallet key may be the odd one.
    return WithKnownOrigin(std::make_unique<ConstPubkeyProvider>(0, key.GetEvenCorrespondingCPubKey(), true),
                           key.GetKeyIDs(), provider);
}

// The first 4 bytes of the key id, which is how BIP32 identifies a key in an origin.
std::array<unsigned char, 4> FingerprintOf(const CPubKey& key)
{
    const CKeyID id = key.ComputeKeyId();
    std::array<unsigned char, 4> fingerprint;
    std::copy_n(id.begin(), fingerprint.size(), fingerprint.begin());
    return fingerprint;
}
