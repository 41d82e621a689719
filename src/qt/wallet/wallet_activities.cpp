#include "qt/wallet/wallet_activities.h"

#include "qt/models/wallet_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/slot_exceptions.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/create_wallet_dialog.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/vault_setup_dialog.h"
#include "qt/wallet/wallet_controller.h"
#include "wallet/interface/wallet_interface.h"
#include "wallet/records/wallet_features.h"

#include <QMessageBox>
#include <QProgressDialog>
#include <QTimer>

#include <set>
#include <utility>

namespace {

// Nobody can stop the work by closing it.
class WaitDialog : public QProgressDialog
{
public:
    using QProgressDialog::QProgressDialog;
    void reject() override {}
};

QString ShownName(const std::string& wallet_name) { return GUIUtil::WalletDisplayName(wallet_name); }

// What a step of an activity brings back from the worker.
struct BroughtWallet {
    std::unique_ptr<interfaces::Wallet> wallet;
    std::vector<bilingual_str> warnings;
    QString failure;
};

QString JoinLines(const std::vector<bilingual_str>& texts)
{
    QStringList lines;
    for (const bilingual_str& text : texts) lines << QString::fromStdString(text.translated);
    return lines.join('\n');
}

// One after the other, so that the first is read first.
void ShowNotices(QWidget* parent, const QString& title, const QString& warnings, const QString& notice)
{
    const auto show_notice = [=] {
        if (!notice.isEmpty()) GUIUtil::ShowNotice(parent, QMessageBox::Information, title, notice);
    };
    if (warnings.isEmpty()) return show_notice();
    auto* box = new QMessageBox(QMessageBox::Warning, title, warnings, QMessageBox::Ok, parent);
    box->setTextFormat(Qt::PlainText);
    QObject::connect(box, &QDialog::finished, parent, show_notice);
    GUIUtil::ShowModalDialogDeleteOnClose(box);
}

} // namespace

// ---- What all have in common ----

WalletActivity::WalletActivity(WalletController* controller, QWidget* parent)
    : QObject(controller), m_controller{controller}, m_parent_widget{parent}
{
}

WalletActivity::~WalletActivity() { hideProgress(); }

void WalletActivity::showProgress(const QString& title, const QString& text, bool modal, bool minimized)
{
    hideProgress();
    m_progress = new WaitDialog(text, QString(), 0, 0, m_parent_widget);
    m_progress->setWindowTitle(title);
    m_progress->setWindowModality(modal ? Qt::ApplicationModal : Qt::NonModal);
    if (minimized) m_progress->setWindowState(Qt::WindowMinimized);
    m_progress->setMinimumDuration(500);
    m_progress->setValue(0); // the half second begins
}

void WalletActivity::hideProgress() { delete m_progress; }

void WalletActivity::bringWallet(const QString& title, Bring bring,
                                 std::function<QString(WalletModel* wallet_model)> done)
{
    const auto brought = std::make_shared<BroughtWallet>();
    const auto work = [brought, bring = std::move(bring), &loader = m_controller->loader()] {
        auto wallet = bring(loader, brought->warnings);
        if (wallet) {
            brought->wallet = std::move(*wallet);
        } else {
            brought->failure = QString::fromStdString(OutcomeErrorText(wallet).translated);
        }
    };
    m_controller->worker().run(this, work, [=, this, done = std::move(done)](const QString& exception) {
        hideProgress();
        const QString warnings = JoinLines(brought->warnings);
        if (!brought->wallet) {
            const QString reason = exception.isEmpty() ? brought->failure : exception;
            return failed(title, warnings.isEmpty() ? reason : warnings + "\n\n" + reason);
        }
        WalletModel* const wallet_model = m_controller->modelOf(*brought->wallet);
        brought->wallet.reset(); // whoever unloads the wallet waits for it
        ShowNotices(m_parent_widget, title, warnings, done(wallet_model));
        deleteLater();
    });
}

void WalletActivity::failed(const QString& title, const QString& reason)
{
    GUIUtil::ShowNotice(m_parent_widget, QMessageBox::Critical, title, reason);
    deleteLater();
}

// ---- Load ----

