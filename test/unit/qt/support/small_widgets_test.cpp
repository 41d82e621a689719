/*
 * Checks small helpers of the user interface: event filters for tool tips, labels and stray
 * clicks, tinted icons, network names, question boxes, clipboard copies, font fitting, the coin
 * list and notifications. Most tests build a widget, send it events directly and look at its
 * state. Question boxes and notifications open without blocking, so a helper searches the
 * top-level windows for the visible box. Tests that change the application palette or install an
 * application-wide filter must not leave that behind.
 */
#include "test/support/qt_test.h"

#include "qt/support/coin_control_tree.h"
#include "qt/support/network_style.h"
#include "qt/support/notificator.h"
#include "qt/support/platform_style.h"
#include "qt/support/small_widgets.h"
#include "qt/support/window_helpers.h"

#include <QClipboard>
#include <QMouseEvent>
#include <QPointer>
#include <QPushButton>
#include <QScreen>
#include <QStandardItemModel>
#include <QTableView>
#include <QWindow>

using SmallWidgets = QtTest;

namespace {

// Returns the first visible box, or null if there is none. A box that is hidden but not yet
// deleted is passed over.
QMessageBox* OpenBox()
{
    for (QWidget* widget : QApplication::topLevelWidgets()) {
        auto* box = qobject_cast<QMessageBox*>(widget);
        if (box && box->isVisible()) return box;
    }
    return nullptr;
}

// Samples the middle of an eight-pixel rendering, which is enough for icons of one solid colour.
QColor PixelOf(const QIcon& icon) { return icon.pixmap(8).toImage().pixelColor(4, 4); }

} // namespace

TEST_F(SmallWidgets, LongToolTipsWrap)
{
    QWidget widget;
    GUIUtil::ToolTipToRichTextFilter filter{10, nullptr};
    widget.installEventFilter(&filter);
    // The limit is 10: a text of just that length stays, a longer plain one is escaped and wrapped
    // in qt tags. Text that is rich already passes unchanged, which matters because setting the
    // wrapped text raises another change event.
    for (const auto& [set, shown] :
         {std::pair{"1234567890", "1234567890"}, std::pair{"1 < 2 > 3 &", "<qt>1 &lt; 2 &gt; 3 &amp;</qt>"},
          std::pair{"<qt>long enough</qt>", "<qt>long enough</qt>"},
          std::pair{"<b>long enough</b>", "<b>long enough</b>"}}) {
        widget.setToolTip(set);
        EXPECT_EQ(widget.toolTip().toStdString(), shown);
    }
}

TEST_F(SmallWidgets, ALabelLosesItsSelectionWithTheFocus)
{
    QLabel label{"some text"};
    label.setTextInteractionFlags(Qt::TextSelectableByMouse);
    GUIUtil::LabelOutOfFocusEventFilter filter{nullptr};
    label.installEventFilter(&filter);
    label.setSelection(0, 4);
    // The popup reason comes first, since it must keep the selection for the second round. Opening
    // a context menu takes focus for that reason, and its copy command needs the selected text.
    for (const auto reason : {Qt::PopupFocusReason, Qt::TabFocusReason}) {
        QFocusEvent out{QEvent::FocusOut, reason};
        QCoreApplication::sendEvent(&label, &out);
        EXPECT_EQ(label.hasSelectedText(), reason == Qt::PopupFocusReason);
    }
    // Dropping the selection must not cost the label its ability to be selected again.
    EXPECT_EQ(label.textInteractionFlags(), Qt::TextSelectableByMouse);
}

TEST_F(SmallWidgets, IconsFollowThePalette)
{
    const QPalette before = QApplication::palette();
    const auto style = PlatformStyle::Create("other");
    QPixmap green{8, 8};
    green.fill(Qt::green);
    QPushButton button;
    button.setIcon(QIcon{green});
    // The tint is applied at once and again on a palette change; the green of the source picture
    // does not survive.
    style->KeepTinted(&button);
    EXPECT_EQ(PixelOf(button.icon()), before.color(QPalette::WindowText));

    QPalette dark;
    dark.setColor(QPalette::WindowText, Qt::white);
    QApplication::setPalette(dark);
    EXPECT_EQ(PixelOf(button.icon()), QColor{Qt::white});
    // The palette belongs to the whole application, so the old one is restored for later tests.
    QApplication::setPalette(before);
    EXPECT_FALSE(PlatformStyle::Create("linux"));
}

