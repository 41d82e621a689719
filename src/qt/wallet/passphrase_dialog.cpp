/*
 * Asks for wallet passphrases in one of three modes and uses them: it runs the wallet operation
 * itself or, when no model is set, keeps the text for takePassphrase. Text goes from the fields,
 * which are overwritten and emptied, into SecureText and then into shared copies for the work.
 * accept checks, usePassphrases starts the work and finish takes the answer. refresh derives what
 * can be clicked from the fields and m_is_working, so it has to run after either changes.
 * UnlockThen wraps the dialog for callers that need the wallet unlocked for one operation.
 */
#include "qt/wallet/passphrase_dialog.h"

#include "qt/forms/ui_passphrase_dialog.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"

#include <QKeyEvent>
#include <QPushButton>

#include <algorithm>
#include <optional>
#include <utility>

namespace {

constexpr int MAX_PASSPHRASE_LENGTH = 1'024;
constexpr const char* ASKING = "asks_for_passphrase";

// The lead byte tells the length and takes the top bits, and each tail takes six more. Example:
// U+20AC gives e2, then 82 and ac.
void AppendUtf8(SecureText& text, uint code_point)
{
    const auto append = [&](uint byte) { text.push_back(static_cast<char>(byte)); };
    const auto append_tail = [&](int shift) { append(0x80 | ((code_point >> shift) & 0x3f)); };
    if (code_point < 0x80) return append(code_point);
    if (code_point < 0x800) {
        append(0xc0 | (code_point >> 6));
    } else {
        if (code_point < 0x10000) {
            append(0xe0 | (code_point >> 12));
        } else {
            append(0xf0 | (code_point >> 18));
            append_tail(12);
        }
        append_tail(6);
    }
    append_tail(0);
}

// Uses no memory that forgets nothing.
SecureText ReadText(const QLineEdit& field)
{
    SecureText secret;
    // One UTF-16 unit gives at most three bytes and a pair gives four, so text within the fields'
    // limit never makes this buffer grow and move.
    secret.reserve(4 * MAX_PASSPHRASE_LENGTH);
    const QString text = field.text(); // shares the field's memory
    for (int i = 0; i < text.size(); ++i) {
        // A pair is one character and must become one sequence of four bytes. Half a pair on its
        // own is encoded as it stands, so no unit is dropped.
        const bool is_pair = text[i].isHighSurrogate() && i + 1 < text.size() && text[i + 1].isLowSurrogate();
        AppendUtf8(secret, is_pair ? QChar::surrogateToUcs4(text[i], text[i + 1]) : text[i].unicode());
        if (is_pair) ++i;
    }
    return secret;
}

// Empties the field and overwrites its own memory.
SecureText TakeText(QLineEdit& field)
{
    SecureText secret = ReadText(field);
    const QString text = field.text();
    // constData() does not detach. A call of data() would copy the shared text and overwrite only
    // the copy.
    std::fill_n(const_cast<QChar*>(text.constData()), text.size(), QChar{'x'});
    field.clear();
    return secret;
}

// The cast matters where char is signed: the bytes of longer UTF-8 sequences, 0x80 and up, would
// be negative there and pass for controls.
bool IsControl(char byte) { return static_cast<unsigned char>(byte) < ' ' || byte == 0x7f; }

// Without the controls around it.
SecureText WithoutLineEnd(const SecureText& text)
{
    // Text of nothing but controls comes out empty, since first is then the end and the loop below
    // stops at once. Controls between other characters stay.
    const auto first = std::ranges::find_if_not(text, IsControl);
    auto last = text.end();
    while (last != first && IsControl(last[-1])) --last;
    return {first, last};
}

// Other than blanks, which have a key. Some scripts are typed with joiners.
bool IsInvisible(QChar character)
{
    constexpr QChar NON_JOINER{0x200c};
    constexpr QChar JOINER{0x200d};
    switch (character.category()) {
    case QChar::Separator_Line:
    case QChar::Separator_Paragraph: return true;
    case QChar::Other_Format: return character != NON_JOINER && character != JOINER;
    default: return false;
    }
}

// A letter that is not as the Shift key has it.
bool ShowsCapsLock(const QKeyEvent& event)
{
    // The event must carry text. Both "A" without Shift and "a" with Shift give true.
    const QChar letter = event.text()[0];
    return letter.isUpper() != event.modifiers().testFlag(Qt::ShiftModifier);
}

} // namespace

