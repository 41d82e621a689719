/*
 * Runs the application through its start and its end with a fake node: a normal start, a quit
 * during the start, a failed start, a shutdown while a question is open, and an exception. Tests
 * replace the node's start function, let the event loop run, and then look at the count of
 * shutdowns and the state of the window. The last two tests cover the splash screen without
 * wallets and the colours of styled labels.
 */
#include "test/unit/qt/application_fixture.h"

#include "interfaces/ui_signals.h"
#include "qt/splash_screen.h"
#include "util/translation.h"

#include <QLabel>
#include <QPalette>
#include <QThread>

#include <stdexcept>
#include <thread>

namespace {

using namespace std::chrono_literals;

// sendEvent delivers the event at once, so the application has handled it when this returns.
void Quit()
{
    QEvent quit{QEvent::Quit};
    QCoreApplication::sendEvent(qApp, &quit);
}

// Must run outside the GUI thread: the quit that sets shutdown_requested is handled there, and the
// loop would block it forever.
bool HoldUntilShutdown(FakeNode& node)
{
    while (!node.shutdown_requested) std::this_thread::sleep_for(1ms);
    return true;
}

} // namespace

TEST_F(ApplicationTest, ShowsTheWindowWhenTheNodeHasStarted)
{
    // The result of the start arrives through the event loop, so the window cannot be visible
    // right after this call.
    application->requestInitialize();
    EXPECT_FALSE(window->isVisible());
    EXPECT_TRUE(WaitUntil([&] { return window->isVisible(); }));

    // A delay of zero means the quit comes as soon as exec runs its loop.
    QTimer::singleShot(0, [] { Quit(); });
    EXPECT_EQ(QApplication::exec(), 0);
    EXPECT_EQ(node().shutdowns, 1);
}

TEST_F(ApplicationTest, AQuitDuringTheStartStopsTheNodeOnceAndShowsNoWindow)
{
    node().start = [&](auto&) { return HoldUntilShutdown(node()); };
    bool shown = false;
    QObject::connect(application.get(), &QuorvaneApplication::windowShown, [&] { shown = true; });
    application->requestInitialize();
    // The second quit arrives while the first shutdown is still under way and must not cause
    // another one.
    QTimer::singleShot(5, [] {
        Quit();
        Quit();
    });
    QApplication::exec();
    EXPECT_EQ(node().shutdowns, 1);
    EXPECT_FALSE(shown);
}

TEST_F(ApplicationTest, AFailedStartEndsTheProgram)
{
    // Nobody calls Quit in this test, so exec returns only if the failed start ends the loop
    // itself.
    node().start = [](auto&) { return false; };
    application->requestInitialize();
    EXPECT_EQ(QApplication::exec(), 0);
    EXPECT_EQ(node().shutdowns, 1);
    EXPECT_FALSE(window->isVisible());
}

TEST_F(ApplicationTest, AShutdownClosesAnOpenQuestionAsCancelled)
{
    // Starts as true, so that false can come only from the cancelled question.
    bool answer = true;
    node().start = [&](auto&) {
        answer = node().on_question(UntranslatedString("Rebuild?"), "", "", MessageBoxStyle::ERROR_QUESTION);
        return false;
    };
    application->requestInitialize();
    QTimer timer;
    // The time at which the box opens is not known, so the timer looks every 5 ms and asks for the
    // shutdown once a modal widget is there.
    QObject::connect(&timer, &QTimer::timeout, [&] {
        if (QApplication::activeModalWidget()) node().shutdown_requested = true;
    });
    timer.start(5ms);
    QApplication::exec();
    EXPECT_FALSE(answer);
    EXPECT_EQ(node().shutdowns, 1);
}

TEST_F(ApplicationTest, AnExceptionOfTheStartIsReportedInPlaceOfAResult)
{
    node().start = [](auto&) -> bool { throw std::runtime_error{"no"}; };
    node().warnings = UntranslatedString("Look out");
    InitExecutor executor{node()};
    QString message;
    bool has_result = false;
    // With qApp as context the slots run on the GUI thread, so the plain local variables need no
    // lock.
    QObject::connect(&executor, &InitExecutor::runawayException, qApp,
                     [&](const QString& text) { message = text; });
    QObject::connect(&executor, &InitExecutor::initializeResult, qApp, [&] { has_result = true; });
    executor.initialize();
    EXPECT_TRUE(WaitUntil([&] { return !message.isEmpty(); }));
    // The message is the node's warning, not the text "no" of the exception.
    EXPECT_EQ(message, "Look out");
    EXPECT_FALSE(has_result);
}

TEST_F(ApplicationTest, NobodyAsksANodeWithoutWalletsForThem)
{
    const auto style = NetworkStyle::Create(ChainType::REGTEST);
    SplashScreen splash{style.get()};
    splash.setNode(node());
    // An empty callback shows that the splash screen did not register for wallet loading.
    EXPECT_FALSE(node().on_init_wallet);
}

TEST_F(ApplicationTest, StyledTextsFollowADesktopThatGoesDark)
{
    QWidget page;
    auto* heading = new QLabel("Balances", &page);
    heading->setStyleSheet("font-weight: bold");
    page.show();
    QPalette dark{QColor{40, 40, 40}};
    QApplication::setPalette(dark);
    // A label with its own style sheet could keep its old text colour, so the test waits until it
    // has taken the new one.
    EXPECT_TRUE(WaitUntil(
        [&] { return heading->palette().color(QPalette::WindowText) == dark.color(QPalette::WindowText); }));
}
