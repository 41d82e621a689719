/*
 * Decides whether signatures and lock times fit one input of a transaction. The transaction
 * checker splits off the hash type, obtains the digest, and passes both to a virtual Verify
 * method, where a subclass can put a cache in front of the key's own check. ECDSA digests are
 * remembered between calls in a mutable memo, so even const calls change state and one object must
 * not be shared between threads. The base checker refuses everything, and the deferring one
 * forwards to a checker it only borrows.
 */
#include "script/signature_checker.h"

#include "util/checks.h"

#include <algorithm>

bool BaseSignatureChecker::CheckEcdsaSignature(const std::vector<unsigned char>&,
                                               const std::vector<unsigned char>&, const CScript&,
                                               SigVersion) const
{
    return false;
}

// Refuses without writing to the error.
bool BaseSignatureChecker::CheckSchnorrSignature(std::span<const unsigned char>,
                                                 std::span<const unsigned char>, SigVersion, ScriptExecData&,
                                                 ScriptError_t*) const
{
    return false;
}

bool BaseSignatureChecker::CheckLockTime(const CScriptNumber&) const { return false; }

bool BaseSignatureChecker::CheckSequence(const CScriptNumber&) const { return false; }

// Returns a digest from the memo or computes and adds it. The reference points into the memo's
// vector: a later call may reallocate or clear it, so use the result before asking again.
template <class Transaction>
const uint256& GenericTransactionSignatureChecker<Transaction>::ScriptDigest(const CScript& script_code,
                                                                             int32_t hash_type,
                                                                             SigVersion version) const
{
    // A digest depends on script code and version as well as hash type. When either changes, all
    // remembered digests are dropped.
    if (m_memo.version != version || m_memo.script_code != script_code) {
        m_memo = {script_code, version, {}};
    }
    for (const auto& [known_type, digest] : m_memo.digests) {
        if (known_type == hash_type) return digest;
    }
    const uint256 digest{
        ComputeScriptSighash(script_code, *m_tx, m_input_index, hash_type, m_amount, version, m_txdata)};
    return m_memo.digests.emplace_back(hash_type, digest).second;
}

template <class Transaction>
bool GenericTransactionSignatureChecker<Transaction>::CheckEcdsaSignature(
    const std::vector<unsigned char>& signature, const std::vector<unsigned char>& public_key,
    const CScript& script_code, SigVersion version) const
{
    const CPubKey key{public_key};
    // The empty test must come before the last byte is read and cut off below.
    if (!key.IsValid() || signature.empty()) return false;
    // Only the segwit v0 digest covers the amount; a BASE script can be checked without knowing
    // it.
    if (version == SigVersion::WITNESS_V0 && m_amount < 0) return HandleMissingData(m_missing_data);
    // The last byte is the hash type, the rest the signature proper: 71 bytes ending in 0x01 give
    // type 1 and 70 bytes to verify.
    const uint256& digest = ScriptDigest(script_code, signature.back(), version);
    return VerifyEcdsaSignature({signature.begin(), signature.end() - 1}, key, digest);
}

template <class Transaction>
bool GenericTransactionSignatureChecker<Transaction>::CheckSchnorrSignature(
    std::span<const unsigned char> signature, std::span<const unsigned char> public_key, SigVersion version,
    ScriptExecData& execution, ScriptError_t* error) const
{
    FATAL_CHECK(version == SigVersion::TAPROOT || version == SigVersion::TAPSCRIPT);
    // The key's size is the caller's duty: a wrong one stops the process instead of failing the
    // script.
    FATAL_CHECK(public_key.size() == XOnlyKey::size());
    constexpr size_t bare_size = 64;
    // 64 bytes mean the default hash type; 65 carry an explicit one at the end.
    if (signature.size() != bare_size && signature.size() != bare_size + 1) {
        return FailScript(error, SCRIPT_ERROR_SCHNORR_SIG_SIZE);
    }
    uint8_t hash_type = SIGHASH_DEFAULT;
    if (signature.size() > bare_size) {
        hash_type = signature.back();
        // There is one way to ask for the default: by leaving the byte out.
        if (hash_type == SIGHASH_DEFAULT) return FailScript(error, SCRIPT_ERROR_SCHNORR_HASHTYPE);
    }
    // With FAIL this returns false and leaves the error as it was.
    if (!m_txdata) return HandleMissingData(m_missing_data);
    uint256 digest;
    // An invalid hash type, SINGLE without an output, and missing data under FAIL all end in the
    // same script error.
    if (!ComputeTaprootSighash(digest, execution, *m_tx, m_input_index, hash_type, version, *m_txdata,
                               m_missing_data)) {
        return FailScript(error, SCRIPT_ERROR_SCHNORR_HASHTYPE);
    }
    // The right side runs only when verification fails, so success leaves the error alone.
    return VerifySchnorrSignature(signature.first(bare_size), XOnlyKey{public_key}, digest) ||
           FailScript(error, SCRIPT_ERROR_SCHNORR_SIG_INVALID);
}

