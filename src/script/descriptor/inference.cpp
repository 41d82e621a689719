/*
 * Works out a descriptor for an output script with the help of keys, scripts and taproot data that
 * a signing provider knows. DescriptorFromScript starts an Inference at top level; Infer tries
 * tapscript leaves, then the standard templates, then miniscript, and comes back to itself for the
 * script behind a hash or in a taproot leaf. Null travels up as "not this way", so a gap deep
 * inside discards the whole nested form. What remains becomes an address or, failing that, the raw
 * script.
 */
#include "crypto/ripemd160.h"
#include "script/descriptor/descriptor.h"
#include "script/descriptor/descriptor_forms.h"
#include "script/descriptor/miniscript_form.h"
#include "script/miniscript/from_script.h"
#include "script/standard_limits.h"
#include "script/templates.h"
#include "script/verify_flags.h"

#include <algorithm>
#include <utility>

namespace {

using KeyList = DescriptorImpl::KeyList;
using DescriptorPtr = std::unique_ptr<DescriptorImpl>;
using Solutions = std::vector<std::vector<unsigned char>>;

// Finds the most telling descriptor of a script. Null results mean: try something else.
class Inference
{
public:
    explicit Inference(const SigningProvider& provider) : m_provider{provider} {}

    // The order matters: miniscript could also describe simple scripts such as a single key, so
    // the plain forms get the first try. At top level and directly in sh() there is no miniscript,
    // as the parser does not accept it there either.
    DescriptorPtr Infer(const CScript& script, ScriptNestingContext context) const
    {
        if (context == ScriptNestingContext::INSIDE_TR)
            if (DescriptorPtr descriptor = InferLeaf(script)) return descriptor;
        if (DescriptorPtr descriptor = InferTemplate(script, context)) return descriptor;
        if (context == ScriptNestingContext::INSIDE_WSH) return InferMiniscript(script, MsContext::P2WSH);
        if (context == ScriptNestingContext::INSIDE_TR) return InferMiniscript(script, MsContext::TAPSCRIPT);
        return nullptr;
    }

private:
    // The keys of a tapscript are shorter than those that the templates know.
    DescriptorPtr InferLeaf(const CScript& script) const
    {
        // 34 bytes are one push opcode, the 32 bytes of the key and the OP_CHECKSIG. The size is
        // tested first so that the index and the span below stay within the script.
        if (script.size() == 34 && script[0] == XOnlyKey::size() && script.back() == OP_CHECKSIG) {
            const XOnlyKey key{std::span{script.data() + 1, XOnlyKey::size()}};
            auto expression = KeyExpressionFromXOnlyKey(key, m_provider);
            return expression ? std::make_unique<PKDescriptor>(std::move(expression), true) : nullptr;
        }
        const std::optional multi = MatchMultiAScript(script);
        if (!multi) return nullptr;
        KeyList keys;
        // One key that is not a valid point makes the result null, and Infer then goes on with the
        // other ways.
        for (const std::span key : multi->second) {
            keys.push_back(KeyExpressionFromXOnlyKey(XOnlyKey{key}, m_provider));
            if (!keys.back()) return nullptr;
        }
        return std::make_unique<MultiADescriptor>(multi->first, std::move(keys));
    }

    DescriptorPtr InferTemplate(const CScript& script, ScriptNestingContext context) const
    {
        using enum ScriptNestingContext;
        // These flags mirror the nesting that the parser allows, so that the inferred text can be
        // read back. All three are false inside tr(), so no template applies there.
        const bool at_top = context == TOP_LEVEL;
        const bool may_hold_witness = at_top || context == INSIDE_SH;
        const bool may_hold_keys = may_hold_witness || context == INSIDE_WSH;
        Solutions solutions;
        switch (MatchScriptTemplate(script, solutions)) {
        case ScriptTemplateType::PUBKEY:
            return may_hold_keys ? Single<PKDescriptor>(
                                       KeyExpressionFromPubKey(CPubKey{solutions[0]}, context, m_provider))
                                 : nullptr;
        case ScriptTemplateType::PUBKEYHASH:
            return may_hold_keys ? Single<PKHDescriptor>(KeyFromHash(solutions[0], context)) : nullptr;
        case ScriptTemplateType::WITNESS_V0_KEYHASH:
            // Asks with INSIDE_WPKH so that an uncompressed key is refused, even when the script
            // is nested in sh().
            return may_hold_witness ? Single<WPKHDescriptor>(KeyFromHash(solutions[0], INSIDE_WPKH))
                                    : nullptr;
        case ScriptTemplateType::MULTISIG: return may_hold_keys ? InferMulti(solutions, context) : nullptr;
        case ScriptTemplateType::SCRIPTHASH:
            return at_top ? Single<SHDescriptor>(ScriptBehind(ScriptId{Blob160{solutions[0]}}, INSIDE_SH))
                          : nullptr;
        case ScriptTemplateType::WITNESS_V0_SCRIPTHASH:
            return may_hold_witness
                       ? Single<WSHDescriptor>(ScriptBehind(WitnessScriptId(solutions[0]), INSIDE_WSH))
                       : nullptr;
        case ScriptTemplateType::WITNESS_V1_TAPROOT:
            return at_top ? InferTaproot(XOnlyKey{solutions[0]}) : nullptr;
        default: return nullptr;
        }
    }

    // The form around a part, if there is one.
    template <typename Form, typename Part>
    static DescriptorPtr Single(std::unique_ptr<Part> part)
    {
        return part ? std::make_unique<Form>(std::move(part)) : nullptr;
    }

