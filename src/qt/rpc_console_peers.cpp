// The node window's peers page.
#include "net/permissions.h"
#include "node/node_interface.h"
#include "qt/forms/ui_rpc_console.h"
#include "qt/models/ban_table_model.h"
#include "qt/models/client_model.h"
#include "qt/models/peer_table_model.h"
#include "qt/models/peer_table_sort_proxy.h"
#include "qt/rpc_console.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/support/window_helpers.h"
#include "util/clock.h"

#include <QMenu>
#include <QScrollBar>
#include <QSettings>

#include <algorithm>
#include <chrono>
#include <map>
#include <set>
#include <utility>
#include <vector>

namespace {

constexpr const char* PEERS_HEADER_KEY = "PeerTableHeader";
constexpr const char* BANS_HEADER_KEY = "BanTableHeader";
constexpr const char* SPLITTER_KEY = "PeersSplitter";

constexpr int MOST_DETAILS_WIDTH = 480; // whatever a peer says of itself
constexpr int ADDRESS_WIDTH = 200;
constexpr int TYPE_WIDTH = 110;
constexpr int COLUMN_PADDING = 12;
// In characters.
constexpr int SESSION_ID_LINE = 16;
constexpr int HEADING_LINE = 36;

// Works for rows of the sorted table and of the peer table behind it, since the role is asked of
// whichever model the index belongs to. The pointer is not tested, so the index must be a valid
// row. The reference leads to the model's data: copy what has to outlast a refresh.
const interfaces::PeerStatistics& PeerAt(const QModelIndex& index)
{
    return *index.data(PeerTableModel::StatsRole).value<const interfaces::PeerStatistics*>();
}

// Copies the ids, because the rows may change before a background call gets to use them.
std::vector<NodeId> IdsOf(const QModelIndexList& rows)
{
    std::vector<NodeId> ids;
    for (const QModelIndex& row : rows) ids.push_back(PeerAt(row).connection.m_id);
    return ids;
}

QString TimeSince(std::chrono::seconds since_1970)
{
    // Zero stands for something that has not happened.
    if (since_1970.count() == 0) return RPCConsole::tr("Never");
    const std::chrono::seconds now{GetMockableTimeSeconds()};
    // A time slightly ahead of the clock gives zero: with now at 1,000 and the event at 1,003 the
    // text is for 0 seconds, not for -3.
    return GUIUtil::FormatDurationParts(std::max(now - since_1970, std::chrono::seconds{0}));
}

QString YesOrNo(bool yes) { return yes ? RPCConsole::tr("Yes") : RPCConsole::tr("No"); }

QString HeightText(int height) { return height < 0 ? RPCConsole::tr("Unknown") : QString::number(height); }

QString PermissionsText(NetPermissionFlags flags)
{
    QStringList names;
    for (const std::string& name : NetPermissions::ToNames(flags)) names << QString::fromStdString(name);
    return names.isEmpty() ? RPCConsole::tr("None") : names.join(", ");
}

QString HighBandwidthText(const CNodeStats& peer)
{
    QStringList directions;
    if (peer.m_bip152_highbandwidth_to) directions << RPCConsole::tr("To");
    if (peer.m_bip152_highbandwidth_from) directions << RPCConsole::tr("From");
    // Both directions give "To/From".
    return directions.isEmpty() ? RPCConsole::tr("No") : directions.join('/');
}

// For words that are too long for a line.
QString BreakWord(const std::string& word, int line_length)
{
    QString lines = QString::fromStdString(word);
    // The step is one more than the line, to pass over the newline just put in. With lines of 16
    // and a word of 40 characters the breaks go in at 16 and 33, which leaves 16, 16 and 8. A word
    // of exactly 16 gets none.
    for (int i = line_length; i < lines.size(); i += line_length + 1) lines.insert(i, '\n');
    return lines;
}

QString HeadingOf(const CNodeStats& peer)
{
    QString heading = BreakWord(peer.m_addr_name, HEADING_LINE);
    if (!peer.m_addr_local.empty()) {
        heading += '\n' + RPCConsole::tr("via %1").arg(BreakWord(peer.m_addr_local, HEADING_LINE));
    }
    return heading;
}

// The table must have its model by now, as a header without one has no columns to restore or
// resize.
void RestoreHeader(QTableView* table, const char* key, const std::map<int, int>& widths)
{
    QHeaderView* header = table->horizontalHeader();
    // Fails when nothing has been saved yet. The defaults then are the first column ascending and
    // widths that fit the titles; the widths given by the caller come last and so win.
    if (!header->restoreState(QSettings{}.value(key).toByteArray())) {
        header->setSortIndicator(0, Qt::AscendingOrder);
        for (int column = 0; column < header->count(); ++column) {
            header->resizeSection(column, header->sectionSizeHint(column) + COLUMN_PADDING);
        }
        for (const auto& [column, width] : widths) header->resizeSection(column, width);
    }
    // A restored header knows its sort column, but the rows still have to be put in that order.
    table->sortByColumn(header->sortIndicatorSection(), header->sortIndicatorOrder());
}

void CompleteToolTip(QLabel* label, const QStringList& values)
{
    // Fills the one place in the form's tool tip, starting on a new line, so it may run only once
    // for a label.
    label->setToolTip(label->toolTip().arg('\n' + values.join('\n')));
}

} // namespace

