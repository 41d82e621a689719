#include "qt/wallet/overview_page.h"

#include "qt/forms/ui_overview_page.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/transaction_table_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/units.h"
#include "qt/wallet/recent_payment_delegate.h"

#include <algorithm>
#include <array>

namespace {

constexpr int RECENT_PAYMENTS = 5;

std::array<QLabel*, 8> AmountLabels(const Ui_OverviewPage& form)
{
    return {form.labelBalance,        form.labelUnconfirmed,  form.labelImmature,      form.labelTotal,
            form.labelWatchAvailable, form.labelWatchPending, form.labelWatchImmature, form.labelWatchTotal};
}

} // namespace

OverviewPage::OverviewPage(const PlatformStyle* platform_style, QWidget* parent)
    : QWidget(parent), m_form{std::make_unique<Ui_OverviewPage>()},
      m_platform_style{platform_style}, m_proxy{new TransactionFilterProxy(this)},
      m_delegate{new RecentPaymentDelegate(this)}, m_no_payments{new QLabel(tr("No payments yet."), this)}
{
    m_form->setupUi(this);
    for (QLabel* label : AmountLabels(*m_form)) label->clear();
    m_form->labelAlerts->setTextFormat(Qt::RichText);
    m_no_payments->setEnabled(false);
    m_form->verticalLayout->addWidget(m_no_payments);
    connect(m_form->labelWalletStatus, &QAbstractButton::clicked, this,
            &OverviewPage::outOfSyncWarningClicked);
    connect(m_form->labelTransactionsStatus, &QAbstractButton::clicked, this,
            &OverviewPage::outOfSyncWarningClicked);
    showOutOfSyncWarning(false);
    SetUpList();
    setBalance({});
    setEnabled(false);
}

OverviewPage::~OverviewPage() = default;

void OverviewPage::setClientModel(ClientModel* client_model)
{
    m_client_model = client_model;
    if (client_model) connect(client_model, &ClientModel::alertsChanged, this, &OverviewPage::ShowAlerts);
    ShowAlerts();
}

void OverviewPage::setModel(WalletModel* wallet_model)
{
    m_wallet_model = wallet_model;
    setEnabled(wallet_model);
    if (!wallet_model) return;
    const OptionsModel* options = wallet_model->options();
    const auto take_balance = [this, wallet_model] {
        m_has_balance = true;
        setBalance(wallet_model->balances());
    };
    connect(wallet_model, &WalletModel::balanceChanged, this, take_balance);
    connect(options, &OptionsModel::displayUnitChanged, this, &OverviewPage::ShowUnit);
    connect(options, &OptionsModel::moneyFontChanged, this, &OverviewPage::SetMoneyFont);
    // The first balance may have come already: it was asked for before this.
    wallet_model->run(
        this, [](interfaces::Wallet&) {}, [take_balance](const QString&) { take_balance(); });

    m_proxy->setSourceModel(wallet_model->transactionTable());
    m_proxy->sort(TransactionTableModel::Date, Qt::DescendingOrder);
    SetMoneyFont(options->moneyFont());
    ShowUnit();
    setPrivacy(options->maskValues());
}

// ---- Balances ----

