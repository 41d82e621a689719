/*
 * Verifies the scripts of a transaction's inputs, either at once or as CScriptCheck objects that
 * the caller runs later. CheckInputScripts first looks in the script execution cache, then
 * collects the spent outputs into a TxCheckData that all the inputs share. Each check picks a P2QR
 * verifier or the ordinary script interpreter by the form of the spent script. The hashes they
 * share are computed once, by whichever check asks first. A failure is sorted into a breach of
 * consensus or of relay policy alone, and only a transaction verified here in full enters the
 * cache.
 */
#include "validation/input_script_checks.h"

#include "chain/coins.h"
#include "consensus/p2qr_sighash.h"
#include "consensus/p2qr_spend.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "script/input_verification.h"
#include "script/p2qr_scripts.h"
#include "script/verify_flags.h"
#include "system/random.h"
#include "util/byte_order.h"
#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <limits>

namespace {

constexpr uint32_t CONSENSUS_SCRIPT_FLAGS =
    SCRIPT_VERIFY_P2SH | SCRIPT_VERIFY_DER_SIGNATURES | SCRIPT_VERIFY_NULL_DUMMY |
    SCRIPT_VERIFY_LOCKTIME_OPCODE | SCRIPT_VERIFY_SEQUENCE_OPCODE | SCRIPT_VERIFY_WITNESS |
    SCRIPT_VERIFY_TAPROOT_RULES | SCRIPT_VERIFY_P2QR | SCRIPT_VERIFY_P2QR_TIMELOCK;
// Rules for relay alone: a block may break them.
constexpr uint32_t POLICY_SCRIPT_FLAGS = STANDARD_SCRIPT_VERIFY_FLAGS & ~CONSENSUS_SCRIPT_FLAGS;

std::string RejectReason(const char* kind, ScriptError_t error)
{
    return tinyformat::formatString("%s (%s)", kind, ScriptErrorText(error));
}

std::vector<CTxOut> FindSpentOutputs(const CTransaction& tx, const CCoinsViewCache& view)
{
    std::vector<CTxOut> outputs;
    outputs.reserve(tx.vin.size());
    for (const CTxIn& input : tx.vin) {
        const UnspentCoin& coin = view.PeekCoin(input.prevout);
        // The caller must have made sure that every input is available: a spent coin here ends the
        // program.
        FATAL_CHECK(!coin.IsSpent());
        // Keeps the order of the inputs, so that index i finds the output which input i spends.
        outputs.push_back(coin.out);
    }
    return outputs;
}

P2QRSighashMidstate FindSighashMidstate(const CTransaction& tx, const PrecomputedTxData& data)
{
    // Without the Taproot hashes there is nothing to reuse, and the midstate is built from the
    // transaction and its spent outputs.
    if (!data.m_taproot_ready) return BuildSighashMidstate(tx, data.m_spent_outputs);
    return {.m_prevouts_hash = data.m_prevouts_sha256, // the same hashes
            .m_sequences_hash = data.m_sequences_sha256,
            .m_outputs_hash = data.m_outputs_sha256,
            .m_spent_amounts_hash = data.m_spent_amounts_sha256,
            .m_spent_scripts_hash = data.m_spent_scripts_sha256,
            .m_txid = tx.GetHash(),
            .m_ready = true};
}

// An input that only a relay rule refuses may still be in a block.
bool RejectInput(TxValidationState& state, const ScriptCheckFailure& failure, uint32_t flags,
                 const auto& check_with)
{
    std::optional<ScriptCheckFailure> consensus_failure = failure;
    // Runs the input again without the relay rules. If that passes, only policy was broken; if it
    // fails too, the second error is the one reported. When flags held no relay rules, the first
    // failure already is a consensus failure.
    if (flags & POLICY_SCRIPT_FLAGS) consensus_failure = check_with(flags & ~POLICY_SCRIPT_FLAGS);
    if (!consensus_failure) {
        return state.Invalid(TxValidationResult::TX_NOT_STANDARD,
                             RejectReason("non-mandatory-script-verify-flag", failure.first), failure.second);
    }
    return state.Invalid(TxValidationResult::TX_CONSENSUS,
                         RejectReason("mandatory-script-verify-flag-failed", consensus_failure->first),
                         consensus_failure->second);
}

} // namespace

