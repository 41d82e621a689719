/*
 * Drives the encrypted transport without sockets: Flow and Receive hand bytes straight to a
 * transport, and a Received record gathers the messages, the rejections and whether the connection
 * broke. The base fixture joins two real transports and passes bytes until both are silent.
 * PacketsTest plays the peer with a bare cipher and so can make packets that a real transport
 * would not send. LargeMessagesTest starts with the handshake done and sends messages around and
 * above the size of one packet.
 */
#include "net/connections/encrypted_transport.h"

#include "kernel/chain_selection.h"
#include "test/unit/net/captured_log.h"
#include "test/unit/net/connections/joined_transports.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <functional>

namespace {

using Bytes = std::vector<unsigned char>;
using testing::HasSubstr;
using testing::Not;

class V2TransportTest : public testing::Test
{
protected:
    V2TransportTest() { SelectChainParams(ChainType::REGTEST); }

    // Repeats until a round moves no byte in either direction. Adding the two results makes both
    // directions run in every round, which a short-circuiting "or" would not. A step of 1 hands
    // over single bytes and so tries every split.
    static void Exchange(Transport& a, Transport& b, Received& at_a, Received& at_b, size_t step = 65'536)
    {
        while (Flow(a, b, at_b, step) + Flow(b, a, at_a, step) > 0) continue;
    }

    // Belongs to the base class, so it exists before the derived fixtures make their keys.
    const SigningContext m_signing;
    Received m_at_initiator;
    Received m_at_responder;
};

TEST_F(V2TransportTest, BothSidesFindOneSessionAndReadEachOther)
{
    for (const size_t step : {1, 65'536}) {
        V2Transport initiator{1, true};
        V2Transport responder{2, false};
        CSerializedNetMsg early{Message("ping", 8)};
        // Before the keys are agreed no message is taken, and the caller has to offer it again.
        EXPECT_FALSE(initiator.SetMessageToSend(early));
        EXPECT_EQ(initiator.GetTransportInfo().m_type, TransportProtocolType::DETECTING);

        Exchange(initiator, responder, m_at_initiator, m_at_responder, step);
        EXPECT_EQ(initiator.GetTransportInfo().m_type, TransportProtocolType::V2);
        ASSERT_TRUE(initiator.GetTransportInfo().m_session_id);
        EXPECT_EQ(initiator.GetTransportInfo().m_session_id, responder.GetTransportInfo().m_session_id);

        // A type with a short id, one without, and so many that the keys change.
        for (int round = 0; round < 300; ++round) {
            // 300 rounds make 600 packets, which passes the BIP324 key change after each 224
            // packets twice.
            m_at_responder = {};
            for (const auto& [type, wire_size] :
                 {std::pair{"inv", 1 + 100 + 20}, {"version", 13 + 100 + 20}}) {
                CSerializedNetMsg message{Message(type, 100)};
                ASSERT_TRUE(initiator.SetMessageToSend(message));
                // A type with a short id takes 1 byte, any other 13, and each packet adds 20. With
                // 100 bytes of payload that makes 121 and 133.
                EXPECT_EQ(Flow(initiator, responder, m_at_responder, step), static_cast<size_t>(wire_size));
                ASSERT_FALSE(m_at_responder.messages.empty());
                const CNetMessage& received = m_at_responder.messages.back();
                EXPECT_EQ(received.m_type, type);
                EXPECT_EQ(received.m_wire_size, static_cast<uint32_t>(wire_size));
                EXPECT_EQ(Bytes(received.m_payload.begin(), received.m_payload.end()), Bytes(100, 0x5a));
            }
        }
    }
}

TEST_F(V2TransportTest, PlainPeersAreUnderstoodFromTheirFirstMessage)
{
    V1Transport initiator{1};
    V2Transport responder{2, false};
    CSerializedNetMsg version{Message("version", 100)};
    ASSERT_TRUE(initiator.SetMessageToSend(version));
    // Given single bytes, the responder has to hold them back until it can tell plain from
    // encrypted, and then lose none of them.
    Flow(initiator, responder, m_at_responder, 1);
    ASSERT_EQ(m_at_responder.messages.size(), 1u);
    EXPECT_EQ(responder.GetTransportInfo().m_type, TransportProtocolType::V1);

    CSerializedNetMsg answer{Message("verack", 0)};
    // Having recognised a plain peer, the responder also has to send in plain, or the V1Transport
    // could not read the answer.
    ASSERT_TRUE(responder.SetMessageToSend(answer));
    Flow(responder, initiator, m_at_initiator);
    ASSERT_EQ(m_at_initiator.messages.size(), 1u);
    EXPECT_EQ(m_at_initiator.messages[0].m_type, "verack");
}

TEST_F(V2TransportTest, APlainPeerOfAnotherNetworkIsLeft)
{
    const CapturedLog log;
    V2Transport responder{2, false};
    Bytes start{ParseHexBytes("d3adc0de76657273696f6e0000000000")};
    // The foreign network bytes and the padded name "version" make 16 bytes; zeros fill up the
    // rest.
    start.resize(30);
    Receive(responder, start, m_at_responder);
    EXPECT_TRUE(m_at_responder.is_broken);
    EXPECT_THAT(log.Text(), HasSubstr("V1 peer with wrong MessageStart d3adc0de"));
}

TEST_F(V2TransportTest, OnlyASilentPeerIsTriedAgainWithoutEncryption)
{
    V2Transport initiator{1, true};
    EXPECT_FALSE(initiator.WantsV1Reconnect());
    // A plain header has 24 bytes. After 23 the peer may still be waiting for the rest, so its
    // silence means nothing yet; one more byte completes the header.
    initiator.MarkBytesSent(23);
    EXPECT_FALSE(initiator.WantsV1Reconnect());
    initiator.MarkBytesSent(1);
    EXPECT_TRUE(initiator.WantsV1Reconnect());
    // A single byte from the peer is an answer, so a later hang-up no longer calls for a plain
    // retry.
    Receive(initiator, Bytes{1}, m_at_initiator);
    EXPECT_FALSE(initiator.WantsV1Reconnect());
}

TEST_F(V2TransportTest, GarbageMustEndInTime)
{
    const CKey key{CKey::GenerateRandom()};
    const Bytes entropy(32, 1);
    // Garbage of exactly the greatest length is still allowed, so this handshake must succeed.
    V2Transport initiator{1, true, key, entropy, Bytes(V2Transport::MAX_GARBAGE_LEN, 7)};
    V2Transport responder{2, false};
    Exchange(initiator, responder, m_at_initiator, m_at_responder);
    EXPECT_EQ(responder.GetTransportInfo().m_type, TransportProtocolType::V2);

    const CapturedLog log;
    V2Transport other{3, false};
    const EllSwiftKey public_key{key.MakeEllSwiftKey(entropy)};
    Receive(other, Bytes{public_key.begin(), public_key.end()}, m_at_responder);
    // The terminator has 16 bytes and may follow garbage of the full length. After 15 bytes beyond
    // that length it could still be completed, but the sixteenth settles that it is missing.
    Receive(other, Bytes(V2Transport::MAX_GARBAGE_LEN + 15, 7), m_at_responder);
    EXPECT_FALSE(m_at_responder.is_broken);
    Receive(other, Bytes{7}, m_at_responder);
    EXPECT_TRUE(m_at_responder.is_broken);
    EXPECT_THAT(log.Text(), HasSubstr("missing garbage terminator, peer=3"));
}

// A peer whose packets the test makes itself.
class PacketsTest : public V2TransportTest
{
protected:
    PacketsTest()
    {
        // The order is forced: the transport sends its own key only after ours, the cipher needs
        // that key for the session, and only then are there a terminator and packets to send. The
        // test is the initiator, hence the true below.
        const std::span<const unsigned char> our_key{m_cipher.GetOurPublicKey()};
        Receive(m_transport, our_key, m_received);
        const auto handshake = m_transport.PeekBytesToSend(false).bytes;
        // Only the first 64 bytes are the key, as garbage may follow them.
        m_cipher.InitializeSession(EllSwiftKey{handshake.first(EllSwiftKey::SIZE)}, true);
        // No garbage is sent, so the terminator comes right after the key.
        Receive(m_transport, m_cipher.GetSendGarbageTerminator(), m_received);
        SendPacket({}); // its contents mean nothing yet
    }

    void SendPacket(const Bytes& contents, bool ignore = false)
    {
        Bytes packet(contents.size() + BIP324Cipher::EXPANSION);
        // The cipher moves on with each packet, so whatever is encrypted must also be delivered,
        // once and in order, or the packets after it cannot be read.
        m_cipher.EncryptPacket({}, contents, {}, ignore, packet);
        Receive(m_transport, packet, m_received);
    }

    // A whole message of one byte, split as the header says.
    static Bytes FragmentContents(const std::function<void(FragmentHeader&)>& change = {})
    {
        // Starts from a correct header, so a test spoils only what its change touches.
        FragmentHeader fragment{SplitIntoFragments("tx", 1, 1).front()};
        if (change) change(fragment);
        const auto type = EncodeLongContents(FRAGMENT_MESSAGE_TYPE);
        Bytes contents{type.begin(), type.end()};
        // The header is appended behind the type, and the single payload byte comes last.
        ByteVectorWriter{contents, contents.size()} << fragment;
        contents.push_back(0x77);
        return contents;
    }

    BIP324Cipher m_cipher{CKey::GenerateRandom(), Bytes(32, 1)};
    V2Transport m_transport{5, false};
    Received m_received;
};

TEST_F(PacketsTest, MessageTypesAreDecodedOrTheirMessageDropped)
{
    // Builds the 13 byte form: a zero byte, then the name filled up with zeros to 12.
    const auto long_type = [](std::string type) {
        type.resize(12);
        type.insert(type.begin(), '\0');
        return Bytes(type.begin(), type.end());
    };
    const struct {
        Bytes contents;
        std::optional<std::string> type;
    } cases[]{
        {{1}, "addr"},
        {{28, 9}, "addrv2"},
        {{29}, ""},
        {{33}, std::nullopt},
        {{}, std::nullopt},
        {long_type("sendaddrv2"), "sendaddrv2"},
        {Bytes(12), std::nullopt},                         // cut short
        {long_type(std::string{"a\0b", 3}), std::nullopt}, // goes on behind its end
        {long_type("a\x1f"), std::nullopt},                // not printable
    };
    for (const auto& test : cases) {
        m_received = {};
        // A packet marked to be ignored goes first with the same contents. It must count neither
        // as a message nor as a rejection, so the totals below stay at one.
        SendPacket(test.contents, /*ignore=*/true);
        SendPacket(test.contents);
        // A type that cannot be read costs the message, not the connection.
        EXPECT_FALSE(m_received.is_broken);
        ASSERT_EQ(m_received.messages.size(), test.type ? 1u : 0u);
        ASSERT_EQ(m_received.rejected, test.type ? 0u : 1u);
        if (!test.type) continue;
        EXPECT_EQ(m_received.messages[0].m_type, *test.type);
    }
}

TEST_F(PacketsTest, AForgedPacketEndsTheConnection)
{
    const CapturedLog log;
    Bytes packet(10 + BIP324Cipher::EXPANSION);
    m_cipher.EncryptPacket({}, Bytes(10), {}, false, packet);
    // The last byte belongs to the authentication tag. The length is still read correctly, which
    // is why the log can name 10 bytes.
    packet.back() ^= 1;
    Receive(m_transport, packet, m_received);
    EXPECT_TRUE(m_received.is_broken);
    EXPECT_THAT(log.Text(), HasSubstr("packet decryption failure (10 bytes), peer=5"));
}

TEST_F(PacketsTest, ASingleFragmentIsAWholeMessageAndFillsNoLog)
{
    const CapturedLog log;
    // CapturedLog has switched on every category, so this one has to be taken out afterwards.
    GlobalLog().DeactivateCategory(LogCategory::NET);
    SendPacket(FragmentContents());
    EXPECT_THAT(log.Text(), Not(HasSubstr("FRAGMENT")));
    ASSERT_EQ(m_received.messages.size(), 1u);
    EXPECT_EQ(m_received.messages[0].m_type, "tx");
    // Type, payload and packet are counted, but not the fragment header.
    EXPECT_EQ(m_received.messages[0].m_wire_size, 13u + 1 + 20);
    ASSERT_EQ(m_received.messages[0].m_payload.size(), 1u);
    EXPECT_EQ(m_received.messages[0].m_payload[0], 0x77);
}

TEST_F(PacketsTest, AMessageMayComeBetweenFragments)
{
    const auto type = EncodeLongContents(FRAGMENT_MESSAGE_TYPE);
    // One byte more than a chunk gives two fragments, the second with a single byte.
    for (const FragmentHeader& fragment : SplitIntoFragments("big", FRAGMENT_CHUNK_SIZE + 1, 1)) {
        Bytes contents{type.begin(), type.end()};
        ByteVectorWriter{contents, contents.size()} << fragment;
        contents.resize(contents.size() + fragment.m_chunk_size, 0x77);
        SendPacket(contents);
        // Sent after the first fragment, it must come out before "big", which is complete only
        // with the second.
        if (fragment.m_index == 0) SendPacket({28, 9});
    }
    ASSERT_EQ(m_received.messages.size(), 2u);
    EXPECT_EQ(m_received.messages[0].m_type, "addrv2");
    EXPECT_EQ(m_received.messages[0].m_payload.size(), 1u);
    EXPECT_TRUE(std::ranges::equal(m_received.messages[1].m_payload, Bytes(FRAGMENT_CHUNK_SIZE + 1, 0x77)));
}

TEST_F(PacketsTest, FragmentsThatDoNotFitEndTheConnection)
{
    // The unchanged header describes one fragment of one byte: total 1, count 1, index 0, offset
    // 0. The greatest count of 5 is 40'000'000 divided by the chunk size of 8'000'000.
    const struct {
        std::function<void(FragmentHeader&)> change;
        std::string reason;
    } cases[]{
        {[](FragmentHeader& f) { f.m_chunk_size = 2; }, "malformed fragment peer=5"},
        {[](FragmentHeader& f) { f.m_message_type = {}; }, "invalid original type type= peer=5"},
        {[](FragmentHeader& f) { f.m_total_size = 0; }, "bad total_size=0 max=40000000"},
        {[](FragmentHeader& f) { f.m_total_size = 40'000'001; }, "bad total_size=40000001"},
        {[](FragmentHeader& f) { f.m_count = 0; }, "bad fragment_count=0 max=5"},
        {[](FragmentHeader& f) { f.m_count = 6; }, "bad fragment_count=6 max=5"},
        {[](FragmentHeader& f) { f.m_index = 1; }, "index out of range index=1 count=1"},
        {[](FragmentHeader& f) { f.m_offset = 1; }, "bad offset got=1 expected=0 index=0"},
        {[](FragmentHeader& f) {
             // The offset is right for index 1, so only the end is wrong: 8'000'000 + 1 is far
             // beyond the total of 2.
             f.m_count = f.m_total_size = 2;
             f.m_index = 1;
             f.m_offset = 8'000'000;
         },
         "fragment exceeds total offset=8000000 size=1 total=2"},
        {[](FragmentHeader& f) { f.m_count = 2; },
         "non-last fragment wrong size index=0 size=1 expected=8000000"},
        {[](FragmentHeader& f) {
             // These numbers agree with each other, 8'000'000 + 1 = 8'000'001; the only error is
             // that fragment 0 has not come.
             f.m_count = 2;
             f.m_total_size = 8'000'001;
             f.m_index = 1;
             f.m_offset = 8'000'000;
         },
         "first fragment not index zero index=1 offset=8000000"},
    };
    const CapturedLog log;
    for (const auto& test : cases) {
        // A new reassembly for each case, so no state is carried over from the one before.
        FragmentReassembly reassembly{5};
        const Bytes contents{FragmentContents(test.change)};
        EXPECT_EQ(reassembly.AddFragment(std::span{contents}.subspan(LONG_TYPE_SIZE)),
                  FragmentReassembly::Outcome::BROKEN);
        EXPECT_THAT(log.Text(), HasSubstr("QUORVANE_V2_FRAGMENT_ERROR: " + test.reason));
    }
    // Complete by its size, but not by its count of fragments, and so for the transport as well.
    SendPacket(FragmentContents([](FragmentHeader& f) { f.m_count = 9; }));
    EXPECT_TRUE(m_received.is_broken);
}

class LargeMessagesTest : public V2TransportTest
{
protected:
    LargeMessagesTest() { Exchange(m_initiator, m_responder, m_at_initiator, m_at_responder); }

    V2Transport m_initiator{1, true};
    V2Transport m_responder{2, false};
};

TEST_F(LargeMessagesTest, WhatExceedsAPacketTravelsInFragments)
{
    // The length of a packet's contents has 3 bytes, so at most 16'777'215 fit. With 13 for the
    // type, a payload of 16'777'202 just fits and one more byte needs fragments. Each fragment
    // adds 69 bytes on the wire: 3 of them add 207, 5 add 345. The receiver counts the whole
    // message as one packet, payload + 33.
    const struct {
        size_t payload_size, sent, received;
        std::string log_line;
    } cases[]{
        {16'777'202, 16'777'235, 16'777'235, ""},
        {16'777'203, 16'777'410, 16'777'236,
         "QUORVANE_V2_FRAGMENT: sending fragmented message type=big payload=16777203 fragments=3 "
         "chunk=8000000 "
         "peer=1"},
        {40'000'000, 40'000'345, 40'000'033,
         "reassembled message type=big total=40000000 fragments=5 peer=2"},
    };
    for (const auto& test : cases) {
        const CapturedLog log;
        m_at_responder = {};
        CSerializedNetMsg message{Message("big", test.payload_size)};
        // The ends differ from the filling, so a payload put together with its ends out of place
        // would not compare equal.
        message.m_payload.front() = 1;
        message.m_payload.back() = 2;
        // Copied beforehand, because an accepted message is taken over by the transport.
        const Bytes payload{message.m_payload};
        ASSERT_TRUE(m_initiator.SetMessageToSend(message));
        EXPECT_EQ(Flow(m_initiator, m_responder, m_at_responder), test.sent);
        // Once everything has been sent, the large buffers must be released.
        EXPECT_LT(m_initiator.SendMemoryUsage(), 1'000u);
        ASSERT_EQ(m_at_responder.messages.size(), 1u);
        const CNetMessage& received = m_at_responder.messages[0];
        EXPECT_EQ(received.m_type, "big");
        EXPECT_EQ(received.m_wire_size, test.received);
        EXPECT_TRUE(std::ranges::equal(received.m_payload, payload));
        if (test.log_line.empty()) {
            EXPECT_THAT(log.Text(), Not(HasSubstr("FRAGMENT")));
        } else {
            EXPECT_THAT(log.Text(), HasSubstr(test.log_line));
        }
    }
}

TEST_F(LargeMessagesTest, AMessageBeyondTheLimitStaysWithTheCaller)
{
    const CapturedLog log;
    CSerializedNetMsg message{Message("big", 40'000'001)};
    EXPECT_FALSE(m_initiator.SetMessageToSend(message));
    // The payload must still be whole, since a refused message remains the caller's.
    EXPECT_EQ(message.m_payload.size(), 40'000'001u);
    EXPECT_THAT(log.Text(),
                HasSubstr("refusing oversized message type=big payload=40000001 max=40000000 peer=1"));
}

} // namespace
