#include "init/server_setup.h"

#include "common/args.h"
#include "common/base_params.h"
#include "common/messages.h"
#include "http/http_server.h"
#include "http/rpc_endpoint.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "net/name_lookup.h"
#include "node/node_context.h"
#include "rest/rest_server.h"
#include "rpc/framework/rpc_server.h"
#include "util/format.h"
#include "util/text.h"

#include <algorithm>
#include <any>
#include <climits>
#include <memory>
#include <string>
#include <utility>
#include <vector>

namespace {

bool ReadAllowedClients(const ArgsManager& args, std::vector<CSubNet>& clients)
{
    for (const std::string& allowed : args.OptionStrings("-rpcallowip")) {
        const CSubNet subnet = LookupSubNet(allowed);
        if (!subnet.IsValid()) {
            g_ui_signals.ThreadSafeMessageBox(
                UntranslatedString(tinyformat::formatString(
                    "Invalid -rpcallowip subnet specification: %s. Valid are a single IP (e.g. 1.2.3.4), a "
                    "network/netmask (e.g. 1.2.3.4/255.255.255.0) or a network/CIDR (e.g. 1.2.3.4/24).",
                    allowed)),
                "", MessageBoxStyle::ERROR);
            return false;
        }
        clients.push_back(subnet);
    }
    return true;
}

// None when a port is not valid.
std::vector<HTTPServer::Endpoint> ChooseEndpoints(const ArgsManager& args)
{
    const auto port = static_cast<uint16_t>(args.OptionInt("-rpcport", GetChainBaseParams().rpcPort));
    const std::vector<std::string> binds = args.OptionStrings("-rpcbind");
    const bool has_allowed = !args.OptionStrings("-rpcallowip").empty();
    if (!has_allowed || binds.empty()) {
        if (has_allowed) {
            LOG_INFO("WARNING: option -rpcallowip was specified without -rpcbind; this doesn't usually make "
                     "sense\n");
        }
        if (!binds.empty()) {
            LOG_INFO(
                "WARNING: option -rpcbind was ignored because -rpcallowip was not specified, refusing to "
                "allow everyone to connect\n");
        }
        return {{"::1", port}, {"127.0.0.1", port}};
    }
    std::vector<HTTPServer::Endpoint> endpoints;
    for (const std::string& bind : binds) {
        HTTPServer::Endpoint endpoint{"", port};
        if (!SplitHostAndPort(bind, endpoint.port, endpoint.host)) {
            LOG_ERROR("%s\n", common::InvalidPortError("-rpcbind", bind).untranslated);
            return {};
        }
        endpoints.push_back(std::move(endpoint));
    }
    return endpoints;
}

int OptionAtLeastOne(const ArgsManager& args, const char* name, int default_value)
{
    return std::max(static_cast<int>(args.OptionInt(name, default_value)), 1);
}

int ReadTimeout(const ArgsManager& args)
{
    const int64_t seconds = args.OptionInt("-rpcservertimeout", DEFAULT_HTTP_SERVER_TIMEOUT);
    return seconds <= 0 ? DEFAULT_HTTP_SERVER_TIMEOUT : static_cast<int>(std::min<int64_t>(seconds, INT_MAX));
}

RPCUsers::Options ReadUsers(const ArgsManager& args)
{
    return {.user = args.OptionString("-rpcuser", ""),
            .password = args.OptionString("-rpcpassword", ""),
            .cookie_permissions = args.OptionString("-rpccookieperms"),
            .hashed_users = args.OptionStrings("-rpcauth"),
            .whitelists = args.OptionStrings("-rpcwhitelist"),
            .whitelist_by_default = args.OptionBool("-rpcwhitelistdefault")};
}

} // namespace

bool StartServers(node::NodeContext& node)
{
    const ArgsManager& args = *node.args;
    HTTPServer::Options options;
    if (!ReadAllowedClients(args, options.allowed_clients)) return false;
    options.endpoints = ChooseEndpoints(args);
    options.worker_threads = OptionAtLeastOne(args, "-rpcthreads", DEFAULT_HTTP_WORKER_THREADS);
    options.work_queue_depth = OptionAtLeastOne(args, "-rpcworkqueue", DEFAULT_HTTP_WORK_QUEUE_DEPTH);
    options.timeout = ReadTimeout(args);
    node.http_server = std::make_unique<HTTPServer>(std::move(options), *node.shutdown_signal);

    node.rpc_server->Start();
    node.rpc_interruption_point = [&server = *node.rpc_server] { server.ThrowIfInterrupted(); };
    const std::any context{&node};
    node.http_rpc = HTTPRPCEndpoint::Create(*node.http_server, *node.rpc_server, ReadUsers(args), context);
    if (!node.http_rpc || !node.http_server->Listen()) return false;
    if (args.OptionBool("-rest", false)) StartREST(*node.http_server, context);
    node.http_server->Start();
    return true;
}
