/*
 * Builds and checks Merkle proofs that transactions are in a block. gettxoutproof turns the ids
 * into a set, finds one block for them, reads it from disk and writes the proof as hex.
 * verifytxoutproof goes the other way: it recomputes the root from the proof, compares it with the
 * header and then looks that header up in the active chain. cs_main is released before a block is
 * read from disk.
 */
#include "rpc/inclusion_proofs.h"

#include "chain/coins.h"
#include "filters/merkle_block.h"
#include "index/transaction_index.h"
#include "node/node_context.h"
#include "node/transaction_broadcast.h"
#include "rpc/block_json.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/rpc_server.h"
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

// The set it returns is never empty, which FindProofBlock needs for txids.begin(). It is sorted by
// hash, so its first element need not be the first that the caller wrote. A repeated id is an
// error and is not silently dropped.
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
const CBlockIndex* FindBlockByCoins(ChainstateManager& chainman, const std::set<uint256>& txids,
                                    const RPCServer& server)
{
    // To try all outputs that a transaction might have takes seconds. Others get the lock in between.
    constexpr uint32_t OUTPUTS_AT_ONCE = 1'000;
    for (const uint256& txid : txids) {
        // The rounds start at output 0, 1000, 2000 and so on, below MAX_OUTPUTS_OF_TX. A
        // transaction with all outputs spent costs the full walk before the next id gets its turn.
        for (uint32_t first = 0; first < MAX_OUTPUTS_OF_TX; first += OUTPUTS_AT_ONCE) {
            server.ThrowIfInterrupted();
            cs_main.LetWaitersIn();
            const UniqueLock lock{cs_main};
            // Fetched again in each round, because the chain may change while the lock is free.
            Chainstate& chainstate = chainman.GetActiveChainstate();
            const UnspentCoin& coin =
                FindAnyCoinOfTx(chainstate.CoinsTip(), txid, first, first + OUTPUTS_AT_ONCE);
            // A coin's height is that of the block that created it, and coins and chain come from
            // one chainstate under one lock. A coin with nHeight 120 therefore gives the block at
            // height 120 of that same chain.
            if (!coin.IsSpent()) return chainstate.m_chain[coin.nHeight];
        }
    }
    return nullptr;
}

// Null when the index is off or does not know the transaction.
const CBlockIndex* FindBlockByIndex(const ChainstateManager& chainman, const uint256& txid)
{
    uint256 block_hash;
    const TransactionRef tx =
        node::FindTransaction(/*block=*/nullptr, /*mempool=*/nullptr, txid, block_hash, chainman.m_blockman);
    if (!tx || block_hash.IsNull()) return nullptr;
    if (const CBlockIndex* block = FindBlock(chainman, block_hash)) return block;
    throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "Transaction index corrupt");
}

// Takes the caller's block if one is named; else tries the index, the unspent outputs and the
// index again. Asking the index about one id is enough, as a proof covers a single block. Whether
// all ids are in the block is left to ProveInclusion.
const CBlockIndex& FindProofBlock(ChainstateManager& chainman, const std::set<uint256>& txids,
                                  const UniValue& block_hash, const RPCServer& server)
{
    if (!block_hash.IsNull()) {
        if (const CBlockIndex* block = FindBlock(chainman, ParseHashValue(block_hash, "blockhash"))) {
            return *block;
        }
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Block not found");
    }
    // An index that is up to date answers at once.
    const bool ask_index = g_transaction_index && g_transaction_index->BlockUntilSyncedToCurrentChain();
    const CBlockIndex* block = ask_index ? FindBlockByIndex(chainman, *txids.begin()) : nullptr;
    if (!block) block = FindBlockByCoins(chainman, txids, server);
    // An index that is still catching up was passed over above, but may already hold this
    // transaction.
    if (!block) block = FindBlockByIndex(chainman, *txids.begin());
    if (block) return *block;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Transaction not yet in block");
}

CBlock ReadProofBlock(const ChainstateManager& chainman, const CBlockIndex& entry)
{
    {
        // Covers just the check, so that others need not wait for the disk. If the data goes away
        // in between, ReadBlock fails and the error below is thrown.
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
    // Ids within a block are distinct, so the count reaches the size of the set only when each id
    // was found. With three ids asked for and two in the block, 2 differs from 3 and no proof is
    // made.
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
    // ExtractMatches fills `txids` while it recomputes the root, so the ids mean nothing until the
    // roots have been compared. `positions` is here only because the call demands it.
    if (proof.tree.ExtractMatches(txids, positions) != proof.header.hashMerkleRoot) return {};

    ChainstateManager& chainman = RequireAnyChainman(context);
    const UniqueLock lock{cs_main};
    const CBlockIndex* const block = chainman.m_tree.Find(proof.header.GetHash());
    // An nTx of 0 means that the block's transactions have not been received, which leaves no
    // count to hold against the proof's below. The header does not commit to a count, so the
    // node's own number decides.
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
            const RPCServer& server = *EnsureAnyNodeContext(call.request.context).rpc_server;
            const CBlockIndex& entry = FindProofBlock(chainman, txids, call["blockhash"], server);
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
    // Static, because the table is handed the addresses of the entries, which have to outlive this
    // call.
    static const CRPCCommand COMMANDS[]{
        {"blockchain", &gettxoutproof},
        {"blockchain", &verifytxoutproof},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
