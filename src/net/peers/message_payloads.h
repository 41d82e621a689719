// What becomes the payload of a message. Received payloads are read with the stream operators.
#pragma once

#include "net/connections/transport.h"
#include "primitives/block.h"
#include "serialize/serialize.h"
#include "serialize/streams.h"

#include <cstddef>
#include <cstdint>
#include <string_view>
#include <vector>

// The one version of compact blocks that is spoken: short ids cover the witnesses.
inline constexpr uint64_t COMPACT_BLOCK_ENCODING = 2;
// Of the offer to announce transactions by set reconciliation.
inline constexpr uint32_t RECONCILIATION_VERSION = 1;
// Of one "inv" or "getdata" message.
inline constexpr size_t MAX_INVENTORY_ITEMS = 50'000;

// A message of the fields in their order: MakeNetMessage(NetMsgType::TX, WithParams(WITH_WITNESS, tx)).
template <typename... Fields>
CSerializedNetMsg MakeNetMessage(std::string_view type, const Fields&... fields)
{
    CSerializedNetMsg message;
    message.m_type = type;
    message.m_payload.reserve((uint64_t{0} + ... + GetSerializedSize(fields)));
    ByteVectorWriter writer{message.m_payload, 0};
    (Serialize(writer, fields), ...);
    return message;
}

struct HeaderListFormatter {
    static void Write(auto& sink, const std::vector<CBlockHeader>& headers)
    {
        WriteCompactSize(sink, headers.size());
        for (const CBlockHeader& header : headers) {
            constexpr uint8_t TRANSACTION_COUNT = 0; // none ever follow
            sink << header << TRANSACTION_COUNT;
        }
    }
};

// Nothing commits to the witness of a parent coinbase: anybody could blow up a genuine block's header with
// it, until it takes gigabytes or is too large to be sent on. Honest peers pass such headers on, so nobody is
// to blame for them. Removes what does not belong there.
void CutProofPadding(CBlockHeader& header);

inline CSerializedNetMsg MakeHeadersMessage(const std::vector<CBlockHeader>& headers)
{
    return MakeNetMessage(NetMsgType::HEADERS, FieldAs<HeaderListFormatter>(headers));
}
