#include "qt/wallet/wallet_controller.h"

#include "common/args.h"
#include "common/handler.h"
#include "node/node_interface.h"
#include "qt/models/client_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/slot_exceptions.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "wallet/interface/wallet_interface.h"

#include <algorithm>
#include <atomic>
#include <exception>
#include <utility>

// The handler stands last, since it must go before the wallet.
struct WalletController::Arrival::State {
    std::unique_ptr<interfaces::Wallet> wallet;
    std::shared_ptr<std::atomic<bool>> unloaded{std::make_shared<std::atomic<bool>>(false)};
    std::unique_ptr<interfaces::Handler> unload_handler;
};

WalletController::Arrival::Arrival(std::unique_ptr<interfaces::Wallet> wallet)
    : m_state{std::make_shared<State>()}
{
    m_state->wallet = std::move(wallet);
    m_state->unload_handler =
        m_state->wallet->handleUnload([unloaded = m_state->unloaded] { *unloaded = true; });
}

WalletController::WalletController(ClientModel& client_model, const PlatformStyle* platform_style,
                                   QObject* parent)
    : QObject(parent), m_client_model{client_model},
      m_platform_style{platform_style}, m_worker{std::make_unique<BackgroundWorker>("qt-walletctrl", nullptr)}
{
    // Called on the thread that loads, with the loader's lock held.
    m_load_handler = loader().handleLoadWallet(
        [this, token = m_guard.token()](std::unique_ptr<interfaces::Wallet> wallet) {
            token.call([&] {
                const auto adopt_safely = [this, arrival = Arrival{std::move(wallet)}] {
                    GUIUtil::RunSlot(this, this, [&] { adopt(arrival); });
                };
                QMetaObject::invokeMethod(this, adopt_safely, Qt::QueuedConnection);
            });
        });
}

WalletController::~WalletController()
{
    m_guard.close();
    m_load_handler.reset();
    // While a model waits for its wallet, queued calls are delivered: no wallet may come in any more, and no
    // activity may go on.
    m_is_ending = true;
    qDeleteAll(findChildren<QObject*>(QString(), Qt::FindDirectChildrenOnly));
    while (!m_wallets.empty()) removeWallet(m_wallets.back());
    m_worker.reset();
}

interfaces::WalletLoader& WalletController::loader() const { return m_client_model.node().walletLoader(); }

std::map<std::string, WalletController::ListedWallet> WalletController::listWalletDir() const
{
    std::map<std::string, ListedWallet> listed;
    try {
        for (const auto& [name, format] : loader().listWalletDatabases()) {
            listed[name].format = format;
        }
    } catch (const std::exception&) {
        return {}; // the directory cannot be read
    }
    for (const WalletModel* wallet_model : m_wallets) {
        const auto found = listed.find(wallet_model->wallet().getWalletName());
        if (found != listed.end()) found->second.loaded = true;
    }
    return listed;
}

WalletModel* WalletController::adopt(Arrival arrival)
{
    Arrival::State& state = *arrival.m_state;
    if (m_is_ending || !state.wallet) return nullptr;
    if (WalletModel* known = modelOf(*state.wallet)) return known;

    auto wallet_model =
        std::make_unique<WalletModel>(std::move(state.wallet), m_client_model, m_platform_style, nullptr);
    state.unload_handler.reset();
    // Only from now on does the model hear of an unloading itself. Whoever unloads the wallet waits for it.
    if (*state.unloaded) return nullptr;

    WalletModel* const adopted = m_wallets.emplace_back(wallet_model.release());
    connect(
        adopted, &WalletModel::unloaded, this, [this, adopted] { removeWallet(adopted); },
        Qt::QueuedConnection);
    Q_EMIT walletAdded(adopted);
    return adopted;
}

WalletModel* WalletController::modelOf(const interfaces::Wallet& wallet) const
{
    const auto identity = [](const interfaces::Wallet& handle) {
        return const_cast<interfaces::Wallet&>(handle).wallet();
    };
    const auto found = std::find_if(m_wallets.begin(), m_wallets.end(), [&](const WalletModel* model) {
        return identity(model->wallet()) == identity(wallet);
    });
    return found == m_wallets.end() ? nullptr : *found;
}

void WalletController::removeWallet(WalletModel* wallet_model)
{
    const auto found = std::find(m_wallets.begin(), m_wallets.end(), wallet_model);
    if (found == m_wallets.end()) return;
    m_wallets.erase(found);
    Q_EMIT walletRemoved(wallet_model);
    delete wallet_model;
    closeNext();
}

// ---- Closing ----

namespace {

QString WhatClosingMeans()
{
    const QString text = WalletController::tr(
        "Its coins stay where they are, and you can open it again from the File menu. A closed wallet does "
        "not notice payments");
    if (g_process_args.OptionInt("-prune", 0) == 0) return text + ".";
    return text + WalletController::tr("; after a long time, a node that deletes old blocks may have to "
                                       "download them again.");
}

} // namespace

void WalletController::closeWallet(WalletModel* wallet_model, QWidget* parent)
{
    if (!wallet_model) return;
    const QString question =
        tr("Close the wallet \"%1\"?").arg(GUIUtil::EscapeHtml(wallet_model->displayName()));
    GUIUtil::AskToConfirm(parent, tr("Close wallet"), question + " " + WhatClosingMeans(), tr("Close Wallet"),
                          [this, wallet = QPointer{wallet_model}] {
                              m_to_close.push_back(wallet);
                              closeNext();
                          });
}

void WalletController::closeAllWallets(QWidget* parent)
{
    if (m_wallets.empty()) return;
    const QString question = tr("Close all %n wallet(s)?", nullptr, static_cast<int>(m_wallets.size()));
    GUIUtil::AskToConfirm(parent, tr("Close wallet"), question + " " + WhatClosingMeans(), tr("Close All"),
                          [this] {
                              m_to_close.assign(m_wallets.begin(), m_wallets.end());
                              closeNext();
                          });
}

void WalletController::closeNext()
{
    while (!m_to_close.empty() && !m_is_ending) {
        const QPointer<WalletModel> wallet_model = m_to_close.front();
        m_to_close.pop_front();
        if (!wallet_model) continue;
        // The unloading removes the model, and then it is the next one's turn.
        wallet_model->run(
            this,
            [](interfaces::Wallet& wallet) {
                wallet.remove();
                // A search would keep the wallet in memory. The next opening goes on with one that ends now.
                wallet.abortRescan();
            },
            [](const QString&) {});
        return;
    }
}