TEST_F(SmallWidgets, EachNetworkHasANameOfItsOwn)
{
    for (const auto& [chain, name, suffix] :
         {std::tuple{ChainType::MAIN, "Quorvane-Qt", ""},
          std::tuple{ChainType::TESTNET5, "Quorvane-Qt-testnet5", "[testnet5]"},
          std::tuple{ChainType::SIGNET, "Quorvane-Qt-signet", "[signet]"},
          std::tuple{ChainType::REGTEST, "Quorvane-Qt-regtest", "[regtest]"}}) {
        const auto style = NetworkStyle::Create(chain);
        EXPECT_EQ(style->applicationName(), name);
        EXPECT_EQ(style->titleSuffix(), suffix);
    }
    // A value outside the enumeration gives null instead of a default style.
    EXPECT_FALSE(NetworkStyle::Create(static_cast<ChainType>(9)));
}

TEST_F(SmallWidgets, ReturnOnAFreshQuestionMeansNo)
{
    QWidget parent;
    int accepted = 0;
    int others = 0;
    // The call returns while the question is still open, so the box can be picked up and answered
    // afterwards.
    const auto ask = [&] {
        GUIUtil::AskToConfirm(
            &parent, "title", "<b>text</b>", "Do it", [&] { ++accepted; }, "Other", [&] { ++others; });
        return OpenBox();
    };
    const auto close = [](QMessageBox* box, const std::function<void()>& answer) {
        // Turns null when the box is deleted, which happens some time after the answer. Events
        // still queued are then handled, so a late callback would be counted too. The raw pointer
        // dangles from here on, which is why a new question is asked before the next answer.
        const QPointer<QMessageBox> open{box};
        answer();
        EXPECT_TRUE(WaitUntil([&] { return !open; }));
        QCoreApplication::processEvents();
    };
    QMessageBox* box = ask();
    close(box, [&] { PressKey(*box->defaultButton(), Qt::Key_Return); });
    box = ask();
    close(box, [&] { PressKey(*box, Qt::Key_Escape); });
    // Neither Return on the default button nor Escape may run a callback.
    EXPECT_EQ(accepted + others, 0);

    const auto click = [&](const QString& text) {
        for (QAbstractButton* button : box->buttons()) {
            // Returns right after the click, so the button list is not walked any further once the
            // box has begun to close.
            if (button->text() == text) return button->click();
        }
    };
    box = ask();
    close(box, [&] { click("Do it"); });
    EXPECT_EQ(accepted, 1);
    box = ask();
    close(box, [&] { click("Other"); });
    EXPECT_EQ(others, 1);
}

TEST_F(SmallWidgets, ALongQuestionFitsOnTheScreen)
{
    QWidget parent;
    GUIUtil::AskToConfirm(&parent, "title", QString{"a recipient<br>"}.repeated(200), "Send", [] {});
    QMessageBox* box = OpenBox();
    ASSERT_TRUE(box);
    // Two hundred lines would make the box taller than most screens. Limiting the height is not
    // enough if the buttons are cut off, so the position of Cancel is checked in box coordinates
    // as well.
    EXPECT_LE(box->height(), box->screen()->availableSize().height());
    const QAbstractButton* cancel = box->button(QMessageBox::Cancel);
    EXPECT_TRUE(box->rect().contains(QRect{cancel->mapTo(box, {0, 0}), cancel->size()}));
}

