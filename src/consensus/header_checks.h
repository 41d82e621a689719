#pragma once

#include "consensus/params.h"
#include "consensus/validation_state.h"
#include "util/arith_uint256.h"

#include <span>

class CBlockHeader;

// Whether the header proves its work, by its own hash or through a block of another chain. Logs why not.
bool CheckProofOfWork(const CBlockHeader& header, const Consensus::ConsensusParams& params);

bool CheckBlockHeader(const CBlockHeader& header, BlockValidationState& state,
                      const Consensus::ConsensusParams& params, bool check_pow = true);

bool HeadersHaveValidPoW(std::span<const CBlockHeader> headers, const Consensus::ConsensusParams& params);
arith_uint256 SumHeadersWork(std::span<const CBlockHeader> headers);
