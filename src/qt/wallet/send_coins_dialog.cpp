/*
 * Runs the page on which a payment is written, checked, confirmed and sent. Send validates the
 * rows, has the wallet unlocked and a draft made; Confirm shows the draft, and SendDraft or
 * OpenUnsigned finishes it. The wallet's answers arrive in callbacks, and SetBusy disables the
 * page until SetIdle is called in them. The recipient rows are kept in the layout of the form,
 * from which AllRows reads them, and the list taken in Send travels with the payment so that
 * ClearPayment knows what to empty. The page stays disabled until setModel is given a wallet.
 */
#include "qt/wallet/send_coins_dialog.h"

#include "common/messages.h"
#include "interfaces/ui_signals.h"
#include "psbt/psbt.h"
#include "qt/forms/ui_send_coins_dialog.h"
#include "qt/models/address_table_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/payment_question.h"
#include "qt/wallet/psbt_operations_dialog.h"
#include "qt/wallet/send_coins_entry.h"
#include "qt/wallet/wallet_view.h"
#include "script/sighash.h"

#include <QCoreApplication>
#include <QEvent>
#include <QScrollBar>

#include <algorithm>
#include <optional>
#include <set>
#include <utility>

// setupUi has to come first, since the other steps use its widgets. The first row is added while
// there is no wallet yet; setModel hands the wallet to it later.
SendCoinsDialog::SendCoinsDialog(const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_SendCoinsDialog>()}, m_platform_style{platform_style}
{
    m_form->setupUi(this);
    ImproveForm();
    ConnectForm();
    ConnectFeeSection();
    ConnectCoinControl();
    addEntry();
    setEnabled(false);
}

// Defaulted here because unique_ptr can delete the form only where its full type is known.
SendCoinsDialog::~SendCoinsDialog() = default;

void SendCoinsDialog::ImproveForm()
{
    for (QAbstractButton* button : {m_form->sendButton, m_form->clearButton, m_form->addButton}) {
        m_platform_style->KeepTinted(button);
    }
    // Return in a field must not press a button.
    for (QPushButton* button : findChildren<QPushButton*>()) button->setAutoDefault(false);
    // Alt+A is the address book's.
    m_form->clearButton->setShortcut({});
    ScrollPage();
    m_form->horizontalLayoutFee1->setSpacing(10);
    m_form->optInRBF->setChecked(true);
}

// Puts the coin control frame first and the fee frame last in verticalLayout_2. The filter
// installed at the end lets eventFilter see when the contents ask for a new layout.
void SendCoinsDialog::ScrollPage()
{
    m_form->scrollArea->setMinimumHeight(150);
    m_form->scrollArea->setFrameShape(QFrame::NoFrame);
    m_form->verticalLayout_2->insertWidget(0, m_form->frameCoinControl);
    m_form->verticalLayout_2->addWidget(m_form->frameFee);
    m_form->scrollAreaWidgetContents->installEventFilter(this);
}

// People scroll down, never sideways.
bool SendCoinsDialog::eventFilter(QObject* object, QEvent* event)
{
    if (object == m_form->scrollAreaWidgetContents && event->type() == QEvent::LayoutRequest) {
        // The width of the scroll bar is added because the bar takes its room from the contents.
        // The event is then passed on as usual, so the layout still gets it.
        m_form->scrollArea->setMinimumWidth(m_form->scrollAreaWidgetContents->minimumSizeHint().width() +
                                            m_form->scrollArea->verticalScrollBar()->sizeHint().width());
    }
    return QDialog::eventFilter(object, event);
}

void SendCoinsDialog::ConnectForm()
{
    connect(m_form->sendButton, &QAbstractButton::clicked, this, &SendCoinsDialog::Send);
    connect(m_form->addButton, &QAbstractButton::clicked, this, &SendCoinsDialog::addEntry);
    connect(m_form->clearButton, &QAbstractButton::clicked, this, &SendCoinsDialog::clear);
    GUIUtil::AddClickShortcut(m_form->sendButton, QKeySequence{"Ctrl+Return"});
}

void SendCoinsDialog::setClientModel(ClientModel* client_model) { m_client_model = client_model; }