    // A hash alone does not reveal the key. If the provider does not know it the result is null,
    // and at top level such a script ends up as an address.
    std::unique_ptr<PubkeyProvider> KeyFromHash(const std::vector<unsigned char>& hash,
                                                ScriptNestingContext context) const
    {
        CPubKey key;
        if (!m_provider.LookupPubKey(CKeyID{Blob160{hash}}, key)) return nullptr;
        return KeyExpressionFromPubKey(key, context, m_provider);
    }

    // The program is the SHA256 of the script, while script ids are RIPEMD160 over SHA256. Hashing
    // the program once more therefore gives the id without having the script.
    static ScriptId WitnessScriptId(const std::vector<unsigned char>& program)
    {
        Blob160 hash;
        Ripemd160Hasher{}.Write(program.data(), program.size()).Finalize(hash.data());
        return ScriptId{hash};
    }

    DescriptorPtr ScriptBehind(const ScriptId& id, ScriptNestingContext context) const
    {
        CScript script;
        if (!m_provider.LookupScript(id, script)) return nullptr;
        // A P2SH script is pushed as one stack element when spent, so a longer one could never be
        // used and the parser would refuse it too.
        const bool is_too_long =
            context == ScriptNestingContext::INSIDE_SH && script.size() > SCRIPT_ELEMENT_MAX_BYTES;
        return is_too_long ? nullptr : Infer(script, context);
    }

    DescriptorPtr InferMulti(const Solutions& solutions, ScriptNestingContext context) const
    {
        // The solutions are the threshold, the keys and the number of keys. For 2 of 3 that makes
        // 5 entries, of which the span covers the 3 from index 1.
        const std::span key_bytes = std::span{solutions}.subspan(1, solutions.size() - 2);
        if (context == ScriptNestingContext::TOP_LEVEL && key_bytes.size() > MAX_BARE_MULTISIG_KEYS)
            return nullptr;
        KeyList keys;
        for (const auto& bytes : key_bytes) {
            keys.push_back(KeyExpressionFromPubKey(CPubKey{bytes}, context, m_provider));
            if (!keys.back()) return nullptr;
        }
        return std::make_unique<MultisigDescriptor>(solutions[0][0], std::move(keys));
    }

    DescriptorPtr InferTaproot(const XOnlyKey& output_key) const
    {
        // Leaves say more than the bare output key, so they are tried first; rawtr() is the
        // fallback when the provider lacks the data or a leaf cannot be described. The validity
        // test below ensures that the key expression is not null.
        if (DescriptorPtr descriptor = InferTaprootTree(output_key)) return descriptor;
        if (!output_key.IsFullyValid()) return nullptr;
        return std::make_unique<RawTRDescriptor>(KeyExpressionFromXOnlyKey(output_key, m_provider));
    }

    DescriptorPtr InferTaprootTree(const XOnlyKey& output_key) const
    {
        TaprootSpendInfo spend;
        if (!m_provider.LookupTaprootSpendData(output_key, spend)) return nullptr;
        const std::optional tree = RebuildTaprootTree(spend, output_key);
        if (!tree) return nullptr;
        DescriptorImpl::SubList leaves;
        std::vector<int> depths;
        // Depths are collected in step with the leaves, as TRDescriptor matches them by position.
        // One leaf with another version or without a descriptor gives up the whole tree, because
        // leaving it out would describe a different output.
        for (const auto& [depth, script, leaf_version] : *tree) {
            if (leaf_version != TAPSCRIPT_LEAF_VERSION) return nullptr;
            leaves.push_back(Infer(CScript(script.begin(), script.end()), ScriptNestingContext::INSIDE_TR));
            if (!leaves.back()) return nullptr;
            depths.push_back(depth);
        }
        return std::make_unique<TRDescriptor>(KeyExpressionFromXOnlyKey(spend.internal_key, m_provider),
                                              std::move(leaves), std::move(depths));
    }

    DescriptorPtr InferMiniscript(const CScript& script, MsContext context) const
    {
        MiniscriptKeyParser found{context, m_provider};
        miniscript::NodePtr tree = miniscript::NodeFromScript(script, found);
        // The same conditions as in the parser, so no miniscript is returned that could not be
        // parsed again.
        if (!tree || !tree->IsSaneScript() || tree->IsUnsatisfiable()) return nullptr;
        KeyList keys;
        // A script holds actual keys and no multipath, so the first branch of each list is all
        // there is. The order is kept because the tree refers to its keys by number.
        for (KeyList& key : found.m_keys) keys.push_back(std::move(key.front()));
        return std::make_unique<MiniscriptDescriptor>(std::move(keys), std::move(tree));
    }

    const SigningProvider& m_provider;
};

} // namespace

// Never returns null, since the raw form fits any script.
std::unique_ptr<Descriptor> DescriptorFromScript(const CScript& script, const SigningProvider& provider)
{
    if (DescriptorPtr descriptor = Inference{provider}.Infer(script, ScriptNestingContext::TOP_LEVEL))
        return descriptor;
    TxDestination destination;
    // The address must lead back to exactly this script. Otherwise addr() would stand for a
    // different output than the one given.
    const bool has_address =
        DestinationFromScript(script, destination) && ScriptForDestination(destination) == script;
    // Addresses of locks that no rule knows yet can be written, but not read.
    const auto* locked = std::get_if<QuorvaneP2QRTimeLockDestination>(&destination);
    if (has_address && (!locked || locked->descriptor.IsValid()))
        return std::make_unique<AddressDescriptor>(std::move(destination));
    return std::make_unique<RawDescriptor>(script);
}