// Covers what does not depend on a model and is called once, from the constructor. Whatever needs
// a model is in showTables, which runs whenever one is set.
void RPCConsole::setupPeersPage()
{
    for (QTableView* table : {m_form->peerWidget, m_form->banlistWidget}) {
        table->setSelectionBehavior(QAbstractItemView::SelectRows);
        table->setContextMenuPolicy(Qt::CustomContextMenu);
        table->verticalHeader()->hide();
        table->horizontalHeader()->setStretchLastSection(true);
    }
    m_form->peerWidget->setSelectionMode(QAbstractItemView::ExtendedSelection);
    m_form->banlistWidget->setSelectionMode(QAbstractItemView::SingleSelection);
    connect(m_form->peerWidget, &QWidget::customContextMenuRequested, this,
            &RPCConsole::showPeersTableContextMenu);
    connect(m_form->banlistWidget, &QWidget::customContextMenuRequested, this,
            &RPCConsole::showBanTableContextMenu);

    // The heading from the form is the text for no selection. It is kept because peer names will
    // overwrite it, and showNoDetails puts it back.
    m_no_peer_text = m_form->peerHeading->text();
    // The heading will show names from connections. Left to itself a QLabel guesses the format,
    // and could take such a name for markup.
    m_form->peerHeading->setTextFormat(Qt::PlainText);
    m_form->peerSubversion->setWordWrap(true);
    m_form->peerPermissions->setWordWrap(true);
    for (QLabel* label : {m_form->peerSessionIdLabel, m_form->label_28, m_form->label_4}) {
        label->setAlignment(Qt::AlignLeft | Qt::AlignTop);
    }
    m_form->peersTabRightPanel->setMinimumWidth(0); // what it shows decides
    m_form->peersTabRightPanel->hide();
    // Extra width goes to the tables; the details keep theirs.
    m_form->splitter->setStretchFactor(0, 1);
    m_form->splitter->setStretchFactor(1, 0);
    m_form->splitter->restoreState(QSettings{}.value(SPLITTER_KEY).toByteArray());
    m_platform_style->KeepTinted(m_form->hidePeersDetailButton);
    connect(m_form->hidePeersDetailButton, &QAbstractButton::clicked, this, &RPCConsole::clearSelectedNode);

    CompleteToolTip(m_form->peerConnectionTypeLabel,
                    {tr("Inbound: made by the peer"),
                     tr("Outbound Full Relay: for blocks, transactions and addresses"),
                     tr("Outbound Block Relay: for blocks alone"), tr("Outbound Manual: asked for by you"),
                     tr("Outbound Feeler: short, to test an address"),
                     tr("Outbound Address Fetch: short, to learn addresses")});
    CompleteToolTip(m_form->peerTransportTypeLabel,
                    {tr("detecting: not known yet"), tr("v1: in the clear"), tr("v2: encrypted")});
    CompleteToolTip(m_form->peerHighBandwidthLabel,
                    {tr("To: we asked the peer for it"), tr("From: the peer asked us for it"),
                     tr("No: new blocks are announced first")});
}

