/*
 * Gives ArgsManager options from command lines, config text, stored settings and forced values,
 * and checks what its lookups, help text and log make of them. Parse returns the error text, empty
 * on success, and each call replaces the command line of the one before. Many tests run a table of
 * cases on the same manager, so whatever else a case changes has to be reset or overwritten by the
 * next.
 */
#include "test/unit/common/options_fixture.h"

#include "logging/logger.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;
using testing::Not;

class ArgsTest : public OptionsFixture
{
};

TEST_F(ArgsTest, CommandLineBecomesSettings)
{
    // Names are folded to lower case but values are not. A negation stores false, unless its own
    // value reads as zero: -noa=0 and -noa=abc both give true. A lone "-" ends the options, so the
    // -a=2 after it is not read.
    const struct {
        const char* line;
        const char* value;
    } cases[]{
        {"-A=Bar", R"("Bar")"}, {"/a=1", R"("1")"},     {"--a=1", R"("1")"},  {"-a", R"("")"},
        {"-a=", R"("")"},       {"-a=b=c", R"("b=c")"}, {"-noa", "false"},    {"-noa=1", "false"},
        {"-noa=", "false"},     {"-noa=0", "true"},     {"-noa=abc", "true"}, {"-a=1 - -a=2", R"("1")"},
        {"", "null"},
    };
    for (const auto& [line, value] : cases) {
        EXPECT_EQ(Parse(line), "") << line;
        // The JSON form tells the boolean false of a negation from a text, and null from an empty
        // value.
        EXPECT_EQ(m_args.EffectiveSetting("-a").Write(), value) << line;
    }
}

TEST_F(ArgsTest, CommandLineErrorsNameTheArgument)
{
    // The message repeats the argument as it was typed. An empty value is still a value, so
    // -strict= passes where -strict does not. A negation after -includeconf cancels it, but one
    // before it does not.
    const struct {
        const char* line;
        const char* error;
    } cases[]{
        {"-Nosuch=X", "Invalid parameter -Nosuch=X"},
        {"-regtest.port=1", "Invalid parameter -regtest.port=1"},
        {"--", "Invalid parameter --"},
        {"-nostrict", "Negating of -strict is meaningless and therefore forbidden"},
        {"-strict", "Can not set -strict with no value. Please specify value with -strict=value."},
        {"-includeconf=a.conf", "-includeconf cannot be used from commandline; -includeconf=\"a.conf\""},
        {"-noincludeconf -includeconf=b", "-includeconf cannot be used from commandline; -includeconf=\"b\""},
        {"-includeconf=a.conf -noincludeconf", ""},
        {"-strict=", ""},
    };
    for (const auto& [line, error] : cases) EXPECT_EQ(Parse(line), error) << line;
}

TEST_F(ArgsTest, WordsAreACommandAndItsArguments)
{
    // The first word ends the options, so -Y is an argument and keeps its case. As no commands are
    // registered, the verb stays empty and the first word is an argument as well.
    EXPECT_EQ(Parse("-a getblock 12 -Y"), "");
    EXPECT_EQ(m_args.SelectedCommand()->verb, "");
    EXPECT_EQ(m_args.SelectedCommand()->arguments, (std::vector<std::string>{"getblock", "12", "-Y"}));

    ArgsManager tool;
    tool.AddCommand("info", "Show");
    EXPECT_FALSE(tool.SelectedCommand());
    // Once commands are registered, the first word must be one of them. Its case is ignored, while
    // the arguments after it keep theirs.
    EXPECT_EQ(Parse(tool, "Other=1"), "Invalid command 'Other=1'");
    EXPECT_EQ(Parse(tool, "INFO Extra"), "");
    EXPECT_EQ(tool.SelectedCommand()->verb, "info");
    EXPECT_EQ(tool.SelectedCommand()->arguments, std::vector<std::string>{"Extra"});
}

