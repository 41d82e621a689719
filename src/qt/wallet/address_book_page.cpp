/*
 * Shows the addresses of one kind, sending or receiving, either to manage them or to pick one. The
 * mode and the tab are fixed at construction and decide the texts, the visible buttons and what a
 * double click does. The table reaches the view through a proxy that filters and sorts, so rows of
 * the view are not rows of the table; for this reason the actions work with the text of the
 * selected address and not with a row number. setModel must be called before there is anything to
 * show.
 */
#include "qt/wallet/address_book_page.h"

#include "qt/forms/ui_address_book_page.h"
#include "qt/models/address_table_model.h"
#include "qt/support/desktop_files.h"
#include "qt/support/platform_style.h"
#include "qt/support/window_helpers.h"
#include "qt/wallet/edit_address_dialog.h"
#include "qt/wallet/list_views.h"

#include <QAction>
#include <QMenu>
#include <QShortcut>
#include <QSortFilterProxyModel>

#include <algorithm>

namespace {

// The name under which RestoreHeader keeps the state of this list's header.
constexpr auto ADDRESS_HEADER_KEY = "AddressListHeader";

// The entries of one kind whose label or address holds the text that is searched.
class EntryFilter : public QSortFilterProxyModel
{
public:
    EntryFilter(AddressTableModel::AddressKind kind, QObject* parent)
        : QSortFilterProxyModel(parent), m_kind{kind}
    {
        // -1 makes the search look at every column instead of one.
        setFilterKeyColumn(-1);
        setFilterCaseSensitivity(Qt::CaseInsensitive);
        setSortCaseSensitivity(Qt::CaseInsensitive);
    }

protected:
    bool filterAcceptsRow(int row, const QModelIndex& parent) const override
    {
        const QModelIndex index = sourceModel()->index(row, AddressTableModel::Label, parent);
        // Both tests must hold: the kind is checked first, then the base class looks for the
        // searched text. With an empty search the kind alone decides.
        return index.data(AddressTableModel::KindRole).toInt() == m_kind &&
               QSortFilterProxyModel::filterAcceptsRow(row, parent);
    }

private:
    const AddressTableModel::AddressKind m_kind;
};

} // namespace

AddressBookPage::AddressBookPage(const PlatformStyle* platform_style, Mode mode, Tabs tab, QWidget* parent)
    : QDialog(parent), m_form{std::make_unique<Ui_AddressBookPage>()}, m_platform_style{platform_style},
      m_mode{mode}, m_tab{tab}, m_proxy{new EntryFilter(tab == SendingTab ? AddressTableModel::Sending
                                                                          : AddressTableModel::Receiving,
                                                        this)}
{
    m_form->setupUi(this);
    m_form->tableView->setWordWrap(false);
    // An address and a short label stand side by side.
    const QFontMetrics address_metrics{GUIUtil::MoneyFont(/*use_embedded=*/true).resolve(font())};
    // resolve() takes what the money font leaves open, such as the size, from the dialog's font. A
    // form that is already wider keeps its width.
    resize(std::max(width(), 92 * GUIUtil::TextWidth(address_metrics, "0")), height());
    for (QAbstractButton* button :
         {m_form->newAddress, m_form->copyAddress, m_form->deleteAddress, m_form->exportButton}) {
        m_platform_style->KeepTinted(button);
    }
    SetTexts();
    // New and Delete concern sending addresses only, and ConnectForm and ShowMenu leave out
    // deletion for the receiving tab in the same way.
    m_form->newAddress->setVisible(tab == SendingTab);
    m_form->deleteAddress->setVisible(tab == SendingTab);
    m_form->exportButton->setVisible(mode == ForEditing);
    ConnectForm();
    // There is no model yet, so nothing counts as selected and the buttons that need a selection
    // start out disabled.
    UpdateButtons();
}

AddressBookPage::~AddressBookPage() = default;

