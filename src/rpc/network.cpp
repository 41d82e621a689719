#include "rpc/network.h"

#include "codec/json_encoding.h"
#include "interfaces/node_warnings.h"
#include "kernel/cs_main.h"
#include "mempool/mempool.h"
#include "net/connections/connection_manager.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/peers/peer_manager.h"
#include "net/permissions.h"
#include "net/protocol_versions.h"
#include "net/reachable_networks.h"
#include "node/node_context.h"
#include "rpc/framework/command_table.h"
#include "rpc/framework/help_text.h"
#include "rpc/framework/rpc_server.h"
#include "rpc/network_methods.h"
#include "rpc/node_access.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/text.h"
#include "util/version.h"

#include <chrono>
#include <string>
#include <utility>
#include <vector>

using Result = RPCResult::Type;

namespace {

RPCResult TimeResult(std::string key, const std::string& event)
{
    return {Result::TIMESTAMP, std::move(key), std::string{"The "} + UNIX_EPOCH_TIME + " of the " + event};
}

RPCResult MessageBytesResult(std::string key, std::string description)
{
    return {Result::OBJ_MAP, std::move(key), "", {{Result::NUM, "msg", std::move(description)}}};
}

RPCResult ServiceNamesResult(std::string key, std::string description, std::string element_description)
{
    return {Result::ARR,
            std::move(key),
            std::move(description),
            {{Result::STR, "SERVICE_NAME", std::move(element_description)}}};
}

std::vector<RPCResult> PeerResult()
{
    return {
        {Result::NUM, "id", "Peer index"},
        {Result::STR, "addr", "(host:port) The IP address and port of the peer"},
        {Result::STR, "addrbind", true, "(ip:port) Bind address of the connection to the peer"},
        {Result::STR, "addrlocal", true, "(ip:port) Local address as reported by the peer"},
        {Result::STR, "network", "Network (" + JoinTexts(GetNetworkNames(/*append_unroutable=*/true)) + ")"},
        {Result::NUM, "mapped_as", true,
         "Mapped AS (Autonomous System) number at the end of the BGP route to the peer, used for "
         "diversifying\npeer selection (only displayed if the -asmap config option is set)"},
        {Result::STR_HEX, "services", "The services offered"},
        ServiceNamesResult("servicesnames", "the services offered, in human-readable form",
                           "the service name if it is recognised"),
        {Result::BOOL, "relaytxes", "Whether we relay transactions to this peer"},
        TimeResult("lastsend", "last send"),
        TimeResult("lastrecv", "last receive"),
        TimeResult("last_transaction", "last valid transaction received from this peer"),
        TimeResult("last_block", "last block received from this peer"),
        {Result::NUM, "bytessent", "The total bytes sent"},
        {Result::NUM, "bytesrecv", "The total bytes received"},
        TimeResult("conntime", "connection"),
        {Result::NUM, "timeoffset", "The time offset in seconds"},
        {Result::NUM, "pingtime", true, "The last ping time in milliseconds (ms), if any"},
        {Result::NUM, "minping", true, "The minimum observed ping time in milliseconds (ms), if any"},
        {Result::NUM, "pingwait", true,
         "The duration in milliseconds (ms) of an outstanding ping (if non-zero)"},
        {Result::NUM, "version", "The peer version, such as 70001"},
        {Result::STR, "subver", "The string version"},
        {Result::BOOL, "inbound", "Inbound (true) or Outbound (false)"},
        {Result::BOOL, "bip152_hb_to", "Whether we selected peer as (compact blocks) high-bandwidth peer"},
        {Result::BOOL, "bip152_hb_from", "Whether peer selected us as (compact blocks) high-bandwidth peer"},
        {Result::NUM, "startingheight", "The starting height (block) of the peer"},
        {Result::NUM, "presynced_headers",
         "The current height of header pre-synchronization with this peer, or -1 if no low-work sync is in "
         "progress"},
        {Result::NUM, "synced_headers", "The last header we have in common with this peer"},
        {Result::NUM, "synced_blocks", "The last block we have in common with this peer"},
        {Result::ARR,
         "inflight",
         "",
         {{Result::NUM, "n", "The heights of blocks we're currently asking from this peer"}}},
        {Result::BOOL, "addr_relay_enabled", "Whether we participate in address relay with this peer"},
        {Result::NUM, "addr_processed",
         "The total number of addresses processed, excluding those dropped due to rate limiting"},
        {Result::NUM, "addr_rate_limited", "The total number of addresses dropped due to rate limiting"},
        {Result::ARR,
         "permissions",
         "Any special permissions that have been granted to this peer",
         {{Result::STR, "permission_type", JoinTexts(NetPermissionsDoc, ",\n") + ".\n"}}},
        {Result::NUM, "minfeefilter", "The minimum fee rate for transactions this peer accepts"},
        MessageBytesResult("bytessent_per_msg",
                           "The total bytes sent aggregated by message type\nWhen a message type is not "
                           "listed in this json object, the bytes sent are 0.\nOnly known message types can "
                           "appear as keys in the object."),
        MessageBytesResult("bytesrecv_per_msg",
                           "The total bytes received aggregated by message type\nWhen a message type is not "
                           "listed in this json object, the bytes received are 0.\nOnly known message types "
                           "can appear as keys in the object and all bytes received\nof unknown message "
                           "types are listed under '" +
                               std::string{OTHER_MESSAGE_TYPES} + "'."),
        {Result::STR, "connection_type",
         "Type of connection: \n" + JoinTexts(CONNECTION_TYPE_DOC, ",\n") +
             ".\nPlease note this output is unlikely to be stable in upcoming releases as we iterate to\n"
             "best capture connection behaviors."},
        {Result::STR, "transport_protocol_type",
         "Type of transport protocol: \n" + JoinTexts(TRANSPORT_TYPE_DOC, ",\n") + ".\n"},
        {Result::STR, "session_id",
         "The session ID for this connection, or \"\" if there is none (\"v2\" transport protocol "
         "only).\n"},
    };
}

std::string ServicesHex(ServiceFlags services)
{
    return tinyformat::formatString("%016x", static_cast<uint64_t>(services));
}

double InSeconds(std::chrono::microseconds time) { return time.count() / 1'000'000.0; }

void AddAddresses(const CNodeStats& stats, UniValue& peer)
{
    peer.Add("addr", stats.m_addr_name);
    if (stats.m_addr_bind.IsValid()) peer.Add("addrbind", stats.m_addr_bind.ToAddrPortString());
    if (!stats.m_addr_local.empty()) peer.Add("addrlocal", stats.m_addr_local);
    peer.Add("network", GetNetworkName(stats.m_network));
    if (stats.m_mapped_as != 0) peer.Add("mapped_as", stats.m_mapped_as);
}

void AddTimes(const CNodeStats& stats, const CNodeStateStats& state, UniValue& peer)
{
    peer.Add("lastsend", stats.m_last_send.count());
    peer.Add("lastrecv", stats.m_last_recv.count());
    peer.Add("last_transaction", stats.m_last_tx_time.count());
    peer.Add("last_block", stats.m_last_block_time.count());
    peer.Add("bytessent", stats.m_send_bytes);
    peer.Add("bytesrecv", stats.m_recv_bytes);
    peer.Add("conntime", stats.m_connected.count());
    peer.Add("timeoffset", state.clock_offset.count());
    if (stats.m_last_ping_time.count() > 0) peer.Add("pingtime", InSeconds(stats.m_last_ping_time));
    if (stats.m_min_ping_time != std::chrono::microseconds::max()) {
        peer.Add("minping", InSeconds(stats.m_min_ping_time));
    }
    if (state.ping_wait.count() > 0) peer.Add("pingwait", InSeconds(state.ping_wait));
}

void AddSynchronization(const CNodeStateStats& state, UniValue& peer)
{
    peer.Add("startingheight", state.starting_height);
    peer.Add("presynced_headers", state.presync_height);
    peer.Add("synced_headers", state.sync_height);
    peer.Add("synced_blocks", state.common_height);
    UniValue heights = UniValue::Array();
    for (const int32_t height : state.heights_in_flight) heights.Append(height);
    peer.Add("inflight", std::move(heights));
    peer.Add("addr_relay_enabled", state.addr_relay_enabled);
    peer.Add("addr_processed", state.addrs_processed);
    peer.Add("addr_rate_limited", state.addrs_rate_limited);
}

UniValue NamesToJSON(const std::vector<std::string>& names)
{
    UniValue list = UniValue::Array();
    for (const std::string& name : names) list.Append(name);
    return list;
}

UniValue MessageBytesToJSON(const MessageTypeTotals& totals)
{
    UniValue object = UniValue::Object();
    for (const auto& [type, bytes] : totals) {
        if (bytes > 0) object.Add(type, bytes);
    }
    return object;
}

UniValue PeerToJSON(const CNodeStats& stats, const CNodeStateStats& state)
{
    UniValue peer = UniValue::Object();
    peer.Add("id", stats.m_id);
    AddAddresses(stats, peer);
    peer.Add("services", ServicesHex(state.their_services));
    peer.Add("servicesnames", GetServicesNames(state.their_services));
    peer.Add("relaytxes", state.relays_txs);
    AddTimes(stats, state, peer);
    peer.Add("version", stats.m_version);
    // The peer chose the text: this is the form without unsafe characters.
    peer.Add("subver", stats.m_clean_subver);
    peer.Add("inbound", stats.m_inbound);
    peer.Add("bip152_hb_to", stats.m_bip152_highbandwidth_to);
    peer.Add("bip152_hb_from", stats.m_bip152_highbandwidth_from);
    AddSynchronization(state, peer);
    peer.Add("permissions", NamesToJSON(NetPermissions::ToNames(stats.m_permission_flags)));
    peer.Add("minfeefilter", AmountToUniv(state.fee_filter_received));
    peer.Add("bytessent_per_msg", MessageBytesToJSON(stats.m_send_bytes_per_type));
    peer.Add("bytesrecv_per_msg", MessageBytesToJSON(stats.m_recv_bytes_per_type));
    peer.Add("connection_type", ConnectionTypeName(stats.m_conn_type));
    peer.Add("transport_protocol_type", TransportTypeName(stats.m_transport_type));
    peer.Add("session_id", stats.m_session_id);
    return peer;
}

std::vector<RPCResult> NetworkInfoResult()
{
    const RPCResult warnings =
        DeprecatedRPCAllowed("warnings")
            ? RPCResult{Result::STR, "warnings", "any network and blockchain warnings (DEPRECATED)"}
            : RPCResult{Result::ARR,
                        "warnings",
                        "any network and blockchain warnings (run with `-deprecatedrpc=warnings` to return "
                        "the latest warning as a single string)",
                        {{Result::STR, "", "warning"}}};
    return {
        {Result::NUM, "version", "the server version"},
        {Result::STR, "subversion", "the server subversion string"},
        {Result::NUM, "protocolversion", "the protocol version"},
        {Result::STR_HEX, "localservices", "the services we offer to the network"},
        ServiceNamesResult("localservicesnames",
                           "the services we offer to the network, in human-readable form",
                           "the service name"),
        {Result::BOOL, "localrelay", "true if transaction relay is requested from peers"},
        {Result::NUM, "timeoffset", "the time offset"},
        {Result::NUM, "connections", "the total number of connections"},
        {Result::NUM, "connections_in", "the number of inbound connections"},
        {Result::NUM, "connections_out", "the number of outbound connections"},
        {Result::BOOL, "networkactive", "whether p2p networking is enabled"},
        {Result::ARR,
         "networks",
         "information per network",
         {{Result::OBJ,
           "",
           "",
           {
               {Result::STR, "name", "network (" + JoinTexts(GetNetworkNames()) + ")"},
               {Result::BOOL, "limited", "is the network limited using -onlynet?"},
               {Result::BOOL, "reachable", "is the network reachable?"},
               {Result::STR, "proxy",
                "(\"host:port\") the proxy that is used for this network, or empty if none"},
               {Result::BOOL, "proxy_randomize_credentials", "Whether randomized credentials are used"},
           }}}},
        {Result::NUM, "relayfee",
         std::string{"minimum relay fee rate for transactions in "} + COIN_NAME + "/kvB"},
        {Result::NUM, "incrementalfee",
         std::string{"minimum fee rate increment for mempool limiting or replacement in "} + COIN_NAME +
             "/kvB"},
        {Result::ARR,
         "localaddresses",
         "list of local addresses",
         {{Result::OBJ,
           "",
           "",
           {
               {Result::STR, "address", "network address"},
               {Result::NUM, "port", "network port"},
               {Result::NUM, "score", "relative score"},
           }}}},
        warnings,
    };
}

UniValue NetworksToJSON()
{
    UniValue networks = UniValue::Array();
    for (const Network network : {NET_IPV4, NET_IPV6, NET_ONION, NET_I2P, NET_CJDNS}) {
        Proxy proxy;
        GetProxy(network, proxy);
        const bool reachable = g_reachable_networks.Contains(network);
        UniValue entry = UniValue::Object();
        entry.Add("name", GetNetworkName(network));
        entry.Add("limited", !reachable);
        entry.Add("reachable", reachable);
        entry.Add("proxy", proxy.IsValid() ? proxy.ToString() : "");
        entry.Add("proxy_randomize_credentials", proxy.randomize_credentials);
        networks.Append(std::move(entry));
    }
    return networks;
}

UniValue LocalAddressesToJSON()
{
    UniValue addresses = UniValue::Array();
    for (const auto& [address, info] : CopyLocalAddresses()) {
        UniValue entry = UniValue::Object();
        entry.Add("address", address.ToAddrString());
        entry.Add("port", info.port);
        entry.Add("score", info.score);
        addresses.Append(std::move(entry));
    }
    return addresses;
}

void AddConnectionCounts(const CConnman& connman, UniValue& result)
{
    result.Add("connections", connman.GetNodeCount(ConnectionDirection::Both));
    result.Add("connections_in", connman.GetNodeCount(ConnectionDirection::In));
    result.Add("connections_out", connman.GetNodeCount(ConnectionDirection::Out));
    result.Add("networkactive", connman.GetNetworkActive());
}

UniValue NetworkInfoToJSON(const node::NodeContext& node)
{
    UniValue result = UniValue::Object();
    result.Add("version", CLIENT_VERSION);
    result.Add("subversion", g_user_agent);
    result.Add("protocolversion", PROTOCOL_VERSION);
    if (node.connection_manager) {
        const ServiceFlags services = node.connection_manager->GetLocalServices();
        result.Add("localservices", ServicesHex(services));
        result.Add("localservicesnames", GetServicesNames(services));
    }
    if (node.peerman) {
        const PeerManagerInfo info = node.peerman->ManagerInfo();
        result.Add("localrelay", !info.ignores_incoming_txs);
        result.Add("timeoffset", info.median_outbound_time_offset.count());
    }
    if (node.connection_manager) AddConnectionCounts(*node.connection_manager, result);
    result.Add("networks", NetworksToJSON());
    if (node.mempool) {
        const MemPoolOptions& options = node.mempool->m_opts;
        result.Add("relayfee", AmountToUniv(options.min_relay_feerate.FeePerKvB()));
        result.Add("incrementalfee", AmountToUniv(options.incremental_relay_feerate.FeePerKvB()));
    }
    result.Add("localaddresses", LocalAddressesToJSON());
    result.Add("warnings", WarningsForRPC(*NONFATAL_CHECK(node.warnings), DeprecatedRPCAllowed("warnings")));
    return result;
}

UniValue UploadTargetToJSON(const UploadBudget& budget)
{
    UniValue target = UniValue::Object();
    target.Add("timeframe", UploadBudget::CYCLE.count());
    target.Add("target", budget.Limit());
    target.Add("target_reached", budget.IsReached(/*for_old_blocks=*/false));
    target.Add("serve_historical_blocks", !budget.IsReached(/*for_old_blocks=*/true));
    target.Add("bytes_left_in_cycle", budget.BytesLeft());
    target.Add("time_left_in_cycle", budget.TimeLeft().count());
    return target;
}

} // namespace

