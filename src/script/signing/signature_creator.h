// Makes the signatures that scripts ask for, or placeholders of their size.
#pragma once

#include "keys/public_key.h"
#include "primitives/amount.h"
#include "primitives/script.h"
#include "primitives/transaction.h"
#include "script/sighash.h"
#include "script/signature_checker.h"
#include "script/signing/input_signatures.h"
#include "script/verify_flags.h"

#include <cstdint>
#include <vector>

class SigningProvider;

// Fails what needs precomputed data when there is none.
MutableTransactionSignatureChecker MakeInputChecker(const CMutableTransaction& tx, uint32_t input_index,
                                                    CAmount spent_amount,
                                                    const PrecomputedTxData* precomputed);

// Signs for one input with the keys of a provider. After a failure the signature is to be discarded.
class BaseSignatureCreator
{
public:
    virtual ~BaseSignatureCreator() = default;

    // Accepts what this creator makes.
    virtual const BaseSignatureChecker& VerifyingChecker() const = 0;
    // For BASE and WITNESS_V0.
    virtual bool CreateEcdsaSignature(const SigningProvider& provider, std::vector<unsigned char>& signature,
                                      const CKeyID& key_id, const CScript& script_code,
                                      SigVersion version) const = 0;
    // For TAPROOT, with the merkle root that tweaks the key, or none; and for TAPSCRIPT, with the leaf's
    // hash.
    virtual bool CreateSchnorrSignature(const SigningProvider& provider,
                                        std::vector<unsigned char>& signature, const XOnlyKey& key,
                                        const uint256* leaf_hash, const uint256* merkle_root,
                                        SigVersion version) const = 0;
};

// Borrows the transaction and the precomputed data. Schnorr signatures need the latter.
class MutableTransactionSignatureCreator : public BaseSignatureCreator
{
public:
    // Hash type 0 is the default: ALL, which taproot signatures do not spell out.
    MutableTransactionSignatureCreator(const CMutableTransaction& tx, uint32_t input_index,
                                       CAmount spent_amount, int32_t hash_type);
    // The data may be null.
    MutableTransactionSignatureCreator(const CMutableTransaction& tx, uint32_t input_index,
                                       CAmount spent_amount, const PrecomputedTxData* precomputed,
                                       int32_t hash_type);

    const BaseSignatureChecker& VerifyingChecker() const override { return embedded_checker; }
    bool CreateEcdsaSignature(const SigningProvider& provider, std::vector<unsigned char>& signature,
                              const CKeyID& key_id, const CScript& script_code,
                              SigVersion version) const override;
    bool CreateSchnorrSignature(const SigningProvider& provider, std::vector<unsigned char>& signature,
                                const XOnlyKey& key, const uint256* leaf_hash, const uint256* merkle_root,
                                SigVersion version) const override;

private:
    const CMutableTransaction& tx;
    const uint32_t input_index;
    const int32_t hash_type;
    const CAmount spent_amount;
    const MutableTransactionSignatureChecker embedded_checker;
    const PrecomputedTxData* const precomputed;
};

// Makes signatures that are shaped like real ones and signs nothing, whatever the keys. Its checker accepts
// everything but empty signatures, so that scripts can be filled and measured.
class DummySignatureCreator : public BaseSignatureCreator
{
public:
    constexpr DummySignatureCreator(uint8_t r_length, uint8_t s_length) : r_size{r_length}, s_size{s_length}
    {
    }

    const BaseSignatureChecker& VerifyingChecker() const override;
    bool CreateEcdsaSignature(const SigningProvider& provider, std::vector<unsigned char>& signature,
                              const CKeyID& key_id, const CScript& script_code,
                              SigVersion version) const override;
    bool CreateSchnorrSignature(const SigningProvider& provider, std::vector<unsigned char>& signature,
                                const XOnlyKey& key, const uint256* leaf_hash, const uint256* merkle_root,
                                SigVersion version) const override;

private:
    const uint8_t r_size;
    const uint8_t s_size;
};

// ECDSA signatures as long as those that this program makes (71 bytes), and as the longest of others (72).
extern const DummySignatureCreator g_placeholder_creator;
extern const DummySignatureCreator g_placeholder_creator_max;

// Records every ECDSA signature that another checker accepts. Of two for one key the first one stays.
class SignatureExtractorChecker : public DeferringSignatureChecker
{
public:
    SignatureExtractorChecker(const BaseSignatureChecker& wrapped, InputSigningData& recorded)
        : DeferringSignatureChecker{wrapped}, recorded_into{recorded}
    {
    }

    bool CheckEcdsaSignature(const std::vector<unsigned char>& signature,
                             const std::vector<unsigned char>& public_key, const CScript& script_code,
                             SigVersion version) const override;

private:
    InputSigningData& recorded_into;
};
