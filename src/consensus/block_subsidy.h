#pragma once

#include "consensus/params.h"
#include "primitives/amount.h"

#include <cstdint>

class CBlockIndex;

// The halving schedule alone.
CAmount GetHalvingSubsidy(int32_t height, const Consensus::ConsensusParams& params);

// What the block may create: a bounty may raise the schedule's amount, the supply cap cuts it.
//
// Reads only the entry's height and its parent, so the entry may be one that was made for a block to come.
CAmount CalculateBlockSubsidy(const CBlockIndex& entry, const Consensus::ConsensusParams& params);

// Blocks that repeat the transaction id of an earlier coinbase, and those whose coins were lost by it.
bool IsDuplicateCoinbaseExceptionBlock(const CBlockIndex& entry);
bool IsDuplicateCoinbaseUnspendableBlock(const CBlockIndex& entry);