void LoadWalletsActivity::load(bool show_loading_minimized)
{
    const QString title = tr("Load wallets");
    showProgress(title, tr("Opening your wallets…"), /*modal=*/true, show_loading_minimized);

    const auto arrivals = std::make_shared<std::vector<WalletController::Arrival>>();
    const auto work = [arrivals, &loader = m_controller->loader()] {
        std::vector<std::pair<wallet::CWallet*, WalletController::Arrival>> found;
        for (auto& wallet : loader.loadedWallets()) {
            wallet::CWallet* const identity = wallet->wallet();
            found.emplace_back(identity, WalletController::Arrival{std::move(wallet)});
        }
        // An arrival does not notice what was unloaded before it was made.
        std::set<wallet::CWallet*> still_loaded;
        for (const auto& wallet : loader.loadedWallets()) still_loaded.insert(wallet->wallet());
        for (auto& [identity, arrival] : found) {
            if (still_loaded.contains(identity)) arrivals->push_back(std::move(arrival));
        }
    };
    m_controller->worker().run(this, work, [=, this](const QString& exception) {
        hideProgress();
        if (!exception.isEmpty()) return failed(title, exception);
        m_arrivals.assign(std::make_move_iterator(arrivals->begin()),
                          std::make_move_iterator(arrivals->end()));
        adoptNext();
    });
}

// One at a time, or hundreds of wallets would hold up the window.
void LoadWalletsActivity::adoptNext()
{
    if (m_arrivals.empty()) return deleteLater();
    WalletController::Arrival arrival = std::move(m_arrivals.front());
    m_arrivals.pop_front();
    QTimer::singleShot(0, this, &LoadWalletsActivity::adoptNext);
    GUIUtil::RunSlot(this, this, [&] { m_controller->adopt(std::move(arrival)); });
}

// ---- Open ----

void OpenWalletActivity::open(const std::string& name)
{
    const QString title = tr("Open wallet");
    showProgress(title, tr("Opening %1… If it was closed for long, this takes a while.").arg(ShownName(name)),
                 /*modal=*/false);
    bringWallet(
        title,
        [name](interfaces::WalletLoader& loader, std::vector<bilingual_str>& warnings) {
            return loader.loadWallet(name, warnings);
        },
        [this](WalletModel* wallet_model) {
            if (wallet_model) Q_EMIT opened(wallet_model);
            return QString();
        });
}

// ---- Create ----

void CreateWalletActivity::create()
{
    m_dialog = new CreateWalletDialog(m_parent_widget);
    m_dialog->setWindowModality(Qt::ApplicationModal);
    // It stays to the end: a view opens the vault set-up only when no wallet is being created any more.
    connect(this, &QObject::destroyed, m_dialog, &QObject::deleteLater);
    connect(m_dialog, &QDialog::rejected, this, &QObject::deleteLater);
    connect(m_dialog, &QDialog::accepted, this, [this] {
        if (m_dialog->wantsPassphrase()) return askPassphrase();
        createWallet(/*passphrase=*/{});
    });
    m_dialog->show();
}

void CreateWalletActivity::askPassphrase()
{
    auto* dialog = new AskPassphraseDialog(AskPassphraseDialog::Encrypt, m_parent_widget);
    connect(this, &QObject::destroyed, dialog, &QObject::deleteLater);
    connect(dialog, &QDialog::accepted, this, [this, dialog] { createWallet(dialog->takePassphrase()); });
    connect(dialog, &QDialog::rejected, m_dialog, &QWidget::show);
    GUIUtil::ShowModalDialogDeleteOnClose(dialog);
}

void CreateWalletActivity::createWallet(SecureText passphrase)
{
    const QString name = m_dialog->walletName();
    uint64_t flags = wallet::WALLET_FLAG_DESCRIPTORS;
    if (m_dialog->disablesPrivateKeys()) flags |= wallet::WALLET_FLAG_DISABLE_PRIVATE_KEYS;
    if (m_dialog->isBlank()) flags |= wallet::WALLET_FLAG_BLANK_WALLET;
    const bool has_keys = !m_dialog->disablesPrivateKeys() && !m_dialog->isBlank();
    // The view of the new wallet looks for it, and comes before the answer.
    m_had_pending_vault = VaultSetupDialog::isPending(name);
    if (m_dialog->isVault()) VaultSetupDialog::setPending(name, true);

    // Copies of a short text would leave locked memory.
    const auto secret = std::make_shared<const SecureText>(std::move(passphrase));
    const QString title = tr("Create wallet");
    showProgress(title, tr("Creating %1…").arg(name), /*modal=*/false);
    bringWallet(
        title,
        [name = name.toStdString(), secret, flags](interfaces::WalletLoader& loader,
                                                   std::vector<bilingual_str>& warnings) {
            return loader.createWallet(name, *secret, flags, warnings);
        },
        [this, has_keys](WalletModel* wallet_model) {
            if (!wallet_model) return QString();
            Q_EMIT created(wallet_model);
            if (!has_keys) return QString();
            return tr("Your wallet is ready. Back it up (File, Backup Wallet) after you make an address, "
                      "before anybody pays there, and after each payment that you make: each time there is a "
                      "new key, which older backups do not have.");
        });
}

void CreateWalletActivity::failed(const QString& title, const QString& reason)
{
    VaultSetupDialog::setPending(m_dialog->walletName(), m_had_pending_vault);
    m_dialog->show();
    GUIUtil::ShowNotice(m_dialog, QMessageBox::Critical, title, reason);
}

