// Let miniscript be read and satisfied with the keys, signatures and preimages at hand.
//
// Each serves one script. What it learns on the way stays in the signing data, whatever becomes of the
// script.
#pragma once

#include "keys/public_key.h"
#include "primitives/script.h"
#include "script/miniscript/from_text.h"
#include "script/miniscript/satisfaction.h"
#include "script/signing/input_signatures.h"

#include <cstdint>
#include <optional>
#include <span>
#include <vector>

class BaseSignatureCreator;
class SigningProvider;

// Borrows all that it is given.
class SigningSatisfier : public miniscript::KeyContext, public MiniscriptSatisfier
{
public:
    // Stores references and looks nothing up yet; lookups start when a script is read with this
    // object.
    SigningSatisfier(const SigningProvider& keys, InputSigningData& data,
                     const BaseSignatureCreator& signature_creator)
        : provider{keys}, signing_data{data}, creator{signature_creator}
    {
    }

    bool CheckAbsoluteLock(uint32_t value) override;
    bool CheckRelativeLock(uint32_t value) override;
    Availability PreimageForSha256(std::span<const unsigned char> hash,
                                   std::vector<unsigned char>& preimage) override;
    Availability PreimageForHash256(std::span<const unsigned char> hash,
                                    std::vector<unsigned char>& preimage) override;
    Availability PreimageForRipemd160(std::span<const unsigned char> hash,
                                      std::vector<unsigned char>& preimage) override;
    Availability PreimageForHash160(std::span<const unsigned char> hash,
                                    std::vector<unsigned char>& preimage) override;

protected:
    // A key that nobody knows is recorded as missing.
    std::optional<CPubKey> LookupKeyHash(std::span<const unsigned char> hash);

    const SigningProvider& provider;
    // Not const, unlike its neighbours: lookups and signing write what they find or miss into the
    // caller's data.
    InputSigningData& signing_data;
    const BaseSignatureCreator& creator;
};

// For scripts behind a version 0 witness script hash. Pass the same object to NodeFromScript and
// then to FindSatisfaction, since the key numbers in the tree mean nothing without its m_keys.
class WitnessV0ScriptSatisfier : public SigningSatisfier
{
public:
    WitnessV0ScriptSatisfier(const SigningProvider& keys, InputSigningData& data,
                             const BaseSignatureCreator& signature_creator, const CScript& witness_script)
        : SigningSatisfier{keys, data, signature_creator}, script{witness_script}
    {
    }

    MsContext ScriptContextOf() const override { return MsContext::P2WSH; }
    std::optional<uint32_t> KeyFromBytes(std::span<const unsigned char> bytes) override;
    std::optional<uint32_t> KeyFromHash(std::span<const unsigned char> hash) override;
    // Compares the keys and not their numbers. If numbers 0 and 3 stand for the same key, neither
    // is less than the other, so a repeated key can be recognised.
    bool KeyLess(uint32_t a, uint32_t b) const override { return m_keys[a] < m_keys[b]; }

    Availability SignForKey(uint32_t key, std::vector<unsigned char>& signature) override;
    std::vector<unsigned char> KeyBytes(uint32_t key) override { return PubKeyBytes(m_keys[key]); }

private:
    // A reference, so the script has to outlive this object. Signatures are made over this whole
    // script.
    const CScript& script;
    std::vector<CPubKey> m_keys;
};

// For one tapscript leaf. It differs from the version 0 class in its x-only keys and in signing
// for a leaf hash instead of a script.
class TapscriptSatisfier : public SigningSatisfier
{
public:
    TapscriptSatisfier(const SigningProvider& keys, InputSigningData& data,
                       const BaseSignatureCreator& signature_creator, const uint256& script_leaf_hash)
        : SigningSatisfier{keys, data, signature_creator}, leaf_hash{script_leaf_hash}
    {
    }

    MsContext ScriptContextOf() const override { return MsContext::TAPSCRIPT; }
    // Any 32 bytes will do.
    std::optional<uint32_t> KeyFromBytes(std::span<const unsigned char> bytes) override;
    std::optional<uint32_t> KeyFromHash(std::span<const unsigned char> hash) override;
    // Orders by the x-only keys, so two public keys that differ in parity alone count as the same.
    bool KeyLess(uint32_t a, uint32_t b) const override { return m_keys[a] < m_keys[b]; }

    Availability SignForKey(uint32_t key, std::vector<unsigned char>& signature) override;
    std::vector<unsigned char> KeyBytes(uint32_t key) override;

private:
    // Held by value, unlike the script above: SatisfyLeaf passes a freshly computed temporary, and
    // a reference to it would dangle after construction.
    const uint256 leaf_hash;
    // Filled while the script is read; the position of a key is the number that SignForKey and
    // KeyBytes expect.
    std::vector<XOnlyKey> m_keys;
};
