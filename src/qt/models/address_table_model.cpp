/*
 * Presents the wallet's address book as a two-column table, with the rows in m_entries and m_rows
 * mapping each address text to its row number. Wallet work is handed to WalletModel::run as a pair
 * of callbacks: the first calls the wallet and leaves its result in a shared object, the second
 * reads that result and updates the rows. Changes reported by the wallet arrive through
 * entryChanged. After the first load, rows change through store and forget, which keep the two
 * containers in step.
 */
#include "qt/models/address_table_model.h"

#include "address/address_text.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/text_formatters.h"
#include "script/p2qr_scripts.h"

#include <QGuiApplication>
#include <QPalette>

#include <memory>
#include <optional>
#include <utility>

namespace {

// The result is the key of m_rows. The first load, wallet events and new addresses form it here,
// so the same destination meets the same row.
QString AddressText(const TxDestination& destination)
{
    return QString::fromStdString(DestinationToAddress(destination));
}

QString RefusedWrite() { return AddressTableModel::tr("The wallet could not save this. Is the disk full?"); }

// Holds either a destination or the reason there is none; an empty failure means success.
struct NewAddress {
    TxDestination destination;
    QString failure;
};

// For P2QR the label goes along with the request for the destination. The other form asks for a
// signer address, hands out its wrapped address and needs a second wallet write to label it.
NewAddress MakeAddress(interfaces::Wallet& wallet, const std::string& label,
                       AddressTableModel::AddressForm form)
{
    if (form == AddressTableModel::P2QR) {
        const auto made = wallet.newDestination(OutputType::P2QR, label);
        if (!made) return {{}, QString::fromStdString(OutcomeErrorText(made).translated)};
        return {*made, {}};
    }
    const auto made = wallet.newP2QRSignerAddress(label);
    if (!made) return {{}, QString::fromStdString(OutcomeErrorText(made).translated)};
    const TxDestination wrapped = ParseAddress(made->wrapped_address);
    // An entry of its own: payments to it carry the label.
    if (!wallet.setAddressLabel(wrapped, label, wallet::AddressPurpose::RECEIVE)) return {{}, RefusedWrite()};
    return {wrapped, {}};
}

} // namespace

AddressTableModel::AddressTableModel(WalletModel* wallet_model)
    : QAbstractTableModel(wallet_model), m_wallet_model{wallet_model}
{
    // Both callbacks hold this list: the first fills it, the second reads it, and it lives until
    // the last of them is gone.
    const auto known = std::make_shared<std::vector<interfaces::AddressBookItem>>();
    m_wallet_model->run(
        this, [known](interfaces::Wallet& wallet) { *known = wallet.getAddresses(); },
        [this, known](const QString&) {
            // One reset covers the whole load, instead of an insert signal for each address.
            beginResetModel();
            m_entries.reserve(m_entries.size() + known->size());
            for (const interfaces::AddressBookItem& item : *known) {
                const QString address = AddressText(item.dest);
                // What an event has brought meanwhile is newer.
                if (m_rows.contains(address)) continue;
                // The row number is the size before the append: with three entries present, the
                // new one gets row 3.
                m_rows.insert(address, static_cast<int>(m_entries.size()));
                m_entries.push_back(
                    {address, QString::fromStdString(item.name), item.is_mine ? Receiving : Sending});
            }
            endResetModel();
        });
}

// Hashes the P2QR script of the destination into a ScriptHash address. Destinations of another
// kind give an empty text.
QString AddressTableModel::miningAddress(const TxDestination& destination)
{
    const auto* const p2qr = std::get_if<QuorvaneP2QRDestination>(&destination);
    return p2qr ? AddressText(ScriptHash{GetScriptForP2QR(p2qr->program)}) : QString{};
}

// Empty both for an unknown address and for an entry without a label; knows() tells the two apart.
QString AddressTableModel::labelFor(const QString& address) const
{
    const auto row = m_rows.find(address);
    return row == m_rows.end() ? QString{} : m_entries[*row].label;
}

bool AddressTableModel::knows(const QString& address) const { return m_rows.contains(address); }

// On failure the recipient passed to done stays default-constructed, so callers must look at the
// failure text first.
void AddressTableModel::newReceivingAddress(
    QObject* receiver, const QString& label, AddressForm form,
    std::function<void(const SendCoinsRecipient& recipient, const QString& failure)> done)
{
    const auto made = std::make_shared<NewAddress>();
    m_wallet_model->run(
        receiver,
        [made, label = label.toStdString(), form](interfaces::Wallet& wallet) {
            *made = MakeAddress(wallet, label, form);
        },
        [this, made, label, done = std::move(done)](const QString& exception) {
            // An exception may have cut MakeAddress short before it set a failure, so its text
            // goes first.
            const QString& failure = exception.isEmpty() ? made->failure : exception;
            SendCoinsRecipient recipient;
            if (failure.isEmpty()) {
                // Its event may come later.
                store({AddressText(made->destination), label, Receiving});
                recipient.address = AddressText(made->destination);
                recipient.mining_address = miningAddress(made->destination);
                recipient.label = label;
            }
            done(recipient, failure);
        });
}

