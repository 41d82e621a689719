/*
 * Shows a partly signed payment, lets the open wallet sign it, sends it and passes it on.
 * m_payment holds a Psbt or a vault payment, which are examined, signed and sent in different
 * ways. setPayment leads to examine, which runs Examiner on a copy in the background; showFindings
 * then turns the Findings into text and enabled buttons. Signing replaces m_payment and examines
 * it anew. Background work leaves its results behind shared pointers for its callback to read.
 * m_has_unsaved_signatures makes reject ask before new signatures are lost.
 */
#include "qt/wallet/psbt_operations_dialog.h"

#include "address/address_text.h"
#include "common/messages.h"
#include "node/node_interface.h"
#include "psbt/psbt_analysis.h"
#include "psbt/psbt_signing.h"
#include "qt/forms/ui_psbt_operations_dialog.h"
#include "qt/models/address_table_model.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/text_formatters.h"
#include "qt/support/units.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/passphrase_dialog.h"
#include "qt/wallet/wallet_view.h"
#include "script/p2qr_scripts.h"
#include "script/sighash.h"
#include "serialize/streams.h"
#include "util/hex.h"
#include "wallet/interface/wallet_interface.h"
#include "wallet/spend/vault_payment.h"

#include <QDateTime>
#include <QPointer>
#include <QSaveFile>

#include <algorithm>
#include <exception>
#include <functional>
#include <map>
#include <set>
#include <utility>

namespace {

// The fee limit that send passes to the node when no wallet is there to give its own.
constexpr CAmount MAX_FEE_WITHOUT_WALLET = 10'000'000;

QString ErrorText(const bilingual_str& error)
{
    // Not every error has a translation; the plain text is better than an empty message.
    return QString::fromStdString(error.translated.empty() ? error.untranslated : error.translated);
}

// The amounts may be anybody's: none, when they cannot be true.
std::optional<CAmount> Sum(const std::vector<CAmount>& amounts)
{
    CAmount sum = 0;
    for (const CAmount amount : amounts) {
        // Both tests are needed. The amount is checked before it is added, so two values in range
        // are summed and cannot overflow, and then the sum is checked. No amounts at all give
        // zero, not an empty result.
        if (!MoneyRange(amount) || !MoneyRange(sum += amount)) return std::nullopt;
    }
    return sum;
}

// Inputs are matched by outpoint, not by position. Example: coins of 700 and 500 that pay 900 and
// 250 leave a fee of 50. There is no result if a coin is not listed, if a sum is out of range, or
// if more is paid than spent.
std::optional<CAmount> FeeOfVaultPayment(const wallet::VaultPaymentPackage& package)
{
    std::map<COutPoint, CAmount> known;
    for (const wallet::VaultInput& input : package.inputs) known[input.outpoint] = input.amount;
    std::vector<CAmount> spent;
    for (const CTxIn& input : package.transaction.vin) {
        const auto found = known.find(input.prevout);
        if (found == known.end()) return std::nullopt;
        spent.push_back(found->second);
    }
    std::vector<CAmount> paid;
    for (const CTxOut& output : package.transaction.vout) paid.push_back(output.nValue);
    const auto all_spent = Sum(spent);
    const auto all_paid = Sum(paid);
    if (!all_spent || !all_paid || *all_spent < *all_paid) return std::nullopt;
    return *all_spent - *all_paid;
}

// The signers that have approved every input, and the approvals of the input that has the fewest.
struct Approvals {
    explicit Approvals(const wallet::VaultPaymentPackage& package)
    {
        // Example: with the sets {0, 2}, {0, 1, 2} and {2}, fewest is 1 and signers is {2}. The
        // two can differ the other way, too: {0, 1} and {1, 2} give a fewest of 2, but only signer
        // 1 has approved both inputs.
        const auto by_input = wallet::FindVaultSigners(package);
        if (by_input.empty()) return;
        const auto fewer = [](const auto& a, const auto& b) { return a.size() < b.size(); };
        fewest = std::min_element(by_input.begin(), by_input.end(), fewer)->size();
        // Whoever approved every input is also in the first set, so only its members need the
        // test.
        for (const size_t signer : by_input.front()) {
            const auto has_it = [signer](const std::set<size_t>& signers) {
                return signers.contains(signer);
            };
            if (std::all_of(by_input.begin(), by_input.end(), has_it)) signers.insert(signer);
        }
    }

