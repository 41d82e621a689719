// Miniscript as a part of descriptors.
#pragma once

#include "script/descriptor/shared_behaviour.h"
#include "script/miniscript/from_text.h"
#include "script/miniscript/tree.h"

#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

// The tree's keys are the descriptor's, in their order.
class MiniscriptDescriptor final : public DescriptorImpl
{
public:
    MiniscriptDescriptor(KeyList keys, miniscript::NodePtr tree)
        : DescriptorImpl{std::move(keys), "?"}, m_tree{std::move(tree)}
    {
    }

    bool IsSolvable() const override { return true; }
    std::optional<OutputType> OutputKind() const override { return std::nullopt; }
    std::optional<int64_t> ScriptSize() const override { return m_tree->ScriptSize(); }
    std::optional<int64_t> SatisfactionSize(bool) const override { return m_tree->SatWitnessSize(); }
    std::optional<int64_t> SatisfactionItems() const override { return m_tree->SatStackItems(); }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;
    std::optional<std::string> RenderText(const TextSource& source) const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;

private:
    const miniscript::NodePtr m_tree;
};

// Collects the key expressions while a miniscript is read.
class MiniscriptKeyParser final : public miniscript::KeyContext
{
public:
    // For texts. Their private keys go into `out`; their key expressions count on from the index.
    MiniscriptKeyParser(MsContext context, FlatSigningProvider& out, uint32_t index_offset)
        : m_out{&out}, m_ms_context{context}, m_index_offset{index_offset}
    {
    }
    // For scripts. The provider knows the keys behind hashes, and where keys come from.
    MiniscriptKeyParser(MsContext context, const SigningProvider& provider)
        : m_in_provider{&provider}, m_ms_context{context}
    {
    }

    MsContext ScriptContextOf() const override { return m_ms_context; }
    std::optional<uint32_t> KeyFromText(std::string_view text) override;
    std::optional<uint32_t> KeyFromBytes(std::span<const unsigned char> bytes) override;
    std::optional<uint32_t> KeyFromHash(std::span<const unsigned char> hash) override;
    bool KeyLess(uint32_t a, uint32_t b) const override { return m_pubkeys[a] < m_pubkeys[b]; }

    std::string TextOfKey(uint32_t key) const { return m_keys[key][m_branch]->KeyText(KeyTextKind::Public); }

    // Lets KeyLess and TextOfKey speak of another multipath branch, which every key must have by now.
    void SelectBranch(size_t branch);

    // For every key of the tree its expressions, one for each multipath branch.
    std::vector<DescriptorImpl::KeyList> m_keys;
    // Why a key's text was refused; empty if none was.
    std::string m_key_error;

private:
    ScriptNestingContext NestingContext() const;
    static CPubKey ComparedKey(const PubkeyProvider& key);
    uint32_t Add(DescriptorImpl::KeyList branches);
    std::optional<uint32_t> AddFound(std::unique_ptr<PubkeyProvider> key);

    FlatSigningProvider* m_out{nullptr};
    const SigningProvider* m_in_provider{nullptr};
    const MsContext m_ms_context;
    const uint32_t m_index_offset{0};
    size_t m_branch{0};
    // What tells keys apart: the first public key of each, or the invalid one when that takes private keys.
    std::vector<CPubKey> m_pubkeys;
};
