/*
 * Checks how command-line options become network parameters, and which error text a bad option
 * gives. Complaint registers the options, parses them and builds the parameters, then returns the
 * text of the exception or an empty string, so a table of options and complaints covers good and
 * bad input alike. The last test goes the other way, from message start bytes to a network.
 */
#include "kernel/chain_selection.h"

#include "common/args.h"
#include "common/base_params.h"

#include <gtest/gtest.h>

#include <stdexcept>
#include <string>
#include <vector>

namespace {

// What building the network's parameters with these options says; empty when it works.
std::string Complaint(ChainType chain, std::vector<const char*> options)
{
    // A new manager for each call keeps the options of one case out of the next.
    ArgsManager args;
    AddChainSelectionOptions(args);
    // A command line begins with the program's name, so the first option must not stand in that
    // place.
    options.insert(options.begin(), "program");
    std::string error;
    // Parsing has to succeed even for bad values, because the complaints under test come from
    // building the parameters.
    EXPECT_TRUE(args.ParseCommandLine(static_cast<int>(options.size()), options.data(), error)) << error;
    try {
        MakeChainParams(args, chain);
        return "";
    } catch (const std::runtime_error& exception) {
        return exception.what();
    }
}

} // namespace

TEST(ChainSelection, OptionsOfTestNetworksAreChecked)
{
    constexpr const char* malformed =
        "Version bits parameters malformed, expecting deployment:start:end[:min_activation_height]";
    // Heights are tried at their edges: 0 passes, while -1 and 2147483647, the largest 32-bit
    // integer, are refused. -vbparams takes three or four parts, so two and five are both
    // malformed; with the right count, the first bad part is named. The largest 64-bit integer is
    // still a good end time.
    struct {
        const char* option;
        std::string complaint;
    } const cases[]{
        {"-testactivationheight=segwit@0", ""},
        {"-testactivationheight=segwit@-1",
         "Invalid height value (segwit@-1) for -testactivationheight=name@height."},
        {"-testactivationheight=segwit@2147483647",
         "Invalid height value (segwit@2147483647) for -testactivationheight=name@height."},
        {"-testactivationheight=segwit", "Invalid format (segwit) for -testactivationheight=name@height."},
        {"-testactivationheight=bip16@5", "Invalid name (bip16@5) for -testactivationheight=name@height."},
        {"-vbparams=taproot:0:9223372036854775807", ""},
        {"-vbparams=taproot:0", malformed},
        {"-vbparams=taproot:0:1:2:3", malformed},
        {"-vbparams=taproot:x:1", "Invalid nStartTime (x)"},
        {"-vbparams=taproot:0:1:y", "Invalid min_activation_height (y)"},
        {"-vbparams=foo:0:1", "Invalid deployment (foo)"},
        {"-zeip3supplycap=0", ""},
        {"-zeip3supplycap=1.5", "Invalid -zeip3supplycap=1.5 (quarks, >= 0)"},
        {"-zeip3activationheight=-1", "Invalid -zeip3activationheight=-1 (height, >= 0)"},
    };
    for (const auto& test : cases)
        EXPECT_EQ(Complaint(ChainType::REGTEST, {test.option}), test.complaint) << test.option;

    EXPECT_EQ(Complaint(ChainType::SIGNET, {"-signetchallenge=51"}), "");
    EXPECT_EQ(Complaint(ChainType::SIGNET, {"-signetchallenge=zz"}),
              "-signetchallenge must be hex, not 'zz'.");
    // A repeated challenge is refused, though each value is good by itself.
    EXPECT_EQ(Complaint(ChainType::SIGNET, {"-signetchallenge=51", "-signetchallenge=52"}),
              "-signetchallenge cannot be multiple values.");
}

TEST(ChainSelection, NetworksAreFoundByTheirFirstBytes)
{
    EXPECT_EQ(FindNetworkByMessageStart({0xd3, 0xad, 0xc0, 0xde}), ChainType::MAIN);
    EXPECT_EQ(FindNetworkByMessageStart({0xfb, 0xbb, 0xb6, 0xdb}), ChainType::REGTEST);
    EXPECT_EQ(FindNetworkByMessageStart({0x51, 0x52, 0x54, 0x35}), ChainType::TESTNET5);
    // The bytes of signet depend on its challenge, so they are taken from the default parameters.
    EXPECT_EQ(FindNetworkByMessageStart(MakeSigNetParams({})->messageStart), ChainType::SIGNET);
    // Unknown bytes give no network, not a default one.
    EXPECT_EQ(FindNetworkByMessageStart({1, 2, 3, 4}), std::nullopt);
}
