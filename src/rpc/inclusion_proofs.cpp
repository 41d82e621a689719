#include "rpc/inclusion_proofs.h"

#include "chain/coins.h"
#include "filters/merkle_block.h"
#include "index/transaction_index.h"
#include "node/transaction_broadcast.h"
#include "rpc/block_json.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/command_table.h"
#include "rpc/node_access.h"
#include "serialize/streams.h"
#include "util/hex.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <set>
#include <string>
#include <vector>

namespace {

using Type = RPCResult::Type;

std::set<uint256> ReadTxids(const UniValue& texts)
{
    if (texts.empty()) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Parameter 'txids' cannot be empty");
    std::set<uint256> txids;
    for (const UniValue& text : texts.get_array()) {
        if (txids.insert(ParseHashValue(text, "txid")).second) continue;
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Invalid parameter, duplicated txid: " + text.get_str());
    }
    return txids;
}

// The block of the first transaction that still has an unspent output; null when none has.
const CBlockIndex* FindBlockByCoins(ChainstateManager& chainman, const std::set<uint256>& txids)
{
    const UniqueLock lock{cs_main};
    Chainstate& chainstate = chainman.GetActiveChainstate();
    for (const uint256& txid : txids) {
        const UnspentCoin& coin = FindAnyCoinOfTx(chainstate.CoinsTip(), txid);
        if (!coin.IsSpent()) return chainstate.m_chain[coin.nHeight];
    }
    return nullptr;
}

const CBlockIndex& FindBlockByIndex(ChainstateManager& chainman, const uint256& txid)
{
    if (g_transaction_index) g_transaction_index->BlockUntilSyncedToCurrentChain();
    uint256 block_hash;
    const TransactionRef tx =
        node::FindTransaction(/*block=*/nullptr, /*mempool=*/nullptr, txid, block_hash, chainman.m_blockman);
    if (!tx || block_hash.IsNull()) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Transaction not yet in block");
    }
    if (const CBlockIndex* block = FindBlock(chainman, block_hash)) return *block;
    throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "Transaction index corrupt");
}

const CBlockIndex& FindProofBlock(ChainstateManager& chainman, const std::set<uint256>& txids,
                                  const UniValue& block_hash)
{
    if (!block_hash.IsNull()) {
        if (const CBlockIndex* block = FindBlock(chainman, ParseHashValue(block_hash, "blockhash"))) {
            return *block;
        }
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Block not found");
    }
    if (const CBlockIndex* block = FindBlockByCoins(chainman, txids)) return *block;
    return FindBlockByIndex(chainman, *txids.begin());
}

CBlock ReadProofBlock(const ChainstateManager& chainman, const CBlockIndex& entry)
{
    {
        const UniqueLock lock{cs_main};
        RequireBlockDataOnDisk(chainman.m_blockman, entry);
    }
    CBlock block;
    if (chainman.m_blockman.ReadBlock(block, entry)) return block;
    throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "Can't read block from disk");
}

std::string ProveInclusion(const CBlock& block, const std::set<uint256>& txids)
{
    const auto found = std::count_if(block.vtx.begin(), block.vtx.end(), [&txids](const TransactionRef& tx) {
        return txids.contains(tx->GetHash());
    });
    if (static_cast<size_t>(found) != txids.size()) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 "Not all transactions found in specified or retrieved block");
    }
    DataStream proof;
    proof << MerkleBlock{block, /*filter=*/nullptr, &txids};
    return BytesToHex(proof);
}

// The ids that the proof stands for; none when it does not fit its own header.
std::vector<UniValue> VerifyProof(MerkleBlock& proof, const std::any& context)
{
    std::vector<uint256> txids;
    std::vector<uint32_t> positions;
    if (proof.tree.ExtractMatches(txids, positions) != proof.header.hashMerkleRoot) return {};

    ChainstateManager& chainman = RequireAnyChainman(context);
    const UniqueLock lock{cs_main};
    const CBlockIndex* const block = chainman.m_tree.Find(proof.header.GetHash());
    if (!block || !chainman.ActiveChain().Contains(*block) || block->nTx == 0) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Block not found in chain");
    }
    // Inner nodes could pass for transactions in a tree of another size.
    if (block->nTx != proof.tree.GetTransactionCount()) return {};
    std::vector<UniValue> result;
    for (const uint256& txid : txids) result.emplace_back(txid.ToString());
    return result;
}

RPCHelpMan gettxoutproof()
{
    return {
        "gettxoutproof",
        "\nReturns a hex-encoded proof that \"txid\" was included in a block.\n"
        "\nNOTE: By default this function only works sometimes. This is when there is an\n"
        "unspent output in the utxo for this transaction. To make it always work,\n"
        "you need to maintain a transaction index, using the -txindex command line option or\n"
        "specify the block in which the transaction is included manually (by blockhash).\n",
        {
            {"txids",
             RPCArg::Type::ARR,
             RPCArg::Presence::REQUIRED,
             "The txids to filter",
             {{"txid", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT, "A transaction hash"}}},
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "If specified, looks for txid in the block with this hash"},
        },
        RPCResult{Type::STR, "data", "A string that is a serialized, hex-encoded data for the proof."},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            const std::set<uint256> txids = ReadTxids(call["txids"]);
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const CBlockIndex& entry = FindProofBlock(chainman, txids, call["blockhash"]);
            return ProveInclusion(ReadProofBlock(chainman, entry), txids);
        },
    };
}

RPCHelpMan verifytxoutproof()
{
    return {
        "verifytxoutproof",
        "\nVerifies that a proof points to a transaction in a block, returning the transaction it commits "
        "to\nand throwing an RPC error if the block is not in our best chain\n",
        {{"proof", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
          "The hex-encoded proof generated by gettxoutproof"}},
        RPCResult{Type::ARR,
                  "",
                  "",
                  {{Type::STR_HEX, "txid",
                    "The txid(s) which the proof commits to, or empty array if the proof cannot be "
                    "validated."}}},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            DataStream bytes{ParseHexValue(call["proof"], "proof")};
            MerkleBlock proof;
            bytes >> proof;
            return VerifyProof(proof, call.request.context);
        },
    };
}

} // namespace

void RegisterTxOutProofCommands(RPCCommandTable& table)
{
    static const CRPCCommand COMMANDS[]{
        {"blockchain", &gettxoutproof},
        {"blockchain", &verifytxoutproof},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
