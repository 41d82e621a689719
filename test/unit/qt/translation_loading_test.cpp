/*
 * Checks that the language setting decides the plural forms and the layout direction. A test
 * writes the setting, calls Load and then asks Qt for texts; the setting has to come first, as
 * Load passes on nothing but the four translators.
 */
#include "qt/translation_loading.h"

#include "test/support/qt_test.h"

#include "common/args.h"

#include <QSettings>
#include <QTranslator>

namespace {

class TranslationLoadingTest : public QtTest
{
protected:
    // Settings outlive the QSettings object, so a language left here would reach later tests.
    ~TranslationLoadingTest() override { QSettings{}.remove("language"); }

    void Load() { loadTranslations(m_qt_base, m_qt, m_program_base, m_program); }
    static QString Blocks(int count)
    {
        return QCoreApplication::translate("QuorvaneGUI", "Processed %n block(s) of transaction history.", "",
                                           count);
    }

private:
    QTranslator m_qt_base;
    QTranslator m_qt;
    QTranslator m_program_base;
    QTranslator m_program;
};

} // namespace

TEST_F(TranslationLoadingTest, EnglishCountsProperlyInEveryCountry)
{
    for (const char* language : {"en", "en_US", "en_GB"}) {
        SCOPED_TRACE(language);
        QSettings{}.setValue("language", language);
        Load();
        EXPECT_EQ(Blocks(1), "Processed 1 block of transaction history.");
        EXPECT_EQ(Blocks(2), "Processed 2 blocks of transaction history.");
    }
    // What was loaded before goes.
    QSettings{}.setValue("language", "eo");
    Load();
    // With no plural form found, Qt fills in %n and leaves "(s)" as it stands in the source text.
    EXPECT_EQ(Blocks(2), "Processed 2 block(s) of transaction history.");
}

TEST_F(TranslationLoadingTest, EnglishTextsReadFromLeftToRightInArabCountries)
{
    QSettings{}.setValue("language", "ar_EG");
    Load();
    EXPECT_EQ(QGuiApplication::layoutDirection(), Qt::LeftToRight);
    // And so do the buttons, where Qt's own catalogues are installed.
    EXPECT_EQ(QCoreApplication::translate("QPlatformTheme", "Cancel"), "Cancel");
}
