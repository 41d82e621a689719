#include "qt/console_commands.h"

#include "test/support/qt_test.h"

#include <QThread>

#include <thread>

using ConsoleCommands = QtTest;

TEST_F(ConsoleCommands, QuotesAndBackslashesKeepWordsTogether)
{
    using Words = std::vector<std::string>;
    for (const auto& [line, expected] : {std::pair{R"(  a  b	c )", Words{"a", "b", "c"}},
                                         {R"(setlabel X "a \"b\" c")", {"setlabel", "X", "a \"b\" c"}},
                                         {R"(x '{"a": "\b"}' "\n")", {"x", R"({"a": "\b"})", "\\n"}},
                                         {R"(a\ b '' \")", {"a b", "", "\""}},
                                         {"", {}}}) {
        Words words;
        std::string error;
        EXPECT_TRUE(SplitCommandLine(line, words, error)) << line;
        EXPECT_EQ(words, expected) << line;
    }
    Words words;
    std::string error;
    EXPECT_FALSE(SplitCommandLine("a 'b", words, error));
    EXPECT_EQ(error, "A quotation mark is missing.");
}

TEST_F(ConsoleCommands, SecretsAreNotRepeated)
{
    for (const auto& [line, kept] : {std::pair{"getblockhash 0", "getblockhash 0"},
                                     {"walletpassphrase \"secret\" 60", "walletpassphrase (…)"},
                                     {"  'walletpassphrase' \"secret 60", "walletpassphrase (…)"},
                                     {"\"walletpassphrase secret 60", "(…)"},
                                     {"echo \"open", "echo \"open"}}) {
        EXPECT_EQ(LineWithoutSecrets(line), kept);
    }
}

TEST_F(ConsoleCommands, TimersRunOnceOnTheGuiThread)
{
    GuiTimerInterface timers;
    std::unique_ptr<RPCTimerBase> timer;
    int runs = 0;
    std::thread{[&] {
        timer = timers.NewTimer(
            [&] {
                EXPECT_EQ(QThread::currentThread(), qApp->thread());
                // As a call that puts itself off again.
                if (++runs == 1) timer = timers.NewTimer([&] { ++runs; }, 1);
            },
            1);
    }}.join();
    EXPECT_TRUE(WaitUntil([&] { return runs == 2; }));
}

TEST_F(ConsoleCommands, ADestroyedTimerNeverRuns)
{
    GuiTimerInterface timers;
    bool ran = false;
    bool later = false;
    timers.NewTimer([&] { ran = true; }, 0).reset();
    const auto last = timers.NewTimer([&] { later = true; }, 5);
    // Longer than Qt's own timers can wait.
    const auto distant = timers.NewTimer([&] { ran = true; }, int64_t{100'000'000} * 1'000);
    EXPECT_TRUE(WaitUntil([&] { return later; }));
    EXPECT_FALSE(ran);
}
