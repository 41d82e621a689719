#include "chain/active_chain.h"
#include "kernel/cs_main.h"
#include "net/peers/peer_manager.h"
#include "node/node_context.h"
#include "rpc/block_descriptions.h"
#include "rpc/block_json.h"
#include "rpc/blockchain.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "serialize/streams.h"
#include "storage/stored_block.h"
#include "util/checks.h"
#include "util/hex.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string>
#include <vector>

using Result = RPCResult::Type;

namespace {

constexpr const char* EXAMPLE_HASH = "\"00000000c937983704a73af28acdec37b049d214adbda81d7e2a3dd146f6ed09\"";

struct BlockAndTip {
    const CBlockIndex& block;
    const CBlockIndex& tip;
};

// Takes cs_main.
BlockAndTip LookUpBlock(ChainstateManager& chainman, const uint256& hash)
{
    const UniqueLock lock{cs_main};
    return {RequireBlockIndex(chainman, hash), *NONFATAL_CHECK(chainman.ActiveTip())};
}

FlatFilePos RequireStored(const node::BlockManager& blockman, const CBlockIndex& entry)
{
    const UniqueLock lock{cs_main};
    RequireBlockDataOnDisk(blockman, entry);
    return entry.DataFilePos();
}

// Where the file is gone, the block may have been pruned in between.
[[noreturn]] void ThrowNotOnDisk() { throw JSONRPCErrorObject(RPC_MISC_ERROR, "Block not found on disk"); }

std::string HeaderHex(const node::BlockManager& blockman, const CBlockIndex& entry)
{
    const std::optional<CBlockHeader> header = blockman.BuildHeader(entry);
    if (!header) {
        const UniqueLock lock{cs_main};
        RequireBlockDataOnDisk(blockman, entry);
        ThrowNotOnDisk();
    }
    DataStream stream;
    stream << *header;
    return BytesToHex(stream);
}

void AddProof(const CBlockHeader& header, const ChainstateManager& chainman, UniValue& object)
{
    if (header.auxpow) object.Add("auxpow", AuxProofToJSON(*header.auxpow, chainman.GetActiveChainstate()));
}

// What a block and its header have in common; the rest of a block comes between the two parts.
std::vector<RPCResult> DescribeHeader(std::vector<RPCResult> sizes, std::vector<RPCResult> transactions)
{
    std::vector<RPCResult> members{
        {Result::STR_HEX, "hash", "the block hash (same as provided)"},
        {Result::NUM, "confirmations",
         "The number of confirmations, or -1 if the block is not on the main chain"},
    };
    const std::vector<RPCResult> identity{
        {Result::NUM, "height", "The block height or index"},
        {Result::NUM, "version", "The block version"},
        {Result::STR_HEX, "versionHex", "The block version formatted in hexadecimal"},
        {Result::STR_HEX, "merkleroot", "The merkle root"},
    };
    const std::vector<RPCResult> rest{
        {Result::TIMESTAMP, "time", std::string{"The block time expressed in "} + UNIX_EPOCH_TIME},
        {Result::TIMESTAMP, "mediantime",
         std::string{"The median block time expressed in "} + UNIX_EPOCH_TIME},
        {Result::NUM, "nonce", "The nonce"},
        {Result::STR_HEX, "bits", "nBits: compact representation of the block difficulty target"},
        {Result::STR_HEX, "target", "The difficulty target"},
        {Result::NUM, "difficulty", "The difficulty"},
        {Result::STR_HEX, "chainwork", "Expected number of hashes required to produce the current chain"},
        {Result::NUM, "nTx", "The number of transactions in the block"},
        {Result::STR_HEX, "previousblockhash", /*is_optional=*/true,
         "The hash of the previous block (if available)"},
        {Result::STR_HEX, "nextblockhash", /*is_optional=*/true, "The hash of the next block (if available)"},
        AuxPowResultDescription(),
    };
    for (const auto& part : {sizes, identity, transactions, rest}) {
        members.insert(members.end(), part.begin(), part.end());
    }
    return members;
}

// What a higher verbosity adds to each transaction.
RPCResult DescribeDetails(int verbosity, std::vector<RPCResult> transaction)
{
    return {"for verbosity = " + std::to_string(verbosity),
            Result::OBJ,
            "",
            "",
            {
                {Result::ELLIPSIS, "", "Same output as verbosity = " + std::to_string(verbosity - 1)},
                {Result::ARR, "tx", "", {{Result::OBJ, "", "", std::move(transaction)}}},
            }};
}

RPCResultSet DescribeBlock()
{
    const std::vector<RPCResult> sizes{
        {Result::NUM, "size", "The block size"},
        {Result::NUM, "strippedsize", "The block size excluding witness data"},
        {Result::NUM, "weight", "The block weight as defined in BIP 141"},
    };
    const std::vector<RPCResult> txids{
        {Result::ARR, "tx", "The transaction ids", {{Result::STR_HEX, "", "The transaction id"}}}};
    return {
        RPCResult{"for verbosity = 0", Result::STR_HEX, "",
                  "A string that is serialized, hex-encoded data for block 'hash'"},
        RPCResult{"for verbosity = 1", Result::OBJ, "", "", DescribeHeader(sizes, txids)},
        DescribeDetails(2,
                        {
                            {Result::ELLIPSIS, "",
                             "The transactions in the format of the getrawtransaction RPC. Different from "
                             "verbosity = 1 \"tx\" result"},
                            {Result::NUM, "fee",
                             std::string{"The transaction fee in "} + COIN_NAME +
                                 ", omitted if block undo data is not available"},
                        }),
        DescribeDetails(3, {PrevoutInputResultDescription()}),
    };
}

std::string BlockHex(const node::BlockManager& blockman, const CBlockIndex& entry)
{
    std::vector<unsigned char> bytes;
    if (!blockman.ReadRawBlock(bytes, RequireStored(blockman, entry))) ThrowNotOnDisk();
    return BytesToHex(bytes);
}

UniValue BlockToJSON(ChainstateManager& chainman, const BlockAndTip& found, int verbosity)
{
    const node::BlockManager& blockman = chainman.m_blockman;
    const std::shared_ptr<StoredBlock> block =
        StoredBlock::Open(blockman, RequireStored(blockman, found.block), found.block.GetBlockHash());
    if (!block) ThrowNotOnDisk();
    const auto tx_verbosity = static_cast<TxVerbosity>(std::min(verbosity, 3) - 1);
    UniValue result = BlockContentsToJSON(blockman, block, found.tip, found.block, tx_verbosity,
                                          chainman.GetConsensus().powTargetLimit);
    AddProof(block->Header(), chainman, result);
    return result;
}

} // namespace

