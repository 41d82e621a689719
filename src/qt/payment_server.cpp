/*
 * Passes payment links between programs that share a data directory, and turns each link into a
 * request for the window or a refusal. Links from the command line gather in one static list;
 * handOverLinks offers them to a program already listening, and what is left moves into the
 * waiting list of the PaymentServer when it is constructed. Links that arrive before uiReady wait
 * there too. So rememberLinks has to run first, then handOverLinks, then the constructor.
 */
#include "qt/payment_server.h"

#include "address/address_text.h"
#include "common/args.h"
#include "interfaces/ui_signals.h"
#include "logging/logger.h"
#include "qt/models/options_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/payment_uri.h"
#include "qt/support/units.h"
#include "qt/support/window_helpers.h"

#include <QCryptographicHash>
#include <QDeadlineTimer>
#include <QLocalServer>
#include <QLocalSocket>
#include <QStandardPaths>
#include <QTimer>

#include <utility>

using namespace std::chrono_literals;

namespace {

constexpr int PROBE_MILLISECONDS = 200;
constexpr int CONNECT_MILLISECONDS = 1'000;
constexpr int ANSWER_MILLISECONDS = 2'000;
constexpr auto CONNECTION_TIME = 5s;
constexpr qint64 MAX_CONNECTION_BYTES = 64 * 1'024;
constexpr int MAX_SHOWN_ADDRESS = 100;

constexpr QStringView SCHEME{u"quorvane:"};
constexpr const char* TAKEN = "ok\n";

QStringList& RememberedLinks()
{
    static QStringList links;
    return links;
}

bool IsPaymentLink(const QString& text) { return text.startsWith(SCHEME, Qt::CaseInsensitive); }

// One for each data directory.
QString SocketName()
{
    const std::string folder = g_process_args.DataDirectory(/*per_network=*/true);
    // Hashing keeps the name short and free of separators: 9 characters of prefix and 16 hex
    // digits make 25, however long the folder's path is. Both sides must derive it the same way or
    // they will not meet.
    const QByteArray hash =
        QCryptographicHash::hash(QByteArray::fromStdString(folder), QCryptographicHash::Sha256);
    const QString name = "quorvane-" + hash.toHex().left(16);
    const QString runtime = QStandardPaths::writableLocation(QStandardPaths::RuntimeLocation);
    return runtime.isEmpty() ? name : runtime + '/' + name;
}

// Null when the name cannot be had.
QLocalServer* Listen(QObject* parent)
{
    const QString name = SocketName();
    // Listening would take the name away from a program that is alive.
    QLocalSocket probe;
    probe.connectToServer(name);
    if (probe.waitForConnected(PROBE_MILLISECONDS)) {
        LOG_INFO("Another program with this data directory takes the payment links.\n");
        return nullptr;
    }
    // On Unix a program that crashed leaves its socket file behind, and listen would fail on it.
    // The probe above has to come first, since this removes a live program's name just as readily.
    QLocalServer::removeServer(name);
    auto* server = new QLocalServer(parent);
    server->setSocketOptions(QLocalServer::UserAccessOption);
    if (server->listen(name)) return server;
    LOG_INFO("Payment links from other programs cannot be taken: %s\n", server->errorString().toStdString());
    delete server;
    return nullptr;
}

} // namespace

void PaymentServer::rememberLinks(int argc, char* argv[])
{
    for (int i = 1; i < argc; ++i) {
        // A newline ends a link on the socket, so one inside an argument would split it in two.
        const QString link = QString::fromLocal8Bit(argv[i]).remove('\n');
        if (IsPaymentLink(link)) RememberedLinks().append(link);
    }
}

bool PaymentServer::handOverLinks()
{
    QStringList& links = RememberedLinks();
    if (links.isEmpty()) return false;
    QLocalSocket socket;
    socket.connectToServer(SocketName());
    if (!socket.waitForConnected(CONNECT_MILLISECONDS)) return false;
    // One link a line; the empty line after the last asks for the answer.
    for (const QString& link : links) socket.write(link.toUtf8() + '\n');
    socket.write("\n");

    const QDeadlineTimer deadline{ANSWER_MILLISECONDS};
    while (!socket.canReadLine()) {
        // The deadline is shared by the rounds: if half an answer comes after 1,500 ms, 500 ms are
        // left for the rest.
        if (!socket.waitForReadyRead(static_cast<int>(deadline.remainingTime()))) return false;
    }
    if (socket.readLine() != TAKEN) return false;
    // Cleared only once the other program has answered. After any failure the links stay and this
    // program's own PaymentServer takes them.
    links.clear();
    return true;
}