// Does the real curve check; the caching checker overrides it and calls it on a miss.
template <class Transaction>
bool GenericTransactionSignatureChecker<Transaction>::VerifyEcdsaSignature(
    const std::vector<unsigned char>& signature, const CPubKey& public_key, const uint256& digest) const
{
    return public_key.VerifyEcdsa(digest, signature);
}

template <class Transaction>
bool GenericTransactionSignatureChecker<Transaction>::VerifySchnorrSignature(
    std::span<const unsigned char> signature, const XOnlyKey& public_key, const uint256& digest) const
{
    return public_key.VerifySchnorr(digest, signature);
}

// BIP65.
template <class Transaction>
bool GenericTransactionSignatureChecker<Transaction>::CheckLockTime(const CScriptNumber& lock_time) const
{
    const int64_t tx_lock_time = m_tx->nLockTime;
    // Values below the threshold are block heights, the others times, and the two cannot be
    // compared. A script asking for height 700000 passes with a transaction lock time of 700000 or
    // 700005, but fails with 699999 or with a time.
    const bool same_kind = (lock_time < LOCKTIME_THRESHOLD) == (tx_lock_time < LOCKTIME_THRESHOLD);
    // A final input switches the transaction's lock time off.
    return same_kind && lock_time <= tx_lock_time &&
           m_tx->vin[m_input_index].nSequence != CTxIn::SEQUENCE_FINAL;
}

// BIP112.
template <class Transaction>
bool GenericTransactionSignatureChecker<Transaction>::CheckSequence(const CScriptNumber& relative_lock) const
{
    const uint32_t sequence = m_tx->vin[m_input_index].nSequence;
    // Relative locks bind only from transaction version 2 on, and an input can switch its own off;
    // a script that demands one then fails.
    if (m_tx->version < 2 || sequence & CTxIn::SEQUENCE_LOCK_DISABLED) return false;
    // Keeps the unit flag and the lock value; other bits of either number have no say in the
    // comparison.
    constexpr int64_t mask = CTxIn::SEQUENCE_LOCK_BY_TIME | CTxIn::SEQUENCE_LOCK_MASK;
    const int64_t wanted = (relative_lock & mask).GetInt64();
    const int64_t given = sequence & mask;
    // The XOR leaves the flag set only if one side counts blocks and the other time.
    const bool same_kind = ((wanted ^ given) & CTxIn::SEQUENCE_LOCK_BY_TIME) == 0;
    // With equal flags, comparing the masked numbers compares the lock values: 10 wanted against
    // 12 given passes, 12 against 10 fails.
    return same_kind && wanted <= given;
}

// The member templates are defined here, so both transaction types must be instantiated for other
// users.
template class GenericTransactionSignatureChecker<CTransaction>;
template class GenericTransactionSignatureChecker<CMutableTransaction>;

// The call is virtual, so the wrapped checker's own override answers, cache included. That checker
// must outlive this one.
bool DeferringSignatureChecker::CheckEcdsaSignature(const std::vector<unsigned char>& signature,
                                                    const std::vector<unsigned char>& public_key,
                                                    const CScript& script_code, SigVersion version) const
{
    return m_checker.CheckEcdsaSignature(signature, public_key, script_code, version);
}

// Execution data and error are passed through by reference and pointer, so what the wrapped
// checker writes reaches the caller.
bool DeferringSignatureChecker::CheckSchnorrSignature(std::span<const unsigned char> signature,
                                                      std::span<const unsigned char> public_key,
                                                      SigVersion version, ScriptExecData& execution,
                                                      ScriptError_t* error) const
{
    return m_checker.CheckSchnorrSignature(signature, public_key, version, execution, error);
}

bool DeferringSignatureChecker::CheckLockTime(const CScriptNumber& lock_time) const
{
    return m_checker.CheckLockTime(lock_time);
}

bool DeferringSignatureChecker::CheckSequence(const CScriptNumber& relative_lock) const
{
    return m_checker.CheckSequence(relative_lock);
}
