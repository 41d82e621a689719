/*
 * Tests how the GUI deals with files on the user's system: the name to save under, a table written
 * as text, the entry that starts the program with the system, and the choice of a data directory.
 * Files are made in a temporary folder that belongs to the fixture. Answers to file dialogs and
 * message boxes have to be prepared before the call that opens them. The autostart test also
 * changes the environment and the process arguments, and sets them back at its end.
 */
#include "test/support/qt_test.h"

#include "common/args.h"
#include "qt/support/autostart.h"
#include "qt/support/desktop_files.h"
#include "qt/support/free_space_checker.h"

#include <QStandardItemModel>

#include <fstream>
#include <sstream>
#include <string>

namespace {

class DesktopFiles : public QtTest
{
protected:
    std::string Read(const std::filesystem::path& file)
    {
        std::stringstream text;
        text << std::ifstream{file}.rdbuf();
        return text.str();
    }

    void ChooseFile(const std::string& name) { ChooseInNextFileDialog(folder.Path() / name); }

    QString AskName()
    {
        return GUIUtil::AskSaveFileName(nullptr, "Save", GUIUtil::PathToText(folder.Path()),
                                        "Comma separated file (*.csv)");
    }

    const TemporaryDirectory folder;
};

} // namespace

TEST_F(DesktopFiles, AFilterNamesItsFirstSuffix)
{
    for (const auto& [filter, suffix] :
         {std::pair{"Comma separated file (*.csv)", "csv"}, std::pair{"Images (*.png *.jpg)", "png"},
          std::pair{"All files (*)", ""}}) {
        EXPECT_EQ(GUIUtil::FilterFirstSuffix(filter), suffix);
    }
}

TEST_F(DesktopFiles, ANameWithoutSuffixGetsOneAndReplacesNothingUnasked)
{
    // A dot does not make a suffix by itself: the digits in rent 1.5 belong to the name, and a dot
    // at the end is not doubled.
    for (const auto& [typed, saved] : {std::pair{"report", "report.csv"}, std::pair{"other.", "other.csv"},
                                       std::pair{"rent 1.5", "rent 1.5.csv"}, std::pair{"a.txt", "a.txt"}}) {
        ChooseFile(typed);
        EXPECT_EQ(GUIUtil::TextToPath(AskName()), folder.Path() / saved);
    }
    // The file dialog is given old, which does not exist, so the question about old.csv has to
    // come after the suffix is added.
    std::ofstream{folder.Path() / "old.csv"} << "precious";
    ChooseFile("old");
    AnswerNextBox(QMessageBox::No);
    EXPECT_EQ(AskName(), "");
}

TEST_F(DesktopFiles, WhoNeverReplacesAFileDoesNotAskWhetherHeMay)
{
    // No answer to a message box is prepared: the path of the existing file comes back without a
    // question.
    std::ofstream{folder.Path() / "old.dat"} << "precious";
    ChooseFile("old.dat");
    EXPECT_EQ(GUIUtil::TextToPath(GUIUtil::AskNewFileName(nullptr, "Save", "", "Wallet Data (*.dat)")),
              folder.Path() / "old.dat");
    ChooseFile("savings 5.1.2027");
    EXPECT_EQ(GUIUtil::TextToPath(GUIUtil::AskNewFileName(nullptr, "Save", "", "Wallet Data (*.dat)")),
              folder.Path() / "savings 5.1.2027.dat");
}

TEST_F(DesktopFiles, ATableIsSavedWithoutFormulas)
{
    QStandardItemModel model;
    model.appendRow({new QStandardItem{"=1+1"}, new QStandardItem{"-1.5"}});
    model.appendRow({new QStandardItem{"a \"b\"\nc"}, new QStandardItem{"2"}});
    QWidget window;
    ChooseFile("table.csv");
    // The columns follow this list and not the model, so Amount from column 1 comes first. The
    // last value asks for an apostrophe before text that would be read as a formula: =1+1 gets
    // one, while -1.5 in the other column stays a number.
    GUIUtil::SaveTable(&window, "Save", &model,
                       {{"Amount", 1, Qt::DisplayRole, false}, {"Label", 0, Qt::DisplayRole, true}});
    EXPECT_EQ(Read(folder.Path() / "table.csv"),
              "\"Amount\",\"Label\"\n\"-1.5\",\"'=1+1\"\n\"2\",\"a \"\"b\"\"\nc\"\n");
}

