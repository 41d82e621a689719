// Opens connections to peers, directly or through a SOCKS5 proxy.
#pragma once

#include "net/name_lookup.h"
#include "net/network_address.h"
#include "net/socket.h"
#include "util/interrupts.h"

#include <chrono>
#include <cstdint>
#include <memory>
#include <string>

constexpr std::chrono::milliseconds DEFAULT_CONNECT_TIMEOUT{5000};

// How long a connection may take to open (-timeout). Set before the first one.
extern std::chrono::milliseconds g_connect_timeout;

// Once raised, at shutdown, nobody waits for a connection, a proxy or a name server any more.
extern InterruptFlag g_proxy_interrupt;

// All of these give a connected socket, or none after logging why. A failure of a connection that a person
// asked for (`manual_connection`) is always logged, that of an automatic one only for debugging.

std::unique_ptr<Sock> ConnectDirectly(const CService& destination, bool manual_connection);

// The proxy resolves the destination. `proxy_connection_failed` is set when the proxy itself was not reached,
// and else left alone.
std::unique_ptr<Sock> ConnectThroughProxy(const Proxy& proxy, const std::string& destination, uint16_t port,
                                          bool& proxy_connection_failed);

struct ProxyAuth {
    std::string username;
    std::string password;
};

// The client's side of SOCKS5 on an open connection to the proxy; without credentials when `auth` is null. On
// success the socket carries the stream of the destination, on failure it is of no more use.
bool Socks5(const std::string& destination, uint16_t port, const ProxyAuth* auth, const Sock& sock);