// The text is tried as it came first, so a passphrase that really has controls at its ends still
// works. Example: "secret" with a line break after it is tried whole, then as "secret". Without
// such controls there is no second attempt.
bool TryPassphrase(const SecureText& passphrase,
                   const std::function<bool(const SecureText& passphrase)>& attempt)
{
    if (attempt(passphrase)) return true;
    const SecureText typed = WithoutLineEnd(passphrase);
    return typed != passphrase && attempt(typed);
}

AskPassphraseDialog::AskPassphraseDialog(Mode mode, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_AskPassphraseDialog>()}, m_mode{mode}
{
    m_form->setupUi(this);
    // The order is old, new, new again. Other methods rely on it when they take index 0 or 1.
    m_fields = {m_form->passEdit1, m_form->passEdit2, m_form->passEdit3};
    const std::vector<QLabel*> captions{m_form->passLabel1, m_form->passLabel2, m_form->passLabel3};
    switch (mode) {
    case Encrypt: setWindowTitle(tr("Encrypt wallet")); break;
    case Unlock: setWindowTitle(tr("Unlock wallet")); break;
    case ChangePass: setWindowTitle(tr("Change passphrase")); break;
    }
    for (size_t i = 0; i < m_fields.size(); ++i) {
        QLineEdit* const field = m_fields[i];
        // ChangePass shows all three. Unlock shows only index 0, where both sides are true;
        // Encrypt shows 1 and 2, where both are false.
        const bool is_used = mode == ChangePass || (mode == Unlock) == (i == 0);
        field->setVisible(is_used);
        captions[i]->setVisible(is_used);
        field->setMaxLength(MAX_PASSPHRASE_LENGTH);
        field->installEventFilter(this);
        connect(field, &QLineEdit::textChanged, this, &AskPassphraseDialog::refresh);
        connect(m_form->toggleShowPasswordButton, &QCheckBox::toggled, field,
                [field](bool show) { field->setEchoMode(show ? QLineEdit::Normal : QLineEdit::Password); });
    }
    m_fields[mode == Encrypt ? 1 : 0]->setFocus();
    refresh();
    resize(width(), sizeHint().height()); // the form has room for all fields
}

AskPassphraseDialog::~AskPassphraseDialog()
{
    // Clearing a field still calls refresh through textChanged. That works here because m_form and
    // the child widgets are destroyed only after this body.
    for (QLineEdit* field : m_fields) TakeText(*field);
}

void AskPassphraseDialog::setModel(WalletModel* wallet_model)
{
    m_wallet_model = wallet_model;
    refresh();
}

// Filled only when no model was set. A second call gets an empty text, as the first one takes it
// away.
SecureText AskPassphraseDialog::takePassphrase() { return std::exchange(m_passphrase, {}); }

void AskPassphraseDialog::refresh()
{
    const auto is_filled = [](const QLineEdit* field) {
        // A field that this mode does not use must not block OK. isVisible() would not do: it is
        // false for every field until the dialog itself is shown.
        return field->isHidden() || !field->text().isEmpty();
    };
    m_form->buttonBox->button(QDialogButtonBox::Ok)
        ->setEnabled(!m_is_working && std::all_of(m_fields.begin(), m_fields.end(), is_filled));
    m_form->buttonBox->button(QDialogButtonBox::Cancel)->setEnabled(!m_is_working);
    m_form->toggleShowPasswordButton->setEnabled(!m_is_working);
    for (QLineEdit* field : m_fields) field->setEnabled(!m_is_working);
    m_form->warningLabel->setText(m_is_working ? tr("Please wait…") : explanation());
}

