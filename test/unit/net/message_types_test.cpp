/*
 * Checks the message header's bytes, the rules for message types, and the names given to inventory
 * items and service flags. The cases work on plain values and share no state, so they can run in
 * any order.
 */
#include "net/message_types.h"

#include "serialize/streams.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <stdexcept>

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

TEST(MessageHeaderTest, ItHas24BytesOnTheWire)
{
    const CMessageHeader header{{0xFB, 0xBB, 0xB6, 0xDB}, NetMsgType::PING, 8};
    DataStream stream;
    stream << header;
    // 4 bytes of network magic, 12 of type, 4 of size and 4 of checksum make 24. The size 8 has
    // its lowest byte first, and the checksum is zero as none was set.
    EXPECT_EQ(BytesToHex({stream.data(), stream.size()}), "fbbbb6db"
                                                          "70696e670000000000000000"
                                                          "08000000"
                                                          "00000000");
    CMessageHeader read;
    stream >> read;
    EXPECT_EQ(read.GetMessageType(), "ping");
    EXPECT_EQ(read.m_payload_size, 8U);
}

TEST(MessageHeaderTest, TypesArePrintableAndPaddedWithZeros)
{
    struct Case {
        std::string field;
        bool is_valid;
    };
    // "getcfcheckpt" fills all 12 bytes, with no zero after it. 0x7F and 0xC3 are not printable
    // ASCII, and in the last case letters follow a zero.
    for (auto [field, is_valid] :
         {Case{"", true}, Case{"getcfcheckpt", true}, Case{"verack", true}, Case{"verack\x7F", false},
          Case{"verack\xC3", false}, Case{std::string{"abc\0def", 7}, false}}) {
        CMessageHeader header;
        std::copy(field.begin(), field.end(), header.m_message_type.begin());
        EXPECT_EQ(header.IsMessageTypeValid(), is_valid) << field;
        // c_str() ends the expected text at the first zero, so the last case must give "abc".
        EXPECT_EQ(header.GetMessageType(), field.c_str());
    }
    EXPECT_EQ(KnownMessageTypes().size(), 35U);
    // The order matters as well as the number: a type put in ahead of this one would shift it.
    EXPECT_EQ(KnownMessageTypes()[24], "cmpctblock");
}

TEST(InventoryTest, ItemsTellWhatTheyName)
{
    const uint256 hash{"00000000000000000000000000000000000000000000000000000000000000ff"};
    struct Case {
        uint32_t type;
        std::string name;
    };
    // 0x40000002 is type 2 with the witness flag, bit 30, while bit 31 of 0x80000001 is ignored.
    // Types without a name are shown as eight hex digits, flag included.
    for (const auto& [type, name] : {Case{1, "tx"}, Case{0x40000002, "witness-block"}, Case{0x80000001, "tx"},
                                     Case{5, "wtx"}, Case{7, "0x00000007"}, Case{0x40000006, "0x40000006"}}) {
        EXPECT_EQ((CInv{type, hash}.ToString()), name + ' ' + hash.GetHex());
    }
    EXPECT_THROW((CInv{7, hash}.GetMessageType()), std::out_of_range);
    // The witness flag asks for another form of the transaction but still names it by txid;
    // MSG_WTX names it by wtxid.
    EXPECT_EQ(ToGenTxid({MSG_WITNESS_TX, hash}), GenTxid::Txid(hash));
    EXPECT_EQ(ToGenTxid({MSG_WTX, hash}), GenTxid::Wtxid(hash));
}

TEST(ServiceFlagsTest, NamesComeFromTheLowestBitOn)
{
    const auto names = [](uint64_t flags) { return ServiceFlagsToNames(static_cast<ServiceFlags>(flags)); };
    // 0x409 has bits 0, 3 and 10 on.
    EXPECT_THAT(names(0x409), ElementsAre("NETWORK", "WITNESS", "NETWORK_LIMITED"));
    EXPECT_THAT(names(uint64_t{1} << 63 | 2), ElementsAre("UNKNOWN[2^1]", "UNKNOWN[2^63]"));
    EXPECT_THAT(names(0), IsEmpty());
}

} // namespace
