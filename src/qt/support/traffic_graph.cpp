/*
 * Samples a pair of running byte totals each second and draws the rates as two curves, the newest
 * at the right edge. TakeSample turns the difference between two totals into a rate and puts it
 * into m_seconds; JoinOldSamples later merges it into coarser averages and finally drops it.
 * Painting reads both records and measures ages from m_last, the latest reading. Without that
 * reading only the scale is drawn.
 */
#include "qt/support/traffic_graph.h"

#include "qt/support/text_formatters.h"
#include "util/clock.h"

#include <QPainter>
#include <QPolygonF>
#include <QTimer>

#include <algorithm>
#include <cmath>
#include <vector>

using namespace std::chrono_literals;
using Seconds = std::chrono::duration<double>;

namespace {

constexpr auto FINE_RECORD = 1h;
constexpr auto WHOLE_RECORD = 24h;
constexpr auto AVERAGE_LENGTH = 30s;
// Longer steps were no measurement: the computer slept, or the program was stopped.
constexpr auto LONGEST_STEP = 10s;

// Lies below every real rate, so std::max replaces it with the first sample, and a gap differs
// from a rate of 0. It is assigned and never calculated, which makes the exact comparison sound.
constexpr double NOT_RECORDED = -1;

// The height of the graph in bytes a second, and the steps that divide it.
struct Scale {
    double top;
    int steps;
};

// 1, 2 or 5 times a power of ten, at least 1 kB a second. Each step is a whole number of its unit.
Scale ScaleFor(double rate)
{
    // A rate of 3,400 passes 1,000 and 2,000 and gets 5,000 in 5 steps; 15,000 gets 20,000 in 2. A
    // rate of 0 gets 1,000, so the top is never zero when rates are divided by it.
    for (double power = 1'000;; power *= 10) {
        if (rate <= power) return {power, 5};
        if (rate <= 2 * power) return {2 * power, 2};
        if (rate <= 5 * power) return {5 * power, 5};
    }
}

// Stretches of recorded pixel columns, each as an area with a line on top.
void DrawRates(QPainter& painter, const std::vector<double>& rates, double top, int height, QColor color)
{
    // Rate 0 lies on the lowest pixel row and the top rate on row 0. With a height of 101, half
    // the top rate gives 50.
    const auto level = [&](double rate) { return height - 1 - rate / top * (height - 1); };
    color.setAlpha(128);
    for (size_t x = 0; x < rates.size(); ++x) {
        if (rates[x] == NOT_RECORDED) continue;
        const auto start = static_cast<double>(x);
        QPolygonF line;
        // Moves the outer loop's x on as well. It stops at a gap or at the end, and the outer step
        // then skips that gap column.
        for (; x < rates.size() && rates[x] != NOT_RECORDED; ++x) {
            line << QPointF{static_cast<double>(x), level(rates[x])};
        }
        QPolygonF area = line;
        // The two bottom corners close the area; it has no outline, so the sides of a stretch show
        // no line.
        area << QPointF{line.back().x(), level(0)} << QPointF{start, level(0)};
        painter.setPen(Qt::NoPen);
        painter.setBrush(color);
        painter.drawPolygon(area);
        painter.setPen(color);
        painter.drawPolyline(line);
    }
}

void DrawScale(QPainter& painter, const Scale& scale, const QRect& area, const QPalette& palette)
{
    const int text_height = painter.fontMetrics().height();
    for (int i = 1; i <= scale.steps; ++i) {
        // With a height of 101 and 5 steps the lines lie at 80, 60, 40, 20 and 0. Each label hangs
        // below its line, which keeps the top one visible.
        const int y = area.height() - 1 - (area.height() - 1) * i / scale.steps;
        const auto rate = static_cast<uint64_t>(std::llround(scale.top * i / scale.steps));
        painter.setPen(palette.color(QPalette::Mid));
        painter.drawLine(0, y, area.width(), y);
        painter.setPen(palette.color(QPalette::Text));
        painter.drawText(QRect{4, y + 1, area.width(), text_height}, Qt::AlignLeft | Qt::AlignTop,
                         GUIUtil::FormatBytes(rate) + "/s");
    }
}

} // namespace

TrafficGraphWidget::TrafficGraphWidget(QWidget* parent) : QWidget(parent), m_timer{new QTimer(this)}
{
    m_timer->setInterval(1s);
    connect(m_timer, &QTimer::timeout, this, &TrafficGraphWidget::TakeSample);
}

void TrafficGraphWidget::setSource(std::function<std::pair<quint64, quint64>()> totals)
{
    m_totals = std::move(totals);
    // The totals of a new source can't be compared with the old ones, so the first sample serves
    // only as a starting point. The curves recorded so far stay.
    m_last.reset();
    // TakeSample calls the function unchecked, so the timer must not run without one.
    if (!m_totals) return m_timer->stop();
    TakeSample();
    m_timer->start();
}

