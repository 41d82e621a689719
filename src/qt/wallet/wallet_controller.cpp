#include "qt/wallet/wallet_controller.h"

#include "common/handler.h"
#include "wallet/interface/wallet_interface.h"

WalletController::Arrival::Arrival(std::unique_ptr<interfaces::Wallet>) {}

WalletController::WalletController(ClientModel& client_model, const PlatformStyle* platform_style,
                                   QObject* parent)
    : QObject(parent), m_client_model{client_model}, m_platform_style{platform_style}
{
}

WalletController::~WalletController() = default;

std::map<std::string, WalletController::ListedWallet> WalletController::listWalletDir() const { return {}; }

WalletModel* WalletController::adopt(Arrival) { return {}; }

WalletModel* WalletController::modelOf(const interfaces::Wallet&) const { return {}; }

void WalletController::closeWallet(WalletModel*, QWidget*) {}

void WalletController::closeAllWallets(QWidget*) {}

void WalletController::removeWallet(WalletModel*) {}
