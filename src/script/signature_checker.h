#pragma once

#include "keys/public_key.h"
#include "primitives/amount.h"
#include "primitives/script_number.h"
#include "primitives/transaction.h"
#include "script/script_error.h"
#include "script/sighash.h"
#include "script/verify_flags.h"

#include <cstdint>
#include <span>
#include <utility>
#include <vector>

// Answers what the interpreter cannot know: whether signatures and lock times fit the spending transaction.
// This base says no to everything.
class BaseSignatureChecker
{
public:
    // The signature ends with its hash-type byte.
    virtual bool CheckEcdsaSignature(const std::vector<unsigned char>& signature,
                                     const std::vector<unsigned char>& public_key, const CScript& script_code,
                                     SigVersion version) const;
    // The key has 32 bytes. `error` is written only on failure.
    virtual bool CheckSchnorrSignature(std::span<const unsigned char> signature,
                                       std::span<const unsigned char> public_key, SigVersion version,
                                       ScriptExecData& execution, ScriptError_t* error = nullptr) const;
    virtual bool CheckLockTime(const CScriptNumber& lock_time) const;
    virtual bool CheckSequence(const CScriptNumber& relative_lock) const;
    virtual ~BaseSignatureChecker() = default;
};

// Checks one input of a transaction. Borrows the transaction and the precomputed data; used by one thread at
// a time.
template <class Transaction>
class GenericTransactionSignatureChecker : public BaseSignatureChecker
{
public:
    GenericTransactionSignatureChecker(const Transaction* tx, uint32_t input_index, const CAmount& amount,
                                       MissingDataBehavior missing_data)
        : m_tx(tx), m_missing_data(missing_data), m_input_index(input_index), m_amount(amount)
    {
    }
    GenericTransactionSignatureChecker(const Transaction* tx, uint32_t input_index, const CAmount& amount,
                                       const PrecomputedTxData& txdata, MissingDataBehavior missing_data)
        : m_tx(tx), m_missing_data(missing_data), m_input_index(input_index), m_amount(amount),
          m_txdata(&txdata)
    {
    }

    bool CheckEcdsaSignature(const std::vector<unsigned char>& signature,
                             const std::vector<unsigned char>& public_key, const CScript& script_code,
                             SigVersion version) const override;
    bool CheckSchnorrSignature(std::span<const unsigned char> signature,
                               std::span<const unsigned char> public_key, SigVersion version,
                               ScriptExecData& execution, ScriptError_t* error = nullptr) const override;
    bool CheckLockTime(const CScriptNumber& lock_time) const override;
    bool CheckSequence(const CScriptNumber& relative_lock) const override;

protected:
    // The signature is DER without a hash-type byte.
    virtual bool VerifyEcdsaSignature(const std::vector<unsigned char>& signature, const CPubKey& public_key,
                                      const uint256& digest) const;
    virtual bool VerifySchnorrSignature(std::span<const unsigned char> signature, const XOnlyKey& public_key,
                                        const uint256& digest) const;

private:
    // The digests of the script code met last. A multisig check asks for the same one once for every key that
    // it tries, and each costs a pass over the whole transaction.
    struct DigestMemo {
        CScript script_code;
        SigVersion version{SigVersion::BASE};
        std::vector<std::pair<int32_t, uint256>> digests;
    };

    const uint256& ScriptDigest(const CScript& script_code, int32_t hash_type, SigVersion version) const;

    const Transaction* m_tx;
    MissingDataBehavior m_missing_data;
    uint32_t m_input_index;
    CAmount m_amount; // negative when unknown
    const PrecomputedTxData* m_txdata{nullptr};
    mutable DigestMemo m_memo;
};

using TransactionSignatureChecker = GenericTransactionSignatureChecker<CTransaction>;
using MutableTransactionSignatureChecker = GenericTransactionSignatureChecker<CMutableTransaction>;

// Hands every question on to another checker; subclasses look at ECDSA signatures first.
class DeferringSignatureChecker : public BaseSignatureChecker
{
public:
    explicit DeferringSignatureChecker(const BaseSignatureChecker& checker) : m_checker(checker) {}

    bool CheckEcdsaSignature(const std::vector<unsigned char>& signature,
                             const std::vector<unsigned char>& public_key, const CScript& script_code,
                             SigVersion version) const override;
    bool CheckSchnorrSignature(std::span<const unsigned char> signature,
                               std::span<const unsigned char> public_key, SigVersion version,
                               ScriptExecData& execution, ScriptError_t* error = nullptr) const override;
    bool CheckLockTime(const CScriptNumber& lock_time) const override;
    bool CheckSequence(const CScriptNumber& relative_lock) const override;

protected:
    const BaseSignatureChecker& m_checker;
};
