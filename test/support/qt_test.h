#pragma once

#include "test/support/temporary_directory.h"

#include <QAbstractButton>
#include <QApplication>
#include <QElapsedTimer>
#include <QEventLoop>
#include <QFileDialog>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMessageBox>
#include <QTimer>

#include <cstdlib>
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include <gtest/gtest.h>

// Qt never gives its screens back.
extern "C" __attribute__((weak)) const char* __lsan_default_suppressions() { return "leak:libqoffscreen\n"; }

// Windows without a screen, whose settings are gone at the end of the process. Call it before the application
// is made.
inline void UseOffscreenQt()
{
    static const TemporaryDirectory folder;
    setenv("QT_QPA_PLATFORM", "offscreen", /*overwrite=*/1);
    setenv("XDG_CONFIG_HOME", folder.Path().c_str(), 1);
    setenv("XDG_RUNTIME_DIR", folder.Path().c_str(), 1);
    setenv("LC_ALL", "C.UTF-8", 1);
    setenv("QT_LOGGING_RULES", "*.debug=false", 1);
}

// Lets events arrive until it is true; false when that takes too long.
inline bool WaitUntil(const std::function<bool()>& condition)
{
    QElapsedTimer time;
    time.start();
    while (!condition()) {
        if (time.elapsed() > 20'000) return false;
        QCoreApplication::processEvents(QEventLoop::AllEvents, 20);
        QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete);
    }
    return true;
}

inline void PressKey(QWidget& widget, int key)
{
    QKeyEvent press{QEvent::KeyPress, key, Qt::NoModifier};
    QCoreApplication::sendEvent(&widget, &press);
}

// Presses a button of the next message box, and calls `look` before. It lasts until there is one.
inline void AnswerNextBox(QMessageBox::StandardButton button,
                          std::function<void(const QMessageBox& box)> look = {})
{
    QTimer::singleShot(5, qApp, [button, look = std::move(look)] {
        auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        if (!box) return AnswerNextBox(button, look);
        if (look) look(*box);
        box->button(button)->click();
    });
}

// Types a whole path into the next file dialog.
inline void ChooseInNextFileDialog(const std::filesystem::path& file)
{
    QTimer::singleShot(5, qApp, [file] {
        auto* dialog = qobject_cast<QFileDialog*>(QApplication::activeModalWidget());
        if (!dialog) return ChooseInNextFileDialog(file);
        // Not selectFile(): a field that has the focus already would ignore it.
        dialog->findChild<QLineEdit*>("fileNameEdit")->setText(QString::fromStdString(file.string()));
        QMetaObject::invokeMethod(dialog, "accept");
    });
}

// Presses the button with this text in the next message box, and gives what the box said.
inline std::string PressInNextBox(const QString& button_text)
{
    QAbstractButton* found = nullptr;
    std::string text;
    WaitUntil([&] {
        const auto* box = qobject_cast<QMessageBox*>(QApplication::activeModalWidget());
        if (!box) return false;
        text = box->text().toStdString();
        for (QAbstractButton* button : box->buttons()) {
            if (button->text().remove('&') == button_text) found = button;
        }
        return found != nullptr;
    });
    if (found) found->click();
    return found ? text : "no such button: " + text;
}

// For tests of widgets and models. Each test has an application of its own.
class QtTest : public ::testing::Test
{
protected:
    QtTest()
    {
        UseOffscreenQt();
        m_application = std::make_unique<QApplication>(m_argc, m_argv);
    }
    // Windows that were closed last would outlive the application.
    ~QtTest() override { QCoreApplication::sendPostedEvents(nullptr, QEvent::DeferredDelete); }

private:
    int m_argc{1};
    char m_name[5]{"test"};
    char* m_argv[2]{m_name, nullptr};
    std::unique_ptr<QApplication> m_application;
};
