/*
 * Drafts payments and fee increases with a wallet, and sends the drafts in a separate step. The
 * WalletModel methods at the end hand run() one lambda that works on the wallet and one that
 * reports; a shared pointer carries the result from the first to the second. PaymentDrafting
 * decides between a vault payment that other signers have to complete and an ordinary transaction,
 * and explains a lack of funds. Since coins can be spent between draft and sending, Send() looks
 * at them again before it commits, and stores labels only after that.
 */
#include "address/address_text.h"
#include "common/args.h"
#include "qt/models/wallet_model.h"
#include "util/version.h"

#include <QStringList>

#include <algorithm>
#include <optional>
#include <stdexcept>
#include <utility>

namespace {

constexpr unsigned int BYTES_OF_A_KILOBYTE = 1'000;

QString Text(const bilingual_str& text) { return QString::fromStdString(text.translated); }

FeeEstimate EstimateFee(interfaces::Wallet& wallet, const wallet::CoinControlSettings& settings)
{
    FeeEstimate estimate;
    FeeEstimateReason reason;
    // The fee for exactly 1,000 bytes is itself the rate per kvB, so nothing has to be divided.
    // The same call fills in the target and the reason.
    estimate.per_kvb = wallet.getMinimumFee(BYTES_OF_A_KILOBYTE, settings, &estimate.target, &reason);
    estimate.is_fallback = reason == FeeEstimateReason::FALLBACK;
    return estimate;
}

void StoreLabels(interfaces::Wallet& wallet, const std::vector<SendCoinsRecipient>& recipients)
{
    for (const SendCoinsRecipient& recipient : recipients) {
        // A recipient without a label is passed over, so that a label given to the address earlier
        // is not replaced by an empty one.
        if (recipient.label.isEmpty()) continue;
        const TxDestination destination = ParseAddress(recipient.address.toStdString());
        const bool known = wallet.getAddress(destination, nullptr, nullptr, nullptr);
        // The purpose SEND goes only to an address the wallet does not know yet. For a known one,
        // which may be the wallet's own, no purpose is passed.
        wallet.setAddressLabel(destination, recipient.label.toStdString(),
                               known ? std::nullopt : std::optional{wallet::AddressPurpose::SEND});
    }
}

// Drafts one payment, on the wallet's thread.
class PaymentDrafting
{
public:
    PaymentDrafting(interfaces::Wallet& wallet, std::vector<SendCoinsRecipient> recipients,
                    wallet::CoinControlSettings settings)
        : m_wallet{wallet}, m_settings{std::move(settings)}
    {
        m_draft.recipients = std::move(recipients);
        // The parameter has been moved from, so the loop reads the member. Recipient i becomes
        // m_wanted[i], and ShowPaidAmounts() relies on this order.
        for (const SendCoinsRecipient& recipient : m_draft.recipients) {
            m_wanted.push_back(
                {ParseAddress(recipient.address.toStdString()), recipient.amount, recipient.subtract_fee});
        }
    }

    // Works once per object, because the draft is moved out at the end. The vault coins are listed
    // first, since FindVaultOfInputs() and ExplainLack() read them, and m_vault has to be set
    // before NeedsOtherSigners() asks for it.
    PaymentDraft Run()
    {
        m_vault_coins = m_wallet.listVaultCoins();
        if (m_settings.HasSelected() && !FindVaultOfInputs()) {
            m_draft.failure =
                WalletModel::tr("Coins of a vault can only be spent by themselves. Please choose "
                                "coins of one vault.");
            return std::move(m_draft);
        }
        // The chosen inputs belong to one vault here. If the wallet added inputs of its own, they
        // could mix with others, which the check above has just ruled out.
        if (!m_vault.empty()) m_settings.m_add_wallet_inputs = false;
        if (NeedsOtherSigners()) {
            DraftVaultPayment();
        } else {
            DraftTransaction();
        }
        return std::move(m_draft);
    }

private:
    // False for inputs of two vaults, or of a vault and others.
    bool FindVaultOfInputs()
    {
        // No value means that no input was seen yet; an empty string stands for a coin outside the
        // vaults. Inputs of vaults A and A give A. A and then an ordinary coin compares "A" with
        // "" and fails. Ordinary coins alone leave m_vault empty.
        std::optional<std::string> common;
        for (const COutPoint& input : m_settings.SelectedOutpoints()) {
            const auto coin =
                std::ranges::find_if(m_vault_coins, [&](const interfaces::VaultCoin& vault_coin) {
                    return vault_coin.txid == input.hash && vault_coin.vout == input.n;
                });
            const std::string vault = coin == m_vault_coins.end() ? "" : coin->program_hex;
            if (common && *common != vault) return false;
            common = vault;
        }
        m_vault = common.value_or("");
        return true;
    }

