/*
 * Lists a wallet's unspent outputs and keeps the locks that hold outputs back from coin selection.
 * LockUnspent first checks every named output and only then changes locks, while ListLockUnspent
 * reads them back in the form that lockunspent accepts. ListUnspent parses its filters, collects
 * the matching coins under the wallet mutex and returns an array whose entries are made by
 * CoinToJSON when the answer is written, each under a fresh lock. The descriptions at the end
 * declare the arguments and result fields, whose names must agree with what the parsers read and
 * CoinToJSON writes.
 */
#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "interfaces/chain_interface.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/argument_parsing.h"
#include "rpc/framework/help_text.h"
#include "script/descriptor/descriptor.h"
#include "util/hex.h"
#include "wallet/address_forms.h"
#include "wallet/rpc/transaction_entries.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/spend/available_coins.h"
#include "wallet/spend/coin_control.h"
#include "wallet/wallet.h"

#include <memory>
#include <utility>
#include <vector>

namespace wallet {
namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// ---- lockunspent and listlockunspent ----

// Checks everything that can be checked of an output, so that a call changes all of its locks or none.
COutPoint ParseOutputToLock(const CWallet& wallet, const UniValue& output, bool unlock, bool persistent)
{
    // Always throws, and the checks below build on that: the transaction pointer is dereferenced
    // only because a null one has already been refused.
    const auto refuse = [](const char* why) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, std::string{"Invalid parameter, "} + why);
    };
    // The result is dropped on purpose; the call serves as a type check, so that an entry that is
    // no object fails before its keys are examined.
    output.get_object();
    CheckObjectKeyTypes(output, {{"txid", UniValue::Type::String}, {"vout", UniValue::Type::Number}});
    const uint256 txid = ParseHashField(output, "txid");
    // Read as a signed number so that a negative index gets its own message. Converted straight to
    // unsigned, -1 would turn into 4294967295 and be reported as out of bounds.
    const int index = output["vout"].get_int<int>();
    if (index < 0) refuse("vout cannot be negative");
    const COutPoint outpoint{txid, static_cast<uint32_t>(index)};
    const CWalletTx* wtx = wallet.GetWalletTx(txid);
    // Outputs can be locked or unlocked only if the wallet knows their transaction, since both the
    // bounds and the spent state are looked up in wallet data.
    if (!wtx) refuse("unknown transaction");
    // A transaction with two outputs accepts the indexes 0 and 1; 2 is refused.
    if (outpoint.n >= wtx->tx->vout.size()) refuse("vout index out of bounds");
    if (wallet.IsOutputSpent(outpoint)) refuse("expected unspent output");
    // Unlocking needs an existing lock. Locking an output twice is refused too, except with
    // persistent set, which lets a caller turn a lock held in memory into one stored in the
    // database.
    const bool locked = wallet.IsOutputLocked(outpoint);
    if (unlock && !locked) refuse("expected locked output");
    if (!unlock && locked && !persistent) refuse("output already locked");
    return outpoint;
}

// Returns true or throws; it never returns false, even though the help describes a success flag.
UniValue LockUnspent(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    const bool unlock = call.ArgOrDefault<bool>("unlock");
    const bool persistent = call.ArgOrDefault<bool>("persistent");
    const UniValue& outputs = call["transactions"];
    // Without a list, unlock=true releases all locks, while unlock=false changes nothing and still
    // returns true. An empty list takes the other path, where both loops have nothing to do, so
    // unlock=true with [] releases no lock.
    if (outputs.IsNull()) {
        if (unlock && !wallet->UnlockAllOutputs()) {
            throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Unlocking coins failed");
        }
        return true;
    }
    std::vector<COutPoint> outpoints;
    outpoints.reserve(outputs.size());
    // First pass, without any change to the locks. One bad entry throws here and leaves the wallet
    // as it was, even if the entries before it were fine.
    for (const UniValue& output : outputs.get_array()) {
        outpoints.push_back(ParseOutputToLock(*wallet, output, unlock, persistent));
    }

    // A database batch is opened for unlocking as well, whatever persistent says, because the lock
    // to be removed may be a stored one. Only a plain lock in memory does without it and passes a
    // null pointer on.
    std::optional<WalletBatch> batch;
    if (unlock || persistent) batch.emplace(wallet->Database());
    WalletBatch* records = batch ? &*batch : nullptr;
    // Second pass. The mutex has been held since before the checks, so what they found out about
    // each output still holds here.
    for (const COutPoint& outpoint : outpoints) {
        if (unlock && !wallet->UnlockOutput(outpoint, records)) {
            throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Unlocking coin failed");
        }
        if (!unlock && !wallet->LockOutput(outpoint, records)) {
            throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Locking coin failed");
        }
    }
    return true;
}

