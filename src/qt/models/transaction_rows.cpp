#include "qt/models/transaction_rows.h"

#include "address/address_text.h"
#include "consensus/limits.h"

#include <algorithm>

namespace {

using Model = TransactionTableModel;

bool IsOwn(wallet::IsMineResult ownership) { return ownership != wallet::ISMINE_NO; }
bool IsSpendable(wallet::IsMineResult ownership) { return ownership & wallet::ISMINE_SPENDABLE; }

QString AddressOf(const interfaces::WalletTxRecord& record, size_t output)
{
    return QString::fromStdString(DestinationToAddress(record.txout_address[output]));
}

Model::RowState StateForDepth(int depth)
{
    if (depth == 0) return Model::Unconfirmed;
    return depth < SAFE_DEPTH ? Model::Confirming : Model::Confirmed;
}

Model::RowState StateOf(const interfaces::WalletTxRecord& record, const interfaces::WalletTxStatus& status)
{
    if (status.is_abandoned) return Model::Abandoned;
    if (status.depth_in_main_chain < 0) return Model::Conflicted;
    // Before a block decides it, too: people would think that they pay twice.
    if (status.depth_in_main_chain == 0 && record.value_map.contains("replaced_by_txid"))
        return Model::Conflicted;
    if (status.is_coinbase && status.blocks_to_maturity > 0) return Model::Immature;
    return StateForDepth(status.depth_in_main_chain);
}

class RowMaker
{
public:
    RowMaker(const interfaces::WalletTxRecord& record, const interfaces::WalletTxStatus& status)
        : m_record{record}
    {
        m_common.txid = record.tx->GetHash();
        m_common.date = QDateTime::fromSecsSinceEpoch(record.time);
        m_common.watch_only = std::ranges::none_of(record.txin_is_mine, IsSpendable) &&
                              std::ranges::none_of(record.txout_is_mine, IsSpendable);
        m_common.state = StateOf(record, status);
        m_common.depth = status.depth_in_main_chain;
        m_common.block_height = status.block_height;
        m_common.blocks_to_maturity = status.blocks_to_maturity;
    }

    std::vector<TransactionRow> Run()
    {
        const bool any_input = std::ranges::any_of(m_record.txin_is_mine, IsOwn);
        if (!any_input) {
            AddReceived();
        } else if (!std::ranges::all_of(m_record.txin_is_mine, IsOwn)) {
            Add(Model::Other, -1, Change());
        } else if (std::ranges::all_of(m_record.txout_is_mine, IsOwn)) {
            AddToSelf();
        } else {
            AddSent();
        }
        return std::move(m_rows);
    }

private:
    // An immature coinbase counts as no credit yet.
    CAmount Change() const
    {
        CAmount credit = 0;
        for (size_t i = 0; i < m_record.tx->vout.size(); ++i) {
            if (IsOwn(m_record.txout_is_mine[i])) credit += m_record.tx->vout[i].nValue;
        }
        return credit - m_record.debit;
    }
    CAmount Fee() const
    {
        CAmount paid = 0;
        for (const CTxOut& output : m_record.tx->vout) paid += output.nValue;
        return m_record.debit - paid;
    }

    void Add(Model::RowType type, int output, CAmount amount, const QString& address = {})
    {
        TransactionRow row = m_common;
        row.type = type;
        row.output_index = output;
        row.amount = amount;
        row.address = address;
        m_rows.push_back(std::move(row));
    }
    void AddReceived()
    {
        for (size_t i = 0; i < m_record.tx->vout.size(); ++i) {
            if (!IsOwn(m_record.txout_is_mine[i])) continue;
            Add(m_record.is_coinbase ? Model::Mined : Model::Received, static_cast<int>(i),
                m_record.tx->vout[i].nValue, AddressOf(m_record, i));
        }
    }
    void AddSent()
    {
        CAmount fee = Fee(); // in the first row
        for (size_t i = 0; i < m_record.tx->vout.size(); ++i) {
            if (IsOwn(m_record.txout_is_mine[i])) continue;
            Add(Model::Sent, static_cast<int>(i), -m_record.tx->vout[i].nValue - fee, AddressOf(m_record, i));
            fee = 0;
        }
    }
    void AddToSelf()
    {
        const auto receiver = std::ranges::find(m_record.txout_is_change, false);
        const size_t output = receiver - m_record.txout_is_change.begin();
        Add(Model::ToSelf, -1, -Fee(),
            output < m_record.txout_address.size() ? AddressOf(m_record, output) : QString{});
    }

    const interfaces::WalletTxRecord& m_record;
    TransactionRow m_common;
    std::vector<TransactionRow> m_rows;
};

} // namespace

std::vector<TransactionRow> MakeTransactionRows(const interfaces::WalletTxRecord& record,
                                                const interfaces::WalletTxStatus& status)
{
    return RowMaker{record, status}.Run();
}

bool IsLess(const TransactionRow& first, const TransactionRow& second, int column)
{
    switch (column) {
    case TransactionTableModel::State: return first.depth < second.depth;
    case TransactionTableModel::WatchOnly: return first.watch_only < second.watch_only;
    case TransactionTableModel::Type: return first.type < second.type;
    case TransactionTableModel::Amount: return first.amount < second.amount;
    default:
        if (first.date != second.date) return first.date < second.date;
        return first.depth > second.depth; // of one second, what lies deeper came earlier
    }
}

bool UpdateDepth(TransactionRow& row, int tip_height)
{
    if (row.depth <= 0 || row.block_height > tip_height) return false;
    const int depth = tip_height - row.block_height + 1;
    if (depth == row.depth) return false;
    row.depth = depth;
    if (row.state == Model::Immature) {
        row.blocks_to_maturity = std::max(0, COINBASE_MATURITY + 1 - depth);
        if (row.blocks_to_maturity > 0) return true;
    }
    row.state = StateForDepth(depth);
    return true;
}
