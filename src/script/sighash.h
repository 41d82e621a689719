#pragma once

#include "primitives/amount.h"
#include "primitives/transaction.h"
#include "script/verify_flags.h"
#include "util/uint256.h"

#include <cstdint>
#include <vector>

class CScript;

inline constexpr int SIGHASH_DEFAULT = 0; // taproot only: no hash-type byte, signs everything
inline constexpr int SIGHASH_ALL = 1;
inline constexpr int SIGHASH_NONE = 2;
inline constexpr int SIGHASH_SINGLE = 3;
inline constexpr int SIGHASH_ANYONECANPAY = 0x80;

// What to do when a signature hash needs spent outputs that nobody supplied.
enum class MissingDataBehavior {
    ASSERT_FAIL = 0, // a programming error: stop the process
    FAIL = 1,        // the check fails
};

// The part of the P2QR signature hash that all inputs of a transaction share. Bound to the transaction by its
// txid, which covers the input scripts: signing changes it. Built by BuildSighashMidstate.
struct P2QRSighashMidstate {
    uint256 m_prevouts_hash;
    uint256 m_sequences_hash;
    uint256 m_outputs_hash;
    uint256 m_spent_amounts_hash;
    uint256 m_spent_scripts_hash;
    uint256 m_txid;
    bool m_ready{false};
};

// Hashes that the inputs of one transaction share. Filled by one thread before the inputs are checked, then
// only read.
struct PrecomputedTxData {
    // Single SHA-256 hashes; valid when m_taproot_ready is set.
    uint256 m_prevouts_sha256;
    uint256 m_sequences_sha256;
    uint256 m_outputs_sha256;
    uint256 m_spent_amounts_sha256;
    uint256 m_spent_scripts_sha256;
    bool m_taproot_ready{false};

    // Double SHA-256 hashes.
    uint256 m_segwit_v0_prevouts;
    uint256 m_segwit_v0_sequences;
    uint256 m_segwit_v0_outputs;
    bool m_segwit_v0_ready{false};

    std::vector<CTxOut> m_spent_outputs; // in input order
    bool m_spent_outputs_ready{false};

    P2QRSighashMidstate m_p2qr_midstate;

    PrecomputedTxData() = default;
    // As Init without spent outputs.
    template <class Transaction>
    explicit PrecomputedTxData(const Transaction& tx);

    // Computes what the transaction's witnesses call for, or everything when forced. To be called once; the
    // spent outputs are either none or one for each input.
    template <class Transaction>
    void Init(const Transaction& tx, std::vector<CTxOut>&& spent_outputs, bool force = false);
};

// All functions below exist for CTransaction and CMutableTransaction.

// The digest that an ECDSA signature of a BASE or WITNESS_V0 script signs.
template <class Transaction>
uint256 ComputeScriptSighash(const CScript& script_code, const Transaction& tx, uint32_t input_index,
                             int32_t hash_type, const CAmount& amount, SigVersion version,
                             const PrecomputedTxData* data = nullptr);

// The digest that a Schnorr signature of a taproot key path or a tapscript signs. False when the hash type is
// invalid, SIGHASH_SINGLE has no matching output, or data is missing and `missing` allows that.
template <class Transaction>
bool ComputeTaprootSighash(uint256& digest, ScriptExecData& execution, const Transaction& tx,
                           uint32_t input_index, uint8_t hash_type, SigVersion version,
                           const PrecomputedTxData& data, MissingDataBehavior missing);

// Single SHA-256 over all outpoints, sequence numbers or outputs of a transaction.
template <class Transaction>
uint256 ComputePrevoutsHash(const Transaction& tx);
template <class Transaction>
uint256 ComputeSequencesHash(const Transaction& tx);
template <class Transaction>
uint256 ComputeOutputsHash(const Transaction& tx);

uint256 ComputeSpentAmountsHash(const std::vector<CTxOut>& spent_outputs);
uint256 ComputeSpentScriptsHash(const std::vector<CTxOut>& spent_outputs);

// The answer to missing data: false, or the end of the process.
bool HandleMissingData(MissingDataBehavior missing);
