// The versions of the peer protocol: our own, and those from which on a peer knows something.
#pragma once

#include <cstdint>

inline constexpr int32_t PROTOCOL_VERSION = 70017;

// Older peers are left.
inline constexpr int32_t MIN_PEER_VERSION = 31800;
// "ping" carries a nonce and is answered.
inline constexpr int32_t PING_NONCE_VERSION = 60001;
// Blocks may be announced by their headers.
inline constexpr int32_t SENDHEADERS_VERSION = 70012;
// "feefilter" is known, and alerts are not heard any more.
inline constexpr int32_t FEEFILTER_VERSION = 70013;
inline constexpr int32_t COMPACT_BLOCKS_VERSION = 70014;
// Compact blocks may come before they are validated: a peer that sent an invalid one is not punished.
inline constexpr int32_t UNVALIDATED_COMPACT_BLOCKS_VERSION = 70015;
// Witness ids for transactions, long network addresses, reconciliation.
inline constexpr int32_t WTXID_RELAY_VERSION = 70016;
// "headers" messages are limited in bytes as well.
inline constexpr int32_t HEADERS_BYTE_LIMIT_VERSION = 70017;
