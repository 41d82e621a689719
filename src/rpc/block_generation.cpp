#include "address/address_text.h"
#include "codec/hex_decoding.h"
#include "consensus/proof_of_work.h"
#include "mempool/mempool.h"
#include "node/mining_interface.h"
#include "node/node_context.h"
#include "primitives/nonce_hasher.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/mining.h"
#include "rpc/node_access.h"
#include "script/descriptor/descriptor.h"
#include "serialize/streams.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/interrupts.h"
#include "validation/chainstate_manager.h"

#include <cstdint>
#include <limits>
#include <memory>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

constexpr uint64_t DEFAULT_MAX_TRIES = 1'000'000;

enum class GrindOutcome {
    SOLVED,
    NO_NONCE_LEFT,
    GAVE_UP, // out of tries, or the node is about to stop
};

// Gives the block its merkle root, and a nonce that solves it. Every nonce costs a try.
GrindOutcome GrindBlock(CBlock& block, uint64_t& tries, const ChainstateManager& chainman)
{
    RecomputeBlockMerkleRoot(block);
    const std::optional<arith_uint256> target =
        NONFATAL_CHECK(DeriveTarget(block.nBits, chainman.GetConsensus().powTargetLimit));
    NonceHasher hasher{block};
    while (tries > 0 && block.nNonce < std::numeric_limits<uint32_t>::max() && !chainman.m_interrupt &&
           hasher.HashWith(block.nNonce) > *target) {
        ++block.nNonce;
        --tries;
    }
    if (tries == 0 || chainman.m_interrupt) return GrindOutcome::GAVE_UP;
    if (block.nNonce == std::numeric_limits<uint32_t>::max()) return GrindOutcome::NO_NONCE_LEFT;
    return GrindOutcome::SOLVED;
}

bool IsKnown(const ChainstateManager& chainman, const CBlock& block)
{
    const UniqueLock lock{cs_main};
    return chainman.m_tree.Find(block.GetHash());
}

// Right after a block was invalidated, it would come out again.
GrindOutcome GrindNewBlock(CBlock& block, uint64_t& tries, const ChainstateManager& chainman)
{
    GrindOutcome outcome = GrindBlock(block, tries, chainman);
    while (outcome == GrindOutcome::SOLVED && IsKnown(chainman, block)) {
        ++block.nNonce;
        outcome = GrindBlock(block, tries, chainman);
    }
    return outcome;
}

void ProcessSolvedBlock(ChainstateManager& chainman, CBlock block)
{
    if (!chainman.ProcessNewBlock(std::make_shared<const CBlock>(std::move(block)), /*force_processing=*/true,
                                  /*min_pow_checked=*/true, /*new_block=*/nullptr)) {
        throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "ProcessNewBlock, block not accepted");
    }
}

UniValue GenerateBlocks(const RPCCall& call, const CScript& output_script, int count, uint64_t tries)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    ChainstateManager& chainman = RequireChainman(node);
    interfaces::Mining& miner = RequireMining(node);

    UniValue hashes = UniValue::Array();
    while (count > 0 && !chainman.m_interrupt) {
        const std::unique_ptr<interfaces::BlockTemplate> block_template =
            miner.createNewBlock({.coinbase_output_script = output_script});
        NONFATAL_CHECK(block_template);
        CBlock block = block_template->block();
        const GrindOutcome outcome = GrindNewBlock(block, tries, chainman);
        if (outcome == GrindOutcome::GAVE_UP) break;
        if (outcome == GrindOutcome::NO_NONCE_LEFT) continue;
        hashes.Append(block.GetHash().ToString());
        ProcessSolvedBlock(chainman, std::move(block));
        --count;
    }
    return hashes;
}

// None, with the parser's error, for a text that is no descriptor.
std::optional<CScript> ScriptOfDescriptor(const std::string& text, std::string& error)
{
    FlatSigningProvider provider;
    const auto descriptors = ParseDescriptorString(text, provider, error);
    if (descriptors.empty()) return std::nullopt;
    std::vector<CScript> scripts;
    if (descriptors.size() > 1 || descriptors.front()->IsRange()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "The descriptor must stand for a single output");
    }
    if (!descriptors.front()->ExpandAt(0, provider, scripts, provider)) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 "Cannot derive script without private keys: '" + text + "'");
    }
    if (scripts.size() != 1) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "The descriptor must stand for a single output");
    }
    return scripts.front();
}

CScript ScriptOfOutput(const std::string& text)
{
    std::string error;
    if (std::optional<CScript> script = ScriptOfDescriptor(text, error)) return *std::move(script);
    const TxDestination destination = ParseAddress(text);
    if (!DestinationHasAddress(destination)) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Error: Invalid address or descriptor");
    }
    return ScriptForDestination(destination);
}

TransactionRef ReadBlockTransaction(const std::string& text, const CTxMemPool& mempool)
{
    if (const std::optional<uint256> txid = ParseUint256Hex(text)) {
        if (TransactionRef tx = mempool.get(*txid)) return tx;
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 tinyformat::formatString("Transaction %s not in mempool.", text));
    }
    CMutableTransaction tx;
    if (!DecodeTransactionHex(tx, text)) {
        throw JSONRPCErrorObject(
            RPC_DESERIALIZATION_ERROR,
            tinyformat::formatString(
                "Transaction decode failed for %s. Make sure the tx has at least one input.", text));
    }
    return MakeTransactionRef(std::move(tx));
}

