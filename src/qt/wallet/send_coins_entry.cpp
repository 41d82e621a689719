/*
 * Handles one recipient row: address, label, amount, message and whether the fee comes out of the
 * amount. The page fills it through setValue or the single setters, checks it with validate and
 * reads it with getValue; the row reports back by signals. validate records what is wrong in two
 * flags, RestoreMarks shows them again after focus changes, and editing a field takes its flag
 * away. m_filled_label remembers the label that the row has put in by itself, to tell it from one
 * typed by hand.
 */
#include "qt/wallet/send_coins_entry.h"

#include "kernel/chain_params.h"
#include "kernel/chain_selection.h"
#include "qt/forms/ui_send_coins_entry.h"
#include "qt/models/address_table_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/address_book_page.h"

#include <QApplication>
#include <QClipboard>
#include <QEvent>
#include <QShortcut>

#include <algorithm>
#include <utility>

namespace {

// Every row has these keys: they work in the one that has the focus.
void AddRowShortcut(QWidget* row, QAbstractButton* button)
{
    auto* shortcut = new QShortcut(button->shortcut(), row);
    shortcut->setContext(Qt::WidgetWithChildrenShortcut);
    // The button gives up its own key after it has been copied. Otherwise the same key would exist
    // in several rows at once, and Qt treats such a key as ambiguous.
    button->setShortcut({});
    QObject::connect(shortcut, &QShortcut::activated, button, &QAbstractButton::click);
}

// Sets up the form while members are still being initialised, because the two hints are read from
// its tooltips. m_form therefore has to be declared ahead of them in the class.
std::unique_ptr<Ui_SendCoinsEntry> MakeForm(QWidget* row)
{
    auto form = std::make_unique<Ui_SendCoinsEntry>();
    form->setupUi(row);
    return form;
}

} // namespace

SendCoinsEntry::SendCoinsEntry(const PlatformStyle* platform_style, QWidget* parent)
    : QWidget(parent), m_form{MakeForm(this)}, m_platform_style{platform_style},
      m_address_hint{m_form->payTo->toolTip()}, m_amount_hint{m_form->payAmount->toolTip()}
{
    GUIUtil::SetupAddressWidget(m_form->payTo, this);
    m_form->payAmount->setAllowEmpty(true);
    ImproveForm();
    ConnectForm();
    ShowMessage(QString());
}

// The field with the focus reports a last change as it goes, when the form has gone already.
SendCoinsEntry::~SendCoinsEntry()
{
    // The application is not a child of the row, so the loop below would miss its focusChanged
    // signal. The child widgets are deleted by the base class after the members of this class are
    // gone, and their signals must not arrive here by then.
    disconnect(qApp, nullptr, this, nullptr);
    for (QObject* part : findChildren<QObject*>()) part->disconnect(this);
}

void SendCoinsEntry::ImproveForm()
{
    for (QAbstractButton* button : {m_form->addressBookButton, m_form->pasteButton, m_form->deleteButton}) {
        m_platform_style->KeepTinted(button);
    }
    AddRowShortcut(this, m_form->addressBookButton);
    AddRowShortcut(this, m_form->pasteButton);
    // Return must not press it from another field.
    m_form->useAvailableBalanceButton->setAutoDefault(false);
    m_form->horizontalLayoutAmount->setSpacing(12);
    // The fields of rows with and without a message stand below each other.
    m_form->payToLabel->setMinimumWidth(
        std::max(m_form->payToLabel->sizeHint().width(), m_form->messageLabel->sizeHint().width()));
    m_form->messageTextLabel->setWordWrap(true);
}

// The on_ slots at the end are not connected here. Their names follow the pattern by which Qt
// connects slots on its own, so a renamed one would no longer be called.
void SendCoinsEntry::ConnectForm()
{
    connect(m_form->payTo, &QValidatedLineEdit::validationDidChange, this,
            &SendCoinsEntry::MarkUnpayableAddress);
    connect(m_form->payAmount, &QuorvaneAmountField::valueChanged, this, [this] {
        // A new amount has not been judged yet: its mark goes, and so does the tooltip that
        // validate may have set for a tiny amount.
        m_amount_is_wrong = false;
        m_form->payAmount->setToolTip(m_amount_hint);
        Q_EMIT payAmountChanged();
    });
    connect(m_form->checkboxSubtractFeeFromAmount, &QCheckBox::toggled, this,
            &SendCoinsEntry::subtractFeeFromAmountChanged);
    connect(m_form->deleteButton, &QAbstractButton::clicked, this, [this] { Q_EMIT removeEntry(this); });
    connect(m_form->useAvailableBalanceButton, &QAbstractButton::clicked, this,
            [this] { Q_EMIT useAvailableBalance(this); });
    // Runs for focus changes in the whole application, so the marks of validate last until the
    // field in question is edited.
    connect(qApp, &QApplication::focusChanged, this, &SendCoinsEntry::RestoreMarks);
}

