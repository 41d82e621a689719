/*
 * Holds helpers that the windows share: message boxes and other dialogs, address fields, fonts,
 * the clipboard, selected rows, popup menus and the stacking of windows. AskToConfirm and
 * ShowNotice build a box, let ScrollLongText bound its height and hand it to
 * ShowModalDialogDeleteOnClose, which returns at once; an answer therefore arrives later, through
 * a callback. The copying helpers meet in SelectedRows and SetClipboardText. The one piece of
 * shared state is the family name of the embedded font, which LoadApplicationFont sets and
 * MoneyFont reads.
 */
#include "qt/support/window_helpers.h"

#include "address/address_text.h"
#include "kernel/chain_selection.h"
#include "node/node_interface.h"
#include "policy/standardness.h"
#include "primitives/transaction.h"
#include "qt/support/address_validators.h"
#include "qt/support/validated_line_edit.h"
#include "util/checks.h"

#include <QAbstractButton>
#include <QAbstractItemView>
#include <QApplication>
#include <QClipboard>
#include <QComboBox>
#include <QDate>
#include <QFontDatabase>
#include <QFontMetrics>
#include <QItemSelectionModel>
#include <QLabel>
#include <QLayout>
#include <QMenu>
#include <QProgressDialog>
#include <QPushButton>
#include <QScreen>
#include <QScrollArea>
#include <QScrollBar>
#include <QShortcut>
#include <QStyledItemDelegate>

#include <utility>

