// The parts of the send page where people choose the fee, the coins and the address of the change.
#include "address/address_text.h"
#include "kernel/chain_params.h"
#include "kernel/chain_selection.h"
#include "qt/forms/ui_send_coins_dialog.h"
#include "qt/models/address_table_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/coin_control_dialog.h"
#include "qt/wallet/coin_summary.h"
#include "qt/wallet/send_coins_dialog.h"
#include "qt/wallet/send_coins_entry.h"

#include <QSettings>

#include <algorithm>
#include <array>
#include <chrono>

using namespace std::chrono_literals;

namespace {

// In blocks. The order must be ascending, because LoadFeeChoices searches it with lower_bound and
// uses the position found as the index in the selector.
constexpr std::array CONFIRMATION_TARGETS{2, 6, 12, 24, 72, 144, 504, 1008};

// Names under which QSettings keeps the choices. If one is changed, what was saved under it is no
// longer found.
constexpr auto FEE_OPEN_KEY = "SendFeeOpen";
constexpr auto CUSTOM_FEE_KEY = "SendFeeCustom";
constexpr auto FEE_RATE_KEY = "SendFeeRate";
constexpr auto TARGET_KEY = "SendConfirmTarget";

QString PriceText(QuorvaneUnit unit, CAmount per_kvb)
{
    return QuorvaneUnits::FormatAmountWithUnit(unit, per_kvb) + "/kvB";
}

} // namespace

// ---- Fee ----

void SendCoinsDialog::ConnectFeeSection()
{
    // Filled before the page is shown, or its texts are cut.
    const int64_t spacing = GetChainParams().consensus.targetSpacing;
    // The number of blocks goes along as the data of the item. Saving, estimating and paying read
    // that number and not the position.
    for (const int blocks : CONFIRMATION_TARGETS) {
        m_form->confTargetSelector->addItem(
            tr("%1 (%n block(s))", nullptr, blocks).arg(GUIUtil::FormatNiceTimeOffset(blocks * spacing)),
            blocks);
    }
    for (const auto& [button, opens] :
         {std::pair{m_form->buttonChooseFee, true}, {m_form->buttonMinimizeFee, false}}) {
        connect(button, &QAbstractButton::clicked, this, [this, opens = opens] {
            OpenFeeSection(opens);
            if (opens) ScrollTo(m_form->frameFee);
            // Saved here and not in OpenFeeSection, which LoadFeeChoices and ValidatePage call as
            // well without anybody having chosen it.
            QSettings{}.setValue(FEE_OPEN_KEY, opens);
        });
    }
    GUIUtil::LeaveWheelToPage(m_form->confTargetSelector);
    // toggled and currentIndexChanged also fire when the program sets a value, so display and
    // estimate follow both ways. clicked and activated, used below for saving, need a person.
    connect(m_form->radioCustomFee, &QAbstractButton::toggled, this, &SendCoinsDialog::ShowFee);
    connect(m_form->confTargetSelector, qOverload<int>(&QComboBox::currentIndexChanged), this,
            &SendCoinsDialog::RequestFeeEstimate);
    // What people choose is kept, what the program fills in is not.
    connect(m_form->radioCustomFee, &QAbstractButton::clicked, this, &SendCoinsDialog::SaveFeeChoices);
    connect(m_form->radioSmartFee, &QAbstractButton::clicked, this, &SendCoinsDialog::SaveFeeChoices);
    connect(m_form->confTargetSelector, qOverload<int>(&QComboBox::activated), this,
            &SendCoinsDialog::SaveFeeChoices);
    // Holds back estimates for two seconds after one was requested. If another was wanted in the
    // meantime, it is made when the time is up.
    m_fee_timer.setSingleShot(true);
    m_fee_timer.setInterval(2s);
    connect(&m_fee_timer, &QTimer::timeout, this, [this] {
        if (m_wants_fee_estimate) RequestFeeEstimate();
    });
    // Brings the widgets into a consistent state before there is a wallet or an estimate.
    ShowFee();
}

