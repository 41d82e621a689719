/*
 * Signs a message with the key of a wallet address on one tab and checks such a signature on the
 * other. Signing runs from the button through the address checks and an unlock request to Sign,
 * which hands the work to the wallet model and shows the outcome once that calls back. Checking
 * needs no wallet and ends within its click handler. Both sides read the message through
 * MessageOf, so that equal text gives equal bytes. Until setModel has supplied a wallet, the sign
 * button and the address book buttons do nothing.
 */
#include "qt/wallet/sign_verify_message_dialog.h"

#include "address/address_text.h"
#include "qt/forms/ui_sign_verify_message_dialog.h"
#include "qt/models/wallet_model.h"
#include "qt/support/platform_style.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/address_book_page.h"
#include "qt/wallet/passphrase_dialog.h"

#include <QClipboard>
#include <QGuiApplication>
#include <QRegularExpression>
#include <QTextDocument>

#include <string>
#include <utility>

namespace {

// Every character as it was typed: the document's plain text would change some blanks.
std::string MessageOf(const QPlainTextEdit& edit)
{
    // Raw text separates paragraphs with U+2029 and soft line breaks with U+2028. Both become
    // '\n', so "a", Enter, "b" is signed and checked as the three characters a, \n, b.
    return edit.document()
        ->toRawText()
        .replace(QChar::ParagraphSeparator, '\n')
        .replace(QChar::LineSeparator, '\n')
        .toStdString();
}

// Mail programs break long lines.
std::string WithoutBlanks(QString text)
{
    static const QRegularExpression blanks{"\\s"};
    // The text is a copy, so the field keeps what the user pasted. A signature broken as "AB\nCD"
    // is checked as "ABCD".
    return text.remove(blanks).toStdString();
}

void ShowStatus(QLabel& label, const QString& text, bool good)
{
    GUIUtil::ShowInAlarmColor(&label, !good);
    label.setText(text);
}

// The focus comes first, since it takes the mark away.
void ShowFault(QValidatedLineEdit& field, QLabel& label, const QString& text)
{
    field.setFocus();
    field.setValid(false);
    ShowStatus(label, text, /*good=*/false);
}

} // namespace

SignVerifyMessageDialog::SignVerifyMessageDialog(const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_SignVerifyMessageDialog>()}, m_platform_style{
                                                                                   platform_style}
{
    m_form->setupUi(this);
    // The warnings are seen whole, however large the letters.
    resize(
        size().expandedTo({88 * GUIUtil::TextWidth(fontMetrics(), "0"), 26 * fontMetrics().lineSpacing()}));
    // This has to follow setupUi, which creates the buttons. Those without an icon have nothing to
    // tint.
    for (QAbstractButton* button : findChildren<QAbstractButton*>()) {
        if (!button->icon().isNull()) m_platform_style->KeepTinted(button);
    }
    // Alt+A is the address book's.
    m_form->clearButton_SM->setShortcut({});
    m_form->clearButton_VM->setShortcut({});
    GUIUtil::SetupAddressWidget(m_form->addressIn_SM, m_form->tabSignMessage);
    GUIUtil::SetupAddressWidget(m_form->addressIn_VM, m_form->tabVerifyMessage);
    m_form->signatureOut_SM->setFont(GUIUtil::MoneyFont(/*use_embedded=*/false));
    m_form->signatureIn_VM->setFont(GUIUtil::MoneyFont(/*use_embedded=*/false));

    // The signing label can also show a failure text handed over by the wallet model. As plain
    // text, a "<" in it is shown and not read as markup.
    m_form->statusLabel_SM->setTextFormat(Qt::PlainText);
    m_form->statusLabel_VM->setTextFormat(Qt::PlainText);
    // A verdict holds only for the inputs it was made from, so a change to the address, the
    // signature or the message wipes it. This also works when setAddress_VM fills the field.
    for (QLineEdit* field :
         {static_cast<QLineEdit*>(m_form->addressIn_VM), static_cast<QLineEdit*>(m_form->signatureIn_VM)}) {
        connect(field, &QLineEdit::textChanged, m_form->statusLabel_VM, &QLabel::clear);
    }
    connect(m_form->messageIn_VM, &QPlainTextEdit::textChanged, m_form->statusLabel_VM, &QLabel::clear);
    connect(m_form->addressIn_SM, &QLineEdit::textChanged, m_form->statusLabel_SM, &QLabel::clear);
    connect(m_form->messageIn_SM, &QPlainTextEdit::textChanged, m_form->statusLabel_SM, &QLabel::clear);
}

