/*
 * Runs the PCP and NAT-PMP clients and the PortMapper against gateways that exist in this process
 * alone. The clients get their sockets from the global CreateSock, which the tests replace. In
 * most tests the socket is one end of a local pair whose other end has already sent its answers,
 * and the requests are read back afterwards and compared byte by byte. The last test uses a socket
 * that makes up its answer while the request is being sent, because the mapper works on a thread
 * of its own.
 */
#include "net/port_mapping.h"

#include "kernel/chain_selection.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/network_interfaces.h"
#include "net/port_mapping_requests.h"
#include "net/socket.h"
#include "test/unit/net/captured_log.h"
#include "util/hex.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <thread>
#include <vector>

namespace {

using namespace std::chrono_literals;
using testing::HasSubstr;

// One end of a pair of datagram sockets that takes itself for 192.168.0.6.
class GatewaySocket : public Sock
{
public:
    using Sock::Sock;
    // The descriptor is a local socket or invalid, so a real bind or connect to an internet
    // address would fail. Both report success without touching it.
    int Bind(const sockaddr*, socklen_t) const override { return 0; }
    int Connect(const sockaddr*, socklen_t) const override { return 0; }
    int GetSockName(sockaddr* address, socklen_t* length) const override
    {
        // The clients ask the socket for their own address. This one turns up in the results and,
        // as c0a80006, in the PCP request.
        return LookupNumericService("192.168.0.6:5000").GetSockAddr(address, length) ? 0 : -1;
    }
};

// The way to a gateway that knows NAT-PMP only and grants everything.
class NatPmpSocket : public GatewaySocket
{
public:
    using GatewaySocket::GatewaySocket;
    ssize_t Send(const void* data, size_t size, int) const override
    {
        const auto* request = static_cast<const unsigned char*>(data);
        // A request of any other size, such as one for PCP, is told that its version is
        // unsupported. PcpFailuresAreTold uses the same bytes. This makes the mapper fall back to
        // NAT-PMP.
        m_answer = ParseHexBytes("0080000100000000");
        // Two bytes ask for the outer address; the answer is 8.8.8.8.
        if (size == 2)
            m_answer = ParseHexBytes("00800000"
                                     "00000001"
                                     "08080808");
        if (size == 12) {
            m_answer = ParseHexBytes("00820000"
                                     "00000001"
                                     "00000000"
                                     "00000e10");
            // Bytes 4 to 7 of the request are the inner and the outer port. Copied to bytes 8 to
            // 11 of the answer, they grant just the port that was asked for, whatever port the
            // node listens on.
            std::copy_n(request + 4, 4, m_answer.begin() + 8);
        }
        return size;
    }
    // Send has already prepared the answer, so there is nothing to wait for.
    bool Wait(std::chrono::milliseconds, Event requested, Event* occurred) const override
    {
        *occurred = requested;
        return true;
    }
    // The size is ignored, so the buffer must hold the longest answer, 16 bytes.
    ssize_t Recv(void* buffer, size_t, int) const override
    {
        std::copy(m_answer.begin(), m_answer.end(), static_cast<unsigned char*>(buffer));
        return m_answer.size();
    }

private:
    // Mutable because Send is const in the interface but has to leave the answer for Recv.
    mutable std::vector<unsigned char> m_answer;
};

// A gateway that has already sent its answers.
class PortMappingTest : public testing::Test
{
protected:
    // CreateSock is global: without this, later tests would get the sockets of this one.
    ~PortMappingTest() override { CreateSock = CreateSockOS; }

    // Puts the answers in the queue before any request is made, which works because the client
    // does not look for the order of sending. Must be called anew for another exchange, as it
    // makes a new pair.
    void SetAnswers(const std::vector<std::string>& answers)
    {
        int descriptors[2];
        // Datagrams keep the answers apart, one for each read. Non-blocking mode lets NextRequest
        // return when nothing was sent.
        ASSERT_EQ(socketpair(AF_UNIX, SOCK_DGRAM | SOCK_NONBLOCK, 0, descriptors), 0);
        m_gateway = std::make_unique<Sock>(descriptors[0]);
        for (const std::string& hex : answers) {
            const auto bytes = ParseHexBytes(hex);
            ASSERT_EQ(m_gateway->Send(bytes.data(), bytes.size(), 0), std::ssize(bytes));
        }
        CreateSock = [descriptor = descriptors[1]](int, int, int) {
            return std::make_unique<GatewaySocket>(descriptor);
        };
    }