ValidationCache::ValidationCache(size_t script_cache_bytes, size_t sig_cache_bytes)
    : m_signature_cache{sig_cache_bytes}
{
    // Twice the salt is one whole block, which is hashed only here.
    uint256 salt;
    FillRandomBytes(salt);
    m_salted_hasher.Write(salt.data(), salt.size()).Write(salt.data(), salt.size());

    // Each entry is a 32-byte hash, so 32 MiB asks for 1048576 entries. The cap keeps the number
    // within 32 bits, and the log below tells how many Setup really provided.
    const size_t requested =
        std::min<size_t>(script_cache_bytes / uint256::size(), std::numeric_limits<uint32_t>::max());
    const size_t elements = m_script_execution_cache.Setup(requested);
    LOG_INFO("Using %zu MiB out of %zu MiB requested for script execution cache, able to store %zu "
             "elements\n",
             (elements * uint256::size()) >> 20, script_cache_bytes >> 20, elements);
}

uint256 ValidationCache::ScriptExecutionKey(const CTransaction& tx, uint32_t flags) const
{
    unsigned char flag_bytes[sizeof(flags)];
    WriteLittleEndian32(flag_bytes, flags);
    uint256 key;
    // Works on a copy of the salted hasher, which leaves the shared one unchanged. The flags are
    // part of the key because a pass under one set of rules proves nothing about another; the
    // witness hash is used because the txid does not cover signatures in the witness.
    Sha256Hasher{m_salted_hasher}
        .Write(tx.GetWitnessHash().data(), uint256::size())
        .Write(flag_bytes, sizeof(flag_bytes))
        .Finalize(key.data());
    return key;
}

const PrecomputedTxData& TxCheckData::Complete(const CTransaction& tx)
{
    // Checks of several inputs may call this from different threads: one does the work and the
    // others wait for it.
    std::call_once(m_completed, [&] {
        // Returning here still uses up the once flag, so the spent outputs have to be set before
        // the first call. Later ones would never be processed.
        if (!HasSpentOutputs()) return;
        // The outputs are moved out first, so that Init is not given a part of the very object it
        // fills. The midstate has to follow, since it reads what Init has prepared.
        m_data.Init(tx, std::exchange(m_data.m_spent_outputs, {}));
        m_data.m_p2qr_midstate = FindSighashMidstate(tx, m_data);
    });
    return m_data;
}

ScriptCheckFailure CScriptCheck::Failure(ScriptError_t error, const std::string& reason) const
{
    const COutPoint& prevout = m_tx->vin[m_input_index].prevout;
    // The reason is appended without a separator, so callers start theirs with a comma or pass an
    // empty string.
    return {error, tinyformat::formatString("input %i of %s (wtxid %s), spending %s:%i%s", m_input_index,
                                            m_tx->GetHash().ToString(), m_tx->GetWitnessHash().ToString(),
                                            prevout.hash.ToString(), prevout.n, reason)};
}

template <typename Verify>
std::optional<ScriptCheckFailure> CScriptCheck::CheckP2QR(Verify verify, const char* kind) const
{
    // An output of this kind cannot be spent while the flag is off: it is refused here instead of
    // going to the script interpreter, which might judge it differently.
    if (!(m_flags & SCRIPT_VERIFY_P2QR)) {
        return Failure(SCRIPT_ERROR_BAD_OPCODE, tinyformat::formatString(", %s inactive", kind));
    }
    const PrecomputedTxData& data = m_txdata->Complete(*m_tx);
    if (!data.m_spent_outputs_ready) {
        return Failure(SCRIPT_ERROR_UNKNOWN,
                       tinyformat::formatString(", missing spent outputs for %s validation", kind));
    }
    std::string error;
    if (verify(*m_tx, m_input_index, *m_spent_output, data.m_spent_outputs, data.m_p2qr_midstate, error,
               (m_flags & SCRIPT_VERIFY_P2QR_TIMELOCK) != 0)) {
        return std::nullopt;
    }
    return Failure(SCRIPT_ERROR_FALSE_RESULT,
                   tinyformat::formatString(", %s validation failed: %s", kind, error));
}

