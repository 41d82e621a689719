/*
 * Runs InitParameterInteraction and checks the values it derives for options that the user left
 * open. They land in the forced layer, so the first test reads only that layer and tells them
 * apart from what was typed. The second test follows a stored setting that is renamed in the
 * settings file itself.
 */
#include "init/option_interactions.h"

#include "test/unit/init/node_options_fixture.h"

namespace {

// The options whose value is derived from others.
constexpr const char* DERIVED[]{"listen",     "dnsseed",           "natpmp",        "discover", "listenonion",
                                "maxmempool", "i2pacceptincoming", "whitelistrelay"};

} // namespace

TEST_F(NodeOptionsTest, OpenOptionsFollowTheOthers)
{
    // An explicit option is not overridden: with -listen=1 a -connect, proxy or connection limit
    // no longer derives listen=0 or what would follow from it. A -bind derives listen=1 even
    // beside -connect. With -onlynet, dnsseed=0 follows only if no IP network is named. A larger
    // -limitdescendantsize raises the derived maxmempool, here from 40 to 41.
    const struct {
        const char* line;
        const char* derived;
    } cases[]{
        {"", ""},
        {"-connect=1.2.3.4", "listen=0 dnsseed=0 natpmp=0 discover=0 listenonion=0 i2pacceptincoming=0"},
        {"-noconnect -listen=1", "dnsseed=0"},
        {"-maxconnections=0 -listen=1", "dnsseed=0"},
        {"-bind=0.0.0.0 -connect=1.2.3.4", "listen=1 dnsseed=0"},
        {"-proxy=0", ""},
        {"-proxy=127.0.0.1:9050", "listen=0 natpmp=0 discover=0 listenonion=0 i2pacceptincoming=0"},
        {"-proxy=127.0.0.1:9050 -listen=1 -discover=1", "natpmp=0"},
        {"-externalip=1.2.3.4", "discover=0"},
        {"-onlynet=onion", "dnsseed=0"},
        {"-onlynet=onion -onlynet=ipv4", ""},
        // The least that the mempool accepts.
        {"-blocksonly", "maxmempool=40 whitelistrelay=0"},
        {"-blocksonly -limitdescendantsize=1010", "maxmempool=41 whitelistrelay=0"},
        {"-blocksonly -maxmempool=300 -whitelistforcerelay", "whitelistrelay=0"},
        {"-whitelistforcerelay", "whitelistrelay=1"},
        {"-upnp=1", "natpmp=1"},
        {"-upnp=1 -natpmp=0", ""},
    };
    for (const auto& [line, derived] : cases) {
        // This empties the forced layer too, or values derived for one case would be found again
        // in the next.
        args.WithSettings([](common::SettingsLayers& layers) { layers = {}; });
        ASSERT_EQ(Parse(line), "");
        InitParameterInteraction(args);
        std::string found;
        args.WithSettings([&](const common::SettingsLayers& layers) {
            // The found options are listed in the order of this table, whatever their order on the
            // command line, so the expected texts must keep to it.
            for (const char* name : DERIVED) {
                const UniValue* value = common::FindNamedEntry(layers.forced, name);
                if (value) found += (found.empty() ? "" : " ") + std::string{name} + "=" + value->get_str();
            }
        });
        EXPECT_EQ(found, derived) << line;
    }
}

TEST_F(NodeOptionsTest, TheObsoleteUpnpSettingBecomesNatpmp)
{
    ASSERT_EQ(Parse("-settings=" + (directory.Path() / "settings.json").string()), "");
    // A stored natpmp wins over upnp: false stays false although upnp is true. The old name is
    // gone from the file in both cases.
    for (const auto& [before, after] :
         {std::pair{R"({"upnp": true})", "true"}, std::pair{R"({"natpmp": false, "upnp": true})", "false"}}) {
        WriteFile("settings.json", before);
        ASSERT_TRUE(args.ReadSettingsFile());
        InitParameterInteraction(args);
        const UniValue stored = UniValue::Parse(ReadFile("settings.json")).value();
        EXPECT_EQ(stored["natpmp"].Write(), after);
        EXPECT_EQ(stored.Find("upnp"), nullptr);
    }
}