    size_t fewest{0};
    std::set<size_t> signers;
};

std::string VaultAddress(const wallet::VaultPaymentPackage& package)
{
    return DestinationToAddress(QuorvaneP2QRDestination{package.vault.program});
}

bool WaitsForItsCoins(const CMutableTransaction& transaction)
{
    // Relative locks count only from version 2 on, and only for inputs without the disabling bit.
    // A lock of zero asks for no wait. The result tells that there is such a lock, not whether its
    // time is over.
    return transaction.version >= 2 && std::ranges::any_of(transaction.vin, [](const CTxIn& input) {
               return (input.nSequence & CTxIn::SEQUENCE_LOCK_DISABLED) == 0 &&
                      (input.nSequence & CTxIn::SEQUENCE_LOCK_MASK) != 0;
           });
}

// Empty for a payment that a block could hold now. The network refuses others: who does not know why may pay
// twice, since the signatures stay good.
QString DelayNote(const CMutableTransaction& transaction, int block_count)
{
    const int64_t lock = transaction.nLockTime;
    // One field holds two kinds of value: below the threshold it is a block height, from there on
    // a time in seconds.
    const bool by_block = lock < LOCKTIME_THRESHOLD;
    const int64_t reached = by_block ? block_count : QDateTime::currentSecsSinceEpoch();
    // The lock time has no effect when every input has the final sequence number.
    const bool is_bound = std::ranges::any_of(
        transaction.vin, [](const CTxIn& input) { return input.nSequence != CTxIn::SEQUENCE_FINAL; });
    // Example: a lock of 850 gives the note at a block count of 849, but no longer at 850. The
    // fixed lock comes first, and just one note is returned.
    if (is_bound && lock > reached) {
        const QString when = by_block ? PSBTOperationsDialog::tr("block %1").arg(lock)
                                      : GUIUtil::DateTimeTextFromSeconds(lock);
        return PSBTOperationsDialog::tr("This payment cannot be sent before %1.").arg(when);
    }
    if (!WaitsForItsCoins(transaction)) return {};
    return PSBTOperationsDialog::tr("This payment cannot be sent before its coins have a certain age.");
}

} // namespace

// ---- Opening ----

PSBTOperationsDialog::PSBTOperationsDialog(QWidget* parent, WalletModel* wallet_model,
                                           ClientModel* client_model)
    : QDialog(parent), m_form{std::make_unique<Ui_PSBTOperationsDialog>()}, m_wallet_model{wallet_model},
      m_client_model{client_model}, m_worker{std::make_unique<BackgroundWorker>("qt-psbt", nullptr)}
{
    m_form->setupUi(this);
    resize(106 * GUIUtil::TextWidth(fontMetrics(), "0"), 360); // an output fits into a line
    // Both stay off until showFindings has a result that allows them.
    m_form->signTransactionButton->setEnabled(false);
    m_form->broadcastTransactionButton->setEnabled(false);
    connect(m_form->signTransactionButton, &QPushButton::clicked, this,
            &PSBTOperationsDialog::signTransaction);
    connect(m_form->broadcastTransactionButton, &QPushButton::clicked, this,
            &PSBTOperationsDialog::broadcastTransaction);
    connect(m_form->copyToClipboardButton, &QPushButton::clicked, this,
            &PSBTOperationsDialog::copyToClipboard);
    connect(m_form->saveButton, &QPushButton::clicked, this, &PSBTOperationsDialog::saveTransaction);
    connect(m_form->closeButton, &QPushButton::clicked, this, &QWidget::close);
    // Only the text is written anew, from the findings that are kept; a new unit needs no new
    // examination.
    connect(client_model->options(), &OptionsModel::displayUnitChanged, this,
            [this] { m_form->transactionDescription->setPlainText(describe(m_findings).join('\n')); });
}

// The worker goes first, while the form and the payment that its callbacks use still exist.
PSBTOperationsDialog::~PSBTOperationsDialog() { m_worker.reset(); }

void PSBTOperationsDialog::openWithPsbt(Psbt psbt) { setPayment(std::move(psbt)); }

