/*
 * Answers the RPC calls that report what a wallet holds or has received. The balance handlers take
 * their figures from ComputeBalance and differ in which parts they add up or list, while the two
 * getreceivedby calls share GetReceived, which first settles a set of scripts and then adds up the
 * outputs that pay to them. A handler finds its wallet from the request and waits for it to catch
 * up with the chain before it computes; where it locks the wallet mutex, it does so after that
 * wait. The functions at the end tie each handler to its help text, arguments and result
 * description.
 */
#include "codec/json_encoding.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/help_text.h"
#include "wallet/address_forms.h"
#include "wallet/balances.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

namespace wallet {
namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

// Kept as a std::string so that the help texts below can join it to string literals with +.
const std::string UNIT{COIN_NAME};

// Reports trusted funds alone; pending and immature amounts stay out of the sum. With 5 trusted of
// the wallet's own and 2 trusted but watched, the answer is 7 when watch-only is included and 5
// when it is not.
UniValue GetBalance(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    // A null pointer means that the argument was left out, which is accepted just like "*". Any
    // other text is refused before a balance is computed.
    const std::string* dummy = call.OptionalArg<std::string>("dummy");
    if (dummy && *dummy != "*") {
        throw JSONRPCErrorObject(RPC_METHOD_DEPRECATED,
                                 "dummy first argument must be excluded or set to \"*\".");
    }
    const int min_depth = call.ArgOrDefault<int>("minconf");
    // The defaults of these two flags depend on the wallet, so helpers that get the wallet resolve
    // them, instead of ArgOrDefault with a fixed value as for minconf.
    const bool include_watched = IncludeWatchOnlyFromParam(call["include_watchonly"], *wallet);
    const bool avoid_reuse = ReuseProtectionFromParam(*wallet, call["avoid_reuse"]);
    const Balance balance = ComputeBalance(*wallet, min_depth, avoid_reuse);
    return AmountToUniv(balance.mine_trusted + (include_watched ? balance.watchonly_trusted : 0));
}

// Serves both the "mine" and the "watchonly" object. The keys must stay in step with
// BalanceResult, which describes them in the help.
UniValue BalanceToJSON(CAmount trusted, CAmount pending, CAmount immature)
{
    UniValue object = UniValue::Object();
    object.Add("trusted", AmountToUniv(trusted));
    object.Add("untrusted_pending", AmountToUniv(pending));
    object.Add("immature", AmountToUniv(immature));
    return object;
}

UniValue GetBalances(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    // Held to the end, so that the two balance computations and the last processed block added at
    // the end describe the same state of the wallet.
    const UniqueLock lock{wallet->m_wallet_mutex};
    const Balance balance = ComputeBalance(*wallet);
    UniValue mine =
        BalanceToJSON(balance.mine_trusted, balance.mine_untrusted_pending, balance.mine_immature);
    // The "used" amount is the difference between a balance that counts reused addresses and the
    // one computed above. With 10 trusted and 2 pending in full, against 7 and 1 above, it is 12 -
    // 8 = 4. Immature amounts take no part in it.
    if (wallet->IsWalletFlagSet(WALLET_FLAG_AVOID_REUSE)) {
        const Balance all = ComputeBalance(*wallet, 0, /*avoid_reuse=*/false);
        mine.Add("used", AmountToUniv(all.mine_trusted + all.mine_untrusted_pending - balance.mine_trusted -
                                      balance.mine_untrusted_pending));
    }
    UniValue balances = UniValue::Object();
    // The object is moved in here, so "used" has to be added before this line.
    balances.Add("mine", std::move(mine));
    const LegacyScriptPubKeyMan* legacy = wallet->LegacyKeyManager();
    // Either sign of watching is enough. A legacy key manager that watches scripts brings the
    // object in even when all its amounts are zero, and a wallet without such a manager, where the
    // pointer is null, can still get it through its watched coins.
    if ((legacy && legacy->HasWatchOnly()) || balance.HasWatchedCoins()) {
        balances.Add("watchonly",
                     BalanceToJSON(balance.watchonly_trusted, balance.watchonly_untrusted_pending,
                                   balance.watchonly_immature));
    }
    PushLastProcessedBlock(balances, *wallet);
    return balances;
}

// The scripts that the wallet owns among the destinations.
ScriptSet OwnScripts(const CWallet& wallet, const std::vector<TxDestination>& destinations)
{
    ScriptSet scripts;
    for (const TxDestination& destination : destinations) {
        CScript script = ScriptForDestination(destination);
        // Anything but ISMINE_NO counts as owned. Foreign destinations are dropped without an
        // error as long as at least one owned script remains, and the set folds equal scripts into
        // one.
        if (wallet.IsMine(script) != ISMINE_NO) scripts.insert(std::move(script));
    }
    // An error instead of a sum of 0 lets the caller tell a foreign address from an own address
    // that was never paid.
    if (scripts.empty()) throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Address not found in wallet");
    return scripts;
}

std::vector<TxDestination> DestinationsWithLabel(const CWallet& wallet, const std::string& label)
{
    // Looks at the address book alone, so payments to another form of a labelled address are not
    // found here; AddOtherForms picks those up from the transactions.
    std::vector<TxDestination> found = wallet.ListAddrBookAddresses(CWallet::AddrBookFilter{.label = label});
    if (found.empty()) throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Label not found in wallet");
    return found;
}

// The wallet's scripts that were paid to as other forms of addresses with the label.
void AddOtherForms(const CWallet& wallet, const std::string& label, ScriptSet& scripts)
{
    // Walks all transactions without regard to confirmations. That is harmless, because this step
    // only gathers scripts, and ComputeReceivedAmount applies the depth limit when it adds up the
    // amounts.
    for (const auto& [txid, wtx] : wallet.Transactions()) {
        for (const CTxOut& output : wtx.tx->vout) {
            TxDestination destination;
            // Outputs whose script yields no destination cannot be looked up in the address book
            // and are passed over.
            if (!DestinationFromScript(output.scriptPubKey, destination)) continue;
            const AddressBookEntry* entry = FindEntryOfPayment(wallet, destination);
            // The label alone does not suffice: the address book can also hold addresses of other
            // people, so the output must belong to the wallet as well. Scripts that are already in
            // the set are simply inserted again without effect.
            if (entry && entry->label == label && wallet.IsMineOutput(output) != ISMINE_NO) {
                scripts.insert(output.scriptPubKey);
            }
        }
    }
}

// Gives the gross amount received. Nothing here asks whether an output was spent later, so a
// script that got 3 and then spent it still counts 3.
CAmount ComputeReceivedAmount(const CWallet& wallet, const ScriptSet& scripts, int min_depth,
                              bool include_immature)
{
    CAmount sum = 0;
    for (const auto& [txid, wtx] : wallet.Transactions()) {
        // Depth and coinbase maturity are judged once for the whole transaction, before its
        // outputs are looked at.
        if (!CountsAsReceived(wallet, wtx, min_depth, include_immature)) continue;
        for (const CTxOut& output : wtx.tx->vout) {
            // Counts output by output: a transaction that pays 1 and 2 to the same script adds 3.
            // Since the scripts form a set, no output is added twice.
            if (scripts.contains(output.scriptPubKey)) sum += output.nValue;
        }
    }
    return sum;
}

// Common body of getreceivedbyaddress and getreceivedbylabel. The two differ in where the
// destinations come from; an address gives a list of exactly one, a label gives all its entries in
// the address book.
UniValue GetReceived(const RPCCall& call, bool by_label)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Stays unused when searching by address, because both places that read it depend on by_label.
    const std::string label = by_label ? ParseLabelParam(call["label"]) : "";
    const std::vector<TxDestination> destinations =
        by_label ? DestinationsWithLabel(*wallet, label)
                 : std::vector{ParseAddressParam(call.ArgOrDefault<std::string>("address"))};
    // Has to come before AddOtherForms: it creates the set that the other one extends, and it
    // throws if none of the address book's own entries belongs to the wallet.
    ScriptSet scripts = OwnScripts(*wallet, destinations);
    if (by_label) AddOtherForms(*wallet, label, scripts);
    // No fallback values are given here, so the defaults declared in the argument descriptions
    // apply, such as the 1 in ReceivedMinConfArg.
    return AmountToUniv(ComputeReceivedAmount(*wallet, scripts, call.ArgOrDefault<int>("minconf"),
                                              call.ArgOrDefault<bool>("include_immature_coinbase")));
}

