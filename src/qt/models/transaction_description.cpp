#include "qt/models/transaction_description.h"

#include "address/address_text.h"
#include "qt/models/transaction_rows.h"
#include "qt/support/text_formatters.h"
#include "script/p2qr_scripts.h"
#include "wallet/interface/wallet_interface.h"

#include <QCoreApplication>

#include <algorithm>
#include <map>
#include <utility>
#include <variant>
#include <vector>

namespace {

class Description
{
    Q_DECLARE_TR_FUNCTIONS(TransactionDescription)

public:
    Description(interfaces::Wallet& wallet, const uint256& txid, int output_index, QuorvaneUnit unit)
        : m_wallet{wallet}, m_txid{txid}, m_output_index{output_index}, m_unit{unit}
    {
        m_record = wallet.getWalletTxDetails(txid, m_status, m_order_form, m_in_mempool, m_height);
        if (!m_record.tx) return;
        m_any_input_is_own = std::ranges::any_of(m_record.txin_is_mine, IsOwn);
        m_all_inputs_are_own = std::ranges::all_of(m_record.txin_is_mine, IsOwn);
    }

    QString Write()
    {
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
    static bool IsOwn(wallet::IsMineResult ownership) { return ownership != wallet::ISMINE_NO; }

    // `value` is markup.
    void Line(const QString& caption, const QString& value)
    {
        if (!value.isEmpty()) m_page += "<b>" + caption + ":</b> " + value + "<br>";
    }
    QString Amount(CAmount amount) const
    {
        return QuorvaneUnits::FormatAmountHtmlWithUnit(m_unit, amount, /*plus=*/true);
    }
    static QString Fixed(const QString& text) { return "<code>" + GUIUtil::EscapeHtml(text) + "</code>"; }

    void WriteState()
    {
        Line(tr("Status"), StatusText());
        if (m_status.is_coinbase && m_status.blocks_to_maturity > 0 && m_status.depth_in_main_chain > 0) {
            m_page += tr("Mined coins can be spent after 100 more blocks. %n block(s) to go.", nullptr,
                         m_status.blocks_to_maturity) +
                      "<br>";
        }
        Line(tr("Date"), GUIUtil::DateTimeTextFromSeconds(m_record.time));
        if (m_record.is_coinbase) Line(tr("Source"), tr("mined"));
    }
    QString StatusText() const
    {
        const int depth = m_status.depth_in_main_chain;
        if (depth < 0) {
            return tr("replaced: another transaction has spent the same coins (%n confirmation(s))", nullptr,
                      -depth);
        }
        if (m_status.is_abandoned) return tr("given up");
        if (depth > 0) {
            const QString text = tr("%n confirmation(s)", nullptr, depth);
            return depth < SAFE_DEPTH ? text : text + tr(", done");
        }
        if (m_in_mempool) return tr("not in a block yet, waiting in the memory pool");
        return tr("not in a block yet, and not known to the network. It is sent again from time to time.");
    }

    void WriteParties()
    {
        if (!m_record.is_coinbase) Line(tr("From"), m_any_input_is_own ? tr("own address") : tr("unknown"));
        for (size_t i = 0; i < m_record.txout_address.size(); ++i) {
            if (IsReceiver(i)) Line(tr("To"), ReceiverText(i));
        }
    }
    // For money received that is the wallet, for money sent everyone but its change.
    bool IsReceiver(size_t output) const
    {
        return m_any_input_is_own ? !m_record.txout_is_change[output] : IsOwn(m_record.txout_is_mine[output]);
    }
    QString ReceiverText(size_t output) const
    {
        const TxDestination& destination = m_record.txout_address[output];
        const QString address = QString::fromStdString(DestinationToAddress(destination));
        if (address.isEmpty()) return {};
        QString text = Fixed(address);
        std::string label;
        if (m_wallet.getAddress(destination, &label, nullptr, nullptr) && !label.empty()) {
            text += " " + GUIUtil::EscapeHtml(GUIUtil::WithoutControls(QString::fromStdString(label)));
        }
        if (IsOwn(m_record.txout_is_mine[output])) {
            text += " (" + (m_wallet.isSpendable(destination) ? tr("own address") : tr("watch-only")) + ")";
        }
        const std::string& wrapped = m_record.txout_wrapped_address[output];
        if (!wrapped.empty())
            text += ", " + tr("mining address %1").arg(Fixed(QString::fromStdString(wrapped)));
        return text;
    }

    void WriteLocks()
    {
        for (const TxDestination& destination : m_record.txout_address) {
            const auto* const locked = std::get_if<QuorvaneP2QRTimeLockDestination>(&destination);
            if (!locked) continue;
            const auto value = locked->descriptor.lock_value;
            Line(tr("Locked"), locked->descriptor.lock_type == P2QRTimeLockDescriptor::LOCK_HEIGHT
                                   ? tr("cannot be spent before block %1").arg(value)
                                   : tr("cannot be spent before %1")
                                         .arg(GUIUtil::DateTimeTextFromSeconds(static_cast<int64_t>(value))));
        }
    }

    void WriteAmounts()
    {
        std::vector<CAmount> credits;
        for (const CTxOut& output : m_record.tx->vout) {
            credits.push_back(m_wallet.getCredit(output, wallet::OWNED_ANYHOW));
        }
        std::vector<CAmount> debits;
        for (const CTxIn& input : m_record.tx->vin) {
            debits.push_back(-m_wallet.getDebit(input, wallet::OWNED_ANYHOW));
        }
        const CAmount credit = WriteSums(credits, tr("Credit"), tr("Total credit"));
        const CAmount debit = WriteSums(debits, tr("Debit"), tr("Total debit"));
        if (m_any_input_is_own && m_all_inputs_are_own) {
            CAmount fee = debit;
            for (const CTxOut& output : m_record.tx->vout) fee += output.nValue;
            Line(tr("Transaction fee"), Amount(fee));
        }
        Line(tr("Net amount"), Amount(credit + debit));
    }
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
        const auto words = [](const std::string& text) {
            return GUIUtil::EscapeHtml(text, /*multi_line=*/true);
        };
        for (const auto& [name, value] : m_order_form) {
            if (name == "Message") Line(tr("Message"), words(value));
        }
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
        Line(tr("Size"), tr("%n byte(s)", nullptr,
                            static_cast<int>(GetSerializedSize(WithParams(WITH_WITNESS, *m_record.tx)))));
        if (m_output_index >= 0) Line(tr("Output index"), QString::number(m_output_index));
    }

    interfaces::Wallet& m_wallet;
    const uint256 m_txid;
    const int m_output_index;
    const QuorvaneUnit m_unit;
    interfaces::WalletTxRecord m_record;
    interfaces::WalletTxStatus m_status;
    std::vector<std::pair<std::string, std::string>> m_order_form;
    bool m_in_mempool{false};
    int m_height{0};
    bool m_any_input_is_own{false};
    bool m_all_inputs_are_own{false};
    QString m_page;
};

} // namespace

QString DescribeTransaction(interfaces::Wallet& wallet, const uint256& txid, int output_index,
                            QuorvaneUnit unit)
{
    return Description{wallet, txid, output_index, unit}.Write();
}
