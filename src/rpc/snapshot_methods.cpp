/*
 * Writes the set of unspent coins to a snapshot file and loads such a file into a chainstate. A
 * dump picks a target block and, if that is not the tip, pauses the network, invalidates the block
 * after the target, writes the coins and then restores chain and mempool, also after a failure.
 * The coins go to a temporary file that takes its final name only when complete. Dumps run one at
 * a time, and cs_main is held only for short steps, so the tip is checked again before the coins
 * are read. Loading hands the opened file to the chainstate manager and then changes the services
 * the node announces.
 */
#include "chain/active_chain.h"
#include "chain/coin_format.h"
#include "chain/coin_groups.h"
#include "common/args.h"
#include "common/config_file.h"
#include "kernel/cs_main.h"
#include "logging/logger.h"
#include "logging/timer.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "node/node_context.h"
#include "rpc/blockchain.h"
#include "rpc/blockchain_methods.h"
#include "rpc/chain_control.h"
#include "rpc/framework/help_text.h"
#include "rpc/node_access.h"
#include "serialize/file_streams.h"
#include "serialize/streams.h"
#include "storage/coin_statistics.h"
#include "storage/utxo_snapshot.h"
#include "system/files.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/locks.h"
#include "util/paths.h"
#include "validation/chainstate_manager.h"
#include "validation/transaction_acceptance.h"

#include <algorithm>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

using Result = RPCResult::Type;

namespace {

// A threshold for writing and not a limit: the buffer is tested after a whole group of coins was
// added, so it can grow somewhat past this.
constexpr size_t WRITE_BUFFER_BYTES = 1 << 20;

// Keeps peers away while the chain is older than they would expect.
class NetworkPauseGuard
{
public:
    // The network is paused for as long as this object lives, and resumes when the scope is left
    // by a return or by an exception.
    explicit NetworkPauseGuard(CConnman& connman) : m_connman{connman} { m_connman.PauseNetwork(); }
    ~NetworkPauseGuard() { m_connman.ResumeNetwork(); }
    NetworkPauseGuard(const NetworkPauseGuard&) = delete;
    NetworkPauseGuard& operator=(const NetworkPauseGuard&) = delete;

private:
    CConnman& m_connman;
};

// Turns a caught exception into text for the log. RPC errors are thrown as UniValue objects, so
// their "message" is used if it is a string, and otherwise the whole object as JSON. The pointer
// must not be null, and an exception of another type passes through to the caller.
std::string DescribeFailure(const std::exception_ptr& failure)
{
    try {
        std::rethrow_exception(failure);
    } catch (const UniValue& error) {
        return error["message"].IsString() ? error["message"].get_str() : error.Write();
    } catch (const std::exception& error) {
        return error.what();
    }
}

// Lets a node that is killed during a rollback come back to its best chain.
class OffDiskGuard
{
public:
    OffDiskGuard(ChainstateManager& chainman, const uint256& block) : m_tree{chainman.m_tree}
    {
        const UniqueLock lock{cs_main};
        // Once they are barred, the blocks can no longer be written.
        if (!chainman.m_blockman.WriteDirtyBlockIndex()) {
            // A throw from here leaves nothing to undo: the destructor does not run, and the tree
            // has not been changed yet.
            throw JSONRPCErrorObject(RPC_DATABASE_ERROR, "Unable to write the block index to disk");
        }
        // The block has to be known to the tree, since a null pointer is what the destructor
        // passes to end this mode.
        m_tree.KeepFailuresOffDisk(m_tree.Find(block));
    }
    // Must run after the invalidation has been taken back, as failures may be written again from
    // here on. RunRolledBack ensures this by creating the guard first and returning to the best
    // chain before it leaves.
    ~OffDiskGuard()
    {
        const UniqueLock lock{cs_main};
        m_tree.KeepFailuresOffDisk(nullptr);
    }
    OffDiskGuard(const OffDiskGuard&) = delete;
    OffDiskGuard& operator=(const OffDiskGuard&) = delete;

private:
    BlockTree& m_tree;
};

// What is in the mempool now. On an older chain much of it is not valid, and is given up: wallets then hold
// the payments for abandoned.
class MempoolMemory
{
public:
    // Has to be created before the rollback starts, because it copies the contents as they are at
    // that moment.
    explicit MempoolMemory(CTxMemPool& mempool)
        : m_mempool{mempool}, m_transactions{mempool.AllEntryInfo()}, m_unbroadcast{
                                                                          mempool.GetUnbroadcastTxs()}
    {
    }

