#pragma once

#include "consensus/params.h"
#include "consensus/validation_state.h"

#include <optional>

class CBlock;

// The checks of a block that need neither its parent nor any coin.
//
// A block remembers what it has passed, so no two threads may check one block at a time.
bool CheckBlock(const CBlock& block, BlockValidationState& state, const Consensus::ConsensusParams& params,
                bool check_pow = true, bool check_merkle_root = true);

bool CheckBlockMerkleRoot(const CBlock& block, BlockValidationState& state);

// Whether witness data and the coinbase's commitment to it belong together. One needs the other.
bool CheckWitnessMalleation(const CBlock& block, bool expect_witness_commitment, BlockValidationState& state);

// Whether the transactions are others than the header commits to. That does not make the header invalid.
bool IsBlockMutated(const CBlock& block, bool check_witness_root);

// The coinbase output that commits to the witness data.
std::optional<size_t> FindWitnessCommitment(const CBlock& block);