// Shows the lock list as it stands, without waiting for the chain first. Each entry has the txid
// and vout keys that ParseOutputToLock expects, so a caller can pass the result back to
// lockunspent to release the locks.
UniValue ListLockUnspent(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    UniValue outputs = UniValue::Array();
    for (const COutPoint& outpoint : wallet->ListLockedOutputs()) {
        UniValue output = UniValue::Object();
        output.Add("txid", outpoint.hash.ToString());
        output.Add("vout", outpoint.n);
        outputs.Append(std::move(output));
    }
    return outputs;
}

// ---- listunspent ----

std::set<TxDestination> ParseAddressFilter(const UniValue& addresses)
{
    // An empty set means no filter. Both a null argument and an empty array lead to it, and
    // ListUnspent then skips the filtering step instead of dropping all coins.
    std::set<TxDestination> destinations;
    if (addresses.IsNull()) return destinations;
    for (const UniValue& address : addresses.get_array()) {
        const std::string& text = address.get_str();
        TxDestination destination = ParseAddress(text);
        if (!DestinationHasAddress(destination)) {
            throw JSONRPCErrorObject(RPC_INVALID_ADDRESS_OR_KEY, "Invalid Quorvane address: " + text);
        }
        // Duplicates are detected on the parsed destination and not on the text, so two spellings
        // that parse to the same destination count as one. The message uses the caller's own text,
        // which is still intact after the move.
        if (!destinations.insert(std::move(destination)).second) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Invalid parameter, duplicated address: " + text);
        }
    }
    return destinations;
}

CoinQuery ParseCoinQuery(const UniValue& options)
{
    CoinQuery query;
    // Set explicitly instead of relying on the default of CoinQuery, so that a listing leaves out
    // no coin for its small value unless the caller asks for it.
    query.min_value = 0;
    if (options.IsNull()) return query;
    CheckObjectKeyTypes(options,
                        {
                            {"minimumAmount", {}},
                            {"maximumAmount", {}},
                            {"minimumSumAmount", {}},
                            {"maximumCount", UniValue::Type::Number},
                            {"include_immature_coinbase", UniValue::Type::Bool},
                        },
                        /*allow_null=*/true, /*strict=*/true);
    // The amount keys have an open type in the check above, so the conversion here is what rejects
    // a value that is not an amount. Limits that are not given keep the defaults of CoinQuery.
    if (const UniValue* amount = options.Find("minimumAmount")) query.min_value = AmountFromUniValue(*amount);
    if (const UniValue* amount = options.Find("maximumAmount")) query.max_value = AmountFromUniValue(*amount);
    if (const UniValue* sum = options.Find("minimumSumAmount"))
        query.min_sum_value = AmountFromUniValue(*sum);
    if (const UniValue* count = options.Find("maximumCount")) {
        // Negative counts are raised to zero instead of being refused: -5 becomes 0, while 20
        // stays 20.
        query.max_count = std::max<int64_t>(0, count->get_int<int64_t>());
    }
    if (const UniValue* include = options.Find("include_immature_coinbase")) {
        query.include_immature_coinbase = include->get_bool();
    }
    return query;
}

// Leaves the field out when the provider does not know the script, which is why these fields are
// marked optional in CoinResult.
void AddScriptById(UniValue& entry, const char* name, const SigningProvider& provider, const ScriptId& id)
{
    CScript script;
    if (provider.LookupScript(id, script)) entry.Add(name, BytesToHex(script));
}

