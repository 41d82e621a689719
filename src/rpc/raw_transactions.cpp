/*
 * Looks up, builds and decodes raw transactions, and registers the whole group of methods. A
 * lookup goes from the txid and an optional block to the transaction, then at higher verbosity to
 * the undo data with the coins it spent, and ends in TxToJSON, which adds where the block stands
 * in the active chain. Building and decoding just turn arguments into a transaction and hex into
 * JSON. The functions that describe arguments and results have to match what the handlers read and
 * write. The code here takes cs_main briefly for block index reads and does not hold it while
 * reading blocks from disk.
 */
#include "rpc/raw_transactions.h"

#include "codec/hex_decoding.h"
#include "index/transaction_index.h"
#include "kernel/cs_main.h"
#include "node/node_context.h"
#include "node/transaction_broadcast.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/raw_transaction_arguments.h"
#include "rpc/node_access.h"
#include "rpc/raw_transaction_methods.h"
#include "util/checks.h"
#include "util/uint256.h"
#include "validation/chainstate_manager.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <string>
#include <utility>
#include <vector>

namespace {

using Type = RPCResult::Type;

// Serves two methods: decoderawtransaction shows these fields alone, getrawtransaction puts them
// after its block fields. Just the wording for the txid differs, so it is passed in. A bare true
// before a description marks a field that may be absent: a coinbase input has "coinbase" where
// others have "txid", "vout" and "scriptSig".
std::vector<RPCResult> DecodedTransactionDoc(const std::string& txid_description)
{
    // The bounds given for the weight mean that vsize is a quarter of it, rounded up: a weight of
    // 561 goes with a vsize of 141, as 141*4-3 is 561 and 141*4 is 564.
    return {
        {Type::STR_HEX, "txid", txid_description},
        {Type::STR_HEX, "hash", "The transaction hash (differs from txid for witness transactions)"},
        {Type::NUM, "size", "The serialized transaction size"},
        {Type::NUM, "vsize", "The virtual transaction size (differs from size for witness transactions)"},
        {Type::NUM, "weight", "The transaction's weight (between vsize*4-3 and vsize*4)"},
        {Type::NUM, "version", "The version"},
        {Type::TIMESTAMP, "locktime", "The lock time"},
        {Type::ARR,
         "vin",
         "",
         {{Type::OBJ,
           "",
           "",
           {
               {Type::STR_HEX, "coinbase", true, "The coinbase value (only if coinbase transaction)"},
               {Type::STR_HEX, "txid", true, "The transaction id (if not coinbase transaction)"},
               {Type::NUM, "vout", true, "The output number (if not coinbase transaction)"},
               {Type::OBJ,
                "scriptSig",
                true,
                "The script (if not coinbase transaction)",
                {
                    {Type::STR, "asm", "Disassembly of the signature script"},
                    {Type::STR_HEX, "hex", "The raw signature script bytes, hex-encoded"},
                }},
               {Type::ARR,
                "txinwitness",
                true,
                "",
                {{Type::STR_HEX, "hex", "hex-encoded witness data (if any)"}}},
               {Type::NUM, "sequence", "The script sequence number"},
           }}}},
        {Type::ARR,
         "vout",
         "",
         {{Type::OBJ,
           "",
           "",
           {
               {Type::AMOUNT, "value", "The value in " + std::string{COIN_NAME}},
               {Type::NUM, "n", "index"},
               {Type::OBJ, "scriptPubKey", "", ScriptPubKeyToJSON()},
           }}}},
    };
}

// getrawtransaction

uint32_t StatusOf(const CBlockIndex& block)
{
    // The status changes while the node runs, for instance when pruning drops block data, so it is
    // read under the lock and returned as a copy. It may be out of date as soon as the lock is
    // gone, which is why ReadSpentCoins checks its disk reads as well.
    const UniqueLock lock{cs_main};
    return block.nStatus;
}

// Picks the reason that helps the caller most and throws in any case, so GetRawTransaction can use
// its transaction pointer afterwards without another test. The block is the one named in the call,
// or null if none was.
[[noreturn]] void RefuseUnknownTransaction(const CBlockIndex* block)
{
    // A block without its data cannot show whether the transaction is in it. This case therefore
    // gets its own error and is not reported as a missing transaction.
    if (block && !(StatusOf(*block) & BLOCK_HAVE_DATA)) {
        throw JSONRPCErrorObject(RPC_MISC_ERROR, "Block not available");
    }
    // Stands when no block was named and the index exists and has caught up. The branches below
    // replace it with something more exact.
    std::string reason = "No such mempool or blockchain transaction";
    if (block) {
        reason = "No such transaction found in the provided block";
    } else if (!g_transaction_index) {
        reason = "No such mempool transaction. Use -txindex or provide a block hash to enable blockchain "
                 "transaction queries";
    } else if (!g_transaction_index->BlockUntilSyncedToCurrentChain()) {
        reason = "No such mempool transaction. Blockchain transactions are still in the process of being "
                 "indexed";
    }
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                             reason + ". Use gettransaction for wallet transactions.");
}