TEST_F(DesktopFiles, StartsWithTheSystemOnlyWhenTheEntryWasWritten)
{
    // Copied into a string, since setenv() may make the pointer invalid.
    const char* config = getenv("XDG_CONFIG_HOME");
    const std::string before{config ? config : ""};
    setenv("XDG_CONFIG_HOME", folder.Path().c_str(), 1);
    g_process_args.ForceOption("-chain", "testnet5");
    const std::filesystem::path entry = folder.Path() / "autostart/Quorvane (testnet5).desktop";

    EXPECT_EQ(GUIUtil::StartupShortcutFile(), entry);
    // Nothing has been written yet; switching off what is not there counts as success.
    EXPECT_TRUE(GUIUtil::SetStartWithSystem(false));
    EXPECT_TRUE(GUIUtil::SetStartWithSystem(true));
    EXPECT_TRUE(GUIUtil::StartsWithSystem());
    const std::string program = std::filesystem::read_symlink("/proc/self/exe");
    EXPECT_NE(Read(entry).find("\nExec=\"" + program + "\" -min -chain=testnet5\n"), std::string::npos);

    g_process_args.WithSettings([&](common::SettingsLayers& layers) {
        layers.command_line["datadir"] = {UniValue{folder.Path().string()}};
    });
    // Paths are cached, so the new data directory would go unnoticed without this. The next call
    // then writes the existing entry anew.
    g_process_args.ResetCachedPaths();
    EXPECT_TRUE(GUIUtil::SetStartWithSystem(true));
    EXPECT_NE(Read(entry).find(" \"-datadir=" + folder.Path().string() + "\"\n"), std::string::npos);
    g_process_args.WithSettings([](common::SettingsLayers& layers) { layers.command_line.erase("datadir"); });
    g_process_args.ResetCachedPaths();
    EXPECT_TRUE(GUIUtil::SetStartWithSystem(false));
    EXPECT_FALSE(GUIUtil::StartsWithSystem());

    // The folder can be removed because the entry in it is gone. The file put in its place keeps
    // the folder from being created, and that failure has to be reported.
    std::filesystem::remove(folder.Path() / "autostart");
    std::ofstream{folder.Path() / "autostart"} << "no folder";
    EXPECT_FALSE(GUIUtil::SetStartWithSystem(true));
    // An empty value counts as unset for this variable, so an absent one need not be told apart.
    setenv("XDG_CONFIG_HOME", before.c_str(), 1);
    g_process_args.ForceOption("-chain", "main");
}

TEST_F(DesktopFiles, TheCheckerJudgesADataDirectory)
{
    std::ofstream{folder.Path() / "file"} << "x";
    const std::string inside = folder.Path();
    // Status 0 goes with a usable path, 1 with one that is not. The path below the file fails
    // because its parent is no folder, the 300 letters because they exceed the usual limit for a
    // file name.
    for (const auto& [path, status, start] :
         {std::tuple{inside, 0, "Directory already exists. Add <code>/name</code>"},
          std::tuple{inside + "/new/deeper", 0, "A new data directory will be created."},
          std::tuple{inside + "/file", 1, "Path already exists, and is not a directory."},
          std::tuple{inside + "/file/below", 1, "Cannot create data directory here."},
          std::tuple{inside + '/' + std::string(300, 'x'), 1, "Cannot create data directory here."},
          std::tuple{std::string{}, 1, "Cannot create data directory here."}}) {
        FreespaceChecker checker{[path = path] { return QString::fromStdString(path); }};
        int replies = 0;
        QObject::connect(
            &checker, &FreespaceChecker::reply,
            [&, status = status, start = start](int got, const QString& message, quint64 available) {
                ++replies;
                EXPECT_EQ(got, status) << path;
                EXPECT_TRUE(message.startsWith(start)) << message.toStdString();
                EXPECT_TRUE(status == 1 || available > 0);
            });
        // The reply comes within this call, so it can be counted without waiting.
        checker.check();
        EXPECT_EQ(replies, 1);
    }
}
