#include "qt/wallet/overview_page.h"

#include "qt/forms/ui_overview_page.h"
#include "qt/models/transaction_table_model.h"

OverviewPage::OverviewPage(const PlatformStyle* platform_style, QWidget* parent)
    : QWidget(parent), m_form{std::make_unique<Ui_OverviewPage>()},
      m_platform_style{platform_style}, m_proxy{new TransactionFilterProxy(this)}
{
    m_form->setupUi(this);
}

OverviewPage::~OverviewPage() = default;

void OverviewPage::setClientModel(ClientModel*) {}

void OverviewPage::setModel(WalletModel*) {}

void OverviewPage::showOutOfSyncWarning(bool) {}

void OverviewPage::setBalance(const interfaces::BalanceSummary&) {}

void OverviewPage::setPrivacy(bool) {}