// ---- The tables ----

void RPCConsole::showTables()
{
    // callNode does nothing without this worker, so it lives as long as the tables have a model.
    m_node_calls = std::make_unique<BackgroundWorker>("qt-nodecalls", this);

    // Setting a model gives the view a new selection model, so the connection below has to come
    // after this and be made anew each time.
    m_form->peerWidget->setModel(m_client_model->sortedPeerTable());
    RestoreHeader(m_form->peerWidget, PEERS_HEADER_KEY,
                  {{PeerTableModel::Address, ADDRESS_WIDTH}, {PeerTableModel::Type, TYPE_WIDTH}});
    // Queued: the selection lets go of a row before the row is gone.
    connect(m_form->peerWidget->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &RPCConsole::updateDetailWidget, Qt::QueuedConnection);
    // Refreshed figures of the peer on show arrive this way. The connection is to the table behind
    // the sorted one, which is why hideTables looks up sourceModel to undo it.
    connect(m_client_model->peerTable(), &QAbstractItemModel::dataChanged, this,
            &RPCConsole::updateDetailWidget);

    BanTableModel* bans = m_client_model->banTable();
    m_form->banlistWidget->setModel(bans);
    RestoreHeader(m_form->banlistWidget, BANS_HEADER_KEY, {{BanTableModel::Subnet, ADDRESS_WIDTH}});
    connect(bans, &QAbstractItemModel::modelReset, this, &RPCConsole::showOrHideBanTableIfRequired);
    showOrHideBanTableIfRequired();
    // If the page is already in view when the model arrives, no tab or show event will follow to
    // start the refresh.
    refreshPeersWhile(isVisible() && m_form->tabWidget->currentIndex() == PEERS);
}

void RPCConsole::hideTables()
{
    m_node_calls.reset();
    // Without a model there is nothing to save, and going on would overwrite the stored widths
    // with those of empty headers. This happens when null is set before any model, or twice.
    if (!m_form->peerWidget->model()) return;
    QSettings settings;
    // The states have to be saved before the models are taken away below, since the columns go
    // with them.
    settings.setValue(PEERS_HEADER_KEY, m_form->peerWidget->horizontalHeader()->saveState());
    settings.setValue(BANS_HEADER_KEY, m_form->banlistWidget->horizontalHeader()->saveState());
    settings.setValue(SPLITTER_KEY, m_form->splitter->saveState());
    static_cast<PeerTableSortProxy*>(m_form->peerWidget->model())->sourceModel()->disconnect(this);
    m_form->peerWidget->setModel(nullptr);
    m_form->banlistWidget->setModel(nullptr);
}

// Called at each change of tab or visibility. The peers are polled only while they can be seen;
// the bans are read once each time the page comes into view, and otherwise announce changes by
// modelReset.
void RPCConsole::refreshPeersWhile(bool seen)
{
    if (!m_client_model) return;
    if (seen) {
        m_client_model->peerTable()->startAutoRefresh();
        m_client_model->banTable()->refresh();
    } else {
        m_client_model->peerTable()->stopAutoRefresh();
    }
}

void RPCConsole::showOrHideBanTableIfRequired()
{
    // The test for null serves a modelReset that arrives after the model has gone; the list is
    // then hidden.
    const bool has_bans = m_client_model && m_client_model->banTable()->rowCount() > 0;
    m_form->banHeading->setVisible(has_bans);
    m_form->banlistWidget->setVisible(has_bans);
}

// ---- The details ----

