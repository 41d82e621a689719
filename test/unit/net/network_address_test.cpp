/*
 * Checks how addresses, services and ranges are classified, written, ordered, scored and turned
 * into socket addresses. Address builds its values from overlay names or numeric texts without the
 * lookup code, and CjdnsAddress and InternalAddress make the kinds that Address cannot. The larger
 * tests walk a table of cases and report the text of a failing one. They share constants but no
 * changing state, so their order does not matter.
 */
#include "net/network_address.h"

#include "net/name_lookup.h"
#include "net/subnet.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <string>
#include <vector>

#include <arpa/inet.h>

namespace {

// The name of the key 00 01 .. 1f.
const std::string ONION_ADDRESS{"aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kead.onion"};
// 32 bytes are 256 bits, which take 52 letters of 5 bits. An onion name also holds two bytes of
// checksum and one of version, so 35 bytes make 56 letters.
const std::string I2P_NAME{"aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dypq.b32.i2p"};

CNetAddr Address(const std::string& text)
{
    CNetAddr address;
    // Overlay names are tried first, then IPv4, then IPv6. A text that is none of these fails the
    // test at the last step.
    if (address.SetFromOnionOrI2PName(text)) return address;
    if (in_addr ipv4; inet_pton(AF_INET, text.c_str(), &ipv4) == 1) return CNetAddr{ipv4};
    in6_addr ipv6;
    EXPECT_EQ(inet_pton(AF_INET6, text.c_str(), &ipv6), 1) << text;
    return CNetAddr{ipv6};
}

CNetAddr CjdnsAddress(const std::string& text)
{
    CNetAddr address{Address(text)};
    // Changes an address whose first byte is 0xFC and leaves others as IPv6, as fd00::1 shows
    // below.
    address.ConvertToCJDNS();
    return address;
}

CNetAddr InternalAddress(const std::string& name)
{
    CNetAddr address;
    EXPECT_TRUE(address.SetInternal(name));
    return address;
}

std::vector<unsigned char> StoredBytes(const CNetAddr& address)
{
    // The two ends come from separate calls, so StoredBytes must give a view of the address's own
    // bytes and not a new container.
    return {address.StoredBytes().begin(), address.StoredBytes().end()};
}

TEST(NetworkAddressTest, AddressesAreClassified)
{
    struct Case {
        std::string text;
        bool is_valid;
        bool is_routable;
        Network network_class;
    };
    const std::vector<Case> cases{
        {"::", false, false, NET_UNROUTABLE},
        {"0.0.0.0", false, false, NET_UNROUTABLE},
        {"255.255.255.255", false, false, NET_UNROUTABLE},
        {"0.1.2.3", true, false, NET_UNROUTABLE},
        {"127.0.0.1", true, false, NET_UNROUTABLE},
        {"::1", true, false, NET_UNROUTABLE},
        {"10.1.2.3", true, false, NET_UNROUTABLE},
        {"172.15.0.1", true, true, NET_IPV4},
        {"172.16.0.1", true, false, NET_UNROUTABLE},
        {"172.31.255.255", true, false, NET_UNROUTABLE},
        {"172.32.0.1", true, true, NET_IPV4},
        {"192.168.0.1", true, false, NET_UNROUTABLE},
        {"198.19.0.1", true, false, NET_UNROUTABLE},
        {"198.20.0.1", true, true, NET_IPV4},
        {"169.254.1.1", true, false, NET_UNROUTABLE},
        {"100.127.0.1", true, false, NET_UNROUTABLE},
        {"100.128.0.1", true, true, NET_IPV4},
        {"192.0.2.1", true, false, NET_UNROUTABLE},
        {"198.51.100.1", true, false, NET_UNROUTABLE},
        {"203.0.113.9", true, false, NET_UNROUTABLE},
        {"2001:db8::1", false, false, NET_UNROUTABLE},
        {"fe80::1", true, false, NET_UNROUTABLE},
        {"fd00::1", true, false, NET_UNROUTABLE},
        {"2001:10::1", true, false, NET_UNROUTABLE},
        {"2001:2f::1", true, false, NET_UNROUTABLE},
        {"2001:30::1", true, true, NET_IPV6},
        {"2a01:4f8::1", true, true, NET_IPV6},
        {"2002:102:304::", true, true, NET_IPV4},
        {"2001:0:1:2::fefd:fcfb", true, true, NET_IPV4},
        {"64:ff9b::102:304", true, true, NET_IPV4},
        {"::ffff:0:102:304", true, true, NET_IPV4},
        {ONION_ADDRESS, true, true, NET_ONION},
        {I2P_NAME, true, true, NET_I2P},
    };
    for (const Case& test : cases) {
        SCOPED_TRACE(test.text);
        const CNetAddr address{Address(test.text)};
        EXPECT_EQ(address.IsValid(), test.is_valid);
        EXPECT_EQ(address.IsRoutable(), test.is_routable);
        EXPECT_EQ(address.GetNetworkClass(), test.network_class);
        // The class NET_IPV4 means that the address is reached over IPv4, so there must be an IPv4
        // address to take from it, whether it is plain or inside a tunnel address.
        const bool embeds_ipv4 = test.network_class == NET_IPV4;
        EXPECT_EQ(address.HasEmbeddedIPv4(), embeds_ipv4);
        // Plain IPv4 addresses differ from case to case, so the fixed value is expected of the
        // IPv6 forms alone.
        if (embeds_ipv4 && address.IsIPv6()) {
            EXPECT_EQ(address.GetEmbeddedIPv4(), 0x01020304U);
        }
    }
}

TEST(NetworkAddressTest, CjdnsAndInternalAddressesHaveTheirOwnRules)
{
    const CNetAddr cjdns{CjdnsAddress("fc00::1")};
    EXPECT_TRUE(cjdns.IsCJDNS());
    EXPECT_TRUE(cjdns.IsRoutable());
    // As IPv6 the same bytes would be a unique local address and not routable. The network
    // decides, not the bytes alone.
    EXPECT_FALSE(cjdns.IsUniqueLocalIPv6());
    EXPECT_TRUE(CjdnsAddress("fd00::1").IsIPv6());

    const CNetAddr internal{InternalAddress("seed.example")};
    EXPECT_FALSE(internal.IsValid());
    EXPECT_FALSE(internal.IsRoutable());
    EXPECT_EQ(internal.GetNetwork(), NET_INTERNAL);
    // The bytes below are a prefix of six and ten that stand for the name. The text is those ten
    // in base32: 80 bits give 16 letters, and 0x7F 0x3B begins with 01111 11100, which are p and
    // 4.
    EXPECT_EQ(internal.ToAddrString(), "p45umcapata4dier.internal");
    EXPECT_EQ(internal.GetAddrBytes(),
              (std::vector<unsigned char>{0xFD, 0x6B, 0x88, 0xC0, 0x87, 0x24, 0x7F, 0x3B, 0x46, 0x08, 0x0F,
                                          0x04, 0xC1, 0xC1, 0xA0, 0x91}));
    EXPECT_FALSE(CNetAddr{}.SetInternal(""));
}

TEST(NetworkAddressTest, AddressesAreWrittenInTheirShortestForm)
{
    // The longest run of zeros is shortened: 1:0:0:1::1 keeps its run of two and shortens that of
    // three. Between equal runs the first wins, as in 1::2:0:0:3:4, and a single zero stays
    // written.
    for (const std::string text :
         {"1.2.3.4", "::", "::1", "2001:db8::1", "1:0:0:1::1", "1:0:0:2::3", "1::2:0:0:3:4",
          "2001:db8:0:1:1:1:1:1", "1:2:3:4:5:6:7:8", "1:2:3:4:5:6::"}) {
        EXPECT_EQ(Address(text).ToAddrString(), text);
    }
    EXPECT_EQ(CjdnsAddress("fc00::1").ToAddrString(), "fc00::1");

    in6_addr link_local;
    ASSERT_EQ(inet_pton(AF_INET6, "fe80::1", &link_local), 1);
    // The scope tells on which interface a link-local address holds, and follows the percent sign.
    EXPECT_EQ((CNetAddr{link_local, 7}.ToAddrString()), "fe80::1%7");

    EXPECT_EQ((CService{Address("1.2.3.4"), 7777}.ToAddrPortString()), "1.2.3.4:7777");
    EXPECT_EQ((CService{Address("::1"), 80}.ToAddrPortString()), "[::1]:80");
    EXPECT_EQ((CService{Address(ONION_ADDRESS), 1}.ToAddrPortString()), ONION_ADDRESS + ":1");
    // IPv4 enters the key in its IPv6-mapped form of 16 bytes. The port comes after it, high byte
    // first.
    EXPECT_EQ((CService{Address("1.2.3.4"), 0x1E61}.GetKey()),
              (std::vector<unsigned char>{0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 1, 2, 3, 4, 0x1E, 0x61}));
}

TEST(NetworkAddressTest, OverlayNamesAreChecked)
{
    std::vector<unsigned char> key(32);
    for (size_t i = 0; i < key.size(); ++i) key[i] = i;
    std::string upper_case{ONION_ADDRESS};
    // Leaves out the six characters of ".onion", since that ending must be in lower case. The I2P
    // ending may be in capitals.
    std::transform(upper_case.begin(), upper_case.end() - 6, upper_case.begin(), toupper);
    for (const std::string& name : {ONION_ADDRESS, upper_case}) {
        CNetAddr onion;
        ASSERT_TRUE(onion.SetFromOnionOrI2PName(name));
        EXPECT_EQ(StoredBytes(onion), key);
        EXPECT_EQ(onion.ToAddrString(), ONION_ADDRESS);
    }
    CNetAddr i2p;
    ASSERT_TRUE(i2p.SetFromOnionOrI2PName(I2P_NAME.substr(0, 52) + ".B32.I2P"));
    EXPECT_EQ(StoredBytes(i2p), key);
    EXPECT_EQ(i2p.ToAddrString(), I2P_NAME);

    // A zero byte after a proper name counts as part of it and makes it wrong, just like a letter
    // too few or too many.
    for (const std::string& name : {
             std::string{"aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyp3kebd.onion"}, // checksum
             std::string{"aaaqeayeaudaocajbifqydiob4ibceqtcqkrmfyydenbwha5dyprozyc.onion"}, // version 2
             ONION_ADDRESS.substr(0, 56) + ".ONION",
             std::string{"aaaqeayeaudaocaj.onion"},
             std::string{".onion"},
             ONION_ADDRESS + '\0',
             I2P_NAME.substr(1),
             'a' + I2P_NAME,
             std::string{"example.org"},
         }) {
        CNetAddr address;
        EXPECT_FALSE(address.SetFromOnionOrI2PName(name)) << name;
        // A refused name must leave the address in its default state.
        EXPECT_EQ(address, CNetAddr{});
    }
}

TEST(NetworkAddressTest, AddressesOrderByNetworkThenBytesThenPort)
{
    const std::vector<CService> ascending{
        {Address("1.2.3.4"), 9},      {Address("1.2.3.5"), 1},     {Address("1.2.3.5"), 2},
        {Address("::1"), 0},          {Address(ONION_ADDRESS), 0}, {Address(I2P_NAME), 0},
        {CjdnsAddress("fc00::1"), 0}, {InternalAddress("x"), 0},
    };
    EXPECT_TRUE(std::is_sorted(ascending.begin(), ascending.end()));
    // is_sorted lets equal neighbours pass, so this adds that no two of them are equal.
    EXPECT_EQ(std::adjacent_find(ascending.begin(), ascending.end()), ascending.end());
}

TEST(NetworkAddressTest, OwnAddressesAreScoredByHowPeersReachThem)
{
    struct Case {
        std::string ours;
        std::string theirs;
        int score;
    };
    const std::string teredo{"2001:0:1:2::fefd:fcfb"};
    const std::string tunnelled{"2002:102:304::"};
    for (const Case& test : std::vector<Case>{
             {"8.8.8.8", "9.9.9.9", 4},
             {"8.8.8.8", "2a01::1", 4},
             {"8.8.8.8", I2P_NAME, 1},
             {"2a01::2", "2a01::1", 5},
             {tunnelled, "2a01::1", 3},
             {tunnelled, "9.9.9.9", 1},
             {"2a01::2", teredo, 3},
             {teredo, "2a01::1", 2},
             {teredo, teredo, 2},
             {ONION_ADDRESS, ONION_ADDRESS, 6},
             {ONION_ADDRESS, "9.9.9.9", 1},
             {ONION_ADDRESS, "127.0.0.1", 6},
             {"8.8.8.8", "127.0.0.1", 4},
             {"10.0.0.1", "9.9.9.9", 0},
         }) {
        EXPECT_EQ(Address(test.ours).ReachabilityScoreFrom(Address(test.theirs)), test.score)
            << test.ours << " from " << test.theirs;
    }
}

TEST(NetworkAddressTest, SocketAddressesConvertBothWays)
{
    in6_addr link_local;
    ASSERT_EQ(inet_pton(AF_INET6, "fe80::1", &link_local), 1);
    for (const CService& service :
         {CService{Address("1.2.3.4"), 7777}, CService{CNetAddr{link_local, 3}, 80}}) {
        sockaddr_storage storage;
        socklen_t length = sizeof(storage);
        ASSERT_TRUE(service.GetSockAddr(reinterpret_cast<sockaddr*>(&storage), &length));
        // The sizes of sockaddr_in and sockaddr_in6. The length goes in as the room there is and
        // comes back as the room used.
        EXPECT_EQ(length, service.IsIPv4() ? 16U : 28U);
        CService copy;
        // The length must be exactly that of the family, so one byte more is refused.
        EXPECT_FALSE(copy.SetSockAddr(reinterpret_cast<sockaddr*>(&storage), length + 1));
        ASSERT_TRUE(copy.SetSockAddr(reinterpret_cast<sockaddr*>(&storage), length));
        EXPECT_EQ(copy.ToAddrPortString(), service.ToAddrPortString());

        // Room for the 16 bytes of IPv4, but not for the 28 of IPv6.
        length = 20;
        EXPECT_EQ(service.GetSockAddr(reinterpret_cast<sockaddr*>(&storage), &length), service.IsIPv4());
    }
    // Overlay addresses have no form that the system's sockets could use.
    EXPECT_EQ((CService{Address(ONION_ADDRESS), 1}.SockAddrFamily()), AF_UNSPEC);
}

TEST(SubNetTest, RangesMatchWhatTheyName)
{
    struct Case {
        std::string text;
        std::string shown; // empty when invalid
        std::string inside;
        std::string outside;
    };
    for (const Case& test : std::vector<Case>{
             {"1.2.3.4/24", "1.2.3.0/24", "1.2.3.255", "1.2.4.0"},
             {"1.2.3.4", "1.2.3.4/32", "1.2.3.4", "1.2.3.5"},
             {"1.2.3.4/255.255.254.0", "1.2.2.0/23", "1.2.2.0", "1.2.4.0"},
             {"10.0.0.0/0", "0.0.0.0/0", "9.9.9.9", "2a01::1"},
             {"2a01:4f8::/33", "2a01:4f8::/33", "2a01:4f8:7fff::1", "2a01:4f8:8000::1"},
             {ONION_ADDRESS, ONION_ADDRESS, ONION_ADDRESS, I2P_NAME},
             {"1.2.3.4/33", "", "", ""},
             {"::1/129", "", "", ""},
             {"1.2.3.4/255.0.255.0", "", "", ""},
             {"1.2.3.4/255.5.0.0", "", "", ""},
             {"1.2.3.4/ffff::", "", "", ""},
             {"1.2.3.4/x", "", "", ""},
             {ONION_ADDRESS + "/8", "", "", ""},
             {"localhost", "", "", ""},
             {std::string{"1.2.3.4\0", 8}, "", "", ""},
         }) {
        SCOPED_TRACE(test.text);
        const CSubNet subnet{LookupSubNet(test.text)};
        ASSERT_EQ(subnet.IsValid(), !test.shown.empty());
        if (!subnet.IsValid()) continue;
        EXPECT_EQ(subnet.ToString(), test.shown);
        EXPECT_TRUE(subnet.Match(Address(test.inside)));
        EXPECT_FALSE(subnet.Match(Address(test.outside)));
    }
    // With the same first address, the shorter prefix and so the wider range comes first.
    EXPECT_LT(LookupSubNet("1.2.0.0/16"), LookupSubNet("1.2.0.0/24"));
    EXPECT_FALSE(CSubNet{InternalAddress("x")}.IsValid());
    // An invalid range matches nothing, not even a default address like the one it was made from.
    EXPECT_FALSE(CSubNet{}.Match(CNetAddr{}));
}

} // namespace