    bool NeedsOtherSigners() const
    {
        if (m_vault.empty()) return false;
        const std::vector<interfaces::VaultSummary> vaults = m_wallet.listVaults();
        const auto vault = std::ranges::find(vaults, m_vault, &interfaces::VaultSummary::program_hex);
        if (vault == vaults.end()) return false;
        // With two signatures required and one local signer, 1 < 2 leads to a vault payment. With
        // two local signers, 2 < 2 is false and the wallet drafts an ordinary transaction.
        return std::ranges::count(vault->signers, true, &interfaces::VaultSigner::is_local) < vault->required;
    }

    void DraftVaultPayment()
    {
        // A rate the user has set stands. Otherwise the estimate is written into the settings, so
        // that createVaultPayment() gets a definite rate.
        if (!m_settings.m_fee_rate) {
            m_settings.m_fee_rate = CFeeRatePerKvB{EstimateFee(m_wallet, m_settings).per_kvb};
        }
        const auto payment = m_wallet.createVaultPayment(m_wanted, m_settings);
        if (payment) {
            m_draft.vault_payment = QString::fromStdString(*payment);
            // Whoever sends it in the end may have another wallet.
            StoreLabels(m_wallet, m_draft.recipients);
        } else {
            m_draft.failure = Text(OutcomeErrorText(payment));
        }
    }

    void DraftTransaction()
    {
        // A negative position means that there is no change; ShowPaidAmounts() tests for that. A
        // wallet without private keys is asked for an unsigned transaction.
        int change_position = -1;
        const auto transaction = m_wallet.createTransaction(
            m_wanted, m_settings, /*sign=*/!m_wallet.privateKeysDisabled(), change_position, m_draft.fee);
        if (!transaction) {
            m_draft.failure = Text(OutcomeErrorText(transaction));
            // The untranslated text is compared, because the translated one depends on the user's
            // language. With coins chosen by hand the explanations would not fit, as they are
            // about coins the wallet picks itself.
            if (OutcomeErrorText(transaction).untranslated == "Insufficient funds" &&
                !m_settings.HasSelected()) {
                ExplainLack();
            }
            if (m_wallet.privateKeysDisabled()) {
                m_draft.failure += "\n" + WalletModel::tr("This wallet only watches its coins. Pay from the "
                                                          "wallet that has their keys.");
            }
            return;
        }
        m_draft.transaction = *transaction;
        ShowPaidAmounts(change_position);
    }

    // The balance may seem to suffice.
    void ExplainLack()
    {
        const auto explain = [this](const QString& reason) { m_draft.failure += "\n" + reason; };
        if (!m_vault_coins.empty()) {
            explain(
                WalletModel::tr("Coins in a vault have to be chosen by hand: switch on coin control in the "
                                "options and use \"Inputs…\"."));
        }
        // The sum leaves out the fee. If it already exceeds the balance, the first message says
        // enough and no further reason is added.
        CAmount wanted = 0;
        for (const wallet::SpendRecipient& recipient : m_wanted) wanted += recipient.amount;
        const CAmount balance = m_wallet.getBalances().trusted;
        if (wanted > balance) return;
        std::vector<COutPoint> locked;
        m_wallet.listLockedCoins(locked);
        if (!locked.empty()) {
            explain(
                WalletModel::tr("Some coins are locked. To free them, switch on coin control in the options, "
                                "use \"Inputs…\" and right-click them."));
            return;
        }
        // The remaining cases: if less is available than the balance shows, some coins cannot be
        // used now. If all of it is available, as with a balance of 100,000 and a wish for 99,900,
        // the fee is what does not fit.
        if (m_wallet.getAvailableBalance(m_settings) < balance) {
            explain(WalletModel::tr(
                "Only a part of the balance can be paid now. What is left over from a payment whose fee was "
                "raised waits for the next block. Coins that cost more than they bring are left out."));
        } else {
            explain(WalletModel::tr("The fee comes on top of the amount, unless you tick \"Subtract fee from "
                                    "amount\"."));
        }
    }

