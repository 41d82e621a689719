#pragma once

#include "consensus/params.h"
#include "util/arith_uint256.h"
#include "util/uint256.h"

#include <cstdint>
#include <optional>

class CBlockHeader;
class CBlockIndex;

// The compact target that the block after `parent` must carry. The new header is not read.
uint32_t ComputeNextWork(const CBlockIndex* parent, const CBlockHeader* header,
                         const Consensus::ConsensusParams& params);

// The mean target of the last 24 blocks, scaled by the time that they took.
uint32_t ComputeAveragedNextWork(const CBlockIndex* parent, const Consensus::ConsensusParams& params);

// Nothing when the bits are negative, zero, too large or easier than the limit.
std::optional<arith_uint256> DeriveTarget(uint32_t bits, const uint256& pow_limit);

bool CheckProofOfWorkHash(const uint256& hash, uint32_t bits, const Consensus::ConsensusParams& params);

// Whether a header at `height` may carry `new_bits` after `old_bits`, as far as can be told without its
// ancestors.
bool IsPermittedDifficultyChange(const Consensus::ConsensusParams& params, int64_t height, uint32_t old_bits,
                                 uint32_t new_bits);
