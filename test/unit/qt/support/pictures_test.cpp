/*
 * Draws a traffic graph and a QR code and checks them by the colour of their pixels. For the
 * graph, a mocked steady clock and a byte counter held by the fixture replace real time and
 * traffic; a step advances both and then fires the graph's timer by hand. The graph scales itself
 * to its highest rate, so the tests mostly compare relative heights.
 */
#include "test/support/qt_test.h"

#include "qt/support/qr_image.h"
#include "qt/support/traffic_graph.h"
#include "util/clock.h"

#include <QTimerEvent>

using namespace std::chrono_literals;

namespace {

class TrafficGraph : public QtTest
{
protected:
    TrafficGraph()
    {
        SetSteadyMockTime(now);
        // With 101 rows, one row is one percent. At 300 columns for five minutes, one column is
        // one second.
        graph.resize(300, 101);
        graph.setRange(5min);
        graph.setSource([this] { return std::pair{received, quint64{0}}; });
    }
    // Without this, later tests would run on a stopped clock.
    ~TrafficGraph() override { ClearSteadyMockTime(); }

    void Step(quint64 bytes, std::chrono::milliseconds length = 1s)
    {
        // Counter and clock must move before the timer fires, because the graph samples both then.
        // QTimer reacts just to its own id, so the event carries it.
        received += bytes;
        now += length;
        SetSteadyMockTime(now);
        auto* timer = graph.findChild<QTimer*>();
        QTimerEvent fire{timer->timerId()};
        QCoreApplication::sendEvent(timer, &fire);
    }

    // How high the green reaches, in percent of the graph.
    int HeightAt(int x)
    {
        const QImage picture = graph.grab().toImage();
        // Searches from the top, so the first clearly green pixel is the peak; -1 means there is
        // none.
        for (int y = 0; y < 101; ++y) {
            const QColor pixel = picture.pixelColor(x, y);
            if (pixel.green() > pixel.blue() + 50 && pixel.green() > pixel.red() + 50) return 100 - y;
        }
        return -1;
    }
    int Highest()
    {
        int highest = -1;
        for (int x = 0; x < 300; ++x) highest = std::max(highest, HeightAt(x));
        return highest;
    }

    std::chrono::milliseconds now{1'000h};
    // Declared before the graph, and so alive as long as the graph can call the source that reads
    // it.
    quint64 received{5'000};
    TrafficGraphWidget graph{nullptr};
};

} // namespace

TEST_F(TrafficGraph, ShowsARateAtTheRightEdge)
{
    EXPECT_EQ(HeightAt(299), -1);
    Step(10'000);
    EXPECT_NEAR(HeightAt(299), 100, 1);
    Step(10'000, 2s);
    // 10,000 bytes in two seconds is half the earlier rate.
    EXPECT_NEAR(HeightAt(299), 50, 1);
    EXPECT_EQ(HeightAt(290), -1);
    graph.clear();
    // After clearing, the first sample is just a starting point and draws nothing. The next, 500
    // B/s, reaches half, so the scale does not shrink below 1 kB/s.
    Step(10'000);
    EXPECT_EQ(Highest(), -1);
    Step(500);
    EXPECT_NEAR(HeightAt(299), 50, 1);
}

TEST_F(TrafficGraph, LeavesAGapWhereNothingWasMeasured)
{
    Step(1'000);
    Step(1'000'000, 60s);
    Step(1'000);
    EXPECT_NEAR(Highest(), 100, 1);
    // This column lies about 30 seconds back, inside the 60-second step, which is too long to
    // count as a measurement.
    EXPECT_EQ(HeightAt(270), -1);
    // The total falls from 1,007,000 to 10, and the earlier peaks still fill the graph.
    received = 0; // another node
    Step(10);
    EXPECT_NEAR(Highest(), 100, 1);
}

TEST_F(TrafficGraph, ShowsAShortBurstWithinADay)
{
    for (int i = 0; i < 100; ++i) Step(i == 50 ? 10'000 : 0);
    graph.setRange(24h);
    // A column now spans 288 seconds, yet the one-second burst must not vanish in it.
    EXPECT_NEAR(Highest(), 100, 1);
    for (int i = 0; i < 4'000; ++i) Step(0);
    // The fine samples are gone by now: 10,000 bytes over 30 seconds is 333 B/s, a third of the
    // smallest scale.
    EXPECT_NEAR(Highest(), 33, 1); // of 1 kB/s, on average over 30 seconds
    graph.setRange(5min);
    EXPECT_LE(Highest(), 0);
}

TEST_F(QtTest, ALinkBecomesAPictureUnlessItIsTooLong)
{
    QRImageWidget widget;
    ASSERT_TRUE(widget.setQR("quorvane:zeqr1abc"));
    const QImage code = widget.exportImage();
    EXPECT_EQ(code.width(), code.height());
    EXPECT_NEAR(code.width(), 300, 20);
    // The corner of the first finder pattern, behind a border of four modules.
    const int module = code.width() / 29;
    // The smallest QR symbol has 21 modules a side, which with the border makes 29.
    EXPECT_EQ(code.pixelColor(4 * module - 1, 4 * module), QColor{Qt::white});
    EXPECT_EQ(code.pixelColor(4 * module, 4 * module), QColor{Qt::black});

    ASSERT_TRUE(widget.setQR("quorvane:zeqr1abc", QString(64, 'x')));
    EXPECT_GT(widget.exportImage().height(), code.height());
    // A refused text also removes the previous picture, so no stale code can be exported.
    EXPECT_FALSE(widget.setQR(QString(701, 'x')));
    EXPECT_TRUE(widget.text().startsWith("This link is too long for a picture."));
    EXPECT_TRUE(widget.exportImage().isNull());
}
