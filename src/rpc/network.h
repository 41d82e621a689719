#pragma once

#include "net/message_types.h"
#include "json/univalue.h"

#include <array>
#include <string_view>

class RPCCommandTable;

// All methods around peers.
void RegisterNetRPCs(RPCCommandTable& table);

UniValue GetServicesNames(ServiceFlags services);

// Lines of help.
inline constexpr std::array<std::string_view, 6> CONNECTION_TYPE_DOC{
    "outbound-full-relay (default automatic connections)",
    "block-relay-only (does not relay transactions or addresses)",
    "inbound (initiated by the peer)",
    "manual (added via addnode RPC or -addnode/-connect configuration options)",
    "addr-fetch (short-lived automatic connection for soliciting addresses)",
    "feeler (short-lived automatic connection for testing addresses)",
};
inline constexpr std::array<std::string_view, 3> TRANSPORT_TYPE_DOC{
    "detecting (peer could be v1 or v2)",
    "v1 (plaintext transport protocol)",
    "v2 (BIP324 encrypted transport protocol)",
};