void SendCoinsEntry::setModel(WalletModel* wallet_model)
{
    m_wallet_model = wallet_model;
    if (!wallet_model) return;
    connect(wallet_model->options(), &OptionsModel::displayUnitChanged, this,
            &SendCoinsEntry::updateDisplayUnit);
    // Brings the row to the wallet's unit and default fee option. What was entered before is lost.
    clear();
}

void SendCoinsEntry::clear()
{
    m_form->payTo->clear();
    m_form->addAsLabel->clear();
    // Label and remembered label are both empty now, so the next address may fill in a label
    // again.
    m_filled_label.clear();
    m_form->payAmount->clear();
    ShowMessage(QString());
    // The flags go before updateDisplayUnit, which calls RestoreMarks and would otherwise mark the
    // empty fields as wrong.
    m_address_is_wrong = false;
    m_amount_is_wrong = false;
    updateDisplayUnit();
    if (!m_wallet_model) return;
    // Remembered so that FollowFeeOption can notice a change of the option.
    m_fee_option = m_wallet_model->options()->subtractFeeByDefault();
    m_form->checkboxSubtractFeeFromAmount->setChecked(m_fee_option);
}

void SendCoinsEntry::updateDisplayUnit()
{
    if (m_wallet_model) m_form->payAmount->setDisplayUnit(m_wallet_model->options()->displayUnit());
    RestoreMarks();
}

bool SendCoinsEntry::event(QEvent* event)
{
    // The options may have changed while another page or window was in front.
    if (event->type() == QEvent::Show || event->type() == QEvent::WindowActivate) FollowFeeOption();
    return QWidget::event(event);
}

void SendCoinsEntry::FollowFeeOption()
{
    // A row in which something has been entered keeps its choice.
    if (!m_wallet_model || !isClear()) return;
    const bool option = m_wallet_model->options()->subtractFeeByDefault();
    // exchange stores the new value and returns the old one. If the option was and is false, a box
    // ticked by hand stays ticked; if it has become true, the box follows.
    if (std::exchange(m_fee_option, option) == option) return;
    m_form->checkboxSubtractFeeFromAmount->setChecked(option);
}

// ---- What is wrong ----

QString SendCoinsEntry::unpayableNote()
{
    return tr("Coins on this network can only be sent to addresses that begin with %1, or to P2SH "
              "addresses. Please ask for such an address.")
        .arg(QString::fromStdString(GetChainParams().p2qrHrp) + "1");
}

// Judges the row, marks what is wrong and returns true if nothing is. An empty address and an
// amount of zero count as wrong here, though the fields accept them while people type.
bool SendCoinsEntry::validate()
{
    const QString address = m_form->payTo->text();
    m_form->payTo->checkValidity(); // marks an address that cannot be paid, too
    m_address_is_wrong = address.isEmpty() || !m_form->payTo->isValid();

    const CAmount amount = m_form->payAmount->value();
    m_amount_is_wrong = amount <= 0;
    // The question about dust needs a valid address and a positive amount, so it comes last and is
    // left out without a wallet.
    if (!m_amount_is_wrong && !m_address_is_wrong && m_wallet_model &&
        GUIUtil::IsDustPayment(m_wallet_model->node(), address, amount)) {
        m_amount_is_wrong = true;
        m_form->payAmount->setToolTip(tr("This amount is too small to be sent."));
    }
    RestoreMarks();
    return !m_address_is_wrong && !m_amount_is_wrong;
}

// Sets marks but takes none away, so it can be called at any time. While both flags are false it
// does nothing.
void SendCoinsEntry::RestoreMarks()
{
    if (m_address_is_wrong) m_form->payTo->setValid(false);
    if (m_amount_is_wrong) m_form->payAmount->setValid(false);
}

// Catches addresses that the field takes as valid but that cannot be paid on this network. They
// are marked like wrong ones, and the tooltip says why.
void SendCoinsEntry::MarkUnpayableAddress()
{
    const QString address = m_form->payTo->text();
    const bool is_unpayable =
        m_form->payTo->isValid() && !address.isEmpty() && !WalletModel::isPayable(address);
    m_form->payTo->setToolTip(is_unpayable ? unpayableNote() : m_address_hint);
    if (is_unpayable) m_form->payTo->setValid(false);
}

// ---- Values ----

SendCoinsRecipient SendCoinsEntry::getValue() const
{
    SendCoinsRecipient value;
    // In one form, so that it can be compared.
    value.address = GUIUtil::UsualAddressForm(m_form->payTo->text());
    value.label = m_form->addAsLabel->text().trimmed();
    value.amount = m_form->payAmount->value();
    value.message = m_message;
    value.subtract_fee = m_form->checkboxSubtractFeeFromAmount->isChecked();
    return value;
}

