/*
 * Applies network options from command lines and checks the reachable networks, the advertised
 * port, the user agent or the message of a refusal. These results are globals, so Apply empties
 * the settings layers and the kept messages and makes all peer networks reachable before it calls
 * ApplyNetworkOptions. Its answer is one string, and tests that want the port or the user agent
 * read the global right after it.
 */
#include "init/network_setup.h"

#include "kernel/chain_selection.h"
#include "net/connections/connection_manager.h"
#include "net/local_addresses.h"
#include "net/name_lookup.h"
#include "net/reachable_networks.h"
#include "test/unit/init/node_options_fixture.h"

namespace {

constexpr Network PEER_NETWORKS[]{NET_IPV4, NET_IPV6, NET_ONION, NET_I2P, NET_CJDNS};

class NetworkOptionsTest : public NodeOptionsTest
{
protected:
    // What the user is told, or else the networks that can be reached.
    std::string Apply(const std::string& line)
    {
        args.WithSettings([](common::SettingsLayers& layers) { layers = {}; });
        messages.clear();
        for (const Network network : PEER_NETWORKS) g_reachable_networks.Add(network);
        // With -dns=0 names are not looked up, so "a.name" is refused at once and no case waits
        // for a resolver.
        EXPECT_EQ(Parse("-dns=0 " + line), "");
        const bool applied = ApplyNetworkOptions(args);
        // A refusal must say something and a success must be silent, which lets one string carry
        // both outcomes.
        EXPECT_EQ(applied, messages.empty());
        if (!messages.empty()) return messages;
        std::string reachable;
        for (const Network network : PEER_NETWORKS) {
            if (g_reachable_networks.Contains(network)) reachable += GetNetworkName(network) + " ";
        }
        return reachable;
    }
};

TEST_F(NetworkOptionsTest, OptionsChooseTheNetworksTogether)
{
    // A -proxy serves onion too unless -onion=0 forbids it, cjdns needs -cjdnsreachable, and
    // several -onlynet add up. With -onlynet=onion and no proxy the answer is empty but not a
    // refusal, as the Tor controller may still supply one; -listenonion=0 closes that way and the
    // start is refused. For i2p alone only an explicit -dnsseed=1 is a conflict.
    const struct {
        const char* line;
        const char* answer;
    } cases[]{
        // The Tor controller brings onion back.
        {"", "ipv4 ipv6 i2p "},
        {"-proxy=0", "ipv4 ipv6 i2p "},
        {"-proxy=127.0.0.1", "ipv4 ipv6 onion i2p "},
        {"-proxy=127.0.0.1 -onion=0", "ipv4 ipv6 i2p "},
        {"-onion=127.0.0.1:9050 -cjdnsreachable", "ipv4 ipv6 onion i2p cjdns "},
        {"-onlynet=ipv6 -onlynet=i2p", "ipv6 i2p "},
        {"-onlynet=onion -proxy=127.0.0.1", "onion "},
        {"-onlynet=onion", ""},
        {"-onlynet=onion -proxy=127.0.0.1 -onion=0",
         "Outbound connections restricted to Tor (-onlynet=onion) but the proxy for reaching the Tor network "
         "is explicitly forbidden: -onion=0"},
        {"-onlynet=onion -listenonion=0",
         "Outbound connections restricted to Tor (-onlynet=onion) but the proxy for reaching the Tor network "
         "is not provided: none of -proxy, -onion or -listenonion is given"},
        {"-onlynet=cjdns -cjdnsreachable", "cjdns "},
        {"-onlynet=cjdns", "Outbound connections restricted to CJDNS (-onlynet=cjdns) but -cjdnsreachable is "
                           "not provided"},
        {"-onlynet=ipv5", "Unknown network specified in -onlynet: 'ipv5'"},
        {"-onlynet=i2p -dnsseed=1", "Incompatible options: -dnsseed=1 was explicitly specified, but -onlynet "
                                    "forbids connections to IPv4/IPv6"},
        {"-onlynet=i2p", "i2p "},
        {"-proxy=a.name", "Invalid -proxy address or hostname: 'a.name'"},
        {"-onion=a.name", "Invalid -onion address or hostname: 'a.name'"},
        {"-externalip=a.name", "Cannot resolve -externalip address: 'a.name'"},
        {"-bind=127.0.0.1:0=onion", "Invalid port specified in -bind: '127.0.0.1:0=onion'"},
        {"-bind=127.0.0.1:1=onion", "ipv4 ipv6 i2p "},
    };
    for (const auto& [line, answer] : cases) EXPECT_EQ(Apply(line), answer) << line;
}

TEST_F(NetworkOptionsTest, TheFirstOptionThatNamesAPortForAllIsAdvertised)
{
    SelectChainParams(ChainType::REGTEST);
    const std::string port = "-port=5";
    // A port in -bind goes before one in -whitebind, and that before -port: the last case gives 8,
    // not 7 or 5. A -bind without a port is passed over, and so is a -whitebind with noban. With
    // no option the default of regtest holds.
    const struct {
        std::string line;
        uint16_t port;
    } cases[]{
        {"", 18448},
        {port, 5},
        {port + " -whitebind=noban@1.2.3.4:6", 5},
        {port + " -whitebind=relay@1.2.3.4:7", 7},
        {port + " -whitebind=relay@1.2.3.4:7 -bind=1.2.3.4", 7},
        {port + " -whitebind=relay@1.2.3.4:7 -bind=1.2.3.4:8", 8},
    };
    for (const auto& [line, expected] : cases) {
        Apply(line);
        EXPECT_EQ(g_listen_port, expected) << line;
    }
}

TEST_F(NetworkOptionsTest, UserAgentTakesHarmlessCommentsUpTo256Characters)
{
    Apply("-uacomment=first -uacomment=second");
    EXPECT_EQ(g_user_agent, "/Quorvane:2.1.0(first; second)/");
    // Parentheses enclose the comments in the user agent, so a comment may not bring its own.
    EXPECT_EQ(Apply("-uacomment=(x)"), "User Agent comment ((x)) contains unsafe characters.");
    // "/Quorvane:2.1.0(" and ")/" take 18 of them.
    EXPECT_EQ(Apply("-uacomment=" + std::string(238, 'x')), "ipv4 ipv6 i2p ");
    // The 238 characters above make 256 with the fixed part and just fit; 239 make 257, one too
    // many.
    EXPECT_EQ(
        Apply("-uacomment=" + std::string(239, 'x')),
        "Total length of network version string (257) exceeds maximum length (256). Reduce the number or "
        "size of uacomments.");
}

} // namespace
