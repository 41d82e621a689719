/*
 * Ties one wallet to the Qt side. Events from the wallet are posted to the model's thread by
 * subscribe(), where they become signals, update the tables or ask for fresh values.
 * updateEncryptionStatus() and fetchBalances() read through run() on a background worker and
 * signal only what is new. holdUnlocked() hands out shared holds, and when the last one goes,
 * relock() locks the wallet if any of them asked for it. Construction and destruction each follow
 * an order on which the tables depend.
 */
#include "qt/models/wallet_model.h"

#include "address/address_text.h"
#include "common/args.h"
#include "qt/models/address_table_model.h"
#include "qt/models/client_model.h"
#include "qt/models/payment_request_table_model.h"
#include "qt/models/transaction_table_model.h"
#include "qt/support/text_formatters.h"

#include <atomic>
#include <chrono>
#include <utility>
#include <variant>

using namespace std::chrono_literals;

// Shared by all copies of all holds that exist at a time.
struct WalletModel::HoldState {
    // Runs when the last copy goes, on whatever thread that happens, so the locking is queued to
    // the model instead of being done here.
    ~HoldState()
    {
        if (!relock) return;
        // The queued call gets its own copy of the model's pointer, because this state is gone by
        // the time it runs.
        model_is_there.call([this] {
            QMetaObject::invokeMethod(
                model, [model = model] { model->relock(); }, Qt::QueuedConnection);
        });
    }

    WalletModel* model;
    CallbackGuard::Token model_is_there;
    // Once true, it stays true for as long as this state lives.
    std::atomic<bool> relock{false};
};

WalletModel::WalletModel(std::unique_ptr<interfaces::Wallet> wallet, ClientModel& client_model,
                         const PlatformStyle* platform_style, QObject* parent)
    : QObject(parent), m_wallet{std::move(wallet)},
      m_client_model{client_model}, m_worker{std::make_unique<BackgroundWorker>("qt-wallet", nullptr)}
{
    // The address table comes first, since the transaction table connects to it while being made.
    // That one also starts its first reading through run(), so the worker has to exist by now.
    m_address_table = new AddressTableModel(this);
    m_transaction_table = new TransactionTableModel(this, platform_style);
    m_request_table = new PaymentRequestTableModel(this);

    m_balance_timer.setSingleShot(true);
    m_balance_timer.setInterval(1s);
    connect(&m_balance_timer, &QTimer::timeout, this, &WalletModel::fetchBalances);
    connect(&client_model, &ClientModel::numBlocksChanged, this,
            [this](int, const QDateTime&, double, SyncType type, SyncState) {
                if (type != SyncType::BlockSync) return;
                requestBalances();
                Q_EMIT tipChanged();
            });
    // Comes before the two readings below, so that a change during them still arrives as an event.
    subscribe();
    updateEncryptionStatus();
    fetchBalances();
}

WalletModel::~WalletModel()
{
    // First no more events may reach this object, then the handlers go, then the worker, and only
    // after that the tables that their callbacks use.
    m_guard.close();
    m_handlers.clear();
    m_worker.reset();
    // Nobody else is left to lock it.
    if (const auto holds = m_holds.lock(); holds && holds->relock) m_wallet->lock();
    // They belong to the QObject tree, which would outlive the wallet.
    delete m_request_table;
    // Goes before the address table, which it asks for labels.
    delete m_transaction_table;
    delete m_address_table;
}

void WalletModel::subscribe()
{
    // The events come on other threads, often with the wallet's lock held.
    const auto post = [this, token = m_guard.token()](std::function<void()> event) {
        // Queued, so that the notifying thread goes on at once and the event runs later, without
        // that lock.
        token.call([&] { QMetaObject::invokeMethod(this, std::move(event), Qt::QueuedConnection); });
    };
    m_handlers.push_back(m_wallet->handleUnload([=, this] { post([this] { Q_EMIT unloaded(); }); }));
    m_handlers.push_back(m_wallet->handleRescanProgress([=, this](const std::string& title, int percent) {
        // The title is copied into a QString here, because the reference need not last until the
        // queued event runs.
        post([this, title = QString::fromStdString(title), percent] {
            Q_EMIT rescanProgress(title, percent);
        });
    }));
    m_handlers.push_back(
        m_wallet->handleStatusChanged([=, this] { post([this] { updateEncryptionStatus(); }); }));
    m_handlers.push_back(m_wallet->handleAddressBookChanged(
        [=, this](const TxDestination& dest, const std::string& label, bool is_mine,
                  wallet::AddressPurpose purpose, wallet::ChangeType change) {
            post([=, this, label = QString::fromStdString(label)] {
                m_address_table->entryChanged(dest, label, is_mine, purpose, change);
            });
        }));
    m_handlers.push_back(
        m_wallet->handleTransactionChanged([=, this](const uint256& txid, wallet::ChangeType change) {
            // Both calls gather bursts, the table for 200 milliseconds and the balances for a
            // second, so many events in a row lead to few readings.
            post([this, txid, change] {
                m_transaction_table->transactionChanged(txid, change);
                requestBalances();
            });
        }));
    m_handlers.push_back(m_wallet->handleWatchOnlyChanged([=, this](bool has_watch_only) {
        post([this, has_watch_only] { Q_EMIT watchOnlyChanged(has_watch_only); });
    }));
}

