/*
 * Tests a worker that runs jobs one after another on a thread of its own, and a guard that keeps
 * callbacks away from an object about to be destroyed. run() takes a receiver, the work and a
 * report; the report is called on the GUI thread with the text of a failure, empty if there was
 * none, and is dropped if the receiver is gone. Promises hold a job at a known point, while
 * WaitUntil() lets GUI events go on.
 */
#include "test/support/qt_test.h"

#include "qt/support/background_worker.h"

#include <QThread>
#include <QWidget>

#include <atomic>
#include <future>
#include <stdexcept>
#include <string>
#include <thread>
#include <vector>

using BackgroundWorkerTest = QtTest;

TEST_F(BackgroundWorkerTest, WorksInOrderAndReportsToWhoeverIsStillThere)
{
    BackgroundWorker worker{"test", nullptr};
    QObject receiver;
    auto gone = std::make_unique<QObject>();
    std::vector<std::string> reports;
    const auto report = [&](std::string name) {
        return [&reports, name](const QString& failure) {
            EXPECT_EQ(QThread::currentThread(), qApp->thread());
            reports.push_back(name + failure.toStdString());
        };
    };
    worker.run(
        gone.get(), [] {}, report("gone"));
    worker.run(
        &receiver, [] { throw std::runtime_error{" failed"}; }, report("first"));
    // Not a std::exception, so there is no text to pass on and a general one is reported.
    worker.run(
        &receiver, [] { throw 1; }, report("second: "));
    worker.run(
        &receiver, [] { EXPECT_NE(QThread::currentThread(), qApp->thread()); }, report("third"));
    // No events have been handled since run(), so the report for this receiver is still to come
    // and must be dropped.
    gone.reset();
    EXPECT_TRUE(WaitUntil([&] { return reports.size() == 3; }));
    EXPECT_EQ(reports,
              (std::vector<std::string>{"first failed", "second: An unknown error occurred.", "third"}));
}

TEST_F(BackgroundWorkerTest, GoesAfterTheRunningWorkAndWithoutTheRest)
{
    std::promise<void> started;
    std::atomic<int> done{0};
    QObject receiver;
    QObject window;
    {
        BackgroundWorker worker{"test", nullptr};
        // Waits for the GUI thread, as the unloading of a wallet does.
        const auto work = [&] {
            // Without this signal the worker might be destroyed before the work began, and done
            // would stay 0.
            started.set_value();
            QMetaObject::invokeMethod(
                &window, [&] { ++done; }, Qt::BlockingQueuedConnection);
        };
        worker.run(&receiver, work, [&](const QString&) { ADD_FAILURE(); });
        for (int i = 0; i < 3; ++i)
            worker.run(
                &receiver, [&] { done += 100; }, [](const QString&) {});
        // At the end of this block the destructor has to wait for the running work and yet let GUI
        // events through, or each would wait for the other. A job from the queue that still ran
        // would add 100.
        started.get_future().wait();
    }
    EXPECT_EQ(done, 1);
    // A report still waiting in the event queue would show up here as a failure.
    QCoreApplication::processEvents();
}

TEST_F(BackgroundWorkerTest, ThePointerOverTheWindowTellsOfLongWork)
{
    BackgroundWorker worker{"test", nullptr};
    QWidget window;
    QWidget page{&window};
    std::promise<void> end;
    bool is_done = false;
    worker.run(
        &page, [&] { end.get_future().wait(); }, [&](const QString&) { is_done = true; });
    EXPECT_TRUE(WaitUntil([&] { return window.cursor().shape() == Qt::BusyCursor; }));
    end.set_value();
    EXPECT_TRUE(WaitUntil([&] { return is_done; }));
    EXPECT_EQ(window.cursor().shape(), Qt::ArrowCursor);
}

TEST_F(BackgroundWorkerTest, AClosedGuardLetsNothingThrough)
{
    std::atomic<bool> stop{false};
    for (int i = 0; i < 50; ++i) {
        auto alive = std::make_unique<std::atomic<bool>>(true);
        auto guard = std::make_unique<CallbackGuard>();
        std::atomic<int> calls{0};
        std::thread events{[&, token = guard->token(), object = alive.get()] {
            while (!stop) {
                token.call([&] { EXPECT_TRUE(*object); });
                ++calls;
            }
        }};
        while (calls == 0) std::this_thread::yield();
        // Must not return during a call in progress, or the object could be destroyed under it.
        guard->close();
        alive.reset();
        guard.reset();
        // The thread goes on using its token after the guard is destroyed; the rising count shows
        // that it does not get stuck.
        const int before = calls;
        while (calls == before) std::this_thread::yield();
        stop = true;
        events.join();
        stop = false;
    }
}
