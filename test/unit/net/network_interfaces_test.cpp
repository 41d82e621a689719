/*
 * Compares the default gateway found by the code under test with the one Linux lists in
 * /proc/net/route, and checks that the machine's own addresses are reported without loopback.
 */
#include "net/network_interfaces.h"

#include <gtest/gtest.h>

#include <fstream>
#include <limits>
#include <optional>
#include <sstream>
#include <string>

namespace {

// The gateway as the kernel's table of IPv4 routes shows it.
std::optional<CNetAddr> GatewayInRouteTable()
{
    std::ifstream table{"/proc/net/route"};
    std::string line;
    std::getline(table, line); // headings
    std::optional<CNetAddr> gateway;
    int lowest_metric = std::numeric_limits<int>::max();
    while (std::getline(table, line)) {
        std::istringstream columns{line};
        std::string interface, destination, flags, references, uses, mask;
        in_addr address;
        int metric;
        // The kernel prints the gateway as the raw value of s_addr in hex, so it is stored without
        // swapping bytes.
        columns >> interface >> destination >> std::hex >> address.s_addr >> flags >> references >> uses >>
            std::dec >> metric >> mask;
        // Of several default routes the one with the lowest metric wins, and on a tie the first
        // listed.
        if (destination != "00000000" || mask != "00000000" || address.s_addr == 0 || metric >= lowest_metric)
            continue;
        lowest_metric = metric;
        gateway = CNetAddr{address};
    }
    return gateway;
}

TEST(NetworkInterfacesTest, TheDefaultGatewayIsThatOfTheRouteTable)
{
    EXPECT_EQ(QueryDefaultGatewayImpl(NET_IPV4), GatewayInRouteTable());
    EXPECT_EQ(QueryDefaultGatewayImpl(NET_ONION), std::nullopt);
}

TEST(NetworkInterfacesTest, LoopbackAddressesAreLeftOut)
{
    for (const CNetAddr& address : GetLocalAddresses())
        EXPECT_FALSE(address.IsLocal()) << address.ToAddrString();
}

} // namespace