    // Who pays the fee gets less than was asked for. The change stands in one piece among the recipients, and
    // may go to one of their addresses.
    void ShowPaidAmounts(int change_position)
    {
        // A copy, since the change is cut out of it below while the transaction itself has to keep
        // its outputs.
        std::vector<CTxOut> paid = m_draft.transaction->vout;
        if (change_position >= 0) {
            const auto change = paid.begin() + change_position;
            TxDestination owner;
            DestinationFromScript(change->scriptPubKey, owner);
            // Change counts as new when its address is not in the wallet's address book. Only the
            // first piece is looked up, and a wallet without private keys leaves the flag unset.
            m_draft.has_new_change =
                !m_wallet.privateKeysDisabled() && !m_wallet.getAddress(owner, nullptr, nullptr, nullptr);
            // What exceeds the number of recipients is change. With four outputs, two recipients
            // and change at position 1, 4 - 2 = 2 outputs are erased from there, and outputs 0 and
            // 3 remain for recipients 0 and 1.
            paid.erase(change, change + (paid.size() - m_wanted.size()));
        }
        // If 50,000 were asked for and a fee of 300 is subtracted, the draft now says 49,700. A
        // missing output makes at() throw instead of reading past the end.
        for (size_t i = 0; i < m_wanted.size(); ++i) m_draft.recipients[i].amount = paid.at(i).nValue;
    }

    interfaces::Wallet& m_wallet;
    // Changed on the way: Run() may forbid further inputs, and DraftVaultPayment() may fill in the
    // fee rate.
    wallet::CoinControlSettings m_settings;
    std::vector<wallet::SpendRecipient> m_wanted;
    std::vector<interfaces::VaultCoin> m_vault_coins;
    std::string m_vault; // whose coins were chosen; empty for others
    PaymentDraft m_draft;
};

// Whether mempool or chain have the transaction.
bool IsTaken(interfaces::Wallet& wallet, const uint256& txid)
{
    interfaces::WalletTxStatus status;
    std::vector<std::pair<std::string, std::string>> order_form;
    bool in_mempool = false;
    int height = 0;
    wallet.getWalletTxDetails(txid, status, order_form, in_mempool, height);
    return in_mempool || status.is_in_main_chain;
}

bool AllCoinsAreThere(interfaces::Wallet& wallet, const CTransaction& transaction)
{
    std::vector<COutPoint> inputs;
    for (const CTxIn& input : transaction.vin) inputs.push_back(input.prevout);
    // The answers are matched to the inputs by position: coins[i] describes inputs[i].
    const std::vector<interfaces::OwnedOutput> coins = wallet.getCoins(inputs);
    for (size_t i = 0; i < coins.size(); ++i) {
        if (coins[i].depth_in_main_chain < 0 || coins[i].is_spent) return false;
        // Change goes with its payment when another one has replaced that since.
        if (coins[i].depth_in_main_chain == 0 && !IsTaken(wallet, inputs[i].hash)) return false;
    }
    return true;
}

// Empty when nothing has to be told.
QString NoticeOf(interfaces::Wallet& wallet, const uint256& txid)
{
    if (IsTaken(wallet, txid)) return {};
    // Asked only after the mempool and the chain, so a payment that got there by another way
    // brings no notice even with broadcasting off.
    if (!g_process_args.OptionBool("-walletbroadcast", true)) {
        return WalletModel::tr(
            "The payment is saved, but this node sends no payments (-blocksonly or -walletbroadcast=0). It "
            "goes out after a start without that option: do not pay again before you have given it up.");
    }
    return WalletModel::tr(
               "The payment is saved, but the network has not taken it yet. %1 tries again by itself.")
        .arg(PRODUCT_NAME);
}

struct SendResult {
    QString failure{};
    QString notice{};
    uint256 txid{};
};

// Needs a draft that holds a transaction; one with a failure or a vault payment has none. A
// failure returned here means that nothing was committed, while a notice belongs to a payment that
// is saved.
SendResult Send(interfaces::Wallet& wallet, const PaymentDraft& draft)
{
    if (!AllCoinsAreThere(wallet, *draft.transaction)) {
        return {.failure =
                    WalletModel::tr("Some of these coins were spent in the meantime. Nothing was sent. "
                                    "Please try again.")};
    }
    std::vector<std::pair<std::string, std::string>> order_form;
    for (const SendCoinsRecipient& recipient : draft.recipients) {
        if (!recipient.message.isEmpty()) order_form.emplace_back("Message", recipient.message.toStdString());
    }
    try {
        wallet.commitTransaction(draft.transaction, {}, std::move(order_form));
    } catch (const std::exception& error) {
        return {.failure = WalletModel::tr("The payment could not be saved and was not sent: %1")
                               .arg(QString::fromUtf8(error.what()))};
    }
    // Comes after the commit, so that a payment that could not be saved leaves no labels behind.
    StoreLabels(wallet, draft.recipients);
    return {.notice = NoticeOf(wallet, draft.transaction->GetHash())};
}

QString Lines(const std::vector<bilingual_str>& texts)
{
    QStringList lines;
    for (const bilingual_str& text : texts) lines << Text(text);
    return lines.join('\n');
}

FeeIncrease DraftIncrease(interfaces::Wallet& wallet, const uint256& txid)
{
    FeeIncrease increase;
    increase.txid = txid;
    std::vector<bilingual_str> errors;
    // Signing is tried only when the replacement could be created, so the failure text names the
    // first step that went wrong.
    if (!wallet.createBumpTransaction(txid, wallet::CoinControlSettings{}, errors, increase.old_fee,
                                      increase.new_fee, increase.transaction)) {
        increase.failure = Lines(errors);
    } else if (!wallet.signBumpTransaction(increase.transaction)) {
        increase.failure = WalletModel::tr("The new transaction could not be signed.");
    }
    // A payment without change may need another coin for the higher fee.
    const TransactionRef old = wallet.getTx(txid);
    // One output before and two now means that change was added. Without the old transaction there
    // is nothing to compare, and the flag stays false.
    increase.has_new_change = old && increase.transaction.vout.size() > old->vout.size();
    return increase;
}

SendResult SendIncrease(interfaces::Wallet& wallet, FeeIncrease& increase)
{
    SendResult result;
    std::vector<bilingual_str> errors;
    // Moves the transaction out of the increase, which can therefore be sent once. Texts that come
    // with a successful commit are shown as a notice, not as a failure.
    const bool sent =
        wallet.commitBumpTransaction(increase.txid, std::move(increase.transaction), errors, result.txid);
    (sent ? result.notice : result.failure) = Lines(errors);
    return result;
}

} // namespace

