#include "qt/support/desktop_files.h"

#include "common/args.h"
#include "qt/support/window_helpers.h"
#include "util/paths.h"

#include <QAbstractItemModel>
#include <QDesktopServices>
#include <QDir>
#include <QFileDialog>
#include <QFileInfo>
#include <QObject>
#include <QPointer>
#include <QRegularExpression>
#include <QSaveFile>
#include <QStandardPaths>
#include <QStringList>
#include <QUrl>
#include <QWidget>

#include <algorithm>
#include <fstream>
#include <system_error>

namespace GUIUtil {
namespace {

// Qt deletes a running dialog together with its parent, and the main window is the one that stays.
QWidget* OutermostWindow(QWidget* widget)
{
    while (widget && widget->parentWidget()) widget = widget->parentWidget();
    return widget;
}

QString StartFolder(const QString& directory)
{
    if (!directory.isEmpty()) return directory;
    // The dialog would take a folder that is not there for the name of the file.
    const QString documents = QStandardPaths::writableLocation(QStandardPaths::DocumentsLocation);
    return QFileInfo::exists(documents) ? documents : QDir::homePath();
}

QString WithSuffix(const QString& path, const QString& suffix)
{
    if (path.isEmpty() || suffix.isEmpty() || path.endsWith('.' + suffix)) return path;
    return path + (path.endsWith('.') ? "" : ".") + suffix;
}

bool MayReplace(QWidget* parent, const QString& path)
{
    const QString question = QObject::tr("%1 already exists. Do you want to replace it?").arg(path);
    QMessageBox box{QMessageBox::Warning, QObject::tr("Save"), question, QMessageBox::Yes | QMessageBox::No,
                    parent};
    box.setTextFormat(Qt::PlainText);
    box.setDefaultButton(QMessageBox::No);
    return box.exec() == QMessageBox::Yes;
}

bool OpenWithDesktop(const std::filesystem::path& file)
{
    return QDesktopServices::openUrl(QUrl::fromLocalFile(PathToText(file)));
}

QByteArray QuotedField(QString text, bool is_free_text)
{
    // A spreadsheet would run it.
    if (is_free_text && !text.isEmpty() && QStringLiteral("=+-@\t").contains(text.front()))
        text.prepend('\'');
    return '"' + text.replace('"', "\"\"").toUtf8() + '"';
}

QByteArray TableAsText(const QAbstractItemModel& model, const std::vector<TableColumn>& columns)
{
    QByteArray text;
    const auto add_line = [&](const auto& field) {
        for (size_t i = 0; i < columns.size(); ++i) text += (i ? "," : "") + field(columns[i]);
        text += '\n';
    };
    add_line([](const TableColumn& column) { return QuotedField(column.heading, /*is_free_text=*/false); });
    for (int row = 0; row < model.rowCount(); ++row) {
        add_line([&](const TableColumn& column) {
            return QuotedField(model.index(row, column.column).data(column.role).toString(),
                               column.is_free_text);
        });
    }
    return text;
}

} // namespace

QString AskSaveFileName(QWidget* parent, const QString& caption, const QString& directory,
                        const QString& filter, QString* selected_suffix_out)
{
    QWidget* const window = OutermostWindow(parent);
    QString chosen_filter;
    const QString path = QDir::toNativeSeparators(
        QFileDialog::getSaveFileName(window, caption, StartFolder(directory), filter, &chosen_filter));
    const QString suffix = FilterFirstSuffix(chosen_filter);
    if (selected_suffix_out) *selected_suffix_out = suffix;

    // By the rules of the file dialog: a name that has a suffix keeps it. Dates and amounts end in none.
    const QString typed_suffix = QFileInfo{path}.suffix();
    const bool has_suffix = std::ranges::any_of(typed_suffix, [](QChar c) { return c.isLetter(); });
    const QString complete = has_suffix ? path : WithSuffix(path, suffix);
    // The dialog has asked about the name without it.
    if (complete != path && QFileInfo::exists(complete) && !MayReplace(window, complete)) return {};
    return complete;
}

QString AskNewFileName(QWidget* parent, const QString& caption, const QString& suggested_name,
                       const QString& filter)
{
    QString chosen_filter;
    const QString path = QDir::toNativeSeparators(
        QFileDialog::getSaveFileName(OutermostWindow(parent), caption, StartFolder({}) + '/' + suggested_name,
                                     filter, &chosen_filter, QFileDialog::DontConfirmOverwrite));
    return WithSuffix(path, FilterFirstSuffix(chosen_filter));
}

QString AskOpenFileName(QWidget* parent, const QString& caption, const QString& directory,
                        const QString& filter, QString* selected_suffix_out)
{
    QString chosen_filter;
    const QString path = QDir::toNativeSeparators(QFileDialog::getOpenFileName(
        OutermostWindow(parent), caption, StartFolder(directory), filter, &chosen_filter));
    if (selected_suffix_out) *selected_suffix_out = FilterFirstSuffix(chosen_filter);
    return path;
}

QString FilterFirstSuffix(const QString& filter)
{
    static const QRegularExpression pattern{R"(.* \(\*\.(.*)[ \)])",
                                            QRegularExpression::InvertedGreedinessOption};
    return pattern.match(filter).captured(1);
}

QString PathToText(const std::filesystem::path& path)
{
    return QString::fromStdString(PathToUtf8String(path));
}

std::filesystem::path TextToPath(const QString& text) { return PathFromUtf8String(text.toStdString()); }

QString DefaultDataDirectoryText() { return PathToText(DefaultDataDirectory()); }

void OpenDebugLog()
{
    const std::filesystem::path file = g_process_args.DataDirectory(/*per_network=*/true) / "debug.log";
    std::error_code error;
    if (std::filesystem::exists(file, error)) OpenWithDesktop(file);
}

bool OpenConfigFile()
{
    const std::filesystem::path file = g_process_args.GetConfigFilePath();
    if (!std::ofstream{file, std::ios::app}) return false;
    return OpenWithDesktop(file);
}

void SaveTable(QWidget* parent, const QString& caption, const QAbstractItemModel* model,
               const std::vector<TableColumn>& columns)
{
    // Both may go while the dialog is open.
    const QPointer<QWidget> owner{parent};
    const QPointer<const QAbstractItemModel> table{model};
    const QString filter = QObject::tr("Comma separated file") + " (*.csv)";
    const QString path = AskSaveFileName(parent, caption, QString(), filter);
    if (path.isEmpty() || !owner || !table) return;

    const QByteArray text = TableAsText(*table, columns);
    QSaveFile file{path};
    if (file.open(QIODevice::WriteOnly) && file.write(text) == text.size() && file.commit()) {
        ShowNotice(owner, QMessageBox::Information, caption,
                   QObject::tr("The table was saved to %1.").arg(path));
    } else {
        ShowNotice(owner, QMessageBox::Critical, caption,
                   QObject::tr("The table could not be saved to %1.").arg(path) + '\n' + file.errorString());
    }
}

} // namespace GUIUtil