// Scripts behind a P2SH or P2WSH output.
void AddInnerScripts(UniValue& entry, const TxDestination& destination, const SigningProvider& provider)
{
    // Used twice, for the output itself and for what a redeem script wraps. A P2WSH output gets
    // witnessScript, a plain P2SH output gets redeemScript, and P2WSH nested in P2SH gets both.
    // For other destinations it does nothing.
    const auto add_witness_script = [&](const TxDestination& outer) {
        const auto* hash = std::get_if<WitnessV0ScriptHash>(&outer);
        if (hash) AddScriptById(entry, "witnessScript", provider, ScriptIdFromWitnessHash(*hash));
    };
    add_witness_script(destination);
    const auto* hash = std::get_if<ScriptHash>(&destination);
    CScript redeem_script;
    // Stops unless the output is P2SH and its redeem script is known; without that script there is
    // no way to see whether a witness script lies inside.
    if (!hash || !provider.LookupScript(ScriptIdFromScriptHash(*hash), redeem_script)) return;
    entry.Add("redeemScript", BytesToHex(redeem_script));
    TxDestination inner;
    // The return value can be ignored, because the helper acts only if the inner destination turns
    // out to be a witness script hash.
    DestinationFromScript(redeem_script, inner);
    add_witness_script(inner);
}

void AddAncestry(UniValue& entry, const CWallet& wallet, const uint256& txid)
{
    uint64_t ancestors = 0;
    uint64_t descendants = 0;
    uint64_t ancestor_size = 0;
    CAmount ancestor_fees = 0;
    wallet.chain().getTxAncestry(txid, ancestors, descendants, &ancestor_size, &ancestor_fees);
    // The count includes the transaction itself, so one that is in the mempool has at least 1.
    // Zero therefore means that it is not there, and the three fields are left out. The number of
    // descendants is fetched only because the call delivers it along with the rest.
    if (ancestors == 0) return;
    entry.Add("ancestorcount", ancestors);
    entry.Add("ancestorsize", ancestor_size);
    // Given as a whole number of the smallest unit, unlike "amount", which goes through
    // AmountToUniv.
    entry.Add("ancestorfees", static_cast<uint64_t>(ancestor_fees));
}

// Needs the wallet mutex, which the callback in ListUnspent takes before each call. The coin
// itself brings its depth and its spendable, solvable and safe flags, while labels, scripts and
// the reused mark are looked up in the wallet at this moment.
UniValue CoinToJSON(const CWallet& wallet, const COutput& coin)
{
    const CScript& script = coin.txout.scriptPubKey;
    TxDestination destination;
    DestinationFromScript(script, destination);
    // May be null when the wallet has no provider for the script, so both uses below test it
    // first.
    const std::unique_ptr<SigningProvider> provider = wallet.GetSolvingProvider(script);
    UniValue entry = UniValue::Object();
    entry.Add("txid", coin.outpoint.hash.ToString());
    entry.Add("vout", static_cast<int>(coin.outpoint.n));
    // Scripts without an address form, such as a bare public key, still get an entry, but without
    // address, label and inner scripts.
    if (DestinationHasAddress(destination)) {
        AddAddressField(entry, destination);
        const AddressBookEntry* book_entry = FindEntryOfPayment(wallet, destination);
        if (book_entry) entry.Add("label", *book_entry->label);
        if (provider) AddInnerScripts(entry, destination, *provider);
    }
    entry.Add("scriptPubKey", BytesToHex(script));
    entry.Add("amount", AmountToUniv(coin.txout.nValue));
    entry.Add("confirmations", coin.depth);
    // Ancestry in the mempool matters for unconfirmed coins only, so the lookup through the chain
    // interface is spared for confirmed ones.
    if (coin.depth == 0) AddAncestry(entry, wallet, coin.outpoint.hash);
    entry.Add("spendable", coin.spendable);
    entry.Add("solvable", coin.solvable);
    // Both conditions are needed: the flag says that a descriptor can be inferred, and the
    // provider supplies the keys and scripts for it.
    if (coin.solvable && provider) entry.Add("desc", DescriptorFromScript(script, *provider)->PublicText());
    AddParentDescriptors(wallet, script, entry);
    // The field depends on the wallet flag and not on the coin: with the flag set, coins that were
    // not reused carry it as well, with the value false.
    if (wallet.IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE)) {
        entry.Add("reused", wallet.IsUsedDestinationScript(script));
    }
    entry.Add("safe", coin.safe);
    return entry;
}