void PSBTOperationsDialog::openWithVaultPayment(const QString& text)
{
    const QString error = read(text.toUtf8());
    if (!error.isEmpty()) return tellFailure(error);
    // Approvals that arrive as text are not in a file yet, so closing has to ask. The text must be
    // a vault payment: read would take a Psbt as well, and std::get would then throw.
    m_has_unsaved_signatures = !std::get<VaultPayment>(m_payment).package.approvals.empty();
}

bool PSBTOperationsDialog::openWithContent(const QByteArray& content)
{
    const QString error = read(content);
    if (!error.isEmpty()) {
        // Shown on the parent, as this dialog has nothing to show then. The result tells the
        // caller so.
        GUIUtil::ShowNotice(parentWidget(), QMessageBox::Warning, tr("Load a partly signed payment"), error);
    }
    return error.isEmpty();
}

QString PSBTOperationsDialog::read(const QByteArray& content)
{
    // For the JSON and Base64 forms only. The binary form below is read from the untrimmed
    // content, where a last byte that looks like a blank can belong to the data.
    const QByteArray text = content.trimmed();
    if (text.isEmpty()) return tr("There is nothing to open.");
    const QString refusal = tr("This is not a partly signed payment: %1");

    // The first bytes decide: a brace means a vault payment, the "psbt" mark with ff after it the
    // binary form, and anything else is tried as Base64.
    if (text.startsWith('{')) {
        try {
            // The text is kept beside the parsed package, because the wallet is given the text
            // when it approves or finalizes.
            VaultPayment payment{text.toStdString(), {}};
            auto package = wallet::ParseVaultPaymentFile(payment.text);
            if (!package) return refusal.arg(ErrorText(OutcomeErrorText(package)));
            payment.package = std::move(*package);
            setPayment(std::move(payment));
            return {};
        } catch (const std::exception& exception) { // a member of the wrong type
            return refusal.arg(exception.what());
        }
    }

    Psbt psbt;
    std::string error;
    const std::string bytes = content.toStdString();
    const bool is_read =
        bytes.starts_with("psbt\xff")
            ? PsbtFromBytes(psbt, {reinterpret_cast<const unsigned char*>(bytes.data()), bytes.size()}, error)
            : PsbtFromBase64(psbt, text.toStdString(), error);
    if (!is_read) return refusal.arg(QString::fromStdString(error));
    setPayment(std::move(psbt));
    return {};
}

void PSBTOperationsDialog::setPayment(Payment payment)
{
    m_payment = std::move(payment);
    if (std::holds_alternative<VaultPayment>(m_payment)) setWindowTitle(tr("Vault payment"));
    examine();
}

// ---- What there is to see ----

namespace {

// What has become of the coins that a vault payment spends, as far as the wallet knows; empty when all is
// well.
QString ObstacleOf(interfaces::Wallet& wallet, const wallet::VaultPaymentPackage& package)
{
    std::vector<COutPoint> outpoints;
    for (const wallet::VaultInput& input : package.inputs) outpoints.push_back(input.outpoint);
    // The loop below needs the coins in the order of the outpoints, since it compares coin i with
    // input i.
    const std::vector<interfaces::OwnedOutput> coins = wallet.getCoins(outpoints);
    for (size_t i = 0; i < coins.size(); ++i) {
        if (coins[i].depth_in_main_chain < 0) continue; // unknown
        if (coins[i].is_spent) {
            return PSBTOperationsDialog::tr(
                "The coins of this payment are spent already: it was sent, or another one took its place.");
        }
        // The amount and script in the file are only claims. If they differ from the wallet's
        // coin, the fee that is shown would be wrong as well.
        if (coins[i].txout != CTxOut{package.inputs[i].amount, package.inputs[i].script_pub_key}) {
            return PSBTOperationsDialog::tr(
                "This payment cannot be sent: its coins are others than the file says.");
        }
    }
    return {};
}

// People watch the addresses of others, too.
bool IsOwn(interfaces::Wallet& wallet, const CTxOut& output)
{
    // Something merely watched counts as own only in a wallet without private keys, where watching
    // is all it can do.
    const wallet::IsMineResult mine = wallet.outputIsMine(output);
    return mine == wallet::ISMINE_SPENDABLE ||
           (mine == wallet::ISMINE_WATCHED && wallet.privateKeysDisabled());
}

} // namespace

