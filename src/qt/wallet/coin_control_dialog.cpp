/*
 * Lets the user choose which coins a payment spends and shows what the choice comes to. Load reads
 * the wallet's coins, TakeCoins stores them in m_coins and drops choices that no longer hold, and
 * FillTree makes the rows, which refer to a coin by its position in m_coins. So whenever m_coins
 * is replaced, the rows must be made anew before one is used. The choice itself is in m_chosen,
 * and the ticks only display it. TakeTick and TickAll change it and then call ShowSummary. The
 * result goes out through selectionChanged when the dialog finishes.
 */
#include "qt/wallet/coin_control_dialog.h"

#include "address/address_text.h"
#include "qt/forms/ui_coin_control_dialog.h"
#include "qt/models/address_table_model.h"
#include "qt/models/options_model.h"
#include "qt/models/transaction_table_model.h"
#include "qt/models/wallet_model.h"
#include "qt/support/platform_style.h"
#include "qt/support/text_formatters.h"
#include "qt/support/units.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/coin_summary.h"
#include "qt/wallet/list_views.h"

#include <QMenu>
#include <QScreen>
#include <QScrollBar>
#include <QSettings>
#include <QSignalBlocker>
#include <QTreeWidgetItemIterator>

#include <algorithm>
#include <map>
#include <utility>

namespace {

constexpr auto COIN_HEADER_KEY = "CoinControlHeader";
constexpr auto TREE_KEY = "CoinControlTree";

// SetColumnWidths lists its widths in this order, and ShowTick colours the columns from
// AmountColumn to DepthColumn, so a new column has to fit both.
enum Column { TickColumn, AmountColumn, LabelColumn, AddressColumn, DateColumn, DepthColumn };
constexpr int ValueRole = Qt::UserRole; // by which a column is sorted
// In the first column. Rows of addresses have no position.
constexpr int PositionRole = Qt::UserRole + 1; // of the coin
constexpr int IdRole = Qt::UserRole + 2;       // the same in each list that is read

QString AddressText(const CScript& script)
{
    TxDestination destination;
    DestinationFromScript(script, destination);
    return QString::fromStdString(DestinationToAddress(destination));
}

// Coins of a vault that needs other signers are only in the vault's own list.
std::vector<ListedCoin> ReadCoins(interfaces::Wallet& wallet)
{
    // Keyed by outpoint, so that add can tell whether a coin lies in a vault and show the vault's
    // address as its owner.
    std::map<COutPoint, QString> vault_coins;
    for (const interfaces::VaultCoin& coin : wallet.listVaultCoins()) {
        vault_coins[COutPoint{coin.txid, coin.vout}] = QString::fromStdString(coin.address);
    }
    std::vector<ListedCoin> coins;
    std::set<COutPoint> listed;
    const auto add = [&](const COutPoint& outpoint, const interfaces::OwnedOutput& output,
                         const QString& owner) {
        // Leaves out what is spent or has a negative depth. The insert is tested last, so only
        // coins that are taken count as listed, and a coin met twice is dropped the second time.
        if (output.is_spent || output.depth_in_main_chain < 0 || !listed.insert(outpoint).second) return;
        const auto vault = vault_coins.find(outpoint);
        const bool is_in_vault = vault != vault_coins.end();
        coins.push_back({outpoint, AddressText(output.txout.scriptPubKey),
                         is_in_vault ? vault->second : owner, output.txout.nValue, output.time,
                         output.depth_in_main_chain, is_in_vault, wallet.isCoinLocked(outpoint)});
    };
    for (const auto& [destination, outputs] : wallet.listCoins()) {
        const QString owner = QString::fromStdString(DestinationToAddress(destination));
        for (const auto& [outpoint, output] : outputs) add(outpoint, output, owner);
    }
    std::vector<COutPoint> others;
    for (const auto& [outpoint, address] : vault_coins) {
        // Coins of vaults that the ordinary list did not bring.
        if (!listed.contains(outpoint)) others.push_back(outpoint);
    }
    // Fetched in one call; the loop below relies on outputs[i] being the answer for others[i].
    const std::vector<interfaces::OwnedOutput> outputs = wallet.getCoins(others);
    for (size_t i = 0; i < outputs.size(); ++i) {
        add(others[i], outputs[i], AddressText(outputs[i].txout.scriptPubKey));
    }
    return coins;
}

} // namespace

