/*
 * Takes the graphical program from its command line to its exit status. GuiMain prepares Qt, reads
 * the options, lets the user choose a data directory and reads the configuration; StartOnNetwork
 * then sets up what depends on the network, and RunNodeWithWindow runs the event loop. Steps that
 * return an optional status end the program when it holds a value. The order matters, since later
 * steps read options, names and translations that earlier ones have set.
 */
#include "qt/gui_main.h"

#include "common/args.h"
#include "common/setting_type_error.h"
#include "init/configuration.h"
#include "init/console_messages.h"
#include "init/node_options.h"
#include "interfaces/ui_signals.h"
#include "kernel/chain_selection.h"
#include "logging/logger.h"
#include "node/program_parts.h"
#include "qt/application.h"
#include "qt/help_message_dialog.h"
#include "qt/intro.h"
#include "qt/models/wallet_model.h"
#include "qt/payment_server.h"
#include "qt/settings_file_dialogs.h"
#include "qt/support/network_style.h"
#include "qt/support/qt_report.h"
#include "qt/support/small_widgets.h"
#include "qt/support/window_helpers.h"
#include "qt/translation_loading.h"
#include "system/exception_report.h"
#include "system/process.h"
#include "util/build_info.h"
#include "util/checks.h"
#include "util/format.h"
#include "util/thread_names.h"
#include "util/translation.h"
#include "util/version.h"

#include <QCoreApplication>
#include <QMessageBox>
#include <QObject>
#include <QTranslator>
#include <QUrl>

#include <cstdlib>
#include <memory>
#include <optional>
#include <string>

using tinyformat::formatString;

namespace {

constexpr int TOOL_TIP_WRAP_THRESHOLD = 80;

// Qt asks the translator installed last first, so the English one, installed on construction, is
// the last resort. The object must live as long as texts are translated, because a QTranslator
// removes itself when destroyed.
struct Translators {
    QTranslator english; // counts where there is no other catalogue
    QTranslator qt_base;
    QTranslator qt;
    QTranslator program_base;
    QTranslator program;