std::optional<ScriptCheckFailure> CScriptCheck::CheckScript() const
{
    const CTxIn& input = m_tx->vin[m_input_index];
    const CachingTransactionSignatureChecker checker{m_tx,
                                                     m_input_index,
                                                     m_spent_output->nValue,
                                                     m_store_in_cache,
                                                     *m_signature_cache,
                                                     m_txdata->Complete(*m_tx)};
    // Stays in place as the reported error if the verification fails without setting one.
    ScriptError_t error = SCRIPT_ERROR_UNKNOWN;
    if (VerifyInputScript(input.scriptSig, m_spent_output->scriptPubKey, &input.scriptWitness, m_flags,
                          checker, &error)) {
        return std::nullopt;
    }
    return Failure(error, "");
}

std::optional<ScriptCheckFailure> CScriptCheck::operator()() const
{
    const bool zeip3_active = m_flags & SCRIPT_VERIFY_P2QR_TIMELOCK;
    const CScript& script = m_spent_output->scriptPubKey;
    uint256 program;
    P2QRTimeLockDescriptor lock;
    // The forms are tried in a fixed order and the first match decides. Native programs are
    // matched whatever the flags are, while a time-locked one without its flag falls through to
    // CheckScript.
    if (ExtractP2QRProgram(script, program)) return CheckP2QR(VerifyP2QRSpend, "native QUORVANE_P2QR");
    if (IsP2SHCarriedP2QRSpend(script, m_tx->vin[m_input_index].scriptSig, zeip3_active)) {
        return CheckP2QR(VerifyP2SHCarriedP2QRSpend, "P2SH-carried QUORVANE_P2QR");
    }
    if (zeip3_active && ExtractP2QRTimeLockProgram(script, program, lock)) {
        return CheckP2QR(VerifyP2QRTimeLockSpend, "QUORVANE_P2QR_TIMELOCK");
    }
    return CheckScript();
}

bool CheckInputScripts(const CTransaction& tx, TxValidationState& state, const CCoinsViewCache& view,
                       uint32_t flags, bool cache_signatures, bool cache_full_result, TxCheckData& txdata,
                       ValidationCache& cache, std::vector<CScriptCheck>* checks)
{
    FATAL_CHECK(cs_main.IsHeld());
    if (tx.IsCoinBase()) return true;
    if (checks) checks->reserve(tx.vin.size());

    const uint256 key = cache.ScriptExecutionKey(tx, flags);
    // A caller that does not store full results also gives up the entry it finds, which makes room
    // in the cache. On a hit nothing is added to checks.
    if (cache.m_script_execution_cache.Lookup(key, /*erase=*/!cache_full_result)) return true;

    // Outputs that an earlier call has set are kept, so the coins are looked up only once for each
    // TxCheckData.
    if (!txdata.HasSpentOutputs()) txdata.SetSpentOutputs(FindSpentOutputs(tx, view));
    for (uint32_t i = 0; i < tx.vin.size(); ++i) {
        const auto check_with = [&](uint32_t check_flags) {
            return CScriptCheck{txdata.SpentOutputs()[i], tx,    cache.m_signature_cache, i, check_flags,
                                cache_signatures,         txdata};
        };
        if (checks) {
            // The check has not run yet, so returning true only means that it is queued. It uses
            // txdata when it runs, so txdata has to outlive it.
            checks->push_back(check_with(flags));
        } else if (const std::optional<ScriptCheckFailure> failure = check_with(flags)()) {
            return RejectInput(state, *failure, flags,
                               [&](uint32_t fewer_flags) { return check_with(fewer_flags)(); });
        }
    }
    // Queued checks may still fail, so their transaction must not be stored as verified. Here
    // every input has passed with exactly these flags.
    if (!checks && cache_full_result) cache.m_script_execution_cache.Insert(key);
    return true;
}