void RPCConsole::updateDetailWidget()
{
    // Selection changes are queued and may arrive after setClientModel(nullptr), when there is no
    // peer table left to search.
    if (!m_client_model) return;
    const QModelIndexList rows = m_form->peerWidget->selectionModel()->selectedRows();
    if (rows.size() == 1) {
        const interfaces::PeerStatistics& peer = PeerAt(rows.front());
        // Remembered so that, once nothing is selected, a peer that left can be told from one the
        // user let go of.
        m_shown_peer = peer.connection.m_id;
        m_form->peersTabRightPanel->show();
        showDetails(peer);
        return;
    }
    if (rows.size() > 1) {
        // Forgotten, so that clearing a selection of several leads to the plain heading and not to
        // a peer shown earlier.
        m_shown_peer.reset();
        m_form->peersTabRightPanel->show();
        m_form->peerHeading->setText(tr("%n peers selected", "", rows.size()));
        m_form->scrollArea->hide();
        return;
    }
    if (!m_shown_peer) return showNoDetails();

    // Nothing is selected, but a peer was on show. If its id is no longer in the table, it has
    // left: when peer 7 disconnects, the search for "7" finds nothing, its last details stay and
    // only the heading changes. m_shown_peer is kept, so later refreshes come to the same result.
    // If the id is found, the user cleared the selection.
    const QModelIndexList peers = m_client_model->peerTable()->match(
        m_client_model->peerTable()->index(0, PeerTableModel::Id), Qt::DisplayRole,
        QString::number(*m_shown_peer), 1, Qt::MatchExactly);
    if (peers.isEmpty()) {
        m_form->peerHeading->setText(tr("This peer is gone."));
    } else {
        showNoDetails();
    }
}

void RPCConsole::showNoDetails()
{
    m_shown_peer.reset();
    m_form->peerHeading->setText(m_no_peer_text);
    m_form->scrollArea->hide();
}

void RPCConsole::showDetails(const interfaces::PeerStatistics& peer)
{
    const CNodeStats& connection = peer.connection;
    // A selection of several, or of none, has hidden this area.
    m_form->scrollArea->show();
    m_form->peerHeading->setText(HeadingOf(connection));
    m_form->peerPermissions->setText(PermissionsText(connection.m_permission_flags));
    m_form->peerConnectionType->setText(
        GUIUtil::ConnectionTypeToText(connection.m_conn_type, /*prepend_direction=*/true));
    m_form->peerTransportType->setText(
        QString::fromStdString(TransportTypeName(connection.m_transport_type)));
    // An empty id hides the value together with its label.
    m_form->peerSessionId->setText(BreakWord(connection.m_session_id, SESSION_ID_LINE));
    m_form->peerSessionId->setVisible(!connection.m_session_id.empty());
    m_form->peerSessionIdLabel->setVisible(!connection.m_session_id.empty());
    m_form->peerNetwork->setText(GUIUtil::NetworkToText(connection.m_network));
    m_form->peerVersion->setText(QString::number(connection.m_version));
    m_form->peerSubversion->setText(QString::fromStdString(connection.m_clean_subver));
    m_form->peerHighBandwidth->setText(HighBandwidthText(connection));
    m_form->peerConnTime->setText(TimeSince(connection.m_connected));
    m_form->peerLastBlock->setText(TimeSince(connection.m_last_block_time));
    m_form->peerLastTx->setText(TimeSince(connection.m_last_tx_time));
    m_form->peerLastSend->setText(TimeSince(connection.m_last_send));
    m_form->peerLastRecv->setText(TimeSince(connection.m_last_recv));
    m_form->peerBytesSent->setText(GUIUtil::FormatBytes(connection.m_send_bytes));
    m_form->peerBytesRecv->setText(GUIUtil::FormatBytes(connection.m_recv_bytes));
    m_form->peerPingTime->setText(GUIUtil::FormatPingTime(connection.m_last_ping_time));
    m_form->peerMinPing->setText(GUIUtil::FormatPingTime(connection.m_min_ping_time));
    // Zero means that no number is known for the peer's address.
    m_form->peerMappedAS->setText(connection.m_mapped_as ? QString::number(connection.m_mapped_as)
                                                         : tr("N/A"));
    // The node may have no state for a peer; null makes showState write "N/A" in its fields.
    showState(peer.has_state ? &peer.state : nullptr);

    // Nothing scrolls sideways.
    const int width = m_form->detailWidget->minimumSizeHint().width() +
                      m_form->scrollArea->verticalScrollBar()->sizeHint().width() +
                      2 * m_form->scrollArea->frameWidth();
    // The lower bound is the present minimum, so the pane grows but does not shrink as peers are
    // stepped through: from 300, a need of 350 widens it to 350, a need of 320 leaves it there,
    // and a need of 600 stops at 480. std::clamp requires that the form's own minimum does not
    // exceed 480.
    m_form->scrollArea->setMinimumWidth(
        std::clamp(width, m_form->scrollArea->minimumWidth(), MOST_DETAILS_WIDTH));
}