QString AskPassphraseDialog::explanation() const
{
    switch (m_mode) {
    case Encrypt:
        return tr("Choose a passphrase for your wallet: <b>ten or more random characters</b>, or <b>eight or "
                  "more words</b>.");
    case Unlock: {
        const QString name =
            m_wallet_model ? GUIUtil::EscapeHtml(m_wallet_model->displayName()) : tr("the wallet");
        return tr("Enter the passphrase of %1 to go on.").arg(name);
    }
    case ChangePass: return tr("Enter the old passphrase, then the new one twice.");
    }
    return {};
}

// ---- OK ----

void AskPassphraseDialog::accept()
{
    // This slot can be called without the button. The test keeps out empty fields and a second run
    // while the first is working.
    if (!m_form->buttonBox->button(QDialogButtonBox::Ok)->isEnabled()) return;
    if (const QString reason = objection(); !reason.isEmpty()) {
        // Emptying the repetition also disables OK, through textChanged, until it is typed again.
        TakeText(*m_form->passEdit3);
        m_form->passEdit3->setFocus();
        GUIUtil::ShowNotice(this, QMessageBox::Warning, windowTitle(), reason);
        return;
    }
    if (m_mode != Encrypt) return usePassphrases();
    GUIUtil::AskToConfirm(this, windowTitle(),
                          tr("If you forget this passphrase, nobody can bring it back and <b>all coins in "
                             "this wallet are lost</b>. Encrypt the wallet?"),
                          tr("Encrypt"), [this] { usePassphrases(); });
}

QString AskPassphraseDialog::objection() const
{
    // An existing passphrase may hold anything, so only new ones are judged.
    if (m_mode == Unlock) return {};
    // Stripped as usePassphrases will strip it, so that what is compared and judged is what the
    // wallet gets. Text of controls alone is empty by now and is refused below.
    const SecureText passphrase = WithoutLineEnd(ReadText(*m_form->passEdit2));
    if (passphrase != WithoutLineEnd(ReadText(*m_form->passEdit3))) {
        return tr("The two new passphrases are not the same.");
    }
    const QString text = m_form->passEdit2->text();
    if (!passphrase.empty() && std::ranges::none_of(passphrase, IsControl) &&
        std::none_of(text.begin(), text.end(), IsInvisible)) {
        return {};
    }
    return tr(
        "This passphrase has a line break or another invisible character in it, which nobody could type "
        "later. Please choose another one.");
}

void AskPassphraseDialog::usePassphrases()
{
    // The fields are empty from here on, so after a failure the passphrases have to be typed
    // again.
    SecureText old_passphrase = TakeText(*m_form->passEdit1);
    SecureText new_passphrase = WithoutLineEnd(TakeText(*m_form->passEdit2));
    TakeText(*m_form->passEdit3);
    if (!m_wallet_model) {
        m_passphrase = std::move(m_mode == Unlock ? old_passphrase : new_passphrase);
        QDialog::accept();
        return;
    }

    m_is_working = true;
    refresh();
    // Should the dialog go before the answer, then nobody needs the unlocked wallet.
    std::optional<WalletModel::UnlockHold> hold;
    // The callback below keeps this hold while finish runs. UnlockThen takes its own hold inside
    // that call, on accepted, so the two overlap.
    if (m_mode == Unlock) hold = m_wallet_model->holdUnlocked(/*relock=*/true);
    // Copies of short texts would leave locked memory.
    const auto old_text = std::make_shared<const SecureText>(std::move(old_passphrase));
    const auto new_text = std::make_shared<const SecureText>(std::move(new_passphrase));
    // Starts as false, so work that fails before it sets a result counts as not succeeded.
    const auto succeeded = std::make_shared<bool>(false);
    m_wallet_model->run(
        this,
        [=, mode = m_mode](interfaces::Wallet& wallet) {
            switch (mode) {
            case Encrypt: *succeeded = wallet.encryptWallet(*new_text); break;
            case Unlock:
                *succeeded =
                    TryPassphrase(*old_text, [&](const SecureText& text) { return wallet.unlock(text); });
                break;
            case ChangePass:
                *succeeded = TryPassphrase(*old_text, [&](const SecureText& text) {
                    return wallet.updatePassphrase(text, *new_text);
                });
                break;
            }
        },
        [this, succeeded, hold](const QString& failure) { finish(*succeeded, failure); });
}

