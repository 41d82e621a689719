/*
 * Makes and checks signatures for one transaction input, in a real and a placeholder form. The
 * real creator takes a private key from the provider, computes the digest for the script version
 * at hand, signs it and adds the hash type where one belongs; its checker is built for the same
 * input, amount and precomputed data, so a signature is judged by the facts it was made from. The
 * placeholder creator writes fixed bytes, and its checker looks at nothing but emptiness. The
 * extracting checker wraps another one and copies out accepted ECDSA signatures while a script
 * runs.
 */
#include "script/signing/signature_creator.h"

#include "keys/private_key.h"
#include "script/signing/provider.h"
#include "util/checks.h"

#include <algorithm>

namespace {

// Cuts off the flag bits above the base type: SINGLE with ANYONECANPAY is 0x83, and 0x83 & 0x1f
// gives 3, which is SINGLE again.
constexpr int32_t HASH_TYPE_BASE_MASK = 0x1f;

class DummySignatureChecker : public BaseSignatureChecker
{
public:
    bool CheckEcdsaSignature(const std::vector<unsigned char>& signature, const std::vector<unsigned char>&,
                             const CScript&, SigVersion) const override
    {
        return !signature.empty();
    }
    bool CheckSchnorrSignature(std::span<const unsigned char> signature, std::span<const unsigned char>,
                               SigVersion, ScriptExecData&, ScriptError_t*) const override
    {
        return !signature.empty();
    }
    // Timelocks pass too, so that a script can be filled and measured before its lock has expired.
    bool CheckLockTime(const CScriptNumber&) const override { return true; }
    bool CheckSequence(const CScriptNumber&) const override { return true; }
};

constinit const DummySignatureChecker PLACEHOLDER_CHECKER;

} // namespace

MutableTransactionSignatureChecker MakeInputChecker(const CMutableTransaction& tx, uint32_t input_index,
                                                    CAmount amount, const PrecomputedTxData* precomputed)
{
    // The checker gets the transaction's address, so the transaction must outlive it.
    if (!precomputed) return {&tx, input_index, amount, MissingDataBehavior::FAIL};
    return {&tx, input_index, amount, *precomputed, MissingDataBehavior::FAIL};
}

// Without precomputed data CreateSchnorrSignature returns false, so a creator made this way serves
// BASE and WITNESS_V0.
MutableTransactionSignatureCreator::MutableTransactionSignatureCreator(const CMutableTransaction& transaction,
                                                                       uint32_t index, CAmount amount,
                                                                       int32_t type)
    : MutableTransactionSignatureCreator{transaction, index, amount, nullptr, type}
{
}

MutableTransactionSignatureCreator::MutableTransactionSignatureCreator(const CMutableTransaction& transaction,
                                                                       uint32_t index, CAmount amount,
                                                                       const PrecomputedTxData* data,
                                                                       int32_t type)
    : tx{transaction}, input_index{index}, hash_type{type}, spent_amount{amount},
      embedded_checker{MakeInputChecker(transaction, index, amount, data)}, precomputed{data}
{
}

bool MutableTransactionSignatureCreator::CreateEcdsaSignature(const SigningProvider& provider,
                                                              std::vector<unsigned char>& signature,
                                                              const CKeyID& key_id,
                                                              const CScript& script_code,
                                                              SigVersion version) const
{
    FATAL_CHECK(version == SigVersion::BASE || version == SigVersion::WITNESS_V0);
    // ECDSA signatures spell out their hash type, so the default becomes ALL. The digest and the
    // byte appended below must use the same type, or a verifier would compute another digest.
    const int32_t effective_type = hash_type == SIGHASH_DEFAULT ? SIGHASH_ALL : hash_type;
    // The digest would be a constant: whoever sees the signature could spend every coin of the key with it.
    if (version == SigVersion::BASE && (effective_type & HASH_TYPE_BASE_MASK) == SIGHASH_SINGLE &&
        input_index >= tx.vout.size()) {
        return false;
    }

    CKey key;
    if (!provider.GetKey(key_id, key)) return false;
    // The v0 digest commits to the amount, so one out of range is refused here. Uncompressed keys
    // are not standard in v0 scripts.
    if (version == SigVersion::WITNESS_V0 && (!key.IsCompressed() || !MoneyRange(spent_amount))) return false;

    const uint256 digest = ComputeScriptSighash(script_code, tx, input_index, effective_type, spent_amount,
                                                version, precomputed);
    if (!key.SignEcdsa(digest, signature)) return false;
    signature.push_back(static_cast<unsigned char>(effective_type));
    return true;
}

