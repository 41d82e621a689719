/*
 * Answers requests about the wallet's history, rescans the chain for it and abandons payments. The
 * history handlers turn their arguments into a TxEntryQuery, choose transactions under the
 * wallet's mutex and leave it to the entry functions to make JSON from them. All handlers but
 * AbortRescan first wait until the wallet has caught up with the chain. A rescan reserves the
 * wallet, then takes the relock mutex and then the wallet's mutex, which it gives back before the
 * scan. AbortRescan reaches a running scan through the shared ScanState.
 */
#include "codec/json_encoding.h"
#include "common/handler.h"
#include "interfaces/chain_interface.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "util/checks.h"
#include "wallet/balances.h"
#include "wallet/rpc/transaction_entries.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/time_locks.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <cstdlib>
#include <iterator>
#include <memory>
#include <optional>

namespace wallet {
namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// Without the argument the wallet decides, as the help text says. Amounts and entries of one
// answer have to use the same filter, or they would not add up.
OwnershipFilter FilterFromParam(const RPCCall& call, const CWallet& wallet)
{
    return IncludeWatchOnlyFromParam(call["include_watchonly"], wallet) ? OWNED_ANYHOW : ISMINE_SPENDABLE;
}

// ---- listtransactions ----

// Entries from the newest on: `skip` are passed over, and `count` follow, the oldest first.
std::vector<UniValue> ListPage(const CWallet& wallet, const TxEntryQuery& query, size_t skip, size_t count)
{
    std::vector<UniValue> page;
    const TxOrderIndex& transactions = wallet.OrderedTransactions();
    // Say the newest transactions have 2, 3 and 4 entries, with skip 3 and count 4. The first is
    // passed over and leaves skip at 1, the second gives its last 2 entries, and the third its
    // first 2. With count 0 the loop does not start.
    for (auto entry = transactions.rbegin(); entry != transactions.rend() && page.size() < count; ++entry) {
        const CWalletTx& wtx = *entry->second;
        if (skip > 0) {
            // Counting is enough to pass over a transaction, without building objects that would
            // be thrown away.
            const size_t passed = CountWalletTxEntries(wallet, wtx, query);
            if (passed <= skip) {
                skip -= passed;
                continue;
            }
        }
        std::ranges::move(WalletTxEntriesToJSON(wallet, wtx, query, skip, count - page.size()),
                          std::back_inserter(page));
        // What was left of skip has been used up inside this transaction. Older ones are taken
        // from their first entry.
        skip = 0;
    }
    // Turns round the entries within a transaction as well: what it received now stands before
    // what it sent.
    std::ranges::reverse(page);
    return page;
}

UniValue ListTransactions(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Before the mutex is taken, so that the wait holds up nobody who needs it.
    wallet->WaitUntilChainSynced();
    TxEntryQuery query;
    const std::string* label = call.OptionalArg<std::string>("label");
    // The star means the same as no label at all: query.label stays empty and nothing is filtered
    // by it.
    if (label && *label != "*") {
        query.label = ParseLabelParam(*label);
        if (query.label->empty()) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                     "Label argument must be a valid label name or \"*\".");
        }
    }
    const int count = call.ArgOrDefault<int>("count");
    const int skip = call.ArgOrDefault<int>("skip");
    query.filter = FilterFromParam(call, *wallet);
    // ListPage takes both numbers as size_t, where -1 would turn into a huge count. They have to
    // be checked while they are still signed.
    if (count < 0) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Negative count");
    if (skip < 0) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Negative from");
    const UniqueLock lock{wallet->m_wallet_mutex};
    return ListPage(*wallet, query, skip, count);
}

// ---- listsinceblock ----

// Where a given block stands to the chain that the wallet follows.
struct SinceBlock {
    uint256 hash;
    int height;
    // Height of the last block that the given one shares with the wallet's chain. It equals height
    // while the given block is on that chain. If it is lower, the blocks from height down to
    // fork_height + 1 have been removed.
    int fork_height;
};