RPCArg ReceivedMinConfArg()
{
    // Both getreceivedby calls use this default of 1, unlike getbalance, which starts from 0 and
    // so lets in transactions without a confirmation.
    return {"minconf", RPCArg::Type::NUM, RPCArg::Default{1},
            "Only include transactions confirmed at least this many times."};
}

// Builds a new vector on each call, so getbalances can append "used" to its copy for "mine" while
// the "watchonly" copy keeps the three common fields.
std::vector<RPCResult> BalanceResult()
{
    return {
        {Type::AMOUNT, "trusted", "trusted balance (outputs created by the wallet or confirmed outputs)"},
        {Type::AMOUNT, "untrusted_pending",
         "untrusted pending balance (outputs created by others that are in the mempool)"},
        {Type::AMOUNT, "immature", "balance from immature coinbase outputs"},
    };
}

} // namespace

RPCHelpMan getbalance()
{
    return {
        "getbalance",
        "\nReturns the total available balance.\n"
        "The available balance is what the wallet considers currently spendable, and is\n"
        "thus affected by options which limit spendability such as -spendzeroconfchange.\n",
        {
            {"dummy", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
             "Remains for backward compatibility. Must be excluded or set to \"*\"."},
            {"minconf", RPCArg::Type::NUM, RPCArg::Default{0},
             "Only include transactions confirmed at least this many times."},
            {"include_watchonly", RPCArg::Type::BOOL,
             RPCArg::DefaultText{"true for watch-only wallets, otherwise false"},
             "Also include balance in watch-only addresses (see 'importaddress')"},
            // Without a value the wallet's flag decides.
            {"avoid_reuse", RPCArg::Type::BOOL, RPCArg::DefaultText{"true"},
             "(only available if avoid_reuse wallet flag is set) Do not include balance in dirty outputs; "
             "addresses are considered dirty if they have previously been used in a transaction."},
        },
        RPCResult{Type::AMOUNT, "amount", "The total amount in " + UNIT + " received for this wallet."},
        RPCExampleText{"\nThe total amount in the wallet with 0 or more confirmations\n" +
                       FormatCliExample("getbalance", "") +
                       "\nThe total amount in the wallet with at least 6 confirmations\n" +
                       FormatCliExample("getbalance", "\"*\" 6") + "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("getbalance", "\"*\", 6")},
        GetBalance,
    };
}