    void Restore(ChainstateManager& chainman) const
    {
        // Transactions are offered one by one in the saved order, so a parent has to come before
        // its children. The lock is taken anew for each one, which lets other threads in between.
        // The result is not looked at: what is no longer accepted stays out.
        for (const MempoolTxInfo& info : m_transactions) {
            const UniqueLock lock{cs_main};
            if (m_mempool.exists(GenTxid::Txid(info.tx->GetHash()))) continue;
            // Some paid enough only together with others.
            AcceptToMemoryPool(chainman.GetActiveChainstate(), info.tx, info.time, /*bypass_limits=*/true,
                               /*test_accept=*/false);
        }
        // The marks are set after the loop, when the transactions that could return are back in
        // the pool.
        for (const uint256& txid : m_unbroadcast) m_mempool.AddUnbroadcastTx(txid);
    }

private:
    CTxMemPool& m_mempool;
    const std::vector<MempoolTxInfo> m_transactions;
    const std::set<uint256> m_unbroadcast;
};

// Runs the action on the chain as it was before the barred block.
UniValue RunRolledBack(ChainstateManager& chainman, CTxMemPool& mempool, const uint256& barred_block,
                       const std::function<UniValue()>& action)
{
    // The order matters: the block index is written and the mempool copied while the chain is
    // still whole. On leaving, the guard goes last.
    const OffDiskGuard guard{chainman, barred_block};
    const MempoolMemory memory{mempool};
    const CBlockIndex* tip;
    {
        const UniqueLock lock{cs_main};
        // Remembered before anything is invalidated, since it tells the way back.
        tip = NONFATAL_CHECK(chainman.ActiveTip());
    }
    const auto return_to_best_chain = [&] {
        // The chain comes first, because the transactions are checked against the active
        // chainstate, and on the older chain many would be refused again.
        TakeBackInvalidation(chainman, barred_block, *tip);
        memory.Restore(chainman);
    };
    UniValue result;
    try {
        // Inside the try block, as an invalidation that fails halfway also needs the way back.
        InvalidateBlockByHash(chainman, barred_block);
        result = action();
    } catch (...) {
        // The caller hears of the first failure.
        try {
            // An exception that left this handler would replace the one being handled. It is
            // caught and logged instead, and the `throw` below passes on the original.
            return_to_best_chain();
        } catch (...) {
            LOG_ERROR("dumptxoutset could not return to the best chain: %s\n",
                      DescribeFailure(std::current_exception()));
        }
        throw;
    }
    // Outside the try block, so that a failure here is not answered with a second attempt. The
    // caller then gets this error, although the snapshot may already have its final name.
    return_to_best_chain();
    return result;
}

// The coins as of one block. Later writes do not change what the cursor sees.
struct PreparedSnapshot {
    // Not yet moved when the snapshot is handed over: the statistics were computed with a cursor
    // of their own.
    std::unique_ptr<CCoinsViewCursor> cursor;
    CoinStatsRecord stats;
    // Only a reference, so the block index entry must outlive the snapshot.
    const CBlockIndex& base;
};

PreparedSnapshot PrepareUTXOSnapshot(ChainstateManager& chainman, const CBlockIndex& base,
                                     const std::function<void()>& interruption)
{
    // Two cursors, because computing the statistics uses one up. Both are opened under one lock
    // after the same flush, so they see the same coins.
    std::unique_ptr<CCoinsViewCursor> stats_cursor;
    std::unique_ptr<CCoinsViewCursor> cursor;
    {
        const UniqueLock lock{cs_main};
        Chainstate& chainstate = chainman.GetActiveChainstate();
        // The lock was released since the target was chosen. This catches a rollback that ended at
        // another block, and also a "latest" dump during which a new block became the tip.
        if (chainstate.m_chain.Tip() != &base) {
            LOG_WARNING("dumptxoutset failed to roll back to requested height, reverting to tip.\n");
            throw JSONRPCErrorObject(RPC_MISC_ERROR, "Could not roll back to requested height.");
        }
        // The cursors read the database, so coins held only in memory must be written before they
        // are opened.
        FlushCoins(chainstate);
        stats_cursor = chainstate.CoinsDB().Cursor();
        cursor = chainstate.CoinsDB().Cursor();
    }
    NONFATAL_CHECK(cursor->GetBestBlock() == base.GetBlockHash());
    // Reads the whole set, which takes long, and therefore runs after cs_main is released. An
    // empty result means that the coins could not be read.
    std::optional<CoinStatsRecord> stats =
        ComputeUTXOStats(UtxoSetHashKind::SERIALIZED, *stats_cursor, chainman.m_blockman, interruption);
    if (!stats) throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "Unable to read UTXO set");
    return {std::move(cursor), std::move(*stats), base};
}

