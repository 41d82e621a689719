// The words that all peers share: message header, message types, inventory items and service flags.
#pragma once

#include "primitives/transaction_id.h"
#include "serialize/serialize.h"
#include "util/uint256.h"

#include <array>
#include <cstddef>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace NetMsgType {
inline constexpr std::string_view VERSION{"version"};
inline constexpr std::string_view VERACK{"verack"};
inline constexpr std::string_view ADDR{"addr"};
inline constexpr std::string_view ADDRV2{"addrv2"};
inline constexpr std::string_view SENDADDRV2{"sendaddrv2"};
inline constexpr std::string_view INV{"inv"};
inline constexpr std::string_view GETDATA{"getdata"};
inline constexpr std::string_view MERKLEBLOCK{"merkleblock"};
inline constexpr std::string_view GETBLOCKS{"getblocks"};
inline constexpr std::string_view GETHEADERS{"getheaders"};
inline constexpr std::string_view TX{"tx"};
inline constexpr std::string_view HEADERS{"headers"};
inline constexpr std::string_view BLOCK{"block"};
inline constexpr std::string_view GETADDR{"getaddr"};
inline constexpr std::string_view MEMPOOL{"mempool"};
inline constexpr std::string_view PING{"ping"};
inline constexpr std::string_view PONG{"pong"};
inline constexpr std::string_view NOTFOUND{"notfound"};
inline constexpr std::string_view FILTERLOAD{"filterload"};
inline constexpr std::string_view FILTERADD{"filteradd"};
inline constexpr std::string_view FILTERCLEAR{"filterclear"};
inline constexpr std::string_view SENDHEADERS{"sendheaders"};
inline constexpr std::string_view FEEFILTER{"feefilter"};
inline constexpr std::string_view SENDCMPCT{"sendcmpct"};
inline constexpr std::string_view CMPCTBLOCK{"cmpctblock"};
inline constexpr std::string_view GETBLOCKTXN{"getblocktxn"};
inline constexpr std::string_view BLOCKTXN{"blocktxn"};
inline constexpr std::string_view GETCFILTERS{"getcfilters"};
inline constexpr std::string_view CFILTER{"cfilter"};
inline constexpr std::string_view GETCFHEADERS{"getcfheaders"};
inline constexpr std::string_view CFHEADERS{"cfheaders"};
inline constexpr std::string_view GETCFCHECKPT{"getcfcheckpt"};
inline constexpr std::string_view CFCHECKPT{"cfcheckpt"};
inline constexpr std::string_view WTXIDRELAY{"wtxidrelay"};
inline constexpr std::string_view SENDTXRCNCL{"sendtxrcncl"};
} // namespace NetMsgType

// All of the above, in that order.
std::span<const std::string_view> KnownMessageTypes();

// Precedes every message of the first transport version.
class CMessageHeader
{
public:
    static constexpr size_t MESSAGE_START_SIZE = 4;
    static constexpr size_t MESSAGE_TYPE_SIZE = 12;
    static constexpr size_t CHECKSUM_SIZE = 4;
    static constexpr size_t HEADER_SIZE =
        MESSAGE_START_SIZE + MESSAGE_TYPE_SIZE + sizeof(uint32_t) + CHECKSUM_SIZE;

    using MessageStart = std::array<unsigned char, MESSAGE_START_SIZE>;

    CMessageHeader() = default;
    // The checksum stays zero.
    CMessageHeader(const MessageStart& message_start, std::string_view message_type, uint32_t payload_size);

    static void VisitFields(auto& self, auto& fields)
    {
        fields(self.m_message_start, self.m_message_type, self.m_payload_size, self.m_checksum);
    }

    std::string GetMessageType() const;
    // Printable characters, followed by nothing but zero bytes.
    bool IsMessageTypeValid() const;

    MessageStart m_message_start{};
    std::array<char, MESSAGE_TYPE_SIZE> m_message_type{};
    uint32_t m_payload_size{UINT32_MAX};
    std::array<unsigned char, CHECKSUM_SIZE> m_checksum{};
};

enum InventoryType : uint32_t {
    MSG_TX = 1,
    MSG_BLOCK = 2,
    MSG_MERKLEBLOCK = 3, // a block filtered through the peer's bloom filter
    MSG_CMPCTBLOCK = 4,
    MSG_WTX = 5, // a transaction named by its witness id
    MSG_WITNESS_FLAG = 1 << 30,
    MSG_WITNESS_TX = MSG_TX | MSG_WITNESS_FLAG,
    MSG_WITNESS_BLOCK = MSG_BLOCK | MSG_WITNESS_FLAG,
};

// Without the flags of an inventory type.
constexpr uint32_t MSG_TYPE_MASK = 0x3fffffff;

// What a peer announces or asks for: a kind of object and its hash.
class CInv
{
public:
    CInv() = default;
    CInv(uint32_t type, const uint256& hash) : type{type}, hash{hash} {}

    static void VisitFields(auto& self, auto& fields) { fields(self.type, self.hash); }

    // Whether it names a transaction, by either id.
    bool IsGenTxMsg() const { return type == MSG_TX || type == MSG_WTX || type == MSG_WITNESS_TX; }

    // Throws std::out_of_range for a type that has no name.
    std::string GetMessageType() const;
    std::string ToString() const;

    friend bool operator==(const CInv&, const CInv&) = default;
    friend bool operator<(const CInv& a, const CInv& b)
    {
        return a.type != b.type ? a.type < b.type : a.hash < b.hash;
    }

    uint32_t type{0};
    uint256 hash;
};

// Only for an item that names a transaction.
GenTxid ToGenTxid(const CInv& inv);

// What a node offers to its peers.
enum ServiceFlags : uint64_t {
    NODE_NONE = 0,
    NODE_NETWORK = 1 << 0,          // the full block chain
    NODE_BLOOM = 1 << 2,            // bloom filters
    NODE_WITNESS = 1 << 3,          // witness data
    NODE_COMPACT_FILTERS = 1 << 6,  // compact block filters
    NODE_NETWORK_LIMITED = 1 << 10, // recent blocks only
    NODE_P2P_V2 = 1 << 11,          // the encrypted transport
};

constexpr ServiceFlags operator|(ServiceFlags a, ServiceFlags b)
{
    return static_cast<ServiceFlags>(uint64_t{a} | uint64_t{b});
}
constexpr ServiceFlags& operator|=(ServiceFlags& a, ServiceFlags b) { return a = a | b; }

// The names of the bits that are set, the lowest first.
std::vector<std::string> ServiceFlagsToNames(ServiceFlags flags);