void SendCoinsDialog::LoadFeeChoices()
{
    const QSettings settings;
    // Without a saved target, the wallet's own one is taken.
    const int wanted = settings.value(TARGET_KEY, m_wallet_model->wallet().confirmTarget()).toInt();
    // Finds the first target that is not smaller than the wanted one: 10 becomes 12. For 2000 the
    // search gives the end, which is limited to the last entry, 1008.
    const auto target = std::ranges::lower_bound(CONFIRMATION_TARGETS, wanted);
    const auto last = CONFIRMATION_TARGETS.end() - 1;
    m_form->confTargetSelector->setCurrentIndex(
        static_cast<int>(std::min(target, last) - CONFIRMATION_TARGETS.begin()));
    m_form->radioCustomFee->setChecked(settings.value(CUSTOM_FEE_KEY).toBool());
    OpenFeeSection(settings.value(FEE_OPEN_KEY).toBool());
    LoadCustomFee();
    // Setting the index above requests an estimate just if the index changes. If it was the right
    // one already, this call makes the first request; otherwise it falls into the pause and is
    // made up for by the timer.
    RequestFeeEstimate();
}

// Asks the wallet for the fee it requires for 1,000 vbytes, which is the lowest rate per kvB, and
// fills the field when the answer is there.
void SendCoinsDialog::LoadCustomFee()
{
    const auto lowest = std::make_shared<CAmount>(0);
    m_wallet_model->run(
        this, [lowest](interfaces::Wallet& wallet) { *lowest = wallet.getRequiredFee(1'000); },
        [this, lowest](const QString&) {
            const CAmount kept = QSettings{}.value(FEE_RATE_KEY).toLongLong();
            m_form->customFee->setMinimumValue(*lowest);
            // A rate saved earlier may lie below what is required now: a kept 500 with a lowest of
            // 1000 gives 1000. With nothing saved, kept is 0 and the lowest rate is shown.
            m_form->customFee->setValue(std::max(kept, *lowest));
            // Connected after the value is set, so that filling in the field does not count as a
            // choice and is not saved.
            connect(m_form->customFee, &QuorvaneAmountField::valueChanged, this, [this] {
                SaveFeeChoices();
                ShowFee();
                updateCoinControlState();
            });
            ShowFee();
        });
}

void SendCoinsDialog::SaveFeeChoices()
{
    QSettings settings;
    settings.setValue(TARGET_KEY, m_form->confTargetSelector->currentData());
    settings.setValue(CUSTOM_FEE_KEY, m_form->radioCustomFee->isChecked());
    const CAmount rate = m_form->customFee->value();
    // An empty or unreadable field must not overwrite the last rate that was saved.
    if (rate > 0) settings.setValue(FEE_RATE_KEY, qlonglong{rate});
}

// Just changes what is visible. One of the two buttons is shown at a time, the one that leads to
// the other state.
void SendCoinsDialog::OpenFeeSection(bool open)
{
    m_form->labelFeeMinimized->setVisible(!open);
    m_form->buttonChooseFee->setVisible(!open);
    m_form->buttonMinimizeFee->setVisible(open);
    m_form->frameFeeSelection->setVisible(open);
    m_form->horizontalLayoutSmartFee->setContentsMargins(0, open ? 6 : 0, 0, 0);
}

void SendCoinsDialog::RequestFeeEstimate()
{
    // While the timer runs, the wish is noted and nothing is asked. If three blocks arrive within
    // a second, there is one request at once and one more at the end of the pause, which covers
    // the other two.
    m_wants_fee_estimate = m_fee_timer.isActive();
    if (m_wants_fee_estimate || !m_wallet_model) return;
    m_fee_timer.start();
    // Fresh settings with nothing but the target, so the estimate does not depend on a custom rate
    // or chosen coins.
    wallet::CoinControlSettings settings;
    settings.m_conf_target = m_form->confTargetSelector->currentData().toUInt();
    m_wallet_model->estimateFee(this, settings, [this](const FeeEstimate& estimate) {
        m_fee_estimate = std::make_unique<FeeEstimate>(estimate);
        ShowFee();
        // The summary of the chosen coins contains the fee and has to follow the new estimate.
        updateCoinControlState();
    });
}

// Brings the whole fee section in line with the chosen button and the last estimate. It can be
// called at any time, also before there is a wallet.
void SendCoinsDialog::ShowFee()
{
    const bool is_custom = m_form->radioCustomFee->isChecked();
    for (QWidget* widget :
         std::initializer_list<QWidget*>{m_form->labelCustomPerKilobyte, m_form->labelCustomFeeWarning}) {
        widget->setEnabled(is_custom);
    }
    m_form->customFee->setEnabled(is_custom);
    for (QWidget* widget : std::initializer_list<QWidget*>{m_form->labelSmartFee, m_form->labelSmartFee2,
                                                           m_form->labelSmartFee3, m_form->labelFeeEstimation,
                                                           m_form->confTargetSelector}) {
        widget->setEnabled(!is_custom);
    }

    // There is no estimate before the first answer; it then counts as not being a fallback, and no
    // warning is shown.
    const bool is_fallback = m_fee_estimate && m_fee_estimate->is_fallback;
    m_form->labelSmartFee->setVisible(!is_fallback);
    m_form->labelFeeEstimation->setVisible(!is_fallback);
    m_form->labelSmartFee2->setVisible(is_fallback);
    m_form->fallbackFeeWarningLabel->setVisible(is_fallback && !is_custom);

    // The unit for the prices comes from the wallet's options. What is enabled and visible has
    // been settled above without it.
    if (!m_wallet_model) return;
    const QuorvaneUnit unit = m_wallet_model->options()->displayUnit();
    const QString smart_price = m_fee_estimate ? PriceText(unit, m_fee_estimate->per_kvb) : QString();
    m_form->labelSmartFee->setText(smart_price);
    if (m_fee_estimate) {
        m_form->labelFeeEstimation->setText(
            tr("About %n block(s) until the first confirmation.", nullptr, m_fee_estimate->target));
    }
    // The folded section shows the rate that will be used. It is empty as long as the automatic
    // choice has no estimate.
    m_form->labelFeeMinimized->setText(is_custom ? PriceText(unit, m_form->customFee->value()) : smart_price);
}

// ---- Coins and change ----

void SendCoinsDialog::ConnectCoinControl()
{
    CoinSummaryLabels{*m_form}.AddCopyActions();
    GUIUtil::SetupAddressWidget(m_form->lineEditCoinControlChange, m_form->frameCoinControl);
    connect(m_form->pushButtonCoinControl, &QAbstractButton::clicked, this, &SendCoinsDialog::ChooseCoins);
    connect(m_form->checkBoxCoinControlChange, &QAbstractButton::toggled, this, [this](bool is_custom) {
        m_form->lineEditCoinControlChange->setEnabled(is_custom);
        if (is_custom) m_form->lineEditCoinControlChange->setFocus();
        // The flag for the change address depends on the box too: once it is off, whatever stands
        // in the field no longer holds up a payment.
        CheckChangeAddress();
    });
    connect(m_form->lineEditCoinControlChange, &QLineEdit::textChanged, this,
            &SendCoinsDialog::CheckChangeAddress);
    // Hidden until setModel asks the options whether these controls are wanted.
    m_form->frameCoinControl->hide();
}

void SendCoinsDialog::ShowCoinControl(bool enabled)
{
    m_form->frameCoinControl->setVisible(enabled);
    if (enabled) {
        updateCoinControlState();
    } else {
        // A choice that people can no longer see must not go into their next payment.
        ForgetCoins();
    }
}

// Clearing the field and the box sends their signals if they change anything, and
// CheckChangeAddress then resets its flag and note. The inputs are cleared before the last call,
// which looks at whether any are selected.
void SendCoinsDialog::ForgetCoins()
{
    m_coin_control.ClearInputs();
    m_form->lineEditCoinControlChange->clear();
    m_form->checkBoxCoinControlChange->setChecked(false);
    updateCoinControlState();
}

void SendCoinsDialog::ChooseCoins()
{
    if (!m_wallet_model) return;
    auto* dialog = new CoinControlDialog(m_wallet_model, PaymentSettings(), RecipientsWithAmounts(),
                                         m_platform_style, this);
    connect(dialog, &CoinControlDialog::selectionChanged, this, [this](const std::vector<COutPoint>& coins) {
        // The dialog reports the complete selection, so the old one is dropped and not added to.
        m_coin_control.ClearInputs();
        for (const COutPoint& coin : coins) m_coin_control.SelectInput(coin);
        updateCoinControlState();
    });
    GUIUtil::ShowModalDialogDeleteOnClose(dialog);
}

// Shows what the chosen coins amount to, or says that the wallet chooses. The sums are worked out
// from copies of settings and recipients, so later changes on the page do not mix into them.
void SendCoinsDialog::updateCoinControlState()
{
    // Counted up even when nothing is asked below, which makes an answer still on its way
    // outdated. If request 4 is running and 5 begins, the answer to 4 finds 5 in m_last_summary
    // and is dropped.
    const int64_t request = ++m_last_summary;
    const bool has_choice = m_coin_control.HasSelected();
    m_form->labelCoinControlAutomaticallySelected->setVisible(!has_choice);
    m_form->widgetCoinControl->setVisible(has_choice);
    // PaymentSettings needs a wallet, so this return has to stand before it is called.
    if (!has_choice || !m_wallet_model) {
        m_form->labelCoinControlInsuffFunds->hide();
        return;
    }
    const auto summary = std::make_shared<CoinSummary>();
    m_wallet_model->run(
        this,
        [summary, settings = PaymentSettings(), recipients = RecipientsWithAmounts()](
            interfaces::Wallet& wallet) { *summary = SummariseCoins(wallet, settings, recipients); },
        [this, summary, request](const QString&) {
            if (request != m_last_summary) return;
            CoinSummaryLabels{*m_form}.Show(*summary, m_wallet_model->options()->displayUnit());
            m_form->labelCoinControlInsuffFunds->setVisible(summary->insufficient);
        });
}

void SendCoinsDialog::ShowChangeNote(const QString& note, bool is_problem)
{
    m_form->labelCoinControlChangeLabel->setText(note);
    GUIUtil::ShowInAlarmColor(m_form->labelCoinControlChangeLabel, is_problem);
}

// Change must neither leave the wallet nor be locked away.
void SendCoinsDialog::CheckChangeAddress()
{
    // Numbers the checks as updateCoinControlState numbers its requests: an answer about an
    // earlier text is ignored.
    const int64_t check = ++m_last_change_check;
    const QString text = m_form->lineEditCoinControlChange->text();
    // An address is taken as unsuitable until the wallet has answered, and ValidatePage refuses to
    // send meanwhile. A box that is off or an empty field needs no check.
    m_change_is_safe = !m_form->checkBoxCoinControlChange->isChecked() || text.isEmpty();
    ShowChangeNote(QString(), false);
    const QString address = GUIUtil::UsualAddressForm(text);
    // Text from which no address can be made ends here with the flag still false and without a
    // note.
    if (m_change_is_safe || address.isEmpty() || !m_wallet_model) return;
    const QString lock_note = WalletModel::lockNote(address);
    if (!lock_note.isEmpty()) return ShowChangeNote(lock_note, true);

    struct Owner {
        bool is_own{false};
        bool is_shared{false};
    };
    const auto owner = std::make_shared<Owner>();
    m_wallet_model->run(
        this,
        [owner, destination = ParseAddress(address.toStdString())](interfaces::Wallet& wallet) {
            const wallet::IsMineResult mine = wallet.outputIsMine({0, ScriptForDestination(destination)});
            // In a wallet without private keys, its own addresses are at best watched, so that
            // counts as own there. In a wallet with keys, a watched address does not.
            owner->is_own = mine == wallet::ISMINE_SPENDABLE ||
                            (mine == wallet::ISMINE_WATCHED && wallet.privateKeysDisabled());
            owner->is_shared = !owner->is_own && wallet.isSpendable(destination);
        },
        [=, this](const QString&) {
            if (check != m_last_change_check) return;
            // If the wallet call fails, both fields of owner are still false and the address is
            // refused. The notes below go from whose address it is to whether it can be paid, and
            // the first that fits is shown.
            m_change_is_safe = owner->is_own && WalletModel::isPayable(address);
            if (owner->is_shared) return ShowChangeNote(tr("A vault with other signers"), true);
            if (!owner->is_own) return ShowChangeNote(tr("Not one of your addresses"), true);
            if (!m_change_is_safe) return ShowChangeNote(tr("This address cannot be paid"), true);
            const QString label = m_wallet_model->addressTable()->labelFor(address);
            ShowChangeNote(label.isEmpty() ? tr("(no label)") : label, false);
        });
}

// Puts together what the page says about coins, change and fee. It needs a wallet; the callers
// test m_wallet_model before. Since it works on a copy, m_coin_control keeps nothing but the
// selected inputs.
wallet::CoinControlSettings SendCoinsDialog::PaymentSettings() const
{
    wallet::CoinControlSettings settings = m_coin_control;
    // If coins have been chosen, the wallet must not add others. If none have, it has to find them
    // itself.
    settings.m_add_wallet_inputs = !settings.HasSelected();
    settings.m_allow_watch_only = m_wallet_model->wallet().privateKeysDisabled();
    settings.m_rbf = m_form->optInRBF->isChecked();
    if (m_form->checkBoxCoinControlChange->isChecked()) {
        settings.m_change_dest =
            ParseAddress(GUIUtil::UsualAddressForm(m_form->lineEditCoinControlChange->text()).toStdString());
    }
    // Sets either the rate or the target, so the two cannot contradict each other.
    if (m_form->radioCustomFee->isChecked()) {
        settings.m_fee_rate = CFeeRatePerKvB{m_form->customFee->value()};
    } else {
        settings.m_conf_target = m_form->confTargetSelector->currentData().toUInt();
    }
    return settings;
}
