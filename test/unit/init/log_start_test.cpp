/*
 * Turns command lines into settings of the global logger and checks its categories, its error
 * texts and the lines of a real log file. The logger is one object for the whole process, so the
 * fixture sets it back to buffering around each test and starts with no active category. Lines
 * logged before StartLogging wait in the buffer and reach the file once it is open.
 */
#include "init/log_start.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "test/unit/common/options_fixture.h"

#include <gmock/gmock.h>

namespace {

using testing::HasSubstr;
using testing::MatchesRegex;

class LogStartTest : public OptionsFixture
{
protected:
    LogStartTest()
    {
        SelectBaseParams(ChainType::MAIN);
        RegisterLoggingOptions(m_args);
        GlobalLog().ResetToBuffering();
        GlobalLog().DeactivateCategory(LogCategory::ALL);
    }
    ~LogStartTest() override { GlobalLog().ResetToBuffering(); }

    // A blank follows each name, so "tor " stands for one active category and an empty string for
    // none.
    std::string ActiveCategories()
    {
        std::string names;
        for (const LogCategoryState& state : GlobalLog().CategoryStates()) {
            if (state.active) names += state.name + " ";
        }
        return names;
    }
};

TEST_F(LogStartTest, DebugOptionsChooseCategories)
{
    // A none or 0 drops what stands before it: net, none, tor leaves only tor. Exclusions come
    // after the choices, so net and rpc without net leaves rpc. One unknown name stops everything,
    // and even the valid net behind foo stays off. Names are case sensitive, and none cannot be
    // excluded.
    const struct {
        const char* line;
        const char* active;
        const char* error;
    } cases[]{
        {"-debug=net -debug=none -debug=tor", "tor ", ""},
        {"-debug=net -debug=0", "", ""},
        {"-debug=net -debug=rpc -debugexclude=net", "rpc ", ""},
        {"-debug=foo -debug=net", "", "Unsupported logging category -debug=foo."},
        {"-debug=NET", "", "Unsupported logging category -debug=NET."},
        {"-debugexclude=none", "", "Unsupported logging category -debugexclude=none."},
    };
    for (const auto& [line, active, error] : cases) {
        GlobalLog().DeactivateCategory(LogCategory::ALL);
        Parse(line);
        EXPECT_EQ(OutcomeErrorText(ApplyDebugCategoryOptions(m_args)).untranslated, error) << line;
        EXPECT_EQ(ActiveCategories(), active) << line;
    }
    // No value, 1 and all mean the same. The mask is compared here, as a list of names would
    // change with each new category.
    for (const char* line : {"-debug", "-debug=1", "-debug=all"}) {
        GlobalLog().DeactivateCategory(LogCategory::ALL);
        Parse(line);
        EXPECT_TRUE(ApplyDebugCategoryOptions(m_args));
        EXPECT_EQ(GlobalLog().ActiveCategoryMask(), LogCategory::ALL) << line;
    }
}

TEST_F(LogStartTest, BadLevelsAreNamed)
{
    const std::string global = ". Valid values: info, debug, trace.";
    const std::string specific =
        ". Expected -loglevel=<category>:<loglevel>. Valid categories: " + LogCategoriesText() +
        ". Valid loglevels: info, debug, trace.";
    // The place of the colon decides which message is given: "ab:debug" has it third and is judged
    // as a global level, while "net:" below has it fourth and is judged as a category with a
    // level.
    for (const char* value : {"warning", "ab:debug", "abc"}) {
        Parse(std::string{"-loglevel="} + value);
        EXPECT_EQ(OutcomeErrorText(ApplyLogLevelOptions(m_args)).untranslated,
                  std::string{"Unsupported global logging level -loglevel="} + value + global);
    }
    for (const char* value : {"net:", "net:warning", "net:trace:x", "foo:trace"}) {
        Parse(std::string{"-loglevel="} + value);
        EXPECT_EQ(OutcomeErrorText(ApplyLogLevelOptions(m_args)).untranslated,
                  std::string{"Unsupported category-specific logging level -loglevel="} + value + specific);
    }
    // A level for one category and a global one may be given together.
    Parse("-loglevel=net:trace -loglevel=debug");
    EXPECT_TRUE(ApplyLogLevelOptions(m_args));
}

TEST_F(LogStartTest, LogBeginsWithHowTheNodeWasStarted)
{
    // Each part that can be put before a message is switched on, so the expected line holds
    // microseconds, thread name, source position, function, category and level.
    ParseInFolder("-printtoconsole=0 -logtimemicros -logthreadnames -logsourcelocations -loglevelalways");
    std::string error;
    ASSERT_TRUE(m_args.ReadConfigFiles(error, /*ignore_invalid_keys=*/true));
    ApplyLoggingOptions(m_args);
    LogPackageVersion();
    ASSERT_TRUE(StartLogging(m_args));
    std::istringstream lines{ReadFile("debug.log")};
    std::string line;
    // The empty lines come out ahead of the version line, although that was logged before the file
    // was opened.
    for (int i = 0; i < 5; ++i) {
        std::getline(lines, line);
        EXPECT_EQ(line, "");
    }
    std::getline(lines, line);
    EXPECT_THAT(line, MatchesRegex("[0-9-]+T[0-9:]+\\.[0-9]+Z \\[unknown\\] \\[init/log_start.cpp:[0-9]+\\] "
                                   "\\[LogPackageVersion\\] \\[all:info\\] Quorvane Core version v2.1.0 "
                                   "\\(release build\\)"));
    // Each text must be found in the next line, so their order is checked as well. What the log
    // says after these four is left open.
    const char* const expected[]{"Default data directory /", "Using data directory /",
                                 "/quorvane.conf (not found, skipping)", "Command-line arg: datadir="};
    for (const char* text : expected) {
        std::getline(lines, line);
        EXPECT_THAT(line, HasSubstr(text));
    }
}

TEST_F(LogStartTest, UnopenableLogIsReported)
{
    std::string shown;
    // Scoped, because the slot refers to the local text declared above and must be disconnected
    // before that is destroyed.
    const boost::signals2::scoped_connection connection{
        g_ui_signals.ConnectThreadSafeMessageBox([&](const bilingual_str& message, auto&, uint32_t) {
            shown = message.untranslated;
            return true;
        })};
    ParseInFolder("-printtoconsole=0 -debuglogfile=gone/x.log");
    ApplyLoggingOptions(m_args);
    EXPECT_FALSE(StartLogging(m_args));
    EXPECT_EQ(shown, "Could not open debug log file " + (m_folder / "gone/x.log").string());
}

} // namespace
