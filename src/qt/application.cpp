/*
 * Takes the desktop program from its first settings to its exit. The caller sets it up step by
 * step, and attachNode has to come before the options model and the window, which both need the
 * node. requestInitialize then creates the executor, whose result arrives by signal in
 * initializeResult, where the models are built and the window is shown. requestShutdown takes the
 * models down again and hands over to the executor, whose answer ends the event loop. A timer
 * leads shutdowns that began elsewhere, or came too early, back to that path.
 */
#include "qt/application.h"

#include "common/args.h"
#include "init/option_interactions.h"
#include "init/startup.h"
#include "interfaces/ui_signals.h"
#include "node/program_parts.h"
#include "qt/main_window.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/payment_server.h"
#include "qt/shutdown_window.h"
#include "qt/splash_screen.h"
#include "qt/support/network_style.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/wallet/wallet_controller.h"
#include "util/build_info.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/paths.h"
#include "util/translation.h"
#include "util/version.h"
#include "wallet/address_book.h"

#include <QDebug>
#include <QDialog>
#include <QEvent>
#include <QMessageBox>
#include <QThread>
#include <QTimer>

#include <chrono>
#include <cstdlib>
#include <functional>

using namespace std::chrono_literals;

namespace {

// Bounds how long a shutdown that the node already knows of can go unnoticed by the window.
constexpr auto SHUTDOWN_POLL_INTERVAL = 200ms;
// Until then the new window may still be moving to its place.
constexpr auto LINKS_DELAY = 100ms;

// Qt keeps references to them.
int g_qt_argc{1};
// An array and not a literal, because argv takes writable strings. The count of 1 leaves out the
// closing null pointer.
char g_program_name[]{"quorvane-qt"};
char* g_qt_argv[]{g_program_name, nullptr};

// Arguments of queued signals are copied by type name at run time. Qt drops such a call with a
// warning when the name is unknown, so this must run before the first of them is sent.
void RegisterMetaTypes()
{
    qRegisterMetaType<bool*>("bool*");
    qRegisterMetaType<SyncState>("SyncState");
    qRegisterMetaType<SyncType>("SyncType");
    qRegisterMetaType<WalletModel*>("WalletModel*");
    qRegisterMetaType<wallet::AddressPurpose>("wallet::AddressPurpose");
    qRegisterMetaType<CAmount>("CAmount");
    // An alias needs its own entry, since signal signatures are matched by the name as written.
    qRegisterMetaType<size_t>("size_t");
    qRegisterMetaType<std::function<void()>>("std::function<void()>");
    qRegisterMetaType<QMessageBox::Icon>("QMessageBox::Icon");
    qRegisterMetaType<interfaces::BlockAndHeaderTipInfo>("interfaces::BlockAndHeaderTipInfo");
    qRegisterMetaType<QuorvaneUnit>("QuorvaneUnit");
    // Lets a QVariant with a unit be written to a stream and read back, as QSettings does.
    qRegisterMetaTypeStreamOperators<QuorvaneUnit>("QuorvaneUnit");
}

// An open question counts as cancelled when the program ends, whatever its dialog thinks of that.
bool DismissOpenDialog()
{
    // Just the topmost modal widget is dealt with. Nested dialogs go one by one, each at a later
    // tick of the poll timer.
    QWidget* widget = QApplication::activeModalWidget();
    if (!widget) return false;
    if (auto* dialog = qobject_cast<QDialog*>(widget)) {
        // The qualified call goes around an override of reject() that might ask again or refuse.
        dialog->QDialog::reject();
    } else {
        widget->close();
    }
    // True even if the widget refused to close, so the caller waits and the next tick tries again.
    return true;
}

// Qt leaves widgets with a style sheet in the colours that they had first.
void RefreshStyledColors()
{
    for (QWidget* widget : QApplication::allWidgets()) {
        const QString style_sheet = widget->styleSheet();
        if (style_sheet.isEmpty()) continue;
        widget->setStyleSheet({});
        widget->setStyleSheet(style_sheet);
    }
}

// The message may hold markup.
void ShowErrorBox(QMessageBox::Icon icon, const QString& title, const QString& text, const QString& message)
{
    QMessageBox box{icon, title, text + "<br><br>" + GUIUtil::LinkifyText(message, QUORVANE_ISSUE_ADDRESS),
                    QMessageBox::Ok};
    box.setTextFormat(Qt::RichText);
    // Blocks until the user has closed the box. handleRunawayException relies on this, as it ends
    // the process right after.
    box.exec();
}

} // namespace