// Writes the id once for all unspent outputs of a transaction, then their number, then each index
// with its coin. If outputs 0 and 2 are unspent, the order is: id, 2, 0, first coin, 2, second
// coin. The indexes are needed because spent outputs leave gaps.
void WriteSnapshotCoinGroup(DataStream& stream, const TxCoins& coins)
{
    stream << coins.txid;
    WriteCompactSize(stream, coins.outputs.size());
    for (const auto& [index, coin] : coins.outputs) {
        WriteCompactSize(stream, index);
        stream << FieldAs<CoinFormatter>(coin);
    }
}

// Closes the file, so that nothing is left to fail later. Gives the number of coins.
uint64_t WriteUTXOSnapshot(AutoFile& file, const PreparedSnapshot& snapshot, const ChainParams& params,
                           const std::function<void()>& interruption)
{
    // The number of coins stands at the front of the file, which is why the statistics must be
    // complete before the first coin is written.
    file << node::SnapshotMetadata{params.messageStart, snapshot.base.GetBlockHash(),
                                   snapshot.stats.coin_count};
    DataStream buffer;
    // Twice the threshold leaves room for the group that crosses it, so the buffer seldom has to
    // grow.
    buffer.reserve(2 * WRITE_BUFFER_BYTES);
    const auto write_buffer = [&] {
        file.write({buffer.data(), buffer.size()});
        buffer.clear();
    };
    uint64_t written = 0;
    const auto write_group = [&](const TxCoins& coins) {
        WriteSnapshotCoinGroup(buffer, coins);
        written += coins.outputs.size();
        // Tested once per transaction, so a group is never split between two writes. With 1048500
        // bytes waiting, a group of 200 brings the buffer to 1048700, which is over 1048576, and
        // all of it is written.
        if (buffer.size() >= WRITE_BUFFER_BYTES) write_buffer();
    };
    // A walk that stops early gives false, and the dump fails instead of leaving out coins.
    NONFATAL_CHECK(WalkTxCoins(*snapshot.cursor, write_group, interruption));
    // Writes what is left below the threshold; without it the last coins would be missing.
    write_buffer();
    // The header already promises this number. A difference would mean that the two cursors did
    // not see the same coins.
    NONFATAL_CHECK(written == snapshot.stats.coin_count);
    // Both steps can report write errors that earlier writes did not show. If the sync fails, the
    // file is not closed here but left to its owner.
    if (!file.SyncToDisk() || file.close() != 0) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "The snapshot could not be written to the disk.");
    }
    return written;
}

// The two names of one dump: `temporary` while it is written, `final` once it is complete.
struct SnapshotPaths {
    std::filesystem::path final;
    std::filesystem::path temporary;
};

// Writes the coins as of the base block, which must be the tip.
UniValue DumpCoins(const node::NodeContext& node, const CBlockIndex& base, const SnapshotPaths& paths,
                   AutoFile& file)
{
    ChainstateManager& chainman = *node.chainman;
    // Comes before the first write, so a wrong tip or unreadable coins leave the temporary file
    // empty.
    const PreparedSnapshot snapshot = PrepareUTXOSnapshot(chainman, base, node.rpc_interruption_point);
    const std::string path = PathToUtf8String(paths.final);
    uint64_t written;
    {
        // The inner scope ends the timer before the rename, so that it covers only the writing.
        const LogTimer<std::chrono::seconds> timer{
            "WriteUTXOSnapshot",
            tinyformat::formatString("writing UTXO snapshot at height %s (%s) to file %s (via %s)",
                                     base.nHeight, base.GetBlockHash().GetHex(), path,
                                     PathToUtf8String(paths.temporary))};
        written = WriteUTXOSnapshot(file, snapshot, chainman.GetParams(), node.rpc_interruption_point);
    }
    // The file is closed by now, so the final name never belongs to a partly written snapshot.
    // After an earlier failure the temporary file stays behind.
    if (!RenameReplacing(paths.temporary, paths.final)) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "Could not rename " + PathToUtf8String(paths.temporary) +
                                                     " to " + path + ".");
    }

    UniValue result = UniValue::Object();
    result.Add("coins_written", written);
    result.Add("base_hash", base.GetBlockHash().GetHex());
    result.Add("base_height", base.nHeight);
    result.Add("path", path);
    result.Add("txoutset_hash", snapshot.stats.set_hash.GetHex());
    result.Add("nchaintx", base.m_chain_tx_count);
    return result;
}

