/*
 * Checks the logger from the call site to the bytes in the file. Lines are buffered until
 * StartLogging opens the file, so many tests emit first, change settings, start, and then compare
 * the file's whole text. Some tests use a logger of their own through Emit; those for the logging
 * macros and timers go through the global one. As the global logger outlives each test, the
 * fixture brings both back to the same quiet state before and after.
 */
#include "logging/logger.h"
#include "logging/timer.h"
#include "util/clock.h"
#include "util/thread_names.h"

#include <gmock/gmock.h>
#include <gtest/gtest.h>

#include <algorithm>
#include <filesystem>
#include <fstream>
#include <sstream>

#include <unistd.h>

namespace {

using testing::MatchesRegex;
using testing::StartsWith;

std::string ReadFile(const std::string& path)
{
    std::ostringstream contents;
    // A missing file gives an empty string: nothing is inserted, and the stream's error state is
    // not looked at.
    contents << std::ifstream{path}.rdbuf();
    return contents.str();
}

// Loggers that write to a file of the test's own, and what they wrote.
class LoggerTest : public testing::Test
{
protected:
    LoggerTest()
    {
        std::filesystem::create_directories(m_folder);
        // Both loggers share one path, so a test should start only one of them. Earlier tests may
        // have left settings on the global logger, so each one that matters is set again.
        for (LogManager* logger : {&m_logger, &GlobalLog()}) {
            logger->ResetToBuffering();
            logger->DeactivateCategory(LogCategory::ALL);
            // Timestamps would make exact comparison of the text impossible.
            logger->m_show_timestamps = false;
            logger->m_to_file = true;
            logger->m_file_path = m_path;
        }
    }
    ~LoggerTest() override
    {
        // Go back to buffering before the folder disappears, so that later lines are not sent to a
        // deleted file.
        m_logger.ResetToBuffering();
        GlobalLog().ResetToBuffering();
        std::filesystem::remove_all(m_folder);
    }

    static LogSite Site(LogCategory category = LogCategory::ALL, LogLevel level = LogLevel::Info)
    {
        // The path and line reappear in expected prefixes as room/file.cpp:7, without the leading
        // "./".
        return {"Function", "./room/file.cpp", 7, category, level};
    }

    // Without the blank lines that separate runs.
    std::string Written() const
    {
        // Only valid after a successful StartLogging, which puts five newlines in front. EXPECT is
        // used because ASSERT cannot return from a function with a result; with a shorter text,
        // substr throws and the test fails.
        const std::string text = ReadFile(m_path);
        EXPECT_THAT(text, StartsWith("\n\n\n\n\n"));
        return text.substr(5);
    }

