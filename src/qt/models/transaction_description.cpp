/*
 * Writes an HTML page about one wallet transaction. The constructor of Description reads the
 * record and its status from the wallet, then Write() calls the sections in the order in which
 * they appear. They add to m_page, mostly through Line(), which leaves out empty values and limits
 * repeated captions. Which inputs and outputs count as the wallet's own in the amounts depends on
 * m_ownership, chosen by the watch-only flag. DescribeTransaction() makes a new object for each
 * page.
 */
#include "qt/models/transaction_description.h"

#include "address/address_text.h"
#include "qt/models/transaction_rows.h"
#include "qt/support/text_formatters.h"
#include "script/p2qr_scripts.h"
#include "wallet/interface/wallet_interface.h"

#include <QCoreApplication>

#include <algorithm>
#include <cstddef>
#include <map>
#include <utility>
#include <variant>
#include <vector>

namespace {

// Meant for a single page: m_page and m_line_counts grow with each line and are not reset, so a
// second Write() would append to the first.
class Description
{
    // Gives tr() to a class that is no QObject, with TransactionDescription as the context for
    // translators.
    Q_DECLARE_TR_FUNCTIONS(TransactionDescription)

public:
    Description(interfaces::Wallet& wallet, const uint256& txid, int output_index, QuorvaneUnit unit,
                bool watch_only)
        : m_wallet{wallet}, m_txid{txid}, m_output_index{output_index}, m_unit{unit},
          m_ownership{watch_only ? wallet::ISMINE_WATCHED : wallet::ISMINE_SPENDABLE}
    {
        // The call fills the members passed to it along with the record. The count below needs the
        // finished record, so it cannot move into the initializer list.
        m_record = wallet.getWalletTxDetails(m_txid, m_status, m_order_form, m_in_mempool, m_height);
        m_own_inputs = std::ranges::count(m_record.txin_is_mine, m_ownership);
    }

    QString Write()
    {
        // The sections use the transaction without a check of their own, so a record without one
        // must end here, with an empty page.
        if (!m_record.tx) return {};
        WriteState();
        WriteParties();
        WriteLocks();
        WriteAmounts();
        WriteWords();
        WriteIds();
        return m_page;
    }

private:
    // `value` is markup. Strangers can pay a million outputs at once: of each kind only the first ones are
    // shown.
    void Line(const QString& caption, const QString& value)
    {
        constexpr int MAX_LINES = 1'000;
        // An empty value returns before it is counted. For each caption, calls 1 to 1000 write
        // their value, call 1001 writes the ellipsis, and later ones write nothing.
        if (value.isEmpty() || ++m_line_counts[caption] > MAX_LINES + 1) return;
        m_page += "<b>" + caption + ":</b> " + (m_line_counts[caption] > MAX_LINES ? "…" : value) + "<br>";
    }
    QString Amount(CAmount amount) const
    {
        return QuorvaneUnits::FormatAmountHtmlWithUnit(m_unit, amount, /*plus=*/true);
    }
    // Takes plain text and escapes it, so text that is already markup must not be passed in.
    static QString Fixed(const QString& text) { return "<code>" + GUIUtil::EscapeHtml(text) + "</code>"; }

    void WriteState()
    {
        Line(tr("Status"), StatusText());
        // The positive depth limits the hint to mined coins whose block is in the main chain. It
        // has no caption, so it bypasses Line().
        if (m_status.is_coinbase && m_status.blocks_to_maturity > 0 && m_status.depth_in_main_chain > 0) {
            m_page += tr("Mined coins can be spent after 100 more blocks. %n block(s) to go.", nullptr,
                         m_status.blocks_to_maturity) +
                      "<br>";
        }
        Line(tr("Date"), GUIUtil::DateTimeTextFromSeconds(m_record.time));
        if (m_record.is_coinbase) Line(tr("Source"), tr("mined"));
    }
    // The order of the tests matters. Given up and replaced come before the confirmations and the
    // memory pool, so those later texts are reached only when neither applies.
    QString StatusText() const
    {
        const int depth = m_status.depth_in_main_chain;
        if (m_status.is_abandoned) return tr("given up");
        // A negative depth counts the confirmations of the conflict: -3 is shown as 3
        // confirmations.
        if (depth < 0) {
            return tr("replaced: another transaction has spent the same coins (%n confirmation(s))", nullptr,
                      -depth);
        }
        if (IsReplaced(m_record, m_status)) {
            return tr("replaced: another transaction spends the same coins, and is not in a block yet");
        }
        if (depth > 0) {
            const QString text = tr("%n confirmation(s)", nullptr, depth);
            return depth < SAFE_DEPTH ? text : text + tr(", done");
        }
        if (m_in_mempool) return tr("not in a block yet, waiting in the memory pool");
        // Watched inputs count here too, whatever m_ownership is. The promise to send again is
        // made just for transactions with an input of the wallet's.
        const bool is_from_us = std::ranges::any_of(
            m_record.txin_is_mine, [](wallet::IsMineResult mine) { return mine != wallet::ISMINE_NO; });
        return is_from_us ? tr("not in a block yet, and not known to the network. It is sent again from time "
                               "to time.")
                          : tr("not in a block yet, and not known to the network.");
    }

