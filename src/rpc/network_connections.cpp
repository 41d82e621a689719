#include "common/chain_type.h"
#include "kernel/chain_selection.h"
#include "net/connections/connection_manager.h"
#include "net/message_types.h"
#include "net/peers/peer_manager.h"
#include "node/node_context.h"
#include "rpc/framework/help_text.h"
#include "rpc/network_methods.h"
#include "rpc/node_access.h"
#include "util/format.h"
#include "util/hex.h"
#include "util/number_parsing.h"

#include <algorithm>
#include <array>
#include <optional>
#include <stdexcept>
#include <string>
#include <string_view>
#include <utility>

using Result = RPCResult::Type;

namespace {

constexpr size_t MAX_MESSAGE_TYPE_LENGTH = CMessageHeader::MESSAGE_TYPE_SIZE;
// Types that a test may open; the others belong to peers and operators.
constexpr std::array TESTED_CONNECTION_TYPES{
    ConnectionType::OUTBOUND_FULL_RELAY,
    ConnectionType::BLOCK_RELAY_ONLY,
    ConnectionType::ADDR_FETCH,
    ConnectionType::FEELER,
};

RPCResult NullResult() { return {Result::NULL_VALUE, "", ""}; }

CConnman& ConnmanOf(const RPCCall& call)
{
    return RequireConnman(EnsureAnyNodeContext(call.request.context));
}

bool OffersV2(const CConnman& connman) { return (connman.GetLocalServices() & NODE_P2P_V2) != 0; }

bool ChooseTransport(const CConnman& connman, std::optional<bool> wish)
{
    const bool node_v2 = OffersV2(connman);
    if (wish.value_or(false) && !node_v2) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER,
                                 "Error: v2transport requested but not enabled (see -v2transport)");
    }
    return wish.value_or(node_v2);
}

std::optional<ConnectionType> TestedTypeFromName(std::string_view name)
{
    const auto found = std::find_if(TESTED_CONNECTION_TYPES.begin(), TESTED_CONNECTION_TYPES.end(),
                                    [name](ConnectionType type) { return ConnectionTypeName(type) == name; });
    if (found == TESTED_CONNECTION_TYPES.end()) return std::nullopt;
    return *found;
}

UniValue AddedNodeToJSON(const AddedNodeStatus& status)
{
    UniValue addresses = UniValue::Array();
    if (status.m_is_connected) {
        UniValue address = UniValue::Object();
        address.Add("address", status.m_resolved.ToAddrPortString());
        address.Add("connected", status.m_is_inbound ? "inbound" : "outbound");
        addresses.Append(std::move(address));
    }
    UniValue entry = UniValue::Object();
    entry.Add("addednode", status.m_entry.m_text);
    entry.Add("connected", status.m_is_connected);
    entry.Add("addresses", std::move(addresses));
    return entry;
}

} // namespace

RPCHelpMan getconnectioncount()
{
    return {
        "getconnectioncount",
        "\nReturns the number of connections to other nodes.\n",
        {},
        RPCResult{Result::NUM, "", "The connection count"},
        BothExamples("getconnectioncount"),
        [](const RPCCall& call) -> UniValue {
            return ConnmanOf(call).GetNodeCount(ConnectionDirection::Both);
        },
    };
}

RPCHelpMan ping()
{
    return {
        "ping",
        "\nRequests that a ping be sent to all other nodes, to measure ping time.\n"
        "Results provided in getpeerinfo, pingtime and pingwait fields are decimal seconds.\n"
        "Ping command is handled in queue with all other commands, so it measures processing backlog, not "
        "just network ping.\n",
        {},
        NullResult(),
        BothExamples("ping"),
        [](const RPCCall& call) -> UniValue {
            RequirePeerman(EnsureAnyNodeContext(call.request.context)).QueuePingsToAll();
            return {};
        },
    };
}