// Runs in the background. The wallet may be null.
class PSBTOperationsDialog::Examiner
{
public:
    explicit Examiner(interfaces::Wallet* wallet) : m_wallet{wallet} {}

    // No payment has been set: nothing is known, so nothing can be signed or sent.
    Findings operator()(std::monostate) const { return {}; }

    Findings operator()(Psbt psbt) const
    {
        Findings findings;
        if (m_wallet) {
            // Without signing: it adds what the wallet knows of the inputs.
            Psbt filled = psbt;
            size_t signable = 0;
            bool is_complete = false;
            const auto error = m_wallet->fillPSBT(SIGHASH_DEFAULT, /*sign=*/false, /*bip32_derivs=*/true,
                                                  &signable, filled, is_complete);
            // On an error the payment is examined as it came. What was added serves the
            // examination only, and m_payment does not get it.
            if (!error) psbt = std::move(filled);
            findings.can_sign = !error && signable > 0 && !m_wallet->privateKeysDisabled();
        }
        const PsbtAnalysis analysis = PsbtAnalyze(psbt);
        findings.fee = analysis.fee;
        // The roles are in the order of the work, so UPDATER or an earlier one means that data is
        // needed before anybody can sign.
        findings.lacks_input_data = analysis.next <= PSBTRole::UPDATER;
        findings.unsigned_inputs = PsbtCountUnsignedInputs(psbt);
        addOutputs(findings, psbt.tx->vout, /*vault=*/nullptr);
        CMutableTransaction extracted;
        // Last, because finalizing changes the psbt that is counted and listed above. Without a
        // known fee the payment is never complete, so it cannot be sent from here.
        findings.is_complete = findings.fee && FinalizeAndExtractPSBT(psbt, extracted);
        return findings;
    }

    Findings operator()(const VaultPayment& payment) const
    {
        const wallet::VaultPaymentPackage& package = payment.package;
        Findings findings;
        findings.fee = FeeOfVaultPayment(package);
        addOutputs(findings, package.transaction.vout, &package.vault.program);
        const Approvals approvals{package};
        findings.approvals = approvals.fewest;
        // Fee, outputs and approvals come from the package alone. What follows asks the wallet, so
        // without one the payment is neither signable nor complete.
        if (!m_wallet) return findings;
        findings.obstacle = ObstacleOf(*m_wallet, package);
        if (!findings.obstacle.isEmpty()) return findings;
        // The input with the fewest approvals decides. Example: where 2 are required, inputs with
        // 3 and 1 are not ready. Enough approvals may still be bad ones, so finalizing is tried
        // here and its error becomes the obstacle.
        if (approvals.fewest >= package.vault.required) {
            const auto finished = m_wallet->finalizeVaultPayment(payment.text);
            findings.is_complete = bool{finished};
            if (!finished) {
                findings.obstacle = PSBTOperationsDialog::tr("This payment cannot be sent: %1")
                                        .arg(ErrorText(OutcomeErrorText(finished)));
                return findings;
            }
        }
        for (size_t i = 0; i < package.vault.signer_programs.size(); ++i) {
            const QuorvaneP2QRDestination signer{package.vault.signer_programs[i]};
            // One signer program that this wallet can spend from, and that has not approved every
            // input, is enough.
            if (!approvals.signers.contains(i) && m_wallet->isSpendable(signer)) findings.can_sign = true;
        }
        return findings;
    }

private:
    // `vault` is the program of the one that pays, if one does.
    void addOutputs(Findings& findings, const std::vector<CTxOut>& outputs, const uint256* vault) const
    {
        for (const CTxOut& output : outputs) {
            TxDestination destination;
            const bool has_address = DestinationFromScript(output.scriptPubKey, destination);
            // A script that has no address is shown as hex, so the output is still listed.
            const std::string address =
                has_address ? DestinationToAddress(destination) : BytesToHex(output.scriptPubKey);
            const bool is_own = m_wallet && IsOwn(*m_wallet, output);
            // The vault can be paid in two forms, directly or carried in P2SH, and both count as
            // coming back.
            const bool is_back = vault && (output.scriptPubKey == GetScriptForP2QR(*vault) ||
                                           output.scriptPubKey == GetScriptForP2SHCarriedP2QR(*vault));
            // Coins of a vault leave it, too, when they go to one of its signers.
            const bool is_leaving = vault ? !is_back : !is_own;
            // Without a wallet nothing is known as own, so each output of a Psbt counts as
            // leaving.
            findings.outputs.push_back({address, output.nValue, is_own, is_back, is_leaving});
        }
        // Signers must see first who is paid.
        std::ranges::stable_partition(findings.outputs, std::logical_not{},
                                      &Findings::Output::is_back_in_vault);
    }

