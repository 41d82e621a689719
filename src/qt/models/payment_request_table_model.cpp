/*
 * Keeps the wallet's payment requests as a table, newest first, each stored in the wallet as a
 * small JSON text. Wallet work is handed to WalletModel::run as a pair of functions: the first
 * works on the wallet, the second takes the outcome into the table, and a shared pointer carries
 * the result between them. Rows therefore change after the wallet has answered, not ahead of it.
 * Loading starts in the constructor, and addRequest() holds back until m_loaded is set.
 */
#include "qt/models/payment_request_table_model.h"

#include "address/address_text.h"
#include "qt/models/client_model.h"
#include "qt/models/options_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/text_formatters.h"
#include "qt/support/units.h"
#include "json/univalue.h"

#include <algorithm>
#include <memory>
#include <optional>
#include <string>
#include <utility>

namespace {

// RequestFromText() drops a text with any other number, so raising this hides the requests stored
// until then unless reading learns the old form too.
constexpr int FORMAT_VERSION = 1;

// The keys must match those in RequestFromText(). The date is cut to whole seconds, so a request
// read back can be a fraction of a second earlier than when it was first shown.
std::string RequestToText(const PaymentRequestEntry& entry)
{
    UniValue object = UniValue::Object();
    object.Add("version", FORMAT_VERSION);
    object.Add("id", entry.id);
    object.Add("time", entry.date.toSecsSinceEpoch());
    object.Add("address", entry.recipient.address.toStdString());
    object.Add("label", entry.recipient.label.toStdString());
    object.Add("amount", entry.recipient.amount);
    object.Add("message", entry.recipient.message.toStdString());
    return object.Write();
}

// Nothing for what another program has stored.
std::optional<PaymentRequestEntry> RequestFromText(const std::string& text)
{
    const auto object = UniValue::Parse(text);
    if (!object || !object->IsObject()) return {};
    try {
        // Reading a member of the wrong type throws, and the catch below turns that into the same
        // empty result as a foreign version.
        if ((*object)["version"].get_int<int>() != FORMAT_VERSION) return {};
        PaymentRequestEntry entry;
        entry.id = (*object)["id"].get_int<int64_t>();
        entry.date = QDateTime::fromSecsSinceEpoch((*object)["time"].get_int<int64_t>());
        entry.recipient.address = QString::fromStdString((*object)["address"].get_str());
        entry.recipient.label = QString::fromStdString((*object)["label"].get_str());
        entry.recipient.amount = (*object)["amount"].get_int<CAmount>();
        entry.recipient.message = QString::fromStdString((*object)["message"].get_str());
        return entry;
    } catch (const std::runtime_error&) {
        return {};
    }
}

// Address and decimal id together name the record, for example the address and "7" for id 7.
// Adding and removing both come through here, so that a removal meets the record that adding made.
bool StoreRequest(interfaces::Wallet& wallet, const PaymentRequestEntry& entry, const std::string& text)
{
    return wallet.setReceiveRequest(ParseAddress(entry.recipient.address.toStdString()),
                                    std::to_string(entry.id), text);
}

QString UnsavedRequest()
{
    return PaymentRequestTableModel::tr("The wallet could not save this. Is the disk full?");
}

} // namespace

PaymentRequestTableModel::PaymentRequestTableModel(WalletModel* wallet_model)
    : QAbstractTableModel(wallet_model), m_wallet_model{wallet_model}
{
    const auto stored = std::make_shared<std::vector<std::string>>();
    m_wallet_model->run(
        this, [stored](interfaces::Wallet& wallet) { *stored = wallet.listReceiveRequests(); },
        [this, stored](const QString&) {
            beginResetModel();
            for (const std::string& text : *stored) {
                auto entry = RequestFromText(text);
                // An unreadable text costs its own row and no other.
                if (!entry) continue;
                // New ids go on from the highest one read: after 3, 9 and 5 the next request gets
                // 10.
                m_last_id = std::max(m_last_id, entry->id);
                m_entries.push_back(std::move(*entry));
            }
            // Greater puts the latest date first. Stored dates have whole seconds, so the id
            // decides between requests of the same second: of 4 and 5, 5 comes first.
            std::ranges::sort(m_entries, std::ranges::greater{}, [](const PaymentRequestEntry& entry) {
                return std::pair{entry.date, entry.id};
            });
            endResetModel();
            m_loaded = true;
        });
    // The unit stands in the heading as well as in the amounts, so both must be announced. An
    // empty table has no last row to name.
    connect(m_wallet_model->options(), &OptionsModel::displayUnitChanged, this, [this] {
        Q_EMIT headerDataChanged(Qt::Horizontal, Requested, Requested);
        if (!m_entries.empty()) Q_EMIT dataChanged(index(0, Requested), index(rowCount() - 1, Requested));
    });
}

const PaymentRequestEntry& PaymentRequestTableModel::entryAt(int row) const { return m_entries.at(row); }