UniValue ListUnspent(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    CoinControlSettings settings;
    // All arguments are read before the wait and the lock, so a bad address or option fails at
    // once and without holding up the wallet.
    settings.m_min_confirmations = call.ArgOrDefault<int>("minconf");
    settings.m_max_confirmations = call.ArgOrDefault<int>("maxconf");
    const std::set<TxDestination> wanted = ParseAddressFilter(call["addresses"]);
    settings.m_allow_unsafe = call.ArgOrDefault<bool>("include_unsafe");
    // Coins on used addresses are listed too; in wallets that avoid reuse they can be told apart
    // by the "reused" field.
    settings.m_skip_used_addresses = false;
    const CoinQuery query = ParseCoinQuery(call["query_options"]);

    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    // The list is shared, because the callback below goes on reading it after this function has
    // returned and its local variables are gone.
    const auto coins =
        std::make_shared<std::vector<COutput>>(CollectListableCoins(*wallet, &settings, query).Flatten());
    if (!wanted.empty()) {
        // The addresses are not part of the query, so they are applied to the coins it has already
        // returned. A coin whose destination is not among the wanted ones is erased, including one
        // whose script has no address form.
        std::erase_if(*coins, [&](const COutput& coin) {
            TxDestination destination;
            DestinationFromScript(coin.txout.scriptPubKey, destination);
            return !wanted.contains(destination);
        });
    }
    // Strangers can pay a million coins to a wallet. As objects they would fill the memory.
    constexpr size_t TEXT_PER_COIN = 400;
    // Captures the wallet reference and the list by value to keep both alive until the last entry
    // is written. By then the lock of this function has been released, so each entry takes the
    // mutex anew and other threads can use the wallet in between. The set of coins and their
    // depths stay those of the collection, whatever happens to the wallet meanwhile.
    auto make = [wallet, coins](size_t index) {
        const UniqueLock coin_lock{wallet->m_wallet_mutex};
        return CoinToJSON(*wallet, coins->at(index));
    };
    // The text size is an estimate from the number of coins: 3 coins are put at 1200 characters.
    // The number of entries, by contrast, is exact.
    return UniValue::ArrayMadeWhenWritten(
        {.size = coins->size(), .text_size = coins->size() * TEXT_PER_COIN, .make = std::move(make)});
}

// ---- Descriptions ----

constexpr const char* EXAMPLE_OUTPUT = R"([{"txid":"mytxid","vout":1}])";

// One walk through listing, locking, checking and unlocking, shared by the help of lockunspent and
// listlockunspent. The single quotes are for the shell, which would otherwise strip the double
// quotes from the JSON.
std::string LockExamples()
{
    return "\nList the unspent transactions\n" + FormatCliExample("listunspent", "") +
           "\nLock an unspent transaction\n" +
           FormatCliExample("lockunspent", std::string{"false '"} + EXAMPLE_OUTPUT + "'") +
           "\nList the locked transactions\n" + FormatCliExample("listlockunspent", "") +
           "\nUnlock the transaction again\n" +
           FormatCliExample("lockunspent", std::string{"true '"} + EXAMPLE_OUTPUT + "'");
}