namespace GUIUtil {
namespace {

QString g_embedded_font_family;

// Looks like an address of the network, but its checksum is wrong: nobody must be able to pay to it.
QString ExampleAddress()
{
    const auto example = []() -> const char* {
        switch (GetChainParams().chainType) {
        case ChainType::MAIN: return "zeqr1p35yvjel7srp783ztf8v6jdra7dhfzk5jaun8xz2qp6ws7z80n4tq2jku9f";
        case ChainType::SIGNET:
        case ChainType::TESTNET5: return "tnqr1p35yvjel7srp783ztf8v6jdra7dhfzk5jaun8xz2qp6ws7z80n4tqa6qnlg";
        case ChainType::REGTEST: return "zdrt1p35yvjel7srp783ztf8v6jdra7dhfzk5jaun8xz2qp6ws7z80n4tqsr2427";
        }
        return "";
    }();
    FATAL_CHECK(*example);
    // An example that does parse as an address is held back, and the placeholder then names none.
    return IsValidAddressString(example) ? QString() : QString(example);
}

// Keeps the wheel from changing a field. Returning true stops the field from handling the event,
// and ignoring it makes Qt offer it to the parent widget, so the page scrolls instead.
class WheelFilter : public QObject
{
public:
    using QObject::QObject;

protected:
    bool eventFilter(QObject* object, QEvent* event) override
    {
        if (event->type() != QEvent::Wheel) return QObject::eventFilter(object, event);
        event->ignore();
        return true;
    }
};

// The buttons stay on the screen, however much there is to say.
void ScrollLongText(QMessageBox* box)
{
    // This is the name Qt itself gives to the label with the text of a message box.
    auto* label = box->findChild<QLabel*>("qt_msgbox_label");
    FATAL_CHECK(label);
    const QSize text_size = label->sizeHint();
    // Half the usable height of the screen: with 1040 pixels a text of up to 520 stays as it is,
    // and a taller one gets a scroll area 520 high.
    const int most = QGuiApplication::primaryScreen()->availableSize().height() / 2;
    if (text_size.height() <= most) return;
    auto* area = new QScrollArea;
    area->setFrameShape(QFrame::NoFrame);
    area->setWidgetResizable(true);
    // The width of the scroll bar is added, so that the bar does not take room from the text and
    // force a second one below it.
    area->setMinimumSize(text_size.width() + area->verticalScrollBar()->sizeHint().width(), most);
    // replaceWidget must still find the label in the layout, so the label moves into the area only
    // afterwards. The layout item that it returns belongs to the caller, hence the delete.
    delete box->layout()->replaceWidget(label, area);
    area->setWidget(label);
}

} // namespace

// Asks without blocking and runs accepted or other from the event loop after the box has finished.
// Cancel is both the default and the escape button, so Enter or Escape pressed in haste does
// nothing. Without other_text there is no third button.
void AskToConfirm(QWidget* parent, const QString& title, const QString& text, const QString& accept_text,
                  std::function<void()> accepted, const QString& other_text, std::function<void()> other)
{
    auto* box = new QMessageBox(QMessageBox::Question, title, text, QMessageBox::Cancel, parent);
    box->setTextFormat(Qt::RichText);
    box->setTextInteractionFlags(Qt::TextSelectableByMouse);
    const QAbstractButton* accept_button = box->addButton(accept_text, QMessageBox::AcceptRole);
    const QAbstractButton* other_button =
        other_text.isEmpty() ? nullptr : box->addButton(other_text, QMessageBox::ActionRole);
    box->setDefaultButton(QMessageBox::Cancel);
    box->setEscapeButton(QMessageBox::Cancel);
    // Comes after the text format is set, because the format decides how large the label wants to
    // be.
    ScrollLongText(box);

    // The calls are bound to this object: if the parent is destroyed before the answer runs, Qt
    // drops the call. Without a parent the application stands in.
    QObject* const receiver = parent ? static_cast<QObject*>(parent) : qApp;
    const auto answer = [=, accepted = std::move(accepted), other = std::move(other)] {
        const QAbstractButton* clicked = box->clickedButton();
        // Also keeps a null click from matching other_button, which is null when there is no third
        // button.
        if (!clicked) return;
        // A second click may have been waiting while the window was busy.
        QObject::disconnect(box, &QDialog::finished, receiver, nullptr);
        // Queued, since the answer may delete the parent and with it this box.
        if (clicked == accept_button) QMetaObject::invokeMethod(receiver, accepted, Qt::QueuedConnection);
        if (clicked == other_button) QMetaObject::invokeMethod(receiver, other, Qt::QueuedConnection);
    };
    QObject::connect(box, &QDialog::finished, receiver, answer);
    ShowModalDialogDeleteOnClose(box);
}

void ShowNotice(QWidget* parent, QMessageBox::Icon icon, const QString& title, const QString& text)
{
    auto* box = new QMessageBox(icon, title, text, QMessageBox::Ok, parent);
    // Plain text, so that a message with characters such as "<" appears as it was written.
    box->setTextFormat(Qt::PlainText);
    ScrollLongText(box);
    ShowModalDialogDeleteOnClose(box);
}

// Shows the dialog and returns at once. It must have been made with new, since closing it deletes
// it; callers must not use the pointer after that.
void ShowModalDialogDeleteOnClose(QDialog* dialog)
{
    dialog->setAttribute(Qt::WA_DeleteOnClose);
    dialog->setWindowModality(Qt::ApplicationModal);
    dialog->show();
}

// By default Qt holds the dialog back for a few seconds while it estimates how long the work will
// take.
void PrepareProgressDialog(QProgressDialog* dialog) { dialog->setMinimumDuration(0); }

void SetupAddressWidget(QValidatedLineEdit* line_edit, QWidget* parent)
{
    // Focus that is given to the parent goes on to the field.
    parent->setFocusProxy(line_edit);
    line_edit->setFont(MoneyFont(/*use_embedded=*/false));
    line_edit->setPlaceholderText(QObject::tr("Enter a Quorvane address (e.g. %1)").arg(ExampleAddress()));
    line_edit->setValidator(new QuorvaneAddressEntryValidator(parent));
    line_edit->setCheckValidator(new QuorvaneAddressCheckValidator(parent));
}

// Reads the address and writes it again, so that spellings of one destination come out alike. Text
// that is no address gives an empty string.
QString UsualAddressForm(const QString& address_text)
{
    const std::string text = address_text.trimmed().toStdString();
    return IsValidAddressString(text) ? QString::fromStdString(DestinationToAddress(ParseAddress(text)))
                                      : QString();
}

// Does not check the text, so it is for addresses that have already been found valid.
bool IsDustPayment(interfaces::Node& node, const QString& address_text, CAmount amount)
{
    const CTxOut output{amount, ScriptForDestination(ParseAddress(address_text.toStdString()))};
    return IsDustOutput(output, node.getDustRelayFee());
}

void LoadApplicationFont(const QString& file)
{
    // The font database answers -1 for a file that it cannot load.
    const int id = QFontDatabase::addApplicationFont(file);
    FATAL_CHECK(id != -1);
    g_embedded_font_family = QFontDatabase::applicationFontFamilies(id).value(0);
}

QFont MoneyFont(bool use_embedded)
{
    // Until LoadApplicationFont has run, or if it found no family, the fixed font of the system
    // serves instead.
    if (use_embedded && !g_embedded_font_family.isEmpty()) return QFont{g_embedded_font_family};
    return QFontDatabase::systemFont(QFontDatabase::FixedFont);
}

int TextWidth(const QFontMetrics& metrics, const QString& text) { return metrics.horizontalAdvance(text); }

// Tries sizes downwards in steps of half a point and takes the first at which the text is narrower
// than width: from 12, if 12 and 11.5 are too wide and 11 fits, the result is 11. The font is a
// copy, so the caller's keeps its size.
qreal FitFontSize(int width, const QString& text, QFont font, qreal minimum_size, qreal start_size)
{
    qreal size = start_size;
    for (; size >= minimum_size; size -= 0.5) {
        font.setPointSizeF(size);
        if (TextWidth(QFontMetrics{font}, text) < width) break;
    }
    return size;
}

void ShowInAlarmColor(QLabel* label, bool alarm)
{
    // An empty style sheet gives the colour back to the palette. Either way the label's earlier
    // style sheet is replaced.
    label->setStyleSheet(alarm ? "QLabel { color: " + ALARM_COLOR.name() + "; }" : QString());
}

void AddClickShortcut(QAbstractButton* button, const QKeySequence& shortcut)
{
    // animateClick shows the button going down and does nothing while the button is disabled.
    QObject::connect(new QShortcut(shortcut, button), &QShortcut::activated, button,
                     [button] { button->animateClick(); });
}

QShortcut* AddCloseWindowShortcut(QWidget* widget)
{
    auto* shortcut = new QShortcut(QKeySequence{QObject::tr("Ctrl+W"), QKeySequence::NativeText}, widget);
    QObject::connect(shortcut, &QShortcut::activated, widget, &QWidget::close);
    return shortcut;
}

void SetClipboardText(const QString& text)
{
    QClipboard* clipboard = QGuiApplication::clipboard();
    clipboard->setText(text, QClipboard::Clipboard);
    // Some platforms, such as X11, have a second clipboard that is pasted with the middle mouse
    // button.
    if (clipboard->supportsSelection()) clipboard->setText(text, QClipboard::Selection);
}

void CopySelectedColumn(const QAbstractItemView* view, int column, int role)
{
    const QModelIndexList rows = SelectedRows(view, column);
    // Takes the first selected row only; with no selection the clipboard keeps what it has.
    if (!rows.isEmpty()) SetClipboardText(rows.front().data(role).toString());
}

bool SelectedColumnHasText(const QAbstractItemView* view, int column, int role)
{
    const QModelIndexList rows = SelectedRows(view, column);
    return !rows.isEmpty() && !rows.front().data(role).toString().isEmpty();
}

QModelIndexList SelectedRows(const QAbstractItemView* view, int column)
{
    // A view has no selection model until it is given a model, and callers may ask before that.
    if (!view || !view->selectionModel()) return {};
    return view->selectionModel()->selectedRows(column);
}

void LeaveWheelToPage(QWidget* field) { field->installEventFilter(new WheelFilter(field)); }

void ShowTextsAsTyped(QComboBox* chooser) { chooser->setItemDelegate(new QStyledItemDelegate(chooser)); }

void BringWindowToFront(QWidget* window)
{
    if (!window) return;
    if (QGuiApplication::platformName() == "wayland") {
        // There a window cannot raise itself, but it may ask to be on top for a moment.
        const Qt::WindowFlags flags = window->windowFlags();
        // setWindowFlags hides the window, which is why show() follows each change.
        window->setWindowFlags(flags | Qt::WindowStaysOnTopHint);
        window->show();
        window->setWindowFlags(flags);
        window->show();
        return;
    }
    // showNormal() is kept for minimized windows, since it would also shrink a maximized one.
    if (window->isMinimized()) {
        window->showNormal();
    } else {
        window->show();
    }
    window->activateWindow();
    window->raise();
}

// Samples the four corners and the centre and reports the first that is covered; for 200 by 100
// pixels these are (0,0), (199,0), (0,99), (199,99) and (100,50). What covers only places between
// them goes unnoticed.
bool IsWidgetObscured(const QWidget* widget)
{
    const int width = widget->width();
    const int height = widget->height();
    for (const QPoint& point : {QPoint{0, 0}, QPoint{width - 1, 0}, QPoint{0, height - 1},
                                QPoint{width - 1, height - 1}, QPoint{width / 2, height / 2}}) {
        if (!WidgetShownAtPoint(point, widget)) return true;
    }
    return false;
}

bool WidgetShownAtPoint(const QPoint& point, const QWidget* widget)
{
    // Null where no window of this application lies. The widget has to be a window itself, since
    // it is compared with one.
    const QWidget* found = QApplication::topLevelAt(widget->mapToGlobal(point));
    return found && found->window() == widget;
}

void AddCopyAction(QMenu* menu, const QString& name, const QString& text)
{
    // The action keeps its own copy of the text, so later changes at the caller do not reach it.
    menu->addAction(name, menu, [text] { SetClipboardText(text); })->setEnabled(!text.isEmpty());
}

void ShowPopupMenu(QMenu* menu, const QPoint& point, QAction* at_action)
{
    // popup() returns at once, so the menu has to outlive the caller's function.
    if (QGuiApplication::platformName() != "minimal") menu->popup(point, at_action);
}

bool LabelHasPixmap(const QLabel* label) { return !label->pixmap(Qt::ReturnByValue).isNull(); }

QImage LabelImage(const QLabel* label) { return label->pixmap(Qt::ReturnByValue).toImage(); }

QDateTime DayStart(const QDate& date) { return date.startOfDay(); }

} // namespace GUIUtil
