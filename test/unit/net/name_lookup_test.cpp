/*
 * Checks how texts become networks, addresses and services, and how proxies and reachable networks
 * are kept. Name queries go either to a function of the test or to the getaddrinfo defined here,
 * which blocks for one host name and passes other names on to the system. The proxy table,
 * g_reachable_networks and g_proxy_interrupt belong to the whole program. The tests put back the
 * networks and the interrupt, but the I2P proxy stays set.
 */
#include "net/name_lookup.h"

#include "net/outbound_connect.h"
#include "net/reachable_networks.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <cctype>
#include <latch>
#include <string>
#include <string_view>
#include <vector>

#include <dlfcn.h>
#include <netdb.h>

namespace {

// The name server of this host does not answer before the latch opens.
constexpr std::string_view SILENT_HOST{"host.silent.example"};
// Counted down once, by the interruption test, and open from then on.
std::latch g_silence{1};

} // namespace

// Takes the place of the system's.
extern "C" int getaddrinfo(const char* name, const char* service, const addrinfo* hints, addrinfo** results)
{
    if (name == SILENT_HOST) {
        g_silence.wait();
        return EAI_AGAIN;
    }
    // RTLD_NEXT finds the definition that comes after this program's own, whereas a call by name
    // would end up here again. The static is set on first use, once even with several threads.
    static const auto ask_system = reinterpret_cast<decltype(&getaddrinfo)>(dlsym(RTLD_NEXT, "getaddrinfo"));
    return ask_system(name, service, hints, results);
}

