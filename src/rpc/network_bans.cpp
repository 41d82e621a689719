#include "net/addrman/ban_list.h"
#include "net/connections/connection_manager.h"
#include "net/name_lookup.h"
#include "node/node_context.h"
#include "rpc/framework/help_text.h"
#include "rpc/network_methods.h"
#include "rpc/node_access.h"
#include "util/clock.h"

#include <cstdint>
#include <stdexcept>
#include <string>
#include <utility>

using Result = RPCResult::Type;

namespace {

// Whether an entry of the list is meant by the request, which may name an address or a subnet.
struct BanTarget {
    bool is_subnet;
    CSubNet subnet;
    CNetAddr address;

    explicit BanTarget(const std::string& text) : is_subnet{text.find('/') != text.npos}
    {
        if (is_subnet) {
            subnet = LookupSubNet(text);
        } else if (const auto found = LookupHostFirst(text, /*allow_lookup=*/false)) {
            address = ToCJDNSIfReachable(CService{*found, 0});
        }
    }
    bool IsValid() const { return is_subnet ? subnet.IsValid() : address.IsValid(); }

    // Calls a function of the ban list or the connection manager, which both take either.
    auto Apply(const auto& function) const { return is_subnet ? function(subnet) : function(address); }
};

// Also what earlier calls have changed: who repeats one must not take it for stored.
void RequireStored(BanMan& banman)
{
    if (banman.DumpBanlist()) return;
    throw JSONRPCErrorObject(RPC_MISC_ERROR,
                             "Error: The change counts until the node stops, but could not be stored. Look "
                             "into debug.log, and call again.");
}

void AddBan(const RPCCall& call, const node::NodeContext& node, BanMan& banman, const BanTarget& target)
{
    if (target.Apply([&](const auto& banned) { return banman.IsBanned(banned); })) {
        RequireStored(banman);
        throw JSONRPCErrorObject(RPC_CLIENT_NODE_ALREADY_ADDED, "Error: IP/Subnet already banned");
    }
    const auto time = call.ArgOrDefault<int64_t>("bantime");
    const bool absolute = call.ArgOrDefault<bool>("absolute");
    if (absolute && time < GetMockableTimeSeconds()) {
        throw JSONRPCErrorObject(RPC_INVALID_PARAMETER, "Error: Absolute timestamp is in the past");
    }
    target.Apply([&](const auto& banned) { banman.Ban(banned, time, absolute); });
    if (node.connection_manager) {
        target.Apply([&](const auto& banned) { node.connection_manager->DisconnectNode(banned); });
    }
}

} // namespace

RPCHelpMan setban()
{
    return {
        "setban",
        "\nAttempts to add or remove an IP/Subnet from the banned list.\n",
        {
            {"subnet", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "The IP/Subnet (see getpeerinfo for nodes IP) with an optional netmask (default is /32 = single "
             "IP)"},
            {"command", RPCArg::Type::STR, RPCArg::Presence::REQUIRED,
             "'add' to add an IP/Subnet to the list, 'remove' to remove an IP/Subnet from the list"},
            {"bantime", RPCArg::Type::NUM, RPCArg::Default{0},
             "time in seconds how long (or until when if [absolute] is set) the IP is banned (0 or empty "
             "means using the default time of 24h which can also be overwritten by the -bantime startup "
             "argument)"},
            {"absolute", RPCArg::Type::BOOL, RPCArg::Default{false},
             std::string{"If set, the bantime must be an absolute timestamp expressed in "} +
                 UNIX_EPOCH_TIME},
        },
        RPCResult{Result::NULL_VALUE, "", ""},
        RPCExampleText{FormatCliExample("setban", "\"192.168.0.6\" \"add\" 86400") +
                       FormatCliExample("setban", "\"192.168.0.0/24\" \"add\"") +
                       FormatRpcCurlExample("setban", "\"192.168.0.6\", \"add\", 86400")},
        [](const RPCCall& call) -> UniValue {
            const std::string& command = call.ArgOrDefault<std::string>("command");
            if (command != "add" && command != "remove") throw std::runtime_error{call.method.HelpText()};
            const node::NodeContext& node = EnsureAnyNodeContext(call.request.context);
            BanMan& banman = RequireBanman(node);
            const BanTarget target{call.ArgOrDefault<std::string>("subnet")};
            if (!target.IsValid()) {
                throw JSONRPCErrorObject(RPC_CLIENT_INVALID_IP_OR_SUBNET, "Error: Invalid IP/Subnet");
            }
            if (command == "add") {
                AddBan(call, node, banman, target);
            } else if (!target.Apply([&](const auto& banned) { return banman.Unban(banned); })) {
                RequireStored(banman);
                throw JSONRPCErrorObject(
                    RPC_CLIENT_INVALID_IP_OR_SUBNET,
                    "Error: Unban failed. Requested address/subnet was not previously manually banned.");
            }
            RequireStored(banman);
            return {};
        },
    };
}

RPCHelpMan listbanned()
{
    return {
        "listbanned",
        "\nList all manually banned IPs/Subnets.\n",
        {},
        ListResult({
            {Result::STR, "address", "The IP/Subnet of the banned node"},
            {Result::TIMESTAMP, "ban_created",
             std::string{"The "} + UNIX_EPOCH_TIME + " the ban was created"},
            {Result::TIMESTAMP, "banned_until", std::string{"The "} + UNIX_EPOCH_TIME + " the ban expires"},
            {Result::TIMESTAMP, "ban_duration", "The ban duration, in seconds"},
            {Result::TIMESTAMP, "time_remaining", "The time remaining until the ban expires, in seconds"},
        }),
        BothExamples("listbanned"),
        [](const RPCCall& call) -> UniValue {
            BanMap bans;
            RequireAnyBanman(call.request.context).GetBanned(bans);
            const int64_t now = GetMockableTimeSeconds();
            UniValue list = UniValue::Array();
            for (const auto& [subnet, ban] : bans) {
                UniValue entry = UniValue::Object();
                entry.Add("address", subnet.ToString());
                entry.Add("ban_created", ban.m_created);
                entry.Add("banned_until", ban.m_banned_until);
                entry.Add("ban_duration", ban.m_banned_until - ban.m_created);
                entry.Add("time_remaining", ban.m_banned_until - now);
                list.Append(std::move(entry));
            }
            return list;
        },
    };
}

RPCHelpMan clearbanned()
{
    return {
        "clearbanned",
        "\nClear all banned IPs.\n",
        {},
        RPCResult{Result::NULL_VALUE, "", ""},
        BothExamples("clearbanned"),
        [](const RPCCall& call) -> UniValue {
            BanMan& banman = RequireAnyBanman(call.request.context);
            banman.ClearBanned();
            RequireStored(banman);
            return {};
        },
    };
}
