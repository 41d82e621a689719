/*
 * Does the work that descriptors have in common: writing them as text, expanding them into
 * scripts, collecting their keys and copying them. Each task handles the descriptor's own keys
 * first and then goes down into the subdescriptors with the same arguments. On the way back up,
 * the scripts or texts from inside become the input for the outer one. A derived class supplies
 * BuildScripts and can replace RenderText where its text is no plain function call.
 */
#include "script/descriptor/shared_behaviour.h"

#include "script/descriptor/checksum.h"
#include "serialize/hash.h"
#include "util/checks.h"

#include <algorithm>

namespace {

// The provider may be null for the two public kinds; the other two dereference it.
std::optional<std::string> TextOfKey(const PubkeyProvider& key, TextKind kind,
                                     const SigningProvider* provider, const DescriptorXpubCache* cache)
{
    switch (kind) {
    case TextKind::Public: return key.KeyText(KeyTextKind::Public);
    case TextKind::Compat: return key.KeyText(KeyTextKind::Compat);
    case TextKind::Private: return key.PrivateKeyText(*provider);
    case TextKind::Normalized: return key.NormalizedKeyText(*provider, cache);
    }
    // Reached only by a value outside the enumeration. Without a default case, compilers can warn
    // when a new kind is not handled.
    return std::nullopt;
}

// On failure the caller's text stays as it was.
bool SetWithChecksum(std::string& text, const std::optional<std::string>& rendered)
{
    if (rendered) text = AppendDescriptorChecksum(*rendered);
    return rendered.has_value();
}

} // namespace

bool DescriptorImpl::IsRange() const
{
    // One ranged key anywhere inside is enough; with neither keys nor subdescriptors the answer is
    // false.
    return std::ranges::any_of(m_key_args, [](const auto& key) { return key->IsRange(); }) ||
           std::ranges::any_of(m_subdescriptor_args, [](const auto& sub) { return sub->IsRange(); });
}

bool DescriptorImpl::IsSolvable() const
{
    // Keys play no part here, and without subdescriptors the answer is true.
    return std::ranges::all_of(m_subdescriptor_args, [](const auto& sub) { return sub->IsSolvable(); });
}

// ---- Texts ----

std::string DescriptorImpl::PublicText(bool compatible) const
{
    // Public texts of keys need neither provider nor cache, so those keep their defaults.
    const TextSource source{.kind = compatible ? TextKind::Compat : TextKind::Public};
    return AppendDescriptorChecksum(RenderText(source).value_or(""));
}

bool DescriptorImpl::PrivateText(const SigningProvider& provider, std::string& text) const
{
    return SetWithChecksum(text, RenderText({TextKind::Private, &provider, nullptr}));
}

bool DescriptorImpl::NormalizedText(const SigningProvider& provider, std::string& text,
                                    const DescriptorXpubCache* cache) const
{
    return SetWithChecksum(text, RenderText({TextKind::Normalized, &provider, cache}));
}

// Joins the extra argument, the keys and the subdescriptors, in this order: the extra argument "2"
// with keys A and B gives "name(2,A,B)". A single missing key text makes the whole text absent.
std::optional<std::string> DescriptorImpl::RenderText(const TextSource& source) const
{
    std::string arguments = ExtraArgText();
    const auto add = [&arguments](const std::string& text) {
        // An empty part adds no comma, so a descriptor without subdescriptors does not end in
        // ",)".
        if (!arguments.empty() && !text.empty()) arguments += ',';
        arguments += text;
    };
    for (const auto& key : m_key_args) {
        const std::optional text = TextOfKey(*key, source.kind, source.provider, source.cache);
        if (!text) return std::nullopt;
        add(*text);
    }
    const std::optional subs = SubDescriptorText(source);
    if (!subs) return std::nullopt;
    add(*subs);
    return m_func_name + "(" + arguments + ")";
}

std::optional<std::string> DescriptorImpl::SubDescriptorText(const TextSource& source) const
{
    std::string text;
    for (const auto& sub : m_subdescriptor_args) {
        // Calls RenderText and not a public text method, because the checksum belongs only at the
        // end of the outermost text.
        const std::optional rendered = sub->RenderText(source);
        if (!rendered) return std::nullopt;
        if (!text.empty()) text += ',';
        text += *rendered;
    }
    return text;
}

// ---- Expansion ----

bool DescriptorImpl::ExpandAt(int position, const SigningProvider& provider, std::vector<CScript>& scripts,
                              FlatSigningProvider& out, DescriptorXpubCache* write_cache) const
{
    return ExpandRecursive(position, provider, nullptr, scripts, out, write_cache);
}

