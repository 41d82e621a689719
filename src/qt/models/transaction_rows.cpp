/*
 * Turns one wallet transaction into the rows of the history list, and keeps such rows up to date
 * as blocks arrive. MakeTransactionRows() runs a RowMaker twice, once for spendable and once for
 * watched money, and each run looks at who owns the inputs and outputs to choose the kind of rows.
 * UpdateDepth() later recounts confirmations from the tip height alone, without asking the wallet.
 * What it cannot settle, such as a time lock that opens, MayHaveTurned() points out, so that the
 * caller reads the transaction again.
 */
#include "qt/models/transaction_rows.h"

#include "address/address_text.h"
#include "consensus/limits.h"

#include <algorithm>
#include <iterator>
#include <variant>

namespace {

using Model = TransactionTableModel;

QString AddressOf(const interfaces::WalletTxRecord& record, size_t output)
{
    return QString::fromStdString(DestinationToAddress(record.txout_address[output]));
}

// Expects a depth of zero or more: a negative one would come out as Confirming. With SAFE_DEPTH at
// 6, depths 1 to 5 are Confirming and 6 is Confirmed.
Model::RowState StateForDepth(int depth)
{
    if (depth == 0) return Model::Unconfirmed;
    return depth < SAFE_DEPTH ? Model::Confirming : Model::Confirmed;
}

// Several of these can hold at once, so the order decides. Negative depths end at IsReplaced() at
// the latest, and StateForDepth() does not see them.
Model::RowState StateOf(const interfaces::WalletTxRecord& record, const interfaces::WalletTxStatus& status)
{
    if (status.is_abandoned) return Model::Abandoned;
    if (IsReplaced(record, status)) return Model::Conflicted;
    if (status.is_coinbase && status.blocks_to_maturity > 0) return Model::Immature;
    return StateForDepth(status.depth_in_main_chain);
}

// Makes the rows of the money that is owned in one way. All else is somebody else's.
class RowMaker
{
public:
    RowMaker(const interfaces::WalletTxRecord& record, const interfaces::WalletTxStatus& status,
             wallet::IsMineResult ownership)
        : m_record{record}, m_ownership{ownership}
    {
        m_common.txid = record.tx->GetHash();
        m_common.date = QDateTime::fromSecsSinceEpoch(record.time);
        m_common.watch_only = ownership == wallet::ISMINE_WATCHED;
        m_common.state = StateOf(record, status);
        m_common.depth = status.depth_in_main_chain;
        m_common.block_height = status.block_height;
        m_common.blocks_to_maturity = status.blocks_to_maturity;
    }

    std::vector<TransactionRow> Run()
    {
        // The inputs decide first. With none owned, money only came in. With some but not all
        // owned, others paid along, so one row carries the net change instead of blaming single
        // outputs on this wallet. With all owned, it depends on whether an output leaves.
        const auto own_inputs = std::ranges::count(m_record.txin_is_mine, m_ownership);
        if (own_inputs == 0) {
            AddReceived();
        } else if (own_inputs < std::ssize(m_record.txin_is_mine)) {
            Add(Model::Other, -1, Change());
        } else if (std::ranges::count(m_record.txout_is_mine, m_ownership) ==
                   std::ssize(m_record.txout_is_mine)) {
            AddToSelf();
        } else {
            AddSent();
        }
        // Moves the rows out, so a maker is good for one run.
        return std::move(m_rows);
    }

private:
    bool IsOwn(size_t output) const { return m_record.txout_is_mine[output] == m_ownership; }
    CAmount Debit() const
    {
        CAmount debit = 0;
        for (size_t i = 0; i < m_record.txin_amount.size(); ++i) {
            if (m_record.txin_is_mine[i] == m_ownership) debit += m_record.txin_amount[i];
        }
        return debit;
    }
    // An immature coinbase counts as no credit yet.
    CAmount Change() const
    {
        CAmount credit = 0;
        for (size_t i = 0; i < m_record.tx->vout.size(); ++i) {
            if (IsOwn(i)) credit += m_record.tx->vout[i].nValue;
        }
        return credit - Debit();
    }
    // Right only when all inputs are owned, as in the two branches that lead here; otherwise
    // Debit() would lack what others paid in.
    CAmount Fee() const
    {
        CAmount paid = 0;
        for (const CTxOut& output : m_record.tx->vout) paid += output.nValue;
        return Debit() - paid;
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
            if (!IsOwn(i)) continue;
            Add(m_record.is_coinbase ? Model::Mined : Model::Received, static_cast<int>(i),
                m_record.tx->vout[i].nValue, AddressOf(m_record, i));
            // The row that Add() has just put at the back; the reference holds only until the next
            // Add().
            TransactionRow& row = m_rows.back();
            const auto* const address =
                std::get_if<QuorvaneP2QRTimeLockDestination>(&m_record.txout_address[i]);
            if (address) row.time_lock = address->descriptor;
            if (!m_record.txout_is_locked[i]) continue;
            row.is_locked = true;
            // The comparison relies on the order of the RowState values, as CountsAsMoney() does
            // in the table.
            if (row.state >= Model::Confirming) row.state = Model::Immature;
        }
    }
    // Own outputs are skipped as change. With inputs of 10, outputs of 4 and 2 to others and 3
    // back, the fee is 1 and the rows are -5 and -2. Their sum of -7 is what Change() would give:
    // 3 - 10.
    void AddSent()
    {
        CAmount fee = Fee(); // in the first row
        for (size_t i = 0; i < m_record.tx->vout.size(); ++i) {
            if (IsOwn(i)) continue;
            Add(Model::Sent, static_cast<int>(i), -m_record.tx->vout[i].nValue - fee, AddressOf(m_record, i));
            fee = 0;
        }
    }
    void AddToSelf()
    {
        // If every output is change, the search ends past the last one, the index equals the size,
        // and the row goes without an address.
        const auto receiver = std::ranges::find(m_record.txout_is_change, false);
        const size_t output = receiver - m_record.txout_is_change.begin();
        Add(Model::ToSelf, -1, -Fee(),
            output < m_record.txout_address.size() ? AddressOf(m_record, output) : QString{});
    }