    Translators()
    {
        if (english.load("en", ":/translations/")) QCoreApplication::installTranslator(&english);
    }
    void Load() { loadTranslations(qt_base, qt, program_base, program); }
};

int ShowStartError(const QString& text)
{
    QMessageBox box{QMessageBox::Critical, PRODUCT_NAME, text, QMessageBox::Ok};
    // The text may quote the command line or a file, and Qt would otherwise take something like
    // markup in it for formatting.
    box.setTextFormat(Qt::PlainText);
    box.exec();
    return EXIT_FAILURE;
}

// For failures that come before there are translations.
int FailWith(const std::string& text, const char* end_in_box = "")
{
    InitError(UntranslatedString(text));
    return ShowStartError(QString::fromStdString(text) + end_in_box);
}

std::optional<int> ReadCommandLine(int argc, char* argv[])
{
    SetupServerArgs(g_process_args);
    RegisterGuiOptions(g_process_args);
    std::string error;
    if (!g_process_args.ParseCommandLine(argc, argv, error)) {
        return FailWith(formatString("Error parsing command line arguments: %s", error), ".");
    }
    // Options must come before the links: "-min quorvane:x" is accepted, "quorvane:x -min" is
    // refused. More links may follow the first, but a word that is neither link nor option ends
    // the start.
    bool has_link = false;
    for (int i = 1; i < argc; ++i) {
        const QString token = QString::fromUtf8(argv[i]);
        if (token.startsWith("quorvane:", Qt::CaseInsensitive)) {
            has_link = true;
        } else if (has_link && token.startsWith('-')) {
            return FailWith(formatString("Options ('%s') cannot follow a BIP-21 payment URI", argv[i]));
        } else if (!token.startsWith('-')) {
            return FailWith(formatString("Command line contains unexpected token '%s', see quorvane-qt -h "
                                         "for a list of options.",
                                         argv[i]));
        }
    }
    return std::nullopt;
}

void SetApplicationIdentity()
{
    // QSettings objects made without arguments use these names, as the one in Intro does, so this
    // must come before the data directory is asked for. StartOnNetwork later replaces the
    // application name by that of the network, and such objects then use other settings.
    QCoreApplication::setOrganizationName("Quorvane");
    QCoreApplication::setOrganizationDomain(QUrl{QUORVANE_WEBSITE_ADDRESS}.host());
    QCoreApplication::setApplicationName("Quorvane-Qt");
}

std::optional<int> ReadConfiguration()
{
    const auto error = InitConfig(g_process_args, askResetOnSettingsReadError);
    if (!error) return std::nullopt;
    // The error is reported here first, whatever its status; the cases below differ in the dialog
    // that follows. After UserAbort there is none, as the user has just made that decision.
    InitErrorWithDetails(error->message, error->details);
    switch (error->status) {
    case common::StartupConfigStatus::UserAbort: break;
    case common::StartupConfigStatus::SettingsWriteError:
        showSettingsWriteError(error->message, error->details);
        break;
    case common::StartupConfigStatus::ConfigFailed:
        return ShowStartError(
            QObject::tr("Error: %1").arg(QString::fromStdString(error->message.translated)));
    }
    return EXIT_FAILURE;
}

int RunNodeWithWindow(QuorvaneApplication& application, const NetworkStyle& network_style)
{
    try {
        application.setupMainWindow(&network_style);
        if (!application.runBaseInitialize()) return EXIT_FAILURE;
        application.requestInitialize();
        // Blocks until the application quits, so the exit status is read after the node has had
        // its run.
        QApplication::exec();
        return application.node().getExitStatus();
    } catch (...) {
        PrintExceptionContinue("Runaway exception");
        application.handleRunawayException(
            QString::fromStdString(application.node().getWarnings().translated));
        return EXIT_FAILURE;
    }
}

// With a data directory chosen and the options read.
int StartOnNetwork(QuorvaneApplication& application, interfaces::Init& init, Translators& translators,
                   std::optional<int64_t> prune_mib)
{
    const std::unique_ptr<const NetworkStyle> network_style =
        NetworkStyle::Create(GetChainParams().chainType);
    FATAL_CHECK(network_style);
    QCoreApplication::setApplicationName(network_style->applicationName());
    // This network's settings may name another language.
    translators.Load();

    // Comes before the splash screen, the node and the window: if the links were handed over, this
    // process has nothing more to do and ends with success.
    if (PaymentServer::handOverLinks()) return EXIT_SUCCESS;
    if (WalletModel::isWalletEnabled()) application.startPaymentServer();
    // The filters have the application as parent, which deletes them.
    application.installEventFilter(new GUIUtil::LabelOutOfFocusEventFilter(&application));
    application.installEventFilter(new GUIUtil::SurplusClickFilter(&application));
    qInstallMessageHandler(DebugMessageHandler);
    application.applyParameterInteraction();
    LogQtInfo();

    if (g_process_args.OptionBool("-splash", true) && !g_process_args.OptionBool("-min", false)) {
        application.showSplash(network_style.get());
    }
    application.attachNode(init);
    if (!application.loadOptionsModel(g_process_args.OptionBool("-resetguisettings", false))) {
        return EXIT_FAILURE;
    }
    // Tests whether there is a choice, not whether it is above 0: a 0 from the dialog means that
    // the user wants no pruning and is applied too. Without the dialog there is no value, and the
    // settings stay as they are.
    if (prune_mib) application.applyIntroPruneChoice(*prune_mib);
    return RunNodeWithWindow(application, *network_style);
}

} // namespace

