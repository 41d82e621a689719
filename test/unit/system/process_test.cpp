#include "system/process.h"

#include "system/files.h"
#include "system/thread.h"
#include "test/support/temporary_directory.h"
#include "test/unit/system/captured_log.h"
#include "util/clock.h"
#include "util/thread_names.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <fstream>
#include <stdexcept>
#include <string>
#include <thread>
#include <utility>
#include <vector>

#include <fcntl.h>
#include <unistd.h>

namespace {

TEST(Process, PercentEscapesNeedTwoDigits)
{
    const struct {
        std::string_view text;
        std::string_view decoded;
    } cases[]{{"abc%20def", "abc def"}, {"%41%62", "Ab"}, {"%4a%4A", "JJ"}, {"%zz", "%zz"}, {"%4", "%4"},
              {"abc%", "abc%"},         {"%%41", "%A"},   {"%0g", "%0g"},   {"", ""},       {"a+b", "a+b"},
              {"%00", {"\0", 1}}};
    for (const auto& [text, decoded] : cases) EXPECT_EQ(DecodePercentEscapes(text), decoded) << text;
}

TEST(ProcessDeathTest, NoFileTakesThePlaceOfAClosedStandardDescriptor)
{
    const auto open_file = [] {
        close(STDIN_FILENO);
        close(STDOUT_FILENO);
        PrepareProcessEnvironment();
        std::_Exit(open("/dev/null", O_RDONLY) > STDERR_FILENO ? 0 : 1);
    };
    EXPECT_EXIT(open_file(), testing::ExitedWithCode(0), "");
}

TEST(Process, AFailedCommandIsLoggedWithItsExitCode)
{
    const CapturedLog log;
    runCommand("");
    runCommand("true");
    EXPECT_EQ(log.Text().find("runCommand"), std::string::npos);
    runCommand("exit 3");
    EXPECT_TRUE(log.Shows("runCommand error: system(exit 3) returned 3\n"));
    runCommand("kill -9 $$");
    EXPECT_TRUE(log.Shows("returned 137\n"));
}

TEST(Process, CommandsAboutOneSubjectRunInTheirOrder)
{
    const auto run = [] {
        const TemporaryDirectory directory;
        const std::string file = directory.Path() / "output";
        const auto say = [&file](const std::string& text) { return "echo " + text + " >>" + file; };
        RunCommandInTurn("coin", "until grep -qs other " + file + "; do sleep 0.01; done; " + say("first"));
        RunCommandInTurn("coin", say("second") + "; sleep 2");
        RunCommandInTurn("coin", say("third"));
        RunCommandInTurn("block", say("other"));
        std::string output;
        while (std::ranges::count(output, '\n') < 4) output = ReadWholeFile(file).second;
        return output;
    };
    // On a busy machine a command may take longer than its turn.
    std::string output;
    for (int attempts = 0; attempts < 10 && output != "other\nfirst\nsecond\nthird\n"; ++attempts)
        output = run();
    EXPECT_EQ(output, "other\nfirst\nsecond\nthird\n");
}

TEST(Process, AFewCommandsRunAtOnceAndOthersDoNotWaitForEver)
{
    const TemporaryDirectory directory;
    const std::string file = directory.Path() / "output";
    const auto await_lines = [&file](int count) {
        while (std::ranges::count(ReadWholeFile(file).second, '\n') < count) {
            std::this_thread::sleep_for(std::chrono::milliseconds{10});
        }
    };
    const auto start = std::chrono::steady_clock::now();
    for (int i = 0; i < 40; ++i) {
        RunCommandInTurn(std::to_string(i), "echo begin >>" + file + "; until grep -qs end " + file +
                                                "; do sleep 0.1; done; echo over >>" + file);
    }
    RunCommandInTurn("block", "echo urgent >>" + file, /*is_urgent=*/true);
    await_lines(41);
    const std::string output = ReadWholeFile(file).second;
    EXPECT_LT(output.find("urgent"), output.rfind("begin"));
    // The second sixteen come after a second, and the third.
    EXPECT_GE(std::chrono::steady_clock::now() - start, std::chrono::seconds{2});
    runCommand("echo end >>" + file);
    await_lines(82);
}

TEST(Process, MemoryThatThreadsLeftFreeIsReturned)
{
#ifdef __SANITIZE_ADDRESS__
    GTEST_SKIP() << "The sanitizer manages memory itself";
#endif
    const auto resident_mib = [] {
        size_t whole, resident;
        std::ifstream{"/proc/self/statm"} >> whole >> resident;
        return resident * sysconf(_SC_PAGESIZE) >> 20;
    };
    PrepareProcessEnvironment();
    const size_t before = resident_mib();
    std::string last; // what lies below it is not at the end of the thread's memory
    std::thread{[&last] {
        std::vector<std::string> pieces;
        for (int i = 0; i < 500; ++i) pieces.emplace_back(100'000, 'x');
        last = std::move(pieces.back());
    }}.join();
    EXPECT_GT(resident_mib(), before + 40);
    ReturnFreeMemory();
    EXPECT_LT(resident_mib(), before + 20);
}

TEST(Process, TheStartTimeIsNeverMocked)
{
    const int64_t start = ProcessStartTime();
    SetMockTime(5);
    EXPECT_EQ(ProcessStartTime(), start);
    SetMockTime(0);
    EXPECT_GT(start, 1'700'000'000);
    EXPECT_GE(HardwareThreadCount(), 1);
}

TEST(TraceThread, NamesTheThreadAndLogsItsStartAndEnd)
{
    const CapturedLog log;
    std::string name;
    std::thread{TraceThread, "worker", [&] { name = GetThreadLogName(); }}.join();
    EXPECT_EQ(name, "worker");
    EXPECT_TRUE(log.Shows("worker thread start\nworker thread exit\n"));
}

TEST(TraceThread, ReportsAnExceptionAndLetsItGoOn)
{
    const CapturedLog log;
    EXPECT_THROW(TraceThread("first", [] { throw std::runtime_error{"broken"}; }), std::runtime_error);
    EXPECT_THROW(TraceThread("second", [] { throw 5; }), int);
    const std::string text{log.Text()};
    EXPECT_NE(text.find("************************\nEXCEPTION: St13runtime_error       \nbroken       \n/"),
              text.npos);
    EXPECT_NE(text.find(" in first       \n"), text.npos);
    EXPECT_NE(text.find("UNKNOWN EXCEPTION       \n/"), text.npos);
    EXPECT_EQ(text.find("thread exit"), text.npos);
    SetThreadLogName("");
}

} // namespace
