/*
 * Drives the main window after a successful start and checks what people see: status icons, the
 * sync bar, message boxes, menus and progress dialogs. The fake node's callbacks are called as a
 * node would call them, in one test from a second thread, and AnswerNextBox stands in for the
 * person at the screen. Indicators are found by their tool tips and compared by image. The last
 * test builds a second window with wallets enabled.
 */
#include "test/unit/qt/application_fixture.h"

#include "interfaces/ui_signals.h"
#include "qt/rpc_console.h"
#include "qt/support/platform_style.h"
#include "qt/support/small_widgets.h"
#include "util/clock.h"
#include "util/translation.h"

#include <QCloseEvent>
#include <QDateTime>
#include <QMenuBar>
#include <QStatusBar>
#include <QToolBar>

#include <algorithm>
#include <atomic>
#include <thread>

namespace {

class MainWindowTest : public ApplicationTest
{
protected:
    // The tests need a window that is already shown, so the start is finished here.
    MainWindowTest()
    {
        application->requestInitialize();
        EXPECT_TRUE(WaitUntil([&] { return window->isVisible(); }));
    }
    // The shutdown must have reached the node before the application goes away. Mock time is
    // global, and 0 gives later tests the real clock back.
    ~MainWindowTest() override
    {
        application->requestShutdown();
        EXPECT_TRUE(WaitUntil([&] { return node().shutdowns == 1; }));
        SetMockTime(0);
    }

    // The indicator whose tool tip has the text; null when there is none.
    GUIUtil::ClickableLabel* Indicator(const QString& tool_tip) const
    {
        for (auto* label : window->findChildren<GUIUtil::ClickableLabel*>()) {
            if (label->toolTip().contains(tool_tip)) return label;
        }
        return nullptr;
    }
};

QImage IconImage(const QLabel& label) { return label.pixmap(Qt::ReturnByValue).toImage(); }

// Draws the icon with the same kind of label as the window, so colouring and scaling agree and the
// images can be compared pixel by pixel.
QImage ExpectedImage(const QString& icon)
{
    const auto style = PlatformStyle::Create("other");
    GUIUtil::ThemedLabel label{style.get()};
    label.SetThemedPixmap(":/icons/" + icon, 16, 16);
    return IconImage(label);
}

} // namespace

TEST_F(MainWindowTest, ConnectionsFillTheirIcon)
{
    // The values lie on both sides of each step: 1 to 3, 4 to 6, 7 to 9, and 10 or more.
    const std::pair<int, const char*> cases[]{{0, "connect_0"}, {1, "connect_1"}, {3, "connect_1"},
                                              {4, "connect_2"}, {6, "connect_2"}, {7, "connect_3"},
                                              {9, "connect_3"}, {10, "connect_4"}};
    for (const auto& [count, icon] : cases) {
        SCOPED_TRACE(count);
        node().outbound = count;
        window->setNumConnections(count);
        // The singular is also contained in the plural, so one text finds the label for all
        // counts.
        const auto* label = Indicator(QString("%1 active connection").arg(count));
        ASSERT_TRUE(label);
        EXPECT_EQ(IconImage(*label), ExpectedImage(icon));
    }
    node().network_active = false;
    window->setNetworkActive(false);
    ASSERT_TRUE(Indicator("Network activity disabled."));
    EXPECT_EQ(IconImage(*Indicator("Network activity disabled.")), ExpectedImage("network_disabled"));
}