TEST_F(ArgsTest, TextsReadAsNumbersAndFlags)
{
    // Reading skips leading spaces, stops at the first character that does not fit and is held at
    // the limits of 64 bits. As a flag, an empty text is true, and other texts are true if their
    // number is not 0.
    const struct {
        const char* text;
        int64_t number;
        bool flag;
    } cases[]{
        {"", 0, true},
        {"1", 1, true},
        {" 12 ", 12, true},
        {"+3", 3, true},
        {"-1", -1, true},
        {"1abc", 1, true},
        {"0", 0, false},
        {"abc", 0, false},
        {"+-5", 0, false},
        {"2.5", 2, true},
        {"99999999999999999999", INT64_MAX, true},
        {"-99999999999999999999", INT64_MIN, true},
    };
    for (const auto& [text, number, flag] : cases) {
        m_args.ForceOption("-a", text);
        EXPECT_EQ(m_args.OptionInt("-a", 5), number) << text;
        // The default is the opposite of the expected flag, so an answer that merely returned the
        // default would fail.
        EXPECT_EQ(m_args.OptionBool("-a", !flag), flag) << text;
        EXPECT_EQ(m_args.OptionString("-a"), text);
    }
}

TEST_F(ArgsTest, StoredJsonKeepsItsKind)
{
    // A stored number is not read like a text: "2.5" gave 2 above, but the number 2.50 is refused
    // as an integer and as a flag. As a string it keeps its digits, including the last zero.
    m_args.WithSettings(
        [](common::SettingsLayers& layers) { layers.rw_settings["a"] = UniValue::Number("2.50"); });
    EXPECT_EQ(m_args.OptionString("-a"), "2.50");
    EXPECT_THROW(m_args.OptionInt("-a"), std::runtime_error);
    EXPECT_THROW(m_args.OptionBool("-a"), UniValue::type_error);
    EXPECT_THROW(m_args.OptionStrings("-a"), UniValue::type_error);
}

TEST_F(ArgsTest, NegatedOptionsAreSet)
{
    Parse("-noa");
    EXPECT_TRUE(m_args.IsOptionSet("-a"));
    EXPECT_TRUE(m_args.IsOptionNegated("-a"));
    // A negation counts as set, so the flag is refused and -a stays negated. By contrast, -a=0 is
    // an ordinary value and no negation.
    EXPECT_FALSE(m_args.SetFlagIfUnset("-a", true));
    Parse("-a=0");
    EXPECT_FALSE(m_args.IsOptionNegated("-a"));
    Parse("");
    EXPECT_TRUE(m_args.SetFlagIfUnset("-a", true));
    EXPECT_EQ(m_args.OptionString("-a"), "1");
}

TEST_F(ArgsTest, OneNetworkIsChosen)
{
    // A null name means that the choice must throw, as when two networks are named, even from
    // different sources. -regtest=0 does not count as naming one, and -noregtest does not override
    // regtest=1 in the config.
    const struct {
        const char* line;
        const char* config;
        const char* name;
    } cases[]{
        {"", "", "main"},
        {"-testnet5", "", "testnet5"},
        {"-regtest=0 -signet", "", "signet"},
        {"-chain=regtest", "", "regtest"},
        {"-chain=foo", "", "foo"},
        {"-nochain", "", "0"},
        {"", "regtest=1\n", "regtest"},
        {"-noregtest", "regtest=1\n", "regtest"},
        {"-regtest -chain=main", "", nullptr},
        {"-signet", "testnet5=1\n", nullptr},
    };
    for (const auto& [line, config, name] : cases) {
        // Clears all layers, so that the config of one case does not reach the next.
        m_args.WithSettings([](common::SettingsLayers& layers) { layers = {}; });
        Parse(line);
        ReadConfig(config);
        if (name) {
            EXPECT_EQ(m_args.SelectedChainName(), name) << line << config;
        } else {
            EXPECT_THROW(m_args.ChainChoice(), std::runtime_error) << line << config;
        }
    }
    Parse("-chain=foo");
    ReadConfig("");
    m_args.WithSettings([](common::SettingsLayers& layers) { layers.config_file = {}; });
    // An unknown name is handed out as text, as the table shows for foo, but cannot be turned into
    // a chain.
    EXPECT_THROW(m_args.SelectedChain(), std::runtime_error);
}

TEST_F(ArgsTest, OneClientCommandAtMost)
{
    m_args.AddArg("-netinfo", "", ArgsManager::ANY_VALUE, OptionCategory::ClientCommands);
    m_args.AddArg("-getinfo", "", ArgsManager::ANY_VALUE, OptionCategory::ClientCommands);
    Parse("-netinfo");
    EXPECT_NO_THROW(m_args.CheckSingleClientCommand());
    Parse("-netinfo -getinfo");
    try {
        m_args.CheckSingleClientCommand();
        FAIL();
    } catch (const std::runtime_error& error) {
        // The names come sorted, not in the order they were typed.
        EXPECT_STREQ(error.what(), "Only one of -getinfo, -netinfo may be specified.");
    }
}