QuorvaneApplication::QuorvaneApplication() : QApplication(g_qt_argc, g_qt_argv)
{
    RegisterMetaTypes();
    // Closing the last window would otherwise end the event loop past requestShutdown, with the
    // node still running.
    setQuitOnLastWindowClosed(false);
    // When the desktop goes dark, for example; the widgets hear of it after this signal.
    connect(this, &QGuiApplication::paletteChanged, this, RefreshStyledColors, Qt::QueuedConnection);
}

QuorvaneApplication::~QuorvaneApplication()
{
    // The order matters: the executor works on the node and signals to this object, so it goes
    // first. The window holds a plain pointer to the platform style, which therefore goes last.
    m_executor.reset();
    delete m_splash;
    delete m_window;
    platformStyle.reset();
}

// ---- The start ----

void QuorvaneApplication::choosePlatformStyle()
{
    const std::string name = g_process_args.OptionString("-uiplatform", "windows");
    platformStyle = PlatformStyle::Create(QString::fromStdString(name));
    // An unknown name gives no style, so a mistyped option falls back instead of stopping the
    // start.
    if (!platformStyle) platformStyle = PlatformStyle::Create("other");
    FATAL_CHECK(platformStyle);
}

// The application is the parent, so Qt deletes the server along with it.
void QuorvaneApplication::startPaymentServer() { m_payment_server = new PaymentServer(this); }

void QuorvaneApplication::applyParameterInteraction()
{
    // Comes before logging is configured, which reads the flag. A value that the user gave stays.
    g_process_args.SetFlagIfUnset("-printtoconsole", false);
    ConfigureLoggingFromArgs(g_process_args);
    InitParameterInteraction(g_process_args);
}

void QuorvaneApplication::showSplash(const NetworkStyle* networkStyle)
{
    FATAL_CHECK(!m_splash);
    m_splash = new SplashScreen(networkStyle);
    m_splash->show();
}

void QuorvaneApplication::attachNode(interfaces::Init& init)
{
    FATAL_CHECK(!m_node);
    m_node = init.makeNodeObject();
    // The splash screen may be shown before there is a node, and gets it here. There may also be
    // none.
    if (m_splash) m_splash->setNode(*m_node);
}

bool QuorvaneApplication::loadOptionsModel(bool resetSettings)
{
    m_options = new OptionsModel(node(), this);
    // The reset has to precede loading, so that what gets loaded is already the cleared state.
    if (resetSettings) m_options->ResetSettings();
    bilingual_str error;
    if (m_options->LoadSettings(error)) return true;

    std::filesystem::path path;
    if (g_process_args.SettingsFilePath(&path)) {
        const std::string name = QuotedPathText(path);
        // Both texts are extended alike, as the box below shows the translated one and the other
        // is the untranslated form of the same error.
        error.untranslated +=
            tinyformat::formatString("\nSettings file %s might be corrupt or invalid.", name);
        error.translated += '\n' + tr("Settings file %1 might be corrupt or invalid.")
                                       .arg(QString::fromStdString(name))
                                       .toStdString();
    }
    InitError(error);
    QMessageBox box{QMessageBox::Critical, PRODUCT_NAME, QString::fromStdString(error.translated),
                    QMessageBox::Ok};
    // The text holds a file path, in which characters such as < or & must show as they are.
    box.setTextFormat(Qt::PlainText);
    box.exec();
    return false;
}

