/*
 * Puts up message boxes for a settings file that cannot be read or written. Both dialogs go
 * through one helper, which blocks in exec() until the user answers and returns the chosen button.
 * The details are joined to a bullet list and shown on request.
 */
#include "qt/settings_file_dialogs.h"

#include "util/checks.h"
#include "util/translation.h"
#include "util/version.h"

#include <QMessageBox>
#include <QObject>
#include <QString>

namespace {

int AskAboutSettingsFile(const bilingual_str& message, const std::vector<std::string>& details,
                         const QString& explanation, QMessageBox::StandardButtons buttons,
                         QMessageBox::StandardButton default_button)
{
    QMessageBox box{QMessageBox::Critical, PRODUCT_NAME, QString::fromStdString(message.translated) + ".",
                    buttons};
    box.setInformativeText(explanation);
    box.setDetailedText(QString::fromStdString(FormatBulletList(details, "\n")));
    // Messages may hold paths or other text with < and &, which must not be read as markup.
    box.setTextFormat(Qt::PlainText);
    box.setDefaultButton(default_button);
    return box.exec();
}

} // namespace

bool askResetOnSettingsReadError(const bilingual_str& message, const std::vector<std::string>& details)
{
    const int answer = AskAboutSettingsFile(
        message, details,
        QObject::tr("Do you want to reset settings to default values, or to abort without making changes?"),
        QMessageBox::Reset | QMessageBox::Abort, QMessageBox::Reset);
    FATAL_CHECK(answer == QMessageBox::Reset || answer == QMessageBox::Abort);
    // True means abort, false means reset. Abort has the reject role, so Escape chooses it, too.
    return answer == QMessageBox::Abort;
}

void showSettingsWriteError(const bilingual_str& message, const std::vector<std::string>& details)
{
    AskAboutSettingsFile(message, details,
                         QObject::tr("A fatal error occurred. Check that settings file is writable, or try "
                                     "running with -nosettings."),
                         QMessageBox::Ok, QMessageBox::Ok);
}

// {"a", "b"} with a line break as separator gives "- a" and "- b" on two lines; no items give an
// empty string.
std::string FormatBulletList(const std::vector<std::string>& items, std::string_view separator)
{
    std::string list;
    for (const std::string& item : items) {
        if (!list.empty()) list += separator;
        list += "- " + item;
    }
    return list;
}
