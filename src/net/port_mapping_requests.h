// Asks the gateway to forward a port to this host, by PCP or its forerunner NAT-PMP.
#pragma once

#include "net/network_address.h"
#include "util/interrupts.h"

#include <array>
#include <chrono>
#include <cstdint>
#include <string>
#include <variant>

// Tells a gateway which requests are repetitions of the same wish.
using PcpMappingNonce = std::array<unsigned char, 12>;

struct PortMappingResult {
    uint8_t version; // 0: NAT-PMP, 2: PCP
    CService internal;
    CService external;
    std::chrono::seconds lifetime;

    std::string ToString() const;
};

enum class PortMappingError {
    NETWORK_ERROR,
    PROTOCOL_ERROR,
    UNSUPP_VERSION, // the gateway speaks NAT-PMP only
    NO_RESOURCES,   // most likely the port is forwarded to another host
};

// How often a request is sent, and how long each time an answer is awaited.
struct PortMappingPatience {
    int tries{3};
    std::chrono::milliseconds wait{1000};
    const InterruptFlag* interrupt{nullptr}; // once raised, nothing more is sent
};

// Both forward the TCP port and ask for the same port outside. Every failure is logged.

// For IPv4.
std::variant<PortMappingResult, PortMappingError>
NATPMPRequestPortMap(const CNetAddr& gateway, uint16_t port, std::chrono::seconds lifetime,
                     const PortMappingPatience& patience = {});

// `bind` is 0.0.0.0, or the IPv6 address of this host that is to be reachable.
std::variant<PortMappingResult, PortMappingError>
PCPRequestPortMap(const PcpMappingNonce& nonce, const CNetAddr& gateway, const CNetAddr& bind, uint16_t port,
                  std::chrono::seconds lifetime, const PortMappingPatience& patience = {});