// No block at all means the whole history and is no error. A hash that is given but can't be
// placed is one, as the caller would otherwise take the full list for the news since that block.
std::optional<SinceBlock> FindSinceBlock(const CWallet& wallet, const UniValue& block_hash)
{
    if (block_hash.IsNull() || block_hash.get_str().empty()) return std::nullopt;
    SinceBlock since{.hash = ParseHashValue(block_hash, "blockhash"), .height = 0, .fork_height = 0};
    // The order of the results matters: first the common ancestor, then the given block. The
    // comparison is with the wallet's last block and not the node's, since depths are counted from
    // there too.
    if (!wallet.chain().findForkPoint(since.hash, wallet.GetLastBlockHash(),
                                      FoundBlock().height(since.fork_height),
                                      FoundBlock().height(since.height))) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Block not found");
    }
    return since;
}

// Strangers can make any number of payments that no block ever holds. What is too much for one answer comes
// with its block.
constexpr size_t MAX_UNCONFIRMED_OUTPUTS = 20'000;

UniValue ListNewTransactions(const WalletRef& wallet, const std::optional<SinceBlock>& since,
                             const TxEntryQuery& query)
{
    TxEntryArray list{wallet, query};
    // Shared by all unconfirmed transactions that are not the wallet's own. Confirmed ones take
    // nothing from it.
    size_t left = MAX_UNCONFIRMED_OUTPUTS;
    for (const auto& [txid, wtx] : wallet->Transactions()) {
        const int depth = wallet->TxDepthInMainChain(wtx);
        // With the wallet at height 100 and the fork at 95, five blocks are new. A transaction in
        // block 96 has depth 5 and stays, one in block 95 has depth 6 and is left out. Depth 0
        // always passes. A conflict has a negative depth, and abs judges it by its distance in the
        // same way.
        if (since && std::abs(depth) > wallet->GetLastBlockHeight() - since->fork_height) continue;
        // Own payments are free of the limit, and OWNED_ANYHOW is used whatever the query's filter
        // says, so watched ones count as own here.
        if (depth == 0 && !CachedTxIsFromMe(*wallet, wtx, OWNED_ANYHOW)) {
            const size_t outputs = wtx.tx->vout.size();
            // Goes on instead of stopping, as a smaller one may still fit: with 300 left, a
            // transaction of 500 outputs is passed over and a later one of 200 is listed. All its
            // outputs count, including those that pay others.
            if (outputs > left) continue;
            left -= outputs;
        }
        list.Add(wtx);
    }
    return list.ToJSON();
}

// Of the blocks that have left the chain, the newest first.
UniValue ListRemovedTransactions(const WalletRef& wallet, const std::optional<SinceBlock>& since,
                                 TxEntryQuery query)
{
    // Without a starting block there is no branch to walk back, so nothing can count as removed.
    if (!since) return UniValue::Array();
    query.min_depth = std::numeric_limits<int>::min(); // also what conflicts now
    TxEntryArray list{wallet, std::move(query)};
    uint256 hash = since->hash;
    // With the given block at 103 and the fork at 100, this reads 103, 102 and 101. Block 100 is
    // still in the chain and is not read. When both heights are equal the loop does not run.
    for (int height = since->height; height > since->fork_height; --height) {
        CBlock block;
        wallet->chain().findBlock(hash, FoundBlock().blockData(block));
        // The result of the lookup is not looked at: a block has at least its coinbase, so an
        // empty one means that its data could not be read.
        if (block.vtx.empty()) throw JSONRPCErrorObject(RPC_INTERNAL_ERROR, "Can't read block from disk");
        for (const TransactionRef& tx : block.vtx) {
            if (const CWalletTx* wtx = wallet->GetWalletTx(tx->GetHash())) list.Add(*wtx);
        }
        // The way back leads through the blocks themselves, since a lookup by height on the
        // wallet's chain would find the blocks that replaced them.
        hash = block.hashPrevBlock;
    }
    return list.ToJSON();
}

