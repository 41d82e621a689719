// Signs, checks and finishes partially signed transactions.
//
// In a transaction that is too large for them, inputs that spend no P2QR coins are neither checked nor
// signed: they count as incomplete.
#pragma once

#include "primitives/transaction.h"
#include "psbt/psbt.h"
#include "script/sighash.h"

#include <cstddef>
#include <optional>
#include <vector>

struct InputSigningData;
class SigningProvider;

// Bytes of previous transactions that are added to one PSBT. Thousands of small inputs can all spend from one
// large transaction; those left without it cannot be signed yet.
inline constexpr size_t MAX_ADDED_PREVIOUS_SIZE = 32'000'000;

// With every spent output, or with none when one is unknown.
PrecomputedTxData PsbtPrecomputeTxData(const Psbt& psbt);

// The type to sign an input with. None when the input asks for another one than is wished; ALL is also the
// default.
std::optional<int> PsbtHashTypeFor(const PsbtInput& input, int wished);

// Whether the input's final scripts may spend its output. False for P2QR coins, whose inputs are judged
// together.
bool PsbtVerifyInputSignature(const Psbt& psbt, size_t input_index, const PrecomputedTxData* txdata);

// For every input, whether its final scripts may spend its output, whatever that is.
std::vector<bool> PsbtFindSoundInputs(const Psbt& psbt, const PrecomputedTxData& txdata);

// Removes what would only keep others from finishing an input: scripts that are not behind its output's hash,
// and final scripts that must not spend it. What cannot be judged stays.
void PsbtDropMisfits(Psbt& psbt, const PrecomputedTxData& txdata);

// Signs as far as the provider's keys go. True when the input could be completed; final scripts are written
// only with `finalize`. `missing` gets the keys, signatures and scripts that were not to be had.
//
// Without precomputed data it fills in placeholders, which the input keeps: work on a copy then.
bool PsbtSignInput(const SigningProvider& provider, Psbt& psbt, size_t input_index,
                   const PrecomputedTxData* txdata, int hash_type = SIGHASH_ALL,
                   InputSigningData* missing = nullptr, bool finalize = true);

// Adds the scripts, key origins and taproot data that the provider knows of an output.
void UpdatePSBTOutput(const SigningProvider& provider, Psbt& psbt, size_t output_index);

// Gives every input its final scripts where the PSBT holds all that it takes. True when all are final.
bool PsbtFinalize(Psbt& psbt);
// The result changes only on success.
bool FinalizeAndExtractPSBT(Psbt& psbt, CMutableTransaction& result);

// Leaves out previous transactions when no input needs one: all spend witness programs above version 0.
void PsbtDropNonWitnessUtxos(Psbt& psbt, int hash_type);
