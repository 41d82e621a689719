/*
 * Tests the socket wrapper on a connected pair of Unix stream sockets: what one end sends the
 * other receives, and destroying one end plays the peer that goes away. Neither descriptor blocks,
 * so waiting, timeouts and interrupts are up to the wrapper. Failures of the complete send and
 * receive calls arrive as exceptions, whose texts are compared.
 */
#include "net/socket.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <chrono>
#include <thread>

#include <netinet/in.h>

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

class SocketTest : public testing::Test
{
protected:
    SocketTest()
    {
        int descriptors[2];
        EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK | SOCK_CLOEXEC, 0, descriptors), 0);
        m_ours = std::make_unique<Sock>(descriptors[0]);
        m_theirs = std::make_unique<Sock>(descriptors[1]);
    }

    // The prefix sets a received line apart from an error text, so an unexpected success shows up
    // in the comparison.
    std::string ReceiveError(std::chrono::milliseconds timeout, size_t max_size)
    {
        try {
            return "received " + m_ours->RecvUntilTerminator('\n', timeout, m_interrupt, max_size);
        } catch (const std::runtime_error& error) {
            return error.what();
        }
    }

    std::unique_ptr<Sock> m_ours;
    std::unique_ptr<Sock> m_theirs;
    InterruptFlag m_interrupt;
};

TEST_F(SocketTest, ALineIsTakenAndWhatFollowsStays)
{
    const std::string line(1000, 'x');
    // Sends an empty line, a long one and four bytes without a terminator. Terminators are
    // consumed but not returned, and nothing beyond them may be read, or the last Recv would find
    // less than 4 bytes.
    m_theirs->SendComplete("\n" + line + "\nrest", 1s, m_interrupt);
    EXPECT_EQ(m_ours->RecvUntilTerminator('\n', 1s, m_interrupt, 10), "");
    EXPECT_EQ(m_ours->RecvUntilTerminator('\n', 1s, m_interrupt, 2000), line);
    char rest[10];
    EXPECT_EQ(m_ours->Recv(rest, sizeof(rest), 0), 4);
}

TEST_F(SocketTest, ReceivingALineFailsWithItsReason)
{
    EXPECT_EQ(ReceiveError(1s, 0), "Received too many bytes without a terminator (0)");
    EXPECT_EQ(ReceiveError(0s, 9), "Receive timeout (received 0 bytes without terminator before that)");
    m_theirs->SendComplete("1234567890", 1s, m_interrupt);
    // Nine of the ten bytes are consumed before this fails. The tenth stays in the socket and is
    // the 1 byte that the interrupted call reports next.
    EXPECT_EQ(ReceiveError(1s, 9), "Received too many bytes without a terminator (9)");
    m_interrupt.Trigger();
    EXPECT_EQ(ReceiveError(1min, 9), "Receive interrupted (received 1 bytes without terminator before that)");
    // The interrupt is still set, but the closed connection is noticed first.
    m_theirs.reset();
    EXPECT_EQ(ReceiveError(1s, 9), "Connection unexpectedly closed by peer");
}

TEST_F(SocketTest, SendingGoesOnUntilAllIsSentOrTheTimeIsOver)
{
    // Far more than the sockets buffer, so sending can't finish until the other end reads.
    const std::string large(5'000'000, 'x');
    EXPECT_THROW(m_ours->SendComplete(large, 0s, m_interrupt), std::runtime_error);

    // Without emptying the socket first, leftovers would count as received, and the reader would
    // stop before all of the second send was taken.
    std::string buffer(100'000, '\0');
    while (m_theirs->Recv(buffer.data(), buffer.size(), 0) > 0) continue; // what was sent until then
    size_t received = 0;
    std::thread reader{[&] {
        while (received < large.size()) {
            // The result can be ignored: if nothing came, Recv returns a negative size and the
            // loop tries again.
            m_theirs->Wait(1s, Sock::RECV);
            const ssize_t size = m_theirs->Recv(buffer.data(), buffer.size(), 0);
            if (size > 0) received += size;
        }
    }};
    m_ours->SendComplete(large, 20s, m_interrupt);
    reader.join();

    m_theirs.reset();
    try {
        m_ours->SendComplete("x", 1s, m_interrupt);
        FAIL();
    } catch (const std::runtime_error& error) {
        EXPECT_THAT(error.what(), HasSubstr("send(): Broken pipe (32)"));
    }
}

TEST_F(SocketTest, WaitsTellWhatHappened)
{
    // Starts with a value that Wait has to overwrite. A timeout counts as success too, and only
    // the empty occurred tells that nothing happened.
    Sock::Event occurred = Sock::ERR;
    EXPECT_TRUE(m_ours->Wait(0ms, Sock::RECV, &occurred));
    EXPECT_EQ(occurred, 0);

    const std::shared_ptr<const Sock> ours{std::move(m_ours)};
    const std::shared_ptr<const Sock> theirs{std::move(m_theirs)};
    ASSERT_EQ(theirs->Send("x", 1, 0), 1);
    Sock::EventsPerSock sockets;
    sockets.emplace(ours, Sock::Events{Sock::RECV | Sock::SEND});
    sockets.emplace(theirs, Sock::Events{Sock::RECV});
    // Called on one socket, this waits for all in the map. The byte makes ours readable as well as
    // writable, while theirs asked only for data and has none.
    ASSERT_TRUE(theirs->WaitMany(1s, sockets));
    EXPECT_EQ(sockets.at(ours).occurred, Sock::RECV | Sock::SEND);
    EXPECT_EQ(sockets.at(theirs).occurred, 0);
}

TEST_F(SocketTest, AConnectionIsAliveUntilItsOtherEndCloses)
{
    std::string error;
    EXPECT_TRUE(m_ours->IsConnected(error));
    m_theirs.reset();
    EXPECT_FALSE(m_ours->IsConnected(error));
    EXPECT_EQ(error, "closed");
    // The move takes the descriptor away, so m_ours is left without a socket, which is told apart
    // from a closed connection.
    const Sock moved{std::move(*m_ours)};
    EXPECT_FALSE(m_ours->IsConnected(error));
    EXPECT_EQ(error, "not connected");
}

TEST(CreateSockTest, NothingIsMadeForNetworksWithoutSockets)
{
    EXPECT_EQ(CreateSockOS(AF_UNSPEC, SOCK_STREAM, IPPROTO_TCP), nullptr);
    EXPECT_NE(CreateSockOS(AF_INET, SOCK_DGRAM, IPPROTO_UDP), nullptr);
}

} // namespace
