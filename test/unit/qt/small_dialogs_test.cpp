/*
 * Checks windows that need little around them, and that the pictures and the font built into the
 * program can be loaded. The fixture loads the resources and registers the help options, after
 * which a test builds its dialog directly. Help is compared with its printed form, which Printed()
 * captures from standard output. The splash screen is judged by pictures taken of it before and
 * after events of a fake node, which are sent from another thread.
 */
#include "test/support/fake_node.h"
#include "test/support/qt_test.h"

#include "common/args.h"
#include "qt/help_message_dialog.h"
#include "qt/open_uri_dialog.h"
#include "qt/shutdown_window.h"
#include "qt/splash_screen.h"
#include "qt/support/network_style.h"
#include "qt/support/platform_style.h"
#include "qt/support/validated_line_edit.h"
#include "util/version.h"

#include <QClipboard>
#include <QFile>
#include <QFontDatabase>
#include <QLabel>
#include <QTextEdit>
#include <QToolButton>

#include <thread>

// Qt asks for a function outside all namespaces.
static void LoadResources() { Q_INIT_RESOURCE(quorvane); }

namespace {

class SmallDialogs : public QtTest
{
protected:
    SmallDialogs()
    {
        LoadResources();
        // The arguments outlive the fixture, so the first test registers the options and later
        // ones find them there.
        if (!g_process_args.OptionFlags("-help")) g_process_args.RegisterHelpOptions();
    }
};

std::string Printed(bool about)
{
    testing::internal::CaptureStdout();
    HelpMessageDialog{nullptr, about}.showOrPrint();
    std::fflush(stdout);
    return testing::internal::GetCapturedStdout();
}

} // namespace

TEST_F(SmallDialogs, EveryPictureIsThereAndEachNetworkHasItsOwn)
{
    QStringList names{"quorvane",
                      "overview",
                      "send",
                      "receiving_addresses",
                      "history",
                      "network_disabled",
                      "proxy",
                      "synced",
                      "lock_closed",
                      "lock_open",
                      "hd_enabled",
                      "hd_disabled",
                      "eye",
                      "add",
                      "remove",
                      "edit",
                      "editcopy",
                      "editpaste",
                      "address-book",
                      "export",
                      "fontbigger",
                      "fontsmaller",
                      "prompticon",
                      "warning",
                      "transaction_0",
                      "transaction_confirming",
                      "transaction_mined",
                      "transaction_conflicted",
                      "transaction_abandoned"};
    for (int i = 0; i <= 4; ++i) names << QStringLiteral("connect_%1").arg(i);
    for (const QString& name : names) EXPECT_FALSE(QPixmap{":/icons/" + name}.isNull()) << name.toStdString();
    for (int i = 0; i < 36; ++i) {
        // Three digits with leading zeros: 0 gives spinner-000 and 35 gives spinner-035.
        EXPECT_FALSE(QPixmap{QStringLiteral(":/animation/spinner-%1").arg(i, 3, 10, QChar{'0'})}.isNull())
            << i;
    }
    // A font that cannot be loaded gives -1, for which there are no families.
    const int font = QFontDatabase::addApplicationFont(":/fonts/monospace");
    EXPECT_FALSE(QFontDatabase::applicationFontFamilies(font).isEmpty());

    std::vector<QImage> icons;
    for (const ChainType chain :
         {ChainType::MAIN, ChainType::TESTNET5, ChainType::SIGNET, ChainType::REGTEST}) {
        icons.push_back(NetworkStyle::Create(chain)->icon().pixmap(64).toImage());
        // Compares the new icon with those before it; the bound leaves out the new one itself.
        // Four networks make 0 + 1 + 2 + 3 = 6 comparisons.
        for (size_t i = 0; i + 1 < icons.size(); ++i) EXPECT_NE(icons[i], icons.back());
    }
}

