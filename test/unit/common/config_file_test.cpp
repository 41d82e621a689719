/*
 * Checks how configuration text and files become settings of the fixture's ArgsManager, and which
 * message a refusal gives. Text goes straight through ReadConfig; files are written to the
 * fixture's folder, and ReadFiles loads them from where the parsed command line points. The
 * command line must therefore be parsed first. It stays in force over repeated reads, while a new
 * read drops what the former one took from the files.
 */
#include "common/config_file.h"
#include "test/unit/common/options_fixture.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;
using testing::internal::CaptureStderr;
using testing::internal::GetCapturedStderr;

class ConfigFileTest : public OptionsFixture
{
protected:
    // Gives the error, or nothing.
    std::string ReadFiles()
    {
        std::string error;
        const bool accepted = m_args.ReadConfigFiles(error, /*ignore_invalid_keys=*/true);
        // Acceptance and an empty message have to go together, so callers can judge a read by the
        // returned string alone.
        EXPECT_EQ(accepted, error.empty());
        return error;
    }
};

TEST_F(ConfigFileTest, LinesBecomeSettings)
{
    // The blank after the byte order mark also ends the hex escape, which would otherwise take in
    // the letter a. The quotes stay part of the value. [] returns to the unnamed section, so
    // a=empty joins the first a.
    EXPECT_EQ(ReadConfig("\xef\xbb\xbf a \t= \"x y\" # why\r\n"
                         "# rpcpassword=1\r\n"
                         "regtest.a=r\n"
                         "[]\n"
                         "a=empty\n"
                         "[test]\n"
                         "port=1\n"
                         "main.port=2\n"
                         "[ main ]\n"
                         "a=last",
                         /*ignore_invalid_keys=*/true),
              "");
    m_args.WithSettings([](common::SettingsLayers& layers) {
        EXPECT_EQ(UniValue{layers.config_file[""]["a"]}.Write(), R"(["\"x y\"","empty"])");
        EXPECT_EQ(UniValue{layers.config_file["regtest"]["a"]}.Write(), R"(["r"])");
        EXPECT_EQ(UniValue{layers.config_file["test"]["port"]}.Write(), R"(["1"])");
        EXPECT_EQ(UniValue{layers.config_file[" main "]["a"]}.Write(), R"(["last"])");
    });
    std::vector<std::string> unknown;
    for (const ConfigSectionRecord& record : m_args.UnknownConfigSections()) {
        unknown.push_back(record.section_name + ":" + record.file_name + ":" +
                          std::to_string(record.line_number));
    }
    EXPECT_EQ(unknown, (std::vector<std::string>{":test.conf:4", "test:test.conf:6", "test.main:test.conf:8",
                                                 " main :test.conf:9"}));
}

TEST_F(ConfigFileTest, BadLinesAreNamed)
{
    const struct {
        const char* text;
        const char* error;
    } cases[]{
        {"\n# x\n\n-a=1\n",
         "parse error on line 4: -a=1, options in configuration file must be specified without "
         "leading -"},
        {"noa\n",
         "parse error on line 1: noa, if you intended to specify a negated option, use noa=1 instead"},
        {"node\n",
         "parse error on line 1: node, if you intended to specify a negated option, use node=1 instead"},
        {"[main\n", "parse error on line 1: [main"},
        {"rpcpassword hunter2\n", "parse error on line 1: rpcpassword"},
        {"-rpcauth=me:1$2\n",
         "parse error on line 1: -rpcauth, options in configuration file must be specified "
         "without leading -"},
        {"rpcpassword=a#b\n",
         "parse error on line 1, using # in rpcpassword can be ambiguous and should be avoided"},
        {"noconf=1\n",
         "conf cannot be set in the configuration file; use includeconf= if you want to include "
         "additional config files"},
        {"main.nosuch=1\n", "Invalid configuration value main.nosuch"},
        {"nostrict=1\n", "Negating of -strict is meaningless and therefore forbidden"},
    };
    for (const auto& [text, error] : cases) EXPECT_EQ(ReadConfig(text), error) << text;
    EXPECT_EQ(ReadConfig("nosuch=1\na=1\n", /*ignore_invalid_keys=*/true), "");
    EXPECT_EQ(m_args.OptionString("-a"), "1");
}

