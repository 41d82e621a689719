// What the host knows of its own place in the network.
#pragma once

#include "net/network_address.h"

#include <optional>
#include <vector>

// Where packets go that have no route of their own. Only for IPv4 and IPv6.
std::optional<CNetAddr> QueryDefaultGatewayImpl(Network network);

// The addresses of all interfaces that are up, but for loopback.
std::vector<CNetAddr> GetLocalAddresses();
