/*
 * Shows the node's connections as a table that is brought up to date once a second while the timer
 * runs. What a column shows and how it sorts comes from its row in COLUMNS, which data(),
 * headerData() and orderOf() look up by column number. refresh() merges new statistics into
 * m_peers by connection id: rows of vanished peers go, known ones are updated in place, new ones
 * are added at the end. Views can thereby keep their selection, which a model reset would lose.
 */
#include "qt/models/peer_table_model.h"

#include "qt/support/text_formatters.h"

#include <QTimer>

#include <algorithm>
#include <chrono>
#include <iterator>
#include <tuple>
#include <type_traits>
#include <utility>

using namespace std::chrono_literals;

namespace {

// The index has no use while the program runs. It lets IsComplete() check the position of each row
// during compilation.
struct Column {
    PeerTableModel::ColumnIndex index;
    const char* heading;
    const char* tool_tip;
    bool is_number;
    QString (*text)(const CNodeStats& peer);
    // A reference, so that no row can leave it out.
    std::remove_pointer_t<PeerTableModel::Order>& order;
};

// The unused sort order is there so that the function has the same signature as ByPing().
template <auto Fact>
bool Ascending(const CNodeStats& a, const CNodeStats& b, Qt::SortOrder)
{
    return a.*Fact < b.*Fact;
}

// For facts that run against what is shown. Of the connection times 100 and 200, the later one is
// the younger connection, so 200 must come first when ages ascend.
template <auto Fact>
bool Descending(const CNodeStats& a, const CNodeStats& b, Qt::SortOrder)
{
    return a.*Fact > b.*Fact;
}

// Both zero and the largest possible duration stand for a ping that has not been measured.
bool IsMeasured(std::chrono::microseconds ping)
{
    return ping.count() != 0 && ping != std::chrono::microseconds::max();
}

// A peer without a measurement comes last in both orders.
bool ByPing(const CNodeStats& a, const CNodeStats& b, Qt::SortOrder shown)
{
    // Sorting downwards puts the lesser peer last, so the answer must turn with the order. With
    // only a measured, a is less when ascending and comes first; when descending, b is less and
    // still comes last.
    if (IsMeasured(a.m_min_ping_time) != IsMeasured(b.m_min_ping_time)) {
        return IsMeasured(a.m_min_ping_time) == (shown == Qt::AscendingOrder);
    }
    return a.m_min_ping_time < b.m_min_ping_time;
}

// The position in this array is the column number. QT_TRANSLATE_NOOP merely marks the words for
// the translators; headerData() looks up the translation when it is asked, in the language then in
// use.
constexpr Column COLUMNS[]{
    {PeerTableModel::Id, QT_TRANSLATE_NOOP("PeerTableModel", "Peer"),
     QT_TRANSLATE_NOOP("PeerTableModel", "Number of the connection since the start"), true,
     [](const CNodeStats& peer) { return QString::number(peer.m_id); }, Ascending<&CNodeStats::m_id>},
    {PeerTableModel::Age, QT_TRANSLATE_NOOP("PeerTableModel", "Age"),
     QT_TRANSLATE_NOOP("PeerTableModel", "Time since the connection was made"), true,
     [](const CNodeStats& peer) { return GUIUtil::FormatDurationShort(peer.m_connected); },
     Descending<&CNodeStats::m_connected>},
    {PeerTableModel::Direction, QT_TRANSLATE_NOOP("PeerTableModel", "Direction"),
     QT_TRANSLATE_NOOP("PeerTableModel", "Who made the connection"), false,
     [](const CNodeStats& peer) {
         return peer.m_inbound ? PeerTableModel::tr("Inbound") : PeerTableModel::tr("Outbound");
     },
     Descending<&CNodeStats::m_inbound>},
    {PeerTableModel::Address, QT_TRANSLATE_NOOP("PeerTableModel", "Address"),
     QT_TRANSLATE_NOOP("PeerTableModel", "Network address of the peer"), false,
     [](const CNodeStats& peer) { return QString::fromStdString(peer.m_addr_name); },
     Ascending<&CNodeStats::m_addr_name>},
    {PeerTableModel::Type, QT_TRANSLATE_NOOP("PeerTableModel", "Type"),
     QT_TRANSLATE_NOOP("PeerTableModel", "What the connection is for"), false,
     [](const CNodeStats& peer) {
         // The direction has a column of its own, so it is left out here.
         return GUIUtil::ConnectionTypeToText(peer.m_conn_type, /*prepend_direction=*/false);
     },
     Ascending<&CNodeStats::m_conn_type>},
    {PeerTableModel::Network, QT_TRANSLATE_NOOP("PeerTableModel", "Network"),
     QT_TRANSLATE_NOOP("PeerTableModel", "Network through which the peer is reached"), false,
     [](const CNodeStats& peer) { return GUIUtil::NetworkToText(peer.m_network); },
     Ascending<&CNodeStats::m_network>},
    {PeerTableModel::Ping, QT_TRANSLATE_NOOP("PeerTableModel", "Ping"),
     QT_TRANSLATE_NOOP("PeerTableModel", "Shortest answer time so far"), true,
     [](const CNodeStats& peer) { return GUIUtil::FormatPingTime(peer.m_min_ping_time); }, ByPing},
    {PeerTableModel::Sent, QT_TRANSLATE_NOOP("PeerTableModel", "Sent"),
     QT_TRANSLATE_NOOP("PeerTableModel", "All that the peer was sent"), true,
     [](const CNodeStats& peer) { return GUIUtil::FormatBytes(peer.m_send_bytes); },
     Ascending<&CNodeStats::m_send_bytes>},
    {PeerTableModel::Received, QT_TRANSLATE_NOOP("PeerTableModel", "Received"),
     QT_TRANSLATE_NOOP("PeerTableModel", "All that the peer has sent"), true,
     [](const CNodeStats& peer) { return GUIUtil::FormatBytes(peer.m_recv_bytes); },
     Ascending<&CNodeStats::m_recv_bytes>},
    {PeerTableModel::UserAgent, QT_TRANSLATE_NOOP("PeerTableModel", "User Agent"),
     QT_TRANSLATE_NOOP("PeerTableModel", "What the peer says of its program"), false,
     [](const CNodeStats& peer) { return QString::fromStdString(peer.m_clean_subver); },
     Ascending<&CNodeStats::m_clean_subver>},
};

// Two swapped rows fail at the first one out of place. A missing last row passes the loop but
// leaves the count one short of COLUMN_COUNT.
constexpr bool IsComplete()
{
    int index = 0;
    for (const Column& column : COLUMNS) {
        if (column.index != index++) return false;
    }
    return index == PeerTableModel::COLUMN_COUNT;
}
static_assert(IsComplete(), "every column has a row, in the order of ColumnIndex");

// What a row shows and what can change, without the age.
auto ShownFacts(const CNodeStats& peer)
{
    // These are references, so a comparison has to be made before either peer is moved from. A
    // column whose value can change must be added here, or refresh() may not announce it.
    return std::tie(peer.m_conn_type, peer.m_min_ping_time, peer.m_send_bytes, peer.m_recv_bytes,
                    peer.m_clean_subver);
}

auto FindPeer(std::vector<interfaces::PeerStatistics>& peers, NodeId id)
{
    return std::ranges::find_if(peers, [id](const auto& peer) { return peer.connection.m_id == id; });
}

} // namespace

