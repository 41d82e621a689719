#include "qt/wallet/wallet_activities.h"

#include "qt/wallet/wallet_controller.h"

WalletActivity::WalletActivity(WalletController* controller, QWidget* parent)
    : QObject(controller), m_controller{controller}, m_parent_widget{parent}
{
}

WalletActivity::~WalletActivity() = default;

void WalletActivity::ShowProgress(const QString&, const QString&, bool) {}

void LoadWalletsActivity::load(bool) {}

void OpenWalletActivity::open(const std::string&) {}

void CreateWalletActivity::create() {}

void RestoreWalletActivity::restore(const std::filesystem::path&, const std::string&) {}

void MigrateWalletActivity::migrate(const std::string&) {}