bool WalletModel::isWalletEnabled() { return !g_process_args.OptionBool("-disablewallet", false); }

bool WalletModel::isPayable(const QString& address)
{
    // Text that parses to anything but these three kinds of destination is not payable.
    const TxDestination destination = ParseAddress(address.toStdString());
    return std::holds_alternative<QuorvaneP2QRDestination>(destination) ||
           std::holds_alternative<QuorvaneP2QRTimeLockDestination>(destination) ||
           std::holds_alternative<ScriptHash>(destination);
}

QString WalletModel::lockNote(const QString& address)
{
    const TxDestination destination = ParseAddress(address.toStdString());
    const auto* const locked = std::get_if<QuorvaneP2QRTimeLockDestination>(&destination);
    // Empty for an address without a time lock. The note comes from the address alone and reads
    // the same after the lock has opened, so the caller must know that it is still closed.
    if (!locked) return {};
    if (locked->descriptor.lock_type == P2QRTimeLockDescriptor::LOCK_HEIGHT) {
        return tr("These coins cannot be spent before block %1.").arg(locked->descriptor.lock_value);
    }
    return tr("These coins cannot be spent before %1.")
        .arg(GUIUtil::DateTimeTextFromSeconds(locked->descriptor.lock_value));
}

QString WalletModel::changeAdvice()
{
    return tr("Back up the wallet afterwards: what is left goes to a new address, which older backups do not "
              "have.");
}

QString WalletModel::searchAdvice()
{
    return tr("For that, open the console (menu Window), choose this wallet there, and type "
              "rescanblockchain.");
}

QString WalletModel::walletName() const { return QString::fromStdString(m_wallet->getWalletName()); }
QString WalletModel::displayName() const { return GUIUtil::WalletDisplayName(walletName()); }
OptionsModel* WalletModel::options() const { return m_client_model.options(); }
interfaces::Node& WalletModel::node() const { return m_client_model.node(); }

// The job holds its own share of the wallet, which therefore lives until the work is done. The
// work is given nothing but the wallet; callers pass results on to done through an object that
// both lambdas share.
void WalletModel::run(QObject* receiver, std::function<void(interfaces::Wallet& wallet)> work,
                      std::function<void(const QString& failure)> done)
{
    m_worker->run(
        receiver, [wallet = m_wallet, work = std::move(work)] { work(*wallet); }, std::move(done));
}

WalletModel::UnlockHold WalletModel::holdUnlocked(bool relock)
{
    // Joins the holds that exist. m_holds does not keep them alive itself, or the last copy would
    // never go.
    std::shared_ptr<HoldState> holds = m_holds.lock();
    if (!holds) {
        holds.reset(new HoldState{this, m_guard.token()});
        m_holds = holds;
    }
    // A later hold that does not ask for locking leaves an earlier request in force.
    if (relock) holds->relock = true;
    return UnlockHold{std::move(holds)};
}

void WalletModel::relock()
{
    // Somebody needs the wallet again: its lock comes after that.
    if (const auto holds = m_holds.lock()) {
        // This happens when the last hold has queued this call and a new one is taken before it
        // runs. The new state may have relock at false, so the duty to lock is passed on to it.
        holds->relock = true;
        return;
    }
    run(
        this, [](interfaces::Wallet& wallet) { wallet.lock(); }, [](const QString&) {});
}

void WalletModel::updateEncryptionStatus()
{
    // NoKeys stays the answer when private keys are disabled, since the work then returns without
    // touching it.
    const auto status = std::make_shared<EncryptionStatus>(NoKeys);
    run(
        this,
        [status](interfaces::Wallet& wallet) {
            if (wallet.privateKeysDisabled()) return;
            *status = !wallet.hasPassphrase() ? Unencrypted : wallet.isLocked() ? Locked : Unlocked;
        },
        [this, status](const QString& failure) {
            // After a failure the last known status stays in place.
            if (!failure.isEmpty() || *status == m_encryption_status) return;
            m_encryption_status = *status;
            Q_EMIT encryptionStatusChanged();
        });
}

void WalletModel::requestBalances()
{
    // A running timer is not started anew, so the reading comes one second after the first
    // request, however many follow.
    if (!m_balance_timer.isActive()) m_balance_timer.start();
}

void WalletModel::fetchBalances()
{
    // The reading under way may have missed the newest change, so another is requested for later
    // instead of running two side by side.
    if (m_fetching_balances) return requestBalances();
    m_fetching_balances = true;
    const auto balances = std::make_shared<interfaces::BalanceSummary>();
    run(
        this, [balances](interfaces::Wallet& wallet) { *balances = wallet.getBalances(); },
        [this, balances](const QString& failure) {
            m_fetching_balances = false;
            // The first balances that are read are signalled even if they equal the initial value
            // of m_balances, so that listeners learn that they are real.
            if (!failure.isEmpty() || (m_balances_known && *balances == m_balances)) return;
            m_balances_known = true;
            m_balances = *balances;
            Q_EMIT balanceChanged(m_balances);
        });
}