void QuorvaneApplication::applyIntroPruneChoice(int64_t pruneMiB)
{
    // Needs the options model, so loadOptionsModel has to run first.
    m_options->setPruneTargetGB(OptionsModel::pruneSizeInGB(pruneMiB));
}

void QuorvaneApplication::setupMainWindow(const NetworkStyle* networkStyle)
{
    m_window = new QuorvaneGUI(node(), platformStyle.get(), networkStyle);
    connect(m_window, &QuorvaneGUI::quitRequested, this, &QuorvaneApplication::requestShutdown);

    // From now on, since the start may take long and ask questions.
    m_poll_timer = new QTimer(m_window);
    // With the window as context, the lambda is no longer called once the window is gone. The
    // timer is its child and goes with it.
    connect(m_poll_timer, &QTimer::timeout, m_window, [this] {
        if (!node().shutdownRequested()) return;
        // The rest has to wait until the dialog's event loop has ended.
        if (!DismissOpenDialog()) m_window->detectShutdown();
    });
    m_poll_timer->start(SHUTDOWN_POLL_INTERVAL);
}

bool QuorvaneApplication::runBaseInitialize() { return node().baseInitialize(); }

void QuorvaneApplication::requestInitialize()
{
    qDebug() << "requestInitialize"
             << ": Requesting initialize";
    // Until this point requestShutdown finds no executor and can merely tell the node.
    startExecutor();
    Q_EMIT requestedInitialize();
}

void QuorvaneApplication::startExecutor()
{
    FATAL_CHECK(!m_executor);
    m_executor.emplace(node());
    connect(&*m_executor, &InitExecutor::initializeResult, this, &QuorvaneApplication::initializeResult);
    // The last step of an orderly end: with the executor done, the event loop stops and control
    // returns to the caller.
    connect(&*m_executor, &InitExecutor::shutdownResult, this, [] { QCoreApplication::exit(0); });
    connect(&*m_executor, &InitExecutor::runawayException, this,
            &QuorvaneApplication::handleRunawayException);
    // The work is asked for by signal and not by a direct call, so it runs in the thread that the
    // executor object belongs to.
    connect(this, &QuorvaneApplication::requestedInitialize, &*m_executor, &InitExecutor::initialize);
    connect(this, &QuorvaneApplication::requestedShutdown, &*m_executor, &InitExecutor::shutdown);
}

interfaces::Node& QuorvaneApplication::node() const
{
    FATAL_CHECK(m_node);
    return *m_node;
}

void QuorvaneApplication::initializeResult(bool success, interfaces::BlockAndHeaderTipInfo tip_info)
{
    // The result may already have been on its way when the shutdown began. Models built now would
    // not be taken down again by requestShutdown.
    if (m_shutting_down) return;
    qDebug() << "initializeResult"
             << ": Initialization result: " << success;
    if (!success || node().shutdownRequested()) {
        requestShutdown();
        return;
    }
    delete m_splash;
    m_splash = nullptr;
    qInfo() << "Platform customization:" << platformStyle->name();

    m_client = new ClientModel(node(), m_options);
    // The tips are set before the window sees the model, so it has them from the start.
    m_client->setFirstTips(tip_info);
    m_window->attachClientModel(m_client, &tip_info);

    const bool start_minimized = g_process_args.OptionBool("-min", false);
    if (WalletModel::isWalletEnabled()) {
        // Built on the client model, and for that reason deleted before it in requestShutdown.
        m_wallets = new WalletController(*m_client, platformStyle.get(), this);
        m_window->attachWalletController(m_wallets, start_minimized);
        if (m_payment_server) m_payment_server->setOptionsModel(m_options);
    }

    if (!start_minimized) {
        // Three cases: a normal start shows the window, and a minimized one with a tray icon in
        // use shows nothing. Without the icon the window is shown minimized, since the user could
        // not reach it otherwise.
        m_window->show();
    } else if (!m_options->minimizeToTray() || !m_window->hasTrayIcon()) {
        m_window->showMinimized();
    }
    Q_EMIT windowShown(m_window);

    if (!m_payment_server) return;
    // These connections come before uiReady, so that requests the server then passes on find a
    // receiver.
    connect(m_payment_server, &PaymentServer::receivedPaymentRequest, m_window,
            &QuorvaneGUI::handlePaymentRequest);
    connect(m_window, &QuorvaneGUI::receivedURI, m_payment_server, &PaymentServer::handleURIOrFile);
    connect(m_payment_server, &PaymentServer::message, m_window,
            [this](const QString& title, const QString& message, unsigned int style) {
                m_window->message(title, message, style);
            });
    // With the server as context, the call is dropped if the server is gone by then.
    QTimer::singleShot(LINKS_DELAY, m_payment_server, &PaymentServer::uiReady);
}

