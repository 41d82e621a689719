/*
 * Turns text into addresses, services and subnets, and keeps one table of the proxies in use.
 * LookupHost and LookupServices refuse unusable text, take off brackets or port, and meet in
 * ResolveHostAddresses, which answers onion and I2P names itself and hands other names to the
 * given DnsLookupFunction. The single-result look-ups ask these two for one result, and
 * LookupSubNet combines numeric look-ups. The proxy functions share the table behind one mutex and
 * pass proxies in and out by copy.
 */
#include "net/name_lookup.h"

#include "logging/logger.h"
#include "net/outbound_connect.h"
#include "net/reachable_networks.h"
#include "util/checks.h"
#include "util/locks.h"
#include "util/number_parsing.h"
#include "util/text.h"

#include <algorithm>
#include <array>
#include <cstring>
#include <future>
#include <system_error>
#include <thread>

#include <netdb.h>

namespace {

// Indexed by Network, so the order must follow the enum. With an entry too few this would still
// compile and leave an empty name at the end.
constexpr std::array<std::string_view, NET_MAX> NETWORK_NAMES{
    "not_publicly_routable", "ipv4", "ipv6", "onion", "i2p", "cjdns", "internal",
};

struct ProxyTable {
    Mutex mutex;
    std::array<Proxy, NET_MAX> by_network GUARDED_BY(mutex);
    Proxy for_names GUARDED_BY(mutex);
};

// The table is built on the first call, so code that runs during static initialisation can use it
// as well.
ProxyTable& Proxies()
{
    static ProxyTable table;
    return table;
}

Proxy& ProxyOf(ProxyTable& table, Network network) REQUIRES(table.mutex)
{
    FATAL_CHECK(network < NET_MAX);
    return table.by_network[network];
}

// An invalid proxy is refused before the slot is touched, so a slot holds either its default or a
// valid proxy. LoadProxy relies on this to tell whether one was ever set. A stored proxy can be
// replaced this way but not cleared.
bool StoreProxy(Proxy& place, const Proxy& proxy)
{
    if (!proxy.IsValid()) return false;
    place = proxy;
    return true;
}

bool LoadProxy(const Proxy& place, Proxy& proxy)
{
    if (!place.IsValid()) return false;
    proxy = place;
    return true;
}

// AskSystem passes the name on as a C string, which ends at the first NUL: without this test, "a",
// NUL, "b" would be looked up as "a".
bool IsLookupText(std::string_view text) { return !text.empty() && text.find('\0') == text.npos; }

std::vector<CNetAddr> ResolveHostAddresses(const std::string& name, size_t max_results, bool allow_lookup,
                                           const DnsLookupFunction& dns_lookup)
{
    // This copy serves only to recognise onion and I2P names: "Abc.ONION." becomes "abc.onion".
    // The resolver below still gets the name as it was written.
    std::string plain_name{LowercaseAscii(name)};
    if (plain_name.ends_with('.')) plain_name.pop_back();
    CNetAddr overlay_address;
    if (overlay_address.SetFromOnionOrI2PName(plain_name)) return {overlay_address};
    // A name server would learn which hidden node is looked for, and could answer with any address.
    if (plain_name.ends_with(".onion") || plain_name.ends_with(".i2p")) return {};

    std::vector<CNetAddr> addresses{dns_lookup(name, allow_lookup)};
    // An answer under the internal IPv6 prefix becomes an internal address when CNetAddr is built
    // from it. Such answers go before the list is cut, so that they take no place away from usable
    // ones.
    std::erase_if(addresses, [](const CNetAddr& address) { return address.IsInternal(); });
    if (max_results != 0 && addresses.size() > max_results) addresses.resize(max_results);
    return addresses;
}

// The entry must be AF_INET or AF_INET6, which AskSystem checks beforehand: whatever is not
// AF_INET is read as IPv6.
CNetAddr AddressOf(const addrinfo& entry)
{
    if (entry.ai_family == AF_INET) {
        FATAL_CHECK(entry.ai_addrlen >= sizeof(sockaddr_in));
        sockaddr_in ipv4;
        std::memcpy(&ipv4, entry.ai_addr, sizeof(ipv4));
        return CNetAddr{ipv4.sin_addr};
    }
    FATAL_CHECK(entry.ai_addrlen >= sizeof(sockaddr_in6));
    sockaddr_in6 ipv6;
    std::memcpy(&ipv6, entry.ai_addr, sizeof(ipv6));
    return CNetAddr{ipv6.sin6_addr, ipv6.sin6_scope_id};
}

std::vector<CNetAddr> AskSystem(const std::string& name, bool allow_lookup)
{
    addrinfo hints{};
    hints.ai_family = AF_UNSPEC;
    // Without a socket type and protocol, getaddrinfo may list the same address once for each kind
    // of socket.
    hints.ai_socktype = SOCK_STREAM;
    hints.ai_protocol = IPPROTO_TCP;
    // AI_NUMERICHOST makes getaddrinfo fail on a host name instead of sending a query.
    // AI_ADDRCONFIG leaves out address families that this host has no address for.
    hints.ai_flags = allow_lookup ? AI_ADDRCONFIG : AI_NUMERICHOST;

    addrinfo* results = nullptr;
    int error = getaddrinfo(name.c_str(), nullptr, &hints, &results);
    if (error != 0 && allow_lookup) {
        // On a host with nothing but loopback interfaces, AI_ADDRCONFIG hides every address.
        hints.ai_flags = 0;
        error = getaddrinfo(name.c_str(), nullptr, &hints, &results);
    }
    if (error != 0) return {};

    std::vector<CNetAddr> addresses;
    for (const addrinfo* entry = results; entry; entry = entry->ai_next) {
        if (entry->ai_family == AF_INET || entry->ai_family == AF_INET6)
            addresses.push_back(AddressOf(*entry));
    }
    freeaddrinfo(results);
    return addresses;
}

} // namespace

