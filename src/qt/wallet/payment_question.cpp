/*
 * Writes the question that is put before a payment is sent, as markup with one table for the
 * recipients and one for the sums. Both tables are gathered in m_rows, so one has to be taken with
 * TakeTable before the rows of the next are added. The row helpers insert markup as it is; text
 * from outside is escaped by whoever passes it in.
 */
#include "qt/wallet/payment_question.h"

#include "primitives/transaction.h"
#include "qt/models/address_table_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "serialize/streams.h"

#include <QCoreApplication>

#include <utility>

namespace {

class Question
{
    // Gives tr() to a class that is no QObject, with PaymentQuestion as the context for
    // translators.
    Q_DECLARE_TR_FUNCTIONS(PaymentQuestion)

public:
    Question(const AddressTableModel& addresses, QuorvaneUnit unit) : m_addresses{addresses}, m_unit{unit} {}

    QString Write(const PaymentDraft& draft)
    {
        for (const SendCoinsRecipient& recipient : draft.recipients) WriteRecipient(recipient);
        const QString recipients = TakeTable();
        const QString sums = WriteSums(draft);
        // A long list is scrolled, and what it costs must be seen at once.
        constexpr size_t LONG_LIST = 5;
        // Five recipients still come before the sums; with six the sums move to the top.
        return draft.recipients.size() > LONG_LIST ? sums + "<hr>" + recipients : recipients + "<hr>" + sums;
    }

private:
    QString WriteSums(const PaymentDraft& draft)
    {
        CAmount paid = 0;
        for (const SendCoinsRecipient& recipient : draft.recipients) paid += recipient.amount;
        AddRow(tr("Transaction fee") + "<br><small>" + DescribeFee(draft) + "</small>", Amount(draft.fee));
        AddRow(Bold(tr("Total")), Bold(Amount(paid + draft.fee)));
        QString text = TakeTable();
        // Example: for 1000 paid, a fee of 100 passes and 101 is marked. The division rounds down,
        // so below 10 paid any fee above zero is marked.
        if (draft.fee > paid / 10) {
            text += "<p style=\"color: " + GUIUtil::ALARM_COLOR.name() + "\">" +
                    Bold(tr("The fee is high for this amount.")) + "</p>";
        }
        if (draft.has_new_change) text += "<p>" + WalletModel::changeAdvice() + "</p>";
        return text;
    }

    QString Amount(CAmount amount) const { return QuorvaneUnits::FormatAmountHtmlWithUnit(m_unit, amount); }

    static QString Bold(const QString& markup) { return "<b>" + markup + "</b>"; }

    QString TakeTable()
    {
        // Leaves m_rows empty, so that the next table does not repeat these rows.
        return "<table width=\"100%\" cellspacing=\"3\">" + std::exchange(m_rows, {}) + "</table>";
    }
    // They take markup.
    void AddRow(const QString& text, const QString& amount)
    {
        m_rows += "<tr><td>" + text + "</td><td align=\"right\" style=\"white-space: nowrap\">" + amount +
                  "</td></tr>";
    }
    void AddLine(const QString& text) { m_rows += "<tr><td colspan=\"2\">" + text + "</td></tr>"; }

    // A link may have brought it: it must not push the amount away.
    static QString ShownLabel(const QString& label)
    {
        constexpr int LONGEST = 100;
        QString text = GUIUtil::WithoutControls(label);
        // Cut before it is escaped, as a cut through an entity such as &amp; would spoil the
        // markup. A label of 250 characters keeps 100 and gets an ellipsis.
        if (text.size() > LONGEST) text = text.left(LONGEST) + "…";
        return GUIUtil::EscapeHtml(GUIUtil::BreakLongWords(text));
    }

    void WriteRecipient(const SendCoinsRecipient& recipient)
    {
        AddRow(ShownLabel(recipient.label), Bold(Amount(recipient.amount)));
        // A line of its own: a label that is written from right to left would tear it apart.
        if (!m_addresses.knows(recipient.address)) AddLine(tr("(new address)"));
        // In one piece, so that it can be compared and copied.
        AddLine("<code>" + GUIUtil::EscapeHtml(recipient.address) + "</code>");
        const QString lock_note = WalletModel::lockNote(recipient.address);
        if (!lock_note.isEmpty()) AddLine(Bold(GUIUtil::EscapeHtml(lock_note)));
        // An empty row sets this recipient apart from what follows.
        AddLine("");
    }

    static QString DescribeFee(const PaymentDraft& draft)
    {
        // The size in bytes with the witness data counted in full.
        const auto size = GetSerializedSize(WithParams(WITH_WITNESS, *draft.transaction));
        return tr("%n byte(s)", nullptr, static_cast<int>(size)) + ", " +
               (TxSignalsOptInReplace(*draft.transaction) ? tr("can be raised later")
                                                          : tr("cannot be raised later"));
    }

    // Only referred to, so the table must outlive the Question. PaymentQuestion uses it within one
    // expression.
    const AddressTableModel& m_addresses;
    const QuorvaneUnit m_unit;
    QString m_rows;
};

} // namespace

QString PaymentQuestion(const PaymentDraft& draft, const AddressTableModel& addresses, QuorvaneUnit unit)
{
    return Question{addresses, unit}.Write(draft);
}