TEST_F(SmallDialogs, HelpAndVersionAreShownAndPrinted)
{
    const std::string version = "Quorvane Core version " + FullVersionString() + "\n\n";
    EXPECT_EQ(Printed(true).substr(0, version.size()), version);
    const std::string usage = version + "Usage: quorvane-qt [options] [payment link]\n\n";
    EXPECT_EQ(Printed(false).substr(0, usage.size()), usage);

    HelpMessageDialog help{nullptr, false};
    auto* options = help.findChild<QTextEdit*>("helpMessage");
    // The text is filled in when the dialog is shown. It then lacks the last line break of the
    // printed form, which is why one is added below.
    EXPECT_EQ(options->toPlainText(), "");
    help.show();
    EXPECT_EQ(options->toPlainText().toStdString() + '\n', Printed(false));
    EXPECT_FALSE(help.findChild<QWidget*>("scrollArea")->isVisible());
    PressKey(help, Qt::Key_Escape);
    EXPECT_FALSE(help.isVisible());

    HelpMessageDialog about{nullptr, true};
    EXPECT_EQ(about.windowTitle(), "About Quorvane Core");
    const QString text = about.findChild<QLabel*>("aboutMessage")->text();
    EXPECT_TRUE(text.contains("&lt;<a href=\"https://opensource.org/licenses/MIT\">"
                              "https://opensource.org/licenses/MIT</a>&gt;"));
}

TEST_F(SmallDialogs, TheShutdownWindowCannotBeClosed)
{
    // close() is a request that this window turns down; it goes when its owner is destroyed.
    const std::unique_ptr<QWidget> window = ShutdownWindow::Show(nullptr);
    window->close();
    EXPECT_TRUE(window->isVisible());
}

TEST_F(SmallDialogs, OnlyAPaymentLinkClosesItsDialog)
{
    const auto style = PlatformStyle::Create("other");
    OpenURIDialog dialog{style.get(), nullptr};
    auto* field = dialog.findChild<QValidatedLineEdit*>("uriEdit");
    // An unknown parameter with req- spoils the link, while the plain foo below is passed over.
    field->setText("quorvane:X?req-foo=1");
    dialog.accept();
    EXPECT_FALSE(field->isValid());
    EXPECT_EQ(dialog.result(), QDialog::Rejected);
    // Blanks and line breaks around a pasted link are cut off. X is no valid address and still
    // passes, as the dialog judges the form of the link alone.
    QGuiApplication::clipboard()->setText(" quorvane:X?foo=1\n");
    dialog.findChild<QToolButton*>("pasteButton")->click();
    EXPECT_EQ(dialog.uri(), "quorvane:X?foo=1");
    dialog.accept();
    EXPECT_EQ(dialog.result(), QDialog::Accepted);
}

TEST_F(SmallDialogs, TheSplashTellsWhatTheNodeDoesUntilItIsStopped)
{
    FakeNode node;
    const auto style = NetworkStyle::Create(ChainType::REGTEST);
    auto splash = std::make_unique<SplashScreen>(style.get());
    splash->show();
    PressKey(*splash, Qt::Key_Escape); // there is nothing to stop yet
    splash->setNode(node);
    // join() makes sure that the event has been sent, and processEvents() lets the splash take it
    // in on the GUI thread before its picture is taken.
    const auto picture_after = [&](const std::function<void()>& event) {
        std::thread{event}.join();
        QCoreApplication::processEvents();
        return splash->grab().toImage();
    };
    const QImage empty = splash->grab().toImage();
    const QImage loading = picture_after([&] { node.on_init_message("Loading…"); });
    EXPECT_NE(loading, empty);
    EXPECT_NE(picture_after([&] { node.on_progress("Checking", 5, true); }), loading);
    // At 100 the text goes away, so the picture equals the one from before the first message.
    EXPECT_EQ(picture_after([&] { node.on_progress("Checking", 100, true); }), empty);
    EXPECT_EQ(picture_after([&] { node.on_init_message(std::string(300, 'x')); }).size(), empty.size());

    EXPECT_FALSE(node.shutdown_requested);
    // Closing asks the node to stop and leaves the window open. From then on a message about
    // loading no longer changes the picture.
    splash->close();
    EXPECT_TRUE(splash->isVisible());
    EXPECT_TRUE(node.shutdown_requested);
    const QImage stopping = splash->grab().toImage();
    EXPECT_EQ(picture_after([&] { node.on_init_message("Loading…"); }), stopping);
    // The handler must go with the splash, or the node would call into a destroyed widget.
    splash.reset();
    EXPECT_FALSE(node.on_init_message);
}
