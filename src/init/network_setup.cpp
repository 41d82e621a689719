#include "init/network_setup.h"

#include "common/args.h"
#include "common/base_params.h"
#include "common/messages.h"
#include "init/node_options.h"
#include "init/option_validation.h"
#include "init/process_setup.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "net/connections/connection_manager.h"
#include "net/connections/message_capture.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/peers/peer_manager.h"
#include "net/permissions.h"
#include "net/reachable_networks.h"
#include "net/tor_controller.h"
#include "node/node_context.h"
#include "util/text.h"
#include "util/translation.h"
#include "util/version.h"

#include <algorithm>
#include <limits>
#include <optional>
#include <string>
#include <vector>

using common::InvalidPortError;
using common::UnresolvableAddressError;
using tinyformat::formatBilingual;

namespace {

constexpr size_t MAX_USER_AGENT_LENGTH = 256;
constexpr uint16_t DEFAULT_I2P_SAM_PORT = 7656;
constexpr bool DEFAULT_PROXY_RANDOMIZE = true;
constexpr bool DEFAULT_LISTEN_ONION = true;

uint16_t ListenPort(const ArgsManager& args)
{
    return static_cast<uint16_t>(args.OptionInt("-port", GetChainParams().defaultPort));
}

// Whether the operator restricts automatic connections to some networks, and this is one of them.
bool IsChosenByOnlynet(const ArgsManager& args, Network network)
{
    return !args.OptionStrings("-onlynet").empty() && g_reachable_networks.Contains(network);
}

// The host in a value of -bind, which may end in "=onion".
std::string BindAddressText(const std::string& bind) { return bind.substr(0, bind.rfind('=')); }

bool CheckBindSyntax(const ArgsManager& args)
{
    for (const std::string& bind : args.OptionStrings("-bind")) {
        std::string host;
        uint16_t port = 0;
        if (!SplitHostAndPort(BindAddressText(bind), port, host)) {
            return InitError(InvalidPortError("-bind", bind));
        }
    }
    return true;
}

bool SetUserAgent(const ArgsManager& args)
{
    const std::vector<std::string> comments = args.OptionStrings("-uacomment");
    for (const std::string& comment : comments) {
        if (comment == SanitizeText(comment, SafeCharRule::USER_AGENT_COMMENT)) continue;
        return InitError(formatBilingual(Tr("User Agent comment (%s) contains unsafe characters."), comment));
    }
    g_user_agent = UserAgentString(CLIENT_NAME, CLIENT_VERSION, comments);
    if (g_user_agent.size() <= MAX_USER_AGENT_LENGTH) return true;
    return InitError(formatBilingual(Tr("Total length of network version string (%i) exceeds maximum length "
                                        "(%i). Reduce the number or size of uacomments."),
                                     g_user_agent.size(), MAX_USER_AGENT_LENGTH));
}

bool ChooseNetworks(const ArgsManager& args)
{
    const std::vector<std::string> only = args.OptionStrings("-onlynet");
    if (!only.empty()) g_reachable_networks.RemoveAll();
    for (const std::string& name : only) {
        const Network network = ParseNetwork(name);
        if (network == NET_UNROUTABLE) {
            return InitError(formatBilingual(Tr("Unknown network specified in -onlynet: '%s'"), name));
        }
        g_reachable_networks.Add(network);
    }
    if (!args.OptionBool("-cjdnsreachable", false)) {
        if (IsChosenByOnlynet(args, NET_CJDNS)) {
            return InitError(TranslatedLiteralToBilingual(
                Tr("Outbound connections restricted to CJDNS (-onlynet=cjdns) but -cjdnsreachable is not "
                   "provided")));
        }
        g_reachable_networks.Remove(NET_CJDNS);
    }
    if (args.OptionBool("-dnsseed") == true && !g_reachable_networks.Contains(NET_IPV4) &&
        !g_reachable_networks.Contains(NET_IPV6)) {
        return InitError(TranslatedLiteralToBilingual(
            Tr("Incompatible options: -dnsseed=1 was explicitly specified, but -onlynet forbids connections "
               "to IPv4/IPv6")));
    }
    return true;
}

// An invalid proxy when the text names none.
Proxy LookupProxy(const ArgsManager& args, const std::string& text)
{
    const std::optional<CService> address =
        LookupService(text, DEFAULT_TOR_SOCKS_PORT, g_name_lookup_enabled);
    if (!address) return {};
    return Proxy{*address, args.OptionBool("-proxyrandomize", DEFAULT_PROXY_RANDOMIZE)};
}

// `onion_proxy` becomes this one too, until -onion says otherwise.
bool SetGeneralProxy(const ArgsManager& args, Proxy& onion_proxy)
{
    const std::string text = args.OptionString("-proxy", "");
    if (text.empty() || text == "0") return true;
    const Proxy proxy = LookupProxy(args, text);
    if (!proxy.IsValid()) {
        return InitError(formatBilingual(Tr("Invalid -proxy address or hostname: '%s'"), text));
    }
    for (const Network network : {NET_IPV4, NET_IPV6, NET_CJDNS}) SetProxy(network, proxy);
    SetNameProxy(proxy);
    onion_proxy = proxy;
    return true;
}

bool SetOnionProxy(const ArgsManager& args, Proxy proxy)
{
    const bool only_onion = IsChosenByOnlynet(args, NET_ONION);
    const std::string text = args.OptionString("-onion", "");
    if (text == "0") {
        if (only_onion) {
            return InitError(TranslatedLiteralToBilingual(
                Tr("Outbound connections restricted to Tor (-onlynet=onion) but the proxy for reaching the "
                   "Tor network is explicitly forbidden: -onion=0")));
        }
        proxy = {};
    } else if (!text.empty()) {
        proxy = LookupProxy(args, text);
        if (!proxy.IsValid()) {
            return InitError(formatBilingual(Tr("Invalid -onion address or hostname: '%s'"), text));
        }
    }
    if (SetProxy(NET_ONION, proxy)) return true;

    if (only_onion && !args.OptionBool("-listenonion", DEFAULT_LISTEN_ONION)) {
        return InitError(TranslatedLiteralToBilingual(
            Tr("Outbound connections restricted to Tor (-onlynet=onion) but the proxy for reaching the Tor "
               "network is not provided: none of -proxy, -onion or -listenonion is given")));
    }
    // The Tor controller adds it again once it knows a proxy.
    g_reachable_networks.Remove(NET_ONION);
    return true;
}

// That of an address we listen on, where the operator names one for everybody.
uint16_t PortToAdvertise(const ArgsManager& args)
{
    for (const std::string& bind : args.OptionStrings("-bind")) {
        const std::optional<CService> service = LookupService(bind, 0, /*allow_lookup=*/false);
        if (service && service->GetPort() != 0) return service->GetPort();
    }
    for (const std::string& white_bind : args.OptionStrings("-whitebind")) {
        WhitebindPermissions entry;
        bilingual_str error;
        // Whoever connects to an address with this right is trusted, so it is not one to advertise.
        if (WhitebindPermissions::Parse(white_bind, entry, error) &&
            !NetPermissions::HasFlag(entry.m_flags, NetPermissionFlags::NoBan)) {
            return entry.m_service.GetPort();
        }
    }
    return ListenPort(args);
}

bool AddExternalAddresses(const ArgsManager& args)
{
    for (const std::string& text : args.OptionStrings("-externalip")) {
        const std::optional<CService> address = LookupService(text, g_listen_port, g_name_lookup_enabled);
        if (!address || !address->IsValid()) return InitError(UnresolvableAddressError("externalip", text));
        AddLocal(*address, LOCAL_MANUAL);
    }
    return true;
}

// The option counts thousands of bytes.
uint32_t BufferBytes(const ArgsManager& args, const char* option, int64_t default_value)
{
    constexpr int64_t MAX_VALUE = std::numeric_limits<uint32_t>::max() / 1000;
    return 1000 * std::clamp<int64_t>(args.OptionInt(option, default_value), 0, MAX_VALUE);
}

CConnman::Options MakeConnectionOptions(const node::NodeContext& node, uint64_t max_outbound_limit)
{
    const ArgsManager& args = *node.args;
    CConnman::Options options;
    options.m_local_services = g_node_services;
    options.m_max_automatic_connections = g_max_auto_connections;
    options.m_ui = &g_ui_signals;
    options.m_msgproc = node.peerman.get();
    options.m_banman = node.ban_manager.get();
    options.m_send_buffer_max = BufferBytes(args, "-maxsendbuffer", 1000);
    options.m_receive_flood_size = BufferBytes(args, "-maxreceivebuffer", 5000);
    options.m_max_outbound_limit = max_outbound_limit;
    options.m_peer_connect_timeout = g_peer_connect_timeout;
    options.m_whitelist_forcerelay = args.OptionBool("-whitelistforcerelay", false);
    options.m_whitelist_relay = args.OptionBool("-whitelistrelay", true);
    options.m_added_nodes = args.OptionStrings("-addnode");
    options.m_data_directory = args.DataDirectory(/*per_network=*/true);
    options.m_seed_nodes = args.OptionStrings("-seednode");
    options.m_ask_dns_seeds = args.OptionBool("-dnsseed", true);
    options.m_always_ask_dns_seeds = args.OptionBool("-forcednsseed", false);
    options.m_use_fixed_seeds = args.OptionBool("-fixedseeds", true);
    return options;
}

uint16_t OnionListenPort(const ArgsManager& args)
{
    return DefaultOnionPort(ListenPort(args),
                            static_cast<uint16_t>(args.OptionInt("-rpcport", GetChainBaseParams().rpcPort)));
}

bool AddBind(const ArgsManager& args, const std::string& bind, CConnman::Options& options)
{
    const size_t equals = bind.rfind('=');
    if (equals == bind.npos) {
        const std::optional<CService> address = LookupService(bind, ListenPort(args), /*allow_lookup=*/false);
        if (!address) return false;
        options.m_binds.push_back(*address);
        if (IsBadPort(address->GetPort())) InitWarning(BadPortWarning("-bind", address->GetPort()));
        return true;
    }
    if (bind.substr(equals + 1) != "onion") return false;
    const std::optional<CService> address =
        LookupService(BindAddressText(bind), OnionListenPort(args), /*allow_lookup=*/false);
    if (address) options.m_onion_binds.push_back(*address);
    return address.has_value();
}

bool ReadListeningAddresses(const ArgsManager& args, CConnman::Options& options)
{
    const std::vector<std::string> binds = args.OptionStrings("-bind");
    for (const std::string& bind : binds) {
        if (!AddBind(args, bind, options)) return InitError(UnresolvableAddressError("bind", bind));
    }
    const std::vector<std::string> white_binds = args.OptionStrings("-whitebind");
    for (const std::string& text : white_binds) {
        WhitebindPermissions entry;
        bilingual_str error;
        if (!WhitebindPermissions::Parse(text, entry, error)) return InitError(error);
        options.m_white_binds.push_back(entry);
    }
    options.m_bind_on_any = binds.empty() && white_binds.empty();
    if (options.m_bind_on_any && args.IsOptionSet("-port") && IsBadPort(ListenPort(args))) {
        InitWarning(BadPortWarning("-port", ListenPort(args)));
    }
    return true;
}

TorController::Options MakeTorOptions(const ArgsManager& args, const CService& service_target)
{
    const std::vector<std::string> only = args.OptionStrings("-onlynet");
    return {.control_port = args.OptionString("-torcontrol", DEFAULT_TOR_CONTROL),
            .password = args.OptionString("-torpassword", ""),
            .service_target = service_target,
            .private_key_file = args.DataDirectory(/*per_network=*/true) / "onion_v3_private_key",
            .use_tors_proxy = args.OptionString("-onion", "").empty(),
            .reach_onions = only.empty() || std::ranges::any_of(only, [](const std::string& name) {
                                return ParseNetwork(name) == NET_ONION;
                            })};
}

void StartOnionService(node::NodeContext& node, CConnman::Options& options)
{
    const ArgsManager& args = *node.args;
    if (options.m_onion_binds.empty() && options.m_binds.empty()) {
        options.m_onion_binds.push_back(LocalOnionTarget(OnionListenPort(args)));
    }
    const CService target =
        options.m_onion_binds.empty() ? options.m_binds.front() : options.m_onion_binds.front();
    if (!args.OptionBool("-listenonion", DEFAULT_LISTEN_ONION)) return;
    if (options.m_onion_binds.empty()) options.m_shared_onion_target = target;
    if (options.m_onion_binds.size() > 1) {
        InitWarning(formatBilingual(Tr("More than one onion bind address is provided. Using %s for the "
                                       "automatically created Tor onion service."),
                                    target.ToAddrPortString()));
    }
    node.tor_control = std::make_unique<TorControlThread>(MakeTorOptions(args, target));
}

bool ReadWhitelists(const ArgsManager& args, CConnman::Options& options)
{
    for (const std::string& text : args.OptionStrings("-whitelist")) {
        WhitelistPermissions entry;
        ConnectionDirection direction;
        bilingual_str error;
        if (!WhitelistPermissions::Parse(text, entry, direction, error)) return InitError(error);
        if (direction & ConnectionDirection::In) options.m_whitelisted_incoming.push_back(entry);
        if (direction & ConnectionDirection::Out) options.m_whitelisted_outgoing.push_back(entry);
    }
    return true;
}

void ReadManualConnections(const ArgsManager& args, CConnman::Options& options)
{
    const std::vector<std::string> connect = args.OptionStrings("-connect");
    if (connect.empty() && !args.IsOptionNegated("-connect")) return;
    options.m_use_addrman_outgoing = false;
    if (connect != std::vector<std::string>{"0"}) options.m_specified_outgoing = connect;
    if (!options.m_specified_outgoing.empty() && !options.m_seed_nodes.empty()) {
        LOG_INFO("-seednode is ignored when -connect is used\n");
    }
    if (args.IsOptionSet("-dnsseed") && args.OptionBool("-dnsseed", true) && args.IsOptionSet("-proxy")) {
        LOG_INFO("-dnsseed is ignored when -connect is used and -proxy is specified\n");
    }
}

bool SetUpI2P(const ArgsManager& args, CConnman::Options& options)
{
    options.m_i2p_accept_incoming = args.OptionBool("-i2pacceptincoming", true);
    const std::string text = args.OptionString("-i2psam", "");
    if (!text.empty()) {
        const std::optional<CService> address =
            LookupService(text, DEFAULT_I2P_SAM_PORT, g_name_lookup_enabled);
        if (address && SetProxy(NET_I2P, Proxy{*address})) return true;
        return InitError(formatBilingual(Tr("Invalid -i2psam address or hostname: '%s'"), text));
    }
    if (IsChosenByOnlynet(args, NET_I2P)) {
        return InitError(TranslatedLiteralToBilingual(
            Tr("Outbound connections restricted to i2p (-onlynet=i2p) but -i2psam is not provided")));
    }
    g_reachable_networks.Remove(NET_I2P);
    return true;
}

} // namespace

bool ApplyNetworkOptions(const ArgsManager& args)
{
    if (!CheckBindSyntax(args) || !SetUserAgent(args) || !ChooseNetworks(args)) return false;
    g_name_lookup_enabled = args.OptionBool("-dns", DEFAULT_NAME_LOOKUP);
    g_listen_port = PortToAdvertise(args);
    Proxy onion_proxy;
    return SetGeneralProxy(args, onion_proxy) && SetOnionProxy(args, onion_proxy) &&
           AddExternalAddresses(args);
}

bool StartNetwork(node::NodeContext& node, uint64_t max_outbound_limit)
{
    const ArgsManager& args = *node.args;
    CConnman::Options options = MakeConnectionOptions(node, max_outbound_limit);
    if (args.OptionBool("-capturemessages", false)) {
        g_capture_message = CaptureMessagesTo(options.m_data_directory / "message_capture");
    }
    if (!ReadListeningAddresses(args, options)) return false;
    StartOnionService(node, options);
    if (options.m_bind_on_any) Discover();
    if (!ReadWhitelists(args, options)) return false;
    ReadManualConnections(args, options);
    return SetUpI2P(args, options) && node.connection_manager->Start(*node.scheduler, options);
}