RPCHelpMan getblockhash()
{
    return {
        "getblockhash",
        "\nReturns hash of block in best-block-chain at height provided.\n",
        {
            {"height", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "The height index"},
        },
        RPCResult{Result::STR_HEX, "", "The block hash"},
        BothExamples("getblockhash", "1000"),
        [](const RPCCall& call) -> UniValue {
            const ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const UniqueLock lock{cs_main};
            const CBlockIndex* const block = chainman.ActiveChain()[call.ArgOrDefault<int>("height")];
            if (!block) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Block height out of range");
            return block->GetBlockHash().GetHex();
        },
    };
}

RPCHelpMan getblockheader()
{
    return {
        "getblockheader",
        "\nIf verbose is false, returns a string that is serialized, hex-encoded data for blockheader "
        "'hash'.\n"
        "If verbose is true, returns an Object with information about blockheader <hash>.\n",
        {
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The block hash"},
            {"verbose", RPCArg::Type::BOOL, RPCArg::Default{true},
             "true for a json object, false for the hex-encoded data"},
        },
        {
            RPCResult{"for verbose = true", Result::OBJ, "", "", DescribeHeader({}, {})},
            RPCResult{"for verbose=false", Result::STR_HEX, "",
                      "A string that is serialized, hex-encoded data for block 'hash'"},
        },
        BothExamples("getblockheader", EXAMPLE_HASH),
        [](const RPCCall& call) -> UniValue {
            const uint256 hash = ParseHashValue(call["blockhash"], "hash");
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const auto [block, tip] = LookUpBlock(chainman, hash);
            if (!call.ArgOrDefault<bool>("verbose")) return HeaderHex(chainman.m_blockman, block);

            UniValue result = HeaderIndexToJSON(tip, block, chainman.GetConsensus().powTargetLimit);
            if (const auto header = chainman.m_blockman.BuildHeader(block)) {
                AddProof(*header, chainman, result);
            }
            return result;
        },
    };
}

