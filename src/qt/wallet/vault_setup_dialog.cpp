#include "qt/wallet/vault_setup_dialog.h"

VaultSetupDialog::VaultSetupDialog(WalletModel* wallet_model, const PlatformStyle* platform_style,
                                   QWidget* parent)
    : QDialog(parent), m_wallet_model{wallet_model}, m_platform_style{platform_style}
{
}

bool VaultSetupDialog::isPending(const QString&) { return false; }

void VaultSetupDialog::setPending(const QString&, bool) {}