PeerTableModel::PeerTableModel(interfaces::Node& node, QObject* parent)
    : QAbstractTableModel(parent), m_node{node}, m_timer{new QTimer(this)}
{
    // The timer is only set up here. Nothing is fetched until startAutoRefresh() is called.
    m_timer->setInterval(1s);
    connect(m_timer, &QTimer::timeout, this, &PeerTableModel::refresh);
}

PeerTableModel::~PeerTableModel() = default;

int PeerTableModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_peers.size());
}

int PeerTableModel::columnCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : COLUMN_COUNT;
}

QVariant PeerTableModel::data(const QModelIndex& index, int role) const
{
    if (!index.isValid()) return {};
    const interfaces::PeerStatistics& peer = m_peers.at(index.row());
    switch (role) {
    case Qt::DisplayRole: return COLUMNS[index.column()].text(peer.connection);
    // Cells take their alignment from the heading, so that the two stay in line.
    case Qt::TextAlignmentRole: return headerData(index.column(), Qt::Horizontal, role);
    // The pointer leads into m_peers. The next refresh() can move or remove the entry, so it must
    // be used at once and not kept.
    case StatsRole: return QVariant::fromValue(&peer);
    default: return {};
    }
}

QVariant PeerTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal || section < 0 || section >= columnCount()) return {};
    const Column& column = COLUMNS[section];
    switch (role) {
    case Qt::DisplayRole: return tr(column.heading);
    case Qt::ToolTipRole: return tr(column.tool_tip);
    case Qt::TextAlignmentRole:
        return QVariant{(column.is_number ? Qt::AlignRight : Qt::AlignLeft) | Qt::AlignVCenter};
    default: return {};
    }
}

