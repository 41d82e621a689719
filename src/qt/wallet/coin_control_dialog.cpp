#include "qt/wallet/coin_control_dialog.h"

#include "qt/forms/ui_coin_control_dialog.h"

CoinSummary SummariseCoins(interfaces::Wallet&, const wallet::CoinControlSettings&,
                           const std::vector<SendCoinsRecipient>&)
{
    return {};
}

CoinControlDialog::CoinControlDialog(WalletModel* wallet_model, const wallet::CoinControlSettings& settings,
                                     std::vector<SendCoinsRecipient> recipients,
                                     const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_CoinControlDialog>()}, m_wallet_model{wallet_model},
      m_settings{settings}, m_recipients{recipients}, m_platform_style{platform_style}
{
    m_form->setupUi(this);
}

CoinControlDialog::~CoinControlDialog() = default;