UniValue ListSinceBlock(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    // One hold for both lists and for lastblock. If the wallet took in a block between them,
    // lastblock could name a block whose transactions are not in the list, and the caller's next
    // request would start after it.
    const UniqueLock lock{wallet->m_wallet_mutex};
    const std::optional<SinceBlock> since = FindSinceBlock(*wallet, call["blockhash"]);
    const int target_confirmations = call.ArgOrDefault<int>("target_confirmations");
    // Being at least 1 also keeps last_height below from going past the wallet's last block.
    if (target_confirmations < 1) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid parameter");
    TxEntryQuery query{.filter = FilterFromParam(call, *wallet),
                       .label = {},
                       .include_change = call.ArgOrDefault<bool>("include_change")};
    // An empty label is accepted here as a label to filter by, and the star has no special
    // meaning, unlike in ListTransactions.
    if (!call["label"].IsNull()) query.label = ParseLabelParam(call["label"]);

    UniValue result = UniValue::Object();
    result.Add("transactions", ListNewTransactions(wallet, since, query));
    if (call.ArgOrDefault<bool>("include_removed")) {
        result.Add("removed", ListRemovedTransactions(wallet, since, query));
    }
    uint256 last_block;
    // At height 100, a target of 1 gives 100 and a target of 6 gives 95. A target of 200 would
    // give -99 and is raised to 0, the genesis block.
    const int last_height = std::max(0, wallet->GetLastBlockHeight() + 1 - target_confirmations);
    // Searched from the wallet's last block, so the hash lies on the chain that the lists were
    // made from, even if the node is already further.
    NONFATAL_CHECK(wallet->chain().findAncestorByHeight(wallet->GetLastBlockHash(), last_height,
                                                        FoundBlock().hash(last_block)));
    result.Add("lastblock", last_block.ToString());
    return result;
}

// ---- gettransaction ----

// What nobody can spend yet is no credit, as with an immature coinbase.
CAmount TimeLockedCredit(const CWallet& wallet, const TxOutline& tx, OwnershipFilter filter)
{
    TimeLocks time_locks{wallet};
    CAmount locked = 0;
    // The sum is taken off a credit that was counted with the same filter. With another filter,
    // more could be taken off than had been added.
    for (const CTxOut& output : tx.vout) {
        const bool is_closed = time_locks.StateOf(output.scriptPubKey) == TimeLock::Closed;
        if (is_closed) locked += OutputGetCredit(wallet, output, filter);
    }
    return locked;
}

UniValue GetTransaction(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    const uint256 txid = ParseHashValue(call["txid"], "txid");
    // The fields of the whole transaction go once into the outer object, through WalletTxToJSON,
    // so the entries in details leave them out.
    const TxEntryQuery query{.filter = FilterFromParam(call, *wallet), .label = {}, .with_tx_fields = false};
    const CWalletTx* wtx = wallet->GetWalletTx(txid);
    if (!wtx) throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid or non-wallet transaction id");

    const CAmount debit = CachedTxAmount(*wallet, *wtx, query.filter);
    // With a debit of 10, outputs of 7 to a stranger and 2.9 as change, the fee is 9.9 - 10 =
    // -0.1. The amount is then 2.9 - 10 + 0.1 = -7, which is what the stranger got. Without a
    // debit the wallet paid no fee, and the field is left out.
    const CAmount fee = debit > 0 ? TxGetValueOut(*wtx->tx) - debit : 0;
    // An immature coinbase counts as 0 as a whole. Taking its locked outputs off as well would
    // push the credit below zero.
    const CAmount credit =
        wallet->IsImmatureCoinbaseTx(*wtx)
            ? 0
            : CachedTxCredit(*wallet, *wtx, query.filter) - TimeLockedCredit(*wallet, *wtx->tx, query.filter);
    UniValue result = UniValue::Object();
    result.Add("amount", AmountToUniv(credit - debit - fee));
    if (debit > 0) result.Add("fee", AmountToUniv(fee));
    WalletTxToJSON(*wallet, *wtx, result);
    TxEntryArray details{wallet, query};
    details.Add(*wtx);
    result.Set("details", details.ToJSON());
    // The amounts above needed only the outline kept with the record. The hex and the decoded form
    // need the whole transaction, and reading that can fail.
    const TransactionRef whole = wallet->ReadWholeTransaction(*wtx);
    if (!whole) throw JSONRPCErrorObject(RPC_WALLET_ERROR, "The transaction could not be read from the file");
    result.Set("hex", TransactionToHex(*whole));
    if (call.ArgOrDefault<bool>("verbose")) {
        UniValue decoded = UniValue::Object();
        // The hex already stands in the outer object and would only be repeated.
        TxToUniv(*whole, uint256{}, decoded, /*include_hex=*/false);
        result.Set("decoded", std::move(decoded));
    }
    PushLastProcessedBlock(result, *wallet);
    return result;
}