// The block whose coins the caller wants. A past one must be in the active chain.
const CBlockIndex& ReadDumpTarget(const std::string& type, const UniValue& rollback,
                                  ChainstateManager& chainman, const CBlockIndex& tip)
{
    const CBlockIndex* target = &tip;
    // The option decides over the type: with it, the type may be empty or "rollback", while
    // "latest" contradicts it and is refused.
    if (!rollback.IsNull()) {
        if (!type.empty() && type != "rollback") {
            throw JSONRPCErrorObject(
                RPC_INVALID_PARAMETER,
                tinyformat::formatString("Invalid snapshot type \"%s\" specified with rollback option",
                                         type));
        }
        target = &ParseHashOrHeight(rollback, chainman);
    } else if (type == "rollback") {
        const std::vector<int32_t> snapshot_heights = chainman.GetParams().GetAvailableSnapshotHeights();
        if (snapshot_heights.empty()) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                     "This network has no snapshot height yet. Name a block with the option "
                                     "\"rollback\".");
        }
        // The list need not be sorted; of heights 100, 300 and 200 this takes 300.
        target =
            &ParseHashOrHeight(*std::max_element(snapshot_heights.begin(), snapshot_heights.end()), chainman);
    } else if (type != "latest") {
        // An empty type without the option ends here too, so a caller has to choose one of the
        // two.
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            tinyformat::formatString(
                "Invalid snapshot type \"%s\" specified. Please specify \"rollback\" or \"latest\"", type));
    }
    const UniqueLock lock{cs_main};
    // The tip passes without a look at the chain, even if it has been replaced since the caller
    // read it; PrepareUTXOSnapshot compares again. Any other block must be in the active chain, or
    // barring its successor would not lead back to it.
    if (target == &tip || chainman.ActiveChain().Contains(*target)) return *target;
    throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Block is not in main chain");
}

SnapshotPaths ChoosePaths(const ArgsManager& args, const std::string& path)
{
    const std::filesystem::path folder = args.DataDirectory(/*per_network=*/true);
    // A relative path is taken from the data directory of the network. "utxo.dat" gives that name
    // and "utxo.dat.incomplete" in the same folder, so the later rename does not have to move data
    // between folders.
    SnapshotPaths paths{AbsolutePathJoin(folder, PathFromUtf8String(path)),
                        AbsolutePathJoin(folder, PathFromUtf8String(path + ".incomplete"))};
    // Only the final name is tested. A temporary file left by a failed dump is no obstacle and
    // gets overwritten.
    if (std::filesystem::exists(paths.final)) {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            PathToUtf8String(paths.final) +
                " already exists. If you are sure this is what you want, move it out of the way first");
    }
    return paths;
}

// The block after the target, without which the target is the tip.
uint256 FindBlockToBar(ChainstateManager& chainman, const CBlockIndex& target)
{
    // The import would pass over the blocks that follow a barred one.
    if (chainman.m_blockman.IsImportingOrIndexing()) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "Could not roll back while blocks are being imported.");
    }
    const UniqueLock lock{cs_main};
    const CBlockIndexChain& chain = chainman.ActiveChain();
    const std::optional<int> prune_height = node::GetPruneHeight(chainman.m_blockman, chain);
    // Disconnecting the blocks above the target needs their data. With a prune height of 1000,
    // target 1000 is refused and 1001 is accepted.
    if (prune_height && target.nHeight <= *prune_height) {
        throw JSONRPCErrorObject(
            RPC_MISC_ERROR,
            "Could not roll back to requested height since necessary block data is already pruned.");
    }
    // For a target at height 500 this is the block at 501; once that is invalid, 500 is the tip. A
    // target that is itself the tip has no successor and fails the check, so the caller must not
    // ask for it.
    return NONFATAL_CHECK(chain.Next(target))->GetBlockHash();
}