RPCHelpMan getunconfirmedbalance()
{
    return {
        "getunconfirmedbalance",
        "DEPRECATED\nIdentical to getbalances().mine.untrusted_pending\n",
        {},
        RPCResult{Type::NUM, "", "The balance"},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
            wallet->WaitUntilChainSynced();
            // Takes the wallet's own pending amount; pending watch-only coins are not part of it.
            return AmountToUniv(ComputeBalance(*wallet).mine_untrusted_pending);
        },
    };
}

RPCHelpMan getbalances()
{
    std::vector<RPCResult> mine = BalanceResult();
    mine.push_back({Type::AMOUNT, "used", true,
                    "(only present if avoid_reuse is set) balance from coins sent to addresses that were "
                    "previously spent from (potentially privacy violating)"});
    return {
        "getbalances",
        "Returns an object with all balances in " + UNIT + ".\n",
        {},
        ObjectResult({
            {Type::OBJ, "mine", "balances from outputs that the wallet can sign", std::move(mine)},
            {Type::OBJ, "watchonly", true,
             "watchonly balances (not present if wallet does not watch anything)", BalanceResult()},
            LastProcessedBlockResult(),
        }),
        BothExamples("getbalances"),
        GetBalances,
    };
}

RPCHelpMan getreceivedbyaddress()
{
    // The quotes belong to the value, because the same text goes into the JSON parameters of the
    // curl example, where a bare address would not be valid JSON.
    const std::string address = "\"" + std::string{ExampleAddresses[0]} + "\"";
    return {
        "getreceivedbyaddress",
        "\nReturns the total amount received by the given address in transactions with at least minconf "
        "confirmations.\n",
        {
            {"address", RPCArg::Type::STR, Presence::REQUIRED, "The quorvane address for transactions."},
            ReceivedMinConfArg(),
            IncludeImmatureArg(),
        },
        RPCResult{Type::AMOUNT, "amount", "The total amount in " + UNIT + " received at this address."},
        RPCExampleText{"\nThe amount from transactions with at least 1 confirmation\n" +
                       FormatCliExample("getreceivedbyaddress", address) +
                       "\nThe amount including unconfirmed transactions, zero confirmations\n" +
                       FormatCliExample("getreceivedbyaddress", address + " 0") +
                       "\nThe amount with at least 6 confirmations\n" +
                       FormatCliExample("getreceivedbyaddress", address + " 6") +
                       "\nThe amount with at least 6 confirmations including immature coinbase outputs\n" +
                       FormatCliExample("getreceivedbyaddress", address + " 6 true") +
                       "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("getreceivedbyaddress", address + ", 6")},
        [](const RPCCall& call) { return GetReceived(call, /*by_label=*/false); },
    };
}

RPCHelpMan getreceivedbylabel()
{
    return {
        "getreceivedbylabel",
        "\nReturns the total amount received by addresses with <label> in transactions with at least "
        "[minconf] confirmations.\n",
        {
            {"label", RPCArg::Type::STR, Presence::REQUIRED,
             "The selected label, may be the default label using \"\"."},
            ReceivedMinConfArg(),
            IncludeImmatureArg(),
        },
        RPCResult{Type::AMOUNT, "amount", "The total amount in " + UNIT + " received for this label."},
        RPCExampleText{"\nAmount received by the default label with at least 1 confirmation\n" +
                       FormatCliExample("getreceivedbylabel", "\"\"") +
                       "\nAmount received at the tabby label including unconfirmed amounts with zero "
                       "confirmations\n" +
                       FormatCliExample("getreceivedbylabel", "\"tabby\" 0") +
                       "\nThe amount with at least 6 confirmations\n" +
                       FormatCliExample("getreceivedbylabel", "\"tabby\" 6") +
                       "\nThe amount with at least 6 confirmations including immature coinbase outputs\n" +
                       FormatCliExample("getreceivedbylabel", "\"tabby\" 6 true") + "\nAs a JSON-RPC call\n" +
                       FormatRpcCurlExample("getreceivedbylabel", "\"tabby\", 6, true")},
        [](const RPCCall& call) { return GetReceived(call, /*by_label=*/true); },
    };
}

} // namespace wallet
