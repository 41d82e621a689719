/*
 * Passes command lines through AppInitParameterInteraction and checks whether the start is
 * refused, what the user is told and which globals are set. Validate makes one such run and folds
 * the outcome into a string: empty for a silent success, bare text for a warning, and a marked
 * text for a refusal. Configuration file entries and stored settings survive between runs, so a
 * test can prepare them before it calls Validate.
 */
#include "init/option_validation.h"

#include "common/setting_type_error.h"
#include "kernel/chain_selection.h"
#include "net/outbound_connect.h"
#include "test/unit/init/node_options_fixture.h"
#include "util/clock.h"

#include <gmock/gmock.h>

class OptionValidationTest : public NodeOptionsTest
{
protected:
    // A -mocktime changes the clock of the whole process; 0 gives the real time back to later
    // tests.
    ~OptionValidationTest() override { SetMockTime(0); }

    // What the user is told; "refused: " stands before the reason why the node does not start.
    std::string Validate(ChainType network, const std::string& line)
    {
        // Only the command line is dropped, as the other layers may hold what the test has
        // prepared.
        args.WithSettings([](common::SettingsLayers& layers) { layers.command_line.clear(); });
        messages.clear();
        g_enabled_block_filters.clear();
        EXPECT_EQ(Parse(line), "");
        SelectChainParams(network);
        // The network comes as an argument and not from the command line, so it has to be set for
        // the options as well as for the chain parameters. Paths cached for the network before
        // would otherwise remain in use.
        args.SetActiveNetwork(ChainTypeName(network));
        args.ResetCachedPaths();
        // The messages are passed by reference, so text added during the call is included
        // whichever operand is evaluated first.
        return (AppInitParameterInteraction(args) ? "" : "refused: ") + messages;
    }
};

