/*
 * Slides a layer over its parent that shows how far the node has synchronised, and works out the
 * blocks left, the speed and the time left. setBestHeader() and updateTip() store what they are
 * given even while the layer is hidden; refreshFiguresSoon() limits how often it is written to the
 * form. showHide() alone changes m_layer_visible, the state that is wanted, and slide() then moves
 * the widget there. An event filter on the parent keeps the layer's size and place, and a watch on
 * the focus keeps the keyboard out of what lies beneath.
 */
#include "qt/modal_overlay.h"

#include "kernel/chain_selection.h"
#include "qt/forms/ui_modal_overlay.h"
#include "qt/support/text_formatters.h"
#include "util/clock.h"
#include "util/version.h"

#include <QApplication>
#include <QEvent>
#include <QResizeEvent>
#include <QScrollArea>

#include <algorithm>
#include <cmath>

using namespace std::chrono_literals;

namespace {

constexpr int SLIDE_MILLISECONDS = 300;
constexpr int WIDEST_MARGIN = 60; // as in the form
constexpr int LEAST_MARGIN = 8;
constexpr auto REFRESH_INTERVAL = 250ms;

// With one sample in 2 seconds and none much older than 10 minutes, the list stays at about 300
// entries.
constexpr auto SAMPLE_INTERVAL = 2s;
constexpr auto MAX_SAMPLE_AGE = 10min;
// A shorter stretch gives no speed at all, as a few quick blocks would make it jump.
constexpr auto MIN_MEASURED_TIME = 30s;

constexpr double SECONDS_PER_HOUR = 3'600;
// In seconds. Longer estimates are shown as "unknown".
constexpr double TEN_YEARS = 10 * 31'556'952.0;

// Rounded down: 100.00 means done.
QString PerCent(double share) { return QString::number(std::floor(share * 10'000) / 100, 'f', 2) + "%"; }

// How many blocks there should be since then.
int BlocksSince(const QDateTime& date)
{
    // A header dated ahead of our clock counts as new; otherwise the number of missing blocks
    // would be negative.
    const int64_t age = std::max<int64_t>(0, GetMockableTimeSeconds() - date.toSecsSinceEpoch());
    return static_cast<int>(age / GetChainParams().consensus.targetSpacing);
}

} // namespace

ModalOverlay::ModalOverlay(bool enable_wallet, QWidget* parent)
    : QWidget(parent), m_form{std::make_unique<Ui_ModalOverlay>()}, m_animation{this, "pos"}
{
    m_form->setupUi(this);
    if (!enable_wallet) {
        m_form->infoText->hide();
        m_form->infoTextStrong->setText(
            tr("%1 is currently syncing.  It will download headers and blocks from peers and validate them "
               "until reaching the tip of the block chain.")
                .arg(PRODUCT_NAME));
    }
    // Must follow setupUi(), since it moves the content widget the form has just made.
    letPanelScroll();
    connect(m_form->closeButton, &QPushButton::clicked, this,
            [this] { showHide(/*hide=*/true, /*user_requested=*/true); });
    parent->installEventFilter(this);
    connect(qApp, &QApplication::focusChanged, this,
            [this](const QWidget*, const QWidget* focused) { keepFocus(focused); });

    m_animation.setDuration(SLIDE_MILLISECONDS);
    m_animation.setEasingCurve(QEasingCurve::OutQuad);
    // On the way out the widget stays visible until it has left the parent, and only then is it
    // hidden.
    connect(&m_animation, &QPropertyAnimation::finished, this, [this] { setVisible(m_layer_visible); });
    m_refresh_timer.setSingleShot(true);
    // Updates that came while the timer ran are drawn now, all in one go.
    connect(&m_refresh_timer, &QTimer::timeout, this, [this] {
        if (m_refresh_waits) refreshFiguresSoon();
    });

    resize(parent->size());
    // Waits just below the parent's lower edge, so the first slide starts from there.
    move(0, parent->height());
    hide();
    raise();
}

// Hiding it moves the focus once more, when it is no overlay any longer.
ModalOverlay::~ModalOverlay() { disconnect(qApp, nullptr, this, nullptr); }

// ---- Coming and going ----

void ModalOverlay::showHide(bool hide, bool user_requested)
{
    // Noted before the test below, so that a request to hide counts even if the layer is already
    // hidden.
    if (user_requested) m_closed_by_user = hide;
    // Returns if the wanted state is already there, or if the node's lag would reopen a layer that
    // was closed on request.
    if (hide != m_layer_visible || (!hide && m_closed_by_user)) return;
    m_layer_visible = !hide;
    if (m_layer_visible) {
        // Nothing was written to the form while it was hidden, so the figures are brought up to
        // date before it is seen.
        refreshFigures();
        show();
        m_form->closeButton->setFocus();
    }
    slide();
    Q_EMIT triggered(hide);
}

void ModalOverlay::toggleVisibility() { showHide(/*hide=*/m_layer_visible, /*user_requested=*/true); }

void ModalOverlay::slide()
{
    m_animation.stop();
    // Starts from where the widget is now, so turning round halfway does not make it jump.
    m_animation.setStartValue(pos());
    m_animation.setEndValue(QPoint{0, m_layer_visible ? 0 : height()});
    m_animation.start();
}

bool ModalOverlay::eventFilter(QObject* object, QEvent* event)
{
    if (object != parentWidget()) return QWidget::eventFilter(object, event);
    if (event->type() == QEvent::Resize) {
        resize(static_cast<QResizeEvent*>(event)->size());
        // The end of the slide depends on the height, so a running one is started again with the
        // new size. A hidden layer is moved back below the edge; an open one already stands at 0,
        // 0.
        if (m_animation.state() == QAbstractAnimation::Running) {
            slide();
        } else if (!m_layer_visible) {
            move(0, height());
        }
    } else if (event->type() == QEvent::ChildAdded) {
        // A new child of the parent would otherwise lie on top of the layer.
        raise();
    }
    return QWidget::eventFilter(object, event);
}

void ModalOverlay::resizeEvent(QResizeEvent* event)
{
    QWidget::resizeEvent(event);
    fitPanel();
}

// On a small screen with large letters not all of it can be seen at once.
void ModalOverlay::letPanelScroll()
{
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setFocusPolicy(Qt::NoFocus);
    area->setWidgetResizable(true);
    // replaceWidget() hands back the layout item that held the old widget, and the caller has to
    // delete it. The widget itself lives on and moves into the scroll area.
    delete m_form->verticalLayoutMain->replaceWidget(m_form->contentWidget, area);
    area->setWidget(m_form->contentWidget);
    // What lies around it shows through its corners.
    area->viewport()->setAutoFillBackground(false);
    // Has to come after setWidget(), which turns this property on.
    m_form->contentWidget->setAutoFillBackground(false);
}

// The wide margins of the form are for those who have room for them.
void ModalOverlay::fitPanel()
{
    const QLayout* content = m_form->contentWidget->layout();
    // Takes the widest margin at which the content fits. With a height of 400 and content that
    // needs 300, it goes from 60 down to 50, where 400 - 100 is enough. If even the least margin
    // is too wide, the panel scrolls.
    int margin = WIDEST_MARGIN;
    while (margin > LEAST_MARGIN &&
           content->totalHeightForWidth(width() - 2 * margin) > height() - 2 * margin) {
        --margin;
    }
    m_form->verticalLayoutMain->setContentsMargins(margin, margin, margin, margin);
}

// What is covered cannot be reached with Tab either.
void ModalOverlay::keepFocus(const QWidget* focused)
{
    // Lets the focus be if it is already in the layer, in another window such as a dialog, or gone
    // to another program.
    if (!m_layer_visible || !focused || !parentWidget()->isAncestorOf(focused) || isAncestorOf(focused))
        return;
    m_form->closeButton->setFocus();
}

// ---- Figures ----

void ModalOverlay::setBestHeader(int height, const QDateTime& date, bool presync)
{
    // Headers that were only looked at are all fetched again.
    if (height < m_header_height && !presync && !m_header_presync) return;
    m_header_height = height;
    m_header_date = date;
    m_header_presync = presync;
    refreshFiguresSoon();
}

void ModalOverlay::updateTip(int height, const QDateTime& date, double progress)
{
    // A block above the best known header proves that there are more headers. Without this the
    // blocks left could come out negative.
    if (height > m_header_height) {
        m_header_height = height;
        m_header_date = date;
        m_header_presync = false;
    }
    m_tip_height = height;
    m_tip_date = date;
    m_progress = progress;
    // Taken even while the layer is hidden, so a speed is ready when it opens.
    takeSample(progress);
    refreshFiguresSoon();
}

void ModalOverlay::takeSample(double progress)
{
    const auto now = GetMockableSteadyTime();
    if (!m_samples.empty() && now - m_samples.back().time < SAMPLE_INTERVAL) return;
    // The loop below drops old samples but keeps the last two whatever their age, so slow updates
    // can still be measured.
    m_samples.push_back({now, progress});
    while (m_samples.size() > 2 && now - m_samples.front().time > MAX_SAMPLE_AGE) m_samples.pop_front();
}

std::optional<double> ModalOverlay::speed() const
{
    // front() and back() need at least one sample. A single one gives a time of zero, which the
    // next test turns away.
    if (m_samples.empty()) return std::nullopt;
    const auto time = m_samples.back().time - m_samples.front().time;
    if (time < MIN_MEASURED_TIME) return std::nullopt;
    // Average over the whole stretch: from 0.25 to 0.50 in 500 seconds is 0.0005 a second.
    return (m_samples.back().progress - m_samples.front().progress) /
           std::chrono::duration<double>{time}.count();
}

void ModalOverlay::refreshFiguresSoon()
{
    if (!m_layer_visible) return;
    // The first update is drawn at once, and those within the next 250 ms only leave a mark for
    // the timer. Updates at 0, 100 and 200 ms thus cost two refreshes, the second with the latest
    // values.
    m_refresh_waits = m_refresh_timer.isActive();
    if (!m_refresh_waits) refreshFigures();
}

void ModalOverlay::refreshFigures()
{
    m_refresh_waits = false;
    m_refresh_timer.start(REFRESH_INTERVAL);
    // A null date means that nothing has been reported yet. Headers and blocks are tested apart,
    // as headers can come first.
    if (!m_header_date.isNull()) refreshBlocksLeft();
    if (m_tip_date.isNull()) return;
    m_form->newestBlockDate->setText(GUIUtil::DateTimeText(m_tip_date));
    m_form->percentageProgress->setText(PerCent(m_progress));
    refreshSpeed();
}

void ModalOverlay::refreshBlocksLeft()
{
    const int missing_headers = BlocksSince(m_header_date);
    const int estimated_height = m_header_height + missing_headers;
    // With nearly all headers here, the estimated height is good enough to count from. Header
    // 1000, 3 more expected and a tip at 900 would give 103.
    if (missing_headers <= MAX_HEADERS_BEHIND) {
        m_form->numberOfBlocksLeft->setText(QString::number(estimated_height - m_tip_height));
        return;
    }
    const QString text = m_header_presync ? tr("Unknown. Checking headers (%1, %2%)…")
                                          : tr("Unknown. Syncing headers (%1, %2%)…");
    // 900 headers with 100 still expected give 90.0.
    m_form->numberOfBlocksLeft->setText(
        text.arg(m_header_height).arg(QString::number(100.0 * m_header_height / estimated_height, 'f', 1)));
}

void ModalOverlay::refreshSpeed()
{
    const std::optional<double> per_second = speed();
    // Without a measured speed the form keeps the texts it has.
    if (!per_second) return;
    // The progress may fall between samples; a negative speed is shown as zero.
    m_form->progressIncreasePerH->setText(PerCent(std::max(0.0, *per_second) * SECONDS_PER_HOUR));
    // With half left at 0.0005 a second this gives 1000 seconds. A speed of zero or less would
    // have no sensible quotient, so a value just past the limit is put in, which shows as
    // "unknown".
    const double left = *per_second > 0 ? (1 - m_progress) / *per_second : TEN_YEARS + 1;
    m_form->expectedTimeLeft->setText(
        left > TEN_YEARS ? tr("unknown") : GUIUtil::FormatNiceTimeOffset(static_cast<int64_t>(left)));
}