// Stores the wallet before anything else, as the functions called below read m_wallet_model. A
// null wallet disables the page and ends here. The amounts get their first text through
// setPrivacy, which calls UpdateAmounts.
void SendCoinsDialog::setModel(WalletModel* wallet_model)
{
    m_wallet_model = wallet_model;
    setEnabled(wallet_model);
    if (!wallet_model) return;
    for (const auto& row : AllRows()) row->setModel(wallet_model);
    const OptionsModel* options = wallet_model->options();
    connect(wallet_model, &WalletModel::balanceChanged, this, &SendCoinsDialog::UpdateAmounts);
    connect(wallet_model, &WalletModel::tipChanged, this, &SendCoinsDialog::RequestFeeEstimate);
    connect(options, &OptionsModel::displayUnitChanged, this, &SendCoinsDialog::UpdateAmounts);
    connect(options, &OptionsModel::coinControlFeaturesChanged, this, &SendCoinsDialog::ShowCoinControl);
    LoadFeeChoices();
    ShowCoinControl(options->coinControlFeatures());
    setPrivacy(options->maskValues());
}

void SendCoinsDialog::setPrivacy(bool privacy)
{
    m_privacy = privacy;
    UpdateAmounts();
}

void SendCoinsDialog::UpdateAmounts()
{
    if (!m_wallet_model) return;
    const QuorvaneUnit unit = m_wallet_model->options()->displayUnit();
    interfaces::Wallet& wallet = m_wallet_model->wallet();
    const interfaces::BalanceSummary& balances = m_wallet_model->balances();
    // A legacy wallet without private keys has its money under the watch-only balance. A wallet
    // that is not legacy shows the trusted balance, with or without keys.
    const bool only_watches = wallet.isLegacy() && wallet.privateKeysDisabled();
    m_form->labelBalanceName->setText(only_watches ? tr("Watch-only balance:") : tr("Balance:"));
    m_form->labelBalance->setText(
        m_privacy ? "####"
                  : QuorvaneUnits::FormatAmountWithUnit(unit, only_watches ? balances.watch_only_trusted
                                                                           : balances.trusted));
    m_form->customFee->setDisplayUnit(unit);
    ShowFee();
    updateCoinControlState();
}

// ---- Recipients ----

SendCoinsDialog::Rows SendCoinsDialog::AllRows() const
{
    Rows rows;
    // Layout items without a widget, or with another kind of widget, are skipped. A row that
    // RemoveRow has taken out is no longer found here, even while it waits for its deletion.
    for (int i = 0; i < m_form->entries->count(); ++i) {
        if (auto* row = qobject_cast<SendCoinsEntry*>(m_form->entries->itemAt(i)->widget())) {
            rows.emplace_back(row);
        }
    }
    return rows;
}

SendCoinsEntry* SendCoinsDialog::addEntry()
{
    auto* row = new SendCoinsEntry(m_platform_style, m_form->scrollAreaWidgetContents);
    // May be null when the constructor calls; setModel of the page makes up for it.
    row->setModel(m_wallet_model);
    m_form->entries->addWidget(row);
    connect(row, &SendCoinsEntry::removeEntry, this, &SendCoinsDialog::RemoveRow);
    connect(row, &SendCoinsEntry::useAvailableBalance, this, &SendCoinsDialog::UseAvailableBalance);
    connect(row, &SendCoinsEntry::payAmountChanged, this, &SendCoinsDialog::updateCoinControlState);
    connect(row, &SendCoinsEntry::subtractFeeFromAmountChanged, this,
            &SendCoinsDialog::updateCoinControlState);
    UpdateTabChain();
    row->setFocusToAddress();
    // Scrolling waits for the event loop, so that the new row can be laid out first. With the row
    // as context, the call is dropped if the row is deleted before.
    QTimer::singleShot(0, row, [this, row] { ScrollTo(row); });
    return row;
}

void SendCoinsDialog::ScrollTo(QWidget* widget)
{
    // Gives what is new its place.
    QEvent layout{QEvent::LayoutRequest};
    // Laying out now, instead of waiting for the posted request, gives ensureWidgetVisible current
    // positions to work with.
    m_form->scrollAreaWidgetContents->layout()->activate();
    QCoreApplication::sendEvent(m_form->scrollArea, &layout);
    m_form->scrollArea->ensureWidgetVisible(widget);
    // Of a row that is higher than the page, address and amount are seen.
    QScrollBar* bar = m_form->scrollArea->verticalScrollBar();
    // Limits the position to the top edge of the widget. If the bar stands at 420 and the row
    // begins at 300, it goes back to 300; if it stands at 120, it stays.
    bar->setValue(std::min(bar->value(), widget->mapTo(m_form->scrollAreaWidgetContents, QPoint{}).y()));
}

