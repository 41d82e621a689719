#pragma once

#include "consensus/params.h"
#include "primitives/transaction.h"

#include <optional>

class CBlock;
class CScript;

// The two virtual transactions through which a signet block proves that its maker may make blocks (BIP325).
struct SignetTxs {
    CTransaction toSpend;
    CTransaction toSign;
};

// Nothing when the block has no witness commitment or its solution does not parse.
std::optional<SignetTxs> BuildSignetTxs(const CBlock& block, const CScript& challenge);

bool CheckSignetBlockSolution(const CBlock& block, const Consensus::ConsensusParams& params);