// ---- Rescans and abandoned payments ----

struct HeightRange {
    int start;
    // Empty means up to the tip as it is when the scan ends, which may be higher than the one the
    // request was checked against.
    std::optional<int> stop;
};

// With the tip at 100, start may be 0 to 100 and stop may be start to 100. Equal heights pass and
// stand for a single block.
HeightRange ParseHeightRange(const RPCCall& call, int tip_height)
{
    const HeightRange range{call.ArgOrDefault<int>("start_height"), call.OptionalArg<int>("stop_height")};
    if (range.start < 0 || range.start > tip_height) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid start_height");
    }
    if (!range.stop) return range;
    if (*range.stop < 0 || *range.stop > tip_height) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid stop_height");
    }
    if (*range.stop < range.start) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "stop_height must be greater than start_height");
    }
    return range;
}

void RequireBlockData(const CWallet& wallet, const HeightRange& range)
{
    interfaces::Chain& chain = wallet.chain();
    // Returns here if the blocks are there. Each way on from here throws, and the conditions only
    // choose which explanation the caller gets.
    if (chain.hasBlockDataDownTo(wallet.GetLastBlockHash(), range.start, range.stop)) return;
    // pruneHeight is the last height that is gone: with 500, a start at 500 falls under this
    // message and one at 501 does not. Without a value the -1 lies below any start, as
    // ParseHeightRange lets no negative one through.
    if (chain.hasPrunedBlocks() && chain.pruneHeight().value_or(-1) >= range.start) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "Can't rescan beyond pruned data. Use RPC call "
                                                 "getblockchaininfo to determine your pruned height.");
    }
    if (chain.snapshotChainstateActive()) {
        throw JSONRPCErrorObject(
            RPC_MISC_ERROR,
            "Failed to rescan unavailable blocks likely due to an in-progress assumeutxo background sync. "
            "Check "
            "logs or getchainstates RPC for assumeutxo background sync progress and try again later.");
    }
    throw JSONRPCErrorObject(RPC_MISC_ERROR,
                             "Failed to rescan unavailable blocks, potentially caused by data corruption. If "
                             "the issue persists you may want to reindex (see -reindex option).");
}

// Up to the tip. When the node stops before, the next start goes on with it.
ScanOutcome RescanFromBlock(CWallet& wallet, const uint256& start_block, int start_height,
                            const RescanReserver& reserver)
{
    interfaces::Chain& chain = wallet.chain();
    int64_t start_time = 0;
    // The highest time up to this block and not its own, because that never goes down along the
    // chain and can be searched.
    NONFATAL_CHECK(chain.findBlock(start_block, FoundBlock().maxTime(start_time)));
    // Miners' clocks differ: after a block from the future, all have its time for a while. The first of them
    // may be pruned, and a search by time would begin there.
    int first_height = start_height;
    // Gives the lowest block with the same highest time, which may lie below start_height. If
    // nothing is found, first_height stays at start_height.
    chain.findFirstBlockAtOrAfter(start_time, 0, FoundBlock().height(first_height));
    // Say blocks 480 to 519 share one highest time, the start is 500, and all up to 490 is pruned.
    // A search by time would begin at 480 and fail. So 500 to 519 are scanned by height, and the
    // search by time goes on from the next second, which is block 520.
    if (!chain.hasBlockDataDownTo(start_block, first_height)) {
        std::optional<int> last_height;
        // If no later time exists, last_height stays empty and the scan by height runs up to the
        // tip.
        if (int next = 0; chain.findFirstBlockAtOrAfter(start_time + 1, 0, FoundBlock().height(next))) {
            last_height = next - 1;
        }
        const ScanOutcome outcome =
            ScanForWalletTransactions(wallet, start_block, start_height, last_height, reserver,
                                      /*update=*/true, /*save_progress=*/false);
        // Without last_height the tip has been reached and nothing is left to do. After a failure
        // or an abort, going on would leave a gap and hide the outcome.
        if (!last_height || outcome.status != ScanOutcome::SUCCESS) return outcome;
        ++start_time;
    }
    // Cancels the earlier beginning. Without it the search would go back into the blocks that may
    // be pruned.
    start_time += TIME_WINDOW; // by which the search begins earlier
    const int64_t all_known_from = wallet.RescanFromTime(start_time, reserver, /*update=*/true);

    ScanOutcome outcome;
    // A later time than the one asked for means that some blocks in between could not be scanned.
    if (all_known_from > start_time) outcome.status = ScanOutcome::FAILURE;
    // Comes second so that it wins: a scan that the user stopped is reported as stopped, even if
    // it also left blocks unscanned.
    if (wallet.Scan().abort_requested) outcome.status = ScanOutcome::USER_ABORT;
    // The scan ran without this mutex, so it is taken for reading the height.
    const UniqueLock lock{wallet.m_wallet_mutex};
    outcome.last_scanned_height = wallet.GetLastBlockHeight();
    return outcome;
}

