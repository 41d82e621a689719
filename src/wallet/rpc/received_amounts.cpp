#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/help_text.h"
#include "wallet/address_forms.h"
#include "wallet/balances.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <algorithm>
#include <limits>
#include <unordered_map>

namespace wallet {
namespace {

using Type = RPCResult::Type;

constexpr int NOTHING_RECEIVED = std::numeric_limits<int>::max();

struct ReceivedTally {
    CAmount amount{0};
    int confirmations{NOTHING_RECEIVED}; // of the latest payment
    std::vector<uint256> txids;          // one for each output
    bool watched{false};
};

using TallyByDestination = std::map<TxDestination, ReceivedTally>;

// What a call wants to know.
struct ReceivedQuery {
    int min_depth;
    bool include_empty;
    bool include_immature;
    OwnershipFilter filter;
    std::optional<TxDestination> only;
};

// Adds up payments by script, each of which is looked at once.
class ReceivedCounter
{
public:
    ReceivedCounter(const CWallet& wallet, const ReceivedQuery& query) : m_wallet{wallet}, m_query{query} {}

    TallyByDestination Count()
    {
        for (const auto& [txid, wtx] : m_wallet.Transactions()) {
            if (!CountsAsReceived(m_wallet, wtx, m_query.min_depth, m_query.include_immature)) continue;
            const int depth = m_wallet.TxDepthInMainChain(wtx);
            for (const CTxOut& output : wtx.tx->vout) {
                ReceivedTally* tally = TallyFor(output.scriptPubKey);
                if (!tally) continue;
                tally->amount += output.nValue;
                tally->confirmations = std::min(tally->confirmations, depth);
                tally->txids.push_back(txid);
            }
        }
        return std::move(m_tallies);
    }

private:
    // Null for what is not counted.
    ReceivedTally* TallyFor(const CScript& script)
    {
        const auto [entry, is_new] = m_by_script.try_emplace(script, nullptr);
        TxDestination destination;
        if (!is_new || !DestinationFromScript(script, destination)) return entry->second;
        if (m_query.only && *m_query.only != destination) return nullptr;
        const IsMineResult mine = m_wallet.IsMineDestination(destination);
        if ((mine & m_query.filter) == 0) return nullptr;
        entry->second = &m_tallies[destination];
        if (mine & ISMINE_WATCHED) entry->second->watched = true;
        return entry->second;
    }

    const CWallet& m_wallet;
    const ReceivedQuery& m_query;
    TallyByDestination m_tallies;
    std::unordered_map<CScript, ReceivedTally*, SipKeyedHasher> m_by_script;
};

void ForEachWantedEntry(const CWallet& wallet, const ReceivedQuery& query, const TallyByDestination& tallies,
                        const std::function<void(const TxDestination& destination, const std::string& label,
                                                 const ReceivedTally& tally)>& visit)
{
    const ReceivedTally nothing;
    const auto visit_entry = [&](const TxDestination& destination, const std::string& label) {
        const auto tally = tallies.find(destination);
        if (tally != tallies.end()) return visit(destination, label, tally->second);
        if (query.include_empty) visit(destination, label, nothing);
    };
    if (query.only) {
        const AddressBookEntry* entry = FindEntryOfPayment(wallet, *query.only);
        if (entry) visit_entry(*query.only, *entry->label);
        return;
    }
    wallet.ForEachAddressBookEntry([&](const TxDestination& destination, const std::string& label,
                                       bool is_change, const std::optional<AddressPurpose>&) {
        if (!is_change) visit_entry(destination, label);
    });
    // Payments to other forms of these addresses.
    for (const auto& [destination, tally] : tallies) {
        if (wallet.LookupAddressBookEntry(destination)) continue;
        const AddressBookEntry* entry = FindEntryOfPayment(wallet, destination);
        if (entry) visit(destination, *entry->label, tally);
    }
}

void AddSums(UniValue& object, const ReceivedTally& tally, const std::string& label)
{
    object.Add("amount", AmountToUniv(tally.amount));
    object.Add("confirmations", tally.confirmations == NOTHING_RECEIVED ? 0 : tally.confirmations);
    object.Add("label", label);
}

UniValue ListByAddress(const CWallet& wallet, const ReceivedQuery& query, const TallyByDestination& tallies)
{
    UniValue list = UniValue::Array();
    ForEachWantedEntry(
        wallet, query, tallies,
        [&](const TxDestination& destination, const std::string& label, const ReceivedTally& tally) {
            UniValue object = UniValue::Object();
            if (tally.watched) object.Add("involvesWatchonly", true);
            object.Add("address", DestinationToAddress(destination));
            AddSums(object, tally, label);
            UniValue txids = UniValue::Array();
            for (const uint256& txid : tally.txids) txids.Append(txid.ToString());
            object.Add("txids", std::move(txids));
            list.Append(std::move(object));
        });
    return list;
}

UniValue ListByLabel(const CWallet& wallet, const ReceivedQuery& query, const TallyByDestination& tallies)
{
    std::map<std::string, ReceivedTally> by_label;
    ForEachWantedEntry(wallet, query, tallies,
                       [&](const TxDestination&, const std::string& label, const ReceivedTally& tally) {
                           ReceivedTally& sum = by_label[label];
                           sum.amount += tally.amount;
                           sum.confirmations = std::min(sum.confirmations, tally.confirmations);
                           sum.watched = tally.watched; // the last address decides
                       });
    UniValue list = UniValue::Array();
    for (const auto& [label, tally] : by_label) {
        UniValue object = UniValue::Object();
        if (tally.watched) object.Add("involvesWatchonly", true);
        AddSums(object, tally, label);
        list.Append(std::move(object));
    }
    return list;
}

std::optional<TxDestination> ParseAddressFilter(const std::string* text)
{
    if (!text || text->empty()) return std::nullopt;
    if (!IsValidAddressString(*text)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, "address_filter parameter was invalid");
    }
    return ParseAddress(*text);
}

UniValue ListReceived(const RPCCall& call, bool by_label)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    wallet->WaitUntilChainSynced();
    const bool include_immature = call.ArgOrDefault<bool>("include_immature_coinbase");
    const UniqueLock lock{wallet->m_wallet_mutex};
    ReceivedQuery query{.min_depth = call.ArgOrDefault<int>("minconf"),
                        .include_empty = call.ArgOrDefault<bool>("include_empty"),
                        .include_immature = include_immature,
                        .filter = ISMINE_SPENDABLE,
                        .only = {}};
    if (IncludeWatchOnlyFromParam(call["include_watchonly"], *wallet)) query.filter |= ISMINE_WATCHED;
    if (!by_label) query.only = ParseAddressFilter(call.OptionalArg<std::string>("address_filter"));

