/*
 * Builds the output scripts of each descriptor function and estimates what spending them costs.
 * BuildScripts gets keys that are already derived and the scripts of the inner descriptors, and
 * puts into the signing provider what the finished script hides behind a hash. Sizes travel
 * outwards in the same way: sh and wsh ask their inner descriptor for SatisfactionSize and
 * ScriptSize, add the script they reveal, and give up when either is unknown. SatisfactionSize is
 * in plain bytes, SatisfactionWeight counts bytes outside the witness by the scale factor.
 * Duplicate copies keys and inner descriptors along, so that a copy shares no parts with its
 * source.
 */
#include "script/descriptor/descriptor_forms.h"

#include "address/address_text.h"
#include "primitives/block.h"
#include "script/miniscript/fragments.h"
#include "script/templates.h"
#include "script/verify_flags.h"
#include "util/checks.h"
#include "util/hex.h"
#include "util/text.h"

#include <algorithm>

namespace {

// With the byte that announces it and the one for the hash type. Signers keep theirs short; nobody else must.
int64_t EcdsaSignatureSize(bool use_max_sig) { return use_max_sig ? 73 : 72; }
// A signature of 64 bytes, the byte for the hash type and the length byte before them.
constexpr int64_t SCHNORR_SIGNATURE_SIZE = 66;

int64_t NumberSize(int64_t number) { return static_cast<int64_t>(miniscript::NumberPushLength(number)); }

// For data in the input script, where a byte weighs four units: 72 bytes become 288. An unknown
// size stays unknown.
std::optional<int64_t> NonWitnessWeight(std::optional<int64_t> size)
{
    return size ? std::optional{*size * WITNESS_SCALE_FACTOR} : std::nullopt;
}

// Counts the revealed script, which sh and wsh put on top of what the inner descriptor needs.
std::optional<int64_t> OneMore(std::optional<int64_t> items)
{
    return items ? std::optional{*items + 1} : std::nullopt;
}

// Lets a signer get from the key hash in a script to the key. An entry that is already there is
// kept.
void RememberKey(const CPubKey& key, FlatSigningProvider& out)
{
    out.pubkey_map.try_emplace(key.ComputeKeyId(), key);
}

// The same for scripts, found by their hash.
void RememberScript(const CScript& script, FlatSigningProvider& out)
{
    out.script_map.try_emplace(ScriptId{script}, script);
}

} // namespace

// ---- pk ----

std::optional<int64_t> PKDescriptor::ScriptSize() const { return m_xonly_key ? 34 : KeySize() + 2; }

// The kind of key decides the kind of signature: x-only keys sign with Schnorr, the others with
// ECDSA.
std::optional<int64_t> PKDescriptor::SatisfactionSize(bool use_max_sig) const
{
    return m_xonly_key ? SCHNORR_SIGNATURE_SIZE : EcdsaSignatureSize(use_max_sig);
}

// Holds for a bare output, spent from the input script. A surrounding sh or wsh reads
// SatisfactionSize and does its own weighing.
std::optional<int64_t> PKDescriptor::SatisfactionWeight(bool use_max_sig) const
{
    return NonWitnessWeight(SatisfactionSize(use_max_sig));
}

// Nothing has to be remembered, since the key stands in the script itself. The x-only form drops
// the byte that tells the parity.
std::vector<CScript> PKDescriptor::BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript>,
                                                FlatSigningProvider&) const
{
    return {m_xonly_key ? ScriptFromParts(XOnlyKey{keys[0]}, OP_CHECKSIG) : ScriptForRawPubKey(keys[0])};
}

std::unique_ptr<DescriptorImpl> PKDescriptor::Duplicate() const
{
    return std::make_unique<PKDescriptor>(Key().Duplicate(), m_xonly_key);
}

// ---- pkh ----

std::optional<int64_t> PKHDescriptor::SatisfactionSize(bool use_max_sig) const
{
    // The signature, then the key with its length byte: 72 + 1 + 33 = 106 for a compressed key.
    return EcdsaSignatureSize(use_max_sig) + 1 + KeySize();
}

std::optional<int64_t> PKHDescriptor::SatisfactionWeight(bool use_max_sig) const
{
    return NonWitnessWeight(SatisfactionSize(use_max_sig));
}

std::vector<CScript> PKHDescriptor::BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript>,
                                                 FlatSigningProvider& out) const
{
    RememberKey(keys[0], out);
    return {ScriptForDestination(PKHash{keys[0]})};
}

std::unique_ptr<DescriptorImpl> PKHDescriptor::Duplicate() const
{
    return std::make_unique<PKHDescriptor>(Key().Duplicate());
}

// ---- wpkh ----