void OverviewPage::setBalance(const interfaces::BalanceSummary& balances)
{
    const bool has_immature = balances.immature != 0 || balances.watch_only_immature != 0;
    const bool has_watch_only = balances.has_watch_only;
    for (QWidget* widget :
         std::initializer_list<QWidget*>{m_form->labelImmatureText, m_form->labelImmature}) {
        widget->setVisible(has_immature);
    }
    m_form->labelWatchImmature->setVisible(has_immature && has_watch_only);
    for (QWidget* widget : std::initializer_list<QWidget*>{
             m_form->labelWatchonly, m_form->labelSpendable, m_form->lineWatchBalance,
             m_form->labelWatchAvailable, m_form->labelWatchPending, m_form->labelWatchTotal}) {
        widget->setVisible(has_watch_only);
    }
    if (!m_wallet_model || !m_has_balance) return;

    const QuorvaneUnit unit = m_wallet_model->options()->displayUnit();
    const auto show = [&](QLabel* label, CAmount amount) {
        // It can be wrong for a moment while blocks are replaced.
        label->setText(QuorvaneUnits::FormatAmountWithPrivacy(unit, std::max<CAmount>(amount, 0),
                                                              QuorvaneUnits::GroupAlways, m_privacy));
    };
    show(m_form->labelBalance, balances.trusted);
    show(m_form->labelUnconfirmed, balances.untrusted_pending);
    show(m_form->labelImmature, balances.immature);
    show(m_form->labelTotal, balances.trusted + balances.untrusted_pending + balances.immature);
    show(m_form->labelWatchAvailable, balances.watch_only_trusted);
    show(m_form->labelWatchPending, balances.watch_only_untrusted_pending);
    show(m_form->labelWatchImmature, balances.watch_only_immature);
    show(m_form->labelWatchTotal,
         balances.watch_only_trusted + balances.watch_only_untrusted_pending + balances.watch_only_immature);
}

void OverviewPage::ShowUnit()
{
    m_delegate->setUnit(m_wallet_model->options()->displayUnit());
    setBalance(m_wallet_model->balances());
    ShowList();
}

void OverviewPage::SetMoneyFont(const QFont& font)
{
    for (QLabel* label : AmountLabels(*m_form)) label->setFont(font);
}

void OverviewPage::setPrivacy(bool privacy)
{
    m_privacy = privacy;
    if (m_wallet_model) setBalance(m_wallet_model->balances());
    ShowList();
    ShowAlerts();
}

// ---- Recent payments ----

void OverviewPage::SetUpList()
{
    m_proxy->setRowLimit(RECENT_PAYMENTS);
    m_proxy->setShowInactive(false);
    m_form->listTransactions->setItemDelegate(m_delegate);
    m_form->listTransactions->setModel(m_proxy);
    // Else its frame takes half of the page, whatever it holds.
    m_form->listTransactions->setSizePolicy(QSizePolicy::Expanding, QSizePolicy::Fixed);
    connect(m_form->listTransactions, &QAbstractItemView::clicked, this,
            [this](const QModelIndex& index) { Q_EMIT transactionClicked(m_proxy->mapToSource(index)); });
    for (const auto signal : {&QAbstractItemModel::rowsInserted, &QAbstractItemModel::rowsRemoved}) {
        connect(m_proxy, signal, this, &OverviewPage::ShowList);
    }
    connect(m_proxy, &QAbstractItemModel::modelReset, this, &OverviewPage::ShowList);
    connect(m_proxy, &QAbstractItemModel::layoutChanged, this, &OverviewPage::ShowList);
}

void OverviewPage::ShowList()
{
    QListView* list = m_form->listTransactions;
    const int rows = m_proxy->rowCount();
    list->setVisible(!m_privacy && rows > 0);
    const bool is_read = m_wallet_model && m_wallet_model->transactionTable()->isLoaded();
    m_no_payments->setVisible(!m_privacy && is_read && rows == 0);
    if (rows == 0) return;
    list->doItemsLayout();
    list->setFixedHeight(rows * list->sizeHintForRow(0) + 2 * list->frameWidth());
    list->setMinimumWidth(list->sizeHintForColumn(0) + 2 * list->frameWidth());
    list->viewport()->update();
}

// ---- Warnings ----

void OverviewPage::showOutOfSyncWarning(bool show)
{
    m_form->labelWalletStatus->setVisible(show);
    m_form->labelTransactionsStatus->setVisible(show);
}

void OverviewPage::ShowAlerts()
{
    QStringList alerts;
    if (m_privacy) {
        alerts << tr("Values are masked. To see them, switch off Mask values in the Settings menu.");
    }
    const QString warnings = m_client_model ? m_client_model->warningsText() : QString();
    if (!warnings.isEmpty()) alerts << warnings;
    m_form->labelAlerts->setText(alerts.join("<br>"));
    m_form->labelAlerts->setVisible(!alerts.isEmpty());
}