void SendCoinsEntry::setValue(const SendCoinsRecipient& value)
{
    // Removes leftovers first. Setting the address below then runs on_payTo_textChanged, which
    // looks up the label, so m_filled_label tells afterwards whether the address book knows one.
    clear();
    m_form->payTo->setText(value.address);
    // A link must not give a known address another name.
    if (m_filled_label.isEmpty()) FillLabel(value.label);
    if (value.amount > 0) setAmount(value.amount);
    ShowMessage(value.message);
    // A value without this wish leaves the box at the default that clear has set.
    if (value.subtract_fee) checkSubtractFeeFromAmount();
}

void SendCoinsEntry::setAddress(const QString& address)
{
    m_form->payTo->setText(address);
    m_form->payAmount->setFocus();
}

void SendCoinsEntry::setAmount(const CAmount& amount) { m_form->payAmount->setValue(amount); }

void SendCoinsEntry::checkSubtractFeeFromAmount() { m_form->checkboxSubtractFeeFromAmount->setChecked(true); }

// The page looks for such a row before it adds one. Unreadable text in the amount field makes the
// row not clear, even if its value is 0. The box for the fee is not looked at.
bool SendCoinsEntry::isClear() const
{
    bool amount_is_valid = false;
    const CAmount amount = m_form->payAmount->value(&amount_is_valid);
    return m_form->payTo->text().isEmpty() && m_form->addAsLabel->text().isEmpty() && amount_is_valid &&
           amount == 0 && m_message.isEmpty();
}

void SendCoinsEntry::FillLabel(const QString& label)
{
    m_form->addAsLabel->setText(label);
    // Read back from the field, which may have altered the text. on_payTo_textChanged compares
    // with what the field holds.
    m_filled_label = m_form->addAsLabel->text();
}

void SendCoinsEntry::ShowMessage(const QString& message)
{
    // The message is kept as it came for getValue; the label shows a copy with long words broken.
    m_message = message;
    m_form->messageTextLabel->setText(GUIUtil::BreakLongWords(message));
    m_form->messageLabel->setVisible(!message.isEmpty());
    m_form->messageTextLabel->setVisible(!message.isEmpty());
}

// ---- Focus ----

QWidget* SendCoinsEntry::setupTabChain(QWidget* previous)
{
    // Links the widgets in the order in which they are filled in and returns the last one, to
    // which the page ties the next row.
    for (QWidget* next :
         std::initializer_list<QWidget*>{m_form->payTo, m_form->addressBookButton, m_form->pasteButton,
                                         m_form->deleteButton, m_form->addAsLabel}) {
        setTabOrder(previous, next);
        previous = next;
    }
    QWidget* const unit = m_form->payAmount->setupTabChain(previous);
    setTabOrder(unit, m_form->checkboxSubtractFeeFromAmount);
    setTabOrder(m_form->checkboxSubtractFeeFromAmount, m_form->useAvailableBalanceButton);
    return m_form->useAvailableBalanceButton;
}

void SendCoinsEntry::setFocusToAddress() { m_form->payTo->setFocus(); }

void SendCoinsEntry::setFocusToMark()
{
    // The address has precedence: the amount gets the focus when it alone is wrong.
    if (m_address_is_wrong || !m_amount_is_wrong) return setFocusToAddress();
    m_form->payAmount->setFocus();
}

// ---- Slots of the form ----

void SendCoinsEntry::on_payTo_textChanged(const QString& address)
{
    m_address_is_wrong = false;
    m_form->payTo->setToolTip(m_address_hint);
    // A label that differs from the one filled in was typed by hand and stays. If the row has put
    // in "Rent" and nobody touched it, a new address replaces it with its own label, or empties
    // the field if it has none.
    if (!m_wallet_model || m_form->addAsLabel->text() != m_filled_label) return;
    FillLabel(m_wallet_model->addressTable()->labelFor(GUIUtil::UsualAddressForm(address)));
}

void SendCoinsEntry::on_addressBookButton_clicked()
{
    if (!m_wallet_model) return;
    auto* addresses = new AddressBookPage(m_platform_style, AddressBookPage::ForSelection,
                                          AddressBookPage::SendingTab, this);
    addresses->setModel(m_wallet_model->addressTable());
    connect(addresses, &AddressBookPage::addressChosen, this, &SendCoinsEntry::setAddress);
    GUIUtil::ShowModalDialogDeleteOnClose(addresses);
}

// Replaces the whole address instead of inserting at the cursor.
void SendCoinsEntry::on_pasteButton_clicked() { m_form->payTo->setText(QApplication::clipboard()->text()); }
