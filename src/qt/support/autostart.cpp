#include "qt/support/autostart.h"

#include "common/args.h"
#include "qt/support/desktop_files.h"

#include <QByteArray>
#include <QDir>
#include <QSaveFile>
#include <QStandardPaths>
#include <QString>

#include <system_error>

namespace GUIUtil {
namespace {

QString EntryName()
{
    const ChainType chain = g_process_args.SelectedChain();
    if (chain == ChainType::MAIN) return QStringLiteral("Quorvane");
    return QStringLiteral("Quorvane (%1)").arg(QString::fromStdString(ChainTypeName(chain)));
}

// As one argument of a desktop entry's command: quoted, and then escaped as every value.
QString QuotedArgument(QString text)
{
    for (const char special : {'\\', '"', '`', '$'}) text.replace(special, QStringLiteral("\\") + special);
    text.replace('%', "%%");
    text.replace('\\', "\\\\").replace('\n', "\\n").replace('\t', "\\t").replace('\r', "\\r");
    return '"' + text + '"';
}

// Of a directory that only the command line names: another one would show people no wallet.
QString DataDirectoryOption()
{
    const bool is_named = g_process_args.WithSettings(
        [](const common::SettingsLayers& layers) { return layers.command_line.contains("datadir"); });
    if (!is_named) return {};
    return ' ' +
           QuotedArgument("-datadir=" + PathToText(g_process_args.DataDirectory(/*per_network=*/false)));
}

} // namespace

std::filesystem::path StartupShortcutFile()
{
    const QString folder = QStandardPaths::writableLocation(QStandardPaths::GenericConfigLocation);
    return TextToPath(folder + "/autostart/" + EntryName() + ".desktop");
}

bool StartsWithSystem()
{
    std::error_code error;
    return std::filesystem::exists(StartupShortcutFile(), error);
}

bool SetStartWithSystem(bool enable)
{
    const std::filesystem::path entry = StartupShortcutFile();
    std::error_code error;
    if (!enable) {
        std::filesystem::remove(entry, error);
        return !error;
    }

    const std::filesystem::path program = std::filesystem::read_symlink("/proc/self/exe", error);
    if (error) return false;
    std::filesystem::create_directories(entry.parent_path(), error);
    const QString text =
        QStringLiteral("[Desktop Entry]\n"
                       "Type=Application\n"
                       "Name=%1\n"
                       "Exec=%2 -min -chain=%3%4\n"
                       "Terminal=false\n")
            .arg(EntryName(), QuotedArgument(PathToText(program)),
                 QString::fromStdString(g_process_args.SelectedChainName()), DataDirectoryOption());
    const QByteArray bytes = text.toUtf8();
    QSaveFile file{PathToText(entry)};
    return file.open(QIODevice::WriteOnly) && file.write(bytes) == bytes.size() && file.commit();
}

} // namespace GUIUtil
