/*
 * Shows either the command-line options or the text about the program, in a window or on standard
 * output. Both ways draw on the same text functions; the form has a widget for each of the two
 * contents, and the constructor hides what the other one needs.
 */
#include "qt/help_message_dialog.h"

#include "common/args.h"
#include "qt/forms/ui_help_message_dialog.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "util/text.h"
#include "util/version.h"

#include <QFontMetrics>
#include <QRegularExpression>
#include <QScreen>
#include <QScrollBar>

#include <algorithm>
#include <cstdio>
#include <string>

namespace {

constexpr int HELP_COLUMNS = 80;

QString VersionLine()
{
    return HelpMessageDialog::tr("%1 version %2")
        .arg(PRODUCT_NAME, QString::fromStdString(FullVersionString()));
}

QString OptionsText()
{
    return VersionLine() + "\n\n" + HelpMessageDialog::tr("Usage:") +
           " quorvane-qt [options] [payment link]\n\n" + QString::fromStdString(g_process_args.HelpText());
}

QString AboutMarkup()
{
    // Runs on text that is escaped already, or the new tags would be escaped as well. Stopping at
    // an ampersand keeps an address in angle brackets apart from the "&gt;" that follows it.
    static const QRegularExpression web_address{"(https?://[^\\s&]+)"};
    const QString text = VersionLine() + "\n\n" + QString::fromStdString(LicenseText());
    return GUIUtil::EscapeHtml(text, /*multi_line=*/true).replace(web_address, "<a href=\"\\1\">\\1</a>");
}

} // namespace

HelpMessageDialog::HelpMessageDialog(QWidget* parent, bool about)
    : QDialog(parent), m_form{std::make_unique<Ui_HelpMessageDialog>()}, m_about{about}
{
    m_form->setupUi(this);
    if (about) {
        setWindowTitle(tr("About %1").arg(PRODUCT_NAME));
        m_form->helpMessage->hide();
        m_form->scrollArea->setVerticalScrollBarPolicy(Qt::ScrollBarAsNeeded);
        m_form->aboutMessage->setTextFormat(Qt::RichText);
        m_form->aboutMessage->setWordWrap(true);
        m_form->aboutMessage->setText(AboutMarkup());
    } else {
        setWindowTitle(tr("Command-line options"));
        m_form->aboutLogo->hide();
        m_form->scrollArea->hide();
    }
}

// Defined here, where the form's type is complete, as the unique_ptr needs it to delete the form.
HelpMessageDialog::~HelpMessageDialog() = default;

void HelpMessageDialog::showOrPrint()
{
    // Prints and opens no window, so GuiMain can end right after it.
    const std::string text = m_about ? VersionLine().toStdString() + "\n\n" + WrapParagraph(LicenseText())
                                     : OptionsText().toStdString();
    std::fputs((text + '\n').c_str(), stdout);
}

// The options are filled in only now: the main window makes this dialog at every start.
void HelpMessageDialog::showEvent(QShowEvent* event)
{
    QTextEdit* help = m_form->helpMessage;
    if (!m_about && help->document()->isEmpty()) {
        help->setFont(GUIUtil::MoneyFont(/*use_embedded=*/false));
        help->setPlainText(OptionsText());
        // With characters 7 pixels wide, 80 columns take 560; the frame adds what the dialog needs
        // around the text, the scroll bar included. The screen's width is the limit.
        const int text_width = QFontMetrics{help->font()}.averageCharWidth() * HELP_COLUMNS;
        const int frame =
            width() - help->viewport()->width() + help->verticalScrollBar()->sizeHint().width() + 20;
        resize(std::min(text_width + frame, screen()->availableSize().width()), height());
    }
    QDialog::showEvent(event);
}

void HelpMessageDialog::on_okButton_accepted() { close(); }