TEST_F(OptionValidationTest, RefusesWhatDoesNotGoTogether)
{
    const std::string many_binds = [] {
        std::string line = "-bind=0.0.0.0";
        // Together with the first this makes 1016 binds. The 1025 descriptors required include 9
        // for other purposes, one more in all than the 1024 available.
        for (int i = 1; i < 1'016; ++i) line += " -bind=0.0.0.0";
        return line;
    }();
    // Limits are tried on both sides where it matters: a -blockmaxweight of 128000000 passes and
    // one more is refused, and a -blockreservedweight of 2000 passes while 1999 does not. The
    // highest mock time, 9223372036 seconds, is the last whole second that a signed 64-bit count
    // of nanoseconds can hold. An unknown -test value is only reported and does not stop the
    // start.
    const struct {
        std::string line;
        const char* answer;
    } cases[]{
        {"", ""},
        {"-blocksdir=/no/such", "refused: Specified blocks directory \"/no/such\" does not exist."},
        {"-blockfilterindex=basic -blockfilterindex=foo", "refused: Unknown -blockfilterindex value foo."},
        {"-peerblockfilters=1", "refused: Cannot set -peerblockfilters without -blockfilterindex."},
        {"-prune=550 -txindex=1", "refused: Prune mode is incompatible with -txindex."},
        {"-prune=550 -reindex-chainstate",
         "refused: Prune mode is incompatible with -reindex-chainstate. Use full -reindex instead."},
        {"-prune=550 -reindex", ""},
        {"-prune=549",
         "refused: Prune configured below the minimum of 550 MiB.  Please use a higher number."},
        {"-forcednsseed -dnsseed=0",
         "refused: Cannot set -forcednsseed to true when setting -dnsseed to false."},
        {"-bind=0.0.0.0 -listen=0", "refused: Cannot set -bind or -whitebind together with -listen=0"},
        {"-listen=0 -listenonion=1", "refused: Cannot set -listen=0 together with -listenonion=1"},
        {"-listen=0 -listenonion=0", ""},
        {"-maxconnections=-1", "refused: -maxconnections must be greater or equal than zero"},
        {many_binds, "refused: Not enough file descriptors available. 1024 available, 1025 required."},
        {"-debug=nosuch", "refused: Unsupported logging category -debug=nosuch."},
        {"-peertimeout=0", "refused: peertimeout must be a positive integer."},
        {"-blockmintxfee=abc", "refused: Invalid amount for -blockmintxfee=<amount>: 'abc'"},
        {"-blockmaxweight=128000000", ""},
        {"-blockmaxweight=128000001", "refused: Specified -blockmaxweight (128000001) exceeds consensus "
                                      "maximum block weight (128000000)"},
        {"-blockreservedweight=1999", "refused: Specified -blockreservedweight (1999) is lower than minimum "
                                      "safety value of (2000)"},
        {"-blockreservedweight=2000", ""},
        {"-mocktime=-1", "refused: Mocktime must be in the range [0, 9223372036], not -1."},
        {"-mocktime=9223372037", "refused: Mocktime must be in the range [0, 9223372036], not 9223372037."},
        {"-mocktime=9223372036", ""},
        {"-test=addrman", ""},
        {"-test=foo", "Unrecognised option \"foo\" provided in -test=<option>."},
        {"-minimumchainwork=x", "refused: Invalid minimum work specified (x), must be up to 64 hex digits"},
        {"-minrelaytxfee=x", "refused: Invalid amount for -minrelaytxfee=<amount>: 'x'"},
    };
    for (const auto& [line, answer] : cases) {
        // The case is cut to 100 characters, as the line with all the binds would fill the output.
        EXPECT_EQ(Validate(ChainType::REGTEST, line), answer) << line.substr(0, 100);
    }
    // The value passed above on regtest, so it is the network alone that is refused here.
    EXPECT_EQ(Validate(ChainType::MAIN, "-test=addrman"),
              "refused: -test=<option> can only be used with regtest");
}

TEST_F(OptionValidationTest, TakesOverWhatTheStartNeeds)
{
    EXPECT_EQ(Validate(ChainType::REGTEST,
                       "-maxconnections=2000 -timeout=0 -peertimeout=7 -blockfilterindex -peerblockfilters"),
              "Reducing -maxconnections from 2000 to 1014, because of system limitations.");
    EXPECT_EQ(g_usable_fds, 1'024);
    // Of the 1024 descriptors 10 are set aside for other uses, which leaves 1014 for connections.
    EXPECT_EQ(g_max_auto_connections, 1'014);
    // A -timeout of 0 is not taken over; the value falls back to 5000.
    EXPECT_EQ(g_connect_timeout.count(), 5'000);
    EXPECT_EQ(g_peer_connect_timeout.count(), 7);
    // Given without a value, -blockfilterindex enables the basic filter, and this in turn
    // satisfies -peerblockfilters.
    EXPECT_EQ(g_enabled_block_filters, std::set{BlockFilterType::BASIC});
    EXPECT_EQ(g_node_services, NODE_WITNESS | NODE_NETWORK_LIMITED | NODE_P2P_V2 | NODE_COMPACT_FILTERS);
}

// Their threads would take the whole process with them.
TEST_F(OptionValidationTest, MeetsStoredValuesOfAWrongTypeBeforeThreadsDo)
{
    for (const char* name :
         {"alertnotify", "persistmempool", "rpcdoccheck", "shutdownnotify", "stopafterblockimport"}) {
        args.WithSettings([&](common::SettingsLayers& layers) {
            // An object cannot be read as text, number or truth value, so whichever of these the
            // option expects, reading it throws. The layer is replaced as a whole, so each name is
            // tested alone.
            layers.rw_settings = {{name, UniValue::Object()}};
        });
        EXPECT_THROW(Validate(ChainType::REGTEST, ""), SettingTypeError) << name;
    }
}

TEST_F(OptionValidationTest, TheLongestPeerTimeoutMeansNever)
{
    EXPECT_EQ(Validate(ChainType::REGTEST, "-peertimeout=9223372036854775807"), "");
    // The largest 64-bit number of seconds would overflow when added to a time, so a century
    // stands in for it.
    EXPECT_EQ(g_peer_connect_timeout, std::chrono::years{100});
}

TEST_F(OptionValidationTest, SettingsInTheWrongSectionAreReported)
{
    // Both entries stand outside any section. That is enough on the main network, but on regtest
    // these two options have to be in [regtest], and both are named in one refusal.
    WriteFile("quorvane.conf", "addnode=1.2.3.4\nport=5\n");
    // Supplies the -datadir by which ReadConfigFiles finds the file in the temporary directory.
    ASSERT_EQ(Parse(""), "");
    std::string error;
    ASSERT_TRUE(args.ReadConfigFiles(error, true)) << error;
    EXPECT_EQ(Validate(ChainType::REGTEST, ""),
              "refused: Config setting for -addnode only applied on regtest network when in [regtest] "
              "section.\n"
              "Config setting for -port only applied on regtest network when in [regtest] section.\n");
    EXPECT_EQ(Validate(ChainType::MAIN, ""), "");

    WriteFile("quorvane.conf", "\n\n[foo]\n");
    ASSERT_TRUE(args.ReadConfigFiles(error, true)) << error;
    EXPECT_EQ(Validate(ChainType::REGTEST, ""),
              (directory.Path() / "quorvane.conf").string() + ":3 Section [foo] is not recognized.\n");
}