std::optional<int64_t> WPKHDescriptor::SatisfactionSize(bool use_max_sig) const
{
    // The key size is fixed because witness outputs of version 0 take compressed keys only. The
    // result is in witness bytes and needs no scaling.
    return EcdsaSignatureSize(use_max_sig) + 1 + int64_t{CPubKey::COMPRESSED_SIZE};
}

std::vector<CScript> WPKHDescriptor::BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript>,
                                                  FlatSigningProvider& out) const
{
    RememberKey(keys[0], out);
    return {ScriptForDestination(WitnessV0KeyHash{keys[0]})};
}

std::unique_ptr<DescriptorImpl> WPKHDescriptor::Duplicate() const
{
    return std::make_unique<WPKHDescriptor>(Key().Duplicate());
}

// ---- combo ----

std::vector<CScript> ComboDescriptor::BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript>,
                                                   FlatSigningProvider& out) const
{
    const CPubKey& key = keys[0];
    RememberKey(key, out);
    // The order is pk, pkh, wpkh, sh(wpkh). An uncompressed key gives just the first two, as it
    // can't be used in a witness output.
    std::vector<CScript> scripts{ScriptForRawPubKey(key), ScriptForDestination(PKHash{key})};
    if (key.IsCompressed()) {
        const CScript witness_script = ScriptForDestination(WitnessV0KeyHash{key});
        // The sh output shows only the hash of this script, so without the entry it could not be
        // solved.
        RememberScript(witness_script, out);
        scripts.push_back(witness_script);
        scripts.push_back(ScriptForDestination(ScriptHash{witness_script}));
    }
    return scripts;
}

std::unique_ptr<DescriptorImpl> ComboDescriptor::Duplicate() const
{
    return std::make_unique<ComboDescriptor>(Key().Duplicate());
}

// ---- multi, sortedmulti ----

std::string ThresholdDescriptor::ExtraArgText() const { return ToStringClassic(m_required_sigs); }

std::optional<int64_t> MultisigDescriptor::ScriptSize() const
{
    // The 1 is the opcode that checks the signatures; each key adds a length byte. 2 of 3
    // compressed keys take 1 + 1 + 1 + 3 * 34 = 105 bytes.
    int64_t size = 1 + NumberSize(std::ssize(m_key_args)) + NumberSize(m_required_sigs);
    for (const auto& key : m_key_args) size += 1 + static_cast<int64_t>(key->KeySize());
    return size;
}

std::optional<int64_t> MultisigDescriptor::SatisfactionSize(bool use_max_sig) const
{
    // The 1 is the empty element that OP_CHECKMULTISIG takes off the stack beyond the signatures.
    // Two signatures make 1 + 2 * 72 = 145.
    return 1 + m_required_sigs * EcdsaSignatureSize(use_max_sig);
}

std::optional<int64_t> MultisigDescriptor::SatisfactionWeight(bool use_max_sig) const
{
    return NonWitnessWeight(SatisfactionSize(use_max_sig));
}

std::vector<CScript> MultisigDescriptor::BuildScripts(const std::vector<CPubKey>& keys,
                                                      std::span<const CScript>, FlatSigningProvider&) const
{
    if (!m_sort_keys) return {MultisigScript(m_required_sigs, keys)};
    // Sorting works on the derived keys, so their order can differ from one position to the next,
    // and from the order in the text. A copy is sorted because `keys` belongs to the caller.
    std::vector<CPubKey> sorted = keys;
    std::ranges::sort(sorted);
    return {MultisigScript(m_required_sigs, sorted)};
}

std::unique_ptr<DescriptorImpl> MultisigDescriptor::Duplicate() const
{
    return std::make_unique<MultisigDescriptor>(m_required_sigs, DuplicateKeys(), m_sort_keys);
}

// ---- multi_a, sortedmulti_a ----

std::optional<int64_t> MultiADescriptor::ScriptSize() const
{
    // Each key takes a length byte, 32 bytes and an opcode; the number and OP_NUMEQUAL follow. 2
    // of 3 make 102 + 1 + 1 = 104.
    return 34 * std::ssize(m_key_args) + NumberSize(m_required_sigs) + 1;
}

std::optional<int64_t> MultiADescriptor::SatisfactionSize(bool) const
{
    // Each key has a length byte, with or without a signature after it.
    return (SCHNORR_SIGNATURE_SIZE - 1) * m_required_sigs + std::ssize(m_key_args);
}

