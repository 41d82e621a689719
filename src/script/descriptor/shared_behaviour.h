// What all kinds of descriptors have in common.
#pragma once

#include "script/descriptor/descriptor.h"
#include "script/descriptor/key_expressions.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <utility>
#include <vector>

enum class TextKind {
    Public = 0,
    Private = 1,
    Normalized = 2,
    Compat = 3,
};

// A function with keys and further descriptors as its arguments.
class DescriptorImpl : public Descriptor
{
public:
    using KeyList = std::vector<std::unique_ptr<PubkeyProvider>>;
    using SubList = std::vector<std::unique_ptr<DescriptorImpl>>;

    DescriptorImpl(KeyList keys, std::string name, SubList subs = {})
        : m_key_args{std::move(keys)}, m_func_name{std::move(name)}, m_subdescriptor_args{std::move(subs)}
    {
    }

    bool IsRange() const final;
    bool IsSolvable() const override;
    bool IsSingleType() const override { return true; }

    std::string PublicText(bool compatible) const final;
    bool PrivateText(const SigningProvider& provider, std::string& text) const override;
    bool NormalizedText(const SigningProvider& provider, std::string& text,
                        const DescriptorXpubCache* cache) const final;

    bool ExpandAt(int position, const SigningProvider& provider, std::vector<CScript>& scripts,
                  FlatSigningProvider& out, DescriptorXpubCache* write_cache) const final;
    bool ExpandAtFromCache(int position, const DescriptorXpubCache& read_cache, std::vector<CScript>& scripts,
                           FlatSigningProvider& out) const final;
    void GatherPrivateKeys(int position, const SigningProvider& provider,
                           FlatSigningProvider& out) const final;
    void CollectRootKeys(std::vector<CPubKey>& pubkeys, std::vector<ExtPubKey>& xpubs) const final;

    std::optional<int64_t> ScriptSize() const override { return std::nullopt; }
    std::optional<int64_t> SatisfactionWeight(bool) const override { return std::nullopt; }
    std::optional<int64_t> SatisfactionItems() const override { return std::nullopt; }
    // Bytes of what satisfies the script, as a descriptor around this one sees it.
    virtual std::optional<int64_t> SatisfactionSize(bool) const { return std::nullopt; }

    // What a text is made from; only private and normalized texts need the provider.
    struct TextSource {
        TextKind kind{TextKind::Public};
        const SigningProvider* provider{nullptr};
        const DescriptorXpubCache* cache{nullptr};
    };
    // The text without checksum; none when a key has no text of this kind.
    virtual std::optional<std::string> RenderText(const TextSource& source) const;

    virtual std::unique_ptr<DescriptorImpl> Duplicate() const = 0;

protected:
    virtual std::optional<std::string> SubDescriptorText(const TextSource& source) const;
    // What stands before the keys.
    virtual std::string ExtraArgText() const { return {}; }

    // The scripts for the keys of one position and for what the descriptors inside gave. Adds to `out` what
    // solving the scripts takes beside them.
    virtual std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys,
                                              std::span<const CScript> scripts,
                                              FlatSigningProvider& out) const = 0;

    KeyList DuplicateKeys() const;
    SubList DuplicateSubs() const;

    const KeyList m_key_args;
    const std::string m_func_name;
    const SubList m_subdescriptor_args;

private:
    bool ExpandRecursive(int position, const SigningProvider& provider, const DescriptorXpubCache* read_cache,
                         std::vector<CScript>& scripts, FlatSigningProvider& out,
                         DescriptorXpubCache* write_cache) const;
};
