/*
 * Lets a miniscript tree act as a descriptor, and collects the key expressions while such a tree
 * is read from text or from a script. The tree names its keys by number: the parser hands out the
 * position in its list, and the descriptor uses the same number for its key arguments, so the
 * order of the keys must not change in between. A parser has either a provider to fill, for texts,
 * or one to ask, for scripts, and each reading method checks for the one it needs.
 */
#include "script/descriptor/miniscript_form.h"

#include "script/descriptor/key_parser.h"
#include "script/miniscript/tree_output.h"
#include "serialize/hash.h"
#include "util/checks.h"

#include <utility>

// ---- MiniscriptDescriptor ----

std::optional<std::string> MiniscriptDescriptor::RenderText(const TextSource& source) const
{
    // Normalized and compatible texts keep the public form: descriptor ids depend on it.
    return miniscript::EmitText(*m_tree, [&](uint32_t key) -> std::optional<std::string> {
        // PublicText sets no provider, so it is followed for the private kind alone.
        if (source.kind == TextKind::Private) return m_key_args[key]->PrivateKeyText(*source.provider);
        return m_key_args[key]->KeyText(KeyTextKind::Public);
    });
}

std::vector<CScript> MiniscriptDescriptor::BuildScripts(const std::vector<CPubKey>& keys,
                                                        std::span<const CScript>,
                                                        FlatSigningProvider& out) const
{
    for (const CPubKey& key : keys) {
        // Tapscript hashes the 32-byte x-only key, so the key is filed under that hash there;
        // otherwise a lookup by the hash in the script would miss it.
        const CKeyID id = IsTapscript(m_tree->ms_ctx) ? CKeyID{Hash160(XOnlyKey{key})} : key.ComputeKeyId();
        out.pubkey_map.try_emplace(id, key);
    }
    return {miniscript::EmitScript(*m_tree, keys)};
}

std::unique_ptr<DescriptorImpl> MiniscriptDescriptor::Duplicate() const
{
    return std::make_unique<MiniscriptDescriptor>(DuplicateKeys(), miniscript::CloneTree(*m_tree));
}

// ---- MiniscriptKeyParser ----

ScriptNestingContext MiniscriptKeyParser::NestingContext() const
{
    return IsTapscript(m_ms_context) ? ScriptNestingContext::INSIDE_TR : ScriptNestingContext::INSIDE_WSH;
}

void MiniscriptKeyParser::SelectBranch(size_t branch)
{
    m_branch = branch;
    // The order of the keys can differ between branches, so the compared keys are derived anew.
    for (size_t i = 0; i < m_keys.size(); ++i) m_pubkeys[i] = ComparedKey(*m_keys[i][branch]);
}

CPubKey MiniscriptKeyParser::ComparedKey(const PubkeyProvider& key)
{
    const std::optional derived = key.DeriveKey(0, NULL_SIGNING_PROVIDER);
    return derived ? derived->pubkey : CPubKey{};
}

uint32_t MiniscriptKeyParser::Add(DescriptorImpl::KeyList branches)
{
    // Must come before the move, which empties the list. The list needs at least one branch.
    m_pubkeys.push_back(ComparedKey(*branches.front()));
    m_keys.push_back(std::move(branches));
    return static_cast<uint32_t>(m_keys.size() - 1);
}

std::optional<uint32_t> MiniscriptKeyParser::AddFound(std::unique_ptr<PubkeyProvider> key)
{
    if (!key) return std::nullopt;
    DescriptorImpl::KeyList branches;
    branches.push_back(std::move(key));
    return Add(std::move(branches));
}

std::optional<uint32_t> MiniscriptKeyParser::KeyFromText(std::string_view text)
{
    FATAL_CHECK(m_out);
    // With an offset of 3 and two keys read, the next gets 5. All branches of a key share one
    // index, and a refused text uses up none.
    const uint32_t key_index = m_index_offset + static_cast<uint32_t>(m_keys.size());
    DescriptorImpl::KeyList branches =
        ParseKeyExpression(key_index, text, NestingContext(), *m_out, m_key_error);
    if (branches.empty()) return std::nullopt;
    return Add(std::move(branches));
}

std::optional<uint32_t> MiniscriptKeyParser::KeyFromBytes(std::span<const unsigned char> bytes)
{
    FATAL_CHECK(m_in_provider);
    if (!IsTapscript(m_ms_context))
        return AddFound(KeyExpressionFromPubKey(CPubKey{bytes}, NestingContext(), *m_in_provider));
    // The length is checked first because an x-only key is built from exactly 32 bytes.
    if (bytes.size() != XOnlyKey::size()) return std::nullopt;
    return AddFound(KeyExpressionFromXOnlyKey(XOnlyKey{bytes}, *m_in_provider));
}

std::optional<uint32_t> MiniscriptKeyParser::KeyFromHash(std::span<const unsigned char> hash)
{
    FATAL_CHECK(m_in_provider);
    CPubKey key;
    // A hash cannot be turned back into its key, so one that the provider does not know ends the
    // reading.
    if (!m_in_provider->LookupPubKey(CKeyID{Blob160{hash}}, key)) return std::nullopt;
    return AddFound(KeyExpressionFromPubKey(key, NestingContext(), *m_in_provider));
}