// ---- Restore ----

void RestoreWalletActivity::restore(const std::filesystem::path& backup_file, const std::string& wallet_name)
{
    const QString title = tr("Restore wallet");
    showProgress(title, tr("Restoring %1…").arg(ShownName(wallet_name)), /*modal=*/false);
    bringWallet(
        title,
        [=](interfaces::WalletLoader& loader, std::vector<bilingual_str>& warnings) {
            return loader.restoreWallet(backup_file, wallet_name, warnings);
        },
        [=, this](WalletModel* wallet_model) {
            if (wallet_model) Q_EMIT restored(wallet_model);
            return tr("The wallet %1 was restored. What came after this backup may be missing: the coins of "
                      "later addresses, and what was left over from later payments. If you expect more, look "
                      "for a newer backup, or for the file wallet.dat on the computer where it was used.\n\n"
                      "Use the wallet on one computer alone: copies do not have each other's new addresses.")
                .arg(ShownName(wallet_name));
        });
}

// ---- Migrate ----

void MigrateWalletActivity::migrate(const std::string& name)
{
    // Goes with the question. Without an answer, that is the end.
    const std::shared_ptr<bool> accepted{new bool{false}, [activity = QPointer{this}](const bool* answer) {
                                             if (!*answer && activity) activity->deleteLater();
                                             delete answer;
                                         }};
    const QString question =
        tr("Migrate the wallet %1? It is moved to the current wallet format. A backup of the old file is "
           "kept. Addresses that it only watches move to a wallet of their own.")
            .arg(GUIUtil::EscapeHtml(ShownName(name)));
    GUIUtil::AskToConfirm(m_parent_widget, tr("Migrate wallet"), question, tr("Migrate"),
                          [activity = QPointer{this}, accepted, name] {
                              *accepted = true;
                              if (activity) activity->askPassphrase(name);
                          });
}

void MigrateWalletActivity::askPassphrase(const std::string& name)
{
    const QString title = tr("Migrate wallet");
    showProgress(title, tr("Migrating %1…").arg(ShownName(name)), /*modal=*/true);
    const auto encrypted = std::make_shared<bool>(false);
    const auto look = [=, &loader = m_controller->loader()] { *encrypted = loader.isWalletEncrypted(name); };
    m_controller->worker().run(this, look, [=, this](const QString& exception) {
        if (!exception.isEmpty()) return failed(title, exception);
        if (!*encrypted) return migrateWallet(name, /*passphrase=*/{});
        hideProgress();
        auto* dialog = new AskPassphraseDialog(AskPassphraseDialog::Unlock, m_parent_widget);
        connect(this, &QObject::destroyed, dialog, &QObject::deleteLater);
        connect(dialog, &QDialog::accepted, this,
                [=, this] { migrateWallet(name, dialog->takePassphrase()); });
        connect(dialog, &QDialog::rejected, this, &QObject::deleteLater);
        GUIUtil::ShowModalDialogDeleteOnClose(dialog);
    });
}

void MigrateWalletActivity::migrateWallet(const std::string& name, SecureText passphrase)
{
    const QString title = tr("Migrate wallet");
    showProgress(title, tr("Migrating %1…").arg(ShownName(name)), /*modal=*/true);
    const auto secret = std::make_shared<const SecureText>(std::move(passphrase));
    const auto info = std::make_shared<interfaces::MigratedWalletInfo>();
    bringWallet(
        title,
        [=](interfaces::WalletLoader& loader,
            std::vector<bilingual_str>&) -> util::Outcome<std::unique_ptr<interfaces::Wallet>> {
            bilingual_str failure;
            const bool is_migrated = TryPassphrase(*secret, [&](const SecureText& text) {
                auto migrated = loader.migrateWallet(name, text);
                if (migrated) {
                    *info = std::move(*migrated);
                } else {
                    failure = OutcomeErrorText(migrated);
                }
                return bool{migrated};
            });
            if (!is_migrated) return failure;
            return std::move(info->wallet);
        },
        [=, this](WalletModel* wallet_model) {
            if (wallet_model) Q_EMIT migrated(wallet_model);
            QStringList lines{tr("The wallet %1 was migrated. The old file is kept as %2.")
                                  .arg(ShownName(name), GUIUtil::PathToText(info->backup_path))};
            if (info->watchonly_name) {
                lines << tr("Watched addresses are now in %1.").arg(ShownName(*info->watchonly_name));
            }
            if (info->solvables_name) {
                lines << tr("Addresses that could be signed for but were not watched are now in %1.")
                             .arg(ShownName(*info->solvables_name));
            }
            return lines.join('\n');
        });
}
