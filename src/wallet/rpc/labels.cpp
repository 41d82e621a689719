/*
 * Gives addresses a label in the wallet's address book, and lists the book by label, by purpose or
 * by groups of addresses that belong together. Each handler finds the wallet of the request and
 * holds its mutex until the answer is complete, so an answer shows one state of the wallet. Only
 * SetLabel changes anything. No handler asks for a legacy key manager, unlike the key imports. The
 * functions at the end join the handlers to their help texts.
 */
#include "address/address_text.h"
#include "codec/json_encoding.h"
#include "rpc/framework/address_description.h"
#include "rpc/framework/help_text.h"
#include "wallet/address_book.h"
#include "wallet/balances.h"
#include "wallet/rpc/wallet_methods.h"
#include "wallet/rpc/wallet_requests.h"
#include "wallet/wallet.h"

#include <optional>
#include <set>
#include <string>
#include <utility>

namespace wallet {

namespace {

using Type = RPCResult::Type;
using Presence = RPCArg::Presence;

UniValue SetLabel(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    const TxDestination destination = ParseAddressParam(call.ArgOrDefault<std::string>("address"));
    const std::string label = ParseLabelParam(call["label"]);
    // The purpose follows from ownership and not from the caller: all that is not ISMINE_NO is for
    // receiving, the rest for sending. The mutex is held from this question to the storing, so the
    // answer still fits when it is written.
    const bool is_mine = wallet->IsMineDestination(destination) != ISMINE_NO;
    if (!wallet->StoreAddressBookEntry(destination, label,
                                       is_mine ? AddressPurpose::RECEIVE : AddressPurpose::SEND)) {
        throw JSONRPCErrorObject(RPC_WALLET_ERROR, "Error adding label to the address book");
    }
    return {};
}

UniValue GetAddressesByLabel(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    const std::string wanted = ParseLabelParam(call["label"]);
    UniValue addresses = UniValue::Object();
    for (const auto& [destination, entry] : wallet->GetAddressBook()) {
        // The label of an entry is optional, and an optional without a value differs from every
        // string. Entries without a label are therefore passed over even when the wanted label is
        // "".
        if (entry.label != wanted) continue;
        UniValue details = UniValue::Object();
        // An entry may have no purpose, so callers can meet "unknown" besides the known purposes.
        details.Add("purpose", entry.purpose ? AddressPurposeText(*entry.purpose) : "unknown");
        addresses.Add(DestinationToAddress(destination), std::move(details));
    }
    // No match is an error and not an empty object, so a caller cannot tell a label that never
    // existed from one that has lost its last address.
    if (addresses.empty()) {
        throw JSONRPCErrorObject(RPC_WALLET_INVALID_LABEL_NAME, "No addresses with label " + wanted);
    }
    return addresses;
}

UniValue ListLabels(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    const UniqueLock lock{wallet->m_wallet_mutex};
    std::optional<AddressPurpose> purpose;
    // A missing argument and "" both leave the purpose unset, which lists the labels of all
    // purposes. Other text must name a known purpose, or the call ends with an error instead of an
    // empty list.
    if (const std::string* text = call.OptionalArg<std::string>("purpose"); text && !text->empty()) {
        purpose = ParseAddressPurpose(*text);
        if (!purpose) {
            throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                     "Invalid 'purpose' argument, must be a known purpose string, typically "
                                     "'send', or 'receive'.");
        }
    }
    UniValue labels = UniValue::Array();
    for (const std::string& label : wallet->ListAddrBookLabels(purpose)) labels.Append(label);
    return labels;
}

UniValue ListAddressGroupings(const RPCCall& call)
{
    const WalletRef wallet = GetWalletForJSONRPCRequest(call.request);
    // Waits before the mutex is taken. The wallet needs that mutex to take in new blocks, so
    // waiting while holding it could block the very progress that is waited for.
    wallet->WaitUntilChainSynced();
    const UniqueLock lock{wallet->m_wallet_mutex};
    // Worked out once for all groups and under the same hold of the mutex as the groups, so that
    // amounts and groups fit together.
    const std::map<TxDestination, CAmount> balances = AddressBalances(*wallet);
    UniValue groups = UniValue::Array();
    for (const std::set<TxDestination>& grouping : AddressGroupings(*wallet)) {
        UniValue group = UniValue::Array();
        for (const TxDestination& destination : grouping) {
            // A group can contain addresses that have no entry among the balances, for instance
            // once all is spent. They stay in the list with an amount of 0.
            const auto balance = balances.find(destination);
            UniValue entry = UniValue::Array();
            entry.Append(DestinationToAddress(destination));
            entry.Append(AmountToUniv(balance == balances.end() ? 0 : balance->second));
            // The label is added only for addresses in the book, so an entry has two or three
            // elements: address and amount, or address, amount and label. Callers must look at the
            // length before they read the third.
            if (const AddressBookEntry* known = wallet->LookupAddressBookEntry(destination))
                entry.Append(*known->label);
            group.Append(std::move(entry));
        }
        groups.Append(std::move(group));
    }
    return groups;
}

} // namespace