void TrafficGraphWidget::setRange(std::chrono::minutes range)
{
    // Changes only what is painted; no sample is lost, and a longer range can be chosen again
    // later.
    m_range = std::clamp<std::chrono::minutes>(range, 5min, WHOLE_RECORD);
    update();
}

QSize TrafficGraphWidget::minimumSizeHint() const { return {200, 100}; }

void TrafficGraphWidget::clear()
{
    m_seconds.clear();
    m_averages.clear();
    m_last.reset();
    update();
}

void TrafficGraphWidget::TakeSample()
{
    const auto [received, sent] = m_totals();
    const Totals totals{GetMockableSteadyTime(), received, sent};
    // The new reading becomes the base even if no rate comes of it, so the next step is measured
    // from here.
    const std::optional<Totals> before = std::exchange(m_last, totals);
    // Smaller totals are those of another node.
    if (before && received >= before->received && sent >= before->sent && totals.time > before->time) {
        const auto length = totals.time - before->time;
        const double seconds = Seconds{length}.count();
        // 30,000 bytes in 1.5 seconds are recorded as 20,000 a second. A step that is too long is
        // left out and shows as a gap.
        if (length <= LONGEST_STEP) {
            m_seconds.push_back({totals.time, length,
                                 static_cast<double>(received - before->received) / seconds,
                                 static_cast<double>(sent - before->sent) / seconds});
        }
    }
    JoinOldSamples();
    update();
}

void TrafficGraphWidget::JoinOldSamples()
{
    // Needs m_last, which TakeSample has just set. The oldest samples are at the front.
    while (!m_seconds.empty() && m_last->time - m_seconds.front().end > FINE_RECORD) {
        const Sample old = m_seconds.front();
        m_seconds.pop_front();
        // An average grows only if the sample starts exactly where it ends, so gaps survive the
        // merging. The length is tested before the addition: samples of one second are joined by
        // 30.
        const bool continues = !m_averages.empty() && m_averages.back().length < AVERAGE_LENGTH &&
                               m_averages.back().end == old.end - old.length;
        if (!continues) {
            m_averages.push_back(old);
            continue;
        }
        Sample& average = m_averages.back();
        // Weighted by time: 100 a second over 3 seconds and 200 over 1 give a part of 1/4 and a
        // mean of 125. This has to be calculated before the length grows.
        const double part = Seconds{old.length} / Seconds{average.length + old.length};
        average.received += (old.received - average.received) * part;
        average.sent += (old.sent - average.sent) * part;
        average.end = old.end;
        average.length += old.length;
    }
    while (!m_averages.empty() && m_last->time - m_averages.front().end > WHOLE_RECORD)
        m_averages.pop_front();
}

void TrafficGraphWidget::paintEvent(QPaintEvent*)
{
    QPainter painter{this};
    painter.fillRect(rect(), palette().color(QPalette::Base));

    // Each pixel column shows the largest of its samples: a short burst must not vanish.
    std::vector<double> received(static_cast<size_t>(width()), NOT_RECORDED);
    std::vector<double> sent = received;
    double largest = 0;
    const auto column = [&](std::chrono::steady_clock::time_point time) {
        // Age 0 falls on the last column and a full range on column 0. At 301 pixels and 5
        // minutes, a sample 60 seconds old lies at 0.8 * 300 = 240.
        const double age = Seconds{m_last->time - time} / Seconds{m_range};
        // A plain cast would round -0.5 up to 0 and pull older samples into the first column.
        return static_cast<int>(std::floor((1 - age) * (width() - 1)));
    };
    const auto add = [&](const Sample& sample) {
        const int last = column(sample.end);
        if (last < 0) return;
        // Comes after the test above, so bursts that have left the picture no longer stretch the
        // scale.
        largest = std::max({largest, sample.received, sample.sent});
        // Both ends are included. Samples that follow each other meet in a column, so no gap opens
        // between them.
        for (int x = std::max(0, column(sample.end - sample.length)); x <= last; ++x) {
            const auto place = static_cast<size_t>(x);
            received[place] = std::max(received[place], sample.received);
            sent[place] = std::max(sent[place], sample.sent);
        }
    };
    if (m_last) {
        for (const Sample& sample : m_averages) add(sample);
        for (const Sample& sample : m_seconds) add(sample);
    }

    const Scale scale = ScaleFor(largest);
    DrawScale(painter, scale, rect(), palette());
    DrawRates(painter, received, scale.top, height(), Qt::green);
    DrawRates(painter, sent, scale.top, height(), Qt::red);
}