    interfaces::Wallet* const m_wallet;
};

void PSBTOperationsDialog::examine(const QString& news)
{
    // Filled in the background and read in the callback. The payment is copied into the work, so
    // m_payment can change meanwhile.
    const auto findings = std::make_shared<Findings>();
    runWork([findings, payment = m_payment](
                interfaces::Wallet* wallet) { *findings = std::visit(Examiner{wallet}, payment); },
            [=, this](const QString& failure) {
                if (!failure.isEmpty()) return tellFailure(failure);
                showFindings(*findings, news);
            });
}

void PSBTOperationsDialog::showFindings(const Findings& findings, const QString& news)
{
    // Kept because the unit change, the question before sending and the failures of sign and send
    // show these findings again.
    m_findings = findings;
    m_form->statusBar->setText((news + " " + describeState(findings)).trimmed());
    m_form->transactionDescription->setPlainText(describe(findings).join('\n'));
    // A vault payment can be complete while another of its signers could still approve. Signing is
    // not offered then.
    m_form->signTransactionButton->setEnabled(findings.can_sign && !findings.is_complete);
    m_form->broadcastTransactionButton->setEnabled(findings.is_complete && !m_was_sent);
}

QString PSBTOperationsDialog::describeState(const Findings& findings) const
{
    // The order matters, as several of these can hold at once. An obstacle outweighs the rest, and
    // a complete payment is called ready even if this wallet could add a signature.
    if (!findings.obstacle.isEmpty()) return findings.obstacle;
    if (findings.is_complete) return tr("Ready to send.");
    if (findings.can_sign) return tr("Needs more signatures.");
    if (findings.lacks_input_data) return tr("Some information about the inputs is missing.");
    if (!m_wallet_model) return tr("No wallet is open, so nothing can be signed here.");
    return tr("Needs signatures that this wallet does not have.");
}

QStringList PSBTOperationsDialog::describe(const Findings& findings) const
{
    const QuorvaneUnit unit = m_client_model->options()->displayUnit();
    const auto amount_text = [unit](CAmount amount) {
        return QuorvaneUnits::FormatAmountWithUnit(unit, amount);
    };
    const auto label_of = [this](const QString& address) {
        return m_wallet_model ? GUIUtil::WithoutControls(m_wallet_model->addressTable()->labelFor(address))
                              : QString();
    };

    QStringList lines;
    const auto* vault = std::get_if<VaultPayment>(&m_payment);
    if (vault) {
        const QString address = QString::fromStdString(VaultAddress(vault->package));
        const QString label = label_of(address); // the file's own is signed by nobody
        lines << (label.isEmpty() ? tr("From the vault %1").arg(address)
                                  : tr("From the vault %1 (%2)").arg(address, label));
    }
    const auto* psbt = std::get_if<Psbt>(&m_payment);
    if (vault || psbt) {
        const QString note =
            DelayNote(vault ? vault->package.transaction : *psbt->tx, m_client_model->blockCount());
        if (!note.isEmpty()) lines << note;
    }
    std::vector<CAmount> leaving;
    for (const Findings::Output& output : findings.outputs) {
        const QString address = QString::fromStdString(output.address);
        // Quotes inside the label are removed, so that it cannot close the pair put around it
        // below and go on as the program's own words.
        QString label = label_of(address).remove('"');
        // A link may have brought it: it must not pass for what the program itself says.
        if (!label.isEmpty()) label = '"' + label + '"';
        if (output.is_own) label = tr("own address");
        // Comes last and wins over "own address" and over a label.
        if (output.is_back_in_vault) label = tr("back to the vault");
        QString line = tr("Pays %1 to %2").arg(amount_text(output.amount), address);
        if (!label.isEmpty()) line += " (" + label + ")";
        lines << line;
        const QString lock_note = WalletModel::lockNote(address);
        if (!lock_note.isEmpty()) lines << lock_note;
        if (output.is_leaving) leaving.push_back(output.amount);
    }
    lines << (findings.fee ? tr("Fee: %1").arg(amount_text(*findings.fee))
                           : tr("The fee cannot be told: some inputs are unknown."));
    // Example: 700 to a stranger, 250 to an own address and a fee of 50 make a total of 750. An
    // unknown fee counts as zero here, and the line above says that it is unknown.
    leaving.push_back(findings.fee.value_or(0));
    if (const auto total = Sum(leaving)) lines << tr("Total: %1").arg(amount_text(*total));

    if (vault) {
        lines << tr("Approvals: %1 of %2 needed").arg(findings.approvals).arg(vault->package.vault.required);
    } else if (findings.unsigned_inputs > 0) {
        lines << tr("Transaction has %1 unsigned inputs.").arg(findings.unsigned_inputs);
    }
    return lines;
}

