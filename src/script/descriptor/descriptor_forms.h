// The functions of the descriptor language.
#pragma once

#include "script/descriptor/shared_behaviour.h"

#include "util/vectors.h"

// A function of a single key.
class SingleKeyDescriptor : public DescriptorImpl
{
protected:
    SingleKeyDescriptor(std::unique_ptr<PubkeyProvider> key, std::string name)
        : DescriptorImpl{MakeVector(std::move(key)), std::move(name)}
    {
    }

    // Relies on the constructor, which puts exactly one key into the list of the base class.
    const PubkeyProvider& Key() const { return *m_key_args.front(); }
    // Signed, so that it can enter the sums of sizes without conversions.
    int64_t KeySize() const { return static_cast<int64_t>(Key().KeySize()); }
};

// Pays to a key that stands in the script itself. Works with full keys and, when made with
// `is_xonly`, with the 32-byte keys of tapscript; script and signature size both depend on that.
class PKDescriptor final : public SingleKeyDescriptor
{
public:
    explicit PKDescriptor(std::unique_ptr<PubkeyProvider> key, bool is_xonly = false)
        : SingleKeyDescriptor{std::move(key), "pk"}, m_xonly_key{is_xonly}
    {
    }

    // No address form exists for a bare key, hence no kind. SHDescriptor also reads this as "not a
    // witness output".
    std::optional<OutputType> OutputKind() const override { return std::nullopt; }
    std::optional<int64_t> ScriptSize() const override;
    std::optional<int64_t> SatisfactionSize(bool use_max_sig) const override;
    std::optional<int64_t> SatisfactionWeight(bool use_max_sig) const override;
    // Just the signature, as the key is already in the script.
    std::optional<int64_t> SatisfactionItems() const override { return 1; }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;

private:
    // Fixed at construction and handed on by Duplicate; a copy without it would build the other
    // kind of script.
    const bool m_xonly_key;
};

// Pays to the hash of a key. Spending has to show the key next to the signature, so BuildScripts
// puts it into the provider.
class PKHDescriptor final : public SingleKeyDescriptor
{
public:
    explicit PKHDescriptor(std::unique_ptr<PubkeyProvider> key) : SingleKeyDescriptor{std::move(key), "pkh"}
    {
    }

    std::optional<OutputType> OutputKind() const override { return OutputType::LEGACY; }
    // Three opcodes and a length byte around the hash of 20 bytes make 24, and OP_CHECKSIG is the
    // last.
    std::optional<int64_t> ScriptSize() const override { return 25; }
    std::optional<int64_t> SatisfactionSize(bool use_max_sig) const override;
    std::optional<int64_t> SatisfactionWeight(bool use_max_sig) const override;
    // The signature and the key.
    std::optional<int64_t> SatisfactionItems() const override { return 2; }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;
};

// The witness form of pkh. It can stand alone or in an sh, which recognizes it by its output kind.
class WPKHDescriptor final : public SingleKeyDescriptor
{
public:
    explicit WPKHDescriptor(std::unique_ptr<PubkeyProvider> key) : SingleKeyDescriptor{std::move(key), "wpkh"}
    {
    }

    std::optional<OutputType> OutputKind() const override { return OutputType::BECH32; }
    // The version, a length byte and the hash of 20 bytes.
    std::optional<int64_t> ScriptSize() const override { return 22; }
    std::optional<int64_t> SatisfactionSize(bool use_max_sig) const override;
    // A witness byte weighs one unit, so the size is the weight. In PKHDescriptor the same data
    // weighs four times as much.
    std::optional<int64_t> SatisfactionWeight(bool use_max_sig) const override
    {
        return SatisfactionSize(use_max_sig);
    }
    std::optional<int64_t> SatisfactionItems() const override { return 2; }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;
};

// Every output that pays to one key alone.
class ComboDescriptor final : public SingleKeyDescriptor
{
public:
    explicit ComboDescriptor(std::unique_ptr<PubkeyProvider> key)
        : SingleKeyDescriptor{std::move(key), "combo"}
    {
    }