    std::string NextRequest()
    {
        std::vector<unsigned char> request(100);
        const ssize_t size = m_gateway->Recv(request.data(), request.size(), 0);
        // Recv gives -1 when no request is waiting; raised to 0, that becomes an empty text.
        return BytesToHex(std::span{request}.first(std::max<ssize_t>(size, 0)));
    }

    static std::string Text(const std::variant<PortMappingResult, PortMappingError>& outcome)
    {
        if (const auto* result = std::get_if<PortMappingResult>(&outcome)) return result->ToString();
        // Indexed by the value of the error, so the order must be that of the enumerators of
        // PortMappingError.
        constexpr const char* NAMES[]{"network error", "protocol error", "unsupported version",
                                      "no resources"};
        return NAMES[static_cast<int>(std::get<PortMappingError>(outcome))];
    }

    // Asks twice, and waits for so long each time.
    std::string RequestPcp(std::chrono::milliseconds patience = 10ms)
    {
        return Text(PCPRequestPortMap(NONCE, GATEWAY, *LookupHostFirst("0.0.0.0", false), 7777, 2400s,
                                      {2, patience}));
    }

    // A granted mapping with the given result code, nonce and outer address.
    static std::string PcpAnswer(const std::string& result, const std::string& nonce_end = "0c",
                                 const std::string& address = "00000000000000000000ffffcb007105")
    {
        return "028100" + result +
               "00000960"
               "00000001" +
               std::string(24, '0') + "0102030405060708090a0b" + nonce_end +
               "06000000"
               "1e61"
               "1e62" +
               address;
    }