// The id is taken before the wallet is asked, so two requests under way at once differ, and a
// failed one leaves a gap. The caller's function gets an empty failure text on success.
void PaymentRequestTableModel::addRequest(
    const SendCoinsRecipient& recipient, QObject* receiver,
    std::function<void(const PaymentRequestEntry& entry, const QString& failure)> done)
{
    // The wallet task queued here does nothing. Its second half calls this method again, which
    // repeats the test.
    if (!m_loaded) {
        // Its id must follow those that are being read.
        m_wallet_model->run(
            receiver, [](interfaces::Wallet&) {},
            [=, this](const QString&) { addRequest(recipient, receiver, done); });
        return;
    }
    PaymentRequestEntry entry{++m_last_id, QDateTime::currentDateTime(), recipient};
    const auto stored = std::make_shared<bool>(false);
    m_wallet_model->run(
        receiver,
        [=](interfaces::Wallet& wallet) { *stored = StoreRequest(wallet, entry, RequestToText(entry)); },
        [=, this, done = std::move(done)](const QString& exception) {
            if (*stored) {
                beginInsertRows({}, 0, 0);
                m_entries.insert(m_entries.begin(), entry);
                endInsertRows();
            }
            // The text of an exception takes precedence over the general message for a store that
            // merely returned false.
            done(entry, !exception.isEmpty() ? exception : *stored ? QString{} : UnsavedRequest());
        });
}

// The entries are copied, as rows may move before the wallet answers. Ids without a row are left
// out, so a list of unknown ids ends without a failure.
void PaymentRequestTableModel::removeRequests(const std::vector<qint64>& ids, QObject* receiver,
                                              std::function<void(const QString& failure)> done)
{
    std::vector<PaymentRequestEntry> unwanted;
    std::ranges::copy_if(m_entries, std::back_inserter(unwanted), [&](const PaymentRequestEntry& entry) {
        return std::ranges::find(ids, entry.id) != ids.end();
    });
    // Holds the ids whose removal the wallet confirmed. If two of three succeed, those two rows
    // vanish and the caller still receives a failure text.
    const auto removed = std::make_shared<std::vector<qint64>>();
    m_wallet_model->run(
        receiver,
        [=](interfaces::Wallet& wallet) {
            for (const PaymentRequestEntry& entry : unwanted) {
                if (StoreRequest(wallet, entry, "")) removed->push_back(entry.id);
            }
        },
        [=, this, done = std::move(done)](const QString& exception) {
            for (const qint64 id : *removed) forget(id);
            const bool complete = removed->size() == unwanted.size();
            done(!exception.isEmpty() ? exception : complete ? QString{} : UnsavedRequest());
        });
}

void PaymentRequestTableModel::forget(qint64 id)
{
    // The row is looked up by id at this late moment, since other changes may have shifted it, and
    // an id already gone is no error.
    const auto entry = std::ranges::find(m_entries, id, &PaymentRequestEntry::id);
    if (entry == m_entries.end()) return;
    const int row = static_cast<int>(entry - m_entries.begin());
    beginRemoveRows({}, row, row);
    m_entries.erase(entry);
    endRemoveRows();
}

int PaymentRequestTableModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_entries.size());
}

int PaymentRequestTableModel::columnCount(const QModelIndex& parent) const
{
    // One for each case in data() and headerData(). A new column has to be added in all three
    // places.
    return parent.isValid() ? 0 : 4;
}

QVariant PaymentRequestTableModel::data(const QModelIndex& index, int role) const
{
    if (!index.isValid()) return {};
    const PaymentRequestEntry& entry = m_entries.at(index.row());
    const SendCoinsRecipient& recipient = entry.recipient;
    if (role == Qt::TextAlignmentRole && index.column() == Requested) {
        return QVariant{Qt::AlignRight | Qt::AlignVCenter};
    }
    if (role != Qt::DisplayRole && role != ValueRole) return {};
    // ValueRole gives the bare value: the date itself, the amount as a number, an empty label left
    // empty. The placeholders in brackets are for display.
    const bool shown = role == Qt::DisplayRole;
    switch (index.column()) {
    case Date: return shown ? QVariant{GUIUtil::DateTimeText(entry.date)} : QVariant{entry.date};
    case Label: return shown && recipient.label.isEmpty() ? tr("(no label)") : recipient.label;
    case Message: return shown && recipient.message.isEmpty() ? tr("(no message)") : recipient.message;
    case Requested:
        if (!shown) return qlonglong{recipient.amount};
        // Zero means that no amount was asked for. Under ValueRole it stays the number 0.
        if (!recipient.amount) return tr("(not given)");
        return QuorvaneUnits::FormatAmount(m_wallet_model->options()->displayUnit(), recipient.amount);
    }
    return {};
}

QVariant PaymentRequestTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || role != Qt::DisplayRole) return {};
    switch (section) {
    case Date: return tr("Date");
    case Label: return tr("Label");
    case Message: return tr("Message");
    case Requested:
        return tr("Requested") + " (" + QuorvaneUnits::ShortName(m_wallet_model->options()->displayUnit()) +
               ")";
    }
    return {};
}
