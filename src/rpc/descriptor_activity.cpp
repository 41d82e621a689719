/*
 * Finds the spends and receipts of a set of scripts in chosen blocks and, if asked, in the
 * mempool. The handler resolves the block hashes first, expands the scan objects into scripts, and
 * then feeds transactions to one ActivityList, which filters them and collects the events. An
 * input names just an outpoint, so the spent amount and script must come from elsewhere: undo data
 * for blocks, the coins view or a parent transaction for the mempool. Confirmed events come before
 * unconfirmed ones, and the list is emptied into the result at the end.
 */
#include "chain/active_chain.h"
#include "codec/json_encoding.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "node/node_context.h"
#include "primitives/salted_hashers.h"
#include "rpc/block_descriptions.h"
#include "rpc/block_json.h"
#include "rpc/blockchain.h"
#include "rpc/blockchain_methods.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/node_access.h"
#include "script/signing/provider.h"
#include "util/checks.h"
#include "validation/chainstate_manager.h"

#include <optional>
#include <set>
#include <stdexcept>
#include <string>
#include <unordered_set>
#include <vector>

using Result = RPCResult::Type;

namespace {

using BlockSet = std::set<const CBlockIndex*, BlockIndexHeightOrder>;

// All must be in the active chain. Takes cs_main.
BlockSet ReadBlocks(const UniValue& hashes, ChainstateManager& chainman)
{
    // Being a set, it drops repeated hashes, so a block named twice is reported once. Its
    // ordering, not that of the argument, decides the order of the events. Active chain blocks
    // have distinct heights, so ordering by height does not merge different blocks.
    BlockSet blocks;
    // Held over the whole loop, so that all hashes are judged against the same chain. It is
    // released on return, before the slow reading of blocks starts.
    const UniqueLock lock{cs_main};
    for (const UniValue& hash : hashes.get_array()) {
        const CBlockIndex& block = RequireBlockIndex(chainman, ParseHashValue(hash, "blockhash"));
        if (!chainman.ActiveChain().Contains(block)) {
            // One such hash fails the whole call; no partial set is returned.
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Block is not in main chain");
        }
        blocks.insert(&block);
    }
    return blocks;
}

// Lists what happens to the outputs of some scripts.
class ActivityList
{
public:
    // One scan object may expand to many scripts, as a ranged descriptor does. Scripts that
    // several objects share are stored once, so they do not cause duplicate events. The provider
    // is needed for the expansion alone and is dropped after each object.
    ActivityList(const UniValue& scan_objects, const RPCServer& server)
    {
        for (const UniValue& scan_object : scan_objects.get_array()) {
            FlatSigningProvider provider;
            for (CScript& script : EvalDescriptorStringOrObjectValue(scan_object, provider, server)) {
                m_scripts.insert(std::move(script));
            }
        }
    }

    // The block is null for an unconfirmed transaction.
    void AddSpend(const CTransaction& tx, size_t input, const CTxOut& spent, const CBlockIndex* block)
    {
        // The lookup compares the complete output script, and it comes first because most of the
        // work below would be wasted on outputs nobody asked about.
        if (!m_scripts.contains(spent.scriptPubKey)) return;
        const COutPoint& outpoint = tx.vin[input].prevout;
        UniValue event = BeginEvent("spend", spent, block);
        event.Add("spend_txid", tx.GetHash().GetHex());
        event.Add("spend_vin", input);
        event.Add("prevout_txid", outpoint.hash.GetHex());
        event.Add("prevout_vout", outpoint.n);
        event.Add("prevout_spk", DescribeScript(spent.scriptPubKey));
        m_events.Append(std::move(event));
    }

    void AddReceipts(const CTransaction& tx, const CBlockIndex* block)
    {
        // Each matching output gives its own event: a transaction that pays a watched script at
        // outputs 0 and 2 adds two receipts with the same txid.
        for (size_t i = 0; i < tx.vout.size(); ++i) {
            const CTxOut& output = tx.vout[i];
            if (!m_scripts.contains(output.scriptPubKey)) continue;
            UniValue event = BeginEvent("receive", output, block);
            event.Add("txid", tx.GetHash().GetHex());
            event.Add("vout", i);
            event.Add("output_spk", DescribeScript(output.scriptPubKey));
            m_events.Append(std::move(event));
        }
    }