bool DescriptorImpl::ExpandAtFromCache(int position, const DescriptorXpubCache& read_cache,
                                       std::vector<CScript>& scripts, FlatSigningProvider& out) const
{
    // With the empty provider, whatever the cache lacks makes the expansion fail instead of being
    // looked up elsewhere.
    return ExpandRecursive(position, NULL_SIGNING_PROVIDER, &read_cache, scripts, out, nullptr);
}

// Touches `out` and `scripts` only when every key and every script inside is known.
bool DescriptorImpl::ExpandRecursive(int position, const SigningProvider& provider,
                                     const DescriptorXpubCache* read_cache, std::vector<CScript>& scripts,
                                     FlatSigningProvider& out, DescriptorXpubCache* write_cache) const
{
    std::vector<DerivedKey> derived;
    derived.reserve(m_key_args.size());
    for (const auto& key : m_key_args) {
        // Entries written to the cache here remain even if a later key or subdescriptor fails.
        std::optional result = key->DeriveKey(position, provider, read_cache, write_cache);
        if (!result) return false;
        derived.push_back(std::move(*result));
    }
    // Collects what the subdescriptors yield apart from the caller's provider: if the first
    // succeeds and the second fails, the results of the first are dropped with it.
    FlatSigningProvider sub_out;
    std::vector<CScript> sub_scripts;
    for (const auto& sub : m_subdescriptor_args) {
        std::vector<CScript> outscripts;
        if (!sub->ExpandRecursive(position, provider, read_cache, outscripts, sub_out, write_cache))
            return false;
        // BuildScripts matches scripts to subdescriptors by position, so each must yield exactly
        // one.
        FATAL_CHECK(outscripts.size() == 1);
        sub_scripts.push_back(std::move(outscripts.front()));
    }
    // Nothing below returns false, so from here on the caller's provider may change.
    out.MergeFrom(std::move(sub_out));

    std::vector<CPubKey> pubkeys;
    pubkeys.reserve(derived.size());
    for (DerivedKey& key : derived) {
        pubkeys.push_back(key.pubkey);
        // The origin is moved out, so the derived keys must not be used after this loop. If a
        // public key occurs twice, the first origin stays.
        out.origin_map.try_emplace(key.pubkey.ComputeKeyId(), key.pubkey, std::move(key.origin));
    }
    // Replaces what the caller's vector held; it does not append.
    scripts = BuildScripts(pubkeys, sub_scripts, out);
    return true;
}

void DescriptorImpl::GatherPrivateKeys(int position, const SigningProvider& provider,
                                       FlatSigningProvider& out) const
{
    // A key whose private half cannot be had is skipped without a sign, so the result may cover
    // only some of the keys.
    for (const auto& key : m_key_args)
        if (const std::optional secret = key->DerivePrivateKey(position, provider))
            out.key_map.try_emplace(secret->ComputePubKey().ComputeKeyId(), *secret);
    for (const auto& sub : m_subdescriptor_args) sub->GatherPrivateKeys(position, provider, out);
}

// Appends to both lists and keeps duplicates. A key can add to one list, to both or to neither, so
// positions in the two do not correspond.
void DescriptorImpl::CollectRootKeys(std::vector<CPubKey>& pubkeys, std::vector<ExtPubKey>& xpubs) const
{
    for (const auto& key : m_key_args) {
        if (const std::optional root = key->RootKey()) pubkeys.push_back(*root);
        if (const std::optional root = key->RootExtKey()) xpubs.push_back(*root);
    }
    for (const auto& sub : m_subdescriptor_args) sub->CollectRootKeys(pubkeys, xpubs);
}

// ---- Copies ----

DescriptorImpl::KeyList DescriptorImpl::DuplicateKeys() const
{
    KeyList copies;
    // The order must be kept, since BuildScripts and miniscript trees refer to keys by position.
    for (const auto& key : m_key_args) copies.push_back(key->Duplicate());
    return copies;
}

DescriptorImpl::SubList DescriptorImpl::DuplicateSubs() const
{
    SubList copies;
    for (const auto& sub : m_subdescriptor_args) copies.push_back(sub->Duplicate());
    return copies;
}

// Hashes the compatible text together with its checksum. That form writes each hardened step of a
// key with an apostrophe, so 1h and 1' lead to the same id, except in miniscript, which keeps its
// public form. A change to how these texts are written changes the ids.
uint256 ComputeDescriptorId(const Descriptor& descriptor)
{
    const std::string text = descriptor.PublicText(/*compatible=*/true);
    HashingWriter hasher;
    hasher.write({reinterpret_cast<const unsigned char*>(text.data()), text.size()});
    return hasher.Sha256();
}