    void WriteParties()
    {
        if (!m_record.is_coinbase) Line(tr("From"), SenderText());
        for (size_t i = 0; i < m_record.txout_address.size(); ++i) {
            if (IsReceiver(i)) Line(tr("To"), ReceiverText(i));
        }
    }
    // Looks at both kinds of ownership, not at m_ownership. One spendable input is enough for "own
    // address", even if others are watched or foreign.
    QString SenderText() const
    {
        const auto comes_from = [this](wallet::IsMineResult ownership) {
            return std::ranges::count(m_record.txin_is_mine, ownership) > 0;
        };
        if (comes_from(wallet::ISMINE_SPENDABLE)) return tr("own address");
        return comes_from(wallet::ISMINE_WATCHED) ? tr("watch-only") : tr("unknown");
    }
    // For money received that is the wallet, for money sent everyone but its change.
    bool IsReceiver(size_t output) const
    {
        // With an own input, outputs for a payment and for change give one line, for the payment.
        // Without own inputs, the lines are the outputs that match m_ownership.
        return m_own_inputs > 0 ? !m_record.txout_is_change[output]
                                : m_record.txout_is_mine[output] == m_ownership;
    }
    QString ReceiverText(size_t output) const
    {
        const TxDestination& destination = m_record.txout_address[output];
        const QString address = QString::fromStdString(DestinationToAddress(destination));
        // An output without an address yields nothing, and Line() then drops it.
        if (address.isEmpty()) return {};
        QString text = Fixed(address);
        std::string label;
        if (m_wallet.getAddress(destination, &label, nullptr, nullptr) && !label.empty()) {
            // A label is free text, so control characters are removed and the rest is escaped
            // before it joins the markup.
            text += " " + GUIUtil::EscapeHtml(GUIUtil::WithoutControls(QString::fromStdString(label)));
        }
        if (const auto mine = m_record.txout_is_mine[output]; mine != wallet::ISMINE_NO) {
            text += " (" + (mine == wallet::ISMINE_SPENDABLE ? tr("own address") : tr("watch-only")) + ")";
        }
        const std::string& wrapped = m_record.txout_wrapped_address[output];
        if (!wrapped.empty())
            text += ", " + tr("mining address %1").arg(Fixed(QString::fromStdString(wrapped)));
        return text;
    }

    void WriteLocks()
    {
        // Looks at the outputs of everyone, change included, so a lock on coins sent to others is
        // shown as well.
        for (const TxDestination& destination : m_record.txout_address) {
            const auto* const locked = std::get_if<QuorvaneP2QRTimeLockDestination>(&destination);
            if (!locked) continue;
            const auto value = locked->descriptor.lock_value;
            // The lock type decides whether the same number is read as a block height or as
            // seconds since the epoch.
            Line(tr("Locked"), locked->descriptor.lock_type == P2QRTimeLockDescriptor::LOCK_HEIGHT
                                   ? tr("cannot be spent before block %1").arg(value)
                                   : tr("cannot be spent before %1")
                                         .arg(GUIUtil::DateTimeTextFromSeconds(static_cast<int64_t>(value))));
        }
    }

