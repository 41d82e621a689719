#pragma once

#include "qt/models/transaction_table_model.h"
#include "script/p2qr_scripts.h"
#include "wallet/interface/wallet_interface.h"

#include <QDateTime>
#include <QString>

#include <optional>
#include <vector>

// So many confirmations make a payment count as done.
inline constexpr int SAFE_DEPTH = 6;

// One payment in or out, as the history shows it.
struct TransactionRow {
    uint256 txid;
    int output_index{-1}; // -1 for rows that stand for the whole transaction
    TransactionTableModel::RowType type{TransactionTableModel::Other};
    QString address;
    CAmount amount{0};      // fees included
    bool watch_only{false}; // money that the wallet cannot spend alone
    std::optional<P2QRTimeLockDescriptor> time_lock; // of the address to which it came
    bool is_locked{false};                           // by that
    QDateTime date;

    TransactionTableModel::RowState state{TransactionTableModel::Unconfirmed};
    int depth{0};
    int block_height{0};
    int blocks_to_maturity{0};

    friend bool operator==(const TransactionRow&, const TransactionRow&) = default;
};

// Whether another transaction has taken its place, or is about to.
bool IsReplaced(const interfaces::WalletTxRecord& record, const interfaces::WalletTxStatus& status);

// Their amounts add up to what the transaction changes in the wallet: those of its own money to its own
// balance, those of watched money to the watched one. None for one that concerns nobody here.
std::vector<TransactionRow> MakeTransactionRows(const interfaces::WalletTxRecord& record,
                                                const interfaces::WalletTxStatus& status);

// By the value that a column shows; not for labels.
bool IsLess(const TransactionRow& first, const TransactionRow& second, int column);

// With a new tip. False when nothing changes; a block that is taken back is told by the wallet.
bool UpdateDepth(TransactionRow& row, int tip_height);

// Whether the wallet may say now that a closed time lock is open; after a reorganisation, also the other way
// round.
bool MayHaveTurned(const TransactionRow& row, int tip_height);
