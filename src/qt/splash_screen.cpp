/*
 * Shows a picture with the logo, the version and the network while the node starts, and over it
 * the latest message from the node. The picture is drawn once in the constructor, and paintEvent()
 * adds the message. setNode() subscribes to the node's events; as these may come from any thread,
 * their texts are queued to the window's own thread and end in showMessage(). Closing the window,
 * Escape or Ctrl+Q does not hide it but asks the node to shut down.
 */
#include "qt/splash_screen.h"

#include "common/handler.h"
#include "node/node_interface.h"
#include "qt/models/wallet_model.h"
#include "qt/support/network_style.h"
#include "qt/support/text_formatters.h"
#include "util/version.h"
#include "wallet/interface/wallet_interface.h"

#include <QCloseEvent>
#include <QGuiApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QScreen>
#include <QTextOption>

#include <string>
#include <utility>

namespace {

constexpr QSize SIZE{480, 320};
constexpr int MARGIN = 16;
constexpr int LOGO_SIZE = 96;
constexpr int MESSAGE_LINES = 3;

QFont Scaled(QFont font, double factor)
{
    font.setPointSizeF(font.pointSizeF() * factor);
    return font;
}

// Everything but the message, once for all.
QPixmap DrawPicture(const NetworkStyle& style, const QPalette& palette, const QFont& font, qreal pixel_ratio)
{
    // At a pixel ratio of 2 the pixmap has 960 x 640 pixels, while the painter still works in 480
    // x 320, so the layout below needs no scaling.
    QPixmap picture{SIZE * pixel_ratio};
    picture.setDevicePixelRatio(pixel_ratio);
    picture.fill(palette.color(QPalette::Window));
    QPainter painter{&picture};
    painter.setPen(palette.color(QPalette::WindowText));

    int y = MARGIN;
    style.icon().paint(&painter, (SIZE.width() - LOGO_SIZE) / 2, y, LOGO_SIZE, LOGO_SIZE);
    y += LOGO_SIZE + MARGIN / 2;
    const auto write_line = [&](const QString& text, const QFont& line_font) {
        painter.setFont(line_font);
        const int height = painter.fontMetrics().lineSpacing();
        painter.drawText(QRect{0, y, SIZE.width(), height}, Qt::AlignCenter | Qt::TextDontClip, text);
        y += height;
    };
    write_line(PRODUCT_NAME, Scaled(font, 2.2));
    write_line(SplashScreen::tr("Version %1").arg(QString::fromStdString(FullVersionString())), font);
    const QString copyright = QString::fromStdString(LicenseText()).section('\n', 0, 0);
    write_line(copyright.simplified(), font);

    QFont bold = font;
    bold.setBold(true);
    painter.setFont(bold);
    painter.drawText(QRect{QPoint{0, 0}, SIZE}.adjusted(MARGIN, MARGIN / 2, -MARGIN, 0),
                     Qt::AlignRight | Qt::AlignTop, style.titleSuffix());
    return picture;
}

} // namespace

SplashScreen::SplashScreen(const NetworkStyle* network_style)
    : QWidget(nullptr, Qt::Window | Qt::FramelessWindowHint)
{
    const QScreen* screen = QGuiApplication::primaryScreen();
    m_picture = DrawPicture(*network_style, palette(), font(), screen->devicePixelRatio());
    setWindowTitle(QStringLiteral("%1 %2").arg(PRODUCT_NAME, network_style->titleSuffix()).trimmed());
    setWindowIcon(network_style->icon());
    setFixedSize(SIZE);
    move(screen->geometry().center() - rect().center());
}

SplashScreen::~SplashScreen()
{
    // Closed before the handlers go: they may be running in other threads, and the one for wallets
    // adds to m_handlers through its token, which must not happen while the list is cleared.
    m_guard.close();
    m_handlers.clear();
}

void SplashScreen::setNode(interfaces::Node& node)
{
    m_node = &node;
    // For any thread.
    const auto post = [this, token = m_guard.token()](std::function<QString()> text) {
        // text() is called in the window's thread, so translating and formatting happen there and
        // not in the thread that sent the event.
        token.call([&] {
            QMetaObject::invokeMethod(
                this, [this, text = std::move(text)] { showMessage(text()); }, Qt::QueuedConnection);
        });
    };

    m_handlers.push_back(node.handleInitMessage([post](const std::string& message) {
        post([text = QString::fromStdString(message)] { return text; });
    }));
    m_handlers.push_back(
        node.handleShowProgress([post](const std::string& title, int percent, bool resume_possible) {
            post([title = QString::fromStdString(title), percent, resume_possible] {
                // An empty text clears the message once the task is done.
                if (percent == 100) return QString();
                const QString progress = tr("%1 %2%").arg(title, QString::number(percent));
                return resume_possible ? progress + '\n' + tr("You can quit now and go on later.") : progress;
            });
        }));
    if (!WalletModel::isWalletEnabled()) return;
    m_handlers.push_back(node.handleInitWallet([this, &node, post, token = m_guard.token()] {
        // At once, or the first wallets would be loaded unheard.
        auto handler =
            node.walletLoader().handleLoadWallet([post](std::unique_ptr<interfaces::Wallet> wallet) {
                // The name is taken out now, as the wallet object is gone when this callback
                // returns, while the text is made later.
                post([name = wallet->getWalletName()] {
                    return tr("Wallet %1 is open.").arg(GUIUtil::WalletDisplayName(name));
                });
            });
        token.call([&] { m_handlers.push_back(std::move(handler)); });
    }));
}

void SplashScreen::showMessage(const QString& message)
{
    if (m_stopping) return;
    m_message = message;
    update();
}

void SplashScreen::paintEvent(QPaintEvent*)
{
    QPainter painter{this};
    painter.drawPixmap(0, 0, m_picture);
    const QFontMetrics metrics = painter.fontMetrics();
    const int height = metrics.lineSpacing() * MESSAGE_LINES;
    const QRect area{MARGIN, SIZE.height() - MARGIN - height, SIZE.width() - 2 * MARGIN, height};
    // Room is lost where lines break.
    const int longest = area.width() * MESSAGE_LINES * 9 / 10;
    // The area is 480 - 32 = 448 wide, so three lines give 1344, and nine tenths of that are 1209.
    // A text wider than this on a single line is cut and ends in an ellipsis, so that it does not
    // outgrow the area.
    const bool fits = metrics.horizontalAdvance(m_message) <= longest;
    painter.setPen(palette().color(QPalette::WindowText));
    QTextOption layout{Qt::AlignHCenter | Qt::AlignBottom};
    layout.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    painter.drawText(QRectF{area}, fits ? m_message : metrics.elidedText(m_message, Qt::ElideRight, longest),
                     layout);
}

void SplashScreen::closeEvent(QCloseEvent* event)
{
    event->ignore();
    BreakOff();
}

void SplashScreen::keyPressEvent(QKeyEvent* event)
{
    const bool quit = event->key() == Qt::Key_Q && event->modifiers() == Qt::ControlModifier;
    if (quit || event->key() == Qt::Key_Escape) {
        BreakOff();
    } else {
        QWidget::keyPressEvent(event);
    }
}

// The initialisation then ends early, and with it the program.
void SplashScreen::BreakOff()
{
    // Before setNode() there is nothing to shut down, and a second request changes nothing.
    if (!m_node || m_stopping) return;
    // Must come before m_stopping is set, or showMessage() would drop this text, too. Afterwards
    // the flag keeps later messages from replacing it.
    showMessage(tr("Stopping…"));
    m_stopping = true;
    m_node->startShutdown();
}