// These names must be the same as in ParseCoinQuery, whose strict check refuses any other key.
// Adding an option means changing both places.
std::vector<RPCArg> CoinQueryArgs()
{
    const std::string unit = COIN_NAME;
    return {
        {"minimumAmount", RPCArg::Type::AMOUNT, RPCArg::Default{"0.00"},
         "Minimum value of each UTXO in " + unit},
        {"maximumAmount", RPCArg::Type::AMOUNT, RPCArg::DefaultText{"unlimited"},
         "Maximum value of each UTXO in " + unit},
        {"maximumCount", RPCArg::Type::NUM, RPCArg::DefaultText{"unlimited"}, "Maximum number of UTXOs"},
        {"minimumSumAmount", RPCArg::Type::AMOUNT, RPCArg::DefaultText{"unlimited"},
         "Minimum sum value of all UTXOs in " + unit},
        {"include_immature_coinbase", RPCArg::Type::BOOL, RPCArg::Default{false},
         "Include immature coinbase UTXOs"},
    };
}

// The fields marked with true are those that CoinToJSON leaves out under some condition, such as
// the three ancestor fields for confirmed coins. If a field becomes conditional there, its entry
// here needs the mark too.
std::vector<RPCResult> CoinResult()
{
    return {
        {Type::STR_HEX, "txid", "the transaction id"},
        {Type::NUM, "vout", "the vout value"},
        {Type::STR, "address", true, "the quorvane address"},
        {Type::STR, "label", true, "The associated label, or \"\" for the default label"},
        {Type::STR, "scriptPubKey", "the output script"},
        {Type::AMOUNT, "amount", std::string{"the transaction output amount in "} + COIN_NAME},
        {Type::NUM, "confirmations", "The number of confirmations"},
        {Type::NUM, "ancestorcount", true,
         "The number of in-mempool ancestor transactions, including this one (if transaction is in the "
         "mempool)"},
        {Type::NUM, "ancestorsize", true,
         "The virtual transaction size of in-mempool ancestors, including this one (if transaction is in the "
         "mempool)"},
        {Type::AMOUNT, "ancestorfees", true,
         std::string{"The total fees of in-mempool ancestors (including this one) with fee deltas used for "
                     "mining priority in "} +
             QUARK_NAME + " (if transaction is in the mempool)"},
        {Type::STR_HEX, "redeemScript", true, "The redeem script if the output script is P2SH"},
        {Type::STR, "witnessScript", true, "witness script if the output script is P2WSH or P2SH-P2WSH"},
        {Type::BOOL, "spendable", "Whether we have the private keys to spend this output"},
        {Type::BOOL, "solvable", "Whether we know how to spend this output, ignoring the lack of keys"},
        {Type::BOOL, "reused", true,
         "(only present if avoid_reuse is set) Whether this output is reused/dirty (sent to an address that "
         "was "
         "previously spent from)"},
        {Type::STR, "desc", true, "(only when solvable) A descriptor for spending this output"},
        {Type::ARR,
         "parent_descs",
         "List of parent descriptors for the output script of this coin.",
         {{Type::STR, "desc", "The descriptor string."}}},
        {Type::BOOL, "safe",
         "Whether this output is considered safe to spend. Unconfirmed transactions\n"
         "from outside keys and unconfirmed replacement transactions are considered unsafe\n"
         "and are not eligible for spending by fundrawtransaction and sendtoaddress."},
    };
}

} // namespace

