#include "qt/support/notificator.h"

#include <QWidget>

Notificator::Notificator(const QString& program_name, QSystemTrayIcon* tray_icon, QWidget* parent)
    : QObject(parent), m_program_name{program_name}, m_tray_icon{tray_icon}
{
}

void Notificator::notify(Notificator::Class, const QString&, const QString&, const QIcon&, int) {}