// The keys of the result are the addresses themselves; "address" in the description only stands
// for them.
RPCHelpMan getaddressesbylabel()
{
    return {
        "getaddressesbylabel",
        "\nReturns the list of addresses assigned the specified label.\n",
        {{"label", RPCArg::Type::STR, Presence::REQUIRED, "The label."}},
        RPCResult{Type::OBJ_MAP,
                  "",
                  "json object with addresses as keys",
                  {{Type::OBJ,
                    "address",
                    "json object with information about address",
                    {{Type::STR, "purpose",
                      "Purpose of address (\"send\" for sending address, \"receive\" for receiving "
                      "address)"}}}}},
        BothExamples("getaddressesbylabel", "\"tabby\""),
        GetAddressesByLabel,
    };
}

// The true in the label's description marks it as optional, in keeping with the entries of two
// elements that ListAddressGroupings makes.
RPCHelpMan listaddressgroupings()
{
    return {
        "listaddressgroupings",
        "\nLists groups of addresses which have had their common ownership\n"
        "made public by common use as inputs or as the resulting change\n"
        "in past transactions\n",
        {},
        RPCResult{Type::ARR,
                  "",
                  "",
                  {{Type::ARR,
                    "",
                    "",
                    {{Type::ARR_TUPLE,
                      "",
                      "",
                      {
                          {Type::STR, "address", "The quorvane address"},
                          {Type::AMOUNT, "amount", "The amount in ZEMT"},
                          {Type::STR, "label", true, "The label"},
                      }}}}}},
        BothExamples("listaddressgroupings"),
        ListAddressGroupings,
    };
}

// The purpose has no default. ListLabels has to treat its absence itself and does so in the same
// way as "".
RPCHelpMan listlabels()
{
    return {
        "listlabels",
        "\nReturns the list of all labels, or labels that are assigned to addresses with a specific "
        "purpose.\n",
        {{"purpose", RPCArg::Type::STR, Presence::OPTIONAL_NO_DEFAULT,
          "Address purpose to list labels for ('send','receive'). An empty string is the same as not "
          "providing this argument."}},
        RPCResult{Type::ARR, "", "", {{Type::STR, "label", "Label name"}}},
        RPCExampleText{
            "\nList all labels\n" + FormatCliExample("listlabels", "") +
            "\nList labels that have receiving addresses\n" + FormatCliExample("listlabels", "receive") +
            "\nList labels that have sending addresses\n" + FormatCliExample("listlabels", "send") +
            "\nAs a JSON-RPC call\n" + FormatRpcCurlExample("listlabels", "\"receive\"")},
        ListLabels,
    };
}

RPCHelpMan setlabel()
{
    // The quotes are part of the value, since the same text is used in the command line example
    // and inside the JSON parameters of the other.
    const std::string example = "\"" + std::string{ExampleAddresses[0]} + "\"";
    return {
        "setlabel",
        "\nSets the label associated with the given address.\n",
        {
            {"address", RPCArg::Type::STR, Presence::REQUIRED,
             "The quorvane address to be associated with a label."},
            {"label", RPCArg::Type::STR, Presence::REQUIRED, "The label to assign to the address."},
        },
        RPCResult{Type::NULL_VALUE, "", ""},
        RPCExampleText{FormatCliExample("setlabel", example + " \"tabby\"") +
                       FormatRpcCurlExample("setlabel", example + ", \"tabby\"")},
        SetLabel,
    };
}

} // namespace wallet