    // One position stands for two or four scripts, depending on whether the key is compressed, so
    // callers can't count on a single one.
    bool IsSingleType() const override { return false; }
    // The scripts are of different kinds, so no single one can be named. The sizes are not
    // overridden for the same reason: they differ from script to script.
    std::optional<OutputType> OutputKind() const override { return std::nullopt; }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;
};

// A function of many keys, of which a number must sign.
class ThresholdDescriptor : public DescriptorImpl
{
public:
    // A bare multisig has no address form. It gets a kind through the sh or wsh around it.
    std::optional<OutputType> OutputKind() const override { return std::nullopt; }

protected:
    // The name must fit `sorted`: the name goes into the text, the flag decides the order of keys
    // in the script. The derived classes choose both from the same argument.
    ThresholdDescriptor(int required, KeyList keys, bool sorted, std::string name)
        : DescriptorImpl{std::move(keys), std::move(name)}, m_required_sigs{required}, m_sort_keys{sorted}
    {
    }

    // The number of signatures, the only argument that is neither a key nor a descriptor.
    std::string ExtraArgText() const override;

    // Held as given, without a check here; it enters scripts and sizes unchanged.
    const int m_required_sigs;
    // Sorting is left to BuildScripts. The stored keys keep the order of the text.
    const bool m_sort_keys;
};

// The multisig with OP_CHECKMULTISIG, for bare outputs and within sh and wsh. Its keys go into the
// script in full form, so their size may vary.
class MultisigDescriptor final : public ThresholdDescriptor
{
public:
    MultisigDescriptor(int required, KeyList keys, bool sorted = false)
        : ThresholdDescriptor{required, std::move(keys), sorted, sorted ? "sortedmulti" : "multi"}
    {
    }

    std::optional<int64_t> ScriptSize() const override;
    std::optional<int64_t> SatisfactionSize(bool use_max_sig) const override;
    std::optional<int64_t> SatisfactionWeight(bool use_max_sig) const override;
    // One more than the signatures, for the extra element that OP_CHECKMULTISIG takes. 2 of 3 need
    // three items.
    std::optional<int64_t> SatisfactionItems() const override { return m_required_sigs + 1; }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;
};

// The multisig of tapscript.
class MultiADescriptor final : public ThresholdDescriptor
{
public:
    MultiADescriptor(int required, KeyList keys, bool sorted = false)
        : ThresholdDescriptor{required, std::move(keys), sorted, sorted ? "sortedmulti_a" : "multi_a"}
    {
    }

    std::optional<int64_t> ScriptSize() const override;
    std::optional<int64_t> SatisfactionSize(bool use_max_sig) const override;
    // One item for each key, not for each signature: a key that doesn't sign gets an empty one. 2
    // of 3 need three items, one of them empty.
    std::optional<int64_t> SatisfactionItems() const override { return std::ssize(m_key_args); }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;
};

// Pays to the hash of an inner script. The inner descriptor may be a witness output, and then most
// of the spending data moves to the witness; IsWitness decides this for both the output kind and
// the weight.
class SHDescriptor final : public DescriptorImpl
{
public:
    // Takes over the inner descriptor. There is exactly one and it has no keys of its own, which
    // the other methods rely on when they read the first entry.
    explicit SHDescriptor(std::unique_ptr<DescriptorImpl> sub)
        : DescriptorImpl{{}, "sh", MakeVector(std::move(sub))}
    {
    }

    std::optional<OutputType> OutputKind() const override;
    // Two opcodes, a length byte and the hash of 20 bytes, whatever is inside.
    std::optional<int64_t> ScriptSize() const override { return 23; }
    std::optional<int64_t> SatisfactionWeight(bool use_max_sig) const override;
    // The items of the inner descriptor and the script itself; unknown if the inner number is.
    std::optional<int64_t> SatisfactionItems() const override;
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;

private:
    // Whether it wraps a witness output.
    bool IsWitness() const;
};

// Pays to the SHA256 of an inner script, which is shown in the witness when spending. Its
// satisfaction therefore contains that script, and a surrounding sh need not know about it.
class WSHDescriptor final : public DescriptorImpl
{
public:
    explicit WSHDescriptor(std::unique_ptr<DescriptorImpl> sub)
        : DescriptorImpl{{}, "wsh", MakeVector(std::move(sub))}
    {
    }