    // The process id keeps test processes running side by side out of each other's folder. It must
    // be declared before m_path, which is built from it.
    const std::string m_folder = testing::TempDir() + "logger_test." + std::to_string(getpid());
    const std::string m_path = m_folder + "/debug.log";
    LogManager m_logger;
};

TEST_F(LoggerTest, AnErrorThatComesAgainAndAgainDoesNotFillTheDisk)
{
    ASSERT_TRUE(GlobalLog().StartLogging());
    static int32_t line = 0; // each run is a place of its own
    const LogSite site{"Function", "./room/repeated.cpp", ++line, LogCategory::ALL, LogLevel::Error};
    for (int i = 0; i < 5'000; ++i) LogFormatted(site, "A block without work\n");
    LOG_ERROR("The disk is failing\n");
    for (int i = 0; i < 5'000; ++i) LOG_INFO("A block\n");
    const std::string written = Written();
    // The repeating site leaves 1,001 of its 5,000 lines, the error from another site its one, and
    // the info lines all 5,000, though they too share one site. The limit is thus kept per place
    // and leaves info alone.
    EXPECT_EQ(std::ranges::count(written, '\n'), 1'000 + 1 + 1 + 5'000);
    EXPECT_NE(written.find("[error] The disk is failing\n"), std::string::npos);
}

TEST_F(LoggerTest, DebugLinesNeedAnActiveCategoryAndItsLevel)
{
    EXPECT_FALSE(m_logger.ShouldLog(LogCategory::NET, LogLevel::Debug));
    EXPECT_TRUE(m_logger.ShouldLog(LogCategory::NONE, LogLevel::Error));
    // Asked while no category is active.
    EXPECT_TRUE(m_logger.ShouldShrinkByDefault());

    EXPECT_TRUE(m_logger.ActivateCategory("net"));
    EXPECT_TRUE(m_logger.ActivateCategory("tor"));
    EXPECT_TRUE(m_logger.ShouldLog(LogCategory::NET, LogLevel::Debug));
    // ALL overlaps with the active net and tor, so it passes. NONE overlaps with nothing and never
    // passes at debug level, whatever is active.
    EXPECT_TRUE(m_logger.ShouldLog(LogCategory::ALL, LogLevel::Debug));
    EXPECT_FALSE(m_logger.ShouldLog(LogCategory::NET, LogLevel::Trace));
    EXPECT_FALSE(m_logger.ShouldLog(LogCategory::NONE, LogLevel::Debug));

    EXPECT_TRUE(m_logger.SetCategoryLevel("net", "trace"));
    // Accepted, but it doesn't spread to the single categories: tor still refuses trace below.
    EXPECT_TRUE(m_logger.SetCategoryLevel("all", "trace"));
    EXPECT_TRUE(m_logger.ShouldLog(LogCategory::NET, LogLevel::Trace));
    EXPECT_FALSE(m_logger.ShouldLog(LogCategory::TOR, LogLevel::Trace));
    EXPECT_TRUE(m_logger.SetCategoryLevel("net", "info"));
    EXPECT_FALSE(m_logger.ShouldLog(LogCategory::NET, LogLevel::Debug));
    // Tor has no level of its own and follows the global one, while net was given its own level
    // above.
    EXPECT_TRUE(m_logger.SetGlobalLevel("trace"));
    EXPECT_TRUE(m_logger.ShouldLog(LogCategory::TOR, LogLevel::Trace));

    // Warnings and errors cannot be switched off, so neither is accepted as a threshold. Level
    // names must match in case as well.
    for (const char* level : {"warning", "error", "Info", ""}) {
        EXPECT_FALSE(m_logger.SetGlobalLevel(level)) << level;
        EXPECT_FALSE(m_logger.SetCategoryLevel("net", level)) << level;
    }
}

TEST_F(LoggerTest, CategoriesAreKnownByExactNames)
{
    for (const char* name : {"Net", "net ", "none", "0", "ALL", "mempoo"}) {
        EXPECT_FALSE(m_logger.ActivateCategory(name)) << name;
    }
    EXPECT_EQ(m_logger.ActiveCategoryMask(), LogCategory::NONE);
    EXPECT_TRUE(m_logger.ActivateCategory("blockstorage"));
    // Exactly one bit is set, bit 25.
    EXPECT_EQ(static_cast<uint64_t>(m_logger.ActiveCategoryMask()), 0x2000000u);
    const std::vector<LogCategoryState> states = m_logger.CategoryStates();
    // One state for each name in the list below; "all" and "none" are not categories of their own
    // there.
    EXPECT_EQ(states.size(), 28u);
    for (const LogCategoryState& state : states) EXPECT_EQ(state.active, state.name == "blockstorage");
    for (const char* name : {"", "1", "all"}) {
        // Cleared each time, so that every spelling has to switch on the whole mask by itself.
        m_logger.DeactivateCategory(LogCategory::ALL);
        EXPECT_TRUE(m_logger.ActivateCategory(name));
        EXPECT_EQ(m_logger.ActiveCategoryMask(), LogCategory::ALL);
    }
    EXPECT_EQ(
        LogCategoriesText(),
        "addrman, bench, blockstorage, cmpctblock, coindb, estimatefee, http, i2p, ipc, leveldb, libevent, "
        "mempool, mempoolrej, net, proxy, prune, qt, rand, reindex, rpc, scan, selectcoins, tor, txpackages, "
        "txreconciliation, validation, walletdb, zmq");
}

TEST_F(LoggerTest, PrefixShowsCategoryAndLevelWhereTheySaySomething)
{
    const struct {
        LogCategory category;
        LogLevel level;
        // The prefix expected while m_always_show_category_level is off. Info is left out, and so
        // is debug when a category is shown, as that is the usual level for such lines.
        const char* brief;
        const char* full;
    } cases[]{
        {LogCategory::ALL, LogLevel::Info, "", "[all:info] "},
        {LogCategory::NONE, LogLevel::Warning, "[warning] ", "[all:warning] "},
        {LogCategory::ALL, LogLevel::Debug, "[debug] ", "[all:debug] "},
        {LogCategory::NET, LogLevel::Debug, "[net] ", "[net:debug] "},
        {LogCategory::NET, LogLevel::Trace, "[net:trace] ", "[net:trace] "},
        {LogCategory::VALIDATION, LogLevel::Error, "[validation:error] ", "[validation:error] "},
    };
    ASSERT_TRUE(m_logger.StartLogging());
    std::string expected;
    for (const auto& [category, level, brief, full] : cases) {
        m_logger.m_always_show_category_level = false;
        // Has no newline, yet the expected text does: the logger ends the line itself, and adds no
        // second newline to the message below that brings its own.
        m_logger.Emit("x", Site(category, level));
        m_logger.m_always_show_category_level = true;
        m_logger.Emit("x\n", Site(category, level));
        expected += std::string{brief} + "x\n" + full + "x\n";
    }
    EXPECT_EQ(Written(), expected);
}

TEST_F(LoggerTest, EarlyLinesKeepTheirTimeAndThreadAndAreEscaped)
{
    // This is 2020-01-01T00:00:00Z. Clock and thread name are set only around the first Emit, so
    // they can appear in the file only if the buffer keeps them with the line.
    SetMockTime(std::chrono::seconds{1577836800});
    SetThreadLogName("early");
    // Control characters come out as \x09, \x0d and \x7f, while the two bytes of the UTF-8 letter
    // pass unchanged.
    m_logger.Emit("tab\t cr\r del\x7f \xc3\xa9", Site());
    // Zero turns the mock clock off, so the second line has no mocktime part.
    SetMockTime(std::chrono::seconds{0});
    SetThreadLogName("");
    // Switched on after the first Emit, yet its line gets all prefixes: they are added when the
    // buffer is written out, not when the line arrives.
    m_logger.m_show_timestamps = m_logger.m_show_microseconds = true;
    m_logger.m_show_thread_names = m_logger.m_show_source_locations = true;
    ASSERT_TRUE(m_logger.StartLogging());
    m_logger.Emit("", Site());

    std::istringstream lines{Written()};
    std::string line;
    std::getline(lines, line);
    const std::string time = "20[0-9-]+T[0-9:]+\\.[0-9][0-9][0-9][0-9][0-9][0-9]Z ";
    EXPECT_THAT(line, MatchesRegex(time + "\\(mocktime: 2020-01-01T00:00:00Z\\) \\[early\\] "
                                          "\\[room/file.cpp:7\\] \\[Function\\] "
                                          "tab\\\\x09 cr\\\\x0d del\\\\x7f \xc3\xa9"));
    std::getline(lines, line);
    // An empty message still gives a line with its prefixes, and a thread without a name shows as
    // unknown.
    EXPECT_THAT(line, MatchesRegex(time + "\\[unknown\\] \\[room/file.cpp:7\\] \\[Function\\] "));
}

TEST_F(LoggerTest, EarlyLinesBeyondTheBudgetGoOldestFirst)
{
    // 208 + 8 + 15 + 769 bytes each: exactly 1000 fit.
    for (int i = 0; i < 1003; ++i) {
        // Padding gives every line the same cost, while the number in front still tells which
        // lines survived. Of 1,003 lines, 0 to 2 are dropped and 3 comes first.
        std::string text = std::to_string(i);
        text.resize(769, ' ');
        m_logger.Emit(text, Site());
    }
    ASSERT_TRUE(m_logger.StartLogging());
    const std::string written = Written();
    EXPECT_THAT(written, StartsWith("Early logging buffer overflowed, 3 log lines discarded.\n3 "));
    // The 1,000 lines that fit and the notice about the others.
    EXPECT_EQ(std::ranges::count(written, '\n'), 1001);

    m_logger.ResetToBuffering();
    // Removes the first round's output, so Written sees only what the second start writes.
    std::filesystem::remove(m_path);
    m_logger.Emit("small", Site());
    // This line alone exceeds the budget of 1,000,000 bytes once its overhead is added. Making
    // room drops the small line first and then the big one as well, hence 2.
    m_logger.Emit(std::string(1'000'000, 'x'), Site());
    ASSERT_TRUE(m_logger.StartLogging());
    EXPECT_EQ(Written(), "Early logging buffer overflowed, 2 log lines discarded.\n");
}

TEST_F(LoggerTest, FailedStartKeepsTheEarlyLines)
{
    m_logger.Emit("kept", Site());
    // The folder does not exist and the logger does not create it, so opening fails.
    m_logger.m_file_path = m_folder + "/missing/debug.log";
    EXPECT_FALSE(m_logger.StartLogging());
    m_logger.m_file_path = m_path;
    ASSERT_TRUE(m_logger.StartLogging());
    EXPECT_EQ(Written(), "kept\n");
}

TEST_F(LoggerTest, OnlyAnOversizedLogIsCutToItsTail)
{
    for (const size_t size : {11'000'000, 11'000'001}) {
        std::string text(size, 'a');
        // Marks the first byte of the last 10,000,000, so a cut that is off by one shows. At
        // 11,000,000 bytes the file stays whole; one byte more and only the tail is left.
        text[size - 10'000'000] = 'b';
        // The temporary stream closes at the end of the statement, so the file is complete before
        // it is shrunk.
        std::ofstream{m_path} << text;
        m_logger.ShrinkDebugFile();
        const std::string left = ReadFile(m_path);
        // Compared with == inside EXPECT_TRUE, so a failure does not print megabytes of text.
        EXPECT_TRUE(left == (size > 11'000'000 ? text.substr(size - 10'000'000) : text)) << size;
    }
}

TEST_F(LoggerTest, SitesEvaluateOnlyWhatIsWantedAndReportBadFormats)
{
    int evaluated = 0;
    // Net is inactive, so the arguments must not even be evaluated; a side effect in them would be
    // lost.
    LOG_DEBUG(LogCategory::NET, "%d\n", ++evaluated);
    EXPECT_EQ(evaluated, 0);
    LOG_AT_LEVEL(LogCategory::NET, LogLevel::Warning, "written %d%%\n", 1);
    // RuntimeFormat puts off checking the format until the call. A mismatch must not throw out of
    // a log statement: the error and the raw format are written in place of the message.
    LOG_ERROR(tinyformat::RuntimeFormat{"%d apples\n"});
    LOG_INFO(tinyformat::RuntimeFormat{"apples\n"}, 1);
    // Needed only while the buffered lines are written out by StartLogging, and switched off again
    // right after.
    GlobalLog().m_show_source_locations = true;
    ASSERT_TRUE(GlobalLog().StartLogging());
    GlobalLog().m_show_source_locations = false;
    EXPECT_THAT(
        Written(),
        MatchesRegex("\\[.*/logger_test.cpp:[0-9]+\\] \\[TestBody\\] \\[net:warning\\] written 1%\n"
                     ".*\\[error\\] Error \"tinyformat: Too many conversion specifiers in format string\" "
                     "while formatting log message: %d apples\n"
                     ".*\\] Error \"tinyformat: Not enough conversion specifiers in format string\" "
                     "while formatting log message: apples\n"));
}

TEST_F(LoggerTest, DisabledLoggerDropsEverything)
{
    LOG_INFO("early\n");
    GlobalLog().DisableAllOutput();
    EXPECT_FALSE(GlobalLog().IsEnabled());
    // The format lacks its argument, but with output disabled the call must pass quietly, and no
    // file may appear.
    LOG_INFO(tinyformat::RuntimeFormat{"%d"});
    EXPECT_FALSE(std::filesystem::exists(m_path));
}

TEST_F(LoggerTest, TimerReportsStartProgressAndEnd)
{
    ASSERT_TRUE(GlobalLog().StartLogging());
    {
        // The start is logged on construction and the end on destruction, so the inner scope
        // decides when the last line is written.
        LogTimer<std::chrono::milliseconds> timer{"Flush", "write files"};
        timer.Log("half");
        // Bench is not active yet, so this timer leaves no line at all.
        LogTimer<std::chrono::seconds> quiet{"Flush", "hidden", LogCategory::BENCH};
    }
    GlobalLog().ActivateCategory(LogCategory::BENCH);
    {
        // With false as last argument the closing line leaves out the message: "Flush: completed"
        // and not "Flush: sync completed".
        LogTimer<std::chrono::seconds> timer{"Flush", "sync", LogCategory::BENCH, false};
    }
    EXPECT_THAT(Written(), MatchesRegex("Flush: write files started\n"
                                        "Flush: half \\([0-9]+\\.[0-9][0-9]ms\\)\n"
                                        "Flush: write files completed \\([0-9]+\\.[0-9][0-9]ms\\)\n"
                                        "\\[bench\\] Flush: sync started\n"
                                        "\\[bench\\] Flush: completed \\(0\\.[0-9][0-9]s\\)\n"));
}

} // namespace