// None for a transaction that spent nothing, or not in a block that was ever connected.
std::optional<CTxUndo> ReadSpentCoins(const CTransaction& tx, const CBlockIndex& entry,
                                      const node::BlockManager& blockman)
{
    // The coinbase is ruled out first because it spends no coins; the index arithmetic at the end
    // relies on this too.
    if (tx.IsCoinBase() || !(StatusOf(entry) & BLOCK_HAVE_UNDO)) return std::nullopt;
    // Once the status says that undo data exists, a failed read is an internal error. Returning
    // none instead would hide it, as the caller would simply leave out the prevouts.
    const auto require = [](bool read, const char* what) {
        if (read) return;
        throw JSONRPCErrorObject(RPC_INTERNAL_ERROR,
                                 std::string{what} + " data expected but can't be read. This could be due to "
                                                     "disk corruption or a conflict with a pruning event.");
    };
    CBlockUndo undo;
    CBlock block;
    require(blockman.ReadBlockUndo(undo, entry), "Undo");
    require(blockman.ReadBlock(block, entry), "Block");
    // Undo records are matched by position, so the whole block is read just to learn where the
    // transaction stands in it. A transaction at position 3 has record 2, since the records start
    // with the transaction after the coinbase.
    const auto found = std::find_if(block.vtx.begin(), block.vtx.end(), [&tx](const TransactionRef& other) {
        return other->GetHash() == tx.GetHash();
    });
    // Without a position there is no record to pick, and the caller shows the transaction without
    // prevouts.
    if (found == block.vtx.end()) return std::nullopt;
    // The coinbase has no record.
    return std::move(undo.transactions.at(std::distance(block.vtx.begin(), found) - 1));
}

// Null means that the argument was omitted, while a hash that leads to no block is an error. The
// caller can therefore take a null block to mean that none was named. The block need not be in the
// active chain.
const CBlockIndex* ReadBlockArgument(const ChainstateManager& chainman, const UniValue& hash)
{
    if (hash.IsNull()) return nullptr;
    if (const CBlockIndex* block = FindBlock(chainman, ParseHashValue(hash, "parameter 3"))) return block;
    throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Block hash not found");
}

UniValue GetRawTransaction(const RPCCall& call)
{
    const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
    const ChainstateManager& chainman = RequireChainman(node);
    const uint256 txid = ParseHashValue(call["txid"], "parameter 1");
    // A merkle root over a single transaction is that transaction's id, so the root identifies the
    // genesis coinbase. Testing before the lookup gives this case its own message in place of a
    // general "not found".
    if (txid == chainman.GetParams().genesis.hashMerkleRoot) {
        throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY,
                                 "The genesis block coinbase is not considered an ordinary transaction and "
                                 "cannot be retrieved");
    }
    // Accepts true and false besides numbers, which is why the argument's definition switches off
    // the usual type check.
    const int verbosity = ParseVerbosityValue(call["verbosity"], 0, /*allow_bool=*/true);
    const CBlockIndex* const given_block = ReadBlockArgument(chainman, call["blockhash"]);

    // Set by the lookup. If it stays null, as for a transaction that is in no block yet, TxToJSON
    // adds no block fields.
    uint256 block_hash;
    const TransactionRef tx =
        node::FindTransaction(given_block, node.mempool.get(), txid, block_hash, chainman.m_blockman);
    if (!tx) RefuseUnknownTransaction(given_block);
    // A negative number acts like 0. The bare hex says nothing about the block, even if one was
    // named.
    if (verbosity <= 0) return TransactionToHex(*tx);

    const Chainstate& chainstate = chainman.GetActiveChainstate();
    UniValue result = UniValue::Object();
    // A named block on a stale branch is accepted and reported with false here. The scope ends the
    // lock before the disk reads below and before TxToJSON takes it again.
    if (given_block) {
        const UniqueLock lock{cs_main};
        result.Add("in_active_chain", chainstate.m_chain.Contains(*given_block));
    }
    // If no block was named, the hash from the lookup leads to the entry. An unconfirmed
    // transaction leaves this null, and then no undo data is sought.
    const CBlockIndex* const block = given_block ? given_block : FindBlock(chainman, block_hash);
    std::optional<CTxUndo> undo;
    // This costs two disk reads, of the undo data and of the whole block, so it is kept for
    // verbosity 2 and above.
    if (verbosity > 1 && block) undo = ReadSpentCoins(*tx, *block, chainman.m_blockman);
    // Prevouts are asked for just when there is a record to take them from. A coinbase or an
    // unconfirmed transaction therefore looks the same at verbosity 2 as at verbosity 1.
    TxToJSON(*tx, block_hash, result, chainstate, undo ? &*undo : nullptr,
             undo ? TxVerbosity::SHOW_DETAILS_WITH_PREVOUT : TxVerbosity::SHOW_DETAILS);
    return result;
}

