#include "net/addrman/addrman.h"
#include "net/connections/connection_manager.h"
#include "net/name_lookup.h"
#include "node/node_context.h"
#include "rpc/framework/help_text.h"
#include "rpc/network_methods.h"
#include "rpc/node_access.h"
#include "util/clock.h"
#include "util/text.h"

#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <utility>

using Result = RPCResult::Type;

namespace {

// "(ipv4, ipv6, ...)"
std::string NetworkList() { return "(" + JoinTexts(GetNetworkNames()) + ")"; }

RPCResult LastSeenResult()
{
    return {Result::TIMESTAMP, "time",
            std::string{"The "} + UNIX_EPOCH_TIME + " when the node was last seen"};
}

std::string MappedASHelp(const std::string& whose)
{
    return "Mapped AS (Autonomous System) number at the end of the BGP route to the " + whose +
           ", used for diversifying peer selection (only displayed if the -asmap config option is set)";
}

std::optional<Network> ReadNetwork(const std::string* name)
{
    if (!name) return std::nullopt;
    const Network network = ParseNetwork(*name);
    if (network == NET_UNROUTABLE) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Network not recognized: " + *name);
    }
    return network;
}

UniValue AddressToJSON(const CAddress& address)
{
    UniValue entry = UniValue::Object();
    entry.Add("time", address.nLastSeen.count());
    entry.Add("services", static_cast<uint64_t>(address.nServiceFlags));
    entry.Add("address", address.ToAddrString());
    entry.Add("port", address.GetPort());
    entry.Add("network", GetNetworkName(address.GetNetworkClass()));
    return entry;
}

UniValue CountsToJSON(const AddrMan& addrman, std::optional<Network> network)
{
    UniValue counts = UniValue::Object();
    counts.Add("new", addrman.Size(network, true));
    counts.Add("tried", addrman.Size(network, false));
    counts.Add("total", addrman.Size(network));
    return counts;
}

UniValue EntryToJSON(const AddrInfo& info, const CConnman& connman)
{
    const uint32_t mapped_as = connman.GetMappedAS(info);
    const uint32_t source_mapped_as = connman.GetMappedAS(info.addrSource);
    UniValue entry = UniValue::Object();
    entry.Add("address", info.ToAddrString());
    if (mapped_as != 0) entry.Add("mapped_as", mapped_as);
    entry.Add("port", info.GetPort());
    entry.Add("services", static_cast<uint64_t>(info.nServiceFlags));
    entry.Add("time", info.nLastSeen.count());
    entry.Add("network", GetNetworkName(info.GetNetworkClass()));
    entry.Add("source", info.addrSource.ToAddrString());
    entry.Add("source_network", GetNetworkName(info.addrSource.GetNetworkClass()));
    if (source_mapped_as != 0) entry.Add("source_mapped_as", source_mapped_as);
    return entry;
}

UniValue TableToJSON(const AddrMan& addrman, bool tried, const CConnman& connman)
{
    UniValue table = UniValue::Object();
    for (const auto& [info, position] : addrman.GetEntries(tried)) {
        table.Add(ToStringClassic(position.nBucket) + "/" + ToStringClassic(position.nPosition),
                  EntryToJSON(info, connman));
    }
    return table;
}

// The reason why the address could not be added, or nothing.
std::string AddToTables(AddrMan& addrman, const CNetAddr& host, uint16_t port, bool tried)
{
    const CAddress address{ToCJDNSIfReachable(CService{host, port}),
                           static_cast<ServiceFlags>(NODE_NETWORK | NODE_WITNESS),
                           std::chrono::seconds{GetMockableTimeSeconds()}};
    if (!addrman.Add({address}, address)) return "failed-adding-to-new";
    if (tried && !addrman.Good(address)) return "failed-adding-to-tried";
    return "";
}

} // namespace

RPCHelpMan getnodeaddresses()
{
    return {
        "getnodeaddresses",
        "Return known addresses, after filtering for quality and recency.\n"
        "These can potentially be used to find new peers in the network.\n"
        "The total number of addresses known to the node may be higher.",
        {
            {"count", RPCArg::Type::NUM, RPCArg::Default{1},
             "The maximum number of addresses to return. Specify 0 to return all known addresses."},
            {"network", RPCArg::Type::STR, RPCArg::DefaultText{"all networks"},
             "Return only addresses of the specified network. Can be one of: " +
                 JoinTexts(GetNetworkNames()) + "."},
        },
        RPCResult{
            Result::ARR,
            "",
            "",
            {{Result::OBJ,
              "",
              "",
              {
                  LastSeenResult(),
                  {Result::NUM, "services", "The services offered by the node"},
                  {Result::STR, "address", "The address of the node"},
                  {Result::NUM, "port", "The port number of the node"},
                  {Result::STR, "network", "The network " + NetworkList() + " the node connected through"},
              }}}},
        RPCExampleText{FormatCliExample("getnodeaddresses", "8") +
                       FormatCliExample("getnodeaddresses", "4 \"i2p\"") +
                       FormatCliExample("-named getnodeaddresses", "network=onion count=12") +
                       FormatRpcCurlExample("getnodeaddresses", "8") +
                       FormatRpcCurlExample("getnodeaddresses", "4, \"i2p\"")},
        [](const RPCCall& call) -> UniValue {
            const CConnman& connman = RequireConnman(EnsureAnyNodeContext(call.request.context));
            const int count = call.ArgOrDefault<int>("count");
            if (count < 0) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Address count out of range");
            const std::optional<Network> network = ReadNetwork(call.OptionalArg<std::string>("network"));
            UniValue list = UniValue::Array();
            for (const CAddress& address : connman.GetAddresses(count, /*max_percent=*/0, network)) {
                list.Append(AddressToJSON(address));
            }
            return list;
        },
    };
}