void AddressBookPage::SetTexts()
{
    if (m_tab == SendingTab) {
        setWindowTitle(m_mode == ForEditing ? tr("Sending addresses") : tr("Choose the address to pay"));
        m_form->labelExplanation->setText(
            tr("These are addresses that you pay. Always compare the address and the "
               "amount before you send."));
    } else {
        setWindowTitle(m_mode == ForEditing ? tr("Receiving addresses")
                                            : tr("Choose the address to sign with"));
        m_form->labelExplanation->setText(tr(
            "These are your own addresses. To make a new one, use the Receive page: a new address for each "
            "payment keeps your payments apart."));
    }
    // In this mode the close button is the one that chooses; ConnectForm connects it to Choose
    // instead of accept.
    if (m_mode == ForSelection) m_form->closeButton->setText(tr("C&hoose"));
}

void AddressBookPage::ConnectForm()
{
    QTableView* view = m_form->tableView;
    // The text is matched literally, so characters such as "*" or "." have no special meaning.
    connect(m_form->searchLineEdit, &QLineEdit::textChanged, m_proxy,
            &QSortFilterProxyModel::setFilterFixedString);
    connect(m_form->newAddress, &QAbstractButton::clicked, this, &AddressBookPage::New);
    connect(m_form->deleteAddress, &QAbstractButton::clicked, this, &AddressBookPage::Delete);
    connect(m_form->copyAddress, &QAbstractButton::clicked, view,
            [view] { GUIUtil::CopySelectedColumn(view, AddressTableModel::Address); });
    connect(m_form->exportButton, &QAbstractButton::clicked, this, [this] {
        // Exports from the proxy, so the file holds the rows that the search leaves, in the order
        // shown.
        GUIUtil::SaveTable(this, windowTitle(), m_proxy,
                           {{tr("Label"), AddressTableModel::Label, Qt::EditRole, /*is_free_text=*/true},
                            {tr("Address"), AddressTableModel::Address, Qt::EditRole, false}});
    });
    connect(view, &QWidget::customContextMenuRequested, this, &AddressBookPage::ShowMenu);

    if (m_mode == ForSelection) {
        connect(m_form->closeButton, &QAbstractButton::clicked, this, &AddressBookPage::Choose);
        connect(view, &QTableView::doubleClicked, this, &AddressBookPage::Choose);
        // Qt tells the main Enter key from the one on the number pad, so each needs its own
        // shortcut.
        for (const int key : {Qt::Key_Return, Qt::Key_Enter}) {
            auto* shortcut = new QShortcut(key, view);
            // Works only while the table itself has the focus; the key pressed in the search field
            // must not choose an address.
            shortcut->setContext(Qt::WidgetShortcut);
            connect(shortcut, &QShortcut::activated, this, &AddressBookPage::Choose);
        }
        // What follows is for editing. In selection mode a double click must choose and not open
        // the editor as well.
        return;
    }
    connect(m_form->closeButton, &QAbstractButton::clicked, this, &QDialog::accept);
    connect(view, &QTableView::doubleClicked, this, &AddressBookPage::Edit);
    // Receiving addresses get no Delete key, just as they have no Delete button.
    if (m_tab == ReceivingTab) return;
    auto* shortcut = new QShortcut(Qt::Key_Delete, view);
    shortcut->setContext(Qt::WidgetShortcut);
    connect(shortcut, &QShortcut::activated, this, &AddressBookPage::Delete);
}

// Connects the page to the table. A null table is only noted, and the actions that need one then
// return early.
void AddressBookPage::setModel(AddressTableModel* table)
{
    m_table = table;
    if (!table) return;
    m_proxy->setSourceModel(table);
    m_form->tableView->setModel(m_proxy);
    // The view makes its selection model when it gets its model, so this cannot be connected
    // earlier.
    connect(m_form->tableView->selectionModel(), &QItemSelectionModel::selectionChanged, this,
            &AddressBookPage::UpdateButtons);
    // The wallet has gone.
    connect(table, &QObject::destroyed, this, &QWidget::close);
    QHeaderView* header = m_form->tableView->horizontalHeader();
    // Must come before sortByColumn, which reads the sort column and direction back from the
    // header. By default the labels ascend.
    RestoreHeader(header, ADDRESS_HEADER_KEY, AddressTableModel::Label, Qt::AscendingOrder);
    m_form->tableView->sortByColumn(header->sortIndicatorSection(), header->sortIndicatorOrder());
    // Set after the header is restored, so that these modes hold whatever widths were kept: the
    // label takes the room that the address leaves.
    header->setSectionResizeMode(AddressTableModel::Label, QHeaderView::Stretch);
    header->setSectionResizeMode(AddressTableModel::Address, QHeaderView::ResizeToContents);
    UpdateButtons();
}