// The optional members follow the paths through GetRawTransaction and TxToJSON: "in_active_chain"
// needs a named block, and the block fields are missing for an unconfirmed transaction. A block
// off the active chain has "confirmations", with the value 0, but neither of the two times.
std::vector<RPCResult> TransactionInBlockDoc()
{
    std::vector<RPCResult> members{
        {Type::BOOL, "in_active_chain", true,
         "Whether specified block is in the active chain or not (only present with explicit \"blockhash\" "
         "argument)"},
        {Type::STR_HEX, "blockhash", true, "the block hash"},
        {Type::NUM, "confirmations", true, "The confirmations"},
        {Type::TIMESTAMP, "blocktime", true, "The block time expressed in " + std::string{UNIX_EPOCH_TIME}},
        {Type::NUM, "time", true, "Same as \"blocktime\""},
        {Type::STR_HEX, "hex", "The serialized, hex-encoded data for 'txid'"},
    };
    std::ranges::move(DecodedTransactionDoc("The transaction id (same as provided)"),
                      std::back_inserter(members));
    return members;
}

// Lists what verbosity 2 adds; the ellipsis entries stand for the fields of verbosity 1, once for
// the transaction and once within an input. The fee and the prevouts are optional because
// ReadSpentCoins can return nothing.
std::vector<RPCResult> TransactionWithPrevoutsDoc()
{
    const std::string unit = COIN_NAME;
    return {
        {Type::ELLIPSIS, "", "Same output as verbosity = 1"},
        {Type::NUM, "fee", true,
         "transaction fee in " + unit + ", omitted if block undo data is not available"},
        {Type::ARR,
         "vin",
         "",
         {{Type::OBJ,
           "",
           "utxo being spent",
           {
               {Type::ELLIPSIS, "", "Same output as verbosity = 1"},
               {Type::OBJ,
                "prevout",
                true,
                "The previous output, omitted if block undo data is not available",
                {
                    {Type::BOOL, "generated", "Coinbase or not"},
                    {Type::NUM, "height", "The height of the prevout"},
                    {Type::AMOUNT, "value", "The value in " + unit},
                    {Type::OBJ, "scriptPubKey", "", ScriptPubKeyToJSON()},
                }},
           }}}},
    };
}

} // namespace