RPCHelpMan getaddrmaninfo()
{
    return {
        "getaddrmaninfo",
        "\nProvides information about the node's address manager by returning the number of addresses in "
        "the `new` and `tried` tables and their sum for all networks.\n",
        {},
        RPCResult{
            Result::OBJ_MAP,
            "",
            "json object with network type as keys",
            {{Result::OBJ,
              "network",
              "the network (" + JoinTexts(GetNetworkNames()) + ", all_networks)",
              {
                  {Result::NUM, "new",
                   "number of addresses in the new table, which represent potential peers the node has "
                   "discovered but hasn't yet successfully connected to."},
                  {Result::NUM, "tried",
                   "number of addresses in the tried table, which represent peers the node has successfully "
                   "connected to in the past."},
                  {Result::NUM, "total", "total number of addresses in both new/tried tables"},
              }}}},
        BothExamples("getaddrmaninfo"),
        [](const RPCCall& call) -> UniValue {
            const AddrMan& addrman = RequireAnyAddrman(call.request.context);
            UniValue result = UniValue::Object();
            for (const Network network : {NET_IPV4, NET_IPV6, NET_ONION, NET_I2P, NET_CJDNS}) {
                result.Add(GetNetworkName(network), CountsToJSON(addrman, network));
            }
            result.Add("all_networks", CountsToJSON(addrman, std::nullopt));
            return result;
        },
    };
}

RPCHelpMan addpeeraddress()
{
    return {
        "addpeeraddress",
        "Add the address of a potential peer to an address manager table. This RPC is for testing only.",
        {
            {"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The IP address of the peer"},
            {"port", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "The port of the peer"},
            {"tried", RPCArg::Type::BOOL, RPCArg::Default{false},
             "If true, attempt to add the peer to the tried addresses table"},
        },
        ObjectResult({
            {Result::BOOL, "success",
             "whether the peer address was successfully added to the address manager table"},
            {Result::STR, "error", true, "error description, if the address could not be added"},
        }),
        RPCExampleText{FormatCliExample("addpeeraddress", "\"1.2.3.4\" 7777 true") +
                       FormatRpcCurlExample("addpeeraddress", "\"1.2.3.4\", 7777, true")},
        [](const RPCCall& call) -> UniValue {
            AddrMan& addrman = RequireAnyAddrman(call.request.context);
            const std::string& text = call.ArgOrDefault<std::string>("address");
            const auto port = call.ArgOrDefault<uint16_t>("port");
            const bool tried = call.ArgOrDefault<bool>("tried");
            const std::optional<CNetAddr> host = LookupHostFirst(text, /*allow_lookup=*/false);
            const std::string error = host ? AddToTables(addrman, *host, port, tried) : "";
            UniValue result = UniValue::Object();
            if (!error.empty()) result.Add("error", error);
            result.Add("success", host && error.empty());
            return result;
        },
    };
}

RPCHelpMan getrawaddrman()
{
    return {
        "getrawaddrman",
        "EXPERIMENTAL warning: this call may be changed in future releases.\n\n"
        "Returns information on all address manager entries for the new and tried tables.\n",
        {},
        RPCResult{Result::OBJ_MAP,
                  "",
                  "",
                  {{Result::OBJ_MAP,
                    "table",
                    "buckets with addresses in the address manager table ( new, tried )",
                    {{Result::OBJ,
                      "bucket/position",
                      "the location in the address manager table (<bucket>/<position>)",
                      {
                          {Result::STR, "address", "The address of the node"},
                          {Result::NUM, "mapped_as", true, MappedASHelp("peer")},
                          {Result::NUM, "port", "The port number of the node"},
                          {Result::STR, "network", "The network " + NetworkList() + " of the address"},
                          {Result::NUM, "services", "The services offered by the node"},
                          LastSeenResult(),
                          {Result::STR, "source", "The address that relayed the address to us"},
                          {Result::STR, "source_network",
                           "The network " + NetworkList() + " of the source address"},
                          {Result::NUM, "source_mapped_as", true, MappedASHelp("source")},
                      }}}}}},
        BothExamples("getrawaddrman"),
        [](const RPCCall& call) -> UniValue {
            const AddrMan& addrman = RequireAnyAddrman(call.request.context);
            const CConnman& connman = RequireConnman(EnsureAnyNodeContext(call.request.context));
            UniValue result = UniValue::Object();
            result.Add("new", TableToJSON(addrman, /*tried=*/false, connman));
            result.Add("tried", TableToJSON(addrman, /*tried=*/true, connman));
            return result;
        },
    };
}