RPCHelpMan lockunspent()
{
    // Only "persistent" has a real default. "transactions" has just a text for the help, so that
    // LockUnspent can still see a null when the list is not given.
    return {
        "lockunspent",
        "\nUpdates list of temporarily unspendable outputs.\n"
        "Temporarily lock (unlock=false) or unlock (unlock=true) specified transaction outputs.\n"
        "If no transaction outputs are specified when unlocking then all current locked transaction outputs "
        "are "
        "unlocked.\n"
        "A locked transaction output will not be chosen by automatic coin selection, when spending "
        "quorvanes.\n"
        "Locks are stored in memory only, unless persistent=true, in which case they will be written to the\n"
        "wallet database and loaded on node start. Unwritten (persistent=false) locks are always cleared\n"
        "when the node stops or fails. Unlocking will clear both persistent and not.\n"
        "Also see the listunspent call\n",
        {
            {"unlock", RPCArg::Type::BOOL, Presence::REQUIRED,
             "Whether to unlock (true) or lock (false) the specified transactions"},
            // No list at all is another thing than an empty one.
            {"transactions",
             RPCArg::Type::ARR,
             RPCArg::DefaultText{"[]"},
             "The transaction outputs and within each, the txid (string) vout (numeric).",
             {{"",
               RPCArg::Type::OBJ,
               Presence::OPTIONAL_NO_DEFAULT,
               "",
               {
                   {"txid", RPCArg::Type::STR_HEX, Presence::REQUIRED, "The transaction id"},
                   {"vout", RPCArg::Type::NUM, Presence::REQUIRED, "The output number"},
               }}}},
            {"persistent", RPCArg::Type::BOOL, RPCArg::Default{false},
             "Whether to write/erase this lock in the wallet database, or keep the change in memory only. "
             "Ignored "
             "for unlocking."},
        },
        RPCResult{Type::BOOL, "", "Whether the command was successful or not"},
        RPCExampleText{LockExamples() + "\nLock the transaction persistently in the wallet database\n" +
                       FormatCliExample("lockunspent", std::string{"false '"} + EXAMPLE_OUTPUT + "' true") +
                       "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("lockunspent", std::string{"false, "} + EXAMPLE_OUTPUT)},
        LockUnspent,
    };
}

RPCHelpMan listlockunspent()
{
    // Takes no arguments, and its two result fields are the keys that ListLockUnspent writes for
    // each output.
    return {
        "listlockunspent",
        "\nReturns list of temporarily unspendable outputs.\n"
        "See the lockunspent call to lock and unlock transactions for spending.\n",
        {},
        ListResult({
            {Type::STR_HEX, "txid", "The transaction id locked"},
            {Type::NUM, "vout", "The vout value"},
        }),
        RPCExampleText{LockExamples() + "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("listlockunspent", "")},
        ListLockUnspent,
    };
}

RPCHelpMan listunspent()
{
    // A JSON array with two quoted addresses. The command line examples wrap it in single quotes,
    // while the JSON-RPC example inserts it as it is.
    const std::string addresses =
        "[\"" + std::string{ExampleAddresses[0]} + "\",\"" + ExampleAddresses[1] + "\"]";
    // With the default minconf of 1, unconfirmed coins are left out, so the ancestor fields can
    // only show up when a caller passes 0. The upper default of 9999999 is a number like any other
    // and is applied as a limit.
    return {
        "listunspent",
        "\nReturns array of unspent transaction outputs\n"
        "with between minconf and maxconf (inclusive) confirmations.\n"
        "Optionally filter to only include txouts paid to specified addresses.\n",
        {
            {"minconf", RPCArg::Type::NUM, RPCArg::Default{1}, "The minimum confirmations to filter"},
            {"maxconf", RPCArg::Type::NUM, RPCArg::Default{9'999'999}, "The maximum confirmations to filter"},
            {"addresses",
             RPCArg::Type::ARR,
             RPCArg::Default{UniValue::Array()},
             "The quorvane addresses to filter",
             {{"address", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT, "quorvane address"}}},
            {"include_unsafe", RPCArg::Type::BOOL, RPCArg::Default{true},
             "Include outputs that are not safe to spend\nSee description of \"safe\" attribute below."},
            {"query_options", RPCArg::Type::OBJ_NAMED_PARAMS, Presence::OPTIONAL_NO_DEFAULT, "",
             CoinQueryArgs(), RPCArgSettings{.oneline_description = "query_options"}},
        },
        ListResult(CoinResult()),
        RPCExampleText{
            FormatCliExample("listunspent", "") +
            FormatCliExample("listunspent", "6 9999999 '" + addresses + "'") +
            FormatRpcCurlExample("listunspent", "6, 9999999, " + addresses) +
            FormatCliExample("listunspent", "6 9999999 '[]' true '{ \"minimumAmount\": 0.005 }'") +
            FormatRpcCurlExample("listunspent", "6, 9999999, [] , true, { \"minimumAmount\": 0.005 } ")},
        ListUnspent,
    };
}

} // namespace wallet
