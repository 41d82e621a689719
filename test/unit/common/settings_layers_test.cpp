/*
 * Checks which source wins when an option is set in several places, and what the merged list of
 * its values holds. The sources are forced values, the command line, stored settings, the
 * network's section of the configuration and its default section. EffectiveSetting gives the
 * winner, List the merged values as JSON.
 */
#include "test/unit/common/options_fixture.h"

namespace {

class SettingsLayersTest : public OptionsFixture
{
protected:
    std::string List(std::string_view name) { return UniValue{m_args.EffectiveSettingsList(name)}.Write(); }
};

TEST_F(SettingsLayersTest, CommandLineAndConfigurationMerge)
{
    // The last value wins on the command line, the first in a configuration section. A negation
    // drops the values before it in its source. If it comes last on the command line, it hides the
    // configuration too; in -a=1 -noa -a=2 it does not, and x from the file still follows 2.
    const struct {
        const char* line;
        const char* config;
        const char* network;
        const char* value;
        const char* list;
    } cases[]{
        {"-a=1 -a=2", "", "main", R"("2")", R"(["1","2"])"},
        {"", "a=1\na=2\n", "main", R"("1")", R"(["1","2"])"},
        {"", "a=1\nnoa=1\na=2\na=3\n", "main", R"("2")", R"(["2","3"])"},
        {"-noa", "a=1\n", "main", "false", "[]"},
        {"-noa -a=5", "", "main", R"("5")", R"(["5"])"},
        {"-a=5 -noa", "a=1\n", "main", "false", "[]"},
        {"-a=1 -noa -a=2", "a=x\n", "main", R"("2")", R"(["2","x"])"},
        {"-a=1 -a=2", "a=x\n", "main", R"("2")", R"(["1","2","x"])"},
        {"", "a=d\n[signet]\na=s\n", "signet", R"("s")", R"(["s","d"])"},
        {"", "a=d\n[signet]\na=s\n", "", R"("d")", R"(["d"])"},
        {"", "a=d\n[signet]\nnoa=1\n", "signet", "false", "[]"},
        {"-a=1", "a=d\n[signet]\nnoa=1\n", "signet", R"("1")", R"(["1","d"])"},
        {"", "", "main", "null", "[]"},
    };
    for (const auto& [line, config, network, value, list] : cases) {
        // All rows share m_args, so the layers of the previous row are emptied first.
        m_args.WithSettings([](common::SettingsLayers& layers) { layers = {}; });
        m_args.SetActiveNetwork(network);
        Parse(line);
        ReadConfig(config);
        EXPECT_EQ(m_args.EffectiveSetting("-a").Write(), value) << line << "\n" << config;
        EXPECT_EQ(List("-a"), list) << line << "\n" << config;
    }
}

TEST_F(SettingsLayersTest, ForcedValuesComeFirstAndAreForgottenAtRestart)
{
    Parse("-a=w");
    ReadConfig("a=y\n");
    m_args.WithSettings([](common::SettingsLayers& layers) { layers.rw_settings["a"] = "x"; });
    m_args.ForceOption("-a", "v");
    EXPECT_EQ(m_args.OptionString("-a"), "v");
    // The forced v hides both w from the command line and the stored x, but y from the
    // configuration still follows.
    EXPECT_EQ(List("-a"), R"(["v","y"])");
    EXPECT_EQ(m_args.PersistentSetting("a").get_str(), "x");
    // A stored null is a value too, and hides the configuration's.
    m_args.WithSettings([](common::SettingsLayers& layers) { layers.rw_settings["a"] = {}; });
    EXPECT_TRUE(m_args.PersistentSetting("a").IsNull());
    m_args.WithSettings([](common::SettingsLayers& layers) {
        layers.forced = {};
        layers.command_line = {};
        // A stored array is spread by one level: w1 and ["w2"] become two entries, and the inner
        // array stays whole.
        layers.rw_settings["a"] = *UniValue::Parse(R"(["w1",["w2"]])");
    });
    EXPECT_EQ(List("-a"), R"(["w1",["w2"],"y"])");
}

TEST_F(SettingsLayersTest, NetworkOnlyOptionsIgnoreTheDefaultSection)
{
    ReadConfig("port=1\na=1\n");
    m_args.SetActiveNetwork("main");
    EXPECT_EQ(m_args.OptionInt("-port", 0), 1);
    EXPECT_TRUE(m_args.NetworkOnlyOptionsInDefaultSection().empty());
    m_args.SetActiveNetwork("signet");
    EXPECT_EQ(m_args.OptionInt("-port", 0), 0);
    EXPECT_EQ(m_args.NetworkOnlyOptionsInDefaultSection(), std::set<std::string>{"-port"});
    // A negation on the command line does not silence the report, whereas a value does.
    Parse("-noport");
    EXPECT_EQ(m_args.NetworkOnlyOptionsInDefaultSection(), std::set<std::string>{"-port"});
    Parse("-port=2");
    EXPECT_TRUE(m_args.NetworkOnlyOptionsInDefaultSection().empty());
    // A negation counts all the same.
    Parse("");
    // The network is still signet, which passes over port=1 in the default section but not this
    // negation.
    ReadConfig("noport=1\n");
    EXPECT_TRUE(m_args.IsOptionNegated("-port"));
}

} // namespace
