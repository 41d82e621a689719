// From texts to networks, addresses and subnets; the proxies that stand between them and us.
#pragma once

#include "net/network_address.h"
#include "net/subnet.h"

#include <cstddef>
#include <cstdint>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

class Sock;

// The lower-case name.
std::string GetNetworkName(Network network);

// NET_UNROUTABLE for a name that no network has.
Network ParseNetwork(std::string_view name);

// The names of the networks that peers can be on.
std::vector<std::string> GetNetworkNames(bool append_unroutable = false);

// A SOCKS5 proxy or SAM bridge. By default there is none, which is not valid.
struct Proxy {
    Proxy() = default;
    explicit Proxy(const CService& address, bool randomize_credentials = false)
        : address{address}, randomize_credentials{randomize_credentials}
    {
    }
    explicit Proxy(const std::string& path, bool randomize_credentials = false)
        : unix_socket_path{path}, is_unix_socket{true}, randomize_credentials{randomize_credentials}
    {
    }

    bool IsValid() const;
    std::string ToString() const;
    // Null on failure, which is logged.
    std::unique_ptr<Sock> Connect() const;

    CService address;
    std::string unix_socket_path;
    bool is_unix_socket{false};
    bool randomize_credentials{false}; // so that Tor gives each connection a circuit of its own
};

// Always false: proxies on unix-domain sockets are not supported.
bool IsUnixSocketPath(std::string_view text);

// The proxy table may be used from any thread. Setting an invalid proxy changes nothing and gives false;
// getting one that was never set leaves `proxy` alone and gives false.
bool SetProxy(Network network, const Proxy& proxy);
bool GetProxy(Network network, Proxy& proxy);
// The name proxy is the one that host names are handed to, instead of resolving them here.
bool SetNameProxy(const Proxy& proxy);
bool GetNameProxy(Proxy& proxy);
bool HaveNameProxy();
// Whether the address is that of a network's proxy, on whatever port.
bool IsProxy(const CNetAddr& address);

// Without `allow_lookup` only numeric addresses are understood and no query is sent.
using DnsLookupFunction = std::function<std::vector<CNetAddr>(const std::string& name, bool allow_lookup)>;

std::vector<CNetAddr> ResolveWithGetAddrInfo(const std::string& name, bool allow_lookup);

// Answers every look-up of the node; tests put their own in place.
extern DnsLookupFunction g_dns_lookup_function;

// Whether host names may be resolved at all (-dns).
constexpr bool DEFAULT_NAME_LOOKUP = true;
extern bool g_name_lookup_enabled;

// All look-ups accept onion and I2P names too, give nothing on failure and never throw. A `max_results` of 0
// means no limit.
std::vector<CNetAddr> LookupHost(const std::string& name, size_t max_results, bool allow_lookup,
                                 const DnsLookupFunction& dns_lookup = g_dns_lookup_function);
std::optional<CNetAddr> LookupHostFirst(const std::string& name, bool allow_lookup,
                                        const DnsLookupFunction& dns_lookup = g_dns_lookup_function);

// A port in the text goes before the default.
std::vector<CService> LookupServices(const std::string& name, uint16_t default_port, bool allow_lookup,
                                     size_t max_results,
                                     const DnsLookupFunction& dns_lookup = g_dns_lookup_function);
std::optional<CService> LookupService(const std::string& name, uint16_t default_port, bool allow_lookup,
                                      const DnsLookupFunction& dns_lookup = g_dns_lookup_function);
// The default, invalid service when the text is no numeric address.
CService LookupNumericService(const std::string& name, uint16_t default_port = 0,
                              const DnsLookupFunction& dns_lookup = g_dns_lookup_function);

// An address alone, with a prefix length, or with a netmask; an invalid subnet for any other text.
CSubNet LookupSubNet(const std::string& text);

// IPv6 and CJDNS addresses of fc00::/8 look the same in a text or a socket address: where CJDNS is reachable,
// it is a CJDNS address.
CService ToCJDNSIfReachable(const CService& service);

// Ports of other protocols, which automatic connections avoid so that nobody can use us to pester their
// servers.
bool IsBadPort(uint16_t port);