TEST_F(ConfigFileTest, IncludesComeFromTheNetworkSectionFirst)
{
    // noincludeconf=1 drops the "gone" before it, a missing file that would fail the read, and
    // keeps the "a" after it. regtest=1 selects the network whose section names b.
    WriteFile("quorvane.conf", "regtest=1\nincludeconf=gone\nnoincludeconf=1\nincludeconf=a\n"
                               "[regtest]\nincludeconf=b\n");
    WriteFile("a", "a=from a\nincludeconf=nested\n");
    WriteFile("b", "a=from b\n[regtest]\nincludeconf=deeper\n");
    ParseInFolder();
    CaptureStderr();
    EXPECT_EQ(ReadFiles(), "");
    EXPECT_EQ(GetCapturedStderr(),
              "warning: -includeconf cannot be used from included files; ignoring -includeconf=deeper\n"
              "warning: -includeconf cannot be used from included files; ignoring -includeconf=nested\n");
    EXPECT_EQ(m_args.OptionStrings("-a"), (std::vector<std::string>{"from b", "from a"}));
    EXPECT_EQ(m_args.GetConfigFilePath(), m_folder / "quorvane.conf");

    // A negation on the command line overrides the includes in the file, so neither a nor b is
    // read.
    ParseInFolder("-noincludeconf");
    EXPECT_EQ(ReadFiles(), "");
    EXPECT_FALSE(m_args.IsOptionSet("-a"));
}

TEST_F(ConfigFileTest, MissingFilesMatterOnlyWhenNamed)
{
    const std::string folder = m_folder.string();
    ParseInFolder();
    EXPECT_EQ(ReadFiles(), "");
    ParseInFolder("-conf=other.conf");
    EXPECT_EQ(ReadFiles(), "specified config file \"" + folder + "/other.conf\" could not be opened.");
    ParseInFolder("-conf=" + folder);
    EXPECT_EQ(ReadFiles(), "Config file \"" + folder + "\" is a directory.");
    ParseInFolder("-conf=/proc/self/mem"); // opens, and fails at the first byte
    EXPECT_EQ(ReadFiles(), "config file \"/proc/self/mem\" could not be read to its end.");

    ParseInFolder();
    WriteFile("quorvane.conf", "includeconf=.\n");
    EXPECT_THAT(ReadFiles(), HasSubstr("Included config file \""));
    WriteFile("quorvane.conf", "includeconf=gone\n");
    EXPECT_EQ(ReadFiles(), "Failed to include configuration file gone");
    // The file with the broken include is still there, but -noconf passes it over and leaves the
    // path empty.
    ParseInFolder("-noconf");
    EXPECT_EQ(ReadFiles(), "");
    EXPECT_EQ(m_args.GetConfigFilePath(), "");
}

TEST_F(ConfigFileTest, DataDirectoryOfTheFileCountsAfterwards)
{
    WriteFile("first.conf", "datadir=" + (m_folder / "gone").string() + "\n");
    // The command line must not give -datadir here, since it would win over the one in the file.
    Parse("-conf=" + (m_folder / "first.conf").string());
    EXPECT_EQ(ReadFiles(),
              "specified data directory \"" + (m_folder / "gone").string() + "\" does not exist.");
    std::filesystem::create_directory(m_folder / "gone");
    // The failure is not kept: the same command line is accepted once the folder exists.
    EXPECT_EQ(ReadFiles(), "");
    EXPECT_EQ(m_args.DataDirectory(false), m_folder / "gone");
}

} // namespace