    // Debits are kept negative, so sums need no subtraction. Paying 60 from an input of 100 with
    // 39 in change gives credit 39, debit -100 and a net amount of -61.
    void WriteAmounts()
    {
        std::vector<CAmount> credits;
        for (size_t i = 0; i < m_record.tx->vout.size(); ++i) {
            if (m_record.txout_is_mine[i] == m_ownership) credits.push_back(m_record.tx->vout[i].nValue);
        }
        std::vector<CAmount> debits;
        for (size_t i = 0; i < m_record.txin_is_mine.size(); ++i) {
            if (m_record.txin_is_mine[i] == m_ownership) debits.push_back(-m_record.txin_amount[i]);
        }
        const CAmount credit = WriteSums(credits, tr("Credit"), tr("Total credit"));
        const CAmount debit = WriteSums(debits, tr("Debit"), tr("Total debit"));
        // The fee can be told only if each input is the wallet's, since the debit leaves out the
        // others. From an input of 100 and outputs of 60 and 39 it is -100 + 99 = -1, shown as
        // negative. The first test keeps out a record without inputs, where 0 would equal 0.
        if (m_own_inputs > 0 && m_own_inputs == std::ssize(m_record.txin_is_mine)) {
            CAmount fee = debit;
            for (const CTxOut& output : m_record.tx->vout) fee += output.nValue;
            Line(tr("Transaction fee"), Amount(fee));
        }
        Line(tr("Net amount"), Amount(credit + debit));
    }
    // A total line appears from two nonzero amounts on, as for one it would say the same again.
    // The sum also covers amounts whose lines Line() has cut off.
    CAmount WriteSums(const std::vector<CAmount>& amounts, const QString& caption,
                      const QString& total_caption)
    {
        CAmount total = 0;
        int lines = 0;
        for (const CAmount amount : amounts) {
            if (amount == 0) continue;
            total += amount;
            ++lines;
            Line(caption, Amount(amount));
        }
        if (lines > 1) Line(total_caption, Amount(total));
        return total;
    }

    void WriteWords()
    {
        // These texts are free words, so they are escaped before they reach the page.
        const auto words = [](const std::string& text) {
            return GUIUtil::EscapeHtml(text, /*multi_line=*/true);
        };
        for (const auto& [name, value] : m_order_form) {
            if (name == "Message") Line(tr("Message"), words(value));
        }
        // Both entries appear under the same caption, the one for "comment" first.
        for (const char* const key : {"comment", "to"}) {
            if (const auto entry = m_record.value_map.find(key); entry != m_record.value_map.end()) {
                Line(tr("Comment"), words(entry->second));
            }
        }
    }

    void WriteIds()
    {
        const std::pair<const char*, QString> links[]{{"replaces_txid", tr("Replaces")},
                                                      {"replaced_by_txid", tr("Replaced by")}};
        for (const auto& [key, caption] : links) {
            if (const auto entry = m_record.value_map.find(key); entry != m_record.value_map.end()) {
                Line(caption, Fixed(QString::fromStdString(entry->second)));
            }
        }
        Line(tr("Transaction ID"), Fixed(QString::fromStdString(m_txid.ToString())));
        Line(tr("Size"), tr("%n byte(s)", nullptr, static_cast<int>(m_record.tx->total_size)));
        // A negative index means that the page is not about a particular output.
        if (m_output_index >= 0) Line(tr("Output index"), QString::number(m_output_index));
    }

    // Held by reference, so the wallet must outlive this object.
    interfaces::Wallet& m_wallet;
    const uint256 m_txid;
    const int m_output_index;
    const QuorvaneUnit m_unit;
    const wallet::IsMineResult m_ownership; // of the money that the row is about
    interfaces::WalletTxRecord m_record;
    interfaces::WalletTxStatus m_status;
    std::vector<std::pair<std::string, std::string>> m_order_form;
    bool m_in_mempool{false};
    int m_height{0};
    // More than zero means that the wallet sent money. IsReceiver() and the fee both depend on it.
    std::ptrdiff_t m_own_inputs{0};
    QString m_page;
    std::map<QString, int> m_line_counts;
};

} // namespace

QString DescribeTransaction(interfaces::Wallet& wallet, const uint256& txid, int output_index,
                            QuorvaneUnit unit, bool watch_only)
{
    return Description{wallet, txid, output_index, unit, watch_only}.Write();
}