std::vector<CScript> MultiADescriptor::BuildScripts(const std::vector<CPubKey>& keys,
                                                    std::span<const CScript>, FlatSigningProvider&) const
{
    // Converted before sorting, since full keys would sort by their parity byte first and give
    // another order.
    std::vector<XOnlyKey> xonly_keys{keys.begin(), keys.end()};
    if (m_sort_keys) std::ranges::sort(xonly_keys);
    CScript script;
    // The first key starts the count with OP_CHECKSIG, the later ones add to it. The first is
    // recognized by its address, so the loop must go by reference and not by copy.
    for (const XOnlyKey& key : xonly_keys)
        script.AppendPushData(key) << (&key == xonly_keys.data() ? OP_CHECKSIG : OP_CHECKSIGADD);
    // The count must be met exactly: more valid signatures than required fail as well.
    script.AppendNumber(m_required_sigs) << OP_NUMEQUAL;
    return {script};
}

std::unique_ptr<DescriptorImpl> MultiADescriptor::Duplicate() const
{
    return std::make_unique<MultiADescriptor>(m_required_sigs, DuplicateKeys(), m_sort_keys);
}

// ---- sh ----

bool SHDescriptor::IsWitness() const
{
    FATAL_CHECK(m_subdescriptor_args.size() == 1);
    // An inner descriptor without an output kind, such as pk or multi, compares unequal and so
    // counts as not witness.
    return m_subdescriptor_args[0]->OutputKind() == OutputType::BECH32;
}

std::optional<OutputType> SHDescriptor::OutputKind() const
{
    return IsWitness() ? OutputType::P2SH_SEGWIT : OutputType::LEGACY;
}

std::optional<int64_t> SHDescriptor::SatisfactionWeight(bool use_max_sig) const
{
    const std::optional satisfaction = m_subdescriptor_args[0]->SatisfactionSize(use_max_sig);
    const std::optional script = m_subdescriptor_args[0]->ScriptSize();
    if (!satisfaction || !script) return std::nullopt;
    // The inner script is pushed in the input script and weighs fully, while the inner
    // satisfaction is in the witness if there is one. For sh(wpkh) that is 4 * (1 + 22) + 106 =
    // 198.
    return WITNESS_SCALE_FACTOR * (1 + *script) + (IsWitness() ? 1 : WITNESS_SCALE_FACTOR) * *satisfaction;
}

std::optional<int64_t> SHDescriptor::SatisfactionItems() const
{
    return OneMore(m_subdescriptor_args[0]->SatisfactionItems());
}

std::vector<CScript> SHDescriptor::BuildScripts(const std::vector<CPubKey>&, std::span<const CScript> scripts,
                                                FlatSigningProvider& out) const
{
    // The output has only the hash, so the script itself must reach the signer through the
    // provider.
    RememberScript(scripts[0], out);
    return {ScriptForDestination(ScriptHash{scripts[0]})};
}

std::unique_ptr<DescriptorImpl> SHDescriptor::Duplicate() const
{
    return std::make_unique<SHDescriptor>(m_subdescriptor_args[0]->Duplicate());
}

// ---- wsh ----

std::optional<int64_t> WSHDescriptor::SatisfactionSize(bool use_max_sig) const
{
    const std::optional satisfaction = m_subdescriptor_args[0]->SatisfactionSize(use_max_sig);
    const std::optional script = m_subdescriptor_args[0]->ScriptSize();
    if (!satisfaction || !script) return std::nullopt;
    // The witness script is revealed with its length before it: a pk with a compressed key makes
    // 35 + 1 + 72 = 108. In sh(wsh()) this whole sum is the inner satisfaction, and sh adds only
    // the program of 34 bytes.
    return *script + static_cast<int64_t>(CompactSizeLength(*script)) + *satisfaction;
}

std::optional<int64_t> WSHDescriptor::SatisfactionItems() const
{
    return OneMore(m_subdescriptor_args[0]->SatisfactionItems());
}

std::vector<CScript> WSHDescriptor::BuildScripts(const std::vector<CPubKey>&,
                                                 std::span<const CScript> scripts,
                                                 FlatSigningProvider& out) const
{
    RememberScript(scripts[0], out);
    return {ScriptForDestination(WitnessV0ScriptHash{scripts[0]})};
}

std::unique_ptr<DescriptorImpl> WSHDescriptor::Duplicate() const
{
    return std::make_unique<WSHDescriptor>(m_subdescriptor_args[0]->Duplicate());
}

// ---- tr ----

TRDescriptor::TRDescriptor(std::unique_ptr<PubkeyProvider> internal_key, SubList leaves,
                           std::vector<int> depths)
    : DescriptorImpl{MakeVector(std::move(internal_key)), "tr", std::move(leaves)}, m_depths{
                                                                                        std::move(depths)}
{
    // Leaves and depths are matched by index, so there must be one depth for each leaf.
    FATAL_CHECK(m_subdescriptor_args.size() == m_depths.size());
}