// Defined here because the unique_ptr needs the complete form type to delete it, and the included
// form header supplies that.
SignVerifyMessageDialog::~SignVerifyMessageDialog() = default;

void SignVerifyMessageDialog::setModel(WalletModel* wallet_model)
{
    m_wallet_model = wallet_model;
    // The dialog keeps a plain pointer to the model, so it closes when the wallet is unloaded.
    if (wallet_model) connect(wallet_model, &WalletModel::unloaded, this, &QWidget::close);
}

void SignVerifyMessageDialog::setAddress_SM(const QString& address)
{
    m_form->addressIn_SM->setText(address);
    m_form->messageIn_SM->setFocus();
}

void SignVerifyMessageDialog::setAddress_VM(const QString& address)
{
    m_form->addressIn_VM->setText(address);
    m_form->messageIn_VM->setFocus();
}

void SignVerifyMessageDialog::showTab_SM(bool show)
{
    // With show false the tab is only selected and a hidden dialog stays hidden.
    m_form->tabWidget->setCurrentWidget(m_form->tabSignMessage);
    if (show) this->show();
}

void SignVerifyMessageDialog::showTab_VM(bool show)
{
    m_form->tabWidget->setCurrentWidget(m_form->tabVerifyMessage);
    if (show) this->show();
}

// ---- Signing ----

void SignVerifyMessageDialog::on_addressBookButton_SM_clicked()
{
    // Signing needs a key of this wallet, hence the receiving addresses. Checking concerns other
    // people's addresses and opens the sending tab instead.
    AskForAddress(AddressBookPage::ReceivingTab, &SignVerifyMessageDialog::setAddress_SM);
}

void SignVerifyMessageDialog::on_pasteButton_SM_clicked()
{
    setAddress_SM(QGuiApplication::clipboard()->text());
}

void SignVerifyMessageDialog::on_signMessageButton_SM_clicked()
{
    if (!m_wallet_model) return;
    // The old signature goes before the checks, so a failed attempt cannot leave it standing
    // beside a new address or message.
    m_form->signatureOut_SM->clear();
    const std::string address = m_form->addressIn_SM->text().toStdString();
    const TxDestination destination = ParseAddress(address);
    const auto* key_hash = std::get_if<PKHash>(&destination);
    // Validity is asked first because key_hash is null for an invalid address too. In the other
    // order a mistyped address would be reported as one of the wrong kind.
    if (!IsValidAddressString(address)) {
        ShowFault(*m_form->addressIn_SM, *m_form->statusLabel_SM, tr("This address is not valid."));
    } else if (!key_hash) {
        ShowFault(
            *m_form->addressIn_SM, *m_form->statusLabel_SM,
            tr("Messages cannot be signed with this kind of address. It has to be a key-hash address."));
    } else {
        // The lambda copies the hash itself, since the pointer leads into the local destination,
        // which is gone once this handler returns. The hold is passed on to Sign, which needs the
        // wallet unlocked.
        AskPassphraseDialog::UnlockThen(
            m_wallet_model, this,
            [this, key_hash = *key_hash](WalletModel::UnlockHold hold) { Sign(key_hash, std::move(hold)); });
    }
}

void SignVerifyMessageDialog::Sign(const PKHash& key_hash, WalletModel::UnlockHold hold)
{
    struct Answer {
        MessageSigningResult result;
        std::string signature;
    };
    // Shared by both lambdas, so the answer lives as long as either of them and does not depend on
    // this function's stack.
    const auto answer = std::make_shared<Answer>();
    // The message is read here, while the lambda is made, so the work itself touches no widget.
    // Capturing the hold keeps it alive for as long as the work exists.
    const auto work = [answer, key_hash, hold = std::move(hold),
                       message = MessageOf(*m_form->messageIn_SM)](interfaces::Wallet& wallet) {
        answer->result = wallet.signMessage(message, key_hash, answer->signature);
    };
    const auto done = [this, answer](const QString& failure) {
        m_form->tabSignMessage->setEnabled(true);
        // The result counts only if there was no failure. Otherwise the work may not have set it,
        // and the failure text is shown in its place.
        const bool good = failure.isEmpty() && answer->result == MessageSigningResult::Ok;
        if (good) m_form->signatureOut_SM->setText(QString::fromStdString(answer->signature));
        ShowStatus(*m_form->statusLabel_SM, failure.isEmpty() ? DescribeSigning(answer->result) : failure,
                   good);
    };
    // The tab is disabled before the work starts, because done enables it again. Meanwhile the
    // user can neither start a second signing nor edit the inputs that the coming signature
    // belongs to.
    m_form->tabSignMessage->setEnabled(false);
    ShowStatus(*m_form->statusLabel_SM, tr("Signing…"), /*good=*/true);
    m_wallet_model->run(this, work, done);
}

