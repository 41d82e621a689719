// Output descriptors: texts that stand for the scripts of one or many outputs, and for what spending them
// takes.
#pragma once

#include "address/output_type.h"
#include "keys/public_key.h"
#include "primitives/script.h"
#include "script/descriptor/xpub_cache.h"
#include "script/signing/provider.h"
#include "util/uint256.h"

#include <cstdint>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

// Never changes once made, so that any thread may use it.
//
// Where a method returns false, what it should have set is as before.
class Descriptor
{
public:
    virtual ~Descriptor() = default;

    // Whether the scripts depend on the position. Positions are 0 to 2^31 - 1.
    virtual bool IsRange() const = 0;
    // Whether expanding also tells how to spend.
    virtual bool IsSolvable() const = 0;
    // Whether every position stands for a single script.
    virtual bool IsSingleType() const = 0;

    // All texts end in "#" and a checksum. The compatible form writes every hardened step with an apostrophe;
    // descriptor ids are made from it.
    virtual std::string PublicText(bool compatible = false) const = 0;
    // False unless the provider has every private key.
    virtual bool PrivateText(const SigningProvider& provider, std::string& text) const = 0;
    // With key paths that need no private key. The provider or the cache must know the way there.
    virtual bool NormalizedText(const SigningProvider& provider, std::string& text,
                                const DescriptorXpubCache* cache = nullptr) const = 0;

    // Replaces `scripts`, and adds to `out` what solving them takes, without private keys. Hardened steps
    // need the provider's private keys; what they lead to goes into the cache.
    virtual bool ExpandAt(int position, const SigningProvider& provider, std::vector<CScript>& scripts,
                          FlatSigningProvider& out, DescriptorXpubCache* write_cache = nullptr) const = 0;
    virtual bool ExpandAtFromCache(int position, const DescriptorXpubCache& read_cache,
                                   std::vector<CScript>& scripts, FlatSigningProvider& out) const = 0;
    // Adds the private keys of the position, as far as the provider leads to them.
    virtual void GatherPrivateKeys(int position, const SigningProvider& provider,
                                   FlatSigningProvider& out) const = 0;
    // Adds the keys as they are written in the text, before any derivation, each as often as it stands there.
    virtual void CollectRootKeys(std::vector<CPubKey>& pubkeys, std::vector<ExtPubKey>& xpubs) const = 0;

    virtual std::optional<OutputType> OutputKind() const = 0;

    // What an output and its spending take at most. `use_max_sig` counts signatures that nobody kept short.
    virtual std::optional<int64_t> ScriptSize() const = 0;
    virtual std::optional<int64_t> SatisfactionWeight(bool use_max_sig) const = 0;
    virtual std::optional<int64_t> SatisfactionItems() const = 0;
};

// The same for descriptors with the same compatible text. Wallets find their descriptors by it.
uint256 ComputeDescriptorId(const Descriptor& descriptor);

// One descriptor, or one for each branch of a multipath key. On failure there is none; the error is empty
// when only something stands after the descriptor. Private keys of the text go into `out` in any case.
std::vector<std::unique_ptr<Descriptor>> ParseDescriptorString(std::string_view text,
                                                               FlatSigningProvider& out, std::string& error,
                                                               bool require_checksum = false);

// The descriptor that says most about the script; never null.
std::unique_ptr<Descriptor> DescriptorFromScript(const CScript& script, const SigningProvider& provider);