// Writes the script tree from the depths alone, going through the leaves from left to right.
// Depths 1, 2, 2 with leaves A, B, C give "{A,{B,C}}"; a single leaf of depth 0 gives "A" without
// braces. Without leaves the text is empty, which differs from no text at all: that is the result
// when a leaf can't be written.
std::optional<std::string> TRDescriptor::SubDescriptorText(const TextSource& source) const
{
    std::string text;
    // For every level down to the current leaf, whether the leaf is on the right of it.
    std::vector<bool> path;
    for (size_t i = 0; i < m_depths.size(); ++i) {
        if (i > 0) text += ',';
        // Goes down to the depth of the leaf. The path has one entry more than the depth, for the
        // root, and the root opens no brace.
        while (std::cmp_less_equal(path.size(), m_depths[i])) {
            if (!path.empty()) text += '{';
            path.push_back(false);
        }
        const std::optional leaf = m_subdescriptor_args[i]->RenderText(source);
        if (!leaf) return std::nullopt;
        text += *leaf;
        // A leaf on the right completes its branch, and that may complete the branches above it
        // too.
        while (!path.empty() && path.back()) {
            if (path.size() > 1) text += '}';
            path.pop_back();
        }
        // The left side is done, so what comes next is on the right.
        if (!path.empty()) path.back() = true;
    }
    return text;
}

std::vector<CScript> TRDescriptor::BuildScripts(const std::vector<CPubKey>& keys,
                                                std::span<const CScript> scripts,
                                                FlatSigningProvider& out) const
{
    FATAL_CHECK(m_depths.size() == scripts.size());
    TaprootBuilder builder;
    for (size_t i = 0; i < scripts.size(); ++i)
        builder.AddLeaf(m_depths[i], {scripts[i].data(), scripts[i].size()}, TAPSCRIPT_LEAF_VERSION);
    // Nothing has gone into `out` up to here or at the check of the key, so giving up with no
    // scripts leaves it as it was.
    if (!builder.IsComplete()) return {};
    FATAL_CHECK(keys.size() == 1);
    const XOnlyKey internal_key{keys[0]};
    if (!internal_key.IsFullyValid()) return {};
    // Must come before the output key is read, as that key depends on the internal key and the
    // tree.
    builder.FinalizeWithInternalKey(internal_key);
    const WitnessV1Taproot output{builder.OutputKey()};
    // Moves the builder away, so the output key has to be taken first. Unlike the entries for keys
    // and scripts, this one replaces an earlier one.
    out.taproot_builder_map[output] = std::move(builder);
    RememberKey(keys[0], out);
    return {ScriptForDestination(output)};
}

std::unique_ptr<DescriptorImpl> TRDescriptor::Duplicate() const
{
    return std::make_unique<TRDescriptor>(m_key_args[0]->Duplicate(), DuplicateSubs(), m_depths);
}

// ---- rawtr ----

std::vector<CScript> RawTRDescriptor::BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript>,
                                                   FlatSigningProvider&) const
{
    // The key is used as it stands, without a tweak. Not every string of 32 bytes is a point on
    // the curve, hence the check.
    const XOnlyKey output_key{keys[0]};
    if (!output_key.IsFullyValid()) return {};
    return {ScriptForDestination(WitnessV1Taproot{output_key})};
}

std::unique_ptr<DescriptorImpl> RawTRDescriptor::Duplicate() const
{
    return std::make_unique<RawTRDescriptor>(Key().Duplicate());
}

// ---- addr ----

std::optional<int64_t> AddressDescriptor::ScriptSize() const
{
    // Measured on the real script, as the size differs between kinds of address.
    return ScriptForDestination(m_address_dest).size();
}

std::string AddressDescriptor::ExtraArgText() const { return DestinationToAddress(m_address_dest); }

std::vector<CScript> AddressDescriptor::BuildScripts(const std::vector<CPubKey>&, std::span<const CScript>,
                                                     FlatSigningProvider&) const
{
    return {ScriptForDestination(m_address_dest)};
}

std::unique_ptr<DescriptorImpl> AddressDescriptor::Duplicate() const
{
    return std::make_unique<AddressDescriptor>(m_address_dest);
}

// ---- raw ----

std::optional<OutputType> RawDescriptor::OutputKind() const
{
    TxDestination destination;
    // The result is not looked at; the kind follows from the destination as the call leaves it.
    DestinationFromScript(m_raw_script, destination);
    return OutputTypeForDestination(destination);
}

std::string RawDescriptor::ExtraArgText() const { return BytesToHex(m_raw_script); }

std::vector<CScript> RawDescriptor::BuildScripts(const std::vector<CPubKey>&, std::span<const CScript>,
                                                 FlatSigningProvider&) const
{
    return {m_raw_script};
}

std::unique_ptr<DescriptorImpl> RawDescriptor::Duplicate() const
{
    return std::make_unique<RawDescriptor>(m_raw_script);
}