QString SignVerifyMessageDialog::DescribeSigning(MessageSigningResult result)
{
    switch (result) {
    case MessageSigningResult::Ok: return tr("The message is signed.");
    case MessageSigningResult::PrivateKeyNotAvailable:
        return tr("This wallet does not have the key of this address.");
    case MessageSigningResult::SigningFailed: break;
    }
    // SigningFailed leaves the switch and ends here, as would a value that no case names.
    return tr("The message could not be signed.");
}

void SignVerifyMessageDialog::on_copySignatureButton_SM_clicked()
{
    GUIUtil::SetClipboardText(m_form->signatureOut_SM->text());
}

void SignVerifyMessageDialog::on_clearButton_SM_clicked()
{
    m_form->addressIn_SM->clear();
    m_form->messageIn_SM->clear();
    m_form->signatureOut_SM->clear();
    // Cleared directly as well, because a line edit that is already empty sends no textChanged and
    // so would not wipe an old status.
    m_form->statusLabel_SM->clear();
    m_form->addressIn_SM->setFocus();
}

// ---- Checking ----

void SignVerifyMessageDialog::on_addressBookButton_VM_clicked()
{
    AskForAddress(AddressBookPage::SendingTab, &SignVerifyMessageDialog::setAddress_VM);
}

void SignVerifyMessageDialog::on_verifyMessageButton_VM_clicked()
{
    QLabel& status = *m_form->statusLabel_VM;
    QValidatedLineEdit& address = *m_form->addressIn_VM;
    QValidatedLineEdit& signature = *m_form->signatureIn_VM;
    // Marks from the last attempt are taken off both fields first, so that afterwards at most the
    // field at fault is marked.
    address.setValid(true);
    signature.setValid(true);
    // Blanks are dropped from the address and the signature, where they carry no meaning. The
    // message keeps its own, because they are part of what was signed.
    switch (VerifySignedMessage(WithoutBlanks(address.text()), WithoutBlanks(signature.text()),
                                MessageOf(*m_form->messageIn_VM))) {
    case MessageVerifyOutcome::Ok:
        return ShowStatus(status,
                          tr("The signature is right: the owner of this address signed this message."),
                          /*good=*/true);
    case MessageVerifyOutcome::InvalidAddress:
        return ShowFault(address, status, tr("This address is not valid."));
    case MessageVerifyOutcome::AddressHasNoKey:
        return ShowFault(address, status, tr("Messages cannot be signed with this kind of address."));
    case MessageVerifyOutcome::MalformedSignature:
        return ShowFault(signature, status, tr("This is not a signature. Please check that it is complete."));
    // To the user both cases mean the same: the signature is well formed but does not belong to
    // this address and message.
    case MessageVerifyOutcome::PubKeyNotRecovered:
    case MessageVerifyOutcome::NotSigned:
        return ShowFault(signature, status, tr("The signature does not fit this address and message."));
    }
}

void SignVerifyMessageDialog::on_clearButton_VM_clicked()
{
    m_form->addressIn_VM->clear();
    m_form->messageIn_VM->clear();
    m_form->signatureIn_VM->clear();
    m_form->statusLabel_VM->clear();
    m_form->addressIn_VM->setFocus();
}

void SignVerifyMessageDialog::AskForAddress(AddressBookPage::Tabs tab,
                                            void (SignVerifyMessageDialog::*take)(const QString& address))
{
    // The member function passed as take decides which tab receives the chosen address. It runs
    // only if the page reports a choice, so closing the page without one leaves the fields alone.
    if (!m_wallet_model) return;
    auto* page = new AddressBookPage(m_platform_style, AddressBookPage::ForSelection, tab, this);
    page->setModel(m_wallet_model->addressTable());
    connect(page, &AddressBookPage::addressChosen, this, take);
    GUIUtil::ShowModalDialogDeleteOnClose(page);
}