    // Moves the events out, so call it once, after the last Add call.
    UniValue Take() { return std::move(m_events); }

private:
    // Starts the fields that both kinds of event share. Without a block, the hash and height are
    // left out rather than set to null, which matches their optional entries in DescribeEvent.
    static UniValue BeginEvent(const char* type, const CTxOut& output, const CBlockIndex* block)
    {
        UniValue event = UniValue::Object();
        event.Add("type", type);
        event.Add("amount", AmountToUniv(output.nValue));
        if (block) {
            event.Add("blockhash", block->GetBlockHash().GetHex());
            event.Add("height", block->nHeight);
        }
        return event;
    }
    static UniValue DescribeScript(const CScript& script)
    {
        UniValue object = UniValue::Object();
        ScriptPubKeyToJson(script, object, /*include_hex=*/true, /*include_address=*/true);
        return object;
    }

    // Scripts to watch for; filled by the constructor and not changed afterwards.
    std::unordered_set<CScript, SipKeyedHasher> m_scripts;
    // Events in the order they were added; within a transaction, spends come before receipts.
    UniValue m_events{UniValue::Array()};
};

// Needs both the block and its undo data on disk, since the block itself does not hold the outputs
// it spends.
void AddBlockActivity(ActivityList& activity, const node::BlockManager& blockman, const CBlockIndex& entry)
{
    const CBlock block = ReadBlockForRPC(blockman, entry);
    const CBlockUndo undo = ReadUndoForRPC(blockman, entry);
    for (size_t i = 0; i < block.vtx.size(); ++i) {
        const CTransaction& tx = *block.vtx[i];
        // The coinbase test in the loop condition skips the inputs alone; the outputs of a
        // coinbase are still checked for receipts below.
        for (size_t input = 0; !tx.IsCoinBase() && input < tx.vin.size(); ++input) {
            // Undo data has no entry for the coinbase, so its index runs one behind: input 2 of
            // transaction 1 is found at transactions.at(0).spent_coins.at(2). The skipped coinbase
            // sits at index 0, so i - 1 does not wrap around. If undo data and block disagree in
            // size, at() throws instead of reading past the end.
            const UnspentCoin& coin = undo.transactions.at(i - 1).spent_coins.at(input);
            activity.AddSpend(tx, input, coin.out, &entry);
        }
        activity.AddReceipts(tx, &entry);
    }
}

// The output that an unconfirmed transaction spends.
CTxOut FindSpentOutput(const COutPoint& outpoint, const CCoinsViewCache& coins, const CTxMemPool& mempool)
{
    // Confirmed outputs are found here. The coin is a local copy, so its output can be moved out.
    if (std::optional<UnspentCoin> coin = coins.LookupCoin(outpoint)) return std::move(coin->out);
    // An output that is not in the coins view must come from another mempool transaction. This
    // relies on the caller holding both locks; a missing parent is then an internal error, not a
    // wrong argument.
    const TransactionRef parent = NONFATAL_CHECK(mempool.get(outpoint.hash));
    if (outpoint.n >= parent->vout.size()) throw std::runtime_error("Invalid output index");
    return parent->vout[outpoint.n];
}

void AddMempoolActivity(ActivityList& activity, const CTxMemPool& mempool, ChainstateManager& chainman)
{
    // Both locks stay held for the whole walk so that the chain tip and the mempool agree. If a
    // block could connect midway, a parent might leave the mempool after the coins were looked up,
    // and its output would be found in neither place. Keep cs_main first: taking the two in
    // opposite orders in different threads can deadlock.
    const UniqueLock main_lock{cs_main};
    const UniqueLock lock{mempool.cs_mempool};
    // A temporary layer over the tip's coins for lookups; nothing here flushes it back.
    const CCoinsViewCache coins{&chainman.GetActiveChainstate().CoinsTip()};
    for (const CTxMemPoolEntry* entry : mempool.GetSortedEntries()) {
        const CTransaction& tx = entry->GetTx();
        // No coinbase test as in AddBlockActivity, because a coinbase is not accepted into the
        // mempool.
        for (size_t input = 0; input < tx.vin.size(); ++input) {
            activity.AddSpend(tx, input, FindSpentOutput(tx.vin[input].prevout, coins, mempool), nullptr);
        }
        activity.AddReceipts(tx, nullptr);
    }
}

// The shared members mirror BeginEvent, and the details must mirror what AddSpend or AddReceipts
// adds after it. The amount description is appended directly to the coin name, so it has to start
// with a space.
RPCResult DescribeEvent(const char* type, const char* amount_description, std::vector<RPCResult> details)
{
    std::vector<RPCResult> members{
        {Result::STR, "type", std::string{"always '"} + type + "'"},
        {Result::AMOUNT, "amount", std::string{"The total amount in "} + COIN_NAME + amount_description},
        {Result::STR_HEX, "blockhash", /*is_optional=*/true,
         "The blockhash of the transaction (omitted if unconfirmed)"},
        {Result::NUM, "height", /*is_optional=*/true, "Height of the transaction (omitted if unconfirmed)"},
    };
    members.insert(members.end(), details.begin(), details.end());
    return {Result::OBJ, "", "", std::move(members)};
}

// The two entries are alternative shapes for an element, not a fixed pair: the array can hold
// either kind in any number. That is why type checking is turned off for it.
RPCResult DescribeActivity()
{
    return {
        Result::ARR,
        "activity",
        "events",
        {
            DescribeEvent("spend", " of the spent output",
                          {
                              {Result::STR_HEX, "spend_txid", "The txid of the spending transaction"},
                              {Result::NUM, "spend_vin", "The input index of the spend"},
                              {Result::STR_HEX, "prevout_txid", "The txid of the prevout"},
                              {Result::NUM, "prevout_vout", "The vout of the prevout"},
                              {Result::OBJ, "prevout_spk", "", ScriptPubKeyToJSON()},
                          }),
            DescribeEvent("receive", " of the new output",
                          {
                              {Result::STR_HEX, "txid", "The txid of the receiving transaction"},
                              {Result::NUM, "vout", "The vout of the receiving output"},
                              {Result::OBJ, "output_spk", "", ScriptPubKeyToJSON()},
                          }),
        },
        /*no_type_check=*/true,
    };
}

} // namespace