// A row that sorts by the number under ValueRole where its column has one, and otherwise by text
// in the order of the user's locale. Compared as text, an amount of 9 would come after one of 10.
class CoinControlDialog::Row : public QTreeWidgetItem
{
public:
    using QTreeWidgetItem::QTreeWidgetItem;

    bool operator<(const QTreeWidgetItem& other) const override
    {
        // Sorting happens only within a tree, so treeWidget() is set here.
        const int column = treeWidget()->sortColumn();
        const QVariant value = data(column, ValueRole);
        if (value.isValid()) return value.toLongLong() < other.data(column, ValueRole).toLongLong();
        return text(column).localeAwareCompare(other.text(column)) < 0;
    }
};

CoinControlDialog::CoinControlDialog(WalletModel* wallet_model, const wallet::CoinControlSettings& settings,
                                     std::vector<SendCoinsRecipient> recipients,
                                     const PlatformStyle* platform_style, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_CoinControlDialog>()}, m_wallet_model{wallet_model},
      m_settings{settings}, m_recipients{std::move(recipients)}, m_platform_style{platform_style}
{
    m_form->setupUi(this);
    const std::vector<COutPoint> chosen = settings.SelectedOutpoints();
    // Starts from the choice that the caller already has. Once the coins are read, TakeCoins
    // removes those that are gone or locked.
    m_chosen.insert(chosen.begin(), chosen.end());

    QTreeWidget* tree = m_form->treeWidget;
    m_hint = AddHint(tree);
    m_hint->setText(tr("Loading your coins…"));
    tree->setAlternatingRowColors(true);
    tree->setTextElideMode(Qt::ElideMiddle);
    // The default widths serve only when no earlier state of the header could be restored.
    if (!RestoreHeader(tree->header(), COIN_HEADER_KEY, AmountColumn)) SetColumnWidths();
    // Limits the width that the columns ask for: a header of 900 pixels asks for 960, and one of
    // 1300 gets 1200 on a wide screen. A form that is wider already is not made smaller.
    const int greatest_width = std::min(1'200, screen()->availableGeometry().width());
    resize(std::max(width(), std::min(tree->header()->length() + 60, greatest_width)), height());
    (QSettings{}.value(TREE_KEY).toBool() ? m_form->radioTreeMode : m_form->radioListMode)->setChecked(true);
    m_form->labelLocked->hide();
    m_form->pushButtonSelectAll->setEnabled(false); // until there are coins
    // The change depends on what is paid, so without recipients its labels are greyed out.
    m_form->labelCoinControlChangeText->setEnabled(!m_recipients.empty());
    m_form->labelCoinControlChange->setEnabled(!m_recipients.empty());
    CoinSummaryLabels{*m_form}.AddCopyActions();
    // Connected after the radio button has been set, since its toggled signal would otherwise
    // write the setting back and fill the tree.
    ConnectForm();
    Load();
    ShowSummary();
}

// Gives each column its default width, in the order of Column. Most are the greater of a fixed
// minimum and the width of a sample text plus 16 pixels, so large fonts and long translations
// still fit.
void CoinControlDialog::SetColumnWidths()
{
    QTreeWidget* tree = m_form->treeWidget;
    const QFontMetrics metrics = fontMetrics();
    const auto width_of = [&](const QString& text) { return metrics.horizontalAdvance(text) + 16; };
    const int widths[]{50,
                       std::max(115, width_of("100000.00000000")),
                       std::max(130, width_of(tree->headerItem()->text(LabelColumn))),
                       475,
                       std::max(105, DateColumnWidth(tree)),
                       std::max(100, width_of(tree->headerItem()->text(DepthColumn)))};
    int column = 0;
    for (const int width : widths) tree->setColumnWidth(column++, width);
}

CoinControlDialog::~CoinControlDialog() = default;

void CoinControlDialog::ConnectForm()
{
    QTreeWidget* tree = m_form->treeWidget;
    connect(tree, &QTreeWidget::itemChanged, this, &CoinControlDialog::TakeTick);
    connect(tree, &QWidget::customContextMenuRequested, this, &CoinControlDialog::ShowMenu);
    connect(m_form->pushButtonSelectAll, &QAbstractButton::clicked, this, &CoinControlDialog::TickAll);
    connect(m_form->radioTreeMode, &QAbstractButton::toggled, this, [this](bool is_tree) {
        QSettings{}.setValue(TREE_KEY, is_tree);
        FillTree();
    });
    connect(m_form->buttonBox, &QDialogButtonBox::accepted, this, &QDialog::accept);
    // Comes however the dialog ends, Cancel included. is_told belongs to this lambda and keeps a
    // second finished signal from sending the choice again.
    connect(this, &QDialog::finished, this, [this, is_told = false]() mutable {
        if (std::exchange(is_told, true)) return;
        Q_EMIT selectionChanged({m_chosen.begin(), m_chosen.end()});
    });
    const TransactionTableModel* transactions = m_wallet_model->transactionTable();
    // A burst of such signals does not start a reading for each, because Load gathers them.
    connect(transactions, &QAbstractItemModel::rowsInserted, this, &CoinControlDialog::Load);
    connect(transactions, &QAbstractItemModel::dataChanged, this, &CoinControlDialog::Load);
    // Amounts stand in the rows as finished text, so a new unit means new rows.
    connect(m_wallet_model->options(), &OptionsModel::displayUnitChanged, this, [this] {
        FillTree();
        ShowSummary();
    });
}

// Reads the coins, one reading at a time. A call during a reading only sets m_is_outdated, and the
// reading that ends then starts one more: three calls in a row lead to two readings, of which the
// second sees the latest state.
void CoinControlDialog::Load()
{
    m_is_outdated = m_is_loading;
    if (std::exchange(m_is_loading, true)) return;
    // Shared by both lambdas: the first fills the list, the second takes it over.
    const auto coins = std::make_shared<std::vector<ListedCoin>>();
    m_wallet_model->run(
        this, [coins](interfaces::Wallet& wallet) { *coins = ReadCoins(wallet); },
        [this, coins](const QString& failure) {
            // Must be cleared before Load is called again below, which would otherwise return at
            // once. After a failure the old coins stay on show.
            m_is_loading = false;
            if (failure.isEmpty()) TakeCoins(std::move(*coins));
            if (m_is_outdated) Load();
        });
}

void CoinControlDialog::TakeCoins(std::vector<ListedCoin> coins)
{
    m_coins = std::move(coins);
    // Those that are gone lose their ticks.
    std::set<COutPoint> still_chosen;
    for (const ListedCoin& coin : m_coins) {
        // A locked coin cannot be spent, so locking it takes it out of the choice too. SumUpOwner
        // relies on this.
        if (!coin.is_locked && m_chosen.contains(coin.outpoint)) still_chosen.insert(coin.outpoint);
    }
    m_chosen = std::move(still_chosen);
    m_hint->setVisible(m_coins.empty());
    m_hint->setText(tr("There are no coins yet."));
    m_form->pushButtonSelectAll->setEnabled(!m_coins.empty());
    // The old rows hold positions in the old list, so they are replaced before control returns to
    // the event loop.
    FillTree();
    ShowSummary();
}

// ---- Rows ----

void CoinControlDialog::FillTree()
{
    // Builds the rows from m_coins and m_chosen, flat or grouped by owner. As clear() deletes the
    // old rows, what the user had in view is noted first: open owners by address, the current row
    // by its IdRole, and the scroll position.
    QTreeWidget* tree = m_form->treeWidget;
    // Setting the ticks would otherwise emit itemChanged and end up in TakeTick.
    const QSignalBlocker blocker{tree};
    const bool is_tree = m_form->radioTreeMode->isChecked();
    const int scrolled = tree->verticalScrollBar()->value();
    std::set<QString> open_owners;
    for (int i = 0; i < tree->topLevelItemCount(); ++i) {
        const QTreeWidgetItem* row = tree->topLevelItem(i);
        if (row->isExpanded()) open_owners.insert(row->text(AddressColumn));
    }
    const QTreeWidgetItem* current = tree->currentItem();
    const QVariant current_id = current ? current->data(TickColumn, IdRole) : QVariant{};
    const int current_column = tree->currentColumn();
    // With sorting on, rows would be moved while they are being added. Switching it on again below
    // sorts them once.
    tree->setSortingEnabled(false);
    tree->clear();
    tree->setRootIsDecorated(is_tree);

    QList<QTreeWidgetItem*> top_rows;
    std::map<QString, QTreeWidgetItem*> owners;
    for (size_t position = 0; position < m_coins.size(); ++position) {
        QTreeWidgetItem* row = MakeRow(position);
        if (!is_tree) {
            top_rows << row;
            continue;
        }
        // For an owner not met before, operator[] makes a null entry, and the reference lets the
        // next line fill it in.
        QTreeWidgetItem*& owner = owners[m_coins[position].owner];
        if (!owner) top_rows << (owner = MakeOwnerRow(m_coins[position].owner));
        owner->addChild(row);
    }
    // Needs the children in place, since it counts and adds them up.
    for (const auto& [address, owner] : owners) SumUpOwner(owner);
    tree->addTopLevelItems(top_rows);
    // An item can be expanded only once it is part of a tree.
    for (const auto& [address, owner] : owners) owner->setExpanded(open_owners.contains(address));
    tree->setSortingEnabled(true);
    // The number of coins stands beside the tick.
    if (is_tree) tree->resizeColumnToContents(TickColumn);
    if (current_id.isValid()) MakeCurrent(current_id, current_column);
    // Comes last, because making a row current may scroll to it.
    tree->verticalScrollBar()->setValue(scrolled);
    ShowLockedCount();
}

// Finds a row by its IdRole, since neither pointers nor positions survive a new list. If the coin
// has gone, or the row of an owner has no place in the flat list, nothing is made current.
void CoinControlDialog::MakeCurrent(const QVariant& id, int column)
{
    for (QTreeWidgetItemIterator row{m_form->treeWidget}; *row; ++row) {
        if ((*row)->data(TickColumn, IdRole) == id) return m_form->treeWidget->setCurrentItem(*row, column);
    }
}

QString CoinControlDialog::LabelOf(const ListedCoin& coin) const
{
    // Mined coins of a vault are on another form of its address.
    const QString& address = coin.is_in_vault ? coin.owner : coin.address;
    QString label = GUIUtil::WithoutControls(m_wallet_model->addressTable()->labelFor(address));
    // An address without a label that differs from its owner holds change. For a vault the address
    // compared is the owner itself, so such a coin reads "(no label)" and never "(change)".
    if (label.isEmpty()) label = address != coin.owner ? tr("(change)") : tr("(no label)");
    return coin.is_in_vault ? tr("vault") + " " + label : label;
}

// Makes the row of one coin, not yet in a tree. Amount, date and depth carry their number beside
// the text, since Row sorts by it.
QTreeWidgetItem* CoinControlDialog::MakeRow(size_t position)
{
    const ListedCoin& coin = m_coins[position];
    auto* row = new Row;
    row->setData(TickColumn, PositionRole, qulonglong{position});
    // The transaction and the output index, as "hash:0". The context menu copies this text as it
    // stands.
    row->setData(TickColumn, IdRole,
                 QString::fromStdString(coin.outpoint.hash.ToString()) + ':' +
                     QString::number(coin.outpoint.n));
    row->setText(AmountColumn,
                 QuorvaneUnits::FormatAmount(m_wallet_model->options()->displayUnit(), coin.amount));
    row->setData(AmountColumn, ValueRole, qlonglong{coin.amount});
    row->setTextAlignment(AmountColumn, Qt::AlignRight | Qt::AlignVCenter);
    row->setText(LabelColumn, LabelOf(coin));
    row->setText(AddressColumn, coin.address);
    row->setToolTip(AddressColumn, coin.address);
    row->setText(DateColumn, GUIUtil::DateTimeTextFromSeconds(coin.time));
    row->setData(DateColumn, ValueRole, qlonglong{coin.time});
    row->setText(DepthColumn, QString::number(coin.depth));
    row->setData(DepthColumn, ValueRole, coin.depth);
    row->setTextAlignment(DepthColumn, Qt::AlignRight | Qt::AlignVCenter);
    ShowTick(row);
    return row;
}

// Brings the tick, the icon and the text colour of a coin's row in line with m_chosen and the
// lock. It reads the state and does not change it.
void CoinControlDialog::ShowTick(QTreeWidgetItem* row)
{
    const ListedCoin& coin = m_coins[row->data(TickColumn, PositionRole).toULongLong()];
    const bool is_chosen = m_chosen.contains(coin.outpoint);
    row->setData(TickColumn, ValueRole, is_chosen ? 1 : 0);
    // An invalid value takes the box away altogether, so a locked coin shows a lock and no tick.
    row->setData(TickColumn, Qt::CheckStateRole,
                 coin.is_locked ? QVariant{} : QVariant{is_chosen ? Qt::Checked : Qt::Unchecked});
    row->setIcon(TickColumn, coin.is_locked ? m_platform_style->TintedIcon(":/icons/lock_closed") : QIcon{});
    const QBrush text =
        palette().brush(coin.is_locked ? QPalette::Disabled : QPalette::Active, QPalette::Text);
    for (int column = AmountColumn; column <= DepthColumn; ++column) row->setForeground(column, text);
}

// Makes the row above the coins of one address. It has no PositionRole, which is how TakeTick and
// ShowMenu tell it from a coin.
QTreeWidgetItem* CoinControlDialog::MakeOwnerRow(const QString& address)
{
    auto* owner = new Row;
    const QString label = GUIUtil::WithoutControls(m_wallet_model->addressTable()->labelFor(address));
    owner->setText(LabelColumn, label.isEmpty() ? tr("(no label)") : label);
    owner->setText(AddressColumn, address);
    owner->setData(TickColumn, IdRole, address);
    return owner;
}

// Works out the sum, the number of coins and the tick of an owner from its children, and is called
// again whenever one of their ticks changes.
void CoinControlDialog::SumUpOwner(QTreeWidgetItem* owner)
{
    CAmount sum = 0;
    int chosen = 0;
    int locked = 0;
    for (int i = 0; i < owner->childCount(); ++i) {
        const ListedCoin& coin = m_coins[owner->child(i)->data(TickColumn, PositionRole).toULongLong()];
        sum += coin.amount;
        chosen += m_chosen.contains(coin.outpoint);
        locked += coin.is_locked;
    }
    // Only free coins count towards a full tick. With three coins, one of them locked, two are
    // free: none chosen gives an empty box, one a partial tick and two a full one.
    const int free = owner->childCount() - locked;
    const Qt::CheckState state = chosen == 0      ? Qt::Unchecked
                                 : chosen == free ? Qt::Checked
                                                  : Qt::PartiallyChecked;
    // If every coin is locked there is nothing to tick, so the box is left out.
    owner->setData(TickColumn, Qt::CheckStateRole, free > 0 ? QVariant{state} : QVariant{});
    owner->setText(TickColumn, "(" + QString::number(owner->childCount()) + ")");
    owner->setData(TickColumn, ValueRole, chosen);
    owner->setText(AmountColumn, QuorvaneUnits::FormatAmount(m_wallet_model->options()->displayUnit(), sum));
    owner->setData(AmountColumn, ValueRole, qlonglong{sum});
    owner->setTextAlignment(AmountColumn, Qt::AlignRight | Qt::AlignVCenter);
    // Owners have no date or depth of their own. The zero keeps Row comparing numbers in these
    // columns, where owners then rank alike.
    owner->setData(DateColumn, ValueRole, 0);
    owner->setData(DepthColumn, ValueRole, 0);
}

void CoinControlDialog::ShowLockedCount()
{
    const auto locked = std::ranges::count(m_coins, true, &ListedCoin::is_locked);
    m_form->labelLocked->setText(tr("(%1 locked)").arg(locked));
    m_form->labelLocked->setVisible(locked > 0);
}

// ---- Choosing ----

void CoinControlDialog::TakeTick(QTreeWidgetItem* row, int column)
{
    // Changes in other columns have nothing to do with the choice.
    if (column != TickColumn) return;
    // ShowTick and SumUpOwner write to this column too and would otherwise call this method again.
    const QSignalBlocker blocker{m_form->treeWidget};
    const bool is_chosen = row->checkState(TickColumn) == Qt::Checked;
    // Carries the new tick over to one coin. When an owner was ticked, this runs for each of its
    // coins.
    const auto take = [&](QTreeWidgetItem* coin_row) {
        const ListedCoin& coin = m_coins[coin_row->data(TickColumn, PositionRole).toULongLong()];
        if (coin.is_locked) return ShowTick(coin_row); // the keyboard ticks it all the same
        if (is_chosen) {
            m_chosen.insert(coin.outpoint);
        } else {
            m_chosen.erase(coin.outpoint);
        }
        ShowTick(coin_row);
    };
    const bool is_owner = !row->data(TickColumn, PositionRole).isValid();
    // A list that is sorted by its ticks moves each row as soon as it changes.
    std::vector<QTreeWidgetItem*> coin_rows;
    for (int i = 0; i < row->childCount(); ++i) coin_rows.push_back(row->child(i));
    if (!is_owner) coin_rows.push_back(row);
    std::ranges::for_each(coin_rows, take);
    // In the flat list a coin has no parent and there is no sum to renew.
    if (QTreeWidgetItem* owner = is_owner ? row : row->parent()) SumUpOwner(owner);
    ShowSummary();
}

// Chooses every coin that is not locked or, if exactly these are chosen already, none. With three
// free coins and two ticked, the first click ticks the third and the next clears them all.
void CoinControlDialog::TickAll()
{
    std::set<COutPoint> all;
    for (const ListedCoin& coin : m_coins) {
        if (!coin.is_locked) all.insert(coin.outpoint);
    }
    m_chosen = m_chosen == all ? std::set<COutPoint>{} : std::move(all);
    FillTree();
    ShowSummary();
}

// Works out the totals for the present choice and shows them when they are ready. Each call gets a
// number, and an answer whose number is no longer the latest is dropped: if 5 comes in after 6 was
// asked for, it must not overwrite the newer figures.
void CoinControlDialog::ShowSummary()
{
    const int64_t request = ++m_last_summary;
    // The inputs are built anew from m_chosen, so coins that were unticked do not linger in the
    // settings.
    m_settings.ClearInputs();
    for (const COutPoint& coin : m_chosen) m_settings.SelectInput(coin);
    const auto summary = std::make_shared<CoinSummary>();
    m_wallet_model->run(
        this,
        [summary, settings = m_settings, recipients = m_recipients](interfaces::Wallet& wallet) {
            *summary = SummariseCoins(wallet, settings, recipients);
        },
        [this, summary, request](const QString&) {
            if (request != m_last_summary) return;
            CoinSummaryLabels{*m_form}.Show(*summary, m_wallet_model->options()->displayUnit());
            GUIUtil::ShowInAlarmColor(m_form->labelCoinControlChange, summary->insufficient);
        });
}

// ---- Context menu ----

void CoinControlDialog::ShowMenu(const QPoint& point)
{
    const QTreeWidgetItem* row = m_form->treeWidget->itemAt(point);
    // Copying and locking concern a single coin, so the row of an owner gets no menu.
    if (!row || !row->data(TickColumn, PositionRole).isValid()) return;
    // A copy, since m_coins may be replaced while the menu is open.
    const ListedCoin coin = m_coins[row->data(TickColumn, PositionRole).toULongLong()];

    auto* menu = new QMenu(this);
    menu->setAttribute(Qt::WA_DeleteOnClose);
    using GUIUtil::AddCopyAction;
    AddCopyAction(menu, tr("&Copy address"), coin.address);
    AddCopyAction(menu, tr("Copy &label"), m_wallet_model->addressTable()->labelFor(coin.address));
    AddCopyAction(menu, tr("Copy &amount"),
                  QuorvaneUnits::FormatAmount(m_wallet_model->options()->displayUnit(), coin.amount,
                                              /*plus=*/false, QuorvaneUnits::GroupNever));
    AddCopyAction(menu, tr("Copy transaction &ID and output index"),
                  row->data(TickColumn, IdRole).toString());
    menu->addSeparator();
    menu->addAction(tr("L&ock unspent"), this, [=, this] { SetLocked(coin.outpoint, true); })
        ->setEnabled(!coin.is_locked);
    menu->addAction(tr("&Unlock unspent"), this, [=, this] { SetLocked(coin.outpoint, false); })
        ->setEnabled(coin.is_locked);
    GUIUtil::ShowPopupMenu(menu, m_form->treeWidget->viewport()->mapToGlobal(point));
}

// Locks or unlocks one coin in the wallet. The row is not touched here: a success reads the coins
// again, and that also takes a locked coin out of the choice.
void CoinControlDialog::SetLocked(const COutPoint& outpoint, bool locked)
{
    // Stays false if the work did not get as far as an answer, which then counts as a failure.
    const auto is_done = std::make_shared<bool>(false);
    m_wallet_model->run(
        this,
        [=](interfaces::Wallet& wallet) {
            *is_done = locked ? wallet.lockCoin(outpoint, /*write_to_db=*/true) : wallet.unlockCoin(outpoint);
        },
        [=, this](const QString&) {
            if (*is_done) return Load();
            GUIUtil::ShowNotice(this, QMessageBox::Critical, windowTitle(),
                                locked ? tr("The coin could not be locked.")
                                       : tr("The coin could not be unlocked."));
        });
}