void AskPassphraseDialog::finish(bool succeeded, const QString& failure)
{
    m_is_working = false;
    // Comes before setFocus below, since a disabled field cannot take the focus.
    refresh();
    if (!succeeded) {
        const QString reason = m_mode == Encrypt ? tr("The wallet could not be encrypted.")
                                                 : tr("This passphrase is not right.");
        m_fields[m_mode == Encrypt ? 1 : 0]->setFocus();
        GUIUtil::ShowNotice(this, QMessageBox::Critical, windowTitle(), failure.isEmpty() ? reason : failure);
        return;
    }
    if (m_mode == Encrypt) {
        // The parent gets the notice because this dialog closes right after it.
        GUIUtil::ShowNotice(parentWidget(), QMessageBox::Information, windowTitle(),
                            tr("The wallet is encrypted. Backups made before still hold its keys without a "
                               "passphrase: make a new backup now, then delete the old ones."));
    } else if (m_mode == ChangePass) {
        GUIUtil::ShowNotice(
            parentWidget(), QMessageBox::Information, windowTitle(),
            tr("The passphrase was changed. Backups made before still open with the old one, and only with "
               "that: make a new backup now."));
    }
    QDialog::accept();
}

void AskPassphraseDialog::reject()
{
    // Escape and closing the window come here too, and must not end the dialog while the wallet
    // works.
    if (!m_is_working) QDialog::reject();
}

bool AskPassphraseDialog::eventFilter(QObject* object, QEvent* event)
{
    if (event->type() == QEvent::KeyPress) {
        const auto& key = static_cast<const QKeyEvent&>(*event);
        if (key.key() == Qt::Key_CapsLock) {
            // The key press does not tell the new state, so the note goes until the next letter
            // shows it. Characters without two cases, such as digits, leave the note alone.
            m_form->capsLabel->clear();
        } else if (key.text().size() == 1 && key.text()[0].toUpper() != key.text()[0].toLower()) {
            m_form->capsLabel->setText(ShowsCapsLock(key) ? tr("Caps Lock is on.") : QString());
        }
    }
    return QDialog::eventFilter(object, event);
}

// ---- For one operation ----

void AskPassphraseDialog::UnlockThen(WalletModel* wallet_model, QWidget* parent,
                                     std::function<void(WalletModel::UnlockHold hold)> then,
                                     std::function<void()> cancelled)
{
    // One question at a time for each parent: a second call ends here and runs neither callback.
    // Each way out below has to reset the property, or the parent could never ask again.
    if (parent->property(ASKING).toBool()) return;
    parent->setProperty(ASKING, true);

    const auto ask = [=, wallet_model = QPointer{wallet_model}] {
        auto* dialog = new AskPassphraseDialog(Unlock, parent);
        dialog->setModel(wallet_model);
        connect(dialog, &QDialog::accepted, parent, [=] {
            parent->setProperty(ASKING, false);
            if (wallet_model) then(wallet_model->holdUnlocked(/*relock=*/true));
        });
        connect(dialog, &QDialog::rejected, parent, [=] {
            parent->setProperty(ASKING, false);
            if (cancelled) cancelled();
        });
        GUIUtil::ShowModalDialogDeleteOnClose(dialog);
    };
    // Stays true if the query fails, so the user is asked rather than the wallet taken for
    // unlocked.
    const auto is_locked = std::make_shared<bool>(true);
    wallet_model->run(
        parent, [is_locked](interfaces::Wallet& wallet) { *is_locked = wallet.isLocked(); },
        [=](const QString&) {
            if (*is_locked) return ask();
            // Reset before the callback, which may itself want to ask again.
            parent->setProperty(ASKING, false);
            then(wallet_model->holdUnlocked(/*relock=*/false));
        });
}