UniValue DumpUtxoSet(const RPCCall& call)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    ChainstateManager& chainman = RequireChainman(node);
    // The next dump may want the same file, and must not see a chain that is rolled back.
    static Mutex one_dump_at_a_time;
    // Held until the function returns. Being created before the network pause, it is released
    // after it, when the chain is back as well.
    const UniqueLock dump_lock{one_dump_at_a_time};
    const CBlockIndex* tip;
    {
        const UniqueLock lock{cs_main};
        tip = NONFATAL_CHECK(chainman.ActiveTip());
    }
    // ReadDumpTarget returns the tip entry itself for "latest", so comparing addresses below is
    // enough to tell whether a rollback is needed.
    const CBlockIndex& target =
        ReadDumpTarget(call.ArgOrDefault<std::string>("type"), call["options"]["rollback"], chainman, *tip);
    const SnapshotPaths paths = ChoosePaths(RequireArgsman(node), call.ArgOrDefault<std::string>("path"));
    std::optional<uint256> barred_block;
    // Settled before the file is opened, so a rollback that is refused here leaves no file behind.
    if (&target != tip) barred_block = FindBlockToBar(chainman, target);
    // Mode "wb" empties a file that an earlier dump left under this name.
    AutoFile file{OpenFileAtPath(paths.temporary, "wb")};
    if (file.IsNull()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Couldn't open file " + PathToUtf8String(paths.temporary) + " for writing.");
    }
    CConnman& connman = RequireConnman(node);
    // Captures locals by reference, which works because it is called only before this function
    // returns.
    const auto dump = [&] { return DumpCoins(node, target, paths, file); };
    if (!barred_block) return dump();

    // Lives until RunRolledBack has returned or thrown, so peers come back only after the attempt
    // to restore the best chain.
    const NetworkPauseGuard pause{connman};
    return RunRolledBack(chainman, RequireMemPool(node), *barred_block, dump);
}

} // namespace

// The "rollback" option has its type check switched off, since it takes a height as a number or a
// block hash as text; ParseHashOrHeight tells them apart.
RPCHelpMan dumptxoutset()
{
    return {
        "dumptxoutset",
        "\nWrite the serialized UTXO set to a file. This can be used in loadtxoutset afterwards if this "
        "snapshot height is supported in the chainparams as well.\n\n"
        "Unless the \"latest\" type is requested, the node will roll back to the requested height and "
        "network activity will be suspended during this process. Because of this it is discouraged to "
        "interact with the node in any other way during the execution of this call to avoid inconsistent "
        "results and race conditions, particularly RPCs that interact with blockstorage.\n\n"
        "This call may take several minutes. Make sure to use no RPC timeout (quorvane-cli "
        "-rpcclienttimeout=0)",
        {
            {"path", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "Path to the output file. If relative, will be prefixed by datadir."},
            {"type", RPCArg::Type::STR, RPCArg::Default{""},
             "The type of snapshot to create. Can be \"latest\" to create a snapshot of the current UTXO set "
             "or \"rollback\" to temporarily roll back the state of the node to a historical block before "
             "creating the snapshot of a historical UTXO set. This parameter can be omitted if a separate "
             "\"rollback\" named parameter is specified indicating the height or hash of a specific "
             "historical block. If \"rollback\" is specified and separate \"rollback\" named parameter is "
             "not specified, this will roll back to the latest valid snapshot block that can currently be "
             "loaded with loadtxoutset."},
            {"options",
             RPCArg::Type::OBJ_NAMED_PARAMS,
             RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "",
             {
                 {"rollback", RPCArg::Type::NUM, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
                  "Height or hash of the block to roll back to before creating the snapshot. Note: The "
                  "further this number is from the tip, the longer this process will take. Consider setting "
                  "a higher -rpcclienttimeout value in this case.",
                  RPCArgSettings{.no_type_check = true, .type_words = {"", "string or numeric"}}},
             }},
        },
        ObjectResult({
            {Result::NUM, "coins_written", "the number of coins written in the snapshot"},
            {Result::STR_HEX, "base_hash", "the hash of the base of the snapshot"},
            {Result::NUM, "base_height", "the height of the base of the snapshot"},
            {Result::STR, "path", "the absolute path that the snapshot was written to"},
            {Result::STR_HEX, "txoutset_hash", "the hash of the UTXO set contents"},
            {Result::NUM, "nchaintx",
             "the number of transactions in the chain up to and including the base block"},
        }),
        RPCExampleText{
            FormatCliExample("-rpcclienttimeout=0 dumptxoutset", "utxo.dat latest") +
            FormatCliExample("-rpcclienttimeout=0 dumptxoutset", "utxo.dat rollback") +
            FormatCliExample("-rpcclienttimeout=0 -named dumptxoutset", "utxo.dat rollback=853456")},
        DumpUtxoSet,
    };
}