int GuiMain(int argc, char* argv[])
{
    // Declared before the application and so destroyed after it, because attachNode() is given a
    // reference to this object.
    const std::unique_ptr<interfaces::Init> init = MakeGuiInit();
    PrepareProcessEnvironment();
    SetThreadLogName("main");
    noui_connect();
    g_translation_function = [](const char* literal) {
        return QCoreApplication::translate("quorvane-core", literal).toStdString();
    };

    Q_INIT_RESOURCE(quorvane);
    Q_INIT_RESOURCE(quorvane_locale);
    // Qt reads these attributes and the rounding policy while the application object is built, so
    // they must be set before it.
    QCoreApplication::setAttribute(Qt::AA_UseHighDpiPixmaps);
    QCoreApplication::setAttribute(Qt::AA_EnableHighDpiScaling);
    // At 150 per cent only the texts grow: rounded up to 200, windows would be larger than the screen.
    QGuiApplication::setHighDpiScaleFactorRoundingPolicy(
        Qt::HighDpiScaleFactorRoundingPolicy::RoundPreferFloor);
    QuorvaneApplication application;
    GUIUtil::LoadApplicationFont(":/fonts/monospace");

    // Needs the application object, because a failure is shown in a message box.
    if (const std::optional<int> status = ReadCommandLine(argc, argv)) return *status;
    application.choosePlatformStyle();
    SetApplicationIdentity();
    Translators translators;
    translators.Load();
    const bool version = g_process_args.OptionBool("-version", false);
    if (g_process_args.IsHelpRequested() || version) {
        HelpMessageDialog{nullptr, version}.showOrPrint();
        return EXIT_SUCCESS;
    }

    application.installEventFilter(
        new GUIUtil::ToolTipToRichTextFilter(TOOL_TIP_WRAP_THRESHOLD, &application));
    bool did_show_intro = false;
    int64_t prune_mib = 0;
    if (!Intro::askDataDirectoryIfNeeded(did_show_intro, prune_mib)) return EXIT_SUCCESS;
    // Must follow the choice of the directory: Intro may have just set -datadir in the same
    // g_process_args that InitConfig() works on.
    if (const std::optional<int> status = ReadConfiguration()) return *status;
    // Has to happen before StartOnNetwork, which tries to hand the links over.
    PaymentServer::rememberLinks(argc, argv);
    // Catches an option or setting of the wrong type that is met while starting. What is thrown
    // once the window is being made does not get here, since RunNodeWithWindow catches it.
    try {
        return StartOnNetwork(application, *init, translators,
                              did_show_intro ? std::optional{prune_mib} : std::nullopt);
    } catch (const SettingTypeError& error) {
        InitError(UntranslatedString(error.what()));
        return ShowStartError(QString::fromStdString(error.what()));
    }
}

// Must run before ParseCommandLine(). The defaults named here are help text; those in force stand
// where an option is read, such as the true for -splash in StartOnNetwork, and both must be
// changed together.
void RegisterGuiOptions(ArgsManager& args)
{
    constexpr uint32_t ANY = ArgsManager::ANY_VALUE;
    constexpr auto UI = OptionCategory::Ui;
    args.AddArg("-choosedatadir", "Choose data directory on startup (default: 0)", ANY, UI);
    args.AddArg("-lang=<lang>", "Set language, for example \"de_DE\" (default: system locale)", ANY, UI);
    args.AddArg("-min", "Start minimized", ANY, UI);
    args.AddArg("-resetguisettings", "Reset all settings changed in the GUI", ANY, UI);
    args.AddArg("-splash", "Show splash screen on startup (default: 1)", ANY, UI);
    args.AddArg("-uiplatform",
                "Select platform to customize UI for (one of windows, macosx, other; default: windows)",
                ANY | ArgsManager::DEBUG_HELP, UI);
}

void DebugMessageHandler(QtMsgType type, const QMessageLogContext&, const QString& message)
{
    // Debug messages of Qt, among them the qDebug() lines of InitExecutor, go to their own log
    // category; warnings and worse are logged as information. Qt may call this from several
    // threads.
    if (type == QtDebugMsg) {
        LOG_DEBUG(LogCategory::QT, "GUI: %s\n", message.toStdString());
    } else {
        LOG_INFO("GUI: %s\n", message.toStdString());
    }
}