void AddressBookPage::UpdateButtons()
{
    const bool selected = !SelectedAddress().isEmpty();
    m_form->copyAddress->setEnabled(selected);
    m_form->deleteAddress->setEnabled(selected);
    // While editing, the button merely closes the page and is always enabled; while choosing, it
    // needs an address.
    m_form->closeButton->setEnabled(selected || m_mode == ForEditing);
}

// Empty when no row is selected or no model is set, which callers treat as nothing to do.
QString AddressBookPage::SelectedAddress() const
{
    const QModelIndexList rows = GUIUtil::SelectedRows(m_form->tableView, AddressTableModel::Address);
    return rows.isEmpty() ? QString() : rows.front().data(Qt::EditRole).toString();
}

void AddressBookPage::Choose()
{
    const QString address = SelectedAddress();
    if (address.isEmpty()) return;
    // The address was read beforehand, and the page is closed before the receivers of
    // addressChosen act on it.
    accept();
    Q_EMIT addressChosen(address);
}

void AddressBookPage::New()
{
    if (!m_table) return;
    auto* dialog = new EditAddressDialog(EditAddressDialog::NewSendingAddress, this);
    dialog->setModel(m_table);
    GUIUtil::ShowModalDialogDeleteOnClose(dialog);
}

void AddressBookPage::Edit()
{
    const QString address = SelectedAddress();
    if (address.isEmpty() || !m_table) return;
    auto* dialog = new EditAddressDialog(m_tab == SendingTab ? EditAddressDialog::EditSendingAddress
                                                             : EditAddressDialog::EditReceivingAddress,
                                         this);
    dialog->setModel(m_table);
    // Comes after setModel, since the row is looked up by its address in that table.
    dialog->loadRow(address);
    GUIUtil::ShowModalDialogDeleteOnClose(dialog);
}

// Asks first and removes later. The question does not block, so the address is copied now, and a
// selection that changes in the meantime cannot redirect the deletion.
void AddressBookPage::Delete()
{
    const QString address = SelectedAddress();
    if (address.isEmpty()) return;
    const auto remove = [this, address] {
        // The table may have been taken away while the question was open.
        if (!m_table) return;
        // An empty failure means success. The proxy follows the table, so the list needs no
        // refresh here.
        m_table->removeSendingAddress(this, address, [this](const QString& failure) {
            if (!failure.isEmpty()) GUIUtil::ShowNotice(this, QMessageBox::Critical, windowTitle(), failure);
        });
    };
    GUIUtil::AskToConfirm(this, windowTitle(),
                          tr("Delete %1 from the list? Payments to it stay in your history.").arg(address),
                          tr("Delete"), remove);
}

void AddressBookPage::ShowMenu(const QPoint& point)
{
    // The menu acts on the selected row, so without one there is nothing to offer.
    if (SelectedAddress().isEmpty()) return;
    QTableView* view = m_form->tableView;
    auto* menu = new QMenu(this);
    // Made anew for each click, so it has to delete itself when it closes.
    menu->setAttribute(Qt::WA_DeleteOnClose);
    menu->addAction(tr("&Copy Address"), this,
                    [view] { GUIUtil::CopySelectedColumn(view, AddressTableModel::Address); });
    menu->addAction(tr("Copy &Label"), this,
                    [view] { GUIUtil::CopySelectedColumn(view, AddressTableModel::Label, Qt::EditRole); });
    menu->addAction(tr("&Edit"), this, &AddressBookPage::Edit);
    if (m_tab == SendingTab) menu->addAction(tr("&Delete"), this, &AddressBookPage::Delete);
    // The point is relative to the viewport, not to the view with its headers, so it is the
    // viewport that has to map it.
    GUIUtil::ShowPopupMenu(menu, view->viewport()->mapToGlobal(point));
}