TEST_F(ArgsTest, HelpListsGroupsAndWrapsTexts)
{
    ArgsManager args;
    args.RegisterHelpOptions();
    args.AddArg("-help-debug", "More help", ArgsManager::ANY_VALUE, OptionCategory::Debugging);
    args.AddArg("-datadir=<dir>", "Specify data directory", ArgsManager::ANY_VALUE, OptionCategory::General);
    // Marked for debug help, so it is listed only once -help-debug is given, which also counts as
    // a request for help.
    args.AddArg("-rare", "Rarely used", ArgsManager::DEBUG_HELP, OptionCategory::WalletDebug);
    const std::string general = "Options:\n\n"
                                "  -datadir=<dir>\n       Specify data directory\n\n"
                                "  -help\n       Print this help message and exit (also -h or -?)\n\n";
    const std::string debugging = "Debugging/Testing options:\n\n  -help-debug\n       More help\n\n";
    EXPECT_EQ(args.HelpText(), general + debugging);
    EXPECT_FALSE(args.IsHelpRequested());
    Parse(args, "-help-debug");
    EXPECT_TRUE(args.IsHelpRequested());
    EXPECT_EQ(args.HelpText(),
              general + "Wallet debugging/testing options:\n\n  -rare\n       Rarely used\n\n" + debugging);
    // The 70 letters and " b" make 72 characters and fit on the line; " c" would make 74 and moves
    // to the next.
    EXPECT_EQ(FormatHelpOption("-x", std::string(70, 'a') + " b c"),
              "  -x\n       " + std::string(70, 'a') + " b\n       c\n\n");
}

TEST_F(ArgsTest, LogShowsOptionsButNoSecrets)
{
    LogManager& log = GlobalLog();
    // Messages are held back until StartLogging, so the path and the format can be set first.
    // Timestamps are off because whole lines are compared.
    log.ResetToBuffering();
    log.m_to_file = true;
    log.m_show_timestamps = false;
    log.m_file_path = m_folder / "debug.log";
    Parse("-a=1 -a=2 -noport -secret=hidden -nosecret=hidden");
    ReadConfig("secret=hidden\nb=1\n[test]\na=\"x\"\n", /*ignore_invalid_keys=*/true);
    m_args.WithSettings([](common::SettingsLayers& layers) {
        layers.rw_settings = {{"a", UniValue{3}}, {"secret", UniValue{"hidden"}}};
    });
    m_args.LogArgs();
    ASSERT_TRUE(log.StartLogging());
    // Puts the shared logger back into buffering before the file is read.
    log.ResetToBuffering();
    const std::string text = ReadFile("debug.log");
    EXPECT_THAT(text, HasSubstr("Config file arg: secret=****\nConfig file arg: [test] a=\"\\\"x\\\"\"\n"
                                "Setting file arg: a = 3\nSetting file arg: secret = ****\n"
                                "Command-line arg: a=\"1\"\nCommand-line arg: a=\"2\"\n"
                                "Command-line arg: port=false\nCommand-line arg: secret=****\n"));
    // Looks through the whole log, so a secret from any of the three sources would be found
    // wherever it was written.
    EXPECT_THAT(text, Not(HasSubstr("hidden")));
}

TEST_F(ArgsTest, RegistrationRefusesTheSameNameTwiceInOneGroup)
{
    // The fixture already has -a in another group. The same name is allowed in a second group, but
    // the lookup keeps answering with the flags of the first.
    m_args.AddArg("-a", "", ArgsManager::DEBUG_HELP, OptionCategory::Ui);
    EXPECT_EQ(m_args.OptionFlags("-a"), ArgsManager::ANY_VALUE);
    EXPECT_EQ(m_args.OptionFlags("a"), std::nullopt);
    // The name ends at "=", so -a=<b> collides with the -a just added to this group. The death
    // test runs the call in a child process, and the manager here is not touched.
    EXPECT_DEATH(m_args.AddArg("-a=<b>", "", ArgsManager::ANY_VALUE, OptionCategory::Ui), "inserted");
}

} // namespace
