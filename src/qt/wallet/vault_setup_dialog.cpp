#include "qt/wallet/vault_setup_dialog.h"

#include "address/address_text.h"
#include "qt/models/wallet_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/platform_style.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/passphrase_dialog.h"
#include "wallet/interface/wallet_interface.h"
#include "json/univalue.h"

#include <QFontDatabase>
#include <QHBoxLayout>
#include <QLabel>
#include <QLineEdit>
#include <QPlainTextEdit>
#include <QPushButton>
#include <QRegularExpression>
#include <QSettings>
#include <QSignalBlocker>
#include <QSpinBox>
#include <QStackedWidget>
#include <QTextBlock>
#include <QVBoxLayout>

#include <algorithm>
#include <memory>
#include <set>
#include <utility>
#include <variant>
#include <vector>

namespace {

constexpr const char* PENDING_KEY = "VaultSetupWallets";
// Fixed, since the address is found again by it.
constexpr const char* SIGNER_LABEL = "Vault signer";

// Backups fail with a JSON object, of which people need the message alone.
QString ErrorText(const bilingual_str& error)
{
    const std::string& text = error.translated.empty() ? error.untranslated : error.translated;
    const auto json = UniValue::Parse(text);
    const bool has_message = json && json->IsObject() && (*json)["message"].IsString();
    return QString::fromStdString(has_message ? (*json)["message"].get_str() : text);
}

// The signer address that this wallet has made already; empty when there is none.
std::string FindSignerAddress(interfaces::Wallet& wallet)
{
    std::set<std::string> vaults; // a vault may have any name
    for (const interfaces::VaultSummary& vault : wallet.listVaults()) vaults.insert(vault.address);
    for (const interfaces::AddressBookItem& item : wallet.getAddresses()) {
        if (item.name != SIGNER_LABEL || item.purpose != wallet::AddressPurpose::RECEIVE) continue;
        if (!wallet.isSpendable(item.dest)) continue; // its key is lost
        if (!std::holds_alternative<QuorvaneP2QRDestination>(item.dest)) continue;
        const std::string address = DestinationToAddress(item.dest);
        if (!vaults.contains(address)) return address;
    }
    return {};
}

// Screen readers say it with its field.
QLabel* NewCaption(const QString& text, QWidget* field)
{
    auto* caption = new QLabel(text);
    caption->setBuddy(field);
    return caption;
}

QLabel* NewText(const QString& text)
{
    auto* label = new QLabel(text);
    label->setWordWrap(true);
    return label;
}

QPushButton* NewCopyButton(const PlatformStyle& style, const std::function<QString()>& text)
{
    auto* button = new QPushButton(QIcon(":/icons/editcopy"), VaultSetupDialog::tr("Copy"));
    button->setAutoDefault(false);
    style.KeepTinted(button);
    QObject::connect(button, &QPushButton::clicked, button, [text] { GUIUtil::SetClipboardText(text()); });
    return button;
}

QHBoxLayout* NewRow(std::initializer_list<QWidget*> widgets)
{
    auto* row = new QHBoxLayout;
    for (QWidget* widget : widgets) row->addWidget(widget);
    return row;
}

// A line of the signers' field, without blanks.
QString AddressOf(const QTextBlock& line)
{
    static const QRegularExpression blanks{"\\s"};
    return line.text().remove(blanks);
}

QTextEdit::ExtraSelection MarkWrong(const QTextBlock& line)
{
    QTextEdit::ExtraSelection mark;
    mark.cursor = QTextCursor{line};
    mark.cursor.select(QTextCursor::LineUnderCursor);
    mark.format.setForeground(GUIUtil::ALARM_COLOR);
    return mark;
}

} // namespace

VaultSetupDialog::VaultSetupDialog(WalletModel* wallet_model, const PlatformStyle* platform_style,
                                   QWidget* parent)
    : QDialog(parent), m_wallet_model{wallet_model},
      m_platform_style{platform_style}, m_pages{new QStackedWidget(this)}
{
    setWindowTitle(tr("Set up a vault"));
    auto* layout = new QVBoxLayout(this);
    layout->addWidget(m_pages);
    m_pages->addWidget(createSetupPage());
    m_pages->addWidget(createReadyPage());
    fetchOwnAddress();
}

