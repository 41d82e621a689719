#include "qt/translation_loading.h"

#include "common/args.h"

#include <QGuiApplication>
#include <QLibraryInfo>
#include <QLocale>
#include <QSettings>
#include <QString>
#include <QTranslator>

namespace {

QString ChosenLanguage()
{
    QString language = QSettings{}.value("language", "").toString();
    if (language.isEmpty()) language = QLocale::system().name();
    if (language == "C") language = "en";
    return QString::fromStdString(g_process_args.OptionString("-lang", language.toStdString()));
}

} // namespace

void loadTranslations(QTranslator& qt_base, QTranslator& qt, QTranslator& program_base, QTranslator& program)
{
    for (QTranslator* translator : {&qt_base, &qt, &program_base, &program}) {
        QCoreApplication::removeTranslator(translator);
    }
    const QString language_and_country = ChosenLanguage();
    const QString language = language_and_country.left(language_and_country.lastIndexOf('_'));
    const bool has_country = language_and_country.contains('_');

    // What is installed last counts first.
    const auto install = [](QTranslator& translator, const QString& name, const QString& folder) {
        return translator.load(name, folder) && QCoreApplication::installTranslator(&translator);
    };
    const QString qt_folder = QLibraryInfo::location(QLibraryInfo::TranslationsPath);
    const QString program_folder = ":/translations/";
    if (has_country) install(qt_base, "qt_" + language, qt_folder);
    install(qt, "qt_" + language_and_country, qt_folder);
    const bool has_language = has_country && install(program_base, language, program_folder);
    const bool is_translated = install(program, language_and_country, program_folder) || has_language;
    // English texts and amounts would be in disorder from right to left.
    QGuiApplication::setLayoutDirection(is_translated ? Qt::LayoutDirectionAuto : Qt::LeftToRight);
}
