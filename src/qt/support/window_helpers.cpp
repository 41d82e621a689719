#include "qt/support/window_helpers.h"

namespace GUIUtil {

void AskToConfirm(QWidget*, const QString&, const QString&, const QString&, std::function<void()>,
                  const QString&, std::function<void()>)
{
}

void ShowNotice(QWidget*, QMessageBox::Icon, const QString&, const QString&) {}

void ShowModalDialogDeleteOnClose(QDialog*) {}

void PrepareProgressDialog(QProgressDialog*) {}

void SetupAddressWidget(QValidatedLineEdit*, QWidget*) {}

bool IsDustPayment(interfaces::Node&, const QString&, CAmount) { return false; }

void LoadApplicationFont(const QString&) {}

QFont MoneyFont(bool) { return {}; }

int TextWidth(const QFontMetrics&, const QString&) { return 0; }

qreal FitFontSize(int, const QString&, QFont, qreal, qreal) { return 0; }

void AddClickShortcut(QAbstractButton*, const QKeySequence&) {}

void AddCloseWindowShortcut(QWidget*) {}

void SetClipboardText(const QString&) {}

void CopySelectedColumn(const QAbstractItemView*, int, int) {}

bool SelectedColumnHasText(const QAbstractItemView*, int, int) { return false; }

QModelIndexList SelectedRows(const QAbstractItemView*, int) { return {}; }

void BringWindowToFront(QWidget*) {}

bool IsWidgetObscured(const QWidget*) { return false; }

bool WidgetShownAtPoint(const QPoint&, const QWidget*) { return false; }

void ShowPopupMenu(QMenu*, const QPoint&, QAction*) {}

bool LabelHasPixmap(const QLabel*) { return false; }

QImage LabelImage(const QLabel*) { return {}; }

QDateTime DayStart(const QDate&) { return {}; }

} // namespace GUIUtil
