#include "net/message_types.h"

#include "util/checks.h"
#include "util/format.h"

#include <algorithm>
#include <stdexcept>

std::span<const std::string_view> KnownMessageTypes()
{
    using namespace NetMsgType;
    static constexpr std::string_view TYPES[]{
        VERSION,     VERACK,       ADDR,       ADDRV2,       SENDADDRV2,  INV,        GETDATA,
        MERKLEBLOCK, GETBLOCKS,    GETHEADERS, TX,           HEADERS,     BLOCK,      GETADDR,
        MEMPOOL,     PING,         PONG,       NOTFOUND,     FILTERLOAD,  FILTERADD,  FILTERCLEAR,
        SENDHEADERS, FEEFILTER,    SENDCMPCT,  CMPCTBLOCK,   GETBLOCKTXN, BLOCKTXN,   GETCFILTERS,
        CFILTER,     GETCFHEADERS, CFHEADERS,  GETCFCHECKPT, CFCHECKPT,   WTXIDRELAY, SENDTXRCNCL,
    };
    return TYPES;
}

CMessageHeader::CMessageHeader(const MessageStart& message_start, std::string_view message_type,
                               uint32_t payload_size)
    : m_message_start{message_start}, m_payload_size{payload_size}
{
    FATAL_CHECK(message_type.size() <= m_message_type.size());
    std::copy(message_type.begin(), message_type.end(), m_message_type.begin());
}

std::string CMessageHeader::GetMessageType() const
{
    return {m_message_type.begin(), std::find(m_message_type.begin(), m_message_type.end(), '\0')};
}

bool CMessageHeader::IsMessageTypeValid() const
{
    const auto end = std::find(m_message_type.begin(), m_message_type.end(), '\0');
    return std::all_of(m_message_type.begin(), end, [](char c) { return c >= ' ' && c <= '~'; }) &&
           std::all_of(end, m_message_type.end(), [](char c) { return c == '\0'; });
}

std::string CInv::GetMessageType() const
{
    const std::string prefix{type & MSG_WITNESS_FLAG ? "witness-" : ""};
    switch (type & MSG_TYPE_MASK) {
    case MSG_TX: return prefix + "tx";
    case MSG_BLOCK: return prefix + "block";
    case MSG_MERKLEBLOCK: return prefix + "merkleblock";
    case MSG_CMPCTBLOCK: return prefix + "cmpctblock";
    case MSG_WTX: return prefix + "wtx";
    }
    throw std::out_of_range{
        tinyformat::formatString("CInv::GetMessageType(): type=%d unknown type", static_cast<int32_t>(type))};
}

std::string CInv::ToString() const
{
    try {
        return GetMessageType() + ' ' + hash.GetHex();
    } catch (const std::out_of_range&) {
        return tinyformat::formatString("0x%08x %s", type, hash.GetHex());
    }
}

GenTxid ToGenTxid(const CInv& inv)
{
    FATAL_CHECK(inv.IsGenTxMsg());
    return inv.type == MSG_WTX ? GenTxid::Wtxid(inv.hash) : GenTxid::Txid(inv.hash);
}

std::vector<std::string> ServiceFlagsToNames(ServiceFlags flags)
{
    std::vector<std::string> names;
    for (unsigned bit = 0; bit < 64; ++bit) {
        const uint64_t flag = uint64_t{1} << bit;
        if ((flags & flag) == 0) continue;
        switch (flag) {
        case NODE_NETWORK: names.emplace_back("NETWORK"); break;
        case NODE_BLOOM: names.emplace_back("BLOOM"); break;
        case NODE_WITNESS: names.emplace_back("WITNESS"); break;
        case NODE_COMPACT_FILTERS: names.emplace_back("COMPACT_FILTERS"); break;
        case NODE_NETWORK_LIMITED: names.emplace_back("NETWORK_LIMITED"); break;
        case NODE_P2P_V2: names.emplace_back("P2P_V2"); break;
        default: names.push_back(tinyformat::formatString("UNKNOWN[2^%u]", bit));
        }
    }
    return names;
}