    // PcpAnswer spells out the same bytes; the two must be changed together.
    const PcpMappingNonce NONCE{1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11, 12};
    const CNetAddr GATEWAY{*LookupHostFirst("192.168.0.1", false)};
    const CapturedLog m_log;
    std::unique_ptr<Sock> m_gateway;
};

TEST_F(PortMappingTest, PcpAsksForTheSamePortOutside)
{
    // The first answer is too short and the second has a nonce ending in ff instead of 0c. Both
    // have to be passed over in favour of the third.
    SetAnswers({"00", PcpAnswer("00", "ff"), PcpAnswer("00")});
    EXPECT_EQ(RequestPcp(/*patience=*/1min), "pcp:192.168.0.6:7777 -> 203.0.113.5:7778 (for 2400s)");
    EXPECT_EQ(NextRequest(), "02010000"
                             "00000960"
                             "00000000000000000000ffffc0a80006"
                             "0102030405060708090a0b0c"
                             "06000000"
                             "1e61"
                             "1e61"
                             "00000000000000000000ffff00000000");
    // No second request: the bad answers did not use up a try. The long patience rules out a
    // repeat because of a slow machine.
    EXPECT_EQ(NextRequest(), "");
    EXPECT_THAT(m_log.Text(), HasSubstr("pcp: Mapping nonce mismatch"));

    SetAnswers({PcpAnswer("00", "0c", "2a010000000000000000000000000001")});
    EXPECT_THAT(RequestPcp(/*patience=*/1min), HasSubstr("-> [2a01::1]:7778"));
}

TEST_F(PortMappingTest, PcpFailuresAreTold)
{
    struct Case {
        std::vector<std::string> answers;
        std::string outcome;
        std::string message;
    };
    // m_log lasts for the whole loop, so a case proves something only if no earlier case wrote its
    // message. 0xc8 is 200, a code without a name.
    for (const auto& [answers, outcome, message] : std::vector<Case>{
             {{"0080000100000000"}, "unsupported version", ""},
             {{PcpAnswer("08")}, "no resources", "Mapping failed with result NO_RESOURCES (code 8)"},
             {{PcpAnswer("02")}, "protocol error", "Mapping failed with result NOT_AUTHORIZED (code 2)"},
             {{PcpAnswer("c8")}, "protocol error", "Mapping failed with result (unknown) (code 200)"},
             {{}, "network error", "pcp: Giving up after 2 tries"},
         }) {
        SetAnswers(answers);
        EXPECT_EQ(RequestPcp(), outcome);
        EXPECT_THAT(m_log.Text(), HasSubstr(message));
    }
    // An inner address of IPv6 does not go with a gateway of IPv4.
    EXPECT_EQ(Text(PCPRequestPortMap(NONCE, GATEWAY, *LookupHostFirst("2a01::1", false), 1, 1s)),
              "network error");
}

TEST_F(PortMappingTest, NobodyIsAskedAfterAnInterruption)
{
    // A good answer is waiting, so the error can come only from the interruption.
    SetAnswers({PcpAnswer("00")});
    InterruptFlag interrupt;
    interrupt.Trigger();
    const CNetAddr any{*LookupHostFirst("0.0.0.0", false)};
    EXPECT_EQ(Text(PCPRequestPortMap(NONCE, GATEWAY, any, 7777, 2400s, {2, 10ms, &interrupt})),
              "network error");
    EXPECT_EQ(NextRequest(), "");
}

TEST_F(PortMappingTest, NatPmpLearnsTheAddressAndThenMaps)
{
    const std::string address_answer{"00800000"
                                     "00000001"
                                     "cb007105"};
    // Both answers wait from the start and are taken in turn, the address first. The gateway
    // grants 0xe10 = 3600 seconds although 2400 were asked for, and the result reports what was
    // granted.
    SetAnswers({address_answer, "00820000"
                                "00000001"
                                "1e61"
                                "1e62"
                                "00000e10"});
    EXPECT_EQ(Text(NATPMPRequestPortMap(GATEWAY, 7777, 2400s)),
              "natpmp:192.168.0.6:7777 -> 203.0.113.5:7778 (for 3600s)");
    EXPECT_EQ(NextRequest(), "0000");
    EXPECT_EQ(NextRequest(), "00020000"
                             "1e61"
                             "1e61"
                             "00000960");

    SetAnswers({address_answer, "00820004"
                                "00000001"
                                "1e61"
                                "0000"
                                "00000000"});
    EXPECT_EQ(Text(NATPMPRequestPortMap(GATEWAY, 7777, 2400s)), "no resources");
    // A refusal of the address already ends the attempt, so no answer for the mapping is needed.
    SetAnswers({"00800003"
                "00000001"
                "00000000"});
    EXPECT_EQ(Text(NATPMPRequestPortMap(GATEWAY, 7777, 2400s)), "protocol error");
    EXPECT_EQ(Text(NATPMPRequestPortMap(*LookupHostFirst("2a01::1", false), 7777, 2400s)), "network error");
}

TEST_F(PortMappingTest, TheMappedAddressIsAdvertised)
{
    if (!QueryDefaultGatewayImpl(NET_IPV4)) GTEST_SKIP() << "this host has no IPv4 gateway";
    SelectChainParams(ChainType::REGTEST);
    // NatPmpSocket overrides the calls that would use a descriptor, so it can do without a real
    // one.
    CreateSock = [](int, int, int) { return std::make_unique<NatPmpSocket>(Sock::INVALID); };
    const CService external{LookupNumericService("8.8.8.8")};
    PortMapper mapper;
    mapper.Enable(true);
    // Enabling twice must do no harm.
    mapper.Enable(true);
    // The mapper works in the background; this gives it about ten seconds.
    for (int i = 0; i < 1000 && !IsOurLocalAddress(external); ++i) std::this_thread::sleep_for(10ms);
    mapper.Enable(false);
    mapper.Stop();
    // The address outlives the mapper, hence the removal below: the list of local addresses is
    // shared by the whole process.
    EXPECT_EQ(CopyLocalAddresses()[external].score, LOCAL_MAPPED);
    EXPECT_THAT(m_log.Text(), HasSubstr("portmap: Added mapping natpmp:192.168.0.6:"));
    RemoveLocal(external);
}

} // namespace