// The column is not checked, so it must lie between 0 and COLUMN_COUNT - 1.
PeerTableModel::Order PeerTableModel::orderOf(int column) { return COLUMNS[column].order; }

void PeerTableModel::startAutoRefresh()
{
    // Without this the table would stay as it was until the first second has passed.
    refresh();
    m_timer->start();
}

void PeerTableModel::stopAutoRefresh() { m_timer->stop(); }

// With rows 1, 2, 3 and fresh peers 2, 3, 4, row 1 is removed, 2 and 3 are updated and taken out
// of the fresh list, and the remaining 4 is appended.
void PeerTableModel::refresh()
{
    std::vector<interfaces::PeerStatistics> latest;
    if (!m_node.getPeerStatistics(latest)) latest.clear();

    // This must come first: afterwards each remaining row has a match in the fresh list, which the
    // loop relies on when it uses the result of FindPeer() unchecked.
    removeMissing(latest);
    bool changed = false;
    for (interfaces::PeerStatistics& peer : m_peers) {
        const auto update = FindPeer(latest, peer.connection.m_id);
        changed |= ShownFacts(peer.connection) != ShownFacts(update->connection);
        // While validation is busy the last known state holds.
        if (!update->has_state && peer.has_state) {
            update->state = std::move(peer.state);
            update->has_state = true;
        }
        peer = std::move(*update);
        latest.erase(update);
    }
    if (!m_peers.empty()) {
        const int last_row = rowCount() - 1;
        // Ages grow by themselves, so that column is announced each time. The others follow if at
        // least one peer has changed.
        Q_EMIT dataChanged(index(0, changed ? 0 : Age), index(last_row, changed ? columnCount() - 1 : Age));
    }
    if (latest.empty()) return;

    // The last row is inclusive: two new peers after three rows are 3 to 4. An empty list would
    // put the end before the start, hence the return above.
    beginInsertRows({}, rowCount(), rowCount() + static_cast<int>(latest.size()) - 1);
    std::ranges::move(latest, std::back_inserter(m_peers));
    endInsertRows();
}

void PeerTableModel::removeMissing(std::vector<interfaces::PeerStatistics>& latest)
{
    // Going from the bottom up keeps the numbers of the rows still to be visited valid after a
    // removal.
    for (int row = rowCount() - 1; row >= 0; --row) {
        if (FindPeer(latest, m_peers[row].connection.m_id) != latest.end()) continue;
        beginRemoveRows({}, row, row);
        m_peers.erase(m_peers.begin() + row);
        endRemoveRows();
    }
}