TEST_F(SmallWidgets, TheRestOfADoubleClickOnAQuestionIsDropped)
{
    GUIUtil::SurplusClickFilter filter;
    // Installed on the application, so it sees the clicks for both windows. Qt removes it when the
    // filter is destroyed.
    qApp->installEventFilter(&filter);
    QPushButton behind;
    QDialog question;
    question.setModal(true);
    int clicks = 0;
    QObject::connect(&behind, &QPushButton::clicked, [&] { ++clicks; });
    // The windows must be shown first, since the events below go to their native window handles.
    behind.show();
    question.show();
    const auto click = [](const QWidget& widget, unsigned long time) {
        for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease}) {
            QMouseEvent event{type, {5, 5}, Qt::LeftButton, Qt::LeftButton, Qt::NoModifier};
            // The filter judges by the time stamp in the event, so the test needs no real waiting.
            event.setTimestamp(time);
            QCoreApplication::sendEvent(widget.windowHandle(), &event);
        }
    };
    click(question, 10'000);
    question.hide();
    // The two clicks follow the one on the question by 150 and 300 ms and are dropped, although
    // the question is gone. After a pause, at 11,000, clicks count again, even two that are just
    // 100 ms apart.
    click(behind, 10'150);
    click(behind, 10'300);
    EXPECT_EQ(clicks, 0);
    click(behind, 11'000);
    click(behind, 11'100);
    EXPECT_EQ(clicks, 2);
}

TEST_F(SmallWidgets, CopiesTheFirstSelectedRow)
{
    QStandardItemModel model;
    for (const char* text : {"a", "b", ""})
        model.appendRow({new QStandardItem{text}, new QStandardItem{"x"}});
    QTableView view;
    view.setModel(&model);
    view.setSelectionBehavior(QAbstractItemView::SelectRows);
    GUIUtil::SetClipboardText("before");
    // With no selection, or no view at all, the clipboard keeps its content.
    GUIUtil::CopySelectedColumn(&view, 0);
    GUIUtil::CopySelectedColumn(nullptr, 0);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "before");
    view.selectRow(1);
    GUIUtil::CopySelectedColumn(&view, 0);
    EXPECT_EQ(QGuiApplication::clipboard()->text(), "b");
    view.selectRow(2);
    // The last row is empty in column 0 but not in column 1, so the answer depends on the column
    // asked for.
    EXPECT_FALSE(GUIUtil::SelectedColumnHasText(&view, 0, Qt::DisplayRole));
    EXPECT_TRUE(GUIUtil::SelectedColumnHasText(&view, 1, Qt::DisplayRole));
}

TEST_F(SmallWidgets, FindTheGreatestFontThatFits)
{
    EXPECT_EQ(GUIUtil::FitFontSize(10'000, "text", QFont{}, 6, 12), 12);
    // If even the smallest size is too wide, the result is half a point below the minimum, so
    // callers can get a value outside their range.
    EXPECT_EQ(GUIUtil::FitFontSize(0, "text", QFont{}, 6, 12), 5.5);
}

TEST_F(SmallWidgets, SpaceTicksTheCurrentCoin)
{
    CoinControlTreeWidget tree;
    auto* coin = new QTreeWidgetItem(&tree);
    coin->setCheckState(0, Qt::Unchecked);
    tree.setCurrentItem(coin, 0);
    PressKey(tree, Qt::Key_Space);
    EXPECT_EQ(coin->checkState(0), Qt::Checked);
    // Space must not tick a disabled coin, although it is still the current item.
    coin->setDisabled(true);
    PressKey(tree, Qt::Key_Space);
    EXPECT_EQ(coin->checkState(0), Qt::Checked);
}

TEST_F(SmallWidgets, WithoutATrayOnlyCriticalMessagesAreShown)
{
    QWidget window;
    Notificator notificator{"program", nullptr, &window};
    // With no tray icon to show it, a plain message is dropped.
    notificator.notify(Notificator::Information, "title", "text");
    EXPECT_FALSE(OpenBox());
    notificator.notify(Notificator::Critical, "title", QString(600, 'x'));
    QMessageBox* box = OpenBox();
    ASSERT_TRUE(box);
    EXPECT_FALSE(box->isModal());
    // 600 characters are cut to 499 and an ellipsis, 500 in total.
    EXPECT_EQ(box->text(), QString(499, 'x') + QChar{0x2026});
}
