// The keys of a descriptor, as written there: literal keys, and the origin that any key can have.
#pragma once

#include "keys/key_path.h"
#include "keys/private_key.h"
#include "keys/public_key.h"
#include "script/descriptor/xpub_cache.h"
#include "script/signing/provider.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

// Where in a descriptor an expression stands, which decides what it may be.
enum class ScriptNestingContext {
    TOP_LEVEL = 0,
    INSIDE_SH = 1,
    INSIDE_WPKH = 2,
    INSIDE_WSH = 3,
    INSIDE_TR = 4,
};

enum class KeyTextKind {
    Public = 0,
    // With an apostrophe for every hardened step, whatever the descriptor's text had.
    Compat = 1,
};

struct DerivedKey {
    CPubKey pubkey;
    KeyOrigin origin;
};

// One key expression. Results are absent where the provider or the cache lacks what they need.
class PubkeyProvider
{
public:
    explicit PubkeyProvider(uint32_t key_index) : m_key_index{key_index} {}
    virtual ~PubkeyProvider() = default;

    // Reads from one cache instead of asking the provider, or writes to another what the way there showed.
    virtual std::optional<DerivedKey> DeriveKey(int position, const SigningProvider& provider,
                                                const DescriptorXpubCache* read_cache = nullptr,
                                                DescriptorXpubCache* write_cache = nullptr) const = 0;
    virtual std::optional<CKey> DerivePrivateKey(int position, const SigningProvider& provider) const = 0;

    virtual bool IsRange() const = 0;
    // The length of the public keys.
    virtual size_t KeySize() const = 0;

    virtual std::string KeyText(KeyTextKind kind) const = 0;
    virtual std::optional<std::string> PrivateKeyText(const SigningProvider& provider) const = 0;
    // With everything up to the last hardened step moved into the origin.
    virtual std::optional<std::string> NormalizedKeyText(const SigningProvider& provider,
                                                         const DescriptorXpubCache* cache) const = 0;

    virtual std::optional<CPubKey> RootKey() const = 0;
    virtual std::optional<ExtPubKey> RootExtKey() const = 0;

    virtual std::unique_ptr<PubkeyProvider> Duplicate() const = 0;

protected:
    // The place among the key expressions of the descriptor; caches know the key by it.
    const uint32_t m_key_index;
};

class ConstPubkeyProvider : public PubkeyProvider
{
public:
    ConstPubkeyProvider(uint32_t key_index, const CPubKey& key, bool is_xonly)
        : PubkeyProvider{key_index}, m_key{key}, m_is_xonly{is_xonly}
    {
    }

    std::optional<DerivedKey> DeriveKey(int position, const SigningProvider& provider,
                                        const DescriptorXpubCache* read_cache,
                                        DescriptorXpubCache* write_cache) const override;
    std::optional<CKey> DerivePrivateKey(int position, const SigningProvider& provider) const override;
    bool IsRange() const override { return false; }
    size_t KeySize() const override { return m_key.size(); }
    std::string KeyText(KeyTextKind kind) const override;
    std::optional<std::string> PrivateKeyText(const SigningProvider& provider) const override;
    std::optional<std::string> NormalizedKeyText(const SigningProvider& provider,
                                                 const DescriptorXpubCache* cache) const override;
    std::optional<CPubKey> RootKey() const override { return m_key; }
    std::optional<ExtPubKey> RootExtKey() const override { return std::nullopt; }
    std::unique_ptr<PubkeyProvider> Duplicate() const override;

private:
    const CPubKey m_key;
    const bool m_is_xonly;
};

// Another key expression with the place in a wallet that it comes from.
class OriginPubkeyProvider : public PubkeyProvider
{
public:
    OriginPubkeyProvider(uint32_t key_index, KeyOrigin origin, std::unique_ptr<PubkeyProvider> inner,
                         bool use_apostrophe)
        : PubkeyProvider{key_index}, m_key_origin{std::move(origin)}, m_inner{std::move(inner)},
          m_use_apostrophe{use_apostrophe}
    {
    }

    std::optional<DerivedKey> DeriveKey(int position, const SigningProvider& provider,
                                        const DescriptorXpubCache* read_cache,
                                        DescriptorXpubCache* write_cache) const override;
    std::optional<CKey> DerivePrivateKey(int position, const SigningProvider& provider) const override;
    bool IsRange() const override { return m_inner->IsRange(); }
    size_t KeySize() const override { return m_inner->KeySize(); }
    std::string KeyText(KeyTextKind kind) const override;
    std::optional<std::string> PrivateKeyText(const SigningProvider& provider) const override;
    std::optional<std::string> NormalizedKeyText(const SigningProvider& provider,
                                                 const DescriptorXpubCache* cache) const override;
    std::optional<CPubKey> RootKey() const override { return m_inner->RootKey(); }
    std::optional<ExtPubKey> RootExtKey() const override { return m_inner->RootExtKey(); }
    std::unique_ptr<PubkeyProvider> Duplicate() const override;

private:
    // Without its brackets.
    std::string OriginText(bool apostrophe) const;

    const KeyOrigin m_key_origin;
    const std::unique_ptr<PubkeyProvider> m_inner;
    const bool m_use_apostrophe;
};

// One step of a key path. Sets the flag only for a hardened step, and the error only on failure.
std::optional<uint32_t> ParseKeyPathStep(std::string_view text, bool& apostrophe, std::string& error);

// The expression for a key found in a script, with the origin that the provider knows. Null for a key that
// cannot stand there, or is none.
std::unique_ptr<PubkeyProvider> KeyExpressionFromPubKey(const CPubKey& key, ScriptNestingContext context,
                                                        const SigningProvider& provider);
std::unique_ptr<PubkeyProvider> KeyExpressionFromXOnlyKey(const XOnlyKey& key,
                                                          const SigningProvider& provider);

// The first 4 bytes of a key's id.
std::array<unsigned char, 4> FingerprintOf(const CPubKey& key);
