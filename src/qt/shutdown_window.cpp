#include "qt/shutdown_window.h"

std::unique_ptr<QWidget> ShutdownWindow::Show(QWidget* window)
{
    std::unique_ptr<QWidget> shown{new ShutdownWindow{window}};
    shown->show();
    return shown;
}

void ShutdownWindow::closeEvent(QCloseEvent*) {}

ShutdownWindow::ShutdownWindow(QWidget*) {}