RPCHelpMan getdescriptoractivity()
{
    RPCArg scan_objects = ScanObjectsArgument();
    return {
        "getdescriptoractivity",
        "\nGet spend and receive activity associated with a set of descriptors for a set of blocks. This "
        "command pairs well with the `relevant_blocks` output of `scanblocks()`.\n"
        "This call may take several minutes. If you encounter timeouts, try specifying no RPC timeout "
        "(quorvane-cli -rpcclienttimeout=0)",
        {
            {"blockhashes",
             RPCArg::Type::ARR,
             RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "The list of blockhashes to examine for activity. Order doesn't matter. Must be along main "
             "chain or an error is thrown.\n",
             {{"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
               "A valid blockhash"}}},
            std::move(scan_objects),
            {"include_mempool", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Whether to include unconfirmed activity"},
        },
        ObjectResult({DescribeActivity()}),
        RPCExampleText{
            FormatCliExample("getdescriptoractivity",
                             "'[\"000000000000000000001347062c12fded7c528943c8ce133987e2e2f5a840ee\"]' "
                             "'[\"addr(2ND8PB9RrfCaAcjfjP1Y6nAgFd9zWHYX4DN)\"]'")},
        [](const RPCCall& call) -> UniValue {
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            ChainstateManager& chainman = RequireChainman(node);
            // Resolved before the descriptors are expanded and before blocks are read, so a wrong
            // hash fails the call early.
            const BlockSet blocks = ReadBlocks(call["blockhashes"], chainman);
            ActivityList activity{call["scanobjects"], *node.rpc_server};
            for (const CBlockIndex* block : blocks) {
                // Checked between blocks, so a long scan can be stopped by an exception without
                // waiting for the remaining blocks.
                node.rpc_server->ThrowIfInterrupted();
                AddBlockActivity(activity, chainman.m_blockman, *block);
            }
            // The mempool is required inside this branch, so a call that declines unconfirmed
            // activity does not depend on one.
            if (call.ArgOrDefault<bool>("include_mempool")) {
                AddMempoolActivity(activity, RequireMemPool(node), chainman);
            }
            UniValue result = UniValue::Object();
            result.Add("activity", activity.Take());
            return result;
        },
    };
}
