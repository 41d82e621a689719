#include "qt/support/notificator.h"

#include <QMessageBox>
#include <QSystemTrayIcon>
#include <QWidget>

namespace {

constexpr int MAX_TITLE_LENGTH = 100;
constexpr int MAX_TEXT_LENGTH = 500;

QString Shorten(const QString& text, int length)
{
    if (text.size() <= length) return text;
    QString start = text.left(length - 1);
    if (start.at(start.size() - 1).isHighSurrogate()) start.chop(1);
    return start + QChar{0x2026};
}

// Some desktops read markup.
QString WithoutMarkup(QString text) { return text.replace('<', QChar{0x2039}); }

QSystemTrayIcon::MessageIcon TrayIconOf(Notificator::Class cls)
{
    switch (cls) {
    case Notificator::Information: return QSystemTrayIcon::Information;
    case Notificator::Warning: return QSystemTrayIcon::Warning;
    case Notificator::Critical: return QSystemTrayIcon::Critical;
    }
    return QSystemTrayIcon::NoIcon;
}

} // namespace

Notificator::Notificator(const QString& program_name, QSystemTrayIcon* tray_icon, QWidget* parent)
    : QObject(parent), m_program_name{program_name}, m_tray_icon{tray_icon}
{
}

void Notificator::notify(Notificator::Class cls, const QString& title, const QString& text, const QIcon& icon,
                         int milliseconds)
{
    const QString short_title = Shorten(title.isEmpty() ? m_program_name : title, MAX_TITLE_LENGTH);
    const QString short_text = Shorten(text, MAX_TEXT_LENGTH);

    if (m_tray_icon && m_tray_icon->isVisible() && QSystemTrayIcon::supportsMessages()) {
        if (icon.isNull()) {
            m_tray_icon->showMessage(WithoutMarkup(short_title), WithoutMarkup(short_text), TrayIconOf(cls),
                                     milliseconds);
        } else {
            m_tray_icon->showMessage(WithoutMarkup(short_title), WithoutMarkup(short_text), icon,
                                     milliseconds);
        }
        return;
    }
    if (cls != Critical) return;
    auto* box = new QMessageBox(QMessageBox::Critical, short_title, short_text, QMessageBox::Ok,
                                qobject_cast<QWidget*>(parent()));
    box->setTextFormat(Qt::PlainText);
    box->setAttribute(Qt::WA_DeleteOnClose);
    box->setModal(false);
    box->show();
}