RPCHelpMan addnode()
{
    return {
        "addnode",
        "\nAttempts to add or remove a node from the addnode list.\n"
        "Or try a connection to a node once.\n"
        "Nodes added using addnode (or -connect) are protected from DoS disconnection and are not required "
        "to be\nfull nodes/support SegWit as other outbound peers are (though such peers will not be synced "
        "from).\n" +
            tinyformat::formatString("Addnode connections are limited to %u at a time",
                                     MAX_ADDNODE_CONNECTIONS) +
            " and are counted separately from the -maxconnections limit.\n",
        {
            {"node", RPCArg::Type::STR, RPCArg::Presence::REQUIRED, "The address of the peer to connect to"},
            {"command", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "'add' to add a node to the list, 'remove' to remove a node from the list, 'onetry' to try a "
             "connection to the node once"},
            {"v2transport", RPCArg::Type::BOOL, RPCArg::DefaultText{"set by -v2transport"},
             "Attempt to connect using BIP324 v2 transport protocol (ignored for 'remove' command)"},
        },
        NullResult(),
        RPCExampleText{FormatCliExample("addnode", "\"192.168.0.6:7777\" \"onetry\" true") +
                       FormatRpcCurlExample("addnode", "\"192.168.0.6:7777\", \"onetry\", true")},
        [](const RPCCall& call) -> UniValue {
            const std::string& command = call.ArgOrDefault<std::string>("command");
            if (command != "onetry" && command != "remove" && command != "add") {
                throw std::runtime_error{call.method.HelpText()};
            }
            CConnman& connman = ConnmanOf(call);
            const std::string& node = call.ArgOrDefault<std::string>("node");
            const bool use_v2 = ChooseTransport(connman, call.OptionalArg<bool>("v2transport"));
            if (command == "onetry") {
                connman.OpenNetworkConnection(CAddress{}, /*count_failure=*/false, SemaphoreGrant{},
                                              node.c_str(), ConnectionType::MANUAL, use_v2);
            } else if (command == "remove") {
                if (!connman.GetAddedNodes().Remove(node)) {
                    throw JSONRPCErrorObject(
                        RPC_CLIENT_NODE_NOT_ADDED,
                        "Error: Node could not be removed. It has not been added previously.");
                }
            } else if (!connman.GetAddedNodes().Add({node, use_v2})) {
                throw JSONRPCErrorObject(RPC_CLIENT_NODE_ALREADY_ADDED, "Error: Node already added");
            }
            return {};
        },
    };
}

RPCHelpMan disconnectnode()
{
    return {
        "disconnectnode",
        "\nImmediately disconnects from the specified peer node.\n\n"
        "Strictly one out of 'address' and 'nodeid' can be provided to identify the node.\n\n"
        "To disconnect by nodeid, either set 'address' to the empty string, or call using the named "
        "'nodeid' argument only.\n",
        {
            {"address", RPCArg::Type::STR, RPCArg::DefaultText{"fallback to nodeid"},
             "The IP address/port of the node"},
            {"nodeid", RPCArg::Type::NUM, RPCArg::DefaultText{"fallback to address"},
             "The node ID (see getpeerinfo for node IDs)"},
        },
        NullResult(),
        RPCExampleText{FormatCliExample("disconnectnode", "\"192.168.0.6:7777\"") +
                       FormatCliExample("disconnectnode", "\"\" 1") +
                       FormatRpcCurlExample("disconnectnode", "\"192.168.0.6:7777\"") +
                       FormatRpcCurlExample("disconnectnode", "\"\", 1")},
        [](const RPCCall& call) -> UniValue {
            CConnman& connman = ConnmanOf(call);
            const std::string* address = call.OptionalArg<std::string>("address");
            const UniValue& node_id = call["nodeid"];
            bool found = false;
            if (address && node_id.IsNull()) {
                found = connman.DisconnectNode(*address);
            } else if (!node_id.IsNull() && (!address || address->empty())) {
                found = connman.DisconnectNode(node_id.get_int<NodeId>());
            } else {
                throw JSONRPCErrorObject(RPC_INVALID_PARAMS,
                                         "Only one of address and nodeid should be provided.");
            }
            if (!found) {
                throw JSONRPCErrorObject(RPC_CLIENT_NODE_NOT_CONNECTED, "Node not found in connected nodes");
            }
            return {};
        },
    };
}

RPCHelpMan getaddednodeinfo()
{
    return {
        "getaddednodeinfo",
        "\nReturns information about the given added node, or all added nodes\n"
        "(note that onetry addnodes are not listed here)\n",
        {
            {"node", RPCArg::Type::STR, RPCArg::DefaultText{"all nodes"},
             "If provided, return information about this specific node, otherwise all nodes are returned."},
        },
        ListResult({
            {Result::STR, "addednode", "The node IP address or name (as provided to addnode)"},
            {Result::BOOL, "connected", "If connected"},
            {Result::ARR,
             "addresses",
             "Only when connected = true",
             {{Result::OBJ,
               "",
               "",
               {
                   {Result::STR, "address", "The quorvane server IP and port we're connected to"},
                   {Result::STR, "connected", "connection, inbound or outbound"},
               }}}},
        }),
        BothExamples("getaddednodeinfo", "\"192.168.0.201\""),
        [](const RPCCall& call) -> UniValue {
            const std::string* node = call.OptionalArg<std::string>("node");
            UniValue list = UniValue::Array();
            for (const AddedNodeStatus& status :
                 ConnmanOf(call).GetAddedNodeInfo(/*include_connected=*/true)) {
                if (node && status.m_entry.m_text != *node) continue;
                list.Append(AddedNodeToJSON(status));
                if (node) break; // -addnode may name it twice
            }
            if (node && list.empty()) {
                throw JSONRPCErrorObject(RPC_CLIENT_NODE_NOT_ADDED, "Error: Node has not been added.");
            }
            return list;
        },
    };
}

