/*
 * Shows the node's ban list as a table of subnets and the times their bans end. refresh() fetches
 * the list and drops ended bans, sort() records the wanted order, and both hand their rows to
 * show(), which sorts them and replaces m_bans within a model reset.
 */
#include "qt/models/ban_table_model.h"

#include "node/node_interface.h"
#include "qt/support/text_formatters.h"
#include "util/clock.h"

#include <algorithm>
#include <tuple>

BanTableModel::BanTableModel(interfaces::Node& node, QObject* parent)
    : QAbstractTableModel(parent), m_node{node}
{
    refresh();
}

CSubNet BanTableModel::subnetAt(const QModelIndex& index) const
{
    // An invalid index gives a default-constructed subnet, so callers need not check the selection
    // first.
    return index.isValid() ? m_bans.at(index.row()).first : CSubNet{};
}

int BanTableModel::rowCount(const QModelIndex& parent) const
{
    return parent.isValid() ? 0 : static_cast<int>(m_bans.size());
}

int BanTableModel::columnCount(const QModelIndex& parent) const { return parent.isValid() ? 0 : 2; }

QVariant BanTableModel::data(const QModelIndex& index, int role) const
{
    if (!index.isValid() || role != Qt::DisplayRole) return {};
    const auto& [subnet, ban] = m_bans.at(index.row());
    if (index.column() == Subnet) return QString::fromStdString(subnet.ToString());
    return GUIUtil::DateTimeTextFromSeconds(ban.m_banned_until);
}

QVariant BanTableModel::headerData(int section, Qt::Orientation orientation, int role) const
{
    if (orientation != Qt::Horizontal) return {};
    if (role == Qt::TextAlignmentRole) return QVariant{Qt::AlignLeft | Qt::AlignVCenter};
    if (role != Qt::DisplayRole) return {};
    return section == Subnet ? tr("IP/Netmask") : tr("Banned Until");
}

void BanTableModel::sort(int column, Qt::SortOrder order)
{
    m_sort_column = column;
    m_sort_order = order;
    // The rows are passed by value, so show() sorts a copy and m_bans changes only inside the
    // reset.
    show(m_bans);
}

void BanTableModel::refresh()
{
    BanMap listed;
    // After a failed read the table becomes empty.
    if (!m_node.getBanList(listed)) listed.clear();
    // The time is taken once, so all bans are measured against the same moment. A ban that ends
    // exactly now is already dropped.
    std::erase_if(listed, [now = GetMockableTimeSeconds()](const auto& ban) {
        return ban.second.m_banned_until <= now;
    });
    show({listed.begin(), listed.end()});
}

void BanTableModel::show(std::vector<std::pair<CSubNet, CBanEntry>> bans)
{
    std::ranges::sort(bans, [this](const auto& left, const auto& right) {
        // Descending order swaps the operands instead of negating the result. Equal elements thus
        // still compare as false both ways, which the sort requires.
        const auto& [a, b] =
            m_sort_order == Qt::AscendingOrder ? std::tie(left, right) : std::tie(right, left);
        return m_sort_column == Subnet ? a.first < b.first
                                       : a.second.m_banned_until < b.second.m_banned_until;
    });
    beginResetModel();
    m_bans = std::move(bans);
    endResetModel();
}