TEST_F(MainWindowTest, ATipOfNinetyMinutesIsBehind)
{
    const QDateTime tip = QDateTime::fromSecsSinceEpoch(1'800'000'000);
    const auto* bar = window->findChild<QProgressBar*>();
    ASSERT_TRUE(bar);

    // The tip is exactly 5,400 seconds old, which already counts as behind; one second less,
    // further down, does not. The clock is set before setNumBlocks, which works out the age.
    SetMockTime(1'800'005'400);
    window->setNumBlocks(7, tip, 0.5, SyncType::BlockSync, SyncState::INITIAL_DOWNLOAD);
    EXPECT_TRUE(Indicator("Catching up…"));
    EXPECT_TRUE(bar->isVisible());
    // The bar counts in billionths, so a progress of 0.5 is 500,000,000.
    EXPECT_EQ(bar->value(), 500'000'000);

    SetMockTime(1'800'005'399);
    window->setNumBlocks(8, tip, 1, SyncType::BlockSync, SyncState::POST_INITIAL);
    EXPECT_TRUE(Indicator("Up to date"));
    EXPECT_FALSE(bar->isVisible());
}

TEST_F(MainWindowTest, TheNodesThreadWaitsForTheAnswerToAQuestionAndForNothingElse)
{
    // Called on the GUI thread, where waiting for an answer would hang the test; a plain message
    // returns at once.
    EXPECT_FALSE(node().on_message_box(UntranslatedString("For later"), "", /*style=*/0));

    // -1 means no answer yet; the callback's bool turns it into 0 or 1.
    std::atomic<int> answer{-1};
    // The question blocks its caller until the box is closed, while the GUI thread must stay free
    // to show that box.
    std::thread thread{[&] {
        answer = node().on_question({"Rebuild <b>now</b>?", "Jetzt neu?"}, "", "",
                                    MessageBoxStyle::ERROR_QUESTION);
    }};
    AnswerNextBox(QMessageBox::Ok, [&](const QMessageBox& box) {
        // The box is open and the answer still missing, so the other thread is really waiting.
        EXPECT_EQ(answer, -1);
        EXPECT_EQ(box.windowTitle(), "Quorvane Core");
        // The translation is the main text and the original goes into the details. As plain text,
        // the tags are shown and not interpreted.
        EXPECT_EQ(box.text(), "Jetzt neu?");
        EXPECT_EQ(box.detailedText(), "Original message:\nRebuild <b>now</b>?");
        EXPECT_EQ(box.textFormat(), Qt::PlainText);
        EXPECT_TRUE(box.button(QMessageBox::Abort));
    });
    EXPECT_TRUE(WaitUntil([&] { return answer != -1; }));
    EXPECT_EQ(answer, 1);
    // Destroying a thread that has not been joined would end the whole test program.
    thread.join();
}

TEST_F(MainWindowTest, ErrorsWithoutATitleGetOne)
{
    // Set up first, because message does not return until the box is closed.
    AnswerNextBox(QMessageBox::Ok, [](const QMessageBox& box) {
        EXPECT_EQ(box.windowTitle(), "Quorvane Core - Error");
        EXPECT_EQ(box.text(), "Error: <i>bad</i>");
    });
    bool answer = false;
    window->message("", "<i>bad</i>", MessageBoxStyle::ERROR, &answer);
    EXPECT_TRUE(answer);
}

TEST_F(MainWindowTest, WithoutWalletsTheNodeWindowIsTheContent)
{
    // There is no wallet view to show, so the RPC console fills the window itself.
    EXPECT_TRUE(qobject_cast<RPCConsole*>(window->centralWidget()));
    EXPECT_TRUE(window->findChildren<QToolBar*>().isEmpty());
    QStringList texts;
    for (const QAction* menu : window->menuBar()->actions()) {
        for (const QAction* action : menu->menu()->actions()) texts << action->text();
    }
    // Without its first letter the word matches both "Wallet" and "wallet".
    EXPECT_FALSE(texts.join(' ').contains("allet")) << texts.join(' ').toStdString();
    EXPECT_FALSE(texts.contains("&Sending addresses"));
}

TEST_F(MainWindowTest, ShowsTheProgressOfLongWork)
{
    // Progress starts with 0 and ends with 100; a value between them without a start must not open
    // a dialog.
    window->showProgress("Rescanning…", 50); // nothing has begun
    EXPECT_FALSE(QApplication::activeModalWidget());
    window->showProgress("Rescanning…", 0);
    ASSERT_TRUE(WaitUntil([] { return QApplication::activeModalWidget(); }));
    window->showProgress("", 100);
    EXPECT_TRUE(WaitUntil([] { return !QApplication::activeModalWidget(); }));
}

TEST_F(MainWindowTest, OnlyAnEncryptedWalletGetsTheTick)
{
    // The option is switched just while this second window is built and put back afterwards, as
    // the fixture's own window runs without wallets.
    g_process_args.ForceOption("-disablewallet", "0");
    const auto style = PlatformStyle::Create("other");
    const auto network_style = NetworkStyle::Create(ChainType::REGTEST);
    const QuorvaneGUI with_wallets{node(), style.get(), network_style.get()};
    g_process_args.ForceOption("-disablewallet", "1");

    // Kept in a variable because the iterator found below points into this list.
    const auto actions = with_wallets.findChildren<QAction*>();
    const auto encrypt = std::ranges::find_if(
        actions, [](const QAction* action) { return action->text() == "&Encrypt Wallet…"; });
    ASSERT_NE(encrypt, actions.end());
    (*encrypt)->setEnabled(true);
    (*encrypt)->trigger(); // and nothing comes of it
    // Triggering a checkable action flips its tick by itself. No wallet was encrypted, so the
    // window has to take the tick back.
    EXPECT_FALSE((*encrypt)->isChecked());
}