    std::optional<OutputType> OutputKind() const override { return OutputType::BECH32; }
    // The version, a length byte and the hash of 32 bytes.
    std::optional<int64_t> ScriptSize() const override { return 34; }
    std::optional<int64_t> SatisfactionSize(bool use_max_sig) const override;
    // Everything it counts is witness data, so no scaling is needed.
    std::optional<int64_t> SatisfactionWeight(bool use_max_sig) const override
    {
        return SatisfactionSize(use_max_sig);
    }
    std::optional<int64_t> SatisfactionItems() const override;
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;
};

// A taproot output with an internal key and, if there are leaves, a script tree. The tree is kept
// flat, as leaves from left to right and a list of depths; SubDescriptorText and BuildScripts both
// rebuild the shape from these.
class TRDescriptor final : public DescriptorImpl
{
public:
    // The depths are those of the leaves in the script tree.
    TRDescriptor(std::unique_ptr<PubkeyProvider> internal_key, SubList leaves, std::vector<int> depths);

    std::optional<OutputType> OutputKind() const override { return OutputType::BECH32M; }
    std::optional<int64_t> ScriptSize() const override { return 34; }
    // Counts spending with the internal key: one Schnorr signature with its length and hash type
    // bytes. The leaves don't enter, so a spend through a script can take more.
    std::optional<int64_t> SatisfactionWeight(bool) const override { return 66; }
    // Again the signature of the key path alone.
    std::optional<int64_t> SatisfactionItems() const override { return 1; }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::optional<std::string> SubDescriptorText(const TextSource& source) const override;
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;

private:
    // Parallel to the inner descriptors: entry i belongs to leaf i. The order matters, as depths
    // 1, 2, 2 and 2, 2, 1 are different trees.
    const std::vector<int> m_depths;
};

// A taproot output of which only the output key is known.
class RawTRDescriptor final : public SingleKeyDescriptor
{
public:
    explicit RawTRDescriptor(std::unique_ptr<PubkeyProvider> key)
        : SingleKeyDescriptor{std::move(key), "rawtr"}
    {
    }

    std::optional<OutputType> OutputKind() const override { return OutputType::BECH32M; }
    std::optional<int64_t> ScriptSize() const override { return 34; }
    // The same as for tr: a single signature for the output key.
    std::optional<int64_t> SatisfactionWeight(bool) const override { return 66; }
    std::optional<int64_t> SatisfactionItems() const override { return 1; }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;
};

// Stands for the script of an address. It has no keys, so it tells where coins go but not how to
// spend them.
class AddressDescriptor final : public DescriptorImpl
{
public:
    explicit AddressDescriptor(TxDestination destination)
        : DescriptorImpl{{}, "addr"}, m_address_dest{std::move(destination)}
    {
    }

    bool IsSolvable() const override { return false; }
    // There are no private keys that could be written, so this fails before the provider is asked.
    bool PrivateText(const SigningProvider&, std::string&) const override { return false; }
    std::optional<OutputType> OutputKind() const override { return OutputTypeForDestination(m_address_dest); }
    // Depends on the kind of address, so it can't be a constant as in the classes above.
    std::optional<int64_t> ScriptSize() const override;
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::string ExtraArgText() const override;
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;

private:
    const TxDestination m_address_dest;
};

// Stands for a script given as hex, of whatever form. Like an address, it has no keys and says
// nothing about spending.
class RawDescriptor final : public DescriptorImpl
{
public:
    explicit RawDescriptor(CScript script) : DescriptorImpl{{}, "raw"}, m_raw_script{std::move(script)} {}

    bool IsSolvable() const override { return false; }
    bool PrivateText(const SigningProvider&, std::string&) const override { return false; }
    // Derived from the script on each call, since a raw script may or may not match an address
    // form.
    std::optional<OutputType> OutputKind() const override;
    std::optional<int64_t> ScriptSize() const override { return m_raw_script.size(); }
    std::unique_ptr<DescriptorImpl> Duplicate() const override;

protected:
    std::string ExtraArgText() const override;
    std::vector<CScript> BuildScripts(const std::vector<CPubKey>& keys, std::span<const CScript> scripts,
                                      FlatSigningProvider& out) const override;

private:
    // Returned unchanged for every position.
    const CScript m_raw_script;
};