// Row and kind are looked up before the wallet is asked, and the callbacks work on copies of them.
void AddressTableModel::storeLabel(QObject* receiver, const QString& address, const QString& label,
                                   std::function<void(const QString& failure)> done)
{
    const auto row = m_rows.find(address);
    const AddressKind kind = row == m_rows.end() ? Sending : m_entries[*row].kind;
    // An address without a row is written as a sending entry. For a known one no purpose is
    // passed, and its row keeps the kind it had.
    const auto purpose = row == m_rows.end() ? std::optional{wallet::AddressPurpose::SEND} : std::nullopt;
    const auto stored = std::make_shared<bool>(false);
    m_wallet_model->run(
        receiver,
        [=](interfaces::Wallet& wallet) {
            *stored =
                wallet.setAddressLabel(ParseAddress(address.toStdString()), label.toStdString(), purpose);
        },
        [=, this, done = std::move(done)](const QString& exception) {
            // The row changes only once the wallet has accepted the label, so a refused write
            // leaves the old label on show.
            if (*stored) store({address, label, kind});
            // Three outcomes: the exception's text, an empty text for success, or the refusal
            // message when the wallet returned false.
            done(!exception.isEmpty() ? exception : *stored ? QString{} : RefusedWrite());
        });
}

void AddressTableModel::removeSendingAddress(QObject* receiver, const QString& address,
                                             std::function<void(const QString& failure)> done)
{
    const auto removed = std::make_shared<bool>(false);
    m_wallet_model->run(
        receiver,
        [=](interfaces::Wallet& wallet) {
            *removed = wallet.deleteAddressEntry(ParseAddress(address.toStdString()));
        },
        [=, this, done = std::move(done)](const QString& exception) {
            // If the wallet's own event has already removed the row, forget() finds nothing and
            // returns.
            if (*removed) forget(address);
            done(!exception.isEmpty() ? exception : *removed ? QString{} : RefusedWrite());
        });
}

void AddressTableModel::entryChanged(const TxDestination& dest, const QString& label, bool is_mine,
                                     wallet::AddressPurpose, wallet::ChangeType change)
{
    const QString address = AddressText(dest);
    // Changes other than a deletion go to store(), which itself decides between a new row and an
    // update.
    if (change == wallet::ChangeType::DELETED) {
        forget(address);
    } else {
        store({address, label, is_mine ? Receiving : Sending});
    }
}

void AddressTableModel::store(Entry entry)
{
    const auto known = m_rows.find(entry.address);
    if (known != m_rows.end()) {
        const int row = *known;
        m_entries[row] = std::move(entry);
        // The range from Label to Address covers the whole row, as the kind may have changed along
        // with the label.
        Q_EMIT dataChanged(index(row, Label), index(row, Address));
        return;
    }
    const int row = static_cast<int>(m_entries.size());
    beginInsertRows({}, row, row);
    // The map must copy the address before the next line moves the entry away.
    m_rows.insert(entry.address, row);
    m_entries.push_back(std::move(entry));
    endInsertRows();
}

// Removes a row and renumbers those behind it. An unknown address is ignored.
void AddressTableModel::forget(const QString& address)
{
    const auto known = m_rows.find(address);
    if (known == m_rows.end()) return;
    // Copied out because erasing from m_rows invalidates the iterator, while the number is still
    // needed for renumbering.
    const int removed = *known;
    beginRemoveRows({}, removed, removed);
    m_entries.erase(m_entries.begin() + removed);
    m_rows.erase(known);
    // The comparison counts as 1 or 0. With row 2 of five removed, 3 becomes 2 and 4 becomes 3,
    // while 0 and 1 stay.
    for (int& row : m_rows) row -= row > removed;
    endRemoveRows();
}

int AddressTableModel::rowCount(const QModelIndex& parent) const
{
    // A valid parent is a cell, and cells of a table have no children.
    return parent.isValid() ? 0 : static_cast<int>(m_entries.size());
}

int AddressTableModel::columnCount(const QModelIndex& parent) const { return parent.isValid() ? 0 : 2; }

QVariant AddressTableModel::data(const QModelIndex& index, int role) const
{
    if (!index.isValid()) return {};
    const Entry& entry = m_entries.at(index.row());
    // Only the label cell can be unnamed; it then shows a placeholder in the palette's disabled
    // colour.
    const bool unnamed = index.column() == Label && entry.label.isEmpty();
    switch (role) {
    case Qt::DisplayRole:
        if (index.column() == Address) return entry.address;
        return unnamed ? tr("(no label)") : GUIUtil::WithoutControls(entry.label);
    // Editing gets the label as stored, without the placeholder and without the filtering of
    // control characters done for display.
    case Qt::EditRole: return index.column() == Address ? entry.address : entry.label;
    case Qt::FontRole:
        if (index.column() == Address) {
            return m_wallet_model->options()->moneyFont();
        }
        return {};
    case Qt::ForegroundRole:
        return unnamed ? QVariant{QGuiApplication::palette().brush(QPalette::Disabled, QPalette::Text)}
                       : QVariant{};
    case KindRole: return entry.kind;
    default: return {};
    }
}

QVariant AddressTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole) return {};
    return section == Label ? tr("Label") : tr("Address");
}
