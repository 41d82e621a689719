#include "qt/models/wallet_model.h"

#include "common/args.h"
#include "qt/models/client_model.h"

WalletModel::WalletModel(std::unique_ptr<interfaces::Wallet> wallet, ClientModel& client_model,
                         const PlatformStyle*, QObject* parent)
    : QObject(parent), m_wallet{std::move(wallet)}, m_client_model{client_model}
{
}

WalletModel::~WalletModel() = default;

bool WalletModel::isWalletEnabled() { return !g_process_args.OptionBool("-disablewallet", false); }

bool WalletModel::isPayable(const QString&) { return false; }

QString WalletModel::lockNote(const QString&) { return {}; }

QString WalletModel::walletName() const { return {}; }

QString WalletModel::displayName() const { return {}; }

OptionsModel* WalletModel::options() const { return m_client_model.options(); }

interfaces::Node& WalletModel::node() const { return m_client_model.node(); }

void WalletModel::run(QObject*, std::function<void(interfaces::Wallet& wallet)>,
                      std::function<void(const QString& failure)>)
{
}

WalletModel::UnlockHold WalletModel::holdUnlocked(bool) { return UnlockHold{nullptr}; }

void WalletModel::estimateFee(QObject*, wallet::CoinControlSettings,
                              std::function<void(const FeeEstimate& estimate)>)
{
}

void WalletModel::draftPayment(QObject*, std::vector<SendCoinsRecipient>, wallet::CoinControlSettings,
                               std::function<void(const PaymentDraft& draft)>)
{
}

void WalletModel::sendPayment(QObject*, PaymentDraft,
                              std::function<void(const QString& failure, const QString& notice)>)
{
}

void WalletModel::draftFeeIncrease(QObject*, const uint256&, std::function<void(const FeeIncrease& increase)>)
{
}

void WalletModel::sendFeeIncrease(
    QObject*, FeeIncrease,
    std::function<void(const QString& failure, const QString& notice, const uint256& txid)>)
{
}