bool VaultSetupDialog::isPending(const QString& wallet_name)
{
    return QSettings{}.value(PENDING_KEY).toStringList().contains(wallet_name);
}

void VaultSetupDialog::setPending(const QString& wallet_name, bool pending)
{
    QSettings settings;
    QStringList names = settings.value(PENDING_KEY).toStringList();
    names.removeAll(wallet_name);
    if (pending) names << wallet_name;
    settings.setValue(PENDING_KEY, names);
}

// ---- What is seen ----

QWidget* VaultSetupDialog::createSetupPage()
{
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins(0, 0, 0, 0);
    const QFont address_font = GUIUtil::MoneyFont(/*use_embedded=*/false);

    layout->addWidget(NewText(tr("A vault needs the approval of several signers to pay. Every signer does "
                                 "these steps, with the same addresses and the same number.")));
    m_own_address = new QLineEdit;
    m_own_address->setReadOnly(true);
    m_own_address->setFont(address_font);
    // An address fits.
    m_own_address->setMinimumWidth(68 * GUIUtil::TextWidth(QFontMetrics{address_font}, "0"));
    layout->addSpacing(6);
    layout->addWidget(NewCaption(tr("Your signer address"), m_own_address));
    layout->addLayout(
        NewRow({m_own_address, NewCopyButton(*m_platform_style, [this] { return m_own_address->text(); })}));

    m_signers = new QPlainTextEdit;
    m_signers->setFont(address_font);
    m_signers->setTabChangesFocus(true);
    m_signers->setLineWrapMode(QPlainTextEdit::NoWrap);
    connect(m_signers, &QPlainTextEdit::textChanged, this, &VaultSetupDialog::checkSigners);
    m_problem = new QLabel;
    GUIUtil::ShowInAlarmColor(m_problem);
    layout->addSpacing(6);
    layout->addWidget(NewCaption(tr("Addresses of all signers, one a line"), m_signers));
    layout->addWidget(m_signers, /*stretch=*/1);
    layout->addWidget(m_problem);

    m_needed = new QSpinBox;
    m_needed->setRange(1, 1);
    connect(m_needed, qOverload<int>(&QSpinBox::valueChanged), this,
            [this](int needed) { m_chosen_needed = needed; });
    m_total = new QLabel;
    m_name = new QLineEdit(tr("Vault"));
    connect(m_name, &QLineEdit::textChanged, this, &VaultSetupDialog::checkSigners);
    auto* row = NewRow({NewCaption(tr("Approvals needed"), m_needed), m_needed, m_total});
    row->addSpacing(24);
    row->addWidget(NewCaption(tr("Name"), m_name));
    row->addWidget(m_name, /*stretch=*/1);
    layout->addLayout(row);

    m_create_button = new QPushButton(tr("Create Vault"));
    m_create_button->setDefault(true);
    auto* restore_button = new QPushButton(tr("Restore from Backup…"));
    auto* later_button = new QPushButton(tr("Later"));
    later_button->setToolTip(tr("Asks again when the wallet is opened the next time."));
    auto* skip_button = new QPushButton(tr("Skip"));
    skip_button->setToolTip(tr("Does not ask again for this wallet."));
    connect(m_create_button, &QPushButton::clicked, this, &VaultSetupDialog::createVault);
    connect(restore_button, &QPushButton::clicked, this, &VaultSetupDialog::restoreVault);
    connect(later_button, &QPushButton::clicked, this, &QDialog::close);
    connect(skip_button, &QPushButton::clicked, this, [this] {
        setPending(m_wallet_model->walletName(), false);
        close();
    });
    auto* buttons = NewRow({m_create_button, restore_button});
    buttons->addStretch();
    buttons->addWidget(later_button);
    buttons->addWidget(skip_button);
    layout->addSpacing(6);
    layout->addLayout(buttons);
    return page;
}