std::string GetNetworkName(Network network)
{
    FATAL_CHECK(network < NET_MAX);
    return std::string{NETWORK_NAMES[network]};
}

Network ParseNetwork(std::string_view name)
{
    const std::string lower{LowercaseAscii(name)};
    if (lower == "tor") {
        LOG_INFO(
            "Warning: net name 'tor' is deprecated and will be removed in the future. You should use 'onion' "
            "instead.\n");
        return NET_ONION;
    }
    // Unroutable and internal are not in this list, so the text "internal" gives NET_UNROUTABLE
    // although GetNetworkName can produce it.
    for (const Network network : {NET_IPV4, NET_IPV6, NET_ONION, NET_I2P, NET_CJDNS}) {
        if (lower == NETWORK_NAMES[network]) return network;
    }
    return NET_UNROUTABLE;
}

std::vector<std::string> GetNetworkNames(bool append_unroutable)
{
    // This takes the half-open range from NET_IPV4 up to NET_INTERNAL, so a network that peers can
    // be on must have its enumerator between those two.
    std::vector<std::string> names{NETWORK_NAMES.begin() + NET_IPV4, NETWORK_NAMES.begin() + NET_INTERNAL};
    if (append_unroutable) names.push_back(GetNetworkName(NET_UNROUTABLE));
    return names;
}

bool IsUnixSocketPath(std::string_view) { return false; }

bool Proxy::IsValid() const
{
    // Since IsUnixSocketPath accepts nothing, a proxy made from a path is invalid and StoreProxy
    // refuses it.
    return is_unix_socket ? IsUnixSocketPath(unix_socket_path) : address.IsValid();
}

std::string Proxy::ToString() const { return is_unix_socket ? unix_socket_path : address.ToAddrPortString(); }

bool SetProxy(Network network, const Proxy& proxy)
{
    ProxyTable& table = Proxies();
    const UniqueLock lock{table.mutex};
    return StoreProxy(ProxyOf(table, network), proxy);
}

bool GetProxy(Network network, Proxy& proxy)
{
    ProxyTable& table = Proxies();
    const UniqueLock lock{table.mutex};
    return LoadProxy(ProxyOf(table, network), proxy);
}

bool SetNameProxy(const Proxy& proxy)
{
    ProxyTable& table = Proxies();
    const UniqueLock lock{table.mutex};
    return StoreProxy(table.for_names, proxy);
}

bool GetNameProxy(Proxy& proxy)
{
    ProxyTable& table = Proxies();
    const UniqueLock lock{table.mutex};
    return LoadProxy(table.for_names, proxy);
}

bool HaveNameProxy()
{
    ProxyTable& table = Proxies();
    const UniqueLock lock{table.mutex};
    return table.for_names.IsValid();
}

bool IsProxy(const CNetAddr& address)
{
    ProxyTable& table = Proxies();
    const UniqueLock lock{table.mutex};
    // Cutting the service down to a CNetAddr drops the port from the comparison. The name proxy is
    // not part of this search.
    return std::any_of(table.by_network.begin(), table.by_network.end(),
                       [&](const Proxy& proxy) { return address == CNetAddr{proxy.address}; });
}

// The look-ups take this as a default argument, which is evaluated at each call, so a replacement
// takes effect from the next look-up on.
DnsLookupFunction g_dns_lookup_function{ResolveWithGetAddrInfo};
bool g_name_lookup_enabled{DEFAULT_NAME_LOOKUP};

std::vector<CNetAddr> ResolveWithGetAddrInfo(const std::string& name, bool allow_lookup)
{
    if (!allow_lookup) return AskSystem(name, /*allow_lookup=*/false);
    // The system may wait a minute for a name server that does not answer. Whoever stops the node does not.
    try {
        // The task holds its own copy of the name because the detached thread may outlive this
        // call and the caller's string.
        std::packaged_task<std::vector<CNetAddr>()> question{
            [name] { return AskSystem(name, /*allow_lookup=*/true); }};
        std::future<std::vector<CNetAddr>> answer{question.get_future()};
        std::thread{std::move(question)}.detach();
        // Wakes up every MAX_IO_WAIT to see whether the node is stopping. Leaving early is
        // possible because the future of a packaged_task, unlike that of std::async, does not wait
        // in its destructor; the late answer is then dropped with the shared state.
        while (answer.wait_for(MAX_IO_WAIT) != std::future_status::ready) {
            if (g_proxy_interrupt.IsSet()) return {};
        }
        return answer.get();
    } catch (const std::system_error&) { // there is no thread to be had
        return {};
    }
}

