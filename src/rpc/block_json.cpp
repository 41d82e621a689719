#include "rpc/block_json.h"

#include "chain/block_index.h"
#include "kernel/cs_main.h"
#include "rpc/blockchain.h"
#include "rpc/framework/address_description.h"
#include "rpc/protocol/request.h"
#include "rpc/raw_transactions.h"
#include "storage/block_manager.h"
#include "storage/stored_block.h"
#include "util/format.h"

#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

// Of a full block, whose bytes are mostly signatures; each is shown three times in hexadecimal.
constexpr size_t MAX_TEXT_PER_BYTE = 7;

UniValue HashesToJSON(const std::vector<uint256>& hashes)
{
    UniValue array = UniValue::Array();
    for (const uint256& hash : hashes) array.Append(hash.GetHex());
    return array;
}

// Null when the block has none, or has it no more.
std::shared_ptr<const CBlockUndo> ReadUndoIfStored(const node::BlockManager& blockman,
                                                   const CBlockIndex& entry)
{
    {
        const UniqueLock lock{cs_main};
        if (blockman.IsBlockDataPruned(entry) || !(entry.nStatus & BLOCK_HAVE_UNDO)) return nullptr;
    }
    auto undo = std::make_shared<CBlockUndo>();
    if (blockman.ReadBlockUndo(*undo, entry)) return undo;
    throw JSONRPCErrorObject(RPC_INTERNAL_ERROR,
                             "Undo data expected but can't be read. This could be due to disk corruption or "
                             "a conflict with a pruning event.");
}

// Made while it is written: a full block's transactions are six times as large in JSON as in the block.
UniValue TransactionsToJSON(std::shared_ptr<StoredBlock> block, std::shared_ptr<const CBlockUndo> undo,
                            TxVerbosity verbosity)
{
    const size_t count = block->Txids().size(), text_size = MAX_TEXT_PER_BYTE * block->Size();
    auto make = [block = std::move(block), undo = std::move(undo), verbosity](size_t i) {
        const CTxUndo* const spent = undo && i > 0 ? &undo->transactions.at(i - 1) : nullptr;
        UniValue object = UniValue::Object();
        TxToUniv(block->ReadTransaction(i), /*block_hash=*/uint256{}, object, /*include_hex=*/true, spent,
                 verbosity);
        return object;
    };
    return UniValue::ArrayMadeWhenWritten({.size = count, .text_size = text_size, .make = std::move(make)});
}

} // namespace

UniValue PureHeaderToJSON(const CPureHeader& header)
{
    UniValue object = UniValue::Object();
    object.Add("hash", header.GetHash().GetHex());
    object.Add("version", header.nVersion);
    object.Add("versionHex", tinyformat::formatString("%08x", header.nVersion));
    object.Add("merkleroot", header.hashMerkleRoot.GetHex());
    object.Add("time", header.nTime);
    object.Add("nonce", header.nNonce);
    object.Add("bits", tinyformat::formatString("%08x", header.nBits));
    object.Add("difficulty", DifficultyFromBits(header.nBits));
    if (!header.hashPrevBlock.IsNull()) object.Add("previousblockhash", header.hashPrevBlock.GetHex());
    return object;
}

UniValue HeaderIndexToJSON(const CBlockIndex& tip, const CBlockIndex& entry, const uint256& pow_limit)
{
    const CBlockIndex* next = tip.GetAncestor(entry.nHeight + 1);
    if (next && next->pprev != &entry) next = nullptr;
    const bool in_chain = next || &entry == &tip;

    UniValue object = PureHeaderToJSON(entry.GetPureHeader());
    object.Add("confirmations", in_chain ? tip.nHeight - entry.nHeight + 1 : -1);
    object.Add("height", entry.nHeight);
    object.Add("mediantime", entry.MedianTimePast());
    object.Add("target", GetTarget(entry, pow_limit).GetHex());
    object.Add("chainwork", entry.nChainWork.GetHex());
    object.Add("nTx", entry.nTx);
    if (next) object.Add("nextblockhash", next->GetBlockHash().GetHex());
    return object;
}

UniValue AuxProofToJSON(const CAuxPow& proof, const Chainstate& active_chainstate)
{
    UniValue coinbase = UniValue::Object();
    // Its place is the first one; the value follows.
    coinbase.Add("hex", {});
    TxToJSON(*proof.parentCoinbase, proof.parentBlock.GetHash(), coinbase, active_chainstate);

    UniValue object = UniValue::Object();
    object.Add("tx", std::move(coinbase));
    object.Add("chainindex", proof.chainIndex);
    object.Add("merklebranch", HashesToJSON(proof.merkleBranch));
    object.Add("chainmerklebranch", HashesToJSON(proof.chainMerkleBranch));
    object.Add("parentblock", PureHeaderToJSON(proof.parentBlock));
    return object;
}

UniValue BlockContentsToJSON(const node::BlockManager& blockman, std::shared_ptr<StoredBlock> block,
                             const CBlockIndex& tip, const CBlockIndex& entry, TxVerbosity verbosity,
                             const uint256& pow_limit)
{
    UniValue object = HeaderIndexToJSON(tip, entry, pow_limit);
    object.Add("strippedsize", block->StrippedSize());
    object.Add("size", block->Size());
    object.Add("weight", block->StrippedSize() * (WITNESS_SCALE_FACTOR - 1) + block->Size());
    object.Add("tx",
               verbosity == TxVerbosity::SHOW_TXID
                   ? HashesToJSON(block->Txids())
                   : TransactionsToJSON(std::move(block), ReadUndoIfStored(blockman, entry), verbosity));
    return object;
}

void RequireBlockDataOnDisk(const node::BlockManager& blockman, const CBlockIndex& entry, BlockDataKind kind)
{
    const bool undo = kind == BlockDataKind::UNDO;
    if (entry.nStatus & (undo ? BLOCK_HAVE_UNDO : BLOCK_HAVE_DATA)) return;
    std::string problem = undo ? "Undo data not available" : "Block not available (not fully downloaded)";
    if (blockman.IsBlockDataPruned(entry)) {
        problem = std::string{undo ? "Undo data" : "Block"} + " not available (pruned data)";
    }
    throw JSONRPCErrorObject(RPC_MISC_ERROR, std::move(problem));
}

CBlock ReadBlockForRPC(const node::BlockManager& blockman, const CBlockIndex& entry)
{
    {
        const UniqueLock lock{cs_main};
        RequireBlockDataOnDisk(blockman, entry);
    }
    CBlock block;
    // It may have been pruned in between.
    if (blockman.ReadBlock(block, entry)) return block;
    throw JSONRPCErrorObject(RPC_MISC_ERROR, "Block not found on disk");
}

CBlockUndo ReadUndoForRPC(const node::BlockManager& blockman, const CBlockIndex& entry)
{
    CBlockUndo undo;
    if (entry.nHeight == 0) return undo;
    {
        const UniqueLock lock{cs_main};
        RequireBlockDataOnDisk(blockman, entry, BlockDataKind::UNDO);
    }
    if (blockman.ReadBlockUndo(undo, entry)) return undo;
    throw JSONRPCErrorObject(RPC_MISC_ERROR, "Can't read undo data from disk");
}