RPCHelpMan getblock()
{
    return {
        "getblock",
        "\nIf verbosity is 0, returns a string that is serialized, hex-encoded data for block 'hash'.\n"
        "If verbosity is 1, returns an Object with information about block <hash>.\n"
        "If verbosity is 2, returns an Object with information about block <hash> and information about "
        "each transaction.\n"
        "If verbosity is 3, returns an Object with information about block <hash> and information about "
        "each transaction, including prevout information for inputs (only for unpruned blocks in the "
        "current best chain).\n",
        {
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The block hash"},
            {"verbosity|verbose", RPCArg::Type::NUM, RPCArg::Default{1},
             "0 for hex-encoded data, 1 for a JSON object, 2 for JSON object with transaction data, and 3 "
             "for JSON object with transaction data including prevout information for inputs",
             RPCArgSettings{.no_type_check = true}},
        },
        DescribeBlock(),
        BothExamples("getblock", EXAMPLE_HASH),
        [](const RPCCall& call) -> UniValue {
            const uint256 hash = ParseHashValue(call["blockhash"], "blockhash");
            const int verbosity = ParseVerbosityValue(call["verbosity"], /*default_verbosity=*/1,
                                                      /*allow_bool=*/true);
            ChainstateManager& chainman = RequireAnyChainman(call.request.context);
            const BlockAndTip found = LookUpBlock(chainman, hash);
            if (verbosity <= 0) return BlockHex(chainman.m_blockman, found.block);
            return BlockToJSON(chainman, found, verbosity);
        },
    };
}

namespace {

UniValue FetchBlockFromPeer(const RPCCall& call)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    ChainstateManager& chainman = RequireChainman(node);
    PeerManager& peerman = RequirePeerman(node);
    const uint256 hash = ParseHashValue(call["blockhash"], "blockhash");
    const auto peer_id = call.ArgOrDefault<NodeId>("peer_id");

    const CBlockIndex* block;
    {
        const UniqueLock lock{cs_main};
        block = chainman.m_tree.Find(hash);
        if (!block) throw JSONRPCErrorObject(RPC_MISC_ERROR, "Block header missing");
        // Blocks above the tip must arrive in the order of validation, or pruning loses them.
        if (chainman.m_blockman.IsPruneMode() && chainman.ActiveChain().Height() < block->nHeight) {
            throw JSONRPCErrorObject(RPC_MISC_ERROR,
                                     "In prune mode, only blocks that the node has already synced "
                                     "previously can be fetched from a peer");
        }
        if (block->nStatus & BLOCK_HAVE_DATA) {
            throw JSONRPCErrorObject(RPC_MISC_ERROR, "Block already downloaded");
        }
    }
    if (std::optional<std::string> problem = peerman.FetchBlock(peer_id, *block)) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, std::move(*problem));
    }
    return UniValue::Object();
}

} // namespace

RPCHelpMan getblockfrompeer()
{
    return {
        "getblockfrompeer",
        "\nAttempt to fetch block from a given peer.\n\n"
        "We must have the header for this block, e.g. using submitheader.\n"
        "The block will not have any undo data which can limit the usage of the block data in a context "
        "where the undo data is needed.\n"
        "Subsequent calls for the same block may cause the response from the previous peer to be ignored.\n"
        "Peers generally ignore requests for a stale block that they never fully verified, or one that is "
        "more than a month old.\n"
        "When a peer does not respond with a block, we will disconnect.\n"
        "Note: The block could be re-pruned as soon as it is received.\n\n"
        "Returns an empty JSON object if the request was successfully scheduled.",
        {
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
             "The block hash to try to fetch"},
            {"peer_id", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED,
             "The peer to fetch it from (see getpeerinfo for peer IDs)"},
        },
        ObjectResult({}),
        RPCExampleText{FormatCliExample("getblockfrompeer", std::string{EXAMPLE_HASH} + " 0") +
                       FormatRpcCurlExample("getblockfrompeer", std::string{EXAMPLE_HASH} + ", 0")},
        FetchBlockFromPeer,
    };
}