// ---- Signing ----

void PSBTOperationsDialog::runWork(std::function<void(interfaces::Wallet* wallet)> work,
                                   std::function<void(const QString& failure)> done)
{
    // The work gets the wallet through its model, or null from the dialog's own worker when there
    // is no model. Work that is run without a wallet has to cope with null.
    if (m_wallet_model) {
        m_wallet_model->run(
            this, [work = std::move(work)](interfaces::Wallet& wallet) { work(&wallet); }, std::move(done));
    } else {
        m_worker->run(
            this, [work = std::move(work)] { work(nullptr); }, std::move(done));
    }
}

void PSBTOperationsDialog::signTransaction()
{
    if (!m_wallet_model) return;
    // Three steps that each wait for the one before: the confirmation, the passphrase if the
    // wallet is locked, then sign. Stopping at any of them leaves the payment as it was.
    GUIUtil::AskToConfirm(this, windowTitle(),
                          tr("Sign this payment? With enough signatures anybody who has it can send it.") +
                              "<p>" + GUIUtil::EscapeHtml(WalletView::noteOfWallet(*this)) + "</p>",
                          tr("Sign"), [this] {
                              AskPassphraseDialog::UnlockThen(
                                  m_wallet_model, this,
                                  [this](const WalletModel::UnlockHold& hold) { sign(hold); });
                          });
}

namespace {

// Invalid ones may have gone, or been replaced.
bool HasNoNewSignatures(const PsbtInput& before, const PsbtInput& after)
{
    // Only additions and changed values count. Example: A and B before and A after is nothing new;
    // A and C after is.
    const auto has_all = [](const auto& known, const auto& found) {
        return std::ranges::all_of(found, [&](const auto& entry) {
            const auto earlier = known.find(entry.first);
            return earlier != known.end() && earlier->second == entry.second;
        });
    };
    // Filling can also turn signatures into final scripts, which shows here and not in the lists
    // of signatures.
    return after.HasFinalScripts() == before.HasFinalScripts() &&
           has_all(before.partial_signatures, after.partial_signatures) &&
           after.taproot_key_path_sig == before.taproot_key_path_sig &&
           has_all(before.taproot_script_path_sigs, after.taproot_script_path_sigs);
}

// The payment with this wallet's signatures, or an error text.
util::Outcome<Psbt> SignPsbt(interfaces::Wallet& wallet, const Psbt& psbt)
{
    Psbt filled = psbt;
    bool is_complete = false;
    const auto error = wallet.fillPSBT(SIGHASH_DEFAULT, /*sign=*/true, /*bip32_derivs=*/true,
                                       /*signed_count=*/nullptr, filled, is_complete);
    // The absence of an error does not mean that something was signed, hence the comparison below.
    if (error) return common::PsbtErrorText(*error);
    // Whoever believes that he has signed hands the payment on, and waits.
    if (std::ranges::equal(psbt.inputs, filled.inputs, HasNoNewSignatures)) {
        return TranslatedLiteralToBilingual(
            Tr("Nothing was signed: this wallet has none of the keys whose signatures are missing."));
    }
    return filled;
}

} // namespace

