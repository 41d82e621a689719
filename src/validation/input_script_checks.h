#pragma once

#include "consensus/validation_state.h"
#include "crypto/sha256.h"
#include "primitives/transaction.h"
#include "script/script_error.h"
#include "script/sighash.h"
#include "script/signature_cache.h"
#include "util/cuckoo_cache.h"
#include "util/uint256.h"

#include <cstddef>
#include <cstdint>
#include <mutex>
#include <optional>
#include <string>
#include <utility>
#include <vector>

class CCoinsViewCache;

// Remembers what was verified before: single signatures, and transactions whose scripts all passed.
//
// The script execution cache is used under cs_main; the signature cache locks itself.
class ValidationCache
{
public:
    ValidationCache(size_t script_cache_bytes, size_t sig_cache_bytes);
    ValidationCache(const ValidationCache&) = delete;
    ValidationCache& operator=(const ValidationCache&) = delete;

    // The entry of a transaction whose scripts passed under the flags; different on every start of the node.
    uint256 ScriptExecutionKey(const CTransaction& tx, uint32_t flags) const;

    CuckooCache m_script_execution_cache;
    SignatureCache m_signature_cache;

private:
    Sha256Hasher m_salted_hasher; // only ever copied
};

// What the input checks of one transaction share.
class TxCheckData
{
public:
    bool HasSpentOutputs() const { return !m_data.m_spent_outputs.empty(); }
    // Before any check runs.
    void SetSpentOutputs(std::vector<CTxOut> outputs) { m_data.m_spent_outputs = std::move(outputs); }
    // Each output keeps its address.
    const std::vector<CTxOut>& SpentOutputs() const { return m_data.m_spent_outputs; }

    // The first check to ask computes the hashes, whatever thread it runs on. There are none without spent
    // outputs.
    const PrecomputedTxData& Complete(const CTransaction& tx);

private:
    std::once_flag m_completed;
    PrecomputedTxData m_data;
};

using ScriptCheckFailure = std::pair<ScriptError_t, std::string>;

// The check of one input, to be run on any thread. What it is given by reference must outlive it; P2QR inputs
// fail while the data holds no spent outputs.
class CScriptCheck
{
public:
    CScriptCheck(const CTxOut& spent_output, const CTransaction& tx, SignatureCache& signature_cache,
                 uint32_t input_index, uint32_t flags, bool store_in_cache, TxCheckData& txdata)
        : m_spent_output{&spent_output}, m_tx{&tx}, m_input_index{input_index}, m_flags{flags},
          m_store_in_cache{store_in_cache}, m_txdata{&txdata}, m_signature_cache{&signature_cache}
    {
    }
    CScriptCheck(CScriptCheck&&) = default;
    CScriptCheck& operator=(CScriptCheck&&) = default;

    std::optional<ScriptCheckFailure> operator()() const;

private:
    template <typename Verify>
    std::optional<ScriptCheckFailure> CheckP2QR(Verify verify, const char* kind) const;
    std::optional<ScriptCheckFailure> CheckScript() const;
    ScriptCheckFailure Failure(ScriptError_t error, const std::string& reason) const;

    const CTxOut* m_spent_output; // a copy would have its memory freed by another thread, which is slow
    const CTransaction* m_tx;
    uint32_t m_input_index;
    uint32_t m_flags;
    bool m_store_in_cache;
    TxCheckData* m_txdata;
    SignatureCache* m_signature_cache;
};

// Checks all input scripts of a transaction whose coins the view holds. Requires cs_main.
//
// With a list the checks are only built, for the caller to run; a transaction that passed before needs none.
// When the result is not to be cached, an entry that is found counts as used up.
bool CheckInputScripts(const CTransaction& tx, TxValidationState& state, const CCoinsViewCache& view,
                       uint32_t flags, bool cache_signatures, bool cache_full_result, TxCheckData& txdata,
                       ValidationCache& cache, std::vector<CScriptCheck>* checks = nullptr);