QWidget* VaultSetupDialog::createReadyPage()
{
    auto* page = new QWidget;
    auto* layout = new QVBoxLayout(page);
    layout->setContentsMargins(0, 0, 0, 0);
    layout->setSpacing(12);

    m_vault_address = new QLabel;
    QFont font = GUIUtil::MoneyFont(/*use_embedded=*/false);
    font.setPointSizeF(font.pointSizeF() * 1.3);
    m_vault_address->setFont(font);
    m_vault_address->setTextFormat(Qt::PlainText);
    m_vault_address->setTextInteractionFlags(Qt::TextSelectableByMouse | Qt::TextSelectableByKeyboard);
    m_advice = NewText({});
    auto* save_button = new QPushButton(tr("Save Backup…"));
    save_button->setToolTip(tr("The backup holds this wallet's signer keys without a passphrase. Keep it as "
                               "safe as money."));
    auto* close_button = new QPushButton(tr("Close"));
    connect(save_button, &QPushButton::clicked, this, &VaultSetupDialog::saveBackup);
    connect(close_button, &QPushButton::clicked, this, &QDialog::close);

    layout->addWidget(NewText(tr("Your vault is ready. Its address:")));
    layout->addLayout(NewRow(
        {m_vault_address, NewCopyButton(*m_platform_style, [this] { return m_vault_address->text(); })}));
    layout->addWidget(m_advice);
    layout->addStretch();
    auto* buttons = new QHBoxLayout;
    buttons->addStretch();
    buttons->addWidget(save_button);
    buttons->addWidget(close_button);
    layout->addLayout(buttons);
    return page;
}

void VaultSetupDialog::showVault(const QString& address, const QString& advice)
{
    setPending(m_wallet_model->walletName(), false);
    m_vault_address->setText(address);
    m_advice->setText(advice);
    // The window shrinks to what is left.
    m_pages->removeWidget(m_pages->currentWidget());
    m_pages->updateGeometry();
    adjustSize();
}

// ---- The signers ----

void VaultSetupDialog::fetchOwnAddress()
{
    const auto address = std::make_shared<std::string>();
    m_pages->setEnabled(false);
    m_wallet_model->run(
        this, [address](interfaces::Wallet& wallet) { *address = FindSignerAddress(wallet); },
        [this, address](const QString&) {
            m_pages->setEnabled(true);
            if (address->empty()) return makeOwnAddress();
            setOwnAddress(QString::fromStdString(*address));
        });
}

void VaultSetupDialog::makeOwnAddress()
{
    runStep(
        [](interfaces::Wallet& wallet) -> util::Outcome<std::string> {
            const auto made = wallet.newP2QRSignerAddress(SIGNER_LABEL);
            if (!made) return OutcomeErrorText(made);
            return made->native_address;
        },
        [this](const std::string& address) { setOwnAddress(QString::fromStdString(address)); },
        /*cancelled=*/[this] { close(); });
}

void VaultSetupDialog::setOwnAddress(const QString& address)
{
    m_own_address->setText(address);
    m_own_address->setCursorPosition(0);
    m_signers->setPlainText(address + '\n');
    m_signers->moveCursor(QTextCursor::End);
    m_signers->setFocus();
}

void VaultSetupDialog::checkSigners()
{
    const TxDestination own = ParseAddress(m_own_address->text().toStdString());
    std::set<TxDestination> signers;
    QList<QTextEdit::ExtraSelection> marks;
    QString problem;
    for (QTextBlock line = m_signers->document()->begin(); line.isValid(); line = line.next()) {
        const QString address = AddressOf(line);
        if (address.isEmpty()) continue;
        const TxDestination signer = ParseAddress(address.toStdString());
        const bool is_signer = std::holds_alternative<QuorvaneP2QRDestination>(signer);
        if (is_signer && signers.insert(signer).second) continue;
        marks << MarkWrong(line);
        if (!problem.isEmpty()) continue;
        problem = (is_signer ? tr("Line %1 is there twice.") : tr("Line %1 is not a signer address."))
                      .arg(line.blockNumber() + 1);
    }
    m_signers->setExtraSelections(marks);
    m_problem->setText(problem);

    const int count = std::max<int>(1, signers.size() + marks.size());
    {
        const QSignalBlocker blocker{m_needed}; // only the user chooses
        m_needed->setMaximum(count);
        // Kept while there are fewer lines for a moment.
        m_needed->setValue(m_chosen_needed > 0 ? m_chosen_needed : count / 2 + 1);
    }
    m_total->setText(tr("of %1").arg(count));
    m_create_button->setEnabled(marks.isEmpty() && signers.size() >= 2 && signers.contains(own) &&
                                !m_name->text().trimmed().isEmpty());
}