namespace {

UniValue LoadUtxoSet(const RPCCall& call)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    ChainstateManager& chainman = RequireChainman(node);
    const std::filesystem::path file_path =
        ResolveConfigPath(RequireArgsman(node), PathFromUtf8String(call.ArgOrDefault<std::string>("path")),
                          /*per_network=*/true);
    const std::string path = PathToUtf8String(file_path);
    AutoFile file{OpenFileAtPath(file_path, "rb")};
    if (file.IsNull()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Couldn't open file " + path + " for reading.");
    }
    // Built with the message start of this network, the same value that WriteUTXOSnapshot puts
    // into the header.
    node::SnapshotMetadata metadata{chainman.GetParams().messageStart};
    try {
        // Moves the file past the header, so that the coins come next for ActivateSnapshot. Only
        // stream failures become a parse error here; other exceptions pass through unchanged.
        file >> metadata;
    } catch (const std::ios_base::failure& error) {
        throw JSONRPCErrorObject(RPC_DESERIALIZATION_ERROR,
                                 tinyformat::formatString("Unable to parse metadata: %s", error.what()));
    }

    const util::Outcome<CBlockIndex*> base = chainman.ActivateSnapshot(file, metadata, /*in_memory=*/false);
    // The services are left as they are when activation fails, because this throws before they are
    // touched.
    if (!base) {
        throw JSONRPCErrorObject(RPC_INTERNAL_ERROR,
                                 tinyformat::formatString("Unable to load UTXO snapshot: %s. (%s)",
                                                          util::OutcomeErrorText(base).untranslated, path));
    }
    // The blocks below the snapshot are not there yet.
    if (node.connection_manager) {
        // Peers should no longer expect the full history from this node, only recent blocks. A
        // node without a connection manager has nothing to announce and skips this.
        node.connection_manager->RemoveLocalServices(NODE_NETWORK);
        node.connection_manager->AddLocalServices(NODE_NETWORK_LIMITED);
    }

    // The first dereference takes the pointer out of the outcome, and the check then refuses a
    // null one.
    const CBlockIndex& tip = *NONFATAL_CHECK(*base);
    UniValue result = UniValue::Object();
    // Taken from the header of the file, not counted during loading.
    result.Add("coins_loaded", metadata.coin_count);
    result.Add("tip_hash", tip.GetBlockHash().GetHex());
    result.Add("base_height", tip.nHeight);
    result.Add("path", path);
    return result;
}

} // namespace

// Only the path is an argument; which block the snapshot belongs to is read from the file and
// returned as "tip_hash" and "base_height".
RPCHelpMan loadtxoutset()
{
    return {
        "loadtxoutset",
        "\nLoad the serialized UTXO set from a file.\n"
        "Once this snapshot is loaded, its contents will be deserialized into a second chainstate data "
        "structure, which is then used to sync to the network's tip. Meanwhile, the original chainstate "
        "will complete the initial block download process in the background, eventually validating up to "
        "the block that the snapshot is based upon.\n\n"
        "The result is a usable quorvaned instance that is current with the network tip in a matter of "
        "minutes rather than hours. UTXO snapshot are typically obtained from third-party sources (HTTP, "
        "torrent, etc.) which is reasonable since their contents are always checked by hash.\n\n"
        "You can find more information on this process in the `assumeutxo` design document.",
        {
            {"path", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "path to the snapshot file. If relative, will be prefixed by datadir."},
        },
        ObjectResult({
            {Result::NUM, "coins_loaded", "the number of coins loaded from the snapshot"},
            {Result::STR_HEX, "tip_hash", "the hash of the base of the snapshot"},
            {Result::NUM, "base_height", "the height of the base of the snapshot"},
            {Result::STR, "path", "the absolute path that the snapshot was loaded from"},
        }),
        RPCExampleText{FormatCliExample("-rpcclienttimeout=0 loadtxoutset", "utxo.dat")},
        LoadUtxoSet,
    };
}