UniValue RescanBlockchain(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    RescanReserver reserver{*wallet};
    // One rescan at a time. The reservation lasts until the handler returns and is passed on to
    // the scan functions.
    if (!reserver.tryReserve(/*with_passphrase=*/true)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR,
                                 "Wallet is currently rescanning. Abort existing rescan or wait.");
    }
    // The keys stay unlocked until the end, for addresses that the scan may need.
    const UniqueLock relock_lock{wallet->m_relock_mutex};
    HeightRange range;
    uint256 start_block;
    std::unique_ptr<interfaces::Handler> kept_blocks;
    {
        // This hold ends before the scan, which can take long, so that the wallet stays usable
        // meanwhile. The unlock check, the range and the starting hash all belong to the same
        // state.
        const UniqueLock lock{wallet->m_wallet_mutex};
        RequireUnlockedWallet(*wallet);
        range = ParseHeightRange(call, wallet->GetLastBlockHeight());
        // The first ones may be next to be pruned.
        kept_blocks = wallet->chain().keepBlocksFrom(range.start);
        // Only after the blocks are kept. The other way round, one could be pruned between the
        // check and the hold.
        RequireBlockData(*wallet, range);
        // From here on the hash fixes the starting block, even if the chain is reorganized before
        // the scan gets to it.
        NONFATAL_CHECK(wallet->chain().findAncestorByHeight(wallet->GetLastBlockHash(), range.start,
                                                            FoundBlock().hash(start_block)));
    }
    // With a stop height the blocks are scanned by height alone. Without one, RescanFromBlock
    // searches by time and reports the last block that the wallet has at the end.
    const ScanOutcome outcome =
        range.stop ? ScanForWalletTransactions(*wallet, start_block, range.start, range.stop, reserver,
                                               /*update=*/true, /*save_progress=*/false)
                   : RescanFromBlock(*wallet, start_block, range.start, reserver);
    if (outcome.status == ScanOutcome::FAILURE) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "Rescan failed. Potentially corrupted data files.");
    }
    if (outcome.status == ScanOutcome::USER_ABORT)
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "Rescan aborted.");
    UniValue result = UniValue::Object();
    result.Add("start_height", range.start);
    // Null if the scan reports no block as scanned.
    result.Add("stop_height", outcome.last_scanned_height ? *outcome.last_scanned_height : UniValue{});
    return result;
}

// Neither waits for the chain nor takes the wallet's mutex, so it can get through while a rescan
// is at work.
UniValue AbortRescan(const RPCCall& call)
{
    ScanState& scan = GetWalletForJSONRPCRequest(call.request)->Scan();
    // Without a running scan the flag is left alone. Otherwise exchange sets it and tells its old
    // value in one step, so of two requests at the same moment only one gets true. The scan itself
    // may go on for a while after the answer.
    return scan.scanning && !scan.abort_requested.exchange(true);
}

