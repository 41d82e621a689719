// Headers and blocks as JSON, and stored blocks for RPC methods.
//
// The builders and readers are called without cs_main, and throw an error object where data is missing.
#pragma once

#include "chain/undo.h"
#include "codec/json_encoding.h"
#include "primitives/block.h"
#include "json/univalue.h"

#include <memory>

class CBlockIndex;
class Chainstate;
class StoredBlock;
class uint256;
namespace node {
class BlockManager;
} // namespace node

UniValue PureHeaderToJSON(const CPureHeader& header);
// A header and its place in the chain that ends with the tip. Everything comes from the entry.
UniValue HeaderIndexToJSON(const CBlockIndex& tip, const CBlockIndex& entry, const uint256& pow_limit);
UniValue AuxProofToJSON(const CAuxPow& proof, const Chainstate& active_chainstate);
// The header with sizes and transactions; a proof of merged mining is left to the caller.
UniValue BlockContentsToJSON(const node::BlockManager& blockman, std::shared_ptr<StoredBlock> block,
                             const CBlockIndex& tip, const CBlockIndex& entry, TxVerbosity verbosity,
                             const uint256& pow_limit);

enum class BlockDataKind { BLOCK, UNDO };
// Throws an error object that says why the data is not there. With cs_main held.
void RequireBlockDataOnDisk(const node::BlockManager& blockman, const CBlockIndex& entry,
                            BlockDataKind kind = BlockDataKind::BLOCK);
CBlock ReadBlockForRPC(const node::BlockManager& blockman, const CBlockIndex& entry);
// Empty for the genesis block.
CBlockUndo ReadUndoForRPC(const node::BlockManager& blockman, const CBlockIndex& entry);
