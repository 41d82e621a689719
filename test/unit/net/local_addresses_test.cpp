/*
 * Checks which of the node's own addresses are recorded, and how repeated reports change an
 * entry's score and port. The records, g_reachable_networks and g_discover_enabled are global, so
 * what a test changes is put back, in the test itself or in the fixture's destructor.
 */
#include "net/local_addresses.h"

#include "net/name_lookup.h"
#include "net/reachable_networks.h"

#include <gtest/gtest.h>

namespace {

class LocalAddressesTest : public testing::Test
{
protected:
    ~LocalAddressesTest() override
    {
        g_discover_enabled = true;
        // Walks a copy, as RemoveLocal changes the records.
        for (const auto& [address, info] : CopyLocalAddresses()) RemoveLocal(CService{address, info.port});
    }

    const CService m_service{LookupNumericService("8.8.8.8:1")};
};

TEST_F(LocalAddressesTest, TheSurestSourceSetsThePort)
{
    EXPECT_TRUE(AddLocal(m_service, LOCAL_MANUAL));
    EXPECT_TRUE(AddLocal(CService{m_service, 2}, LOCAL_MANUAL));
    EXPECT_TRUE(AddLocal(CService{m_service, 3}, LOCAL_MAPPED));
    EXPECT_TRUE(MarkLocalAddressSeen(CService{m_service, 4}));
    // The second manual report brings port 2. A mapped one is too weak to replace it, and being
    // seen raises the score but leaves the port.
    const LocalServiceInfo info{CopyLocalAddresses().at(m_service)};
    EXPECT_EQ(info.score, 6);
    EXPECT_EQ(info.port, 2);

    // Port 5 was not recorded: entries are found by their address alone.
    RemoveLocal(CService{m_service, 5});
    EXPECT_FALSE(IsOurLocalAddress(m_service));
    EXPECT_FALSE(MarkLocalAddressSeen(m_service));
}

TEST_F(LocalAddressesTest, AddressesOfNoUseToPeersAreNotRecorded)
{
    EXPECT_FALSE(AddLocal(LookupNumericService("10.0.0.1:1"), LOCAL_MANUAL));
    g_reachable_networks.Remove(NET_IPV4);
    EXPECT_FALSE(AddLocal(m_service, LOCAL_MANUAL));
    g_reachable_networks.Add(NET_IPV4);
    g_discover_enabled = false;
    EXPECT_FALSE(AddLocal(m_service, LOCAL_MAPPED));
    EXPECT_TRUE(AddLocal(m_service, LOCAL_MANUAL));
}

TEST_F(LocalAddressesTest, CJDNSAddressesAreRecordedWhereTheyAreReachable)
{
    const CService service{LookupNumericService("[fc00::1]:1")}; // as -externalip and interfaces give it
    EXPECT_TRUE(AddLocal(service, LOCAL_MANUAL));
    EXPECT_TRUE(IsOurLocalAddress(ToCJDNSIfReachable(service)));
    // Without CJDNS the address is plain IPv6 from fc00::/7, which is not routable, so it is
    // refused.
    g_reachable_networks.Remove(NET_CJDNS);
    EXPECT_FALSE(AddLocal(service, LOCAL_MANUAL));
    g_reachable_networks.Add(NET_CJDNS);
}

} // namespace