void PSBTOperationsDialog::sign(const WalletModel::UnlockHold& hold)
{
    // Holds no payment until the work succeeds, which is how the callback tells success from
    // failure.
    const auto signed_payment = std::make_shared<Payment>();
    const auto error = std::make_shared<bilingual_str>();
    const auto is_new_vault = std::make_shared<bool>(false);
    const auto work = [=, payment = m_payment](interfaces::Wallet* wallet) {
        if (const auto* psbt = std::get_if<Psbt>(&payment)) {
            auto result = SignPsbt(*wallet, *psbt);
            if (!result) *error = OutcomeErrorText(result);
            if (result) *signed_payment = std::move(*result);
        } else if (const auto* vault = std::get_if<VaultPayment>(&payment)) {
            // Counted before and after, as approving can make the vault known to the wallet.
            const size_t known_vaults = wallet->listVaults().size();
            const auto text = wallet->approveVaultPayment(vault->text);
            *is_new_vault = wallet->listVaults().size() > known_vaults;
            if (!text) *error = OutcomeErrorText(text);
            // Text and package are replaced together, so that what is shown stays what the wallet
            // is given.
            if (text) *signed_payment = VaultPayment{*text, *wallet::ParseVaultPaymentFile(*text)};
        }
    };
    // No second signing can start meanwhile. On failure showFindings sets the button again, and on
    // success the new examination does.
    m_form->signTransactionButton->setEnabled(false);
    m_form->statusBar->setText(tr("Signing…"));
    // The callback owns a copy of the hold, so it lasts until the work has answered.
    runWork(work, [=, this, hold = std::make_shared<WalletModel::UnlockHold>(hold)](const QString& failure) {
        if (!failure.isEmpty() || std::holds_alternative<std::monostate>(*signed_payment)) {
            showFindings(m_findings);
            return tellFailure(failure.isEmpty() ? ErrorText(*error) : failure);
        }
        // Set before examine, which copies m_payment for its work.
        m_payment = *signed_payment;
        m_has_unsaved_signatures = true;
        examine(tr("Signed."));
        if (!*is_new_vault) return;
        GUIUtil::ShowNotice(this, QMessageBox::Information, windowTitle(),
                            tr("This wallet did not know the vault before. To see its earlier coins and "
                               "payments, it has to look through the blocks again.") +
                                " " + WalletModel::searchAdvice());
    });
}

// ---- Sending ----

void PSBTOperationsDialog::broadcastTransaction()
{
    QString question;
    for (const QString& line : describe(m_findings)) {
        // The question is markup, while the lines are plain text with labels and addresses in
        // them.
        question += "<p style=\"margin: 0 0 6px 0\">" + GUIUtil::EscapeHtml(line) + "</p>";
    }
    question += "<p><b>" + tr("Send this payment now?") + "</b></p>";
    GUIUtil::AskToConfirm(this, windowTitle(), question, tr("Send"), [this] { send(); });
}