UniValue GetServicesNames(ServiceFlags services) { return NamesToJSON(ServiceFlagsToNames(services)); }

RPCHelpMan getpeerinfo()
{
    return {
        "getpeerinfo",
        "Returns data about each connected network peer as a json array of objects.",
        {},
        ListResult(PeerResult()),
        BothExamples("getpeerinfo"),
        [](const RPCCall& call) -> UniValue {
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            const CConnman& connman = RequireConnman(node);
            const PeerManager& peerman = RequirePeerman(node);
            std::vector<CNodeStats> nodes;
            connman.GetNodeStats(nodes);
            UniValue peers = UniValue::Array();
            for (const CNodeStats& stats : nodes) {
                CNodeStateStats state;
                // A peer may have left since the list was made.
                if (peerman.FillPeerStats(stats.m_id, state)) peers.Append(PeerToJSON(stats, state));
            }
            return peers;
        },
    };
}

RPCHelpMan getnettotals()
{
    return {
        "getnettotals",
        "Returns information about network traffic, including bytes in, bytes out,\nand current system "
        "time.",
        {},
        ObjectResult({
            {Result::NUM, "totalbytesrecv", "Total bytes received"},
            {Result::NUM, "totalbytessent", "Total bytes sent"},
            {Result::TIMESTAMP, "timemillis",
             std::string{"Current system "} + UNIX_EPOCH_TIME + " in milliseconds"},
            {Result::OBJ,
             "uploadtarget",
             "",
             {
                 {Result::NUM, "timeframe", "Length of the measuring timeframe in seconds"},
                 {Result::NUM, "target", "Target in bytes"},
                 {Result::BOOL, "target_reached", "True if target is reached"},
                 {Result::BOOL, "serve_historical_blocks", "True if serving historical blocks"},
                 {Result::NUM, "bytes_left_in_cycle", "Bytes left in current time cycle"},
                 {Result::NUM, "time_left_in_cycle", "Seconds left in current time cycle"},
             }},
        }),
        BothExamples("getnettotals"),
        [](const RPCCall& call) -> UniValue {
            const CConnman& connman = RequireConnman(EnsureAnyNodeContext(call.request.context));
            const auto now = std::chrono::system_clock::now().time_since_epoch();
            UniValue result = UniValue::Object();
            result.Add("totalbytesrecv", connman.GetTotalBytesRecv());
            result.Add("totalbytessent", connman.GetUploadBudget().TotalSent());
            result.Add("timemillis", std::chrono::duration_cast<std::chrono::milliseconds>(now).count());
            result.Add("uploadtarget", UploadTargetToJSON(connman.GetUploadBudget()));
            return result;
        },
    };
}

