/*
 * Chooses the language of the program and installs the translations of Qt and of the program for
 * it. The caller owns the translators and must keep them alive while their texts are wanted. For
 * "pt_BR" a text is looked up in program, program_base, qt and qt_base, in that order.
 */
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
    // The setting comes before the system's locale, and either is only the fallback for -lang.
    if (language.isEmpty()) language = QLocale::system().name();
    if (language == "C") language = "en";
    return QString::fromStdString(g_process_args.OptionString("-lang", language.toStdString()));
}

} // namespace

void loadTranslations(QTranslator& qt_base, QTranslator& qt, QTranslator& program_base, QTranslator& program)
{
    // Takes out what an earlier call installed, so that a translator which fails to load this time
    // does not stay in use.
    for (QTranslator* translator : {&qt_base, &qt, &program_base, &program}) {
        QCoreApplication::removeTranslator(translator);
    }
    const QString language_and_country = ChosenLanguage();
    // Without an underscore lastIndexOf gives -1, and left(-1) is the whole text: "de" stays "de".
    const QString language = language_and_country.left(language_and_country.lastIndexOf('_'));
    const bool has_country = language_and_country.contains('_');

    const QString program_folder = ":/translations/";
    // Without a country this would load the same file as the next line.
    const bool has_language = has_country && program_base.load(language, program_folder);
    const bool has_whole = program.load(language_and_country, program_folder);
    const bool is_translated = has_whole || has_language;
    // A dialog in English has no buttons in another language.
    if (is_translated) {
        // What is installed last counts first.
        const QString qt_folder = QLibraryInfo::location(QLibraryInfo::TranslationsPath);
        if (has_country && qt_base.load("qt_" + language, qt_folder))
            QCoreApplication::installTranslator(&qt_base);
        if (qt.load("qt_" + language_and_country, qt_folder)) QCoreApplication::installTranslator(&qt);
        if (has_language) QCoreApplication::installTranslator(&program_base);
        if (has_whole) QCoreApplication::installTranslator(&program);
    }
    // English texts and amounts would be in disorder from right to left.
    QGuiApplication::setLayoutDirection(is_translated ? Qt::LayoutDirectionAuto : Qt::LeftToRight);
}