void RPCConsole::showState(const CNodeStateStats* state)
{
    // The text function runs only if there is a state, so the functions below need no test of
    // their own. They must return a QString to match the other branch.
    const auto show = [state](QLabel* label, const auto& text) {
        label->setText(state ? text(*state) : tr("N/A"));
    };
    using State = CNodeStateStats;
    show(m_form->peerServices, [](const State& s) { return GUIUtil::FormatServiceFlags(s.their_services); });
    show(m_form->peerRelayTxes, [](const State& s) { return YesOrNo(s.relays_txs); });
    show(m_form->peerAddrRelayEnabled, [](const State& s) { return YesOrNo(s.addr_relay_enabled); });
    show(m_form->peerHeight, [](const State& s) { return HeightText(s.starting_height); });
    show(m_form->peerSyncHeight, [](const State& s) { return HeightText(s.sync_height); });
    show(m_form->peerCommonHeight, [](const State& s) { return HeightText(s.common_height); });
    show(m_form->peerPingWait, [](const State& s) { return GUIUtil::FormatPingTime(s.ping_wait); });
    show(m_form->timeoffset, [](const State& s) { return GUIUtil::FormatTimeOffset(s.clock_offset); });
    show(m_form->peerAddrProcessed, [](const State& s) { return QString::number(s.addrs_processed); });
    show(m_form->peerAddrRateLimited, [](const State& s) { return QString::number(s.addrs_rate_limited); });
}

void RPCConsole::clearSelectedNode()
{
    // The change of selection reaches updateDetailWidget later, through the queue. By then
    // showNoDetails has reset m_shown_peer, so that call only repeats it and the panel stays
    // hidden.
    if (m_client_model) m_form->peerWidget->selectionModel()->clearSelection();
    showNoDetails();
    m_form->peersTabRightPanel->hide();
}

// ---- What can be done with them ----

