/*
 * Tests outgoing connections, both straight to a host and through a SOCKS5 proxy. For the protocol
 * itself, TalkToProxy plays the proxy over a socket pair with answers prepared in advance, and the
 * tests compare the client's bytes, its result and its log messages. The later tests use a real
 * socket on the loopback interface, and then a fake one that never connects, to see how failures
 * are told apart and how waiting is cut into slices. That last test replaces process-wide
 * settings, which it has to put back.
 */
#include "net/outbound_connect.h"

#include "test/unit/net/captured_log.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <cerrno>
#include <chrono>
#include <memory>
#include <string>
#include <vector>

#include <sys/socket.h>

namespace {

using testing::ElementsAre;
using testing::HasSubstr;

struct ProxyExchange {
    bool is_connected;
    std::string sent;
};

// Lets the client talk to a proxy that has already sent all its answers, and gives what the client sent.
ProxyExchange TalkToProxy(const std::string& answers, const std::string& destination,
                          const ProxyAuth* auth = nullptr)
{
    int descriptors[2];
    // Neither end may block: when the client sends nothing, the proxy's Recv returns -1 at once,
    // which is turned into an empty string below.
    EXPECT_EQ(socketpair(AF_UNIX, SOCK_STREAM | SOCK_NONBLOCK, 0, descriptors), 0);
    const Sock client{descriptors[0]};
    const Sock proxy{descriptors[1]};
    const std::vector<unsigned char> bytes{ParseHexBytes(answers)};
    // The answers fit into the socket's buffer before the client starts, so no second thread is
    // needed to play the proxy.
    EXPECT_EQ(proxy.Send(bytes.data(), bytes.size(), 0), std::ssize(bytes));
    // Closing the sending side lets the client see the end of the stream when the answers run out,
    // instead of waiting for its timeout.
    shutdown(descriptors[1], SHUT_WR);

    ProxyExchange exchange{Socks5(destination, 7777, auth, client), {}};
    std::vector<unsigned char> sent(1000);
    const ssize_t size = proxy.Recv(sent.data(), sent.size(), 0);
    exchange.sent = BytesToHex(std::span{sent}.first(std::max<ssize_t>(size, 0)));
    return exchange;
}

const std::string CONNECT_REQUEST{"0501000307"
                                  "312e322e332e34"
                                  "1e61"};

TEST(Socks5Test, TheProxyIsAskedForTheDestinationByName)
{
    // The proxy's reply ends with an address of variable length and a port. The client has to read
    // past an IPv4 address, an IPv6 address and a name with a length byte, even a length of zero.
    for (const std::string bound_address : {"01"
                                            "7f000001",
                                            "04"
                                            "00000000000000000000000000000001",
                                            "03"
                                            "00",
                                            "03"
                                            "02"
                                            "6161"}) {
        const ProxyExchange exchange{TalkToProxy("0500"
                                                 "050000" +
                                                     bound_address + "1234",
                                                 "1.2.3.4")};
        EXPECT_TRUE(exchange.is_connected) << bound_address;
        EXPECT_EQ(exchange.sent, "050100" + CONNECT_REQUEST);
    }
}

TEST(Socks5Test, CredentialsAreSentWhenTheProxyWantsThem)
{
    // With credentials the client offers two methods, 00 for none and 02 for name and password.
    // The name "0" is sent as 0130, its length and its ASCII code, and so is the password. If the
    // proxy picks 00, as in the second exchange, neither is sent.
    const ProxyAuth auth{"0", "0"};
    const ProxyExchange asked{TalkToProxy("0502"
                                          "0100"
                                          "050000"
                                          "01"
                                          "000000000000",
                                          "1.2.3.4", &auth)};
    EXPECT_TRUE(asked.is_connected);
    EXPECT_EQ(asked.sent, "05020002"
                          "0101300130" +
                              CONNECT_REQUEST);
    EXPECT_EQ(TalkToProxy("0500"
                          "050000"
                          "01"
                          "000000000000",
                          "1.2.3.4", &auth)
                  .sent,
              "05020002" + CONNECT_REQUEST);
}

TEST(Socks5Test, EveryFailureIsNamed)
{
    const CapturedLog log;
    const ProxyAuth auth{"name", "secret"};
    struct Case {
        std::string answers;
        const ProxyAuth* auth;
        std::string message;
    };
    // The answers go wrong one step later each time: no method at all, a wrong version, a method
    // the client has no credentials for, a rejected login, then faults in the reply. In that reply
    // the second byte is the result, the third must be zero and the fourth is the address type.
    for (const auto& [answers, credentials, message] : std::vector<Case>{
             {"", nullptr, "InterruptibleRecv() timeout or other failure"},
             {"0400", nullptr, "Proxy failed to initialize"},
             {"0502", nullptr, "Proxy requested wrong authentication method 02"},
             {"0502"
              "0101",
              &auth, "Proxy authentication unsuccessful"},
             {"0500"
              "04000001",
              nullptr, "Proxy failed to accept request"},
             {"0500"
              "05050001",
              nullptr, "Socks5() connect to 1.2.3.4:7777 failed: connection refused"},
             {"0500"
              "05090001",
              nullptr, "Socks5() connect to 1.2.3.4:7777 failed: unknown"},
             {"0500"
              "05000101",
              nullptr, "Error: malformed proxy response"},
             {"0500"
              "05000002",
              nullptr, "Error: malformed proxy response"},
             {"0500"
              "05000001"
              "7f00",
              nullptr, "Error reading from proxy"},
         }) {
        EXPECT_FALSE(TalkToProxy(answers, "1.2.3.4", credentials).is_connected);
        EXPECT_THAT(log.Text(), HasSubstr(message));
    }
    EXPECT_EQ(log.Text().find("secret"), std::string::npos);

    // A name's length has to fit in one byte, so 255 is the limit. The client gives up before it
    // sends even its greeting.
    EXPECT_EQ(TalkToProxy("", std::string(256, 'x')).sent, "");
    EXPECT_THAT(log.Text(), HasSubstr("Hostname too long"));
}

TEST(ConnectTest, AProxyThatDoesNotListenIsToldFromOneThatRefuses)
{
    // A port that was free a moment ago.
    const auto listener = CreateSockOS(AF_INET, SOCK_STREAM, IPPROTO_TCP);
    sockaddr_in address{};
    address.sin_family = AF_INET;
    address.sin_addr.s_addr = htonl(INADDR_LOOPBACK);
    socklen_t length = sizeof(address);
    // Port 0 lets the kernel choose, and GetSockName then tells which it chose. Until Listen is
    // called, the bound port refuses connections but nobody else can take it.
    ASSERT_EQ(listener->Bind(reinterpret_cast<sockaddr*>(&address), length), 0);
    ASSERT_EQ(listener->GetSockName(reinterpret_cast<sockaddr*>(&address), &length), 0);
    const CService service{address};

    const CapturedLog log;
    bool proxy_connection_failed = false;
    // The flag tells the caller that the proxy itself could not be reached, which says nothing
    // about the destination.
    EXPECT_EQ(ConnectThroughProxy(Proxy{service}, "1.2.3.4", 1, proxy_connection_failed), nullptr);
    EXPECT_TRUE(proxy_connection_failed);
    EXPECT_THAT(log.Text(), HasSubstr("connect() to " + service.ToAddrPortString() + " failed"));
    EXPECT_THAT(log.Text(), HasSubstr("Connection refused (111)"));

    // The same port now accepts, which shows that the refusal above came from the missing Listen.
    // The kernel completes the connection without a call to accept.
    ASSERT_EQ(listener->Listen(1), 0);
    EXPECT_NE(ConnectDirectly(service, false), nullptr);

    CNetAddr onion;
    ASSERT_TRUE(
        onion.SetFromOnionOrI2PName("aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kead.onion"));
    EXPECT_EQ(ConnectDirectly(CService{onion, 1}, false), nullptr);
    EXPECT_THAT(log.Text(), HasSubstr("Cannot create a socket for connecting to aaaq"));
}

// Connects to a host that never answers, and notes how long it was waited for.
class UnansweredSocket : public Sock
{
public:
    explicit UnansweredSocket(std::vector<int>& waits) : Sock{INVALID}, m_waits{waits} {}
    int Connect(const sockaddr*, socklen_t) const override
    {
        // This error means that connecting has begun, so the caller goes on to wait for the
        // result.
        errno = EINPROGRESS;
        return -1;
    }
    // Returning true with no event set means that the time ran out without an error.
    bool Wait(std::chrono::milliseconds timeout, Event, Event* occurred) const override
    {
        m_waits.push_back(static_cast<int>(timeout.count()));
        *occurred = 0;
        return true;
    }

private:
    std::vector<int>& m_waits;
};

TEST(ConnectTest, InterruptionEndsTheWaitForAnAnswer)
{
    std::vector<int> waits;
    // The factory holds a reference to the local vector, so the real one must be back in place
    // before this test returns.
    CreateSock = [&](int, int, int) { return std::make_unique<UnansweredSocket>(waits); };
    g_connect_timeout = std::chrono::milliseconds{2500};
    const CService service{in_addr{}, 1};
    EXPECT_EQ(ConnectDirectly(service, false), nullptr);
    // The timeout of 2500 ms is spent in slices of at most a second, so that an interruption is
    // noticed between them.
    EXPECT_THAT(waits, ElementsAre(1000, 1000, 500));

    waits.clear();
    g_proxy_interrupt.Trigger();
    EXPECT_EQ(ConnectDirectly(service, false), nullptr);
    // The interruption is looked at after a slice, so one wait still takes place.
    EXPECT_THAT(waits, ElementsAre(1000));

    g_proxy_interrupt.Reset();
    g_connect_timeout = DEFAULT_CONNECT_TIMEOUT;
    CreateSock = CreateSockOS;
}

} // namespace