namespace {

using testing::ElementsAre;
using testing::IsEmpty;

const std::string ONION_NAME{"aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kead.onion"};

std::vector<std::string> Texts(const std::vector<CService>& services)
{
    std::vector<std::string> texts;
    for (const CService& service : services) texts.push_back(service.ToAddrPortString());
    return texts;
}

TEST(NetworkNamesTest, NamesAreReadInAnyCase)
{
    EXPECT_EQ(ParseNetwork("IPv6"), NET_IPV6);
    EXPECT_EQ(ParseNetwork("tor"), NET_ONION);
    // The internal network cannot be chosen by name: its text gives the same result as an unknown
    // one, and the list below leaves it out.
    EXPECT_EQ(ParseNetwork("internal"), NET_UNROUTABLE);
    EXPECT_EQ(ParseNetwork(""), NET_UNROUTABLE);
    EXPECT_THAT(GetNetworkNames(true),
                ElementsAre("ipv4", "ipv6", "onion", "i2p", "cjdns", "not_publicly_routable"));
}

TEST(NameLookupTest, NumericTextsNeedNoQuery)
{
    struct Case {
        std::string text;
        std::string service; // empty when there is none
    };
    // 7777 is the default port, for texts without one. In "::1" the colons belong to the address,
    // so a port needs brackets. The last text has 10 characters with a zero among them; a function
    // that takes C strings would stop there and see a proper 1.2.3.4.
    for (const auto& [text, service] : std::vector<Case>{
             {"1.2.3.4:8080", "1.2.3.4:8080"},
             {"1.2.3.4", "1.2.3.4:7777"},
             {"[::1]:80", "[::1]:80"},
             {"::1", "[::1]:7777"},
             {ONION_NAME + ":1", ONION_NAME + ":1"},
             {"localhost", ""},
             {"", ""},
             {std::string{"1.2.3.4\0:1", 10}, ""},
         }) {
        const auto found = LookupService(text, 7777, false);
        EXPECT_EQ(found ? found->ToAddrPortString() : "", service) << text;
    }
    EXPECT_TRUE(LookupHostFirst("[::1]", false)->IsLocal());
    EXPECT_FALSE(LookupNumericService("localhost", 1).IsValid());
}

TEST(NameLookupTest, InterruptionEndsTheWaitForANameServer)
{
    EXPECT_FALSE(LookupHost("127.0.0.1", 0, true).empty());
    g_proxy_interrupt.Trigger();
    // The latch is still closed, so no answer can end this lookup. If the interruption were
    // ignored, the test would hang here.
    EXPECT_THAT(LookupHost(std::string{SILENT_HOST}, 0, true), IsEmpty());
    // Later lookups in this program would be cut short too if the flag stayed set.
    g_proxy_interrupt.Reset();
    // Frees a call of getaddrinfo that may still be waiting.
    g_silence.count_down();
}

TEST(NameLookupTest, ResolvedNamesAreFilteredAndCounted)
{
    CNetAddr internal;
    internal.SetInternal("x");
    // The internal address comes first and must be dropped before counting: otherwise a limit of 1
    // would leave nothing instead of 1.1.1.1.
    const std::vector<CNetAddr> answer{internal, *LookupHostFirst("1.1.1.1", false),
                                       *LookupHostFirst("2.2.2.2", false)};
    int queries = 0;
    const DnsLookupFunction dns{[&](const std::string& name, bool allow_lookup) {
        ++queries;
        EXPECT_EQ(name, "seed.example");
        return allow_lookup ? answer : std::vector<CNetAddr>{};
    }};
    // Port 5 from the text goes before the default of 1, and a limit of 0 means no limit.
    EXPECT_THAT(Texts(LookupServices("seed.example:5", 1, true, 0, dns)),
                ElementsAre("1.1.1.1:5", "2.2.2.2:5"));
    EXPECT_THAT(Texts(LookupServices("seed.example", 1, true, 1, dns)), ElementsAre("1.1.1.1:1"));
    // The ban on lookups is handed on to the function, which is still called, so this is the third
    // query. The onion name below is decoded directly and leaves the count at 3.
    EXPECT_THAT(LookupHost("seed.example", 0, false, dns), IsEmpty());
    EXPECT_EQ(queries, 3);
    EXPECT_EQ(LookupHost(ONION_NAME, 0, false, dns).size(), 1U);
    EXPECT_EQ(queries, 3);
}

TEST(NameLookupTest, NobodyIsAskedForHiddenNodes)
{
    const DnsLookupFunction dns{[](const std::string& name, bool) {
        // A query would tell a name server which hidden node is wanted, so being called at all
        // fails the test.
        ADD_FAILURE() << name;
        return std::vector<CNetAddr>{};
    }};
    std::string capitals{ONION_NAME};
    std::ranges::transform(capitals, capitals.begin(), toupper);
    // Capitals and the final dot that marks a complete name in DNS still lead to the same address.
    for (const std::string& name : {ONION_NAME, capitals, ONION_NAME + "."}) {
        EXPECT_THAT(Texts(LookupServices(name, 7, true, 0, dns)), ElementsAre(ONION_NAME + ":7")) << name;
    }
    // An extra letter spoils the first two names, and the third is no b32 name. They must fail
    // without a query although lookups are allowed.
    for (const std::string& name : {'b' + ONION_NAME, 'b' + capitals + '.', std::string{"name.i2p"}}) {
        EXPECT_THAT(LookupHost(name, 0, true, dns), IsEmpty()) << name;
    }
}

TEST(ProxyTableTest, OnlyValidProxiesAreKept)
{
    Proxy proxy;
    EXPECT_FALSE(GetProxy(NET_I2P, proxy));
    // A proxy behind a Unix socket is refused for I2P, and one without an address is refused for
    // names.
    EXPECT_FALSE(SetProxy(NET_I2P, Proxy{"/run/tor.sock"}));
    EXPECT_FALSE(SetNameProxy(Proxy{}));
    EXPECT_FALSE(HaveNameProxy());

    const CService address{LookupNumericService("127.9.9.9:9050")};
    EXPECT_FALSE(IsProxy(address));
    EXPECT_TRUE(SetProxy(NET_I2P, Proxy{address, true}));
    ASSERT_TRUE(GetProxy(NET_I2P, proxy));
    EXPECT_EQ(proxy.ToString(), "127.9.9.9:9050");
    EXPECT_TRUE(proxy.randomize_credentials);
    // The address alone is compared, so another port on the same host counts as the proxy too.
    EXPECT_TRUE(IsProxy(CService{address, 1}));
}

TEST(ReachableNetworksTest, CjdnsIsToldFromIPv6WhereItIsReachable)
{
    const CService service{LookupNumericService("[fc00::1]:5")};
    EXPECT_EQ(ToCJDNSIfReachable(service).GetNetwork(), NET_CJDNS);
    g_reachable_networks.Remove(NET_CJDNS);
    EXPECT_TRUE(ToCJDNSIfReachable(service).IsIPv6());
    g_reachable_networks.Add(NET_CJDNS);
    // The range is written like an IPv6 address, yet it must match the address after its change to
    // CJDNS.
    EXPECT_TRUE(LookupSubNet("fc00::1").Match(ToCJDNSIfReachable(service)));

    ReachableNetworks networks;
    EXPECT_TRUE(networks.Contains(NET_INTERNAL));
    networks.RemoveAll();
    networks.Add(NET_ONION);
    EXPECT_TRUE(networks.Contains(NET_ONION));
    // Given an address, the set looks for its network, here IPv4, which went with RemoveAll.
    EXPECT_FALSE(networks.Contains(LookupNumericService("8.8.8.8")));
}

TEST(BadPortTest, PortsOfOtherProtocolsAreAvoided)
{
    for (const uint16_t port : {1, 22, 6665, 10080}) EXPECT_TRUE(IsBadPort(port)) << port;
    for (const uint16_t port : {0, 2, 7777, 10081}) EXPECT_FALSE(IsBadPort(port)) << port;
}

} // namespace
