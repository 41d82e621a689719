/*
 * Runs the real entry point of the program in child processes and checks the exit code and what it
 * writes to standard error when the start fails. The first message box is answered automatically
 * and its text printed in square brackets, so one pattern can match both the console message and
 * the box. A last small test covers the bullet list used in the settings dialogs.
 */
#include "qt/gui_main.h"

#include "test/support/qt_test.h"

#include "qt/settings_file_dialogs.h"

#include <fstream>
#include <string>
#include <vector>

using testing::ExitedWithCode;

namespace {

// The program's whole life, ended by the first box that opens; its text is written to standard error.
[[noreturn]] void RunProgram(std::vector<std::string> arguments)
{
    UseOffscreenQt();
    // There is no QApplication yet, as GuiMain creates it. Qt calls this routine when that
    // happens, early enough to catch the first box.
    qAddPreRoutine([] {
        AnswerNextBox(QMessageBox::Ok,
                      [](const QMessageBox& box) { fprintf(stderr, "[%s]", qPrintable(box.text())); });
    });
    arguments.insert(arguments.begin(), "quorvane-qt");
    // The pointers lead into the strings of arguments, which must not change from here on.
    std::vector<char*> argv;
    for (std::string& argument : arguments) argv.push_back(argument.data());
    std::exit(GuiMain(static_cast<int>(argv.size()), argv.data()));
}

class GuiMainDeathTest : public ::testing::Test
{
protected:
    // In this style the child starts the test program afresh instead of continuing a fork, so it
    // takes over no Qt state or threads.
    GuiMainDeathTest() { GTEST_FLAG_SET(death_test_style, "threadsafe"); }
};

} // namespace

TEST_F(GuiMainDeathTest, SaysWhatIsWrongWithTheCommandLine)
{
    // The expected text is a regular expression, hence the escaped brackets.
    EXPECT_EXIT(RunProgram({"foo"}), ExitedWithCode(1),
                "Error: Command line contains unexpected token 'foo', see quorvane-qt -h for a list of "
                "options.\n.*\\[Command line contains unexpected token 'foo'");
    EXPECT_EXIT(RunProgram({"QUORVANE:X", "-min"}), ExitedWithCode(1),
                "Error: Options \\('-min'\\) cannot follow a BIP-21 payment URI");
    EXPECT_EXIT(RunProgram({"-nonsense"}), ExitedWithCode(1),
                "\\[Error parsing command line arguments: Invalid parameter -nonsense.\\]");
}

TEST_F(GuiMainDeathTest, ASettingOfTheWrongTypeEndsTheStart)
{
    // The child process runs this body again up to EXPECT_EXIT, so it writes a settings file
    // before it starts the program.
    const TemporaryDirectory folder;
    std::filesystem::create_directory(folder.Path() / "regtest");
    std::ofstream{folder.Path() / "regtest/settings.json"} << R"({"splash": 5})";
    EXPECT_EXIT(RunProgram({"-regtest", "-datadir=" + folder.Path().string()}), ExitedWithCode(1),
                "\\[The value of \"splash\" in the settings file cannot be used");
}

TEST(SettingsFileDialogs, DetailsBecomeAList)
{
    EXPECT_EQ(FormatBulletList({}, "\n"), "");
    EXPECT_EQ(FormatBulletList({"one", "two"}, "\n"), "- one\n- two");
}
