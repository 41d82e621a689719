#include "qt/wallet/create_wallet_dialog.h"

#include "qt/forms/ui_create_wallet_dialog.h"

#include <QPushButton>

#include <algorithm>

namespace {

constexpr int MAX_NAME_BYTES = 200;

// A box that is enabled again is not ticked.
void Allow(QCheckBox& box, bool allowed)
{
    box.setEnabled(allowed);
    if (!allowed) box.setChecked(false);
}

} // namespace

CreateWalletDialog::CreateWalletDialog(QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_CreateWalletDialog>()}
{
    m_form->setupUi(this);
    m_form->buttonBox->button(QDialogButtonBox::Ok)->setText(tr("Create"));
    m_form->external_signer_checkbox->hide(); // these builds start no external signer
    m_form->wallet_name_line_edit->setFocus();

    connect(m_form->wallet_name_line_edit, &QLineEdit::textChanged, this, &CreateWalletDialog::checkName);
    for (const QCheckBox* box : {m_form->encrypt_wallet_checkbox, m_form->disable_privkeys_checkbox,
                                 m_form->blank_wallet_checkbox, m_form->multisig_vault_wallet_checkbox}) {
        connect(box, &QCheckBox::toggled, this, &CreateWalletDialog::allowBoxes);
    }
    checkName();
}

CreateWalletDialog::~CreateWalletDialog() = default;

bool CreateWalletDialog::isGoodName(const QString& name)
{
    const QStringList parts = name.split('/');
    return !name.isEmpty() && !name.startsWith('/') && !name.startsWith('~') && !parts.contains(".") &&
           !parts.contains("..") && name.toUtf8().size() <= MAX_NAME_BYTES &&
           std::none_of(name.begin(), name.end(),
                        [](QChar letter) { return letter.category() == QChar::Other_Control; });
}

QString CreateWalletDialog::nameHint() { return tr("Please use letters, digits, blanks and the like."); }

void CreateWalletDialog::checkName()
{
    const bool is_good = isGoodName(walletName());
    m_form->buttonBox->button(QDialogButtonBox::Ok)->setEnabled(is_good);
    m_form->wallet_name_line_edit->setToolTip(is_good || walletName().isEmpty() ? QString() : nameHint());
}

void CreateWalletDialog::allowBoxes()
{
    Allow(*m_form->encrypt_wallet_checkbox, !disablesPrivateKeys());
    Allow(*m_form->disable_privkeys_checkbox, !wantsPassphrase() && !isVault());
    Allow(*m_form->blank_wallet_checkbox, !isVault());
    Allow(*m_form->multisig_vault_wallet_checkbox, !disablesPrivateKeys() && !isBlank());
}

QString CreateWalletDialog::walletName() const { return m_form->wallet_name_line_edit->text().trimmed(); }
bool CreateWalletDialog::wantsPassphrase() const { return m_form->encrypt_wallet_checkbox->isChecked(); }
bool CreateWalletDialog::disablesPrivateKeys() const
{
    return m_form->disable_privkeys_checkbox->isChecked();
}
bool CreateWalletDialog::isBlank() const { return m_form->blank_wallet_checkbox->isChecked(); }
bool CreateWalletDialog::isVault() const { return m_form->multisig_vault_wallet_checkbox->isChecked(); }
