/*
 * Shows a notice in a window of its own while the program shuts down. The caller of Show() owns
 * the window and ends it by destroying it, as closeEvent() turns down requests to close.
 */
#include "qt/shutdown_window.h"

#include "util/version.h"

#include <QCloseEvent>
#include <QGuiApplication>
#include <QLabel>
#include <QScreen>
#include <QVBoxLayout>

std::unique_ptr<QWidget> ShutdownWindow::Show(QWidget* window)
{
    std::unique_ptr<QWidget> shown{new ShutdownWindow{window}};
    shown->show();
    return shown;
}

void ShutdownWindow::closeEvent(QCloseEvent* event) { event->ignore(); }

ShutdownWindow::ShutdownWindow(QWidget* window)
    : QWidget(nullptr, Qt::Window | Qt::CustomizeWindowHint | Qt::WindowTitleHint)
{
    setWindowTitle(window ? window->windowTitle() : PRODUCT_NAME);
    auto* label = new QLabel(tr("%1 is shutting down…").arg(PRODUCT_NAME) + "\n\n" +
                             tr("Please leave the computer on until this window disappears."));
    label->setTextFormat(Qt::PlainText);
    auto* layout = new QVBoxLayout(this);
    layout->setContentsMargins(24, 24, 24, 24);
    layout->addWidget(label);

    adjustSize();
    const QRect place =
        window ? window->frameGeometry() : QGuiApplication::primaryScreen()->availableGeometry();
    // Needs the size from adjustSize(), or the centre would be that of the size before. Without a
    // window the primary screen is the place.
    move(place.center() - rect().center());
}