void WalletModel::estimateFee(QObject* receiver, wallet::CoinControlSettings settings,
                              std::function<void(const FeeEstimate& estimate)> done)
{
    const auto estimate = std::make_shared<FeeEstimate>();
    run(
        receiver,
        [estimate, settings = std::move(settings)](interfaces::Wallet& wallet) {
            *estimate = EstimateFee(wallet, settings);
        },
        [estimate, done = std::move(done)](const QString&) { done(*estimate); });
}

void WalletModel::draftPayment(QObject* receiver, std::vector<SendCoinsRecipient> recipients,
                               wallet::CoinControlSettings settings,
                               std::function<void(const PaymentDraft& draft)> done)
{
    const auto draft = std::make_shared<PaymentDraft>();
    run(
        receiver,
        [=](interfaces::Wallet& wallet) {
            *draft = PaymentDrafting{wallet, recipients, settings}.Run();
        },
        [draft, done = std::move(done)](const QString& failure) {
            // The whole draft is cleared first, so that the failure does not come along with parts
            // of a payment.
            if (!failure.isEmpty()) {
                *draft = {};
                draft->failure = failure;
            }
            done(*draft);
        });
}

void WalletModel::sendPayment(QObject* receiver, PaymentDraft draft,
                              std::function<void(const QString& failure, const QString& notice)> done)
{
    const auto result = std::make_shared<SendResult>();
    run(
        receiver,
        [result, draft = std::move(draft)](interfaces::Wallet& wallet) { *result = Send(wallet, draft); },
        [result, done = std::move(done)](const QString& failure) {
            // A failure reported by run() goes before the one from Send(), whose result may not
            // have been filled in then.
            done(failure.isEmpty() ? result->failure : failure, result->notice);
        });
}

void WalletModel::draftFeeIncrease(QObject* receiver, const uint256& txid,
                                   std::function<void(const FeeIncrease& increase)> done)
{
    const auto increase = std::make_shared<FeeIncrease>();
    run(
        receiver, [increase, txid](interfaces::Wallet& wallet) { *increase = DraftIncrease(wallet, txid); },
        [increase, done = std::move(done)](const QString& failure) {
            if (!failure.isEmpty()) increase->failure = failure;
            done(*increase);
        });
}

void WalletModel::sendFeeIncrease(
    QObject* receiver, FeeIncrease increase,
    std::function<void(const QString& failure, const QString& notice, const uint256& txid)> done)
{
    // The captures of a lambda are const unless it is mutable, yet SendIncrease() moves the
    // transaction out. Behind the shared pointer the increase can still be changed.
    const auto prepared = std::make_shared<FeeIncrease>(std::move(increase));
    const auto result = std::make_shared<SendResult>();
    run(
        receiver, [=](interfaces::Wallet& wallet) { *result = SendIncrease(wallet, *prepared); },
        [result, done = std::move(done)](const QString& failure) {
            done(failure.isEmpty() ? result->failure : failure, result->notice, result->txid);
        });
}