    const TallyByDestination tallies = ReceivedCounter{*wallet, query}.Count();
    return by_label ? ListByLabel(*wallet, query, tallies) : ListByAddress(*wallet, query, tallies);
}

// `what` has received payments, or not.
std::vector<RPCArg> CommonArgs(const std::string& what)
{
    return {
        {"minconf", RPCArg::Type::NUM, RPCArg::Default{1},
         "The minimum number of confirmations before payments are included."},
        {"include_empty", RPCArg::Type::BOOL, RPCArg::Default{false},
         "Whether to include " + what + " that haven't received any payments."},
        {"include_watchonly", RPCArg::Type::BOOL,
         RPCArg::DefaultText{"true for watch-only wallets, otherwise false"},
         "Whether to include watch-only addresses (see 'importaddress')"},
    };
}

RPCResult ReceivedWatchedResult()
{
    return {Type::BOOL, "involvesWatchonly", true,
            "Only returns true if imported addresses were involved in transaction"};
}

RPCResult ConfirmationsResult()
{
    return {Type::NUM, "confirmations",
            "The number of confirmations of the most recent transaction included"};
}

RPCResult ReceivedLabelResult()
{
    return {Type::STR, "label", "The label of the receiving address. The default label is \"\""};
}

} // namespace

RPCHelpMan listreceivedbyaddress()
{
    const std::string address = "\"" + std::string{ExampleAddresses[0]} + "\"";
    std::vector<RPCArg> args = CommonArgs("addresses");
    args.push_back({"address_filter", RPCArg::Type::STR, RPCArg::Presence::OPTIONAL_NO_DEFAULT,
                    "If present and non-empty, only return information on this address."});
    args.push_back(IncludeImmatureArg());
    return {
        "listreceivedbyaddress",
        "\nList balances by receiving address.\n",
        std::move(args),
        ListResult({
            ReceivedWatchedResult(),
            {Type::STR, "address", "The receiving address"},
            {Type::AMOUNT, "amount",
             std::string{"The total amount in "} + COIN_NAME + " received by the address"},
            ConfirmationsResult(),
            ReceivedLabelResult(),
            {Type::ARR,
             "txids",
             "",
             {{Type::STR_HEX, "txid", "The ids of transactions received with the address"}}},
        }),
        RPCExampleText{FormatCliExample("listreceivedbyaddress", "") +
                       FormatCliExample("listreceivedbyaddress", "6 true") +
                       FormatCliExample("listreceivedbyaddress", "6 true true \"\" true") +
                       FormatRpcCurlExample("listreceivedbyaddress", "6, true, true") +
                       FormatRpcCurlExample("listreceivedbyaddress", "6, true, true, " + address + ", true")},
        [](const RPCCall& call) { return ListReceived(call, /*by_label=*/false); },
    };
}

RPCHelpMan listreceivedbylabel()
{
    std::vector<RPCArg> args = CommonArgs("labels");
    args.push_back(IncludeImmatureArg());
    return {
        "listreceivedbylabel",
        "\nList received transactions by label.\n",
        std::move(args),
        ListResult({
            ReceivedWatchedResult(),
            {Type::AMOUNT, "amount", "The total amount received by addresses with this label"},
            ConfirmationsResult(),
            ReceivedLabelResult(),
        }),
        RPCExampleText{FormatCliExample("listreceivedbylabel", "") +
                       FormatCliExample("listreceivedbylabel", "6 true") +
                       FormatRpcCurlExample("listreceivedbylabel", "6, true, true, true")},
        [](const RPCCall& call) { return ListReceived(call, /*by_label=*/true); },
    };
}

} // namespace wallet
