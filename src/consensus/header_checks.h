#pragma once

#include "consensus/params.h"
#include "consensus/validation_state.h"
#include "util/arith_uint256.h"

#include <span>

class CBlockHeader;
class CScript;

// Whether the header proves its work, by its own hash or through a block of another chain. Logs why not.
bool CheckProofOfWork(const CBlockHeader& header, const Consensus::ConsensusParams& params);

bool CheckBlockHeader(const CBlockHeader& header, BlockValidationState& state,
                      const Consensus::ConsensusParams& params, bool check_pow = true);

// Whether a coinbase script says that its block proves blocks of other chains.
bool HasMergedMiningHeader(const CScript& coinbase_script);

// Whether the parent coinbase of a merged-mining proof carries the merged-mining header. Without it the
// parent could be a plain block of our own chain, and one proof of work would make two blocks. The block's
// hash does not cover the proof, so each copy of a header is checked; only one that proves its work.
bool CheckAuxPowIsMarked(const CBlockHeader& header, BlockValidationState& state);

bool HeadersHaveValidPoW(std::span<const CBlockHeader> headers, const Consensus::ConsensusParams& params);
arith_uint256 SumHeadersWork(std::span<const CBlockHeader> headers);