RPCHelpMan setnetworkactive()
{
    return {
        "setnetworkactive",
        "\nDisable/enable all p2p network activity.\n",
        {
            {"state", RPCArg::Type::BOOL, RPCArg::Presence::REQUIRED,
             "true to enable networking, false to disable"},
        },
        RPCResult{Result::BOOL, "", "The value that was passed in"},
        RPCExampleText{""},
        [](const RPCCall& call) -> UniValue {
            CConnman& connman = ConnmanOf(call);
            connman.SetNetworkActive(call.ArgOrDefault<bool>("state"));
            return connman.GetNetworkActive();
        },
    };
}

namespace {

UniValue AddTestConnection(const RPCCall& call)
{
    if (GetChainParams().chainType != ChainType::REGTEST) {
        throw std::runtime_error{"addconnection is for regression testing (-regtest mode) only."};
    }
    const std::string& address = call.ArgOrDefault<std::string>("address");
    const std::string_view type_name = TrimWhitespace(call.ArgOrDefault<std::string>("connection_type"));
    const std::optional<ConnectionType> type = TestedTypeFromName(type_name);
    if (!type) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, call.method.HelpText());
    const bool use_v2 = call.ArgOrDefault<bool>("v2transport");
    CConnman& connman = ConnmanOf(call);
    if (use_v2 && !OffersV2(connman)) {
        throw JSONRPCErrorObject(
            RPC_INVALID_PARAMETER,
            "Error: Adding v2transport connections requires -v2transport init flag to be set.");
    }
    if (!connman.AddConnection(address, *type, use_v2)) {
        throw JSONRPCErrorObject(RPC_CLIENT_NODE_CAPACITY_REACHED,
                                 "Error: Already at capacity for specified connection type.");
    }
    UniValue result = UniValue::Object();
    result.Add("address", address);
    result.Add("connection_type", type_name);
    return result;
}

} // namespace

RPCHelpMan addconnection()
{
    return {
        "addconnection",
        "\nOpen an outbound connection to a specified node. This RPC is for testing only.\n",
        {
            {"address", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The IP address and port to attempt connecting to."},
            {"connection_type", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "Type of connection to open (\"outbound-full-relay\", \"block-relay-only\", \"addr-fetch\" or "
             "\"feeler\")."},
            {"v2transport", RPCArg::Type::BOOL, RPCArg::Presence::REQUIRED,
             "Attempt to connect using BIP324 v2 transport protocol"},
        },
        ObjectResult({
            {Result::STR, "address", "Address of newly added connection."},
            {Result::STR, "connection_type", "Type of connection opened."},
        }),
        RPCExampleText{
            FormatCliExample("addconnection", "\"192.168.0.6:7777\" \"outbound-full-relay\" true") +
            FormatRpcCurlExample("addconnection", "\"192.168.0.6:7777\", \"outbound-full-relay\", true")},
        AddTestConnection,
    };
}

RPCHelpMan sendmsgtopeer()
{
    return {
        "sendmsgtopeer",
        "Send a p2p message to a peer specified by id.\n"
        "The message type and body must be provided, the message header will be generated.\n"
        "This RPC is for testing only.",
        {
            {"peer_id", RPCArg::Type::NUM, RPCArg::Presence::REQUIRED, "The peer to send the message to."},
            {"msg_type", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             tinyformat::formatString("The message type (maximum length %i)", MAX_MESSAGE_TYPE_LENGTH)},
            {"msg", RPCArg::Type::STR_HEX, RPCArg::Presence::REQUIRED,
             "The serialized message body to send, in hex, without a message header"},
        },
        RPCResult{Result::OBJ, "", ""},
        RPCExampleText{FormatCliExample("sendmsgtopeer", "0 \"addr\" \"ffffff\"") +
                       FormatRpcCurlExample("sendmsgtopeer", "0, \"addr\", \"ffffff\"")},
        [](const RPCCall& call) -> UniValue {
            const auto peer_id = call.ArgOrDefault<NodeId>("peer_id");
            const std::string& type = call.ArgOrDefault<std::string>("msg_type");
            if (type.size() > MAX_MESSAGE_TYPE_LENGTH) {
                throw JSONRPCErrorObject(
                    RPC_INVALID_PARAMETER,
                    tinyformat::formatString("Error: msg_type too long, max length is %i",
                                             MAX_MESSAGE_TYPE_LENGTH));
            }
            auto payload = TryParseHexBytes(call.ArgOrDefault<std::string>("msg"));
            if (!payload) throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Error parsing input for msg");
            CConnman& connman = ConnmanOf(call);
            CSerializedNetMsg message{std::move(*payload), type};
            const bool sent = connman.ForNode(peer_id, [&](CNode& node) {
                connman.PushMessage(node, std::move(message));
                return true;
            });
            if (!sent) throw JSONRPCErrorObject(RPC_MISC_ERROR, "Error: Could not send message to peer");
            return UniValue::Object();
        },
    };
}