void RequireValidBlock(ChainstateManager& chainman, const CBlock& block)
{
    const UniqueLock lock{cs_main};
    Chainstate& chainstate = chainman.GetActiveChainstate();
    CBlockIndex* const tip = chainstate.m_chain.Tip();
    BlockValidationState state;
    if (tip->GetBlockHash() != block.hashPrevBlock) {
        // Another block came in since the template was made.
        state.Invalid(BlockValidationResult::BLOCK_INVALID_PREV, "inconclusive-not-best-prevblk");
    } else if (TestBlockValidity(state, chainstate, block, tip, /*check_pow=*/false,
                                 /*check_merkle_root=*/false)) {
        return;
    }
    throw JSONRPCErrorObject(RPC_VERIFY_ERROR,
                             tinyformat::formatString("TestBlockValidity failed: %s", state.ToString()));
}

UniValue GenerateBlock(const RPCCall& call, const CScript& output_script, bool submit)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    ChainstateManager& chainman = RequireChainman(node);
    const CTxMemPool& mempool = RequireMemPool(node);
    std::vector<TransactionRef> transactions;
    for (const UniValue& text : call["transactions"].get_array()) {
        transactions.push_back(ReadBlockTransaction(text.get_str(), mempool));
    }
    const std::unique_ptr<interfaces::BlockTemplate> block_template =
        RequireMining(node).createNewBlock({.use_mempool = false, .coinbase_output_script = output_script});
    NONFATAL_CHECK(block_template);
    CBlock block = block_template->block();
    NONFATAL_CHECK(block.vtx.size() == 1);
    block.vtx.insert(block.vtx.end(), transactions.begin(), transactions.end());
    RequireValidBlock(chainman, block);

    uint64_t tries = DEFAULT_MAX_TRIES;
    if (GrindNewBlock(block, tries, chainman) != GrindOutcome::SOLVED) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "Failed to make block.");
    }
    UniValue result = UniValue::Object();
    result.Add("hash", block.GetHash().ToString());
    if (submit) {
        ProcessSolvedBlock(chainman, std::move(block));
    } else {
        DataStream bytes;
        bytes << WithParams(WITH_WITNESS, block);
        result.Add("hex", BytesToHex(bytes));
    }
    return result;
}

RPCArg MaxTriesArgument()
{
    return {"maxtries", RPCArg::Type::NUM, RPCArg::Default{DEFAULT_MAX_TRIES},
            "How many nonces to try at most."};
}

RPCResult BlockHashesResult()
{
    return {Type::ARR,
            "",
            "The blocks in the order in which they were made",
            {{Type::STR_HEX, "", "block hash"}}};
}

} // namespace

RPCHelpMan generatetoaddress()
{
    return {
        "generatetoaddress",
        "\nMines blocks whose coins go to an address, and returns their hashes.\n",
        {
            {"nblocks", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "Number of blocks to generate."},
            {"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The address to send the newly generated coins to."},
            MaxTriesArgument(),
        },
        BlockHashesResult(),
        RPCExampleText{"\nMine 11 blocks for myaddress\n" +
                       FormatCliExample("generatetoaddress", "11 \"myaddress\"")},
        [](const RPCCall& call) {
            const TxDestination destination = ParseAddress(call.ArgOrDefault<std::string>("address"));
            if (!DestinationHasAddress(destination)) {
                throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Error: Invalid address");
            }
            return GenerateBlocks(call, ScriptForDestination(destination), call.ArgOrDefault<int>("nblocks"),
                                  call.ArgOrDefault<uint64_t>("maxtries"));
        },
    };
}

RPCHelpMan generatetodescriptor()
{
    return {
        "generatetodescriptor",
        "\nMines blocks whose coins go to a descriptor's output, and returns their hashes.\n",
        {
            {"num_blocks", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "Number of blocks to generate."},
            {"descriptor", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The descriptor to send the newly generated coins to."},
            MaxTriesArgument(),
        },
        BlockHashesResult(),
        RPCExampleText{"\nMine 11 blocks for mydescriptor\n" +
                       FormatCliExample("generatetodescriptor", "11 \"mydescriptor\"")},
        [](const RPCCall& call) {
            std::string error;
            const std::optional<CScript> script =
                ScriptOfDescriptor(call.ArgOrDefault<std::string>("descriptor"), error);
            if (!script) throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, error);
            return GenerateBlocks(call, *script, call.ArgOrDefault<int>("num_blocks"),
                                  call.ArgOrDefault<uint64_t>("maxtries"));
        },
    };
}

RPCHelpMan generateblock()
{
    return {
        "generateblock",
        "Mine a set of ordered transactions to a specified address or descriptor and return the block hash.",
        {
            {"output", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The address or descriptor to send the newly generated quorvane to."},
            {"transactions",
             RPCArg::Type::ARR,
             RPCArg::Presence::REQUIRED,
             "An array of hex strings which are either txids or raw transactions.\n"
             "Txids must reference transactions currently in the mempool.\n"
             "All transactions must be valid and in valid order, otherwise the block will be rejected.",
             {{"rawtx/txid", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT, ""}}},
            {"submit", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Whether to submit the block before the RPC call returns or to return it as hex."},
        },
        ObjectResult({
            {Type::STR_HEX, "hash", "hash of generated block"},
            {Type::STR_HEX, "hex", true, "hex of generated block, only present when submit=false"},
        }),
        RPCExampleText{"\nMine two transactions for myaddress\n" +
                       FormatCliExample("generateblock", R"("myaddress" '["rawtx", "mempool_txid"]')")},
        [](const RPCCall& call) {
            return GenerateBlock(call, ScriptOfOutput(call.ArgOrDefault<std::string>("output")),
                                 call.ArgOrDefault<bool>("submit"));
        },
    };
}

RPCHelpMan generate()
{
    return {
        "generate",
        "has been replaced by the -generate cli option. Refer to -help for more information.",
        {},
        {},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            throw JSONRPCErrorObject(RPC_METHOD_NOT_FOUND, call.method.HelpText());
        },
    };
}
