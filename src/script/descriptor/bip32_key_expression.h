// Extended keys in descriptors, with the path to one key or to a range of them.
#pragma once

#include "script/descriptor/key_expressions.h"

#include <vector>

enum class DeriveType : int {
    NOT_RANGED = 0,
    UNHARDENED = 1,
    HARDENED = 2,
};

// Knows only the public half. Private keys come from the provider, by the id of the root's public key.
class BIP32PubkeyProvider : public PubkeyProvider
{
public:
    BIP32PubkeyProvider(uint32_t key_index, const ExtPubKey& root, std::vector<uint32_t> path,
                        DeriveType derive, bool use_apostrophe)
        : PubkeyProvider{key_index}, m_root_xpub{root}, m_key_path{std::move(path)}, m_derive{derive},
          m_use_apostrophe{use_apostrophe}
    {
    }

    std::optional<DerivedKey> DeriveKey(int position, const SigningProvider& provider,
                                        const DescriptorXpubCache* read_cache,
                                        DescriptorXpubCache* write_cache) const override;
    std::optional<CKey> DerivePrivateKey(int position, const SigningProvider& provider) const override;
    bool IsRange() const override { return m_derive != DeriveType::NOT_RANGED; }
    size_t KeySize() const override { return CPubKey::COMPRESSED_SIZE; }
    std::string KeyText(KeyTextKind kind) const override;
    std::optional<std::string> PrivateKeyText(const SigningProvider& provider) const override;
    std::optional<std::string> NormalizedKeyText(const SigningProvider& provider,
                                                 const DescriptorXpubCache* cache) const override;
    std::optional<CPubKey> RootKey() const override { return std::nullopt; }
    std::optional<ExtPubKey> RootExtKey() const override { return m_root_xpub; }
    std::unique_ptr<PubkeyProvider> Duplicate() const override;

private:
    struct DerivedExtKey {
        // At the end of the path.
        ExtKey key;
        // After the last hardened step.
        std::optional<ExtKey> last_hardened;
    };
    struct PublicKeys {
        // What all positions have in common.
        ExtPubKey parent;
        ExtPubKey final;
        std::optional<ExtPubKey> last_hardened;
    };

    // Whether only private keys lead to the public ones.
    bool IsHardened() const;
    // The last step of the key's path in derivations and origins.
    uint32_t StepFor(int position) const;
    std::string PathText(const std::vector<uint32_t>& path, bool apostrophe) const;

    std::optional<ExtKey> RootPrivateKey(const SigningProvider& provider) const;
    std::optional<DerivedExtKey> GetDerivedExtKey(const SigningProvider& provider) const;

    std::optional<PublicKeys> KeysFromCache(int position, const DescriptorXpubCache& cache) const;
    std::optional<PublicKeys> KeysFromPrivateKeys(int position, const SigningProvider& provider) const;
    std::optional<PublicKeys> KeysFromRoot(int position) const;
    void WriteToCache(int position, const PublicKeys& keys, DescriptorXpubCache& cache) const;

    const ExtPubKey m_root_xpub;
    const std::vector<uint32_t> m_key_path;
    const DeriveType m_derive;
    const bool m_use_apostrophe;
};