std::vector<CNetAddr> LookupHost(const std::string& name, size_t max_results, bool allow_lookup,
                                 const DnsLookupFunction& dns_lookup)
{
    if (!IsLookupText(name)) return {};
    const bool is_bracketed = name.size() >= 2 && name.front() == '[' && name.back() == ']';
    return ResolveHostAddresses(is_bracketed ? name.substr(1, name.size() - 2) : name, max_results,
                                allow_lookup, dns_lookup);
}

std::optional<CNetAddr> LookupHostFirst(const std::string& name, bool allow_lookup,
                                        const DnsLookupFunction& dns_lookup)
{
    const std::vector<CNetAddr> addresses{LookupHost(name, 1, allow_lookup, dns_lookup)};
    if (addresses.empty()) return std::nullopt;
    return addresses.front();
}

std::vector<CService> LookupServices(const std::string& name, uint16_t default_port, bool allow_lookup,
                                     size_t max_results, const DnsLookupFunction& dns_lookup)
{
    if (!IsLookupText(name)) return {};
    // Starts as the default, which remains when the text names no port.
    uint16_t port = default_port;
    std::string host;
    SplitHostAndPort(name, port, host);

    std::vector<CService> services;
    for (const CNetAddr& address : ResolveHostAddresses(host, max_results, allow_lookup, dns_lookup)) {
        services.emplace_back(address, port);
    }
    return services;
}

std::optional<CService> LookupService(const std::string& name, uint16_t default_port, bool allow_lookup,
                                      const DnsLookupFunction& dns_lookup)
{
    const std::vector<CService> services{LookupServices(name, default_port, allow_lookup, 1, dns_lookup)};
    if (services.empty()) return std::nullopt;
    return services.front();
}

CService LookupNumericService(const std::string& name, uint16_t default_port,
                              const DnsLookupFunction& dns_lookup)
{
    return LookupService(name, default_port, /*allow_lookup=*/false, dns_lookup).value_or(CService{});
}

CSubNet LookupSubNet(const std::string& text)
{
    if (!IsLookupText(text)) return {};
    // Without a slash this is npos, and substr(0, npos) below then takes the whole text as the
    // address.
    const size_t slash = text.rfind('/');
    const auto found = LookupHostFirst(text.substr(0, slash), /*allow_lookup=*/false);
    if (!found) return {};
    // The conversion comes before the subnet is built, so that the subnet carries the CJDNS
    // network too. Port 0 only fills the CService and is dropped again.
    const CNetAddr address{ToCJDNSIfReachable(CService{*found, 0})};
    if (slash == text.npos) return CSubNet{address};

    const std::string mask{text.substr(slash + 1)};
    uint8_t prefix_length;
    // The prefix length has to be tried first, because getaddrinfo also accepts a bare number such
    // as "24" as an IPv4 address.
    if (ParseDecimalU8(mask, &prefix_length)) return CSubNet{address, prefix_length};
    const auto netmask = LookupHostFirst(mask, /*allow_lookup=*/false);
    return netmask ? CSubNet{address, *netmask} : CSubNet{};
}

CService ToCJDNSIfReachable(const CService& service)
{
    CService converted{service};
    if (g_reachable_networks.Contains(NET_CJDNS)) converted.ConvertToCJDNS();
    return converted;
}

bool IsBadPort(uint16_t port)
{
    // Must stay in ascending order for the binary search. If the size is raised without adding a
    // port, the array ends in a zero, which breaks the order and so fails the static_assert.
    static constexpr std::array<uint16_t, 80> BAD_PORTS{
        1,    7,    9,    11,   13,   15,   17,   19,   20,   21,   22,   23,   25,   37,   42,   43,
        53,   69,   77,   79,   87,   95,   101,  102,  103,  104,  109,  110,  111,  113,  115,  117,
        119,  123,  135,  137,  139,  143,  161,  179,  389,  427,  465,  512,  513,  514,  515,  526,
        530,  531,  532,  540,  548,  554,  556,  563,  587,  601,  636,  989,  990,  993,  995,  1719,
        1720, 1723, 2049, 3659, 4045, 5060, 5061, 6000, 6566, 6665, 6666, 6667, 6668, 6669, 6697, 10080,
    };
    static_assert(std::is_sorted(BAD_PORTS.begin(), BAD_PORTS.end()));
    return std::binary_search(BAD_PORTS.begin(), BAD_PORTS.end(), port);
}
