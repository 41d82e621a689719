/*
 * Runs InitConfig on a temporary data directory and checks what it creates, what it refuses and in
 * which words. An empty result is success, while a failure carries a status, a message and, for
 * unreadable settings, details. Files are prepared before InitConfig reads them, and Parse must
 * come first too, since it points -datadir at the temporary directory. Where a test runs several
 * command lines, it empties the settings layers between them.
 */
#include "init/configuration.h"

#include "test/unit/init/node_options_fixture.h"
#include "util/paths.h"

#include <gmock/gmock.h>

namespace fs = std::filesystem;
using common::StartupConfigStatus;
using testing::EndsWith;
using testing::HasSubstr;
using testing::StartsWith;

TEST_F(NodeOptionsTest, TheFirstStartCreatesTheNetworksFolderAndTheSettingsFile)
{
    ASSERT_EQ(Parse("-regtest"), "");
    EXPECT_FALSE(InitConfig(args));
    EXPECT_TRUE(fs::is_directory(directory.Path() / "regtest/wallets"));
    EXPECT_THAT(ReadFile("regtest/settings.json"), StartsWith("{\n    \"_warning_\": "));
}

TEST_F(NodeOptionsTest, ADirectoryThatNoNodeHasUsedGetsAFolderForWallets)
{
    WriteFile("quorvane.conf", "");
    // Neither an empty configuration file nor lost+found counts as a trace of an earlier node, so
    // the wallets folder is still made.
    fs::create_directory(directory.Path() / "lost+found");
    ASSERT_EQ(Parse(""), "");
    EXPECT_FALSE(InitConfig(args));
    EXPECT_TRUE(fs::is_directory(directory.Path() / "wallets"));

    // Without it the wallets may lie in the directory itself, and would be missed.
    fs::remove(directory.Path() / "wallets");
    EXPECT_FALSE(InitConfig(args));
    EXPECT_FALSE(fs::exists(directory.Path() / "wallets"));
}

TEST_F(NodeOptionsTest, UnusableConfigurationsAreRefused)
{
    const struct {
        const char* line;
        const char* message;
    } cases[]{
        {"-datadir=/no/such", "Specified data directory \"/no/such\" does not exist."},
        {"-conf=missing.conf", "Error reading configuration file: specified config file \""},
        {"-regtest -signet", "Invalid combination of -regtest, -signet, -testnet5 and -chain."},
        {"-chain=foo", "Unknown chain foo."},
    };
    for (const auto& [line, message] : cases) {
        args.WithSettings([](common::SettingsLayers& layers) { layers = {}; });
        // Parse puts its own -datadir first. In the first case /no/such follows it, and the
        // message shows that the later one wins.
        ASSERT_EQ(Parse(line), "");
        const auto failure = InitConfig(args);
        ASSERT_TRUE(failure) << line;
        EXPECT_EQ(failure->status, StartupConfigStatus::ConfigFailed);
        // Only the beginning is compared, because the message for -conf goes on with a path that
        // differs from run to run.
        EXPECT_THAT(failure->message.untranslated, StartsWith(message));
    }
}

TEST_F(NodeOptionsTest, AConfigurationFileThatHasNoEffectIsReported)
{
    // The file is empty and still reported: that it exists in the data directory is enough.
    WriteFile("quorvane.conf", "");
    WriteFile("other.conf", "");
    ASSERT_EQ(Parse("-conf=other.conf"), "");
    const auto failure = InitConfig(args);
    ASSERT_TRUE(failure);
    const std::string folder = directory.Path().string();
    EXPECT_THAT(failure->message.untranslated,
                StartsWith("Data directory \"" + folder +
                           "\" contains a \"quorvane.conf\" file which is ignored, because a different "
                           "configuration file \"" +
                           folder +
                           "/other.conf\" from command line argument \"-conf=other.conf\" is being "
                           "used instead."));
    EXPECT_THAT(failure->message.untranslated,
                EndsWith("\n- Set allowignoredconf=1 option to treat this condition as a warning, not an "
                         "error."));

    // Three ways past the refusal: the condition is allowed, no configuration file is wanted, or
    // the path is another spelling of the default file, which then is not ignored at all.
    for (const char* line : {"-conf=other.conf -allowignoredconf=1", "-noconf", "-conf=./quorvane.conf"}) {
        args.WithSettings([](common::SettingsLayers& layers) { layers = {}; });
        ASSERT_EQ(Parse(line), "");
        EXPECT_FALSE(InitConfig(args)) << line;
    }
}

TEST_F(NodeOptionsTest, TheConfigurationFileMayMoveTheDataDirectory)
{
    const TemporaryDirectory other;
    std::ofstream{other.Path() / "quorvane.conf"} << "";
    // The first file moves the data directory to the other folder, where a quorvane.conf lies that
    // is not going to be read.
    WriteFile("start.conf", "datadir=" + other.Path().string());
    const std::string conf = "-conf=" + (directory.Path() / "start.conf").string();
    // Parse would add a -datadir of its own, but here the one in the file must decide. The path of
    // -conf is absolute because nothing else on this command line leads to the temporary
    // directory.
    const char* const argv[]{"program", conf.c_str()};
    std::string error;
    ASSERT_TRUE(args.ParseCommandLine(2, argv, error));
    const auto failure = InitConfig(args);
    ASSERT_TRUE(failure);
    EXPECT_THAT(failure->message.untranslated, HasSubstr("Data directory \"" + other.Path().string() + "\""));
}

TEST_F(NodeOptionsTest, TheSettingsFileOfARunningNodeIsOnlyRead)
{
    WriteFile("settings.json", R"({"prune": "550"})");
    WriteFile(".lock", "");
    // Plays the running node. The lock must be held until InitConfig has returned, so the object
    // lives to the end of the test.
    ExclusiveFileLock other_node{directory.Path() / ".lock"};
    ASSERT_TRUE(other_node.TryLock());
    ASSERT_EQ(Parse(""), "");
    EXPECT_FALSE(InitConfig(args));
    EXPECT_EQ(args.OptionInt("-prune", 0), 550);
    // The text is the same to the byte, without the "_warning_" entry that a node puts into a
    // settings file it creates.
    EXPECT_EQ(ReadFile("settings.json"), R"({"prune": "550"})");
}

TEST_F(NodeOptionsTest, TheUserDecidesAboutUnreadableSettings)
{
    WriteFile("settings.json", "no JSON");
    ASSERT_EQ(Parse(""), "");

    auto failure = InitConfig(args);
    ASSERT_TRUE(failure);
    EXPECT_EQ(failure->status, StartupConfigStatus::ConfigFailed);
    EXPECT_EQ(failure->message.untranslated, "Settings file could not be read");
    EXPECT_EQ(failure->details.size(), 1u);

    // The answer true ends the start and leaves the file as it is, for the user to repair.
    failure = InitConfig(args, [](const auto&, const auto&) { return true; });
    ASSERT_TRUE(failure);
    EXPECT_EQ(failure->status, StartupConfigStatus::UserAbort);
    EXPECT_EQ(ReadFile("settings.json"), "no JSON");

    // The answer false goes on with new settings and overwrites the file. It comes last, since
    // both calls before need the unreadable text.
    EXPECT_FALSE(InitConfig(args, [](const auto&, const auto&) { return false; }));
    EXPECT_THAT(ReadFile("settings.json"), StartsWith("{"));
}