// The last row is emptied instead of removed, so the page keeps at least one; ClearPayment relies
// on this when it takes the front row. Deletion is put off because the call can come from a click
// on the row's own button, which must survive until its signal has returned.
void SendCoinsDialog::RemoveRow(SendCoinsEntry* row)
{
    if (m_form->entries->count() == 1) {
        row->clear();
    } else {
        row->hide();
        m_form->entries->removeWidget(row);
        row->deleteLater();
        UpdateTabChain();
    }
    updateCoinControlState();
}

void SendCoinsDialog::clear() { ClearPayment(AllRows()); }

// Empties the given rows and leaves those added since. With two rows on the page and both given,
// the first is removed and the second, by then the last one, is cleared. Null entries are skipped.
// The choice of the fee is kept, that of coins and change address is not.
void SendCoinsDialog::ClearPayment(const Rows& rows)
{
    for (const auto& row : rows) {
        if (row) RemoveRow(row);
    }
    ForgetCoins();
    AllRows().front()->setFocusToAddress();
}

// Builds the chain pair by pair, from the change address over the rows to the buttons. It has to
// run again after a row is added or removed, or the new row would stand outside the chain. The
// setupTabChain of a row returns its last widget, from which the next one goes on.
void SendCoinsDialog::UpdateTabChain()
{
    QWidget* previous = m_form->lineEditCoinControlChange;
    for (const auto& row : AllRows()) previous = row->setupTabChain(previous);
    const auto append = [&previous](QWidget* next) {
        setTabOrder(previous, next);
        previous = next;
    };
    append(m_form->buttonChooseFee);
    append(m_form->buttonMinimizeFee);
    append(m_form->radioSmartFee);
    append(m_form->confTargetSelector);
    append(m_form->radioCustomFee);
    previous = m_form->customFee->setupTabChain(previous);
    append(m_form->optInRBF);
    append(m_form->sendButton);
    append(m_form->clearButton);
    append(m_form->addButton);
}

SendCoinsEntry* SendCoinsDialog::EmptyRow()
{
    const Rows rows = AllRows();
    const auto empty = std::ranges::find_if(rows, [](const auto& row) { return row->isClear(); });
    // The list is local, but it just points to the rows, so the row returned outlives it.
    return empty == rows.end() ? addEntry() : empty->data();
}

void SendCoinsDialog::setAddress(const QString& address) { EmptyRow()->setAddress(address); }

void SendCoinsDialog::handlePaymentRequest(const SendCoinsRecipient& recipient)
{
    SendCoinsEntry* row = EmptyRow();
    row->setValue(recipient);
    ScrollTo(row);
    updateCoinControlState();
}

// Gives the row what the other rows leave over. With 10 available and 3 and 4 in other rows, it
// gets 3; if the others ask for 12, it gets 0. The wallet's answer comes later, so the other
// amounts are read in the callback, as they are by then. If the wallet call fails, the available
// amount stays 0.
void SendCoinsDialog::UseAvailableBalance(SendCoinsEntry* row)
{
    if (!m_wallet_model) return;
    const auto available = std::make_shared<CAmount>(0);
    m_wallet_model->run(
        row,
        [available, settings = PaymentSettings()](interfaces::Wallet& wallet) {
            *available = wallet.getAvailableBalance(settings);
        },
        [this, available, row](const QString&) {
            CAmount left = *available;
            for (const auto& other : AllRows()) {
                if (other != row) left -= other->getValue().amount;
            }
            // When everything is spent, nothing is left beside the amount to pay the fee from.
            row->checkSubtractFeeFromAmount();
            row->setAmount(std::max<CAmount>(left, 0));
        });
}

// Serves the coin summary and the coin dialog, which work while the page is half filled: rows
// without an amount are left out and addresses are not checked. Send takes all rows instead, after
// ValidatePage.
std::vector<SendCoinsRecipient> SendCoinsDialog::RecipientsWithAmounts() const
{
    std::vector<SendCoinsRecipient> recipients;
    for (const auto& row : AllRows()) {
        const SendCoinsRecipient recipient = row->getValue();
        if (recipient.amount > 0) recipients.push_back(recipient);
    }
    return recipients;
}