void RPCConsole::showPeersTableContextMenu(const QPoint& point)
{
    // A click below the last row opens no menu, as there is no peer under it.
    if (!m_form->peerWidget->indexAt(point).isValid()) return;
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(tr("&Copy address"),
                    [this] { GUIUtil::CopySelectedColumn(m_form->peerWidget, PeerTableModel::Address); });
    menu->addSeparator();
    menu->addAction(tr("&Disconnect"), this, &RPCConsole::disconnectSelectedNode);
    QMenu* ban = menu->addMenu(tr("Ban for"));
    // The first entry names std::pair so that the list's type can be deduced. The times are in
    // seconds; the year is 365 days.
    for (const auto& [text, seconds] : {std::pair{tr("1 &hour"), 3'600},
                                        {tr("1 d&ay"), 86'400},
                                        {tr("1 &week"), 604'800},
                                        {tr("1 &year"), 31'536'000}}) {
        // The number is copied, because the action is triggered long after the loop has ended.
        ban->addAction(text, [this, seconds = seconds] { banSelectedNode(seconds); });
    }
    GUIUtil::ShowPopupMenu(menu, m_form->peerWidget->viewport()->mapToGlobal(point));
}

void RPCConsole::showBanTableContextMenu(const QPoint& point)
{
    if (!m_form->banlistWidget->indexAt(point).isValid()) return;
    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(tr("&Copy IP/Netmask"),
                    [this] { GUIUtil::CopySelectedColumn(m_form->banlistWidget, BanTableModel::Subnet); });
    menu->addAction(tr("&Unban"), this, &RPCConsole::unbanSelectedNode);
    GUIUtil::ShowPopupMenu(menu, m_form->banlistWidget->viewport()->mapToGlobal(point));
}

void RPCConsole::disconnectSelectedNode()
{
    if (!m_client_model) return;
    // The ids are taken now, on this thread; the worker gets its own copy and does not touch the
    // table.
    callNode([ids = IdsOf(m_form->peerWidget->selectionModel()->selectedRows())](interfaces::Node& node) {
        for (const NodeId id : ids) node.disconnectPeerById(id);
        return true; // a peer that left meanwhile is as good
    });
}

void RPCConsole::banSelectedNode(int seconds)
{
    if (!m_client_model) return;
    const QModelIndexList rows = m_form->peerWidget->selectionModel()->selectedRows();
    if (rows.isEmpty()) return;
    std::set<CNetAddr> addresses;
    // A set, so two selected peers with one address lead to one ban. CNetAddr carries no port, so
    // connections from different ports count as the same address.
    for (const QModelIndex& row : rows) addresses.insert(PeerAt(row).connection.m_addr);
    // Peers behind the same address go as well.
    std::vector<NodeId> ids;
    // Goes through the whole table and not just the selection: if one of three peers at an address
    // is selected, the ids of all three are gathered.
    for (int row = 0; row < m_client_model->peerTable()->rowCount(); ++row) {
        const CNodeStats& peer = PeerAt(m_client_model->peerTable()->index(row, 0)).connection;
        if (addresses.contains(peer.m_addr)) ids.push_back(peer.m_id);
    }

    // Holds copies, since the table and the selection may change before the question is answered.
    // callNode looks at the worker again then, in case the model has gone meanwhile.
    const auto ban = [this, addresses, ids, seconds] {
        callNode(
            [=](interfaces::Node& node) {
                bool banned = true;
                // The &= does not stop at a failure, so the remaining addresses are still tried.
                // If one failed, no peer is disconnected and the notice appears, although other
                // bans may stand.
                for (const CNetAddr& address : addresses) banned &= node.banAddress(address, seconds);
                if (!banned) return false;
                for (const NodeId id : ids) node.disconnectPeerById(id);
                return true;
            },
            tr("The peer could not be banned."));
    };
    GUIUtil::AskToConfirm(
        this, tr("Ban peers"),
        tr("Ban %n peer(s)? The node will neither connect to them nor accept them until then.", "",
           rows.size()),
        tr("Ban"), ban);
}

void RPCConsole::unbanSelectedNode()
{
    if (!m_client_model) return;
    const QModelIndexList rows = m_form->banlistWidget->selectionModel()->selectedRows();
    if (rows.isEmpty()) return;
    // The subnet is looked up before the call is handed over, because the row may mean another ban
    // by the time it runs.
    callNode([subnet = m_client_model->banTable()->subnetAt(rows.front())](interfaces::Node& node) {
        node.unbanSubnet(subnet);
        return true;
    });
}

// Hands a call to the worker and shows a notice if it did not succeed. The call reports a refusal
// by returning false. It must own what it uses and keep away from widgets, since it runs in the
// background.
void RPCConsole::callNode(std::function<bool(interfaces::Node& node)> call, const QString& failure_text)
{
    if (!m_node_calls) return;
    // Shared by the two functions below, which both outlive this method. It starts as false, so a
    // call that breaks off before returning counts as failed.
    const auto success = std::make_shared<bool>(false);
    m_node_calls->run(
        this, [this, call = std::move(call), success] { *success = call(m_node); },
        [this, success, failure_text](const QString& failure) {
            if (*success) return;
            // The caller's own text goes before the worker's. Calls that always return true can do
            // without one, as they get here only when they broke off.
            GUIUtil::ShowNotice(this, QMessageBox::Warning, windowTitle(),
                                failure_text.isEmpty() ? failure : failure_text);
        });
}