bool MutableTransactionSignatureCreator::CreateSchnorrSignature(
    const SigningProvider& provider, std::vector<unsigned char>& signature, const XOnlyKey& x_only_key,
    const uint256* leaf_hash, const uint256* merkle_root, SigVersion version) const
{
    FATAL_CHECK(version == SigVersion::TAPROOT || version == SigVersion::TAPSCRIPT);
    CKey key;
    const std::vector<CKeyID> ids = x_only_key.GetKeyIDs();
    // An x-only key does not tell its parity, so more than one key id can fit. The search stops at
    // the first id the provider has and leaves that private key in `key`.
    if (std::none_of(ids.begin(), ids.end(), [&](const CKeyID& id) { return provider.GetKey(id, key); }))
        return false;
    if (!precomputed || !precomputed->m_taproot_ready || !precomputed->m_spent_outputs_ready) return false;

    ScriptExecData execution;
    execution.m_annex_init = true;
    if (version == SigVersion::TAPSCRIPT) {
        if (!leaf_hash) return false;
        execution.m_codeseparator_pos_init = true;
        // Stands for "no OP_CODESEPARATOR executed", so the signature fits a check that runs
        // before the leaf's first one.
        execution.m_codeseparator_pos = 0xFFFFFFFF;
        execution.m_tapleaf_hash_init = true;
        execution.m_tapleaf_hash = *leaf_hash;
    }
    uint256 digest;
    if (!ComputeTaprootSighash(digest, execution, tx, input_index, static_cast<uint8_t>(hash_type), version,
                               *precomputed, MissingDataBehavior::FAIL)) {
        return false;
    }

    // The signer writes into this buffer, so it must have its full size beforehand.
    signature.resize(64);
    if (!key.SignSchnorrTaproot(digest, signature, merkle_root, uint256{})) return false;
    // Verifiers read 64 bytes as the default type; another type makes the signature 65 bytes long.
    if (hash_type != SIGHASH_DEFAULT) signature.push_back(static_cast<unsigned char>(hash_type));
    return true;
}

constinit const DummySignatureCreator g_placeholder_creator{32, 32};
constinit const DummySignatureCreator g_placeholder_creator_max{33, 32};

const BaseSignatureChecker& DummySignatureCreator::VerifyingChecker() const { return PLACEHOLDER_CHECKER; }

bool DummySignatureCreator::CreateEcdsaSignature(const SigningProvider&,
                                                 std::vector<unsigned char>& signature, const CKeyID&,
                                                 const CScript&, SigVersion) const
{
    // Two numbers in DER, each 1 with zeros behind it, and the hash type.
    signature.assign(r_size + s_size + 7, 0);
    // With sizes 32 and 32 the buffer has 71 bytes: byte 1 says 68, the first number fills bytes 4
    // to 35, the second one 38 to 69, and the hash type is byte 70.
    signature[0] = 0x30;
    signature[1] = r_size + s_size + 4;
    signature[2] = 0x02;
    signature[3] = r_size;
    // A leading 1 keeps the number positive and without needless zero bytes in front, as strict
    // DER demands.
    signature[4] = 0x01;
    signature[4 + r_size] = 0x02;
    signature[5 + r_size] = s_size;
    signature[6 + r_size] = 0x01;
    signature.back() = SIGHASH_ALL;
    return true;
}

bool DummySignatureCreator::CreateSchnorrSignature(const SigningProvider&,
                                                   std::vector<unsigned char>& signature, const XOnlyKey&,
                                                   const uint256*, const uint256*, SigVersion) const
{
    // The length for the default hash type, which has no byte of its own.
    signature.assign(64, 0);
    return true;
}

bool SignatureExtractorChecker::CheckEcdsaSignature(const std::vector<unsigned char>& signature,
                                                    const std::vector<unsigned char>& public_key,
                                                    const CScript& script_code, SigVersion version) const
{
    // OP_CHECKMULTISIG may try a signature against keys that did not make it. Asking the wrapped
    // checker first keeps such pairs out of the record.
    if (!m_checker.CheckEcdsaSignature(signature, public_key, script_code, version)) return false;
    const CPubKey key{public_key};
    recorded_into.ecdsa_sigs.try_emplace(key.ComputeKeyId(), key, signature);
    return true;
}