// ---- The end ----

bool QuorvaneApplication::event(QEvent* event)
{
    // Before there is a node, nothing has to be put in order.
    if (event->type() != QEvent::Quit || !m_node) return QApplication::event(event);
    // The event is swallowed, and the program ends later by exit(0). That call stops the loop
    // without a Quit event, so it does not come back here.
    requestShutdown();
    return true;
}

void QuorvaneApplication::requestShutdown()
{
    // Several paths lead here, among them the window, a Quit event and a failed start. Just the
    // first to get past the next test does the work.
    if (m_shutting_down) return;
    if (!m_executor || activeModalWidget()) {
        // The polling comes back to it, when the start goes on and no dialog is open.
        node().startShutdown();
        return;
    }
    // Set before any step below, since those can lead to further calls. initializeResult reads it
    // too.
    m_shutting_down = true;

    // Comes before the shutdown window is created, which would otherwise be hidden with the rest.
    for (QWidget* widget : topLevelWidgets()) widget->hide();
    delete m_splash;
    m_splash = nullptr;
    m_shutdown_window = ShutdownWindow::Show(m_window);

    qDebug() << "requestShutdown"
             << ": Requesting shutdown";
    m_window->disconnectNodeMessages();
    // Also ends what the steps below would wait for.
    node().startShutdown();
    if (m_client) m_client->stopPolling();
    // The window must let go of the model before it is deleted below.
    m_window->attachClientModel(nullptr);
    // The node reports a shutdown from now on, so each further tick would start the same thing
    // again.
    m_poll_timer->stop();

    // The node could not unload its wallets while their models hold them.
    delete m_wallets;
    m_wallets = nullptr;
    delete m_client;
    m_client = nullptr;
    // Comes last, when the models no longer use the node. The executor answers with
    // shutdownResult, which ends the event loop.
    Q_EMIT requestedShutdown();
}

void QuorvaneApplication::handleRunawayException(const QString& message)
{
    // Shown first, because the exit below runs no destructors and returns to no caller.
    ShowErrorBox(
        QMessageBox::Critical, tr("Runaway exception"),
        tr("A fatal error occurred. %1 can no longer continue safely and will quit.").arg(PRODUCT_NAME),
        message);
    // Static objects must not go while the node's threads run.
    std::_Exit(EXIT_FAILURE);
}

void QuorvaneApplication::handleNonFatalException(const QString& message)
{
    // Widgets may be used in the GUI thread alone, so other threads must not call this directly.
    FATAL_CHECK(QThread::currentThread() == thread());
    ShowErrorBox(QMessageBox::Warning, tr("Internal error"),
                 tr("An internal error occurred. %1 will attempt to continue safely. This is an unexpected "
                    "bug which can be reported as described below.")
                     .arg(PRODUCT_NAME),
                 message);
}