PaymentServer::PaymentServer(QObject* parent, bool start_local_server)
    : QObject(parent), m_waiting{std::exchange(RememberedLinks(), {})}
{
    if (start_local_server) m_server = Listen(this);
    if (m_server) connect(m_server, &QLocalServer::newConnection, this, &PaymentServer::handleConnection);
}

void PaymentServer::setOptionsModel(OptionsModel* model) { m_options = model; }

void PaymentServer::uiReady()
{
    // Set before the loop, or handleURIOrFile would put each link back into m_waiting.
    m_ui_ready = true;
    for (const QString& text : std::exchange(m_waiting, {})) handleURIOrFile(text);
}

void PaymentServer::handleURIOrFile(const QString& s)
{
    if (!m_ui_ready) {
        m_waiting.append(s);
        return;
    }
    if (!IsPaymentLink(s)) {
        Refuse(tr("Only payment links that begin with quorvane: can be opened here. To open a partly signed "
                  "payment use \"Load PSBT from file\" in the File menu."));
        return;
    }

    // Some programs write two slashes, which would make the address a computer's name.
    QString link = s;
    if (link.mid(SCHEME.size(), 2) == "//") link.remove(SCHEME.size(), 2);
    SendCoinsRecipient recipient;
    // The character stands for bytes that were no text.
    if (link.contains(QChar::ReplacementCharacter) || !GUIUtil::ParsePaymentURI(link, &recipient)) {
        Refuse(tr("This payment link cannot be read. Ask for a new one."));
        return;
    }
    if (!IsValidAddressString(recipient.address.toStdString())) {
        Refuse(tr("The address in this payment link is not valid: %1")
                   .arg(recipient.address.left(MAX_SHOWN_ADDRESS).simplified()));
        return;
    }
    // An amount of zero is let through, as a link need not name one.
    if (recipient.amount != 0 && m_options &&
        GUIUtil::IsDustPayment(m_options->node(), recipient.address, recipient.amount)) {
        Refuse(tr("The amount in this payment link, %1, is too small to be sent.")
                   .arg(QuorvaneUnits::FormatAmountWithUnit(m_options->displayUnit(), recipient.amount)));
        return;
    }
    Q_EMIT receivedPaymentRequest(recipient);
}

// The answer is a dialog with an event loop, which must not run inside the caller. Whatever is refused before
// it is closed shares the next one.
void PaymentServer::Refuse(const QString& reason)
{
    // The first reason is kept and the rest are counted: three refusals give the first text and "2
    // more could not be opened."
    if (m_refused++ == 0) m_refusal = reason;
    if (m_tells_refusal) return;
    m_tells_refusal = true;
    QMetaObject::invokeMethod(this, &PaymentServer::tellRefusals, Qt::QueuedConnection);
}

void PaymentServer::tellRefusals()
{
    // Links refused while the dialog is open raise m_refused again. m_tells_refusal is still true
    // then, so no second call is queued and the next round tells of them.
    while (m_refused > 0) {
        QString text = std::exchange(m_refusal, {});
        const int others = std::exchange(m_refused, 0) - 1;
        if (others > 0) text += "\n\n" + tr("%n more could not be opened.", "", others);
        Q_EMIT message(tr("Payment link"), text, MessageBoxStyle::ERROR);
    }
    m_tells_refusal = false;
}

void PaymentServer::handleConnection()
{
    QLocalSocket* socket = m_server->nextPendingConnection();
    if (!socket) return;
    connect(socket, &QLocalSocket::disconnected, socket, &QObject::deleteLater);
    // The socket is the timer's context, so the call is dropped if the socket is deleted earlier.
    QTimer::singleShot(CONNECTION_TIME, socket, [socket] { socket->abort(); });

    // The room is kept from one readyRead to the next: 65,536 bytes at first, 65,436 after a line
    // of 100. Unread bytes count as well, so a line that does not end cannot grow past it.
    const auto take_lines = [this, socket, room = MAX_CONNECTION_BYTES]() mutable {
        if (socket->bytesAvailable() > room) return socket->abort();
        while (socket->canReadLine()) {
            const QByteArray line = socket->readLine();
            room -= line.size();
            if (line == "\n") {
                socket->write(TAKEN);
                return socket->disconnectFromServer();
            }
            const QString link = QString::fromUtf8(line).trimmed();
            // Queued, so that whatever the window does with a link runs after this read loop and
            // not inside it.
            QMetaObject::invokeMethod(
                this, [this, link] { handleURIOrFile(link); }, Qt::QueuedConnection);
        }
    };
    connect(socket, &QLocalSocket::readyRead, this, take_lines);
}