UniValue AbandonTransaction(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    const uint256 txid = ParseHashValue(call["txid"], "txid");
    // AbandonTransaction answers just yes or no, so an unknown id is sorted out first to get its
    // own message.
    if (!wallet->GetWalletTx(txid)) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid or non-wallet transaction id");
    }
    if (!wallet->AbandonTransaction(txid)) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Transaction not eligible for abandonment");
    }
    // Null stands for success. Failures have left as exceptions.
    return {};
}

// ---- Descriptions ----

constexpr const char* EXAMPLE_TXID = "\"mytxid\"";

// Shared by three methods. FilterFromParam looks the argument up by this name.
RPCArg IncludeWatchOnlyArg(std::string description)
{
    return {"include_watchonly", RPCArg::Type::BOOL,
            RPCArg::DefaultText{"true for watch-only wallets, otherwise false"}, std::move(description)};
}

// The true marks the field as optional in the description, here and in the results below, so an
// entry may come without it.
RPCResult WatchedResult()
{
    return {Type::BOOL, "involvesWatchonly", true,
            "Only returns true if imported addresses were involved in transaction."};
}

RPCResult AddressResult()
{
    return {
        Type::STR, "address", true,
        "The quorvane address of the transaction (not returned if the output does not have an address, e.g. "
        "OP_RETURN null data)."};
}

RPCResult SignedAmountResult()
{
    return {Type::AMOUNT, "amount",
            std::string{"The amount in "} + COIN_NAME +
                ". This is negative for the 'send' category, and is positive\nfor all other categories"};
}

RPCResult LabelResult()
{
    return {Type::STR, "label", true, "A comment for the address/transaction, if any"};
}

RPCResult OutputIndexResult() { return {Type::NUM, "vout", "the vout value"}; }

// Takes the lists by value, so that their elements can be moved out. Their order is the order of
// the fields in the help.
std::vector<RPCResult> Join(std::vector<RPCResult> first, std::vector<RPCResult> second,
                            std::vector<RPCResult> third)
{
    // Pointers, because a list of the vectors themselves would copy them before anything could be
    // moved.
    for (std::vector<RPCResult>* part : {&second, &third}) {
        first.insert(first.end(), std::make_move_iterator(part->begin()),
                     std::make_move_iterator(part->end()));
    }
    return first;
}

} // namespace

// The defaults of count and skip stand only here. ListTransactions gets them through ArgOrDefault
// and has none of its own.
RPCHelpMan listtransactions()
{
    return {
        "listtransactions",
        "\nIf a label name is provided, this will return only incoming transactions paying to addresses with "
        "the specified label.\n"
        "\nReturns up to 'count' most recent transactions skipping the first 'from' transactions.\n",
        {
            {"label", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "If set, should be a valid label name to return only incoming transactions\n"
             "with the specified label, or \"*\" to disable filtering and return all transactions."},
            {"count", RPCArg::Type::NUM, RPCArg::Default{10}, "The number of transactions to return"},
            {"skip", RPCArg::Type::NUM, RPCArg::Default{0}, "The number of transactions to skip"},
            IncludeWatchOnlyArg("Include transactions to watch-only addresses (see 'importaddress')"),
        },
        ListResult(Join({WatchedResult(), AddressResult(), CategoryResult("The transaction category.\n"),
                         SignedAmountResult(), LabelResult(), OutputIndexResult(), SentFeeResult()},
                        WalletTxResultFields(), {AbandonedResult()})),
        RPCExampleText{"\nList the most recent 10 transactions in the systems\n" +
                       FormatCliExample("listtransactions", "") + "\nList transactions 100 to 120\n" +
                       FormatCliExample("listtransactions", "\"*\" 20 100") + "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("listtransactions", "\"*\", 20, 100")},
        ListTransactions,
    };
}