// The three results belong to the three ways through GetRawTransaction: the early return with hex,
// the details, and the details with prevouts.
RPCHelpMan getrawtransaction()
{
    constexpr const char* METHOD = "getrawtransaction";
    return {
        METHOD,
        "By default, this call only returns a transaction if it is in the mempool. If -txindex is enabled\n"
        "and no blockhash argument is passed, it will return the transaction if it is in the mempool or any "
        "block.\n"
        "If a blockhash argument is passed, it will return the transaction if\n"
        "the specified block is available and the transaction is in that block.\n"
        "\nHint: Use gettransaction for wallet transactions.\n"
        "\nIf verbosity is 0 or omitted, returns the serialized transaction as a hex-encoded string.\n"
        "If verbosity is 1, returns a JSON Object with information about the transaction.\n"
        "If verbosity is 2, returns a JSON Object with information about the transaction, including fee and "
        "prevout information.",
        {
            {"txid", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The transaction id"},
            {"verbosity|verbose", RPCArg::Type::NUM, RPCArg::Default{0},
             "0 for hex-encoded data, 1 for a JSON object, and 2 for JSON object with fee and prevout",
             RPCArgSettings{.no_type_check = true}},
            {"blockhash", RPCArg::Type::STR_HEX, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
             "The block in which to look for the transaction"},
        },
        {
            RPCResult{"if verbosity is not set or set to 0", Type::STR, "data",
                      "The serialized transaction as a hex-encoded string for 'txid'"},
            RPCResult{"if verbosity is set to 1", Type::OBJ, "", "", TransactionInBlockDoc()},
            RPCResult{"for verbosity = 2", Type::OBJ, "", "", TransactionWithPrevoutsDoc()},
        },
        RPCExampleText{FormatCliExample(METHOD, "\"mytxid\"") + FormatCliExample(METHOD, "\"mytxid\" 1") +
                       FormatRpcCurlExample(METHOD, "\"mytxid\", 1") +
                       FormatCliExample(METHOD, "\"mytxid\" 0 \"myblockhash\"") +
                       FormatCliExample(METHOD, "\"mytxid\" 1 \"myblockhash\"") +
                       FormatCliExample(METHOD, "\"mytxid\" 2 \"myblockhash\"")},
        GetRawTransaction,
    };
}

// The handler passes on the arguments alone, with no chain state, so the inputs are not compared
// with existing coins. The hex it returns can be handed to the signing methods.
RPCHelpMan createrawtransaction()
{
    constexpr const char* METHOD = "createrawtransaction";
    const std::string input = R"([{"txid":"myid","vout":0}])";
    const std::string address = R"([{"address":0.01}])";
    const std::string data = R"([{"data":"00010203"}])";
    return {
        METHOD,
        "\nCreate a transaction spending the given inputs and creating new outputs.\n"
        "Outputs can be addresses or data.\n"
        "Returns hex-encoded raw transaction.\n"
        "Note that the transaction's inputs are not signed, and\n"
        "it is not stored in the wallet or transmitted to the network.\n",
        CreateTransactionArgsDoc(),
        RPCResult{Type::STR_HEX, "transaction", "hex string of the transaction"},
        RPCExampleText{FormatCliExample(METHOD, "'" + input + "' '" + address + "'") +
                       FormatCliExample(METHOD, "'" + input + "' '" + data + "'") +
                       FormatRpcCurlExample(METHOD, input + ", " + address) +
                       FormatRpcCurlExample(METHOD, input + ", " + data)},
        [](const RPCCall& call) -> UniValue {
            return TransactionToHex(CTransaction{BuildDescribedTransaction(call)});
        },
    };
}

RPCHelpMan decoderawtransaction()
{
    return {
        "decoderawtransaction",
        "Return a JSON object representing the serialized, hex-encoded transaction.",
        {
            {"hexstring", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The transaction hex string"},
            IsWitnessArgument(),
        },
        ObjectResult(DecodedTransactionDoc("The transaction id")),
        BothExamples("decoderawtransaction", "\"hexstring\""),
        [](const RPCCall& call) {
            // The same bytes can sometimes be read both with and without witness data, because the
            // count of a transaction without inputs looks like the witness marker. The second
            // argument lets the caller say which form is meant.
            const CTransaction tx{DecodeTransactionArgument(call["hexstring"], call["iswitness"])};
            UniValue result = UniValue::Object();
            // There is no block to report, hence the null hash. The hex is left out because the
            // caller has just sent it.
            TxToUniv(tx, /*block_hash=*/uint256{}, result, /*include_hex=*/false);
            return result;
        },
    };
}

// BuildDescribedTransaction reads these arguments by name, so a name changed here has to change
// there too. Other methods that build a transaction can use the same pair.
std::vector<RPCArg> CreateTransactionArgsDoc()
{
    constexpr RPCArg::Presence OPTIONAL = RPCArg::Presence::OPTIONAL_NO_DEFAULT;
    // The outputs skip the type check because they may come as an array or as a dictionary, and a
    // check for the declared type would refuse the dictionary.
    return {
        {"inputs",
         RPCArg::Type::ARR,
         RPCArg::Presence::REQUIRED,
         "The inputs",
         {{"",
           RPCArg::Type::OBJ,
           OPTIONAL,
           "",
           {
               {"txid", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED, "The transaction id"},
               {"vout", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "The output number"},
               {"sequence", RPCArg::Type::NUM,
                RPCArg::DefaultText{"depends on the value of the 'replaceable' and 'locktime' arguments"},
                "The sequence number"},
           }}}},
        {"outputs",
         RPCArg::Type::ARR,
         RPCArg::Presence::REQUIRED,
         "The outputs specified as key-value pairs.\n"
         "Each key may only appear once, i.e. there can only be one 'data' output, and no address may be "
         "duplicated.\n"
         "At least one output of either type must be specified.\n"
         "For compatibility reasons, a dictionary, which holds the key-value pairs directly, is also\n"
         "                             accepted as second parameter.",
         {
             {"",
              RPCArg::Type::OBJ_USER_KEYS,
              OPTIONAL,
              "",
              {{"address", RPCArg::Type::AMOUNT, RPCArg::Presence::REQUIRED,
                "A key-value pair. The key (string) is the quorvane address, the value (float or string) is "
                "the amount in " +
                    std::string{COIN_NAME}}}},
             {"",
              RPCArg::Type::OBJ,
              OPTIONAL,
              "",
              {{"data", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
                "A key-value pair. The key must be \"data\", the value is hex-encoded data"}}},
         },
         RPCArgSettings{.no_type_check = true}},
        {"locktime", RPCArg::Type::NUM, RPCArg::Default{0},
         "Raw locktime. Non-0 value also locktime-activates inputs"},
        {"replaceable", RPCArg::Type::BOOL, RPCArg::DefaultText{"true"},
         "Marks this transaction as BIP125-replaceable.\n"
         "Allows this transaction to be replaced by a transaction with higher fees. If provided, it is an "
         "error if explicit sequence numbers are incompatible."},
    };
}

// The last argument is passed as an optional value, so that leaving it out stays distinct from
// giving true or false. The help promises an error for incompatible sequence numbers just when it
// is provided.
CMutableTransaction BuildDescribedTransaction(const RPCCall& call)
{
    return BuildRawTransaction(call["inputs"], call["outputs"], call["locktime"],
                               call.OptionalArg<bool>("replaceable"));
}

// Works in two steps: TxToUniv writes the transaction, then the block fields follow from the block
// index. The first step gets a null hash even when the block is known, because the hash is added
// here and would otherwise appear twice.
void TxToJSON(const CTransaction& tx, const uint256& block_hash, UniValue& object,
              const Chainstate& chainstate, const CTxUndo* undo, TxVerbosity verbosity)
{
    // A caller that passes a lower level gets an error for its request, and the node keeps
    // running.
    NONFATAL_CHECK(verbosity >= TxVerbosity::SHOW_DETAILS);
    TxToUniv(tx, /*block_hash=*/uint256{}, object, /*include_hex=*/true, undo, verbosity);
    if (block_hash.IsNull()) return;

    object.Add("blockhash", block_hash.GetHex());
    // One lock covers the lookup, the chain test and the height, so the count of confirmations
    // belongs to a single state of the chain.
    const UniqueLock lock{cs_main};
    const CBlockIndex* const block = chainstate.m_chainman.m_tree.Find(block_hash);
    // A hash without an entry leaves the object with the "blockhash" field and nothing after it.
    if (!block) return;
    // Zero tells a block on a stale branch from a missing one. The times are left out for it.
    if (!chainstate.m_chain.Contains(*block)) {
        object.Add("confirmations", 0);
        return;
    }
    // The block itself counts: with the tip at height 100, a block at height 98 has 3
    // confirmations and the tip has 1.
    object.Add("confirmations", chainstate.m_chain.Height() - block->nHeight + 1);
    object.Add("time", block->nTime);
    object.Add("blocktime", block->nTime);
}

// A method of this group can be called once its entry is in this list; declaring it in the header
// is not enough.
void RegisterRawTransactionRPCs(RPCCommandTable& table)
{
    // The table receives the addresses of these entries, so they have to outlive this function.
    // Static storage ensures that; a plain local array would leave dangling pointers.
    static const CRPCCommand COMMANDS[]{
        {"rawtransactions", &getrawtransaction},
        {"rawtransactions", &createrawtransaction},
        {"rawtransactions", &decoderawtransaction},
        {"rawtransactions", &decodescript},
        {"rawtransactions", &combinerawtransaction},
        {"rawtransactions", &signrawtransactionwithkey},
        {"rawtransactions", &decodepsbt},
        {"rawtransactions", &combinepsbt},
        {"rawtransactions", &finalizepsbt},
        {"rawtransactions", &createpsbt},
        {"rawtransactions", &converttopsbt},
        {"rawtransactions", &utxoupdatepsbt},
        {"rawtransactions", &descriptorprocesspsbt},
        {"rawtransactions", &joinpsbts},
        {"rawtransactions", &analyzepsbt},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
