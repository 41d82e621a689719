/*
 * Drives a ModalOverlay laid over a small window and reads back what a user would notice: label
 * texts, geometry, focus and the triggered signal. The fixture pins the wall clock and the chain,
 * since the header estimates depend on both. A test feeds in tips or headers, shows the overlay
 * and compares. Geometry and the final hiding are waited for, because they may follow after the
 * call that causes them.
 */
#include "qt/modal_overlay.h"

#include "test/support/qt_test.h"

#include "kernel/chain_selection.h"
#include "qt/support/text_formatters.h"
#include "util/clock.h"

#include <QLabel>
#include <QPushButton>

using namespace std::chrono_literals;

namespace {

class ModalOverlayTest : public QtTest
{
protected:
    ModalOverlayTest()
    {
        SelectChainParams(ChainType::MAIN);
        SetMockTime(1'800'000'000);
        m_window.resize(640, 480);
        m_window.show();
        QObject::connect(&m_overlay, &ModalOverlay::triggered, [this](bool hidden) { m_signals << hidden; });
    }
    ~ModalOverlayTest() override
    {
        SetMockTime(0);
        ClearSteadyMockTime();
    }

    QString Text(const char* label) const { return m_overlay.findChild<QLabel*>(label)->text(); }
    // The steady clock has to move before updateTip(), as the speed is worked out from the times
    // at which progress was reported.
    void UpdateTip(std::chrono::milliseconds time, double progress)
    {
        SetSteadyMockTime(time);
        m_overlay.updateTip(10, QDateTime::fromSecsSinceEpoch(1'700'000'000), progress);
    }
    void Show() { m_overlay.showHide(/*hide=*/false, /*user_requested=*/true); }

    // Declared before the overlay, which is its child: the overlay is destroyed first and has left
    // the window by the time that deletes its children.
    QWidget m_window;
    ModalOverlay m_overlay{/*enable_wallet=*/true, &m_window};
    QList<bool> m_signals;
};

} // namespace

TEST_F(ModalOverlayTest, StaysAwayOnceTheUserHasClosedIt)
{
    // Two calls give one signal, false meaning not hidden. After the close button showHide()
    // without arguments has no effect, while toggleVisibility() still opens the overlay.
    m_overlay.showHide();
    m_overlay.showHide();
    EXPECT_EQ(m_signals, QList<bool>{false});
    m_overlay.findChild<QPushButton*>("closeButton")->click();
    m_overlay.showHide();
    EXPECT_FALSE(m_overlay.isLayerVisible());
    m_overlay.toggleVisibility();
    EXPECT_TRUE(m_overlay.isLayerVisible());
    EXPECT_EQ(m_signals, (QList<bool>{false, true, false}));
}

TEST_F(ModalOverlayTest, CoversItsWindowAtEverySize)
{
    Show();
    m_window.resize(900, 700);
    EXPECT_TRUE(WaitUntil([&] { return m_overlay.geometry() == QRect(0, 0, 900, 700); }));
    m_overlay.toggleVisibility();
    EXPECT_TRUE(WaitUntil([&] { return m_overlay.isHidden(); }));
}

TEST_F(ModalOverlayTest, LargeLettersAreNotCut)
{
    QFont large = QApplication::font();
    large.setPointSizeF(large.pointSizeF() * 1.5);
    QApplication::setFont(large);
    m_window.resize(640, 400);
    Show();
    EXPECT_TRUE(WaitUntil([&] { return m_overlay.geometry() == QRect(0, 0, 640, 400); }));
    for (const QLabel* label : m_overlay.findChildren<QLabel*>()) {
        // A label that wraps needs more height the narrower it is, so it is asked at its actual
        // width.
        const int needed =
            label->hasHeightForWidth() ? label->heightForWidth(label->width()) : label->sizeHint().height();
        EXPECT_GE(label->height(), needed) << label->objectName().toStdString();
    }
}

TEST_F(ModalOverlayTest, KeepsTheKeyboardFromWhatItCovers)
{
    QPushButton covered{&m_window};
    covered.show();
    m_window.activateWindow();
    covered.setFocus();
    // If the button could not take the focus at all, the last check would prove nothing.
    ASSERT_TRUE(WaitUntil([&] { return covered.hasFocus(); }));
    Show();
    covered.setFocus();
    EXPECT_TRUE(m_overlay.findChild<QPushButton*>("closeButton")->hasFocus());
}

TEST_F(ModalOverlayTest, TellsHowFarTheBlocksAre)
{
    m_overlay.setBestHeader(1'000, QDateTime::fromSecsSinceEpoch(1'800'000'100), /*presync=*/false);
    // 0.99999 is cut to 99.99%, not rounded up to 100.00%.
    UpdateTip(1s, 0.99999);
    Show();
    EXPECT_EQ(Text("numberOfBlocksLeft"), "990");
    EXPECT_EQ(Text("percentageProgress"), "99.99%");
}

TEST_F(ModalOverlayTest, TellsHowFarTheHeadersAre)
{
    const int64_t spacing = GetChainParams().consensus.targetSpacing;
    // The header is 1000 block spacings behind the mocked time, so 1000 more are expected: 3000 of
    // 4000 is 75.0%, later 1000 of 2000 is 50.0%.
    const QDateTime date = QDateTime::fromSecsSinceEpoch(1'800'000'000 - 1'000 * spacing);
    m_overlay.setBestHeader(3'000, date, /*presync=*/true);
    Show();
    EXPECT_EQ(Text("numberOfBlocksLeft"), "Unknown. Checking headers (3000, 75.0%)…");
    m_overlay.showHide(/*hide=*/true);
    m_overlay.setBestHeader(1'000, date, /*presync=*/false);
    Show();
    EXPECT_EQ(Text("numberOfBlocksLeft"), "Unknown. Syncing headers (1000, 50.0%)…");
}

TEST_F(ModalOverlayTest, GuessesTheRestOnlyFromHalfAMinuteOn)
{
    UpdateTip(100s, 0.25);
    UpdateTip(129s, 0.3);
    Show();
    EXPECT_EQ(Text("expectedTimeLeft"), "calculating…");
    m_overlay.showHide(/*hide=*/true);
    // Measured from the first sample, 0.25 in 64 seconds makes 14.0625 per hour, and the remaining
    // 0.5 takes 128 seconds. The earlier pair was 29 seconds apart, too little for a guess.
    UpdateTip(164s, 0.5);
    Show();
    EXPECT_EQ(Text("progressIncreasePerH"), "1406.25%");
    EXPECT_EQ(Text("expectedTimeLeft"), GUIUtil::FormatNiceTimeOffset(128));
}

TEST_F(ModalOverlayTest, WithoutAWalletItSaysNothingOfBalances)
{
    const ModalOverlay overlay{/*enable_wallet=*/false, &m_window};
    EXPECT_TRUE(overlay.findChild<QLabel*>("infoText")->isHidden());
    EXPECT_TRUE(
        overlay.findChild<QLabel*>("infoTextStrong")->text().startsWith("Quorvane Core is currently"));
}