void PSBTOperationsDialog::send()
{
    // An earlier question may have led to sending already.
    if (m_was_sent) return;
    m_form->broadcastTransactionButton->setEnabled(false);
    m_form->statusBar->setText(tr("Sending…"));
    const auto txid = std::make_shared<std::string>();
    const auto error = std::make_shared<QString>();
    const auto done = [=, this](const QString& failure) {
        // An empty ID is the sign of failure, whichever step it was. The old findings then bring
        // the Send button back.
        if (txid->empty()) {
            showFindings(m_findings);
            QString text =
                tr("The network refused this payment: %1").arg(failure.isEmpty() ? *error : failure);
            if (std::holds_alternative<VaultPayment>(m_payment)) {
                text +=
                    "\n\n" +
                    tr("Check first whether it was sent already. If not, it may still be sent later: when "
                       "you "
                       "pay anew, choose all coins of the vault, so that only one of the two can be sent.");
            }
            return tellFailure(text);
        }
        m_was_sent = true;
        // The network has the signatures now, so closing need not ask about them.
        m_has_unsaved_signatures = false;
        m_form->signTransactionButton->setEnabled(false);
        m_form->statusBar->setText(tr("Sent. Transaction ID: %1").arg(QString::fromStdString(*txid)));
    };

    if (const auto* vault = std::get_if<VaultPayment>(&m_payment)) {
        const auto work = [=, text = vault->text](interfaces::Wallet* wallet) {
            const auto hex = wallet->finalizeVaultPayment(text);
            // If finalizing fails, its error is handed on in place of an answer from the network,
            // so one test covers both steps.
            const auto sent = hex ? wallet->broadcastRawTransaction(*hex) : hex;
            if (!sent) *error = ErrorText(OutcomeErrorText(sent));
            if (sent) *txid = *sent;
        };
        return runWork(work, done);
    }
    // Read here, before the work goes to the background. The Psbt goes straight to the node and
    // needs no wallet.
    const CAmount max_fee = m_wallet_model ? m_wallet_model->wallet().maxTxFee() : MAX_FEE_WITHOUT_WALLET;
    // std::get needs a Psbt here, which holds because findings without a payment never enable
    // Send. The work has its own copy, since finalizing changes it, hence mutable.
    const auto work = [=, psbt = std::get<Psbt>(m_payment), &node = m_client_model->node()]() mutable {
        CMutableTransaction transaction;
        if (!FinalizeAndExtractPSBT(psbt, transaction)) return;
        const auto finished = std::make_shared<const CTransaction>(std::move(transaction));
        std::string reason;
        const TxSubmitError result = node.broadcastTransaction(finished, max_fee, reason);
        if (result == TxSubmitError::OK) {
            *txid = finished->GetHash().GetHex();
        } else {
            *error = reason.empty() ? ErrorText(common::TransactionErrorText(result))
                                    : QString::fromStdString(reason);
        }
    };
    m_worker->run(this, work, done);
}

// ---- Passing it on ----

void PSBTOperationsDialog::copyToClipboard()
{
    const auto* psbt = std::get_if<Psbt>(&m_payment);
    GUIUtil::SetClipboardText(
        QString::fromStdString(psbt ? PsbtToBase64(*psbt) : std::get<VaultPayment>(m_payment).text));
    // From here the signatures are also outside the dialog, so reject closes without a question.
    m_has_unsaved_signatures = false;
}

void PSBTOperationsDialog::saveTransaction()
{
    const auto* psbt = std::get_if<Psbt>(&m_payment);
    const QString filter =
        psbt ? tr("Partially Signed Transaction (Binary)") + " (*.psbt)" : tr("Vault payment") + " (*.json)";
    // Other events are handled while the file dialog is open, and this dialog may be destroyed by
    // one of them.
    const QPointer<PSBTOperationsDialog> still_there{this};
    const QString name = GUIUtil::AskSaveFileName(this, windowTitle(), QString(), filter);
    if (name.isEmpty() || !still_there) return;

    QByteArray content;
    if (psbt) {
        // Raw bytes, unlike the Base64 of the clipboard; read takes both forms.
        DataStream stream;
        stream << *psbt;
        content = QByteArray{reinterpret_cast<const char*>(stream.data()), static_cast<int>(stream.size())};
    } else {
        content = QByteArray::fromStdString(std::get<VaultPayment>(m_payment).text);
    }
    QSaveFile file{name}; // written beside an old one, and renamed
    // Nothing replaces the old file before commit. A failure at any of the three steps leaves the
    // flag set, so closing still asks.
    if (!file.open(QIODevice::WriteOnly) || file.write(content) != content.size() || !file.commit()) {
        return tellFailure(tr("%1 could not be saved: %2").arg(name, file.errorString()));
    }
    m_has_unsaved_signatures = false;
}

void PSBTOperationsDialog::reject()
{
    if (!m_has_unsaved_signatures) return QDialog::reject();
    // The dialog stays open unless this is confirmed. The callback calls the base class directly,
    // as its own reject would ask again.
    GUIUtil::AskToConfirm(this, windowTitle(), tr("The new signatures are not saved yet. Close anyway?"),
                          tr("Close"), [this] { QDialog::reject(); });
}

void PSBTOperationsDialog::tellFailure(const QString& text)
{
    GUIUtil::ShowNotice(this, QMessageBox::Critical, windowTitle(), text);
}