// ---- The steps ----

void VaultSetupDialog::runStep(std::function<util::Outcome<std::string>(interfaces::Wallet& wallet)> step,
                               std::function<void(const std::string& result)> done,
                               std::function<void()> cancelled)
{
    const auto run = [=, this](const WalletModel::UnlockHold& hold) {
        m_pages->setEnabled(false);
        const auto outcome = std::make_shared<util::Outcome<std::string>>(std::string{});
        m_wallet_model->run(
            this, [=](interfaces::Wallet& wallet) { *outcome = step(wallet); },
            [=, this, hold = std::make_shared<WalletModel::UnlockHold>(hold)](const QString& failure) {
                m_pages->setEnabled(true);
                if (failure.isEmpty() && *outcome) return done(**outcome);
                GUIUtil::ShowNotice(this, QMessageBox::Critical, windowTitle(),
                                    failure.isEmpty() ? ErrorText(OutcomeErrorText(*outcome)) : failure);
            });
    };
    AskPassphraseDialog::UnlockThen(m_wallet_model, this, run, std::move(cancelled));
}

void VaultSetupDialog::createVault()
{
    std::vector<std::string> signers;
    for (QTextBlock line = m_signers->document()->begin(); line.isValid(); line = line.next()) {
        const QString address = AddressOf(line);
        if (!address.isEmpty()) signers.push_back(address.toStdString());
    }
    const auto required = static_cast<uint32_t>(m_needed->value());
    const std::string name = m_name->text().trimmed().toStdString();
    runStep(
        [=](interfaces::Wallet& wallet) -> util::Outcome<std::string> {
            const auto vault =
                wallet.createP2QRMultisigVault(required, signers, name, /*wrapped_details=*/false);
            if (!vault) return OutcomeErrorText(vault);
            return vault->address;
        },
        [this, required, total = signers.size()](const std::string& address) {
            showVault(
                QString::fromStdString(address),
                tr("Each payment needs the approval of %1 of %2 signers.").arg(required).arg(total) + "\n\n" +
                    tr("All signers must see exactly this address. Compare it, and save a backup, before "
                       "anybody sends coins there: older backups of this wallet cannot sign for it. Pay a "
                       "small amount in first, and out again, so that each signer approves once.") +
                    "\n\n" +
                    tr("If there are coins already, the wallet has to look through the blocks again to "
                       "see them.") +
                    " " + WalletModel::searchAdvice());
        });
}

void VaultSetupDialog::restoreVault()
{
    const QPointer<VaultSetupDialog> still_there{this};
    const QString file = GUIUtil::AskOpenFileName(this, tr("Restore from Backup"), QString(),
                                                  tr("Vault backup") + " (*.quorvanevaultbackup.json)");
    if (file.isEmpty() || !still_there) return;
    runStep([file = file.toStdString(), name = m_name->text().trimmed().toStdString()](
                interfaces::Wallet& wallet) { return wallet.importVaultBackup(file, name); },
            [this](const std::string& result) {
                const auto vault = UniValue::Parse(result);
                showVault(
                    vault ? QString::fromStdString((*vault)["vault_address"].get_str()) : QString(),
                    tr("All signers must see exactly this address. Compare it before anybody sends coins "
                       "there.") +
                        "\n\n" +
                        tr("To see earlier payments, the wallet has to look through the blocks again.") +
                        " " + WalletModel::searchAdvice());
            });
}

void VaultSetupDialog::saveBackup()
{
    QString suggested = m_name->text().trimmed();
    suggested.replace('/', '_');
    const QPointer<VaultSetupDialog> still_there{this};
    const QString file = GUIUtil::AskNewFileName(this, tr("Save Backup"), suggested,
                                                 tr("Vault backup") + " (*.quorvanevaultbackup.json)");
    if (file.isEmpty() || !still_there) return;
    runStep([file = file.toStdString(), address = m_vault_address->text().toStdString()](
                interfaces::Wallet& wallet) { return wallet.exportVaultBackup(address, file); },
            [this, file](const std::string&) {
                GUIUtil::ShowNotice(this, QMessageBox::Information, tr("Save Backup"),
                                    tr("The backup was saved to %1. Keep it as safe as money.").arg(file));
            });
}