    const interfaces::WalletTxRecord& m_record;
    const wallet::IsMineResult m_ownership;
    TransactionRow m_common;
    std::vector<TransactionRow> m_rows;
};

} // namespace

bool IsReplaced(const interfaces::WalletTxRecord& record, const interfaces::WalletTxStatus& status)
{
    if (status.depth_in_main_chain != 0) return status.depth_in_main_chain < 0;
    // Before a block decides it, too: people would think that they pay twice, or are paid twice.
    return record.value_map.contains("replaced_by_txid") || status.has_rival_in_mempool;
}

std::vector<TransactionRow> MakeTransactionRows(const interfaces::WalletTxRecord& record,
                                                const interfaces::WalletTxStatus& status)
{
    // Spendable rows come first, watched ones after. The table compares old and new rows of a
    // transaction by position, so this order must stay the same from one call to the next.
    std::vector<TransactionRow> rows = RowMaker{record, status, wallet::ISMINE_SPENDABLE}.Run();
    std::ranges::move(RowMaker{record, status, wallet::ISMINE_WATCHED}.Run(), std::back_inserter(rows));
    return rows;
}

// Equal rows are not less either way, as sorting needs. Columns without a case of their own, Label
// among them, go by date.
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
    // Rows that are in no block stay as they are, and so do rows whose block lies above this tip,
    // for which the count would be zero or less.
    if (row.depth <= 0 || row.block_height > tip_height) return false;
    // The block itself is the first confirmation: a payment in block 100 has 6 at tip 105.
    const int depth = tip_height - row.block_height + 1;
    if (depth == row.depth) return false;
    row.depth = depth;
    // After a reorganisation a tip may be lower than the last one.
    if (row.type == Model::Mined) row.blocks_to_maturity = std::max(0, COINBASE_MATURITY + 1 - depth);
    // A lower tip can make a mature mined row immature again. A row that a closed time lock keeps
    // Immature stays so however deep it lies, since its opening shows only in a new reading from
    // the wallet.
    if (row.blocks_to_maturity > 0) {
        row.state = Model::Immature;
    } else if (row.state != Model::Immature || !row.is_locked) {
        row.state = StateForDepth(depth);
    }
    return true;
}

bool MayHaveTurned(const TransactionRow& row, int tip_height)
{
    if (!row.time_lock) return false;
    const uint64_t end = row.time_lock->lock_value;
    if (row.time_lock->lock_type == P2QRTimeLockDescriptor::LOCK_HEIGHT) {
        // The next block is what counts: a lock at 500 is open at tip 499. True when that
        // disagrees with is_locked, in either direction.
        return row.is_locked == (end <= static_cast<uint64_t>(tip_height) + 1);
    }
    // A block's time may be up to two hours ahead, and no reorganisation takes back a whole day.
    constexpr uint64_t HOUR = 60 * 60;
    const auto now = static_cast<uint64_t>(QDateTime::currentSecsSinceEpoch());
    // A closed lock is asked about from two hours before its end, an open one until a day after
    // it. Within these spans the answer is true at each call, even if nothing has turned.
    return row.is_locked ? end <= now + 2 * HOUR : end + 24 * HOUR > now;
}
