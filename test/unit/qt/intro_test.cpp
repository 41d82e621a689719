/*
 * Tests the dialog that asks for the data directory at the first start: the sizes it names, when
 * it suggests pruning, which folders it accepts and what it stores. Most tests build an Intro and
 * feed it free space through setStatus, so the results do not depend on the real disk. The tests
 * for usable places and for the whole question wait for the dialog's own check instead. Settings
 * and forced options outlive a single test, so the fixture clears them.
 */
#include "qt/intro.h"

#include "test/support/qt_test.h"

#include "common/args.h"
#include "kernel/chain_selection.h"
#include "qt/support/desktop_files.h"
#include "qt/support/free_space_checker.h"

#include <QCheckBox>
#include <QDialogButtonBox>
#include <QLabel>
#include <QLineEdit>
#include <QPushButton>
#include <QSettings>
#include <QSpinBox>

namespace {

constexpr quint64 GB = 1'000'000'000;

class IntroTest : public QtTest
{
protected:
    // The organization name is part of where QSettings stores its values, so it is set before they
    // are cleared.
    IntroTest()
    {
        SelectChainParams(ChainType::REGTEST);
        QCoreApplication::setOrganizationName("Quorvane");
        QSettings{}.clear();
    }
    // Forced options sit in the process-wide arguments. A leftover -datadir would keep the next
    // test from being asked, and a leftover -prune would lock the check box.
    ~IntroTest() override
    {
        g_process_args.WithSettings([](common::SettingsLayers& layers) {
            for (const char* name : {"prune", "datadir"}) layers.forced.erase(name);
        });
    }

    // The OK button is enabled exactly when the dialog would let people continue.
    static bool CanAccept(const QDialog& dialog)
    {
        return dialog.findChild<QDialogButtonBox*>()->button(QDialogButtonBox::Ok)->isEnabled();
    }
    static QString Text(const QDialog& dialog, const char* label)
    {
        return dialog.findChild<QLabel*>(label)->text();
    }

    TemporaryDirectory folder;
};

} // namespace

