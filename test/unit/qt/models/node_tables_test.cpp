/*
 * Checks the peer and ban tables against lists held by a FakeNode. A test changes the node's list,
 * calls refresh() and reads the rows back as text, for peers mostly through the sort proxy. What
 * matters is that a refresh alters the existing rows instead of starting over, so that selection
 * and sort order survive it.
 */
#include "qt/models/ban_table_model.h"
#include "qt/models/peer_table_model.h"
#include "qt/models/peer_table_sort_proxy.h"

#include "test/support/fake_node.h"
#include "test/support/qt_test.h"

#include "util/clock.h"

#include <QItemSelectionModel>

using namespace std::chrono_literals;

using NodeTables = QtTest;

namespace {

// A ping of zero, the default, stands for a peer without a measured time; the sorting test depends
// on it.
interfaces::PeerStatistics Peer(NodeId id, uint64_t sent = 0, std::chrono::microseconds ping = 0us)
{
    interfaces::PeerStatistics peer;
    peer.connection.m_id = id;
    peer.connection.m_send_bytes = sent;
    peer.connection.m_min_ping_time = ping;
    return peer;
}

QStringList Column(const QAbstractItemModel& model, int column)
{
    QStringList texts;
    for (int row = 0; row < model.rowCount(); ++row) texts << model.index(row, column).data().toString();
    return texts;
}

} // namespace

TEST_F(NodeTables, ASelectedPeerStaysSelectedWhileOthersComeAndGo)
{
    FakeNode node;
    PeerTableModel peers{node, nullptr};
    PeerTableSortProxy sorted{nullptr};
    sorted.setSourceModel(&peers);
    sorted.sort(PeerTableModel::Id, Qt::DescendingOrder);
    node.peers = {Peer(1), Peer(2), Peer(3)};
    peers.refresh();
    QItemSelectionModel selection{&sorted};
    // In descending order the rows are 3, 2, 1, so row 1 is peer 2.
    selection.select(sorted.index(1, 0), QItemSelectionModel::Select | QItemSelectionModel::Rows);

    node.peers = {Peer(2, 7), Peer(4), Peer(5)};
    // Peer 2 moves to the last row and its bytes change, yet it stays selected. That rules out a
    // model reset, on which QItemSelectionModel drops its selection.
    peers.refresh();
    EXPECT_EQ(Column(sorted, PeerTableModel::Id), (QStringList{"5", "4", "2"}));
    ASSERT_EQ(selection.selectedRows().size(), 1);
    EXPECT_EQ(selection.selectedRows().front().data(), "2");

    node.peers = {Peer(4), Peer(5)};
    peers.refresh();
    EXPECT_FALSE(selection.hasSelection());
}

TEST_F(NodeTables, PeersSortByValues)
{
    FakeNode node;
    PeerTableModel peers{node, nullptr};
    PeerTableSortProxy sorted{nullptr};
    sorted.setSourceModel(&peers);
    node.peers = {Peer(1, 1'000, 30ms), Peer(2, 999), Peer(3, 20'000, 4ms)};
    peers.refresh();

    struct Case {
        PeerTableModel::ColumnIndex column;
        Qt::SortOrder order;
        QStringList ids;
    };
    // As text, 999 would come after 1000 and 20000. Peer 2 has no ping and stands last in both
    // directions, so the descending order is not just the ascending one reversed.
    for (const Case& c : {Case{PeerTableModel::Sent, Qt::AscendingOrder, {"2", "1", "3"}},
                          Case{PeerTableModel::Ping, Qt::AscendingOrder, {"3", "1", "2"}},
                          Case{PeerTableModel::Ping, Qt::DescendingOrder, {"1", "3", "2"}}}) {
        sorted.sort(c.column, c.order);
        EXPECT_EQ(Column(sorted, PeerTableModel::Id), c.ids) << c.column << c.order;
    }
}

TEST_F(NodeTables, AnUnchangedListChangesNothingButTheAges)
{
    FakeNode node;
    PeerTableModel peers{node, nullptr};
    node.peers = {Peer(1), Peer(2)};
    node.peers[0].has_state = true;
    node.peers[0].state.sync_height = 9;
    peers.refresh();
    // The checks sit in the handler: a refresh may signal or stay silent, but a signal must be
    // confined to the Age column.
    QObject::connect(&peers, &QAbstractItemModel::dataChanged,
                     [](const QModelIndex& from, const QModelIndex& to) {
                         EXPECT_EQ(from.column(), PeerTableModel::Age);
                         EXPECT_EQ(to.column(), PeerTableModel::Age);
                     });
    node.peers[0].has_state = false; // validation is busy
    peers.refresh();
    const auto* peer =
        peers.index(0, 0).data(PeerTableModel::StatsRole).value<const interfaces::PeerStatistics*>();
    EXPECT_EQ(peer->state.sync_height, 9);
}

TEST_F(NodeTables, BansKeepTheirOrderUntilTheyEnd)
{
    FakeNode node;
    const int64_t now = GetMockableTimeSeconds();
    // The last ban ended a second ago and is left out by the model, though the node still lists
    // it. The constructor loads the rows, so no refresh is needed before the first check.
    node.bans = {{LookupSubNet("fd00::/8"), {now, now + 100}},
                 {LookupSubNet("10.0.0.0/8"), {now, now + 200}},
                 {LookupSubNet("1.2.3.4"), {now, now - 1}}};
    BanTableModel bans{node, nullptr};
    EXPECT_EQ(Column(bans, BanTableModel::Subnet), (QStringList{"10.0.0.0/8", "fd00::/8"}));

    bans.sort(BanTableModel::BannedUntil, Qt::AscendingOrder);
    // The new ban ends between the other two, at 150 against 100 and 200, and refresh() must put
    // it in the middle without another sort().
    node.bans[LookupSubNet("5.6.7.8/32")] = {now, now + 150};
    bans.refresh();
    EXPECT_EQ(Column(bans, BanTableModel::Subnet), (QStringList{"fd00::/8", "5.6.7.8/32", "10.0.0.0/8"}));
    EXPECT_EQ(bans.subnetAt(bans.index(0, 0)), LookupSubNet("fd00::/8"));
}