// The removed array is optional because ListSinceBlock adds it only with include_removed. When
// that is set but no blockhash is given, it is there and empty.
RPCHelpMan listsinceblock()
{
    const std::string example_hash = "\"myblockhash\"";
    return {
        "listsinceblock",
        "\nGet all transactions in blocks since block [blockhash], or all transactions if omitted.\n"
        "If \"blockhash\" is no longer a part of the main chain, transactions from the fork point onward are "
        "included.\n"
        "Additionally, if include_removed is set, transactions affecting the wallet which were removed are "
        "returned in the \"removed\" array.\n",
        {
            {"blockhash", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "If set, the block hash to list transactions since, otherwise list all transactions."},
            {"target_confirmations", RPCArg::Type::NUM, RPCArg::Default{1},
             "Return the nth block hash from the main chain. e.g. 1 would mean the best block hash. Note: "
             "this "
             "is not used as a filter, but only affects [lastblock] in the return value"},
            IncludeWatchOnlyArg("Include transactions to watch-only addresses (see 'importaddress')"),
            {"include_removed", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Show transactions that were removed due to a reorg in the \"removed\" array\n"
             "(not guaranteed to work on pruned nodes)"},
            {"include_change", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Also add entries for change outputs.\n"},
            {"label", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "Return only incoming transactions paying to addresses with the specified label.\n"},
        },
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::ARR,
                 "transactions",
                 "",
                 {{Type::OBJ, "", "",
                   Join({WatchedResult(), AddressResult(), CategoryResult("The transaction category.\n"),
                         SignedAmountResult(), OutputIndexResult(), SentFeeResult()},
                        WalletTxResultFields(), {AbandonedResult(), LabelResult()})}}},
                {Type::ARR,
                 "removed",
                 true,
                 "<structure is the same as \"transactions\" above, only present if include_removed=true>\n"
                 "Note: transactions that were re-added in the active chain will appear as-is in this array, "
                 "and may thus have a positive confirmation count.",
                 {{Type::ELLIPSIS, "", ""}}},
                {Type::STR_HEX, "lastblock",
                 "The hash of the block (target_confirmations-1) from the best block on the main chain, or "
                 "the "
                 "genesis hash if the referenced block does not exist yet. This is typically used to feed "
                 "back "
                 "into listsinceblock the next time you call it. So you would generally use a "
                 "target_confirmations of say 6, so you will be continually re-notified of transactions "
                 "until "
                 "they've reached 6 confirmations plus any new ones"},
            }},
        RPCExampleText{FormatCliExample("listsinceblock", "") +
                       FormatCliExample("listsinceblock", example_hash + " 6") +
                       FormatRpcCurlExample("listsinceblock", example_hash + ", 6")},
        ListSinceBlock,
    };
}

