// Headers and blocks as JSON.
#pragma once

#include "codec/json_encoding.h"
#include "json/univalue.h"

class CBlock;
class CBlockIndex;
class uint256;
namespace node {
class BlockManager;
} // namespace node

// A header and its place in the chain that ends with the tip. Everything comes from the entry.
UniValue HeaderIndexToJSON(const CBlockIndex& tip, const CBlockIndex& entry, const uint256& pow_limit);

// The same with sizes and transactions; a proof of merged mining is left to the caller. Throws an error
// object when undo data cannot be read. Without cs_main.
UniValue BlockContentsToJSON(const node::BlockManager& blockman, const CBlock& block, const CBlockIndex& tip,
                             const CBlockIndex& entry, TxVerbosity verbosity, const uint256& pow_limit);