TEST_F(IntroTest, SpaceIsToldByWhatTheChoiceNeeds)
{
    // The two sizes add up to the 20 GB of the texts below.
    Intro intro{nullptr, 10, 10};
    EXPECT_TRUE(Text(intro, "sizeWarningLabel").contains("At least 20 GB"));
    EXPECT_TRUE(Text(intro, "lblExplanation1").contains("2026"));

    // The program chooses once, and people after it.
    intro.setStatus(FreespaceChecker::CheckOk, "", 29 * GB);
    // With 29 GB free the dialog turns pruning on: 2 GB of kept blocks and 10 GB of other data
    // make 12 GB.
    EXPECT_TRUE(Text(intro, "sizeWarningLabel").contains("Approximately 12 GB"));
    EXPECT_TRUE(Text(intro, "lblPruneSuffix").contains(" 6 day"));
    // 2,000,000,000 bytes divided by 1,048,576 are 1907.3 MiB, rounded down.
    EXPECT_EQ(intro.pruneSizeMiB(), 1'907);
    intro.findChild<QCheckBox*>("prune")->setChecked(false);

    // Pruning was just switched off by hand, so 15 GB does not switch it on again and the need
    // stays at 20 GB. The three values stand for too little, enough but tight, and plenty.
    for (const auto& [free, text] : {std::pair{15, "15 GB of space available (of 20 GB needed)."},
                                     {25, "25 GB of space available (20 GB needed for full chain)."},
                                     {30, "30 GB of space available."}}) {
        intro.setStatus(FreespaceChecker::CheckOk, "", free * GB);
        EXPECT_EQ(Text(intro, "freeSpace"), text);
    }
    intro.findChild<QCheckBox*>("prune")->setChecked(true);
    // Keeping 11 GB is more than the 10 GB of blocks there are, so pruning saves nothing and the
    // full size is named again.
    intro.findChild<QSpinBox*>("pruneGB")->setValue(11);
    EXPECT_TRUE(Text(intro, "sizeWarningLabel").contains("At least 20 GB"));
}

TEST_F(IntroTest, ANodeThatIsThereKeepsItsBlocks)
{
    const std::filesystem::path node = folder.Path() / "node";
    // A chainstate folder below the chain's own folder marks a node that has run here before.
    std::filesystem::create_directories(node / "regtest/chainstate");
    Intro intro{nullptr, 10, 10};
    const auto* prune = intro.findChild<QCheckBox*>("prune");
    // The space is equally short each time, so the folder alone makes the difference. Going back
    // to "new" shows that the suggestion is made again for each folder.
    for (const auto& [path, prunes] :
         {std::pair{folder.Path() / "new", true}, {node, false}, {folder.Path() / "new", true}}) {
        intro.showDirectory(GUIUtil::PathToText(path));
        intro.setStatus(FreespaceChecker::CheckOk, "", 5 * GB);
        EXPECT_EQ(prune->isChecked(), prunes) << path;
    }
}

TEST_F(IntroTest, SaysNothingOfADownloadWhereThereIsNone)
{
    const Intro intro{nullptr, 0, 0};
    EXPECT_FALSE(Text(intro, "sizeWarningLabel").contains(" GB"));
    EXPECT_TRUE(intro.findChild<QLabel*>("lblExplanation1")->isHidden());
    EXPECT_TRUE(intro.findChild<QLabel*>("lblExplanation2")->isHidden());
}

TEST_F(IntroTest, TheCommandLineDecidesOnPruning)
{
    // 550 MiB are about 0.58 GB, rounded up to 1. The value 1 turns pruning on without a target,
    // so the box keeps its default of 2, as it does for 0, which turns pruning off.
    for (const auto& [option, checked, target] :
         {std::tuple{"550", true, 1}, {"1", true, 2}, {"0", false, 2}}) {
        g_process_args.ForceOption("-prune", option);
        const Intro intro{nullptr, 10, 10};
        const auto* prune = intro.findChild<QCheckBox*>("prune");
        EXPECT_FALSE(prune->isEnabled());
        EXPECT_EQ(prune->isChecked(), checked);
        EXPECT_EQ(intro.findChild<QSpinBox*>("pruneGB")->value(), target);
    }
}

TEST_F(IntroTest, OnlyAUsablePlaceIsAccepted)
{
    Intro intro{nullptr, 10, 10};
    // A folder that can still be created is fine, even two levels deep. A name of 300 characters
    // exceeds the 255 that common file systems allow, and the last path is not a directory.
    for (const auto& [path, usable] : {std::pair{folder.Path() / "new/place", true},
                                       {folder.Path() / std::string(300, 'x'), false},
                                       {folder.Path(), true},
                                       {"/proc/self/exe", false}}) {
        intro.showDirectory(GUIUtil::PathToText(path));
        // Until the new folder has been checked it cannot be accepted, whatever the result for the
        // one before.
        EXPECT_FALSE(CanAccept(intro));
        // Emptied so that the next text must come from the check of this path. Its result arrives
        // through the event loop, so it cannot slip in before the wait.
        intro.findChild<QLabel*>("errorMessage")->clear();
        ASSERT_TRUE(WaitUntil([&] { return !Text(intro, "errorMessage").isEmpty(); }));
        EXPECT_EQ(CanAccept(intro), usable) << path;
    }
}

TEST_F(IntroTest, AsksOnceAndRemembers)
{
    const std::filesystem::path place = folder.Path() / "chosen";
    // The next start may come from elsewhere.
    QSettings{}.setValue("strDataDir", GUIUtil::PathToText(std::filesystem::relative(place)));
    // askDataDirectoryIfNeeded blocks while its dialog is open, so the answer has to be queued
    // before the call.
    QTimer::singleShot(0, qApp, [] {
        QWidget* dialog = nullptr;
        ASSERT_TRUE(WaitUntil([&] {
            dialog = QApplication::activeModalWidget();
            return dialog && CanAccept(*static_cast<QDialog*>(dialog));
        }));
        EXPECT_TRUE(Text(*static_cast<QDialog*>(dialog), "storageLabel").contains("is missing"));
        static_cast<QDialog*>(dialog)->accept();
    });
    bool did_show = false;
    // A value the function cannot return for a valid choice, so the check below proves that it was
    // set.
    int64_t prune_mib = -1;
    EXPECT_TRUE(Intro::askDataDirectoryIfNeeded(did_show, prune_mib));
    EXPECT_TRUE(did_show);
    EXPECT_GE(prune_mib, 0);
    EXPECT_TRUE(std::filesystem::is_directory(place));
    // The relative path from the settings has become absolute, both in the option and in the
    // settings.
    EXPECT_EQ(g_process_args.OptionString("-datadir", ""), place.string());
    EXPECT_EQ(QSettings{}.value("strDataDir").toString(), GUIUtil::PathToText(place));

    // -datadir is set now, even if people want to be asked.
    QSettings{}.setValue("fReset", true);
    EXPECT_TRUE(Intro::askDataDirectoryIfNeeded(did_show, prune_mib));
    EXPECT_FALSE(did_show);
}
