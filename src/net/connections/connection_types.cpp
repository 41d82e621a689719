/*
 * Gives connection and transport types their names for logs and sorts connection types into
 * overlapping groups, all from the argument alone, without state or locks.
 */
#include "net/connections/connection_types.h"

#include "util/checks.h"

std::string ConnectionTypeName(ConnectionType type)
{
    switch (type) {
    case ConnectionType::INBOUND: return "inbound";
    case ConnectionType::OUTBOUND_FULL_RELAY: return "outbound-full-relay";
    case ConnectionType::MANUAL: return "manual";
    case ConnectionType::FEELER: return "feeler";
    case ConnectionType::BLOCK_RELAY_ONLY: return "block-relay-only";
    case ConnectionType::ADDR_FETCH: return "addr-fetch";
    }
    // Reached only with a value outside the enumeration, since each enumerator returns above. A
    // new one needs its own case.
    FATAL_CHECK(false);
    return {};
}

std::string TransportTypeName(TransportProtocolType type)
{
    switch (type) {
    case TransportProtocolType::DETECTING: return "detecting";
    case TransportProtocolType::V1: return "v1";
    case TransportProtocolType::V2: return "v2";
    }
    FATAL_CHECK(false);
    return {};
}

bool IsOutboundOrBlockRelay(ConnectionType type)
{
    return type == ConnectionType::OUTBOUND_FULL_RELAY || type == ConnectionType::BLOCK_RELAY_ONLY;
}

bool IsManualOrFullOutbound(ConnectionType type)
{
    return type == ConnectionType::OUTBOUND_FULL_RELAY || type == ConnectionType::MANUAL;
}

bool ExpectsServices(ConnectionType type)
{
    // Full relay, block relay and address fetch pass; inbound, manual and feeler do not.
    return IsOutboundOrBlockRelay(type) || type == ConnectionType::ADDR_FETCH;
}