RPCHelpMan getnetworkinfo()
{
    return {
        "getnetworkinfo",
        "Returns an object containing various state info regarding P2P networking.\n",
        {},
        ObjectResult(NetworkInfoResult()),
        BothExamples("getnetworkinfo"),
        [](const RPCCall& call) -> UniValue {
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            const UniqueLock lock{cs_main};
            return NetworkInfoToJSON(node);
        },
    };
}

void RegisterNetRPCs(RPCCommandTable& table)
{
    static const CRPCCommand COMMANDS[]{
        {"network", &getconnectioncount},
        {"network", &ping},
        {"network", &getpeerinfo},
        {"network", &addnode},
        {"network", &disconnectnode},
        {"network", &getaddednodeinfo},
        {"network", &getnettotals},
        {"network", &getnetworkinfo},
        {"network", &setban},
        {"network", &listbanned},
        {"network", &clearbanned},
        {"network", &setnetworkactive},
        {"network", &getnodeaddresses},
        {"network", &getaddrmaninfo},
        {"hidden", &addconnection},
        {"hidden", &addpeeraddress},
        {"hidden", &sendmsgtopeer},
        {"hidden", &getrawaddrman},
    };
    for (const CRPCCommand& command : COMMANDS) table.appendCommand(command.name, &command);
}
