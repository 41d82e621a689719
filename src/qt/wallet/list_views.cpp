#include "qt/wallet/list_views.h"

#include "qt/support/text_formatters.h"

#include <QDateTime>
#include <QEvent>
#include <QHeaderView>
#include <QLabel>
#include <QSettings>
#include <QStyledItemDelegate>
#include <QTableView>
#include <QVBoxLayout>

#include <algorithm>

namespace {

// Without a frame around one cell: rows are selected as a whole.
class RowDelegate : public QStyledItemDelegate
{
public:
    using QStyledItemDelegate::QStyledItemDelegate;

protected:
    void initStyleOption(QStyleOptionViewItem* option, const QModelIndex& index) const override
    {
        QStyledItemDelegate::initStyleOption(option, index);
        option->state &= ~QStyle::State_HasFocus;
    }
};

// Stores the columns when somebody has changed them, which takes the mouse.
class HeaderKeeper : public QObject
{
public:
    HeaderKeeper(QHeaderView* header, const QString& settings_key)
        : QObject(header), m_header{header}, m_settings_key{settings_key}
    {
        header->viewport()->installEventFilter(this);
    }

private:
    bool eventFilter(QObject* object, QEvent* event) override
    {
        const auto store = [this] { QSettings{}.setValue(m_settings_key, m_header->saveState()); };
        // The header gets the event after this.
        if (event->type() == QEvent::MouseButtonRelease) {
            QMetaObject::invokeMethod(this, store, Qt::QueuedConnection);
        }
        return QObject::eventFilter(object, event);
    }

    const QHeaderView* const m_header;
    const QString m_settings_key;
};

} // namespace

bool RestoreHeader(QHeaderView* header, const QString& settings_key, int sort_column, Qt::SortOrder order)
{
    const bool is_known = header->restoreState(QSettings{}.value(settings_key).toByteArray());
    if (!is_known) header->setSortIndicator(sort_column, order);
    header->setHighlightSections(false);
    new HeaderKeeper(header, settings_key);
    return is_known;
}

bool SetUpTable(QTableView* view, const QString& settings_key, int sort_column)
{
    view->setSelectionBehavior(QAbstractItemView::SelectRows);
    view->setSelectionMode(QAbstractItemView::ExtendedSelection);
    view->setAlternatingRowColors(true);
    view->setTabKeyNavigation(false);
    view->setWordWrap(false);
    view->setTextElideMode(Qt::ElideMiddle);
    view->setItemDelegate(new RowDelegate(view));
    view->verticalHeader()->hide();
    view->verticalHeader()->setDefaultSectionSize(view->fontMetrics().height() + 8);
    const bool is_known = RestoreHeader(view->horizontalHeader(), settings_key, sort_column);
    view->setSortingEnabled(true);
    return is_known;
}

int DateColumnWidth(const QWidget* view)
{
    const QDateTime wide{QDate{2028, 12, 28}, QTime{20, 58}};
    return view->fontMetrics().horizontalAdvance(GUIUtil::DateTimeText(wide)) + 16;
}

void FitDateColumn(QTableView* view, int column)
{
    QHeaderView* header = view->horizontalHeader();
    header->resizeSection(column, std::max(header->sectionSize(column), DateColumnWidth(view)));
}

QLabel* AddHint(QAbstractScrollArea* view)
{
    auto* hint = new QLabel(view->viewport());
    hint->setEnabled(false);
    hint->setAttribute(Qt::WA_TransparentForMouseEvents);
    auto* layout = new QVBoxLayout(view->viewport());
    layout->addWidget(hint, 0, Qt::AlignCenter);
    return hint;
}
