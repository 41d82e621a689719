/*
 * Checks the V1 wire format: the exact header of a sent message, messages put together from pieces
 * of several sizes, and input that is refused. A bad network prefix or an excessive size breaks
 * the connection, while a wrong checksum or type costs only the one message, and the next is read
 * as usual.
 */
#include "net/connections/transport.h"

#include "kernel/chain_selection.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/connections/joined_transports.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

namespace {

using testing::HasSubstr;

class V1TransportTest : public testing::Test
{
protected:
    // Members are initialized in the order of their declaration, so the comma expression selects
    // the network before the transports are constructed.
    const bool m_network_selected{(SelectChainParams(ChainType::REGTEST), true)};
    V1Transport m_sender{1};
    // The number is the peer's id, which the expected log lines repeat as peer=2.
    V1Transport m_receiver{2};
    Received m_received;
};

TEST_F(V1TransportTest, AMessageIsAHeaderAndItsPayload)
{
    CSerializedNetMsg verack{{}, "verack"};
    ASSERT_TRUE(m_sender.SetMessageToSend(verack));
    const Transport::Outgoing outgoing{m_sender.PeekBytesToSend(false)};
    // The header has 24 bytes: four for the network, twelve for the type filled up with zeros,
    // four for the length and four for the checksum.
    EXPECT_EQ(BytesToHex(outgoing.bytes), "fbbbb6db76657261636b000000000000000000005df6e0e2");
    EXPECT_FALSE(outgoing.more);
    EXPECT_EQ(outgoing.message_type, "verack");
}

TEST_F(V1TransportTest, MessagesArriveHoweverTheBytesAreCut)
{
    // Steps of one byte cut at every place, and steps of 23 stop one byte short of the header's
    // end.
    for (const size_t step : {1, 23, 65'536}) {
        m_received = {};
        for (const size_t size : {0, 1, 300'000}) {
            CSerializedNetMsg message{Message("block", size)};
            ASSERT_TRUE(m_sender.SetMessageToSend(message));
            CSerializedNetMsg next{Message("tx", 1)};
            // The transport holds one message at a time and refuses another until the first has
            // gone out.
            ASSERT_FALSE(m_sender.SetMessageToSend(next));
            // The header is offered by itself, so more follows unless the payload is empty.
            EXPECT_EQ(m_sender.PeekBytesToSend(false).more, size > 0);
            EXPECT_EQ(Flow(m_sender, m_receiver, m_received, step), size + 24);
            // Once sent, even the payload of 300,000 bytes must no longer be held.
            EXPECT_LT(m_sender.SendMemoryUsage(), 1'000u);

            ASSERT_FALSE(m_received.messages.empty());
            const CNetMessage& received = m_received.messages.back();
            EXPECT_EQ(received.m_type, "block");
            EXPECT_EQ(received.m_payload_size, size);
            EXPECT_EQ(received.m_wire_size, size + 24);
            ASSERT_EQ(received.m_payload.size(), size);
            EXPECT_EQ(std::ranges::count(received.m_payload, 0x5a), static_cast<ptrdiff_t>(size));
        }
    }
}

TEST_F(V1TransportTest, ABrokenHeaderEndsTheConnection)
{
    // Lengths are little-endian: 015a6202 is 0x02625a01, or 40,000,001, one too many. The last
    // header says 40,000,000 and is accepted, although its payload has not come.
    const struct {
        std::string header, reason;
    } cases[]{
        {"fbbbb6da76657261636b000000000000000000005df6e0e2", "Wrong MessageStart fbbbb6da received, peer=2"},
        {"fbbbb6db747800000000000000000000015a620200000000", "Size too large (tx, 40000001 bytes), peer=2"},
        {"fbbbb6db747800000000000000000000005a620200000000", ""}, // the largest size
    };
    for (const auto& test : cases) {
        const CapturedLog log;
        m_received = {};
        // The same receiver gets all of the headers, so it must start afresh after it has refused
        // one.
        Receive(m_receiver, ParseHexBytes(test.header), m_received);
        EXPECT_EQ(m_received.is_broken, !test.reason.empty());
        // An empty reason is found in any text, so for the accepted header only the flag above
        // counts.
        EXPECT_THAT(log.Text(), HasSubstr(test.reason));
    }
}

TEST_F(V1TransportTest, ABrokenMessageIsDroppedAlone)
{
    const CapturedLog log;
    Receive(m_receiver, ParseHexBytes("fbbbb6db76657261636b000000000000000000005df6e0e3"), m_received);
    EXPECT_THAT(log.Text(),
                HasSubstr("Wrong checksum (verack, 0 bytes), expected 5df6e0e2 was 5df6e0e3, peer=2"));
    // Here the checksum is right, but letters follow a zero byte within the type, where only zeros
    // may follow.
    Receive(m_receiver, ParseHexBytes("fbbbb6db76650061636b000000000000000000005df6e0e2"), m_received);
    EXPECT_THAT(log.Text(), HasSubstr("Invalid message type (ve, 0 bytes), peer=2"));
    EXPECT_EQ(m_received.rejected, 2u);
    Receive(m_receiver, ParseHexBytes("fbbbb6db76657261636b000000000000000000005df6e0e2"), m_received);
    EXPECT_EQ(m_received.messages.size(), 1u);
}

} // namespace