// ---- A payment, step by step ----

void SendCoinsDialog::SetBusy(const QString& what)
{
    setEnabled(false);
    m_form->sendButton->setText(what);
}

void SendCoinsDialog::SetIdle()
{
    setEnabled(true);
    m_form->sendButton->setText(tr("S&end"));
}

bool SendCoinsDialog::ValidatePage()
{
    SendCoinsEntry* first_wrong = nullptr;
    std::set<QString> addresses;
    bool all_differ = true;
    for (const auto& row : AllRows()) {
        // validate() stands first in the condition so that it runs for later rows too, and every
        // wrong row gets its marks. The page then scrolls to the first of them.
        if (!row->validate() && !first_wrong) first_wrong = row;
        // insert().second is false for an address that is in the set already. getValue brings
        // addresses into one form, so two spellings of the same address are found.
        all_differ &= addresses.insert(row->getValue().address).second;
    }
    // Comes before the test for equal addresses: two empty rows would be equal as well, but they
    // should be reported as incomplete.
    if (first_wrong) {
        ScrollTo(first_wrong);
        first_wrong->setFocusToMark();
        return false;
    }
    if (!all_differ) {
        ShowNotice(QMessageBox::Warning,
                   tr("Two rows pay the same address. Please put their amounts together."));
        return false;
    }
    // The flag is also false while CheckChangeAddress waits for the wallet, so a payment cannot
    // overtake that check.
    if (!m_change_is_safe) {
        ScrollTo(m_form->lineEditCoinControlChange);
        m_form->lineEditCoinControlChange->setFocus();
        m_form->lineEditCoinControlChange->setValid(false);
        return false;
    }
    bool fee_is_valid = true;
    m_form->customFee->value(&fee_is_valid);
    if (m_form->radioCustomFee->isChecked() && !fee_is_valid) {
        // The section may be folded, and a hidden field can neither be scrolled to nor take the
        // focus.
        OpenFeeSection(true);
        ScrollTo(m_form->customFee);
        m_form->customFee->setFocus();
        m_form->customFee->setValid(false);
        return false;
    }
    return true;
}

// It may come over another wallet's page by now.
void SendCoinsDialog::ShowNotice(QMessageBox::Icon icon, const QString& text)
{
    GUIUtil::ShowNotice(this, icon, windowTitle(), (text + '\n' + WalletView::noteOfWallet(*this)).trimmed());
}

void SendCoinsDialog::Send()
{
    if (!m_wallet_model || !ValidatePage()) return;
    // Rows, recipients and settings are taken at the click. What is drafted after the passphrase
    // is therefore what stood on the page then.
    const Rows rows = AllRows();
    std::vector<SendCoinsRecipient> recipients;
    for (const auto& row : rows) recipients.push_back(row->getValue());

    const auto draft_payment = [=, this, settings = PaymentSettings()](WalletModel::UnlockHold hold) {
        SetBusy(tr("Preparing…"));
        // Keeps the wallet unlocked beyond the end of this function. The callback cannot change
        // what it has captured by value, but through the shared pointer it can reset the hold.
        const auto held = std::make_shared<std::optional<WalletModel::UnlockHold>>(std::move(hold));
        m_wallet_model->draftPayment(this, recipients, settings, [=, this](const PaymentDraft& draft) {
            // The wallet is locked again while people think.
            held->reset();
            SetIdle();
            Confirm(draft, rows);
        });
    };
    AskPassphraseDialog::UnlockThen(m_wallet_model, this, draft_payment);
}

