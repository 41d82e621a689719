/*
 * Checks the parts of the console that work without its window: splitting a line into words,
 * hiding arguments in error messages, deciding which arguments and method names may be shown, and
 * timers that fire on the GUI thread. The text functions are tested with tables of input and
 * expected output. The timer tests need the event loop, which WaitUntil keeps running.
 */
#include "qt/console_commands.h"

#include "test/support/qt_test.h"

#include "json/univalue.h"

#include <QThread>

#include <thread>
#include <tuple>

using ConsoleCommands = QtTest;

TEST_F(ConsoleCommands, QuotesAndBackslashesKeepWordsTogether)
{
    using Words = std::vector<std::string>;
    // Outside quotes a backslash takes the next character as it is, and Unicode spaces such as
    // U+00A0 separate words. Single quotes keep everything, backslashes included. Double quotes
    // turn \" into a quotation mark but leave \n as two characters. An empty pair of quotes is
    // still a word.
    for (const auto& [line, expected] : {std::pair{R"(  a  b	c )", Words{"a", "b", "c"}},
                                         {R"(setlabel X "a \"b\" c")", {"setlabel", "X", "a \"b\" c"}},
                                         {R"(x '{"a": "\b"}' "\n")", {"x", R"({"a": "\b"})", "\\n"}},
                                         {R"(a\ b '' \")", {"a b", "", "\""}},
                                         {"a\u00a0b\u2003\nc\r\n", {"a", "b", "c"}},
                                         {"a 'b\u00a0\nc'", {"a", "b\u00a0\nc"}},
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

TEST_F(ConsoleCommands, ErrorsDoNotRepeatSecrets)
{
    const std::string seed(64, '5');
    const std::string key = "L1aW4aubDFB7yfras2S1mN3bqg9nwySY8nkoLmJebSLD5BWv3ENO";
    // The argument can contain an apostrophe, so the hidden part cannot simply end at the next
    // quotation mark. In the third case the message repeats just a part of the argument, the key
    // inside the JSON text. The last message shares single words with the argument, but these are
    // its own words and must stay.
    for (const auto& [error, argument, shown] :
         {std::tuple{"must be hexadecimal (not '" + seed + "O')", seed + "O",
                     "must be hexadecimal (not '(…)')"},
          {"must be hexadecimal (not 'it's me')", "it's me", "must be hexadecimal (not '(…)')"},
          {"pkh(): key " + key + " is wrong", R"([{"desc":"pkh()" + key + ")\"}]", "pkh(): key (…) is wrong"},
          {"The passphrase entered was incorrect", "incorrect passphrase",
           "The passphrase entered was incorrect"}}) {
        EXPECT_EQ(WithoutArguments(error, {"60", argument}), shown);
    }
}

TEST_F(ConsoleCommands, OneSecretArgumentHidesAll)
{
    const auto descriptions = UniValue::Parse(R"([["createwallet", 0, "wallet_name", true],
        ["createwallet", 3, "passphrase", true], ["createwallet", 4, "avoid_reuse", false],
        ["send", 0, "outputs", false], ["send", 4, "options", false], ["send", 4, "locktime", false]])");
    // createwallet has a passphrase, so its count is 0 even for the wallet name at position 0. For
    // send the highest position is 4, which gives 4 + 1 = 5 although positions 1 to 3 are not
    // listed.
    EXPECT_EQ(CountOpenArguments(*descriptions),
              (std::map<std::string, size_t>{{"createwallet", 0}, {"send", 5}}));
}

TEST_F(ConsoleCommands, OnlyWhatLooksLikeAMethodIsShown)
{
    const std::vector<std::string> methods{"getbalance", "walletpassphrase"};
    // A slip of one letter or another case is still close enough to a known method to be shown.
    for (const char* method : {"getbalance", "walletpasphrase", "WalletPassphrase"}) {
        EXPECT_EQ(ShownMethod(method, methods), method);
    }
    // Starting with a known method or with "get" is not enough, as a secret may have been typed or
    // pasted right behind it.
    for (const char* word : {"hunter2", "walnut tree", "walletpassphrase\u200bsecret",
                             "getaW4aubDFB7yfras2S1mN3bqg9nwySY8nkoLmJebSLD5BWv3ENO"}) {
        EXPECT_EQ(ShownMethod(word, methods), "") << word;
    }
}

TEST_F(ConsoleCommands, TimersRunOnceOnTheGuiThread)
{
    GuiTimerInterface timers;
    std::unique_ptr<RPCTimerBase> timer;
    int runs = 0;
    // The timer is made on a thread without an event loop and that thread is joined before
    // WaitUntil runs the GUI loop. So the callback cannot run before the variable timer has been
    // set.
    std::thread{[&] {
        timer = timers.NewTimer(
            [&] {
                // The assignment below destroys the timer whose callback is still running, which
                // has to work.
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
    // Its delay of zero has run out by the time the event loop starts, so nothing but the
    // destruction keeps it from running.
    timers.NewTimer([&] { ran = true; }, 0).reset();
    const auto last = timers.NewTimer([&] { later = true; }, 5);
    // Longer than Qt's own timers can wait.
    const auto distant = timers.NewTimer([&] { ran = true; }, int64_t{100'000'000} * 1'000);
    // Waiting for the 5 ms timer gives the others time to fire wrongly. The distant one waits
    // 100,000,000,000 ms, far above the 2,147,483,647 that fit an int; a delay cut down to int
    // could run out early and set ran.
    EXPECT_TRUE(WaitUntil([&] { return later; }));
    EXPECT_FALSE(ran);
}