RPCHelpMan gettransaction()
{
    const std::string txid = EXAMPLE_TXID;
    // Leaves out WalletTxResultFields to match with_tx_fields=false in GetTransaction. If that
    // changes, this list has to change with it.
    const std::vector<RPCResult> detail{
        WatchedResult(),
        {Type::STR, "address", true, "The quorvane address involved in the transaction."},
        CategoryResult("The transaction category.\n"),
        {Type::AMOUNT, "amount", std::string{"The amount in "} + COIN_NAME},
        LabelResult(),
        OutputIndexResult(),
        SentFeeResult(),
        AbandonedResult(),
        {Type::ARR,
         "parent_descs",
         true,
         "Only if 'category' is 'received'. List of parent descriptors for the output script of this coin.",
         {{Type::STR, "desc", "The descriptor string."}}},
    };
    return {
        "gettransaction",
        "\nGet detailed information about in-wallet transaction <txid>\n",
        {
            {"txid", RPCArg::Type::STR, Presence::REQUIRED, "The transaction id"},
            IncludeWatchOnlyArg(
                "Whether to include watch-only addresses in balance calculation and details[]"),
            {"verbose", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Whether to include a `decoded` field containing the decoded transaction (equivalent to RPC "
             "decoderawtransaction)"},
        },
        ObjectResult(
            Join({{Type::AMOUNT, "amount", std::string{"The amount in "} + COIN_NAME}, SentFeeResult()},
                 WalletTxResultFields(),
                 {
                     {Type::ARR, "details", "", {{Type::OBJ, "", "", detail}}},
                     {Type::STR_HEX, "hex", "Raw data for transaction"},
                     {Type::OBJ,
                      "decoded",
                      true,
                      "The decoded transaction (only present when `verbose` is passed)",
                      {{Type::ELLIPSIS, "",
                        "Equivalent to the RPC decoderawtransaction method, or the RPC "
                        "getrawtransaction method "
                        "when `verbose` is passed."}}},
                     LastProcessedBlockResult(),
                 })),
        RPCExampleText{FormatCliExample("gettransaction", txid) +
                       FormatCliExample("gettransaction", txid + " true") +
                       FormatCliExample("gettransaction", txid + " false true") +
                       FormatRpcCurlExample("gettransaction", txid)},
        GetTransaction,
    };
}

// Without a default, a missing stop_height reaches ParseHeightRange as an empty optional, and that
// is what selects RescanFromBlock.
RPCHelpMan rescanblockchain()
{
    return {
        "rescanblockchain",
        "\nRescan the local blockchain for wallet related transactions.\n"
        "Note: Use \"getwalletinfo\" to query the scanning progress.\n"
        "The rescan is significantly faster when used on a descriptor wallet\n"
        "and block filters are available (using startup option \"-blockfilterindex=1\").\n",
        {
            {"start_height", RPCArg::Type::NUM, RPCArg::Default{0},
             "block height where the rescan should start"},
            {"stop_height", RPCArg::Type::NUM, Presence::OPTIONAL_NO_DEFAULT,
             "the last block height that should be scanned. If none is provided it will rescan up to the tip "
             "at "
             "return time of this call."},
        },
        RPCResult{
            Type::OBJ,
            "",
            "",
            {
                {Type::NUM, "start_height",
                 "The block height where the rescan started (the requested height or 0)"},
                {Type::NUM, "stop_height",
                 "The height of the last rescanned block. May be null in rare cases if there was a reorg "
                 "and the call didn't scan any blocks because they were already scanned in the "
                 "background."},
            }},
        RPCExampleText{FormatCliExample("rescanblockchain", "100000 120000") +
                       FormatRpcCurlExample("rescanblockchain", "100000, 120000")},
        RescanBlockchain,
    };
}

// The result is false when no scan is running, and also when an earlier request has already asked
// the running one to stop.
RPCHelpMan abortrescan()
{
    return {
        "abortrescan",
        "\nStops current wallet rescan triggered by an RPC call, e.g. by an importprivkey call.\n"
        "Note: Use \"getwalletinfo\" to query the scanning progress.\n",
        {},
        RPCResult{Type::BOOL, "", "Whether the abort was successful"},
        RPCExampleText{"\nImport a private key\n" + FormatCliExample("importprivkey", "\"mykey\"") +
                       "\nAbort the running wallet rescan\n" + FormatCliExample("abortrescan", "") +
                       "\nAs a JSON-RPC call\n" + FormatRpcCurlExample("abortrescan", "")},
        AbortRescan,
    };
}

// The two errors of the handler share one code and differ only in their message: the id is unknown
// to the wallet, or the transaction can't be abandoned.
RPCHelpMan abandontransaction()
{
    return {
        "abandontransaction",
        "\nMark in-wallet transaction <txid> as abandoned\n"
        "This will mark this transaction and all its in-wallet descendants as abandoned which will allow\n"
        "for their inputs to be respent.  It can be used to replace \"stuck\" or evicted transactions.\n"
        "What it has replaced with a higher fee is abandoned, too.\n"
        "It only works on transactions which are not included in a block and are not currently in the "
        "mempool.\n"
        "It has no effect on transactions which are already abandoned.\n"
        "Whoever has seen the transaction can still send it. Only another one that spends the same inputs "
        "cancels it for good.\n",
        {{"txid", RPCArg::Type::STR_HEX, Presence::REQUIRED, "The transaction id"}},
        RPCResult{Type::NULL_VALUE, "", ""},
        BothExamples("abandontransaction", EXAMPLE_TXID),
        AbandonTransaction,
    };
}

} // namespace wallet