// A draft is looked at in a fixed order: a failure ends the payment and keeps the rows, a vault
// payment goes on in the PSBT dialog without a question here, and the rest is put to the user.
void SendCoinsDialog::Confirm(const PaymentDraft& draft, const Rows& rows)
{
    if (!draft.failure.isEmpty()) {
        ShowNotice(QMessageBox::Warning, draft.failure);
        return;
    }
    if (!draft.vault_payment.isEmpty()) {
        ClearPayment(rows);
        auto* dialog = new PSBTOperationsDialog(this, m_wallet_model, m_client_model);
        dialog->setAttribute(Qt::WA_DeleteOnClose);
        dialog->openWithVaultPayment(draft.vault_payment);
        dialog->show();
        return;
    }
    const QString title = tr("Confirm payment");
    const QString wallet = WalletView::noteOfWallet(*this);
    const QString question =
        (wallet.isEmpty() ? wallet : "<p>" + GUIUtil::EscapeHtml(wallet) + "</p>") +
        PaymentQuestion(draft, *m_wallet_model->addressTable(), m_wallet_model->options()->displayUnit());
    // Draft and rows are captured by value, so the answer may come long after this function has
    // returned.
    const auto send = [=, this] { SendDraft(draft, rows); };
    const auto open_unsigned = [=, this] { OpenUnsigned(draft, rows); };
    // Without private keys the wallet cannot sign, so sending is not offered. With them, the
    // unsigned way is a second choice if the PSBT controls are switched on.
    if (m_wallet_model->wallet().privateKeysDisabled()) {
        GUIUtil::AskToConfirm(this, title, question, tr("Create Unsigned"), open_unsigned);
    } else if (m_wallet_model->options()->psbtControls()) {
        GUIUtil::AskToConfirm(this, title, question, tr("Send"), send, tr("Create Unsigned"), open_unsigned);
    } else {
        GUIUtil::AskToConfirm(this, title, question, tr("Send"), send);
    }
}

void SendCoinsDialog::SendDraft(const PaymentDraft& draft, const Rows& rows)
{
    SetBusy(tr("Sending…"));
    m_wallet_model->sendPayment(
        this, draft,
        [=, this, txid = draft.transaction->GetHash()](const QString& failure, const QString& notice) {
            SetIdle();
            // The rows are kept on failure, so that people can correct them or try again.
            if (!failure.isEmpty()) {
                ShowNotice(QMessageBox::Critical, failure);
                return;
            }
            ClearPayment(rows);
            // Receivers of coinsSent may close the wallet and delete this page. The guarded
            // pointer becomes null then, and no member is touched any more.
            const QPointer<SendCoinsDialog> still_there{this};
            Q_EMIT coinsSent(txid);
            if (still_there && !notice.isEmpty()) {
                Q_EMIT message(windowTitle(), (notice + '\n' + WalletView::noteOfWallet(*this)).trimmed(),
                               MessageBoxStyle::WARNING);
            }
        });
}

// Turns the draft into a PSBT, lets the wallet add what it knows, and opens the result for signing
// elsewhere. The rows are cleared just when the PSBT is ready; until then a refusal leaves them as
// they are.
void SendCoinsDialog::OpenUnsigned(const PaymentDraft& draft, const Rows& rows)
{
    CMutableTransaction transaction{*draft.transaction};
    // The unsigned transaction inside a PSBT must have empty scriptSigs and witnesses.
    for (CTxIn& input : transaction.vin) {
        input.scriptSig = CScript{};
        input.scriptWitness = {};
    }
    const auto psbt = std::make_shared<Psbt>(std::move(transaction));
    // Shared by both functions below: the wallet call writes it and the callback reads it. An
    // empty optional means that fillPSBT did not refuse.
    const auto refusal = std::make_shared<std::optional<PsbtErrorCode>>();
    SetBusy(tr("Preparing…"));
    m_wallet_model->run(
        this,
        [=](interfaces::Wallet& wallet) {
            // fillPSBT wants a place for this result. It is not read, as nothing is signed here.
            bool complete = false;
            *refusal = wallet.fillPSBT(SIGHASH_DEFAULT, /*sign=*/false, /*bip32_derivs=*/true, nullptr, *psbt,
                                       complete);
        },
        [=, this](const QString& exception) {
            SetIdle();
            // A failure comes as an exception's text or as an error code; if there is a code, its
            // text is shown. The first star opens the shared pointer, the second the optional.
            if (!exception.isEmpty() || *refusal) {
                const QString reason =
                    *refusal ? QString::fromStdString(common::PsbtErrorText(**refusal).translated)
                             : exception;
                ShowNotice(QMessageBox::Warning, reason);
                return;
            }
            ClearPayment(rows);
            auto* dialog = new PSBTOperationsDialog(this, m_wallet_model, m_client_model);
            dialog->setAttribute(Qt::WA_DeleteOnClose);
            dialog->openWithPsbt(std::move(*psbt));
            dialog->show();
        });
}
